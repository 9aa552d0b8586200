// Locks that are held while in scope. Of the library's own, null is ignored.
#pragma once
#include <proto/exec.h>
#include <vyr3/mutex.h>

template <class Lock, void (*Obtain)(Lock *), void (*Release)(Lock *)>
class Held {
 public:
  explicit Held(Lock *lock) : lock_(lock) { Obtain(lock); }
  ~Held() { Release(lock_); }
  Held(const Held &) = delete;

 private:
  Lock *lock_;
};

using SemaphoreLock = Held<SignalSemaphore, ObtainSemaphore, ReleaseSemaphore>;
using MutexLock = Held<VYR_Mutex, VYR_LockMutex, VYR_UnlockMutex>;
using ReadLock = Held<VYR_RWLock, VYR_LockRWLockForReading, VYR_UnlockRWLock>;
using WriteLock = Held<VYR_RWLock, VYR_LockRWLockForWriting, VYR_UnlockRWLock>;
