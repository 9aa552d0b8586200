// The overlay driver on a window of the system, with a video layer whose abilities the tests choose.
#include <control.h>
#include <control_cgxvideo.h>
#include <control_intuition.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "scene.h"
#include "tests/sweep.h"

// The tests compare two things: the calls that reached the video library, as text from
// TakeVideoCalls, and the colours on the screen. Open has to come before the helpers that draw.
class OverlayRenderer : public testing::Test {
 protected:
  // Calls left over from an earlier test are dropped.
  void SetUp() override { TakeVideoCalls(); }
  // Quitting comes first, so that the driver ends under the conditions it ran with. Then hints,
  // failures and hardware go back to their defaults for the next test.
  void TearDown() override {
    VYR_Quit();
    VYR_ResetHints();
    StopFailures();
    SetVideoHardware();
  }
  void Open(int w = 320, int h = 200, VYR_WindowFlags flags = 0) {
    VYR_SetHint("VYR_RENDER_DRIVER", "overlay");
    ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
    ASSERT_TRUE(VYR_CreateWindowAndRenderer("overlay", w, h, flags, &window, &renderer)) << VYR_GetError();
    ASSERT_STREQ(VYR_GetRendererName(renderer), "overlay");
    // Pictures are taken from the screen, where a pointer over the window could hide a pixel.
    MoveMouse(nullptr, 0, 0);
    // The calls made while opening are dropped, so the first TakeVideoCalls of a test shows just
    // what its own drawing caused.
    TakeVideoCalls();
  }
  void Clear(uint8_t r, uint8_t g, uint8_t b) {
    VYR_SetRenderDrawColor(renderer, r, g, b, 255);
    VYR_RenderClear(renderer);
  }
  // A frame of one colour, drawn over the whole window.
  void ShowFilm(VYR_Texture *film, bool update = true) {
    if (update) {
      // The chroma planes have half the width and half the height, hence a quarter of the bytes.
      // 81, 90, 240 is pure red in BT.601 with limited range.
      std::vector<uint8_t> y(size_t(film->w * film->h), 81), u(y.size() / 4, 90), v(y.size() / 4, 240);  // red
      ASSERT_TRUE(VYR_UpdateYUVTexture(film, nullptr, y.data(), film->w, u.data(), film->w / 2, v.data(), film->w / 2));
    }
    Clear(0, 0, 0);
    VYR_RenderTexture(renderer, film, nullptr, nullptr);
    // Anything drawn over the film keeps it from being shown by the layer alone, so this flag
    // makes the driver compose a picture.
    if (subtitle) {
      VYR_SetRenderDrawColor(renderer, 255, 255, 255, 255);
      VYR_RenderDebugText(renderer, 8, 8, "Subtitle");
    }
    VYR_RenderPresent(renderer);
  }
  // What the monitor shows inside the window.
  uint32_t Shown(int x, int y) {
    // The window is found by the title that Open gives it. Its borders are added because x and y
    // count from the inner corner, and the mask drops the top byte.
    Window *win = FindWindow("overlay");
    return TakePicture().At(win->LeftEdge + win->BorderLeft + x, win->TopEdge + win->BorderTop + y) & 0xFFFFFF;
  }
  // Conversion from YCbCr and layers of 16 bits both round, so a colour close to pure red has to
  // do.
  static bool IsRed(uint32_t color) { return color >> 16 > 240 && (color >> 8 & 255) < 16 && (color & 255) < 16; }

  static int Difference(uint32_t a, uint32_t b) {  // of the channel that differs most
    int worst = 0;
    // For 0x102030 and 0x10242C the channels differ by 4, 4 and 0, so the result is 4.
    for (int shift : {0, 8, 16}) worst = std::max(worst, std::abs(int(a >> shift & 255) - int(b >> shift & 255)));
    return worst;
  }

  VYR_Window *window;
  VYR_Renderer *renderer;
  bool subtitle = false;
};

TEST_F(OverlayRenderer, DrawsTheSameSceneAndShowsIt) {
  Open();
  DrawScene(renderer);
  VYR_Surface *picture = VYR_RenderReadPixels(renderer, nullptr);
  // Turned pictures and slanted textures are rounded in another way.
  EXPECT_LT(CountWrongPixels(picture, 12), 320 * 200 / 100);
  VYR_RenderPresent(renderer);
  // The whole life of a first frame: a layer in the size of the window is created and attached,
  // then filled under a lock and swapped in.
  EXPECT_EQ(TakeVideoCalls(), "create RGB16 320x200, attach, lock, swap");
  Window *win = FindWindow("overlay");
  Picture shown = TakePicture();
  int wrong = 0;
  // The layer doesn't reach the last column and row, so these are left out of the comparison.
  for (int y = 0; y < 199; ++y)
    for (int x = 0; x < 319; ++x) {
      uint32_t a = Canvas::ColorAt(picture, x, y),
               b = shown.At(win->LeftEdge + win->BorderLeft + x, win->TopEdge + win->BorderTop + y);
      // Five bits for a channel lose its lowest three, so 0x4F may come back as 0x48. A difference
      // of up to 7 is thus due to the layer's format.
      wrong += Difference(a, b) > 7;
    }
  EXPECT_EQ(wrong, 0);
  VYR_DestroySurface(picture);
}

