// threadpool.library: work items on tasks that are used again. Any thread.
#pragma once
#include <proto/exec.h>

inline namespace morphos {
#pragma GCC visibility push(default)

struct ThreadPool;

// A pool, or null. Each of its tasks calls enter(data) once, before its first item: so they take over the data of the
// opener that made the pool.
ThreadPool *CreateThreadPool(size_t stack_size, const char *name, void (*enter)(void *data), void *data);
// Waits for all items to end. Those that don't within seconds are stopped, so that the program can end.
void DeleteThreadPool(ThreadPool *pool);

// Runs function(argument) at once, on a new task when all are busy. Returns the item's number, or -1.
int32_t QueueWorkItem(ThreadPool *pool, void (*function)(void *argument), void *argument);
void WaitWorkItem(ThreadPool *pool, int32_t item);  // until it has ended

#pragma GCC visibility pop
}  // namespace morphos
