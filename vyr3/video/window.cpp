// Finding windows; their flags, titles, icons, properties and renderers. The video thread.
#include <vyr3/memory.h>
#include <vyr3/string.h>

#include <algorithm>
#include <atomic>

#include "core/objects.h"
#include "events/events_p.h"
#include "events/window_ref_p.h"
#include "frame/opener.h"
#include "window_p.h"

// Finds windows and keeps their records in step with the driver. CheckWindow guards many of the
// entry points: it asks for a running device first and then for a live window object, so the code
// after it may use both without further tests. Titles and icons are stored as the window's own
// copies before the driver is told. Two kinds of list are walked here: the device's list of all
// windows, and each parent's list of its children.
bool CheckWindow(VYR_Window *window) {
  if (!VYR_GetVideoDevice()) return VideoNotStarted();
  return AcceptsObject(window, VYR_OBJECT_WINDOW) || VYR_SetError("Invalid window");
}

bool CheckTopLevelWindow(VYR_Window *window) {
  if (!CheckWindow(window)) return false;
  return !IsPopup(window) || VYR_SetError("Operation invalid on popup windows");
}

VYR_Window **VYR_GetWindows(int *count) {
  int number = 0;
  if (!count) count = &number;
  *count = 0;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted(), nullptr;
  for (VYR_Window *window = device->windows; window; window = window->next) number++;
  // One slot more than there are windows, all zeroed, so that the array ends in a null: two
  // windows take three slots. Without windows the result still is an array, holding only that
  // null, which sets it apart from a failure.
  auto **windows = static_cast<VYR_Window **>(VYR_AllocateZeroedMemory(size_t(number) + 1, sizeof(VYR_Window *)));
  if (!windows) return nullptr;
  *count = number;
  VYR_Window **next = windows;
  for (VYR_Window *window = device->windows; window; window = window->next) *next++ = window;
  return windows;
}

// Atomic, so that VYR_HasWindows can be asked outside the video thread, without walking the list.
static PerOpener<std::atomic<int>> window_count;
void CountWindow(int change) { *window_count += change; }
bool VYR_HasWindows() { return *window_count > 0; }

VYR_WindowID VYR_GetWindowID(VYR_Window *window) { return CheckWindow(window) ? window->id : 0; }

VYR_Window *VYR_GetWindowFromID(VYR_WindowID id) {
  if (!VYR_GetVideoDevice()) return VideoNotStarted(), nullptr;
  VYR_Window *window = id ? FindWindow(id) : nullptr;
  if (!window) VYR_SetError("Invalid window ID");
  return window;
}

VYR_Window *VYR_GetWindowParent(VYR_Window *window) { return CheckWindow(window) ? window->parent : nullptr; }

void VYR_LinkWindowToParent(VYR_Window *window, VYR_Window *parent) {
  // Leaves the old parent's list while the old links are still there. A first child has no
  // previous sibling, so its removal moves the parent's first_child on instead.
  if (window->parent) {
    (window->prev_sibling ? window->prev_sibling->next_sibling : window->parent->first_child) = window->next_sibling;
    if (window->next_sibling) window->next_sibling->prev_sibling = window->prev_sibling;
  }
  window->parent = parent;
  window->prev_sibling = nullptr;
  // The window goes in front: if the parent's first child is A, the new order is the window, then
  // A. A null parent leaves it without siblings.
  window->next_sibling = parent ? parent->first_child : nullptr;
  if (!parent) return;
  if (parent->first_child) parent->first_child->prev_sibling = window;
  parent->first_child = window;
}

// A hidden window reports what it will be when it is shown, not what it was before.
VYR_WindowFlags VYR_GetWindowFlags(VYR_Window *window) {
  if (!CheckWindow(window)) return 0;
  VYR_WindowFlags flags = window->flags;
  // A maximized window that is hidden does not report maximized, unless that flag is also pending;
  // then the merge below brings it back.
  if (flags & VYR_WINDOW_HIDDEN) flags &= ~(VYR_WINDOW_FULLSCREEN | VYR_WINDOW_MAXIMIZED);
  return flags | window->pending_flags;
}

