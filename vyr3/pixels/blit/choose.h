// The families of blit functions and how one is chosen. Chosen once for a pair of surfaces, then only called.
#pragma once
#include "pixels/format_p.h"
#include "pixels/surface_p.h"

// Each looks at info (source and destination are filled in) and returns a function, or null when it has none.
VYR_BlitFunc VYR_ChooseBitmapBlit(SurfaceRecord *source);   // sources below 8 bits
VYR_BlitFunc VYR_ChooseIndexedBlit(SurfaceRecord *source);  // 8-bit indexed sources
VYR_BlitFunc VYR_ChoosePackedBlit(SurfaceRecord *source);   // packed sources without blending
VYR_BlitFunc VYR_ChooseAlphaBlit(SurfaceRecord *source);    // packed sources with blending

// The general functions: any flags between any formats that they know. The slow ones are also the judges of others.
void VYR_Blit_Copy(VYR_BlitInfo *info);       // pixels as they are
void VYR_Blit_Rows(VYR_BlitInfo *info);       // up to four bytes, but for 10-bit channels
void VYR_Blit_Common(VYR_BlitInfo *info);     // the same for common pairs, with another rounding of multiply
void VYR_Blit_Slow(VYR_BlitInfo *info);       // up to four bytes
void VYR_Blit_SlowFloat(VYR_BlitInfo *info);  // all packed formats and colour spaces

bool VYR_DoSoftwareBlit(VYR_Surface *source, const VYR_Rect *source_rect, VYR_Surface *destination,
                        const VYR_Rect *destination_rect);
