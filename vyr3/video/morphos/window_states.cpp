// Windows as icons, at full size and on the full screen. The thread that started video.
//
// An iconified window is a hidden one with an icon on the Workbench.
#include <proto/dos.h>
#include <proto/workbench.h>

#include <algorithm>

#include "morphos_p.h"

// Moves windows between their ordinary state, an icon, full size and the full screen. Becoming an
// icon or coming back only conceals or reveals the system window, and maximizing or restoring only
// moves and sizes it, while the full screen closes it and opens another. MOS_SetWindowFullscreen
// picks the target display and passes on to EnterFullscreen or LeaveFullscreen, which send their
// event before they reopen, so that the new window is built from the flags as they are then.
// `was_maximized` carries the maximized state across the full screen.
static bool IsIconified(const VYR_Window *window) {
  return DriverData(window)->app_icon || window->flags & VYR_WINDOW_MINIMIZED;
}

static bool AddIcon(MOS_VideoData *driver, VYR_Window *window) {
  if (!driver->default_icon) return MOS_TRACE("Failed to load icon"), false;
  // The window's id goes along as user data, so that a message at the port can be traced to its
  // window.
  AppIcon *icon =
      AddAppIconA(0, window->id, FilePart(driver->app_name), &driver->app_port, nullptr, driver->default_icon, nullptr);
  DriverData(window)->app_icon = icon;
  if (!icon) MOS_TRACE("[Failed to add AppIcon");
  return icon;
}

static void Iconify(VYR_VideoDevice *device, VYR_Window *window) {
  if (!DriverData(window)) return;
  if (IsIconified(window)) return MOS_TRACE("Window '%s' is already iconified", window->title);
  if (window->flags & VYR_WINDOW_FULLSCREEN) return MOS_TRACE("Window '%s' is into fullscreen", window->title);
  if (window->flags & VYR_WINDOW_HIDDEN) return;  // the application's wish; an icon would bring it back
  // The icon comes before the concealing. If it can't be made, a window on the screen simply stays
  // there instead of vanishing with no way back.
  if (!AddIcon(DriverData(device), window)) {
    // One that was to appear as an icon can't be seen yet.
    const Window *win = SystemWindow(window);
    if (!win || !MOS_GetAttr(win, WA_Opaqueness)) MOS_RevealWindow(device, window);
    return;
  }
  MOS_TRACE("iconifying '%s' - window=%p", window->title, static_cast<void *>(window));
  const WindowRef ref(window);
  // Buttons held down over this window are cut loose from it before it goes out of sight.
  MOS_LoseButtons(DriverData(device), SystemWindow(window));
  MOS_ConcealWindow(device, window);
  VYR_SendWindowEvent(ref.Get(), VYR_EVENT_WINDOW_MINIMIZED, 0, 0);
}

static void Uniconify(VYR_VideoDevice *device, VYR_Window *window) {
  if (!DriverData(window) || !IsIconified(window))
    return MOS_TRACE("Window '%s' isn't in iconified (minimized) state", window->title);
  const WindowRef ref(window);
  // The icon has to go before the check below, because IsIconified counts an icon even when the
  // minimized flag is off.
  MOS_RemoveAppIcon(DriverData(window));
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_RESTORED, 0, 0);
  // The handler of the event may have destroyed the window or turned it into an icon again; then
  // it must not be revealed.
  if (ref.Get() && !IsIconified(window)) MOS_RevealWindow(device, window);
}

void MOS_IconifyWindow(VYR_VideoDevice *device, VYR_Window *window) {
  if (window) return Iconify(device, window);
  ForEachWindow([device](VYR_Window *each) {
    // Null means every window, except adopted ones: those become icons only when named.
    if (!(each->flags & VYR_WINDOW_EXTERNAL)) Iconify(device, each);
  });
}

void MOS_UniconifyWindow(VYR_VideoDevice *device, VYR_Window *window) {
  if (window) return Uniconify(device, window);
  ForEachWindow([device](VYR_Window *each) {
    // Only windows with an icon are asked, so one that is minimized but has no icon stays as it
    // is.
    if (DriverData(each) && DriverData(each)->app_icon) Uniconify(device, each);
  });
}

