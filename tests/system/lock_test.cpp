// Semaphores, conditions and read/write locks, as applications use them.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <atomic>
#include <functional>
#include <thread>
#include <vector>

#include "tests/sleeping_thread.h"

namespace {
// A thread of the library that runs a function: it has begun when this exists, and is waited for at the end.
class Runner {
 public:
  // Passes its own address to the thread, then yields until the thread has set begun_. If no
  // thread could be made, it does not wait.
  explicit Runner(std::function<void()> body) : body_(std::move(body)) {
    auto run = [](void *userdata) {
      auto *self = static_cast<Runner *>(userdata);
      // Set before the body runs. The body may block until the creator acts, and the creator is
      // still in the constructor.
      self->begun_ = true;
      self->body_();
      return 0;
    };
    thread_ = VYR_CreateThread(run, "runner", this);
    EXPECT_TRUE(thread_) << VYR_GetError();
    while (thread_ && !begun_) std::this_thread::yield();
  }
  // Bodies capture locals by reference, so a Runner has to end before them. The tests use inner
  // blocks for this, and to be sure that the work is done before they check it.
  ~Runner() { VYR_WaitThread(thread_, nullptr); }
  // The thread keeps the address of this object, so a copy would be a second owner of one thread.
  // This also rules out moves.
  Runner(const Runner &) = delete;

 private:
  std::function<void()> body_;
  // Atomic because the new thread sets it while the creating one polls it.
  std::atomic<bool> begun_ = false;
  VYR_Thread *thread_;
};
}  // namespace

TEST(Semaphore, CountsPostsAndTriesWithoutWaiting) {
  VYR_Semaphore *semaphore = VYR_CreateSemaphore(1);
  EXPECT_TRUE(VYR_TryWaitSemaphore(semaphore));
  EXPECT_FALSE(VYR_TryWaitSemaphore(semaphore));
  EXPECT_FALSE(VYR_WaitSemaphoreTimeout(semaphore, 0));
  VYR_SignalSemaphore(semaphore);
  VYR_SignalSemaphore(semaphore);
  EXPECT_EQ(VYR_GetSemaphoreValue(semaphore), 2u);
  // A limit of -1 means to wait without end; here a post is at hand, so the call returns at once.
  EXPECT_TRUE(VYR_WaitSemaphoreTimeout(semaphore, -1));
  EXPECT_EQ(VYR_GetSemaphoreValue(semaphore), 1u);
  VYR_DestroySemaphore(semaphore);

  // As many posts as there can be once looked like a queue of waiting threads.
  semaphore = VYR_CreateSemaphore(UINT32_MAX);
  // The count is already at its highest. If this post wrapped it to 0, the try below would fail.
  VYR_SignalSemaphore(semaphore);
  EXPECT_TRUE(VYR_TryWaitSemaphore(semaphore));
  VYR_DestroySemaphore(semaphore);

  EXPECT_FALSE(VYR_WaitSemaphoreTimeout(nullptr, 5));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'sem' is invalid");
}

TEST(Semaphore, ServesWhoWaitedFirst) {
  VYR_Semaphore *semaphore = VYR_CreateSemaphore(0), *served = VYR_CreateSemaphore(0);
  std::vector<int> order;
  // The number is captured by value, because the parameter is gone once the inner function has
  // been returned.
  auto wait = [&](int number) {
    return [&, number] {
      if (number == 1)
        VYR_WaitSemaphoreTimeout(semaphore, 60000);  // a time limit does not cost the place
      else
        VYR_WaitSemaphore(semaphore);
      // Needs no lock: the next post comes after served has been signalled, so one thread at a
      // time gets here.
      order.push_back(number);
      VYR_SignalSemaphore(served);
    };
  };
  // The expected order holds only if each thread is already waiting when the next one starts.
  SleepingThread first(wait(0)), second(wait(1)), third(wait(2));
  for (int i = 0; i < 3; ++i) {
    VYR_SignalSemaphore(semaphore);
    // The post belongs to the waiter at once, even if that thread has not run yet, so nobody else
    // can take it.
    EXPECT_EQ(VYR_GetSemaphoreValue(semaphore), 0u);
    VYR_WaitSemaphore(served);
  }
  EXPECT_EQ(order, (std::vector{0, 1, 2}));
  VYR_DestroySemaphore(served);
  VYR_DestroySemaphore(semaphore);
}

