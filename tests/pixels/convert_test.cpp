// Conversion of pixels and surfaces.
#include "pictures.h"

// Ten pixels take 40 bytes of a 48-byte source row, leaving 8 that must not be copied. The
// destination is tried with the same gap and with rows that touch.
TEST(Conversions, CopyOnlyTheRowsThemselves) {
  // The bytes right of the picture once were overwritten.
  uint8_t from[3 * 48], to[3 * 48];
  // 144 bytes, each with a different value and none equal to 0xEE up to there, so a stray copy
  // can't pass for untouched memory.
  for (int i = 0; i < int(sizeof from); i++) from[i] = uint8_t(i);
  for (int pitch : {48, 40}) {
    memset(to, 0xEE, sizeof to);
    ASSERT_TRUE(VYR_ConvertPixels(10, 3, VYR_PIXELFORMAT_XRGB8888, from, 48, VYR_PIXELFORMAT_XRGB8888, to, pitch));
    for (int y = 0; y < 3; y++) EXPECT_EQ(memcmp(from + y * 48, to + y * pitch, 40), 0);
    // The first byte behind the last row, which is inside the buffer for both pitches: 2 * 48 + 40
    // = 136 and 2 * 40 + 40 = 120, of 144.
    EXPECT_EQ(to[2 * pitch + 40], 0xEE);
  }
  // Thirteen pixels of four bits need 6.5 bytes, rounded up to 7, which is also the tightest
  // pitch.
  ASSERT_TRUE(VYR_ConvertPixels(13, 2, VYR_PIXELFORMAT_INDEX4LSB, from, 48, VYR_PIXELFORMAT_INDEX4LSB, to, 7));
  EXPECT_EQ(memcmp(to + 7, from + 48, 7), 0);
  // A negative width counts as nothing to do and succeeds.
  EXPECT_TRUE(VYR_ConvertPixels(-9, 3, VYR_PIXELFORMAT_YUY2, from, 48, VYR_PIXELFORMAT_NV12, to, 48));
  // Two arguments are wrong here, and the source pitch is the one reported, ahead of the null
  // destination.
  EXPECT_FALSE(VYR_ConvertPixels(1, 1, VYR_PIXELFORMAT_XRGB8888, from, 0, VYR_PIXELFORMAT_XRGB8888, nullptr, 0));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'src_pitch' is invalid");
}

// From each format to each other and back: as good as the narrower one.
TEST(Conversions, ConnectAllFormats) {
  // Pairs with an indexed side are left out, since their colours depend on a palette.
  for (VYR_PixelFormat from : kDrawable)
    for (VYR_PixelFormat to : kDrawable) {
      if (Indexed(to) || Indexed(from)) continue;
      SCOPED_TRACE(std::string(VYR_GetPixelFormatName(from)) + " to " + VYR_GetPixelFormatName(to));
      Picture source = Noise(7, 5, from);
      Picture converted(VYR_ConvertSurface(source.get(), to));
      ASSERT_TRUE(converted) << VYR_GetError();
      // RGB332 has two bits of blue, so its levels lie 255 / 3 = 85 apart, and 86 allows one such
      // step plus one for rounding. Formats of three bytes or more must come within 3.
      bool rough = Bytes(from) <= 2 || Bytes(to) <= 2;
      for (int y = 0; y < 5; y++)
        for (int x = 0; x < 7; x++) {
          uint8_t p[4], q[4];
          ASSERT_TRUE(VYR_ReadSurfacePixel(source.get(), x, y, &p[0], &p[1], &p[2], &p[3]));
          ASSERT_TRUE(VYR_ReadSurfacePixel(converted.get(), x, y, &q[0], &q[1], &q[2], &q[3]));
          // Bits 16 to 19 of a format's number are its layout. Pairs that are skipped here still
          // have to convert and be readable; only their colours aren't compared.
          bool deep = Bits(from) == 32 && (from >> 16 & 15) == 7, deeper = Bits(to) == 32 && (to >> 16 & 15) == 7;
          if (deep || deeper) continue;  // HDR10: another brightness
          // Alpha, the fourth value, is read but not compared, as many formats can't hold it.
          for (int i = 0; i < 3; i++) ASSERT_NEAR(p[i], q[i], rough ? 86 : 3);
        }
    }
}

