// Runs programs that consist of callbacks. The thread that enters; events of the application's life come on any.
#include "main_callbacks_p.h"

#include <vyr3/hints.h>
#include <vyr3/init.h>
#include <vyr3/number.h>
#include <vyr3/string.h>
#include <vyr3/timer.h>

#include <atomic>

#include "base/numbers.h"
#include "events_p.h"
#include "frame/opener.h"
#include "pump_p.h"
#include "queue_p.h"

static constexpr char kRateHint[] = "VYR_MAIN_CALLBACK_RATE";

struct AppState {
  VYR_AppIterateFunction iterate = nullptr;
  VYR_AppEventFunction event = nullptr;
  VYR_AppQuitFunction quit = nullptr;
  void *appstate = nullptr;
  std::atomic<VYR_AppResult> result = VYR_APP_CONTINUE;  // once it is another one, it stays
  // The hint may be set on any thread.
  std::atomic<uint64_t> interval = 0;  // nanoseconds; 0: as fast as possible
  std::atomic<bool> waits_for_events = false;

  // For a program that was started without arguments: it has a name, which it may change.
  char name[8] = "VYR_app";
  char *arguments[2] = {name, nullptr};
};
static PerOpener<AppState> app;

static bool Continues() { return app->result == VYR_APP_CONTINUE; }

static void Answer(VYR_AppResult result) {
  VYR_AppResult undecided = VYR_APP_CONTINUE;
  app->result.compare_exchange_strong(undecided, result);
}

static bool IsOfAppLife(uint32_t type) {
  return type >= VYR_EVENT_TERMINATING && type <= VYR_EVENT_DID_ENTER_FOREGROUND;
}

static void VYR_DispatchMainCallbackEvent(VYR_Event *event) {
  if (Continues()) Answer(app->event(app->appstate, event));
}

// One at a time: the program may pump meanwhile, which ends the texts of those that were taken.
static void VYR_DispatchMainCallbackEvents() {
  VYR_Event event;
  while (VYR_PeepEvents(&event, 1, VYR_GET_EVENTS, VYR_EVENT_FIRST, VYR_EVENT_LAST) == 1) {
    if (!IsOfAppLife(event.type)) VYR_DispatchMainCallbackEvent(&event);
  }
}

// These can't wait for the next turn: the system may stop the program as soon as they are told.
static bool VYR_MainCallbackEventWatcher(void *, VYR_Event *event) {
  if (!IsOfAppLife(event->type)) return true;
  VYR_DispatchMainCallbackEvents();
  VYR_DispatchMainCallbackEvent(event);
  if (event->type == VYR_EVENT_TERMINATING) Answer(VYR_APP_SUCCESS);
  if (!Continues()) AskForPump();  // the loop may sleep
  return true;
}

static void VYR_MainCallbackRateChanged(void *, const char *, const char *, const char *value) {
  const bool waits = value && !VYR_CompareStrings(value, "waitevent");
  double rate = value && !waits ? VYR_StringToDouble(value) : 0;
  app->interval = rate > 0 ? SaturateToInt<uint64_t>(1e9 / rate) : 0;
  if (app->waits_for_events.exchange(waits) && !waits) AskForPump();
}

bool VYR_HasMainCallbacks() { return app->iterate; }

static VYR_AppResult VYR_InitMainCallbacks(int argc, char *argv[], VYR_AppInitFunction init) {
  app->result = VYR_APP_CONTINUE;
  Answer(init(&app->appstate, argc, argv));
  if (Continues() && !(VYR_InitSubSystem(VYR_INIT_EVENTS) && VYR_AddEventWatch(VYR_MainCallbackEventWatcher, nullptr)))
    Answer(VYR_APP_FAILURE);
  return app->result;
}

VYR_AppResult VYR_IterateMainCallbacks(bool pump) {
  if (pump) VYR_PumpEvents();
  VYR_DispatchMainCallbackEvents();
  if (Continues()) Answer(app->iterate(app->appstate));
  return app->result;
}

static void VYR_QuitMainCallbacks(VYR_AppResult result) {
  VYR_RemoveEventWatch(VYR_MainCallbackEventWatcher, nullptr);
  app->quit(app->appstate, result);
  app->appstate = nullptr;
  VYR_Quit();
}

// Waits for the next turn, and returns when the one after it is due. Turns that were missed are not caught up.
static uint64_t Pace(uint64_t next) {
  const uint64_t now = VYR_GetTicksNS(), interval = app->interval;
  if (!interval) return 0;
  if (next <= now) return now + interval;
  VYR_DelayPrecise(next - now);
  return next + interval;
}

// Ends early when another thread ends the program, or wants it to go on.
static void WaitForEvents() {
  for (VYR_PumpEvents(); app->waits_for_events && Continues() && !MayTakeEvent(); VYR_PumpEvents()) SleepUntilNews(-1);
}

static void RunMainLoop() {
  uint64_t next = app->interval ? VYR_GetTicksNS() + app->interval : 0;
  for (;;) {
    const bool waits = app->waits_for_events;
    if (waits) WaitForEvents();
    if (VYR_IterateMainCallbacks(!waits) != VYR_APP_CONTINUE) return;
    next = Pace(next);
  }
}

static char **UseArguments(int *argc, char **argv) {
  if (argv && *argc >= 1) return argv;
  *argc = 1;
  return app->arguments;
}

int VYR_EnterAppMainCallbacks(int argc, char *argv[], VYR_AppInitFunction init, VYR_AppIterateFunction iterate,
                              VYR_AppEventFunction event, VYR_AppQuitFunction quit) {
  app->iterate = iterate;
  app->event = event;
  app->quit = quit;
  argv = UseArguments(&argc, argv);
  if (VYR_InitMainCallbacks(argc, argv, init) == VYR_APP_CONTINUE) {
    VYR_AddHintCallback(kRateHint, VYR_MainCallbackRateChanged, nullptr);
    RunMainLoop();
    VYR_RemoveHintCallback(kRateHint, VYR_MainCallbackRateChanged, nullptr);
  }
  VYR_AppResult result = app->result;
  VYR_QuitMainCallbacks(result);
  return result == VYR_APP_FAILURE;
}

int VYR_RunApp(int argc, char *argv[], VYR_MainFunction main_function, void *reserved) {
  argv = UseArguments(&argc, argv);
  VYR_SetMainReady();
  return main_function(argc, argv);
}
