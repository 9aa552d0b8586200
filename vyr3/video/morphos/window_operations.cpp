// What the video core asks of an open window. The thread that started video.
//
// A hidden window stays open and is fully transparent, so it keeps its place.
#include <proto/charsets.h>
#include <vyr3/math.h>
#include <vyr3/timer.h>

#include "base/numbers.h"
#include "base/owner.h"
#include "events/keyboard_p.h"
#include "morphos_p.h"

// Carries out what is asked of a window: title, place and size, mouse grab, opacity, showing and
// hiding, style. What Intuition can change in place goes to the open system window, while a move
// to another public screen or a change of style goes through MOS_RecreateWindow. Three boxes take
// part: `pending` holds what is asked for, `windowed` is where the window opens next, and
// `floating` is where it returns to from the maximized state. Sending an event can end with the
// window destroyed, so a WindowRef is taken beforehand and asked afterwards.
void MOS_SetWindowTitle(VYR_VideoDevice *device, VYR_Window *window) {
  MOS_WindowData *data = DriverData(window);
  if (!data) return;
  // The new title is complete before the old one is touched, so a failed conversion leaves the
  // window with the title it has.
  OwnedMemory<char> title(MOS_ConvertFromUTF8(window->title, MIBENUM_UTF8, MIBENUM_SYSTEM));
  if (!title) return;
  MOS_TRACE("%s to %s (0x%08lx)", window->title, title.Get(), long(data->win));
  // An adopted window keeps the screen title that its owner gave it.
  const char *screen_title = window->flags & VYR_WINDOW_EXTERNAL ? kSameTitle : title.Get();
  if (data->win) SetWindowTitles(data->win, title.Get(), screen_title);
  VYR_FreeMemory(data->title);  // only now: it was on the screen
  data->title = title.Take();
}

bool MOS_SetWindowIcon(VYR_VideoDevice *device, VYR_Window *window, VYR_Surface *icon) { return NotSupported(); }

bool MOS_GetWindowBordersSize(VYR_VideoDevice *device, VYR_Window *window, int *top, int *left, int *bottom,
                              int *right) {
  const Window *win = SystemWindow(window);
  auto give = [win](int *size, int8_t Window::*border) {
    // A caller may pass null for a side it doesn't need. A window that isn't open reports 0 on
    // each side and still succeeds.
    if (size) *size = win ? win->*border : 0;
  };
  give(top, &Window::BorderTop);
  give(left, &Window::BorderLeft);
  give(bottom, &Window::BorderBottom);
  give(right, &Window::BorderRight);
  return true;
}

void MOS_SetWindowMinMaxSize(VYR_VideoDevice *device, VYR_Window *window) {
  // Nothing is lost if the window isn't open yet: Furnish sets the same limits when it opens.
  if (SystemWindow(window) && window->flags & VYR_WINDOW_RESIZABLE) MOS_SetWindowLimits(window, SystemWindow(window));
}

bool MOS_SyncWindow(VYR_VideoDevice *device, VYR_Window *window) {
  const WindowRef ref(window);
  // The requested box gets its chance to arrive first, so that the pump below can already deliver
  // the messages about it.
  if (SystemWindow(window)) MOS_WaitForWindowBox(DriverData(window));
  MOS_PumpEvents(device);
  if (ref.Get()) MOS_ReportGeometry(device, window);  // what came of it, if no message has told
  return true;
}

void MOS_WindowToFront(Window *win) {
  MOS_TRACE("wnd 0x%08lx", long(win));
  WindowToFront(win);
  ActivateWindow(win);
}

void MOS_RaiseWindow(VYR_VideoDevice *device, VYR_Window *window) {
  Window *win = SystemWindow(window);
  MOS_TRACE("wnd 0x%08lx", long(win));
  if (!win) return;
  // Bringing the window forward only orders it within its own screen, and that screen may lie
  // behind others.
  if (window->flags & VYR_WINDOW_FULLSCREEN) ScreenToFront(win->screen);
  MOS_WindowToFront(win);
}

// Place and size.

static void SetPlace(VYR_Rect *box, const VYR_Rect &wanted) {
  box->x = wanted.x;
  box->y = wanted.y;
}
static void SetSize(VYR_Rect *box, const VYR_Rect &wanted) {
  box->w = wanted.w;
  box->h = wanted.h;
}

