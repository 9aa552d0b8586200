// Full screen: which display a window fills, in which mode, and what its driver has to do for it. The video thread.
#include "core/debug_trace.h"
#include "displays_p.h"
#include "events/events_p.h"
#include "events/window_ref_p.h"
#include "window_p.h"

// Moves windows into and out of full screen and keeps displays, driver and events in step. Public
// calls record the wanted mode and go through VYR_UpdateFullscreenMode, which picks Enter or
// Leave; a failed Enter is followed by a Leave. A display's fullscreen_window names its owner, and
// taking or releasing it may switch the mode. Steps that send events can destroy the window or
// remove the display, so both are checked again in between. With commit false the driver is not
// asked, and only displays and reports are brought up to date.
const VYR_DisplayMode *VYR_GetWindowFullscreenMode(VYR_Window *window) {
  if (!CheckTopLevelWindow(window)) return nullptr;
  const VYR_DisplayMode &mode =
      window->flags & VYR_WINDOW_FULLSCREEN ? window->current_fullscreen_mode : window->requested_fullscreen_mode;
  return mode.w > 0 && mode.h > 0 ? VYR_GetFullscreenModeMatch(&mode) : nullptr;
}

bool VYR_SetWindowFullscreenMode(VYR_Window *window, const VYR_DisplayMode *mode) {
  if (!CheckTopLevelWindow(window)) return false;
  if (!mode) return true;
  const VYR_DisplayMode *match = mode->w > 0 && mode->h > 0 ? VYR_GetFullscreenModeMatch(mode) : nullptr;
  if (!match) return VYR_SetError("Invalid fullscreen display mode");
  // The caller's values are stored, not the match, and are matched again each time the mode is
  // needed.
  window->requested_fullscreen_mode = *mode;
  window->requested_fullscreen_mode.displayID = match->displayID;  // the request may have left it open
  window->current_fullscreen_mode = window->requested_fullscreen_mode;
  bool visible = !(window->flags & (VYR_WINDOW_HIDDEN | VYR_WINDOW_MINIMIZED));
  const WindowRef ref(window);
  if (window->flags & VYR_WINDOW_FULLSCREEN && visible && VYR_UpdateFullscreenMode(window, kUpdateFullscreen, true))
    Settle(ref.Get());
  return true;
}

bool VYR_SetWindowFullscreen(VYR_Window *window, bool fullscreen) {
  if (!CheckTopLevelWindow(window)) return false;
  if (fullscreen && window->flags & VYR_WINDOW_EXTERNAL) return NotSupported();
  // A hidden window only notes the wish in pending_flags; no display or driver is touched.
  if (window->flags & VYR_WINDOW_HIDDEN) {
    window->pending_flags &= ~VYR_WINDOW_FULLSCREEN;
    if (fullscreen) window->pending_flags |= VYR_WINDOW_FULLSCREEN;
    return true;
  }
  const WindowRef ref(window);
  // Has to precede the update: a window that is already full screen is looked up by its current
  // mode, not the requested one.
  if (fullscreen) window->current_fullscreen_mode = window->requested_fullscreen_mode;
  bool done = VYR_UpdateFullscreenMode(window, fullscreen ? kEnterFullscreen : kLeaveFullscreen, true);
  // The current mode only means something in full screen, so it is cleared after leaving and after
  // a failed entry.
  if (!(fullscreen && done) && !ref.Gone()) window->current_fullscreen_mode = {};
  return done && Settle(ref.Get());
}

// Passing 0 as kept releases every display the window owns. The device is fetched anew in each
// round because releasing one sends events that may shut down video.
void ReleaseDisplays(VYR_Window *window, VYR_DisplayID kept) {
  VYR_VideoDevice *device;
  for (int i = 0; (device = VYR_GetVideoDevice()) && i < device->num_displays; i++) {
    VYR_VideoDisplay *display = device->displays[i];
    if (display->fullscreen_window == window && display->id != kept) ReleaseDisplay(display);
  }
}

// Asks the driver for the change, and reports it unless the driver will do that later.
static bool Commit(VYR_Window *window, VYR_VideoDisplay *display, FullscreenOperation operation) {
  const WindowRef ref(window);
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  // Without a driver function or a display there is nothing to wait for, so the change counts as
  // done and the event goes out at once.
  FullscreenResult result = kFullscreenDone;
  if (device->set_window_fullscreen && display)
    result = device->set_window_fullscreen(device, window, display, operation);
  // Any operation other than zero reports entry, so a mode update in full screen does so too.
  uint32_t event = operation ? VYR_EVENT_WINDOW_ENTER_FULLSCREEN : VYR_EVENT_WINDOW_LEAVE_FULLSCREEN;
  if (result == kFullscreenDone) VYR_SendWindowEvent(ref.Get(), event, 0, 0);
  return result != kFullscreenFailed;
}

