// The timer request and the thread pool of one opener. Any of its threads may open the pool; its main
// thread closes it.
#include "resources_p.h"

#include <vyr3/frame.h>

#include "lock_p.h"

PerOpener<OpenerResources> resources;

static void ForgetTimer() {
  DeleteMsgPort(resources->timer.reply_port);
  resources->timer.reply_port = nullptr;
  resources->timer.device = nullptr;
}

void VYR_OpenTimerDevice() {
  if (resources->timer.device) return;
  resources->timer.reply_port = CreateMsgPort();
  if (!resources->timer.reply_port || OpenDevice("timer.device", 0, &resources->timer, 0)) ForgetTimer();
}

void VYR_CloseTimerDevice() {
  VYR_CloseThreadPool();
  if (!resources->timer.device) return;
  CloseDevice(&resources->timer);
  ForgetTimer();
}

// A thread of the pool works for this opener as long as it lives.
static void JoinOpener(void *opener) { current_opener = static_cast<Opener *>(opener); }

static ThreadPool *MakePool() {
  resources->pool_library = OpenLibrary("threadpool.library", 53);
  if (!resources->pool_library) return nullptr;
  ThreadPool *pool = CreateThreadPool(0x8000, "VYR3", JoinOpener, current_opener);
  if (pool) return pool;
  CloseLibrary(resources->pool_library);
  resources->pool_library = nullptr;
  return nullptr;
}

ThreadPool *VYR_OpenThreadPool() {
  SemaphoreLock lock(&resources->pool_lock);
  if (!resources->pool) resources->pool = MakePool();
  return resources->pool;
}

void VYR_CloseThreadPool() {
  ObtainSemaphore(&resources->pool_lock);
  ThreadPool *pool = resources->pool;
  ReleaseSemaphore(&resources->pool_lock);
  if (!pool) return;
  DeleteThreadPool(pool);  // its threads may start others meanwhile
  SemaphoreLock lock(&resources->pool_lock);
  resources->pool = nullptr;
  CloseLibrary(resources->pool_library);
  resources->pool_library = nullptr;
}

void VYR_LibSetGLLinkage(void **context, void **tinygl, VYR_ContextSetup setup) {
  if (!resources->gl.tinygl) resources->gl = {context, tinygl, setup};
}

void VYR_LibSetExitHook(VYR_ExitHook hook) { resources->exit_hook = hook; }

void VYR_LibExit(int status) {
  if (resources->exit_hook) resources->exit_hook(status);
  for (;;) Wait(0);
}
