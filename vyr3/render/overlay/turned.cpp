// Walks over the pixels that the turned rectangle covers, and steps through the source in whole numbers with up to 16
// bits of fraction. One thread a surface.
#include "turned.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/bytes.h"
#include "base/numbers.h"
#include "base/wide.h"
#include "pixels/vectors.h"
#include "render/software/pixel_row.h"

namespace {

struct Layout {
  explicit Layout(const SurfaceRecord *surface)
      : details(surface->fmt),
        is8888(TypeOf(surface->format) == kPacked32 && LayoutOf(surface->format) == 6),
        has_alpha(details->Amask) {
    // Without alpha, the byte that is left over stands in its place.
    int alpha = has_alpha ? details->Ashift : 48 - details->Rshift - details->Gshift - details->Bshift;
    rotation = (24 - alpha) & 31;
  }
  bool Fits() const { return is8888 || details->bytes_per_pixel == 2; }
  bool RedFirst() const { return std::rotl(details->Rmask, rotation) == 0xFF0000; }

  const VYR_PixelFormatDetails *details;
  bool is8888, has_alpha;
  int rotation;  // to the left, that brings alpha to the top
};

// Where a pixel of the surface lies in the source: at its first pixel, and from pixel to pixel.
struct Axis {
  double start, by_x, by_y;
  double Largest(int w, int h) const {  // at the corners of w x h pixels, without its sign
    double right = start + by_x * w, bottom = by_y * h;
    return std::max({std::fabs(start), std::fabs(right), std::fabs(start + bottom), std::fabs(right + bottom)});
  }
};

struct Way {
  uint32_t start, by_x, by_y;  // sums may wrap outside the source
};
struct Place {  // on the way along a row
  uint32_t at, step;
  void Next() { at += step; }
};

struct Walk {
  VYR_Rect box;  // on the surface
  int shift;     // bits of fraction
  Way u, v;

  bool Plan(const TurnedCopy &copy, const VYR_Rect &clip);

  // Whether all samples are the middles of texels, as in pictures that are only flipped: nothing is there to smooth.
  bool MeetsTexels() const {
    uint32_t texel = 1u << shift, seen = texel - (texel >> 8);  // the bits that smoothing looks at
    uint32_t off_middle = (u.start - texel / 2) | (v.start - texel / 2);
    return !((off_middle & seen) | ((u.by_x | u.by_y | v.by_x | v.by_y) & (texel - 1)));
  }
};

void FindAngle(double angle, double *cosine, double *sine) {
  double quarters = angle / 90;
  if (quarters == std::floor(quarters)) {
    static constexpr int8_t kCosines[] = {1, 0, -1, 0};
    int turns = (int(std::fmod(quarters, 4)) + 4) % 4;
    *cosine = kCosines[turns];
    *sine = kCosines[(turns + 3) % 4];
    return;
  }
  double radians = angle * (std::numbers::pi / 180);
  *cosine = std::cos(radians);
  *sine = std::sin(radians);
}

// The pixels whose middle lies between the two ends, inside the clip rectangle. False when there are none.
bool Cover(double low, double high, int clip, int clip_size, int *first, int *count) {
  *first = std::max(SaturateToInt<int>(std::ceil(low - 0.5)), clip);
  int last = std::min(FloorToInt<int>(high - 0.5), clip + clip_size - 1);
  if (last < *first) return false;
  *count = last - *first + 1;
  return true;
}

bool Walk::Plan(const TurnedCopy &copy, const VYR_Rect &clip) {
  double cosine, sine, w = copy.w, h = copy.h, cx = copy.center.x, cy = copy.center.y;
  if (!(w > 0) || !(h > 0) || copy.source.w <= 0 || copy.source.h <= 0 || !std::isfinite(copy.angle)) return false;
  FindAngle(copy.angle, &cosine, &sine);
  // It is turned before it is stretched.
  double sine_x = sine * copy.stretch, sine_y = sine / copy.stretch;
  double middle_x = copy.x + copy.center.x, middle_y = copy.y + copy.center.y;
  double xs[4], ys[4];
  for (int i = 0; i < 4; ++i) {
    double x = (i & 1 ? w : 0) - cx, y = (i & 2 ? h : 0) - cy;
    xs[i] = middle_x + x * cosine - y * sine_x;
    ys[i] = middle_y + x * sine_y + y * cosine;
  }
  auto [left, right] = std::minmax_element(xs, xs + 4);
  auto [top, bottom] = std::minmax_element(ys, ys + 4);
  if (!Cover(*left, *right, clip.x, clip.w, &box.x, &box.w) || !Cover(*top, *bottom, clip.y, clip.h, &box.y, &box.h))
    return false;

  double across = copy.source.w / w, down = copy.source.h / h;
  double dx = box.x + 0.5 - middle_x, dy = box.y + 0.5 - middle_y;
  Axis x = {(cx + dx * cosine + dy * sine_x) * across, cosine * across, sine_x * across};
  Axis y = {(cy - dx * sine_y + dy * cosine) * down, -sine_y * down, cosine * down};
  if (copy.flip & VYR_FLIP_HORIZONTAL) x = {copy.source.w - x.start, -x.by_x, -x.by_y};
  if (copy.flip & VYR_FLIP_VERTICAL) y = {copy.source.h - y.start, -y.by_x, -y.by_y};

  double largest =
      std::max({x.Largest(box.w, box.h), y.Largest(box.w, box.h), double(copy.source.w), double(copy.source.h)});
  constexpr double kLimit = 2147483648.0;
  for (shift = 16; !((largest + 2) * (1 << shift) < kLimit);)
    if (--shift < 8) return false;
  auto fixed = [this](double value) { return uint32_t(int64_t(std::floor(value * (1 << shift) + 0.5))); };
  u = {fixed(x.start), fixed(x.by_x), fixed(x.by_y)};
  v = {fixed(y.start), fixed(y.by_x), fixed(y.by_y)};
  return true;
}

// A part of the source, and how to find a sample's neighbours.
struct Source {
  const uint8_t *pixels;
  ptrdiff_t pitch;
  int w, h, shift, bytes;

