// Palettes, and the way between colours and pixel values. One thread a palette.
#include <vyr3/memory.h>
#include <vyr3/surface.h>

#include <algorithm>
#include <atomic>

#include "base/numbers.h"
#include "base/wide.h"
#include "frame/opener.h"
#include "pixels/format_p.h"
#include "pixels/surface_p.h"

// Makes and shares palettes, and turns 8-bit colours into pixel values and back. A palette gets
// its serial once, from a counter, and a new version with each VYR_SetPaletteColors; caches
// compare both to notice a change. The mapping functions meet in MapColor, which searches the
// palette for indexed formats and packs the channels for others, while VYR_GetRGBA goes the
// opposite way.
struct PaletteCount {
  std::atomic<uint32_t> made = 0;
};
static PerOpener<PaletteCount> palettes;

VYR_Palette *VYR_CreatePalette(int ncolors) {
  if (ncolors <= 0) return InvalidParameter("ncolors"), nullptr;
  auto *palette = AllocateRecord<PaletteRecord>();
  if (!palette) return nullptr;
  size_t entries = ncolors < 256 ? 256 : size_t(ncolors);  // so that every byte has a colour
  palette->colors = static_cast<VYR_Color *>(VYR_AllocateZeroedMemory(entries, sizeof(VYR_Color)));
  if (!palette->colors) {
    VYR_FreeMemory(palette);
    return nullptr;
  }
  // With 16 colours, entries 0 to 15 become opaque white and 16 to 255 stay 0.
  memset(palette->colors, 255, size_t(ncolors) * sizeof(VYR_Color));
  palette->ncolors = ncolors;
  palette->version = palette->refcount = 1;
  // Counting starts at 1, since PaletteState uses 0 for no palette.
  palette->serial = ++palettes->made;
  return palette;
}

bool VYR_SetPaletteColors(VYR_Palette *palette, const VYR_Color *colors, int first, int count) {
  if (!palette) return false;
  // Colours beyond the end are dropped, but the rest are still set: 10 colours from 250 on in a
  // palette of 256 set 6 and return false. A first outside the palette leaves no room at all.
  int room = first >= 0 && first < palette->ncolors ? palette->ncolors - first : 0;
  bool fits = count <= room;
  if (!fits) count = room;
  if (count > 0) {
    if (!colors) return InvalidParameter("colors");
    // The caller may have edited the entries in place. Then there is nothing to copy, but the
    // version must still rise.
    if (colors != palette->colors + first) memmove(palette->colors + first, colors, size_t(count) * sizeof(VYR_Color));
  }
  // After an overflow the version skips 0.
  if (!++palette->version) palette->version = 1;
  return fits;
}

// The memory goes only when the last holder does.
void VYR_DestroyPalette(VYR_Palette *palette) {
  if (!palette || !RemoveHolder(palette)) return;
  VYR_FreeMemory(palette->colors);
  VYR_FreeMemory(palette);
}

// Of the first 256 colours, since the result is a byte. Colours are taken as words, in whatever byte order, and their
// indices go along in the distances: so the compiler can compare many at a time.
WIDE_VECTORS uint8_t VYR_FindColor(const VYR_Palette *palette, uint8_t r, uint8_t g, uint8_t b, uint8_t a) {
  const VYR_Color color = {r, g, b, a}, *colors = palette->colors;
  const uint32_t wanted = LoadWord<uint32_t>(&color);
  // An empty palette gives index 0.
  uint32_t best = palette->ncolors > 0 ? 0xFFFFFFFF : 0;
  for (int i = 0, count = std::min(palette->ncolors, 256); i < count; i++) {
    uint32_t word = LoadWord<uint32_t>(colors + i), distance = 0;
    for (int shift = 0; shift < 32; shift += 8) {
      int difference = int(word >> shift & 255) - int(wanted >> shift & 255);
      distance += uint32_t(difference * difference);
    }
    // The smallest word has the smallest distance and, among equals, the lowest index: distance 2
    // at entries 3 and 7 gives 515 and 519, and the low byte of 515 is 3. The largest distance, 4
    // * 255 * 255 = 260100, still fits above the index.
    best = std::min(best, distance << 8 | uint32_t(i));
  }
  return uint8_t(best);
}

void VYR_Fill332Palette(VYR_Palette *palette) {
  if (palette->ncolors != 256) return;
  const uint8_t *wide = VYR_BitExpansionTables[3];
  // The index holds 3 bits of red, 3 of green and 2 of blue: 227 is red 7, green 0 and blue 3,
  // which becomes 3 * 85 = 255.
  for (int i = 0; i < 256; i++) palette->colors[i] = {wide[i >> 5], wide[i >> 2 & 7], uint8_t((i & 3) * 85), 255};
}

uint8_t VYR_LookupRGBAColor(ColorMemo *memo, uint32_t rgba, const VYR_Palette *palette) {
  if (!palette) return 0;
  // The top 10 bits of the product choose one of the 1024 entries. Colours that share an entry
  // replace each other, so the full colour is compared before the index is used.
  ColorMemo::Entry &entry = memo->entries[rgba * 0x9E3779B1u >> 22];
  if (!entry.found || entry.rgba != rgba) {
    uint8_t r = uint8_t(rgba >> 24), g = uint8_t(rgba >> 16), b = uint8_t(rgba >> 8), a = uint8_t(rgba);
    entry = {rgba, VYR_FindColor(palette, r, g, b, a) + 1u};
  }
  return uint8_t(entry.found - 1);
}

