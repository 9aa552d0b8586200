// Rectangles and lines.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <climits>
#include <ostream>

// Checks intersection, union, enclosing and line clipping against tables of known results, for
// integer and float rectangles. The operators let the test macros compare and print these plain C
// structs. The two kinds differ at their borders: integer rectangles cover whole pixels and end
// before x + w, while float ones include that edge. Other cases go to the limits of int, where the
// sums must not wrap round.
static bool operator==(const VYR_Rect &a, const VYR_Rect &b) {
  return a.x == b.x && a.y == b.y && a.w == b.w && a.h == b.h;
}
static bool operator==(const VYR_FRect &a, const VYR_FRect &b) {
  return a.x == b.x && a.y == b.y && a.w == b.w && a.h == b.h;
}
static std::ostream &operator<<(std::ostream &out, const VYR_Rect &r) {
  return out << r.x << ' ' << r.y << ' ' << r.w << ' ' << r.h;
}

TEST(Rectangles, MeetInPixels) {
  // Without a meeting the common part still gets a result, with a size of zero or less. In the
  // second case it runs from max(0, 20) = 20 to min(10, 25) = 10, hence a width of -10. The union
  // leaves out empty rectangles, and of two empty ones is all zero.
  const struct {
    VYR_Rect a, b;
    bool meet;
    VYR_Rect common, both;
  } cases[] = {
      {{0, 0, 1, 1}, {1, 0, 1, 1}, false, {1, 0, 0, 1}, {0, 0, 2, 1}},
      {{0, 0, 10, 10}, {20, 0, 5, 5}, false, {20, 0, -10, 5}, {0, 0, 25, 10}},
      {{-5, -5, 10, 10}, {0, 0, 100, 100}, true, {0, 0, 5, 5}, {-5, -5, 105, 105}},
      {{0, 0, 0, 5}, {2, 2, 3, 3}, false, {2, 2, -2, 3}, {2, 2, 3, 3}},
      {{0, 0, -5, 5}, {0, 0, 0, 0}, false, {0, 0, -5, 0}, {0, 0, 0, 0}},
  };
  for (const auto &known : cases) {
    VYR_Rect result;
    EXPECT_EQ(VYR_HasRectIntersection(&known.a, &known.b), known.meet);
    EXPECT_EQ(VYR_GetRectIntersection(&known.a, &known.b, &result), known.meet);
    EXPECT_EQ(result, known.common);
    EXPECT_TRUE(VYR_GetRectUnion(&known.a, &known.b, &result));
    EXPECT_EQ(result, known.both);
  }
}

TEST(Rectangles, MeetAtEdgesAsFloats) {
  // The rectangles share only the edge at x = 1, which counts as a meeting of width 0 for floats.
  // Likewise a width of 0 is not empty, so the union below starts at 0, not 2.
  VYR_FRect a = {0, 0, 1, 1}, b = {1, 0, 1, 1}, result;
  EXPECT_TRUE(VYR_HasRectIntersectionFloat(&a, &b));
  EXPECT_TRUE(VYR_GetRectIntersectionFloat(&a, &b, &result));
  EXPECT_EQ(result, (VYR_FRect{1, 0, 0, 1}));
  a = {0, 0, 0, 5}, b = {2, 2, 3, 3};
  EXPECT_TRUE(VYR_GetRectUnionFloat(&a, &b, &result));
  EXPECT_EQ(result, (VYR_FRect{0, 0, 5, 5}));
}

