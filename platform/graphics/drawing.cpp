#include "platform/graphics/drawing.h"

#include <iterator>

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

Glyph FindGlyph(uint32_t character) {
  if (character < ' ') character = ' ';
  auto *letter = std::lower_bound(std::begin(kLetters), std::end(kLetters), character,
                                  [](const Letter &each, uint32_t wanted) { return each.character < wanted; });
  if (letter != std::end(kLetters) && letter->character == character)
    return {letter->advance, letter->left,   letter->top,
            letter->width,   letter->height, {kLetterPixels + letter->start, size_t(letter->width) * letter->height}};
  if (const Glyph *glyph = FindHostGlyph(character, kHostSize)) return *glyph;
  static constexpr char kBox[] = "FFFFFFFF00000FF00000FF00000FF00000FF00000FF00000FF00000FFFFFFFF";
  return {9, 1, 9, 7, 9, {kBox, 63}};
}

uint32_t Alpha(char digit) { return uint32_t(digit <= '9' ? digit - '0' : digit - 'A' + 10); }

void DrawGlyph(const Canvas &canvas, int x, int y, const Glyph &glyph, uint32_t color) {
  Area box = {x, y, x + glyph.width, y + glyph.height};
  Area area = Intersect(Intersect(box, canvas.clip), Whole(canvas.bitmap));
  for (int row = area.top; row < area.bottom; ++row)
    for (int column = area.left; column < area.right; ++column) {
      uint32_t alpha = Alpha(glyph.pixels[size_t((row - y) * glyph.width + column - x)]);
      uint32_t *pixel = PixelAt(canvas.bitmap, column, row);
      if (alpha) *pixel = Mix(*pixel, color, alpha * 256 / 15);
    }
}

// Scripts without spaces break between any two characters.
bool BreaksAnywhere(uint32_t character) { return character >= 0x2E80 && (character < 0xFB00 || character >= 0xFF00); }

// How much of a text that is wider belongs on the first line.
size_t FindBreak(std::string_view text, int width) {
  size_t fits = FitString(text, width);
  if (text[fits] == ' ') return fits;
  size_t best = 0;
  for (std::string_view rest = text.substr(0, fits); !rest.empty();) {
    uint32_t character = NextUtf8(&rest);
    if (character == ' ' || BreaksAnywhere(character)) best = fits - rest.size();
  }
  if (best) return best;
  if (fits) return fits;
  std::string_view rest = text;  // not even one character fits
  NextUtf8(&rest);
  return text.size() - rest.size();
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
  FillArea(canvas, {a.left, a.bottom - 1, a.right, a.bottom}, dark);
  FillArea(canvas, {a.right - 1, a.top, a.right, a.bottom}, dark);
}

void DrawString(const Canvas &canvas, int x, int y, std::string_view text, uint32_t color) {
  while (!text.empty() && x < canvas.clip.right) {
    Glyph glyph = FindGlyph(NextUtf8(&text));
    DrawGlyph(canvas, x + glyph.left, y + kBaseLine - glyph.top, glyph, color);
    x += glyph.advance;
  }
}

int StringWidth(std::string_view text) {
  int width = 0;
  while (!text.empty()) width += FindGlyph(NextUtf8(&text)).advance;
  return width;
}

size_t FitString(std::string_view text, int width) {
  std::string_view rest = text;
  while (!rest.empty()) {
    std::string_view next = rest;
    width -= FindGlyph(NextUtf8(&next)).advance;
    if (width < 0) break;
    rest = next;
  }
  return text.size() - rest.size();
}

std::string ShortenString(std::string_view text, int width) {
  if (FitString(text, width) == text.size()) return std::string(text);
  constexpr char kEllipsis[] = "\u2026";
  return std::string(text.substr(0, FitString(text, width - StringWidth(kEllipsis)))) + kEllipsis;
}

std::vector<std::string_view> WrapString(std::string_view text, int width) {
  std::vector<std::string_view> lines;
  for (;;) {
    std::string_view line = text.substr(0, text.find('\n'));
    size_t length = line.size();
    while (FitString(line, width) < line.size()) {
      size_t end = FindBreak(line, width);
      lines.push_back(line.substr(0, end));
      line.remove_prefix(end);
      while (!line.empty() && line.front() == ' ') line.remove_prefix(1);
    }
    lines.push_back(line);
    if (length == text.size()) return lines;
    text.remove_prefix(length + 1);
  }
}
}  // namespace morphos
