// Triangles row by row: where a row lies between the three edges is computed, not tried pixel by pixel. Texels and
// shades change by a fixed step along a row, in whole numbers, so that the same triangle is the same everywhere.
#include "triangle.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/bytes.h"
#include "base/numbers.h"
#include "pixels/format_p.h"

static int64_t FloorDivide(int64_t a, int64_t b) { return a / b - (a % b < 0); }  // b > 0

// A number that grows by the same amount from pixel to pixel: quotient and remainder of a division by the area.
struct TriangleDrawer::Line {
  int64_t value, rest, step, step_rest, area;

  void Next() {
    value += step;
    rest += step_rest;
    if (rest >= area) rest -= area, ++value;
  }
  int64_t After(int steps) const { return value + steps * step + (rest + steps * step_rest) / area; }
};

// The three edge functions: how far a point lies inside, in parts of the area. They add up to it.
struct TriangleDrawer::Edges {
  int64_t area;
  int64_t step_x[3], step_y[3], at_origin[3];  // from pixel to pixel; at the middle of the surface's first pixel
  bool owned[3];                               // whether the pixels on an edge belong to this triangle
  VYR_Rect bounds;

  bool Set(const TriangleVertex *v) {
    const VYR_Point &a = v[0].position, &b = v[1].position, &c = v[2].position;
    area = int64_t(b.x - a.x) * (c.y - a.y) - int64_t(b.y - a.y) * (c.x - a.x);
    if (!area) return false;
    int sign = area < 0 ? -1 : 1;
    area *= sign;
    for (int i = 0; i < 3; ++i) {
      const VYR_Point &from = v[(i + 1) % 3].position, &to = v[(i + 2) % 3].position;
      int64_t dx = to.x - from.x, dy = to.y - from.y;
      step_x[i] = -2 * dy * sign;
      step_y[i] = 2 * dx * sign;
      at_origin[i] = (dx * (1 - from.y) - dy * (1 - from.x)) * sign;
      owned[i] = sign > 0 ? (dy == 0 ? dx > 0 : dy < 0) : (dy == 0 ? dx < 0 : dy > 0);
    }
    int left = std::min({a.x, b.x, c.x}) >> 1, top = std::min({a.y, b.y, c.y}) >> 1;
    bounds = {left, top, (std::max({a.x, b.x, c.x}) >> 1) - left + 1, (std::max({a.y, b.y, c.y}) >> 1) - top + 1};
    return true;
  }

  int64_t At(int i, int x, int y) const { return at_origin[i] + x * step_x[i] + y * step_y[i]; }

  // Cuts first and last (behind the last pixel) to the part of a row inside the triangle.
  bool Cut(int y, int *first, int *last) const {
    int64_t from = *first, to = *last;
    for (int i = 0; i < 3; ++i) {
      int64_t inside = At(i, 0, y) - !owned[i], step = step_x[i];
      if (step > 0)
        from = std::max(from, -FloorDivide(inside, step));
      else if (step < 0)
        to = std::min(to, FloorDivide(inside, -step) + 1);
      else if (inside < 0)
        return false;
    }
    if (from >= to) return false;
    *first = int(from);
    *last = int(to);
    return true;
  }
};

// What the corners give values for, at any pixel of the triangle.
struct TriangleDrawer::Slope {
  const Edges *edges = nullptr;
  int64_t values[3];
  bool huge;                               // the products don't fit, and the last bits don't matter
  uint64_t start = 0, by_x = 0, by_y = 0;  // in parts of the area; sums may wrap on the way to one that fits
  int64_t step, step_rest;
  // The same with 32 bits of fraction, counted from the corner of the triangle's bounds. All of it is rounded up; in a
  // small triangle that adds up to less than one part of the area, and so never reaches the next whole number.
  bool small;
  int64_t corner, right, down;

  void Set(const Edges &of, int a, int b, int c) {
    edges = &of;
    values[0] = a, values[1] = b, values[2] = c;
    huge = of.area >> 40 || (abs(a) | abs(b) | abs(c)) >> 20;
    start = by_x = by_y = 0;
    for (int i = 0; i < 3; ++i) {
      start += uint64_t(of.at_origin[i]) * uint64_t(values[i]);
      by_x += uint64_t(of.step_x[i]) * uint64_t(values[i]);
      by_y += uint64_t(of.step_y[i]) * uint64_t(values[i]);
    }
    step = FloorDivide(int64_t(by_x), of.area);
    step_rest = int64_t(by_x) - step * of.area;
    auto gentle = [&](uint64_t by) { return std::abs(int64_t(by)) >> 10 < of.area; };  // else numbers grow too large
    small = !huge && of.area < 1 << 20 && of.bounds.w <= 1024 && of.bounds.h <= 1024 && gentle(by_x) && gentle(by_y);
    if (!small) return;
    corner = Fixed(int64_t(start + uint64_t(of.bounds.x) * by_x + uint64_t(of.bounds.y) * by_y));
    right = Fixed(int64_t(by_x)), down = Fixed(int64_t(by_y));
  }
  int64_t Fixed(int64_t parts) const {
    int64_t whole = FloorDivide(parts, edges->area), rest = parts - whole * edges->area;
    return int64_t(uint64_t(whole) << 32) + ((rest << 32) + edges->area - 1) / edges->area;
  }
  int64_t FixedAt(int x, int y) const { return corner + (x - edges->bounds.x) * right + (y - edges->bounds.y) * down; }

