// The inner loops of stretching: plain ones, and for 32-bit pixels on x86-64 those with wide vectors. Any thread.
#include "pixels/stretch_rows.h"

#include "base/bytes.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

#define INLINE __attribute__((always_inline))

// ---- Nearest pixels

// Calls copy(from, to, again) for each row; again: it equals the one before.
template <class Copy>
INLINE static inline void CopyEachRow(const StretchedRows &rows, Copy copy) {
  uint8_t *to = rows.to;
  for (int y = 0, last = -1; y < rows.y.count; y++, to += rows.to_pitch) {
    const int place = NearestPlace(rows.y, y);
    copy(rows.from + place * rows.from_pitch, to, place == last);
    last = place;
  }
}

template <int Bytes>
static void CopyNearest(const StretchedRows &rows, const Columns &columns) {
  struct Pixel {
    uint8_t bytes[Bytes];
  };
  const int count = columns.count;
  const uint32_t *place = columns.place;
  const ptrdiff_t pitch = rows.to_pitch;
  CopyEachRow(rows, [=](const uint8_t *from, uint8_t *to, bool again) {
    if (again) return void(memcpy(to, to - pitch, size_t(count) * Bytes));
    auto *source = reinterpret_cast<const Pixel *>(from);
    auto *destination = reinterpret_cast<Pixel *>(to);
    for (int i = 0; i < count; i++) destination[i] = source[place[i]];
  });
}

// ---- Linear filtering

// Two source rows, and the share of the lower one out of 128.
struct RowPair {
  const uint8_t *upper, *lower;
  uint32_t share;
};

template <class MixRow>
INLINE static inline void MixEachRow(const StretchedRows &rows, MixRow mix) {
  uint8_t *to = rows.to;
  for (int y = 0; y < rows.y.count; y++, to += rows.to_pitch) {
    Between place = PlaceBetween(rows.y, y);
    const uint8_t *upper = rows.from + place.first * rows.from_pitch;
    mix(RowPair{upper, place.share ? upper + rows.from_pitch : upper, place.share}, to);
  }
}

// Mixes four bytes in one go, two in each half of a word.
static uint32_t Mix(uint32_t a, uint32_t b, uint32_t share) {
  constexpr uint32_t kHalf = 0x00FF00FF;
  uint32_t even = ((a & kHalf) * (128 - share) + (b & kHalf) * share) >> 7 & kHalf;
  uint32_t odd = ((a >> 8 & kHalf) * (128 - share) + (b >> 8 & kHalf) * share) >> 7 & kHalf;
  return even | odd << 8;
}

static uint32_t MixFour(const RowPair &rows, size_t place, uint32_t share) {
  const uint8_t *upper = rows.upper + place * 4, *lower = rows.lower + place * 4;
  uint32_t pixel = Mix(LoadWord<uint32_t>(upper), LoadWord<uint32_t>(lower), rows.share);
  if (!share) return pixel;
  return Mix(pixel, Mix(LoadWord<uint32_t>(upper + 4), LoadWord<uint32_t>(lower + 4), rows.share), share);
}

static void MixPlain(const StretchedRows &rows, const Columns &columns) {
  MixEachRow(rows, [&](const RowPair &pair, uint8_t *to) {
    for (int i = 0; i < columns.count; i++) StoreWord(to + i * 4, MixFour(pair, columns.place[i], columns.share[i]));
  });
}

#if defined(__x86_64__)
// ---- Eight pixels at a time

#define WIDE __attribute__((target("avx2")))

WIDE static inline __m256i Load(const void *from) { return _mm256_loadu_si256(static_cast<const __m256i *>(from)); }
WIDE static inline void Store(void *to, __m256i value) { _mm256_storeu_si256(static_cast<__m256i *>(to), value); }
WIDE static inline __m256 AsFloats(__m256i value) { return _mm256_castsi256_ps(value); }
WIDE static inline __m256i AsBytes(__m256 value) { return _mm256_castps_si256(value); }

// How far eight samples lie behind the first of them.
WIDE static inline __m256i Distances(const uint32_t *place) {
  return _mm256_sub_epi32(Load(place), _mm256_set1_epi32(int(*place)));
}

// Enlarged: all eight lie in one vector.
WIDE static int CopyNear(const uint8_t *from, uint8_t *to, const Columns &columns) {
  const uint32_t *place = columns.place;
  int i = 0;
  for (; i + 8 <= columns.count && int(place[i]) + 8 <= columns.room; i += 8) {
    Store(to + i * 4, _mm256_permutevar8x32_epi32(Load(from + place[i] * 4), Distances(place + i)));
  }
  return i;
}

