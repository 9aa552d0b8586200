// Views: how positions that are drawn with become pixels of the output, and back. One thread a renderer.
#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "render_p.h"

// Computes where drawing lands in the output and turns window positions back into drawing
// positions. Setters store their values in renderer->view, which is the window's or a target's,
// then derive the pixel rectangles and queue them for the driver. Scales build on one another: the
// logical presentation gives logical_scale and logical_offset, the application's scale is
// multiplied in to give current_scale, and the pixel rectangles come last. Window positions go
// through main_view in every case, together with dpi_scale.
static int Ceil(float value) { return SaturateToInt<int>(std::ceil(value)); }
// An application may set a scale of zero: everything is then nowhere.
static float Divide(float value, float by) { return by != 0 ? value / by : 0; }

// Whole pixels. Rectangles that go far beyond any output, to mean everything, keep covering it: each edge is bounded by
// itself, where floats still tell pixels apart.
constexpr int kFarthest = 1 << 22;
static void BoundEdges(float start, float length, int farthest, int *first, int *count) {
  // Doubles, so that adding a length to a far edge doesn't lose whole pixels.
  auto bounded = [=](double edge) { return std::clamp(SaturateToInt<int>(edge), -farthest, farthest); };
  // The start is rounded down and the length up, each by itself: 10.7 with a length of 5.2 gives
  // 10 and 6. A start of -1e9 with a length of 2e9 is held to -4194304 and 4194304, so the count
  // is 8388608.
  double edge = std::floor(start);
  *first = bounded(edge);
  *count = bounded(edge + std::ceil(length)) - *first;
}

// Needs an up-to-date current_scale, and pixel_w and pixel_h where no viewport is set.
void VYR_UpdatePixelViewport(VYR_RenderView *view) {
  const VYR_Rect &viewport = view->viewport;
  const VYR_FPoint &scale = view->current_scale, &offset = view->logical_offset;
  VYR_Rect *pixels = &view->pixel_viewport;
  // The offset is in pixels already and is added after scaling: x = 10 at scale 2 with a margin of
  // 240 lands at 260. A negative width means that no viewport is set, and pixel_w, also in pixels,
  // is taken unscaled.
  BoundEdges(float(viewport.x) * scale.x + offset.x,
             viewport.w >= 0 ? float(viewport.w) * scale.x : float(view->pixel_w), kFarthest, &pixels->x, &pixels->w);
  BoundEdges(float(viewport.y) * scale.y + offset.y,
             viewport.h >= 0 ? float(viewport.h) * scale.y : float(view->pixel_h), kFarthest, &pixels->y, &pixels->h);
}

// No logical offset here: the viewport's corner already contains it.
void VYR_UpdatePixelClipRect(VYR_RenderView *view) {
  const VYR_Rect &clip = view->clip_rect;
  const VYR_FPoint &scale = view->current_scale;
  VYR_Rect *pixels = &view->pixel_clip_rect;
  // It counts from the viewport's corner, and may have to reach to the viewport's other end.
  BoundEdges(float(clip.x) * scale.x, float(clip.w) * scale.x, 2 * kFarthest, &pixels->x, &pixels->w);
  BoundEdges(float(clip.y) * scale.y, float(clip.h) * scale.y, 2 * kFarthest, &pixels->y, &pixels->h);
}

void VYR_UpdateMainViewDimensions(VYR_Renderer *renderer) {
  VYR_RenderView &view = renderer->main_view;
  int w = 0, h = 0;
  if (renderer->window) VYR_GetWindowSize(renderer->window, &w, &h);
  // This is the whole output. VYR_UpdateLogicalPresentation replaces it with the size of the
  // placed picture.
  VYR_GetRenderOutputSize(renderer, &view.pixel_w, &view.pixel_h);
  // Without a window, or with one of no size, the scale is 1 and nothing is divided by zero. A
  // window 800 wide with 1600 pixels has a scale of 2.
  bool known = w > 0 && h > 0;
  renderer->dpi_scale = {known ? float(view.pixel_w) / float(w) : 1, known ? float(view.pixel_h) / float(h) : 1};
  VYR_UpdatePixelViewport(&view);
}

