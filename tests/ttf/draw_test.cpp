// Pictures of texts and glyphs.
#include <gtest/gtest.h>
#include <vyr3/error.h>

#include "picture_font.h"

// Draws texts and glyphs and compares their pixels with pictures written by hand, which follow
// from letters 4 pixels wide and 7 high. The fixture starts the library and opens a font with a
// and b. RowsOf turns a surface into lines of text and destroys it, so a drawing call can stand
// right inside a comparison; tests that read single pixels destroy their surfaces themselves.
// Fonts opened from memory need their bytes for as long as they are used.
constexpr VYR_Color kRed = {200, 10, 20, 255}, kPaper = {240, 250, 230, 255};

namespace {
// The order of the members matters: the library has to run and the file has to exist before the
// font is opened.
struct Drawing : testing::Test {
  FontLibrary library;
  BlockFont letters{u"ab"};
  TTF_Font *font = letters.Open();
};

// Rows of # for ink, + for some of it, and . for none.
std::vector<std::string> RowsOf(VYR_Surface *surface, VYR_Color ink) {
  // A surface that is null gives no rows, so a failed drawing shows up as a difference and not as
  // a crash.
  std::vector<std::string> rows;
  for (int y = 0; surface && y < surface->h; ++y) {
    rows.push_back("");
    for (int x = 0; x < surface->w; ++x) {
      uint8_t r, g, b, a;
      VYR_ReadSurfacePixel(surface, x, y, &r, &g, &b, &a);
      // The colour is compared without alpha. Paper has another colour and so counts as no ink,
      // even where it is opaque.
      bool inked = r == ink.r && g == ink.g && b == ink.b;
      rows.back() += !inked || !a ? '.' : a == ink.a ? '#' : '+';
    }
  }
  // The surface is gone after this; callers must not use it again.
  VYR_DestroySurface(surface);
  return rows;
}
using Rows = std::vector<std::string>;
}  // namespace

TEST_F(Drawing, LooksAlikeInAllWays) {
  // Two letters with a step of 6 make 12 columns, and 8 above the baseline with 2 below make 10
  // rows. The letters stand on the baseline, so row 0 and the last two are empty.
  const Rows rows = {"............", ".####..####.", ".####..####.", ".####..####.", ".####..####.",
                     ".####..####.", ".####..####.", ".####..####.", "............", "............"};
  EXPECT_EQ(RowsOf(TTF_RenderTextSolid(font, "ab", 0, kRed), kRed), rows);
  EXPECT_EQ(RowsOf(TTF_RenderTextShaded(font, "ab", 0, kRed, kPaper), kRed), rows);
  EXPECT_EQ(RowsOf(TTF_RenderTextBlended(font, "ab", 0, kRed), kRed), rows);
  EXPECT_EQ(RowsOf(TTF_RenderTextBlendedWrapped(font, "ab", 0, kRed, 0), kRed)[7], rows[7]);
  VYR_Color clear = kRed, thin = kRed;
  clear.a = 0;  // stands for 255
  thin.a = 100;
  EXPECT_EQ(RowsOf(TTF_RenderTextBlended(font, "ab", 0, clear), kRed), rows);
  // The expected ink is thin itself, so # here means an alpha of exactly 100.
  EXPECT_EQ(RowsOf(TTF_RenderTextBlended(font, "ab", 0, thin), thin), rows);
}

