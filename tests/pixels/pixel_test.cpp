// Single pixels, mirrored and turned pictures, multiplied alpha.
#include "pictures.h"

// Checks operations on single surfaces against results worked out in the test itself: reading and
// writing pixels, flipping, multiplying by alpha and rotating. Most tests run over many formats
// and compare raw pixel bytes, so that a conversion on the way cannot hide a loss. Where an
// operation works in place, a copy taken beforehand supplies the expected values. Rotations are
// also drawn onto a screen, to see what their empty corners leave visible.
TEST(Pixels, AreWrittenAndRead) {
  std::vector<VYR_PixelFormat> formats(std::begin(kDrawable), std::end(kDrawable));
  // Formats with several pixels to a byte are added here, because the shared list leaves them out.
  formats.insert(formats.end(), {VYR_PIXELFORMAT_INDEX1MSB, VYR_PIXELFORMAT_INDEX2LSB, VYR_PIXELFORMAT_INDEX4MSB});
  for (VYR_PixelFormat format : formats) {
    SCOPED_TRACE(VYR_GetPixelFormatName(format));
    Picture surface = Empty(9, 3, format);
    // Full and empty channels are exact in formats of any depth, so the colour must come back
    // unchanged.
    VYR_Color c = {255, 0, 255, 255};
    // A palette can only return colours it holds. Entry 1 exists even in a palette of two.
    if (Indexed(format)) c = VYR_GetSurfacePalette(surface.get())->colors[1];
    ASSERT_TRUE(VYR_WriteSurfacePixel(surface.get(), 5, 1, c.r, c.g, c.b, c.a)) << VYR_GetError();
    // Pixel 5 alone may have the colour. With one bit per pixel it shares its byte with pixels 0
    // to 7, which the write must leave as they were.
    for (int x = 0; x < 9; x++) {
      uint8_t r, g, b, a;
      ASSERT_TRUE(VYR_ReadSurfacePixel(surface.get(), x, 1, &r, &g, &b, &a)) << VYR_GetError();
      EXPECT_EQ(r == c.r && g == c.g && b == c.b && a == c.a, x == 5) << x;
    }
    float red;
    ASSERT_TRUE(VYR_ReadSurfacePixelFloat(surface.get(), 5, 1, &red, nullptr, nullptr, nullptr));
    EXPECT_NEAR(red, c.r / 255.f, 0.01f);
  }
  Picture surface = Empty(2, 2, VYR_PIXELFORMAT_RGB24);
  // Starts at 7 so that the 0 expected below shows that a failed read clears its output. Column 2
  // is the first outside a width of 2.
  uint8_t r = 7;
  EXPECT_FALSE(VYR_ReadSurfacePixel(surface.get(), 2, 0, &r, nullptr, nullptr, nullptr));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'x' is invalid");
  EXPECT_EQ(r, 0);
  EXPECT_TRUE(VYR_WriteSurfacePixelFloat(surface.get(), 0, 0, 1.5f, -0.2f, 0.5f, 1));
  // Values beyond 0 to 1 are clamped, and 0.5 * 255 = 127.5 becomes 0x80. The length is given
  // because the string holds a zero byte, which would end it early.
  EXPECT_EQ(PixelBytes(surface.get(), 0, 0), std::string("\xFF\x00\x80", 3));
}

TEST(Flips, MirrorEveryPixelSize) {
  for (VYR_PixelFormat format : kDrawable) {
    SCOPED_TRACE(VYR_GetPixelFormatName(format));
    Picture before = Noise(5, 4, format);
    // Bit 1 of the mode mirrors columns and bit 2 rows. Mode 3 does both, so the pixel at 0, 0
    // comes from 4, 3.
    for (int mode = 1; mode <= 3; mode++) {
      Picture after = Copy(before);
      ASSERT_TRUE(VYR_FlipSurface(after.get(), VYR_FlipMode(mode)));
      for (int y = 0; y < 4; y++)
        for (int x = 0; x < 5; x++)
          ASSERT_EQ(PixelBytes(after.get(), x, y),
                    PixelBytes(before.get(), mode & 1 ? 4 - x : x, mode & 2 ? 3 - y : y));
    }
  }
  // Two pixels share a byte here. Turning over the rows moves whole bytes and is allowed, while
  // mirroring within a row is refused.
  Picture bits = Noise(9, 2, VYR_PIXELFORMAT_INDEX4LSB);
  EXPECT_TRUE(VYR_FlipSurface(bits.get(), VYR_FLIP_VERTICAL));
  EXPECT_FALSE(VYR_FlipSurface(bits.get(), VYR_FLIP_HORIZONTAL));
  EXPECT_STREQ(VYR_GetError(), "That operation is not supported");
  EXPECT_FALSE(VYR_FlipSurface(bits.get(), VYR_FLIP_NONE));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'flip' is invalid");
}