// Twice the size.
WIDE static int CopyTwice(const uint8_t *from, uint8_t *to, const Columns &columns) {
  int i = 0;
  for (; i + 16 <= columns.count; i += 16, from += 32) {
    __m256i pixels = _mm256_permute4x64_epi64(Load(from), 0xD8);
    Store(to + i * 4, _mm256_unpacklo_epi32(pixels, pixels));
    Store(to + i * 4 + 32, _mm256_unpackhi_epi32(pixels, pixels));
  }
  return i;
}

// Half the size: the even ones of the first eight, the odd ones of the eight that begin with the last of those.
WIDE static int CopyPairs(const uint8_t *from, uint8_t *to, const Columns &columns) {
  int i = 0;
  for (; i + 8 <= columns.count; i += 8, from += 64) {
    __m256i pixels = AsBytes(_mm256_shuffle_ps(AsFloats(Load(from)), AsFloats(Load(from + 28)), 0xD8));
    Store(to + i * 4, _mm256_permute4x64_epi64(pixels, 0xD8));
  }
  return i;
}

// A little smaller: in one of two vectors.
WIDE static int CopyFar(const uint8_t *from, uint8_t *to, const Columns &columns) {
  const uint32_t *place = columns.place;
  int i = 0;
  for (; i + 8 <= columns.count && int(place[i]) + 16 <= columns.room; i += 8) {
    const uint8_t *start = from + place[i] * 4;
    __m256i index = Distances(place + i);
    __m256 first = AsFloats(_mm256_permutevar8x32_epi32(Load(start), index));
    __m256 second = AsFloats(_mm256_permutevar8x32_epi32(Load(start + 32), index));
    Store(to + i * 4, AsBytes(_mm256_blendv_ps(first, second, AsFloats(_mm256_slli_epi32(index, 28)))));
  }
  return i;
}

WIDE static int CopySparse(const uint8_t *from, uint8_t *to, const Columns &columns) {
  auto copy = [=](int i, const uint8_t *a, const uint8_t *b, const uint8_t *c, const uint8_t *d) WIDE {
    __m128i pixels = _mm_setr_epi32(LoadWord<int>(a), LoadWord<int>(b), LoadWord<int>(c), LoadWord<int>(d));
    _mm_storeu_si128(reinterpret_cast<__m128i *>(to + i * 4), pixels);
  };
  int i = 0;
  if (ptrdiff_t stride = columns.stride * 4) {
    for (; i + 4 <= columns.count; i += 4, from += 4 * stride)
      copy(i, from, from + stride, from + 2 * stride, from + 3 * stride);
  } else {
    const uint32_t *place = columns.place;
    for (; i + 4 <= columns.count; i += 4)
      copy(i, from + place[i] * 4, from + place[i + 1] * 4, from + place[i + 2] * 4, from + place[i + 3] * 4);
  }
  return i;
}

WIDE static void CopyNearestWide(const StretchedRows &rows, const Columns &columns) {
  // The memory takes the rows of large pictures better one after the other. Doubling a row again is faster than a copy.
  CopyEachRow(rows, [&](const uint8_t *from, uint8_t *to, bool again) WIDE {
    if (again && !columns.doubled) return void(memcpy(to, to - rows.to_pitch, size_t(columns.count) * 4));
    int i;
    if (columns.doubled)
      i = CopyTwice(from, to, columns);
    else if (columns.spread < 8)
      i = CopyNear(from, to, columns);
    else if (columns.pairs)
      i = CopyPairs(from, to, columns);
    else
      i = columns.spread < 16 ? CopyFar(from, to, columns) : CopySparse(from, to, columns);
    for (; i < columns.count; i++) StoreWord(to + i * 4, LoadWord<uint32_t>(from + columns.place[i] * 4));
  });
}

