// The overlay driver's own loops, against plain ones.
#include <gtest/gtest.h>
#include <vyr3/cpu.h>
#include <vyr3/surface.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>
#include <vector>

#include "base/bytes.h"
#include "render/overlay/rgb16_rows.h"
#include "render/overlay/turned.h"

// Compares the overlay driver's row converters and its turned copies with simple arithmetic done
// pixel by pixel. Rows are converted at many lengths and alignments, between guard bytes that must
// survive. Turned copies are checked in two ways: quarter turns must reproduce exact colours,
// while arbitrary angles are only asked which pixels they cover. The random numbers have fixed
// seeds, so failures can be repeated.
TEST(OverlayRows, BecomeRGB16) {
  struct Case {
    VYR_PixelFormat format;
    // The shifts of the channels in a 32-bit word. The 16-bit formats don't use them.
    int bytes, red, green, blue;
  } cases[] = {{VYR_PIXELFORMAT_ARGB8888, 4, 16, 8, 0},  {VYR_PIXELFORMAT_XRGB8888, 4, 16, 8, 0},
               {VYR_PIXELFORMAT_RGBA8888, 4, 24, 16, 8}, {VYR_PIXELFORMAT_RGBX8888, 4, 24, 16, 8},
               {VYR_PIXELFORMAT_ABGR8888, 4, 0, 8, 16},  {VYR_PIXELFORMAT_XBGR8888, 4, 0, 8, 16},
               {VYR_PIXELFORMAT_BGRA8888, 4, 8, 16, 24}, {VYR_PIXELFORMAT_BGRX8888, 4, 8, 16, 24},
               {VYR_PIXELFORMAT_RGB565, 2, 0, 0, 0},     {VYR_PIXELFORMAT_XRGB1555, 2, 0, 0, 0}};
  std::mt19937 random(1);
  for (const Case &test : cases) {
    // Lengths from 0 to 66 cover the empty row, rows too short for a vector, and whole vectors
    // with any remainder.
    for (int count = 0; count < 67; ++count) {
      for (int offset = 0; offset < 16; offset += 2) {
        // The source begins one byte in, so its pixels are never aligned. The extra byte also
        // keeps the vector from being empty when the count is 0.
        std::vector<uint8_t> from(size_t(count * test.bytes) + 1);
        for (uint8_t &byte : from) byte = uint8_t(random());
        // 16 guard bytes, an offset of up to 14 and 132 bytes of pixels make 162, so at least 14
        // bytes are left behind the row.
        alignas(16) uint8_t plain[176], wide[176];
        memset(plain, 0xA5, sizeof plain);
        memset(wide, 0xA5, sizeof wide);
        OVL_ConvertRowToRGB16(test.format, from.data() + 1, plain + 16 + offset, count);
        if (VYR_HasAltiVec() && OVL_HasVectorConverter(test.format)) {
          OVL_ConvertRowToRGB16Vector(test.format, from.data() + 1, wide + 16 + offset, count);
          // The whole buffers are compared, so a vector store that spills over either end is found
          // as well.
          ASSERT_EQ(memcmp(plain, wide, sizeof plain), 0) << test.format << " " << count << " " << offset;
        }
        for (int i = 0; i < count; ++i) {
          uint32_t expected;
          if (test.bytes == 4) {
            auto pixel = LoadWord<uint32_t>(from.data() + 1 + 4 * i);
            // Red and blue keep 5 bits and green 6. For 255, 128 and 8 that is 31 * 2048 + 32 * 32
            // + 1 = 64513.
            expected = (pixel >> test.red & 255) / 8 * 2048 + (pixel >> test.green & 255) / 4 * 32 +
                       (pixel >> test.blue & 255) / 8;
          } else {
            expected = LoadWord<uint16_t>(from.data() + 1 + 2 * i);
            uint32_t green = expected >> 5 & 31;
            if (test.format == VYR_PIXELFORMAT_XRGB1555)
              expected = (expected >> 10 & 31) << 11 | (green << 1 | green >> 4) << 5 | (expected & 31);
          }
          // The result is little-endian on any machine, while the source pixels are words in the
          // machine's own order.
          ASSERT_EQ(ReadU16LE(plain + 16 + offset + 2 * i), expected) << test.format;
        }
        ASSERT_EQ(plain[15 + offset], 0xA5);
        ASSERT_EQ(plain[16 + offset + 2 * count], 0xA5);
      }
    }
  }
}

static VYR_Surface *Noise(VYR_PixelFormat format, int w, int h, std::mt19937 &random) {
  VYR_Surface *surface = VYR_CreateSurface(w, h, format);
  for (int i = 0; i < surface->pitch * h; ++i) static_cast<uint8_t *>(surface->pixels)[i] = uint8_t(random());
  return surface;
}
static VYR_Color ColorAt(VYR_Surface *surface, int x, int y) {
  VYR_Color color;
  VYR_ReadSurfacePixel(surface, x, y, &color.r, &color.g, &color.b, &color.a);
  return color;
}

