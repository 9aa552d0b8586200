// How texts of the system are laid out.
#include "platform/graphics/drawing.h"

#include <gtest/gtest.h>

namespace {
// What is seen, from left to right.
std::u32string Seen(std::string_view text) {
  std::vector<PlacedLetter> letters = PlaceLetters(text);
  std::stable_sort(letters.begin(), letters.end(), [](auto &a, auto &b) { return a.left < b.left; });
  std::u32string seen;
  for (const PlacedLetter &letter : letters)
    if (letter.left < letter.right) seen += char32_t(letter.character);
  return seen;
}

TEST(Drawing, TextsRunAsTheirScriptsDo) {
  const struct {
    const char *text;
    const char32_t *seen;
  } kCases[] = {
      {"", U""},
      {"Maße (1).txt", U"Maße (1).txt"},
      {"אבג (1)", U"(1) גבא"},
      {"Teil אבג.txt", U"Teil גבא.txt"},
      {"سلام", U"\uFEE1\uFEFC\uFEB3"},              // joined; two of them have one form
      {"می\u200Cدا", U"\uFE8D\uFEA9\uFBFD\uFEE3"},  // a mark parts them, and isn't seen
      {"\u2764\uFE0F", U"\u2764"},
  };
  for (auto &c : kCases) EXPECT_EQ(Seen(c.text), c.seen) << c.text;
}

// They once stood over the letter before.
TEST(Drawing, VowelSignsBelongToTheirLetters) {
  const std::vector<PlacedLetter> letters = PlaceLetters("בָּא");
  for (const PlacedLetter &sign : {letters[1], letters[2]})
    if (sign.left == sign.right) EXPECT_EQ(sign.left, letters[0].left);  // else there is no font, and it is a box
}

TEST(Drawing, WhatIsTooWideIsCutOrWrapped) {
  const std::string text = "אבג דהו";
  const int width = StringWidth(text);
  EXPECT_EQ(ShortenString(text, width), text);
  EXPECT_EQ(ShortenString(text, width - 1).substr(0, 4), "אב");
  EXPECT_LE(StringWidth(ShortenString(text, width - 1)), width - 1);
  using Lines = std::vector<std::string>;
  EXPECT_EQ(WrapString(text + "\n\n" + text, width), Lines({"\u200F" + text, "", "\u200F" + text}));
  EXPECT_EQ(WrapString(text, width - 1), Lines({"\u200Fאבג ", "\u200Fדהו"}));
  EXPECT_EQ(WrapString("漢字", 1), Lines({"漢", "字"}));
}
}  // namespace
