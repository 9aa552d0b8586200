// What the parts of the platform layer share: sleeping on a word, small locks, failures on demand. Any thread.
#pragma once
#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <thread>

#include <proto/exec.h>

#include "base/pause.h"

inline namespace morphos {

// Sleeps while the word has this value; may return early. timeout in nanoseconds, below 0 without limit.
void SleepOn(std::atomic<uint32_t> *word, uint32_t value, int64_t timeout = -1);
void WakeSleepers(std::atomic<uint32_t> *word, int most = 1);

// A lock in one word for a few instructions: 0 free, 1 held, 2 held and others sleep. Not recursive.
class ShortLock {
 public:
  explicit ShortLock(std::atomic<uint32_t> &word) : word_(word) {
    uint32_t free = 0;
    if (!word_.compare_exchange_strong(free, 1, std::memory_order_acquire)) Contend();
  }
  ~ShortLock() {
    if (word_.exchange(0, std::memory_order_release) == 2) WakeSleepers(&word_);
  }
  ShortLock(const ShortLock &) = delete;

 private:
  void Contend();
  std::atomic<uint32_t> &word_;
};

// How many semaphores this thread holds, or waits for. A thread that is to stop for good does so when it has none.
extern constinit thread_local int semaphores_held __attribute__((tls_model("initial-exec")));
extern constinit thread_local bool stop_wanted __attribute__((tls_model("initial-exec")));
[[noreturn]] void StopForGood();
size_t CountStopped();

// For threads that make sound. False when the host doesn't allow it.
bool RunInRealTime();

// While the user is asked something, the program needn't look for CTRL-C.
extern std::atomic<int> questions;

// While a task waits, others may open and close libraries even if it holds Forbid.
class LetOthersIn {
 public:
  LetOthersIn();
  ~LetOthersIn();

 private:
  int times_;
};

// Before the thread's first call: it goes on as a task whose thread has ended.
void ContinueTask(Task *ended);

// A thread for this work; not joinable when the host starts no more of them.
std::thread MakeThread(std::function<void()> work);
// One that nobody waits for. False when the host starts no more of them.
bool StartThread(std::function<void()> work);

// A lock that threads of this layer take by themselves, at any moment. A process that is forked has none of these
// threads to free it, so who forks holds all such locks meanwhile, taken in this order. For the start of the program.
enum ForkOrder { kBeforeForbid, kForbid, kPixels, kBehindPixels, kPaths, kFiles, kInnermost };
bool HoldInForks(ForkOrder order, void (*take)(), void (*free)());
template <std::mutex &lock>
bool HoldInForks(ForkOrder order) {
  return HoldInForks(
      order, [] { lock.lock(); }, [] { lock.unlock(); });
}

// True when a test wants this call to fail.
extern std::atomic<int> failures_wanted;
bool TakeFailure(const char *function);
inline bool Fails(const char *function) {
  return failures_wanted.load(std::memory_order_relaxed) && TakeFailure(function);
}
bool IsMissing(const char *name);

std::string LibsFolder();  // LIBS: lies beside the platform layer itself

}  // namespace morphos
