// Textures of every format, filled in every way, look as surfaces of that format do when they are converted.
#include "tests/pixels/pictures.h"
#include "tests/sweep.h"

// The video formats that every test below covers through AllFormats. MJPG has a test of its own,
// and P010 is one that creating a texture refuses.
static const VYR_PixelFormat kVideo[] = {VYR_PIXELFORMAT_YV12, VYR_PIXELFORMAT_IYUV, VYR_PIXELFORMAT_NV12,
                                         VYR_PIXELFORMAT_NV21, VYR_PIXELFORMAT_YUY2, VYR_PIXELFORMAT_UYVY,
                                         VYR_PIXELFORMAT_YVYU};
// Formats of plain colours or indices have 1 in their top four bits; the video formats have
// another value there.
static bool IsVideo(VYR_PixelFormat format) { return format >> 28 != 1; }
static bool HasThreePlanes(VYR_PixelFormat format) {
  return format == VYR_PIXELFORMAT_YV12 || format == VYR_PIXELFORMAT_IYUV;
}
static bool HasTwoPlanes(VYR_PixelFormat format) {
  return format == VYR_PIXELFORMAT_NV12 || format == VYR_PIXELFORMAT_NV21;
}

static std::vector<VYR_PixelFormat> AllFormats() {
  std::vector<VYR_PixelFormat> formats(std::begin(kDrawable), std::end(kDrawable));
  formats.insert(formats.end(), std::begin(kVideo), std::end(kVideo));
  return formats;
}

static Picture Converted(const Picture &picture, VYR_PixelFormat format) {
  Picture converted(VYR_ConvertSurface(picture.get(), format));
  EXPECT_TRUE(converted) << VYR_GetPixelFormatName(format) << ": " << VYR_GetError();
  return converted;
}
// Noise in a video format begins as RGB noise and is converted, so its samples come from real
// colours. The same seed gives the same picture.
static Picture Sample(int width, int height, VYR_PixelFormat format, unsigned seed) {
  return IsVideo(format) ? Converted(Noise(width, height, VYR_PIXELFORMAT_XRGB8888, seed), format)
                         : Noise(width, height, format, seed);
}

// The same pixels with room between the rows.
struct Block {
  // The gap makes the pitch wider than the picture's own, so code that ignores the pitch it is
  // given takes bytes from the wrong places and the picture comes out shifted.
  explicit Block(const Picture &picture, int gap = 8) : pitch(picture->pitch + gap), h(picture->h) {
    // Room for the rows of Y and all chroma behind them. With a pitch of 31 and 17 rows these are
    // 527 bytes and twice 16 * 9, 815 in all, and 1116 are allocated.
    bytes.resize(size_t(pitch) * size_t(h + 1) * 2);
    EXPECT_TRUE(VYR_ConvertPixels(picture->w, h, picture->format, picture->pixels, picture->pitch, picture->format,
                                  bytes.data(), pitch));
  }
  const uint8_t *Y() const { return bytes.data(); }
  // What follows the rows of Y: the pairs of a format with two planes, or the first chroma plane
  // in the format's own order, which is V for YV12.
  const uint8_t *Chroma() const { return Y() + pitch * h; }
  // A chroma plane has half the rows, rounded up, so for 17 rows the second begins 9 chroma rows
  // after the first.
  const uint8_t *SecondChroma() const { return Chroma() + ChromaPitch() * ((h + 1) / 2); }
  // Rounded up too, 31 to 16. Pairs take twice this, 32, which is why Write passes 2 * chroma for
  // them.
  int ChromaPitch() const { return (pitch + 1) / 2; }

  std::vector<uint8_t> bytes;
  int pitch, h;
};

namespace {  // another file has a Canvas too
// Unlike a bare surface with a renderer, this one hands out its picture only through Result, which
// flushes first, so a test can't compare before the queued draws have arrived.
class Canvas {
 public:
  // renderer is declared before surface_, so an initialiser for it would run before the surface
  // exists. It is therefore set in the body.
  Canvas(int width, int height, VYR_PixelFormat format) : surface_(Empty(width, height, format)) {
    renderer = VYR_CreateSoftwareRenderer(surface_.get());
    EXPECT_TRUE(renderer) << VYR_GetError();
    // Nearest keeps each texel as it is, which the comparisons without tolerance need.
    VYR_SetDefaultTextureScaleMode(renderer, VYR_SCALEMODE_NEAREST);
  }
  // Runs before surface_ is destroyed, so the renderer never outlives the surface that it draws
  // into.
  ~Canvas() { VYR_DestroyRenderer(renderer); }

