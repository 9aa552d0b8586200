// What the rest of the desktop tells the program: activation, the Exchange's commands, files dropped, icons used, and
// the coming and going of the Workbench screen. The thread that started video.
#include <proto/screennotify.h>
#include <proto/workbench.h>
#include <vyr3/timer.h>

#include <utility>

#include "events/keyboard_p.h"
#include "morphos_p.h"

void MOS_HandleActivation(VYR_VideoDevice *device, VYR_Window *window, bool active) {
  MOS_TRACE("Window %p activation %d relative=%d", static_cast<void *>(window), active, VYR_MouseRelativeModeEnabled());
  if (active) {
    MOS_SyncModifiers(PeekQualifier());
    if (window->flags & VYR_WINDOW_HIDDEN) return;
    // The message may be old: a window that opened since has the keyboard now.
    const VYR_Window *focus = VYR_GetKeyboardFocus();
    const Window *win = SystemWindow(focus);
    const bool left = focus && focus->id == DriverData(device)->deactivated_window;
    DriverData(device)->deactivated_window = 0;
    if (left || !win || !(win->Flags & WFLG_WINDOWACTIVE)) VYR_SetKeyboardFocus(window);
    return;
  }
  if (VYR_GetKeyboardFocus() == window && !VYR_MouseRelativeModeEnabled())
    DriverData(device)->deactivated_window = window->id;
  MOS_WindowData *data = DriverData(window);
  if (data->grab_wanted && data->win && VYR_GetTicks() < data->reactivate_until) {
    MOS_TRACE("activation lost right after re-creation -> re-activating");
    ActivateWindow(data->win);
  }
  data->reactivate_until = 0;
  if (!VYR_GetKeyboardFocus()) VYR_ResetKeyboard();  // a hidden window had the keys
}

void MOS_LeaveDeactivatedWindow(MOS_VideoData *driver) {
  const VYR_WindowID left = std::exchange(driver->deactivated_window, 0);
  VYR_Window *focus = VYR_GetKeyboardFocus();
  if (!left || !focus || focus->id != left) return;
  const Window *win = SystemWindow(focus);
  if (!win || !(win->Flags & WFLG_WINDOWACTIVE)) VYR_SetKeyboardFocus(nullptr);
}

void MOS_HandleBrokerMessages(VYR_VideoDevice *device) {
  while (Message *message = GetMsg(&DriverData(device)->broker_port)) {
    MOS_TRACE_ENTRY();
    auto *command = reinterpret_cast<CxMsg *>(message);
    uint32_t id = CxMsgID(command), type = CxMsgType(command);
    ReplyMsg(message);
    if (type != CXM_COMMAND) continue;
    if (id == CXCMD_APPEAR) MOS_UniconifyWindow(device, nullptr);
    if (id == CXCMD_DISAPPEAR) MOS_IconifyWindow(device, nullptr);
    if (id == CXCMD_KILL) VYR_SendAppEvent(VYR_EVENT_QUIT);
  }
}

// Files and folders that the user dropped on the window.
static void TakeDrop(const AppMessage *message, const WindowRef &window) {
  char path[1024];
  for (int32_t i = 0; i < message->argument_count && window.Get(); ++i) {
    const WBArg &argument = message->arguments[i];
    if (!argument.lock || !NameFromLock(argument.lock, path, sizeof path)) continue;
    if (argument.name && *argument.name && !AddPart(path, argument.name, sizeof path)) continue;
    MOS_TRACE("VYR_SendDropfile : '%s'", path);
    const Window *win = SystemWindow(window.Get());  // the message counts from its border
    VYR_SendDropPosition(window.Get(), float(message->mouse_x - (win ? win->BorderLeft : 0)),
                         float(message->mouse_y - (win ? win->BorderTop : 0)));
    if (window.Get()) VYR_SendDropfile(window.Get(), nullptr, path);
  }
  if (window.Get()) VYR_SendDropComplete(window.Get());
  if (window.Get()) VYR_RaiseWindow(window.Get());
}

void MOS_CheckWBEvents(VYR_VideoDevice *device) {
  while (auto *message = static_cast<AppMessage *>(GetMsg(&DriverData(device)->app_port))) {
    MOS_TRACE_ENTRY();
    // It may be late: the window went, and another may have its address.
    VYR_Window *window = FindWindow(VYR_WindowID(message->user_data));
    if (window && message->kind == AMTYPE_APPWINDOW) TakeDrop(message, WindowRef(window));
    if (window && message->kind == AMTYPE_APPICON) MOS_UniconifyWindow(device, window);
    ReplyMsg(message);
  }
}

// The Workbench screen closes: nothing of ours may stay on it.
static void MOS_HideApp(VYR_VideoDevice *device) {
  MOS_TRACE_ENTRY();
  MOS_VideoData *driver = DriverData(device);
  if (driver->app_hidden || driver->app_switching) return;
  driver->app_switching = true;
  MOS_ReleaseTrackedPointerWindow(driver);
  MOS_CloseWindows(device, nullptr);
  MOS_CloseDisplay(device, true);
  driver->app_hidden = true;
  driver->app_switching = false;
}

static void MOS_ShowApp(VYR_VideoDevice *device) {
  MOS_TRACE_ENTRY();
  MOS_VideoData *driver = DriverData(device);
  if (!driver->app_hidden || driver->app_switching || !MOS_OpenDisplay(device)) return;
  driver->app_switching = true;
  MOS_OpenWindows(device);
  driver->app_hidden = driver->app_switching = false;
  driver->refresh_displays = true;
  MOS_RefreshDisplays(device);
  ForEachWindow([device](VYR_Window *window) {
    const WindowRef ref(window);
    MOS_ReportGeometry(device, window);  // the desktop may be another one
    VYR_SendWindowEvent(ref.Get(), VYR_EVENT_WINDOW_EXPOSED, 0, 0);
  });
}

void MOS_HandleScreenNotify(VYR_VideoDevice *device) {
  MOS_VideoData *driver = DriverData(device);
  for (;;) {
    while (auto *message = static_cast<ScreenNotifyMessage *>(GetMsg(&driver->notify_port))) {
      MOS_TRACE_ENTRY();
      const bool opened = message->value == 1;
      if (message->value == 0) MOS_HideApp(device);
      ReplyMsg(message);  // the Workbench waits for that
      if (opened) MOS_ShowApp(device);
    }
    if (driver->public_screen || driver->ended) return;
    WaitPort(&driver->notify_port);  // nothing to do before the screen is back
  }
}
