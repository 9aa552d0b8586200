#include "shape.h"

#include <algorithm>
#include <utility>

#include "base/errors.h"
#include "base/owner.h"
#include "glyph.h"
#include "links.h"

// Tabs and the ends of lines are blanks, also in fonts that have no glyphs for them.
static void BlankControls(TTF_Font *font, hb_buffer_t *buffer) {
  unsigned count;
  hb_glyph_info_t *characters = hb_buffer_get_glyph_infos(buffer, &count);
  for (unsigned i = 0; i < count; ++i) {
    uint32_t &character = characters[i].codepoint;
    if (character < ' ' && !FindCharacter(font, character)) character = ' ';
  }
}

static bool FillBuffer(const TextRun &run, hb_buffer_t *buffer) {
  bool valid = run.direction >= TTF_DIRECTION_LTR && run.direction <= TTF_DIRECTION_BTT;
  hb_buffer_set_language(buffer, run.font->language);
  hb_buffer_set_direction(buffer, valid ? hb_direction_t(run.direction) : HB_DIRECTION_INVALID);
  hb_buffer_set_script(buffer, hb_script_from_iso15924_tag(run.script));
  hb_buffer_add_utf8(buffer, run.text, run.length, 0, -1);
  BlankControls(run.font, buffer);
  hb_buffer_guess_segment_properties(buffer);
  return hb_buffer_allocation_successful(buffer);
}

// Each glyph stands for the bytes up to the next cluster of the text; to the right of it or to the left.
static void EndClusters(TTF_GlyphPosition *glyphs, size_t count, bool backward, int length) {
  int start = length, end = length;
  for (size_t i = 0; i < count; ++i) {
    TTF_GlyphPosition &glyph = glyphs[backward ? i : count - 1 - i];
    if (glyph.cluster != start) end = std::exchange(start, glyph.cluster);
    glyph.cluster_end = end;
  }
}

static hb_glyph_position_t InSizeOf(const TTF_Font *font, hb_glyph_position_t place) {
  for (hb_position_t *part : {&place.x_advance, &place.y_advance, &place.x_offset, &place.y_offset}) {
    *part = Scaled(font, *part);
  }
  return place;
}

// Appends a run as one font sees it.
static bool ShapeWithFont(const TextRun &run, List<TTF_GlyphPosition> *glyphs) {
  TTF_Font *font = run.font;
  Owner<hb_buffer_t, hb_buffer_destroy> buffer(hb_buffer_create());
  if (!hb_buffer_allocation_successful(buffer.Get()) || !FillBuffer(run, buffer.Get())) {
    return VYR_SetError("Cannot create harfbuzz buffer");
  }
  const hb_feature_t kerning = {HB_TAG('k', 'e', 'r', 'n'), font->kerning, 0, ~0u};
  hb_shape(font->shaper, buffer.Get(), &kerning, 1);

  unsigned count;
  const hb_glyph_info_t *infos = hb_buffer_get_glyph_infos(buffer.Get(), &count);
  const hb_glyph_position_t *places = hb_buffer_get_glyph_positions(buffer.Get(), &count);
  size_t first = glyphs->Count();
  if (!glyphs->Reserve(first + count)) return false;
  // Bold and spaced letters are wider. Marks stay on them: they have no width, and step back where they follow. Below
  // each other, letters only move apart.
  hb_direction_t direction = hb_buffer_get_direction(buffer.Get());
  bool backward = HB_DIRECTION_IS_BACKWARD(direction), vertical = HB_DIRECTION_IS_VERTICAL(direction);
  int wider = vertical ? 0 : font->spacing + (font->style & TTF_STYLE_BOLD ? font->overhang * 64 : 0);
  for (unsigned i = 0; i < count; ++i) {
    const TTF_CachedGlyph *glyph = MeasureGlyph(font, infos[i].codepoint);
    if (!glyph) return VYR_SetError("Couldn't find glyph %u in font", infos[i].codepoint);
    const hb_glyph_position_t place = InSizeOf(font, places[i]);
    bool mark = !place.x_advance;
    glyphs->Push({.font = font,
                  .index = infos[i].codepoint,
                  .box = glyph->box,
                  .x_offset = place.x_offset - (mark && i && !backward ? wider : 0),
                  .y_offset = place.y_offset,
                  .x_advance = place.x_advance + (mark ? 0 : wider),
                  .y_advance = place.y_advance - (vertical && place.y_advance ? font->spacing : 0),
                  .cluster = int(infos[i].cluster)});
  }
  EndClusters(glyphs->begin() + first, count, backward, run.length);
  return true;
}

