// Video samples to RGB in 16-bit numbers with six bits of fraction, RGB to video samples in floats.
#include "rgb_rows.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/wide.h"
#include "pixels/vectors.h"

namespace {

struct ToRGB {
  int offset, luma, v_to_r, u_to_g, v_to_g, u_to_b;
};
constexpr ToRGB kToRGB[] = {{0, 64, 90, -22, -46, 113},
                            {16, 75, 102, -25, -52, 129},
                            {0, 64, 101, -12, -30, 119},
                            {16, 75, 115, -14, -34, 135},
                            {0, 64, 94, -11, -37, 121}};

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

// Converts 32 pixels at a time. Numbers have six bits of fraction and no sign: channels are raised so that none falls
// below 0, and none reaches 65536 then. What is less than 0 on the way wraps around, and back.
class PixelConverter {
 public:
  explicit PixelConverter(const ToRGB &f)
      : luma_(uint16_t(f.luma)),
        v_to_r_(uint16_t(f.v_to_r)),
        u_to_g_(uint16_t(f.u_to_g)),
        v_to_g_(uint16_t(f.v_to_g)),
        u_to_b_(uint16_t(f.u_to_b)),
        start_(uint16_t(kRaise * 64 - f.offset * f.luma)) {}

  template <PixelOrder kOrder>
  INLINE void Convert(const uint8_t *y, const uint8_t *u, const uint8_t *v, void *out) const {
    EvenOdd luma = Split(LoadVector<Bytes32>(y));
    luma = {luma.even * luma_ + start_, luma.odd * luma_ + start_};
    Words16 blue = WidenedAll(u) - middle_, red = WidenedAll(v) - middle_;
    Bytes32 r = Channel(luma, red * v_to_r_), g = Channel(luma, blue * u_to_g_ + red * v_to_g_);
    Bytes32 b = Channel(luma, blue * u_to_b_), a = Bytes32{} + 255;
    switch (kOrder) {
      case PixelOrder::kARGB:
        return StorePixels(b, g, r, a, out);
      case PixelOrder::kABGR:
        return StorePixels(r, g, b, a, out);
      case PixelOrder::kRGBA:
        return StorePixels(a, b, g, r, out);
      case PixelOrder::kBGRA:
        return StorePixels(a, r, g, b, out);
    }
  }

 private:
  static constexpr int kRaise = 289;

  INLINE Bytes32 Channel(EvenOdd luma, Words16 chroma) const {
    return (Bytes32)(Joined({ToByte(luma.even + chroma), ToByte(luma.odd + chroma)}) - raised_bytes_);
  }
  INLINE Words16 ToByte(Words16 value) const {  // still raised
    Shorts16 byte = (Shorts16)(value >> 6);
    byte = byte < lowest_ ? Shorts16{} + lowest_ : byte;
    return (Words16)(byte > highest_ ? Shorts16{} + highest_ : byte);
  }

  uint16_t luma_, v_to_r_, u_to_g_, v_to_g_, u_to_b_, start_;
  uint16_t middle_ = Hidden<uint16_t>(128), raised_bytes_ = Hidden<uint16_t>(kRaise * 257);
  int16_t lowest_ = Hidden<int16_t>(kRaise), highest_ = Hidden<int16_t>(kRaise + 255);
};

template <PixelOrder kOrder>
constexpr uint32_t Pack(uint32_t r, uint32_t g, uint32_t b) {
  switch (kOrder) {
    case PixelOrder::kARGB:
      return 0xFF000000 | r << 16 | g << 8 | b;
    case PixelOrder::kABGR:
      return 0xFF000000 | b << 16 | g << 8 | r;
    case PixelOrder::kRGBA:
      return r << 24 | g << 16 | b << 8 | 0xFF;
    case PixelOrder::kBGRA:
      return b << 24 | g << 16 | r << 8 | 0xFF;
  }
}

template <PixelOrder kOrder>
INLINE void ConvertRow(const uint8_t *y, const uint8_t *u, const uint8_t *v, uint32_t *out, int width, const ToRGB &f) {
  int x = 0;
  if constexpr (kHasVectors) {
    const PixelConverter converter(f);
    for (; x <= width - 32; x += 32) converter.Convert<kOrder>(y + x, u + x / 2, v + x / 2, out + x);
  }
  for (; x < width; ++x) {
    int luma = (y[x] - f.offset) * f.luma, blue = u[x / 2] - 128, red = v[x / 2] - 128;
    auto channel = [=](int chroma) { return uint32_t(std::clamp((luma + chroma) >> 6, 0, 255)); };
    out[x] = Pack<kOrder>(channel(red * f.v_to_r), channel(blue * f.u_to_g + red * f.v_to_g), channel(blue * f.u_to_b));
  }
}

int Weighted(const float *factors, int r, int g, int b) {
  return int(factors[0] * float(r) + factors[1] * float(g) + factors[2] * float(b) + 0.5f);
}

}  // namespace

WIDE_VECTORS void YUVRowToRGB(const uint8_t *y, const uint8_t *u, const uint8_t *v, uint32_t *out, int width,
                              PixelOrder order, YUVConversionType type) {
  const ToRGB &factors = kToRGB[type];
  switch (order) {
    case PixelOrder::kARGB:
      return ConvertRow<PixelOrder::kARGB>(y, u, v, out, width, factors);
    case PixelOrder::kABGR:
      return ConvertRow<PixelOrder::kABGR>(y, u, v, out, width, factors);
    case PixelOrder::kRGBA:
      return ConvertRow<PixelOrder::kRGBA>(y, u, v, out, width, factors);
    case PixelOrder::kBGRA:
      return ConvertRow<PixelOrder::kBGRA>(y, u, v, out, width, factors);
  }
}

