// The picture on a monitor: its front screen, the windows on it, the pointer. Nothing is drawn before somebody looks,
// and then only what changed, each pixel copied once from the window that is seen there. Any thread.
#include <algorithm>
#include <cstring>

#include "platform/intuition/intuition_p.h"

inline namespace morphos {
namespace {
struct Viewer {
  void (*changed)(void *data, int monitor) = nullptr;
  void *data = nullptr;
};
constinit Viewer viewer;  // under pixels_lock

ScreenRecord *FrontScreen(const MonitorRecord *monitor) {
  return monitor->screens.empty() ? nullptr : monitor->screens.front();
}

struct Target {
  uint32_t *pixels;
  size_t pitch;

  uint32_t *At(int x, int y) const {
    return reinterpret_cast<uint32_t *>(reinterpret_cast<char *>(pixels) + size_t(y) * pitch) + x;
  }
};

// left and top: where the bitmap lies in the picture.
void CopyPixels(const Target &target, const Area &area, const BitMap *bitmap, int left, int top) {
  for (int y = area.top; y < area.bottom; ++y)
    memcpy(target.At(area.left, y), PixelAt(bitmap, area.left - left, y - top), size_t(area.Width()) * 4);
}

Area CoverPlace(const WindowRecord *window) {
  return window->cover ? Move(window->cover->Place(window->Inner()), window->LeftEdge, window->TopEdge) : Area{};
}

// On a row of the window's pixels, which begins at left.
void DrawCover(const WindowRecord *window, const Area &place, uint32_t *row, int left, int right, int y) {
  int first = std::max(left, place.left), end = std::min(right, place.right);
  if (y >= place.top && y < place.bottom && first < end)
    window->cover->Draw(place, row + (first - left), first, end, y);
}

void BlendPixels(const Target &target, const Area &area, const WindowRecord *window) {
  uint32_t weight = (window->opaqueness >> 24) + 1;
  Area place = CoverPlace(window);
  std::vector<uint32_t> covered(place.IsEmpty() ? 0 : size_t(area.Width()));
  for (int y = area.top; y < area.bottom; ++y) {
    uint32_t *to = target.At(area.left, y);
    const uint32_t *from = PixelAt(window->port.BitMap, area.left - window->LeftEdge, y - window->TopEdge);
    if (!covered.empty()) {
      std::copy_n(from, area.Width(), covered.data());
      DrawCover(window, place, covered.data(), area.left, area.right, y);
      from = covered.data();
    }
    for (int x = 0; x < area.Width(); ++x) to[x] = Mix(to[x], from[x], weight);
  }
}

// Draws the area as it looks with the windows from this one on, which are behind each other.
void Compose(const Target &target, const ScreenRecord *screen, size_t first, const Area &area) {
  if (area.IsEmpty()) return;
  const auto &windows = screen->windows;
  Area covered = {};
  for (; first < windows.size(); ++first) {
    covered = Intersect(area, windows[first]->Box());
    if (windows[first]->opaqueness && !covered.IsEmpty()) break;
  }
  if (first == windows.size()) return CopyPixels(target, area, screen->RastPort.BitMap, 0, 0);

  const WindowRecord *window = windows[first++];
  Compose(target, screen, first, {area.left, area.top, area.right, covered.top});
  Compose(target, screen, first, {area.left, covered.top, covered.left, covered.bottom});
  Compose(target, screen, first, {covered.right, covered.top, area.right, covered.bottom});
  Compose(target, screen, first, {area.left, covered.bottom, area.right, area.bottom});
  if (window->opaqueness == UINT32_MAX) {
    CopyPixels(target, covered, window->port.BitMap, window->LeftEdge, window->TopEdge);
    Area place = CoverPlace(window);
    for (int y = std::max(covered.top, place.top); y < std::min(covered.bottom, place.bottom); ++y)
      DrawCover(window, place, target.At(covered.left, y), covered.left, covered.right, y);
    return;
  }
  Compose(target, screen, first, covered);
  BlendPixels(target, covered, window);
}

// The active window's, when the pointer is on its screen; null when it is hidden.
const PointerImage *CurrentPointer(const Desk &desk) {
  const WindowRecord *window = desk.active;
  if (!window || window->home != desk.pointer_screen || AreMenusOpen()) return SystemPointer(POINTERTYPE_NORMAL);
  if (window->pointer) return window->pointer;
  return window->pointer_type == POINTERTYPE_INVISIBLE ? nullptr : SystemPointer(window->pointer_type);
}

Area PointerBox(const Desk &desk, const PointerImage *pointer) {
  return Move(Whole(pointer->bitmap), desk.pointer_x + pointer->x, desk.pointer_y + pointer->y);
}

void DrawPointer(const Target &target, const Area &area) {
  const Desk &desk = TheDesk();
  const PointerImage *pointer = CurrentPointer(desk);
  if (!pointer) return;
  Area box = PointerBox(desk, pointer), seen = Intersect(area, box);
  for (int y = seen.top; y < seen.bottom; ++y)
    for (int x = seen.left; x < seen.right; ++x) {
      uint32_t color = *PixelAt(pointer->bitmap, x - box.left, y - box.top), &to = *target.At(x, y);
      if (uint32_t alpha = color >> 24) to = Mix(to, color, alpha + (alpha >> 7));
    }
}

void DrawPicture(const Target &target, const MonitorRecord *monitor, const Area &area) {
  const ScreenRecord *screen = FrontScreen(monitor);
  if (screen)
    Compose(target, screen, 0, area);
  else
    for (int y = area.top; y < area.bottom; ++y) std::fill_n(target.At(area.left, y), area.Width(), 0xFF000000);
  if (screen && screen == TheDesk().pointer_screen) DrawPointer(target, area);
}

Area PictureArea(const MonitorRecord *monitor) {
  const ScreenRecord *screen = FrontScreen(monitor);
  return screen ? Whole(screen->RastPort.BitMap) : Area{0, 0, monitor->width, monitor->height};
}
}  // namespace

void DamageMonitor(MonitorRecord *monitor, const Area &area) {
  if (area.IsEmpty()) return;
  auto &damage = monitor->damage;
  bool first = damage.empty();
  auto overlaps = [&](const Area &other) { return !Intersect(other, area).IsEmpty(); };
  constexpr size_t kMostAreas = 16;
  auto same = std::find_if(damage.begin(), damage.end(), overlaps);
  if (same != damage.end())
    *same = Unite(*same, area);
  else if (damage.size() < kMostAreas)
    damage.push_back(area);
  else
    damage.back() = Unite(damage.back(), area);
  if (first && viewer.changed) viewer.changed(viewer.data, monitor->number);
}

void Damage(ScreenRecord *screen, const Area &area) {
  if (FrontScreen(screen->monitor) == screen) DamageMonitor(screen->monitor, area);
}

void DamagePointer() {
  const Desk &desk = TheDesk();
  if (!desk.pointer_screen) return;
  if (const PointerImage *pointer = CurrentPointer(desk)) Damage(desk.pointer_screen, PointerBox(desk, pointer));
}

bool CoverWindow(Window *window, WindowCover *cover) {
  Change change;
  if (window && Record(window)->cover && Record(window)->cover != cover) return false;
  DamageCover(cover);
  if (cover->window) Record(cover->window)->cover = nullptr;
  cover->window = window;
  if (window) Record(window)->cover = cover;
  DamageCover(cover);
  return true;
}

void DamageCover(const WindowCover *cover) {
  if (!cover->window) return;
  WindowRecord *window = Record(cover->window);
  Damage(window->home, CoverPlace(window));
}

bool IsPictureShown() { return viewer.changed; }

void OnPictureChange(void (*changed)(void *data, int monitor), void *data) {
  std::lock_guard lock(pixels_lock);
  viewer = {changed, data};
}

void PictureSize(int monitor, int *width, int *height) {
  std::lock_guard lock(pixels_lock);
  Area area = PictureArea(MonitorNumber(monitor));
  *width = area.right, *height = area.bottom;
}

bool UpdatePicture(int number, uint32_t *pixels, size_t pitch, int width, int height, bool all,
                   std::vector<Area> *changed) {
  std::lock_guard lock(pixels_lock);
  MonitorRecord *monitor = MonitorNumber(number);
  changed->clear();
  Area picture = PictureArea(monitor);
  if (picture.right != width || picture.bottom != height) return false;
  if (all) monitor->damage = {picture};
  changed->swap(monitor->damage);
  std::erase_if(*changed, [&](Area &area) { return (area = Intersect(area, picture)).IsEmpty(); });
  for (const Area &area : *changed) DrawPicture({pixels, pitch}, monitor, area);
  return true;
}

Picture TakePicture(int number) {
  std::lock_guard lock(pixels_lock);
  const MonitorRecord *monitor = MonitorNumber(number);
  Area area = PictureArea(monitor);
  Picture picture = {area.right, area.bottom, std::vector<uint32_t>(size_t(area.right) * size_t(area.bottom))};
  DrawPicture({picture.pixels.data(), size_t(area.right) * 4}, monitor, area);
  for (uint32_t &pixel : picture.pixels) pixel |= 0xFF000000;
  return picture;
}
}  // namespace morphos
