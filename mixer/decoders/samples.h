// Plain samples in files, as several formats have them. One thread a stream.
#pragma once
#include "../decoder.h"

// How samples lie in a file, and how they are delivered.
struct SampleKind {
  VYR_AudioFormat format;                                        // what comes out
  int size;                                                      // bytes of one in the file
  void (*convert)(float *to, const uint8_t *from, int samples);  // null: they come out as they are
};
constexpr SampleKind PlainKind(VYR_AudioFormat format) { return {format, int(VYR_AUDIO_BYTESIZE(format)), nullptr}; }
extern const SampleKind kALawKind, kMuLawKind, kS24LEKind, kS24BEKind, kF64LEKind, kF64BEKind;

// Frames that are delivered in wider ones.
struct ChannelLayout {
  int channels;      // 0: they are delivered as they are
  int8_t places[8];  // of each channel in the file; -1: left out
};

// Whether streams can play it; false with an error.
bool CheckSoundSpec(const VYR_AudioSpec &spec);

// Puts samples into a stream whose source has this spec, or gets more channels by the layout.
bool PutSamples(VYR_AudioStream *to, const void *samples, int frames, const VYR_AudioSpec &spec,
                const ChannelLayout &layout);

// Reads up to so many frames, but no more than a few kilobytes, and puts them into the stream. Returns how many; 0 at
// the end.
int PutFrames(VYR_AudioStream *to, VYR_IOStream *io, const SampleKind &kind, const VYR_AudioSpec &spec, int64_t frames,
              const ChannelLayout &layout = {});

// Moves to a frame of those that begin at start; false with an error.
bool SeekFrame(VYR_IOStream *io, int64_t start, int64_t frame, int frame_size);

// ---- Files with all their samples in one row: the state of their audio, and a decoder's functions for them ----

struct RowOfSamples {
  SampleKind kind;
  VYR_AudioSpec spec;
  int64_t start, frames;  // at most; the file may end earlier
};
bool InitRowTrack(void *audio_state, VYR_IOStream *io, const VYR_AudioSpec *spec, VYR_PropertiesID props,
                  void **track_state);
bool DecodeRow(void *track_state, VYR_AudioStream *stream);
bool SeekRow(void *track_state, int64_t frame);
