// Mixers: what many tracks sound like together, for the application and on a device.
#include <atomic>
#include <cmath>
#include <random>

#include "mix_sounds.h"

namespace {

using Mixing = MixerTest;

// 64 tracks with gains, rates and fades of their own, and each sample of their sum in double precision.
TEST_F(Mixing, EqualsAPlainSum) {
  // A thousand frames more are heard than the tracks have, so that sound after their end shows up
  // too.
  constexpr int kTracks = 64, kFrames = 3000, kHeard = 4000, kChannels = 2;
  // The fixed seed gives the same tracks in every run. Each call of between moves it on, so
  // another order of the calls makes other tracks.
  std::mt19937 random(7);
  auto between = [&](double low, double high) { return std::uniform_real_distribution<>(low, high)(random); };
  MIX_Mixer *mixer = CreateMixer(kChannels);
  std::vector<double> sum(kHeard * kChannels);
  for (int t = 0; t < kTracks; ++t) {
    const bool half_rate = t % 4 == 3;  // the mixer must play these twice as fast
    // The fade is counted in frames of the track's own rate, before they are converted. At half
    // the rate 1500 frames last as long as 3000 of the mixer's.
    const int frames = kFrames / (half_rate ? 2 : 1), fade_in = int(between(0, 900));
    const float gain = float(between(0, 1.5));
    Samples samples;
    // Even at their loudest, 64 tracks of .01 with a gain of 1.5 add up to .96, so the sum stays
    // within full scale.
    for (int i = 0; i < frames * kChannels; ++i) samples.push_back(float(between(-.01, .01)));
    MIX_Track *track = CreateTrack(mixer, samples, kChannels, half_rate ? kRate / 2 : kRate);
    MIX_SetTrackGain(track, gain);
    VYR_PropertiesID options = VYR_CreateProperties();
    VYR_SetNumberProperty(options, MIX_PROP_PLAY_FADE_IN_FRAMES_NUMBER, fade_in);
    ASSERT_TRUE(MIX_PlayTrack(track, options));
    VYR_DestroyProperties(options);
    // What the main library makes of the rate is judged by its own tests.
    std::vector<float> faded = samples;
    // Frame 0 of a fade is silent and frame fade_in is the first at full gain. With a fade of 0
    // the condition is never true, so nothing is divided by zero.
    for (int i = 0; i < frames; ++i)
      for (int c = 0; c < kChannels; ++c)
        faded[i * kChannels + c] = float(double(samples[i * kChannels + c]) * (i < fade_in ? double(i) / fade_in : 1));
    if (half_rate) {
      const VYR_AudioSpec from = {VYR_AUDIO_F32, kChannels, kRate / 2}, to = {VYR_AUDIO_F32, kChannels, kRate};
      uint8_t *converted;
      int length;
      ASSERT_TRUE(VYR_ConvertAudioSamples(&from, reinterpret_cast<uint8_t *>(faded.data()), int(faded.size() * 4), &to,
                                          &converted, &length));
      // The length is in bytes, so it is added before the cast. The floats must be copied before
      // the buffer is freed.
      faded.assign(reinterpret_cast<float *>(converted), reinterpret_cast<float *>(converted + length));
      VYR_FreeMemory(converted);
    }
    for (size_t i = 0; i < faded.size(); ++i) sum[i] += double(faded[i]) * gain;
  }
  Samples heard;
  // Asks for 1, 3, 9, 27, 81, 243, 28 frames and so on, so that fades and ends fall anywhere
  // within a piece. 701 is prime, so the size never becomes 0 and the loop always gets on.
  for (int piece = 1; heard.size() < sum.size(); piece = piece * 3 % 701) {
    const int left = int(sum.size() - heard.size()) / kChannels;
    const Samples more = Generate(mixer, std::min(piece, left));
    heard.insert(heard.end(), more.begin(), more.end());
  }
  double worst = 0;
  for (size_t i = 0; i < sum.size(); ++i) worst = std::max(worst, std::fabs(heard[i] - sum[i]));
  // Near 1 neighbouring floats are about 6e-8 apart, which leaves the mixer only a few roundings.
  EXPECT_LT(worst, 2e-7);
  EXPECT_EQ(heard.back(), 0);
}

TEST_F(Mixing, TellsHowMuchItHeard) {
  MIX_Mixer *mixer = CreateMixer();
  MIX_Track *track = CreateTrack(mixer, Samples(1000, .5f));
  // Starts at -1 so that the 0 below must come from the mixer.
  int heard = -1;
  Generate(mixer, 100, &heard);
  EXPECT_EQ(heard, 0);
  // Faster than written it once told of more than there was, and of nothing when it had something left.
  for (float ratio : {1.f, 2.f, .5f, 1.37f}) {
    SCOPED_TRACE(ratio);
    EXPECT_TRUE(MIX_SetMixerFrequencyRatio(mixer, ratio));
    ASSERT_TRUE(MIX_PlayTrack(track, 0));
    int total = 0;
    // At half speed the 1000 frames last 2000, so 3000 reach behind the end at each ratio, and the
    // track has stopped before the next round plays it again.
    for (int i = 0; i < 3000; i += 30) {
      const Samples samples = Generate(mixer, 30, &heard);
      total += heard;
      for (int k = heard + 1; k < 30; ++k) ASSERT_NEAR(samples[k], 0, .1) << i + k;  // a step swings back a little
    }
    // At ratio 1 the count must be exact. At the others the resampler may be off by some frames:
    // 1.37 gives about 730.
    EXPECT_NEAR(total, 1000 / ratio, ratio == 1 ? 0 : 34);
  }
  float sample;
  EXPECT_EQ(MIX_Generate(mixer, &sample, 3), -1);  // less than a frame
  EXPECT_EQ(MIX_Generate(mixer, nullptr, 4), -1);
  // A ratio out of range is no error. It is brought into .01 to 100, and NAN ends up at the lower
  // end.
  EXPECT_TRUE(MIX_SetMixerFrequencyRatio(mixer, 1000));
  EXPECT_EQ(MIX_GetMixerFrequencyRatio(mixer), 100);
  EXPECT_TRUE(MIX_SetMixerFrequencyRatio(mixer, NAN));
  EXPECT_EQ(MIX_GetMixerFrequencyRatio(mixer), .01f);
}

// Writes down who was asked, and with what.
struct Diary {
  std::string names;
  Samples first;
  // The first sample is copied at once, as it shows how far the gains have been applied when this
  // callback is asked.
  void Add(char name, const float *samples) {
    names += name;
    first.push_back(samples[0]);
  }
};
// The letter is part of the type, which leaves the callback's data free for the diary. Thing lets
// one function serve tracks, groups and mixers.
template <char kName, class Thing>
void Note(void *diary, Thing *, const VYR_AudioSpec *, float *samples, int) {
  static_cast<Diary *>(diary)->Add(kName, samples);
}

TEST_F(Mixing, AddsUpGroupsAndAsksInOrder) {
  MIX_Mixer *mixer = CreateMixer();
  MIX_Track *voice = CreateTrack(mixer, Samples(1000, .25f)), *music = CreateTrack(mixer, Samples(1000, .125f));
  MIX_Group *group = MIX_CreateGroup(mixer);
  ASSERT_TRUE(MIX_SetTrackGroup(voice, group));
  EXPECT_TRUE(MIX_SetMasterGain(mixer, .5f));
  Diary diary;
  MIX_SetTrackRawCallback(voice, Note<'r', MIX_Track>, &diary);
  MIX_SetTrackCookedCallback(voice, Note<'c', MIX_Track>, &diary);
  MIX_SetTrackCookedCallback(music, Note<'m', MIX_Track>, &diary);
  MIX_SetGroupPostMixCallback(group, Note<'g', MIX_Group>, &diary);
  MIX_SetPostMixCallback(mixer, Note<'p', MIX_Mixer>, &diary);
  MIX_SetTrackGain(voice, 2);
  MIX_PlayTrack(voice, 0);
  MIX_PlayTrack(music, 0);
  // (.25 * 2 + .125) * .5 = .3125. All of these are exact in binary, so the floats can be compared
  // for equality.
  EXPECT_EQ(Generate(mixer, 10), Samples(10, .3125f));
  EXPECT_EQ(diary.names, "rcgmp");
  // Cooked samples have the track's gain but not the master gain: .25 * 2 = .5. The group is asked
  // after the master gain, so it sees .25, while the music's own callback still sees .125.
  EXPECT_EQ(diary.first, (Samples{.25f, .5f, .25f, .125f, .3125f}));

  // Without the group its track plays on.
  diary = {};
  MIX_DestroyGroup(group);
  EXPECT_EQ(Generate(mixer, 10), Samples(10, .3125f));
  EXPECT_EQ(diary.names, "rcmp");

  MIX_Mixer *other = CreateMixer();
  EXPECT_FALSE(MIX_SetTrackGroup(voice, MIX_CreateGroup(other)));
  EXPECT_STREQ(VYR_GetError(), "Track and group are not from the same MIX_Mixer.");
}

// Whoever changes the group in the middle of a pass is neither heard twice nor left out.
TEST_F(Mixing, LetsTracksChangeGroupsWhileItMixes) {
  struct Move {
    MIX_Track *track;
    MIX_Group *to;
  };
  MIX_Mixer *mixer = CreateMixer();
  MIX_Group *groups[3] = {MIX_CreateGroup(mixer), MIX_CreateGroup(mixer), MIX_CreateGroup(mixer)};
  MIX_Track *mover = CreateTrack(mixer, Samples(10000, .25f)), *moved = CreateTrack(mixer, Samples(10000, .5f));
  MIX_PlayTrack(mover, 0);
  MIX_PlayTrack(moved, 0);
  MIX_SetTrackGroup(mover, groups[1]);
  Move move = {moved, nullptr};
  MIX_SetTrackRawCallback(
      mover,
      [](void *data, MIX_Track *, const VYR_AudioSpec *, float *, int) {
        auto &move = *static_cast<Move *>(data);
        EXPECT_TRUE(MIX_SetTrackGroup(move.track, move.to));
      },
      &move);
  for (int i = 0; i < 30; ++i) {
    // i * i % 3 runs 0, 1, 1, 0, 1, 1, so the track goes back and forth between the first group
    // and the one of the track whose callback moves it.
    move.to = groups[i * i % 3];
    // If the moved track were left out this would be .25, and if it were mixed twice 1.25.
    ASSERT_EQ(Generate(mixer, 10), Samples(10, .75f)) << i;
  }
}

TEST_F(Mixing, KeepsResampledTracksWhole) {
  MIX_Mixer *mixer = CreateMixer();
  Samples tone;
  // 4410 samples at 44100 Hz are ten whole periods, so the end of one pass joins the start of the
  // next without a step.
  for (int i = 0; i < 4410; ++i) tone.push_back(float(std::sin(i * 2 * M_PI * 100 / 44100)));
  MIX_Track *track = CreateTrack(mixer, tone, 1, 44100);
  VYR_PropertiesID options = VYR_CreateProperties();
  VYR_SetNumberProperty(options, MIX_PROP_PLAY_LOOPS_NUMBER, 3);
  ASSERT_TRUE(MIX_PlayTrack(track, options));
  VYR_DestroyProperties(options);
  // Four times 4800 frames, to the last one.
  int total = 0, heard;
  // Goes on by 100 when nothing was heard, or the loop would never end once the track has stopped.
  for (int i = 0; i < 20000; i += heard ? heard : 100) {
    const Samples samples = Generate(mixer, 100, &heard);
    // The total runs on over all passes, so a frame lost or doubled at a seam shifts the rest. One
    // frame is up to .013 of a full swing, well above the tolerance of .001. The last ten frames
    // get more, as the resampler has nothing behind them.
    for (int k = 0; k < heard; ++k, ++total)
      ASSERT_NEAR(samples[k], std::sin(total * 2 * M_PI * 100 / 48000), total < 19190 ? 1e-3 : .1) << total;
  }
  EXPECT_NEAR(total, 19200, 1);
}

// ---- On a device ----

struct OnDevice : MixerTest {
  // The base has called MIX_Init by now, but no device is open yet, and that is when the driver is
  // chosen. The dummy one needs no sound hardware.
  OnDevice() {
    VYR_SetHintWithPriority("VYR_AUDIO_DRIVER", "dummy", VYR_HINT_OVERRIDE);
    VYR_SetHintWithPriority("VYR_AUDIO_DUMMY_TIMESCALE", "0.1", VYR_HINT_OVERRIDE);
  }
  // Gives up after 20000 waits of a millisecond, so a callback that never comes fails the test
  // instead of hanging it. The count is atomic because the device's thread raises it.
  static bool WaitFor(const std::atomic<int> &value, int wanted) {
    for (int i = 0; i < 20000 && value < wanted; ++i) VYR_Delay(1);
    return value >= wanted;
  }
};

void CountStops(void *count, MIX_Track *) { ++*static_cast<std::atomic<int> *>(count); }

TEST_F(OnDevice, PlaysAndEnds) {
  const VYR_AudioSpec wish = {VYR_AUDIO_S16, 2, 44100};
  for (const VYR_AudioSpec *spec : {&wish, static_cast<const VYR_AudioSpec *>(nullptr)}) {
    MIX_Mixer *mixer = MIX_CreateMixerDevice(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, spec);
    ASSERT_TRUE(mixer) << VYR_GetError();
    EXPECT_TRUE(VYR_WasInit(VYR_INIT_AUDIO));
    EXPECT_NE(VYR_GetNumberProperty(MIX_GetMixerProperties(mixer), MIX_PROP_MIXER_DEVICE_NUMBER, 0), 0);
    float sample[2];
    EXPECT_EQ(MIX_Generate(mixer, sample, 8), -1);
    EXPECT_STREQ(VYR_GetError(), "Can't use MIX_Generate with a MIX_Mixer from MIX_CreateMixerDevice");
    std::atomic<int> stops = 0;
    MIX_Track *track = CreateTrack(mixer, Samples(4000, .5f));
    MIX_SetTrackStoppedCallback(track, CountStops, &stops);
    EXPECT_TRUE(MIX_PlayTrack(track, 0));
    EXPECT_TRUE(WaitFor(stops, 1));
    EXPECT_TRUE(MIX_PlayTrack(track, 0));
    MIX_DestroyMixer(mixer);
    // The second play counts as stopped whether it ended by itself or was cut off by the end of
    // the mixer. The count must live until then, as the callback still writes to it.
    EXPECT_EQ(stops, 2);
    // The mixer started the audio subsystem and gives it back, so the next round starts without it
    // as well.
    EXPECT_FALSE(VYR_WasInit(VYR_INIT_AUDIO));
  }
}

// If the device took floats, its sound once went to the track as well.
TEST_F(OnDevice, KeepsItsStreamsForItself) {
  // No device mixer starts the audio subsystem here, so the test holds it itself until its streams
  // are gone.
  ASSERT_TRUE(VYR_Init(VYR_INIT_AUDIO)) << VYR_GetError();
  for (VYR_AudioFormat format : {VYR_AUDIO_F32, VYR_AUDIO_S16}) {
    const VYR_AudioSpec spec = {format, 1, kRate};
    MIX_Track *track = MIX_CreateTrack(CreateMixer());
    VYR_AudioStream *played = VYR_OpenAudioDeviceStream(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, &spec, nullptr, nullptr);
    VYR_AudioStream *recorded = VYR_OpenAudioDeviceStream(VYR_AUDIO_DEVICE_DEFAULT_RECORDING, &spec, nullptr, nullptr);
    EXPECT_FALSE(MIX_SetTrackAudioStream(track, played));
    EXPECT_STREQ(VYR_GetError(), "The stream already plays on a device");
    EXPECT_TRUE(MIX_SetTrackAudioStream(track, recorded)) << VYR_GetError();
    VYR_DestroyAudioStream(played);
    VYR_DestroyAudioStream(recorded);
  }
  VYR_QuitSubSystem(VYR_INIT_AUDIO);
}

// The device's own thread can't wait for itself: the next call of the application ends it.
TEST_F(OnDevice, EndsInItsOwnCallback) {
  MIX_Mixer *mixer = MIX_CreateMixerDevice(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, nullptr);
  std::atomic<int> calls = 0;
  MIX_SetPostMixCallback(
      mixer,
      [](void *calls, MIX_Mixer *mixer, const VYR_AudioSpec *, float *, int) {
        // All three calls come from the device's thread: the mixer is only marked to end, a new
        // one is refused, and so is MIX_Quit.
        MIX_DestroyMixer(mixer);
        EXPECT_FALSE(MIX_CreateMixerDevice(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, nullptr));
        MIX_Quit();
        ++*static_cast<std::atomic<int> *>(calls);
      },
      &calls);
  EXPECT_TRUE(WaitFor(calls, 1));
  EXPECT_GT(MIX_GetNumAudioDecoders(), 0);  // MIX_Quit was refused there
  // The callback may still be on its way back.
  for (int i = 0; i < 20000 && VYR_WasInit(VYR_INIT_AUDIO); ++i) VYR_Delay(1), MIX_GetNumAudioDecoders();
  EXPECT_FALSE(VYR_WasInit(VYR_INIT_AUDIO));
  EXPECT_EQ(calls, 1);
}

TEST_F(OnDevice, OutlivesTheMainLibrarysEnd) {
  MIX_Mixer *mixer = MIX_CreateMixerDevice(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, nullptr);
  MIX_Track *track = CreateTrack(mixer, Samples(100, .5f));
  EXPECT_TRUE(MIX_PlayTrack(track, 0));
  VYR_Quit();
  EXPECT_TRUE(MIX_StopTrack(track, 0));
  EXPECT_TRUE(VYR_Init(VYR_INIT_AUDIO));
  // The mixer's own use of audio ended with VYR_Quit. If it gave one back now, it would take the
  // one just started by the application.
  MIX_DestroyMixer(mixer);
  EXPECT_TRUE(VYR_WasInit(VYR_INIT_AUDIO));  // the application's own use of it
  VYR_QuitSubSystem(VYR_INIT_AUDIO);
}

}  // namespace
