// Sounds whose every frame can be told by its value, and mixers to hear them with.
#pragma once
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>
#include <vyr3_mixer.h>

#include <vector>

using Samples = std::vector<float>;

constexpr int kRate = 48000;

struct MixerTest : testing::Test {
  MixerTest() { EXPECT_TRUE(MIX_Init()) << VYR_GetError(); }
  ~MixerTest() override { MIX_Quit(); }

  static MIX_Mixer *CreateMixer(int channels = 1, int freq = kRate) {
    const VYR_AudioSpec spec = {VYR_AUDIO_F32, channels, freq};
    MIX_Mixer *mixer = MIX_CreateMixer(&spec);
    EXPECT_TRUE(mixer) << VYR_GetError();
    return mixer;
  }
};

inline MIX_Audio *LoadSound(const Samples &samples, int channels = 1, int freq = kRate) {
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, channels, freq};
  MIX_Audio *audio = MIX_LoadRawAudio(nullptr, samples.data(), samples.size() * sizeof(float), &spec);
  EXPECT_TRUE(audio) << VYR_GetError();
  return audio;
}

// Frame i sounds as FrameValue(i).
inline float FrameValue(int frame) { return float(frame + 1) / 8192; }
inline Samples CountingSamples(int frames, int channels = 1) {
  Samples samples;
  for (int i = 0; i < frames * channels; ++i) samples.push_back(FrameValue(i / channels));
  return samples;
}

// A track that plays the sound. The track holds it alone.
inline MIX_Track *CreateTrack(MIX_Mixer *mixer, const Samples &samples, int channels = 1, int freq = kRate) {
  MIX_Track *track = MIX_CreateTrack(mixer);
  MIX_Audio *audio = LoadSound(samples, channels, freq);
  EXPECT_TRUE(MIX_SetTrackAudio(track, audio)) << VYR_GetError();
  MIX_DestroyAudio(audio);
  return track;
}

// The next frames of a mixer of floats; heard takes how many hold sound.
inline Samples Generate(MIX_Mixer *mixer, int frames, int *heard = nullptr) {
  VYR_AudioSpec spec;
  EXPECT_TRUE(MIX_GetMixerFormat(mixer, &spec));
  Samples samples(size_t(frames) * spec.channels, -9);
  const int length = MIX_Generate(mixer, samples.data(), int(samples.size() * sizeof(float)));
  EXPECT_GE(length, 0) << VYR_GetError();
  if (heard) *heard = length / VYR_AUDIO_FRAMESIZE(spec);
  return samples;
}
