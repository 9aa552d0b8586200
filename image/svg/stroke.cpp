// Turns paths of curves into polygons. One thread a picture.
#include "stroke.h"

#include <algorithm>

// Flattens cubic curves into points and sends edges to the rasterizer. For a fill, these are the
// lines between the points; for a stroke, an outline around them, built from directions and
// normals that are prepared first, then joins and caps. Dashes cut the points into short open
// lines that pass through the same two steps. The point list is shared by all of this and is
// overwritten for each path and each dash.
constexpr float kFlat = 0.25f, kSame = 0.01f;  // how far a line may be from its curve, and a point from another
constexpr uint64_t kPointWork = 50;

static Point Left(Point direction) { return {direction.y, -direction.x}; }

// -- Curves become lines --

void IMG_SVGOutliner::IMG_SVGAddPathPoint(Point p, bool corner) {
  if (!points_.Empty()) {
    PathPoint &last = *(points_.end() - 1);
    Point way = p - last.at;
    // Points this close would give a line without a usable direction, so they become one, which
    // remains a corner if either was.
    if (way.x * way.x + way.y * way.y < kSame * kSame) {
      last.corner |= corner;
      return;
    }
  }
  rasterizer_.AddWork(kPointWork);
  points_.Push({p, {}, {}, corner, false, false});
}

// Whether all of a curve lies on one side of the picture: then a line in its place looks the same.
bool IMG_SVGOutliner::IsOutside(Point p1, Point p2, Point p3, Point p4) const {
  // The left limit serves as the top one, too, since both are the margin below 0.
  float left = -margin_, right = float(rasterizer_.width()) + margin_, bottom = float(rasterizer_.height()) + margin_;
  return (p1.x < left && p2.x < left && p3.x < left && p4.x < left) ||
         (p1.x > right && p2.x > right && p3.x > right && p4.x > right) ||
         (p1.y < left && p2.y < left && p3.y < left && p4.y < left) ||
         (p1.y > bottom && p2.y > bottom && p3.y > bottom && p4.y > bottom);
}

void IMG_SVGOutliner::IMG_SVGFlattenCubic(Point p1, Point p2, Point p3, Point p4, int level, bool corner) {
  Point way = p4 - p1;
  // Divided by the chord's length, this is the sum of both control points' distances from the
  // chord. The test below compares squares to save a root: on a chord of 10 it passes when off is
  // below 5, a sum of 0.5.
  float off = std::abs(Cross(p2 - p4, way)) + std::abs(Cross(p3 - p4, way));
  bool is_point = fmaxf(fmaxf(std::abs(p2.x - p1.x), std::abs(p2.y - p1.y)),
                        fmaxf(fmaxf(std::abs(p3.x - p1.x), std::abs(p3.y - p1.y)),
                              fmaxf(std::abs(way.x), std::abs(way.y)))) < kSame;
  // A curve shrunk to a point has a chord of 0 and would never pass the flatness test. Ten levels
  // limit a curve to 1024 lines.
  if (is_point || off * off < kFlat * (way.x * way.x + way.y * way.y) || level == 10 || IsOutside(p1, p2, p3, p4))
    return IMG_SVGAddPathPoint(p4, corner);
  // Splits the curve in the middle. The new point is smooth; only the second half ends at the
  // curve's own end and inherits its corner.
  Point p12 = Middle(p1, p2), p23 = Middle(p2, p3), p34 = Middle(p3, p4);
  Point p123 = Middle(p12, p23), p234 = Middle(p23, p34), middle = Middle(p123, p234);
  IMG_SVGFlattenCubic(p1, p12, p123, middle, level + 1, false);
  IMG_SVGFlattenCubic(middle, p234, p34, p4, level + 1, corner);
}

void IMG_SVGOutliner::Flatten(const Point *points, size_t count, float margin) {
  // Beyond this, numbers lose their exactness; nobody sees it.
  auto tame = [](Point p) {
    constexpr float kFar = 1e7f;
    // NaN is the one value that differs from itself; it becomes 0.
    return Point{p.x == p.x ? std::clamp(p.x, -kFar, kFar) : 0, p.y == p.y ? std::clamp(p.y, -kFar, kFar) : 0};
  };
  margin_ = margin;
  points_.Clear();
  Point last = tame(points[0]);
  IMG_SVGAddPathPoint(last, true);
  // Takes whole curves only, and stops early once the work is used up.
  for (size_t i = 1; i + 2 < count && rasterizer_.AddWork(kPointWork); i += 3) {
    Point end = tame(points[i + 2]);
    IMG_SVGFlattenCubic(last, tame(points[i]), tame(points[i + 1]), end, 0, true);
    last = end;
  }
}

void IMG_SVGOutliner::AddInside(const Point *points, size_t count) {
  Flatten(points, count, 0);
  if (points_.Empty()) return;
  Point last = (points_.end() - 1)->at;
  // Beginning with the last point closes the polygon, even if the path is open.
  for (const PathPoint &point : points_) rasterizer_.AddEdge(last, point.at), last = point.at;
}

// -- Lines with a width --

