// Strings of bytes, and plain memory. Any thread.
#include <vyr3/memory.h>
#include <vyr3/string.h>

#include <algorithm>
#include <cstring>

#include "base/bytes.h"
#include "caseless_p.h"

void *VYR_CopyMemory(void *destination, const void *source, size_t size) { return memcpy(destination, source, size); }
void *VYR_MoveMemory(void *destination, const void *source, size_t size) { return memmove(destination, source, size); }
void *VYR_FillMemory(void *destination, int byte, size_t size) { return memset(destination, byte, size); }

void *VYR_FillMemory32(void *destination, uint32_t value, size_t count) {
  auto *to = static_cast<char *>(destination);
  uint64_t pair = uint64_t(value) << 32 | value;
  for (; count >= 4; count -= 4, to += 16) StoreWord(to, pair), StoreWord(to + 8, pair);
  for (; count; --count, to += 4) StoreWord(to, value);
  return destination;
}

int VYR_CompareMemory(const void *a, const void *b, size_t size) {
  // The library function finds out whether they differ, but its result need not be the difference.
  if (!size || !memcmp(a, b, size)) return 0;
  auto *p = static_cast<const uint8_t *>(a), *q = static_cast<const uint8_t *>(b);
  for (; size >= 8 && LoadWord<uint64_t>(p) == LoadWord<uint64_t>(q); size -= 8) p += 8, q += 8;
  while (*p == *q) ++p, ++q;
  return *p - *q;
}

size_t VYR_GetStringLength(const char *string) { return strlen(string); }
size_t VYR_GetStringLengthBounded(const char *string, size_t limit) { return strnlen(string, limit); }

size_t VYR_CopyStringBounded(char *destination, const char *source, size_t size) {
  size_t length = strlen(source);
  if (size) {
    size_t copied = std::min(length, size - 1);
    memcpy(destination, source, copied);
    destination[copied] = 0;
  }
  return length;
}

size_t VYR_AppendStringBounded(char *destination, const char *source, size_t size) {
  size_t length = strnlen(destination, size);
  return length + VYR_CopyStringBounded(destination + length, source, size - length);
}

static char *Duplicate(const char *string, size_t length) {
  auto *copy = static_cast<char *>(VYR_AllocateMemory(length + 1));
  if (!copy) return nullptr;
  memcpy(copy, string, length);
  copy[length] = 0;
  return copy;
}
char *VYR_DuplicateString(const char *string) { return Duplicate(string, strlen(string)); }
char *VYR_DuplicateStringBounded(const char *string, size_t limit) { return Duplicate(string, strnlen(string, limit)); }

char *VYR_ReverseString(char *string) {
  std::reverse(string, string + strlen(string));
  return string;
}
char *VYR_UpperCaseString(char *string) {
  for (char *p = string; *p; ++p) *p = char(ToUpperCase(uint8_t(*p)));
  return string;
}
char *VYR_LowerCaseString(char *string) {
  for (char *p = string; *p; ++p) *p = char(ToLowerCase(uint8_t(*p)));
  return string;
}

char *VYR_FindChar(const char *string, int character) { return const_cast<char *>(strchr(string, character)); }
char *VYR_FindLastChar(const char *string, int character) { return const_cast<char *>(strrchr(string, character)); }
char *VYR_FindSubstring(const char *haystack, const char *needle) {
  return const_cast<char *>(strstr(haystack, needle));
}
char *VYR_FindAnyChar(const char *string, const char *set) { return const_cast<char *>(strpbrk(string, set)); }
char *VYR_FindSubstringBounded(const char *haystack, const char *needle, size_t limit) {
  return static_cast<char *>(memmem(haystack, strnlen(haystack, limit), needle, strlen(needle)));
}

int VYR_CompareStrings(const char *a, const char *b) { return strcmp(a, b); }
int VYR_CompareStringsBounded(const char *a, const char *b, size_t limit) { return strncmp(a, b, limit); }
int VYR_CompareStringsCaseless(const char *a, const char *b) { return CompareCaseless(a, b, SIZE_MAX); }
int VYR_CompareStringsCaselessBounded(const char *a, const char *b, size_t limit) {
  return CompareCaseless(a, b, limit);
}

char *VYR_FindSubstringCaseless(const char *haystack, const char *needle) {
  if (!*needle) return const_cast<char *>(haystack);
  const int first = uint8_t(*needle) < 0x80 ? ToLowerCase(*needle) : 0;  // of ASCII
  for (; *haystack; VYR_DecodeUTF8(&haystack, 4)) {
    if (first && uint8_t(*haystack) < 0x80 && ToLowerCase(*haystack) != first) continue;
    if (StartsCaseless(haystack, needle)) return const_cast<char *>(haystack);
  }
  return nullptr;
}

char *VYR_TokenizeString(char *string, const char *delimiters, char **save) {
  if (!delimiters || !save) return nullptr;
  if (!string) string = *save;
  if (!string) return nullptr;
  char *token = string + strspn(string, delimiters);
  char *end = token + strcspn(token, delimiters);
  if (*end) *end++ = 0;
  *save = end;
  return *token ? token : nullptr;
}
