// Video samples to RGB with six bits of fraction, RGB to video samples as floats round them. Wide vectors do the same.
#include "rgb_rows.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/wide.h"
#ifdef __x86_64__
#include <immintrin.h>
#endif

namespace {

// Holds the inner loops between video samples and RGB: rows for 8-bit formats, whole frames for
// P010. Samples become pixels through whole factors scaled by 64, and pixels become samples
// through float factors; a YUVConversionType picks the row of either table. In the 8-bit
// conversions with a wide version, it runs first if the processor has AVX2 and returns how many
// pixels it did, and a plain loop finishes the row, so both must round alike. For chroma,
// HalveRGBRows makes the means that RGBRowToSamples then weighs. The tables are constant and
// nothing else is kept between calls.
struct ToRGB {
  int offset, luma, v_to_r, u_to_g, v_to_g, u_to_b;
};
// Rows stand in the order of YUVConversionType and must move with it. With limited BT.601 and
// neutral chroma, luma 235 gives (235 - 16) * 75 = 16425, shifted by 6 that is 256, and the clamp
// makes it 255.
constexpr ToRGB kToRGB[] = {{0, 64, 90, -22, -46, 113},
                            {16, 75, 102, -25, -52, 129},
                            {0, 64, 101, -12, -30, 119},
                            {16, 75, 115, -14, -34, 135},
                            {0, 64, 94, -11, -37, 121}};

struct ToYUV {
  int offset;
  float y[3], u[3], v[3];
};
// Same order of rows, with factors for red, green and blue. The chroma factors add up to 0 within
// 0.0001, so greys get a chroma of 128. Keep to four decimals: FindProduct rounds to that many,
// and with more the wide loop would weigh by other factors than the floats.
constexpr ToYUV kToYUV[] = {
    {0, {0.299f, 0.587f, 0.114f}, {-0.1687f, -0.3313f, 0.5f}, {0.5f, -0.4187f, -0.0813f}},
    {16, {0.2568f, 0.5041f, 0.0979f}, {-0.1482f, -0.291f, 0.4392f}, {0.4392f, -0.3678f, -0.0714f}},
    {0, {0.2126f, 0.7152f, 0.0722f}, {-0.1141f, -0.3839f, 0.498f}, {0.498f, -0.4524f, -0.0457f}},
    {16, {0.1826f, 0.6142f, 0.062f}, {-0.1006f, -0.3386f, 0.4392f}, {0.4392f, -0.3989f, -0.0403f}},
    {0, {0.2627f, 0.678f, 0.0593f}, {-0.1395f, -0.36f, 0.4995f}, {0.4995f, -0.4593f, -0.0402f}}};

// Each channel must be within 0 to 255, or it spills into its neighbours. The order is a template
// argument, so the choice is settled before the loop runs. The fourth byte is opaque.
template <PixelOrder kOrder>
constexpr uint32_t Pack(uint32_t r, uint32_t g, uint32_t b) {
  switch (kOrder) {
    case PixelOrder::kARGB:
      return 0xFF000000 | r << 16 | g << 8 | b;
    case PixelOrder::kABGR:
      return 0xFF000000 | b << 16 | g << 8 | r;
    case PixelOrder::kRGBA:
      return r << 24 | g << 16 | b << 8 | 0xFF;
    case PixelOrder::kBGRA:
      return b << 24 | g << 16 | r << 8 | 0xFF;
  }
}

#ifdef __x86_64__
// Lets single functions use AVX2 while the rest of the file is built for any x86-64. They may run
// only after __builtin_cpu_supports has said yes. The lambdas inside carry it as well, since they
// are functions of their own.
#define WIDE __attribute__((target("avx2")))

// Rows may start at any address, so the unaligned forms are used.
WIDE inline __m256i Load(const void *from) { return _mm256_loadu_si256(static_cast<const __m256i *>(from)); }
WIDE inline void Store(void *to, __m256i value) { _mm256_storeu_si256(static_cast<__m256i *>(to), value); }

// Writes 32 pixels, given their first bytes, their second ones, and so on.
WIDE inline void StorePixels(__m256i a, __m256i b, __m256i c, __m256i d, uint32_t *out) {
  // Unpacking works within each 128-bit half, so low gets bytes 0 to 7 and 16 to 23 of its inputs,
  // and high gets 8 to 15 and 24 to 31.
  __m256i low = _mm256_unpacklo_epi8(a, b), low_next = _mm256_unpacklo_epi8(c, d);
  __m256i high = _mm256_unpackhi_epi8(a, b), high_next = _mm256_unpackhi_epi8(c, d);
  // Each holds four pixels, and the four that come 16 later.
  __m256i first = _mm256_unpacklo_epi16(low, low_next), second = _mm256_unpackhi_epi16(low, low_next);
  __m256i third = _mm256_unpacklo_epi16(high, high_next), fourth = _mm256_unpackhi_epi16(high, high_next);
  // 0x20 joins the lower halves, here pixels 0 to 3 and 4 to 7; 0x31 below joins the upper ones,
  // 16 to 19 and 20 to 23.
  Store(out, _mm256_permute2x128_si256(first, second, 0x20));
  Store(out + 8, _mm256_permute2x128_si256(third, fourth, 0x20));
  Store(out + 16, _mm256_permute2x128_si256(first, second, 0x31));
  Store(out + 24, _mm256_permute2x128_si256(third, fourth, 0x31));
}

// Converts 32 pixels at a time and returns how many it did. What is too large for 16 bits is white anyway.
template <PixelOrder kOrder>
WIDE int ConvertWide(const uint8_t *y, const uint8_t *u, const uint8_t *v, int step, uint32_t *out, int width,
                     const ToRGB &f) {
  const __m256i low_bytes = _mm256_set1_epi16(255), middle = _mm256_set1_epi16(128), a = _mm256_set1_epi8(-1);
  const __m256i start = _mm256_set1_epi16(short(-f.offset * f.luma)), by_luma = _mm256_set1_epi16(short(f.luma));
  const __m256i v_to_r = _mm256_set1_epi16(short(f.v_to_r)), u_to_g = _mm256_set1_epi16(short(f.u_to_g));
  const __m256i v_to_g = _mm256_set1_epi16(short(f.v_to_g)), u_to_b = _mm256_set1_epi16(short(f.u_to_b));
  const __m256i in_turn = _mm256_setr_epi8(0, 8, 1, 9, 2, 10, 3, 11, 4, 12, 5, 13, 6, 14, 7, 15,  //
                                           0, 8, 1, 9, 2, 10, 3, 11, 4, 12, 5, 13, 6, 14, 7, 15);
  int x = 0;
  // A turn reads 32 luma samples and 16 of each chroma. The bound keeps those reads and the stores
  // within the row.
  for (; x <= width - 32; x += 32) {
    __m256i luma = Load(y + x), blue, red;
    if (step == 1) {
      blue = _mm256_cvtepu8_epi16(_mm_loadu_si128(reinterpret_cast<const __m128i *>(u + x / 2)));
      red = _mm256_cvtepu8_epi16(_mm_loadu_si128(reinterpret_cast<const __m128i *>(v + x / 2)));
    } else {
      // With step 2 the pairs begin at whichever pointer is lower. The split takes the first byte
      // of a pair as u, and the swap puts it right when v lies first.
      __m256i pairs = Load(std::min(u, v) + x);
      blue = _mm256_and_si256(pairs, low_bytes), red = _mm256_srli_epi16(pairs, 8);
      if (v < u) std::swap(blue, red);
    }
    blue = _mm256_sub_epi16(blue, middle), red = _mm256_sub_epi16(red, middle);
    // A 16-bit lane holds two neighbouring luma samples and they share one chroma sample, so
    // splitting them into even and odd lets the same chroma vector serve both.
    __m256i even = _mm256_and_si256(luma, low_bytes), odd = _mm256_srli_epi16(luma, 8);
    even = _mm256_add_epi16(_mm256_mullo_epi16(even, by_luma), start);
    odd = _mm256_add_epi16(_mm256_mullo_epi16(odd, by_luma), start);
    auto channel = [&](__m256i chroma) WIDE {
      // The sum must saturate. With limited BT.709, luma 255 and u 255 give 17925 + 17145 = 35070
      // for blue, which would wrap to a negative number; held at 32767 it is 511 after the shift,
      // and packing cuts it to 255.
      __m256i bytes = _mm256_packus_epi16(_mm256_srai_epi16(_mm256_adds_epi16(even, chroma), 6),
                                          _mm256_srai_epi16(_mm256_adds_epi16(odd, chroma), 6));
      // Packing has left eight even pixels before eight odd ones in each half; the shuffle puts
      // them back in turn.
      return _mm256_shuffle_epi8(bytes, in_turn);
    };
    __m256i r = channel(_mm256_mullo_epi16(red, v_to_r)), b = channel(_mm256_mullo_epi16(blue, u_to_b));
    __m256i g = channel(_mm256_add_epi16(_mm256_mullo_epi16(blue, u_to_g), _mm256_mullo_epi16(red, v_to_g)));
    // Bytes are given from the lowest address up, so on this little-endian processor an ARGB word
    // begins with blue.
    if (kOrder == PixelOrder::kARGB) StorePixels(b, g, r, a, out + x);
    if (kOrder == PixelOrder::kABGR) StorePixels(r, g, b, a, out + x);
    if (kOrder == PixelOrder::kRGBA) StorePixels(a, b, g, r, out + x);
    if (kOrder == PixelOrder::kBGRA) StorePixels(a, r, g, b, out + x);
  }
  return x;
}
#endif

template <PixelOrder kOrder>
void ConvertRow(const uint8_t *y, const uint8_t *u, const uint8_t *v, int step, uint32_t *out, int width,
                const ToRGB &f) {
  int x = 0;
#ifdef __x86_64__
  if (__builtin_cpu_supports("avx2")) x = ConvertWide<kOrder>(y, u, v, step, out, width, f);
#endif
  // Goes on where the wide loop stopped, at a multiple of 32 and so at the start of a chroma pair.
  for (; x < width; ++x) {
    // The halving comes first: pixel 5 with step 2 reads offset 4, the third sample of its chroma.
    int luma = (y[x] - f.offset) * f.luma, blue = u[x / 2 * step] - 128, red = v[x / 2 * step] - 128;
    auto channel = [=](int chroma) { return uint32_t(std::clamp((luma + chroma) >> 6, 0, 255)); };
    out[x] = Pack<kOrder>(channel(red * f.v_to_r), channel(blue * f.u_to_g + red * f.v_to_g), channel(blue * f.u_to_b));
  }
}

// Adding a half and cutting rounds positive sums to the nearest number. Negative ones are cut
// towards 0: -1.6 becomes -1 and -1.2 becomes 0.
int Weighted(const float *factors, int r, int g, int b) {
  return int(factors[0] * float(r) + factors[1] * float(g) + factors[2] * float(b) + 0.5f);
}

}  // namespace

