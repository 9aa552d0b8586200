// Locks for many readers or one writer. Readers go first: a writer waits until none is left.
// Any thread. A reader that meets no writer changes one word; only a waiting writer costs more.
#include <vyr3/mutex.h>

#include <atomic>

#include "base/owner.h"

static constexpr uint32_t kWriting = 1u << 31;  // a writer holds the lock, and its mutex for as long
static constexpr uint32_t kWaiting = 1u << 30;  // writers wait for the last reader
static constexpr uint32_t kReaders = kWaiting - 1;

struct VYR_RWLock {
  VYR_Mutex *mutex;
  VYR_Condition *readers_left;
  std::atomic<uint32_t> state;  // the number of read holds, and the two marks above
  uint32_t writes;              // guarded by mutex: a writer may lock again
};

VYR_RWLock *VYR_CreateRWLock() {
  auto *lock = AllocateRecord<VYR_RWLock>();
  if (lock && (lock->mutex = VYR_CreateMutex()) && (lock->readers_left = VYR_CreateCondition())) return lock;
  VYR_DestroyRWLock(lock);
  return nullptr;
}

void VYR_DestroyRWLock(VYR_RWLock *lock) {
  if (!lock) return;
  VYR_DestroyCondition(lock->readers_left);
  VYR_DestroyMutex(lock->mutex);
  VYR_FreeMemory(lock);
}

// Adds a reader unless a writer holds the lock.
static bool JoinReaders(VYR_RWLock *lock) {
  uint32_t state = lock->state.load(std::memory_order_relaxed);
  while (!(state & kWriting))
    if (lock->state.compare_exchange_weak(state, state + 1, std::memory_order_acquire, std::memory_order_relaxed))
      return true;
  return false;
}

void VYR_LockRWLockForReading(VYR_RWLock *lock) {
  if (!lock || JoinReaders(lock)) return;
  VYR_LockMutex(lock->mutex);  // waits for the writer, unless that is this thread
  lock->state.fetch_add(1, std::memory_order_acquire);
  VYR_UnlockMutex(lock->mutex);
}

bool VYR_TryLockRWLockForReading(VYR_RWLock *lock) {
  if (!lock || JoinReaders(lock)) return true;
  if (!VYR_TryLockMutex(lock->mutex)) return false;
  lock->state.fetch_add(1, std::memory_order_acquire);
  VYR_UnlockMutex(lock->mutex);
  return true;
}

// Takes the write hold when no reader is left; the caller holds the mutex, and keeps it then. Otherwise mark is set,
// and the last reader will look at it.
static bool BecomeWriter(VYR_RWLock *lock, uint32_t mark) {
  uint32_t state = lock->state.load(std::memory_order_relaxed);
  for (;;) {
    bool free = state & kWriting || !(state & kReaders);
    uint32_t wanted = state | (free ? kWriting : mark);
    if (!lock->state.compare_exchange_weak(state, wanted, std::memory_order_acquire, std::memory_order_relaxed))
      continue;
    lock->writes += free;
    return free;
  }
}

void VYR_LockRWLockForWriting(VYR_RWLock *lock) {
  if (!lock) return;
  VYR_LockMutex(lock->mutex);
  while (!BecomeWriter(lock, kWaiting)) VYR_WaitCondition(lock->readers_left, lock->mutex);
}

bool VYR_TryLockRWLockForWriting(VYR_RWLock *lock) {
  if (!lock) return true;
  if (!VYR_TryLockMutex(lock->mutex)) return false;
  if (BecomeWriter(lock, 0)) return true;
  VYR_UnlockMutex(lock->mutex);
  return false;
}

static void LeaveReaders(VYR_RWLock *lock) {
  uint32_t before = lock->state.fetch_sub(1, std::memory_order_release);
  if ((before & kReaders) != 1 || !(before & kWaiting)) return;
  VYR_LockMutex(lock->mutex);
  lock->state.fetch_and(~kWaiting, std::memory_order_relaxed);
  VYR_BroadcastCondition(lock->readers_left);
  VYR_UnlockMutex(lock->mutex);
}

void VYR_UnlockRWLock(VYR_RWLock *lock) {
  if (!lock) return;
  uint32_t state = lock->state.load(std::memory_order_relaxed);
  if (state & kReaders) return LeaveReaders(lock);
  if (!(state & kWriting)) return;
  if (!--lock->writes) lock->state.fetch_and(~kWriting, std::memory_order_release);
  VYR_UnlockMutex(lock->mutex);
}