// Rows of a window into a larger picture: what lies right of it once was turned over too.
TEST(Flips, StayInside) {
  Picture large = Noise(10, 4, VYR_PIXELFORMAT_INDEX8), before = Copy(large);
  // This surface uses the memory of the large one, four of its ten columns, with the large pitch.
  // It is declared later and so destroyed first, while that memory still exists.
  Picture part(VYR_CreateSurfaceFrom(4, 4, VYR_PIXELFORMAT_INDEX8, large->pixels, large->pitch));
  ASSERT_TRUE(VYR_FlipSurface(part.get(), VYR_FLIP_VERTICAL));
  // Column 0 lies in the window and must come from the last row; column 4 is the first outside and
  // must stay.
  EXPECT_EQ(PixelBytes(large.get(), 0, 0), PixelBytes(before.get(), 0, 3));
  EXPECT_EQ(PixelBytes(large.get(), 4, 0), PixelBytes(before.get(), 4, 0));
}

TEST(MultipliedAlpha, IsRoundedDown) {
  // A width of 37 is no multiple of 4, 8 or 16, so code that works on groups of pixels also has a
  // remainder to handle.
  Picture picture = Noise(37, 5, VYR_PIXELFORMAT_ARGB8888), before = Copy(picture);
  ASSERT_TRUE(VYR_PremultiplySurfaceAlpha(picture.get(), false));
  for (int y = 0; y < 5; y++)
    for (int x = 0; x < 37; x++) {
      uint32_t p = reinterpret_cast<uint32_t *>(Row(before.get(), y))[x];
      uint32_t q = reinterpret_cast<uint32_t *>(Row(picture.get(), y))[x], a = p >> 24;
      // Integer division drops the fraction before the channel is shifted back to its place: 200
      // at alpha 127 gives 25400 / 255 = 99, where rounding to nearest would give 100.
      auto channel = [=](int shift) { return (p >> shift & 255) * a / 255 << shift; };
      ASSERT_EQ(q, a << 24 | channel(16) | channel(8) | channel(0));
    }
  // In BGRA order the lowest byte is alpha, here 0, so every channel of the result must vanish
  // although blue and green are full.
  uint32_t pixel = 0xFFFF8000, result;  // RGBA4444 and floats take the long way
  ASSERT_TRUE(
      VYR_PremultiplyAlpha(1, 1, VYR_PIXELFORMAT_BGRA8888, &pixel, 4, VYR_PIXELFORMAT_RGBA8888, &result, 4, false));
  EXPECT_EQ(result, 0u);
  Picture wide = Empty(1, 1, VYR_PIXELFORMAT_RGBA128_FLOAT);
  VYR_WriteSurfacePixelFloat(wide.get(), 0, 0, 1, 0.5f, 0, 0.5f);
  ASSERT_TRUE(VYR_PremultiplySurfaceAlpha(wide.get(), true));
  float green;
  VYR_ReadSurfacePixelFloat(wide.get(), 0, 0, nullptr, &green, nullptr, nullptr);
  // Green 0.5 times alpha 0.5.
  EXPECT_FLOAT_EQ(green, 0.25f);
}

TEST(Rotations, MovePixelsByQuarterTurns) {
  // Deep pixels once lost their lower bits, and bright ones their colours.
  for (int i = 0; i < 11 * int(std::size(kDrawable)); i++) {
    // One counter runs through all formats and, for each, through -5 to 5 quarter turns. For
    // example i = 23 is format 2 with 23 % 11 - 5 = -4 turns.
    const int turns = i % 11 - 5;
    Picture source = Noise(5, 3, kDrawable[i / 11]);
    SCOPED_TRACE(VYR_GetPixelFormatName(source->format));
    VYR_SetSurfaceColorspace(source.get(), VYR_COLORSPACE_HDR10);
    Picture turned(VYR_RotateSurface(source.get(), float(turns * 90)));
    ASSERT_TRUE(turned) << VYR_GetError();
    // Folds negative turns into 0 to 3: -1 becomes 3, and so does -5. An odd result swaps width
    // and height.
    int q = turns & 3;
    ASSERT_EQ(turned->w, q & 1 ? 3 : 5);
    EXPECT_EQ(VYR_GetSurfaceColorspace(turned.get()), VYR_COLORSPACE_HDR10);
    for (int y = 0; y < turned->h; y++)
      for (int x = 0; x < turned->w; x++) {
        // Source column and row for each number of turns, clockwise. After one turn, the pixel at
        // 2, 0 comes from column 0, row 2 - 2 = 0. Entries for other turns may lie outside the
        // picture, but only the one at q is used.
        const int columns[] = {x, y, 4 - x, 4 - y}, rows[] = {y, 2 - x, 2 - y, x};
        ASSERT_EQ(PixelBytes(turned.get(), x, y), PixelBytes(source.get(), columns[q], rows[q])) << turns;
      }
  }
}