static VYR_FRect WholeMultiple(float w, float h, float out_w, float out_h) {
  // The tighter side decides. 320 x 240 in 1920 x 1080 is limited by its height, 1080 / 240 = 4,
  // which gives 1280 x 960 at (320, 60).
  int times = w / h > out_w / out_h ? int(out_w) / std::max(int(w), 1) : int(out_h) / std::max(int(h), 1);
  // Never less than once: a picture larger than the output keeps its size and hangs over evenly,
  // with a negative position.
  float scale = float(std::max(times, 1)), x = std::floor(w * scale), y = std::floor(h * scale);
  return {(out_w - x) * 0.5f, (out_h - y) * 0.5f, x, y};
}

// Where a picture of w x h lands in the output.
static VYR_FRect PlaceLogicalRect(VYR_LogicalPresentation mode, float w, float h, float out_w, float out_h) {
  VYR_FRect all = {0, 0, out_w, out_h};
  // A size of zero would divide by zero below, so such a picture takes the whole output too.
  if (w <= 0 || h <= 0 || out_w <= 0 || out_h <= 0 || mode == VYR_LOGICAL_PRESENTATION_STRETCH) return all;
  if (mode == VYR_LOGICAL_PRESENTATION_INTEGER_SCALE) return WholeMultiple(w, h, out_w, out_h);
  float wanted = w / h, real = out_w / out_h;
  // Shapes that differ by no more than rounding fill the output instead of leaving a hairline at
  // the edge.
  if (std::fabs(wanted - real) < 0.0001f) return all;
  // Letterbox fits the side that is tighter; another mode that gets this far fits the other side
  // and runs over the edge. For 640 x 480 in 1920 x 1080, letterbox gives 1440 x 1080 at x = 240,
  // the other 1920 x 1440 at y = -180.
  bool fit_width = (wanted > real) == (mode == VYR_LOGICAL_PRESENTATION_LETTERBOX);
  if (fit_width) {
    float height = std::floor(h * out_w / w);
    return {0, (out_h - height) * 0.5f, out_w, height};
  }
  float width = std::floor(w * out_h / h);
  return {(out_w - width) * 0.5f, 0, width, out_h};
}

// What is drawn from now on uses the view's new scale, if it is drawn through this view.
static bool UpdatePixelRects(VYR_Renderer *renderer, VYR_RenderView *view) {
  VYR_UpdatePixelViewport(view);
  VYR_UpdatePixelClipRect(view);
  // Another view than the current one just keeps its numbers; no command is queued for it.
  if (view != renderer->view) return true;
  bool viewport = VYR_QueueCmdSetViewport(renderer);
  // The clip rectangle is queued even if the viewport couldn't be, and either failure is reported.
  return VYR_QueueCmdSetClipRect(renderer) && viewport;
}

// Has to follow every change of scale or logical_scale, before the pixel rectangles are computed.
static void UpdateCurrentScale(VYR_RenderView *view) {
  view->current_scale = {view->scale.x * view->logical_scale.x, view->scale.y * view->logical_scale.y};
}

