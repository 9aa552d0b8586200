// Walks over the pixels that the turned rectangle covers, and steps through the source in whole numbers with up to 16
// bits of fraction. One thread a surface.
#include "turned.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "base/bytes.h"
#include "base/numbers.h"
#include "pixels/surface_p.h"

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

struct Walk {
  VYR_Rect box;  // on the surface
  int shift;     // bits of fraction
  Way u, v;

  bool Plan(const TurnedCopy &copy, const VYR_Rect &clip);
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
  int last = std::min(SaturateToInt<int>(std::floor(high - 0.5)), clip + clip_size - 1);
  *count = last - *first + 1;
  return last >= *first;
}

bool Walk::Plan(const TurnedCopy &copy, const VYR_Rect &clip) {
  double cosine, sine, w = copy.w, h = copy.h, cx = copy.center.x, cy = copy.center.y;
  if (!(w > 0) || !(h > 0) || copy.source.w <= 0 || copy.source.h <= 0 || !std::isfinite(copy.angle)) return false;
  FindAngle(copy.angle, &cosine, &sine);
  double middle_x = copy.x + copy.center.x, middle_y = copy.y + copy.center.y;
  double xs[4], ys[4];
  for (int i = 0; i < 4; ++i) {
    double x = (i & 1 ? w : 0) - cx, y = (i & 2 ? h : 0) - cy;
    xs[i] = middle_x + x * cosine - y * sine;
    ys[i] = middle_y + x * sine + y * cosine;
  }
  auto [left, right] = std::minmax_element(xs, xs + 4);
  auto [top, bottom] = std::minmax_element(ys, ys + 4);
  if (!Cover(*left, *right, clip.x, clip.w, &box.x, &box.w) || !Cover(*top, *bottom, clip.y, clip.h, &box.y, &box.h))
    return false;

  double across = copy.source.w / w, down = copy.source.h / h;
  double dx = box.x + 0.5 - middle_x, dy = box.y + 0.5 - middle_y;
  Axis x = {(cx + dx * cosine + dy * sine) * across, cosine * across, sine * across};
  Axis y = {(cy - dx * sine + dy * cosine) * down, -sine * down, cosine * down};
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

// Whole pixels, between formats that differ only in the order of their channels.
struct RawPainter {
  RawPainter(const TurnedCopy &copy, const Layout &from, const Layout &to)
      : left(from.rotation),
        right(to.rotation),
        swaps(from.RedFirst() != to.RedFirst()),
        opaque(from.has_alpha ? 0 : 0xFF000000),
        blends(copy.blend == VYR_BLEND_ALPHA),
        smooth(copy.scale_mode == VYR_SCALEMODE_LINEAR),
        alpha(copy.color.a) {}

  uint32_t Sample(const Source &source, uint32_t u, uint32_t v) const {
    auto texel = [&](int x, int y) { return LoadWord<uint32_t>(source.At(x, y)); };
    if (!smooth) return texel(int(u >> source.shift), int(v >> source.shift));
    Source::Pair x = source.Neighbours(u, source.w), y = source.Neighbours(v, source.h);
    return MixWords(MixWords(texel(x.first, y.first), texel(x.second, y.first), x.weight),
                    MixWords(texel(x.first, y.second), texel(x.second, y.second), x.weight), y.weight);
  }

  void Draw(const Source &source, uint32_t u, uint32_t v, uint8_t *to) const {
    uint32_t pixel = std::rotl(Sample(source, u, v), left) | opaque;
    if (swaps) pixel = (pixel & 0xFF00FF00) | (pixel >> 16 & 255) | (pixel & 255) << 16;
    uint32_t a = pixel >> 24;
    if (alpha != 255) a = a * alpha / 255;
    pixel = (pixel & 0xFFFFFF) | a << 24;
    if (blends && a != 255) {
      if (!a) return;
      uint32_t below = std::rotl(LoadWord<uint32_t>(to), right);
      pixel = (MixWords(below, pixel, a) & 0xFFFFFF) | (a + ((below >> 24) * (255 - a) >> 8)) << 24;
    }
    StoreWord(to, std::rotr(pixel, right));
  }

  int left, right;
  bool swaps;
  uint32_t opaque;
  bool blends, smooth;
  uint32_t alpha;
};

// Any format and mode, by its colours.
struct ColorPainter {
  ColorPainter(const TurnedCopy &copy, const Layout &from, const Layout &to)
      : copy(copy), from(from.details), to(to.details), bytes(to.details->bytes_per_pixel) {}

  static VYR_Color Read(const VYR_PixelFormatDetails *format, const uint8_t *pixel) {
    VYR_Color color;
    VYR_GetRGBA(LoadPixel(pixel, format->bytes_per_pixel), format, nullptr, &color.r, &color.g, &color.b, &color.a);
    return color;
  }

  VYR_Color Sample(const Source &source, uint32_t u, uint32_t v) const {
    if (copy.scale_mode != VYR_SCALEMODE_LINEAR)
      return Read(from, source.At(int(u >> source.shift), int(v >> source.shift)));
    Source::Pair x = source.Neighbours(u, source.w), y = source.Neighbours(v, source.h);
    VYR_Color a = Read(from, source.At(x.first, y.first)), b = Read(from, source.At(x.second, y.first)),
              c = Read(from, source.At(x.first, y.second)), d = Read(from, source.At(x.second, y.second));
    auto mixed = [&](uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
      uint32_t above = a * (256 - x.weight) + b * x.weight, below = c * (256 - x.weight) + d * x.weight;
      return uint8_t((above * (256 - y.weight) + below * y.weight + 32768) >> 16);
    };
    return {mixed(a.r, b.r, c.r, d.r), mixed(a.g, b.g, c.g, d.g), mixed(a.b, b.b, c.b, d.b), mixed(a.a, b.a, c.a, d.a)};
  }

  uint32_t Blended(uint32_t c, uint32_t a, uint32_t below) const {
    uint32_t rest = 255 - a;
    switch (copy.blend) {
      case VYR_BLEND_ALPHA:
        return a == 255 ? c : c * a / 255 + below * rest / 255;
      case VYR_BLEND_ADD:
        return std::min((a == 255 ? c : c * a / 255) + below, 255u);
      case VYR_BLEND_MODULATE:
        return c * below / 255;
      case VYR_BLEND_MULTIPLY:
        return std::min((c + rest) * below / 255, 255u);
      case VYR_BLEND_ALPHA_PREMULTIPLIED:
        return std::min(c + below * rest / 255, 255u);
      case VYR_BLEND_ADD_PREMULTIPLIED:
        return std::min(c + below, 255u);
      default:
        return c;
    }
  }

  void Draw(const Source &source, uint32_t u, uint32_t v, uint8_t *pixel) const {
    VYR_Color color = Sample(source, u, v);
    uint32_t r = color.r * copy.color.r / 255u, g = color.g * copy.color.g / 255u, b = color.b * copy.color.b / 255u,
             a = color.a * copy.color.a / 255u;
    if (!a && (copy.blend == VYR_BLEND_ALPHA || copy.blend == VYR_BLEND_ADD)) return;
    if (copy.blend != VYR_BLEND_NONE) {
      VYR_Color below = Read(to, pixel);
      r = Blended(r, a, below.r), g = Blended(g, a, below.g), b = Blended(b, a, below.b);
      bool over = copy.blend == VYR_BLEND_ALPHA || copy.blend == VYR_BLEND_ALPHA_PREMULTIPLIED;
      a = over ? a + below.a * (255 - a) / 255 : below.a;
    }
    StorePixel(pixel, bytes, VYR_MapRGBA(to, nullptr, uint8_t(r), uint8_t(g), uint8_t(b), uint8_t(a)));
  }

  const TurnedCopy &copy;
  const VYR_PixelFormatDetails *from, *to;
  int bytes;
};

// Rows cross the source in one piece.
template <class Painter>
void Draw(const Walk &walk, const Source &source, VYR_Surface *surface, const Painter &painter) {
  const uint32_t end_u = uint32_t(source.w) << walk.shift, end_v = uint32_t(source.h) << walk.shift;
  int bytes = BytesOf(surface->format);
  uint8_t *row =
      static_cast<uint8_t *>(surface->pixels) + ptrdiff_t(walk.box.y) * surface->pitch + ptrdiff_t(walk.box.x) * bytes;
  Way u = walk.u, v = walk.v;
  for (int y = 0; y < walk.box.h; ++y, row += surface->pitch, u.start += u.by_y, v.start += v.by_y) {
    uint32_t at_u = u.start, at_v = v.start;
    int x = 0;
    for (; x < walk.box.w && (at_u >= end_u || at_v >= end_v); ++x) at_u += u.by_x, at_v += v.by_x;
    for (; x < walk.box.w && at_u < end_u && at_v < end_v; ++x, at_u += u.by_x, at_v += v.by_x)
      painter.Draw(source, at_u, at_v, row + ptrdiff_t(x) * bytes);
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
  bool white = (copy.color.r & copy.color.g & copy.color.b) == 255;
  if (source_layout.is8888 && layout.is8888 && white && (copy.blend == VYR_BLEND_NONE || copy.blend == VYR_BLEND_ALPHA))
    return Draw(walk, source, to, RawPainter(copy, source_layout, layout));
  Draw(walk, source, to, ColorPainter(copy, source_layout, layout));
}