WIDE_VECTORS void PackRGB565(const uint32_t *__restrict pixels, uint16_t *__restrict out, int width) {
  for (int x = 0; x < width; ++x) {
    uint32_t pixel = pixels[x];
    out[x] = uint16_t((pixel >> 8 & 0xF800) | (pixel >> 5 & 0x07E0) | (pixel >> 3 & 0x001F));
  }
}

void PackRGB24(const uint32_t *pixels, uint8_t *out, int width) {
  for (int x = 0; x < width; ++x, out += 3) {
    out[0] = uint8_t(pixels[x] >> 16);
    out[1] = uint8_t(pixels[x] >> 8);
    out[2] = uint8_t(pixels[x]);
  }
}

WIDE_VECTORS void HalveRGBRows(const uint32_t *__restrict first, const uint32_t *__restrict second,
                               uint32_t *__restrict out, int width) {
  auto mean = [](uint64_t above, uint64_t below) {  // of two pixels each
    constexpr uint64_t kRedBlue = 0x00FF00FF00FF00FF, kGreen = 0x0000FF000000FF00;
    uint64_t red_blue = (above & kRedBlue) + (below & kRedBlue), green = (above & kGreen) + (below & kGreen);
    red_blue += red_blue >> 32, green += green >> 32;
    return uint32_t((red_blue >> 2 & uint32_t(kRedBlue)) | (green >> 2 & uint32_t(kGreen)));
  };
  for (int i = 0; i < width / 2; ++i)
    out[i] = mean(LoadWord<uint64_t>(first + 2 * i), LoadWord<uint64_t>(second + 2 * i));
  constexpr uint64_t kTwice = 0x100000001;
  if (width % 2) out[width / 2] = mean(first[width - 1] * kTwice, second[width - 1] * kTwice);
}

// The channels stay in their places of the pixel: factors that are smaller by as much make up for it exactly. No sum is
// too small for its range.
WIDE_VECTORS void RGBRowToSamples(const uint32_t *__restrict pixels, uint8_t *__restrict out, int count, Sample sample,
                                  YUVConversionType type) {
  const ToYUV &row = kToYUV[type];
  const float *factors = sample == Sample::kY ? row.y : sample == Sample::kU ? row.u : row.v;
  float red = factors[0] / 65536, green = factors[1] / 256, blue = factors[2];
  int most = sample == Sample::kY ? 255 : 127;
  auto offset = uint8_t(sample == Sample::kY ? row.offset : 128);
  for (int i = 0; i < count; ++i) {
    uint32_t pixel = pixels[i];
    float sum =
        red * float(int(pixel & 0xFF0000)) + green * float(int(pixel & 0xFF00)) + blue * float(int(pixel & 0xFF));
    out[i] = uint8_t(uint8_t(std::min(int(sum + 0.5f), most)) + offset);
  }
}

// Limited range begins at 64 of 1023, as at 16 of 255.
void ConvertP010ToRGB(const YUVPlanes &from, uint8_t *to, int pitch, int width, int height, YUVConversionType type) {
  const ToRGB &f = kToRGB[type];
  for (int y = 0; y < height; ++y, to += pitch) {
    const uint8_t *luma = from.y + ptrdiff_t(y) * from.y_stride;
    ptrdiff_t chroma = ptrdiff_t(y / 2) * from.uv_stride;
    for (int x = 0; x < width; ++x) {
      int base = f.luma * ((LoadWord<uint16_t>(luma + 2 * x) >> 6) - 4 * f.offset);
      int u = (LoadWord<uint16_t>(from.u + chroma + x / 2 * 4) >> 6) - 512;
      int v = (LoadWord<uint16_t>(from.v + chroma + x / 2 * 4) >> 6) - 512;
      uint32_t r = uint32_t(std::clamp((base + f.v_to_r * v) >> 6, 0, 1023));
      uint32_t g = uint32_t(std::clamp((base + f.u_to_g * u + f.v_to_g * v) >> 6, 0, 1023));
      uint32_t b = uint32_t(std::clamp((base + f.u_to_b * u) >> 6, 0, 1023));
      StoreWord(to + 4 * x, 0xC0000000 | b << 20 | g << 10 | r);
    }
  }
}

void ConvertRGBToP010(const uint8_t *from, int pitch, const YUVPlanes &to, int width, int height,
                      YUVConversionType type) {
  const ToYUV &f = kToYUV[type];
  auto pixel = [&](int x, int y) {
    return LoadWord<uint32_t>(from + ptrdiff_t(std::min(y, height - 1)) * pitch + 4 * std::min(x, width - 1));
  };
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      uint32_t p = pixel(x, y);
      int luma = Weighted(f.y, int(p & 1023), int(p >> 10 & 1023), int(p >> 20 & 1023)) + 4 * f.offset;
      StoreWord(to.y + ptrdiff_t(y) * to.y_stride + 2 * x, uint16_t(std::clamp(luma, 0, 1023) << 6));
      if (x % 2 || y % 2) continue;
      int sums[3] = {};
      for (uint32_t near : {p, pixel(x + 1, y), pixel(x, y + 1), pixel(x + 1, y + 1)}) {
        for (int i = 0; i < 3; ++i) sums[i] += int(near >> (10 * i) & 1023);
      }
      int r = sums[0] >> 2, g = sums[1] >> 2, b = sums[2] >> 2;
      ptrdiff_t chroma = ptrdiff_t(y / 2) * to.uv_stride + 2 * x;
      StoreWord(to.u + chroma, uint16_t((std::clamp(Weighted(f.u, r, g, b), -512, 511) + 512) << 6));
      StoreWord(to.v + chroma, uint16_t((std::clamp(Weighted(f.v, r, g, b), -512, 511) + 512) << 6));
    }
  }
}
