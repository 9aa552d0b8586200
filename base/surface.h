// What everybody needs who fills or reads surfaces. One thread a surface.
#pragma once
#include <vyr3/surface.h>

#include <atomic>
#include <cstddef>

#include "owner.h"

using OwnedSurface = Owner<VYR_Surface, VYR_DestroySurface>;

// For surfaces and palettes. Copies of a picture share its palette and its other images, and may be on other threads.
template <class Shared>
void AddHolder(Shared *shared) {
  std::atomic_ref(shared->refcount).fetch_add(1, std::memory_order_relaxed);
}
template <class Shared>
bool RemoveHolder(Shared *shared) {  // true for the last one
  return std::atomic_ref(shared->refcount).fetch_sub(1, std::memory_order_acq_rel) <= 1;
}

// The first byte of a row. A surface that must be locked has no rows without a SurfaceLock.
inline uint8_t *RowOf(const VYR_Surface *surface, int y) {
  return static_cast<uint8_t *>(surface->pixels) + ptrdiff_t(y) * surface->pitch;
}

// Locks a surface that needs it, for as long as this lives. With a valid surface that cannot fail.
class SurfaceLock {
 public:
  explicit SurfaceLock(VYR_Surface *surface) : surface_(surface->flags & VYR_SURFACE_MUST_LOCK ? surface : nullptr) {
    if (surface_) VYR_LockSurface(surface_);
  }
  ~SurfaceLock() {
    if (surface_) VYR_UnlockSurface(surface_);
  }
  SurfaceLock(const SurfaceLock &) = delete;

 private:
  VYR_Surface *surface_;
};

// Whether the palette of a surface with 8 bits a pixel makes pixels transparent. Programs that know no alpha leave it
// 0: where nothing is blended, a picture that would be invisible as a whole is opaque.
inline bool HasClearColors(VYR_Surface *surface) {
  const VYR_Palette *palette = VYR_GetSurfacePalette(surface);
  VYR_BlendMode mode = VYR_BLEND_NONE;
  VYR_GetSurfaceBlendMode(surface, &mode);
  bool clear = false;
  for (int i = 0; palette && i < palette->ncolors; ++i) {
    const int alpha = palette->colors[i].a;
    if (alpha < 255 && (alpha || mode != VYR_BLEND_NONE)) return true;
    clear |= !alpha;
  }
  if (!clear) return false;
  bool seen[2] = {};  // clear pixels, others
  SurfaceLock lock(surface);
  for (int y = 0; y < surface->h; ++y) {
    const uint8_t *row = RowOf(surface, y);
    for (int x = 0; x < surface->w; ++x) seen[row[x] >= palette->ncolors || palette->colors[row[x]].a] = true;
  }
  return seen[0] && seen[1];
}
