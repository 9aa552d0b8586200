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

static int Rounded(float place) { return Bounded(FloorToInt<int>(place + 0.5f)); }

// The edges are rounded, not the size: neighbours stay neighbours.
VYR_Rect OVL_TransformRect(const Transform &to, const VYR_FRect &rect) {
  int x = Rounded(to.EdgeX(rect.x)), y = Rounded(to.EdgeY(rect.y));
  return {x, y, Rounded(to.EdgeX(rect.x + rect.w)) - x, Rounded(to.EdgeY(rect.y + rect.h)) - y};
}

Transform OVL_FromWindow(const VYR_OverlayData *data) {
  const VYR_Rect &area = data->composition_area;
  const VYR_FPoint &scale = data->composition_scale;
  constexpr float kRounding = 1 / 64.0f;
  return {{float(-area.x) * scale.x, float(-area.y) * scale.y},
          scale,
          {float(area.w) * scale.x - kRounding, float(area.h) * scale.y - kRounding}};
}

// A frame that is drawn with one view is composed in its units. Any other one would lose what is smaller, or lies
// beside the logical picture, and gets the window's own pixels.
static FrameView Describe(const VYR_RenderView &view) {
  const VYR_FPoint &logical = view.logical_scale;
  const VYR_FRect &area = view.logical_dst_rect;
  if (!view.logical_presentation_mode || view.logical_w < 1 || view.logical_h < 1 || !(logical.x > 0 && logical.y > 0))
    return {{std::max(view.scale.x, 1.0f), std::max(view.scale.y, 1.0f)}, area};
  const VYR_Rect &viewport = view.pixel_viewport;
  auto beside = [](int start, int length, float area_start, float area_length) {  // by more than rounding adds
    return float(start) < area_start - 1 || float(start) + float(length) > area_start + area_length + 1;
  };
  auto parts = [](float unit, float scale) { return unit > 1 && (scale < 1 || scale != std::floor(scale)); };
  return {logical, area, true,
          parts(logical.x, view.scale.x) || parts(logical.y, view.scale.y) ||
              beside(viewport.x, viewport.w, area.x, area.w) || beside(viewport.y, viewport.h, area.y, area.h)};
}

void OVL_NoteView(VYR_Renderer *renderer) {
  if (renderer->target) return;
  FrameView &known = DataOf(renderer)->view;
  const FrameView view = Describe(renderer->main_view);
  if (!known.unit.x) known = view;
  const VYR_FRect &a = view.area, &b = known.area;
  const bool same = view.unit.x == known.unit.x && view.unit.y == known.unit.y && a.x == b.x && a.y == b.y &&
                    a.w == b.w && a.h == b.h;
  known.in_pixels = known.in_pixels || view.in_pixels || !same;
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

static Plan PlanComposition(const FrameView &view, const VYR_Rect &window, bool in_pixels) {
  if (in_pixels) return {window, {window.w, double(window.w), 1}, {window.h, double(window.h), 1}};
  const auto &[x, y] = view.unit;
  if (!view.logical)
    return {window, {window.w, std::ceil(float(window.w) / x), x}, {window.h, std::ceil(float(window.h) / y), y}};
  const VYR_FRect &shown = view.area;
  VYR_Rect wanted = {int(std::floor(shown.x)), int(std::floor(shown.y)), int(shown.w), int(shown.h)}, area;
  if (!VYR_GetRectIntersection(&wanted, &window, &area)) area = window;
  return {area, {area.w, std::floor(float(area.w) / x + 0.5f), x}, {area.h, std::floor(float(area.h) / y + 0.5f), y}};
}

VYR_Surface *OVL_UpdateComposition(VYR_Renderer *renderer) {
  VYR_OverlayData *data = DataOf(renderer);
  VYR_Rect window = {};
  VYR_GetWindowSizeInPixels(data->window, &window.w, &window.h);
  window.w = std::max(window.w, 1), window.h = std::max(window.h, 1);
  OVL_NoteView(renderer);  // also the one that is left at last
  // A window's shape covers all of it, also what lies around the logical picture.
  const Plan plan = PlanComposition(data->view, window,
                                    data->view.in_pixels || data->former_in_pixels || renderer->transparent_window);
  VYR_Surface *former = data->composition;
  const bool fits = former && former->w == plan.x.pixels && former->h == plan.y.pixels;
  if (!fits || (data->composition_drawn && !SameRect(plan.area, data->composition_area))) {
    VYR_Surface *surface = VYR_CreateSurface(plan.x.pixels, plan.y.pixels, VYR_PIXELFORMAT_ARGB8888);
    MOS_TRACE("composition %dx%d for window area %d,%d %dx%d (logical %dx%d)", plan.x.pixels, plan.y.pixels,
              plan.area.x, plan.area.y, plan.area.w, plan.area.h, renderer->main_view.logical_w,
              renderer->main_view.logical_h);
    if (!surface) return data->composition;  // better than nothing; the next frame tries again
    VYR_FillSurfaceRect(surface, nullptr, Opaque(data->clear_color));
    data->composition = surface;
  }
  const VYR_Rect &area = data->composition_area;
  const VYR_FPoint &scale = data->composition_scale;
  VYR_FRect shown = {float(area.x), float(area.y)};  // by the former one
  if (former) shown.w = float(former->w) / scale.x, shown.h = float(former->h) / scale.y;
  data->composition_area = plan.area;
  data->composition_scale = {plan.x.scale, plan.y.scale};
  if (former == data->composition) return former;
  if (data->composition_drawn) {  // a part of this frame
    VYR_Rect place = OVL_TransformRect(OVL_FromWindow(data), shown);
    VYR_SetSurfaceBlendMode(former, VYR_BLEND_NONE);
    VYR_BlitSurfaceScaled(former, nullptr, data->composition, &place, VYR_SCALEMODE_NEAREST);
  }
  VYR_DestroySurface(former);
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
  const VYR_Rect place = OVL_TransformRect(OVL_FromWindow(data), copy.place);
  OVL_CountScaledPixels(data, copy.scale_mode, float(place.w), float(place.h));
  VYR_BlitSurfaceScaled(surface, &copy.source, composition, &place, copy.scale_mode);
}
