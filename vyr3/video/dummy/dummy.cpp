// The driver without a screen, for tests and for machines without a display: windows are records, their pixels plain
// surfaces. It runs only when the hint VYR_VIDEO_DRIVER names it. The video thread.
#include <vyr3/format.h>
#include <vyr3/hints.h>
#include <vyr3/string.h>

#include "base/owner.h"
#include "pixels/surface_p.h"
#include "events/events_p.h"
#include "events/mouse_p.h"
#include "frame/opener.h"
#include "video/displays_p.h"

static constexpr char kSurfaceProperty[] = "VYR.internal.window.surface";

struct DummyState {
  uint32_t saved_frames = 0;
};
static PerOpener<DummyState> dummy;

static bool DUMMY_SetRelativeMouseMode(bool) { return true; }

static bool DUMMY_VideoInit(VYR_VideoDevice *) {
  VYR_DisplayMode mode = {};
  mode.format = VYR_PIXELFORMAT_XRGB8888;
  mode.w = 1024;
  mode.h = 768;
  if (!VYR_AddBasicVideoDisplay(&mode)) return false;
  VYR_GetMouse()->set_relative_mouse_mode = DUMMY_SetRelativeMouseMode;
  return true;
}
static void DUMMY_VideoQuit(VYR_VideoDevice *) {}
static void DUMMY_PumpEvents(VYR_VideoDevice *) {}

static bool DUMMY_SetWindowPosition(VYR_VideoDevice *, VYR_Window *window) {
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_MOVED, window->pending.x, window->pending.y);
  return true;
}
static void DUMMY_SetWindowSize(VYR_VideoDevice *, VYR_Window *window) {
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_RESIZED, window->pending.w, window->pending.h);
}

static bool DUMMY_CreateWindowFramebuffer(VYR_VideoDevice *, VYR_Window *window, VYR_PixelFormat *format, void **pixels,
                                          int *pitch) {
  int w, h;
  VYR_GetWindowSizeInPixels(window, &w, &h);
  VYR_Surface *surface = VYR_CreateSurface(w, h, VYR_PIXELFORMAT_XRGB8888);
  if (!surface || !VYR_SetSurfaceProperty(VYR_GetWindowProperties(window), kSurfaceProperty, surface)) return false;
  *format = surface->format;
  *pixels = surface->pixels;
  *pitch = surface->pitch;
  return true;
}

static bool DUMMY_UpdateWindowFramebuffer(VYR_VideoDevice *, VYR_Window *window, const VYR_Rect *, int) {
  void *surface = VYR_GetPointerProperty(VYR_GetWindowProperties(window), kSurfaceProperty, nullptr);
  if (!surface) return VYR_SetError("Couldn't find dummy surface for window");
  if (VYR_GetHintBoolean("VYR_VIDEO_DUMMY_SAVE_FRAMES", false)) {
    char file[128];
    VYR_FormatString(file, sizeof file, "VYR_window%u-%8.8d.bmp", unsigned(window->id), int(++dummy->saved_frames));
    VYR_SaveBMP(static_cast<VYR_Surface *>(surface), file);
  }
  return true;
}

static void DUMMY_DestroyWindowFramebuffer(VYR_VideoDevice *, VYR_Window *window) {
  VYR_ClearProperty(VYR_GetWindowProperties(window), kSurfaceProperty);
}

static constexpr FramebufferOperations kFramebuffer = {DUMMY_CreateWindowFramebuffer, DUMMY_UpdateWindowFramebuffer,
                                                       DUMMY_DestroyWindowFramebuffer};

static void DUMMY_DeleteDevice(VYR_VideoDevice *device) { VYR_FreeMemory(device); }

static VYR_VideoDevice *DUMMY_CreateDevice() {
  const char *wanted = VYR_GetHint("VYR_VIDEO_DRIVER");
  if (!wanted || !VYR_FindSubstring(wanted, "dummy")) return nullptr;
  auto *device = AllocateVideoDevice();
  if (!device) return nullptr;
  device->video_init = DUMMY_VideoInit;
  device->video_quit = DUMMY_VideoQuit;
  device->set_window_position = DUMMY_SetWindowPosition;
  device->set_window_size = DUMMY_SetWindowSize;
  device->framebuffer = &kFramebuffer;
  device->pump_events = DUMMY_PumpEvents;
  device->free_device = DUMMY_DeleteDevice;
  device->is_dummy = true;
  return device;
}

const VYR_VideoBootstrap kDummyVideo = {"dummy", "VYR dummy video driver", DUMMY_CreateDevice, nullptr, false};
