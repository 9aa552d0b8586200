// Turns paths of curves into polygons: their insides, and lines along them.
#pragma once
#include "drawing.h"
#include "painter.h"

class IMG_SVGOutliner {
 public:
  explicit IMG_SVGOutliner(IMG_SVGRasterizer &rasterizer) : rasterizer_(rasterizer) {}

  // Adds the edges of a path's inside, or of the line that follows it.
  void AddInside(const Point *points, size_t count);
  void AddStroke(const IMG_SVGShape &shape, const Point *points, size_t count, bool closed);
  bool Failed() const { return points_.Failed() || undashed_.Failed(); }

 private:
  struct PathPoint {
    Point at, direction;  // to the next one
    Point out;            // where the line's edges meet, for half a width of 1
    bool corner, bevel, left_turn;
  };
  struct Sides {
    Point left, right;
  };

  void Flatten(const Point *points, size_t count, float margin);
  void IMG_SVGFlattenCubic(Point p1, Point p2, Point p3, Point p4, int level, bool corner);
  bool IsOutside(Point p1, Point p2, Point p3, Point p4) const;
  void IMG_SVGAddPathPoint(Point p, bool corner);

  void AddDashes(const IMG_SVGShape &shape, bool closed);
  void IMG_SVGPrepareStroke(const IMG_SVGShape &shape);
  void IMG_SVGExpandStroke(const IMG_SVGShape &shape, bool closed);
  void AddDot(const IMG_SVGShape &shape);
  void AddJoin(const IMG_SVGShape &shape, const PathPoint &before, const PathPoint &here, Sides &last);
  Sides AddCap(Cap cap, Point p, Point direction);
  void StepLeft(Sides &last, Point p) { rasterizer_.AddEdge(p, last.left), last.left = p; }
  void StepRight(Sides &last, Point p) { rasterizer_.AddEdge(last.right, p), last.right = p; }

  IMG_SVGRasterizer &rasterizer_;
  List<PathPoint> points_, undashed_;
  float margin_ = 0;      // how far beyond its path a line reaches
  float half_width_ = 0;  // of the line
  int half_circle_ = 2;   // how many points make one
};
