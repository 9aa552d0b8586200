// Opening, copying and closing fonts, their settings, and what becomes of damaged ones.
#include <gtest/gtest.h>
#include <vyr3/error.h>

#include <cstring>
#include <random>
#include <thread>

#include "picture_font.h"
#include "tests/sweep.h"

// Drives fonts through the library's public calls: starting and stopping, opening from names,
// streams and properties, copying, reading back settings and metrics, and loading broken bytes.
// Tests on the Fonts fixture get a library and a font of eight letters from it; FontStart and
// FontMemory call TTF_Init and TTF_Quit themselves. CountedStream stands between a font and its
// bytes to show when the stream is closed. Draw reduces a rendering to yes or no, for the tests
// that only need a text to come out or fail cleanly.
constexpr VYR_Color kBlack = {0, 0, 0, 255}, kWhite = {255, 255, 255, 255};

namespace {
struct Fonts : testing::Test {
  // Declared first, so it is constructed before the letters and destroyed after them.
  FontLibrary library;
  BlockFont letters{u"abcdefgh"};
};

// A stream over a font that counts how often it is closed.
struct CountedStream {
  // Only a reference, so the bytes must outlive the stream. In CountedStream
  // stream{letters.File()} the braces would keep even a temporary alive as long as the object.
  const std::string &bytes;
  size_t place = 0;
  int closed = 0;

  // The object itself is the stream's userdata, so it must stay in its place until the stream is
  // closed. The lambdas capture nothing, which lets them become plain function pointers; they find
  // the object through Of.
  VYR_IOStream *Open() {
    VYR_IOStreamInterface calls;
    VYR_INIT_INTERFACE(&calls);
    calls.size = [](void *self) { return int64_t(Of(self)->bytes.size()); };
    calls.seek = [](void *self, int64_t offset, int whence) {
      CountedStream *stream = Of(self);
      int64_t from =
          whence == VYR_IO_SEEK_START ? 0 : int64_t(whence == VYR_IO_SEEK_END ? stream->bytes.size() : stream->place);
      // Only places before the start are refused. One behind the end is kept, and read then has to
      // cope with it.
      if (from + offset < 0) return int64_t(-1);
      return int64_t(stream->place = size_t(from + offset));
    };
    calls.read = [](void *self, void *to, size_t size, VYR_IOStatus *status) {
      CountedStream *stream = Of(self);
      // The sizes are unsigned: with 1000 bytes and place 1200 a plain subtraction would wrap to a
      // huge number instead of giving 0.
      size_t left = stream->place < stream->bytes.size() ? stream->bytes.size() - stream->place : 0;
      size = std::min(size, left);
      if (!size) *status = VYR_IO_STATUS_EOF;
      memcpy(to, stream->bytes.data() + std::min(stream->place, stream->bytes.size()), size);
      stream->place += size;
      return size;
    };
    calls.close = [](void *self) { return ++Of(self)->closed, true; };
    return VYR_OpenIO(&calls, this);
  }
  static CountedStream *Of(void *self) { return static_cast<CountedStream *>(self); }
};
}  // namespace

TEST(FontStart, IsCounted) {
  int major, minor;
  TTF_GetFreeTypeVersion(&major, nullptr, nullptr);
  EXPECT_EQ(major, 0);
  TTF_GetHarfBuzzVersion(&major, &minor, nullptr);
  EXPECT_GT(major, 0);
  // A stop without a start must not take the count below zero. At -1 the two starts that follow
  // would only bring it to 1, and the single stop after them to 0 instead of 1.
  TTF_Quit();
  EXPECT_EQ(TTF_WasInit(), 0);
  ASSERT_TRUE(TTF_Init() && TTF_Init());
  EXPECT_TRUE(BlockFont(u"a").Open());  // the last TTF_Quit closes it
  TTF_Quit();
  EXPECT_EQ(TTF_WasInit(), 1);
  TTF_GetFreeTypeVersion(&major, nullptr, nullptr);
  EXPECT_EQ(major, 2);
  TTF_Quit();
  EXPECT_EQ(TTF_WasInit(), 0);
  EXPECT_FALSE(BlockFont(u"a").Open());
  EXPECT_STREQ(VYR_GetError(), "Library not initialized");
  // There is no such file either, but the missing start is what gets reported, so that is checked
  // before the name is tried.
  EXPECT_FALSE(TTF_OpenFont("nowhere.ttf", 10));
  EXPECT_STREQ(VYR_GetError(), "Library not initialized");
}

