// Conversion between pixel formats, palettes and colour spaces: of blocks of pixels, and of whole surfaces. The
// owner's thread.
#include <vyr3/memory.h>

#include <algorithm>

#include "pixels/stretch_p.h"
#include "pixels/yuv/yuv.h"

using OwnedPalette = Owner<VYR_Palette, VYR_DestroyPalette>;

// ---- Blocks of pixels

bool VYR_ConvertPixelsAndColorspaceCore(int width, int height, VYR_PixelFormat source_format,
                                        VYR_Colorspace source_colorspace, VYR_PropertiesID source_properties,
                                        const void *source, int source_pitch, VYR_PixelFormat destination_format,
                                        VYR_Colorspace destination_colorspace, VYR_PropertiesID destination_properties,
                                        void *destination, int destination_pitch) {
  // Defaults are filled in before the comparison below, so an unset colour space and the same one
  // named outright both lead to the plain copy.
  if (!source_colorspace) source_colorspace = VYR_GetDefaultColorspaceForFormat(source_format);
  if (!destination_colorspace) destination_colorspace = VYR_GetDefaultColorspaceForFormat(destination_format);
  // An empty block is a success, whatever the formats are.
  if (width <= 0 || height <= 0) return true;
  // Stays null if neither side is video. MJPG is asked for first, because it counts as FourCC too
  // and would otherwise go to the YUV converters.
  YUVConversion *video = nullptr;
  if (source_format == VYR_PIXELFORMAT_MJPG)
    video = VYR_ConvertMJPGFrame;
  else if (IsFourCC(source_format) && IsFourCC(destination_format))
    video = VYR_ConvertPixels_YUV_to_YUV;
  else if (IsFourCC(source_format))
    video = VYR_ConvertPixels_YUV_to_RGB;
  else if (IsFourCC(destination_format))
    video = VYR_ConvertPixels_RGB_to_YUV;
  if (video)
    return video(width, height, source_format, source_colorspace, source_properties, source, source_pitch,
                 destination_format, destination_colorspace, destination_properties, destination, destination_pitch);
  // Properties play no part in this test: with equal format and colour space the bytes are copied
  // even if the two white points differ.
  if (source_format == destination_format && source_colorspace == destination_colorspace) {
    CopyPixelRows(source, source_pitch, destination, destination_pitch, RowBytes(source_format, size_t(width)), height);
    return true;
  }

  // Two records on the stack wrap the caller's memory, so that the ordinary blit can do the work.
  // The source is only read, hence the cast.
  SurfaceRecord from, to;
  if (!VYR_InitializeSurface(&from, width, height, source_format, source_colorspace, source_properties,
                             const_cast<void *>(source), source_pitch, true))
    return false;
  // The result must replace what the destination holds. With blending, pixels with alpha would be
  // mixed with the old contents.
  VYR_SetSurfaceBlendMode(&from, VYR_BLEND_NONE);
  bool converted = false;
  // If this fails, only the first record has to be destroyed; the second one is destroyed inside
  // the branch.
  if (VYR_InitializeSurface(&to, width, height, destination_format, destination_colorspace, destination_properties,
                            destination, destination_pitch, true)) {
    VYR_Rect whole = {0, 0, width, height};
    converted = VYR_BlitSurfaceUnchecked(&from, &whole, &to, &whole);
    VYR_DestroySurface(&to);
  }
  VYR_DestroySurface(&from);
  return converted;
}

bool VYR_ConvertPixelsAndColorspace(int width, int height, VYR_PixelFormat source_format,
                                    VYR_Colorspace source_colorspace, VYR_PropertiesID source_properties,
                                    const void *source, int source_pitch, VYR_PixelFormat destination_format,
                                    VYR_Colorspace destination_colorspace, VYR_PropertiesID destination_properties,
                                    void *destination, int destination_pitch) {
  // These checks come before the core's shortcut for empty blocks, so even a block of 0 by 0 needs
  // pointers and pitches.
  if (!source) return InvalidParameter("src");
  if (!source_pitch) return InvalidParameter("src_pitch");
  if (!destination) return InvalidParameter("dst");
  if (!destination_pitch) return InvalidParameter("dst_pitch");
  return VYR_ConvertPixelsAndColorspaceCore(width, height, source_format, source_colorspace, source_properties, source,
                                            source_pitch, destination_format, destination_colorspace,
                                            destination_properties, destination, destination_pitch);
}

