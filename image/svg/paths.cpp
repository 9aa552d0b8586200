// Paths and basic shapes: everything becomes cubic curves. One thread a document.
#include <algorithm>
#include <cstring>

#include "parser.h"

// -- The path that grows --

static void IMG_SVGMoveTo(IMG_SVGParser &parser, Point p) {
  // Replacing the last point instead of adding one keeps the buffer at one start plus three points
  // a curve, which the loops that step by three rely on.
  if (!parser.points.Empty()) parser.points.Pop();
  parser.points.Push(p);
}
static void IMG_SVGCubicTo(IMG_SVGParser &parser, Point c1, Point c2, Point p) {
  const Point points[] = {c1, c2, p};
  // A curve needs a start point to go on from; without one it is dropped.
  if (!parser.points.Empty()) parser.points.Append(points, 3);
}
static void IMG_SVGLineTo(IMG_SVGParser &parser, Point p) {
  if (parser.points.Empty()) return;
  // A straight line is stored as a cubic whose control points lie at one and two thirds of it:
  // from 0 to 9 they are 3 and 6.
  Point start = *(parser.points.end() - 1), third = (p - start) * (1 / 3.0f);
  IMG_SVGCubicTo(parser, start + third, p - third, p);
}

// Takes the two ends, then looks on each axis for the places inside the curve where it turns back,
// and adds those.
void IMG_SVGCurveBounds(Bounds &bounds, const Point *p) {
  bounds.Add(p[0]);
  bounds.Add(p[3]);
  auto inside = [&](Point q) {
    return q.x >= bounds.low.x && q.x <= bounds.high.x && q.y >= bounds.low.y && q.y <= bounds.high.y;
  };
  // A curve never leaves the hull of its four points, so with both control points in the box there
  // is nothing to add. The box may already have grown by earlier curves; the test holds all the
  // same.
  if (inside(p[1]) && inside(p[2])) return;
  for (float Point::*axis : {&Point::x, &Point::y}) {
    double p0 = p[0].*axis, p1 = p[1].*axis, p2 = p[2].*axis, p3 = p[3].*axis;
    // The derivative as a * t * t + b * t + c. For the values 0, 3, 3, 0 this gives a = 0, b =
    // -18, c = 9, so the curve turns at t = 0.5, where its value is 2.25.
    double a = -3 * p0 + 9 * p1 - 9 * p2 + 3 * p3, b = 6 * p0 - 12 * p1 + 6 * p2, c = 3 * p1 - 3 * p0;
    double under_root = b * b - 4 * a * c, roots[2] = {};
    // With a near 0 the quadratic formula would divide by almost nothing, so the equation is
    // solved as a linear one.
    if (std::abs(a) < 1e-12) {
      if (std::abs(b) > 1e-12) roots[0] = -c / b;
    } else if (under_root > 1e-12) {
      roots[0] = (-b + sqrt(under_root)) / (2 * a);
      roots[1] = (-b - sqrt(under_root)) / (2 * a);
    }
    for (double t : roots) {
      // Drops roots outside the curve, the zeros left over where no root was found, and NaN, which
      // fails both comparisons.
      if (!(t > 1e-12 && t < 1 - 1e-12)) continue;
      double u = 1 - t, value = u * u * u * p0 + 3 * u * u * t * p1 + 3 * u * t * t * p2 + t * t * t * p3;
      bounds.low.*axis = fminf(bounds.low.*axis, float(value));
      bounds.high.*axis = fmaxf(bounds.high.*axis, float(value));
    }
  }
}

// Hands the collected path over to the image. The points are mapped by the element's transform on
// the way, while the bounds for gradients are taken before that. The buffer stays as it is, so a
// caller that goes on must clear it.
static void IMG_SVGAddPath(IMG_SVGParser &parser, bool closed) {
  auto &points = parser.points;
  // One curve takes four points, so a move that nothing follows leaves no path.
  if (points.Count() < 4) return;
  if (closed) IMG_SVGLineTo(parser, points[0]);
  if (points.Failed()) return;
  const IMG_SVGAttributes &entry = parser.Top();
  if (entry.has_fill == PaintChoice::kGradient || entry.has_stroke == PaintChoice::kGradient) {
    for (size_t i = 0; i + 3 < points.Count(); i += 3) IMG_SVGCurveBounds(parser.local, points.Data() + i);
  }
  IMG_SVGImage &image = *parser.image;
  // The path's first point is the image's point count at this moment, so this must come before the
  // points are pushed.
  image.paths.Push({uint32_t(image.points.Count()), uint32_t(points.Count()), closed});
  if (!image.points.Reserve(image.points.Count() + points.Count())) return;
  for (Point p : points) image.points.Push(Map(entry.transform, p));
}

