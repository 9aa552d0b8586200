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

// Elsewhere plain loops are several times faster than the compiler's stand-ins for such vectors. So what shuffles bytes
// here knows one byte order only.
#ifdef __SSE2__
constexpr bool kHasVectors = true;
#else
constexpr bool kHasVectors = false;
#endif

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
  return (Shorts8)__builtin_shufflevector(bytes, Bytes16{}, 0, 16, 1, 16, 2, 16, 3, 16, 4, 16, 5, 16, 6, 16, 7, 16);
}

// 32 bytes as numbers: those at even places and those at odd ones, which needs no shuffling; and back.
struct EvenOdd {
  Words16 even, odd;
};
INLINE EvenOdd Split(Bytes32 bytes) {
  Words16 words = (Words16)bytes;
  return {words & 255, words >> 8};
}
INLINE Words16 Joined(EvenOdd numbers) { return numbers.even + (numbers.odd << 8); }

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
