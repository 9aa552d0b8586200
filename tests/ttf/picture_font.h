// A font of coloured pictures, all of one colour each, as emoji fonts have them: each glyph is a square that stands on
// the baseline, as large as the font's size. There are two sizes, 8 and 16 pixels.
#pragma once
#include <vyr3/vyr3.h>

#include "tests/ttf/block_font.h"

class PictureFont : public BlockFont {
 public:
  // A square of each colour for 'a', 'b' and so on.
  explicit PictureFont(const std::vector<uint32_t> &colors)
      : BlockFont(Letters(colors.size()), 800, {{"sbix", Table(colors)}}) {}

 private:
  static std::u16string Letters(size_t count) {
    std::u16string letters;
    for (size_t i = 0; i < count; ++i) letters += char16_t(u'a' + i);
    return letters;
  }

  static std::string Picture(int size, uint32_t color) {
    VYR_Surface *surface = VYR_CreateSurface(size, size, VYR_PIXELFORMAT_ARGB8888);
    VYR_FillSurfaceRect(surface, nullptr, color);
    VYR_IOStream *stream = VYR_IOFromDynamicMem();
    VYR_SavePNGToStream(surface, stream, false);
    std::string file(size_t(VYR_GetIOSize(stream)), 0);
    VYR_SeekIO(stream, 0, VYR_IO_SEEK_START);
    VYR_ReadIO(stream, file.data(), file.size());
    VYR_CloseIO(stream);
    VYR_DestroySurface(surface);
    return Word(0) + Word(0) + "png " + file;
  }

  static std::string Size(int pixels, const std::vector<uint32_t> &colors) {
    const size_t start = 4 + 4 * (colors.size() + 3);  // the first two glyphs have no picture
    std::string places = Long(start) + Long(start), pictures;
    for (uint32_t color : colors) {
      places += Long(start + pictures.size());
      pictures += Picture(pixels, color);
    }
    return Word(pixels) + Word(72) + places + Long(start + pictures.size()) + pictures;
  }

  static std::string Table(const std::vector<uint32_t> &colors) {
    const std::string small = Size(8, colors);
    return Word(1) + Word(1) + Long(2) + Long(16) + Long(16 + small.size()) + small + Size(16, colors);
  }
};
