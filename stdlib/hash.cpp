// Checksums and hashes. Any thread.
#include <vyr3/hash.h>

#include <array>
#include <bit>

#include "base/bytes.h"

// What a byte adds to a reflected CRC, for each distance of up to 7 bytes from the end of a step.
using CrcTables = std::array<std::array<uint32_t, 256>, 8>;

// Works with the lowest bit first. Table 0 has the CRC of a single byte, and table n that of the
// byte with n zero bytes behind it.
static constexpr CrcTables MakeCrcTables(uint32_t polynomial) {
  CrcTables tables = {};
  for (uint32_t byte = 0; byte < 256; ++byte) {
    uint32_t crc = byte;
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? polynomial : 0);
    tables[0][byte] = crc;
  }
  for (int distance = 1; distance < 8; ++distance)
    for (uint32_t byte = 0; byte < 256; ++byte) {
      // One more zero byte is pushed through table 0.
      uint32_t nearer = tables[distance - 1][byte];
      tables[distance][byte] = nearer >> 8 ^ tables[0][nearer & 0xFF];
    }
  return tables;
}

static constexpr CrcTables kCrc16 = MakeCrcTables(0xA001), kCrc32 = MakeCrcTables(0xEDB88320);

static uint32_t ComputeCrc(const CrcTables &tables, uint32_t crc, const void *data, size_t size) {
  auto *p = static_cast<const uint8_t *>(data);
  for (; size >= 8; size -= 8, p += 8) {
    // The old CRC goes into the first bytes of the step. The first byte has seven behind it and so
    // takes table 7, the last takes table 0.
    uint32_t low = ReadU32LE(p) ^ crc, high = ReadU32LE(p + 4);
    crc = tables[7][low & 0xFF] ^ tables[6][low >> 8 & 0xFF] ^ tables[5][low >> 16 & 0xFF] ^ tables[4][low >> 24] ^
          tables[3][high & 0xFF] ^ tables[2][high >> 8 & 0xFF] ^ tables[1][high >> 16 & 0xFF] ^ tables[0][high >> 24];
  }
  for (; size; --size, ++p) crc = crc >> 8 ^ tables[0][(crc ^ *p) & 0xFF];
  return crc;
}

uint16_t VYR_ComputeCRC16(uint16_t crc, const void *data, size_t size) {
  return uint16_t(ComputeCrc(kCrc16, crc, data, size));
}
uint32_t VYR_ComputeCRC32(uint32_t crc, const void *data, size_t size) {
  // Inverting at both ends lets a result be passed in again: starting from 0, "ab" and then "c"
  // give the same as "abc".
  return ~ComputeCrc(kCrc32, ~crc, data, size);
}

static uint32_t MixBlock(uint32_t block) { return std::rotl(block * 0xCC9E2D51, 15) * 0x1B873593; }

uint32_t VYR_ComputeMurmur3(const void *data, size_t size, uint32_t seed) {
  auto *p = static_cast<const uint8_t *>(data);
  uint32_t hash = seed;
  size_t left = size;
  for (; left >= 4; left -= 4, p += 4) hash = std::rotl(hash ^ MixBlock(ReadU32LE(p)), 13) * 5 + 0xE6546B64;

  // The last 0 to 3 bytes, the first of them lowest as in a full block: 01 02 becomes 0x0201.
  // Without any, MixBlock gives 0 and only the size is mixed in.
  uint32_t tail = 0;
  while (left) tail = tail << 8 | p[--left];
  hash ^= MixBlock(tail) ^ uint32_t(size);

  hash = (hash ^ hash >> 16) * 0x85EBCA6B;
  hash = (hash ^ hash >> 13) * 0xC2B2AE35;
  return hash ^ hash >> 16;
}