  VYR_Texture *Make(const Picture &like, VYR_TextureAccess access) {
    VYR_Texture *texture = VYR_CreateTexture(renderer, like->format, access, like->w, like->h);
    EXPECT_TRUE(texture) << VYR_GetPixelFormatName(like->format) << ": " << VYR_GetError();
    // Without blending the texture's colours replace the canvas's, whatever its alpha, and can be
    // compared directly.
    VYR_SetTextureBlendMode(texture, VYR_BLEND_NONE);
    // An indexed texture can't be drawn without a palette; it shares the one of the picture.
    if (VYR_Palette *palette = VYR_GetSurfacePalette(like.get())) VYR_SetTexturePalette(texture, palette);
    return texture;
  }
  // Draws at the left edge plus x, in its own size.
  void Draw(VYR_Texture *texture, float x = 0) {
    VYR_FRect place = {x, 0, float(texture->w), float(texture->h)};
    EXPECT_TRUE(VYR_RenderTexture(renderer, texture, nullptr, &place)) << VYR_GetError();
  }
  // The reference is to the live surface, so later draws change what a caller still holds.
  const Picture &Result() {
    EXPECT_TRUE(VYR_FlushRenderer(renderer)) << VYR_GetError();
    return surface_;
  }

  VYR_Renderer *renderer;

 private:
  Picture surface_;
};
}  // namespace

// The largest difference of a channel.
static int Difference(const Picture &a, const Picture &b, int x = 0) {
  int most = 0;
  for (int i = 0; i < b->w * b->h; ++i) {
    uint8_t p[3] = {}, q[3] = {};
    VYR_ReadSurfacePixel(a.get(), x + i % b->w, i / b->w, &p[0], &p[1], &p[2], nullptr);
    VYR_ReadSurfacePixel(b.get(), i % b->w, i / b->w, &q[0], &q[1], &q[2], nullptr);
    for (int c = 0; c < 3; ++c) most = std::max(most, abs(p[c] - q[c]));
  }
  return most;
}

// The order counts: the first test takes every way from kLock on for one that locks.
enum Way { kUpdate, kPlanes, kLock, kSurface };

// False when the format doesn't offer that way.
static bool Write(VYR_Texture *texture, const VYR_Rect *rect, const Picture &picture, Way way) {
  VYR_PixelFormat format = picture->format;
  // The updates read from this copy with gaps between its rows, while the locks copy from the
  // picture itself.
  Block block(picture);
  int chroma = block.ChromaPitch();
  if (way == kUpdate) return VYR_UpdateTexture(texture, rect, block.Y(), block.pitch);
  if (way == kPlanes && HasThreePlanes(format)) {
    const uint8_t *planes[] = {block.Chroma(), block.SecondChroma()};
    // The function wants U before V, but YV12 stores V first, so the two planes change places: U
    // is then planes[1] and V is planes[0].
    bool v_first = format == VYR_PIXELFORMAT_YV12;
    return VYR_UpdateYUVTexture(texture, rect, block.Y(), block.pitch, planes[v_first], chroma, planes[!v_first],
                                chroma);
  }
  // Any format without planes of its own ends here with false, and the texture stays as it was.
  if (way == kPlanes)
    return HasTwoPlanes(format) &&
           VYR_UpdateNVTexture(texture, rect, block.Y(), block.pitch, block.Chroma(), 2 * chroma);
  void *pixels;
  int pitch;
  VYR_Surface *surface = nullptr;
  if (way == kLock && !VYR_LockTexture(texture, rect, &pixels, &pitch)) return false;
  if (way == kSurface && !VYR_LockTextureToSurface(texture, rect, &surface)) return false;
  if (surface) pixels = surface->pixels, pitch = surface->pitch;
  // From a format to the same one this is a copy by rows that respects both pitches. It writes the
  // picture's whole size, so a rect has to be as large as the picture.
  EXPECT_TRUE(
      VYR_ConvertPixels(picture->w, picture->h, format, picture->pixels, picture->pitch, format, pixels, pitch));
  // Written pixels count only once the texture is unlocked, so this has to come before it is
  // drawn.
  VYR_UnlockTexture(texture);
  return true;
}

