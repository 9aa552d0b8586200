// The inner loops of the JPEG decoder. Any thread.
#pragma once
#include <cstddef>
#include <cstdint>

// 64 dequantised coefficients in natural order to 8 x 8 samples.
void InverseDCT(const int16_t *coefficients, uint8_t *out, size_t stride);

// A row of Y, Cb and Cr samples to RGB or RGBA (channels 3 or 4).
void YCbCrRowToRGB(const uint8_t *y, const uint8_t *cb, const uint8_t *cr, uint8_t *out, int width, int channels);

// A chroma row of half the width to the full one, between the row near to it and the one further away. Writes 2 * width.
void UpsampleRow2x2(const uint8_t *near, const uint8_t *far, uint8_t *out, int width);
