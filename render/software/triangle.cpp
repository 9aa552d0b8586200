// Triangles row by row: where a row lies between the three edges is computed, not tried pixel by pixel. Texels and shades
// change by a fixed step along a row, in whole numbers, so that the same triangle is the same everywhere.
#include "triangle.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/bytes.h"
#include "base/numbers.h"
#include "pixels/format_p.h"

// Draws triangles mostly in whole numbers. Draw sets up Edges for a triangle and cuts each clipped
// row to a span, which Painter fills when there is neither texture nor shading. Other spans go in
// pieces of up to kRow pixels through texel_row_ and, when shaded, pixel_row_, and Row surfaces
// over these buffers blit them to the target. Edges turns vertex attributes into Lines, which step
// along a piece. The helpers share both buffers and vertices_, so a piece must be read, shaded and
// blitted before the next one begins.
static int64_t FloorDivide(int64_t a, int64_t b) { return a / b - (a % b < 0); }  // b > 0

// A number that grows by the same amount from pixel to pixel: quotient and remainder of a division by the area.
struct TriangleDrawer::Line {
  int64_t value, rest, step, step_rest, area;

  void Next() {
    value += step;
    rest += step_rest;
    if (rest >= area) rest -= area, ++value;
  }
  // Rounds toward zero instead of down: -0.5 is held as value -1 with half the area as rest, and
  // gives 0.
  int64_t Truncated() const { return value + (value < 0 && rest != 0); }
  // The value that so many calls of Next would lead to, so that ReadTexels can look at the end of
  // a piece first.
  int64_t After(int steps) const { return value + steps * step + (rest + steps * step_rest) / area; }
};

// The three edge functions: how far a point lies inside, in parts of the area. They add up to it.
struct TriangleDrawer::Edges {
  int64_t area;
  // Edge i lies opposite vertex i, so its function divided by the area is the weight of that
  // vertex.
  int64_t step_x[3], step_y[3], at_origin[3];  // from pixel to pixel; at the middle of the surface's first pixel
  bool owned[3];                               // whether the pixels on an edge belong to this triangle
  VYR_Rect bounds;

  bool Set(const TriangleVertex *v) {
    const VYR_Point &a = v[0].position, &b = v[1].position, &c = v[2].position;
    area = int64_t(b.x - a.x) * (c.y - a.y) - int64_t(b.y - a.y) * (c.x - a.x);
    if (!area) return false;
    // The area is negative when the corners run anticlockwise on the screen. The sign turns all
    // three functions round, so that inside is positive for both directions.
    int sign = area < 0 ? -1 : 1;
    area *= sign;
    for (int i = 0; i < 3; ++i) {
      const VYR_Point &from = v[(i + 1) % 3].position, &to = v[(i + 2) % 3].position;
      int64_t dx = to.x - from.x, dy = to.y - from.y;
      step_x[i] = -2 * dy * sign;
      step_y[i] = 2 * dx * sign;
      at_origin[i] = (dx * (1 - from.y) - dy * (1 - from.x)) * sign;
      // Top and left edges belong to the triangle. A neighbour runs along a shared edge the other
      // way, so just one of the two owns the pixels whose middles lie on it.
      owned[i] = sign > 0 ? (dy == 0 ? dx > 0 : dy < 0) : (dy == 0 ? dx < 0 : dy > 0);
    }
    // Half pixels to pixels, rounded down for negative ones too. The box may be a pixel too large
    // at the right and bottom; Cut is exact.
    int left = std::min({a.x, b.x, c.x}) >> 1, top = std::min({a.y, b.y, c.y}) >> 1;
    bounds = {left, top, (std::max({a.x, b.x, c.x}) >> 1) - left + 1, (std::max({a.y, b.y, c.y}) >> 1) - top + 1};
    return true;
  }

  int64_t At(int i, int x, int y) const { return at_origin[i] + x * step_x[i] + y * step_y[i]; }

