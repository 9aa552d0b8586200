// Displays: the monitors on which a public screen is open, side by side, and their modes. The thread that started
// video.
//
// Windows open on the public screens. An exclusive full screen has a custom screen of its own, one at a time.
#include <proto/dos.h>
#include <proto/screennotify.h>
#include <vyr3/string.h>

#include <algorithm>
#include <iterator>
#include <new>

#include "base/owner.h"
#include "system/lock_p.h"
#include "morphos_p.h"

// VYR_DisplayMode::internal
struct MOS_DisplayModeData {
  // MOS_SetDisplayMode hands this to SA_DisplayID by way of OpenCustomScreen, so a mode without a
  // record can't be switched to.
  uint32_t mode_id;
  // Only MOS_GetDisplayModes sets this. The modes that describe a desktop come straight from
  // MOS_GetDisplayMode, which leaves it alone.
  bool hw_3d;
};

// The monitor object is the key that ties screens to displays here. It is compared by address.
static Object *MonitorOf(Screen *screen) { return reinterpret_cast<Object *>(MOS_GetAttr(screen, SA_Monitor)); }

// Modes.

static VYR_PixelFormat FormatOfDepth(int depth) {
  // Other depths give UNKNOWN. MOS_GetDisplayModes drops such modes along with the 8 bit ones, but
  // a desktop keeps its mode whatever the format.
  switch (depth) {
    case 8:
      return VYR_PIXELFORMAT_INDEX8;
    case 15:
      return VYR_PIXELFORMAT_XRGB1555;
    case 16:
      return VYR_PIXELFORMAT_RGB565;
    case 24:
      return VYR_PIXELFORMAT_RGB24;
    case 32:
      return VYR_PIXELFORMAT_ARGB8888;
  }
  return VYR_PIXELFORMAT_UNKNOWN;
}

// Fills mode; its `internal` is the caller's.
static bool MOS_GetDisplayMode(uint32_t mode_id, VYR_DisplayMode *mode) {
  DisplayInfo *info = FindDisplayInfo(mode_id);
  if (!info) return false;
  DimensionInfo size;
  if (!GetDisplayInfoData(info, &size, sizeof size, DTAG_DIMS, 0)) return MOS_TRACE("Failed to get dim info"), false;
  MonitorInfo beam;
  if (!GetDisplayInfoData(nullptr, &beam, sizeof beam, DTAG_MNTR, mode_id))
    return MOS_TRACE("Failed to get monitor info"), false;
  // The record comes after all queries, so that no failure has something to free. When the result
  // is false, *mode hasn't been touched.
  auto *data = AllocateRecord<MOS_DisplayModeData>();
  if (!data) return MOS_TRACE("Failed Out Of memory\n"), false;
  data->mode_id = mode_id;
  *mode = {};
  // Both edges belong to the rectangle, hence the 1: MinX 0 and MaxX 1919 make a width of 1920.
  mode->w = size.Nominal.MaxX - size.Nominal.MinX + 1;
  mode->h = size.Nominal.MaxY - size.Nominal.MinY + 1;
  mode->pixel_density = 1;
  mode->format = FormatOfDepth(size.MaxDepth);
  mode->internal = data;
  constexpr double kColorClock = 2.8e-7;  // seconds
  // Rows times colour clocks per row times the length of a clock is the time for one frame. 312
  // rows of 227 clocks take 70824 * 2.8e-7 = 0.0198 seconds, which is about 50.4 Hz.
  double period = beam.TotalRows * double(beam.TotalColorClocks) * kColorClock;
  // A monitor that reports no rows or clocks would cause a division by zero. The rate then stays
  // as the reset above left it.
  if (period > 0) mode->refresh_rate = float(1 / period);
  return true;
}

// Support depends on the pixel format, so the monitor is asked for each mode's own. Without a
// format the question isn't put and answer stays 0.
static bool HasHardware3D(Object *monitor, Object *mode) {
  uintptr_t format;
  uint32_t answer = 0;
  if (GetAttr(DMA_PixelFormat, mode, &format)) DoMethod(monitor, MM_Query3DSupport, format, &answer);
  return answer == MSQ3D_HARDWARE;
}

