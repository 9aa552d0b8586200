/* Records of functions that an application fills in for the library. */
#ifndef VYR_INTERFACE_H
#define VYR_INTERFACE_H
#include <stdint.h>
#include <string.h>

/* Clears such a record and notes its size, before you fill it in:
     VYR_IOStreamInterface source;
     VYR_INIT_INTERFACE(&source);
     source.read = ReadFromSource; */
#define VYR_INIT_INTERFACE(record) \
  ((void)memset((record), 0, sizeof *(record)), (void)((record)->version = (uint32_t)sizeof *(record)))

#endif
