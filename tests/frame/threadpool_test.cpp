// threadpool.library.
#include <gtest/gtest.h>
#include <proto/threadpool.h>
#include <pthread.h>

#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <string>
#include <thread>
#include <utility>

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

TEST_F(Pool, UsesTheirRecordsAgain) {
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

// A thread's variables once lived on into the next one, and went long after somebody had waited for their thread.
TEST_F(Pool, ItemsHaveVariablesOfTheirOwn) {
  static std::atomic<int> ended;
  struct Variable {
    int uses = 0;
    ~Variable() { std::this_thread::sleep_for(std::chrono::milliseconds(5)), ++ended; }
  };
  ended = 0;
  WaitWorkItem(pool, QueueWorkItem(
                         pool, [](void *) {}, nullptr));
  static pthread_key_t key;  // made behind the pool's own, so its turn comes later
  ASSERT_EQ(pthread_key_create(&key, [](void *variable) { delete static_cast<Variable *>(variable); }), 0);
  for (int i = 1; i <= 5; ++i) {
    auto use = [](void *) {
      static thread_local Variable variable;
      EXPECT_EQ(++variable.uses, 1);
      pthread_setspecific(key, new Variable);
    };
    WaitWorkItem(pool, QueueWorkItem(pool, use, nullptr));
    EXPECT_EQ(ended, 2 * i);
  }
  pthread_key_delete(key);
}

// The main thread once went on while another one ended the program, and mostly ended it first, with a status of its
// own.
TEST(PoolDeathTest, NobodyHearsOfAnItemThatEndsTheProgram) {
  auto run = [] {
    ThreadPool *pool = CreateThreadPool(0x8000, "workers", nullptr, nullptr);
    auto end = [](void *) {
      static thread_local std::string variable = "has a destructor";
      std::atexit([] { std::this_thread::sleep_for(std::chrono::milliseconds(20)); });
      exit(3);
    };
    WaitWorkItem(pool, QueueWorkItem(pool, end, nullptr));
    _exit(0);
  };
  for (int i = 0; i < 3; ++i) EXPECT_EXIT(run(), testing::ExitedWithCode(3), "");
}

TEST_F(Pool, EndsAfterItsLastItem) {
  static std::atomic<int> done;
  done = 0;
  auto slow = [](void *) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    ++done;
  };
  for (int i = 0; i < 3; ++i) QueueWorkItem(pool, slow, nullptr);
  ThreadPool *former = std::exchange(pool, nullptr);
  DeleteThreadPool(former);
  EXPECT_EQ(done, 3);
  // Threads that the program's end overtook once crashed here.
  EXPECT_EQ(QueueWorkItem(former, slow, nullptr), -1);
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
  // Whoever printed then waited for ever.
  auto printing = [](void *) {
    for (;; usleep(1000)) {
      flockfile(stdout);
      usleep(5000);
      funlockfile(stdout);
    }
  };
  QueueWorkItem(pool, endless, nullptr);
  QueueWorkItem(pool, printing, nullptr);
  DeleteThreadPool(pool);
  pool = nullptr;
  if (ftrylockfile(stdout)) fputs("Nobody can print any more.\n", stderr), _exit(1);
  funlockfile(stdout);
  int stopped = count;
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  EXPECT_EQ(count, stopped);
  EXPECT_TRUE(AttemptSemaphore(&semaphore));
}
#endif