// Asks the monitors of the displays that are registered already, so MOS_InitModes has to come
// first. Each display must have its driver data, as it is read unchecked. One mode with hardware
// support on one monitor is enough.
bool MOS_HasHardware3D(const VYR_VideoDevice *device) {
  for (int i = 0; i < device->num_displays; ++i) {
    Object *monitor = DriverData(device->displays[i])->monitor;
    Owner<Object *, FreeDisplayModeList> modes(GetDisplayModeList(monitor, nullptr));
    for (Object **mode = modes.Get(); mode && *mode; ++mode) {
      if (HasHardware3D(monitor, *mode)) return true;
    }
  }
  return false;
}

// Offers the modes of the display's monitor as full screen modes. Each mode brings a record in
// `internal`, which goes to the display when the mode is accepted and is freed here when it isn't.
void MOS_GetDisplayModes(VYR_VideoDevice *device, VYR_VideoDisplay *display) {
  MOS_DisplayData *data = DriverData(display);
  if (!data) return;
  MOS_TRACE("Get mode from monitor %lu", long(data->monitor));
  Owner<Object *, FreeDisplayModeList> modes(GetDisplayModeList(data->monitor, nullptr));
  if (!modes) return MOS_TRACE("Failed to get display mode");
  // The list ends with a null pointer and is freed by its owner on every return.
  for (Object **object = modes.Get(); *object; ++object) {
    // GetAttr may leave the variable unset, so it starts with a value that stands for no mode.
    uintptr_t id = INVALID_ID;
    GetAttr(DMA_ModeID, *object, &id);
    VYR_DisplayMode mode;
    if (!MOS_GetDisplayMode(uint32_t(id), &mode)) return MOS_TRACE("Failed to get display mode for %lu", long(id));
    // MOS_GetDisplayMode knows only the id, while this question needs the monitor and the mode
    // object. That is why the field is filled in here.
    static_cast<MOS_DisplayModeData *>(mode.internal)->hw_3d = HasHardware3D(data->monitor, *object);
    bool usable = mode.format != VYR_PIXELFORMAT_UNKNOWN && mode.format != VYR_PIXELFORMAT_INDEX8;
    // The order matters: an unusable mode is never offered, and in both cases of refusal the
    // record is still ours to free.
    if (!usable || !VYR_AddFullscreenDisplayMode(display, &mode)) VYR_FreeMemory(mode.internal);
  }
}

// The public screens and their monitors.

struct MOS_PublicScreenInfo {
  Object *monitor;
  uint32_t display_id;
  char name[140];
};

// A snapshot, with no locks held: a screen may close while its entry is in use. Only the first
// `count` entries are valid, and count has no value until MOS_ScanPublicScreens has run.
struct PublicScreens {
  MOS_PublicScreenInfo entries[32];
  int count;

  // When several public screens are open on one monitor, the first in the system's list wins and
  // gives the display its name and mode.
  const MOS_PublicScreenInfo *Find(const Object *monitor) const {
    for (int i = 0; i < count; ++i) {
      if (entries[i].monitor == monitor) return &entries[i];
    }
    return nullptr;
  }
};

// First half of the scan. Under the lock of the list it copies nothing but names; the screens
// themselves are locked by name after the list is released. It returns the number of names and
// leaves screens->count alone.
static int CollectNames(PublicScreens *screens) {
  int count = 0;
  const ExecList *list = LockPubScreenList();
  if (!list) return 0;
  // The array has 32 entries, and screens beyond them are ignored.
  for (const ExecNode *node = GetHead(list); node && count < int(std::size(screens->entries)); node = GetSucc(node)) {
    // A screen without a name couldn't be locked by name later, so it is skipped.
    const char *name = static_cast<const PubScreenNode *>(node)->name;
    if (name && *name) VYR_CopyStringBounded(screens->entries[count++].name, name, sizeof screens->entries->name);
  }
  UnlockPubScreenList();
  return count;
}

