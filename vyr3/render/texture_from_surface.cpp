// Textures that show the picture of a surface. One thread a renderer.
#include <algorithm>

#include "base/owner.h"
#include "base/surface.h"
#include "pixels/format_p.h"
#include "pixels/surface_p.h"
#include "render_p.h"

// Makes a static texture that shows a surface. VYR_CreateTextureFromSurface has CreateFitting
// settle format and colorspace, then CopyPicture moves the pixels, and at last the surface's
// colour, alpha and blend settings are carried over. CopyPicture takes the cheapest way that the
// two formats allow: a plain copy, a conversion in strips, or a converted second surface. A colour
// key can't be kept as such, so it steers the choice of format, the way of copying and the blend
// mode.
static VYR_PixelFormat ChooseFormat(const VYR_Renderer *renderer, VYR_Surface *surface) {
  VYR_PixelFormat format = surface->format, wanted = format;
  bool keyed = VYR_SurfaceHasColorKey(surface), alpha = HasAlpha(format);
  if (keyed && !alpha) {  // the key becomes transparent
    // A keyed surface of another opaque format asks for UNKNOWN and not for its own format, in
    // which the key would be lost.
    wanted = format == VYR_PIXELFORMAT_XRGB8888   ? VYR_PIXELFORMAT_ARGB8888
             : format == VYR_PIXELFORMAT_XBGR8888 ? VYR_PIXELFORMAT_ABGR8888
                                                  : VYR_PIXELFORMAT_UNKNOWN;
  }
  if (HasTextureFormat(renderer, wanted)) return wanted;
  const VYR_Palette *palette = VYR_GetSurfacePalette(surface);
  bool opaque = true, alpha_used;
  // Without a palette opaque stays true, and the format and key alone decide about alpha.
  if (palette) VYR_DetectPaletteAlpha(palette, &opaque, &alpha_used);
  alpha = alpha || keyed || !opaque;
  return ClosestTextureFormat(renderer, format, BytesOf(renderer->texture_formats[0]), alpha,
                              IsIndexed(format) && !alpha);
}

static RenderTexture *CreateFitting(VYR_Renderer *renderer, VYR_Surface *surface) {
  VYR_PixelFormat format = ChooseFormat(renderer, surface);
  VYR_Colorspace own = VYR_GetSurfaceColorspace(surface), colorspace = own;
  // The surface's colorspace has to go where it wouldn't describe the texture's pixels, as when
  // video becomes RGB.
  if (own == VYR_COLORSPACE_SRGB_LINEAR || ColorspaceTransfer(own) == 16 ||
      (IsFourCC(surface->format) && !IsFourCC(format))) {
    colorspace = VYR_GetDefaultColorspaceForFormat(format);
  }
  TextureRequest request(format, VYR_TEXTUREACCESS_STATIC, surface->w, surface->h, colorspace);
  // The white point is read in the surface's own colorspace, so it is left out once the texture
  // has another one.
  if (colorspace == own) request.SDR_white_point = VYR_GetSurfaceSDRWhitePoint(surface, own);
  request.HDR_headroom = VYR_GetSurfaceHDRHeadroom(surface, own);
  return MakeTexture(renderer, request, 0);
}

// The texture gets a palette of its own, so that later changes to the surface's palette don't
// reach it. VYR_SetTexturePalette adds a holder, and the copy outlives the owner here.
static bool CopyPalette(RenderTexture *texture, const VYR_Palette *palette) {
  Owner<VYR_Palette, VYR_DestroyPalette> copy(VYR_CreatePalette(palette->ncolors));
  return copy && VYR_SetPaletteColors(copy.Get(), palette->colors, 0, palette->ncolors) &&
         VYR_SetTexturePalette(texture, copy.Get());
}

