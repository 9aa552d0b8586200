// Adds samples to others. No state: any thread, each with buffers of its own.
#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "base/bytes.h"
#include "base/errors.h"
#include "base/numbers.h"
#include "base/wide.h"
#include "convert_p.h"

namespace {

// Calls mix(destination, source) for each pair of samples and stores its result.
template <class Sample, class Mix>
[[gnu::always_inline]] inline void Each(uint8_t *destination, const uint8_t *source, uint32_t length, Mix mix) {
  for (uint32_t i = 0, samples = length / sizeof(Sample); i < samples; ++i) {
    Sample *to = reinterpret_cast<Sample *>(destination) + i;
    StoreWord(to, mix(LoadWord<Sample>(to), LoadWord<Sample>(reinterpret_cast<const Sample *>(source) + i)));
  }
}

// volume is in 128ths. What it makes of a sample is clipped, and so is the sum; Wide holds the product.
template <class Sample, class Wide>
[[gnu::always_inline]] inline Sample Add(Sample to, Sample from, Wide volume) {
  constexpr Wide kLowest = std::numeric_limits<Sample>::min(), kHighest = std::numeric_limits<Sample>::max();
  Wide scaled = std::min(std::max(from * volume / 128, kLowest), kHighest);
  return Sample(std::min(std::max(to + scaled, kLowest), kHighest));
}

WIDE_VECTORS void MixU8(uint8_t *destination, const uint8_t *source, uint32_t length, int volume) {
  Each<uint8_t>(destination, source, length, [=](uint8_t to, uint8_t from) {
    return uint8_t(Add<int8_t, int>(int8_t(to ^ 0x80), int8_t(from ^ 0x80), volume) ^ 0x80);
  });
}

WIDE_VECTORS void MixS8(uint8_t *destination, const uint8_t *source, uint32_t length, int volume) {
  Each<int8_t>(destination, source, length, [=](int8_t to, int8_t from) { return Add<int8_t, int>(to, from, volume); });
}

template <bool swapped>
WIDE_VECTORS void MixS16(uint8_t *destination, const uint8_t *source, uint32_t length, int volume) {
  Each<int16_t>(destination, source, length, [=](int16_t to, int16_t from) {
    if (!swapped) return Add<int16_t, int>(to, from, volume);
    return SwapBytes(Add<int16_t, int>(SwapBytes(to), SwapBytes(from), volume));
  });
}

template <bool swapped>
WIDE_VECTORS void MixS32(uint8_t *destination, const uint8_t *source, uint32_t length, int volume) {
  Each<int32_t>(destination, source, length, [=](int32_t to, int32_t from) {
    if (!swapped) return Add<int32_t, int64_t>(to, from, volume);
    return SwapBytes(Add<int32_t, int64_t>(SwapBytes(to), SwapBytes(from), volume));
  });
}

template <bool swapped>
[[gnu::always_inline]] inline void MixFloats(uint8_t *destination, const uint8_t *source, uint32_t length,
                                             float volume) {
  Each<uint32_t>(destination, source, length, [=](uint32_t to, uint32_t from) {
    if (swapped) to = SwapBytes(to), from = SwapBytes(from);
    float sum = fmaf(std::bit_cast<float>(from), volume, std::bit_cast<float>(to));
    sum = sum < 1 ? sum : 1;
    sum = sum > -1 ? sum : -1;
    to = std::bit_cast<uint32_t>(sum);
    return swapped ? SwapBytes(to) : to;
  });
}

WIDE_FUSED void MixF32(bool swapped, uint8_t *destination, const uint8_t *source, uint32_t length, float volume) {
  if (swapped) return MixFloats<true>(destination, source, length, volume);
  MixFloats<false>(destination, source, length, volume);
}

constexpr bool kBigEndian = VYR_AUDIO_F32 == VYR_AUDIO_F32BE;

}  // namespace

bool VYR_MixAudio(uint8_t *destination, const uint8_t *source, VYR_AudioFormat format, uint32_t length, float volume) {
  constexpr int kLoudest = 512 * 128;  // the product with 16 bits just fits
  const int rounded = std::clamp(SaturateToInt<int>(roundf(volume * 128)), -kLoudest + 1, kLoudest - 1);
  if (!rounded) return true;
  switch (format) {
    case VYR_AUDIO_U8:
      MixU8(destination, source, length, rounded);
      break;
    case VYR_AUDIO_S8:
      MixS8(destination, source, length, rounded);
      break;
    case VYR_AUDIO_S16LE:
      MixS16<kBigEndian>(destination, source, length, rounded);
      break;
    case VYR_AUDIO_S16BE:
      MixS16<!kBigEndian>(destination, source, length, rounded);
      break;
    case VYR_AUDIO_S32LE:
      MixS32<kBigEndian>(destination, source, length, rounded);
      break;
    case VYR_AUDIO_S32BE:
      MixS32<!kBigEndian>(destination, source, length, rounded);
      break;
    case VYR_AUDIO_F32LE:
      MixF32(kBigEndian, destination, source, length, volume);
      break;
    case VYR_AUDIO_F32BE:
      MixF32(!kBigEndian, destination, source, length, volume);
      break;
    default:
      return VYR_SetError("VYR_MixAudio(): unknown audio format");
  }
  return true;
}
