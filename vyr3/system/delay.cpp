// Sleeping, through requests to timer.device. Any thread.
#include <algorithm>

#include "base/pause.h"
#include "core/debug_trace.h"
#include "system/resources_p.h"
#include "timer_p.h"
#include "wait_queue_p.h"

// Sleeps by sending timer.device a request and waiting for it with DoIO. VYR_Delay and VYR_DelayNS
// pass straight to VYR_SYS_DelayNS, while VYR_DelayPrecise calls it repeatedly and checks the
// clock in between.
static constexpr uint64_t kMillisecond = 1'000'000;

bool VYR_SYS_PrepareTimeRequest(TimeRequest *request, MsgPort *port, uint64_t microseconds) {
  const TimeRequest &opened = resources->timer;
  if (!opened.device || !opened.unit) return false;
  request->device = opened.device;
  request->unit = opened.unit;
  request->reply_port = port;
  request->command = TR_ADDREQUEST;
  // Nanoseconds in 64 bits can hold over 18 billion seconds, more than this field takes, so longer
  // waits are cut to its maximum.
  request->seconds = uint32_t(std::min<uint64_t>(microseconds / 1'000'000, UINT32_MAX));
  request->microseconds = microseconds % 1'000'000;
  return true;
}

void VYR_SYS_DelayNS(uint64_t nanoseconds) {
  if (!nanoseconds) return;
  TimeRequest request;
  MsgPort port;
  // Rounds up, so that 1500 ns ask for 2 microseconds and 1 ns doesn't become 0.
  if (!VYR_SYS_PrepareTimeRequest(&request, &port, nanoseconds / 1000 + (nanoseconds % 1000 != 0))) {
    if (DebugTraceEnabled()) VYR_SYS_DebugTrace(__func__, "%s", "");
    return;
  }
  VYR_SYS_InitStackPort(&port);
  DoIO(&request);
  VYR_SYS_FreeStackPort(&port);
}

void VYR_Delay(uint32_t milliseconds) { VYR_SYS_DelayNS(milliseconds * kMillisecond); }
void VYR_DelayNS(uint64_t nanoseconds) { VYR_SYS_DelayNS(nanoseconds); }

// Sleeps in short steps, learns from them how late this machine wakes up, and spins for that long at the end.
void VYR_DelayPrecise(uint64_t nanoseconds) {
  uint64_t now = VYR_GetTicksNS(), longest = kMillisecond;
  const uint64_t target = now + nanoseconds < now ? UINT64_MAX : now + nanoseconds;
  while (now < target && target - now > longest) {
    VYR_SYS_DelayNS(kMillisecond);
    uint64_t then = now;
    now = VYR_GetTicksNS();
    longest = std::max(longest, now - then);
  }
  // If the slowest step took 1.3 ms, lateness is 0.3 ms; with 1.2 ms left, the next sleep asks for
  // 0.9 ms.
  uint64_t lateness = longest - kMillisecond;
  if (now < target && target - now > lateness) {
    VYR_SYS_DelayNS(target - now - lateness);
    now = VYR_GetTicksNS();
  }
  // With a lateness above a millisecond, more than that can still be left. It is slept off in
  // steps, so the spin below covers a millisecond at most.
  while (now < target && target - now > kMillisecond) {
    VYR_SYS_DelayNS(kMillisecond);
    now = VYR_GetTicksNS();
  }
  while (now < target) {
    PauseProcessor();
    now = VYR_GetTicksNS();
  }
}
