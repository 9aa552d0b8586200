// The families of blit functions and how one is chosen. Chosen once for a pair of surfaces, then only called.
#pragma once
#include "pixels/format_p.h"
#include "pixels/surface_p.h"

// Each looks at info (source and destination are filled in) and returns a function, or null when it has none.
VYR_BlitFunc VYR_ChooseBitmapBlit(SurfaceRecord *source);   // sources below 8 bits
VYR_BlitFunc VYR_ChooseIndexedBlit(SurfaceRecord *source);  // 8-bit indexed sources
VYR_BlitFunc VYR_ChoosePackedBlit(SurfaceRecord *source);   // packed sources without blending
VYR_BlitFunc VYR_ChooseAlphaBlit(SurfaceRecord *source);    // packed sources with blending

// The fallbacks, and the judges of all the others.
void VYR_Blit_Copy(VYR_BlitInfo *info);
void VYR_Blit_Slow(VYR_BlitInfo *info);
void VYR_Blit_SlowFloat(VYR_BlitInfo *info);

struct VYR_GeneratedBlitEntry {
  uint32_t source_format, destination_format, flags, cpu;
  VYR_BlitFunc function;
};
extern const VYR_GeneratedBlitEntry VYR_GeneratedBlitTable[];  // ends with an entry of zeros

bool VYR_DoSoftwareBlit(VYR_Surface *source, const VYR_Rect *source_rect, VYR_Surface *destination,
                        const VYR_Rect *destination_rect);
