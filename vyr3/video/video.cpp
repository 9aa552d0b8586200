// The video device: the choice of a driver, start and end. The thread that starts video is the video thread.
#include <vyr3/hints.h>
#include <vyr3/memory.h>

#include <iterator>

#include "core/init_p.h"
#include "core/objects.h"
#include "displays_p.h"
#include "drivers_p.h"
#include "events/events_p.h"
#include "events/keyboard_p.h"
#include "events/mouse_p.h"
#include "events/pen_p.h"
#include "events/touch_p.h"
#include "frame/opener.h"
#include "system/timer_p.h"
#include "window_p.h"

// Starts and ends video for an opener and holds the device that the rest of the video code asks
// for. A start brings up the input parts, creates a device through the driver list, publishes it,
// and then lets the driver initialize it. Publishing divides the failure paths: before it only the
// input parts are undone, after it the full shutdown does the work. During that shutdown the
// device stays current while windows, graphics libraries and displays go.
struct VideoState {
  VYR_VideoDevice *device = nullptr;
};
static PerOpener<VideoState> video;

VYR_VideoDevice *VYR_GetVideoDevice() { return video->device; }

// What video needs of the input devices, in the order of their start.
constexpr Subsystem kInputParts[] = {
    {[] { return VYR_InitSubSystem(VYR_INIT_EVENTS); }, [] { VYR_QuitSubSystem(VYR_INIT_EVENTS); }},
    {VYR_InitKeyboard, VYR_QuitKeyboard},
    {VYR_InitMouse, VYR_QuitMouse},
    {VYR_InitTouch, VYR_QuitTouch},
    {VYR_InitPen, VYR_QuitPen},
};

// Stops the first count parts, last started first: a count of 2 stops the keyboard, then the
// events.
static void StopInput(int count) {
  while (count--) kInputParts[count].stop();
}

static bool StartInput() {
  for (const Subsystem &part : kInputParts) {
    if (part.start()) continue;
    ErrorKeeper error;
    // The pointer difference is the index of the part that failed, which is also the number
    // already started. If the mouse fails at index 2, the keyboard and the events are stopped.
    StopInput(int(&part - kInputParts));
    return false;
  }
  return true;
}

static VYR_VideoDevice *CreateDevice(const char *names) {
  VYR_VideoDevice *device = nullptr;
  auto create = [&](const VYR_VideoBootstrap *driver) {
    // The lambda leaves the device in the outer variable; a null one makes it return false, which
    // declines this driver.
    device = driver->create();
    if (device) device->name = driver->name;
    return device != nullptr;
  };
  if (TryVideoDrivers(names, create)) return VYR_LogChosenBackend("video", device->name), device;
  if (names)
    VYR_SetError("%s not available", names);
  else
    VYR_SetError("No available video device");
  return nullptr;
}

static bool StartDevice(VYR_VideoDevice *device) {
  if (!device->video_init(device)) return false;
  // A driver that initializes without adding a display counts as failed.
  return device->num_displays || VYR_SetError("The video driver did not add any displays");
}

bool VYR_VideoInit(const char *driver) {
  // A second start replaces the running device; it does not add to it.
  VYR_VideoQuit();
  VYR_EnsureTicksInitialized();
  if (!StartInput()) return false;
  VYR_VideoDevice *device = CreateDevice(driver ? driver : VYR_GetHint("VYR_VIDEO_DRIVER"));
  if (!device) {
    ErrorKeeper error;
    // No device is published yet, so VYR_VideoQuit would return at once; the input parts are
    // stopped here directly.
    StopInput(std::size(kInputParts));
    return false;
  }
  video->device = device;
  device->thread_id = VYR_GetCurrentThreadID();
  VYR_GL_ResetAttributes();
  if (!StartDevice(device)) {
    ErrorKeeper error;
    VYR_VideoQuit();
    return false;
  }
  if (!VYR_GetHintBoolean("VYR_VIDEO_ALLOW_SCREENSAVER", false)) VYR_DisableScreenSaver();
  VYR_EnsureDefaultCursor();
  return true;
}

static void UnloadGraphicsLibraries(VYR_VideoDevice *device) {
  // However often a library was loaded, the driver unloads it once: a count of 3 gives one call,
  // then becomes zero.
  if (device->gl_library_refcount) device->gl_unload_library(device);
  if (device->vulkan_library_refcount) device->vulkan_unload_library(device);
  device->gl_library_refcount = device->vulkan_library_refcount = 0;
}

void VYR_VideoQuit() {
  VYR_VideoDevice *device = video->device;
  // The quitting mark turns away a nested call that arrives while the windows or the driver are
  // being taken down.
  if (!device || device->quitting) return;
  device->quitting = true;
  StopInput(std::size(kInputParts) - 1);  // pens stay: windows and the driver may still hold some
  if (device->suspend_screensaver) VYR_EnableScreenSaver();
  while (device->windows) VYR_DestroyWindow(device->windows);
  UnloadGraphicsLibraries(device);
  device->video_quit(device);
  while (device->num_displays) VYR_DelVideoDisplay(device->displays[device->num_displays - 1]->id, false);
  VYR_FreeMemory(device->displays);
  VYR_CancelClipboardData(0);
  VYR_FreeMemory(device->primary_selection_text);
  device->free_device(device);
  // Kept until here because CheckWindow and others refuse to work without a current device.
  video->device = nullptr;
  VYR_QuitPen();
}

int VYR_GetNumVideoDrivers() { return std::size(kVideoDrivers); }

const char *VYR_GetVideoDriver(int index) {
  if (index < 0 || index >= VYR_GetNumVideoDrivers()) return InvalidParameter("index"), nullptr;
  return kVideoDrivers[index]->name;
}

const char *VYR_GetCurrentVideoDriver() {
  if (!video->device) return VideoNotStarted(), nullptr;
  return video->device->name;
}

bool VYR_SyncWindowOperations() { return VYR_GetHintBoolean("VYR_VIDEO_SYNC_WINDOW_OPERATIONS", false); }

VYR_SystemTheme VYR_GetSystemTheme() {
  return video->device ? VYR_SystemTheme(video->device->system_theme) : VYR_SYSTEM_THEME_UNKNOWN;
}

void VYR_SetSystemTheme(VYR_SystemTheme theme) {
  VYR_VideoDevice *device = video->device;
  if (!device || device->system_theme == theme) return;
  device->system_theme = theme;
  VYR_SendSystemThemeChangedEvent();
}

// The driver reads the new state in the device.
static bool SuspendScreenSaver(bool suspend) {
  VYR_VideoDevice *device = video->device;
  if (!device) return VideoNotStarted();
  if (device->suspend_screensaver == suspend) return true;
  device->suspend_screensaver = suspend;
  return device->suspend_screen_saver(device);
}
bool VYR_ScreenSaverEnabled() { return !video->device || !video->device->suspend_screensaver; }
bool VYR_EnableScreenSaver() { return SuspendScreenSaver(false); }
bool VYR_DisableScreenSaver() { return SuspendScreenSaver(true); }
