// Making windows. The video thread.
#include <vyr3/hints.h>
#include <vyr3/init.h>
#include <vyr3/memory.h>
#include <vyr3/string.h>

#include <algorithm>

#include "base/owner.h"
#include "core/objects.h"
#include "displays_p.h"
#include "events/window_ref_p.h"
#include "window_graphics_p.h"
#include "window_p.h"

// Turns a set of properties into a window, or into null and an error. VYR_CreateWindow and
// VYR_CreatePopupWindow pack their arguments into temporary properties and go through
// VYR_CreateWindowWithProperties as well. There a WindowRequest is read, checked and adjusted step
// by step, and the window record is allocated only once the request has passed. The record is
// filled and linked into the device's list before the driver is called, so that VYR_DestroyWindow
// can undo a failure. From the driver call on, events may destroy the window, and a WindowRef
// tells whether it is still there.
constexpr VYR_WindowFlags kTypeFlags = VYR_WINDOW_MODAL | VYR_WINDOW_UTILITY | kPopupFlags;

// Ties a boolean property to a window flag. ReadRequest only ever adds flags from this table: a
// property that is false does not clear a flag already given in VYR_PROP_WINDOW_CREATE_FLAGS.
struct FlagProperty {
  const char *name;
  VYR_WindowFlags flag;
  bool inverted;  // the flag stands for the property's absence of truth
};
constexpr FlagProperty kFlagProperties[] = {
    {VYR_PROP_WINDOW_CREATE_ALWAYS_ON_TOP, VYR_WINDOW_ALWAYS_ON_TOP},
    {VYR_PROP_WINDOW_CREATE_BORDERLESS, VYR_WINDOW_BORDERLESS},
    {VYR_PROP_WINDOW_CREATE_FOCUSABLE, VYR_WINDOW_NOT_FOCUSABLE, true},
    {VYR_PROP_WINDOW_CREATE_FULLSCREEN, VYR_WINDOW_FULLSCREEN},
    {VYR_PROP_WINDOW_CREATE_HIDDEN, VYR_WINDOW_HIDDEN},
    {VYR_PROP_WINDOW_CREATE_HIGH_PIXEL_DENSITY, VYR_WINDOW_HIGH_PIXEL_DENSITY},
    {VYR_PROP_WINDOW_CREATE_MAXIMIZED, VYR_WINDOW_MAXIMIZED},
    {VYR_PROP_WINDOW_CREATE_MENU, VYR_WINDOW_POPUP_MENU},
    {VYR_PROP_WINDOW_CREATE_METAL, VYR_WINDOW_METAL},
    {VYR_PROP_WINDOW_CREATE_MINIMIZED, VYR_WINDOW_MINIMIZED},
    {VYR_PROP_WINDOW_CREATE_MODAL, VYR_WINDOW_MODAL},
    {VYR_PROP_WINDOW_CREATE_MOUSE_GRABBED, VYR_WINDOW_MOUSE_GRABBED},
    {VYR_PROP_WINDOW_CREATE_OPENGL, VYR_WINDOW_OPENGL},
    {VYR_PROP_WINDOW_CREATE_RESIZABLE, VYR_WINDOW_RESIZABLE},
    {VYR_PROP_WINDOW_CREATE_TRANSPARENT, VYR_WINDOW_TRANSPARENT},
    {VYR_PROP_WINDOW_CREATE_TOOLTIP, VYR_WINDOW_TOOLTIP},
    {VYR_PROP_WINDOW_CREATE_UTILITY, VYR_WINDOW_UTILITY},
    {VYR_PROP_WINDOW_CREATE_VULKAN, VYR_WINDOW_VULKAN},
};

// What is asked for, step by step made fit for the driver.
struct WindowRequest {
  // Changes on the way: CheckType and ChooseGraphics add or drop flags, FillWindow may add full
  // screen, and the result is what Complete hands on.
  VYR_WindowFlags flags;
  VYR_Window *parent;
  // Holds real coordinates only after ChoosePlace; until then x and y may be markers for undefined
  // or centred.
  VYR_Rect place;
  bool external_context;
  // Remembered here because ChoosePlace overwrites the markers in place. A centred coordinate does
  // not count as undefined.
  bool undefined_x, undefined_y;
  VYR_DisplayID display;  // that the position names, or 0
};

// Number properties have 64 bits. A plain cast would wrap 3000000000 to a negative number; the
// clamp makes it 2147483647.
static int GetInt(VYR_PropertiesID properties, const char *name, int fallback) {
  return int(std::clamp<int64_t>(VYR_GetNumberProperty(properties, name, fallback), INT32_MIN, INT32_MAX));
}

