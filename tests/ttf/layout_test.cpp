// How large texts are, how much of them fits, and where lines break.
#include <gtest/gtest.h>
#include <malloc.h>
#include <vyr3/error.h>

#include <random>
#include <string>

#include "block_font.h"

namespace {
struct Layouts : testing::Test {
  FontLibrary library;
  BlockFont letters{u"abcdefgh\u00E4\u05D0\u05D1\u05D2"};
  TTF_Font *font = letters.Open();  // 6 pixels for each letter and space
};
}  // namespace

TEST_F(Layouts, HaveASize) {
  struct Case {
    const char *text;
    size_t length;
    int width, height;
  };
  for (auto [text, length, width, height] :
       {Case{"", 0, 0, 10}, Case{"a", 0, 6, 10}, Case{"ab cd", 0, 30, 10}, Case{"ab cd", 2, 12, 10},
        Case{"  \u05D0\u05D1", 0, 24, 10}}) {  // blanks at the right end are part of it
    int w, h;
    EXPECT_TRUE(TTF_GetStringSize(font, text, length, &w, &h));
    EXPECT_EQ(w, width) << text;
    EXPECT_EQ(h, height) << text;
  }
  TTF_SetFontOutline(font, 2);
  TTF_SetFontCharSpacing(font, 1);
  int w, h;
  EXPECT_TRUE(TTF_GetStringSize(font, "ab", 0, &w, &h));
  EXPECT_EQ(w, 18);
  EXPECT_EQ(h, 14);
  EXPECT_FALSE(TTF_GetStringSize(font, nullptr, 0, &w, &h));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'text' is invalid");
}