  const uint8_t *At(int x, int y) const { return pixels + y * pitch + ptrdiff_t(x) * bytes; }
  const uint8_t *Texel(uint32_t u, uint32_t v) const { return At(int(u >> shift), int(v >> shift)); }

  // The two texels along an axis, and how much of 256 the second one counts.
  struct Pair {
    int first, second;
    uint32_t weight;
  };
  Pair Neighbours(uint32_t place, int size) const {
    auto from = int32_t(place) - (1 << (shift - 1));
    int texel = from >> shift;
    auto weight = uint32_t(from >> (shift - 8)) & 255;
    if (texel < 0) return {0, 0, weight};
    return {std::min(texel, size - 1), std::min(texel + 1, size - 1), weight};
  }
};

constexpr uint32_t kRedBlue = 0xFF00FF;

// Two channels at a time.
uint32_t MixWords(uint32_t a, uint32_t b, uint32_t weight) {
  uint32_t rest = 256 - weight;
  return (((a & kRedBlue) * rest + (b & kRedBlue) * weight) >> 8 & kRedBlue) |
         (((a >> 8 & kRedBlue) * rest + (b >> 8 & kRedBlue) * weight) & ~kRedBlue);
}

// The texels around some samples, of which two in a row and two rows count.
struct Samples {
  static constexpr int kMost = kHasVectors ? 64 : 1;