  // Along a row, from a pixel on.
  Line From(int x, int y) const {
    if (huge) return FromHuge(x, y);
    int64_t there = int64_t(start + uint64_t(x) * by_x + uint64_t(y) * by_y), value = FloorDivide(there, edges->area);
    return {value, there - value * edges->area, step, step_rest, edges->area};
  }
  Line FromHuge(int x, int y) const {
    constexpr int64_t kOne = int64_t(1) << 32;
    double there = 0, each = 0;
    for (int i = 0; i < 3; ++i) {
      there += double(edges->At(i, x, y)) / double(edges->area) * double(values[i]);
      each += double(edges->step_x[i]) / double(edges->area) * double(values[i]);
    }
    double value = floor(there), whole = floor(each);
    return {int64_t(value), int64_t((there - value) * kOne), int64_t(whole), int64_t((each - whole) * kOne), kOne};
  }
};

TriangleDrawer::TriangleDrawer(VYR_Surface *target, VYR_BlendMode mode, VYR_Surface *texture,
                               VYR_TextureAddressMode u_mode, VYR_TextureAddressMode v_mode)
    : target_(Inside(target)),
      texture_(texture ? Inside(texture) : nullptr),
      mode_(mode),
      u_mode_(u_mode),
      v_mode_(v_mode) {
  if (!texture_) return;
  texels_.exact = shaded_.exact = true;
  ready_ = texels_.Begin(texture_->format, texture_, mode);
  const VYR_PixelFormatDetails &from = *texture_->fmt, &to = *target_->fmt;
  bool alike = from.Rmask == to.Rmask && from.Gmask == to.Gmask && from.Bmask == to.Bmask && from.bytes_per_pixel == 4;
  copies_ = mode == VYR_BLEND_NONE && to.bytes_per_pixel == 4 && alike && (!to.Amask || to.Amask == from.Amask) &&
            texture_->colorspace == target_->colorspace;
}

bool TriangleDrawer::BeginShading() {
  if (shaded_) return true;
  return (!texture_ || plain_.Begin(texture_->format, texture_, VYR_BLEND_NONE)) &&
         shaded_.Begin(VYR_PIXELFORMAT_ARGB8888, nullptr, mode_);
}

static bool SameColor(VYR_Color a, VYR_Color b) { return a.r == b.r && a.g == b.g && a.b == b.b && a.a == b.a; }

void TriangleDrawer::Draw(const TriangleVertex *v) {
  Edges edges;
  VYR_Rect area;
  if (!ready_ || !edges.Set(v) || !VYR_GetRectIntersection(&edges.bounds, &target_->clip_rect, &area)) return;
  VYR_Color color = v[0].color;
  bool shaded = !SameColor(color, v[1].color) || !SameColor(color, v[2].color);
  Slope slopes[6];  // texel x and y; blue, green, red and alpha
  if (texture_) {
    slopes[0].Set(edges, v[0].texel.x, v[1].texel.x, v[2].texel.x);
    slopes[1].Set(edges, v[0].texel.y, v[1].texel.y, v[2].texel.y);
  }
  if (shaded) {
    if (!BeginShading()) return;
    slopes[2].Set(edges, v[0].color.b, v[1].color.b, v[2].color.b);
    slopes[3].Set(edges, v[0].color.g, v[1].color.g, v[2].color.g);
    slopes[4].Set(edges, v[0].color.r, v[1].color.r, v[2].color.r);
    slopes[5].Set(edges, v[0].color.a, v[1].color.a, v[2].color.a);
  } else if (texture_) {
    VYR_SetSurfaceColorMod(&texels_, color.r, color.g, color.b);
    VYR_SetSurfaceAlphaMod(&texels_, color.a);
  }
  bool copies = copies_ && !shaded && (color.r & color.g & color.b & color.a) == 255;
  Painter painter(target_, mode_, color);
  for (int y = area.y; y < area.y + area.h; ++y) {
    int first = area.x, last = area.x + area.w;
    if (!edges.Cut(y, &first, &last)) continue;
    if (!texture_ && !shaded) {
      painter.Span(first, y, last - first);
    } else if (copies) {
      ReadTexels(slopes, first, y,
                 static_cast<uint8_t *>(target_->pixels) + ptrdiff_t(y) * target_->pitch + ptrdiff_t(first) * 4,
                 last - first);
    } else {
      for (int x = first, count; x < last; x += count) {
        count = std::min(PixelRow::kLength, last - x);
        shaded ? DrawShaded(slopes, x, y, count) : DrawTexels(slopes, x, y, count);
      }
    }
  }
}

