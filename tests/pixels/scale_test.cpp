// Scaled and tiled blits: clipping, positions, and pictures in several sizes.
#include "pictures.h"

// Every kind of copy setting.
static void Decorate(VYR_Surface *surface, int kind) {
  // The bits of kind combine freely: the lowest two choose the blend mode, 4 tints, 8 fades and 16
  // sets a key. So 21 = 16 + 4 + 1 is alpha blending with a tint and a key.
  const VYR_BlendMode modes[] = {VYR_BLEND_NONE, VYR_BLEND_ALPHA, VYR_BLEND_ADD, VYR_BLEND_MODULATE};
  VYR_SetSurfaceBlendMode(surface, modes[kind & 3]);
  if (kind & 4) VYR_SetSurfaceColorMod(surface, 200, 90, 255);
  if (kind & 8) VYR_SetSurfaceAlphaMod(surface, 128);
  uint32_t key = 0;
  // Only one byte is copied, so the key is at most 255. In 8-bit formats it is the first pixel of
  // row 1 and therefore occurs in the picture. Wider pixels than four bytes keep the key 0.
  if (Bytes(surface->format) <= 4) memcpy(&key, Row(surface, 1), 1);
  if (kind & 16) VYR_SetSurfaceColorKey(surface, true, key);
}

// The greatest difference between two channels of two pictures.
static int Difference(const VYR_Surface *a, const VYR_Surface *b, const VYR_Rect &area) {
  int most = 0;
  // An area without width or height is never entered and counts as no difference, which lets
  // callers pass empty strips.
  for (int y = area.y; y < area.y + area.h; y++)
    for (int x = area.x; x < area.x + area.w; x++) {
      uint8_t p[4], q[4];
      VYR_ReadSurfacePixel(const_cast<VYR_Surface *>(a), x, y, &p[0], &p[1], &p[2], &p[3]);
      VYR_ReadSurfacePixel(const_cast<VYR_Surface *>(b), x, y, &q[0], &q[1], &q[2], &q[3]);
      for (int i = 0; i < 4; i++) most = std::max(most, std::abs(p[i] - q[i]));
    }
  return most;
}

// A clipped blit once sampled other positions than the whole one, and scaled all that stays hidden. Later its sprites
// lost their translucent colours, or made what lay below opaque.
TEST(ScaledBlits, ShowTheSameWhenClipped) {
  // A fixed seed repeats the same rectangles in each run. They are drawn inside braces, which are
  // evaluated from left to right, so their order does not depend on the compiler.
  std::mt19937 random(9);
  const VYR_PixelFormat sources[] = {VYR_PIXELFORMAT_INDEX4MSB, VYR_PIXELFORMAT_INDEX8,   VYR_PIXELFORMAT_RGB565,
                                     VYR_PIXELFORMAT_RGB24,     VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_XBGR8888,
                                     VYR_PIXELFORMAT_XRGB8888,  VYR_PIXELFORMAT_ARGB64};
  const VYR_PixelFormat destinations[] = {VYR_PIXELFORMAT_XRGB8888, VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_RGB24};
  for (VYR_PixelFormat from : sources)
    for (VYR_PixelFormat to : destinations)
      for (int kind = 0; kind < 32; kind++)
        for (VYR_ScaleMode mode : {VYR_SCALEMODE_NEAREST, VYR_SCALEMODE_LINEAR}) {
          Picture source = Noise(20, 15, from);
          Decorate(source.get(), kind);
          // Every third palette entry becomes half transparent, so that indexed sources have
          // translucent pixels as well.
          if (VYR_Palette *palette = VYR_GetSurfacePalette(source.get()))
            for (int i = 0; i < palette->ncolors; i += 3) {
              VYR_Color half = palette->colors[i];
              half.a = 128;
              VYR_SetPaletteColors(palette, &half, i, 1);
            }
          // Equal seeds give three equal targets: one drawn without a clip, one with it, and one
          // left alone to show what was there before.
          Picture whole = Noise(60, 40, to, 2), clipped = Noise(60, 40, to, 2), before = Noise(60, 40, to, 2);
          // The limits keep both rectangles inside their pictures: at most 5 + 14 = 19 of 20
          // columns and 2 + 13 = 15 rows in the source, 5 + 55 = 60 by 4 + 36 = 40 in the target.
          // Only the clip decides what is cut.
          VYR_Rect part = {int(random() % 6), 2, 1 + int(random() % 14), 1 + int(random() % 13)};
          VYR_Rect place = {5, 4, 1 + int(random() % 55), 1 + int(random() % 36)};
          VYR_Rect clip = {int(random() % 50), int(random() % 30), 1 + int(random() % 30), 1 + int(random() % 20)};
          ASSERT_TRUE(VYR_BlitSurfaceScaled(source.get(), &part, whole.get(), &place, mode)) << VYR_GetError();
          VYR_SetSurfaceClipRect(clipped.get(), &clip);
          ASSERT_TRUE(VYR_BlitSurfaceScaled(source.get(), &part, clipped.get(), &place, mode)) << VYR_GetError();
          // The random clip can reach past the picture, for example 49 + 30 = 79 of 60 columns. It
          // is read back so that the comparisons below stay within the pixels.
          VYR_GetSurfaceClipRect(clipped.get(), &clip);
          SCOPED_TRACE(std::string(VYR_GetPixelFormatName(from)) + " to " + VYR_GetPixelFormatName(to) + " kind " +
                       std::to_string(kind) + " mode " + std::to_string(mode));
          ASSERT_LE(Difference(whole.get(), clipped.get(), clip), 2);
          VYR_Rect above = {0, 0, 60, clip.y}, left = {0, clip.y, clip.x, clip.h};
          // Joining the two with a bitwise or gives 0 only if both are 0, so nothing may be drawn
          // above or to the left of the clip.
          ASSERT_EQ(Difference(before.get(), clipped.get(), above) | Difference(before.get(), clipped.get(), left), 0);
        }
}

