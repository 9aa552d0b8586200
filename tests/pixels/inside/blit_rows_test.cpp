// The fast blits against the plain ones.
#include <gtest/gtest.h>
#include <vyr3/cpu.h>

#include <cstring>
#include <random>
#include <vector>

#include "pixels/blit/choose.h"
#include "pixels/blit/rows.h"

namespace {

// One indexed format and packed ones of one to four bytes a pixel. The two tests that blit whole
// surfaces pair each format with each, itself included, which makes 19 times 19, or 361, pairs.
constexpr uint32_t kFormats[] = {
    VYR_PIXELFORMAT_INDEX8,   VYR_PIXELFORMAT_RGB332,   VYR_PIXELFORMAT_XRGB4444, VYR_PIXELFORMAT_BGRA4444,
    VYR_PIXELFORMAT_XBGR1555, VYR_PIXELFORMAT_ARGB1555, VYR_PIXELFORMAT_RGBA5551, VYR_PIXELFORMAT_RGB565,
    VYR_PIXELFORMAT_BGR565,   VYR_PIXELFORMAT_RGB24,    VYR_PIXELFORMAT_BGR24,    VYR_PIXELFORMAT_XRGB8888,
    VYR_PIXELFORMAT_RGBX8888, VYR_PIXELFORMAT_XBGR8888, VYR_PIXELFORMAT_BGRX8888, VYR_PIXELFORMAT_ARGB8888,
    VYR_PIXELFORMAT_RGBA8888, VYR_PIXELFORMAT_ABGR8888, VYR_PIXELFORMAT_BGRA8888};
// The lengths 1 to 17 leave a vector loop many different remainders, and 35 and 300 let it run for
// longer. The buffers of the tests are sized for 300: a row that starts at 8 ends at 308, inside
// the narrowest surface of 310.
constexpr int kWidths[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 35, 300};

// The seed is fixed, so a failing run can be repeated. The tests share this state: one more draw
// changes the numbers of all that follows, and a test run by itself can meet other numbers than in
// a full run.
std::mt19937 generator(7);
// Gives 0 to below - 1. A below of 0 would divide by zero.
int Random(int below) { return int(generator() % unsigned(below)); }

// A surface with random pixels. Many of them are equal, transparent or opaque.
VYR_Surface *Noise(int width, int height, uint32_t format) {
  // The caller owns the surface and has to destroy it.
  VYR_Surface *surface = VYR_CreateSurface(width, height, VYR_PixelFormat(format));
  const VYR_PixelFormatDetails *details = Inside(surface)->fmt;
  if (IsIndexed(format)) {
    VYR_Palette *palette = VYR_CreateSurfacePalette(surface);
    VYR_Color colors[256];
    for (VYR_Color &c : colors)
      c = {uint8_t(Random(256)), uint8_t(Random(256)), uint8_t(Random(256)), uint8_t(Random(256))};
    VYR_SetPaletteColors(palette, colors, 0, palette->ncolors);
  }
  // Fills the whole pitch, so unused bits of pixels and the bytes behind a row are random too.
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < surface->pitch; ++x)
      static_cast<uint8_t *>(surface->pixels)[y * surface->pitch + x] = uint8_t(Random(256));
  if (details->Amask || details->bytes_per_pixel == 4) {
    const uint32_t alpha = details->Amask ? details->Amask : 0;
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x) {
        uint8_t *at = static_cast<uint8_t *>(surface->pixels) + y * surface->pitch + x * details->bytes_per_pixel;
        uint32_t pixel = LoadPixel(at, details->bytes_per_pixel);
        // Clearing comes first and setting second, so a pixel drawn for both ends up opaque. On
        // average 4 of 16 are made opaque, 3 of 16 transparent, and 9 of 16 keep a random alpha.
        if (Random(4) == 0) pixel &= ~alpha;
        if (Random(4) == 0) pixel |= alpha;
        StorePixel(at, details->bytes_per_pixel, pixel);
      }
  }
  return surface;
}

