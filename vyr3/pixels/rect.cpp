// Rectangles and lines. One source serves pixels (Int) and floats, which differ in what an edge belongs to. Any thread.
#include <vyr3/rect.h>

#include <algorithm>
#include <cstdint>
#include <cstdlib>

#include "base/errors.h"
#include "pixels/surface_p.h"

// How each kind of rectangle counts. Wide holds sums and products without loss.
struct Int {
  using Number = int;
  using Point = VYR_Point;
  using Rect = VYR_Rect;
  using Wide = int64_t;
  static constexpr int kEdge = 1;  // x + w is the first column outside
  // Both limits are about half of the int range, so x + w still fits: 0x3FFFFFFE + 0x3FFFFFFE =
  // 0x7FFFFFFC.
  static bool InRange(int v) { return v >= -0x3FFFFFFF && v <= 0x3FFFFFFE; }
  // No lower limit, as a negative size just means empty. Sums with it can fall below the int
  // range, which is one reason to make them in Wide.
  static bool SizeInRange(int v) { return v <= 0x3FFFFFFE; }
  static bool Empty(Wide w, Wide h) { return w <= 0 || h <= 0; }
  static int Narrow(Wide v) { return int(std::clamp<Wide>(v, INT32_MIN, INT32_MAX)); }
};
struct Float {
  using Number = float;
  using Point = VYR_FPoint;
  using Rect = VYR_FRect;
  using Wide = float;
  // The far edge belongs to the rectangle: x = 0, w = 10 holds the point 10, which Int leaves out.
  static constexpr int kEdge = 0;
  // NaN fails both comparisons and is refused along with the infinities.
  static bool InRange(float v) { return v > -0x1p30f && v < 0x1p30f; }
  static bool SizeInRange(float v) { return v < 0x1p30f; }
  static bool Empty(float w, float h) { return w < 0 || h < 0; }
  static float Narrow(float v) { return v; }
};

template <class Kind>
static bool CheckRange(const typename Kind::Rect &r) {
  return (Kind::InRange(r.x) && Kind::InRange(r.y) && Kind::SizeInRange(r.w) && Kind::SizeInRange(r.h)) ||
         VYR_SetError("Potential rect math overflow");
}

template <class Kind>
static bool CheckTwo(const typename Kind::Rect *a, const typename Kind::Rect *b) {
  if (!a) return InvalidParameter("A");
  if (!b) return InvalidParameter("B");
  return CheckRange<Kind>(*a) && CheckRange<Kind>(*b);
}

template <class Kind>
static bool Intersect(const typename Kind::Rect &a, const typename Kind::Rect &b, typename Kind::Rect *result) {
  using Wide = typename Kind::Wide;
  // The common part runs from the larger start to the smaller end: 0..10 and 5..15 give x = 5, w =
  // 5. Rectangles apart, as 0..10 and 20..30, give w = -10, which is still stored in the result.
  Wide x = std::max(a.x, b.x), w = std::min(Wide(a.x) + a.w, Wide(b.x) + b.w) - x;
  Wide y = std::max(a.y, b.y), h = std::min(Wide(a.y) + a.h, Wide(b.y) + b.h) - y;
  *result = {Kind::Narrow(x), Kind::Narrow(y), Kind::Narrow(w), Kind::Narrow(h)};
  return !Kind::Empty(w, h);
}

bool VYR_HasRectIntersection(const VYR_Rect *a, const VYR_Rect *b) {
  VYR_Rect common;
  return CheckTwo<Int>(a, b) && Intersect<Int>(*a, *b, &common);
}
bool VYR_HasRectIntersectionFloat(const VYR_FRect *a, const VYR_FRect *b) {
  VYR_FRect common;
  // Touching edges count here: 0..10 and 10..15 share a width of 0, which is not empty for Float,
  // while the Int version says no.
  return CheckTwo<Float>(a, b) && Intersect<Float>(*a, *b, &common);
}

template <class Kind, class Rect>
static bool GetIntersection(const Rect *a, const Rect *b, Rect *result) {
  if (!CheckTwo<Kind>(a, b)) return false;
  return result ? Intersect<Kind>(*a, *b, result) : InvalidParameter("result");
}
bool VYR_GetRectIntersection(const VYR_Rect *a, const VYR_Rect *b, VYR_Rect *result) {
  return GetIntersection<Int>(a, b, result);
}
bool VYR_GetRectIntersectionFloat(const VYR_FRect *a, const VYR_FRect *b, VYR_FRect *result) {
  return GetIntersection<Float>(a, b, result);
}

