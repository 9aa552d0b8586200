// The choice of a driver, and what the core does for one that offers little. "triangles" draws with the software
// driver's means into a surface that stands for the screen, but has only points, lines and geometry.
#include <iterator>

#include "tests/render/scene.h"
#include "tests/render/screen_driver.h"

static bool CreateTriangles(VYR_Renderer *renderer, VYR_Window *, VYR_PropertiesID properties) {
  if (!CreateScreenDriver(renderer, properties)) return false;
  RenderOperations &ops = renderer->ops;
  ops.queue_fill_rects = nullptr;
  ops.queue_copy = nullptr;
  ops.queue_copy_ex = nullptr;
  ops.set_vsync = [](VYR_Renderer *, int vsync) { return vsync != 1; };
  return true;
}
static bool CreateBroken(VYR_Renderer *renderer, VYR_Window *, VYR_PropertiesID) {
  renderer->npot_texture_wrap_unsupported = true;  // must not stay
  return VYR_SetError("Broken today");
}
static constexpr VYR_RenderDriver kBroken = {CreateBroken, "broken"}, kTriangles = {CreateTriangles, "triangles"};
static constexpr const VYR_RenderDriver *kDrivers[] = {&kBroken, &kTriangles, &SW_RenderDriver};
const RenderDrivers kRenderDrivers = {kDrivers, std::size(kDrivers)};

class Drivers : public testing::Test {
 protected:
  void SetUp() override {
    VYR_SetHint("VYR_VIDEO_DRIVER", "dummy");
    ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO));
    window = VYR_CreateWindow("", 320, 200, 0);
    screen = VYR_CreateSurface(320, 200, VYR_PIXELFORMAT_XRGB8888);
  }
  void TearDown() override {
    VYR_Quit();
    VYR_DestroySurface(screen);
    VYR_ResetHints();
  }
  VYR_Window *window;
};

TEST_F(Drivers, AreChosenByName) {
  const struct {
    const char *names, *hint, *result;  // a driver, or the error
  } cases[] = {
      {nullptr, nullptr, "triangles"},
      {nullptr, "software", "software"},
      {"triangles", "software", "triangles"},
      {"SoftWare", nullptr, "software"},
      {"soft", nullptr, "soft not available"},
      {",software", nullptr, "software"},
      {"software,", nullptr, "software"},
      {"none,software", nullptr, "software"},
      {"broken,triangles", nullptr, "triangles"},
      {"broken", nullptr, "Broken today"},
      {"broken,none", nullptr, "Broken today"},
      {"none,other", nullptr, "none,other not available"},
  };
  for (auto &c : cases) {
    VYR_SetHint("VYR_RENDER_DRIVER", c.hint);
    VYR_Renderer *renderer = VYR_CreateRenderer(window, c.names);
    EXPECT_STREQ(renderer ? VYR_GetRendererName(renderer) : VYR_GetError(), c.result);
    if (!renderer) continue;
    EXPECT_FALSE(renderer->npot_texture_wrap_unsupported);
    EXPECT_EQ(VYR_GetWindowRenderer(window), renderer);
    EXPECT_FALSE(VYR_CreateRenderer(window, nullptr));
    VYR_DestroyRenderer(renderer);
    EXPECT_FALSE(VYR_GetWindowRenderer(window));
  }
  EXPECT_STREQ(VYR_GetRenderDriverName(VYR_GetNumRenderDrivers() - 1), "software");
  EXPECT_FALSE(VYR_GetRenderDriverName(VYR_GetNumRenderDrivers()) || VYR_GetRenderDriverName(-1));
  EXPECT_FALSE(VYR_CreateGPURenderer(nullptr, window));
  EXPECT_STREQ(VYR_GetError(), "gpu not available");
  EXPECT_FALSE(VYR_CreateRenderer(nullptr, "software"));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'window' is invalid");
  ASSERT_TRUE(VYR_GetWindowSurface(window));
  EXPECT_FALSE(VYR_CreateRenderer(window, nullptr));
  EXPECT_STREQ(VYR_GetError(), "Surface already associated with window");
}

// Texels are not smoothed, and slanted edges lie a little elsewhere.
TEST_F(Drivers, NeedNoMoreThanTriangles) {
  for (const char *method : {"1", "3"}) {  // lines as points, and as triangles
    VYR_SetHint("VYR_RENDER_LINE_METHOD", method);
    VYR_Renderer *renderer = VYR_CreateRenderer(window, "triangles");
    ASSERT_TRUE(renderer) << VYR_GetError();
    DrawScene(renderer);
    EXPECT_LT(CountWrongPixels(screen, 48), 320 * 200 / 40);
    VYR_DestroyRenderer(renderer);
  }
}

// A driver that can't wait for the display is paced, until it can again.
TEST_F(Drivers, ArePacedOnlyWhileTheyCannotWait) {
  VYR_Renderer *renderer = VYR_CreateRenderer(window, "triangles");
  ASSERT_TRUE(renderer) << VYR_GetError();
  for (int vsync : {1, 0, 1, 2}) {
    ASSERT_TRUE(VYR_SetRenderVSync(renderer, vsync));
    EXPECT_EQ(renderer->simulate_vsync, vsync == 1);
  }
}

// A driver with neither rectangles nor triangles once crashed the first program that filled one.
TEST_F(Drivers, RefuseWhatTheyCannotDraw) {
  VYR_Renderer *renderer = VYR_CreateRenderer(window, "triangles");
  ASSERT_TRUE(renderer);
  renderer->ops.queue_geometry = nullptr;
  VYR_FRect rect = {1, 2, 3, 4};
  EXPECT_FALSE(VYR_RenderFillRect(renderer, &rect));
  EXPECT_STREQ(VYR_GetError(), "That operation is not supported");
}
