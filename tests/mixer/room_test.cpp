// Everybody does everything to everything at once: threads, and callbacks that change and destroy what they are called
// for. Nothing may hang, and the sanitizers may find nothing.
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <random>
#include <thread>

#include "mix_sounds.h"

namespace {

// Tracks, groups and mixers stand in slots. Whoever takes one out has it alone, until it puts it back or destroys it;
// the callbacks of what it destroys may still come, and only use what they are called with.
template <class Thing>
using Slots = std::atomic<Thing *>[8];

struct Crowd {
  Slots<MIX_Track> tracks = {};
  Slots<MIX_Group> groups = {};
  MIX_Mixer *mixers[3];  // two on devices
  MIX_Audio *audios[2];
  std::atomic<bool> over = false;
  std::atomic<long> calls = 0;
};
Crowd *crowd;

thread_local std::minstd_rand luck(std::hash<std::thread::id>()(std::this_thread::get_id()) & 0xFFFF);
int Pick(int count) { return int(luck() >> 8) % count; }

const char *PickTag() { return &"a\0b\0c"[2 * Pick(3)]; }

void MeddleWithTrack(MIX_Track *track);

void Stopped(void *, MIX_Track *track) { MeddleWithTrack(track); }
void Mixed(void *, MIX_Track *track, const VYR_AudioSpec *, float *, int) {
  if (!Pick(4)) MeddleWithTrack(track);
}

void MeddleWithMixer(MIX_Mixer *mixer) {
  switch (Pick(9)) {
    case 0:
      MIX_PlayTag(mixer, PickTag(), 0);
      break;
    case 1:
      MIX_StopTag(mixer, PickTag(), Pick(3) - 1);
      break;
    case 2:
      MIX_StopAllTracks(mixer, Pick(3) - 1);
      break;
    case 3:
      MIX_PlayAudio(mixer, crowd->audios[Pick(2)]);
      break;
    case 4:
      MIX_LockMixer(mixer);
      MIX_PauseAllTracks(mixer);
      MIX_ResumeAllTracks(mixer);
      MIX_UnlockMixer(mixer);
      break;
    case 5:
      MIX_SetMixerFrequencyRatio(mixer, float(1 + Pick(3)) / 2);
      break;
    case 6:
      VYR_FreeMemory(MIX_GetTaggedTracks(mixer, PickTag(), nullptr));
      break;
    case 7:
      MIX_SetTagGain(mixer, PickTag(), .5f);
      break;
    default: {  // a mixer for a moment, which may end in the midst of its own callback
      const VYR_AudioSpec spec = {VYR_AUDIO_S16, 2, 22050};
      int16_t out[256];
      MIX_Mixer *own = MIX_CreateMixer(&spec);
      MIX_SetPostMixCallback(
          own,
          [](void *, MIX_Mixer *self, const VYR_AudioSpec *, float *, int) {
            if (Pick(2)) MIX_DestroyMixer(self);
          },
          nullptr);
      MIX_PlayAudio(own, crowd->audios[0]);
      MIX_LockMixer(own);
      MIX_Generate(own, out, sizeof out);
      MIX_SetPostMixCallback(own, nullptr, nullptr);
      MIX_DestroyMixer(own);
      MIX_UnlockMixer(own);
    }
  }
}

// What is called for the track that the caller has.
void MeddleWithTrack(MIX_Track *track) {
  ++crowd->calls;
  const MIX_Point3D place = {float(Pick(5) - 2), 0, float(Pick(5) - 2)};
  switch (Pick(13)) {
    case 0:
      MIX_StopTrack(track, Pick(2) * 100);
      break;
    case 1:
    case 2:
      MIX_PlayTrack(track, 0);
      break;
    case 3:
      MIX_TagTrack(track, PickTag());
      break;
    case 4:
      MIX_UntagTrack(track, Pick(3) ? PickTag() : nullptr);
      break;
    case 5:
    case 6:
      MIX_SetTrackAudio(track, crowd->audios[Pick(2)]);
      break;
    case 7:
      MIX_SetTrackPlaybackPosition(track, Pick(900));
      break;
    case 8:
      MIX_SetTrack3DPosition(track, Pick(2) ? &place : nullptr);
      break;
    case 9:
      MeddleWithMixer(MIX_GetTrackMixer(track));
      break;
    case 10: {
      MIX_Group *group = MIX_CreateGroup(MIX_GetTrackMixer(track));
      MIX_SetTrackGroup(track, group);
      if (Pick(2)) MIX_SetTrackGroup(track, nullptr);
      MIX_DestroyGroup(group);
      break;
    }
    case 11:
      MIX_SetTrackFrequencyRatio(track, float(1 + Pick(4)) / 2);
      break;
    default:
      MeddleWithMixer(crowd->mixers[Pick(3)]);
  }
}

MIX_Track *NewTrack() {
  MIX_Track *track = MIX_CreateTrack(crowd->mixers[Pick(3)]);
  MIX_SetTrackAudio(track, crowd->audios[Pick(2)]);
  MIX_SetTrackStoppedCallback(track, Stopped, nullptr);
  (Pick(2) ? MIX_SetTrackRawCallback : MIX_SetTrackCookedCallback)(track, Mixed, nullptr);
  MIX_TagTrack(track, PickTag());
  return track;
}

void Work() {
  while (!crowd->over) {
    std::atomic<MIX_Track *> &slot = crowd->tracks[Pick(8)];
    MIX_Track *track = slot.exchange(nullptr);
    if (!track) track = NewTrack();
    for (int i = Pick(4); i >= 0; --i) MeddleWithTrack(track);
    if (Pick(5)) track = slot.exchange(track);
    MIX_DestroyTrack(track);  // null is an error, and no more
  }
}

void Render() {
  float out[2 * 300];
  while (!crowd->over) MIX_Generate(crowd->mixers[2], out, sizeof out);
}

// A minute of it: MIXER_CROWD_SECONDS=60.
TEST(Room, HoldsWhoeverComes) {
  VYR_SetHintWithPriority("VYR_AUDIO_DRIVER", "dummy", VYR_HINT_OVERRIDE);
  VYR_SetHintWithPriority("VYR_AUDIO_DUMMY_TIMESCALE", "0.05", VYR_HINT_OVERRIDE);
  const char *seconds = getenv("MIXER_CROWD_SECONDS");
  ASSERT_TRUE(MIX_Init());
  Crowd all;
  crowd = &all;
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, 2, kRate};
  all.mixers[0] = MIX_CreateMixerDevice(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, nullptr);
  all.mixers[1] = MIX_CreateMixerDevice(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, &spec);
  all.mixers[2] = MIX_CreateMixer(&spec);
  all.audios[0] = LoadSound(CountingSamples(1000));
  all.audios[1] = LoadSound(CountingSamples(3000, 2), 2, 22050);

  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) threads.emplace_back(Work);
  threads.emplace_back(Render);
  VYR_Delay(seconds ? uint32_t(atoi(seconds)) * 1000 : 1500);
  all.over = true;
  for (std::thread &thread : threads) thread.join();
  EXPECT_GT(all.calls, 100);
  MIX_Quit();
}

