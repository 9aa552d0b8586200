// Video samples to RGB in 16-bit numbers with six bits of fraction, RGB to video samples in floats.
#include "rgb_rows.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/wide.h"
#include "pixels/vectors.h"

namespace {

// Converts between RGB and video samples, with 8 bits in rows and with 10 bits in whole P010
// pictures. The conversion type picks a line of kToRGB or kToYUV, so both tables must keep the
// order of that enumeration. YUVRowToRGB picks a ConvertRow for the byte order, which works on 16
// pixels a turn in 16-bit numbers; the P010 functions take one pixel at a time in plain integers.
// Towards video, luma is made for each pixel and chroma from the mean of 2 x 2 pixels.
struct ToRGB {
  int offset, luma, v_to_r, u_to_g, v_to_g, u_to_b;
};
// The factors are in 64ths: 64 is 1, and 90 is about 1.406. They are small enough for products
// with 8-bit samples to fit into 16 bits.
constexpr ToRGB kToRGB[] = {{0, 64, 90, -22, -46, 113},
                            {16, 75, 102, -25, -52, 129},
                            {0, 64, 101, -12, -30, 119},
                            {16, 75, 115, -14, -34, 135},
                            {0, 64, 94, -11, -37, 121}};

// The factors are in the order red, green, blue. Those of u and of v add up to about 0, so grey
// gives no chroma; the middle of 128 or 512 is added by the callers, while offset belongs to luma
// alone.
struct ToYUV {
  int offset;
  float y[3], u[3], v[3];
};
constexpr ToYUV kToYUV[] = {
    {0, {0.299f, 0.587f, 0.114f}, {-0.1687f, -0.3313f, 0.5f}, {0.5f, -0.4187f, -0.0813f}},
    {16, {0.2568f, 0.5041f, 0.0979f}, {-0.1482f, -0.291f, 0.4392f}, {0.4392f, -0.3678f, -0.0714f}},
    {0, {0.2126f, 0.7152f, 0.0722f}, {-0.1141f, -0.3839f, 0.498f}, {0.498f, -0.4524f, -0.0457f}},
    {16, {0.1826f, 0.6142f, 0.062f}, {-0.1006f, -0.3386f, 0.4392f}, {0.4392f, -0.3989f, -0.0403f}},
    {0, {0.2627f, 0.678f, 0.0593f}, {-0.1395f, -0.36f, 0.4995f}, {0.4995f, -0.4593f, -0.0402f}}};

// Eight chroma samples for 16 pixels: each is centred on 0 and then repeated for the two pixels
// that share it.
INLINE Shorts16 Doubled(const uint8_t *chroma) {
  Shorts8 samples = Widened(LoadBytes8(chroma)) - 128;
  return __builtin_shufflevector(samples, samples, 0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7);
}
// Only blue can pass the largest 16-bit number; what does is white in any case.
INLINE Shorts16 AddSaturated(Shorts16 a, Shorts16 b) {
  // Lowers a beforehand so that the sum cannot pass 32767. Luma 255 and blue 127 in the fourth
  // line of the table are 17925 + 17145; a is cut to 15622, and 32767 >> 6 is still above 255.
  Shorts16 room = 32767 - (b > 0 ? b : Shorts16{});
  return (a < room ? a : room) + b;
}
INLINE Words16 ToByte(Shorts16 value) {
  // The shift keeps the sign, so that sums below 0 are still seen as such and become 0 rather than
  // a large unsigned number.
  value >>= 6;
  value = value < 0 ? Shorts16{} : value;
  return (Words16)(value > 255 ? Shorts16{} + 255 : value);
}

template <int kRed, int kGreen, int kBlue, int kAlpha>
INLINE void ConvertRow(const uint8_t *y, const uint8_t *u, const uint8_t *v, uint32_t *out, int width, const ToRGB &f) {
  int16_t offset = int16_t(f.offset), luma = int16_t(f.luma), v_to_r = int16_t(f.v_to_r), u_to_g = int16_t(f.u_to_g);
  int16_t v_to_g = int16_t(f.v_to_g), u_to_b = int16_t(f.u_to_b);
  // Works in whole blocks of 16: a width of 20 reads and writes 32 pixels, so the rows need that
  // much room behind their end.
  for (int x = 0; x < width; x += 16) {
    Shorts16 base = (__builtin_convertvector(LoadVector<Bytes16>(y + x), Shorts16) - offset) * luma;
    Shorts16 blue = Doubled(u + x / 2), red = Doubled(v + x / 2);
    Words16 r = ToByte(base + red * v_to_r), g = ToByte(base + blue * u_to_g + red * v_to_g);
    Words16 b = ToByte(AddSaturated(base, blue * u_to_b));
    StorePixels<kRed, kGreen, kBlue, kAlpha>(r, g, b, out + x);
  }
}

int Clamp(int value, int low, int high) { return value < low ? low : value > high ? high : value; }

template <class T>
INLINE int Weighted(const float *factors, T r, T g, T b) {
  // The half makes the cut to an integer round positive sums to the nearest: 81.6 becomes 82.
  return int(factors[0] * float(r) + factors[1] * float(g) + factors[2] * float(b) + 0.5f);
}

}  // namespace

