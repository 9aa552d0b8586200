// Threads that come to the library while the program ends.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>
#include <vyr3_mixer.h>

#include <atomic>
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
