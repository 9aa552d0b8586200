// Text objects: where their pieces are, worked out by hand for a font of rectangles, and that they never keep anything
// old.
#include <gtest/gtest.h>
#include <vyr3_ttf/engine.h>

#include <algorithm>
#include <climits>
#include <optional>
#include <random>

#include "tests/sweep.h"
#include "tests/ttf/block_font.h"
#include "tests/ttf/picture_font.h"

// Turns rectangles, pieces and whole layouts into strings, so that expected results can be written
// down and a failure shows both sides. The Texts tests change one text object and compare its
// clusters, drawing operations or hits. Queries bring the layout up to date themselves, but a test
// that reads text_->internal has to call TTF_UpdateText first. The random test at the end changes
// three linked fonts and six texts, and after each change compares one text with a fresh one made
// from the same settings, so that anything kept too long shows up as a difference.
static std::string Print(const VYR_Rect &rect) {
  return std::to_string(rect.x) + ',' + std::to_string(rect.y) + ' ' + std::to_string(rect.w) + 'x' +
         std::to_string(rect.h);
}

// A piece as "offset+length/line at rectangle", with < or > for its direction and what else its flags say.
static std::string Print(const TTF_SubString &piece) {
  std::string text = std::to_string(piece.offset) + '+' + std::to_string(piece.length) + '/' +
                     std::to_string(piece.line_index) + ' ' + Print(piece.rect) + ' ';
  // The direction's number picks the character: 0 is none, 4 and 5 run to the right and to the
  // left, 6 and 7 down and up. 1 to 3 stand for no direction.
  text += "?___><tb"[piece.flags & TTF_SUBSTR_DIRECTION_MASK];
  // The order of these words is part of the expected strings below.
  if (piece.flags & TTF_SUBSTR_TEXT_FIRST) text += " text";
  if (piece.flags & TTF_SUBSTR_LINE_FIRST) text += " line";
  if (piece.flags & TTF_SUBSTR_LINE_LAST) text += " end";
  if (piece.flags & TTF_SUBSTR_TEXT_LAST) text += " text-end";
  return text;
}

namespace {
class Texts : public testing::Test {
 protected:
  // This runs before the members are destroyed, so the library and the font's file are still
  // there. A test that closes font_ itself has to set it to nullptr.
  ~Texts() override {
    TTF_DestroyText(text_);
    TTF_CloseFont(font_);
  }

  // No update is needed before this: the query lays the text out if something has changed.
  TTF_SubString At(int offset) {
    TTF_SubString piece;
    EXPECT_TRUE(TTF_GetTextSubString(text_, offset, &piece)) << VYR_GetError();
    return piece;
  }
  // Returns a byte offset, not a cluster's index. Beside a line this is the offset of the line's
  // start or end.
  int Hit(int x, int y) {
    TTF_SubString piece;
    EXPECT_TRUE(TTF_GetTextSubStringForPoint(text_, x, y, &piece)) << VYR_GetError();
    return piece.offset;
  }

  // The order of these four is needed: each initializer uses what the ones above it have set up.
  FontLibrary library_;
  BlockFont latin_{u"abcdefghij\u05D0\u05D1\u05D2"};
  TTF_Font *font_ = latin_.Open();
  // Without an engine the text is laid out but can't be drawn. It starts with no string.
  TTF_Text *text_ = TTF_CreateText(nullptr, font_, nullptr, 0);
};
}  // namespace

// Each glyph takes 6 pixels: one free, four black, one free. A space has 6 free ones.
TEST_F(Texts, ClustersLieWhereTheFontPutsThem) {
  struct Case {
    const char *text;
    int width;  // for wrapping
    std::vector<std::string> clusters;
  };
  // A letter starts 1 pixel into its 6, so "ab" lies at 1 and 7 and ends at 7 + 4 = 11. Unless a
  // text ends with a line feed, its list closes with two empty clusters at the same offset: the
  // end of the last line and the end of the text. Lines are 12 pixels apart, and a width of 8 has
  // room for one letter.
  const Case kCases[] = {
      {"ab",
       0,
       {"0+1/0 1,0 4x10 > text line", "1+1/0 7,0 4x10 >", "2+0/0 11,0 0x10 > end", "2+0/0 11,0 0x10 > text-end"}},
      // Broken within a word: the end of the first line is empty.
      {"ab",
       8,
       {"0+1/0 1,0 4x10 > text line", "1+0/0 5,0 0x10 > end", "1+1/1 1,12 4x10 > line", "2+0/1 5,12 0x10 > end",
        "2+0/1 5,12 0x10 > line text-end"}},
      // Broken at a space, which then belongs to the end of its line.
      {"a b",
       8,
       {"0+1/0 1,0 4x10 > text line", "1+1/0 5,0 0x10 > end", "2+1/1 1,12 4x10 > line", "3+0/1 5,12 0x10 > end",
        "3+0/1 5,12 0x10 > line text-end"}},
      {"a\n\nb",
       0,
       {"0+1/0 1,0 4x10 > text line", "1+1/0 5,0 0x10 > end", "2+1/1 0,12 0x10 > line end", "3+1/2 1,24 4x10 > line",
        "4+0/2 5,24 0x10 > end", "4+0/2 5,24 0x10 > line text-end"}},
      // Behind the last line feed there is one more place for the cursor.
      {"abc\n",
       0,
       {"0+1/0 1,0 4x10 > text line", "1+1/0 7,0 4x10 >", "2+1/0 13,0 4x10 >", "3+1/0 17,0 0x10 > end",
        "4+0/1 0,12 0x10 > text-end"}},
      // From right to left, two bytes each.
      {"\u05D0\u05D1",
       0,
       {"0+2/0 7,0 4x10 < text line", "2+2/0 1,0 4x10 <", "4+0/0 1,0 0x10 < end", "4+0/0 1,0 0x10 < text-end"}},
  };
  for (const Case &expected : kCases) {
    // 0xD7 is the first byte of these Hebrew letters in UTF-8. The text object is used for all
    // cases, so direction, width and string are set anew for each.
    TTF_SetTextDirection(text_, expected.text[0] == '\xD7' ? TTF_DIRECTION_RTL : TTF_DIRECTION_LTR);
    TTF_SetTextWrapWidth(text_, expected.width);
    TTF_SetTextString(text_, expected.text, 0);
    ASSERT_TRUE(TTF_UpdateText(text_)) << VYR_GetError();
    std::vector<std::string> found;
    for (int i = 0; i < text_->internal->num_clusters; ++i) {
      // A piece is told by its index when stepping to the next or previous one, so the index must
      // match the place in the array.
      EXPECT_EQ(text_->internal->clusters[i].cluster_index, i);
      found.push_back(Print(text_->internal->clusters[i]));
    }
    EXPECT_EQ(found, expected.clusters) << expected.text << ", " << expected.width;
  }
}

