// From the samples of a JPEG picture to pixels: chroma gets its full size, then the colours are converted.
#include "jpeg_picture.h"

#include <algorithm>

#include "base/errors.h"
#include "base/wide.h"
#include "pixels/vectors.h"

// A row that was halved both ways, between the row near to it and the one further away. Writes 2 * width samples.
WIDE_VECTORS static void UpsampleRow2x2(const uint8_t *__restrict near, const uint8_t *__restrict far,
                                        uint8_t *__restrict out, int width) {
  // Three parts near and one part far. The sum is 4 times too large, and mixing two of them the
  // same way makes it 16 times, hence the shifts by 2 and by 4.
  auto sum = [=](int i) { return 3 * near[i] + far[i]; };
  // The outermost samples have no neighbour to the side and are mixed only between the two rows.
  out[0] = uint8_t((sum(0) + 2) >> 2);
  for (int i = 1; i < width; ++i) {
    // Between a column of 100 and one of 200 the sums are 400 and 800: (1200 + 800 + 8) >> 4 = 125
    // and (2400 + 400 + 8) >> 4 = 175.
    out[2 * i - 1] = uint8_t((3 * sum(i - 1) + sum(i) + 8) >> 4);
    out[2 * i] = uint8_t((3 * sum(i) + sum(i - 1) + 8) >> 4);
  }
  out[2 * width - 1] = uint8_t((sum(width - 1) + 2) >> 2);
}

// value * kFactor / 256, rounded down: the factor's two bytes apart, so that 16 bits are enough.
template <int kFactor>
INLINE Shorts16 Scaled(Shorts16 value) {
  // -2925 is -12 * 256 + 147. With values from -128 to 127 the product with the low byte stays
  // within 128 * 255 = 32640, and since the high part is whole, the sum is rounded down just like
  // a single shift.
  return value * Hidden<int16_t>(kFactor >> 8) + (value * Hidden<int16_t>(kFactor & 255) >> 8);
}
INLINE Words16 ToChannel(Words16 luma, Shorts16 difference) {
  // The difference is still 16 times too large, 4096 / 256, so 8 rounds it. Lanes are signed here
  // because the sum may fall below 0.
  Shorts16 value = (Shorts16)luma + ((difference + 8) >> 4);
  value = value < 0 ? Shorts16{} : value;
  return (Words16)(value > 255 ? Shorts16{} + 255 : value);
}
struct Pixels16 {
  Words16 r, g, b;
};
// The factors are 1.402, 0.71414, 0.34414 and 1.772 times 4096.
INLINE Pixels16 ConvertPixels(Words16 luma, Words16 cb, Words16 cr) {
  Shorts16 blue = (Shorts16)cb - 128, red = (Shorts16)cr - 128;
  return {ToChannel(luma, Scaled<5743>(red)), ToChannel(luma, Scaled<-2925>(red) + Scaled<-1410>(blue)),
          ToChannel(luma, Scaled<7258>(blue))};
}
INLINE void Convert32(const uint8_t *y, const uint8_t *cb, const uint8_t *cr, uint8_t *out) {
  // Bytes are widened to 16 bits by taking even and odd ones apart, and joined again in the same
  // order after the conversion.
  EvenOdd luma = Split(LoadVector<Bytes32>(y)), blue = Split(LoadVector<Bytes32>(cb));
  EvenOdd red = Split(LoadVector<Bytes32>(cr));
  Pixels16 even = ConvertPixels(luma.even, blue.even, red.even), odd = ConvertPixels(luma.odd, blue.odd, red.odd);
  StorePixels((Bytes32)Joined({even.r, odd.r}), (Bytes32)Joined({even.g, odd.g}), (Bytes32)Joined({even.b, odd.b}),
              Bytes32{} + 255, out);
}
WIDE_VECTORS static void YCbCrRowToRGBA(const uint8_t *y, const uint8_t *cb, const uint8_t *cr, uint8_t *out,
                                        int width) {
  int x = 0;
  if constexpr (kHasVectors) {
    // Vectors run only while 32 whole pixels are left; the loop below takes the rest, or
    // everything without vectors.
    for (; x <= width - 32; x += 32) Convert32(y + x, cb + x, cr + x, out + 4 * x);
  }
  for (; x < width; ++x) {
    int blue = cb[x] - 128, red = cr[x] - 128;
    // The same steps as in ToChannel and Scaled, green's two products shifted apart as well, so
    // that the end of a row doesn't differ from its start. With y 100 and red 100: 574300 >> 8 =
    // 2243, (2243 + 8) >> 4 = 140, which gives 240.
    auto channel = [=](int difference) { return uint8_t(std::clamp(y[x] + ((difference + 8) >> 4), 0, 255)); };
    out[4 * x] = channel(5743 * red >> 8);
    out[4 * x + 1] = channel((-2925 * red >> 8) + (-1410 * blue >> 8));
    out[4 * x + 2] = channel(7258 * blue >> 8);
    out[4 * x + 3] = 255;
  }
}