TEST_F(OverlayRenderer, ShowsVideoFormatsAndTiles) {
  Open();
  DrawVideoAndPalettes(renderer);
  VYR_Surface *picture = VYR_RenderReadPixels(renderer, nullptr);
  // The software draws the same into a canvas, and the composed picture may differ from it in
  // fewer than 640 pixels.
  Canvas canvas(320, 200);
  DrawVideoAndPalettes(canvas.renderer);
  EXPECT_LT(CountDifferentPixels(picture, canvas.surface, 10), 320 * 200 / 100);
  VYR_DestroySurface(picture);
}

// A film goes into the layer as it comes; a subtitle makes a composed picture of it, and without it the film returns.
TEST_F(OverlayRenderer, ShowsFilmsWithoutDrawing) {
  // The window is twice as large as the film in both directions, so the sizes in the calls tell a
  // layer for the film from one for the window.
  Open(640, 400);
  VYR_Texture *film = VYR_CreateTexture(renderer, VYR_PIXELFORMAT_IYUV, VYR_TEXTUREACCESS_STREAMING, 320, 200);
  ShowFilm(film);
  EXPECT_EQ(TakeVideoCalls(), "create YCbCr420 320x200 smooth, attach, lock, swap");
  EXPECT_TRUE(IsRed(Shown(300, 300))) << std::hex << Shown(300, 300);
  ShowFilm(film);
  // The layer stays from frame to frame; a new frame costs one lock and one swap.
  EXPECT_EQ(TakeVideoCalls(), "lock, swap");
  // The same film without new pixels is already on the screen, so nothing may be called.
  ShowFilm(film, false);
  EXPECT_EQ(TakeVideoCalls(), "");
  VYR_RenderPresent(renderer);  // with nothing new, an old picture once came back
  EXPECT_EQ(TakeVideoCalls(), "");

  subtitle = true;
  ShowFilm(film);
  // The first lock still belongs to the update of the film's layer. Then the subtitle calls for a
  // composed picture, and a layer in the size of the window takes its place.
  EXPECT_EQ(TakeVideoCalls(), "lock, detach, delete, create RGB16 640x400, attach, lock, swap");
  EXPECT_TRUE(IsRed(Shown(300, 300)));
  subtitle = false;
  // Seven frames without a subtitle stay in the composed layer, and the eighth brings the film's
  // own layer back. So a subtitle that comes and goes doesn't replace the layer each time.
  for (int i = 0; i < 7; ++i) ShowFilm(film);
  EXPECT_EQ(TakeVideoCalls().find("create"), std::string::npos);
  ShowFilm(film);
  EXPECT_EQ(TakeVideoCalls(), "detach, delete, create YCbCr420 320x200 smooth, attach, lock, swap");

  FailCalls("LockVLayer", 2);  // for the update and for the frame
  ShowFilm(film);
  EXPECT_EQ(TakeVideoCalls(), "detach, delete, create RGB16 640x400, attach, lock, swap");
  EXPECT_TRUE(IsRed(Shown(300, 300)));
  // After the failed locks the composed layer has to go on working for drawing that isn't a film.
  Clear(0, 0, 255);
  VYR_RenderPresent(renderer);
  EXPECT_EQ(Shown(100, 100), 0x0000FFu);
}

