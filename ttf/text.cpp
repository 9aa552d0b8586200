// Text objects: their life, their settings, and when they are laid out. One thread at a time.
#include "text.h"

#include <vyr3/math.h>

#include <algorithm>
#include <new>

// Keeps each text in one TextRecord, with what the application sees at its front, and does the
// work late. Setters of font, position and layout settings store a value and mark the layout
// dirty. TTF_UpdateText then works in two stages: the layout, and the engine's object made from
// its operations. Each stage has its own dirty flag, cleared only on success, so the next update
// retries a failed one. ChangeFont also keeps the text in the list of its font.
static bool CheckText(const TTF_Text *text) { return text || InvalidParameter("text"); }

// Null passes: such a text is laid out, but no engine object is made for it.
static bool CheckEngine(const TTF_TextEngine *engine) {
  constexpr uint32_t kSmallest = 16;  // the record's size where pointers have four bytes
  return !engine || engine->version >= kSmallest ||
         VYR_SetError("Invalid engine, should be initialized with VYR_INIT_INTERFACE()");
}

// Moves the text from its font's list to that of another; null: none.
static void ChangeFont(TTF_Text *text, TTF_Font *font) {
  FontText *link = &Inside(text)->link;
  // The first text of a list has none before it, so there the font's own pointer moves on instead.
  if (TTF_Font *old = text->internal->font) {
    (link->previous ? link->previous->next : old->texts) = link->next;
    if (link->next) link->next->previous = link->previous;
  }
  *link = {text, font ? font->texts : nullptr, nullptr};
  if (link->next) link->next->previous = link;
  if (font) font->texts = link;
  text->internal->font = font;
  MarkText(text);
}

TTF_Text *TTF_CreateText(TTF_TextEngine *engine, TTF_Font *font, const char *string, size_t length) {
  if (!CheckEngine(engine)) return nullptr;
  void *memory = VYR_AllocateMemory(sizeof(TextRecord));
  if (!memory) return nullptr;
  // The parentheses matter: they zero the fields without initializers, so that the string, font
  // and properties start as null and TTF_DestroyText can clear up a half-made text.
  auto *record = new (memory) TextRecord();
  TTF_Text *text = &record->text;
  text->internal = &record->state;
  record->state.layout = &record->layout;
  record->state.color = {1, 1, 1, 1};
  record->state.engine = engine;
  if (!TTF_SetTextString(text, string, length)) return TTF_DestroyText(text), nullptr;
  ChangeFont(text, font);
  return text;
}

// Must run while state.engine is still the engine that made the object.
static void DropEngineText(TTF_Text *text) {
  TTF_TextState &state = *text->internal;
  if (state.engine_text && state.engine->DestroyText) state.engine->DestroyText(state.engine->userdata, text);
  state.engine_text = nullptr;
}

// The engine's object goes first, while the operations are still in place. The arrays belong to
// the record's lists, so only the pointers are cleared, and the next layout can take over
// unchanged lines.
static void DropLayout(TTF_Text *text) {
  TTF_TextState &state = *text->internal;
  DropEngineText(text);
  state.engine_dirty = true;
  state.ops = nullptr;
  state.clusters = nullptr;
  state.layout->line_starts = nullptr;
  state.num_ops = state.num_clusters = text->num_lines = state.w = state.h = 0;
}

void TTF_DestroyText(TTF_Text *text) {
  if (!text) return;
  DropLayout(text);
  // Otherwise the font's list would keep a pointer to freed memory.
  ChangeFont(text, nullptr);
  if (text->internal->props) VYR_DestroyProperties(text->internal->props);
  VYR_FreeMemory(text->text);
  Inside(text)->~TextRecord();
  VYR_FreeMemory(text);
}

bool TTF_UpdateText(TTF_Text *text) {
  if (!CheckText(text)) return false;
  TTF_TextState &state = *text->internal;
  if (state.layout_dirty) {
    DropLayout(text);
    // Without a font or a string there is nothing to lay out: the text counts as done, with size
    // 0.
    if (state.font && text->text && !TTF_LayoutTextObject(text)) return false;
    state.layout_dirty = false;
  }
  if (state.engine_dirty) {
    const TTF_TextEngine *engine = state.engine;
    // An engine isn't called for a text without operations.
    if (engine && engine->CreateText && state.num_ops && !engine->CreateText(engine->userdata, text)) return false;
    state.engine_dirty = false;
  }
  return true;
}

VYR_PropertiesID TTF_GetTextProperties(TTF_Text *text) {
  if (!CheckText(text)) return 0;
  if (!text->internal->props) text->internal->props = VYR_CreateProperties();
  return text->internal->props;
}

bool TTF_SetTextEngine(TTF_Text *text, TTF_TextEngine *engine) {
  if (!CheckText(text)) return false;
  // The same engine again keeps its object.
  if (engine == text->internal->engine) return true;
  if (!CheckEngine(engine)) return false;
  DropEngineText(text);
  text->internal->engine = engine;
  // Only the second stage is repeated; the layout stays.
  return text->internal->engine_dirty = true;
}
TTF_TextEngine *TTF_GetTextEngine(TTF_Text *text) { return CheckText(text) ? text->internal->engine : nullptr; }

