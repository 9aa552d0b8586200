// Turning pictures: quarter turns move pixels, other angles sample the source in 16.16 fixed point. The source's
// thread.
#include "pixels/rotate.h"

#include <vyr3/math.h>

#include <algorithm>
#include <array>

#include "base/numbers.h"
#include "pixels/format_p.h"
#include "pixels/surface_p.h"

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

// Works out where a turned picture lands and fills a surface with it. VYR_ComputeRotatedRect turns
// the corner pixels forwards to get the rectangle, while TurnedPicture walks that rectangle
// backwards into the source, with a fixed step through the source for one column and another for
// one row. For each row, Row finds the columns that the picture covers and where they start in the
// source, and Read then copies or mixes exactly those. TurnPixels joins the two and leaves all
// other columns as they were, so the surroundings must be painted before it runs. The rectangle
// and the steps rely on the same test for quarter turns and must keep agreeing on it.
int QuarterTurns(double angle) {
  double turns = angle / 90;
  // Adding 4 and masking brings negative remainders into 0 to 3: -90 degrees is -1 turn, and -1 +
  // 4 = 3. 450 degrees is 5 turns, remainder 1, and (1 + 4) & 3 = 1.
  return turns == VYR_Truncate(turns) ? int(VYR_Modulo(turns, 4) + 4) & 3 : -1;
}

void VYR_ComputeRotatedRect(int width, int height, double angle, const VYR_FPoint *centre, VYR_Rect *rect,
                            double *cosine, double *sine, double stretch) {
  // Exact values, so that quarter turns step by whole pixels without rounding errors. The sine is
  // the cosine three places further on: for one turn kCosine[(1 + 3) & 3] = 1, for three kCosine[6
  // & 3] = -1.
  static constexpr int kCosine[4] = {1, 0, -1, 0};
  int turns = stretch == 1 ? QuarterTurns(angle) : -1;
  double radians = angle * 0.017453292519943295;
  double c = turns < 0 ? VYR_Cosine(radians) : kCosine[turns],
         s = turns < 0 ? VYR_Sine(radians) : kCosine[(turns + 3) & 3];
  double left = 0, right = 0, top = 0, bottom = 0;
  for (int corner = 0; corner < 4; corner++) {
    // Bit 0 of corner picks the right side, bit 1 the lower one. The points are the centres of the
    // corner pixels, half a pixel inside the picture.
    double dx = (corner & 1 ? width - 0.5 : 0.5) - centre->x, dy = (corner & 2 ? height - 0.5 : 0.5) - centre->y;
    double x = centre->x + c * dx - s * stretch * dy, y = centre->y + s / stretch * dx + c * dy;
    left = corner ? std::min(left, x) : x, right = corner ? std::max(right, x) : x;
    top = corner ? std::min(top, y) : y, bottom = corner ? std::max(bottom, y) : y;
  }
  // Rounding outwards: a 4 by 2 picture turned by 45 degrees about (2, 1) spans 0.59 to 3.41
  // across and -0.41 to 2.41 down, which gives x 0, y -1 and a size of 4 by 4.
  rect->x = FloorToInt<int>(left);
  rect->y = FloorToInt<int>(top);
  rect->w = SaturateToInt<int>(VYR_Ceiling(right) - VYR_Floor(left));
  rect->h = SaturateToInt<int>(VYR_Ceiling(bottom) - VYR_Floor(top));
  *cosine = c;
  *sine = -s;
  if (turns < 0) return;
  // Between pixel centres a quarter turn can measure too little: 3 by 2 turned by 90 degrees about
  // (1.5, 1) spans 1 to 2 across and 0 to 2 down, so 1 by 2. The true size is the old one with its
  // sides exchanged, 2 by 3.
  rect->w = turns & 1 ? height : width;
  rect->h = turns & 1 ? width : height;
}

