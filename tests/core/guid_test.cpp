// GUIDs as text.
#include <gtest/gtest.h>
#include <vyr3/guid.h>

#include <cstring>

TEST(GUID, GoesToTextAndBack) {
  const char *text = "00112233445566778899aabbccddeeff";
  VYR_GUID guid = VYR_StringToGUID("00112233445566778899AABBCCDDEEFFff");
  char buffer[40];
  for (int size : {40, 33, 32, 10, 2, 1}) {
    memset(buffer, '?', sizeof buffer);
    VYR_GUIDToString(guid, buffer, size);
    size_t digits = size_t(size > 32 ? 32 : (size - 1) / 2 * 2);
    EXPECT_EQ(strlen(buffer), digits);
    EXPECT_FALSE(memcmp(buffer, text, digits));
  }
  VYR_GUIDToString(guid, nullptr, 10);
  guid = VYR_StringToGUID("0gg1fff");
  const uint8_t expected[] = {0x00, 0x01, 0xFF, 0x00};
  EXPECT_FALSE(memcmp(guid.data, expected, sizeof expected));
}
