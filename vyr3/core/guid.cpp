// GUIDs as text. Any thread.
#include <vyr3/guid.h>

#include <algorithm>
#include <cstring>

void VYR_GUIDToString(VYR_GUID guid, char *buffer, int size) {
  if (!buffer || size < 1) return;
  int bytes = std::min(16, (size - 1) / 2);
  for (int i = 0; i < bytes; ++i) {
    *buffer++ = "0123456789abcdef"[guid.data[i] >> 4];
    *buffer++ = "0123456789abcdef"[guid.data[i] & 15];
  }
  *buffer = 0;
}

static uint8_t DigitValue(char digit) {
  if (digit >= '0' && digit <= '9') return uint8_t(digit - '0');
  if (digit >= 'A' && digit <= 'F') return uint8_t(digit - 'A' + 10);
  if (digit >= 'a' && digit <= 'f') return uint8_t(digit - 'a' + 10);
  return 0;
}

VYR_GUID VYR_StringToGUID(const char *text) {
  VYR_GUID guid = {};
  size_t bytes = text ? std::min<size_t>(16, strlen(text) / 2) : 0;
  for (size_t i = 0; i < bytes; ++i) guid.data[i] = uint8_t(DigitValue(text[2 * i]) << 4 | DigitValue(text[2 * i + 1]));
  return guid;
}
