/* Formatted text: %d %i %u %o %x %X %c %s %S %p %f %g with - + # 0 and a blank, a width and a precision; sizes h l ll
   I64 z j t L. There are no exponents: %g of 1e-7 is "0", and %e and %a write as %g does. # only keeps the point of
   floats. %n stores nothing, and numbered arguments (%1$d) aren't known. */
#ifndef VYR_FORMAT_H
#define VYR_FORMAT_H
#include <stdarg.h>
#include <stddef.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Writes into a buffer of size bytes, cut to fit and terminated; NULL and 0 only measure. They return the length of the
   whole text. */
int VYR_FormatString(char *destination, size_t size, const char *format, ...) __attribute__((format(printf, 3, 4)));
int VYR_FormatStringV(char *destination, size_t size, const char *format, va_list arguments)
    __attribute__((format(printf, 3, 0)));

/* The text in a new block, *string, for the caller to free with VYR_FreeMemory. They return its length, or -1 with an
   error and NULL in *string. */
int VYR_FormatAllocString(char **string, const char *format, ...) __attribute__((format(printf, 2, 3)));
int VYR_FormatAllocStringV(char **string, const char *format, va_list arguments) __attribute__((format(printf, 2, 0)));

/* Like the first two, in 32-bit characters; -1 when something fails. */
int VYR_FormatWideString(wchar_t *destination, size_t size, const wchar_t *format, ...);
int VYR_FormatWideStringV(wchar_t *destination, size_t size, const wchar_t *format, va_list arguments);

#ifdef __cplusplus
}
#endif
#endif
