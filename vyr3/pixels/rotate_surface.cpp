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

static VYR_Surface *TurnConverted(VYR_Surface *surface, float angle) {
  SurfaceRecord *record = Inside(surface);
  bool keyed = VYR_SurfaceHasColorKey(surface);
  const bool deep = !keyed && IsPacked(surface->format) && (BytesOf(surface->format) > 4 || IsTenBit(surface->format));
  OwnedSurface picture(deep ? VYR_ConvertSurfaceAndColorspace(surface, VYR_PIXELFORMAT_RGBA128_FLOAT, nullptr,
                                                              record->colorspace, record->props)
                            : VYR_ConvertSurface(surface, VYR_PIXELFORMAT_RGBA8888));
  if (picture && keyed) SpreadVisibleColors(picture.Get());
  OwnedSurface turned(picture ? TurnAboutMiddle(picture.Get(), angle) : nullptr);
  if (!turned) return nullptr;
  OwnedSurface result(VYR_ConvertSurfaceAndColorspace(turned.Get(), surface->format, record->palette,
                                                      record->colorspace, record->props));
  if (!result || (keyed && !RestoreKey(surface, turned.Get(), result.Get()))) return nullptr;
  VYR_BlendMode mode;
  if (keyed && VYR_GetSurfaceBlendMode(surface, &mode)) VYR_SetSurfaceBlendMode(result.Get(), mode);
  return result.Take();
}

// Smooth turning of colours must know the key's; whole pixels are only moved.
static bool CanTurnDirectly(VYR_Surface *surface, float angle) {
  uint32_t format = surface->format;
  bool keyed = VYR_SurfaceHasColorKey(surface);
  if (format == VYR_PIXELFORMAT_INDEX8) return keyed;
  return HasAlpha(format) && TypeOf(format) == kPacked32 && LayoutOf(format) == 6 &&
         (!keyed || QuarterTurns(angle) >= 0);
}

VYR_Surface *VYR_RotateSurface(VYR_Surface *surface, float angle) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError(), nullptr;
  SurfaceRecord *record = Inside(surface);
  if (record->palette && BitsOf(surface->format) < 8) {
    OwnedSurface bytes(VYR_ConvertSurfaceAndColorspace(surface, VYR_PIXELFORMAT_INDEX8, record->palette,
                                                       record->colorspace, record->props));
    return bytes ? VYR_RotateSurface(bytes.Get(), angle) : nullptr;
  }
  VYR_Surface *turned =
      CanTurnDirectly(surface, angle) ? TurnAboutMiddle(surface, angle) : TurnConverted(surface, angle);
  VYR_PropertiesID properties = record->props;
  if (turned && properties && VYR_HasProperty(properties, VYR_PROP_SURFACE_ROTATION)) {
    float former = float(VYR_GetNumberProperty(properties, VYR_PROP_SURFACE_ROTATION, 0));
    VYR_SetFloatProperty(VYR_GetSurfaceProperties(turned), VYR_PROP_SURFACE_ROTATION, former - angle);
  }
  return turned;
}
