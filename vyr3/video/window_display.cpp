// Which display a window is on, and what follows when that changes. The video thread.
#include <initializer_list>

#include "displays_p.h"
#include "events/events_p.h"
#include "events/window_ref_p.h"
#include "window_p.h"

// Finds the display a window belongs to and acts when the answer changes. Popups keep positions
// relative to their parents, so the lookup by position first adds up the chain: a tooltip at 3 in
// a menu at 10 in a window at 100 is at 113. A driver that knows the display is believed before
// any geometry. The checks for a changed display or scale compare with values stored in the window
// and send an event only on a difference. Giving up a display also sends events, after which
// displays and windows have to be looked up again.
void VYR_RelativeToGlobalForWindow(VYR_Window *window, int x, int y, int *global_x, int *global_y) {
  for (; IsPopup(window) && window->parent; window = window->parent) {
    x += window->parent->x;
    y += window->parent->y;
  }
  if (global_x) *global_x = x;
  if (global_y) *global_y = y;
}

// Converts the point 0, 0 to get the global origin of the window's coordinates, then subtracts it.
// For a window that is not a popup the origin is 0, 0 and nothing changes.
void VYR_GlobalToRelativeForWindow(VYR_Window *window, int x, int y, int *relative_x, int *relative_y) {
  int origin_x, origin_y;
  VYR_RelativeToGlobalForWindow(window, 0, 0, &origin_x, &origin_y);
  if (relative_x) *relative_x = x - origin_x;
  if (relative_y) *relative_y = y - origin_y;
}

VYR_DisplayID VYR_GetDisplayForWindowPosition(VYR_Window *window) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  VYR_DisplayID display = device->get_display_for_window ? device->get_display_for_window(device, window) : 0;
  if (display) return display;
  // In full screen only the top left pixel counts, so a size that does not match the display
  // cannot pull the window over to a neighbour.
  bool fullscreen = window->flags & VYR_WINDOW_FULLSCREEN;
  int x, y;
  VYR_RelativeToGlobalForWindow(window, window->x, window->y, &x, &y);
  display = VYR_GetDisplayForPositionRect(x, y, fullscreen ? 1 : window->w, fullscreen ? 1 : window->h);
  return display ? display : VYR_GetPrimaryDisplay();
}

// The one that was asked for, if it is still there, or where the window will be.
static VYR_DisplayID DisplayToFill(const VYR_Window *window) {
  // The mode's display comes before the pending one, and an id whose display has gone is skipped.
  for (VYR_DisplayID display : {window->current_fullscreen_mode.displayID, window->pending_displayID})
    if (display && VYR_GetVideoDisplay(display)) return display;
  // A move or resize still under way counts as done, each on its own: a pending position may be
  // paired with the present size.
  int x = window->last_position_pending ? window->pending.x : window->x;
  int y = window->last_position_pending ? window->pending.y : window->y;
  // A window placed exactly at a display's origin is taken to mean that display, before overlap is
  // considered.
  if (VYR_DisplayID display = VYR_GetDisplayAtOrigin(x, y)) return display;
  int w = window->last_size_pending ? window->pending.w : window->w;
  int h = window->last_size_pending ? window->pending.h : window->h;
  VYR_DisplayID display = VYR_GetDisplayForPositionRect(x, y, w, h);
  return display ? display : VYR_GetPrimaryDisplay();
}

VYR_VideoDisplay *VYR_GetVideoDisplayForFullscreenWindow(VYR_Window *window) {
  return CheckWindow(window) ? VYR_GetVideoDisplay(DisplayToFill(window)) : nullptr;
}

// More than a query: each call also stores the display the window would fill in its properties, or
// clears that entry when there is none. The returned display can differ from the stored one,
// because outside exclusive full screen it goes by position.
VYR_DisplayID VYR_GetDisplayForWindow(VYR_Window *window) {
  if (!CheckWindow(window)) return 0;
  constexpr char preferred[] = "vyr2-compat.window.preferred_fullscreen_display";
  VYR_PropertiesID properties = VYR_GetWindowProperties(window);
  VYR_VideoDisplay *display = VYR_GetVideoDisplayForFullscreenWindow(window);
  if (display)
    VYR_SetNumberProperty(properties, preferred, display->id);
  else
    VYR_ClearProperty(properties, preferred);
  VYR_DisplayID exclusive = window->current_fullscreen_mode.displayID;
  return window->flags & VYR_WINDOW_FULLSCREEN && exclusive ? exclusive : VYR_GetDisplayForWindowPosition(window);
}

VYR_VideoDisplay *VYR_GetVideoDisplayForWindow(VYR_Window *window) {
  VYR_DisplayID display = VYR_GetDisplayForWindow(window);
  return display ? VYR_GetVideoDisplay(display) : nullptr;
}

