// The registry, persistent strings, device names and small numbers.
#include "core/objects.h"

#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <string>

#include "core/properties_p.h"

TEST(Objects, AreKnownByTheirType) {
  alignas(16) static char things[3][16];
  EXPECT_FALSE(VYR_ObjectValid(things[0], VYR_OBJECT_WINDOW));
  EXPECT_TRUE(VYR_SetObjectValid(things[0], VYR_OBJECT_WINDOW, true));
  EXPECT_TRUE(VYR_SetObjectValid(things[1], VYR_OBJECT_WINDOW, true));
  EXPECT_TRUE(VYR_SetObjectValid(things[2], VYR_OBJECT_TEXTURE, true));
  EXPECT_TRUE(VYR_ObjectValid(things[2], VYR_OBJECT_TEXTURE));
  EXPECT_FALSE(VYR_ObjectValid(things[2], VYR_OBJECT_RENDERER));
  void *windows[1] = {};
  EXPECT_EQ(VYR_GetObjects(VYR_OBJECT_WINDOW, windows, 1), 2);
  EXPECT_TRUE(windows[0] == things[0] || windows[0] == things[1]);
  EXPECT_TRUE(VYR_SetObjectValid(things[0], VYR_OBJECT_WINDOW, false));
  const struct {
    const char *hint;
    bool strict;
  } cases[] = {{nullptr, true}, {"1", false}, {"0", false}, {"2", true}};
  for (const auto &known : cases) {
    VYR_SetHint("VYR_INVALID_PARAM_CHECKS", known.hint);
    EXPECT_EQ(CheckObject(things[0], VYR_OBJECT_WINDOW, "window"), !known.strict);
    EXPECT_FALSE(CheckObject(nullptr, VYR_OBJECT_WINDOW, "window"));
    EXPECT_STREQ(VYR_GetError(), "Parameter 'window' is invalid");
  }
}

TEST(Objects, ThoseThatLeakAreReported) {
  static char thing;
  std::string lines, expected(64, 0);
  expected.resize(size_t(VYR_FormatString(expected.data(), 64, "Leaked VYR_Tray (%p)", static_cast<void *>(&thing))));
  VYR_SetObjectsInvalid();
  VYR_SetObjectValid(&thing, VYR_OBJECT_TRAY, true);
  VYR_SetLogPriorities(VYR_LOG_PRIORITY_DEBUG);
  VYR_SetLogOutputFunction(
      [](void *lines, int, VYR_LogPriority, const char *line) { *static_cast<std::string *>(lines) += line; }, &lines);
  VYR_SetObjectsInvalid();
  VYR_SetLogOutputFunction(nullptr, nullptr);
  EXPECT_EQ(lines, expected);
  VYR_Quit();
}

TEST(Objects, PersistentStringsAreSharedByTheirText) {
  std::string text = "text";
  const char *kept = VYR_GetPersistentString(text.c_str());
  text[0] = 'n';
  EXPECT_STREQ(kept, "text");
  EXPECT_EQ(VYR_GetPersistentString("text"), kept);
  EXPECT_STREQ(VYR_GetPersistentString(""), "");
  EXPECT_FALSE(VYR_GetPersistentString(nullptr));
}

TEST(Objects, NumbersAndFractions) {
  EXPECT_NE(VYR_GetNextObjectID(), VYR_GetNextObjectID());
  const int powers[][2] = {{-5, 1}, {0, 1}, {1, 1}, {3, 4}, {4, 4}, {5, 8}, {0x40000000, 0x40000000}};
  for (auto [number, power] : powers) EXPECT_EQ(VYR_NextPowerOfTwo(number), power);
  EXPECT_EQ(VYR_CalculateGCD(1000000000, 33333333), 1u);
  EXPECT_EQ(VYR_CalculateGCD(12, 18), 6u);
  EXPECT_EQ(VYR_CalculateGCD(7, 0), 7u);
  const struct {
    float value;
    int numerator, denominator;
  } fractions[] = {
      {0, 0, 1}, {0.5f, 1, 2}, {60, 60, 1}, {59.94f, 2997, 50}, {59.94006f, 60000, 1001}, {1e12f, 0x7FFFFFFF, 1}};
  for (const auto &known : fractions) {
    int numerator, denominator;
    VYR_CalculateFraction(known.value, &numerator, &denominator);
    if (known.denominator <= 1000) {
      EXPECT_EQ(numerator, known.numerator) << known.value;
      EXPECT_EQ(denominator, known.denominator) << known.value;
    } else {
      EXPECT_LE(denominator, 1000);
      EXPECT_NEAR(float(numerator) / float(denominator), known.value, 1e-4);
    }
  }
  EXPECT_TRUE(VYR_StartsWith("abc", "ab") && VYR_StartsWith("abc", "") && !VYR_StartsWith("a", "ab"));
  EXPECT_TRUE(VYR_EndsWith("abc", "bc") && !VYR_EndsWith("abc", "") && !VYR_EndsWith(nullptr, "c"));
}

TEST(Objects, FreeablePropertiesAreFreed) {
  VYR_PropertiesID set = VYR_CreateProperties();
  EXPECT_TRUE(VYR_SetFreeablePointerProperty(set, "block", VYR_AllocateMemory(10)));
  VYR_SetNumberProperty(set, "number", -1);
  std::string lines;
  VYR_SetLogOutputFunction(
      [](void *lines, int, VYR_LogPriority, const char *line) { *static_cast<std::string *>(lines) += line; }, &lines);
  VYR_ClearProperty(set, "block");
  VYR_DumpProperties(set);
  VYR_SetLogOutputFunction(nullptr, nullptr);
  EXPECT_EQ(lines, "number: -1 (ffffffffffffffff)");
  VYR_DestroyProperties(set);
}