// Blits with one particular function.
void BlitWith(VYR_BlitFunc function, VYR_Surface *source, VYR_Rect from, VYR_Surface *destination, VYR_Rect to) {
  // A failed assertion returns from this helper only, and the calling test goes on to its
  // comparison.
  ASSERT_TRUE(VYR_MapSurface(source, destination)) << VYR_GetError();
  VYR_BlitMap &map = Inside(source)->map;
  // Mapping has already chosen a function for the pair of formats. It is replaced afterwards, as
  // mapping later would choose anew. With a null function the chosen one stays, which is what the
  // second test wants.
  if (function) map.data = reinterpret_cast<void *>(function);
  // The rectangles are copies, so those of the caller are unchanged for the next blit and for
  // Equal.
  ASSERT_TRUE(VYR_DoSoftwareBlit(source, &from, destination, &to));
  // Without this the function put in by hand could stay in the map for a later blit.
  VYR_InvalidateMap(&map);
}

// Whether the surfaces are equal, padding inside the rectangle aside.
testing::AssertionResult Equal(VYR_Surface *a, VYR_Surface *b, VYR_Rect rect) {
  const VYR_PixelFormatDetails *details = Inside(a)->fmt;
  // Both surfaces must have the format and size of a, whose masks and bounds serve for both. For
  // XRGB8888 the mask is 0x00FFFFFF, so the unused byte may differ inside the rectangle. An index
  // counts with all its bits.
  const uint32_t used = IsIndexed(a->format) ? ~0u : details->Rmask | details->Gmask | details->Bmask | details->Amask;
  const int bytes = details->bytes_per_pixel;
  for (int y = 0; y < a->h; ++y)
    for (int x = 0; x < a->w; ++x) {
      // Outside the rectangle all bits must agree, unused ones too, since a blit has no business
      // there.
      const bool inside = x >= rect.x && x < rect.x + rect.w && y >= rect.y && y < rect.y + rect.h;
      auto pixel = [&](VYR_Surface *s) {
        return LoadPixel(static_cast<uint8_t *>(s->pixels) + y * s->pitch + x * bytes, bytes) & (inside ? used : ~0u);
      };
      if (pixel(a) != pixel(b))
        return testing::AssertionFailure() << std::hex << pixel(a) << " is not " << pixel(b) << std::dec << " at " << x
                                           << "," << y << (inside ? "" : ", outside");
    }
  return testing::AssertionSuccess();
}

// The colours count only with the flag for modulating colour, and a only with the one for
// modulating alpha. Apply puts 255 in place of the rest.
struct Settings {
  uint32_t flags, key;
  uint8_t r, g, b, a;
};
void Apply(VYR_Surface *surface, const Settings &s) {
  VYR_BlitInfo &info = Inside(surface)->map.info;
  // The map goes first, so that the next blit chooses its function by the new flags and not by the
  // old ones.
  VYR_InvalidateMap(&Inside(surface)->map);
  info.flags = s.flags;
  info.colorkey = s.key;
  info.r = info.g = info.b = info.a = 255;
  if (s.flags & VYR_BLITFLAG_MODULATE_COLOR) info.r = s.r, info.g = s.g, info.b = s.b;
  if (s.flags & VYR_BLITFLAG_MODULATE_ALPHA) info.a = s.a;
}

