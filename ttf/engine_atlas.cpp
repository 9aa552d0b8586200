/*
 * Turns laid-out texts into sorted rectangles over shared glyph textures, and decides which glyph
 * images stay in those. CreateAtlasText walks a text's operations; for a glyph, AddQuad asks
 * Acquire, which finds the image in the hash table or renders, places and uploads it. Users are
 * counted per glyph and per page; a glyph without users waits in its page's idle list until
 * FindRoomIn needs its place or the page closes. Ages are differences of texts_made, so they count
 * texts, not time, and survive the unsigned counter's wrapping. EndAtlasEngine must run before the
 * engine's memory is freed.
 */
#include "engine_atlas.h"

#include <algorithm>
#include <functional>
#include <new>
#include <utility>

#include "base/owner.h"
#include "base/surface.h"

// After how many texts that did without it a glyph may make room for another, and a page closes.
static constexpr uint32_t kSomeTexts = 50, kManyTexts = 1000;

// Indices of one font give neighbouring values, and the factor moves those of another font
// elsewhere. Overflow just wraps, since the type is unsigned.
static uint32_t HashGlyph(void *, const void *key) {
  auto *glyph = static_cast<const AtlasGlyph *>(key);
  return glyph->generation * 0x9E3779B1u + glyph->index;
}
// Compares nothing but index and generation, because the key that Acquire looks up has no other
// field filled in.
static bool MatchGlyph(void *, const void *first, const void *second) {
  auto *a = static_cast<const AtlasGlyph *>(first), *b = static_cast<const AtlasGlyph *>(second);
  return a->index == b->index && a->generation == b->generation;
}

bool StartAtlasEngine(AtlasEngine *engine, CreateEngineText create, const AtlasTextures *textures, void *owner,
                      int size) {
  engine->engine = {uint32_t(sizeof engine->engine), engine, create, DestroyAtlasText};
  engine->textures = textures;
  engine->owner = owner;
  engine->size = size;
  // The table gets no function to free its entries: Drop and FindGlyph go on using a glyph after
  // removing it.
  engine->glyphs = TTF_CreateHashTable(128, HashGlyph, MatchGlyph, nullptr, nullptr);
  return engine->glyphs;
}

AtlasEngine *AtlasEngineOf(TTF_TextEngine *engine, CreateEngineText create) {
  return engine && engine->CreateText == create ? static_cast<AtlasEngine *>(engine->userdata) : nullptr;
}

bool UpdateAtlasText(TTF_Text *text, CreateEngineText create) {
  if (!text || !AtlasEngineOf(text->internal->engine, create)) return InvalidParameter("text");
  return TTF_UpdateText(text);
}

// ---- Pages

static AtlasPage *OpenPage(AtlasEngine *engine, int width, int height) {
  // Memory comes first, so a texture that can't be made leaves only memory to give back, which
  // OwnedMemory does.
  OwnedMemory<char> memory(static_cast<char *>(VYR_AllocateMemory(sizeof(AtlasPage))));
  void *texture = memory ? engine->textures->create(engine->owner, width, height) : nullptr;
  if (!texture) return nullptr;
  auto *page = new (memory.Take()) AtlasPage(width, height);
  page->texture = texture;
  // New pages go to the end, so FindRoom keeps trying the older ones first and the later ones can
  // run empty.
  AtlasPage **link = &engine->pages;
  while (*link) link = &(*link)->next;
  return *link = page;
}

// ---- Glyphs without users

static void Unlink(AtlasGlyph *glyph) {
  // Only for a glyph in the idle list. One in use has stale or null links, and following them
  // would cut the list.
  AtlasPage *page = glyph->page;
  (glyph->previous ? glyph->previous->next : page->idle) = glyph->next;
  (glyph->next ? glyph->next->previous : page->newest) = glyph->previous;
}

static void Free(AtlasGlyph *glyph) {
  glyph->page->atlas.Return(&glyph->cell);
  VYR_FreeMemory(glyph);
}

