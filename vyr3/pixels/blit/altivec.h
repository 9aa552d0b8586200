// Copies of 32-bit pixels by the AltiVec unit. Only called where VYR_HasAltiVec says so. One thread a source surface.
#pragma once
#include "pixels/surface_p.h"

// Any 32-bit format to any other. The first one fetches memory ahead, which slows a G5 down.
void VYR_Blit_32_32_AltiVec(VYR_BlitInfo *info);
void VYR_Blit_32_32_AltiVecG5(VYR_BlitInfo *info);
void VYR_Blit_32_32_KeyAltiVec(VYR_BlitInfo *info);  // leaves out the pixels of the colour key
void VYR_Blit_32_RGB565_AltiVec(VYR_BlitInfo *info);

void VYR_Blit_N_N_Key(VYR_BlitInfo *info);  // for narrow pictures
