// Inside vyr3 only: integers to text and back. Any thread.
#pragma once
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <limits>

#include "base/characters.h"

// An integer in a text, for the caller to bring into a type; the nearest limit stands for what is beyond.
struct ParsedInteger {
  size_t consumed = 0;
  uint64_t magnitude = 0;
  bool negative = false, overflow = false;

  template <class Int>
  Int Signed() const {
    constexpr uint64_t greatest = std::numeric_limits<Int>::max();
    if (!overflow && magnitude <= greatest) return negative ? Int(-Int(magnitude)) : Int(magnitude);
    return negative ? std::numeric_limits<Int>::min() : std::numeric_limits<Int>::max();
  }
  // A negative number gives its two's complement.
  template <class Int>
  Int Unsigned() const {
    if (overflow || magnitude > std::numeric_limits<Int>::max()) return std::numeric_limits<Int>::max();
    return negative ? Int(0 - magnitude) : Int(magnitude);
  }
};

// Reads at most width units: white space, a sign, a prefix (base 0 and 16), digits.
template <class Unit>
ParsedInteger ParseInteger(const Unit *text, size_t width, int base) {
  ParsedInteger parsed;
  if (base && (base < 2 || base > 36)) return parsed;
  size_t at = 0;
  auto here = [&](size_t ahead = 0) { return at + ahead < width ? int(text[at + ahead]) : 0; };
  while (IsSpace(here())) ++at;
  if (here() == '-' || here() == '+') parsed.negative = text[at++] == '-';

  bool prefixed = false;
  if (here() == '0' && (base == 0 || base == 16)) {
    if ((here(1) | 0x20) == 'x')
      base = 16, prefixed = true, at += 2;
    else if (!base && IsDigit(here(1)))
      base = 8;
  }
  if (!base) base = 10;

  size_t first = at;
  for (;; ++at) {
    int character = here();
    int digit = IsDigit(character) ? character - '0' : IsLetter(character) ? (character | 0x20) - 'a' + 10 : 36;
    if (digit >= base) break;
    uint64_t next;
    if (__builtin_mul_overflow(parsed.magnitude, uint64_t(base), &next) ||
        __builtin_add_overflow(next, uint64_t(digit), &next))
      parsed.overflow = true;
    if (!parsed.overflow) parsed.magnitude = next;
  }
  parsed.consumed = at > first ? at : prefixed ? at - 1 : 0;  // a bare 0x is a 0, and an x that is left
  if (!parsed.magnitude) parsed.negative = false;
  return parsed;
}

constexpr char kUpperDigits[] = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ";
constexpr char kLowerDigits[] = "0123456789abcdefghijklmnopqrstuvwxyz";

struct DecimalPairs {
  char pairs[200];
  constexpr DecimalPairs() : pairs() {
    for (int i = 0; i < 100; ++i) pairs[2 * i] = char('0' + i / 10), pairs[2 * i + 1] = char('0' + i % 10);
  }
};
inline constexpr DecimalPairs kDecimal;

// Writes the digits so that they end before end, and returns their start.
template <class Unsigned>
char *WriteDecimal(Unsigned value, char *end) {
  if constexpr (sizeof(Unsigned) > sizeof(uint32_t)) {
    for (; value > UINT32_MAX; value /= 100) memcpy(end -= 2, kDecimal.pairs + 2 * (value % 100), 2);
    return WriteDecimal(uint32_t(value), end);
  } else {
    for (; value >= 100; value /= 100) memcpy(end -= 2, kDecimal.pairs + 2 * (value % 100), 2);
    if (value < 10)
      *--end = char('0' + value);
    else
      memcpy(end -= 2, kDecimal.pairs + 2 * value, 2);
    return end;
  }
}

template <class Unsigned>
char *WriteDigits(Unsigned value, unsigned radix, char *end, const char *digits = kUpperDigits) {
  if (radix == 10) return WriteDecimal(value, end);
  if (std::has_single_bit(radix)) {
    int bits = std::countr_zero(radix);
    do *--end = digits[value & (radix - 1)];
    while (value >>= bits);
  } else {
    do *--end = digits[value % radix];
    while (value /= radix);
  }
  return end;
}