// A callback that waits for a lock of the application, which another thread has while it calls the mixer. Once, all
// calls waited for the callback, and so a game that kept its free tracks in a list hung after seconds.
struct Held {
  std::mutex lock;
  std::atomic<int> waiting = 0;

  static void Wait(void *held) {
    auto *self = static_cast<Held *>(held);
    ++self->waiting;
    std::lock_guard locked(self->lock);
  }
  static void Stopped(void *held, MIX_Track *) { Wait(held); }
  template <class Thing>
  static void Mixed(void *held, Thing *, const VYR_AudioSpec *, float *, int) {
    Wait(held);
  }
  static void Given(void *held, VYR_AudioStream *, int, int) { Wait(held); }
};

// Ends the test program where it would hang.
struct Patience {
  Patience() { alarm(60); }
  ~Patience() { alarm(0); }
};

TEST(Room, LetsOthersInWhileACallbackWaits) {
  Patience patience;
  ASSERT_TRUE(MIX_Init());
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, 1, kRate};
  VYR_AudioStream *stream = VYR_CreateAudioStream(&spec, &spec);
  using Install = void (*)(Held *, MIX_Track *, MIX_Group *, VYR_AudioStream *);
  const Install installs[] = {
      [](Held *held, MIX_Track *track, auto...) { MIX_SetTrackStoppedCallback(track, Held::Stopped, held); },
      [](Held *held, MIX_Track *track, auto...) { MIX_SetTrackRawCallback(track, Held::Mixed<MIX_Track>, held); },
      [](Held *held, MIX_Track *track, auto...) { MIX_SetTrackCookedCallback(track, Held::Mixed<MIX_Track>, held); },
      [](Held *held, MIX_Track *, MIX_Group *group, auto...) {
        MIX_SetGroupPostMixCallback(group, Held::Mixed<MIX_Group>, held);
      },
      [](Held *held, MIX_Track *track, auto...) {
        MIX_SetPostMixCallback(MIX_GetTrackMixer(track), Held::Mixed<MIX_Mixer>, held);
      },
      [](Held *held, MIX_Track *track, MIX_Group *, VYR_AudioStream *stream) {
        VYR_SetAudioStreamGetCallback(stream, Held::Given, held);
        MIX_SetTrackAudioStream(track, stream);
        MIX_PlayTrack(track, 0);
      },
  };
  for (const Install &install : installs) {
    SCOPED_TRACE(&install - installs);
    MIX_Mixer *mixer = MIX_CreateMixer(&spec), *other_mixer = MIX_CreateMixer(&spec);
    MIX_Track *track = CreateTrack(mixer, Samples(100, .5f)), *other = CreateTrack(mixer, Samples(1000, .25f));
    MIX_Group *group = MIX_CreateGroup(mixer);
    MIX_Audio *audio = LoadSound(Samples(1000, .25f));
    MIX_SetTrackGroup(track, group);
    MIX_PlayTrack(track, 0);
    Held held;
    install(&held, track, group, stream);
    held.lock.lock();
    std::thread mixing([&] { Generate(mixer, 200); });
    while (!held.waiting) VYR_Delay(1);
    // About the track itself,
    MIX_TrackPlaying(track);
    const int map[] = {0};
    EXPECT_TRUE(MIX_SetTrackGain(track, .5f) && MIX_SetTrackOutputChannelMap(track, map, 1) && MIX_PlayTrack(track, 0));
    // others, all of them,
    EXPECT_TRUE(MIX_SetTrackAudio(other, audio) && MIX_PlayTrack(other, 0) && MIX_StopTrack(other, 0));
    EXPECT_TRUE(MIX_SetTrackStoppedCallback(other, nullptr, nullptr) && MIX_TagTrack(other, "tag"));
    EXPECT_TRUE(MIX_PlayTag(mixer, "tag", 0) && MIX_StopTag(mixer, "tag", 0) && MIX_PlayAudio(mixer, audio));
    EXPECT_TRUE(MIX_PauseAllTracks(mixer) && MIX_ResumeAllTracks(mixer) && MIX_StopAllTracks(mixer, 100));
    MIX_DestroyTrack(other);
    // and other mixers.
    MIX_PlayAudio(other_mixer, audio);
    EXPECT_EQ(Generate(other_mixer, 1)[0], .25f);
    MIX_DestroyMixer(other_mixer);
    held.lock.unlock();
    mixing.join();
    MIX_DestroyMixer(mixer);
    MIX_DestroyAudio(audio);
  }
  VYR_DestroyAudioStream(stream);
  MIX_Quit();
}