TEST_F(Drawing, HasStyles) {
  struct Case {
    TTF_FontStyleFlags style;
    Rows rows;  // from the second one on
  };
  const Case cases[] = {
      {TTF_STYLE_BOLD, {".#####.", ".#####."}},
      {TTF_STYLE_STRIKETHROUGH, {".####.", ".####.", ".####.", ".####.", "######"}},
      {TTF_STYLE_UNDERLINE, {".####.", ".####.", ".####.", ".####.", ".####.", ".####.", ".####.", "......", "######"}},
  };
  for (auto &[style, rows] : cases) {
    TTF_SetFontStyle(font, style);
    Rows drawn = RowsOf(TTF_RenderGlyphBlended(font, 'a', kRed), kRed);
    // The next line takes that many rows from the second one on, which must exist.
    ASSERT_GT(drawn.size(), rows.size());
    EXPECT_EQ(Rows(drawn.begin() + 1, drawn.begin() + 1 + int(rows.size())), rows) << style;
  }
  TTF_SetFontStyle(font, TTF_STYLE_NORMAL);
  TTF_SetFontOutline(font, 1);
  Rows drawn = RowsOf(TTF_RenderGlyphSolid(font, 'a', kRed), kRed);
  // The line covers a pixel on both sides of the letter's edge: 6 columns of ink in all, with 2
  // left empty in the middle. The 10 rows grow by one above and one below.
  EXPECT_EQ(drawn[4], ".##..##.");
  EXPECT_EQ(drawn.size(), 12u);
}

TEST_F(Drawing, AlignsLines) {
  const std::pair<TTF_HorizontalAlignment, const char *> cases[] = {
      {TTF_HORIZONTAL_ALIGN_LEFT, ".####..............."},
      {TTF_HORIZONTAL_ALIGN_CENTER, "........####........"},
      {TTF_HORIZONTAL_ALIGN_RIGHT, "...............####."}};
  for (auto [align, row] : cases) {
    TTF_SetFontWrapAlignment(font, align);
    // "ab a" would need 24 pixels, so with 20 the last letter goes to a second line, 12 rows
    // further down; row 3 of it cuts through the letter. Its step of 6 leaves 14 free: 0, 7 or 14
    // go to the left, and the letter starts one pixel after that.
    EXPECT_EQ(RowsOf(TTF_RenderTextShadedWrapped(font, "ab a", 0, kRed, kPaper, 20), kRed)[12 + 3], row);
  }
}

// Vertical text once ran upwards.
TEST_F(Drawing, GoesDownInVerticalText) {
  TTF_SetFontDirection(font, TTF_DIRECTION_TTB);
  // The two spaces take up room below the letter. If the text ran upwards, they would be above it,
  // and the ink would lie beyond the first 10 rows.
  Rows drawn = RowsOf(TTF_RenderTextSolid(font, "a  ", 0, kRed), kRed);
  ASSERT_GT(drawn.size(), 20u);
  for (size_t y = 0; y < drawn.size(); ++y) EXPECT_TRUE(y < 10 || drawn[y].find('#') == std::string::npos) << y;
}

TEST_F(Drawing, ShadesFromPaperToInk) {
  struct Case {
    uint8_t ink, paper;
    // With opaque ink on paper of alpha 0, the alpha equals the index in the palette.
    int alphas[3];  // of the first colour, the second, and the last
  };
  for (auto [ink, paper, alphas] :
       {Case{255, 255, {255, 255, 255}}, Case{255, 0, {0, 1, 255}}, Case{100, 255, {255, 255, 100}}}) {
    VYR_Surface *surface = TTF_RenderTextShaded(font, "a", 0, {200, 10, 20, ink}, {100, 110, 20, paper});
    // Shaded pictures store indices: 0 is the paper, 255 the ink, and those between are mixtures.
    const VYR_Color *colors = VYR_GetSurfacePalette(surface)->colors;
    EXPECT_EQ(colors[0].r, 100);
    // 100 + 100 * 128 / 255 is 150 when rounded.
    EXPECT_EQ(colors[128].r, 150);
    EXPECT_EQ(colors[255].r, 200);
    EXPECT_EQ(colors[255].g, 10);
    EXPECT_EQ(colors[0].a, alphas[0]);
    EXPECT_EQ(colors[1].a, alphas[1]);
    EXPECT_EQ(colors[255].a, alphas[2]);
    VYR_DestroySurface(surface);
  }
}

