// Fills and clears.
#include "pictures.h"

// All widths and alignments, against single pixels; what lies around stays.
TEST(Fills, WriteExactlyTheirPixels) {
  // Widths up to 41 from columns 0 to 4 end at 45 at most, within the 50 pixels. The row is the
  // middle one of three, so writes above, below or beside it show up against the noise.
  for (VYR_PixelFormat format :
       {VYR_PIXELFORMAT_INDEX8, VYR_PIXELFORMAT_RGB565, VYR_PIXELFORMAT_RGB24, VYR_PIXELFORMAT_XRGB8888})
    for (int x = 0; x < 5; x++)
      for (int w = 0; w <= 41; w++) {
        Picture filled = Noise(50, 3, format), expected = Copy(filled);
        VYR_Rect rect = {x, 1, w, 1};
        ASSERT_TRUE(VYR_FillSurfaceRect(filled.get(), &rect, 0x11223344));
        for (int i = 0; i < w; i++) {
          // The colour's low bytes count: 0x44 for one byte, 0x3344 for two. RGB24 takes the lower
          // three, highest first in memory. A width of 0 changes nothing and still succeeds.
          uint8_t *pixel = Row(expected.get(), 1) + (x + i) * Bytes(format);
          if (Bytes(format) == 1) *pixel = 0x44;
          if (Bytes(format) == 2) *reinterpret_cast<uint16_t *>(pixel) = 0x3344;
          if (Bytes(format) == 3) memcpy(pixel, "\x22\x33\x44", 3);
          if (Bytes(format) == 4) *reinterpret_cast<uint32_t *>(pixel) = 0x11223344;
        }
        ExpectSame(filled.get(), expected.get());
      }
}

TEST(Fills, KnowTheirLimits) {
  Picture small = Empty(8, 3, VYR_PIXELFORMAT_INDEX4MSB);
  EXPECT_TRUE(VYR_FillSurfaceRect(small.get(), nullptr, 5));
  // Eight pixels of four bits are four bytes, so this is the last pair of pixels in the last row;
  // the index 5 stands in both halves.
  EXPECT_EQ(Row(small.get(), 2)[3], 0x55);
  uint8_t bitmap[2][8] = {};  // of which the surface is the left half; the other one was once filled too
  Picture left(VYR_CreateSurfaceFrom(8, 2, VYR_PIXELFORMAT_INDEX4MSB, bitmap, 8));
  EXPECT_TRUE(VYR_FillSurfaceRect(left.get(), nullptr, 5));
  // Seven characters and the closing zero of the literal make up the eight bytes compared.
  for (auto &row : bitmap) EXPECT_EQ(memcmp(row, "\x55\x55\x55\x55\0\0\0", 8), 0);
  // Formats with several pixels in a byte can be filled only as a whole, not in part.
  VYR_Rect part = {0, 0, 2, 2};
  EXPECT_FALSE(VYR_FillSurfaceRect(small.get(), &part, 5));
  EXPECT_STREQ(VYR_GetError(), "VYR_FillSurfaceRects(): Unsupported surface format");
  EXPECT_FALSE(VYR_FillSurfaceRect(Empty(4, 4, VYR_PIXELFORMAT_RGBA64).get(), nullptr, 0));
  EXPECT_STREQ(VYR_GetError(), "Unsupported pixel format");
  EXPECT_FALSE(VYR_FillSurfaceRect(nullptr, nullptr, 0));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'VYR_FillSurfaceRect(): dst' is invalid");
}

// A clear ignores the clip rectangle, here the middle 2 by 2 pixels, and must leave it set as it
// was.
TEST(Clears, ReachEveryPixelOfEveryFormat) {
  for (VYR_PixelFormat format : kDrawable) {
    SCOPED_TRACE(VYR_GetPixelFormatName(format));
    Picture surface = Noise(5, 4, format);
    VYR_Rect clip = {1, 1, 2, 2}, after;
    VYR_SetSurfaceClipRect(surface.get(), &clip);
    ASSERT_TRUE(VYR_ClearSurface(surface.get(), 1, 0, 0, 1)) << VYR_GetError();
    VYR_GetSurfaceClipRect(surface.get(), &after);
    EXPECT_EQ(memcmp(&clip, &after, sizeof clip), 0);
    for (int y = 0; y < 4; y++)
      for (int x = 0; x < 5; x++) {
        // For indexed formats this sameness is all that is checked, because the index depends on
        // the palette.
        ASSERT_EQ(PixelBytes(surface.get(), x, y), PixelBytes(surface.get(), 0, 0));
        if (Indexed(format)) continue;
        uint8_t r, g, b, a;
        ASSERT_TRUE(VYR_ReadSurfacePixel(surface.get(), x, y, &r, &g, &b, &a));
        // Channels of 0 and 255 survive even the narrowest formats exactly, so no tolerance is
        // needed; formats without alpha read as 255.
        ASSERT_EQ(r << 24 | g << 16 | b << 8 | a, int(0xFF0000FF));
      }
  }
}