  // Cuts first and last (behind the last pixel) to the part of a row inside the triangle.
  bool Cut(int y, int *first, int *last) const {
    int64_t from = *first, to = *last;
    for (int i = 0; i < 3; ++i) {
      // Taking 1 from an edge that isn't owned turns "above 0" into "at least 0". With corners (0,
      // 0), (4, 0), (0, 4), the slanted edge has 8 at pixel 0 and step -8: 7 / 8 + 1 ends the row
      // behind pixel 0, while an owned edge would keep pixel 1, whose middle lies on it.
      int64_t inside = At(i, 0, y) - !owned[i], step = step_x[i];
      if (step > 0) from = std::max(from, -FloorDivide(inside, step));
      else if (step < 0) to = std::min(to, FloorDivide(inside, -step) + 1);
      else if (inside < 0) return false;
    }
    // An empty row leaves first and last as they were. Otherwise both results lie between the old
    // ones, so they fit an int.
    if (from >= to) return false;
    *first = int(from);
    *last = int(to);
    return true;
  }

  // The value of a vertex attribute along a row.
  Line Along(int x, int y, int a, int b, int c) const {
    int64_t values[] = {a, b, c}, start = 0, step = 0;
    // Inside the triangle a weight is at most the area, so below these limits each product stays
    // under 2^60.
    if (area >> 40 || (abs(a) | abs(b) | abs(c)) >> 20) return AlongHuge(x, y, values);
    for (int i = 0; i < 3; ++i) {
      start += At(i, x, y) * values[i];
      step += step_x[i] * values[i];
    }
    // Rounding down keeps both remainders from 0 to area - 1, so Next carries at most one whole
    // even when the value falls. Start 40 and step -8 with area 16 give 2 rest 8 and -1 rest 8;
    // the next pixel has 1 rest 16, which becomes 2 rest 0, as 32 / 16 should.
    int64_t value = FloorDivide(start, area), each = FloorDivide(step, area);
    return {value, start - value * area, each, step - each * area, area};
  }
  // Far outside the surface the products don't fit, and the last bits don't matter.
  Line AlongHuge(int x, int y, const int64_t *values) const {
    // Fractions in parts of 2^32 take the place of remainders, so Next and After work unchanged.
    constexpr int64_t kOne = int64_t(1) << 32;
    double start = 0, step = 0;
    for (int i = 0; i < 3; ++i) {
      start += double(At(i, x, y)) / double(area) * double(values[i]);
      step += double(step_x[i]) / double(area) * double(values[i]);
    }
    double value = floor(start), each = floor(step);
    return {int64_t(value), int64_t((start - value) * kOne), int64_t(each), int64_t((step - each) * kOne), kOne};
  }
};

bool TriangleDrawer::Row::Begin(VYR_PixelFormat format, void *pixels, VYR_BlendMode mode, const SurfaceRecord *like) {
  // begun_ is set before the blend mode, so the destructor also frees a surface whose mode
  // couldn't be set.
  begun_ = VYR_InitializeSurface(this, kRow, 1, format, like->colorspace, 0, pixels, kRow * BytesOf(format), true);
  return begun_ && VYR_SetSurfaceBlendMode(this, mode);
}

TriangleDrawer::TriangleDrawer(VYR_Surface *target, VYR_BlendMode mode, VYR_Surface *texture, VYR_TextureAddressMode u_mode,
                               VYR_TextureAddressMode v_mode)
    : target_(Inside(target)), texture_(texture ? Inside(texture) : nullptr), mode_(mode), u_mode_(u_mode), v_mode_(v_mode) {
  if (!texture) {
    ready_ = true;
    return;
  }
  // The texture's own mode replaces the one passed in, and pixels_ later takes it over too.
  VYR_GetSurfaceBlendMode(texture, &mode_);
  ready_ = texels_.Begin(texture->format, texel_row_, mode_, target_) &&
           (!texture_->palette || VYR_SetSurfacePalette(&texels_, texture_->palette));
  has_key_ = ready_ && VYR_SurfaceHasColorKey(texture) && VYR_GetSurfaceColorKey(texture, &key_) &&
             VYR_SetSurfaceColorKey(&texels_, true, key_);
  key_mask_ = ~texture_->fmt->Amask;
}

