// Position, size and limits of windows. Setters ask the driver, whose reports then change the record. The video thread.
#include <algorithm>

#include "base/numbers.h"
#include "displays_p.h"
#include "events/events_p.h"
#include "events/window_ref_p.h"
#include "window_p.h"

// Getters write to outputs that are not null.
template <class T>
static bool Answer(T *first, T *second, T first_value, T second_value) {
  if (first) *first = first_value;
  if (second) *second = second_value;
  return true;
}

// What the window's size will be when all requests are granted.
static const VYR_Rect &WantedSize(VYR_Window *window) {
  if (window->last_size_pending) return window->pending;
  // One whose maximized state was taken back while it was hidden still is as large as that.
  return VYR_GetWindowFlags(window) & VYR_WINDOW_MAXIMIZED ? window->windowed : window->floating;
}

// Replaces centred coordinates; the display that they name, or the window's own, takes the window.
static bool Centre(VYR_Window *window, VYR_DisplayID display, int *x, int *y) {
  // WantedSize counts a size that is still pending, so a window resized and then centred in one go
  // is centred with its new size.
  const VYR_Rect &size = WantedSize(window);
  bool centre_x = IsCenteredPosition(*x), centre_y = IsCenteredPosition(*y);
  // The lower 16 bits of a centred coordinate name a display, and x is looked at first: 0x2FFF0003
  // in x picks display 3 whatever y names. With 0 in those bits the display passed in stays.
  if (centre_x && *x & 0xFFFF)
    display = *x & 0xFFFF;
  else if (centre_y && *y & 0xFFFF)
    display = *y & 0xFFFF;
  if (!display || !VYR_GetVideoDisplay(display)) display = VYR_GetPrimaryDisplay();
  window->pending_displayID = display;
  VYR_Rect bounds;
  if (!GetCenteringBounds(display, size.w, size.h, &bounds)) return false;
  // Only an axis that asked for it is replaced. On bounds that start at 0 and are 1920 wide, a
  // window of 800 gets x = (1920 - 800) / 2 = 560.
  if (centre_x) *x = bounds.x + (bounds.w - size.w) / 2;
  if (centre_y) *y = bounds.y + (bounds.h - size.h) / 2;
  return true;
}

// x and y are copies, so turning a popup's coordinates into desktop ones here leaves the caller's
// relative. The rectangle of the wanted size decides only when no display is found by the point
// itself.
static VYR_DisplayID DisplayAt(VYR_Window *window, int x, int y) {
  const VYR_Rect &size = WantedSize(window);
  VYR_RelativeToGlobalForWindow(window, x, y, &x, &y);
  VYR_DisplayID display = VYR_GetDisplayAtOrigin(x, y);
  return display ? display : VYR_GetDisplayForPositionRect(x, y, size.w, size.h);
}

// Records the request in pending and passes it to the driver; window->x and window->y aren't
// written here. True means that the driver took the request, not that the window has moved
// already.
bool VYR_SetWindowPosition(VYR_Window *window, int x, int y) {
  if (!CheckWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  VYR_DisplayID display = VYR_GetDisplayForWindow(window);
  window->pending_displayID = 0;
  // Undefined axes are settled first, so that their marker value reaches neither DisplayAt nor the
  // driver as a coordinate.
  if (IsUndefinedPosition(x)) x = window->windowed.x;
  if (IsUndefinedPosition(y)) y = window->windowed.y;
  // One centred axis is enough for Centre, which then leaves the other as it is.
  if (!IsCenteredPosition(x) && !IsCenteredPosition(y))
    window->pending_displayID = DisplayAt(window, x, y);
  else if (!Centre(window, display, &x, &y))
    return false;

  window->pending.x = x;
  window->pending.y = y;
  // In full screen, with a driver that has no sync_window, the position also goes straight into
  // the windowed and floating geometry instead of waiting in pending alone.
  if (!device->sync_window && window->flags & VYR_WINDOW_FULLSCREEN) {
    window->windowed.x = window->floating.x = x;
    window->windowed.y = window->floating.y = y;
  }
  window->undefined_x = window->undefined_y = false;
  window->last_position_pending = true;
  // The driver's call may run watchers that destroy the window. Get is called after it and then
  // gives null, which Settle accepts.
  const WindowRef ref(window);
  return device->set_window_position(device, window) && Settle(ref.Get());
}

bool VYR_GetWindowPosition(VYR_Window *window, int *x, int *y) {
  if (!CheckWindow(window)) return false;
  // A full-screen window answers with the origin of its display. The bounds start as zeros, so
  // there is a defined answer even if they aren't filled in.
  if (window->flags & VYR_WINDOW_FULLSCREEN) {
    VYR_Rect bounds = {};
    VYR_GetDisplayBounds(VYR_GetDisplayForWindow(window), &bounds);
    return Answer(x, y, bounds.x, bounds.y);
  }
  // A hidden window gives back the position last asked for, so that a caller can read what it has
  // set before the window is shown.
  if (window->flags & VYR_WINDOW_HIDDEN && window->last_position_pending)
    return Answer(x, y, window->pending.x, window->pending.y);
  return Answer(x, y, window->x, window->y);
}

// Shrinks one side and leaves the other: with max_aspect 1.5, 800x400 has aspect 2 and becomes
// 600x400; with min_aspect 2, 400x400 becomes 400x200. A bound of 0 or less is none. The height
// must not be 0 on entry, as it divides. A side may round down to 0, which FitLimits lifts to 1
// afterwards.
static void FitAspect(const VYR_Window *window, int *w, int *h) {
  float aspect = float(*w) / float(*h);
  if (window->max_aspect > 0 && aspect > window->max_aspect)
    *w = SaturateToInt<int>(roundf(float(*h) * window->max_aspect));
  else if (window->min_aspect > 0 && aspect < window->min_aspect)
    *h = SaturateToInt<int>(roundf(float(*w) / window->min_aspect));
}

// A limit of 0 is none. Nothing gets smaller than a pixel.
static int FitLimits(int size, int min, int max) {
  // The maximum is applied last and so would win over the minimum; the setters below keep the two
  // from crossing.
  size = std::max({size, min, 1});
  return max ? std::min(size, max) : size;
}

// The aspect is fitted before the limits, so the limits win where both can't be met: 800x400 with
// max_aspect 1.5 gives 600x400, and a min_w of 700 then makes it 700x400, an aspect of 1.75.
bool VYR_SetWindowSize(VYR_Window *window, int w, int h) {
  if (!CheckWindow(window)) return false;
  if (w <= 0) return InvalidParameter("w");
  if (h <= 0) return InvalidParameter("h");
  FitAspect(window, &w, &h);
  window->pending.w = FitLimits(w, window->min_w, window->max_w);
  window->pending.h = FitLimits(h, window->min_h, window->max_h);
  // The driver gets no size as an argument, so the record has to hold it before the call. From
  // here on WantedSize answers with it too.
  window->last_size_pending = true;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device->set_window_size) return NotSupported();
  const WindowRef ref(window);
  device->set_window_size(device, window);
  return Settle(ref.Get());
}