// For each pair of formats 7 blends times 16 settings are tried. The same source goes to a surface
// and to its copy, through one function each, and the two must agree. The destination is not
// renewed between rounds, so later blits land on the results of earlier ones.
TEST(BlitRows, GiveTheResultsOfTheSlowBlit) {
  constexpr uint32_t kBlends[] = {0,
                                  VYR_BLITFLAG_BLEND,
                                  VYR_BLITFLAG_BLEND_PREMULTIPLIED,
                                  VYR_BLITFLAG_ADD,
                                  VYR_BLITFLAG_ADD_PREMULTIPLIED,
                                  VYR_BLITFLAG_MOD,
                                  VYR_BLITFLAG_MUL};
  for (uint32_t from : kFormats) {
    for (uint32_t to : kFormats) {
      VYR_Surface *source = Noise(310, 3, from), *first = Noise(310, 3, to);
      for (uint32_t blend : kBlends)
        for (uint32_t others = 0; others < 16; ++others) {
          uint32_t flags = blend | (others & 3) | (others & 4 ? uint32_t(VYR_BLITFLAG_COLORKEY) : 0);
          const bool scaled = others & 8;
          if (scaled) flags |= VYR_BLITFLAG_NEAREST;
          const int bytes = Inside(source)->fmt->bytes_per_pixel;
          // The key is the value of the first pixel of the surface, so at least one pixel has it.
          Apply(source, {flags, LoadPixel(source->pixels, bytes), uint8_t(Random(256)), uint8_t(Random(256)),
                         uint8_t(Random(256)), uint8_t(Random(256))});
          const int width = kWidths[Random(std::size(kWidths))], shift = Random(9), at = Random(9);
          VYR_Rect from_rect = {shift, 0, width, 3}, to_rect = {at, 0, width, 3};
          // Stretches or shrinks sideways to 1 to 300 pixels, and makes three rows from two. The
          // widest still ends at 308.
          if (scaled) to_rect.w = 1 + Random(300), from_rect.h = 2;
          if (width < 100) {  // the key has to be met
            uint8_t *pixel = static_cast<uint8_t *>(source->pixels) + shift * bytes;
            StorePixel(pixel, bytes, Inside(source)->map.info.colorkey);
          }
          // Copied before the first blit, so that both functions start from the same destination.
          VYR_Surface *second = VYR_DuplicateSurface(first);
          BlitWith(VYR_Blit_Rows, source, from_rect, first, to_rect);
          BlitWith(VYR_Blit_Slow, source, from_rect, second, to_rect);
          ASSERT_TRUE(Equal(first, second, to_rect))
              << VYR_GetPixelFormatName(VYR_PixelFormat(from)) << " to " << VYR_GetPixelFormatName(VYR_PixelFormat(to))
              << " flags " << std::hex << flags << std::dec << " width " << width << " to " << to_rect.w;
          VYR_DestroySurface(second);
        }
      VYR_DestroySurface(source);
      VYR_DestroySurface(first);
    }
  }
}

// What the chosen functions should give for one pixel, where that is not what the slow blit gives.
uint32_t Judge(const VYR_BlitInfo &info, uint32_t s, uint32_t d, const VYR_Palette *from_colors,
               const VYR_Palette *to_colors) {
  const VYR_PixelFormatDetails *from = info.src_fmt, *to = info.dst_fmt;
  // Alpha does not count when a pixel is compared with the key. With ARGB8888, 0x80FF00FF matches
  // the key 0xFFFF00FF, as they differ in the top byte only. An index is compared whole.
  const uint32_t key_mask = from_colors ? ~0u : from->Rmask | from->Gmask | from->Bmask;
  if (info.flags & VYR_BLITFLAG_COLORKEY && !((s ^ info.colorkey) & key_mask)) return d;
  VYR_Color a, b;
  VYR_GetRGBA(s, from, from_colors, &a.r, &a.g, &a.b, &a.a);
  VYR_GetRGBA(d, to, to_colors, &b.r, &b.g, &b.b, &b.a);
  const bool blended = info.flags & VYR_BLITFLAG_BLEND, faded = info.flags & VYR_BLITFLAG_MODULATE_ALPHA;
  // An indexed source with a key but no surface alpha is copied even when blending is on: the
  // alpha of its palette does not weigh the colours. This has to be settled before the blending
  // rules below.
  if (!blended || (from_colors && !faded && info.flags & VYR_BLITFLAG_COLORKEY))
    return VYR_MapRGBA(to, to_colors, a.r, a.g, a.b, a.a);

  // These green masks belong to 16-bit formats with 6 and with 5 bits of green. Of the formats
  // above, RGB565, BGR565 and XBGR1555 pass; ARGB1555 drops out for its alpha, and RGBA5551
  // because its green lies elsewhere.
  const bool wide_green = to->Gmask == 0x07E0, narrow_green = to->Gmask == 0x03E0 && !to->Amask;
  if (to->bytes_per_pixel == 2 && (wide_green || narrow_green)) {
    // True for sources with alpha in the top byte whose blue is at the low end just when the
    // destination's is. ARGB8888 to RGB565 fits, ARGB8888 to BGR565 does not.
    const bool words = from->Amask == 0xFF000000 && (from->Bmask == 0xFF) == (to->Bmask == 0x1F);
    if ((!faded && words) || (from == to && !(info.flags & VYR_BLITFLAG_COLORKEY) && faded)) {
      // Five bits of opacity are enough for channels of five or six bits: 255 becomes 31, 128
      // becomes 16, and anything under 8 becomes 0.
      const int opacity = faded ? info.a >> 3 : a.a >> 3;
      if (!faded && !opacity) return d;
      uint32_t result = 0;
      for (auto [mask, shift] : {std::pair(to->Rmask, to->Rshift), {to->Gmask, to->Gshift}, {to->Bmask, to->Bshift}}) {
        const int x = int((VYR_MapRGB(to, nullptr, a.r, a.g, a.b) & mask) >> shift), y = int((d & mask) >> shift);
        // The general formula shifts by 5, thus divides by 32, and never reaches x: from 0 towards
        // 31 at opacity 31 it gives 961 >> 5, or 30. So an opaque pixel is taken as it is. A
        // surface alpha of 128 takes the plain mean, rounded down.
        const int mixed = faded && info.a == 128    ? (x + y) >> 1
                          : opacity == 31 && !faded ? x
                                                    : y + ((x - y) * opacity >> 5);
        result |= uint32_t(mixed) << shift;
      }
      return result;
    }
  }
  // For an indexed source the alpha of the palette and that of the surface are multiplied: 128 and
  // 128 give 64. For others the surface alpha stands alone, which suits the test, since it skips
  // fading for sources with an alpha channel.
  const int opacity = faded ? (from_colors ? a.a * info.a / 255 : info.a) : a.a;
  auto mix = [opacity](int x, int y) { return uint8_t((x * opacity + y * (255 - opacity)) / 255); };
  const bool same = from->Rmask == to->Rmask && from->Rmask && (to->Rmask | to->Gmask | to->Bmask) == 0xFFFFFF;
  if (faded && same && from->bytes_per_pixel == 4 && to->bytes_per_pixel == 4 && !to->Amask &&
      !(info.flags & VYR_BLITFLAG_COLORKEY)) {
    // At 128 the mean is expected, not the weighted sum. For 255 over 0 the mean is 127, while mix
    // would give 128.
    if (info.a == 128)
      return VYR_MapRGB(to, nullptr, uint8_t((a.r + b.r) / 2), uint8_t((a.g + b.g) / 2), uint8_t((a.b + b.b) / 2));
    return VYR_MapRGB(to, nullptr, mix(a.r, b.r), mix(a.g, b.g), mix(a.b, b.b));
  }
  // Alpha is mixed towards 255, whatever the source: opacity 128 over an alpha of 100 gives (32640
  // + 12700) / 255, or 177.
  return VYR_MapRGBA(to, to_colors, mix(a.r, b.r), mix(a.g, b.g), mix(a.b, b.b), mix(255, b.a));
}

