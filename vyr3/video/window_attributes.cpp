// What a window is like, mostly by the driver's doing: border, transparency, shape, relations to other windows, and
// ways to ask for attention. The video thread.
#include <vyr3/surface.h>

#include "pixels/surface_p.h"
#include "events/events_p.h"
#include "events/window_ref_p.h"
#include "window_p.h"

// Switches a flag and tells the driver; nothing to do when it is so already.
static bool SwitchStyle(VYR_Window *window, VYR_WindowFlags flag, bool flag_on,
                        void (*operation)(VYR_VideoDevice *device, VYR_Window *window, bool on), bool on) {
  // A missing operation is reported even when the flag is already right; an external window is
  // refused only when something would change.
  if (!operation) return NotSupported();
  if (bool(window->flags & flag) == flag_on) return true;
  if (window->flags & VYR_WINDOW_EXTERNAL) return NotSupported();
  // The test above has shown that the flag differs, so flipping it gives the wanted state. The
  // driver is called afterwards and finds the new flag in the window.
  window->flags ^= flag;
  // The driver's call may bring events that end the window, so this reference is asked before the
  // window is read again.
  const WindowRef ref(window);
  bool restored = flag == VYR_WINDOW_RESIZABLE && !on;
  // Set before the driver's call, which can then read the floating rectangle as the windowed one
  // when resizing is taken away.
  if (restored) window->windowed = window->floating;
  operation(VYR_GetVideoDevice(), window, on);
  if (restored && ref.Get() && window->flags & VYR_WINDOW_MAXIMIZED)
    VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_RESTORED, 0, 0);
  return true;
}

// The flag says borderless, so its wanted state is the opposite of what the driver is told:
// bordered as true clears the flag and passes true on. The check must stay on the left, as without
// it the device may be null.
bool VYR_SetWindowBordered(VYR_Window *window, bool bordered) {
  return CheckTopLevelWindow(window) &&
         SwitchStyle(window, VYR_WINDOW_BORDERLESS, !bordered, VYR_GetVideoDevice()->set_window_bordered, bordered);
}

bool VYR_SetWindowResizable(VYR_Window *window, bool resizable) {
  return CheckTopLevelWindow(window) &&
         SwitchStyle(window, VYR_WINDOW_RESIZABLE, resizable, VYR_GetVideoDevice()->set_window_resizable, resizable);
}

bool VYR_SetWindowAlwaysOnTop(VYR_Window *window, bool on_top) {
  return CheckTopLevelWindow(window) &&
         SwitchStyle(window, VYR_WINDOW_ALWAYS_ON_TOP, on_top, VYR_GetVideoDevice()->set_window_always_on_top, on_top);
}

static float Fraction(float value) { return value < 0 ? 0 : value <= 1 ? value : 1; }  // NaN is 1

bool VYR_SetWindowOpacity(VYR_Window *window, float opacity) {
  if (!CheckWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  opacity = Fraction(opacity);
  // The driver goes first, so that after a refusal the getter still reports the earlier opacity.
  if (!device->set_window_opacity(device, window, opacity)) return false;
  window->opacity = opacity;
  return true;
}
// Stored opacities are clamped to 0 through 1, so -1 can only mean an error.
float VYR_GetWindowOpacity(VYR_Window *window) { return CheckWindow(window) ? window->opacity : -1; }

bool VYR_SetWindowParent(VYR_Window *window, VYR_Window *parent) {
  if (!CheckTopLevelWindow(window) || (parent && !CheckTopLevelWindow(parent))) return false;
  if (window == parent) return VYR_SetError("Cannot set the parent of a window to itself.");
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device->set_window_parent) return NotSupported();
  if (window->flags & VYR_WINDOW_MODAL) {
    return VYR_SetError("Modal windows cannot change parents; call VYR_SetWindowModal() to clear modal status first.");
  }
  if (window->parent == parent) return true;
  // Walks up from the new parent to rule out a circle. If A is the parent of B and B of C, giving
  // A the parent C visits C, B and then A, and is refused. A null parent skips the walk and
  // detaches the window.
  for (const VYR_Window *above = parent; above; above = above->parent) {
    if (above == window) return VYR_SetError("Cannot set the parent of a window to one of its children.");
  }
  // If the driver refuses, the family links stay as they were.
  if (!device->set_window_parent(device, window, parent)) return false;
  VYR_LinkWindowToParent(window, parent);
  return true;
}

