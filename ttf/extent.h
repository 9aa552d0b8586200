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

// The box around the glyphs of a line.
struct LineExtent {
  int left, top, bottom;  // downwards from the line's top
  int width;              // with outlines
};

// The line may end before some byte of the text: what remains moves together, as it would on a line of its own.
LineExtent MeasureLine(const TTF_Font *font, const TTF_GlyphPositions &positions, Margin margin, int end = INT_MAX);

// How many of a line's bytes fit into a width: all of them, or those before the first cluster that doesn't.
int FindFitting(const TTF_Font *font, const TTF_GlyphPositions &positions, Margin margin, int length, int width);