void YUVRowToRGB(const uint8_t *y, const uint8_t *u, const uint8_t *v, int step, uint32_t *out, int width,
                 PixelOrder order, YUVConversionType type) {
  const ToRGB &factors = kToRGB[type];
  // Picks the order once for a row, so that the loops have no choice to make at each pixel.
  switch (order) {
    case PixelOrder::kARGB:
      return ConvertRow<PixelOrder::kARGB>(y, u, v, step, out, width, factors);
    case PixelOrder::kABGR:
      return ConvertRow<PixelOrder::kABGR>(y, u, v, step, out, width, factors);
    case PixelOrder::kRGBA:
      return ConvertRow<PixelOrder::kRGBA>(y, u, v, step, out, width, factors);
    case PixelOrder::kBGRA:
      return ConvertRow<PixelOrder::kBGRA>(y, u, v, step, out, width, factors);
  }
}

WIDE_VECTORS void PackRGB565(const uint32_t *__restrict pixels, uint16_t *__restrict out, int width) {
  for (int x = 0; x < width; ++x) {
    uint32_t pixel = pixels[x];
    // Keeps the top 5, 6 and 5 bits and drops the rest without rounding: 0xFFFF8000 becomes
    // 0xFC00.
    out[x] = uint16_t((pixel >> 8 & 0xF800) | (pixel >> 5 & 0x07E0) | (pixel >> 3 & 0x001F));
  }
}