TEST_F(Texts, LinesAndStrokesAreAligned) {
  TTF_SetFontStyle(font_, TTF_STYLE_UNDERLINE);
  TTF_SetTextString(text_, "a\nabc", 0);  // 6 and 18 wide
  struct Case {
    TTF_HorizontalAlignment alignment;
    int first, second;  // where the lines begin
  };
  for (Case expected : {Case{TTF_HORIZONTAL_ALIGN_LEFT, 2, 0},
                        {TTF_HORIZONTAL_ALIGN_CENTER, 8, 0},
                        {TTF_HORIZONTAL_ALIGN_RIGHT, 14, 0}}) {
    TTF_SetFontWrapAlignment(font_, expected.alignment);
    // Only the first line is moved sideways. The short line of 6 in a text 18 wide begins at 2 +
    // 0, 2 + (18 - 6) / 2 = 8 or 2 + 12 = 14, while the long one begins at 0 each time.
    TTF_SetTextPosition(text_, 2, 5);  // the first line goes on behind something else
    ASSERT_TRUE(TTF_UpdateText(text_)) << VYR_GetError();
    std::vector<std::string> found;
    for (int i = 0; i < text_->internal->num_ops; ++i) {
      const TTF_TextDrawOp &op = text_->internal->ops[i];
      found.push_back(Print(op.kind == TTF_DRAWOP_FILL ? op.fill.rect : op.glyph.dst));
    }
    auto at = [&](int x, int y, const char *size) { return std::to_string(x) + ',' + std::to_string(y) + ' ' + size; };
    // With an ascent of 8 the first baseline is at 5 + 8 = 13. The letters are 7 high and start at
    // 6, the stroke lies at 14, and the second line is 12 lower. A stroke spans the full 6 pixels
    // of a letter, not just its 4 black ones, and comes behind the glyphs of its line.
    EXPECT_EQ(found,
              (std::vector<std::string>{at(expected.first + 1, 6, "4x7"), at(expected.first, 14, "6x1"),
                                        at(1, 18, "4x7"), at(7, 18, "4x7"), at(13, 18, "4x7"), at(0, 26, "18x1")}));
  }
  // Text in columns gets no strokes, though the font is still underlined.
  TTF_SetTextDirection(text_, TTF_DIRECTION_TTB);
  ASSERT_TRUE(TTF_UpdateText(text_));
  for (int i = 0; i < text_->internal->num_ops; ++i) EXPECT_EQ(text_->internal->ops[i].kind, TTF_DRAWOP_GLYPH);
}

// "ab cd" over "ef" over an empty line.
TEST_F(Texts, PointsFindTheirClusters) {
  // The offsets are 0 to 4 for "ab cd", 5 for the line feed, 6 and 7 for "ef", 8 for the second
  // line feed and 9 for the empty line. The letters of the first line begin at 1, 7, 19 and 25.
  TTF_SetTextString(text_, "ab cd\nef\n", 0);
  struct Case {
    int x, y, offset;
  };
  for (Case point : {Case{2, 3, 0},
                     {-50, 3, 0},
                     {8, 3, 1},
                     {14, 9, 2},
                     {26, 0, 4},
                     {29, 3, 5},
                     {500, 3, 5},
                     {-9, 13, 6},
                     {10, 13, 7},
                     {11, 13, 8},
                     {99, 21, 8},
                     {6, 3, 0},  // between two letters, as far from one as from the other
                     {7, 3, 1},
                     {2, -40, 0},     // above all lines
                     {0, 30, 9},      // on the empty line
                     {25, 11, 4}}) {  // between the lines: the nearer one
    EXPECT_EQ(Hit(point.x, point.y), point.offset) << point.x << "," << point.y;
  }
  TTF_SetTextString(text_, "\u05D0\u05D1\u05D2", 0);  // the first letter stands at 13
  // Where only the letters told the direction, every point once led to the first of them.
  for (TTF_Direction direction : {TTF_DIRECTION_RTL, TTF_DIRECTION_INVALID}) {
    TTF_SetTextDirection(text_, direction);
    // The letters stand at 13, 7 and 1 with offsets 0, 2 and 4. Pixel 1 still belongs to the last
    // one; at 0 and further left is the end, offset 6.
    for (Case point : {Case{14, 3, 0}, {99, 3, 0}, {8, 3, 2}, {2, 3, 4}, {1, 3, 4}, {0, 3, 6}, {-99, 3, 6}}) {
      EXPECT_EQ(Hit(point.x, point.y), point.offset) << point.x << "," << point.y;
    }
  }
}

// A click in the second half of such a line once led to its end.
TEST_F(Texts, MayBeginWithALetterAndItsMark) {
  BlockFont marked(u"abc\u0301");
  TTF_Font *font = marked.Open();
  TTF_SetTextFont(text_, font);
  TTF_SetTextString(text_, "a\u0301bc", 0);
  // The mark has no direction of its own and must take that of its letter.
  EXPECT_EQ(At(0).flags & TTF_SUBSTR_DIRECTION_MASK, TTF_DIRECTION_LTR);
  // The letter and its mark are one cluster of 1 + 2 bytes, so "b" is at 3 and "c" at 4.
  for (int offset : {0, 3, 4}) {
    const VYR_Rect place = At(offset).rect;
    EXPECT_EQ(Hit(place.x + place.w / 2, 5), offset);
  }
  // The font has to go before its file, which is gone at the end of this test while text_ lives on
  // without a font.
  TTF_CloseFont(font);
}