// Those that closed since their names were read are left out.
static void MOS_ScanPublicScreens(PublicScreens *screens) {
  // Names fill the entries from the start. The loop below then moves those whose screens still
  // exist towards the front.
  int names = CollectNames(screens);
  screens->count = 0;
  for (int i = 0; i < names; ++i) {
    Screen *screen = LockPubScreen(screens->entries[i].name);
    if (!screen) continue;
    MOS_PublicScreenInfo &entry = screens->entries[screens->count++];
    // count never gets ahead of i, so no name is overwritten before it is read. With names A, B
    // and C, of which B has closed, C moves from entry 2 to entry 1 and count ends as 2.
    if (&entry != &screens->entries[i]) entry = screens->entries[i];
    entry.monitor = MonitorOf(screen);
    entry.display_id = uint32_t(MOS_GetAttr(screen, SA_DisplayID));
    UnlockPubScreen(nullptr, screen);
  }
}

// Displays.

static void MOS_UpdateDisplayName(VYR_VideoDisplay *display, Object *monitor) {
  // The old name stays when the monitor has none, when it is the same, or when there is no memory
  // for the copy. The old string is freed only once the copy exists.
  auto *name = reinterpret_cast<const char *>(MOS_GetAttr(monitor, MA_MonitorName));
  if (!name || !*name || (display->name && !VYR_CompareStrings(display->name, name))) return;
  char *copy = VYR_DuplicateString(name);
  if (!copy) return;
  VYR_FreeMemory(display->name);
  display->name = copy;
}

// Puts the displays in a row from left to right, in the order of the array. Widths of 1920 and
// 1280 give x = 0 and 1920, and a third would start at 3200. It must run after displays were
// added, removed or got another size, or the positions overlap or leave gaps.
static void MOS_ArrangeDisplays(VYR_VideoDevice *device) {
  int x = 0;
  for (int i = 0; i < device->num_displays; ++i) {
    // A display without driver data still takes up its width.
    if (MOS_DisplayData *data = DriverData(device->displays[i])) data->x = x;
    x += device->displays[i]->desktop_mode.w;
  }
  VYR_UpdateDesktopArea();
}

// Null gives an empty name, which MOS_GetDisplayUsableBounds takes as "no screen known".
static void SetScreenName(MOS_DisplayData *data, const MOS_PublicScreenInfo *screen) {
  VYR_CopyStringBounded(data->pubscreen_name, screen ? screen->name : "", sizeof data->pubscreen_name);
}

// Takes the mode's `internal` in any case.
static bool AddDisplay(Object *monitor, const MOS_PublicScreenInfo *screen, const VYR_DisplayMode &mode,
                       bool send_event) {
  // Only a form to hand to VYR_AddVideoDisplay; it ends with this function.
  VYR_VideoDisplay display = {};
  auto *data = AllocateRecord<MOS_DisplayData>();
  if (data) {
    data->monitor = monitor;
    SetScreenName(data, screen);
    display.desktop_mode = mode;
    display.driver_data = data;
    MOS_UpdateDisplayName(&display, monitor);
  }
  // Without a record nothing is added, and the clean-up below also works for that case.
  bool added = data && VYR_AddVideoDisplay(&display, send_event);
  // The name is freed whether the display was added or not. The mode's record and the driver data
  // stay with an added display and are freed only after a failure.
  VYR_FreeMemory(display.name);
  if (added) return true;
  VYR_FreeMemory(mode.internal);
  VYR_FreeMemory(data);
  return false;
}

// Calls function(monitor, screen, mode) for each monitor with a public screen. The mode's `internal` becomes its own.
template <class Function>
static void ForEachMonitor(const PublicScreens &screens, Function function) {
  Owner<Object *, FreeMonitorList> monitors(GetMonitorList(nullptr));
  // Monitors without a public screen are passed over, so they never become displays. The function
  // that is called must keep mode.internal or free it.
  for (Object **monitor = monitors.Get(); monitor && *monitor; ++monitor) {
    const MOS_PublicScreenInfo *screen = screens.Find(*monitor);
    VYR_DisplayMode mode;
    if (screen && screen->display_id != INVALID_ID && MOS_GetDisplayMode(screen->display_id, &mode))
      function(*monitor, screen, mode);
  }
}

