/* Strings of bytes, their text in UTF-8, and plain memory. Comparisons take bytes as unsigned. */
#ifndef VYR_STRING_H
#define VYR_STRING_H
#include <stddef.h>
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif

/* As memcpy, memmove and memset: they return the destination. */
void *VYR_CopyMemory(void *destination, const void *source, size_t size);
void *VYR_MoveMemory(void *destination, const void *source, size_t size);
void *VYR_FillMemory(void *destination, int byte, size_t size);

/* Writes a 32-bit value count times. */
void *VYR_FillMemory32(void *destination, uint32_t value, size_t count);

/* The difference of the first unequal bytes, 0 when all are equal. */
int VYR_CompareMemory(const void *a, const void *b, size_t size);

size_t VYR_GetStringLength(const char *string);

/* The same, but at most limit; reads no further. */
size_t VYR_GetStringLengthBounded(const char *string, size_t limit);

/* Copy, or append, into a buffer of size bytes, cut to fit and terminated. They return the length that would have been
   needed: a result of size or more means that something is missing. */
size_t VYR_CopyStringBounded(char *destination, const char *source, size_t size);
size_t VYR_AppendStringBounded(char *destination, const char *source, size_t size);

/* A copy for the caller to free with VYR_FreeMemory, or NULL with an error. */
char *VYR_DuplicateString(const char *string) __attribute__((malloc));

/* The same of at most limit bytes; reads no further. */
char *VYR_DuplicateStringBounded(const char *string, size_t limit) __attribute__((malloc));

/* Change a string in place and return it. The case changes for ASCII letters only. */
char *VYR_ReverseString(char *string);
char *VYR_UpperCaseString(char *string);
char *VYR_LowerCaseString(char *string);

/* As strchr, strrchr, strstr and strpbrk: NULL when there is none. */
char *VYR_FindChar(const char *string, int character);
char *VYR_FindLastChar(const char *string, int character);
char *VYR_FindSubstring(const char *haystack, const char *needle);
char *VYR_FindAnyChar(const char *string, const char *set);

/* The same for a needle that lies wholly within the first limit bytes. */
char *VYR_FindSubstringBounded(const char *haystack, const char *needle, size_t limit);

/* Below 0, 0 or above 0, as strcmp and strncmp. */
int VYR_CompareStrings(const char *a, const char *b);
int VYR_CompareStringsBounded(const char *a, const char *b, size_t limit);

/* The same without regard to case, in all scripts: -1, 0 or 1. */
int VYR_CompareStringsCaseless(const char *a, const char *b);
int VYR_CompareStringsCaselessBounded(const char *a, const char *b, size_t limit);

/* The first place where the needle stands, without regard to case, or NULL. */
char *VYR_FindSubstringCaseless(const char *haystack, const char *needle);

/* Cuts a string into tokens, as strtok_r: the string at first, then NULL, until the result is NULL. */
char *VYR_TokenizeString(char *string, const char *delimiters, char **save);

#ifdef __cplusplus
}
#endif
#endif
