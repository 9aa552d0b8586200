// The five ways in which a PNG row may be written as differences. Any thread.
#pragma once
#include <cstddef>
#include <cstdint>

// Bytes behind a row that may be read and written: they belong to the next row, or to nobody.
constexpr size_t kFilterSlack = 16;

// Restores a row of bytes from its differences to the pixel before it and to the row above. unit: bytes from a pixel to
// the next. out may overlap in when it begins before it. False for an unknown filter.
bool UnfilterPNG(int filter, const uint8_t *in, const uint8_t *above, uint8_t *out, size_t bytes, int unit);
