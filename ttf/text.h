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
  int *line_starts;  // the first cluster of each line but the first; null for fewer than two
};

// What a line's neighbours need to know when they are laid out anew.
struct TextLineMark {
  int ops;                   // how many operations came before it
  int above, below, beside;  // from its top and its left: where its glyphs begin and end, if nothing cuts them
  bool leftwards;            // it begins at its right end
};

struct TextRecord {
  TTF_Text text;  // what the application has
  TTF_TextState state;
  TTF_TextLayoutSettings layout;
  FontText link;  // in the list of its font

  // What the last layout made; the state's arrays lie here. The next one takes over the lines that stay as they are.
  List<TTF_TextDrawOp> ops;
  List<TTF_SubString> clusters;
  List<int> line_starts;
  WrappedText wrapped;
  List<TextLineMark> marks;          // of each line
  int top = 0;                       // of the first line
  int length = 0;                    // of the string
  int same_start = 0, same_end = 0;  // how many of its bytes haven't changed since then
};
inline TextRecord *Inside(TTF_Text *text) { return reinterpret_cast<TextRecord *>(text); }

// The text is to be laid out anew, but for so many bytes at its start and its end.
inline void MarkText(TTF_Text *text, int same_start = 0, int same_end = 0) {
  TextRecord *record = Inside(text);
  record->same_start = std::min(record->same_start, same_start);
  record->same_end = std::min(record->same_end, same_end);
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

// Adds a rectangle to another. An empty one is a place for a cursor, which doesn't get lost.
inline void Unite(VYR_Rect *rect, const VYR_Rect &other) {
  auto is_empty = [](const VYR_Rect &area) { return area.w <= 0 || area.h <= 0; };
  const VYR_Rect before = *rect;
  if (is_empty(other)) return;
  if (is_empty(before) || !VYR_GetRectUnion(&before, &other, rect)) *rect = other;
}

// The place for a cursor before a cluster or behind it.
inline VYR_Rect EdgeOf(const TTF_SubString &cluster, bool behind) {
  const auto direction = TTF_Direction(cluster.flags & TTF_SUBSTR_DIRECTION_MASK);
  const bool backward = direction == TTF_DIRECTION_RTL || direction == TTF_DIRECTION_BTT;
  VYR_Rect edge = cluster.rect;
  int &place = IsVertical(direction) ? edge.y : edge.x, &size = IsVertical(direction) ? edge.h : edge.w;
  if (behind != backward) place += size;
  size = 0;
  return edge;
}

inline VYR_Color ToBytes(const VYR_FColor &color) {
  auto byte = [](float part) { return uint8_t(part >= 1 ? 255 : part > 0 ? part * 255 + 0.5f : 0); };
  return {byte(color.r), byte(color.g), byte(color.b), byte(color.a)};
}

// Fills in operations, clusters, lines and size of a text with a font and a string. False with an error, and nothing
// filled in.
bool TTF_LayoutTextObject(TTF_Text *text);
