/* Shared objects, loaded while the program runs. */
#ifndef VYR_LOADSO_H
#define VYR_LOADSO_H
#include <vyr3/thread.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_SharedObject VYR_SharedObject;

/* NULL with an error. What is still loaded when the program closes the library goes then. */
VYR_SharedObject *VYR_LoadObject(const char *file);
void VYR_UnloadObject(VYR_SharedObject *handle);

/* A function of the object, or NULL with an error. */
VYR_FunctionPointer VYR_LoadFunction(VYR_SharedObject *handle, const char *name);

#ifdef __cplusplus
}
#endif
#endif
