// The pump: gathers what happened into the queue. And the start and end of events. Any thread may pump; a video driver
// only answers its own.
#include <proto/exec.h>
#include <vyr3/error.h>
#include <vyr3/init.h>
#include <vyr3/number.h>

#include <algorithm>
#include <atomic>

#include "core/hints_p.h"
#include "event_sources_p.h"
#include "events_p.h"
#include "frame/opener.h"
#include "keyboard_p.h"
#include "mouse_p.h"
#include "pen_p.h"
#include "pump_p.h"
#include "queue_p.h"
#include "video/video_p.h"

struct PumpState {
  std::atomic<bool> update_joysticks = true, update_sensors = true, watch_break = false;
};
static PerOpener<PumpState> pump;

bool WatchesBreakSignal() { return pump->watch_break && !VYR_WasInit(VYR_INIT_VIDEO); }

static void CheckBreakSignal() {
  if (WatchesBreakSignal() && SetSignal(0, kBreakSignal) & kBreakSignal) VYR_SendQuit();
}

static void Call(void (*function)()) {
  if (function) function();
}

void VYR_PumpEventMaintenance() {
  Call(kEventSources.update_audio);
  Call(kEventSources.update_camera);
  if (pump->update_sensors) Call(kEventSources.update_sensors);
  if (pump->update_joysticks) Call(kEventSources.update_joysticks);
  if (VYR_IsMainThread()) {
    VYR_SendPendingPenProximityOut();
    VYR_UpdateCursorAnimation();
  }
  CheckBreakSignal();
}

static void PumpVideoDriver() {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (device && device->pump_events) device->pump_events(device);
}

// What belongs to the thread that started video is left to it.
void VYR_PumpEventsInternal(bool push_sentinel) {
  VYR_FreeTemporaryMemory();
  if (VYR_IsMainThread()) UpdateKeyboard();
  RunMainThreadCallbacks();
  if (VYR_IsMainThread()) PumpVideoDriver();
  VYR_PumpEventMaintenance();
  if (push_sentinel && VYR_EventEnabled(VYR_EVENT_POLL_SENTINEL)) MovePollSentinelToEnd();
}

void VYR_PumpEvents() { VYR_PumpEventsInternal(false); }

int64_t LongestPause() {
  auto opened = [](bool (*ask)()) { return ask && ask(); };
  if (pump->update_sensors && opened(kEventSources.sensors_opened)) return kMillisecond;
  if (pump->update_joysticks && opened(kEventSources.joysticks_opened)) return kMillisecond;
  int64_t pause = VYR_IsMainThread() ? TimeToNextCursorFrame() : -1;
  // New joysticks are looked for now and then.
  bool looks = pump->update_joysticks && VYR_WasInit(VYR_INIT_JOYSTICK);
  if (looks && (pause < 0 || pause > 3000 * kMillisecond)) pause = 3000 * kMillisecond;
  return pause;
}

struct HintRule {
  const char *name;
  VYR_HintCallback changed;
};
constexpr HintRule kHints[] = {
    {"VYR_AUTO_UPDATE_JOYSTICKS",
     [](void *, const char *, const char *, const char *value) {
       pump->update_joysticks = VYR_GetStringBoolean(value, true);
     }},
    {"VYR_AUTO_UPDATE_SENSORS", [](void *, const char *, const char *,
                                   const char *value) { pump->update_sensors = VYR_GetStringBoolean(value, true); }},
    {"VYR_EVENT_LOGGING",
     [](void *, const char *, const char *, const char *value) {
       SetEventLogging(value ? std::clamp(VYR_StringToInt(value), 0, 3) : 0);
     }},
    {"VYR_POLL_SENTINEL",
     [](void *, const char *, const char *, const char *value) {
       VYR_SetEventEnabled(VYR_EVENT_POLL_SENTINEL, VYR_GetStringBoolean(value, true));
     }},
};

static void ForgetHints() {
  for (const HintRule &rule : kHints) VYR_RemoveHintCallback(rule.name, rule.changed, nullptr);
}

bool VYR_InitEvents() {
  for (const HintRule &rule : kHints) {
    if (VYR_AddHintCallback(rule.name, rule.changed, nullptr)) continue;
    ForgetHints();
    return false;
  }
  StartMainThreadCallbacks();
  VYR_StartEventQueue();
  pump->watch_break = !VYR_GetHintBoolean("VYR_NO_SIGNAL_HANDLERS", false);
  return true;
}

void VYR_QuitEvents() {
  pump->watch_break = false;
  VYR_StopEventQueue();
  StopMainThreadCallbacks();
  ForgetHints();
}