// -- Path data --

static float AngleBetween(Point a, Point b) {
  float cosine = (a.x * b.x + a.y * b.y) / (Length(a) * Length(b));
  // Rounding can push the cosine just past 1, where acosf gives NaN.
  float angle = acosf(std::clamp(cosine, -1.0f, 1.0f));
  // The sign tells the way round: from (1, 0) to (0, -1) it is -90 degrees, counterclockwise where
  // y grows downwards.
  return a.x * b.y < a.y * b.x ? -angle : angle;
}

// n: two radii, the turn of the ellipse in degrees, whether to go the long way, and whether clockwise.
static void ArcTo(IMG_SVGParser &parser, Point from, Point to, const float *n) {
  constexpr float kLeast = 1e-6f, kPi = float(M_PI);
  float rx = std::abs(n[0]), ry = std::abs(n[1]), turn = n[2] / 180 * kPi;
  bool large = std::abs(n[3]) > kLeast, sweep = std::abs(n[4]) > kLeast;
  // Written as a negation so that NaN, too, ends up as a plain line.
  if (!(Length(to - from) >= kLeast && rx >= kLeast && ry >= kLeast)) return IMG_SVGLineTo(parser, to);
  float s = sinf(turn), c = cosf(turn);
  // Half the way between the ends, turned into the ellipse's own axes; there the ends are p and
  // -p.
  Point half = (from - to) * 0.5f, p = {c * half.x + s * half.y, -s * half.x + c * half.y};
  float too_far = p.x * p.x / (rx * rx) + p.y * p.y / (ry * ry);
  // Radii too small to reach both ends grow until they just do: with radii of 1 and ends 4 apart,
  // too_far is 4 and both become 2.
  if (too_far > 1) rx *= sqrtf(too_far), ry *= sqrtf(too_far);

  // Doubles, because products of four lengths soon leave the range of a float. Rounding may make
  // the difference slightly negative after the radii have grown, hence the 0 as a lower limit
  // before the root.
  double rx2 = double(rx) * rx, ry2 = double(ry) * ry, px2 = double(p.x) * p.x, py2 = double(p.y) * p.y;
  double above = std::max(rx2 * ry2 - rx2 * py2 - ry2 * px2, 0.0), below = rx2 * py2 + ry2 * px2;
  float factor = below > 0 ? float(sqrt(above / below)) : 0;
  // Two ellipses of this size pass through both ends; the sign picks the one whose middle suits
  // the two flags.
  if (large == sweep) factor = -factor;
  Point middle = {factor * rx * p.y / ry, -factor * ry * p.x / rx};
  Point start = {(p.x - middle.x) / rx, (p.y - middle.y) / ry}, end = {(-p.x - middle.x) / rx, (-p.y - middle.y) / ry};
  float first = AngleBetween({1, 0}, start), way = AngleBetween(start, end);
  // The angle found is the short way round. If it goes against the wanted direction, a full turn
  // is added or taken off: -90 degrees becomes 270 for a clockwise arc.
  if (!sweep && way > 0) way -= 2 * kPi;
  if (sweep && way < 0) way += 2 * kPi;

  // Maps the unit circle onto the ellipse: stretched by the radii, turned, then moved to its
  // middle.
  const Transform ellipse = {rx * c,
                             rx * s,
                             -ry * s,
                             ry * c,
                             Middle(from, to).x + c * middle.x - s * middle.y,
                             Middle(from, to).y + s * middle.x + c * middle.y};
  // Keeps each piece to about a quarter turn, where a cubic is still close to an ellipse: 100
  // degrees give int(1.11 + 1) = 2 pieces of 50.
  int pieces = SaturateToInt<int>(std::abs(way) / (kPi / 2) + 1);
  // The step is half a piece, and kappa the length of the control arms on the unit circle: about
  // 0.296 for a piece of 50 degrees. It takes the sign of the way, so the arms also point forwards
  // on a counterclockwise arc.
  float step = way / float(pieces) / 2, kappa = 4 / 3.0f * (std::abs(step) < 0.001f ? step / 2 : tanf(step / 2));
  Point last = {}, last_tangent = {};
  for (int i = 0; i <= pieces; ++i) {
    float angle = first + way * float(i) / float(pieces), sine = sinf(angle), cosine = cosf(angle);
    Point here = Map(ellipse, {cosine, sine});
    // A tangent is a direction, so it is mapped without the shift.
    Point tangent = Map({ellipse.a, ellipse.b, ellipse.c, ellipse.d, 0, 0}, {-sine * kappa, cosine * kappa});
    // The first round only sets up the start. The last piece ends exactly at the given point, so
    // rounding leaves no gap before the next command.
    if (i) IMG_SVGCubicTo(parser, last + last_tangent, here - tangent, i == pieces ? to : here);
    last = here;
    last_tangent = tangent;
  }
}

