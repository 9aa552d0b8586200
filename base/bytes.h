// Numbers in files and on wires: every read and write names its byte order. Any alignment.
#pragma once
#include <bit>
#include <cstdint>
#include <cstring>

// For integers: the casts go through the unsigned type of the same size, so signed values keep
// their bits, while a float would be converted by value. 0x1234 becomes 0x3412.
template <class T>
constexpr T SwapBytes(T value) {
  if constexpr (sizeof(T) == 1)
    return value;
  else if constexpr (sizeof(T) == 2)
    return T(__builtin_bswap16(uint16_t(value)));
  else if constexpr (sizeof(T) == 4)
    return T(__builtin_bswap32(uint32_t(value)));
  else
    return T(__builtin_bswap64(uint64_t(value)));
}

// Swapping twice restores the value, so this also turns a native number into a big-endian one; the
// Write functions use it that way.
template <class T>
constexpr T FromBE(T value) {
  return std::endian::native == std::endian::big ? value : SwapBytes(value);
}
template <class T>
constexpr T FromLE(T value) {
  return std::endian::native == std::endian::little ? value : SwapBytes(value);
}

// Copying the bytes, instead of dereferencing a cast pointer, is what permits any alignment and
// any type of buffer.
template <class T>
T LoadWord(const void *from) {
  T value;
  memcpy(&value, from, sizeof value);
  return value;
}
// The type of value decides how many bytes are written; the functions below fix it through their
// parameters.
template <class T>
void StoreWord(void *to, T value) {
  memcpy(to, &value, sizeof value);
}

// The bytes 12 34 (hex) give 0x1234 on either kind of machine; ReadU16LE gives 0x3412.
inline uint16_t ReadU16BE(const void *p) { return FromBE(LoadWord<uint16_t>(p)); }
inline uint32_t ReadU32BE(const void *p) { return FromBE(LoadWord<uint32_t>(p)); }
inline uint64_t ReadU64BE(const void *p) { return FromBE(LoadWord<uint64_t>(p)); }
inline uint16_t ReadU16LE(const void *p) { return FromLE(LoadWord<uint16_t>(p)); }
inline uint32_t ReadU32LE(const void *p) { return FromLE(LoadWord<uint32_t>(p)); }
inline uint64_t ReadU64LE(const void *p) { return FromLE(LoadWord<uint64_t>(p)); }

inline void WriteU16BE(void *p, uint16_t value) { StoreWord(p, FromBE(value)); }
inline void WriteU32BE(void *p, uint32_t value) { StoreWord(p, FromBE(value)); }
inline void WriteU64BE(void *p, uint64_t value) { StoreWord(p, FromBE(value)); }
inline void WriteU16LE(void *p, uint16_t value) { StoreWord(p, FromLE(value)); }
inline void WriteU32LE(void *p, uint32_t value) { StoreWord(p, FromLE(value)); }
inline void WriteU64LE(void *p, uint64_t value) { StoreWord(p, FromLE(value)); }
