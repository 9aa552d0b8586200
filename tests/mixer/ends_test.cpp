// Programs end things in any order: what somebody still holds goes first, and then he uses it and is destroyed.
#include <algorithm>
#include <atomic>
#include <ctime>
#include <thread>

#include "mix_sounds.h"

namespace {

// One of each thing that a program may hold. There is no destructor, as the cases choose what goes
// first. The mixer is declared before the track and the group because they are made from it, in
// the order of declaration.
struct Things {
  MIX_Mixer *mixer = MixerTest::CreateMixer();
  MIX_Track *track = MIX_CreateTrack(mixer);
  MIX_Group *group = MIX_CreateGroup(mixer);
  MIX_Audio *audio = LoadSound(Samples(1000, .5f));
  MIX_AudioDecoder *decoder =
      MIX_CreateAudioDecoderFromStream(VYR_IOFromConstMem(kSilentFile, sizeof kSilentFile), true, 0);
  VYR_AudioStream *stream;

  Things() {
    const VYR_AudioSpec spec = {VYR_AUDIO_F32, 1, kRate};
    stream = VYR_CreateAudioStream(&spec, &spec);
    const Samples samples(1000, .5f);
    VYR_PutAudioStreamData(stream, samples.data(), int(samples.size() * sizeof(float)));
    EXPECT_TRUE(decoder) << VYR_GetError();
  }
  void PlayStream() {
    EXPECT_TRUE(MIX_SetTrackAudioStream(track, stream) && MIX_PlayTrack(track, 0)) << VYR_GetError();
    EXPECT_EQ(Generate(mixer, 10)[0], .5f);
  }
  // Also shows that the track outlives its stream: it has forgotten it, and plays another sound at
  // once.
  void ExpectSilence() {
    EXPECT_EQ(Generate(mixer, 10)[0], 0);
    EXPECT_FALSE(MIX_TrackPlaying(track));
    EXPECT_FALSE(MIX_GetTrackAudioStream(track));
    EXPECT_TRUE(MIX_SetTrackAudio(track, audio) && MIX_PlayTrack(track, 0)) << VYR_GetError();
    EXPECT_EQ(Generate(mixer, 10)[0], .5f);
  }
  // Some of these may be gone already, so the calls get pointers to things that have ended and
  // must pass over them.
  void DestroyAll() {
    MIX_DestroyTrack(track);
    MIX_DestroyGroup(group);
    MIX_DestroyMixer(mixer);
    MIX_DestroyAudio(audio);
    MIX_DestroyAudioDecoder(decoder);
  }

  // The literal has the 24 bytes of a header, and sizeof also counts its closing zero, which so
  // becomes a byte of sound.
  static constexpr char kSilentFile[] = ".snd\0\0\0\x18\0\0\0\4\0\0\0\2\0\0\x1F\x40\0\0\0\1";
};

}  // namespace

TEST(Ends, MayComeInAnyOrder) {
  VYR_SetHintWithPriority("VYR_AUDIO_DRIVER", "morphos", VYR_HINT_OVERRIDE);
  // The lambdas capture nothing, so they fit a plain function pointer and reach everything through
  // their argument.
  const struct {
    const char *what;
    void (*end)(Things *);
  } cases[] = {
      {"the mixer", [](Things *things) { MIX_DestroyMixer(things->mixer); }},
      {"the mixer, which is locked",
       [](Things *things) {
         // Two locks are open when the mixer goes, and a single unlock comes after it. Neither may
         // hang or crash.
         MIX_LockMixer(things->mixer);
         MIX_LockMixer(things->mixer);
         MIX_DestroyMixer(things->mixer);
         MIX_UnlockMixer(things->mixer);
       }},
      {"all",
       [](Things *) {
         // Started again below, so that DestroyAll hands its old pointers to a running library and
         // the MIX_Quit of the loop has something to end.
         MIX_Quit();
         EXPECT_EQ(MIX_GetNumAudioDecoders(), -1);
         MIX_Init();
       }},
      {"all, while a device waits for who has locked its mixer",  // whose sounds went before their tracks
       [](Things *things) {
         MIX_Mixer *mixer = MIX_CreateMixerDevice(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, nullptr);
         MIX_Track *track = MIX_CreateTrack(mixer);
         EXPECT_TRUE(MIX_SetTrackAudio(track, things->audio)) << VYR_GetError();
         // Set only once the lock is held. Without the wait for it, MIX_Quit could be through
         // before the other thread has locked anything.
         std::atomic<bool> locked = false;
         std::thread other([&] {
           MIX_LockMixer(mixer);
           locked = true;
           VYR_Delay(150);
           MIX_UnlockMixer(mixer);
         });
         while (!locked) VYR_Delay(1);
         MIX_Quit();
         // The thread uses local variables by reference, so it must be done before they go.
         other.join();
         MIX_Init();
       }},
      {"all, twice", [](Things *things) { things->DestroyAll(); }},
      {"the track's stream",
       [](Things *things) {
         things->PlayStream();
         VYR_DestroyAudioStream(things->stream);
         things->ExpectSilence();
       }},
      {"the track's stream, with the main library",
       [](Things *things) {
         things->PlayStream();
         VYR_Quit();
         things->ExpectSilence();
       }},
  };
  for (const auto &c : cases) {
    SCOPED_TRACE(c.what);
    // Both libraries start anew for each case, as a case may have ended either of them.
    ASSERT_TRUE(VYR_Init(VYR_INIT_AUDIO) && MIX_Init());
    Things things;
    c.end(&things);
    // For the case that destroyed everything itself, this is the second time.
    things.DestroyAll();
    MIX_Quit();
    EXPECT_EQ(MIX_GetNumAudioDecoders(), -1);
    VYR_Quit();
  }
}

