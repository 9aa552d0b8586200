// Asynchronous files as applications see them: which task may start, and what becomes of its outcome. Any thread.
#include <vyr3/asyncio.h>

#include <cstring>
#include <new>

#include "asyncio_p.h"
#include "base/errors.h"
#include "base/owner.h"
#include "base/pause.h"
#include "base/semaphore.h"
#include "frame/opener.h"
#include "lock_p.h"

struct AllQueues {
  Semaphore lock;
  VYR_AsyncIOQueue *first = nullptr;
};
static PerOpener<AllQueues> queues;

static VYR_AsyncIO *OpenFile(const char *file, const char *mode) {
  void *memory = VYR_AllocateMemory(sizeof(VYR_AsyncIO));
  if (!memory) return nullptr;
  auto *opened = new (memory) VYR_AsyncIO;
  opened->stream = morphos_file_open(file, mode);
  if (opened->stream) return opened;
  DestroyAsyncIO(opened);
  return nullptr;
}

void DestroyAsyncIO(VYR_AsyncIO *file) {
  if (!file) return;
  VYR_CloseIO(file->stream);
  VYR_FreeMemory(file);
}

VYR_AsyncIO *VYR_AsyncIOFromFile(const char *file, const char *mode) {
  static constexpr const char *kModes[][2] = {{"r", "rb"}, {"w", "wb"}, {"r+", "r+b"}, {"w+", "w+b"}};
  if (!file) return InvalidParameter("file"), nullptr;
  if (!mode) return InvalidParameter("mode"), nullptr;
  for (auto &[known, stream_mode] : kModes)
    if (!strcmp(mode, known)) return OpenFile(file, stream_mode);
  VYR_SetError("Unsupported file mode");
  return nullptr;
}

int64_t VYR_GetAsyncIOSize(VYR_AsyncIO *asyncio) {
  if (!asyncio) return InvalidParameter("asyncio"), -1;
  SemaphoreLock lock(&asyncio->stream_lock);
  return asyncio->stream ? VYR_GetIOSize(asyncio->stream) : (VYR_SetError("VYR_AsyncIO is closed"), -1);
}

static VYR_AsyncIOTask *MakeTask(VYR_AsyncIOQueue *queue, const VYR_AsyncIOOutcome &outcome) {
  auto *task = AllocateRecord<VYR_AsyncIOTask>();
  if (task) task->queue = queue, task->outcome = outcome;
  return task;
}

static void Start(VYR_AsyncIOTask *task) {
  VYR_AddAtomicInt(&task->queue->pending, 1);
  StartAsyncIOTask(task);
}

static bool StartTransfer(VYR_AsyncIOQueue *queue, const VYR_AsyncIOOutcome &outcome) {
  if (!outcome.asyncio) return InvalidParameter("asyncio");
  if (!outcome.buffer) return InvalidParameter("ptr");
  if (!queue) return InvalidParameter("queue");
  OwnedMemory<VYR_AsyncIOTask> task(MakeTask(queue, outcome));
  if (!task) return false;
  {
    SemaphoreLock lock(&outcome.asyncio->lock);
    if (outcome.asyncio->closing) return VYR_SetError("VYR_AsyncIO is closing, can't start new tasks");
    ++outcome.asyncio->outstanding;
  }
  Start(task.Take());
  return true;
}

bool VYR_ReadAsyncIO(VYR_AsyncIO *asyncio, void *ptr, uint64_t offset, uint64_t size, VYR_AsyncIOQueue *queue,
                     void *userdata) {
  return StartTransfer(queue, {asyncio, VYR_ASYNCIO_TASK_READ, {}, ptr, offset, size, 0, userdata});
}

bool VYR_WriteAsyncIO(VYR_AsyncIO *asyncio, void *ptr, uint64_t offset, uint64_t size, VYR_AsyncIOQueue *queue,
                      void *userdata) {
  return StartTransfer(queue, {asyncio, VYR_ASYNCIO_TASK_WRITE, {}, ptr, offset, size, 0, userdata});
}

bool VYR_CloseAsyncIO(VYR_AsyncIO *asyncio, bool flush, VYR_AsyncIOQueue *queue, void *userdata) {
  if (!asyncio) return InvalidParameter("asyncio");
  if (!queue) return InvalidParameter("queue");
  VYR_AsyncIOTask *task;
  {
    SemaphoreLock lock(&asyncio->lock);
    if (asyncio->closing) return VYR_SetError("Already closing");
    task = MakeTask(queue, {asyncio, VYR_ASYNCIO_TASK_CLOSE, {}, nullptr, 0, 0, 0, userdata});
    if (!task) return false;
    task->flush = flush;
    asyncio->closing = task;
    if (asyncio->outstanding) {  // whoever collects the last outcome starts it
      VYR_AddAtomicInt(&queue->users, 1);
      return true;
    }
  }
  Start(task);
  return true;
}