void VYR_UpdateLogicalPresentation(VYR_Renderer *renderer, VYR_RenderView *updated) {
  VYR_RenderView &view = *updated;
  // The size of any other view is read from renderer->target, so that target must be set already.
  bool is_main = &view == &renderer->main_view;
  int out_w = 0, out_h = 0;
  if (is_main)
    VYR_GetRenderOutputSize(renderer, &out_w, &out_h);
  else
    out_w = renderer->target->w, out_h = renderer->target->h;

  float w = float(view.logical_w), h = float(view.logical_h);
  view.logical_src_rect = {0, 0, w, h};
  if (view.logical_presentation_mode == VYR_LOGICAL_PRESENTATION_DISABLED) {
    view.logical_dst_rect = {0, 0, float(out_w), float(out_h)};
    view.logical_scale = {1, 1};
    view.logical_offset = {0, 0};
  } else {
    view.logical_dst_rect = PlaceLogicalRect(view.logical_presentation_mode, w, h, float(out_w), float(out_h));
    const VYR_FRect &placed = view.logical_dst_rect;
    // 640 units placed on 1440 pixels give a scale of 2.25. A logical size of zero gives a scale
    // of zero, and everything shrinks to nothing.
    view.logical_scale = {w > 0 ? placed.w / w : 0, h > 0 ? placed.h / h : 0};
    view.logical_offset = {placed.x, placed.y};
  }
  UpdateCurrentScale(&view);
  // Must come before the next two lines, because it writes the size of the whole output into
  // pixel_w and pixel_h.
  if (is_main) VYR_UpdateMainViewDimensions(renderer);
  view.pixel_w = SaturateToInt<int>(view.logical_dst_rect.w);
  view.pixel_h = SaturateToInt<int>(view.logical_dst_rect.h);
  // Runs once more for the main view, whose viewport was just computed from the wrong pixel size
  // if the picture doesn't fill the output.
  UpdatePixelRects(renderer, &view);
}

VYR_FRect WholeViewport(const VYR_Renderer *renderer) {
  const VYR_RenderView &view = *renderer->view;
  // An unset viewport is the picture's pixels taken back to drawing units: 1440 pixels at a scale
  // of 2.25 are 640.
  return {0, 0, view.viewport.w >= 0 ? float(view.viewport.w) : Divide(float(view.pixel_w), view.current_scale.x),
          view.viewport.h >= 0 ? float(view.viewport.h) : Divide(float(view.pixel_h), view.current_scale.y)};
}

// viewport is in pixels here. The result is false when none of it lies in the target or, without
// one, in the output.
bool GetVisibleViewport(VYR_Renderer *renderer, const VYR_Rect &viewport, VYR_Rect *area) {
  VYR_Rect output = {};
  const RenderTexture *target = renderer->target;
  if (target)
    output.w = target->w, output.h = target->h;
  else
    VYR_GetRenderOutputSize(renderer, &output.w, &output.h);
  return VYR_GetRectIntersection(&viewport, &output, area);
}

bool RenderOperations::GetWindowOutputSize(VYR_Renderer *renderer, int *w, int *h) {
  // Without a window this succeeds and leaves w and h as the caller had set them.
  return !renderer->window || VYR_GetWindowSizeInPixels(renderer->window, w, h);
}

bool VYR_GetRenderOutputSize(VYR_Renderer *renderer, int *w, int *h) {
  // Starting from zero, a failing call still gives the caller defined sizes.
  int width = 0, height = 0;
  bool result = CheckRenderer(renderer);
  if (result) result = renderer->ops.get_output_size(renderer, &width, &height);
  if (w) *w = width;
  if (h) *h = height;
  return result;
}

bool VYR_GetCurrentRenderOutputSize(VYR_Renderer *renderer, int *w, int *h) {
  bool result = CheckRenderer(renderer);
  // The placed picture counts, not the whole output: 640 x 480 letterboxed in 1920 x 1080 reports
  // 1440 x 1080.
  if (w) *w = result ? renderer->view->pixel_w : 0;
  if (h) *h = result ? renderer->view->pixel_h : 0;
  return result;
}

bool VYR_SetRenderLogicalPresentation(VYR_Renderer *renderer, int w, int h, VYR_LogicalPresentation mode) {
  if (!CheckRenderer(renderer)) return false;
  // Belongs to the view that is current now; the others keep their own presentation.
  VYR_RenderView &view = *renderer->view;
  bool enabled = mode != VYR_LOGICAL_PRESENTATION_DISABLED;
  view.logical_w = enabled ? w : 0;
  view.logical_h = enabled ? h : 0;
  view.logical_presentation_mode = mode;
  VYR_UpdateLogicalPresentation(renderer, &view);
  return true;
}

bool VYR_GetRenderLogicalPresentation(VYR_Renderer *renderer, int *w, int *h, VYR_LogicalPresentation *mode) {
  // Stands in for a renderer that isn't valid, so that the results become zero.
  VYR_RenderView none = {};
  bool result = CheckRenderer(renderer);
  const VYR_RenderView &view = result ? *renderer->view : none;
  if (w) *w = view.logical_w;
  if (h) *h = view.logical_h;
  if (mode) *mode = view.logical_presentation_mode;
  return result;
}