// Whatever function is chosen, for common settings.
TEST(BlitRows, ChosenFunctionsDoPlainArithmetic) {
  constexpr uint32_t kFade = VYR_BLITFLAG_BLEND | VYR_BLITFLAG_MODULATE_ALPHA;
  for (uint32_t from : kFormats)
    for (uint32_t to : kFormats) {
      VYR_Surface *source = Noise(320, 2, from), *destination = Noise(320, 2, to);
      const VYR_PixelFormatDetails *details = Inside(source)->fmt;
      // Fading is listed twice, so it runs with two sets of random opacities.
      for (uint32_t flags : {0u, uint32_t(VYR_BLITFLAG_COLORKEY), uint32_t(VYR_BLITFLAG_BLEND), kFade, kFade,
                             VYR_BLITFLAG_BLEND | VYR_BLITFLAG_COLORKEY, kFade | VYR_BLITFLAG_COLORKEY}) {
        // These go to the slow blit's rounding.
        if (flags & VYR_BLITFLAG_BLEND && flags != VYR_BLITFLAG_BLEND && details->Amask) continue;
        if (flags == (VYR_BLITFLAG_BLEND | VYR_BLITFLAG_COLORKEY) && !IsIndexed(from)) continue;
        if (flags & VYR_BLITFLAG_BLEND && IsIndexed(from) && Inside(destination)->fmt->bytes_per_pixel == 1) continue;
        for (int width : kWidths) {
          const int bytes = details->bytes_per_pixel;
          // One time in three the alpha is 128, which has branches of its own in Judge, and
          // otherwise 1 to 254.
          Apply(source, {flags, LoadPixel(source->pixels, bytes), 0, 0, 0, uint8_t(Random(3) ? Random(254) + 1 : 128)});
          const VYR_Rect from_rect = {Random(9), 0, width, 2}, to_rect = {Random(9), 0, width, 2};
          VYR_Surface *expected = VYR_DuplicateSurface(destination);
          // Judge reads src_fmt and dst_fmt from the map, which Apply does not set, so the
          // surfaces are mapped before it is asked. BlitWith maps them again.
          ASSERT_TRUE(VYR_MapSurface(source, destination)) << VYR_GetError();
          for (int y = 0; y < 2; ++y)
            for (int x = 0; x < width; ++x) {
              auto at = [&](VYR_Surface *s, int column) {
                return static_cast<uint8_t *>(s->pixels) + y * s->pitch + column * Inside(s)->fmt->bytes_per_pixel;
              };
              uint8_t *pixel = at(expected, to_rect.x + x);
              const int to_bytes = Inside(destination)->fmt->bytes_per_pixel;
              StorePixel(pixel, to_bytes,
                         Judge(Inside(source)->map.info, LoadPixel(at(source, from_rect.x + x), bytes),
                               LoadPixel(pixel, to_bytes), Inside(source)->palette, Inside(destination)->palette));
            }
          // The expected picture is finished by now, since this blit overwrites the destination it
          // was computed from.
          BlitWith(nullptr, source, from_rect, destination, to_rect);
          ASSERT_TRUE(Equal(destination, expected, to_rect))
              << VYR_GetPixelFormatName(VYR_PixelFormat(from)) << " to " << VYR_GetPixelFormatName(VYR_PixelFormat(to))
              << " flags " << std::hex << flags << std::dec << " width " << width << " opacity "
              << int(Inside(source)->map.info.a);
          VYR_DestroySurface(expected);
        }
      }
      VYR_DestroySurface(source);
      VYR_DestroySurface(destination);
    }
}

