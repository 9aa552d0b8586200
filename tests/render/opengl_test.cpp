// The OpenGL driver shows what the software driver shows, also where OpenGL can do less. Machines without one skip
// this.
#include <control.h>
#include <control_tinygl.h>

#include "scene.h"

namespace {
// A set of limits for OpenGL, with the name that failure messages print. Each test that goes
// through the variants makes a new window and renderer for each of them.
struct Variant {
  const char *name;
  OpenGLLimits limits;
};
// The long strings name the extensions a variant has to do without: "rectangles" loses just the
// free texture sizes, and the variant before it loses the rectangles too.
const Variant kVariants[] = {
    {"all", {}},
    {"no programs", {nullptr, "GL_ARB_fragment_shader", 0}},
    {"sides are powers of two",
     {"1.5 Old", "GL_ARB_texture_non_power_of_two GL_ARB_texture_rectangle GL_EXT_texture_rectangle", 0}},
    {"rectangles", {"1.5 Old", "GL_ARB_texture_non_power_of_two", 0}},
    {"one texture unit, no BGRA", {"1.1 Older", "GL_EXT_bgra GL_ARB_texture_non_power_of_two", 1}},
};

// Has one window and one renderer at a time. Tests call Open, draw, and look at what Read returns;
// TearDown cleans up after them, also when they stop early.
class OpenGL : public testing::Test {
 protected:
  // After a failure or a skip here GoogleTest leaves out the test's body but still runs TearDown,
  // which then finds both pointers null.
  void SetUp() override {
    ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
    if (!VYR_GL_LoadLibrary(nullptr)) GTEST_SKIP() << VYR_GetError();
    VYR_GL_SetAttribute(VYR_GL_CONTEXT_FLAGS, 1);
  }
  // The window and the renderer go while video is still up, and the limits are lifted so that the
  // next test begins without them.
  void TearDown() override {
    Close();
    LimitOpenGL({});
    VYR_Quit();
  }
  // The limits are set between closing the old renderer and making the new one, so that no
  // renderer sees them change. A failed ASSERT leaves just this function, which is why the tests
  // wrap the call in ASSERT_NO_FATAL_FAILURE.
  void Open(const OpenGLLimits &limits = {}) {
    Close();
    LimitOpenGL(limits);
    window_ = VYR_CreateWindow("OpenGL", 320, 200, VYR_WINDOW_RESIZABLE);
    // The driver is asked for by its name, and the check below makes sure that no other one is
    // tested in its place.
    renderer_ = VYR_CreateRenderer(window_, "opengl");
    ASSERT_TRUE(renderer_) << VYR_GetError();
    EXPECT_STREQ(VYR_GetRendererName(renderer_), "opengl");
  }
  // The renderer draws into the window and so goes first. Both pointers become null, which lets
  // Open and TearDown call this again without destroying anything twice.
  void Close() {
    VYR_DestroyRenderer(renderer_);
    if (window_) VYR_DestroyWindow(window_);
    renderer_ = nullptr;
    window_ = nullptr;
  }
  // What the driver drew, by hand or as the screen shows it.
  VYR_Surface *Read() {
    // The surface belongs to the caller, who has to destroy it.
    VYR_Surface *picture = VYR_RenderReadPixels(renderer_, nullptr);
    EXPECT_TRUE(picture) << VYR_GetError();
    // With SAVE_PICTURES set to a folder, the pictures are also kept there as opengl1.png,
    // opengl2.png and so on. GoogleTest makes a new fixture for each test, so the count starts
    // again and a later test writes over the files of an earlier one.
    if (const char *folder = getenv("SAVE_PICTURES"))
      VYR_SavePNG(picture, (std::string(folder) + "/opengl" + std::to_string(++pictures_) + ".png").c_str());
    return picture;
  }

  VYR_Window *window_ = nullptr;
  VYR_Renderer *renderer_ = nullptr;
  int pictures_ = 0;
};
// The pixels of the window that Open makes, 64000. The usual limit of kPixels / 50 lets fewer than
// 1280 of them be wrong.
constexpr int kPixels = 320 * 200;
}  // namespace

