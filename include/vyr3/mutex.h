/* Locks, semaphores, conditions, and the safe start of modules. */
#ifndef VYR_MUTEX_H
#define VYR_MUTEX_H
#include <stdbool.h>
#include <stdint.h>
#include <vyr3/atomic.h>
#ifdef __cplusplus
extern "C" {
#endif

/* A recursive lock. */
typedef struct VYR_Mutex VYR_Mutex;
typedef struct VYR_RWLock VYR_RWLock;
typedef struct VYR_Semaphore VYR_Semaphore;
typedef struct VYR_Condition VYR_Condition;

/* Every create returns NULL with an error on failure; every destroy ignores NULL. */
VYR_Mutex *VYR_CreateMutex(void);
void VYR_DestroyMutex(VYR_Mutex *mutex);
void VYR_LockMutex(VYR_Mutex *mutex);
bool VYR_TryLockMutex(VYR_Mutex *mutex);
void VYR_UnlockMutex(VYR_Mutex *mutex);

/* Many readers or one writer. */
VYR_RWLock *VYR_CreateRWLock(void);
void VYR_DestroyRWLock(VYR_RWLock *lock);
void VYR_LockRWLockForReading(VYR_RWLock *lock);
void VYR_LockRWLockForWriting(VYR_RWLock *lock);
bool VYR_TryLockRWLockForReading(VYR_RWLock *lock);
bool VYR_TryLockRWLockForWriting(VYR_RWLock *lock);
void VYR_UnlockRWLock(VYR_RWLock *lock);

/* A counter of posts; who waits first is served first. */
VYR_Semaphore *VYR_CreateSemaphore(uint32_t initial_value);

/* Wakes all who wait, and returns when they have left. */
void VYR_DestroySemaphore(VYR_Semaphore *semaphore);
void VYR_WaitSemaphore(VYR_Semaphore *semaphore);
bool VYR_TryWaitSemaphore(VYR_Semaphore *semaphore);

/* Waits at most timeout milliseconds (below 0: without limit); true when it took a post. */
bool VYR_WaitSemaphoreTimeout(VYR_Semaphore *semaphore, int32_t timeout);
void VYR_SignalSemaphore(VYR_Semaphore *semaphore);
uint32_t VYR_GetSemaphoreValue(VYR_Semaphore *semaphore);

/* Test again what you wait for after every wake-up. */
VYR_Condition *VYR_CreateCondition(void);
void VYR_DestroyCondition(VYR_Condition *condition);
void VYR_SignalCondition(VYR_Condition *condition);
void VYR_BroadcastCondition(VYR_Condition *condition);
void VYR_WaitCondition(VYR_Condition *condition, VYR_Mutex *mutex);

/* The same, at most timeout milliseconds (below 0: without limit); false when the time ran out. */
bool VYR_WaitConditionTimeout(VYR_Condition *condition, VYR_Mutex *mutex, int32_t timeout);

/* The state of a module that several threads may start at once; all zeros at first. */
typedef struct VYR_InitState {
  VYR_AtomicInt status;
  uint64_t thread;
} VYR_InitState;

/* True when the caller has to start (or end) the module; it then calls VYR_SetInitialized. Others wait meanwhile. */
bool VYR_ShouldInit(VYR_InitState *state);
bool VYR_ShouldQuit(VYR_InitState *state);
void VYR_SetInitialized(VYR_InitState *state, bool initialized);

#ifdef __cplusplus
}
#endif
#endif
