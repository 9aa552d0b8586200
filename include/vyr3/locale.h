/* The user's languages. */
#ifndef VYR_LOCALE_H
#define VYR_LOCALE_H
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_Locale {
  const char *language; /* "de" */
  const char *country;  /* "CH", or NULL */
} VYR_Locale;

/* The languages that the user reads, the dearest first, then NULL. count may be NULL. Free the array with one
   VYR_FreeMemory. NULL when nothing is known, or with an error. */
VYR_Locale **VYR_GetPreferredLocales(int *count);

#ifdef __cplusplus
}
#endif
#endif
