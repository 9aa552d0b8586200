/* Checksums and hashes. */
#ifndef VYR_HASH_H
#define VYR_HASH_H
#include <stddef.h>
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Start with 0, and pass the last result in to go on. CRC-16 is the one called ARC, CRC-32 that of zip files. */
uint16_t VYR_ComputeCRC16(uint16_t crc, const void *data, size_t size);
uint32_t VYR_ComputeCRC32(uint32_t crc, const void *data, size_t size);

/* MurmurHash3, the 32-bit form; the same on every machine. */
uint32_t VYR_ComputeMurmur3(const void *data, size_t size, uint32_t seed);

#ifdef __cplusplus
}
#endif
#endif
