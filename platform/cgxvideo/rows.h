// Rows of a video layer as the monitor shows them. Any thread.
#pragma once
#include <algorithm>
#include <cstdint>

inline namespace morphos {

inline void ReadRGB16(const uint8_t *from, uint32_t *to, int count) {
  for (int i = 0; i < count; ++i) {
    uint32_t pixel = uint32_t(from[2 * i] | from[2 * i + 1] << 8);
    uint32_t r = pixel >> 11, g = pixel >> 5 & 63, b = pixel & 31;
    to[i] = 0xFF000000 | (r << 3 | r >> 2) << 16 | (g << 2 | g >> 4) << 8 | (b << 3 | b >> 2);
  }
}

// Two pixels share their Cb and Cr. The steps lead to the next Y and to the next Cb and Cr.
inline void ReadYCbCr(const uint8_t *y, const uint8_t *cb, const uint8_t *cr, int y_step, int chroma_step, uint32_t *to,
                      int count) {
  auto channel = [](int value) { return uint32_t(std::clamp(value >> 8, 0, 255)); };
  int last = std::max(count / 2 - 1, 0);
  for (int i = 0; i < count; ++i) {
    int pair = std::min(i / 2, last) * chroma_step;
    int light = 298 * (y[i * y_step] - 16) + 128, blue = cb[pair] - 128, red = cr[pair] - 128;
    to[i] = 0xFF000000 | channel(light + 409 * red) << 16 | channel(light - 100 * blue - 208 * red) << 8 |
            channel(light + 516 * blue);
  }
}

}  // namespace morphos