bool TTF_SetTextFont(TTF_Text *text, TTF_Font *font) {
  if (!CheckText(text)) return false;
  if (font != text->internal->font) ChangeFont(text, font);
  return true;
}
TTF_Font *TTF_GetTextFont(TTF_Text *text) { return CheckText(text) ? text->internal->font : nullptr; }

// Stores a setting; the text is laid out anew if that changed it.
template <class T>
static bool Change(TTF_Text *text, T *setting, T value) {
  // Marks the whole string as changed. An equal value keeps the layout and the engine's object.
  if (*setting != value) MarkText(text);
  *setting = value;
  return true;
}

bool TTF_SetTextDirection(TTF_Text *text, TTF_Direction direction) {
  return CheckText(text) && Change(text, &text->internal->layout->direction, direction);
}
TTF_Direction TTF_GetTextDirection(TTF_Text *text) {
  if (!CheckText(text)) return TTF_DIRECTION_INVALID;
  // This only sets the error; the result is then TTF_DIRECTION_INVALID.
  if (!text->internal->layout->direction && !text->internal->font) InvalidParameter("font");
  return TextDirectionOf(text);
}
bool TTF_SetTextScript(TTF_Text *text, uint32_t script) {
  return CheckText(text) && Change(text, &text->internal->layout->script, script);
}
uint32_t TTF_GetTextScript(TTF_Text *text) {
  if (!CheckText(text)) return 0;
  if (!text->internal->layout->script && !text->internal->font) InvalidParameter("font");
  return TextScriptOf(text);
}

bool TTF_SetTextColor(TTF_Text *text, uint8_t r, uint8_t g, uint8_t b, uint8_t a) {
  return TTF_SetTextColorFloat(text, r / 255.0f, g / 255.0f, b / 255.0f, a / 255.0f);
}
bool TTF_SetTextColorFloat(TTF_Text *text, float r, float g, float b, float a) {
  if (!CheckText(text)) return false;
  // Marks nothing, since no operation holds a color.
  text->internal->color = {r, g, b, a};
  return true;
}

template <class T>
static void Put(T *output, T value) {
  if (output) *output = value;
}

bool TTF_GetTextColor(TTF_Text *text, uint8_t *r, uint8_t *g, uint8_t *b, uint8_t *a) {
  // ToBytes rounds, so bytes come back as they were set: 51 is stored as 0.2, and 0.2 * 255 + 0.5
  // is cut to 51.
  VYR_Color color = text ? ToBytes(text->internal->color) : VYR_Color{255, 255, 255, 255};
  Put(r, color.r), Put(g, color.g), Put(b, color.b), Put(a, color.a);
  return CheckText(text);
}
bool TTF_GetTextColorFloat(TTF_Text *text, float *r, float *g, float *b, float *a) {
  VYR_FColor color = text ? text->internal->color : VYR_FColor{1, 1, 1, 1};
  Put(r, color.r), Put(g, color.g), Put(b, color.b), Put(a, color.a);
  return CheckText(text);
}

bool TTF_SetTextPosition(TTF_Text *text, int x, int y) {
  // A new position needs a new layout: x indents the first line, and y is added to the top and the
  // height.
  return CheckText(text) && Change(text, &text->internal->x, x) && Change(text, &text->internal->y, y);
}
bool TTF_GetTextPosition(TTF_Text *text, int *x, int *y) {
  Put(x, text ? text->internal->x : 0);
  Put(y, text ? text->internal->y : 0);
  return CheckText(text);
}

bool TTF_SetTextWrapWidth(TTF_Text *text, int wrap_width) {
  // Negative widths become 0, so -5 after 0 changes nothing.
  return CheckText(text) && Change(text, &text->internal->layout->wrap_width, std::max(wrap_width, 0));
}
bool TTF_GetTextWrapWidth(TTF_Text *text, int *wrap_width) {
  Put(wrap_width, text ? text->internal->layout->wrap_width : 0);
  return CheckText(text);
}
bool TTF_SetTextWrapWhitespaceVisible(TTF_Text *text, bool visible) {
  return CheckText(text) && Change(text, &text->internal->layout->wrap_whitespace_visible, visible);
}
bool TTF_GetTextWrapWhitespaceVisible(TTF_Text *text) {
  return CheckText(text) && text->internal->layout->wrap_whitespace_visible;
}

bool TTF_GetTextSize(TTF_Text *text, int *w, int *h) {
  Put(w, 0);
  Put(h, 0);
  // This runs the engine's stage too, so a failure there also leaves both sizes at 0.
  if (!TTF_UpdateText(text)) return false;
  Put(w, text->internal->w);
  Put(h, text->internal->h);
  return true;
}
