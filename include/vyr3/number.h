/* Numbers to text and back. A long has 32 bits. */
#ifndef VYR_NUMBER_H
#define VYR_NUMBER_H
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Write a number in a radix from 2 to 36, with capital letters, and return the text. 34 bytes hold every 32-bit number,
   66 bytes every 64-bit one. */
char *VYR_IntToString(int value, char *text, int radix);
char *VYR_UIntToString(unsigned int value, char *text, int radix);
char *VYR_LongToString(int32_t value, char *text, int radix);
char *VYR_ULongToString(uint32_t value, char *text, int radix);
char *VYR_LongLongToString(int64_t value, char *text, int radix);
char *VYR_ULongLongToString(uint64_t value, char *text, int radix);

/* As atoi and atof: 0 when there is no number. */
int VYR_StringToInt(const char *string);
double VYR_StringToDouble(const char *string);

/* As strtol and its kin: *end (end may be NULL) goes behind the number. Base 0 takes it from the text: 0x, 0 or none.
   Numbers beyond the range give the nearest limit. */
int32_t VYR_ParseLong(const char *string, char **end, int base);
uint32_t VYR_ParseULong(const char *string, char **end, int base);
int64_t VYR_ParseLongLong(const char *string, char **end, int base);
uint64_t VYR_ParseULongLong(const char *string, char **end, int base);
double VYR_ParseDouble(const char *string, char **end);

#ifdef __cplusplus
}
#endif
#endif
