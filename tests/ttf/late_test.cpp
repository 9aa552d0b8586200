// Texts that are drawn while the program ends.
#include <gtest/gtest.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>

#include "block_font.h"

class LateDeathTest : public testing::Test {
 protected:
  void SetUp() override {
#if defined __powerpc__
    GTEST_SKIP() << "an emulated program can't start itself again";
#endif
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // in a program of its own
  }
};

// HarfBuzz has freed its languages when the main library calls back. The next font that was used once read them.
TEST_F(LateDeathTest, CallbacksDrawWhileTheProgramEnds) {
  auto end = [] {
    static const auto &letters = *new BlockFont(u"a");  // stays to the end
    static TTF_Font *fonts[3];
    static constexpr auto draw = [](TTF_Font *font) {
      VYR_Surface *text = TTF_RenderTextSolid(font, "a", 0, {});
      VYR_DestroySurface(text);
      return text != nullptr;
    };
    VYR_Init(VYR_INIT_VIDEO);
    TTF_Init();
    for (TTF_Font *&font : fonts) font = letters.Open();
    TTF_SetFontLanguage(fonts[2], "tr");
    draw(fonts[0]);
    auto draw_others = [](void *, void *) {
      if (draw(fonts[1]) && draw(fonts[2])) fputs("drawn\n", stderr);
    };
    VYR_SetPointerPropertyWithCleanup(VYR_GetWindowProperties(VYR_CreateWindow("", 9, 9, 0)), "x", fonts, draw_others,
                                      nullptr);
    exit(0);
  };
  EXPECT_EXIT(end(), testing::ExitedWithCode(0), "drawn");
}

// What HarfBuzz frees then was once in use by threads. They draw more texts than a font remembers the layout of.
TEST_F(LateDeathTest, ThreadsDrawWhileTheProgramEnds) {
  auto end = [] {
    static const auto &letters = *new BlockFont(u"a");  // stays to the end
    static std::atomic<int> drawing = 0;
    static constexpr auto draw = [](void *) {
      TTF_Font *font = letters.Open();
      for (int i = 0; i < 1000; ++i) {
        VYR_DestroySurface(TTF_RenderTextSolid(font, "aaaaaaaaaaaaaaaaaaaa", size_t(i % 20 + 1), {}));
        if (!i) ++drawing;
      }
      return 0;
    };
    TTF_Init();
    for (int i = 0; i < 4; ++i) VYR_DetachThread(VYR_CreateThread(draw, "", nullptr));
    while (drawing < 4) VYR_Delay(1);
    exit(0);
  };
  EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}
