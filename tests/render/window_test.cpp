// Renderers on windows, on the driver without a screen.
#include <gtest/gtest.h>

#include "../sweep.h"
#include "scene.h"

// Checks that a renderer tied to a window goes on drawing, or fails with an error, while that
// window is resized, shaped or destroyed. The fixture starts video for each test and makes a 320
// by 200 window with its renderer; most tests draw with Fill and read the picture back through
// OnlyColor. TearDown ends video as a whole, so a test may leave both objects destroyed or
// replaced.
class RendererOnWindow : public testing::Test {
 protected:
  void SetUp() override {
    VYR_SetHint("VYR_VIDEO_DRIVER", "dummy");
    ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
    ASSERT_TRUE(VYR_CreateWindowAndRenderer("", 320, 200, 0, &window, &renderer)) << VYR_GetError();
  }
  void TearDown() override {
    VYR_Quit();
    // Otherwise a hint such as VYR_INVALID_PARAM_CHECKS would still hold in the next test.
    VYR_ResetHints();
  }
  // The colour in the middle of a picture's left edge, and whether all of it has that colour.
  uint32_t OnlyColor(const VYR_Rect *area) {
    VYR_Surface *picture = VYR_RenderReadPixels(renderer, area);
    EXPECT_TRUE(picture) << VYR_GetError();
    // The others are compared with the pixel at (0, 0); a mixed picture fails, and the caller
    // still gets this corner's colour.
    uint32_t color = Canvas::ColorAt(picture, 0, 0);
    for (int y = 0; y < picture->h; ++y)
      for (int x = 0; x < picture->w; ++x) EXPECT_EQ(Canvas::ColorAt(picture, x, y), color) << x << "," << y;
    VYR_DestroySurface(picture);
    return color;
  }
  // The null rectangle fills the current target or view. The draw colour stays set afterwards, and
  // a later VYR_RenderClear uses it.
  void Fill(uint8_t r, uint8_t g, uint8_t b) {
    VYR_SetRenderDrawColor(renderer, r, g, b, 255);
    VYR_RenderFillRect(renderer, nullptr);
  }

  VYR_Window *window;
  VYR_Renderer *renderer;
};

TEST_F(RendererOnWindow, ShowsTheSameScene) {
  DrawScene(renderer);
  VYR_Surface *picture = VYR_RenderReadPixels(renderer, nullptr);
  EXPECT_EQ(CountWrongPixels(picture), 0);
  VYR_DestroySurface(picture);
  EXPECT_TRUE(VYR_RenderPresent(renderer)) << VYR_GetError();
}

// The size changes while a texture is drawn into: its picture once landed in the window, or was cut to the window's
// view.
TEST_F(RendererOnWindow, MayChangeItsSizeAtAnyTime) {
  VYR_SetRenderLogicalPresentation(renderer, 100, 100, VYR_LOGICAL_PRESENTATION_LETTERBOX);
  VYR_Texture *target = VYR_CreateTexture(renderer, VYR_PIXELFORMAT_XRGB8888, VYR_TEXTUREACCESS_TARGET, 40, 30);
  ASSERT_TRUE(VYR_SetRenderTarget(renderer, target)) << VYR_GetError();
  Fill(255, 0, 0);
  ASSERT_TRUE(VYR_SetWindowSize(window, 600, 400));
  Fill(0, 255, 0);
  EXPECT_EQ(OnlyColor(nullptr), 0x00FF00u);
  ASSERT_TRUE(VYR_SetRenderTarget(renderer, nullptr));

  int w, h;
  VYR_FRect logical;
  EXPECT_TRUE(VYR_GetRenderOutputSize(renderer, &w, &h) && w == 600 && h == 400) << w << " " << h;
  // The scale is the smaller of 600 / 100 and 400 / 100, so the picture is 4 * 100 = 400 wide and
  // starts at (600 - 400) / 2 = 100.
  EXPECT_TRUE(VYR_GetRenderLogicalPresentationRect(renderer, &logical) && logical.x == 100 && logical.w == 400);
  // The clear takes the green left by the last Fill and covers the bars too, while the blue fill
  // stays inside the logical picture.
  VYR_RenderClear(renderer);
  Fill(0, 0, 255);
  VYR_Rect bar = {0, 0, 100, 400}, middle = {100, 0, 400, 400};
  EXPECT_EQ(OnlyColor(&middle), 0x0000FFu);
  VYR_SetRenderLogicalPresentation(renderer, 0, 0, VYR_LOGICAL_PRESENTATION_DISABLED);
  EXPECT_EQ(OnlyColor(&bar), 0x00FF00u);
  EXPECT_TRUE(VYR_RenderPresent(renderer));

  VYR_DestroyWindowSurface(window);  // the renderer once went on reading it
  EXPECT_TRUE(VYR_GetRenderOutputSize(renderer, &w, &h) && w == 600 && h == 400) << w << " " << h;
  Fill(1, 2, 3);
  EXPECT_EQ(OnlyColor(nullptr), 0x010203u);
}

