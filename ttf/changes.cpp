// What a change of a font makes stale.
#include <vyr3_ttf/engine.h>

#include "glyph.h"
#include "library.h"
#include "links.h"
#include "text.h"

static void MarkTexts(TTF_Font *font) {
  for (FontText *text = font->texts; text; text = text->next) MarkText(text->text);
}

void FontChanged(TTF_Font *font, Stale what) {
  // Other changes leave the glyph images in use.
  if (what == Stale::kImages) {
    TTF_ClearHashTable(font->glyphs);
    font->generation = NewGeneration();
  }
  // Fonts that use this one hold texts and layouts built on it, so each one reached is marked too.
  for (TTF_Font *user = Reach(font, Way::kUsers); user; user = user->next_reached) {
    MarkTexts(user);
    for (LayoutCache::Entry &entry : user->layouts.entries) entry.valid = false;
  }
}
