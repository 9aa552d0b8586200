// The Vulkan front end: what drivers can do, with the checks and the count of loads around it. The video thread.
#include <vyr3/string.h>
#include <vyr3/vulkan.h>

#include "window_graphics_p.h"

// Guards the driver's Vulkan operations with checks and counts the holders of the loaded library.
// The driver loads it when the count leaves zero and unloads it when the count returns there, so
// each successful load needs its own unload. Creating a surface takes a load itself if the window
// is not a Vulkan window yet. The shutdown of video unloads a library that is still counted and
// sets the count to zero.
bool VYR_Vulkan_LoadLibrary(const char *path) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted();
  if (device->vulkan_library_refcount) {
    // A null path accepts whatever is loaded. A path other than the loaded one is refused, as the
    // device keeps one library at a time.
    if (path && VYR_CompareStrings(path, device->vulkan_library_path))
      return VYR_SetError("Vulkan loader library already loaded");
  } else if (!device->vulkan_load_library) {
    return VYR_SetError("No dynamic %s support in current VYR video driver (%s)", "Vulkan", device->name);
  } else if (!device->vulkan_load_library(device, path)) {
    return false;
  }
  return ++device->vulkan_library_refcount;
}

void VYR_Vulkan_UnloadLibrary() {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return void(VideoNotStarted());
  // After two loads, the first unload lowers 2 to 1 and returns; the second reaches 0 and goes on
  // to the driver. At zero nothing is lowered, so an extra unload cannot make the count negative.
  if (!device->vulkan_library_refcount || --device->vulkan_library_refcount) return;
  device->vulkan_unload_library(device);
}

VYR_FunctionPointer VYR_Vulkan_GetVkGetInstanceProcAddr() {
  const VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted(), nullptr;
  if (!device->vulkan_library_refcount) return VYR_SetError("No Vulkan loader has been loaded"), nullptr;
  return device->vulkan_get_instance_proc_addr;
}

const char *const *VYR_Vulkan_GetInstanceExtensions(uint32_t *count) {
  // Zeroed ahead of the checks, so that each early return below leaves no stale number.
  if (count) *count = 0;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted(), nullptr;
  if (!device->vulkan_get_instance_extensions) return NotSupported(), nullptr;
  if (!count) return InvalidParameter("count"), nullptr;
  return device->vulkan_get_instance_extensions(device, count);
}

bool VYR_Vulkan_CreateSurface(VYR_Window *window, void *instance, const void *allocator, uint64_t *surface) {
  if (!CheckWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device->vulkan_create_surface) return NotSupported();
  if (!instance) return InvalidParameter("instance");
  if (!surface) return InvalidParameter("surface");
  // A window that already has the flag skips this, so further surfaces for it do not raise the
  // count.
  if (!(window->flags & VYR_WINDOW_VULKAN)) {
    // First of all, so that without it the window stays what it is.
    if (!VYR_Vulkan_LoadLibrary(nullptr)) return VYR_SetError("failed to load Vulkan library");
    ChangeGraphics(window, VYR_WINDOW_VULKAN);
  }
  return device->vulkan_create_surface(device, window, instance, allocator, surface);
}

void VYR_Vulkan_DestroySurface(void *instance, uint64_t surface, const void *allocator) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (device && instance && surface) device->vulkan_destroy_surface(device, instance, surface, allocator);
}

bool VYR_Vulkan_GetPresentationSupport(void *instance, void *physical_device, uint32_t queue_family) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device) return VideoNotStarted();
  if (!instance) return InvalidParameter("instance");
  if (!physical_device) return InvalidParameter("physicalDevice");
  return device->vulkan_get_presentation_support(device, instance, physical_device, queue_family);
}