TEST(ScaledBlits, CostWhatIsVisible) {
  Picture photo = Noise(1920, 1080, VYR_PIXELFORMAT_RGB565), screen = Empty(64, 48, VYR_PIXELFORMAT_XRGB8888);
  // A photo enlarged 32 times, 1920 * 32 = 61440, of which the screen shows 64 by 48 pixels.
  VYR_Rect zoomed = {-30000, -20000, 61440, 34560};  // the whole of it would need 8 gigabytes
  uint64_t start = VYR_GetTicksNS();
  for (int i = 0; i < 100; i++)
    ASSERT_TRUE(VYR_BlitSurfaceScaled(photo.get(), nullptr, screen.get(), &zoomed, VYR_SCALEMODE_LINEAR));
  // Ten seconds for a hundred blits, a wide limit that only work on the hidden parts should break.
  EXPECT_LT(VYR_GetTicksNS() - start, 10000000000u);
  // One more than 16 bits can hold; such a size must be refused with a message even though little
  // of it is visible.
  zoomed.w = 65536;
  EXPECT_FALSE(VYR_BlitSurfaceScaled(photo.get(), nullptr, screen.get(), &zoomed, VYR_SCALEMODE_NEAREST));
  EXPECT_STREQ(VYR_GetError(), "Size too large for scaling");
  EXPECT_FALSE(VYR_BlitSurfaceScaled(photo.get(), nullptr, screen.get(), nullptr, VYR_ScaleMode(3)));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'scaleMode' is invalid");
}

// Smooth edges once showed the key's own colour.
TEST(ScaledBlits, LeaveNoFringesAroundKeyedPictures) {
  Picture sprite = Empty(8, 8, VYR_PIXELFORMAT_XRGB8888), screen = Empty(40, 40, VYR_PIXELFORMAT_XRGB8888);
  VYR_FillSurfaceRect(sprite.get(), nullptr, 0xFF00FF);
  // A green square, two pixels away from the edges, on a ground in the key's colour.
  VYR_Rect middle = {2, 2, 4, 4};
  VYR_FillSurfaceRect(sprite.get(), &middle, 0x00FF00);
  VYR_SetSurfaceColorKey(sprite.get(), true, 0xFF00FF);
  ASSERT_TRUE(VYR_BlitSurfaceScaled(sprite.get(), nullptr, screen.get(), nullptr, VYR_SCALEMODE_LINEAR));
  // Green has neither red nor blue, while the key has both in full, so any mixing of the two would
  // leave a trace under this mask. The single index over 1600 pixels relies on rows without
  // padding.
  for (int i = 0; i < 1600; i++) ASSERT_EQ(reinterpret_cast<uint32_t *>(screen->pixels)[i] & 0xFF00FF, 0u);
  // The target is five times as large, so 20, 20 falls on sprite pixel 4, 4, within the square.
  // The corner after it lies on the key and stays untouched.
  EXPECT_EQ(reinterpret_cast<uint32_t *>(screen->pixels)[20 * 40 + 20], 0x00FF00u);
  EXPECT_EQ(reinterpret_cast<uint32_t *>(screen->pixels)[0], 0u);
}