TEST_F(RendererOnWindow, OutlivesItsWindow) {
  VYR_SetHint("VYR_INVALID_PARAM_CHECKS", "1");  // the MorphOS driver does so
  VYR_Texture *texture = VYR_CreateTexture(renderer, VYR_PIXELFORMAT_XRGB8888, VYR_TEXTUREACCESS_TARGET, 4, 4);
  VYR_SetRenderTarget(renderer, texture);
  VYR_RenderClear(renderer);
  VYR_DestroyWindow(window);
  const char *gone = "Renderer's window has been destroyed, can't use further";
  EXPECT_FALSE(VYR_GetRendererName(renderer));
  EXPECT_STREQ(VYR_GetError(), gone);
  EXPECT_FALSE(VYR_FlushRenderer(renderer));
  EXPECT_FALSE(VYR_RenderPresent(renderer));
  EXPECT_STREQ(VYR_GetError(), gone);
  VYR_DestroyTexture(texture);  // went with the window; once it was freed twice
  VYR_DestroyRenderer(renderer);
  // The second call gets a renderer that is already gone and must not free it again.
  VYR_DestroyRenderer(renderer);
  // With this value a pointer to a destroyed window is recognised, and window still holds the old
  // address.
  VYR_SetHint("VYR_INVALID_PARAM_CHECKS", "2");
  EXPECT_FALSE(VYR_CreateRenderer(window, nullptr));
  EXPECT_STREQ(VYR_GetError(), "Invalid window");
}

// The end of video took the renderers of all surfaces along.
TEST_F(RendererOnWindow, OthersOutliveVideo) {
  Canvas canvas(4, 4);
  VYR_QuitSubSystem(VYR_INIT_VIDEO);
  EXPECT_FALSE(VYR_RenderClear(renderer));
  VYR_SetRenderDrawColor(canvas.renderer, 1, 2, 3, 255);
  EXPECT_TRUE(VYR_RenderClear(canvas.renderer) && VYR_FlushRenderer(canvas.renderer)) << VYR_GetError();
  EXPECT_EQ(canvas.Pixel(2, 2), 0x010203u);
  VYR_DestroyRenderer(renderer);
}

// What still waited at the renderer's end was drawn into freed memory.
TEST(RendererOnSurface, OutlivesIt) {
  for (bool own_pixels : {false, true}) {
    std::vector<uint32_t> pixels(16);
    // The pitch is 4 pixels of 4 bytes, 16. In this case the pixels belong to the vector, not to
    // the surface.
    VYR_Surface *surface = own_pixels ? VYR_CreateSurfaceFrom(4, 4, VYR_PIXELFORMAT_XRGB8888, pixels.data(), 16)
                                      : VYR_CreateSurface(4, 4, VYR_PIXELFORMAT_XRGB8888);
    VYR_Renderer *renderer = VYR_CreateSoftwareRenderer(surface);
    // This gives up only the test's hold on the surface; the renderer needs its own to go on
    // drawing.
    VYR_DestroySurface(surface);
    EXPECT_TRUE(VYR_RenderClear(renderer) && VYR_FlushRenderer(renderer)) << VYR_GetError();
    // No flush follows, so this clear may still be waiting when the renderer is destroyed.
    VYR_RenderClear(renderer);
    // Swapping with an empty vector gives the memory back, where clear() would keep it.
    std::vector<uint32_t>().swap(pixels);
    VYR_DestroyRenderer(renderer);
  }
}

