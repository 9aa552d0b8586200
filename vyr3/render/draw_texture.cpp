// Textures drawn: copied, turned, tiled, and stretched around fixed corners. One thread a renderer.
#include <algorithm>
#include <bit>
#include <cmath>

#include "render_p.h"

// Draws textures whole, slanted, turned, tiled or as a nine-part grid. The first four kinds check
// that the texture belongs to the renderer, cut the source rectangle to the texture, and succeed
// without drawing when nothing of it remains. Then PrepareTexture brings the palette up to date
// and gives the texture that is really drawn, which has to happen before the copy or quad is
// queued. The grid only works out its parts and hands them to the plain and tiled calls, which do
// these steps for each part.
bool CheckTextureOf(VYR_Renderer *renderer, VYR_Texture *texture) {
  if (!CheckRenderer(renderer) || !CheckTexture(texture)) return false;
  return Inside(texture)->renderer == renderer || VYR_SetError("Texture was not created with this renderer");
}

// The palette is updated through the application's texture before its native companion takes over.
// The generation is noted on the texture that is really drawn, since the queued commands refer to
// that one. Returns null when the palette can't be updated.
RenderTexture *PrepareTexture(VYR_Renderer *renderer, VYR_Texture *texture) {
  RenderTexture *drawn = Inside(texture);
  if (!VYR_UpdateTexturePalette(drawn)) return nullptr;
  if (drawn->native) drawn = drawn->native;
  drawn->last_command_generation = renderer->render_command_generation;
  return drawn;
}

// The part of the texture that is meant; false when there is none. One that only touches the texture has none of it.
static bool FindSource(const VYR_Texture *texture, const VYR_FRect *rect, VYR_FRect *source) {
  *source = {0, 0, float(texture->w), float(texture->h)};
  if (!rect) return true;
  bool met = VYR_GetRectIntersectionFloat(rect, source, source);
  // An intersection can be met and yet be empty: in a texture 64 wide, a rectangle at 64 with a
  // width of 8 leaves a width of 0 and is refused. A width or height that was asked for as 0 is
  // let through.
  return met && (source->w > 0 || rect->w == 0) && (source->h > 0 || rect->h == 0);
}

bool VYR_RenderTexture(VYR_Renderer *renderer, VYR_Texture *texture, const VYR_FRect *source_rect,
                       const VYR_FRect *destination_rect) {
  if (!CheckTextureOf(renderer, texture)) return false;
  VYR_FRect source, destination = destination_rect ? *destination_rect : WholeViewport(renderer);
  // The destination is not cut along with the source, so whatever part of the source remains is
  // stretched over all of it.
  if (!FindSource(texture, source_rect, &source)) return true;
  RenderTexture *drawn = PrepareTexture(renderer, texture);
  return drawn && VYR_QueueCopy(renderer, drawn, &source, &destination);
}

bool VYR_RenderTextureAffine(VYR_Renderer *renderer, VYR_Texture *texture, const VYR_FRect *source_rect,
                             const VYR_FPoint *origin, const VYR_FPoint *right, const VYR_FPoint *down) {
  if (!CheckTextureOf(renderer, texture)) return false;
  if (!renderer->ops.queue_geometry) return VYR_SetError("Renderer does not support RenderCopyEx");
  VYR_FRect source, whole = WholeViewport(renderer);
  if (!FindSource(texture, source_rect, &source)) return true;
  RenderTexture *drawn = PrepareTexture(renderer, texture);
  if (!drawn) return false;
  // The three points are the places of the top left, top right and bottom left corners, and the
  // fourth completes the parallelogram: 10,10 with 30,10 and 10,20 gives 30,20. The defaults for
  // right and down are fixed points and do not move with the origin.
  VYR_FPoint a = origin ? *origin : VYR_FPoint{0, 0}, b = right ? *right : VYR_FPoint{whole.w, 0};
  VYR_FPoint d = down ? *down : VYR_FPoint{0, whole.h}, corners[] = {a, b, {b.x + d.x - a.x, b.y + d.y - a.y}, d};
  return QueueQuad(renderer, drawn, source, corners);
}

bool VYR_RenderTextureRotated(VYR_Renderer *renderer, VYR_Texture *texture, const VYR_FRect *source_rect,
                              const VYR_FRect *destination_rect, double angle, const VYR_FPoint *center,
                              VYR_FlipMode flip) {
  // Whole turns such as 0, -360 or 720 change nothing, so the plain copy serves, and it works even
  // on a backend that can't turn textures.
  if (flip == VYR_FLIP_NONE && std::trunc(angle / 360) == angle / 360) {
    return VYR_RenderTexture(renderer, texture, source_rect, destination_rect);
  }
  if (!CheckTextureOf(renderer, texture)) return false;
  if (!renderer->ops.queue_copy_ex && !renderer->ops.queue_geometry) {
    return VYR_SetError("Renderer does not support RenderCopyEx");
  }
  VYR_FRect source, destination = destination_rect ? *destination_rect : WholeViewport(renderer);
  if (!FindSource(texture, source_rect, &source)) return true;
  RenderTexture *drawn = PrepareTexture(renderer, texture);
  // The centre is measured from the top left corner of the destination, not of the viewport.
  VYR_FPoint middle = {destination.w / 2, destination.h / 2};
  return drawn && QueueRotated(renderer, drawn, source, destination, angle, center ? *center : middle, flip);
}

