// Areas, frames and texts in the pixels of windows and screens. Drawing happens under pixels_lock; any thread may
// measure texts at any time.
//
// Texts are UTF-8. The layer has its own letters for Latin, Greek, Cyrillic and the usual signs; others come from the
// machine's fonts, and are a box where it has none. Hebrew and Arabic run from right to left, and Arabic letters join.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "platform/graphics/graphics_p.h"

inline namespace morphos {

struct Canvas {
  const BitMap *bitmap;
  Area clip;
};
void FillArea(const Canvas &canvas, const Area &area, uint32_t color);
void DrawFrame(const Canvas &canvas, const Area &area, uint32_t light, uint32_t dark);  // one pixel inside the area

#pragma GCC visibility push(default)  // tests use them too
constexpr int kTextHeight = 15;
void DrawString(const Canvas &canvas, int x, int y, std::string_view text, uint32_t color);  // y: the line's top
int StringWidth(std::string_view text);
std::string ShortenString(std::string_view text, int width);  // what doesn't fit becomes an ellipsis
// Breaks at the ends of lines and between words, and within a word that is wider.
std::vector<std::string> WrapString(std::string_view text, int width);
bool BeginsOnTheRight(std::string_view text);  // as its first letter says, and all lines of a paragraph do

// A character of a text, and its place on the line.
struct PlacedLetter {
  size_t start, end;   // its bytes
  uint32_t character;  // in the form that it takes beside its neighbours
  bool leftwards;      // the next one stands on its left
  int left, right;
};
std::vector<PlacedLetter> PlaceLetters(std::string_view text);  // in the order of the text
#pragma GCC visibility pop

// A letter's picture: alpha from 0 to 15 a pixel.
struct Glyph {
  int advance = 0, left = 0, top = 0;  // top: above the base line
  int width = 0, height = 0;
  std::string_view pixels;
};
// From the machine's fonts, in pixels of this height. Null when none has it.
const Glyph *FindHostGlyph(uint32_t character, int size);

}  // namespace morphos