TEST(Texture, ShowsEveryFormatHoweverItIsFilled) {
  for (VYR_PixelFormat target :
       {VYR_PIXELFORMAT_XRGB8888, VYR_PIXELFORMAT_RGB565, VYR_PIXELFORMAT_INDEX8, VYR_PIXELFORMAT_XRGB2101010}) {
    // A channel of RGB565 may have only 5 bits, which makes steps of 8. The 8-bit and the indexed
    // target have to match exactly.
    int tolerance = target == VYR_PIXELFORMAT_RGB565 ? 8 : target == VYR_PIXELFORMAT_XRGB2101010 ? 2 : 0;
    // Odd in both directions, so the last column and row share a chroma sample with nothing and
    // the rounding up is tested.
    Canvas canvas(23, 17, target);
    for (VYR_PixelFormat format : AllFormats()) {
      for (VYR_TextureAccess access :
           {VYR_TEXTUREACCESS_STATIC, VYR_TEXTUREACCESS_STREAMING, VYR_TEXTUREACCESS_TARGET}) {
        if (format == VYR_PIXELFORMAT_INDEX8 && access == VYR_TEXTUREACCESS_TARGET) continue;
        for (Way way : {kUpdate, kPlanes, kLock, kSurface}) {
          bool planes = HasThreePlanes(format) || HasTwoPlanes(format), lock = way >= kLock;
          // An update with one pointer works for all formats, one by planes only for those with
          // planes. Locks need a streaming texture and are refused for packed video: YUY2 has no
          // planes and is video, so false is expected.
          bool possible =
              lock ? access == VYR_TEXTUREACCESS_STREAMING && (planes || !IsVideo(format)) : way == kUpdate || planes;
          // Another seed for each way, so pixels left in memory by the way before can't pass for
          // the right ones.
          Picture picture = Sample(23, 17, format, unsigned(way) + 1);
          VYR_Texture *texture = canvas.Make(picture, access);
          // Checks refusals as well: a way that should fail but succeeds is an error too.
          ASSERT_EQ(Write(texture, nullptr, picture, way), possible)
              << VYR_GetPixelFormatName(format) << " " << access << " " << way;
          if (possible) {
            Picture expected = Empty(23, 17, target);
            VYR_SetSurfaceColorspace(expected.get(), VYR_COLORSPACE_SRGB);
            VYR_BlitSurface(Converted(picture, VYR_PIXELFORMAT_XRGB8888).get(), nullptr, expected.get(), nullptr);
            canvas.Draw(texture);
            EXPECT_LE(Difference(canvas.Result(), expected), tolerance)
                << VYR_GetPixelFormatName(format) << " " << access << " " << way;
          }
          VYR_DestroyTexture(texture);
        }
      }
    }
  }
}

// What lay outside the texture once shifted the rest of the picture.
TEST(Texture, TakesThePartOfAnUpdateThatItHasRoomFor) {
  Canvas canvas(23, 17, VYR_PIXELFORMAT_XRGB8888);
  for (VYR_PixelFormat format : AllFormats()) {
    Picture whole = Sample(23, 17, format, 1), part = Sample(14, 10, format, 2);
    // In turn over the left and top edges, wholly inside, over the right and top, over the left
    // and bottom, and wholly outside. All positions and sizes are even, so the chroma samples of
    // the part fall exactly onto those of the texture.
    for (VYR_Rect place :
         {VYR_Rect{-6, -4, 14, 10}, {2, 4, 14, 10}, {18, -4, 14, 10}, {-6, 12, 14, 10}, {30, 0, 14, 10}}) {
      for (Way way : {kUpdate, kPlanes}) {
        VYR_Texture *texture = canvas.Make(whole, VYR_TEXTUREACCESS_STATIC);
        ASSERT_TRUE(Write(texture, nullptr, whole, kUpdate)) << VYR_GetError();
        // False is no failure here, since kPlanes doesn't exist for most formats.
        if (Write(texture, &place, part, way)) {
          canvas.Draw(texture);
          Picture expected = Converted(whole, VYR_PIXELFORMAT_XRGB8888),
                  added = Converted(part, VYR_PIXELFORMAT_XRGB8888);
          // The blit cuts the part at the picture's edges, which is just what the update is
          // expected to do.
          VYR_BlitSurface(added.get(), nullptr, expected.get(), &place);
          EXPECT_EQ(Difference(canvas.Result(), expected), 0)
              << VYR_GetPixelFormatName(format) << " " << place.x << "," << place.y;
        }
        VYR_DestroyTexture(texture);
      }
    }
  }
}

TEST(Texture, ChangesOnlyWhatIsDrawnAfterwards) {
  // Room for two pictures of 23 side by side, the one before the change and the one after it.
  Canvas canvas(46, 17, VYR_PIXELFORMAT_XRGB8888);
  for (VYR_PixelFormat format : AllFormats()) {
    Picture before = Sample(23, 17, format, 1), after = Sample(23, 17, format, 2);
    VYR_Texture *texture = canvas.Make(before, VYR_TEXTUREACCESS_STREAMING);
    ASSERT_TRUE(Write(texture, nullptr, before, kUpdate));
    canvas.Draw(texture);
    // Packed video can't be locked, so it falls back to an update. The refused lock has changed
    // nothing by then.
    ASSERT_TRUE(Write(texture, nullptr, after, kLock) || Write(texture, nullptr, after, kUpdate));
    canvas.Draw(texture, 23);
    VYR_DestroyTexture(texture);  // with a command that still waits for it
    // Nothing was flushed until now, so the first draw has to show the old pixels although the
    // texture has changed since.
    EXPECT_EQ(Difference(canvas.Result(), Converted(before, VYR_PIXELFORMAT_XRGB8888)), 0)
        << VYR_GetPixelFormatName(format);
    EXPECT_EQ(Difference(canvas.Result(), Converted(after, VYR_PIXELFORMAT_XRGB8888), 23), 0)
        << VYR_GetPixelFormatName(format);
  }
}

