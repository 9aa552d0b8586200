// How windows look: their borders, title bars and gadgets. Under pixels_lock.
#include "platform/intuition/intuition_p.h"

inline namespace morphos {
namespace {
constexpr int kSide = 4, kTitleBar = 20, kSizeBar = 12, kGadgetWidth = 20;

struct Colors {
  uint32_t face, light, dark, text;
};
constexpr Colors kActive = {0xFF4F7CAC, 0xFF86A9CD, 0xFF24415F, 0xFFFFFFFF};
constexpr Colors kInactive = {0xFFA9B1B9, 0xFFCDD3D8, 0xFF656D75, 0xFF3A424A};

void Line(const Canvas &canvas, int x0, int y0, int x1, int y1, uint32_t color) {
  int steps = std::max(abs(x1 - x0), abs(y1 - y0));
  for (int i = 0; i <= steps; ++i) {
    int x = x0 + (x1 - x0) * i / std::max(steps, 1), y = y0 + (y1 - y0) * i / std::max(steps, 1);
    FillArea(canvas, {x, y, x + 1, y + 1}, color);
  }
}

void DrawGadget(const Canvas &canvas, const WindowRecord *window, WindowPart part, const Colors &colors) {
  Area box = PartBox(window, part);
  if (box.IsEmpty()) return;
  DrawFrame(canvas, box, colors.light, colors.dark);
  int x = (box.left + box.right) / 2, y = (box.top + box.bottom) / 2;
  uint32_t ink = colors.text;
  switch (part) {
    case WindowPart::kClose:
      Line(canvas, x - 3, y - 3, x + 3, y + 3, ink);
      Line(canvas, x - 3, y + 3, x + 3, y - 3, ink);
      break;
    case WindowPart::kIconify:
      FillArea(canvas, {x - 4, y + 2, x + 4, y + 4}, ink);
      break;
    case WindowPart::kNextDisplay:
      Line(canvas, x - 4, y, x + 3, y, ink);
      Line(canvas, x, y - 3, x + 3, y, ink);
      Line(canvas, x, y + 3, x + 3, y, ink);
      break;
    case WindowPart::kDepth:
      DrawFrame(canvas, {x - 5, y - 4, x + 2, y + 2}, ink, ink);
      FillArea(canvas, {x - 2, y - 1, x + 5, y + 5}, colors.face);
      DrawFrame(canvas, {x - 2, y - 1, x + 5, y + 5}, ink, ink);
      break;
    case WindowPart::kSizeGadget:
      for (int i = 2; i <= 8; i += 3) Line(canvas, box.right - i, box.bottom - 2, box.right - 2, box.bottom - i, ink);
      break;
    case WindowPart::kTitleBar:
      break;
  }
}

std::string_view TitleOf(const WindowRecord *window) {
  bool none = !window->Title || window->Title == reinterpret_cast<const char *>(intptr_t{-1});
  return none ? "" : window->Title;
}
}  // namespace

void SetBorders(WindowRecord *window) {
  uint32_t flags = window->Flags;
  if (flags & WFLG_BORDERLESS) return;
  bool title = flags & (WFLG_DRAGBAR | WFLG_DEPTHGADGET | WFLG_CLOSEGADGET) || !TitleOf(window).empty();
  window->BorderLeft = window->BorderRight = kSide;
  window->BorderTop = title ? kTitleBar : kSide;
  window->BorderBottom = flags & WFLG_SIZEGADGET ? kSizeBar : kSide;
}

Area PartBox(const WindowRecord *window, WindowPart part) {
  uint32_t flags = window->Flags;
  int width = window->Width, height = window->Height;
  bool bar = window->BorderTop >= kTitleBar;
  if (part == WindowPart::kSizeGadget)
    return flags & WFLG_SIZEGADGET ? Area{width - 16, height - kSizeBar, width, height} : Area{};
  if (!bar) return {};

  // From the right: depth, next display, iconify.
  bool close = flags & WFLG_CLOSEGADGET, depth = flags & WFLG_DEPTHGADGET;
  bool jump = window->extra_gadgets & ETG_JUMP, iconify = window->extra_gadgets & ETG_ICONIFY;
  auto from_right = [=](int place) {
    return Area{width - (place + 1) * kGadgetWidth, 0, width - place * kGadgetWidth, kTitleBar};
  };
  switch (part) {
    case WindowPart::kClose:
      return close ? Area{0, 0, kGadgetWidth, kTitleBar} : Area{};
    case WindowPart::kDepth:
      return depth ? from_right(0) : Area{};
    case WindowPart::kNextDisplay:
      return jump ? from_right(depth) : Area{};
    case WindowPart::kIconify:
      return iconify ? from_right(depth + jump) : Area{};
    default:
      return {close ? kGadgetWidth : 0, 0, width - (depth + jump + iconify) * kGadgetWidth, kTitleBar};
  }
}

void DrawBorders(WindowRecord *window) {
  if (!window->BorderLeft) return;
  const Colors &colors = window->Flags & WFLG_WINDOWACTIVE ? kActive : kInactive;
  Area all = Whole(window->port.BitMap), inner = window->Inner();
  Canvas canvas = {window->port.BitMap, all};
  FillArea(canvas, {0, 0, all.right, inner.top}, colors.face);
  FillArea(canvas, {0, inner.bottom, all.right, all.bottom}, colors.face);
  FillArea(canvas, {0, inner.top, inner.left, inner.bottom}, colors.face);
  FillArea(canvas, {inner.right, inner.top, all.right, inner.bottom}, colors.face);
  DrawFrame(canvas, all, colors.light, colors.dark);
  DrawFrame(canvas, {inner.left - 1, inner.top - 1, inner.right + 1, inner.bottom + 1}, colors.dark, colors.light);

  Area title = PartBox(window, WindowPart::kTitleBar);
  DrawString({window->port.BitMap, {title.left, 0, title.right - 2, title.bottom}}, title.left + 6,
             (kTitleBar - kTextHeight) / 2, ShortenString(TitleOf(window), title.Width() - 10), colors.text);
  for (auto part : {WindowPart::kClose, WindowPart::kIconify, WindowPart::kNextDisplay, WindowPart::kDepth,
                    WindowPart::kSizeGadget})
    DrawGadget(canvas, window, part, colors);
  Damage(window->home, window->Box());
}
}  // namespace morphos