static WindowRequest ReadRequest(VYR_PropertiesID properties) {
  WindowRequest request = {};
  request.flags = VYR_WindowFlags(VYR_GetNumberProperty(properties, VYR_PROP_WINDOW_CREATE_FLAGS, 0));
  for (const FlagProperty &property : kFlagProperties) {
    // The default equals inverted, so a property that is not set adds nothing. For the focusable
    // one, unset reads true and true != true fails; set to false, false != true holds and adds
    // VYR_WINDOW_NOT_FOCUSABLE.
    if (VYR_GetBooleanProperty(properties, property.name, property.inverted) != property.inverted)
      request.flags |= property.flag;
  }
  request.parent =
      static_cast<VYR_Window *>(VYR_GetPointerProperty(properties, VYR_PROP_WINDOW_CREATE_PARENT, nullptr));
  // Missing, zero and negative sizes all become 1, so later steps can count on a window of at
  // least one by one.
  request.place = {GetInt(properties, VYR_PROP_WINDOW_CREATE_X, VYR_WINDOWPOS_UNDEFINED),
                   GetInt(properties, VYR_PROP_WINDOW_CREATE_Y, VYR_WINDOWPOS_UNDEFINED),
                   std::max(GetInt(properties, VYR_PROP_WINDOW_CREATE_WIDTH, 0), 1),
                   std::max(GetInt(properties, VYR_PROP_WINDOW_CREATE_HEIGHT, 0), 1)};
  request.external_context =
      VYR_GetBooleanProperty(properties, VYR_PROP_WINDOW_CREATE_EXTERNAL_GRAPHICS_CONTEXT, false);
  return request;
}

static bool CheckType(const VYR_VideoDevice *device, WindowRequest *request) {
  // A parent that is being destroyed counts as none: the new window would be linked to a record
  // that is about to be freed.
  bool has_parent = AcceptsObject(request->parent, VYR_OBJECT_WINDOW) && !request->parent->is_destroying;
  if (request->flags & VYR_WINDOW_MODAL && !has_parent)
    return VYR_SetError("Modal windows must specify a parent window");
  if (request->flags & kPopupFlags) {
    if (!(device->quirks & kQuirkPopupWindows)) return NotSupported();
    if (!has_parent) return VYR_SetError("Tooltip and popup menu windows must specify a parent window");
    // For popups these flags are dropped without an error, unlike a missing parent.
    request->flags &= ~(VYR_WINDOW_FULLSCREEN | VYR_WINDOW_BORDERLESS | VYR_WINDOW_MINIMIZED | VYR_WINDOW_MAXIMIZED);
  }
  // A null parent is fine for an ordinary window, but one that was given has to be usable.
  if (request->parent && !has_parent) return VYR_SetError("Invalid window");
  VYR_WindowFlags type = request->flags & kTypeFlags;
  return !IsConflict(type) || VYR_SetError("Conflicting window type flags specified: 0x%.8x", unsigned(type));
}

static bool IsOpen(int coordinate) { return IsUndefinedPosition(coordinate) || IsCenteredPosition(coordinate); }

// Both undefined and centred coordinates put the window in the middle.
static void ChoosePlace(WindowRequest *request) {
  // A fixed coordinate is kept even when the other one is open. With both fixed, request->display
  // stays 0 and the undefined marks stay false.
  VYR_Rect &place = request->place;
  bool open_x = IsOpen(place.x), open_y = IsOpen(place.y);
  if (!open_x && !open_y) return;
  request->undefined_x = IsUndefinedPosition(place.x);
  request->undefined_y = IsUndefinedPosition(place.y);
  VYR_DisplayID display = 0;
  // The low 16 bits of an open coordinate name a display. The one in x wins; y is looked at when x
  // is fixed or names none. If x names 3 and y names 2, the window goes to 3.
  if (open_x) display = place.x & 0xFFFF;
  if (open_y && !display) display = place.y & 0xFFFF;
  // A display that has gone, or none named, falls back to the primary one.
  if (!display || !VYR_GetVideoDisplay(display)) display = VYR_GetPrimaryDisplay();
  request->display = display;
  VYR_Rect bounds;
  GetCenteringBounds(display, place.w, place.h, &bounds);
  // For bounds that start at 1920 and are 1920 wide, a window of 800 gets 1920 + (1920 - 800) / 2
  // = 2480. If it is wider than the bounds it sticks out on both sides.
  if (open_x) place.x = bounds.x + (bounds.w - place.w) / 2;
  if (open_y) place.y = bounds.y + (bounds.h - place.h) / 2;
}

