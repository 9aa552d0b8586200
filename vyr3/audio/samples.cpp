// Samples from one type to another; the working type is a float from -1 to 1 in the machine's byte order. Any thread.
#include <algorithm>
#include <bit>

#include "base/bytes.h"
#include "base/wide.h"
#include "convert_p.h"

namespace {

template <class Out, class In, class Convert>
[[gnu::always_inline]] inline void Each(void *out, const void *in, int samples, Convert convert) {
  auto *__restrict to = static_cast<Out *>(out);
  auto *__restrict from = static_cast<const In *>(in);
  for (int i = 0; i < samples; ++i) to[i] = convert(from[i]);
}

// To the nearest of the integers with that many bits, from a half to the even one. Adding 1.5 x 2^(24 - bits) moves
// the integer into the low bits of the float, which are clipped as an integer: so nothing branches.
template <int bits>
[[gnu::always_inline]] inline int Round(float sample) {
  constexpr float kShift = 1.5f * (1 << (24 - bits));
  constexpr int kZero = std::bit_cast<int>(kShift), kLimit = 1 << (bits - 1);
  return std::min(std::max(std::bit_cast<int>(sample + kShift), kZero - kLimit), kZero + kLimit - 1) - kZero;
}

// Towards zero. The bits of a float, too, grow with its size: they are clipped to -1 and to the last float below 1,
// and what was above gets the low bits that a float doesn't have.
[[gnu::always_inline]] inline int Truncate(float sample) {
  constexpr int kBelowOne = 0x3F7FFFFF, kMinusOne = std::bit_cast<int>(-1.f);
  const int bits = std::bit_cast<int>(sample), negative = bits >> 31;
  const int clipped = std::min(bits, (kMinusOne & negative) | (kBelowOne & ~negative));
  return int(std::bit_cast<float>(clipped) * 0x1p31f) | (-int(bits > kBelowOne) & 0x7F);
}

WIDE_VECTORS void FromU8(void *out, const void *in, int samples) {
  Each<float, uint8_t>(out, in, samples, [](uint8_t sample) { return (sample - 128) * 0x1p-7f; });
}
WIDE_VECTORS void FromS8(void *out, const void *in, int samples) {
  Each<float, int8_t>(out, in, samples, [](int8_t sample) { return sample * 0x1p-7f; });
}
WIDE_VECTORS void FromS16(void *out, const void *in, int samples) {
  Each<float, int16_t>(out, in, samples, [](int16_t sample) { return sample * 0x1p-15f; });
}
WIDE_VECTORS void FromS32(void *out, const void *in, int samples) {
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
  Each<int32_t, float>(out, in, samples, [](float sample) { return int32_t(Truncate(sample)); });
}

WIDE_VECTORS void Swap16(void *out, const void *in, int samples) {
  Each<uint16_t, uint16_t>(out, in, samples, [](uint16_t sample) { return SwapBytes(sample); });
}
WIDE_VECTORS void Swap32(void *out, const void *in, int samples) {
  Each<uint32_t, uint32_t>(out, in, samples, [](uint32_t sample) { return SwapBytes(sample); });
}

}  // namespace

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

SampleLoop SwapLoop(VYR_AudioFormat format) { return VYR_AUDIO_BITSIZE(format) == 16 ? Swap16 : Swap32; }