// Copies keep the key, and have no pixels that lie between it and the picture. Colours that meet by chance in the key's
// are not lost.
TEST(ScaledCopies, LeaveNoFringesAroundKeyedPictures) {
  for (VYR_PixelFormat format :
       {VYR_PIXELFORMAT_XRGB8888, VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_BGR24, VYR_PIXELFORMAT_RGB565}) {
    for (bool turned : {false, true}) {
      SCOPED_TRACE(VYR_GetPixelFormatName(format));
      Picture sprite(VYR_CreateSurface(12, 12, format));
      uint8_t r, g, b, a;
      for (int i = 0; i < 144; i++) {
        // Columns and rows 2 to 9 are the picture, the left half red 0 and the right half red 255.
        // Where they meet, smoothing gives about 128, the red of the key around them, and those
        // pixels must still be drawn.
        bool inside = i % 12 > 1 && i % 12 < 10 && i > 23 && i < 120;
        VYR_WriteSurfacePixel(sprite.get(), i % 12, i / 12, inside ? i % 12 < 6 ? 0 : 255 : 128, 0, 0, 255);
      }
      VYR_SetSurfaceBlendMode(sprite.get(), VYR_BLEND_NONE);
      // The key is mapped through the format, which may not hold 128 exactly.
      VYR_SetSurfaceColorKey(sprite.get(), true, VYR_MapSurfaceRGB(sprite.get(), 128, 0, 0));
      Picture copy(turned ? VYR_RotateSurface(sprite.get(), 45)
                          : VYR_ScaleSurface(sprite.get(), 48, 48, VYR_SCALEMODE_LINEAR));
      ASSERT_TRUE(copy) << VYR_GetError();
      EXPECT_TRUE(VYR_SurfaceHasColorKey(copy.get()));
      Picture page = Empty(copy->w, copy->h, VYR_PIXELFORMAT_XRGB8888);
      VYR_FillSurfaceRect(page.get(), nullptr, 0x0000FF);
      ASSERT_TRUE(VYR_BlitSurface(copy.get(), nullptr, page.get(), nullptr)) << VYR_GetError();
      int middle = copy->h / 2, seen = 0;
      for (int i = 0; i < copy->w; i++) {
        VYR_ReadSurfacePixel(page.get(), i, middle, &r, &g, &b, &a);
        // Each pixel belongs either to the picture, without blue, or to the untouched page.
        // Anything half transparent would lie between the two.
        EXPECT_TRUE(b == 0 || (b == 255 && r == 0)) << i;
        seen += b == 0;
      }
      // The square is 8 pixels wide. Scaled by 4 it covers 32 of the middle row; turned by 45
      // degrees that row crosses its diagonal, 8 * 1.414 = 11.3.
      EXPECT_NEAR(seen, turned ? 11 : 32, 2);
    }
  }
}

// Rows that had been drawn already were once read again. 300 rows need several pieces.
TEST(ScaledBlits, CanDrawASurfaceOntoItself) {
  for (VYR_BlendMode blend : {VYR_BLEND_NONE, VYR_BLEND_ALPHA})
    for (VYR_ScaleMode mode : {VYR_SCALEMODE_NEAREST, VYR_SCALEMODE_LINEAR}) {
      // All three start equal. The expected picture is drawn from a separate source that stays
      // unchanged, which is what drawing within one surface must amount to.
      Picture expected = Noise(400, 300, VYR_PIXELFORMAT_ARGB8888), source = Copy(expected), both = Copy(expected);
      VYR_SetSurfaceBlendMode(source.get(), blend);
      VYR_SetSurfaceBlendMode(both.get(), blend);
      // Source and target overlap and the target is larger, so writing straight into the surface
      // would overwrite source rows that are still needed.
      VYR_Rect from = {10, 10, 200, 150}, to = {3, 4, 390, 290};
      ASSERT_TRUE(VYR_BlitSurfaceScaled(source.get(), &from, expected.get(), &to, mode));
      ASSERT_TRUE(VYR_BlitSurfaceScaled(both.get(), &from, both.get(), &to, mode));
      ExpectSame(both.get(), expected.get());
    }
}