bool VYR_SetWindowTitle(VYR_Window *window, const char *title) {
  if (!CheckTopLevelWindow(window)) return false;
  if (!title) title = "";
  if (window->title && !VYR_CompareStrings(title, window->title)) return true;
  // Copied before the old title is freed: the argument may be the very pointer that
  // VYR_GetWindowTitle gave out, and a failed copy leaves the old title in place.
  char *copy = VYR_DuplicateString(title);
  if (!copy) return false;
  VYR_FreeMemory(window->title);
  window->title = copy;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  device->set_window_title(device, window);
  return true;
}

const char *VYR_GetWindowTitle(VYR_Window *window) { return CheckWindow(window) && window->title ? window->title : ""; }

bool VYR_SetWindowIcon(VYR_Window *window, VYR_Surface *icon) {
  if (!CheckWindow(window)) return false;
  if (!icon) return InvalidParameter("icon");
  VYR_Surface *copy = VYR_ConvertSurface(icon, VYR_PIXELFORMAT_ARGB8888);
  if (!copy) return false;
  // The old icon goes only after the conversion has succeeded.
  VYR_DestroySurface(window->icon);
  window->icon = copy;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  return device->set_window_icon(device, window, copy);
}

VYR_PropertiesID VYR_GetWindowProperties(VYR_Window *window) {
  if (!CheckWindow(window)) return 0;
  if (!window->props) window->props = VYR_CreateProperties();
  return window->props;
}

// No driver knows profiles.
void *VYR_GetWindowICCProfile(VYR_Window *, size_t *) {
  if (!VYR_GetVideoDevice()) return VideoNotStarted(), nullptr;
  return NotSupported(), nullptr;
}

// High dynamic range.

static float AtLeastOne(float value) { return value > 1 ? value : 1; }  // NaN too

void VYR_SetWindowHDRProperties(VYR_Window *window, const float values[2], bool post_event) {
  // Values of 0 and 2.5 become a white level of 1 and a headroom of 2.5, which enables HDR; a
  // headroom of 1 disables it.
  float white = AtLeastOne(values[0]), headroom = AtLeastOne(values[1]);
  if (headroom == window->hdr_headroom && white == window->sdr_white_level) return;
  VYR_PropertiesID properties = VYR_GetWindowProperties(window);
  VYR_SetFloatProperty(properties, VYR_PROP_WINDOW_HDR_HEADROOM, headroom);
  VYR_SetFloatProperty(properties, VYR_PROP_WINDOW_SDR_WHITE_LEVEL, white);
  VYR_SetBooleanProperty(properties, VYR_PROP_WINDOW_HDR_ENABLED, headroom > 1);
  window->sdr_white_level = white;
  window->hdr_headroom = headroom;
  // Sent last, so that its receivers find the new values in the properties and the window.
  if (post_event) VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_HDR_STATE_CHANGED, headroom > 1, 0);
}

void VYR_SetDisplayHDRProperties(VYR_VideoDisplay *display, const float values[2]) {
  float both[2] = {AtLeastOne(values[0]), AtLeastOne(values[1])};
  if (both[0] == display->sdr_white_level && both[1] == display->hdr_headroom) return;
  display->sdr_white_level = both[0];
  display->hdr_headroom = both[1];
  if (display->device->quirks & kQuirkNoWindowHDR) return;
  // The id is copied, so that the walk does not read the display again once events are going out.
  ForEachWindow([&, id = display->id](VYR_Window *window) {
    if (VYR_GetDisplayForWindow(window) == id) VYR_SetWindowHDRProperties(window, both, true);
  });
}

// Renderers.

bool VYR_AddWindowRenderer(VYR_Window *window, VYR_Renderer *renderer) {
  size_t size = (size_t(window->renderer_count) + 1) * sizeof(VYR_Renderer *);
  auto **grown = static_cast<VYR_Renderer **>(VYR_ReallocateMemory(window->renderers, size));
  if (!grown) return false;
  window->renderers = grown;
  grown[window->renderer_count++] = renderer;
  return true;
}

void VYR_RemoveWindowRenderer(VYR_Window *window, VYR_Renderer *renderer) {
  VYR_Renderer **end = window->renderers + window->renderer_count;
  VYR_Renderer **found = std::find(window->renderers, end, renderer);
  if (found == end) return;
  // Closes the gap and keeps the order: removing A from A, B, C leaves B, C and a count of 2. The
  // array is not shrunk; the next addition sizes it from the count.
  std::copy(found + 1, end, found);
  window->renderer_count--;
}