namespace {
// Tiles along one axis: whole ones from the start on, then a part of one.
struct Tiles {
  // A length of 100 with tiles of 32 has 3 whole tiles and 0.125 of another. If only 40 to 50 is
  // visible from a start of 0, first is 1 and end is 2, so just the tile at 32 is drawn.
  Tiles(float start, float length, float tile, float visible, float visible_end) : start(start), tile(tile) {
    float whole, part = std::modf(length / tile, &whole);
    // Those that are not seen would only cost time. A place that is no number has none.
    static constexpr float kMost = 1 << 24;  // more than any output has pixels
    // Bounded before the cast, because converting a float that doesn't fit an int is undefined.
    // The order of the arguments matters: std::max returns its first one, 0, when the count is not
    // a number.
    auto bounded = [](float count) { return int(std::min(std::max(0.0f, count), kMost)); };
    first = bounded(std::floor((visible - start) / tile));
    end = bounded(std::min(std::ceil((visible_end - start) / tile), whole));
    // The part follows the last whole tile, so it is dropped when the view or the bound ends the
    // row earlier.
    rest = float(end) == whole ? part : 0;
  }
  // Calls draw(position, length, fraction of the tile) for each; false as soon as one fails.
  template <class Draw>
  bool Each(Draw draw) const {
    // Each position is multiplied out from the start, so rounding errors don't add up along a row.
    for (int i = first; i < end; ++i) {
      if (!draw(start + float(i) * tile, tile, 1.0f)) return false;
    }
    // The negated comparison also skips a rest that is not a number. When end is below first, the
    // part too lies before the visible range.
    return !(rest * tile > 0) || end < first || draw(start + float(end) * tile, rest * tile, rest);
  }
  float start, tile;
  int first, end;
  float rest;
};
}  // namespace

// Some renderers repeat only textures whose sides are powers of two: there 64 passes and 96 does
// not.
bool CanRepeat(const VYR_Renderer *renderer, int size) {
  if (renderer->texture_wrap_unsupported) return false;
  return !renderer->npot_texture_wrap_unsupported || std::has_single_bit(unsigned(size));
}

// Wrapping repeats the whole texture, so a source that is just a part of it has to be tiled by
// copies.
static bool CanWrap(const VYR_Renderer *renderer, const RenderTexture *texture, const VYR_FRect &source) {
  return !renderer->tiles_by_copies && source.x == 0 && source.y == 0 && source.w == float(texture->w) &&
         source.h == float(texture->h) && CanRepeat(renderer, texture->w) && CanRepeat(renderer, texture->h);
}

bool VYR_RenderTextureTiled(VYR_Renderer *renderer, VYR_Texture *texture, const VYR_FRect *source_rect, float scale,
                            const VYR_FRect *destination_rect) {
  if (!CheckTextureOf(renderer, texture)) return false;
  // Written this way round, the test refuses not only zero and negative scales but also one that
  // is not a number.
  if (!(scale > 0)) return InvalidParameter("scale");
  VYR_FRect source, area = destination_rect ? *destination_rect : WholeViewport(renderer);
  if (!FindSource(texture, source_rect, &source)) return true;
  RenderTexture *drawn = PrepareTexture(renderer, texture);
  if (!drawn) return false;
  float tile_w = scale * source.w, tile_h = scale * source.h;
  const VYR_FPoint &pixels = renderer->view->current_scale;
  constexpr float kVisible = 1.0f / 64;  // smaller tiles would only take time
  // Measured in output pixels, after the view's scale. Empty areas and sizes that are not numbers
  // end here as well, as a success with nothing drawn.
  if (!(tile_w * pixels.x > kVisible && tile_h * pixels.y > kVisible && area.w > 0 && area.h > 0)) return true;
  if (CanWrap(renderer, drawn, source)) {
    // One quad does it all: an area 100 wide with tiles of 32 gets u = 3.125, and the wrapping
    // cuts off the last tile by itself.
    float u = area.w / tile_w, v = area.h / tile_h, right = area.x + area.w, bottom = area.y + area.h;
    VYR_FPoint uv[] = {{0, 0}, {u, 0}, {u, v}, {0, v}};
    VYR_FPoint corners[] = {{area.x, area.y}, {right, area.y}, {right, bottom}, {area.x, bottom}};
    return QueueQuad(renderer, drawn, uv, corners, VYR_TEXTURE_ADDRESS_WRAP);
  }
  VYR_Rect visible;
  if (!GetVisibleViewport(renderer, renderer->view->pixel_viewport, &visible)) return true;
  // Converts the visible part from output pixels to the units of the area: with the viewport at
  // 10, the visible part at 30 and a scale of 2, left is 10.
  float left = float(visible.x - renderer->view->pixel_viewport.x) / pixels.x,
        right = left + float(visible.w) / pixels.x;
  float top = float(visible.y - renderer->view->pixel_viewport.y) / pixels.y,
        bottom = top + float(visible.h) / pixels.y;
  Tiles columns(area.x, area.w, tile_w, left, right), rows(area.y, area.h, tile_h, top, bottom);
  return rows.Each([&](float y, float h, float down) {
    return columns.Each([&](float x, float w, float across) {
      // A part of a tile takes the same fraction of the source, so it is cut off, not squeezed. A
      // copy that fails ends its row and, through the result, the rows as well.
      VYR_FRect from = {source.x, source.y, source.w * across, source.h * down}, to = {x, y, w, h};
      return VYR_QueueCopy(renderer, drawn, &from, &to);
    });
  });
}

