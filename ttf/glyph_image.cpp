// From FreeType's pictures to images of glyphs. One thread a font.
#include <algorithm>
#include <climits>
#include <cstring>

#include "base/errors.h"
#include "glyph.h"

// FreeType's BGRA pixels come multiplied by alpha; this divides it out again, rounding to the
// nearest. Alpha 128 and part 64 give (64 * 255 + 64) / 128 = 128. A part larger than its alpha is
// cut to 255, or it would spill into the next part of the word. Alpha 0 gives 0 instead of a
// division by zero.
static uint32_t WordOfPremultiplied(const uint8_t *bgra) {
  uint32_t alpha = bgra[3];
  auto part = [&](int i) { return alpha ? std::min(255u, (bgra[i] * 255 + alpha / 2) / alpha) : 0; };
  return alpha << 24 | part(2) << 16 | part(1) << 8 | part(0);
}

// Dark counts as covered: opaque black gives 255 and opaque white 1, since the weights add up to
// 254. A clear pixel, with all its parts 0, would pass for black without the test of alpha.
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
      // Level 15 gives 255 and level 1 gives 16. Level 0 needs its own case, as the formula would
      // make it -1.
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

// For looks of words, to must lie at a multiple of 4; ConvertPicture sees to it with rows of whole
// words. A BGRA picture keeps its colours only for kColor and is turned into darkness for the
// other looks.
static void ConvertRow(const uint8_t *row, int mode, Look look, int width, uint8_t *to) {
  auto *words = reinterpret_cast<uint32_t *>(to);
  if (look == Look::kColor && mode == FT_PIXEL_MODE_BGRA) {
    for (int x = 0; x < width; ++x) words[x] = WordOfPremultiplied(row + x * 4);
  } else if (look == Look::kLCD && mode == FT_PIXEL_MODE_LCD) {
    for (int x = 0; x < width; ++x) words[x] = uint32_t(row[x * 3] << 16 | row[x * 3 + 1] << 8 | row[x * 3 + 2]);
  } else if (look == Look::kLCD) {
    // One coverage serves all three parts: 0x80 becomes 0x808080.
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
  // The inner loop runs from right to left, so that each byte reads its neighbour as it was before
  // this pass: 100, 0, 0 becomes 100, 100, 0 and then 100, 200, 100. The row must already have
  // room for the wider glyph. As step is the size of a pixel, red adds to red in LCD words.
  // Distances take the larger value, because a sum of two would not be a distance.
  for (int i = 0; i < times; ++i) {
    for (int x = bytes - 1; x >= step; --x) {
      int here = row[x], left = row[x - step];
      row[x] = uint8_t(look == Look::kMono ? here | left
                       : distances         ? std::max(here, left)
                                           : std::min(here + left, 255));
    }
  }
}

static const uint8_t *RowOf(const FT_Bitmap &bitmap, int y) {
  // With 3 rows and a pitch of -8, row 0 gets place -2, which is 16 bytes into the buffer, and row
  // 2 gets its start.
  const int place = bitmap.pitch < 0 ? y - int(bitmap.rows) + 1 : y;  // those are stored upwards
  return bitmap.buffer + ptrdiff_t(place) * bitmap.pitch;
}

// Reads image->distances, so the caller has to set it before.
static bool ConvertPicture(const TTF_Font *font, const FT_Bitmap &bitmap, Look look, TTF_GlyphImage *image) {
  bool lcd = bitmap.pixel_mode == FT_PIXEL_MODE_LCD;
  int source_width = int(bitmap.width) / (lcd ? 3 : 1), extra = font->style & TTF_STYLE_BOLD ? font->overhang : 0;
  image->color = look == Look::kColor && bitmap.pixel_mode == FT_PIXEL_MODE_BGRA;
  // An empty picture is no error: pixels, width and rows stay as the caller gave them.
  if (!source_width || !bitmap.rows || !bitmap.buffer) return true;
  int pixel = image->color || look == Look::kLCD ? 4 : 1, row_size, size;
  // The order counts: source_width + extra is added only once the sum is known to fit an int.
  if (bitmap.rows > INT_MAX || source_width > INT_MAX - extra ||
      !CheckedMultiply(source_width + extra, pixel, &row_size) || !CheckedMultiply(row_size, int(bitmap.rows), &size)) {
    return VYR_SetError("Glyph too large");
  }
  // Zeros are needed for the extra columns on the right: Embolden spreads into them, and in colour
  // rows, which it skips, they stay clear.
  image->pixels.Reset(static_cast<uint8_t *>(VYR_AllocateZeroedMemory(1, size_t(size))));
  if (!image->pixels) return false;
  image->width = source_width + extra;
  image->rows = int(bitmap.rows);
  for (int y = 0; y < image->rows; ++y) {
    uint8_t *row = image->pixels.Get() + ptrdiff_t(y) * row_size;
    ConvertRow(RowOf(bitmap, y), bitmap.pixel_mode, look, source_width, row);
    if (extra && !image->color) Embolden(row, row_size, pixel, extra, look, image->distances);
  }
  return true;
}

// Other sizes

namespace {
// The pixels in a row or column of a picture that one of the scaled picture is made of; at least one's length.
class Share {
 public:
  Share(int pixel, int scaled, int original) {
    // Shrinking 10 pixels to 4 makes a step of 2.5, so pixel 1 covers 2.5 to 5: a fifth of it is
    // pixel 2, and pixels 3 and 4 are two fifths each. At the picture's edges the range is cut,
    // and Of divides by what is left, so that the parts still add up to 1.
    const double step = double(original) / scaled, middle = (pixel + 0.5) * step, half = std::max(step, 1.0) / 2;
    start_ = std::max(middle - half, 0.0);
    end_ = std::min(middle + half, double(original));
  }
  int First() const { return int(start_); }
  int End() const { return int(std::ceil(end_)); }
  double Of(int pixel) const {
    return (std::min(end_, pixel + 1.0) - std::max(start_, double(pixel))) / (end_ - start_);
  }

 private:
  double start_, end_;
};
}  // namespace

static void TakeMean(const FT_Bitmap &from, const Share &columns, const Share &rows, int parts, uint8_t *to) {
  // The half makes the cast at the end round to the nearest. No sum passes 255.5, as the shares
  // add up to 1.
  double sums[4] = {0.5, 0.5, 0.5, 0.5};
  for (int y = rows.First(); y < rows.End(); ++y) {
    const uint8_t *row = RowOf(from, y);
    for (int x = columns.First(); x < columns.End(); ++x) {
      const double share = columns.Of(x) * rows.Of(y);
      for (int i = 0; i < parts; ++i)
        sums[i] += share * (parts == 4 ? row[x * 4 + i] : CoverageOf(row, x, from.pixel_mode));
    }
  }
  for (int i = 0; i < parts; ++i) to[i] = uint8_t(sums[i]);
}

// Colours have their alpha multiplied in, so that clear pixels don't count.
static bool ScalePicture(const FT_Bitmap &from, FT_Bitmap *to, OwnedMemory<uint8_t> *pixels) {
  const bool color = from.pixel_mode == FT_PIXEL_MODE_BGRA;
  const int parts = color ? 4 : 1, width = int(to->width), rows = int(to->rows);
  int size;
  if (!CheckedMultiply(width, parts, &to->pitch) || !CheckedMultiply(to->pitch, rows, &size)) {
    return VYR_SetError("Glyph too large");
  }
  pixels->Reset(static_cast<uint8_t *>(VYR_AllocateMemory(size_t(size))));
  if (!*pixels) return false;
  // The buffer belongs to pixels, which must live as long as the scaled picture is read.
  to->buffer = pixels->Get();
  to->pixel_mode = color ? uint8_t(FT_PIXEL_MODE_BGRA) : uint8_t(FT_PIXEL_MODE_GRAY);
  uint8_t *next = to->buffer;
  for (int y = 0; y < rows; ++y) {
    const Share lines(y, rows, int(from.rows));
    for (int x = 0; x < width; ++x, next += parts) {
      TakeMean(from, Share(x, width, int(from.width)), lines, parts, next);
    }
  }
  return true;
}

bool TakeImage(const TTF_Font *font, const FT_Bitmap &bitmap, const GlyphBox &box, Look look, TTF_GlyphImage *image) {
  image->left = box.left;
  image->top = box.top;
  // Bold comes after scaling, in ConvertPicture, so the overhang counts pixels of the final size.
  if (font->scale == 1 || !box.width || !box.rows) return ConvertPicture(font, bitmap, look, image);
  FT_Bitmap scaled = {};
  scaled.width = unsigned(box.width);
  scaled.rows = unsigned(box.rows);
  OwnedMemory<uint8_t> pixels;
  return ScalePicture(bitmap, &scaled, &pixels) && ConvertPicture(font, scaled, look, image);
}
