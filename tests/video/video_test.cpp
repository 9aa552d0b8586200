// Video as a whole: the choice of a driver, start and end, and what works without a real screen.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <functional>
#include <filesystem>
#include <string>
#include <vector>

#include "../sweep.h"

// Starts and ends video again and again, mostly on the dummy driver, and checks what it reports
// and leaves behind. There is no common start: the hints are read when video starts, so tests set
// their own first and then call StartOn or VYR_Init, or check the answers without video. TearDown
// ends video before it resets the hints, so that no test hands its driver or settings to the next.
static bool StartOn(const char *drivers) {
  VYR_SetHint("VYR_VIDEO_DRIVER", drivers);
  return VYR_Init(VYR_INIT_VIDEO);
}

class Video : public testing::Test {
 protected:
  void TearDown() override {
    VYR_Quit();
    VYR_ResetHints();
  }
};

TEST_F(Video, DriversAreListed) {
  ASSERT_EQ(VYR_GetNumVideoDrivers(), 2);
  EXPECT_STREQ(VYR_GetVideoDriver(0), "MorphOS");
  EXPECT_STREQ(VYR_GetVideoDriver(1), "dummy");
  for (int index : {-1, 2}) {
    EXPECT_EQ(VYR_GetVideoDriver(index), nullptr);
    EXPECT_STREQ(VYR_GetError(), "Parameter 'index' is invalid");
  }
}

TEST_F(Video, DriversAreChosenByName) {
  // Names are tried in order, and unknown ones are passed over. Case doesn't count, but the whole
  // name has to match: neither dumm nor dummy2 does. Without a hint the first of the driver list
  // is taken.
  const struct {
    const char *drivers, *driver;  // none: the start fails
  } cases[] = {
      {"dummy", "dummy"},     {"nothing,dummy", "dummy"},
      {",dummy,", "dummy"},   {"dummy,MorphOS", "dummy"},
      {"morphos", "MorphOS"}, {"nothing,MorphOS,", "MorphOS"},
      {nullptr, "MorphOS"},   {"", "MorphOS"},
      {"dumm", nullptr},      {"dummy2", nullptr},
      {"Morph", nullptr},
  };
  for (auto [drivers, driver] : cases) {
    SCOPED_TRACE(drivers ? drivers : "(unset)");
    EXPECT_EQ(StartOn(drivers), driver != nullptr);
    if (!driver) {
      EXPECT_EQ(VYR_GetError(), std::string(drivers) + " not available");
      EXPECT_EQ(VYR_WasInit(0), 0u);
      EXPECT_EQ(VYR_GetCurrentVideoDriver(), nullptr);
      EXPECT_STREQ(VYR_GetError(), "Video subsystem has not been initialized");
    } else {
      EXPECT_STREQ(VYR_GetCurrentVideoDriver(), driver);
    }
    // Without an end the next name would not be looked at, since video would be running already.
    VYR_Quit();
  }
}

TEST_F(Video, EndsWithItsWindowsAndStartsAgain) {
  for (int i = 0; i < 2; ++i) {
    ASSERT_TRUE(StartOn("dummy")) << VYR_GetError();
    VYR_Window *window = VYR_CreateWindow("left open", 10, 10, 0);
    ASSERT_TRUE(window) << VYR_GetError();
    VYR_StartTextInput(window);
    VYR_QuitSubSystem(VYR_INIT_VIDEO);
    EXPECT_EQ(VYR_GetKeyboardFocus(), nullptr);
    // The pointer is stale by now: the call has to see that video is off before it looks into the
    // window.
    EXPECT_FALSE(VYR_ShowWindow(window));
    EXPECT_STREQ(VYR_GetError(), "Video subsystem has not been initialized");
  }
}

TEST_F(Video, SurvivesEveryLackOfMemory) {
  SweepAllocations([] {
    if (!StartOn("dummy")) return false;
    VYR_Window *window = VYR_CreateWindow("window", 20, 10, VYR_WINDOW_TRANSPARENT);
    VYR_Surface *shape = VYR_CreateSurface(4, 4, VYR_PIXELFORMAT_RGB24);
    VYR_PropertiesID properties = VYR_CreateProperties();
    // Stops at the first step that fails, so a window or shape that couldn't be made isn't used
    // further. The clean-up stands outside and runs on every path past the start.
    bool done = window && shape && VYR_SetNumberProperty(properties, VYR_PROP_TEXTINPUT_TYPE, 1) &&
                VYR_SetWindowShape(window, shape) && VYR_StartTextInputWithProperties(window, properties) &&
                VYR_GetDisplayProperties(VYR_GetPrimaryDisplay());
    VYR_DestroyProperties(properties);
    VYR_DestroySurface(shape);
    return done;
  });
}