void MOS_MoveSizeWindow(VYR_Window *window, const VYR_Rect &box) {
  MOS_WindowData *data = DriverData(window);
  if (!data || !data->win) return;
  // A side that is kSame is left out of the request, so a pure move doesn't disturb the size and
  // the other way round.
  auto wish = [](uint32_t tag, int value) { return TagIf(value != kSame, tag, value); };
  const TagItem tags[] = {wish(WA_Left, box.x),
                          wish(WA_Top, box.y),
                          wish(WA_InnerWidth, box.w),
                          wish(WA_InnerHeight, box.h),
                          {TAG_DONE, 0}};
  SetAttrsA(data->win, tags);
  // Requests add up while one is still open. A move to 10,20 followed by a size of 640x480 leaves
  // {10, 20, 640, 480} in `asked`, and MOS_WaitForWindowBox then waits for all four sides.
  if (!data->box_pending) data->asked = {kSame, kSame, kSame, kSame};
  for (int VYR_Rect::*side : {&VYR_Rect::x, &VYR_Rect::y, &VYR_Rect::w, &VYR_Rect::h}) {
    if (box.*side != kSame) data->asked.*side = box.*side;
  }
  data->box_pending = true;

  // It may have to open anew before it has reported that.
  const MOS_DisplayData *display =
      DriverData(VYR_GetVideoDisplay(MOS_GetDisplayForWindow(VYR_GetVideoDevice(), window)));
  // The box counts from the screen's corner, `windowed` from the desktop's: on a display that
  // begins at 1920, an x of 100 is kept as 2020. FindBox relies on this when the window opens
  // again. `floating` stays untouched, so a maximized window still knows its former box.
  if (box.x != kSame) window->windowed.x = box.x + (display ? display->x : 0), window->windowed.y = box.y;
  if (box.w != kSame) SetSize(&window->windowed, box);
}

// To the public screen of another display: only a new window can go there.
static void MoveToDisplay(VYR_VideoDevice *device, VYR_Window *window, VYR_DisplayID display) {
  const WindowRef ref(window);
  // MOS_RecreateWindow fills this in only when it is 0, so setting it first decides where the new
  // window opens.
  window->pending_displayID = display;
  MOS_RecreateWindow(device, window);
  // The new window may have failed to open, and a hidden one must not draw the user's input to
  // itself.
  if (!SystemWindow(ref.Get()) || window->flags & VYR_WINDOW_HIDDEN) return;
  DriverData(window)->activate_pending = true;
  MOS_ActivatePendingWindow(DriverData(device), DriverData(window));
}

bool MOS_SetWindowPosition(VYR_VideoDevice *device, VYR_Window *window) {
  // Copied now, because the calls below may change `pending` before the last event reports the
  // place.
  const int x = window->pending.x, y = window->pending.y;
  const WindowRef ref(window);
  VYR_DisplayID current = VYR_GetDisplayForWindow(window);
  VYR_DisplayID target = window->pending_displayID ? window->pending_displayID : current;
  bool changes = target && current && target != current;
  // Also where it comes back to: from full screen, or from a maximized state that was taken back while it was hidden.
  const MOS_WindowData *data = DriverData(window);
  // `windowed` then holds the maximized box. On the same display that box must survive the move,
  // or the window would come back from full screen at full size but in the wrong place.
  const bool stays_maximized = data && data->was_maximized && VYR_GetDisplayForRect(&window->windowed) == target;
  if (!stays_maximized) SetPlace(&window->windowed, window->pending);
  if (!(VYR_GetWindowFlags(window) & VYR_WINDOW_MAXIMIZED)) SetPlace(&window->floating, window->pending);
  if (window->flags & VYR_WINDOW_FULLSCREEN) {
    // A window on the full screen doesn't move. The place is only remembered for later, so no
    // report of a move is to be waited for.
    window->last_position_pending = false;
    if (changes) VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_DISPLAY_CHANGED, int(target), 0);
    return true;
  }
  // An adopted window can't be opened anew, and on the custom screen there is no other public
  // screen to go to.
  bool stays = window->flags & VYR_WINDOW_EXTERNAL || DriverData(device)->custom_screen;
  if (changes && !stays && SystemWindow(window)) {
    MoveToDisplay(device, window, target);
  } else {
    // Without a target the bounds stay at zero and the place is taken as it is. With a display
    // that begins at 1920, an x of 2000 becomes 80 on its screen.
    VYR_Rect bounds = {};
    if (target) VYR_GetDisplayBounds(target, &bounds);
    MOS_MoveSizeWindow(window, {x - bounds.x, y - bounds.y, kSame, kSame});
    if (changes) VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_DISPLAY_CHANGED, int(target), 0);
  }
  VYR_SendWindowEvent(ref.Get(), VYR_EVENT_WINDOW_MOVED, x, y);
  return true;
}

