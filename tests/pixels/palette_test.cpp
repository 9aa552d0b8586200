// Palettes, and colours as pixel values.
#include <thread>
#include <vector>

#include "pictures.h"

TEST(Palettes, TakeColors) {
  EXPECT_EQ(VYR_CreatePalette(0), nullptr);
  EXPECT_STREQ(VYR_GetError(), "Parameter 'ncolors' is invalid");
  VYR_Palette *palette = VYR_CreatePalette(256);
  ASSERT_TRUE(palette);
  EXPECT_EQ(palette->colors[255].a, 255);
  VYR_Color colors[10] = {{1, 2, 3, 4}};
  // Entries 250 to 255 are still stored, though the call reports failure, and the version rises
  // because the palette did change.
  EXPECT_FALSE(VYR_SetPaletteColors(palette, colors, 250, 10));  // six of them fit
  EXPECT_EQ(palette->colors[250].b, 3);
  EXPECT_EQ(palette->version, 2u);
  EXPECT_FALSE(VYR_SetPaletteColors(palette, colors, -1, 2));
  // First entry and count add up to more than an int holds, so a careless sum would turn negative
  // and pass a test against the size.
  EXPECT_FALSE(VYR_SetPaletteColors(palette, colors, 0x7FFFFFFF, 2));
  // The next change overflows the counter. It must go on with 1 and pass over 0.
  palette->version = 0xFFFFFFFF;
  EXPECT_TRUE(VYR_SetPaletteColors(palette, colors, 0, 1));
  EXPECT_EQ(palette->version, 1u);
  VYR_DestroyPalette(palette);
}

// A new palette often lies where an old one lay. Blits once took it for that.
TEST(Palettes, AreNotMistakenForOldOnes) {
  Picture red = Empty(1, 1, VYR_PIXELFORMAT_XRGB8888);
  VYR_WriteSurfacePixel(red.get(), 0, 0, 255, 0, 0, 255);
  for (int i = 0; i < 8; i++) {
    // The page and its palette die at the end of each round, so the next palette can get the same
    // address. Red moves to entry i each time, and a mapping kept from the round before would give
    // i - 1.
    Picture page(VYR_CreateSurface(1, 1, VYR_PIXELFORMAT_INDEX8));
    VYR_Color colors[8] = {};
    colors[i] = {255, 0, 0, 255};
    VYR_SetPaletteColors(VYR_CreateSurfacePalette(page.get()), colors, 0, 8);
    ASSERT_TRUE(VYR_BlitSurface(red.get(), nullptr, page.get(), nullptr));
    EXPECT_EQ(*Row(page.get(), 0), i);
  }
}

// Copies share a palette, whose references were once miscounted, and which was then freed too early.
TEST(Palettes, OutliveCopiesOnOtherThreads) {
  Picture picture(VYR_CreateSurface(4, 4, VYR_PIXELFORMAT_INDEX8));
  const VYR_Palette *palette = VYR_CreateSurfacePalette(picture.get());
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    // The copy is made on the main thread, before its thread starts. From then on the thread owns
    // it, and destroys it last.
    threads.emplace_back([copy = VYR_DuplicateSurface(picture.get())] {
      for (int round = 0; round < 2000; ++round) VYR_DestroySurface(VYR_DuplicateSurface(copy));
      VYR_DestroySurface(copy);
    });
  }
  for (std::thread &thread : threads) thread.join();
  // Read only after all threads are joined. The picture is then the one holder left, and it keeps
  // the palette alive for this check.
  EXPECT_EQ(palette->refcount, 1);
}

