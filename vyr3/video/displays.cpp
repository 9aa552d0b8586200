// The displays that the driver reported, and where they lie on the desktop. The video thread.
#include "displays_p.h"

#include <vyr3/format.h>
#include <vyr3/hints.h>
#include <vyr3/memory.h>
#include <vyr3/scan.h>
#include <vyr3/string.h>

#include <algorithm>
#include <cstring>

#include "base/owner.h"
#include "core/objects.h"
#include "events/events_p.h"

// Manages the video device's list of displays: adds and removes them, finds them by ID, and works
// out where they lie and which one a position belongs to. Lookups by ID go through
// VYR_GetDisplayIndex, which sets the error, so its callers just return an empty answer. Bounds
// come from the driver or, when it declines, from the previous display in the list. Adding or
// removing a display also renews the device's desktop_area. Watchers of events may change the
// list, so an index from before an event may be stale after it.
int VYR_GetDisplayIndex(VYR_DisplayID id) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted(), -1;
  for (int i = 0; i < device->num_displays; ++i) {
    if (device->displays[i]->id == id) return i;
  }
  return VYR_SetError("Invalid display"), -1;
}

VYR_VideoDisplay *VYR_GetVideoDisplay(VYR_DisplayID id) {
  int index = VYR_GetDisplayIndex(id);
  return index < 0 ? nullptr : VYR_GetVideoDevice()->displays[index];
}

void *VYR_GetDisplayDriverData(VYR_DisplayID id) {
  VYR_VideoDisplay *display = VYR_GetVideoDisplay(id);
  return display ? display->driver_data : nullptr;
}

static float AtLeastOne(float value) { return value > 1 ? value : 1; }

static char *NameDisplay(const char *name, VYR_DisplayID id) {
  char number[12];
  VYR_FormatString(number, sizeof number, "%u", unsigned(id));
  return VYR_DuplicateString(name ? name : number);
}

static bool AppendDisplay(VYR_VideoDevice *device, VYR_VideoDisplay *display) {
  size_t size = (device->num_displays + 1) * sizeof(VYR_VideoDisplay *);
  void *grown = VYR_ReallocateMemory(device->displays, size);
  if (!grown) return false;
  device->displays = static_cast<VYR_VideoDisplay **>(grown);
  device->displays[device->num_displays++] = display;
  return true;
}

VYR_DisplayID VYR_AddVideoDisplay(const VYR_VideoDisplay *source, bool send_event) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted();
  OwnedMemory<VYR_VideoDisplay> display(AllocateRecord<VYR_VideoDisplay>());
  if (!display) return 0;
  *display = *source;
  display->id = VYR_GetNextObjectID();
  OwnedMemory<char> name(NameDisplay(source->name, display->id));
  // The steps that can make the call fail end here, so a failure leaves the list as it was and the
  // pointers in source with the caller. Afterwards the listed display holds those pointers, and
  // VYR_DelVideoDisplay will free its modes and driver_data.
  if (!name || !AppendDisplay(device, display.Get())) return 0;

  VYR_VideoDisplay *added = display.Take();
  added->name = name.Take();
  added->device = device;
  if (added->content_scale == 0) added->content_scale = 1;
  added->desktop_mode.displayID = added->id;
  added->current_mode = &added->desktop_mode;
  VYR_FinalizeDisplayMode(&added->desktop_mode);
  for (int i = 0; i < added->num_fullscreen_modes; ++i) added->fullscreen_modes[i].displayID = added->id;
  added->hdr_headroom = AtLeastOne(added->hdr_headroom);
  added->sdr_white_level = AtLeastOne(added->sdr_white_level);
  // The properties are looked up by ID, so the display has to be in the list already.
  VYR_SetBooleanProperty(VYR_GetDisplayProperties(added->id), "VYR.display.HDR_enabled", added->hdr_headroom > 1);
  // PlaceBeside reads the size through current_mode, which must be set by now.
  VYR_UpdateDesktopArea();
  VYR_DisplayID id = added->id;  // a watcher may remove it again
  if (send_event) VYR_SendDisplayEvent(added, VYR_EVENT_DISPLAY_ADDED, 0, 0);
  return id;
}

VYR_DisplayID VYR_AddBasicVideoDisplay(const VYR_DisplayMode *desktop_mode) {
  VYR_VideoDisplay display = {};
  if (desktop_mode) display.desktop_mode = *desktop_mode;
  return VYR_AddVideoDisplay(&display, false);
}