// The callback sends an event, while a watch on another thread calls the mixer. Each once waited for the other's lock.
TEST(Room, LetsEventWatchesCall) {
  Patience patience;
  struct Game {
    MIX_Track *other;
    std::atomic<bool> sending = false;
  };
  ASSERT_TRUE(MIX_Init() && VYR_Init(VYR_INIT_EVENTS));
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, 1, kRate};
  MIX_Mixer *mixer = MIX_CreateMixer(&spec);
  MIX_Track *track = CreateTrack(mixer, Samples(100, .5f));
  Game game = {CreateTrack(mixer, Samples(100, .5f))};
  static const uint32_t type = VYR_RegisterEvents(1);
  static auto send = [] {
    VYR_Event event = {};
    event.type = type;
    VYR_PushEvent(&event);
  };
  MIX_SetTrackStoppedCallback(
      track,
      [](void *game, MIX_Track *) {
        static_cast<Game *>(game)->sending = true;
        send();
      },
      &game);
  auto watch = [](void *data, VYR_Event *) {
    auto *game = static_cast<Game *>(data);
    while (!game->sending) VYR_Delay(1);
    VYR_Delay(10);
    EXPECT_TRUE(MIX_SetTrackGain(game->other, .5f));
    return true;
  };
  VYR_AddEventWatch(watch, &game);
  MIX_PlayTrack(track, 0);
  std::thread mixing([&] { Generate(mixer, 200); });
  send();
  mixing.join();
  VYR_RemoveEventWatch(watch, &game);
  MIX_Quit();
  VYR_QuitSubSystem(VYR_INIT_EVENTS);
}

