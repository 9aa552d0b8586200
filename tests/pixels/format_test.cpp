// Pixel formats.
#include "pictures.h"

TEST(Formats, HaveNames) {
  EXPECT_STREQ(VYR_GetPixelFormatName(VYR_PIXELFORMAT_RGB565), "VYR_PIXELFORMAT_RGB565");
  EXPECT_STREQ(VYR_GetPixelFormatName(VYR_PIXELFORMAT_MJPG), "VYR_PIXELFORMAT_MJPG");
  // Unknown numbers, 0 among them, get a usable name and never a null pointer.
  for (uint32_t unknown : {0u, 0x12345678u, 0x41414141u})
    EXPECT_STREQ(VYR_GetPixelFormatName(VYR_PixelFormat(unknown)), "VYR_PIXELFORMAT_UNKNOWN");
}

// Formats that masks can't describe, such as indices, video and 64 bits, still succeed and give
// four zeros. The bits don't treat padding alike: XBGR1555 counts 15, without its spare bit, but
// XRGB8888 counts 32, with its spare byte.
TEST(Formats, AreDescribedByMasks) {
  const struct {
    VYR_PixelFormat format;
    int bits;
    uint32_t red, green, blue, alpha;
  } cases[] = {
      {VYR_PIXELFORMAT_UNKNOWN, 0, 0, 0, 0, 0},
      {VYR_PIXELFORMAT_XRGB8888, 32, 0xFF0000, 0xFF00, 0xFF, 0},
      {VYR_PIXELFORMAT_BGRA8888, 32, 0xFF00, 0xFF0000, 0xFF000000, 0xFF},
      {VYR_PIXELFORMAT_BGRX8888, 32, 0xFF00, 0xFF0000, 0xFF000000, 0},
      {VYR_PIXELFORMAT_XBGR1555, 15, 0x1F, 0x3E0, 0x7C00, 0},
      {VYR_PIXELFORMAT_BGRA5551, 16, 0x3E, 0x7C0, 0xF800, 1},
      {VYR_PIXELFORMAT_RGB332, 8, 0xE0, 0x1C, 3, 0},
      {VYR_PIXELFORMAT_ARGB2101010, 32, 0x3FF00000, 0xFFC00, 0x3FF, 0xC0000000},
      {VYR_PIXELFORMAT_BGR24, 24, 0xFF, 0xFF00, 0xFF0000, 0},
      {VYR_PIXELFORMAT_RGBA64, 64, 0, 0, 0, 0},
      {VYR_PIXELFORMAT_INDEX4LSB, 4, 0, 0, 0, 0},
      {VYR_PIXELFORMAT_UYVY, 32, 0, 0, 0, 0},
      {VYR_PIXELFORMAT_NV12, 0, 0, 0, 0, 0},
  };
  for (const auto &known : cases) {
    SCOPED_TRACE(VYR_GetPixelFormatName(known.format));
    // The starting values differ from the expected ones wherever 0 is expected, so an answer of 0
    // has to be written and can't be left over.
    int bits = -1;
    uint32_t r = 1, g = 1, b = 1, a = 1;
    EXPECT_TRUE(VYR_GetMasksForPixelFormat(known.format, &bits, &r, &g, &b, &a));
    EXPECT_EQ(bits, known.bits);
    EXPECT_EQ(r, known.red);
    EXPECT_EQ(g, known.green);
    EXPECT_EQ(b, known.blue);
    EXPECT_EQ(a, known.alpha);
  }
  int bits;
  uint32_t mask;
  // Order and layout are the two hex digits after the type: the 9 in 0x1619 is a layout and the 9
  // in 0x1696 an order, neither of which is known. Both ways of asking, for masks and for details,
  // must refuse them.
  for (uint32_t broken : {0x16190000u | 4, 0x16960000u | 4, 0x17201803u}) {  // a layout, an order, an array
    EXPECT_FALSE(VYR_GetMasksForPixelFormat(VYR_PixelFormat(broken), &bits, &mask, &mask, &mask, &mask));
    EXPECT_STREQ(VYR_GetError(), "Unknown pixel format");
    EXPECT_EQ(VYR_GetPixelFormatDetails(VYR_PixelFormat(broken)), nullptr);
  }
  // 10:10:10:2, and sizes that contradict themselves: blits once read and wrote beyond such pixels.
  for (uint32_t strange : {0x16182004u, 0x16362000u, 0x1B2080FFu})
    EXPECT_FALSE(Picture(VYR_CreateSurface(4, 4, VYR_PixelFormat(strange)))) << strange;
  // A number needs no name to be usable: 0x20 bits and 4 bytes agree here, whereas 0x16362000
  // above claims 32 bits in 0 bytes.
  EXPECT_TRUE(Picture(VYR_CreateSurface(4, 4, VYR_PixelFormat(0x17202004))));  // four bytes without a name
}

