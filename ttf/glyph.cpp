#include "glyph.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <new>

#include "base/errors.h"
#include "base/numbers.h"
#include "base/surface.h"
#include "links.h"

constexpr int kSlant = 13930;  // what a pixel further up moves to the right, in italics; 16.16

static void *KeyOf(uint32_t number) { return reinterpret_cast<void *>(uintptr_t(number)); }

void DestroyCachedGlyph(void *, const void *, const void *value) {
  auto *glyph = static_cast<TTF_CachedGlyph *>(const_cast<void *>(value));
  glyph->~TTF_CachedGlyph();
  VYR_FreeMemory(glyph);
}

static TTF_CachedGlyph *GlyphRecord(TTF_Font *font, uint32_t index) {
  const void *known;
  if (TTF_FindInHashTable(font->glyphs, KeyOf(index), &known)) {
    return static_cast<TTF_CachedGlyph *>(const_cast<void *>(known));
  }
  void *memory = VYR_AllocateMemory(sizeof(TTF_CachedGlyph));
  if (!memory) return nullptr;
  auto *glyph = new (memory) TTF_CachedGlyph{index};
  if (TTF_InsertIntoHashTable(font->glyphs, KeyOf(index), glyph, true)) return glyph;
  DestroyCachedGlyph(nullptr, nullptr, glyph);
  return nullptr;
}

// SVG documents only where something draws them; the font's outlines take their place.
static bool WantsColor(const TTF_Font *font, Look look) {
  if (FT_HAS_SVG(font->face)) return GetSVGGlyphHooks() != nullptr;
  return look == Look::kColor;
}

static bool LoadSlot(TTF_Font *font, uint32_t index, Look look) {
  FT_Error error = FT_Load_Glyph(font->face, index, font->load_flags | (WantsColor(font, look) ? FT_LOAD_COLOR : 0));
  return !error || TTF_SetFreeTypeError("FT_Load_Glyph() failed", error);
}

// From the slot, without the outline that the font may add.
static void Measure(const TTF_Font *font, TTF_CachedGlyph *glyph) {
  const FT_GlyphSlot slot = font->face->glyph;
  const FT_Glyph_Metrics &metrics = slot->metrics;
  GlyphBox box = {slot->bitmap_left, slot->bitmap_top, int(slot->bitmap.width), int(slot->bitmap.rows)};
  if (!box.left && !box.top && !box.width && !box.rows) {
    box.left = Floor(metrics.horiBearingX);
    box.top = Floor(metrics.horiBearingY);
    box.width = Ceil(metrics.horiBearingX + metrics.width) - box.left;
    box.rows = Ceil(metrics.height);
  }
  glyph->advance = int(slot->advance.x);
  if (font->style & TTF_STYLE_BOLD) {
    box.width += font->overhang;
    glyph->advance += font->overhang * 64;
  }
  if (font->style & TTF_STYLE_ITALIC && slot->format == FT_GLYPH_FORMAT_OUTLINE) {
    box.width += int(int64_t(font->height) * kSlant >> 16);
  }
  if (font->subpixel) ++box.width;
  if (font->sdf) {
    box.width += 2 * kDistanceMargin;
    box.rows += 2 * kDistanceMargin;
  }
  glyph->box = box;
  glyph->measured = true;
}

TTF_CachedGlyph *MeasureGlyph(TTF_Font *font, uint32_t index) {
  TTF_CachedGlyph *glyph = GlyphRecord(font, index);
  if (!glyph || glyph->measured) return glyph;
  if (!LoadSlot(font, index, Look::kCoverage)) return nullptr;
  Measure(font, glyph);
  return glyph;
}

// Pixels

static uint32_t WordOfPremultiplied(const uint8_t *bgra) {
  uint32_t alpha = bgra[3];
  auto part = [&](int i) { return alpha ? std::min(255u, (bgra[i] * 255 + alpha / 2) / alpha) : 0; };
  return alpha << 24 | part(2) << 16 | part(1) << 8 | part(0);
}

static int DarknessOf(const uint8_t *bgra) {
  return bgra[3] ? 255 - (bgra[0] * 18 / 255 + bgra[1] * 182 / 255 + bgra[2] * 54 / 255) : 0;
}

