// Loading pictures: finds the format, and turns them the right way up. Any thread; a stream belongs to one at a time.
#include <vyr3/clipboard.h>
#include <vyr3/string.h>

#include <cstring>

#include "base/errors.h"
#include "base/owner.h"
#include "base/pixel_format.h"
#include "base/stream.h"
#include "format.h"

// Finds out what kind of picture a stream holds, loads it, and offers the result as a surface or a
// texture. The loading functions meet in IMG_LoadTypedFromStream, which asks this function for a
// format and calls its loader. Formats are tried in the order of kImageFormats, up to its null;
// one without a detect function is chosen by the type name alone, ignoring case. A failed stream
// ends the search, as later checks would have nothing to go by.
static const ImageFormat *FindFormat(VYR_IOStream *source, const char *type) {
  for (auto format = kImageFormats; *format; ++format) {
    if (!(*format)->load) continue;
    bool found =
        (*format)->detect ? (*format)->detect(source) : type && !VYR_CompareStringsCaseless((*format)->type, type);
    if (found) return *format;
    if (HasFailed(source)) return nullptr;
  }
  return nullptr;
}

VYR_Surface *IMG_LoadTypedFromStream(VYR_IOStream *source, bool closeio, const char *type) {
  if (!source) return InvalidParameter("src"), nullptr;
  // Moving by nothing shows whether the stream can seek, which the checks need to get back to the
  // start.
  bool can_seek = VYR_SeekIO(source, 0, VYR_IO_SEEK_CURRENT) >= 0;
  const ImageFormat *format = can_seek ? FindFormat(source, type) : nullptr;
  VYR_Surface *surface = format ? format->load(source) : nullptr;
  // Asked before the stream may be closed, because it can't be asked afterwards.
  const bool failed = !format && can_seek && HasFailed(source);  // its own error says more
  if (closeio) VYR_CloseIO(source);
  if (!format && !failed) VYR_SetError(can_seek ? "Unsupported image format" : "Can't seek in this data source");
  return surface;
}

VYR_Surface *IMG_LoadFromStream(VYR_IOStream *source, bool closeio) {
  return IMG_LoadTypedFromStream(source, closeio, nullptr);
}

VYR_Surface *IMG_Load(const char *file) {
  VYR_IOStream *source = morphos_file_open(file, "rb");
  if (!source) return nullptr;
  // "shots/a.tga" gives "tga", a name without a dot gives null. It matters just for formats that
  // can't be told by their bytes.
  const char *dot = strrchr(file, '.');
  return IMG_LoadTypedFromStream(source, true, dot ? dot + 1 : nullptr);
}

VYR_Surface *IMG_GetClipboardImage() {
  OwnedMemory<char *> types(VYR_GetClipboardMimeTypes(nullptr));
  for (char **type = types.Get(); type && *type; ++type) {
    size_t size;
    if (strncmp(*type, "image/", 6)) continue;
    // The stream reads this memory in place, so data has to live until IMG_LoadFromStream has
    // closed the stream.
    OwnedMemory<void *> data(static_cast<void **>(VYR_GetClipboardData(*type, &size)));
    VYR_IOStream *source = data ? VYR_IOFromConstMem(data.Get(), size) : nullptr;
    // A type that can't be loaded isn't the end: the next one on the list is tried.
    if (VYR_Surface *surface = source ? IMG_LoadFromStream(source, true) : nullptr) return surface;
  }
  return VYR_SetError("No clipboard image available"), nullptr;
}

static VYR_Texture *MakeTexture(VYR_Renderer *renderer, VYR_Surface *surface) {
  if (!surface) return nullptr;
  VYR_Texture *texture = VYR_CreateTextureFromSurface(renderer, surface);
  // The surface is used up here whether or not a texture came of it.
  VYR_DestroySurface(surface);
  return texture;
}
VYR_Texture *IMG_LoadTexture(VYR_Renderer *renderer, const char *file) { return MakeTexture(renderer, IMG_Load(file)); }
VYR_Texture *IMG_LoadTextureFromStream(VYR_Renderer *renderer, VYR_IOStream *source, bool closeio) {
  return MakeTexture(renderer, IMG_LoadFromStream(source, closeio));
}
VYR_Texture *IMG_LoadTypedTextureFromStream(VYR_Renderer *renderer, VYR_IOStream *source, bool closeio,
                                            const char *type) {
  return MakeTexture(renderer, IMG_LoadTypedFromStream(source, closeio, type));
}

// Rows of less than a byte a pixel can't be turned: their indices become bytes.
static VYR_Surface *Unpack(VYR_Surface *surface) {
  // Takes over the surface: the caller gets back the same one, or a new one or null after the old
  // one is gone.
  if (!IsIndexed(surface->format) || BitsOf(surface->format) >= 8) return surface;
  VYR_Surface *unpacked = VYR_ConvertSurfaceAndColorspace(
      surface, VYR_PIXELFORMAT_INDEX8, VYR_GetSurfacePalette(surface), VYR_GetSurfaceColorspace(surface), 0);
  VYR_DestroySurface(surface);
  return unpacked;
}

// The surface passed in is used up, so callers must go on with the result; null means that it was
// destroyed after an error. The flip comes before the turn, and the order counts: turning by 270
// first and flipping then would make of orientation 5 what 7 stands for.
VYR_Surface *IMG_ApplyOrientation(VYR_Surface *surface, int orientation) {
  struct Way {
    VYR_FlipMode flip;
    int angle;
  };
  static constexpr Way kWays[] = {{},
                                  {},
                                  {VYR_FLIP_HORIZONTAL, 0},
                                  {VYR_FLIP_NONE, 180},
                                  {VYR_FLIP_VERTICAL, 0},
                                  {VYR_FLIP_HORIZONTAL, 270},
                                  {VYR_FLIP_NONE, 90},
                                  {VYR_FLIP_HORIZONTAL, 90},
                                  {VYR_FLIP_NONE, 270}};
  // Numbers outside the table leave the picture as it is, so callers may pass on what a file says
  // without checking it.
  Way way = orientation >= 0 && orientation <= 8 ? kWays[orientation] : Way{};
  if (way.flip == VYR_FLIP_NONE && !way.angle) return surface;
  surface = Unpack(surface);
  if (!surface) return nullptr;
  bool flipped = way.flip == VYR_FLIP_NONE || VYR_FlipSurface(surface, way.flip);
  if (flipped && !way.angle) return surface;
  VYR_Surface *turned = flipped ? VYR_RotateSurface(surface, float(way.angle)) : nullptr;
  VYR_DestroySurface(surface);
  return turned;
}
