// Inside vyr3 only: waits in nanoseconds, the start and end of the thread modules.
#pragma once
#include <vyr3/mutex.h>
#include <vyr3/thread.h>

// Below 0 without limit, 0 only tries.
bool VYR_WaitSemaphoreTimeoutNS(VYR_Semaphore *semaphore, int64_t timeout);
bool VYR_WaitConditionTimeoutNS(VYR_Condition *condition, VYR_Mutex *mutex, int64_t timeout);

VYR_Thread *VYR_CreateThreadWithStackSize(VYR_ThreadFunction function, const char *name, size_t stack_size,
                                          void *userdata);

// VYR_SetTLS for the library's own values. When a thread ends that the library didn't start, another one may run the
// destructor.
bool SetOwnTLS(VYR_TLSID *id, const void *value, VYR_TLSDestructor destructor);
void VYR_QuitTLSData();

// A thread's error record: two messages in turn, so that a new one may quote the last one.
struct ErrorMessage {
  uint32_t code;  // 0 none, 1 the text, 2 out of memory
  char *text;
  size_t capacity;
};
struct ErrorRecord {
  ErrorMessage messages[2];
  uint32_t current;
  void *(*reallocate)(void *, size_t);  // null in the shared record that serves when there is no memory
  void (*release)(void *);
};
ErrorRecord *VYR_GetErrorBuffer(bool create);  // null only without create
