// Recursive locks: the system's own semaphores. Any thread.
#include <vyr3/memory.h>
#include <vyr3/mutex.h>

#include <proto/exec.h>

#include <new>

#include "base/semaphore.h"

struct VYR_Mutex {
  Semaphore semaphore;
};

VYR_Mutex *VYR_CreateMutex() {
  void *memory = VYR_AllocateMemory(sizeof(VYR_Mutex));
  return memory ? new (memory) VYR_Mutex : nullptr;
}

void VYR_DestroyMutex(VYR_Mutex *mutex) { VYR_FreeMemory(mutex); }

void VYR_LockMutex(VYR_Mutex *mutex) {
  if (mutex) ObtainSemaphore(&mutex->semaphore);
}
bool VYR_TryLockMutex(VYR_Mutex *mutex) { return !mutex || AttemptSemaphore(&mutex->semaphore); }
void VYR_UnlockMutex(VYR_Mutex *mutex) {
  if (mutex) ReleaseSemaphore(&mutex->semaphore);
}
