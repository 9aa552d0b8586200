// Rows of a video layer as the monitor shows them. Two pixels share their Cb and Cr. Any thread.
#pragma once
#include <cstdint>

inline namespace morphos {

void ReadRGB16(const uint8_t *from, uint32_t *to, int count);
void ReadYCbCr16(const uint8_t *from, uint32_t *to, int count);
void ReadYCbCr420(const uint8_t *y, const uint8_t *cb, const uint8_t *cr, uint32_t *to, int count);

}  // namespace morphos
