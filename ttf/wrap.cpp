// Breaks text into lines. Each line is found in a stretch of text that is a little longer, so that the time grows with
// the length of the text, not with its square. One thread a font.
#include <algorithm>
#include <cstring>

#include "base/errors.h"
#include "bidi.h"
#include "extent.h"

// What lies so near to the end of a stretch may look different when the text goes on.
constexpr int kGuard = 32;

static bool IsBlank(char c) { return c == ' ' || c == '\t'; }
static bool IsSpace(char c) { return IsBlank(c) || c == '\n' || c == '\r'; }

// Without the line feed at its end, which takes no room.
static int LengthOfParagraph(const char *text, int length) {
  auto *end = static_cast<const char *>(memchr(text, '\n', size_t(length)));
  if (!end) return length;
  return int(end - text) - (end > text && end[-1] == '\r');
}

namespace {
// A text that is being broken.
struct Breaking {
  const TextRun &run;
  const Wrapping &wrapping;
  TextParts parts{run};
  List<TTF_TextLine> lines{};
  int stretch = 128;  // bytes to look at for the next line
};
}  // namespace

// The bytes that fit into a line of some width; at least the first cluster if something must.
static bool FindFit(Breaking *breaking, int width, bool must, TTF_TextLine *line, int *fit) {
  const TextRun &run = breaking->run;
  const int at = line->start;
  const char *text = run.text + at;
  for (int size = breaking->stretch, left = run.length - at;; size *= 2) {
    int seen = std::min(size, left), length = LengthOfParagraph(text, seen);
    bool whole = length < seen || seen == left;
    while (!whole && length && (text[length] & 0xC0) == 0x80) --length;  // between characters
    TextRun part;
    TTF_GlyphPositions positions;
    if (!breaking->parts.Get(at, length, &part) || !LayoutGlyphs(part, &positions)) {
      return VYR_SetError("Error measure text");
    }
    const Margin margin = breaking->wrapping.margin;
    *fit = FindFitting(run.font, positions, margin, length, width);
    if (!whole && *fit > length - kGuard) continue;
    if (*fit == length) {
      *fit = left;
    } else if (!*fit && must) {
      *fit = length;
      for (const TTF_GlyphPosition &glyph : positions.glyphs) *fit = std::min(*fit, glyph.cluster_end);
    }
    breaking->stretch = std::max(64, std::min(*fit, length) * 5 / 4 + kGuard);
    const LineExtent extent = MeasureLine(run.font, positions, margin, *fit);
    line->top = extent.top;
    line->bottom = extent.bottom;
    return true;
  }
}

// Where the next line begins; length if the text ends with this one. Of the bytes that fit, the line takes those up to
// the last blank, or all if there is none.
static int FindNextLine(const char *text, int length, int fit, bool wrapped) {
  int blank = 0, done = 0;
  while (done < fit) {
    const char *at = text + done;
    size_t left = size_t(length - done);
    uint32_t character = StepCharacter(&at, &left);
    done = int(at - text);
    bool ends = character == '\n' || (wrapped && character == '\r' && (done == length || *at != '\n'));
    if (ends || character == ' ' || character == '\t' || character == '\r') blank = done;
    if (ends) break;
  }
  if (done == length) return length;
  return wrapped && blank ? blank : done;
}

// From a byte on.
static bool FindLines(Breaking *breaking, int at) {
  const TextRun &run = breaking->run;
  const Wrapping &wrapping = breaking->wrapping;
  List<TTF_TextLine> &lines = breaking->lines;
  for (;;) {
    if (wrapping.trim && at && run.text[at - 1] != '\n') {
      while (at < run.length && IsBlank(run.text[at])) ++at;
    }
    if (!lines.Empty()) {
      TTF_TextLine &last = lines[lines.Count() - 1];
      last.length = at - last.start;
    }
    if (at == run.length) return true;
    const bool first = !at && lines.Empty();
    const int left = run.length - at;
    int width = wrapping.width, fit = left;
    if (first) width = ClampToInt(std::max(int64_t(width) - wrapping.first_x, int64_t(1)));
    TTF_TextLine line = {at, left, 0, 0, 0};
    if (wrapping.width && !FindFit(breaking, width, !first, &line, &fit)) return false;
    lines.Push(line);
    if (lines.Failed()) return false;
    int next = FindNextLine(run.text + at, left, fit, wrapping.width);
    if (next == left) return true;
    at += next;
  }
}

static void TrimLine(const char *text, TTF_TextLine *line, bool last, bool trim) {
  text += line->start;
  auto ends_with = [&](char c) { return line->length && text[line->length - 1] == c; };
  if (ends_with('\n')) {
    --line->length;
    if (ends_with('\r')) --line->length;
  } else if (!last && line->length && IsSpace(text[line->length - 1])) {
    --line->length;
  }
  while (trim && line->length && IsSpace(text[line->length - 1])) --line->length;
}