// Coverage of a pixel in any of FreeType's formats.
static int CoverageOf(const uint8_t *row, int x, int mode) {
  switch (mode) {
    case FT_PIXEL_MODE_MONO:
      return row[x / 8] >> (7 - x % 8) & 1 ? 255 : 0;
    case FT_PIXEL_MODE_GRAY2:
      return row[x / 4] >> (7 - x % 4 * 2) & 1 ? 169 : 0;
    case FT_PIXEL_MODE_GRAY4: {
      int level = row[x / 2] >> (x % 2 ? 0 : 4) & 15;
      return level ? level * 256 / 15 - 1 : 0;
    }
    case FT_PIXEL_MODE_BGRA:
      return DarknessOf(row + x * 4);
    case FT_PIXEL_MODE_LCD:
      return row[x * 3 + 1];
    default:
      return row[x];
  }
}

static void ConvertRow(const uint8_t *row, int mode, Look look, int width, uint8_t *to) {
  auto *words = reinterpret_cast<uint32_t *>(to);
  if (look == Look::kColor && mode == FT_PIXEL_MODE_BGRA) {
    for (int x = 0; x < width; ++x) words[x] = WordOfPremultiplied(row + x * 4);
  } else if (look == Look::kLCD && mode == FT_PIXEL_MODE_LCD) {
    for (int x = 0; x < width; ++x) words[x] = uint32_t(row[x * 3] << 16 | row[x * 3 + 1] << 8 | row[x * 3 + 2]);
  } else if (look == Look::kLCD) {
    for (int x = 0; x < width; ++x) words[x] = uint32_t(CoverageOf(row, x, mode)) * 0x010101;
  } else if (look == Look::kMono) {
    for (int x = 0; x < width; ++x) to[x] = CoverageOf(row, x, mode) >= 128;
  } else if (mode == FT_PIXEL_MODE_GRAY) {
    memcpy(to, row, size_t(width));
  } else {
    for (int x = 0; x < width; ++x) to[x] = uint8_t(CoverageOf(row, x, mode));
  }
}

// Each pixel takes in its left neighbour, as often as the glyph gets pixels wider.
static void Embolden(uint8_t *row, int bytes, int step, int times, Look look, bool distances) {
  for (int i = 0; i < times; ++i) {
    for (int x = bytes - 1; x >= step; --x) {
      int here = row[x], left = row[x - step];
      row[x] = uint8_t(look == Look::kMono ? here | left
                       : distances         ? std::max(here, left)
                                           : std::min(here + left, 255));
    }
  }
}

static bool TakeImage(const TTF_Font *font, const FT_Bitmap &bitmap, Look look, TTF_GlyphImage *image) {
  bool lcd = bitmap.pixel_mode == FT_PIXEL_MODE_LCD;
  int source_width = int(bitmap.width) / (lcd ? 3 : 1), extra = font->style & TTF_STYLE_BOLD ? font->overhang : 0;
  image->color = look == Look::kColor && bitmap.pixel_mode == FT_PIXEL_MODE_BGRA;
  if (!source_width || !bitmap.rows || !bitmap.buffer) return true;
  int pixel = image->color || look == Look::kLCD ? 4 : 1, row_size, size;
  if (bitmap.rows > INT_MAX || source_width > INT_MAX - extra ||
      !CheckedMultiply(source_width + extra, pixel, &row_size) || !CheckedMultiply(row_size, int(bitmap.rows), &size)) {
    return VYR_SetError("Glyph too large");
  }
  image->pixels.Reset(static_cast<uint8_t *>(VYR_AllocateZeroedMemory(1, size_t(size))));
  if (!image->pixels) return false;
  image->width = source_width + extra;
  image->rows = int(bitmap.rows);
  for (int y = 0; y < image->rows; ++y) {
    int place = bitmap.pitch < 0 ? y - image->rows + 1 : y;  // those are stored upwards
    uint8_t *row = image->pixels.Get() + ptrdiff_t(y) * row_size;
    ConvertRow(bitmap.buffer + ptrdiff_t(place) * bitmap.pitch, bitmap.pixel_mode, look, source_width, row);
    if (extra && !image->color) Embolden(row, row_size, pixel, extra, look, image->distances);
  }
  return true;
}

// Images

static FT_Render_Mode ModeOf(const TTF_Font *font, Look look) {
  if (look == Look::kLCD) return FT_RENDER_MODE_LCD;
  if (look == Look::kColor && font->sdf) return FT_RENDER_MODE_SDF;
  return look == Look::kMono && font->face->glyph->format != FT_GLYPH_FORMAT_SVG ? FT_RENDER_MODE_MONO
                                                                                 : FT_RENDER_MODE_NORMAL;
}

