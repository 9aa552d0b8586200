// Paints polygons: five lines a row of pixels, each with exact ends. One thread a picture.
#include "painter.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/bytes.h"

constexpr int kLines = 5, kLineWeight = 51;  // together 255
constexpr int kWidest = 1 << 20;             // places have 10 bits behind the point, and one more when they are sorted
constexpr size_t kMany = 1000;               // edges on a line: too many to keep them in order
constexpr size_t kSome = 200;                // the same after kPatience lines of disorder
constexpr int kPatience = 4;
constexpr size_t kBeyond = 10;                     // a row's cover reaches 2 pixels beyond it, and is read 8 at a time
constexpr uint64_t kEdgeWork = 50, kLineWork = 4;  // for each edge, and for each line that it crosses

bool IMG_SVGRasterizer::Start(uint8_t *pixels, int width, int height) {
  if (width > kWidest) return false;
  work_.AllowPixels(uint64_t(width) * uint64_t(height));
  pixels_ = pixels;
  width_ = width;
  height_ = height;
  if (!cover_.Reserve(size_t(width) + kBeyond) || !starts_.Reserve(size_t(height) * kLines) ||
      !turns_.Reserve(size_t(height) * kLines + 1))
    return false;
  memset(cover_.Data(), 0, size_t(width) + kBeyond);
  for (int line = 0; line < height * kLines; ++line) starts_.Push(0), turns_.Push(0);
  turns_.Push(0);
  first_line_ = height * kLines;
  return true;
}

void IMG_SVGRasterizer::AddEdge(Point a, Point b) {
  if (!work_.Add(kEdgeWork)) return;
  int direction = a.y < b.y ? 1 : -1;
  if (direction < 0) std::swap(a, b);
  double top = double(a.y) * kLines, bottom = double(b.y) * kLines, limit = double(height_) * kLines;
  // Right of the picture, no edge is needed: spans end with the line.
  if (!(bottom > 0.5 && top < limit) || (a.x >= float(width_) && b.x >= float(width_))) return;
  // A line lies in the middle of its height.
  int first = int(ceil(std::max(top, 0.0) - 0.5)), last = int(ceil(std::min(bottom, limit) - 0.5));
  if (first >= last) return;
  first_line_ = std::min(first_line_, first);
  end_line_ = std::max(end_line_, last);
  if (a.x <= 0 && b.x <= 0) {
    turns_[first] += direction;
    turns_[last] -= direction;
    return;
  }
  work_.Add(uint64_t(last - first) * kLineWork);
  double slope = (double(b.x) - a.x) / (bottom - top), x = a.x + slope * (first + 0.5 - top);
  constexpr double kScale = 4294967296.0, kFar = 1 << 28;
  edges_.Push({int64_t(std::clamp(x, -kFar, kFar) * kScale), int64_t(std::clamp(slope, -kFar, kFar) * kScale), first,
               last, direction});
  if (!edges_.Failed()) ++starts_[first];
}

// By their first lines. False without memory; the counts are 0 again in any case.
bool IMG_SVGRasterizer::OrderEdges() {
  const bool can = !edges_.Failed() && order_.Reserve(edges_.Count());
  uint32_t end = 0;
  for (int line = first_line_; line < end_line_; ++line) end += starts_[line], starts_[line] = end;
  for (size_t i = 0; can && i < edges_.Count(); ++i) order_[--starts_[edges_[i].first]] = uint32_t(i);
  for (int line = first_line_; line < end_line_; ++line) starts_[line] = 0;
  next_ = 0;
  return can;
}

// Those that go on, each moved by its step, and those that start here.
void IMG_SVGRasterizer::MoveEdges(int line) {
  size_t kept = 0;
  for (Edge edge : active_) {  // a copy: changed in place, it would have to be written before it can be moved
    if (edge.last <= line) continue;
    edge.x += edge.step;
    active_[kept++] = edge;
  }
  while (active_.Count() > kept) active_.Pop();
  for (; next_ < edges_.Count() && edges_[order_[next_]].first == line; ++next_) active_.Push(edges_[order_[next_]]);
}

// From left to right. They are nearly in order; when they aren't, moving one at a time would take too long. False when
// so many are in disorder on line after line that SortCrossings is faster from now on.
bool IMG_SVGRasterizer::SortEdges() {
  size_t moves = active_.Count() * 8 + 64;
  for (size_t i = 1; i < active_.Count(); ++i) {
    if (active_[i - 1].x <= active_[i].x) continue;
    Edge edge = active_[i];
    size_t place = i;
    for (; place > 0 && active_[place - 1].x > edge.x; --place) active_[place] = active_[place - 1];
    active_[place] = edge;
    if (i - place < moves) {
      moves -= i - place;
      continue;
    }
    if (++disorder_ > kPatience && active_.Count() > kSome) return many_ = kSome, false;
    std::sort(active_.begin(), active_.end(), [](const Edge &a, const Edge &b) { return a.x < b.x; });
    return true;
  }
  disorder_ = 0;
  return true;
}

