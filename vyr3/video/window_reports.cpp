// What the video core does when a window's record has changed: the event senders call it. The video thread. Each step
// may run the application's watchers, and they may destroy the window.
#include <vyr3/hints.h>
#include <vyr3/keyboard.h>
#include <vyr3/string.h>

#include <initializer_list>
#include <utility>

#include "core/hints_p.h"
#include "displays_p.h"
#include "events/events_p.h"
#include "events/keyboard_p.h"
#include "events/main_callbacks_p.h"
#include "events/mouse_p.h"
#include "events/window_ref_p.h"
#include "window_p.h"

// Does the work that follows a window event. VYR_OnWindowEvent picks the handler by type, and
// handlers may send further events, so one report can set off a chain: a resize leads to checks of
// display, pixel size, display scale, safe area and shape. Hiding collects states in
// pending_flags; showing, or coming back from the background, takes them out. A WindowRef is held
// wherever the window is used again after a step that may have destroyed it.
static void VYR_OnWindowShown(VYR_Window *window) {
  window->in_background = false;
  // Cleared first: it may hide again at once, and then others wait.
  const VYR_WindowFlags flags = std::exchange(window->pending_flags, 0);
  // Flags of 0 have an effect as well: the window is restored and leaves full screen. Popups are
  // left out because the state functions refuse them.
  if (!IsPopup(window)) VYR_ApplyWindowFlags(window, flags);
}

static void VYR_OnWindowHidden(VYR_Window *window) {
  // Added to what HideAlone has stored, not put in its place. For a window that is hidden without
  // that function, this is what lets it come back maximized or in full screen.
  window->pending_flags |= window->flags & (VYR_WINDOW_MAXIMIZED | VYR_WINDOW_FULLSCREEN);
  const WindowRef ref(window);
  VYR_UpdateFullscreenMode(window, kLeaveFullscreen, false);
  // The system may leave the keyboard to a window that nobody sees.
  if (ref.Get() && VYR_GetKeyboardFocus() == window) VYR_SetKeyboardFocus(nullptr);
}

static bool ChecksDisplay() { return !(VYR_GetVideoDevice()->quirks & kQuirkNoDisplayRecheck); }

static void VYR_OnWindowMoved(VYR_Window *window) {
  if (ChecksDisplay()) VYR_CheckWindowDisplayChanged(window);
}

static void UpdateShape(VYR_Window *window) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  // Shapes belong to transparent windows only. The shape is handed over again after each resize,
  // so that it can follow the new size.
  if (!(window->flags & VYR_WINDOW_TRANSPARENT)) return;
  void *shape = VYR_GetPointerProperty(window->props, "VYR.window.shape", nullptr);
  if (shape) device->update_window_shape(device, window, static_cast<VYR_Surface *>(shape));
}

void VYR_OnWindowResized(VYR_Window *window) {
  const WindowRef ref(window);
  // The display comes first, since its mode gives the density that the pixel size is worked out
  // with. The window is looked up anew before each step, as the one before may have destroyed it.
  for (auto update : {VYR_OnWindowMoved, VYR_CheckWindowPixelSizeChanged, VYR_UpdateWindowSafeArea, UpdateShape}) {
    if (ref.Get()) update(window);
  }
}

// A watcher of the event may have asked for the new one already.
static void VYR_OnWindowPixelSizeChanged(VYR_Window *window) { window->surface_valid = SurfaceFits(window); }

// An exclusive mode that the new display has not gives way to its desktop mode.
static void MatchFullscreenMode(VYR_Window *window) {
  const VYR_DisplayMode &wanted = window->requested_fullscreen_mode;
  VYR_DisplayMode &mode = window->current_fullscreen_mode;
  // A requested size of 0x0 means that no exclusive mode was asked for.
  bool match = (wanted.w || wanted.h) && VYR_GetHintBoolean("VYR_VIDEO_MATCH_EXCLUSIVE_MODE_ON_MOVE", true) &&
               VYR_GetClosestFullscreenDisplayMode(window->last_display_id, wanted.w, wanted.h, wanted.refresh_rate,
                                                   wanted.pixel_density > 1, &mode);
  // The closest mode counts only if its size is exact: if 1920x1080 is wanted and 2560x1440 is
  // found, the mode is cleared. The refresh rate may differ.
  if (!match || mode.w != wanted.w || mode.h != wanted.h) mode = {};
}

static void VYR_OnWindowDisplayChanged(VYR_Window *window) {
  const WindowRef ref(window);
  if (window->update_fullscreen_on_display_changed && window->flags & VYR_WINDOW_FULLSCREEN) {
    MatchFullscreenMode(window);
    // While hidden or minimized only the choice of mode is renewed; the display is left alone.
    if (!(window->flags & (VYR_WINDOW_HIDDEN | VYR_WINDOW_MINIMIZED)))
      VYR_UpdateFullscreenMode(window, kUpdateFullscreen, true);
  }
  if (ref.Get()) VYR_CheckWindowPixelSizeChanged(window);
}

