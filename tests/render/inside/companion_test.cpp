// What the software driver never asks of the core: indexed textures by way of a companion, and scaled video.
#include "pixels/surface_p.h"
#include "render/render_p.h"
#include "render/yuv_texture.h"
#include "tests/pixels/pictures.h"

// Checks that indexed textures work on a renderer that lacks their format, and that video frames
// can be scaled. Both indexed tests shorten the software renderer's list of formats before they
// create a texture, so that the core has to keep a native companion with real colours. They then
// change indexes or palette between draws and read the surface after a flush. Draws are queued, so
// the order of change, draw and flush is what matters here.
TEST(Companion, OfAnIndexedTextureFollowsItsPalette) {
  Picture surface = Empty(2, 1, VYR_PIXELFORMAT_XRGB8888);
  VYR_Renderer *renderer = VYR_CreateSoftwareRenderer(surface.get());
  // This must come before the texture is created, or the renderer would take the format itself and
  // there would be no companion.
  renderer->texture_formats[--renderer->num_texture_formats] = VYR_PIXELFORMAT_UNKNOWN;  // INDEX8
  VYR_Texture *texture = VYR_CreateTexture(renderer, VYR_PIXELFORMAT_INDEX8, VYR_TEXTUREACCESS_STATIC, 1, 1);
  ASSERT_TRUE(texture) << VYR_GetError();
  RenderTexture *native = Inside(texture)->native;
  ASSERT_TRUE(native);
  EXPECT_TRUE(renderer->textures == texture && Inside(texture)->next == native);

  VYR_Palette *palette = VYR_CreatePalette(4);
  VYR_Color colors[] = {{1, 2, 3, 255}, {4, 5, 6, 255}};
  VYR_SetPaletteColors(palette, colors, 0, 2);
  ASSERT_TRUE(VYR_SetTexturePalette(texture, palette)) << VYR_GetError();
  auto draw = [&](float x) {
    VYR_FRect place = {x, 0, 1, 1};
    EXPECT_TRUE(VYR_RenderTexture(renderer, texture, nullptr, &place)) << VYR_GetError();
  };
  draw(0);
  // Taken after the first draw, so that the work of filling the companion is not counted.
  uint32_t generation = renderer->render_command_generation;
  draw(0);
  EXPECT_EQ(renderer->render_command_generation, generation) << "nothing changed, but the queue ran";
  uint8_t index = 1;
  ASSERT_TRUE(VYR_UpdateTexture(texture, nullptr, &index, 1));
  draw(1);
  // Entry 1 now gets the colour 1, 2, 3 while the last draw is still queued. That draw must show
  // 4, 5, 6 all the same, and only the next one the new colour.
  VYR_SetPaletteColors(palette, colors, 1, 1);
  EXPECT_TRUE(VYR_FlushRenderer(renderer));
  auto *pixels = static_cast<uint32_t *>(surface->pixels);
  EXPECT_EQ(pixels[0] & 0xFFFFFF, 0x010203u);
  EXPECT_EQ(pixels[1] & 0xFFFFFF, 0x040506u);
  draw(1);
  EXPECT_TRUE(VYR_FlushRenderer(renderer));
  EXPECT_EQ(pixels[1] & 0xFFFFFF, 0x010203u);
  VYR_DestroyTexture(texture);
  // The companion stood in the same list, so an empty list shows that it went with its owner.
  EXPECT_FALSE(renderer->textures);
  VYR_DestroyPalette(palette);
  VYR_DestroyRenderer(renderer);
}