bool VYR_SetWindowModal(VYR_Window *window, bool modal) {
  if (!CheckTopLevelWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device->set_window_modal) return NotSupported();
  if (modal && !window->parent) {
    return VYR_SetError(
        "Window must have a parent to enable the modal state; use VYR_SetWindowParent() to set the parent first.");
  }
  // Clearing what is not set ends here, but setting modal again goes on to the driver.
  if (!modal && !(window->flags & VYR_WINDOW_MODAL)) return true;
  if (modal)
    window->flags |= VYR_WINDOW_MODAL;
  else
    window->flags &= ~VYR_WINDOW_MODAL;
  // For a hidden window only the flag is kept; the driver is not called and the result is true.
  return window->flags & VYR_WINDOW_HIDDEN || device->set_window_modal(device, window, modal);
}

bool VYR_SetWindowFocusable(VYR_Window *window, bool focusable) {
  if (!CheckWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  // The flag is the negative of the argument, so unequal values mean agreement: focusable as true
  // with the flag clear compares true with false, and nothing changes.
  bool unchanged = focusable != bool(window->flags & VYR_WINDOW_NOT_FOCUSABLE);
  if (unchanged || !device->set_window_focusable) return true;
  window->flags ^= VYR_WINDOW_NOT_FOCUSABLE;
  return device->set_window_focusable(device, window, focusable);
}

bool VYR_SetWindowDriverOption(VYR_Window *window, bool on) {
  if (!CheckWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  // Without a driver operation the call succeeds and leaves the flag alone.
  if (bool(window->flags & VYR_WINDOW_DRIVER_OPTION) == on || !device->set_window_driver_option) return true;
  // The flag changes only after the driver's consent, unlike in VYR_SetWindowFocusable, where it
  // is flipped before the call.
  if (!device->set_window_driver_option(device, window, on)) return false;
  window->flags ^= VYR_WINDOW_DRIVER_OPTION;
  return true;
}

bool VYR_FlashWindow(VYR_Window *window, VYR_FlashOperation operation) {
  if (!CheckTopLevelWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  return device->flash_window(device, window, operation);
}

// No driver shows progress yet: it is only remembered.

bool VYR_SetWindowProgressState(VYR_Window *window, VYR_ProgressState state) {
  if (!CheckTopLevelWindow(window)) return false;
  if (state < VYR_PROGRESS_STATE_NONE || state > VYR_PROGRESS_STATE_ERROR) return InvalidParameter("state");
  window->progress_state = state;
  return true;
}
VYR_ProgressState VYR_GetWindowProgressState(VYR_Window *window) {
  return CheckTopLevelWindow(window) ? window->progress_state : VYR_PROGRESS_STATE_INVALID;
}

bool VYR_SetWindowProgressValue(VYR_Window *window, float value) {
  if (!CheckTopLevelWindow(window)) return false;
  // Clamped, so that 1.7 is stored as 1 and -0.5 as 0.
  window->progress_value = Fraction(value);
  return true;
}
float VYR_GetWindowProgressValue(VYR_Window *window) {
  return CheckTopLevelWindow(window) ? window->progress_value : -1;
}

bool VYR_SetWindowShape(VYR_Window *window, VYR_Surface *shape) {
  if (!CheckWindow(window)) return false;
  if (!(window->flags & VYR_WINDOW_TRANSPARENT))
    return VYR_SetError("Window must be created with VYR_WINDOW_TRANSPARENT");
  VYR_PropertiesID properties = VYR_GetWindowProperties(window);
  if (!properties) return false;
  VYR_Surface *copy = nullptr;
  // A null shape leaves the copy null, and that null goes on to both the property and the driver.
  if (shape && !(copy = VYR_ConvertSurface(shape, VYR_PIXELFORMAT_ARGB8888))) return false;
  if (!VYR_SetSurfaceProperty(properties, "VYR.window.shape", copy)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  return device->update_window_shape(device, window, copy);
}

bool VYR_SetWindowHitTest(VYR_Window *window, VYR_HitTest callback, void *userdata) {
  if (!CheckWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device->set_window_hit_test) return NotSupported();
  // Stored before the driver is told, so that the callback is in place once testing is enabled. A
  // null callback turns testing off.
  window->hit_test = callback;
  window->hit_test_data = userdata;
  return device->set_window_hit_test(window, callback != nullptr);
}

bool VYR_RequestWindowPointAction(VYR_Window *window, int x, int y) {
  if (!CheckTopLevelWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  // This operation has no default, so a driver may leave it null.
  if (!device->window_point_action) return NotSupported();
  device->window_point_action(window, x, y);
  return true;
}
