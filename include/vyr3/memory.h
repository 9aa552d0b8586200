/* Memory: every allocation of the libraries goes through these functions. */
#ifndef VYR_MEMORY_H
#define VYR_MEMORY_H
#include <stdbool.h>
#include <stddef.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef void *(*VYR_AllocateFunction)(size_t size);
typedef void *(*VYR_AllocateZeroedFunction)(size_t count, size_t size);
typedef void *(*VYR_ReallocateFunction)(void *memory, size_t size);
typedef void (*VYR_FreeFunction)(void *memory);

/* At least size bytes, or NULL with an error. Free them with VYR_FreeMemory. */
void *VYR_AllocateMemory(size_t size) __attribute__((malloc, warn_unused_result));

/* The same for count elements of size bytes, filled with zeros. */
void *VYR_AllocateZeroedMemory(size_t count, size_t size) __attribute__((malloc, warn_unused_result));

/* Resizes a block (NULL: a new one). On failure NULL with an error, and the old block stays as it is. */
void *VYR_ReallocateMemory(void *memory, size_t size) __attribute__((warn_unused_result));

/* Frees a block; NULL is ignored. */
void VYR_FreeMemory(void *memory);

/* A block at a multiple of alignment, or NULL. Free it with VYR_FreeAligned, nothing else. */
void *VYR_AllocateAligned(size_t alignment, size_t size) __attribute__((malloc, warn_unused_result));

/* Frees a block of VYR_AllocateAligned; NULL is ignored. */
void VYR_FreeAligned(void *memory);

/* The functions that the library started with. Any pointer may be NULL. */
void VYR_GetOriginalMemoryFunctions(VYR_AllocateFunction *allocate, VYR_AllocateZeroedFunction *allocate_zeroed,
                                    VYR_ReallocateFunction *reallocate, VYR_FreeFunction *release);

/* The functions in use. Any pointer may be NULL. */
void VYR_GetMemoryFunctions(VYR_AllocateFunction *allocate, VYR_AllocateZeroedFunction *allocate_zeroed,
                            VYR_ReallocateFunction *reallocate, VYR_FreeFunction *release);

/* Replaces all four functions; false with an error when one is NULL. Do it first thing in main: blocks that were
   allocated before are resized and freed by the new functions, too. */
bool VYR_SetMemoryFunctions(VYR_AllocateFunction allocate, VYR_AllocateZeroedFunction allocate_zeroed,
                            VYR_ReallocateFunction reallocate, VYR_FreeFunction release);

/* Always -1: allocations are not counted. */
int VYR_GetNumAllocations(void);

#ifdef __cplusplus
}
#endif
#endif