TEST_F(OverlayRenderer, FollowsItsWindow) {
  Open(320, 200, VYR_WINDOW_RESIZABLE);
  VYR_Texture *film = VYR_CreateTexture(renderer, VYR_PIXELFORMAT_IYUV, VYR_TEXTUREACCESS_STREAMING, 320, 200);
  ShowFilm(film);
  VYR_SetWindowSize(window, 500, 300);
  VYR_SyncWindow(window);
  VYR_PumpEvents();
  // What resizing itself has called is dropped. The next frame then shows that the layer was kept:
  // it has the film's size, which didn't change.
  TakeVideoCalls();
  ShowFilm(film);
  EXPECT_EQ(TakeVideoCalls(), "lock, swap");
  int w, h;
  // The size is asked for, since the window may not have got exactly what was requested. Eight
  // pixels from its far corner, red shows that the layer grew with it.
  VYR_GetWindowSizeInPixels(window, &w, &h);
  EXPECT_TRUE(IsRed(Shown(w - 8, h - 8))) << w << "x" << h << " " << std::hex << Shown(w - 8, h - 8);
  VYR_SetWindowFullscreen(window, true);
  VYR_SyncWindow(window);
  VYR_PumpEvents();
  ShowFilm(film);
  // A window on the full screen is looked at in coordinates of the screen, without going through
  // its borders.
  EXPECT_TRUE(IsRed(TakePicture().At(60, 60) & 0xFFFFFF));
  VYR_HideWindow(window);
  // Presenting while the window is hidden must do no harm; the film has to be back once it is
  // shown again.
  VYR_RenderPresent(renderer);
  VYR_ShowWindow(window);
  VYR_PumpEvents();
  ShowFilm(film);
  EXPECT_TRUE(IsRed(TakePicture().At(60, 60) & 0xFFFFFF));
}

// A window's surface may be shown by a renderer, which the application can find, and once crashed on when it destroyed
// it.
TEST_F(OverlayRenderer, MayGoBehindASurface) {
  VYR_SetHint("VYR_FRAMEBUFFER_ACCELERATION", "overlay");
  ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO));
  window = VYR_CreateWindow("", 64, 48, 0);
  ASSERT_TRUE(VYR_GetWindowSurface(window)) << VYR_GetError();
  // Takes away the renderer behind the surface, as an application could do by mistake.
  VYR_DestroyRenderer(VYR_GetWindowRenderer(window));
  // The update has to fail, because its renderer is gone. Giving up the old surface then makes way
  // for a new one that works.
  EXPECT_FALSE(VYR_UpdateWindowSurface(window));
  VYR_DestroyWindowSurface(window);
  EXPECT_TRUE(VYR_GetWindowSurface(window) && VYR_UpdateWindowSurface(window)) << VYR_GetError();
  VYR_ResetHint("VYR_FRAMEBUFFER_ACCELERATION");
}

// What the display can't do is replaced by the next best, and not asked for in each frame.
TEST_F(OverlayRenderer, TakesSimplerFormats) {
  // What the display offers, a call that is made to fail, and the calls expected for one frame of
  // a film. An empty name means that no call fails.
  struct Case {
    uint32_t formats;
    const char *refused, *calls;
  } cases[] = {{0x5, "", "create YCbCr16 320x200 smooth, attach, lock, swap"},
               {0x4, "", "create RGB16 320x200 smooth, attach, lock, swap"},
               {0, "CreateVLayerHandleTagList",
                "refuse YCbCr420 320x200 smooth, refuse YCbCr16 320x200 smooth, create RGB16 320x200 smooth, attach, "
                "lock, swap"}};
  for (const Case &test : cases) {
    // The hardware is set before Open, since the driver looks at it while the renderer is made.
    VideoHardware hardware;
    hardware.formats = test.formats;
    SetVideoHardware(hardware);
    Open();
    VYR_Texture *film = VYR_CreateTexture(renderer, VYR_PIXELFORMAT_NV12, VYR_TEXTUREACCESS_STREAMING, 320, 200);
    std::vector<uint8_t> y(320 * 200, 81), uv;
    // NV12 has its chroma in pairs, Cb before Cr: 160 * 100 pairs, with 320 bytes in a row.
    for (int i = 0; i < 160 * 100; ++i) uv.push_back(90), uv.push_back(240);
    VYR_UpdateNVTexture(film, nullptr, y.data(), 320, uv.data(), 320);
    // Two creations fail and the third succeeds, so the driver has to try its formats in order,
    // down to RGB16.
    if (*test.refused) FailCalls(test.refused, 2);
    // The frame is already in the texture. The update in ShowFilm is for three separate planes and
    // doesn't fit NV12.
    ShowFilm(film, false);
    EXPECT_EQ(TakeVideoCalls(), test.calls);
    EXPECT_TRUE(IsRed(Shown(100, 100))) << std::hex << Shown(100, 100);
    // Ends the driver in each round, so that the next Open meets the next hardware from the start.
    VYR_Quit();
  }
}

