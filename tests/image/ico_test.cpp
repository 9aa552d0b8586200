// Icons and mouse pointers: several pictures in one file.
#include <vyr3_image.h>

#include "tests/pixels/pictures.h"

static int HotSpot(VYR_Surface *image, const char *name) {
  return int(VYR_GetNumberProperty(VYR_GetSurfaceProperties(image), name, -1));
}
static Picture Reload(VYR_IOStream *stream, const char *type) {
  VYR_SeekIO(stream, 0, VYR_IO_SEEK_START);
  return Picture(IMG_LoadTypedFromStream(stream, true, type));
}

// The size that pointers have comes first; each keeps its own hot spot.
TEST(Icon, KeepsAllSizes) {
  const int sizes[] = {48, 32, 300};
  std::vector<Picture> images;
  for (int size : sizes) {
    images.push_back(Noise(size, size, VYR_PIXELFORMAT_ARGB8888, unsigned(size)));
    VYR_SetNumberProperty(VYR_GetSurfaceProperties(images.back().get()), "VYR.surface.hotspot.x", size / 2);
    VYR_SetNumberProperty(VYR_GetSurfaceProperties(images.back().get()), "VYR.surface.hotspot.y", 3);
    if (size != 48) VYR_AddSurfaceAlternateImage(images[0].get(), images.back().get());
  }
  for (bool pointer : {false, true}) {
    VYR_IOStream *stream = VYR_IOFromDynamicMem();
    VYR_WriteIO(stream, "before", 6);  // a file may lie inside another one
    ASSERT_TRUE(pointer ? IMG_SaveCURToStream(images[0].get(), stream, false)
                        : IMG_SaveICOToStream(images[0].get(), stream, false))
        << VYR_GetError();
    VYR_SeekIO(stream, 6, VYR_IO_SEEK_START);
    EXPECT_EQ(IMG_IsCUR(stream), pointer);
    EXPECT_EQ(IMG_IsICO(stream), !pointer);
    Picture loaded(IMG_LoadFromStream(stream, true));
    ASSERT_TRUE(loaded) << VYR_GetError();
    EXPECT_EQ(loaded->w, pointer ? 32 : 48);
    int count = 0;
    VYR_Surface **all = VYR_GetSurfaceImages(loaded.get(), &count);
    ASSERT_EQ(count, 3);
    for (int i = 0; i < count; ++i) {
      const size_t which = all[i]->w == 48 ? 0 : all[i]->w == 32 ? 1 : 2;
      Picture plain(VYR_ConvertSurface(all[i], VYR_PIXELFORMAT_ARGB8888));
      ExpectSame(plain.get(), images[which].get());
      EXPECT_EQ(HotSpot(all[i], "VYR.surface.hotspot.x"), pointer ? sizes[which] / 2 : -1);
      EXPECT_EQ(HotSpot(all[i], "VYR.surface.hotspot.y"), pointer ? 3 : -1);
    }
    VYR_FreeMemory(all);
  }
}

// A file of bitmaps, each of 2 x 1 pixels but for its width.
struct Bitmap {
  int width, bits;
  uint32_t pixels, mask, alpha = 0;
  uint32_t missing = 0;  // bytes at the end
};
static VYR_IOStream *MakeIcon(const std::vector<Bitmap> &bitmaps) {
  VYR_IOStream *stream = VYR_IOFromDynamicMem();
  for (size_t value : {size_t(0), size_t(1), bitmaps.size()}) VYR_WriteU16LE(stream, uint16_t(value));
  const uint32_t start = uint32_t(6 + 16 * bitmaps.size()), size = 40 + 8 + 8;
  for (uint32_t i = 0; i < bitmaps.size(); ++i)
    for (uint32_t value : {0u, 0u, size - bitmaps[i].missing, start + i * size}) VYR_WriteU32LE(stream, value);
  for (const Bitmap &bitmap : bitmaps) {
    for (uint32_t value :
         {40u, uint32_t(bitmap.width), 2u, uint32_t(bitmap.bits) << 16, 0u, 0u, 0u, 0u, bitmap.bits <= 8 ? 2u : 0u, 0u})
      VYR_WriteU32LE(stream, value);
    for (uint32_t color : {0x00FF0000u, 0x000000FFu})  // or the pixels themselves
      VYR_WriteU32LE(stream, color | bitmap.alpha << 24);
    if (bitmap.bits <= 8) VYR_WriteU32LE(stream, bitmap.pixels);
    VYR_WriteU32LE(stream, bitmap.mask);
    if (bitmap.bits > 8) VYR_WriteU32LE(stream, 0);  // as long as the others
  }
  return stream;
}

TEST(Icon, ChoosesAmongBitmaps) {
  uint8_t r, g, b, a;
  Picture icon = Reload(MakeIcon({{2, 1, 0x40, 0}, {1, 1, 0, 0}, {2, 32, 0, 0x40}}), "ico");
  ASSERT_TRUE(icon) << VYR_GetError();
  EXPECT_EQ(icon->w, 2);  // the first size, with the most colours
  // 32 bits without any alpha, as old programs write them, once gave an invisible icon.
  VYR_ReadSurfacePixel(icon.get(), 0, 0, &r, &g, &b, &a);
  EXPECT_TRUE(r == 255 && a == 255);
  VYR_ReadSurfacePixel(icon.get(), 1, 0, &r, &g, &b, &a);
  EXPECT_EQ(a, 0) << "masked out";
  // Soft edges once had holes where the mask covers them.
  icon = Reload(MakeIcon({{2, 32, 0, 0xC0, 100}}), "ico");
  VYR_ReadSurfacePixel(icon.get(), 0, 0, &r, &g, &b, &a);
  EXPECT_EQ(a, 100);

  // What follows an icon without a mask, as many web sites have them, was once taken for it.
  icon = Reload(MakeIcon({{2, 32, 0, 0xC0, 255, 8}}), "ico");
  ASSERT_TRUE(icon) << VYR_GetError();
  VYR_ReadSurfacePixel(icon.get(), 0, 0, &r, &g, &b, &a);
  EXPECT_EQ(a, 255);

  struct Case {
    Bitmap bitmap;
    const char *error;
  };
  for (auto &[bitmap, error] : {Case{{2, 16, 0, 0}, "ICO file with unsupported bit count"},
                                Case{{0x1000000, 1, 0, 0}, "Unsupported or invalid ICO dimensions"}}) {
    EXPECT_FALSE(Reload(MakeIcon({bitmap}), "ico"));
    EXPECT_STREQ(VYR_GetError(), error);
  }
  VYR_IOStream *stream = MakeIcon({{2, 1, 0, 0}});
  VYR_SeekIO(stream, 0, VYR_IO_SEEK_START);
  EXPECT_FALSE(IMG_LoadCURFromStream(stream));
  EXPECT_STREQ(VYR_GetError(), "File is not a Windows CUR file");
  EXPECT_EQ(VYR_TellIO(stream), 0);
  VYR_CloseIO(stream);
}
