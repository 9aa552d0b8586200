// What draws text objects: onto surfaces, with a renderer, and engines of applications.
#include <gtest/gtest.h>
#include <vyr3_ttf/engine.h>

#include <bit>
#include <random>

#include "tests/sweep.h"
#include "tests/ttf/picture_font.h"

namespace {
// Draws one text through a surface engine and through a software renderer, and compares the pixels
// with each other, with rendered text or with expected patterns. The fixture's text has no engine
// at first; its two helpers attach the one they need, clear the target, draw, and return a copy of
// the pixels. Other tests cover engines that are destroyed early or misused, an engine made of
// callbacks, and failing allocations. The last part replaces the memory functions to count
// textures while thousands of lines come and go.
constexpr int kWidth = 120, kHeight = 60;

// The same picture twice, drawn by both engines.
class Engines : public testing::Test {
 protected:
  // The text goes before its engines and font, and the renderer before the surface it paints on. A
  // test that destroys one of these itself must replace the member or set it to null.
  ~Engines() override {
    TTF_DestroyText(text_);
    TTF_DestroySurfaceTextEngine(surface_engine_);
    TTF_DestroyRendererTextEngine(renderer_engine_);
    TTF_CloseFont(font_);
    VYR_DestroyRenderer(renderer_);
    VYR_DestroySurface(painted_);
    VYR_DestroySurface(surface_);
  }

  static std::string PixelsOf(const VYR_Surface *surface) {  // without the byte that means nothing
    std::string pixels(static_cast<const char *>(surface->pixels), size_t(surface->pitch * surface->h));
    // In XRGB8888 the unused byte is the highest of a 32 bit value, so it comes first on big
    // endian machines and fourth on others. The engines may leave different values there.
    for (size_t i = std::endian::native == std::endian::big ? 0 : 3; i < pixels.size(); i += 4) pixels[i] = 0;
    return pixels;
  }
  std::string OnSurface(TTF_Text *text, int x, int y) {
    // Half blue instead of black, so that wrong blending of translucent text shows up too.
    VYR_ClearSurface(surface_, 0, 0, 0.5f, 1);
    EXPECT_TRUE(TTF_SetTextEngine(text, surface_engine_) && TTF_DrawSurfaceText(text, x, y, surface_))
        << VYR_GetError();
    return PixelsOf(surface_);
  }
  std::string WithRenderer(TTF_Text *text, int x, int y) {
    VYR_SetRenderDrawColorFloat(renderer_, 0, 0, 0.5f, 1);
    VYR_RenderClear(renderer_);
    EXPECT_TRUE(TTF_SetTextEngine(text, renderer_engine_) && TTF_DrawRendererText(text, float(x), float(y)))
        << VYR_GetError();
    // The renderer collects its commands, and painted_ is complete only after the flush.
    VYR_FlushRenderer(renderer_);
    return PixelsOf(painted_);
  }

  // Declared first and so destroyed last, after the destructor has closed the font and the file is
  // gone.
  FontLibrary library_;
  BlockFont file_{u"abcdefghij"};
  TTF_Font *font_ = file_.Open();
  VYR_Surface *surface_ = VYR_CreateSurface(kWidth, kHeight, VYR_PIXELFORMAT_XRGB8888);
  VYR_Surface *painted_ = VYR_CreateSurface(kWidth, kHeight, VYR_PIXELFORMAT_XRGB8888);
  VYR_Renderer *renderer_ = VYR_CreateSoftwareRenderer(painted_);
  TTF_TextEngine *surface_engine_ = TTF_CreateSurfaceTextEngine();
  TTF_TextEngine *renderer_engine_ = TTF_CreateRendererTextEngine(renderer_);
  TTF_Text *text_ = TTF_CreateText(nullptr, font_, "abc def\ngh ij", 0);
};
}  // namespace

