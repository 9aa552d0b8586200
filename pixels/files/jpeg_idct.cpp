// Inverse DCT in integers: first all columns side by side, then all rows. The compiler makes vectors of the loops.
#include "jpeg_idct.h"

#include "base/wide.h"

namespace {

// Turns blocks of 64 coefficients into samples, doubles the width of chroma rows and converts rows
// of Y, Cb and Cr to RGB, with 255 as a fourth channel if asked. InverseDCT widens the
// coefficients to 32 bits and runs Transform and Transpose twice, so that the same code serves
// columns and rows. Its factors have 12 bits of fraction, those of ConvertRow 20. The functions
// share no state.
constexpr int Fixed(double value) { return int(value * 4096 + (value < 0 ? -0.5 : 0.5)); }

typedef int32_t Eight __attribute__((vector_size(32)));

// Eight transforms of eight values each, in place. The results keep the scale of 4096.
inline __attribute__((always_inline)) void Transform(Eight *s, Eight rounding, int shift) {
  Eight turn = (s[2] + s[6]) * Fixed(0.5411961);
  Eight e2 = turn + s[6] * Fixed(-1.847759065), e3 = turn + s[2] * Fixed(0.765366865);
  // The rounding goes into e0 and e1 alone: each result contains exactly one of the two, so it
  // gets the term once.
  Eight e0 = (s[0] + s[4]) * 4096 + rounding, e1 = (s[0] - s[4]) * 4096 + rounding;
  Eight x0 = e0 + e3, x3 = e0 - e3, x1 = e1 + e2, x2 = e1 - e2;

  Eight p3 = s[7] + s[3], p4 = s[5] + s[1], p1 = s[7] + s[1], p2 = s[5] + s[3];
  Eight p5 = (p3 + p4) * Fixed(1.175875602);
  p1 = p5 + p1 * Fixed(-0.899976223);
  p2 = p5 + p2 * Fixed(-2.562915447);
  p3 = p3 * Fixed(-1.961570560);
  p4 = p4 * Fixed(-0.390180644);
  Eight t3 = s[1] * Fixed(1.501321110) + p1 + p4, t2 = s[3] * Fixed(3.072711026) + p2 + p3;
  Eight t1 = s[5] * Fixed(2.053119869) + p2 + p4, t0 = s[7] * Fixed(0.298631336) + p1 + p3;

  s[0] = (x0 + t3) >> shift, s[7] = (x0 - t3) >> shift;
  s[1] = (x1 + t2) >> shift, s[6] = (x1 - t2) >> shift;
  s[2] = (x2 + t1) >> shift, s[5] = (x2 - t1) >> shift;
  s[3] = (x3 + t0) >> shift, s[4] = (x3 - t0) >> shift;
}

inline __attribute__((always_inline)) void Transpose(Eight *rows) {
  int32_t values[8][8];
  for (int i = 0; i < 8; ++i) __builtin_memcpy(values[i], &rows[i], sizeof(Eight));
  for (int i = 0; i < 8; ++i) {
    rows[i] = Eight{values[0][i], values[1][i], values[2][i], values[3][i],
                    values[4][i], values[5][i], values[6][i], values[7][i]};
  }
}

inline uint8_t Clamp(int value) { return uint8_t(value < 0 ? 0 : value > 255 ? 255 : value); }

}  // namespace

WIDE_VECTORS void InverseDCT(const int16_t *coefficients, uint8_t *out, size_t stride) {
  typedef int16_t Narrow __attribute__((vector_size(16)));
  typedef uint8_t Bytes __attribute__((vector_size(8)));
  Eight rows[8];
  for (int i = 0; i < 8; ++i) {
    Narrow row;
    __builtin_memcpy(&row, coefficients + 8 * i, sizeof row);
    rows[i] = __builtin_convertvector(row, Eight);
  }
  // 4096 / 1024 keeps two more bits of fraction for the second pass. A lone first coefficient of
  // 80 becomes 320 here.
  Transform(rows, Eight{} + 512, 10);
  Transpose(rows);
  // Takes off the 12 bits of scale, the two bits kept above and a factor of 8. 65536 is the half
  // for rounding, and 128 << 17 moves the middle to 128: 320 becomes 138.
  Transform(rows, Eight{} + (65536 + (128 << 17)), 17);
  Transpose(rows);
  for (int i = 0; i < 8; ++i, out += stride) {
    // Clamping has to come before the conversion to bytes, which keeps just the low eight bits:
    // 256 would turn into 0.
    Eight row = rows[i] < 0 ? Eight{} : rows[i];
    Bytes bytes = __builtin_convertvector(row > 255 ? Eight{} + 255 : row, Bytes);
    __builtin_memcpy(out, &bytes, sizeof bytes);
  }
}

template <int kChannels>
static inline __attribute__((always_inline)) void ConvertRow(const uint8_t *y, const uint8_t *cb, const uint8_t *cr,
                                                             uint8_t *out, int width) {
  for (int i = 0; i < width; ++i) {
    int luma = (y[i] << 20) + (1 << 19), blue = cb[i] - 128, red = cr[i] - 128;
    out[i * kChannels] = Clamp((luma + 1470208 * red) >> 20);
    // The mask takes the part of Cb down to a multiple of 65536, a sixteenth of a level: -360960
    // becomes -393216.
    out[i * kChannels + 1] = Clamp((luma - 748800 * red + int(unsigned(-360960 * blue) & 0xFFFF0000)) >> 20);
    out[i * kChannels + 2] = Clamp((luma + 1858048 * blue) >> 20);
    if (kChannels == 4) out[i * kChannels + 3] = 255;
  }
}

WIDE_VECTORS void YCbCrRowToRGB(const uint8_t *__restrict y, const uint8_t *__restrict cb, const uint8_t *__restrict cr,
                                uint8_t *__restrict out, int width, int channels) {
  if (channels == 4) return ConvertRow<4>(y, cb, cr, out, width);
  ConvertRow<3>(y, cb, cr, out, width);
}

WIDE_VECTORS void UpsampleRow2x2(const uint8_t *__restrict near, const uint8_t *__restrict far, uint8_t *__restrict out,
                                 int width) {
  auto sum = [=](int i) { return 3 * near[i] + far[i]; };
  out[0] = uint8_t((sum(0) + 2) >> 2);
  for (int i = 1; i < width; ++i) {
    // Weights of 3 to 1 in both directions add up to 16, and 8 is the half. Between 100 and 200 in
    // both rows come 125 and 175.
    out[2 * i - 1] = uint8_t((3 * sum(i - 1) + sum(i) + 8) >> 4);
    out[2 * i] = uint8_t((3 * sum(i) + sum(i - 1) + 8) >> 4);
  }
  out[2 * width - 1] = uint8_t((sum(width - 1) + 2) >> 2);
}
