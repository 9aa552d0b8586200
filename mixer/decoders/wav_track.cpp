// WAVE files while they play: their loops, and ADPCM blocks. One thread a track.
#include <algorithm>

#include "base/errors.h"
#include "base/owner.h"
#include "base/stream.h"
#include "wav_p.h"

namespace {

struct WavTrack {
  const WavAudio *audio;
  VYR_IOStream *io;
  size_t segment;
  int64_t pass, done;  // passes of the segment, and frames of this one
  // ADPCM. The stream stands behind the block that was decoded last.
  uint8_t *block;
  int16_t *samples;
  int64_t block_number;  // -1: none, and only a seek finds one
  int used;              // frames of the block
};

bool DecodeBlock(WavTrack *track) {
  const WavAudio &audio = *track->audio;
  const size_t size = size_t(audio.block_size);
  track->block_number = -1;
  if (ReadUpTo(track->io, track->block, size) < size) return VYR_SetError("Invalid ADPCM header");
  const int channels = audio.spec.channels;
  if (audio.is_ima) return DecodeIMABlock(track->samples, track->block, audio.block_frames, channels), true;
  return DecodeMSBlock(track->samples, track->block, audio.block_frames, channels,
                       {audio.coefficients, audio.coefficient_sets}) ||
         VYR_SetError("Invalid MS ADPCM coefficient index in block header");
}

// To a frame of the file's data.
bool MoveTo(WavTrack *track, int64_t frame) {
  const WavAudio &audio = *track->audio;
  if (!audio.block_size) return SeekFrame(track->io, audio.start, frame, audio.kind.size * audio.spec.channels);
  const int64_t number = frame / audio.block_frames;
  if (number != track->block_number) {
    if (!SeekFrame(track->io, audio.start, number, audio.block_size) || !DecodeBlock(track)) return false;
    track->block_number = number;
  }
  track->used = int(frame % audio.block_frames);
  return true;
}

// Puts some of the next frames into the stream; returns how many.
int Put(WavTrack *track, VYR_AudioStream *stream, int64_t frames) {
  const WavAudio &audio = *track->audio;
  if (!audio.block_size) return PutFrames(stream, track->io, audio.kind, audio.spec, frames, audio.layout);
  if (track->block_number < 0) return 0;
  if (track->used == audio.block_frames) {
    const int64_t next = track->block_number + 1;
    if (!DecodeBlock(track)) return 0;
    track->block_number = next;
    track->used = 0;
  }
  const int count = int(std::min<int64_t>(frames, audio.block_frames - track->used));
  const int16_t *samples = track->samples + track->used * audio.spec.channels;
  track->used += count;
  return PutSamples(stream, samples, count, audio.spec, audio.layout) ? count : 0;
}

// Behind the last frame of a pass: to the next pass, or segment. False at the end.
bool Advance(WavTrack *track) {
  const WavAudio &audio = *track->audio;
  const WavSegment &segment = audio.segments[track->segment];
  if (segment.passes < 0 || track->pass + 1 < segment.passes) {
    if (!MoveTo(track, segment.first)) return false;
    ++track->pass;
  } else {
    if (track->segment + 1 == audio.segment_count) return false;
    ++track->segment;
    track->pass = 0;
  }
  track->done = 0;
  return true;
}

}  // namespace

bool MIX_WAV_InitTrack(void *audio_state, VYR_IOStream *io, const VYR_AudioSpec *, VYR_PropertiesID,
                       void **track_state) {
  auto audio = static_cast<const WavAudio *>(audio_state);
  WavTrack *track = AllocateRecord<WavTrack>();
  if (!track) return false;
  track->audio = audio;
  track->io = io;
  track->block_number = -1;
  if (audio->block_size) {
    const size_t samples = size_t(audio->block_frames) * size_t(audio->spec.channels);
    track->block = static_cast<uint8_t *>(VYR_AllocateMemory(size_t(audio->block_size)));
    track->samples = static_cast<int16_t *>(VYR_AllocateMemory(samples * sizeof(int16_t)));
    if (!track->block || !track->samples) return MIX_WAV_QuitTrack(track), false;
  }
  *track_state = track;
  return true;
}

void MIX_WAV_QuitTrack(void *track_state) {
  auto track = static_cast<WavTrack *>(track_state);
  VYR_FreeMemory(track->block);
  VYR_FreeMemory(track->samples);
  VYR_FreeMemory(track);
}

bool MIX_WAV_Decode(void *track_state, VYR_AudioStream *stream) {
  auto track = static_cast<WavTrack *>(track_state);
  const WavSegment *segments = track->audio->segments;
  while (track->done == segments[track->segment].frames)
    if (!Advance(track)) return false;
  const int count = Put(track, stream, segments[track->segment].frames - track->done);
  track->done += count;
  return count > 0;
}

bool MIX_WAV_Seek(void *track_state, int64_t frame) {
  auto track = static_cast<WavTrack *>(track_state);
  const WavAudio &audio = *track->audio;
  for (size_t i = 0; i < audio.segment_count; ++i) {
    const WavSegment &segment = audio.segments[i];
    if (!segment.frames || frame < segment.start) continue;
    const int64_t pass = (frame - segment.start) / segment.frames, offset = (frame - segment.start) % segment.frames;
    if (segment.passes >= 0 && pass >= segment.passes) continue;
    if (!MoveTo(track, segment.first + offset)) return false;
    track->segment = i;
    track->pass = segment.passes < 0 ? 0 : pass;
    track->done = offset;
    return true;
  }
  return (!frame && !track->done) || VYR_SetError("Seek past end of file");  // a file without frames begins at its end
}