bool VYR_GetWindowSize(VYR_Window *window, int *w, int *h) {
  return CheckWindow(window) && Answer(w, h, window->w, window->h);
}

// After a change of limits. A maximized window keeps the size to come back to.
static bool RenewSize(VYR_Window *window) {
  // The reference points into the record that VYR_SetWindowSize rewrites, but the numbers are
  // passed by value, so this does no harm. That call fits them to the new limits.
  const VYR_Rect &size = window->last_size_pending ? window->pending : window->floating;
  return VYR_SetWindowSize(window, size.w, size.h);
}

bool VYR_SetWindowAspectRatio(VYR_Window *window, float min_aspect, float max_aspect) {
  if (!CheckWindow(window)) return false;
  // Stored before the driver is called, since it gets only the window to read them from.
  window->min_aspect = min_aspect;
  window->max_aspect = max_aspect;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  device->set_window_aspect_ratio(device, window);
  return RenewSize(window);
}

bool VYR_GetWindowAspectRatio(VYR_Window *window, float *min_aspect, float *max_aspect) {
  return CheckWindow(window) && Answer(min_aspect, max_aspect, window->min_aspect, window->max_aspect);
}

// A maximum of 0 is never exceeded: (500, 0) is false, (500, 400) true, and (400, 400) false, so
// both limits may be equal and fix the size.
static bool Exceeds(int min, int max) { return max && min > max; }

// Everything is checked before the first write, so a refusal leaves the record and the driver as
// they were.
bool VYR_SetWindowMinimumSize(VYR_Window *window, int min_w, int min_h) {
  if (!CheckWindow(window)) return false;
  if (min_w < 0) return InvalidParameter("min_w");
  if (min_h < 0) return InvalidParameter("min_h");
  if (Exceeds(min_w, window->max_w) || Exceeds(min_h, window->max_h))
    return VYR_SetError("VYR_SetWindowMinimumSize(): Tried to set minimum size larger than maximum size");
  window->min_w = min_w;
  window->min_h = min_h;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  device->set_window_minimum_size(device, window);
  // A window below the new minimum grows here: without aspect limits, 300x200 with a minimum of
  // 400x100 asks for 400x200.
  return RenewSize(window);
}

bool VYR_SetWindowMaximumSize(VYR_Window *window, int max_w, int max_h) {
  if (!CheckWindow(window)) return false;
  if (max_w < 0) return InvalidParameter("max_w");
  if (max_h < 0) return InvalidParameter("max_h");
  // The same rule seen from the other side. A new maximum of 0 passes whatever the minimum is, and
  // lifts the limit.
  if (Exceeds(window->min_w, max_w) || Exceeds(window->min_h, max_h))
    return VYR_SetError("VYR_SetWindowMaximumSize(): Tried to set maximum size smaller than minimum size");
  window->max_w = max_w;
  window->max_h = max_h;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  device->set_window_maximum_size(device, window);
  return RenewSize(window);
}

