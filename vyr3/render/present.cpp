// The end of a picture, and the pace at which pictures follow one another. One thread a renderer.
#include <vyr3/timer.h>

#include "base/surface.h"
#include "render_p.h"

// The window's shape, drawn last, leaves of the picture what the shape's alpha covers. Drivers without the exact mode
// multiply by its colours, which are made equal to its alpha.
static VYR_Texture *CreateShapeTexture(VYR_Renderer *renderer, VYR_Surface *shape) {
  OwnedSurface copy(VYR_ConvertSurface(shape, VYR_PIXELFORMAT_ARGB8888));
  if (!copy) return nullptr;
  for (int y = 0; y < copy->h; ++y) {
    auto *row = reinterpret_cast<uint32_t *>(RowOf(copy.Get(), y));
    for (int x = 0; x < copy->w; ++x) row[x] = (row[x] >> 24) * 0x01010101;
  }
  VYR_Texture *texture = VYR_CreateTextureFromSurface(renderer, copy.Get());
  constexpr auto kKeepUnderAlpha = VYR_BlendMode(0x05110511);
  bool exact = VYR_IsSupportedBlendMode(renderer, kKeepUnderAlpha);
  if (texture) VYR_SetTextureBlendMode(texture, exact ? kKeepUnderAlpha : VYR_BLEND_MODULATE);
  return texture;
}

static bool UpdateShape(VYR_Renderer *renderer) {
  auto *shape = static_cast<VYR_Surface *>(
      VYR_GetPointerProperty(VYR_GetWindowProperties(renderer->window), "VYR.window.shape", nullptr));
  if (shape != renderer->shape_surface) {
    if (renderer->shape_texture) VYR_DestroyTexture(renderer->shape_texture);
    renderer->shape_texture = shape ? CreateShapeTexture(renderer, shape) : nullptr;
    if (shape) AddHolder(shape);
    VYR_DestroySurface(renderer->shape_surface);
    renderer->shape_surface = shape;
  }
  return renderer->shape_texture;
}

// Covers the whole output, wherever the application draws now.
static void DrawShape(VYR_Renderer *renderer) {
  VYR_RenderView *view = renderer->view, whole = {};
  VYR_GetRenderOutputSize(renderer, &whole.pixel_w, &whole.pixel_h);
  whole.viewport.w = whole.viewport.h = -1;
  whole.current_scale = {1, 1};
  VYR_UpdatePixelViewport(&whole);
  renderer->view = &whole;
  if (VYR_QueueCmdSetViewport(renderer) && VYR_QueueCmdSetClipRect(renderer))
    VYR_RenderTexture(renderer, renderer->shape_texture, nullptr, nullptr);
  renderer->view = view;
}

// Keeps presents on a grid of whole intervals: a late picture is not made up for.
static void Pace(VYR_Renderer *renderer) {
  uint64_t interval = renderer->simulate_vsync_interval_ns, &last = renderer->last_present_ns;
  if (!interval) return;
  uint64_t now = VYR_GetTicksNS(), elapsed = now - last;
  if (last && elapsed < interval) {
    VYR_DelayPrecise(last + interval - now);
    now = VYR_GetTicksNS();
    elapsed = now - last;
  }
  if (!last || elapsed > 1'000'000'000)
    last = now;
  else
    last += elapsed / interval * interval;
}

bool VYR_RenderPresent(VYR_Renderer *renderer) {
  if (!CheckRenderer(renderer)) return false;
  if (renderer->target) return VYR_SetError("You can't present on a render target");
  if (renderer->transparent_window && UpdateShape(renderer)) DrawShape(renderer);
  VYR_RunRenderCommandQueue(renderer);
  bool presented = renderer->ops.render_present(renderer);
  if (renderer->simulate_vsync || (!presented && renderer->wanted_vsync)) Pace(renderer);
  return true;
}

bool VYR_SetRenderVSync(VYR_Renderer *renderer, int vsync) {
  if (!CheckRenderer(renderer)) return false;
  if (!renderer->window) return !vsync || NotSupported();
  renderer->wanted_vsync = vsync;
  bool accepted = renderer->ops.set_vsync(renderer, vsync);
  if (!accepted && vsync != 0 && vsync != 1) return NotSupported();
  renderer->simulate_vsync = !accepted && vsync;
  return VYR_SetNumberProperty(VYR_GetRendererProperties(renderer), "VYR.renderer.vsync", vsync);
}

bool VYR_GetRenderVSync(VYR_Renderer *renderer, int *vsync) {
  if (vsync) *vsync = 0;
  if (!CheckRenderer(renderer)) return false;
  if (vsync) *vsync = int(VYR_GetNumberProperty(VYR_GetRendererProperties(renderer), "VYR.renderer.vsync", 0));
  return true;
}
