// The life of surfaces and their settings.
#include "pictures.h"
#include "tests/sweep.h"

// Clearing first keeps a message left by an earlier call from passing for this one. The loop makes
// the macro a single statement, so it can be the body of a for without braces.
#define EXPECT_ERROR(call, message)        \
  do {                                     \
    VYR_ClearError();                      \
    EXPECT_FALSE(call);                    \
    EXPECT_STREQ(VYR_GetError(), message); \
  } while (0)

// Rows are padded to four bytes: three RGB24 pixels take 9 and get 12, and 33 pixels of four bits
// take 17 and get 20. The check for zeros covers the padding too.
TEST(Surfaces, HavePaddedClearedRows) {
  const struct {
    int w, h;
    VYR_PixelFormat format;
    int pitch;
  } cases[] = {{3, 2, VYR_PIXELFORMAT_RGB24, 12},
               {3, 2, VYR_PIXELFORMAT_INDEX1MSB, 4},
               {33, 1, VYR_PIXELFORMAT_INDEX4LSB, 20},
               {1, 9, VYR_PIXELFORMAT_RGBA128_FLOAT, 16}};
  for (const auto &known : cases) {
    Picture surface(VYR_CreateSurface(known.w, known.h, known.format));
    ASSERT_TRUE(surface);
    EXPECT_EQ(surface->pitch, known.pitch);
    for (int i = 0; i < known.pitch * known.h; i++) EXPECT_EQ(static_cast<uint8_t *>(surface->pixels)[i], 0);
  }
  // A surface without area is no error: it exists, has no pixels, and carries the flag of memory
  // that belongs to the caller.
  Picture none(VYR_CreateSurface(0, 5, VYR_PIXELFORMAT_XRGB8888));
  ASSERT_TRUE(none);
  EXPECT_EQ(none->pixels, nullptr);
  EXPECT_TRUE(none->flags & VYR_SURFACE_CALLER_PIXELS);
}

// The hint changes three times a round, so a value remembered from the first surface would fail at
// the second. The other round asks the same after VYR_Quit, when the library has to start anew.
// Each surface is gone before that call, as it lives inside the inner loop.
TEST(Surfaces, FollowTheHintForTheirMemory) {
  for (int round = 0; round < 2; ++round) {
    for (const char *hint : {"0", "1", "0"}) {
      VYR_SetHint("VYR_SURFACE_MALLOC", hint);
      Picture surface(VYR_CreateSurface(3, 2, VYR_PIXELFORMAT_RGB24));
      ASSERT_TRUE(surface);
      EXPECT_EQ(!(surface->flags & VYR_SURFACE_ALIGNED), *hint == '1') << round;
    }
    VYR_Quit();
  }
}

TEST(Surfaces, RefuseImpossibleShapes) {
  // The first two rows have an unknown format as well, yet the message names the size, so sizes
  // are checked first. In the fifth, 0x20000000 pixels of four bytes make 2^31, one more than an
  // int holds, and a height of 0 doesn't excuse it. In the seventh the pitch of 2^18 is fine, but
  // 2^16 such rows make 2^34 bytes.
  const struct {
    int w, h;
    VYR_PixelFormat format;
    const char *message;
  } cases[] = {
      {-1, 1, VYR_PIXELFORMAT_UNKNOWN, "Parameter 'width' is invalid"},
      {1, -1, VYR_PIXELFORMAT_UNKNOWN, "Parameter 'height' is invalid"},
      {1, 1, VYR_PIXELFORMAT_UNKNOWN, "Parameter 'format' is invalid"},
      {0x40000000, 1, VYR_PIXELFORMAT_XRGB8888, "width * bpp would overflow"},
      {0x20000000, 0, VYR_PIXELFORMAT_XRGB8888, "width * bpp would overflow"},  // a negative pitch once
      {0x7FFFFFFF, 1, VYR_PIXELFORMAT_RGB565, "aligning pitch would overflow"},
      {0x10000, 0x10000, VYR_PIXELFORMAT_XRGB8888, "height * pitch would overflow"},
      {0x60000000, 1, VYR_PIXELFORMAT_YUY2, "width * 4 would overflow"},  // the same
  };
  for (const auto &known : cases) EXPECT_ERROR(VYR_CreateSurface(known.w, known.h, known.format), known.message);

  char pixels[400];
  // Ten pixels of four bytes need 40, so 39 is one short and 40 just fits. A pitch of 0 is refused
  // with pixels and accepted without.
  EXPECT_ERROR(VYR_CreateSurfaceFrom(10, 10, VYR_PIXELFORMAT_XRGB8888, pixels, 39), "Parameter 'pitch' is invalid");
  EXPECT_ERROR(VYR_CreateSurfaceFrom(10, 10, VYR_PIXELFORMAT_XRGB8888, pixels, 0), "Parameter 'pitch' is invalid");
  Picture tight(VYR_CreateSurfaceFrom(10, 10, VYR_PIXELFORMAT_XRGB8888, pixels, 40));
  Picture empty(VYR_CreateSurfaceFrom(10, 10, VYR_PIXELFORMAT_XRGB8888, nullptr, 0));
  EXPECT_TRUE(tight && empty);
}

