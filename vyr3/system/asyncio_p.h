// Files, tasks and the workers that carry them out. Inside vyr3 only.
#pragma once
#include <atomic>

#include <proto/exec.h>
#include <vyr3/asyncio.h>
#include <vyr3/iostream.h>

#include "base/semaphore.h"
#include "wait_queue_p.h"

struct VYR_AsyncIOTask {
  VYR_AsyncIOTask *next;  // in one list at a time
  VYR_AsyncIOQueue *queue;
  VYR_AsyncIOOutcome outcome;
  bool flush;     // a close task's
  bool one_shot;  // the file goes, and only its buffer comes back
};

// First in, first out.
template <class T>
struct Line {
  T *first = nullptr, **end = &first;

  Line() = default;
  Line(const Line &) = delete;
  bool Empty() const { return !first; }
  void Append(T *item) {
    item->next = nullptr;
    *end = item;
    end = &item->next;
  }
  T *Take() {
    T *item = first;
    if (item && !(first = item->next)) end = &first;
    return item;
  }
  // The first of all items; the others hang on it.
  T *TakeAll() {
    T *all = first;
    first = nullptr;
    end = &first;
    return all;
  }
};

struct VYR_AsyncIO {
  Semaphore lock;       // guards both that follow
  int outstanding = 0;  // tasks whose outcomes have not been collected
  VYR_AsyncIOTask *closing = nullptr;

  Semaphore stream_lock;
  VYR_IOStream *stream = nullptr;  // null once it is closed

  // The workers'. One at a time works on a file.
  VYR_AsyncIO *next = nullptr;
  Line<VYR_AsyncIOTask> waiting;
  bool scheduled = false;
};

struct VYR_AsyncIOQueue {
  WaitQueue ready;  // its guard is the lock of completed
  Line<VYR_AsyncIOTask> completed;
  std::atomic<bool> has_completed = false;  // follows it, for a look without the lock
  VYR_AtomicInt pending = {0};              // tasks that were started and not collected
  VYR_AtomicInt users = {1};         // the application, who waits here, and files that will report their close here
  bool ending = false;               // nobody but its end waits any more; guarded by the lock
  VYR_AsyncIOQueue *next = nullptr;  // of all queues
};

void DestroyAsyncIO(VYR_AsyncIO *file);  // closes the stream if it is still open; null is ignored

// Hands a task to the workers. It comes to its queue in any case.
void StartAsyncIOTask(VYR_AsyncIOTask *task);

void VYR_QuitAsyncIO();  // cancels what has not begun, waits for the rest, and wakes all who wait for more

// The library ends, and no task is under way any more.
bool AllAsyncIOEnded();
void WakeAsyncIOCollectors();
