// The MorphOS video driver from within: its records, and what its files do for each other. All of it belongs to the
// thread that started video, but for MOS_SendWakeupEvent. Events run the application's watchers, which may do anything:
// after sending one, look whether the window is still there.
#pragma once
#include <proto/commodities.h>
#include <proto/exec.h>
#include <proto/input.h>
#include <proto/intuition.h>
#include <proto/timer.h>

#include "core/debug_trace.h"
#include "events/events_p.h"
#include "events/window_ref_p.h"
#include "video/displays_p.h"

inline namespace morphos {
struct AppIcon;
struct AppWindow;
struct DiskObject;
struct VisualInfo;
struct WorkbenchClient;
}  // namespace morphos

#define MOS_TRACE(...) (DebugTraceEnabled() ? VYR_SYS_DebugTrace(__func__, __VA_ARGS__) : void())
#define MOS_TRACE_ENTRY() MOS_TRACE("%s", "")

// A message that the pump handles. The pump may run again within the handler, so they form a chain.
struct MessageInHand {
  IntuiMessage *message;  // null once it is replied
  MessageInHand *outer;
};

// Where the pointer was last seen, and what was done about it.
struct PointerTracker {
  Window *win;
  int x, y;  // on the screen
  bool inside, relative;
  VYR_Cursor *cursor;
};

// VYR_VideoDevice::driver_data
struct MOS_VideoData {
  char *app_name = nullptr;
  MsgPort user_port;    // of all windows
  MsgPort app_port;     // the Workbench: drops and AppIcons
  MsgPort notify_port;  // the Workbench screen closes and opens
  MsgPort broker_port;
  MsgPort timer_port;
  Screen *public_screen = nullptr;  // locked while video runs and the Workbench screen is open
  Screen *custom_screen = nullptr;  // of an exclusive full screen; all windows open there while it exists
  bool custom_screen_3d = false;
  VYR_Cursor *shown_cursor = nullptr;  // null: hidden
  PointerTracker tracker = {};
  float mouse_x = 0, mouse_y = 0;  // on the screen
  bool buttons[5] = {};            // by number
  int screensaver_suspend_count = 0;
  WorkbenchClient *workbench_client = nullptr;
  DiskObject *default_icon = nullptr;
  CxObj *broker = nullptr;
  NewBroker new_broker;
  MsgPort *input_port = nullptr;
  IOStdReq *input_request = nullptr;
  bool break_seen = false;       // by the last pump
  bool app_hidden = false;       // the Workbench screen is closed, and so is everything of ours
  bool app_switching = false;    // on the way there or back
  bool refresh_displays = false;
  TimeRequest timer_request;
  Task *owner_task = nullptr;
  int wakeup_signal = -1;
  MessageInHand *in_hand = nullptr;
};

// VYR_Window::driver_data
struct MOS_WindowData {
  VYR_Window *window;
  Window *win;            // null while none is open
  void *saved_user_data;  // of a window that the application opened itself
  AppWindow *app_window;
  AppIcon *app_icon;  // while it is iconified
  char *title;        // in the system's character set; Intuition shows this very text
  VisualInfo *visual_info;
  Menu *menu;
  struct MOS_Framebuffer *framebuffer;
  VYR_Rect saved;  // place and size before full screen; w 0: none
  bool was_maximized;
  bool grab_wanted, grab_active;
  uint64_t reactivate_until;  // milliseconds: until then a lost activation is undone if it grabs the mouse
  bool skip_relative_motion;  // the next one
  bool activate_pending;
  bool size_pending;  // a size was asked for and not seen yet:
  int req_w, req_h;
  void (*close_hook)(void *data);  // called just before win closes
  void *close_hook_data;
};

// VYR_VideoDisplay::driver_data
struct MOS_DisplayData {
  Screen *custom_screen;
  Object *monitor;
  char pubscreen_name[140];  // where its windows open; may be empty
  int x;                     // left edge on the desktop
  bool seen;
};

inline MOS_VideoData *DriverData(const VYR_VideoDevice *device) {
  return static_cast<MOS_VideoData *>(device->driver_data);
}
inline MOS_WindowData *DriverData(const VYR_Window *window) {
  return window ? static_cast<MOS_WindowData *>(window->driver_data) : nullptr;
}
inline Window *SystemWindow(const VYR_Window *window) {
  const MOS_WindowData *data = DriverData(window);
  return data ? data->win : nullptr;
}
inline uint32_t SignalMask(const MsgPort &port) { return port.signal < 0 ? 0 : 1u << port.signal; }

// Calls for every window there is, newest first, whatever happens to others meanwhile.
template <class Function>
void ForEachWindow(VYR_VideoDevice *device, Function function) {
  for (VYR_WindowID last = UINT32_MAX;;) {
    VYR_Window *next = device->windows;
    while (next && next->id >= last) next = next->next;
    if (!next) return;
    last = next->id;
    function(next);
  }
}

// helpers.cpp. What they return is the caller's; null without memory.
char *MOS_ConvertFromUTF8(const char *text, int from, int to);  // between any two sets; null text gives ""
char *MOS_GetEnv(const char *name);                             // a global variable; null when there is none
int MOS_SetEnv(const char *name, const char *value, int overwrite);
char *MOS_UnixToAmigaPath(const char *path);
uintptr_t MOS_GetAttr(Object *object, uint32_t attribute);  // 0 for an unknown one
