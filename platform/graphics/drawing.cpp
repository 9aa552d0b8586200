/*
 * Draws text, filled areas and frames into a bitmap's pixels, cut to the clip of the canvas and to
 * the bitmap. PlaceLetters decodes UTF-8, lets Arrange shape and order the letters, and gives them
 * their left and right sides; it returns them in the order of the text, so that their byte offsets
 * can cut the string. Drawing, measuring, shortening and wrapping share these places and therefore
 * agree. FindGlyph takes pictures from the built-in table, then from the host's fonts, and at last
 * falls back to a box.
 */
#include "platform/graphics/drawing.h"

#include <fribidi.h>

#include <iterator>
#include <numeric>

#include "platform/charsets/inside.h"

inline namespace morphos {
namespace {
struct Letter {
  uint16_t character;
  int8_t advance, left, top;
  uint8_t width, height;
  uint32_t start;
};
#include "platform/graphics/font.inc"

constexpr int kBaseLine = 12, kHostSize = 13;

// Marks that join, part or turn what stands beside them, or choose its colours.
bool IsInvisible(uint32_t c) {
  return (c >= 0x200B && c <= 0x200F) || (c >= 0x202A && c <= 0x202E) || (c >= 0x2060 && c <= 0x206F) ||
         (c >= 0xFE00 && c <= 0xFE0F) || c == 0xFEFF;
}

Glyph FindGlyph(uint32_t character) {
  // An empty glyph: it takes no room and draws nothing.
  if (IsInvisible(character)) return {};
  if (character < ' ') character = ' ';
  // A binary search, so kLetters has to be sorted by character.
  auto *letter = std::lower_bound(std::begin(kLetters), std::end(kLetters), character,
                                  [](const Letter &each, uint32_t wanted) { return each.character < wanted; });
  if (letter != std::end(kLetters) && letter->character == character)
    return {letter->advance, letter->left,   letter->top,
            letter->width,   letter->height, {kLetterPixels + letter->start, size_t(letter->width) * letter->height}};
  if (const Glyph *glyph = FindHostGlyph(character, kHostSize)) return *glyph;
  static constexpr char kBox[] = "FFFFFFFF00000FF00000FF00000FF00000FF00000FF00000FF00000FFFFFFFF";
  return {9, 1, 9, 7, 9, {kBox, 63}};
}

// The digit must be hexadecimal in capitals: '7' gives 7 and 'C' gives 12.
uint32_t Alpha(char digit) { return uint32_t(digit <= '9' ? digit - '0' : digit - 'A' + 10); }

void DrawGlyph(const Canvas &canvas, int x, int y, const Glyph &glyph, uint32_t color) {
  Area box = {x, y, x + glyph.width, y + glyph.height};
  Area area = Intersect(Intersect(box, canvas.clip), Whole(canvas.bitmap));
  for (int row = area.top; row < area.bottom; ++row)
    for (int column = area.left; column < area.right; ++column) {
      uint32_t alpha = Alpha(glyph.pixels[size_t((row - y) * glyph.width + column - x)]);
      uint32_t *pixel = PixelAt(canvas.bitmap, column, row);
      // Stretches 0 to 15 over 0 to 256: 15 gives 256 and 8 gives 136. A zero leaves the pixel
      // alone.
      if (alpha) *pixel = Mix(*pixel, color, alpha * 256 / 15);
    }
}

// Scripts without spaces break between any two characters.
bool BreaksAnywhere(uint32_t character) { return character >= 0x2E80 && (character < 0xFB00 || character >= 0xFF00); }

int WidthOf(const PlacedLetter &letter) { return letter.right - letter.left; }

// The first letter, from this one on, that belongs on the next line.
size_t FindBreak(const std::vector<PlacedLetter> &letters, size_t first, int width) {
  // With letters 4 wide and a width of 14, "ab cd" overflows at c, so end is 3; the search back
  // finds the space before it and the next line starts with c.
  size_t end = first;
  while (end < letters.size() && (width -= WidthOf(letters[end])) >= 0) ++end;
  // This may be first itself, if a space doesn't fit; WrapString skips spaces afterwards and so
  // still moves on.
  if (end == letters.size() || letters[end].character == ' ') return end;
  for (size_t i = end; i > first; --i)
    if (letters[i - 1].character == ' ' || BreaksAnywhere(letters[i - 1].character)) return i;
  return std::max(end, first + 1);  // at least one, even if it doesn't fit
}

// Gives the letters their forms, and tells their order from left to right.
std::vector<int> Arrange(std::vector<PlacedLetter> *letters) {
  const int count = int(letters->size());
  std::vector<int> order(letters->size());
  std::iota(order.begin(), order.end(), 0);
  auto is_plain = [](const PlacedLetter &letter) { return letter.character < 0x590; };  // before Hebrew
  // Such text runs from left to right and needs no joined forms, so the order of the text will do.
  if (std::all_of(letters->begin(), letters->end(), is_plain)) return order;
  std::vector<FriBidiChar> text, shown(letters->size());
  std::vector<FriBidiLevel> levels(letters->size());
  for (const PlacedLetter &letter : *letters) text.push_back(letter.character);
  FriBidiParType side = FRIBIDI_PAR_ON;  // that of the first letter
  if (!fribidi_log2vis(text.data(), count, &side, shown.data(), nullptr, order.data(), levels.data())) return order;
  for (size_t i = 0; i < order.size(); ++i) {
    // Both shown and order go by the place on the screen, but levels by the place in the text,
    // hence the way through order[i].
    PlacedLetter &letter = (*letters)[size_t(order[i])];
    letter.character = shown[i];
    letter.leftwards = FRIBIDI_LEVEL_IS_RTL(levels[size_t(order[i])]);
  }
  return order;
}
}  // namespace

void FillArea(const Canvas &canvas, const Area &wanted, uint32_t color) {
  Area area = Intersect(Intersect(wanted, canvas.clip), Whole(canvas.bitmap));
  for (int y = area.top; y < area.bottom && area.left < area.right; ++y)
    std::fill_n(PixelAt(canvas.bitmap, area.left, y), area.Width(), color);
}

void DrawFrame(const Canvas &canvas, const Area &a, uint32_t light, uint32_t dark) {
  FillArea(canvas, {a.left, a.top, a.right, a.top + 1}, light);
  FillArea(canvas, {a.left, a.top, a.left + 1, a.bottom}, light);
  // The dark sides come last and so own the corners at the left bottom and right top.
  FillArea(canvas, {a.left, a.bottom - 1, a.right, a.bottom}, dark);
  FillArea(canvas, {a.right - 1, a.top, a.right, a.bottom}, dark);
}

std::vector<PlacedLetter> PlaceLetters(std::string_view text) {
  std::vector<PlacedLetter> letters;
  for (std::string_view rest = text; !rest.empty();) {
    // Offsets in bytes, not letters: a character of two bytes at the beginning gets start 0 and
    // end 2.
    size_t start = text.size() - rest.size();
    uint32_t character = NextUtf8(&rest);
    letters.push_back({start, text.size() - rest.size(), character, false, 0, 0});
  }
  int x = 0, last = 0;  // last: the left side of the last letter that takes room
  // Goes from left to right on the screen, while the letters themselves stay in the order of the
  // text.
  for (int place : Arrange(&letters)) {
    PlacedLetter &letter = letters[size_t(place)];
    const Glyph glyph = FindGlyph(letter.character);
    if (glyph.advance) last = x;
    // Such a sign stands over the letter before it: after one at 20 with an advance of 8, x is 28
    // but the sign goes to 20.
    const bool is_vowel_sign = letter.leftwards && glyph.width && !glyph.advance;  // fonts draw it from there
    letter.left = is_vowel_sign ? last : x;
    letter.right = letter.left + glyph.advance;
    x += glyph.advance;
  }
  return letters;
}

void DrawString(const Canvas &canvas, int x, int y, std::string_view text, uint32_t color) {
  for (const PlacedLetter &letter : PlaceLetters(text)) {
    Glyph glyph = FindGlyph(letter.character);
    // y is the top of the line, and glyph.top counts upwards from the base line: a top of 9 begins
    // 3 pixels below y.
    DrawGlyph(canvas, x + letter.left + glyph.left, y + kBaseLine - glyph.top, glyph, color);
  }
}

int StringWidth(std::string_view text) {
  int width = 0;
  for (const PlacedLetter &letter : PlaceLetters(text)) width += WidthOf(letter);
  return width;
}

std::string ShortenString(std::string_view text, int width) {
  if (StringWidth(text) <= width) return std::string(text);
  constexpr char kEllipsis[] = "\u2026";
  width -= StringWidth(kEllipsis);
  size_t length = 0;
  for (const PlacedLetter &letter : PlaceLetters(text)) {
    // Cuts from the end of the text, also for text that runs leftwards. If not even the ellipsis
    // fits, width is negative already and the ellipsis is returned alone.
    if ((width -= WidthOf(letter)) < 0) break;
    length = letter.end;
  }
  return std::string(text.substr(0, length)) + kEllipsis;
}

bool BeginsOnTheRight(std::string_view text) {
  while (!text.empty()) {
    // Digits, spaces and signs aren't strong, so "12" before a Hebrew word doesn't decide the
    // side.
    FriBidiCharType type = fribidi_get_bidi_type(NextUtf8(&text));
    if (FRIBIDI_IS_STRONG(type)) return FRIBIDI_IS_RTL(type);
  }
  return false;
}

std::vector<std::string> WrapString(std::string_view text, int width) {
  std::vector<std::string> lines;
  for (;;) {
    std::string_view paragraph = text.substr(0, text.find('\n'));
    std::vector<PlacedLetter> letters = PlaceLetters(paragraph);
    auto start = [&](size_t letter) { return letter < letters.size() ? letters[letter].start : paragraph.size(); };
    // Lines are drawn one by one later, and a line that happens to begin with Latin letters would
    // otherwise change sides; the mark in front settles the direction for Arrange.
    const char *side = BeginsOnTheRight(paragraph) ? "\u200F" : "";  // an invisible letter
    size_t first = 0;
    // Runs at least once, so an empty paragraph gives an empty line: "a\n\nb" becomes three lines.
    do {
      size_t end = FindBreak(letters, first, width);
      lines.push_back(side + std::string(paragraph.substr(start(first), start(end) - start(first))));
      while (end < letters.size() && letters[end].character == ' ') ++end;
      first = end;
    } while (first < letters.size());
    // Without a line break left, the paragraph is the whole rest. A break at the very end leaves
    // an empty rest, which gives one more line.
    if (paragraph.size() == text.size()) return lines;
    text.remove_prefix(paragraph.size() + 1);
  }
}
}  // namespace morphos