TEST(Surfaces, RememberHowToBeCopied) {
  Picture surface = Empty(4, 4, VYR_PIXELFORMAT_ARGB8888);
  VYR_BlendMode mode;
  EXPECT_TRUE(VYR_GetSurfaceBlendMode(surface.get(), &mode));
  EXPECT_EQ(mode, VYR_BLEND_ALPHA);
  for (VYR_BlendMode wanted : {VYR_BLEND_NONE, VYR_BLEND_ADD, VYR_BLEND_MODULATE, VYR_BLEND_MULTIPLY,
                               VYR_BLEND_ALPHA_PREMULTIPLIED, VYR_BLEND_ADD_PREMULTIPLIED}) {
    EXPECT_TRUE(VYR_SetSurfaceBlendMode(surface.get(), wanted));
    VYR_GetSurfaceBlendMode(surface.get(), &mode);
    EXPECT_EQ(mode, wanted);
  }
  EXPECT_ERROR(VYR_SetSurfaceBlendMode(surface.get(), VYR_BLEND_INVALID), "Parameter 'blendMode' is invalid");
  // A refused mode doesn't leave the former one in place: the surface falls back to
  // VYR_BLEND_NONE, though VYR_BLEND_ADD_PREMULTIPLIED was set last.
  EXPECT_ERROR(VYR_SetSurfaceBlendMode(surface.get(), VYR_BlendMode(3)), "That operation is not supported");
  VYR_GetSurfaceBlendMode(surface.get(), &mode);
  EXPECT_EQ(mode, VYR_BLEND_NONE);

  uint8_t r = 0, g = 0, b = 0, a = 0;
  EXPECT_TRUE(VYR_SetSurfaceColorMod(surface.get(), 1, 2, 3) && VYR_SetSurfaceAlphaMod(surface.get(), 4));
  EXPECT_TRUE(VYR_GetSurfaceColorMod(surface.get(), &r, &g, &b) && VYR_GetSurfaceAlphaMod(surface.get(), &a));
  // Packed into one number, so a single comparison also notices channels that changed places.
  EXPECT_EQ(r << 24 | g << 16 | b << 8 | a, 0x01020304);
  // Even without a surface the output is written: r held 1 and becomes 255, which changes nothing
  // when multiplied in. The null pointers show that a caller may ask for one channel alone.
  EXPECT_ERROR(VYR_GetSurfaceColorMod(nullptr, &r, nullptr, nullptr), "Parameter 'surface' is invalid");
  EXPECT_EQ(r, 255);

  // Not 0, so that the failing call can be seen to overwrite it.
  uint32_t key = 7;
  EXPECT_ERROR(VYR_GetSurfaceColorKey(surface.get(), &key), "Surface doesn't have a colorkey");
  EXPECT_EQ(key, 0u);
  EXPECT_TRUE(VYR_SetSurfaceColorKey(surface.get(), true, 0x123456));
  EXPECT_TRUE(VYR_GetSurfaceColorKey(surface.get(), &key));
  EXPECT_EQ(key, 0x123456u);
}

TEST(Surfaces, NestLocks) {
  Picture surface = Empty(4, 4, VYR_PIXELFORMAT_RGB565), other = Empty(4, 4, VYR_PIXELFORMAT_RGB565);
  // One unlock too many must not count. If it took the depth to -1, two locks and an unlock would
  // bring it to 0, and the surface would no longer be marked as locked below.
  VYR_UnlockSurface(surface.get());
  EXPECT_TRUE(VYR_LockSurface(surface.get()) && VYR_LockSurface(surface.get()));
  VYR_UnlockSurface(surface.get());
  EXPECT_TRUE(surface->flags & VYR_SURFACE_LOCKED);
  EXPECT_ERROR(VYR_BlitSurface(other.get(), nullptr, surface.get(), nullptr),
               "Surfaces must not be locked during blit");
  VYR_UnlockSurface(surface.get());
  EXPECT_FALSE(surface->flags & (VYR_SURFACE_LOCKED | VYR_SURFACE_MUST_LOCK));
  EXPECT_TRUE(VYR_BlitSurface(other.get(), nullptr, surface.get(), nullptr));
}

