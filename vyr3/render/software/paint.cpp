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

// Sorts the modes into two ways. A plain colour is mapped once into pixel_, and the factors are
// not read. Any other mode is brought to the one form of scale, keep and add, so that the mixing
// code knows no modes.
Painter::Painter(VYR_Surface *surface, VYR_BlendMode mode, VYR_Color color)
    : surface_(Inside(surface)), format_(*surface_->fmt) {
  bool over = mode == VYR_BLEND_ALPHA || mode == VYR_BLEND_ALPHA_PREMULTIPLIED;
  // With alpha 255 both over modes leave nothing of what was there, so they take the faster way of
  // storing.
  plain_ = mode == VYR_BLEND_NONE || (over && color.a == 255);
  if (plain_) {
    pixel_ = VYR_MapSurfaceRGBA(surface, color.r, color.g, color.b, color.a);
    // words_ stays false here, and Area counts on that: it asks for words_ before it fills.
    return;
  }
  uint8_t channels[] = {color.r, color.g, color.b, color.a}, rest = uint8_t(255 - color.a);
  // The premultiplied modes bring their colours multiplied already, and the rest use the colour as
  // a factor. Red 200 with alpha 128 becomes 25600 / 255 = 100; over 50 that gives 50 * 127 / 255
  // + 100 = 124.
  if (mode == VYR_BLEND_ALPHA || mode == VYR_BLEND_ADD) {
    for (int i = 0; i < 3; ++i) channels[i] = uint8_t(DivideBy255(channels[i] * color.a));
  }
  // Ten-bit channels don't fill a byte each, so they go through MixOne although their pixels have
  // four bytes.
  words_ = format_.bytes_per_pixel == 4 && !IsTenBit(format_.format);
  int shifts[] = {format_.Rshift, format_.Gshift, format_.Bshift, format_.Ashift};
  bool adds = mode == VYR_BLEND_ADD || mode == VYR_BLEND_ADD_PREMULTIPLIED;
  for (int i = 0; i < (words_ && !format_.Amask ? 3 : 4); ++i) {
    // A channel with shift 16 is byte 2 of the word on little endian, and byte 1 on big endian.
    int at = !words_ ? i : std::endian::native == std::endian::little ? shifts[i] / 8 : 3 - shifts[i] / 8;
    bool untouched = i == 3 && !over;  // other modes leave the alpha as it is
    scale_[at] = untouched || adds ? 255 : over ? rest : channels[i];
    keep_[at] = mode == VYR_BLEND_MULTIPLY && !untouched ? rest : 0;
    add_[at] = untouched || mode == VYR_BLEND_MODULATE || mode == VYR_BLEND_MULTIPLY ? 0 : channels[i];
  }
}

