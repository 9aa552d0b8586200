// Turning surfaces: quarter turns move pixels, other angles sample the source in 16.16 fixed point. The source's thread.
#include "render/software/rotate.h"

#include <vyr3/math.h>

#include <algorithm>

#include "base/numbers.h"
#include "pixels/format_p.h"
#include "pixels/surface_p.h"

#if defined(__SSE2__)
#include <emmintrin.h>
#endif

// 0 to 3 for multiples of 90 degrees, else -1.
static int QuarterTurns(double angle) {
  // Adding 4 lifts negative remainders before the mask: -90 gives -1, then 3, and 450 gives 1,
  // then 5, then 1.
  double turns = angle / 90;
  return turns == VYR_Truncate(turns) ? int(VYR_Modulo(turns, 4) + 4) & 3 : -1;
}

// Turns the centres of the four corner pixels and takes the whole pixels around them: 40 by 20
// turned by 90 degrees about (20, 10) gives {10, -10, 20, 40}. The sine is handed out negated,
// because drawing goes from a destination pixel back to its source.
void VYR_ComputeRotatedRect(int width, int height, double angle, const VYR_FPoint *centre, VYR_Rect *rect,
                            double *cosine, double *sine) {
  double radians = angle * 0.017453292519943295, s = VYR_Sine(radians), c = VYR_Cosine(radians);
  double left = 0, right = 0, top = 0, bottom = 0;
  for (int corner = 0; corner < 4; corner++) {
    double dx = (corner & 1 ? width - 0.5 : 0.5) - centre->x, dy = (corner & 2 ? height - 0.5 : 0.5) - centre->y;
    double x = centre->x + c * dx - s * dy, y = centre->y + s * dx + c * dy;
    left = corner ? std::min(left, x) : x, right = corner ? std::max(right, x) : x;
    top = corner ? std::min(top, y) : y, bottom = corner ? std::max(bottom, y) : y;
  }
  rect->x = SaturateToInt<int>(VYR_Floor(left));
  rect->y = SaturateToInt<int>(VYR_Floor(top));
  rect->w = SaturateToInt<int>(VYR_Ceiling(right) - VYR_Floor(left));
  rect->h = SaturateToInt<int>(VYR_Ceiling(bottom) - VYR_Floor(top));
  *cosine = c;
  *sine = -s;

  int turns = QuarterTurns(angle);
  if (turns < 0) return;
  static constexpr int kCosine[4] = {1, 0, -1, 0};
  *cosine = kCosine[turns];
  *sine = -kCosine[(turns + 3) & 3];
  // TurnByQuarters needs the source's exact sides, and the rounding above can miss them: with the
  // centre at (20.5, 10), a 40 by 20 picture would get a height of 39 instead of 40.
  rect->w = turns & 1 ? height : width;
  rect->h = turns & 1 ? width : height;
}

// How a quarter turn walks over the source, in bytes.
struct QuarterTurnIncrements {
  // column leads from one destination pixel to the next; row is added on top after the last pixel
  // of a row.
  ptrdiff_t column, row;
  int sign_x, sign_y;  // below 0: begins at the last column, the last row
};

// A flip reverses the steps and the edge at which reading begins. For 3 by 2 pixels of 4 bytes,
// pitch 12 and one turn, column is -12 and row is 28. Reading begins on the last row, so the
// offsets are 12, 0, then 16, 4, then 20, 8: each source column from the bottom up, which is a
// clockwise turn.
static QuarterTurnIncrements VYR_ComputeQuarterTurnIncrements(const VYR_Surface *source, int bytes_per_pixel, int turns,
                                                              bool flip_x, bool flip_y) {
  ptrdiff_t pitch = flip_y ? -source->pitch : source->pitch, pixel = flip_x ? -bytes_per_pixel : bytes_per_pixel;
  ptrdiff_t w = source->w, h = source->h;
  QuarterTurnIncrements result;
  switch (turns) {
    case 0: result = {pixel, pitch - w * pixel, 1, 1}; break;
    case 1: result = {-pitch, pixel + pitch * h, 1, -1}; break;
    case 2: result = {-pixel, w * pixel - pitch, -1, -1}; break;
    default: result = {pitch, -pitch * h - pixel, -1, 1};
  }
  if (flip_x) result.sign_x = -result.sign_x;
  if (flip_y) result.sign_y = -result.sign_y;
  return result;
}

