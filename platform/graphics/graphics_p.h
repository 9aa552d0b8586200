// How drawing reaches the pixels behind a rastport. Windows and screens put a Surface behind theirs.
#pragma once
#include <algorithm>
#include <mutex>

#include <proto/graphics.h>

#include "platform/intuition/viewer.h"

inline namespace morphos {

// Guards all pixels that are shown, and where they are shown. Held for as long as a copy takes. Who needs Forbid too
// takes that first.
extern std::mutex pixels_lock;

inline Area Intersect(const Area &a, const Area &b) {
  return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
}
inline Area Unite(const Area &a, const Area &b) {
  return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right), std::max(a.bottom, b.bottom)};
}
inline Area Move(const Area &a, int x, int y) { return {a.left + x, a.top + y, a.right + x, a.bottom + y}; }
inline Area Whole(const BitMap *bitmap) { return {0, 0, bitmap->Width, bitmap->Rows}; }

inline uint32_t *PixelAt(const BitMap *bitmap, int x, int y) {
  return reinterpret_cast<uint32_t *>(reinterpret_cast<char *>(bitmap->Pixels) + size_t(y) * bitmap->BytesPerRow) + x;
}

// weight: of the color, 0 .. 256.
inline uint32_t Mix(uint32_t below, uint32_t color, uint32_t weight) {
  constexpr uint32_t kRedBlue = 0xFF00FF;
  uint32_t rest = 256 - weight;
  return (((below & kRedBlue) * rest + (color & kRedBlue) * weight) >> 8 & kRedBlue) |
         (((below >> 8 & kRedBlue) * rest + (color >> 8 & kRedBlue) * weight) & ~kRedBlue);
}

// Behind BitMap::Source: OpenGL's picture, which is copied straight to where it is wanted.
struct PixelSource {
  void (*copy)(PixelSource *source, const Area &area, uint32_t *pixels, size_t pitch);  // under pixels_lock
};

// Behind RastPort::Layer.
struct Surface {
  Area clip;                                            // where programs may draw
  void (*changed)(Surface *surface, const Area &area);  // under pixels_lock
};

}  // namespace morphos
