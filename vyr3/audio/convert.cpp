// Blocks of frames from one layout to another, as a chain of simple loops over pieces that fit the cache. Any thread.
#include <algorithm>
#include <cstring>

#include "base/wide.h"
#include "convert_p.h"

namespace {

// The buffers in Run() hold this many 4-byte values, so the larger channel count sets the frames
// in a piece: 6 channels give 1024 / 6 = 170 frames, or 1020 samples.
constexpr int kPieceSamples = 1024;  // of the wider side

// The function in run gets its own step and reads just the fields it needs. Fields that Chain
// doesn't name when it adds a step are zero.
struct Step {
  void (*run)(const Step &step, void *out, const void *in, int frames);
  int channels, sample_size;
  SampleLoop samples;
  ChannelLoop mix;
  const int *map;
  int silence;
  float gain;
};

void ConvertSamples(const Step &step, void *out, const void *in, int frames) {
  step.samples(out, in, frames * step.channels);
}

void MixChannels(const Step &step, void *out, const void *in, int frames) {
  step.mix(static_cast<float *>(out), static_cast<const float *>(in), frames);
}

void Copy(const Step &step, void *out, const void *in, int frames) {
  memcpy(out, in, size_t(frames) * step.channels * step.sample_size);
}

WIDE_VECTORS void Amplify(const Step &step, void *out, const void *in, int frames) {
  auto *__restrict to = static_cast<float *>(out);
  auto *__restrict from = static_cast<const float *>(in);
  const float gain = step.gain;
  for (int i = 0, samples = frames * step.channels; i < samples; ++i) to[i] = from[i] * gain;
}

// The blocks must differ: with the map {1, 0}, writing channel 0 in place would destroy what
// channel 1 still has to read. Samples move as whole integers, so their byte order doesn't matter.
template <class Sample>
void MapSamples(const Step &step, void *out, const void *in, int frames) {
  using Any [[gnu::may_alias]] = Sample;  // also floats
  auto *to = static_cast<Any *>(out);
  auto *from = static_cast<const Any *>(in);
  for (int i = 0; i < frames; ++i, from += step.channels, to += step.channels)
    for (int channel = 0; channel < step.channels; ++channel) {
      int source = step.map[channel];
      to[channel] = source < 0 ? Sample(step.silence) : from[source];
    }
}

bool Swapped(VYR_AudioFormat format) {
  // Single bytes have no order. VYR_AUDIO_F32 serves as the model of the machine's order.
  return VYR_AUDIO_BITSIZE(format) > 8 && (format ^ VYR_AUDIO_F32) & VYR_AUDIO_MASK_BIG_ENDIAN;
}
VYR_AudioFormat InOurOrder(VYR_AudioFormat format) {
  return Swapped(format) ? format ^ VYR_AUDIO_MASK_BIG_ENDIAN : format;
}

class Chain {
 public:
  // Only needed steps are added. On a little-endian machine, S16BE stereo to F32 mono at gain 0.5
  // gives swap, to float, amplify, mix. S16BE to S16LE at gain 1 is one swap, and equal formats
  // and channels without maps give no step at all. Maps stand at the outer ends because they work
  // on samples as they lie in memory.
  Chain(const AudioLayout &from, const AudioLayout &to, float gain) {
    const VYR_AudioFormat source = InOurOrder(from.format), destination = InOurOrder(to.format);
    const bool through_floats = source != destination || from.channels != to.channels || gain != 1;
    const bool swaps = through_floats || from.format != to.format;
    Map(from);
    if (swaps && Swapped(from.format)) Samples(SwapLoop(source), from.channels);
    if (through_floats) {
      if (source != VYR_AUDIO_F32) Samples(ToFloatLoop(source), from.channels);
      if (gain != 1) Add({.run = Amplify, .channels = from.channels, .gain = gain});
      if (from.channels != to.channels) Add({.run = MixChannels, .mix = ChannelConverter(from.channels, to.channels)});
      if (destination != VYR_AUDIO_F32) Samples(FromFloatLoop(destination), to.channels);
    }
    if (swaps && Swapped(to.format)) Samples(SwapLoop(destination), to.channels);
    Map(to);
  }

  void AddCopy(const AudioLayout &layout) {
    Add({.run = Copy, .channels = layout.channels, .sample_size = int(VYR_AUDIO_BYTESIZE(layout.format))});
  }
  void AddCopyInFront(const AudioLayout &layout) {
    AddCopy(layout);
    // The new copy moves from the end to the front, and the others keep their order.
    std::rotate(steps_, steps_ + count_ - 1, steps_ + count_);
  }
  int Count() const { return count_; }

  void Run(void *out, const void *in, int frames) const {
    alignas(32) float pieces[2][kPieceSamples];
    for (int i = 0; i < count_; ++i) {
      // Step i reads what step i - 1 left in the other buffer, so input and output of a step
      // differ. From two steps on, a piece of the source has been read completely before the
      // destination is written.
      void *next = i == count_ - 1 ? out : pieces[i % 2];
      steps_[i].run(steps_[i], next, in, frames);
      in = next;
    }
  }

 private:
  void Add(const Step &step) { steps_[count_++] = step; }
  void Samples(SampleLoop loop, int channels) { Add({.run = ConvertSamples, .channels = channels, .samples = loop}); }
  void Map(const AudioLayout &layout) {
    if (!layout.map) return;
    const int size = VYR_AUDIO_BYTESIZE(layout.format);
    Add({.run = size == 1   ? MapSamples<uint8_t>
                : size == 2 ? MapSamples<uint16_t>
                            : MapSamples<uint32_t>,
         .channels = layout.channels,
         .map = layout.map,
         .silence = VYR_GetSilenceValueForFormat(layout.format)});
  }

  // Room for the longest chain: two maps, two swaps, to and from floats, gain and mixing make 8,
  // and the two copies for alignment make 10.
  Step steps_[10];
  int count_ = 0;
};

bool Aligned(const void *data, VYR_AudioFormat format) {
  return reinterpret_cast<uintptr_t>(data) % VYR_AUDIO_BYTESIZE(format) == 0;
}

}  // namespace

void VYR_ConvertAudioChunk(int frames, const void *source, const AudioLayout &from, void *destination,
                           const AudioLayout &to, float gain) {
  Chain chain(from, to, gain);
  const size_t in_size = from.FrameSize(), out_size = to.FrameSize();
  // Without steps both layouts have the same frame size, and memmove allows the blocks to overlap.
  if (!chain.Count()) {
    memmove(destination, source, frames * in_size);
    return;
  }
  // Loops read aligned samples and write elsewhere.
  if (!Aligned(source, from.format) || (source == destination && chain.Count() == 1)) chain.AddCopyInFront(from);
  // The step before now writes to an aligned buffer on the stack, and memcpy brings the result to
  // the odd address.
  if (!Aligned(destination, to.format)) chain.AddCopy(to);

  // In place, what grows is converted from its end.
  const bool backwards = out_size > in_size;
  const int piece = kPieceSamples / std::max(from.channels, to.channels);
  for (int done = 0, count; done < frames; done += count) {
    count = std::min(piece, frames - done);
    // For 1000 stereo frames from S16 to F32 in place, the first piece is frames 488 to 999. It
    // writes from byte 3904 on, while the source still unread ends at byte 1952.
    const size_t first = backwards ? frames - done - count : done;
    chain.Run(static_cast<char *>(destination) + first * out_size, static_cast<const char *>(source) + first * in_size,
              count);
  }
}
