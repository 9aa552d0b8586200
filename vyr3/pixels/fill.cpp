// Fills. The owner's thread.
#include "pixels/format_p.h"
#include "pixels/surface_p.h"

// The area to fill: rows of bytes bytes, whose pixels repeat in a pattern of 96.
struct FillArea {
  uint8_t *to;
  size_t pitch, bytes, height;
};
struct FillPattern {
  alignas(32) uint8_t bytes[96];
  int period;  // of one pixel
};

// Unaligned, and allowed to lie over anything.
typedef uint64_t Vector __attribute__((vector_size(32), aligned(1), may_alias));

[[gnu::always_inline]] static inline void Put(uint8_t *to, Vector value) { *reinterpret_cast<Vector *>(to) = value; }

[[gnu::always_inline]] static inline void FillRows(const FillArea &area, const FillPattern &pattern) {
  const Vector *vectors = reinterpret_cast<const Vector *>(pattern.bytes);
  Vector first = vectors[0], second = vectors[1], third = vectors[2];
  uint8_t *row = area.to;
  for (size_t y = 0; y < area.height; y++, row += area.pitch) {
    uint8_t *to = row, *end = row + area.bytes;
    if (pattern.period == 3) {
      for (; end - to >= 96; to += 96) Put(to, first), Put(to + 32, second), Put(to + 64, third);
      memcpy(to, pattern.bytes, size_t(end - to));
    } else if (area.bytes < 32) {
      for (; to < end; to += pattern.period) memcpy(to, pattern.bytes, size_t(pattern.period));
    } else {
      Put(to, first);  // then go on at a multiple of 32, if a pixel begins there
      size_t ahead = 32 - (reinterpret_cast<uintptr_t>(to) & 31);
      to += ahead & size_t(pattern.period - 1) ? 32 : ahead;
      for (; end - to >= 128; to += 128) Put(to, first), Put(to + 32, first), Put(to + 64, first), Put(to + 96, first);
      for (; end - to >= 32; to += 32) Put(to, first);
      Put(end - 32, first);
    }
  }
}

static void FillPlain(const FillArea &area, const FillPattern &pattern) { FillRows(area, pattern); }

#if defined(__x86_64__)
__attribute__((target("avx2"))) static void FillWide(const FillArea &area, const FillPattern &pattern) {
  FillRows(area, pattern);
}
static bool HasWideVectors() { return __builtin_cpu_supports("avx2"); }
#else
constexpr auto FillWide = FillPlain;
static bool HasWideVectors() { return false; }
#endif

static void FillPixels(FillArea area, int bytes_per_pixel, uint32_t color) {
  FillPattern pattern;
  pattern.period = bytes_per_pixel;
  for (int i = 0; i < 96; i += bytes_per_pixel) StorePixel(pattern.bytes + i, bytes_per_pixel, color);
  if (area.bytes == area.pitch) area.bytes *= area.height, area.height = 1;  // the rows follow each other
  (HasWideVectors() ? FillWide : FillPlain)(area, pattern);
}

static bool FillFourBits(SurfaceRecord *surface, const VYR_Rect *rects, int count, uint32_t color) {
  bool whole = count == 1 && !rects[0].x && !rects[0].y && rects[0].w == surface->w && rects[0].h == surface->h;
  if (!whole || !IsPacked(surface->format) || BitsOf(surface->format) != 4)
    return VYR_SetError("VYR_FillSurfaceRects(): Unsupported surface format");
  auto *row = static_cast<uint8_t *>(surface->pixels);
  for (int y = 0; y < surface->h; y++, row += surface->pitch)
    memset(row, int((color << 4 | color) & 0xFF), RowBytes(surface->format, size_t(surface->w)));
  return true;
}

bool VYR_FillSurfaceRects(VYR_Surface *destination, const VYR_Rect *rects, int count, uint32_t color) {
  if (!VYR_SurfaceValid(destination)) return InvalidParameter("VYR_FillSurfaceRects(): dst");
  if (!rects) return InvalidParameter("VYR_FillSurfaceRects(): rects");
  SurfaceRecord *surface = Inside(destination);
  if (!surface->pixels && surface->flags & VYR_SURFACE_MUST_LOCK)
    return VYR_SetError("VYR_FillSurfaceRects(): You must lock the surface");
  if (!surface->w || !surface->h || !surface->pixels) return true;
  VYR_UnRLESurface(surface);  // the pixels of a caller stay in place, but their encoded copy would be old now
  if (!IsPacked(surface->format) || BitsOf(surface->format) < 8) return FillFourBits(surface, rects, count, color);
  int bytes = surface->fmt->bytes_per_pixel;
  if (bytes > 4) return VYR_SetError("Unsupported pixel format");

  for (int i = 0; i < count; i++) {
    VYR_Rect area;
    if (!VYR_GetRectIntersection(&rects[i], &surface->clip_rect, &area)) continue;
    uint8_t *start = RowOf(surface, area.y) + ptrdiff_t(area.x) * bytes;
    FillPixels({start, size_t(surface->pitch), size_t(area.w) * size_t(bytes), size_t(area.h)}, bytes, color);
  }
  return true;
}

bool VYR_FillSurfaceRect(VYR_Surface *surface, const VYR_Rect *rect, uint32_t color) {
  if (!VYR_SurfaceValid(surface)) return InvalidParameter("VYR_FillSurfaceRect(): dst");
  const VYR_Rect &clip = Inside(surface)->clip_rect;
  if (!rect && (clip.w < 1 || clip.h < 1)) return true;
  return VYR_FillSurfaceRects(surface, rect ? rect : &clip, 1, color);
}
