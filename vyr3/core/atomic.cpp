// Atomic numbers and pointers, and spin locks. Any thread.
#include <vyr3/atomic.h>

#include "base/pause.h"
#include "system/timer_p.h"

template <class T, class Value>
static bool CompareAndSwap(T *word, Value old_value, Value new_value) {
  return __atomic_compare_exchange_n(word, &old_value, new_value, false, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);
}

bool VYR_CompareAndSwapAtomicInt(VYR_AtomicInt *atomic, int old_value, int new_value) {
  return CompareAndSwap(&atomic->value, old_value, new_value);
}
bool VYR_CompareAndSwapAtomicU32(VYR_AtomicU32 *atomic, uint32_t old_value, uint32_t new_value) {
  return CompareAndSwap(&atomic->value, old_value, new_value);
}
bool VYR_CompareAndSwapAtomicPointer(void **atomic, void *old_value, void *new_value) {
  return CompareAndSwap(atomic, old_value, new_value);
}

int VYR_SetAtomicInt(VYR_AtomicInt *atomic, int value) {
  return __atomic_exchange_n(&atomic->value, value, __ATOMIC_SEQ_CST);
}
uint32_t VYR_SetAtomicU32(VYR_AtomicU32 *atomic, uint32_t value) {
  return __atomic_exchange_n(&atomic->value, value, __ATOMIC_SEQ_CST);
}
void *VYR_SetAtomicPointer(void **atomic, void *value) { return __atomic_exchange_n(atomic, value, __ATOMIC_SEQ_CST); }

int VYR_AddAtomicInt(VYR_AtomicInt *atomic, int value) {
  return __atomic_fetch_add(&atomic->value, value, __ATOMIC_SEQ_CST);
}
uint32_t VYR_AddAtomicU32(VYR_AtomicU32 *atomic, int value) {
  return __atomic_fetch_add(&atomic->value, uint32_t(value), __ATOMIC_SEQ_CST);
}

int VYR_GetAtomicInt(VYR_AtomicInt *atomic) { return __atomic_load_n(&atomic->value, __ATOMIC_SEQ_CST); }
uint32_t VYR_GetAtomicU32(VYR_AtomicU32 *atomic) { return __atomic_load_n(&atomic->value, __ATOMIC_SEQ_CST); }
void *VYR_GetAtomicPointer(void **atomic) { return __atomic_load_n(atomic, __ATOMIC_SEQ_CST); }

void VYR_MemoryBarrierAcquire() { __atomic_thread_fence(__ATOMIC_ACQ_REL); }
void VYR_MemoryBarrierRelease() { __atomic_thread_fence(__ATOMIC_ACQ_REL); }

bool VYR_TryLockSpinlock(VYR_SpinLock *lock) { return !__atomic_exchange_n(lock, 1, __ATOMIC_ACQUIRE); }

// A real sleep after the first tries: the holder may be a task of lower priority that gets no time otherwise.
void VYR_LockSpinlock(VYR_SpinLock *lock) {
  constexpr int tries = 32;
  constexpr uint64_t nap = 50'000;
  for (int n = 0; !VYR_TryLockSpinlock(lock); ++n) {
    if (n < tries)
      PauseProcessor();
    else
      VYR_SYS_DelayNS(nap);
  }
}

void VYR_UnlockSpinlock(VYR_SpinLock *lock) { __atomic_store_n(lock, 0, __ATOMIC_RELEASE); }