// Each character takes 10 pixels of the column. All of them were once in the same place.
TEST_F(Texts, HavePlacesInVerticalText) {
  TTF_SetTextString(text_, "abc", 0);
  struct Case {
    TTF_Direction direction;
    std::vector<std::string> clusters;
  };
  // Downwards the letters begin at 0, 10 and 20 and the end is at 30. Upwards the first letter is
  // the lowest, at 20, and the end is at 0.
  for (const Case &expected :
       {Case{TTF_DIRECTION_TTB, {"0+1/0 0,0 4x10 t text line", "1+1/0 0,10 4x10 t", "3+0/0 0,30 4x0 t end"}},
        Case{TTF_DIRECTION_BTT, {"0+1/0 0,20 4x10 b text line", "1+1/0 0,10 4x10 b", "3+0/0 0,0 4x0 b end"}}}) {
    TTF_SetTextDirection(text_, expected.direction);
    ASSERT_TRUE(TTF_UpdateText(text_)) << VYR_GetError();
    // Clusters 0 to 2 are the letters and 3 is the end of the line. The third letter isn't
    // printed, but the loop below still hits it.
    const TTF_SubString *clusters = text_->internal->clusters;
    EXPECT_EQ((std::vector<std::string>{Print(clusters[0]), Print(clusters[1]), Print(clusters[3])}),
              expected.clusters);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(Hit(3, clusters[i].rect.y + 5), i);
  }
}

// Pictures once took no room, and all lines were drawn in one column.
TEST_F(Texts, HaveColumnsInVerticalText) {
  // The pictures cover 'a' to 'z', but only the "z" is taken from them, as the first font has its
  // own 'a' and 'b'.
  const PictureFont file(std::vector<uint32_t>(26, 0xFF000000));
  TTF_Font *pictures = file.Open(8);
  TTF_AddFallbackFont(font_, pictures);
  TTF_SetFontDirection(font_, TTF_DIRECTION_TTB);
  const char *string = "aza\nb";
  TTF_SetTextString(text_, string, 0);
  const TTF_SubString first = At(0), picture = At(1), last = At(2), second = At(4);
  EXPECT_GE(picture.rect.h, 8);
  // Pieces of a column follow one another without a gap, whichever font they are from.
  EXPECT_EQ(picture.rect.y, first.rect.y + first.rect.h);
  EXPECT_EQ(last.rect.y, picture.rect.y + picture.rect.h);
  // Columns run from right to left: the second line is at 0, and the first one a line distance of
  // 12 further right.
  EXPECT_EQ(Print(second.rect), "0,0 4x10");
  EXPECT_EQ(first.rect.x, 12);
  for (const TTF_SubString &piece : {first, picture, last, second}) {
    EXPECT_EQ(Hit(piece.rect.x + 2, piece.rect.y + 5), piece.offset);
  }
  VYR_Surface *surface = TTF_RenderTextShadedWrapped(font_, string, 0, {0, 0, 0, 255}, {255, 255, 255, 255}, 0);
  ASSERT_TRUE(surface) << VYR_GetError();
  int w, h;
  EXPECT_TRUE(TTF_GetTextSize(text_, &w, &h));
  EXPECT_TRUE(surface->w == w && surface->h == h);
  // The check below reads column 16, so a narrower surface has to stop the test here.
  ASSERT_GT(w, 16);
  // A shaded surface has one byte for each pixel, and 0 is the background.
  auto is_black = [&](int x, int y) { return static_cast<const uint8_t *>(surface->pixels)[y * surface->pitch + x]; };
  // The left column holds a single letter, so its lower end must be empty.
  EXPECT_TRUE(is_black(2, 5) && is_black(16, 5) && is_black(16, picture.rect.y + 5) && !is_black(2, h - 5));
  VYR_DestroySurface(surface);
  TTF_CloseFont(pictures);
}

// An emoji or a letter with high accents once moved its own line down, into the next one.
TEST_F(Texts, LinesKeepTheirDistance) {
  BlockFont more(u"\u03B1");
  TTF_Font *tall = more.Open(20);  // 14 pixels high, 6 more than there are above the baseline
  TTF_AddFallbackFont(font_, tall);
  // On the first line the tall letter moves the whole text down by 6. On the second one it reaches
  // into the line above, and nothing moves.
  for (auto [string, first] : {std::pair{"a\n\u03B1\n\nb", 0}, {"\u03B1\na\n\nb", 6}}) {
    TTF_SetTextString(text_, string, 0);
    TTF_SubString line;
    for (int i = 0; i < 4; ++i) {
      ASSERT_TRUE(TTF_GetTextSubStringForLine(text_, i, &line));
      EXPECT_EQ(line.rect.y, first + 12 * i) << "line " << i << " of " << string;
    }
    VYR_Surface *surface = TTF_RenderTextShadedWrapped(font_, string, 0, {0, 0, 0, 255}, {255, 255, 255, 255}, 0);
    ASSERT_TRUE(surface) << VYR_GetError();
    auto *pixels = static_cast<const uint8_t *>(surface->pixels);
    // The last line begins at first + 3 * 12. Its "b" is 7 high and fills rows 1 to 7; row 0,
    // checked below, must be free, or the line has slipped.
    for (int y : {1, 7})
      EXPECT_TRUE(pixels[(first + 36 + y) * surface->pitch + 2]) << "row " << y << " of the last line";
    EXPECT_FALSE(pixels[(first + 36) * surface->pitch + 2]);
    VYR_DestroySurface(surface);
  }
  TTF_CloseFont(tall);
}