static int TitleBarHeight(Screen *screen) {
  DrawInfo *info = GetScreenDrawInfo(screen);
  auto height = info ? int(GetSkinInfoAttrA(info, SI_ScreenTitlebarHeight, nullptr)) : 0;
  // Each DrawInfo obtained has to be given back to its screen. If there was none, the height
  // counts as 0.
  if (info) FreeScreenDrawInfo(screen, info);
  return height;
}

// A full screen becomes an icon as well, and is one again when it comes back.
void MOS_MinimizeWindow(VYR_VideoDevice *device, VYR_Window *window) {
  if (!(window->flags & VYR_WINDOW_FULLSCREEN) || !DriverData(device)->default_icon)
    return MOS_IconifyWindow(device, window);
  const WindowRef ref(window);
  // A copy, because LeaveFullscreen empties the mode in the window and the request at the end
  // needs it again.
  const VYR_DisplayMode mode = window->requested_fullscreen_mode;
  // Iconify turns away a window on the full screen, so it has to leave that first.
  VYR_SetWindowFullscreen(window, false);
  if (!ref.Gone()) MOS_IconifyWindow(device, window);
  if (ref.Gone()) return;
  window->requested_fullscreen_mode = mode;
  VYR_SetWindowFullscreen(window, true);
}

void MOS_MaximizeWindow(VYR_VideoDevice *device, VYR_Window *window) {
  const WindowRef ref(window);
  if (DriverData(window) && IsIconified(window)) Uniconify(device, window);
  // Fetched only now, since coming back from the icon may have opened the system window or
  // destroyed the window.
  const Window *win = SystemWindow(ref.Get());
  if (!win) return;
  if (window->flags & VYR_WINDOW_FULLSCREEN)
    return MOS_TRACE("What ?? you are with fullscreen mode! why ask MAXIMIZE?");
  // The window starts one row below the screen's title bar. On a 1920x1080 screen with a bar of 20
  // and borders of 4 left, 4 right, 20 top and 4 bottom, top is 21, w is 1912 and h is 1080 - 21 -
  // 24 = 1035.
  int top = TitleBarHeight(win->screen) + 1;
  int w = win->screen->Width - win->BorderLeft - win->BorderRight;
  int h = win->screen->Height - top - win->BorderTop - win->BorderBottom;
  // A maximum of 0 means that there is no limit.
  if (window->max_w) w = std::min(w, window->max_w);
  if (window->max_h) h = std::min(h, window->max_h);
  MOS_TRACE("Maximizing '%s' at %d %d to w=%d h=%d", window->title, 0, top, w, h);
  // This also stores the box in `windowed`, so the window opens maximized if it has to be opened
  // anew.
  MOS_MoveSizeWindow(window, {0, top, w, h});
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_MAXIMIZED, 0, 0);
}

VYR_Rect MOS_ToScreen(VYR_Rect screen, const VYR_Rect &place) {
  VYR_Rect common;
  // Turns a place on the desktop into one on a screen. If the place doesn't touch the given
  // screen, it is measured from the display it belongs to: with the screen at 0 to 1919 and
  // another display beginning at 1920, an x of 2000 becomes 80 instead of a place off the edge.
  if (!VYR_GetRectIntersection(&place, &screen, &common)) VYR_GetDisplayBounds(VYR_GetDisplayForRect(&place), &screen);
  return {place.x - screen.x, place.y - screen.y, place.w, place.h};
}