TEST_F(OpenGL, DrawsTheScene) {
  for (const Variant &variant : kVariants) {
    ASSERT_NO_FATAL_FAILURE(Open(variant.limits)) << variant.name;
    // Errors from opening are dropped here, so the check for an empty error below speaks of
    // drawing and reading alone.
    VYR_ClearError();
    DrawScene(renderer_);
    VYR_Surface *picture = Read();
    // Two limits work together: a pixel counts as wrong beyond a tolerance of 24, and a few wrong
    // pixels, as at edges, are accepted.
    EXPECT_LT(CountWrongPixels(picture, 24), kPixels / 50) << variant.name;
    EXPECT_STREQ(VYR_GetError(), "") << variant.name;
    VYR_DestroySurface(picture);
  }
}

TEST_F(OpenGL, DrawsVideoAndPalettes) {
  // The software's picture doesn't depend on the variant, so it is drawn once and compared with
  // each of them.
  Canvas canvas(320, 200);
  DrawVideoAndPalettes(canvas.renderer);
  for (const Variant &variant : kVariants) {
    ASSERT_NO_FATAL_FAILURE(Open(variant.limits)) << variant.name;
    VYR_ClearError();
    DrawVideoAndPalettes(renderer_);
    VYR_Surface *picture = Read();
    EXPECT_LT(CountDifferentPixels(picture, canvas.surface, 24), kPixels / 50) << variant.name;
    EXPECT_STREQ(VYR_GetError(), "") << variant.name;
    VYR_DestroySurface(picture);
  }
}

// Tiles that OpenGL can repeat itself, or not; a large world that is scrolled by its viewport; rows from the last to
// the first; and a scale that turns the clip rectangle inside out.
static void DrawWorld(VYR_Renderer *renderer) {
  VYR_SetRenderDrawColor(renderer, 24, 28, 36, 255);
  VYR_RenderClear(renderer);
  uint32_t pixels[32 * 32];
  // Red grows with the column and green with the row, so a shifted or flipped tile shows. Pixel
  // 33, in column 1 of row 1, is 0xFF080800.
  for (uint32_t i = 0; i < 32 * 32; ++i) pixels[i] = 0xFF000000 | i % 32 * 8 << 16 | i / 32 * 8 << 8;
  VYR_Texture *tile = VYR_CreateTexture(renderer, VYR_PIXELFORMAT_ARGB8888, VYR_TEXTUREACCESS_STATIC, 32, 32);
  // The pointer is at the last row and the pitch is -128 bytes, so the rows are read upwards: the
  // texture's first row is row 31 of the array, with a green of 248.
  EXPECT_TRUE(VYR_UpdateTexture(tile, nullptr, pixels + 31 * 32, -32 * 4)) << VYR_GetError();
  const VYR_FRect area = {10, 10, 200, 100}, far = {30100, 20050, 100, 100};
  // 200x100 holds 6.25 by 3.125 tiles, so the last ones in both directions have to be cut.
  VYR_RenderTextureTiled(renderer, tile, nullptr, 1, &area);
  const VYR_Rect world = {-30000, -20000, 60000, 40000}, clip = {0, 0, 9, 9};
  // The viewport begins at -30000, -20000, which brings the picture at 30100, 20050 to 100, 50 in
  // the window. Large numbers that almost cancel out have to keep their precision on the way.
  VYR_SetRenderViewport(renderer, &world);
  VYR_RenderTexture(renderer, tile, nullptr, &far);
  VYR_SetRenderViewport(renderer, nullptr);
  VYR_SetRenderClipRect(renderer, &clip);
  // With this scale the clip rectangle from 0 to 9 runs from 0 to -9, so its far edge comes before
  // its near one.
  VYR_SetRenderScale(renderer, -1, -1);
  VYR_RenderTexture(renderer, tile, nullptr, nullptr);
  VYR_SetRenderScale(renderer, 1, 1);
  VYR_SetRenderClipRect(renderer, nullptr);
  VYR_DestroyTexture(tile);
}

TEST_F(OpenGL, DrawsALargeWorld) {
  Canvas canvas(320, 200);
  DrawWorld(canvas.renderer);
  for (const Variant &variant : kVariants) {
    ASSERT_NO_FATAL_FAILURE(Open(variant.limits)) << variant.name;
    VYR_ClearError();
    DrawWorld(renderer_);
    VYR_Surface *picture = Read();
    EXPECT_LT(CountDifferentPixels(picture, canvas.surface, 24), kPixels / 50) << variant.name;
    EXPECT_STREQ(VYR_GetError(), "") << variant.name;
    VYR_DestroySurface(picture);
  }
}

