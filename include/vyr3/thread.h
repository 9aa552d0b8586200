/* Threads and their own storage. */
#ifndef VYR_THREAD_H
#define VYR_THREAD_H
#include <stdbool.h>
#include <stdint.h>
#include <vyr3/atomic.h>
#include <vyr3/properties.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_Thread VYR_Thread;
typedef uint64_t VYR_ThreadID;
typedef int (*VYR_ThreadFunction)(void *userdata);
typedef void (*VYR_FunctionPointer)(void);

typedef enum VYR_ThreadState {
  VYR_THREAD_UNKNOWN,
  VYR_THREAD_ALIVE,
  VYR_THREAD_DETACHED,
  VYR_THREAD_COMPLETE
} VYR_ThreadState;

typedef enum VYR_ThreadPriority {
  VYR_THREAD_PRIORITY_LOW,
  VYR_THREAD_PRIORITY_NORMAL,
  VYR_THREAD_PRIORITY_HIGH,
  VYR_THREAD_PRIORITY_TIME_CRITICAL
} VYR_ThreadPriority;

/* Keys for VYR_CreateThreadWithProperties. */
#define VYR_PROP_THREAD_CREATE_ENTRY_FUNCTION "VYR.thread.create.entry_function"
#define VYR_PROP_THREAD_CREATE_NAME "VYR.thread.create.name"
#define VYR_PROP_THREAD_CREATE_STACKSIZE "VYR.thread.create.stacksize"
#define VYR_PROP_THREAD_CREATE_USERDATA "VYR.thread.create.userdata"

/* Runs function(userdata) on a new thread. NULL with an error; else end it with VYR_WaitThread or VYR_DetachThread. */
VYR_Thread *VYR_CreateThread(VYR_ThreadFunction function, const char *name, void *userdata);
VYR_Thread *VYR_CreateThreadWithProperties(VYR_PropertiesID properties);

/* The same; begin and end must be NULL. */
VYR_Thread *VYR_CreateThreadRuntime(VYR_ThreadFunction function, const char *name, void *userdata,
                                    VYR_FunctionPointer begin, VYR_FunctionPointer end);
VYR_Thread *VYR_CreateThreadWithPropertiesRuntime(VYR_PropertiesID properties, VYR_FunctionPointer begin,
                                                  VYR_FunctionPointer end);

/* Waits for the thread's end and frees it. status (may be NULL) takes the function's result, or -1. */
void VYR_WaitThread(VYR_Thread *thread, int *status);

/* Lets the thread end and free itself. VYR_Quit, and so the program's end, still waits for it. */
void VYR_DetachThread(VYR_Thread *thread);

/* NULL asks for the calling thread. A new thread's id is 0 until it runs. */
VYR_ThreadID VYR_GetThreadID(VYR_Thread *thread);
VYR_ThreadID VYR_GetCurrentThreadID(void);
const char *VYR_GetThreadName(VYR_Thread *thread);
VYR_ThreadState VYR_GetThreadState(VYR_Thread *thread);
bool VYR_SetCurrentThreadPriority(VYR_ThreadPriority priority);

/* Names a slot of thread-local storage: a static variable, 0 at first. */
typedef VYR_AtomicInt VYR_TLSID;
typedef void (*VYR_TLSDestructor)(void *value);

/* This thread's value, or NULL. */
void *VYR_GetTLS(VYR_TLSID *id);

/* Sets it; destructor(value) runs when the thread ends. False with an error. */
bool VYR_SetTLS(VYR_TLSID *id, const void *value, VYR_TLSDestructor destructor);

/* For threads that the library didn't start: runs this thread's destructors now. */
void VYR_CleanupTLS(void);

#ifdef __cplusplus
}
#endif
#endif