TEST_F(Fonts, SayWhyTheyDontOpen) {
  EXPECT_FALSE(TTF_OpenFontWithProperties(0));
  EXPECT_STREQ(VYR_GetError(),
               "You must set either TTF_PROP_FONT_CREATE_FILENAME_STRING or TTF_PROP_FONT_CREATE_IOSTREAM_POINTER");
  EXPECT_FALSE(letters.Open(0));
  EXPECT_STREQ(VYR_GetError(), "Couldn't set font size: no error");
  const std::string nonsense(1000, 'x');
  CountedStream stream{nonsense};
  EXPECT_FALSE(TTF_OpenFontFromStream(stream.Open(), true, 10));
  EXPECT_STREQ(VYR_GetError(), "Couldn't load font file: unknown file format");
  // The true passed on opening hands the stream over even when the font can't be loaded, and it is
  // closed just once.
  EXPECT_EQ(stream.closed, 1);
}

TEST_F(Fonts, ShareTheirStreamWithCopies) {
  CountedStream stream{letters.File()};
  TTF_Font *font = TTF_OpenFontFromStream(stream.Open(), true, 10);
  ASSERT_TRUE(font) << VYR_GetError();
  TTF_SetFontStyle(font, TTF_STYLE_BOLD | TTF_STYLE_UNDERLINE);
  TTF_SetFontOutline(font, 2);
  TTF_SetFontHinting(font, TTF_HINTING_LIGHT_SUBPIXEL);
  TTF_SetFontKerning(font, false);
  TTF_SetFontCharSpacing(font, 3);
  TTF_Font *copy = TTF_CopyFont(font);
  ASSERT_TRUE(copy) << VYR_GetError();
  EXPECT_EQ(TTF_GetFontSize(copy), 10);
  EXPECT_EQ(TTF_GetFontStyle(copy), TTF_STYLE_BOLD | TTF_STYLE_UNDERLINE);
  EXPECT_EQ(TTF_GetFontOutline(copy), 2);
  EXPECT_EQ(TTF_GetFontHinting(copy), TTF_HINTING_LIGHT_SUBPIXEL);
  EXPECT_FALSE(TTF_GetFontKerning(copy));
  // Unlike the settings above, the spacing of 3 doesn't come along.
  EXPECT_EQ(TTF_GetFontCharSpacing(copy), 0);
  TTF_CloseFont(font);
  EXPECT_EQ(stream.closed, 0);
  // No glyph was drawn before, so the copy has to load this one after the first font is gone.
  VYR_Surface *drawn = TTF_RenderGlyphSolid(copy, 'a', kBlack);
  EXPECT_TRUE(drawn) << VYR_GetError();
  VYR_DestroySurface(drawn);
  TTF_CloseFont(copy);
  EXPECT_EQ(stream.closed, 1);
}

TEST_F(Fonts, HaveMetricsOfTheirSize) {
  struct Case {
    float size;
    int outline, ascent, descent, height, skip;
  };
  TTF_Font *font = letters.Open();
  // Each case sets both values, so none depends on the one before. An outline of 2 adds 4 to the
  // ascent, 8 + 4 = 12, and nothing to the rest; -3 gives the numbers of 0. At 10.5 pixels the
  // ascent of 8.4 becomes 9 and the line distance of 12.6 becomes 13.
  for (auto [size, outline, ascent, descent, height, skip] :
       {Case{10, 0, 8, -2, 10, 12}, Case{20, 0, 16, -4, 20, 24}, Case{10, 2, 12, -2, 10, 12},
        Case{10, -3, 8, -2, 10, 12}, Case{10.5f, 0, 9, -2, 11, 13}}) {
    EXPECT_TRUE(TTF_SetFontSize(font, size) && TTF_SetFontOutline(font, outline));
    EXPECT_EQ(TTF_GetFontAscent(font), ascent) << size;
    EXPECT_EQ(TTF_GetFontDescent(font), descent) << size;
    EXPECT_EQ(TTF_GetFontHeight(font), height) << size;
    EXPECT_EQ(TTF_GetFontLineSkip(font), skip) << size;
  }
}

