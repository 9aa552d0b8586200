// The code of the row functions, compiled once for every machine and once for wide vectors. It may call no shared
// inline functions: their wide copies could replace the plain ones.
#include <cstdint>
#include <cstring>

#include "pixels/blit/rows.h"
#if defined __AVX2__
#include <immintrin.h>
#elif defined __ALTIVEC__
#include <altivec.h>
#undef vector
#undef pixel
#undef bool
#elif defined __SSE2__
#include <emmintrin.h>
#endif
#pragma GCC diagnostic ignored "-Wpsabi"  // vectors are passed between inlined functions only

#define INLINE inline __attribute__((always_inline))
#define INLINED __attribute__((always_inline))  // for lambdas

namespace {

#if defined __AVX2__
constexpr int kVector = 32;
#elif defined __SSE2__ || defined __ALTIVEC__
constexpr int kVector = 16;
#else
constexpr int kVector = 4;  // one pixel, without vectors
#endif
// Pixels of four bytes in a vector: 8, 4 or 1.
constexpr int kWords = kVector / 4;
#ifdef __ALTIVEC__
// Store can use vec_st for aligned addresses only, so even two vectors repay the pixels done apart
// at the start.
constexpr int kLong = 2;  // vectors in a row that is worth aligning
#else
constexpr int kLong = 16;
#endif
constexpr bool kBig = __BYTE_ORDER__ == __ORDER_BIG_ENDIAN__;

using U8 = uint8_t __attribute__((vector_size(kVector)));
using U16 = uint16_t __attribute__((vector_size(kVector)));
using S16 = int16_t __attribute__((vector_size(kVector)));
using U32 = uint32_t __attribute__((vector_size(kVector)));

INLINE U32 Load(const uint8_t *from) {
#ifdef __ALTIVEC__
  // vec_ld ignores the lowest four bits of an address. An offset of 15 instead of 16 keeps the
  // second load in the same block when `from` is aligned, so no block without wanted bytes is
  // touched.
  return U32(vec_perm(vec_ld(0, from), vec_ld(15, from), vec_lvsl(0, from)));
#else
  U32 value;
  memcpy(&value, from, kVector);
  return value;
#endif
}
INLINE void Store(uint8_t *to, U32 value) {
#ifdef __ALTIVEC__
  // vec_st would round an unaligned address down and write to the wrong place.
  if (!(reinterpret_cast<uintptr_t>(to) & 15)) return vec_st(U8(value), 0, to);
#endif
  memcpy(to, &value, kVector);
}

INLINE U32 AllWords(uint32_t word) { return U32{} + word; }
INLINE U16 AllHalves(uint16_t half) { return U16{} + half; }

// Fewer than kRoom bytes, which are at most 64.
template <int kRoom>
INLINE void CopySome(uint8_t *to, const uint8_t *from, ptrdiff_t count) {
  // The bits of count choose the copies: 13 bytes are copied as 8, 4 and 1. Sizes from kRoom up
  // vanish when compiled, which is why count has to be below it.
  auto copy = [&]<int size>() INLINED {
    if constexpr (size < kRoom) {
      if (!(count & size)) return;
      memcpy(to, from, size);
      to += size, from += size;
    }
  };
  copy.template operator()<32>();
  copy.template operator()<16>();
  copy.template operator()<8>();
  copy.template operator()<4>();
  copy.template operator()<2>();
  copy.template operator()<1>();
}

// Runs step over all pixels: step(to, old, source) makes kStep of them at `to` from those at `old` and `source`. The
// last ones of a row may overlap those before: they are made first, from what was there.
template <int kStep, int kToBytes, int kSourceBytes>
INLINE void Run(const Rows &rows, auto step) {
  // Copies in local variables, because stores through byte pointers may alias `rows` and would
  // force its members to be read again.
  uint8_t *row_to = rows.to;
  const uint8_t *row_from = rows.from;
  const ptrdiff_t to_pitch = rows.to_pitch, from_pitch = rows.from_pitch;
  ptrdiff_t width = rows.width, height = rows.height;
  // Rows without gaps on both sides are treated as one: 100 by 50 pixels become a single row of
  // 5000, with one start and one end to handle.
  if (to_pitch == width * kToBytes && from_pitch == width * kSourceBytes) width *= height, height = 1;
  for (ptrdiff_t y = height; y > 0; --y, row_to += to_pitch, row_from += from_pitch) {
    uint8_t *to = row_to;
    const uint8_t *source = row_from;
    ptrdiff_t count = width;
    // The rows of a sprite lie far apart on the screen; fetched early, they are there in time.
    const uint8_t *ahead = to + 4 * to_pitch;
    // The first rows ahead may lie past the surface; a prefetch does not fault on such addresses.
    __builtin_prefetch(ahead), __builtin_prefetch(ahead + 64), __builtin_prefetch(ahead + width * kToBytes - 1);
    if constexpr (kStep == 1) {
      for (; count > 0; --count, to += kToBytes, source += kSourceBytes) step(to, to, source);
    } else {
      // One step of pixels, held back until the loop below is done.
      alignas(32) uint8_t made[kStep * kToBytes];
      // Makes fewer than kStep pixels. step still sees whole vectors, but in buffers padded with
      // zeros, so nothing beyond the row is read or written.
      auto few = [&](ptrdiff_t n) INLINED {
        alignas(32) uint8_t old[kStep * kToBytes] = {}, from[kStep * kSourceBytes] = {};
        CopySome<kStep * kToBytes>(old, to, n * kToBytes);
        CopySome<kStep * kSourceBytes>(from, source, n * kSourceBytes);
        step(made, old, from);
        CopySome<kStep * kToBytes>(to, made, n * kToBytes);
      };
      // Short rows are done at once. Long ones begin with as many pixels as bring the others to aligned stores.
      ptrdiff_t some = count;
      // With vectors of 32 bytes and an address that ends in 0x14, 12 bytes are missing to the
      // next boundary: three pixels of four bytes. If the gap is no whole number of pixels, the
      // row stays unaligned.
      if (count >= kStep) {
        const ptrdiff_t bytes = ptrdiff_t(-reinterpret_cast<uintptr_t>(to) & (kVector - 1));
        some = count >= kLong * kStep && bytes % kToBytes == 0 ? bytes / kToBytes : 0;
      }
      if (some) {
        few(some);
        to += some * kToBytes, source += some * kSourceBytes, count -= some;
        if (!count) continue;
      }
      // At least one whole step is left here: `some` is below kStep, and a row that was aligned
      // had kLong steps, which is two or more.
      const ptrdiff_t last = count - kStep;
      // With 10 pixels and steps of 8, this makes pixels 2 to 9 and the loop then writes 0 to 7.
      // Made after the loop, pixels 2 to 7 would be blended twice.
      step(made, to + last * kToBytes, source + last * kSourceBytes);
      for (ptrdiff_t i = 0; i < last; i += kStep) step(to + i * kToBytes, to + i * kToBytes, source + i * kSourceBytes);
      memcpy(to + last * kToBytes, made, sizeof made);
    }
  }
}

// The high halves of 16-bit products.
INLINE U16 MultiplyHigh(U16 a, U16 b) {
#if defined __AVX2__
  return U16(_mm256_mulhi_epu16(__m256i(a), __m256i(b)));
#elif defined __SSE2__
  return U16(_mm_mulhi_epu16(__m128i(a), __m128i(b)));
#elif defined __ALTIVEC__
  // The even products come from the first vector and the odd ones from the second; of each 32-bit
  // product, the two leading bytes are taken, in the order of the factors.
  const U8 high = {0, 1, 16, 17, 4, 5, 20, 21, 8, 9, 24, 25, 12, 13, 28, 29};
  return U16(vec_perm(U8(vec_mule(a, b)), U8(vec_mulo(a, b)), high));
#else
  // Without the cast, the factors would be promoted to int, and 65535 * 65535 overflows that.
  for (int i = 0; i < kVector / 2; ++i) a[i] = uint16_t(uint32_t(a[i]) * b[i] >> 16);
  return a;
#endif
}

// The sums of the products in each word.
#if defined __SSE2__ || defined __ALTIVEC__
INLINE U32 MultiplyAdd(U16 a, U16 b) {
#if defined __AVX2__
  // The x86 instructions take both factors as signed, so they have to stay below 32768.
  return U32(_mm256_madd_epi16(__m256i(a), __m256i(b)));
#elif defined __SSE2__
  return U32(_mm_madd_epi16(__m128i(a), __m128i(b)));
#else
  return vec_msum(a, b, U32{});
#endif
}
#endif

// floor(x / 255) for x up to 65025, when 1 was added to x.
INLINE U16 Over255(U16 x) {
#ifdef __SSE2__
  // 257 / 65536 is slightly more than 1 / 255, and the added 1 makes up for the rest: 254 and 255
  // arrive as 255 and 256, whose products 65535 and 65792 give 0 and 1.
  return MultiplyHigh(x, AllHalves(257));
#else
  // The same result without a wide product. The sum is at most 65026 + 254 = 65280, which fits in
  // 16 bits.
  return (x + (x >> 8)) >> 8;
#endif
}
// For factors up to 255: the largest sum is 65026, still within 16 bits. Rounds down, and a factor
// of 255 returns the other one unchanged.
INLINE U16 Multiply255(U16 a, U16 b) { return Over255(a * b + 1); }
// Compared as signed numbers, since SSE2 has no unsigned comparison of halves.
INLINE U16 Least(U16 a, U16 b) { return U16(S16(a) < S16(b) ? S16(a) : S16(b)); }  // of numbers below 32768

// The sums of all bytes, at most 255.
INLINE U32 AddBytes(U32 a, U32 b) {
#if defined __AVX2__
  return U32(_mm256_adds_epu8(__m256i(a), __m256i(b)));
#elif defined __SSE2__
  return U32(_mm_adds_epu8(__m128i(a), __m128i(b)));
#else
  // A sum that wrapped is smaller than its operand: 200 + 100 gives 44, the comparison gives 0xFF,
  // and the byte becomes 255.
  const U8 sum = U8(a) + U8(b);
  return U32(sum | U8(sum < U8(a)));
#endif
}

// Whether the masked bits are 0 in all words, or 1 in all.
INLINE bool AllClear(U32 words, U32 mask) {
#if defined __AVX2__
  return _mm256_testz_si256(__m256i(words), __m256i(mask));
#elif defined __SSE2__
  return _mm_movemask_epi8(__m128i((words & mask) == 0)) == 0xFFFF;
#elif defined __ALTIVEC__
  return vec_all_eq(words & mask, U32{});
#else
  return !(words[0] & mask[0]);
#endif
}
INLINE bool AllSet(U32 words, U32 mask) {
#ifdef __AVX2__
  // Tests that no masked bit is missing in words, without inverting them first.
  return _mm256_testc_si256(__m256i(words), __m256i(mask));
#else
  return AllClear(~words, mask);
#endif
}

// The channels of words as 16-bit numbers: those at bits 0 and 16, and those at bits 8 and 24.
struct Channels {
  U16 even, odd;
};
// 0xAARRGGBB becomes 0x00RR00BB and 0x00AA00GG, which leaves eight free bits above each channel
// for products. Join needs every channel back at 255 or below, or it would spill into its
// neighbour.
INLINE Channels Split(U32 words) { return {U16(words & 0x00FF00FF), U16(words) >> 8}; }
INLINE U32 Join(Channels c) { return U32(c.even | c.odd << 8); }
INLINE Channels Each(Channels a, Channels b, auto combine) { return {combine(a.even, b.even), combine(a.odd, b.odd)}; }

#if defined __AVX2__ || defined __ALTIVEC__
// Moves the bytes of each word: byte i of the result is the one that byte i of order names, or 0 when that is kNone.
constexpr uint32_t kNone = kBig ? 0x13 : 0x80;
// Bytes are counted from the lowest; big-endian machines count from the other end, hence the
// exclusive or with 3. The base of each word is added modulo 16 bytes, as the AVX2 shuffle works
// within halves of its vector. kNone survives that sum: 0x80 keeps its top bit, and 0x13 becomes
// 0x10 to 0x1C, which name bytes of the zero vector.
INLINE U32 PreparePick(uint32_t order) {
  U32 control;
  for (int i = 0; i < kWords; ++i) control[i] = uint32_t(i % 4) * 0x04040404u;
  return control + (order ^ (kBig ? 0x03030303 : 0));
}
INLINE U32 Pick(U32 words, U32 control) {
#ifdef __AVX2__
  return U32(_mm256_shuffle_epi8(__m256i(words), __m256i(control)));
#else
  return U32(vec_perm(U8(words), U8{}, U8(control)));
#endif
}
#endif

// A Combination, ready for use.
class Prepared {
 public:
  // Spreads each number over a vector once, before the loops. take has to consist of whole bytes:
  // where one is 0, the order is replaced by kNone. The pattern for opacity_ puts the alpha into
  // bytes 0 and 2 and zeros into 1 and 3.
  INLINE explicit Prepared(const Combination &how)
      : set(AllWords(how.set)),
        key(AllWords(how.key)),
        key_mask(AllWords(how.key_mask)),
        alpha(AllWords(0xFFu << how.alpha_shift)),
        keep(AllWords(~how.clear)),
        fill(AllWords(how.fill)),
        modulate(Split(AllWords(how.modulate))),
#if defined __AVX2__ || defined __ALTIVEC__
        turn_(PreparePick((how.order & how.take) | (kNone * 0x01010101 & ~how.take))),
        opacity_(PreparePick(uint32_t(how.alpha_shift / 8) * 0x10001 + kNone * 0x01000100)),
        alphas_(PreparePick(uint32_t(how.alpha_shift / 8) * 0x01010101)) {
  }
#else
        take_(AllWords(how.take)),
        turned_(how.order != 0x03020100),
        alpha_shift_(how.alpha_shift) {
    for (int i = 0; i < 4; ++i) shift_[i] = int(how.order >> 8 * i & 3) * 8;
  }
#endif

