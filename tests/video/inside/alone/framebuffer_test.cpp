// Window surfaces that a renderer shows. Its "hardware" is the software renderer on a surface that stands for the
// screen.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <iterator>

#include "tests/render/screen_driver.h"
#include "video/video_p.h"

// Checks window surfaces that reach the screen through a renderer. A pretended hardware driver,
// listed beside the software one, draws on the shared surface screen and counts what it presents;
// tests paint a window's surface, update it and read the red back from there. The static variables
// steer that driver: available lets its creation fail, and watcher is called in the middle of it.
// SetUp sets presented and available anew, but not watcher.
static int presented;
static bool available;
static void (*watcher)(VYR_Window *window);  // hears that the driver makes the window anew

static bool CreateHardware(VYR_Renderer *renderer, VYR_Window *window, VYR_PropertiesID properties) {
  if (!available) return VYR_SetError("No hardware");
  // Called before the driver is built, while the window's surface is still being made, so a
  // watcher can ask for it again or destroy the window.
  if (watcher) watcher(window);
  if (!CreateScreenDriver(renderer, properties)) return false;
  // Replaces the function that CreateScreenDriver has set. It counts and reports success in one
  // expression.
  renderer->ops.render_present = [](VYR_Renderer *) { return ++presented > 0; };
  return true;
}
static constexpr VYR_RenderDriver kHardware = {CreateHardware, "hardware"};
// The software driver comes first but isn't taken by itself: when the hardware isn't available,
// the cases below expect no renderer unless a hint asks for one.
static constexpr const VYR_RenderDriver *kDrivers[] = {&SW_RenderDriver, &kHardware};
const RenderDrivers kRenderDrivers = {kDrivers, std::size(kDrivers)};

class TextureFramebuffer : public testing::Test {
 protected:
  void SetUp() override {
    VYR_SetHint("VYR_VIDEO_DRIVER", "dummy");
    ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO));
    VYR_GetVideoDevice()->is_dummy = false;  // it would keep to its own framebuffer
    screen = VYR_CreateSurface(64, 48, VYR_PIXELFORMAT_XRGB8888);
    presented = 0;
    available = true;
  }
  // Video ends first, because windows that a test left open may have renderers that still draw on
  // screen.
  void TearDown() override {
    VYR_Quit();
    VYR_DestroySurface(screen);
    VYR_ResetHints();
  }
  static uint8_t RedAt(int x, int y) {
    uint8_t r = 0, g, b, a;
    VYR_ReadSurfacePixel(screen, x, y, &r, &g, &b, &a);
    return r;
  }
};

TEST_F(TextureFramebuffer, ShowsTheSurface) {
  VYR_Window *window = VYR_CreateWindow("", 64, 48, 0);
  VYR_Surface *surface = VYR_GetWindowSurface(window);
  ASSERT_TRUE(surface) << VYR_GetError();
  VYR_ClearSurface(surface, 1, 0, 0, 1);
  // One pixel is given, but the whole of row 20 is shown, up to column 63, and row 21 isn't. The
  // other rectangle begins just below the last row, 47, so updating it succeeds without presenting
  // anything.
  const VYR_Rect row = {10, 20, 1, 1}, outside = {0, 48, 64, 5};
  EXPECT_TRUE(VYR_UpdateWindowSurfaceRects(window, &row, 1));
  EXPECT_EQ(RedAt(63, 20), 255);
  EXPECT_EQ(RedAt(63, 21), 0);
  EXPECT_TRUE(VYR_UpdateWindowSurfaceRects(window, &outside, 1));
  EXPECT_EQ(presented, 1);
  EXPECT_TRUE(VYR_UpdateWindowSurface(window));
  EXPECT_EQ(RedAt(0, 47), 255);

  VYR_SetWindowSize(window, 30, 20);
  // The old surface has the old size, so it must be fetched again after a resize.
  surface = VYR_GetWindowSurface(window);
  ASSERT_TRUE(surface) << VYR_GetError();
  EXPECT_EQ(surface->w, 30);
  EXPECT_TRUE(VYR_UpdateWindowSurface(window));
  EXPECT_TRUE(VYR_DestroyWindowSurface(window));
  // The renderer was made for the surface and goes with it.
  EXPECT_FALSE(VYR_GetWindowRenderer(window));
  EXPECT_TRUE(VYR_GetWindowSurface(VYR_CreateWindow("", 10, 10, VYR_WINDOW_TRANSPARENT)));
}

// It once was made twice, and the first one lost.
TEST_F(TextureFramebuffer, IsMadeOnceWhateverWatchersDo) {
  // The inner request must fail while the outer one goes on and succeeds.
  watcher = [](VYR_Window *window) { EXPECT_FALSE(VYR_GetWindowSurface(window)); };
  VYR_Window *window = VYR_CreateWindow("", 64, 48, 0);
  EXPECT_TRUE(VYR_GetWindowSurface(window)) << VYR_GetError();
  EXPECT_TRUE(VYR_UpdateWindowSurface(window));
  // Here the window is gone before its renderer is finished. That must end in an error, not in
  // work on a destroyed window.
  watcher = VYR_DestroyWindow;
  EXPECT_FALSE(VYR_GetWindowSurface(VYR_CreateWindow("", 64, 48, 0)));
  EXPECT_STREQ(VYR_GetError(), "Invalid window");
  // Being static, it would otherwise destroy the windows of the next test.
  watcher = nullptr;
}

TEST_F(TextureFramebuffer, IsLeftOutWhenNotWantedOrNotThere) {
  const struct {
    const char *acceleration, *driver;
    bool there, used;
  } cases[] = {
      {nullptr, nullptr, true, true},    {nullptr, nullptr, false, false},           {"0", nullptr, true, false},
      {"False", nullptr, true, false},   {"SOFTWARE", nullptr, true, false},         {"1", "", true, true},
      {nullptr, "software", true, true}, {nullptr, "software,hardware", true, true}, {"hardware", "none", true, true},
      {nullptr, "none", true, false},
  };
  // "0", "False" and "SOFTWARE" turn the renderer off. A driver named as the acceleration wins
  // over the other hint: "hardware" is used in spite of "none".
  for (const auto &c : cases) {
    VYR_SetHint("VYR_FRAMEBUFFER_ACCELERATION", c.acceleration);
    VYR_SetHint("VYR_RENDER_DRIVER", c.driver);
    available = c.there;
    // The device remembers its choice, so this is cleared to let the hints of this case decide.
    VYR_GetVideoDevice()->framebuffer_chosen = false;
    auto own = VYR_GetVideoDevice()->framebuffer;
    VYR_Window *window = VYR_CreateWindow("", 64, 48, 0);
    EXPECT_TRUE(VYR_GetWindowSurface(window)) << VYR_GetError();
    EXPECT_EQ(VYR_GetWindowRenderer(window) != nullptr, c.used) << &c - cases;
    EXPECT_TRUE(VYR_UpdateWindowSurface(window));
    VYR_DestroyWindow(window);
    // Without a renderer the device must keep the framebuffer functions it had before.
    if (!c.used) EXPECT_EQ(VYR_GetVideoDevice()->framebuffer, own);
    // The next case needs a new device, and is_dummy has to be cleared on it again.
    VYR_QuitSubSystem(VYR_INIT_VIDEO);
    VYR_InitSubSystem(VYR_INIT_VIDEO);
    VYR_GetVideoDevice()->is_dummy = false;
  }
}