void MOS_RestoreWindow(VYR_VideoDevice *device, VYR_Window *window) {
  MOS_TRACE("wnd 0x%08lx", long(SystemWindow(window)));
  if (!DriverData(window)) return;
  // Comes before the maximized state: a window can be both, and then returns from its icon still
  // maximized.
  if (IsIconified(window)) {
    MOS_TRACE("Restoring iconified '%s'", window->title);
    return Uniconify(device, window);
  }
  if (!(window->flags & VYR_WINDOW_MAXIMIZED)) return MOS_TRACE("Don't know what to do");
  // The reference stays good, as MOS_MoveSizeWindow writes to `windowed` and not to `floating`.
  const VYR_Rect &box = window->floating;
  MOS_TRACE("Restoring '%s' to x %d, y %d, w %d, h %d", window->title, box.x, box.y, box.w, box.h);
  VYR_Rect screen = {};
  VYR_GetDisplayBounds(MOS_GetDisplayForWindow(device, window), &screen);
  MOS_MoveSizeWindow(window, MOS_ToScreen(screen, box));
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_RESTORED, 0, 0);
}

// Full screen. The window keeps its former place in `windowed`, which nothing changes meanwhile.

static VYR_DisplayID FindTarget(VYR_Window *window, const VYR_VideoDisplay *display, FullscreenOperation operation) {
  VYR_DisplayID requested = window->requested_fullscreen_mode.displayID;
  VYR_DisplayID current = window->current_fullscreen_mode.displayID, given = display ? display->id : 0;
  VYR_DisplayID id = 0;
  auto take = [&id](VYR_DisplayID candidate) {
    // The first candidate that isn't 0 wins, so the order of the calls is the order of preference.
    // With pending 0, the window on display 2 and display 1 requested, the result is 2.
    if (!id) id = candidate;
  };
  if (operation == kLeaveFullscreen) {  // to where it came from
    const VYR_Rect &place = window->windowed;
    take(VYR_GetDisplayForPositionRect(place.x, place.y, place.w, place.h));
  } else {
    take(window->pending_displayID);
    take(VYR_GetDisplayForWindow(window));
    take(requested);
    take(current);
  }
  take(given);
  // The choice may name a display that no longer exists. The caller's display then takes its
  // place, if there is one.
  return given && !VYR_GetVideoDisplay(id) ? given : id;
}

// Reports the size that the new window got; kFullscreenFailed if there is none.
static FullscreenResult ReportSize(VYR_VideoDevice *device, const WindowRef &ref) {
  if (ref.Gone()) return kFullscreenDone;
  const Window *win = SystemWindow(ref.Get());
  // A minimized window has none by design and gets it when it is revealed, so that is no failure.
  if (!win) return ref.Get()->flags & VYR_WINDOW_MINIMIZED ? kFullscreenDone : kFullscreenFailed;
  MOS_TRACE("Force to inform VYR about window size %d x %d", InnerBox(win).w, InnerBox(win).h);
  MOS_ReportGeometry(device, ref.Get());
  return kFullscreenDone;
}

// Whether there is nothing left to do: the screen's mode may have changed with the window on it.
static bool FillsScreen(VYR_VideoDevice *device, VYR_Window *window, VYR_DisplayID target) {
  const Window *win = SystemWindow(window);
  if (!win || !(window->flags & VYR_WINDOW_FULLSCREEN)) return false;
  const Screen *custom = MOS_CustomScreenFor(device, window, target);
  const VYR_Rect inner = InnerBox(win);
  // Without a custom screen for this window, any screen on the target display will do. The inner
  // size must match exactly, or the window has to be opened anew.
  return (!custom || win->screen == custom) && MOS_GetDisplayForWindow(device, window) == target &&
         inner.w == win->screen->Width && inner.h == win->screen->Height;
}

// The pointer stayed where it was, but is elsewhere in the window now, or beside it.
static void FindPointer(const WindowRef &ref) {
  const Window *win = SystemWindow(ref.Get());
  // In relative mode only the steps of the mouse count, not where the pointer is.
  if (!win || VYR_MouseRelativeModeEnabled()) return;
  // MouseX and MouseY count from the outer corner, the library's places from inside the borders.
  const auto x = float(win->MouseX - win->BorderLeft), y = float(win->MouseY - win->BorderTop);
  if (VYR_UpdateMouseFocus(ref.Get(), false, x, y) && !ref.Gone()) VYR_SendMouseWarp(0, ref.Get(), 0, x, y);
}