// Padding once held what had been in that memory before.
TEST(Conversions, LeaveNoOldBytes) {
  // 50 * 50 * 4 is 10000, the whole surface. It is freed at the end of this statement, so the
  // conversion that follows is likely to get the same dirty memory for its result. Allocating
  // anything in between would weaken the test.
  memset(Empty(50, 50, VYR_PIXELFORMAT_XRGB8888)->pixels, 0xEE, 10000);
  Picture result(VYR_ConvertSurface(Empty(50, 50, VYR_PIXELFORMAT_RGB24).get(), VYR_PIXELFORMAT_XRGB8888));
  ExpectSame(result.get(), Empty(50, 50, VYR_PIXELFORMAT_XRGB8888).get());
}

// The pixel in the middle is the key. In formats with alpha it must turn transparent, its
// neighbours stay opaque, and the result blends instead of carrying a key. Formats without alpha
// keep a key, translated to their own notation.
TEST(Conversions, TurnKeysIntoTransparency) {
  Picture source = Empty(3, 1, VYR_PIXELFORMAT_RGB565);
  reinterpret_cast<uint16_t *>(source->pixels)[1] = 0xF800;
  VYR_SetSurfaceColorKey(source.get(), true, 0xF800);
  VYR_SetSurfaceColorMod(source.get(), 255, 0, 0);
  for (VYR_PixelFormat format :
       {VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_BGRA4444, VYR_PIXELFORMAT_RGBA64, VYR_PIXELFORMAT_ABGR128_FLOAT}) {
    SCOPED_TRACE(VYR_GetPixelFormatName(format));
    Picture result(VYR_ConvertSurface(source.get(), format));
    ASSERT_TRUE(result) << VYR_GetError();
    EXPECT_FALSE(VYR_SurfaceHasColorKey(result.get()));
    VYR_BlendMode mode;
    VYR_GetSurfaceBlendMode(result.get(), &mode);
    EXPECT_EQ(mode, VYR_BLEND_ALPHA);
    uint8_t r, g, b, a;
    VYR_ReadSurfacePixel(result.get(), 1, 0, &r, &g, &b, &a);
    EXPECT_EQ(a, 0);
    VYR_ReadSurfacePixel(result.get(), 0, 0, &r, &g, &b, &a);
    EXPECT_EQ(a, 255);
    VYR_GetSurfaceColorMod(result.get(), &r, &g, &b);
    // With values up to 255, the difference is 255 only for exactly (255, 0, 0), so one check
    // proves that all three factors were carried over.
    EXPECT_EQ(r - g - b, 255);
  }
  uint32_t key;
  Picture opaque(VYR_ConvertSurface(source.get(), VYR_PIXELFORMAT_BGR24));
  ASSERT_TRUE(opaque && VYR_GetSurfaceColorKey(opaque.get(), &key));
  // Full red, 0xF800 in RGB565, is 0xFF in BGR24, whose red mask is the lowest byte.
  EXPECT_EQ(key, 0x0000FFu);  // bytes of a key were once taken for its value
}

