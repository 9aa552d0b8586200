// OpenGL in windows, as applications use it. Machines without one skip what needs it.
#include <control.h>
#include <control_intuition.h>
#include <control_tinygl.h>
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <algorithm>
#include <atomic>
#include <thread>
#include <utility>

namespace {
// Draws with the machine's GL driver into windows and checks by pictures of the display that the
// pixels arrive. SetUp starts video anew for each test, Open adds a 200 x 100 window with a
// current context, and Shows clears to a colour, swaps and compares how many pixels have that
// colour before and after. A skip or a failed assertion in Open leaves only Open, so tests ask
// IsSkipped before they go on. Others hand contexts from window to window and from thread to
// thread.
class GLWindow : public testing::Test {
 protected:
  void SetUp() override {
    MoveMouse(nullptr, 0, 0);  // its pointer covers no window
    ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
  }
  void TearDown() override {
    VYR_Quit();
    OfferHardware3D(false);
  }

  void Open() {
    if (!VYR_GL_LoadLibrary(nullptr)) GTEST_SKIP() << VYR_GetError();
    window = VYR_CreateWindow("OpenGL", 200, 100, VYR_WINDOW_OPENGL | VYR_WINDOW_RESIZABLE);
    context = VYR_GL_CreateContext(window);
    ASSERT_TRUE(context) << VYR_GetError();
  }
  template <class Function>
  static Function *Find(const char *name) {
    auto *function = reinterpret_cast<Function *>(VYR_GL_GetProcAddress(name));
    EXPECT_TRUE(function) << VYR_GetError();
    return function;
  }
  static void Clear(float r, float g, float b) {
    Find<void(float, float, float, float)>("glClearColor")(r, g, b, 1);
    Find<void(unsigned)>("glClear")(0x4000);
  }
  // Whether the window shows what is drawn now.
  static bool Shows(VYR_Window *window, VYR_GLContext context, uint32_t color) {
    if (!VYR_GL_MakeCurrent(window, context)) return false;
    // Takes the colour apart into the range 0 to 1: 0xFFFF6600 gives 255, 102 and 0, thus 1, 0.4
    // and 0. The shifts bind tighter than the &.
    Clear(float(color >> 16 & 255) / 255, float(color >> 8 & 255) / 255, float(color & 255) / 255);
    int w, h;
    VYR_GetWindowSizeInPixels(window, &w, &h);
    // Pixels of the colour elsewhere on the display cancel out. A window that shows the colour
    // already would add none, so each call needs a colour the window doesn't show yet, and no
    // other window may cover it.
    const int before = Count(color);
    return VYR_GL_SwapWindow(window) && Count(color) - before == w * h;
  }
  // Whether each swap takes three of the display's pictures, not two. Under load the first may end late, and then less
  // time is left.
  static bool SwapsWaitForThreePictures(VYR_Window *window) {
    constexpr int kSwaps = 6;
    if (!VYR_GL_SetSwapInterval(3) || !VYR_GL_SwapWindow(window)) return false;
    const uint64_t start = VYR_GetTicks();
    for (int i = 0; i < kSwaps; ++i) VYR_GL_SwapWindow(window);
    // At 60 pictures a second, six swaps of two pictures take 2 * 6 * 1000 / 60 = 200 ms, and of
    // three 300 ms. The limit of 210 ms lies between, close to the lower one to leave room for a
    // late start.
    return VYR_GetTicks() - start > 2 * kSwaps * 1000 / 60 + 10;
  }
  // Compares all 32 bits, so a colour needs the 0xFF on top as well.
  static int Count(uint32_t color) {
    const Picture picture = TakePicture();
    return int(std::count(picture.pixels.begin(), picture.pixels.end(), color));
  }

  VYR_Window *window = nullptr;
  VYR_GLContext context = nullptr;
};
}  // namespace

