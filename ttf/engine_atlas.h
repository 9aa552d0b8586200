// What engines have in common: the images of glyphs lie in a few large textures, shared by all texts, and a text
// becomes rectangles that are sorted so that few calls draw them. An engine adds its kind of texture. One thread at a
// time.
#pragma once
#include "atlas.h"
#include "text.h"

struct AtlasGlyph;

// A texture full of glyphs. They stay after the last text that showed them, until their room is needed.
struct AtlasPage {
  AtlasPage(int page_width, int page_height) : width(page_width), height(page_height), atlas(width, height) {}
  const int width, height;
  Atlas atlas;
  void *texture = nullptr;
  AtlasPage *next = nullptr;
  int users = 0;                                  // of its glyphs, all together
  AtlasGlyph *idle = nullptr, *newest = nullptr;  // those without users; the first is the oldest
  uint32_t last_use = 0;                          // as AtlasEngine::texts_made counts
};

struct AtlasGlyph {
  uint32_t generation, index;  // of its font, and in it; no two fonts ever have the same generation
  TTF_ImageType type;
  AtlasPage *page;
  AtlasCell cell;
  VYR_Rect image;               // in the page
  uint32_t made, last_use;      // as AtlasEngine::texts_made counts
  int users;                    // rectangles of texts
  bool replaced;                // by a copy on another page; goes with its last user
  AtlasGlyph *previous, *next;  // without users: older and newer
};

struct AtlasQuad {
  AtlasGlyph *glyph;  // null for a rectangle in the text's colour
  VYR_Rect source;    // in the page
  VYR_Rect place;     // from the text's corner
  int order;          // of the operation in the text
};

// What TTF_TextState::engine_text points to.
struct AtlasText {
  TTF_Text *text;
  AtlasText *previous, *next;  // of the same engine
  int count;
  int room;          // for so many of them
  AtlasQuad *quads;  // behind this record
  void *drawing;     // what the engine made of them, in one block of memory; may be null
};

// One engine's textures; owner is its AtlasEngine::owner. Those that fail set an error.
struct AtlasTextures {
  void *(*create)(void *owner, int width, int height);
  void (*destroy)(void *owner, void *texture);
  bool (*upload)(void *owner, void *texture, const VYR_Rect &place, VYR_Surface *image);
  int padding;         // free pixels to the right of each image and below it
  bool larger_images;  // get a texture of their own size
};

struct AtlasEngine {
  TTF_TextEngine engine;  // what the application has
  const AtlasTextures *textures;
  void *owner;
  int size;
  AtlasPage *pages;       // the first ones are filled first, so that the last ones can close
  TTF_HashTable *glyphs;  // AtlasGlyph, by itself
  AtlasText *texts;
  AtlasText *spare;  // the memory of a text that is being changed; may be null
  uint32_t texts_made;
};

using CreateEngineText = bool (*)(void *userdata, TTF_Text *text);

// Fills in all of a zeroed engine. False with an error; EndAtlasEngine is right then, too. create tells engines apart,
// so each has its own; it calls CreateAtlasText.
bool StartAtlasEngine(AtlasEngine *engine, CreateEngineText create, const AtlasTextures *textures, void *owner,
                      int size);
// The texts that are left lose their engine.
void EndAtlasEngine(AtlasEngine *engine);

// The operations of a TTF_TextEngine; userdata is the AtlasEngine.
bool CreateAtlasText(void *userdata, TTF_Text *text);
void DestroyAtlasText(void *userdata, TTF_Text *text);

// The engine, if create says that it is of this kind, or null.
AtlasEngine *AtlasEngineOf(TTF_TextEngine *engine, CreateEngineText create);

// Brings a text up to date before it is drawn. False with an error, also when its engine is another.
bool UpdateAtlasText(TTF_Text *text, CreateEngineText create);

// The part of a text that can be seen, from the text's corner. Most of a long text can't.
struct AtlasView {
  AtlasView(int64_t x, int64_t y, int64_t w, int64_t h) : left(x), top(y), right(x + w), bottom(y + h) {}
  bool Shows(const AtlasQuad &quad) const {
    const VYR_Rect &place = quad.place;
    return place.y < bottom && place.y + int64_t(place.h) > top && place.x < right && place.x + int64_t(place.w) > left;
  }
  const int64_t left, top, right, bottom;
};

// Rectangles that one call can draw.
struct AtlasRun {
  const AtlasPage *page;  // null for rectangles in the text's colour
  TTF_ImageType type;
  const AtlasQuad *quads;
  int count;
};

// Calls draw(run) for each run of a text, until one fails. A text may have nothing to draw.
template <class Draw>
bool ForEachRun(const TTF_Text *text, Draw draw) {
  auto *drawn = static_cast<const AtlasText *>(text->internal->engine_text);
  auto page_of = [](const AtlasQuad &quad) { return quad.glyph ? quad.glyph->page : nullptr; };
  auto type_of = [](const AtlasQuad &quad) { return quad.glyph ? quad.glyph->type : TTF_IMAGE_INVALID; };
  for (int i = 0; drawn && i < drawn->count;) {
    const AtlasQuad *first = drawn->quads + i, *end = drawn->quads + drawn->count, *last = first;
    while (last != end && page_of(*last) == page_of(*first) && type_of(*last) == type_of(*first)) ++last;
    if (!draw(AtlasRun{page_of(*first), type_of(*first), first, int(last - first)})) return false;
    i = int(last - drawn->quads);
  }
  return true;
}