bool VYR_ConvertPixels(int width, int height, VYR_PixelFormat source_format, const void *source, int source_pitch,
                       VYR_PixelFormat destination_format, void *destination, int destination_pitch) {
  // Unknown colour spaces become the defaults of the two formats in the core.
  return VYR_ConvertPixelsAndColorspace(width, height, source_format, VYR_COLORSPACE_UNKNOWN, 0, source, source_pitch,
                                        destination_format, VYR_COLORSPACE_UNKNOWN, 0, destination, destination_pitch);
}

// ---- Whole surfaces

// A surface's palette for the time of a conversion, with the alpha values that the new surface shall see.
struct ConversionPalette {
  // Points at the colours below. The struct must therefore stay where it is, uncopied, until the
  // blit is done.
  PaletteRecord palette;
  VYR_Color colors[256];
};
static void AdjustAlphas(const SurfaceRecord *source, bool to_alpha, bool to_palette, ConversionPalette *adjusted) {
  const VYR_Palette *palette = source->palette;
  int count = std::min(palette->ncolors, 256);
  adjusted->palette = {{count, adjusted->colors, palette->version, 1}, 0};
  // Copies all 256 entries whatever the count is, so the source's array has to be that long.
  std::copy_n(palette->colors, 256, adjusted->colors);
  bool opaque, alpha_used;
  VYR_DetectPaletteAlpha(palette, &opaque, &alpha_used);
  // A palette whose alpha values carry no meaning becomes fully opaque, so that a target with
  // alpha doesn't take them over as they are.
  if (to_alpha && opaque && !alpha_used)
    for (int i = 0; i < count; i++) adjusted->colors[i].a = 255;
  uint32_t key = source->map.info.colorkey;
  // A target without a palette sees the key as transparency: with key 5, colour 5 gets alpha 0.
  // This has to follow the loop above, which would set it to 255 again. A key beyond the last
  // colour is ignored.
  if (source->map.info.flags & VYR_BLITFLAG_COLORKEY && !to_palette && key < uint32_t(count))
    adjusted->colors[key].a = 0;
}

static bool CopyPicture(const SurfaceRecord *source, const VYR_Rect &area, SurfaceRecord *to) {
  // Works on a view, so that the palette can be exchanged below without touching the source.
  SurfaceView view(source);
  // With nothing to convert, a stretch from each length to the same length is a plain copy of the
  // area.
  if (SamePixels(&view, to)) {
    StretchAxis x = VYR_StretchSetupAxis(area.w, area.w, false), y = VYR_StretchSetupAxis(area.h, area.h, false);
    StretchPixels(&view, area.x, area.y, x, y, to, 0, 0, false);
    return true;
  }
  // Declared out here because the view may point at it until the blit returns.
  ConversionPalette adjusted;
  if (source->palette) {
    AdjustAlphas(source, HasAlpha(to->format), to->palette != nullptr, &adjusted);
    view.palette = &adjusted.palette;
  }
  VYR_Rect whole = {0, 0, area.w, area.h};
  return VYR_BlitSurfaceUnchecked(&view, &area, to, &whole);
}

static bool CopyCompressed(const SurfaceRecord *source, SurfaceRecord *to) {
  void *copy = VYR_AllocateMemory(size_t(source->pitch));
  if (!copy) return false;
  // Compressed data has no rows: the pitch is the number of bytes in the whole picture, so one
  // copy of that length is all.
  memcpy(copy, source->pixels, size_t(source->pitch));
  to->pixels = copy;
  to->pitch = source->pitch;
  // The pixels are now memory allocated here and no longer a caller's.
  to->flags &= ~VYR_SURFACE_CALLER_PIXELS;
  return true;
}

static bool CopyVideo(const SurfaceRecord *source, const VYR_Rect &area, SurfaceRecord *to,
                      VYR_PropertiesID properties) {
  if (source->format == VYR_PIXELFORMAT_MJPG && to->format == VYR_PIXELFORMAT_MJPG) return CopyCompressed(source, to);
  // The direct way needs the whole frame and no palette on either side. The detour below ends here
  // as well, which keeps its recursion finite.
  if (area.w == source->w && area.h == source->h && !source->palette && !to->palette)
    return VYR_ConvertPixelsAndColorspace(source->w, source->h, source->format, source->colorspace, source->props,
                                          PixelsOf(source), source->pitch, to->format, to->colorspace, properties,
                                          to->pixels, to->pitch);
  // Frames are converted whole, and from colours.
  OwnedSurface picture(VYR_ConvertSurface(const_cast<SurfaceRecord *>(source), VYR_PIXELFORMAT_XRGB8888));
  if (!picture) return false;
  // Towards an ordinary format the area can be cut out of the RGB picture directly.
  if (!IsFourCC(to->format)) return CopyPicture(Inside(picture.Get()), area, to);
  // From video to video an area takes three steps. For 64 by 64 pixels out of a frame of 640 by
  // 480, the whole frame becomes XRGB8888, the part is cut out, and the call below converts that
  // part as a whole frame.
  OwnedSurface part(VYR_ConvertSurfaceToFormat(picture.Get(), &area, VYR_PIXELFORMAT_XRGB8888));
  return part && CopyVideo(Inside(part.Get()), {0, 0, area.w, area.h}, to, properties);
}

