// Scaled copies, against the formulas of sampling.
#include "pictures.h"

// The destination is noise with a margin of one pixel on each side, so a caller can tell whether
// anything was written outside the rectangle. A failure is reported with EXPECT and the picture
// returned all the same, since GoogleTest's ASSERT macros don't work in a function that returns a
// value.
static Picture Stretched(const Picture &source, const VYR_Rect &from, int w, int h, VYR_ScaleMode mode) {
  Picture result = Noise(w + 2, h + 2, source->format, 5);
  VYR_Rect to = {1, 1, w, h};
  EXPECT_TRUE(VYR_StretchSurface(source.get(), &from, result.get(), &to, mode)) << VYR_GetError();
  return result;
}

// Position i of an axis, in 16.16 fixed point.
static int64_t Nearest(int64_t i, int64_t source, int64_t size) {
  int64_t step = (source << 16) / size;
  // Half a step puts the sample in the middle of the span that pixel i covers. Three pixels shrunk
  // to two give a step of 98304 and positions 49152 and 147456, which are pixels 0 and 2 once
  // shifted down by 16.
  return step / 2 + i * step;
}
// Whole numbers stand for the centres of source pixels here, hence the half pixel, 32768, taken
// away. Two pixels widened to four give a step of 32768 and positions -16384, 16384, 49152 and
// 81920; PlaceBetween holds the outer two at the border.
static int64_t Linear(int64_t i, int64_t source, int64_t size) {
  int64_t step = (source << 16) / size;
  return ((step + 1) >> 1) - 32768 + i * step;
}

TEST(Stretches, TakeTheNearestPixels) {
  std::mt19937 random(3);
  for (VYR_PixelFormat format : kDrawable)
    for (int round = 0; round < 30; round++) {
      int w = 1 + int(random() % 40), h = 1 + int(random() % 9);
      Picture source = Noise(23, 11, format);
      VYR_Rect from = {int(random() % 5), int(random() % 5), 0, 0};
      // Drawn after the corner, which limits it: x = 4 leaves widths from 1 to 19, so the
      // rectangle stays inside the source.
      from.w = 1 + int(random() % unsigned(23 - from.x)), from.h = 1 + int(random() % unsigned(11 - from.y));
      Picture result = Stretched(source, from, w, h, VYR_SCALEMODE_PIXELART);
      // Size, format and seed must match those in Stretched, or this no longer shows what the
      // margin held before the call.
      Picture untouched = Noise(w + 2, h + 2, format, 5);
      for (int y = -1; y <= h; y++)
        for (int x = -1; x <= w; x++) {
          bool inside = x >= 0 && y >= 0 && x < w && y < h;
          int column = from.x + int(Nearest(x, from.w, w) >> 16), row = from.y + int(Nearest(y, from.h, h) >> 16);
          ASSERT_EQ(PixelBytes(result.get(), x + 1, y + 1),
                    inside ? PixelBytes(source.get(), column, row) : PixelBytes(untouched.get(), x + 1, y + 1))
              << VYR_GetPixelFormatName(format) << ' ' << from.w << 'x' << from.h << " to " << w << 'x' << h;
        }
    }
}

struct Between {
  // The share belongs to second and counts in 128ths, from 0 to 127; first gets the rest.
  int first, second, share;
};
static Between PlaceBetween(int i, int source, int size) {
  int64_t position = Linear(i, source, size);
  // This goes before the shifts, which would turn a negative position into pixel -1. When two
  // pixels become four, pixel 0 ends here, 1 and 2 lie between both with shares 32 and 96, and 3
  // ends at the next test.
  if (position < 0) return {0, 0, 0};
  if (position >> 16 >= source - 1) return {source - 1, source - 1, 0};
  return {int(position >> 16), int(position >> 16) + 1, int(position >> 9 & 127)};
}

// Wide ones cross the pieces in which rows are made.
TEST(Stretches, FilterLinearly) {
  std::mt19937 random(4);
  for (int round = 0; round < 400; round++) {
    int w = 1 + int(random() % (round % 20 ? 70 : 1300)), h = 1 + int(random() % 9);
    int source_width = 1 + int(random() % (round % 7 ? 60 : 3000)), source_height = 1 + int(random() % 8);
    // The spare columns and rows hold noise, so a filter that reads past the rectangle instead of
    // repeating its edge gives other sums.
    Picture source = Noise(source_width + 3, source_height + 2, VYR_PIXELFORMAT_RGBX8888);
    Picture result = Stretched(source, {2, 1, source_width, source_height}, w, h, VYR_SCALEMODE_LINEAR);
    for (int y = 0; y < h; y++)
      for (int x = 0; x < w; x++)
        for (int byte = 0; byte < 4; byte++) {
          Between column = PlaceBetween(x, source_width, w), row = PlaceBetween(y, source_height, h);
          // Columns are blended first and cut to whole numbers, then the row. The order shows:
          // with 1 and 1 above 0 and 2, all shares 64, this gives 0 and 1, then 0, while rows
          // first would give 1.
          auto vertical = [&](int c) {
            int upper = Row(source.get(), 1 + row.first)[(2 + c) * 4 + byte];
            int lower = Row(source.get(), 1 + row.second)[(2 + c) * 4 + byte];
            return (upper * (128 - row.share) + lower * row.share) >> 7;
          };
          int expected = (vertical(column.first) * (128 - column.share) + vertical(column.second) * column.share) >> 7;
          ASSERT_EQ(Row(result.get(), y + 1)[(x + 1) * 4 + byte], expected)
              << source_width << 'x' << source_height << " to " << w << 'x' << h << " at " << x << ',' << y;
        }
  }
}