// A window's surface is the window's, and its pixels go with it.
TEST_F(RendererOnWindow, LeavesTheSurfaceToTheWindow) {
  for (bool window_first : {false, true}) {
    VYR_Window *other = VYR_CreateWindow("", 32, 32, 0);
    VYR_Renderer *on_surface = VYR_CreateSoftwareRenderer(VYR_GetWindowSurface(other));
    EXPECT_TRUE(VYR_RenderClear(on_surface) && VYR_FlushRenderer(on_surface)) << VYR_GetError();
    if (window_first) VYR_DestroyWindow(other);
    // These results go unchecked, as the window may be gone; the calls only must not touch its
    // pixels then.
    VYR_SetRenderDrawColor(on_surface, 255, 255, 255, 255);
    VYR_RenderClear(on_surface);
    VYR_RenderFillRect(on_surface, nullptr);
    VYR_RenderDebugText(on_surface, 1, 1, "?");
    VYR_FlushRenderer(on_surface);
    VYR_DestroyRenderer(on_surface);
    if (!window_first) EXPECT_TRUE(VYR_UpdateWindowSurface(other)) << VYR_GetError();
    if (!window_first) VYR_DestroyWindow(other);
  }
}

// What had gone in a clean-up was freed twice.
TEST_F(RendererOnWindow, MayBeDestroyedByItsProperties) {
  struct Picture {
    VYR_Window *window = VYR_CreateWindow("", 9, 9, 0);
    VYR_Renderer *renderer = VYR_CreateRenderer(window, nullptr);
    VYR_Texture *texture = VYR_CreateTexture(renderer, VYR_PIXELFORMAT_RGB24, VYR_TEXTUREACCESS_STATIC, 4, 4);
    // Begins with the window for 0, the renderer for 1 and the texture for 2. With 0 or 1 the
    // later calls meet objects that have already gone.
    void Destroy(int first) {
      if (first == 0) VYR_DestroyWindow(window);
      if (first <= 1) VYR_DestroyRenderer(renderer);
      VYR_DestroyTexture(texture);
      VYR_DestroyRenderer(renderer);
      VYR_DestroyWindow(window);
    }
  };
  for (bool by_texture : {false, true}) {
    for (int first = 0; first < 3; ++first) {
      Picture picture;
      // The clean-up runs while the texture or renderer is being destroyed, and destroys
      // everything again from within. For the texture with first = 2, VYR_DestroyTexture is
      // entered twice, and the outer Destroy then goes on with a renderer and window that are
      // gone.
      VYR_SetPointerPropertyWithCleanup(
          by_texture ? VYR_GetTextureProperties(picture.texture) : VYR_GetRendererProperties(picture.renderer), "all",
          &picture, [](void *, void *all) { static_cast<Picture *>(all)->Destroy(2); }, nullptr);
      picture.Destroy(first);
    }
  }
}