// A font once kept 40 bytes and more for each letter of the longest line that it had measured.
TEST_F(Layouts, GiveTheMemoryOfLongLinesBack) {
  auto used = [] { return mallinfo2().uordblks + mallinfo2().hblkhd; };
  auto measure = [this](size_t length) {
    int w;
    for (char last : {'a', 'b', 'c', 'd', 'e', 'f', 'g', 'h'}) {
      EXPECT_TRUE(TTF_GetStringSize(font, (std::string(length, 'a') + last).c_str(), 0, &w, nullptr));
      EXPECT_EQ(size_t(w), 6 * (length + 1));
    }
  };
  measure(10);
  const size_t before = used();
  measure(50'000);
  measure(10);
  EXPECT_LT(used(), before + 1'000'000);
}

// Letters once kept the places that they had with the hinting before.
TEST_F(Layouts, FollowTheHinting) {
  TTF_SetFontSize(font, 12);  // 7.2 pixels a letter; hinted ones take whole pixels
  for (auto [hinting, width] : {std::pair{TTF_HINTING_NONE, 57}, {TTF_HINTING_NORMAL, 56}, {TTF_HINTING_NONE, 57}}) {
    int w;
    TTF_SetFontHinting(font, hinting);
    EXPECT_TRUE(TTF_GetStringSize(font, "abcdefgh", 0, &w, nullptr));
    EXPECT_EQ(w, width) << hinting;
  }
}

TEST_F(Layouts, TellHowMuchFits) {
  struct Case {
    const char *text;
    int limit;
    size_t length;
    int width;
  };
  for (auto [text, limit, length, width] :
       {Case{"abcd", 13, 2, 12}, Case{"abcd", 12, 2, 12}, Case{"abcd", 0, 4, 24}, Case{"abcd", 24, 4, 24},
        Case{"abcd", 3, 0, 0}, Case{"\u00E4\u00E4b", 12, 4, 12}, Case{"\u05D0\u05D1\u05D2", 11, 4, 11},
        Case{"ab\u05D0\u05D1\u05D2", 20, 4, 18}}) {  // in the order of the text, not as it is seen
    int measured;
    size_t fitting;
    EXPECT_TRUE(TTF_MeasureString(font, text, 0, limit, &measured, &fitting));
    EXPECT_EQ(fitting, length) << text << " in " << limit;
    EXPECT_EQ(measured, width) << text << " in " << limit;
  }
}

// Hebrew labels once broke at their own width, or lost a part of a number at the edge.
TEST_F(Layouts, FitIntoTheirOwnWidth) {
  BlockFont characters(u"ab12\u05D0\u05D1\u05D2");
  font = characters.Open();
  for (int size = 8; size < 30; ++size) {
    TTF_SetFontSize(font, float(size));
    for (const std::string text :
         {"ab ab", "\u05D0\u05D1 \u05D2", "12 \u05D0\u05D1", "\u05D0 12 ab", "ab \u05D0\u05D1 12"}) {
      for (size_t length = text.size(); length != std::string::npos; length = text.rfind(' ', length - 1)) {
        int width, height, measured;
        size_t fitting;
        ASSERT_TRUE(TTF_GetStringSize(font, text.c_str(), length, &width, nullptr));
        EXPECT_TRUE(TTF_MeasureString(font, text.c_str(), 0, width, &measured, &fitting));
        EXPECT_EQ(fitting, length) << text << " at " << size;
        EXPECT_EQ(measured, width) << text << " at " << size;
        EXPECT_TRUE(TTF_GetStringSizeWrapped(font, text.c_str(), length, width, nullptr, &height));
        EXPECT_EQ(height, TTF_GetFontLineSkip(font)) << text << " at " << size;
      }
    }
  }
}

TEST_F(Layouts, HaveASizeWhenWrapped) {
  struct Case {
    const char *text;
    int limit, width, height;
  };
  const Case cases[] = {
      {"ab", 0, 12, 12},          {"ab\nabc\r\na", 0, 18, 36}, {"ab\n\nab", 0, 12, 36}, {"ab cd ef", 35, 35, 24},
      {"ab cd ef", 17, 17, 36},   {"abcd", 12, 12, 24},        {"ab", 30, 12, 12},      {"ab cd\nef", 30, 30, 24},
      {"ab      cd", 12, 12, 24}, {"ab\n", 0, 12, 12},         {"\n", 0, 1, 12},
  };
  int w, h;
  for (auto [text, limit, width, height] : cases) {
    EXPECT_TRUE(TTF_GetStringSizeWrapped(font, text, 0, limit, &w, &h));
    EXPECT_EQ(w, width) << text << " in " << limit;
    EXPECT_EQ(h, height) << text << " in " << limit;
  }
  TTF_SetFontWrapAlignment(font, TTF_HORIZONTAL_ALIGN_RIGHT);
  EXPECT_TRUE(TTF_GetStringSizeWrapped(font, "ab", 0, 30, &w, &h));
  EXPECT_EQ(w, 30);
  EXPECT_FALSE(TTF_GetStringSizeWrapped(font, "", 0, 30, &w, &h));
  EXPECT_STREQ(VYR_GetError(), "Text has zero width");
  EXPECT_FALSE(TTF_GetStringSizeWrapped(font, "a", 0, -1, &w, &h));
}

// Where lines begin when each character is a cell and so many go into a line.
static std::vector<int> BreakCells(const std::u32string &text, size_t cells) {
  std::vector<int> starts;
  for (size_t at = 0, line_feed; at < text.size();) {
    while (at && text[at - 1] != '\n' && at < text.size() && text[at] == ' ') ++at;
    if (at == text.size()) break;
    starts.push_back(int(at));
    line_feed = std::min(text.find('\n', at), text.size());
    size_t blank = text.substr(0, at + cells).rfind(' ');
    if (line_feed <= at + cells) {
      at = line_feed + 1;
    } else {
      at = blank != std::string::npos && blank >= at ? blank + 1 : at + cells;
    }
  }
  return starts;
}

// If each line looked at all of the rest, this would take very long.
TEST_F(Layouts, BreakLongTexts) {
  std::minstd_rand random(7);
  std::u32string characters;
  std::string text;
  std::vector<int> places;  // of the characters, in bytes
  for (int i = 0; i < 40000; ++i) {
    unsigned dice = random() % 1000;
    char32_t character = dice < 1 ? '\n' : dice < 150 && i > 20000 ? ' ' : dice < 200 ? U'\u00E4' : 'a' + dice % 8;
    characters += character;
    places.push_back(int(text.size()));
    text += character == U'\u00E4' ? std::string("\u00E4") : std::string(1, char(character));
  }
  TTF_Text *object = TTF_CreateText(nullptr, font, text.c_str(), 0);
  TTF_SetTextWrapWidth(object, 305);
  ASSERT_TRUE(TTF_UpdateText(object)) << VYR_GetError();
  std::vector<int> starts = BreakCells(characters, 50);
  ASSERT_EQ(object->num_lines, int(starts.size()));
  for (size_t line = 0; line < starts.size(); ++line) {
    TTF_SubString found;
    EXPECT_TRUE(TTF_GetTextSubStringForLine(object, int(line), &found));
    ASSERT_EQ(found.offset, places[size_t(starts[line])]) << "line " << line;
  }
  TTF_DestroyText(object);
}