TEST(ClippedBlits, KeepTheirPlace) {
  Picture source = Noise(10, 10, VYR_PIXELFORMAT_XRGB8888), screen = Empty(10, 10, VYR_PIXELFORMAT_XRGB8888);
  // The source begins 5 pixels before the picture. Cutting that off must move the target by the
  // same amount, so source pixel 0, 0 lands on 5, 5 and not on 0, 0.
  VYR_Rect from = {-5, -5, 10, 10}, to = {0, 0, 0, 0};
  ASSERT_TRUE(VYR_BlitSurface(source.get(), &from, screen.get(), &to));
  for (int y = 0; y < 10; y++)
    for (int x = 0; x < 10; x++)
      EXPECT_EQ(PixelBytes(screen.get(), x, y),
                x >= 5 && y >= 5 ? PixelBytes(source.get(), x - 5, y - 5) : std::string(4, '\0'));
  // Position plus size exceeds an int here. The plain blit has to succeed with nothing to draw,
  // while the scaled one may also fail, provided there is a message.
  from = {INT32_MAX, INT32_MIN, INT32_MAX, INT32_MAX};
  EXPECT_TRUE(VYR_BlitSurface(source.get(), &from, screen.get(), &from));
  EXPECT_TRUE(VYR_BlitSurfaceScaled(source.get(), nullptr, screen.get(), &from, VYR_SCALEMODE_NEAREST) ||
              *VYR_GetError());
}

TEST(TiledBlits, BeginEveryTileAtItsCorner) {
  Picture tile = Noise(3, 3, VYR_PIXELFORMAT_XRGB8888), floor = Empty(12, 9, VYR_PIXELFORMAT_XRGB8888);
  // Starts off the tile grid of the floor, and 10 is no multiple of 3, so the last tile in each
  // row is cut to one column. Counting starts at the corner of the area, hence x - 1 below.
  VYR_Rect area = {1, 1, 10, 7};
  ASSERT_TRUE(VYR_BlitSurfaceTiled(tile.get(), nullptr, floor.get(), &area));
  for (int y = 0; y < 9; y++)
    for (int x = 0; x < 12; x++) {
      bool inside = x >= 1 && x < 11 && y >= 1 && y < 8;
      EXPECT_EQ(PixelBytes(floor.get(), x, y),
                inside ? PixelBytes(tile.get(), (x - 1) % 3, (y - 1) % 3) : std::string(4, '\0'));
    }
  ASSERT_TRUE(VYR_BlitSurfaceTiledWithScale(tile.get(), nullptr, 2, VYR_SCALEMODE_NEAREST, floor.get(), &area));
  for (int y = 0; y < 7; y++)
    for (int x = 0; x < 10; x++)
      EXPECT_EQ(PixelBytes(floor.get(), x + 1, y + 1), PixelBytes(tile.get(), x % 6 / 2, y % 6 / 2));
  EXPECT_FALSE(VYR_BlitSurfaceTiledWithScale(tile.get(), nullptr, -1, VYR_SCALEMODE_NEAREST, floor.get(), &area));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'scale' is invalid");
  Picture nothing(VYR_CreateSurface(0, 3, VYR_PIXELFORMAT_XRGB8888));
  EXPECT_TRUE(VYR_BlitSurfaceTiled(nothing.get(), nullptr, floor.get(), nullptr));  // divided by zero once
}

