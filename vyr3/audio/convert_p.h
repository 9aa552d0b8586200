// Formats and channel maps, and blocks of samples from one form to another. Nothing here has state: any thread.
#pragma once
#include <vyr3/audio.h>

#include <cstddef>

constexpr int kMaxAudioChannels = 8;

// ---- format.cpp ----

bool VYR_IsValidAudioFormat(VYR_AudioFormat format);  // one of the eight
bool operator==(const VYR_AudioSpec &a, const VYR_AudioSpec &b);
// The format itself, then the others, best first, then 0.
const VYR_AudioFormat *VYR_GetClosestAudioFormats(VYR_AudioFormat format);

// Null is the usual order. A copy is freed with VYR_FreeMemory.
int *VYR_CopyChannelMap(const int *map, int count);
bool VYR_ChannelMapsMatch(int channels, const int *a, const int *b);

// ---- samples.cpp: loops over samples in the machine's byte order; two blocks never overlap ----

using SampleLoop = void (*)(void *out, const void *in, int samples);
SampleLoop ToFloatLoop(VYR_AudioFormat format);    // for formats in the machine's order
SampleLoop FromFloatLoop(VYR_AudioFormat format);  // rounds to the nearest, clips
SampleLoop SwapLoop(VYR_AudioFormat format);

// ---- channels.cpp ----

using ChannelLoop = void (*)(float *out, const float *in, int frames);
ChannelLoop ChannelConverter(int from, int to);  // from one number of channels to another

// ---- convert.cpp ----

// How frames lie in memory. Entry i of a map names the channel that becomes channel i, -1 is silence.
struct AudioLayout {
  VYR_AudioFormat format;
  int channels;
  const int *map = nullptr;

  int FrameSize() const { return int(VYR_AUDIO_BYTESIZE(format)) * channels; }
};

// Converts frames at the same rate. source and destination may be the same buffer, with any alignment. Works in pieces
// on the stack: nothing is allocated.
void VYR_ConvertAudioChunk(int frames, const void *source, const AudioLayout &from, void *destination,
                           const AudioLayout &to, float gain);
