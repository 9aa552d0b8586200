/* 16-byte device identities. */
#ifndef VYR_GUID_H
#define VYR_GUID_H
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_GUID {
  uint8_t data[16];
} VYR_GUID;

/* Writes up to 32 hexadecimal digits and a zero, cut to size bytes. */
void VYR_GUIDToString(VYR_GUID guid, char *buffer, int size);

/* Reads up to 32 hexadecimal digits; the rest is zero. */
VYR_GUID VYR_StringToGUID(const char *text);

#ifdef __cplusplus
}
#endif
#endif
