// Playing tracks: every frame comes when it should.
#include <functional>
#include <map>
#include <string>
#include <utility>

#include "mix_sounds.h"

namespace {

using Options = std::map<std::string, double>;
// Turns short option names into a new set of properties, each name behind the mixer's common
// prefix. The caller has to destroy the set.
VYR_PropertiesID Make(const Options &options) {
  VYR_PropertiesID props = VYR_CreateProperties();
  for (const auto &[key, value] : options) {
    const std::string name = "VYR_mixer.play." + key;
    // A whole value goes in as a number, any other as a float: a fade_in_start_gain of 3 is stored
    // as a number, one of .5 as a float.
    value == int64_t(value) ? VYR_SetNumberProperty(props, name.c_str(), int64_t(value))
                            : VYR_SetFloatProperty(props, name.c_str(), float(value));
  }
  return props;
}
// The properties live only for the call, so the mixer must have read them by the time it returns.
// Tests read the error text after this, hence after the set is gone.
bool Play(MIX_Track *track, const Options &options = {}) {
  VYR_PropertiesID props = Make(options);
  const bool good = MIX_PlayTrack(track, props);
  VYR_DestroyProperties(props);
  return good;
}

// Frames first to end, each times a gain that goes evenly from `from` to `to`.
struct Part {
  // The frame at `end` is not played, and the gain stops one step short of `to`: {0, 4, 0, 1}
  // stands for frames 0 to 3 at gains 0, .25, .5 and .75.
  int first, end;
  float from = 1, to = 1;
};
// Strings the parts together in the order they are heard, so a loop is written as the same range
// again. `silence` adds that many zero frames at the end.
Samples Expected(const std::vector<Part> &parts, int silence = 0) {
  Samples samples;
  for (const Part &part : parts)
    for (int i = part.first; i < part.end; ++i)
      samples.push_back(FrameValue(i) *
                        (part.from + (part.to - part.from) * float(i - part.first) / float(part.end - part.first)));
  samples.resize(samples.size() + silence);
  return samples;
}
// `heard` may be longer than `expected`, but then the rest has to be silent; an empty `expected`
// thus asks for silence throughout. A failed ASSERT leaves only this helper, and the calling test
// goes on.
void ExpectSamples(const Samples &heard, const Samples &expected) {
  ASSERT_GE(heard.size(), expected.size());
  for (size_t i = 0; i < heard.size(); ++i)
    ASSERT_NEAR(heard[i], i < expected.size() ? expected[i] : 0, 1e-7) << "frame " << i;
}

using Playing = MixerTest;

TEST_F(Playing, FollowsItsOptionsToTheFrame) {
  struct Case {
    Options options;
    std::vector<Part> parts;
    // These frames count as playing, unlike the silence that a mixer gives once the track has
    // stopped.
    int silence;  // before it stops
  };
  const std::vector<Part> whole = {{0, 1000}};
  // `loops` counts the repeats after the first pass. Limits are places in the sound, not lengths:
  // from 5 ms up to 10 ms is frames 240 to 480, at 48 frames a millisecond. A limit in frames goes
  // before one in milliseconds, and negative values count as not given. Fades belong to the first
  // pass only, appended silence comes once after the last, and a start gain above 1 is held to 1.
  const Case cases[] = {
      {{}, whole, 0},
      {{{"loops", 2}}, {{0, 1000}, {0, 1000}, {0, 1000}}, 0},
      {{{"loops", 2}, {"max_frame", 600}, {"loop_start_frame", 200}}, {{0, 600}, {200, 600}, {200, 600}}, 0},
      {{{"start_frame", 990}, {"loops", 1}, {"loop_start_frame", 998}}, {{990, 1000}, {998, 1000}}, 0},
      {{{"max_frame", 600}, {"max_milliseconds", 1}}, {{0, 600}}, 0},
      {{{"max_milliseconds", 10}, {"start_millisecond", 5}}, {{240, 480}}, 0},
      {{{"max_milliseconds", -10}, {"start_millisecond", -5}, {"start_order", 3}}, whole, 0},
      {{{"fade_in_frames", 4}}, {{0, 4, 0, 1}, {4, 1000}}, 0},
      {{{"fade_in_frames", 500}, {"fade_in_start_gain", .5}, {"loops", 1}},
       {{0, 500, .5, 1}, {500, 1000}, {0, 1000}},
       0},
      {{{"fade_in_frames", 500}, {"fade_in_start_gain", 3}}, whole, 0},
      {{{"append_silence_frames", 300}, {"loops", 1}}, {{0, 1000}, {0, 1000}}, 300},
      {{{"append_silence_milliseconds", 1}}, whole, 48},
      {{{"append_silence_frames", 300}, {"max_frame", 600}, {"loops", 1}}, {{0, 600}, {0, 600}}, 300},
      // Once, these went round for ever within one buffer.
      {{{"loops", -1}, {"max_frame", 0}}, {}, 0},
      {{{"loops", -1}, {"max_frame", 500}, {"loop_start_frame", 700}}, {{0, 500}}, 0},
      {{{"loops", -1}, {"start_frame", 1000}, {"loop_start_frame", 1000}}, {}, 0},
  };
  // Small pieces put the ends of parts and fades at and between buffer borders. 5000 is more than
  // the longest case, 3000 frames, so there all loops must happen within one buffer.
  for (int piece : {1, 7, 256, 5000}) {
    for (const Case &c : cases) {
      SCOPED_TRACE(testing::Message() << "case " << &c - cases << " in pieces of " << piece);
      MIX_Mixer *mixer = CreateMixer();
      MIX_Track *track = CreateTrack(mixer, CountingSamples(1000));
      ASSERT_TRUE(Play(track, c.options)) << VYR_GetError();
      const Samples expected = Expected(c.parts, c.silence);
      Samples heard;
      size_t end = 0;
      // Goes on 500 frames past the expected end, so that anything played too long is heard as
      // well.
      while (heard.size() < expected.size() + 500) {
        int sounding;
        const Samples more = Generate(mixer, piece, &sounding);
        // Must come before the insert, while heard.size() is still where this piece begins.
        // Appended silence has to be included in `sounding`, or `end` would fall short of the
        // expected size.
        if (sounding) end = heard.size() + sounding;
        heard.insert(heard.end(), more.begin(), more.end());
        // With exactly all expected frames heard, the track may or may not have noticed its end,
        // so nothing is asked then.
        if (heard.size() < expected.size()) ASSERT_TRUE(MIX_TrackPlaying(track)) << heard.size();
      }
      ExpectSamples(heard, expected);
      EXPECT_EQ(end, expected.size());
      EXPECT_FALSE(MIX_TrackPlaying(track));
      MIX_DestroyMixer(mixer);
    }
  }
}

TEST_F(Playing, FadesOutFromWhereItIs) {
  MIX_Mixer *mixer = CreateMixer();
  MIX_Track *track = CreateTrack(mixer, CountingSamples(1000));
  // Plays `before` frames, then asks for a fade of `frames`. The fade is reported as a negative
  // count, still whole as nothing was mixed since. The 600 frames after it outlast each fade used
  // here, so they also show that the track stays silent.
  auto fade_out = [&](const Options &options, int before, int frames, const Samples &expected) {
    ASSERT_TRUE(Play(track, options));
    Generate(mixer, before);
    EXPECT_TRUE(MIX_StopTrack(track, frames));
    EXPECT_EQ(MIX_GetTrackFadeFrames(track), -frames);
    ExpectSamples(Generate(mixer, 600), expected);
    EXPECT_FALSE(MIX_TrackPlaying(track));
  };
  fade_out({}, 10, 4, Expected({{10, 14, 1, 0}}));
  fade_out({{"loops", -1}}, 10, 100, Expected({{10, 110, 1, 0}}));
  // A fade-out may not begin louder than the fade before it was: that would click.
  fade_out({{"fade_in_frames", 400}}, 100, 50, Expected({{100, 150, .25, 0}}));
  // The silence ends the track. Once, the sound came back after it.
  fade_out({{"append_silence_frames", 20}, {"halt_when_exhausted", 0}}, 10, 100, Expected({{10, 110, 1, 0}}));

  // A second stop takes over from the gain that the first has reached: 50 of 100 frames leave .5,
  // and the shorter fade goes from there to 0 in 10 frames.
  ASSERT_TRUE(Play(track));
  Generate(mixer, 100);
  MIX_StopTrack(track, 100);
  Generate(mixer, 50);
  MIX_StopTrack(track, 10);
  ExpectSamples(Generate(mixer, 20), Expected({{150, 160, .5, 0}}));
}

TEST_F(Playing, PausesSeeksAndTellsWhereItIs) {
  MIX_Mixer *mixer = CreateMixer();
  MIX_Track *track = CreateTrack(mixer, CountingSamples(1000));
  EXPECT_EQ(MIX_GetTrackRemaining(track), 0);
  ASSERT_TRUE(Play(track, {{"loops", 5}}));
  ExpectSamples(Generate(mixer, 100), Expected({{0, 100}}));
  EXPECT_TRUE(MIX_PauseTrack(track));
  EXPECT_TRUE(MIX_TrackPaused(track));
  ExpectSamples(Generate(mixer, 100), {});
  EXPECT_EQ(MIX_GetTrackPlaybackPosition(track), 100);
  // Only what is left of the current pass, 1000 - 100; the five loops to come are not counted.
  EXPECT_EQ(MIX_GetTrackRemaining(track), 900);
  EXPECT_TRUE(MIX_SetTrackPlaybackPosition(track, 950));
  EXPECT_TRUE(MIX_ResumeTrack(track));
  // The seek made during the pause holds after it: 50 frames are left before the end, then the
  // loop begins at 0 and uses up one of the five.
  ExpectSamples(Generate(mixer, 100), Expected({{950, 1000}, {0, 50}}));
  EXPECT_EQ(MIX_GetTrackLoops(track), 4);
  // Any negative count means endless, and reads back as -1.
  EXPECT_TRUE(MIX_SetTrackLoops(track, -7));
  EXPECT_EQ(MIX_GetTrackLoops(track), -1);
  EXPECT_TRUE(Play(track));  // drops what was to come
  ExpectSamples(Generate(mixer, 100), Expected({{0, 100}}));
  EXPECT_FALSE(MIX_SetTrackPlaybackPosition(track, -1));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'frames' is invalid");
  EXPECT_TRUE(MIX_StopTrack(track, 0));
  ExpectSamples(Generate(mixer, 100), {});
  EXPECT_EQ(MIX_GetTrackFadeFrames(track), 0);
}

// What a callback does to its own track in the middle of a pass.
struct Meddler {
  // Done at the next call only, then dropped; may be empty.
  std::function<void(MIX_Track *)> work;
  int calls = 0;
  void operator()(MIX_Track *track) {
    ++calls;
    // `work` is emptied before it runs, so a call that comes from within it finds nothing to do.
    // The function itself lives on in a temporary until it returns.
    if (work) std::exchange(work, nullptr)(track);
  }
  // The user data given with this callback, or with Mixed, must be the address of a Meddler that
  // outlives its use.
  static void Stopped(void *self, MIX_Track *track) { (*static_cast<Meddler *>(self))(track); }
  static void Mixed(void *self, MIX_Track *track, const VYR_AudioSpec *, float *, int) {
    (*static_cast<Meddler *>(self))(track);
  }
};

TEST_F(Playing, GoesOnWithoutAGapInTheStoppedCallback) {
  MIX_Mixer *mixer = CreateMixer();
  MIX_Track *track = CreateTrack(mixer, CountingSamples(300));
  MIX_Audio *next = LoadSound(CountingSamples(200), 1, kRate);
  Meddler meddler;
  MIX_SetTrackStoppedCallback(track, Meddler::Stopped, &meddler);
  ASSERT_TRUE(Play(track));
  meddler.work = [](MIX_Track *self) { EXPECT_TRUE(MIX_PlayTrack(self, 0)); };
  ExpectSamples(Generate(mixer, 400), Expected({{0, 300}, {0, 100}}));
  // The track is 100 frames into its second pass here. After the other 200 the callback swaps the
  // sound and starts it within the same buffer.
  meddler.work = [&](MIX_Track *self) {
    EXPECT_TRUE(MIX_SetTrackAudio(self, next));
    EXPECT_TRUE(MIX_PlayTrack(self, 0));
  };
  ExpectSamples(Generate(mixer, 500), Expected({{100, 300}, {0, 200}}));
  // Two ends of the first sound and one of `next`; the third call found no work left, so the track
  // stayed stopped.
  EXPECT_EQ(meddler.calls, 3);

  // A sound without a frame can't keep the pass for ever.
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, 1, kRate};
  // One byte is less than the four of a float sample, so the sound ends as soon as it starts, and
  // the callback below starts it again each time.
  MIX_Audio *empty = MIX_LoadRawAudio(nullptr, "?", 1, &spec);  // not even a sample
  MIX_SetTrackStoppedCallback(
      track, [](void *, MIX_Track *self) { MIX_PlayTrack(self, 0); }, nullptr);
  ASSERT_TRUE(MIX_SetTrackAudio(track, empty) && Play(track));
  ExpectSamples(Generate(mixer, 500), {});
  MIX_SetTrackStoppedCallback(track, nullptr, nullptr);
}