TEST_F(OpenGL, DrawsEveryFrameAlike) {
  ASSERT_NO_FATAL_FAILURE(Open());
  EXPECT_EQ(FindDifferentPicture(renderer_), 0);
}

// Where sides are powers of two, GL's textures go on behind their last pixels, which once darkened the edges.
TEST_F(OpenGL, EnlargesPicturesUpToTheirEdges) {
  for (const Variant &variant : kVariants) {
    ASSERT_NO_FATAL_FAILURE(Open(variant.limits)) << variant.name;
    for (VYR_PixelFormat format :
         {VYR_PIXELFORMAT_ARGB8888, VYR_PIXELFORMAT_INDEX8, VYR_PIXELFORMAT_IYUV, VYR_PIXELFORMAT_NV12}) {
      // The next power of two after 6 is 8, so a texture with such sides has two columns and two
      // rows that aren't part of the picture.
      VYR_Texture *white = VYR_CreateTexture(renderer_, format, VYR_TEXTUREACCESS_STATIC, 6, 6);
      VYR_Palette *palette = VYR_CreatePalette(256);
      // The palette stays as it was created, so the test counts on its entry 255 being white.
      if (format == VYR_PIXELFORMAT_INDEX8) VYR_SetTexturePalette(white, palette);
      // For ARGB8888 all 144 bytes are used, and all are white. The other formats take 36 bytes of
      // index or luma at 255; the 128 behind them is chroma without colour, which makes the luma
      // white.
      std::vector<uint8_t> pixels(6 * 6 * 4, 255);
      if (format != VYR_PIXELFORMAT_ARGB8888) std::fill(pixels.begin() + 36, pixels.end(), uint8_t(128));
      EXPECT_TRUE(VYR_UpdateTexture(white, nullptr, pixels.data(), format == VYR_PIXELFORMAT_ARGB8888 ? 24 : 6));
      VYR_SetRenderDrawColor(renderer_, 0, 0, 0, 255);
      VYR_RenderClear(renderer_);
      const VYR_FRect place = {0, 0, 100, 100};
      VYR_RenderTexture(renderer_, white, nullptr, &place);
      VYR_Surface *picture = Read();
      // The last column, the last row and the corner. Pixel 99 has its middle at 99.5 * 6 / 100 =
      // 5.97 texels, past the middle of the last texel at 5.5, so a smooth filter also reaches for
      // the texel behind the edge.
      for (auto [x, y] : {std::pair{99, 50}, {50, 99}, {99, 99}})
        EXPECT_EQ(Canvas::ColorAt(picture, x, y), 0xFFFFFFu) << variant.name << " " << VYR_GetPixelFormatName(format);
      VYR_DestroySurface(picture);
      VYR_DestroyTexture(white);
      VYR_DestroyPalette(palette);
    }
  }
}

// Small pictures at whole and at half pixels, enlarged, flipped and turned by quarters.
static void DrawAtHalfPixels(VYR_Renderer *renderer, VYR_ScaleMode mode, float shift) {
  VYR_SetRenderDrawColor(renderer, 0, 0, 0, 255);
  VYR_RenderClear(renderer);
  // The mode is set before the texture is made, because it is the default for new textures.
  VYR_SetDefaultTextureScaleMode(renderer, mode);
  VYR_Texture *texture = VYR_CreateTexture(renderer, VYR_PIXELFORMAT_ARGB8888, VYR_TEXTUREACCESS_STATIC, 8, 8);
  uint32_t pixels[64];
  // Red alternates from column to column, and blue is different in each texel, so a column that is
  // left out or doubled can't go unnoticed. Pixel 9 is 0xFFFF3C24.
  for (uint32_t i = 0; i < 64; ++i) pixels[i] = 0xFF000000 | (i % 2 ? 255 : 0) << 16 | (i % 8 * 30 + 30) << 8 | i * 4;
  VYR_UpdateTexture(texture, nullptr, pixels, 32);
  // Eight rows of twelve pictures, with bits of the index choosing what is shifted. For i = 41 the
  // place is 131, 75.5, the size 24, the angle 90 and the flip 1. Cells of 26x25 keep even the
  // largest, shifted pictures apart.
  for (int i = 0; i < 96; ++i) {
    const float x = float(i % 12 * 26 + 1), y = float(i / 12 * 25), size = float(i % 3 * 8 + 8);
    const VYR_FRect place = {x + (i & 4 ? shift : 0), y + (i & 8 ? shift : 0), size, size};
    VYR_RenderTextureRotated(renderer, texture, nullptr, &place, i / 24 * 90, nullptr, VYR_FlipMode(i / 12 % 2));
  }
  VYR_DestroyTexture(texture);
}

