// Paints polygons with smooth edges. Knows nothing of drawings.
#pragma once
#include "base/list.h"
#include "geometry.h"
#include "work.h"

// What a polygon is filled with: one colour, or a gradient of 256. Pixels are four bytes: red, green, blue, alpha.
struct IMG_SVGBrush {
  enum { kPlain, kAlongY, kFromMiddle } type;
  Transform transform;  // from pixels to the gradient, which goes from 0 to 1
  uint8_t colors[256][4];
};

// One for each picture. Collect the edges of a polygon, then fill it.
class IMG_SVGRasterizer {
 public:
  explicit IMG_SVGRasterizer(IMG_SVGWork &work) : work_(work) {}

  // False without memory, and for more than a million pixels a row. The pixels are rows without gaps, and all 0.
  bool Start(uint8_t *pixels, int width, int height);

  // The edges of a polygon may come in any order, but must close it.
  void AddEdge(Point a, Point b);
  // False without memory, or when it is too much work; edges count, too.
  bool Fill(const IMG_SVGBrush &brush, bool even_odd);
  // Pixels hold colours multiplied by their alpha until then.
  void Finish();

  int width() const { return width_; }
  int height() const { return height_; }
  bool AddWork(uint64_t amount) { return work_.Add(amount); }

 private:
  // Places on a row have 32 bits behind the point.
  struct Edge {
    int64_t x, step;
    int32_t first, last;  // lines; the last isn't reached
    int32_t direction;    // 1 down, -1 up
  };

  bool OrderEdges();
  void MoveEdges(int line);
  bool SortEdges();
  bool SortCrossings();
  int PlaceOf(int64_t x) const;
  bool CoverLine(int line, bool even_odd);
  void IMG_SVGFillScanline(int start, int end);
  void PaintGradient(uint8_t *to, int x, int y, int count, const IMG_SVGBrush &brush, uint32_t cover);
  void PaintRow(int y, const IMG_SVGBrush &brush);

  IMG_SVGWork &work_;
  uint8_t *pixels_ = nullptr;
  int width_ = 0, height_ = 0;
  List<Edge> edges_, active_;
  List<uint32_t> starts_;     // how many edges start on each line
  List<int32_t> turns_;       // by how much edges left of the picture change the winding, from each line on
  int winding_ = 0;           // at the left side of the line
  List<uint32_t> order_;      // of the edges
  size_t next_ = 0;           // in that order
  size_t many_ = 0;           // edges on a line, which are not worth keeping in order
  int disorder_ = 0;          // lines in a row that had to be sorted as a whole
  List<uint32_t> crossings_;  // where many edges cross a line
  const uint32_t *sorted_ = nullptr;
  // What a gradient's colours make of a pixel that they cover as a whole: its colour, and how much of the old one
  // shows.
  struct {
    uint32_t color, rest;
  } whole_[256];
  List<uint8_t> cover_;  // by how much each pixel's cover differs from the one before
  int first_line_ = 0, end_line_ = 0, low_ = 0, high_ = 0;
};
