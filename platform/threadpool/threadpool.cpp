// threadpool.library: each item gets a task of its own, so that nothing of the one before is left in it. Any thread.
#include <proto/threadpool.h>

#include <link.h>
#include <pthread.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "platform/exec/inside.h"

inline namespace morphos {

struct ThreadPool {
  std::mutex lock;  // guards all that follows; the first four stay while items run
  std::string name;
  size_t stack_size = 0;
  void (*enter)(void *) = nullptr;
  void *data = nullptr;
  bool open = false;
  std::condition_variable ended;
  std::map<int32_t, pthread_t> running;  // by the item's number
  std::vector<Task *> records;           // of tasks that have ended, for the next ones
  int32_t last_number = 0;
};

namespace {
// The program's end doesn't wait for threads of the host's, which may still be on their way into a pool that is
// deleted. So its record stays, for the next pool.
struct UnusedPools {
  std::mutex lock;
  std::vector<ThreadPool *> all;  // guarded by lock
};
UnusedPools &unused = *new UnusedPools;

ThreadPool *TakeUnused() {
  std::lock_guard held(unused.lock);
  if (unused.all.empty()) return new ThreadPool;
  ThreadPool *pool = unused.all.back();
  unused.all.pop_back();
  return pool;
}

// What a task works on.
struct Item {
  ThreadPool *pool;
  int32_t number;
  void (*function)(void *);
  void *argument;
  Task *record;             // of a task that has ended, or null
  bool others_end = false;  // other keys had their turn; some may have come behind this one
};

// Its destructors run when a thread ends, behind those of thread_local variables; not when the thread ends the program,
// and then nobody is told that the item has ended.
pthread_key_t CurrentItem() {
  static const pthread_key_t key = [] {
    pthread_key_t made;
    pthread_key_create(&made, [](void *data) {
      auto *item = static_cast<Item *>(data);
      if (!item->others_end) {
        item->others_end = true;
        pthread_setspecific(CurrentItem(), item);  // once more, behind the other keys
        return;
      }
      ThreadPool *pool = item->pool;
      Task *task = FindTask(nullptr);
      task->name = "";
      std::lock_guard held(pool->lock);
      pool->running.erase(item->number);
      pool->records.push_back(task);
      pool->ended.notify_all();
      delete item;
    });
    return made;
  }();
  return key;
}

void *Work(void *data) {
  auto *item = static_cast<Item *>(data);
  ThreadPool *pool = item->pool;
  pthread_setspecific(CurrentItem(), item);
  if (item->record) ContinueTask(item->record);
  FindTask(nullptr)->name = pool->name.c_str();
  if (pool->enter) pool->enter(pool->data);
  item->function(item->argument);
  return nullptr;
}

// The host lays the program's thread_local variables onto each stack.
size_t SizeOfThreadLocals() {
  size_t size = 0;
  dl_iterate_phdr(
      [](dl_phdr_info *object, size_t, void *size) {
        for (int i = 0; i < object->dlpi_phnum; ++i) {
          const auto &segment = object->dlpi_phdr[i];
          if (segment.p_type == PT_TLS) *static_cast<size_t *>(size) += segment.p_memsz + segment.p_align;
        }
        return 0;
      },
      &size);
  return size;
}

bool StartTask(Item *item, pthread_t *thread) {
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, item->pool->stack_size);
  pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
  const bool started = !pthread_create(thread, &attributes, Work, item);
  pthread_attr_destroy(&attributes);
  return started;
}

// Stops the tasks that still run for good where they are, or as soon as they hold no semaphore that others may want.
// Their records and stacks stay, so that what they used may go. With the pool's lock, so that none ends meanwhile.
void Freeze(ThreadPool *pool) {
  const int number = SIGRTMIN + 5;
  signal(number, [](int) {
    stop_wanted = true;
    if (!semaphores_held) StopForGood();
  });
  Forbid();  // so none of them holds it
  size_t wanted = CountStopped();
  FILE *const files[] = {stdout, stderr};
  bool locked[2] = {};  // else a task may be stopped with their locks, and whoever prints then waits for ever
  for (int i = 0, tries = 0; i < 2; ++i)
    while (!(locked[i] = !ftrylockfile(files[i])) && ++tries < 1000) usleep(1000);
  for (auto [item, thread] : pool->running)
    if (!pthread_equal(thread, pthread_self())) wanted += !pthread_kill(thread, number);
  for (int i = 0; i < 1000 && CountStopped() < wanted; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  for (int i = 0; i < 2; ++i)
    if (locked[i]) funlockfile(files[i]);
  Permit();
}
}  // namespace

ThreadPool *CreateThreadPool(size_t stack_size, const char *name, void (*enter)(void *), void *data) {
  if (Fails("CreateThreadPool")) return nullptr;
  ThreadPool *pool = TakeUnused();
  std::lock_guard held(pool->lock);
  pool->name = name;
  pool->stack_size = std::max(stack_size, size_t{1} << 20) + SizeOfThreadLocals();
  pool->enter = enter, pool->data = data;
  pool->open = true;
  return pool;
}

void DeleteThreadPool(ThreadPool *pool) {
  if (!pool) return;
  LetOthersIn others;
  std::unique_lock held(pool->lock);
  // A program may also end in one of its items.
  const auto *item = static_cast<const Item *>(pthread_getspecific(CurrentItem()));
  const size_t own = item && item->pool == pool;
  auto all_ended = [&] { return pool->running.size() <= own; };
  constexpr std::chrono::milliseconds kUsual(300), kPatience(5000);
  if (!pool->ended.wait_for(held, kUsual, all_ended))
    fprintf(stderr, "%s: waiting for threads that still run.\n", pool->name.c_str());
  if (!pool->ended.wait_for(held, kPatience, all_ended)) {
    fprintf(stderr, "%s: threads that didn't end were stopped.\n", pool->name.c_str());
    return Freeze(pool);
  }
  if (own) return;
  pool->open = false;
  held.unlock();
  std::lock_guard unused_held(unused.lock);
  unused.all.push_back(pool);
}

int32_t QueueWorkItem(ThreadPool *pool, void (*function)(void *), void *argument) {
  if (Fails("QueueWorkItem")) return -1;
  std::lock_guard held(pool->lock);
  if (!pool->open) return -1;
  const int32_t number = pool->last_number = (pool->last_number + 1) & 0x7FFFFFFF;
  auto *item = new Item{pool, number, function, argument, pool->records.empty() ? nullptr : pool->records.back()};
  pthread_t thread;
  if (!StartTask(item, &thread)) return delete item, -1;
  pool->running[number] = thread;
  if (!pool->records.empty()) pool->records.pop_back();
  return number;
}

void WaitWorkItem(ThreadPool *pool, int32_t item) {
  LetOthersIn others;
  std::unique_lock held(pool->lock);
  pool->ended.wait(held, [&] { return !pool->running.count(item); });
}
}  // namespace morphos