// The software driver once showed the whole picture, and before that the shape itself.
TEST_F(RendererOnWindow, CutsThePictureToTheWindowsShape) {
  VYR_DestroyWindow(window);
  VYR_DestroyRenderer(renderer);
  ASSERT_TRUE(VYR_CreateWindowAndRenderer("", 32, 20, VYR_WINDOW_TRANSPARENT, &window, &renderer));
  Canvas shape(32, 20, VYR_PIXELFORMAT_ARGB8888);
  const VYR_Rect left = {0, 0, 16, 20}, right = {16, 0, 16, 20};
  // Only alpha counts in a shape: opaque green must not tint the red picture, and white with alpha
  // 0 must not show.
  VYR_FillSurfaceRect(shape.surface, &left, 0xFF00FF00);
  VYR_FillSurfaceRect(shape.surface, &right, 0x00FFFFFF);
  ASSERT_TRUE(VYR_SetWindowShape(window, shape.surface)) << VYR_GetError();
  Fill(255, 0, 0);
  EXPECT_TRUE(VYR_RenderPresent(renderer));
  EXPECT_EQ(OnlyColor(&left), 0xFF0000u);
  EXPECT_EQ(OnlyColor(&right), 0u);
  // It covers the window wherever the application draws.
  const VYR_Rect part = {2, 2, 5, 5};
  Fill(0, 0, 255);
  VYR_SetRenderLogicalPresentation(renderer, 10, 10, VYR_LOGICAL_PRESENTATION_LETTERBOX);
  // The view and clip would confine drawing to a few pixels, yet the present must cut the entire
  // window. They are reset before reading.
  VYR_SetRenderViewport(renderer, &part);
  VYR_SetRenderClipRect(renderer, &part);
  EXPECT_TRUE(VYR_RenderPresent(renderer));
  VYR_SetRenderClipRect(renderer, nullptr);
  VYR_SetRenderViewport(renderer, nullptr);
  VYR_SetRenderLogicalPresentation(renderer, 0, 0, VYR_LOGICAL_PRESENTATION_DISABLED);
  EXPECT_EQ(OnlyColor(&left), 0x0000FFu);
  EXPECT_EQ(OnlyColor(&right), 0u);
  // Two shapes for one picture: the second one may lie where the former did.
  ASSERT_TRUE(VYR_SetWindowShape(window, shape.surface)) << VYR_GetError();
  // Black with alpha 1 is opaque everywhere. If the renderer took this shape for the former one,
  // the right half would stay 0 instead of red.
  VYR_ClearSurface(shape.surface, 0, 0, 0, 1);
  ASSERT_TRUE(VYR_SetWindowShape(window, shape.surface)) << VYR_GetError();
  Fill(255, 0, 0);
  EXPECT_TRUE(VYR_RenderPresent(renderer));
  EXPECT_EQ(OnlyColor(nullptr), 0xFF0000u);
}

TEST_F(RendererOnWindow, PutsEventsWhereTheyWouldBeDrawn) {
  VYR_SetRenderLogicalPresentation(renderer, 100, 100,
                                   VYR_LOGICAL_PRESENTATION_LETTERBOX);  // from (60, 0), twice as large
  VYR_WindowID id = VYR_GetWindowID(window);
  VYR_Event event = {};
  event.type = VYR_EVENT_MOUSE_MOTION;
  event.motion.windowid = id;
  // (120 - 60) / 2 = 30 and 40 / 2 = 20. The relative motion is only scaled, without the offset:
  // -10 / 2 = -5.
  event.motion.x = 60 + 2 * 30, event.motion.y = 2 * 20, event.motion.xrel = -10, event.motion.yrel = 4;
  ASSERT_TRUE(VYR_ConvertEventToRenderCoordinates(renderer, &event));
  EXPECT_TRUE(event.motion.x == 30 && event.motion.y == 20 && event.motion.xrel == -5 && event.motion.yrel == 2);
  // This one must pass unchanged and still succeed; converted again, x would be (30 - 60) / 2 =
  // -15.
  event.motion.windowid = id + 1;
  ASSERT_TRUE(VYR_ConvertEventToRenderCoordinates(renderer, &event));
  EXPECT_TRUE(event.motion.x == 30 && event.motion.xrel == -5) << "another window's event";

  event = {};
  event.type = VYR_EVENT_MOUSE_WHEEL;
  event.wheel.windowid = id;
  event.wheel.mouse_x = 50, event.wheel.mouse_y = 10, event.wheel.x = 3;
  ASSERT_TRUE(VYR_ConvertEventToRenderCoordinates(renderer, &event));
  // (50 - 60) / 2 = -5: positions in the bar go below zero and are not clamped. The wheel's own x
  // is no position and stays 3.
  EXPECT_TRUE(event.wheel.mouse_x == -5 && event.wheel.mouse_y == 5 && event.wheel.x == 3)
      << "in the bar beside the picture";

  event = {};
  event.type = VYR_EVENT_FINGER_MOTION;
  // Fingers come as fractions of the window: 0.5 * 320 = 160 gives (160 - 60) / 2 = 50. The motion
  // has no offset: 0.125 * 320 / 2 = 20.
  event.finger.x = 0.5f, event.finger.y = 0.25f, event.finger.dx = 0.125f, event.finger.dy = -0.5f;
  ASSERT_TRUE(VYR_ConvertEventToRenderCoordinates(renderer, &event));
  EXPECT_TRUE(event.finger.x == 50 && event.finger.y == 25 && event.finger.dx == 20 && event.finger.dy == -50);
}

