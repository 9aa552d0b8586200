// threadpool.library: tasks that work, and wait for more. An item never waits for another one: when all tasks are busy,
// a new one begins. Any thread.
#include <proto/threadpool.h>

#include <pthread.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <deque>
#include <mutex>
#include <string>
#include <thread>
#include <unordered_set>
#include <vector>

#include "platform/exec/inside.h"

inline namespace morphos {

struct ThreadPool {
  struct Item {
    int32_t number;
    void (*function)(void *);
    void *argument;
  };

  const std::string name;
  const size_t stack_size;
  void (*const enter)(void *);
  void *const data;

  std::mutex lock;  // guards all that follows
  std::condition_variable work, ended;
  std::deque<Item> queue;
  std::unordered_set<int32_t> unfinished;
  std::vector<pthread_t> tasks;
  size_t idle = 0;
  int32_t last_number = 0;
  bool closing = false;

  ThreadPool(size_t stack_size, const char *name, void (*enter)(void *), void *data)
      : name(name), stack_size(std::max(stack_size, size_t{1} << 20)), enter(enter), data(data) {}

  bool AddTask() {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, stack_size);
    pthread_t thread;
    auto body = [](void *pool) -> void * { return static_cast<ThreadPool *>(pool)->Work(), nullptr; };
    bool started = !pthread_create(&thread, &attributes, body, this);
    pthread_attr_destroy(&attributes);
    if (started) tasks.push_back(thread);
    return started;
  }

  void Work() {
    FindTask(nullptr)->name = name.c_str();
    if (enter) enter(data);
    std::unique_lock held(lock);
    for (;;) {
      ++idle;
      work.wait(held, [this] { return closing || !queue.empty(); });
      --idle;
      if (queue.empty()) break;
      Item item = queue.front();
      queue.pop_front();
      held.unlock();
      item.function(item.argument);
      held.lock();
      unfinished.erase(item.number);
      ended.notify_all();
    }
    FindTask(nullptr)->name = "";
  }
};

ThreadPool *CreateThreadPool(size_t stack_size, const char *name, void (*enter)(void *), void *data) {
  if (Fails("CreateThreadPool")) return nullptr;
  return new ThreadPool(stack_size, name, enter, data);
}

// Stops tasks for good where they are, or as soon as they hold no semaphore that others may want. Their records and
// stacks stay, so that what they used may go.
static void Freeze(const std::vector<pthread_t> &tasks) {
  const int number = SIGRTMIN + 5;
  signal(number, [](int) {
    stop_wanted = true;
    if (!semaphores_held) StopForGood();
  });
  Forbid();  // so none of them holds it
  size_t wanted = CountStopped();
  for (pthread_t task : tasks) wanted += !pthread_kill(task, number);
  for (int i = 0; i < 100 && CountStopped() < wanted; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  Permit();
}

void DeleteThreadPool(ThreadPool *pool) {
  if (!pool) return;
  LetOthersIn others;
  std::unique_lock held(pool->lock);
  pool->closing = true;
  pool->work.notify_all();
  // A program may also end in one of its items.
  size_t own = std::erase_if(pool->tasks, [](pthread_t task) { return pthread_equal(task, pthread_self()); });
  constexpr std::chrono::seconds kPatience(5);
  if (!pool->ended.wait_for(held, kPatience, [&] { return pool->unfinished.size() <= own; })) {
    fprintf(stderr, "%s: threads that didn't end were stopped.\n", pool->name.c_str());
    std::vector<pthread_t> tasks = pool->tasks;
    held.unlock();
    return Freeze(tasks);
  }
  while (!pool->tasks.empty()) {  // items may still queue others
    pthread_t thread = pool->tasks.back();
    pool->tasks.pop_back();
    held.unlock();
    pthread_join(thread, nullptr);
    held.lock();
  }
  held.unlock();
  if (!own) delete pool;
}

int32_t QueueWorkItem(ThreadPool *pool, void (*function)(void *), void *argument) {
  if (Fails("QueueWorkItem")) return -1;
  std::lock_guard held(pool->lock);
  if (pool->idle <= pool->queue.size() && !pool->AddTask()) return -1;
  int32_t number = pool->last_number = (pool->last_number + 1) & 0x7FFFFFFF;
  pool->queue.push_back({number, function, argument});
  pool->unfinished.insert(number);
  pool->work.notify_one();
  return number;
}

void WaitWorkItem(ThreadPool *pool, int32_t item) {
  LetOthersIn others;
  std::unique_lock held(pool->lock);
  pool->ended.wait(held, [&] { return !pool->unfinished.count(item); });
}
}  // namespace morphos