TriangleDrawer::~TriangleDrawer() = default;

bool TriangleDrawer::BeginShading() {
  if (pixels_) return true;
  // plain_ lies over the same texels as texels_ but copies without blending: the blending must
  // wait until the colours are multiplied in, and happen once, from pixels_ to the target.
  if (texture_ && !plain_ && !(plain_.Begin(texture_->format, texel_row_, VYR_BLEND_NONE, target_) &&
                               (!texture_->palette || VYR_SetSurfacePalette(&plain_, texture_->palette)))) {
    return false;
  }
  return pixels_.Begin(VYR_PIXELFORMAT_ARGB8888, pixel_row_, mode_, target_);
}

static bool SameColor(VYR_Color a, VYR_Color b) { return a.r == b.r && a.g == b.g && a.b == b.b && a.a == b.a; }

void TriangleDrawer::Draw(const TriangleVertex *vertices) {
  Edges edges;
  VYR_Rect area;
  if (!ready_ || !edges.Set(vertices) || !VYR_GetRectIntersection(&edges.bounds, &target_->clip_rect, &area)) return;
  vertices_ = vertices;
  VYR_Color color = vertices[0].color;
  bool shaded = !SameColor(color, vertices[1].color) || !SameColor(color, vertices[2].color);
  if (shaded && !BeginShading()) return;
  // With one colour at all corners the blit itself can multiply it in, and no ARGB row is needed.
  if (texture_ && !shaded) {
    VYR_SetSurfaceColorMod(&texels_, color.r, color.g, color.b);
    VYR_SetSurfaceAlphaMod(&texels_, color.a);
  }
  Painter painter(target_, mode_, color);
  for (int y = area.y; y < area.y + area.h; ++y) {
    int first = area.x, last = area.x + area.w;
    if (!edges.Cut(y, &first, &last)) continue;
    if (!texture_ && !shaded) {
      painter.Span(first, y, last - first);
      continue;
    }
    // The buffers hold kRow pixels: a span of 1100 goes as 512, 512 and 76. Each piece computes
    // its Lines anew from its own x.
    for (int x = first; x < last; x += kRow) {
      int count = std::min(kRow, last - x);
      shaded ? DrawShaded(edges, x, y, count) : DrawSpan(edges, x, y, count);
    }
  }
}

void TriangleDrawer::DrawSpan(const Edges &edges, int x, int y, int count) {
  const TriangleVertex *v = vertices_;
  ReadTexels(edges.Along(x, y, v[0].texel.x, v[1].texel.x, v[2].texel.x),
             edges.Along(x, y, v[0].texel.y, v[1].texel.y, v[2].texel.y), texel_row_, count);
  VYR_Rect from = {0, 0, count, 1}, to = {x, y, count, 1};
  VYR_BlitSurfaceUnchecked(&texels_, &from, target_, &to);
}

void TriangleDrawer::DrawShaded(const Edges &edges, int x, int y, int count) {
  const TriangleVertex *v = vertices_;
  VYR_Rect from = {0, 0, count, 1}, to = {x, y, count, 1};
  if (texture_) {
    ReadTexels(edges.Along(x, y, v[0].texel.x, v[1].texel.x, v[2].texel.x),
               edges.Along(x, y, v[0].texel.y, v[1].texel.y, v[2].texel.y), texel_row_, count);
    VYR_BlitSurfaceUnchecked(&plain_, &from, &pixels_, &from);
  } else {
    // White and opaque, so that Shade leaves the corner colours themselves.
    std::fill_n(pixel_row_, count, ~0u);
  }
  Shade(edges, x, y, count);
  if (!has_key_) {
    VYR_BlitSurfaceUnchecked(&pixels_, &from, target_, &to);
    return;
  }
  // pixels_ has no colour key, and shading has changed its colours, so the key is looked for in
  // texel_row_, which still has the texture's own values. With keys at 2 and 3 of 6 texels, 0 to 1
  // and 4 to 5 are blitted.
  for (int i = 0; i < count;) {  // the runs between texels of the colour key
    int start = i;
    while (i < count && !IsKey(i)) ++i;
    from = {start, 0, i - start, 1}, to = {x + start, y, i - start, 1};
    if (i > start) VYR_BlitSurfaceUnchecked(&pixels_, &from, target_, &to);
    while (i < count && IsKey(i)) ++i;
  }
}

