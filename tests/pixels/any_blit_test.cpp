// Blits of every kind between surfaces of every format, with random settings. Some are refused, but none may change its
// source or draw outside the clip rectangle; and the sanitizers look on.
#include "pictures.h"

#define F(name) VYR_PIXELFORMAT_##name
// The index into this table is a draw modulo its length, so adding or removing an entry changes
// which formats the rounds pick.
static const VYR_PixelFormat kFormats[] = {
    F(INDEX1LSB),   F(INDEX1MSB),   F(INDEX2LSB),     F(INDEX2MSB),     F(INDEX4LSB),    F(INDEX4MSB),
    F(INDEX8),      F(RGB332),      F(XRGB4444),      F(XBGR4444),      F(XRGB1555),     F(XBGR1555),
    F(ARGB4444),    F(RGBA4444),    F(ABGR4444),      F(BGRA4444),      F(ARGB1555),     F(RGBA5551),
    F(ABGR1555),    F(BGRA5551),    F(RGB565),        F(BGR565),        F(XRGB8888),     F(RGBX8888),
    F(XBGR8888),    F(BGRX8888),    F(ARGB8888),      F(RGBA8888),      F(ABGR8888),     F(BGRA8888),
    F(XRGB2101010), F(XBGR2101010), F(ARGB2101010),   F(ABGR2101010),   F(RGB24),        F(BGR24),
    F(RGB48),       F(BGR48),       F(RGBA64),        F(ARGB64),        F(BGRA64),       F(ABGR64),
    F(RGB48_FLOAT), F(BGR48_FLOAT), F(RGBA64_FLOAT),  F(ARGB64_FLOAT),  F(BGRA64_FLOAT), F(ABGR64_FLOAT),
    F(RGB96_FLOAT), F(BGR96_FLOAT), F(RGBA128_FLOAT), F(ARGB128_FLOAT), F(YV12),         F(IYUV),
    F(YUY2),        F(UYVY),        F(NV12),          F(NV21)};

// The fixed seed repeats the same draws in each run, and one more draw anywhere shifts all that
// follow. Where several draws are arguments of one call, the compiler chooses their order, so
// another compiler may make other cases from the same seed.
static std::mt19937 generator(5);
// Gives 0 to limit - 1; the limit must be above zero, as it divides.
static int Below(int limit) { return int(generator() % unsigned(limit)); }
static bool OneIn(int chances) { return !Below(chances); }

static Picture AnySurface(VYR_PixelFormat format) {
  // Formats whose top four bits aren't 1, such as YV12, get no noise and keep what a new surface
  // holds.
  bool packed = format >> 28 == 1;
  Picture picture = packed ? Noise(1 + Below(40), 1 + Below(20), format, generator())
                           : Picture(VYR_CreateSurface(1 + Below(40), 1 + Below(20), format));
  VYR_Surface *surface = picture.get();
  const VYR_BlendMode modes[] = {VYR_BLEND_NONE,     VYR_BLEND_ALPHA,    VYR_BLEND_ADD,
                                 VYR_BLEND_MODULATE, VYR_BLEND_MULTIPLY, VYR_BLEND_ALPHA_PREMULTIPLIED};
  VYR_SetSurfaceBlendMode(surface, modes[Below(6)]);
  VYR_SetSurfaceColorspace(surface, OneIn(9) ? VYR_COLORSPACE_SRGB_LINEAR : VYR_COLORSPACE_SRGB);
  if (OneIn(3)) VYR_SetSurfaceColorMod(surface, uint8_t(Below(256)), 128, 255);
  if (OneIn(3)) VYR_SetSurfaceAlphaMod(surface, uint8_t(Below(256)));
  if (OneIn(3)) VYR_SetSurfaceColorKey(surface, true, uint32_t(Below(4)));
  if (OneIn(4)) VYR_SetSurfaceRLE(surface, true);
  // The surface is at most 40 by 20, while x runs from -10 to 49 and the width from 0 to 49, so
  // the clip may be empty or lie partly or wholly outside.
  VYR_Rect clip = {Below(60) - 10, Below(30) - 5, Below(50), Below(30)};
  if (OneIn(2)) VYR_SetSurfaceClipRect(surface, &clip);
  return picture;
}

static bool AnyBlit(VYR_Surface *from, const VYR_Rect *part, VYR_Surface *to, const VYR_Rect *place) {
  auto mode = VYR_ScaleMode(Below(3));
  // Cases 4 and 5 both end in the default, which gives the scaled blit two chances in six.
  switch (Below(6)) {
    case 0:
      return VYR_BlitSurfaceTiled(from, part, to, place);
    case 1:
      // Scales go from 0 to 4.875 in steps of an eighth.
      return VYR_BlitSurfaceTiledWithScale(from, part, float(Below(40)) / 8, mode, to, place);
    case 2:
      return VYR_BlitSurface9Grid(from, part, Below(9), Below(9), Below(9), Below(9), 1.5f, mode, to, place);
    case 3:
      return VYR_BlitSurface(from, part, to, place);
    default:
      return VYR_BlitSurfaceScaled(from, part, to, place, mode);
  }
}

static std::string Content(VYR_Surface *surface) {
  VYR_LockSurface(surface);  // it may be encoded
  std::string bytes(static_cast<char *>(surface->pixels), size_t(surface->h) * size_t(surface->pitch));
  VYR_UnlockSurface(surface);
  return bytes;
}

TEST(AnyBlits, KeepToTheirPlace) {
  // Widths and heights start at -2, so empty and negative rectangles occur too.
  auto any_rect = [] { return VYR_Rect{Below(60) - 20, Below(40) - 15, Below(60) - 2, Below(40) - 2}; };
  for (int round = 0; round < 3000; round++) {
    VYR_PixelFormat format = kFormats[Below(std::size(kFormats))], other = kFormats[Below(std::size(kFormats))];
    SCOPED_TRACE(std::string(VYR_GetPixelFormatName(format)) + " to " + VYR_GetPixelFormatName(other));
    Picture from = AnySurface(format), to = AnySurface(other);
    std::string source = Content(from.get()), before = Content(to.get());
    for (int i = 0; i < 3; i++) {
      VYR_Rect part = any_rect(), place = any_rect();
      // Without this, a message left by an earlier call would let a silent refusal pass the check
      // below.
      VYR_ClearError();
      bool drawn = AnyBlit(from.get(), OneIn(3) ? nullptr : &part, to.get(), OneIn(3) ? nullptr : &place);
      EXPECT_TRUE(drawn || *VYR_GetError());
    }
    ASSERT_EQ(Content(from.get()), source);
    // The check below needs pixels of whole bytes in one plane. Skipped rounds also miss the blit
    // at the end.
    if (other >> 28 != 1 || Bits(other) < 8) continue;
    std::string after = Content(to.get());
    VYR_Rect clip;
    VYR_GetSurfaceClipRect(to.get(), &clip);
    for (int y = 0; y < to->h; y++)
      for (int x = 0; x < to->w; x++) {
        // The far edges are exclusive: x = 5 with a width of 10 covers 5 to 14. An empty clip
        // leaves every pixel to be compared.
        if (x >= clip.x && x < clip.x + clip.w && y >= clip.y && y < clip.y + clip.h) continue;
        size_t at = size_t(y * to->pitch + x * Bytes(other)), bytes = size_t(Bytes(other));
        ASSERT_EQ(after.compare(at, bytes, before, at, bytes), 0) << x << ',' << y;
      }
    // This has to come last, since it may change the source that was compared above.
    AnyBlit(from.get(), nullptr, from.get(), nullptr);  // onto itself
  }
}
