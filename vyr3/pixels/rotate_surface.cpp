// A turned copy of a surface of any format. The surface's thread.
#include <vyr3/math.h>

#include "pixels/format_p.h"
#include "pixels/surface_p.h"
#include "pixels/rotate.h"

// How a surface is turned about its middle, and the rectangle that this takes.
struct SurfaceTurn {
  Turn turn;
  VYR_Rect rect;
  double cosine, sine;
  // The middle is half the size, so a width of 5 turns about 2.5, the centre of column 2.
  // Smoothing is always asked for; TurnedPicture drops it for quarter turns, which is why
  // MovePixels can use this for any pixel size.
  SurfaceTurn(const VYR_Surface *surface, float angle)
      : turn{angle, {float(surface->w) * 0.5f, float(surface->h) * 0.5f}, true, false, false} {
    VYR_ComputeRotatedRect(surface->w, surface->h, angle, &turn.centre, &rect, &cosine, &sine);
  }
};

static VYR_Surface *TurnDirectly(VYR_Surface *surface, float angle) {
  const SurfaceTurn turn(surface, angle);
  return VYR_CreateRotatedSurface(surface, true, false, false, &turn.rect, angle, &turn.turn.centre, turn.cosine,
                                  turn.sine);
}

// By quarter turns, in any format from 8 bits on.
static VYR_Surface *MovePixels(VYR_Surface *surface, float angle) {
  const SurfaceTurn turn(surface, angle);
  const SurfaceRecord *record = Inside(surface);
  OwnedSurface turned(VYR_CreateSurface(turn.rect.w, turn.rect.h, surface->format));
  if (!turned || (record->palette && !VYR_SetSurfacePalette(turned.Get(), record->palette))) return nullptr;
  Inside(turned.Get())->colorspace = record->colorspace;
  // The pixels arrive unchanged and in the same format, so the key's value fits as it is.
  if (VYR_SurfaceHasColorKey(surface)) VYR_SetSurfaceColorKey(turned.Get(), true, record->map.info.colorkey);
  if (!HasAlpha(surface->format)) VYR_SetSurfaceBlendMode(turned.Get(), VYR_BLEND_NONE);
  TurnPixels(surface, turn.turn, turn.rect, turned.Get());
  return turned.Take();
}

// Four floats, or bytes, a pixel. Both keep the colour space: sRGB has no room for what HDR10 shows.
static VYR_Surface *ConvertToTurn(VYR_Surface *surface) {
  if (!IsPacked(surface->format)) return VYR_ConvertSurface(surface, VYR_PIXELFORMAT_RGBA8888);
  // Channels of ten bits would lose precision in bytes and go through floats instead, unless there
  // is a key. Pixels of more than four bytes become floats with or without one.
  const bool deep = BytesOf(surface->format) > 4 || (IsTenBit(surface->format) && !VYR_SurfaceHasColorKey(surface));
  return VYR_ConvertSurfaceAndColorspace(surface, deep ? VYR_PIXELFORMAT_RGBA128_FLOAT : VYR_PIXELFORMAT_RGBA8888,
                                         nullptr, Inside(surface)->colorspace, Inside(surface)->props);
}

// What its pixels mean in nits.
static void KeepBrightness(const SurfaceRecord *surface, VYR_Surface *turned) {
  for (const char *name : {VYR_PROP_SURFACE_SDR_WHITE_POINT, VYR_PROP_SURFACE_HDR_HEADROOM}) {
    if (surface->props && VYR_HasProperty(surface->props, name))
      VYR_SetFloatProperty(VYR_GetSurfaceProperties(turned), name, VYR_GetFloatProperty(surface->props, name, 0));
  }
}