// Where edges cross the line, from left to right: the place, doubled, and 1 more for edges that lead up.
bool IMG_SVGRasterizer::SortCrossings() {
  constexpr int kDigit = 11;
  const size_t count = active_.Count();
  if (!crossings_.Reserve(count * 2)) return false;
  uint32_t *from = crossings_.Data(), *to = from + count;
  for (size_t i = 0; i < count; ++i) from[i] = uint32_t(PlaceOf(active_[i].x)) * 2 + (active_[i].direction < 0);
  for (int shift = 0; (uint64_t(width_) << 11 | 1) >> shift; shift += kDigit) {
    uint32_t places[1 << kDigit] = {}, place = 0;
    for (size_t i = 0; i < count; ++i) ++places[from[i] >> shift & ((1 << kDigit) - 1)];
    for (uint32_t &start : places) place += std::exchange(start, place);
    for (size_t i = 0; i < count; ++i) to[places[from[i] >> shift & ((1 << kDigit) - 1)]++] = from[i];
    std::swap(from, to);
  }
  sorted_ = from;
  return true;
}

// False without memory.
bool IMG_SVGRasterizer::CoverLine(int line, bool even_odd) {
  MoveEdges(line);
  if (active_.Failed()) return false;
  winding_ += std::exchange(turns_[line], 0);
  int winding = even_odd ? winding_ & 1 : winding_, start = 0;
  auto cross = [&](int place, int direction) {
    int before = winding;
    winding = even_odd ? !winding : winding + direction;
    if (!before) start = place;
    if (!winding) IMG_SVGFillScanline(start, place);
  };
  if (active_.Count() < many_ && SortEdges()) {
    for (const Edge &edge : active_) cross(PlaceOf(edge.x), edge.direction);
  } else {
    if (!SortCrossings()) return false;
    for (size_t i = 0; i < active_.Count(); ++i) cross(int(sorted_[i] >> 1), sorted_[i] & 1 ? -1 : 1);
  }
  if (winding) IMG_SVGFillScanline(start, width_ << 10);
  return true;
}

// A place on the row, in 1024ths of a pixel.
int IMG_SVGRasterizer::PlaceOf(int64_t x) const {
  return int(std::clamp<int64_t>((x + (1 << 21)) >> 22, 0, int64_t(width_) << 10));
}

// Only differences are noted, so that a wide span costs no more than a narrow one. They may wrap: their sums don't.
void IMG_SVGRasterizer::IMG_SVGFillScanline(int start, int end) {
  if (start >= end) return;
  int first = start >> 10, last = end >> 10;
  low_ = std::min(low_, first);
  high_ = std::max(high_, last);
  uint8_t *cover = cover_.Data();
  if (first == last) {
    int part = (end - start) * kLineWeight >> 10;
    cover[first] += uint8_t(part);
    cover[first + 1] -= uint8_t(part);
    return;
  }
  int first_part = (1024 - (start & 1023)) * kLineWeight >> 10, last_part = (end & 1023) * kLineWeight >> 10;
  cover[first] += uint8_t(first_part);
  cover[first + 1] += uint8_t(kLineWeight - first_part);
  cover[last] -= uint8_t(kLineWeight - last_part);
  cover[last + 1] -= uint8_t(last_part);
}

// -- Pixels: four bytes in lanes of 16 bits --

static uint64_t Spread(uint32_t pixel) {
  uint64_t lanes = (pixel | uint64_t(pixel) << 16) & 0x0000FFFF0000FFFF;
  return (lanes | lanes << 8) & 0x00FF00FF00FF00FF;
}
static uint32_t Pack(uint64_t lanes) {
  lanes = (lanes | lanes >> 8) & 0x0000FFFF0000FFFF;
  return uint32_t(lanes | lanes >> 16);
}
// Each lane times factor / 255.
static uint64_t Scale(uint64_t lanes, uint32_t factor) {
  lanes = lanes * factor + 0x0001000100010001;
  return (lanes + ((lanes >> 8) & 0x00FF00FF00FF00FF)) >> 8 & 0x00FF00FF00FF00FF;
}
static uint32_t Div255(uint32_t value) { return (value + 1) * 257 >> 16; }

static void PaintRun(uint8_t *to, int count, const uint8_t *color, uint32_t cover) {
  uint32_t alpha = Div255(cover * color[3]);
  uint8_t opaque[4] = {color[0], color[1], color[2], 255};
  uint64_t source = Scale(Spread(LoadWord<uint32_t>(opaque)), alpha);
  uint32_t packed = Pack(source);
  if (alpha == 255) {
    for (int i = 0; i < count; ++i) StoreWord(to + i * 4, packed);
  } else if (alpha) {
    for (int i = 0; i < count; ++i, to += 4) {
      uint32_t under = LoadWord<uint32_t>(to);
      StoreWord(to, under ? Pack(source + Scale(Spread(under), 255 - alpha)) : packed);
    }
  }
}