void PackRGB24(const uint32_t *pixels, uint8_t *out, int width) {
  for (int x = 0; x < width; ++x, out += 3) {
    out[0] = uint8_t(pixels[x] >> 16);
    out[1] = uint8_t(pixels[x] >> 8);
    out[2] = uint8_t(pixels[x]);
  }
}

// Adds two pixels at a time inside a 64-bit word. Red and blue are summed apart from green, so
// that four bytes, 1020 at most, have room to grow without reaching the next channel.
static void HalvePlain(const uint32_t *first, const uint32_t *second, uint32_t *out, int width) {
  auto mean = [](uint64_t above, uint64_t below) {  // of two pixels each
    constexpr uint64_t kRedBlue = 0x00FF00FF00FF00FF, kGreen = 0x0000FF000000FF00;
    uint64_t red_blue = (above & kRedBlue) + (below & kRedBlue), green = (above & kGreen) + (below & kGreen);
    // Folds the right pixel onto the left one. The masks after the shift remove what is left above
    // and the bits that slid down from a neighbour. Means are rounded down: 1, 2, 2 and 2 give 1.
    red_blue += red_blue >> 32, green += green >> 32;
    return uint32_t((red_blue >> 2 & uint32_t(kRedBlue)) | (green >> 2 & uint32_t(kGreen)));
  };
  for (int i = 0; i < width / 2; ++i)
    out[i] = mean(LoadWord<uint64_t>(first + 2 * i), LoadWord<uint64_t>(second + 2 * i));
  constexpr uint64_t kTwice = 0x100000001;
  // An odd last column has no neighbour, so the multiplication puts the pixel into both halves and
  // it counts twice.
  if (width % 2) out[width / 2] = mean(first[width - 1] * kTwice, second[width - 1] * kTwice);
}

