// Semaphores that are set up when what they are in is constructed. What only gets cleared memory has a SignalSemaphore,
// and calls InitSemaphore itself.
#pragma once
#include <proto/exec.h>

struct Semaphore : SignalSemaphore {
  Semaphore() { InitSemaphore(this); }
};