static FullscreenResult EnterFullscreen(VYR_VideoDevice *device, VYR_Window *window, VYR_DisplayID target) {
  const WindowRef ref(window);
  // Nothing opens on this path, so the pending display has to be cleared here instead of in
  // MOS_CreateSystemWindow.
  if (FillsScreen(device, window, target)) return window->pending_displayID = 0, ReportSize(device, ref);
  // Noted before the flag is taken away below; LeaveFullscreen puts it back from here.
  if (window->flags & VYR_WINDOW_MAXIMIZED) DriverData(window)->was_maximized = true;
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_ENTER_FULLSCREEN, 0, 0);
  if (!DriverData(ref.Get())) return kFullscreenDone;
  window->flags &= ~VYR_WINDOW_MAXIMIZED;
  if (target) {
    MOS_TRACE("ENTER/UPDATE: forcing pending_displayID=%d", int(target));
    window->pending_displayID = target;
    window->requested_fullscreen_mode.displayID = window->current_fullscreen_mode.displayID = target;
  }
  MOS_RecreateWindow(device, window);
  FullscreenResult result = ReportSize(device, ref);
  if (SystemWindow(ref.Get())) VYR_SetMouseFocus(window);
  FindPointer(ref);
  return result;
}

static FullscreenResult LeaveFullscreen(VYR_VideoDevice *device, VYR_Window *window, VYR_DisplayID target) {
  const WindowRef ref(window);
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_LEAVE_FULLSCREEN, 0, 0);
  if (!DriverData(ref.Get())) return kFullscreenDone;
  // `windowed` still holds the maximized box, so the new window opens at that size and the flag
  // matches it.
  if (DriverData(window)->was_maximized) window->flags |= VYR_WINDOW_MAXIMIZED;
  DriverData(window)->was_maximized = false;
  if (target) {
    MOS_TRACE("LEAVE: forcing pending_displayID=%d", int(target));
    window->pending_displayID = target;
  }
  // Intuition can't close a screen that has a window on it, so the window goes first.
  // MOS_RecreateWindow then finds nothing to close and only opens.
  MOS_CloseWindow(device, window);
  MOS_LeaveCustomScreen(device);
  if (!ref.Gone()) MOS_RecreateWindow(device, window);
  FullscreenResult result = ReportSize(device, ref);
  // Emptied so that the next choice in FindTarget doesn't fall back on the displays of this stay.
  if (!ref.Gone()) window->requested_fullscreen_mode = window->current_fullscreen_mode = {};
  FindPointer(ref);
  return result;
}

FullscreenResult MOS_SetWindowFullscreen(VYR_VideoDevice *device, VYR_Window *window, VYR_VideoDisplay *display,
                                         FullscreenOperation operation) {
  if (window->is_destroying)
    return MOS_TRACE("Window '%s' is being destroyed, mode change ignored", window->title), kFullscreenDone;
  if (window->flags & VYR_WINDOW_EXTERNAL) {
    MOS_TRACE("Native window '%s' (%p), mode change ignored", window->title, static_cast<void *>(SystemWindow(window)));
    return kFullscreenDone;
  }
  bool leave = operation == kLeaveFullscreen;
  if (!DriverData(window) || (leave && !(window->flags & VYR_WINDOW_FULLSCREEN))) return kFullscreenDone;
  VYR_DisplayID target = FindTarget(window, display, operation);
  // Indexed by the operation, so the order must follow the values of FullscreenOperation.
  constexpr const char *kNames[] = {"leave fullscreen", "enter fullscreen", "update"};
  MOS_TRACE("FS: op=%s, orig_display=%d forced_display=%d (req=%d cur=%d pending=%d target=%d)", kNames[operation],
            int(display ? display->id : 0), int(target), int(window->requested_fullscreen_mode.displayID),
            int(window->current_fullscreen_mode.displayID), int(window->pending_displayID), int(target));
  // An update takes the same way as entering: FillsScreen decides whether anything has to be
  // reopened.
  return leave ? LeaveFullscreen(device, window, target) : EnterFullscreen(device, window, target);
}