// The surface must already have the texture's format: the bytes go over as they are.
static bool CopyPixels(RenderTexture *texture, VYR_Surface *surface) {
  const VYR_Palette *palette = IsIndexed(texture->format) ? VYR_GetSurfacePalette(surface) : nullptr;
  return VYR_UpdateTexture(texture, nullptr, PixelsOf(Inside(surface)), surface->pitch) &&
         (!palette || CopyPalette(texture, palette));
}

// Pixels that only need another format, a strip at a time: a second picture would cost more than the conversion.
static bool ConvertPixels(RenderTexture *texture, VYR_Surface *surface) {
  constexpr int kRows = 32;
  SurfaceRecord *source = Inside(surface);
  int pitch = surface->w * BytesOf(texture->format);
  OwnedMemory<uint8_t> strip(static_cast<uint8_t *>(VYR_AllocateZeroedMemory(size_t(pitch), kRows)));
  if (!strip) return false;
  for (int y = 0; y < surface->h; y += kRows) {
    // The last strip may be shorter: 70 rows go as 32, 32 and 6.
    VYR_Rect rows = {0, y, surface->w, std::min(kRows, surface->h - y)};
    if (!VYR_ConvertPixelsAndColorspace(rows.w, rows.h, source->format, source->colorspace, source->props,
                                        PixelsOf(source) + ptrdiff_t(y) * source->pitch, source->pitch, texture->format,
                                        texture->colorspace, source->props, strip.Get(), pitch) ||
        !VYR_UpdateTexture(texture, &rows, strip.Get(), pitch)) {
      return false;
    }
  }
  return true;
}

static bool CopyPicture(RenderTexture *texture, VYR_Surface *surface) {
  bool keyed = VYR_SurfaceHasColorKey(surface);
  // Equal formats aren't enough for a keyed surface with alpha: its keyed pixels still have to
  // become transparent.
  if (texture->format == surface->format && texture->colorspace == VYR_GetSurfaceColorspace(surface) &&
      !(keyed && HasAlpha(surface->format))) {
    return CopyPixels(texture, surface);
  }
  auto plain = [](VYR_PixelFormat format) { return IsPacked(format) && !IsIndexed(format); };
  // A keyed picture can't go in strips, because SpreadVisibleColors works on the whole converted
  // surface.
  if (plain(texture->format) && plain(surface->format) && !keyed) return ConvertPixels(texture, surface);
  const VYR_Palette *palette = IsIndexed(texture->format) ? VYR_GetSurfacePalette(surface) : nullptr;
  OwnedSurface converted(
      VYR_ConvertSurfaceAndColorspace(surface, texture->format, palette, texture->colorspace, Inside(surface)->props));
  if (converted && keyed) SpreadVisibleColors(converted.Get());
  return converted && CopyPixels(texture, converted.Get());
}

VYR_Texture *VYR_CreateTextureFromSurface(VYR_Renderer *renderer, VYR_Surface *surface) {
  if (!CheckRenderer(renderer)) return nullptr;
  if (!VYR_SurfaceValid(surface)) return InvalidParameter("VYR_CreateTextureFromSurface(): surface"), nullptr;
  RenderTexture *texture = CreateFitting(renderer, surface);
  if (!texture) return nullptr;
  // On failure the caller gets null, so the half-filled texture has to be destroyed here.
  if (!CopyPicture(texture, surface)) {
    VYR_DestroyTexture(texture);
    return nullptr;
  }
  uint8_t r, g, b, a;
  VYR_BlendMode blend;
  VYR_GetSurfaceColorMod(surface, &r, &g, &b);
  VYR_GetSurfaceAlphaMod(surface, &a);
  VYR_GetSurfaceBlendMode(surface, &blend);
  VYR_SetTextureColorMod(texture, r, g, b);
  VYR_SetTextureAlphaMod(texture, a);
  // The key now lives in the alpha channel and would show without blending, so this overrides the
  // surface's own mode.
  VYR_SetTextureBlendMode(texture, VYR_SurfaceHasColorKey(surface) ? VYR_BLEND_ALPHA : blend);
  return texture;
}
