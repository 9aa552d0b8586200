// threadpool.library: tasks that work, and wait a while for more. An item never waits for another one: when all tasks
// are busy, a new one begins. Any thread.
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
#include <optional>
#include <string>
#include <thread>
#include <unordered_set>
#include <utility>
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
  std::optional<pthread_t> left;  // the last one that had nothing to do; nobody has waited for its end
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

  void Work();
  void End(int32_t item) {  // with the lock
    unfinished.erase(item);
    ended.notify_all();
  }
  // A task that had nothing to do for long. Each waits for the end of the one before, so that no stacks pile up.
  void Leave(std::unique_lock<std::mutex> *held) {
    std::erase_if(tasks, [](pthread_t task) { return pthread_equal(task, pthread_self()); });
    const std::optional<pthread_t> former = std::exchange(left, pthread_self());
    held->unlock();
    if (former) pthread_join(*former, nullptr);
  }
};

// The item that a task works on.
struct CurrentItem {
  ThreadPool *pool;  // null: none
  int32_t number;
  ~CurrentItem() {  // the task has left it by pthread_exit, or ends the program there
    if (!pool) return;
    std::lock_guard held(pool->lock);
    pool->End(number);
    pool = nullptr;
  }
};
static thread_local CurrentItem current_item;

void ThreadPool::Work() {
  constexpr std::chrono::seconds kPatience(10);
  FindTask(nullptr)->name = name.c_str();
  if (enter) enter(data);
  std::unique_lock held(lock);
  for (;;) {
    ++idle;
    const bool wanted = work.wait_for(held, kPatience, [this] { return closing || !queue.empty(); });
    --idle;
    if (!wanted) Leave(&held);
    if (!wanted || queue.empty()) break;  // it is closing
    Item item = queue.front();
    queue.pop_front();
    held.unlock();
    current_item.pool = this;
    current_item.number = item.number;
    item.function(item.argument);
    current_item.pool = nullptr;
    held.lock();
    End(item.number);
  }
  FindTask(nullptr)->name = "";
}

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
  const bool own = std::erase_if(pool->tasks, [](pthread_t task) { return pthread_equal(task, pthread_self()); });
  const size_t own_items = current_item.pool == pool;
  auto all_ended = [&] { return pool->unfinished.size() <= own_items; };
  constexpr std::chrono::milliseconds kUsual(300), kPatience(5000);
  if (!pool->ended.wait_for(held, kUsual, all_ended))
    fprintf(stderr, "%s: waiting for threads that still run.\n", pool->name.c_str());
  if (!pool->ended.wait_for(held, kPatience, all_ended)) {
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
  if (pool->left) pthread_join(*pool->left, nullptr);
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