static void VYR_OnWindowMinimized(VYR_Window *window) {
  // The displays go back to the desktop while the window is minimized; VYR_OnWindowRestored enters
  // full screen again if the flag is set then.
  if (window->flags & VYR_WINDOW_FULLSCREEN) VYR_UpdateFullscreenMode(window, kLeaveFullscreen, false);
}
static void VYR_OnWindowRestored(VYR_Window *window) {
  const WindowRef ref(window);
  // Read and cleared in one step, before the update below can run watchers.
  const bool from_background = std::exchange(window->in_background, false);
  if (window->flags & VYR_WINDOW_FULLSCREEN) VYR_UpdateFullscreenMode(window, kEnterFullscreen, false);
  // A window that is still hidden keeps its pending_flags for VYR_OnWindowShown.
  if (!from_background || ref.Gone() || window->flags & VYR_WINDOW_HIDDEN) return;
  // It was maximized all the time.
  if (std::exchange(window->pending_flags, 0) & VYR_WINDOW_MAXIMIZED)
    VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_MAXIMIZED, 0, 0);
}

static void VYR_OnWindowFocusGained(VYR_Window *window) {
  const WindowRef ref(window);
  // In relative mode the mouse follows the keyboard focus. This may run watchers, hence the second
  // look at the window before the grab.
  if (VYR_MouseRelativeModeEnabled()) VYR_SetMouseFocus(window);
  if (ref.Get()) VYR_UpdateWindowGrab(window);
}

static bool MinimizesOnFocusLoss(const VYR_Window *window) {
  if (!(window->flags & VYR_WINDOW_FULLSCREEN) || window->is_destroying) return false;
  const char *hint = VYR_GetHint("VYR_VIDEO_MINIMIZE_ON_FOCUS_LOSS");
  // Unset, empty and "auto" in any case fall through to the automatic choice; other text is read
  // as a boolean, false if it isn't one.
  if (hint && *hint && VYR_CompareStringsCaseless(hint, "auto")) return VYR_GetStringBoolean(hint, false);
  // By default only an exclusive mode makes way, and not where the driver merely emulates modes.
  return window->fullscreen_exclusive && !(VYR_GetVideoDevice()->quirks & kQuirkEmulatedModes);
}

static void VYR_OnWindowFocusLost(VYR_Window *window) {
  VYR_UpdateWindowGrab(window);
  // Stands last because minimizing may run watchers, after which the window must not be touched.
  if (MinimizesOnFocusLoss(window)) VYR_MinimizeWindow(window);
}

void VYR_CheckWindowPixelSizeChanged(VYR_Window *window) {
  const WindowRef ref(window);
  int w, h;
  if (!VYR_GetWindowSizeInPixels(window, &w, &h)) return;
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_PIXEL_SIZE_CHANGED, w, h);
  if (ref.Get()) VYR_CheckWindowDisplayScaleChanged(window);
}

void VYR_OnWindowEvent(VYR_Window *window, uint32_t type) {
  // Types without a case need no work here.
  switch (type) {
    case VYR_EVENT_WINDOW_SHOWN:
      return VYR_OnWindowShown(window);
    case VYR_EVENT_WINDOW_HIDDEN:
      return VYR_OnWindowHidden(window);
    case VYR_EVENT_WINDOW_MOVED:
      return VYR_OnWindowMoved(window);
    case VYR_EVENT_WINDOW_RESIZED:
      return VYR_OnWindowResized(window);
    case VYR_EVENT_WINDOW_PIXEL_SIZE_CHANGED:
      return VYR_OnWindowPixelSizeChanged(window);
    case VYR_EVENT_WINDOW_MINIMIZED:
      return VYR_OnWindowMinimized(window);
    case VYR_EVENT_WINDOW_RESTORED:
      return VYR_OnWindowRestored(window);
    case VYR_EVENT_WINDOW_FOCUS_GAINED:
      return VYR_OnWindowFocusGained(window);
    case VYR_EVENT_WINDOW_FOCUS_LOST:
      return VYR_OnWindowFocusLost(window);
    case VYR_EVENT_WINDOW_DISPLAY_CHANGED:
      return VYR_OnWindowDisplayChanged(window);
  }
}

void VYR_OnDisplayEvent(uint32_t type) {
  if (type == VYR_EVENT_DISPLAY_MOVED) VYR_UpdateDesktopArea();
  // A new display may lie under windows that exist already, so each is checked again. The event
  // may come while there is no video device, and ChecksDisplay would read through null then.
  if (type == VYR_EVENT_DISPLAY_ADDED && VYR_GetVideoDevice() && ChecksDisplay())
    ForEachWindow(VYR_CheckWindowDisplayChanged);
}

void VYR_SendWindowExposedOrIterate(VYR_Window *window) {
  // An application with main callbacks gets an iteration in place of the event.
  if (VYR_HasMainCallbacks()) {
    VYR_IterateMainCallbacks(false);
    return;
  }
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_EXPOSED, 1, 0);
  VYR_PumpEventMaintenance();
}

// Climbs from the focused window to the one without a parent, passing any child window, not only
// popups. Null if nothing has the focus.
VYR_Window *VYR_GetToplevelForKeyboardFocus() {
  VYR_Window *window = VYR_GetKeyboardFocus();
  while (window && window->parent) window = window->parent;
  return window;
}
