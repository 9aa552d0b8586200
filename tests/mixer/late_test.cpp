// Threads that come to the library while the program ends.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>
#include <vyr3_mixer.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <thread>

// Their first call once went through nothing, and the program crashed at its end.
TEST(LateDeathTest, ThreadsFindTheLibraryInItsPlace) {
#if defined __powerpc__
  GTEST_SKIP() << "an emulated program can't start itself again";
#endif
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // in a program of its own
  auto end = [] {
    static std::atomic<bool> ends;
    std::thread([] {
      while (!ends) {
      }
      for (;;) MIX_Init(), MIX_GetNumAudioDecoders(), MIX_Quit();
    }).detach();
    VYR_Init(VYR_INIT_EVENTS);
    ends = true;
    exit(0);
  };
  for (int i = 0; i < 5; ++i) EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

// The mixer has stopped when the main library calls these back. They once called through memory that was freed.
TEST(LateDeathTest, CallbacksPlayWhileTheProgramEnds) {
#if defined __powerpc__
  GTEST_SKIP() << "an emulated program can't start itself again";
#endif
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  auto end = [] {
    static MIX_Track *track;
    static constexpr auto play = [](const char *caller) {
      if (MIX_PlayTrack(track, 0)) fprintf(stderr, "%s plays\n", caller);
    };
    VYR_Init(VYR_INIT_VIDEO | VYR_INIT_GAMEPAD);
    MIX_Init();
    MIX_Mixer *mixer = MIX_CreateMixerDevice(VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK, nullptr);
    track = MIX_CreateTrack(mixer);
    MIX_SetTrackAudio(track, MIX_CreateSineWaveAudio(mixer, 440, .1f, 10));
    VYR_VirtualJoystickDesc pad;
    VYR_INIT_INTERFACE(&pad);
    pad.type = VYR_JOYSTICK_TYPE_GAMEPAD;
    pad.Rumble = [](void *, uint16_t low, uint16_t) { return low || (play("pad"), true); };
    VYR_RumbleGamepad(VYR_OpenGamepad(VYR_AttachVirtualJoystick(&pad)), 1, 1, 60000);
    VYR_SetPointerPropertyWithCleanup(
        VYR_GetWindowProperties(VYR_CreateWindow("", 9, 9, 0)), "x", &track, [](void *, void *) { play("window"); },
        nullptr);
    exit(0);
  };
  EXPECT_EXIT(end(), testing::ExitedWithCode(0), "pad plays.*window plays");
}