TEST_F(Video, ScreenSaverIsOffWhileItRuns) {
  EXPECT_TRUE(VYR_ScreenSaverEnabled());
  // Before video starts the saver counts as enabled and can't be switched off.
  EXPECT_FALSE(VYR_DisableScreenSaver());
  ASSERT_TRUE(StartOn("dummy"));
  EXPECT_FALSE(VYR_ScreenSaverEnabled());
  EXPECT_TRUE(VYR_DisableScreenSaver()) << "it is off already";
  VYR_Quit();
  VYR_SetHint("VYR_VIDEO_ALLOW_SCREENSAVER", "1");
  ASSERT_TRUE(StartOn("dummy"));
  EXPECT_TRUE(VYR_ScreenSaverEnabled());
}

TEST_F(Video, TextInputBelongsToAWindow) {
  ASSERT_TRUE(StartOn("dummy"));
  VYR_Window *window = VYR_CreateWindow("", 100, 50, 0), *other = VYR_CreateWindow("", 100, 50, 0);
  EXPECT_TRUE(VYR_StopTextInput(window)) << "even if it isn't active";
  EXPECT_TRUE(VYR_StartTextInput(window));
  EXPECT_TRUE(VYR_TextInputActive(window));
  EXPECT_FALSE(VYR_TextInputActive(other));
  const VYR_Rect area = {1, 2, 30, 40};
  VYR_Rect read;
  int cursor;
  EXPECT_TRUE(VYR_SetTextInputArea(window, &area, 5));
  EXPECT_TRUE(VYR_GetTextInputArea(window, &read, &cursor));
  EXPECT_EQ(read.h, 40);
  EXPECT_EQ(cursor, 5);
  // Without an area the cursor is dropped too: 5 is passed, but 0 is read back.
  EXPECT_TRUE(VYR_SetTextInputArea(window, nullptr, 5));
  EXPECT_TRUE(VYR_GetTextInputArea(window, &read, &cursor));
  EXPECT_EQ(read.w, 0);
  EXPECT_EQ(cursor, 0);
  EXPECT_TRUE(VYR_StopTextInput(window));
  EXPECT_FALSE(VYR_TextInputActive(window));
  EXPECT_FALSE(VYR_StartTextInput(nullptr));
  EXPECT_STREQ(VYR_GetError(), "Invalid window");
}

TEST_F(Video, BackgroundTakesTheFocusAndForegroundReturnsIt) {
  ASSERT_TRUE(StartOn("dummy"));
  VYR_Window *window = VYR_CreateWindow("", 10, 10, 0), *other = VYR_CreateWindow("", 10, 10, 0);
  ASSERT_EQ(VYR_GetKeyboardFocus(), other);
  // Opening the windows sent events of its own, which must not be counted below.
  VYR_FlushEvents(VYR_EVENT_QUIT, VYR_EVENT_RENDER_DEVICE_LOST);
  // Takes the events it counts out of the queue, so a second call counts only new ones, at most 8.
  auto count = [](uint32_t type) {
    VYR_Event events[8];
    return VYR_PeepEvents(events, 8, VYR_GET_EVENTS, type, type);
  };
  VYR_SendAppWillEnterBackground();
  EXPECT_EQ(count(VYR_EVENT_WINDOW_MINIMIZED), 2);
  EXPECT_TRUE(VYR_GetWindowFlags(window) & VYR_WINDOW_MINIMIZED);
  EXPECT_EQ(VYR_GetKeyboardFocus(), nullptr);
  VYR_SendAppDidEnterForeground();
  EXPECT_EQ(count(VYR_EVENT_WINDOW_RESTORED), 2);
  // The window that had the focus gets it back, not the first one made.
  EXPECT_EQ(VYR_GetKeyboardFocus(), other);
}