// Brightness that was asked for once counted for video only, and the copy didn't tell of it.
TEST(Conversions, TakeTheBrightnessThatIsWanted) {
  Picture white = Empty(1, 1, VYR_PIXELFORMAT_XRGB8888);
  VYR_ClearSurface(white.get(), 1, 1, 1, 1);
  VYR_PropertiesID wanted = VYR_CreateProperties();
  // Starts at 0, so the first round only asks for some brightness; the second must then exceed the
  // first.
  uint32_t usual = 0;
  for (float nits : {203.f, 1000.f}) {
    VYR_SetFloatProperty(wanted, VYR_PROP_SURFACE_SDR_WHITE_POINT, nits);
    Picture bright(VYR_ConvertSurfaceAndColorspace(white.get(), VYR_PIXELFORMAT_XBGR2101010, nullptr,
                                                   VYR_COLORSPACE_HDR10, wanted));
    ASSERT_TRUE(bright) << VYR_GetError();
    // The low ten bits are the red of XBGR2101010.
    uint32_t level = *static_cast<uint32_t *>(bright->pixels) & 1023;
    EXPECT_GT(level, usual);
    usual = level;
    // White must come back as 1 whatever white point was asked for. That works only if the bright
    // surface tells of its own white point, as no properties are passed here.
    Picture linear(VYR_ConvertSurface(bright.get(), VYR_PIXELFORMAT_RGBA128_FLOAT));
    EXPECT_NEAR(*static_cast<float *>(linear->pixels), 1, 0.02);
    // Both the HDR surface and its linear copy must still know what white is; 0xFEFEFE allows for
    // a step of rounding.
    for (VYR_Surface *surface : {bright.get(), linear.get()}) {
      Picture back(VYR_ConvertSurface(surface, VYR_PIXELFORMAT_XRGB8888));
      EXPECT_GE(*static_cast<uint32_t *>(back->pixels) & 0xFFFFFF, 0xFEFEFEu);
    }
  }
  VYR_DestroyProperties(wanted);
}

TEST(Conversions, RespectPalettes) {
  Picture source = Noise(16, 16, VYR_PIXELFORMAT_INDEX8);
  VYR_SetSurfaceColorKey(source.get(), true, 3);
  // A copy has to keep the key as the index it was, along with the pixels.
  Picture copy = Copy(source);
  ExpectSame(copy.get(), source.get());
  uint32_t key;
  EXPECT_TRUE(VYR_GetSurfaceColorKey(copy.get(), &key));
  EXPECT_EQ(key, 3u);
  Picture same(VYR_ConvertSurface(source.get(), VYR_PIXELFORMAT_INDEX8));  // once in 256 colours of its own
  ExpectSame(same.get(), source.get());
  // The same pointer: without a palette of its own to use, the conversion shares the source's
  // rather than copying it. Changing the colours of one surface therefore changes the other.
  EXPECT_EQ(VYR_GetSurfacePalette(same.get()), VYR_GetSurfacePalette(source.get()));
  EXPECT_TRUE(VYR_SurfaceHasColorKey(same.get()));
  // A new palette in which no colours were set is refused as a destination.
  VYR_Palette *white = VYR_CreatePalette(256);
  EXPECT_EQ(VYR_ConvertSurfaceAndColorspace(source.get(), VYR_PIXELFORMAT_INDEX8, white, VYR_COLORSPACE_SRGB, 0),
            nullptr);
  EXPECT_STREQ(VYR_GetError(), "Empty destination palette");
  VYR_DestroyPalette(white);

  // A key beyond a smaller palette that came later.
  VYR_Palette *small = VYR_CreatePalette(2);
  // The order matters: 200 is a valid index when the key is set, and only the palette of two
  // colours that comes next puts it out of range. The conversion must cope with such a key.
  VYR_SetSurfaceColorKey(source.get(), true, 200);
  VYR_SetSurfacePalette(source.get(), small);
  // Gives up only the test's own hold on the palette; the surface still needs it for the
  // conversion that follows.
  VYR_DestroyPalette(small);
  EXPECT_TRUE(Picture(VYR_ConvertSurface(source.get(), VYR_PIXELFORMAT_ARGB8888)));

  // Video once missed the palette.
  Picture drawing = Noise(8, 8, VYR_PIXELFORMAT_INDEX4MSB);
  // Going to YUY2 directly and by way of XRGB8888 must give the same bytes: 8 rows of 8 pixels at
  // two bytes each, so 8 * 16.
  Picture colors(VYR_ConvertSurface(drawing.get(), VYR_PIXELFORMAT_XRGB8888));
  Picture frame(VYR_ConvertSurface(drawing.get(), VYR_PIXELFORMAT_YUY2));
  Picture expected(VYR_ConvertSurface(colors.get(), VYR_PIXELFORMAT_YUY2));
  ASSERT_TRUE(frame && expected) << VYR_GetError();
  EXPECT_EQ(memcmp(frame->pixels, expected->pixels, 8 * 16), 0);

  // The same comparison the other way: video to indices directly must match video to XRGB8888 to
  // indices.
  Picture indexes(VYR_ConvertSurface(frame.get(), VYR_PIXELFORMAT_INDEX8));
  ASSERT_TRUE(indexes) << VYR_GetError();
  Picture shown(VYR_ConvertSurface(frame.get(), VYR_PIXELFORMAT_XRGB8888));
  ExpectSame(indexes.get(), Picture(VYR_ConvertSurface(shown.get(), VYR_PIXELFORMAT_INDEX8)).get());

  // Palettes whose alphas are all 0 mean opaque colours.
  Picture old = Empty(1, 1, VYR_PIXELFORMAT_INDEX8);
  VYR_Color clear[256] = {};
  VYR_SetPaletteColors(VYR_GetSurfacePalette(old.get()), clear, 0, 256);
  Picture result(VYR_ConvertSurface(old.get(), VYR_PIXELFORMAT_ARGB8888));
  EXPECT_EQ(*reinterpret_cast<uint32_t *>(result->pixels), 0xFF000000);
  // The conversion reads these colours as opaque but must not write that back into the palette,
  // which belongs to the source.
  EXPECT_EQ(VYR_GetSurfacePalette(old.get())->colors[0].a, 0);
}

