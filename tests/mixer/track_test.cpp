// Tracks: their inputs, places, tags and times.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <future>
#include <set>
#include <string>
#include <utility>

#include "mix_sounds.h"
#include "tests/sweep.h"

namespace {

using Tracks = MixerTest;

// A file of the application that tells when it is closed.
struct CountedFile {
  std::vector<uint8_t> bytes;
  size_t position = 0;
  int closes = 0;
  size_t most = SIZE_MAX;            // bytes that the next read gives; it fails then
  std::function<void()> before_use;  // what happens while somebody waits for it

  VYR_IOStream *Open() {
    VYR_IOStreamInterface functions;
    VYR_INIT_INTERFACE(&functions);
    functions.size = [](void *self) { return int64_t(static_cast<CountedFile *>(self)->bytes.size()); };
    functions.seek = [](void *data, int64_t offset, int whence) {
      auto *self = static_cast<CountedFile *>(data);
      if (self->before_use) self->before_use();
      const int64_t from[] = {0, int64_t(self->position), int64_t(self->bytes.size())};
      return int64_t(self->position = size_t(std::clamp<int64_t>(from[whence] + offset, 0, from[2])));
    };
    functions.read = [](void *data, void *buffer, size_t size, VYR_IOStatus *status) {
      auto *self = static_cast<CountedFile *>(data);
      if (self->before_use) self->before_use();
      if (self->most < size) *status = VYR_IO_STATUS_ERROR;
      size = std::min({size, std::exchange(self->most, SIZE_MAX), self->bytes.size() - self->position});
      std::copy_n(&self->bytes[self->position], size, static_cast<uint8_t *>(buffer));
      self->position += size;
      return size;
    };
    functions.close = [](void *self) { return ++static_cast<CountedFile *>(self)->closes, true; };
    return VYR_OpenIO(&functions, this);
  }
};

TEST_F(Tracks, ReadFilesAndCloseThemInTime) {
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, 1, kRate};
  const Samples samples = CountingSamples(2000);
  MIX_Mixer *mixer = CreateMixer();
  MIX_Track *track = MIX_CreateTrack(mixer);
  CountedFile file;
  auto *bytes = reinterpret_cast<const uint8_t *>(samples.data());
  file.bytes.assign(bytes, bytes + samples.size() * sizeof(float));

  ASSERT_TRUE(MIX_SetTrackRawIOStream(track, file.Open(), &spec, true)) << VYR_GetError();
  EXPECT_EQ(MIX_GetTrackAudio(track), nullptr);
  EXPECT_TRUE(MIX_PlayTrack(track, 0));
  EXPECT_EQ(Generate(mixer, 100), Samples(samples.begin(), samples.begin() + 100));
  EXPECT_EQ(file.closes, 0);
  EXPECT_TRUE(MIX_SetTrackAudio(track, nullptr));
  EXPECT_EQ(file.closes, 1);

  // The application's own file isn't read once it has left the track: then it may be gone.
  VYR_IOStream *own = file.Open();
  ASSERT_TRUE(MIX_SetTrackRawIOStream(track, own, &spec, false)) << VYR_GetError();
  MIX_PlayTrack(track, 0);
  EXPECT_EQ(Generate(mixer, 100)[99], samples[99]);
  MIX_SetTrackRawCallback(
      track, [](void *, MIX_Track *self, const VYR_AudioSpec *, float *, int) { MIX_DestroyTrack(self); }, nullptr);
  Generate(mixer, 100);
  VYR_CloseIO(own);
  EXPECT_EQ(file.closes, 2);

  // Failures close what they were given, if asked to.
  track = MIX_CreateTrack(mixer);
  EXPECT_FALSE(MIX_SetTrackRawIOStream(track, file.Open(), nullptr, true));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'spec' is invalid");
  EXPECT_FALSE(MIX_SetTrackIOStream(track, file.Open(), true)) << "counting floats aren't a file of any kind";
  EXPECT_FALSE(MIX_SetTrackIOStream(nullptr, file.Open(), true));
  EXPECT_EQ(file.closes, 5);

  const VYR_AudioSpec odd = {0x3039, 1, kRate};
  EXPECT_FALSE(MIX_LoadRawAudio(mixer, samples.data(), 100, &odd)) << "there is no such format";

