// Each pixel is mixed from the four nearest of the screen.
#include "platform/host/scale.h"

#include <algorithm>

#include "platform/graphics/graphics_p.h"
#include "platform/graphics/stretch.h"

inline namespace morphos {
namespace {
// The largest box of these proportions in the middle of the window.
Area Fit(int width, int height, int window_width, int window_height) {
  int64_t by_height = int64_t{width} * window_height / height, by_width = int64_t{height} * window_width / width;
  int shown_width = int(std::min<int64_t>(by_height, window_width));
  int shown_height = int(std::min<int64_t>(by_width, window_height));
  int left = (window_width - shown_width) / 2, top = (window_height - shown_height) / 2;
  return {left, top, left + std::max(shown_width, 1), top + std::max(shown_height, 1)};
}
}  // namespace

bool Scaler::Update(int width, int height, HostPicture *picture, bool all, std::vector<Area> *areas) {
  if (width != width_ || height != height_ || all) {
    all = true;
    pixels_.resize(size_t(width) * size_t(height));
    std::fill_n(picture->pixels(), size_t(picture->width()) * size_t(picture->height()), 0);
    place_ = Fit(width, height, picture->width(), picture->height());
    width_ = width, height_ = height;
    columns_ = Places(width, place_.Width());
    rows_ = Places(height, place_.Height());
    mixed_.resize(size_t(width) + 1);
  }
  if (!UpdatePicture(0, pixels_.data(), size_t(width) * 4, width, height, all, areas)) return width_ = 0, false;
  for (Area &area : *areas) {
    // Where it is seen, with the pixels that are mixed with its neighbours'.
    auto x = [&](int column) { return place_.left + column * place_.Width() / width; };
    auto y = [&](int row) { return place_.top + row * place_.Height() / height; };
    area = {x(area.left - 1) - 1, y(area.top - 1) - 1, x(area.right + 1) + 2, y(area.bottom + 1) + 2};
    area = Intersect(area, place_);
    if (!area.IsEmpty()) Draw(area, picture);
  }
  if (all) *areas = {{0, 0, picture->width(), picture->height()}};
  return true;
}

void Scaler::Draw(const Area &area, HostPicture *picture) {
  const uint32_t *columns = &columns_[size_t(area.left - place_.left)];
  for (int y = area.top; y < area.bottom; ++y) {
    uint32_t row = rows_[size_t(y - place_.top)];
    const uint32_t *upper = &pixels_[size_t(row / kPlaceParts) * size_t(width_)];
    const uint32_t *lower = row % kPlaceParts ? upper + width_ : upper;
    MixRows(mixed_.data(), upper, lower, width_, row % kPlaceParts);
    mixed_.back() = mixed_[size_t(width_) - 1];
    MixColumns(picture->pixels() + size_t(y) * size_t(picture->width()) + area.left, mixed_.data(), columns,
               area.Width());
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
