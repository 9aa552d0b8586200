// Turning surfaces by any angle. Positive angles turn clockwise on the screen.
#pragma once
#include <vyr3/surface.h>

// The rectangle around a picture of this size after it is turned by angle degrees about centre, and the cosine and the
// negated sine of that angle.
void VYR_ComputeRotatedRect(int width, int height, double angle, const VYR_FPoint *centre, VYR_Rect *rect,
                            double *cosine, double *sine);

// A new surface with the turned picture, or null. Takes 32-bit surfaces with four 8-bit channels, and 8-bit indexed ones
// with a colour key. rect, cosine and sine are those of VYR_ComputeRotatedRect.
VYR_Surface *VYR_CreateRotatedSurface(VYR_Surface *source, bool smooth, bool flip_x, bool flip_y, const VYR_Rect *rect,
                                      double angle, const VYR_FPoint *centre, double cosine, double sine);