namespace {
// Keeps what one path command needs from the one before: the current point, and the control point
// for smooth curves.
struct Pen {
  IMG_SVGParser &parser;
  Point current = {};
  // The last control point, if the last command was a curve of this kind; a smooth curve goes on from there.
  Point control = {};
  char curve = 0;

  // One command with all its arguments; letter is a small one.
  void Draw(char letter, bool relative, const float *n) {
    // All points of a relative command are measured from where the command began, not from each
    // other.
    Point base = relative ? current : Point{}, end = current;
    auto point = [&](int i) { return base + Point{n[i], n[i + 1]}; };
    switch (letter) {
      case 'm':
        end = point(0);
        IMG_SVGMoveTo(parser, end);
        break;
      case 'l':
        IMG_SVGLineTo(parser, end = point(0));
        break;
      case 'h':
        IMG_SVGLineTo(parser, end = {base.x + n[0], current.y});
        break;
      case 'v':
        IMG_SVGLineTo(parser, end = {current.x, base.y + n[0]});
        break;
      case 'c':
        Cubic(point(0), point(2), end = point(4));
        break;
      case 's':
        Cubic(Reflected('c'), point(0), end = point(2));
        break;
      case 'q':
        Quadratic(point(0), end = point(2));
        break;
      case 't':
        Quadratic(Reflected('q'), end = point(0));
        break;
      case 'a':
        ArcTo(parser, current, end = point(5), n);
        break;
    }
    current = end;
    // A smooth curve counts as its full kind, so that a run of them keeps reflecting.
    curve = letter == 's' ? 'c' : letter == 't' ? 'q' : letter;
  }

 private:
  // Mirrors the last control point at the current one: (8, 3) at (10, 0) gives (12, -3). After any
  // other kind of command it is the current point itself.
  Point Reflected(char kind) const { return curve == kind ? current * 2 - control : current; }
  void Cubic(Point c1, Point c2, Point end) { IMG_SVGCubicTo(parser, c1, control = c2, end); }
  void Quadratic(Point c, Point end) {
    // The same curve as a cubic has its control points two thirds of the way from each end to c:
    // for 0, 3, 6 they are 2 and 4.
    IMG_SVGCubicTo(parser, current + (c - current) * (2 / 3.0f), end + (c - end) * (2 / 3.0f), end);
    // Keeps the quadratic's own control point, not one of the cubic's, since the next smooth curve
    // reflects this one.
    control = c;
  }
};
}  // namespace

static int ArgumentsOf(char letter) {
  static constexpr char kLetters[] = "achlmqstv", kCounts[] = {7, 6, 1, 2, 2, 4, 4, 2, 1};
  // strchr would find the terminator for a letter of 0, and the index would then lie behind the
  // counts.
  const char *found = letter ? strchr(kLetters, letter) : nullptr;
  return found ? kCounts[found - kLetters] : 0;
}

// Gathers numbers until the current command has all it wants, draws it, and starts over, so
// further arguments repeat the command without a new letter.
static void ParsePathData(IMG_SVGParser &parser, std::string_view text) {
  Pen pen = {parser};
  bool moved = false, relative = false;
  char letter = 0;
  int wanted = 0, count = 0;
  float arguments[7];
  while (!text.empty()) {
    char c = text[0];
    if (IsSpace(c) || c == ',') {
      text.remove_prefix(1);
    } else if (IsDigit(c) || c == '-' || c == '.' || c == '+') {
      // An arc's two flags need no space behind them.
      bool flag = letter == 'a' && (count == 3 || count == 4) && (c == '0' || c == '1');
      // With three arguments read, "0110 5" gives the flags 0 and 1, then the point 10, 5.
      float value = flag ? float(c - '0') : IMG_SVGParseNumber(text);
      if (flag) text.remove_prefix(1);
      // Numbers before the first move, or behind a letter that takes none, are read and dropped.
      // This also keeps the count within the array, as no command wants more than seven.
      if (!wanted) continue;
      arguments[count++] = value;
      if (count < wanted) continue;
      pen.Draw(letter, relative, arguments);
      count = 0;
      // Further pairs behind a move are lines, relative if the move was.
      if (letter == 'm') letter = 'l';
    } else {
      text.remove_prefix(1);
      // Sets the bit that makes a letter small; if that changes nothing, it was small already and
      // the command is relative.
      letter = char(c | 0x20);
      relative = c == letter;
      if (letter == 'm') {
        IMG_SVGAddPath(parser, false);
        parser.points.Clear();
        moved = true;
      }
      // Closing takes the pen back to the start, which must be read before the buffer is cleared.
      // A new path begins there at once, for commands that follow without a move.
      if (letter == 'z' && !parser.points.Empty()) {
        pen.current = parser.points[0];
        pen.curve = 0;
        IMG_SVGAddPath(parser, true);
        parser.points.Clear();
        IMG_SVGMoveTo(parser, pen.current);
      }
      wanted = moved ? ArgumentsOf(letter) : 0;
      // Arguments of a command that was cut short are dropped here.
      count = 0;
    }
  }
  IMG_SVGAddPath(parser, false);
}