TEST_F(Playing, HearsItsCallbacksAtOnce) {
  struct Case {
    const char *name;
    std::function<void(MIX_Track *)> work;
    std::vector<Part> heard;
  };
  // The work is done at the first raw callback, with frames from 0 on already taken. A stop, seek
  // or restart throws these away, so "seek" is heard from 500 at once; a pause still lets them
  // through.
  const Case cases[] = {
      {"stop", [](MIX_Track *track) { MIX_StopTrack(track, 0); }, {}},
      {"fade out", [](MIX_Track *track) { MIX_StopTrack(track, 50); }, {{0, 50, 1, 0}}},
      {"pause at the end", [](MIX_Track *track) { MIX_PauseTrack(track); }, {{0, 1000}}},
      {"seek", [](MIX_Track *track) { MIX_SetTrackPlaybackPosition(track, 500); }, {{500, 1000}}},
      {"restart",
       [](MIX_Track *track) {
         Play(track, {{"start_frame", 900}});
       },
       {{900, 1000}}},
      {"take away", [](MIX_Track *track) { MIX_SetTrackAudio(track, nullptr); }, {}},
      {"destroy", MIX_DestroyTrack, {}},
      {"end all", [](MIX_Track *track) { MIX_DestroyMixer(MIX_GetTrackMixer(track)); }, {}},
  };
  for (const Case &c : cases) {
    SCOPED_TRACE(c.name);
    MIX_Mixer *mixer = CreateMixer();
    MIX_Track *track = CreateTrack(mixer, CountingSamples(1000));
    Meddler meddler{c.work};
    MIX_SetTrackRawCallback(track, Meddler::Mixed, &meddler);
    ASSERT_TRUE(Play(track));
    // Two of the cases have destroyed the track or the whole mixer by the time this returns, so
    // neither is touched afterwards.
    ExpectSamples(Generate(mixer, 1200), Expected(c.heard));
  }
}

