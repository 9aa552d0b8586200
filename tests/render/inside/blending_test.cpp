// What becomes of a pixel that a turned picture or a textured triangle is drawn on: every mode, against plain sums.
#include <algorithm>
#include <random>
#include <utility>

#include "render/overlay/turned.h"
#include "tests/render/scene.h"

// Draws noise on noise through two drawing paths and compares each pixel with a slow reference
// sum. Blended is that reference for both: it takes a source colour already passed through Tinted,
// and the colour that lay there before. The turned copies also need the filtering and the coarser
// rounding of a faster path worked out first, while the triangles must match Blended exactly.
// Generators have fixed seeds, so a failure comes back with the same pixels.
static constexpr VYR_BlendMode kModes[] = {VYR_BLEND_NONE,
                                           VYR_BLEND_ALPHA,
                                           VYR_BLEND_ADD,
                                           VYR_BLEND_MODULATE,
                                           VYR_BLEND_MULTIPLY,
                                           VYR_BLEND_ALPHA_PREMULTIPLIED,
                                           VYR_BLEND_ADD_PREMULTIPLIED};
static constexpr VYR_PixelFormat kFormats[] = {VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_XRGB8888,
                                               VYR_PIXELFORMAT_BGRA8888, VYR_PIXELFORMAT_RGB565};
static constexpr VYR_Color kColors[] = {
    {255, 255, 255, 255}, {255, 255, 255, 100}, {255, 90, 0, 255}, {7, 80, 200, 130}};

// Many bytes are 0 or 255.
static VYR_Surface *Noise(VYR_PixelFormat format, int w, int h, std::mt19937 &random) {
  VYR_Surface *surface = VYR_CreateSurface(w, h, format);
  // The loop runs over the whole pitch, so padding bytes are filled too. Half of the bytes are
  // arbitrary, a quarter 0 and a quarter 255, which makes fully clear and fully opaque pixels
  // common.
  for (int i = 0; i < surface->pitch * h; ++i)
    static_cast<uint8_t *>(surface->pixels)[i] = uint8_t(random() % 2 ? random() : random() % 2 * 255);
  return surface;
}
static VYR_Color ColorAt(VYR_Surface *surface, int x, int y) {
  VYR_Color color;
  VYR_ReadSurfacePixel(surface, x, y, &color.r, &color.g, &color.b, &color.a);
  return color;
}
// One word for all four channels lets a single comparison cover them, and reads well in
// hexadecimal when it fails.
static uint32_t Word(VYR_Color c) { return uint32_t(c.a) << 24 | uint32_t(c.r << 16 | c.g << 8 | c.b); }

// The mix also runs on alpha, and its result is cut to a byte, so it must stay within 0 to 255.
template <class Mix>
static VYR_Color Each(VYR_Color s, VYR_Color d, Mix mix) {
  return {uint8_t(mix(s.r, d.r)), uint8_t(mix(s.g, d.g)), uint8_t(mix(s.b, d.b)), uint8_t(mix(s.a, d.a))};
}

static VYR_Color Blended(VYR_BlendMode mode, VYR_Color s, VYR_Color d) {
  int a = s.a, rest = 255 - a;
  bool straight = mode == VYR_BLEND_ALPHA || mode == VYR_BLEND_ADD, over = false;
  // Straight colours are multiplied by their alpha first and rounded down here, before the sum
  // rounds down again. For 200 with alpha 100 on 50, ALPHA gives 78 + 30 = 108.
  if (straight) s = {uint8_t(s.r * a / 255), uint8_t(s.g * a / 255), uint8_t(s.b * a / 255), s.a};
  VYR_Color result = Each(s, d, [&](int s, int d) {
    switch (mode) {
      case VYR_BLEND_ALPHA:
      case VYR_BLEND_ALPHA_PREMULTIPLIED:
        over = true;
        return std::min(s + d * rest / 255, 255);
      case VYR_BLEND_MODULATE:
        return s * d / 255;
      case VYR_BLEND_MULTIPLY:
        // The limit is needed: a source of 255 with alpha 0 on 255 would give 510.
        return std::min((s + rest) * d / 255, 255);
      default:
        return std::min(s + d, 255);
    }
  });
  if (mode == VYR_BLEND_NONE) return s;
  // Only the two ALPHA modes change the alpha of the target. NONE has already returned the source
  // with its own alpha.
  if (!over) result.a = d.a;
  return result;
}

static VYR_Color Tinted(VYR_Color c, VYR_Color tint) {
  return Each(c, tint, [](int c, int tint) { return c * tint / 255; });
}

