// Video frames: layouts to one another, and to RGB and back.
#include "pictures.h"

// The first four keep brightness in a plane of its own, the last three mix it with colour in one.
// IsPacked draws the same line, so a packed layout added here must be added there.
static const VYR_PixelFormat kLayouts[] = {VYR_PIXELFORMAT_YV12, VYR_PIXELFORMAT_IYUV, VYR_PIXELFORMAT_NV12,
                                           VYR_PIXELFORMAT_NV21, VYR_PIXELFORMAT_YUY2, VYR_PIXELFORMAT_UYVY,
                                           VYR_PIXELFORMAT_YVYU};

// After a failure the result is null and the test goes on, so the message names the format at
// once.
static Picture Converted(VYR_Surface *surface, VYR_PixelFormat format) {
  Picture converted(VYR_ConvertSurface(surface, format));
  EXPECT_TRUE(converted) << VYR_GetPixelFormatName(format) << ": " << VYR_GetError();
  return converted;
}

// Smooth, so that shared chroma loses little.
static Picture Slope(int width, int height) {
  // Red grows by 3 a column and green falls by 4 a row. Both fit a byte up to 72 columns and 51
  // rows; beyond that they would wrap, and the jump would spoil the comparison.
  Picture picture = Empty(width, height, VYR_PIXELFORMAT_XRGB8888);
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x)
      VYR_WriteSurfacePixel(picture.get(), x, y, uint8_t(40 + x * 3), uint8_t(200 - y * 4), 90, 255);
  return picture;
}

// The worst error of a single channel, alpha left out. It walks the size of a, so b must be at
// least as large. Reading by pixel lets the two differ in format.
static int Difference(VYR_Surface *a, VYR_Surface *b) {
  int most = 0;
  for (int y = 0; y < a->h; ++y) {
    for (int x = 0; x < a->w; ++x) {
      uint8_t p[3], q[3];
      VYR_ReadSurfacePixel(a, x, y, &p[0], &p[1], &p[2], nullptr);
      VYR_ReadSurfacePixel(b, x, y, &q[0], &q[1], &q[2], nullptr);
      for (int i = 0; i < 3; ++i) most = std::max(most, abs(p[i] - q[i]));
    }
  }
  return most;
}

TEST(VideoFrame, KeepsThePictureInEveryLayout) {
  // Odd sizes leave a last column or row whose chroma has no second pixel to share it with.
  for (auto [width, height] : {std::pair{1, 1}, {2, 3}, {17, 9}, {40, 22}, {33, 31}}) {
    Picture picture = Slope(width, height);
    for (VYR_PixelFormat from : kLayouts) {
      Picture frame = Converted(picture.get(), from);
      EXPECT_LE(Difference(Converted(frame.get(), VYR_PIXELFORMAT_XRGB8888).get(), picture.get()), 8)
          << VYR_GetPixelFormatName(from);
      for (VYR_PixelFormat to : kLayouts) {
        Picture other = Converted(frame.get(), to);
        // One more than for a single layout, as the second change may round again.
        EXPECT_LE(Difference(Converted(other.get(), VYR_PIXELFORMAT_RGB24).get(), picture.get()), 9)
            << VYR_GetPixelFormatName(from) << " " << VYR_GetPixelFormatName(to) << " " << width << "x" << height;
      }
    }
  }
}

// Words at odd addresses were read and written as if they weren't.
TEST(VideoFrame, TakesPixelsFromAnywhere) {
  Picture picture = Slope(17, 9), frame = Converted(picture.get(), VYR_PIXELFORMAT_IYUV);
  Picture back = Converted(frame.get(), VYR_PIXELFORMAT_ARGB8888);
  // With 69 bytes a row and a start at 1, the rows begin at every remainder of four in turn: 1,
  // 70, 139, 208. The planes need 153 bytes of brightness and twice 9 by 5 of chroma, both halves
  // rounded up.
  constexpr int kPitch = 17 * 4 + 1;
  std::vector<uint8_t> odd(1 + 9 * kPitch), planes(size_t(17 * 9 + 2 * 9 * 5));
  for (int y = 0; y < 9; ++y) memcpy(&odd[size_t(1 + y * kPitch)], Row(picture.get(), y), 17 * 4);
  ASSERT_TRUE(VYR_ConvertPixels(17, 9, picture->format, &odd[1], kPitch, frame->format, planes.data(), 17));
  EXPECT_EQ(memcmp(planes.data(), frame->pixels, planes.size()), 0);
  // Writes over the rows that were the source before, and is compared with back, which came from
  // the same planes by way of surfaces.
  ASSERT_TRUE(VYR_ConvertPixels(17, 9, frame->format, planes.data(), 17, back->format, &odd[1], kPitch));
  for (int y = 0; y < 9; ++y) EXPECT_EQ(memcmp(&odd[size_t(1 + y * kPitch)], Row(back.get(), y), 17 * 4), 0) << y;
}