// Colours that sRGB has no room for were once lost, and so was the blending of clear ones.
TEST(Rotations, KeepColours) {
  for (VYR_PixelFormat format : kDrawable) {
    SCOPED_TRACE(VYR_GetPixelFormatName(format));
    Picture source = Empty(20, 20, format);
    if (Indexed(format)) VYR_SetSurfaceBlendMode(source.get(), VYR_BLEND_ALPHA);
    VYR_SetSurfaceColorspace(source.get(), VYR_COLORSPACE_HDR10);
    VYR_SetFloatProperty(VYR_GetSurfaceProperties(source.get()), VYR_PROP_SURFACE_SDR_WHITE_POINT, 400);
    // A single colour fills the picture, so mixing neighbours cannot change its middle, and even a
    // turn by 30 degrees must return the same bytes there.
    for (int i = 0; i < 400; i++) VYR_WriteSurfacePixel(source.get(), i % 20, i / 20, 230, 180, 50, 255);
    for (float angle : {30.f, 90.f}) {
      Picture turned(VYR_RotateSurface(source.get(), angle));
      ASSERT_TRUE(turned) << VYR_GetError();
      EXPECT_EQ(PixelBytes(turned.get(), turned->w / 2, turned->h / 2), PixelBytes(source.get(), 10, 10)) << angle;
      VYR_PropertiesID properties = VYR_GetSurfaceProperties(turned.get());
      // The default of 0 would show that the property was not carried over.
      EXPECT_EQ(VYR_GetFloatProperty(properties, VYR_PROP_SURFACE_SDR_WHITE_POINT, 0), 400);
      VYR_BlendMode mode;
      VYR_GetSurfaceBlendMode(turned.get(), &mode);
      if (Indexed(format)) EXPECT_EQ(mode, VYR_BLEND_ALPHA);
    }
  }
}

TEST(Rotations, TakeSurfacesWithoutPixels) {
  // Size, format and key are set but there is no pixel memory, so a rotation must not read from
  // the source unconditionally.
  Picture empty(VYR_CreateSurfaceFrom(10, 10, VYR_PIXELFORMAT_RGB565, nullptr, 0));
  VYR_SetSurfaceColorKey(empty.get(), true, 5);
  Picture turned(VYR_RotateSurface(empty.get(), 45));
  EXPECT_TRUE(turned) << VYR_GetError();
}

TEST(Rotations, SurroundThePictureWithNothing) {
  for (VYR_PixelFormat format :
       {VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_XRGB8888, VYR_PIXELFORMAT_RGB565, VYR_PIXELFORMAT_INDEX8}) {
    SCOPED_TRACE(VYR_GetPixelFormatName(format));
    Picture source = Empty(20, 20, format);
    uint32_t red = VYR_MapSurfaceRGBA(source.get(), 255, 0, 0, 255),
             key = VYR_MapSurfaceRGBA(source.get(), 0, 0, 255, 255);
    VYR_FillSurfaceRect(source.get(), nullptr, red);
    // Without an alpha channel only a key can mark the empty corners, so it is a colour other than
    // that of the picture.
    if (format != VYR_PIXELFORMAT_ARGB8888) VYR_SetSurfaceColorKey(source.get(), true, key);
    VYR_SetFloatProperty(VYR_GetSurfaceProperties(source.get()), VYR_PROP_SURFACE_ROTATION, 90);
    Picture turned(VYR_RotateSurface(source.get(), 45));
    ASSERT_TRUE(turned) << VYR_GetError();
    // The diagonal of a square of 20 is 20 * 1.414 = 28.3.
    EXPECT_EQ(turned->w, 28);
    EXPECT_EQ(VYR_GetFloatProperty(VYR_GetSurfaceProperties(turned.get()), VYR_PROP_SURFACE_ROTATION, 0), 45);
    Picture screen = Empty(28, 28, VYR_PIXELFORMAT_XRGB8888);
    VYR_FillSurfaceRect(screen.get(), nullptr, 0x123456);
    ASSERT_TRUE(VYR_BlitSurface(turned.get(), nullptr, screen.get(), nullptr)) << VYR_GetError();
    // The top byte of this format is no colour and is masked out before comparing.
    auto pixel = [&](int x, int y) { return reinterpret_cast<uint32_t *>(Row(screen.get(), y))[x] & 0xFFFFFF; };
    EXPECT_EQ(pixel(0, 0), 0x123456u);
    EXPECT_EQ(pixel(27, 27), 0x123456u);
    uint32_t middle = pixel(14, 14);
    EXPECT_NE(middle, 0x123456u);
    // Both points lie 10 from the centre along an axis, inside the turned square, whose corners
    // reach about 14. The corners of the screen are about 28 away when both axes are added, well
    // outside. Comparing with the middle instead of pure red allows for palettes that lack it.
    EXPECT_EQ(pixel(14, 4), middle);
    EXPECT_EQ(pixel(4, 14), middle);
  }
}
