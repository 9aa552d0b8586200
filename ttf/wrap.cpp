// Breaks text into lines. Each line is found in a stretch of text that is a little longer, so that the time grows with
// the length of the text, not with its square. One thread a font.
#include <algorithm>
#include <cstring>
#include <vyr3/utf8.h>

#include "base/errors.h"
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
// A text that is being broken, and how high its glyphs reach so far.
struct Breaking {
  const TextRun &run;
  const Wrapping &wrapping;
  List<TTF_TextLine> *lines;
  int stretch = 128;  // bytes to look at for the next line
  int top = INT_MAX, bottom = 0;
};
}  // namespace

// The bytes behind `at` that fit into a width; at least the first cluster if something must.
static bool FindFit(Breaking *breaking, int at, int width, bool must, int *fit) {
  const TextRun &run = breaking->run;
  const char *text = run.text + at;
  for (int size = breaking->stretch, left = run.length - at;; size *= 2) {
    int seen = std::min(size, left), length = LengthOfParagraph(text, seen);
    bool whole = length < seen || seen == left;
    while (!whole && length && (text[length] & 0xC0) == 0x80) --length;  // between characters
    TTF_GlyphPositions positions;
    if (!LayoutGlyphs({run.font, text, length, run.direction, run.script}, &positions)) {
      return VYR_SetError("Error measure text");
    }
    LineExtent line(run.font, positions, breaking->wrapping.margin);
    bool more;
    while ((more = line.Add()) && line.WidthSoFar() <= width) continue;
    if (!whole && (!more || line.Latest().cluster > length - kGuard)) continue;
    *fit = !more ? left : line.Latest().cluster || !must ? line.Latest().cluster : line.Latest().cluster_end;
    breaking->stretch = std::max(64, std::min(*fit, length) * 5 / 4 + kGuard);
    breaking->top = std::min(breaking->top, line.Top());
    breaking->bottom = std::max(breaking->bottom, line.Bottom());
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
    uint32_t character = VYR_StepUTF8(&at, &left);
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
  List<TTF_TextLine> &lines = *breaking->lines;
  for (;;) {
    if (wrapping.trim && at && run.text[at - 1] != '\n') {
      while (at < run.length && IsBlank(run.text[at])) ++at;
    }
    bool first = lines.Empty();
    if (!first) {
      TTF_TextLine &last = lines[lines.Count() - 1];
      last.length = at - last.start;
    }
    if (at == run.length) return true;
    int left = run.length - at, fit = left;
    lines.Push({at, left});
    if (lines.Failed()) return false;
    int width = first ? ClampToInt(std::max(int64_t(wrapping.width) - wrapping.first_x, int64_t(1))) : wrapping.width;
    if (wrapping.width && !FindFit(breaking, at, width, !first, &fit)) return false;
    lines[lines.Count() - 1].top = breaking->top, lines[lines.Count() - 1].bottom = breaking->bottom;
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

static bool MeasureLines(Breaking *breaking, size_t kept, int *widest) {
  const TextRun &run = breaking->run;
  *widest = kept ? (*breaking->lines)[kept - 1].widest : 1;
  for (size_t i = kept; i < breaking->lines->Count(); ++i) {
    TTF_TextLine &line = (*breaking->lines)[i];
    TextExtent extent;
    TextRun part = {run.font, run.text + line.start, line.length, run.direction, run.script};
    if (!TTF_GetTextExtent(part, breaking->wrapping.margin, &extent)) return false;
    *widest = std::max(*widest, extent.width);
    breaking->top = std::min(breaking->top, extent.top);
    breaking->bottom = std::max(breaking->bottom, extent.bottom);
    line.widest = *widest, line.top = breaking->top, line.bottom = breaking->bottom;
  }
  return true;
}

bool TTF_WrapText(const TextRun &given, const Wrapping &wrapping, WrappedText *wrapped, size_t kept) {
  const int start = kept ? wrapped->lines[kept].start : 0;
  wrapped->lines.Shorten(kept);
  wrapped->width = wrapped->height = 0;
  if (!RequireText(given.font, given.text)) return false;
  if (wrapping.width < 0) return InvalidParameter("wrap_width");
  TextRun run = given;
  run.length = int(strnlen(run.text, size_t(run.length)));
  Breaking breaking = {run, wrapping, &wrapped->lines};
  if (kept) breaking.top = wrapped->lines[kept - 1].top, breaking.bottom = wrapped->lines[kept - 1].bottom;
  if (!FindLines(&breaking, start)) return false;
  const List<TTF_TextLine> &lines = wrapped->lines;
  bool one = lines.Count() <= 1, left = run.font->alignment == TTF_HORIZONTAL_ALIGN_LEFT;
  TextExtent whole = {};
  TextRun measured = run;
  if (one) measured.length = LengthOfParagraph(run.text, run.length);  // without the line feed
  if (one && !TTF_GetTextExtent(measured, wrapping.margin, &whole)) return false;
  bool text_object = wrapping.margin == Margin::kCut;  // somebody may be about to type more
  if (one && !whole.width && measured.length == run.length && !text_object) return VYR_SetError("Text has zero width");

  for (size_t i = kept - !!kept; i < lines.Count(); ++i) {
    TrimLine(run.text, &lines[i], i + 1 == lines.Count(), wrapping.trim);
  }
  if (wrapping.width) {
    wrapped->width = one && left ? std::clamp(whole.width, 1, wrapping.width) : wrapping.width;
  } else {
    wrapped->width = std::max(whole.width, 1);
    if (!one && !MeasureLines(&breaking, kept, &wrapped->width)) return false;
  }
  if (!one) {
    int around = run.font->outline + MarginOf(run.font, wrapping.margin);
    whole.height = ClampToInt(int64_t(breaking.bottom) - breaking.top + 2 * around);
  }
  int skip = run.font->line_skip;
  wrapped->height = ClampToInt(int64_t(lines.Count() - 1) * skip + std::max(whole.height, skip));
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