TEST(Surfaces, TakeFittingPalettes) {
  Picture bitmap = Empty(4, 4, VYR_PIXELFORMAT_INDEX4LSB), rgb = Empty(4, 4, VYR_PIXELFORMAT_RGB565);
  VYR_Palette *palette = VYR_CreatePalette(256);
  EXPECT_ERROR(VYR_SetSurfacePalette(bitmap.get(), palette), "Palette doesn't match surface format");
  EXPECT_ERROR(VYR_SetSurfacePalette(rgb.get(), palette), "Surface doesn't use a palette");
  EXPECT_ERROR(VYR_CreateSurfacePalette(rgb.get()), "The surface is not indexed format");
  // Four bits hold the indices 0 to 15, so 16 is the first key that can't occur.
  EXPECT_ERROR(VYR_SetSurfaceColorKey(bitmap.get(), true, 16), "Parameter 'key' is invalid");
  Picture byte(VYR_CreateSurface(4, 4, VYR_PIXELFORMAT_INDEX8));
  EXPECT_TRUE(VYR_SetSurfacePalette(byte.get(), palette));
  // The surface took a reference of its own, which brought the count to 2; this gives up the first
  // one, and the palette lives on with 1.
  VYR_DestroyPalette(palette);
  EXPECT_EQ(VYR_GetSurfacePalette(byte.get())->refcount, 1);
  Picture two(VYR_CreateSurface(4, 4, VYR_PIXELFORMAT_INDEX1MSB));
  palette = VYR_CreateSurfacePalette(two.get());
  // A fresh palette of two colours starts with white, then black.
  EXPECT_EQ(palette->colors[0].r, 255);
  EXPECT_EQ(palette->colors[1].r, 0);
}

TEST(Surfaces, ClipInsideThemselves) {
  Picture surface = Empty(100, 100, VYR_PIXELFORMAT_INDEX8);
  // Ten columns and ten rows lie outside, so what remains is 10 by 10 at the origin. The sums
  // below are 0 + 0 and 10 + 10.
  VYR_Rect rect = {-10, -10, 20, 20}, clip;
  EXPECT_TRUE(VYR_SetSurfaceClipRect(surface.get(), &rect));
  EXPECT_TRUE(VYR_GetSurfaceClipRect(surface.get(), &clip));
  EXPECT_EQ(clip.x + clip.y, 0);
  EXPECT_EQ(clip.w + clip.h, 20);
  // Wholly outside, so the call returns false, yet the clip is replaced and not kept. Its width is
  // the surface's right edge less the left of the rectangle, 100 - 200. Code that reads a clip
  // must be ready for a negative size.
  rect = {200, 0, 5, 5};
  EXPECT_FALSE(VYR_SetSurfaceClipRect(surface.get(), &rect));
  EXPECT_TRUE(VYR_GetSurfaceClipRect(surface.get(), &clip));
  EXPECT_EQ(clip.x, 200);
  EXPECT_EQ(clip.w, -100);
  // Nothing can be drawn then.
  EXPECT_TRUE(VYR_FillSurfaceRect(surface.get(), nullptr, 255));
  Picture noise = Noise(100, 100, VYR_PIXELFORMAT_INDEX8);
  EXPECT_TRUE(VYR_BlitSurface(noise.get(), nullptr, surface.get(), nullptr));
  // Both the fill and the blit reported success, and neither may have changed a byte.
  ExpectSame(surface.get(), Empty(100, 100, VYR_PIXELFORMAT_INDEX8).get());
}

