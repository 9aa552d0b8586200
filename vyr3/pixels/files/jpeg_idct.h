// The inner loop of the JPEG decoder. Any thread.
#pragma once
#include <cstddef>
#include <cstdint>

// 64 coefficients in natural order, and the numbers that they are to be multiplied with, to 8 x 8 samples.
void InverseDCT(const int16_t *coefficients, const uint16_t *quantiser, uint8_t *out, size_t stride);
// The same for a block where only the first one, multiplied already, is not zero.
void InverseDCTFlat(int coefficient, uint8_t *out, size_t stride);
