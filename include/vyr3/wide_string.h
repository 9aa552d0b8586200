/* Strings of 32-bit characters. Lengths and limits count characters. */
#ifndef VYR_WIDE_STRING_H
#define VYR_WIDE_STRING_H
#include <stddef.h>
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif

size_t VYR_GetWideStringLength(const wchar_t *string);
size_t VYR_GetWideStringLengthBounded(const wchar_t *string, size_t limit);

/* Copy, or append, into a buffer of size characters, cut to fit and terminated. They return the length that would have
   been needed. */
size_t VYR_CopyWideStringBounded(wchar_t *destination, const wchar_t *source, size_t size);
size_t VYR_AppendWideStringBounded(wchar_t *destination, const wchar_t *source, size_t size);

/* A copy for the caller to free with VYR_FreeMemory, or NULL with an error. */
wchar_t *VYR_DuplicateWideString(const wchar_t *string) __attribute__((malloc));

/* The first place where the needle stands, or NULL; the bounded one looks at limit characters. */
wchar_t *VYR_FindWideSubstring(const wchar_t *haystack, const wchar_t *needle);
wchar_t *VYR_FindWideSubstringBounded(const wchar_t *haystack, const wchar_t *needle, size_t limit);

/* Below 0, 0 or above 0. */
int VYR_CompareWideStrings(const wchar_t *a, const wchar_t *b);
int VYR_CompareWideStringsBounded(const wchar_t *a, const wchar_t *b, size_t limit);

/* The same without regard to case, in all scripts: -1, 0 or 1. */
int VYR_CompareWideStringsCaseless(const wchar_t *a, const wchar_t *b);
int VYR_CompareWideStringsCaselessBounded(const wchar_t *a, const wchar_t *b, size_t limit);

/* An integer as VYR_ParseLong reads it. */
int32_t VYR_ParseWideLong(const wchar_t *string, wchar_t **end, int base);

#ifdef __cplusplus
}
#endif
#endif