// The channels stay in their places of the pixel: factors that are smaller by as much make up for it exactly. No sum is
// too small for its range.
WIDE_VECTORS static void WeighInFloats(const uint32_t *__restrict pixels, uint8_t *__restrict out, int count,
                                       const float *factors, int most, uint8_t offset) {
  float red = factors[0] / 65536, green = factors[1] / 256, blue = factors[2];
  for (int i = 0; i < count; ++i) {
    uint32_t pixel = pixels[i];
    float sum =
        red * float(int(pixel & 0xFF0000)) + green * float(int(pixel & 0xFF00)) + blue * float(int(pixel & 0xFF));
    // For chroma, most is 127: full BT.601 blue gives 0.5 * 255 + 0.5 = 128, and without the limit
    // adding 128 would wrap to 0 instead of 255. Negative sums wrap as intended: -3 becomes 253,
    // and with 128 added that is 125.
    out[i] = uint8_t(uint8_t(std::min(int(sum + 0.5f), most)) + offset);
  }
}

#ifdef __x86_64__
// A factor with 22 bits of fraction: a word times a byte, so chosen that no product is closer and not above it.
struct Product {
  int byte = 0, word = 0;
  double rest = 0;  // what is missing
};
constexpr Product FindProduct(float factor) {
  // Rounding gets back the decimal that the float stands for: 0.299f becomes 2990, and times
  // 419.4304 about 1254096.9.
  const double exact = int(factor * 1e4f + (factor < 0 ? -0.5f : 0.5f)) * (0x400000 / 1e4);  // four decimals
  Product best = {.rest = 1e9};
  // The byte stays below 128 because the instruction takes it as signed, and 255 * 127 = 32385
  // still fits in 16 signed bits.
  for (int byte = 1; byte < 128; ++byte) {
    // The shift by 32768 makes the cut go down for negative quotients too. Quotients below -32768
    // are cut upwards instead, but then the rest is negative and the test drops them.
    int word = int(exact / byte + 32768) - 32768;  // rounded down
    double rest = exact - double(word) * byte;
    if (word < 32768 && rest >= 0 && rest < best.rest) best = {byte, word, rest};
  }
  return best;
}
// No rest is negative, so a whole sum is never above the exact one, and falls short by at most 255
// times the three rests together.
struct WholeFactors {
  Product r, g, b;
  int doubt;  // how far a sum may be off, and a float that stands for it
  constexpr WholeFactors(const float *f)
      : r(FindProduct(f[0])),
        g(FindProduct(f[1])),
        b(FindProduct(f[2])),
        doubt(int(255 * (r.rest + g.rest + b.rest)) + 100) {}
};
// Worked out at compile time. The second index is the Sample value, so kY, kU and kV must keep
// their order.
constexpr WholeFactors kWhole[][3] = {{kToYUV[0].y, kToYUV[0].u, kToYUV[0].v},
                                      {kToYUV[1].y, kToYUV[1].u, kToYUV[1].v},
                                      {kToYUV[2].y, kToYUV[2].u, kToYUV[2].v},
                                      {kToYUV[3].y, kToYUV[3].u, kToYUV[3].v},
                                      {kToYUV[4].y, kToYUV[4].u, kToYUV[4].v}};

