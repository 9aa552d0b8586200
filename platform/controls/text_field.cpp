/*
 * Edits one line of UTF-8 text with a cursor, a selection and sideways scrolling. cursor_ and
 * anchor_ are byte offsets into text_, and the selection is what lies between them, in either
 * order. Keys and clicks move them through Move or Select, and changes of the text go through
 * Insert and Remove. Draw adjusts scroll_ so that the cursor is visible, and At uses the same
 * value to turn a click into an offset.
 */
#include <algorithm>

#include "platform/charsets/inside.h"
#include "platform/controls/controls.h"
#include "platform/controls/look.h"

inline namespace morphos {
namespace controls {
namespace {
constexpr int kInset = 5;

bool IsText(uint32_t character) { return character >= ' ' && (character < 0x7F || character >= 0xA0); }

// Where a cursor stands that is before this byte, or behind the last one.
int CursorIn(const std::vector<PlacedLetter> &letters, size_t place) {
  for (const PlacedLetter &letter : letters)
    if (letter.start >= place) return letter.leftwards ? letter.right : letter.left;
  if (letters.empty()) return 0;
  return letters.back().leftwards ? letters.back().left : letters.back().right;
}
}  // namespace

void TextField::SetText(std::string text) {
  text_ = std::move(text);
  // Both at the end, so nothing is selected and typing goes on behind the text. on_change isn't
  // called.
  cursor_ = anchor_ = text_.size();
}

void TextField::Select(size_t from, size_t to) {
  anchor_ = std::min(from, text_.size());
  cursor_ = std::min(to, text_.size());
}

std::string TextField::Selection() const {
  return text_.substr(std::min(cursor_, anchor_), std::max(cursor_, anchor_) - std::min(cursor_, anchor_));
}

void TextField::Changed() {
  if (on_change) on_change();
}

void TextField::Remove(size_t from, size_t to) {
  // Leaves on_change to the caller, so that Insert reports a replaced selection once and not
  // twice.
  text_.erase(from, to - from);
  cursor_ = anchor_ = from;
}

void TextField::Insert(std::string_view text) {
  std::string kept;
  while (!text.empty()) {
    std::string_view rest = text;
    uint32_t character = NextUtf8(&rest);
    // Line breaks, tabs and other control characters are left out, which keeps the text to one
    // line. The bytes are copied as they came.
    if (IsText(character)) kept += text.substr(0, text.size() - rest.size());
    text = rest;
  }
  Remove(std::min(cursor_, anchor_), std::max(cursor_, anchor_));
  text_.insert(cursor_, kept);
  cursor_ = anchor_ = cursor_ + kept.size();
  Changed();
}

// An accent of its own belongs to the letter before it.
size_t TextField::After(size_t place) const {
  std::string_view rest = std::string_view(text_).substr(place);
  if (rest.empty()) return place;
  NextUtf8(&rest);
  while (!rest.empty()) {
    std::string_view next = rest;
    NextUtf8(&next);
    // A character without width is passed over with the letter it follows. For "e" and a combining
    // accent of two bytes, After(0) is 3, so the cursor can't stop between them.
    if (StringWidth(rest.substr(0, rest.size() - next.size()))) break;
    rest = next;
  }
  return text_.size() - rest.size();
}

size_t TextField::Before(size_t place) const {
  size_t before = 0;
  // Walks from the start, since only After knows which characters belong together. At place 0 the
  // loop doesn't run and the result is 0.
  for (size_t next = After(0); next < place; next = After(next)) before = next;
  return before;
}

// Skips spaces first, then the word: in "one two" it goes from 7 to 4 and from there to 0. Looking
// at single bytes is fine, as a space is never part of a longer UTF-8 character.
size_t TextField::WordBefore(size_t place) const {
  while (place && text_[place - 1] == ' ') --place;
  while (place && text_[place - 1] != ' ') --place;
  return place;
}

size_t TextField::WordAfter(size_t place) const {
  while (place < text_.size() && text_[place] != ' ') ++place;
  while (place < text_.size() && text_[place] == ' ') ++place;
  return place;
}

size_t TextField::At(int x) const {
  // From window to text coordinates, the reverse of what Draw does with left.
  x += scroll_ - area_.left - kInset;
  std::vector<PlacedLetter> letters = PlaceLetters(text_);
  size_t nearest = 0;
  int least = std::abs(CursorIn(letters, 0) - x);
  // Tries all places, because positions needn't grow with the offset when letters run leftwards.
  // Of two equally near ones the later wins.
  for (size_t place = 0; place < text_.size();) {
    place = After(place);
    int distance = std::abs(CursorIn(letters, place) - x);
    if (distance <= least) least = distance, nearest = place;
  }
  return nearest;
}

void TextField::Move(size_t place, bool selecting) {
  cursor_ = place;
  if (!selecting) anchor_ = place;
}

void TextField::Press(const Click &click) {
  if (click.count > 1) return Select(0, text_.size());
  // With shift the anchor stays, so the click extends the selection.
  Move(At(click.x), click.shift);
}

bool TextField::Key(const KeyPress &key) {
  size_t first = std::min(cursor_, anchor_), last = std::max(cursor_, anchor_);
  // With bytes 2 to 5 selected, left goes to 2 and right to 5, wherever the cursor was.
  bool leaves = first != last && !key.shift && !key.command;  // an arrow leaves the selection at its end
  switch (key.code) {
    case kLeft:
      return Move(leaves ? first : key.command ? WordBefore(cursor_) : Before(cursor_), key.shift), true;
    case kRight:
      return Move(leaves ? last : key.command ? WordAfter(cursor_) : After(cursor_), key.shift), true;
    case kHome:
      return Move(0, key.shift), true;
    case kEnd:
      return Move(text_.size(), key.shift), true;
    case kBackspace:
    case kDelete:
      if (first == last && key.code == kBackspace) first = key.command ? WordBefore(cursor_) : Before(cursor_);
      if (first == last && key.code == kDelete) last = key.command ? WordAfter(cursor_) : After(cursor_);
      // Nothing to delete at this end of the text. The key is used up, but on_change isn't called.
      if (first == last) return true;
      return Remove(first, last), Changed(), true;
    case kReturn:
    case kEnter:
      // Without on_return, or if it returns false, the key goes on to the dialog's marked button.
      return on_return && on_return();
  }
  if (key.IsCommand('a')) return Select(0, text_.size()), true;
  if (key.command || !IsText(key.character)) return false;
  return Insert(EncodeUtf8(key.character)), true;
}

void TextField::Draw(const Canvas &canvas) {
  Area field = area_;
  int room = std::max(field.Height() - (kTextHeight + 8), 0) / 2;  // beside higher controls
  field.top += room, field.bottom -= room;
  FillArea(canvas, field, kSheet);
  DrawFrame(canvas, field, focus ? kChosen : kPale, focus ? kChosen : kPale);

  Canvas inside = {canvas.bitmap,
                   Intersect(canvas.clip, {field.left + 2, field.top + 2, field.right - 2, field.bottom - 2})};
  std::vector<PlacedLetter> letters = PlaceLetters(text_);
  int cursor = CursorIn(letters, cursor_), seen = field.Width() - 2 * kInset;
  // With 190 pixels to see and the cursor at 250, scroll_ is at least 61 and at most 250. The one
  // pixel more is for the cursor itself.
  scroll_ = std::clamp(scroll_, std::max(cursor - seen + 1, 0), std::max(cursor, 0));
  // After deleting, the text moves back to the right, so no room stays empty while letters are
  // hidden on the left.
  scroll_ = std::min(scroll_, std::max(StringWidth(text_) - seen + 1, 0));
  int left = field.left + kInset - scroll_, top = field.top + 4;
  for (const PlacedLetter &letter : letters)
    if (letter.start >= std::min(cursor_, anchor_) && letter.start < std::max(cursor_, anchor_))
      FillArea(inside, {left + letter.left, top, left + letter.right, top + kTextHeight}, focus ? kChosenPale : kBar);
  DrawString(inside, left, top, text_, kInk);
  if (focus) FillArea(inside, {left + cursor, top, left + cursor + 1, top + kTextHeight}, kInk);
}
}  // namespace controls
}  // namespace morphos