WIDE_VECTORS void YUVRowToRGB(const uint8_t *y, const uint8_t *u, const uint8_t *v, uint32_t *out, int width,
                              PixelOrder order, YUVConversionType type) {
  const ToRGB &factors = kToRGB[type];
  // The numbers are the bit positions of red, green, blue and alpha in a 32-bit pixel. As template
  // arguments they are constants within the loop.
  switch (order) {
    case PixelOrder::kARGB: return ConvertRow<16, 8, 0, 24>(y, u, v, out, width, factors);
    case PixelOrder::kABGR: return ConvertRow<0, 8, 16, 24>(y, u, v, out, width, factors);
    case PixelOrder::kRGBA: return ConvertRow<24, 16, 8, 0>(y, u, v, out, width, factors);
    case PixelOrder::kBGRA: return ConvertRow<8, 16, 24, 0>(y, u, v, out, width, factors);
  }
}

WIDE_VECTORS void PackRGB565(const uint32_t *__restrict pixels, uint16_t *__restrict out, int width) {
  for (int x = 0; x < width; ++x) {
    uint32_t pixel = pixels[x];
    // Keeps the upper 5, 6 and 5 bits of the colours and drops the rest without rounding: 0xFF8040
    // becomes 0xFC08.
    out[x] = uint16_t((pixel >> 8 & 0xF800) | (pixel >> 5 & 0x07E0) | (pixel >> 3 & 0x001F));
  }
}

void PackRGB24(const uint32_t *pixels, uint8_t *out, int width) {
  for (int x = 0; x < width; ++x, out += 3) {
    // Red comes first in memory whatever the byte order of the machine, and the top byte is
    // dropped.
    out[0] = uint8_t(pixels[x] >> 16);
    out[1] = uint8_t(pixels[x] >> 8);
    out[2] = uint8_t(pixels[x]);
  }
}

WIDE_VECTORS void RGBRowToLuma(const uint32_t *__restrict pixels, uint8_t *__restrict y, int width, YUVConversionType type) {
  const ToYUV factors = kToYUV[type];
  for (int x = 0; x < width; ++x) {
    int r = pixels[x] >> 16 & 255, g = pixels[x] >> 8 & 255, b = pixels[x] & 255;
    // White in the second line of the table gives 218.99, rounded to 219, and with the offset 235.
    int luma = Weighted(factors.y, r, g, b) + factors.offset;
    y[x] = uint8_t(luma < 0 ? 0 : luma > 255 ? 255 : luma);
  }
}

WIDE_VECTORS void RGBRowsToChroma(const uint32_t *__restrict first, const uint32_t *__restrict second,
                                  uint8_t *__restrict u, uint8_t *__restrict v, int width, YUVConversionType type) {
  const ToYUV factors = kToYUV[type];
  auto convert = [&](int i, uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
    // Two sums in one word: they keep out of each other's way.
    uint32_t red_blue = (a & 0xFF00FF) + (b & 0xFF00FF) + (c & 0xFF00FF) + (d & 0xFF00FF);
    uint32_t green_sum = (a >> 8 & 255) + (b >> 8 & 255) + (c >> 8 & 255) + (d >> 8 & 255);
    // A sum of four is at most 1020 and takes 10 bits, so blue stays below bit 16, where red
    // begins. Shifting by 18 brings red down and divides it by 4 in one step.
    int r = int(red_blue >> 18), g = int(green_sum >> 2), blue = int((red_blue & 0xFFFF) >> 2);
    int from_blue = Weighted(factors.u, r, g, blue), from_red = Weighted(factors.v, r, g, blue);
    u[i] = uint8_t((from_blue < -128 ? -128 : from_blue > 127 ? 127 : from_blue) + 128);
    v[i] = uint8_t((from_red < -128 ? -128 : from_red > 127 ? 127 : from_red) + 128);
  };
  for (int i = 0; i < width / 2; ++i) convert(i, first[2 * i], first[2 * i + 1], second[2 * i], second[2 * i + 1]);
  // With an odd width the last column counts twice, which keeps the division by 4 right. So u and
  // v get (width + 1) / 2 samples.
  if (width % 2) convert(width / 2, first[width - 1], first[width - 1], second[width - 1], second[width - 1]);
}

