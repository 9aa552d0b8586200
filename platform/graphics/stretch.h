// Rows of pixels, mixed with others and made longer or shorter. Any thread.
#pragma once
#include <cstdint>
#include <vector>

inline namespace morphos {

constexpr uint32_t kPlaceParts = 256;  // of a pixel

// Where the middle of each new pixel lies between those that there are, in parts of a pixel.
std::vector<uint32_t> Places(int from, int to);

void MixRows(uint32_t *to, const uint32_t *upper, const uint32_t *lower, int width, uint32_t weight);

// Each new pixel from the two of the row around its place. The row has one pixel more, which repeats its last.
void MixColumns(uint32_t *to, const uint32_t *row, const uint32_t *places, int width);

}  // namespace morphos