template <class Kind, class Rect>
static bool GetUnion(const Rect *a, const Rect *b, Rect *result) {
  if (!CheckTwo<Kind>(a, b)) return false;
  if (!result) return InvalidParameter("result");
  bool a_empty = Kind::Empty(a->w, a->h), b_empty = Kind::Empty(b->w, b->h);
  // An empty rectangle adds nothing, so the other is returned as it is; its position would
  // otherwise stretch the union.
  if (a_empty || b_empty) {
    *result = a_empty && b_empty ? Rect{} : a_empty ? *b : *a;
    return true;
  }
  using Wide = typename Kind::Wide;
  // Rectangles far apart can span more than an int holds, for example from near -2^30 to near
  // 2^31; Narrow then cuts the size to INT32_MAX.
  auto x = std::min(a->x, b->x), y = std::min(a->y, b->y);
  *result = {x, y, Kind::Narrow(std::max(Wide(a->x) + a->w, Wide(b->x) + b->w) - x),
             Kind::Narrow(std::max(Wide(a->y) + a->h, Wide(b->y) + b->h) - y)};
  return true;
}
bool VYR_GetRectUnion(const VYR_Rect *a, const VYR_Rect *b, VYR_Rect *result) { return GetUnion<Int>(a, b, result); }
bool VYR_GetRectUnionFloat(const VYR_FRect *a, const VYR_FRect *b, VYR_FRect *result) {
  return GetUnion<Float>(a, b, result);
}

template <class Kind, class Point, class Rect>
static bool EnclosePoints(const Point *points, int count, const Rect *clip, Rect *result) {
  using Wide = typename Kind::Wide;
  if (!points) return InvalidParameter("points");
  if (count < 1) return InvalidParameter("count");
  if (clip && !CheckRange<Kind>(*clip)) return false;
  if (clip && Kind::Empty(clip->w, clip->h)) return false;

  bool found = false;
  Point low = {}, high = {};
  for (int i = 0; i < count; i++) {
    Point p = points[i];
    if (clip && (p.x < clip->x || p.y < clip->y || p.x > Wide(clip->x) + clip->w - Kind::kEdge ||
                 p.y > Wide(clip->y) + clip->h - Kind::kEdge))
      continue;
    if (!result) return true;
    if (!found) low = high = p;
    found = true;
    low = {std::min(low.x, p.x), std::min(low.y, p.y)};
    high = {std::max(high.x, p.x), std::max(high.y, p.y)};
  }
  // Result stays unwritten if no point passed the clip. Otherwise the size counts both end points
  // for Int: x from 2 to 5 gives w = 5 - 2 + 1 = 4, for Float 3.
  if (!found) return false;
  *result = {low.x, low.y, Kind::Narrow(Wide(high.x) - low.x + Kind::kEdge),
             Kind::Narrow(Wide(high.y) - low.y + Kind::kEdge)};
  return true;
}
bool VYR_GetRectEnclosingPoints(const VYR_Point *points, int count, const VYR_Rect *clip, VYR_Rect *result) {
  return EnclosePoints<Int>(points, count, clip, result);
}
bool VYR_GetRectEnclosingPointsFloat(const VYR_FPoint *points, int count, const VYR_FRect *clip, VYR_FRect *result) {
  return EnclosePoints<Float>(points, count, clip, result);
}

// One bit for each side, so that an end past a corner has two, and an AND of both ends shows a
// side they share.
enum Side { kBelow = 1, kAbove = 2, kLeft = 4, kRight = 8 };

// Where a line meets a border: a + (b - a) * part / whole. Part and whole have the same sign.
static int Meet(int a, int b, int64_t part, int64_t whole) {
  // Both factors can come near 2^32, and their product fits 64 bits only without a sign. So the
  // distance is computed unsigned and its direction applied afterwards: from 10 to 0, 1 / 3 of the
  // way is 3, giving 7.
  uint64_t way = uint64_t(std::abs(int64_t(b) - a)) * uint64_t(std::abs(part)) / uint64_t(std::abs(whole));
  return int(b < a ? a - int64_t(way) : a + int64_t(way));
}
static float Meet(float a, float b, double part, double whole) { return float(a + (double(b) - a) * part / whole); }