bool TriangleDrawer::IsKey(int i) const {
  int bytes = BytesOf(texture_->format);
  const uint8_t *at = texel_row_ + i * bytes;
  uint32_t texel = bytes == 1 ? *at : bytes == 2 ? LoadWord<uint16_t>(at) : bytes == 4 ? LoadWord<uint32_t>(at)
                                                                                  : uint32_t(at[0]) << 16 | at[1] << 8 | at[2];
  // Alpha is masked out: a texel that differs from the key in nothing else still counts as key.
  return !((texel ^ key_) & key_mask_);
}

// Multiplies the row's pixels by the colour between the three corners.
void TriangleDrawer::Shade(const Edges &edges, int x, int y, int count) {
  const TriangleVertex *v = vertices_;
  // Blue, green, red, alpha: the order of the shifts by 8 * j in an ARGB pixel.
  Line channels[] = {edges.Along(x, y, v[0].color.b, v[1].color.b, v[2].color.b),
                     edges.Along(x, y, v[0].color.g, v[1].color.g, v[2].color.g),
                     edges.Along(x, y, v[0].color.r, v[1].color.r, v[2].color.r),
                     edges.Along(x, y, v[0].color.a, v[1].color.a, v[2].color.a)};
  for (int i = 0; i < count; ++i) {
    uint32_t shaded = 0;
    for (int j = 0; j < 4; ++j) {
      shaded |= (pixel_row_[i] >> 8 * j & 255) * uint32_t(channels[j].value) / 255 << 8 * j;
      channels[j].Next();
    }
    pixel_row_[i] = shaded;
  }
}

static int Address(int64_t texel, int size, VYR_TextureAddressMode mode) {
  if (mode != VYR_TEXTURE_ADDRESS_WRAP) return int(std::clamp<int64_t>(texel, 0, size - 1));
  // The remainder has the sign of texel: -1 of 8 gives -1, and adding 8 makes it the last texel,
  // 7.
  int64_t rest = texel % size;
  return int(rest < 0 ? rest + size : rest);
}

template <int kBytes>
static void CopyTexel(const uint8_t *from, uint8_t *to) { memcpy(to, from, kBytes); }

void TriangleDrawer::ReadTexels(Line u, Line v, uint8_t *to, int count) const {
  const auto *pixels = static_cast<const uint8_t *>(texture_->pixels);
  int bytes = BytesOf(texture_->format), pitch = texture_->pitch;
  auto inside = [&](const Line &line, int size) {
    // A Line changes in one direction, so when both ends lie in the texture, everything between
    // does.
    return std::min(line.value, line.After(count - 1)) >= 0 && std::max(line.value, line.After(count - 1)) < size;
  };
  if (bytes == 4 && inside(u, texture_->w) && inside(v, texture_->h)) {
    // No value is negative here, so neither Truncated nor Address would change it.
    for (int i = 0; i < count; ++i, u.Next(), v.Next()) CopyTexel<4>(pixels + v.value * pitch + u.value * 4, to + 4 * i);
    return;
  }
  for (int i = 0; i < count; ++i, u.Next(), v.Next()) {
    const uint8_t *from = pixels + ptrdiff_t(Address(v.Truncated(), texture_->h, v_mode_)) * pitch +
                          Address(u.Truncated(), texture_->w, u_mode_) * bytes;
    for (int j = 0; j < bytes; ++j) *to++ = from[j];
  }
}
