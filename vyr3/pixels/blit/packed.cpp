// Packed pixels that are copied into another format, all of them or all but those of the colour key.
// One thread a source surface.
#include "pixels/blit/choose.h"
#include "pixels/blit/compose.h"
#include "pixels/blit/altivec.h"
#ifdef __powerpc__
#include <proto/exec.h>
#include <vyr3/cpu.h>
#include <vyr3/string.h>
#endif

namespace {

// Colours that move as whole bytes into the low three of a word without alpha: its padding stays as it was.
bool KeepsPadding(const VYR_PixelFormatDetails &from, const VYR_PixelFormatDetails &to) {
  const bool bytes = from.Gmask == 0xFF00 && to.Gmask == 0xFF00 && from.Rbits == 8;
  return bytes && to.bytes_per_pixel == 4 && !to.Amask && (from.bytes_per_pixel == 3 || from.Rmask != to.Rmask);
}

void VYR_Blit_N_N(VYR_BlitInfo *info) {
  Compose(info, {.mode = KeepsPadding(*info->src_fmt, *info->dst_fmt) ? kCopyColors : kCopy});
}

#ifdef __powerpc__
bool IsG5() {
  const char *name = nullptr;
  return NewGetSystemAttrs(&name, sizeof name, SYSTEMINFOTYPE_CPU_NAME) && name &&
         VYR_CompareStringsCaseless(name, "G5") == 0;
}

VYR_BlitFunc ChooseAltiVecBlit(const VYR_BlitInfo &info, bool keyed) {
  const VYR_PixelFormatDetails &to = *info.dst_fmt;
  if (info.src_fmt->bytes_per_pixel != 4 || !VYR_HasAltiVec()) return nullptr;
  if (to.bytes_per_pixel == 4)
    return keyed ? VYR_Blit_32_32_KeyAltiVec : IsG5() ? VYR_Blit_32_32_AltiVecG5 : VYR_Blit_32_32_AltiVec;
  return !keyed && to.format == VYR_PIXELFORMAT_RGB565 ? VYR_Blit_32_RGB565_AltiVec : nullptr;
}
#endif

}  // namespace

void VYR_Blit_N_N_Key(VYR_BlitInfo *info) { Compose(info, {.keyed = true}); }

VYR_BlitFunc VYR_ChoosePackedBlit(SurfaceRecord *source) {
  const VYR_BlitInfo &info = source->map.info;
  const uint32_t flags = info.flags & ~(VYR_BLITFLAG_RLE_WANTED | kRLEFlags);
  if (info.dst_fmt->bits_per_pixel < 8 || (flags && flags != VYR_BLITFLAG_COLORKEY)) return nullptr;
#ifdef __powerpc__
  if (VYR_BlitFunc function = ChooseAltiVecBlit(info, flags)) return function;
#endif
  if (flags) return VYR_Blit_N_N_Key;
  return info.dst_fmt->bits_per_pixel == 8 ? nullptr : VYR_Blit_N_N;
}