TEST_F(Texts, PiecesByOffsetLineAndRange) {
  // Two letters take 12 pixels and a third would make it 18. The space goes to the end of the
  // second line.
  TTF_SetTextWrapWidth(text_, 14);
  TTF_SetTextString(text_, "abcd ef", 0);  // ab, cd, ef
  // Offsets outside the text don't fail: -1 gives an empty piece at the start, 99 one at the end.
  for (auto [offset, piece] : {std::pair{-1, "0+0/0 1,0 0x10 > text line"},
                               {0, "0+1/0 1,0 4x10 > text line"},
                               {2, "2+1/1 1,12 4x10 > line"},  // not the end of the line before, which is empty
                               {4, "4+1/1 11,12 0x10 > end"},
                               {7, "7+0/2 11,24 0x10 > line text-end"},
                               {99, "7+0/2 11,24 0x10 > line text-end"}}) {
    EXPECT_EQ(Print(At(offset)), piece) << offset;
  }
  // Line numbers are treated the same way. The second line is 3 bytes long but only 10 pixels
  // wide, because the space at its break has no width.
  for (auto [line, expected] : {std::pair{-1, "0+0/0 1,0 0x10 > text line"},
                                {0, "0+2/0 1,0 10x10 > text line end"},
                                {1, "2+3/1 1,12 10x10 > line end"},
                                {2, "5+2/2 1,24 10x10 > line end text-end"},
                                {3, "7+0/2 11,24 0x10 > line text-end"}}) {
    TTF_SubString piece;
    ASSERT_TRUE(TTF_GetTextSubStringForLine(text_, line, &piece));
    EXPECT_EQ(Print(piece), expected) << line;
  }
  struct Case {
    int offset, length;
    std::vector<std::string> pieces;
  };
  // A range gives one piece for each line it touches, and -1 as its length means up to the end. In
  // the last case offset and length together exceed what an int can hold, so they can't simply be
  // added.
  for (const Case &expected :
       {Case{0, 1, {"0+1/0 1,0 4x10 > text line"}},
        {0, 0, {"0+0/0 1,0 0x10 > text line"}},  // empty ranges are places for a cursor
        {1, 0, {"1+0/0 7,0 0x10 >"}},
        {1, 3, {"1+1/0 7,0 4x10 > end", "2+2/1 1,12 10x10 > line"}},
        {0, -1, {"0+2/0 1,0 10x10 > text line end", "2+3/1 1,12 10x10 > line end", "5+2/2 1,24 10x10 > line end"}},
        {5, INT32_MAX, {"5+2/2 1,24 10x10 > line end"}}}) {
    int count = 0;
    TTF_SubString **pieces = TTF_GetTextSubStringsForRange(text_, expected.offset, expected.length, &count);
    ASSERT_TRUE(pieces) << VYR_GetError();
    std::vector<std::string> found;
    // The list ends with a null pointer, so it can be walked without the count.
    for (TTF_SubString **piece = pieces; *piece; ++piece) found.push_back(Print(**piece));
    EXPECT_EQ(found, expected.pieces) << expected.offset << "+" << expected.length;
    EXPECT_EQ(size_t(count), found.size());
    // The list and its pieces are one block of memory, and this frees them together.
    VYR_FreeMemory(pieces);
  }
}

// Prices in Hebrew once read backwards, as did foreign names.
TEST_F(Texts, MixDirectionsAsPeopleReadThem) {
  struct Case {
    const char *text, *seen;  // from left to right, all lines
  };
  for (const Case &expected :
       {Case{"\u05D0\u05D1 150", "150 \u05D1\u05D0"},
        {"a \u05D0\u05D1 b", "a \u05D1\u05D0 b"},
        {"\u05D0 1,5% ab", "ab 1,5% \u05D0"},
        // The second line goes on as the first one runs.
        {"\u05D0\u05D1\u05D2\u05D0\u05D1\u05D2\u05D0 12 ab", "\u05D0\u05D2\u05D1\u05D0\u05D2\u05D1\u05D0ab 12"},
        {"ab\n\u05D0\u05D1\nab", "ab\u05D1\u05D0ab"}}) {
    TTF_SetTextWrapWidth(text_, 60);
    TTF_SetTextString(text_, expected.text, 0);
    ASSERT_TRUE(TTF_UpdateText(text_)) << VYR_GetError();
    // A copy, because the text still needs its clusters in their own order for the hits below.
    std::vector<TTF_SubString> clusters(text_->internal->clusters,
                                        text_->internal->clusters + text_->internal->num_clusters);
    // Sorted by line and then by left edge, which is the order in which the eye meets them.
    std::stable_sort(clusters.begin(), clusters.end(), [](const TTF_SubString &a, const TTF_SubString &b) {
      return std::pair{a.line_index, a.rect.x} < std::pair{b.line_index, b.rect.x};
    });
    std::string seen;
    for (const TTF_SubString &cluster : clusters) {
      // Line feeds and spaces at a break have no width, so the expected strings run the lines
      // together without them.
      if (!cluster.rect.w) continue;
      seen.append(expected.text + cluster.offset, size_t(cluster.length));
      EXPECT_EQ(Hit(cluster.rect.x + cluster.rect.w / 2, cluster.rect.y + 5), cluster.offset) << expected.text;
    }
    EXPECT_EQ(seen, expected.seen);
  }

  // What follows in the text stands apart: "b" and the first Hebrew letter, with another one between them.
  TTF_SetTextString(text_, "ab\u05D0\u05D1cd", 0);
  int count = 0;
  // Bytes 1 to 3 are the "b" and the first Hebrew letter. That one is drawn to the right of the
  // second, so "b" is at 7, the second letter at 13 and the first at 19: two pieces on one line.
  TTF_SubString **pieces = TTF_GetTextSubStringsForRange(text_, 1, 3, &count);
  ASSERT_EQ(count, 2) << VYR_GetError();
  EXPECT_EQ(Print(pieces[0]->rect), "7,0 4x10");
  EXPECT_EQ(Print(pieces[1]->rect), "19,0 4x10");
  EXPECT_EQ(pieces[1]->offset, 2);
  EXPECT_EQ(pieces[1]->length, 2);
  VYR_FreeMemory(pieces);
}