template <class Kind, class Number>
static bool ClipLine(const typename Kind::Rect *rect, Number *x1, Number *y1, Number *x2, Number *y2) {
  using Exact = std::conditional_t<std::is_same_v<Number, int>, int64_t, double>;
  if (!rect) return InvalidParameter("rect");
  if (!x1) return InvalidParameter("X1");
  if (!y1) return InvalidParameter("Y1");
  if (!x2) return InvalidParameter("X2");
  if (!y2) return InvalidParameter("Y2");
  if (!CheckRange<Kind>(*rect)) return false;
  // This also keeps the sums below in range, as CheckRange lets very negative sizes through.
  if (Kind::Empty(rect->w, rect->h)) return false;

  Number left = rect->x, right = rect->x + rect->w - Kind::kEdge;
  Number top = rect->y, bottom = rect->y + rect->h - Kind::kEdge;
  typename Kind::Point p[2] = {{*x1, *y1}, {*x2, *y2}};
  auto sides = [=](auto q) {
    return (q.y < top ? kAbove : q.y > bottom ? kBelow : 0) | (q.x < left ? kLeft : q.x > right ? kRight : 0);
  };
  int outside[2] = {sides(p[0]), sides(p[1])};
  while (outside[0] | outside[1]) {
    // Checked again on each pass, as a line can miss at a corner: with borders 0 and 9 both ways,
    // (-5, 8) to (5, 18) is cut at x = 0 to (0, 13), and now both ends are below. The caller's
    // coordinates stay unchanged then.
    if (outside[0] & outside[1]) return false;
    int i = outside[0] ? 0 : 1;
    auto a = p[0], b = p[1];
    // A level line has its y inside already, or both ends would share a side, so clamping x is
    // exact and needs no division.
    if (a.y == b.y) {
      p[i].x = std::clamp(p[i].x, left, right);
    } else if (a.x == b.x) {
      p[i].y = std::clamp(p[i].y, top, bottom);
    } else if (outside[i] & (kAbove | kBelow)) {
      // A border above or below is dealt with first; an end past a corner may need its left or
      // right side in a later pass.
      Number y = outside[i] & kAbove ? top : bottom;
      Number x = Meet(a.x, b.x, Exact(y) - a.y, Exact(b.y) - a.y);
      p[i] = {std::clamp(x, std::min(a.x, b.x), std::max(a.x, b.x)), y};
    } else {
      Number x = outside[i] & kLeft ? left : right;
      Number y = Meet(a.y, b.y, Exact(x) - a.x, Exact(b.x) - a.x);
      p[i] = {x, std::clamp(y, std::min(a.y, b.y), std::max(a.y, b.y))};
    }
    outside[i] = sides(p[i]);
  }
  *x1 = p[0].x, *y1 = p[0].y, *x2 = p[1].x, *y2 = p[1].y;
  return true;
}
bool VYR_GetRectAndLineIntersection(const VYR_Rect *rect, int *x1, int *y1, int *x2, int *y2) {
  return ClipLine<Int>(rect, x1, y1, x2, y2);
}
bool VYR_GetRectAndLineIntersectionFloat(const VYR_FRect *rect, float *x1, float *y1, float *x2, float *y2) {
  return ClipLine<Float>(rect, x1, y1, x2, y2);
}

bool VYR_GetSpanEnclosingRect(int width, int height, int numrects, const VYR_Rect *rects, VYR_Rect *span) {
  if (width < 1) return InvalidParameter("width");
  if (height < 1) return InvalidParameter("height");
  if (!rects) return InvalidParameter("rects");
  if (!span) return InvalidParameter("span");
  if (numrects < 1) return InvalidParameter("numrects");
  // Starting from a reversed span makes rectangles wholly outside the height leave top >= bottom.
  // 64 bits hold y + h without overflow.
  int64_t top = height, bottom = 0;
  for (int i = 0; i < numrects; i++) {
    top = std::min<int64_t>(top, std::max(rects[i].y, 0));
    // For height 100, y = -5, h = 20 and y = 40, h = 10 give rows 0 to 50. x and w play no part,
    // as the span takes the full width.
    bottom = std::max(bottom, std::min<int64_t>(int64_t(rects[i].y) + rects[i].h, height));
  }
  if (top >= bottom) return false;
  *span = {0, int(top), width, int(bottom - top)};
  return true;
}
