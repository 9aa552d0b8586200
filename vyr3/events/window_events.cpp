// What happened to windows and displays. The thread that pumps the video driver.
#include <vyr3/hints.h>

#include "events_p.h"
#include "frame/opener.h"
#include "queue_p.h"
#include "video/tray_p.h"
#include "video/video_p.h"
#include "watch_list_p.h"
#include "window_ref_p.h"

struct WindowWatchers {
  VYR_EventWatchList lists[2];
};
static PerOpener<WindowWatchers> watchers;

bool VYR_AddWindowEventWatch(int list, VYR_EventFilter callback, void *userdata) {
  return VYR_AddEventWatchToList(&watchers->lists[list], callback, userdata);
}
void VYR_RemoveWindowEventWatch(int list, VYR_EventFilter callback, void *userdata) {
  VYR_RemoveEventWatchFromList(&watchers->lists[list], callback, userdata);
}
void VYR_QuitWindowEventWatch() {
  for (VYR_EventWatchList &list : watchers->lists) EmptyWatchList(&list);
}

// The functions that follow return false when the report says nothing new.

// ended: states that are over with it.
static bool Set(VYR_Window *window, VYR_WindowFlags flag, bool on, VYR_WindowFlags ended = 0) {
  if (bool(window->flags & flag) == on) return false;
  window->flags = (window->flags ^ flag) & ~ended;
  return true;
}

// Of two numbers that belong together, in the record as last reported.
static bool Change(int *a, int *b, int new_a, int new_b) {
  if (*a == new_a && *b == new_b) return false;
  *a = new_a;
  *b = new_b;
  return true;
}

// Remembers the geometry to come back to.
static void Keep(VYR_Window *window, int VYR_Rect::*a, int VYR_Rect::*b, int new_a, int new_b) {
  if (window->flags & VYR_WINDOW_FULLSCREEN) return;
  Change(&(window->windowed.*a), &(window->windowed.*b), new_a, new_b);
  // A minimized window may be maximized behind its icon.
  VYR_WindowFlags flags = window->flags & VYR_WINDOW_MINIMIZED ? window->pending_flags : window->flags;
  if (flags & VYR_WINDOW_MAXIMIZED) return;
  Change(&(window->floating.*a), &(window->floating.*b), new_a, new_b);
}

static bool Moved(VYR_Window *window, int x, int y) {
  window->undefined_x = window->undefined_y = false;
  bool pending = window->last_position_pending || window->pending_flags & VYR_WINDOW_FULLSCREEN;
  if (!pending) window->pending_displayID = 0;
  window->last_position_pending = false;
  Keep(window, &VYR_Rect::x, &VYR_Rect::y, x, y);
  return Change(&window->x, &window->y, x, y);
}

static bool Resized(VYR_Window *window, int w, int h) {
  window->last_size_pending = false;
  Keep(window, &VYR_Rect::w, &VYR_Rect::h, w, h);
  if (Change(&window->w, &window->h, w, h)) return true;
  VYR_CheckWindowPixelSizeChanged(window);
  return false;
}

static bool Restored(VYR_Window *window) {
  constexpr VYR_WindowFlags both = VYR_WINDOW_MINIMIZED | VYR_WINDOW_MAXIMIZED;
  bool changed = window->flags & both;
  window->flags &= ~both;
  return changed;
}

static bool CameToDisplay(VYR_Window *window, VYR_DisplayID display) {
  if (!display || display == window->last_display_id) return false;
  window->last_display_id = display;
  return window->update_fullscreen_on_display_changed = true;
}