// A palette whose alphas are all 0 counts as opaque with alpha unused, rather than as invisible.
// All 255 gives true for both, and a mixture gives not opaque but alpha used.
void VYR_DetectPaletteAlpha(const VYR_Palette *palette, bool *opaque, bool *alpha_used) {
  bool all_opaque = true, all_clear = true;
  for (int i = 0; i < palette->ncolors; i++) {
    if (palette->colors[i].a != 255) all_opaque = false;
    if (palette->colors[i].a != 0) all_clear = false;
  }
  *opaque = all_opaque || all_clear;
  *alpha_used = all_opaque || !all_clear;
}

// Not symmetric: a may be the shorter one, as long as each of its indices means the same colour in
// b. Alpha counts too.
bool VYR_PaletteMatches(const VYR_Palette *a, const VYR_Palette *b) {
  return a == b || (a->ncolors <= b->ncolors && !memcmp(a->colors, b->colors, size_t(a->ncolors) * sizeof(VYR_Color)));
}

// 8 bits to a channel of any width.
static uint32_t Narrow(uint8_t value, int bits, int shift) {
  // Up to 8 bits the low bits are cut off: 200 in 5 bits is 25. Wider channels are scaled to 0 to
  // 1023 with rounding: 128 becomes 514 and 255 becomes 1023.
  uint32_t channel = bits <= 8 ? uint32_t(value >> (8 - bits)) : (value * 2046u + 255) / 510;
  return channel << shift;
}

// With opaque set, all alpha bits of the format are filled, whatever c.a says. Errors return 0,
// which is also a valid pixel, so the value alone does not reveal them.
static uint32_t MapColor(const VYR_PixelFormatDetails *format, const VYR_Palette *palette, VYR_Color c, bool opaque) {
  if (!format) return InvalidParameter("format"), 0;
  if (IsIndexed(format->format)) {
    if (!palette) return InvalidParameter("palette"), 0;
    return VYR_FindColor(palette, c.r, c.g, c.b, c.a);
  }
  return Narrow(c.r, format->Rbits, format->Rshift) | Narrow(c.g, format->Gbits, format->Gshift) |
         Narrow(c.b, format->Bbits, format->Bshift) |
         (opaque ? format->Amask : Narrow(c.a, format->Abits, format->Ashift) & format->Amask);
}

uint32_t VYR_MapRGB(const VYR_PixelFormatDetails *format, const VYR_Palette *palette, uint8_t r, uint8_t g, uint8_t b) {
  return MapColor(format, palette, {r, g, b, 255}, true);
}

uint32_t VYR_MapRGBA(const VYR_PixelFormatDetails *format, const VYR_Palette *palette, uint8_t r, uint8_t g, uint8_t b,
                     uint8_t a) {
  return MapColor(format, palette, {r, g, b, a}, false);
}

uint32_t VYR_MapSurfaceRGB(VYR_Surface *surface, uint8_t r, uint8_t g, uint8_t b) {
  // An invalid surface gives 1 here, unlike the 0 that MapColor returns on its errors.
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError(), 1;
  return VYR_MapRGB(Inside(surface)->fmt, Inside(surface)->palette, r, g, b);
}

uint32_t VYR_MapSurfaceRGBA(VYR_Surface *surface, uint8_t r, uint8_t g, uint8_t b, uint8_t a) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError(), 1;
  return VYR_MapRGBA(Inside(surface)->fmt, Inside(surface)->palette, r, g, b, a);
}

// Undoes Narrow: a 10-bit 514 comes back as 128. A channel of 0 bits reads as 255, so formats
// without alpha give opaque colours.
static uint8_t Widen(uint32_t pixel, uint32_t mask, int bits, int shift) {
  uint32_t channel = (pixel & mask) >> shift;
  return bits <= 8 ? VYR_BitExpansionTables[bits][channel] : uint8_t(channel >> (bits - 8));
}

void VYR_GetRGBA(uint32_t pixel, const VYR_PixelFormatDetails *format, const VYR_Palette *palette, uint8_t *r,
                 uint8_t *g, uint8_t *b, uint8_t *a) {
  VYR_Color color = {};
  if (format && IsIndexed(format->format)) {
    // An index outside the palette, like a missing palette or format, leaves the colour all 0,
    // alpha included.
    if (palette && pixel < uint32_t(palette->ncolors)) color = palette->colors[pixel];
  } else if (format) {
    color = {Widen(pixel, format->Rmask, format->Rbits, format->Rshift),
             Widen(pixel, format->Gmask, format->Gbits, format->Gshift),
             Widen(pixel, format->Bmask, format->Bbits, format->Bshift),
             Widen(pixel, format->Amask, format->Abits, format->Ashift)};
  }
  StoreChannels(color, r, g, b, a);
}

void VYR_GetRGB(uint32_t pixel, const VYR_PixelFormatDetails *format, const VYR_Palette *palette, uint8_t *r,
                uint8_t *g, uint8_t *b) {
  VYR_GetRGBA(pixel, format, palette, r, g, b, nullptr);
}
