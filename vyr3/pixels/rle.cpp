// Run-length encoding: a picture as runs of visible pixels, so that transparent ones cost nothing. A blit makes it, a
// lock drops it. Only pictures are encoded that look the same without it. The surface's thread.
//
// The runs begin with the format of the destination. Each row is one part of (skip, run) pairs, the pixels of a run
// behind its pair, or two parts: first the opaque, then the translucent pixels. A pair (0, 0) ends the picture.
#include <vyr3/memory.h>

#include <algorithm>

#include "base/list.h"
#include "pixels/format_p.h"
#include "pixels/surface_p.h"

using Runs = List<uint8_t>;

// How the pairs of a part are stored.
struct Pairs {
  int bytes, most;  // of one count
};
constexpr Pairs kBytePairs = {1, 255}, kWordPairs = {2, 65535}, kOpaqueWordPairs = {2, 255};

static void WritePair(Runs *runs, Pairs pairs, int skip, int run) {
  if (pairs.bytes == 1) {
    runs->Push(uint8_t(skip)), runs->Push(uint8_t(run));
  } else {
    uint16_t counts[2] = {uint16_t(skip), uint16_t(run)};
    runs->Append(reinterpret_cast<uint8_t *>(counts), sizeof counts);
  }
}

// One part of a row: visible(x) says which pixels belong to it, write(x, count) stores them. False if there are none.
template <class Visible, class Write>
static bool EncodePart(Runs *runs, Pairs pairs, int width, Visible visible, Write write) {
  bool found = false;
  for (int x = 0; x < width;) {
    int skip = x, run;
    while (x < width && !visible(x)) x++;
    skip = x - skip;
    for (run = x; x < width && visible(x);) x++;
    int start = run;
    run = x - start;
    found |= run > 0;
    for (; skip > pairs.most; skip -= pairs.most) WritePair(runs, pairs, pairs.most, 0);
    do {
      int piece = std::min(run, pairs.most);
      WritePair(runs, pairs, skip, piece);
      write(start, piece);
      start += piece, run -= piece, skip = 0;
    } while (run);
  }
  return found;
}

// Encodes all rows; encode_row returns false for a row without pixels. The empty rows at the end are left out.
template <class EncodeRow>
static bool EncodeRows(SurfaceRecord *surface, Pairs pairs, Runs *runs, EncodeRow encode_row) {
  uint32_t format = surface->map.info.dst_fmt->format;
  runs->Append(reinterpret_cast<uint8_t *>(&format), sizeof format);
  size_t end = runs->Count();
  for (int y = 0; y < surface->h; y++) {
    const uint8_t *row = RowOf(surface, y);
    if (encode_row(row)) end = runs->Count();
  }
  while (runs->Count() > end) runs->Pop();
  WritePair(runs, pairs, 0, 0);
  return !runs->Failed();
}

// ---- With a colour key

static Pairs KeyPairs(int bytes) { return bytes == 4 ? kWordPairs : kBytePairs; }

static bool EncodeKeyed(SurfaceRecord *surface, Runs *runs) {
  const VYR_PixelFormatDetails *fmt = surface->fmt;
  int bytes = fmt->bytes_per_pixel;
  uint32_t mask = fmt->Rmask | fmt->Gmask | fmt->Bmask;
  if (!mask) mask = 0xFF;  // an index counts as a whole
  uint32_t key = surface->map.info.colorkey & mask;
  return EncodeRows(surface, KeyPairs(bytes), runs, [=](const uint8_t *row) {
    return EncodePart(
        runs, KeyPairs(bytes), surface->w, [=](int x) { return (LoadPixel(row + x * bytes, bytes) & mask) != key; },
        [=](int x, int count) { runs->Append(row + x * bytes, size_t(count) * size_t(bytes)); });
  });
}

static bool Is565(const VYR_PixelFormatDetails *fmt) {
  return (fmt->Rmask | fmt->Gmask | fmt->Bmask) == 0xFFFF && fmt->Gmask == 0x07E0;
}
static bool Is555(const VYR_PixelFormatDetails *fmt) {
  return (fmt->Rmask | fmt->Gmask | fmt->Bmask) == 0x7FFF && fmt->Gmask == 0x03E0;
}
static bool FillsLow24(const VYR_PixelFormatDetails *fmt) {
  return fmt->bytes_per_pixel == 4 && (fmt->Rmask | fmt->Gmask | fmt->Bmask) == 0xFFFFFF && fmt->Gmask == 0xFF00;
}