// Colour keys.

static uint32_t ColorBits(const SurfaceRecord *surface) {
  const VYR_PixelFormatDetails *fmt = surface->fmt;
  uint32_t bits = fmt->Rmask | fmt->Gmask | fmt->Bmask;
  // A format without colour masks is compared in all its bits.
  return bits ? bits : 0xFFFFFFFF;
}

// Makes the pixels transparent that have the source's key.
static void ClearKeyedAlpha(const SurfaceRecord *source, const VYR_Rect &area, SurfaceRecord *to) {
  int from_bytes = BytesOf(source->format), to_bytes = BytesOf(to->format);
  // Alpha is left out of the comparison: in ARGB8888 the key 0xFF00FF matches 0x80FF00FF as well
  // as 0x00FF00FF.
  uint32_t mask = ColorBits(source), key = source->map.info.colorkey & mask, colors = ~to->fmt->Amask;
  // Wide formats keep their alpha in the first or in the last channel.
  int channel = to_bytes / 4, order = OrderOf(to->format);
  // A pixel of 8 bytes has channels of 2, so its alpha starts at byte 0 or 6; with 16 bytes it is
  // 0 or 12.
  int alpha = order == 3 || order == 6 ? 0 : 3 * channel;
  for (int y = 0; y < area.h; y++) {
    // The area's offset applies to the source alone, as the new surface starts at its corner. The
    // wide type keeps the product of row and pitch from overflowing an int.
    const uint8_t *from = PixelsOf(source) + ptrdiff_t(area.y + y) * source->pitch + ptrdiff_t(area.x) * from_bytes;
    uint8_t *pixel = RowOf(to, y);
    for (int x = 0; x < area.w; x++, from += from_bytes, pixel += to_bytes) {
      if ((LoadPixel(from, from_bytes) & mask) != key) continue;
      // Zero bytes mean 0 for integer and floating channels alike.
      if (to_bytes > 4)
        memset(pixel + alpha, 0, size_t(channel));
      else
        StorePixel(pixel, to_bytes, LoadPixel(pixel, to_bytes) & colors);
    }
  }
}

// The key as the new surface stores that colour.
static bool ConvertKey(const SurfaceRecord *source, const SurfaceRecord *to, uint32_t *key) {
  // Sends a picture of one pixel through the ordinary blit, so that the key is rounded just as the
  // picture's pixels were. For example, 0xFF00FF in XRGB8888 becomes 0xF81F in RGB565.
  uint32_t from_pixel[2] = {}, to_pixel[2] = {};
  SurfaceView from(source), place(to);
  // Narrower indices share a byte. Read as INDEX8, the key fills a byte of its own and still uses
  // the source's palette.
  if (IsIndexed(source->format)) {
    from.format = VYR_PIXELFORMAT_INDEX8;
    if (!(from.fmt = VYR_GetPixelFormatDetails(from.format))) return false;
  }
  StorePixel(from_pixel, from.fmt->bytes_per_pixel, source->map.info.colorkey);
  from.pixels = from_pixel, place.pixels = to_pixel;
  from.w = from.h = place.w = place.h = 1;
  // The size in bytes of each of the two arrays above.
  from.pitch = place.pitch = 8;
  VYR_Rect one = {0, 0, 1, 1};
  if (!VYR_BlitSurfaceUnchecked(&from, &one, &place, &one)) return false;
  *key = LoadPixel(to_pixel, to->fmt->bytes_per_pixel);
  return true;
}

static bool CarryKey(const SurfaceRecord *source, const VYR_Rect &area, SurfaceRecord *to) {
  bool wide = BytesOf(to->format) > 4 || BytesOf(source->format) > 4;
  if (source->palette && to->palette) {
    // An index means the same colour only if the palettes match. Otherwise the key is dropped, and
    // that isn't an error.
    if (VYR_PaletteMatches(source->palette, to->palette)) VYR_SetSurfaceColorKey(to, true, source->map.info.colorkey);
    return true;
  }
  if (HasAlpha(to->format)) {  // with a palette the colour's alpha has done it
    // Needs the finished copy, because it changes pixels of the new surface. There are none if the
    // source had none.
    if (!source->palette && BytesOf(source->format) <= 4 && to->pixels) ClearKeyedAlpha(source, area, to);
    return VYR_SetSurfaceBlendMode(to, VYR_BLEND_ALPHA);
  }
  uint32_t key;  // wide formats have none
  // The test for wide formats comes first, so ConvertKey only handles pixels that fit its buffers.
  return wide || (ConvertKey(source, to, &key) && VYR_SetSurfaceColorKey(to, true, key));
}