bool VYR_GetWindowMinimumSize(VYR_Window *window, int *w, int *h) {
  return CheckWindow(window) && Answer(w, h, window->min_w, window->min_h);
}

bool VYR_GetWindowMaximumSize(VYR_Window *window, int *w, int *h) {
  return CheckWindow(window) && Answer(w, h, window->max_w, window->max_h);
}

bool VYR_GetWindowBordersSize(VYR_Window *window, int *top, int *left, int *bottom, int *right) {
  int unwanted;
  // The loop runs over the addresses of the parameters, so a null one is itself redirected to the
  // shared dummy. The driver thus gets four pointers that it can write to, and the caller reads
  // zeros if the window is invalid.
  for (int **size : {&top, &left, &bottom, &right}) {
    if (!*size) *size = &unwanted;
    **size = 0;
  }
  if (!CheckWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  return device->get_window_borders_size(device, window, top, left, bottom, right);
}

// Pixels.

static float DensityOf(VYR_Window *window) {
  // Only a full-screen window with a mode of its own goes by the display's current mode; others,
  // full-screen on the desktop included, go by the desktop mode. Without a mode, 1 makes pixels
  // equal to window units.
  VYR_DisplayID display = VYR_GetDisplayForWindow(window);
  const VYR_DisplayMode *mode = nullptr;
  if (window->flags & VYR_WINDOW_FULLSCREEN && VYR_GetWindowFullscreenMode(window))
    mode = VYR_GetCurrentDisplayMode(display);
  else
    mode = VYR_GetDesktopDisplayMode(display);
  return mode ? mode->pixel_density : 1;
}

bool VYR_GetWindowSizeInPixels(VYR_Window *window, int *w, int *h) {
  if (!CheckWindow(window)) return false;
  int pixel_w = window->w, pixel_h = window->h;
  // Rounded up, so that part of a pixel counts as a whole one: 801 at 1.5 is 1201.5 and becomes
  // 1202. A density of 1 skips the detour through float, which can't hold every large int exactly.
  if (float density = DensityOf(window); density != 1) {
    pixel_w = SaturateToInt<int>(ceilf(float(pixel_w) * density));
    pixel_h = SaturateToInt<int>(ceilf(float(pixel_h) * density));
  }
  return Answer(w, h, pixel_w, pixel_h);
}

float VYR_GetWindowPixelDensity(VYR_Window *window) {
  if (!CheckWindow(window)) return 0;
  int pixel_w;
  // Taken from the rounded width and not from the mode, so 801 at a density of 1.5 gives 1202 /
  // 801, a little above 1.5. A width of 0 gives 1 instead of a division by zero.
  return VYR_GetWindowSizeInPixels(window, &pixel_w, nullptr) && window->w > 0 ? float(pixel_w) / float(window->w) : 1;
}

float VYR_GetWindowDisplayScale(VYR_Window *window) { return CheckWindow(window) ? window->display_scale : 0; }

VYR_PixelFormat VYR_GetWindowPixelFormat(VYR_Window *window) {
  if (!CheckWindow(window)) return VYR_PIXELFORMAT_UNKNOWN;
  const VYR_DisplayMode *mode = VYR_GetCurrentDisplayMode(VYR_GetDisplayForWindow(window));
  return mode ? mode->format : VYR_PIXELFORMAT_UNKNOWN;
}

// The safe area.

bool VYR_GetWindowSafeArea(VYR_Window *window, VYR_Rect *rect) {
  if (rect) *rect = {};
  if (!CheckWindow(window)) return false;
  // An empty or negative safe_rect counts as not known, and the whole window is the answer.
  bool known = window->safe_rect.w > 0 && window->safe_rect.h > 0;
  if (rect) *rect = known ? window->safe_rect : VYR_Rect{0, 0, window->w, window->h};
  return true;
}

void VYR_UpdateWindowSafeArea(VYR_Window *window) {
  int left = window->safe_inset_left, top = window->safe_inset_top;
  // A 400x800 window with 40 at the top and 20 at the bottom gets {0, 40, 400, 740}.
  const VYR_Rect rect = {left, top, window->w - left - window->safe_inset_right,
                         window->h - top - window->safe_inset_bottom};
  const VYR_Rect &old = window->safe_rect;
  // Without a change there is no event. old refers to the record itself, so the comparison has to
  // come before the assignment.
  if (rect.x == old.x && rect.y == old.y && rect.w == old.w && rect.h == old.h) return;
  window->safe_rect = rect;
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_SAFE_AREA_CHANGED, 0, 0);
}

// The insets are kept in the window, so that VYR_OnWindowResized can work out the rectangle again
// without being told them anew. Mind the order: left, right, top, bottom.
void VYR_SetWindowSafeAreaInsets(VYR_Window *window, int left, int right, int top, int bottom) {
  window->safe_inset_left = left;
  window->safe_inset_right = right;
  window->safe_inset_top = top;
  window->safe_inset_bottom = bottom;
  VYR_UpdateWindowSafeArea(window);
}
