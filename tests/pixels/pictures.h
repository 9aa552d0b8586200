// What the tests of pictures share: surfaces with known or random pixels, and comparison.
#pragma once
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <cstring>
#include <memory>
#include <random>
#include <string>
#include <vector>

// Builds surfaces for the pixel tests, fills them with zeroes or repeatable noise, and compares
// them byte by byte. A Picture owns its surface and destroys it on leaving scope, so raw pointers
// taken with get() must not outlive it. Noise starts from Empty, which also gives palette formats
// their colours. Row finds the memory that the other helpers read and write, so a surface must
// have its pixels at hand when it gets there.
struct DestroySurface {
  void operator()(VYR_Surface *surface) const { VYR_DestroySurface(surface); }
};
using Picture = std::unique_ptr<VYR_Surface, DestroySurface>;

// All formats that blits write.
inline const VYR_PixelFormat kDrawable[] = {
    VYR_PIXELFORMAT_INDEX8,       VYR_PIXELFORMAT_RGB332,      VYR_PIXELFORMAT_XRGB4444,     VYR_PIXELFORMAT_ARGB1555,
    VYR_PIXELFORMAT_RGB565,       VYR_PIXELFORMAT_RGB24,       VYR_PIXELFORMAT_XRGB8888,     VYR_PIXELFORMAT_ARGB8888,
    VYR_PIXELFORMAT_BGRA8888,     VYR_PIXELFORMAT_ABGR2101010, VYR_PIXELFORMAT_RGB48,        VYR_PIXELFORMAT_ARGB64,
    VYR_PIXELFORMAT_RGBA64_FLOAT, VYR_PIXELFORMAT_BGR96_FLOAT, VYR_PIXELFORMAT_RGBA128_FLOAT};

inline int Bits(uint32_t format) { return format >> 8 & 255; }
inline int Bytes(uint32_t format) { return int(format & 255); }
// The palette types are not one unbroken range, so 12 is tested apart from those below 4.
inline bool Indexed(uint32_t format) {
  uint32_t type = format >> 24 & 15;
  return type < 4 || type == 12;
}

inline uint8_t *Row(const VYR_Surface *surface, int y) {
  return static_cast<uint8_t *>(surface->pixels) + ptrdiff_t(y) * surface->pitch;
}
// Rounds up to whole bytes: 9 pixels of 4 bits are 36 bits, thus 5 bytes.
inline size_t RowBytes(const VYR_Surface *surface) { return size_t(surface->w * Bits(surface->format) + 7) / 8; }

inline Picture Empty(int width, int height, VYR_PixelFormat format) {
  Picture picture(VYR_CreateSurface(width, height, format));
  EXPECT_TRUE(picture) << VYR_GetError();
  if (!Indexed(format)) return picture;
  VYR_Palette *palette = VYR_CreateSurfacePalette(picture.get());
  std::vector<VYR_Color> colors;
  // Red steps by 97, an odd number, so no two of up to 256 entries share a colour. Entry 1 is 97,
  // 66, 224.
  for (int i = 0; i < palette->ncolors; i++)
    colors.push_back({uint8_t(i * 97), uint8_t(i * 59 + 7), uint8_t(255 - i * 31), 255});
  VYR_SetPaletteColors(palette, colors.data(), 0, palette->ncolors);
  return picture;
}

// Random pixels. Floats lie between 0 and 1.
inline Picture Noise(int width, int height, VYR_PixelFormat format, unsigned seed = 1) {
  Picture picture = Empty(width, height, format);
  std::mt19937 random(seed);
  if (Bytes(format) <= 4) {
    for (int y = 0; y < height; y++)
      for (size_t x = 0; x < RowBytes(picture.get()); x++) Row(picture.get(), y)[x] = uint8_t(random());
    return picture;
  }
  // Wider pixels are written channel by channel, as raw random bytes could form NaN in the float
  // formats.
  for (int y = 0; y < height; y++)
    for (int x = 0; x < width; x++)
      VYR_WriteSurfacePixel(picture.get(), x, y, uint8_t(random()), uint8_t(random()), uint8_t(random()),
                            uint8_t(random()));
  return picture;
}

inline Picture Copy(const Picture &picture) {
  Picture copy(VYR_DuplicateSurface(picture.get()));
  EXPECT_TRUE(copy) << VYR_GetError();
  return copy;
}

// The bytes of one pixel, for formats from 8 bits on.
inline std::string PixelBytes(const VYR_Surface *surface, int x, int y) {
  size_t bytes = size_t(Bytes(surface->format));
  return std::string(reinterpret_cast<char *>(Row(surface, y)) + size_t(x) * bytes, bytes);
}

// Both surfaces must have the same format, since the row length comes from the first alone. Rows
// are compared singly because pitches may differ.
inline void ExpectSame(const VYR_Surface *a, const VYR_Surface *b) {
  ASSERT_EQ(a->w, b->w);
  ASSERT_EQ(a->h, b->h);
  for (int y = 0; y < a->h; y++)
    ASSERT_EQ(memcmp(Row(a, y), Row(b, y), RowBytes(a)), 0) << "row " << y << " of " << a->w << "x" << a->h;
}