TEST(Semaphore, GivesUpWhenTheTimeIsOver) {
  VYR_Semaphore *semaphore = VYR_CreateSemaphore(0);
  uint64_t start = VYR_GetTicksNS();
  EXPECT_FALSE(VYR_WaitSemaphoreTimeout(semaphore, 30));
  uint64_t waited = VYR_GetTicksNS() - start;
  // Allows 0.1 ms less than the 30 ms asked for. The upper bound is wide, so that a busy machine
  // does not fail the test.
  EXPECT_GE(waited, 29'900'000u);
  EXPECT_LT(waited, 10'000'000'000u);
  VYR_SignalSemaphore(semaphore);  // the one who gave up must not take this
  EXPECT_TRUE(VYR_TryWaitSemaphore(semaphore));
  VYR_DestroySemaphore(semaphore);
}

TEST(Semaphore, DestructionLetsAllWaitersGo) {
  VYR_Semaphore *semaphore = VYR_CreateSemaphore(0);
  std::atomic<int> woken = 0;
  {
    SleepingThread patient([&] { VYR_WaitSemaphore(semaphore), ++woken; });
    // Adds the result itself, so a wait ended by destruction must return true; with false the sum
    // would stay at 1.
    SleepingThread limited([&] { woken += VYR_WaitSemaphoreTimeout(semaphore, 60000); });
    VYR_DestroySemaphore(semaphore);
  }
  EXPECT_EQ(woken, 2);
}

// Who is woken may destroy the semaphore at once, while the other thread is still leaving its post.
TEST(Semaphore, MayGoRightAfterItsPost) {
  struct Job {
    std::atomic<VYR_Semaphore *> done = nullptr;
    std::atomic<bool> stop = false;
  } job;
  // Takes each semaphore out of the job by exchange, so none is posted twice. The job is declared
  // first and thus outlives this thread.
  Runner poster([&] {
    while (!job.stop)
      if (VYR_Semaphore *done = job.done.exchange(nullptr)) VYR_SignalSemaphore(done);
  });
  for (int i = 0; i < 3000; ++i) {
    VYR_Semaphore *done = VYR_CreateSemaphore(0);
    // From here on the poster may signal at any moment, before the wait below or during it.
    job.done = done;
    if (i % 2)
      VYR_WaitSemaphore(done);
    else
      EXPECT_TRUE(VYR_WaitSemaphoreTimeout(done, 10000));
    VYR_DestroySemaphore(done);
  }
  // Without this the destructor of the poster would wait for ever.
  job.stop = true;
}

TEST(Condition, WakesOneOrAllAndStoresNoSignal) {
  VYR_Mutex *mutex = VYR_CreateMutex();
  VYR_Condition *condition = VYR_CreateCondition();
  // Nobody waits yet, so this signal is lost and the wait below has to time out.
  VYR_SignalCondition(condition);
  VYR_LockMutex(mutex);
  EXPECT_FALSE(VYR_WaitConditionTimeout(condition, mutex, 10));
  std::atomic<int> waiting = 0, woken = 0;
  auto wait = [&] {
    VYR_LockMutex(mutex);
    ++waiting;
    VYR_WaitCondition(condition, mutex);
    ++woken;
    VYR_UnlockMutex(mutex);
  };
  {
    // The mutex is held here, so the bodies stop at their first lock. The constructors still
    // return, as they wait for the start of the body and not for its end.
    Runner a(wait), b(wait), c(wait);
    while (waiting < 3) {  // each gives the mutex back only when it waits
      VYR_UnlockMutex(mutex);
      VYR_Delay(1);
      VYR_LockMutex(mutex);
    }
    VYR_SignalCondition(condition);
    VYR_UnlockMutex(mutex);
    while (!woken) VYR_Delay(1);
    // Gives a second thread, woken by mistake, time to show up in the count.
    VYR_Delay(20);
    EXPECT_EQ(woken, 1);
    VYR_BroadcastCondition(condition);
  }
  EXPECT_EQ(woken, 3);
  VYR_DestroyCondition(condition);
  VYR_DestroyMutex(mutex);
}

TEST(Condition, HandsOverEveryItem) {
  VYR_Mutex *mutex = VYR_CreateMutex();
  VYR_Condition *changed = VYR_CreateCondition();
  constexpr int kItems = 20000;
  int full = 0, taken = 0;  // guarded by mutex
  auto take = [&] {
    VYR_LockMutex(mutex);
    while (taken < kItems) {
      // Both takers and the giver wait on one condition, so every change is broadcast: a single
      // signal could wake the other taker while the giver sleeps on. State is checked again after
      // each wake, which also covers the waits that end after 1 ms, used when taken is a multiple
      // of 3.
      if (full)
        full = 0, ++taken, VYR_BroadcastCondition(changed);
      else
        VYR_WaitConditionTimeout(changed, mutex, taken % 3 ? -1 : 1);
    }
    VYR_UnlockMutex(mutex);
  };
  {
    Runner a(take), b(take);
    VYR_LockMutex(mutex);
    for (int i = 0; i < kItems; ++i) {
      while (full) VYR_WaitCondition(changed, mutex);
      full = 1;
      VYR_BroadcastCondition(changed);
    }
    // The takers need the mutex to see that all is taken, and the block's end waits for them.
    VYR_UnlockMutex(mutex);
  }
  EXPECT_EQ(taken, kItems);
  VYR_DestroyCondition(changed);
  VYR_DestroyMutex(mutex);
}

TEST(RWLock, LetsReadersShareAndWritersAlone) {
  VYR_RWLock *lock = VYR_CreateRWLock();
  VYR_LockRWLockForReading(lock);
  VYR_LockRWLockForReading(lock);
  {
    // Runs in a thread of its own and ends with this block, so it sees the lock while both read
    // locks are held.
    Runner other([&] {
      EXPECT_FALSE(VYR_TryLockRWLockForWriting(lock));
      ASSERT_TRUE(VYR_TryLockRWLockForReading(lock));
      VYR_UnlockRWLock(lock);
    });
  }
  VYR_UnlockRWLock(lock);
  VYR_UnlockRWLock(lock);

  // A writer may lock again, either way; the lock is free after as many unlocks.
  VYR_LockRWLockForWriting(lock);
  EXPECT_TRUE(VYR_TryLockRWLockForWriting(lock));
  VYR_LockRWLockForReading(lock);
  // Three locks are held: two for writing and one for reading. Other threads must be refused at 3,
  // 2 and 1, and let in after the last unlock.
  for (int held = 3; held; --held) {
    {
      Runner other([&] {
        EXPECT_FALSE(VYR_TryLockRWLockForReading(lock));
        EXPECT_FALSE(VYR_TryLockRWLockForWriting(lock));
      });
    }
    VYR_UnlockRWLock(lock);
  }
  {
    Runner other([&] {
      EXPECT_TRUE(VYR_TryLockRWLockForWriting(lock));
      VYR_UnlockRWLock(lock);
    });
  }
  VYR_DestroyRWLock(lock);
}

TEST(RWLock, KeepsWhatItGuardsWhole) {
  VYR_RWLock *lock = VYR_CreateRWLock();
  // Plain integers, so nothing but the lock keeps a reader from seeing one raised without the
  // other.
  int a = 0, b = 0;  // always equal outside a write
  {
    auto read = [&] {
      for (int i = 0; i < 100000; ++i) {
        VYR_LockRWLockForReading(lock);
        ASSERT_EQ(a, b);
        VYR_UnlockRWLock(lock);
      }
    };
    auto write = [&] {
      for (int i = 0; i < 20000; ++i) {
        VYR_LockRWLockForWriting(lock);
        ++a, ++b;
        VYR_UnlockRWLock(lock);
      }
    };
    // Each Runner is built in place, as it can't be copied. Two writers of 20000 rounds make the
    // 40000 below.
    Runner runners[] = {Runner(read), Runner(write), Runner(read), Runner(write)};
  }
  EXPECT_EQ(a, 40000);
  VYR_DestroyRWLock(lock);
}