TEST_F(OverlayRenderer, DrawsIntoTheWindowWithoutALayer) {
  Open();
  // More failures than the test can use up, so no layer is ever created.
  FailCalls("CreateVLayerHandleTagList", 1000);
  for (int i = 0; i < 3; ++i) {
    Clear(10, 20, 30);
    VYR_SetRenderDrawColor(renderer, 200, 100, 50, 255);
    VYR_RenderFillRect(renderer, nullptr);
    VYR_RenderPresent(renderer);
  }
  // Three frames, but one attempt: the refusal is remembered.
  EXPECT_EQ(TakeVideoCalls(), "refuse RGB16 320x200");
  // 200, 100, 50 arrive exactly, without the rounding of a layer with 16 bits.
  EXPECT_EQ(Shown(160, 100), 0xC86432u);
}

TEST_F(OverlayRenderer, NeedsAnAbleDisplay) {
  VideoHardware hardware;
  hardware.formats = 0x9;
  SetVideoHardware(hardware);
  ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO));
  // A window without a renderer, so that the three attempts below can use it one after the other.
  VYR_Window *plain = VYR_CreateWindow("overlay", 100, 100, 0);
  EXPECT_FALSE(VYR_CreateRenderer(plain, "overlay"));
  EXPECT_STREQ(VYR_GetError(), "No 16-bit RGB overlay on this screen");
  hardware.version = 42;
  SetVideoHardware(hardware);
  EXPECT_FALSE(VYR_CreateRenderer(plain, "overlay"));
  EXPECT_STREQ(VYR_GetError(), "Couldn't open cgxvideo.library 43+");
  // The formats are still those that were turned down above. With this version of the library the
  // renderer is made all the same.
  hardware.version = 43;  // it can't be asked
  SetVideoHardware(hardware);
  VYR_Renderer *made = VYR_CreateRenderer(plain, "overlay");
  EXPECT_TRUE(made) << VYR_GetError();
  // One open library after two failed attempts shows that these left none open; destroying the
  // renderer brings the count to zero.
  EXPECT_EQ(CountOpens("cgxvideo.library"), 1);
  VYR_DestroyRenderer(made);
  EXPECT_EQ(CountOpens("cgxvideo.library"), 0);
}

// The layer ends in front of the last column and row of such a window, which once kept the colour of the last clear.
TEST_F(OverlayRenderer, FillsWindowsWithoutBorders) {
  Open(64, 48, VYR_WINDOW_BORDERLESS);
  Canvas red(64, 48);
  VYR_ClearSurface(red.surface, 1, 0, 0, 1);
  VYR_Texture *picture = VYR_CreateTextureFromSurface(renderer, red.surface);
  // First the picture alone, then with text over it, which the driver has to compose. Both ways
  // have to fill the window up to its edges.
  for (bool composed : {false, true}) {
    // Green can't be mistaken for the red picture, so a pixel the picture didn't reach gives
    // itself away.
    Clear(0, 255, 0);
    VYR_RenderTexture(renderer, picture, nullptr, nullptr);
    if (composed) VYR_RenderDebugText(renderer, 8, 8, "?");
    VYR_RenderPresent(renderer);
    // Two points on the last column and the last row, the corner where they meet, and the last
    // pixel that is on neither.
    for (auto [x, y] : {std::pair(63, 0), {0, 47}, {63, 47}, {62, 46}})
      EXPECT_TRUE(IsRed(Shown(x, y))) << x << "," << y << " composed " << composed;
  }
}

// The bars beside a logical picture once stayed outside the shape.
TEST_F(OverlayRenderer, CutsTheWholeWindowToItsShape) {
  Open(64, 32, VYR_WINDOW_TRANSPARENT);
  Canvas nothing(64, 32, VYR_PIXELFORMAT_ARGB8888);
  // Each pixel of the shape is transparent, so nothing of the window may remain visible.
  VYR_FillSurfaceRect(nothing.surface, nullptr, 0);
  ASSERT_TRUE(VYR_SetWindowShape(window, nothing.surface)) << VYR_GetError();
  // 10x10 units in 64x32 pixels are enlarged 3.2 times and fill columns 16 to 47. Of the columns
  // checked below, 2 and 60 are in the bars and 32 is in the picture.
  VYR_SetRenderLogicalPresentation(renderer, 10, 10, VYR_LOGICAL_PRESENTATION_LETTERBOX);
  Clear(255, 0, 0);
  VYR_RenderPresent(renderer);
  for (int x : {2, 32, 60}) EXPECT_EQ(Shown(x, 16), 0u) << x;
}

