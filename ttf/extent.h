// How much room glyphs take. One thread a font.
#pragma once
#include <algorithm>
#include <climits>

#include "font.h"

inline int ClampToInt(int64_t value) { return int(std::clamp<int64_t>(value, INT_MIN, INT_MAX)); }

// Lays out a string without remembering it. False with an error.
bool LayoutGlyphs(const TextRun &run, TTF_GlyphPositions *positions);

// Checks what the application gave. False with an error.
bool RequireText(const TTF_Font *font, const char *text);
// The same, and fills in a run with the font's settings. A length of 0 is all of the text.
bool MakeRun(TTF_Font *font, const char *text, size_t length, TextRun *run);

// What images of distances have around the glyph, where it counts.
inline int MarginOf(const TTF_Font *font, Margin margin) {
  return font->sdf && margin == Margin::kKept ? kDistanceMargin : 0;
}

// Where a line begins in a text of some width.
inline int AlignLine(const TTF_Font *font, int text_width, int line_width) {
  int room = std::max(text_width - line_width, 0);
  return font->alignment == TTF_HORIZONTAL_ALIGN_RIGHT    ? room
         : font->alignment == TTF_HORIZONTAL_ALIGN_CENTER ? room / 2
                                                          : 0;
}

// The box around the glyphs of a line, which are added in the order of the text.
class LineExtent {
 public:
  LineExtent(const TTF_Font *font, const TTF_GlyphPositions &positions, Margin margin)
      : positions_(positions),
        outline_(font->outline),
        margin_(MarginOf(font, margin)),
        backward_(!positions.glyphs.Empty() && positions.glyphs[0].cluster != 0),
        pen_(backward_ ? positions.x_advance : 0),
        left_((pen_ + 63) >> 6),
        top_(font->sdf && !positions.glyphs.Empty() ? INT_MAX : 0),
        bottom_(font->height) {}

  // False behind the last one.
  bool Add() {
    const auto &glyphs = positions_.glyphs;
    if (added_ == glyphs.Count()) return false;
    const TTF_GlyphPosition &glyph = glyphs[backward_ ? glyphs.Count() - 1 - added_ : added_];
    ++added_;
    latest_ = &glyph;
    pen_ += backward_ ? -int64_t(glyph.x_advance) : glyph.x_advance;
    const int64_t x = int64_t(glyph.x >> 6) + glyph.box.left, y = int64_t(glyph.y >> 6) - glyph.box.top;
    const int wider = 2 * (margin_ - MarginOf(glyph.font, Margin::kKept));  // than its box
    left_ = std::min(left_, x);
    right_ = std::max(right_, x + glyph.box.width + wider);
    top_ = std::min(top_, y);
    bottom_ = std::max(bottom_, y + glyph.box.rows + wider);
    return true;
  }
  const TTF_GlyphPosition &Latest() const { return *latest_; }
  int Left() const { return ClampToInt(backward_ ? std::min<int64_t>(left_, 0) : left_); }
  int Top() const { return ClampToInt(top_); }  // downwards from the line's top, as the next
  int Bottom() const { return ClampToInt(bottom_); }
  int WidthSoFar() const { return WidthFrom(left_); }
  int Width() const { return WidthFrom(Left()); }  // when all are added

 private:
  int WidthFrom(int64_t left) const { return ClampToInt(std::max(pen_ >> 6, right_) - left + 2 * outline_); }

  const TTF_GlyphPositions &positions_;
  const TTF_GlyphPosition *latest_ = nullptr;
  size_t added_ = 0;
  int outline_, margin_;
  bool backward_;  // the text runs from right to left
  int64_t pen_;    // 26.6
  int64_t left_, right_ = 0, top_, bottom_;
};