// Who had locked the options of a start and then called the mixer once waited for it for ever, and it for him.
TEST(Room, ReadsOptionsWithoutHoldingOthersBack) {
  Patience patience;
  ASSERT_TRUE(MIX_Init());
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, 1, kRate};
  MIX_Mixer *mixer = MIX_CreateMixer(&spec);
  MIX_Track *track = CreateTrack(mixer, Samples(100, .5f));
  MIX_TagTrack(track, "tag");
  const VYR_PropertiesID options = VYR_CreateProperties();
  for (bool by_tag : {false, true}) {
    VYR_LockProperties(options);
    std::thread starting([&] { by_tag ? MIX_PlayTag(mixer, "tag", options) : MIX_PlayTrack(track, options); });
    VYR_Delay(20);
    EXPECT_FALSE(MIX_TrackPlaying(track));
    VYR_UnlockProperties(options);
    starting.join();
    EXPECT_TRUE(MIX_TrackPlaying(track));
    MIX_StopTrack(track, 0);
  }
  VYR_DestroyProperties(options);
  MIX_Quit();
}

// What a callback uses may go once it is replaced, or its track or mixer silenced.
TEST(Room, WaitsForCallbacksThatItEnds) {
  Patience patience;
  ASSERT_TRUE(MIX_Init());
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, 1, kRate};
  using End = void (*)(MIX_Track *);
  const End ends[] = {
      [](MIX_Track *track) { MIX_SetTrackRawCallback(track, nullptr, nullptr); },
      [](MIX_Track *track) { MIX_StopTrack(track, 0); },
      [](MIX_Track *track) { MIX_StopAllTracks(MIX_GetTrackMixer(track), 0); },
      [](MIX_Track *track) { MIX_SetTrackAudio(track, nullptr); },
      MIX_DestroyTrack,
      [](MIX_Track *track) { MIX_DestroyMixer(MIX_GetTrackMixer(track)); },
  };
  for (const End &end : ends) {
    SCOPED_TRACE(&end - ends);
    MIX_Mixer *mixer = MIX_CreateMixer(&spec);
    MIX_Track *track = CreateTrack(mixer, Samples(100000, .5f));
    std::atomic<int> calls = 0, returns = 0;
    std::atomic<int> *counters[] = {&calls, &returns};
    MIX_SetTrackRawCallback(
        track,
        [](void *data, MIX_Track *, const VYR_AudioSpec *, float *, int) {
          auto **counters = static_cast<std::atomic<int> **>(data);
          ++*counters[0];
          VYR_Delay(10);
          ++*counters[1];
        },
        counters);
    MIX_PlayTrack(track, 0);
    std::thread mixing([&] { Generate(mixer, 100); });
    while (!calls) VYR_Delay(1);
    end(track);
    EXPECT_EQ(returns, 1);
    mixing.join();
    EXPECT_EQ(calls, 1);
  }
  MIX_Quit();
}

