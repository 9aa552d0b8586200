// Plain samples on their way from a file into a stream. See samples.h.
#include "samples.h"

#include <algorithm>
#include <iterator>

#include "base/errors.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "base/sample_codes.h"
#include "base/stream.h"

// ---- Kinds ----

using FloatExpansion = std::array<float, 256>;
// Worked out by the compiler, so expanding a byte is one look into a table. 32767 becomes 1.
static constexpr FloatExpansion MakeFloats(const ByteExpansion &samples) {
  FloatExpansion floats = {};
  for (int i = 0; i < 256; ++i) floats[i] = float(samples[i]) / 32767;
  return floats;
}
static constexpr FloatExpansion kALawFloats = MakeFloats(kALaw), kMuLawFloats = MakeFloats(kMuLaw);

// The table is part of the type, which gives each one a plain function that fits into a
// SampleKind.
template <const FloatExpansion &table>
static void Expand(float *to, const uint8_t *from, int samples) {
  for (int i = 0; i < samples; ++i) to[i] = table[from[i]];
}

template <int low, int high>
static void ConvertS24(float *to, const uint8_t *from, int samples) {
  // The three bytes go to the top of 32 bits, where the sign falls into place, and are scaled by
  // 2^-31. The little-endian bytes 00 00 C0 become 0xC0000000, which is -0.5.
  for (int i = 0; i < samples; ++i, from += 3)
    to[i] = float(int32_t(uint32_t(from[high]) << 24 | from[1] << 16 | from[low] << 8)) * 0x1p-31f;
}

template <uint64_t (*read)(const void *)>
static void ConvertF64(float *to, const uint8_t *from, int samples) {
  // Held within a float's range first, since converting a larger double is undefined.
  for (int i = 0; i < samples; ++i) to[i] = float(std::clamp(std::bit_cast<double>(read(from + 8 * i)), -3e38, 3e38));
}

// In each kind: the format after conversion, the bytes of a sample in the file, and the
// conversion.
const SampleKind kALawKind = {VYR_AUDIO_F32, 1, Expand<kALawFloats>};
const SampleKind kMuLawKind = {VYR_AUDIO_F32, 1, Expand<kMuLawFloats>};
const SampleKind kS24LEKind = {VYR_AUDIO_F32, 3, ConvertS24<0, 2>};
const SampleKind kS24BEKind = {VYR_AUDIO_F32, 3, ConvertS24<2, 0>};
const SampleKind kF64LEKind = {VYR_AUDIO_F32, 8, ConvertF64<ReadU64LE>};
const SampleKind kF64BEKind = {VYR_AUDIO_F32, 8, ConvertF64<ReadU64BE>};

// ---- Reading ----

bool CheckSoundSpec(const VYR_AudioSpec &spec) {
  // Arrays with 8 places for channels, as in looped.cpp, rely on this limit.
  if (spec.channels < 1 || spec.channels > 8) return VYR_SetError("%d channels can't be played", spec.channels);
  // With more, which only damage asks for, each frame that is heard would take thousands of the file's.
  constexpr int kHighestRate = 10'000'000;
  return (spec.freq > 0 && spec.freq <= kHighestRate) || VYR_SetError("%d frames a second can't be played", spec.freq);
}

template <class Sample>
static void Spread(void *to, const void *from, int frames, int channels, const ChannelLayout &layout) {
  auto out = static_cast<Sample *>(to);
  auto in = static_cast<const Sample *>(from);
  // A channel with a negative place is left out. Places that no channel has keep what the buffer
  // held.
  for (; frames; --frames, out += layout.channels, in += channels)
    for (int i = 0; i < channels; ++i)
      if (layout.places[i] >= 0) out[layout.places[i]] = in[i];
}

