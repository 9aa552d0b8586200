// Blits between colour spaces and wide formats.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <cstring>
#include <vector>

namespace {

// One row of pixels; T is a component or a whole pixel.
class Row {
 public:
  // T comes from the list, and its size decides how much is copied, which must fit the row. Four
  // plain ints for one BGRA64 pixel would be 16 bytes in place of 8, hence the uint16_t casts
  // further down.
  template <class T>
  Row(VYR_PixelFormat format, int width, std::initializer_list<T> data) : surface(VYR_CreateSurface(width, 1, format)) {
    memcpy(surface->pixels, data.begin(), data.size() * sizeof(T));
    // Blits from this row then replace what they meet. Rows made without data keep the library's
    // default, so tests set this before they blit back from one with alpha.
    VYR_SetSurfaceBlendMode(surface, VYR_BLEND_NONE);
  }
  Row(VYR_PixelFormat format, int width) : surface(VYR_CreateSurface(width, 1, format)) {}
  Row(const Row &) = delete;
  ~Row() { VYR_DestroySurface(surface); }

  // The index counts values of T, not pixels: At<float>(3) in an RGB96_FLOAT row is the red of the
  // second pixel. Nothing checks the range.
  template <class T>
  T At(int index) const {
    T value;
    memcpy(&value, static_cast<uint8_t *>(surface->pixels) + index * int(sizeof(T)), sizeof(T));
    return value;
  }
  void Set(const char *property, float value) {
    VYR_SetFloatProperty(VYR_GetSurfaceProperties(surface), property, value);
  }
  bool To(const Row &other) const { return VYR_BlitSurface(surface, nullptr, other.surface, nullptr); }