bool VYR_LoadFileAsync(const char *file, VYR_AsyncIOQueue *queue, void *userdata) {
  constexpr int64_t too_large = 0xFFFFFFFE;  // a 32-bit system couldn't hold that and the NUL
  if (!file) return InvalidParameter("file");
  if (!queue) return InvalidParameter("queue");
  Owner<VYR_AsyncIO, DestroyAsyncIO> opened(OpenFile(file, "rb"));
  if (!opened) return false;
  int64_t size = VYR_GetIOSize(opened->stream);
  if (size < 0) return false;
  if (size >= too_large) return VYR_SetError("File is too large to be loaded");
  OwnedMemory<char> buffer(static_cast<char *>(VYR_AllocateMemory(size_t(size) + 1)));
  if (!buffer) return false;
  auto *task = MakeTask(queue, {opened.Get(), VYR_ASYNCIO_TASK_READ, {}, buffer.Get(), 0, uint64_t(size), 0, userdata});
  if (!task) return false;
  task->one_shot = true;
  opened.Take();
  buffer.Take();
  Start(task);
  return true;
}

VYR_AsyncIOQueue *VYR_CreateAsyncIOQueue() {
  void *memory = VYR_AllocateMemory(sizeof(VYR_AsyncIOQueue));
  if (!memory) return nullptr;
  auto *queue = new (memory) VYR_AsyncIOQueue;
  SemaphoreLock lock(&queues->lock);
  queue->next = queues->first;
  return queues->first = queue;
}

static void FreeQueue(VYR_AsyncIOQueue *queue) {
  {
    SemaphoreLock lock(&queues->lock);
    VYR_AsyncIOQueue **link = &queues->first;
    while (*link != queue) link = &(*link)->next;
    *link = queue->next;
  }
  VYR_FreeMemory(queue);
}

void WakeAsyncIOCollectors() {
  SemaphoreLock lock(&queues->lock);
  for (VYR_AsyncIOQueue *queue = queues->first; queue; queue = queue->next) VYR_SignalAsyncIOQueue(queue);
}

static void LetGo(VYR_AsyncIOQueue *queue);

// A collected task ends here. It may let the file go, or its close begin.
static void Finish(VYR_AsyncIOTask *task) {
  VYR_AsyncIOTask *close = nullptr;
  if (VYR_AsyncIO *file = task->outcome.asyncio) {
    ObtainSemaphore(&file->lock);
    bool was_close = task == file->closing;
    if (!was_close && !--file->outstanding) close = file->closing;
    ReleaseSemaphore(&file->lock);
    if (was_close) DestroyAsyncIO(file);
  }
  if (close) {
    VYR_AsyncIOQueue *queue = close->queue;
    Start(close);
    LetGo(queue);
  }
  VYR_FreeMemory(task);
}

static VYR_AsyncIOTask *TakeCompleted(VYR_AsyncIOQueue *queue) {
  if (!queue->has_completed) return nullptr;
  SemaphoreLock lock(&queue->ready.guard);
  VYR_AsyncIOTask *task = queue->completed.Take();
  queue->has_completed = !queue->completed.Empty();
  if (task) VYR_AddAtomicInt(&queue->pending, -1);  // with the lock: its end may wait for the last one
  return task;
}

static VYR_AsyncIOTask *WaitForCompleted(VYR_AsyncIOQueue *queue, int64_t timeout, bool at_end = false) {
  // An outcome often comes sooner than this thread could fall asleep and wake up again.
  for (int tries = 0; tries < 100 && !queue->has_completed; ++tries) PauseProcessor();
  if (VYR_AsyncIOTask *task = TakeCompleted(queue)) return task;
  ObtainSemaphore(&queue->ready.guard);
  if (queue->has_completed || queue->ending != at_end || (!at_end && AllAsyncIOEnded()))
    ReleaseSemaphore(&queue->ready.guard);
  else
    queue->ready.Wait(timeout);
  return TakeCompleted(queue);
}

static bool Report(VYR_AsyncIOTask *task, VYR_AsyncIOOutcome *outcome) {
  if (!task) return false;
  *outcome = task->outcome;
  Finish(task);
  return true;
}

bool VYR_GetAsyncIOResult(VYR_AsyncIOQueue *queue, VYR_AsyncIOOutcome *outcome) {
  return queue && outcome && Report(TakeCompleted(queue), outcome);
}

bool VYR_WaitAsyncIOResult(VYR_AsyncIOQueue *queue, VYR_AsyncIOOutcome *outcome, int32_t timeout) {
  if (!queue || !outcome) return false;
  VYR_AddAtomicInt(&queue->users, 1);
  const bool came = Report(WaitForCompleted(queue, timeout < 0 ? -1 : timeout * int64_t{1'000'000}), outcome);
  LetGo(queue);
  return came;
}

void VYR_SignalAsyncIOQueue(VYR_AsyncIOQueue *queue) {
  if (!queue) return;
  ObtainSemaphore(&queue->ready.guard);
  queue->ready.ServeAllAndRelease();
}

// Waits for all tasks that were started, and drops their outcomes.
static void Drain(VYR_AsyncIOQueue *queue) {
  while (VYR_GetAtomicInt(&queue->pending)) {
    VYR_AsyncIOTask *task = WaitForCompleted(queue, -1, true);
    if (!task) continue;
    if (task->one_shot) VYR_FreeMemory(task->outcome.buffer);
    Finish(task);
  }
}

static void LetGo(VYR_AsyncIOQueue *queue) {
  if (VYR_AddAtomicInt(&queue->users, -1) > 1) return;
  Drain(queue);
  FreeQueue(queue);
}

void VYR_DestroyAsyncIOQueue(VYR_AsyncIOQueue *queue) {
  if (!queue) return;
  ObtainSemaphore(&queue->ready.guard);
  queue->ending = true;
  queue->ready.ServeAllAndRelease();
  Drain(queue);
  LetGo(queue);
}