static bool WantsSoftwareRendering() {
  const char *driver = VYR_GetHint("VYR_RENDER_DRIVER");
  return driver && !VYR_CompareStringsCaseless(driver, "software");
}

// Settles the graphics flags and loads what they need. After success the load has to be given back
// through UnloadGraphics with the same flags, by AllocateWindow if it fails and by
// VYR_DestroyWindow later.
static bool ChooseGraphics(const VYR_VideoDevice *device, WindowRequest *request) {
  VYR_WindowFlags graphics = request->flags & kGraphicsFlags;
  if (IsConflict(graphics))
    return VYR_SetError("Conflicting window graphics flags specified: 0x%.8x", unsigned(graphics));
  // The renderer will want it.
  if (!graphics && !request->external_context && device->gl_create_context && !WantsSoftwareRendering())
    request->flags |= VYR_WINDOW_OPENGL;
  if (!CheckGraphicsSupport(device, request->flags)) return false;
  if (LoadGraphics(request->flags)) return true;
  if (!(request->flags & VYR_WINDOW_OPENGL)) return false;
  // The flag must also go because UnloadGraphics goes by the flags, and would otherwise give back
  // a load that never succeeded.
  request->flags &= ~VYR_WINDOW_OPENGL;  // a window without OpenGL is better than none
  return true;
}

// Cleans up after itself, including the graphics load, because without a valid window
// VYR_DestroyWindow cannot do it.
static VYR_Window *AllocateWindow(const WindowRequest &request) {
  auto *window = AllocateRecord<VYR_Window>();
  if (window && VYR_SetObjectValid(window, VYR_OBJECT_WINDOW, true)) return window;
  VYR_FreeMemory(window);
  UnloadGraphics(request.flags);
  return nullptr;
}

static void FillWindow(VYR_VideoDevice *device, VYR_Window *window, WindowRequest *request) {
  window->id = VYR_GetNextObjectID();
  // These keep the place that was asked for, while x, y, w and h may become the whole display
  // below. Leaving full screen goes back to windowed.
  window->windowed = window->floating = request->place;
  window->undefined_x = request->undefined_x;
  window->undefined_y = request->undefined_y;
  window->pending_displayID = request->display;
  VYR_Rect place = request->place;
  // Has to come before the display lookup, which goes by the window's position and size.
  window->x = place.x, window->y = place.y, window->w = place.w, window->h = place.h;
  VYR_VideoDisplay *display = VYR_GetVideoDisplayForWindow(window);
  if (display) {
    const float values[] = {display->sdr_white_level, display->hdr_headroom};
    VYR_SetWindowHDRProperties(window, values, false);
  }
  // Written to the request and not just to the window, so that Complete passes it on too.
  if (device->quirks & kQuirkAlwaysFullscreen) request->flags |= VYR_WINDOW_FULLSCREEN;
  if (request->flags & VYR_WINDOW_FULLSCREEN) {
    window->pending_flags = VYR_WINDOW_FULLSCREEN;
    VYR_GetDisplayBounds(display ? display->id : VYR_GetPrimaryDisplay(), &place);
    window->x = place.x, window->y = place.y, window->w = place.w, window->h = place.h;
  }
  // Each window starts out hidden, whatever was asked for. The requested flags reach
  // VYR_FinishWindowCreation separately.
  window->flags = (request->flags & kCreationFlags) | VYR_WINDOW_HIDDEN;
  if (!device->set_window_driver_option) window->flags &= ~VYR_WINDOW_DRIVER_OPTION;
  window->display_scale = window->opacity = 1;
  // Taken once the position is final, since VYR_CheckWindowDisplayChanged compares with it to
  // detect a move.
  window->last_display_id = VYR_GetDisplayForWindow(window);
  window->external_graphics_context = request->external_context;
}

// Puts the window at the head of the list. Its own prev is not written: a null prev is what marks
// the first window when it is unlinked.
static void LinkWindow(VYR_VideoDevice *device, VYR_Window *window, VYR_Window *parent) {
  window->next = device->windows;
  if (device->windows) device->windows->prev = window;
  device->windows = window;
  CountWindow(1);
  VYR_LinkWindowToParent(window, parent);
}

