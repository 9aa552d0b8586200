// Samples from one type to another; the working type is a float from -1 to 1 in the machine's byte order. Any thread.
#include <algorithm>
#include <bit>

#include "base/bytes.h"
#include "base/wide.h"
#include "convert_p.h"

namespace {

// Both pointers are __restrict, so the two buffers must not overlap. Forced inlining makes the
// loop part of each caller, compiled under that function's own attributes. With samples at 0
// nothing is touched.
template <class Out, class In, class Convert>
[[gnu::always_inline]] inline void Each(void *out, const void *in, int samples, Convert convert) {
  auto *__restrict to = static_cast<Out *>(out);
  auto *__restrict from = static_cast<const In *>(in);
  for (int i = 0; i < samples; ++i) to[i] = convert(from[i]);
}

// To the nearest of the integers with that many bits, from a half to the even one. Adding 1.5 x 2^(24 - bits) moves
// the integer into the low bits of the float.
template <int bits>
[[gnu::always_inline]] inline int Round(float sample) {
  // For 8 bits this is 98304. Floats from 65536 up to 131072 lie 1/128 apart, so adding a sample
  // from -1 to 1 stays in that range and rounds it to whole 128ths.
  constexpr float kShift = 1.5f * (1 << (24 - bits));
  constexpr int kHighest = (1 << (bits - 1)) - 1;
  // A NaN fails the comparison and becomes 1, so it ends as the highest integer.
  float clipped = sample < 1 ? sample : 1;
  clipped = clipped > -1 ? clipped : -1;
  // Neighbouring floats have neighbouring bit patterns, so the difference counts steps: 0.5 in 8
  // bits gives 64, and -1 gives -128.
  int rounded = std::bit_cast<int>(clipped + kShift) - std::bit_cast<int>(kShift);
  // A sample of 1 arrives here as 128 in 8 bits, one more than fits.
  return rounded < kHighest ? rounded : kHighest;
}

WIDE_VECTORS void FromU8(void *out, const void *in, int samples) {
  // Silence is 128: 0 becomes -1, and 255 becomes 127/128.
  Each<float, uint8_t>(out, in, samples, [](uint8_t sample) { return (sample - 128) * 0x1p-7f; });
}
WIDE_VECTORS void FromS8(void *out, const void *in, int samples) {
  Each<float, int8_t>(out, in, samples, [](int8_t sample) { return sample * 0x1p-7f; });
}
WIDE_VECTORS void FromS16(void *out, const void *in, int samples) {
  Each<float, int16_t>(out, in, samples, [](int16_t sample) { return sample * 0x1p-15f; });
}
WIDE_VECTORS void FromS32(void *out, const void *in, int samples) {
  // A float has 24 significant bits, so large samples are rounded: INT32_MAX becomes exactly 1.
  Each<float, int32_t>(out, in, samples, [](int32_t sample) { return float(sample) * 0x1p-31f; });
}

WIDE_VECTORS void ToU8(void *out, const void *in, int samples) {
  Each<uint8_t, float>(out, in, samples, [](float sample) { return uint8_t(Round<8>(sample) + 128); });
}
WIDE_VECTORS void ToS8(void *out, const void *in, int samples) {
  Each<int8_t, float>(out, in, samples, [](float sample) { return int8_t(Round<8>(sample)); });
}
WIDE_VECTORS void ToS16(void *out, const void *in, int samples) {
  Each<int16_t, float>(out, in, samples, [](float sample) { return int16_t(Round<16>(sample)); });
}
WIDE_VECTORS void ToS32(void *out, const void *in, int samples) {
  Each<int32_t, float>(out, in, samples, [](float sample) {
    // The largest float below 1. Scaled it gives 2147483520, which still fits; 1 itself would give
    // 2^31, and converting that to int is undefined.
    constexpr float kBelowOne = 1 - 0x1p-24f;
    float clipped = sample < kBelowOne ? sample : kBelowOne;
    clipped = clipped > -1 ? clipped : -1;
    int truncated = int(clipped * 0x1p31f);
    // Tests the unclipped sample, as the clipped one can't reach INT32_MAX.
    return sample >= 1 ? INT32_MAX : truncated;
  });
}

WIDE_VECTORS void Swap16(void *out, const void *in, int samples) {
  Each<uint16_t, uint16_t>(out, in, samples, [](uint16_t sample) { return SwapBytes(sample); });
}
WIDE_VECTORS void Swap32(void *out, const void *in, int samples) {
  // Floats are swapped as integers too, so no swapped pattern is ever handled as a float value.
  Each<uint32_t, uint32_t>(out, in, samples, [](uint32_t sample) { return SwapBytes(sample); });
}

}  // namespace

// What isn't named falls to the 32-bit integers, so float formats must not be asked for. The loops
// read the machine's byte order; samples in the other one need SwapLoop first.
SampleLoop ToFloatLoop(VYR_AudioFormat format) {
  switch (format) {
    case VYR_AUDIO_U8:
      return FromU8;
    case VYR_AUDIO_S8:
      return FromS8;
    case VYR_AUDIO_S16:
      return FromS16;
    default:
      return FromS32;
  }
}

SampleLoop FromFloatLoop(VYR_AudioFormat format) {
  switch (format) {
    case VYR_AUDIO_U8:
      return ToU8;
    case VYR_AUDIO_S8:
      return ToS8;
    case VYR_AUDIO_S16:
      return ToS16;
    default:
      return ToS32;
  }
}

// Anything but 16 bits gets the 32-bit loop, so 8-bit formats, which have no byte order, must not
// come here.
SampleLoop SwapLoop(VYR_AudioFormat format) { return VYR_AUDIO_BITSIZE(format) == 16 ? Swap16 : Swap32; }