TEST(Colors, BecomePixels) {
  // The opaque value is what MapRGB gives, the translucent one what MapRGBA gives. In RGB565, 255
  // is 31 << 11, or 0xF800, and 128 is 32 << 5, or 0x0400: together 0xFC00. One bit of alpha turns
  // 127 into 0, and two bits turn 128 into 2.
  const struct {
    VYR_PixelFormat format;
    VYR_Color color;
    uint32_t opaque, translucent;
  } cases[] = {
      {VYR_PIXELFORMAT_RGB565, {255, 128, 0, 9}, 0xFC00, 0xFC00},
      {VYR_PIXELFORMAT_ARGB8888, {1, 2, 3, 4}, 0xFF010203, 0x04010203},
      {VYR_PIXELFORMAT_ARGB2101010, {255, 255, 255, 128}, 0xFFFFFFFF, 0xBFFFFFFF},
      {VYR_PIXELFORMAT_RGBA5551, {255, 0, 255, 127}, 0xF83F, 0xF83E},
      {VYR_PIXELFORMAT_XRGB8888, {1, 2, 3, 4}, 0x010203, 0x010203},
  };
  for (const auto &known : cases) {
    SCOPED_TRACE(VYR_GetPixelFormatName(known.format));
    const VYR_PixelFormatDetails *details = VYR_GetPixelFormatDetails(known.format);
    VYR_Color c = known.color;
    EXPECT_EQ(VYR_MapRGB(details, nullptr, c.r, c.g, c.b), known.opaque);
    EXPECT_EQ(VYR_MapRGBA(details, nullptr, c.r, c.g, c.b, c.a), known.translucent);
  }
  // The 0 that comes back is also a valid pixel, so the error text has to tell them apart.
  EXPECT_EQ(VYR_MapRGB(nullptr, nullptr, 1, 2, 3), 0u);
  EXPECT_STREQ(VYR_GetError(), "Parameter 'format' is invalid");
  EXPECT_EQ(VYR_MapRGB(VYR_GetPixelFormatDetails(VYR_PIXELFORMAT_INDEX8), nullptr, 1, 2, 3), 0u);
  EXPECT_STREQ(VYR_GetError(), "Parameter 'palette' is invalid");
}

// Every value of every channel survives the way through 8 bits.
TEST(Colors, ReturnFromPixels) {
  // None of these formats has unused bits. Those would not come back, and the comparison of whole
  // pixels would fail.
  for (VYR_PixelFormat format : {VYR_PIXELFORMAT_RGB332, VYR_PIXELFORMAT_BGRA4444, VYR_PIXELFORMAT_ARGB1555,
                                 VYR_PIXELFORMAT_BGR565, VYR_PIXELFORMAT_RGB24, VYR_PIXELFORMAT_RGBA8888}) {
    const VYR_PixelFormatDetails *details = VYR_GetPixelFormatDetails(format);
    for (uint32_t i = 0; i < 70000; i++) {
      // With 70000 rounds every value of one and of two bytes occurs. For longer pixels the factor
      // spreads the counter over all the bits, which is a sample only.
      uint32_t pixel = Bytes(format) == 1 ? i & 255 : Bytes(format) == 2 ? i & 65535 : i * 61681;
      if (Bytes(format) == 3) pixel &= 0xFFFFFF;
      uint8_t r, g, b, a;
      VYR_GetRGBA(pixel, details, nullptr, &r, &g, &b, &a);
      ASSERT_EQ(VYR_MapRGBA(details, nullptr, r, g, b, a), pixel) << VYR_GetPixelFormatName(format);
    }
  }
  uint8_t r, g, b, a;
  // The highest value of five bits must become 255 and not 248, and a format without alpha counts
  // as opaque.
  VYR_GetRGBA(0x001F, VYR_GetPixelFormatDetails(VYR_PIXELFORMAT_RGB565), nullptr, &r, &g, &b, &a);
  EXPECT_EQ(b, 255);
  EXPECT_EQ(a, 255);
  VYR_GetRGB(0x3FFFFFFF, VYR_GetPixelFormatDetails(VYR_PIXELFORMAT_XRGB2101010), nullptr, &r, &g, &b);
  // The conjunction is 255 only if all three channels are.
  EXPECT_EQ(r & g & b, 255);
}

TEST(Colors, FindTheNearestOfAPalette) {
  VYR_Palette *palette = VYR_CreatePalette(16);
  VYR_Color colors[] = {{0, 0, 0, 255}, {20, 20, 20, 255}, {255, 0, 0, 255}};
  VYR_SetPaletteColors(palette, colors, 0, 3);
  const VYR_PixelFormatDetails *details = VYR_GetPixelFormatDetails(VYR_PIXELFORMAT_INDEX8);
  // The colour is equally far from entries 0 and 1, and the lower index wins.
  EXPECT_EQ(VYR_MapRGB(details, palette, 10, 10, 10), 0u);  // a tie
  EXPECT_EQ(VYR_MapRGB(details, palette, 240, 30, 0), 2u);
  // The variables start at 1, so that a call that leaves them alone is noticed. Index 200 lies
  // beyond the 16 colours and must give zeros.
  uint8_t r = 1, g = 1, b = 1, a = 1;
  VYR_GetRGBA(200, details, palette, &r, &g, &b, &a);
  EXPECT_EQ(r | g | b | a, 0);
  VYR_DestroyPalette(palette);
}