TEST(Texture, RefusesLocksThatWouldLeaveIt) {
  Canvas canvas(8, 8, VYR_PIXELFORMAT_XRGB8888);
  void *pixels;
  int pitch;
  for (VYR_PixelFormat format :
       {VYR_PIXELFORMAT_XRGB8888, VYR_PIXELFORMAT_RGB24, VYR_PIXELFORMAT_INDEX8, VYR_PIXELFORMAT_IYUV}) {
    VYR_Texture *texture = VYR_CreateTexture(canvas.renderer, format, VYR_TEXTUREACCESS_STREAMING, 8, 8);
    // The first four leave the 8 x 8 texture by one pixel at each side. In the fifth, x + w is 2
    // to the power of 31, which int can't hold, so a check that simply adds them would go wrong.
    // The last has a negative width.
    for (VYR_Rect rect :
         {VYR_Rect{-1, 0, 4, 4}, {0, -1, 4, 4}, {5, 0, 4, 4}, {0, 5, 4, 4}, {1 << 30, 0, 1 << 30, 4}, {4, 4, -1, 1}}) {
      EXPECT_FALSE(VYR_LockTexture(texture, &rect, &pixels, &pitch)) << rect.x << "," << rect.y;
    }
    // No lock is held at this point, as all were refused.
    VYR_UnlockTexture(texture);
  }
}

// Whatever lay in memory once got into the byte beside the colours.
TEST(Texture, FillsTheByteThatMeansNothing) {
  Canvas canvas(16, 16, VYR_PIXELFORMAT_XRGB8888);
  Picture picture = Noise(16, 16, VYR_PIXELFORMAT_RGB24, 3);
  // Leaves 1024 bytes of 0xA5 for the allocator to hand out again. That is the size of 16 x 16
  // pixels with 4 bytes each, which the texture may need for its RGB24 picture.
  VYR_FreeMemory(memset(VYR_AllocateMemory(16 * 16 * 4), 0xA5, 16 * 16 * 4));
  VYR_Texture *texture = canvas.Make(picture, VYR_TEXTUREACCESS_STATIC);
  VYR_UpdateTexture(texture, nullptr, picture->pixels, picture->pitch);
  canvas.Draw(texture);
  const Picture &result = canvas.Result();
  for (int i = 0; i < 256; ++i) {
    // The top byte of XRGB8888 is the one without a meaning. Cleared or opaque are both accepted,
    // but leftovers such as 0xA5, which is 165, are not.
    uint32_t unused = reinterpret_cast<uint32_t *>(result->pixels)[i] >> 24;
    ASSERT_TRUE(unused == 0 || unused == 255) << i << " " << unused;
  }
}

TEST(Texture, ShowsCameraFrames) {
  Canvas canvas(35, 19, VYR_PIXELFORMAT_XRGB8888);
  size_t size;
  void *frame = VYR_LoadFile("pixels/files/baseline.jpg", &size);
  ASSERT_TRUE(frame) << VYR_GetError();
  Picture expected = Empty(35, 19, VYR_PIXELFORMAT_XRGB8888);
  // The expected picture comes from the same file without any texture. For MJPG the argument in
  // the pitch's place is the length of the frame in bytes, here and in the updates below.
  ASSERT_TRUE(VYR_ConvertPixels(35, 19, VYR_PIXELFORMAT_MJPG, frame, int(size), expected->format, expected->pixels,
                                expected->pitch));
  for (VYR_TextureAccess access : {VYR_TEXTUREACCESS_STATIC, VYR_TEXTUREACCESS_STREAMING}) {
    VYR_Texture *texture = VYR_CreateTexture(canvas.renderer, VYR_PIXELFORMAT_MJPG, access, 35, 19);
    EXPECT_TRUE(VYR_UpdateTexture(texture, nullptr, frame, int(size))) << VYR_GetError();
    canvas.Draw(texture);
    EXPECT_EQ(Difference(canvas.Result(), expected), 0);
    // Only the first 100 bytes, so the image ends too early.
    EXPECT_FALSE(VYR_UpdateTexture(texture, nullptr, frame, 100)) << "a broken frame";
    void *pixels;
    int pitch;
    EXPECT_FALSE(VYR_LockTexture(texture, nullptr, &pixels, &pitch));
  }
  VYR_FreeMemory(frame);
}