// What is left when the driver has made its window.
static void Complete(VYR_Window *window, VYR_PropertiesID properties, VYR_WindowFlags flags) {
  // Setting the title and finishing may run event watchers, so the pixel size is only checked if
  // the window survived them.
  const WindowRef ref(window);
  window->flags &= ~VYR_WINDOW_MINIMIZED;  // asked for below
  const char *title = VYR_GetStringProperty(properties, VYR_PROP_WINDOW_CREATE_TITLE, nullptr);
  if (title) VYR_SetWindowTitle(window, title);
  VYR_FinishWindowCreation(window, flags);
  if (!ref.Gone()) VYR_CheckWindowPixelSizeChanged(window);
}

VYR_Window *VYR_CreateWindowWithProperties(VYR_PropertiesID properties) {
  // Video is started on demand, so a program may create a window without initialising it first.
  if (!VYR_GetVideoDevice() && !VYR_Init(VYR_INIT_VIDEO)) return nullptr;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return nullptr;
  WindowRequest request = ReadRequest(properties);
  if (!CheckType(device, &request)) return nullptr;
  ChoosePlace(&request);
  if (!ChooseGraphics(device, &request)) return nullptr;

  VYR_Window *window = AllocateWindow(request);
  if (!window) return nullptr;
  FillWindow(device, window, &request);
  window->constrain_popup = VYR_GetBooleanProperty(properties, VYR_PROP_WINDOW_CREATE_CONSTRAIN_POPUP, true);
  LinkWindow(device, window, request.parent);
  // Taken before the driver is called, because the window may already be gone when that returns.
  const WindowRef ref(window);
  if (device->create_window && !device->create_window(device, window, properties)) {
    // Destroying the window may set errors of its own; the caller should see the driver's.
    const ErrorKeeper error;
    if (!ref.Gone()) VYR_DestroyWindow(window);
    return nullptr;
  }
  if (!ref.Gone()) Complete(window, properties, request.flags);
  if (ref.Gone()) return VYR_SetError("Invalid window"), nullptr;  // an event watcher destroyed it
  // Success leaves no message behind, such as one from an OpenGL load that was given up.
  VYR_ClearError();
  return window;
}

// Sets of properties for the simple forms.

static bool SetCommon(VYR_PropertiesID properties, int w, int h, VYR_WindowFlags flags) {
  // Stops at the first property that cannot be set, and the callers then create no window.
  return VYR_SetNumberProperty(properties, VYR_PROP_WINDOW_CREATE_WIDTH, w) &&
         VYR_SetNumberProperty(properties, VYR_PROP_WINDOW_CREATE_HEIGHT, h) &&
         VYR_SetNumberProperty(properties, VYR_PROP_WINDOW_CREATE_FLAGS, int64_t(flags));
}

VYR_Window *VYR_CreateWindow(const char *title, int w, int h, VYR_WindowFlags flags) {
  VYR_PropertiesID properties = VYR_CreateProperties();
  // A null or empty title sets no property, and Complete then leaves the title alone.
  bool set = properties && SetCommon(properties, w, h, flags) &&
             (!title || !*title || VYR_SetStringProperty(properties, VYR_PROP_WINDOW_CREATE_TITLE, title));
  VYR_Window *window = set ? VYR_CreateWindowWithProperties(properties) : nullptr;
  VYR_DestroyProperties(properties);
  return window;
}

// The offsets are relative to the parent. Only the popup flag is checked here; a missing or
// invalid parent is refused by CheckType.
VYR_Window *VYR_CreatePopupWindow(VYR_Window *parent, int offset_x, int offset_y, int w, int h, VYR_WindowFlags flags) {
  if (!(flags & kPopupFlags)) {
    VYR_SetError("Popup windows must specify either the 'VYR_WINDOW_TOOLTIP' or the 'VYR_WINDOW_POPUP_MENU' flag");
    return nullptr;
  }
  VYR_PropertiesID properties = VYR_CreateProperties();
  bool set = properties && SetCommon(properties, w, h, flags) &&
             VYR_SetPointerProperty(properties, VYR_PROP_WINDOW_CREATE_PARENT, parent) &&
             VYR_SetNumberProperty(properties, VYR_PROP_WINDOW_CREATE_X, offset_x) &&
             VYR_SetNumberProperty(properties, VYR_PROP_WINDOW_CREATE_Y, offset_y);
  VYR_Window *window = set ? VYR_CreateWindowWithProperties(properties) : nullptr;
  // Runs on failure as well, so the temporary set does not outlive the call.
  VYR_DestroyProperties(properties);
  return window;
}