  template <class Read>
  void Take(const Source &source, Place *u, Place *v, int count, Read read) {
    for (int i = 0; i < count; ++i, u->Next(), v->Next()) {
      Source::Pair x = source.Neighbours(u->at, source.w), y = source.Neighbours(v->at, source.h);
      words[0][i] = read(source.At(x.first, y.first)), words[1][i] = read(source.At(x.second, y.first));
      words[2][i] = read(source.At(x.first, y.second)), words[3][i] = read(source.At(x.second, y.second));
      across[i] = x.weight, down[i] = y.weight;
    }
  }
  uint32_t words[4][kMost], across[kMost], down[kMost];
};

// Rounds down twice.
WIDE_VECTORS void MixQuickly(const Samples &from, uint32_t *to, int count) {
  for (int i = 0; i < count; ++i)
    to[i] = MixWords(MixWords(from.words[0][i], from.words[1][i], from.across[i]),
                     MixWords(from.words[2][i], from.words[3][i], from.across[i]), from.down[i]);
}

WIDE_VECTORS void MixExactly(const Samples &from, uint32_t *to, int count) {
  for (int i = 0; i < count; ++i) {
    uint32_t right = from.across[i], left = 256 - right, lower = from.down[i], upper = 256 - lower, mixed = 0;
    for (int shift = 0; shift < 32; shift += 8) {
      auto channel = [&](int texel) { return from.words[texel][i] >> shift & 255; };
      uint32_t above = channel(0) * left + channel(1) * right, below = channel(2) * left + channel(3) * right;
      mixed |= (above * upper + below * lower + 32768) >> 16 << shift;
    }
    to[i] = mixed;
  }
}

// Smoothed samples of a row. read gives the word of a texel.
template <auto kMix, class Read>
void TakeSmooth(const Source &source, Place *u, Place *v, uint32_t *to, int count, Read read) {
  Samples samples;
  for (int some; count > 0; count -= some, to += some) {
    some = std::min(count, Samples::kMost);
    samples.Take(source, u, v, some, read);
    kMix(samples, to, some);
  }
}

constexpr int kChunk = 256;  // pixels that are sampled, then drawn

// Puts words with alpha at the top over pixels that have it there once they are turned to the left.
WIDE_VECTORS void BlendWords(const uint32_t *words, uint8_t *to, int count, int left) {
  for (int i = 0; i < count; ++i, to += 4) {
    uint32_t word = words[i], a = word >> 24;
    if (!kHasVectors && !a) continue;
    uint32_t below = std::rotl(LoadWord<uint32_t>(to), left), mixed = word;
    if (kHasVectors || a != 255)
      mixed = (MixWords(below, word, a) & 0xFFFFFF) | (a + ((below >> 24) * (255 - a) >> 8)) << 24;
    StoreWord(to, std::rotr(a == 255 ? word : a ? mixed : below, left));
  }
}

// Whole pixels, between formats that differ only in the order of their channels.
class RawPainter {
 public:
  RawPainter(const TurnedCopy &copy, const Layout &from, const Layout &to, VYR_Surface *surface, bool smooth)
      : surface_(surface),
        left_(from.rotation),
        right_(to.rotation),
        swaps_(from.RedFirst() != to.RedFirst()),
        opaque_(from.has_alpha ? 0 : 0xFF000000),
        blends_(copy.blend == VYR_BLEND_ALPHA),
        smooth_(smooth),
        alpha_(copy.color.a) {}

  void Draw(const Source &source, Place u, Place v, int x, int y, int count) const {
    uint8_t *to = static_cast<uint8_t *>(surface_->pixels) + ptrdiff_t(y) * surface_->pitch + ptrdiff_t(x) * 4;
    uint32_t words[kChunk];
    for (int some; count > 0; count -= some, to += 4 * some) {
      some = std::min(count, kChunk);
      if (smooth_) {
        TakeSmooth<MixQuickly>(source, &u, &v, words, some, LoadWord<uint32_t>);
      } else {
        for (int i = 0; i < some; ++i, u.Next(), v.Next()) words[i] = LoadWord<uint32_t>(source.Texel(u.at, v.at));
      }
      Arrange(words, some);
      if (blends_) {
        BlendWords(words, to, some, right_);
      } else {
        for (int i = 0; i < some; ++i) StoreWord(to + 4 * i, std::rotr(words[i], right_));
      }
    }
  }

 private:
  // Alpha to the top, and the colours as the surface has them.
  void Arrange(uint32_t *words, int count) const {
    if (left_ || opaque_) {
      for (int i = 0; i < count; ++i) words[i] = std::rotl(words[i], left_) | opaque_;
    }
    if (swaps_) {
      for (int i = 0; i < count; ++i)
        words[i] = (words[i] & 0xFF00FF00) | (words[i] >> 16 & 255) | (words[i] & 255) << 16;
    }
    if (alpha_ != 255) {
      for (int i = 0; i < count; ++i) words[i] = (words[i] & 0xFFFFFF) | (words[i] >> 24) * alpha_ / 255 << 24;
    }
  }

