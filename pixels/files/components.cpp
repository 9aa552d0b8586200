// Decoded pixels with another number of components. Any thread.
#include "base/errors.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "decode.h"

// Repacks 8-bit pixels to another number of components. Colour becomes grey with weights that add
// up to 256, so white stays 255.
static uint8_t Luma(const uint8_t *rgb) { return uint8_t((77 * rgb[0] + 150 * rgb[1] + 29 * rgb[2]) >> 8); }

uint8_t *ConvertComponents(uint8_t *pixels, int width, int height, int from, int to) {
  if (from == to) return pixels;
  // Owns the old buffer from here, so a failure gives it up too; with equal numbers it went
  // straight back.
  OwnedMemory<uint8_t> old(pixels);
  size_t count, size;
  if (!CheckedMultiply(size_t(width), size_t(height), &count) || !CheckedMultiply(count, size_t(to), &size)) {
    return VYR_SetOutOfMemoryError(), nullptr;
  }
  auto *made = static_cast<uint8_t *>(VYR_AllocateMemory(size));
  if (!made) return nullptr;
  uint8_t *out = made;
  for (size_t i = 0; i < count; ++i, pixels += from, out += to) {
    bool grey = from < 3;
    if (to < 3) {
      out[0] = grey ? pixels[0] : Luma(pixels);
    } else {
      out[0] = pixels[0];
      out[1] = pixels[grey ? 0 : 1];
      out[2] = pixels[grey ? 0 : 2];
    }
    // Even numbers end in alpha: 3 to 4 fills in 255, 2 to 4 copies byte 1.
    if (to % 2 == 0) out[to - 1] = from % 2 ? 255 : pixels[from - 1];
  }
  return made;
}
