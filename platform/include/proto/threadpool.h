// threadpool.library: work items, each on a task of its own. Any thread.
#pragma once
#include <proto/exec.h>

inline namespace morphos {
#pragma GCC visibility push(default)

struct ThreadPool;

// A pool, or null. Each of its tasks calls enter(data) before its item: so they take over the data of the opener that
// made the pool.
ThreadPool *CreateThreadPool(size_t stack_size, const char *name, void (*enter)(void *data), void *data);
// Waits for all items to end. Those that don't within seconds are stopped, so that the program can end.
void DeleteThreadPool(ThreadPool *pool);

// Runs function(argument) at once. Returns the item's number, or -1.
int32_t QueueWorkItem(ThreadPool *pool, void (*function)(void *argument), void *argument);
// Until it has ended, its thread_local variables too. An item that ends the program never does.
void WaitWorkItem(ThreadPool *pool, int32_t item);

#pragma GCC visibility pop
}  // namespace morphos
