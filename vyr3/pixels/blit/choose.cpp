// The choice of a blit function, and the way from a blit map to it. One thread a source surface.
#include "pixels/blit/choose.h"

namespace {

// Picks a blit function for a pair of surfaces and later runs it on rectangles. VYR_ChooseBlit
// fills the source's blit map with formats and palettes, then takes a run-length encoding or asks
// Choose for a function, which it keeps in map.data. VYR_DoSoftwareBlit has to come after that: it
// locks the destination, lets Aim turn the rectangles into pointers, sizes and pitches, and calls
// the stored function. The map belongs to the source, so blits from one surface share that state.
void Aim(VYR_BlitInfo &info, const SurfaceRecord *source, const VYR_Rect &from, const SurfaceRecord *destination,
         const VYR_Rect &to) {
  const int bits = info.src_fmt->bits_per_pixel, source_bytes = info.src_fmt->bytes_per_pixel;
  info.src = PixelsOf(source) + ptrdiff_t(from.y) * source->pitch;
  if (bits >= 8) {
    info.src += ptrdiff_t(from.x) * source_bytes;
  } else {
    // With several pixels in a byte, the pointer goes to the byte and the offset counts pixels in
    // it. At one bit a pixel, x = 13 gives byte 1 and offset 5.
    const int per_byte = 8 / bits;
    info.src += from.x / per_byte;
    info.src_pixel_offset = from.x % per_byte;
  }
  info.src_w = from.w;
  info.src_h = from.h;
  info.src_pitch = source->pitch;
  info.src_skip = source->pitch - from.w * source_bytes;

  const int bytes = info.dst_fmt->bytes_per_pixel;
  info.dst =
      static_cast<uint8_t *>(destination->pixels) + ptrdiff_t(to.y) * destination->pitch + ptrdiff_t(to.x) * bytes;
  info.dst_w = to.w;
  info.dst_h = to.h;
  info.dst_pitch = destination->pitch;
  // What is left from the end of one row of the rectangle to the start of the next. 10 pixels of 4
  // bytes at a pitch of 64 leave 24.
  info.dst_skip = destination->pitch - to.w * bytes;
}

// The pairs of 32-bit formats that windows and pictures mostly have.
bool IsCommon(uint32_t from, uint32_t to) {
  const bool source = from == VYR_PIXELFORMAT_XRGB8888 || from == VYR_PIXELFORMAT_XBGR8888 ||
                      from == VYR_PIXELFORMAT_ARGB8888 || from == VYR_PIXELFORMAT_RGBA8888 ||
                      from == VYR_PIXELFORMAT_ABGR8888 || from == VYR_PIXELFORMAT_BGRA8888;
  return source && (to == VYR_PIXELFORMAT_XRGB8888 || to == VYR_PIXELFORMAT_XBGR8888 ||
                    to == VYR_PIXELFORMAT_ARGB8888 || to == VYR_PIXELFORMAT_ABGR8888);
}

bool LacksPalette(const SurfaceRecord *surface) { return IsIndexed(surface->format) && !surface->palette; }

// The order of the tests matters: each one may rely on the cases that were settled above it.
VYR_BlitFunc Choose(SurfaceRecord *source, const SurfaceRecord *destination) {
  const uint32_t from = source->format, to = destination->format;
  const VYR_BlitMap &map = source->map;
  // A wish for run-length encoding doesn't change the pixels, so it mustn't rule out the plain
  // copy below.
  const uint32_t flags = map.info.flags & ~uint32_t(VYR_BLITFLAG_RLE_WANTED);
  // Without a palette, indices have no colours: they can only be copied to other indices.
  const bool blind = LacksPalette(source) || LacksPalette(destination);
  if (blind && !IsIndexed(from)) return nullptr;
  // This comes before the test for identity, because equal formats in different colour spaces
  // still need converting.
  if (!blind && (source->colorspace != destination->colorspace || BytesOf(from) > 4 || BytesOf(to) > 4))
    return VYR_Blit_SlowFloat;
  if (map.identity && !flags) return VYR_Blit_Copy;
  if (IsTenBit(from) || IsTenBit(to)) return BitsOf(from) < 8 ? VYR_Blit_SlowFloat : VYR_Blit_Slow;
  if (BitsOf(from) < 8) return VYR_ChooseBitmapBlit(source);

  // The special families go first, and null from them means that a general function takes over.
  // Blind pairs return that null instead, since the general functions work with colours.
  VYR_BlitFunc function = IsIndexed(from)              ? VYR_ChooseIndexedBlit(source)
                          : flags & VYR_BLITFLAG_BLEND ? VYR_ChooseAlphaBlit(source)
                                                       : VYR_ChoosePackedBlit(source);
  if (function || blind) return function;
  return IsCommon(from, to) && !(flags & VYR_BLITFLAG_COLORKEY) ? VYR_Blit_Common : VYR_Blit_Rows;
}

}  // namespace

