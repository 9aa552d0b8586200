/*
 * Shows lines of text in columns and lets the user move through, select and open them by keys,
 * typed letters or mouse. Keys and clicks on lines mostly end in MoveTo, which sets the current
 * line, scrolls to it and rebuilds the selection from the anchor. SetLines, SetCurrent and Select
 * change the list without calling on_change, while the user's changes call it. The scroller must
 * know the area and the number of lines before anything is drawn or revealed, so Measure comes
 * first there.
 */
#include <algorithm>
#include <chrono>

#include "platform/charsets/inside.h"
#include "platform/controls/controls.h"
#include "platform/controls/look.h"

inline namespace morphos {
namespace controls {
namespace {
constexpr int kCellInset = 6;

int64_t Milliseconds() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

// Small letters for the capital ones of Latin, Greek and Cyrillic.
uint32_t Fold(uint32_t c) {
  // 0xD7 is the multiplication sign and has no small form.
  if ((c >= 'A' && c <= 'Z') || (c >= 0xC0 && c <= 0xDE && c != 0xD7)) return c + 32;
  if ((c >= 0x139 && c <= 0x148) || (c >= 0x179 && c <= 0x17E)) return c + c % 2;  // here the capital ones are odd
  // Here the capital ones are even and the small one follows, so 0x100 becomes 0x101 and 0x101
  // stays.
  if ((c >= 0x100 && c < 0x138) || (c >= 0x14A && c < 0x178)) return c | 1;
  if ((c >= 0x391 && c <= 0x3AB) || (c >= 0x410 && c <= 0x42F)) return c + 32;
  return c >= 0x400 && c <= 0x40F ? c + 80 : c;
}

// Compares letter by letter, not by bytes, as a capital and its small form may differ in length.
// An empty start fits any text.
bool BeginsWith(std::string_view text, std::string_view start) {
  while (!start.empty())
    if (text.empty() || Fold(NextUtf8(&text)) != Fold(NextUtf8(&start))) return false;
  return true;
}
}  // namespace

void List::SetLines(std::vector<Line> lines) {
  lines_ = std::move(lines);
  // -1 stands for no current line, and only an empty list has it here. The selection is whatever
  // the new lines bring along.
  current_ = lines_.empty() ? -1 : 0;
  anchor_ = 0;
  typed_.clear();
  scroller_.MoveTo(0);
  Measure();
}

void List::SetCurrent(int line) {
  Measure();
  MoveTo(line, false, false);
}

void List::Select(int line, bool selected) {
  if (line >= 0 && line < int(lines_.size())) lines_[size_t(line)].selected = selected;
}

std::vector<int> List::Selection() const {
  std::vector<int> selection;
  for (size_t i = 0; i < lines_.size(); ++i)
    if (lines_[i].selected) selection.push_back(int(i));
  return selection;
}

int List::HeadingHeight() const {
  auto has_text = [](const Heading &heading) { return !heading.text.empty(); };
  return std::any_of(headings_.begin(), headings_.end(), has_text) ? kLineHeight + 2 : 0;
}

Area List::LinesArea() const {
  // The bar takes room from the lines only when it is needed, so the columns may change width with
  // the number of lines.
  int bar = scroller_.IsNeeded() ? Scroller::kWidth : 0;
  return {area_.left + 1, area_.top + 1 + HeadingHeight(), area_.right - 1 - bar, area_.bottom - 1};
}

void List::Measure() {
  Area bar = {area_.right - 1 - Scroller::kWidth, area_.top + 1 + HeadingHeight(), area_.right - 1, area_.bottom - 1};
  // Only whole lines count as seen: a list 200 high with headings leaves 178 pixels, which is 9
  // lines.
  scroller_.Set(bar, int(lines_.size()), bar.Height() / kLineHeight);
}

void List::Place(const Area &area) {
  area_ = area;
  Measure();
  if (current_ >= 0) scroller_.Reveal(current_);
}

std::vector<Area> List::ColumnAreas() const {
  Area area = LinesArea();
  int left = area.Width(), open = 0;
  // Headings of width 0 share what the fixed ones leave. With 300 pixels and widths of 100, 0 and
  // 0, the open ones get 100 each.
  for (const Heading &heading : headings_) left -= heading.width, open += !heading.width;
  std::vector<Area> columns;
  int x = area.left;
  for (const Heading &heading : headings_) {
    // open is at least 1 whenever it divides, since this heading has no width itself.
    int width = heading.width ? heading.width : std::max(left / open, 40);
    columns.push_back({x, area.top, std::min(x + width, area.right), area.bottom});
    x += width;
  }
  return columns;
}

static void DrawCell(const Canvas &canvas, const Area &cell, std::string_view text, bool to_the_right, uint32_t ink,
                     bool strong) {
  std::string shown = ShortenString(text, cell.Width() - 2 * kCellInset);
  int x = to_the_right ? cell.right - kCellInset - StringWidth(shown) : cell.left + kCellInset;
  Canvas inside = {canvas.bitmap, Intersect(canvas.clip, cell)};
  DrawString(inside, x, cell.top + kLineGap, shown, ink);
  // Drawn again one pixel to the right, which makes the letters look bold.
  if (strong) DrawString(inside, x + 1, cell.top + kLineGap, shown, ink);
}

void List::DrawLine(const Canvas &canvas, int number, int y, const std::vector<Area> &columns) {
  const Line &line = lines_[size_t(number)];
  Area area = LinesArea();
  area.top = y, area.bottom = y + kLineHeight;
  if (line.selected) FillArea(canvas, area, focus ? kChosen : kChosenPale);
  // On a selected line the frame has the color of the filling, so it shows only where the current
  // line isn't selected, as after moving with the command key.
  if (number == current_ && focus) DrawFrame(canvas, area, kChosen, kChosen);
  uint32_t ink = line.selected && focus ? kSheet : kInk;
  for (size_t i = 0; i < columns.size() && i < line.cells.size(); ++i)
    DrawCell(canvas, {columns[i].left, y, columns[i].right, y + kLineHeight}, line.cells[i], headings_[i].to_the_right,
             ink, line.strong && !i);
}

void List::Draw(const Canvas &canvas) {
  Measure();
  FillArea(canvas, area_, kSheet);
  std::vector<Area> columns = ColumnAreas();
  if (int height = HeadingHeight()) {
    FillArea(canvas, {area_.left, area_.top, area_.right, area_.top + height}, kBar);
    for (size_t i = 0; i < columns.size(); ++i)
      DrawCell(canvas, {columns[i].left, area_.top + 1, columns[i].right, area_.top + height}, headings_[i].text,
               headings_[i].to_the_right, kInk, false);
  }
  Area area = LinesArea();
  Canvas inside = {canvas.bitmap, Intersect(canvas.clip, area)};
  int y = area.top;
  // Goes on while any part of a line is visible, so the last one may be cut off by the clip.
  for (int i = scroller_.first(); i < int(lines_.size()) && y < area.bottom; ++i, y += kLineHeight)
    DrawLine(inside, i, y, columns);
  scroller_.Draw(canvas);
  DrawFrame(canvas, area_, focus ? kChosen : kPale, focus ? kChosen : kPale);
}

// extend: selects all from where the selection began. keep: changes no selection.
void List::MoveTo(int line, bool extend, bool keep) {
  if (lines_.empty()) return;
  current_ = std::clamp(line, 0, int(lines_.size()) - 1);
  scroller_.Reveal(current_);
  extend &= multiple_;
  // Only the current line moves. The anchor stays too, so a later extend still begins where the
  // selection did.
  if (keep && multiple_) return;
  for (Line &each : lines_) each.selected = false;
  if (!extend) anchor_ = current_;
  anchor_ = std::min(anchor_, int(lines_.size()) - 1);
  for (int i = std::min(anchor_, current_); i <= std::max(anchor_, current_); ++i) lines_[size_t(i)].selected = true;
}

bool List::Key(const KeyPress &key) {
  // A page is one line less than is seen, so one line stays in view for orientation.
  int page = std::max(scroller_.seen() - 1, 1), line = current_;
  switch (key.code) {
    case kUp:
      line -= 1;
      break;
    case kDown:
      line += 1;
      break;
    case kPageUp:
      line -= page;
      break;
    case kPageDown:
      line += page;
      break;
    case kHome:
      line = 0;
      break;
    case kEnd:
      line = int(lines_.size()) - 1;
      break;
    case kReturn:
    case kEnter:
      // Not taken, so the dialog can press its marked button instead.
      if (!on_open || current_ < 0) return false;
      return on_open(), true;
    default:
      if (multiple_ && key.IsCommand('a')) {
        for (Line &each : lines_) each.selected = true;
        break;
      }
      if (key.command || key.character < ' ' || key.character == 0x7F) return false;
      return Type(key.character);
  }
  // After selecting all, line is still current_, so MoveTo is skipped and can't undo the
  // selection. Steps beyond the ends are clamped there.
  if (line != current_) MoveTo(line, key.shift, key.command);
  if (on_change) on_change();
  return true;
}

int List::FindTyped() const {
  std::string_view rest = typed_;
  NextUtf8(&rest);
  // With Adam, Anna and Bert and the cursor on Adam, "a" finds Anna, and "an" starts from Anna and
  // stays there. The search wraps around, so it may end at the current line again.
  int count = int(lines_.size()), start = std::max(current_, 0) + rest.empty();  // one letter goes on to the next line
  for (int i = 0; i < count; ++i) {
    int line = (start + i) % count;
    const auto &cells = lines_[size_t(line)].cells;
    if (!cells.empty() && BeginsWith(cells[0], typed_)) return line;
  }
  return -1;
}

bool List::Type(uint32_t character) {
  constexpr int64_t kPause = 1000;
  int64_t now = Milliseconds();
  // After a pause of more than a second the letters begin a new word.
  if (now - typed_at_ > kPause) typed_.clear();
  // A space within a word belongs to it. As the first character it turns the selection of the
  // current line over, or is left to the dialog if only one line can be chosen.
  if (character == ' ' && typed_.empty()) {
    if (!multiple_ || current_ < 0) return false;
    lines_[size_t(current_)].selected ^= true;
    anchor_ = current_;
  } else {
    typed_at_ = now;
    typed_ += EncodeUtf8(character);
    int line = on_type ? on_type(typed_) : FindTyped();
    // The key counts as used though nothing fits. The letter stays in typed_, so the next ones are
    // added to it until the pause.
    if (line < 0) return true;
    MoveTo(line, false, false);
  }
  if (on_change) on_change();
  return true;
}

void List::Press(const Click &click) {
  grip_ = Grip::kNothing;
  if (scroller_.Press(click.x, click.y)) {
    grip_ = Grip::kScroller;
    return;
  }
  Area area = LinesArea();
  if (click.y < area.top) {
    std::vector<Area> columns = ColumnAreas();
    for (size_t i = 0; i < columns.size(); ++i)
      if (click.x >= columns[i].left && click.x < columns[i].right && on_heading) return on_heading(int(i));
    return;
  }
  int line = scroller_.first() + (click.y - area.top) / kLineHeight;
  if (line >= int(lines_.size())) return;
  // The first click made this line the current one. If the second hits another line, it only
  // selects that.
  if (click.count > 1 && line == current_ && !click.shift && !click.command) {
    if (on_open) on_open();
    return;
  }
  MoveTo(line, click.shift, click.command);
  if (click.command && multiple_) {
    // The grip stays at kNothing, so dragging on from here doesn't replace a selection put
    // together line by line.
    lines_[size_t(line)].selected ^= true;
    anchor_ = line;
  } else {
    grip_ = Grip::kLines;
  }
  if (on_change) on_change();
}

void List::Drag(int, int y) {
  if (grip_ == Grip::kScroller) scroller_.Drag(y);
  if (grip_ != Grip::kLines || lines_.empty()) return;
  Area area = LinesArea();
  int line = scroller_.first() + (y < area.top ? -1 : (y - area.top) / kLineHeight);
  line = std::clamp(line, 0, int(lines_.size()) - 1);
  if (line == current_) return;
  MoveTo(line, true, false);
  if (on_change) on_change();
}

bool List::Wheel(int steps) {
  // Moves the view by three lines a step, positive steps upwards. Current line and selection stay.
  scroller_.MoveTo(scroller_.first() - 3 * steps);
  return true;
}
}  // namespace controls
}  // namespace morphos
