// The system layer's locks, signals and threads beside those of the C++ library and POSIX.
#include <proto/exec.h>
#include <proto/threadpool.h>
#include <semaphore.h>

#include <mutex>
#include <thread>

#include "bench.h"

// Work done by several threads at once, in nanoseconds of one step.
template <class Step>
static void Together(int threads, Step step) {
  // Threads are started and joined within each call, so their cost is measured along with the
  // steps. Four threads make 4 x 2000 = 8000 steps.
  std::vector<std::thread> all;
  for (int i = 0; i < threads; ++i) {
    all.emplace_back([&] {
      for (int n = 0; n < 2000; ++n) step();
    });
  }
  for (auto &thread : all) thread.join();
}

static void Locks() {
  SignalSemaphore semaphore;
  std::recursive_mutex mutex;
  long value = 0;
  auto ours = [&] { ObtainSemaphore(&semaphore), ++value, ReleaseSemaphore(&semaphore); };
  // A semaphore of Exec may be obtained again by the task that holds it, as a recursive mutex may
  // by its thread.
  auto peer = [&] { mutex.lock(), ++value, mutex.unlock(); };
  std::thread([] {}).join();  // the C++ library takes short cuts in programs without threads
  Compare("semaphore, alone", ours, "recursive_mutex", peer);
  Compare(
      "semaphore, 2 x 2000 steps", [&] { Together(2, ours); }, "recursive_mutex", [&] { Together(2, peer); });
  Compare(
      "semaphore, 4 x 2000 steps", [&] { Together(4, ours); }, "recursive_mutex", [&] { Together(4, peer); });
}

static void PingPong() {
  // -1 asks for whichever signal is free. The answer is the number of a bit, so masks are made
  // with 1u << bit.
  int bit = AllocSignal(-1);
  Task *self = FindTask(nullptr);
  std::atomic<Task *> other = nullptr;
  std::atomic<bool> end = false;
  std::thread task([&] {
    // Makes this thread known by its Task. The main thread yields until the pointer is there, as
    // before that it has nobody to signal.
    other = FindTask(nullptr);
    while (Wait(1u << 30), !end) Signal(self, 1u << bit);
  });
  while (!other) std::this_thread::yield();

  sem_t there, back;
  sem_init(&there, 0, 0);
  sem_init(&back, 0, 0);
  std::thread thread([&] {
    while (sem_wait(&there), !end) sem_post(&back);
  });
  Compare(
      "signal there and back", [&] { Signal(other, 1u << 30), Wait(1u << bit); }, "sem_t",
      [&] { sem_post(&there), sem_wait(&back); });
  // Both partners test the flag just after they wake, so it must be up before these last wake-ups.
  // Otherwise they would answer, wait again and never be joined.
  end = true;
  Signal(other, 1u << 30);
  sem_post(&there);
  task.join();
  thread.join();
  // The other thread signals this bit as long as it runs, so the bit is freed after the join.
  FreeSignal(bit);
}

static void Threads() {
  ThreadPool *pool = CreateThreadPool(0x8000, "bench", nullptr, nullptr);
  auto ours = [&] {
    WaitWorkItem(pool, QueueWorkItem(
                           pool, [](void *) {}, nullptr));
  };
  Compare("work item, begin and end", ours, "std::thread", [] { std::thread([] {}).join(); });
  DeleteThreadPool(pool);
}

int main() {
  Locks();
  PingPong();
  Threads();
}
