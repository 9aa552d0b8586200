// How a font looks and behaves, as far as it isn't its size. One thread a font.
#include <algorithm>

#include "base/errors.h"
#include "font.h"
#include "library.h"

// Stores a setting, and if it is another one, tells what depends on the font. False without a font.
template <class T>
static bool Change(TTF_Font *font, T TTF_Font::*setting, T value, Stale stale = Stale::kLayouts) {
  if (!font) return InvalidParameter("font");
  if (font->*setting == value) return true;
  font->*setting = value;
  FontChanged(font, stale);
  return true;
}

template <class T>
static T Get(const TTF_Font *font, T TTF_Font::*setting, T otherwise) {
  if (!font) InvalidParameter("font");
  return font ? font->*setting : otherwise;
}

static bool HasFlag(const TTF_Font *font, FT_Long flag) {
  return font ? (font->face->face_flags & flag) != 0 : InvalidParameter("font");
}

VYR_PropertiesID TTF_GetFontProperties(TTF_Font *font) {
  if (!font) return InvalidParameter("font"), 0;
  if (!font->properties) font->properties = VYR_CreateProperties();
  return font->properties;
}

uint32_t TTF_GetFontGeneration(TTF_Font *font) { return Get(font, &TTF_Font::generation, 0u); }

// Looks

static TTF_FontStyleFlags OwnStyle(const TTF_Font *font) {
  FT_Long flags = font->face->style_flags;
  return (flags & FT_STYLE_FLAG_BOLD ? TTF_STYLE_BOLD : 0) | (flags & FT_STYLE_FLAG_ITALIC ? TTF_STYLE_ITALIC : 0);
}

void TTF_SetFontStyle(TTF_Font *font, TTF_FontStyleFlags style) {
  if (!font) return void(InvalidParameter("font"));
  TTF_FontStyleFlags changed = font->style ^ (style & ~OwnStyle(font));
  if (!changed) return;
  font->style ^= changed;
  const int height = font->height;  // a line may raise it; slanted glyphs are the wider, the higher they can be
  TTF_UpdateFontMetrics(font);
  const bool wider = font->style & TTF_STYLE_ITALIC && font->height != height;
  FontChanged(font, wider || changed & (TTF_STYLE_BOLD | TTF_STYLE_ITALIC) ? Stale::kImages : Stale::kLayouts);
}

TTF_FontStyleFlags TTF_GetFontStyle(const TTF_Font *font) {
  return font ? font->style | OwnStyle(font) : (InvalidParameter("font"), ~0u);
}

static bool SetStroker(TTF_Font *font, int outline) {
  if (!outline) {
    FT_Stroker_Done(font->stroker);
    font->stroker = nullptr;
    return true;
  }
  VYR_PropertiesID props = TTF_GetFontProperties(font);
  if (!props) return false;
  FT_Error error = font->stroker ? 0 : FT_Stroker_New(font->freetype, &font->stroker);
  if (error) return TTF_SetFreeTypeError("Couldn't create font stroker", error);
  auto number = [=](const char *name, int unset) { return VYR_GetNumberProperty(props, name, unset); };
  FT_Stroker_Set(font->stroker, FT_Fixed(outline) * 64,
                 FT_Stroker_LineCap(number(TTF_PROP_FONT_OUTLINE_LINE_CAP_NUMBER, FT_STROKER_LINECAP_ROUND)),
                 FT_Stroker_LineJoin(number(TTF_PROP_FONT_OUTLINE_LINE_JOIN_NUMBER, FT_STROKER_LINEJOIN_ROUND)),
                 FT_Fixed(number(TTF_PROP_FONT_OUTLINE_MITER_LIMIT_NUMBER, 0)));
  return true;
}

bool TTF_SetFontOutline(TTF_Font *font, int outline) {
  if (!font) return InvalidParameter("font");
  outline = std::clamp(outline, 0, 0x7FFF);  // FreeType draws no larger pictures
  if (font->outline == outline) return true;
  if (!SetStroker(font, outline)) return false;
  font->outline = outline;
  TTF_UpdateFontMetrics(font);
  FontChanged(font, Stale::kImages);
  return true;
}

int TTF_GetFontOutline(const TTF_Font *font) { return Get(font, &TTF_Font::outline, -1); }

void TTF_SetFontHinting(TTF_Font *font, TTF_HintingFlags hinting) {
  if (!font) return void(InvalidParameter("font"));
  bool subpixel = hinting == TTF_HINTING_LIGHT_SUBPIXEL;
  int flags = hinting == TTF_HINTING_LIGHT || subpixel ? FT_LOAD_TARGET_LIGHT
              : hinting == TTF_HINTING_MONO            ? FT_LOAD_TARGET_MONO
              : hinting == TTF_HINTING_NONE            ? FT_LOAD_NO_HINTING
                                                       : FT_LOAD_DEFAULT;
  if (font->load_flags == flags && font->subpixel == subpixel) return;
  font->load_flags = flags;
  font->subpixel = subpixel;
  hb_ft_font_set_load_flags(font->shaper, flags);
  hb_ft_font_changed(font->shaper);  // it remembers advances
  FontChanged(font, Stale::kImages);
}

