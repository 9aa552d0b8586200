// See stretch.h.
#include "platform/graphics/stretch.h"

#include <algorithm>
#include <cstring>

#include "base/wide.h"
#include "platform/graphics/graphics_p.h"

// Places works out once where each new pixel falls, and MixColumns uses that list for a row;
// MixRows blends two rows by a single weight.
inline namespace morphos {

std::vector<uint32_t> Places(int from, int to) {
  std::vector<uint32_t> places;
  for (int64_t i = 0; i < to; ++i) {
    // From 2 pixels to 4 this gives -64, 64, 192 and 320, which the clamp makes 0, 64, 192 and
    // 256.
    int64_t middle = (2 * i + 1) * from * int{kPlaceParts} / (2 * to) - int{kPlaceParts / 2};
    places.push_back(uint32_t(std::clamp<int64_t>(middle, 0, (from - 1) * int64_t{kPlaceParts})));
  }
  return places;
}

WIDE_VECTORS void MixRows(uint32_t *to, const uint32_t *upper, const uint32_t *lower, int width, uint32_t weight) {
  for (int x = 0; x < width; ++x) to[x] = Mix(upper[x], lower[x], weight);
}

// The two are put side by side first, for the vectors' sake.
WIDE_VECTORS void MixColumns(uint32_t *to, const uint32_t *row, const uint32_t *places, int width) {
  constexpr int kPart = 64;
  for (; width > 0; width -= kPart, to += kPart, places += kPart) {
    int count = std::min(width, kPart);
    uint32_t pairs[kPart][2];
    // A place at the upper limit reads the pixel after the row's last, with weight 0.
    for (int x = 0; x < count; ++x) memcpy(pairs[x], row + places[x] / kPlaceParts, sizeof pairs[x]);
    for (int x = 0; x < count; ++x) to[x] = Mix(pairs[x][0], pairs[x][1], places[x] % kPlaceParts);
  }
}

}  // namespace morphos
