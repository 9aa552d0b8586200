// A WAVE file, as its decoder knows it. wav.cpp reads it, wav_track.cpp plays it.
#pragma once
#include "base/sample_codes.h"
#include "samples.h"

// A part of the data, played so many times; -1 for ever. Each begins in the file where the one before ends.
struct WavSegment {
  int64_t start;  // on the listener's clock
  int64_t first, frames, passes;
};

struct WavAudio {
  VYR_AudioSpec spec;
  ChannelLayout layout;
  int64_t start, length;  // of the data, in bytes
  SampleKind kind;        // of plain samples
  // ADPCM:
  bool is_ms, is_ima;
  int block_size, block_frames;
  uint8_t coefficients[256 * 4];
  int coefficient_sets;

  WavSegment *segments;
  size_t segment_count;
};

bool MIX_WAV_InitTrack(void *audio_state, VYR_IOStream *io, const VYR_AudioSpec *spec, VYR_PropertiesID props,
                       void **track_state);
bool MIX_WAV_Decode(void *track_state, VYR_AudioStream *stream);
bool MIX_WAV_Seek(void *track_state, int64_t frame);
void MIX_WAV_QuitTrack(void *track_state);