// Quarter turns and flips move whole pixels, between all orders of channels.
TEST(TurnedCopies, MoveWholePixels) {
  std::mt19937 random(2);
  for (VYR_PixelFormat format : {VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_BGRA8888, VYR_PIXELFORMAT_XBGR8888,
                                 VYR_PIXELFORMAT_RGBX8888, VYR_PIXELFORMAT_RGB565}) {
    VYR_Surface *from = Noise(format, 9, 5, random);
    for (int turns = -1; turns < 4; ++turns)
      for (int flip = 0; flip < 4; ++flip)
        for (uint8_t green : {255, 254}) {
          VYR_Surface *to = VYR_CreateSurface(20, 20, VYR_PIXELFORMAT_ARGB8888);
          // Smoothing must change nothing here, since texel middles fall exactly on pixel middles.
          // The tint of 254 is paired with the other mode, so one loop covers both.
          VYR_ScaleMode mode = green == 255 ? VYR_SCALEMODE_LINEAR : VYR_SCALEMODE_NEAREST;
          // About the middle of a pixel, that at 10, 10.
          OVL_DrawTurned(from, to,
                         {{0, 0, 9, 5},
                          6,
                          8,
                          9,
                          5,
                          {4.5f, 2.5f},
                          turns * 90.0,
                          VYR_FlipMode(flip),
                          mode,
                          VYR_BLEND_NONE,
                          {255, green, 255, 255}});
          for (int y = 0; y < 5; ++y)
            for (int x = 0; x < 9; ++x) {
              int dx = x - 4, dy = y - 2;
              // One round is a quarter turn clockwise, as y points down: the right becomes the
              // bottom. Source pixel 8, 2 is 4 to the right of the middle, so one turn puts it at
              // 10, 14. A turn of -1 is done as three.
              for (int i = 0; i < (turns + 4) % 4; ++i) dx = -std::exchange(dy, dx);
              // A flip changes which texel is read, not where the pixel goes, so it comes before
              // the turn.
              VYR_Color expected = ColorAt(from, flip & 1 ? 8 - x : x, flip & 2 ? 4 - y : y);
              VYR_Color drawn = ColorAt(to, 10 + dx, 10 + dy);
              expected.g = uint8_t(expected.g * green / 255);
              ASSERT_EQ(memcmp(&drawn, &expected, 4), 0)
                  << format << " " << turns << " " << flip << " " << x << "," << y;
            }
          VYR_DestroySurface(to);
        }
    VYR_DestroySurface(from);
  }
}

// Any angle, size and clip rectangle: the pixels are those whose middle lies in the turned rectangle, give or take its
// edge, and nothing outside the clip rectangle changes.
TEST(TurnedCopies, CoverTheTurnedRectangle) {
  std::mt19937 random(3);
  auto number = [&](double low, double high) { return std::uniform_real_distribution<double>(low, high)(random); };
  VYR_Surface *from = VYR_CreateSurface(13, 7, VYR_PIXELFORMAT_ARGB8888);
  // White on a black target: any red at all shows that a pixel was drawn, whatever the flip,
  // filter, tint or mode.
  VYR_FillSurfaceRect(from, nullptr, 0xFFFFFFFF);
  VYR_Surface *to = VYR_CreateSurface(60, 50, VYR_PIXELFORMAT_XRGB8888);
  for (int round = 0; round < 3000; ++round) {
    // The clip rectangle stays within the 60 x 50 target.
    VYR_Rect clip = {int(number(0, 30)), int(number(0, 25)), int(number(1, 30)), int(number(1, 25))};
    // Every tenth round uses huge positions and sizes, to strain the range of the edge
    // calculations.
    double size = round % 10 ? 60 : 100000;
    TurnedCopy copy = {{0, 0, 13, 7},
                       float(number(-size, 50)),
                       float(number(-size, 50)),
                       float(number(0.1, 2 * size)),
                       float(number(0.1, 2 * size)),
                       {float(number(-20, 20)), float(number(-20, 20))},
                       number(-400, 400),
                       VYR_FlipMode(round & 3),
                       VYR_ScaleMode(round >> 2 & 1),
                       round & 8 ? VYR_BLEND_ALPHA : VYR_BLEND_NONE,
                       {255, uint8_t(round & 16 ? 255 : 254), 255, 255},
                       round & 32 ? number(0.3, 3) : 1};
    // Without this the old clip rectangle would limit the clearing, and pixels of the previous
    // round would remain.
    VYR_SetSurfaceClipRect(to, nullptr);
    VYR_FillSurfaceRect(to, nullptr, 0);
    VYR_SetSurfaceClipRect(to, &clip);
    OVL_DrawTurned(from, to, copy);
    double radians = copy.angle * 3.14159265358979 / 180, cosine = std::cos(radians), sine = std::sin(radians);
    for (int y = 0; y < 50; ++y)
      for (int x = 0; x < 60; ++x) {
        double dx = x + 0.5 - copy.x - copy.center.x, dy = y + 0.5 - copy.y - copy.center.y;
        // Turns the middle of the pixel back into the upright rectangle. At 90 degrees a pixel 4
        // below the centre comes from 4 to the right of it, or from 8 with a stretch of 2.
        double u = copy.center.x + dx * cosine + dy * sine * copy.stretch;
        double v = copy.center.y - dx * sine / copy.stretch + dy * cosine;
        // The distance to the nearest edge, negative outside. Within the tolerance either answer
        // is accepted: 0.08 pixels at the usual size, about 100 for the huge ones, where floats
        // are coarse.
        double inside = std::min({u, copy.w - u, v, copy.h - v}), edge = 0.02 + size / 1000;
        bool clipped = x < clip.x || y < clip.y || x >= clip.x + clip.w || y >= clip.y + clip.h;
        bool drawn = ColorAt(to, x, y).r;
        if (clipped || inside < -edge) ASSERT_FALSE(drawn) << round << " " << x << "," << y << " " << inside;
        if (!clipped && inside > edge) ASSERT_TRUE(drawn) << round << " " << x << "," << y << " " << inside;
      }
  }
  VYR_DestroySurface(from);
  VYR_DestroySurface(to);
}
