// Signal semaphores. Without contention they cost one atomic operation to obtain and one to release. Those who wait
// stand in a queue on their own stacks; the one who releases hands the semaphore to the first of them.
#include "platform/exec/inside.h"

inline namespace morphos {
namespace {
// The state: kHeld for an exclusive owner, else readers * kReader; with kQueue nobody passes those who wait.
enum : uint32_t { kHeld = 1, kQueue = 2, kReader = 4 };

struct Waiter {
  Task *task;  // null for a reader
  Waiter *next = nullptr;
  std::atomic<uint32_t> granted = 0;
};

bool TryTake(SignalSemaphore *s, Task *task) {
  uint32_t state = s->state.load(std::memory_order_relaxed);
  if (task) {
    if (state || !s->state.compare_exchange_strong(state, kHeld, std::memory_order_acquire)) return false;
    s->owner.store(task, std::memory_order_relaxed);
    s->nested = 1;
    return true;
  }
  while (!(state & (kHeld | kQueue)))
    if (s->state.compare_exchange_weak(state, state + kReader, std::memory_order_acquire)) return true;
  return false;
}

// True when the semaphore came free instead.
bool Enqueue(SignalSemaphore *s, Waiter *waiter) {
  ShortLock lock(s->guard);
  for (;;) {
    if (TryTake(s, waiter->task)) return false;
    uint32_t state = s->state.load(std::memory_order_relaxed);
    if (state & kQueue) break;
    if (state && s->state.compare_exchange_strong(state, state | kQueue, std::memory_order_relaxed)) break;
  }
  auto *last = static_cast<Waiter *>(s->last);
  (last ? last->next : reinterpret_cast<Waiter *&>(s->first)) = waiter;
  s->last = waiter;
  return true;
}

void WaitInQueue(SignalSemaphore *s, Task *task) {
  for (int tries = 0; tries < 60; ++tries) {
    Pause();
    if (TryTake(s, task)) return;
  }
  Waiter waiter{task};
  if (!Enqueue(s, &waiter)) return;
  for (int tries = 0; tries < 200; ++tries) {
    if (waiter.granted.load(std::memory_order_acquire)) return;
    Pause();
  }
  LetOthersIn others;
  uint32_t waiting = 0;
  if (!waiter.granted.compare_exchange_strong(waiting, 2, std::memory_order_acquire)) return;
  while (waiter.granted.load(std::memory_order_acquire) != 1) SleepOn(&waiter.granted, 2);
}

// Nobody holds it, but some wait: the first one gets it, or all readers up to the first writer.
void HandOver(SignalSemaphore *s) {
  Waiter *lucky, *rest;
  {
    ShortLock lock(s->guard);
    lucky = rest = static_cast<Waiter *>(s->first);
    uint32_t state = 0;
    if (lucky->task) {
      s->owner.store(lucky->task, std::memory_order_relaxed);
      s->nested = 1;
      state = kHeld;
      rest = lucky->next;
    } else {
      for (; rest && !rest->task; rest = rest->next) state += kReader;
    }
    s->first = rest;
    if (!rest) s->last = nullptr;
    s->state.store(rest ? state | kQueue : state, std::memory_order_release);
  }
  while (lucky != rest) {
    Waiter *next = lucky->next;  // the record goes with the grant
    if (lucky->granted.exchange(1, std::memory_order_acq_rel) == 2) WakeSleepers(&lucky->granted);
    lucky = next;
  }
}

bool AlreadyOwns(SignalSemaphore *s, Task *task) { return s->owner.load(std::memory_order_relaxed) == task; }
}  // namespace

void InitSemaphore(SignalSemaphore *s) { new (s) SignalSemaphore; }

void ObtainSemaphore(SignalSemaphore *s) {
  Task *task = FindTask(nullptr);
  if (TryTake(s, task)) return;
  if (AlreadyOwns(s, task)) ++s->nested;
  else WaitInQueue(s, task);
}

void ObtainSemaphoreShared(SignalSemaphore *s) {
  if (AlreadyOwns(s, FindTask(nullptr))) ++s->nested;
  else if (!TryTake(s, nullptr)) WaitInQueue(s, nullptr);
}

int AttemptSemaphore(SignalSemaphore *s) {
  Task *task = FindTask(nullptr);
  return TryTake(s, task) || (AlreadyOwns(s, task) && ++s->nested);
}

int AttemptSemaphoreShared(SignalSemaphore *s) {
  return (AlreadyOwns(s, FindTask(nullptr)) && ++s->nested) || TryTake(s, nullptr);
}

void ReleaseSemaphore(SignalSemaphore *s) {
  if (AlreadyOwns(s, FindTask(nullptr))) {
    if (--s->nested) return;
    s->owner.store(nullptr, std::memory_order_relaxed);
    uint32_t held = kHeld;
    if (!s->state.compare_exchange_strong(held, 0, std::memory_order_release)) HandOver(s);
    return;
  }
  uint32_t state = s->state.load(std::memory_order_relaxed);
  do {
    if (state < kReader) return;  // the caller doesn't hold it
  } while (!s->state.compare_exchange_weak(state, state - kReader, std::memory_order_acq_rel));
  if (state - kReader == kQueue) HandOver(s);
}
}  // namespace morphos