// The bits of a 16-bit pixel spread over a word, with room above each channel for a product.
static uint32_t Spread(uint32_t pixel, uint32_t mask) { return (pixel | pixel << 16) & mask; }
static uint16_t Mix16(uint32_t source, uint32_t destination, uint32_t mask, uint32_t alpha) {
  uint32_t mixed = (destination + ((source - destination) * (alpha >> 3) >> 5)) & mask;
  return uint16_t(mixed | mixed >> 16);
}
static uint32_t SpreadMask(const VYR_PixelFormatDetails *fmt) { return Is565(fmt) ? 0x07E0F81F : 0x03E07C1F; }

// Two channels at a time.
static uint32_t MixTwo(uint32_t source, uint32_t destination, uint32_t alpha) {
  return (destination + ((source - destination) * alpha >> 8)) & 0x00FF00FF;
}
static uint32_t Mix32(uint32_t source, uint32_t destination, uint32_t alpha) {
  constexpr uint32_t kHalf = 0x00FF00FF;
  return MixTwo(source & kHalf, destination & kHalf, alpha) |
         MixTwo(source >> 8 & kHalf, destination >> 8 & kHalf, alpha) << 8;
}

static uint32_t MixAny(uint32_t source, uint32_t destination, const VYR_PixelFormatDetails *fmt, int alpha) {
  uint8_t s[3], d[3];
  VYR_GetRGB(source, fmt, nullptr, &s[0], &s[1], &s[2]);
  VYR_GetRGB(destination, fmt, nullptr, &d[0], &d[1], &d[2]);
  for (int i = 0; i < 3; i++) d[i] = uint8_t(d[i] + ((s[i] - d[i]) * alpha >> 8));
  return VYR_MapRGB(fmt, nullptr, d[0], d[1], d[2]);
}

// Draws a run of pixels in the destination's format with an alpha of its own.
static void DrawFaded(uint8_t *to, const uint8_t *from, int count, const VYR_PixelFormatDetails *fmt, uint32_t alpha) {
  int bytes = fmt->bytes_per_pixel;
  if (bytes == 2 && (Is565(fmt) || Is555(fmt))) {
    uint32_t mask = SpreadMask(fmt);
    for (int i = 0; i < count; i++, from += 2, to += 2)
      StoreWord(to, Mix16(Spread(LoadWord<uint16_t>(from), mask), Spread(LoadWord<uint16_t>(to), mask), mask, alpha));
  } else if (FillsLow24(fmt)) {
    for (int i = 0; i < count; i++, from += 4, to += 4)
      StoreWord(to, Mix32(LoadWord<uint32_t>(from), LoadWord<uint32_t>(to), alpha) & 0xFFFFFF);
  } else {
    for (int i = 0; i < count; i++, from += bytes, to += bytes)
      StorePixel(to, bytes, MixAny(LoadPixel(from, bytes), LoadPixel(to, bytes), fmt, int(alpha)));
  }
}

// ---- With an alpha channel

// A translucent pixel: for 16-bit destinations the spread colour with 5 bits of alpha in the gap, else the pixel with
// 8 bits of alpha on top.
static uint32_t TranslucentPixel(const VYR_PixelFormatDetails *to, VYR_Color c) {
  uint32_t pixel = VYR_MapRGB(to, nullptr, c.r, c.g, c.b);
  if (to->bytes_per_pixel == 4) return (pixel & 0xFFFFFF) | uint32_t(c.a) << 24;
  return Spread(pixel, SpreadMask(to)) | (uint32_t(c.a >> 3) << 5);
}

static bool EncodeAlpha(SurfaceRecord *surface, Runs *runs) {
  const VYR_PixelFormatDetails *from = surface->fmt, *to = surface->map.info.dst_fmt;
  int bytes = to->bytes_per_pixel;
  Pairs opaque = bytes == 2 ? kBytePairs : kOpaqueWordPairs;
  return EncodeRows(surface, opaque, runs, [=](const uint8_t *row) {
    auto pixel = [=](int x) { return LoadWord<uint32_t>(row + x * 4); };
    auto alpha = [=](int x) { return pixel(x) >> from->Ashift & 255; };
    auto color = [=](int x) {
      VYR_Color c;
      VYR_GetRGBA(pixel(x), from, nullptr, &c.r, &c.g, &c.b, &c.a);
      return c;
    };
    bool found = EncodePart(
        runs, opaque, surface->w, [=](int x) { return alpha(x) == 255; },
        [=](int x, int count) {
          for (; count; x++, count--) {
            VYR_Color c = color(x);
            uint8_t stored[4];
            StorePixel(stored, bytes, VYR_MapRGB(to, nullptr, c.r, c.g, c.b));
            runs->Append(stored, size_t(bytes));
          }
        });
    while (runs->Count() & 3 && !runs->Failed()) runs->Push(0);
    found |= EncodePart(
        runs, kWordPairs, surface->w, [=](int x) { return alpha(x) != 255 && alpha(x) != 0; },
        [=](int x, int count) {
          for (; count; x++, count--) {
            uint32_t stored = TranslucentPixel(to, color(x));
            runs->Append(reinterpret_cast<uint8_t *>(&stored), sizeof stored);
          }
        });
    return found;
  });
}

