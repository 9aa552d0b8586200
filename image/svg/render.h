// Paints a drawing.
#pragma once
#include "drawing.h"

// Into rows without gaps of four bytes a pixel: red, green, blue, alpha, all 0 before. False without memory, or when it
// is too much work.
bool IMG_SVGRasterize(IMG_SVGImage &image, uint8_t *pixels, int width, int height);
