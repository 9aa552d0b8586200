// Locks that are held while in scope, and the order in which they are taken. Of the library's own, null is ignored.
#pragma once
#include <proto/exec.h>
#include <vyr3/mutex.h>

#include "base/lock_order.h"

// From the outermost to the innermost: whoever holds one may take those below it. Some call the application back, which
// then may only use what comes after them; the public headers say so. All others are let go for a call of it.
enum LockRank {
  kAudioDeviceLock,   // a physical device; its callbacks
  kAudioStreamLock,   // a stream; its callbacks
  kJoystickLock,      // joysticks, gamepads, sensors; callbacks of virtual joysticks
  kEventWatcherLock,  // the filter and the watchers of events
  kEventQueueLock,    // the queue; filters that walk along it
  kPropertyLock,      // a property set
  kLogLock,           // the log's prefixes and output
  kHintLock,          // changes of hints, and who hears of them. Reading one takes no such lock.
  kHintValueLock,     // the hints' own property set
  kAudioCoreLock,     // the tables of devices and streams
  kUnrankedLock = -1  // All others, which aren't checked: most guard one thing of their own. That of starting and
                      // ending subsystems has no place here, since applications also quit in callbacks.
};

template <class Lock, void (*Obtain)(Lock *), void (*Release)(Lock *)>
class Held {
 public:
  explicit Held(Lock *lock, LockRank rank = kUnrankedLock) : lock_(lock), rank_(rank) {
    if (rank_ != kUnrankedLock) EnterLock(rank_);
    Obtain(lock);
  }
  ~Held() {
    Release(lock_);
    if (rank_ != kUnrankedLock) LeaveLock(rank_);
  }
  Held(const Held &) = delete;

 private:
  Lock *lock_;
  const LockRank rank_;
};

// Lets go of a lock that this thread holds once, while in scope: for a call of the application.
class Released {
 public:
  Released(SignalSemaphore *lock, LockRank rank) : lock_(lock), rank_(rank) {
    ReleaseSemaphore(lock);
    LeaveLock(rank);
  }
  ~Released() {
    EnterLock(rank_);
    ObtainSemaphore(lock_);
  }
  Released(const Released &) = delete;

 private:
  SignalSemaphore *lock_;
  const LockRank rank_;
};

using SemaphoreLock = Held<SignalSemaphore, ObtainSemaphore, ReleaseSemaphore>;
using MutexLock = Held<VYR_Mutex, VYR_LockMutex, VYR_UnlockMutex>;
using ReadLock = Held<VYR_RWLock, VYR_LockRWLockForReading, VYR_UnlockRWLock>;
using WriteLock = Held<VYR_RWLock, VYR_LockRWLockForWriting, VYR_UnlockRWLock>;