// Words of four 8-bit channels. The factors lie as the channels do.
template <bool kKeeps>
INLINE void MixRows(uint8_t *to, int pitch, int w, int h, const uint8_t *scale, const uint8_t *keep,
                    const uint8_t *add) {
  constexpr int kStep = 32;  // bytes at a time, for which the compiler finds vectors
  // kStep is a multiple of 4 and a row begins with a pixel's first byte, so the factor at i % 4
  // fits byte i in each step.
  uint16_t scales[kStep], keeps[kStep], sums[kStep];
  for (int i = 0; i < kStep; ++i) scales[i] = scale[i % 4], keeps[i] = keep[i % 4], sums[i] = add[i % 4];
  auto mix = [&](uint8_t * bytes, int count) __attribute__((always_inline)) {
    for (int i = 0; i < count; ++i) {
      // DivideBy255 in 16 bits, which are enough: 255 * 255 + 1 = 65026, and 65026 + 254 = 65280.
      uint16_t product = uint16_t(bytes[i] * scales[i] + 1);
      uint16_t mixed = uint16_t((uint16_t(product + (product >> 8)) >> 8) + sums[i]);
      if (kKeeps) {
        product = uint16_t(bytes[i] * keeps[i] + 1);
        mixed = uint16_t(mixed + (uint16_t(product + (product >> 8)) >> 8));
      }
      bytes[i] = uint8_t(mixed < 255 ? mixed : 255);
    }
  };
  for (; h; --h, to += pitch) {
    int x = 0, end = 4 * w;
    for (; x + kStep <= end; x += kStep) mix(to + x, kStep);
    if (x == end) continue;
    // The rest of a row is mixed in a buffer of full length, so that nothing behind the row is
    // touched. For w = 10, 32 of 40 bytes make one step and 8 go through here. The zeros matter,
    // as with vectors all 32 bytes are mixed.
    uint8_t last[kStep] = {};
    memcpy(last, to + x, size_t(end - x));
    mix(last, kHasVectors ? kStep : end - x);
    memcpy(to + x, last, size_t(end - x));
  }
}
WIDE_VECTORS static void MixWords(uint8_t *to, int pitch, int w, int h, const uint8_t *scale, const uint8_t *keep,
                                  const uint8_t *add) {
  // The four bytes are read as one number. It is 0 except for MULTIPLY with alpha below 255, and a
  // 0 lets the loop do without its second product.
  if (LoadWord<uint32_t>(keep)) return MixRows<true>(to, pitch, w, h, scale, keep, add);
  MixRows<false>(to, pitch, w, h, scale, keep, add);
}

// The same sums as in MixRows, for one pixel. The channels must come in the order of the factors:
// as in memory when Area passes a word, red to alpha when MixOne passes colours.
void Painter::MixChannels(uint8_t *channels) const {
  for (int i = 0; i < 4; ++i) {
    uint32_t mixed = DivideBy255(channels[i] * scale_[i]) + DivideBy255(channels[i] * keep_[i]) + add_[i];
    channels[i] = uint8_t(std::min(mixed, 255u));
  }
}

// Any other format, by its colours.
void Painter::MixOne(uint8_t *to) const {
  uint8_t channels[4];
  int bytes = format_.bytes_per_pixel;
  VYR_GetRGBA(LoadPixel(to, bytes), &format_, surface_->palette, &channels[0], &channels[1], &channels[2],
              &channels[3]);
  MixChannels(channels);
  StorePixel(to, bytes, VYR_MapRGBA(&format_, surface_->palette, channels[0], channels[1], channels[2], channels[3]));
}

// Large areas of 16-bit pixels: what a channel becomes depends on what it was alone, so it is looked up.
void Painter::MixByTables(uint8_t *to, int w, int h) const {
  const uint32_t masks[] = {format_.Rmask, format_.Gmask, format_.Bmask, format_.Amask};
  const int shifts[] = {format_.Rshift, format_.Gshift, format_.Bshift, format_.Ashift};
  // 64 entries are enough for six bits, the widest channel of 16-bit formats, such as green in
  // 565.
  uint16_t tables[4][64] = {};
  for (int i = 0; i < 4; ++i) {
    // A missing channel has mask 0, so its table gets a single entry, which is 0.
    for (uint32_t value = 0; value <= masks[i] >> shifts[i]; ++value) {
      // The other channels are 0 here. Whatever MixOne makes of them is cut off by the mask below.
      auto pixel = uint16_t(value << shifts[i]);
      MixOne(reinterpret_cast<uint8_t *>(&pixel));
      tables[i][value] = uint16_t(pixel & masks[i]);
    }
  }
  for (; h; --h, to += surface_->pitch) {
    for (int x = 0; x < w; ++x) {
      uint32_t pixel = LoadWord<uint16_t>(to + 2 * x);
      auto mixed = [&](int i) { return tables[i][(pixel & masks[i]) >> shifts[i]]; };
      StoreWord(to + 2 * x, uint16_t(mixed(0) | mixed(1) | mixed(2) | mixed(3)));
    }
  }
}

