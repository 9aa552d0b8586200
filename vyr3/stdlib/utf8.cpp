// Characters in UTF-8. Any thread.
#include "utf8_p.h"

#include <cstring>

#include "base/bytes.h"
#include "base/characters.h"
#include "case_folding.h"

static bool IsContinuation(char byte) { return (byte & 0xC0) == 0x80; }
static bool IsSurrogate(uint32_t character) { return character >= 0xD800 && character < 0xE000; }

uint32_t DecodeMultibyteUTF8(const char **cursor, size_t limit) {
  const char *p = *cursor;
  auto first = uint8_t(*p);
  if (first < 0xE0) {
    if (first >= 0xC2 && limit >= 2 && IsContinuation(p[1])) {  // C0 and C1 would only spell ASCII
      *cursor += 2;
      return (first & 0x1Fu) << 6 | (p[1] & 0x3F);
    }
  } else if (first < 0xF0) {
    if (limit >= 3 && IsContinuation(p[1]) && IsContinuation(p[2])) {
      uint32_t character = (first & 0x0Fu) << 12 | (p[1] & 0x3F) << 6 | (p[2] & 0x3F);
      if (character >= 0x800 && !IsSurrogate(character)) {
        *cursor += 3;
        return character;
      }
    }
  } else if (first < 0xF8 && limit >= 4 && IsContinuation(p[1]) && IsContinuation(p[2]) && IsContinuation(p[3])) {
    uint32_t character = (first & 0x07u) << 18 | (p[1] & 0x3F) << 12 | (p[2] & 0x3F) << 6 | (p[3] & 0x3F);
    if (character >= 0x10000 && character <= 0x10FFFF) {
      *cursor += 4;
      return character;
    }
  }
  ++*cursor;  // one byte only, so that the next one gets its chance
  return kReplacementCharacter;
}

uint32_t VYR_StepUTF8(const char **text, size_t *length) {
  const char *before = *text;
  uint32_t character = VYR_DecodeUTF8(text, length ? *length : 4);
  if (length) *length -= *text - before;
  return character;
}

uint32_t VYR_StepBackUTF8(const char *start, const char **text) {
  if (!text || *text <= start) return 0;
  const char *end = *text, *p = end - 1;
  while (p > start && IsContinuation(*p)) --p;
  *text = p;
  return VYR_DecodeUTF8(&p, end - p);
}

char *VYR_EncodeUTF8(uint32_t character, char *destination) {
  if (!destination) return nullptr;
  if (character > 0x10FFFF || IsSurrogate(character)) character = kReplacementCharacter;
  if (character < 0x80) {
    *destination++ = char(character);
  } else if (character < 0x800) {
    *destination++ = char(0xC0 | character >> 6);
    *destination++ = char(0x80 | (character & 0x3F));
  } else if (character < 0x10000) {
    *destination++ = char(0xE0 | character >> 12);
    *destination++ = char(0x80 | (character >> 6 & 0x3F));
    *destination++ = char(0x80 | (character & 0x3F));
  } else {
    *destination++ = char(0xF0 | character >> 18);
    *destination++ = char(0x80 | (character >> 12 & 0x3F));
    *destination++ = char(0x80 | (character >> 6 & 0x3F));
    *destination++ = char(0x80 | (character & 0x3F));
  }
  return destination;
}

size_t VYR_CountUTF8Chars(const char *string) { return VYR_CountUTF8CharsBounded(string, strlen(string)); }

size_t VYR_CountUTF8CharsBounded(const char *string, size_t size) {
  const char *end = string + strnlen(string, size);
  size_t count = 0;
  while (string < end) {
    if (end - string >= 8 && !(LoadWord<uint64_t>(string) & 0x8080808080808080)) {
      string += 8;
      count += 8;
    } else {
      VYR_DecodeUTF8(&string, end - string);
      ++count;
    }
  }
  return count;
}

// The bytes that a character's first byte announces, 0 for other bytes.
static size_t SequenceLength(uint8_t byte) {
  return byte < 0xC0 || byte > 0xF4 ? 0 : byte < 0xE0 ? 2 : byte < 0xF0 ? 3 : 4;
}

// The size of a copy of size bytes that doesn't end inside a character. Malformed text is left alone.
static size_t WholeCharacters(const char *text, size_t size) {
  for (size_t back = 1; back <= 4 && back <= size; ++back) {
    char byte = text[size - back];
    if (!IsContinuation(byte)) return SequenceLength(uint8_t(byte)) > back ? size - back : size;
  }
  return size;
}

size_t VYR_CopyUTF8Bounded(char *destination, const char *source, size_t size) {
  if (!size) return 0;
  size = WholeCharacters(source, strnlen(source, size - 1));
  memcpy(destination, source, size);
  destination[size] = 0;
  return size;
}

int VYR_CaseFoldCodePoint(uint32_t character, uint32_t folded[3]) {
  folded[0] = character;
  if (character < 0x80) {
    folded[0] = ToLowerCase(int(character));
    return 1;
  }
  if (character >= kFoldEnd) return 1;
  uint32_t code = kFoldCodes[kFoldBlocks[character / kFoldBlockSize] * kFoldBlockSize + character % kFoldBlockSize];
  if (code < kFoldFirstSequence) {
    folded[0] = character + kFoldDistances[code];
    return 1;
  }
  const uint16_t *sequence = kFoldSequences[code - kFoldFirstSequence];
  for (int i = 0; i < 3; ++i) folded[i] = sequence[i];
  return sequence[2] ? 3 : 2;
}
