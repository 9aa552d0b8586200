// The inner loops of the fast blits. They work on rows of words: 32-bit pixels whose four bytes are the channels, in
// any order. Everything that a loop needs is prepared before it starts. Any thread.
#pragma once
#include <cstddef>
#include <cstdint>

// How source and destination colours are put together. See Combine in slow.cpp for the rules.
enum CombineMode {
  kCopy,
  kCopyColors,  // the destination keeps its padding byte
  kBlend,
  kBlendPremultiplied,
  kAdd,
  kAddPremultiplied,
  kModulate,
  kMultiply,
  kMultiplyApart,  // rounds both products
  kMix,            // source * alpha + destination * (1 - alpha), rounded once
  kAverage,        // half of each
  kCombineModes
};

// Byte i of a word is the one at bits 8 * i.
struct Combination {
  uint32_t order;      // byte i of a destination word is that byte of a source word which byte i of this names
  uint32_t take, set;  // then: source = source & take | set
  uint32_t modulate;   // factors of the channels, as the destination has them
  uint32_t key, key_mask;
  int alpha_shift;       // where the destination has its alpha, or padding
  uint32_t clear, fill;  // at last: result = result & ~clear | fill
};

// From packed pixels of one or two bytes to words: byte i is ((pixel << left[i]) & mask[i]) * scale[i] >> 16.
// From three bytes: byte i is byte from[i] of the pixel.
struct Expansion {
  uint8_t left[4], from[4];
  uint16_t mask[4], scale[4];
  uint32_t set, keep;  // then: word = word | set | old word & keep
};

// From words to packed pixels of one or two bytes: field i is word >> right[i] << left[i] & mask[i].
// For most formats there is a faster way to the same: the sum of (byte i of word & used) * factor[i], divided by 64.
// To three bytes: byte i is byte from[i] of the word.
struct Reduction {
  uint8_t right[4], left[4], from[4];
  uint32_t mask[4], set;  // then: pixel = pixel | set
  uint32_t used;          // 0: there is no faster way
  uint16_t factor[4];
};

// Pixels that blend in 16 bits: five bits of opacity, and green has five or six.
struct Blend16 {
  bool wide_green;
  int opacity;  // 0 to 31
};

// The pixels that a call works on. At least one.
struct Rows {
  uint8_t *to;
  const uint8_t *from;
  ptrdiff_t to_pitch, from_pitch;
  int width, height;
};

using CombineRows = void (*)(const Rows &rows, const Combination &how);
using ExpandRows = void (*)(const Rows &rows, const Expansion &how);
using ReduceRows = void (*)(const Rows &rows, const Reduction &how);
using Blend16Rows = void (*)(const Rows &rows, const Blend16 &how);

struct RowFunctions {
  CombineRows combine[kCombineModes][2][2];  // [mode][modulated][keyed]
  ExpandRows expand8, expand16, expand24;
  ReduceRows reduce8, reduce16, reduce24;
  Blend16Rows over16;     // words with alpha at the top over 16-bit pixels
  Blend16Rows fade16;     // 16-bit pixels with one opacity
  Blend16Rows average16;  // half of each
};

extern const RowFunctions kPlainRows;  // run anywhere
extern const RowFunctions kWideRows;   // need what HasWideRows asks for
bool HasWideRows();
inline const RowFunctions &BestRows() { return HasWideRows() ? kWideRows : kPlainRows; }