  // A sound that stayed in its file can't be played without it.
  VYR_PropertiesID props = VYR_CreateProperties();
  VYR_SetPointerProperty(props, MIX_PROP_AUDIO_LOAD_IOSTREAM_POINTER, own = file.Open());
  VYR_SetBooleanProperty(props, MIX_PROP_AUDIO_LOAD_ONDEMAND_BOOLEAN, true);
  VYR_SetBooleanProperty(props, MIX_PROP_AUDIO_LOAD_SKIP_METADATA_TAGS_BOOLEAN, true);
  VYR_SetStringProperty(props, MIX_PROP_AUDIO_DECODER_STRING, "RAW");
  VYR_SetNumberProperty(props, MIX_PROP_DECODER_FORMAT_NUMBER, spec.format);
  VYR_SetNumberProperty(props, MIX_PROP_DECODER_CHANNELS_NUMBER, spec.channels);
  VYR_SetNumberProperty(props, MIX_PROP_DECODER_FREQ_NUMBER, spec.freq);
  MIX_Audio *audio = MIX_LoadAudioWithProperties(props);
  VYR_DestroyProperties(props);
  ASSERT_TRUE(audio) << VYR_GetError();
  EXPECT_FALSE(MIX_SetTrackAudio(track, audio));
  EXPECT_FALSE(MIX_PlayAudio(mixer, audio));
  VYR_CloseIO(own);
}

// The channels once changed places behind a read that ended in the midst of a frame.
TEST_F(Tracks, KeepTheirSidesWhenAReadEndsEarly) {
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, 2, kRate};
  Samples samples;
  for (int i = 0; i < 4000; ++i) samples.insert(samples.end(), {.5f, -.25f});
  MIX_Mixer *mixer = CreateMixer(2);
  MIX_Track *track = MIX_CreateTrack(mixer);
  CountedFile file;
  auto *bytes = reinterpret_cast<const uint8_t *>(samples.data());
  file.bytes.assign(bytes, bytes + samples.size() * sizeof(float));
  ASSERT_TRUE(MIX_SetTrackRawIOStream(track, file.Open(), &spec, true)) << VYR_GetError();
  EXPECT_TRUE(MIX_PlayTrack(track, 0));
  file.most = 1004;
  EXPECT_EQ(Generate(mixer, 4000), samples);
  MIX_DestroyTrack(track);  // before its file goes
}

// While one track's file is slow, others go on: nobody may hold a lock that they need.
TEST_F(Tracks, LetOthersPlayWhileTheirFileIsSlow) {
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, 1, kRate};
  MIX_Mixer *mixer = CreateMixer();
  MIX_Track *other = CreateTrack(mixer, Samples(100000, .25f)), *track = MIX_CreateTrack(mixer);
  MIX_PlayTrack(other, 0);
  CountedFile first, next;
  first.bytes.resize(4000);
  next.bytes.resize(4000);
  int waits = 0;
  auto mix_elsewhere = [&] {
    auto mixed = std::async(std::launch::async, [&] { return Generate(mixer, 10); });
    ++waits;
    if (mixed.wait_for(std::chrono::seconds(20)) == std::future_status::ready)
      EXPECT_EQ(mixed.get(), Samples(10, .25f));
    else
      std::abort();  // it waits for ever
  };
  auto meanwhile = [&](CountedFile &file, auto call) {
    waits = 0;
    file.before_use = mix_elsewhere;
    EXPECT_TRUE(call()) << VYR_GetError();
    file.before_use = nullptr;
    EXPECT_GT(waits, 0);
  };
  meanwhile(first, [&] { return MIX_SetTrackRawIOStream(track, first.Open(), &spec, true); });
  EXPECT_TRUE(MIX_PlayTrack(track, 0));
  Generate(mixer, 10);
  meanwhile(first, [&] { return MIX_SetTrackPlaybackPosition(track, 500); });
  meanwhile(first, [&] { return MIX_PlayTrack(track, 0); });
  meanwhile(next, [&] { return MIX_SetTrackRawIOStream(track, next.Open(), &spec, true); });
  MIX_DestroyTrack(track);  // before its files go
}

