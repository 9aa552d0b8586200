// Checksums and hashes. Any thread.
#include <vyr3/hash.h>

#include <array>
#include <bit>
#ifdef __x86_64__
#include <immintrin.h>
#endif

#include "base/bytes.h"

// What a byte adds to a reflected CRC, for each distance of up to 7 bytes from the end of a step.
using CrcTables = std::array<std::array<uint32_t, 256>, 8>;

// Runs at compile time. Table 0 holds what the eight bit steps make of a single byte; table n is
// the same with n zero bytes sent after it. The register shifts right, so the polynomial has to be
// given with its bits reversed.
static constexpr CrcTables MakeCrcTables(uint32_t polynomial) {
  CrcTables tables = {};
  for (uint32_t byte = 0; byte < 256; ++byte) {
    uint32_t crc = byte;
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? polynomial : 0);
    tables[0][byte] = crc;
  }
  for (int distance = 1; distance < 8; ++distance)
    for (uint32_t byte = 0; byte < 256; ++byte) {
      // Sends one more zero byte through the entry of the table before, by the same step that
      // ComputeCrc uses for a single byte. So table 0 must be complete first.
      uint32_t nearer = tables[distance - 1][byte];
      tables[distance][byte] = nearer >> 8 ^ tables[0][nearer & 0xFF];
    }
  return tables;
}

// With a polynomial of 16 bits no entry exceeds 0xFFFF, so a register that starts within 16 bits
// stays there.
static constexpr CrcTables kCrc16 = MakeCrcTables(0xA001), kCrc32 = MakeCrcTables(0xEDB88320);

// Neither inverts the register nor sets a start value: that is left to the callers. So a result
// can be passed in again to go on with more data.
static uint32_t ComputeCrc(const CrcTables &tables, uint32_t crc, const void *data, size_t size) {
  auto *p = static_cast<const uint8_t *>(data);
  for (; size >= 8; size -= 8, p += 8) {
    // The register is four bytes wide and meets only the first four bytes. The first byte has
    // seven behind it in the step and so takes table 7; the last takes table 0.
    uint32_t low = ReadU32LE(p) ^ crc, high = ReadU32LE(p + 4);
    crc = tables[7][low & 0xFF] ^ tables[6][low >> 8 & 0xFF] ^ tables[5][low >> 16 & 0xFF] ^ tables[4][low >> 24] ^
          tables[3][high & 0xFF] ^ tables[2][high >> 8 & 0xFF] ^ tables[1][high >> 16 & 0xFF] ^ tables[0][high >> 24];
  }
  for (; size; --size, ++p) crc = crc >> 8 ^ tables[0][(crc ^ *p) & 0xFF];
  return crc;
}

#ifdef __x86_64__
// A block of 16 bytes moves on by a distance when its two halves are multiplied with these: powers of x modulo the
// polynomial, in the reflected order of bits.
struct FoldFactors {
  uint64_t low, high;
  // For 512 bits the exponents are 544 and 480. They lie 64 apart because, in reflected order, the
  // low half holds the higher powers.
  constexpr explicit FoldFactors(int bits) : low(Power(bits + 32)), high(Power(bits - 32)) {}

 private:
  static constexpr uint64_t Power(int exponent) {
    uint32_t power = 0x80000000;
    while (exponent--) power = power >> 1 ^ (power & 1 ? 0xEDB88320 : 0);
    // The carry-less product of two 64-bit halves has 127 bits, so in reflected order it comes out
    // one place off. The doubled factor makes up for that.
    return uint64_t(power) << 1;
  }
};

__attribute__((target("pclmul"))) static inline __m128i Fold(__m128i block, __m128i factors, __m128i next) {
  return _mm_clmulepi64_si128(block, factors, 0x00) ^ _mm_clmulepi64_si128(block, factors, 0x11) ^ next;
}

// Folds all but the last few bytes into one block, which has the CRC of them all.
__attribute__((target("pclmul"))) static uint32_t FoldCrc32(uint32_t crc, const uint8_t *p, size_t size) {
  static constexpr FoldFactors kFourBlocks(512), kOneBlock(128);
  auto load = [](const uint8_t *from) { return _mm_loadu_si128(reinterpret_cast<const __m128i *>(from)); };
  __m128i factors = _mm_set_epi64x(int64_t(kFourBlocks.high), int64_t(kFourBlocks.low));
  __m128i a = load(p) ^ _mm_cvtsi32_si128(int(crc)), b = load(p + 16), c = load(p + 32), d = load(p + 48);
  // Of 200 bytes, the first load leaves 136, two rounds leave 8, and these go through the tables
  // at the end. At least 64 bytes must be there on entry, which the caller checks.
  for (p += 64, size -= 64; size >= 64; p += 64, size -= 64) {
    a = Fold(a, factors, load(p));
    b = Fold(b, factors, load(p + 16));
    c = Fold(c, factors, load(p + 32));
    d = Fold(d, factors, load(p + 48));
  }
  factors = _mm_set_epi64x(int64_t(kOneBlock.high), int64_t(kOneBlock.low));
  // The earliest block is folded into the next each time, so the order a, b, c, d must stay.
  a = Fold(Fold(Fold(a, factors, b), factors, c), factors, d);
  for (; size >= 16; p += 16, size -= 16) a = Fold(a, factors, load(p));
  uint8_t folded[16];
  _mm_storeu_si128(reinterpret_cast<__m128i *>(folded), a);
  // The register went into the first block at the start, so the folded bytes begin from 0 and the
  // rest goes on from their result.
  return ComputeCrc(kCrc32, ComputeCrc(kCrc32, 0, folded, sizeof folded), p, size);
}
#endif

uint16_t VYR_ComputeCRC16(uint16_t crc, const void *data, size_t size) {
  return uint16_t(ComputeCrc(kCrc16, crc, data, size));
}
uint32_t VYR_ComputeCRC32(uint32_t crc, const void *data, size_t size) {
#ifdef __x86_64__
  // The inversion on the way out is undone by the one on the way in when a result is passed as
  // crc, so data may come in pieces. The processor is asked at run time, as only the folding
  // functions are built for the instruction.
  if (size >= 64 && __builtin_cpu_supports("pclmul")) return ~FoldCrc32(~crc, static_cast<const uint8_t *>(data), size);
#endif
  return ~ComputeCrc(kCrc32, ~crc, data, size);
}

static uint32_t MixBlock(uint32_t block) { return std::rotl(block * 0xCC9E2D51, 15) * 0x1B873593; }

uint32_t VYR_ComputeMurmur3(const void *data, size_t size, uint32_t seed) {
  auto *p = static_cast<const uint8_t *>(data);
  uint32_t hash = seed;
  size_t left = size;
  for (; left >= 4; left -= 4, p += 4) hash = std::rotl(hash ^ MixBlock(ReadU32LE(p)), 13) * 5 + 0xE6546B64;

  uint32_t tail = 0;
  while (left) tail = tail << 8 | p[--left];
  // The one to three bytes left form a little-endian number: 01 02 03 gives 0x030201. With none
  // left the tail is 0, which MixBlock leaves at 0.
  hash ^= MixBlock(tail) ^ uint32_t(size);

  // Each of these steps can be undone, so two different hashes stay different while their bits
  // spread.
  hash = (hash ^ hash >> 16) * 0x85EBCA6B;
  hash = (hash ^ hash >> 13) * 0xC2B2AE35;
  return hash ^ hash >> 16;
}
