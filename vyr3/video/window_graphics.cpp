// The graphics interfaces that a window can be made for, and changing a window to another one. The video thread.
#include "window_graphics_p.h"

#include <vyr3/opengl.h>
#include <vyr3/vulkan.h>

#include "core/objects.h"
#include "events/window_ref_p.h"
#include "window_p.h"

// Checks, loads and swaps the graphics interface of a window. VYR_ReconfigureWindow tries to keep
// the driver's window and falls back on VYR_RecreateWindow, which hides it, destroys it, makes it
// again from the floating geometry and repeats its settings. A graphics flag in window->flags
// stands for a library that the window has loaded, so each change has to load, unload and set
// flags in step. Metal has no library to load here.
bool CheckGraphicsSupport(const VYR_VideoDevice *device, VYR_WindowFlags flags) {
  const char *missing = nullptr;
  if (flags & VYR_WINDOW_OPENGL && !device->gl_create_context)
    missing = "OpenGL";
  else if (flags & VYR_WINDOW_VULKAN && !device->vulkan_create_surface)
    missing = "Vulkan";
  else if (flags & VYR_WINDOW_METAL && !device->metal_create_view)
    missing = "Metal";
  return !missing || VYR_SetError(
                         "%s support is either not configured in VYR or not available in current VYR video "
                         "driver (%s) or platform",
                         missing, device->name);
}

bool LoadGraphics(VYR_WindowFlags flags) {
  // Callers that have passed CheckGraphics ask for one interface at most, so when the Vulkan
  // library fails to load, no OpenGL library is left behind.
  if (flags & VYR_WINDOW_OPENGL && !VYR_GL_LoadLibrary(nullptr)) return false;
  return !(flags & VYR_WINDOW_VULKAN) || VYR_Vulkan_LoadLibrary(nullptr);
}

void UnloadGraphics(VYR_WindowFlags flags) {
  if (flags & VYR_WINDOW_OPENGL) VYR_GL_UnloadLibrary();
  if (flags & VYR_WINDOW_VULKAN) VYR_Vulkan_UnloadLibrary();
}

void ChangeGraphics(VYR_Window *window, VYR_WindowFlags graphics) {
  // Has to read the former flags before the next line replaces them.
  UnloadGraphics(window->flags);
  window->flags = (window->flags & ~kGraphicsFlags) | graphics;
}

static bool CheckGraphics(VYR_WindowFlags flags) {
  if (IsConflict(flags & kGraphicsFlags)) return VYR_SetError("Conflicting window flags specified");
  return CheckGraphicsSupport(VYR_GetVideoDevice(), flags);
}

// What the new driver window doesn't know yet.
static void RepeatSettings(VYR_VideoDevice *device, VYR_Window *window) {
  // Only what differs from a fresh window is sent; limits of 0 are none and need no call.
  if (window->title) device->set_window_title(device, window);
  if (window->icon) device->set_window_icon(device, window, window->icon);
  if (window->min_w || window->min_h) device->set_window_minimum_size(device, window);
  if (window->max_w || window->max_h) device->set_window_maximum_size(device, window);
  if (window->min_aspect > 0 || window->max_aspect > 0) device->set_window_aspect_ratio(device, window);
  if (device->set_window_hit_test && window->hit_test) device->set_window_hit_test(window, true);
}

static bool CreateAgain(VYR_VideoDevice *device, VYR_Window *window) {
  if (!device->create_window) return true;
  // The new window starts out floating, since maximizing and full screen are asked for again
  // later. With the old values a maximized window would be made as large as that and have no
  // smaller size to return to.
  window->windowed = window->floating;
  window->x = window->floating.x, window->y = window->floating.y;
  window->w = window->floating.w, window->h = window->floating.h;
  return device->create_window(device, window, 0);
}

bool VYR_RecreateWindow(VYR_Window *window, VYR_WindowFlags flags) {
  if (!CheckGraphics(flags)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  const WindowRef ref(window);
  const VYR_WindowFlags external = window->flags & VYR_WINDOW_EXTERNAL;
  // Before anything is lost, so that a missing library leaves the window as it is.
  if (!LoadGraphics(flags)) return false;
  // A minimized window may be invisible without being hidden.
  if (window->flags & VYR_WINDOW_MINIMIZED) flags &= ~VYR_WINDOW_HIDDEN;
  if (window->flags & VYR_WINDOW_MODAL) VYR_SetWindowModal(window, false);
  if (!external) {
    // Hiding a window that is hidden already clears restore_on_show, and a child waiting for its
    // parent would then not come back with it.
    bool restore_on_show = window->restore_on_show;
    VYR_HideWindow(window);
    if (ref.Get()) window->restore_on_show = restore_on_show;
  }
  if (ref.Get()) VYR_DestroyWindowSurface(window);
  if (ref.Gone()) return UnloadGraphics(flags), VYR_SetError("Invalid window");
  if (!external) device->destroy_window(device, window);
  // The new library was loaded before this, so if both interfaces are the same it isn't given up
  // in between.
  UnloadGraphics(window->flags);

  // The window counts as hidden until VYR_FinishWindowCreation shows it, so states applied before
  // that wait in pending_flags.
  window->flags = (flags & kCreationFlags) | VYR_WINDOW_HIDDEN | external;
  if (!external && !CreateAgain(device, window)) {
    UnloadGraphics(flags);
    // The library is given back already; a flag left here would have it unloaded a second time
    // later.
    window->flags &= ~kGraphicsFlags;
    return false;
  }
  window->flags &= ~VYR_WINDOW_MINIMIZED;  // asked for below
  RepeatSettings(device, window);
  VYR_FinishWindowCreation(window, flags);
  return !ref.Gone() || VYR_SetError("Invalid window");
}

bool VYR_ReconfigureWindow(VYR_Window *window, VYR_WindowFlags flags) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  VYR_WindowFlags graphics = flags & kGraphicsFlags;
  // If the check fails, VYR_RecreateWindow repeats it and returns false with the error before it
  // touches the window.
  if (device->reconfigure_window && !(window->flags & kGraphicsFlags) && CheckGraphics(flags)) {
    const WindowRef ref(window);
    VYR_DestroyWindowSurface(window);
    if (ref.Gone()) return VYR_SetError("Invalid window");
    if (LoadGraphics(graphics)) {
      if (device->reconfigure_window(device, window, graphics)) {
        // The flag is added only once the driver has agreed. Otherwise the library is given back,
        // and VYR_RecreateWindow loads it again for itself.
        window->flags |= graphics;
        return true;
      }
      UnloadGraphics(graphics);
    }
  }
  return VYR_RecreateWindow(window, flags);
}