  VYR_Surface *surface_;
  int left_, right_;
  bool swaps_;
  uint32_t opaque_;
  bool blends_, smooth_;
  uint32_t alpha_;
};

// Any format and mode: a row of samples, which is then copied like any picture.
class RowPainter {
 public:
  RowPainter(const TurnedCopy &copy, const Layout &from, const SurfaceRecord *source, VYR_Surface *to, bool smooth)
      : to_(Inside(to)), format_(from.details), smooth_(smooth), packed_(smooth_ && !from.is8888) {
    row_.exact = true;
    ready_ = row_.Begin(packed_ ? VYR_PIXELFORMAT_ARGB8888 : source->format, nullptr, copy.blend);
    row_.colorspace = to_->colorspace;
    VYR_SetSurfaceColorMod(&row_, copy.color.r, copy.color.g, copy.color.b);
    VYR_SetSurfaceAlphaMod(&row_, copy.color.a);
  }

  void Draw(const Source &source, Place u, Place v, int x, int y, int count) {
    if (!ready_) return;
    for (int some; count > 0; x += some, count -= some) {
      some = std::min(count, PixelRow::kLength);
      uint8_t *to = row_.Bytes();
      auto *words = reinterpret_cast<uint32_t *>(to);
      if (packed_) {
        TakeSmooth<MixExactly>(source, &u, &v, words, some, [this](const uint8_t *texel) { return ToARGB(texel); });
      } else if (smooth_) {
        TakeSmooth<MixExactly>(source, &u, &v, words, some, LoadWord<uint32_t>);
      } else if (source.bytes == 4) {
        for (int i = 0; i < some; ++i, u.Next(), v.Next()) words[i] = LoadWord<uint32_t>(source.Texel(u.at, v.at));
      } else {
        for (int i = 0; i < some; ++i, u.Next(), v.Next())
          StoreWord(to + 2 * i, LoadWord<uint16_t>(source.Texel(u.at, v.at)));
      }
      row_.Draw(to_, x, y, some);
    }
  }

 private:
  uint32_t ToARGB(const uint8_t *texel) const {
    VYR_Color color;
    VYR_GetRGBA(LoadWord<uint16_t>(texel), format_, nullptr, &color.r, &color.g, &color.b, &color.a);
    return uint32_t(color.a) << 24 | uint32_t(color.r << 16 | color.g << 8 | color.b);
  }

  SurfaceRecord *to_;
  const VYR_PixelFormatDetails *format_;
  bool smooth_, packed_, ready_;  // packed: the samples become ARGB
  PixelRow row_;
};

// Rows cross the source in one piece.
template <class Painter>
void Draw(const Walk &walk, const Source &source, Painter &&painter) {
  const uint32_t end_u = uint32_t(source.w) << walk.shift, end_v = uint32_t(source.h) << walk.shift;
  Way u = walk.u, v = walk.v;
  for (int y = 0; y < walk.box.h; ++y, u.start += u.by_y, v.start += v.by_y) {
    Place at_u = {u.start, u.by_x}, at_v = {v.start, v.by_x};
    int x = 0;
    for (; x < walk.box.w && (at_u.at >= end_u || at_v.at >= end_v); ++x) at_u.Next(), at_v.Next();
    Place last_u = at_u, last_v = at_v;
    int end = x;
    for (; end < walk.box.w && last_u.at < end_u && last_v.at < end_v; ++end) last_u.Next(), last_v.Next();
    if (end > x) painter.Draw(source, at_u, at_v, walk.box.x + x, walk.box.y + y, end - x);
  }
}
}  // namespace

void OVL_DrawTurned(VYR_Surface *from, VYR_Surface *to, const TurnedCopy &copy) {
  Layout source_layout(Inside(from)), layout(Inside(to));
  Walk walk;
  if (!source_layout.Fits() || !layout.Fits() || !walk.Plan(copy, Inside(to)->clip_rect)) return;
  int bytes = BytesOf(from->format);
  auto *first = static_cast<const uint8_t *>(from->pixels) + ptrdiff_t(copy.source.y) * from->pitch +
                ptrdiff_t(copy.source.x) * bytes;
  Source source = {first, from->pitch, copy.source.w, copy.source.h, walk.shift, bytes};
  bool smooth = copy.scale_mode == VYR_SCALEMODE_LINEAR && !walk.MeetsTexels();
  bool white = (copy.color.r & copy.color.g & copy.color.b) == 255;
  if (source_layout.is8888 && layout.is8888 && white && (copy.blend == VYR_BLEND_NONE || copy.blend == VYR_BLEND_ALPHA))
    return Draw(walk, source, RawPainter(copy, source_layout, layout, to, smooth));
  Draw(walk, source, RowPainter(copy, source_layout, Inside(from), to, smooth));
}