// Drawing in a size of one's own happens in that size; the layer enlarges it.
TEST_F(OverlayRenderer, ComposesInLogicalPixels) {
  Open(640, 480);
  VYR_SetRenderLogicalPresentation(renderer, 100, 50, VYR_LOGICAL_PRESENTATION_LETTERBOX);
  Clear(0, 0, 0);
  VYR_SetRenderDrawColor(renderer, 255, 255, 255, 255);
  // The dot covers 320 to 326.4 across and 240 to 246.4 down, so 323, 243 is inside it, while 315
  // and 330 are on its left and right.
  VYR_FRect dot = {50, 25, 1, 1};
  VYR_RenderFillRect(renderer, &dot);
  VYR_RenderPresent(renderer);
  EXPECT_EQ(TakeVideoCalls(), "create RGB16 100x50, attach, lock, swap");
  EXPECT_EQ(Shown(323, 243), 0xFFFFFFu);  // 6.4 pixels each, below a bar of 80
  EXPECT_EQ(Shown(315, 243), 0u);
  EXPECT_EQ(Shown(330, 243), 0u);
}

// What was enlarged while it was drawn has all pixels of the window, if the program has taken its scale back since.
TEST_F(OverlayRenderer, KeepsDetailWhenTheScaleIsTakenBack) {
  Open();
  Canvas stripes(320, 200);
  // Stripes of one pixel are the finest detail the window can show. Composed at half its size,
  // they would merge or vanish.
  for (int x = 0; x < 320; x += 2) {
    const VYR_Rect column = {x, 0, 1, 200};
    VYR_FillSurfaceRect(stripes.surface, &column, 0xFFFFFFFF);
  }
  VYR_Texture *picture = VYR_CreateTextureFromSurface(renderer, stripes.surface);
  Clear(0, 0, 0);
  VYR_SetRenderScale(renderer, 2, 2);
  VYR_RenderTexture(renderer, picture, nullptr, nullptr);
  VYR_RenderPoint(renderer, 0, 0);
  // At the time of presenting the scale is 1 again, so the size to compose in can't be taken from
  // what was set while drawing.
  VYR_SetRenderScale(renderer, 1, 1);
  VYR_RenderPresent(renderer);
  // Even columns are white and odd ones black, without tolerance.
  for (int x = 100; x < 104; ++x) EXPECT_EQ(Shown(x, 100), x % 2 ? 0u : 0xFFFFFFu) << x;
}

// Lines once had gaps, and points were missing, where a logical picture is larger than the window.
TEST_F(OverlayRenderer, DrawsWholeLinesInLargePictures) {
  Open(200, 100);
  // In a window 200 pixels wide, a pixel holds 3, 2 or 1.3 units of these pictures, so a line one
  // unit thick is thinner than a pixel.
  for (int w : {600, 400, 260}) {
    VYR_SetRenderLogicalPresentation(renderer, w, w / 2, VYR_LOGICAL_PRESENTATION_STRETCH);
    Clear(0, 0, 0);
    VYR_SetRenderDrawColor(renderer, 255, 255, 255, 255);
    // The line falls slowly, about one unit for four across, so it has to pass through each column
    // of the window.
    VYR_RenderLine(renderer, 0, 0, float(w - 1), float(w / 4));
    VYR_RenderPresent(renderer);
    Window *win = FindWindow("overlay");
    const Picture shown = TakePicture();
    int gaps = 0;
    // A column without a single lit pixel is a gap. The last column and row are left out here.
    for (int x = 0; x < 199; ++x) {
      bool drawn = false;
      for (int y = 0; y < 99; ++y)
        drawn |= (shown.At(win->LeftEdge + win->BorderLeft + x, win->TopEdge + win->BorderTop + y) & 0xFFFFFF) != 0;
      gaps += !drawn;
    }
    EXPECT_EQ(gaps, 0) << w;
  }
}

// What is smaller than a pixel, or lies in a part of the last one, stays visible.
TEST_F(OverlayRenderer, ShowsTheSmallest) {
  Open(100, 100);
  Clear(0, 0, 0);
  VYR_SetRenderDrawColor(renderer, 255, 255, 255, 255);
  // The first one covers 10.1 to 10.3 and misses the middle of pixel 10 at 10.5. Filling by
  // middles alone would lose it, yet the whole pixel has to light up.
  const VYR_FRect rects[] = {{10.1f, 20, 0.2f, 5}, {30, 40.1f, 5, 0.2f}, {50.1f, 60.1f, 0.2f, 0.2f}};
  VYR_RenderFillRects(renderer, rects, 3);
  // Rounded to the nearest number, 99.99 would be 100 and outside the window; it belongs to pixel
  // 99.
  VYR_RenderPoint(renderer, 99.99f, 50);
  VYR_Surface *picture = VYR_RenderReadPixels(renderer, nullptr);
  for (auto [x, y] : {std::pair{10, 22}, {32, 40}, {50, 60}, {99, 50}})
    EXPECT_EQ(Canvas::ColorAt(picture, x, y), 0xFFFFFFu) << x << "," << y;
  VYR_DestroySurface(picture);
}