void TriangleDrawer::DrawTexels(const Slope *slopes, int x, int y, int count) {
  ReadTexels(slopes, x, y, texels_.Bytes(), count);
  texels_.Draw(target_, x, y, count);
}

// Texels, or white, multiplied by the colour between the three corners.
void TriangleDrawer::DrawShaded(const Slope *slopes, int x, int y, int count) {
  if (texture_) {
    ReadTexels(slopes, x, y, plain_.Bytes(), count);
    plain_.Draw(&shaded_, 0, 0, count);
  } else {
    memset(shaded_.Bytes(), 255, size_t(count) * 4);
  }
  Line channels[] = {slopes[2].From(x, y), slopes[3].From(x, y), slopes[4].From(x, y), slopes[5].From(x, y)};
  auto *pixels = reinterpret_cast<uint32_t *>(shaded_.Bytes());
  for (int i = 0; i < count; ++i) {
    uint32_t shaded = 0;
    for (int j = 0; j < 4; ++j) {
      auto shade = uint32_t(std::clamp<int64_t>(channels[j].value, 0, 255));  // far outside it is inexact
      shaded |= (pixels[i] >> 8 * j & 255) * shade / 255 << 8 * j;
      channels[j].Next();
    }
    pixels[i] = shaded;
  }
  shaded_.Draw(target_, x, y, count);
}

static int Address(int64_t texel, int size, VYR_TextureAddressMode mode) {
  if (mode != VYR_TEXTURE_ADDRESS_WRAP) return int(std::clamp<int64_t>(texel, 0, size - 1));
  int64_t rest = texel % size;
  return int(rest < 0 ? rest + size : rest);
}

// The usual sprite: small, of 32-bit pixels, and nothing beside the texture is asked for.
bool TriangleDrawer::ReadSmall(const Slope *slopes, int x, int y, uint8_t *to, int count) const {
  if (!slopes[0].small || !slopes[1].small || BytesOf(texture_->format) != 4) return false;
  int64_t u = slopes[0].FixedAt(x, y), v = slopes[1].FixedAt(x, y), u_step = slopes[0].right, v_step = slopes[1].right;
  auto inside = [&](int64_t first, int64_t step, int size) {
    int64_t last = first + (count - 1) * step;
    return std::min(first, last) >= 0 && std::max(first, last) >> 32 < size;
  };
  if (!inside(u, u_step, texture_->w) || !inside(v, v_step, texture_->h)) return false;
  const auto *pixels = static_cast<const uint8_t *>(texture_->pixels);
  const ptrdiff_t pitch = texture_->pitch;
  for (int i = 0; i < count; ++i, u += u_step, v += v_step)
    StoreWord(to + 4 * i, LoadWord<uint32_t>(pixels + (v >> 32) * pitch + (u >> 32) * 4));
  return true;
}

void TriangleDrawer::ReadTexels(const Slope *slopes, int x, int y, uint8_t *to, int count) const {
  if (ReadSmall(slopes, x, y, to, count)) return;
  Line u = slopes[0].From(x, y), v = slopes[1].From(x, y);
  const auto *pixels = static_cast<const uint8_t *>(texture_->pixels);
  int bytes = BytesOf(texture_->format), pitch = texture_->pitch;
  auto inside = [&](const Line &line, int size) {
    return std::min(line.value, line.After(count - 1)) >= 0 && std::max(line.value, line.After(count - 1)) < size;
  };
  if (bytes == 4 && inside(u, texture_->w) && inside(v, texture_->h)) {
    for (int i = 0; i < count; ++i, u.Next(), v.Next())
      StoreWord(to + 4 * i, LoadWord<uint32_t>(pixels + v.value * pitch + u.value * 4));
    return;
  }
  for (int i = 0; i < count; ++i, u.Next(), v.Next()) {
    const uint8_t *from = pixels + ptrdiff_t(Address(v.value, texture_->h, v_mode_)) * pitch +
                          Address(u.value, texture_->w, u_mode_) * bytes;
    for (int j = 0; j < bytes; ++j) *to++ = from[j];
  }
}