TEST_F(GLWindow, AttributesAreChecked) {
  int value = 7;
  EXPECT_FALSE(VYR_GL_SetAttribute(VYR_GLAttr(28), 1));
  EXPECT_STREQ(VYR_GetError(), "Unknown OpenGL attribute");
  EXPECT_FALSE(VYR_GL_SetAttribute(VYR_GL_CONTEXT_PROFILE_MASK, 3));
  EXPECT_STREQ(VYR_GetError(), "Unknown OpenGL context profile 3");
  EXPECT_FALSE(VYR_GL_SetAttribute(VYR_GL_CONTEXT_FLAGS, 16));
  EXPECT_STREQ(VYR_GetError(), "Unknown OpenGL context flag 16");
  EXPECT_TRUE(VYR_GL_SetAttribute(VYR_GL_ATTRIBUTE_24, 5));
  // Writing this attribute is accepted, reading it isn't. The value was 7, so the 0 shows that a
  // failed read clears it.
  EXPECT_FALSE(VYR_GL_GetAttribute(VYR_GL_ATTRIBUTE_24, &value));
  EXPECT_EQ(value, 0);
  EXPECT_TRUE(VYR_GL_GetAttribute(VYR_GL_ATTRIBUTE_15, &value));
  EXPECT_EQ(value, 1);
  EXPECT_TRUE(VYR_GL_SetAttribute(VYR_GL_CONTEXT_MAJOR_VERSION, 4));
  VYR_GL_ResetAttributes();
  EXPECT_TRUE(VYR_GL_GetAttribute(VYR_GL_CONTEXT_MAJOR_VERSION, &value));
  EXPECT_EQ(value, 2);
  // Context attributes are answered from what was set or the default; the size of a colour needs a
  // driver to ask.
  EXPECT_FALSE(VYR_GL_GetAttribute(VYR_GL_RED_SIZE, &value));
  EXPECT_STREQ(VYR_GetError(), "No GL driver has been loaded");
  EXPECT_FALSE(VYR_EGL_GetDisplay());
  VYR_Window *plain = VYR_CreateWindow("Plain", 50, 50, 0);
  EXPECT_FALSE(VYR_GL_CreateContext(plain));
  EXPECT_STREQ(VYR_GetError(), "The specified window isn't an OpenGL window");
}

TEST_F(GLWindow, ShowsWhatIsDrawnWhenItIsSwapped) {
  Open();
  if (IsSkipped()) return;
  constexpr uint32_t kOrange = 0xFFFF6600;
  Clear(1, 0.4f, 0);
  // Counted after the drawing and before the swap: pixels that got out early would be missing from
  // the difference of 20000.
  const int before = Count(kOrange);
  EXPECT_TRUE(VYR_GL_SwapWindow(window)) << VYR_GetError();
  EXPECT_EQ(Count(kOrange) - before, 200 * 100);
  VYR_SetWindowSize(window, 300, 150);
  VYR_SyncWindow(window);
  Clear(1, 0.4f, 0);
  EXPECT_TRUE(VYR_GL_SwapWindow(window));
  EXPECT_EQ(Count(kOrange) - before, 300 * 150);

  int size = 0;
  EXPECT_TRUE(VYR_GL_GetAttribute(VYR_GL_BUFFER_SIZE, &size)) << VYR_GetError();
  EXPECT_EQ(size, 32);
  EXPECT_TRUE(VYR_GL_GetAttribute(VYR_GL_DEPTH_SIZE, &size));
  EXPECT_GE(size, 16);
  // One letter short: the start of a supported name must not pass for the name.
  EXPECT_FALSE(VYR_GL_ExtensionSupported("GL_EXT_framebuffer_objec"));
  EXPECT_TRUE(VYR_GL_ExtensionSupported("GL_EXT_framebuffer_object"));
  VYR_SetHint("GL_EXT_framebuffer_object", "0");
  EXPECT_FALSE(VYR_GL_ExtensionSupported("GL_EXT_framebuffer_object"));
  VYR_ResetHint("GL_EXT_framebuffer_object");
  EXPECT_FALSE(VYR_GL_SetSwapInterval(-1));
  EXPECT_TRUE(VYR_GL_SetSwapInterval(0));
  EXPECT_FALSE(VYR_GetWindowSurface(window));
}