void *VYR_GetDisplayDriverDataForWindow(VYR_Window *window) {
  VYR_VideoDisplay *display = VYR_GetVideoDisplayForWindow(window);
  return display ? display->driver_data : nullptr;
}

// Prefers the usable part of the display, and takes the whole of it when the window would not fit
// there. If both lookups fail the result is false.
bool GetCenteringBounds(VYR_DisplayID display, int w, int h, VYR_Rect *bounds) {
  *bounds = {};
  if (VYR_GetDisplayUsableBounds(display, bounds) && w <= bounds->w && h <= bounds->h) return true;
  return VYR_GetDisplayBounds(display, bounds);
}

VYR_VideoDisplay *FindDisplayOwnedBy(const VYR_Window *window) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  for (int i = 0; i < device->num_displays; i++)
    if (device->displays[i]->fullscreen_window == window) return device->displays[i];
  return nullptr;
}

// The owner is cleared before the mode is reset, so watchers of the mode change find the display
// free. The id is saved first because the display may be gone afterwards. If the switch fails,
// fullscreen_active stays as it was.
void ReleaseDisplay(VYR_VideoDisplay *display) {
  VYR_DisplayID id = display->id;
  display->fullscreen_window = nullptr;
  bool switched = VYR_SetDisplayModeForDisplay(display, nullptr);
  // The change is an event, and its watchers may do anything.
  if (switched && (display = VYR_GetVideoDisplay(id))) display->fullscreen_active = false;
}

// A window that lies on two displays stays on its old one until four fifths of it are on the other.
static bool StaysOn(const VYR_Window *window, VYR_DisplayID old_display, VYR_DisplayID new_display) {
  const VYR_Rect rect = {window->x, window->y, window->w, window->h};
  VYR_Rect old_part, new_part;
  // A display without bounds, for instance one that was removed, cannot hold the window back; nor
  // can one it no longer touches.
  if (!VYR_GetDisplayBounds(old_display, &old_part) || !VYR_GetDisplayBounds(new_display, &new_part)) return false;
  if (!VYR_GetRectIntersection(&rect, &old_part, &old_part)) return false;
  if (!VYR_GetRectIntersection(&rect, &new_part, &new_part)) return false;
  float old_area = float(old_part.w) * float(old_part.h), new_area = float(new_part.w) * float(new_part.h);
  // With 300 of 1000 columns still on the old display the share is 0.7 and the window stays; with
  // 150 it is 0.85 and it moves. Parts outside both displays do not count.
  return new_area / (old_area + new_area) < 0.8f;
}

// A window that fills its display fills the new one from now on.
static void MoveOwnership(VYR_Window *window, VYR_DisplayID id) {
  // Does nothing for a window that owns no display, or already owns the new one.
  VYR_VideoDisplay *old_display = FindDisplayOwnedBy(window);
  VYR_VideoDisplay *display = old_display && old_display->id != id ? VYR_GetVideoDisplay(id) : nullptr;
  if (!display) return;
  VYR_Window *former = display->fullscreen_window;
  // Recorded before the old display is released, so watchers of that mode change already find the
  // window on its new display.
  display->fullscreen_window = window;
  ReleaseDisplay(old_display);
  if (former) VYR_MinimizeWindow(former);
}

void VYR_CheckWindowDisplayChanged(VYR_Window *window) {
  VYR_DisplayID display = VYR_GetDisplayForWindowPosition(window);
  if (display == window->last_display_id || StaysOn(window, window->last_display_id, display)) return;
  const WindowRef ref(window);
  MoveOwnership(window, display);
  if (!ref.Gone()) VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_DISPLAY_CHANGED, int(display), 0);
}

void VYR_CheckWindowDisplayScaleChanged(VYR_Window *window) {
  // A density of 2 on a display with content scale 1.5 gives 3. The value is stored before the
  // event, so a watcher that asks gets the new one.
  float scale = VYR_GetWindowPixelDensity(window) * VYR_GetDisplayContentScale(window->last_display_id);
  if (scale == window->display_scale) return;
  window->display_scale = scale;
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_DISPLAY_SCALE_CHANGED, 0, 0);
}

void VYR_SetDisplayContentScale(VYR_VideoDisplay *display, float scale) {
  if (scale == display->content_scale) return;
  display->content_scale = scale;
  // Kept because watchers of the event below may remove the display, while the windows still have
  // to be compared with its id.
  VYR_DisplayID id = display->id;
  VYR_SendDisplayEvent(display, VYR_EVENT_DISPLAY_CONTENT_SCALE_CHANGED, 0, 0);
  ForEachWindow([id](VYR_Window *window) {
    if (window->last_display_id == id) VYR_CheckWindowDisplayScaleChanged(window);
  });
}