// For glyphs without users only: those are both in the table and in the idle list. A replaced
// glyph is in neither, so Release calls Free directly.
static void Drop(AtlasEngine *engine, AtlasGlyph *glyph) {
  TTF_RemoveFromHashTable(engine->glyphs, glyph);
  Unlink(glyph);
  Free(glyph);
}

static void Release(AtlasEngine *engine, AtlasGlyph *glyph) {
  AtlasPage *page = glyph->page;
  // The list is appended to with the current count, so it stays sorted by last_use, oldest first.
  // FindRoomIn relies on that.
  glyph->last_use = page->last_use = engine->texts_made;
  --page->users;
  if (--glyph->users) return;
  if (glyph->replaced) return Free(glyph);
  glyph->previous = page->newest;
  glyph->next = nullptr;
  (page->newest ? page->newest->next : page->idle) = glyph;
  page->newest = glyph;
}

// The page must have no users. Glyphs in use aren't in the idle list, so they would stay behind in
// the table and in texts, pointing to a freed page.
static void ClosePage(AtlasEngine *engine, AtlasPage *page) {
  while (page->idle) Drop(engine, page->idle);
  AtlasPage **link = &engine->pages;
  while (*link != page) link = &(*link)->next;
  *link = page->next;
  engine->textures->destroy(engine->owner, page->texture);
  // The page was built by placement new in raw memory, so its destructor is called by hand before
  // that memory goes.
  page->~AtlasPage();
  VYR_FreeMemory(page);
}

static void CloseForgottenPages(AtlasEngine *engine) {
  for (AtlasPage *page = engine->pages, *next; page; page = next) {
    // Read beforehand, since ClosePage frees the page.
    next = page->next;
    bool forgotten = !page->users && engine->texts_made - page->last_use > kManyTexts;
    // The first page closes only if another follows, so one page always stays open.
    if (forgotten && (page != engine->pages || next)) ClosePage(engine, page);
  }
}

// ---- Glyphs

// In place of glyphs that the last texts did without, if need be.
static bool FindRoomIn(AtlasEngine *engine, AtlasPage *page, AtlasGlyph *glyph, int width, int height) {
  glyph->page = page;
  while (!page->atlas.Take(&glyph->cell, width, height)) {
    // If the oldest idle glyph is too recent, so are the others. With texts_made at 120, a
    // last_use of 69 makes way (51 texts) and one of 70 stays (50). Several may go before their
    // cells make a large enough gap.
    if (!page->idle || engine->texts_made - page->idle->last_use <= kSomeTexts) return false;
    Drop(engine, page->idle);
  }
  return true;
}

static bool FindRoom(AtlasEngine *engine, AtlasGlyph *glyph, const VYR_Surface *image) {
  // Padding counts towards the limit: with a padding of 1, an image 1024 wide doesn't fit a page
  // of 1024.
  const int width = image->w + engine->textures->padding, height = image->h + engine->textures->padding;
  int page_width = engine->size, page_height = engine->size;
  if (engine->textures->larger_images) {
    page_width = std::max(page_width, width);
    page_height = std::max(page_height, height);
  } else if (width > page_width || height > page_height) {
    return VYR_SetError("Glyph surface %dx%d larger than atlas texture %dx%d", image->w, image->h, engine->size,
                        engine->size);
  }
  for (AtlasPage *page = engine->pages; page; page = page->next) {
    if (FindRoomIn(engine, page, glyph, width, height)) return true;
  }
  AtlasPage *page = OpenPage(engine, page_width, page_height);
  return page && FindRoomIn(engine, page, glyph, width, height);
}

