// See rgb16_rows.h. Layers may lie in slow memory, so pixels are stored in pairs.
#include "rgb16_rows.h"

#include "base/bytes.h"
#include "base/wide.h"
#include "pixels/vectors.h"

// Where a format of 8 bits a channel has its red, green and blue.
template <int kRed, int kGreen, int kBlue>
struct From8888 {
  using Pixel = uint32_t;
  // The masks keep the top 5, 6 and 5 bits, and alpha is dropped. With shifts of 16, 8 and 0,
  // 0xFF8040 gives 0xF800 | 0x0400 | 0x0008 = 0xFC08.
  static INLINE uint32_t Convert(uint32_t pixel) {
    return (pixel >> kRed & 0xF8) << 8 | (pixel >> kGreen & 0xFC) << 3 | (pixel >> kBlue & 0xFF) >> 3;
  }
};
struct From565 {
  using Pixel = uint16_t;
  static INLINE uint32_t Convert(uint32_t pixel) { return pixel; }
};
struct From1555 {
  using Pixel = uint16_t;
  static INLINE uint32_t Convert(uint32_t pixel) {
    // Green's top bit is repeated at the bottom so that full green stays full: 0x03E0 gives 0x07C0
    // | 0x0020 = 0x07E0.
    return (pixel & 0x7FE0) << 1 | (pixel >> 4 & 0x20) | (pixel & 0x1F);  // the sixth bit of green is its first
  }
};

template <class Format>
INLINE void ConvertRow(const void *source, void *destination, int count) {
  using Pixel = typename Format::Pixel;
  auto *from = static_cast<const uint8_t *>(source);
  auto *to = static_cast<uint8_t *>(destination);
  auto converted = [=](int i) __attribute__((always_inline)) {
    return Format::Convert(LoadWord<Pixel>(from + size_t(i) * sizeof(Pixel)));
  };
  int i = 0;
  if (!kHasVectors) {
    // The first pixel of a pair takes the low half, which lies first in memory. Convert must
    // return no more than 16 bits, or it would spill into the neighbour. With a count of 5, pixels
    // 0 to 3 go in pairs and the loop below stores the last.
    for (; i + 2 <= count; i += 2) WriteU32LE(to + size_t(i) * 2, converted(i) | converted(i + 1) << 16);
  }
  for (; i < count; ++i) WriteU16LE(to + size_t(i) * 2, uint16_t(converted(i)));
}

// The format is chosen once a row, so that the loops over pixels don't have to branch on it.
WIDE_VECTORS void OVL_ConvertRowToRGB16(VYR_PixelFormat format, const void *from, void *to, int count) {
  switch (format) {
    case VYR_PIXELFORMAT_RGB565:
      return ConvertRow<From565>(from, to, count);
    case VYR_PIXELFORMAT_XRGB1555:
      return ConvertRow<From1555>(from, to, count);
    case VYR_PIXELFORMAT_XRGB8888:
    case VYR_PIXELFORMAT_ARGB8888:
      return ConvertRow<From8888<16, 8, 0>>(from, to, count);
    case VYR_PIXELFORMAT_RGBX8888:
    case VYR_PIXELFORMAT_RGBA8888:
      return ConvertRow<From8888<24, 16, 8>>(from, to, count);
    case VYR_PIXELFORMAT_XBGR8888:
    case VYR_PIXELFORMAT_ABGR8888:
      return ConvertRow<From8888<0, 8, 16>>(from, to, count);
    case VYR_PIXELFORMAT_BGRX8888:
    case VYR_PIXELFORMAT_BGRA8888:
      return ConvertRow<From8888<8, 16, 24>>(from, to, count);
    default:
      return;
  }
}
