/*
 * Measures and draws single glyphs of a font and keeps both results, so that callers can ask again
 * cheaply. Each glyph index has one record in the font's table, which starts empty and gains a box
 * and then images on demand. Measuring and drawing both load the glyph into the face's single slot
 * and go on from there, so nothing may load another glyph in between. Characters are turned into
 * indices by a second table and, where the font lacks them, by its fallbacks; the functions for
 * the application rest on these steps.
 */
#include "glyph.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "base/errors.h"
#include "base/numbers.h"
#include "base/surface.h"
#include "links.h"

// The limit is 4194304 pixels, or 512 em squares for each glyph if that is more: an em of 20 gives
// 204800 and leaves the first limit in force, an em of 100 gives 5120000. Doubles keep the
// products from overflowing.
bool MayBeSoLarge(const TTF_Font *font, int length, int width, int height) {
  const double em = font->em + 2 * font->outline, most = std::max(0x1p22, 512 * em * em * length);
  return double(width) * height <= most;
}

constexpr int kSlant = 13930;  // what a pixel further up moves to the right, in italics; 16.16

static void *KeyOf(uint32_t number) { return reinterpret_cast<void *>(uintptr_t(number)); }

void DestroyCachedGlyph(void *, const void *, const void *value) {
  auto *glyph = static_cast<TTF_CachedGlyph *>(const_cast<void *>(value));
  glyph->~TTF_CachedGlyph();
  VYR_FreeMemory(glyph);
}

// Finds the record of an index or adds an empty one, which isn't measured yet. If the table
// doesn't take it, nobody else owns it, and it is destroyed here.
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

// For fonts with SVG the look doesn't matter: MeasureGlyph loads with kCoverage, and it has to see
// the same form of the glyph that is drawn later.
static bool WantsColor(const TTF_Font *font, Look look) {
  return FT_HAS_SVG(font->face) ? font->documents : look == Look::kColor;
}

static bool LoadSlot(TTF_Font *font, uint32_t index, Look look) {
  FT_Error error = FT_Load_Glyph(font->face, index, font->load_flags | (WantsColor(font, look) ? FT_LOAD_COLOR : 0));
  return !error || TTF_SetFreeTypeError("FT_Load_Glyph() failed", error);
}

// The place of the slot's picture, in the font's size.
static GlyphBox PictureBox(const TTF_Font *font) {
  const FT_GlyphSlot slot = font->face->glyph;
  auto size = [=](unsigned pixels) { return pixels ? std::max(Scaled(font, int(pixels)), 1) : 0; };
  return {Scaled(font, slot->bitmap_left), Scaled(font, slot->bitmap_top), size(slot->bitmap.width),
          size(slot->bitmap.rows)};
}

// The left edge of a slanted outline, if it is further to the left: what is below the baseline moves there.
static int SlantedLeft(const FT_Outline &outline, int upright) {
  FT_Pos left = FT_Pos(upright) * 64;
  for (int i = 0; i < outline.n_points; ++i) {
    // A point 10 pixels below the baseline has y = -640, which moves it by -136, about 2 pixels to
    // the left.
    left = std::min(left, outline.points[i].x + FT_MulFix(outline.points[i].y, kSlant));
  }
  return Floor(left);
}