// Also where the last unit is only partly in the window: these pixels once kept the background's colour.
TEST_F(OverlayRenderer, FillsTheWindowInAnyScale) {
  Open(100, 100);
  // None of these divides 100. At 3 the last unit goes from 99 to 102, at 7 from 98 to 105 and at
  // 1.5 from 99 to 100.5, each with a part inside the window.
  for (float scale : {3.0f, 7.0f, 1.5f}) {
    Clear(0, 0, 0);
    VYR_SetRenderScale(renderer, scale, scale);
    VYR_SetRenderDrawColor(renderer, 255, 255, 255, 255);
    VYR_RenderFillRect(renderer, nullptr);
    VYR_RenderPresent(renderer);
    EXPECT_EQ(Shown(99, 50), 0xFFFFFFu) << scale;
    EXPECT_EQ(Shown(50, 99), 0xFFFFFFu) << scale;

    Clear(0, 0, 0);
    const VYR_FColor white = {1, 1, 1, 1};
    // Dividing by the scale puts the corners on the window's edge, since 33.33 * 3 is 100 again,
    // but for rounding.
    const float end = 100 / scale;
    // The triangle covers the upper right half of the window. The point 99, 50 is in it and 50, 99
    // is not, so just the first is checked.
    const VYR_Vertex corners[] = {{{0, 0}, white, {}}, {{end, 0}, white, {}}, {{end, end}, white, {}}};
    VYR_RenderGeometry(renderer, nullptr, corners, 3, nullptr, 0);
    VYR_RenderPresent(renderer);
    EXPECT_EQ(Shown(99, 50), 0xFFFFFFu) << scale;
  }
}

// Small text in a frame that was also scaled once kept 352 of its 421 pixels, and nothing was to be seen beside a
// logical picture.
TEST_F(OverlayRenderer, DrawsEveryFrameAlike) {
  Open();
  EXPECT_EQ(FindDifferentPicture(renderer), 0);
}

// Squares once became slanted.
TEST_F(OverlayRenderer, TurnsBeforeItStretches) {
  Open();
  Canvas canvas(320, 200);
  for (VYR_Renderer *each : {canvas.renderer, renderer}) {
    VYR_Texture *sprite = CreateSprite(each, VYR_PIXELFORMAT_XRGB8888);
    // The square has to be turned by 30 degrees first and then pressed to half its height. In the
    // other order it would come out as a turned rectangle.
    VYR_SetRenderScale(each, 1, 0.5f);
    // Its middle at 160, 200 lands on 160, 100 in the window, and the turned square still fits in
    // completely.
    const VYR_FRect place = {60, 100, 200, 200};
    VYR_RenderTextureRotated(each, sprite, nullptr, &place, 30, nullptr, VYR_FLIP_NONE);
    // Both renderers have to finish before the sprite goes, and the canvas's surface is compared
    // directly below.
    VYR_FlushRenderer(each);
    VYR_DestroyTexture(sprite);
  }
  VYR_Surface *picture = VYR_RenderReadPixels(renderer, nullptr);
  EXPECT_LT(CountDifferentPixels(picture, canvas.surface, 24), 320 * 200 / 100);
  VYR_DestroySurface(picture);
}

// A film in a colour space that can't be converted turned black as soon as something was drawn on it.
TEST_F(OverlayRenderer, DrawsOnFilmsOfAnyColorspace) {
  Open();
  VYR_PropertiesID properties = VYR_CreateProperties();
  VYR_SetNumberProperty(properties, VYR_PROP_TEXTURE_CREATE_FORMAT, VYR_PIXELFORMAT_IYUV);
  VYR_SetNumberProperty(properties, VYR_PROP_TEXTURE_CREATE_COLORSPACE, 0x21102609);  // BT.2020, limited range
  VYR_SetNumberProperty(properties, VYR_PROP_TEXTURE_CREATE_WIDTH, 320);
  VYR_SetNumberProperty(properties, VYR_PROP_TEXTURE_CREATE_HEIGHT, 200);
  VYR_Texture *film = VYR_CreateTextureWithProperties(renderer, properties);
  VYR_DestroyProperties(properties);
  ASSERT_TRUE(film) << VYR_GetError();
  // The first round shows the film through the layer, the second composes it with text. Its middle
  // has to be red both times, far away from the subtitle.
  for (bool with_subtitle : {false, true}) {
    subtitle = with_subtitle;
    ShowFilm(film);
    EXPECT_TRUE(IsRed(Shown(160, 100))) << std::hex << Shown(160, 100);
  }
}