// The slot's outline with a line around it.
static bool DrawOutlined(const TTF_Font *font, FT_Render_Mode mode, Look look, TTF_GlyphImage *image) {
  FT_Glyph glyph;
  FT_Error error = FT_Get_Glyph(font->face->glyph, &glyph);
  if (error) return TTF_SetFreeTypeError("FT_Get_Glyph() failed", error);
  FT_Glyph_Stroke(&glyph, font->stroker, 1);
  error = FT_Glyph_To_Bitmap(&glyph, mode, nullptr, 1);
  auto *drawn = reinterpret_cast<FT_BitmapGlyph>(glyph);
  if (!error) {
    image->left = drawn->left;
    image->top = drawn->top;
  }
  bool taken =
      error ? TTF_SetFreeTypeError("FT_Glyph_To_Bitmap() failed", error) : TakeImage(font, drawn->bitmap, look, image);
  FT_Done_Glyph(glyph);
  return taken;
}

// What FreeType can't draw stays empty, so that one bad glyph doesn't cost the text.
static bool Draw(const TTF_Font *font, FT_Render_Mode mode, Look look, TTF_GlyphImage *image) {
  FT_GlyphSlot slot = font->face->glyph;
  FT_Error error = slot->format == FT_GLYPH_FORMAT_BITMAP ? 0 : FT_Render_Glyph(slot, mode);
  if (error == FT_Err_Out_Of_Memory) return TTF_SetFreeTypeError("FT_Render_Glyph() failed", error);
  if (error) return true;
  image->left = slot->bitmap_left;
  image->top = slot->bitmap_top;
  return TakeImage(font, slot->bitmap, look, image);
}

static bool TTF_LoadGlyph(TTF_Font *font, TTF_CachedGlyph *glyph, Look look, int shift, TTF_GlyphImage *image) {
  if (!LoadSlot(font, glyph->index, look)) return false;
  FT_GlyphSlot slot = font->face->glyph;
  bool outline = slot->format == FT_GLYPH_FORMAT_OUTLINE;
  if (look == Look::kLCD && slot->format == FT_GLYPH_FORMAT_BITMAP) {
    return VYR_SetError("LCD mode not possible with bitmap font");
  }
  if (!glyph->measured) Measure(font, glyph);
  if (outline) FT_Outline_Translate(&slot->outline, shift, 0);
  if (outline && font->style & TTF_STYLE_ITALIC) {
    const FT_Matrix slant = {0x10000, kSlant, 0, 0x10000};
    FT_Outline_Transform(&slot->outline, &slant);
  }
  FT_Render_Mode mode = ModeOf(font, look);
  image->distances = outline && mode == FT_RENDER_MODE_SDF;
  bool outlined = outline && font->stroker && slot->outline.n_points;  // not a blank
  return outlined ? DrawOutlined(font, mode, look, image) : Draw(font, mode, look, image);
}

const TTF_GlyphImage *TTF_GetGlyph(TTF_Font *font, uint32_t index, Look look, int shift) {
  TTF_CachedGlyph *glyph = GlyphRecord(font, index);
  if (!glyph) return nullptr;
  bool mono = look == Look::kMono;
  // Without colours and distances, both of these look alike.
  if (look == Look::kColor && !font->sdf && !FT_HAS_COLOR(font->face) && !FT_HAS_SVG(font->face))
    look = Look::kCoverage;
  if (mono && glyph->has_mono) return &glyph->mono;
  if (!mono && glyph->has_image && glyph->look == look && glyph->shift == shift) return &glyph->image;
  TTF_GlyphImage drawn;
  if (!TTF_LoadGlyph(font, glyph, look, shift, &drawn)) return nullptr;
  if (mono) {
    glyph->has_mono = true;
    return &(glyph->mono = std::move(drawn));
  }
  glyph->has_image = true;
  glyph->look = look;
  glyph->shift = shift;
  return &(glyph->image = std::move(drawn));
}

// Characters