bool VYR_DoSoftwareBlit(VYR_Surface *source, const VYR_Rect *source_rect, VYR_Surface *destination,
                        const VYR_Rect *destination_rect) {
  SurfaceLock lock(destination);  // never the source: that would drop its run-length encoding
  VYR_BlitMap &map = Inside(source)->map;
  VYR_BlitInfo &info = map.info;
  // Aim reads the destination's pixel pointer, so it runs under the lock. It sets the source
  // pointer afresh for each blit.
  Aim(info, Inside(source), *source_rect, Inside(destination), *destination_rect);
  const auto function = reinterpret_cast<VYR_BlitFunc>(map.data);
  // A surface on its way over itself: only a plain copy knows which pixels to read first.
  OwnedMemory<uint8_t> unchanged;
  if (source == destination && function != VYR_Blit_Copy && VYR_HasRectIntersection(source_rect, destination_rect)) {
    // The last row ends with its pixels and not with its pitch. 10 rows at a pitch of 64 with 40
    // bytes in use take 640 - 24 = 616 bytes.
    const size_t size = size_t(info.src_h) * size_t(info.src_pitch) - size_t(info.src_skip);
    unchanged.Reset(static_cast<uint8_t *>(VYR_AllocateMemory(size)));
    if (!unchanged) return false;
    // The copy keeps the pitch, so the other fields of info still hold. It has to live until the
    // function returns.
    info.src = static_cast<uint8_t *>(memcpy(unchanged.Get(), info.src, size));
  }
  function(&info);
  return true;
}

bool VYR_ChooseBlit(VYR_Surface *source, VYR_Surface *destination) {
  SurfaceRecord *from = Inside(source), *to = Inside(destination);
  VYR_BlitMap &map = from->map;
  VYR_BlitInfo &info = map.info;
  // Destinations below 8 bits a pixel aren't supported and end in the error at the bottom.
  if (IsPacked(from->format) && IsPacked(to->format) && BitsOf(to->format) >= 8) {
    map.blit = VYR_DoSoftwareBlit;
    info.src_surface = from;
    info.dst_surface = to;
    info.src_fmt = from->fmt;
    info.src_pal = from->palette;
    info.dst_fmt = to->fmt;
    info.dst_pal = to->palette;
    // The runs of an encoded surface know nothing of colour spaces.
    if (info.flags & VYR_BLITFLAG_RLE_WANTED && from->colorspace == to->colorspace && VYR_RLESurface(source))
      return true;
    // Choose and the families it asks read the formats from info, so those are filled in before
    // this.
    VYR_BlitFunc function = Choose(from, to);
    map.data = reinterpret_cast<void *>(function);
    // Blending between indexed surfaces searches for colours too. Without the table it is only slower.
    if (IsIndexed(to->format) && !info.palette_lookup && (function == VYR_Blit_Rows || function == VYR_Blit_SlowFloat))
      info.palette_lookup = AllocateRecord<ColorMemo>();
    if (function) return true;
  }
  VYR_InvalidateMap(&map);
  return VYR_SetError("Blit combination not supported");
}

void VYR_Blit_Copy(VYR_BlitInfo *info) {
  const size_t row = size_t(info->dst_w) * info->dst_fmt->bytes_per_pixel;
  const ptrdiff_t from_pitch = info->src_pitch, to_pitch = info->dst_pitch, rows = info->dst_h;
  const uint8_t *from = info->src;
  uint8_t *to = info->dst;
  // Whole pitches are compared, gaps included. Two rectangles side by side in one surface
  // therefore count as overlapping, which only costs them the use of memmove.
  const bool overlap = from < to ? to < from + rows * from_pitch : from < to + rows * to_pitch;
  // Very large pieces would be copied past the caches.
  if (!overlap && ptrdiff_t(row) == from_pitch && from_pitch == to_pitch && row * size_t(rows) <= 1 << 20) {
    memcpy(to, from, row * size_t(rows));
  } else if (!overlap) {
    for (ptrdiff_t y = 0; y < rows; ++y) memcpy(to + y * to_pitch, from + y * from_pitch, row);
  } else if (from > to) {
    // The source lies later in memory, so going down the rows reads each one before it is
    // overwritten. The other branch goes up for the same reason. memmove takes care of overlap
    // inside a row.
    for (ptrdiff_t y = 0; y < rows; ++y) memmove(to + y * to_pitch, from + y * from_pitch, row);
  } else {
    for (ptrdiff_t y = rows; y-- > 0;) memmove(to + y * to_pitch, from + y * from_pitch, row);
  }
}