TEST_F(Drawing, MixesEachPartOfAPixel) {
  VYR_Surface *surface = TTF_RenderTextLCD(font, "a ", 0, kRed, {240, 250, 230, 77});
  ASSERT_TRUE(surface) << VYR_GetError();
  // Pixel 9 lies in the space and is plain paper. Pixel 3 is far enough inside the letter for all
  // three colour parts to be full ink. The alpha is that of the paper in both, although the ink
  // has 255.
  const std::pair<int, VYR_Color> cases[] = {{9, {240, 250, 230, 77}}, {3, {200, 10, 20, 77}}};
  for (auto [x, color] : cases) {
    uint8_t r, g, b, a;
    VYR_ReadSurfacePixel(surface, x, 4, &r, &g, &b, &a);
    EXPECT_TRUE(r == color.r && g == color.g && b == color.b && a == color.a) << x;
  }
  VYR_DestroySurface(surface);
}

TEST_F(Drawing, GivesGlyphsAsPictures) {
  TTF_ImageType type;
  VYR_Surface *image = TTF_GetGlyphImage(font, 'a', &type);
  EXPECT_EQ(type, TTF_IMAGE_ALPHA);
  // A glyph's picture is cut to its ink, without the empty pixel at its side, and is white with
  // the coverage as alpha.
  EXPECT_EQ(RowsOf(image, {255, 255, 255, 255}), Rows(7, "####"));
  image = TTF_GetGlyphImage(font, ' ', &type);
  EXPECT_EQ(type, TTF_IMAGE_INVALID);
  // A blank still gives a surface, of a single clear pixel, and only the type tells that there is
  // nothing to see.
  EXPECT_EQ(RowsOf(image, {}), Rows(1, "."));
  EXPECT_FALSE(TTF_GetGlyphImage(font, 'c', &type));
  EXPECT_STREQ(VYR_GetError(), "Codepoint not in font");

  TTF_SetFontSDF(font, true);
  image = TTF_GetGlyphImage(font, 'a', &type);
  EXPECT_EQ(type, TTF_IMAGE_SDF);
  // Distances reach 8 pixels beyond the letter on each side.
  EXPECT_EQ(image->w, 4 + 16);
  VYR_DestroySurface(image);
  VYR_DestroySurface(TTF_RenderTextBlended(font, "a", 0, kRed));
  // Blended drawing leaves the font's distance mode on, while the solid one further down switches
  // it off.
  EXPECT_TRUE(TTF_GetFontSDF(font));
  TTF_SetFontOutline(font, 1);
  image = TTF_GetGlyphImage(font, ' ', &type);  // blanks once couldn't be outlined
  EXPECT_TRUE(image) << VYR_GetError();
  VYR_DestroySurface(image);
  VYR_DestroySurface(TTF_RenderTextSolid(font, "a", 0, kRed));
  EXPECT_FALSE(TTF_GetFontSDF(font));
}

