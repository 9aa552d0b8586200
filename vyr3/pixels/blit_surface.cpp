// Blits of whole pixels: clipped, tiled, and in nine parts. The source's thread.
#include <vyr3/math.h>

#include <algorithm>

#include "base/numbers.h"
#include "pixels/surface_p.h"

// Places pixels of one surface on another: as a plain blit, repeated as tiles, or cut into nine
// parts. The plain blit cuts its areas to the source and the clip rectangle before it calls the
// unchecked one. Tiled blits find both areas with PrepareTiling; then DrawTiles walks the
// destination area and DrawTile draws each piece. The nine parts are separate scaled blits. In
// plain and tiled blits, an area that is empty after cutting counts as success.
static int Fit(int64_t number) { return SaturateToInt<int>(number); }

bool CheckBlit(VYR_Surface *source, VYR_Surface *destination) {
  if (!VYR_SurfaceValid(source) || !PixelsOf(Inside(source))) return InvalidParameter("src");
  if (!VYR_SurfaceValid(destination) || !PixelsOf(Inside(destination))) return InvalidParameter("dst");
  if ((source->flags | destination->flags) & VYR_SURFACE_LOCKED)
    return VYR_SetError("Surfaces must not be locked during blit");
  return true;
}

bool VYR_BlitSurfaceUnchecked(VYR_Surface *source, const VYR_Rect *source_rect, VYR_Surface *destination,
                              const VYR_Rect *destination_rect) {
  // The mapping can fail, so map.blit is called only after it has succeeded.
  return VYR_MapSurface(source, destination) &&
         Inside(source)->map.blit(source, source_rect, destination, destination_rect);
}

bool VYR_BlitSurface(VYR_Surface *source, const VYR_Rect *source_rect, VYR_Surface *destination,
                     const VYR_Rect *destination_rect) {
  if (!CheckBlit(source, destination)) return false;
  // Only the corner of destination_rect counts; the size comes from the source area.
  int x = destination_rect ? destination_rect->x : 0, y = destination_rect ? destination_rect->y : 0;
  VYR_Rect whole = {0, 0, source->w, source->h}, from = whole, to;
  if (source_rect) {
    if (!VYR_GetRectIntersection(source_rect, &whole, &from)) return true;
    // What was cut from the left of the source moves the place as far: a source_rect at -5 drawn
    // to 10 starts at 0 and goes to 15. The sum is in 64 bits, so far coordinates saturate and do
    // not overflow.
    x = Fit(int64_t(x) + from.x - source_rect->x);
    y = Fit(int64_t(y) + from.y - source_rect->y);
  }
  VYR_Rect placed = {x, y, from.w, from.h};
  if (!VYR_GetRectIntersection(&placed, &Inside(destination)->clip_rect, &to)) return true;
  // The cut made by the clip rectangle goes back to the source: with x at -3 and a clip starting
  // at 0, the source area starts 3 further right.
  from = {from.x + to.x - x, from.y + to.y - y, to.w, to.h};
  SetNearestFlag(source, false);
  return VYR_BlitSurfaceUnchecked(source, &from, destination, &to);
}

// What a tiled blit repeats, and where.
struct Tiling {
  VYR_Surface *source, *destination;
  VYR_Rect from, to;
  float scale;  // 0: none
  VYR_ScaleMode mode;
};

// Finds the two areas; false when there is nothing to draw, or with an error in *ok.
static bool PrepareTiling(Tiling *t, const VYR_Rect *source_rect, const VYR_Rect *destination_rect, bool *ok) {
  *ok = true;
  // An empty source is a success with nothing to draw. This is asked before CheckBlit, which
  // refuses a surface without pixels.
  if (VYR_SurfaceValid(t->source) && (!t->source->w || !t->source->h) && VYR_SurfaceValid(t->destination)) return false;
  if (!(*ok = CheckBlit(t->source, t->destination))) return false;
  VYR_Rect whole = {0, 0, t->source->w, t->source->h};
  t->from = whole;
  if (source_rect && !VYR_GetRectIntersection(source_rect, &whole, &t->from)) return false;
  t->to = {0, 0, t->destination->w, t->destination->h};
  if (destination_rect) t->to = *destination_rect;
  // The first tile starts at the corner of the cut area, not at that of destination_rect.
  return VYR_GetRectIntersection(&t->to, &Inside(t->destination)->clip_rect, &t->to);
}

static bool DrawTile(const Tiling &t, const VYR_Rect &tile, int width, int height) {
  VYR_Rect from = {t.from.x, t.from.y, tile.w, tile.h};
  if (!t.scale) return VYR_BlitSurfaceUnchecked(t.source, &from, t.destination, &tile);
  // A full tile takes the whole source area, free of rounding. A cut one goes back through the
  // scale: 15 wide at a scale of 2 shows int(7.5) = 7 source pixels. A thin rest could come to 0,
  // hence the least of 1.
  from.w = tile.w == width ? t.from.w : std::clamp(int(float(tile.w) / t.scale), 1, t.from.w);
  from.h = tile.h == height ? t.from.h : std::clamp(int(float(tile.h) / t.scale), 1, t.from.h);
  return VYR_BlitSurfaceUncheckedScaled(t.source, &from, t.destination, &tile, t.mode);
}