// The same in whole numbers, 32 pixels at a time. Where a sum is so close to the next number that floats might round
// otherwise, they decide. Returns how many pixels it did.
WIDE static int WeighWhole(const uint32_t *pixels, uint8_t *out, int count, const WholeFactors &f, const float *factors,
                           int most, uint8_t offset) {
  // The mask keeps the sign bits of a negative low half out of the high half.
  auto pair = [](int low, int high) WIDE { return _mm256_set1_epi32((low & 0xFFFF) | int(uint32_t(high) << 16)); };
  const __m256i take_blue_red = pair(f.b.byte, f.r.byte), take_green = pair(f.g.byte << 8, 0);
  const __m256i blue_red = pair(f.b.word, f.r.word), green = pair(f.g.word, 0);
  const __m256i zero = _mm256_setzero_si256(), half = _mm256_set1_epi16(0x4000);
  // Sums are compared after a shift by 10, which leaves the fraction alone with its half bit as
  // the sign, so the doubt is shifted as well.
  const __m256i safe = _mm256_set1_epi32(INT32_MAX - (f.doubt << 10));
  const __m256i order = _mm256_setr_epi32(0, 4, 1, 5, 2, 6, 3, 7), offsets = _mm256_set1_epi8(char(offset));
  int done = 0;
  for (; done <= count - 32; done += 32) {
    __m256i nearest = safe;  // fractions just below a half are the greatest numbers
    auto weigh = [&](int i) WIDE {
      __m256i eight = Load(pixels + done + i);
      // Each pixel byte is multiplied by its small factor, then by its word, and the channels are
      // added up. The X byte meets a factor of 0.
      __m256i sum = _mm256_add_epi32(_mm256_madd_epi16(_mm256_maddubs_epi16(eight, take_blue_red), blue_red),
                                     _mm256_madd_epi16(_mm256_maddubs_epi16(eight, take_green), green));
      nearest = _mm256_max_epi32(nearest, _mm256_slli_epi32(sum, 10));
      // Keeps one bit of fraction for round, which halves with rounding: 2.5 is 5 here and becomes
      // 3.
      return _mm256_srai_epi32(sum, 21);
    };
    auto round = [&](__m256i a, __m256i b) WIDE { return _mm256_mulhrs_epi16(_mm256_packs_epi32(a, b), half); };
    __m256i first = round(weigh(0), weigh(8)), second = round(weigh(16), weigh(24)), bytes;
    // Packing also applies the limit: unsigned bytes stop at 255 and signed ones at 127.
    if (most == 255) {
      bytes = _mm256_packus_epi16(first, second);
    } else {
      bytes = _mm256_packs_epi16(first, second);
      bytes = _mm256_sub_epi8(bytes, _mm256_cmpgt_epi8(zero, bytes));  // towards 0, as floats are cut
    }
    // The packs have worked within halves, leaving the groups of four pixels in the order 0, 2, 4,
    // 6, 1, 3, 5, 7. The offset wraps as it does in WeighInFloats.
    bytes = _mm256_add_epi8(_mm256_permutevar8x32_epi32(bytes, order), offsets);
    Store(out + done, bytes);
    // One doubtful sum is enough to have all 32 pixels weighed again and overwritten.
    if (_mm256_movemask_epi8(_mm256_cmpgt_epi32(nearest, safe)))
      WeighInFloats(pixels + done, out + done, 32, factors, most, offset);
  }
  return done;
}

