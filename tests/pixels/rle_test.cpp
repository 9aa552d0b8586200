// Run-length encoding must not be seen.
#include "pictures.h"

// A sprite with holes and translucent parts, the last rows empty.
static Picture Sprite(int width, int height, VYR_PixelFormat format, uint32_t key) {
  // Seeds depend only on the arguments and constants, so two calls with equal arguments give equal
  // sprites.
  Picture sprite = Noise(width, height, format, unsigned(width));
  std::mt19937 random(7);
  int bytes = Bytes(format);
  for (int y = 0; y < height; y++)
    for (int x = 0; x < width;) {
      // Most runs are 1 to 9 pixels long, some up to 400, more than one byte can count. Kind 0 is
      // the key, 1 is opaque and 2 keeps the noise with its random alpha.
      int run = 1 + int(random() % (random() % 4 ? 9 : 400)), kind = y > height - 3 ? 0 : int(random() % 3);
      for (; run && x < width; run--, x++) {
        uint8_t *pixel = Row(sprite.get(), y) + x * bytes;
        // Pixels of three bytes take the key with its high byte first. The other sizes copy the
        // leading bytes of the number itself, which are its low ones on little-endian machines.
        uint8_t key_bytes[3] = {uint8_t(key >> 16), uint8_t(key >> 8), uint8_t(key)};
        if (kind == 0) memcpy(pixel, bytes == 3 ? static_cast<void *>(key_bytes) : &key, size_t(bytes));
        if (kind == 1 && bytes == 4) *reinterpret_cast<uint32_t *>(pixel) |= 0xFF000000;
      }
    }
  return sprite;
}

static int Difference(const Picture &a, const Picture &b) {
  // Keeps the worst single channel, not a sum, so the limit in each case is a limit for every
  // pixel. Reading through the library makes pixels of any format comparable in 8 bits.
  int most = 0;
  for (int y = 0; y < a->h; y++)
    for (int x = 0; x < a->w; x++) {
      uint8_t p[4], q[4];
      VYR_ReadSurfacePixel(a.get(), x, y, &p[0], &p[1], &p[2], &p[3]);
      VYR_ReadSurfacePixel(b.get(), x, y, &q[0], &q[1], &q[2], &q[3]);
      for (int i = 0; i < 4; i++) most = std::max(most, std::abs(p[i] - q[i]));
    }
  return most;
}

struct Case {
  VYR_PixelFormat from, to;
  bool keyed, blended;
  // In 8-bit steps: one step of a five-bit channel is 255 / 31, about 8.2, hence 9, and one of a
  // four-bit channel is 255 / 15 = 17.
  int fade, rounding;  // the difference that rounding may make
};

// Cases that do not blend must match exactly, since they only copy or skip pixels.
static const Case kCases[] = {
    {VYR_PIXELFORMAT_INDEX8, VYR_PIXELFORMAT_INDEX8, true, false, 255, 0},
    {VYR_PIXELFORMAT_INDEX8, VYR_PIXELFORMAT_INDEX8, true, true, 100, 0},
    {VYR_PIXELFORMAT_RGB332, VYR_PIXELFORMAT_RGB332, true, true, 100, 0},
    {VYR_PIXELFORMAT_RGB565, VYR_PIXELFORMAT_RGB565, true, false, 255, 0},
    {VYR_PIXELFORMAT_RGB565, VYR_PIXELFORMAT_RGB565, true, false, 90, 0},  // fading needs blending
    {VYR_PIXELFORMAT_RGB565, VYR_PIXELFORMAT_RGB565, true, true, 90, 9},
    {VYR_PIXELFORMAT_XRGB1555, VYR_PIXELFORMAT_XRGB1555, true, true, 200, 9},
    {VYR_PIXELFORMAT_XRGB4444, VYR_PIXELFORMAT_XRGB4444, true, true, 128, 17},
    {VYR_PIXELFORMAT_RGB24, VYR_PIXELFORMAT_RGB24, true, true, 90, 2},
    {VYR_PIXELFORMAT_XRGB8888, VYR_PIXELFORMAT_XRGB8888, true, true, 90, 2},
    {VYR_PIXELFORMAT_XRGB8888, VYR_PIXELFORMAT_XRGB8888, true, false, 255, 0},
    {VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_ARGB8888, true, false, 255, 0},
    {VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_ARGB8888, true, true, 255, 2},
    {VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_ARGB8888, false, true, 255, 2},
    {VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_ABGR8888, false, true, 255, 2},
    {VYR_PIXELFORMAT_ABGR8888, VYR_PIXELFORMAT_XRGB8888, false, true, 255, 2},
    {VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_RGB565, false, true, 255, 9},
    {VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_XRGB1555, false, true, 255, 9},
    {VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_ARGB1555, false, true, 255, 9},
    {VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_XRGB8888, false, true, 77, 2},
    {VYR_PIXELFORMAT_ARGB2101010, VYR_PIXELFORMAT_ARGB2101010, false, true, 255, 0},
};

