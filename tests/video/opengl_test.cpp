// OpenGL in windows, as applications use it. Machines without one skip what needs it.
#include <control.h>
#include <control_intuition.h>
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <algorithm>
#include <thread>

namespace {
class GLWindow : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError(); }
  void TearDown() override { VYR_Quit(); }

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
  EXPECT_FALSE(VYR_GL_GetAttribute(VYR_GL_ATTRIBUTE_24, &value));
  EXPECT_EQ(value, 0);
  EXPECT_TRUE(VYR_GL_GetAttribute(VYR_GL_ATTRIBUTE_15, &value));
  EXPECT_EQ(value, 1);
  EXPECT_TRUE(VYR_GL_SetAttribute(VYR_GL_CONTEXT_MAJOR_VERSION, 4));
  VYR_GL_ResetAttributes();
  EXPECT_TRUE(VYR_GL_GetAttribute(VYR_GL_CONTEXT_MAJOR_VERSION, &value));
  EXPECT_EQ(value, 2);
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
  VYR_DestroyWindow(other);  // takes its context along
  EXPECT_FALSE(VYR_GL_GetCurrentContext());
}