bool VYR_GetRenderLogicalPresentationRect(VYR_Renderer *renderer, VYR_FRect *rect) {
  bool result = CheckRenderer(renderer);
  if (rect) *rect = result ? renderer->view->logical_dst_rect : VYR_FRect{};
  return result;
}

bool VYR_SetRenderViewport(VYR_Renderer *renderer, const VYR_Rect *rect) {
  if (!CheckRenderer(renderer)) return false;
  // Negative sizes are kept to mean "not set", so an application may not pass them. Zero is
  // allowed.
  if (rect && (rect->w < 0 || rect->h < 0)) return VYR_SetError("rect has a negative size");
  renderer->view->viewport = rect ? *rect : VYR_Rect{0, 0, -1, -1};
  VYR_UpdatePixelViewport(renderer->view);
  return VYR_QueueCmdSetViewport(renderer);
}

bool VYR_GetRenderViewport(VYR_Renderer *renderer, VYR_Rect *rect) {
  VYR_Rect viewport = {};
  bool result = CheckRenderer(renderer);
  if (result) {
    const VYR_RenderView &view = *renderer->view;
    viewport = view.viewport;
    // Rounded up, so that a last pixel that is partly covered still belongs to it: 101 pixels at a
    // scale of 2 give 51.
    if (viewport.w < 0) viewport.w = Ceil(Divide(float(view.pixel_w), view.current_scale.x));
    if (viewport.h < 0) viewport.h = Ceil(Divide(float(view.pixel_h), view.current_scale.y));
  }
  if (rect) *rect = viewport;
  return result;
}

bool VYR_RenderViewportSet(VYR_Renderer *renderer) {
  return CheckRenderer(renderer) && renderer->view->viewport.w >= 0 && renderer->view->viewport.h >= 0;
}

bool VYR_SetRenderClipRect(VYR_Renderer *renderer, const VYR_Rect *rect) {
  if (!CheckRenderer(renderer)) return false;
  VYR_RenderView &view = *renderer->view;
  // A negative size turns clipping off just as null does. A size of zero leaves it on with an
  // empty rectangle.
  view.clipping_enabled = rect && rect->w >= 0 && rect->h >= 0;
  view.clip_rect = view.clipping_enabled ? *rect : VYR_Rect{};
  VYR_UpdatePixelClipRect(&view);
  return VYR_QueueCmdSetClipRect(renderer);
}

bool VYR_GetRenderClipRect(VYR_Renderer *renderer, VYR_Rect *rect) {
  bool result = CheckRenderer(renderer);
  if (rect) *rect = result ? renderer->view->clip_rect : VYR_Rect{};
  return result;
}

bool VYR_RenderClipEnabled(VYR_Renderer *renderer) {
  return CheckRenderer(renderer) && renderer->view->clipping_enabled;
}

bool VYR_SetRenderScale(VYR_Renderer *renderer, float scale_x, float scale_y) {
  if (!CheckRenderer(renderer)) return false;
  VYR_RenderView &view = *renderer->view;
  // Nothing derived would change, so no commands are queued.
  if (view.scale.x == scale_x && view.scale.y == scale_y) return true;
  view.scale = {scale_x, scale_y};
  UpdateCurrentScale(&view);
  return UpdatePixelRects(renderer, &view);
}

bool VYR_GetRenderScale(VYR_Renderer *renderer, float *scale_x, float *scale_y) {
  bool result = CheckRenderer(renderer);
  if (scale_x) *scale_x = result ? renderer->view->scale.x : 1;
  if (scale_y) *scale_y = result ? renderer->view->scale.y : 1;
  return result;
}