TTF_HintingFlags TTF_GetFontHinting(const TTF_Font *font) {
  if (!font) return InvalidParameter("font"), TTF_HINTING_INVALID;
  if (font->subpixel) return TTF_HINTING_LIGHT_SUBPIXEL;
  return font->load_flags == FT_LOAD_TARGET_LIGHT  ? TTF_HINTING_LIGHT
         : font->load_flags == FT_LOAD_TARGET_MONO ? TTF_HINTING_MONO
         : font->load_flags == FT_LOAD_NO_HINTING  ? TTF_HINTING_NONE
                                                   : TTF_HINTING_NORMAL;
}

bool TTF_SetFontSDF(TTF_Font *font, bool enabled) { return Change(font, &TTF_Font::sdf, enabled, Stale::kImages); }
bool TTF_GetFontSDF(const TTF_Font *font) { return Get(font, &TTF_Font::sdf, false); }
int TTF_GetFontWeight(const TTF_Font *font) { return Get(font, &TTF_Font::weight, -1); }

// Lines

void TTF_SetFontWrapAlignment(TTF_Font *font, TTF_HorizontalAlignment align) {
  bool known = align >= TTF_HORIZONTAL_ALIGN_LEFT && align <= TTF_HORIZONTAL_ALIGN_RIGHT;
  if (known || !font) Change(font, &TTF_Font::alignment, align);
}
TTF_HorizontalAlignment TTF_GetFontWrapAlignment(const TTF_Font *font) {
  return Get(font, &TTF_Font::alignment, TTF_HORIZONTAL_ALIGN_INVALID);
}

int TTF_GetFontHeight(const TTF_Font *font) { return Get(font, &TTF_Font::height, 0); }
int TTF_GetFontAscent(const TTF_Font *font) {
  return font ? font->ascent + 2 * font->outline : InvalidParameter("font");
}
int TTF_GetFontDescent(const TTF_Font *font) { return Get(font, &TTF_Font::descent, 0); }

void TTF_SetFontLineSkip(TTF_Font *font, int lineskip) { Change(font, &TTF_Font::line_skip, lineskip); }
int TTF_GetFontLineSkip(const TTF_Font *font) { return Get(font, &TTF_Font::line_skip, 0); }
void TTF_SetFontKerning(TTF_Font *font, bool enabled) { Change(font, &TTF_Font::kerning, enabled); }
bool TTF_GetFontKerning(const TTF_Font *font) { return Get(font, &TTF_Font::kerning, false); }

bool TTF_SetFontCharSpacing(TTF_Font *font, int spacing) {
  return Change(font, &TTF_Font::spacing, std::clamp(spacing, -0x7FFF, 0x7FFF) * 64);
}
int TTF_GetFontCharSpacing(TTF_Font *font) { return Get(font, &TTF_Font::spacing, 0) >> 6; }

// What the file says

bool TTF_FontIsFixedWidth(const TTF_Font *font) { return HasFlag(font, FT_FACE_FLAG_FIXED_WIDTH); }
bool TTF_FontIsScalable(const TTF_Font *font) { return HasFlag(font, FT_FACE_FLAG_SCALABLE); }
int TTF_GetNumFontFaces(const TTF_Font *font) { return font ? int(font->face->num_faces) : InvalidParameter("font"); }
const char *TTF_GetFontFamilyName(const TTF_Font *font) {
  return font ? font->face->family_name : (InvalidParameter("font"), nullptr);
}
const char *TTF_GetFontStyleName(const TTF_Font *font) {
  return font ? font->face->style_name : (InvalidParameter("font"), nullptr);
}

// Languages

bool TTF_SetFontDirection(TTF_Font *font, TTF_Direction direction) {
  return Change(font, &TTF_Font::direction, direction);
}
TTF_Direction TTF_GetFontDirection(TTF_Font *font) { return Get(font, &TTF_Font::direction, TTF_DIRECTION_INVALID); }

uint32_t TTF_StringToTag(const char *string) {
  uint32_t tag = 0;
  for (int shift = 24; string && *string && shift >= 0; shift -= 8) tag |= uint32_t(uint8_t(*string++)) << shift;
  return tag;
}

void TTF_TagToString(uint32_t tag, char *string, size_t size) {
  if (!string) return;
  for (size_t i = 0; i < std::min<size_t>(size, 4); ++i) string[i] = char(tag >> (24 - 8 * i));
  if (size > 4) string[4] = 0;
}

bool TTF_SetFontScript(TTF_Font *font, uint32_t script) { return Change(font, &TTF_Font::script, script); }
uint32_t TTF_GetFontScript(TTF_Font *font) { return Get(font, &TTF_Font::script, 0u); }

bool TTF_SetFontLanguage(TTF_Font *font, const char *language_bcp47) {
  if (!font) return InvalidParameter("font");
  hb_language_t language = FindLanguage(language_bcp47 ? language_bcp47 : "");
  return language && Change(font, &TTF_Font::language, language);
}
