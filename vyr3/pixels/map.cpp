// The blit map: what is worked out once for a pair of surfaces and kept for the blits that follow. One thread a source.
#include <vyr3/memory.h>

#include <utility>

#include "pixels/format_p.h"
#include "pixels/surface_p.h"

// Decides whether the tables and the blit that a source keeps still suit a destination, and makes
// them anew if not. VYR_MapSurface is the way in: MapFits compares formats, palettes and colour
// spaces, MakeTables builds what the pair of formats needs, and VYR_ChooseBlit comes last.
// Invalidation frees the tables and clears dst_fmt, so that the next comparison fails and
// everything is rebuilt.
void VYR_InvalidateMap(VYR_BlitMap *map) {
  VYR_BlitInfo &info = map->info;
  info.dst_fmt = nullptr;
  info.dst_pal = nullptr;
  map->dst_palette = map->src_palette = {};
  map->blit = map->other_blit = nullptr;
  VYR_FreeMemory(info.palette_map);
  info.palette_map = nullptr;
  VYR_FreeMemory(info.palette_lookup);
  info.palette_lookup = nullptr;
}

// The map has room for two blits, one for each state of the flag, so changing back and forth swaps
// them instead of choosing again. Asking for the state that is already set must not swap.
void SetNearestFlag(VYR_Surface *source, bool nearest) {
  VYR_BlitMap &map = Inside(source)->map;
  if (!(map.info.flags & VYR_BLITFLAG_NEAREST) == !nearest) return;
  map.info.flags ^= VYR_BLITFLAG_NEAREST;
  std::swap(map.blit, map.other_blit);
  std::swap(map.data, map.other_data);
}

// The destination surface itself is not compared: another one with the same format, palette state
// and colour space can use the same map.
static bool MapFits(const SurfaceRecord *source, const SurfaceRecord *destination) {
  const VYR_BlitMap &map = source->map;
  return map.info.dst_fmt == destination->fmt && map.dst_palette == PaletteState(destination->palette) &&
         map.src_palette == PaletteState(source->palette) && map.dst_colorspace == destination->colorspace &&
         map.src_colorspace == source->colorspace;
}

// Index to index: the nearest colour of the other palette for each colour.
static bool MapIndexes(SurfaceRecord *source, const VYR_Palette *to) {
  VYR_BlitMap &map = source->map;
  const VYR_Palette *from = source->palette;
  map.identity = !from || !to || VYR_PaletteMatches(from, to);
  if (map.identity) return true;
  // Zeroed, so indices from ncolors on become index 0.
  map.info.palette_map = static_cast<uint8_t *>(VYR_AllocateZeroedMemory(256, 1));
  if (!map.info.palette_map) return false;
  for (int i = 0; i < from->ncolors && i < 256; i++) {
    VYR_Color c = from->colors[i];
    map.info.palette_map[i] = VYR_FindColor(to, c.r, c.g, c.b, c.a);
  }
  return true;
}

// Index to pixel: each colour as the destination stores it, already modulated.
static bool MapColors(SurfaceRecord *source, const VYR_PixelFormatDetails *to) {
  VYR_BlitInfo &info = source->map.info;
  const VYR_Palette *palette = source->palette;
  if (!palette) return VYR_SetError("src does not have a palette set");
  int bytes = to->bytes_per_pixel;
  if (IsFourCC(to->format) || bytes > 4) return true;  // no blit reads a table for those
  // A 3-byte pixel gets a slot of 4 bytes, so colour 5 starts at byte 20.
  int step = bytes == 3 ? 4 : bytes;
  info.palette_map = static_cast<uint8_t *>(VYR_AllocateZeroedMemory(256, size_t(step)));
  if (!info.palette_map) return false;
  for (int i = 0; i < palette->ncolors && i < 256; i++) {
    VYR_Color c = palette->colors[i];
    // A modulation of 255 changes nothing; 200 modulated by 128 gives 100, as the division rounds
    // down.
    uint8_t r = uint8_t(c.r * info.r / 255), g = uint8_t(c.g * info.g / 255), b = uint8_t(c.b * info.b / 255);
    StorePixel(info.palette_map + i * step, bytes, VYR_MapRGBA(to, nullptr, r, g, b, uint8_t(c.a * info.a / 255)));
  }
  return true;
}

static bool MakeTables(SurfaceRecord *source, const SurfaceRecord *destination) {
  VYR_BlitMap &map = source->map;
  bool to_index = IsIndexed(destination->format);
  if (IsIndexed(source->format)) {
    if (!to_index) return MapColors(source, destination->fmt);
    if (!MapIndexes(source, destination->palette)) return false;
    // Equal palettes do not make equal bytes: 4-bit indices are packed two to a byte, 8-bit ones
    // are not. The table may still be null here, since the index values agree.
    if (source->fmt->bits_per_pixel != destination->fmt->bits_per_pixel) map.identity = 0;
    return true;
  }
  if (to_index) {
    // The remembered indices hold for the destination's present palette only. When that changes,
    // MapFits fails and the memo is freed with the rest.
    map.info.palette_lookup = AllocateRecord<ColorMemo>();
    return map.info.palette_lookup != nullptr;
  }
  map.identity = source->fmt == destination->fmt;
  return true;
}

bool VYR_MapSurface(VYR_Surface *source, VYR_Surface *destination) {
  SurfaceRecord *from = Inside(source), *to = Inside(destination);
  VYR_BlitMap &map = from->map;
  // Drawn onto itself, a surface gets locked, and then the encoded picture is gone.
  if (source == destination) VYR_UnRLESurface(source);
  // Set before the test, because a map that fits may have been used with a different destination.
  map.info.dst_surface = to;
  // The tables can fit while the blit is null, as after SetNearestFlag swapped in an empty place.
  // Then only the blit is chosen.
  if (MapFits(from, to)) return map.blit || VYR_ChooseBlit(source, destination);

  VYR_UnRLESurface(source);
  VYR_InvalidateMap(&map);
  map.identity = 0;
  if (!MakeTables(from, to)) {
    // Frees what was made so far and leaves dst_fmt null, so the next call tries again.
    VYR_InvalidateMap(&map);
    return false;
  }
  map.dst_palette = PaletteState(to->palette);
  map.src_palette = PaletteState(from->palette);
  map.dst_colorspace = to->colorspace;
  map.src_colorspace = from->colorspace;
  return VYR_ChooseBlit(source, destination);
}
