// Rows of RGB pixels for a video layer: 5, 6 and 5 bits, the low byte first. Any thread.
#pragma once
#include <vyr3/pixels.h>

// Formats that no converter knows leave to as it is. Both write the same.
void OVL_ConvertRowToRGB16(VYR_PixelFormat format, const void *from, void *to, int count);
void OVL_ConvertRowToRGB16Vector(VYR_PixelFormat format, const void *from, void *to, int count);  // with AltiVec
bool OVL_HasVectorConverter(VYR_PixelFormat format);
