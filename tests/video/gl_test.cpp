// tinygl.library as the video driver finds it. Machines without an OpenGL to stand on skip all of this.
#include <control.h>
#include <control_tinygl.h>
#include <gtest/gtest.h>

#include <cstring>
#include <thread>

namespace {
// Uses tinygl.library directly: it draws into bitmaps, passes a context between threads and makes
// the library look like an older OpenGL. SetUp opens the library before it creates the context,
// and TearDown goes the other way and lifts the limits. Tests make the context current with GLUse
// before they call the functions that Find looks up by name.
class TinyGL : public testing::Test {
 protected:
  void SetUp() override {
    library = OpenLibrary("tinygl.library", 53);
    if (!library) GTEST_SKIP() << "no tinygl.library";
    context = GLInit();
    ASSERT_TRUE(context);
  }
  // Runs after a skipped SetUp as well, when both pointers are still null.
  void TearDown() override {
    GLClose(context);
    CloseLibrary(library);
    LimitOpenGL({});
  }
  // Ties the context to a bitmap. GLADestroyContext has to end this before the bitmap is freed.
  bool DrawInto(const BitMap *bitmap) {
    const TagItem tags[] = {{GLA_BitMap, intptr_t(bitmap)}, {GLA_Stencil, 1}, {TAG_DONE, 0}};
    return GLAInitializeContext(context, tags);
  }
  template <class Function>
  Function *Find(const char *name) {
    // The caller names the function's type, and nothing checks that it fits.
    return reinterpret_cast<Function *>(GLGetProcAddress(&context, name));
  }
  Library *library = nullptr;
  GLContext *context = nullptr;
};
constexpr uint32_t kColorBits = 0x4000, kScissorTest = 0xC11, kVersion = 0x1F02, kExtensions = 0x1F03;
}  // namespace

TEST_F(TinyGL, DrawsIntoBitmapsOfAnySize) {
  ASSERT_TRUE(GLUse(context));
  // The same context goes from a small bitmap to a larger one and then to a tiny one. Half of 7 is
  // rounded down, so the last is 7 x 3.
  for (uint32_t size : {40u, 200u, 7u}) {
    BitMap *bitmap = AllocBitMap(size, size / 2, 32, BMF_CLEAR, nullptr);
    // Larger than the picture, which is placed at (1, 2), so that pixels beside it can be checked.
    BitMap *copy = AllocBitMap(size + 1, size, 32, BMF_CLEAR, nullptr);
    RastPort port;
    InitRastPort(&port);
    port.BitMap = copy;
    // Rows may be longer than the picture, so the step comes from BytesPerRow: four bytes for each
    // pixel.
    auto pixel = [=](uint32_t x, uint32_t y) { return copy->Pixels[y * (copy->BytesPerRow / 4) + x]; };
    // Asks for size rows although the bitmap has half as many; the rest must be cut off.
    auto show = [&] { BltBitMapRastPort(bitmap, 0, 0, &port, 1, 2, int(size), int(size), 0xC0); };
    ASSERT_TRUE(DrawInto(bitmap));
    GLClearColor(context, 1, 0.2f, 0, 1);
    GLClear(context, kColorBits);
    Find<void(uint32_t)>("glEnable")(kScissorTest);
    Find<void(int, int, int, int)>("glScissor")(0, 0, 2, 1);  // counts from the lower left corner
    GLClearColor(context, 0, 0, 1, 1);
    GLClear(context, kColorBits);
    Find<void(uint32_t)>("glDisable")(kScissorTest);
    show();
    EXPECT_EQ(pixel(1, 2), 0u) << "shown before the swap";
    // What the program wants for its own pixels doesn't matter.
    Find<void(uint32_t, float)>("glPixelTransferf")(0xD14, 0);  // GL_RED_SCALE
    Find<void(uint32_t)>("glReadBuffer")(0);
    GLASwapBuffers(context);
    show();
    Find<void(uint32_t, float)>("glPixelTransferf")(0xD14, 1);
    // The picture's bottom row in the copy: for size 40 it has 20 rows, from 2 to 21.
    const uint32_t last = 2 + size / 2 - 1;
    // A green of 0.2 is 51 of 255, or 0x33. Full red shows that the scale of 0 set above had no
    // effect on the swap.
    EXPECT_EQ(pixel(1, 2), 0xFFFF3300);
    EXPECT_EQ(pixel(size, last - 1), 0xFFFF3300);
    // The blue box covers columns 0 and 1 of the bottom row, which are 1 and 2 in the copy; column
    // 3 is red again.
    EXPECT_EQ(pixel(2, last), 0xFF0000FF);
    EXPECT_EQ(pixel(3, last), 0xFFFF3300);
    EXPECT_EQ(pixel(0, 2) | pixel(1, 1) | pixel(1, last + 1), 0u) << "beside the picture";
    // Starts at column 1 of the bottom row, so it takes the last blue pixel and the first red one.
    BltBitMapRastPort(bitmap, 1, int(size / 2) - 1, &port, 0, 0, 2, 1, 0xC0);
    EXPECT_EQ(pixel(0, 0), 0xFF0000FF) << "a part of it";
    EXPECT_EQ(pixel(1, 0), 0xFFFF3300);
    GLADestroyContext(context);
    FreeBitMap(bitmap);
    FreeBitMap(copy);
  }
  GLUse(nullptr);
}

TEST_F(TinyGL, BelongsToOneTaskAtATime) {
  ASSERT_TRUE(GLUse(context));
  // Starts as true, so that false can only come from the refused call. The join makes it safe to
  // read.
  bool taken = true;
  std::thread([&] { taken = GLUse(context); }).join();
  EXPECT_FALSE(taken);
  GLUse(nullptr);
  std::thread([&] { taken = GLUse(context); }).join();  // the end of the task gives it back
  EXPECT_TRUE(taken);
  EXPECT_TRUE(GLUse(context));
  GLUse(nullptr);
}

TEST_F(TinyGL, CanBeAPoorerOne) {
  EXPECT_FALSE(GLGetProcAddress(&context, "glNoSuchFunction"));
  auto text = [&](uint32_t name) {
    return reinterpret_cast<const char *>(Find<const uint8_t *(uint32_t)>("glGetString")(name));
  };
  GLUse(context);
  EXPECT_EQ(strncmp(text(kVersion), "2.1 ", 4), 0);
  // The space at the end keeps a longer name with the same beginning from matching.
  EXPECT_TRUE(strstr(text(kExtensions), "GL_EXT_bgra "));
  GLClose(context);
  // The limits are set before the new context is made, and the member is replaced, so TearDown
  // closes the new one.
  LimitOpenGL({.version = "1.5 Old", .hidden_extensions = "GL_EXT_bgra"});
  context = GLInit();
  ASSERT_TRUE(context);
  GLUse(context);
  EXPECT_STREQ(text(kVersion), "1.5 Old");
  EXPECT_FALSE(strstr(text(kExtensions), "GL_EXT_bgra "));
  EXPECT_TRUE(strstr(text(kExtensions), "GL_EXT_framebuffer_object "));
}
