// Inside vyr3 only.
#pragma once
#include <vyr3/timer.h>

// Declares tick set-up, the shutdown of ticks and timers, and a delay.
void VYR_EnsureTicksInitialized();
void VYR_QuitTicks();
void VYR_QuitTimers();
void VYR_SYS_DelayNS(uint64_t nanoseconds);