// ---- Palettes

static VYR_Palette *Colors(int count, VYR_Color color) {
  VYR_Palette *palette = VYR_CreatePalette(count);
  std::vector<VYR_Color> colors(size_t(count), color);
  VYR_SetPaletteColors(palette, colors.data(), 0, count);
  return palette;
}
// The colour in the top row as 0xRRGGBB, to compare with literals.
static uint32_t PixelAt(const Picture &picture, int x) {
  uint8_t r = 0, g = 0, b = 0;
  VYR_ReadSurfacePixel(picture.get(), x, 0, &r, &g, &b, nullptr);
  return uint32_t(r << 16 | g << 8 | b);
}

TEST(TexturePalette, IsSharedAndFollowsItsColours) {
  Canvas canvas(4, 1, VYR_PIXELFORMAT_XRGB8888);
  VYR_Texture *a = VYR_CreateTexture(canvas.renderer, VYR_PIXELFORMAT_INDEX8, VYR_TEXTUREACCESS_STATIC, 1, 1);
  VYR_Texture *b = VYR_CreateTexture(canvas.renderer, VYR_PIXELFORMAT_INDEX8, VYR_TEXTUREACCESS_STATIC, 1, 1);
  // An indexed texture without a palette has no colours, so drawing it must fail.
  EXPECT_FALSE(VYR_RenderTexture(canvas.renderer, a, nullptr, nullptr));
  EXPECT_STREQ(VYR_GetError(), "Texture doesn't have a palette");

  VYR_Palette *red = Colors(256, {255, 0, 0, 255}), *green = Colors(2, {0, 255, 0, 255});
  ASSERT_TRUE(VYR_SetTexturePalette(a, red) && VYR_SetTexturePalette(b, red));
  // One reference is the creator's and one is held by each texture.
  EXPECT_EQ(red->refcount, 3);
  canvas.Draw(a, 0);
  VYR_Color blue = {0, 0, 255, 255};
  // Changes only entry 0, the index that the two textures hold without ever having been filled.
  // The draw of a still waits in the queue and has to stay red, while b, which shares the palette,
  // turns blue.
  VYR_SetPaletteColors(red, &blue, 0, 1);
  canvas.Draw(b, 1);
  ASSERT_TRUE(VYR_SetTexturePalette(b, green));
  // Still blue: the new palette of b doesn't affect a.
  canvas.Draw(a, 2);
  canvas.Draw(b, 3);
  const uint32_t expected[] = {0xFF0000, 0x0000FF, 0x0000FF, 0x00FF00};
  for (int x = 0; x < 4; ++x) EXPECT_EQ(PixelAt(canvas.Result(), x), expected[x]) << x;

  // One entry more than a byte can address. The refusal must leave the old palette in place.
  VYR_Palette *large = VYR_CreatePalette(257);
  EXPECT_FALSE(VYR_SetTexturePalette(a, large));
  EXPECT_EQ(VYR_GetTexturePalette(a), red);
  VYR_DestroyTexture(a);
  VYR_DestroyTexture(b);
  // With the textures gone, each palette has just its creator's reference left.
  EXPECT_EQ(red->refcount + green->refcount, 2);
  for (VYR_Palette *palette : {red, green, large}) VYR_DestroyPalette(palette);
}

// ---- How textures are drawn

TEST(Texture, CarriesItsSettingsToWhatIsDrawn) {
  for (VYR_PixelFormat format : {VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_ABGR8888, VYR_PIXELFORMAT_IYUV}) {
    Canvas canvas(4, 4, VYR_PIXELFORMAT_XRGB8888);
    Picture white = Empty(4, 4, VYR_PIXELFORMAT_ARGB8888);
    VYR_ClearSurface(white.get(), 1, 1, 1, 1);
    white = Converted(white, format);
    VYR_Texture *texture = canvas.Make(white, VYR_TEXTUREACCESS_STATIC);
    ASSERT_TRUE(Write(texture, nullptr, white, kUpdate));
    // An alpha of 51 is a fifth of 255, so white becomes 100 / 5 = 20 and 200 / 5 = 40, or 0x14
    // and 0x28, added to a black canvas. IYUV has no alpha itself, yet has to follow the
    // modulation too.
    EXPECT_TRUE(VYR_SetTextureColorMod(texture, 100, 200, 0) && VYR_SetTextureAlphaMod(texture, 51));
    EXPECT_TRUE(VYR_SetTextureBlendMode(texture, VYR_BLEND_ADD) &&
                VYR_SetTextureScaleMode(texture, VYR_SCALEMODE_PIXELART));
    canvas.Draw(texture);
    EXPECT_EQ(PixelAt(canvas.Result(), 0), 0x142800u) << VYR_GetPixelFormatName(format);  // a fifth of the colour

    uint8_t r, g, b, a;
    EXPECT_TRUE(VYR_GetTextureColorMod(texture, &r, &g, &b) && VYR_GetTextureAlphaMod(texture, &a));
    EXPECT_EQ(std::vector<int>({r, g, b, a}), std::vector<int>({100, 200, 0, 51}));
    EXPECT_FALSE(VYR_SetTextureBlendMode(texture, VYR_BLEND_INVALID));
    EXPECT_FALSE(VYR_SetTextureScaleMode(texture, VYR_ScaleMode(3)));
  }
}