TEST_F(Engines, DrawTheSamePicture) {
  std::string last;
  for (TTF_FontStyleFlags style : {0, 4, 12}) {
    for (int outline : {0, 2}) {
      for (float size : {10.0f, 13.7f}) {
        for (float alpha : {1.0f, 0.4f}) {
          // One position inside, one cut off at the left edge, and one at 100 of 120 pixels, where
          // the text runs out at the right.
          for (int x : {3, -7, kWidth - 20}) {
            TTF_SetFontStyle(font_, style);
            TTF_SetFontOutline(font_, outline);
            TTF_SetFontSize(font_, size);
            TTF_SetTextColorFloat(text_, 1, 0.5f, 0.25f, alpha);
            std::string picture = OnSurface(text_, x, 5);
            EXPECT_TRUE(picture == WithRenderer(text_, x, 5))
                << "style " << style << ", outline " << outline << ", size " << size << ", alpha " << alpha << " at "
                << x;
            // Two engines that ignored a setting would still agree, so each picture must also
            // differ from the one before.
            EXPECT_TRUE(picture != last) << "nothing changed";
            last = picture;
          }
        }
      }
    }
  }
}

// The textures of a text go with its window. The engine once wrote into them, and destroyed what lay there since.
TEST_F(Engines, OutliveTheirRenderer) {
  // This one never draws, so that an engine without any glyphs is also destroyed after its
  // renderer.
  TTF_TextEngine *second = TTF_CreateRendererTextEngine(renderer_);
  WithRenderer(text_, 0, 0);
  VYR_DestroyRenderer(renderer_);
  // A new string makes the text need new draw data, which must fail now instead of reaching for
  // the lost textures.
  TTF_SetTextString(text_, "jih", 0);
  EXPECT_FALSE(TTF_DrawRendererText(text_, 0, 0));
  EXPECT_STREQ(VYR_GetError(), "Renderer's window has been destroyed, can't use further");

  renderer_ = VYR_CreateSoftwareRenderer(painted_);
  // Many new textures are likely to land in the memory of the old ones, where an engine that still
  // kept old pointers would destroy them.
  VYR_Texture *textures[50];
  for (VYR_Texture *&texture : textures)
    texture = VYR_CreateTexture(renderer_, VYR_PIXELFORMAT_ARGB8888, VYR_TEXTUREACCESS_STREAMING, 8, 8);
  TTF_DestroyRendererTextEngine(second);
  TTF_DestroyRendererTextEngine(renderer_engine_);
  // Each texture must still belong to the new renderer after both old engines are gone.
  for (VYR_Texture *texture : textures) EXPECT_EQ(VYR_GetRendererFromTexture(texture), renderer_);
  renderer_engine_ = TTF_CreateRendererTextEngine(renderer_);
  EXPECT_EQ(WithRenderer(text_, 0, 0), OnSurface(text_, 0, 0));
}

// Their images have a margin, which once made texts wider, so that aligned lines ended too early.
TEST_F(Engines, MeasureDistancesAsOtherText) {
  TTF_SetTextString(text_, "abc\n a", 0);
  TTF_SetFontWrapAlignment(font_, TTF_HORIZONTAL_ALIGN_RIGHT);
  int width[2], height[2], x[2];
  // The flag is also the index: 0 holds the plain measurements, 1 those with distances.
  for (bool distances : {false, true}) {
    TTF_SetFontSDF(font_, distances);
    TTF_SubString end;
    EXPECT_TRUE(TTF_GetTextSize(text_, &width[distances], &height[distances]));
    // Offset 5 is the "a" of the second line, after "abc", the line break and the space. Aligned
    // to the right, its x depends on the width of the whole text.
    EXPECT_TRUE(TTF_GetTextSubString(text_, 5, &end));
    x[distances] = end.rect.x;
  }
  EXPECT_EQ(width[0], width[1]);
  EXPECT_EQ(height[0], height[1]);
  EXPECT_EQ(x[0], x[1]);
}