// Four neighbours mixed, each byte as a + ((b - a) * share >> 16).
#if defined(__SSE2__)
static uint32_t MixFour(const uint8_t *upper, const uint8_t *lower, bool flip_x, uint32_t right, uint32_t down) {
  const __m128i zero = _mm_setzero_si128();
  // Each load takes eight bytes, two neighbouring pixels, so both must lie in the row. The bytes
  // are widened to 16 bits to leave room for negative differences.
  __m128i above = _mm_unpacklo_epi8(_mm_loadl_epi64(reinterpret_cast<const __m128i *>(upper)), zero);
  __m128i below = _mm_unpacklo_epi8(_mm_loadl_epi64(reinterpret_cast<const __m128i *>(lower)), zero);
  // Now first holds the left pixels of both rows and second the right ones, so a single mix does
  // the horizontal step for both rows.
  __m128i first = _mm_unpacklo_epi64(above, below), second = _mm_unpackhi_epi64(above, below);
  if (flip_x) std::swap(first, second);
  // The multiplication takes the share as signed; from one half on that leaves out the difference once.
  auto mix = [](__m128i a, __m128i b, uint32_t share) {
    // With a difference of 100 and a share of 49152, three quarters, the factor reads as -16384.
    // The product's upper half is -25, and adding the difference back gives 75.
    __m128i difference = _mm_sub_epi16(b, a), factor = _mm_set1_epi16(short(share));
    __m128i left_out = _mm_and_si128(difference, _mm_srai_epi16(factor, 15));
    return _mm_add_epi16(a, _mm_add_epi16(_mm_mulhi_epi16(difference, factor), left_out));
  };
  __m128i rows = mix(first, second, right);
  __m128i mixed = mix(rows, _mm_unpackhi_epi64(rows, rows), down);
  return uint32_t(_mm_cvtsi128_si32(_mm_packus_epi16(mixed, mixed)));
}
#else
static uint32_t MixFour(const uint8_t *upper, const uint8_t *lower, bool flip_x, uint32_t right, uint32_t down) {
  uint8_t mixed[4];
  // The shift rounds down for negative differences too, as the upper half of the vector product
  // does: from 10 to 5 at one half is 10 - 3 = 7.
  auto mix = [](int a, int b, uint32_t share) { return a + ((b - a) * int(share) >> 16); };
  int first = flip_x ? 4 : 0, second = 4 - first;
  for (int i = 0; i < 4; i++)
    mixed[i] = uint8_t(
        mix(mix(upper[first + i], upper[second + i], right), mix(lower[first + i], lower[second + i], right), down));
  return LoadWord<uint32_t>(mixed);
}
#endif

// The same for pixels of four floats.
struct DeepPixel {
  float channels[4];
};
static DeepPixel MixFourDeep(const uint8_t *upper, const uint8_t *lower, bool flip_x, uint32_t right, uint32_t down) {
  const int first = flip_x ? 16 : 0, second = 16 - first;
  auto mix = [](const DeepPixel &a, const DeepPixel &b, uint32_t share) {
    DeepPixel mixed;
    for (int i = 0; i < 4; i++)
      mixed.channels[i] = a.channels[i] + (b.channels[i] - a.channels[i]) * float(share) / 65536;
    return mixed;
  };
  auto row = [&](const uint8_t *from) {
    return mix(LoadWord<DeepPixel>(from + first), LoadWord<DeepPixel>(from + second), right);
  };
  return mix(row(upper), row(lower), down);
}

TurnedPicture::TurnedPicture(const PixelBlock &picture, const Turn &turn, const VYR_Rect &rect)
    : picture_(picture),
      rect_(rect),
      centre_(turn.centre),
      flip_x_(turn.flip_x),
      flip_y_(turn.flip_y),
      quarters_(turn.stretch == 1 ? QuarterTurns(turn.angle) : -1) {
  VYR_Rect whole;
  double cosine, sine;
  VYR_ComputeRotatedRect(picture.w, picture.h, turn.angle, &turn.centre, &whole, &cosine, &sine, turn.stretch);
  // Quarter turns land exactly on source pixels, so there is nothing to mix.
  smooth_ = turn.smooth && quarters_ < 0;
  // These are the steps of the inverse turn. At 90 degrees cosine is 0 and the negated sine -1, so
  // one column to the right goes one source row up and one row down goes one source column to the
  // right.
  step_x_ = row_y_ = int64_t(cosine * 65536);
  row_x_ = int64_t(-sine * turn.stretch * 65536);
  step_y_ = int64_t(sine / turn.stretch * 65536);
  // Row counts quarter turns from the corner of the whole turned picture; for other angles it
  // measures from centre_, and rect_ stays as given.
  if (quarters_ >= 0) rect_.x -= whole.x, rect_.y -= whole.y;
}

// Cuts first and end to the steps for which 0 <= start + i * step < limit.
static void Cut(int64_t start, int64_t step, int64_t limit, int *first, int *end) {
  // A falling walk is mirrored into a rising one. With start 12, step -3 and limit 10 it becomes
  // start -3 and step 3, which leaves steps 1 to 4: the positions 9, 6, 3 and 0.
  if (step < 0) start = limit - 1 - start, step = -step;
  if (!step) {
    if (start < 0 || start >= limit) *end = *first;
    return;
  }
  // The division rounds up to the first step that isn't negative. Keeping first at or below end is
  // what the clamp below needs, and it makes a row without pixels an empty run.
  if (start < 0) *first = int(std::min<int64_t>(*end, std::max<int64_t>(*first, (step - 1 - start) / step)));
  *end = start < limit ? int(std::clamp<int64_t>((limit - 1 - start) / step + 1, *first, *end)) : *first;
}