namespace {

// Gives a component's rows one after the other at the size of the picture.
class RowSource {
 public:
  // Keeps a reference to the component, so the picture must outlive it. With v_ = 2, step_ starts
  // at 1: the first row out is the upper half of row 0, which has nothing above it, so both
  // pointers start there.
  RowSource(const JPEGPicture &picture, int component)
      : component_(picture.components[component]),
        h_(picture.h_max / component_.h),
        v_(picture.v_max / component_.v),
        step_(v_ / 2),
        first_(component_.samples.Get()),
        second_(first_) {}

  // In line, or straight from the component.
  const uint8_t *Next(uint8_t *line) {
    // For v_ = 2 the pairs of near and far are 0 and 0, 0 and 1, 1 and 0, 1 and 2, and so on. For
    // v_ = 1 near is just the next row.
    bool upper = step_ < v_ / 2;
    const uint8_t *near = upper ? first_ : second_, *far = upper ? second_ : first_;
    if (++step_ == v_) {
      step_ = 0;
      first_ = second_;
      // At the last row second_ stays where it is, so the bottom edge is mixed with itself instead
      // of with what lies behind the plane.
      if (++row_ < component_.height) second_ += component_.stride;
    }
    // Without scaling the pointer leads into the component's own samples and line stays untouched,
    // so callers must use the result and not line.
    return h_ == 1 && v_ == 1 ? near : Upsample(near, far, line);
  }

 private:
  const uint8_t *Upsample(const uint8_t *near, const uint8_t *far, uint8_t *line) const {
    // Writes width * h_ samples, for which line must have room.
    int width = component_.width;
    if (h_ == 2 && v_ == 2) {
      UpsampleRow2x2(near, far, line, width);
    } else if (h_ == 2 && v_ == 1) {
      Double(near, line, width);
    } else if (h_ == 1 && v_ == 2) {
      for (int i = 0; i < width; ++i) line[i] = uint8_t((3 * near[i] + far[i] + 2) >> 2);
    } else {
      // Other ratios just repeat the nearer row's samples, without smoothing.
      for (int i = 0; i < width; ++i) memset(line + i * h_, near[i], size_t(h_));
    }
    return line;
  }

  static void Double(const uint8_t *in, uint8_t *out, int width) {
    out[0] = in[0];
    for (int i = 1; i < width; ++i) {
      out[2 * i - 1] = uint8_t((3 * in[i - 1] + in[i] + 2) >> 2);
      out[2 * i] = uint8_t((3 * in[i] + in[i - 1] + 2) >> 2);
    }
    out[2 * width - 1] = in[width - 1];
  }

