/* Values out of text: %d %i %u %o %x %p %f %s %[ %c %n with * and a width; sizes hh h l ll I64 z j t L. %f, %e, %g and
   %a read digits and a point, but no exponent. %S and %C take their argument and store nothing. */
#ifndef VYR_SCAN_H
#define VYR_SCAN_H
#include <stdarg.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Return the number of values assigned, -1 for an empty text. A conversion that finds nothing is passed over; %f stores
   a float, %lf a double. */
int VYR_ScanString(const char *text, const char *format, ...) __attribute__((format(scanf, 2, 3)));
int VYR_ScanStringV(const char *text, const char *format, va_list arguments) __attribute__((format(scanf, 2, 0)));

#ifdef __cplusplus
}
#endif
#endif
