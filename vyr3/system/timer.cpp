// Application timers: one thread calls them back, in the order in which they are due. Any thread may add and remove.
#include <vyr3/memory.h>
#include <vyr3/mutex.h>

#include <algorithm>

#include "base/errors.h"
#include "base/owner.h"
#include "base/semaphore.h"
#include "core/hash_table.h"
#include "core/init_p.h"
#include "core/objects.h"
#include "frame/opener.h"
#include "lock_p.h"
#include "thread_p.h"
#include "timer_p.h"

static constexpr uint64_t kMillisecond = 1'000'000;

struct Timer {
  VYR_TimerID id = 0;
  VYR_TimerCallback callback = nullptr;  // one of the two callbacks is set
  VYR_NSTimerCallback ns_callback = nullptr;
  void *userdata = nullptr;
  uint64_t interval = 0, due = 0;  // nanoseconds
  uint64_t order = 0;              // among those that are due at the same time

  // Its place in the heap: a tree in which no child is due before its parent.
  Timer *child = nullptr, *next = nullptr;  // next: a child of the same parent
  Timer **link = nullptr;                   // what points at this timer in the tree; null outside
};

static bool Before(const Timer *a, const Timer *b) { return a->due != b->due ? a->due < b->due : a->order < b->order; }

// Waiting timers, the earliest first. Adding takes one step, taking one out few.
class TimerHeap {
 public:
  Timer *First() const { return root_; }
  void Add(Timer *timer) {
    timer->child = timer->next = nullptr;
    SetRoot(Join(root_, timer));
  }
  void Remove(Timer *timer) {
    Timer *rest = JoinAll(timer->child);
    if (timer == root_) {
      SetRoot(rest);
    } else {
      *timer->link = timer->next;
      if (timer->next) timer->next->link = timer->link;
      SetRoot(Join(root_, rest));
    }
    timer->link = nullptr;
  }

 private:
  void SetRoot(Timer *timer) {
    root_ = timer;
    if (timer) timer->link = &root_, timer->next = nullptr;
  }
  // Makes the later of two trees a child of the other.
  static Timer *Join(Timer *a, Timer *b) {
    if (!a || !b) return a ? a : b;
    if (Before(b, a)) std::swap(a, b);
    b->next = a->child;
    if (b->next) b->next->link = &b->next;
    b->link = &a->child;
    a->child = b;
    return a;
  }
  // Joins siblings in pairs, then the pairs: this keeps the tree flat.
  static Timer *JoinAll(Timer *first) {
    Timer *pairs = nullptr, *all = nullptr;
    while (first) {
      Timer *second = first->next, *rest = second ? second->next : nullptr;
      Timer *pair = Join(first, second);
      pair->next = pairs;
      pairs = pair;
      first = rest;
    }
    while (pairs) {
      Timer *rest = pairs->next;
      all = Join(all, pairs);
      pairs = rest;
    }
    return all;
  }

  Timer *root_ = nullptr;
};

struct VYR_TimerData {
  Semaphore lock;  // guards all that follows; never held during a callback
  VYR_Thread *thread = nullptr;
  VYR_Semaphore *wake = nullptr;   // posted when the thread has to look again
  VYR_HashTable *by_id = nullptr;  // owns the timers
  TimerHeap waiting;
  uint64_t scheduled = 0;
  uintptr_t run = 0;  // which thread is the right one: the others end
};
static PerOpener<VYR_TimerData> timers;

// Both need the lock.
static Timer *FindTimer(VYR_TimerID id) {
  const void *timer = nullptr;
  bool found = timers->by_id && VYR_FindInHashTable(timers->by_id, HashNumber(id), &timer);
  return found ? static_cast<Timer *>(const_cast<void *>(timer)) : nullptr;
}
static void Schedule(Timer *timer, uint64_t now) {
  timer->due = now + timer->interval < now ? UINT64_MAX : now + timer->interval;
  timer->order = timers->scheduled++;
  timers->waiting.Add(timer);
}

// Returns the next interval.
static uint64_t CallBack(const Timer &timer) {
  if (timer.ns_callback) return timer.ns_callback(timer.userdata, timer.id, timer.interval);
  return timer.callback(timer.userdata, timer.id, uint32_t(timer.interval / kMillisecond)) * kMillisecond;
}

