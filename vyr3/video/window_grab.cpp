// Windows that keep the mouse or the keyboard to themselves. The video thread.
#include <cstring>

#include "events/mouse_p.h"
#include "window_p.h"

// Decides which window holds the mouse or keyboard and tells the driver. The setters change a flag
// and call VYR_UpdateWindowGrab, which combines flags, input focus and relative mode; the focus
// handlers call it too, so a flag without focus grabs nothing yet. The device's grabbed_window
// names the one holder, and the getters want it to match as well as the flag. Requests for a
// hidden window go to its pending_flags.
constexpr VYR_WindowFlags kGrabFlags = VYR_WINDOW_MOUSE_GRABBED | VYR_WINDOW_KEYBOARD_GRABBED;

// Tells the driver; a grab that it refuses is forgotten.
static void ApplyGrabs(VYR_VideoDevice *device, VYR_Window *window, bool mouse, bool keyboard) {
  if (!device->set_window_mouse_grab(device, window, mouse)) window->flags &= ~VYR_WINDOW_MOUSE_GRABBED;
  if (!device->set_window_keyboard_grab(device, window, keyboard)) window->flags &= ~VYR_WINDOW_KEYBOARD_GRABBED;
}

void VYR_UpdateWindowGrab(VYR_Window *window) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  bool focused = window->flags & VYR_WINDOW_INPUT_FOCUS;
  bool keyboard = focused && window->flags & VYR_WINDOW_KEYBOARD_GRABBED;
  // Relative mode holds the mouse of the focused window even without the flag.
  bool mouse = focused && (VYR_MouseRelativeModeEnabled() || window->flags & VYR_WINDOW_MOUSE_GRABBED);
  VYR_Window *former = device->grabbed_window;
  if (keyboard || mouse) {
    // The former holder loses its flags too, or it would grab again with its next focus. It is
    // released before the new window grabs.
    if (former && former != window) {
      former->flags &= ~kGrabFlags;
      ApplyGrabs(device, former, false, false);
    }
    device->grabbed_window = window;
  } else if (former == window) {
    // Only the holder gives up the place; an update of another unfocused window leaves it alone.
    device->grabbed_window = nullptr;
  }
  ApplyGrabs(device, window, mouse, keyboard);
  // The driver may just have refused, and a grab that comes from relative mode alone has no flag:
  // neither leaves a holder behind.
  if (device->grabbed_window && !(device->grabbed_window->flags & kGrabFlags)) device->grabbed_window = nullptr;
}

static bool SetGrab(VYR_Window *window, VYR_WindowFlags flag, bool grabbed) {
  if (!CheckTopLevelWindow(window)) return false;
  const bool waits = window->flags & VYR_WINDOW_HIDDEN;
  if (waits) window->pending_flags = grabbed ? window->pending_flags | flag : window->pending_flags & ~flag;
  // A hidden window may still have the flag from before, and would grab again when it comes back.
  if ((waits && grabbed) || bool(window->flags & flag) == grabbed) return true;
  // The flag differs from what is wanted at this point, so flipping it sets the right value.
  window->flags ^= flag;
  VYR_UpdateWindowGrab(window);
  // ApplyGrabs clears the flag when the driver refuses, which makes a failed grab false here.
  // Releasing is true in any case.
  return !grabbed || window->flags & flag;
}
bool VYR_SetWindowKeyboardGrab(VYR_Window *window, bool grabbed) {
  return SetGrab(window, VYR_WINDOW_KEYBOARD_GRABBED, grabbed);
}
bool VYR_SetWindowMouseGrab(VYR_Window *window, bool grabbed) {
  return SetGrab(window, VYR_WINDOW_MOUSE_GRABBED, grabbed);
}

VYR_Window *VYR_GetGrabbedWindow() {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  VYR_Window *window = device ? device->grabbed_window : nullptr;
  return window && window->flags & kGrabFlags ? window : nullptr;
}
bool VYR_GetWindowKeyboardGrab(VYR_Window *window) {
  return CheckWindow(window) && window == VYR_GetGrabbedWindow() && window->flags & VYR_WINDOW_KEYBOARD_GRABBED;
}
bool VYR_GetWindowMouseGrab(VYR_Window *window) {
  return CheckWindow(window) && window == VYR_GetGrabbedWindow() && window->flags & VYR_WINDOW_MOUSE_GRABBED;
}

bool VYR_SetWindowMouseRect(VYR_Window *window, const VYR_Rect *rect) {
  if (!CheckWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device->set_window_mouse_rect) return NotSupported();
  // Null becomes the empty rectangle, which VYR_GetWindowMouseRect reports as no confinement.
  const VYR_Rect wanted = rect ? *rect : VYR_Rect();
  if (!memcmp(&wanted, &window->mouse_rect, sizeof wanted)) return true;
  window->mouse_rect = wanted;
  return device->set_window_mouse_rect(device, window);
}

const VYR_Rect *VYR_GetWindowMouseRect(VYR_Window *window) {
  bool confined = CheckWindow(window) && window->mouse_rect.w > 0 && window->mouse_rect.h > 0;
  // Points into the window's record, so it changes with the next VYR_SetWindowMouseRect and is
  // valid only as long as the window.
  return confined ? &window->mouse_rect : nullptr;
}

bool VYR_SetWindowRelativeMouseMode(VYR_Window *window, bool enabled) {
  if (!CheckWindow(window)) return false;
  VYR_DisableMouseWarpEmulation();
  if (VYR_GetWindowRelativeMouseMode(window) == enabled) return true;
  // The update gets no arguments, so the flag is flipped before it and flipped back if it fails.
  window->flags ^= VYR_WINDOW_MOUSE_RELATIVE_MODE;
  if (VYR_UpdateRelativeMouseMode()) return true;
  window->flags ^= VYR_WINDOW_MOUSE_RELATIVE_MODE;
  return false;
}

bool VYR_GetWindowRelativeMouseMode(VYR_Window *window) {
  return CheckWindow(window) && window->flags & VYR_WINDOW_MOUSE_RELATIVE_MODE;
}
