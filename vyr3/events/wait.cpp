// Waiting for events, and waking those who wait. Any thread. Nobody polls while there is nothing to look after.
//
// Who waits first says so, then looks for news once more, then sleeps. Who brings news first lays it down, then looks
// whether somebody waits. So no wake-up is lost.
#include <vyr3/init.h>
#include <vyr3/thread.h>
#include <vyr3/timer.h>

#include <algorithm>
#include <atomic>
#include <utility>

#include "base/semaphore.h"
#include "event_sources_p.h"
#include "events_p.h"
#include "frame/opener.h"
#include "system/lock_p.h"
#include "pump_p.h"
#include "queue_p.h"
#include "system/timer_p.h"
#include "system/wait_queue_p.h"
#include "video/video_p.h"

// A thread that sleeps, on its own stack.
struct Sleeper {
  VYR_VideoDevice *device;  // whose driver does the waiting, or null
  Task *task;
  uint32_t signal;
  bool woken;
  Sleeper *next;
};

struct WaitState {
  std::atomic<bool> pump_wanted = false;  // since somebody last went to sleep
  std::atomic<int> sleeping = 0;
  Semaphore lock;  // guards all that follow, and what they point at
  Sleeper *first = nullptr;
};
static PerOpener<WaitState> state;

static void Wake(Sleeper *sleeper) {
  sleeper->woken = true;
  if (!sleeper->device) return Signal(sleeper->task, sleeper->signal);
  void **announced = reinterpret_cast<void **>(&sleeper->device->wakeup_window);
  auto *window = static_cast<VYR_Window *>(VYR_SetAtomicPointer(announced, nullptr));
  sleeper->device->send_wakeup_event(sleeper->device, window);
}

void WakeEventWaiters() {
  if (!state->sleeping) return;
  SemaphoreLock lock(&state->lock);
  for (Sleeper *sleeper = state->first; sleeper; sleeper = sleeper->next) {
    if (!sleeper->woken) Wake(sleeper);
  }
}

void AskForPump() {
  state->pump_wanted = true;
  WakeEventWaiters();
}

// Announces a thread that is about to sleep, while in scope.
class Announcement {
 public:
  explicit Announcement(Sleeper *sleeper) : sleeper_(sleeper) {
    SemaphoreLock lock(&state->lock);
    sleeper->next = state->first;
    state->first = sleeper;
    ++state->sleeping;
  }
  ~Announcement() {
    SemaphoreLock lock(&state->lock);
    Sleeper **link = &state->first;
    while (*link != sleeper_) link = &(*link)->next;
    *link = sleeper_->next;
    --state->sleeping;
  }

 private:
  Sleeper *sleeper_;
};

static bool AnyNews() { return state->pump_wanted.exchange(false) || MayTakeEvent() || AnyMainThreadCallbackWaits(); }

// The driver whose messages reach this thread, if it can wait for them.
static VYR_VideoDevice *FindWaitingDriver() {
  VYR_VideoDevice *device = VYR_IsMainThread() ? VYR_GetVideoDevice() : nullptr;
  return device && device->wait_event_timeout && device->send_wakeup_event ? device : nullptr;
}

static VYR_Window *FirstLivingWindow(VYR_VideoDevice *device) {
  VYR_Window *window = device->windows;
  while (window && window->is_destroying) window = window->next;
  return window;
}

// False when the driver can't wait on this thread.
static bool SleepInDriver(VYR_VideoDevice *device, int64_t timeout) {
  void **announced = reinterpret_cast<void **>(&device->wakeup_window);
  VYR_SetAtomicPointer(announced, FirstLivingWindow(device));
  Sleeper sleeper = {device, nullptr, 0, false, nullptr};
  bool slept = true;
  {
    Announcement announcement(&sleeper);
    if (!AnyNews()) slept = device->wait_event_timeout(device, timeout) >= 0;
  }
  VYR_SetAtomicPointer(announced, nullptr);
  return slept;
}