void VYR_DelVideoDisplay(VYR_DisplayID id, bool send_event) {
  VYR_VideoDisplay *display = VYR_GetVideoDisplay(id);
  if (!display) return;
  if (send_event) VYR_SendDisplayEvent(display, VYR_EVENT_DISPLAY_REMOVED, 0, 0);
  // During the event, watchers still find the display in the list. They may have changed that
  // list, so the index is looked up only now.
  int index = VYR_GetDisplayIndex(id);
  if (index < 0) return;  // a watcher did it
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  // The gap is closed before anything is freed, so lookups can't meet a display that is partly
  // destroyed. Removing index 1 of 3 moves index 2 to 1.
  std::copy(device->displays + index + 1, device->displays + device->num_displays, device->displays + index);
  --device->num_displays;

  VYR_DestroyProperties(display->props);
  VYR_FreeMemory(display->name);
  VYR_ResetFullscreenDisplayModes(display);
  // The desktop mode isn't in the fullscreen list, so the reset above leaves its internal alone.
  VYR_FreeMemory(display->desktop_mode.internal);
  VYR_FreeMemory(display->driver_data);
  VYR_FreeMemory(display);
  VYR_UpdateDesktopArea();
}

void VYR_UpdateDesktopArea() {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return;
  VYR_Rect area = {}, bounds;
  bool found = false;
  for (int i = 0; i < device->num_displays; ++i) {
    if (!VYR_GetDisplayBounds(device->displays[i]->id, &bounds)) continue;
    // The first bounds are copied, so the zeroed area doesn't take part in a union. Without
    // displays it stays zero.
    if (!found)
      area = bounds;
    else
      VYR_GetRectUnion(&area, &bounds, &area);
    found = true;
  }
  device->desktop_area = area;
}

VYR_DisplayID *VYR_GetDisplays(int *count) {
  if (count) *count = 0;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted(), nullptr;
  // The extra zeroed slot ends the list, so a device without displays still gives a list, with
  // only the 0 in it.
  auto *ids = static_cast<VYR_DisplayID *>(VYR_AllocateZeroedMemory(device->num_displays + 1, sizeof(VYR_DisplayID)));
  if (!ids) return nullptr;
  for (int i = 0; i < device->num_displays; ++i) ids[i] = device->displays[i]->id;
  if (count) *count = device->num_displays;
  return ids;
}

VYR_DisplayID VYR_GetPrimaryDisplay() {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device || !device->num_displays) return VideoNotStarted();
  return device->displays[0]->id;
}

VYR_PropertiesID VYR_GetDisplayProperties(VYR_DisplayID id) {
  VYR_VideoDisplay *display = VYR_GetVideoDisplay(id);
  if (!display) return 0;
  if (!display->props) display->props = VYR_CreateProperties();
  return display->props;
}

const char *VYR_GetDisplayName(VYR_DisplayID id) {
  VYR_VideoDisplay *display = VYR_GetVideoDisplay(id);
  return display ? display->name : nullptr;
}

// Displays whose driver doesn't know their place stand side by side.
static VYR_Rect PlaceBeside(int index) {
  VYR_VideoDisplay *display = VYR_GetVideoDevice()->displays[index];
  VYR_Rect bounds = {0, 0, display->current_mode->w, display->current_mode->h}, left;
  // The neighbour's bounds may come from this function as well; the index falls each time, so the
  // recursion ends at 0. Beside a 1920x1080 display at 0,0, the next one starts at 1920,0.
  if (index && VYR_GetDisplayBounds(display->device->displays[index - 1]->id, &left)) {
    bounds.x = left.x + left.w;
    bounds.y = left.y;
  }
  return bounds;
}

// rect is zeroed for the driver, and written only here.
static bool AskDriver(bool (*ask)(VYR_VideoDevice *, VYR_VideoDisplay *, VYR_Rect *), VYR_VideoDisplay *display,
                      VYR_Rect *rect) {
  *rect = {};
  return ask(display->device, display, rect);
}

bool VYR_GetDisplayBounds(VYR_DisplayID id, VYR_Rect *rect) {
  int index = VYR_GetDisplayIndex(id);
  if (index < 0) return false;
  if (!rect) return InvalidParameter("rect");
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  // A driver that declines may already have written to rect, so the fallback replaces it as a
  // whole.
  if (!AskDriver(device->get_display_bounds, device->displays[index], rect)) *rect = PlaceBeside(index);
  return true;
}

static bool ReadRect(const char *text, VYR_Rect *rect) {
  VYR_Rect read = {};
  // Reads into a local rectangle, so a text without four numbers leaves rect alone.
  if (!text || VYR_ScanString(text, "%d,%d,%d,%d", &read.x, &read.y, &read.w, &read.h) != 4) return false;
  *rect = read;
  return true;
}

