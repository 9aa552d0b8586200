/* Files that are read and written while the application goes on. Start tasks, and collect their outcomes from a queue.
   Any thread. */
#ifndef VYR_ASYNCIO_H
#define VYR_ASYNCIO_H
#include <stdbool.h>
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_AsyncIO VYR_AsyncIO;
typedef struct VYR_AsyncIOQueue VYR_AsyncIOQueue;

typedef enum VYR_AsyncIOTaskType {
  VYR_ASYNCIO_TASK_READ,
  VYR_ASYNCIO_TASK_WRITE,
  VYR_ASYNCIO_TASK_CLOSE
} VYR_AsyncIOTaskType;

typedef enum VYR_AsyncIOResult {
  VYR_ASYNCIO_COMPLETE,
  VYR_ASYNCIO_FAILURE,
  VYR_ASYNCIO_CANCELED /* the library ended before the task began */
} VYR_AsyncIOResult;

typedef struct VYR_AsyncIOOutcome {
  VYR_AsyncIO *asyncio; /* NULL from VYR_LoadFileAsync; gone after a close */
  VYR_AsyncIOTaskType type;
  VYR_AsyncIOResult result;
  void *buffer;
  uint64_t offset;
  uint64_t bytes_requested;
  uint64_t bytes_transferred; /* fewer at the end of the file, and after a failure */
  void *userdata;
} VYR_AsyncIOOutcome;

/* Opens a file: mode "r" reads, "w" writes a new one, "r+" and "w+" do both. NULL with an error. End it with
   VYR_CloseAsyncIO. */
VYR_AsyncIO *VYR_AsyncIOFromFile(const char *file, const char *mode);

/* The size in bytes, or -1 with an error. */
int64_t VYR_GetAsyncIOSize(VYR_AsyncIO *asyncio);

/* Each starts a task, whose outcome will come to the queue; false with an error when it can't. The buffer belongs to
   the task until then. A file's tasks run one after the other, as they were started, and so their outcomes come. A
   write may begin at the end of the file, not beyond it. */
bool VYR_ReadAsyncIO(VYR_AsyncIO *asyncio, void *ptr, uint64_t offset, uint64_t size, VYR_AsyncIOQueue *queue,
                     void *userdata);
bool VYR_WriteAsyncIO(VYR_AsyncIO *asyncio, void *ptr, uint64_t offset, uint64_t size, VYR_AsyncIOQueue *queue,
                      void *userdata);

/* Closes the file when the outcomes of all its other tasks have been collected. With flush the outcome tells whether
   all that was written reached the disk; writes that failed have their own outcomes. */
bool VYR_CloseAsyncIO(VYR_AsyncIO *asyncio, bool flush, VYR_AsyncIOQueue *queue, void *userdata);

/* Reads a whole file. Its one outcome has a buffer with a NUL behind the data; free it with VYR_FreeMemory. */
bool VYR_LoadFileAsync(const char *file, VYR_AsyncIOQueue *queue, void *userdata);

/* NULL with an error. */
VYR_AsyncIOQueue *VYR_CreateAsyncIOQueue(void);

/* Waits until all its tasks have ended, and drops their outcomes; NULL is ignored. Who waits for one of them gets none.
   A close that still waits for the outcomes in another queue comes after them, and nobody is told. */
void VYR_DestroyAsyncIOQueue(VYR_AsyncIOQueue *queue);

/* The next outcome; false when there is none yet. */
bool VYR_GetAsyncIOResult(VYR_AsyncIOQueue *queue, VYR_AsyncIOOutcome *outcome);

/* The same, but waits at most timeout milliseconds (below 0: without limit), until the queue is signalled, or until the
   library ends. */
bool VYR_WaitAsyncIOResult(VYR_AsyncIOQueue *queue, VYR_AsyncIOOutcome *outcome, int32_t timeout);
void VYR_SignalAsyncIOQueue(VYR_AsyncIOQueue *queue);

#ifdef __cplusplus
}
#endif
#endif