TEST(Formats, AreFoundByMasks) {
  const VYR_PixelFormat packed[] = {
      VYR_PIXELFORMAT_RGB332,      VYR_PIXELFORMAT_XRGB4444,    VYR_PIXELFORMAT_XBGR4444,
      VYR_PIXELFORMAT_XRGB1555,    VYR_PIXELFORMAT_XBGR1555,    VYR_PIXELFORMAT_ARGB4444,
      VYR_PIXELFORMAT_RGBA4444,    VYR_PIXELFORMAT_ABGR4444,    VYR_PIXELFORMAT_BGRA4444,
      VYR_PIXELFORMAT_ARGB1555,    VYR_PIXELFORMAT_RGBA5551,    VYR_PIXELFORMAT_ABGR1555,
      VYR_PIXELFORMAT_BGRA5551,    VYR_PIXELFORMAT_RGB565,      VYR_PIXELFORMAT_BGR565,
      VYR_PIXELFORMAT_XRGB8888,    VYR_PIXELFORMAT_RGBX8888,    VYR_PIXELFORMAT_XBGR8888,
      VYR_PIXELFORMAT_BGRX8888,    VYR_PIXELFORMAT_ARGB8888,    VYR_PIXELFORMAT_RGBA8888,
      VYR_PIXELFORMAT_ABGR8888,    VYR_PIXELFORMAT_BGRA8888,    VYR_PIXELFORMAT_XRGB2101010,
      VYR_PIXELFORMAT_XBGR2101010, VYR_PIXELFORMAT_ARGB2101010, VYR_PIXELFORMAT_ABGR2101010,
      VYR_PIXELFORMAT_RGB24,       VYR_PIXELFORMAT_BGR24};
  // Masks taken from a format must lead back to that very format, so no two in this list may share
  // both bits and masks.
  for (VYR_PixelFormat format : packed) {
    int bits;
    uint32_t r, g, b, a;
    ASSERT_TRUE(VYR_GetMasksForPixelFormat(format, &bits, &r, &g, &b, &a));
    EXPECT_EQ(VYR_GetPixelFormatForMasks(bits, r, g, b, a), format) << VYR_GetPixelFormatName(format);
  }
  // With all masks 0 the count of bits decides alone, where it has a usual format.
  EXPECT_EQ(VYR_GetPixelFormatForMasks(16, 0, 0, 0, 0), VYR_PIXELFORMAT_RGB565);
  EXPECT_EQ(VYR_GetPixelFormatForMasks(15, 0, 0, 0, 0), VYR_PIXELFORMAT_XRGB1555);
  // The masks of RGB332 with an alpha mask added mean indices.
  EXPECT_EQ(VYR_GetPixelFormatForMasks(8, 0xE0, 0x1C, 3, 0xFF), VYR_PIXELFORMAT_INDEX8);
  EXPECT_EQ(VYR_GetPixelFormatForMasks(24, 0xFF, 0, 0, 0), VYR_PIXELFORMAT_BGR24);
  // Red is 0x3F here, one bit more than the 0x3E of BGRA5551. For 16 bits, masks that fit nothing
  // fall back to RGB565; for 32 bits, as in the next line, they give the unknown format.
  EXPECT_EQ(VYR_GetPixelFormatForMasks(16, 0x3F, 0x7C0, 0xF800, 0), VYR_PIXELFORMAT_RGB565);
  EXPECT_EQ(VYR_GetPixelFormatForMasks(32, 1, 2, 3, 4), VYR_PIXELFORMAT_UNKNOWN);
  EXPECT_EQ(VYR_GetPixelFormatForMasks(17, 0, 0, 0, 0), VYR_PIXELFORMAT_UNKNOWN);
}

// Asking twice gives the same pointer, so the record is shared and callers must neither change nor
// free it.
TEST(Formats, ShareOneRecordEach) {
  const VYR_PixelFormatDetails *details = VYR_GetPixelFormatDetails(VYR_PIXELFORMAT_ARGB2101010);
  ASSERT_TRUE(details) << VYR_GetError();
  EXPECT_EQ(details, VYR_GetPixelFormatDetails(VYR_PIXELFORMAT_ARGB2101010));
  EXPECT_EQ(details->bytes_per_pixel, 4);
  // These follow from the masks: 0x3FF00000 is ten bits starting at bit 20, and 0xC0000000 two
  // bits starting at bit 30.
  EXPECT_EQ(details->Rbits, 10);
  EXPECT_EQ(details->Rshift, 20);
  EXPECT_EQ(details->Abits, 2);
  EXPECT_EQ(details->Ashift, 30);
  // A pixel of one bit still counts as one byte, so this number can't be used to find the address
  // of small indices.
  EXPECT_EQ(VYR_GetPixelFormatDetails(VYR_PIXELFORMAT_INDEX1LSB)->bytes_per_pixel, 1);
}
