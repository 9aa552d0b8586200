// The picture in memory of a frame that the layer can't show directly. It has the size in which the application draws,
// and the layer enlarges it. One thread a renderer.
#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "overlay_p.h"

void OVL_CountScaledPixels(VYR_OverlayData *data, VYR_ScaleMode mode, float w, float h) {
  if (!(w > 0 && h > 0)) return;
  (mode == VYR_SCALEMODE_LINEAR ? data->linear_pixels : data->nearest_pixels) += SaturateToInt<uint64_t>(w * h) + 1;
}

namespace {
constexpr int kMostPixels = 4096;

// The composition along one axis.
struct Measure {
  // unit: pixels of the window for one that is drawn.
  Measure(int length, double count, float unit) : pixels(std::clamp(int(count), 1, kMostPixels)) {
    // What is drawn in whole units stays in whole pixels, even if the last one is only half in the window.
    scale = count <= kMostPixels ? 1 / unit : float(pixels) / float(length);
  }
  int pixels;
  float scale;
};

struct Plan {
  VYR_Rect area;
  Measure x, y;
};
}  // namespace

static Plan PlanComposition(const VYR_RenderView &view, int w, int h) {
  VYR_Rect whole = {0, 0, w, h}, area;
  if (view.logical_presentation_mode && view.logical_w > 0 && view.logical_h > 0 && view.logical_scale.x > 0 &&
      view.logical_scale.y > 0) {
    const VYR_FRect &shown = view.logical_dst_rect;
    VYR_Rect wanted = {int(std::floor(shown.x)), int(std::floor(shown.y)), int(shown.w), int(shown.h)};
    if (!VYR_GetRectIntersection(&wanted, &whole, &area)) area = whole;
    const VYR_FPoint &unit = view.logical_scale;
    return {area,
            {area.w, std::floor(float(area.w) / unit.x + 0.5f), unit.x},
            {area.h, std::floor(float(area.h) / unit.y + 0.5f), unit.y}};
  }
  float x = std::max(view.scale.x, 1.0f), y = std::max(view.scale.y, 1.0f);
  return {whole, {w, std::ceil(float(w) / x), x}, {h, std::ceil(float(h) / y), y}};
}

VYR_Surface *OVL_UpdateComposition(VYR_Renderer *renderer) {
  VYR_OverlayData *data = DataOf(renderer);
  if (data->composition && data->composition_sized) return data->composition;
  int w = 0, h = 0;
  VYR_GetWindowSizeInPixels(data->window, &w, &h);
  // A window's shape covers all of it, also what lies around the logical picture.
  const VYR_RenderView view = renderer->transparent_window ? VYR_RenderView{} : renderer->main_view;
  Plan plan = PlanComposition(view, std::max(w, 1), std::max(h, 1));
  const VYR_Surface *former = data->composition;
  if (!former || former->w != plan.x.pixels || former->h != plan.y.pixels) {
    VYR_Surface *surface = VYR_CreateSurface(plan.x.pixels, plan.y.pixels, VYR_PIXELFORMAT_ARGB8888);
    MOS_TRACE("composition %dx%d for window area %d,%d %dx%d (logical %dx%d)", plan.x.pixels, plan.y.pixels,
              plan.area.x, plan.area.y, plan.area.w, plan.area.h, view.logical_w, view.logical_h);
    if (!surface) return data->composition;  // better than nothing; the next frame tries again
    VYR_FillSurfaceRect(surface, nullptr, Opaque(data->clear_color));
    VYR_DestroySurface(data->composition);
    data->composition = surface;
  }
  data->composition_area = plan.area;
  data->composition_scale = {plan.x.scale, plan.y.scale};
  data->composition_sized = true;
  return data->composition;
}

void OVL_FlushPending(VYR_OverlayData *data) {
  VYR_Surface *composition = data->composition;
  if (data->composition_drawn || !composition) return;
  VYR_SetSurfaceClipRect(composition, nullptr);
  if (data->clear_pending) VYR_FillSurfaceRect(composition, nullptr, data->clear_color);
  data->clear_pending = false;
  data->composition_drawn = true;
  PendingCopy copy = data->pending;
  data->pending.texture = nullptr;
  if (!copy.texture) return;
  VYR_Surface *surface = OVL_GetTextureSurface(copy.texture);
  VYR_SetSurfaceColorMod(surface, 255, 255, 255);
  VYR_SetSurfaceAlphaMod(surface, 255);
  VYR_SetSurfaceBlendMode(surface, VYR_BLEND_NONE);
  OVL_CountScaledPixels(data, copy.scale_mode, float(copy.composition_rect.w), float(copy.composition_rect.h));
  VYR_BlitSurfaceScaled(surface, &copy.source, composition, &copy.composition_rect, copy.scale_mode);
}
