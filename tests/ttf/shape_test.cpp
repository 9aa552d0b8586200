// Which glyphs a text becomes, and from which fonts they come.
#include <gtest/gtest.h>
#include <vyr3/error.h>
#include <vyr3_ttf/engine.h>

#include "block_font.h"

namespace {
struct Shapes : testing::Test {
  FontLibrary library;

  // A text's glyphs as an engine of an application's own gets them: font, index and offset of each.
  std::string GlyphsOf(TTF_Font *font, const char *string) {
    std::string glyphs;
    TTF_TextEngine engine = {sizeof engine, &glyphs};
    engine.CreateText = [](void *userdata, TTF_Text *text) {
      auto &glyphs = *static_cast<std::string *>(userdata);
      for (int i = 0; i < text->internal->num_ops; ++i) {
        const TTF_GlyphOperation &glyph = text->internal->ops[i].glyph;
        int size = int(TTF_GetFontSize(glyph.glyph_font));  // tells the fonts apart
        glyphs += (i ? " " : "") + std::to_string(size) + ":" + std::to_string(glyph.glyph_index) + "@" +
                  std::to_string(glyph.text_offset);
      }
      return true;
    };
    TTF_Text *text = TTF_CreateText(&engine, font, string, 0);
    EXPECT_TRUE(TTF_UpdateText(text)) << VYR_GetError();
    TTF_DestroyText(text);
    return glyphs;
  }
};
}  // namespace

// Glyph 0 is a missing one, 1 the space; the letters follow.
TEST_F(Shapes, TakeMissingGlyphsFromFallbacks) {
  BlockFont latin(u"ab"), greek(u"\u03B1\u03B2"), hebrew(u"\u05B8\u05D0\u05D1"), more(u"xz\u0301");
  TTF_Font *font = latin.Open(10), *second = greek.Open(11), *third = hebrew.Open(12), *fourth = more.Open(13);
  TTF_AddFallbackFont(font, second);
  TTF_AddFallbackFont(font, third);
  TTF_AddFallbackFont(second, fourth);  // reached by way of the second
  TTF_AddFallbackFont(fourth, font);    // and round again
  TTF_AddFallbackFont(third, fourth);
  const char *cases[][2] = {
      {"ab", "10:2@0 10:3@1"},
      {"a\tb", "10:2@0 10:3@2"},  // no box for the tab
      {"aαb", "10:2@0 11:2@1 10:3@3"},
      {"αβ", "11:2@0 11:3@2"},
      {"a\u05D0\u05D1", "10:2@0 12:4@3 12:3@1"},  // from right to left
      {"a\u05D0\u05B8", "10:2@0 12:2@1 12:3@1"},  // the point at the end isn't lost
      {"ax\u0301", "10:2@0 13:2@1 13:4@1"},       // a letter and its accent are from one font
      {"xαqz", "13:2@0 11:2@1 10:0@3 13:3@4"},    // what nobody has looks as in the first font
  };
  for (auto [text, glyphs] : cases) EXPECT_EQ(GlyphsOf(font, text), glyphs) << text;

  TTF_CloseFont(second);  // takes the fourth away, too, but for the third
  EXPECT_EQ(GlyphsOf(font, "aαx\u05D0"), "10:2@0 10:0@1 13:2@3 12:3@4");
  TTF_RemoveFallbackFont(font, third);
  EXPECT_EQ(GlyphsOf(font, "ax"), "10:2@0 10:0@1");
}

TEST_F(Shapes, FollowEveryChangeOfAFallback) {
  BlockFont latin(u"ab"), greek(u"α"), cyrillic(u"ж");
  TTF_Font *font = latin.Open(), *second = greek.Open(), *third = cyrillic.Open();
  auto width = [&] {
    int width = 0;
    TTF_GetStringSize(font, "aαж", 0, &width, nullptr);
    return width;
  };
  EXPECT_EQ(width(), 18);
  TTF_AddFallbackFont(font, second);
  TTF_AddFallbackFont(second, third);
  TTF_SetFontSize(third, 20);
  EXPECT_EQ(width(), 24);
  TTF_SetFontCharSpacing(third, 5);
  EXPECT_EQ(width(), 29);
  TTF_CloseFont(third);
  EXPECT_EQ(width(), 18);
  TTF_CloseFont(second);
  EXPECT_EQ(width(), 18);
}

TEST_F(Shapes, KernPairs) {
  using Font = BlockFont;
  std::string pairs = Font::Word(0) + Font::Word(1) + Font::Word(0) + Font::Word(20) + Font::Word(1) + Font::Word(1) +
                      Font::Word(6) + Font::Word(0) + Font::Word(0) + Font::Word(2) + Font::Word(3) + Font::Word(-200);
  BlockFont letters(u"ab", 400, {{"kern", pairs}});
  TTF_Font *font = letters.Open(30);
  int kerning, width;
  EXPECT_TRUE(TTF_GetGlyphKerning(font, 'a', 'b', &kerning));
  EXPECT_EQ(kerning, -6);
  EXPECT_TRUE(TTF_GetGlyphKerning(font, 0xFEFF, 'b', &kerning));
  EXPECT_EQ(kerning, 0);
  TTF_GetStringSize(font, "abab", 0, &width, nullptr);
  EXPECT_EQ(width, 60);
  TTF_SetFontKerning(font, false);
  TTF_GetStringSize(font, "abab", 0, &width, nullptr);
  EXPECT_EQ(width, 72);
}

// Accents once moved away from letters that were made bold or spaced.
TEST_F(Shapes, KeepAccentsOnWideLetters) {
  BlockFont letters(u"ab\u0301");
  TTF_Font *font = letters.Open();
  int plain, spaced;
  TTF_GetStringSize(font, "ab\u0301a", 0, &plain, nullptr);
  TTF_SetFontCharSpacing(font, 4);
  TTF_GetStringSize(font, "ab\u0301a", 0, &spaced, nullptr);
  EXPECT_EQ(spaced, plain + 12);
}

TEST_F(Shapes, FindEachOfManyCharacters) {
  std::u16string characters;
  for (char16_t i = 0; i < 1000; ++i) characters += char16_t(0x4E00 + 3 * i);
  BlockFont many(characters);
  TTF_Font *font = many.Open();
  for (int round = 0; round < 2; ++round) {  // asked of the file, then remembered
    for (uint32_t i = 0; i < 3000; ++i) ASSERT_EQ(TTF_FontHasGlyph(font, 0x4E00 + i), i % 3 == 0) << i;
  }
}

TEST_F(Shapes, NameScripts) {
  EXPECT_EQ(TTF_GetGlyphScript('a'), TTF_StringToTag("Latn"));
  EXPECT_EQ(TTF_GetGlyphScript(0x5D0), TTF_StringToTag("Hebr"));
}
