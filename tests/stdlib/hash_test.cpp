// Checksums, hashes and random numbers.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <cstring>
#include <random>
#include <vector>

// Bit by bit, as the definition goes.
static uint32_t PlainCrc(uint32_t polynomial, uint32_t crc, const uint8_t *data, size_t size) {
  while (size--) {
    crc ^= *data++;
    // The lowest bit goes first, so the polynomial has to be given with its bits reversed. Nothing
    // is inverted here; callers add that where a checksum needs it.
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? polynomial : 0);
  }
  return crc;
}

TEST(Hash, Crc) {
  EXPECT_EQ(VYR_ComputeCRC16(0, "123456789", 9), 0xBB3D);
  EXPECT_EQ(VYR_ComputeCRC32(0, "123456789", 9), 0xCBF43926);
  // A result passed as the start value continues the checksum, so text may come in pieces.
  EXPECT_EQ(VYR_ComputeCRC32(VYR_ComputeCRC32(0, "1234", 4), "56789", 5), 0xCBF43926);
  EXPECT_EQ(VYR_ComputeCRC32(77, "", 0), 77u);

  std::mt19937 random(1);
  std::vector<uint8_t> data(5000);
  for (auto &byte : data) byte = uint8_t(random());
  // Seventeen offsets cover every alignment up to 16 bytes. Sizes go one by one to 300 and then in
  // steps of 511 up to 4899, so the furthest byte read stays within the 5000.
  for (size_t offset = 0; offset < 17; ++offset)
    for (size_t size = 0; size < 4900; size += size < 300 ? 1 : 511) {
      // The 32-bit checksum inverts its start value and its result, the 16-bit one neither.
      ASSERT_EQ(VYR_ComputeCRC32(5, &data[offset], size), ~PlainCrc(0xEDB88320, ~5u, &data[offset], size)) << size;
      ASSERT_EQ(VYR_ComputeCRC16(5, &data[offset], size), PlainCrc(0xA001, 5, &data[offset], size)) << size;
    }
}

// The published check of this hash: the hash of the hashes of 0, 0 1, 0 1 2 ... with falling seeds.
TEST(Hash, Murmur3) {
  uint8_t key[257], hashes[256 * 4];
  for (uint32_t i = 0; i < 256; ++i) {
    key[i] = uint8_t(i);
    uint32_t hash = VYR_ComputeMurmur3(key, i, 256 - i);
    // Stored lowest byte first, so that the final hash is the same on any machine.
    for (int byte = 0; byte < 4; ++byte) hashes[4 * i + byte] = uint8_t(hash >> 8 * byte);
  }
  EXPECT_EQ(VYR_ComputeMurmur3(hashes, sizeof hashes, 0), 0xB0F57EE3);
  uint32_t hash = VYR_ComputeMurmur3(key, 19, 3);
  // The same 19 bytes at another alignment must hash alike; 19 is four words and a tail of three
  // bytes.
  memmove(key + 1, key, 19);
  EXPECT_EQ(VYR_ComputeMurmur3(key + 1, 19, 3), hash);
}

TEST(Random, FollowsItsSeed) {
  uint64_t state = 0;
  // A step multiplies the state by 0xFF1CD035 and adds 5, and the result is the upper 32 bits: 0
  // becomes 5 with the result 0, then the upper half is 4.
  EXPECT_EQ(VYR_RandomBitsWithState(&state), 0u);
  EXPECT_EQ(state, 5u);
  EXPECT_EQ(VYR_RandomBitsWithState(&state), 4u);
  EXPECT_EQ(state, 5 * uint64_t(0xFF1CD035) + 5);
  EXPECT_EQ(VYR_RandomBitsWithState(nullptr), 0u);
  EXPECT_EQ(VYR_RandomFloatWithState(nullptr), 0);

  uint64_t before = state;
  EXPECT_EQ(VYR_RandomInRangeWithState(&state, -5), 0);
  // A negative limit draws nothing, while a limit of 0 also returns 0 but moves the state on.
  EXPECT_EQ(state, before);
  EXPECT_EQ(VYR_RandomInRangeWithState(&state, 0), 0);
  EXPECT_NE(state, before);

  VYR_SeedRandom(1234);
  state = 1234;
  int seen[6] = {};
  for (int i = 0; i < 6000; ++i) {
    int32_t number = VYR_RandomInRange(6);
    // The shared generator and the local state start from the same seed and must stay in step.
    ASSERT_EQ(number, VYR_RandomInRangeWithState(&state, 6));
    ++seen[number];
  }
  for (int count : seen) EXPECT_NEAR(count, 1000, 150);
  for (int i = 0; i < 1000; ++i) {
    float number = VYR_RandomFloat();
    ASSERT_TRUE(number >= 0 && number < 1);
    // Floats are whole multiples of 2 to the -24th, which a float holds exactly, so none is
    // rounded up to 1.
    ASSERT_EQ(number * 0x1p24f, std::floor(number * 0x1p24f));
  }
  VYR_SeedRandom(0);
  uint32_t first = VYR_RandomBits();
  VYR_SeedRandom(0);
  // Seed 0 does not stand for a fixed sequence: seeding with it twice gives different numbers.
  EXPECT_NE(VYR_RandomBits(), first);
}
