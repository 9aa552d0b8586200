// Callbacks that other threads want to run on the main thread. They run when it pumps. Any thread.
#include <vyr3/error.h>
#include <vyr3/init.h>
#include <vyr3/memory.h>
#include <vyr3/mutex.h>

#include <atomic>
#include <utility>

#include "base/owner.h"
#include "base/semaphore.h"
#include "core/init_p.h"
#include "frame/opener.h"
#include "pump_p.h"
#include "queue_p.h"
#include "system/lock_p.h"

enum CallbackState { kPending, kComplete, kCanceled };

struct VYR_MainThreadCallbackEntry {
  VYR_MainThreadCallback callback;
  void *userdata;
  std::atomic<CallbackState> state;
  VYR_Semaphore *done;  // when somebody waits, who then frees the entry
  VYR_MainThreadCallbackEntry *next;
};

// A callback that runs, on the stack of the main thread. It may pump, and so run others.
struct RunningCallback {
  VYR_MainThreadCallbackEntry *entry;  // null when it has been canceled
  RunningCallback *outer;
};

struct MainThreadState {
  Semaphore lock;  // guards all that follow
  bool running = false;
  std::atomic<bool> ended = false;  // by the library's end: what callbacks use goes, while threads still ask for them
  std::atomic<int> count = 0;       // may be read without the lock
  VYR_MainThreadCallbackEntry *first = nullptr, *last = nullptr;
  RunningCallback *innermost = nullptr;
};
static PerOpener<MainThreadState> callbacks;

static void Destroy(VYR_MainThreadCallbackEntry *entry) {
  VYR_DestroySemaphore(entry->done);
  VYR_FreeMemory(entry);
}

static void Finish(VYR_MainThreadCallbackEntry *entry, CallbackState state) {
  if (!entry) return;
  if (!entry->done) return Destroy(entry);
  entry->state = state;
  VYR_SignalSemaphore(entry->done);
}

static VYR_MainThreadCallbackEntry *TakeFirst() {
  SemaphoreLock lock(&callbacks->lock);
  VYR_MainThreadCallbackEntry *entry = callbacks->first;
  if (!entry) return nullptr;
  callbacks->first = entry->next;
  if (!entry->next) callbacks->last = nullptr;
  --callbacks->count;
  return entry;
}

bool AnyMainThreadCallbackWaits() { return callbacks->count && VYR_IsMainThread(); }

static void Run(VYR_MainThreadCallbackEntry *entry) {
  RunningCallback running = {entry, nullptr};
  {
    SemaphoreLock lock(&callbacks->lock);
    running.outer = callbacks->innermost;
    callbacks->innermost = &running;
  }
  entry->callback(entry->userdata);
  {
    SemaphoreLock lock(&callbacks->lock);
    callbacks->innermost = running.outer;
  }
  Finish(running.entry, kComplete);
}

// One at a time, since a callback may pump, or end the library. Those that come meanwhile wait for the next pump.
void RunMainThreadCallbacks() {
  if (!callbacks->count || !VYR_IsMainThread()) return;
  for (int left = callbacks->count; left > 0; --left) {
    VYR_MainThreadCallbackEntry *entry = TakeFirst();
    if (!entry) return;
    Run(entry);
  }
}

void StartMainThreadCallbacks() {
  SemaphoreLock lock(&callbacks->lock);
  callbacks->running = true;
}

void StopMainThreadCallbacks() {
  {
    SemaphoreLock lock(&callbacks->lock);
    callbacks->running = false;
    callbacks->ended = VYR_IsQuitting();
    // The end waits for all threads, also for one that waits for a callback that brought it about.
    for (RunningCallback *running = callbacks->innermost; running && VYR_IsQuitting(); running = running->outer)
      Finish(std::exchange(running->entry, nullptr), kCanceled);
  }
  while (VYR_MainThreadCallbackEntry *entry = TakeFirst()) Finish(entry, kCanceled);
}

// False when nobody will come to run it.
static bool Append(VYR_MainThreadCallbackEntry *entry) {
  SemaphoreLock lock(&callbacks->lock);
  if (!callbacks->running) return false;
  (callbacks->last ? callbacks->last->next : callbacks->first) = entry;
  callbacks->last = entry;
  ++callbacks->count;
  return true;
}

static bool WaitFor(VYR_MainThreadCallbackEntry *entry) {
  VYR_WaitSemaphore(entry->done);
  CallbackState state = entry->state;
  Destroy(entry);
  return state == kComplete || VYR_SetError("Callback canceled");
}

bool VYR_RunOnMainThread(VYR_MainThreadCallback callback, void *userdata, bool wait_complete) {
  if (VYR_IsMainThread()) {
    callback(userdata);
    return true;
  }
  auto *entry = AllocateRecord<VYR_MainThreadCallbackEntry>();
  if (!entry) return false;
  entry->callback = callback;
  entry->userdata = userdata;
  if (wait_complete && !(entry->done = VYR_CreateSemaphore(0))) return Destroy(entry), false;
  if (!Append(entry)) {
    Destroy(entry);
    if (callbacks->ended && VYR_IsQuitting()) return VYR_SetError("Callback canceled");
    callback(userdata);
    return true;
  }
  WakeEventWaiters();
  return !wait_complete || WaitFor(entry);
}
