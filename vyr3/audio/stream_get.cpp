// Getting data out of a stream: run by run, resampled and converted in pieces that fit the cache. The stream's lock is
// held, also by the get callback and while buffers are handed back.
#include <algorithm>
#include <climits>

#include "audio_p.h"
#include "base/numbers.h"
#include "resample_p.h"

namespace {

// Fixed point with 32 fraction bits: 1.5 frames is 0x180000000, so a shift right by 32 gives the
// whole frames.
constexpr int64_t kOneFrame = int64_t(1) << 32;  // in positions and steps

// The stream's frequency ratio counts as part of the source rate: at ratio 2, a run of 48000 Hz is
// treated as 96000 Hz. A tiny ratio could bring the rate down to 0, hence the minimum of 1.
uint64_t StepFrom(const VYR_AudioStream *stream, int freq) {
  int rate = SaturateToInt<int>(float(freq) * stream->frequency_ratio);
  return VYR_GetResampleRate(std::max(rate, 1), stream->destination.spec.freq);
}

// Even at equal rates a position other than zero needs the resampler, since a plain copy cannot
// start between two frames.
bool NeedsResampling(uint64_t step, int64_t position) { return step != kOneFrame || position; }

// How many frames a run can yield now. Moves position past them, to where the next run begins when this one is
// complete.
int64_t RunFrames(const VYR_AudioStream *stream, const AudioRun *run, int64_t *position) {
  const uint64_t step = StepFrom(stream, run->freq);
  int64_t frames = run->frames;
  // An open run holds its last kMarginFrames back, because the resampler also looks at frames
  // after the current one. A flushed run gives up all its frames.
  if (NeedsResampling(step, *position))
    frames = VYR_GetResamplerOutputFrameCount(run->flushed ? frames : frames - kMarginFrames, step, position);
  if (run->flushed) *position = 0;
  return frames;
}

// Works on a copy of the position, handed from run to run, so that asking changes nothing in the
// stream.
int64_t AvailableFrames(const VYR_AudioStream *stream, int64_t *position) {
  int64_t frames = 0;
  *position = stream->resampler_position;
  for (const AudioRun *run = stream->queue.first; run && frames < INT_MAX; run = run->next)
    frames += RunFrames(stream, run, position);
  return std::min<int64_t>(frames, INT_MAX);
}

int ToBytes(int64_t frames, const VYR_AudioSpec &spec) {
  return int(std::min<int64_t>(frames * VYR_AUDIO_FRAMESIZE(spec), INT_MAX));
}

// Asks the application for what is missing.
void CallBack(VYR_AudioStream *stream, int frames) {
  int64_t position;
  // Both amounts start as destination frames; when resampling they are turned into source frames
  // below, as the application supplies data in the source format.
  int64_t missing = std::max<int64_t>(frames - AvailableFrames(stream, &position), 0), wanted = frames;
  const VYR_AudioSpec &source = stream->source.spec;
  const uint64_t step = StepFrom(stream, source.freq);
  if (NeedsResampling(step, position)) {
    const AudioRun *last = stream->queue.last;
    if (!last || last->flushed) position += kMarginFrames * kOneFrame;  // a new run holds some frames back
    if (missing) missing = VYR_GetResamplerInputFrameCount(missing, step, position);
    wanted = VYR_GetResamplerInputFrameCount(wanted, step, position);
  }
  stream->get_callback(stream->get_userdata, stream, ToBytes(missing, source), ToBytes(wanted, source));
}

// Makes some of the next frames, at most `frames`, and returns how many. The first run can yield that many.
int ResampleFrames(VYR_AudioStream *stream, uint8_t *out, const AudioLayout &layout, int frames, float gain) {
  constexpr int kInputSamples = 2048, kOutputSamples = 1024;
  const AudioRun *run = stream->queue.first;
  const uint64_t step = StepFrom(stream, run->freq);
  // Resampling is done with the smaller channel count: going from 2 to 6 channels it handles 2 and
  // the conversion at the end spreads them, going from 6 to 2 it gets only 2 to begin with.
  const int channels = std::min(run->layout.channels, layout.channels);

  int64_t &position = stream->resampler_position;
  // A step above one frame can leave the position beyond the input already used. At 2.5 frames,
  // two are skipped and 0.5 stays.
  if (position >= kOneFrame) {
    SkipAudioFrames(&stream->queue, position >> 32);
    position %= kOneFrame;
  }

  // Floats that need no remapping go straight into the caller's buffer if it is aligned for them.
  // This also lifts the limit set by the size of `output`.
  const bool direct = layout.format == VYR_AUDIO_F32 && layout.channels == channels && !layout.map &&
                      reinterpret_cast<uintptr_t>(out) % sizeof(float) == 0;

  const int64_t room = kInputSamples / channels - 2 * kMarginFrames;
  // The last output frame must start inside the room left between the margins. With room 1000,
  // step 2 and position 0 this gives 499 + 1 = 500 frames, the last one at input frame 998.
  const int64_t fitting = int64_t((room * kOneFrame - 1 - position) / step) + 1;
  frames = int(std::min<int64_t>({frames, fitting, direct ? frames : kOutputSamples / channels}));
  const int needed = int(VYR_GetResamplerInputFrameCount(frames, step, position));

  float input[kInputSamples], output[kOutputSamples];
  ReadWithMargins(&stream->queue, needed, input, channels, gain);
  float *resampled = direct ? reinterpret_cast<float *>(out) : output;
  VYR_ResampleAudio(channels, input + kMarginFrames * channels, resampled, frames, step, position);
  // The gain was already passed to ReadWithMargins, so it is 1 here; otherwise it would count
  // twice.
  if (!direct) VYR_ConvertAudioChunk(frames, output, {VYR_AUDIO_F32, channels}, out, layout, 1);
  // Makes the position relative to the first frame not yet used: from 0, one output frame at step
  // 1.5 that used one input frame leaves 0.5.
  position += int64_t(frames * step) - needed * kOneFrame;
  return frames;
}

int GetFrames(VYR_AudioStream *stream, uint8_t *out, int frames, float gain) {
  const VYR_AudioSpec &spec = stream->destination.spec;
  const AudioLayout layout = {spec.format, spec.channels, stream->destination.map};
  int done = 0;
  while (const AudioRun *run = done < frames ? stream->queue.first : nullptr) {
    // RunFrames moves the position it is given, while ResampleFrames still needs the old one in
    // the stream, so this is a copy.
    int64_t position = stream->resampler_position;
    const bool resample = NeedsResampling(StepFrom(stream, run->freq), position);
    int count = int(std::min<int64_t>(RunFrames(stream, run, &position), frames - done));
    if (count > 0) {
      uint8_t *to = out + size_t(done) * layout.FrameSize();
      // May make fewer frames than asked because of its small buffers; the loop then comes back to
      // the same run.
      if (resample)
        count = ResampleFrames(stream, to, layout, count, gain);
      else
        VYR_ReadFromAudioQueue(&stream->queue, count, to, layout, gain);
      done += count;
    } else if (run->flushed) {
      // The run is used up. The position must not leak into the next run, which may have another
      // rate.
      stream->resampler_position = 0;
      PopAudioRun(&stream->queue);
    } else {
      break;  // the rest is still to come
    }
  }
  return done;
}

}  // namespace

