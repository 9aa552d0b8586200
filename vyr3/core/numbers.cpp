// Small helpers for numbers and names. Any thread.
#include <bit>
#include <cstring>

#include "base/numbers.h"
#include "objects.h"

int VYR_NextPowerOfTwo(int number) { return number <= 0 ? 1 : int(std::bit_ceil(uint32_t(number))); }

uint64_t VYR_CalculateGCD(uint64_t a, uint64_t b) {
  while (b) {
    uint64_t rest = a % b;
    a = b;
    b = rest;
  }
  return a;
}

struct Fraction {
  int numerator, denominator;
};

// The best fraction between two bounds that close in on the value.
static Fraction FindFraction(float value) {
  constexpr int largest = 1000;
  int whole = value >= 1 ? SaturateToInt<int>(value) : 0;
  if (whole && (float(whole) == value || whole > 1 << 24)) return {whole, 1};
  Fraction lower = {whole, 1}, upper = {1, 0};
  for (;;) {
    Fraction middle = {lower.numerator + upper.numerator, lower.denominator + upper.denominator};
    float quotient = float(middle.numerator) / float(middle.denominator);
    if (quotient == value) {
      if (middle.denominator <= largest) return middle;
      return upper.denominator > lower.denominator ? upper : lower;
    }
    if (quotient < value) {
      lower = middle;
      if (middle.denominator > largest) return upper;
    } else {
      upper = middle;
      if (middle.denominator > largest) return lower;
    }
  }
}

void VYR_CalculateFraction(float value, int *numerator, int *denominator) {
  Fraction fraction = FindFraction(value);
  *numerator = fraction.numerator;
  *denominator = fraction.denominator;
}

bool VYR_StartsWith(const char *text, const char *prefix) {
  return text && prefix && !strncmp(text, prefix, strlen(prefix));
}

bool VYR_EndsWith(const char *text, const char *suffix) {
  size_t length = text ? strlen(text) : 0, tail = suffix ? strlen(suffix) : 0;
  return tail && tail <= length && !strcmp(text + length - tail, suffix);
}