TEST_F(GLWindow, ContextsAreCurrentOnOneThread) {
  Open();
  if (IsSkipped()) return;
  EXPECT_EQ(VYR_GL_GetCurrentContext(), context);
  VYR_Window *other = VYR_CreateWindow("Other", 60, 40, VYR_WINDOW_OPENGL);
  VYR_GLContext second = VYR_GL_CreateContext(other);
  EXPECT_EQ(VYR_GL_GetCurrentWindow(), other);
  EXPECT_FALSE(VYR_GL_SwapWindow(window));
  EXPECT_STREQ(VYR_GetError(), "The specified window has not been made current");
  EXPECT_TRUE(VYR_GL_DestroyContext(context));  // not the current one
  EXPECT_EQ(VYR_GL_GetCurrentContext(), second);
  Clear(0, 1, 0);
  EXPECT_TRUE(VYR_GL_SwapWindow(other)) << VYR_GetError();
  std::thread([&] {
    EXPECT_FALSE(VYR_GL_GetCurrentContext());
    VYR_CleanupTLS();
  }).join();
  // A thread that ended with it once kept it from all others.
  ASSERT_TRUE(VYR_GL_MakeCurrent(nullptr, nullptr));
  int size;
  EXPECT_FALSE(VYR_GL_GetAttribute(VYR_GL_DEPTH_SIZE, &size));
  EXPECT_STREQ(VYR_GetError(), "No OpenGL context has been made current");
  std::pair shown(other, second);
  // Makes the context current and ends without letting go of it. The pair outlives the thread,
  // which is waited for below.
  auto use = [](void *data) {
    const auto &[window, context] = *static_cast<decltype(shown) *>(data);
    return int(VYR_GL_MakeCurrent(window, context));
  };
  int used = false;
  VYR_WaitThread(VYR_CreateThread(use, "user", &shown), &used);
  EXPECT_TRUE(used);
  EXPECT_TRUE(VYR_GL_MakeCurrent(other, second)) << VYR_GetError();
  VYR_DestroyWindow(other);  // takes its context along
  EXPECT_FALSE(VYR_GL_GetCurrentContext());
}

TEST_F(GLWindow, ShowsTheContextThatWasMadeCurrentInIt) {
  Open();
  if (IsSkipped()) return;
  VYR_Window *other = VYR_CreateWindow("Other", 60, 40, VYR_WINDOW_OPENGL);
  VYR_SetWindowPosition(window, 0, 100);
  VYR_SetWindowPosition(other, 300, 100);
  EXPECT_TRUE(Shows(window, context, 0xFFFF0000));
  EXPECT_TRUE(Shows(other, context, 0xFF00FF00)) << VYR_GetError();
  VYR_GLContext second = VYR_GL_CreateContext(window);
  EXPECT_TRUE(Shows(window, second, 0xFF0000FF));
  EXPECT_TRUE(Shows(window, context, 0xFFFFFF00));
  EXPECT_TRUE(VYR_GL_DestroyContext(second)) << "shown nowhere";
  EXPECT_FALSE(VYR_GL_DestroyContext(second));
  VYR_DestroyWindow(window);  // takes its context along
  EXPECT_FALSE(VYR_GL_MakeCurrent(other, context));
  EXPECT_STREQ(VYR_GetError(), "The OpenGL context doesn't exist any more");
}

TEST_F(GLWindow, KeepsItsContextWhenANewOneFails) {
  Open();
  if (IsSkipped()) return;
  FailCalls("AllocBitMap");
  EXPECT_FALSE(VYR_GL_CreateContext(window));
  StopFailures();
  EXPECT_EQ(VYR_GL_GetCurrentContext(), context);
  EXPECT_TRUE(VYR_GL_SwapWindow(window));  // has to make a new bitmap
  EXPECT_TRUE(Shows(window, context, 0xFFFF0000));
}

TEST_F(GLWindow, SurvivesAnUnloadTooMany) {
  Open();
  if (IsSkipped()) return;
  // Open loaded the library once itself, so three calls are more than it may give back. The calls
  // that follow have to fail with their old pointers and not crash.
  for (int i = 0; i < 3; ++i) VYR_GL_UnloadLibrary();
  EXPECT_FALSE(VYR_GL_SwapWindow(window));
  EXPECT_FALSE(VYR_GL_DestroyContext(context));
  VYR_DestroyWindow(window);
}

// A loader that let go of its context once stopped the pictures of the other threads.
TEST_F(GLWindow, IsNotDisturbedByOtherThreads) {
  Open();
  if (IsSkipped()) return;
  VYR_Window *hidden = VYR_CreateWindow("Loader", 60, 40, VYR_WINDOW_OPENGL | VYR_WINDOW_HIDDEN);
  VYR_GLContext loader = VYR_GL_CreateContext(hidden);
  // The new context became current on creation, so the window's own one has to be taken back
  // before the threads run.
  ASSERT_TRUE(VYR_GL_MakeCurrent(window, context));
  // First the loader lets go of its context in a window of its own, then it ends with it still
  // current in the very window that the main thread draws to.
  for (bool lets_go : {true, false}) {
    std::thread([&] {
      EXPECT_TRUE(VYR_GL_MakeCurrent(lets_go ? hidden : window, loader)) << VYR_GetError();
      if (lets_go) VYR_GL_MakeCurrent(nullptr, nullptr);
      VYR_CleanupTLS();
    }).join();
    EXPECT_TRUE(Shows(window, context, lets_go ? 0xFFFF0000 : 0xFF00FF00)) << VYR_GetError();
  }
  std::thread([&] {
    EXPECT_TRUE(VYR_GL_MakeCurrent(hidden, loader));
    VYR_CleanupTLS();
  }).join();
  VYR_DestroyWindow(hidden);
  EXPECT_EQ(VYR_GL_GetCurrentContext(), context);
  EXPECT_TRUE(Shows(window, context, 0xFF0000FF)) << VYR_GetError();
}