bool HasBothFormats(const VYR_AudioStream *stream) {
  if (!stream->source.spec.format) return VYR_SetError("Stream has no source format");
  return stream->destination.spec.format || VYR_SetError("Stream has no destination format");
}

int GetAvailable(const VYR_AudioStream *stream) {
  int64_t position;
  return HasBothFormats(stream) ? ToBytes(AvailableFrames(stream, &position), stream->destination.spec) : 0;
}

int VYR_GetAudioStreamAvailable(VYR_AudioStream *stream) {
  StreamUse use(stream);
  return use ? GetAvailable(stream) : (InvalidParameter("stream"), -1);
}

int GetData(VYR_AudioStream *stream, void *buffer, int length, float gain) {
  // Must come first: without a destination format there is no frame size to divide by.
  if (!HasBothFormats(stream)) return -1;
  if (stream->get_callback) CallBack(stream, length / VYR_AUDIO_FRAMESIZE(stream->destination.spec));
  const int frame_size = VYR_AUDIO_FRAMESIZE(stream->destination.spec);  // the callback may have changed it
  const int done = GetFrames(stream, static_cast<uint8_t *>(buffer), length / frame_size, gain * stream->gain);
  ReleaseFinishedBlocks(&stream->queue);
  // Only whole frames are delivered: 10 bytes asked for with frames of 4 bytes give at most 8.
  return done * frame_size;
}

int VYR_GetAudioStreamDataWithGain(VYR_AudioStream *stream, void *buffer, int length, float gain) {
  if (!stream) return InvalidParameter("stream"), -1;
  if (!buffer) return InvalidParameter("buf"), -1;
  if (length < 0) return InvalidParameter("len"), -1;
  // An empty request ends here, before the callback could be asked for data.
  if (!length) return 0;
  StreamUse use(stream);
  return use ? GetData(stream, buffer, length, gain) : (InvalidParameter("stream"), -1);
}

int VYR_GetAudioStreamData(VYR_AudioStream *stream, void *buffer, int length) {
  return VYR_GetAudioStreamDataWithGain(stream, buffer, length, 1);
}