// Coloured glyphs hide what they cover, also where they lie in several textures.
TEST_F(Engines, StackGlyphsInTheSameOrder) {
  const PictureFont file({0xFFFF0000, 0xFF00FF00, 0xFF0000FF, 0xFFFFFF00, 0xFF00FFFF});
  TTF_Font *colored = file.Open(110);  // four of them fill a texture of the surface engine
  ASSERT_TRUE(colored) << VYR_GetError();
  // Pulls the letters over each other, so that the order of drawing decides which colour is seen.
  TTF_SetFontCharSpacing(colored, -100);
  TTF_SetTextFont(text_, colored);
  // With five letters the fifth needs a second texture. In "abcdeabcde" it lies between letters of
  // the first, so drawing texture by texture would give a wrong picture.
  for (const char *string : {"abcdeabcde", "edcba", "caebdcae"}) {
    TTF_SetTextString(text_, string, 0);
    const std::string picture = OnSurface(text_, 0, 0);
    EXPECT_TRUE(picture == WithRenderer(text_, 0, 0)) << string;
    TTF_SetTextFont(text_, font_);
    TTF_SetTextFont(text_, colored);
  }
  // The text must let go of the font before it is closed.
  TTF_SetTextFont(text_, font_);
  TTF_CloseFont(colored);
}

// A text object and a surface that a call of TTF_RenderText... makes show the same. With mono hinting, parts of letters
// were once missing: their images are larger than their boxes.
TEST_F(Engines, DrawWhatRenderedTextShows) {
  VYR_Surface *expected = VYR_CreateSurface(kWidth, kHeight, VYR_PIXELFORMAT_XRGB8888);
  struct Look {
    TTF_FontStyleFlags style;
    int outline;
    float size = 10;
    TTF_HintingFlags hinting = TTF_HINTING_NONE;
  };
  for (const char *string : {"ab cd", "a\nbcd\n\nef", "i"}) {
    // Plain, outlined and lined text, and last a fractional size with mono hinting.
    for (Look look : {Look{0, 0}, {0, 1}, {2, 0}, {12, 0}, {12, 1}, {0, 0, 10.7f, TTF_HINTING_MONO}}) {
      for (int alignment : {0, 1, 2}) {
        for (int width : {0, 20, 26}) {
          TTF_SetFontStyle(font_, look.style);
          TTF_SetFontOutline(font_, look.outline);
          TTF_SetFontSize(font_, look.size);
          TTF_SetFontHinting(font_, look.hinting);
          TTF_SetFontWrapAlignment(font_, TTF_HorizontalAlignment(alignment));
          TTF_SetTextString(text_, string, 0);
          TTF_SetTextWrapWidth(text_, width);
          VYR_Surface *rendered = TTF_RenderTextBlendedWrapped(font_, string, 0, {255, 255, 255, 255}, width);
          ASSERT_TRUE(rendered) << VYR_GetError();
          const VYR_Rect place = {5, 4, 0, 0};
          VYR_ClearSurface(expected, 0, 0, 0.5f, 1);
          // A blit uses only the position of its target rectangle, so the zero size in place has
          // no effect.
          VYR_BlitSurface(rendered, nullptr, expected, &place);
          VYR_DestroySurface(rendered);
          EXPECT_TRUE(OnSurface(text_, place.x, place.y) == PixelsOf(expected))
              << string << ", style " << look.style << ", outline " << look.outline << ", size " << look.size
              << ", alignment " << alignment << ", width " << width;
        }
      }
    }
  }
  VYR_DestroySurface(expected);
}

// Lines under the text once covered what they should only tint, and letters at an edge were squeezed.
TEST_F(Engines, DrawWhatTheFontSays) {
  TTF_SetTextString(text_, "a", 0);
  TTF_SetFontStyle(font_, TTF_STYLE_UNDERLINE);
  TTF_SetTextColorFloat(text_, 1, 1, 1, 0.5f);
  OnSurface(text_, 2, 3);
  std::string rows;
  // Turns the corner of the picture into characters: '.' has no red and is background, '#' is
  // white at half strength over half blue, with red near 128 and blue near 191. Anything else,
  // such as a pixel painted opaque or tinted twice, becomes '?'.
  for (int y = 0; y < 15; ++y) {
    for (int x = 0; x < 10; ++x) {
      uint8_t r, g, b, a;
      VYR_ReadSurfacePixel(surface_, x, y, &r, &g, &b, &a);
      rows += r ? r > 120 && r < 135 && b > 185 && b < 199 ? '#' : '?' : '.';
    }
    rows += '\n';
  }
  // The text starts at column 2, row 3. Its letter fills 4x7 pixels from column 3, row 4, and the
  // line below runs over the full 6 pixels of the advance.
  EXPECT_EQ(rows,
            "..........\n..........\n..........\n..........\n"
            "...####...\n...####...\n...####...\n...####...\n...####...\n...####...\n...####...\n"
            "..........\n..######..\n..........\n..........\n");
}