static bool CarrySettings(SurfaceRecord *source, const VYR_Rect &area, SurfaceRecord *to) {
  const VYR_BlitInfo &from = source->map.info;
  VYR_BlitInfo &info = to->map.info;
  info.r = from.r, info.g = from.g, info.b = from.b, info.a = from.a;
  // The key and the wish for runs are left out here; they go through their own setters below,
  // after the pixels are in place.
  info.flags = from.flags & (kModulateFlags | kBlendFlags);
  // Plain blending is decided anew below by the target: ARGB8888 to XRGB8888 loses it unless alpha
  // modulation is on, and XRGB8888 to ARGB8888 gains it. Only between two indexed formats does it
  // carry over directly.
  if (!IsIndexed(source->format) || !IsIndexed(to->format)) info.flags &= ~VYR_BLITFLAG_BLEND;
  if (from.flags & VYR_BLITFLAG_COLORKEY && IsPacked(source->format) && IsPacked(to->format) &&
      !CarryKey(source, area, to))
    return false;
  if (HasAlpha(to->format) || from.flags & VYR_BLITFLAG_MODULATE_ALPHA) VYR_SetSurfaceBlendMode(to, VYR_BLEND_ALPHA);
  if (from.flags & VYR_BLITFLAG_RLE_WANTED) VYR_SetSurfaceRLE(to, true);
  VYR_SetSurfaceClipRect(to, &source->clip_rect);
  // The alternates are handed on as they are, without conversion to the new format.
  for (int i = 0; i < source->num_images; i++)
    if (!VYR_AddSurfaceAlternateImage(to, source->images[i])) return false;
  return true;
}

// Those of the source, with the brightness that was asked for: the pixels are converted to that. One colour space
// counts it in nits, another one in shares.
static bool CarryProperties(const SurfaceRecord *source, VYR_PropertiesID wanted, SurfaceRecord *to) {
  // Avoids asking for a property group when there is nothing to put into it.
  if (!source->props && !wanted) return true;
  VYR_PropertiesID properties = VYR_GetSurfaceProperties(to);
  if (!properties) return false;
  if (source->props &&
      (!VYR_CopyProperties(source->props, properties) || !VYR_ClearProperty(properties, "vyr2-compat.surface2")))
    return false;
  // Needs the new surface's colour space to be set already. A white point of 203 nits would be far
  // off as a share of white, so it doesn't survive a change of transfer.
  if (ColorspaceTransfer(source->colorspace) != ColorspaceTransfer(to->colorspace))
    VYR_ClearProperty(properties, VYR_PROP_SURFACE_SDR_WHITE_POINT);
  // Wanting the source's own properties adds nothing. Going on would bring back the white point
  // that was just cleared.
  if (wanted == source->props) return true;
  for (const char *name : {VYR_PROP_SURFACE_SDR_WHITE_POINT, VYR_PROP_SURFACE_HDR_HEADROOM}) {
    if (wanted && VYR_HasProperty(wanted, name) &&
        !VYR_SetFloatProperty(properties, name, VYR_GetFloatProperty(wanted, name, 0)))
      return false;
  }
  return true;
}

// The palette of the new surface: the one that was asked for, or an even spread of colours.
static bool ChoosePalette(const SurfaceRecord *source, VYR_PixelFormat format, const VYR_Palette *wanted,
                          OwnedPalette *palette) {
  if (wanted) {
    // A palette with nothing but white counts as not filled in, and so does one without colours.
    // The source's own palette is exempt, since its pixels already use it.
    bool empty = wanted != source->palette;
    for (int i = 0; i < wanted->ncolors; i++)
      if ((wanted->colors[i].r & wanted->colors[i].g & wanted->colors[i].b) != 255) empty = false;
    if (empty) return VYR_SetError("Empty destination palette");
    auto *shared = const_cast<VYR_Palette *>(wanted);
    // The owner releases one hold when it goes, so the shared palette needs one more first.
    AddHolder(shared);
    palette->Reset(shared);
  } else if (IsIndexed(format)) {
    // 16 colours for four bits, 256 for eight.
    palette->Reset(VYR_CreatePalette(1 << BitsOf(format)));
    if (!*palette) return false;
    VYR_Fill332Palette(palette->Get());
  }
  return true;
}