// From the slot, without the outline that the font may add. Smooth pictures fill all pixels that an outline touches,
// whatever FreeType expects with the font's hinting.
static void Measure(const TTF_Font *font, TTF_CachedGlyph *glyph) {
  const FT_GlyphSlot slot = font->face->glyph;
  const FT_Glyph_Metrics &metrics = slot->metrics;
  GlyphBox box = PictureBox(font);
  // Rounds outwards to whole pixels: an outline from -10 to 650 in 26.6 has left -1 and width 11 +
  // 1 = 12.
  if (slot->format == FT_GLYPH_FORMAT_OUTLINE) {
    FT_BBox reach;
    FT_Outline_Get_CBox(&slot->outline, &reach);
    box.left = Floor(reach.xMin);
    box.top = Ceil(reach.yMax);
    box.width = Ceil(reach.xMax) - box.left;
    box.rows = box.top - Floor(reach.yMin);
  }
  // Slots with neither outline nor picture, and blanks, still have metrics to go by.
  if (!box.left && !box.top && !box.width && !box.rows) {
    box.left = Floor(metrics.horiBearingX);
    box.top = Floor(metrics.horiBearingY);
    box.width = Ceil(metrics.horiBearingX + metrics.width) - box.left;
    box.rows = Ceil(metrics.height);
  }
  glyph->advance = Scaled(font, int(slot->advance.x));
  if (font->style & TTF_STYLE_BOLD) {
    box.width += font->overhang;
    glyph->advance += font->overhang * 64;
  }
  if (font->style & TTF_STYLE_ITALIC && slot->format == FT_GLYPH_FORMAT_OUTLINE) {
    const int left = SlantedLeft(slot->outline, box.left);
    // The slant moves the top by height * 13930 / 65536, 4 pixels for a height of 20, and the left
    // edge may move the other way; the box grows by both.
    box.width += int(int64_t(font->height) * kSlant >> 16) + box.left - left;
    box.left = left;
  }
  // A shift by a part of a pixel can touch one more column.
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

// Images

static FT_Render_Mode ModeOf(const TTF_Font *font, Look look) {
  if (font->face->glyph->format == FT_GLYPH_FORMAT_SVG) return FT_RENDER_MODE_NORMAL;  // it knows no other
  if (look == Look::kLCD) return FT_RENDER_MODE_LCD;
  if (look == Look::kColor && font->sdf) return FT_RENDER_MODE_SDF;
  return look == Look::kMono ? FT_RENDER_MODE_MONO : FT_RENDER_MODE_NORMAL;
}

// Distances are finer when they come from the outline, but wrong where it overlaps itself. Then they come from the
// drawn picture.
static FT_Error RenderSlot(FT_GlyphSlot slot, FT_Render_Mode mode) {
  if (slot->format == FT_GLYPH_FORMAT_BITMAP) return FT_Err_Ok;
  const bool from_picture = mode == FT_RENDER_MODE_SDF && slot->outline.flags & FT_OUTLINE_OVERLAP;
  // The first rendering turns the slot into a picture, and the second then takes the distances
  // from that.
  const FT_Error error = from_picture ? FT_Render_Glyph(slot, FT_RENDER_MODE_NORMAL) : FT_Err_Ok;
  return error ? error : FT_Render_Glyph(slot, mode);
}

// What FreeType can't draw stays empty, so that one bad glyph doesn't cost the text.
static bool Draw(const TTF_Font *font, FT_Render_Mode mode, Look look, TTF_GlyphImage *image) {
  FT_GlyphSlot slot = font->face->glyph;
  const FT_Error error = RenderSlot(slot, mode);
  if (error == FT_Err_Out_Of_Memory) return TTF_SetFreeTypeError("FT_Render_Glyph() failed", error);
  if (error) return true;
  return TakeImage(font, slot->bitmap, PictureBox(font), look, image);
}

// Draws a line around the slot's outline.
static bool DrawOutlined(const TTF_Font *font, FT_Render_Mode mode, Look look, TTF_GlyphImage *image) {
  FT_GlyphSlot slot = font->face->glyph;
  FT_Glyph glyph;
  FT_Error error = FT_Get_Glyph(slot, &glyph);
  if (error) return TTF_SetFreeTypeError("FT_Get_Glyph() failed", error);
  FT_Glyph_Stroke(&glyph, font->stroker, 1);
  // The slot borrows the stroked outline for the drawing. Its own must be back before
  // FT_Done_Glyph frees the borrowed points, or the slot would be left pointing to them.
  const FT_Outline own = slot->outline;
  slot->outline = reinterpret_cast<FT_OutlineGlyph>(glyph)->outline;
  // A stroked line overlaps itself, so the flag sends RenderSlot by way of the picture.
  if (mode == FT_RENDER_MODE_SDF) slot->outline.flags |= FT_OUTLINE_OVERLAP;
  const bool drawn = Draw(font, mode, look, image);
  slot->outline = own;
  FT_Done_Glyph(glyph);
  return drawn;
}

static bool TTF_LoadGlyph(TTF_Font *font, TTF_CachedGlyph *glyph, Look look, int shift, TTF_GlyphImage *image) {
  if (!LoadSlot(font, glyph->index, look)) return false;
  FT_GlyphSlot slot = font->face->glyph;
  bool outline = slot->format == FT_GLYPH_FORMAT_OUTLINE;
  // Measured before the outline is shifted and slanted, as Measure allows for both by itself;
  // afterwards they would count twice.
  if (!glyph->measured) Measure(font, glyph);
  if (!MayBeSoLarge(font, 1, glyph->box.width, glyph->box.rows)) return VYR_SetError("Glyph too large");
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

// A record holds one mono image and one other. A request for another look or shift replaces the
// latter, so shifts of 0, 16 and 0 draw three times, and a pointer from an earlier call then shows
// the new image. A mono image is kept whatever the shift.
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

// The picture comes from the font that has the character, with that font's size and style.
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
  // Blanks and glyphs that couldn't be drawn give a surface of a single pixel, and the type stays
  // TTF_IMAGE_INVALID.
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
      // White with the coverage as alpha: 0x80 becomes 0x80FFFFFF. Distances go the same way.
      for (int x = 0; x < image->width; ++x) to[x] = uint32_t(*from++) << 24 | 0xFFFFFF;
    }
  }
  if (image_type) *image_type = image->color ? TTF_IMAGE_COLOR : image->distances ? TTF_IMAGE_SDF : TTF_IMAGE_ALPHA;
  return surface;
}

bool TTF_GetGlyphMetrics(TTF_Font *font, uint32_t ch, int *minx, int *maxx, int *miny, int *maxy, int *advance) {
  if (!font) return InvalidParameter("font");
  FoundGlyph found = TTF_FindGlyphInFallbacks(font, ch);
  // If no font has the character, the index is 0, and the font's own glyph for missing characters
  // is measured.
  const TTF_CachedGlyph *glyph = MeasureGlyph(found.font ? found.font : font, found.index);
  if (!glyph) return false;
  const GlyphBox &box = glyph->box;
  if (minx) *minx = box.left;
  // The box leaves out the outline, which adds to both sides: left 1, width 10 and an outline of 2
  // reach to 15.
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
  // Only this font is asked, not its fallbacks; a character it lacks goes in as glyph 0.
  FT_Error error = FT_Get_Kerning(font->face, FindCharacter(font, previous_ch), FindCharacter(font, ch),
                                  FT_KERNING_DEFAULT, &between);
  if (error) return TTF_SetFreeTypeError("Couldn't get glyph kerning", error);
  // Rounded down: -40 in 26.6, at a scale of 1, becomes -1.
  if (kerning) *kerning = Floor(Scaled(font, int(between.x)));
  return true;
}