// A copy of a translucent sprite once drew opaque.
TEST(Conversions, KeepPalettesTranslucent) {
  Picture sprite = Empty(1, 1, VYR_PIXELFORMAT_INDEX8), page = Empty(1, 1, VYR_PIXELFORMAT_XRGB8888);
  VYR_Color half = {255, 255, 255, 128};
  VYR_SetPaletteColors(VYR_GetSurfacePalette(sprite.get()), &half, 0, 1);
  VYR_SetSurfaceBlendMode(sprite.get(), VYR_BLEND_ALPHA);
  // The temporary copy lives until the end of the whole statement, so it outlasts the blit. White
  // at alpha 128 over black gives about 128; had the copy lost its alpha, it would be 255.
  ASSERT_TRUE(VYR_BlitSurface(Copy(sprite).get(), nullptr, page.get(), nullptr));
  uint8_t red = 0;
  VYR_ReadSurfacePixel(page.get(), 0, 0, &red, nullptr, nullptr, nullptr);
  EXPECT_NEAR(red, 128, 1);
}

TEST(Conversions, CarryWhatBelongsToAPicture) {
  Picture source = Noise(9, 9, VYR_PIXELFORMAT_XRGB8888), icon = Noise(4, 4, VYR_PIXELFORMAT_XRGB8888);
  VYR_Rect clip = {1, 2, 3, 4}, after;
  VYR_SetSurfaceClipRect(source.get(), &clip);
  VYR_SetSurfaceRLE(source.get(), true);
  VYR_AddSurfaceAlternateImage(source.get(), icon.get());
  VYR_SetNumberProperty(VYR_GetSurfaceProperties(source.get()), "mine", 5);
  // Of the two properties, "mine" must reach the copy and this one must not.
  VYR_SetNumberProperty(VYR_GetSurfaceProperties(source.get()), "vyr2-compat.surface2", 5);
  Picture copy = Copy(source);
  ExpectSame(copy.get(), source.get());
  VYR_GetSurfaceClipRect(copy.get(), &after);
  EXPECT_EQ(memcmp(&clip, &after, sizeof clip), 0);
  EXPECT_TRUE(VYR_SurfaceHasRLE(copy.get()));
  EXPECT_TRUE(VYR_SurfaceHasAlternateImages(copy.get()));
  EXPECT_EQ(VYR_GetNumberProperty(VYR_GetSurfaceProperties(copy.get()), "mine", 0), 5);
  EXPECT_FALSE(VYR_HasProperty(VYR_GetSurfaceProperties(copy.get()), "vyr2-compat.surface2"));
  // Two formats with several pixels in a byte and one of eight bytes a pixel, so that copying
  // doesn't rely on common sizes.
  for (VYR_PixelFormat format : {VYR_PIXELFORMAT_INDEX1LSB, VYR_PIXELFORMAT_INDEX4MSB, VYR_PIXELFORMAT_RGBA64}) {
    Picture other = Noise(16, 5, format);
    ExpectSame(Copy(other).get(), other.get());
  }
}
