// A turned copy of a surface of any format. The surface's thread.
#include <vyr3/math.h>

#include "pixels/format_p.h"
#include "pixels/surface_p.h"
#include "pixels/rotate.h"

static VYR_Surface *TurnAboutMiddle(VYR_Surface *surface, float angle) {
  VYR_FPoint centre = {float(surface->w) * 0.5f, float(surface->h) * 0.5f};
  VYR_Rect rect;
  double cosine, sine;
  VYR_ComputeRotatedRect(surface->w, surface->h, angle, &centre, &rect, &cosine, &sine);
  return VYR_CreateRotatedSurface(surface, true, false, false, &rect, angle, &centre, cosine, sine);
}

// What became transparent gets the old colour key again, in a format without alpha.
static bool RestoreKey(VYR_Surface *surface, VYR_Surface *turned, VYR_Surface *result) {
  uint32_t key;
  if (!VYR_SurfaceHasColorKey(surface) || !IsPacked(result->format) || HasAlpha(result->format) ||
      BytesOf(result->format) > 4)
    return true;
  if (!VYR_GetSurfaceColorKey(surface, &key)) return false;
  int bytes = BytesOf(result->format);
  for (int y = 0; y < result->h; y++) {
    auto *from = RowOf(turned, y);
    auto *to = RowOf(result, y);
    for (int x = 0; x < result->w; x++, from += 4, to += bytes)
      if ((LoadPixel(from, 4) & 255) < 128) StorePixel(to, bytes, key);
  }
  return VYR_SetSurfaceColorKey(result, true, key);
}

static VYR_Surface *TurnConverted(VYR_Surface *surface, float angle) {
  OwnedSurface picture(VYR_ConvertSurface(surface, VYR_PIXELFORMAT_RGBA8888));
  OwnedSurface turned(picture ? TurnAboutMiddle(picture.Get(), angle) : nullptr);
  if (!turned) return nullptr;
  SurfaceRecord *record = Inside(surface);
  OwnedSurface result(VYR_ConvertSurfaceAndColorspace(turned.Get(), surface->format, record->palette,
                                                      record->colorspace, record->props));
  return result && RestoreKey(surface, turned.Get(), result.Get()) ? result.Take() : nullptr;
}

VYR_Surface *VYR_RotateSurface(VYR_Surface *surface, float angle) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError(), nullptr;
  uint32_t format = surface->format;
  bool direct = (HasAlpha(format) && TypeOf(format) == kPacked32 && LayoutOf(format) == 6) ||
                (format == VYR_PIXELFORMAT_INDEX8 && VYR_SurfaceHasColorKey(surface));
  VYR_Surface *turned = direct ? TurnAboutMiddle(surface, angle) : TurnConverted(surface, angle);
  VYR_PropertiesID properties = Inside(surface)->props;
  if (turned && properties && VYR_HasProperty(properties, VYR_PROP_SURFACE_ROTATION)) {
    float former = float(VYR_GetNumberProperty(properties, VYR_PROP_SURFACE_ROTATION, 0));
    VYR_SetFloatProperty(VYR_GetSurfaceProperties(turned), VYR_PROP_SURFACE_ROTATION, former - angle);
  }
  return turned;
}