// Positions in the window belong to the output, whatever is drawn into now.
static VYR_FPoint FromWindow(const VYR_Renderer *renderer, float x, float y) {
  const VYR_RenderView &view = renderer->main_view;
  const VYR_FRect &logical = view.logical_src_rect, &placed = view.logical_dst_rect;
  // Undoes the steps of drawing from the outside in: window units to pixels, placement, scale,
  // viewport. In a window 960 wide with 1920 pixels and 640 units placed at 240 with a width of
  // 1440, x = 480 becomes 960, then 640 * (960 - 240) / 1440 = 320, the middle. Positions in the
  // bars come out beyond the picture: x = 0 gives about -107.
  x *= renderer->dpi_scale.x;
  y *= renderer->dpi_scale.y;
  if (view.logical_presentation_mode != VYR_LOGICAL_PRESENTATION_DISABLED) {
    x = Divide(logical.w * (x - placed.x), placed.w);
    y = Divide(logical.h * (y - placed.y), placed.h);
  }
  return {Divide(x, view.scale.x) - float(view.viewport.x), Divide(y, view.scale.y) - float(view.viewport.y)};
}

// A movement: no place that it starts from.
static VYR_FPoint MovementFromWindow(const VYR_Renderer *renderer, float x, float y) {
  const VYR_RenderView &view = renderer->main_view;
  // The same scales as for a position, but neither placed.x nor the viewport is subtracted. In the
  // example of FromWindow, moving by 9 gives 18 pixels and then 8 units.
  x *= renderer->dpi_scale.x;
  y *= renderer->dpi_scale.y;
  if (view.logical_presentation_mode != VYR_LOGICAL_PRESENTATION_DISABLED) {
    x = Divide(x * view.logical_src_rect.w, view.logical_dst_rect.w);
    y = Divide(y * view.logical_src_rect.h, view.logical_dst_rect.h);
  }
  return {Divide(x, view.scale.x), Divide(y, view.scale.y)};
}

bool VYR_RenderCoordinatesFromWindow(VYR_Renderer *renderer, float window_x, float window_y, float *x, float *y) {
  bool result = CheckRenderer(renderer);
  VYR_FPoint point = result ? FromWindow(renderer, window_x, window_y) : VYR_FPoint{};
  if (x) *x = point.x;
  if (y) *y = point.y;
  return result;
}

bool VYR_RenderCoordinatesToWindow(VYR_Renderer *renderer, float x, float y, float *window_x, float *window_y) {
  VYR_FPoint point = {};
  bool result = CheckRenderer(renderer);
  if (result) {
    const VYR_RenderView &view = renderer->main_view;
    const VYR_FRect &logical = view.logical_src_rect, &placed = view.logical_dst_rect;
    // The steps of FromWindow in reverse order, so the two have to be changed together. There 320
    // units become 240 + 1440 * 320 / 640 = 960 pixels, and 480 in the window.
    point = {(x + float(view.viewport.x)) * view.scale.x, (y + float(view.viewport.y)) * view.scale.y};
    if (view.logical_presentation_mode != VYR_LOGICAL_PRESENTATION_DISABLED) {
      point = {placed.x + Divide(placed.w * point.x, logical.w), placed.y + Divide(placed.h * point.y, logical.h)};
    }
    point = {Divide(point.x, renderer->dpi_scale.x), Divide(point.y, renderer->dpi_scale.y)};
  }
  if (window_x) *window_x = point.x;
  if (window_y) *window_y = point.y;
  return result;
}

// Fingers touch a fraction of the window; afterwards they are where they would be drawn.
static bool ConvertFinger(VYR_Renderer *renderer, VYR_TouchFingerEvent *finger) {
  int w, h;
  if (!renderer->window) return true;
  if (!VYR_GetWindowSize(renderer->window, &w, &h)) return false;
  // The fraction is first turned into window units, the form that FromWindow expects: 0.5 of 960
  // is 480.
  VYR_FPoint point = FromWindow(renderer, finger->x * float(w), finger->y * float(h));
  VYR_FPoint movement = MovementFromWindow(renderer, finger->dx * float(w), finger->dy * float(h));
  finger->x = point.x, finger->y = point.y;
  finger->dx = movement.x, finger->dy = movement.y;
  return true;
}