uint32_t FindCharacter(TTF_Font *font, uint32_t character) {
  const void *known;
  if (TTF_FindInHashTable(font->characters, KeyOf(character), &known))
    return uint32_t(reinterpret_cast<uintptr_t>(known));
  uint32_t index = FT_Get_Char_Index(font->face, character);
  TTF_InsertIntoHashTable(font->characters, KeyOf(character), KeyOf(index), true);
  return index;
}

struct FoundGlyph {
  TTF_Font *font;  // null: no font has it
  uint32_t index;
};
static FoundGlyph TTF_FindGlyphInFallbacks(TTF_Font *font, uint32_t character) {
  if (uint32_t index = FindCharacter(font, character)) return {font, index};
  for (font = Reach(font, Way::kFallbacks)->next_reached; font; font = font->next_reached) {
    if (uint32_t index = FindCharacter(font, character)) return {font, index};
  }
  return {};
}

bool TTF_FontHasGlyph(TTF_Font *font, uint32_t ch) {
  return font ? TTF_FindGlyphInFallbacks(font, ch).font != nullptr : InvalidParameter("font");
}

VYR_Surface *TTF_GetGlyphImage(TTF_Font *font, uint32_t ch, TTF_ImageType *image_type) {
  if (image_type) *image_type = TTF_IMAGE_INVALID;
  if (!font) return InvalidParameter("font"), nullptr;
  FoundGlyph found = TTF_FindGlyphInFallbacks(font, ch);
  if (!found.font) return VYR_SetError("Codepoint not in font"), nullptr;
  return TTF_GetGlyphImageForIndex(found.font, found.index, image_type);
}

VYR_Surface *TTF_GetGlyphImageForIndex(TTF_Font *font, uint32_t glyph_index, TTF_ImageType *image_type) {
  if (image_type) *image_type = TTF_IMAGE_INVALID;
  if (!font) return InvalidParameter("font"), nullptr;
  const TTF_GlyphImage *image = TTF_GetGlyph(font, glyph_index, Look::kColor, 0);
  if (!image) return nullptr;
  if (!image->pixels) return VYR_CreateSurface(1, 1, VYR_PIXELFORMAT_ARGB8888);
  VYR_Surface *surface = VYR_CreateSurface(image->width, image->rows, VYR_PIXELFORMAT_ARGB8888);
  if (!surface) return nullptr;
  const uint8_t *from = image->pixels.Get();
  for (int y = 0; y < image->rows; ++y) {
    auto *to = reinterpret_cast<uint32_t *>(RowOf(surface, y));
    if (image->color) {
      memcpy(to, from, size_t(image->width) * 4);
      from += image->width * 4;
    } else {
      for (int x = 0; x < image->width; ++x) to[x] = uint32_t(*from++) << 24 | 0xFFFFFF;
    }
  }
  if (image_type) *image_type = image->color ? TTF_IMAGE_COLOR : image->distances ? TTF_IMAGE_SDF : TTF_IMAGE_ALPHA;
  return surface;
}

bool TTF_GetGlyphMetrics(TTF_Font *font, uint32_t ch, int *minx, int *maxx, int *miny, int *maxy, int *advance) {
  if (!font) return InvalidParameter("font");
  FoundGlyph found = TTF_FindGlyphInFallbacks(font, ch);
  const TTF_CachedGlyph *glyph = MeasureGlyph(found.font ? found.font : font, found.index);
  if (!glyph) return false;
  const GlyphBox &box = glyph->box;
  if (minx) *minx = box.left;
  if (maxx) *maxx = box.left + box.width + 2 * font->outline;
  if (miny) *miny = box.top - box.rows;
  if (maxy) *maxy = box.top + 2 * font->outline;
  if (advance) *advance = Ceil(glyph->advance);
  return true;
}

bool TTF_GetGlyphKerning(TTF_Font *font, uint32_t previous_ch, uint32_t ch, int *kerning) {
  if (kerning) *kerning = 0;
  if (!font) return InvalidParameter("font");
  auto is_mark = [](uint32_t character) { return character == 0xFEFF || character == 0xFFFE; };  // of the byte order
  if (is_mark(previous_ch) || is_mark(ch)) return true;
  FT_Vector between;
  FT_Error error = FT_Get_Kerning(font->face, FindCharacter(font, previous_ch), FindCharacter(font, ch),
                                  FT_KERNING_DEFAULT, &between);
  if (error) return TTF_SetFreeTypeError("Couldn't get glyph kerning", error);
  if (kerning) *kerning = Floor(between.x);
  return true;
}