// Calls the first timer back, without the lock, which the caller holds. The timer may be removed meanwhile.
static void RunFirst(uint64_t now) {
  Timer *timer = timers->waiting.First();
  timers->waiting.Remove(timer);
  Timer called = *timer;
  ReleaseSemaphore(&timers->lock);
  uint64_t interval = CallBack(called);
  ObtainSemaphore(&timers->lock);
  if (!FindTimer(called.id)) return;
  timer->interval = interval;
  if (interval)
    Schedule(timer, now);
  else
    VYR_RemoveFromHashTable(timers->by_id, HashNumber(called.id));
}

// Runs all that is due, and returns how long there is nothing to do: below 0 for ever.
static int64_t RunDueTimers(uintptr_t run) {
  uint64_t now = VYR_GetTicksNS();
  while (timers->run == run && timers->waiting.First() && timers->waiting.First()->due <= now) RunFirst(now);
  if (!timers->waiting.First()) return -1;
  uint64_t due = timers->waiting.First()->due;
  now = VYR_GetTicksNS();
  return due <= now ? 0 : int64_t(std::min<uint64_t>(due - now, INT64_MAX));
}

static int VYR_TimerThread(void *number) {
  auto run = reinterpret_cast<uintptr_t>(number);
  for (;;) {
    int64_t pause;
    {
      SemaphoreLock lock(&timers->lock);
      pause = RunDueTimers(run);
      if (timers->run != run) return 0;
    }
    VYR_WaitSemaphoreTimeoutNS(timers->wake, pause);
  }
}

static void Release() {
  VYR_DestroySemaphore(timers->wake);
  VYR_DestroyHashTable(timers->by_id);
  timers->wake = nullptr;
  timers->by_id = nullptr;
  timers->waiting = {};
}

// Starts the thread with the first timer. Needs the lock, which the thread will wait for.
static bool VYR_InitTimers() {
  if (timers->thread) return true;
  if (VYR_IsQuitting()) return VYR_SetError("The library is ending");
  timers->by_id = VYR_CreateHashTable(0, false, VYR_HashID, VYR_KeyMatchID, VYR_DestroyHashValue, nullptr);
  timers->wake = timers->by_id ? VYR_CreateSemaphore(0) : nullptr;
  void *run = reinterpret_cast<void *>(timers->run);
  timers->thread = timers->wake ? VYR_CreateThread(VYR_TimerThread, "VYRTimer", run) : nullptr;
  if (!timers->thread) Release();
  return timers->thread;
}

void VYR_QuitTimers() {
  VYR_Thread *thread;
  {
    SemaphoreLock lock(&timers->lock);
    thread = timers->thread;
    ++timers->run;
  }
  if (!thread) return;
  if (VYR_GetThreadID(thread) == VYR_GetCurrentThreadID()) {  // a callback ends the library, or the program
    VYR_DetachThread(thread);
  } else {
    VYR_SignalSemaphore(timers->wake);
    VYR_WaitThread(thread, nullptr);  // its last callback may still add timers
  }
  SemaphoreLock lock(&timers->lock);
  timers->thread = nullptr;
  Release();
}

// The id, or 0 with an error.
static VYR_TimerID Add(const Timer &wanted) {
  SemaphoreLock lock(&timers->lock);
  auto *timer = VYR_InitTimers() ? AllocateRecord<Timer>() : nullptr;
  if (!timer) return 0;
  *timer = wanted;
  timer->id = VYR_GetNextObjectID();
  if (!VYR_InsertIntoHashTable(timers->by_id, HashNumber(timer->id), timer, false)) return VYR_FreeMemory(timer), 0;
  Schedule(timer, VYR_GetTicksNS());
  if (timer == timers->waiting.First()) VYR_SignalSemaphore(timers->wake);
  return timer->id;
}

VYR_TimerID VYR_AddTimer(uint32_t interval, VYR_TimerCallback callback, void *userdata) {
  if (!callback) return InvalidParameter("callback");
  return Add({.callback = callback, .userdata = userdata, .interval = interval * kMillisecond});
}

VYR_TimerID VYR_AddTimerNS(uint64_t interval, VYR_NSTimerCallback callback, void *userdata) {
  if (!callback) return InvalidParameter("callback");
  return Add({.ns_callback = callback, .userdata = userdata, .interval = interval});
}

bool VYR_RemoveTimer(VYR_TimerID id) {
  if (!id) return InvalidParameter("id");
  SemaphoreLock lock(&timers->lock);
  Timer *timer = FindTimer(id);
  if (!timer) return VYR_SetError("Timer not found");
  if (timer->link) timers->waiting.Remove(timer);  // else its callback is running
  return VYR_RemoveFromHashTable(timers->by_id, HashNumber(id));
}
