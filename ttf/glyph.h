// Glyphs of a font: their boxes, and their images as they are needed. One thread a font.
#pragma once
#include <cmath>

#include "base/numbers.h"
#include "base/owner.h"
#include "font.h"

// Whole pixels of a 26.6 number.
inline int Floor(FT_Pos position) { return int(position >> 6); }
inline int Ceil(FT_Pos position) { return int((position + 63) >> 6); }

// Pixels or 64ths of them from the face, in the size of the font.
inline int Scaled(const TTF_Font *font, int value) {
  return font->scale == 1 ? value : SaturateToInt<int>(std::round(value * font->scale));
}

// Damaged fonts can have letters that are hundreds of times as wide and as high as they should be. No sound font comes
// near to this limit, which grows with its size and with the length of the text in bytes.
bool MayBeSoLarge(const TTF_Font *font, int length, int width, int height);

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

// Makes an image of a picture in any of FreeType's formats, and bold if the font is. The box is its place in the font's
// size. False with an error.
bool TakeImage(const TTF_Font *font, const FT_Bitmap &bitmap, const GlyphBox &box, Look look, TTF_GlyphImage *image);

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