TEST_F(RendererOnWindow, KeepsThePace) {
  // Returns milliseconds. It reads the renderer member at each call, so the assignment further
  // down makes it time the canvas.
  auto time = [this](int pictures) {
    uint64_t start = VYR_GetTicksNS();
    for (int i = 0; i < pictures; ++i) EXPECT_TRUE(VYR_RenderPresent(renderer));
    return (VYR_GetTicksNS() - start) / 1000000;
  };
  int vsync = -1;
  ASSERT_TRUE(VYR_SetRenderVSync(renderer, 1)) << VYR_GetError();
  EXPECT_TRUE(VYR_GetRenderVSync(renderer, &vsync) && vsync == 1);
  EXPECT_GE(time(6), 75u);  // five intervals of a sixtieth of a second
  EXPECT_FALSE(VYR_SetRenderVSync(renderer, 2));
  ASSERT_TRUE(VYR_SetRenderVSync(renderer, 0));
  // At sixty pictures a second 600 would take 10000 ms, so less than 9000 shows that the presents
  // don't wait.
  EXPECT_LT(time(600), 9000u);

  // A renderer on a surface has no display to wait for.
  Canvas canvas(4, 4);
  renderer = canvas.renderer;
  EXPECT_FALSE(VYR_SetRenderVSync(renderer, 1));
  EXPECT_LT(time(600), 9000u);
}

TEST(RendererWithoutMemory, FailsAndLeavesNothing) {
  // The function returns false at the first call that fails, and destroys nothing itself on either
  // way out.
  SweepAllocations([] {
    VYR_SetHint("VYR_VIDEO_DRIVER", "dummy");
    VYR_Window *window = nullptr;
    VYR_Renderer *renderer = nullptr;
    if (!VYR_Init(VYR_INIT_VIDEO) || !VYR_CreateWindowAndRenderer("", 32, 32, 0, &window, &renderer)) return false;
    VYR_Texture *target = VYR_CreateTexture(renderer, VYR_PIXELFORMAT_RGB565, VYR_TEXTUREACCESS_TARGET, 16, 16);
    VYR_FRect place = {2, 2, 20, 20};
    return target && VYR_SetRenderTarget(renderer, target) && VYR_RenderClear(renderer) &&
           VYR_SetRenderTarget(renderer, nullptr) && VYR_SetWindowSize(window, 40, 40) &&
           VYR_RenderTextureRotated(renderer, target, nullptr, &place, 30, nullptr, VYR_FLIP_NONE) &&
           VYR_SetRenderScale(renderer, 2, 2) && VYR_RenderLine(renderer, 0, 0, 9, 7) &&
           VYR_SetRenderLogicalPresentation(renderer, 20, 20, VYR_LOGICAL_PRESENTATION_STRETCH) &&
           VYR_RenderRect(renderer, nullptr) && VYR_RenderDebugText(renderer, 1, 1, "?") && VYR_RenderPresent(renderer);
  });
}