// Pieces once had offsets of others, and left out parts of the range.
TEST_F(Texts, PiecesCoverTheirRangeAndNothingElse) {
  TTF_SetTextWrapWidth(text_, 80);
  for (const std::string string :
       {"\u05D0\u05D1 abc", "ab \u05D0\u05D1 cd \u05D2 ef", "\u05D0 ab \u05D1\u05D2 cd\n ab \u05D0"}) {
    TTF_SetTextString(text_, string.c_str(), 0);
    ASSERT_TRUE(TTF_UpdateText(text_)) << VYR_GetError();
    const TTF_SubString *clusters = text_->internal->clusters, *last = clusters + text_->internal->num_clusters - 1;
    // Tries each pair of clusters as the two ends of a range.
    for (const TTF_SubString *from = clusters; from < last; ++from) {
      for (const TTF_SubString *to = from + 1; to <= last; ++to) {
        // Clusters may share an offset, like the two ends of a text. A range of length 0 would be
        // a place for the cursor and not cover anything.
        if (from->offset == to->offset) continue;
        TTF_SubString **pieces = TTF_GetTextSubStringsForRange(text_, from->offset, to->offset - from->offset, nullptr);
        ASSERT_TRUE(pieces) << VYR_GetError();
        // Each piece must begin where the one before it ended, and the last has to stop at the
        // range's end. So there can be no gap and no overlap.
        int place = from->offset;
        for (TTF_SubString **piece = pieces; *piece; ++piece) {
          EXPECT_EQ((*piece)->offset, place) << string;
          place += (*piece)->length;
          for (const TTF_SubString *cluster = clusters; cluster < last; ++cluster) {
            const VYR_Rect &rect = cluster->rect, &all = (*piece)->rect;
            const int x = rect.x + rect.w / 2, y = rect.y + rect.h / 2;
            // The middle of a cluster decides, since the pixels at its edges may be free ones that
            // belong to a neighbour.
            const bool covered = x >= all.x && x < all.x + all.w && y >= all.y && y < all.y + all.h;
            // The place already stands behind this piece, so it serves as the end of it.
            const bool belongs = cluster->offset >= (*piece)->offset && cluster->offset < place;
            if (rect.w) EXPECT_EQ(covered, belongs) << string << ": " << from->offset << " to " << to->offset;
          }
        }
        EXPECT_EQ(place, to->offset) << string;
        VYR_FreeMemory(pieces);
      }
    }
  }
}

// Beside a line are its start and its end. The cursor once stood at the other side then.
TEST_F(Texts, CursorsStandWhereTheyWereSet) {
  struct Case {
    const char *text;
    int line, left, right;  // what is found beside the line
  };
  // Five letters fit into a line. In the third case the second line is "abcd" from offset 5 with
  // its space at 9, so it has its start at the left although the paragraph runs from right to
  // left. In the fourth, Hebrew from 5 to 11 begins at the right.
  for (const Case &line : {Case{"ab\u05D0\u05D1", 0, 0, 6},
                           {"\u05D0\u05D1ab", 0, 6, 0},
                           {"\u05D0\u05D1 abcd \u05D2", 1, 5, 9},  // against its paragraph
                           {"abcd \u05D0\u05D1\u05D2 abcd", 1, 11, 5}}) {
    TTF_SetTextWrapWidth(text_, 30);
    TTF_SetTextString(text_, line.text, 0);
    const int y = 12 * line.line + 5;
    EXPECT_EQ(Hit(-5, y), line.left) << line.text;
    EXPECT_EQ(Hit(99, y), line.right) << line.text;
    // Of the two offsets the larger one is the end, whichever side it is on.
    const int end = std::max(line.left, line.right);
    // Clicking where the cursor stands must find the end again. At the left edge the cursor's own
    // pixel is the first one of the line, so the click goes one further left.
    EXPECT_EQ(Hit(At(end).rect.x - (end == line.left), y), end) << line.text;
  }
}

TEST_F(Texts, StepFromPieceToPiece) {
  TTF_SetTextString(text_, "ab\nc", 0);
  std::string offsets;
  TTF_SubString piece = At(0);
  // Behind the last cluster there is nothing to step to and the same piece comes back, which ends
  // the loop. The one object is both input and output.
  for (int last = -1; piece.cluster_index != last;) {
    last = piece.cluster_index;
    offsets += char('0' + piece.offset);
    ASSERT_TRUE(TTF_GetNextTextSubString(text_, &piece, &piece)) << VYR_GetError();
  }
  // The 4 comes twice, once for the end of the line and once for the end of the text.
  EXPECT_EQ(offsets, "012344");
  while (piece.cluster_index) ASSERT_TRUE(TTF_GetPreviousTextSubString(text_, &piece, &piece));
  // Stepping back from the first cluster gives an empty piece at the start rather than an error.
  ASSERT_TRUE(TTF_GetPreviousTextSubString(text_, &piece, &piece));
  EXPECT_EQ(Print(piece), "0+0/0 1,0 0x10 > text line");

  piece = At(2);
  TTF_SetTextString(text_, "\u05D0\u05D1", 0);
  TTF_UpdateText(text_);
  // The old piece was cluster 2 at offset 2. In the new text, with two bytes for each letter,
  // cluster 2 is at offset 4, and so the piece is recognized as old.
  EXPECT_FALSE(TTF_GetNextTextSubString(text_, &piece, &piece));
  EXPECT_STREQ(VYR_GetError(), "Stale substring");
  piece.cluster_index = 99;
  EXPECT_FALSE(TTF_GetPreviousTextSubString(text_, &piece, &piece));
  EXPECT_STREQ(VYR_GetError(), "Cluster index out of range");
}

TEST_F(Texts, EditsCountBytesFromBothEnds) {
  struct Edit {
    char kind;
    int offset;
    const char *string;
    int length;
    const char *result;
  };
  // The edits build on one another, each starting from the result above it. A length of 0 means
  // the whole string when setting or inserting. Negative offsets count from one behind the end: -1
  // is the end itself, so deleting from -2 takes only the last byte. Offsets too far out are moved
  // to the nearer end.
  for (const Edit &edit : {Edit{'s', 0, "abcdef", 3, "abc"},
                           {'i', -1, "de", 0, "abcde"},
                           {'i', 1, "XY", 1, "aXbcde"},
                           {'i', -99, "<", 0, "<aXbcde"},
                           {'i', 99, ">", 0, "<aXbcde>"},
                           {'i', 0, "", 0, "<aXbcde>"},
                           {'d', 0, "", 1, "aXbcde>"},
                           {'d', -2, "", 99, "aXbcde"},
                           {'d', 1, "", 1, "abcde"},
                           {'d', 5, "", 1, "abcde"},
                           {'d', 3, "", 100, "abc"},
                           {'d', 0, "", -1, nullptr},
                           {'d', 0, "", -1, nullptr},
                           {'i', 7, "new", 0, "new"},
                           {'i', 1, "X\0Y", 3, "nXew"},
                           {'s', 0, nullptr, 7, nullptr}}) {
    // The lengths go on as they are. For "X\0Y" 3 is given, but the insertion stops at the zero
    // byte, and a text that has lost its last byte is a null pointer, not an empty string.
    bool done = edit.kind == 's'   ? TTF_SetTextString(text_, edit.string, size_t(edit.length))
                : edit.kind == 'i' ? TTF_InsertTextString(text_, edit.offset, edit.string, size_t(edit.length))
                                   : TTF_DeleteTextString(text_, edit.offset, edit.length);
    EXPECT_TRUE(done) << VYR_GetError();
    EXPECT_STREQ(text_->text, edit.result);
  }
  TTF_SetTextString(text_, "abcd", 0);
  // The source lies in the very string that is being changed, so it must be read correctly even if
  // that string moves or shifts: "bc" put behind the "a" of "abcd".
  EXPECT_TRUE(TTF_InsertTextString(text_, 1, text_->text + 1, 2));  // a piece of itself
  EXPECT_STREQ(text_->text, "abcbcd");
}

