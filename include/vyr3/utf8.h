/* Characters in UTF-8. Each byte that belongs to no character counts as one U+FFFD. */
#ifndef VYR_UTF8_H
#define VYR_UTF8_H
#include <stddef.h>
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif

/* The next character, 0 at the end. Moves *text behind it, and takes its bytes from *length, the bytes that are left
   (NULL: the text ends with its terminator). */
uint32_t VYR_StepUTF8(const char **text, size_t *length);

/* The character before *text, and moves there; 0 at the start. Here several bytes in a row that belong to no character
   may count as one. */
uint32_t VYR_StepBackUTF8(const char *start, const char **text);

/* Writes a character in 1 to 4 bytes and returns the place behind them. */
char *VYR_EncodeUTF8(uint32_t character, char *destination);

/* The number of characters; the bounded one looks at size bytes at most. */
size_t VYR_CountUTF8Chars(const char *string);
size_t VYR_CountUTF8CharsBounded(const char *string, size_t size);

/* Copies into a buffer of size bytes, cut between two characters and terminated. Returns the bytes copied. */
size_t VYR_CopyUTF8Bounded(char *destination, const char *source, size_t size);

#ifdef __cplusplus
}
#endif
#endif
