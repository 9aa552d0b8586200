// Saving pictures: finds the writer and checks everything before a file is touched. Any thread; a stream belongs to one
// at a time.
#include <vyr3/string.h>

#include <cstring>

#include "base/errors.h"
#include "base/pixel_format.h"
#include "base/save_file.h"
#include "base/surface.h"
#include "format.h"

// Every way of saving passes this check, then hands the surface to the save function of an
// ImageFormat. The typed entry points look that format up by name first, while SaveToStream and
// SaveToFile are given it. Save stands between them and the writer, and turns surfaces of other
// colorspaces into sRGB.
bool IMG_CheckSurfaceForSave(VYR_Surface *surface) {
  if (!surface) return InvalidParameter("surface");
  if (IsIndexed(surface->format) && !VYR_GetSurfacePalette(surface)) {
    return VYR_SetError("Indexed surfaces must have a palette");
  }
  bool has_pixels = surface->pixels || surface->flags & VYR_SURFACE_MUST_LOCK;  // which hides them
  return (surface->w > 0 && surface->h > 0 && has_pixels) || VYR_SetError("An empty surface can't be saved");
}

// Goes on past an entry of the right type that can't save, as a later one might. If none can, the
// last reason found becomes the error.
static const ImageFormat *FindWriter(const char *type) {
  const char *why_not = nullptr;
  for (auto format = kImageFormats; *format; ++format) {
    if (VYR_CompareStringsCaseless((*format)->type, type)) continue;
    if ((*format)->save) return *format;
    why_not = (*format)->why_not;
  }
  VYR_SetError("%s", why_not ? why_not : "Unsupported image format");
  return nullptr;
}

VYR_Surface *IMG_ConvertForSave(VYR_Surface *surface) {
  // Palette entries and a color key can make pixels transparent too, so these surfaces also need
  // an alpha channel.
  bool clear = HasAlpha(surface->format) || IsIndexed(surface->format) || VYR_SurfaceHasColorKey(surface);
  return VYR_ConvertSurfaceAndColorspace(surface, clear ? VYR_PIXELFORMAT_RGBA32 : VYR_PIXELFORMAT_RGB24, nullptr,
                                         VYR_COLORSPACE_SRGB, 0);
}

static bool Save(VYR_Surface *surface, VYR_IOStream *destination, const ImageFormat &format) {
  // An sRGB surface reaches the writer in its own pixel format; only the others arrive as RGB24 or
  // RGBA32.
  if (VYR_GetSurfaceColorspace(surface) == VYR_COLORSPACE_SRGB) return format.save(surface, destination);
  OwnedSurface converted(IMG_ConvertForSave(surface));
  return converted && format.save(converted.Get(), destination);
}

bool SaveToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio, const ImageFormat &format) {
  bool saved = IMG_CheckSurfaceForSave(surface) && Save(surface, destination, format);
  // The close comes first in the expression so that it happens even when saving failed. A failed
  // close makes the result false, too.
  return (!closeio || !destination || VYR_CloseIO(destination)) && saved;
}

bool SaveToFile(VYR_Surface *surface, const char *file, const ImageFormat &format) {
  // Checked before SaveFile is called, so a bad surface never gets as far as the file.
  return IMG_CheckSurfaceForSave(surface) &&
         SaveFile(file, [&](VYR_IOStream *destination) { return Save(surface, destination, format); });
}

bool IMG_SaveTypedToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio, const char *type) {
  const ImageFormat *format = nullptr;
  // A chain instead of early returns: each failure must still reach the close below.
  if (!surface)
    InvalidParameter("surface");
  else if (!destination)
    InvalidParameter("dst");
  else if (!type || !*type)
    InvalidParameter("type");
  else
    format = FindWriter(type);
  // SaveToStream does the closing from here on, so the stream is closed just once.
  if (format) return SaveToStream(surface, destination, closeio, *format);
  if (destination && closeio) VYR_CloseIO(destination);
  return false;
}

bool IMG_Save(VYR_Surface *surface, const char *file) {
  if (!IMG_CheckSurfaceForSave(surface)) return false;
  if (!file || !*file) return InvalidParameter("file");
  // The last dot counts: "a.b.png" gives "png".
  const char *dot = strrchr(file, '.');
  if (!dot) return VYR_SetError("Couldn't determine file type");
  const ImageFormat *format = FindWriter(dot + 1);
  return format && SaveToFile(surface, file, *format);
}
