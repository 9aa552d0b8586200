// What is done to many tracks in the midst of a pass is heard of all of them at once.
#include <functional>
#include <thread>
#include <utility>

#include "mix_sounds.h"

namespace {
struct Together : MixerTest {
  MIX_Mixer *mixer = CreateMixer();
  std::vector<MIX_Track *> tracks;
  std::function<void()> meddle;  // on another thread, when the first track has been mixed

  Together() {
    for (int i = 0; i < 4; ++i) {
      tracks.push_back(CreateTrack(mixer, CountingSamples(1000)));
      MIX_TagTrack(tracks.back(), i ? "rest" : "first");
      MIX_SetTrackCookedCallback(
          tracks.back(),
          [](void *self, MIX_Track *, const VYR_AudioSpec *, float *, int) {
            if (auto meddle = std::exchange(static_cast<Together *>(self)->meddle, nullptr)) std::thread(meddle).join();
          },
          this);
    }
  }
  std::vector<int64_t> Positions() {
    std::vector<int64_t> positions;
    for (MIX_Track *track : tracks) positions.push_back(MIX_GetTrackPlaybackPosition(track));
    return positions;
  }
};

TEST_F(Together, TracksPause) {
  for (MIX_Track *track : tracks) MIX_PlayTrack(track, 0);
  meddle = [this] { MIX_PauseAllTracks(mixer); };
  Generate(mixer, 100);
  Generate(mixer, 100);
  EXPECT_EQ(Positions(), std::vector<int64_t>(4, 100));
}

TEST_F(Together, TracksStart) {
  for (size_t talks : {0, 3}) {  // one of them is mixed first
    MIX_StopAllTracks(mixer, 0);
    MIX_PlayTrack(tracks[talks], 0);
    meddle = [this] { MIX_PlayTag(mixer, "rest", 0), MIX_PlayTag(mixer, "first", 0); };
    Generate(mixer, 100);
    Generate(mixer, 100);
    EXPECT_EQ(Positions(), std::vector<int64_t>(4, 100)) << talks;
  }
}
}  // namespace
