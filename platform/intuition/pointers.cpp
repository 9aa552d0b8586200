// The images of the system's own mouse pointers, drawn when they are first needed. Under pixels_lock.
#include <cmath>
#include <cstdlib>
#include <string_view>

#include "platform/intuition/intuition_p.h"

inline namespace morphos {
namespace {
constexpr int kSize = 17;
constexpr uint32_t kInk = 0xFFFFFFFF, kEdge = 0xFF000000;

// White strokes with a black edge. Each stroke leads from point to point, a point is its column and row, from a on.
struct Shape {
  intptr_t type;
  int x, y;  // the hot spot
  std::string_view strokes;
};

constexpr Shape kShapes[] = {
    {POINTERTYPE_NORMAL, 1, 1, "bnbbcmbbdlbbekbbfkbbgkbbhkbbikbbjkbbkk fkho gkio"},
    {1, 8, 8, "ecmc eomo ecmo mceo gnkn hmjm iiim"},                          // wait
    {4, 1, 1, "bnbbcmbbdlbbekbbfkbbgkbbhkbbikbbjkbbkk ljpj lppp ljpp pjlp"},  // busy, but go on
    {6, 8, 8, "ibip bipi"},                                                   // cross
    {7, 8, 8, "gbkb gpkp ibip"},                                              // text
    {9, 8, 8, "fclcofollofoclcffc eemm"},                                     // not here
    {10, 8, 8, "ibip feible fmiplm"},                                         // sizing: up and down
    {11, 8, 8, "bipi efbiel mfpiml"},                                         // left and right
    {12, 8, 8, "cooc cjcoho jcocoh"},                                         // towards right top
    {13, 8, 8, "ccoo chcchc ojoojo"},                                         // towards right bottom
    {14, 8, 8, "ibip bipi gdibkd gnipkn dgbidk ngpink"},                      // all ways
    {16, 6, 1, "gbgo hbho ihio jhjo khko lilo mjmn fjfn ekem djdl"},          // hand
};

void DrawStroke(const Canvas &canvas, std::string_view points) {
  for (; points.size() >= 4; points.remove_prefix(2)) {
    int x = points[0] - 'a', y = points[1] - 'a', right = points[2] - 'a' - x, down = points[3] - 'a' - y;
    int steps = std::max({abs(right), abs(down), 1});
    for (int i = 0; i <= steps; ++i) {
      int column = x + int(std::lround(double(right) * i / steps)),
          row = y + int(std::lround(double(down) * i / steps));
      FillArea(canvas, {column, row, column + 1, row + 1}, kInk);
    }
  }
}

PointerImage *DrawShape(const Shape &shape) {
  BitMap *bitmap = AllocBitMap(kSize, kSize, 32, BMF_CLEAR, nullptr);
  if (!bitmap) return nullptr;
  Canvas canvas = {bitmap, Whole(bitmap)};
  for (size_t start = 0; start < shape.strokes.size();) {
    size_t end = std::min(shape.strokes.find(' ', start), shape.strokes.size());
    DrawStroke(canvas, shape.strokes.substr(start, end - start));
    start = end + 1;
  }
  for (int y = 0; y < kSize; ++y)
    for (int x = 0; x < kSize; ++x) {
      if (*PixelAt(bitmap, x, y) != kInk) continue;
      for (int i = 0; i < 9; ++i) {
        uint32_t &near = *PixelAt(bitmap, x + i % 3 - 1, y + i / 3 - 1);
        if (!near) near = kEdge;
      }
    }
  return new PointerImage{{Object::kPointer}, bitmap, -shape.x, -shape.y};
}
}  // namespace

PointerImage *SystemPointer(intptr_t type) {
  static PointerImage *images[std::size(kShapes)];
  size_t place = 0;
  for (size_t i = 0; i < std::size(kShapes); ++i)
    if (kShapes[i].type == type) place = i;
  if (!images[place]) images[place] = DrawShape(kShapes[place]);
  return images[place];
}
}  // namespace morphos
