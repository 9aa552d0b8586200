// Texts that are drawn while the program ends.
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>

#include "block_font.h"

// HarfBuzz has freed its languages when the main library calls back. The next font that was used once read them.
TEST(LateDeathTest, CallbacksDrawWhileTheProgramEnds) {
#if defined __powerpc__
  GTEST_SKIP() << "an emulated program can't start itself again";
#endif
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // in a program of its own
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