static void DrawTranslucent16(uint8_t *to, const uint8_t *from, int count, uint32_t mask) {
  for (int i = 0; i < count; i++, from += 4, to += 2) {
    uint32_t pixel = LoadWord<uint32_t>(from);
    StoreWord(to, Mix16(pixel & mask, Spread(LoadWord<uint16_t>(to), mask), mask, pixel >> 2 & 0xF8));
  }
}

static void DrawTranslucent32(uint8_t *to, const uint8_t *from, int count) {
  for (int i = 0; i < count; i++, from += 4, to += 4) {
    uint32_t pixel = LoadWord<uint32_t>(from);
    StoreWord(to, Mix32(pixel | 0xFF000000, LoadWord<uint32_t>(to), pixel >> 24));
  }
}

// ---- Blits

// Reads one part of a row and calls draw(x, pixels, count) for what lies between left and right.
template <class Draw>
static const uint8_t *DecodePart(const uint8_t *runs, Pairs pairs, int width, int bytes, int left, int right,
                                 Draw draw) {
  for (int x = 0; x < width;) {
    int skip, run;
    if (pairs.bytes == 1)
      skip = runs[0], run = runs[1];
    else
      skip = LoadWord<uint16_t>(runs), run = LoadWord<uint16_t>(runs + 2);
    runs += pairs.bytes * 2;
    x += skip;
    int from = std::max(x, left), to = std::min(x + run, right);
    if (from < to) draw(from, runs + ptrdiff_t(from - x) * bytes, to - from);
    runs += ptrdiff_t(run) * bytes;
    x += run;
  }
  return runs;
}

// Draws the rows of an area: decode_row(runs, left, right, first pixel) returns where the next row begins.
template <class DecodeRow>
static bool DrawRuns(VYR_Surface *source, const VYR_Rect &from, VYR_Surface *destination, const VYR_Rect &to,
                     Pairs pairs, DecodeRow decode_row) {
  SurfaceLock lock(destination);
  int bytes = Inside(destination)->fmt->bytes_per_pixel;
  const uint8_t *runs = Inside(source)->runs + 4;
  uint8_t *row = RowOf(destination, to.y) + ptrdiff_t(to.x - from.x) * bytes;
  for (int y = 0; y < from.y + from.h; y++) {
    bool ended = pairs.bytes == 1 ? !LoadWord<uint16_t>(runs) : !LoadWord<uint32_t>(runs);
    if (ended) break;
    bool shown = y >= from.y;
    const uint8_t *ahead = row + 4 * ptrdiff_t(destination->pitch) + ptrdiff_t(from.x) * bytes;
    __builtin_prefetch(ahead), __builtin_prefetch(ahead + 64);
    runs = decode_row(runs, from.x, shown ? from.x + from.w : from.x, row);
    if (shown) row += destination->pitch;
  }
  return true;
}

static bool VYR_RLEBlit(VYR_Surface *source, const VYR_Rect *source_rect, VYR_Surface *destination,
                        const VYR_Rect *destination_rect) {
  const VYR_BlitInfo &info = Inside(source)->map.info;
  const VYR_PixelFormatDetails *fmt = Inside(source)->fmt;
  int bytes = fmt->bytes_per_pixel, width = source->w;
  uint32_t alpha = info.flags & VYR_BLITFLAG_BLEND ? info.a : 255;
  Pairs pairs = KeyPairs(bytes);
  return DrawRuns(source, *source_rect, destination, *destination_rect, pairs,
                  [=](const uint8_t *runs, int left, int right, uint8_t *row) {
                    return DecodePart(runs, pairs, width, bytes, left, right,
                                      [=](int x, const uint8_t *pixels, int count) {
                                        uint8_t *to = row + ptrdiff_t(x) * bytes;
                                        if (alpha == 255)
                                          memcpy(to, pixels, size_t(count) * size_t(bytes));
                                        else
                                          DrawFaded(to, pixels, count, fmt, alpha);
                                      });
                  });
}