void IMG_SVGOutliner::IMG_SVGPrepareStroke(const IMG_SVGShape &shape) {
  size_t count = points_.Count();
  for (size_t i = 0; i < count; ++i) {
    PathPoint &point = points_[i];
    // The last point looks towards the first, which only a closed line uses.
    point.direction = points_[i + 1 < count ? i + 1 : 0].at - point.at;
    const float length = Length(point.direction);
    if (length > 1e-6f) point.direction = point.direction * (1 / length);
  }
  const PathPoint *before = &points_[count - 1];
  for (PathPoint &point : points_) {
    point.out = Middle(Left(before->direction), Left(point.direction));
    float squared = point.out.x * point.out.x + point.out.y * point.out.y;
    // Half the sum of two unit normals, divided by its own square, reaches the mitre's tip: at a
    // right angle (0.5, 0.5) becomes (1, 1). The limit keeps sharp turns from running off to
    // infinity.
    if (squared > 1e-6f) point.out = point.out * fminf(1 / squared, 600);
    point.left_turn = Cross(point.direction, before->direction) > 0;
    // The mitre is 1 / sqrt(squared) half widths long, so with a limit of 4 it is cut once squared
    // falls below 1/16.
    point.bevel = point.corner && (squared * shape.miter_limit * shape.miter_limit < 1 || shape.join != Join::kMiter);
    before = &point;
  }
}

// The direction leads from the cap along the line. Draws from the left side to the right one.
IMG_SVGOutliner::Sides IMG_SVGOutliner::AddCap(Cap cap, Point p, Point direction) {
  if (cap == Cap::kSquare) p = p - direction * half_width_;
  Point normal = Left(direction) * half_width_, ahead = direction * half_width_;
  Sides sides = {p - normal, p + normal};
  Point last = sides.left;
  for (int i = 1; cap == Cap::kRound && i < half_circle_ - 1; ++i) {
    float angle = float(i) * float(M_PI) / float(half_circle_ - 1);
    // Goes from the left side round behind the point, away from the line, to the right side.
    Point next = p - normal * cosf(angle) - ahead * sinf(angle);
    rasterizer_.AddEdge(last, next);
    last = next;
  }
  rasterizer_.AddEdge(last, sides.right);
  return sides;
}

void IMG_SVGOutliner::AddJoin(const IMG_SVGShape &shape, const PathPoint &before, const PathPoint &here, Sides &last) {
  float w = half_width_;
  Point p = here.at, u = Left(before.direction), v = Left(here.direction);
  if (here.corner && shape.join == Join::kRound) {
    float first = atan2f(u.y, u.x), turn = atan2f(v.y, v.x) - first;
    // Brings the turn into half a circle either way, so that the arc takes the short way.
    if (turn <= -float(M_PI)) turn += 2 * float(M_PI);
    if (turn > float(M_PI)) turn -= 2 * float(M_PI);
    // At least two, as the angle is divided by count - 1.
    int count = std::clamp(int(ceilf(std::abs(turn) / float(M_PI) * float(half_circle_))), 2, half_circle_);
    for (int i = 0; i < count; ++i) {
      float angle = first + turn * float(i) / float(count - 1);
      Point out = Point{cosf(angle), sinf(angle)} * w;
      StepLeft(last, p - out);
      StepRight(last, p + out);
    }
    return;
  }
  bool both = here.bevel, neither = !here.corner;
  // A cut corner takes two points on each side, a smooth one a single point. A mitre has its tip
  // on one side and two points on the other, chosen by the turn.
  if (both || (!neither && !here.left_turn))
    StepLeft(last, p - u * w), StepLeft(last, p - v * w);
  else
    StepLeft(last, p - here.out * w);
  if (both || (!neither && here.left_turn))
    StepRight(last, p + u * w), StepRight(last, p + v * w);
  else
    StepRight(last, p + here.out * w);
}

void IMG_SVGOutliner::IMG_SVGExpandStroke(const IMG_SVGShape &shape, bool closed) {
  size_t count = points_.Count();
  const PathPoint *p = points_.Data(), &end = p[count - 1];
  Sides first, last;
  if (closed) {
    // Starts in the middle of the closing line, where no join is, so the outline's two ends meet
    // exactly.
    Point middle = Middle(end.at, p[0].at), normal = Left(end.direction) * half_width_;
    first = last = {middle - normal, middle + normal};
    for (size_t i = 0; i < count && rasterizer_.AddWork(kPointWork); ++i)
      AddJoin(shape, p[i ? i - 1 : count - 1], p[i], last);
    StepLeft(last, first.left);
    StepRight(last, first.right);
    return;
  }
  last = AddCap(shape.cap, p[0].at, p[0].direction);
  for (size_t i = 1; i + 1 < count && rasterizer_.AddWork(kPointWork); ++i) AddJoin(shape, p[i - 1], p[i], last);
  // The end cap looks back along the line, so its left side is the line's right one. The direction
  // comes from the point before, since the last point's own leads to the start.
  Sides back = AddCap(shape.cap, end.at, p[count - 2].direction * -1);
  StepRight(last, back.left);
  rasterizer_.AddEdge(back.right, last.left);
}

