// The inner loops of stretching: plain ones, and for 32-bit pixels on x86-64 those with wide vectors. Any thread.
#include "pixels/stretch_rows.h"

#include "base/bytes.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

// Builds one destination row, by copying the source pixels at given places or by mixing four
// neighbours with shares out of 128. NearestRowFor and LinearRowFor pick the function by pixel
// size, step and processor. The linear ones mix the two rows first and then left with right,
// rounding down both times, so plain and wide code agree. The wide ones make eight pixels a turn
// and leave the rest to a plain loop. MixWide keeps the mixed row in columns.mixed, so two threads
// must not use the same Columns at once.
template <int Bytes>
static void CopyNearest(const uint8_t *from, uint8_t *to, const Columns &columns) {
  // An array of bytes has an alignment of 1, so pixels of 3 or 6 bytes may start at any address,
  // and the fixed size makes each copy a plain assignment.
  struct Pixel {
    uint8_t bytes[Bytes];
  };
  auto *source = reinterpret_cast<const Pixel *>(from);
  auto *destination = reinterpret_cast<Pixel *>(to);
  for (int i = 0; i < columns.count; i++) destination[i] = source[columns.place[i]];
}

// Mixes four bytes in one go, two in each half of a word.
static uint32_t Mix(uint32_t a, uint32_t b, uint32_t share) {
  constexpr uint32_t kHalf = 0x00FF00FF;
  // A sum is at most 255 * 128 = 32640, which fits into its 16 bits and carries nothing into the
  // other byte's half. The mask drops what the shift brings down from the upper half. 200 and 100
  // with a share of 32 give 22400 >> 7 = 175.
  uint32_t even = ((a & kHalf) * (128 - share) + (b & kHalf) * share) >> 7 & kHalf;
  uint32_t odd = ((a >> 8 & kHalf) * (128 - share) + (b >> 8 & kHalf) * share) >> 7 & kHalf;
  return even | odd << 8;
}

static void MixPlain(const RowPair &rows, uint8_t *to, const Columns &columns) {
  for (int i = 0; i < columns.count; i++) {
    const uint8_t *upper = rows.upper + columns.place[i] * 4, *lower = rows.lower + columns.place[i] * 4;
    uint32_t pixel = Mix(LoadWord<uint32_t>(upper), LoadWord<uint32_t>(lower), rows.share), share = columns.share[i];
    // Without a share the right neighbour must stay unread, as it may lie behind the end of the
    // row.
    if (share)
      pixel = Mix(pixel, Mix(LoadWord<uint32_t>(upper + 4), LoadWord<uint32_t>(lower + 4), rows.share), share);
    StoreWord(to + i * 4, pixel);
  }
}

#if defined(__x86_64__)
#define WIDE __attribute__((target("avx2")))

WIDE static inline __m256i Load(const void *from) { return _mm256_loadu_si256(static_cast<const __m256i *>(from)); }
WIDE static inline void Store(void *to, __m256i value) { _mm256_storeu_si256(static_cast<__m256i *>(to), value); }

// Eight samples at a time, picked out of the one or two vectors in which they lie.
WIDE static void CopyNearestWide(const uint8_t *from, uint8_t *to, const Columns &columns) {
  const uint32_t *place = columns.place;
  int i = 0;
  if (columns.spread < 8) {
    // The eight places lie within 8 pixels from the first, so one load holds them. It reads 8
    // pixels whatever the places are, hence the check against room. Places 10, 10, 11 become the
    // indices 0, 0, 1, which relies on the first place being the lowest.
    for (; i + 8 <= columns.count && int(place[i]) + 8 <= columns.room; i += 8) {
      __m256i index = _mm256_sub_epi32(Load(place + i), _mm256_set1_epi32(int(place[i])));
      Store(to + i * 4, _mm256_permutevar8x32_epi32(Load(from + place[i] * 4), index));
    }
  } else if (columns.spread < 16) {
    for (; i + 8 <= columns.count && int(place[i]) + 16 <= columns.room; i += 8) {
      const uint8_t *start = from + place[i] * 4;
      __m256i index = _mm256_sub_epi32(Load(place + i), _mm256_set1_epi32(int(place[i])));
      __m256 first = _mm256_castsi256_ps(_mm256_permutevar8x32_epi32(Load(start), index));
      __m256 second = _mm256_castsi256_ps(_mm256_permutevar8x32_epi32(Load(start + 32), index));
      // The permutation looks at the low three bits of an index, and the blend at the sign bit.
      // Shifting by 28 makes bit 3 the sign: index 11 takes pixel 3 of the second vector.
      __m256 in_second = _mm256_castsi256_ps(_mm256_slli_epi32(index, 28));
      Store(to + i * 4, _mm256_castps_si256(_mm256_blendv_ps(first, second, in_second)));
    }
  }
  // Also takes the whole row if the spread is 16 or more, and the pixels too close to the end of
  // the room.
  for (; i < columns.count; i++) StoreWord(to + i * 4, LoadWord<uint32_t>(from + place[i] * 4));
}

