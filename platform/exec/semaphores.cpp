// Signal semaphores. Without contention they cost one atomic operation to obtain and one to release.
//
// Those who wait stand in a queue on their own stacks. Who releases wakes the first of them; until it runs, tasks that
// are awake may still pass it, so that a semaphore which many want doesn't cost a task switch each time. But a task
// that woke up in vain is urgent: the next release hands the semaphore to it.
#include "platform/exec/inside.h"

#include <unistd.h>

inline namespace morphos {
namespace {
// The state.
constexpr uint32_t kHeld = 1;
constexpr uint32_t kQueue = 2;  // somebody waits. Changes under the guard.
constexpr uint32_t kWoken = 4;  // the first one is about to try again, so a release needs to do no more

struct Waiter {
  enum : uint32_t { kWaits, kSleeps, kTryAgain, kGranted };
  Task *task;
  Waiter *next = nullptr;
  bool urgent = false;
  std::atomic<uint32_t> word = kWaits;
};

void BecomeOwner(SignalSemaphore *s, Task *task) {
  s->owner.store(task, std::memory_order_relaxed);
  s->nested = 1;
}

bool TryTake(SignalSemaphore *s, Task *task) {
  uint32_t state = s->state.load(std::memory_order_relaxed);
  while (!(state & kHeld)) {
    if (!s->state.compare_exchange_weak(state, state | kHeld, std::memory_order_acquire)) continue;
    BecomeOwner(s, task);
    return true;
  }
  return false;
}

// False when the semaphore came free instead.
bool Enqueue(SignalSemaphore *s, Waiter *waiter) {
  ShortLock lock(s->guard);
  uint32_t state = s->state.load(std::memory_order_relaxed);
  do {
    if (TryTake(s, waiter->task)) return false;
    state = s->state.load(std::memory_order_relaxed);
  } while (!(state & kQueue) &&
           (!(state & kHeld) || !s->state.compare_exchange_strong(state, state | kQueue, std::memory_order_relaxed)));
  auto *last = static_cast<Waiter *>(s->last);
  (last ? last->next : reinterpret_cast<Waiter *&>(s->first)) = waiter;
  s->last = waiter;
  return true;
}

// Under the guard: the queue now begins with first. Returns the bit that says so.
uint32_t SetFirst(SignalSemaphore *s, Waiter *first) {
  s->first = first;
  if (!first) s->last = nullptr;
  return first ? kQueue : 0;
}

// The first of the queue woke up: it takes the semaphore and leaves, or becomes urgent.
bool TryAgain(SignalSemaphore *s, Waiter *waiter) {
  ShortLock lock(s->guard);
  uint32_t state = s->state.load(std::memory_order_relaxed), next;
  do {
    next = state & kHeld ? state & ~kWoken : kHeld | (waiter->next ? kQueue : 0);
  } while (!s->state.compare_exchange_weak(state, next, std::memory_order_acquire));
  if (state & kHeld) {
    waiter->urgent = true;
    waiter->word.store(Waiter::kWaits, std::memory_order_relaxed);
    return false;
  }
  SetFirst(s, waiter->next);
  BecomeOwner(s, waiter->task);
  return true;
}

void WaitInQueue(SignalSemaphore *s, Task *task) {
  for (int tries = 0; tries < 60; ++tries) {
    PauseProcessor();
    if (TryTake(s, task)) return;
  }
  Waiter waiter{task};
  if (!Enqueue(s, &waiter)) return;
  LetOthersIn others;
  for (;;) {
    for (int tries = 0; tries < 100 && waiter.word.load(std::memory_order_relaxed) == Waiter::kWaits; ++tries)
      PauseProcessor();
    uint32_t word = Waiter::kWaits;
    if (waiter.word.compare_exchange_strong(word, Waiter::kSleeps, std::memory_order_acquire)) word = Waiter::kSleeps;
    for (; word == Waiter::kSleeps; word = waiter.word.load(std::memory_order_acquire)) SleepOn(&waiter.word, word);
    if (word == Waiter::kGranted || TryAgain(s, &waiter)) return;
  }
}

// The waiter's record may be gone as soon as it knows; then waking its address does no harm.
void Tell(Waiter *waiter, uint32_t word) {
  if (waiter->word.exchange(word, std::memory_order_acq_rel) == Waiter::kSleeps) WakeSleepers(&waiter->word);
}

// The caller still holds the semaphore, and somebody waits.
void ReleaseToQueue(SignalSemaphore *s) {
  Waiter *first;
  bool granted;
  {
    ShortLock lock(s->guard);
    first = static_cast<Waiter *>(s->first);
    granted = first->urgent;
    if (granted) BecomeOwner(s, first->task);
    s->state.store(granted ? kHeld | SetFirst(s, first->next) : kQueue | kWoken, std::memory_order_release);
  }
  Tell(first, granted ? Waiter::kGranted : Waiter::kTryAgain);
}

bool Owns(SignalSemaphore *s, Task *task) { return s->owner.load(std::memory_order_relaxed) == task; }

void GiveUp(SignalSemaphore *s) {
  s->owner.store(nullptr, std::memory_order_relaxed);
  uint32_t state = kHeld;
  while (!s->state.compare_exchange_weak(state, state & ~kHeld, std::memory_order_release))
    if ((state & (kQueue | kWoken)) == kQueue) return ReleaseToQueue(s);
}

std::atomic<size_t> stopped = 0;
}  // namespace

constinit thread_local int semaphores_held = 0;
constinit thread_local bool stop_wanted = false;

void StopForGood() {
  ++stopped;
  for (;;) pause();
}
size_t CountStopped() { return stopped; }

void InitSemaphore(SignalSemaphore *s) { new (s) SignalSemaphore; }

void ObtainSemaphore(SignalSemaphore *s) {
  Task *task = FindTask(nullptr);
  ++semaphores_held;
  if (TryTake(s, task)) return;
  if (Owns(s, task))
    ++s->nested;
  else
    WaitInQueue(s, task);
}

int AttemptSemaphore(SignalSemaphore *s) {
  Task *task = FindTask(nullptr);
  ++semaphores_held;
  if (TryTake(s, task) || (Owns(s, task) && ++s->nested)) return true;
  --semaphores_held;
  return false;
}

void ReleaseSemaphore(SignalSemaphore *s) {
  if (!Owns(s, FindTask(nullptr))) return;
  if (!--s->nested) GiveUp(s);
  if (!--semaphores_held && stop_wanted) StopForGood();
}
}  // namespace morphos