template <class Pixel>
static void TurnByQuarters(const SurfaceRecord *source, VYR_Surface *destination, int turns, bool flip_x,
                           bool flip_y) {
  // An empty picture has no last column or row to begin at.
  if (!destination->w || !destination->h) return;
  QuarterTurnIncrements step = VYR_ComputeQuarterTurnIncrements(source, sizeof(Pixel), turns, flip_x, flip_y);
  const uint8_t *from = PixelsOf(source);
  if (step.sign_x < 0) from += ptrdiff_t(source->w - 1) * ptrdiff_t(sizeof(Pixel));
  if (step.sign_y < 0) from += ptrdiff_t(source->h - 1) * source->pitch;
  auto *row = static_cast<uint8_t *>(destination->pixels);
  for (int y = 0; y < destination->h; y++, from += step.row, row += destination->pitch) {
    // The source is read forwards here, so a row is copied whole; from then moves on as far as the
    // loop below would take it.
    if (step.column == sizeof(Pixel)) {
      memcpy(row, from, size_t(destination->w) * sizeof(Pixel));
      from += destination->w * step.column;
      continue;
    }
    for (int x = 0; x < destination->w; x++, from += step.column)
      StoreWord(row + size_t(x) * sizeof(Pixel), LoadWord<Pixel>(from));
  }
}

// A place in the source and the way to the next one. 64 bits, so that wide pictures don't wrap.
struct Walk {
  int64_t x, y, step_x, step_y;
};

