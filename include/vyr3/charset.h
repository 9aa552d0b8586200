/* Text from one character set to another: ASCII, ISO-8859-1, WCHAR_T, and the forms of Unicode (UTF-8, UCS-2LE ...). */
#ifndef VYR_CHARSET_H
#define VYR_CHARSET_H
#include <stddef.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_CharsetConverter VYR_CharsetConverter;

/* What VYR_OpenCharsetConverter returns on failure. */
#define VYR_NO_CHARSET_CONVERTER ((VYR_CharsetConverter *)-1)

/* What VYR_ConvertCharset returns when it stops early. */
#define VYR_CHARSET_NO_CONVERTER (-1)
#define VYR_CHARSET_NO_ROOM (-2)    /* the output is full */
#define VYR_CHARSET_INCOMPLETE (-4) /* the input ends inside a character */

/* A converter, or VYR_NO_CHARSET_CONVERTER for unknown names. NULL and "" mean the locale's character set. */
VYR_CharsetConverter *VYR_OpenCharsetConverter(const char *to, const char *from);

/* Converts what it can and moves the four variables on. Returns the number of characters, or why it stopped. What
   cannot be converted becomes U+FFFD or '?'. */
ptrdiff_t VYR_ConvertCharset(VYR_CharsetConverter *converter, const char **input, size_t *input_left, char **output,
                             size_t *output_left);

/* 0, or -1 for VYR_NO_CHARSET_CONVERTER. */
int VYR_CloseCharsetConverter(VYR_CharsetConverter *converter);

/* Converts size bytes into a new block that ends with four zero bytes, for the caller to free with VYR_FreeMemory; NULL
   when that fails. NULL and "" mean UTF-8. */
char *VYR_ConvertCharsetString(const char *to, const char *from, const char *input, size_t size);

#ifdef __cplusplus
}
#endif
#endif