// Only where something draws SVG; the glyph's outline takes its place elsewhere.
TEST_F(Drawing, KnowsColouredGlyphs) {
  // Glyph 2 is the a, after the one for missing characters and the space. In SVG y grows
  // downwards, so a rectangle from -700 to 0 stands on the baseline.
  const std::string document =
      "<svg xmlns='http://www.w3.org/2000/svg'><rect id='glyph2' x='100' y='-700' width='400' height='700' "
      "fill='#ff8000' fill-opacity='0.5'/></svg>";
  // The list of documents starts after 10 bytes. Its one record covers glyphs 2 to 2, and its
  // document begins 14 bytes into the list: 2 for the count and 12 for the record.
  const std::string head = BlockFont::Word(0) + BlockFont::Long(10) + BlockFont::Long(0) + BlockFont::Word(1) +
                           BlockFont::Word(2) + BlockFont::Word(2) + BlockFont::Long(14) +
                           BlockFont::Long(document.size());
  BlockFont colored(u"ab", 400, {{"SVG ", head + document}});
  TTF_Font *font = colored.Open();
  TTF_ImageType type;
  VYR_Surface *image = TTF_GetGlyphImage(font, 'a', &type);
  ASSERT_TRUE(image) << VYR_GetError();
  if (type == TTF_IMAGE_COLOR) {
    uint8_t r, g, b, a;
    VYR_ReadSurfacePixel(image, 1, 1, &r, &g, &b, &a);
    // The colour must not be multiplied by the opacity of 0.5, which belongs in the alpha alone.
    EXPECT_EQ(r, 255);  // it was once as dark as it is transparent
    EXPECT_NEAR(g, 128, 1);
    EXPECT_NEAR(a, 128, 1);
  }
  EXPECT_EQ(image->w, 4);
  EXPECT_EQ(image->h, 7);
  VYR_DestroySurface(image);
  VYR_Surface *text = TTF_RenderTextLCD(font, "a", 0, kRed, kPaper);  // it was once empty
  ASSERT_TRUE(text) << VYR_GetError();
  uint8_t r, g, b, a;
  VYR_ReadSurfacePixel(text, 3, 4, &r, &g, &b, &a);
  // Green is 250 in the paper and 10 in the ink, so a value this low proves that something was
  // drawn.
  EXPECT_LT(g, 200);
  VYR_DestroySurface(text);
}

// One emoji once cost the whole text.
TEST_F(Drawing, ShowsColouredPicturesInGreyForLCD) {
  const PictureFont file(std::vector<uint32_t>(26, 0xFF000000));
  TTF_Font *colored = file.Open(16);
  ASSERT_TRUE(TTF_AddFallbackFont(font, colored));
  // The font itself has only a and b, so z has to come from the fallback.
  VYR_Surface *text = TTF_RenderTextLCD(font, "z", 0, kRed, kPaper);
  ASSERT_TRUE(text) << VYR_GetError();
  uint8_t r, g, b, a;
  VYR_ReadSurfacePixel(text, text->w / 2, text->h / 2, &r, &g, &b, &a);
  // An opaque picture counts as full coverage, so its middle has exactly the colour of the ink and
  // not its own black.
  EXPECT_TRUE(r == kRed.r && g == kRed.g && b == kRed.b);
  VYR_DestroySurface(text);
  // Taken out first, so that the font doesn't refer to one that is closed.
  TTF_RemoveFallbackFont(font, colored);
  TTF_CloseFont(colored);
}

// Such fonts have a few sizes, which also have numbers. Emoji once were seven times as high as the text around them.
TEST_F(Drawing, ScalesColouredPictures) {
  const PictureFont file({0xFFFF0000, 0x8000FF00});
  struct Case {
    float size;
    int pixels;
  };
  // 0.5 and 1 act as numbers of the sizes with 8 and 16 pixels; from 2 on, the size is the height
  // in pixels.
  for (auto [size, pixels] : {Case{0.5f, 8}, Case{1, 16}, Case{2, 2}, Case{10, 10}, Case{16, 16}, Case{40, 40}}) {
    TTF_Font *colored = file.Open(size);
    ASSERT_TRUE(colored) << VYR_GetError();
    TTF_ImageType type;
    VYR_Surface *image = TTF_GetGlyphImage(colored, 'b', &type);
    EXPECT_EQ(type, TTF_IMAGE_COLOR);
    EXPECT_TRUE(image->w == pixels && image->h == pixels) << size << ": " << image->w << " x " << image->h;
    // Opposite corners, since scaling could fade or shift the edges. 0x8000FF00 is pure green with
    // an alpha of 128.
    for (int at : {0, pixels - 1}) {
      uint8_t r, g, b, a;
      VYR_ReadSurfacePixel(image, at, at, &r, &g, &b, &a);
      EXPECT_TRUE(r == 0 && g == 255 && b == 0 && a == 128) << size;
    }
    VYR_DestroySurface(image);
    int advance, width;
    EXPECT_TRUE(TTF_GetGlyphMetrics(colored, 'b', nullptr, nullptr, nullptr, nullptr, &advance));
    EXPECT_TRUE(TTF_GetStringSize(colored, "abababababa", 0, &width, nullptr));
    EXPECT_EQ(advance, pixels);
    // Rounding may add up over eleven letters: at 40 pixels the width may be 6 away from 440.
    EXPECT_NEAR(width, 11 * pixels, 1 + pixels / 8) << size;
    EXPECT_NEAR(TTF_GetFontHeight(colored), pixels * 5 / 4, 1) << size;
    TTF_CloseFont(colored);
  }
}