// What lies outside of the picture is left out, and nothing else.
TEST_F(Engines, DrawAllThatIsSeen) {
  TTF_SetTextString(text_, "aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa", 0);
  TTF_SetTextEngine(text_, renderer_engine_);
  struct Case {
    float scale;
    VYR_Rect viewport;
    int x, letters;
  };
  // Letters are 6 pixels apart, so 120 pixels show 20 of them. At half scale they are 3 apart and
  // 40 fit, at double scale 12 apart and 10 fit. The last case skips 20 letters and shows 10 in a
  // viewport of 60.
  for (const Case &seen : {Case{1, {0, 0, kWidth, kHeight}, 0, 20},
                           {0.5f, {0, 0, 2 * kWidth, 2 * kHeight}, 0, 40},
                           {2, {0, 0, kWidth / 2, kHeight / 2}, 0, 10},
                           {1, {60, 10, 60, 20}, -120, 10}}) {
    VYR_SetRenderScale(renderer_, seen.scale, seen.scale);
    VYR_SetRenderViewport(renderer_, &seen.viewport);
    VYR_SetRenderDrawColor(renderer_, 0, 0, 0, 255);
    VYR_RenderClear(renderer_);
    ASSERT_TRUE(TTF_DrawRendererText(text_, float(seen.x), 0) && VYR_FlushRenderer(renderer_)) << VYR_GetError();
    int letters = 0;
    // Row 4 of the text crosses the letters, which fill rows 1 to 7. The viewport is given in
    // unscaled units, so its offset is scaled as well.
    const int row = int((float(seen.viewport.y) + 4) * seen.scale);
    for (int x = 0, last = 0; x < kWidth; ++x) {
      uint8_t r, g, b, a;
      VYR_ReadSurfacePixel(painted_, x, row, &r, &g, &b, &a);
      // Counts a letter where red begins after a pixel without it, not for each of its pixels.
      letters += r && !last;
      last = r;
    }
    EXPECT_EQ(letters, seen.letters) << "scale " << seen.scale << ", x " << seen.x;
  }
}

TEST_F(Engines, TextsOutliveThem) {
  OnSurface(text_, 0, 0);
  TTF_DestroySurfaceTextEngine(surface_engine_);
  // The fixture's destructor would otherwise destroy the engine a second time.
  surface_engine_ = nullptr;
  // Destroying an engine detaches its texts, which can then be given to another one, as the last
  // line does.
  EXPECT_EQ(TTF_GetTextEngine(text_), nullptr);
  EXPECT_FALSE(TTF_DrawSurfaceText(text_, 0, 0, surface_));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'text' is invalid");
  WithRenderer(text_, 0, 0);
}