TurnedPicture::Run TurnedPicture::Row(int y) const {
  Run run = {0, rect_.w, 0, 0};
  if (quarters_ >= 0) {
    // The row's first pixel lies on the edge that came to the left.
    int along = rect_.y + y, column[] = {0, along, picture_.w - 1, picture_.w - 1 - along};
    // For one turn of a 4 by 2 picture, row 0 begins at column 0, source row 1, and goes up from
    // there: the left column, read from the bottom.
    int row[] = {along, picture_.h - 1, picture_.h - 1 - along, 0};
    run.x = int64_t(column[quarters_]) * 65536 + rect_.x * step_x_;
    run.y = int64_t(row[quarters_]) * 65536 + rect_.x * step_y_;
  } else {
    double dx = rect_.x + 0.5 - centre_.x, dy = rect_.y + y + 0.5 - centre_.y;
    auto place = [&](int64_t step, int64_t row, float centre) {
      // Far positions are held within 2^60, which leaves room in 64 bits for the sums in Cut.
      constexpr int64_t kFar = int64_t(1) << 60;
      // Taking off half a pixel makes whole numbers stand for pixel centres: 3.5 becomes 3.0. The
      // whole part then names the left or upper neighbour and the fraction is the share of the
      // other.
      double value = double(step) * dx + double(row) * dy + double(SaturateToInt<int64_t>(centre * 65536.)) - 32768;
      return std::clamp(FloorToInt<int64_t>(value), -kFar, kFar);
    };
    run.x = place(step_x_, row_x_, centre_.x);
    run.y = place(step_y_, row_y_, centre_.y);
  }
  // Smooth pixels need a right and a lower neighbour.
  Cut(run.x, step_x_, int64_t(picture_.w - smooth_) * 65536, &run.first, &run.end);
  Cut(run.y, step_y_, int64_t(picture_.h - smooth_) * 65536, &run.first, &run.end);
  // Both cuts count from column 0, so the start may move to the first visible column only after
  // them.
  run.x += run.first * step_x_, run.y += run.first * step_y_;
  return run;
}

template <class Pixel>
void TurnedPicture::ReadNearest(const Run &run, uint8_t *to) const {
  int64_t x = run.x, y = run.y, step_x = step_x_, step_y = step_y_;
  // Mirrors the position within the picture: in a width of 4, any position in column 1 ends up in
  // column 2.
  if (flip_x_) x = int64_t(picture_.w) * 65536 - 1 - x, step_x = -step_x;
  if (flip_y_) y = int64_t(picture_.h) * 65536 - 1 - y, step_y = -step_y;
  const PixelBlock picture = picture_;  // which no store can change
  auto at = [&] { return picture.pixels + (y >> 16) * picture.pitch + (x >> 16) * int(sizeof(Pixel)); };
  // Neighbours in the source stay neighbours here, as with no turn, or with half a turn and
  // flip_x, so the run is copied at once.
  if (step_x == 65536 && !step_y) {
    memcpy(to, at(), size_t(run.end - run.first) * sizeof(Pixel));
    return;
  }
  for (int i = run.first; i < run.end; ++i, x += step_x, y += step_y, to += sizeof(Pixel))
    StoreWord(to, LoadWord<Pixel>(at()));
}

// Between each pixel and its right and lower neighbours; those come before it when the source is flipped.
template <class Pixel, Pixel (*mix)(const uint8_t *, const uint8_t *, bool, uint32_t, uint32_t)>
void TurnedPicture::ReadMixed(const Run &run, uint8_t *to) const {
  int64_t x = run.x, y = run.y;
  for (int i = run.first; i < run.end; ++i, x += step_x_, y += step_y_, to += sizeof(Pixel)) {
    // The lower address of the two neighbours. In a flipped width of 5, column 1 is stored at 3
    // and its right neighbour at 2, so the pair starts at 5 - 2 - 1 = 2. Row has kept the last
    // column out, so this never gets negative.
    int64_t column = flip_x_ ? picture_.w - 2 - (x >> 16) : x >> 16;
    int64_t row = flip_y_ ? picture_.h - 2 - (y >> 16) : y >> 16;
    const uint8_t *upper = picture_.pixels + row * picture_.pitch + column * int(sizeof(Pixel));
    const uint8_t *lower = upper + picture_.pitch;
    if (flip_y_) std::swap(upper, lower);
    StoreWord(to, mix(upper, lower, flip_x_, uint32_t(x) & 0xFFFF, uint32_t(y) & 0xFFFF));
  }
}