#ifndef __SANITIZE_THREAD__  // the window's flags have no lock
// The user's click on a gadget can have the same effect. Swaps once copied to the window that was gone.
TEST_F(GLWindow, OpensAnewWhileAThreadDraws) {
  Open();
  if (IsSkipped()) return;
  // The main thread has to let go first, since a context can be current on one thread only.
  VYR_GL_MakeCurrent(window, nullptr);
  std::atomic<bool> ends = false;
  std::thread drawer([&] {
    EXPECT_TRUE(VYR_GL_MakeCurrent(window, context));
    while (!ends) VYR_GL_SwapWindow(window);
    VYR_CleanupTLS();
  });
  // Each change of the border may put a new window in place of the old one under the running
  // swaps. The last i is 299, so it ends with a border.
  for (int i = 0; i < 300; ++i) VYR_SetWindowBordered(window, i % 2);
  ends = true;
  drawer.join();
  EXPECT_TRUE(Shows(window, context, 0xFFFF0000)) << VYR_GetError();
}
#endif

TEST_F(GLWindow, SwapsWaitForAsManyPicturesAsAsked) {
  Open();
  if (IsSkipped()) return;
  EXPECT_TRUE(SwapsWaitForThreePictures(window));
}

TEST_F(GLWindow, FillsAFullScreenItselfWhereHardwareDraws) {
  // SetUp has started video already; it starts again so that the driver finds the hardware from
  // the beginning.
  VYR_Quit();
  OfferHardware3D(true);
  ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO));
  Open();
  if (IsSkipped()) return;
  int count;
  VYR_DisplayMode **modes = VYR_GetFullscreenDisplayModes(VYR_GetPrimaryDisplay(), &count);
  ASSERT_GT(count, 2);
  VYR_HideCursor();
  VYR_SetWindowFullscreenMode(window, modes[0]);
  VYR_SetWindowFullscreen(window, true);
  for (int i = 0; i < count; ++i) {
    VYR_SetWindowFullscreenMode(window, modes[i]);
    VYR_SyncWindow(window);
    MoveMouseBy(1, 0);
    VYR_PumpEvents();
    EXPECT_EQ(TakePicture().width, modes[i]->w);
    EXPECT_TRUE(Shows(window, context, 0xFFFF0000)) << modes[i]->w << " x " << modes[i]->h;
    // The first picture may still belong to the change of the screen, so the next one is counted:
    // a single swap of the screen.
    const int before = CountScreenSwaps();
    EXPECT_TRUE(Shows(window, context, 0xFF00FFFF));
    EXPECT_EQ(CountScreenSwaps(), before + 1);
  }
  EXPECT_TRUE(SwapsWaitForThreePictures(window));
  EXPECT_TRUE(VYR_GL_SetSwapInterval(0));
  // From here on no swap may swap the screen: neither with a small window on it, nor on the
  // desktop, nor after the refused screen below.
  const int screen_swaps = CountScreenSwaps();
  // A smaller window there has a bitmap again, and so has this one on the desktop.
  VYR_Window *other = VYR_CreateWindow("Other", 60, 40, VYR_WINDOW_OPENGL);
  EXPECT_TRUE(Shows(other, VYR_GL_CreateContext(other), 0xFF00FF00));
  VYR_DestroyWindow(other);
  VYR_SetWindowFullscreen(window, false);
  VYR_SyncWindow(window);
  EXPECT_TRUE(Shows(window, context, 0xFF0000FF));
  // When the screen is refused, too.
  VYR_SetWindowFullscreenMode(window, modes[1]);
  // The call fails until StopFailures, so the window has to show its picture without swapping
  // screens, which the unchanged count proves.
  FailCalls("GLAInitializeContext");
  VYR_SetWindowFullscreen(window, true);
  VYR_SyncWindow(window);
  MoveMouseBy(1, 0);
  VYR_PumpEvents();
  EXPECT_TRUE(Shows(window, context, 0xFFFFFF00));
  EXPECT_EQ(CountScreenSwaps(), screen_swaps);
  StopFailures();
  // The modes are one block, freed once the last of them has been used.
  VYR_FreeMemory(modes);
}
