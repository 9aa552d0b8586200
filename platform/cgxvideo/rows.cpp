// See rows.h.
#include "platform/cgxvideo/rows.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/wide.h"

// Turns rows of 16-bit RGB or YCbCr pixels into 32-bit ones with full alpha. Both YCbCr readers
// share ReadPairs and differ just in the steps between samples.
inline namespace morphos {

WIDE_VECTORS void ReadRGB16(const uint8_t *from, uint32_t *to, int count) {
  for (int i = 0; i < count; ++i) {
    uint32_t pixel = ReadU16LE(from + 2 * i), r = pixel >> 11, g = pixel >> 5 & 63, b = pixel & 31;
    // The top bits are repeated below, so the brightest value fills its byte: 31 gives 248 | 7 =
    // 255.
    to[i] = 0xFF000000 | (r << 3 | r >> 2) << 16 | (g << 2 | g >> 4) << 8 | (b << 3 | b >> 2);
  }
}

// The steps lead to the next Y, and to the next Cb and Cr.
template <int kStep, int kChromaStep>
inline __attribute__((always_inline)) void ReadPairs(const uint8_t *y, const uint8_t *cb, const uint8_t *cr,
                                                     uint32_t *to, int count) {
  auto channel = [](int value) { return uint32_t(std::clamp(value >> 8, 0, 255)); };
  auto read = [=](int i, int pair) __attribute__((always_inline)) {
    // Fixed point with 8 fraction bits; 128 rounds. Without colour, Y 16 gives 0 and Y 235 gives
    // 65390 >> 8 = 255.
    int light = 298 * (y[i * kStep] - 16) + 128, blue = cb[pair * kChromaStep] - 128,
        red = cr[pair * kChromaStep] - 128;
    to[i] = 0xFF000000 | channel(light + 409 * red) << 16 | channel(light - 100 * blue - 208 * red) << 8 |
            channel(light + 516 * blue);
  };
  for (int pair = 0; pair < count / 2; ++pair) read(2 * pair, pair), read(2 * pair + 1, pair);
  // An odd last pixel borrows the previous pair's colour, as its own Cr may lie beyond the row: of
  // 5 pixels, the last takes pair 1.
  if (count & 1) read(count - 1, std::max(count / 2 - 1, 0));
}

WIDE_VECTORS void ReadYCbCr16(const uint8_t *from, uint32_t *to, int count) {
  ReadPairs<2, 4>(from, from + 1, from + 3, to, count);
}
WIDE_VECTORS void ReadYCbCr420(const uint8_t *y, const uint8_t *cb, const uint8_t *cr, uint32_t *to, int count) {
  ReadPairs<1, 1>(y, cb, cr, to, count);
}

}  // namespace morphos
