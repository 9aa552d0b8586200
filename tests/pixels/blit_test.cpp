// Blits as applications see them: which colours come out, and which pairs of formats there are.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <cstring>
#include <string>
#include <vector>

namespace {

// The preprocessor ignores namespaces, so this short name holds from here to the end of the file;
// F(RGB565) becomes VYR_PIXELFORMAT_RGB565.
#define F(name) VYR_PIXELFORMAT_##name

// The lowest byte of a format's number is its size in bytes, and the byte above it the count of
// bits. 0x17202004, for one, has 0x20 bits and gives 4. Put, Get and the pitches in TakesAnyPitch
// rest on this result.
int BytesOf(uint32_t format) {
  return (int(format >> 8 & 255) + 7) / 8 == 3 && (format & 255) == 4 ? 4 : int(format & 255);
}

// Writes into the first row only, as no pitch enters the address, and checks no bounds: x must lie
// within the surface. Pixels of one, two and four bytes are stored as numbers in the machine's
// byte order; bits that don't fit the size are cut off. Other sizes write nothing.
void Put(VYR_Surface *surface, int x, uint32_t pixel) {
  auto *at = static_cast<uint8_t *>(surface->pixels) + x * BytesOf(surface->format);
  const uint16_t half = uint16_t(pixel);
  switch (BytesOf(surface->format)) {
    case 1:
      *at = uint8_t(pixel);
      break;
    case 2:
      memcpy(at, &half, 2);
      break;
    case 3:
      // Three bytes have no integer type, so the highest byte of the number goes first in memory:
      // 0x112233 is stored as 11 22 33. In RGB24 that makes 0x11 the red, in BGR24 the blue.
      at[0] = uint8_t(pixel >> 16), at[1] = uint8_t(pixel >> 8), at[2] = uint8_t(pixel);
      break;
    case 4:
      memcpy(at, &pixel, 4);
      break;
  }
}
// The inverse of Put, with the same byte order for each size, so that a pixel written by one is
// read back as the same number. Sizes not named here are read as four bytes.
uint32_t Get(VYR_Surface *surface, int x) {
  auto *at = static_cast<uint8_t *>(surface->pixels) + x * BytesOf(surface->format);
  uint16_t half;
  uint32_t word;
  switch (BytesOf(surface->format)) {
    case 1:
      return *at;
    case 2:
      // The comma runs the copy first and then yields the variable. Going through memcpy avoids
      // reading a wider type from an address that may not be aligned for it.
      return memcpy(&half, at, 2), half;
    case 3:
      return uint32_t(at[0] << 16 | at[1] << 8 | at[2]);
    default:
      return memcpy(&word, at, 4), word;
  }
}

// One blit of a single colour. Pixels are numbers in the notation of their own format, as Put and
// Get take them. The defaults describe a plain copy, so a row names only what differs from that.
struct Case {
  const char *name;
  uint32_t source_format, source;
  // The destination's old pixel matters even for copies, since some of it may have to survive:
  // RGB24 onto XRGB8888 with 0x55000000 must give 0x55112233, the padding byte kept, while
  // ARGB8888 onto the same pixel clears that byte.
  uint32_t destination_format, destination, result;
  // For red 200 with alpha 100 on opaque red 100, blending gives 200 * 100 / 255 + 100 * 155 /
  // 255, about 139 or 0x8B. Adding scales the source by its alpha first, 200 * 128 / 255 + 100 =
  // 200, unless it is premultiplied: 200 + 100 is then capped at 255. Both adding modes keep the
  // destination's alpha, here 0x11.
  VYR_BlendMode mode = VYR_BLEND_NONE;
  // Opacity of the whole source surface, 0 to 255, which multiplies any alpha of the pixels. Red
  // 255 at 100 onto empty ARGB8888 gives red 100 and alpha 100, hence 0x64640000.
  int alpha = 255;
  // Wider than a key, so that -1 can mean "no key" while each 32-bit value, 0 included, stays
  // usable. A pixel that matches leaves the destination as it was. Alpha takes no part in the
  // match: 0x80112233 equals the key 0x112233.
  int64_t key = -1;
  // Factors for red, green and blue, with 255 for no change: 0xFF8000 times 128 / 255 gives
  // 0x804000. The fourth member is never handed to the library, which is why the 0 in the last row
  // must leave the source's alpha of 0x40 alone.
  VYR_Color color = {255, 255, 255, 255};
};

// Expected values are exact, so rounding is part of the test. Narrowing cuts low bits off:
// 0x070307 becomes 0 in RGB565, while green 8 becomes 8 >> 2 = 2. Widening fills the range: blue 8
// of 15 becomes 17 of 31 in the 4444 row. The same multiplication may end one step apart in
// different destinations, 0xB1 in ARGB8888 and 0xB2 in RGBA8888; keep such pairs apart when
// changing a row.
constexpr Case kCases[] = {
    // Copies.
    {"same", F(XRGB8888), 0x12345678, F(XRGB8888), 0, 0x12345678},
    {"red and blue change places", F(ARGB8888), 0x80112233, F(ABGR8888), 0, 0x80332211},
    {"without alpha is opaque", F(XRGB8888), 0x00112233, F(ARGB8888), 0, 0xFF112233},
    {"alpha is dropped", F(ARGB8888), 0x80112233, F(XRGB8888), 0x55000000, 0x00112233},
    {"padding stays", F(RGB24), 0x112233, F(XRGB8888), 0x55000000, 0x55112233},
    {"24 bits to alpha", F(BGR24), 0x332211, F(ARGB8888), 0, 0xFF112233},
    {"32 to 24 bits", F(RGBA8888), 0x11223344, F(BGR24), 0, 0x332211},
    {"565 white", F(RGB565), 0xFFFF, F(ARGB8888), 0, 0xFFFFFFFF},
    {"565 small", F(RGB565), 0x0841, F(ARGB8888), 0, 0xFF080808},
    {"565 to BGRA", F(RGB565), 0xF800, F(BGRA8888), 0, 0x0000FFFF},
    {"to 565 truncates", F(XRGB8888), 0x00070307, F(RGB565), 0xFFFF, 0},
    {"to 565 green", F(XRGB8888), 0x00000800, F(RGB565), 0, 2 << 5},
    {"to 1555 with alpha", F(XRGB8888), 0x00FF0000, F(ARGB1555), 0, 0xFC00},
    {"4444 to 5551", F(ARGB4444), 0xF0F8, F(RGBA5551), 0, 0x07E3},
    {"to 332", F(XRGB8888), 0x00FF80FF, F(RGB332), 0, 0xF3},
    // Colour keys.
    {"key, whatever its alpha", F(ARGB8888), 0x80112233, F(ARGB8888), 7, 7, VYR_BLEND_NONE, 255, 0x112233},
    {"not the key", F(XRGB8888), 0x80112233, F(XRGB8888), 7, 0x00112233, VYR_BLEND_NONE, 255, 0x112234},
    {"key of three bytes", F(RGB24), 0x112233, F(ARGB8888), 7, 7, VYR_BLEND_NONE, 255, 0x112233},
    {"key with blending", F(RGB565), 0x1234, F(RGB565), 7, 7, VYR_BLEND_ALPHA, 100, 0x1234},
    // The source's own alpha.
    {"blend", F(ARGB8888), 100u << 24 | 200 << 16, F(ARGB8888), 0xFF640000, 0xFF8B0000, VYR_BLEND_ALPHA},
    {"blend nothing", F(ARGB8888), 0x00FFFFFF, F(ARGB8888), 0x12345678, 0x12345678, VYR_BLEND_ALPHA},
    {"blend onto padding", F(ARGB8888), 0xFF010203, F(XBGR8888), 0, 0xFF030201, VYR_BLEND_ALPHA},
    {"blend 24 bits", F(ARGB8888), 0x80FF0000, F(RGB24), 0x0000FF, 0x80007F, VYR_BLEND_ALPHA},
    {"blend to 565, too thin", F(ARGB8888), 0x07FFFFFF, F(RGB565), 0x1234, 0x1234, VYR_BLEND_ALPHA},
    {"blend to 565, thick", F(ARGB8888), 0xF8FF0000, F(RGB565), 0x1234, 0xF800, VYR_BLEND_ALPHA},
    {"blend to 565", F(ARGB8888), 0xC8FFFFFF, F(RGB565), 0, 0xC638, VYR_BLEND_ALPHA},
    // One opacity for the surface.
    {"half", F(XRGB8888), 0x00FF0301, F(XRGB8888), 0x00000002, 0xFF7F0101, VYR_BLEND_ALPHA, 128},
    {"half, 24 bits", F(RGB24), 0xFF0000, F(RGB24), 0x0000FF, 0x80007F, VYR_BLEND_ALPHA, 128},
    {"fades onto nothing", F(XRGB8888), 0x00FF0000, F(ARGB8888), 0, 0x64640000, VYR_BLEND_ALPHA, 100},
    {"half onto nothing", F(XRGB8888), 0x00FF0000, F(ARGB8888), 0, 0x80800000, VYR_BLEND_ALPHA, 128},
    {"white over black", F(RGB565), 0xFFFF, F(RGB565), 0, 0xC638, VYR_BLEND_ALPHA, 200},
    {"black over white", F(RGB565), 0, F(RGB565), 0xFFFF, 0x31A6, VYR_BLEND_ALPHA, 200},
    {"565 average", F(RGB565), 0xFFFF, F(RGB565), 0, 0x7BEF, VYR_BLEND_ALPHA, 128},
    // A set padding bit once leaked into red.
    {"1555 average", F(XRGB1555), 0x8000, F(XRGB1555), 0, 0, VYR_BLEND_ALPHA, 128},
    // The other modes, and modulation.
    {"blend faded", F(ARGB8888), 0xFFFF0000, F(ARGB8888), 0xFF0000FF, 0xFF80007F, VYR_BLEND_ALPHA, 128},
    {"premultiplied", F(ARGB8888), 0x64C80000, F(ARGB8888), 0xFFC80000, 0xFFFF0000, VYR_BLEND_ALPHA_PREMULTIPLIED},
    {"add", F(ARGB8888), 0x80C80000, F(ARGB8888), 0x11640000, 0x11C80000, VYR_BLEND_ADD},
    {"add premultiplied", F(ARGB8888), 0x80C80000, F(ARGB8888), 0x11640000, 0x11FF0000, VYR_BLEND_ADD_PREMULTIPLIED},
    {"modulate", F(ARGB8888), 0x00640000, F(ARGB8888), 0x11C80000, 0x114E0000, VYR_BLEND_MODULATE},
    {"multiply", F(ARGB8888), 0x80640000, F(ARGB8888), 0x11C80000, 0x11B10000, VYR_BLEND_MULTIPLY},
    {"multiply elsewhere", F(ARGB8888), 0x80640000, F(RGBA8888), 0xC8000011, 0xB2000011, VYR_BLEND_MULTIPLY},
    {"coloured", F(XRGB8888), 0xFF8000, F(XRGB8888), 0, 0x804000, VYR_BLEND_NONE, 255, -1, {128, 128, 128, 255}},
    {"coloured to RGBA",
     F(RGBA8888),
     0xFF800040,
     F(RGBA8888),
     0,
     0x80400040,
     VYR_BLEND_NONE,
     255,
     -1,
     {128, 128, 128, 0}},
};

// Each case runs on surfaces of one row filled with a single colour, so every pixel of the result
// must equal the same number, wherever it lies.
TEST(Blit, GivesTheRightColours) {
  for (const Case &c : kCases) {
    // 3 and 21 leave a remainder after groups of four, eight or sixteen pixels, so code for the
    // ends of rows runs as well; 8 leaves none for groups of four or eight.
    for (int width : {1, 3, 8, 21}) {  // single pixels and vectors
      VYR_Surface *source = VYR_CreateSurface(width, 1, VYR_PixelFormat(c.source_format));
      VYR_Surface *destination = VYR_CreateSurface(width, 1, VYR_PixelFormat(c.destination_format));
      for (int x = 0; x < width; ++x) Put(source, x, c.source), Put(destination, x, c.destination);
      // Set even for VYR_BLEND_NONE, because surfaces with alpha blend by default; without this
      // the copies from ARGB8888 would be blended.
      VYR_SetSurfaceBlendMode(source, c.mode);
      VYR_SetSurfaceAlphaMod(source, uint8_t(c.alpha));
      VYR_SetSurfaceColorMod(source, c.color.r, c.color.g, c.color.b);
      if (c.key >= 0) VYR_SetSurfaceColorKey(source, true, uint32_t(c.key));
      ASSERT_TRUE(VYR_BlitSurface(source, nullptr, destination, nullptr)) << c.name << ": " << VYR_GetError();
      for (int x = 0; x < width; ++x)
        ASSERT_EQ(Get(destination, x), c.result) << c.name << std::hex << ": " << Get(destination, x) << " at " << x;
      VYR_DestroySurface(source);
      VYR_DestroySurface(destination);
    }
  }
}

// Each row of bytes spells the indices beside it and reaches into its second byte. MSB formats
// start at the high bits: 0x1B is 00 01 10 11, so 0, 1, 2, 3. LSB formats start at the low bits,
// where 0xE4 gives the same four.
TEST(Blit, TakesIndicesOfAllSizes) {
  struct {
    uint32_t format;
    uint8_t bytes[2];
    std::vector<int> indices;
  } cases[] = {{F(INDEX1MSB), {0xA0, 0x80}, {1, 0, 1, 0, 0, 0, 0, 0, 1}},
               {F(INDEX1LSB), {0x05, 0x01}, {1, 0, 1, 0, 0, 0, 0, 0, 1}},
               {F(INDEX2MSB), {0x1B, 0xC0}, {0, 1, 2, 3, 3}},
               {F(INDEX2LSB), {0xE4, 0x03}, {0, 1, 2, 3, 3}},
               {F(INDEX4MSB), {0x3C, 0x10}, {3, 12, 1}},
               {F(INDEX4LSB), {0xC3, 0x01}, {3, 12, 1}},
               {F(INDEX8), {3, 12}, {3, 12}}};
  for (auto &c : cases) {
    const int width = int(c.indices.size());
    VYR_Surface *source = VYR_CreateSurface(width, 1, VYR_PixelFormat(c.format));
    memcpy(source->pixels, c.bytes, 2);
    VYR_Palette *palette = VYR_CreateSurfacePalette(source);
    VYR_Color colors[16];
    // Red tells the index, at most 15 * 10 = 150, so a wrong index shows up as a wrong red; blue
    // is constant.
    for (int i = 0; i < 16; ++i) colors[i] = {uint8_t(i * 10), 0, 255, 255};
    // Palettes of one or two bits hold fewer than 16 colours, and only as many as fit are set.
    VYR_SetPaletteColors(palette, colors, 0, palette->ncolors < 16 ? palette->ncolors : 16);
    // Blits the picture from column start on and compares each pixel with color(index). A start of
    // 1 makes the reading begin inside a byte for the small formats. The destination is new each
    // time, so skipped pixels can be expected to be 0.
    auto expect = [&](uint32_t format, int start, auto color) {
      VYR_Surface *destination = VYR_CreateSurface(width, 1, VYR_PixelFormat(format));
      const VYR_Rect rect = {start, 0, width - start, 1};
      ASSERT_TRUE(VYR_BlitSurface(source, &rect, destination, nullptr)) << VYR_GetError();
      for (int x = start; x < width; ++x)
        EXPECT_EQ(Get(destination, x - start), color(uint32_t(c.indices[size_t(x)])))
            << std::hex << c.format << " at " << x;
      VYR_DestroySurface(destination);
    };
    // The shift binds tighter than the bitwise or: index 12 gives red 120, so 0xFF7800FF.
    expect(F(ARGB8888), 0, [](uint32_t i) { return 0xFF0000FF | i * 10 << 16; });
    expect(F(RGB24), 1, [](uint32_t i) { return 0x0000FF | i * 10 << 16; });
    // Red loses its three low bits before it moves to the top: index 12 gives 120 >> 3 = 15 and
    // the pixel 0x781F.
    expect(F(RGB565), 1, [](uint32_t i) { return 0x001F | i * 10 >> 3 << 11; });
    // For an indexed source the key is an index, not a colour. It stays set for the faded blit
    // further down.
    VYR_SetSurfaceColorKey(source, true, 1);
    expect(F(ARGB8888), 0, [](uint32_t i) { return i == 1 ? 0 : 0xFF0000FF | i * 10 << 16; });
    VYR_SetSurfaceBlendMode(source, VYR_BLEND_ALPHA);
    VYR_SetSurfaceAlphaMod(source, 128);
    // Fading onto empty pixels scales the colours and leaves 128 as alpha. Index 12 gives red 120
    // * 128 / 255 = 60, so 0x803C0080.
    expect(F(ARGB8888), 0, [](uint32_t i) { return i == 1 ? 0 : 0x80000080 | i * 10 * 128 / 255 << 16; });
    VYR_DestroySurface(source);
  }
}

// Pixels of ten bits a channel were once taken for smaller ones.
TEST(Blit, FadesSmallIndicesOntoTenBits) {
  VYR_Surface *source = VYR_CreateSurface(8, 1, VYR_PIXELFORMAT_INDEX1MSB);
  VYR_Surface *destination = VYR_CreateSurface(8, 1, VYR_PIXELFORMAT_XRGB2101010);
  VYR_CreateSurfacePalette(source);  // index 0 is white
  VYR_SetSurfaceBlendMode(source, VYR_BLEND_ALPHA);
  VYR_SetSurfaceAlphaMod(source, 51);
  // Both surfaces get the same linear colour space, so that the blit has no curve to apply and the
  // result stays a plain fraction of white.
  VYR_SetSurfaceColorspace(destination, VYR_COLORSPACE_SRGB_LINEAR);
  VYR_SetSurfaceColorspace(source, VYR_COLORSPACE_SRGB_LINEAR);
  ASSERT_TRUE(VYR_BlitSurface(source, nullptr, destination, nullptr)) << VYR_GetError();
  // An opacity of 51 is a fifth of 255, and 1023 / 5 rounds to 205 in each channel. The mask drops
  // the two padding bits.
  EXPECT_EQ(Get(destination, 7) & 0x3FFFFFFF, 205u << 20 | 205 << 10 | 205);
  VYR_DestroySurface(source);
  VYR_DestroySurface(destination);
}

// Blending onto indexed surfaces once stored indices of a colour cube, whatever the palette held.
TEST(Blit, FindsTheNearestColoursOfAPalette) {
  VYR_Surface *destination = VYR_CreateSurface(1, 1, VYR_PIXELFORMAT_INDEX8);
  const VYR_Color colors[] = {{0, 0, 0, 255}, {255, 0, 0, 255}, {127, 0, 0, 255}, {0, 0, 255, 255}};
  VYR_SetPaletteColors(VYR_CreateSurfacePalette(destination), colors, 0, 4);
  VYR_Surface *source = VYR_CreateSurface(1, 1, VYR_PIXELFORMAT_ARGB8888);
  // The order counts, as each blit starts from the index the one before left. Opaque blue 240 is
  // nearest to entry 3. Red 250 at alpha 128 over black is about 125, nearest to the 127 of entry
  // 2. The transparent pixel must then keep that 2, and opaque red finds entry 1.
  for (auto [pixel, index] : {std::pair(0xFF0000F0u, 3), {0x80FA0000u, 2}, {0x00FFFFFFu, 2}, {0xFFFF0000u, 1}}) {
    // Only the half-transparent pixel needs black below it; without the reset it would mix with
    // the blue of the first blit. The fully transparent one has alpha 0 and is left out, since it
    // has to find the 2.
    if (index == 2 && pixel >> 24) Put(destination, 0, 0);
    Put(source, 0, pixel);
    ASSERT_TRUE(VYR_BlitSurface(source, nullptr, destination, nullptr)) << VYR_GetError();
    EXPECT_EQ(Get(destination, 0), uint32_t(index)) << std::hex << pixel;
  }
  VYR_DestroySurface(source);
  VYR_DestroySurface(destination);
}

TEST(Blit, RefusesWhatItCannotDo) {
  // Returns "done" or the library's error text. The text is copied into a string before the
  // surfaces go, so later calls can't change it.
  auto blit = [](uint32_t from, uint32_t to, VYR_BlendMode mode = VYR_BLEND_NONE, bool palettes = true) {
    VYR_Surface *source = VYR_CreateSurface(4, 4, VYR_PixelFormat(from));
    VYR_Surface *destination = VYR_CreateSurface(4, 4, VYR_PixelFormat(to));
    if (palettes) VYR_CreateSurfacePalette(source), VYR_CreateSurfacePalette(destination);
    VYR_SetSurfaceBlendMode(source, mode);
    // Preparing the surfaces may itself leave an error, for instance when a palette is asked of a
    // format without indices; only the blit's own message should be compared.
    VYR_ClearError();
    const bool done = VYR_BlitSurface(source, nullptr, destination, nullptr);
    const std::string result = done ? "done" : VYR_GetError();
    VYR_DestroySurface(source);
    VYR_DestroySurface(destination);
    return result;
  };
  const char *kRefused = "Blit combination not supported";
  EXPECT_EQ(blit(F(XRGB8888), F(YUY2)), kRefused);
  EXPECT_EQ(blit(F(XRGB8888), F(INDEX1MSB)), kRefused);
  // Planar pictures once led to a division by zero.
  EXPECT_EQ(blit(F(YV12), F(XRGB8888)), kRefused);
  EXPECT_EQ(blit(F(INDEX4MSB), F(XRGB8888), VYR_BLEND_ADD), kRefused);
  // An INDEX8 destination needs a palette when colours have to be looked up in it. From INDEX8 to
  // INDEX8, two lines on, indices can be copied, and that works with no palettes at all.
  EXPECT_EQ(blit(F(ARGB8888), F(INDEX8), VYR_BLEND_ALPHA, false), kRefused);
  EXPECT_EQ(blit(F(RGBA128_FLOAT), F(INDEX8), VYR_BLEND_NONE, false), kRefused);
  EXPECT_EQ(blit(F(INDEX8), F(INDEX8), VYR_BLEND_NONE, false), "done");
  EXPECT_EQ(blit(F(INDEX4MSB), F(RGBA128_FLOAT)), "done");
}

// Rows that don't begin at words: their ends once were taken for a multiple of four bytes.
TEST(Blit, TakesAnyPitch) {
  constexpr int kWidth = 19, kHeight = 5;
  for (uint32_t from : {F(XRGB8888), F(RGB565), F(RGB24), F(ARGB8888)})
    for (uint32_t to : {F(ARGB8888), F(RGB565), F(XBGR8888)}) {
      std::vector<uint8_t> pixels(4000, 0x11), result(4000, 0xEE);
      // Nineteen pixels plus a few spare bytes: 19 * 4 + 1 = 77 or 19 * 2 + 1 = 39 for the
      // destination, both odd, so most rows start off a word boundary.
      const int source_pitch = kWidth * BytesOf(from) + 3, pitch = kWidth * BytesOf(to) + 1;
      VYR_Surface *source = VYR_CreateSurfaceFrom(kWidth, kHeight, VYR_PixelFormat(from), pixels.data(), source_pitch);
      VYR_Surface *destination = VYR_CreateSurfaceFrom(kWidth, kHeight, VYR_PixelFormat(to), result.data(), pitch);
      // The 0x11 in every byte is also the alpha of ARGB8888, which would otherwise blend.
      VYR_SetSurfaceBlendMode(source, VYR_BLEND_NONE);
      ASSERT_TRUE(VYR_BlitSurface(source, nullptr, destination, nullptr));
      for (int y = 0; y < kHeight; ++y) {
        // The spare byte behind the last pixel must keep its 0xEE.
        EXPECT_EQ(result[size_t(y * pitch + kWidth * BytesOf(to))], 0xEE);
        // Looks at the last byte but one, as the very last of an XBGR8888 pixel can be padding
        // that a blit may leave alone.
        EXPECT_NE(result[size_t(y * pitch + kWidth * BytesOf(to) - 2)], 0xEE);
      }
      VYR_DestroySurface(source);
      VYR_DestroySurface(destination);
    }
}

// With blending, which pictures with alpha have from the start, it once drew what it had just drawn.
TEST(Blit, KeepsTheSourceWhenASurfaceMovesOverItself) {
  VYR_Surface *surface = VYR_CreateSurface(8, 8, VYR_PIXELFORMAT_ARGB8888);
  auto *pixels = static_cast<uint32_t *>(surface->pixels);
  // Bit 0 of i chooses blending, bit 1 the direction: down and right by one pixel, or up and left.
  // Moving down, a plain loop from the top would overwrite rows it has yet to read.
  for (int i = 0; i < 4; ++i) {
    VYR_SetSurfaceBlendMode(surface, i & 1 ? VYR_BLEND_ALPHA : VYR_BLEND_NONE);
    const VYR_Rect to = i & 2 ? VYR_Rect{1, 1, 6, 6} : VYR_Rect{0, 0, 6, 6}, from = {1 - to.x, 1 - to.y, 6, 6};
    // Each pixel holds its own number, with full alpha so that blending gives the same result as
    // copying. After a move down and right, pixel 9 must hold 0.
    for (uint32_t place = 0; place < 64; ++place) pixels[place] = place | 0xFF000000;
    ASSERT_TRUE(VYR_BlitSurface(surface, &from, surface, &to));
    for (int y = 0; y < 6; ++y)
      for (int x = 0; x < 6; ++x)
        EXPECT_EQ(pixels[(to.y + y) * 8 + to.x + x] & 0xFFFFFF, uint32_t((from.y + y) * 8 + from.x + x));
  }
  VYR_DestroySurface(surface);
}

}  // namespace