TEST(Rectangles, RefuseWhatWouldOverflow) {
  VYR_Rect good = {0, 0, 1, 1}, result;
  // Each is one step beyond what the next case still accepts: 0x3FFFFFFE as position and size,
  // -0x3FFFFFFF as position.
  for (VYR_Rect bad : {VYR_Rect{0x3FFFFFFF, 0, 1, 1}, VYR_Rect{0, -0x40000000, 1, 1}, VYR_Rect{0, 0, 0x3FFFFFFF, 1}}) {
    EXPECT_FALSE(VYR_GetRectUnion(&good, &bad, &result));
    EXPECT_STREQ(VYR_GetError(), "Potential rect math overflow");
  }
  // The true width is 0x7FFFFFFC + 0x3FFFFFFF, more than an int holds, so it is capped.
  VYR_Rect first = {-0x3FFFFFFF, 0, 1, 1}, last = {0x3FFFFFFE, 0, 0x3FFFFFFE, 1};
  EXPECT_TRUE(VYR_GetRectUnion(&first, &last, &result));
  EXPECT_EQ(result.w, INT_MAX);  // as far as a number goes
  // Position plus size lies below INT_MIN. The width must stay negative, as a wrapped sum could
  // look like a real overlap.
  VYR_Rect edge = {-0x3FFFFFFF, 0, INT_MIN, 1};
  EXPECT_FALSE(VYR_GetRectIntersection(&good, &edge, &result));
  EXPECT_LT(result.w, 0);
  EXPECT_FALSE(VYR_HasRectIntersection(&good, nullptr));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'B' is invalid");
}

TEST(Rectangles, EnclosePoints) {
  VYR_Point points[] = {{1, 1}, {3, 4}, {10, 2}};
  VYR_Rect clip = {0, 0, 10, 10}, result;
  EXPECT_TRUE(VYR_GetRectEnclosingPoints(points, 3, &clip, &result));
  // Column 10 is outside a clip of 0 to 9, so the third point is left out. Columns 1 to 3 count as
  // three pixels. The floats below keep that point and measure distance instead: 10 - 1 = 9.
  EXPECT_EQ(result, (VYR_Rect{1, 1, 3, 4}));
  VYR_FPoint floats[] = {{1, 1}, {3, 4}, {10, 2}};
  VYR_FRect area = {0, 0, 10, 10}, around;
  EXPECT_TRUE(VYR_GetRectEnclosingPointsFloat(floats, 3, &area, &around));
  EXPECT_EQ(around, (VYR_FRect{1, 1, 9, 3}));
  clip = {50, 50, 1, 1};
  // No result is needed to ask whether any point lies inside.
  EXPECT_FALSE(VYR_GetRectEnclosingPoints(points, 3, &clip, nullptr));
}

TEST(Lines, AreCutToRectangles) {
  VYR_Rect rect = {0, 0, 10, 10};
  // Visible lines end on the last pixel, 9, not on 10. A line that misses keeps its ends, even the
  // fifth, whose bounding box overlaps the rectangle while the line passes its corner. In the last
  // case the length alone exceeds an int.
  const struct {
    int from[4];
    bool visible;
    int to[4];
  } cases[] = {
      {{-10, 5, 20, 5}, true, {0, 5, 9, 5}},
      {{-5, -5, 15, 15}, true, {0, 0, 9, 9}},
      {{3, 20, 3, -20}, true, {3, 9, 3, 0}},
      {{1, 2, 3, 4}, true, {1, 2, 3, 4}},
      {{-5, 3, 3, -5}, false, {-5, 3, 3, -5}},
      {{20, 0, 30, 9}, false, {20, 0, 30, 9}},
      {{INT_MIN, INT_MIN, INT_MAX, INT_MAX}, true, {0, 0, 9, 9}},
  };
  for (const auto &known : cases) {
    int x1 = known.from[0], y1 = known.from[1], x2 = known.from[2], y2 = known.from[3];
    EXPECT_EQ(VYR_GetRectAndLineIntersection(&rect, &x1, &y1, &x2, &y2), known.visible);
    // The rectangles here only carry four numbers, to use the comparison and printing above.
    EXPECT_EQ((VYR_Rect{x1, y1, x2, y2}), (VYR_Rect{known.to[0], known.to[1], known.to[2], known.to[3]}));
  }
  VYR_FRect area = {0, 0, 10, 10};
  float x1 = -5, y1 = -5, x2 = 15, y2 = 15;
  EXPECT_TRUE(VYR_GetRectAndLineIntersectionFloat(&area, &x1, &y1, &x2, &y2));
  EXPECT_EQ((VYR_FRect{x1, y1, x2, y2}), (VYR_FRect{0, 0, 10, 10}));
}
