// How a thread runs on the system. Inside the thread modules only.
#pragma once
#include <atomic>

#include "thread_p.h"

struct VYR_Thread {
  std::atomic<uintptr_t> id = 0;  // the task that runs it; 0 until it starts
  int32_t work = -1;              // the pool's number for it
  int status = -1;                // what its function returned
  VYR_AtomicInt state = {VYR_THREAD_ALIVE};
  char *name = nullptr;
  uint32_t stack_size = 0;  // 0: the usual one
  VYR_ThreadFunction function = nullptr;
  void *userdata = nullptr;
};

void VYR_RunThread(VYR_Thread *thread);

bool VYR_SYS_CreateThread(VYR_Thread *thread);  // false with an error
void VYR_SYS_WaitThread(VYR_Thread *thread);    // until its work has ended