// A surplus unlock once left the lock in disorder, and in a callback took that of the pass.
TEST(Room, IgnoresUnlocksWithoutALock) {
  ASSERT_TRUE(MIX_Init());
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, 2, kRate};
  MIX_Mixer *mixer = MIX_CreateMixer(&spec);
  auto unlock = [](void *, MIX_Mixer *self, const VYR_AudioSpec *, float *, int) { MIX_UnlockMixer(self); };
  MIX_SetPostMixCallback(mixer, unlock, nullptr);
  MIX_UnlockMixer(mixer);
  float out[64];
  EXPECT_EQ(MIX_Generate(mixer, out, sizeof out), 0);
  MIX_LockMixer(mixer);
  std::atomic<bool> entered = false;
  std::thread other([&] {
    MIX_UnlockMixer(mixer);  // not his
    float more[64];
    MIX_Generate(mixer, more, sizeof more);
    entered = true;
  });
  VYR_Delay(20);
  EXPECT_FALSE(entered);
  MIX_UnlockMixer(mixer);
  other.join();
  MIX_Quit();
}

// Such a program once ended without a word to its tracks, if the device's thread had called the mixer; and with a mixer
// or a track's stream locked, or a thread that went on playing sounds, it crashed or never ended.
TEST(RoomDeathTest, TracksStopWhenAProgramEndsWithoutQuitting) {
#if defined __powerpc__
  GTEST_SKIP() << "an emulated program can't start itself again";
#endif
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // in a program of its own
  auto end = [](void (*meddle)(MIX_Mixer *)) {
    static std::atomic<bool> mixed;
    VYR_SetHintWithPriority("VYR_AUDIO_DRIVER", "dummy", VYR_HINT_OVERRIDE);
    VYR_Init(VYR_INIT_AUDIO);
    MIX_Init();
    MIX_Mixer *mixer = MIX_CreateMixerDevice(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, nullptr);
    MIX_Track *track = MIX_CreateTrack(mixer);
    MIX_SetTrackAudio(track, MIX_CreateSineWaveAudio(mixer, 440, .1f, -1));
    MIX_SetTrackStoppedCallback(
        track, [](void *, MIX_Track *) { fputs("stopped", stderr); }, nullptr);
    MIX_SetTrackCookedCallback(
        track, [](void *, MIX_Track *self, const VYR_AudioSpec *, float *, int) { mixed = MIX_TrackPlaying(self); },
        nullptr);
    MIX_PlayTrack(track, 0);
    while (!mixed) VYR_Delay(1);
    meddle(mixer);
    exit(0);
  };
  using Meddle = void (*)(MIX_Mixer *);
  constexpr uint32_t kManyBuffers = 100;  // milliseconds; by then the device's thread waits
  const Meddle cases[] = {
      [](MIX_Mixer *) {},
      [](MIX_Mixer *mixer) { MIX_LockMixer(mixer); },
      [](MIX_Mixer *mixer) {
        MIX_LockMixer(mixer);
        VYR_Delay(kManyBuffers);
        VYR_Quit();
      },
      [](MIX_Mixer *mixer) {
        const VYR_AudioSpec spec = {VYR_AUDIO_F32, 1, kRate};
        VYR_AudioStream *stream = VYR_CreateAudioStream(&spec, &spec);
        MIX_Track *track = MIX_CreateTrack(mixer);
        MIX_SetTrackAudioStream(track, stream);
        MIX_PlayTrack(track, 0);
        VYR_LockAudioStream(stream);
        VYR_Delay(kManyBuffers);
      },
      [](MIX_Mixer *mixer) {
        std::thread([mixer] {
          MIX_Audio *audio = MIX_CreateSineWaveAudio(mixer, 440, .1f, 10);
          for (;;) MIX_PlayAudio(mixer, audio);
        }).detach();
        VYR_Delay(10);
      },
  };
  for (const Meddle &each : cases) {
    SCOPED_TRACE(&each - cases);
    EXPECT_EXIT(end(each), testing::ExitedWithCode(0), "^stopped$");
  }
}

}  // namespace
