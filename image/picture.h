// What the picture decoders have in common. Any thread; a stream belongs to one at a time.
#pragma once
#include "base/errors.h"
#include "base/reader.h"
#include "base/surface.h"

// Whether a stream can hold so many pixels, when a byte makes at most pixels_per_byte of them. So a small file can't
// ask for gigabytes. Formats of which a few bytes may be a large picture get spare pixels on top.
inline bool CanHold(VYR_IOStream *source, double pixels, double pixels_per_byte, double spare = 0) {
  int64_t size = VYR_GetIOSize(source);
  return size < 0 || pixels <= double(size) * pixels_per_byte + spare;
}
constexpr double kSparePixels = 1 << 25;

// Whether a stream that gave less than was asked for has ended; false with an error when it failed. Several formats
// show what is left of a file that was cut off.
inline bool HasEnded(VYR_IOStream *source) {
  const VYR_IOStatus status = VYR_GetIOStatus(source);
  return status == VYR_IO_STATUS_READY || status == VYR_IO_STATUS_EOF || VYR_SetError("Error reading from datastream");
}

// Whether check(bytes) holds for the next bytes. The stream stays where it is.
template <size_t size, class Check>
bool NextBytesAre(VYR_IOStream *source, Check check) {
  int64_t place = source ? VYR_TellIO(source) : -1;
  if (place < 0) return false;
  uint8_t bytes[size];
  bool found = ReadUpTo(source, bytes, size) == size && check(bytes);
  return VYR_SeekIO(source, place, VYR_IO_SEEK_START) == place && found;
}

// Runs decode(reader, surface), which makes the surface, or returns false with an error: the stream is then back at its
// place. Otherwise it stands behind the last byte that was read.
template <class Decode>
VYR_Surface *LoadPicture(VYR_IOStream *source, Decode decode) {
  if (!source) return InvalidParameter("src"), nullptr;
  int64_t place = VYR_TellIO(source);
  BlockReader reader(source);
  OwnedSurface surface;
  if (decode(reader, surface)) return reader.GiveBack(), surface.Take();
  ReturnTo(source, place);
  return nullptr;
}

// Gives a surface a palette of its own.
inline bool SetColors(VYR_Surface *surface, const VYR_Color *colors, int count) {
  VYR_Palette *palette = VYR_CreatePalette(count);
  bool set = palette && VYR_SetPaletteColors(palette, colors, 0, count) && VYR_SetSurfacePalette(surface, palette);
  VYR_DestroyPalette(palette);
  return set || VYR_SetError("Couldn't create palette");
}
inline bool SetGrays(VYR_Surface *surface) {
  VYR_Color grays[256];
  for (int i = 0; i < 256; ++i) grays[i] = {uint8_t(i), uint8_t(i), uint8_t(i), 255};
  return SetColors(surface, grays, 256);
}

// Programs that know no transparency leave the alpha of 32-bit pixels 0. A picture without any visible pixel is one of
// theirs: it becomes opaque.
inline void ShowInvisible(VYR_Surface *surface) {
  const uint32_t alpha = VYR_GetPixelFormatDetails(surface->format)->Amask;
  uint32_t all = 0;
  for (int y = 0; y < surface->h; ++y) {
    auto *row = reinterpret_cast<const uint32_t *>(RowOf(surface, y));
    for (int x = 0; x < surface->w; ++x) all |= row[x];
    if (all & alpha) return;
  }
  for (int y = 0; y < surface->h; ++y) {
    auto *row = reinterpret_cast<uint32_t *>(RowOf(surface, y));
    for (int x = 0; x < surface->w; ++x) row[x] |= alpha;
  }
}