// Reports the window's new place.
static void Report(const WindowRef &ref, VYR_Rect place, bool committed) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  // Some drivers report the geometry themselves; a second report from here would double it.
  if (!device || device->quirks & kQuirkReportsFullscreenGeometry) return;
  bool driver_resizes = !committed || device->set_window_fullscreen;
  VYR_SendWindowEvent(ref.Get(), VYR_EVENT_WINDOW_MOVED, place.x, place.y);
  VYR_Window *window = ref.Get();
  if (!window) return;
  bool fullscreen = window->flags & VYR_WINDOW_FULLSCREEN;
  // A resize event is needed if no driver function changes the size, or if a full-screen window
  // does not yet have the size of its mode. Otherwise the stored size is right and only what
  // depends on it is refreshed.
  if (!driver_resizes || (fullscreen && (window->w != place.w || window->h != place.h)))
    VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_RESIZED, place.w, place.h);
  else
    VYR_OnWindowResized(window);
}

// False when the window has to leave again; that gives its display back.
static bool Enter(VYR_Window *window, FullscreenOperation operation, bool commit) {
  const WindowRef ref(window);
  VYR_VideoDisplay *display = VYR_GetVideoDisplayForFullscreenWindow(window);
  if (!display) return false;
  const VYR_DisplayID id = display->id;
  auto *mode = const_cast<VYR_DisplayMode *>(VYR_GetWindowFullscreenMode(window));
  // Having a matching mode is what makes full screen exclusive; with none the window takes the
  // desktop's size.
  const bool exclusive = window->fullscreen_exclusive = mode;
  window->pending_displayID = id;  // drivers look there first
  if (!mode) window->current_fullscreen_mode = {};
  VYR_Rect place = {0, 0, mode ? mode->w : display->desktop_mode.w, mode ? mode->h : display->desktop_mode.h};

  // Each step sends events, and their watchers may do anything.
  auto lost = [&] { return ref.Gone() || !(display = VYR_GetVideoDisplay(id)); };
  ReleaseDisplays(window, id);
  // Besides testing, lost() fetches the display again, so it must follow each step that sends
  // events. True is returned because nothing is left to undo.
  if (lost()) return true;
  if (display->fullscreen_window && display->fullscreen_window != window)
    VYR_MinimizeWindow(display->fullscreen_window);
  if (lost()) return true;

  // Remembered as a reference, since the former owner may be destroyed before it is needed again.
  const WindowRef former(display->fullscreen_window);
  display->fullscreen_window = window;
  display->fullscreen_active |= exclusive;  // drivers only switch displays that are marked
  if (!VYR_SetDisplayModeForDisplay(display, mode)) return false;
  if (lost()) return true;
  // Set only after the switch: a display going from exclusive back to the desktop mode had to stay
  // marked until then.
  display->fullscreen_active = exclusive;
  if (!(window->flags & VYR_WINDOW_FULLSCREEN)) {
    // A later report would look for the mode again, as if the user had moved a full-screen window.
    VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_DISPLAY_CHANGED, int(id), 0);
    if (lost()) return true;
  }
  if (commit && !Commit(window, display, operation)) return false;
  if (lost()) return true;
  if (!(window->flags & VYR_WINDOW_FULLSCREEN)) {  // not yet
    // The driver will finish later, so until then the display goes back to its former owner, or to
    // none if that has gone.
    display->fullscreen_window = former.Get();
    return true;
  }
  if (exclusive) window->last_fullscreen_exclusive_display = id;
  VYR_Rect bounds;
  if (VYR_GetDisplayBounds(id, &bounds)) place.x = bounds.x, place.y = bounds.y;
  Report(ref, place, commit);
  return true;
}

static bool Leave(VYR_Window *window, bool commit) {
  const WindowRef ref(window);
  VYR_VideoDisplay *display = FindDisplayOwnedBy(window);
  if (display)
    ReleaseDisplays(window, display->id);
  else if (commit)
    display = VYR_GetVideoDisplayForFullscreenWindow(window);
  if (commit && !Commit(window, display, kLeaveFullscreen)) return false;
  // If the flag is still set the driver has not finished, and the display stays with the window
  // for now.
  if (ref.Gone() || window->flags & VYR_WINDOW_FULLSCREEN) return true;
  ReleaseDisplays(window, 0);
  if (!ref.Gone()) Report(ref, window->windowed, commit);
  return true;
}

bool VYR_UpdateFullscreenMode(VYR_Window *window, FullscreenOperation operation, bool commit) {
  // Start from a clean state on every path; Enter sets the exclusive marks again if they apply.
  window->fullscreen_exclusive = window->update_fullscreen_on_display_changed = false;
  window->last_fullscreen_exclusive_display = 0;
  if (window->is_destroying) {
    if (DebugTraceEnabled()) VYR_SYS_DebugTrace(__func__, "Window is destroying, ignore mode change");
    return true;
  }
  // A window being hidden gives up its display even if entry was asked for.
  if (operation == kLeaveFullscreen || window->is_hiding) return Leave(window, commit);
  const WindowRef ref(window);
  if (Enter(window, operation, commit)) return true;
  // Keeps the reason for the failed entry while leaving runs, which may set errors too. Leaving
  // never comes back here, so this goes one level deep.
  const ErrorKeeper error;
  if (!ref.Gone()) VYR_UpdateFullscreenMode(window, kLeaveFullscreen, commit);
  return false;
}
