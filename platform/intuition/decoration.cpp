// How windows look: their borders, title bars and gadgets, and the small font for all texts. Under pixels_lock.
#include <cstring>

#include "platform/charsets/inside.h"
#include "platform/intuition/intuition_p.h"

inline namespace morphos {
namespace {
constexpr int kSide = 4, kTitleBar = 20, kSizeBar = 12, kGadgetWidth = 20;

struct Colors {
  uint32_t face, light, dark, text;
};
constexpr Colors kActive = {0xFF4F7CAC, 0xFF86A9CD, 0xFF24415F, 0xFFFFFFFF};
constexpr Colors kInactive = {0xFFA9B1B9, 0xFFCDD3D8, 0xFF656D75, 0xFF3A424A};

// From the space to the tilde: nine rows of five pixels, each a digit of base 32, the leftmost pixel the highest bit.
constexpr char kFont[] =
    "000000000444440400AA0000000AAVAVAA004FKE5U400OP248J300CIK8LID0044000000024888420084222480004LEL4000044V44000"
    "000004480000V0000000000CC00122488G00EHJLPHE004C4444E00EH1248V00V2421HE0026AIV2200VGU11HE0068GUHHE00V12488800"
    "EHHEHHE00EHHF12C000CC0CC0000CC0C4800248G8420000V0V0000842124800EH1240400EH1DLLE00EHHVHHH00UHHUHHU00EHGGGHE00"
    "SIHHHIS00VGGUGGV00VGGUGGG00EHGNHHF00HHHVHHH00E44444E0072222IC00HIKOKIH00GGGGGGV00HRLLHHH00HHPLJHH00EHHHHHE00"
    "UHHUGGG00EHHHLID00UHHUKIH00FGGE11U00V44444400HHHHHHE00HHHHHA400HHHLLLA00HHA4AHH00HHHA44400V1248GV00E88888E00"
    "G88422100E22222E004AH0000000000000V084000000000E1FHF00GGMPHHU0000EGGHE0011DJHHF0000EHVGE00698S8880000FHHHF1E"
    "GGMPHHH0040C444E002062222ICGGIKOKI00C44444E0000QLLHH0000MPHHH0000EHHHE0000UHHHUGG00FHHHF1100MPGGG0000FGE1U00"
    "88S88960000HHHJD0000HHHA40000HHLLA0000HA4AH0000HHHHF1E00V248V00244844200444444400844244800008L20000";
static_assert(sizeof kFont == 95 * kTextHeight + 1);

struct Glyph {
  uint8_t rows[kTextHeight];
  int width;
};

constexpr Glyph MakeGlyph(const char *digits) {
  Glyph glyph = {};
  int used = 0;
  for (int y = 0; y < kTextHeight; ++y) {
    int digit = digits[y] <= '9' ? digits[y] - '0' : digits[y] - 'A' + 10;
    glyph.rows[y] = uint8_t(digit << 3);
    used |= digit << 3;
  }
  if (!used) return {{}, 3};
  while (!(used & 0x80)) {
    for (uint8_t &row : glyph.rows) row = uint8_t(row << 1);
    used <<= 1;
  }
  while (used << glyph.width & 0xFF) ++glyph.width;
  return glyph;
}

struct Font {
  Glyph glyphs[95];
};
constexpr Font font = [] {
  Font made = {};
  for (int i = 0; i < 95; ++i) made.glyphs[i] = MakeGlyph(kFont + i * kTextHeight);
  return made;
}();

// Letters with an accent, from U+00C0 on, lose it.
constexpr char kWithoutAccents[] = "AAAAAAACEEEEIIIIDNOOOOOxOUUUUYPsaaaaaaaceeeeiiiidnooooo/ouuuuypy";

// Takes the next character off a text in UTF-8.
const Glyph &NextGlyph(std::string_view *text) {
  uint32_t character = NextUtf8(text);
  if (character >= 0xC0 && character < 0x100) character = uint8_t(kWithoutAccents[character - 0xC0]);
  return font.glyphs[character >= ' ' && character <= '~' ? character - ' ' : '?' - ' '];
}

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

void FillArea(const Canvas &canvas, const Area &wanted, uint32_t color) {
  Area area = Intersect(Intersect(wanted, canvas.clip), Whole(canvas.bitmap));
  for (int y = area.top; y < area.bottom && area.left < area.right; ++y)
    std::fill_n(PixelAt(canvas.bitmap, area.left, y), area.Width(), color);
}

void DrawFrame(const Canvas &canvas, const Area &a, uint32_t light, uint32_t dark) {
  FillArea(canvas, {a.left, a.top, a.right, a.top + 1}, light);
  FillArea(canvas, {a.left, a.top, a.left + 1, a.bottom}, light);
  FillArea(canvas, {a.left, a.bottom - 1, a.right, a.bottom}, dark);
  FillArea(canvas, {a.right - 1, a.top, a.right, a.bottom}, dark);
}

void DrawString(const Canvas &canvas, int x, int y, std::string_view text, uint32_t color) {
  while (!text.empty()) {
    const Glyph &glyph = NextGlyph(&text);
    for (int row = 0; row < kTextHeight; ++row)
      for (int column = 0; column < glyph.width; ++column)
        if (glyph.rows[row] << column & 0x80)
          FillArea(canvas, {x + column, y + row, x + column + 1, y + row + 1}, color);
    x += glyph.width + 1;
  }
}

int StringWidth(std::string_view text) {
  int width = 0;
  while (!text.empty()) width += NextGlyph(&text).width + 1;
  return width;
}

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
             (kTitleBar - kTextHeight) / 2 + 1, TitleOf(window), colors.text);
  for (auto part : {WindowPart::kClose, WindowPart::kIconify, WindowPart::kNextDisplay, WindowPart::kDepth,
                    WindowPart::kSizeGadget})
    DrawGadget(canvas, window, part, colors);
  Damage(window->home, window->Box());
}
}  // namespace morphos
