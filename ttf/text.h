// Text objects: a string, how it is to be laid out, and the result. <vyr3_ttf/engine.h> has the part that engines see.
// A text, its font and its engine belong to one thread at a time.
#pragma once
#include <vyr3_ttf/engine.h>

#include <algorithm>
#include <cstring>

#include "base/errors.h"
#include "base/list.h"
#include "font.h"

struct TTF_TextLayoutSettings {
  TTF_Direction direction;  // TTF_DIRECTION_INVALID: the font's
  uint32_t script;          // 0: the font's
  int wrap_width;
  bool wrap_whitespace_visible;
  int *line_starts;  // the first cluster of each line but the first; -1 for a line without; null for fewer than two
};

// What came before a line.
struct TextLineMark {
  int ops;          // how many operations
  VYR_Point reach;  // how large the text must be to cut no glyph of them
};

struct TextRecord {
  TTF_Text text;  // what the application has
  TTF_TextState state;
  TTF_TextLayoutSettings layout;
  FontText link;  // in the list of its font

  // What the last layout made; the state's arrays lie here. The next one takes over the lines before the first change.
  List<TTF_TextDrawOp> ops;
  List<TTF_SubString> clusters;
  List<int> line_starts;
  WrappedText wrapped;
  List<TextLineMark> marks;  // of each line
  int unchanged = 0;         // bytes of the string since then
};
inline TextRecord *Inside(TTF_Text *text) { return reinterpret_cast<TextRecord *>(text); }

// The text is to be laid out anew, from a byte on.
inline void MarkText(TTF_Text *text, int from = 0) {
  int &unchanged = Inside(text)->unchanged;
  unchanged = std::min(unchanged, from);
  text->internal->layout_dirty = true;
}

inline int LengthOf(const TTF_Text *text) { return text->text ? int(strlen(text->text)) : 0; }

// The text's own, or else the font's; 0 without a font.
inline TTF_Direction TextDirectionOf(const TTF_Text *text) {
  const TTF_TextState &state = *text->internal;
  return state.layout->direction || !state.font ? state.layout->direction : state.font->direction;
}
inline uint32_t TextScriptOf(const TTF_Text *text) {
  const TTF_TextState &state = *text->internal;
  return state.layout->script || !state.font ? state.layout->script : state.font->script;
}

inline VYR_Color ToBytes(const VYR_FColor &color) {
  auto byte = [](float part) { return uint8_t(part >= 1 ? 255 : part > 0 ? part * 255 + 0.5f : 0); };
  return {byte(color.r), byte(color.g), byte(color.b), byte(color.a)};
}

// Fills in operations, clusters, lines and size of a text with a font and a string. False with an error, and nothing
// filled in.
bool TTF_LayoutTextObject(TTF_Text *text);
