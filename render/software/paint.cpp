// Points, lines and rectangles. One thread a surface.
#include "paint.h"

#include <algorithm>
#include <cstdlib>

#include "base/bytes.h"
#include "base/wide.h"
#include "pixels/format_p.h"
#include "pixels/vectors.h"

// Exact for products of two bytes.
static uint32_t DivideBy255(uint32_t product) { return (product + 1 + ((product + 1) >> 8)) >> 8; }

// Prepares both ways of drawing: pixel_ is the colour in the surface's format for Fill, the
// factors serve Mix, and plain_ chooses between them in Span.
Painter::Painter(VYR_Surface *surface, VYR_BlendMode mode, VYR_Color color)
    : surface_(Inside(surface)), format_(*surface_->fmt), plain_(mode == VYR_BLEND_NONE) {
  pixel_ = VYR_MapSurfaceRGBA(surface, color.r, color.g, color.b, color.a);
  SetFactors(mode, color);
}

// Brings the blend modes to one formula for each channel: old * scale / 255 + old * keep / 255 +
// add, at most 255. With VYR_BLEND_ALPHA, red 200 and alpha 128 give add 100 and scale 127, so an
// old 255 becomes 127 + 100 = 227. With VYR_BLEND_MULTIPLY, red 100 and alpha 55 give scale 100
// and keep 200, so an old 51 becomes 20 + 40 = 60.
void Painter::SetFactors(VYR_BlendMode mode, VYR_Color color) {
  uint8_t channels[] = {color.r, color.g, color.b, color.a};
  // The premultiplied modes are left out, as their colours have been scaled by alpha already.
  if (mode == VYR_BLEND_ALPHA || mode == VYR_BLEND_ADD) {
    for (int i = 0; i < 3; ++i) channels[i] = uint8_t(DivideBy255(channels[i] * color.a));
  }
  uint8_t rest = uint8_t(255 - color.a);
  bool over = mode == VYR_BLEND_ALPHA || mode == VYR_BLEND_ALPHA_PREMULTIPLIED;
  for (int i = 0; i < 4; ++i) {
    bool alpha = i == 3 && !over;  // other modes leave the alpha as it is
    scale_[i] = alpha || mode == VYR_BLEND_ADD || mode == VYR_BLEND_ADD_PREMULTIPLIED ? 255 : over ? rest : channels[i];
    keep_[i] = mode == VYR_BLEND_MULTIPLY && !alpha ? rest : 0;
    add_[i] = alpha || mode == VYR_BLEND_MODULATE || mode == VYR_BLEND_MULTIPLY ? 0 : channels[i];
  }
}

// Words of four 8-bit channels, four at a time. The factors lie as the channels do.
WIDE_VECTORS static void MixWords(uint8_t *to, int count, const uint8_t *scale, const uint8_t *keep, const uint8_t *add) {
  auto repeated = [](const uint8_t *factors) {
    uint8_t all[16];
    for (int i = 0; i < 16; ++i) all[i] = factors[i % 4];
    return (Words16)__builtin_convertvector(LoadVector<Bytes16>(all), Shorts16);
  };
  Words16 scales = repeated(scale), keeps = repeated(keep), sums = repeated(add);
  // Only VYR_BLEND_MULTIPLY can have keep factors; other modes save the second product.
  bool twice = (keep[0] | keep[1] | keep[2] | keep[3]) != 0;
  auto mix = [&](Bytes16 old) {
    // Unsigned 16 bits are just enough: the product is at most 255 * 255 + 1 = 65026, and 65280
    // with its upper byte added.
    Words16 channel = (Words16)__builtin_convertvector(old, Shorts16), product = channel * scales + 1;
    Words16 mixed = ((product + (product >> 8)) >> 8) + sums;
    if (twice) {
      product = channel * keeps + 1;
      mixed += (product + (product >> 8)) >> 8;
    }
    // The sum can pass 255, and narrowing alone would wrap it.
    return __builtin_convertvector((Shorts16)(mixed > 255 ? Words16{} + 255 : mixed), Bytes16);
  };
  for (; count >= 4; count -= 4, to += 16) {
    Bytes16 mixed = mix(LoadVector<Bytes16>(to));
    memcpy(to, &mixed, 16);
  }
  // The last 0 to 3 words pass through a zeroed vector, so nothing beyond the span is read or
  // written.
  Bytes16 last = {};
  memcpy(&last, to, size_t(count) * 4);
  last = mix(last);
  memcpy(to, &last, size_t(count) * 4);
}

// Any other format, by its colours.
void Painter::MixOne(uint8_t *to) const {
  uint8_t channels[4];
  int bytes = format_.bytes_per_pixel;
  // Pixels of three bytes lie highest byte first; the writing below and Fill keep to the same
  // order.
  uint32_t pixel = bytes == 1 ? *to : bytes == 2 ? LoadWord<uint16_t>(to) : bytes == 4 ? LoadWord<uint32_t>(to)
                                                                       : uint32_t(to[0]) << 16 | to[1] << 8 | to[2];
  VYR_GetRGBA(pixel, &format_, surface_->palette, &channels[0], &channels[1], &channels[2], &channels[3]);
  for (int i = 0; i < 4; ++i) {
    uint32_t mixed = DivideBy255(channels[i] * scale_[i]) + DivideBy255(channels[i] * keep_[i]) + add_[i];
    channels[i] = uint8_t(std::min(mixed, 255u));
  }
  pixel = VYR_MapRGBA(&format_, surface_->palette, channels[0], channels[1], channels[2], channels[3]);
  if (bytes == 1) *to = uint8_t(pixel);
  else if (bytes == 2) StoreWord(to, uint16_t(pixel));
  else if (bytes == 4) StoreWord(to, pixel);
  else to[0] = uint8_t(pixel >> 16), to[1] = uint8_t(pixel >> 8), to[2] = uint8_t(pixel);
}

