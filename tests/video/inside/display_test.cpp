// Displays and modes as drivers report them.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <memory>
#include <string>
#include <vector>

#include "events/events_p.h"
#include "video/displays_p.h"

// Checks displays from the driver's side: modes are added, sorted and matched, displays are placed
// and removed, and changes send events. Most changes go in through the internal calls and are read
// back through the public ones. The fixture keeps a pointer to the dummy driver's display, which
// holds until that display is removed. Mode builds a mode, Add offers it to the display, and Text
// writes it like 800x600@60*1 for comparing.
class DriverDisplays : public testing::Test {
 protected:
  void SetUp() override {
    VYR_SetHint("VYR_VIDEO_DRIVER", "dummy");
    ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
    display = VYR_GetVideoDisplay(VYR_GetPrimaryDisplay());
  }
  void TearDown() override {
    VYR_Quit();
    VYR_ResetHints();
  }
  // Starts from zeros, so the refresh rate has no fraction yet.
  static VYR_DisplayMode Mode(int w, int h, float rate = 60, float density = 1) {
    VYR_DisplayMode mode = {};
    mode.format = VYR_PIXELFORMAT_XRGB8888;
    mode.w = w;
    mode.h = h;
    mode.refresh_rate = rate;
    mode.pixel_density = density;
    return mode;
  }
  bool Add(const VYR_DisplayMode &mode) { return VYR_AddFullscreenDisplayMode(display, &mode); }
  static std::string Text(const VYR_DisplayMode &mode) {
    char text[64];
    snprintf(text, sizeof text, "%dx%d@%g*%g", mode.w, mode.h, mode.refresh_rate, mode.pixel_density);
    return text;
  }
  VYR_VideoDisplay *display;
};

TEST_F(DriverDisplays, SortTheirModes) {
  for (const VYR_DisplayMode &mode :
       {Mode(640, 480), Mode(1024, 768, 60, 2), Mode(1024, 768, 75), Mode(800, 600), Mode(1024, 768), Mode(800, 500)})
    EXPECT_TRUE(Add(mode));
  VYR_DisplayMode again = Mode(800, 600);
  // Driver data of its own doesn't make it a new mode: size, rate and density are the same, so it
  // is refused.
  again.internal = &again;
  EXPECT_FALSE(Add(again));
  std::vector<std::string> modes;
  int count;
  VYR_DisplayMode **list = VYR_GetFullscreenDisplayModes(display->id, &count);
  for (int i = 0; i < count; ++i) modes.push_back(Text(*list[i]));
  VYR_FreeMemory(list);
  // Wider modes come first, then higher ones. Within one size, 75 comes before 60 and density 1
  // before 2.
  EXPECT_EQ(modes, std::vector<std::string>({"1024x768@75*1", "1024x768@60*1", "1024x768@60*2", "800x600@60*1",
                                             "800x500@60*1", "640x480@60*1"}));

  const struct {
    int w, h;
    float rate;
    bool dense;
    const char *closest;
  } cases[] = {
      {800, 600, 0, false, "800x600@60*1"},   {700, 500, 0, false, "800x600@60*1"},
      {800, 500, 0, false, "800x500@60*1"},   {1024, 768, 80, false, "1024x768@75*1"},
      {1024, 768, 60, true, "1024x768@60*2"}, {1024, 768, 60, false, "1024x768@60*1"},
      {2000, 2000, 0, false, nullptr},        {640, 700, 0, false, "1024x768@60*1"},
  };
  // A mode must be large enough both ways: 640 x 700 passes over 800x600, which is too low. For
  // 700 x 500 the ratio is 1.4, nearer to the 1.33 of 800x600 than to the 1.6 of 800x500. Asking
  // for a rate of 80 finds 75.
  for (auto &wanted : cases) {
    VYR_DisplayMode mode;
    SCOPED_TRACE(testing::Message() << wanted.w << "x" << wanted.h);
    EXPECT_EQ(VYR_GetClosestFullscreenDisplayMode(display->id, wanted.w, wanted.h, wanted.rate, wanted.dense, &mode),
              wanted.closest != nullptr);
    // After a failure there is no mode to compare.
    if (wanted.closest) EXPECT_EQ(Text(mode), wanted.closest);
  }
}

