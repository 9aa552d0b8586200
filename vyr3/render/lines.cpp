// Lines for drivers that have none, and for views that are scaled: made of points, rectangles or triangles. A corner
// where two parts of a line meet is drawn once. One thread a renderer.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "base/list.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "render_p.h"

// Makes points and lines out of shapes that drivers do have. VisiblePoints moves places to whole
// pixels where a view is scaled below 1. With rectangles, each part of a line leaves its end to
// the next part, and slanted parts are walked pixel by pixel. With triangles, each point gets a
// square and neighbours are joined by a bridge. Both ways treat a line that returns to its first
// point specially, so that this corner isn't drawn twice.
static bool Same(const VYR_FPoint &a, const VYR_FPoint &b) { return a.x == b.x && a.y == b.y; }

// A scale of zero stays: everything is nowhere then.
static bool IsTiny(float scale) { return scale != 0 && std::fabs(scale) < 1; }

VisiblePoints::VisiblePoints(const VYR_RenderView &view, const VYR_FPoint *given, int count)
    : points(given), size(view.current_scale) {
  bool tiny_x = IsTiny(size.x), tiny_y = IsTiny(size.y);
  // Without a small scale the caller's own points are used and nothing is allocated.
  if (!tiny_x && !tiny_y) return;
  size_t bytes;
  own_ = CheckedMultiply(size_t(count), sizeof(VYR_FPoint), &bytes)
             ? static_cast<VYR_FPoint *>(VYR_AllocateMemory(bytes))
             : (VYR_SetOutOfMemoryError(), nullptr);
  // Null if the memory couldn't be had; the loop below then does nothing.
  points = own_;
  auto pixel = [](float place, float scale) {
    constexpr float kAlmost = 1.0f / 128;  // what calculating left just below a pixel belongs to it
    // Place 5 at a scale of 0.5 is 2.5 and goes to pixel 2. The sign is left out here and kept in
    // size.
    return std::floor(place * std::fabs(scale) + kAlmost);
  };
  for (int i = 0; own_ && i < count; ++i) {
    own_[i] = {tiny_x ? pixel(given[i].x, size.x) : given[i].x, tiny_y ? pixel(given[i].y, size.y) : given[i].y};
  }
  // The places are in pixels now, so only the direction of the scale is left: 0.25 becomes 1,
  // -0.25 becomes -1.
  if (tiny_x) size.x = std::copysign(1.0f, size.x);
  if (tiny_y) size.y = std::copysign(1.0f, size.y);
}
VisiblePoints::~VisiblePoints() { VYR_FreeMemory(own_); }

bool VYR_RenderPointsWithRects(VYR_Renderer *renderer, const VYR_FPoint *points, int count, const VYR_FPoint &scale) {
  List<VYR_FRect> rects;
  // A point covers one unit of the view: (3, 4) at a scale of 2 is the rectangle at (6, 8), 2 wide
  // and 2 high.
  for (int i = 0; i < count; ++i) rects.Push({points[i].x * scale.x, points[i].y * scale.y, scale.x, scale.y});
  return !rects.Failed() && VYR_QueueFillRects(renderer, rects.Data(), int(rects.Count()));
}

constexpr int kFarAway = 1 << 28;  // more than any output has, and safe to calculate with