// The default public screen's monitor becomes the first display. Its screen may be absent from the
// scan, for instance beyond the 32 entries; the display then has an empty screen name.
static bool AddFirstDisplay(Screen *screen, const PublicScreens &screens) {
  VYR_DisplayMode mode;
  if (!MOS_GetDisplayMode(uint32_t(MOS_GetAttr(screen, SA_DisplayID)), &mode)) {
    MOS_TRACE("MOS_GetDisplayMode failed (display0)");
    return VYR_SetError("Couldn't get display mode");
  }
  Object *monitor = MonitorOf(screen);
  return AddDisplay(monitor, screens.Find(monitor), mode, false);
}

// Builds the list of displays: first the one with the default public screen, then the other
// monitors. The lock on that screen is kept in the driver until MOS_CloseDisplay. Only the first
// display is essential; a failure with one of the others is passed over.
bool MOS_InitModes(VYR_VideoDevice *device) {
  MOS_TRACE_ENTRY();
  MOS_VideoData *driver = DriverData(device);
  PublicScreens screens;
  MOS_ScanPublicScreens(&screens);
  driver->public_screen = LockPubScreen(nullptr);
  if (!driver->public_screen) return MOS_TRACE("LockPubScreen failed"), VYR_SetOutOfMemoryError();
  // MOS_FollowDesktopSize compares the screen with these values to notice a change.
  driver->desktop_w = driver->public_screen->Width, driver->desktop_h = driver->public_screen->Height;
  if (!AddFirstDisplay(driver->public_screen, screens)) {
    UnlockPubScreen(nullptr, driver->public_screen);
    driver->public_screen = nullptr;
    return false;
  }
  // Added after the last failure that returns, so that no early return has to end it again.
  // EndWorkbenchClient does that.
  driver->workbench_client = AddWorkbenchClient(&driver->notify_port, -20);
  Object *first = MonitorOf(driver->public_screen);
  // This monitor has its display already, and the mode that was made for it again is freed. No
  // events are sent, as the displays are only being set up.
  ForEachMonitor(screens, [first](Object *monitor, const MOS_PublicScreenInfo *screen, const VYR_DisplayMode &mode) {
    if (monitor == first)
      VYR_FreeMemory(mode.internal);
    else
      AddDisplay(monitor, screen, mode, false);
  });
  MOS_ArrangeDisplays(device);
  return true;
}

// The display whose record has this value, or null.
template <class T>
static VYR_VideoDisplay *FindDisplay(VYR_VideoDevice *device, T *MOS_DisplayData::*field, const T *value) {
  // A null value finds nothing. Otherwise a search for the custom screen while none is open would
  // match the first display that has none.
  for (int i = 0; value && i < device->num_displays; ++i) {
    const MOS_DisplayData *data = DriverData(device->displays[i]);
    if (data && data->*field == value) return device->displays[i];
  }
  return nullptr;
}

// Takes over mode.internal and frees the record of the former desktop mode.
static void UpdateDisplay(VYR_VideoDisplay *display, const MOS_PublicScreenInfo *screen, VYR_DisplayMode mode) {
  SetScreenName(DriverData(display), screen);
  MOS_UpdateDisplayName(display, screen->monitor);
  VYR_FreeMemory(display->desktop_mode.internal);
  mode.displayID = display->id;
  VYR_FinalizeDisplayMode(&mode);
  // Overwritten in place: MOS_SetDisplayMode recognises the desktop mode by its address, which
  // stays the same.
  display->desktop_mode = mode;
}