TEST_F(Engines, RefuseWhatTheyCannotDraw) {
  EXPECT_TRUE(TTF_SetTextEngine(text_, renderer_engine_));
  EXPECT_FALSE(TTF_DrawSurfaceText(text_, 0, 0, surface_));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'text' is invalid");
  // The engine is of the other kind, so the call must leave it intact, which the next line proves
  // by drawing.
  TTF_DestroySurfaceTextEngine(renderer_engine_);  // ignored
  EXPECT_TRUE(TTF_DrawRendererText(text_, 0, 0));

  VYR_PropertiesID props = VYR_CreateProperties();
  EXPECT_FALSE(TTF_CreateRendererTextEngineWithProperties(props));
  EXPECT_STREQ(VYR_GetError(), "Failed to create renderer text engine: Invalid renderer.");
  VYR_SetPointerProperty(props, TTF_PROP_RENDERER_TEXT_ENGINE_RENDERER_POINTER, renderer_);
  for (int size : {0, -5}) {
    VYR_SetNumberProperty(props, TTF_PROP_RENDERER_TEXT_ENGINE_ATLAS_TEXTURE_SIZE_NUMBER, size);
    EXPECT_FALSE(TTF_CreateRendererTextEngineWithProperties(props));
    EXPECT_STREQ(VYR_GetError(), "Failed to create renderer text engine: Invalid texture atlas size.");
  }
  VYR_SetNumberProperty(props, TTF_PROP_RENDERER_TEXT_ENGINE_ATLAS_TEXTURE_SIZE_NUMBER, 16);
  TTF_TextEngine *small = TTF_CreateRendererTextEngineWithProperties(props);
  VYR_DestroyProperties(props);
  TTF_SetTextEngine(text_, small);
  TTF_SetFontSize(font_, 30);
  EXPECT_FALSE(TTF_DrawRendererText(text_, 0, 0));
  // Glyphs are 4x7 at size 10, so 12x21 at size 30, too high for 16. At size 20 they are 8x14 and
  // fit.
  EXPECT_STREQ(VYR_GetError(), "Glyph surface 12x21 larger than atlas texture 16x16");
  TTF_SetFontSize(font_, 20);
  EXPECT_TRUE(TTF_DrawRendererText(text_, 0, 0)) << VYR_GetError();
  // Attaches the text to another engine before the small one is destroyed.
  OnSurface(text_, 0, 0);
  TTF_DestroyRendererTextEngine(small);

  EXPECT_FALSE(TTF_CreateGLTextEngine());
  EXPECT_STREQ(VYR_GetError(), "TTF_CreateGLTextEngine() isn't available in vyr3_ttf.library");
  EXPECT_FALSE(TTF_GetGLTextDrawData(text_));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'text' is invalid");
  TTF_DestroyGLTextEngine(renderer_engine_);  // ignored
  EXPECT_EQ(TTF_GetGLTextEngineWinding(renderer_engine_), TTF_WINDING_INVALID);
  EXPECT_STREQ(VYR_GetError(), "Parameter 'engine' is invalid");
  // Shows that the renderer's engine still works after the GL function was called on it.
  WithRenderer(text_, 0, 0);
}

// One that counts what it gets.
TEST_F(Engines, ApplicationsMayBringTheirOwn) {
  struct Counter {
    int glyphs = 0, made = 0, freed = 0;
    bool refuse = false;
  } counter;
  TTF_TextEngine engine = {};
  EXPECT_FALSE(TTF_SetTextEngine(text_, &engine));
  EXPECT_STREQ(VYR_GetError(), "Invalid engine, should be initialized with VYR_INIT_INTERFACE()");
  VYR_INIT_INTERFACE(&engine);
  engine.userdata = &counter;
  // The callbacks are plain function pointers and can't capture, so the counter reaches them as
  // userdata.
  engine.CreateText = [](void *userdata, TTF_Text *text) {
    auto *count = static_cast<Counter *>(userdata);
    // Refuses before anything is counted, so made holds only the texts that succeeded.
    if (count->refuse) return false;
    for (int i = 0; i < text->internal->num_ops; ++i) count->glyphs += text->internal->ops[i].kind == TTF_DRAWOP_GLYPH;
    text->internal->engine_text = count;
    ++count->made;
    return true;
  };
  engine.DestroyText = [](void *userdata, TTF_Text *) { ++static_cast<Counter *>(userdata)->freed; };
  // The second update finds nothing changed and must not create the text again.
  ASSERT_TRUE(TTF_SetTextEngine(text_, &engine) && TTF_UpdateText(text_) && TTF_UpdateText(text_));
  // The ten letters of "abc def\ngh ij"; spaces and the line break bring no glyph operation.
  EXPECT_EQ(counter.glyphs, 10);
  EXPECT_EQ(counter.made, 1);
  TTF_SetFontSize(font_, 12);
  counter.refuse = true;
  EXPECT_FALSE(TTF_UpdateText(text_));
  // The new size made the old data stale, so it was freed before the refused attempt to replace
  // it. The failure itself must not be followed by another free.
  EXPECT_EQ(counter.freed, 1);
  counter.refuse = false;
  EXPECT_TRUE(TTF_UpdateText(text_));
  // Detaching frees the second creation. It is also needed because the engine lives on the stack,
  // while the text lasts until the fixture is destroyed.
  TTF_SetTextEngine(text_, nullptr);
  EXPECT_EQ(counter.made, 2);
  EXPECT_EQ(counter.freed, 2);
}

