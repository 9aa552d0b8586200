// The surface over a window's framebuffer, and bringing it to the screen. The video thread.
#include <utility>

#include "events/window_ref_p.h"
#include "pixels/surface_p.h"
#include "window_p.h"

bool VYR_WindowHasSurface(VYR_Window *window) { return CheckWindow(window) && window->surface; }

// False when the window has gone: a clean-up of the surface's properties may destroy it. None gets a new surface.
static bool DropSurface(VYR_Window *window) {
  if (!window->surface) return true;
  const WindowRef ref(window);
  SurfaceRecord *surface = Inside(std::exchange(window->surface, nullptr));
  window->surface_valid = false;
  surface->internal_flags &= ~kSurfaceOfSystem;
  if (surface->refcount > 1) {  // a renderer holds it, but its pixels go now
    surface->w = surface->h = 0;
    surface->clip_rect = {};
  }
  window->surface_begun = true;
  VYR_DestroySurface(surface);
  if (ref.Gone()) return false;
  window->surface_begun = false;
  return true;
}

struct Framebuffer {
  VYR_PixelFormat format;
  void *pixels;
  int pitch;
};

// The first window decides for the whole device: a renderer with a texture, or the driver's own framebuffer.
static bool TryTextureFramebuffer(VYR_VideoDevice *device, VYR_Window *window, Framebuffer *buffer) {
  if (device->framebuffer_chosen) return false;
  device->framebuffer_chosen = true;
  if (device->is_dummy || !kWindowRendering.texture_wanted()) return false;
  const FramebufferOperations &texture = kWindowRendering.texture;
  const WindowRef ref(window);
  if (!texture.create(device, window, &buffer->format, &buffer->pixels, &buffer->pitch)) {
    if (!ref.Gone()) texture.destroy(device, window);
    return false;
  }
  device->framebuffer = &texture;
  return true;
}

static bool CreateFramebuffer(VYR_Window *window, Framebuffer *buffer) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  const WindowRef ref(window);
  if (TryTextureFramebuffer(device, window, buffer)) return true;
  if (ref.Gone()) return false;
  if (!device->framebuffer) return VYR_SetError("Window framebuffer support not available");
  return device->framebuffer->create(device, window, &buffer->format, &buffer->pixels, &buffer->pitch);
}

bool SurfaceFits(VYR_Window *window) {
  int w, h;
  return window->surface_valid && VYR_GetWindowSizeInPixels(window, &w, &h) && window->surface->w == w &&
         window->surface->h == h;
}

VYR_Surface *VYR_GetWindowSurface(VYR_Window *window) {
  if (!CheckWindow(window)) return nullptr;
  if (SurfaceFits(window)) return window->surface;
  if (window->surface_begun) return VYR_SetError("The window's surface isn't ready yet"), nullptr;
  if (!DropSurface(window)) return VYR_SetError("Invalid window"), nullptr;
  // A new renderer may make the window anew. Event watchers then ask for the surface, too, or destroy the window.
  const WindowRef ref(window);
  int w, h;
  Framebuffer buffer = {};
  window->surface_begun = true;
  const bool made = CreateFramebuffer(window, &buffer);
  if (ref.Gone()) return VYR_SetError("Invalid window"), nullptr;
  window->surface_begun = false;
  if (!made || !VYR_GetWindowSizeInPixels(window, &w, &h)) return nullptr;
  // The driver may have made the surface itself.
  if (!window->surface) window->surface = VYR_CreateSurfaceFrom(w, h, buffer.format, buffer.pixels, buffer.pitch);
  if (!window->surface) return nullptr;
  Inside(window->surface)->internal_flags |= kSurfaceOfSystem;
  window->surface_valid = true;
  return window->surface;
}

bool VYR_UpdateWindowSurfaceRects(VYR_Window *window, const VYR_Rect *rects, int count) {
  if (!CheckWindow(window)) return false;
  if (!window->surface_valid)
    return VYR_SetError("Window surface is invalid, please call VYR_GetWindowSurface() to get a new surface");
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  return device->framebuffer->update(device, window, rects, count);
}

bool VYR_UpdateWindowSurface(VYR_Window *window) {
  VYR_Rect all = {};
  return VYR_GetWindowSizeInPixels(window, &all.w, &all.h) && VYR_UpdateWindowSurfaceRects(window, &all, 1);
}

bool VYR_DestroyWindowSurface(VYR_Window *window) {
  if (!CheckWindow(window)) return false;
  if (!DropSurface(window)) return true;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (device->framebuffer_chosen && device->framebuffer) device->framebuffer->destroy(device, window);
  return true;
}

bool VYR_SetWindowSurfaceVSync(VYR_Window *window, int vsync) {
  if (!CheckWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  return device->framebuffer ? device->framebuffer->set_vsync(device, window, vsync) : NotSupported();
}

bool VYR_GetWindowSurfaceVSync(VYR_Window *window, int *vsync) {
  if (!CheckWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  return device->framebuffer ? device->framebuffer->get_vsync(device, window, vsync) : NotSupported();
}