// Brings the displays in line with the public screens that are open now. Known monitors are
// updated and keep their display, new ones are added, and those that lost their last public screen
// are removed. Without a request in refresh_displays it does nothing.
void MOS_RefreshDisplays(VYR_VideoDevice *device) {
  MOS_TRACE_ENTRY();
  if (!DriverData(device)->refresh_displays) return;
  // Cleared before the scan, so that a request made during the work below stays for the next call.
  DriverData(device)->refresh_displays = false;
  PublicScreens screens;
  MOS_ScanPublicScreens(&screens);
  // With no public screen at all, every display would be removed. They stay as they are instead.
  if (!screens.count) return;
  ForEachMonitor(screens, [device](Object *monitor, const MOS_PublicScreenInfo *screen, const VYR_DisplayMode &mode) {
    VYR_VideoDisplay *display = FindDisplay(device, &MOS_DisplayData::monitor, monitor);
    if (display)
      UpdateDisplay(display, screen, mode);
    else
      AddDisplay(monitor, screen, mode, true);
  });
  // Backwards, because a removal moves the later displays down and the earlier ones keep their
  // index. The count is checked again each time, in case it has dropped by more than one.
  for (int i = device->num_displays - 1; i >= 0; --i) {
    if (i < device->num_displays && !screens.Find(DriverData(device->displays[i])->monitor))
      VYR_DelVideoDisplay(device->displays[i]->id, true);
  }
  MOS_ArrangeDisplays(device);
}

// The desktop may get another size while its screen stays open.
void MOS_FollowDesktopSize(VYR_VideoDevice *device) {
  MOS_VideoData *driver = DriverData(device);
  const Screen *screen = driver->public_screen;
  // The driver's lock keeps this screen open, so its size can be read at any time.
  if (!screen || (screen->Width == driver->desktop_w && screen->Height == driver->desktop_h)) return;
  driver->desktop_w = screen->Width, driver->desktop_h = screen->Height;
  // MOS_RefreshDisplays returns at once without this.
  driver->refresh_displays = true;
  MOS_RefreshDisplays(device);
  // Full screens fill it again, and the displays beside it have another place now.
  ForEachWindow([device](VYR_Window *window) {
    constexpr VYR_WindowFlags kUnseen = VYR_WINDOW_HIDDEN | VYR_WINDOW_MINIMIZED;
    // The window may go away during the update, so ref is asked before the window is used again.
    const WindowRef ref(window);
    if ((window->flags & (VYR_WINDOW_FULLSCREEN | kUnseen)) == VYR_WINDOW_FULLSCREEN)
      VYR_UpdateFullscreenMode(window, kUpdateFullscreen, true);
    if (!ref.Gone()) MOS_ReportGeometry(device, window);
  });
}

// x comes from MOS_ArrangeDisplays, and y is 0 because the displays form one row. The size follows
// the current mode when there is one, though the places are worked out from the desktop modes.
bool MOS_GetDisplayBounds(VYR_VideoDevice *, VYR_VideoDisplay *display, VYR_Rect *rect) {
  const VYR_DisplayMode *mode = display->current_mode ? display->current_mode : &display->desktop_mode;
  const MOS_DisplayData *data = DriverData(display);
  *rect = {data ? data->x : 0, 0, mode->w, mode->h};
  return true;
}

// Begins with the full bounds and takes away what the public screen doesn't offer. Where no screen
// can be asked, the full bounds stand and the result is still true.
bool MOS_GetDisplayUsableBounds(VYR_VideoDevice *device, VYR_VideoDisplay *display, VYR_Rect *rect) {
  MOS_GetDisplayBounds(device, display, rect);
  const MOS_DisplayData *data = DriverData(display);
  bool has_name = data && *data->pubscreen_name;
  if (!has_name && display->id != VYR_GetPrimaryDisplay()) return true;
  // The primary display without a name falls back on the default public screen, for which null
  // asks.
  Screen *screen = LockPubScreen(has_name ? data->pubscreen_name : nullptr);
  if (!screen) return true;
  // It may have less room than its monitor.
  rect->w = std::min<int>(rect->w, screen->Width), rect->h = std::min<int>(rect->h, screen->Height);
  // With a BarHeight of 19 on a height of 1080, bar is 20 and the area runs from y = 20 with a
  // height of 1060. A bar as high as the area or higher is ignored, so the height never drops to 0
  // through it.
  int bar = screen->Flags & SHOWTITLE ? screen->BarHeight + 1 : 0;
  if (rect->h > bar) {
    rect->y += bar;
    rect->h -= bar;
  }
  UnlockPubScreen(nullptr, screen);
  return true;
}

