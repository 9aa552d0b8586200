#include "layout.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "base/errors.h"
#include "extent.h"
#include "glyph.h"
#include "shape.h"

// A glyph that no font has looks as in the font of the line.
static bool ReplaceMissing(TTF_Font *font, bool vertical, TTF_GlyphPosition *glyph) {
  const TTF_CachedGlyph *missing = MeasureGlyph(font, 0);
  if (!missing) return VYR_SetError("Couldn't find glyph %u in font", 0);
  glyph->font = font;
  glyph->box = missing->box;
  if (vertical) return true;
  glyph->x_offset = glyph->y_offset = glyph->y_advance = 0;
  glyph->x_advance = font->spacing + missing->advance;
  return true;
}

bool LayoutGlyphs(const TextRun &run, TTF_GlyphPositions *positions) {
  if (!TTF_ShapeText(run, positions)) return false;
  int64_t x = 0, y = 0;
  // Vertical text hangs from its pen, which HarfBuzz moves downwards by negative numbers.
  bool vertical = IsVertical(run.direction);
  int baseline = vertical ? 0 : run.font->ascent * 64;
  for (TTF_GlyphPosition &glyph : positions->glyphs) {
    if (!glyph.index && glyph.font != run.font && !ReplaceMissing(run.font, vertical, &glyph)) return false;
    glyph.x = ClampToInt(x + glyph.x_offset);
    glyph.y = ClampToInt(baseline + y - glyph.y_offset);
    x += glyph.x_advance;
    y -= glyph.y_advance;
  }
  positions->x_advance = ClampToInt(x);
  positions->y_advance = ClampToInt(y);
  return true;
}

void PlaceAsRead(TTF_GlyphPositions *positions) {
  auto &glyphs = positions->glyphs;
  for (size_t i = 0; i < glyphs.Count(); ++i) glyphs[i].x = int(i);  // keeps those of a cluster in order
  auto comes_first = [&](const TTF_GlyphPosition &a, const TTF_GlyphPosition &b) {
    return a.cluster == b.cluster ? a.x < b.x : (a.cluster < b.cluster) != positions->leftwards;
  };
  if (!std::is_sorted(glyphs.begin(), glyphs.end(), comes_first)) {
    std::sort(glyphs.begin(), glyphs.end(), comes_first);
  }
  // Text that begins at the right does so at a whole pixel, however long it is.
  int64_t x = positions->leftwards ? -positions->x_advance & 63 : 0;
  for (TTF_GlyphPosition &glyph : glyphs) {
    glyph.x = ClampToInt(x + glyph.x_offset);
    x += glyph.x_advance;
  }
  positions->x_advance = ClampToInt(x);
}

static bool IsFor(const LayoutCache::Entry &entry, const TextRun &run) {
  const auto length = size_t(run.length);
  return entry.valid && entry.direction == run.direction && entry.script == run.script &&
         entry.text.Count() == length && entry.levels.Count() == (run.levels ? length : 0) &&
         (!length || !memcmp(entry.text.Data(), run.text, length)) &&
         (entry.levels.Empty() || !memcmp(entry.levels.Data(), run.levels, length));
}

const TTF_GlyphPositions *TTF_LayoutText(const TextRun &run) {
  LayoutCache &cache = run.font->layouts;
  for (LayoutCache::Entry &entry : cache.entries) {
    if (IsFor(entry, run)) return &entry.positions;
  }
  LayoutCache::Entry &entry = cache.entries[cache.next++ % 8];
  entry.valid = false;
  entry.direction = run.direction;
  entry.script = run.script;
  entry.text.Restart();
  entry.text.Append(run.text, size_t(run.length));
  entry.levels.Restart();
  if (run.levels) entry.levels.Append(run.levels, size_t(run.length));
  if (entry.text.Failed() || entry.levels.Failed()) return nullptr;
  if (!LayoutGlyphs(run, &entry.positions)) return nullptr;
  entry.valid = true;
  return &entry.positions;
}

bool RequireText(const TTF_Font *font, const char *text) {
  if (!RequireLibrary()) return false;
  if (!font) return InvalidParameter("font");
  return text || InvalidParameter("text");
}

bool TTF_GetTextExtent(const TextRun &run, Margin margin, TextExtent *extent) {
  *extent = {};
  if (!RequireText(run.font, run.text)) return false;
  const TTF_GlyphPositions *positions = TTF_LayoutText(run);
  if (!positions) return false;
  LineExtent line(run.font, *positions, margin);
  while (line.Add()) continue;
  int outline = run.font->outline;
  int around = MarginOf(run.font, margin);
  extent->width = positions->glyphs.Empty() ? 0 : line.Width();
  extent->top = line.Top();
  extent->bottom = line.Bottom();
  extent->height = ClampToInt(int64_t(line.Bottom()) - line.Top() + 2 * outline + 2 * around);
  extent->x = -line.Left() + outline + around;
  extent->y = std::max(-line.Top(), 0) + outline;
  extent->layout = positions;
  return true;
}

bool MakeRun(TTF_Font *font, const char *text, size_t length, TextRun *run) {
  if (!RequireText(font, text)) return false;
  if (!length) length = strlen(text);
  if (length > INT_MAX) return InvalidParameter("length");
  *run = {font, text, int(length), font->direction, font->script};
  return true;
}

bool TTF_GetStringSize(TTF_Font *font, const char *text, size_t length, int *w, int *h) {
  TextRun run;
  TextExtent extent = {};
  bool measured = MakeRun(font, text, length, &run) && TTF_GetTextExtent(run, Margin::kKept, &extent);
  if (w) *w = extent.width;
  if (h) *h = extent.height;
  return measured;
}

bool TTF_MeasureString(TTF_Font *font, const char *text, size_t length, int max_width, int *measured_width,
                       size_t *measured_length) {
  if (measured_width) *measured_width = 0;
  if (measured_length) *measured_length = 0;
  TextRun run;
  if (!MakeRun(font, text, length, &run)) return false;
  const TTF_GlyphPositions *known = TTF_LayoutText(run);
  if (!known) return false;
  TTF_GlyphPositions positions;
  positions.glyphs.Append(known->glyphs.begin(), known->glyphs.Count());
  if (positions.glyphs.Failed()) return false;
  positions.leftwards = known->leftwards;
  positions.x_advance = known->x_advance;
  PlaceAsRead(&positions);
  int width = 0, fitting = run.length;
  for (LineExtent line(font, positions, Margin::kKept); line.Add(); width = line.WidthSoFar()) {
    if (!max_width || line.WidthSoFar() <= max_width) continue;
    fitting = line.Latest().cluster;
    break;
  }
  if (measured_width) *measured_width = width;
  if (measured_length) *measured_length = size_t(fitting);
  return true;
}