// A part of a film, in every order of bytes and every kind of layer, is what the software makes of it.
TEST_F(OverlayRenderer, ShowsEveryPixelOfAFilm) {
  constexpr int kWidth = 64, kHeight = 48;
  std::vector<uint32_t> colors(kWidth * kHeight);
  for (int i = 0; i < kWidth * kHeight; ++i) {
    // Blocks of 2x2 share their hue, so chroma at half size loses little, while the light changes
    // with each column and tests the luma at full size. Pixel 327 has x = 6, y = 4 and light = 30,
    // which gives red 68, green 218 and blue 132. No channel leaves the range of a byte.
    int x = i % kWidth / 2 * 2, y = i / kWidth / 2 * 2, light = i % 2 * 30;
    colors[size_t(i)] = 0xFF000000 | uint32_t(20 + 3 * x + light) << 16 | uint32_t(200 - 3 * y + light) << 8 |
                        uint32_t(100 + x - y + light);
  }
  // Three displays with different abilities lead the same films through different kinds of layers.
  for (uint32_t able : {0xD, 0x5, 0x4}) {
    VideoHardware hardware;
    hardware.formats = able;
    SetVideoHardware(hardware);
    Open();
    for (VYR_PixelFormat format :
         {VYR_PIXELFORMAT_IYUV, VYR_PIXELFORMAT_YV12, VYR_PIXELFORMAT_NV12, VYR_PIXELFORMAT_NV21, VYR_PIXELFORMAT_YUY2,
          VYR_PIXELFORMAT_UYVY, VYR_PIXELFORMAT_YVYU, VYR_PIXELFORMAT_XRGB8888}) {
      bool packed = format == VYR_PIXELFORMAT_YUY2 || format == VYR_PIXELFORMAT_UYVY || format == VYR_PIXELFORMAT_YVYU;
      // The bytes in a row of the first plane: 256 for RGB, 128 for packed formats and 64 for
      // planar ones.
      int pitch = kWidth * (format == VYR_PIXELFORMAT_XRGB8888 ? 4 : packed ? 2 : 1);
      // Four bytes for each pixel are enough for the largest of the formats.
      std::vector<uint32_t> pixels(colors.size()), expected(colors.size());
      ASSERT_TRUE(VYR_ConvertPixels(kWidth, kHeight, VYR_PIXELFORMAT_XRGB8888, colors.data(), kWidth * 4, format,
                                    pixels.data(), pitch));
      // Converting back gives what the format itself can keep, so its losses aren't counted
      // against the driver.
      VYR_ConvertPixels(kWidth, kHeight, format, pixels.data(), pitch, VYR_PIXELFORMAT_XRGB8888, expected.data(),
                        kWidth * 4);
      VYR_Texture *film = VYR_CreateTexture(renderer, format, VYR_TEXTUREACCESS_STREAMING, kWidth, kHeight);
      ASSERT_TRUE(VYR_UpdateTexture(film, nullptr, pixels.data(), pitch)) << VYR_GetError();
      // Both have the same size, so a pixel of the film is a pixel of the window. The film's 8, 4
      // has to appear at 10, 20.
      VYR_FRect part = {8, 4, 40, 36}, place = {10, 20, 40, 36};
      Clear(0, 0, 0);
      VYR_RenderTexture(renderer, film, &part, &place);
      VYR_RenderPresent(renderer);
      Window *win = FindWindow("overlay");
      Picture shown = TakePicture();
      int worst = 0;
      for (int y = 0; y < 36; ++y)
        for (int x = 0; x < 40; ++x) {
          uint32_t a = expected[size_t((y + 4) * kWidth + x + 8)],
                   b = shown.At(win->LeftEdge + win->BorderLeft + 10 + x, win->TopEdge + win->BorderTop + 20 + y);
          worst = std::max(worst, Difference(a, b));
        }
      // The layer may round a little differently from the software, but no single pixel may be
      // further off than this.
      EXPECT_LE(worst, 8) << VYR_GetPixelFormatName(format) << " on a display with " << able;
      VYR_DestroyTexture(film);
    }
    EXPECT_EQ(TakeVideoCalls().find("320x200"), std::string::npos);  // nothing was composed
    VYR_Quit();
  }
}