// Columns at half a pixel were once left out, and others shown twice. Smooth copies at whole pixels are exact.
TEST_F(OpenGL, ShowsEveryTexelAtHalfPixels) {
  for (const Variant &variant : kVariants) {
    ASSERT_NO_FATAL_FAILURE(Open(variant.limits)) << variant.name;
    for (VYR_ScaleMode mode : {VYR_SCALEMODE_NEAREST, VYR_SCALEMODE_LINEAR}) {
      Canvas canvas(320, 200);
      for (VYR_Renderer *renderer : {canvas.renderer, renderer_})
        DrawAtHalfPixels(renderer, mode, mode == VYR_SCALEMODE_NEAREST ? 0.5f : 0);
      // The canvas's surface is looked at directly, so what its renderer has queued must be drawn
      // first.
      VYR_FlushRenderer(canvas.renderer);
      VYR_Surface *picture = Read();
      // Stricter than the scenes: no pixel may differ by more than the tolerance of 2.
      EXPECT_EQ(CountDifferentPixels(picture, canvas.surface, 2), 0) << variant.name << " " << mode;
      VYR_DestroySurface(picture);
    }
  }
}

// Locking a part of a frame once led behind its memory; unlocking without a lock changed a pixel.
TEST_F(OpenGL, LocksWhatItHas) {
  ASSERT_NO_FATAL_FAILURE(Open());
  void *pixels;
  int pitch;
  const VYR_Rect part = {0, 4, 8, 4}, nothing = {0, 0, 0, 0};
  for (VYR_PixelFormat format : {VYR_PIXELFORMAT_IYUV, VYR_PIXELFORMAT_NV12}) {
    VYR_Texture *film = VYR_CreateTexture(renderer_, format, VYR_TEXTUREACCESS_STREAMING, 8, 8);
    // Chroma lies in planes of its own, so one pointer and one pitch can't describe a part of such
    // a frame. The driver has to refuse it and give the reason.
    EXPECT_FALSE(VYR_LockTexture(film, &part, &pixels, &pitch));
    EXPECT_STREQ(VYR_GetError(), "YV12, IYUV, NV12, NV21 textures only support full surface locks");
    ASSERT_TRUE(VYR_LockTexture(film, nullptr, &pixels, &pitch)) << VYR_GetError();
    // A frame of 8x8 has 64 bytes of luma and 32 of chroma, together 8 * 12. Writing them all
    // shows that the lock gives memory for the whole frame.
    memset(pixels, 128, 8 * 12);
    VYR_UnlockTexture(film);
  }
  // A camera's frame for a part of a texture still gets there.
  size_t size;
  void *frame = VYR_LoadFile("pixels/files/baseline.jpg", &size);  // 35 x 19
  Canvas canvas(320, 200);
  for (VYR_Renderer *renderer : {canvas.renderer, renderer_}) {
    const VYR_Rect place = {2, 0, 35, 19};
    const VYR_FRect shown = {2, 0, 35, 19};
    VYR_Texture *camera = VYR_CreateTexture(renderer, VYR_PIXELFORMAT_MJPG, VYR_TEXTUREACCESS_STREAMING, 40, 20);
    // A compressed frame has no rows, so the pitch carries the number of its bytes.
    EXPECT_TRUE(VYR_UpdateTexture(camera, &place, frame, int(size))) << VYR_GetError();
    VYR_RenderClear(renderer);
    VYR_RenderTexture(renderer, camera, &shown, &shown);
    VYR_FlushRenderer(renderer);
  }
  VYR_FreeMemory(frame);
  VYR_Surface *picture = Read();
  // Fewer than 35 * 19 / 20 = 33 pixels may differ, which is about one in twenty of the frame.
  EXPECT_LT(CountDifferentPixels(picture, canvas.surface, 24), 35 * 19 / 20);
  VYR_DestroySurface(picture);

  VYR_Texture *white = VYR_CreateTexture(renderer_, VYR_PIXELFORMAT_ARGB8888, VYR_TEXTUREACCESS_STREAMING, 4, 4);
  const std::vector<uint32_t> colors(16, UINT32_MAX);
  ASSERT_TRUE(VYR_UpdateTexture(white, nullptr, colors.data(), 16));
  // Nothing is locked here, so this has to leave the white pixels alone.
  VYR_UnlockTexture(white);
  // An empty rectangle can be locked, but unlocking it must not write a pixel either.
  EXPECT_TRUE(VYR_LockTexture(white, &nothing, &pixels, &pitch));
  VYR_UnlockTexture(white);
  VYR_SetTextureScaleMode(white, VYR_SCALEMODE_NEAREST);
  VYR_RenderTexture(renderer_, white, nullptr, nullptr);
  picture = Read();
  // Each texel fills 80x50 pixels of the window and is checked in its middle: texel 5 at 120, 75.
  // The nearest mode keeps its neighbours out of the result.
  for (int i = 0; i < 16; ++i) EXPECT_EQ(Canvas::ColorAt(picture, i % 4 * 80 + 40, i / 4 * 50 + 25), 0xFFFFFFu) << i;
  VYR_DestroySurface(picture);
}