// A line without length: the dot of many an exclamation mark.
void IMG_SVGOutliner::AddDot(const IMG_SVGShape &shape) {
  if (shape.cap == Cap::kButt || points_.Empty()) return;
  // Two caps back to back make the whole dot; a butt cap has no extent and draws nothing.
  Sides front = AddCap(shape.cap, points_[0].at, {1, 0}), back = AddCap(shape.cap, points_[0].at, {-1, 0});
  rasterizer_.AddEdge(front.right, back.left);
  rasterizer_.AddEdge(back.right, front.left);
}

void IMG_SVGOutliner::AddDashes(const IMG_SVGShape &shape, bool closed) {
  if (closed) points_.Push(points_[0]);
  int count = shape.dash_count, i = 0;
  float total = 0;
  // With an odd count, dashes and gaps swap roles in the second round, so the pattern repeats
  // after two: 5, 3, 2 has a length of 20.
  for (int dash = 0; dash < (count % 2 ? 2 * count : count); ++dash) total += shape.dashes[dash % count];
  float offset = fmodf(shape.dash_offset, total);
  // fmodf keeps the sign, so an offset of -3 in a pattern of 20 becomes 17; NaN becomes 0.
  if (!(offset >= 0)) offset = offset < 0 ? offset + total : 0;
  bool drawing = true;
  // Walks to the place where the line begins: with dashes 5, 3 and an offset of 6, it starts in
  // the gap with 2 left. The pattern must have a length, or this wouldn't end; the caller sees to
  // that.
  while (offset > shape.dashes[i]) {
    offset -= shape.dashes[i];
    i = (i + 1) % count;
    drawing = !drawing;
  }
  float left = shape.dashes[i] - offset;

  if (undashed_.Failed() || points_.Failed()) return;
  undashed_.Clear();
  // A copy, because the point list is filled anew for each dash.
  undashed_.Append(points_.Data(), points_.Count());
  points_.Clear();
  if (undashed_.Failed()) return;
  auto finish = [&] {
    if (drawing && points_.Count() >= 2)
      IMG_SVGPrepareStroke(shape), IMG_SVGExpandStroke(shape, false);
    else if (drawing)
      AddDot(shape);
  };
  Point here = undashed_[0].at;
  points_.Push(undashed_[0]);
  for (size_t next = 1; next < undashed_.Count() && !points_.Failed() && rasterizer_.AddWork(kPointWork);) {
    const PathPoint &to = undashed_[next];
    float way = Length(to.at - here);
    if (way <= left) {
      IMG_SVGAddPathPoint(to.at, to.corner);
      left -= way;
      here = to.at;
      ++next;
      continue;
    }
    // Cuts the line where the dash ends: 3 left on a way of 10 is 0.3 of it. The next point isn't
    // advanced, so the rest of the line is looked at again.
    here = here + (to.at - here) * (left / way);
    IMG_SVGAddPathPoint(here, true);
    finish();
    drawing = !drawing;
    i = (i + 1) % count;
    left = shape.dashes[i];
    points_.Clear();
    IMG_SVGAddPathPoint(here, true);
  }
  finish();
}

// Whether there are more dashes than anyone can tell apart.
static bool IsDense(const IMG_SVGShape &shape, float length) {
  float total = 0;
  for (int i = 0; i < shape.dash_count; ++i) total += shape.dashes[i];
  // The negation also catches a total of 0 or NaN. Such a line is drawn without dashes.
  return !(total / float(shape.dash_count) > 0.05f) || length / total > 100000;
}

void IMG_SVGOutliner::AddStroke(const IMG_SVGShape &shape, const Point *points, size_t count, bool closed) {
  half_width_ = fminf(shape.stroke_width, 1e7f) / 2;
  // Half the angle that a straight piece may span while an arc of this radius stays within the
  // tolerance. A half width of 10 gives about 0.221, and so 8 steps for half a circle.
  float step = acosf(half_width_ / (half_width_ + kFlat));
  half_circle_ = SaturateToInt<int>(std::clamp(ceilf(float(M_PI) / (step * 2)), 2.0f, 1000.0f));
  // Dashes must know each part's true length.
  float reach = half_width_ * fmaxf(shape.miter_limit, 2);
  Flatten(points, count, shape.dash_count ? 1e8f : reach);
  if (Failed()) return;
  if (points_.Count() < 2) return AddDot(shape);
  Point ends = (points_.end() - 1)->at - points_[0].at;
  // Ends that meet close the line, and the doubled point goes, since no direction leads from it to
  // the first.
  if (Length(ends) < kSame) {
    closed = true;
    points_.Pop();
  }
  if (points_.Count() < 2) return AddDot(shape);
  float length = 0;
  for (size_t i = 1; shape.dash_count && i < points_.Count(); ++i) length += Length(points_[i].at - points_[i - 1].at);
  if (shape.dash_count && !IsDense(shape, length)) return AddDashes(shape, closed);
  IMG_SVGPrepareStroke(shape);
  IMG_SVGExpandStroke(shape, closed);
}