// Rewrites the event in place, so an event should pass through here once: a second call would take
// drawing positions for window positions. Events of kinds without a position, and pointer events
// of other windows, stay as they are and still count as success.
bool VYR_ConvertEventToRenderCoordinates(VYR_Renderer *renderer, VYR_Event *event) {
  if (!CheckRenderer(renderer)) return false;
  if (!event) return InvalidParameter("event");
  auto convert = [renderer](uint32_t window, float *x, float *y) {
    if (!renderer->window || window != VYR_GetWindowID(renderer->window)) return false;
    VYR_FPoint point = FromWindow(renderer, *x, *y);
    *x = point.x, *y = point.y;
    return true;
  };
  switch (event->type) {
    case VYR_EVENT_MOUSE_MOTION: {
      VYR_MouseMotionEvent &motion = event->motion;
      // The movement is left alone too when the event belongs to another window.
      if (!convert(motion.windowid, &motion.x, &motion.y)) return true;
      VYR_FPoint movement = MovementFromWindow(renderer, motion.xrel, motion.yrel);
      motion.xrel = movement.x, motion.yrel = movement.y;
      return true;
    }
    case VYR_EVENT_MOUSE_BUTTON_DOWN:
    case VYR_EVENT_MOUSE_BUTTON_UP:
      convert(event->button.windowid, &event->button.x, &event->button.y);
      return true;
    case VYR_EVENT_MOUSE_WHEEL:
      convert(event->wheel.windowid, &event->wheel.mouse_x, &event->wheel.mouse_y);
      return true;
    case VYR_EVENT_PEN_DOWN:
    case VYR_EVENT_PEN_UP:
      convert(event->pen_touch.windowid, &event->pen_touch.x, &event->pen_touch.y);
      return true;
    case VYR_EVENT_PEN_BUTTON_DOWN:
    case VYR_EVENT_PEN_BUTTON_UP:
      convert(event->pen_button.windowid, &event->pen_button.x, &event->pen_button.y);
      return true;
    case VYR_EVENT_PEN_MOTION:
      convert(event->pen_motion.windowid, &event->pen_motion.x, &event->pen_motion.y);
      return true;
    case VYR_EVENT_PEN_AXIS:
      convert(event->pen_axis.windowid, &event->pen_axis.x, &event->pen_axis.y);
      return true;
    case VYR_EVENT_DROP_FILE:
    case VYR_EVENT_DROP_TEXT:
    case VYR_EVENT_DROP_COMPLETE:
    case VYR_EVENT_DROP_POSITION:
      convert(event->drop.windowid, &event->drop.x, &event->drop.y);
      return true;
    case VYR_EVENT_FINGER_DOWN:
    case VYR_EVENT_FINGER_UP:
    case VYR_EVENT_FINGER_MOTION:
    case VYR_EVENT_FINGER_CANCELED:
      // Can fail, because the size of the window is needed to make sense of the fractions.
      return ConvertFinger(renderer, &event->finger);
    default:
      return true;
  }
}

bool VYR_GetRenderSafeArea(VYR_Renderer *renderer, VYR_Rect *rect) {
  if (rect) *rect = {};
  if (!CheckRenderer(renderer)) return false;
  VYR_Rect viewport, safe;
  VYR_GetRenderViewport(renderer, &viewport);
  // A target isn't covered by anything on the screen, so all of its viewport can be used.
  if (renderer->target || !renderer->window) {
    safe = viewport;
  } else {
    if (!VYR_GetWindowSafeArea(renderer->window, &safe)) return false;
    // Both corners are converted as positions and the size is their difference, so that scale and
    // placement are accounted for.
    VYR_FPoint start = FromWindow(renderer, float(safe.x), float(safe.y));
    VYR_FPoint end = FromWindow(renderer, float(safe.x + safe.w), float(safe.y + safe.h));
    safe = {Ceil(start.x), Ceil(start.y), Ceil(end.x - start.x), Ceil(end.y - start.y)};
    // Nothing in common is an error, and rect keeps the zeros from the start.
    if (!VYR_GetRectIntersection(&viewport, &safe, &safe)) return VYR_SetError("No safe area within viewport");
  }
  if (rect) *rect = safe;
  return true;
}
