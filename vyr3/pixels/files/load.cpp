// Pictures from streams: which kind it is, and the way from decoded pixels to a surface. One thread a stream.
#include <vyr3/surface.h>

#include "base/owner.h"
#include "decode.h"
#include "pixels/surface_p.h"

// Tells the kind of a picture by its first bytes, decodes it and wraps the pixels in a surface.
// VYR_LoadSurfaceFromStream picks the loader, and the functions for files open a stream and leave
// closing it to that loader. For a PNG the number of components decides the surface: palette,
// grey, grey with alpha, RGB or RGBA. The decoded pixels change owner on the way, so each helper
// either passes them on or frees them.
bool VYR_IsBMP(VYR_IOStream *stream) { return StartsWith(stream, "BM", 2); }
bool VYR_IsPNG(VYR_IOStream *stream) { return StartsWith(stream, "\x89PNG", 4); }

// A surface that owns the pixels; they are freed when it can't be made.
static VYR_Surface *SurfaceOver(uint8_t *pixels, int width, int height, int bytes, VYR_PixelFormat format) {
  VYR_Surface *surface = VYR_CreateSurfaceFrom(width, height, format, pixels, width * bytes);
  if (!surface) {
    VYR_FreeMemory(pixels);
    return nullptr;
  }
  // Cleared only once the surface exists; until then the pixels are freed by hand above.
  surface->flags &= ~VYR_SURFACE_CALLER_PIXELS;
  return surface;
}

static VYR_Surface *IndexedSurface(uint8_t *pixels, int width, int height, const VYR_Color *colors) {
  VYR_Surface *surface = SurfaceOver(pixels, width, height, 1, VYR_PIXELFORMAT_INDEX8);
  VYR_Palette *palette = surface ? VYR_CreateSurfacePalette(surface) : nullptr;
  if (palette && VYR_SetPaletteColors(palette, colors, 0, 256)) return surface;
  // The pixels need no freeing here: they belong to the surface by now, or SurfaceOver freed them
  // when there was none.
  VYR_DestroySurface(surface);
  return nullptr;
}

static VYR_Surface *GreySurface(uint8_t *pixels, int width, int height) {
  VYR_Color greys[256];
  for (int i = 0; i < 256; ++i) greys[i] = {uint8_t(i), uint8_t(i), uint8_t(i), 255};
  return IndexedSurface(pixels, width, height, greys);
}

// One clear colour becomes the colour key; more than that needs blending.
static VYR_Surface *PalettedSurface(uint8_t *pixels, int width, int height, const VYR_Color *colors) {
  VYR_Surface *surface = IndexedSurface(pixels, width, height, colors);
  int clear = -1;
  bool translucent = false;
  for (int i = 0; i < 256; ++i) {
    if (colors[i].a == 255) continue;
    // Partly clear entries and a second clear one both count. With alpha 0 at index 5 alone, 5
    // becomes the key; with another 0 at index 9, clear is already set and the surface is blended
    // instead.
    translucent |= colors[i].a || clear >= 0;
    if (clear < 0) clear = i;
  }
  if (surface && translucent) VYR_SetSurfaceBlendMode(surface, VYR_BLEND_ALPHA);
  if (surface && !translucent && clear >= 0) VYR_SetSurfaceColorKey(surface, true, uint32_t(clear));
  return surface;
}

// Grey and alpha together have no format of their own.
static VYR_Surface *GreyAlphaSurface(uint8_t *pixels, int width, int height) {
  // Frees the two-byte pixels on every way out, as they are copied and not taken over.
  OwnedMemory<uint8_t> owned(pixels);
  VYR_Surface *surface = VYR_CreateSurface(width, height, VYR_PIXELFORMAT_RGBA32);
  for (int y = 0; surface && y < height; ++y) {
    uint8_t *to = RowOf(surface, y);
    // The source has no padding and just runs on from row to row, while each row of the surface is
    // looked up.
    for (int x = 0; x < width; ++x, pixels += 2, to += 4) to[0] = to[1] = to[2] = pixels[0], to[3] = pixels[1];
  }
  return surface;
}

static VYR_Surface *VYR_LoadImageSurfaceFromStream(VYR_IOStream *stream) {
  BlockReader reader(stream);
  int width, height, components;
  VYR_Color colors[256];
  // Entries that the file leaves out stay opaque white, so PalettedSurface doesn't take them for
  // clear ones.
  memset(colors, 255, sizeof colors);
  uint8_t *pixels = VYR_DecodePNG(&reader, &width, &height, &components, colors);
  if (!pixels) return nullptr;
  if (components == 0) return PalettedSurface(pixels, width, height, colors);
  if (components == 1) return GreySurface(pixels, width, height);
  if (components == 2) return GreyAlphaSurface(pixels, width, height);
  return SurfaceOver(pixels, width, height, components,
                     components == 3 ? VYR_PIXELFORMAT_RGB24 : VYR_PIXELFORMAT_RGBA32);
}

VYR_Surface *VYR_LoadPNGFromStream(VYR_IOStream *stream, bool close_stream) {
  if (!stream) return InvalidParameter("src"), nullptr;
  VYR_Surface *surface = nullptr;
  if (!VYR_IsPNG(stream)) {
    VYR_SetError("File is not a PNG file");
  } else {
    // Remembered so that a failed load leaves the stream where it began, provided that the stream
    // stays open.
    int64_t start = VYR_TellIO(stream);
    surface = VYR_LoadImageSurfaceFromStream(stream);
    if (!surface) VYR_SeekIO(stream, start, VYR_IO_SEEK_START);
  }
  if (close_stream) VYR_CloseIO(stream);
  return surface;
}

VYR_Surface *VYR_LoadSurfaceFromStream(VYR_IOStream *stream, bool close_stream) {
  if (!stream) return InvalidParameter("src"), nullptr;
  if (VYR_IsBMP(stream)) return VYR_LoadBMPFromStream(stream, close_stream);
  if (VYR_IsPNG(stream)) return VYR_LoadPNGFromStream(stream, close_stream);
  // Asked before the stream is closed and can't be asked any more. When reading failed, the
  // message about the format would hide the real error.
  const bool failed = HasFailed(stream);
  if (close_stream) VYR_CloseIO(stream);
  if (!failed) VYR_SetError("Unsupported image format");
  return nullptr;
}

static VYR_Surface *LoadFile(const char *file, VYR_Surface *(*load)(VYR_IOStream *, bool)) {
  VYR_IOStream *stream = morphos_file_open(file, "rb");
  return stream ? load(stream, true) : nullptr;
}
VYR_Surface *VYR_LoadPNG(const char *file) { return LoadFile(file, VYR_LoadPNGFromStream); }
VYR_Surface *VYR_LoadBMP(const char *file) { return LoadFile(file, VYR_LoadBMPFromStream); }
VYR_Surface *VYR_LoadSurface(const char *file) { return LoadFile(file, VYR_LoadSurfaceFromStream); }
