// What is drawn into, and with what: the target, colours and blend modes; points, lines and rectangles; reading back.
// One thread a renderer.
#include <algorithm>
#include <cmath>

#include "base/list.h"
#include "base/numbers.h"
#include "pixels/surface_p.h"
#include "render_p.h"

// Keeps a renderer's drawing state and turns clears, points, lines and rectangles into queued
// work. Setters such as the colour's only store a value for later drawing, while changing the
// target or reading pixels first runs the waiting commands. The stored target may be the native
// companion of the texture that an application passed in, so it is mapped back through a property
// before the application sees it or its format; a texture without that property stands for itself.
// Shapes go through the scale of the current view, which decides between plain commands and shapes
// built from rectangles or geometry.
static RenderTexture *PublicTexture(RenderTexture *texture) {
  return static_cast<RenderTexture *>(VYR_GetPointerProperty(texture->props, "VYR.internal.texture.parent", texture));
}

// The commands that wait belong to the former target.
static bool SwitchTarget(VYR_Renderer *renderer, RenderTexture *target) {
  // Callers pass the native companion where there is one, as it is stored, so setting the same
  // texture again costs no run of the queue.
  if (target == renderer->target) return true;
  VYR_RunRenderCommandQueue(renderer);
  // Target, view and colour scale have to change together, since drawing reads its scale and
  // viewport through the view. A null texture selects the main view.
  auto enter = [renderer](RenderTexture *texture) {
    renderer->target = texture;
    renderer->view = texture ? &texture->view : &renderer->main_view;
    UpdateColorScale(renderer);
  };
  // Whoever else takes this mutex sees either the former target or the new one, never the state
  // between them, even when the backend refuses and the former one is entered again.
  VYR_LockMutex(renderer->target_mutex);
  RenderTexture *former = renderer->target;
  enter(target);
  bool switched = renderer->ops.set_render_target(renderer, target);
  if (!switched) enter(former);
  VYR_UnlockMutex(renderer->target_mutex);
  // The new view has a viewport and clip rectangle of its own, so both are queued before anything
  // is drawn into it.
  return switched && VYR_QueueCmdSetViewport(renderer) && VYR_QueueCmdSetClipRect(renderer);
}

bool VYR_SetRenderTarget(VYR_Renderer *renderer, VYR_Texture *texture) {
  if (!CheckRenderer(renderer)) return false;
  if (!texture) return SwitchTarget(renderer, nullptr);
  if (!CheckTextureOf(renderer, texture)) return false;
  RenderTexture *target = Inside(texture);
  // The access is checked on the application's texture, but its companion is what gets drawn into.
  if (target->access != VYR_TEXTUREACCESS_TARGET)
    return VYR_SetError("Texture not created with VYR_TEXTUREACCESS_TARGET");
  return SwitchTarget(renderer, target->native ? target->native : target);
}

VYR_Texture *VYR_GetRenderTarget(VYR_Renderer *renderer) {
  return CheckRenderer(renderer) && renderer->target ? PublicTexture(renderer->target) : nullptr;
}

bool VYR_SetRenderDrawColor(VYR_Renderer *renderer, uint8_t r, uint8_t g, uint8_t b, uint8_t a) {
  return VYR_SetRenderDrawColorFloat(renderer, float(r) / 255, float(g) / 255, float(b) / 255, float(a) / 255);
}
bool VYR_SetRenderDrawColorFloat(VYR_Renderer *renderer, float r, float g, float b, float a) {
  if (!CheckRenderer(renderer)) return false;
  renderer->color = {r, g, b, a};
  return true;
}
bool VYR_GetRenderDrawColorFloat(VYR_Renderer *renderer, float *r, float *g, float *b, float *a) {
  bool result = CheckRenderer(renderer);
  // With a bad renderer the outputs are still written, as zeros, so a caller that ignores the
  // result reads no stale values. Null outputs are skipped.
  VYR_FColor color = result ? renderer->color : VYR_FColor{};
  if (r) *r = color.r;
  if (g) *g = color.g;
  if (b) *b = color.b;
  if (a) *a = color.a;
  return result;
}
bool VYR_GetRenderDrawColor(VYR_Renderer *renderer, uint8_t *r, uint8_t *g, uint8_t *b, uint8_t *a) {
  VYR_FColor color;
  bool result = VYR_GetRenderDrawColorFloat(renderer, &color.r, &color.g, &color.b, &color.a);
  auto byte = [](float value) { return uint8_t(SaturateToInt<int>(value * 255)); };
  if (r) *r = byte(color.r);
  if (g) *g = byte(color.g);
  if (b) *b = byte(color.b);
  if (a) *a = byte(color.a);
  return result;
}

