// Displays as applications see them, on the driver without a screen: one of 1024 x 768.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

// Checks displays through the public calls: what they report, the hint for their usable bounds,
// the empty list of full-screen modes, and the errors for a wrong ID or after video has quit.
// SetUp gives the driver hint before VYR_Init, which picks the driver, and keeps the primary
// display's ID for the tests. TearDown resets the hints, so that none reaches a later test.
class Displays : public testing::Test {
 protected:
  void SetUp() override {
    VYR_SetHint("VYR_VIDEO_DRIVER", "dummy");
    ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
    display = VYR_GetPrimaryDisplay();
  }
  void TearDown() override {
    VYR_Quit();
    VYR_ResetHints();
  }
  VYR_DisplayID display;
};

// Global like VYR_Rect itself, so that the test macros find it through the type of their
// arguments.
static bool operator==(const VYR_Rect &a, const VYR_Rect &b) {
  return a.x == b.x && a.y == b.y && a.w == b.w && a.h == b.h;
}

TEST_F(Displays, TellWhatTheyAre) {
  int count;
  VYR_DisplayID *displays = VYR_GetDisplays(&count);
  ASSERT_EQ(count, 1);
  EXPECT_EQ(displays[0], display);
  // The list ends with a zero ID, which count leaves out.
  EXPECT_EQ(displays[1], 0u);
  VYR_FreeMemory(displays);
  EXPECT_EQ(VYR_GetDisplayName(display), std::to_string(display));
  EXPECT_EQ(VYR_GetDisplayContentScale(display), 1);
  EXPECT_EQ(VYR_GetCurrentDisplayOrientation(display), VYR_ORIENTATION_LANDSCAPE);
  // The default is true, so false has to come from the property itself.
  EXPECT_FALSE(VYR_GetBooleanProperty(VYR_GetDisplayProperties(display), "VYR.display.HDR_enabled", true));
  EXPECT_EQ(VYR_GetDesktopDisplayMode(display), VYR_GetCurrentDisplayMode(display));
  EXPECT_EQ(VYR_GetDesktopDisplayMode(display)->pixel_density, 1);
  // A rectangle that touches no display still gets the nearest one.
  VYR_Rect far_away = {5000, -5000, 10, 10};
  EXPECT_EQ(VYR_GetDisplayForRect(&far_away), display);
}

TEST_F(Displays, UsableBoundsMayBeGiven) {
  const VYR_Rect whole = {0, 0, 1024, 768};
  const struct {
    const char *hint;
    VYR_Rect expected;
  } cases[] = {
      {nullptr, whole}, {"0,20,1024,700", {0, 20, 1024, 700}}, {"0,20,1024", whole}, {"all", whole}, {"", whole}};
  // Four numbers are needed. Three, a word or an empty text leave the whole display usable, as
  // does no hint at all.
  for (auto &[hint, expected] : cases) {
    VYR_SetHint("VYR_DISPLAY_USABLE_BOUNDS", hint);
    VYR_Rect bounds;
    ASSERT_TRUE(VYR_GetDisplayUsableBounds(display, &bounds));
    EXPECT_EQ(bounds, expected) << (hint ? hint : "(unset)");
  }
}

TEST_F(Displays, WithoutModesForFullScreen) {
  // Starts at 5 to show that the call writes the zero.
  int count = 5;
  VYR_DisplayMode **modes = VYR_GetFullscreenDisplayModes(display, &count), closest;
  ASSERT_TRUE(modes);
  // No modes still means a list, with just its null end, and it has to be freed.
  EXPECT_EQ(modes[0], nullptr);
  EXPECT_EQ(count, 0);
  VYR_FreeMemory(modes);
  EXPECT_FALSE(VYR_GetClosestFullscreenDisplayMode(display, 640, 480, 0, true, &closest));
  EXPECT_STREQ(VYR_GetError(), "Couldn't find any matching video modes");
}

TEST_F(Displays, ThatAreNotThere) {
  VYR_Rect rect;
  // The first round ends by quitting video, so the same calls then fail for the other reason.
  for (bool running : {true, false}) {
    const char *error = running ? "Invalid display" : "Video subsystem has not been initialized";
    EXPECT_FALSE(VYR_GetDisplayBounds(display + 1, &rect));
    EXPECT_STREQ(VYR_GetError(), error);
    EXPECT_EQ(VYR_GetDisplayName(0), nullptr);
    EXPECT_EQ(VYR_GetFullscreenDisplayModes(0, nullptr), nullptr);
    EXPECT_STREQ(VYR_GetError(), error);
    VYR_QuitSubSystem(VYR_INIT_VIDEO);
  }
  EXPECT_EQ(VYR_GetPrimaryDisplay(), 0u);
}