// (a + b) / 2, rounded down.
WIDE static inline __m256i Half(__m256i a, __m256i b) {
  // The average instruction rounds up, so 1 is taken off where the sum is odd: 4 and 7 give 6,
  // then 5. This equals Mix with a share of 64.
  __m256i odd = _mm256_and_si256(_mm256_xor_si256(a, b), _mm256_set1_epi8(1));
  return _mm256_sub_epi8(_mm256_avg_epu8(a, b), odd);
}

// Half the width and half the height: every pixel is the middle of four.
WIDE static void MixHalves(const RowPair &rows, uint8_t *to, const Columns &columns) {
  int i = 0;
  for (; i + 8 <= columns.count; i += 8) {
    // Pixel i comes from the source pixels 2 * i and 2 * i + 1, eight bytes further per pixel. The
    // places are not looked at.
    const uint8_t *upper = rows.upper + i * 8, *lower = rows.lower + i * 8;
    __m256 first = _mm256_castsi256_ps(Half(Load(upper), Load(lower)));
    __m256 second = _mm256_castsi256_ps(Half(Load(upper + 32), Load(lower + 32)));
    __m256i left = _mm256_castps_si256(_mm256_shuffle_ps(first, second, 0x88));
    __m256i right = _mm256_castps_si256(_mm256_shuffle_ps(first, second, 0xDD));
    // The shuffles work within 128-bit halves and leave pixels 0, 1, 4, 5, 2, 3, 6, 7. Swapping
    // the middle two quarters puts them in order.
    Store(to + i * 4, _mm256_permute4x64_epi64(Half(left, right), 0xD8));
  }
  for (; i < columns.count; i++) {
    auto middle = [&](int x) {
      return Mix(LoadWord<uint32_t>(rows.upper + x * 4), LoadWord<uint32_t>(rows.lower + x * 4), 64);
    };
    StoreWord(to + i * 4, Mix(middle(i * 2), middle(i * 2 + 1), 64));
  }
}

// One instruction multiplies unsigned weights with signed bytes and adds pairs. So the pixels are moved down by 128 on
// their way, which keeps all sums exact.
constexpr uint32_t kMiddle = 0x80808080;

// The source rows mixed, moved down.
WIDE static void MixRows(const RowPair &rows, uint8_t *mixed, int bytes) {
  const __m256i middle = _mm256_set1_epi32(int(kMiddle));
  // The lower byte weighs the upper row and the upper byte the lower row, in the order in which
  // unpacking pairs a with b.
  const __m256i weights = _mm256_set1_epi16(short(rows.share << 8 | (128 - rows.share)));
  int i = 0;
  for (; i + 32 <= bytes; i += 32) {
    __m256i a = _mm256_xor_si256(Load(rows.upper + i), middle), b = _mm256_xor_si256(Load(rows.lower + i), middle);
    // The weights add up to 128, so sums stay between -16384 and 16256 and cannot saturate. 200
    // and 100 with a share of 32 are 72 and -28 here: 6016 >> 7 = 47, which is 175 moved down.
    __m256i low = _mm256_srai_epi16(_mm256_maddubs_epi16(weights, _mm256_unpacklo_epi8(a, b)), 7);
    __m256i high = _mm256_srai_epi16(_mm256_maddubs_epi16(weights, _mm256_unpackhi_epi8(a, b)), 7);
    Store(mixed + i, _mm256_packs_epi16(low, high));
  }
  for (; i < bytes; i += 4)
    StoreWord(mixed + i,
              Mix(LoadWord<uint32_t>(rows.upper + i), LoadWord<uint32_t>(rows.lower + i), rows.share) ^ kMiddle);
}

// Eight pixels from their left and right neighbours, which are paired byte by byte: pixels 0, 1, 4, 5 and 2, 3, 6, 7.
WIDE static inline __m256i MixPairs(__m256i low, __m256i high, const uint32_t *share) {
  // Repeats the two weights of a pixel for its four channels. Adding 8 to the indices, as done for
  // high, reaches the shares of pixels 2, 3, 6 and 7.
  const __m256i spread = _mm256_setr_epi8(0, 1, 0, 1, 0, 1, 0, 1, 4, 5, 4, 5, 4, 5, 4, 5,  //
                                          0, 1, 0, 1, 0, 1, 0, 1, 4, 5, 4, 5, 4, 5, 4, 5);
  // 128 - share in the lower byte, share in the upper one.
  __m256i weights = _mm256_add_epi32(_mm256_mullo_epi16(Load(share), _mm256_set1_epi32(255)), _mm256_set1_epi32(128));
  low = _mm256_maddubs_epi16(_mm256_shuffle_epi8(weights, spread), low);
  high = _mm256_maddubs_epi16(_mm256_shuffle_epi8(weights, _mm256_add_epi8(spread, _mm256_set1_epi8(8))), high);
  // Packing within 128-bit halves joins 0, 1 with 2, 3 and 4, 5 with 6, 7, so the pixels come out
  // in order.
  __m256i pixels = _mm256_packs_epi16(_mm256_srai_epi16(low, 7), _mm256_srai_epi16(high, 7));
  return _mm256_xor_si256(pixels, _mm256_set1_epi32(int(kMiddle)));
}