void TurnedPicture::Read(const Run &run, void *to) const {
  auto *bytes = static_cast<uint8_t *>(to);
  // The position of an empty run may lie outside the picture, so no address may be made from it.
  if (run.first == run.end) return;
  if (smooth_ && picture_.bytes == 16) return ReadMixed<DeepPixel, MixFourDeep>(run, bytes);
  // Smooth turning takes any size but 16 for four channels of one byte; callers must ask for it
  // with nothing else.
  if (smooth_) return ReadMixed<uint32_t, MixFour>(run, bytes);
  switch (picture_.bytes) {
    case 1:
      return ReadNearest<uint8_t>(run, bytes);
    case 2:
      return ReadNearest<uint16_t>(run, bytes);
    case 3:
      return ReadNearest<std::array<uint8_t, 3>>(run, bytes);
    case 4:
      return ReadNearest<uint32_t>(run, bytes);
    case 6:
      return ReadNearest<std::array<uint16_t, 3>>(run, bytes);
    case 8:
      return ReadNearest<uint64_t>(run, bytes);
    case 12:
      return ReadNearest<std::array<uint32_t, 3>>(run, bytes);
  }
  ReadNearest<DeepPixel>(run, bytes);
}

void TurnPixels(VYR_Surface *source, const Turn &turn, const VYR_Rect &rect, VYR_Surface *turned) {
  const uint8_t *pixels = PixelsOf(Inside(source));
  if (!pixels || !turned->pixels) return;
  const int bytes = BytesOf(source->format);
  const TurnedPicture picture({pixels, source->pitch, source->w, source->h, bytes}, turn, rect);
  for (int y = 0; y < rect.h; y++) {
    const TurnedPicture::Run run = picture.Row(y);
    picture.Read(run, RowOf(turned, y) + ptrdiff_t(run.first) * bytes);
  }
}

// What surrounds the turned picture: nothing that is seen when it is drawn.
static void PrepareSurroundings(VYR_Surface *destination, bool keyed, uint32_t key, VYR_BlendMode mode) {
  if (!keyed && (mode == VYR_BLEND_MODULATE || mode == VYR_BLEND_MULTIPLY)) {
    keyed = true;
    key = VYR_MapSurfaceRGBA(destination, 255, 255, 255, 0);
  }
  if (keyed) {
    VYR_SetSurfaceColorKey(destination, true, key);
    VYR_FillSurfaceRect(destination, nullptr, key);
  } else if (mode == VYR_BLEND_NONE) {
    // Without blending the surroundings would be copied over the destination along with the
    // picture.
    mode = VYR_BLEND_ALPHA;
  }
  VYR_SetSurfaceBlendMode(destination, mode);
}

VYR_Surface *VYR_CreateRotatedSurface(VYR_Surface *source, bool smooth, bool flip_x, bool flip_y, const VYR_Rect *rect,
                                      double angle, const VYR_FPoint *centre, double, double) {
  if (!VYR_SurfaceValid(source)) return nullptr;
  SurfaceRecord *from = Inside(source);
  uint32_t key = 0;
  bool keyed = VYR_SurfaceHasColorKey(source) && VYR_GetSurfaceColorKey(source, &key);
  bool indexed = keyed && source->format == VYR_PIXELFORMAT_INDEX8;
  if (!indexed && source->format != VYR_PIXELFORMAT_RGBA128_FLOAT &&
      !(IsPacked(source->format) && BytesOf(source->format) == 4 && LayoutOf(source->format) == 6))
    return nullptr;

  VYR_Surface *turned = VYR_CreateSurface(rect->w, rect->h, source->format);
  if (!turned) return nullptr;
  Inside(turned)->colorspace = from->colorspace;
  VYR_BlendMode mode = VYR_BLEND_NONE;
  VYR_GetSurfaceBlendMode(source, &mode);
  if (indexed && from->palette) VYR_SetSurfacePalette(turned, from->palette);
  // Must come before TurnPixels, as filling with the key covers the whole surface.
  PrepareSurroundings(turned, keyed, key, mode);
  // Palette indices can't be mixed: the mean of two of them is an unrelated colour.
  TurnPixels(source, {angle, *centre, smooth && !indexed, flip_x, flip_y}, *rect, turned);
  return turned;
}
