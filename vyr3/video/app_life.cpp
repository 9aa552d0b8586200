// The application's life: the events that an application, or the code that starts it, sends for it. The video thread.
#include <vyr3/app_life.h>
#include <vyr3/events.h>
#include <vyr3/keyboard.h>

#include "events/events_p.h"
#include "events/keyboard_p.h"
#include "events/window_ref_p.h"
#include "window_p.h"

// Reports changes in the application's life as events. Entering the background also minimizes the
// windows and drops the keyboard focus; returning restores both, from in_background in the windows
// and the focus id in the device.
void VYR_SendAppTerminating() { VYR_SendAppEvent(VYR_EVENT_TERMINATING); }
void VYR_SendAppLowMemory() { VYR_SendAppEvent(VYR_EVENT_LOW_MEMORY); }

void VYR_SendAppWillEnterBackground() {
  ForEachWindow([](VYR_Window *window) {
    // Not marked, so the return to the foreground leaves it minimized.
    if (window->flags & VYR_WINDOW_MINIMIZED) return;
    window->in_background = true;
    window->pending_flags |= window->flags & VYR_WINDOW_MAXIMIZED;
    VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_MINIMIZED, 0, 0);
  });
  if (VYR_VideoDevice *device = VYR_GetVideoDevice()) {
    VYR_Window *focus = VYR_GetKeyboardFocus();
    // An id instead of a pointer, since the window may be destroyed before the return.
    device->background_focus_window_id = focus ? focus->id : 0;
    VYR_SetKeyboardFocus(nullptr);
  }
  VYR_SendAppEvent(VYR_EVENT_WILL_ENTER_BACKGROUND);
}
void VYR_SendAppDidEnterBackground() { VYR_SendAppEvent(VYR_EVENT_DID_ENTER_BACKGROUND); }
void VYR_SendAppWillEnterForeground() { VYR_SendAppEvent(VYR_EVENT_WILL_ENTER_FOREGROUND); }

void VYR_SendAppDidEnterForeground() {
  VYR_SendAppEvent(VYR_EVENT_DID_ENTER_FOREGROUND);
  ForEachWindow([](VYR_Window *window) {
    if (window->in_background) VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_RESTORED, 0, 0);
  });
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return;
  VYR_Window *former = FindWindow(device->background_focus_window_id);
  // A window that got the focus in the meantime keeps it.
  if (former && !VYR_GetKeyboardFocus()) VYR_SetKeyboardFocus(former);
  device->background_focus_window_id = 0;
}