// Eight pixels, each the middle of four: of a left and a right neighbour in both rows, which lie side by side. The
// processor's average rounds up; that of inverted values is what we need.
WIDE static inline __m256i Middles(__m256i upper, __m256i lower, __m256i next_upper, __m256i next_lower) {
  const __m256i ones = _mm256_set1_epi32(-1);
  auto middle = [=](__m256i a, __m256i b)
                    WIDE { return AsFloats(_mm256_avg_epu8(_mm256_xor_si256(a, ones), _mm256_xor_si256(b, ones))); };
  __m256 first = middle(upper, lower), second = middle(next_upper, next_lower);
  __m256i left = AsBytes(_mm256_shuffle_ps(first, second, 0x88));
  __m256i right = AsBytes(_mm256_shuffle_ps(first, second, 0xDD));
  return _mm256_xor_si256(_mm256_avg_epu8(left, right), ones);
}

// Half the width and half the height.
WIDE static void MixHalves(const RowPair &rows, uint8_t *to, const Columns &columns) {
  const uint8_t *upper = rows.upper, *lower = rows.lower;
  int i = 0;
  for (; i + 8 <= columns.count; i += 8, upper += 64, lower += 64)
    Store(to + i * 4,
          _mm256_permute4x64_epi64(Middles(Load(upper), Load(lower), Load(upper + 32), Load(lower + 32)), 0xD8));
  for (; i < columns.count; i++) StoreWord(to + i * 4, MixFour(rows, columns.place[i], 64));
}

// One instruction multiplies unsigned weights with signed bytes and adds pairs. So the pixels are moved down by 128 on
// their way, which keeps all sums exact.
constexpr uint32_t kMiddle = 0x80808080;

WIDE static inline __m256i RowWeights(uint32_t share) { return _mm256_set1_epi16(short(share << 8 | (128 - share))); }

// 32 bytes of two rows mixed, and moved down.
WIDE static inline __m256i MixBytes(__m256i a, __m256i b, __m256i weights) {
  const __m256i middle = _mm256_set1_epi32(int(kMiddle));
  a = _mm256_xor_si256(a, middle), b = _mm256_xor_si256(b, middle);
  __m256i low = _mm256_srai_epi16(_mm256_maddubs_epi16(weights, _mm256_unpacklo_epi8(a, b)), 7);
  __m256i high = _mm256_srai_epi16(_mm256_maddubs_epi16(weights, _mm256_unpackhi_epi8(a, b)), 7);
  return _mm256_packs_epi16(low, high);
}

WIDE static void MixRows(const RowPair &rows, uint8_t *mixed, int bytes) {
  const __m256i weights = RowWeights(rows.share);
  int i = 0;
  for (; i + 32 <= bytes; i += 32) Store(mixed + i, MixBytes(Load(rows.upper + i), Load(rows.lower + i), weights));
  for (; i < bytes; i += 4) StoreWord(mixed + i, MixFour(rows, size_t(i) / 4, 0) ^ kMiddle);
}

// Eight pixels from their left and right neighbours, which are paired byte by byte: pixels 0, 1, 4, 5 and 2, 3, 6, 7.
WIDE static inline __m256i MixPairs(__m256i low, __m256i high, const uint32_t *share) {
  const __m256i spread = _mm256_setr_epi8(0, 1, 0, 1, 0, 1, 0, 1, 4, 5, 4, 5, 4, 5, 4, 5,  //
                                          0, 1, 0, 1, 0, 1, 0, 1, 4, 5, 4, 5, 4, 5, 4, 5);
  // 128 - share in the lower byte, share in the upper one.
  __m256i weights = _mm256_add_epi32(_mm256_mullo_epi16(Load(share), _mm256_set1_epi32(255)), _mm256_set1_epi32(128));
  low = _mm256_maddubs_epi16(_mm256_shuffle_epi8(weights, spread), low);
  high = _mm256_maddubs_epi16(_mm256_shuffle_epi8(weights, _mm256_add_epi8(spread, _mm256_set1_epi8(8))), high);
  __m256i pixels = _mm256_packs_epi16(_mm256_srai_epi16(low, 7), _mm256_srai_epi16(high, 7));
  return _mm256_xor_si256(pixels, _mm256_set1_epi32(int(kMiddle)));
}

// Pixels 0, 1, 4 and 5 of eight, each with its right neighbour.
WIDE static inline __m256i LoadFour(const uint8_t *from, const uint32_t *place) {
  auto two = [=](const uint32_t *where) WIDE {
    __m128i first = _mm_loadl_epi64(reinterpret_cast<const __m128i *>(from + where[0] * 4));
    return _mm_castps_si128(
        _mm_loadh_pi(_mm_castsi128_ps(first), reinterpret_cast<const __m64 *>(from + where[1] * 4)));
  };
  return _mm256_set_m128i(two(place + 4), two(place));
}
// The bytes of neighbours side by side.
WIDE static inline __m256i Pair(__m256i neighbours) {
  const __m256i order = _mm256_setr_epi8(0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15,  //
                                         0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15);
  return _mm256_shuffle_epi8(neighbours, order);
}