  const JPEGComponent &component_;
  int h_, v_, step_, row_ = 0;
  const uint8_t *first_, *second_;
};

uint8_t Scale(int a, int b) {
  // a * b / 255, rounded, without a division: 200 * 128 + 128 = 25728, plus 25728 >> 8 = 100 is
  // 25828, and 25828 >> 8 = 100.
  int t = a * b + 128;
  return uint8_t((t + (t >> 8)) >> 8);
}

// Applies black ink to a row: to light, or, where invert is set, to the light that inks leave.
void Blacken(uint8_t *pixels, const uint8_t *black, int width, bool invert) {
  for (int x = 0; x < width; ++x, pixels += 4) {
    for (int i = 0; i < 3; ++i) pixels[i] = Scale(invert ? 255 - pixels[i] : pixels[i], black[x]);
  }
}

}  // namespace

bool JPEGPicture::WriteRGBA(uint8_t *pixels, int pitch) const {
  // Doubling may write more than the picture's width: three samples become six for a picture that
  // is five wide.
  size_t line_size = size_t(width) + 8;
  OwnedMemory<uint8_t> lines(static_cast<uint8_t *>(VYR_AllocateMemory(4 * line_size)));
  if (!lines) return false;
  RowSource sources[] = {
      {*this, 0}, {*this, count > 1 ? 1 : 0}, {*this, count > 2 ? 2 : 0}, {*this, count > 3 ? 3 : 0}};
  // Rows that need no colour conversion: grey, RGB, and four components whose first three are not
  // YCbCr.
  bool plain = count == 1 || IsRGB() || (count == 4 && adobe_transform == 0);
  for (int y = 0; y < height; ++y, pixels += pitch) {
    const uint8_t *rows[4];
    // Each component has a line of its own, as all rows are needed together below.
    for (int i = 0; i < count; ++i) rows[i] = sources[i].Next(lines.Get() + size_t(i) * line_size);
    if (!plain) YCbCrRowToRGBA(rows[0], rows[1], rows[2], pixels, width);
    for (int x = 0; plain && x < width; ++x) {
      for (int i = 0; i < 3; ++i) pixels[4 * x + i] = rows[count == 1 ? 0 : i][x];
      pixels[4 * x + 3] = 255;
    }
    // Runs after the colours are written, since it changes them in place. With any other transform
    // the fourth component is not used.
    if (count == 4 && (adobe_transform == 0 || adobe_transform == 2))
      Blacken(pixels, rows[3], width, adobe_transform == 2);
  }
  return true;
}

bool JPEGPicture::WriteNV12(uint8_t *pixels, int pitch) const {
  if (IsRGB()) return VYR_SetError("Can't convert RGB to NV12");
  OwnedMemory<uint8_t> line(static_cast<uint8_t *>(VYR_AllocateMemory(size_t(width) + 8)));
  if (!line) return false;
  RowSource luma(*this, 0);
  for (int y = 0; y < height; ++y, pixels += pitch) memcpy(pixels, luma.Next(line.Get()), size_t(width));
  // Chroma follows the last luma row directly. Its rows hold pairs of bytes, so an odd pitch is
  // rounded up: 5 becomes 6, enough for the three pairs of a width of 5.
  int pairs = (width + 1) / 2, chroma_pitch = (pitch + 1) / 2 * 2;
  for (int y = 0; y < height; y += 2, pixels += chroma_pitch) {
    // 128 is chroma without colour.
    if (count != 3) memset(pixels, 128, size_t(pairs) * 2);
    for (int i = 1; i < 3 && count == 3; ++i) {
      const JPEGComponent &from = components[i];
      const uint8_t *row = from.samples.Get() + size_t(y * from.v / v_max) * from.stride;
      // Takes the sample at the left pixel of each pair without averaging: with h 1 and h_max 2
      // that is sample x, with full-size chroma every second one. Cb goes to the even bytes, Cr to
      // the odd ones.
      for (int x = 0; x < pairs; ++x) pixels[2 * x + i - 1] = row[2 * x * from.h / h_max];
    }
  }
  return true;
}
