// Indexed sources: each index is looked up in a table of ready pixels, or its colour is blended.
// One thread a source surface.
#include <algorithm>

#include "pixels/blit/choose.h"
#include "pixels/blit/compose.h"
#include "pixels/blit/pixel.h"

namespace {

// Without a table, the indices themselves are stored.
template <int bytes, bool keyed>
void MapRow(uint8_t *to, const uint8_t *indices, int count, const VYR_BlitInfo &info) {
  // A table entry for a three-byte pixel takes four bytes, of which the first three are stored:
  // index 5 is found at byte 20, not 15.
  constexpr int kEntry = bytes == 3 ? 4 : bytes;
  const uint8_t *map = info.palette_map;
  const uint32_t key = info.colorkey;
#pragma GCC unroll 8
  for (int i = 0; i < count; ++i) {
    // The key is an index and is compared before the lookup, so another index with the same colour
    // is still drawn.
    if (keyed && indices[i] == key) continue;
    // Only one-byte destinations can do without a table; for wider pixels it has to be there.
    if (bytes == 1 && !map)
      to[i] = indices[i];
    else
      memcpy(to + i * bytes, map + indices[i] * kEntry, bytes);
  }
}

template <int bytes, bool keyed>
void VYR_Blit_Index8(VYR_BlitInfo *info) {
  const uint8_t *from = info->src;
  uint8_t *to = info->dst;
  for (int y = 0; y < info->dst_h; ++y, from += info->src_pitch, to += info->dst_pitch)
    MapRow<bytes, keyed>(to, from, info->dst_w, *info);
}

// Sources of 1, 2 and 4 bits.
template <int bytes, bool keyed>
void VYR_Blit_Bits(VYR_BlitInfo *info) {
  // A multiple of eight pixels, so that each chunk begins at a whole byte: 512 pixels take 64
  // bytes at 1 bit, 128 at 2 and 256 at 4.
  constexpr int kChunk = 512;
  uint8_t indices[kChunk];
  const int bits = info->src_fmt->bits_per_pixel;
  const uint8_t *from = info->src;
  uint8_t *to = info->dst;
  for (int y = 0; y < info->dst_h; ++y, from += info->src_pitch, to += info->dst_pitch) {
    for (int x = 0; x < info->dst_w; x += kChunk) {
      const int count = std::min(kChunk, info->dst_w - x);
      // Since chunks are whole bytes, the offset of the first pixel within its byte is the same
      // for each of them.
      UnpackIndices(indices, from + x * bits / 8, info->src_pixel_offset, count, info->src_fmt->format);
      MapRow<bytes, keyed>(to + x * bytes, indices, count, *info);
    }
  }
}

// By bytes of a destination pixel.
constexpr VYR_BlitFunc kIndexedBlits[2][5] = {
    {nullptr, VYR_Blit_Index8<1, false>, VYR_Blit_Index8<2, false>, VYR_Blit_Index8<3, false>,
     VYR_Blit_Index8<4, false>},
    {nullptr, VYR_Blit_Index8<1, true>, VYR_Blit_Index8<2, true>, VYR_Blit_Index8<3, true>, VYR_Blit_Index8<4, true>}};
// The first subscript says whether there is a colour key. Where bytes_per_pixel is 0 the entry is
// null, and no blit is chosen.
constexpr VYR_BlitFunc kBitmapBlits[2][5] = {
    {nullptr, VYR_Blit_Bits<1, false>, VYR_Blit_Bits<2, false>, VYR_Blit_Bits<3, false>, VYR_Blit_Bits<4, false>},
    {nullptr, VYR_Blit_Bits<1, true>, VYR_Blit_Bits<2, true>, VYR_Blit_Bits<3, true>, VYR_Blit_Bits<4, true>}};

// The palette's alpha counts here, ...
void VYR_Blit_Index8_N_SurfaceAlpha(VYR_BlitInfo *info) {
  // A factor of 255 would change nothing, so modulation is left out then.
  Compose(info, {.mode = kMix, .modulated = info->a != 255, .keyed = (info->flags & VYR_BLITFLAG_COLORKEY) != 0});
}
// ... and not here.
void VYR_Blit_Bitmap_N_SurfaceAlpha(VYR_BlitInfo *info) {
  // Here info->a takes the place of the alpha instead of being multiplied with it.
  Compose(info, {.mode = kMix, .keyed = (info->flags & VYR_BLITFLAG_COLORKEY) != 0, .opacity = info->a});
}

constexpr uint32_t kSurface = VYR_BLITFLAG_BLEND | VYR_BLITFLAG_MODULATE_ALPHA;
constexpr uint32_t kKey = VYR_BLITFLAG_COLORKEY;

// The run-length flags have no say in the choice, and with them set no case of the switches would
// match.
uint32_t FlagsOf(const VYR_BlitInfo &info) { return info.flags & ~(VYR_BLITFLAG_RLE_WANTED | kRLEFlags); }

}  // namespace

VYR_BlitFunc VYR_ChooseBitmapBlit(SurfaceRecord *source) {
  const VYR_BlitInfo &info = source->map.info;
  const int bytes = info.dst_fmt->bytes_per_pixel;
  switch (FlagsOf(info)) {
    case 0:
      return kBitmapBlits[0][bytes];
    case kKey:
      return kBitmapBlits[1][bytes];
    case kSurface:
    case kSurface | kKey:
      return bytes >= 2 ? VYR_Blit_Bitmap_N_SurfaceAlpha : nullptr;
    default:
      return nullptr;
  }
}

VYR_BlitFunc VYR_ChooseIndexedBlit(SurfaceRecord *source) {
  const VYR_BlitInfo &info = source->map.info;
  const int bytes = info.dst_fmt->bytes_per_pixel;
  uint32_t flags = FlagsOf(info);
  // The pixels in the table are modulated already.
  if (!IsIndexed(info.dst_fmt->format) && !(flags & ~(kModulateFlags | kKey))) flags &= kKey;
  // A key with blending alone still copies from the table. With alpha modulation as well, the
  // pixels have to be mixed, which is offered for destinations of two bytes and more.
  switch (flags) {
    case 0:
      return kIndexedBlits[0][bytes];
    case kKey:
    case VYR_BLITFLAG_BLEND | kKey:
      return kIndexedBlits[1][bytes];  // such sprites are opaque
    case VYR_BLITFLAG_BLEND:
    case kSurface:
    case kSurface | kKey:
      return bytes >= 2 ? VYR_Blit_Index8_N_SurfaceAlpha : nullptr;
    default:
      return nullptr;
  }
}