// A slanted line, pixel by pixel, in units of the view.
static bool RenderSlantedLine(VYR_Renderer *renderer, int x1, int y1, int x2, int y2, const VYR_FPoint &scale,
                              bool draw_last) {
  const VYR_RenderView &view = *renderer->view;
  auto in_view = [](int pixels, float scale) {
    // How many units it takes to cover so many pixels, rounded up: 800 pixels at a scale of 3 need
    // 267.
    return scale > 0 ? std::min(SaturateToInt<int>(std::ceil(float(pixels) / scale)), kFarAway) : 0;
  };
  VYR_Rect visible = {0, 0, in_view(view.pixel_viewport.w, scale.x), in_view(view.pixel_viewport.h, scale.y)};
  int end_x = x2, end_y = y2;
  // Moves the ends to where the line enters and leaves the viewport. A line outside of it is done
  // without an error.
  if (!VYR_GetRectAndLineIntersection(&visible, &x1, &y1, &x2, &y2)) return true;
  // If the end was cut off, the new one lies inside the line and no next part will draw it.
  draw_last = draw_last || x2 != end_x || y2 != end_y;
  int dx = abs(x2 - x1), dy = abs(y2 - y1), step_x = x2 < x1 ? -1 : 1, step_y = y2 < y1 ? -1 : 1;
  // Bresenham's way: one step along the longer side for each pixel, and one along the shorter when
  // error isn't negative. From (0, 0) to (5, 2) error begins at -1 and the points are (0, 0), (1,
  // 0), (2, 1), (3, 1), (4, 2), then (5, 2) if the last is drawn.
  int longer = std::max(dx, dy), shorter = std::min(dx, dy), error = 2 * shorter - longer, count = longer + draw_last;
  // The viewport may be much larger than the output.
  int limit = 4 * std::max(in_view(view.pixel_w, scale.x), in_view(view.pixel_h, scale.y));
  if (count > limit) return VYR_SetError("Line too long (tried to draw %d pixels, max %d)", count, limit);
  VYR_Rect output;
  if (!GetVisibleViewport(renderer, view.pixel_viewport, &output)) return true;
  auto first = [](int pixels, float scale) { return FloorToInt<int>(float(pixels) / scale); };
  // The units that can be seen. With the viewport at -100, the output at 0 and 50 wide, and a
  // scale of 3, left is 33 and right 33 + 17 + 1 = 51; the one more makes up for units cut at the
  // edge.
  const int left = first(output.x - view.pixel_viewport.x, scale.x), right = left + in_view(output.w, scale.x) + 1,
            top = first(output.y - view.pixel_viewport.y, scale.y), bottom = top + in_view(output.h, scale.y) + 1;
  List<VYR_FPoint> points;
  for (int i = count; i; --i) {
    // Pixels outside are walked but not stored, so error stays right for those that follow.
    if (x1 >= left && x1 <= right && y1 >= top && y1 <= bottom) points.Push({float(x1), float(y1)});
    bool both = error >= 0;
    error += both ? 2 * (shorter - longer) : 2 * shorter;
    if (both || dx >= dy) x1 += step_x;
    if (both || dx < dy) y1 += step_y;
  }
  if (points.Failed()) return false;
  if (points.Empty()) return true;
  if (scale.x == 1 && scale.y == 1) return VYR_QueueDrawPoints(renderer, points.Data(), int(points.Count()));
  return VYR_RenderPointsWithRects(renderer, points.Data(), int(points.Count()), scale);
}

// An upright or level part as a rectangle. Without its last pixel it may have to begin one later.
static void StraightPart(float from, float to, float scale, bool draw_last, float *start, float *length) {
  *start = std::min(from, to) * scale;
  *length = (std::fabs(to - from) + float(draw_last)) * scale;
  // From 5 to 2 the rectangle would cover 2, 3 and 4, but 2 is the one to leave out; one later it
  // covers 3, 4 and 5.
  if (!draw_last && to < from) *start += scale;
}

bool VYR_RenderLinesWithRects(VYR_Renderer *renderer, const VYR_FPoint *points, int count, const VYR_FPoint &scale) {
  List<VYR_FRect> rects;
  bool result = true, drew = false;
  for (int i = 0; i + 1 < count; ++i) {
    const VYR_FPoint &from = points[i], &to = points[i + 1], &first = points[0];
    bool same = Same(from, to), last = i + 2 == count;
    // Only the last part draws its end, unless the line has come back to its first point, which is
    // drawn already. If all points are the same, drew is still false and the one pixel appears.
    bool draw_last = last && !(drew && Same(to, first));
    if (same && !last) continue;
    drew = true;
    VYR_FRect rect = {from.x * scale.x, from.y * scale.y, scale.x, scale.y};
    if (from.x == to.x)
      StraightPart(from.y, to.y, scale.y, draw_last, &rect.y, &rect.h);
    else if (from.y == to.y)
      StraightPart(from.x, to.x, scale.x, draw_last, &rect.x, &rect.w);
    else {
      auto rounded = [](float value) { return SaturateToInt<int>(std::round(value)); };
      // Goes to the queue at once, while the rectangles wait until the loop is over. A failure is
      // kept in result and the other parts are still drawn.
      result &=
          RenderSlantedLine(renderer, rounded(from.x), rounded(from.y), rounded(to.x), rounded(to.y), scale, draw_last);
      continue;
    }
    // A repeated last point of a closed line has no length and drops out here.
    if (rect.w > 0 && rect.h > 0) rects.Push(rect);
  }
  return !rects.Failed() && VYR_QueueFillRects(renderer, rects.Data(), int(rects.Count())) && result;
}