TEST_F(Playing, KeepsInternalTracksForTheNextSounds) {
  MIX_Mixer *mixer = CreateMixer();
  // A sixteenth is exact in a float, and so is the sum of ten, .625; the checks below can ask for
  // equality.
  MIX_Audio *audio = LoadSound(Samples(100, .0625f));
  // 200 frames let all ten sounds end in each round, so the later rounds can take up tracks that
  // have been used.
  for (int round = 0; round < 3; ++round) {
    for (int i = 0; i < 10; ++i) EXPECT_TRUE(MIX_PlayAudio(mixer, audio));
    const Samples heard = Generate(mixer, 200);
    EXPECT_EQ(heard[0], .625f);
    EXPECT_EQ(heard[99], .625f);
    EXPECT_EQ(heard[100], 0);
  }
  MIX_PlayAudio(mixer, audio);
  MIX_DestroyAudio(audio);  // it plays to its end
  EXPECT_EQ(Generate(mixer, 100)[99], .0625f);
}

TEST_F(Playing, TakesAnApplicationsStream) {
  MIX_Mixer *mixer = CreateMixer();
  MIX_Track *track = MIX_CreateTrack(mixer);
  EXPECT_FALSE(Play(track));
  EXPECT_STREQ(VYR_GetError(), "No audio currently assigned to this track");
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, 1, kRate};
  VYR_AudioStream *stream = VYR_CreateAudioStream(&spec, &spec);
  const Samples samples = CountingSamples(300);
  // Puts frames `first` up to but without `end`; with one channel a frame is one sample, and the
  // length goes in bytes.
  auto put = [&](int first, int end) {
    VYR_PutAudioStreamData(stream, &samples[first], int((end - first) * sizeof(float)));
  };
  ASSERT_TRUE(MIX_SetTrackAudioStream(track, stream)) << VYR_GetError();
  EXPECT_EQ(MIX_GetTrackAudioStream(track), stream);
  EXPECT_FALSE(Play(track, {{"start_frame", 10}}));
  EXPECT_STREQ(VYR_GetError(), "Playing an input stream (not MIX_Audio) with a non-zero start position");
  put(0, 100);
  // With this off, a stream that runs dry gives silence and the track waits for more, rather than
  // stopping.
  ASSERT_TRUE(Play(track, {{"halt_when_exhausted", 0}}));
  ExpectSamples(Generate(mixer, 200), Expected({{0, 100}}));
  EXPECT_TRUE(MIX_TrackPlaying(track));
  put(100, 300);
  ExpectSamples(Generate(mixer, 100), Expected({{100, 200}}));
  EXPECT_FALSE(MIX_SetTrackPlaybackPosition(track, 0));
  EXPECT_STREQ(VYR_GetError(), "Can't seek a streaming track");
  // Starting again leaves what is queued in the stream: 100 of the last 200 frames were heard, and
  // it goes on with frame 200.
  ASSERT_TRUE(Play(track));  // from now on it stops at the end
  ExpectSamples(Generate(mixer, 200), Expected({{200, 300}}));
  EXPECT_FALSE(MIX_TrackPlaying(track));
  // Once, a fade waited for ever for an input that waits itself.
  ASSERT_TRUE(Play(track, {{"halt_when_exhausted", 0}}));
  put(0, 100);
  EXPECT_TRUE(MIX_StopTrack(track, 400));
  // The fade runs on while the input is dry. The 100 frames there take it from 1 to 1 - 100/400,
  // and after 300 in all 100 are left, which the next call uses up.
  ExpectSamples(Generate(mixer, 300), Expected({{0, 100, 1, .75}}));
  EXPECT_EQ(MIX_GetTrackFadeFrames(track), -100);
  Generate(mixer, 100);
  EXPECT_FALSE(MIX_TrackPlaying(track));
  // The track still exists, so it has to let go of the stream before that is destroyed.
  EXPECT_TRUE(MIX_SetTrackAudioStream(track, nullptr));
  VYR_DestroyAudioStream(stream);
}

}  // namespace
