// A short row of pixels that is copied to a surface, with all that copies can do. Who draws row by row fills it again
// and again. One thread a row.
#pragma once
#include "pixels/blit/choose.h"

class PixelRow : public SurfaceRecord {
 public:
  static constexpr int kLength = 512;

  PixelRow() : SurfaceRecord() {}
  PixelRow(const PixelRow &) = delete;
  ~PixelRow() { VYR_DestroySurface(this); }

  // Gets ready for pixels of at most 4 bytes; like those of source, if there is one. False without memory.
  bool Begin(VYR_PixelFormat format, const SurfaceRecord *source, VYR_BlendMode mode) {
    return VYR_InitializeSurface(this, kLength, 1, format, source ? source->colorspace : VYR_COLORSPACE_SRGB, 0, bytes_,
                                 sizeof bytes_, true) &&
           VYR_SetSurfaceBlendMode(this, mode) &&
           (!source || !source->palette || VYR_SetSurfacePalette(this, source->palette));
  }
  explicit operator bool() const { return fmt; }

  uint8_t *Bytes() { return bytes_; }
  // Puts the first count pixels onto a surface, where there must be room for them.
  void Draw(SurfaceRecord *surface, int x, int y, int count) {
    VYR_Rect from = {0, 0, count, 1}, to = {x, y, count, 1};
    if (!VYR_MapSurface(this, surface)) return;
    auto chosen = reinterpret_cast<VYR_BlitFunc>(map.data);
    if (exact && map.info.flags & kBlendFlags && chosen != VYR_Blit_Slow && chosen != VYR_Blit_SlowFloat)
      map.data = reinterpret_cast<void *>(VYR_Blit_Rows);
    map.blit(this, &from, surface, &to);
  }

  // Blends alike between all formats. Copies of surfaces round in other ways where that is faster.
  bool exact = false;

 private:
  alignas(16) uint8_t bytes_[kLength * 4];
};