// The means of eight pairs of pixels, each with the pair below.
WIDE static int HalveWide(const uint32_t *first, const uint32_t *second, uint32_t *out, int width) {
  // Brings the same channel of two neighbours together, so that multiplying by 1 and adding pairs
  // gives their sum in 16 bits.
  const __m256i side_by_side = _mm256_setr_epi8(0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15,  //
                                                0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15);
  int x = 0;
  auto mean = [&](int i) WIDE {
    auto sums = [&](const uint32_t *row) WIDE {
      __m256i pixels = Load(row + x + i);
      return _mm256_maddubs_epi16(_mm256_shuffle_epi8(pixels, side_by_side), _mm256_set1_epi8(1));
    };
    return _mm256_srli_epi16(_mm256_add_epi16(sums(first), sums(second)), 2);
  };
  for (; x <= width - 16; x += 16) {
    // Packing leaves the 64-bit quarters in the order 0, 2, 1, 3; 0xD8 swaps the middle two.
    __m256i pixels = _mm256_permute4x64_epi64(_mm256_packus_epi16(mean(0), mean(8)), 0xD8);
    Store(out + x / 2, pixels);
  }
  return x;
}
#endif

void HalveRGBRows(const uint32_t *first, const uint32_t *second, uint32_t *out, int width) {
  int done = 0;
#ifdef __x86_64__
  if (__builtin_cpu_supports("avx2")) done = HalveWide(first, second, out, width);
#endif
  // done is a multiple of 16, so done / 2 is the exact place in out. The top byte is a mean in
  // wide blocks and 0 in plain ones, which does no harm as RGBRowToSamples leaves it out.
  HalvePlain(first + done, second + done, out + done / 2, width - done);
}

void RGBRowToSamples(const uint32_t *pixels, uint8_t *out, int count, Sample sample, YUVConversionType type) {
  const ToYUV &row = kToYUV[type];
  const float *factors = sample == Sample::kY ? row.y : sample == Sample::kU ? row.u : row.v;
  int most = sample == Sample::kY ? 255 : 127, done = 0;
  // Chroma is centred on 128 in both ranges; only luma takes the offset of the table.
  auto offset = uint8_t(sample == Sample::kY ? row.offset : 128);
#ifdef __x86_64__
  if (__builtin_cpu_supports("avx2"))
    done = WeighWhole(pixels, out, count, kWhole[type][int(sample)], factors, most, offset);
#endif
  WeighInFloats(pixels + done, out + done, count - done, factors, most, offset);
}

