// Inverse DCT in integers: first the columns, then the rows; where there are vectors, all eight side by side.
#include "jpeg_idct.h"

#include <algorithm>

#include "base/wide.h"
#include "pixels/vectors.h"

namespace {

// Turns a block of 64 coefficients into 8 x 8 bytes. InverseDCT picks the vector or the plain path
// at compile time, and both go the same way: multiply with the quantiser, Transform the columns,
// Transform the rows, clamp. Transform works across eight rows at once in the vector path, so
// Transpose has to stand between its two calls, and StoreColumns turns the result back while
// writing. InverseDCTFlat does in one line what both passes make of a block with only its first
// coefficient.
constexpr uint32_t Fixed(double value) { return uint32_t(int(value * 4096 + 0.5)); }

typedef uint16_t Words8 __attribute__((vector_size(16)));
typedef uint32_t UnsignedInts8 __attribute__((vector_size(32)));

// Transforms eight numbers, or eight vectors of them, in place. They have no sign because damaged files overflow, and
// may. The factors are 4096 times as large, and so is what is shifted off.
template <class Signed, class Number>
INLINE void Transform(Number *s, uint32_t rounding, int shift) {
  // The even half. The shared product saves a multiplication: s[2] ends up with 0.541 + 0.765 =
  // 1.307 in e3 and s[6] with 0.541 - 1.848 = -1.307 in e2.
  Number turn = (s[2] + s[6]) * Fixed(0.5411961);
  Number e2 = turn + s[6] * Fixed(-1.847759065), e3 = turn + s[2] * Fixed(0.765366865);
  // Each output below contains exactly one of e0 and e1, so adding the rounding here adds it once
  // to all eight.
  Number e0 = (s[0] + s[4]) * 4096 + rounding, e1 = (s[0] - s[4]) * 4096 + rounding;
  Number x0 = e0 + e3, x3 = e0 - e3, x1 = e1 + e2, x2 = e1 - e2;

  Number p3 = s[7] + s[3], p4 = s[5] + s[1], p1 = s[7] + s[1], p2 = s[5] + s[3];
  Number p5 = (p3 + p4) * Fixed(1.175875602);
  p1 = p5 + p1 * Fixed(-0.899976223);
  p2 = p5 + p2 * Fixed(-2.562915447);
  p3 = p3 * Fixed(-1.961570560);
  p4 = p4 * Fixed(-0.390180644);
  Number t3 = s[1] * Fixed(1.501321110) + p1 + p4, t2 = s[3] * Fixed(3.072711026) + p2 + p3;
  Number t1 = s[5] * Fixed(2.053119869) + p2 + p4, t0 = s[7] * Fixed(0.298631336) + p1 + p3;

  // The shift needs the signed type: without a sign, zeros would move into negative numbers from
  // above.
  auto scaled = [shift](Number value) __attribute__((always_inline)) { return (Number)((Signed)value >> shift); };
  s[0] = scaled(x0 + t3), s[7] = scaled(x0 - t3), s[1] = scaled(x1 + t2), s[6] = scaled(x1 - t2);
  s[2] = scaled(x2 + t1), s[5] = scaled(x2 - t1), s[3] = scaled(x3 + t0), s[4] = scaled(x3 - t0);
}
// Columns gain 4096 and lose 1024, which leaves a factor of 4 as extra precision. Rows shift by
// 17, which removes 4 * 4096 and divides by the 8 that the transform still owes. The rounding is
// half of what is shifted off each time.
constexpr uint32_t kRoundColumns = 512, kRoundRows = 65536 + (128 << 17);  // samples are raised by 128
constexpr int kShiftColumns = 10, kShiftRows = 17;

// Interleaves ever larger pieces of two rows.
INLINE void Transpose(UnsignedInts8 *rows) {
  // Pieces of one, two and then four numbers; the first two rounds stay within the halves of a
  // vector, and only the last one crosses them. Afterwards rows[i] holds element i of all eight.
  UnsignedInts8 a[8], b[8];
#pragma GCC unroll 4
  for (int i = 0; i < 8; i += 2) {
    a[i] = __builtin_shufflevector(rows[i], rows[i + 1], 0, 8, 1, 9, 4, 12, 5, 13);
    a[i + 1] = __builtin_shufflevector(rows[i], rows[i + 1], 2, 10, 3, 11, 6, 14, 7, 15);
  }
#pragma GCC unroll 2
  for (int i = 0; i < 8; i += 4) {
#pragma GCC unroll 2
    for (int j = 0; j < 2; ++j) {
      b[i + 2 * j] = __builtin_shufflevector(a[i + j], a[i + j + 2], 0, 1, 8, 9, 4, 5, 12, 13);
      b[i + 2 * j + 1] = __builtin_shufflevector(a[i + j], a[i + j + 2], 2, 3, 10, 11, 6, 7, 14, 15);
    }
  }
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i) {
    rows[i] = __builtin_shufflevector(b[i], b[i + 4], 0, 1, 2, 3, 8, 9, 10, 11);
    rows[i + 4] = __builtin_shufflevector(b[i], b[i + 4], 4, 5, 6, 7, 12, 13, 14, 15);
  }
}