TEST(EngineMemory, EveryLackOfItIsReported) {
  BlockFont file(u"abc");
  // Each object is made only if those it needs exist, so a failed allocation anywhere ends in
  // false. The cleanup below runs in either case, with null for what was never made.
  SweepAllocations([&] {
    bool drawn = TTF_Init();
    VYR_Surface *surface = VYR_CreateSurface(32, 32, VYR_PIXELFORMAT_XRGB8888);
    VYR_Renderer *renderer = surface ? VYR_CreateSoftwareRenderer(surface) : nullptr;
    TTF_TextEngine *first = renderer ? TTF_CreateSurfaceTextEngine() : nullptr;
    TTF_TextEngine *second = first ? TTF_CreateRendererTextEngine(renderer) : nullptr;
    TTF_Font *font = drawn && second ? file.Open() : nullptr;
    TTF_Text *text = font ? TTF_CreateText(first, font, "abc", 0) : nullptr;
    drawn = text && TTF_DrawSurfaceText(text, 0, 0, surface) && TTF_SetTextEngine(text, second) &&
            TTF_DrawRendererText(text, 0, 0) && VYR_FlushRenderer(renderer);
    TTF_DestroyText(text);
    TTF_CloseFont(font);
    TTF_DestroySurfaceTextEngine(first);
    TTF_DestroyRendererTextEngine(second);
    VYR_DestroyRenderer(renderer);
    VYR_DestroySurface(surface);
    TTF_Quit();
    return drawn;
  });
}

// ---- Many lines

// Counts the textures of a size that there are, by their memory.
namespace textures {
constexpr int kSize = 96;
// The textures that exist at the moment, and the highest number so far.
int now = 0, most = 0;
// Takes the start of a block, where its size is stored. A texture has 96 * 96 * 4 = 36864 bytes,
// or 36 KiB, and comparing whole KiB leaves up to 1023 bytes for what is allocated along with the
// pixels.
bool IsOne(void *memory) { return *static_cast<size_t *>(memory) / 1024 == kSize * kSize * 4 / 1024; }

void *Allocate(size_t size) {  // with its size in front
  // A header of 16 bytes, though the size needs fewer, keeps the alignment of calloc for the
  // caller. The memory is zeroed, so AllocateZeroed can use this function as it is.
  auto *block = static_cast<char *>(calloc(1, size + 16));
  *reinterpret_cast<size_t *>(block) = size;
  // The inner += runs first, so the maximum already includes the new block.
  most = std::max(most, now += IsOne(block));
  return block + 16;
}
void *AllocateZeroed(size_t count, size_t size) { return Allocate(count * size); }
void Release(void *memory) {
  if (!memory) return;
  char *block = static_cast<char *>(memory) - 16;
  // The size must be read before the block is freed.
  now -= IsOne(block);
  free(block);
}
// Makes a new block each time, so that the count follows a change of size. It copies the smaller
// of both sizes, with the old one read from the header.
void *Reallocate(void *memory, size_t size) {
  auto *grown = static_cast<char *>(Allocate(size));
  if (memory) memcpy(grown, memory, std::min(size, *reinterpret_cast<size_t *>(static_cast<char *>(memory) - 16)));
  Release(memory);
  return grown;
}
}  // namespace textures