TEST(Stretches, CheckTheirParameters) {
  Picture a = Empty(4, 4, VYR_PIXELFORMAT_RGB565), b = Empty(4, 4, VYR_PIXELFORMAT_RGB565);
  Picture deep = Empty(4, 4, VYR_PIXELFORMAT_XBGR2101010);
  Picture hollow(VYR_CreateSurfaceFrom(4, 4, VYR_PIXELFORMAT_RGB565, nullptr, 0));
  VYR_Rect outside = {1, 0, 4, 4}, nothing = {0, 0, 0, 4};
  // The rectangles are tried under mode 0, because mode 1 refuses this pair for its format, as the
  // sixth row shows.
  const struct {
    VYR_Surface *source, *destination;
    VYR_Rect *from, *to;
    int mode;
    const char *message;
  } cases[] = {
      {nullptr, b.get(), nullptr, nullptr, 0, "Parameter 'src' is invalid"},
      {a.get(), nullptr, nullptr, nullptr, 0, "Parameter 'dst' is invalid"},
      {hollow.get(), b.get(), nullptr, nullptr, 0, "Parameter 'src' is invalid"},
      {a.get(), hollow.get(), nullptr, nullptr, 0, "Parameter 'dst' is invalid"},
      {a.get(), b.get(), nullptr, nullptr, 3, "Parameter 'scaleMode' is invalid"},
      {a.get(), b.get(), nullptr, nullptr, 1, "Wrong format"},
      {deep.get(), deep.get(), nullptr, nullptr, 1, "Wrong format"},
      {a.get(), b.get(), &outside, nullptr, 0, "Invalid source blit rectangle"},
      {a.get(), b.get(), nullptr, &outside, 0, "Invalid destination blit rectangle"},
  };
  for (const auto &known : cases) {
    EXPECT_FALSE(VYR_StretchSurface(known.source, known.from, known.destination, known.to, VYR_ScaleMode(known.mode)));
    EXPECT_STREQ(VYR_GetError(), known.message);
  }
  EXPECT_TRUE(VYR_StretchSurface(a.get(), nullptr, b.get(), &nothing, VYR_SCALEMODE_NEAREST));
}

// All planes, at odd places too: colours once went where brightness belongs, and flips left them where they were.
TEST(Stretches, ReachEveryPlaneOfVideo) {
  for (VYR_PixelFormat format :
       {VYR_PIXELFORMAT_YV12, VYR_PIXELFORMAT_NV21, VYR_PIXELFORMAT_YUY2, VYR_PIXELFORMAT_UYVY}) {
    SCOPED_TRACE(VYR_GetPixelFormatName(format));
    Picture red = Empty(8, 8, VYR_PIXELFORMAT_XRGB8888), blue = Empty(31, 20, VYR_PIXELFORMAT_XRGB8888);
    VYR_FillSurfaceRect(red.get(), nullptr, 0xE03020);
    VYR_FillSurfaceRect(blue.get(), nullptr, 0x2030E0);
    Picture source(VYR_ConvertSurface(red.get(), format)), screen(VYR_ConvertSurface(blue.get(), format));
    // Odd corners cut through the blocks that share chroma. The area covers columns 3 to 14 and
    // rows 5 to 11.
    VYR_Rect area = {3, 5, 12, 7};
    ASSERT_TRUE(VYR_StretchSurface(source.get(), nullptr, screen.get(), &area, VYR_SCALEMODE_LINEAR)) << VYR_GetError();
    auto expect = [&](int top, int bottom) {
      Picture seen(VYR_ConvertSurface(screen.get(), VYR_PIXELFORMAT_XRGB8888));
      for (int y = 0; y < 20; y++)
        for (int x = 0; x < 31; x++) {
          // Neighbours share colours, so the edges belong to both.
          bool inside = x > 3 && x < 14 && y > top && y < bottom - 1,
               outside = x < 2 || x > 15 || y < top - 1 || y > bottom;
          uint8_t r, b;
          VYR_ReadSurfacePixel(seen.get(), x, y, &r, nullptr, &b, nullptr);
          if (inside) ASSERT_TRUE(r > 200 && b < 60) << x << ',' << y;
          if (outside) ASSERT_TRUE(r < 60 && b > 200) << x << ',' << y;
        }
    };
    expect(5, 12);
    ASSERT_TRUE(VYR_FlipSurface(screen.get(), VYR_FLIP_VERTICAL));
    // Among 20 rows, row y goes to 19 - y, so rows 5 to 11 become 8 to 14; the second argument is
    // one past the last.
    expect(8, 15);
  }
}