// Tiles of width x height, the last column and row cut.
static bool DrawTiles(const Tiling &t, int width, int height) {
  int right = t.to.x + t.to.w, bottom = t.to.y + t.to.h;
  // Width and height must be above 0, or the loops would not end. Stepping by the cut size stops
  // exactly at the edge: 50 with tiles of 20 goes 20, 20, 10.
  for (int y = t.to.y; y < bottom; y += std::min(height, bottom - y))
    for (int x = t.to.x; x < right; x += std::min(width, right - x))
      if (!DrawTile(t, {x, y, std::min(width, right - x), std::min(height, bottom - y)}, width, height)) return false;
  return true;
}

bool VYR_BlitSurfaceTiled(VYR_Surface *source, const VYR_Rect *source_rect, VYR_Surface *destination,
                          const VYR_Rect *destination_rect) {
  Tiling t = {source, destination, {}, {}, 0, VYR_SCALEMODE_NEAREST};
  bool ok;
  if (!PrepareTiling(&t, source_rect, destination_rect, &ok)) return ok;
  SetNearestFlag(source, false);
  return DrawTiles(t, t.from.w, t.from.h);
}

bool VYR_BlitSurfaceTiledWithScale(VYR_Surface *source, const VYR_Rect *source_rect, float scale,
                                   VYR_ScaleMode scale_mode, VYR_Surface *destination,
                                   const VYR_Rect *destination_rect) {
  Tiling t = {source, destination, {}, {}, scale, scale_mode};
  bool ok;
  bool drawable = PrepareTiling(&t, source_rect, destination_rect, &ok);
  // Errors of the surfaces come before that of the scale, and a bad scale is reported even when
  // there is nothing to draw.
  if (!ok) return false;
  // Written this way round, the test refuses NaN as well.
  if (!(scale >= 0)) return InvalidParameter("scale");
  if (!drawable) return true;
  int width = VYR_RoundFloatToLong(float(t.from.w) * scale), height = VYR_RoundFloatToLong(float(t.from.h) * scale);
  // A scale of 0, or one that rounds a side to 0, succeeds without drawing, so it does not reach
  // DrawTile, where 0 means unscaled.
  return width <= 0 || height <= 0 || DrawTiles(t, width, height);
}

// A line cut into three: two borders and what lies between them.
struct Thirds {
  int start[3], size[3];
};
static Thirds CutInThree(int start, int64_t size, int first, int last) {
  // A start of 10 and a size of 100 with borders of 20 and 30 give starts 10, 30, 80 and sizes 20,
  // 50, 30.
  return {{start, Fit(int64_t(start) + first), Fit(start + size - last)}, {first, Fit(size - first - last), last}};
}

bool VYR_BlitSurface9Grid(VYR_Surface *source, const VYR_Rect *source_rect, int left_width, int right_width,
                          int top_height, int bottom_height, float scale, VYR_ScaleMode scale_mode,
                          VYR_Surface *destination, const VYR_Rect *destination_rect) {
  if (!VYR_SurfaceValid(source)) return InvalidParameter("src");
  if (!VYR_SurfaceValid(destination)) return InvalidParameter("dst");
  VYR_Rect from = source_rect ? *source_rect : VYR_Rect{0, 0, source->w, source->h};
  VYR_Rect to = destination_rect ? *destination_rect : VYR_Rect{0, 0, destination->w, destination->h};
  auto scaled = [=](int border) {
    // A scale of 0, below 0, NaN or 1 leaves the borders as wide as in the source.
    return scale > 0 && scale != 1 ? VYR_RoundFloatToLong(float(border) * scale) : border;
  };
  Thirds from_x = CutInThree(from.x, from.w, left_width, right_width);
  Thirds from_y = CutInThree(from.y, from.h, top_height, bottom_height);
  Thirds to_x = CutInThree(to.x, to.w, scaled(left_width), scaled(right_width));
  Thirds to_y = CutInThree(to.y, to.h, scaled(top_height), scaled(bottom_height));

  // The corners first, then the edges, then the centre: column and row of each.
  static constexpr int kParts[9][2] = {{0, 0}, {2, 0}, {2, 2}, {0, 2}, {0, 1}, {2, 1}, {1, 0}, {1, 2}, {1, 1}};
  for (auto [x, y] : kParts) {
    VYR_Rect part = {from_x.start[x], from_y.start[y], from_x.size[x], from_y.size[y]};
    VYR_Rect place = {to_x.start[x], to_y.start[y], to_x.size[x], to_y.size[y]};
    // The first failure ends the blit; parts drawn before it stay.
    if (!VYR_BlitSurfaceScaled(source, &part, destination, &place, scale_mode)) return false;
  }
  return true;
}