// Goes through a format that can be mixed and back again. A colour key lives on as transparency in
// between and is put back at the end, because mixed pixels no longer match it exactly.
static VYR_Surface *TurnConverted(VYR_Surface *surface, float angle) {
  SurfaceRecord *record = Inside(surface);
  bool keyed = VYR_SurfaceHasColorKey(surface);
  OwnedSurface picture(ConvertToTurn(surface));
  // Has to happen before turning, since smoothing takes in the neighbours of each pixel, hidden
  // ones included.
  if (picture && keyed) SpreadVisibleColors(picture.Get());
  OwnedSurface turned(picture ? TurnDirectly(picture.Get(), angle) : nullptr);
  if (!turned) return nullptr;
  KeepBrightness(record, turned.Get());
  OwnedSurface result(VYR_ConvertSurfaceAndColorspace(turned.Get(), surface->format, record->palette,
                                                      record->colorspace, record->props));
  // RestoreKey needs both pictures: the turned one still has the transparency, the result has the
  // surface's own format.
  if (!result || (keyed && !RestoreKey(surface, turned.Get(), result.Get()))) return nullptr;
  return result.Take();
}

// Smooth turning of colours must know the key's; whole pixels are only moved.
static bool CanTurnDirectly(VYR_Surface *surface, bool moves) {
  uint32_t format = surface->format;
  bool keyed = VYR_SurfaceHasColorKey(surface);
  // Without a key an indexed picture has no index to spare for its surroundings, so it takes one
  // of the other ways.
  if (format == VYR_PIXELFORMAT_INDEX8) return keyed;
  return HasAlpha(format) && TypeOf(format) == kPacked32 && LayoutOf(format) == 6 && (!keyed || moves);
}

// What the pixels alone don't say.
static void KeepSettings(VYR_Surface *surface, VYR_Surface *turned, float angle) {
  const SurfaceRecord *record = Inside(surface);
  VYR_BlendMode mode;
  // Other surfaces keep the mode they were turned with. VYR_CreateRotatedSurface may have replaced
  // no blending by alpha blending there, and putting the old mode back would make the surroundings
  // visible.
  if ((record->palette || VYR_SurfaceHasColorKey(surface)) && VYR_GetSurfaceBlendMode(surface, &mode))
    VYR_SetSurfaceBlendMode(turned, mode);
  KeepBrightness(record, turned);
  if (!record->props || !VYR_HasProperty(record->props, VYR_PROP_SURFACE_ROTATION)) return;
  // What has been turned is taken off the stored rotation: 90 turned by 30 leaves 60.
  const float former = float(VYR_GetNumberProperty(record->props, VYR_PROP_SURFACE_ROTATION, 0));
  VYR_SetFloatProperty(VYR_GetSurfaceProperties(turned), VYR_PROP_SURFACE_ROTATION, former - angle);
}

static VYR_Surface *TurnPicture(VYR_Surface *surface, float angle) {
  SurfaceRecord *record = Inside(surface);
  // Pixels smaller than a byte can't be addressed singly, so they get a byte each first. The call
  // below then sees 8 bits and doesn't come here again.
  if (record->palette && BitsOf(surface->format) < 8) {
    OwnedSurface bytes(VYR_ConvertSurfaceAndColorspace(surface, VYR_PIXELFORMAT_INDEX8, record->palette,
                                                       record->colorspace, record->props));
    return bytes ? TurnPicture(bytes.Get(), angle) : nullptr;
  }
  // Only packed pixels of whole bytes can be moved as they are; everything else is converted, even
  // for quarter turns.
  const bool moves = QuarterTurns(angle) >= 0 && IsPacked(surface->format) && BitsOf(surface->format) >= 8;
  if (CanTurnDirectly(surface, moves)) return TurnDirectly(surface, angle);
  return moves ? MovePixels(surface, angle) : TurnConverted(surface, angle);
}

VYR_Surface *VYR_RotateSurface(VYR_Surface *surface, float angle) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError(), nullptr;
  VYR_Surface *turned = TurnPicture(surface, angle);
  // Reads from the caller's surface, not from the copy TurnPicture may have made, which is gone by
  // now.
  if (turned) KeepSettings(surface, turned, angle);
  return turned;
}