TEST_F(Video, DummyDriverSavesFrames) {
  namespace fs = std::filesystem;
  const fs::path former = fs::current_path(), folder = fs::path(testing::TempDir()) / "vyr3_frames";
  fs::remove_all(folder);
  fs::create_directory(folder);
  // The driver writes its files to the current folder, so the test moves into one of its own and
  // back at the end.
  fs::current_path(folder);
  VYR_SetHint("VYR_VIDEO_DUMMY_SAVE_FRAMES", "1");
  ASSERT_TRUE(StartOn("dummy"));
  VYR_Window *window = VYR_CreateWindow("", 6, 4, 0);
  VYR_Surface *surface = VYR_GetWindowSurface(window);
  ASSERT_TRUE(surface) << VYR_GetError();
  static int frame = 0;  // they are counted from the program's start on
  for (int i = 0; i < 2; ++i) {
    ++frame;
    // The frame's number is the red value, so a file from the wrong frame shows up. It wraps like
    // the uint8_t below: frame 257 has red 1.
    VYR_FillSurfaceRect(surface, nullptr, VYR_MapSurfaceRGB(surface, uint8_t(frame), 2, 3));
    EXPECT_TRUE(VYR_UpdateWindowSurface(window)) << VYR_GetError();
    char file[64];
    snprintf(file, sizeof file, "VYR_window%u-%08d.bmp", unsigned(VYR_GetWindowID(window)), frame);
    VYR_Surface *saved = VYR_LoadBMP(file);
    ASSERT_TRUE(saved) << file << ": " << VYR_GetError();
    uint8_t r = 0, g, b, a;
    // The last pixel of 6 x 4: it can be read only if the picture has its full size.
    EXPECT_TRUE(VYR_ReadSurfacePixel(saved, 5, 3, &r, &g, &b, &a));
    EXPECT_EQ(r, uint8_t(frame));
    VYR_DestroySurface(saved);
  }
  fs::current_path(former);
  fs::remove_all(folder);
}

TEST_F(Video, ThereIsNoTray) {
  EXPECT_EQ(VYR_CreateTray(nullptr, "tooltip"), nullptr);
  EXPECT_STREQ(VYR_GetError(), "That operation is not supported");
  // Starts at 5 to show that even the refused call sets it to 0.
  int count = 5;
  EXPECT_EQ(VYR_GetTrayMenuEntries(nullptr, &count), nullptr);
  EXPECT_STREQ(VYR_GetError(), "Parameter 'menu' is invalid");
  EXPECT_EQ(count, 0);
}

// No driver has them: each function says so, and what needs no driver still answers.
TEST_F(Video, ThereIsNoVulkanAndNoMetal) {
  int handle;
  uint64_t surface = 0;
  // Starts at 1, so the case below fails unless the call sets it to 0.
  uint32_t count = 1;
  EXPECT_FALSE(VYR_Vulkan_LoadLibrary(nullptr));
  EXPECT_STREQ(VYR_GetError(), "Video subsystem has not been initialized");
  ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
  VYR_Window *window = VYR_CreateWindow("", 100, 80, 0);
  const std::pair<std::function<bool()>, const char *> cases[] = {
      {[] { return VYR_Vulkan_LoadLibrary(nullptr); },
       "No dynamic Vulkan support in current VYR video driver (MorphOS)"},
      {[] { return VYR_Vulkan_GetVkGetInstanceProcAddr() != nullptr; }, "No Vulkan loader has been loaded"},
      {[&] { return VYR_Vulkan_GetInstanceExtensions(&count) || count; }, "That operation is not supported"},
      {[&] { return VYR_Vulkan_CreateSurface(window, &handle, nullptr, &surface); }, "That operation is not supported"},
      {[&] { return VYR_Vulkan_CreateSurface(nullptr, &handle, nullptr, &surface); }, "Invalid window"},
      {[&] { return VYR_Vulkan_GetPresentationSupport(&handle, nullptr, 0); }, "Parameter 'physicalDevice' is invalid"},
      {[&] { return VYR_Metal_CreateView(window) != nullptr; }, "That operation is not supported"},
      {[&] { return VYR_Metal_GetLayer(&handle) != nullptr; }, "Metal is not supported."},
  };
  for (const auto &[call, error] : cases) {
    // Otherwise the message of the case before could pass for this one's; some neighbouring rows
    // expect the same words.
    VYR_ClearError();
    EXPECT_FALSE(call());
    EXPECT_STREQ(VYR_GetError(), error);
  }
  EXPECT_TRUE(VYR_Vulkan_GetPresentationSupport(&handle, &handle, 0));
  // These return nothing to check; they only have to come back, though no driver here has what
  // they release.
  VYR_Vulkan_DestroySurface(&handle, 1, nullptr);
  VYR_Vulkan_UnloadLibrary();
  VYR_Metal_DestroyView(&handle);
}