// -- Basic shapes --

// Around a middle, clockwise from the right.
static void AddEllipse(IMG_SVGParser &parser, Point middle, float rx, float ry) {
  if (!(rx > 0 && ry > 0)) return;
  // The arm of a cubic for a quarter circle of radius 1: 4/3 * tan(22.5 degrees).
  constexpr float k = 0.5522847f;
  auto at = [&](float x, float y) { return middle + Point{x * rx, y * ry}; };
  IMG_SVGMoveTo(parser, at(1, 0));
  IMG_SVGCubicTo(parser, at(1, k), at(k, 1), at(0, 1));
  IMG_SVGCubicTo(parser, at(-k, 1), at(-1, k), at(-1, 0));
  IMG_SVGCubicTo(parser, at(-1, -k), at(-k, -1), at(0, -1));
  IMG_SVGCubicTo(parser, at(k, -1), at(1, -k), at(1, 0));
  IMG_SVGAddPath(parser, true);
}

static void AddRectangle(IMG_SVGParser &parser, std::string_view attributes) {
  auto find = [&](std::string_view name) { return FindAttribute(attributes, name); };
  float x = parser.X(find("x")), y = parser.Y(find("y")), w = parser.Width(find("width")),
        h = parser.Height(find("height"));
  std::string_view rx_text = find("rx"), ry_text = find("ry");
  float rx = std::abs(parser.Width(rx_text)), ry = std::abs(parser.Height(ry_text));
  // A radius that isn't given takes the other's value.
  if (rx_text.empty()) rx = ry;
  if (ry_text.empty()) ry = rx;
  // Corners can't take more than half a side: a width of 10 turns a radius of 8 into 5.
  rx = fminf(rx, w / 2);
  ry = fminf(ry, h / 2);
  if (w == 0 || h == 0) return;
  // Without round corners three lines do; closing the path adds the fourth.
  if (rx < 0.00001f || ry < 0.0001f) {
    IMG_SVGMoveTo(parser, {x, y});
    IMG_SVGLineTo(parser, {x + w, y});
    IMG_SVGLineTo(parser, {x + w, y + h});
    IMG_SVGLineTo(parser, {x, y + h});
    return IMG_SVGAddPath(parser, true);
  }
  // The control points' distance from the corner, 1 - 0.5522848 of the radius.
  float cx = rx * 0.4477152f, cy = ry * 0.4477152f, right = x + w, bottom = y + h;
  IMG_SVGMoveTo(parser, {x + rx, y});
  IMG_SVGLineTo(parser, {right - rx, y});
  IMG_SVGCubicTo(parser, {right - cx, y}, {right, y + cy}, {right, y + ry});
  IMG_SVGLineTo(parser, {right, bottom - ry});
  IMG_SVGCubicTo(parser, {right, bottom - cy}, {right - cx, bottom}, {right - rx, bottom});
  IMG_SVGLineTo(parser, {x + rx, bottom});
  IMG_SVGCubicTo(parser, {x + cx, bottom}, {x, bottom - cy}, {x, bottom - ry});
  IMG_SVGLineTo(parser, {x, y + ry});
  IMG_SVGCubicTo(parser, {x, y + cy}, {x + cx, y}, {x + rx, y});
  IMG_SVGAddPath(parser, true);
}

static void IMG_SVGParsePoints(IMG_SVGParser &parser, std::string_view text, bool closed) {
  while (!text.empty()) {
    float numbers[2];
    int count = 0;
    while (count < 2 && !text.empty()) {
      if (IsSpace(text[0]) || text[0] == ',') {
        text.remove_prefix(1);
        continue;
      }
      size_t before = text.size();
      numbers[count++] = IMG_SVGParseNumber(text);
      if (text.size() == before) text.remove_prefix(1);  // what is no number counts as 0
    }
    // A last number without a partner is dropped.
    if (count < 2) break;
    Point p = {numbers[0], numbers[1]};
    parser.points.Empty() ? IMG_SVGMoveTo(parser, p) : IMG_SVGLineTo(parser, p);
  }
  IMG_SVGAddPath(parser, closed);
}