// Has to come before the packing in StoreColumns, where a value beyond a byte would spill into its
// neighbour.
INLINE Ints8 ClampedToByte(Ints8 value) {
  value = value < 0 ? Ints8{} : value;
  return value > 255 ? Ints8{} + 255 : value;
}
INLINE Bytes16 Low(Bytes16 a, Bytes16 b) {
  return __builtin_shufflevector(a, b, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23);
}
INLINE Bytes16 High(Bytes16 a, Bytes16 b) {
  return __builtin_shufflevector(a, b, 8, 24, 9, 25, 10, 26, 11, 27, 12, 28, 13, 29, 14, 30, 15, 31);
}

// Eight columns of samples, written as rows.
INLINE void StoreColumns(const UnsignedInts8 *columns, uint8_t *out, size_t stride) {
  Bytes16 pairs[4];
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i) {
    // Columns i and i + 4 share 16 bits, so that two rounds of Low and High are enough to bring
    // columns 0 to 7 into order.
    Ints8 pair = ClampedToByte((Ints8)columns[i]) | ClampedToByte((Ints8)columns[i + 4]) << 8;
    pairs[i] = (Bytes16) __builtin_convertvector(pair, Shorts8);
  }
  Bytes16 even[] = {Low(pairs[0], pairs[2]), High(pairs[0], pairs[2])};
  Bytes16 odd[] = {Low(pairs[1], pairs[3]), High(pairs[1], pairs[3])};
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i, out += 2 * stride) {
    Bytes16 rows = i % 2 ? High(even[i / 2], odd[i / 2]) : Low(even[i / 2], odd[i / 2]);
    memcpy(out, &rows, 8);
    memcpy(out + stride, reinterpret_cast<uint8_t *>(&rows) + 8, 8);
  }
}

INLINE void TransformVectors(const int16_t *coefficients, const uint16_t *quantiser, uint8_t *out, size_t stride) {
  UnsignedInts8 rows[8];
#pragma GCC unroll 8
  for (int i = 0; i < 8; ++i) {
    Words8 row = LoadVector<Words8>(coefficients + 8 * i) * LoadVector<Words8>(quantiser + 8 * i);
    rows[i] = (UnsignedInts8) __builtin_convertvector((Shorts8)row, Ints8);
  }
  Transform<Ints8>(rows, kRoundColumns, kShiftColumns);
  Transpose(rows);
  Transform<Ints8>(rows, kRoundRows, kShiftRows);
  StoreColumns(rows, out, stride);
}

void TransformNumbers(const int16_t *coefficients, const uint16_t *quantiser, uint8_t *out, size_t stride) {
  uint32_t rows[8][8], column[8];
  for (int x = 0; x < 8; ++x) {
    // Cut to 16 bits and extended with its sign, as the vector path does, so that both give the
    // same samples for products that overflow.
    for (int y = 0; y < 8; ++y) column[y] = uint32_t(int16_t(coefficients[8 * y + x] * quantiser[8 * y + x]));
    Transform<int>(column, kRoundColumns, kShiftColumns);
    for (int y = 0; y < 8; ++y) rows[y][x] = column[y];
  }
  for (int y = 0; y < 8; ++y, out += stride) {
    Transform<int>(rows[y], kRoundRows, kShiftRows);
    for (int x = 0; x < 8; ++x) out[x] = uint8_t(std::clamp(int(rows[y][x]), 0, 255));
  }
}

}  // namespace

WIDE_VECTORS void InverseDCT(const int16_t *coefficients, const uint16_t *quantiser, uint8_t *out, size_t stride) {
  if constexpr (kHasVectors)
    TransformVectors(coefficients, quantiser, out, stride);
  else
    TransformNumbers(coefficients, quantiser, out, stride);
}

void InverseDCTFlat(int coefficient, uint8_t *out, size_t stride) {
  // The column pass would make 4 * coefficient of it. For 80: 80 * 4 * 4096 = 1310720, with
  // kRoundRows 18153472, shifted by 17 gives 138, which is 80 / 8 + 128.
  int value = (coefficient * 4 * 4096 + int(kRoundRows)) >> kShiftRows;
  for (int i = 0; i < 8; ++i) memset(out + i * stride, std::clamp(value, 0, 255), 8);
}
