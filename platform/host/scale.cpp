// Each pixel is mixed from the four nearest of the screen.
#include "platform/host/scale.h"

#include <algorithm>

#include "platform/graphics/graphics_p.h"

inline namespace morphos {
namespace {
constexpr int kOne = 256;  // parts of a pixel

uint32_t Mix(uint32_t a, uint32_t b, int weight) {
  constexpr uint32_t kRedBlue = 0xFF00FF;
  auto second = uint32_t(weight), first = uint32_t(kOne - weight);
  return (((a & kRedBlue) * first + (b & kRedBlue) * second) >> 8 & kRedBlue) |
         (((a >> 8 & kRedBlue) * first + (b >> 8 & kRedBlue) * second) & ~kRedBlue);
}

// The largest box of these proportions in the middle of the window.
Area Fit(int width, int height, int window_width, int window_height) {
  int64_t by_height = int64_t{width} * window_height / height, by_width = int64_t{height} * window_width / width;
  int shown_width = int(std::min<int64_t>(by_height, window_width));
  int shown_height = int(std::min<int64_t>(by_width, window_height));
  int left = (window_width - shown_width) / 2, top = (window_height - shown_height) / 2;
  return {left, top, left + std::max(shown_width, 1), top + std::max(shown_height, 1)};
}
}  // namespace

std::vector<Scaler::Step> Scaler::Steps(int from, int to) {
  std::vector<Step> steps;
  for (int i = 0; i < to; ++i) {
    int64_t middle = (int64_t{2} * i + 1) * from * kOne / (2 * to) - kOne / 2;
    int place = int(std::clamp<int64_t>(middle, 0, int64_t{from - 1} * kOne));
    steps.push_back({place / kOne, std::min(place / kOne + 1, from - 1), place % kOne});
  }
  return steps;
}

bool Scaler::Update(int width, int height, HostPicture *picture, bool all, std::vector<Area> *areas) {
  if (width != width_ || height != height_ || all) {
    all = true;
    pixels_.resize(size_t(width) * size_t(height));
    std::fill_n(picture->pixels(), size_t(picture->width()) * size_t(picture->height()), 0);
    place_ = Fit(width, height, picture->width(), picture->height());
    width_ = width, height_ = height;
    columns_ = Steps(width, place_.Width());
    rows_ = Steps(height, place_.Height());
  }
  if (!UpdatePicture(0, pixels_.data(), size_t(width) * 4, width, height, all, areas)) return width_ = 0, false;
  for (Area &area : *areas) {
    // Where it is seen, with the pixels that are mixed with its neighbours'.
    auto x = [&](int column) { return place_.left + column * place_.Width() / width; };
    auto y = [&](int row) { return place_.top + row * place_.Height() / height; };
    area = {x(area.left - 1) - 1, y(area.top - 1) - 1, x(area.right + 1) + 2, y(area.bottom + 1) + 2};
    area = Intersect(area, place_);
    Draw(area, picture);
  }
  if (all) *areas = {{0, 0, picture->width(), picture->height()}};
  return true;
}

void Scaler::Draw(const Area &area, HostPicture *picture) const {
  for (int y = area.top; y < area.bottom; ++y) {
    const Step &row = rows_[size_t(y - place_.top)];
    const uint32_t *upper = &pixels_[size_t(row.first) * size_t(width_)];
    const uint32_t *lower = &pixels_[size_t(row.second) * size_t(width_)];
    uint32_t *to = picture->pixels() + size_t(y) * size_t(picture->width());
    for (int x = area.left; x < area.right; ++x) {
      const Step &column = columns_[size_t(x - place_.left)];
      to[x] = Mix(Mix(upper[column.first], upper[column.second], column.weight),
                  Mix(lower[column.first], lower[column.second], column.weight), row.weight);
    }
  }
}

void Scaler::ToPicture(int *x, int *y) const {
  if (!width_) return;
  *x = std::clamp((*x - place_.left) * width_ / place_.Width(), 0, width_ - 1);
  *y = std::clamp((*y - place_.top) * height_ / place_.Height(), 0, height_ - 1);
}
void Scaler::FromPicture(int *x, int *y) const {
  if (!width_) return;
  *x = place_.left + (2 * *x + 1) * place_.Width() / (2 * width_);
  *y = place_.top + (2 * *y + 1) * place_.Height() / (2 * height_);
}
}  // namespace morphos
