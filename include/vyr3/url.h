/* Addresses, shown by the user's own programs. */
#ifndef VYR_URL_H
#define VYR_URL_H
#include <stdbool.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Opens an address in the user's browser, mail program, ...; false with an error. */
bool VYR_OpenURL(const char *url);

#ifdef __cplusplus
}
#endif
#endif