static bool MeasureLines(Breaking *breaking) {
  for (TTF_TextLine &line : breaking->lines) {
    TextRun part;
    TextExtent extent;
    if (!breaking->parts.Get(line.start, line.length, &part)) return false;
    if (!TTF_GetTextExtent(part, breaking->wrapping.margin, &extent)) return false;
    line.width = extent.width, line.top = extent.top, line.bottom = extent.bottom;
  }
  return true;
}

// The size of a text of one line or none.
static bool MeasureOnly(const TextRun &run, const Wrapping &wrapping, WrappedText *wrapped) {
  TextExtent extent;
  TextRun measured = run;
  measured.length = LengthOfParagraph(run.text, run.length);  // without the line feed
  if (!TTF_GetTextExtent(measured, wrapping.margin, &extent)) return false;
  const bool text_object = wrapping.margin == Margin::kCut;  // somebody may be about to type more
  if (!extent.width && measured.length == run.length && !text_object) return VYR_SetError("Text has zero width");
  wrapped->width = std::max(extent.width, 1);
  if (wrapping.width) {
    const bool left = run.font->alignment == TTF_HORIZONTAL_ALIGN_LEFT;
    wrapped->width = left ? std::min(wrapped->width, wrapping.width) : wrapping.width;
  }
  wrapped->height = std::max(extent.height, run.font->line_skip);
  return true;
}

static void MeasureAll(const TTF_Font *font, bool vertical, const Wrapping &wrapping, WrappedText *wrapped) {
  int widest = 1, top = INT_MAX, bottom = 0;
  for (const TTF_TextLine &line : wrapped->lines) {
    widest = std::max(widest, line.width);
    top = std::min(top, line.top);
    bottom = std::max(bottom, line.bottom);
  }
  const int64_t height = int64_t(bottom) - top + 2 * (font->outline + MarginOf(font, wrapping.margin));
  const int64_t skip = font->line_skip, others = int64_t(wrapped->lines.Count() - 1) * skip;
  wrapped->width = vertical ? ClampToInt(others + widest) : wrapping.width ? wrapping.width : widest;
  wrapped->height = ClampToInt((vertical ? 0 : others) + std::max(height, skip));
}

bool TTF_WrapText(const TextRun &given, const Wrapping &wrapping, WrappedText *wrapped, const ChangedLines &changed) {
  List<TTF_TextLine> &lines = wrapped->lines;
  wrapped->width = wrapped->height = 0;
  if (!RequireText(given.font, given.text)) return false;
  if (wrapping.width < 0) return InvalidParameter("wrap_width");
  TextRun run = given;
  run.length = int(strnlen(run.text, size_t(run.length)));

  // The changed lines are broken as if the text ended with them.
  const bool to_end = changed.end == lines.Count();
  TextRun part = run;
  if (!to_end) part.length = lines[changed.end].start + changed.longer;
  Breaking breaking = {part, wrapping};
  if (!FindLines(&breaking, changed.first ? lines[changed.first].start : 0)) return false;
  const size_t added = breaking.lines.Count();
  for (size_t i = 0; i < added; ++i) {
    TrimLine(run.text, &breaking.lines[i], to_end && i + 1 == added, wrapping.trim);
  }
  const bool several = changed.first + added + (lines.Count() - changed.end) > 1;
  const bool vertical = IsVertical(run.direction);
  if (several && (vertical || !wrapping.width) && !MeasureLines(&breaking)) return false;
  for (size_t i = changed.end; i < lines.Count(); ++i) lines[i].start += changed.longer;
  lines.Replace(changed.first, changed.end, &breaking.lines);
  if (lines.Failed()) return false;
  if (!several) return MeasureOnly(run, wrapping, wrapped);
  MeasureAll(run.font, vertical, wrapping, wrapped);
  return true;
}

VYR_Point PlaceLine(const TTF_Font *font, const WrappedText &wrapped, bool vertical, int line, int line_width) {
  if (!vertical) return {AlignLine(font, wrapped.width, line_width), line * font->line_skip};
  const int others = int(wrapped.lines.Count() - 1) * font->line_skip;  // what all columns but one take
  return {others - line * font->line_skip + AlignLine(font, wrapped.width - others, line_width), 0};
}

bool FindRoomAbove(TextParts *parts, const WrappedText &wrapped, Margin margin, int *room) {
  *room = 0;
  for (const TTF_TextLine &line : wrapped.lines) {
    TextRun part;
    TextExtent extent;
    if (!parts->Get(line.start, line.length, &part) || !TTF_GetTextExtent(part, margin, &extent)) return false;
    *room = std::max(*room, extent.y);
    if (!IsVertical(part.direction)) break;
  }
  return true;
}

bool TTF_GetStringSizeWrapped(TTF_Font *font, const char *text, size_t length, int wrap_width, int *w, int *h) {
  if (w) *w = 0;
  if (h) *h = 0;
  TextRun run;
  WrappedText wrapped;
  if (!MakeRun(font, text, length, &run)) return false;
  if (!TTF_WrapText(run, {0, wrap_width, true, Margin::kKept}, &wrapped)) return false;
  if (w) *w = wrapped.width;
  if (h) *h = wrapped.height;
  return true;
}
