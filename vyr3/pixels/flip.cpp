// Mirrored surfaces, in place. The owner's thread.
#include <algorithm>

#include "pixels/format_p.h"
#include "pixels/surface_p.h"
#include "pixels/yuv/planes.h"

template <int Bytes>
static void MirrorRow(uint8_t *row, int width) {
  struct Pixel {
    uint8_t bytes[Bytes];
  };
  std::reverse(reinterpret_cast<Pixel *>(row), reinterpret_cast<Pixel *>(row) + width);
}

using MirrorFunction = void (*)(uint8_t *row, int width);

static MirrorFunction MirrorRowFor(int bytes) {
  switch (bytes) {
    case 1:
      return MirrorRow<1>;
    case 2:
      return MirrorRow<2>;
    case 3:
      return MirrorRow<3>;
    case 4:
      return MirrorRow<4>;
    case 6:
      return MirrorRow<6>;
    case 8:
      return MirrorRow<8>;
    case 12:
      return MirrorRow<12>;
  }
  return MirrorRow<16>;
}

static bool VYR_FlipSurfaceHorizontal(VYR_Surface *surface) {
  if (!IsPacked(surface->format) || BitsOf(surface->format) < 8) return NotSupported();
  MirrorFunction mirror = MirrorRowFor(BytesOf(surface->format));
  for (int y = 0; y < surface->h; y++) mirror(RowOf(surface, y), surface->w);
  return true;
}

static void TurnOver(uint8_t *rows, int stride, size_t bytes, int height) {
  uint8_t *top = rows, *bottom = rows + ptrdiff_t(height - 1) * stride;
  for (; top < bottom; top += stride, bottom -= stride) std::swap_ranges(top, top + bytes, bottom);
}

// Each plane by itself.
static bool TurnVideoOver(VYR_Surface *surface) {
  YUVPlanes planes;
  if (!DescribeYUV(surface->w, surface->h, surface->format, surface->pixels, surface->pitch, &planes)) return false;
  size_t width = size_t(surface->w), chroma_width = (width + 1) / 2;
  int chroma_height = (surface->h + 1) / 2;
  if (planes.packed) {
    TurnOver(static_cast<uint8_t *>(surface->pixels), planes.y_stride, chroma_width * 4, surface->h);
    return true;
  }
  TurnOver(planes.y, planes.y_stride, width, surface->h);
  if (planes.uv_step == 2) {
    TurnOver(std::min(planes.u, planes.v), planes.uv_stride, chroma_width * 2, chroma_height);
  } else {
    TurnOver(planes.u, planes.uv_stride, chroma_width, chroma_height);
    TurnOver(planes.v, planes.uv_stride, chroma_width, chroma_height);
  }
  return true;
}

static bool VYR_FlipSurfaceVertical(VYR_Surface *surface) {
  if (surface->format == VYR_PIXELFORMAT_MJPG) return NotSupported();
  if (IsFourCC(surface->format)) return TurnVideoOver(surface);
  TurnOver(static_cast<uint8_t *>(surface->pixels), surface->pitch, RowBytes(surface->format, size_t(surface->w)),
           surface->h);
  return true;
}

bool VYR_FlipSurface(VYR_Surface *surface, VYR_FlipMode mode) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError();
  if (!PixelsOf(Inside(surface))) return true;
  if (mode <= VYR_FLIP_NONE || mode > VYR_FLIP_HORIZONTAL_AND_VERTICAL) return InvalidParameter("flip");
  SurfaceLock lock(surface);
  return (!(mode & VYR_FLIP_HORIZONTAL) || VYR_FlipSurfaceHorizontal(surface)) &&
         (!(mode & VYR_FLIP_VERTICAL) || VYR_FlipSurfaceVertical(surface));
}
