// Fonts, and what hangs on them. A font, the fonts that it falls back on, their texts and engines belong to one thread
// at a time.
#pragma once
#include <proto/freetype.h>
#include <proto/harfbuzz.h>
#include <vyr3_ttf.h>

#include "hash_table.h"
#include "layout.h"

struct FontSource;  // the stream that a font and its copies read

// That one font falls back on another. It stands in a list of each.
struct FallbackLink {
  TTF_Font *user, *fallback;
  FallbackLink *next_fallback;  // of the same user, in the order in which they are asked
  FallbackLink *next_user;      // of the same fallback
};

// A text as its font knows it. It lies in the text's own allocation, and the text puts it into the list and out of it.
// FontChanged marks it as changed; a font that closes takes its texts out of the list and leaves them
// without a font.
struct FontText {
  TTF_Text *text;
  FontText *next, *previous;  // texts of the same font
};

struct TTF_Font {
  TTF_Font *previous = nullptr, *next = nullptr;  // open fonts; guarded by the opener's lock

  FontSource *source = nullptr;
  FT_StreamRec stream = {};
  FT_Library freetype = nullptr;  // its own, so that no font waits for another
  FT_Face face = nullptr;
  int face_index = 0;
  bool documents = false;        // holds glyphs as SVG, and they can be drawn; otherwise outlines take their place
  FT_Stroker stroker = nullptr;  // while there is an outline
  hb_font_t *shaper = nullptr;
  hb_buffer_t *shaped = nullptr;    // for all texts: HarfBuzz frees what new ones need when main returns
  VYR_PropertiesID properties = 0;  // until somebody asks

  float size = 0;    // in points
  double scale = 1;  // of pictures in colour, which come in a few sizes
  int hdpi = 0, vdpi = 0;
  int height = 0, ascent = 0, descent = 0, line_skip = 0;  // in pixels, as all that follow
  int underline_top = 0, strikethrough_top = 0;            // from the top of a line
  int line_thickness = 0;                                  // of both
  int em = 0;                                              // the size
  int overhang = 0;                                        // what bold glyphs are wider than those of the face
  int outline = 0;

  int weight = 0;
  TTF_FontStyleFlags style = 0;  // without what the face itself is
  bool kerning = true;
  bool subpixel = false;  // glyphs may begin between two pixels
  bool sdf = false;
  int spacing = 0;                   // 26.6
  int load_flags = 0;                // FreeType's, for the hinting
  hb_language_t language = nullptr;  // null or without a name: the user's
  uint32_t script = 0;
  TTF_Direction direction = TTF_DIRECTION_INVALID;
  TTF_HorizontalAlignment alignment = TTF_HORIZONTAL_ALIGN_LEFT;

  uint32_t generation = 0;              // as TTF_GetFontGeneration tells it
  TTF_HashTable *glyphs = nullptr;      // index -> TTF_CachedGlyph
  TTF_HashTable *characters = nullptr;  // code point -> index, 0 for missing ones
  LayoutCache layouts;

  FallbackLink *fallbacks = nullptr, *users = nullptr;
  FontText *texts = nullptr;
  uint32_t walk = 0;  // see links.h, for all three
  TTF_Font *next_reached = nullptr;
  FallbackLink *reached_by = nullptr;
};

// After every change of a font: marks all texts that may look different now, also those of fonts that fall back on it,
// and forgets their layouts. kImages: images of its glyphs are no longer valid either.
enum class Stale { kLayouts, kImages };
void FontChanged(TTF_Font *font, Stale what);

// After a change of size, style or outline: height, ascent and all that follows from them.
void TTF_UpdateFontMetrics(TTF_Font *font);

// False with an error as long as TTF_Init hasn't been called.
bool RequireLibrary();

// The message, and behind it what FreeType says. Returns false.
bool TTF_SetFreeTypeError(const char *message, FT_Error error);
