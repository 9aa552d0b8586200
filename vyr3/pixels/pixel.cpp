// Single pixels and whole clears, in any format. The owner's thread.
#include <vyr3/math.h>

#include <algorithm>
#include <optional>

#include "pixels/format_p.h"
#include "pixels/surface_p.h"

static uint8_t ToByte(float value) { return uint8_t(VYR_RoundFloatToLong(std::clamp(value, 0.f, 1.f) * 255)); }

// A pixel of a surface that is locked for the time of an access.
class PixelAccess {
 public:
  PixelAccess(VYR_Surface *surface, int x, int y) {
    if (!VYR_SurfaceValid(surface) || !surface->format || !PixelsOf(Inside(surface))) {
      VYR_InvalidSurfaceError();
    } else if (x < 0 || x >= surface->w) {
      InvalidParameter("x");
    } else if (y < 0 || y >= surface->h) {
      InvalidParameter("y");
    } else {
      // The lock comes before the row address: a run-length encoded surface may have null pixels
      // until a lock drops its runs. The checks above run first, so a refused access takes no
      // lock.
      lock_.emplace(surface);
      row_ = RowOf(surface, y);
      bytes_ = BytesOf(surface->format);
      // For formats with less than a byte a pixel bytes_ is 0 and this stays at the start of the
      // row; callers then take row() and find the bits from x.
      pixel_ = row_ + ptrdiff_t(x) * bytes_;
    }
  }
  explicit operator bool() const { return row_; }

  uint8_t *row() const { return row_; }
  uint8_t *pixel() const { return pixel_; }
  int bytes() const { return bytes_; }

 private:
  // Empty when the checks failed. Otherwise the surface stays locked while the access lives, so
  // pointers from row() and pixel() must not outlive it.
  std::optional<SurfaceLock> lock_;
  uint8_t *row_ = nullptr, *pixel_ = nullptr;
  int bytes_ = 0;
};

static VYR_Colorspace FloatColorspace(const SurfaceRecord *surface) {
  return surface->colorspace == VYR_COLORSPACE_SRGB_LINEAR ? VYR_COLORSPACE_SRGB_LINEAR : VYR_COLORSPACE_SRGB;
}

static bool ConvertOne(const SurfaceRecord *surface, const void *pixel, VYR_PixelFormat format,
                       VYR_Colorspace colorspace, void *result) {
  // The final 16 is the pitch of the result, room for four floats. With a single row it need not
  // match the bytes written, which are 4 for RGBA32.
  return VYR_ConvertPixelsAndColorspaceCore(1, 1, surface->format, surface->colorspace, surface->props, pixel,
                                            surface->pitch, format, colorspace, 0, result, 16);
}
static bool ConvertBack(const SurfaceRecord *surface, VYR_PixelFormat format, VYR_Colorspace colorspace,
                        const void *value, void *pixel) {
  return VYR_ConvertPixelsAndColorspaceCore(1, 1, format, colorspace, 0, value, 16, surface->format,
                                            surface->colorspace, surface->props, pixel, surface->pitch);
}

static bool ReadVideoPixel(VYR_Surface *surface, int x, int y, VYR_Color *color) {
  // The whole surface is converted to get one pixel, so the cost grows with its area. The nested
  // read sees ARGB8888 and cannot come back here.
  OwnedSurface picture(VYR_ConvertSurface(surface, VYR_PIXELFORMAT_ARGB8888));
  return picture && VYR_ReadSurfacePixel(picture.Get(), x, y, &color->r, &color->g, &color->b, &color->a);
}

static bool ReadPixel(VYR_Surface *surface, int x, int y, VYR_Color *color) {
  PixelAccess access(surface, x, y);
  if (!access) return false;
  SurfaceRecord *record = Inside(surface);
  uint32_t value;
  if (IsFourCC(surface->format)) return ReadVideoPixel(surface, x, y, color);
  if (access.bytes() > 4) return ConvertOne(record, access.pixel(), VYR_PIXELFORMAT_RGBA32, VYR_COLORSPACE_SRGB, color);
  if (access.bytes()) {
    value = LoadPixel(access.pixel(), access.bytes());
  } else {
    if (!record->palette) return VYR_SetError("src does not have a palette set");
    value = uint32_t(IndexBits(surface->format, x).Get(access.row()));
  }
  VYR_GetRGBA(value, record->fmt, record->palette, &color->r, &color->g, &color->b, &color->a);
  return true;
}

bool VYR_ReadSurfacePixel(VYR_Surface *surface, int x, int y, uint8_t *r, uint8_t *g, uint8_t *b, uint8_t *a) {
  VYR_Color color = {};
  bool read = ReadPixel(surface, x, y, &color);
  // A failed read stores zeros in the outputs, not whatever ReadPixel left behind.
  StoreChannels(read ? color : decltype(color){}, r, g, b, a);
  return read;
}