// A texture that was drawn smoothly in one palette once showed its numbers in the next.
TEST_F(OpenGL, ChangesPalettesOfSmoothTextures) {
  ASSERT_NO_FATAL_FAILURE(Open());
  VYR_Palette *palettes[] = {VYR_CreatePalette(16), VYR_CreatePalette(16)};
  const std::vector<VYR_Color> red(16, {255, 0, 0, 255}), green(16, {0, 255, 0, 255});
  VYR_SetPaletteColors(palettes[0], red.data(), 0, 16);
  VYR_SetPaletteColors(palettes[1], green.data(), 0, 16);
  // The last two keep both palettes in use, so that nothing but the first texture changes.
  VYR_Texture *textures[] = {CreateRings(renderer_, palettes[0]), CreateRings(renderer_, palettes[0]),
                             CreateRings(renderer_, palettes[1])};
  // Draws the first texture in red once, so that the changes below meet a texture already in use.
  for (VYR_Texture *texture : textures) VYR_RenderTexture(renderer_, texture, nullptr, nullptr);
  // The palette changes between draws of one frame, and each strip has to keep the colours it was
  // drawn with: red, green, red, green from the left.
  for (int i = 0; i < 4; ++i) {
    const VYR_FRect place = {float(80 * i), 0, 80, 200};
    VYR_SetTexturePalette(textures[0], palettes[i % 2]);
    VYR_RenderTexture(renderer_, textures[0], nullptr, &place);
  }
  VYR_Surface *picture = Read();
  for (int i = 0; i < 4; ++i) EXPECT_EQ(Canvas::ColorAt(picture, 80 * i + 40, 100), i % 2 ? 0x00FF00u : 0xFF0000u) << i;
  VYR_DestroySurface(picture);
  for (VYR_Texture *texture : textures) VYR_DestroyTexture(texture);
  for (VYR_Palette *palette : palettes) VYR_DestroyPalette(palette);
}