// The triangles between the squares of two points, by where the second one lies. The first square has the corners 0 to
// 3, the second 4 to 7, each clockwise from the upper left.
struct Bridge {
  // Two triangles for level and upright neighbours, four for slanted ones; only the first count
  // entries are used.
  uint8_t count, corners[12];
};
// The points must differ, as no bridge fits two equal ones.
static const Bridge &BridgeBetween(const VYR_FPoint &from, const VYR_FPoint &to) {
  static constexpr Bridge kRight = {6, {1, 4, 7, 1, 7, 2}}, kLeft = {6, {5, 0, 3, 5, 3, 6}};
  static constexpr Bridge kDown = {6, {2, 5, 4, 2, 4, 3}}, kUp = {6, {6, 1, 0, 6, 0, 7}};
  static constexpr Bridge kDownRight = {12, {1, 5, 4, 1, 4, 2, 2, 4, 7, 2, 7, 3}};
  static constexpr Bridge kDownLeft = {12, {4, 0, 5, 5, 0, 3, 5, 3, 6, 6, 3, 2}};
  static constexpr Bridge kUpRight = {12, {0, 4, 7, 0, 7, 1, 1, 7, 6, 1, 6, 2}};
  static constexpr Bridge kUpLeft = {12, {6, 5, 1, 6, 1, 0, 7, 6, 0, 7, 0, 3}};
  bool right = from.x < to.x;
  if (from.y == to.y) return right ? kRight : kLeft;
  if (from.x == to.x) return from.y < to.y ? kDown : kUp;
  if (from.y < to.y) return right ? kDownRight : kDownLeft;
  return right ? kUpRight : kUpLeft;
}

bool RenderLinesWithGeometry(VYR_Renderer *renderer, const VYR_FPoint *points, int count, const VYR_FPoint &scale) {
  bool moved = false;
  for (int i = 1; i < count; ++i) moved |= !Same(points[i], points[0]);
  // With all points the same the line isn't closed, or its only square would be left out below.
  bool closed = moved && Same(points[0], points[count - 1]);
  List<VYR_FPoint> corners;
  List<uint32_t> indices;
  for (int i = 0; i < count; ++i) {
    bool repeated = i && Same(points[i], points[i - 1]);
    float left = points[i].x * scale.x, top = points[i].y * scale.y, right = left + scale.x, bottom = top + scale.y;
    VYR_FPoint square[] = {{left, top}, {right, top}, {right, bottom}, {left, bottom}};
    corners.Append(square, 4);
    // Repeated points add corners too, so point i begins at corner 4 * i: point 2 has 8 to 11.
    uint32_t first = 4 * uint32_t(i), own[] = {first, first + 1, first + 2, first, first + 2, first + 3};
    // The first square of a closed line is left to the last point, which lies in the same place.
    if (!repeated && (i || !closed)) indices.Append(own, 6);
    if (repeated || !i) continue;
    const Bridge &bridge = BridgeBetween(points[i - 1], points[i]);
    // Counted from the previous point's corners: for point 2, corner 1 of the bridge is 5 and
    // corner 4 is 8.
    for (int j = 0; j < bridge.count; ++j) indices.Push(first - 4 + bridge.corners[j]);
  }
  if (corners.Failed() || indices.Failed()) return false;
  GeometryData data = {&corners[0].x,        sizeof(VYR_FPoint), &renderer->color,     0, nullptr, 0,
                       int(corners.Count()), indices.Data(),     int(indices.Count()), 4, 1,       1};
  return VYR_QueueGeometry(renderer, nullptr, data, VYR_TEXTURE_ADDRESS_CLAMP, VYR_TEXTURE_ADDRESS_CLAMP);
}
