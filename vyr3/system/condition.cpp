// Condition variables. Any thread.
#include <vyr3/memory.h>

#include <new>

#include "thread_p.h"
#include "wait_queue_p.h"

// Puts threads to sleep on a condition until another thread signals it, by means of a WaitQueue
// whose guard semaphore is taken before the queue is touched. A wait passes the queue a callback
// that unlocks the caller's mutex, and locks that mutex again before returning, on a timeout too.
// A signal serves one waiter, a broadcast the whole queue.
struct VYR_Condition {
  WaitQueue queue;
};

VYR_Condition *VYR_CreateCondition() {
  void *memory = VYR_AllocateMemory(sizeof(VYR_Condition));
  return memory ? new (memory) VYR_Condition : nullptr;
}

void VYR_DestroyCondition(VYR_Condition *condition) {
  if (!condition) return;
  VYR_BroadcastCondition(condition);
  // Threads that were just woken may still be using the queue, so its memory is freed only after
  // they have left.
  condition->queue.WaitUntilLeft();
  VYR_FreeMemory(condition);
}

void VYR_SignalCondition(VYR_Condition *condition) {
  if (!condition) return;
  ObtainSemaphore(&condition->queue.guard);
  Waiter *oldest = condition->queue.TakeOldest();
  ReleaseSemaphore(&condition->queue.guard);
  WaitQueue::Serve(oldest);
}

void VYR_BroadcastCondition(VYR_Condition *condition) {
  if (!condition) return;
  ObtainSemaphore(&condition->queue.guard);
  condition->queue.ServeAllAndRelease();
}

bool VYR_WaitConditionTimeoutNS(VYR_Condition *condition, VYR_Mutex *mutex, int64_t timeout) {
  if (!condition || !mutex) return true;
  // The place in the queue comes before the mutex goes, so that no signal falls between them.
  auto unlock = [](void *held) { VYR_UnlockMutex(static_cast<VYR_Mutex *>(held)); };
  ObtainSemaphore(&condition->queue.guard);
  bool woken = condition->queue.Wait(timeout, unlock, mutex);
  VYR_LockMutex(mutex);
  return woken;
}

void VYR_WaitCondition(VYR_Condition *condition, VYR_Mutex *mutex) { VYR_WaitConditionTimeoutNS(condition, mutex, -1); }
bool VYR_WaitConditionTimeout(VYR_Condition *condition, VYR_Mutex *mutex, int32_t timeout) {
  // The 64-bit factor widens the product: 5000 ms become 5,000,000,000 ns, too much for 32 bits.
  // Any negative timeout becomes -1, as in VYR_WaitCondition.
  return VYR_WaitConditionTimeoutNS(condition, mutex, timeout < 0 ? -1 : timeout * int64_t{1'000'000});
}