static bool VYR_RLEAlphaBlit(VYR_Surface *source, const VYR_Rect *source_rect, VYR_Surface *destination,
                             const VYR_Rect *destination_rect) {
  const VYR_PixelFormatDetails *fmt = Inside(destination)->fmt;
  int bytes = fmt->bytes_per_pixel, width = source->w;
  uint32_t mask = SpreadMask(fmt);
  Pairs opaque = bytes == 2 ? kBytePairs : kOpaqueWordPairs;
  const uint8_t *start = Inside(source)->runs;
  return DrawRuns(
      source, *source_rect, destination, *destination_rect, opaque,
      [=](const uint8_t *runs, int left, int right, uint8_t *row) {
        runs = DecodePart(runs, opaque, width, bytes, left, right, [=](int x, const uint8_t *pixels, int count) {
          memcpy(row + ptrdiff_t(x) * bytes, pixels, size_t(count) * size_t(bytes));
        });
        runs += -(runs - start) & 3;
        return DecodePart(runs, kWordPairs, width, 4, left, right, [=](int x, const uint8_t *pixels, int count) {
          uint8_t *to = row + ptrdiff_t(x) * bytes;
          if (bytes == 2)
            DrawTranslucent16(to, pixels, count, mask);
          else
            DrawTranslucent32(to, pixels, count);
        });
      });
}

// ---- Encoding and decoding

// An alpha channel is encoded alone, in 32-bit pictures, for destinations that the loops above know.
static bool AlphaCanBeEncoded(const SurfaceRecord *surface) {
  const VYR_BlitInfo &info = surface->map.info;
  const VYR_PixelFormatDetails *to = info.dst_fmt;
  if (info.flags & (kModulateFlags | VYR_BLITFLAG_COLORKEY) || surface->fmt->Abits != 8) return false;
  if (to->bytes_per_pixel == 2) return !to->Amask && (Is565(to) || Is555(to));
  return FillsLow24(to);
}

// The key's runs are copied, or faded where the format has no alpha and blending is on.
static bool KeyCanBeEncoded(const SurfaceRecord *surface) {
  const VYR_BlitInfo &info = surface->map.info;
  int bytes = surface->fmt->bytes_per_pixel;
  if (!(info.flags & VYR_BLITFLAG_COLORKEY) || !surface->map.identity || bytes > 4) return false;
  if (IsIndexed(surface->format)) return !(info.flags & (VYR_BLITFLAG_BLEND | VYR_BLITFLAG_MODULATE_ALPHA));
  if (!(info.flags & VYR_BLITFLAG_MODULATE_ALPHA)) return true;
  return !HasAlpha(surface->format) && bytes > 1 && !IsTenBit(surface->format);
}

bool VYR_RLESurface(VYR_Surface *surface) {
  SurfaceRecord *record = Inside(surface);
  VYR_BlitInfo &info = record->map.info;
  constexpr uint32_t kNever = VYR_BLITFLAG_MODULATE_COLOR | (kBlendFlags & ~VYR_BLITFLAG_BLEND) | VYR_BLITFLAG_NEAREST;
  if (record->internal_flags & kSurfaceRLEEncoded || !IsPacked(record->format) || BitsOf(record->format) < 8 ||
      !record->pixels || !record->w || record->locked || info.flags & kNever || info.dst_surface == record ||
      info.dst_surface->colorspace != record->colorspace)
    return false;
  bool alpha = HasAlpha(record->format) && info.flags & VYR_BLITFLAG_BLEND;
  if (!(alpha ? AlphaCanBeEncoded(record) : KeyCanBeEncoded(record))) return false;

  Runs runs;
  if (!(alpha ? EncodeAlpha(record, &runs) : EncodeKeyed(record, &runs))) return false;
  size_t size = runs.Count();
  record->runs = runs.Take();
  if (void *smaller = VYR_ReallocateMemory(record->runs, size)) record->runs = static_cast<uint8_t *>(smaller);
  record->map.blit = alpha ? VYR_RLEAlphaBlit : VYR_RLEBlit;
  info.flags |= alpha ? VYR_BLITFLAG_RLE_ALPHA : VYR_BLITFLAG_RLE_COLORKEY;
  if (!(record->flags & VYR_SURFACE_CALLER_PIXELS)) {
    record->saved_pixels = record->pixels;
    record->pixels = nullptr;
  }
  record->internal_flags |= kSurfaceRLEEncoded;
  VYR_UpdateSurfaceLockFlag(surface);
  return true;
}

void VYR_UnRLESurface(VYR_Surface *surface) {
  SurfaceRecord *record = Inside(surface);
  if (!(record->internal_flags & kSurfaceRLEEncoded)) return;
  record->internal_flags &= ~kSurfaceRLEEncoded;
  record->map.info.flags &= ~kRLEFlags;
  if (record->saved_pixels) record->pixels = record->saved_pixels;
  record->saved_pixels = nullptr;
  VYR_FreeMemory(record->runs);
  record->runs = nullptr;
  VYR_InvalidateMap(&record->map);
  VYR_UpdateSurfaceLockFlag(surface);
}
