// Relative mode, warps and capture. The thread that pumps the video driver.
#include <vyr3/events.h>
#include <vyr3/keyboard.h>
#include <vyr3/math.h>
#include <vyr3/timer.h>

#include "base/errors.h"
#include "mouse_p.h"
#include "window_ref_p.h"

static constexpr uint64_t kQuickWarp = 30'000'000;  // nanoseconds between two warps to the centre

bool VYR_SetRelativeMouseMode(bool enabled) {
  VYR_Mouse *mouse = VYR_GetMouse();
  const WindowRef focus(VYR_GetKeyboardFocus());
  if (!enabled) mouse->warp_emulation_active = false;
  if (mouse->relative_mode == enabled) return true;
  if (!mouse->set_relative_mouse_mode) return NotSupported();
  if (!mouse->set_relative_mouse_mode(enabled)) return false;
  mouse->relative_mode = enabled;
  if (enabled) VYR_RedrawCursor();
  if (enabled && focus.Get()) VYR_SetMouseFocus(focus.Get());
  if (focus.Get()) VYR_UpdateWindowGrab(focus.Get());
  // The pointer comes back where the mouse would be by now.
  if (!enabled && focus.Get()) VYR_PerformWarpMouseInWindow(focus.Get(), true, mouse->x, mouse->y);
  if (focus.Get()) VYR_UpdateMouseCapture(false);
  if (!enabled) VYR_RedrawCursor();
  VYR_FlushEvent(VYR_EVENT_MOUSE_MOTION);  // of the old mode
  return true;
}

bool VYR_UpdateRelativeMouseMode() {
  const VYR_Window *focus = VYR_GetKeyboardFocus();
  bool wanted = focus && focus->flags & VYR_WINDOW_MOUSE_RELATIVE_MODE;
  return wanted == VYR_GetMouse()->relative_mode || VYR_SetRelativeMouseMode(wanted);
}

void VYR_DisableMouseWarpEmulation() {
  VYR_Mouse *mouse = VYR_GetMouse();
  if (mouse->warp_emulation_active) VYR_SetRelativeMouseMode(false);
  mouse->warp_emulation_disabled = true;
}

static bool IsCentre(const VYR_Window *window, float x, float y) {
  float centre_x = window->w * 0.5f, centre_y = window->h * 0.5f;
  return x >= VYR_FloorFloat(centre_x) && x <= VYR_CeilingFloat(centre_x) && y >= VYR_FloorFloat(centre_y) &&
         y <= VYR_CeilingFloat(centre_y);
}

// A program that hides the pointer and puts it back to the centre again and again wants relative mode.
static void EmulateRelativeMode(const VYR_Window *window, float x, float y) {
  VYR_Mouse *mouse = VYR_GetMouse();
  if (mouse->warp_emulation_disabled || !mouse->warp_emulation_allowed || mouse->cursor_visible ||
      mouse->warp_emulation_active)
    return;
  if (!window) window = mouse->focus;
  if (!window || !IsCentre(window, x, y)) {
    mouse->last_center_warp_ns = 0;
    return;
  }
  uint64_t now = VYR_GetTicksNS();
  if (mouse->last_center_warp_ns && now - mouse->last_center_warp_ns < kQuickWarp) {
    mouse->warp_emulation_active = true;
    mouse->warp_emulation_active = VYR_SetRelativeMouseMode(true);
  }
  mouse->last_center_warp_ns = now;
}

void VYR_WarpMouseInWindow(VYR_Window *window, float x, float y) {
  const WindowRef ref(window);
  EmulateRelativeMode(window, x, y);
  if (!ref.Gone()) VYR_PerformWarpMouseInWindow(window, VYR_GetMouse()->warp_emulation_active, x, y);
}

void VYR_PerformWarpMouseInWindow(VYR_Window *window, bool ignore_relative_mode, float x, float y) {
  VYR_Mouse *mouse = VYR_GetMouse();
  if (!window) window = mouse->focus;
  if (!window || window->flags & VYR_WINDOW_MINIMIZED) return;
  mouse->last_x = x;
  mouse->last_y = y;
  mouse->has_position = false;
  if (!mouse->relative_mode && mouse->warp_mouse) {
    mouse->warp_mouse(window, x, y);
  } else if (!mouse->relative_mode || ignore_relative_mode || mouse->relative_warp_motion) {
    VYR_SendMouseMotionInternal(0, window, VYR_MOUSEID_GLOBAL, false, x, y);
  } else {
    mouse->x = x;
    mouse->y = y;
    mouse->has_position = true;
  }
}

bool VYR_WarpMouseGlobal(float x, float y) {
  const VYR_Mouse *mouse = VYR_GetMouse();
  if (mouse->warp_mouse_global) return mouse->warp_mouse_global(x, y);
  return VYR_GetVideoDevice() ? NotSupported() : VideoNotStarted();
}

bool VYR_CaptureMouse(bool enabled) {
  VYR_Mouse *mouse = VYR_GetMouse();
  if (!mouse->capture_mouse) return VYR_GetVideoDevice() ? NotSupported() : VideoNotStarted();
  if (enabled && !VYR_GetKeyboardFocus()) return VYR_SetError("No window has focus");
  mouse->capture_requested = enabled;
  return VYR_UpdateMouseCapture(false);
}

static bool IsDragging(const VYR_Mouse *mouse) {
  for (int i = 0; i < mouse->num_sources; ++i) {
    if (mouse->sources[i].id != VYR_MOUSEID_TOUCH && mouse->sources[i].buttons) return true;
  }
  return false;
}

static void MarkCapture(VYR_Window *from, VYR_Window *to) {
  if (from) from->flags &= ~VYR_WINDOW_MOUSE_CAPTURE;
  if (to) to->flags |= VYR_WINDOW_MOUSE_CAPTURE;
  VYR_GetMouse()->capture_window = to;
}

bool VYR_UpdateMouseCapture(bool force_release) {
  VYR_Mouse *mouse = VYR_GetMouse();
  if (!mouse->capture_mouse) return true;
  bool may_capture = !force_release && !VYR_IsShowingMessageBox() && !mouse->relative_mode;
  bool wants = mouse->capture_requested || (mouse->auto_capture && IsDragging(mouse));
  VYR_Window *window = may_capture && wants ? mouse->focus : nullptr, *former = mouse->capture_window;
  if (window == former) return true;
  MarkCapture(former, window);
  if (mouse->capture_mouse(window)) return true;
  MarkCapture(window, former);
  return false;
}

bool VYR_SetMouseTransform(VYR_MouseTransform callback, void *userdata) {
  VYR_Mouse *mouse = VYR_GetMouse();
  if (mouse->relative_mode) return VYR_SetError("Can't set mouse transform while relative mode is active");
  mouse->input_transform = callback;
  mouse->input_transform_data = userdata;
  return true;
}