// Only what is new gets its colours.
TEST(Companion, ShowsEachChangeOfIndexes) {
  Picture surface = Empty(6, 4, VYR_PIXELFORMAT_XRGB8888);
  VYR_Renderer *renderer = VYR_CreateSoftwareRenderer(surface.get());
  renderer->texture_formats[--renderer->num_texture_formats] = VYR_PIXELFORMAT_UNKNOWN;  // INDEX8
  VYR_Texture *texture = VYR_CreateTexture(renderer, VYR_PIXELFORMAT_INDEX8, VYR_TEXTUREACCESS_STREAMING, 6, 4);
  VYR_Palette *palette = VYR_CreatePalette(256);
  VYR_Color colors[256];
  // Red equals the index, so the red channel of a pixel tells which index was shown.
  for (int i = 0; i < 256; ++i) colors[i] = {uint8_t(i), 0, 0, 255};
  VYR_SetPaletteColors(palette, colors, 0, 256);
  ASSERT_TRUE(texture && VYR_SetTexturePalette(texture, palette)) << VYR_GetError();
  // A model of what the texture holds. All of it is compared after the first step, so the texture
  // has to start with zeros too.
  uint8_t indexes[24] = {};
  for (int step = 1; step < 40; ++step) {
    for (int change = 0; change <= step % 3; ++change) {
      // Step 7 makes two changes, at column 2 of rows 1 and 2, each 2 wide, with the values 21 and
      // 22. Column 4 with a width of 2 just fits, and values stay below 256.
      const VYR_Rect place = {step % 5, (step / 5 + change) % 4, 1 + step % 2, 1};
      for (int x = place.x; x < place.x + place.w; ++x) indexes[place.y * 6 + x] = uint8_t(step * 3 + change);
      const uint8_t *from = indexes + place.y * 6 + place.x;
      void *pixels;
      int pitch;
      if (step % 4) {
        ASSERT_TRUE(VYR_UpdateTexture(texture, &place, from, 6));
      } else {
        ASSERT_TRUE(VYR_LockTexture(texture, &place, &pixels, &pitch));
        // The rectangle is one row high, so the pitch is not needed.
        memcpy(pixels, from, size_t(place.w));
        VYR_UnlockTexture(texture);
      }
    }
    VYR_RenderTexture(renderer, texture, nullptr, nullptr);
    EXPECT_TRUE(VYR_FlushRenderer(renderer));
    // Every pixel is compared, not just the changed ones, so that earlier changes must survive
    // later ones.
    for (int i = 0; i < 24; ++i)
      ASSERT_EQ(reinterpret_cast<uint32_t *>(Row(surface.get(), i / 6))[i % 6] >> 16 & 255, indexes[i]) << step;
  }
  VYR_DestroyPalette(palette);
  VYR_DestroyRenderer(renderer);
}

TEST(VideoTexture, CanBeScaledIntoAnyFormat) {
  VYR_SW_YUVTexture *frame = VYR_SW_CreateYUVTexture(VYR_PIXELFORMAT_NV12, VYR_COLORSPACE_BT601_LIMITED, 6, 4);
  ASSERT_TRUE(frame);
  uint8_t luma[24], chroma[12];
  memset(chroma, 128, sizeof chroma);
  // With neutral chroma, limited range luma of 16 is black and 235 is white.
  for (int i = 0; i < 24; ++i) luma[i] = i % 6 < 3 ? 16 : 235;
  VYR_SW_UpdateNVTexturePlanar(frame, {0, 0, 6, 4}, luma, 6, chroma, 6);
  // The format changes to a wider one in between.
  for (VYR_PixelFormat format : {VYR_PIXELFORMAT_RGB565, VYR_PIXELFORMAT_XRGB8888}) {
    Picture shown = Empty(12, 2, format);
    // Twice as wide but equally high: columns 0 to 2 fill pixels 0 to 5, and the edge must stay
    // sharp.
    ASSERT_TRUE(VYR_SW_CopyYUVToRGB(frame, {0, 0, 6, 2}, format, 12, 2, shown->pixels, shown->pitch)) << VYR_GetError();
    for (int x = 0; x < 12; ++x) {
      uint8_t r, g, b;
      VYR_ReadSurfacePixel(shown.get(), x, 1, &r, &g, &b, nullptr);
      EXPECT_EQ(r & g & b, x < 6 ? 0 : 255) << x;
    }
  }
  VYR_SW_DestroyYUVTexture(frame);
}
