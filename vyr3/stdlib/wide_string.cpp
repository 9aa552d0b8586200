// Strings of 32-bit characters. Any thread.
#include <vyr3/memory.h>
#include <vyr3/wide_string.h>

#include <algorithm>
#include <cwchar>

#include "base/numbers.h"
#include "caseless_p.h"
#include "number_p.h"

static_assert(sizeof(wchar_t) == 4);

size_t VYR_GetWideStringLength(const wchar_t *string) { return wcslen(string); }
size_t VYR_GetWideStringLengthBounded(const wchar_t *string, size_t limit) { return wcsnlen(string, limit); }

size_t VYR_CopyWideStringBounded(wchar_t *destination, const wchar_t *source, size_t size) {
  size_t length = wcslen(source);
  if (size) {
    size_t copied = std::min(length, size - 1);
    wmemcpy(destination, source, copied);
    destination[copied] = 0;
  }
  return length;
}

size_t VYR_AppendWideStringBounded(wchar_t *destination, const wchar_t *source, size_t size) {
  size_t length = wcslen(destination);
  if (length >= size) return length + wcslen(source);
  return length + VYR_CopyWideStringBounded(destination + length, source, size - length);
}

wchar_t *VYR_DuplicateWideString(const wchar_t *string) {
  size_t size = wcslen(string) + 1;
  auto *copy = static_cast<wchar_t *>(VYR_AllocateMemory(size * sizeof(wchar_t)));
  return copy ? wmemcpy(copy, string, size) : nullptr;
}

wchar_t *VYR_FindWideSubstring(const wchar_t *haystack, const wchar_t *needle) {
  return const_cast<wchar_t *>(wcsstr(haystack, needle));
}

wchar_t *VYR_FindWideSubstringBounded(const wchar_t *haystack, const wchar_t *needle, size_t limit) {
  size_t length = wcslen(needle);
  if (!length) return const_cast<wchar_t *>(haystack);
  size_t left = wcsnlen(haystack, limit);
  for (; left >= length; ++haystack, --left) {
    const wchar_t *first = wmemchr(haystack, *needle, left - length + 1);
    if (!first) return nullptr;
    left -= first - haystack;
    haystack = first;
    if (!wmemcmp(haystack, needle, length)) return const_cast<wchar_t *>(haystack);
  }
  return nullptr;
}

int VYR_CompareWideStrings(const wchar_t *a, const wchar_t *b) { return VYR_CompareWideStringsBounded(a, b, SIZE_MAX); }

int VYR_CompareWideStringsBounded(const wchar_t *a, const wchar_t *b, size_t limit) {
  for (; limit; --limit, ++a, ++b)
    if (*a != *b || !*a) return std::clamp<int64_t>(int64_t(*a) - *b, INT32_MIN, INT32_MAX);
  return 0;
}

int VYR_CompareWideStringsCaseless(const wchar_t *a, const wchar_t *b) { return CompareCaseless(a, b, SIZE_MAX); }
int VYR_CompareWideStringsCaselessBounded(const wchar_t *a, const wchar_t *b, size_t limit) {
  return CompareCaseless(a, b, limit);
}

int32_t VYR_ParseWideLong(const wchar_t *string, wchar_t **end, int base) {
  ParsedInteger parsed = ParseInteger(string, SIZE_MAX, base);
  if (end) *end = const_cast<wchar_t *>(string) + parsed.consumed;
  return parsed.Signed<int32_t>();
}