TEST(ManyLines, ShareFewTextures) {
  // Memory from the former functions has no header, and Release would misread what lies in front
  // of it. So the library must give up its memory before they are exchanged.
  VYR_Quit();
  ASSERT_TRUE(
      VYR_SetMemoryFunctions(textures::Allocate, textures::AllocateZeroed, textures::Reallocate, textures::Release));
  {
    // The inner scope destroys the font file and the library before the functions are restored.
    FontLibrary library;
    BlockFont file(u"abcdefghijklmnopqrstuvwxyz");
    std::vector<TTF_Font *> fonts;
    for (int size = 8; size < 20; ++size) fonts.push_back(file.Open(float(size)));
    VYR_Surface *surface = VYR_CreateSurface(200, 20, VYR_PIXELFORMAT_XRGB8888);
    VYR_Surface *expected = VYR_CreateSurface(200, 20, VYR_PIXELFORMAT_XRGB8888);
    VYR_Renderer *renderer = VYR_CreateSoftwareRenderer(surface);
    VYR_PropertiesID props = VYR_CreateProperties();
    VYR_SetPointerProperty(props, TTF_PROP_RENDERER_TEXT_ENGINE_RENDERER_POINTER, renderer);
    // This size lets textures::IsOne recognise the textures of the engine.
    VYR_SetNumberProperty(props, TTF_PROP_RENDERER_TEXT_ENGINE_ATLAS_TEXTURE_SIZE_NUMBER, textures::kSize);
    TTF_TextEngine *engine = TTF_CreateRendererTextEngineWithProperties(props), *plain = TTF_CreateSurfaceTextEngine();
    // A fixed seed, so that a failure can be repeated.
    std::mt19937 random(3);
    TTF_Text *lines[30] = {};
    for (int i = 0; i < 20000 && !testing::Test::HasFailure(); ++i) {
      // Thirty lines exist at once, and each new one replaces the oldest. In the first round the
      // slots are still null.
      TTF_Text *&line = lines[i % std::size(lines)];
      TTF_DestroyText(line);
      std::string string;
      while (string.size() < 8) string += char('a' + random() % 26);
      // After 17000 lines only the first font is used, so glyphs of other sizes fall out of use
      // and their textures can go.
      const bool busy = i < 17000;  // then one size is enough
      TTF_Font *font = fonts[busy ? random() % fonts.size() : 0];
      // Sizes from 8 to 19.75 in quarters. Older lines with this font change along with it.
      if (busy && i % 7 == 0) TTF_SetFontSize(font, 8 + float(random() % 48) / 4);
      line = TTF_CreateText(engine, font, string.c_str(), 0);
      VYR_SetRenderDrawColor(renderer, 0, 0, 0, 255);
      VYR_RenderClear(renderer);
      EXPECT_TRUE(TTF_DrawRendererText(line, 0, 0)) << VYR_GetError();
      // The last busy line: if one texture were enough even now, the limits below would prove
      // nothing about textures being given up.
      if (i == 16999) {
        EXPECT_GT(textures::now, 1) << "the lines no longer need a second texture: this test shows nothing";
      }
      if (i % 10) continue;
      TTF_Text *shown = lines[random() % std::size(lines)];  // an older one must still be whole
      // In the first round the chosen slot may still be empty.
      if (!shown) shown = line;
      VYR_RenderClear(renderer);
      TTF_DrawRendererText(shown, 0, 0);
      VYR_FlushRenderer(renderer);
      // A copy with the same font and string, drawn by the surface engine, serves as the expected
      // picture.
      TTF_Text *copy = TTF_CreateText(plain, TTF_GetTextFont(shown), shown->text, 0);
      VYR_ClearSurface(expected, 0, 0, 0, 1);
      TTF_DrawSurfaceText(copy, 0, 0, expected);
      EXPECT_EQ(memcmp(surface->pixels, expected->pixels, size_t(surface->pitch * surface->h)), 0) << "line " << i;
      TTF_DestroyText(copy);
    }
    EXPECT_LT(textures::most, 12) << "textures at once";
    // The lines since 17000 need few glyphs, so the engine must have released all textures but
    // one.
    EXPECT_EQ(textures::now, 1) << "textures that are left";
    for (TTF_Text *line : lines) TTF_DestroyText(line);
    TTF_DestroyRendererTextEngine(engine);
    TTF_DestroySurfaceTextEngine(plain);
    VYR_DestroyProperties(props);
    VYR_DestroyRenderer(renderer);
    VYR_DestroySurface(surface);
    VYR_DestroySurface(expected);
    for (TTF_Font *font : fonts) TTF_CloseFont(font);
  }
  // What the library still holds came from the counting functions and must return to them before
  // the original ones are set again.
  VYR_Quit();
  VYR_AllocateFunction allocate;
  VYR_AllocateZeroedFunction allocate_zeroed;
  VYR_ReallocateFunction reallocate;
  VYR_FreeFunction release;
  VYR_GetOriginalMemoryFunctions(&allocate, &allocate_zeroed, &reallocate, &release);
  VYR_SetMemoryFunctions(allocate, allocate_zeroed, reallocate, release);
}