// Two pixels with their right neighbours.
WIDE static inline __m128i LoadTwo(const uint8_t *mixed, const uint32_t *place) {
  __m128i first = _mm_loadl_epi64(reinterpret_cast<const __m128i *>(mixed + place[0] * 4));
  return _mm_castps_si128(
      _mm_loadh_pi(_mm_castsi128_ps(first), reinterpret_cast<const __m64 *>(mixed + place[1] * 4)));
}

WIDE static void MixWide(const RowPair &rows, uint8_t *to, const Columns &columns) {
  // Reads the source rows directly and leaves columns.mixed alone.
  if (columns.halves && rows.share == 64) return MixHalves(rows, to, columns);
  uint8_t *mixed = columns.mixed;
  int bytes = (columns.last + 1) * 4;
  MixRows(rows, mixed, bytes);
  Store(mixed + bytes, _mm256_setzero_si256());  // read, but without a share

  const uint32_t *place = columns.place, *share = columns.share;
  int i = 0;
  // The right neighbour lies one further than the sample, so a spread of at most 6 keeps its index
  // within the 8 pixels loaded.
  if (columns.spread < 7) {
    for (; i + 8 <= columns.count; i += 8) {
      __m256i source = Load(mixed + place[i] * 4);
      __m256i index = _mm256_sub_epi32(Load(place + i), _mm256_set1_epi32(int(place[i])));
      __m256i left = _mm256_permutevar8x32_epi32(source, index);
      __m256i right = _mm256_permutevar8x32_epi32(source, _mm256_add_epi32(index, _mm256_set1_epi32(1)));
      Store(to + i * 4, MixPairs(_mm256_unpacklo_epi8(left, right), _mm256_unpackhi_epi8(left, right), share + i));
    }
  } else {
    const __m256i pairs = _mm256_setr_epi8(0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15,  //
                                           0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15);
    for (; i + 8 <= columns.count; i += 8) {
      // Further apart, the pixels are fetched in twos. Places 0, 1, 4, 5 go into low and 2, 3, 6,
      // 7 into high, as MixPairs expects; the shuffle then pairs left and right bytes.
      __m256i low = _mm256_set_m128i(LoadTwo(mixed, place + i + 4), LoadTwo(mixed, place + i));
      __m256i high = _mm256_set_m128i(LoadTwo(mixed, place + i + 6), LoadTwo(mixed, place + i + 2));
      Store(to + i * 4, MixPairs(_mm256_shuffle_epi8(low, pairs), _mm256_shuffle_epi8(high, pairs), share + i));
    }
  }
  for (; i < columns.count; i++) {
    const uint8_t *from = mixed + place[i] * 4;
    // Mix works on unsigned bytes, so the pixels are moved up again first. The right one is read
    // even without a share, from the zeros stored behind the row if need be.
    StoreWord(to + i * 4, Mix(LoadWord<uint32_t>(from) ^ kMiddle, LoadWord<uint32_t>(from + 4) ^ kMiddle, share[i]));
  }
}
#endif

NearestRow NearestRowFor(int bytes_per_pixel) {
  switch (bytes_per_pixel) {
    case 1: return CopyNearest<1>;
    case 2: return CopyNearest<2>;
    case 3: return CopyNearest<3>;
    // Four bytes leave the switch because that size alone has a wide version. Sizes not listed are
    // copied as 16 bytes.
    case 4: break;
    case 6: return CopyNearest<6>;
    case 8: return CopyNearest<8>;
    case 12: return CopyNearest<12>;
    default: return CopyNearest<16>;
  }
#if defined(__x86_64__)
  if (__builtin_cpu_supports("avx2")) return CopyNearestWide;
#endif
  return CopyNearest<4>;
}

// The limit compares the step as a number with 16 bits of fraction: 16 pixels of four bytes are 64
// bytes. Beyond it MixPlain touches just the neighbours it needs.
LinearRow LinearRowFor(int64_t step) {
#if defined(__x86_64__)
  // Mixing whole rows pays while a cache line holds a pixel that is used.
  if (step <= 16 << 16 && __builtin_cpu_supports("avx2")) return MixWide;
#endif
  return MixPlain;
}
