// Edits of a text's string. A failed one leaves it as it was. One thread at a time.
#include <climits>

#include "base/numbers.h"
#include "base/owner.h"
#include "text.h"

// Puts bytes between the first `offset` ones and those from `tail` on. They may lie in the string itself.
static bool Splice(TTF_Text *text, size_t offset, const char *inserted, size_t length, const char *tail) {
  size_t rest = strlen(tail), head = offset + rest + 1, size;
  if (!CheckedAdd(head, length, &size) || size > INT_MAX) return InvalidParameter("length");
  auto *string = static_cast<char *>(VYR_AllocateMemory(size));
  if (!string) return false;
  if (offset) memcpy(string, text->text, offset);
  memcpy(string + offset, inserted, length);
  memcpy(string + offset + length, tail, rest + 1);
  const char *old = text->text ? text->text : "";
  const size_t old_length = strlen(old), shorter = std::min(old_length, size - 1);
  size_t same_start = offset, same_end = rest;
  while (same_start < shorter && old[same_start] == string[same_start]) ++same_start;
  while (same_end < shorter && old[old_length - 1 - same_end] == string[size - 2 - same_end]) ++same_end;
  VYR_FreeMemory(text->text);
  text->text = string;
  return MarkText(text, int(same_start), int(same_end)), true;
}

// What an argument pair means; 0 for nothing. A zero ends the string in any case.
static size_t Measure(const char *string, size_t length) {
  if (!string) return 0;
  const void *zero = length ? memchr(string, 0, length) : string + strlen(string);
  return zero ? size_t(static_cast<const char *>(zero) - string) : length;
}

static void RemoveString(TTF_Text *text) {
  if (!text->text) return;
  VYR_FreeMemory(text->text);
  text->text = nullptr;
  MarkText(text);
}

bool TTF_SetTextString(TTF_Text *text, const char *string, size_t length) {
  if (!text) return InvalidParameter("text");
  length = Measure(string, length);
  if (!length) return RemoveString(text), true;
  if (text->text && strlen(text->text) == length && !memcmp(text->text, string, length)) return true;
  return Splice(text, 0, string, length, "");
}

// Negative offsets count from the end, -1 being the end itself.
static int FromStart(int offset, int length) {
  return offset < 0 ? (offset < -length ? 0 : length + 1 + offset) : offset;
}

bool TTF_InsertTextString(TTF_Text *text, int offset, const char *string, size_t length) {
  if (!text) return InvalidParameter("text");
  length = Measure(string, length);
  if (!length) return true;
  int old = LengthOf(text);
  offset = FromStart(offset, old);
  if (offset > old) offset = old;
  return Splice(text, size_t(offset), string, length, text->text ? text->text + offset : "");
}
bool TTF_AppendTextString(TTF_Text *text, const char *string, size_t length) {
  return TTF_InsertTextString(text, -1, string, length);
}

bool TTF_DeleteTextString(TTF_Text *text, int offset, int length) {
  if (!text) return InvalidParameter("text");
  int old = LengthOf(text);
  offset = FromStart(offset, old);
  if (!length || offset >= old) return true;
  if (length < 0 || length > old - offset) length = old - offset;
  if (length == old) return RemoveString(text), true;
  memmove(text->text + offset, text->text + offset + length, size_t(old - offset - length + 1));
  return MarkText(text, offset, old - offset - length), true;
}