// A mixer that mixes all the time once let others in by chance only, after any number of passes.
TEST_F(Tracks, AreLockedAndPausedBesideABusyMixer) {
  constexpr int kPass = 100, kTries = 15;
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, 1, kRate};
  MIX_Mixer *mixer = CreateMixer();
  MIX_Audio *tone = MIX_CreateSineWaveAudio(mixer, 440, .1f, -1);
  MIX_Track *other = MIX_CreateTrack(mixer), *track = MIX_CreateTrack(mixer);
  MIX_SetTrackAudio(other, tone);
  for (int i = 0; i < 60; ++i) MIX_PlayAudio(mixer, tone);
  CountedFile file;
  file.bytes.resize(100000);
  ASSERT_TRUE(MIX_SetTrackRawIOStream(track, file.Open(), &spec, true)) << VYR_GetError();
  const struct {
    const char *name;
    void (*begin)(MIX_Mixer *), (*end)(MIX_Mixer *);
  } calls[] = {{"lock", MIX_LockMixer, MIX_UnlockMixer},
               {"pause", [](MIX_Mixer *mixer) { MIX_PauseAllTracks(mixer); },
                [](MIX_Mixer *mixer) { MIX_ResumeAllTracks(mixer); }}};
  for (const auto &call : calls) {
    int at_once = 0;
    for (int i = 0; i < kTries; ++i) {
      ASSERT_TRUE(MIX_PlayTrack(track, 0) && MIX_PlayTrack(other, 0)) << VYR_GetError();
      std::future<int64_t> stopped;
      file.before_use = [&] {  // in the midst of the first pass
        if (stopped.valid()) return;
        std::promise<void> begun;
        stopped = std::async(std::launch::async, [&] {
          begun.set_value();
          call.begin(mixer);
          const int64_t position = MIX_GetTrackPlaybackPosition(other);
          call.end(mixer);
          return position;
        });
        begun.get_future().wait();
        VYR_Delay(5);
      };
      do Generate(mixer, kPass);
      while (stopped.wait_for(std::chrono::seconds(0)) != std::future_status::ready);
      file.before_use = nullptr;
      at_once += stopped.get() <= kPass;
    }
    EXPECT_GT(at_once, kTries / 2) << call.name;  // not all: the machine may be busy
  }
  MIX_DestroyTrack(track);  // before its file goes
}

TEST_F(Tracks, PlayWhereTheyArePlaced) {
  constexpr float kHalfRoot = .70710677f;
  struct Case {
    int channels;  // of the mix
    MIX_Point3D place;
    std::vector<float> heard;
  };
  const Case cases[] = {
      {2, {0, 0, -1}, {kHalfRoot, kHalfRoot}},
      {2, {1, 0, 0}, {0, 1}},
      {2, {-2, 0, 0}, {.5, 0}},
      {2, {0, 0, 1}, {kHalfRoot, kHalfRoot}},
      {2, {0, 0, -4}, {.25f * kHalfRoot, .25f * kHalfRoot}},
      {2, {0, 5, 0}, {.2f * kHalfRoot, .2f * kHalfRoot}},
      {2, {.1f, 0, .1f}, {0, 1}},
      {1, {3, 0, 4}, {.2f}},
      {6, {0, 0, -1}, {0, 0, 1, 0, 0, 0}},
      {6, {-.5f, 0, -.866025f}, {1, 0, 0, 0, 0, 0}},
      {8, {1, 0, 0}, {0, 0, 0, 0, 0, 0, 0, 1}},
      {4, {0, 0, 1}, {0, 0, .6427877f, .7660444f}},  // its back left is a little nearer to the side
  };
  for (const Case &c : cases) {
    SCOPED_TRACE(&c - cases);
    MIX_Mixer *mixer = CreateMixer(c.channels);
    MIX_Track *track = CreateTrack(mixer, Samples(100, 1));
    EXPECT_TRUE(MIX_SetTrack3DPosition(track, &c.place));
    MIX_PlayTrack(track, 0);
    const Samples heard = Generate(mixer, 10);
    for (int i = 0; i < 10 * c.channels; ++i) EXPECT_NEAR(heard[i], c.heard[i % c.channels], 2e-6) << i;
  }

  // All around, the two speakers share the loudness.
  for (int channels = 4; channels <= 8; ++channels) {
    MIX_Mixer *mixer = CreateMixer(channels);
    MIX_Track *track = CreateTrack(mixer, Samples(100000, 1));
    MIX_PlayTrack(track, 0);
    for (int degree = -360; degree < 360; ++degree) {
      const float angle = float(degree * M_PI / 180);
      const MIX_Point3D place = {2 * sinf(angle), 0, -2 * cosf(angle)};
      EXPECT_TRUE(MIX_SetTrack3DPosition(track, &place));
      const Samples heard = Generate(mixer, 1);
      float power = 0;
      for (float sample : heard) power += sample * sample;
      ASSERT_NEAR(power, .25, 1e-5) << channels << " channels, " << degree;
      ASSERT_GE(*std::min_element(heard.begin(), heard.end()), -1e-5) << channels << " channels, " << degree;
    }
  }
}

