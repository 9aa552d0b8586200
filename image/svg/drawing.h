// A drawing as the document's reader leaves it to the painter: shapes of cubic curves, with paints.
#pragma once
#include "base/list.h"
#include "geometry.h"
#include "work.h"

enum class PaintType : uint8_t { kNone, kColor, kLinear, kRadial };
enum class Join : uint8_t { kMiter, kRound, kBevel };
enum class Cap : uint8_t { kButt, kRound, kSquare };

// Red lies in bits 0 to 7, then green, blue and alpha.
using Color = uint32_t;

struct IMG_SVGStop {
  Color color;
  float offset;
};

// A gradient goes from 0 to 1 along y, or away from the middle. Its transform leads there from the drawing's pixels.
struct IMG_SVGPaint {
  PaintType type;
  Color color;  // of a gradient only the alpha, for all of its colours
  Transform transform;
  uint32_t first_stop, stop_count;
};

// A start point, then three points for each curve.
struct IMG_SVGPath {
  uint32_t first_point, point_count;
  bool closed;
};

struct IMG_SVGShape {
  IMG_SVGPaint fill, stroke;
  float opacity;
  float stroke_width, dash_offset, dashes[8];
  int dash_count;
  Join join;
  Cap cap;
  float miter_limit;
  bool even_odd, visible;
  uint32_t first_path, path_count;
};

struct IMG_SVGImage {
  Point size = {};
  List<IMG_SVGShape> shapes;
  List<IMG_SVGPath> paths;
  List<Point> points;
  List<IMG_SVGStop> stops;
  IMG_SVGWork work;

  bool Failed() const { return shapes.Failed() || paths.Failed() || points.Failed() || stops.Failed(); }
};
