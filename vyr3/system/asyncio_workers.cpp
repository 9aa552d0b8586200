// The threads that read and write for asynchronous files. They come with the work and leave when there is none. Any
// thread may hand them tasks.
#include <vyr3/cpu.h>
#include <vyr3/format.h>
#include <vyr3/memory.h>
#include <vyr3/thread.h>

#include <algorithm>
#include <cstdint>

#include "asyncio_p.h"
#include "base/pause.h"
#include "core/init_p.h"
#include "frame/opener.h"
#include "system/iostream_p.h"

static constexpr int64_t kPatience = 30'000'000'000;  // nanoseconds that a worker waits before it leaves

struct Workers {
  WaitQueue idle;           // its guard is the lock of all that follows
  Line<VYR_AsyncIO> files;  // those with waiting tasks that nobody works on
  int running = 0, waiting = 0, started = 0;
  int looking = 0;                      // how many are awake and take the next file
  std::atomic<bool> has_files = false;  // follows files, for a look without the lock
  bool stopping = false;
  std::atomic<bool> ended = false;  // no task is under way, and none will be before the library has ended
};
static PerOpener<Workers> workers;

static void Lock() { ObtainSemaphore(&workers->idle.guard); }
static void Unlock() { ReleaseSemaphore(&workers->idle.guard); }

static void AddFile(VYR_AsyncIO *file) {
  workers->files.Append(file);
  workers->has_files = true;
}
static VYR_AsyncIO *TakeFile() {
  VYR_AsyncIO *file = workers->files.Take();
  workers->has_files = !workers->files.Empty();
  return file;
}

static VYR_AsyncIOResult Transfer(VYR_IOStream *stream, VYR_AsyncIOOutcome *outcome) {
  if (outcome->offset > INT64_MAX) return VYR_ASYNCIO_FAILURE;
  if (VYR_SeekIO(stream, int64_t(outcome->offset), VYR_IO_SEEK_START) < 0) return VYR_ASYNCIO_FAILURE;
  bool reads = outcome->type == VYR_ASYNCIO_TASK_READ;
  size_t moved;  // a stream may take only a part at once
  do {
    char *rest = static_cast<char *>(outcome->buffer) + outcome->bytes_transferred;
    auto size = size_t(std::min<uint64_t>(outcome->bytes_requested - outcome->bytes_transferred, SIZE_MAX));
    moved = reads ? VYR_ReadIO(stream, rest, size) : VYR_WriteIO(stream, rest, size);
    outcome->bytes_transferred += moved;
  } while (moved && VYR_GetIOStatus(stream) == VYR_IO_STATUS_READY);
  bool at_end = reads && VYR_GetIOStatus(stream) == VYR_IO_STATUS_EOF;
  return outcome->bytes_transferred == outcome->bytes_requested || at_end ? VYR_ASYNCIO_COMPLETE : VYR_ASYNCIO_FAILURE;
}

// Pipes and what a device makes up as it is read say that their size is 0.
static VYR_AsyncIOResult LoadUnknownSize(VYR_IOStream *stream, VYR_AsyncIOOutcome *outcome) {
  size_t size;
  void *data = VYR_LoadFileFromStream(stream, &size, false);
  if (!data) return VYR_ASYNCIO_FAILURE;
  VYR_FreeMemory(outcome->buffer);
  outcome->buffer = data;
  outcome->bytes_requested = outcome->bytes_transferred = size;
  return VYR_ASYNCIO_COMPLETE;
}

static VYR_AsyncIOResult Perform(VYR_AsyncIOTask *task) {
  VYR_AsyncIO *file = task->outcome.asyncio;
  VYR_AsyncIOResult result;
  ObtainSemaphore(&file->stream_lock);
  if (task->outcome.type == VYR_ASYNCIO_TASK_CLOSE) {
    bool flushed = !task->flush || (VYR_FlushIO(file->stream) && VYR_FlushFileToDisk(file->stream));
    bool closed = VYR_CloseIO(file->stream);
    file->stream = nullptr;
    result = flushed && closed ? VYR_ASYNCIO_COMPLETE : VYR_ASYNCIO_FAILURE;
  } else if (task->one_shot && !task->outcome.bytes_requested) {
    result = LoadUnknownSize(file->stream, &task->outcome);
  } else {
    result = Transfer(file->stream, &task->outcome);
  }
  ReleaseSemaphore(&file->stream_lock);
  return result;
}