// Limited range begins at 64 of 1023, as at 16 of 255.
void ConvertP010ToRGB(const YUVPlanes &from, uint8_t *to, int pitch, int width, int height, YUVConversionType type) {
  const ToRGB &f = kToRGB[type];
  for (int y = 0; y < height; ++y, to += pitch) {
    const uint8_t *luma = from.y + ptrdiff_t(y) * from.y_stride;
    ptrdiff_t chroma = ptrdiff_t(y / 2) * from.uv_stride;
    for (int x = 0; x < width; ++x) {
      // The ten bits lie at the top of a 16-bit word. The offsets are for 8 bits, hence times 4:
      // 16 becomes 64.
      int base = f.luma * ((LoadWord<uint16_t>(luma + 2 * x) >> 6) - 4 * f.offset);
      // Two pixels and two rows share a chroma sample, and samples of one kind lie 4 bytes apart:
      // pixels 6 and 7 read at byte 12. 512 is the middle.
      int u = (LoadWord<uint16_t>(from.u + chroma + x / 2 * 4) >> 6) - 512;
      int v = (LoadWord<uint16_t>(from.v + chroma + x / 2 * 4) >> 6) - 512;
      uint32_t r = uint32_t(Clamp((base + f.v_to_r * v) >> 6, 0, 1023));
      uint32_t g = uint32_t(Clamp((base + f.u_to_g * u + f.v_to_g * v) >> 6, 0, 1023));
      uint32_t b = uint32_t(Clamp((base + f.u_to_b * u) >> 6, 0, 1023));
      // Red goes into the lowest ten bits, then green and blue; the two bits of alpha are set.
      StoreWord(to + 4 * x, 0xC0000000 | b << 20 | g << 10 | r);
    }
  }
}

void ConvertRGBToP010(const uint8_t *from, int pitch, const YUVPlanes &to, int width, int height, YUVConversionType type) {
  const ToYUV &f = kToYUV[type];
  auto pixel = [&](int x, int y) {
    // Places behind the last row or column read the last one, so a 2 x 2 block at an odd edge
    // repeats its pixels instead of leaving the picture.
    return LoadWord<uint32_t>(from + ptrdiff_t(std::min(y, height - 1)) * pitch + 4 * std::min(x, width - 1));
  };
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      uint32_t p = pixel(x, y);
      int luma = Weighted(f.y, int(p & 1023), int(p >> 10 & 1023), int(p >> 20 & 1023)) + 4 * f.offset;
      StoreWord(to.y + ptrdiff_t(y) * to.y_stride + 2 * x, uint16_t(Clamp(luma, 0, 1023) << 6));
      // Chroma is written once per 2 x 2 block, at its upper left pixel.
      if (x % 2 || y % 2) continue;
      int sums[3] = {};
      for (uint32_t near : {p, pixel(x + 1, y), pixel(x, y + 1), pixel(x + 1, y + 1)}) {
        for (int i = 0; i < 3; ++i) sums[i] += int(near >> (10 * i) & 1023);
      }
      int r = sums[0] >> 2, g = sums[1] >> 2, b = sums[2] >> 2;
      // x is even here, so 2 * x is the same as the x / 2 * 4 used for reading.
      ptrdiff_t chroma = ptrdiff_t(y / 2) * to.uv_stride + 2 * x;
      // Clamped before the middle is added, the value ends up between 0 and 1023, which still fits
      // into 16 bits after the shift.
      StoreWord(to.u + chroma, uint16_t((Clamp(Weighted(f.u, r, g, b), -512, 511) + 512) << 6));
      StoreWord(to.v + chroma, uint16_t((Clamp(Weighted(f.v, r, g, b), -512, 511) + 512) << 6));
    }
  }
}