// They once went on with what was freed just then.
TEST(Ends, OtherThreadsFindNothingMeanwhile) {
  ASSERT_TRUE(MIX_Init());
  int calls = 0;
  // Runs as the cleanup of a property, in the middle of MIX_Quit. It waits for its thread, so the
  // question surely falls into that time.
  auto ask = [](void *, void *calls) {
    std::thread([&] {
      ++*static_cast<int *>(calls);
      EXPECT_EQ(MIX_GetNumAudioDecoders(), -1);
      VYR_CleanupTLS();
    }).join();
  };
  MIX_Audio *audio = LoadSound(Samples(10, .5f));
  VYR_SetPointerPropertyWithCleanup(MIX_GetAudioProperties(audio), "x", &calls, ask, nullptr);
  MIX_Quit();
  // The sound is never destroyed here, so the one call shows that MIX_Quit did it and that the
  // thread has really asked.
  EXPECT_EQ(calls, 1);
}

// Each was once looked for among all others, from the youngest on: thirty thousand took ten seconds.
TEST(Ends, OfManySoundsTakeAsLongInAnyOrder) {
  ASSERT_TRUE(MIX_Init());
  clock_t times[2];  // of the processor, so that other programs don't count
  for (bool oldest_first : {false, true}) {
    std::vector<MIX_Audio *> audios(20000);
    for (MIX_Audio *&audio : audios) audio = MIX_CreateSineWaveAudio(nullptr, 440, 1, 1);
    // They stand from oldest to youngest, so the reverse order is the one that was quick with a
    // search from the youngest on.
    if (!oldest_first) std::reverse(audios.begin(), audios.end());
    const clock_t start = clock();
    for (MIX_Audio *audio : audios) MIX_DestroyAudio(audio);
    times[oldest_first] = clock() - start;
  }
  // Such a search would take about 200 million steps for the oldest first (20000 + 19999 + ...),
  // against 20000 for the other order. A factor of 5 leaves room for noise.
  EXPECT_LT(times[1], 5 * times[0]);
  MIX_Quit();
}

// The track once looked for its note among the properties of a stream that was just going.
TEST(Ends, MayComeAtOnce) {
  constexpr int kRounds = 3000;
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, 1, kRate};
  ASSERT_TRUE(MIX_Init());
  MIX_Mixer *mixer = MixerTest::CreateMixer();
  VYR_AudioStream *stream = nullptr;
  // The two threads take turns by these: begun = i hands over stream number i, and ended = i says
  // that it is gone, so that the pointer may be replaced.
  std::atomic<int> begun = 0, ended = 0;
  std::thread other([&] {
    // ended gets the value from before the increment, so it is 1 after the first round.
    for (int i = 1; i <= kRounds; ended = i++) {
      while (begun < i) std::this_thread::yield();
      VYR_DestroyAudioStream(stream);
    }
    VYR_CleanupTLS();
  });
  for (int i = 1; i <= kRounds; ++i) {
    stream = VYR_CreateAudioStream(&spec, &spec);
    MIX_Track *track = MIX_CreateTrack(mixer);
    EXPECT_TRUE(MIX_SetTrackAudioStream(track, stream)) << VYR_GetError();
    // From here on the other thread destroys the stream, while this one destroys the track that
    // plays from it.
    begun = i;
    MIX_DestroyTrack(track);
    while (ended < i) std::this_thread::yield();
  }
  other.join();
  MIX_Quit();
}
