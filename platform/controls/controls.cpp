// Layout, buttons, texts and the scroll bar.
#include "platform/controls/controls.h"

#include <algorithm>

#include "platform/controls/look.h"

// Lays out and draws the simpler controls. Layout takes two passes: Wish asks how large a part
// would like to be at a given width, then Place hands down the final areas, which Draw and the
// mouse methods rely on. Boxes and button rows pass both on to their parts. A Label wraps its text
// for the width it gets and leaves the position to a Scroller, which counts in lines and turns
// them into pixels for its thumb.
inline namespace morphos {
namespace controls {

// Layout

// How long the parts are in the box's direction.
std::vector<int> Box::Lengths(int width, int length) {
  std::vector<int> lengths;
  int left = length - gap_ * (int(parts_.size()) - 1), shares = 0;
  for (Control *part : parts_) {
    // In a row, each part is offered what the earlier ones left, but at least 1 pixel.
    Size wish = part->Wish(across_ ? std::max(left, 1) : width);
    lengths.push_back(across_ ? wish.width : wish.height);
    left -= lengths.back();
    shares += part->stretch;
  }
  for (size_t i = 0; i < parts_.size(); ++i) {
    int share = parts_[i]->stretch;
    if (!share) continue;
    // Taking each share off the rest loses no pixel to rounding: 100 left for stretches 1 and 2
    // gives 33, then 67. When room is lacking, left is negative and parts shrink, but not below 0;
    // the remainder passes to later ones.
    int more = std::max(left * share / shares, -lengths[i]);
    lengths[i] += more, left -= more, shares -= share;
  }
  return lengths;
}

Size Box::Wish(int width) {
  Size size = {0, 0};
  int along = gap_ * (int(parts_.size()) - 1);
  for (Control *part : parts_) {
    Size wish = part->Wish(across_ ? std::max(width - along, 1) : width);
    along += across_ ? wish.width : wish.height;
    size = {std::max(size.width, wish.width), std::max(size.height, wish.height)};
  }
  return across_ ? Size{along, size.height} : Size{size.width, along};
}

void Box::Place(const Area &area) {
  area_ = area;
  std::vector<int> lengths = Lengths(area.Width(), across_ ? area.Width() : area.Height());
  int at = across_ ? area.left : area.top;
  for (size_t i = 0; i < parts_.size(); ++i) {
    int end = at + lengths[i];
    parts_[i]->Place(across_ ? Area{at, area.top, end, area.bottom} : Area{area.left, at, area.right, end});
    at = end + gap_;
  }
}

void Box::Draw(const Canvas &canvas) {
  for (Control *part : parts_) part->Draw(canvas);
}

constexpr int kButtonGap = 10;

std::vector<ButtonRow::Line> ButtonRow::Lines(int width) {
  std::vector<Line> lines;
  for (size_t i = 0; i < parts_.size(); ++i) {
    int own = parts_[i]->Wish(width).width;
    // The first part of a line is taken even if it is too wide. At width 200, three parts of 76
    // make lines of 162 and 76, since 162 + 10 + 76 is too much.
    if (lines.empty() || lines.back().width + kButtonGap + own > width)
      lines.push_back({i + 1, own});
    else
      lines.back() = {i + 1, lines.back().width + kButtonGap + own};
  }
  return lines;
}

Size ButtonRow::Wish(int width) {
  // Starts one gap short because each line adds one: two lines of 28 make 66. Without parts, the
  // result is raised to 0.
  Size size = {0, -kButtonGap};
  for (const Line &line : Lines(width)) {
    size.width = std::max(size.width, line.width);
    size.height += parts_[0]->Wish(width).height + kButtonGap;
  }
  return {size.width, std::max(size.height, 0)};
}

void ButtonRow::Place(const Area &area) {
  area_ = area;
  int y = area.top;
  size_t i = 0;
  // The lines are broken again for the final width, which may differ from the one in Wish; i runs
  // on from line to line.
  for (const Line &line : Lines(area.Width())) {
    int x = area.left + (area.Width() - line.width) / 2, height = 0;
    for (; i < line.end; ++i) {
      Size wish = parts_[i]->Wish(area.Width());
      parts_[i]->Place({x, y, x + wish.width, y + wish.height});
      x += wish.width + kButtonGap, height = wish.height;
    }
    y += height + kButtonGap;
  }
}

void ButtonRow::Draw(const Canvas &canvas) {
  for (Control *part : parts_) part->Draw(canvas);
}

// Buttons

Size Button::Wish(int width) { return {std::min(std::max(StringWidth(text) + 28, 76), width), kTextHeight + 10}; }

void Button::Draw(const Canvas &canvas) {
  FillArea(canvas, area_, is_down_ ? kPressed : kFace);
  uint32_t edge = marked ? kChosen : kPale;
  DrawFrame(canvas, area_, edge, edge);
  Area inner = {area_.left + 1, area_.top + 1, area_.right - 1, area_.bottom - 1};
  if (marked) DrawFrame(canvas, inner, edge, edge);
  if (focus) {
    Area ring = {area_.left + 4, area_.top + 4, area_.right - 4, area_.bottom - 4};
    DrawFrame(canvas, ring, kChosenPale, kChosenPale);
  }
  std::string label = ShortenString(text, area_.Width() - 12);
  int x = (area_.left + area_.right - StringWidth(label)) / 2, y = (area_.top + area_.bottom - kTextHeight) / 2;
  // Clipped to the inner area so that the label can't paint over the frame.
  DrawString({canvas.bitmap, Intersect(canvas.clip, inner)}, x, y, label, kInk);
}

bool Button::Key(const KeyPress &key) {
  if (key.character != ' ') return false;
  if (on_press) on_press();
  return true;
}

void Button::Release(int x, int y) {
  // Comes before on_press, which may open another dialog and wait; the button would look pressed
  // all the while. Letting go outside cancels the press.
  is_down_ = false;
  if (Contains(x, y) && on_press) on_press();
}

// Scrolling

void Scroller::Set(const Area &area, int all, int seen) {
  area_ = area, all_ = all, seen_ = std::max(seen, 1);
  // Brings the position back into range when there are fewer lines now or more of them fit.
  MoveTo(first_);
}

bool Scroller::MoveTo(int first) {
  int former = first_;
  first_ = std::clamp(first, 0, std::max(all_ - seen_, 0));
  return first_ != former;
}

void Scroller::Reveal(int line) {
  if (line < first_) MoveTo(line);
  if (line >= first_ + seen_) MoveTo(line - seen_ + 1);
}

Area Scroller::Thumb() const {
  // In proportion to what is seen, but at least 16 pixels if the bar has them. With 200 pixels and
  // 10 of 100 lines seen, it is 20 high and its top moves by 0 to 180.
  int room = area_.Height(), height = std::max(int(int64_t{room} * seen_ / std::max(all_, 1)), std::min(room, 16));
  int top = area_.top + int(int64_t{room - height} * first_ / std::max(all_ - seen_, 1));
  return {area_.left, top, area_.right, top + height};
}

void Scroller::Draw(const Canvas &canvas) const {
  if (!IsNeeded()) return;
  FillArea(canvas, area_, kBar);
  Area thumb = Thumb();
  FillArea(canvas, {thumb.left + 2, thumb.top + 1, thumb.right - 2, thumb.bottom - 1}, kPale);
}

bool Scroller::Press(int x, int y) {
  if (!IsNeeded() || x < area_.left || x >= area_.right || y < area_.top || y >= area_.bottom) return false;
  Area thumb = Thumb();
  if (y < thumb.top) MoveTo(first_ - seen_);
  // Compares with the thumb from before the move, so a press pages once at most.
  if (y >= thumb.bottom) MoveTo(first_ + seen_);
  // Measured after paging, so that a drag goes on from where the thumb is now.
  grip_ = y - Thumb().top;
  return true;
}

void Scroller::Drag(int y) {
  int way = area_.Height() - Thumb().Height();
  if (way > 0) MoveTo(int((int64_t{y - grip_ - area_.top} * (all_ - seen_) + way / 2) / way));
}

// Texts

void Label::SetText(std::string text) {
  text_ = std::move(text);
  // No width matches -1, so the next Wrap can't keep the old text's lines. Placing again also
  // tells the scroller their new number.
  wrapped_ = -1;
  if (!area_.IsEmpty()) Place(area_);
}

void Label::Wrap(int width) {
  if (wrapped_ == width) return;
  lines_ = WrapString(text_, width);
  wrapped_ = width;
}

Size Label::Wish(int width) {
  // This replaces the lines that Draw uses, so Place has to follow before the next Draw.
  Wrap(width);
  Size size = {0, int(lines_.size()) * kLineHeight};
  for (std::string_view line : lines_) size.width = std::max(size.width, StringWidth(line));
  return size;
}

void Label::Place(const Area &area) {
  area_ = area;
  int seen = area.Height() / kLineHeight;
  Wrap(area.Width());
  // The bar takes room only when the text is too long at full width; then it is wrapped again, at
  // 280 instead of 300.
  if (int(lines_.size()) > seen) Wrap(std::max(area.Width() - Scroller::kWidth - 6, 1));
  scroller_.Set({area.right - Scroller::kWidth, area.top, area.right, area.bottom}, int(lines_.size()), seen);
}

int Label::LeftOf(std::string_view line) const {
  if (!BeginsOnTheRight(line)) return area_.left;
  return area_.right - (scroller_.IsNeeded() ? Scroller::kWidth + 6 : 0) - StringWidth(line);
}

void Label::Draw(const Canvas &canvas) {
  Canvas inside = {canvas.bitmap, Intersect(canvas.clip, area_)};
  int y = area_.top + kLineGap;
  if (lines_.size() == 1) y = (area_.top + area_.bottom - kTextHeight) / 2;  // stands beside a control
  int end = std::min(scroller_.first() + scroller_.seen(), int(lines_.size()));
  for (int i = scroller_.first(); i < end; ++i, y += kLineHeight)
    DrawString(inside, LeftOf(lines_[size_t(i)]), y, lines_[size_t(i)], kInk);
  scroller_.Draw(canvas);
  if (focus && scroller_.IsNeeded())
    DrawFrame(canvas, {area_.right - Scroller::kWidth, area_.top, area_.right, area_.bottom}, kChosen, kChosen);
}

bool Label::Key(const KeyPress &key) {
  if (!scroller_.IsNeeded()) return false;
  // A page is one line less than what is seen, so one line stays in view.
  int first = scroller_.first(), page = std::max(scroller_.seen() - 1, 1);
  switch (key.code) {
    // The comma drops MoveTo's result: these keys count as used even at the end of the text.
    case kUp:
      return scroller_.MoveTo(first - 1), true;
    case kDown:
      return scroller_.MoveTo(first + 1), true;
    case kPageUp:
      return scroller_.MoveTo(first - page), true;
    case kPageDown:
      return scroller_.MoveTo(first + page), true;
    case kHome:
      return scroller_.MoveTo(0), true;
    case kEnd:
      return scroller_.MoveTo(int(lines_.size())), true;
  }
  return false;
}

void Label::Drag(int, int y) {
  // Drags count only if the press was on the bar.
  if (is_scrolling_) scroller_.Drag(y);
}
}  // namespace controls
}  // namespace morphos