// Brings the record up to date. False when the report goes no further.
static bool ApplyReport(VYR_Window *window, uint32_t type, int data1, int data2) {
  switch (type) {
    case VYR_EVENT_WINDOW_SHOWN:
      return Set(window, VYR_WINDOW_HIDDEN, false, VYR_WINDOW_MINIMIZED);
    case VYR_EVENT_WINDOW_HIDDEN:
      return Set(window, VYR_WINDOW_HIDDEN, true);
    case VYR_EVENT_WINDOW_EXPOSED:
      Set(window, VYR_WINDOW_OCCLUDED, false);
      return true;
    case VYR_EVENT_WINDOW_OCCLUDED:
      return Set(window, VYR_WINDOW_OCCLUDED, true);
    case VYR_EVENT_WINDOW_MOVED:
      return Moved(window, data1, data2);
    case VYR_EVENT_WINDOW_RESIZED:
      return Resized(window, data1, data2);
    case VYR_EVENT_WINDOW_PIXEL_SIZE_CHANGED:
      return Change(&window->last_pixel_w, &window->last_pixel_h, data1, data2);
    case VYR_EVENT_WINDOW_MINIMIZED:
      return Set(window, VYR_WINDOW_MINIMIZED, true, VYR_WINDOW_MAXIMIZED);
    case VYR_EVENT_WINDOW_MAXIMIZED:
      return Set(window, VYR_WINDOW_MAXIMIZED, true, VYR_WINDOW_MINIMIZED);
    case VYR_EVENT_WINDOW_RESTORED:
      return Restored(window);
    case VYR_EVENT_WINDOW_MOUSE_ENTER:
      return Set(window, VYR_WINDOW_MOUSE_FOCUS, true);
    case VYR_EVENT_WINDOW_MOUSE_LEAVE:
      return Set(window, VYR_WINDOW_MOUSE_FOCUS, false);
    case VYR_EVENT_WINDOW_FOCUS_GAINED:
      return Set(window, VYR_WINDOW_INPUT_FOCUS, true);
    case VYR_EVENT_WINDOW_FOCUS_LOST:
      return Set(window, VYR_WINDOW_INPUT_FOCUS, false);
    case VYR_EVENT_WINDOW_DISPLAY_CHANGED:
      return CameToDisplay(window, data1);
    case VYR_EVENT_WINDOW_ENTER_FULLSCREEN:
      return Set(window, VYR_WINDOW_FULLSCREEN, true);
    case VYR_EVENT_WINDOW_LEAVE_FULLSCREEN:
      return Set(window, VYR_WINDOW_FULLSCREEN, false);
  }
  return true;
}

// Who quits video, or destroys its last window, needs no more events of windows and displays.
static bool ShouldQueue(uint32_t type) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  return device && !device->quitting && VYR_EventEnabled(type);
}

// The window that wants to close counts, even if a watcher destroyed it.
static bool IsLastWindow(const WindowRef &closing) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  int count = closing.Gone();
  for (VYR_Window *window = device ? device->windows : nullptr; window; window = window->next)
    count += !window->parent && !(window->flags & VYR_WINDOW_HIDDEN);
  return count <= 1;
}

bool VYR_SendWindowEvent(VYR_Window *window, uint32_t type, int data1, int data2) {
  if (!window) return false;
  const WindowRef ref(window);
  if (!ApplyReport(window, type, data1, data2)) return false;
  if (window->is_destroying && type != VYR_EVENT_WINDOW_DESTROYED) return false;
  bool is_top_level = !window->parent;

  VYR_Event event = {};
  event.window = {VYR_EventType(type), 0, 0, ref.ID(), data1, data2};
  for (VYR_EventWatchList &list : watchers->lists) VYR_DispatchEventWatchers(&list, &event);

  bool queued = false;
  if (ShouldQueue(type)) {
    DropQueuedWindowEvents(type, ref.ID());
    queued = VYR_PushEvent(&event);
  }
  if (VYR_Window *still_there = ref.Get()) VYR_OnWindowEvent(still_there, type);
  if (type == VYR_EVENT_WINDOW_CLOSE_REQUESTED && is_top_level && !VYR_HasActiveTrays() && IsLastWindow(ref) &&
      VYR_GetHintBoolean("VYR_QUIT_ON_LAST_WINDOW_CLOSE", true))
    VYR_SendQuit();
  return queued;
}

void VYR_SendDisplayEvent(VYR_VideoDisplay *display, uint32_t type, int data1, int data2) {
  if (!display || !display->id) return;
  if (type == VYR_EVENT_DISPLAY_ORIENTATION) {
    if (!data1 || data1 == display->current_orientation) return;
    display->current_orientation = VYR_DisplayOrientation(data1);
  }
  if (ShouldQueue(type)) {
    VYR_Event event = {};
    event.display = {VYR_EventType(type), 0, 0, display->id, data1, data2};
    VYR_PushEvent(&event);
  }
  VYR_OnDisplayEvent(type);
}