  // The bytes of source words that are taken, where the destination has them.
  INLINE U32 Turn(U32 words) const {
#if defined __AVX2__ || defined __ALTIVEC__
    return Pick(words, turn_);
#else
    // Pixels that are in order already are spared the shifts. The top byte needs no mask, as
    // shifting left by 24 drops all above it.
    if (turned_) {
      words = (words >> shift_[0] & 0xFF) | (words >> shift_[1] & 0xFF) << 8 | (words >> shift_[2] & 0xFF) << 16 |
              words >> shift_[3] << 24;
    }
    return words & take_;
#endif
  }
#ifdef __AVX2__
  INLINE U32 Alphas(U32 words) const { return Pick(words, alphas_); }  // in all four bytes
#endif
  // The alpha of each word, in both of its halves.
  INLINE U16 Opacity(U32 words) const {
#if defined __AVX2__ || defined __ALTIVEC__
    return U16(Pick(words, opacity_));
#else
    // An alpha of 0x80 becomes 0x00800080, one factor for each half that Split makes.
    words = words >> alpha_shift_ & 0xFF;
    return U16(words | words << 16);
#endif
  }

  // These act at different times: key and key_mask on the raw source word, set on the turned one
  // before it is combined, keep and fill on the result.
  U32 set, key, key_mask, alpha, keep, fill;
  Channels modulate;

