// Glyphs of a font: their boxes, and their images as they are needed. One thread a font.
#pragma once
#include "base/owner.h"
#include "font.h"

// Whole pixels of a 26.6 number.
inline int Floor(FT_Pos position) { return int(position >> 6); }
inline int Ceil(FT_Pos position) { return int((position + 63) >> 6); }

enum class Look {
  kMono,      // one byte a pixel: 0 or 1
  kCoverage,  // one byte a pixel: 0 to 255
  kColor,     // the glyph's own colours if it has them, else coverage, or distances if the font wants them
  kLCD        // one word a pixel: coverage of its red, green and blue part
};

// Rows follow each other without gaps.
struct TTF_GlyphImage {
  OwnedMemory<uint8_t> pixels{};               // null when there is nothing to see
  int left = 0, top = 0, width = 0, rows = 0;  // as in a GlyphBox
  bool color = false;                          // words: alpha, red, green, blue
  bool distances = false;                      // from the glyph's edge, which is 128
};

struct TTF_CachedGlyph {
  uint32_t index;
  GlyphBox box = {};
  int advance = 0;  // 26.6
  bool measured = false;

  TTF_GlyphImage mono;
  TTF_GlyphImage image;  // the latest of the other looks
  bool has_mono = false, has_image = false;
  Look look = Look::kCoverage;
  int shift = 0;  // of the image to the right, in 64ths of a pixel
};

// For the table of a font's glyphs.
void DestroyCachedGlyph(void *userdata, const void *key, const void *value);

// With box and advance; null with an error. It stays until the font's next change or close.
TTF_CachedGlyph *MeasureGlyph(TTF_Font *font, uint32_t index);

// Null with an error. It stays as it is until the next image of the same glyph.
const TTF_GlyphImage *TTF_GetGlyph(TTF_Font *font, uint32_t index, Look look, int shift);

uint32_t FindCharacter(TTF_Font *font, uint32_t character);  // its glyph's index, 0 if the font doesn't have it
