// Counting semaphores. Any thread.
#include <vyr3/memory.h>

#include <algorithm>
#include <atomic>
#include <new>

#include "base/errors.h"
#include "thread_p.h"
#include "wait_queue_p.h"

// Instead of a count: threads wait, or did so lately, and whoever changes it needs the queue's guard. No post is left.
static constexpr uint32_t kWaiting = UINT32_MAX;
static constexpr uint32_t kMost = kWaiting - 1;  // further posts are lost

struct VYR_Semaphore {
  std::atomic<uint32_t> count;  // posts that nobody took, or kWaiting
  WaitQueue queue;
};

VYR_Semaphore *VYR_CreateSemaphore(uint32_t initial_value) {
  void *memory = VYR_AllocateMemory(sizeof(VYR_Semaphore));
  return memory ? new (memory) VYR_Semaphore{std::min(initial_value, kMost), {}} : nullptr;
}

void VYR_DestroySemaphore(VYR_Semaphore *semaphore) {
  if (!semaphore) return;
  ObtainSemaphore(&semaphore->queue.guard);
  semaphore->count = kMost;  // who comes late does not wait any more
  semaphore->queue.ServeAllAndRelease();
  semaphore->queue.WaitUntilLeft();
  VYR_FreeMemory(semaphore);
}

static bool TakePost(VYR_Semaphore *semaphore) {
  uint32_t count = semaphore->count.load(std::memory_order_relaxed);
  while (count && count != kWaiting)
    if (semaphore->count.compare_exchange_weak(count, count - 1, std::memory_order_acquire)) return true;
  return false;
}

bool VYR_WaitSemaphoreTimeoutNS(VYR_Semaphore *semaphore, int64_t timeout) {
  if (!semaphore) return InvalidParameter("sem");
  if (TakePost(semaphore)) return true;
  if (!timeout) return false;
  ObtainSemaphore(&semaphore->queue.guard);
  uint32_t none = 0;
  while (!semaphore->count.compare_exchange_strong(none, kWaiting) && none != kWaiting) {
    if (TakePost(semaphore)) {  // it came just now
      ReleaseSemaphore(&semaphore->queue.guard);
      return true;
    }
    none = 0;
  }
  return semaphore->queue.Wait(timeout);
}

void VYR_WaitSemaphore(VYR_Semaphore *semaphore) { VYR_WaitSemaphoreTimeoutNS(semaphore, -1); }
bool VYR_TryWaitSemaphore(VYR_Semaphore *semaphore) { return VYR_WaitSemaphoreTimeoutNS(semaphore, 0); }
bool VYR_WaitSemaphoreTimeout(VYR_Semaphore *semaphore, int32_t timeout) {
  return VYR_WaitSemaphoreTimeoutNS(semaphore, timeout < 0 ? -1 : timeout * int64_t{1'000'000});
}

static bool AddPost(VYR_Semaphore *semaphore) {
  uint32_t count = semaphore->count.load(std::memory_order_relaxed);
  while (count != kWaiting)
    if (semaphore->count.compare_exchange_weak(count, std::min(count + 1, kMost), std::memory_order_release))
      return true;
  return false;
}

void VYR_SignalSemaphore(VYR_Semaphore *semaphore) {
  if (!semaphore || AddPost(semaphore)) return;
  ObtainSemaphore(&semaphore->queue.guard);
  Waiter *oldest = nullptr;
  if (!AddPost(semaphore)) {
    oldest = semaphore->queue.TakeOldest();
    if (semaphore->queue.Empty()) semaphore->count = oldest ? 0 : 1;
  }
  ReleaseSemaphore(&semaphore->queue.guard);
  WaitQueue::Serve(oldest);
}

uint32_t VYR_GetSemaphoreValue(VYR_Semaphore *semaphore) {
  if (!semaphore) return InvalidParameter("sem");
  uint32_t count = semaphore->count.load(std::memory_order_relaxed);
  return count == kWaiting ? 0 : count;
}