void MOS_SetWindowSize(VYR_VideoDevice *device, VYR_Window *window) {
  const MOS_WindowData *data = DriverData(window);
  const Window *win = SystemWindow(window);
  SetSize(&window->floating, window->pending);
  if (window->flags & VYR_WINDOW_FULLSCREEN) {  // for when it comes back
    // If the window was maximized before, `windowed` is its maximized box and must stay so; the
    // new size then lives in `floating` alone.
    if (!data || !data->was_maximized) SetSize(&window->windowed, window->pending);
    window->last_size_pending = false;
    return;
  }
  // A minimized window may be maximized behind its icon. One that isn't open will be so after it has opened.
  const bool minimized = window->flags & VYR_WINDOW_MINIMIZED;
  const bool maximized = (minimized ? window->pending_flags : window->flags) & VYR_WINDOW_MAXIMIZED;
  if (!win && (minimized || !maximized)) return SetSize(&window->windowed, window->pending);
  // A maximized window keeps its present size. The new one waits in `floating` until
  // MOS_RestoreWindow uses it.
  if (!win || maximized) return;
  VYR_Rect inner = InnerBox(win);
  // A request for the size it already has would change nothing, so the wait for a new size ends
  // here.
  if (inner.w == window->pending.w && inner.h == window->pending.h)
    window->last_size_pending = false;
  else
    MOS_MoveSizeWindow(window, {kSame, kSame, window->pending.w, window->pending.h});
}

// The mouse.

void MOS_UpdateWindowGrabState(MOS_WindowData *data) {
  // Needs an open window. The wish alone isn't enough: the grab holds only while the window is
  // active and not on the full screen, so this has to run again whenever one of these changes.
  bool grab =
      data->grab_wanted && data->win->Flags & WFLG_WINDOWACTIVE && !(data->window->flags & VYR_WINDOW_FULLSCREEN);
  // Keeps WM_ObtainEvents and WM_ReleaseEvents in pairs, however often this is called.
  if (grab == data->grab_active) return;
  DoMethod(data->win, grab ? WM_ObtainEvents : WM_ReleaseEvents);
  data->grab_active = grab;
}

bool MOS_SetWindowGrab(VYR_VideoDevice *device, VYR_Window *window, bool grabbed) {
  MOS_WindowData *data = DriverData(window);
  if (!data || !data->win || data->grab_wanted == grabbed) return true;
  MOS_TRACE("grabbed=%d", grabbed);
  data->grab_wanted = grabbed;
  // A message may tell of an activation that is over: two windows would take it from each other for ever.
  bool asked = !DriverData(device)->in_hand;
  // Activation may come later than this call. In that case the update below leaves the grab off,
  // and the next one that finds the window active turns it on.
  if (asked && grabbed && !(data->win->Flags & WFLG_WINDOWACTIVE)) ActivateWindow(data->win);
  MOS_UpdateWindowGrabState(data);
  return true;
}

// Visibility.

static uint32_t ToOpaqueness(float opacity) {
  // Written as a negation so that NaN, too, ends up opaque. Below that, 0.5 gives 0.5 * 2^32 =
  // 0x80000000. Exactly 1 gives 2^32, one more than the type can hold, which is why the conversion
  // has to saturate.
  if (!(opacity <= 1)) return UINT32_MAX;
  return SaturateToInt<uint32_t>(double(opacity) * 0x1p32);
}

uint32_t MOS_Opaqueness(const VYR_Window *window) {
  return window->flags & VYR_WINDOW_HIDDEN ? 0 : ToOpaqueness(window->opacity);
}

bool MOS_SetOpaqueness(Window *win, uint32_t value) {
  const TagItem tags[] = {Tag(WA_Opaqueness, value), {TAG_DONE, 0}};
  if (!SetAttrsA(win, tags)) return true;
  MOS_TRACE("Failed to set window opaqueness to %lu", long(value));
  return false;
}

bool MOS_SetWindowOpacity(VYR_VideoDevice *device, VYR_Window *window, float opacity) {
  Window *win = SystemWindow(window);
  if (!win || window->flags & VYR_WINDOW_HIDDEN) return true;  // it counts once the window is shown
  MOS_TRACE("set window opaqueness to %lu", long(ToOpaqueness(opacity)));
  return MOS_SetOpaqueness(win, ToOpaqueness(opacity));
}

static bool IsVisible(const VYR_Window *window) {
  return SystemWindow(window) && !(window->flags & (VYR_WINDOW_HIDDEN | VYR_WINDOW_MINIMIZED));
}

