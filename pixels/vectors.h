// Many pixels at a time: the vectors that row loops share. Functions that use them are inlined into one that is
// compiled for wide vectors. Any thread.
#pragma once
#include <bit>
#include <cstdint>
#include <cstring>
#include <utility>

#pragma GCC diagnostic ignored "-Wpsabi"  // vectors are only passed to functions that are inlined

typedef uint8_t Bytes16 __attribute__((vector_size(16)));
typedef uint8_t Bytes32 __attribute__((vector_size(32)));
typedef int16_t Shorts8 __attribute__((vector_size(16)));
typedef int16_t Shorts16 __attribute__((vector_size(32)));
typedef uint16_t Words16 __attribute__((vector_size(32)));
typedef int32_t Ints8 __attribute__((vector_size(32)));

// Without a vector unit, plain loops are several times faster than the compiler's stand-ins for vectors.
#if defined(__SSE2__) || defined(__ALTIVEC__)
constexpr bool kHasVectors = true;
#else
constexpr bool kHasVectors = false;
#endif
constexpr bool kLittle = std::endian::native == std::endian::little;

#define INLINE inline __attribute__((always_inline))

template <class Vector>
INLINE Vector LoadVector(const void *from) {
  Vector vector;
  memcpy(&vector, from, sizeof vector);
  return vector;
}

// Hides that a number is constant. The compiler would make it anew in each turn of a loop, or many shifts of one
// multiplication.
template <class Number>
INLINE Number Hidden(int number) {
  asm("" : "+r"(number));
  return Number(number);
}

// Four bytes into the first places.
INLINE Bytes16 LoadBytes4(const void *from) {
  typedef uint32_t Four __attribute__((vector_size(16)));
  return (Bytes16)Four{LoadVector<uint32_t>(from)};
}

// The first eight bytes as numbers; the compiler would take them one by one.
INLINE Shorts8 Widened(Bytes16 bytes) {
  constexpr int kZero = kLittle ? 16 : 0, kByte = 16 - kZero;
  return (Shorts8)__builtin_shufflevector(bytes, Bytes16{}, kByte, kZero, kByte + 1, kZero + 1, kByte + 2, kZero + 2,
                                          kByte + 3, kZero + 3, kByte + 4, kZero + 4, kByte + 5, kZero + 5, kByte + 6,
                                          kZero + 6, kByte + 7, kZero + 7);
}

// 32 bytes as numbers: those at even places and those at odd ones, which needs no shuffling; and back.
struct EvenOdd {
  Words16 even, odd;
};
INLINE EvenOdd Split(Bytes32 bytes) {
  Words16 words = (Words16)bytes, low = words & 255, high = words >> 8;
  return kLittle ? EvenOdd{low, high} : EvenOdd{high, low};
}
INLINE Words16 Joined(EvenOdd numbers) {
  return kLittle ? numbers.even + (numbers.odd << 8) : (numbers.even << 8) + numbers.odd;
}

// In each 16 bytes: the first (kPart 0) or second half of a, alternating with that of b.
template <int kPart, class Vector, size_t... kPlace>
INLINE Vector Alternated(Vector a, Vector b, std::index_sequence<kPlace...>) {
  constexpr size_t kCount = sizeof...(kPlace), kHalf = kCount / 2;
  return __builtin_shufflevector(
      a, b, (kPlace / kHalf * kHalf + kPart * kHalf / 2 + kPlace % kHalf / 2 + kPlace % 2 * kCount)...);
}
template <int kPart>
INLINE Words16 Alternated(Bytes32 a, Bytes32 b) {
  return (Words16)Alternated<kPart>(a, b, std::make_index_sequence<32>());
}
template <int kPart>
INLINE Words16 Alternated(Words16 a, Words16 b) {
  return Alternated<kPart>(a, b, std::make_index_sequence<16>());
}

// 16 bytes as numbers.
INLINE Words16 WidenedAll(const void *from) {
  typedef uint64_t Two __attribute__((vector_size(16)));
  Two halves = LoadVector<Two>(from);
  Bytes32 apart = (Bytes32)__builtin_shufflevector(halves, halves, 0, 0, 1, 1);
  return kLittle ? Alternated<0>(apart, Bytes32{}) : Alternated<0>(Bytes32{}, apart);
}

// Writes 32 pixels, given their first bytes, their second ones, and so on.
INLINE void StorePixels(Bytes32 a, Bytes32 b, Bytes32 c, Bytes32 d, void *out) {
  Words16 first = Alternated<0>(a, b), second = Alternated<1>(a, b), third = Alternated<0>(c, d),
          fourth = Alternated<1>(c, d);
  // Each holds four pixels, and the four that come 16 later.
  Words16 parts[] = {Alternated<0>(first, third), Alternated<1>(first, third), Alternated<0>(second, fourth),
                     Alternated<1>(second, fourth)};
  auto *to = static_cast<uint8_t *>(out);
#pragma GCC unroll 2
  for (int i = 0; i < 4; i += 2, to += 32) {
    Words16 near =
        __builtin_shufflevector(parts[i], parts[i + 1], 0, 1, 2, 3, 4, 5, 6, 7, 16, 17, 18, 19, 20, 21, 22, 23);
    Words16 far =
        __builtin_shufflevector(parts[i], parts[i + 1], 8, 9, 10, 11, 12, 13, 14, 15, 24, 25, 26, 27, 28, 29, 30, 31);
    memcpy(to, &near, 32);
    memcpy(to + 64, &far, 32);
  }
}