TEST_F(Tracks, PlayToTheSides) {
  const Samples both = {.25f, .5f, .25f, .5f};
  const MIX_StereoGains gains = {1, .5f}, odd = {-3, NAN};
  MIX_Mixer *stereo = CreateMixer(2), *mono = CreateMixer(1), *wide = CreateMixer(6);
  auto hear = [&](MIX_Mixer *mixer, const MIX_StereoGains *gains) {
    MIX_Track *track = CreateTrack(mixer, both, 2);
    const MIX_Point3D place = {1, 0, 0};
    MIX_SetTrack3DPosition(track, &place);
    EXPECT_TRUE(MIX_SetTrackStereo(track, gains));
    MIX_Point3D now;
    EXPECT_TRUE(MIX_GetTrack3DPosition(track, &now));
    EXPECT_EQ(now.x, 0);
    MIX_PlayTrack(track, 0);
    Samples heard = Generate(mixer, 1);
    MIX_StopTrack(track, 0);
    return heard;
  };
  EXPECT_EQ(hear(stereo, &gains), (Samples{.25f, .25f}));
  EXPECT_EQ(hear(mono, &gains), Samples{.125f + .125f});
  EXPECT_EQ(hear(wide, &gains), (Samples{.25f, .25f, 0, 0, 0, 0}));
  EXPECT_EQ(hear(stereo, &odd), (Samples{0, 0}));
  EXPECT_EQ(hear(stereo, nullptr), (Samples{.25f, .5f}));
  const MIX_Point3D nowhere = {NAN, 0, 0};
  EXPECT_FALSE(MIX_SetTrack3DPosition(MIX_CreateTrack(stereo), &nowhere));
}

std::set<std::string> TagsOf(MIX_Track *track) {
  int count;
  char **tags = MIX_GetTrackTags(track, &count);
  std::set<std::string> names(tags, tags + count);
  EXPECT_EQ(tags[count], nullptr);
  VYR_FreeMemory(tags);
  return names;
}
std::vector<MIX_Track *> Tagged(MIX_Mixer *mixer, const char *tag) {
  int count;
  MIX_Track **tracks = MIX_GetTaggedTracks(mixer, tag, &count);
  std::vector<MIX_Track *> list(tracks, tracks + count);
  EXPECT_EQ(tracks[count], nullptr);
  VYR_FreeMemory(tracks);
  return list;
}

TEST_F(Tracks, AreCalledByTheirTags) {
  MIX_Mixer *mixer = CreateMixer();
  std::vector<MIX_Track *> tracks;
  for (int i = 0; i < 6; ++i) tracks.push_back(CreateTrack(mixer, Samples(1000, .0625f)));
  for (MIX_Track *track : tracks) EXPECT_TRUE(MIX_TagTrack(track, "all") && MIX_TagTrack(track, "all"));
  for (const char *tag : {"a", "b", "c", "d", "e"}) EXPECT_TRUE(MIX_TagTrack(tracks[0], tag));
  EXPECT_EQ(Tagged(mixer, "all"), tracks);
  EXPECT_EQ(Tagged(mixer, "none"), std::vector<MIX_Track *>());
  EXPECT_EQ(TagsOf(tracks[0]), (std::set<std::string>{"a", "all", "b", "c", "d", "e"}));

  EXPECT_TRUE(MIX_SetTrackAudio(tracks[5], nullptr));  // left out
  EXPECT_TRUE(MIX_PlayTag(mixer, "all", 0));
  EXPECT_EQ(Generate(mixer, 10), Samples(10, 5 * .0625f));
  EXPECT_TRUE(MIX_SetTagGain(mixer, "a", 0));
  EXPECT_EQ(Generate(mixer, 10), Samples(10, 4 * .0625f));
  EXPECT_TRUE(MIX_PauseTag(mixer, "all"));
  EXPECT_EQ(Generate(mixer, 10), Samples(10));
  EXPECT_TRUE(MIX_ResumeTag(mixer, "all"));

  // Once, a track that ended itself when its tag was stopped waited for itself for ever.
  MIX_SetTrackStoppedCallback(
      tracks[1], [](void *, MIX_Track *track) { MIX_DestroyTrack(track); }, nullptr);
  MIX_SetTrackStoppedCallback(
      tracks[2], [](void *, MIX_Track *track) { MIX_UntagTrack(track, nullptr); }, nullptr);
  EXPECT_TRUE(MIX_StopTag(mixer, "all", 0));
  EXPECT_EQ(Tagged(mixer, "all"), (std::vector<MIX_Track *>{tracks[0], tracks[3], tracks[4], tracks[5]}));
  EXPECT_TRUE(TagsOf(tracks[2]).empty());
  MIX_UntagTrack(tracks[5], "all");
  EXPECT_TRUE(MIX_TagTrack(tracks[2], "all"));  // now the last
  EXPECT_EQ(Tagged(mixer, "all"), (std::vector<MIX_Track *>{tracks[0], tracks[3], tracks[4], tracks[2]}));
}