TEST_F(Texts, EmptyOnesHaveAPlaceForTheCursor) {
  // Starts with values that can't be the result, so that zeros show they were written.
  int w = 7, h = 7;
  EXPECT_TRUE(TTF_GetTextSize(text_, &w, &h));
  EXPECT_TRUE(!w && !h);
  // Any offset leads to the one empty piece, which has the font's height but no direction.
  EXPECT_EQ(Print(At(3)), "0+0/0 0,0 0x10 ?");
  TTF_SetFontSize(font_, 20);
  EXPECT_EQ(Print(At(0).rect), "0,0 0x20");
  EXPECT_EQ(Hit(5, 5), 0);
  // The text survives its font and is left without one. font_ is cleared so that the fixture
  // doesn't close it a second time.
  TTF_CloseFont(font_);
  font_ = nullptr;
  EXPECT_EQ(TTF_GetTextFont(text_), nullptr);
  TTF_SetTextString(text_, "abc", 0);
  // The string is set, but without a font even the cursor has no height.
  EXPECT_EQ(Print(At(2)), "0+0/0 0,0 0x0 ?");  // nothing to lay it out with
  EXPECT_EQ(TTF_GetTextDirection(text_), TTF_DIRECTION_INVALID);
  EXPECT_STREQ(VYR_GetError(), "Parameter 'font' is invalid");
}

// They once could neither be drawn nor edited.
TEST_F(Texts, MayBeInvisible) {
  TTF_SetTextString(text_, "\u200C", 0);  // what joins or parts letters has no width
  // Goes through the layout with and without a limit.
  for (int width : {0, 20}) {
    TTF_SetTextWrapWidth(text_, width);
    EXPECT_TRUE(TTF_UpdateText(text_)) << VYR_GetError();
    // The character has no width but keeps its three bytes, so the end is at 3 and both places can
    // be reached.
    EXPECT_EQ(At(0).length, 3);
    EXPECT_EQ(At(3).offset, 3);
  }
}

TEST_F(Texts, ColorsAreRoundedAndCut) {
  TTF_SetTextColorFloat(text_, 1.5f, -0.2f, 0.5f, 1);
  uint8_t r, g, b, a;
  // Bytes are cut to 0 and 255 and rounded: 0.5 * 255 = 127.5 becomes 128. The float keeps the 1.5
  // that was set, as checked below.
  EXPECT_TRUE(TTF_GetTextColor(text_, &r, &g, &b, &a));
  EXPECT_TRUE(r == 255 && g == 0 && b == 128 && a == 255);
  float red;
  EXPECT_TRUE(TTF_GetTextColorFloat(text_, &red, nullptr, nullptr, nullptr));
  EXPECT_EQ(red, 1.5f);
  EXPECT_FALSE(TTF_GetTextColor(nullptr, &r, &g, nullptr, nullptr));
  // Even when the call fails the colour is filled in, with white.
  EXPECT_TRUE(r == 255 && g == 255);
}

TEST(TextMemory, EveryLackOfItIsReported) {
  // Built outside the closure, so its own memory isn't part of what is tried.
  BlockFont latin(u"abc");
  SweepAllocations([&] {
    bool done = TTF_Init();
    TTF_Font *font = done ? latin.Open() : nullptr;
    TTF_Text *text = font ? TTF_CreateText(nullptr, font, "abc \u05D0 cba", 0) : nullptr;
    int count;
    if (text && !TTF_UpdateText(text)) {
      // It is over when there is memory again. Layouts once kept failing.
      const bool once = sweep::allocator.first == sweep::allocator.last;
      // Each string is one letter longer than the last, so every round needs a new layout.
      for (int i = 0; once && i < 9; ++i) {
        TTF_SetTextString(text, std::string(size_t(i + 1), 'a').c_str(), 0);
        EXPECT_TRUE(TTF_UpdateText(text)) << VYR_GetError();
      }
      TTF_DestroyText(text);
      // Cleared because the text is destroyed again further down, and so that the steps below are
      // skipped.
      text = nullptr;
    }
    // The steps stop at the first failure, and whatever had been made by then is released below.
    done = text && TTF_SetTextWrapWidth(text, 20) && TTF_UpdateText(text) && TTF_AppendTextString(text, "cab", 0);
    TTF_SubString **pieces = done ? TTF_GetTextSubStringsForRange(text, 0, -1, &count) : nullptr;
    VYR_FreeMemory(pieces);
    TTF_DestroyText(text);
    TTF_CloseFont(font);
    TTF_Quit();
    return pieces != nullptr;
  });
}

// Where a line of Hebrew or Arabic broke once depended on how much of the text behind it was looked at.
TEST_F(Texts, BreakAfterEditsAsFreshOnes) {
  TTF_SetFontSize(font_, 11);  // 6.6 pixels a letter
  std::string paragraph;
  // Words of six letters with one space between them, two bytes for a letter and one for a space.
  for (int i = 0; i < 600; ++i) paragraph += i % 7 == 3 ? " " : "\u05D0";
  for (int width = 60; width < 100; ++width) {
    TTF_SetTextWrapWidth(text_, width);
    TTF_SetTextString(text_, (paragraph + "\n" + paragraph).c_str(), 0);
    ASSERT_TRUE(TTF_UpdateText(text_));
    // This is the first byte behind the line feed. The new letter shifts the second paragraph and
    // leaves the first as it was.
    TTF_InsertTextString(text_, int(paragraph.size()) + 1, "\u05D1", 0);
    TTF_Text *fresh = TTF_CreateText(nullptr, font_, text_->text, 0);
    TTF_SetTextWrapWidth(fresh, width);
    TTF_SubString line, fresh_line;
    // The number of lines isn't known until the fresh text is laid out, which the first query
    // does. Without "|| !i" the loop could end before it began.
    for (int i = 0; i < fresh->num_lines || !i; ++i) {
      ASSERT_TRUE(TTF_GetTextSubStringForLine(text_, i, &line) && TTF_GetTextSubStringForLine(fresh, i, &fresh_line));
      ASSERT_EQ(Print(line), Print(fresh_line)) << "width " << width;
    }
    TTF_DestroyText(fresh);
  }
}

