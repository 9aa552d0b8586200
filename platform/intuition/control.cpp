// The user's hands, for tests and tools: they go the way of a real keyboard and mouse. Any thread.
#include <cstdio>

#include <proto/input.h>

#include "platform/charsets/inside.h"
#include "platform/intuition/intuition_p.h"
#include "platform/keymap/inside.h"

inline namespace morphos {
namespace {
constexpr uint8_t kUp = 0x80, kLeftShift = 0x60;

struct KeyStroke {
  uint8_t key;
  bool shift;
};

// A character that no key types comes with a code that is no key.
KeyStroke FindKey(uint32_t character) {
  constexpr uint8_t kLastWithCharacter = 0x5F, kNoKey = 0x1C;
  for (bool shift : {false, true})
    for (uint8_t key = 0; key <= kLastWithCharacter; ++key)
      if (KeyCharacter(key, shift ? IEQUALIFIER_LSHIFT : 0) == character) return {key, shift};
  return {kNoKey, false};
}

struct Point {
  int x, y;
};

// The middle of a part, on the screen. False when the window has none.
bool FindPart(const Window *window, WindowPart part, Point *middle) {
  Change change;
  auto *record = static_cast<const WindowRecord *>(window);
  Area box = PartBox(record, part);
  if (box.IsEmpty()) return false;
  *middle = {window->LeftEdge + (box.left + box.right) / 2, window->TopEdge + (box.top + box.bottom) / 2};
  return true;
}
}  // namespace

void PressKey(uint8_t raw_key) { FeedKey(raw_key, KeyCharacter(raw_key, Qualifiers())); }
void ReleaseKey(uint8_t raw_key) { FeedKey(raw_key | kUp, 0); }

void TypeText(const char *utf8) {
  for (std::string_view text = utf8; !text.empty();) {
    uint32_t character = NextUtf8(&text);
    KeyStroke stroke = FindKey(character);
    if (stroke.shift) FeedKey(kLeftShift, 0);
    FeedKey(stroke.key, character);
    FeedKey(stroke.key | kUp, 0);
    if (stroke.shift) FeedKey(kLeftShift | kUp, 0);
  }
}

void MoveMouse(Screen *screen, int x, int y) { FeedPointer(screen ? Record(screen)->monitor->number : 0, x, y); }
void MoveMouseInWindow(Window *window, int x, int y) {
  MoveMouse(window->screen, window->LeftEdge + window->BorderLeft + x, window->TopEdge + window->BorderTop + y);
}
void MoveMouseBy(int x, int y) { FeedMotion(x, y); }
void PressButton(uint16_t button) { FeedButton(uint8_t(button & ~kUp)); }
void ReleaseButton(uint16_t button) { FeedButton(uint8_t(button | kUp)); }
void TurnWheel(int x, int y) { FeedWheel(x, y); }

Window *FindWindow(const char *title) {
  Change change;
  for (auto *monitor : TheDesk().monitors)
    for (auto *screen : monitor->screens)
      for (auto *window : screen->windows)
        if (window->Title && window->Title != reinterpret_cast<const char *>(intptr_t{-1}) &&
            std::string_view(window->Title) == title)
          return window;
  return nullptr;
}

Window *ActiveWindow() {
  Change change;
  return TheDesk().active;
}

// The part may be covered: the window comes to the front first.
bool DragWindow(Window *window, WindowPart part, int x, int y) {
  Point middle;
  if (!FindPart(window, part, &middle)) return false;
  ScreenToFront(window->screen);
  WindowToFront(window);
  MoveMouse(window->screen, middle.x, middle.y);
  PressButton(SELECTDOWN);
  if (x || y) MoveMouse(window->screen, middle.x + x, middle.y + y);
  ReleaseButton(SELECTDOWN);
  return true;
}
bool ClickWindow(Window *window, WindowPart part) { return DragWindow(window, part, 0, 0); }

size_t RefreshPicture(Picture *picture, int monitor) {
  std::vector<Area> changed;
  size_t count = 0;
  UpdatePicture(monitor, picture->pixels.data(), size_t(picture->width) * 4, picture->width, picture->height, false,
                &changed);
  for (const Area &area : changed) count += size_t(area.Width()) * size_t(area.Height());
  return count;
}

bool SavePicture(const char *path, int monitor) {
  Picture picture = TakePicture(monitor);
  FILE *file = fopen(path, "wb");
  if (!file) return false;
  auto pixels = uint32_t(picture.pixels.size() * 4);
  std::string header = "BM";
  auto word = [&](uint32_t value, int bytes = 4) {
    for (; bytes--; value >>= 8) header += char(value);
  };
  word(54 + pixels), word(0), word(54), word(40);
  word(uint32_t(picture.width)), word(uint32_t(-picture.height)), word(1, 2), word(32, 2);  // from the top
  for (uint32_t value : {0u, pixels, 0u, 0u, 0u, 0u}) word(value);
  for (uint32_t pixel : picture.pixels) word(pixel);
  bool written = fwrite(header.data(), 1, header.size(), file) == header.size();
  return !fclose(file) && written;
}
}  // namespace morphos