static bool ReadFloatPixel(VYR_Surface *surface, int x, int y, VYR_FColor *color) {
  // An invalid surface is sent this way too, so that ReadPixel reports the error and its format is
  // not looked at.
  if (!VYR_SurfaceValid(surface) || BytesOf(surface->format) <= 4) {
    VYR_Color narrow;
    if (!ReadPixel(surface, x, y, &narrow)) return false;
    *color = {float(narrow.r) / 255, float(narrow.g) / 255, float(narrow.b) / 255, float(narrow.a) / 255};
    return true;
  }
  PixelAccess access(surface, x, y);
  if (!access) return false;
  // Pixels already stored as RGBA floats are copied as they are, with no colorspace conversion and
  // no limit to 0..1.
  if (surface->format != VYR_PIXELFORMAT_RGBA128_FLOAT)
    return ConvertOne(Inside(surface), access.pixel(), VYR_PIXELFORMAT_RGBA128_FLOAT, FloatColorspace(Inside(surface)),
                      color);
  *color = LoadWord<VYR_FColor>(access.pixel());
  return true;
}

bool VYR_ReadSurfacePixelFloat(VYR_Surface *surface, int x, int y, float *r, float *g, float *b, float *a) {
  VYR_FColor color = {};
  bool read = ReadFloatPixel(surface, x, y, &color);
  StoreChannels(read ? color : decltype(color){}, r, g, b, a);
  return read;
}

bool VYR_WriteSurfacePixel(VYR_Surface *surface, int x, int y, uint8_t r, uint8_t g, uint8_t b, uint8_t a) {
  PixelAccess access(surface, x, y);
  if (!access) return false;
  if (IsFourCC(surface->format)) return NotSupported();
  SurfaceRecord *record = Inside(surface);
  if (access.bytes() > 4) {
    VYR_Color color = {r, g, b, a};
    return ConvertBack(record, VYR_PIXELFORMAT_RGBA32, VYR_COLORSPACE_SRGB, &color, access.pixel());
  }
  if (IsIndexed(surface->format) && !record->palette) return InvalidParameter("palette");
  uint32_t value = VYR_MapRGBA(record->fmt, record->palette, r, g, b, a);
  if (access.bytes())
    StorePixel(access.pixel(), access.bytes(), value);
  else
    IndexBits(surface->format, x).Set(access.row(), int(value));
  return true;
}

bool VYR_WriteSurfacePixelFloat(VYR_Surface *surface, int x, int y, float r, float g, float b, float a) {
  if (!VYR_SurfaceValid(surface) || BytesOf(surface->format) <= 4)
    return VYR_WriteSurfacePixel(surface, x, y, ToByte(r), ToByte(g), ToByte(b), ToByte(a));
  PixelAccess access(surface, x, y);
  if (!access) return false;
  VYR_FColor color = {r, g, b, a};
  if (surface->format != VYR_PIXELFORMAT_RGBA128_FLOAT)
    return ConvertBack(Inside(surface), VYR_PIXELFORMAT_RGBA128_FLOAT, FloatColorspace(Inside(surface)), &color,
                       access.pixel());
  StoreWord(access.pixel(), color);
  return true;
}

// ---- One colour everywhere

static bool ClearVideo(VYR_Surface *surface, const VYR_FColor &c) {
  OwnedSurface picture(VYR_CreateSurface(surface->w, surface->h, VYR_PIXELFORMAT_ARGB8888));
  SurfaceRecord *record = Inside(surface);
  // Clearing the ARGB8888 picture takes the packed branch of VYR_ClearSurface, so the recursion is
  // one level deep.
  return picture && VYR_ClearSurface(picture.Get(), c.r, c.g, c.b, c.a) &&
         VYR_ConvertPixelsAndColorspace(surface->w, surface->h, picture->format, Inside(picture.Get())->colorspace, 0,
                                        picture->pixels, picture->pitch, surface->format, record->colorspace,
                                        record->props, surface->pixels, surface->pitch);
}

static bool ClearWide(VYR_Surface *surface, VYR_FColor c) {
  SurfaceRecord one;
  // The single pixel is c itself, so c must live until the blit is done. It is labelled with the
  // surface's own colorspace, so the components are taken as values in that space.
  if (!VYR_InitializeSurface(&one, 1, 1, VYR_PIXELFORMAT_RGBA128_FLOAT, Inside(surface)->colorspace, 0, &c, sizeof c,
                             true))
    return false;
  // With blending on, a translucent colour would mix with the old pixels instead of replacing
  // them.
  bool cleared = VYR_SetSurfaceBlendMode(&one, VYR_BLEND_NONE) &&
                 VYR_BlitSurfaceScaled(&one, nullptr, surface, nullptr, VYR_SCALEMODE_NEAREST);
  VYR_DestroySurface(&one);
  return cleared;
}

bool VYR_ClearSurface(VYR_Surface *surface, float r, float g, float b, float a) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError();
  if (!surface->w || !surface->h) return true;
  VYR_Rect clip = Inside(surface)->clip_rect;
  // The clip rectangle would confine the clear to its inside, so it is lifted here and put back
  // below, after a failure as well.
  VYR_SetSurfaceClipRect(surface, nullptr);
  bool cleared;
  if (IsFourCC(surface->format)) {
    cleared = ClearVideo(surface, {r, g, b, a});
  } else if (BytesOf(surface->format) > 4) {
    cleared = ClearWide(surface, {r, g, b, a});
  } else {
    uint32_t color = VYR_MapSurfaceRGBA(surface, ToByte(r), ToByte(g), ToByte(b), ToByte(a));
    SurfaceLock lock(surface);
    cleared = VYR_FillSurfaceRect(surface, nullptr, color);
  }
  Inside(surface)->clip_rect = clip;
  return cleared;
}