bool PutSamples(VYR_AudioStream *to, const void *samples, int frames, const VYR_AudioSpec &spec,
                const ChannelLayout &layout) {
  const int frame_size = VYR_AUDIO_FRAMESIZE(spec);
  // Without a layout the samples go on as they are, and the stream keeps its format.
  if (!layout.channels) return VYR_PutAudioStreamData(to, samples, frames * frame_size);

  const VYR_AudioSpec wide = {spec.format, layout.channels, spec.freq};
  const int wide_size = VYR_AUDIO_FRAMESIZE(wide);
  auto from = static_cast<const uint8_t *>(samples);
  alignas(8) uint8_t buffer[4096];
  if (!VYR_SetAudioStreamFormat(to, &wide, nullptr)) return false;
  for (int count; frames; frames -= count, from += count * frame_size) {
    // As many wide frames as the buffer holds: 170 with six channels of 4 bytes.
    count = std::min(frames, int(sizeof buffer) / wide_size);
    // Silence isn't 0 in each format; for unsigned bytes it is the middle, 0x80.
    memset(buffer, VYR_GetSilenceValueForFormat(spec.format), size_t(count * wide_size));
    // Samples are moved and not changed, so their size is enough to choose by.
    const auto spread = VYR_AUDIO_BYTESIZE(spec.format) == 1   ? Spread<uint8_t>
                        : VYR_AUDIO_BYTESIZE(spec.format) == 2 ? Spread<uint16_t>
                                                               : Spread<uint32_t>;
    spread(buffer, from, count, spec.channels, layout);
    if (!VYR_PutAudioStreamData(to, buffer, count * wide_size)) return false;
  }
  return true;
}

// spec has the file's channels, but the format that the samples have after conversion. Returns the
// frames put; 0 stands for the end as well as for an error.
int PutFrames(VYR_AudioStream *to, VYR_IOStream *io, const SampleKind &kind, const VYR_AudioSpec &spec, int64_t frames,
              const ChannelLayout &layout) {
  alignas(8) uint8_t read[8192];
  float converted[2048];
  const int frame_size = kind.size * spec.channels;
  // Samples that fit both arrays: 2048 of 3 bytes, as converted is the limit, but 1024 of 8 bytes,
  // as read is.
  const int room = std::min(int(sizeof read) / kind.size, kind.convert ? int(std::size(converted)) : int(sizeof read));
  const int wanted = int(std::min<int64_t>(frames, room / spec.channels));
  // Nothing is left, or frames was negative.
  if (wanted <= 0) return 0;
  const int size = int(ReadUpTo(io, read, size_t(wanted * frame_size))), got = size / frame_size;
  // What follows a read that ended early begins with a whole frame.
  if (size % frame_size && VYR_SeekIO(io, -(size % frame_size), VYR_IO_SEEK_CURRENT) < 0) return 0;
  // Converts whole frames; the rest of a torn one was given back above.
  if (kind.convert) kind.convert(converted, read, got * spec.channels);
  const void *samples = kind.convert ? static_cast<void *>(converted) : read;
  return got && PutSamples(to, samples, got, spec, layout) ? got : 0;
}

bool SeekFrame(VYR_IOStream *io, int64_t start, int64_t frame, int frame_size) {
  int64_t place;
  // A place beyond 64 bits lies behind the end of whatever file. Success doesn't prove that the
  // frame exists: callers check that themselves.
  if (!CheckedMultiply<int64_t>(frame, frame_size, &place) || !CheckedAdd(place, start, &place))
    return VYR_SetError("Seek past end of file");
  return VYR_SeekIO(io, place, VYR_IO_SEEK_START) >= 0;
}

// ---- Rows ----

namespace {
// Points to the row in the audio's state, which must outlive the track.
struct RowTrack {
  const RowOfSamples *row;
  VYR_IOStream *io;
  int64_t next;
};
}  // namespace

bool InitRowTrack(void *audio_state, VYR_IOStream *io, const VYR_AudioSpec *, VYR_PropertiesID, void **track_state) {
  RowTrack *track = AllocateRecord<RowTrack>();
  if (!track) return false;
  *track = {static_cast<const RowOfSamples *>(audio_state), io, 0};
  *track_state = track;
  return true;
}

bool DecodeRow(void *track_state, VYR_AudioStream *stream) {
  auto track = static_cast<RowTrack *>(track_state);
  const RowOfSamples &row = *track->row;
  // The frames that are left bound the read, so what follows the row in the file isn't played as
  // sound. At the end they are 0, and so is done.
  const int done = PutFrames(stream, track->io, row.kind, row.spec, row.frames - track->next);
  track->next += done;
  return done > 0;
}

bool SeekRow(void *track_state, int64_t frame) {
  auto track = static_cast<RowTrack *>(track_state);
  const RowOfSamples &row = *track->row;
  // The frame right behind the last is allowed; decoding there ends at once.
  if (frame > row.frames) return VYR_SetError("Seek past end of file");
  if (!SeekFrame(track->io, row.start, frame, row.kind.size * row.spec.channels)) return false;
  // Set after the stream has moved, so a failed seek leaves the count as it was.
  track->next = frame;
  return true;
}
