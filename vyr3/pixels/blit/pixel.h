// One pixel at a time, in any format of at most four bytes. For the plain blits; the fast ones work by rows.
#pragma once
#include "pixels/format_p.h"

enum VYR_BlitPixelKind {
  VYR_BLITPIXEL_INDEX8,
  VYR_BLITPIXEL_RGB,
  VYR_BLITPIXEL_RGBA,
  VYR_BLITPIXEL_2101010,
  VYR_BLITPIXEL_WIDE
};
VYR_BlitPixelKind VYR_GetSlowBlitPixelType(uint32_t format);

// Half floats as bits. To the nearest; too large values become infinite.
uint16_t VYR_FloatToHalf(float value);
float VYR_HalfToFloat(uint16_t half);

// Finds the indices of colours that are written to an indexed surface. Runs of one colour are searched once.
class IndexFinder {
 public:
  IndexFinder(ColorMemo *lookup, const VYR_Palette *palette) : lookup_(lookup), palette_(palette) {}

  uint8_t Find(VYR_Color color) {
    uint32_t rgba = uint32_t(color.r) << 24 | color.g << 16 | color.b << 8 | color.a;
    if (!known_ || rgba != rgba_) {
      index_ = lookup_    ? VYR_LookupRGBAColor(lookup_, rgba, palette_)
               : palette_ ? VYR_FindColor(palette_, color.r, color.g, color.b, color.a)
                          : 0;
      rgba_ = rgba;
      known_ = true;
    }
    return index_;
  }

 private:
  ColorMemo *lookup_;
  const VYR_Palette *palette_;
  bool known_ = false;
  uint32_t rgba_ = 0;
  uint8_t index_ = 0;
};

// Pixels of fewer than eight bits as bytes. The first `skip` pixels of the row are left out.
inline void UnpackIndices(uint8_t *indices, const uint8_t *row, int skip, int count, uint32_t format) {
  const int bits = BitsOf(format), last = 8 / bits - 1, mask = (1 << bits) - 1;
  const int flip = OrderOf(format) == 1 ? 0 : last;  // whether the first pixel has the lowest bits or the highest
  for (int i = 0; i < count; ++i) {
    int at = i + skip;
    indices[i] = uint8_t(row[at / (last + 1)] >> ((at & last) ^ flip) * bits & mask);
  }
}

// Nearest-neighbour scaling: where the source pixels are, in 16.16 fixed point.
struct Stepper {
  Stepper(int source_size, int destination_size)
      : step(destination_size ? (int64_t(source_size) << 16) / destination_size : 0), position(step / 2) {}
  int64_t Next() {
    int64_t now = position >> 16;
    position += step;
    return now;
  }
  int64_t step, position;
};