TEST(VideoFrame, ClampsColoursThatRGBDoesNotHave) {
  // Yellow beside black in real video once gave blue speckles.
  struct {
    // By the formula of BT.601, the third case has a blue of about -226, which must end at 0;
    // wrapped into a byte it would be near 30. The last two go past 255 instead.
    uint8_t y, u, v, r, g, b;
  } cases[] = {{16, 128, 128, 0, 0, 0},
               {235, 128, 128, 255, 255, 255},
               {16, 16, 128, 0, 43, 0},
               {235, 128, 240, 255, 165, 255},
               {235, 240, 128, 255, 212, 255}};
  for (auto c : cases) {
    uint8_t frame[32 + 16], pixels[32 * 4];
    memset(frame, c.y, 32), memset(frame + 32, c.u, 8), memset(frame + 40, c.v, 8);
    ASSERT_TRUE(VYR_ConvertPixels(16, 2, VYR_PIXELFORMAT_IYUV, frame, 16, VYR_PIXELFORMAT_RGBA32, pixels, 64));
    // The first pixel, the end of the first row and the very last.
    for (int i : {0, 15, 31}) {
      EXPECT_EQ(pixels[4 * i], c.r) << int(c.y) << " " << int(c.u) << " " << int(c.v);
      EXPECT_EQ(pixels[4 * i + 1], c.g);
      EXPECT_EQ(pixels[4 * i + 2], c.b);
      EXPECT_EQ(pixels[4 * i + 3], 255);
    }
  }
}

static bool IsPacked(VYR_PixelFormat format) {
  return format == VYR_PIXELFORMAT_YUY2 || format == VYR_PIXELFORMAT_UYVY || format == VYR_PIXELFORMAT_YVYU;
}

TEST(VideoFrame, ChangesItsLayoutInPlace) {
  for (VYR_PixelFormat from : kLayouts) {
    for (VYR_PixelFormat to : kLayouts) {
      if (from == to) continue;
      Picture source = Converted(Slope(18, 10).get(), from);
      // A packed frame is its pitch times its height; a planar one has half as much again for
      // chroma. At pitches of 36 and 18 that makes 360 and 270 bytes.
      size_t size = size_t(source->pitch) * source->h * (IsPacked(from) ? 2 : 3) / 2;
      std::vector<uint8_t> aside(size),
          in_place(static_cast<uint8_t *>(source->pixels), static_cast<uint8_t *>(source->pixels) + size);
      bool changed =
          VYR_ConvertPixels(18, 10, from, in_place.data(), source->pitch, to, in_place.data(), source->pitch);
      // Changes in place work within a family, where both layouts take the same room, and are
      // refused across. For the same reason aside, sized for the old layout, also fits the new one
      // below.
      EXPECT_EQ(changed, IsPacked(from) == IsPacked(to));
      if (!changed) {
        EXPECT_STREQ(VYR_GetError(), "Can't change YUV plane types in-place");
        continue;
      }
      ASSERT_TRUE(VYR_ConvertPixels(18, 10, from, source->pixels, source->pitch, to, aside.data(), source->pitch));
      EXPECT_EQ(in_place, aside) << VYR_GetPixelFormatName(from) << " " << VYR_GetPixelFormatName(to);
    }
  }
}

TEST(VideoFrame, HasTenBitsToo) {
  // P010 keeps its ten bits at the top of each word, hence the shifts. Four words of brightness,
  // black 64 and white 940, come before one neutral pair of chroma.
  uint16_t frame[4 + 2] = {64 << 6, 940 << 6, 64 << 6, 940 << 6, 512 << 6, 512 << 6};
  uint32_t pixels[4];
  VYR_Colorspace limited = VYR_Colorspace(0x21002509);  // BT.2020, but with 709's matrix
  // The low five bits name the matrix: 9 becomes 1, and the rest stays as it was.
  limited = VYR_Colorspace((limited & ~31u) | 1);
  ASSERT_TRUE(VYR_ConvertPixelsAndColorspace(2, 2, VYR_PIXELFORMAT_P010, limited, 0, frame, 4,
                                             VYR_PIXELFORMAT_XBGR2101010, limited, 0, pixels, 8))
      << VYR_GetError();
  // The mask drops the two bits above the colours. Black must be exact, while white may miss 1023
  // by 3.
  EXPECT_EQ(pixels[0] & 0x3FFFFFFF, 0u);
  EXPECT_GE(pixels[1] & 1023, 1020u);
  uint16_t back[6];
  uint32_t white[4] = {~0u, ~0u, ~0u, ~0u};
  ASSERT_TRUE(VYR_ConvertPixels(2, 2, VYR_PIXELFORMAT_XBGR2101010, white, 8, VYR_PIXELFORMAT_P010, back, 4))
      << VYR_GetError();
  // No colourspace is named here, and white becomes 1023 and not 940, so the full range is in use.
  EXPECT_EQ(back[0] >> 6, 1023);
  EXPECT_EQ(back[4] >> 6, 512);
}