void MOS_RevealWindow(VYR_VideoDevice *device, VYR_Window *window) {
  const WindowRef ref(window);
  // A window that was created minimized has no system window until now.
  if (!SystemWindow(window) && !MOS_CreateSystemWindow(device, window)) return;
  // What waited for this moment happens now: it may go to full screen, or become an icon.
  VYR_SendWindowEvent(ref.Get(), VYR_EVENT_WINDOW_SHOWN, 0, 0);
  // Whoever handled the event may have hidden, minimized or destroyed the window. The same holds
  // after the next event.
  if (!IsVisible(ref.Get())) return;
  MOS_SetOpaqueness(SystemWindow(window), MOS_Opaqueness(window));
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_EXPOSED, 0, 0);
  if (!IsVisible(ref.Get())) return;
  if (window->flags & VYR_WINDOW_FULLSCREEN) ScreenToFront(SystemWindow(window)->screen);
  ActivateWindow(SystemWindow(window));
  VYR_SetKeyboardFocus(window);
  VYR_SetCursor(nullptr);
}

void MOS_ShowWindow(VYR_VideoDevice *device, VYR_Window *window) {
  if (!DriverData(window)) return;
  // One that shall become an icon at once is never seen.
  if (!(window->pending_flags & VYR_WINDOW_MINIMIZED)) MOS_RevealWindow(device, window);
}

// The user goes on in another window: the one above, or the newest.
static void PassActivationOn(VYR_VideoDevice *device, const VYR_Window *from) {
  // Only the active window has an activation to give away. Otherwise hiding a window in the
  // background would take the user out of the one in use.
  if (!SystemWindow(from) || !(SystemWindow(from)->Flags & WFLG_WINDOWACTIVE)) return;
  const VYR_Window *next = from->parent;
  if (!next || !IsVisible(next)) next = device->windows;
  while (next && !IsVisible(next)) next = next->next;
  if (next) ActivateWindow(SystemWindow(next));
}

void MOS_ConcealWindow(VYR_VideoDevice *device, VYR_Window *window) {
  const WindowRef ref(window);
  // Transparent first, so that the window is out of sight before the application hears of it.
  if (SystemWindow(window)) MOS_SetOpaqueness(SystemWindow(window), 0);
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_HIDDEN, 0, 0);
  if (!ref.Gone()) MOS_LeaveCustomScreen(device);
  if (!ref.Gone()) PassActivationOn(device, window);
}

void MOS_HideWindow(VYR_VideoDevice *device, VYR_Window *window) {
  // A window that is being destroyed is about to close, so it needs no concealing and no event.
  if (SystemWindow(window) && !window->is_destroying) MOS_ConcealWindow(device, window);
}

static void Pulse(Window *win) {
  constexpr uint32_t kAllBytes = 0x01010101;
  // Read before the first change and put back after the last, so a translucent window doesn't end
  // up opaque.
  auto opaqueness = uint32_t(MOS_GetAttr(win, WA_Opaqueness));
  uint64_t start = VYR_GetTicks();
  for (uint64_t passed = 0; passed <= 200; passed = VYR_GetTicks() - start) {
    // The sine completes a turn every 100 ticks, so 200 ticks make two pulses. The value runs from
    // 1 to 255, and the factor copies it into all four bytes: 128 becomes 0x80808080. The caller
    // is held up for the whole time.
    MOS_SetOpaqueness(win, uint32_t(127 * VYR_SineFloat(float(passed) * 3.14159f / 50) + 128) * kAllBytes);
    VYR_Delay(1);
  }
  MOS_SetOpaqueness(win, opaqueness);
}

bool MOS_FlashWindow(VYR_VideoDevice *device, VYR_Window *window, VYR_FlashOperation operation) {
  Window *win = SystemWindow(window);
  if (!win) return false;
  // A window that can't be seen isn't brought back just to flash.
  if (!IsVisible(window)) return true;
  WindowToFront(win);
  if (operation == VYR_FLASH_BRIEFLY || operation == VYR_FLASH_UNTIL_FOCUSED) Pulse(win);
  ActivateWindow(win);
  return true;
}

// Style.

void MOS_ChangeWindowStyle(VYR_VideoDevice *device, VYR_Window *window, bool on) {
  MOS_WindowData *data = DriverData(window);
  if (!data) return;
  // Without this, leaving the full screen would mark a window as maximized that can no longer be
  // resized.
  if (!(window->flags & VYR_WINDOW_RESIZABLE)) data->was_maximized = false;
  // StyleOf and ReportsOf are read only while a window opens, so new flags need a new system
  // window.
  MOS_RecreateWindow(device, window);
}

// Turning such a feature off succeeds, since there is nothing to undo. Only turning it on is
// refused.
bool MOS_UnsupportedWindowOp(VYR_Window *window, bool enabled) { return !enabled || NotSupported(); }