bool VYR_SetRenderColorScale(VYR_Renderer *renderer, float scale) {
  if (!CheckRenderer(renderer)) return false;
  // The wish is stored apart from the scale in use, because the latter is worked out again at each
  // change of target. The getter returns the wish.
  renderer->desired_color_scale = scale;
  UpdateColorScale(renderer);
  return true;
}
bool VYR_GetRenderColorScale(VYR_Renderer *renderer, float *scale) {
  bool result = CheckRenderer(renderer);
  if (scale) *scale = result ? renderer->desired_color_scale : 1;
  return result;
}

bool VYR_SetRenderDrawBlendMode(VYR_Renderer *renderer, VYR_BlendMode mode) {
  if (!CheckRenderer(renderer)) return false;
  if (mode == VYR_BLEND_INVALID) return InvalidParameter("blendMode");
  if (!VYR_IsSupportedBlendMode(renderer, mode)) return NotSupported();
  renderer->blendMode = mode;
  return true;
}
bool VYR_GetRenderDrawBlendMode(VYR_Renderer *renderer, VYR_BlendMode *mode) {
  bool result = CheckRenderer(renderer);
  if (mode) *mode = result ? renderer->blendMode : VYR_BLEND_INVALID;
  return result;
}

bool VYR_SetRenderTextureAddressMode(VYR_Renderer *renderer, VYR_TextureAddressMode u_mode,
                                     VYR_TextureAddressMode v_mode) {
  if (!CheckRenderer(renderer)) return false;
  renderer->texture_address_mode_u = u_mode;
  renderer->texture_address_mode_v = v_mode;
  return true;
}
bool VYR_GetRenderTextureAddressMode(VYR_Renderer *renderer, VYR_TextureAddressMode *u_mode,
                                     VYR_TextureAddressMode *v_mode) {
  bool result = CheckRenderer(renderer);
  if (u_mode) *u_mode = result ? renderer->texture_address_mode_u : VYR_TEXTURE_ADDRESS_INVALID;
  if (v_mode) *v_mode = result ? renderer->texture_address_mode_v : VYR_TEXTURE_ADDRESS_INVALID;
  return result;
}

bool VYR_RenderClear(VYR_Renderer *renderer) {
  if (!CheckRenderer(renderer)) return false;
  VYR_RenderCommand *command = VYR_AllocateRenderCommand(renderer);
  if (!command) return false;
  command->command = VYR_RENDER_COMMAND_CLEAR;
  // Colour and scale are copied into the command, so changing them later does not alter a clear
  // that still waits.
  command->data.color = {0, renderer->color_scale, renderer->color};
  return true;
}

static bool IsOne(const VYR_FPoint &scale) { return scale.x == 1 && scale.y == 1; }

bool VYR_RenderPoint(VYR_Renderer *renderer, float x, float y) {
  VYR_FPoint point = {x, y};
  return VYR_RenderPoints(renderer, &point, 1);
}
bool VYR_RenderPoints(VYR_Renderer *renderer, const VYR_FPoint *points, int count) {
  if (!CheckRenderer(renderer)) return false;
  if (!points) return InvalidParameter("VYR_RenderPoints(): points");
  if (count < 1) return true;
  // Holds the points converted for the view, and the size that one point has there. Its points are
  // null when the conversion failed.
  const VisiblePoints visible(*renderer->view, points, count);
  if (!visible.points) return false;
  // At a scale of 1 a point is one pixel and can be queued as it is; otherwise each has to become
  // a rectangle of the visible size.
  return IsOne(visible.size) ? VYR_QueueDrawPoints(renderer, visible.points, count)
                             : VYR_RenderPointsWithRects(renderer, visible.points, count, visible.size);
}

bool VYR_RenderLine(VYR_Renderer *renderer, float x1, float y1, float x2, float y2) {
  VYR_FPoint points[] = {{x1, y1}, {x2, y2}};
  return VYR_RenderLines(renderer, points, 2);
}
bool VYR_RenderLines(VYR_Renderer *renderer, const VYR_FPoint *points, int count) {
  if (!CheckRenderer(renderer)) return false;
  if (!points) return InvalidParameter("VYR_RenderLines(): points");
  if (count < 2) return true;
  const VYR_RenderView &view = *renderer->view;
  const VisiblePoints visible(view, points, count);
  if (!visible.points) return false;
  bool one = IsOne(visible.size), logical = view.logical_presentation_mode != VYR_LOGICAL_PRESENTATION_DISABLED;
  // Scaled lines under a logical presentation need geometry whatever the line method is. Without
  // one, a scale of 2 leads to rectangles unless the method is 2, and the backend's own lines are
  // used only when nothing is scaled.
  if ((logical && !one) || renderer->line_method == 2) {
    return RenderLinesWithGeometry(renderer, visible.points, count, visible.size);
  }
  if (!renderer->line_method || !one) return VYR_RenderLinesWithRects(renderer, visible.points, count, visible.size);
  return QueueLines(renderer, visible.points, count);
}