TEST(Surfaces, KeepAlternateImages) {
  Picture icon = Empty(32, 32, VYR_PIXELFORMAT_ARGB8888);
  VYR_Surface *large = VYR_CreateSurface(64, 64, VYR_PIXELFORMAT_ARGB8888);
  EXPECT_TRUE(VYR_AddSurfaceAlternateImage(icon.get(), large));
  VYR_DestroySurface(large);  // the icon still has it
  EXPECT_ERROR(VYR_AddSurfaceAlternateImage(icon.get(), nullptr), "Parameter 'image' is invalid");
  int count;
  // The list begins with the surface itself, so one alternate makes a count of 2, and a null
  // follows that the count leaves out. The array is the caller's to free; the surfaces in it are
  // not.
  VYR_Surface **images = VYR_GetSurfaceImages(icon.get(), &count);
  ASSERT_TRUE(images);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(images[0], icon.get());
  EXPECT_EQ(images[1]->w, 64);
  EXPECT_EQ(images[2], nullptr);
  VYR_FreeMemory(images);
  VYR_RemoveSurfaceAlternateImages(icon.get());
  EXPECT_FALSE(VYR_SurfaceHasAlternateImages(icon.get()));
}

// They were freed twice, and later before their clean-ups had seen them.
TEST(Surfaces, MayBeDestroyedByTheirProperties) {
  VYR_Surface *surface = VYR_CreateSurface(4, 4, VYR_PIXELFORMAT_XRGB8888);
  // Runs in the middle of VYR_DestroySurface. The last pixel must still be readable then, and the
  // call it makes for the same surface must not free it a second time. Without captures, the
  // lambda can serve as a plain function pointer.
  auto destroy = [](void *, void *value) {
    uint8_t r, g, b, a;
    EXPECT_TRUE(VYR_ReadSurfacePixel(static_cast<VYR_Surface *>(value), 3, 3, &r, &g, &b, &a)) << VYR_GetError();
    VYR_DestroySurface(static_cast<VYR_Surface *>(value));
  };
  VYR_SetPointerPropertyWithCleanup(VYR_GetSurfaceProperties(surface), "own", surface, destroy, nullptr);
  VYR_DestroySurface(surface);
}

// What they knew of their formats was once freed then.
TEST(Surfaces, SurviveTheEndOfTheLibrary) {
  // Made before the library ends and used after, through a blit, a copy and at last their
  // destruction when the test returns.
  Picture picture = Noise(9, 9, VYR_PIXELFORMAT_XRGB8888), screen = Empty(9, 9, VYR_PIXELFORMAT_XRGB8888);
  VYR_Quit();
  ASSERT_TRUE(VYR_BlitSurface(picture.get(), nullptr, screen.get(), nullptr)) << VYR_GetError();
  ExpectSame(picture.get(), screen.get());
  ExpectSame(picture.get(), Copy(picture).get());
}

TEST(Surfaces, SurviveEveryLackOfMemory) {
  SweepAllocations([] {
    VYR_Surface *picture = VYR_CreateSurface(9, 9, VYR_PIXELFORMAT_RGB565);
    VYR_Surface *image = VYR_CreateSurface(20, 20, VYR_PIXELFORMAT_INDEX8);
    VYR_Surface *copies[4] = {};
    // The chain stops at the first step that fails, so no later one is given a null made by an
    // earlier one. Near the end, picture is marked for RLE, read by one blit and then written by
    // another, so its encoded form has to be made and given up again under the same shortage.
    bool done = picture && image && VYR_CreateSurfacePalette(image) && VYR_GetSurfaceProperties(picture) &&
                VYR_SetSurfaceColorKey(picture, true, 5) && VYR_AddSurfaceAlternateImage(picture, image) &&
                (copies[0] = VYR_ConvertSurface(picture, VYR_PIXELFORMAT_ARGB8888)) &&
                (copies[1] = VYR_ConvertSurface(copies[0], VYR_PIXELFORMAT_INDEX8)) &&
                (copies[2] = VYR_ScaleSurface(picture, 20, 5, VYR_SCALEMODE_LINEAR)) &&
                (copies[3] = VYR_RotateSurface(picture, 30)) && VYR_SetSurfaceRLE(picture, true) &&
                VYR_BlitSurface(picture, nullptr, copies[2], nullptr) &&
                VYR_BlitSurfaceScaled(copies[0], nullptr, picture, nullptr, VYR_SCALEMODE_LINEAR);
    // Reached however far the chain came; copies starts out as nulls, so steps that weren't taken
    // leave nothing stray here. The image is destroyed even when picture holds it as an alternate,
    // because this reference is separate.
    for (VYR_Surface *copy : copies) VYR_DestroySurface(copy);
    VYR_DestroySurface(picture);
    VYR_DestroySurface(image);
    return done;
  });
}