// The pixels may be the application's, and lie anywhere.
void Painter::Fill(uint8_t *to, int count) const {
  const uint32_t pixel = pixel_;  // a copy, which the loops can't change
  switch (format_.bytes_per_pixel) {
    case 1:
      memset(to, int(pixel), size_t(count));
      return;
    case 2:
      for (int i = 0; i < count; ++i) StoreWord(to + 2 * i, uint16_t(pixel));
      return;
    case 4:
      for (int i = 0; i < count; ++i) StoreWord(to + 4 * i, pixel);
      return;
    default:
      for (; count; --count, to += 3) StorePixel(to, 3, pixel);
  }
}

// Nothing is checked here, so callers must have cut the rectangle. The loops count h down to 0, so
// it can't be negative; a width or height of 0 draws nothing.
void Painter::Area(int x, int y, int w, int h) const {
  int bytes = format_.bytes_per_pixel, pitch = surface_->pitch;
  uint8_t *to = static_cast<uint8_t *>(surface_->pixels) + ptrdiff_t(y) * pitch + ptrdiff_t(x) * bytes;
  if (w == 1 && h == 1 && (plain_ || words_))  // most pixels of lines
    return plain_ ? StorePixel(to, bytes, pixel_) : MixChannels(to);
  if (words_) return MixWords(to, pitch, w, h, scale_, keep_, add_);
  // The tables cost 129 calls of MixOne for 565 (32 + 64 + 32, and 1 for the missing alpha), which
  // pays only when many more pixels follow.
  if (!plain_ && bytes == 2 && int64_t(w) * h >= 1024) return MixByTables(to, w, h);
  for (; h; --h, to += pitch) {
    if (plain_) Fill(to, w);
    for (int i = 0; !plain_ && i < w; ++i) MixOne(to + i * bytes);
  }
}

// Differences are compared, so clip.x + clip.w is never formed. With clip.x 10 and clip.w 5, 14 is
// held and 15 is not.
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
    if (VYR_GetRectIntersection(&rects[i], &surface_->clip_rect, &rect)) Area(rect.x, rect.y, rect.w, rect.h);
  }
}

// Between two points inside the surface. Horizontal lines are spans, the rest steps from pixel to pixel.
void Painter::Line(VYR_Point from, VYR_Point to, bool draw_end) const {
  int dx = abs(to.x - from.x), dy = abs(to.y - from.y), step_x = to.x < from.x ? -1 : 1,
      step_y = to.y < from.y ? -1 : 1;
  // It takes longer steps from end to end, so that many pixels leave out the last one, and
  // draw_end adds it.
  int longer = std::max(dx, dy), shorter = std::min(dx, dy), count = longer + draw_end;
  if (!dy) {
    // Spans run to the right. From 10 to 6 without the end, count is 4 and the span starts at 7,
    // so that 6 stays free.
    if (count) Span(step_x > 0 ? from.x : from.x - count + 1, from.y, count);
    return;
  }
  // The sign of error tells whether the next step also goes along the shorter side. For dx 5 and
  // dy 2 it runs -1, 3, -3, 1, -5, -1, while y runs 0, 0, 1, 1, 2, 2.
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
    // Asked before the clipping, which changes from and to. If nothing moved, all points are the
    // same and Line drew none, so the last one is drawn below although the line looks closed.
    moved = moved || from.x != to.x || from.y != to.y;
    if (!VYR_GetRectAndLineIntersection(&surface_->clip_rect, &from.x, &from.y, &to.x, &to.y)) continue;
    // An end that is still the given point is left to the next part, which begins there. One that
    // clipping has moved is drawn now, as the next part doesn't begin there.
    Line(from, to, to.x != points[i].x || to.y != points[i].y);
  }
  // The end of a closed line was drawn as its beginning.
  const VYR_Point &first = points[0], &last = points[count - 1];
  if (!moved || first.x != last.x || first.y != last.y) Points(&last, 1);
}
