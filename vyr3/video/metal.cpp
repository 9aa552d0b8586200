// The Metal front end: what drivers can do, with the checks around it. The video thread.
#include <vyr3/metal.h>

#include "window_graphics_p.h"

VYR_MetalView VYR_Metal_CreateView(VYR_Window *window) {
  if (!CheckWindow(window)) return nullptr;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device->metal_create_view) return NotSupported(), nullptr;
  if (!(window->flags & VYR_WINDOW_METAL)) ChangeGraphics(window, VYR_WINDOW_METAL);
  return device->metal_create_view(device, window);
}

void VYR_Metal_DestroyView(VYR_MetalView view) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (device && view) device->metal_destroy_view(device, view);
}

void *VYR_Metal_GetLayer(VYR_MetalView view) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (!device || !device->metal_get_layer) return VYR_SetError("Metal is not supported."), nullptr;
  if (!view) return InvalidParameter("view"), nullptr;
  return device->metal_get_layer(device, view);
}