TEST_F(Fonts, KeepTheLineDistanceThatWasSetUntilTheirSizeChanges) {
  TTF_Font *font = letters.Open();
  TTF_SetFontLineSkip(font, 30);
  TTF_SetFontStyle(font, TTF_STYLE_UNDERLINE);
  EXPECT_TRUE(TTF_SetFontOutline(font, 2));
  EXPECT_EQ(TTF_GetFontLineSkip(font), 30);
  EXPECT_TRUE(TTF_SetFontSize(font, 20));
  // The 30 is dropped for the font's own distance, 1.2 times the size.
  EXPECT_EQ(TTF_GetFontLineSkip(font), 24);
}

TEST_F(Fonts, CompleteTheirResolution) {
  TTF_Font *font = letters.Open();
  // The order matters. A single zero takes the other value, but two zeros keep what the font has:
  // 72 and 72 at first, 72 and 144 after the fourth case.
  const int cases[][4] = {{0, 0, 72, 72},     {144, 0, 144, 144}, {0, 36, 36, 36},
                          {72, 144, 72, 144}, {0, 0, 72, 144},    {72, 0, 72, 72}};
  for (auto [hdpi, vdpi, horizontal, vertical] : cases) {
    int x, y;
    EXPECT_TRUE(TTF_SetFontSizeDPI(font, 10, hdpi, vdpi) && TTF_GetFontDPI(font, &x, &y));
    EXPECT_EQ(x, horizontal) << hdpi << " " << vdpi;
    EXPECT_EQ(y, vertical) << hdpi << " " << vdpi;
  }
  const VYR_PropertiesID props = VYR_CreateProperties();  // and when they are opened
  VYR_SetPointerProperty(props, TTF_PROP_FONT_CREATE_EXISTING_FONT_POINTER, font);
  // Only one resolution is given, and the other follows it, not the 72 of the existing font.
  VYR_SetNumberProperty(props, TTF_PROP_FONT_CREATE_VERTICAL_DPI_NUMBER, 144);
  TTF_Font *copy = TTF_OpenFontWithProperties(props);
  int x, y;
  EXPECT_TRUE(TTF_GetFontDPI(copy, &x, &y));
  EXPECT_TRUE(x == 144 && y == 144) << x << " " << y;
  TTF_CloseFont(copy);
  VYR_DestroyProperties(props);
}

TEST_F(Fonts, GetAGenerationForEachChangeOfTheirImages) {
  TTF_Font *font = letters.Open();
  struct Case {
    const char *name;
    void (*change)(TTF_Font *);
    bool renews;
  };
  // The changes pile up on one font. "same size" needs the 11 set before it, and "underline" keeps
  // the italic bit so that only the stroke is new.
  const Case cases[] = {
      {"size", [](TTF_Font *font) { TTF_SetFontSize(font, 11); }, true},
      {"same size", [](TTF_Font *font) { TTF_SetFontSize(font, 11); }, false},
      {"italic", [](TTF_Font *font) { TTF_SetFontStyle(font, TTF_STYLE_ITALIC); }, true},
      {"underline", [](TTF_Font *font) { TTF_SetFontStyle(font, TTF_STYLE_ITALIC | TTF_STYLE_UNDERLINE); }, false},
      {"outline", [](TTF_Font *font) { TTF_SetFontOutline(font, 1); }, true},
      {"hinting", [](TTF_Font *font) { TTF_SetFontHinting(font, TTF_HINTING_LIGHT); }, true},
      {"distances", [](TTF_Font *font) { TTF_SetFontSDF(font, true); }, true},
      {"kerning", [](TTF_Font *font) { TTF_SetFontKerning(font, false); }, false},
  };
  for (auto &[name, change, renews] : cases) {
    uint32_t before = TTF_GetFontGeneration(font);
    change(font);
    EXPECT_EQ(TTF_GetFontGeneration(font) != before, renews) << name;
  }
}