// Its picture could once get lost.
TEST_F(OpenGL, DrawsTexturesOfTheApplication) {
  ASSERT_NO_FATAL_FAILURE(Open());
  void (*bind)(unsigned, unsigned);
  void (*image)(unsigned, int, int, int, int, int, unsigned, unsigned, const void *);
  // Both functions come from the library that the renderer uses, and they work on its context,
  // which has to be current here.
  bind = reinterpret_cast<decltype(bind)>(VYR_GL_GetProcAddress("glBindTexture"));
  image = reinterpret_cast<decltype(image)>(VYR_GL_GetProcAddress("glTexImage2D"));
  constexpr unsigned kTexture2D = 0x0DE1, kRGB = 0x1907, kBytes = 0x1401;
  // Enough for the largest use, 16x16 pixels of three bytes, and for the update of 8x8 pixels of
  // four.
  const std::vector<uint8_t> white(16 * 16 * 4, 255);
  VYR_PropertiesID properties = VYR_CreateProperties();
  VYR_SetNumberProperty(properties, VYR_PROP_TEXTURE_CREATE_FORMAT, VYR_PIXELFORMAT_ARGB8888);
  VYR_SetNumberProperty(properties, VYR_PROP_TEXTURE_CREATE_WIDTH, 8);
  VYR_SetNumberProperty(properties, VYR_PROP_TEXTURE_CREATE_HEIGHT, 8);
  // Four states of a texture the application may bring: a name that was not bound yet, one without
  // a picture, one with a picture of the size in the properties, and one with a larger picture.
  struct Case {
    unsigned name;
    bool bound;
    int size;  // of its picture; without one it gets one
  } cases[] = {{4321, false, 0}, {4322, true, 0}, {4323, true, 8}, {4324, true, 16}};
  for (auto [name, bound, size] : cases) {
    // In OpenGL it is the first binding that makes a texture of a name.
    if (bound) bind(kTexture2D, name);
    if (size) image(kTexture2D, 0, kRGB, size, size, 0, kRGB, kBytes, white.data());
    VYR_SetNumberProperty(properties, VYR_PROP_TEXTURE_CREATE_OPENGL_TEXTURE, name);
    VYR_Texture *texture = VYR_CreateTextureWithProperties(renderer_, properties);
    ASSERT_TRUE(texture) << VYR_GetError();
    // Only textures without a picture are filled here. The others have to show the white they came
    // with.
    if (!size) EXPECT_TRUE(VYR_UpdateTexture(texture, nullptr, white.data(), 32)) << VYR_GetError();
    VYR_RenderClear(renderer_);
    VYR_RenderTexture(renderer_, texture, nullptr, nullptr);
    VYR_Surface *picture = Read();
    EXPECT_EQ(Canvas::ColorAt(picture, 160, 100), 0xFFFFFFu) << name;
    VYR_DestroySurface(picture);
    VYR_DestroyTexture(texture);
  }
  VYR_DestroyProperties(properties);
}

// The window is made anew, and its context with it.
TEST_F(OpenGL, SurvivesItsWindow) {
  ASSERT_NO_FATAL_FAILURE(Open());
  for (int i = 0; i < 3; ++i) {
    if (i == 1) VYR_SetWindowBordered(window_, false);
    // The size changes and then returns to 320x200, because the scene is compared at that size.
    // The first sync keeps the two changes from becoming none.
    if (i == 2) VYR_SetWindowSize(window_, 500, 300), VYR_SyncWindow(window_), VYR_SetWindowSize(window_, 320, 200);
    VYR_SyncWindow(window_);
    DrawScene(renderer_);
    // Read comes before the present, because a swap may leave the back buffer undefined.
    VYR_Surface *picture = Read();
    EXPECT_LT(CountWrongPixels(picture, 24), kPixels / 50) << i;
    VYR_DestroySurface(picture);
    EXPECT_TRUE(VYR_RenderPresent(renderer_)) << VYR_GetError();
  }
}

TEST_F(OpenGL, DrawsManySpritesAtOnce) {
  ASSERT_NO_FATAL_FAILURE(Open());
  VYR_Texture *sprite = CreateSprite(renderer_);
  // What creating the sprite has queued is drawn before the count begins.
  VYR_FlushRenderer(renderer_);
  const int before = CountDraws();
  for (int i = 0; i < 1000; ++i) {
    const VYR_FRect place = {float(i % 300), float(i % 180), 16, 16};
    VYR_RenderTexture(renderer_, sprite, nullptr, &place);
  }
  for (int i = 0; i < 3; ++i) VYR_RenderLine(renderer_, 0, float(i), 9, float(i));
  VYR_FlushRenderer(renderer_);
  // The 1000 copies share a texture and the three lines share a colour, so they have to be
  // collected into at most three draws.
  EXPECT_LE(CountDraws() - before, 3);
}
