// The system resources of one opener of vyr3. Inside vyr3 only.
#pragma once
#include <proto/exec.h>

// The opener's timer.device request; device and unit are null when it could not be opened.
extern void VYR_OpenTimerDevice();
extern void VYR_CloseTimerDevice();

// The opener's thread pool, opened when first needed. Null when threadpool.library is missing.
void *VYR_OpenThreadPool();
void VYR_CloseThreadPool();