// -- Shapes --

static IMG_SVGPaint MakePaint(IMG_SVGParser &parser, bool stroke) {
  const IMG_SVGAttributes &entry = parser.Top();
  PaintChoice choice = stroke ? entry.has_stroke : entry.has_fill;
  // The alpha sits in the top byte, above the colour: an opacity of 0.5 gives 127.
  Color alpha = uint32_t((stroke ? entry.stroke_opacity : entry.fill_opacity) * 255) << 24;
  if (choice == PaintChoice::kGradient) {
    // The count of shapes is the index that this shape gets, as it is pushed only after both its
    // paints are made. Until its gradient is resolved it has an empty paint.
    parser.waiting.Push({uint32_t(parser.image->shapes.Count()),
                         stroke,
                         stroke ? entry.stroke_gradient : entry.fill_gradient,
                         {parser.local.low, parser.local.Size()},
                         entry.transform,
                         alpha});
  }
  if (choice != PaintChoice::kColor) return {};
  return {PaintType::kColor, (stroke ? entry.stroke_color : entry.fill_color) | alpha};
}

static void IMG_SVGAddShape(IMG_SVGParser &parser) {
  IMG_SVGImage &image = *parser.image;
  // All paths added since the element began belong to this shape; without any there is no shape.
  uint32_t paths = uint32_t(image.paths.Count()) - parser.first_path;
  if (!paths || image.paths.Failed()) return;
  const IMG_SVGAttributes &entry = parser.Top();
  const Transform &t = entry.transform;
  // The points are already mapped, so widths and dashes must grow with them. One number has to do
  // for both axes: stretching by 2 and 4 gives 3.
  float scale = (Length({t.a, t.c}) + Length({t.b, t.d})) / 2;
  IMG_SVGShape shape = {};
  shape.fill = MakePaint(parser, false);
  shape.stroke = MakePaint(parser, true);
  shape.opacity = entry.outer_opacity * entry.opacity;
  shape.stroke_width = entry.stroke_width * scale;
  shape.dash_offset = entry.dash_offset * scale;
  for (int i = 0; i < entry.dash_count; ++i) shape.dashes[i] = entry.dashes[i] * scale;
  shape.dash_count = entry.dash_count;
  shape.join = entry.join;
  shape.cap = entry.cap;
  shape.miter_limit = entry.miter_limit;
  shape.even_odd = entry.even_odd;
  shape.visible = entry.visible;
  shape.first_path = parser.first_path;
  shape.path_count = paths;
  image.shapes.Push(shape);
}

// Gives the element its own entry on the stack, resets what the helpers share, lets one of them
// add paths, and makes a shape of those. Other names return before the push, so push and pop stay
// paired.
void IMG_SVGParseShape(IMG_SVGParser &parser, std::string_view name, std::string_view attributes) {
  static constexpr std::string_view kNames[] = {"path", "rect", "circle", "ellipse", "line", "polyline", "polygon"};
  if (std::find(std::begin(kNames), std::end(kNames), name) == std::end(kNames)) return;
  auto find = [&](std::string_view wanted) { return FindAttribute(attributes, wanted); };
  parser.Push();
  IMG_SVGApplyAttributes(parser, parser.Top(), attributes);
  parser.points.Clear();
  parser.local = {};
  parser.first_path = uint32_t(parser.image->paths.Count());
  if (name == "path") {
    ParsePathData(parser, find("d"));
  } else if (name == "rect") {
    AddRectangle(parser, attributes);
  } else if (name == "circle") {
    float r = std::abs(parser.Across(find("r")));
    AddEllipse(parser, {parser.X(find("cx")), parser.Y(find("cy"))}, r, r);
  } else if (name == "ellipse") {
    AddEllipse(parser, {parser.X(find("cx")), parser.Y(find("cy"))}, std::abs(parser.Width(find("rx"))),
               std::abs(parser.Height(find("ry"))));
  } else if (name == "line") {
    IMG_SVGMoveTo(parser, {parser.X(find("x1")), parser.Y(find("y1"))});
    IMG_SVGLineTo(parser, {parser.X(find("x2")), parser.Y(find("y2"))});
    IMG_SVGAddPath(parser, false);
  } else {
    IMG_SVGParsePoints(parser, find("points"), name == "polygon");
  }
  IMG_SVGAddShape(parser);
  parser.Pop();
}