TEST(Encoding, IsInvisible) {
  for (const Case &c : kCases)
    for (int width : {1, 30, 700}) {
      SCOPED_TRACE(std::string(VYR_GetPixelFormatName(c.from)) + " to " + VYR_GetPixelFormatName(c.to));
      // The two differ only in the encoding that is switched on below; all other settings are
      // applied to both.
      Picture plain = Sprite(width, 20, c.from, 5), encoded = Sprite(width, 20, c.from, 5);
      for (VYR_Surface *sprite : {plain.get(), encoded.get()}) {
        VYR_SetSurfaceColorKey(sprite, c.keyed, 5);
        VYR_SetSurfaceBlendMode(sprite, c.blended ? VYR_BLEND_ALPHA : VYR_BLEND_NONE);
        VYR_SetSurfaceAlphaMod(sprite, uint8_t(c.fade));
      }
      VYR_SetSurfaceRLE(encoded.get(), true);
      // The whole sprite, a part that can cut through runs on both sides, and the last row. At
      // width 1 the second part is 1 / 2 = 0 wide, and the blit must still succeed.
      for (VYR_Rect part :
           {VYR_Rect{0, 0, width, 20}, VYR_Rect{width / 3, 4, width / 2, 9}, VYR_Rect{0, 19, width, 1}}) {
        VYR_Rect place = {2, 1, 0, 0};
        // Both targets start with the same noise, so pixels that are wrongly drawn or skipped show
        // up. The 4 spare columns and rows leave room around the sprite at 2, 1.
        Picture expected = Noise(width + 4, 24, c.to, 3), drawn = Noise(width + 4, 24, c.to, 3);
        ASSERT_TRUE(VYR_BlitSurface(plain.get(), &part, expected.get(), &place)) << VYR_GetError();
        ASSERT_TRUE(VYR_BlitSurface(encoded.get(), &part, drawn.get(), &place)) << VYR_GetError();
        ASSERT_LE(Difference(expected, drawn), c.rounding) << width;
      }
      // Locking brings the pixels back. They must equal the originals byte for byte, including
      // those that the key hides.
      ASSERT_TRUE(VYR_LockSurface(encoded.get()));
      ExpectSame(encoded.get(), plain.get());
      VYR_UnlockSurface(encoded.get());
    }
}

