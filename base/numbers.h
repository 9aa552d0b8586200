// Arithmetic that cannot surprise: checked sizes, saturating conversions. Any thread.
#pragma once
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <limits>

// False when the result does not fit; *result is then undefined.
template <class T>
[[nodiscard]] constexpr bool CheckedAdd(T a, T b, T *result) {
  return !__builtin_add_overflow(a, b, result);
}
template <class T>
[[nodiscard]] constexpr bool CheckedMultiply(T a, T b, T *result) {
  return !__builtin_mul_overflow(a, b, result);
}

// Truncates towards zero; values out of range go to the nearest limit, NaN to 0.
template <class Int, class Float>
constexpr Int SaturateToInt(Float value) {
  constexpr Int low = std::numeric_limits<Int>::min(), high = std::numeric_limits<Int>::max();
  if (!(value == value)) return 0;
  if (value <= Float(low)) return low;
  if (value >= Float(high)) return high;
  return Int(value);
}

// The same, but down to the next whole number.
template <class Int, class Float>
constexpr Int FloorToInt(Float value) {
  Int whole = SaturateToInt<Int>(value);
  return whole - (Float(whole) > value && whole > std::numeric_limits<Int>::min());
}
