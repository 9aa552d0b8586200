// Colours multiplied by their alpha. Any thread, one a surface.
#include "pixels/format_p.h"
#include "pixels/surface_p.h"

// c * a / 255, rounded down, for two channels at once.
static uint32_t ScaleTwo(uint32_t channels, uint32_t alpha) {
  // Each product is at most 255 * 255 = 65025 and has 16 bits to itself, so the low channel never
  // carries into the high one. The 1 added to each half makes the division exact: 65026 plus 65026
  // >> 8 = 254 is 65280, and >> 8 gives 255; without it 254 would come out.
  uint32_t product = (channels & 0x00FF00FF) * alpha + 0x00010001;
  return (product + (product >> 8 & 0x00FF00FF)) >> 8 & 0x00FF00FF;
}

template <int AlphaShift>
static void MultiplyRow(const uint8_t *from, uint8_t *to, int width) {
  for (int x = 0; x < width; x++, from += 4, to += 4) {
    uint32_t pixel = LoadWord<uint32_t>(from), alpha = pixel >> AlphaShift & 255;
    // The first call scales bits 0-7 and 16-23, the second the other two channels. Alpha gets
    // scaled along with them, so the mask puts the original back: with AlphaShift 24, 0x80C86432
    // becomes 0x80643219.
    uint32_t colors = ScaleTwo(pixel, alpha) | ScaleTwo(pixel >> 8, alpha) << 8, mask = 0xFFu << AlphaShift;
    StoreWord(to, (colors & ~mask) | (pixel & mask));
  }
}

// Alpha is the first of the four.
static void MultiplyFloatRow(const uint8_t *from, uint8_t *to, int width) {
  // One layout serves ARGB and ABGR, as the order of the three colours does not matter to the
  // product.
  struct Pixel {
    float alpha, colors[3];
  };
  for (int x = 0; x < width; x++, from += sizeof(Pixel), to += sizeof(Pixel)) {
    auto pixel = LoadWord<Pixel>(from);
    for (float &color : pixel.colors) color *= pixel.alpha;
    StoreWord(to, pixel);
  }
}

using MultiplyFunction = void (*)(const uint8_t *from, uint8_t *to, int width);

static MultiplyFunction MultiplyRowFor(VYR_PixelFormat format) {
  switch (format) {
    // Alpha sits in the lowest byte of the word here, in the highest for the next two.
    case VYR_PIXELFORMAT_RGBA8888:
    case VYR_PIXELFORMAT_BGRA8888:
      return MultiplyRow<0>;
    case VYR_PIXELFORMAT_ARGB8888:
    case VYR_PIXELFORMAT_ABGR8888:
      return MultiplyRow<24>;
    case VYR_PIXELFORMAT_ARGB128_FLOAT:
    case VYR_PIXELFORMAT_ABGR128_FLOAT:
      return MultiplyFloatRow;
    default:
      // Null tells WorkFormat to choose another format and makes Multiply fail.
      return nullptr;
  }
}

static bool Multiply(int width, int height, VYR_PixelFormat format, const void *source, int source_pitch,
                     void *destination, int destination_pitch) {
  MultiplyFunction multiply = MultiplyRowFor(format);
  if (!multiply) return VYR_SetError("Unexpected internal pixel format");
  auto *from = static_cast<const uint8_t *>(source);
  auto *to = static_cast<uint8_t *>(destination);
  // Source and destination may be the same memory, because the row loops load a whole pixel before
  // they store it. The pitches are in bytes.
  for (int y = 0; y < height; y++, from += source_pitch, to += destination_pitch) multiply(from, to, width);
  return true;
}

