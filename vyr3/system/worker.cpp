// Threads on the opener's thread pool. Its tasks are used again, so each thread leaves them as it found them.
#include "worker_p.h"

#include <proto/dos.h>
#include <proto/exec.h>
#include <proto/threadpool.h>
#include <vyr3/memory.h>
#include <vyr3/string.h>

#include "base/errors.h"
#include "base/owner.h"
#include "system/resources_p.h"

// Runs a library thread as a work item in the opener's pool. VYR_SYS_CreateThread gathers the
// creator's priority and directories and the thread's name into a start record and queues it.
// VYR_SYS_ThreadEntry then puts these on the pool's task, runs VYR_RunThread, on a separate stack
// if need be, and gives the task its former settings back. VYR_SYS_WaitThread waits by the number
// that queueing returned.
static constexpr uint32_t kUsualStack = 1 << 20;
static constexpr uint32_t kWorkerStack = 1 << 15;  // what the pool's tasks have

// What a new thread takes over from its creator. The thread frees it.
struct VYR_ThreadStartInfo {
  VYR_Thread *thread;
  FileLock *current_directory, *program_directory;  // copies, or null
  int priority;
  char name[64];
};

static void FreeStartInfo(VYR_ThreadStartInfo *start) {
  UnLock(start->program_directory);
  UnLock(start->current_directory);
  VYR_FreeMemory(start);
}

static uintptr_t RunOnNewStack(uintptr_t thread, uintptr_t, uintptr_t, uintptr_t, uintptr_t, uintptr_t, uintptr_t,
                               uintptr_t) {
  VYR_RunThread(reinterpret_cast<VYR_Thread *>(thread));
  return 0;
}

// Up to 32768 bytes the pool task's own stack is used, and it also serves when a larger one can't
// be allocated.
static void RunOnOwnStack(VYR_Thread *thread) {
  uint32_t size = thread->stack_size ? thread->stack_size : kUsualStack;
  // Rounds up to a multiple of 16: 40001 becomes 40016.
  size_t rounded = (size_t{size} + 15) & ~size_t{15};  // 0 for more than there can be
  char *stack = size > kWorkerStack && rounded ? static_cast<char *>(AllocVecAligned(rounded, MEMF_ANY, 16)) : nullptr;
  if (!stack) return VYR_RunThread(thread);
  // The stack grows downwards, so the pointer starts at the upper end.
  StackSwap swap = {stack, stack + rounded, stack + rounded};
  StackArguments arguments = {{reinterpret_cast<uintptr_t>(thread)}};
  NewPPCStackSwap(&swap, RunOnNewStack, &arguments);
  FreeVec(stack);
}

static void VYR_SYS_ThreadEntry(void *argument) {
  auto *start = static_cast<VYR_ThreadStartInfo *>(argument);
  Task *task = FindTask(nullptr);
  const char *name = task->name;
  int priority = task->priority;
  if (*start->name) task->name = start->name;
  if (start->priority != priority) SetTaskPri(task, start->priority);
  FileLock *current = nullptr, *program = nullptr;
  if (start->current_directory) current = CurrentDir(start->current_directory);
  if (start->program_directory) program = SetProgramDir(start->program_directory);

  RunOnOwnStack(start->thread);

  if (start->program_directory) SetProgramDir(program);
  if (start->current_directory) CurrentDir(current);
  // Without a comparison, since the thread may have changed its priority while it ran.
  SetTaskPri(task, priority);
  task->name = name;
  // Last, because the task's name pointed into this record and its directories were the locks that
  // are now released.
  FreeStartInfo(start);
}

bool VYR_SYS_CreateThread(VYR_Thread *thread) {
  ThreadPool *pool = VYR_OpenThreadPool();
  if (!pool) return VYR_SetError("threadpool.library is not available");
  auto *start = AllocateRecord<VYR_ThreadStartInfo>();
  if (!start) return false;
  start->thread = thread;
  if (thread->name) VYR_CopyStringBounded(start->name, thread->name, sizeof start->name);
  Task *task = FindTask(nullptr);
  start->priority = task->priority;
  if (task->type == NT_PROCESS) {
    // Copies, so that the creator may change directory or end before the thread runs.
    start->current_directory = DupLock(static_cast<FileLock *>(task->current_directory));
    start->program_directory = DupLock(GetProgramDir());
  }
  // Once this succeeds the thread owns the record and may already have freed it. After a failure
  // nobody else will.
  thread->work = QueueWorkItem(pool, VYR_SYS_ThreadEntry, start);
  if (thread->work != -1) return true;
  FreeStartInfo(start);
  return VYR_SetError("Not enough resources to create thread");
}

void VYR_SYS_WaitThread(VYR_Thread *thread) { WaitWorkItem(VYR_OpenThreadPool(), thread->work); }

// The task's address. Pool tasks are used again, so a later thread can have the same id.
VYR_ThreadID VYR_GetCurrentThreadID() { return reinterpret_cast<uintptr_t>(FindTask(nullptr)); }

bool VYR_SetCurrentThreadPriority(VYR_ThreadPriority priority) {
  static constexpr int8_t kPriorities[] = {-1, 0, 5, 10};
  // The cast makes negative values large, so one comparison catches both ends; such values get 0.
  SetTaskPri(FindTask(nullptr), uint32_t(priority) < 4 ? kPriorities[priority] : 0);
  return true;
}
