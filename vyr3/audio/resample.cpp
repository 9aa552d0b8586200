// Other sample rates: each frame is a weighted sum of the 10 frames around it. The weights are a sinc under a Kaiser
// window, kept as short cubic curves. Any thread.
#include "resample_p.h"

#include <cmath>

#include "base/wide.h"
#include "convert_p.h"

namespace {

constexpr int kCrossings = 5;  // of the sinc on each side; they fall on the source's frames
constexpr int kTaps = 2 * kCrossings, kPaddedTaps = 16;
constexpr int kRows = 8;         // parts of the way from one frame to the next, with curves of their own
constexpr int kSpacing = 3 * 8;  // samples of the sinc for each frame

struct Row {
  float coefficients[4][kPaddedTaps];  // of 1, x, x^2 and x^3
};
struct Filter {
  Row rows[kRows];
};

// Exact for the angles of half a turn and the numbers up to 1 that are needed here. The library's own functions are no
// constants for every compiler.
constexpr float Sine(float angle) {
  double sum = 0, term = angle;
  for (int n = 2; n < 32; n += 2) {
    sum += term;
    term *= -double(angle) * angle / (n * (n + 1));
  }
  return float(sum);
}
constexpr float SquareRoot(float x) {
  double root = 1;
  for (int i = 0; i < 32; ++i) root = (root + x / root) / 2;
  return float(root);
}

// The modified Bessel function I0 of x, where z = (x / 2)^2.
constexpr float BesselI0(float z) {
  float sum = 0, term = 1, k = 1;
  do {
    sum += term;
    term *= z / (k * k);
    ++k;
  } while (term >= sum * 0x1p-23f);
  return sum;
}

constexpr float WindowedSinc(int sample) {
  constexpr float kBeta = 7.857260704040527f, kBetaZ = 15.434136390686035f;
  constexpr int kEnd = kCrossings * kSpacing;
  if (!sample) return 1;
  float sine = Sine(float(sample % kSpacing) * 0.13089969754219055f) / 3.1415927410125732f;
  if (sample / kSpacing % 2) sine = -sine;
  float x = kBeta * SquareRoot(float(kEnd * kEnd - sample * sample) / (kEnd * kEnd));
  return sine * kSpacing / float(sample) * (BesselI0(.25f * x * x) / BesselI0(kBetaZ));
}

// The cubic through a, b, c, d at 0, 1/3, 2/3 and 1.
constexpr void SetCurve(Row *row, int tap, float a, float b, float c, float d) {
  row->coefficients[0][tap] = a;
  row->coefficients[1][tap] = -5.5f * a + 9 * b - 4.5f * c + d;
  row->coefficients[2][tap] = 9 * a - 22.5f * b + 18 * c - 4.5f * d;
  row->coefficients[3][tap] = -4.5f * a + 13.5f * b - 13.5f * c + 4.5f * d;
}

constexpr Filter BuildFilter() {
  Filter filter = {};
  for (int row = 0; row < kRows; ++row)
    for (int crossing = 0; crossing < kCrossings; ++crossing) {
      int first = 3 * row + kSpacing * crossing;
      float a = WindowedSinc(first), b = WindowedSinc(first + 1), c = WindowedSinc(first + 2),
            d = WindowedSinc(first + 3);
      SetCurve(&filter.rows[row], kCrossings - 1 - crossing, a, b, c, d);
      SetCurve(&filter.rows[kRows - 1 - row], kCrossings + crossing, d, c, b, a);
    }
  return filter;
}
alignas(64) constexpr Filter kFilter = BuildFilter();

template <int channels>
[[gnu::always_inline]] inline void Resample(const float *__restrict input, float *__restrict output, int frames,
                                            uint64_t step, int64_t position) {
  // Sums of whole vectors; what lies behind the last channel is dropped.
  constexpr int kLanes = channels == 1 ? 1 : channels <= 4 ? 4 : 8;
  for (int i = 0; i < frames; ++i, output += channels, position += step) {
    const uint32_t fraction = uint32_t(position);
    const auto &curve = kFilter.rows[fraction >> 29].coefficients;
    const float x = float(int(fraction & 0x1FFFFFFF)) * 0x1p-29f, x2 = x * x, x3 = x2 * x;
    float weights[kPaddedTaps];
    for (int tap = 0; tap < kPaddedTaps; ++tap)
      weights[tap] = fmaf(curve[3][tap], x3, fmaf(curve[2][tap], x2, fmaf(curve[1][tap], x, curve[0][tap])));

    const float *in = input + ((position >> 32) - (kCrossings - 1)) * channels;
    float sums[kLanes] = {};
#pragma GCC unroll 10
    for (int tap = 0; tap < kTaps; ++tap, in += channels)
      for (int lane = 0; lane < kLanes; ++lane) sums[lane] = fmaf(in[lane], weights[tap], sums[lane]);
    for (int channel = 0; channel < channels; ++channel) output[channel] = sums[channel];
  }
}

WIDE_FUSED void ResampleChannels(int channels, const float *input, float *output, int frames, uint64_t step,
                                 int64_t position) {
  switch (channels) {
    case 1:
      return Resample<1>(input, output, frames, step, position);
    case 2:
      return Resample<2>(input, output, frames, step, position);
    case 3:
      return Resample<3>(input, output, frames, step, position);
    case 4:
      return Resample<4>(input, output, frames, step, position);
    case 5:
      return Resample<5>(input, output, frames, step, position);
    case 6:
      return Resample<6>(input, output, frames, step, position);
    case 7:
      return Resample<7>(input, output, frames, step, position);
    case 8:
      return Resample<8>(input, output, frames, step, position);
  }
}

}  // namespace

uint64_t VYR_GetResampleRate(int source_rate, int destination_rate) {
  return ((uint64_t(source_rate) << 32) - 1) / destination_rate + 1;
}

int64_t VYR_GetResamplerInputFrameCount(int64_t frames, uint64_t step, int64_t position) {
  int64_t last;
  if (__builtin_mul_overflow(frames - 1, step, &last) || __builtin_add_overflow(last, position, &last))
    return INT32_MAX;
  return last < 0 ? 0 : (last >> 32) + 1;
}

int64_t VYR_GetResamplerOutputFrameCount(int64_t frames, uint64_t step, int64_t *position) {
  int64_t distance;
  if (frames > INT32_MAX || __builtin_sub_overflow(frames << 32, *position, &distance)) distance = INT64_MAX;
  if (distance <= 0) {
    *position = -distance;
    return 0;
  }
  uint64_t count = (uint64_t(distance) - 1) / step + 1;
  *position = int64_t(count * step - uint64_t(distance));
  return int64_t(count);
}

void VYR_ResampleAudio(int channels, const float *input, float *output, int frames, uint64_t step, int64_t position) {
  ResampleChannels(channels, input, output, frames, step, position);
}