bool VYR_RenderRect(VYR_Renderer *renderer, const VYR_FRect *rect) {
  if (!CheckRenderer(renderer)) return false;
  VYR_FRect whole = rect ? *rect : WholeViewport(renderer);
  // Lines include their last pixel, hence the 1 taken off: a rectangle at 10 with a width of 5
  // covers 10 to 14. The first corner is repeated at the end to close the outline.
  float left = whole.x, top = whole.y, right = left + whole.w - 1, bottom = top + whole.h - 1;
  VYR_FPoint outline[] = {{left, top}, {right, top}, {right, bottom}, {left, bottom}, {left, top}};
  return VYR_RenderLines(renderer, outline, 5);
}
bool VYR_RenderRects(VYR_Renderer *renderer, const VYR_FRect *rects, int count) {
  if (!CheckRenderer(renderer)) return false;
  if (!rects) return InvalidParameter("VYR_RenderRects(): rects");
  for (int i = 0; i < count; ++i) {
    // Stops at the first failure; the rectangles before it stay queued. A count of zero or less
    // succeeds without drawing.
    if (!VYR_RenderRect(renderer, &rects[i])) return false;
  }
  return true;
}

bool VYR_RenderFillRect(VYR_Renderer *renderer, const VYR_FRect *rect) {
  if (!CheckRenderer(renderer)) return false;
  VYR_FRect whole = rect ? *rect : WholeViewport(renderer);
  return VYR_RenderFillRects(renderer, &whole, 1);
}
bool VYR_RenderFillRects(VYR_Renderer *renderer, const VYR_FRect *rects, int count) {
  if (!CheckRenderer(renderer)) return false;
  if (!rects) return InvalidParameter("VYR_RenderFillRects(): rects");
  const VYR_FPoint &scale = renderer->view->current_scale;
  if (IsOne(scale)) return VYR_QueueFillRects(renderer, rects, count);
  // Scaled copies are needed because the caller's array is const. At a scale of 2 by 2, {3, 4, 5,
  // 6} becomes {6, 8, 10, 12}.
  List<VYR_FRect> scaled;
  for (int i = 0; i < count; ++i) {
    scaled.Push({rects[i].x * scale.x, rects[i].y * scale.y, rects[i].w * scale.x, rects[i].h * scale.y});
  }
  // A failed allocation is remembered by the list, so one check after the loop is enough, and
  // nothing is drawn from an incomplete list.
  return !scaled.Failed() && VYR_QueueFillRects(renderer, scaled.Data(), count);
}

// Companions have alpha where the application's texture has none.
static void DropAlpha(VYR_Surface *surface, VYR_PixelFormat wanted) {
  // Each pair is a format with alpha and its counterpart without. Other combinations leave the
  // surface as it is.
  static constexpr VYR_PixelFormat kPairs[][2] = {{VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_XRGB8888},
                                                  {VYR_PIXELFORMAT_RGBA8888, VYR_PIXELFORMAT_RGBX8888},
                                                  {VYR_PIXELFORMAT_ABGR8888, VYR_PIXELFORMAT_XBGR8888},
                                                  {VYR_PIXELFORMAT_BGRA8888, VYR_PIXELFORMAT_BGRX8888}};
  for (auto &pair : kPairs) {
    if (surface->format != pair[0] || wanted != pair[1]) continue;
    // Only the label changes, not the pixels. The format and its details must be changed together,
    // or code that reads one would disagree with code that reads the other.
    surface->format = wanted;
    Inside(surface)->fmt = VYR_GetPixelFormatDetails(wanted);
    return;
  }
}

VYR_Surface *VYR_RenderReadPixels(VYR_Renderer *renderer, const VYR_Rect *rect) {
  if (!CheckRenderer(renderer)) return nullptr;
  // What was drawn so far may still wait in the queue and would be absent from the pixels read.
  VYR_RunRenderCommandQueue(renderer);
  const RenderTexture *target = renderer->target;
  VYR_Rect area, wanted = rect ? Bounded(*rect) : renderer->view->pixel_viewport;
  // The area is cut first to the visible viewport and then to the wanted rectangle, so the surface
  // can be smaller than what was asked for. If nothing remains, that is an error.
  if (!GetVisibleViewport(renderer, renderer->view->pixel_viewport, &area) ||
      !VYR_GetRectIntersection(&wanted, &area, &area)) {
    return VYR_SetError("Can't read outside the current viewport"), nullptr;
  }
  VYR_Surface *surface = renderer->ops.render_read_pixels(renderer, &area);
  if (!surface) return nullptr;
  if (target) DropAlpha(surface, PublicTexture(renderer->target)->format);
  VYR_PropertiesID properties = VYR_GetSurfaceProperties(surface);
  // Brightness values travel with the surface, taken from the target texture or, without one, from
  // the renderer.
  VYR_SetFloatProperty(properties, "VYR.surface.SDR_white_point",
                       target ? target->SDR_white_point : renderer->SDR_white_point);
  VYR_SetFloatProperty(properties, "VYR.surface.HDR_headroom", target ? target->HDR_headroom : renderer->HDR_headroom);
  return surface;
}