TEST_F(Fonts, KnowTheirWeight) {
  std::string os2(96, 0);
  // The weight is stored with its high byte first: 800 = 3 * 256 + 32.
  os2[1] = 4, os2[4] = 3, os2[5] = char(800 & 255);
  BlockFont heavy(u"a", 400, {{"OS/2", os2}});
  EXPECT_EQ(TTF_GetFontWeight(heavy.Open()), 800);
  EXPECT_EQ(TTF_GetFontWeight(letters.Open()), 400);
}

TEST(FontTags, AreFourLetters) {
  char text[5] = "____";
  EXPECT_EQ(TTF_StringToTag("Arab"), 0x41726162u);
  EXPECT_EQ(TTF_StringToTag("ab"), 0x61620000u);
  EXPECT_EQ(TTF_StringToTag(nullptr), 0u);
  // Room for two bytes gives two letters and no terminating zero, so the underscores behind them
  // stay. With five there is room for the zero, too.
  TTF_TagToString(0x41726162, text, 2);
  EXPECT_STREQ(text, "Ar__");
  TTF_TagToString(0x41726162, text, 5);
  EXPECT_STREQ(text, "Arab");
}

static bool Draw(TTF_Font *font, const char *text) {
  VYR_Surface *surface = TTF_RenderTextShadedWrapped(font, text, 0, kBlack, kWhite, 40);
  VYR_DestroySurface(surface);
  return surface != nullptr;
}

TEST(FontMemory, MayBeRefused) {
  BlockFont letters(u"abc"), others(u"def");
  // A step is tried only if the ones before it worked, and the loop at the end stops the library
  // wherever the chain broke, which also closes fonts that were left open.
  SweepAllocations([&] {
    bool done = TTF_Init();
    TTF_Font *font = done ? letters.Open() : nullptr, *fallback = font ? others.Open() : nullptr;
    done = fallback && TTF_AddFallbackFont(font, fallback) && Draw(font, "abc fed abc");
    if (done) {
      // The font still lists the fallback that is closed here, and must draw "fed" without it.
      TTF_CloseFont(fallback);
      done = Draw(font, "abc fed");
    }
    while (TTF_WasInit()) TTF_Quit();
    return done;
  });
}

// Each thread has fonts of its own; they read one stream.
TEST_F(Fonts, WorkInSeveralThreads) {
  TTF_Font *font = letters.Open();
  std::vector<std::thread> threads;
  std::atomic<int> drawn = 0;
  std::vector<TTF_Font *> copies;
  for (int i = 0; i < 4; ++i) copies.push_back(TTF_CopyFont(font));
  for (TTF_Font *copy : copies) {
    // The copy is captured by value, because the loop variable moves on while the thread runs. The
    // rest is captured by reference and lives until the threads are joined.
    threads.emplace_back([&, copy] {
      for (int round = 0; round < 20; ++round) {
        TTF_Font *other = letters.Open(float(10 + round));
        TTF_AddFallbackFont(copy, other);
        TTF_SetFontSize(copy, float(8 + round));
        drawn += Draw(copy, "abcd efgh");
        TTF_CloseFont(other);
      }
      TTF_CloseFont(copy);
    });
  }
  for (std::thread &thread : threads) thread.join();
  EXPECT_EQ(drawn, 80);
}