// Brings the task to its queue. Afterwards it may be gone, and so may its file.
static void Complete(VYR_AsyncIOTask *task, VYR_AsyncIOResult result) {
  task->outcome.result = result;
  if (task->one_shot) {
    DestroyAsyncIO(task->outcome.asyncio);
    task->outcome.asyncio = nullptr;
    static_cast<char *>(task->outcome.buffer)[task->outcome.bytes_transferred] = 0;
  }
  VYR_AsyncIOQueue *queue = task->queue;
  ObtainSemaphore(&queue->ready.guard);
  queue->completed.Append(task);
  queue->has_completed = true;
  Waiter *collector = queue->ready.TakeOldest();
  ReleaseSemaphore(&queue->ready.guard);
  WaitQueue::Serve(collector);
}

// Does one task of the file, without the lock, which the caller holds. The next one may only begin when this one's
// outcome is in its queue: so the outcomes come in the order of the tasks.
static void WorkOn(VYR_AsyncIO *file) {
  VYR_AsyncIOTask *task = file->waiting.Take();
  const bool is_last = task->one_shot || task->outcome.type == VYR_ASYNCIO_TASK_CLOSE;  // then the file may be gone
  Unlock();
  Complete(task, Perform(task));
  Lock();
  if (is_last) return;
  file->scheduled = !file->waiting.Empty();
  if (file->scheduled) AddFile(file);
}

// New work often comes sooner than this thread could fall asleep and wake up again. False when none came.
static bool LookForWork() {
  ++workers->looking;
  Unlock();
  for (int tries = 0; tries < 100 && !workers->has_files; ++tries) PauseProcessor();
  Lock();
  --workers->looking;
  return workers->stopping || !workers->files.Empty();
}

// True when there may be work again. The last one who waits stays.
static bool WaitForWork() {
  ++workers->waiting;
  bool called = workers->idle.Wait(kPatience);
  Lock();
  --workers->waiting;
  return called || !workers->waiting;
}

static int Work(void *) {
  Lock();
  while (!workers->stopping) {
    if (VYR_AsyncIO *file = TakeFile())
      WorkOn(file);
    else if (!LookForWork() && !WaitForWork())
      break;
  }
  --workers->running;
  Waiter *quitter = workers->stopping && !workers->running ? workers->idle.TakeOldest() : nullptr;
  Unlock();
  WaitQueue::Serve(quitter);
  return 0;
}

static void StartWorker() {
  char name[32];
  VYR_FormatString(name, sizeof name, "VYRasyncio%d", workers->started);
  VYR_Thread *thread = VYR_CreateThread(Work, name, nullptr);
  if (!thread) return;
  ++workers->started;
  ++workers->running;
  VYR_DetachThread(thread);
}

// Finds someone for a file that has new work; an idle worker is returned, and to be served. Needs the lock.
static Waiter *CallWorker() {
  if (Waiter *idle = workers->idle.TakeOldest()) return idle;
  if (workers->running < std::clamp(2 * VYR_GetNumLogicalCPUCores() + 1, 1, 8)) StartWorker();
  if (!workers->running)  // no thread can be had: the caller does it
    while (VYR_AsyncIO *file = TakeFile()) WorkOn(file);
  return nullptr;
}

void StartAsyncIOTask(VYR_AsyncIOTask *task) {
  VYR_AsyncIO *file = task->outcome.asyncio;
  Lock();
  if (!file->scheduled && (workers->stopping || VYR_IsQuitting())) {  // else who works on the file goes on with it
    Unlock();
    return Complete(task, VYR_ASYNCIO_CANCELED);
  }
  workers->ended = false;
  file->waiting.Append(task);
  Waiter *worker = nullptr;
  if (!file->scheduled) {
    file->scheduled = true;
    bool found = workers->looking && workers->files.Empty();
    AddFile(file);
    if (!found) worker = CallWorker();
  }
  Unlock();
  WaitQueue::Serve(worker);
}

// After the last task the file may be gone.
static void Cancel(VYR_AsyncIO *file) {
  file->scheduled = false;
  for (VYR_AsyncIOTask *task = file->waiting.TakeAll(), *next; task; task = next) {
    next = task->next;
    Complete(task, VYR_ASYNCIO_CANCELED);
  }
}

void VYR_QuitAsyncIO() {
  Lock();
  workers->stopping = true;
  workers->idle.ServeAllAndRelease();
  Lock();
  while (workers->running) {
    workers->idle.Wait(-1);
    Lock();
  }
  while (VYR_AsyncIO *file = TakeFile()) Cancel(file);
  workers->stopping = false;
  workers->ended = true;
  Unlock();
  WakeAsyncIOCollectors();
}

bool AllAsyncIOEnded() { return workers->ended && VYR_IsQuitting(); }
