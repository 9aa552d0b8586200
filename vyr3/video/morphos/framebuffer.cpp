// The pixels behind a window's surface, copied into the Intuition window on request. The thread that started video.
#include <proto/cybergraphics.h>
#include <vyr3/memory.h>

#include <algorithm>

#include "base/numbers.h"
#include "morphos_p.h"

struct MOS_Framebuffer {
  VYR_Rect size;
  uint32_t pitch;
  alignas(16) uint32_t pixels[];  // ARGB8888
};

bool MOS_CreateWindowFramebuffer(VYR_VideoDevice *device, VYR_Window *window, VYR_PixelFormat *format, void **pixels,
                                 int *pitch) {
  MOS_TRACE_ENTRY();
  MOS_WindowData *data = DriverData(window);
  if (!data) return VYR_SetError("Invalid window");
  if (const char *name = kWindowRendering.name_of_other_renderer(window))
    return VYR_SetError("Window already has a %s renderer", name);
  if (data->glcontext) return VYR_SetError("Window has an OpenGL context");
  MOS_DestroyWindowFramebuffer(device, window);
  constexpr int kWidest = 0xFFF0 / 4;  // rows are counted in 16 bits where they are copied
  if (window->w > kWidest) return VYR_SetError("Window is too wide for a framebuffer");
  uint32_t row = (uint32_t(window->w) * 4 + 15) & ~15u;
  size_t size;
  if (!CheckedMultiply<size_t>(row, size_t(window->h), &size) || !CheckedAdd(size, sizeof(MOS_Framebuffer), &size))
    return VYR_SetOutOfMemoryError();
  data->framebuffer = static_cast<MOS_Framebuffer *>(VYR_AllocateZeroedMemory(1, size));
  if (!data->framebuffer) return false;
  data->framebuffer->size = {0, 0, window->w, window->h};
  data->framebuffer->pitch = row;
  *format = VYR_PIXELFORMAT_ARGB8888;
  *pixels = data->framebuffer->pixels;
  *pitch = int(row);
  return true;
}

bool MOS_UpdateWindowFramebuffer(VYR_VideoDevice *device, VYR_Window *window, const VYR_Rect *rects, int count) {
  const Window *win = SystemWindow(window);
  const MOS_Framebuffer *source = win ? DriverData(window)->framebuffer : nullptr;
  if (!source) return true;
  VYR_Rect inner = InnerBox(win),
           visible = {0, 0, std::min(inner.w, source->size.w), std::min(inner.h, source->size.h)};
  for (int i = 0; i < count; ++i) {
    VYR_Rect part;
    if (!VYR_GetRectIntersection(&rects[i], &visible, &part)) continue;
    WritePixelArray(source->pixels, uint16_t(part.x), uint16_t(part.y), uint16_t(source->pitch), win->RPort,
                    uint16_t(part.x + win->BorderLeft), uint16_t(part.y + win->BorderTop), uint16_t(part.w),
                    uint16_t(part.h), RECTFMT_ARGB);
  }
  return true;
}

void MOS_DestroyWindowFramebuffer(VYR_VideoDevice *device, VYR_Window *window) {
  MOS_TRACE_ENTRY();
  MOS_WindowData *data = DriverData(window);
  if (!data) return;
  VYR_FreeMemory(data->framebuffer);
  data->framebuffer = nullptr;
}