void IMG_SVGRasterizer::PaintGradient(uint8_t *to, int x, int y, int count, const IMG_SVGBrush &brush, uint32_t cover) {
  const Transform t = brush.transform;  // copies: for all that the compiler knows, the pixels lie in the brush
  const bool along_y = brush.type == IMG_SVGBrush::kAlongY;
  for (int i = 0; i < count; ++i, to += 4) {
    const Point place = Map(t, {float(x + i), float(y)});
    const float part = (along_y ? place.y : Length(place)) * 255;
    const int entry = part > 0 ? part < 255 ? int(part) : 255 : 0;
    if (cover < 255) {
      PaintRun(to, 1, brush.colors[entry], cover);
      continue;
    }
    const auto [color, rest] = whole_[entry];
    const uint32_t under = rest ? LoadWord<uint32_t>(to) : 0;
    StoreWord(to, under ? Pack(Spread(color) + Scale(Spread(under), rest)) : color);
  }
}

void IMG_SVGRasterizer::PaintRow(int y, const IMG_SVGBrush &brush) {
  uint8_t *row = pixels_ + size_t(y) * width_ * 4, cover = 0;
  int end = std::min(high_ + 1, width_);
  const uint64_t halves_a_pixel = brush.type != IMG_SVGBrush::kPlain ? 10 : brush.colors[0][3] < 255 ? 3 : 1;
  work_.Add(uint64_t(end - low_) / 8);
  for (int x = low_, next; x < end; x = next) {
    cover = uint8_t(cover + cover_[x]);
    cover_[x] = 0;
    for (next = x + 1; next < end && !LoadWord<uint64_t>(&cover_[next]);) next += 8;
    while (next < end && !cover_[next]) ++next;
    next = std::min(next, end);
    if (!cover) continue;
    work_.Add(uint64_t(next - x) * halves_a_pixel / 2);
    if (brush.type == IMG_SVGBrush::kPlain)
      PaintRun(row + x * 4, next - x, brush.colors[0], cover);
    else
      PaintGradient(row + x * 4, x, y, next - x, brush, cover);
  }
  cover_[end] = cover_[end + 1] = 0;
}

bool IMG_SVGRasterizer::Fill(const IMG_SVGBrush &brush, bool even_odd) {
  bool done = OrderEdges() && work_.Add(uint64_t(std::max(end_line_ - first_line_, 0)) * kLineWork);
  for (int i = 0; brush.type != IMG_SVGBrush::kPlain && i < 256; ++i) {
    uint8_t pixel[4] = {};
    PaintRun(pixel, 1, brush.colors[i], 255);
    whole_[i] = {LoadWord<uint32_t>(pixel), 255u - pixel[3]};
  }
  low_ = width_, high_ = 0;
  many_ = kMany, disorder_ = 0;
  for (int line = first_line_; done && line < end_line_; ++line) {
    done = CoverLine(line, even_odd);
    if (line % kLines != kLines - 1 && line + 1 < end_line_) continue;
    if (low_ <= high_) PaintRow(line / kLines, brush);
    low_ = width_, high_ = 0;
  }
  turns_[end_line_] = winding_ = 0;
  first_line_ = height_ * kLines;
  end_line_ = 0;
  edges_.Clear();
  active_.Clear();
  return done;
}

// -- The end --

// Transparent pixels take the colour of their neighbours, so that a scaled picture has no dark rim.
static void Defringe(uint8_t *pixel, int x, int y, int width, int height) {
  int sum[3] = {}, count = 0;
  auto add = [&](ptrdiff_t offset) {
    const uint8_t *neighbour = pixel + offset * 4;
    if (!neighbour[3]) return;
    for (int i = 0; i < 3; ++i) sum[i] += neighbour[i];
    ++count;
  };
  if (x > 0) add(-1);
  if (x + 1 < width) add(1);
  if (y > 0) add(-width);
  if (y + 1 < height) add(width);
  for (int i = 0; i < 3 && count; ++i) pixel[i] = uint8_t(sum[i] / count);
}

void IMG_SVGRasterizer::Finish() {
  size_t count = size_t(width_) * height_;
  for (uint8_t *pixel = pixels_, *end = pixels_ + count * 4; pixel < end; pixel += 4) {
    uint32_t alpha = pixel[3];
    if (!alpha || alpha == 255) continue;
    for (int i = 0; i < 3; ++i) pixel[i] = uint8_t(pixel[i] * 255 / alpha);
  }
  uint8_t *pixel = pixels_;
  for (int y = 0; y < height_; ++y) {
    for (int x = 0; x < width_; ++x, pixel += 4) {
      if (!pixel[3]) Defringe(pixel, x, y, width_, height_);
    }
  }
}