TEST_F(Tracks, CountTimeInFramesOfTheirInput) {
  EXPECT_EQ(MIX_MSToFrames(44100, 1000), 44100);
  EXPECT_EQ(MIX_MSToFrames(44100, 1), 44);
  EXPECT_EQ(MIX_FramesToMS(48000, 47999), 999);
  EXPECT_EQ(MIX_MSToFrames(0, 5), -1);
  EXPECT_STREQ(VYR_GetError(), "Parameter 'sample_rate' is invalid");
  MIX_Mixer *mixer = CreateMixer();
  EXPECT_EQ(MIX_TrackMSToFrames(CreateTrack(mixer, {0}, 1, 8000), 10), 80);
  VYR_ClearError();
  EXPECT_EQ(MIX_TrackMSToFrames(MIX_CreateTrack(mixer), 10), -1);
  EXPECT_STREQ(VYR_GetError(), "");

  MIX_Track *track = MIX_CreateTrack(mixer);
  EXPECT_TRUE(MIX_SetTrackGain(track, -1));
  EXPECT_EQ(MIX_GetTrackGain(track), 0);
  EXPECT_TRUE(MIX_SetTrackFrequencyRatio(track, 0));
  EXPECT_EQ(MIX_GetTrackFrequencyRatio(track), .01f);
}

TEST(Mixer, WantsToBeInitialised) {
  const char *const kMessage = "Mixer not initialized (call MIX_Init first)";
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, 2, kRate};
  MIX_Quit();
  EXPECT_EQ(MIX_GetMasterGain(nullptr), 1);
  EXPECT_EQ(MIX_GetNumAudioDecoders(), -1);
  EXPECT_FALSE(MIX_CreateMixer(&spec));
  EXPECT_STREQ(VYR_GetError(), kMessage);
  EXPECT_TRUE(MIX_Init() && MIX_Init());
  MIX_Quit();
  const int decoders = MIX_GetNumAudioDecoders();
  EXPECT_GT(decoders, 0);
  EXPECT_TRUE(MIX_GetAudioDecoder(decoders - 1));
  EXPECT_FALSE(MIX_GetAudioDecoder(decoders));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'index' is invalid");
  MIX_Mixer *mixer = MIX_CreateMixer(&spec);
  EXPECT_FALSE(MIX_SetMasterGain(mixer, -.5f));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'gain' is invalid");
  MIX_Quit();
  EXPECT_FALSE(MIX_CreateTrack(mixer));
  EXPECT_STREQ(VYR_GetError(), kMessage);
}

TEST(Mixer, SurvivesEveryLackOfMemory) {
  SweepAllocations([] {
    const VYR_AudioSpec spec = {VYR_AUDIO_S16, 2, kRate}, raw = {VYR_AUDIO_U8, 1, kRate};
    const uint8_t bytes[100] = {};
    int16_t out[400];
    if (!MIX_Init()) return false;
    MIX_Mixer *mixer = MIX_CreateMixer(&spec);
    MIX_Audio *audio = mixer ? MIX_LoadRawAudio(mixer, bytes, sizeof bytes, &raw) : nullptr;
    MIX_Track *track = audio ? MIX_CreateTrack(mixer) : nullptr;
    MIX_Group *group = track ? MIX_CreateGroup(mixer) : nullptr;
    bool good = group && MIX_SetTrackAudio(track, audio) && MIX_SetTrackGroup(track, group) &&
                MIX_TagTrack(track, "x") && MIX_PlayTag(mixer, "x", 0) && MIX_PlayAudio(mixer, audio) &&
                MIX_Generate(mixer, out, sizeof out) > 0;
    const long blocks = sweep::allocator.live;
    good = good && MIX_TagTrack(track, "y");
    if (good) MIX_UntagTrack(track, "y");
    EXPECT_EQ(sweep::allocator.live, blocks) << "a tag that no track has stays in memory";
    MIX_Quit();
    return good;
  });
}

}  // namespace