VYR_DisplayID MOS_GetDisplayForWindow(VYR_VideoDevice *device, VYR_Window *window) {
  SemaphoreLock lock(&DriverData(device)->swap_lock);  // threads that draw a window ask for its size
  // The system window and its screen are read under the lock. Without a window, or on a screen
  // whose monitor has no display, the result is 0.
  const Window *win = SystemWindow(window);
  const Object *monitor = win && win->screen ? MonitorOf(win->screen) : nullptr;
  const VYR_VideoDisplay *display = FindDisplay(device, &MOS_DisplayData::monitor, monitor);
  return display ? display->id : 0;
}

// Screens.

void MOS_StopBlanker(Screen *screen, bool stop) {
  const TagItem tags[] = {Tag(SA_StopBlanker, stop), {TAG_DONE, 0}};
  SetAttrsA(screen, tags);
}

// Locks the default public screen again after MOS_CloseDisplay. While the driver holds one,
// nothing happens.
bool MOS_OpenDisplay(VYR_VideoDevice *device) {
  MOS_TRACE_ENTRY();
  MOS_VideoData *driver = DriverData(device);
  if (driver->public_screen) return true;
  driver->public_screen = LockPubScreen(nullptr);
  if (!driver->public_screen) return MOS_TRACE("LockPubScreen failed"), false;
  // Remembers that the blanker was stopped on this screen, so that MOS_CloseDisplay undoes it only
  // then.
  driver->screensaver_suspend_count = device->suspend_screensaver;
  if (device->suspend_screensaver) MOS_StopBlanker(driver->public_screen, true);
  return true;
}

static void ReplyNotifications(MOS_VideoData *driver) {
  while (Message *message = GetMsg(&driver->notify_port)) ReplyMsg(message);
}

// The Workbench keeps a client as long as it waits for its reply.
static void EndWorkbenchClient(MOS_VideoData *driver) {
  // Replies and tries to leave up to 200 times, one tick of 1/50 second apart, so it gives up
  // after about 4 seconds. The first try doesn't wait.
  for (int i = 0; i < 200 && driver->workbench_client; ++i) {
    if (i) Delay(1);
    ReplyNotifications(driver);
    if (RemWorkbenchClient(driver->workbench_client)) driver->workbench_client = nullptr;
  }
  // Messages may have come in since the last round, or there was no client to end and the loop
  // didn't run.
  ReplyNotifications(driver);
}

VYR_VideoDisplay *MOS_FindCustomDisplay(VYR_VideoDevice *device) {
  return FindDisplay(device, &MOS_DisplayData::custom_screen, DriverData(device)->custom_screen);
}

// A window that still fills the display does so in the desktop's mode from now on.
static void ReturnToDesktopMode(VYR_VideoDisplay *display) {
  // Cleared first. The record's custom_screen is null by now too, and with both so
  // MOS_SetDisplayMode ignores the display instead of switching screens again.
  display->fullscreen_active = false;
  if (VYR_Window *window = display->fullscreen_window)
    window->current_fullscreen_mode.w = window->current_fullscreen_mode.h = 0;
  VYR_SetCurrentDisplayMode(display, &display->desktop_mode);
}

// Closes the custom screen. Its display is back in the desktop's mode then, unless it is the one that is switching.
// False, and the screen stays, while foreign windows are on it.
static bool MOS_CloseScreen(VYR_VideoDevice *device, const VYR_VideoDisplay *switching) {
  MOS_TRACE_ENTRY();
  MOS_VideoData *driver = DriverData(device);
  Screen *screen = driver->custom_screen;
  if (!screen) return true;
  // Must be looked up while driver->custom_screen is still set, as the search goes by that value.
  VYR_VideoDisplay *display = MOS_FindCustomDisplay(device);
  MOS_TRACE("Trying to closing custom screen %p", static_cast<void *>(screen));
  MOS_GL_DetachScreenContexts(device, screen);
  // On failure the driver and the display still refer to the screen, so a later call can try
  // again. The GL contexts have been detached by then.
  if (!CloseScreen(screen)) return MOS_TRACE("Screen has open window(s), cannot close"), false;
  driver->custom_screen = nullptr;
  driver->custom_screen_3d = false;
  if (!display) return true;
  DriverData(display)->custom_screen = nullptr;
  // The display that is switching gets its new mode from the switch itself.
  if (display != switching) ReturnToDesktopMode(display);
  return true;
}