// Fallbacks

static size_t CountMissing(const TTF_GlyphPosition *from, const TTF_GlyphPosition *to) {
  return size_t(std::count_if(from, to, [](const TTF_GlyphPosition &glyph) { return !glyph.index; }));
}

// The end of a cluster, and whether one of its glyphs is missing.
static const TTF_GlyphPosition *PassCluster(const TTF_GlyphPosition *from, const TTF_GlyphPosition *end,
                                            bool *missing) {
  int cluster = from->cluster;
  for (*missing = false; from < end && from->cluster == cluster; ++from) *missing |= !from->index;
  return from;
}

// Appends what a fallback makes of glyphs that another font lacks, or these themselves if it can't do better.
static bool TTF_ShapeTextWithFallbacks(const TextRun &run, TTF_Font *fallback, const TTF_GlyphPosition *from,
                                       const TTF_GlyphPosition *to, List<TTF_GlyphPosition> *glyphs) {
  int start = from->cluster, end = from->cluster_end;
  for (auto *glyph = from; glyph < to; ++glyph) {
    start = std::min(start, glyph->cluster);
    end = std::max(end, glyph->cluster_end);
  }
  size_t first = glyphs->Count();
  TextRun part = {fallback, run.text + start, end - start, run.direction, run.script};
  if (!ShapeWithFont(part, glyphs)) return false;
  if (glyphs->Count() > first && CountMissing(glyphs->begin() + first, glyphs->end()) < CountMissing(from, to)) {
    for (size_t i = first; i < glyphs->Count(); ++i) {
      (*glyphs)[i].cluster += start;
      (*glyphs)[i].cluster_end += start;
    }
    return true;
  }
  while (glyphs->Count() > first) glyphs->Pop();
  glyphs->Append(from, size_t(to - from));
  return !glyphs->Failed();
}

// Clusters go to the fallback as a whole: a letter and its accents come from one font.
static bool AskFallback(const TextRun &run, TTF_Font *fallback, const List<TTF_GlyphPosition> &known,
                        List<TTF_GlyphPosition> *glyphs) {
  const TTF_GlyphPosition *end = known.end();
  for (const TTF_GlyphPosition *at = known.begin(); at < end;) {
    bool missing, more;
    const TTF_GlyphPosition *stop = PassCluster(at, end, &missing);
    while (stop < end) {
      const TTF_GlyphPosition *next = PassCluster(stop, end, &more);
      if (more != missing) break;
      stop = next;
    }
    if (missing ? !TTF_ShapeTextWithFallbacks(run, fallback, at, stop, glyphs)
                : (glyphs->Append(at, size_t(stop - at)), glyphs->Failed())) {
      return false;
    }
    at = stop;
  }
  return true;
}

bool TTF_ShapeText(const TextRun &run, List<TTF_GlyphPosition> *glyphs) {
  glyphs->Clear();
  if (!ShapeWithFont(run, glyphs)) return false;
  if (!run.font->fallbacks || !CountMissing(glyphs->begin(), glyphs->end())) return true;
  TTF_Font *fallback = Reach(run.font, Way::kFallbacks)->next_reached;
  for (; fallback && CountMissing(glyphs->begin(), glyphs->end()); fallback = fallback->next_reached) {
    List<TTF_GlyphPosition> filled;
    if (!AskFallback(run, fallback, *glyphs, &filled)) return false;
    glyphs->Clear();
    glyphs->Append(filled.begin(), filled.Count());
    if (glyphs->Failed()) return false;
  }
  return true;
}

uint32_t TTF_GetGlyphScript(uint32_t ch) {
  uint32_t tag = hb_script_to_iso15924_tag(hb_unicode_script(hb_unicode_funcs_get_default(), ch));
  if (!tag) VYR_SetError("Unknown script");
  return tag;
}