// With mono hinting, the last column was once missing.
TEST_F(Drawing, KeepsFaintEdges) {
  // Adds up the alpha of all pixels, which doesn't depend on where the glyph lies in its surface.
  // A column that was cut off makes the sum smaller.
  auto ink = [](VYR_Surface *surface) {
    int sum = 0;
    for (int y = 0; y < surface->h; ++y) {
      for (int x = 0; x < surface->w; ++x) {
        uint8_t r, g, b, a;
        VYR_ReadSurfacePixel(surface, x, y, &r, &g, &b, &a);
        sum += a;
      }
    }
    VYR_DestroySurface(surface);
    return sum;
  };
  // Makes the letter 4.28 pixels wide and 7.49 high, so that some edge pixels are only partly
  // covered.
  TTF_SetFontSize(font, 10.7f);
  for (TTF_HintingFlags hinting : {TTF_HINTING_NONE, TTF_HINTING_MONO, TTF_HINTING_LIGHT}) {
    TTF_SetFontHinting(font, hinting);
    TTF_SetFontCharSpacing(font, -5);  // so that nothing is to the right of the letter
    EXPECT_EQ(ink(TTF_RenderTextBlended(font, "a", 0, kRed)), ink(TTF_GetGlyphImage(font, 'a', nullptr))) << hinting;
  }
}

// The line around a thin letter overlaps itself, and distances from it once had holes.
TEST_F(Drawing, MeasuresDistancesFromOutlines) {
  TTF_SetFontOutline(font, 3);
  // Drawn before distances are switched on, as the pattern of what is inside the line and what
  // isn't.
  const Rows plain = RowsOf(TTF_GetGlyphImage(font, 'a', nullptr), {255, 255, 255, 255});
  TTF_SetFontSDF(font, true);
  VYR_Surface *distances = TTF_GetGlyphImage(font, 'a', nullptr);
  ASSERT_TRUE(distances) << VYR_GetError();
  ASSERT_EQ(distances->h, int(plain.size()) + 16);
  for (int y = 0; y < distances->h; ++y) {
    for (int x = 0; x < distances->w; ++x) {
      // The border of 8 pixels has no counterpart in plain, so the test must not look there, and
      // everything in it counts as outside.
      const bool inside = x >= 8 && y >= 8 && x < distances->w - 8 && y < distances->h - 8;
      const char expected = inside ? plain[size_t(y) - 8][size_t(x) - 8] : '.';
      uint8_t r, g, b, a;
      VYR_ReadSurfacePixel(distances, x, y, &r, &g, &b, &a);
      // 128 is the value at the edge, and higher ones are inside. Pixels that are partly covered
      // may fall on either side.
      EXPECT_TRUE(expected == '+' || (a >= 128) == (expected == '#')) << x << ", " << y << ": " << int(a);
    }
  }
  VYR_DestroySurface(distances);
}

// Where letters are near to each other, the nearer one counts. Once there was a mixture of both.
TEST_F(Drawing, KeepsDistancesOfNeighbours) {
  TTF_SetFontSDF(font, true);
  VYR_Surface *letter = TTF_GetGlyphImage(font, 'a', nullptr), *text = TTF_RenderTextBlended(font, "ab", 0, kRed);
  ASSERT_TRUE(letter && text) << VYR_GetError();
  // The letter fills columns 8 to 11 of its picture. Column 12 is the first of the two in the gap
  // and still nearer to a than to b, so b must not change it.
  for (int x = 8; x < 13; ++x) {  // up to the middle of the gap; in the text the letter is a pixel further to the right
    uint8_t r, g, b, expected, found;
    VYR_ReadSurfacePixel(letter, x, 8 + 3, &r, &g, &b, &expected);
    VYR_ReadSurfacePixel(text, x + 1, 1 + 3, &r, &g, &b, &found);
    EXPECT_EQ(found, expected) << x;
  }
  VYR_DestroySurface(letter);
  VYR_DestroySurface(text);
}