// Both builds of the row functions, at all short lengths, with guard bytes.
TEST(BlitRows, WideOnesEqualPlainOnes) {
  if (!HasWideRows()) GTEST_SKIP() << "no wide vectors here";
  // Room for 400 pixels of four bytes. The longest row ends at byte 7 + 1200, so the bytes behind
  // it are guards.
  std::vector<uint8_t> source(4 * 400), start(4 * 400);
  for (uint8_t &byte : source) byte = uint8_t(Random(256));
  for (uint8_t &byte : start) byte = uint8_t(Random(256));
  auto compare = [&](auto plain, auto wide, const auto &how, const char *name) {
    for (int width : kWidths)
      for (int shift = 0; shift < 8; ++shift) {
        // Both functions start from the same bytes and the whole buffers are compared, so a write
        // before or behind the row fails as well. Destinations start at byte 0 to 7 and sources at
        // 0 to 3, to cover unaligned addresses.
        std::vector<uint8_t> first = start, second = start;
        plain({first.data() + shift, source.data() + shift / 2, 0, 0, width, 1}, how);
        wide({second.data() + shift, source.data() + shift / 2, 0, 0, width, 1}, how);
        ASSERT_EQ(first, second) << name << " width " << width << " shift " << shift;
      }
  };
  for (int mode = 0; mode < kCombineModes; ++mode)
    for (int features = 0; features < 4; ++features) {
      Combination how = {Random(2) ? 0x03020100u : 0x03000102, ~0u, 0, uint32_t(generator()), 0, 0xC0, 24, 0, 0};
      // This has to precede the next two lines, which build their masks from alpha_shift. A shift
      // of 24 makes take 0x00FFFFFF, and a shift of 0 makes it 0xFFFFFF00.
      if (Random(2)) how.order = 0x00010203, how.alpha_shift = 0;
      if (Random(2)) how.take = ~(0xFFu << how.alpha_shift), how.set = uint32_t(Random(256)) << how.alpha_shift;
      // The fill is cut to the cleared bits, so it cannot spill into colours.
      if (Random(2)) how.clear = 0xFFu << how.alpha_shift, how.fill = how.clear & generator();
      compare(kPlainRows.combine[mode][features / 2][features % 2], kWideRows.combine[mode][features / 2][features % 2],
              how, ("mode " + std::to_string(mode)).c_str());
    }
  // Opacities have five bits here, as in Judge: both ends of the range and two values between.
  for (bool wide_green : {true, false})
    for (int opacity : {0, 1, 15, 31}) {
      const Blend16 how = {wide_green, opacity};
      compare(kPlainRows.over16, kWideRows.over16, how, "over16");
      compare(kPlainRows.fade16, kWideRows.fade16, how, "fade16");
      compare(kPlainRows.average16, kWideRows.average16, how, "average16");
    }
}

}  // namespace
