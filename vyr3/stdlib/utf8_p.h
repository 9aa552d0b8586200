// Inside vyr3 only: the one decoder behind every reader of UTF-8, and case folding. Any thread.
#pragma once
#include <vyr3/utf8.h>

#include <cstddef>
#include <cstdint>

constexpr uint32_t kReplacementCharacter = 0xFFFD;

// For a first byte of 0x80 or above.
uint32_t DecodeMultibyteUTF8(const char **cursor, size_t limit);

// The next character of at most limit bytes, and moves the cursor behind it; 0 at a NUL or when limit is 0.
inline uint32_t VYR_DecodeUTF8(const char **cursor, size_t limit) {
  if (!limit || !**cursor) return 0;
  auto first = uint8_t(**cursor);
  if (first >= 0x80) return DecodeMultibyteUTF8(cursor, limit);
  ++*cursor;
  return first;
}

// The next character of a wide string; 0, and the cursor stays, at its end.
inline uint32_t VYR_DecodeUTF32(const wchar_t **cursor) {
  auto character = uint32_t(**cursor);
  if (!character) return 0;
  ++*cursor;
  return character > 0x10FFFF ? kReplacementCharacter : character;
}

// Writes what the character is compared as, whatever its case: 1 to 3 characters, and returns how many.
int VYR_CaseFoldCodePoint(uint32_t character, uint32_t folded[3]);
