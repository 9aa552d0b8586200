// threadpool.library.
#include <gtest/gtest.h>
#include <proto/threadpool.h>
#include <pthread.h>

#include <atomic>
#include <thread>

static thread_local void *entered;
static void Enter(void *data) { entered = data; }

class Pool : public testing::Test {
 protected:
  Pool() : pool(CreateThreadPool(0x8000, "workers", Enter, this)) {}
  ~Pool() { DeleteThreadPool(pool); }
  ThreadPool *pool;
};

TEST_F(Pool, BeginsANewTaskWhenAllAreBusy) {
  constexpr int kCount = 12;
  std::atomic<int> here = 0;
  int32_t items[kCount];
  for (int32_t &item : items) {
    item = QueueWorkItem(
        pool,
        [](void *count) {
          EXPECT_NE(entered, nullptr);
          auto &here = *static_cast<std::atomic<int> *>(count);
          for (++here; here < kCount;) std::this_thread::yield();  // ends only when all run at once
        },
        &here);
    EXPECT_NE(item, -1);
  }
  for (int32_t item : items) WaitWorkItem(pool, item);
}

TEST_F(Pool, UsesItsTasksAgain) {
  Task *first = nullptr;
  for (int i = 0; i < 50; ++i) {
    Task *task = nullptr;
    int32_t item = QueueWorkItem(
        pool,
        [](void *found) {
          EXPECT_STREQ(FindTask(nullptr)->name, "workers");
          *static_cast<Task **>(found) = FindTask(nullptr);
        },
        &task);
    WaitWorkItem(pool, item);
    WaitWorkItem(pool, item);  // at once, for one that has ended
    if (!first) first = task;
    EXPECT_EQ(task, first);
  }
}

// Who waited for a thread that left by pthread_exit once waited for ever.
TEST_F(Pool, AnItemEndsWithItsTask) {
  WaitWorkItem(pool, QueueWorkItem(pool, pthread_exit, nullptr));
  WaitWorkItem(pool, QueueWorkItem(
                         pool, [](void *) {}, nullptr));
}

TEST_F(Pool, EndsAfterItsLastItem) {
  static std::atomic<int> done;
  done = 0;
  auto slow = [](void *) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    ++done;
  };
  for (int i = 0; i < 3; ++i) QueueWorkItem(pool, slow, nullptr);
  DeleteThreadPool(pool);
  pool = nullptr;
  EXPECT_EQ(done, 3);
}

#if !defined __SANITIZE_THREAD__  // it wants every thread to end
// A program whose thread never ended once never ended itself: at first always, then when the thread held a semaphore.
TEST_F(Pool, StopsWhatNeverEnds) {
  static std::atomic<int> count;
  static SignalSemaphore semaphore;
  auto endless = [](void *) {
    for (;;) {
      ObtainSemaphore(&semaphore);
      for (int i = 0; i < 10000; ++i) ++count;
      ReleaseSemaphore(&semaphore);
    }
  };
  QueueWorkItem(pool, endless, nullptr);
  DeleteThreadPool(pool);
  pool = nullptr;
  int stopped = count;
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  EXPECT_EQ(count, stopped);
  EXPECT_TRUE(AttemptSemaphore(&semaphore));
}
#endif