// Waits for one of the signals, or for the time to run out.
static uint32_t WaitAtMost(uint32_t signals, int64_t timeout, MsgPort *port) {
  if (timeout < 0) return Wait(signals);
  TimeRequest alarm;
  if (!VYR_SYS_PrepareTimeRequest(&alarm, port, std::max<int64_t>(timeout / 1000, 1))) return 0;
  SendIO(&alarm);
  uint32_t got = Wait(signals);
  AbortIO(&alarm);
  WaitIO(&alarm);
  return got;
}

static void SleepHere(int64_t timeout) {
  MsgPort port;
  VYR_SYS_InitStackPort(&port);
  Sleeper sleeper = {nullptr, port.task, 1u << port.signal, false, nullptr};
  {
    Announcement announcement(&sleeper);
    uint32_t signals = sleeper.signal | JoystickSignals() | (WatchesBreakSignal() ? kBreakSignal : 0);
    uint32_t got = AnyNews() ? 0 : WaitAtMost(signals, timeout, &port);
    if (got & kBreakSignal) SetSignal(kBreakSignal, kBreakSignal);  // the pump looks for it
  }
  SetSignal(0, sleeper.signal);
  VYR_SYS_FreeStackPort(&port);
}

// A driver that can't wait has to be asked again and again.
static bool DriverNeedsPolling() {
  VYR_VideoDevice *device = VYR_IsMainThread() ? VYR_GetVideoDevice() : nullptr;
  return device && !device->is_dummy;
}

static int64_t Shorter(int64_t a, int64_t b) { return a < 0 ? b : b < 0 ? a : std::min(a, b); }

void SleepUntilNews(int64_t timeout) {
  timeout = Shorter(timeout, LongestPause());
  VYR_VideoDevice *device = FindWaitingDriver();
  if (device && SleepInDriver(device, timeout)) return;
  SleepHere(DriverNeedsPolling() ? Shorter(timeout, kMillisecond) : timeout);
}

// The queue's last event when this thread last looked for news. 0: it found none since, so that it looks again.
//
// Who takes event after event doesn't look each time: some pads have more whenever they are asked. A loop of polls ends
// behind what was there; but where others post faster than it handles, it goes on, and looks again with the first event
// that it hasn't seen yet.
struct Reader {
  const WaitState *state;  // whose events: a thread may take those of a program and of its plugins in turn
  uint32_t seen;
  uint32_t left;  // the event that was only looked at, or 0: it may stay for ever
};
static constinit thread_local Reader reader = {};

static bool NeedsNews(const Reader &former, bool takes) {
  if (former.state != &*state || !former.seen) return true;
  const uint32_t next = NextEventNumber();
  return next && (int32_t(next - former.seen) > 0 || (!takes && next == former.left));
}

bool VYR_WaitEventTimeoutNS(VYR_Event *event, int64_t timeout) {
  const bool polls = !timeout;
  const Reader former = std::exchange(reader, Reader{&*state});
  uint32_t last = former.seen;
  uint64_t start = timeout > 0 ? VYR_GetTicksNS() : 0;
  for (bool look = NeedsNews(former, event);; look = true) {
    if (look) {
      VYR_PumpEventsInternal(polls);
      last = LastEventNumber();
    }
    const NextEvent next = TakeNextEvent(event, polls);
    if (next == kEvent) {
      reader = {&*state, last, event ? 0 : NextEventNumber()};
      if (!event) RunMainThreadCallbacks();
    }
    if (polls || next != kNoEvent) return next == kEvent;
    int64_t left = timeout;
    if (timeout > 0) {
      uint64_t passed = VYR_GetTicksNS() - start;
      if (passed >= uint64_t(timeout)) return false;
      left -= int64_t(passed);
    }
    if (look) SleepUntilNews(left);
  }
}

bool VYR_PollEvent(VYR_Event *event) { return VYR_WaitEventTimeoutNS(event, 0); }
bool VYR_WaitEvent(VYR_Event *event) { return VYR_WaitEventTimeoutNS(event, -1); }
bool VYR_WaitEventTimeout(VYR_Event *event, int32_t milliseconds) {
  return VYR_WaitEventTimeoutNS(event, milliseconds > 0 ? milliseconds * kMillisecond : milliseconds);
}