bool VYR_GetDisplayUsableBounds(VYR_DisplayID id, VYR_Rect *rect) {
  VYR_VideoDisplay *display = VYR_GetVideoDisplay(id);
  if (!display) return false;
  if (!rect) return InvalidParameter("rect");
  bool primary = display == display->device->displays[0];
  // The first source that answers wins: the hint, for the first display only, then the driver,
  // then the full bounds.
  return (primary && ReadRect(VYR_GetHint("VYR_DISPLAY_USABLE_BOUNDS"), rect)) ||
         AskDriver(display->device->get_display_usable_bounds, display, rect) || VYR_GetDisplayBounds(id, rect);
}

static VYR_DisplayOrientation OrLandscape(VYR_DisplayOrientation orientation) {
  // A display whose orientation is 0 counts as landscape.
  return orientation ? orientation : VYR_ORIENTATION_LANDSCAPE;
}
VYR_DisplayOrientation VYR_GetNaturalDisplayOrientation(VYR_DisplayID id) {
  VYR_VideoDisplay *display = VYR_GetVideoDisplay(id);
  return display ? OrLandscape(display->natural_orientation) : VYR_ORIENTATION_UNKNOWN;
}
VYR_DisplayOrientation VYR_GetCurrentDisplayOrientation(VYR_DisplayID id) {
  VYR_VideoDisplay *display = VYR_GetVideoDisplay(id);
  return display ? OrLandscape(display->current_orientation) : VYR_ORIENTATION_UNKNOWN;
}

float VYR_GetDisplayContentScale(VYR_DisplayID id) {
  VYR_VideoDisplay *display = VYR_GetVideoDisplay(id);
  // VYR_AddVideoDisplay turns a scale of 0 into 1, so that 0 can stand for an ID that wasn't
  // found.
  return display ? display->content_scale : 0;
}

// To the nearest pixel of a range; 0 inside it.
static int64_t Distance(int64_t position, int64_t start, int64_t size) {
  // The end is exclusive: for start 0 and size 1920, position 1919 gives 0, 1920 gives 1 and -5
  // gives 5. With 64 bits, start + size can't overflow for the int values passed in.
  return position < start ? start - position : position >= start + size ? position - (start + size - 1) : 0;
}

VYR_DisplayID VYR_GetDisplayForPositionRect(int x, int y, int w, int h) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  auto distance_to = [=](const VYR_Rect &bounds) {
    // The centre stands for the whole rectangle. The distances become doubles because the square
    // of one near 2^32 would overflow an int64_t.
    const double dx = Distance(int64_t(x) + w / 2, bounds.x, bounds.w);
    const double dy = Distance(int64_t(y) + h / 2, bounds.y, bounds.h);
    return dx * dx + dy * dy;
  };
  double nearest = 0;
  VYR_DisplayID found = 0;
  for (int i = 0; device && i < device->num_displays; ++i) {
    VYR_Rect bounds;
    const VYR_DisplayMode &desktop = device->displays[i]->desktop_mode;
    VYR_DisplayID id = device->displays[i]->id;
    if (!VYR_GetDisplayBounds(id, &bounds)) continue;
    // A direct hit ends the search, so among overlapping displays the first in the list wins.
    if (!distance_to(bounds)) return id;
    // A full screen may have made it smaller, but no other one takes its place on the desktop.
    bounds.w = std::max(bounds.w, desktop.w);
    bounds.h = std::max(bounds.h, desktop.h);
    // With a mode 1280 wide on a desktop 1920 wide, x = 1500 is 221 away from the real bounds but
    // 0 from the enlarged ones. Even a 0 here only makes a candidate, because a later display may
    // really contain the point.
    const double distance = distance_to(bounds);
    // found tells whether there is a candidate yet, since nearest starts at 0. On a tie the
    // earlier display stays.
    if (found && distance >= nearest) continue;
    found = id;
    nearest = distance;
  }
  if (!found) VYR_SetError("Couldn't find any displays");
  return found;
}

VYR_DisplayID VYR_GetDisplayForPoint(const VYR_Point *point) {
  if (!point) return InvalidParameter("point");
  // The size adds 1 / 2 = 0, so the centre is the point itself.
  return VYR_GetDisplayForPositionRect(point->x, point->y, 1, 1);
}

VYR_DisplayID VYR_GetDisplayForRect(const VYR_Rect *rect) {
  if (!rect) return InvalidParameter("rect");
  return VYR_GetDisplayForPositionRect(rect->x, rect->y, rect->w, rect->h);
}

// Only an exact match of the top left corner counts; unlike VYR_GetDisplayForPoint, this doesn't
// fall back to the nearest display but gives 0.
VYR_DisplayID VYR_GetDisplayAtOrigin(int x, int y) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  for (int i = 0; device && i < device->num_displays; ++i) {
    VYR_Rect bounds;
    VYR_DisplayID id = device->displays[i]->id;
    if (VYR_GetDisplayBounds(id, &bounds) && bounds.x == x && bounds.y == y) return id;
  }
  return 0;
}