// FreeType read whatever such a table pointed to, and the program was gone.
TEST_F(Fonts, DontFollowDamagedTables) {
  struct Case {
    const char *name;
    size_t list, start, length;
    bool draws;
  };
  const std::string document = "<svg xmlns='http://www.w3.org/2000/svg'><rect id='glyph2' width='9' height='9'/></svg>";
  // The document starts 14 bytes into its list. "both" adds up to 0x10 in 32 bits, 0xFFFFFFF0 +
  // 0x20, so a check of the wrapped sum alone would accept it. "one byte" lies inside the table
  // but is no document, and "list" points behind the whole table.
  for (const Case &damaged : {Case{"whole", 10, 14, document.size(), true},
                              {"start", 10, 0x70000000, document.size(), false},
                              {"length", 10, 14, 0x70000000, false},
                              {"both", 10, 0xFFFFFFF0, 0x20, false},
                              {"one byte", 10, 14 + document.size() - 1, 1, false},
                              {"list", 0x10000, 14, document.size(), false}}) {
    // A header of 10 bytes, then the list: a count, the first and last glyph, start and length, 2
    // + 2 + 2 + 4 + 4 = 14 bytes. Glyph 2 is the 'a', as 0 is the missing glyph and 1 the space.
    const std::string table = BlockFont::Word(0) + BlockFont::Long(damaged.list) + BlockFont::Long(0) +
                              BlockFont::Word(1) + BlockFont::Word(2) + BlockFont::Word(2) +
                              BlockFont::Long(damaged.start) + BlockFont::Long(damaged.length) + document;
    BlockFont file(u"a", 400, {{"SVG ", table}});
    TTF_Font *font = file.Open();
    ASSERT_TRUE(font) << damaged.name;
    TTF_ImageType type;
    VYR_Surface *image = TTF_GetGlyphImage(font, 'a', &type);
    EXPECT_TRUE(image) << damaged.name << ": " << VYR_GetError();
    if (!damaged.draws) EXPECT_EQ(type, TTF_IMAGE_ALPHA) << damaged.name;  // the outline
    VYR_DestroySurface(image);
    TTF_CloseFont(font);
  }
}

// VYR_FUZZ_SECONDS=60 makes a longer run of it.
TEST_F(Fonts, DamageGivesAnErrorOrText) {
  const std::string documents =
      "<svg xmlns='http://www.w3.org/2000/svg'><rect id='glyph2' width='500' height='-500'/>"
      "<circle id='glyph3' r='300' fill='red'/></svg>";
  const BlockFont colored(u"abc", 400,
                          {{"SVG ", BlockFont::Word(0) + BlockFont::Long(10) + BlockFont::Long(0) + BlockFont::Word(1) +
                                        BlockFont::Word(2) + BlockFont::Word(3) + BlockFont::Long(14) +
                                        BlockFont::Long(documents.size()) + documents}});
  const PictureFont pictures({0xFFFF0000, 0x80FFFF00, 0xFF0000FF});
  const std::string files[] = {letters.File(), colored.File(), pictures.File()};
  const char *seconds = getenv("VYR_FUZZ_SECONDS");
  const uint64_t end = VYR_GetTicks() + (seconds ? atoi(seconds) * 1000 : 300);
  // A usual run repeats the same damage each time; a longer one looks for new damage.
  std::mt19937 random(seconds ? std::random_device()() : 1);
  int opened = 0, refused = 0;
  // A slow machine still does 100 rounds, a fast one goes on until the time is up.
  for (int round = 0; round < 100 || VYR_GetTicks() < end; ++round) {
    std::string bytes = files[random() % 3];
    for (int i = 0; i < 1 + round % 8; ++i) bytes[random() % bytes.size()] = char(random());
    // The new size may be 0, which makes an empty file.
    if (round % 20 == 0) bytes.resize(random() % bytes.size());
    // The stream reads from bytes, so the font has to be closed before the round ends.
    TTF_Font *font = TTF_OpenFontFromStream(VYR_IOFromConstMem(bytes.data(), bytes.size()), true, 10);
    ++(font ? opened : refused);
    if (!font) continue;
    TTF_SetFontStyle(font, round % 16);
    TTF_SetFontOutline(font, round % 3);
    TTF_SetFontSDF(font, round % 5 == 0);
    VYR_DestroySurface(TTF_RenderTextBlended(font, "abc defg h", 0, kBlack));
    Draw(font, "abc defg h");
    TTF_CloseFont(font);
  }
  // Without both kinds of result the damage was too heavy or too light to show anything.
  EXPECT_GT(opened, 0);
  EXPECT_GT(refused, 0);
}
