// Signal semaphores. Without contention they cost one atomic operation to obtain and one to release.
//
// Those who wait stand in a queue on their own stacks. Who releases wakes the first of them; until it runs, tasks that
// are awake may still pass it, so that a semaphore which many want doesn't cost a task switch each time. But a task that
// woke up in vain is urgent: the next release hands the semaphore to it.
#include "platform/exec/inside.h"

inline namespace morphos {
namespace {
// The state: kHeld for an exclusive owner, else readers * kReader.
constexpr uint32_t kHeld = 1;
constexpr uint32_t kQueue = 2;  // somebody waits: readers don't pass. Changes under the guard.
constexpr uint32_t kWoken = 4;  // the first one is about to try again, so a release needs to do no more
constexpr uint32_t kReader = 8;
constexpr uint32_t kUsed = ~(kQueue | kWoken);

struct Waiter {
  enum : uint32_t { kWaits, kSleeps, kTryAgain, kGranted };
  Task *task;  // null for a reader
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
  if (!task) {
    while (!(state & (kHeld | kQueue)))
      if (s->state.compare_exchange_weak(state, state + kReader, std::memory_order_acquire)) return true;
    return false;
  }
  while (!(state & kUsed)) {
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
           (!(state & kUsed) || !s->state.compare_exchange_strong(state, state | kQueue, std::memory_order_relaxed)));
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
    next = state & kUsed ? state & ~kWoken : kHeld | (waiter->next ? kQueue : 0);
  } while (!s->state.compare_exchange_weak(state, next, std::memory_order_acquire));
  if (state & kUsed) {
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

// Under the guard: gives the semaphore to the first waiter, or to all readers up to the next writer. Returns the end of
// those who have it now.
Waiter *HandOver(SignalSemaphore *s, Waiter *lucky) {
  uint32_t state = 0;
  Waiter *rest = lucky;
  if (lucky->task) {
    BecomeOwner(s, lucky->task);
    state = kHeld;
    rest = lucky->next;
  } else {
    for (; rest && !rest->task; rest = rest->next) state += kReader;
  }
  s->state.store(state | SetFirst(s, rest), std::memory_order_release);
  return rest;
}

// The caller still holds the semaphore exclusively, and somebody waits.
void ReleaseToQueue(SignalSemaphore *s) {
  Waiter *first, *rest = nullptr;
  bool granted;
  {
    ShortLock lock(s->guard);
    first = static_cast<Waiter *>(s->first);
    granted = first->urgent || !first->task;
    if (granted) rest = HandOver(s, first);
    else s->state.store(kQueue | kWoken, std::memory_order_release);
  }
  if (!granted) return Tell(first, Waiter::kTryAgain);
  while (first != rest) {
    Waiter *next = first->next;
    Tell(first, Waiter::kGranted);
    first = next;
  }
}

void ReleaseExclusive(SignalSemaphore *s) {
  if (--s->nested) return;
  s->owner.store(nullptr, std::memory_order_relaxed);
  uint32_t state = kHeld;
  while (!s->state.compare_exchange_weak(state, state & ~kHeld, std::memory_order_release))
    if ((state & (kQueue | kWoken)) == kQueue) return ReleaseToQueue(s);
}

void ReleaseShared(SignalSemaphore *s) {
  uint32_t state = s->state.load(std::memory_order_relaxed), next;
  do {
    if (state < kReader) return;  // the caller doesn't hold it
    next = state - kReader;
    if (next == kQueue) next |= kHeld;  // the last one lets the queue in
  } while (!s->state.compare_exchange_weak(state, next, std::memory_order_acq_rel));
  if (next == (kQueue | kHeld)) ReleaseToQueue(s);
}

bool Owns(SignalSemaphore *s, Task *task) { return s->owner.load(std::memory_order_relaxed) == task; }
}  // namespace

void InitSemaphore(SignalSemaphore *s) { new (s) SignalSemaphore; }

void ObtainSemaphore(SignalSemaphore *s) {
  Task *task = FindTask(nullptr);
  if (TryTake(s, task)) return;
  if (Owns(s, task)) ++s->nested;
  else WaitInQueue(s, task);
}

void ObtainSemaphoreShared(SignalSemaphore *s) {
  if (Owns(s, FindTask(nullptr))) ++s->nested;
  else if (!TryTake(s, nullptr)) WaitInQueue(s, nullptr);
}

int AttemptSemaphore(SignalSemaphore *s) {
  Task *task = FindTask(nullptr);
  return TryTake(s, task) || (Owns(s, task) && ++s->nested);
}

int AttemptSemaphoreShared(SignalSemaphore *s) {
  return (Owns(s, FindTask(nullptr)) && ++s->nested) || TryTake(s, nullptr);
}

void ReleaseSemaphore(SignalSemaphore *s) {
  if (Owns(s, FindTask(nullptr))) ReleaseExclusive(s);
  else ReleaseShared(s);
}
}  // namespace morphos
