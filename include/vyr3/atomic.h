/* Atomic numbers and pointers, and spin locks. */
#ifndef VYR_ATOMIC_H
#define VYR_ATOMIC_H
#include <stdbool.h>
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_AtomicInt {
  int value;
} VYR_AtomicInt;

typedef struct VYR_AtomicU32 {
  uint32_t value;
} VYR_AtomicU32;

/* 0 is free. For sections of a few instructions; not recursive. */
typedef int VYR_SpinLock;

/* Stores new_value if the value is old_value; true when it did. */
bool VYR_CompareAndSwapAtomicInt(VYR_AtomicInt *atomic, int old_value, int new_value);
bool VYR_CompareAndSwapAtomicU32(VYR_AtomicU32 *atomic, uint32_t old_value, uint32_t new_value);
bool VYR_CompareAndSwapAtomicPointer(void **atomic, void *old_value, void *new_value);

/* Stores a value and returns the one before. */
int VYR_SetAtomicInt(VYR_AtomicInt *atomic, int value);
uint32_t VYR_SetAtomicU32(VYR_AtomicU32 *atomic, uint32_t value);
void *VYR_SetAtomicPointer(void **atomic, void *value);

/* Adds a value and returns the one before. */
int VYR_AddAtomicInt(VYR_AtomicInt *atomic, int value);
uint32_t VYR_AddAtomicU32(VYR_AtomicU32 *atomic, int value);

int VYR_GetAtomicInt(VYR_AtomicInt *atomic);
uint32_t VYR_GetAtomicU32(VYR_AtomicU32 *atomic);
void *VYR_GetAtomicPointer(void **atomic);

void VYR_MemoryBarrierAcquire(void);
void VYR_MemoryBarrierRelease(void);

bool VYR_TryLockSpinlock(VYR_SpinLock *lock);
void VYR_LockSpinlock(VYR_SpinLock *lock);
void VYR_UnlockSpinlock(VYR_SpinLock *lock);

#ifdef __cplusplus
}
#endif
#endif