// The borders of a nine-part grid on one axis: start and length of its three parts.
struct GridAxis {
  // A start of 10 and a length of 100 with borders of 20 and 30 give starts 10, 30, 80 and lengths
  // 20, 50, 30. The middle length turns negative when the borders need more than there is.
  GridAxis(float start, float length, float before, float after)
      : start{start, start + before, start + length - after}, length{before, length - before - after, after} {}
  float start[3], length[3];
};

template <class DrawPart>
static bool RenderGrid(VYR_Renderer *renderer, VYR_Texture *texture, const VYR_FRect *source_rect, float left,
                       float right, float top, float bottom, float scale, const VYR_FRect *destination_rect,
                       DrawPart draw) {
  if (!CheckTextureOf(renderer, texture)) return false;
  VYR_FRect source = source_rect ? *source_rect : VYR_FRect{0, 0, float(texture->w), float(texture->h)};
  VYR_FRect destination = destination_rect ? *destination_rect : WholeViewport(renderer);
  // Zero, negative and not-a-number scales all mean that the corners keep their size.
  float factor = scale > 0 ? scale : 1;
  // Rounded up to whole units: a border of 5 at a scale of 1.5 becomes 8.
  auto scaled = [factor](float size) { return std::ceil(size * factor); };
  GridAxis from_x(source.x, source.w, left, right), from_y(source.y, source.h, top, bottom);
  GridAxis to_x(destination.x, destination.w, scaled(left), scaled(right));
  GridAxis to_y(destination.y, destination.h, scaled(top), scaled(bottom));
  // Column and row of each part: the middle, then the four corners, then the edges.
  static constexpr uint8_t kOrder[][2] = {{1, 1}, {0, 0}, {2, 0}, {2, 2}, {0, 2}, {0, 1}, {2, 1}, {1, 0}, {1, 2}};
  for (auto &[x, y] : kOrder) {
    VYR_FRect from = {from_x.start[x], from_y.start[y], from_x.length[x], from_y.length[y]};
    VYR_FRect to = {to_x.start[x], to_y.start[y], to_x.length[x], to_y.length[y]};
    // With borders of 30 and 30 in a width of 40, the middle column would be -20 wide and is left
    // out, while the corners are still drawn and overlap.
    if (to.w < 0 || to.h < 0) continue;  // there is only room for the corners
    if (!draw(from, to, x != 1 && y != 1)) return false;
  }
  return true;
}

bool VYR_RenderTexture9Grid(VYR_Renderer *renderer, VYR_Texture *texture, const VYR_FRect *source_rect,
                            float left_width, float right_width, float top_height, float bottom_height, float scale,
                            const VYR_FRect *destination_rect) {
  auto draw = [=](const VYR_FRect &from, const VYR_FRect &to, bool) {
    return VYR_RenderTexture(renderer, texture, &from, &to);
  };
  return RenderGrid(renderer, texture, source_rect, left_width, right_width, top_height, bottom_height, scale,
                    destination_rect, draw);
}

bool VYR_RenderTexture9GridTiled(VYR_Renderer *renderer, VYR_Texture *texture, const VYR_FRect *source_rect,
                                 float left_width, float right_width, float top_height, float bottom_height,
                                 float scale, const VYR_FRect *destination_rect, float tile_scale) {
  // Corners are copied once at the size the grid gives them; the edges and the middle are filled
  // with tiles of their own scale.
  auto draw = [=](const VYR_FRect &from, const VYR_FRect &to, bool corner) {
    return corner ? VYR_RenderTexture(renderer, texture, &from, &to)
                  : VYR_RenderTextureTiled(renderer, texture, &from, tile_scale, &to);
  };
  return RenderGrid(renderer, texture, source_rect, left_width, right_width, top_height, bottom_height, scale,
                    destination_rect, draw);
}