// The custom screen goes first, then the lock on the public one. With keep_notify the Workbench
// client stays for a later MOS_OpenDisplay.
void MOS_CloseDisplay(VYR_VideoDevice *device, bool keep_notify) {
  MOS_TRACE_ENTRY();
  MOS_VideoData *driver = DriverData(device);
  MOS_CloseScreen(device, nullptr);
  if (driver->public_screen) {
    if (driver->screensaver_suspend_count) MOS_StopBlanker(driver->public_screen, false);
    driver->screensaver_suspend_count = 0;
    UnlockPubScreen(nullptr, driver->public_screen);
    driver->public_screen = nullptr;
  }
  if (!keep_notify) EndWorkbenchClient(driver);
}

// All windows go where an exclusive full screen is, but for those that fill another monitor.
Screen *MOS_CustomScreenFor(VYR_VideoDevice *device, const VYR_Window *window, VYR_DisplayID id) {
  const VYR_VideoDisplay *display = MOS_FindCustomDisplay(device);
  // Only a full screen window with a known display other than the custom screen's stays away. An
  // id of 0 counts as no wish, and the window goes to the custom screen.
  bool elsewhere = window->flags & VYR_WINDOW_FULLSCREEN && display && id && display->id != id;
  return elsewhere ? nullptr : DriverData(device)->custom_screen;
}

// Gives the custom screen up once no full screen window that is shown is left on it. Other windows
// there don't keep it open; they move to where windows open next.
void MOS_LeaveCustomScreen(VYR_VideoDevice *device) {
  const Screen *screen = DriverData(device)->custom_screen;
  if (!screen) return;
  for (const VYR_Window *window = device->windows; window; window = window->next) {
    const Window *win = SystemWindow(window);
    bool fills = (window->flags & (VYR_WINDOW_FULLSCREEN | VYR_WINDOW_HIDDEN)) == VYR_WINDOW_FULLSCREEN;
    if (fills && win && win->screen == screen) return;
  }
  // A screen with windows can't close, so they go first. They open again in any case, even if the
  // screen had to stay.
  MOS_CloseWindows(device, screen);
  MOS_CloseScreen(device, nullptr);
  MOS_OpenWindows(device);
}

// Sets the error text for a code from OpenScreenTagList. Codes that aren't listed, 0 included, get
// the general text.
static bool SetScreenError(int32_t code) {
  switch (code) {
    case OSERR_NOMONITOR:
      return VYR_SetError("Monitor for display mode not available");
    case OSERR_NOCHIPS:
      return VYR_SetError("Newer custom chips required");
    case OSERR_NOMEM:
    case OSERR_NOCHIPMEM:
      return VYR_SetOutOfMemoryError();
    case OSERR_PUBNOTUNIQUE:
      return VYR_SetError("Public screen name not unique");
    case OSERR_UNKNOWNMODE:
    case OSERR_TOODEEP:
      return VYR_SetError("Unknown display mode");
    case OSERR_ATTACHFAIL:
      return VYR_SetError("Attachment failed");
  }
  return VYR_SetError("OpenScreen failed");
}

// Only formats with 1 in the top four bits carry their bits per pixel in bits 8 to 15; others give
// 0. For 0x16161804 that is 0x18, or 24.
static int BitsPerPixel(VYR_PixelFormat format) { return format >> 28 == 1 ? format >> 8 & 0xFF : 0; }