TEST(Texture, OfEveryFormatCanBeATarget) {
  for (VYR_PixelFormat format : AllFormats()) {
    Canvas canvas(4, 4, VYR_PIXELFORMAT_XRGB8888);
    VYR_Texture *texture = VYR_CreateTexture(canvas.renderer, format, VYR_TEXTUREACCESS_TARGET, 4, 4);
    // Only the indexed format is refused, as colours drawn into it would need an index.
    ASSERT_EQ(texture != nullptr, format != VYR_PIXELFORMAT_INDEX8) << VYR_GetPixelFormatName(format);
    if (!texture) continue;
    ASSERT_TRUE(VYR_SetRenderTarget(canvas.renderer, texture)) << VYR_GetError();
    EXPECT_EQ(VYR_GetRenderTarget(canvas.renderer), texture);
    VYR_SetRenderDrawColor(canvas.renderer, 255, 0, 0, 255);
    VYR_RenderClear(canvas.renderer);
    VYR_SetRenderTarget(canvas.renderer, nullptr);
    canvas.Draw(texture);
    EXPECT_EQ(PixelAt(canvas.Result(), 0), 0xFF0000u) << VYR_GetPixelFormatName(format);

    VYR_SetRenderTarget(canvas.renderer, texture);
    // The current target is destroyed, so the renderer has to go back to the canvas, and the green
    // clear that follows must land there.
    VYR_DestroyTexture(texture);
    EXPECT_EQ(VYR_GetRenderTarget(canvas.renderer), nullptr);
    VYR_SetRenderDrawColor(canvas.renderer, 0, 255, 0, 255);
    VYR_RenderClear(canvas.renderer);
    EXPECT_EQ(PixelAt(canvas.Result(), 0), 0x00FF00u) << VYR_GetPixelFormatName(format);
  }
}

TEST(Texture, SaysWhatItIsAndWhatItCannotBe) {
  Canvas canvas(4, 4, VYR_PIXELFORMAT_XRGB8888);
  // Without a format of its own the texture gets one that suits the canvas, here XRGB8888.
  VYR_Texture *texture = VYR_CreateTexture(canvas.renderer, VYR_PIXELFORMAT_UNKNOWN, VYR_TEXTUREACCESS_STREAMING, 5, 3);
  ASSERT_TRUE(texture);
  VYR_PropertiesID properties = VYR_GetTextureProperties(texture);
  EXPECT_EQ(VYR_GetNumberProperty(properties, "VYR.texture.format", 0), VYR_PIXELFORMAT_XRGB8888);
  EXPECT_EQ(VYR_GetNumberProperty(properties, "VYR.texture.width", 0), 5);
  EXPECT_EQ(VYR_GetRendererFromTexture(texture), canvas.renderer);

  struct {
    VYR_PixelFormat format;
    int w, h;
    const char *error;
  } cases[] = {
      {VYR_PIXELFORMAT_INDEX4MSB, 4, 4, "Invalid texture format"},
      {VYR_PIXELFORMAT_XRGB8888, 0, 4, "Texture dimensions can't be 0"},
      {VYR_PIXELFORMAT_XRGB8888, 4, 101, "Texture dimensions are limited to 100x100"},
      {VYR_PIXELFORMAT_P010, 4, 4, "Unsupported YUV format"},
  };
  // Lowers the limit so that 101 is already too large, without a texture of real size.
  VYR_SetNumberProperty(VYR_GetRendererProperties(canvas.renderer), "VYR.renderer.max_texture_size", 100);
  for (auto &c : cases) {
    EXPECT_FALSE(VYR_CreateTexture(canvas.renderer, c.format, VYR_TEXTUREACCESS_STATIC, c.w, c.h));
    EXPECT_STREQ(VYR_GetError(), c.error);
  }
  // With the limit still set, the next texture would be refused for its dimensions. It has to be
  // refused for its memory instead: 32768 * 32768 pixels of 16 bytes are 16 GiB.
  VYR_ClearProperty(VYR_GetRendererProperties(canvas.renderer), "VYR.renderer.max_texture_size");
  EXPECT_FALSE(
      VYR_CreateTexture(canvas.renderer, VYR_PIXELFORMAT_RGBA128_FLOAT, VYR_TEXTUREACCESS_STREAMING, 1 << 15, 1 << 15));
}

