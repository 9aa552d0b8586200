// Where the glyphs of a line are, how large it is, and where lines break. One thread a font. Positions and advances
// count 64ths of a pixel (26.6); boxes and extents are in pixels.
#pragma once
#include <vyr3_ttf.h>

#include "base/list.h"

// The box of a glyph's image: its left and top edges from the pen, top counted upwards.
struct GlyphBox {
  int left, top, width, rows;
};

struct TTF_GlyphPosition {
  TTF_Font *font;  // whose glyph it is: the font of the line, or one that it falls back on
  uint32_t index;
  GlyphBox box;
  int x_offset, y_offset, x_advance, y_advance;
  int x, y;         // of the pen, from the line's corner
  int cluster;      // the glyph stands for the bytes of the text from here
  int cluster_end;  // to here
  TTF_Direction direction;
};

// The glyphs of a line from left to right, or from top to bottom.
struct TTF_GlyphPositions {
  List<TTF_GlyphPosition> glyphs;
  bool leftwards = false;  // the line begins at its right end
};

inline bool IsVertical(TTF_Direction direction) {
  return direction == TTF_DIRECTION_TTB || direction == TTF_DIRECTION_BTT;
}

// A string to lay out, in bytes; 0 is an empty one. Direction and script may be 0: the text then says them itself.
struct TextRun {
  TTF_Font *font;
  const char *text;
  int length;
  TTF_Direction direction;
  uint32_t script;
  const uint8_t *levels = nullptr;  // of each byte, as bidi.h tells; null: as these bytes alone suggest
};

// Null with an error. It stays as it is until the font has laid out eight other strings, or changes.
const TTF_GlyphPositions *TTF_LayoutText(const TextRun &run);

struct TextExtent {
  int width, height;
  int top, bottom;                   // how far the glyphs reach, from the line's top downwards
  int x, y;                          // what to add to the glyphs' positions, so that all are inside
  const TTF_GlyphPositions *layout;  // as TTF_LayoutText gives it
};

// Images of distances have a margin around the glyph. Kept, it belongs to the line; cut, the line is as large as with
// other glyphs. Text objects cut it.
enum class Margin { kCut, kKept };
constexpr int kDistanceMargin = 8;  // on each side

// Checks library, font and text, too. False with an error.
bool TTF_GetTextExtent(const TextRun &run, Margin margin, TextExtent *extent);

struct TTF_TextLine {
  int start, length;       // bytes of the wrapped string
  int width, top, bottom;  // how far its glyphs reach; no width where horizontal lines are broken at one
};
struct Wrapping {
  int first_x;  // where the first line begins
  int width;    // 0: lines end at line feeds only
  bool trim;    // leaves out the blanks where lines were broken
  Margin margin;
};
struct WrappedText {
  List<TTF_TextLine> lines;
  int width = 0, height = 0;
};
// Lines of a wrapped text that changed. Before and behind them stand others, unless they reach to its start or end, and
// line feeds part them from these.
struct ChangedLines {
  size_t first = 0, end = 0;
  int longer = 0;  // bytes that the text has more than before
};
// False with an error, also when a whole string is 0 pixels wide; text objects may be. Lines that were wrapped in the
// same way before stay, but for the changed ones.
bool TTF_WrapText(const TextRun &run, const Wrapping &wrapping, WrappedText *wrapped, const ChangedLines &changed = {});

// A font keeps the memory that its lines took for the next ones, unless they were longer than this, in bytes.
constexpr int kLongestKept = 1 << 14;

// Where lines begin: below each other, or in vertical text each to the left of the one before.
VYR_Point PlaceLine(const TTF_Font *font, const WrappedText &wrapped, bool vertical, int line, int line_width);

class TextParts;

// The room above the first line, which all lines keep: they stay as far from each other. Columns need the most of any.
// False with an error.
bool FindRoomAbove(TextParts *parts, const WrappedText &wrapped, Margin margin, int *room);

// What a font has laid out last. Only TTF_LayoutText reads it.
struct LayoutCache {
  struct Entry {
    TTF_Direction direction;
    uint32_t script;
    List<char> text;
    List<uint8_t> levels;
    bool valid = false;
    TTF_GlyphPositions positions;
  };
  Entry entries[8];
  unsigned next = 0;
};