// With PenMode off the colour is a direct ARGB value, here opaque black, instead of a pen number.
// RectFill includes its last column and row, hence the -1.
static void FillBlack(Screen *screen) {
  const TagItem tags[] = {Tag(RPTAG_PenMode, 0), Tag(RPTAG_FgColor, 0xFF000000), {TAG_DONE, 0}};
  SetRPAttrsA(&screen->RastPort, tags);
  RectFill(&screen->RastPort, 0, 0, screen->Width - 1, screen->Height - 1);
}

// Needs a mode with a record, and no custom screen open, since the pointers to the former one
// would be lost. MOS_SetDisplayMode sees to both.
static bool OpenCustomScreen(MOS_VideoData *driver, MOS_DisplayData *data, const VYR_DisplayMode &mode) {
  const auto &details = *static_cast<const MOS_DisplayModeData *>(mode.internal);
  const char *title = FilePart(driver->app_name);
  int32_t error = 0;
  const TagItem tags[] = {Tag(SA_Width, mode.w),
                          Tag(SA_Height, mode.h),
                          Tag(SA_Depth, BitsPerPixel(mode.format)),
                          Tag(SA_DisplayID, details.mode_id),
                          Tag(SA_Monitor, data->monitor),
                          Tag(SA_Quiet, true),
                          Tag(SA_ShowTitle, false),
                          Tag(SA_Title, title),
                          Tag(SA_AdaptSize, true),
                          TagIf(details.hw_3d, SA_Hardware3D, true),
                          Tag(SA_ErrorCode, &error),
                          {TAG_DONE, 0}};
  Screen *screen = OpenScreenTagList(nullptr, tags);
  MOS_TRACE("Opened screen '%s' id %lu: %d*%d*%d 3D=%d (address %p) on monitor object=%p", title, long(details.mode_id),
            mode.w, mode.h, BitsPerPixel(mode.format), details.hw_3d, static_cast<void *>(screen),
            static_cast<void *>(data->monitor));
  if (!screen) return SetScreenError(error);
  FillBlack(screen);
  // Both are set together and only after success: MOS_FindCustomDisplay finds the display by
  // comparing the two.
  data->custom_screen = driver->custom_screen = screen;
  driver->custom_screen_3d = details.hw_3d;
  return true;
}

// Opens a custom screen for an exclusive mode, or closes it for the desktop mode. Since there is
// one custom screen for all displays, a switch on one display also closes the screen of another.
bool MOS_SetDisplayMode(VYR_VideoDevice *device, VYR_VideoDisplay *display, VYR_DisplayMode *mode) {
  MOS_VideoData *driver = DriverData(device);
  MOS_DisplayData *data = DriverData(display);
  if (!data || !mode) return true;
  // Compared by address: another mode with the same size and format still gets a screen of its
  // own.
  const bool desktop = mode == &display->desktop_mode;
  if (!display->fullscreen_active && !data->custom_screen) {
    MOS_TRACE("Not a fullscreen exclusive (fullscreen_active=0) -> ignore SetDisplayMode");
    return true;
  }
  // The screen already shows this mode, so the windows needn't close and open again.
  if (data->custom_screen && mode == display->current_mode) return true;
  if (desktop) {
    MOS_TRACE("SetDisplayMode: the desktop mode (%dx%d bpp=%d) -> desktop, no CustomScreen", mode->w, mode->h,
              BitsPerPixel(mode->format));
    if (!data->custom_screen) return true;
  } else if (!mode->internal) {
    return VYR_SetError("SetDisplayMode: missing mode->internal (modeid)");
  }
  // Windows can't move from screen to screen: they close, and open again on the one that is there then.
  if (driver->custom_screen) MOS_CloseWindows(device, driver->custom_screen);
  // Passing the display keeps MOS_CloseScreen from putting it back in the desktop's mode in the
  // middle of the switch.
  bool done = MOS_CloseScreen(device, display) || VYR_SetError("The screen of the former display mode is still in use");
  if (done && !desktop) done = OpenCustomScreen(driver, data, *mode);
  // Runs after a failure too, or the windows closed above would stay closed.
  MOS_OpenWindows(device);
  return done;
}