// A quarter of a pixel to the right of where texels and pixels meet.
TEST(Blending, OfTurnedCopies) {
  constexpr int kSize = 40;
  std::mt19937 random(1);
  for (VYR_BlendMode mode : kModes)
    for (VYR_PixelFormat format : kFormats)
      for (const VYR_Color &tint : kColors)
        for (bool smooth : {false, true}) {
          VYR_Surface *from = Noise(format, kSize, kSize, random);
          // Drawing overwrites the target, so the sums need a copy of what was there.
          VYR_Surface *to = Noise(VYR_PIXELFORMAT_ARGB8888, kSize, kSize, random), *before = VYR_DuplicateSurface(to);
          OVL_DrawTurned(
              from, to,
              {{0, 0, kSize, kSize}, 0.25f, 0, kSize, kSize, {}, 0, VYR_FLIP_NONE, VYR_ScaleMode(smooth), mode, tint});
          // Whole words are mixed faster, and always rounded down.
          bool words = format != VYR_PIXELFORMAT_RGB565 && (tint.r & tint.g & tint.b) == 255 && mode <= VYR_BLEND_ALPHA;
          for (int y = 0; y < kSize; ++y)
            for (int x = 0; x < kSize; ++x) {
              VYR_Color s = ColorAt(from, x, y), d = ColorAt(before, x, y), expected;
              if (smooth)
                s = Each(ColorAt(from, std::max(x - 1, 0), y), s,
                         [&](int left, int right) { return (left * 64 + right * 192 + (words ? 0 : 128)) / 256; });
              s = Tinted(s, tint);
              expected = Blended(mode, s, d);
              if (words && mode == VYR_BLEND_ALPHA && s.a != 255) {
                // Dividing by 256 is a little darker than Blended: 255 with alpha 100 on 0 becomes
                // 99 instead of 100. Opaque pixels are kept out, because they would lose 1 in the
                // same way.
                expected = Each(s, d, [&](int c, int d) { return (c * s.a + d * (256 - s.a)) / 256; });
                expected.a = uint8_t(s.a + d.a * (255 - s.a) / 256);
                // A clear source must leave the target alone. The alpha sum above would turn 255
                // into 254.
                if (!s.a) expected = d;
              }
              ASSERT_EQ(Word(ColorAt(to, x, y)), Word(expected))
                  << std::hex << mode << " " << format << " " << Word(tint) << " " << smooth << " " << Word(s) << " on "
                  << Word(d);
            }
          for (VYR_Surface *surface : {from, to, before}) VYR_DestroySurface(surface);
        }
}

// Half transparent triangles of a texture without alpha once made an empty picture opaque.
TEST(Blending, OfTexturedTriangles) {
  constexpr int kSize = 40;
  std::mt19937 random(2);
  for (VYR_PixelFormat format : kFormats) {
    VYR_Surface *from = Noise(format, kSize, kSize, random);
    Canvas canvas(kSize, kSize, VYR_PIXELFORMAT_ARGB8888);
    VYR_Texture *texture = VYR_CreateTextureFromSurface(canvas.renderer, from);
    for (VYR_BlendMode mode : kModes)
      for (const VYR_Color &tint : kColors) {
        VYR_Surface *before = Noise(VYR_PIXELFORMAT_ARGB8888, kSize, kSize, random);
        // Written straight into the canvas, past the renderer. That works because the flush below
        // has already carried out the draws of the previous round, and because both surfaces have
        // the same format and width, so their rows match.
        std::copy_n(static_cast<uint8_t *>(before->pixels), before->pitch * kSize,
                    static_cast<uint8_t *>(canvas.surface->pixels));
        VYR_FColor color = {float(tint.r) / 255, float(tint.g) / 255, float(tint.b) / 255, float(tint.a) / 255};
        // The surface is half of the triangle.
        VYR_Vertex vertices[] = {
            {{0, 0}, color, {0, 0}}, {{2 * kSize, 0}, color, {2, 0}}, {{0, 2 * kSize}, color, {0, 2}}};
        VYR_SetTextureBlendMode(texture, mode);
        ASSERT_TRUE(VYR_RenderGeometry(canvas.renderer, texture, vertices, 3, nullptr, 0));
        // Geometry is only queued until now, and the pixels are read directly from the surface.
        VYR_FlushRenderer(canvas.renderer);
        for (int y = 0; y < kSize; ++y)
          for (int x = 0; x < kSize; ++x) {
            VYR_Color s = Tinted(ColorAt(from, x, y), tint), d = ColorAt(before, x, y);
            ASSERT_EQ(Word(ColorAt(canvas.surface, x, y)), Word(Blended(mode, s, d)))
                << std::hex << mode << " " << format << " " << Word(tint) << " " << Word(s) << " on " << Word(d);
          }
        VYR_DestroySurface(before);
      }
    VYR_DestroySurface(from);
  }
}