// A file with 16 units in a letter's height instead of 1000 once made pictures of gigabytes.
TEST_F(Drawing, RefusesAbsurdPictures) {
  // A copy, because the fixture's font still reads the original bytes.
  std::string bytes = letters.File();
  // The search finds the mark in the head table. Its 4 bytes and 2 bytes of flags come before the
  // units per em.
  const size_t units = bytes.find("\x5F\x0F\x3C\xF5") + 6;
  // With 16 units to the em, a letter of 700 units at size 400 would be 700 / 16 * 400 = 17,500
  // pixels high.
  bytes[units] = 0, bytes[units + 1] = 16;
  TTF_Font *damaged = TTF_OpenFontFromStream(VYR_IOFromConstMem(bytes.data(), bytes.size()), true, 400);
  ASSERT_TRUE(damaged) << VYR_GetError();
  EXPECT_FALSE(TTF_RenderTextBlended(damaged, "ab", 0, kRed));
  EXPECT_STREQ(VYR_GetError(), "Text too large");
  EXPECT_FALSE(TTF_RenderTextShadedWrapped(damaged, "ab", 0, kRed, kPaper, 0));
  EXPECT_STREQ(VYR_GetError(), "Text too large");
  EXPECT_FALSE(TTF_GetGlyphImage(damaged, 'a', nullptr));
  EXPECT_STREQ(VYR_GetError(), "Glyph too large");
  VYR_Surface *wide = TTF_RenderTextSolidWrapped(font, "a\nb", 0, kRed, 300000);  // as the application wants it
  EXPECT_TRUE(wide) << VYR_GetError();
  VYR_DestroySurface(wide);
}

TEST_F(Drawing, TakesFontsOfPixels) {
  // Each line of the bitmap is a byte with its highest bit at the left: E0 gives ###, A0 gives #.#
  // and 60 gives .##. The step of 4 leaves a free column after each letter, and the descent of 1 a
  // free row below.
  const std::string bitmaps =
      "STARTFONT 2.1\nFONT -made-up-medium-r-normal--4-40-72-72-p-40-iso10646-1\nSIZE 4 72 72\nFONTBOUNDINGBOX 3 4 0 "
      "-1\n"
      "STARTPROPERTIES 2\nFONT_ASCENT 3\nFONT_DESCENT 1\nENDPROPERTIES\nCHARS 1\nSTARTCHAR a\nENCODING 97\nSWIDTH 1000 "
      "0\n"
      "DWIDTH 4 0\nBBX 3 3 0 0\nBITMAP\nE0\nA0\n60\nENDCHAR\nENDFONT\n";
  TTF_Font *font = TTF_OpenFontFromStream(VYR_IOFromConstMem(bitmaps.data(), bitmaps.size()), true, 4);
  ASSERT_TRUE(font) << VYR_GetError();
  EXPECT_FALSE(TTF_FontIsScalable(font));
  // Solid and blended drawing must agree here, since a font of pixels has no partly covered edges.
  for (auto *render : {TTF_RenderTextSolid, TTF_RenderTextBlended}) {
    EXPECT_EQ(RowsOf(render(font, "aa", 0, kRed), kRed), (Rows{"###.###.", "#.#.#.#.", ".##..##.", "........"}));
  }
  EXPECT_FALSE(TTF_RenderTextLCD(font, "a", 0, kRed, kPaper));
  EXPECT_STREQ(VYR_GetError(), "LCD rendering is not available for non-scalable font");
}
