/*
 * Turns a string into placed glyphs and tells how much room they take. The public functions check
 * their arguments and make a TextRun, TTF_LayoutText finds its glyphs in the font's cache or has
 * LayoutGlyphs shape and place them, and MeasureLine adds up their boxes. Since measuring works on
 * a finished layout, finding how much of a string fits a width needs no new shaping. The cache
 * lives in the font, and the layouts handed out point into it.
 */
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
  // Glyph 0 from a fallback font would show that font's sign for a missing character. In vertical
  // text only font and box change, and the advances stay as shaped.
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
  // The sums have 64 bits and are clamped only when stored, so a very long line can't overflow
  // them.
  int64_t x = 0, y = 0;
  // Vertical text hangs from its pen, which HarfBuzz moves downwards by negative numbers.
  bool vertical = IsVertical(run.direction);
  int baseline = vertical ? 0 : run.font->ascent * 64;
  for (TTF_GlyphPosition &glyph : positions->glyphs) {
    if (!glyph.index && glyph.font != run.font && !ReplaceMissing(run.font, vertical, &glyph)) return false;
    glyph.x = ClampToInt(x + glyph.x_offset);
    glyph.y = ClampToInt(baseline + y - glyph.y_offset);
    x += glyph.x_advance;
    // Advances count upwards but y downwards: -1280 puts the next glyph 20 pixels lower.
    y -= glyph.y_advance;
  }
  return true;
}

LineExtent MeasureLine(const TTF_Font *font, const TTF_GlyphPositions &positions, Margin margin, int end) {
  // Only glyphs of the first end bytes count, and the pen moves for these alone. In a line from
  // right to left they stand at its right end, so glyph.x would include the room of those left
  // out.
  const int kept = MarginOf(font, margin);
  const TTF_GlyphPosition *first = nullptr;
  int64_t pen = 0, left = 0, right = 0, top = font->sdf && !positions.glyphs.Empty() ? INT_MAX : 0;
  int64_t bottom = font->height;
  for (const TTF_GlyphPosition &glyph : positions.glyphs) {
    if (glyph.cluster >= end) continue;
    if (!first) first = &glyph;
    const GlyphBox &box = glyph.box;
    const int64_t x = ((pen + glyph.x_offset) >> 6) + box.left, y = int64_t(glyph.y >> 6) - box.top;
    // Negative when the line cuts a margin that the box includes: with 8 pixels a side and none
    // kept, it is -16.
    const int wider = 2 * (kept - MarginOf(glyph.font, Margin::kKept));  // than its box
    // After x, which needs the pen before the glyph, and before right, where a blank reaches to
    // the pen behind it.
    pen += glyph.x_advance;
    left = std::min(left, x);
    right = std::max(right, box.width ? x + box.width + wider : pen >> 6);  // blanks take room, too
    top = std::min(top, y);
    bottom = std::max(bottom, y + box.rows + wider);
  }
  // A leftmost glyph from the start of the text means that the text goes on at the right.
  // Otherwise the last advance adds no room.
  if (first && !first->cluster) right = std::max(right, pen >> 6);  // the next letter would follow there
  const int width = first ? ClampToInt(right - left + 2 * font->outline) : 0;
  return {ClampToInt(left), ClampToInt(top), ClampToInt(bottom), width};
}

int FindFitting(const TTF_Font *font, const TTF_GlyphPositions &positions, Margin margin, int length, int width) {
  // The search relies on a width that doesn't shrink as more bytes count.
  auto fits = [&](int end) { return MeasureLine(font, positions, margin, end).width <= width; };
  if (fits(length)) return length;
  int fitting = 0;
  // What is up to fitting fits, or is 0, and what is up to too_long doesn't. With clusters at 0, 3
  // and 6 in 9 bytes and room for two, it tries 4, 6 and 7 and ends at 6. A glyph counts from the
  // first byte after its cluster's start, so the result falls on the start of the one that no
  // longer fits.
  for (int too_long = length; too_long - fitting > 1;) {
    const int middle = fitting + (too_long - fitting) / 2;
    (fits(middle) ? fitting : too_long) = middle;
  }
  return fitting;
}

static bool IsFor(const LayoutCache::Entry &entry, const TextRun &run) {
  const auto length = size_t(run.length);
  // Size and style of the font are not compared, so entries must not stay valid when these change.
  // The lengths are compared first, as memcmp reads that many bytes from both sides.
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
  // Entries are reused in turn, and a hit doesn't renew one. The counter may wrap around, since 8
  // divides its range.
  LayoutCache::Entry &entry = cache.entries[cache.next++ % 8];
  // Stays false until everything has succeeded, so that a half-filled entry is never found after
  // an error.
  entry.valid = false;
  if (entry.text.Count() > size_t(kLongestKept)) {
    VYR_FreeMemory(entry.text.Take());
    VYR_FreeMemory(entry.levels.Take());
    VYR_FreeMemory(entry.positions.glyphs.Take());
  }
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
  const LineExtent line = MeasureLine(run.font, *positions, margin);
  int outline = run.font->outline;
  int around = MarginOf(run.font, margin);
  extent->width = line.width;
  extent->top = line.top;
  extent->bottom = line.bottom;
  // Outline and margin count twice, for above and below.
  extent->height = ClampToInt(int64_t(line.bottom) - line.top + 2 * outline + 2 * around);
  // left is never above 0, so this moves the leftmost glyph inside: -3 with an outline of 2 and no
  // margin gives 5.
  extent->x = -line.left + outline + around;
  extent->y = std::max(-line.top, 0) + outline;
  extent->layout = positions;
  return true;
}

bool MakeRun(TTF_Font *font, const char *text, size_t length, TextRun *run) {
  if (!RequireText(font, text)) return false;
  // A length of 0 means up to the terminating zero, so text without one needs its length given.
  if (!length) length = strlen(text);
  if (length > INT_MAX) return InvalidParameter("length");
  *run = {font, text, int(length), font->direction, font->script};
  return true;
}

bool TTF_GetStringSize(TTF_Font *font, const char *text, size_t length, int *w, int *h) {
  TextRun run;
  TextExtent extent = {};
  // A failure in either step leaves the extent at zeros, which then go to w and h.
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
  const TTF_GlyphPositions *positions = TTF_LayoutText(run);
  if (!positions) return false;
  // A max_width of 0 sets no limit. The width is then measured again for the bytes that fit, and
  // is 0 if none do.
  const int fitting = max_width ? FindFitting(font, *positions, Margin::kKept, run.length, max_width) : run.length;
  if (measured_width) *measured_width = MeasureLine(font, *positions, Margin::kKept, fitting).width;
  if (measured_length) *measured_length = size_t(fitting);
  return true;
}
