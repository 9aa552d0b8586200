// Points and transforms of drawings.
#pragma once
#include <cmath>

#include "base/numbers.h"

// Does the arithmetic of points, and of transforms that are chained with Then and applied with
// Map. Bounds grow around points, and a Box gives lengths something to be measured by.
struct Point {
  float x, y;
};
inline Point operator+(Point a, Point b) { return {a.x + b.x, a.y + b.y}; }
inline Point operator-(Point a, Point b) { return {a.x - b.x, a.y - b.y}; }
inline Point operator*(Point p, float factor) { return {p.x * factor, p.y * factor}; }
inline Point Middle(Point a, Point b) { return (a + b) * 0.5f; }
inline float Cross(Point a, Point b) { return a.x * b.y - a.y * b.x; }
inline float Length(Point p) { return sqrtf(p.x * p.x + p.y * p.y); }

// The matrix [a c e; b d f].
struct Transform {
  float a, b, c, d, e, f;
};
constexpr Transform kIdentity = {1, 0, 0, 1, 0, 0};

inline Point Map(const Transform &t, Point p) { return {t.a * p.x + t.c * p.y + t.e, t.b * p.x + t.d * p.y + t.f}; }
// Does first, then second.
inline Transform Then(const Transform &first, const Transform &second) {
  // Directions turn and scale but don't shift, so second works here without e and f; the origin
  // below takes all of it.
  Point x = Map({second.a, second.b, second.c, second.d, 0, 0}, {first.a, first.b});
  Point y = Map({second.a, second.b, second.c, second.d, 0, 0}, {first.c, first.d});
  Point origin = Map(second, {first.e, first.f});
  return {x.x, x.y, y.x, y.y, origin.x, origin.y};
}

// Of what can't be inverted, the identity.
inline Transform IMG_SVGInvertTransform(const Transform &t) {
  double det = double(t.a) * t.d - double(t.c) * t.b;
  // Turned round like this, the test also refuses a determinant that is not a number.
  if (!(std::abs(det) >= 1e-6) || std::isinf(det)) return kIdentity;
  return {float(t.d / det),
          float(-t.b / det),
          float(-t.c / det),
          float(t.a / det),
          float((double(t.c) * t.f - double(t.d) * t.e) / det),
          float((double(t.b) * t.e - double(t.a) * t.f) / det)};
}

struct Bounds {
  // Inside out, so that the first point sets all four sides and bounds without points count as
  // empty.
  Point low = {INFINITY, INFINITY}, high = {-INFINITY, -INFINITY};

  void Add(Point p) {
    low = {fminf(low.x, p.x), fminf(low.y, p.y)};
    high = {fmaxf(high.x, p.x), fmaxf(high.y, p.y)};
  }
  bool Empty() const { return !(low.x <= high.x && low.y <= high.y); }
  Point Size() const { return Empty() ? Point{} : high - low; }
};

// What percentages are parts of.
struct Box {
  Point origin, size;
  // Equals the side of a square: 100 by 100 gives 100.
  float Diagonal() const { return Length(size) / float(M_SQRT2); }
};
