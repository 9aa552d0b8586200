// Sixteen pixels at a time: the vectors that row loops share. Functions that use them are inlined into one that is
// compiled for wide vectors. Any thread.
#pragma once
#include <bit>
#include <cstdint>
#include <cstring>

#pragma GCC diagnostic ignored "-Wpsabi"  // vectors are only passed to functions that are inlined

typedef uint8_t Bytes16 __attribute__((vector_size(16)));
typedef int16_t Shorts8 __attribute__((vector_size(16)));
typedef int16_t Shorts16 __attribute__((vector_size(32)));
typedef uint16_t Words16 __attribute__((vector_size(32)));
typedef int32_t Ints8 __attribute__((vector_size(32)));

#define INLINE inline __attribute__((always_inline))

template <class Vector>
INLINE Vector LoadVector(const void *from) {
  Vector vector;
  memcpy(&vector, from, sizeof vector);
  return vector;
}

// Four or eight bytes into the first places.
INLINE Bytes16 LoadBytes4(const void *from) {
  typedef uint32_t Four __attribute__((vector_size(16)));
  return (Bytes16)Four{LoadVector<uint32_t>(from)};
}
INLINE Bytes16 LoadBytes8(const void *from) {
  typedef uint64_t Two __attribute__((vector_size(16)));
  return (Bytes16)Two{LoadVector<uint64_t>(from)};
}

// The first eight bytes as numbers, and back; the compiler would take them one by one.
INLINE Shorts8 Widened(Bytes16 bytes) {
  constexpr int kZero = std::endian::native == std::endian::little ? 16 : 0, kByte = 16 - kZero;
  return (Shorts8)__builtin_shufflevector(bytes, Bytes16{}, kByte, kZero, kByte + 1, kZero + 1, kByte + 2, kZero + 2, kByte + 3,
                                          kZero + 3, kByte + 4, kZero + 4, kByte + 5, kZero + 5, kByte + 6, kZero + 6,
                                          kByte + 7, kZero + 7);
}

// Writes 16 pixels of 32 bits. A channel's shift tells in which half of its pixel it lies.
template <int kRed, int kGreen, int kBlue, int kAlpha>
INLINE void StorePixels(Words16 r, Words16 g, Words16 b, void *out) {
  auto half = [&](int base) {
    Words16 word = {};
    if (kRed - base == 0 || kRed - base == 8) word |= r << uint16_t(kRed - base);
    if (kGreen - base == 0 || kGreen - base == 8) word |= g << uint16_t(kGreen - base);
    if (kBlue - base == 0 || kBlue - base == 8) word |= b << uint16_t(kBlue - base);
    const uint16_t alpha = kAlpha - base == 0 ? 0xFF : kAlpha - base == 8 ? 0xFF00 : 0;
    word |= Words16{} + alpha;
    return word;
  };
  constexpr bool kBig = std::endian::native == std::endian::big;
  Words16 first = half(kBig ? 16 : 0), second = half(kBig ? 0 : 16);
  Words16 low = __builtin_shufflevector(first, second, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23);
  Words16 high = __builtin_shufflevector(first, second, 8, 24, 9, 25, 10, 26, 11, 27, 12, 28, 13, 29, 14, 30, 15, 31);
  memcpy(out, &low, sizeof low);
  memcpy(static_cast<uint8_t *>(out) + sizeof low, &high, sizeof high);
}