// Limited range begins at 64 of 1023, as at 16 of 255.
void ConvertP010ToRGB(const YUVPlanes &from, uint8_t *to, int pitch, int width, int height, YUVConversionType type) {
  const ToRGB &f = kToRGB[type];
  for (int y = 0; y < height; ++y, to += pitch) {
    const uint8_t *luma = from.y + ptrdiff_t(y) * from.y_stride;
    ptrdiff_t chroma = ptrdiff_t(y / 2) * from.uv_stride;
    for (int x = 0; x < width; ++x) {
      // The sample is in the upper 10 bits of its word. Factors with six bits of fraction serve
      // here as well: limited BT.601 luma 940 gives 75 * (940 - 64) = 65700, shifted 1026, clamped
      // to 1023.
      int base = f.luma * ((LoadWord<uint16_t>(luma + 2 * x) >> 6) - 4 * f.offset);
      // Two pixels share 4 bytes of chroma, so pixel 5 reads at offset 8.
      int u = (LoadWord<uint16_t>(from.u + chroma + x / 2 * 4) >> 6) - 512;
      int v = (LoadWord<uint16_t>(from.v + chroma + x / 2 * 4) >> 6) - 512;
      uint32_t r = uint32_t(std::clamp((base + f.v_to_r * v) >> 6, 0, 1023));
      uint32_t g = uint32_t(std::clamp((base + f.u_to_g * u + f.v_to_g * v) >> 6, 0, 1023));
      uint32_t b = uint32_t(std::clamp((base + f.u_to_b * u) >> 6, 0, 1023));
      // Red is in the lowest 10 bits, and the two top bits make the pixel opaque.
      StoreWord(to + 4 * x, 0xC0000000 | b << 20 | g << 10 | r);
    }
  }
}

void ConvertRGBToP010(const uint8_t *from, int pitch, const YUVPlanes &to, int width, int height,
                      YUVConversionType type) {
  const ToYUV &f = kToYUV[type];
  // Coordinates past the edge fall back on the last column or row, so groups at an odd edge count
  // those pixels twice.
  auto pixel = [&](int x, int y) {
    return LoadWord<uint32_t>(from + ptrdiff_t(std::min(y, height - 1)) * pitch + 4 * std::min(x, width - 1));
  };
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      uint32_t p = pixel(x, y);
      int luma = Weighted(f.y, int(p & 1023), int(p >> 10 & 1023), int(p >> 20 & 1023)) + 4 * f.offset;
      StoreWord(to.y + ptrdiff_t(y) * to.y_stride + 2 * x, uint16_t(std::clamp(luma, 0, 1023) << 6));
      // Chroma is written once for 2 x 2 pixels, from their upper left one.
      if (x % 2 || y % 2) continue;
      int sums[3] = {};
      for (uint32_t near : {p, pixel(x + 1, y), pixel(x, y + 1), pixel(x + 1, y + 1)}) {
        for (int i = 0; i < 3; ++i) sums[i] += int(near >> (10 * i) & 1023);
      }
      int r = sums[0] >> 2, g = sums[1] >> 2, b = sums[2] >> 2;
      // x is even here, so 2 * x is the same as 4 bytes for each pair.
      ptrdiff_t chroma = ptrdiff_t(y / 2) * to.uv_stride + 2 * x;
      // The limits come before 512 is added, so the result stays within 0 to 1023 and the shift
      // fits it into the 16-bit word.
      StoreWord(to.u + chroma, uint16_t((std::clamp(Weighted(f.u, r, g, b), -512, 511) + 512) << 6));
      StoreWord(to.v + chroma, uint16_t((std::clamp(Weighted(f.v, r, g, b), -512, 511) + 512) << 6));
    }
  }
}