static AtlasGlyph *MakeGlyph(AtlasEngine *engine, TTF_Font *font, const AtlasGlyph &key) {
  OwnedMemory<AtlasGlyph> glyph(AllocateRecord<AtlasGlyph>());
  if (!glyph) return nullptr;
  *glyph = key;
  // Restarts the wait in FindGlyph: a copy that lands on a later page again isn't moved for
  // another kManyTexts texts.
  glyph->made = engine->texts_made;
  OwnedSurface image(TTF_GetGlyphImageForIndex(font, key.index, &glyph->type));
  if (!image || !FindRoom(engine, glyph.Get(), image.Get())) return nullptr;
  glyph->image = {glyph->cell.start, glyph->cell.Y(), image->w, image->h};
  // Inserting comes last, so the table never holds a glyph without pixels. Until Take, the glyph's
  // memory is still owned here, and only the cell has to be returned by hand.
  if (engine->textures->upload(engine->owner, glyph->page->texture, glyph->image, image.Get()) &&
      TTF_InsertIntoHashTable(engine->glyphs, glyph.Get(), glyph.Get(), false)) {
    return glyph.Take();
  }
  glyph->page->atlas.Return(&glyph->cell);
  return nullptr;
}

// Null also when the glyph has been on a later page for long: perhaps there is room for it further ahead by now.
static AtlasGlyph *FindGlyph(AtlasEngine *engine, const AtlasGlyph &key) {
  const void *found;
  if (!TTF_FindInHashTable(engine->glyphs, &key, &found)) return nullptr;
  auto *glyph = static_cast<AtlasGlyph *>(const_cast<void *>(found));
  // A glyph made at text 200 on the second page moves from text 1201 on.
  const bool moves = glyph->page != engine->pages && engine->texts_made - glyph->made > kManyTexts;
  if (moves && !glyph->users) return Drop(engine, glyph), nullptr;
  if (moves) {
    // Texts still point to the old copy, so it lives on outside the table, where the new copy
    // takes over its key. Release frees it with its last user.
    TTF_RemoveFromHashTable(engine->glyphs, glyph);
    glyph->replaced = true;
    return nullptr;
  }
  // Acquire is about to give it a user again, and FindRoomIn must not drop it meanwhile.
  if (!glyph->users) Unlink(glyph);
  return glyph;
}

// Gives a glyph one more user. Null with an error.
static AtlasGlyph *Acquire(AtlasEngine *engine, const TTF_GlyphOperation &op) {
  AtlasGlyph key = {op.glyph_font->generation, op.glyph_index}, *glyph = FindGlyph(engine, key);
  if (!glyph) glyph = MakeGlyph(engine, op.glyph_font, key);
  if (!glyph) return nullptr;
  ++glyph->users;
  ++glyph->page->users;
  return glyph;
}

// ---- Texts

// Fresh memory takes the system longer to give than a long text to fill.
static AtlasText *AllocateText(AtlasEngine *engine, int quads) {
  AtlasText *spare = std::exchange(engine->spare, nullptr);
  // At least half of the room must be used, so that a short text doesn't hold on to a long one's
  // memory. For 80 rectangles there is room for 90, which then serves 45 to 90.
  if (spare && quads <= spare->room && quads >= spare->room / 2) return spare;
  VYR_FreeMemory(spare);
  const int room = quads + quads / 8;  // it may grow
  auto *made = static_cast<AtlasText *>(VYR_AllocateMemory(sizeof(AtlasText) + size_t(room) * sizeof(AtlasQuad)));
  if (made) made->room = room;
  return made;
}

// Works for a half-built text too, since count covers only finished rectangles. The text itself
// must still exist, because its layout_dirty is read.
static void FreeText(AtlasEngine *engine, AtlasText *made) {
  for (int i = 0; i < made->count; ++i) {
    if (made->quads[i].glyph) Release(engine, made->quads[i].glyph);
  }
  VYR_FreeMemory(made->drawing);
  // A text about to be laid out again will soon want similar memory. After the swap, made is the
  // former spare, which is freed instead.
  if (made->text->internal->layout_dirty) std::swap(engine->spare, made);
  VYR_FreeMemory(made);
}