TEST(NineGrids, KeepTheirCorners) {
  Picture frame = Noise(12, 14, VYR_PIXELFORMAT_RGB24), window = Empty(40, 30, VYR_PIXELFORMAT_RGB24);
  // Borders of 2 left, 3 right, 4 top and 5 bottom, copied at scale 1 while the middle stretches.
  ASSERT_TRUE(VYR_BlitSurface9Grid(frame.get(), nullptr, 2, 3, 4, 5, 1, VYR_SCALEMODE_NEAREST, window.get(), nullptr));
  for (int y = 0; y < 30; y++)
    for (int x = 0; x < 40; x++) {
      auto place = [](int i, int size, int source, int first, int last) {
        if (i < first) return i;
        // The far border is counted from the end: column 37 of 40 is 37 - 40 + 12 = 9, the first
        // of the last three in the frame.
        if (i >= size - last) return i - size + source;
        // The middle is stepped through in 16.16 fixed point, starting half a step in to sample at
        // pixel centres. Across, 7 source pixels spread over 35, so the step is (7 << 16) / 35 =
        // 13107. Column 36 gives (6553 + 34 * 13107) >> 16 = 6, thus source column 8, the last
        // before the border.
        int64_t step = (int64_t(source - first - last) << 16) / (size - first - last);
        return first + int((step / 2 + (i - first) * step) >> 16);
      };
      ASSERT_EQ(PixelBytes(window.get(), x, y),
                PixelBytes(frame.get(), place(x, 40, 12, 2, 3), place(y, 30, 14, 4, 5)));
    }
}

// Copies of the same size once failed, and so did turned ones.
TEST(ScaledSurfaces, MayHaveFewBits) {
  for (VYR_PixelFormat format : {VYR_PIXELFORMAT_INDEX1MSB, VYR_PIXELFORMAT_INDEX2LSB, VYR_PIXELFORMAT_INDEX4MSB}) {
    SCOPED_TRACE(VYR_GetPixelFormatName(format));
    // Nine pixels do not fill whole bytes in these formats, so turning by 180 degrees cannot
    // simply reverse the bytes of a row.
    Picture source = Noise(9, 9, format);
    VYR_SetSurfaceColorKey(source.get(), true, 1);
    Picture copy(VYR_ScaleSurface(source.get(), 9, 9, VYR_SCALEMODE_NEAREST)),
        turned(VYR_RotateSurface(source.get(), 180));
    ASSERT_TRUE(copy && turned) << VYR_GetError();
    EXPECT_EQ(copy->format, format);
    EXPECT_TRUE(VYR_SurfaceHasColorKey(copy.get()) && VYR_SurfaceHasColorKey(turned.get()));
    EXPECT_EQ(Difference(copy.get(), source.get(), {0, 0, 9, 9}), 0);
    // Two half turns must give back the source, which checks the turned picture without working
    // out its pixels here.
    Picture back(VYR_RotateSurface(turned.get(), 180));
    EXPECT_EQ(Difference(back.get(), source.get(), {0, 0, 9, 9}), 0);
  }
}

TEST(ScaledSurfaces, KeepTheirSettings) {
  Picture source = Noise(8, 8, VYR_PIXELFORMAT_INDEX8);
  VYR_SetSurfaceBlendMode(source.get(), VYR_BLEND_ADD);
  VYR_SetSurfaceAlphaMod(source.get(), 77);
  Picture scaled(VYR_ScaleSurface(source.get(), 4, 2, VYR_SCALEMODE_LINEAR));
  ASSERT_TRUE(scaled) << VYR_GetError();
  // The same palette object is expected, not one with equal colours.
  EXPECT_EQ(VYR_GetSurfacePalette(scaled.get()), VYR_GetSurfacePalette(source.get()));
  // Although linear scaling is asked for, the result is an unmixed source pixel, as palette
  // numbers cannot be averaged. Sampling at the centre gives 1.5 * 8 / 4 = 3 across and 1.5 * 8 /
  // 2 = 6 down.
  EXPECT_EQ(PixelBytes(scaled.get(), 1, 1), PixelBytes(source.get(), 3, 6));
  VYR_BlendMode mode;
  uint8_t alpha;
  VYR_GetSurfaceBlendMode(scaled.get(), &mode);
  VYR_GetSurfaceAlphaMod(scaled.get(), &alpha);
  EXPECT_EQ(mode, VYR_BLEND_ADD);
  EXPECT_EQ(alpha, 77);
  // The unnamed source lives until the end of this statement, long enough for the scaling call.
  // Its rows of 9 pixels grow to 30 while their number shrinks to 3.
  Picture bits(VYR_ScaleSurface(Noise(9, 9, VYR_PIXELFORMAT_INDEX2LSB).get(), 30, 3, VYR_SCALEMODE_NEAREST));
  EXPECT_TRUE(bits) << VYR_GetError();
}
