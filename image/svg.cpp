// SVG drawings, in any size. Any thread; a stream belongs to one at a time.
#include <vyr3/error.h>

#include "base/owner.h"
#include "base/stream.h"
#include "base/surface.h"
#include "format.h"
#include "svg/document.h"
#include "svg/render.h"

// Recognizes a drawing by a "<svg" in the next 4095 bytes, then puts the stream back where it was,
// so that loading can start from the same place. Loading reads the text whole, has it parsed into
// shapes that are already scaled to the wanted size, and paints them on a new RGBA32 surface.
bool IMG_IsSVG(VYR_IOStream *source) {
  char start[4096];
  int64_t place = source ? VYR_TellIO(source) : -1;
  if (place < 0) return false;
  size_t size = ReadUpTo(source, start, sizeof start - 1);
  VYR_SeekIO(source, place, VYR_IO_SEEK_START);
  return std::string_view(start, size).find("<svg") != std::string_view::npos;
}

// Rounding errors make no pixel.
static int PixelsIn(float side) { return SaturateToInt<int>(ceilf(side * 0.999999f)); }

// Parsing and painting also stop when the work runs out, so that reason goes before the given
// problem.
static VYR_Surface *Fail(const IMG_SVGImage &image, const char *problem) {
  return VYR_SetError("%s", image.work.TooMuch() ? "The SVG image is too complex" : problem), nullptr;
}

VYR_Surface *IMG_LoadSizedSVGFromStream(VYR_IOStream *source, int width, int height) {
  size_t size;
  OwnedMemory<char> text(static_cast<char *>(VYR_LoadFileFromStream(source, &size, false)));
  if (!text) return nullptr;
  IMG_SVGImage image;
  if (!IMG_SVGParse({text.Get(), size}, width, height, &image)) return Fail(image, "Couldn't parse SVG image");
  // A side of 100.00001 makes 100 pixels, one of 100.2 makes 101.
  OwnedSurface surface(VYR_CreateSurface(PixelsIn(image.size.x), PixelsIn(image.size.y), VYR_PIXELFORMAT_RGBA32));
  if (!surface) return nullptr;
  if (!IMG_SVGRasterize(image, static_cast<uint8_t *>(surface->pixels), surface->w, surface->h))
    return Fail(image, "Couldn't create SVG rasterizer");
  return surface.Take();
}

VYR_Surface *IMG_LoadSVGFromStream(VYR_IOStream *source) { return IMG_LoadSizedSVGFromStream(source, 0, 0); }

const ImageFormat kSVGFormat = {"SVG", IMG_IsSVG, IMG_LoadSVGFromStream};