// The current mode once was another one after a better mode had come, or when the list had grown.
TEST_F(DriverDisplays, KeepTheirCurrentMode) {
  Add(Mode(1000, 1));
  // The current mode is one in the list itself, so it has to be followed when the list moves.
  ASSERT_TRUE(VYR_SetDisplayModeForDisplay(display, &display->fullscreen_modes[0]));
  VYR_Rect bounds;
  for (int i = 0; i < 70; ++i) {
    // Even rounds add narrower modes, 999, 997 and so on, which go behind the current one. Odd
    // rounds add wider ones, 1002, 1004 and so on, which go before it and shift it.
    Add(Mode(i % 2 ? 1001 + i : 999 - i, 1));
    EXPECT_EQ(VYR_GetCurrentDisplayMode(display->id)->w, 1000);
  }
  EXPECT_TRUE(VYR_GetDisplayBounds(display->id, &bounds));
  EXPECT_EQ(bounds.w, 1000);
  VYR_ResetFullscreenDisplayModes(display);
  // With the list gone, the desktop's mode is the current one again.
  EXPECT_EQ(VYR_GetCurrentDisplayMode(display->id)->w, 1024);
}

TEST_F(DriverDisplays, KnowRatesAsFractions) {
  VYR_DisplayMode mode = Mode(1, 1, 0);
  // The rate is 0, so it is worked out from the fraction: 60000 / 1001 is about 59.94.
  mode.refresh_rate_numerator = 60000;
  mode.refresh_rate_denominator = 1001;
  VYR_FinalizeDisplayMode(&mode);
  EXPECT_FLOAT_EQ(mode.refresh_rate, 59.94f);
  // Now the other way: the rate is given and the fraction has to be found, which may be slightly
  // off. A density of 0 becomes 1.
  mode = Mode(1, 1, 59.94f, 0);
  VYR_FinalizeDisplayMode(&mode);
  EXPECT_NEAR(double(mode.refresh_rate_numerator) / mode.refresh_rate_denominator, 59.94, 0.001);
  EXPECT_EQ(mode.pixel_density, 1);
}

TEST_F(DriverDisplays, StandSideBySide) {
  VYR_DisplayMode mode = Mode(800, 600);
  VYR_VideoDisplay added = {};
  added.desktop_mode = mode;
  added.name = const_cast<char *>("second");
  VYR_DisplayID first = display->id, second = VYR_AddVideoDisplay(&added, true);
  ASSERT_TRUE(second);
  EXPECT_TRUE(VYR_HasEvent(VYR_EVENT_DISPLAY_ADDED));
  EXPECT_STREQ(VYR_GetDisplayName(second), "second");
  VYR_Rect bounds, area = VYR_GetVideoDevice()->desktop_area;
  VYR_GetDisplayBounds(second, &bounds);
  // The new display begins where the first one ends, so both together are 1024 + 800 = 1824 wide.
  EXPECT_EQ(bounds.x, 1024);
  EXPECT_EQ(area.w, 1824);
  EXPECT_EQ(VYR_GetDisplayAtOrigin(1024, 0), second);
  // Column 1023 is the last of the first display. The last two points lie above the second and
  // left of the first, and get the nearest display.
  const VYR_Point points[] = {{1023, 5}, {1024, 5}, {1100, -50}, {-9, 700}};
  const VYR_DisplayID nearest[] = {first, second, second, first};
  for (int i = 0; i < 4; ++i) EXPECT_EQ(VYR_GetDisplayForPoint(&points[i]), nearest[i]) << i;

  // From here on the fixture's display pointer must not be used. The second display becomes the
  // primary one, and the desktop shrinks to its 800.
  VYR_DelVideoDisplay(first, true);
  EXPECT_TRUE(VYR_HasEvent(VYR_EVENT_DISPLAY_REMOVED));
  EXPECT_EQ(VYR_GetPrimaryDisplay(), second);
  EXPECT_EQ(VYR_GetVideoDevice()->desktop_area.w, 800);
}

TEST_F(DriverDisplays, ReportNewDesktopModes) {
  VYR_DisplayMode mode = Mode(800, 600);
  VYR_SetDesktopDisplayMode(display, &mode);
  // The mode came without an ID, and the call filled it in.
  EXPECT_EQ(display->desktop_mode.displayID, display->id);
  EXPECT_TRUE(VYR_HasEvent(VYR_EVENT_DISPLAY_DESKTOP_MODE_CHANGED));
  EXPECT_TRUE(VYR_HasEvent(VYR_EVENT_DISPLAY_CURRENT_MODE_CHANGED));
  // Removes the events of the first change, so that the last check sees just what the repeated
  // call sends: nothing, as the mode is the same.
  VYR_FlushEvents(VYR_EVENT_QUIT, VYR_EVENT_RENDER_DEVICE_LOST);
  VYR_SetDesktopDisplayMode(display, &mode);
  EXPECT_FALSE(VYR_HasEvents(VYR_EVENT_QUIT, VYR_EVENT_RENDER_DEVICE_LOST));
}