// Both once left parts of the window black, or empty.
TEST_F(OverlayRenderer, FillsAWindowOfAnotherSize) {
  Open(160, 120, VYR_WINDOW_RESIZABLE);
  // Waits until the window has its new size and lets the events about it reach the renderer.
  auto resize = [this](int w, int h) {
    VYR_SetWindowSize(window, w, h);
    VYR_SyncWindow(window);
    VYR_PumpEvents();
  };
  VYR_Texture *target = VYR_CreateTexture(renderer, VYR_PIXELFORMAT_XRGB8888, VYR_TEXTUREACCESS_TARGET, 16, 16);
  VYR_SetRenderTarget(renderer, target);  // the window's frame has begun
  VYR_SetRenderTarget(renderer, nullptr);
  // The window grows to twice its size while its frame has already begun at the old one.
  resize(320, 240);
  Clear(0, 0, 0);
  VYR_SetRenderDrawColor(renderer, 255, 255, 255, 255);
  VYR_RenderFillRect(renderer, nullptr);
  VYR_RenderPresent(renderer);
  // Outside the former 160x120, so it is white only if the frame took on the new size.
  EXPECT_EQ(Shown(310, 230), 0xFFFFFFu);

  VYR_Texture *film = VYR_CreateTexture(renderer, VYR_PIXELFORMAT_IYUV, VYR_TEXTUREACCESS_STREAMING, 32, 24);
  VYR_Rect place = {20, 20, 100, 80};
  VYR_SetRenderViewport(renderer, &place);
  // After a composed picture, the film gets a layer of its own with the eighth frame, as in
  // ShowsFilmsWithoutDrawing.
  for (int i = 0; i < 8; ++i) ShowFilm(film);
  EXPECT_TRUE(IsRed(Shown(110, 90)));
  resize(200, 150);
  Clear(255, 255, 255);
  VYR_RenderPresent(renderer);
  // Both points are where the film was. Its layer must no longer cover them after the new size and
  // the new picture.
  EXPECT_EQ(Shown(30, 30), 0xFFFFFFu);
  EXPECT_EQ(Shown(110, 90), 0xFFFFFFu);
}

// A film that meets a lack of memory anywhere goes on, with an error or a worse picture.
TEST(OverlayRendererWithoutMemory, GoesOnAndLeavesNothing) {
  // The function returns whether everything in it worked, so the sweep can tell a run that lacked
  // memory from a complete one.
  SweepAllocations([] {
    VYR_SetHint("VYR_RENDER_DRIVER", "overlay");
    VYR_Window *window = nullptr;
    VYR_Renderer *renderer = nullptr;
    if (!VYR_Init(VYR_INIT_VIDEO) || !VYR_CreateWindowAndRenderer("", 64, 48, VYR_WINDOW_RESIZABLE, &window, &renderer))
      return false;
    VYR_Texture *film = VYR_CreateTexture(renderer, VYR_PIXELFORMAT_IYUV, VYR_TEXTUREACCESS_STREAMING, 32, 24);
    VYR_Texture *target = VYR_CreateTexture(renderer, VYR_PIXELFORMAT_XRGB8888, VYR_TEXTUREACCESS_TARGET, 16, 16);
    // Without these two there is nothing to draw with, so the run ends here.
    if (!film || !target) return false;
    // 32x24 luma and two quarters of chroma make 1152 bytes.
    uint8_t pixels[32 * 24 * 3 / 2] = {};
    VYR_Rect part = {0, 0, 32, 8};
    VYR_FRect place = {-8, -8, 40, 40};
    bool good = true;
    // Each result is added to good without leaving the loop, so the driver has to go on drawing
    // after a failure. Only the calls joined by && are left out once one before them has failed.
    for (int frame = 0; frame < 6; ++frame) {
      // Frames with odd numbers bring just the upper eight rows, the others the whole film.
      good &= VYR_UpdateTexture(film, frame & 1 ? &part : nullptr, pixels, 32) && VYR_RenderClear(renderer);
      good &= VYR_RenderTexture(renderer, film, nullptr, nullptr);
      // Text ends the direct display of the film, and the window changes its size in the same
      // frame.
      if (frame == 2) good &= VYR_RenderDebugText(renderer, 1, 1, "?") && VYR_SetWindowSize(window, 80, 60);
      if (frame == 3) {
        // Drawing into a texture interrupts the window's frame, and the target is then drawn
        // turned and partly outside the window.
        good &= VYR_SetRenderTarget(renderer, target) && VYR_RenderClear(renderer) &&
                VYR_SetRenderTarget(renderer, nullptr);
        good &= VYR_RenderTextureRotated(renderer, target, nullptr, &place, 30, nullptr, VYR_FLIP_NONE);
      }
      if (frame == 4) {
        // Reading back needs memory for a picture, which is one more place to run out of it.
        VYR_Surface *picture = VYR_RenderReadPixels(renderer, nullptr);
        good &= picture != nullptr;
        VYR_DestroySurface(picture);
      }
      good &= VYR_RenderPresent(renderer);
      VYR_PumpEvents();
    }
    VYR_DestroyTexture(film);
    return good;
  });
}