// The format to multiply in: the source's own, if there is a loop for it.
static VYR_PixelFormat WorkFormat(VYR_PixelFormat source, VYR_PixelFormat destination, bool linear) {
  auto wide = [](uint32_t format) { return IsTenBit(format) || (IsPacked(format) && BytesOf(format) > 4); };
  // Linear light, ten-bit formats and packed ones above 4 bytes go through floats, since 8 bits a
  // channel would lose precision.
  bool floats = linear || wide(source) || wide(destination);
  // ARGB8888 to ARGB8888 stays as it is, for example, but with linear set it moves to
  // ARGB128_FLOAT.
  if (MultiplyRowFor(source) && IsFloat(source) == floats) return source;
  return floats ? VYR_PIXELFORMAT_ARGB128_FLOAT : VYR_PIXELFORMAT_ARGB8888;
}

static bool VYR_PremultiplyAlphaCore(int width, int height, VYR_PixelFormat source_format,
                                     VYR_Colorspace source_colorspace, VYR_PropertiesID source_properties,
                                     const void *source, int source_pitch, VYR_PixelFormat destination_format,
                                     VYR_Colorspace destination_colorspace, VYR_PropertiesID destination_properties,
                                     void *destination, int destination_pitch, bool linear) {
  if (!destination_pitch) return InvalidParameter("dst_pitch");
  if (width <= 0 || height <= 0) return true;
  VYR_PixelFormat format = WorkFormat(source_format, destination_format, linear);
  VYR_Colorspace colorspace = linear ? VYR_COLORSPACE_SRGB_LINEAR : VYR_COLORSPACE_SRGB;
  bool direct = source_format == format && source_colorspace == colorspace;
  // With both ends in the working format and colorspace, one pass does it without a work surface.
  if (direct && destination_format == format && destination_colorspace == colorspace)
    return Multiply(width, height, format, source, source_pitch, destination, destination_pitch);

  // Needed even when the source is direct: the product has to be held somewhere before it is
  // converted for the destination. Until that last step the destination is untouched, so it may be
  // the source's own memory.
  OwnedSurface work(CreateSurface(width, height, format, false));
  if (!work) return false;
  if (!direct) {
    if (!VYR_ConvertPixelsAndColorspaceCore(width, height, source_format, source_colorspace, source_properties, source,
                                            source_pitch, format, colorspace, 0, work->pixels, work->pitch))
      return false;
    // From here the multiplication runs in place on the work surface.
    source = work->pixels, source_pitch = work->pitch;
  }
  return Multiply(width, height, format, source, source_pitch, work->pixels, work->pitch) &&
         VYR_ConvertPixelsAndColorspaceCore(width, height, format, colorspace, 0, work->pixels, work->pitch,
                                            destination_format, destination_colorspace, destination_properties,
                                            destination, destination_pitch);
}

bool VYR_PremultiplyAlpha(int width, int height, VYR_PixelFormat source_format, const void *source, int source_pitch,
                          VYR_PixelFormat destination_format, void *destination, int destination_pitch, bool linear) {
  if (!source) return InvalidParameter("src");
  if (!source_pitch) return InvalidParameter("src_pitch");
  if (!destination) return InvalidParameter("dst");
  // Bare memory carries no colorspace, so the format's default is used. The core checks the
  // destination pitch.
  return VYR_PremultiplyAlphaCore(width, height, source_format, VYR_GetDefaultColorspaceForFormat(source_format), 0,
                                  source, source_pitch, destination_format,
                                  VYR_GetDefaultColorspaceForFormat(destination_format), 0, destination,
                                  destination_pitch, linear);
}

bool VYR_PremultiplySurfaceAlpha(VYR_Surface *surface, bool linear) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError();
  if (!PixelsOf(Inside(surface))) return InvalidParameter("src");
  if (!surface->pitch) return InvalidParameter("src_pitch");
  SurfaceRecord *record = Inside(surface);
  // Taken before surface->pixels is read below: the pointer can be null while the surface is
  // run-length encoded, and the lock restores it.
  SurfaceLock lock(surface);
  return VYR_PremultiplyAlphaCore(surface->w, surface->h, surface->format, record->colorspace, record->props,
                                  surface->pixels, surface->pitch, surface->format, record->colorspace, record->props,
                                  surface->pixels, surface->pitch, linear);
}