// A colour space that fits the format: video has other ones than pictures.
static VYR_Colorspace CarryColorspace(const SurfaceRecord *source, VYR_PixelFormat format) {
  // An sRGB picture turned into NV12 gets BT.601 limited; turned into RGB565 it stays sRGB.
  VYR_Colorspace usual = VYR_GetDefaultColorspaceForFormat(format);
  return ColorspaceType(usual) == ColorspaceType(source->colorspace) ? source->colorspace : usual;
}

static VYR_Surface *VYR_ConvertSurfaceCore(VYR_Surface *surface, const VYR_Rect *rect, VYR_PixelFormat format,
                                           const VYR_Palette *wanted, VYR_Colorspace colorspace,
                                           VYR_PropertiesID properties) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError(), nullptr;
  if (!format) return InvalidParameter("format"), nullptr;
  if (!VYR_GetPixelFormatDetails(format)) return nullptr;
  SurfaceRecord *source = Inside(surface);
  VYR_Rect area = rect ? *rect : VYR_Rect{0, 0, surface->w, surface->h};
  // This and the new surface sit in owners, so each early return below releases them.
  OwnedPalette palette;
  if (!ChoosePalette(source, format, wanted, &palette)) return nullptr;

  // A source without pixels gives a surface without pixels, but with all the settings.
  bool filled = PixelsOf(source);
  // Not every blit writes all bits of these.
  bool cleared = IsFourCC(format) || BitsOf(format) < 8 || (BytesOf(format) == 4 && !HasAlpha(format));
  OwnedSurface made(filled ? CreateSurface(area.w, area.h, format, cleared)
                           : VYR_CreateSurfaceFrom(area.w, area.h, format, nullptr, 0));
  if (!made) return nullptr;
  SurfaceRecord *to = Inside(made.Get());
  // Comes before the copy, which has to match colours against this palette.
  if (IsIndexed(format) && !VYR_SetSurfacePalette(to, palette.Get())) return nullptr;
  // CarryProperties compares the two transfers and the copy converts to this colour space, so it
  // is settled before both.
  to->colorspace = colorspace ? colorspace : CarryColorspace(source, format);
  if (!CarryProperties(source, properties, to)) return nullptr;
  if (filled && area.w > 0 && area.h > 0) {
    bool video = IsFourCC(source->format) || IsFourCC(format);
    if (!(video ? CopyVideo(source, area, to, properties) : CopyPicture(source, area, to))) return nullptr;
  }
  // The settings come last, because carrying a key may read the source's pixels and change the new
  // ones.
  return CarrySettings(source, area, to) ? made.Take() : nullptr;
}

VYR_Surface *VYR_ConvertSurfaceAndColorspace(VYR_Surface *surface, VYR_PixelFormat format, const VYR_Palette *palette,
                                             VYR_Colorspace colorspace, VYR_PropertiesID properties) {
  return VYR_ConvertSurfaceCore(surface, nullptr, format, palette, colorspace, properties);
}

VYR_Surface *VYR_ConvertSurfaceToFormat(VYR_Surface *surface, const VYR_Rect *rect, VYR_PixelFormat format) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError(), nullptr;
  const SurfaceRecord *source = Inside(surface);
  const VYR_Palette *own = IsIndexed(format) ? source->palette : nullptr;
  // Only a palette that fits the new index width is kept. 256 colours don't fit INDEX4, so that
  // conversion gets an even spread of 16.
  if (own && own->ncolors > 1 << BitsOf(format)) own = nullptr;
  const bool video = IsFourCC(surface->format) && IsFourCC(format);  // the samples keep their meaning
  return VYR_ConvertSurfaceCore(surface, rect, format, own,
                                video ? VYR_COLORSPACE_UNKNOWN : VYR_GetDefaultColorspaceForFormat(format),
                                source->props);
}

VYR_Surface *VYR_ConvertSurface(VYR_Surface *surface, VYR_PixelFormat format) {
  return VYR_ConvertSurfaceToFormat(surface, nullptr, format);
}

VYR_Surface *VYR_DuplicateSurface(VYR_Surface *surface) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError(), nullptr;
  SurfaceRecord *source = Inside(surface);
  // Passing the source's own palette makes the duplicate share it: ChoosePalette adds a hold and
  // copies no colours.
  return VYR_ConvertSurfaceCore(surface, nullptr, surface->format, source->palette, source->colorspace, source->props);
}
