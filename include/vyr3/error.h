/* Error messages, one for each thread. */
#ifndef VYR_ERROR_H
#define VYR_ERROR_H
#include <stdarg.h>
#include <stdbool.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Sets this thread's message from a format (see format.h). Always false, so that a failing function can return it. */
bool VYR_SetError(const char *format, ...) __attribute__((format(printf, 1, 2)));

/* The same with an argument list. */
bool VYR_SetErrorV(const char *format, va_list arguments) __attribute__((format(printf, 1, 0)));

/* The message "Out of memory". Always false. */
bool VYR_SetOutOfMemoryError(void);

/* This thread's last message, empty when there is none, never NULL. It stays valid until the next but one. */
const char *VYR_GetError(void);

/* Forgets the message. Always true. */
bool VYR_ClearError(void);

#ifdef __cplusplus
}
#endif
#endif