// Ordinary video of ten bits was once taken for linear light: grey 128 became 188.
TEST(VideoFrame, HasTenBitsOfOrdinaryVideo) {
  for (uint32_t colors : {0x21100421u, uint32_t(VYR_COLORSPACE_BT601_LIMITED), uint32_t(VYR_COLORSPACE_JPEG)}) {
    uint32_t grey[4] = {0xFF808080, 0xFF808080, 0xFF808080, 0xFF808080}, back[4];
    uint16_t frame[6];
    ASSERT_TRUE(VYR_ConvertPixelsAndColorspace(2, 2, VYR_PIXELFORMAT_ARGB8888, VYR_COLORSPACE_SRGB, 0, grey, 8,
                                               VYR_PIXELFORMAT_P010, VYR_Colorspace(colors), 0, frame, 4));
    // Grey 128 of 255 is 64 + 876 * 128 / 255, about 504, in the limited range, and 1023 * 128 /
    // 255, about 514, in the full one.
    EXPECT_NEAR(frame[0] >> 6, colors == VYR_COLORSPACE_JPEG ? 514 : 504, 8);
    ASSERT_TRUE(VYR_ConvertPixelsAndColorspace(2, 2, VYR_PIXELFORMAT_P010, VYR_Colorspace(colors), 0, frame, 4,
                                               VYR_PIXELFORMAT_ARGB8888, VYR_COLORSPACE_SRGB, 0, back, 8));
    EXPECT_NEAR(int(back[0] & 255), 128, 2) << std::hex << colors;
  }
}

// HD frames have colours of their own, and were refused once.
TEST(VideoFrame, KeepsItsColorspaceInAnotherLayout) {
  const auto hd = VYR_Colorspace(0x21100421);
  Picture frame(VYR_ConvertSurfaceAndColorspace(Slope(18, 10).get(), VYR_PIXELFORMAT_YUY2, nullptr, hd, 0));
  // No colourspace is given, so the new layout has to take it from the frame.
  Picture planes(VYR_ConvertSurface(frame.get(), VYR_PIXELFORMAT_NV12));
  ASSERT_TRUE(planes) << VYR_GetError();
  EXPECT_EQ(VYR_GetSurfaceColorspace(planes.get()), hd);
}

// What a sprite left out was once filled with whatever the memory had held.
TEST(VideoFrame, TakesNoSprites) {
  for (VYR_PixelFormat format : kLayouts) {
    SCOPED_TRACE(VYR_GetPixelFormatName(format));
    Picture frame = Converted(Slope(18, 10).get(), format), sprite = Empty(4, 4, VYR_PIXELFORMAT_XRGB8888);
    EXPECT_TRUE(VYR_BlitSurfaceScaled(sprite.get(), nullptr, frame.get(), nullptr, VYR_SCALEMODE_LINEAR));
    // The key is all that differs from the blit that just worked, so it must be the cause of the
    // refusal.
    VYR_SetSurfaceColorKey(sprite.get(), true, 0);
    EXPECT_FALSE(VYR_BlitSurfaceScaled(sprite.get(), nullptr, frame.get(), nullptr, VYR_SCALEMODE_LINEAR));
    EXPECT_STREQ(VYR_GetError(), "Blit combination not supported");

    // At 45 degrees the corners of the result have no source. They must come out the same with a
    // key and without, so both turns start from the same frame, and just the key is set between
    // them.
    Picture plain(VYR_RotateSurface(frame.get(), 45));
    VYR_SetSurfaceColorKey(frame.get(), true, 0xABCD);  // once written into the corners
    Picture keyed(VYR_RotateSurface(frame.get(), 45));
    ASSERT_TRUE(plain && keyed) << VYR_GetError();
    EXPECT_EQ(memcmp(plain->pixels, keyed->pixels, size_t(plain->pitch) * size_t(plain->h)), 0);
  }
}
