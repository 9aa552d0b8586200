// Packed pixels that are blended with their own alpha, or with one opacity for the whole surface.
// One thread a source surface.
#include "pixels/blit/choose.h"
#include "pixels/blit/compose.h"

namespace {

// Chooses and runs the blits for sources blended by their pixels' own alpha or by one opacity.
// VYR_ChooseAlphaBlit looks at the blit flags and hands over to ChoosePixel or ChooseSurface,
// which compare the two formats. The functions they return either pass rows to a special 16-bit
// routine through Run16 or describe the work in a recipe for Compose. Null sends the caller to a
// general function.
bool IsWideGreen(const VYR_BlitInfo &info) { return info.dst_fmt->Gmask == 0x07E0; }

void Run16(const VYR_BlitInfo &info, Blend16Rows function) {
  // The opacity loses its low three bits: 200 becomes 25, of at most 31.
  function({info.dst, info.src, info.dst_pitch, info.src_pitch, info.dst_w, info.dst_h},
           {IsWideGreen(info), info.a >> 3});
}

// 32-bit words with alpha at the top onto 5-6-5 or 5-5-5 pixels. Five bits of the alpha count.
void VYR_BlitAlpha_ARGB8888_16_Pixel(VYR_BlitInfo *info) { Run16(*info, BestRows().over16); }

// 5-6-5 or 5-5-5 pixels with one opacity.
void VYR_BlitAlpha_16_Surface(VYR_BlitInfo *info) {
  Run16(*info, info->a == 128 ? BestRows().average16 : BestRows().fade16);
}

// Onto a destination with padding in place of alpha.
void VYR_BlitAlpha_8888_Surface(VYR_BlitInfo *info) {
  Compose(info, {.mode = info->a == 128 ? kAverage : kMix, .opacity = info->a, .padding = 0xFF});
}

void VYR_BlitAlpha_N_N_Surface(VYR_BlitInfo *info) {
  // An opacity of 0 would change nothing, so the destination isn't touched.
  if (info->a) Compose(info, {.mode = kMix, .opacity = info->a});
}

void VYR_BlitAlpha_N_N_SurfaceKey(VYR_BlitInfo *info) {
  if (info->a) Compose(info, {.mode = kMix, .keyed = true, .opacity = info->a});
}

void VYR_BlitAlpha_8888_Pixel(VYR_BlitInfo *info) { Compose(info, {.mode = kMix, .padding = 0xFF}); }

// Without an alpha mask every source pixel counts as opaque, and blending comes down to copying.
void VYR_BlitAlpha_N_N_Pixel(VYR_BlitInfo *info) { Compose(info, {.mode = info->src_fmt->Amask ? kMix : kCopy}); }

VYR_BlitFunc ChooseSurface(const VYR_BlitInfo &info, bool identity) {
  const VYR_PixelFormatDetails &from = *info.src_fmt, &to = *info.dst_fmt;
  const bool same = from.Rmask == to.Rmask && from.Gmask == to.Gmask && from.Bmask == to.Bmask;
  // Run16 passes on no masks but the kind of green, so both sides must have the same format.
  if (to.bytes_per_pixel == 2 && identity && (to.Gmask == 0x07E0 || to.Gmask == 0x03E0))
    return VYR_BlitAlpha_16_Surface;
  // The three colours have to fill the low 24 bits, which leaves the top byte as padding.
  if (to.bytes_per_pixel == 4 && from.bytes_per_pixel == 4 && same && !to.Amask &&
      (to.Rmask | to.Gmask | to.Bmask) == 0x00FFFFFF)
    return VYR_BlitAlpha_8888_Surface;
  return VYR_BlitAlpha_N_N_Surface;
}

VYR_BlitFunc ChoosePixel(const VYR_BlitInfo &info) {
  const VYR_PixelFormatDetails &from = *info.src_fmt, &to = *info.dst_fmt;
  const bool words = LayoutOf(from.format) == 6 && from.Amask;
  // Red must be lowest on both sides, or blue on both, because the routine doesn't swap channels.
  if (to.bytes_per_pixel == 2 && words && from.Amask == 0xFF000000 &&
      ((from.Rmask == 0xFF && to.Rmask == 0x1F) || (from.Bmask == 0xFF && to.Bmask == 0x1F)) &&
      (to.Gmask == 0x07E0 || (to.Gmask == 0x03E0 && !to.Amask)))
    return VYR_BlitAlpha_ARGB8888_16_Pixel;
  return words && LayoutOf(to.format) == 6 ? VYR_BlitAlpha_8888_Pixel : VYR_BlitAlpha_N_N_Pixel;
}

}  // namespace

VYR_BlitFunc VYR_ChooseAlphaBlit(SurfaceRecord *source) {
  const VYR_BlitInfo &info = source->map.info;
  constexpr uint32_t kSurface = VYR_BLITFLAG_BLEND | VYR_BLITFLAG_MODULATE_ALPHA;
  // The run-length flags are taken out first, or they would keep the cases below from matching.
  switch (info.flags & ~(VYR_BLITFLAG_RLE_WANTED | kRLEFlags)) {
    case VYR_BLITFLAG_BLEND:
      return ChoosePixel(info);
    case kSurface:
      // One opacity for the surface would pass over alpha in the pixels, so such sources are left
      // to the general functions.
      return info.src_fmt->Amask ? nullptr : ChooseSurface(info, source->map.identity);
    case kSurface | VYR_BLITFLAG_COLORKEY:
      return info.src_fmt->Amask ? nullptr : VYR_BlitAlpha_N_N_SurfaceKey;
    default:
      return nullptr;
  }
}