static bool AddQuad(AtlasEngine *engine, AtlasText *made, const TTF_TextDrawOp &op) {
  AtlasQuad quad = {};
  quad.order = made->count;
  if (op.kind == TTF_DRAWOP_FILL) {
    quad.place = op.fill.rect;
  } else {
    quad.glyph = Acquire(engine, op.glyph);
    if (!quad.glyph) return false;
    const VYR_Rect &image = quad.glyph->image, &source = op.glyph.src, &place = op.glyph.dst;
    // The operation may ask for more than the image has: from x = 2, a width of 12 in an image 10
    // wide becomes 8. The place shrinks alike, so pixels are never stretched.
    const int width = std::max(std::min(source.w, image.w - source.x), 0);
    const int height = std::max(std::min(source.h, image.h - source.y), 0);
    quad.source = {image.x + source.x, image.y + source.y, width, height};
    quad.place = {place.x, place.y, width, height};
  }
  made->quads[made->count++] = quad;
  return true;
}

// Glyphs come before fills; apart from that the text's order stays, since coloured glyphs hide what they cover. Without
// them it makes no difference, and glyphs of the same page can stay together.
static void Sort(AtlasQuad *quads, AtlasQuad *end) {
  auto colored = [](const AtlasQuad &quad) { return quad.glyph && quad.glyph->type == TTF_IMAGE_COLOR; };
  const bool by_page = std::none_of(quads, end, colored);
  // Order is unique within a text, so no two rectangles are equal and std::sort needn't be stable.
  // std::less gives pointers to unrelated pages a defined order, which a plain < doesn't.
  auto comes_before = [=](const AtlasQuad &a, const AtlasQuad &b) {
    if (!a.glyph != !b.glyph) return a.glyph != nullptr;
    if (by_page && a.glyph && a.glyph->page != b.glyph->page) return std::less<>()(a.glyph->page, b.glyph->page);
    return a.order < b.order;
  };
  if (!std::is_sorted(quads, end, comes_before)) std::sort(quads, end, comes_before);
}

bool CreateAtlasText(void *userdata, TTF_Text *text) {
  auto *engine = static_cast<AtlasEngine *>(userdata);
  const TTF_TextState &state = *text->internal;
  AtlasText *made = AllocateText(engine, state.num_ops);
  if (!made) return false;
  ++engine->texts_made;
  CloseForgottenPages(engine);
  *made = {text, nullptr, engine->texts, 0, made->room, reinterpret_cast<AtlasQuad *>(made + 1)};
  for (int i = 0; i < state.num_ops; ++i) {
    // The text isn't in the engine's list yet, so FreeText is enough here and DestroyAtlasText
    // would be wrong.
    if (!AddQuad(engine, made, state.ops[i])) return FreeText(engine, made), false;
  }
  Sort(made->quads, made->quads + made->count);
  if (made->next) made->next->previous = made;
  engine->texts = made;
  text->internal->engine_text = made;
  return true;
}

// Leaves engine_text pointing to the old record; a caller that keeps the text has to clear it.
void DestroyAtlasText(void *userdata, TTF_Text *text) {
  auto *engine = static_cast<AtlasEngine *>(userdata);
  auto *made = static_cast<AtlasText *>(text->internal->engine_text);
  (made->previous ? made->previous->next : engine->texts) = made->next;
  if (made->next) made->next->previous = made->previous;
  FreeText(engine, made);
}

void EndAtlasEngine(AtlasEngine *engine) {
  while (engine->texts) {
    // Fetched first, because destroying the text moves engine->texts on to the next one.
    TTF_TextState &state = *engine->texts->text->internal;
    DestroyAtlasText(engine, engine->texts->text);
    state.engine_text = nullptr;
    state.engine = nullptr;
    state.engine_dirty = true;
  }
  // Only now, as destroying texts may have filled it. Pages follow, since all their glyphs are
  // idle by then, and the table goes last because Drop still removes glyphs from it.
  VYR_FreeMemory(std::exchange(engine->spare, nullptr));
  while (engine->pages) ClosePage(engine, engine->pages);
  TTF_DestroyHashTable(engine->glyphs);
  engine->engine.CreateText = nullptr;
}
