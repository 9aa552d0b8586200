// PNG filters. Pixels of 3 and 4 bytes go through vectors, one pixel at a time: each needs the one before it.
#include "png_filter.h"

#include <cstdlib>
#include <cstring>

#include "base/wide.h"
#include "pixels/vectors.h"

namespace {

// One pixel in the first four places; what lies in the others doesn't matter. Of three bytes, the
// slack pays for the fourth.
INLINE Shorts8 LoadPixel(const uint8_t *from) { return Widened(LoadBytes4(from)); }

INLINE Shorts8 PaethOf(Shorts8 left, Shorts8 above, Shorts8 corner) {
  Shorts8 to_left = above - corner, to_above = left - corner, to_corner = to_left + to_above;
  to_left = to_left < 0 ? -to_left : to_left;
  to_above = to_above < 0 ? -to_above : to_above;
  to_corner = to_corner < 0 ? -to_corner : to_corner;
  Shorts8 others = to_above <= to_corner ? above : corner;
  Shorts8 least = to_above <= to_corner ? to_above : to_corner;
  return to_left <= least ? left : others;
}
int PaethOf(int left, int above, int corner) {
  int to_left = abs(above - corner), to_above = abs(left - corner), to_corner = abs(left + above - 2 * corner);
  if (to_left <= to_above && to_left <= to_corner) return left;
  return to_above <= to_corner ? above : corner;
}

struct Sub {
  template <class T>
  static T Guess(T left, T, T) {
    return left;
  }
};
struct Average {
  template <class T>
  static T Guess(T left, T above, T) {
    return (left + above) >> 1;
  }
};
struct Paeth {
  template <class T>
  static T Guess(T left, T above, T corner) {
    return PaethOf(left, above, corner);
  }
};

template <class Filter, int kUnit>
INLINE void RestoreVectors(const uint8_t *in, const uint8_t *above, uint8_t *out, size_t bytes) {
  Shorts8 left = {}, corner = {};
  for (size_t i = 0; i < bytes; i += kUnit) {
    Shorts8 up = LoadPixel(above + i);
    left = (LoadPixel(in + i) + Filter::Guess(left, up, corner)) & 255;
    Bytes16 packed = (Bytes16)left;
    packed = __builtin_shufflevector(packed, packed, 0, 2, 4, 6, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0);
    memcpy(out + i, &packed, 4);
    corner = up;
  }
}

template <class Filter>
void RestoreBytes(const uint8_t *in, const uint8_t *above, uint8_t *out, size_t bytes, size_t unit) {
  for (size_t i = 0; i < bytes; ++i) {
    int left = i < unit ? 0 : out[i - unit], corner = i < unit ? 0 : above[i - unit];
    out[i] = uint8_t(in[i] + Filter::Guess(left, int(above[i]), corner));
  }
}

INLINE void RestoreUp(const uint8_t *in, const uint8_t *above, uint8_t *out, size_t bytes) {
  size_t i = 0;
  if constexpr (kHasVectors) {
    for (; i + 32 <= bytes; i += 32) {
      Bytes32 sum = LoadVector<Bytes32>(in + i) + LoadVector<Bytes32>(above + i);
      memcpy(out + i, &sum, 32);
    }
  }
  for (; i < bytes; ++i) out[i] = uint8_t(in[i] + above[i]);
}

template <class Filter>
INLINE void Restore(const uint8_t *in, const uint8_t *above, uint8_t *out, size_t bytes, int unit) {
  if constexpr (kHasVectors) {
    if (unit == 3) return RestoreVectors<Filter, 3>(in, above, out, bytes);
    if (unit == 4) return RestoreVectors<Filter, 4>(in, above, out, bytes);
  }
  RestoreBytes<Filter>(in, above, out, bytes, unit);
}

}  // namespace

WIDE_VECTORS bool UnfilterPNG(int filter, const uint8_t *in, const uint8_t *above, uint8_t *out, size_t bytes,
                              int unit) {
  switch (filter) {
    case 0:
      memmove(out, in, bytes);
      return true;
    case 1:
      Restore<Sub>(in, above, out, bytes, unit);
      return true;
    case 2:
      RestoreUp(in, above, out, bytes);
      return true;
    case 3:
      Restore<Average>(in, above, out, bytes, unit);
      return true;
    case 4:
      Restore<Paeth>(in, above, out, bytes, unit);
      return true;
    default:
      return false;
  }
}