// Mixes only the neighbours that are needed: for samples far from each other.
WIDE static void MixSparse(const StretchedRows &rows, const Columns &columns) {
  bool middles = columns.stride && columns.share[0] == 64 && columns.share[columns.count - 1] == 64;
  MixEachRow(rows, [&](const RowPair &pair, uint8_t *to) WIDE {
    const __m256i weights = RowWeights(pair.share);
    int i = 0;
    for (; i + 8 <= columns.count && int(columns.place[i + 7]) + 2 <= columns.room; i += 8) {
      const uint32_t *place = columns.place + i;
      __m256i upper = LoadFour(pair.upper, place), next_upper = LoadFour(pair.upper, place + 2);
      __m256i lower = LoadFour(pair.lower, place), next_lower = LoadFour(pair.lower, place + 2);
      if (middles && pair.share == 64) {
        Store(to + i * 4, Middles(upper, lower, next_upper, next_lower));
      } else {
        __m256i low = MixBytes(upper, lower, weights), high = MixBytes(next_upper, next_lower, weights);
        Store(to + i * 4, MixPairs(Pair(low), Pair(high), columns.share + i));
      }
    }
    for (; i < columns.count; i++) StoreWord(to + i * 4, MixFour(pair, columns.place[i], columns.share[i]));
  });
}

// Mixes the rows, then the columns of what came out.
WIDE static void MixDense(const RowPair &rows, uint8_t *to, const Columns &columns) {
  uint8_t *mixed = columns.mixed;
  int bytes = (columns.last + 1) * 4;
  MixRows(rows, mixed, bytes);
  Store(mixed + bytes, _mm256_setzero_si256());  // read, but without a share

  const uint32_t *place = columns.place, *share = columns.share;
  int i = 0;
  if (columns.spread < 7) {
    for (; i + 8 <= columns.count; i += 8) {
      __m256i source = Load(mixed + place[i] * 4), index = Distances(place + i);
      __m256i left = _mm256_permutevar8x32_epi32(source, index);
      __m256i right = _mm256_permutevar8x32_epi32(source, _mm256_add_epi32(index, _mm256_set1_epi32(1)));
      Store(to + i * 4, MixPairs(_mm256_unpacklo_epi8(left, right), _mm256_unpackhi_epi8(left, right), share + i));
    }
  } else {
    for (; i + 8 <= columns.count; i += 8) {
      __m256i low = LoadFour(mixed, place + i), high = LoadFour(mixed, place + i + 2);
      Store(to + i * 4, MixPairs(Pair(low), Pair(high), share + i));
    }
  }
  for (; i < columns.count; i++) {
    const uint8_t *from = mixed + place[i] * 4;
    StoreWord(to + i * 4, Mix(LoadWord<uint32_t>(from) ^ kMiddle, LoadWord<uint32_t>(from + 4) ^ kMiddle, share[i]));
  }
}

WIDE static void MixWide(const StretchedRows &rows, const Columns &columns) {
  bool halves = columns.pairs && columns.share[0] == 64;
  MixEachRow(rows, [&](const RowPair &pair, uint8_t *to) WIDE {
    if (halves && pair.share == 64)
      MixHalves(pair, to, columns);
    else
      MixDense(pair, to, columns);
  });
}
#endif

StretchFunction NearestFunction(int bytes_per_pixel) {
  switch (bytes_per_pixel) {
    case 1:
      return CopyNearest<1>;
    case 2:
      return CopyNearest<2>;
    case 3:
      return CopyNearest<3>;
    case 4:
      break;
    case 6:
      return CopyNearest<6>;
    case 8:
      return CopyNearest<8>;
    case 12:
      return CopyNearest<12>;
    default:
      return CopyNearest<16>;
  }
#if defined(__x86_64__)
  if (__builtin_cpu_supports("avx2")) return CopyNearestWide;
#endif
  return CopyNearest<4>;
}

StretchFunction LinearFunction(int64_t step) {
#if defined(__x86_64__)
  // Mixing whole rows pays while most of their pixels are used.
  if (__builtin_cpu_supports("avx2")) return step < 3 << 16 ? MixWide : MixSparse;
#endif
  return MixPlain;
}
