// Recordings at any speed: the fast loop against the plain one.
#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "mixer/synth/resample.h"

TEST(SynthResample, ReadsWhatThePlainLoopReads) {
  std::mt19937 random(1);
  const auto any = [&](int64_t from, int64_t to) { return std::uniform_int_distribution<int64_t>(from, to)(random); };
  for (int run = 0; run < 20000; ++run) {
    const int length = int(any(1, run % 2 ? 9 : 400));
    std::vector<int16_t> pcm(length + 2);  // of its own size, so that a sanitizer sees each step outside
    for (int16_t &sample : pcm) sample = int16_t(any(INT16_MIN, INT16_MAX));
    const auto way = Synth_Way(run % 3);
    Synth_Cursor plain = {pcm.data(), int64_t(length) << 12};
    plain.loop_from = any(0, plain.length - 1);
    plain.loop_to = any(plain.loop_from + 1, plain.length);
    plain.place = any(0, way == kOnce ? plain.length : plain.loop_to);
    plain.step = int32_t(any(1, run % 5 ? 9000 : kSynthMostStep));
    if (way == kToAndFro && plain.place >= plain.loop_from && run % 7 < 3) plain.step = -plain.step;
    Synth_Cursor fast = plain;
    for (int block = 0; block < 3; ++block) {
      int16_t expected[kSynthMostFrames], heard[kSynthMostFrames];
      const int count = int(any(0, kSynthMostFrames)), made = Synth_ResamplePlain(&plain, way, expected, count);
      ASSERT_EQ(Synth_Resample(&fast, way, heard, count), made) << "run " << run;
      ASSERT_TRUE(std::equal(heard, heard + made, expected)) << "run " << run;
      ASSERT_EQ(fast.place, plain.place) << "run " << run;
      ASSERT_EQ(fast.step, plain.step) << "run " << run;
    }
  }
}