void Painter::Mix(uint8_t *to, int count) const {
  // MixWords needs every channel to fill a byte of its own, which ten-bit channels don't.
  if (format_.bytes_per_pixel != 4 || IsTenBit(format_.format)) {
    for (; count; --count, to += format_.bytes_per_pixel) MixOne(to);
    return;
  }
  uint8_t scale[4] = {}, keep[4] = {}, add[4] = {};
  int shifts[] = {format_.Rshift, format_.Gshift, format_.Bshift, format_.Ashift};
  for (int i = 0; i < (format_.Amask ? 4 : 3); ++i) {  // a byte without a channel becomes 0
    // A shift of 16 is byte 2 in memory on a little-endian machine and byte 1 on a big-endian one.
    int at = std::endian::native == std::endian::little ? shifts[i] / 8 : 3 - shifts[i] / 8;
    scale[at] = scale_[i], keep[at] = keep_[i], add[at] = add_[i];
  }
  MixWords(to, count, scale, keep, add);
}

void Painter::Fill(uint8_t *to, int count) const {
  switch (format_.bytes_per_pixel) {
    case 1: memset(to, int(pixel_), size_t(count)); return;
    case 2: std::fill_n(reinterpret_cast<uint16_t *>(to), count, uint16_t(pixel_)); return;
    case 4: std::fill_n(reinterpret_cast<uint32_t *>(to), count, pixel_); return;
    default:
      for (; count; --count, to += 3) to[0] = uint8_t(pixel_ >> 16), to[1] = uint8_t(pixel_ >> 8), to[2] = uint8_t(pixel_);
  }
}

// Doesn't clip: callers cut the span to the clip rectangle first, and x is its leftmost pixel.
void Painter::Span(int x, int y, int count) const { plain_ ? Fill(At(x, y), count) : Mix(At(x, y), count); }

// The right and lower edges lie outside: a clip with x = 10 and w = 5 holds 10 to 14.
static bool Holds(const VYR_Rect &clip, int x, int y) {
  return x >= clip.x && y >= clip.y && x - clip.x < clip.w && y - clip.y < clip.h;
}

void Painter::Points(const VYR_Point *points, int count) const {
  for (int i = 0; i < count; ++i) {
    if (Holds(surface_->clip_rect, points[i].x, points[i].y)) Point(points[i].x, points[i].y);
  }
}

void Painter::Rects(const VYR_Rect *rects, int count) const {
  for (int i = 0; i < count; ++i) {
    VYR_Rect rect;
    if (!VYR_GetRectIntersection(&rects[i], &surface_->clip_rect, &rect)) continue;
    for (int y = 0; y < rect.h; ++y) Span(rect.x, rect.y + y, rect.w);
  }
}

// Between two points inside the surface. Horizontal lines are spans, the rest steps from pixel to pixel.
void Painter::Line(VYR_Point from, VYR_Point to, bool draw_end) const {
  // Without draw_end the last pixel is left to the next line; drawn by both, it would be blended
  // twice.
  int dx = abs(to.x - from.x), dy = abs(to.y - from.y), step_x = to.x < from.x ? -1 : 1, step_y = to.y < from.y ? -1 : 1;
  int longer = std::max(dx, dy), shorter = std::min(dx, dy), count = longer + draw_end;
  if (!dy) {
    // A line to the left is filled from its left end: from 10 to 6 without the end, count is 4 and
    // the span covers 7 to 10.
    if (count) Span(step_x > 0 ? from.x : from.x - count + 1, from.y, count);
    return;
  }
  // Bresenham's method: the longer axis moves at every step, the shorter one when error is 0 or
  // more. From (0, 0) to (5, 2) error starts at -1, and the line passes (1, 0), (2, 1), (3, 1) and
  // (4, 2).
  int error = 2 * shorter - longer;
  for (int x = from.x, y = from.y; count; --count) {
    Point(x, y);
    bool both = error >= 0;
    error += both ? 2 * (shorter - longer) : 2 * shorter;
    if (both || dx >= dy) x += step_x;
    if (both || dx < dy) y += step_y;
  }
}

void Painter::Lines(const VYR_Point *points, int count) const {
  if (count < 2) return;
  bool moved = false;
  for (int i = 1; i < count; ++i) {
    VYR_Point from = points[i - 1], to = points[i];
    // Stays false when all points are the same. Then no line draws anything, and the last point
    // has to be drawn below.
    moved = moved || from.x != to.x || from.y != to.y;
    if (!VYR_GetRectAndLineIntersection(&surface_->clip_rect, &from.x, &from.y, &to.x, &to.y)) continue;
    // An end cut off by the clip is no joint with the next line, so it is drawn here. An uncut end
    // is drawn as the next line's beginning or by the check after the loop.
    Line(from, to, to.x != points[i].x || to.y != points[i].y);
  }
  // The end of a closed line was drawn as its beginning.
  const VYR_Point &first = points[0], &last = points[count - 1];
  if (!moved || first.x != last.x || first.y != last.y) Points(&last, 1);
}
