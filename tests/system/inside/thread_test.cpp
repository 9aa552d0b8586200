// What threads and waits rely on in the system: its tasks, its timer and its pool.
#include <gtest/gtest.h>
#include <control_exec.h>
#include <proto/dos.h>
#include <vyr3/vyr3.h>

#include <atomic>

#include "system/resources_p.h"
#include "system/thread_p.h"
#include "system/timer_p.h"

// A post and the end of a wait may meet: the post must then end up with the waiter or in the count, never nowhere.
TEST(SemaphoreInside, LosesNoPostThatMeetsATimeOut) {
  // Static, as the lambda below must be a plain function and so can't capture them.
  static VYR_Semaphore *semaphore, *go;
  semaphore = VYR_CreateSemaphore(0);
  go = VYR_CreateSemaphore(0);
  constexpr int kRounds = 4000;
  auto post = [](void *) {
    for (int i = 0; i < kRounds; ++i) {
      VYR_WaitSemaphore(go);
      // The post comes 0 to 149 microseconds after the start of its round, the time-out after 60
      // microseconds to 7.68 milliseconds. Round 7 waits long for an early post and takes it;
      // round 120 gives up after 60 microseconds, about half of the poster's delay. The rounds
      // between bring the two close together.
      for (uint64_t until = VYR_GetTicksNS() + i % 150 * 1000; VYR_GetTicksNS() < until;) {
      }
      VYR_SignalSemaphore(semaphore);
    }
    return 0;
  };
  VYR_Thread *poster = VYR_CreateThread(post, "poster", nullptr);
  int taken = 0, late = 0;
  for (int i = 0; i < kRounds; ++i) {
    // One `go` allows one post. The round ends when that post has been taken, in time or late, so
    // the next one starts from a count of 0.
    VYR_SignalSemaphore(go);
    if (VYR_WaitSemaphoreTimeoutNS(semaphore, 60'000 << i % 8))
      ++taken;
    else
      VYR_WaitSemaphore(semaphore), ++late;  // would hang for a lost post
  }
  VYR_WaitThread(poster, nullptr);
  EXPECT_EQ(taken + late, kRounds);
  // Both ways must have occurred, or the rounds never came near the moment in question.
  EXPECT_GT(late, 0);
  EXPECT_GT(taken, 0);
  EXPECT_EQ(VYR_GetSemaphoreValue(semaphore), 0u);
  VYR_DestroySemaphore(go);
  VYR_DestroySemaphore(semaphore);
}

// The time-out and the delay must both come to their end although no signal bit can be allocated.
TEST(SemaphoreInside, WaitsWithoutASignalBitOfItsOwn) {
  FailCalls("AllocSignal", 1000);
  VYR_Semaphore *semaphore = VYR_CreateSemaphore(0);
  EXPECT_FALSE(VYR_WaitSemaphoreTimeout(semaphore, 2));
  VYR_DestroySemaphore(semaphore);
  VYR_Delay(1);
  StopFailures();
}

// 1 << 30 milliseconds are more than twelve days, so the test ends only if the wait and the delay
// return at once when there is no timer.
TEST(SemaphoreInside, OnlyTriesWithoutTimerDevice) {
  VYR_CloseTimerDevice();
  VYR_Semaphore *semaphore = VYR_CreateSemaphore(0);
  EXPECT_FALSE(VYR_WaitSemaphoreTimeout(semaphore, 1 << 30));
  VYR_Delay(1 << 30);
  // Opened again for the tests that run later in this process.
  VYR_OpenTimerDevice();
  VYR_DestroySemaphore(semaphore);
}

namespace {
// The new thread fills it in, and the test reads it after VYR_WaitThread, so it needs no lock.
struct Seen {
  char name[80];
  int priority;
  char directory[256];
  Task *task;
};

// The name is copied, as the task goes by another one once the thread has ended.
int Look(void *userdata) {
  auto *seen = static_cast<Seen *>(userdata);
  seen->task = FindTask(nullptr);
  seen->priority = seen->task->priority;
  snprintf(seen->name, sizeof seen->name, "%s", seen->task->name);
  GetCurrentDirName(seen->directory, sizeof seen->directory);
  // Raised after the old priority was noted, so that the thread leaves something behind for the
  // pool to undo. The result shows that the change took hold: 10 is expected as the status.
  VYR_SetCurrentThreadPriority(VYR_THREAD_PRIORITY_TIME_CRITICAL);
  return seen->task->priority;
}
}  // namespace

// The pool's tasks serve many threads: each sees its creator's surroundings and leaves nothing behind.
TEST(ThreadInside, TakesOverFromItsCreatorAndLeavesNoTrace) {
  FileLock *directory = Lock("/usr", ACCESS_READ);
  // The former directory is kept, as it must be current again before the new lock is given back.
  FileLock *former = CurrentDir(directory);
  SetTaskPri(FindTask(nullptr), 3);
  Seen first = {}, second = {};
  int status;
  // 100 letters are more than the 63 that a thread's name keeps. `Seen::name` has room for 79, so
  // the cut that is checked below isn't made by snprintf.
  std::string long_name(100, 'n');
  VYR_WaitThread(VYR_CreateThread(Look, long_name.c_str(), &first), &status);
  SetTaskPri(FindTask(nullptr), 0);
  CurrentDir(former);
  UnLock(directory);
  EXPECT_EQ(first.name, std::string(63, 'n'));
  EXPECT_EQ(first.priority, 3);
  EXPECT_NE(std::string(first.directory).find("usr"), std::string::npos) << first.directory;
  EXPECT_EQ(status, 10);
  EXPECT_NE(first.task->name, first.name);
  // The thread is over, but its task is still read here: it belongs to the pool and lives on,
  // under a name of its own.
  EXPECT_LT(std::string(first.task->name).size(), 63u);

  VYR_WaitThread(VYR_CreateThread(Look, nullptr, &second), &status);
  // Neither the 3 of the first creator nor the 10 that Look set may show up here.
  EXPECT_EQ(second.priority, 0);
  EXPECT_EQ(std::string(second.name).find('n'), std::string::npos) << second.name;
  EXPECT_STRNE(second.directory, first.directory);
}

TEST(ThreadInside, SaysWhatIsMissing) {
  FailCalls("QueueWorkItem");
  EXPECT_FALSE(VYR_CreateThread(Look, "none", nullptr));
  EXPECT_STREQ(VYR_GetError(), "Not enough resources to create thread");
  StopFailures();
  // An open pool would not need the library again, so it is closed before the library is hidden.
  VYR_CloseThreadPool();
  SetMissing("threadpool.library", true);
  EXPECT_FALSE(VYR_CreateThread(Look, "none", nullptr));
  EXPECT_STREQ(VYR_GetError(), "threadpool.library is not available");
  SetMissing("threadpool.library", false);
}

// A timer that a callback adds while the timers end once waited for that very end.
TEST(TimerInside, EndsWhileACallbackAddsTimers) {
  static std::atomic<int> calls;
  auto add = [](void *, VYR_TimerID, uint32_t) -> uint32_t {
    ++calls;
    // The delay keeps the callback busy while the test, which has seen `calls` change, goes on to
    // VYR_QuitTimers. The timer below is then added in the middle of the end.
    VYR_Delay(20);
    VYR_AddTimer(
        1, [](void *, VYR_TimerID, uint32_t interval) { return interval; }, nullptr);
    // It asks to be called again after a millisecond, so a timer that outlived the end would raise
    // `calls` during the delay below.
    return 1;
  };
  VYR_AddTimer(1, add, nullptr);
  while (!calls) VYR_Delay(1);
  VYR_QuitTimers();
  int before = calls;
  VYR_Delay(10);
  EXPECT_EQ(calls, before);
  // Timers must work again after their end. A minute is long enough for this one not to run before
  // it is removed.
  VYR_TimerID again = VYR_AddTimer(60000, add, nullptr);
  EXPECT_TRUE(VYR_RemoveTimer(again)) << VYR_GetError();
}

// It once waited for the end of its own thread.
TEST(TimerInside, MayEndInACallback) {
  static std::atomic<int> calls, later;
  // The end is asked for on the timers' own thread, and the timer added right after it must still
  // run. That one returns 0 and so runs once.
  auto quit = [](void *, VYR_TimerID, uint32_t) -> uint32_t {
    VYR_QuitTimers();
    VYR_AddTimer(
        1, [](void *, VYR_TimerID, uint32_t) -> uint32_t { return ++later, 0; }, nullptr);
    // The first call returns 1, which asks for another call in a millisecond. As the timers have
    // ended, `calls` must stay at 1 all the same.
    return ++calls;
  };
  VYR_AddTimer(1, quit, nullptr);
  while (!later) VYR_Delay(1);
  VYR_Delay(10);
  EXPECT_EQ(calls, 1);
}
