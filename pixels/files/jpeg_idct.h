// The inner loops of the JPEG decoder. Any thread.
#pragma once
#include <cstddef>
#include <cstdint>

// 64 dequantised coefficients in natural order to 8 x 8 samples.
void InverseDCT(const int16_t *coefficients, uint8_t *out, size_t stride);
// The same for a block where only the first one is not zero.
void InverseDCTFlat(int coefficient, uint8_t *out, size_t stride);

// A row of Y, Cb and Cr samples to RGBA. May write up to 15 pixels more, and reads as far.
void YCbCrRowToRGBA(const uint8_t *y, const uint8_t *cb, const uint8_t *cr, uint8_t *out, int width);

// A chroma row of half the width to the full one, between the row near to it and the one further away. Writes 2 * width.
void UpsampleRow2x2(const uint8_t *near, const uint8_t *far, uint8_t *out, int width);