  VYR_Surface *surface;
};

TEST(FloatBlit, DecodesToLinearLight) {
  Row source(VYR_PIXELFORMAT_ARGB8888, 2, {0x80FF8000u, 0xFF010A80u}), destination(VYR_PIXELFORMAT_RGBA128_FLOAT, 2);
  ASSERT_TRUE(source.To(destination)) << VYR_GetError();
  // Colours are decoded but alpha is only divided by 255. The 1 and 10 lie on the straight part of
  // the sRGB curve, which ends near 0.04045 (10 / 255 is 0.039), and so are divided by 12.92.
  const float expected[] = {1, 0.2158605f, 0, 128 / 255.0f, 1 / 255.0f / 12.92f, 10 / 255.0f / 12.92f, 0.2158605f, 1};
  for (int i = 0; i < 8; ++i) EXPECT_NEAR(destination.At<float>(i), expected[i], 1e-6) << i;

  // And back.
  Row result(VYR_PIXELFORMAT_ARGB8888, 2);
  VYR_SetSurfaceBlendMode(destination.surface, VYR_BLEND_NONE);
  ASSERT_TRUE(destination.To(result));
  EXPECT_EQ(result.At<uint32_t>(0), 0x80FF8000u);
  EXPECT_EQ(result.At<uint32_t>(1), 0xFF010A80u);
}

TEST(FloatBlit, KnowsTheWhiteOfHDRPictures) {
  // No colour space is set, so the test rests on the library's defaults for both formats.
  Row source(VYR_PIXELFORMAT_XRGB2101010, 1, {594u << 20 | 594u << 10 | 594u});  // 203 nits
  Row destination(VYR_PIXELFORMAT_RGB96_FLOAT, 1), ten_bit(VYR_PIXELFORMAT_XRGB2101010, 1);
  ASSERT_TRUE(source.To(destination)) << VYR_GetError();
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(destination.At<float>(i), 1, 0.01) << i;
  ASSERT_TRUE(destination.To(ten_bit));
  EXPECT_EQ(ten_bit.At<uint32_t>(0) >> 30, 3u);
  EXPECT_NEAR(int(ten_bit.At<uint32_t>(0) & 1023), 594, 1);
}

TEST(FloatBlit, MapsBrightPicturesToDarkerScreens) {
  struct {
    const char *how;
    // The red of the first and of the second pixel; a zero in the second place means that it isn't
    // checked. Halving turns 4 and -1 into 2 and -0.5, while "none" keeps both.
    float result[2];
  } cases[] = {{nullptr, {2, 0}}, {"CHROME", {2, 0}}, {"*=0.5", {2, -0.5f}}, {"none", {4, -1}}};
  for (auto &c : cases) {
    Row source(VYR_PIXELFORMAT_RGB96_FLOAT, 2, {4.0f, 4.0f, 4.0f, -1.0f, -1.0f, -1.0f});
    Row destination(VYR_PIXELFORMAT_RGB96_FLOAT, 2);
    source.Set(VYR_PROP_SURFACE_HDR_HEADROOM, 4);
    destination.Set(VYR_PROP_SURFACE_HDR_HEADROOM, 2);
    VYR_SetStringProperty(VYR_GetSurfaceProperties(source.surface), VYR_PROP_SURFACE_TONEMAP, c.how);
    ASSERT_TRUE(source.To(destination));
    EXPECT_NEAR(destination.At<float>(0), c.result[0], 1e-4) << (c.how ? c.how : "nothing");
    if (c.result[1] != 0) EXPECT_NEAR(destination.At<float>(3), c.result[1], 1e-4);
  }
  // A destination that names no limit takes over the source's.
  Row source(VYR_PIXELFORMAT_RGB96_FLOAT, 1, {4.0f, 4.0f, 4.0f}), destination(VYR_PIXELFORMAT_RGB96_FLOAT, 1);
  source.Set(VYR_PROP_SURFACE_HDR_HEADROOM, 3);
  ASSERT_TRUE(source.To(destination));
  // The pixel stays at 4 although the source's headroom is 3: only the property is handed on.
  EXPECT_EQ(destination.At<float>(0), 4);
  EXPECT_EQ(VYR_GetFloatProperty(VYR_GetSurfaceProperties(destination.surface), VYR_PROP_SURFACE_HDR_HEADROOM, 0), 3);
}

TEST(FloatBlit, RoundsToHalfFloats) {
  Row source(VYR_PIXELFORMAT_RGBA128_FLOAT, 2,
             {65504.0f, 65520.0f, 0x1p-24f, 0x1p-25f, -0.0f, 1.0f, 0x1.8p-24f, -2.0f});
  Row half(VYR_PIXELFORMAT_RGBA64_FLOAT, 2), back(VYR_PIXELFORMAT_RGBA128_FLOAT, 2);
  ASSERT_TRUE(source.To(half));
  // 65520 lies midway between 65504, the largest half, and 65536, and becomes infinity. Other ties
  // go to the even neighbour: half of the smallest step gives 0, one and a half give 2. Negative
  // zero keeps its sign.
  const uint16_t expected[] = {0x7BFF, 0x7C00, 0x0001, 0x0000, 0x8000, 0x3C00, 0x0002, 0xC000};
  for (int i = 0; i < 8; ++i) EXPECT_EQ(half.At<uint16_t>(i), expected[i]) << i;
  // The first pixel's alpha was rounded to 0, so blending would lose the value checked next.
  VYR_SetSurfaceBlendMode(half.surface, VYR_BLEND_NONE);
  ASSERT_TRUE(half.To(back));
  EXPECT_EQ(back.At<float>(2), 0x1p-24f);
  EXPECT_EQ(back.At<float>(7), -2);
}

TEST(FloatBlit, ReordersWideChannels) {
  Row source(VYR_PIXELFORMAT_BGRA64, 1, {uint16_t(1000), uint16_t(2000), uint16_t(3000), uint16_t(65535)});
  Row argb(VYR_PIXELFORMAT_ARGB64, 1), rgb(VYR_PIXELFORMAT_RGB48, 1), bytes(VYR_PIXELFORMAT_XRGB8888, 1);
  ASSERT_TRUE(source.To(argb) && source.To(rgb) && source.To(bytes));
  const uint16_t expected[] = {65535, 3000, 2000, 1000};
  for (int i = 0; i < 4; ++i) EXPECT_EQ(argb.At<uint16_t>(i), expected[i]);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(rgb.At<uint16_t>(i), expected[i + 1]);
  // Rounded, not cut off: 3000 / 257 is 11.7 and gives 0x0C, where a shift by 8 would give 0x0B.
  EXPECT_EQ(bytes.At<uint32_t>(0), 0x000C0804u);
}

// The colour key and the premultiplied modes once were ignored between colour spaces.
TEST(FloatBlit, HonoursKeysAndModes) {
  auto blit = [](uint32_t pixel, VYR_BlendMode mode, bool key) {
    Row source(VYR_PIXELFORMAT_ARGB8888, 1, {pixel}), destination(VYR_PIXELFORMAT_ARGB8888, 1, {0xFF800000u});
    // The source keeps its default space, so the two differ. Its colour channels are all 00 or FF,
    // which both curves leave alone, and that keeps the expected values exact.
    VYR_SetSurfaceColorspace(destination.surface, VYR_COLORSPACE_SRGB_LINEAR);
    VYR_SetSurfaceBlendMode(source.surface, mode);
    // The key has no alpha bits, yet has to match a pixel whose alpha is FF.
    if (key) VYR_SetSurfaceColorKey(source.surface, true, 0xFF00FF);
    EXPECT_TRUE(source.To(destination));
    return destination.At<uint32_t>(0);
  };
  EXPECT_EQ(blit(0xFFFF00FF, VYR_BLEND_NONE, true), 0xFF800000);
  EXPECT_EQ(blit(0xFFFF00FF, VYR_BLEND_NONE, false), 0xFFFF00FF);
  EXPECT_EQ(blit(0x000000FF, VYR_BLEND_ALPHA_PREMULTIPLIED, false), 0xFF8000FF);
  EXPECT_EQ(blit(0x800000FF, VYR_BLEND_ADD_PREMULTIPLIED, false), 0xFF8000FF);
  // Red is 255 * 128 / 255 + 128 * 127 / 255 = 191.75, rounded to C0; green and blue start from 0
  // and reach 80.
  EXPECT_EQ(blit(0x80FFFFFF, VYR_BLEND_ALPHA, false), 0xFFC08080);
  EXPECT_EQ(blit(0xFFFFFFFF, VYR_BLEND_MODULATE, false), 0xFF800000);
}

}  // namespace
