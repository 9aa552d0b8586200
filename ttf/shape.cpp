#include "shape.h"

#include <algorithm>
#include <clocale>
#include <utility>

#include "base/errors.h"
#include "bidi.h"
#include "glyph.h"
#include "library.h"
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

static hb_language_t LanguageOf(const TTF_Font *font) {
  const char *name = hb_language_to_string(font->language);
  return name && *name ? font->language : FindLanguage(setlocale(LC_CTYPE, nullptr));
}

static bool FillBuffer(const TextRun &run, hb_buffer_t *buffer) {
  hb_language_t language = LanguageOf(run.font);
  if (!language) return false;
  hb_buffer_set_language(buffer, language);
  hb_buffer_set_direction(buffer, hb_direction_t(run.direction));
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

// HarfBuzz finds no room for pictures in vertical text: they hang from the middle of their upper edge, as letters do.
static void HangPicture(const TTF_Font *font, const TTF_CachedGlyph &glyph, hb_glyph_position_t *place) {
  place->x_offset = -glyph.advance / 2;
  place->y_offset = -font->ascent * 64;
  place->y_advance = -font->height * 64;
}

// Appends a run as one font sees it.
static bool ShapeWithFont(const TextRun &run, hb_buffer_t *buffer, List<TTF_GlyphPosition> *glyphs) {
  TTF_Font *font = run.font;
  hb_buffer_clear_contents(buffer);
  if (!FillBuffer(run, buffer)) return VYR_SetError("Cannot create harfbuzz buffer");
  const hb_feature_t kerning = {HB_TAG('k', 'e', 'r', 'n'), font->kerning, 0, ~0u};
  hb_shape(font->shaper, buffer, &kerning, 1);

  unsigned count;
  const hb_glyph_info_t *infos = hb_buffer_get_glyph_infos(buffer, &count);
  const hb_glyph_position_t *places = hb_buffer_get_glyph_positions(buffer, &count);
  size_t first = glyphs->Count();
  if (!glyphs->Reserve(first + count)) return false;
  // Bold and spaced letters are wider. Marks stay on them: they have no width, and step back where they follow. Below
  // each other, letters only move apart.
  hb_direction_t direction = hb_buffer_get_direction(buffer);
  bool backward = HB_DIRECTION_IS_BACKWARD(direction), vertical = HB_DIRECTION_IS_VERTICAL(direction);
  int wider = vertical ? 0 : font->spacing + (font->style & TTF_STYLE_BOLD ? font->overhang * 64 : 0);
  for (unsigned i = 0; i < count; ++i) {
    const TTF_CachedGlyph *glyph = MeasureGlyph(font, infos[i].codepoint);
    if (!glyph) return VYR_SetError("Couldn't find glyph %u in font", infos[i].codepoint);
    hb_glyph_position_t place = InSizeOf(font, places[i]);
    if (vertical && !FT_IS_SCALABLE(font->face) && glyph->advance) HangPicture(font, *glyph, &place);
    bool mark = !place.x_advance;
    glyphs->Push({.font = font,
                  .index = infos[i].codepoint,
                  .box = glyph->box,
                  .x_offset = place.x_offset - (mark && i && !backward ? wider : 0),
                  .y_offset = place.y_offset,
                  .x_advance = place.x_advance + (mark ? 0 : wider),
                  .y_advance = place.y_advance - (vertical && place.y_advance ? font->spacing : 0),
                  .cluster = int(infos[i].cluster),
                  .direction = run.direction});
  }
  EndClusters(glyphs->begin() + first, count, backward, run.length);
  return true;
}

// Makes clusters count from a place further ahead.
static void MoveClusters(TTF_GlyphPosition *from, const TTF_GlyphPosition *to, int bytes) {
  for (; from < to; ++from) from->cluster += bytes, from->cluster_end += bytes;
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
static bool TTF_ShapeTextWithFallbacks(const TextRun &run, TTF_Font *fallback, hb_buffer_t *buffer,
                                       const TTF_GlyphPosition *from, const TTF_GlyphPosition *to,
                                       List<TTF_GlyphPosition> *glyphs) {
  int start = from->cluster, end = from->cluster_end;
  for (auto *glyph = from; glyph < to; ++glyph) {
    start = std::min(start, glyph->cluster);
    end = std::max(end, glyph->cluster_end);
  }
  size_t first = glyphs->Count();
  TextRun part = {fallback, run.text + start, end - start, run.direction, run.script};
  if (!ShapeWithFont(part, buffer, glyphs)) return false;
  if (glyphs->Count() > first && CountMissing(glyphs->begin() + first, glyphs->end()) < CountMissing(from, to)) {
    MoveClusters(glyphs->begin() + first, glyphs->end(), start);
    return true;
  }
  while (glyphs->Count() > first) glyphs->Pop();
  glyphs->Append(from, size_t(to - from));
  return !glyphs->Failed();
}

// Clusters go to the fallback as a whole: a letter and its accents come from one font.
static bool AskFallback(const TextRun &run, TTF_Font *fallback, hb_buffer_t *buffer,
                        const List<TTF_GlyphPosition> &known, List<TTF_GlyphPosition> *glyphs) {
  const TTF_GlyphPosition *end = known.end();
  for (const TTF_GlyphPosition *at = known.begin(); at < end;) {
    bool missing, more;
    const TTF_GlyphPosition *stop = PassCluster(at, end, &missing);
    while (stop < end) {
      const TTF_GlyphPosition *next = PassCluster(stop, end, &more);
      if (more != missing) break;
      stop = next;
    }
    if (missing ? !TTF_ShapeTextWithFallbacks(run, fallback, buffer, at, stop, glyphs)
                : (glyphs->Append(at, size_t(stop - at)), glyphs->Failed())) {
      return false;
    }
    at = stop;
  }
  return true;
}

// Fills glyphs with those of a run of one script and direction.
static bool ShapePiece(const TextRun &run, hb_buffer_t *buffer, List<TTF_GlyphPosition> *glyphs) {
  glyphs->Restart();
  if (!ShapeWithFont(run, buffer, glyphs)) return false;
  if (!run.font->fallbacks || !CountMissing(glyphs->begin(), glyphs->end())) return true;
  TTF_Font *fallback = Reach(run.font, Way::kFallbacks)->next_reached;
  for (; fallback && CountMissing(glyphs->begin(), glyphs->end()); fallback = fallback->next_reached) {
    List<TTF_GlyphPosition> filled;
    if (!AskFallback(run, fallback, buffer, *glyphs, &filled)) return false;
    glyphs->Clear();
    glyphs->Append(filled.begin(), filled.Count());
    if (glyphs->Failed()) return false;
  }
  return true;
}

// Lines of several directions and scripts

namespace {
struct Piece {
  int start, end, level;  // in bytes; as bidi.h tells
};

// Cuts a line into pieces that HarfBuzz can shape, each of one level and one script.
class Cutter {
 public:
  explicit Cutter(const TextRun &line) : line_(line), blanks_(line.length) {
    auto is_blank = [](char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; };
    while (line.levels && blanks_ && is_blank(line.text[blanks_ - 1])) --blanks_;
  }

  // The piece from a byte on.
  Piece Cut(int start) const {
    const char *at = line_.text + start;
    const int level = LevelAt(start);
    hb_script_t script = HB_SCRIPT_INVALID;
    for (auto left = size_t(line_.length - start); left;) {
      const auto place = int(at - line_.text);
      if (LevelAt(place) != level) return {start, place, level};
      const uint32_t character = StepCharacter(&at, &left);
      const hb_script_t next = line_.script ? HB_SCRIPT_INVALID : ScriptOf(character);
      if (next == HB_SCRIPT_INVALID || next == script) continue;
      if (script == HB_SCRIPT_INVALID) {
        script = next;
      } else if (!IsMark(character)) {  // marks stay with their letter
        return {start, place, level};
      }
    }
    return {start, line_.length, level};
  }

 private:
  // Blanks at the end of a line follow the paragraph, not the word before them.
  int LevelAt(int place) const {
    if (!line_.levels) return 0;
    return place < blanks_ ? line_.levels[place] & kLevel : line_.levels[place] / kLeftwards;
  }

  // Invalid for characters that go with any script. Japanese mixes its own in every word.
  static hb_script_t ScriptOf(uint32_t character) {
    if (character < 'A') return HB_SCRIPT_INVALID;
    if (character <= 'z') return character <= 'Z' || character >= 'a' ? HB_SCRIPT_LATIN : HB_SCRIPT_INVALID;
    const hb_script_t script = hb_unicode_script(hb_unicode_funcs_get_default(), character);
    switch (script) {
      case HB_SCRIPT_COMMON:
      case HB_SCRIPT_INHERITED:
      case HB_SCRIPT_UNKNOWN:
        return HB_SCRIPT_INVALID;
      case HB_SCRIPT_HIRAGANA:
      case HB_SCRIPT_KATAKANA:
        return HB_SCRIPT_HAN;
      default:
        return script;
    }
  }
  static bool IsMark(uint32_t character) {
    const auto category = hb_unicode_general_category(hb_unicode_funcs_get_default(), character);
    return category == HB_UNICODE_GENERAL_CATEGORY_NON_SPACING_MARK ||
           category == HB_UNICODE_GENERAL_CATEGORY_SPACING_MARK ||
           category == HB_UNICODE_GENERAL_CATEGORY_ENCLOSING_MARK;
  }

  const TextRun &line_;
  int blanks_;  // where those at the end begin
};
}  // namespace

// From the order in which pieces are read to that from left to right: what runs leftwards is turned round, from the
// innermost level out.
static void OrderPieces(const List<Piece> &pieces) {
  int level = 0;
  for (const Piece &piece : pieces) level = std::max(level, piece.level);
  for (; level; --level) {
    auto is_inside = [=](const Piece &piece) { return piece.level >= level; };
    for (Piece *from = pieces.begin(), *to; from < pieces.end(); from = std::find_if(to, pieces.end(), is_inside)) {
      to = std::find_if_not(from, pieces.end(), is_inside);
      std::reverse(from, to);
    }
  }
}

static bool ShapeLine(const TextRun &run, TTF_GlyphPositions *positions) {
  hb_buffer_t *buffer = run.font->shaped;
  positions->leftwards = run.direction == TTF_DIRECTION_RTL;
  if (run.direction >= TTF_DIRECTION_LTR && run.direction <= TTF_DIRECTION_BTT) {
    return ShapePiece(run, buffer, &positions->glyphs);
  }
  TextRun line = run;
  List<uint8_t> levels;
  if (!line.levels && !FindLevels(run.text, run.length, &levels)) return false;
  if (!levels.Empty()) line.levels = levels.Data();
  positions->leftwards = line.length && line.levels && *line.levels & kLeftwards;

  auto shape = [&](const Piece &piece, List<TTF_GlyphPosition> *glyphs) {
    const TTF_Direction direction = piece.level % 2 ? TTF_DIRECTION_RTL : TTF_DIRECTION_LTR;
    return ShapePiece({run.font, run.text + piece.start, piece.end - piece.start, direction, run.script}, buffer,
                      glyphs);
  };
  const Cutter cutter(line);
  Piece piece = cutter.Cut(0);
  if (piece.end == line.length) return shape(piece, &positions->glyphs);
  List<Piece> pieces;
  for (; pieces.Push(piece), piece.end < line.length; piece = cutter.Cut(piece.end)) continue;
  if (pieces.Failed()) return false;
  OrderPieces(pieces);
  positions->glyphs.Restart();
  List<TTF_GlyphPosition> glyphs;
  for (const Piece &next : pieces) {
    if (!shape(next, &glyphs)) return false;
    MoveClusters(glyphs.begin(), glyphs.end(), next.start);
    positions->glyphs.Append(glyphs.begin(), glyphs.Count());
  }
  return !positions->glyphs.Failed();
}

bool TTF_ShapeText(const TextRun &run, TTF_GlyphPositions *positions) {
  const bool shaped = ShapeLine(run, positions);
  if (run.length <= kLongestKept) return shaped;
  // HarfBuzz's buffers only grow. One like the former can also be made while the program ends.
  hb_buffer_t *fresh = hb_buffer_create_similar(run.font->shaped);
  if (!hb_buffer_allocation_successful(fresh)) return shaped;
  hb_buffer_set_replacement_codepoint(fresh, hb_buffer_get_replacement_codepoint(run.font->shaped));  // not copied
  hb_buffer_destroy(run.font->shaped);
  run.font->shaped = fresh;
  return shaped;
}

uint32_t TTF_GetGlyphScript(uint32_t ch) {
  uint32_t tag = hb_script_to_iso15924_tag(hb_unicode_script(hb_unicode_funcs_get_default(), ch));
  if (!tag) VYR_SetError("Unknown script");
  return tag;
}
