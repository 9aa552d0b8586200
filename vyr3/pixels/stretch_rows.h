// The inner loops of stretching. Where each sample lies is worked out before. Any thread.
#pragma once
#include <cstddef>
#include <cstdint>

// One axis of a scaled copy: sample i lies at start + i * step, in 16.16 fixed point, among size source pixels.
struct StretchAxis {
  int size, count;
  int64_t start, step;
};

// A place between two neighbours: the first one, and the share of the second out of 128. At the edges that share is 0.
struct Between {
  int first;
  uint32_t share;
};
inline Between PlaceBetween(const StretchAxis &axis, int index) {
  int64_t position = axis.start + index * axis.step;
  if (position < 0) return {0, 0};
  if (position >> 16 >= axis.size - 1) return {axis.size - 1, 0};
  return {int(position >> 16), uint32_t(position >> 9 & 127)};
}
inline int NearestPlace(const StretchAxis &axis, int index) { return int((axis.start + index * axis.step) >> 16); }

// Where the samples of a row lie.
struct Columns {
  int count;        // destination pixels
  int last;         // the highest source pixel that is needed
  int room;         // source pixels that may be read
  int spread;       // eight samples in a row lie at most so many source pixels apart
  bool pairs;       // of every two source pixels one is taken, or the middle of both
  bool doubled;     // each source pixel is taken twice
  int stride;       // from one to the next, or 0 when that varies
  uint32_t *place;  // for each the source pixel, or the left one of two
  uint32_t *share;  // and the share of the right one, out of 128
  uint8_t *mixed;   // room for last + kSpareColumns source pixels
};
constexpr int kSpareColumns = 17;

// The pixels of source and destination where the columns begin.
struct StretchedRows {
  const uint8_t *from;
  ptrdiff_t from_pitch;
  uint8_t *to;
  ptrdiff_t to_pitch;
  StretchAxis y;
};

using StretchFunction = void (*)(const StretchedRows &rows, const Columns &columns);
StretchFunction NearestFunction(int bytes_per_pixel);
// For pixels of four bytes. A neighbour without a share is not read. step is that of the columns.
StretchFunction LinearFunction(int64_t step);
