// Inside vyr3 only.
#pragma once
#include <proto/timer.h>
#include <vyr3/timer.h>

void VYR_EnsureTicksInitialized();
void VYR_QuitTicks();
void VYR_QuitTimers();
void VYR_SYS_DelayNS(uint64_t nanoseconds);

// Makes a request that comes back to the port after a time. False when timer.device is not open.
bool VYR_SYS_PrepareTimeRequest(TimeRequest *request, MsgPort *port, uint64_t microseconds);
