// Pictures of few colours from pictures of many: one byte a pixel, w * h of them without gaps. Any thread. A negative
// transparent index means that every pixel is shown.
#pragma once
#include <vyr3/surface.h>

// Finds the palette, too: color_count colours, a power of 2 up to 256. False with an error.
bool IMG_QuantiseSurface(VYR_Surface *surface, int color_count, int transparent, VYR_Color *palette, uint8_t *indices);

// The same with the palette of another picture. The table says which of its colours is the nearest, for five bits of
// red, green and blue.
constexpr int kColorTableSize = 32 * 32 * 32;
void IMG_MakeColorTable(const VYR_Color *palette, int color_count, int transparent, uint8_t *table);
bool IMG_MapSurface(VYR_Surface *surface, const uint8_t *table, int transparent, uint8_t *indices);
