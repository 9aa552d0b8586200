// The inner loops of stretching. Where each sample lies is worked out before. Any thread.
#pragma once
#include <cstddef>
#include <cstdint>

// Where the samples of a row lie.
struct Columns {
  int count;        // destination pixels
  int last;         // the highest source pixel that is needed
  int room;         // source pixels that may be read
  int spread;       // eight samples in a row lie at most so many source pixels apart
  bool halves;      // each sample lies in the middle of two pixels of its own
  uint32_t *place;  // for each the source pixel, or the left one of two
  uint32_t *share;  // and the share of the right one, out of 128
  uint8_t *mixed;   // room for last + kSpareColumns source pixels
};
constexpr int kSpareColumns = 17;

// Two source rows, and the share of the lower one out of 128.
struct RowPair {
  const uint8_t *upper, *lower;
  uint32_t share;
};

// Copies the source pixels at columns.place.
using NearestRow = void (*)(const uint8_t *from, uint8_t *to, const Columns &columns);
NearestRow NearestRowFor(int bytes_per_pixel);

// Mixes four neighbours of four bytes each; a neighbour without a share is not read.
using LinearRow = void (*)(const RowPair &rows, uint8_t *to, const Columns &columns);
LinearRow LinearRowFor(int64_t step);