// Four neighbours mixed, each byte as a + ((b - a) * share >> 16).
#if defined(__SSE2__)
static uint32_t MixFour(const uint8_t *upper, const uint8_t *lower, bool flip_x, uint32_t right, uint32_t down) {
  const __m128i zero = _mm_setzero_si128();
  __m128i above = _mm_unpacklo_epi8(_mm_loadl_epi64(reinterpret_cast<const __m128i *>(upper)), zero);
  __m128i below = _mm_unpacklo_epi8(_mm_loadl_epi64(reinterpret_cast<const __m128i *>(lower)), zero);
  // first gets the left pixel of both rows and second the right one, so one step mixes both rows
  // across. A flip exchanges them, as the neighbour then lies before the pixel.
  __m128i first = _mm_unpacklo_epi64(above, below), second = _mm_unpackhi_epi64(above, below);
  if (flip_x) std::swap(first, second);
  // The multiplication takes the share as signed; from one half on that leaves out the difference once.
  auto mix = [](__m128i a, __m128i b, uint32_t share) {
    __m128i difference = _mm_sub_epi16(b, a), factor = _mm_set1_epi16(short(share));
    // A share of 49152, three quarters, is taken as -16384: a difference of 100 gives -25, and
    // adding the 100 left out makes 75.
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
  // The shift rounds down, as the high half of the product does in the SSE2 version, so both give
  // the same bytes.
  auto mix = [](int a, int b, uint32_t share) { return a + ((b - a) * int(share) >> 16); };
  int first = flip_x ? 4 : 0, second = 4 - first;
  for (int i = 0; i < 4; i++)
    mixed[i] = uint8_t(mix(mix(upper[first + i], upper[second + i], right),
                           mix(lower[first + i], lower[second + i], right), down));
  return LoadWord<uint32_t>(mixed);
}
#endif

// Takes places in the unflipped source and mirrors them on reading, so the walk is the same with
// and without a flip. It tests no bounds: a place must have passed the caller's inside test.
struct Sampler {
  const uint8_t *pixels;
  ptrdiff_t pitch;
  int last_x, last_y;
  bool flip_x, flip_y;

  int64_t Column(int64_t x) const { return flip_x ? last_x - x : x; }
  int64_t Row(int64_t y) const { return flip_y ? last_y - y : y; }

  template <class Pixel>
  Pixel Nearest(int64_t x, int64_t y) const {
    return LoadWord<Pixel>(pixels + Row(y >> 16) * pitch + Column(x >> 16) * ptrdiff_t(sizeof(Pixel)));
  }

  // Between this pixel and its right and lower neighbours; those come before it when the source is flipped.
  uint32_t Linear(int64_t x, int64_t y) const {
    // Starts at the neighbour that comes first in memory. In a source 10 wide, flipped column 2 is
    // 7 and its neighbour is 6, so reading begins at 6 and MixFour exchanges the two.
    const uint8_t *upper = pixels + (Row(y >> 16) - flip_y) * pitch + (Column(x >> 16) - flip_x) * 4;
    const uint8_t *lower = upper + pitch;
    if (flip_y) std::swap(upper, lower);
    return MixFour(upper, lower, flip_x, uint32_t(x) & 0xFFFF, uint32_t(y) & 0xFFFF);
  }
};

// Draws each row's pixels whose place lies inside the source; those form one run, since the source is convex.
template <class Inside, class Draw>
static void DrawRows(VYR_Surface *destination, const VYR_Rect &rect, const VYR_FPoint &centre, double cosine,
                     double sine, Inside inside, Draw draw) {
  int64_t sine_step = int64_t(sine * 65536), cosine_step = int64_t(cosine * 65536);
  int64_t centre_x = SaturateToInt<int64_t>(centre.x * 65536.), centre_y = SaturateToInt<int64_t>(centre.y * 65536.);
  for (int y = 0; y < rect.h; y++) {
    // Distances run from pixel centres, and the 32768 taken off below is the half pixel that leads
    // back to a column's number: unturned, with rect.x 0 and centre.x 5, it is -4.5 + 5 - 0.5 = 0.
    // Each row starts anew from doubles, so the error of the truncated steps grows along one row
    // only.
    double dx = rect.x + 0.5 - centre.x, dy = rect.y + y + 0.5 - centre.y;
    Walk walk = {SaturateToInt<int64_t>(double(cosine_step) * dx - double(sine_step) * dy + double(centre_x) - 32768),
                 SaturateToInt<int64_t>(double(sine_step) * dx + double(cosine_step) * dy + double(centre_y) - 32768),
                 cosine_step, sine_step};
    auto at = [&](int x) { return Walk{walk.x + x * walk.step_x, walk.y + x * walk.step_y, 0, 0}; };
    // Narrowed from both ends until only the run is left, whose pixels draw takes without a test.
    // If no place is inside, first meets end and nothing is drawn.
    int first = 0, end = rect.w;
    while (first < end && !inside(at(first))) first++;
    while (first < end && !inside(at(end - 1))) end--;
    walk.x += first * walk.step_x, walk.y += first * walk.step_y;
    draw(static_cast<uint8_t *>(destination->pixels) + ptrdiff_t(y) * destination->pitch, first, end, walk);
  }
}

template <class Pixel>
static void TurnNearest(const Sampler &from, VYR_Surface *destination, const VYR_Rect &rect, const VYR_FPoint &centre,
                        double cosine, double sine) {
  auto inside = [&](const Walk &w) {
    return w.x >= 0 && w.y >= 0 && w.x >> 16 <= from.last_x && w.y >> 16 <= from.last_y;
  };
  DrawRows(destination, rect, centre, cosine, sine, inside, [&](uint8_t *row, int x, int end, Walk w) {
    for (; x < end; x++, w.x += w.step_x, w.y += w.step_y)
      StoreWord(row + size_t(x) * sizeof(Pixel), from.Nearest<Pixel>(w.x, w.y));
  });
}

static void TurnSmoothly(const Sampler &from, VYR_Surface *destination, const VYR_Rect &rect,
                         const VYR_FPoint &centre, double cosine, double sine) {
  // Linear also reads the right and lower neighbours, so the last column and row can't be starting
  // places; hence < where TurnNearest has <=.
  auto inside = [&](const Walk &w) {
    return w.x >= 0 && w.y >= 0 && w.x >> 16 < from.last_x && w.y >> 16 < from.last_y;
  };
  DrawRows(destination, rect, centre, cosine, sine, inside, [&](uint8_t *row, int x, int end, Walk w) {
    for (; x < end; x++, w.x += w.step_x, w.y += w.step_y) StoreWord(row + size_t(x) * 4, from.Linear(w.x, w.y));
  });
}

// What surrounds the turned picture: nothing that is seen when it is drawn.
static void PrepareSurroundings(VYR_Surface *destination, bool keyed, uint32_t key, VYR_BlendMode mode) {
  // These modes multiply what lies below, so zeros around the picture would blacken it. White with
  // alpha 0 becomes the colour key instead, which blits leave out.
  if (!keyed && (mode == VYR_BLEND_MODULATE || mode == VYR_BLEND_MULTIPLY)) {
    keyed = true;
    key = VYR_MapSurfaceRGBA(destination, 255, 255, 255, 0);
  }
  if (keyed) {
    VYR_SetSurfaceColorKey(destination, true, key);
    VYR_FillSurfaceRect(destination, nullptr, key);
  } else if (mode == VYR_BLEND_NONE) {
    // Without blending, the surroundings would overwrite what they are drawn on. CopyRotated
    // relies on this change when it writes the picture's alpha.
    mode = VYR_BLEND_ALPHA;
  }
  VYR_SetSurfaceBlendMode(destination, mode);
}

// rect, cosine and sine must come from VYR_ComputeRotatedRect for the same size, angle and centre,
// as Turned does it. The caller owns the new surface; nullptr means an invalid source, a format
// not handled here or a surface that couldn't be created.
VYR_Surface *VYR_CreateRotatedSurface(VYR_Surface *source, bool smooth, bool flip_x, bool flip_y, const VYR_Rect *rect,
                                      double angle, const VYR_FPoint *centre, double cosine, double sine) {
  if (!VYR_SurfaceValid(source)) return nullptr;
  SurfaceRecord *from = Inside(source);
  uint32_t key = 0;
  bool keyed = VYR_SurfaceHasColorKey(source) && VYR_GetSurfaceColorKey(source, &key);
  // An INDEX8 source is taken only with a colour key, the index that then fills the surroundings.
  bool indexed = keyed && source->format == VYR_PIXELFORMAT_INDEX8;
  if (!indexed && !(IsPacked(source->format) && BytesOf(source->format) == 4 && LayoutOf(source->format) == 6))
    return nullptr;

  VYR_Surface *turned = VYR_CreateSurface(rect->w, rect->h, source->format);
  if (!turned) return nullptr;
  VYR_BlendMode mode = VYR_BLEND_NONE;
  VYR_GetSurfaceBlendMode(source, &mode);
  if (indexed && from->palette) VYR_SetSurfacePalette(turned, from->palette);
  // May fill the whole surface, so it has to come before the picture is drawn.
  PrepareSurroundings(turned, keyed, key, mode);
  if (!PixelsOf(from) || !turned->pixels) return turned;

  Sampler sampler = {PixelsOf(from), source->pitch, source->w - 1, source->h - 1, flip_x, flip_y};
  // Quarter turns copy pixels unchanged even if smooth is set. Indices are never mixed either,
  // since a number between two indices is not a colour between theirs.
  int turns = QuarterTurns(angle);
  if (turns >= 0 && indexed) TurnByQuarters<uint8_t>(from, turned, turns, flip_x, flip_y);
  else if (turns >= 0) TurnByQuarters<uint32_t>(from, turned, turns, flip_x, flip_y);
  else if (indexed) TurnNearest<uint8_t>(sampler, turned, *rect, *centre, cosine, sine);
  else if (!smooth) TurnNearest<uint32_t>(sampler, turned, *rect, *centre, cosine, sine);
  else TurnSmoothly(sampler, turned, *rect, *centre, cosine, sine);
  return turned;
}