// ---- From surfaces

TEST(TextureFromSurface, ShowsTheSurface) {
  for (VYR_PixelFormat target : {VYR_PIXELFORMAT_XRGB8888, VYR_PIXELFORMAT_RGB565}) {
    for (VYR_PixelFormat format : AllFormats()) {
      for (bool keyed : {false, true}) {
        if (keyed && (IsVideo(format) || Bits(format) > 32 || format == VYR_PIXELFORMAT_ABGR2101010)) continue;
        Picture picture = Sample(23, 17, format, 5), expected = Empty(23, 17, target);
        Canvas canvas(23, 17, target);
        if (keyed) {
          // Noise may hold no white at all, so eight pixels from 0, 0 to 14, 7 make sure that the
          // key occurs.
          for (int i = 0; i < 8; ++i) VYR_WriteSurfacePixel(picture.get(), 2 * i, i, 255, 255, 255, 255);
          VYR_SetSurfaceColorKey(picture.get(), true, VYR_MapSurfaceRGBA(picture.get(), 255, 255, 255, 255));
          VYR_SetSurfaceRLE(picture.get(), true);
          ASSERT_TRUE(VYR_BlitSurface(picture.get(), nullptr, expected.get(), nullptr)) << VYR_GetError();
        } else {
          // A conversion copies the colours without blending, which is why blending is switched
          // off for the texture below. A keyed texture keeps its blend mode, since its
          // transparency depends on it.
          expected = Converted(picture, target);
        }
        VYR_Texture *texture = VYR_CreateTextureFromSurface(canvas.renderer, picture.get());
        ASSERT_TRUE(texture) << VYR_GetPixelFormatName(format) << ": " << VYR_GetError();
        if (!keyed) VYR_SetTextureBlendMode(texture, VYR_BLEND_NONE);
        // The texture's colours are its own.
        VYR_Color black[256] = {};
        // Blackens the surface's palette after the texture was made, so a texture that still used
        // it would come out black.
        if (VYR_Palette *palette = VYR_GetSurfacePalette(picture.get())) VYR_SetPaletteColors(palette, black, 0, 256);
        canvas.Draw(texture);
        EXPECT_LE(Difference(canvas.Result(), expected),
                  target == VYR_PIXELFORMAT_RGB565 ? 17 : 2)  // two steps of colour
            << VYR_GetPixelFormatName(format) << (keyed ? " keyed to " : " to ") << VYR_GetPixelFormatName(target);
      }
    }
  }
}

// Of a picture's alpha, textures on such surfaces once kept one or two bits, or none.
TEST(TextureFromSurface, KeepsItsAlpha) {
  for (VYR_PixelFormat target :
       {VYR_PIXELFORMAT_XRGB1555, VYR_PIXELFORMAT_RGBA5551, VYR_PIXELFORMAT_XRGB2101010, VYR_PIXELFORMAT_ABGR2101010}) {
    for (VYR_PixelFormat format : {VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_BGRA8888, VYR_PIXELFORMAT_RGBA4444,
                                   VYR_PIXELFORMAT_ARGB2101010, VYR_PIXELFORMAT_RGBA64}) {
      Canvas canvas(4, 4, target);
      VYR_SetRenderDrawColor(canvas.renderer, 0, 0, 255, 255);
      VYR_RenderClear(canvas.renderer);
      Picture red = Empty(4, 4, format);
      VYR_SetSurfaceColorspace(red.get(), VYR_COLORSPACE_SRGB);
      // A third is 1 of 3 steps with two bits and 5 of 15 with four. Over blue it gives 255 / 3 =
      // 85 of red and leaves 170 of blue; the margin of 12 allows for the target's 5 bits for a
      // channel.
      VYR_ClearSurface(red.get(), 1, 0, 0, 1 / 3.0f);  // exact with 2 bits
      VYR_Texture *texture = VYR_CreateTextureFromSurface(canvas.renderer, red.get());
      ASSERT_TRUE(texture) << VYR_GetError();
      canvas.Draw(texture);
      uint32_t color = PixelAt(canvas.Result(), 2);
      EXPECT_NEAR(int(color >> 16), 85, 12)
          << VYR_GetPixelFormatName(format) << " on " << VYR_GetPixelFormatName(target);
      EXPECT_NEAR(int(color & 255), 170, 12) << VYR_GetPixelFormatName(format);
    }
  }
}

