// Questions about pixel formats, palettes and colour spaces that the pixel modules share. Any thread.
#pragma once
#include <vyr3/pixels.h>

#include <cstddef>

#include "base/bytes.h"
#include "base/pixel_format.h"

struct VYR_Surface;

// A pixel in memory as its value: 1, 2 and 4 bytes are a host word, of 3 the first is the most significant.
inline uint32_t LoadPixel(const void *from, int bytes) {
  auto *p = static_cast<const uint8_t *>(from);
  if (bytes == 1) return *p;
  if (bytes == 2) return LoadWord<uint16_t>(p);
  if (bytes == 3) return uint32_t(p[0] << 16 | p[1] << 8 | p[2]);
  return LoadWord<uint32_t>(p);
}
inline void StorePixel(void *to, int bytes, uint32_t value) {
  auto *p = static_cast<uint8_t *>(to);
  if (bytes == 1)
    *p = uint8_t(value);
  else if (bytes == 2)
    StoreWord(p, uint16_t(value));
  else if (bytes == 3)
    p[0] = uint8_t(value >> 16), p[1] = uint8_t(value >> 8), p[2] = uint8_t(value);
  else
    StoreWord(p, value);
}

// The bytes that a row of pixels fills.
constexpr size_t RowBytes(uint32_t format, size_t width) {
  return IsPacked(format) && BitsOf(format) < 8 ? (width * BitsOf(format) + 7) / 8 : width * BytesOf(format);
}

// Copies the used bytes of each row.
inline void CopyPixelRows(const void *source, ptrdiff_t source_pitch, void *destination, ptrdiff_t destination_pitch,
                          size_t bytes, int height) {
  auto *from = static_cast<const uint8_t *>(source);
  auto *to = static_cast<uint8_t *>(destination);
  for (int y = 0; y < height; y++, from += source_pitch, to += destination_pitch) memmove(to, from, bytes);
}

// Gives a colour's channels to those outputs that are not null.
template <class Color, class Channel>
void StoreChannels(Color color, Channel *r, Channel *g, Channel *b, Channel *a) {
  if (r) *r = color.r;
  if (g) *g = color.g;
  if (b) *b = color.b;
  if (a) *a = color.a;
}

// Where an index of 1, 2 or 4 bits lies in its row.
struct IndexBits {
  int byte, shift, mask;
  IndexBits(uint32_t format, int64_t x) {
    int bits = BitsOf(format), first = int(x * bits & 7);
    byte = int(x * bits >> 3);
    shift = OrderOf(format) == 1 ? first : 8 - bits - first;
    mask = (1 << bits) - 1;
  }
  int Get(const uint8_t *row) const { return row[byte] >> shift & mask; }
  void Set(uint8_t *row, int index) const {
    row[byte] = uint8_t((row[byte] & ~(mask << shift)) | (index & mask) << shift);
  }
};

void VYR_QuitPixelFormatDetails();

// A palette with the number that tells it from all others: a new one may lie where an old one lay.
struct PaletteRecord : VYR_Palette {
  uint32_t serial;
};
// What caches remember of a palette: it changes whenever the colours may have. That of no palette is all 0.
struct PaletteState {
  uint32_t serial = 0, version = 0;
  PaletteState() = default;
  explicit PaletteState(const VYR_Palette *palette) {
    if (palette) serial = static_cast<const PaletteRecord *>(palette)->serial, version = palette->version;
  }
  bool operator==(const PaletteState &) const = default;
};

// Palettes hold at least 256 entries; those from ncolors on are 0. So any byte may be looked up.

// n-bit channel values as 8 bits: VYR_BitExpansionTables[bits][value]. 0 bits read as 255.
extern const uint8_t *const VYR_BitExpansionTables[9];

uint8_t VYR_FindColor(const VYR_Palette *palette, uint8_t r, uint8_t g, uint8_t b, uint8_t a);
void VYR_Fill332Palette(VYR_Palette *palette);

// Remembers the indices of colours that were looked for lately. All zeros at first; for one state of one palette.
// A photograph has too many colours to remember them all: searching is faster than looking far into memory.
struct ColorMemo {
  struct Entry {
    uint32_t rgba, found;  // found: 1 + the index
  } entries[1024];
};
uint8_t VYR_LookupRGBAColor(ColorMemo *memo, uint32_t rgba, const VYR_Palette *palette);
void VYR_DetectPaletteAlpha(const VYR_Palette *palette, bool *opaque, bool *alpha_used);
bool VYR_PaletteMatches(const VYR_Palette *a, const VYR_Palette *b);

// Fields of a colour space.
constexpr int ColorspaceType(uint32_t c) { return c >> 28 & 15; }   // 1 RGB, 2 YCbCr
constexpr int ColorspaceRange(uint32_t c) { return c >> 24 & 15; }  // 1 limited, 2 full
constexpr int ColorspacePrimaries(uint32_t c) { return c >> 10 & 31; }
constexpr int ColorspaceTransfer(uint32_t c) { return c >> 5 & 31; }
constexpr int ColorspaceMatrix(uint32_t c) { return c & 31; }

VYR_Colorspace VYR_GetDefaultColorspaceForFormat(VYR_PixelFormat format);
float VYR_sRGBtoLinear(float value);
float VYR_sRGBfromLinear(float value);
float VYR_PQtoNits(float value);
float VYR_PQfromNits(float nits);
const float *VYR_GetYCbCRtoRGBConversionMatrix(VYR_Colorspace colorspace, int width, int height, int bits);
const float *VYR_GetColorPrimariesConversionMatrix(int source, int destination);  // null: none is needed or known
void VYR_ConvertColorPrimaries(float *r, float *g, float *b, const float *matrix);
float VYR_GetSurfaceSDRWhitePoint(VYR_Surface *surface, VYR_Colorspace colorspace);
float VYR_GetSurfaceHDRHeadroom(VYR_Surface *surface, VYR_Colorspace colorspace);
float VYR_GetDefaultSDRWhitePoint(VYR_Colorspace colorspace);
float VYR_GetDefaultHDRHeadroom(VYR_Colorspace colorspace);