 private:
#if defined __AVX2__ || defined __ALTIVEC__
  U32 turn_, opacity_, alphas_;
#else
  U32 take_;
  bool turned_;
  int alpha_shift_, shift_[4];
#endif
};

// The words s and those of the destination together. The latter are only read when they matter: they may be far away.
template <CombineMode mode>
INLINE U32 Mixed(U32 s, const uint8_t *old, const Prepared &p) {
  // Here the destination is not read at all.
  if constexpr (mode == kCopy) return s;
  // Most parts of most pictures are either opaque or empty.
  if constexpr (mode == kBlend || mode == kMix || mode == kBlendPremultiplied)
    if (AllSet(s, p.alpha)) return s;
  const U32 d = Load(old);
  if constexpr (mode == kCopyColors) {
    // The byte of the alpha, or of the padding in its place, stays as the destination has it.
    return (s & ~p.alpha) | (d & p.alpha);
  } else if constexpr (mode == kAverage) {
    // The common bits plus half of the differing ones, rounded down: 7 and 4 give 4 + 1 = 5. The
    // mask removes the bit that each byte's shift pushes into the byte below.
    return (s & d) + ((s ^ d) >> 1 & 0x7F7F7F7F);
  } else if constexpr (mode == kAddPremultiplied) {
    // Without its alpha the source adds 0 there, so the destination's alpha stays.
    return AddBytes(s & ~p.alpha, d);
  } else {
    // The formulas below would give d as well when alpha is 0; this only saves the work.
    if constexpr (mode == kBlend || mode == kMix || mode == kAdd)
      if (AllClear(s, p.alpha)) return d;
    // An alpha of 0 is not enough here: premultiplied colours are added whatever their alpha, so
    // the whole word has to be 0.
    if constexpr (mode == kBlendPremultiplied)
      if (AllClear(s, s)) return d;

    // The exclusive or gives 255 - a, without borrowing between halves.
    const U16 a = p.Opacity(s), rest = a ^ 0xFF;
    auto scale = [](U32 words, U16 factor) INLINED {
      const Channels c = Split(words);
      return Join({Multiply255(c.even, factor), Multiply255(c.odd, factor)});
    };
    // Each product is rounded down by itself: 200 at alpha 128 over 100 gives 100 + 49 = 149,
    // where kMix gives 150. The two parts never exceed 255 together, so a plain addition carries
    // nothing into the next byte. With its alpha set to 255, the source contributes exactly a to
    // the alpha.
    if constexpr (mode == kBlend) return scale(s | p.alpha, a) + scale(d, rest);
    // Saturated, because a source colour may be larger than its alpha allows.
    if constexpr (mode == kBlendPremultiplied) return AddBytes(s, scale(d, rest));
    if constexpr (mode == kAdd) return AddBytes(scale(s & ~p.alpha, a), d);

#ifdef __AVX2__
    if constexpr (mode == kMix) {
      // Each byte beside the one it is mixed with, less 128: then one instruction multiplies and adds.
      const __m256i from = __m256i((s | p.alpha) ^ 0x80808080), to = __m256i(d ^ 0x80808080);
      // The complement of an alpha is 255 less that alpha, the share of the destination.
      const __m256i alphas = __m256i(p.Alphas(s)), others = __m256i(~U32(alphas));
      auto mix = [](__m256i factors, __m256i bytes) INLINED {
        // The factors of a pair add up to 255, so the sum is short by 128 * 255 and lies between
        // -32640 and 32385, where the instruction does not saturate. Adding 32641 restores it and
        // brings the 1 that Over255 needs.
        return __m256i(Over255(U16(_mm256_maddubs_epi16(factors, bytes)) + uint16_t(128 * 255 + 1)));
      };
      // Unpacking and packing both work within 16-byte halves of the vector, so the bytes return
      // to their places.
      return U32(_mm256_packus_epi16(mix(_mm256_unpacklo_epi8(alphas, others), _mm256_unpacklo_epi8(from, to)),
                                     mix(_mm256_unpackhi_epi8(alphas, others), _mm256_unpackhi_epi8(from, to))));
    }
#endif
    // For mix and modulate, an alpha of 255 makes the rule for colours right for alpha too.
    const Channels from = Split(mode == kMix || mode == kModulate ? s | p.alpha : s), to = Split(d);
    const U32 words = Join(Each(from, to, [&](U16 x, U16 y) INLINED {
      // One rounding for the whole sum, which is at most 255 * 255 + 1 as a and rest add up to
      // 255.
      if constexpr (mode == kMix) return Over255(x * a + y * rest + 1);
      if constexpr (mode == kModulate) return Multiply255(x, y);
      const U16 most = AllHalves(255);
      // The two products are rounded down separately; kMultiply below rounds once, so the modes
      // can differ by 1.
      if constexpr (mode == kMultiplyApart) return Least(Multiply255(x, y) + Multiply255(y, rest), most);
      // The factor may exceed 255: then y is one part of the product.
      const U16 factor = x + rest, over = U16(S16(factor) > 255);
      // y * 510 would not fit in 16 bits, so 255 is taken off the factor and y added instead. For
      // x = 200, rest = 155 and y = 100, the factor is 355: 100 * 100 / 255 = 39, plus 100 is 139,
      // as 35500 / 255 gives.
      return Least(Multiply255(factor - (over & most), y) + (over & y), most);
    }));
    // Both multiplying modes leave the destination's alpha alone. kModulate does so by its factor
    // of 255.
    return mode == kMultiply || mode == kMultiplyApart ? (words & ~p.alpha) | (d & p.alpha) : words;
  }
}

template <CombineMode mode, bool modulated, bool keyed>
void Combine(const Rows &rows, const Combination &how) {
  // Built once for all rows, and held in this function so that its vectors can stay in registers.
  const Prepared p(how);
  Run<kWords, 4, 4>(rows, [&](uint8_t *to, const uint8_t *old, const uint8_t *from) INLINED {
    const U32 raw = Load(from);
    U32 s = p.Turn(raw) | p.set;
    // Follows set, so an alpha that set made 255 becomes the alpha factor itself.
    if constexpr (modulated)
      s = Join(Each(Split(s), p.modulate, [](U16 x, U16 y) INLINED { return Multiply255(x, y); }));
    // Applies to words that Mixed returned early too, so padding gets its fill whatever path was
    // taken.
    U32 result = (Mixed<mode>(s, old, p) & p.keep) | p.fill;
    // Comes last, so that a pixel left out keeps all its bits, padding included. The raw word is
    // compared, before modulation could change it. A key with bits outside key_mask would match
    // nothing.
    if constexpr (keyed) result = (raw & p.key_mask) == p.key ? Load(old) : result;
    Store(to, result);
  });
}

// Packed pixels of one and two bytes to words and back.

INLINE uint32_t ExpandPixel(uint32_t pixel, const Expansion &how) {
  // Each field is shifted up, cut out and multiplied; the bits from 16 on are byte i. A mask of 0
  // leaves that byte to set.
  uint32_t word = how.set;
  for (int i = 0; i < 4; ++i) word |= ((pixel << how.left[i] & how.mask[i]) * how.scale[i] >> 16) << 8 * i;
  return word;
}
INLINE uint32_t ReducePixel(uint32_t word, const Reduction &how) {
  uint32_t pixel = how.set;
  // The shift to the right drops the low bits that the field has no room for, so channels are
  // rounded down, and the one to the left puts the rest in place.
  for (int i = 0; i < 4; ++i) pixel |= word >> how.right[i] << how.left[i] & how.mask[i];
  return pixel;
}

// Runs step for single pixels: pixel = step(source pixel).
template <class To, class From>
INLINE void RunSingly(const Rows &rows, auto step) {
  for (int y = 0; y < rows.height; ++y)
    for (int x = 0; x < rows.width; ++x) {
      From from;
      // Copied bytewise, as pixels need not lie at aligned addresses.
      memcpy(&from, rows.from + y * rows.from_pitch + x * int(sizeof from), sizeof from);
      const To to = To(step(from));
      memcpy(rows.to + y * rows.to_pitch + x * int(sizeof to), &to, sizeof to);
    }
}

void Expand8(const Rows &rows, const Expansion &given) {
  // A local copy: the compiler can tell that stores to the pixels do not change it, and need not
  // load its fields for every pixel.
  const Expansion how = given;
  RunSingly<uint32_t, uint8_t>(rows, [&](uint8_t pixel) INLINED { return ExpandPixel(pixel, how); });
}
void Reduce8(const Rows &rows, const Reduction &given) {
  const Reduction how = given;
  RunSingly<uint8_t, uint32_t>(rows, [&](uint32_t word) INLINED { return ReducePixel(word, how); });
}

#if defined __SSE2__ || defined __ALTIVEC__
// Pixels of two bytes in a vector. The same number as words fills two vectors.
constexpr int kHalves = kVector / 2;

// Two vectors of words from the halves of words. Those have to come from pixels in a certain order.
struct Pair {
  U32 first, second;
};
INLINE U16 LoadToWiden(const uint8_t *from) {
#ifdef __AVX2__
  // Swaps the two middle quarters. Unpacking works within 16-byte halves, so this is what makes
  // Widen return pixels 0 to 7 first and 8 to 15 second.
  return U16(_mm256_permute4x64_epi64(__m256i(Load(from)), 0xD8));
#else
  return U16(Load(from));
#endif
}
INLINE Pair Widen(U16 low, U16 high) {
#if defined __AVX2__
  return {U32(_mm256_unpacklo_epi16(__m256i(low), __m256i(high))),
          U32(_mm256_unpackhi_epi16(__m256i(low), __m256i(high)))};
#elif defined __SSE2__
  return {U32(_mm_unpacklo_epi16(__m128i(low), __m128i(high))), U32(_mm_unpackhi_epi16(__m128i(low), __m128i(high)))};
#else
  // The high half comes first in a big-endian word, hence the order of the operands.
  return {U32(vec_mergeh(high, low)), U32(vec_mergel(high, low))};
#endif
}
// Numbers below 65536 as halves.
INLINE U16 Narrow(U32 first, U32 second) {
#if defined __AVX2__
  // Packing alternates between the quarters of first and second; the permutation puts those of
  // first together again.
  return U16(_mm256_permute4x64_epi64(_mm256_packus_epi32(__m256i(first), __m256i(second)), 0xD8));
#elif defined __SSE2__
  // SSE2 packs 32-bit numbers with signed saturation only. Extended from bit 15, 0xFFFF becomes -1
  // and is packed as 0xFFFF; without this it would be cut to 0x7FFF.
  auto sign = [](U32 x) INLINED { return _mm_srai_epi32(_mm_slli_epi32(__m128i(x), 16), 16); };
  return U16(_mm_packs_epi32(sign(first), sign(second)));
#else
  return U16(vec_pack(first, second));
#endif
}

// Byte `absent` is not in the pixels.
template <int absent>
INLINE void Expand16As(const Rows &rows, const Expansion &how) {
  const U32 set = AllWords(how.set);
  const U16 mask[] = {AllHalves(how.mask[0]), AllHalves(how.mask[1]), AllHalves(how.mask[2]), AllHalves(how.mask[3])};
  const U16 scale[] = {AllHalves(how.scale[0]), AllHalves(how.scale[1]), AllHalves(how.scale[2]),
                       AllHalves(how.scale[3])};
  const int left[] = {how.left[0], how.left[1], how.left[2], how.left[3]};
  Run<kHalves, 4, 2>(rows, [&](uint8_t *to, const uint8_t *, const uint8_t *from) INLINED {
    const U16 pixel = LoadToWiden(from);
    // The field's unwanted upper bits fall out of the 16-bit shift or are masked. Because `absent`
    // is known when compiled, the missing byte costs no multiplication.
    auto byte = [&](int i) INLINED { return i == absent ? U16{} : MultiplyHigh(pixel << left[i] & mask[i], scale[i]); };
    const Pair pair = Widen(byte(0) | byte(1) << 8, byte(2) | byte(3) << 8);
    Store(to, pair.first | set);
    Store(to + kVector, pair.second | set);
  });
}
void Expand16(const Rows &rows, const Expansion &how) {
  // Only a missing byte 3 or 0 has a version of its own. The general one is right for any other,
  // as a mask of 0 yields 0.
  !how.mask[3] ? Expand16As<3>(rows, how) : !how.mask[0] ? Expand16As<0>(rows, how) : Expand16As<-1>(rows, how);
}

template <bool summed>
INLINE void Reduce16As(const Rows &rows, const Reduction &how) {
  // `used` has to clear the bits that the format drops, since the products are added, not masked,
  // and leftovers would run into other fields.
  const U32 set = AllWords(how.set), used_even = AllWords(how.used & 0x00FF00FF);
  const U16 used_odd = U16(AllWords(how.used >> 8 & 0x00FF00FF));
  const U16 even = U16(AllWords(how.factor[0] | uint32_t(how.factor[2]) << 16)),
            odd = U16(AllWords(how.factor[1] | uint32_t(how.factor[3]) << 16));
  const U32 mask[] = {AllWords(how.mask[0]), AllWords(how.mask[1]), AllWords(how.mask[2]), AllWords(how.mask[3])};
  const int right[] = {how.right[0], how.right[1], how.right[2], how.right[3]};
  const int left[] = {how.left[0], how.left[1], how.left[2], how.left[3]};
  auto reduce = [&](U32 words) INLINED {
    if constexpr (summed) {
      // A multiplication stands for a shift, and 64 means none because of the 6 bits shifted back.
      // A factor of 512 moves 0xFC to 252 * 512 >> 6 = 0x7E0. Two channels are done by one
      // instruction, instead of two shifts and a mask for each.
      return (MultiplyAdd(U16(words & used_even), even) + MultiplyAdd(U16(words) >> 8 & used_odd, odd)) >> 6 | set;
    } else {
      auto field = [&](int i) INLINED { return words >> right[i] << left[i] & mask[i]; };
      return field(0) | field(1) | field(2) | field(3) | set;
    }
  };
  Run<kHalves, 2, 4>(rows, [&](uint8_t *to, const uint8_t *, const uint8_t *from)
                               INLINED { Store(to, U32(Narrow(reduce(Load(from)), reduce(Load(from + kVector))))); });
}
void Reduce16(const Rows &rows, const Reduction &how) {
  // When used is 0, the fields are shifted one by one.
  how.used ? Reduce16As<true>(rows, how) : Reduce16As<false>(rows, how);
}

// 16-bit pixels that blend channel by channel. Red or blue is at the top: that makes no difference here.
struct Fields {
  // Signed, because Blend takes differences that may be negative.
  S16 top, green, low;
};
template <bool wide_green>
INLINE Fields Take(U16 pixel) {
  constexpr uint16_t kTop = wide_green ? 11 : 10, kGreen = wide_green ? 63 : 31;
  // With five bits of green, bit 15 belongs to no channel and is masked away.
  return {S16(pixel >> kTop & 31), S16(pixel >> 5 & kGreen), S16(pixel & 31)};
}
// to + floor((from - to) * opacity / 32)
template <bool wide_green>
INLINE U16 Blend(Fields from, Fields to, S16 opacity) {
  // The arithmetic shift rounds towards the lower number: from 0 over 31 at opacity 16 is 31 +
  // (-496 >> 5) = 15. Opacity 31 does not reach the source: 31 over 0 gives 30.
  auto mix = [&](S16 s, S16 d) INLINED { return U16(d + ((s - d) * opacity >> 5)); };
  return mix(from.top, to.top) << (wide_green ? 11 : 10) | mix(from.green, to.green) << 5 | mix(from.low, to.low);
}

template <bool wide_green>
INLINE void Over16As(const Rows &rows) {
  Run<kHalves, 2, 4>(rows, [&](uint8_t *to, const uint8_t *old, const uint8_t *from) INLINED {
    const U32 first = Load(from), second = Load(from + kVector);
    // Splits 0xAARRGGBB words into halves 0xAARR and 0xGGBB; the alpha has to be in the top byte.
    const U16 high = Narrow(first >> 16, second >> 16), low = Narrow(first & 0xFFFF, second & 0xFFFF),
              d = U16(Load(old));
    const Fields s = {S16(high >> 3 & 31), S16(low >> (wide_green ? 10 : 11)), S16(low >> 3 & 31)};
    // The upper five bits of the alpha.
    const S16 opacity = S16(high >> 11);
    U16 result = Blend<wide_green>(s, Take<wide_green>(d), opacity);
    const U16 plain = U16(s.top << (wide_green ? 11 : 10) | s.green << 5 | s.low);
    // Blend would fall short of an opaque source, so its pixel is stored as it is.
    result = U16(opacity == 31) ? plain : result;
    // The old pixel stays whole, including a bit 15 that Blend would clear.
    result = U16(opacity == 0) ? d : result;
    Store(to, U32(result));
  });
}
void Over16(const Rows &rows, const Blend16 &how) { how.wide_green ? Over16As<true>(rows) : Over16As<false>(rows); }

template <bool wide_green>
INLINE void Fade16As(const Rows &rows, int opacity) {
  // One opacity for all pixels, in parts of 32.
  const S16 all = S16(AllHalves(uint16_t(opacity)));
  Run<kHalves, 2, 2>(rows, [&](uint8_t *to, const uint8_t *old, const uint8_t *from) INLINED {
    Store(to, U32(Blend<wide_green>(Take<wide_green>(U16(Load(from))), Take<wide_green>(U16(Load(old))), all)));
  });
}
void Fade16(const Rows &rows, const Blend16 &how) {
  how.wide_green ? Fade16As<true>(rows, how.opacity) : Fade16As<false>(rows, how.opacity);
}

void Average16(const Rows &rows, const Blend16 &how) {
  // Without the lowest bit of each channel, and without padding.
  const U16 upper = AllHalves(how.wide_green ? 0xF7DE : 0x7BDE), used = AllHalves(how.wide_green ? 0xFFFF : 0x7FFF);
  Run<kHalves, 2, 2>(rows, [&](uint8_t *to, const uint8_t *old, const uint8_t *from) INLINED {
    const U16 s = U16(Load(from)) & used, d = U16(Load(old)) & used;
    // Fields of 21 and 10 have no bit in common and differ in all five: 0 + (30 >> 1) = 15. No
    // field exceeds the larger of its two numbers, so nothing carries.
    Store(to, U32((s & d) + (((s ^ d) & upper) >> 1)));
  });
}
#else
void Expand16(const Rows &rows, const Expansion &given) {
  const Expansion how = given;
  RunSingly<uint32_t, uint16_t>(rows, [&](uint16_t pixel) INLINED { return ExpandPixel(pixel, how); });
}
void Reduce16(const Rows &rows, const Reduction &given) {
  const Reduction how = given;
  RunSingly<uint16_t, uint32_t>(rows, [&](uint32_t word) INLINED { return ReducePixel(word, how); });
}

// Runs step for 16-bit destination pixels: pixel = step(old pixel, source pixel).
template <class From>
INLINE void Run16(const Rows &rows, auto step) {
  // Steps of one pixel, so there are no buffers and the old pixel is read just before it is
  // replaced.
  Run<1, 2, sizeof(From)>(rows, [&](uint8_t *to, const uint8_t *old, const uint8_t *source) INLINED {
    uint16_t pixel;
    From from;
    memcpy(&pixel, old, 2);
    memcpy(&from, source, sizeof from);
    pixel = uint16_t(step(uint32_t(pixel), uint32_t(from)));
    memcpy(to, &pixel, 2);
  });
}

// A pixel with its fields so far apart that all are multiplied at once.
INLINE uint32_t Spread(uint32_t pixel, uint32_t apart) { return (pixel | pixel << 16) & apart; }
INLINE uint32_t Blend(uint32_t from, uint32_t to, uint32_t opacity, uint32_t apart) {
  from = Spread(from, apart), to = Spread(to, apart);
  // All three fields are blended in one multiplication, with the gaps between them taking the
  // extra bits. A negative difference borrows from the field above, and adding `to` gives that
  // back, so each field is rounded down as in the vector code.
  const uint32_t result = (((from - to) * opacity >> 5) + to) & apart;
  // Folds the green from the upper half back between the others; Run16 then drops what is above
  // bit 15.
  return result | result >> 16;
}

void Over16(const Rows &rows, const Blend16 &how) {
  // Red's upper five bits move from 19 to 23 down to 11 to 15, or 10 to 14. Green keeps six bits
  // or five, and ends above bit 5 either way.
  const int top = how.wide_green ? 8 : 9, green = how.wide_green ? 5 : 6;
  const uint32_t top_mask = how.wide_green ? 0xF800 : 0x7C00, green_mask = how.wide_green ? 0x07E0 : 0x03E0;
  Run16<uint32_t>(rows, [&](uint32_t d, uint32_t s) INLINED {
    const uint32_t opacity = s >> 27;
    if (!opacity) return d;
    const uint32_t plain = (s >> top & top_mask) | (s >> green & green_mask) | (s >> 3 & 0x1F);
    // Opacity 31 is taken as opaque, since 31 parts of 32 would leave a trace of the destination.
    return opacity == 31 ? plain : Blend(plain, d, opacity, top_mask | green_mask << 16 | 0x1F);
  });
}
void Fade16(const Rows &rows, const Blend16 &how) {
  const uint32_t apart = how.wide_green ? 0x07E0F81F : 0x03E07C1F, opacity = uint32_t(how.opacity);
  Run16<uint16_t>(rows, [&](uint32_t d, uint32_t s) INLINED { return Blend(s, d, opacity, apart); });
}
void Average16(const Rows &rows, const Blend16 &how) {
  const uint32_t upper = how.wide_green ? 0xF7DE : 0x7BDE, used = how.wide_green ? 0xFFFF : 0x7FFF;
  Run16<uint16_t>(rows, [&](uint32_t d, uint32_t s) INLINED { return (s & d & used) + (((s ^ d) & upper) >> 1); });
}
#endif

// Pixels of three bytes.

#ifdef __AVX2__
template <bool keeps>
INLINE void Expand24As(const Rows &rows, const Expansion &how) {
  // Eight pixels: the first half from byte 0 on, the second half ends with byte 24.
  alignas(32) uint8_t control[32];
  // The second load begins at byte 8, but pixel 4 at byte 12, hence the 4 added in the upper half.
  // Byte 20 of the control belongs to pixel 5: 3 + 4 + 8 is 15, where that pixel starts.
  for (int i = 0; i < 32; ++i)
    control[i] = how.mask[i % 4] ? uint8_t(i % 16 / 4 * 3 + i / 16 * 4 + how.from[i % 4]) : 0x80;
  const __m256i pick = _mm256_load_si256(reinterpret_cast<const __m256i *>(control));
  const U32 set = AllWords(how.set), keep = AllWords(how.keep);
  Run<8, 4, 3>(rows, [&](uint8_t *to, const uint8_t *old, const uint8_t *from) INLINED {
    const __m128i first = _mm_loadu_si128(reinterpret_cast<const __m128i *>(from)),
                  second = _mm_loadu_si128(reinterpret_cast<const __m128i *>(from + 8));
    const __m256i bytes = _mm256_inserti128_si256(_mm256_castsi128_si256(first), second, 1);
    const U32 words = U32(_mm256_shuffle_epi8(bytes, pick)) | set;
    // The destination is loaded only if some of its bits are kept.
    Store(to, keeps ? words | (Load(old) & keep) : words);
  });
}
void Expand24(const Rows &rows, const Expansion &how) {
  how.keep ? Expand24As<true>(rows, how) : Expand24As<false>(rows, how);
}

void Reduce24(const Rows &rows, const Reduction &how) {
  // Sixteen pixels are twice 24 bytes: 32 and 16 are stored.
  alignas(32) uint8_t control[32];
  // Packs four pixels into the first 12 bytes of each half; 0x80 makes the last four 0.
  for (int i = 0; i < 32; ++i) control[i] = i % 16 < 12 ? uint8_t(i % 16 / 3 * 4 + how.from[i % 16 % 3]) : 0x80;
  const __m256i pick = _mm256_load_si256(reinterpret_cast<const __m256i *>(control));
  // Words 3 and 7 are the empty ones. `start` gathers the 24 bytes at the front. `end` puts the
  // first two words at the back, where they complete the first store, and the other four at the
  // front.
  const __m256i start = _mm256_setr_epi32(0, 1, 2, 4, 5, 6, 3, 7), end = _mm256_setr_epi32(2, 4, 5, 6, 3, 7, 0, 1);
  auto eight = [&](const uint8_t *from, __m256i order) INLINED {
    return _mm256_permutevar8x32_epi32(_mm256_shuffle_epi8(__m256i(Load(from)), pick), order);
  };
  Run<16, 3, 4>(rows, [&](uint8_t *to, const uint8_t *, const uint8_t *from) INLINED {
    const __m256i first = eight(from, start), second = eight(from + 32, end);
    // 0xC0 takes words 6 and 7 from second, so 24 bytes of the first eight pixels are followed by
    // 8 of the next.
    Store(to, U32(_mm256_blend_epi32(first, second, 0xC0)));
    _mm_storeu_si128(reinterpret_cast<__m128i *>(to + 32), _mm256_castsi256_si128(second));
  });
}
#else
void Expand24(const Rows &rows, const Expansion &given) {
  const Expansion how = given;
  Run<1, 4, 3>(rows, [&](uint8_t *to, const uint8_t *old, const uint8_t *from) INLINED {
    uint32_t word;
    memcpy(&word, old, 4);
    // The old word supplies only the bits in keep, and all others start from set.
    word = how.set | (word & how.keep);
    for (int i = 0; i < 4; ++i) word |= uint32_t(from[how.from[i]] & how.mask[i]) << 8 * i;
    memcpy(to, &word, 4);
  });
}

void Reduce24(const Rows &rows, const Reduction &given) {
  const Reduction how = given;
  Run<1, 3, 4>(rows, [&](uint8_t *to, const uint8_t *, const uint8_t *from) INLINED {
    uint32_t word;
    memcpy(&word, from, 4);
    // Three single bytes are written, so the pixel after this one is not touched.
    for (int i = 0; i < 3; ++i) to[i] = uint8_t(word >> 8 * how.from[i]);
  });
}
#endif

// The table of them all.

template <CombineMode mode>
constexpr void FillMode(RowFunctions &f) {
  // The subscripts are the mode, then modulated, then keyed, in the order of Combine's parameters.
  f.combine[mode][0][0] = Combine<mode, false, false>;
  f.combine[mode][0][1] = Combine<mode, false, true>;
  f.combine[mode][1][0] = Combine<mode, true, false>;
  f.combine[mode][1][1] = Combine<mode, true, true>;
}

constexpr RowFunctions AllRows() {
  // The functions have to stand in the order of RowFunctions' members. The table for combine
  // starts out null, so a mode without a FillMode below has no function to call.
  RowFunctions f = {{}, Expand8, Expand16, Expand24, Reduce8, Reduce16, Reduce24, Over16, Fade16, Average16};
  FillMode<kCopy>(f);
  FillMode<kCopyColors>(f);
  FillMode<kBlend>(f);
  FillMode<kBlendPremultiplied>(f);
  FillMode<kAdd>(f);
  FillMode<kAddPremultiplied>(f);
  FillMode<kModulate>(f);
  FillMode<kMultiply>(f);
  FillMode<kMultiplyApart>(f);
  FillMode<kMix>(f);
  FillMode<kAverage>(f);
  return f;
}

}  // namespace

#undef INLINE
#undef INLINED