// ---- Random changes

namespace {
// Three fonts that fall back on one another, and what was set in them.
class FontSet {
 public:
  static constexpr int kCount = 3;
  // The defaults are those of a font that was just opened, so assigning {} describes one. A skip
  // of 0 means that none was recorded.
  struct Settings {
    float size = 10;
    TTF_FontStyleFlags style = 0;
    int outline = 0, spacing = 0, skip = 0;
    TTF_HorizontalAlignment alignment = TTF_HORIZONTAL_ALIGN_LEFT;
    TTF_Direction direction = TTF_DIRECTION_INVALID;
    // Kept as numbers in the order they were added, so that a second set can link its own fonts in
    // the same way.
    std::vector<int> fallbacks;
  };

  // Takes over the settings of the other set but opens fonts of its own. Linking is a second pass,
  // as a font may fall back on one that is opened after it.
  explicit FontSet(const FontSet *like = nullptr) {
    if (like) std::copy(like->settings_, like->settings_ + kCount, settings_);
    for (int i = 0; i < kCount; ++i) Open(i);
    for (int i = 0; i < kCount; ++i) LinkFallbacks(i);
  }
  ~FontSet() {
    for (TTF_Font *font : fonts_) TTF_CloseFont(font);
  }

  TTF_Font *operator[](int index) const { return fonts_[index]; }
  // A font that isn't in the set gives kCount, so a glyph of a closed font shows up as "font 3".
  int IndexOf(TTF_Font *font) const { return int(std::find(fonts_, fonts_ + kCount, font) - fonts_); }

  // Returns the index of a font that was closed and opened again, or -1.
  int Change(std::mt19937 &random) {
    const int index = int(random() % kCount), value = int(random() % 16);
    TTF_Font *font = fonts_[index];
    Settings &set = settings_[index];
    int reopened = -1;
    switch (random() % 9) {
      case 0:
        // Whole sizes from 8 to 15.
        TTF_SetFontSize(font, set.size = float(8 + value / 2));
        break;
      case 1:
        TTF_SetFontStyle(font, set.style = TTF_FontStyleFlags(value));
        break;
      case 2:
        TTF_SetFontOutline(font, set.outline = value % 3);
        break;
      case 3:
        TTF_SetFontCharSpacing(font, set.spacing = value % 3);
        break;
      case 4:
        TTF_SetFontLineSkip(font, 10 + value);
        break;
      case 5:
        TTF_SetFontWrapAlignment(font, set.alignment = TTF_HorizontalAlignment(value % 3));
        break;
      case 6:
        // Half the time none, otherwise left to right or right to left.
        TTF_SetFontDirection(font, set.direction = TTF_Direction(value < 8 ? 0 : 4 + value % 2));
        break;
      case 7:
        ChangeFallback(index, value % kCount);
        break;
      default:
        TTF_CloseFont(font);
        // Closing a font takes it out of the lists of the others, and the records have to follow.
        for (Settings &user : settings_) std::erase(user.fallbacks, index);
        set = {};
        Open(index);
        reopened = index;
    }
    // A new size drops the distance that was set, so it is read back instead of being tracked. The
    // local pointer can't be used here: after the last case it is the closed font.
    set.skip = TTF_GetFontLineSkip(fonts_[index]);  // other settings change it, too
    return reopened;
  }

 private:
  // Adds the fallback if it is missing and removes it if it is there. Two fonts may fall back on
  // each other, but none is added to itself here.
  void ChangeFallback(int index, int other) {
    std::vector<int> &list = settings_[index].fallbacks;
    if (auto found = std::find(list.begin(), list.end(), other); found != list.end()) {
      list.erase(found);
      TTF_RemoveFallbackFont(fonts_[index], fonts_[other]);
    } else if (other != index) {
      list.push_back(other);
      TTF_AddFallbackFont(fonts_[index], fonts_[other]);
    }
  }
  void Open(int index) {
    const Settings &set = settings_[index];
    TTF_Font *font = fonts_[index] = files_[index].Open(set.size);
    TTF_SetFontStyle(font, set.style);
    TTF_SetFontOutline(font, set.outline);
    TTF_SetFontCharSpacing(font, set.spacing);
    TTF_SetFontWrapAlignment(font, set.alignment);
    TTF_SetFontDirection(font, set.direction);
    // Set last, after the settings that may change it. Fallbacks aren't linked here, since the
    // other fonts may not be open yet.
    if (set.skip) TTF_SetFontLineSkip(font, set.skip);
  }
  void LinkFallbacks(int index) {
    for (int other : settings_[index].fallbacks) TTF_AddFallbackFont(fonts_[index], fonts_[other]);
  }