TEST(Encoding, FollowsEveryChange) {
  // The copy is taken before encoding is requested and serves as the reference. Each later change
  // is made to both.
  Picture sprite = Sprite(50, 9, VYR_PIXELFORMAT_XRGB8888, 5), plain = Copy(sprite);
  Picture screen = Empty(50, 9, VYR_PIXELFORMAT_XRGB8888), expected = Empty(50, 9, VYR_PIXELFORMAT_XRGB8888);
  VYR_SetSurfaceRLE(sprite.get(), true);
  VYR_SetSurfaceColorKey(sprite.get(), true, 5);
  VYR_SetSurfaceColorKey(plain.get(), true, 5);
  auto compare = [&] {
    // Both screens are refilled first, so that nothing from an earlier round can stand in for what
    // this one fails to draw.
    VYR_FillSurfaceRect(screen.get(), nullptr, 0xABCDEF);
    VYR_FillSurfaceRect(expected.get(), nullptr, 0xABCDEF);
    ASSERT_TRUE(VYR_BlitSurface(sprite.get(), nullptr, screen.get(), nullptr));
    ASSERT_TRUE(VYR_BlitSurface(plain.get(), nullptr, expected.get(), nullptr));
    ASSERT_EQ(Difference(screen, expected), 0);
  };
  compare();
  EXPECT_EQ(sprite->pixels, nullptr);  // it is encoded now
  EXPECT_TRUE(sprite->flags & VYR_SURFACE_MUST_LOCK);

  // A new key was once ignored, and a flip did nothing.
  uint32_t key = *reinterpret_cast<uint32_t *>(Row(plain.get(), 2)) & 0xFFFFFF;
  // The key is taken from a pixel of the plain copy, whose memory can still be read; the encoded
  // sprite has no pixels to look at. It makes other pixels transparent than the key 5 did, so the
  // old encoding no longer fits.
  VYR_SetSurfaceColorKey(sprite.get(), true, key);
  VYR_SetSurfaceColorKey(plain.get(), true, key);
  compare();
  // The flip has to reach the encoded pixels, and the next blit must use the turned rows.
  EXPECT_TRUE(VYR_FlipSurface(sprite.get(), VYR_FLIP_VERTICAL) && VYR_FlipSurface(plain.get(), VYR_FLIP_VERTICAL));
  compare();
  uint8_t r;
  // Reading a single pixel must also work on a sprite that a blit has just encoded.
  EXPECT_TRUE(VYR_ReadSurfacePixel(sprite.get(), 0, 0, &r, nullptr, nullptr, nullptr));

  // Scaled blits in between, clipped ones too, leave it encoded.
  compare();
  // Reaches beyond the screen of 50 by 9 on every side, so these blits are clipped.
  VYR_Rect large = {-20, -20, 300, 80};
  for (VYR_ScaleMode mode : {VYR_SCALEMODE_NEAREST, VYR_SCALEMODE_LINEAR})
    for (VYR_Surface *source : {sprite.get(), plain.get()}) {
      VYR_Surface *to = source == sprite.get() ? screen.get() : expected.get();
      ASSERT_TRUE(VYR_BlitSurfaceScaled(source, nullptr, to, &large, mode));
      ASSERT_TRUE(VYR_BlitSurfaceScaled(source, nullptr, to, nullptr, mode));
    }
  ASSERT_EQ(Difference(screen, expected), 0);
  EXPECT_EQ(sprite->pixels, nullptr);
  compare();

  // Drawn onto itself.
  VYR_Rect from = {0, 0, 20, 5}, to = {25, 3, 0, 0};
  // The sprite is source and target at once, so it has to be readable and writable in one call.
  // The areas do not overlap: columns 0 to 19 go to 25 to 44.
  EXPECT_TRUE(VYR_BlitSurface(sprite.get(), &from, sprite.get(), &to));
  EXPECT_TRUE(VYR_BlitSurface(plain.get(), &from, plain.get(), &to));
  compare();

  // A caller's pixels stay at hand; what was filled in was once not drawn.
  Picture own(VYR_CreateSurfaceFrom(50, 9, VYR_PIXELFORMAT_XRGB8888, plain->pixels, plain->pitch));
  // This surface shares the memory of the plain copy, so filling it changes that too. The copy is
  // declared earlier and outlives it.
  VYR_SetSurfaceRLE(own.get(), true);
  VYR_SetSurfaceColorKey(own.get(), true, 5);
  // Blitting before the fill gives the surface a chance to be encoded with the old pixels. The
  // second blit must show the new ones.
  EXPECT_TRUE(VYR_BlitSurface(own.get(), nullptr, screen.get(), nullptr));
  EXPECT_TRUE(VYR_FillSurfaceRect(own.get(), nullptr, 0x123456));
  EXPECT_TRUE(VYR_BlitSurface(own.get(), nullptr, screen.get(), nullptr));
  EXPECT_EQ(*reinterpret_cast<uint32_t *>(Row(screen.get(), 8)) & 0xFFFFFF, 0x123456u);
}
