// Threads: their records, and how they end. Any thread.
#include <vyr3/memory.h>
#include <vyr3/properties.h>
#include <vyr3/string.h>

#include <atomic>
#include <new>

#include "base/errors.h"
#include "core/init_p.h"
#include "core/objects.h"
#include "thread_p.h"
#include "worker_p.h"

// The states that applications see, and one between two of them.
static constexpr int kDetaching = -1;

static void FreeThread(VYR_Thread *thread) {
  VYR_FreeMemory(thread->name);
  thread->~VYR_Thread();
  VYR_FreeMemory(thread);
}

static bool Change(VYR_Thread *thread, int from, int to) {
  return VYR_CompareAndSwapAtomicInt(&thread->state, from, to);
}

void VYR_RunThread(VYR_Thread *thread) {
  thread->id.store(uintptr_t(VYR_GetCurrentThreadID()), std::memory_order_relaxed);
  VYR_CleanupTLS();  // of what the task's former thread still stored in its last destructors
  thread->status = thread->function(thread->userdata);
  VYR_CleanupTLS();
  // Who waits for the thread frees it, or who is detaching it; a detached one frees itself.
  bool others_free_it =
      Change(thread, VYR_THREAD_ALIVE, VYR_THREAD_COMPLETE) || Change(thread, kDetaching, VYR_THREAD_COMPLETE);
  if (!others_free_it) FreeThread(thread);
}

VYR_Thread *VYR_CreateThreadWithStackSize(VYR_ThreadFunction function, const char *name, size_t stack_size,
                                          void *userdata) {
  if (!function) return VYR_SetError("Thread entry function is NULL"), nullptr;
  VYR_InitMainThread();
  void *memory = VYR_AllocateMemory(sizeof(VYR_Thread));
  if (!memory) return nullptr;
  auto *thread = new (memory) VYR_Thread;
  thread->function = function;
  thread->userdata = userdata;
  thread->stack_size = uint32_t(stack_size);
  thread->state.value = VYR_THREAD_ALIVE;
  bool named = !name || (thread->name = VYR_DuplicateString(name));
  if (named && VYR_SetObjectValid(thread, VYR_OBJECT_THREAD, true)) {
    if (VYR_SYS_CreateThread(thread)) return thread;
    VYR_SetObjectValid(thread, VYR_OBJECT_THREAD, false);
  }
  FreeThread(thread);
  return nullptr;
}

static bool NeedsNoRuntime(VYR_FunctionPointer begin, VYR_FunctionPointer end) {
  return (!begin && !end) || VYR_SetError("_beginthreadex/_endthreadex not supported on this platform");
}

VYR_Thread *VYR_CreateThreadRuntime(VYR_ThreadFunction function, const char *name, void *userdata,
                                    VYR_FunctionPointer begin, VYR_FunctionPointer end) {
  return NeedsNoRuntime(begin, end) ? VYR_CreateThreadWithStackSize(function, name, 0, userdata) : nullptr;
}

VYR_Thread *VYR_CreateThreadWithPropertiesRuntime(VYR_PropertiesID properties, VYR_FunctionPointer begin,
                                                  VYR_FunctionPointer end) {
  if (!NeedsNoRuntime(begin, end)) return nullptr;
  void *function = VYR_GetPointerProperty(properties, VYR_PROP_THREAD_CREATE_ENTRY_FUNCTION, nullptr);
  return VYR_CreateThreadWithStackSize(reinterpret_cast<VYR_ThreadFunction>(function),
                                       VYR_GetStringProperty(properties, VYR_PROP_THREAD_CREATE_NAME, nullptr),
                                       uint32_t(VYR_GetNumberProperty(properties, VYR_PROP_THREAD_CREATE_STACKSIZE, 0)),
                                       VYR_GetPointerProperty(properties, VYR_PROP_THREAD_CREATE_USERDATA, nullptr));
}

void VYR_WaitThread(VYR_Thread *thread, int *status) {
  bool valid = AcceptsObject(thread, VYR_OBJECT_THREAD);
  if (valid) VYR_SYS_WaitThread(thread);
  if (status) *status = valid ? thread->status : -1;
  if (!valid) return;
  VYR_SetObjectValid(thread, VYR_OBJECT_THREAD, false);
  FreeThread(thread);
}

void VYR_DetachThread(VYR_Thread *thread) {
  if (!AcceptsObject(thread, VYR_OBJECT_THREAD)) return;
  if (Change(thread, VYR_THREAD_ALIVE, kDetaching)) {
    VYR_SetObjectValid(thread, VYR_OBJECT_THREAD, false);
    if (!Change(thread, kDetaching, VYR_THREAD_DETACHED)) FreeThread(thread);  // it ended meanwhile
  } else if (VYR_GetAtomicInt(&thread->state) == VYR_THREAD_COMPLETE) {
    VYR_WaitThread(thread, nullptr);
  }
}

VYR_ThreadID VYR_GetThreadID(VYR_Thread *thread) {
  if (!thread) return VYR_GetCurrentThreadID();
  return AcceptsObject(thread, VYR_OBJECT_THREAD) ? thread->id.load(std::memory_order_relaxed) : 0;
}

const char *VYR_GetThreadName(VYR_Thread *thread) {
  return AcceptsObject(thread, VYR_OBJECT_THREAD) ? VYR_GetPersistentString(thread->name) : nullptr;
}

VYR_ThreadState VYR_GetThreadState(VYR_Thread *thread) {
  if (!AcceptsObject(thread, VYR_OBJECT_THREAD)) return VYR_THREAD_UNKNOWN;
  int state = VYR_GetAtomicInt(&thread->state);
  return state == kDetaching ? VYR_THREAD_DETACHED : VYR_ThreadState(state);
}