// The key's own colour once shone through where a texture was enlarged or turned.
TEST(TextureFromSurface, LeavesNoFringesOfTheKey) {
  for (VYR_PixelFormat format :
       {VYR_PIXELFORMAT_XRGB8888, VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_RGB565, VYR_PIXELFORMAT_INDEX8}) {
    Picture sprite(VYR_CreateSurface(8, 8, format));
    const VYR_Color colors[] = {{0, 0, 0, 255}, {0, 255, 0, 255}, {255, 0, 255, 255}};
    // The palette has to hold the colours before the key is mapped, or the mapping would find no
    // entry for it.
    if (format == VYR_PIXELFORMAT_INDEX8) VYR_SetPaletteColors(VYR_CreateSurfacePalette(sprite.get()), colors, 0, 3);
    uint32_t key = VYR_MapSurfaceRGB(sprite.get(), 255, 0, 255);
    VYR_FillSurfaceRect(sprite.get(), nullptr, key);
    // A green hook of 10 pixels, surrounded by the key on all sides, so it has many edges where
    // the two could mix.
    const VYR_Rect bars[] = {{2, 2, 4, 2}, {5, 4, 1, 2}};
    VYR_FillSurfaceRects(sprite.get(), bars, 2, VYR_MapSurfaceRGB(sprite.get(), 0, 255, 0));
    VYR_SetSurfaceColorKey(sprite.get(), true, key);
    Canvas canvas(80, 40, VYR_PIXELFORMAT_XRGB8888);
    VYR_Texture *texture = VYR_CreateTextureFromSurface(canvas.renderer, sprite.get());
    ASSERT_TRUE(texture) << VYR_GetError();
    // Linear scaling mixes neighbouring texels, and that is how the key's colour would get into
    // the edges.
    VYR_SetTextureScaleMode(texture, VYR_SCALEMODE_LINEAR);
    const VYR_FRect left = {0, 0, 40, 40}, right = {44, 4, 32, 32};
    VYR_RenderTexture(canvas.renderer, texture, nullptr, &left);
    VYR_RenderTextureRotated(canvas.renderer, texture, nullptr, &right, 30, nullptr, VYR_FLIP_NONE);
    const Picture &result = canvas.Result();
    int green = 0;
    for (int i = 0; i < 80 * 40; ++i) {
      uint32_t color = reinterpret_cast<uint32_t *>(result->pixels)[i];
      // The key is red and blue, the sprite pure green and the canvas black, so any red or blue
      // must come from the key.
      ASSERT_EQ(color & 0xFF00FF, 0u) << VYR_GetPixelFormatName(format) << " " << i;
      green += (color >> 8 & 255) > 250;
    }
    // Guards against an empty picture, which would pass the check above. Five times enlarged, the
    // 10 green pixels alone cover about 250.
    EXPECT_GT(green, 100);
  }
}

TEST(Texture, SurvivesEveryLackOfMemory) {
  // The body has to get to its end whichever allocation fails, and it returns true only if
  // everything worked. Each step therefore depends on good, and later calls are skipped after the
  // first failure.
  SweepAllocations([] {
    Picture picture(VYR_CreateSurface(4, 4, VYR_PIXELFORMAT_XRGB8888));
    VYR_Renderer *renderer = picture ? VYR_CreateSoftwareRenderer(picture.get()) : nullptr;
    VYR_Palette *palette = VYR_CreatePalette(256);
    // Enough for the largest case at a pitch of 16: NV12 has 4 rows of Y and 2 of pairs.
    uint8_t pixels[16 * 6] = {};
    bool good = renderer && palette;
    for (VYR_PixelFormat format : {VYR_PIXELFORMAT_RGB24, VYR_PIXELFORMAT_INDEX8, VYR_PIXELFORMAT_NV12}) {
      VYR_Texture *texture = good ? VYR_CreateTexture(renderer, format, VYR_TEXTUREACCESS_STREAMING, 4, 4) : nullptr;
      good = texture && (format != VYR_PIXELFORMAT_INDEX8 || VYR_SetTexturePalette(texture, palette)) &&
             VYR_UpdateTexture(texture, nullptr, pixels, 16) && VYR_RenderTexture(renderer, texture, nullptr, nullptr);
    }
    good = good && VYR_CreateTextureFromSurface(renderer, picture.get()) && VYR_FlushRenderer(renderer);
    // Comes while picture still exists, which is freed only on return. The textures aren't
    // destroyed one by one but left to the renderer.
    if (renderer) VYR_DestroyRenderer(renderer);
    VYR_DestroyPalette(palette);
    return good;
  });
}