  static const BlockFont files_[kCount];
  Settings settings_[kCount];
  TTF_Font *fonts_[kCount] = {};
};
// Some letters are in two files, such as "c" and "f", so the order of the fallbacks decides which
// font draws them. None has the "?", which tests the missing glyph.
const BlockFont FontSet::files_[] = {BlockFont(u"abcd"), BlockFont(u"cdef\u05D0\u05D1", 300),
                                     BlockFont(u"fgh\u05D1\u05D2", 500)};

std::string RandomString(std::mt19937 &random) {
  // The line feed is listed twice to come up twice as often.
  static const char *const kLetters[] = {"a", "b",  "c", "d",  "e",      "f",      "g",     "h",
                                         "?", "\n", " ", "\n", "\u05D0", "\u05D1", "\u05D2"};
  std::string string;
  // Up to 29 characters, and sometimes none.
  for (size_t left = random() % 30; left; --left) string += kLetters[random() % std::size(kLetters)];
  return string;
}

// All that a text shows, with its fonts as numbers.
std::string Describe(TTF_Text *text, const FontSet &fonts) {
  // The error stands in for the layout, so two texts that fail in the same way count as equal.
  if (!TTF_UpdateText(text)) return VYR_GetError();
  const TTF_TextState &state = *text->internal;
  std::string all =
      std::to_string(text->num_lines) + " lines, " + std::to_string(state.w) + "x" + std::to_string(state.h);
  for (int i = 0; i < state.num_clusters; ++i) all += "\n" + Print(state.clusters[i]);
  for (int i = 0; i < state.num_ops; ++i) {
    const TTF_TextDrawOp &op = state.ops[i];
    // Fonts are written as their numbers, because the same font has another address in a fresh
    // set.
    all += op.kind == TTF_DRAWOP_FILL ? "\nfill " + Print(op.fill.rect)
                                      : "\nglyph " + std::to_string(op.glyph.glyph_index) + " of font " +
                                            std::to_string(fonts.IndexOf(op.glyph.glyph_font)) + " from " +
                                            Print(op.glyph.src) + " to " + Print(op.glyph.dst);
  }
  return all;
}

class Drawing {
 public:
  Drawing() : surface_(VYR_CreateSurface(150, 100, VYR_PIXELFORMAT_ARGB8888)) {}
  ~Drawing() { VYR_DestroySurface(surface_); }
  std::string Of(TTF_Text *text) {
    // Cleared each time, or the picture of the text before would show through.
    VYR_FillSurfaceRect(surface_, nullptr, 0);
    EXPECT_TRUE(TTF_DrawSurfaceText(text, 5, 5, surface_)) << VYR_GetError();
    // Copies all rows with their length given, as the pixels contain zero bytes and the next
    // drawing overwrites them.
    return {static_cast<char *>(surface_->pixels), size_t(surface_->pitch * surface_->h)};
  }

 private:
  VYR_Surface *surface_;
};
}  // namespace

// Texts once kept glyphs of closed fonts, places from before a change of a font that theirs fell back on, and the width
// of slanted glyphs when a line raised the font.
TEST(TextChanges, EqualFreshOnesAfterEveryChange) {
  FontLibrary library;
  // A fixed seed, so that a failure comes back at the same change.
  std::mt19937 random(1);
  FontSet fonts;
  std::optional<FontSet> fresh_fonts;  // as these are now
  Drawing drawing;
  TTF_TextEngine *engine = TTF_CreateSurfaceTextEngine();
  struct Held {
    TTF_Text *text;
    // The number of the text's font, needed to find its twin in the fresh set and to replace it
    // when it is reopened.
    int font;
  } held[6];
  for (int i = 0; i < 6; ++i) held[i] = {TTF_CreateText(engine, fonts[i % 3], nullptr, 0), i % 3};

  // Stops at the first difference, as those that follow would mostly repeat it.
  for (int change = 0; change < 10000 && !testing::Test::HasFailure(); ++change) {
    Held &edited = held[random() % std::size(held)];
    const std::string string = RandomString(random);
    // From -15 to 44, so that offsets before the start and behind the end occur as well.
    const int place = int(random() % 60) - 15;
    switch (random() % 8) {
      case 0:
        TTF_SetTextString(edited.text, string.c_str(), 0);
        break;
      case 1:
        TTF_InsertTextString(edited.text, place, string.c_str(), 0);
        break;
      case 2:
        TTF_AppendTextString(edited.text, string.c_str(), 0);
        break;
      case 3:
        // Odd places delete up to the end, even ones two bytes. Offsets count bytes, so a Hebrew
        // letter may be cut in half.
        TTF_DeleteTextString(edited.text, place, place % 2 ? -1 : 2);
        break;
      case 4:
        TTF_SetTextWrapWidth(edited.text, place > 40 ? INT_MAX : int(random() % 60));
        break;
      case 5:
        // Remainders of negative numbers aren't positive in C++: -14 % 3 is -2, which would be no
        // index, so those take font 0.
        TTF_SetTextFont(edited.text, fonts[edited.font = place % 3 < 0 ? 0 : place % 3]);
        break;
      case 6:  // sometimes out of reach: what comes after a failure starts anew
        TTF_SetTextPosition(edited.text, place > 40 ? INT_MAX : std::max(place, 0), std::max(place, 0) / 2);
        break;
      default:
        // The fresh fonts no longer match after this. They are opened again only when a font has
        // changed, not for each edit of a text.
        fresh_fonts.reset();
        // Texts of a closed font have none, so they are given the one that was opened in its
        // place.
        if (int reopened = fonts.Change(random); reopened >= 0) {
          for (Held &text : held)
            if (text.font == reopened) TTF_SetTextFont(text.text, fonts[reopened]);
        }
    }
    // Often another text than the edited one, so several changes may pile up before a text is laid
    // out again.
    const Held &checked = held[random() % std::size(held)];
    if (!fresh_fonts) fresh_fonts.emplace(&fonts);
    const bool draws = change % 5 == 0;
    TTF_TextEngine *fresh_engine = draws ? TTF_CreateSurfaceTextEngine() : nullptr;
    TTF_Text *fresh = TTF_CreateText(fresh_engine, (*fresh_fonts)[checked.font], checked.text->text, 0);
    int x, y, width;
    TTF_GetTextPosition(checked.text, &x, &y);
    TTF_GetTextWrapWidth(checked.text, &width);
    TTF_SetTextPosition(fresh, x, y);
    TTF_SetTextWrapWidth(fresh, width);
    const std::string expected = Describe(fresh, *fresh_fonts);
    EXPECT_EQ(Describe(checked.text, fonts), expected) << "change " << change << " of \"" << fresh->text << '"';
    // A text that can't be laid out has nothing to draw, and its error was compared above.
    if (draws && TTF_UpdateText(fresh)) {
      // Compared as a plain condition, because EXPECT_EQ would print 60,000 bytes of each picture.
      EXPECT_TRUE(drawing.Of(checked.text) == drawing.Of(fresh)) << "another picture after change " << change;
    }
    // The text goes before the engine that it was made with, here and at the end.
    TTF_DestroyText(fresh);
    TTF_DestroySurfaceTextEngine(fresh_engine);
  }
  for (Held &text : held) TTF_DestroyText(text.text);
  TTF_DestroySurfaceTextEngine(engine);
}
