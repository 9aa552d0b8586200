// What the tests of animations share: files in memory, and comparison of what is seen.
#pragma once
#include <vyr3_image.h>

#include <array>

#include "tests/pixels/pictures.h"

using FileBytes = std::vector<uint8_t>;
using Color = std::array<uint8_t, 4>;

struct FreeAnimation {
  void operator()(IMG_Animation *animation) const { IMG_FreeAnimation(animation); }
};
using Animation = std::unique_ptr<IMG_Animation, FreeAnimation>;

inline VYR_IOStream *Open(const FileBytes &bytes) { return VYR_IOFromConstMem(bytes.data(), bytes.size()); }

// Whether the library was built with it.
inline bool HasWebP() { return IMG_SaveWEBP(nullptr, nullptr, 0) || !strstr(VYR_GetError(), "built without WebP"); }

// What save(stream) writes.
template <class Save>
FileBytes Write(Save save) {
  VYR_IOStream *stream = VYR_IOFromDynamicMem();
  EXPECT_TRUE(save(stream)) << VYR_GetError();
  size_t size = 0;
  VYR_SeekIO(stream, 0, VYR_IO_SEEK_START);
  auto *bytes = static_cast<uint8_t *>(VYR_LoadFileFromStream(stream, &size, true));
  FileBytes file(bytes, bytes + size);
  VYR_FreeMemory(bytes);
  return file;
}

// Colours that nobody sees count as black.
inline Color At(VYR_Surface *surface, int x, int y) {
  Color color = {};
  EXPECT_TRUE(VYR_ReadSurfacePixel(surface, x, y, &color[0], &color[1], &color[2], &color[3])) << VYR_GetError();
  uint32_t key;
  if (VYR_SurfaceHasColorKey(surface) && VYR_GetSurfaceColorKey(surface, &key) && Row(surface, y)[x] == key) return {};
  return color[3] ? color : Color{};
}

inline void ExpectSeenAlike(VYR_Surface *a, VYR_Surface *b) {
  ASSERT_TRUE(a && b) << VYR_GetError();
  ASSERT_EQ(a->w, b->w);
  ASSERT_EQ(a->h, b->h);
  for (int y = 0; y < a->h; ++y)
    for (int x = 0; x < a->w; ++x) ASSERT_EQ(At(a, x, y), At(b, x, y)) << x << "," << y;
}

// A picture of few colours, some of them transparent; every step looks different.
inline Picture Drawing(int step, int width = 21, int height = 13) {
  Picture picture = Empty(width, height, VYR_PIXELFORMAT_RGBA32);
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) {
      const bool seen = (x + y + step) % 5 != 0;
      const Color color = {uint8_t(x / 4 * 40), uint8_t(y / 4 * 80), uint8_t(step * 64), 255};
      if (seen) memcpy(Row(picture.get(), y) + 4 * x, color.data(), 4);
    }
  return picture;
}
