// A dialog's window is one like those of programs, and the dialog reads its messages.
#include <algorithm>
#include <utility>

#include <proto/input.h>

#include "platform/controls/controls.h"
#include "platform/controls/look.h"
#include "platform/exec/inside.h"
#include "platform/intuition/intuition_p.h"

inline namespace morphos {
namespace controls {
namespace {
constexpr uint16_t kShift = IEQUALIFIER_LSHIFT | IEQUALIFIER_RSHIFT,
                   kCommand = IEQUALIFIER_CONTROL | IEQUALIFIER_LCOMMAND | IEQUALIFIER_RCOMMAND;

// Kept in the order of opening: Open appends and the destructor takes out. Close relies on that
// order to find the dialogs that were opened after one.
auto &open_dialogs = *new std::vector<Dialog *>;  // within a Change
// Run compares this before and after a message to learn whether a handler opened another dialog
// meanwhile. Being per thread, dialogs of other threads don't count.
thread_local int dialogs_shown = 0;               // by this thread, ever

// The content gets what is left after 14 pixels on each side, which is why Open adds 28 to the
// size that the content wishes for.
Area Inset(const Area &area) {
  return {area.left + kMargin, area.top + kMargin, area.right - kMargin, area.bottom - kMargin};
}

// The window may be gone: programs close theirs when they like.
ScreenRecord *ScreenFor(const Window *window) {
  // Compares addresses only and never looks into the window, so a pointer to a closed one does no
  // harm.
  for (auto *monitor : TheDesk().monitors)
    for (auto *screen : monitor->screens)
      for (auto *each : screen->windows)
        if (each == window) return screen;
  // No window matched, so the first screen of the first monitor serves. With no screen at all the
  // result is null and Open fails.
  const auto &screens = MonitorNumber(0)->screens;
  return screens.empty() ? nullptr : screens.front();
}

// Narrow texts read well, so it becomes wider only where that makes it fit.
Size WishOf(Control *content, Size most) {
  Size wish = {0, 0};
  // With most at 764 x 520, a text 600 high at 460 and 480 high at 680 gets 680. If even 764 is
  // too narrow, the second 680 makes that the width to keep, and the height is cut below.
  for (int width : {460, 680, most.width, 680}) {
    wish = content->Wish(std::min(width, most.width));
    if (wish.height <= most.height) break;
  }
  return {std::min(wish.width, most.width), std::min(wish.height, most.height)};
}
}  // namespace

// Undoes Open in reverse order, within one Change, so that Close never meets a dialog whose window
// is gone. After an Open that failed there is nothing to undo.
Dialog::~Dialog() {
  if (!window_) return;
  Change change;
  std::erase(open_dialogs, this);
  SetWishes(Record(window_), 0);
  RemoveWindow(Record(window_));
}

bool Dialog::Open(const Options &options) {
  title_ = options.title;
  // Counted before anything can fail, so a dialog behind this one drops its waiting input even if
  // this one doesn't open.
  ++dialogs_shown;
  constexpr int kBorders = 8, kBars = 52;  // left and right; the screen's title and the window's, and its bottom
  Change change;
  ScreenRecord *screen = ScreenFor(options.parent);
  if (!screen) return false;
  Size most = {screen->Width - kBorders - 2 * kMargin, screen->Height - kBars - 2 * kMargin};
  Size size = WishOf(content_, most);
  int width = options.width ? options.width : size.width + 2 * kMargin;
  int height = options.height ? options.height : size.height + 2 * kMargin;
  // The title may widen the dialog beyond its content, but only up to most.width. On a screen 800
  // wide, content of 460 gives 488, and a title of 600 pixels makes it 660.
  width = std::min(std::max(width, std::min(StringWidth(title_) + 60, most.width)), screen->Width - kBorders);
  height = std::min(height, screen->Height - kBars);
  int x = std::max((screen->Width - width - kBorders) / 2, 0), y = std::max((screen->Height - height) / 2 - 10, 19);
  uint32_t flags = WFLG_DRAGBAR | WFLG_DEPTHGADGET | WFLG_REPORTMOUSE | WFLG_RMBTRAP;
  if (options.resizable) flags |= WFLG_SIZEGADGET;
  if (options.closable) flags |= WFLG_CLOSEGADGET;
  WindowRecord *window = AddWindow({.screen = screen,
                                    .inner = {x, y, x + width, y + height},
                                    .flags = flags,
                                    .title = title_.c_str(),
                                    .on_top = true});
  if (!window) return false;
  if (!SetWishes(window, IDCMP_RAWKEY | IDCMP_MOUSEBUTTONS | IDCMP_MOUSEMOVE | IDCMP_NEWSIZE | IDCMP_CLOSEWINDOW)) {
    // window_ isn't set yet, so the destructor would not remove this window.
    RemoveWindow(window);
    return false;
  }
  // A dialog that opens smaller than 240 x 160 takes its own size as the minimum, so it never
  // starts below it.
  window->min_width = std::min(240, int{window->Width}), window->min_height = std::min(160, int{window->Height});
  window_ = window;
  task_ = FindTask(nullptr);
  open_dialogs.push_back(this);
  if (!focus_) Focus(1);
  Draw();
  Activate(window);
  return true;
}

// Under pixels_lock.
void Dialog::Draw() {
  WindowRecord *window = Record(window_);
  Area inner = window->Inner();
  // Lays the content out again only when the inner area has another right or bottom edge than at
  // the last drawing.
  if (inner.right != placed_.right || inner.bottom != placed_.bottom) content_->Place(Inset(placed_ = inner));
  Canvas canvas = {window->port.BitMap, inner};
  FillArea(canvas, inner, kPaper);
  // Focus and mark are worked out anew for each drawing, so code that changes focus_ needn't
  // update the controls.
  const Button *marked = MarkedButton();
  for (Control *control : Chain()) {
    control->focus = control == focus_;
    if (auto *button = dynamic_cast<Button *>(control)) button->marked = button == marked;
  }
  content_->Draw(canvas);
  Damage(window->home, Move(inner, window->LeftEdge, window->TopEdge));
}

void Dialog::Redraw() {
  if (!window_) return;
  std::lock_guard lock(pixels_lock);
  Draw();
}

// Handles the messages that wait, then draws once for all of them, then lets on_idle work, and
// sleeps only when that has nothing left to do. Ends when a handler sets the answer or there is no
// window.
int Dialog::Run() {
  bool changed = true, busy = true;
  while (window_ && !ended_) {
    auto *message = static_cast<IntuiMessage *>(GetMsg(window_->UserPort));
    if (message) {
      int shown = dialogs_shown;
      Take(*message);
      // Replied to only after Take, which still reads from the message.
      ReplyMsg(message);
      if (shown != dialogs_shown) DropInput();
      // Any message leads to a new drawing, so Take needs no case for IDCMP_NEWSIZE. It also gives
      // on_idle another chance after it had returned false.
      changed = busy = true;
      continue;
    }
    if (changed) Redraw();
    changed = busy = busy && on_idle && on_idle();
    ++questions;
    if (!busy) WaitPort(window_->UserPort);
    --questions;
  }
  return answer_;
}

// What the user did to this dialog while it couldn't answer, since another one was in front of it.
void Dialog::DropInput() {
  while (auto *message = static_cast<IntuiMessage *>(GetMsg(window_->UserPort))) {
    // A wish to close still counts, otherwise Close and CloseAll would be lost on a dialog that
    // was behind another.
    if (message->Class == IDCMP_CLOSEWINDOW) End(kClosed);
    ReplyMsg(message);
  }
  // The release of the mouse button may be among the dropped messages, so nothing may stay held.
  held_ = nullptr;
}

// Also closes what the same task opened after this dialog, since the Run of those has to return
// before this one's can go on. With A, B of one task and C of another, closing A sends to A and B.
void Dialog::Close() {
  Change change;
  for (auto each = std::find(open_dialogs.begin(), open_dialogs.end(), this); each != open_dialogs.end(); ++each) {
    if ((*each)->task_ == task_) Send(Record((*each)->window_), IDCMP_CLOSEWINDOW);
  }
}

void Dialog::CloseAll() {
  for (Dialog *dialog : open_dialogs) Send(Record(dialog->window_), IDCMP_CLOSEWINDOW);
}

// Goes down depth first. A control with parts isn't listed itself, so only the innermost ones get
// focus, clicks and the wheel.
static void Collect(Control *control, std::vector<Control *> *leaves) {
  std::vector<Control *> parts = control->Parts();
  if (parts.empty()) leaves->push_back(control);
  for (Control *part : parts) Collect(part, leaves);
}

// All controls, in the order of the layout.
std::vector<Control *> Dialog::Chain() {
  std::vector<Control *> chain;
  Collect(content_, &chain);
  return chain;
}

Control *Dialog::Under(int x, int y) {
  for (Control *control : Chain())
    if (control->Contains(x, y)) return control;
  return nullptr;
}

// To the next control that takes it, or with -1 the one before.
void Dialog::Focus(int step) {
  std::vector<Control *> chain = Chain();
  // The focused control stays in the list even if it takes no focus now, so that the step starts
  // from its place.
  std::erase_if(chain, [this](Control *control) { return control != focus_ && !control->TakesFocus(); });
  if (chain.empty()) return;
  auto place = std::find(chain.begin(), chain.end(), focus_);
  // Without a focused control, a step forward begins at the first and a step back at the last. Of
  // three, -1 from place 0 gives (0 + 3 - 1) % 3 = 2.
  size_t count = chain.size(), now = place == chain.end() ? (step > 0 ? count - 1 : 0) : size_t(place - chain.begin());
  focus_ = chain[(now + count + size_t(step)) % count];
}

Button *Dialog::MarkedButton() const {
  auto *button = dynamic_cast<Button *>(focus_);
  return button ? button : enter_;
}

void Dialog::Take(const IntuiMessage &message) {
  switch (message.Class) {
    case IDCMP_CLOSEWINDOW:
      return End(kClosed);
    case IDCMP_RAWKEY: {
      constexpr uint8_t kWheelUp = 0x7A, kWheelDown = 0x7B, kReleased = 0x80;
      auto code = uint8_t(message.Code);
      if (code & kReleased) return;
      if (code != kWheelUp && code != kWheelDown)
        return TakeKey({code, MessageCharacter(&message), bool(message.Qualifier & kShift),
                        bool(message.Qualifier & kCommand), bool(message.Qualifier & IEQUALIFIER_REPEAT)});
      if (Control *control = Under(message.MouseX, message.MouseY)) control->Wheel(code == kWheelUp ? 1 : -1);
      return;
    }
    case IDCMP_MOUSEBUTTONS:
      return TakeButton(message);
    case IDCMP_MOUSEMOVE:
      if (held_) held_->Drag(message.MouseX, message.MouseY);
      return;
  }
}

// The order decides who gets a key: Tab moves the focus, then comes the focused control, then the
// buttons for Return and Escape, then on_key, and last the arrows and labels. A control that
// returns false from Key lets it pass on.
void Dialog::TakeKey(const KeyPress &key) {
  if (key.code == kTab) return Focus(key.shift ? -1 : 1);
  // One that is still held since the last question must not answer this one.
  const bool presses = key.code == kReturn || key.code == kEnter || key.code == kEscape ||
                       (key.character == ' ' && dynamic_cast<Button *>(focus_));
  if (presses && key.repeats) return;
  if (focus_ && focus_->Key(key)) return;
  auto press = [](const Button *button) {
    if (button && button->on_press) button->on_press();
  };
  if (key.code == kReturn || key.code == kEnter) return press(MarkedButton());
  if (key.code == kEscape) return escape_ ? press(escape_) : End(kClosed);
  if (on_key && on_key(key)) return;
  bool on_button = dynamic_cast<Button *>(focus_);
  if (on_button && (key.code == kLeft || key.code == kRight)) return Focus(key.code == kRight ? 1 : -1);
  for (Control *control : Chain())
    if (on_button && dynamic_cast<Label *>(control) && control->Key(key)) return;
}

void Dialog::TakeButton(const IntuiMessage &message) {
  constexpr int64_t kDoubleClick = 500'000;
  constexpr int kNear = 4;
  int x = message.MouseX, y = message.MouseY;
  // Cleared before Release runs, so whatever that sets off finds nothing held.
  if (message.Code == SELECTUP && held_) return std::exchange(held_, nullptr)->Release(x, y);
  if (message.Code != SELECTDOWN) return;
  int64_t time = message.Seconds * int64_t{1'000'000} + message.Micros;
  bool again = time - clicked_at_ < kDoubleClick && abs(x - click_x_) <= kNear && abs(y - click_y_) <= kNear;
  // Goes 1, 2, 1, 2 for fast clicks at one place, so a third one begins a new pair.
  clicks_ = again ? clicks_ % 2 + 1 : 1;
  clicked_at_ = time, click_x_ = x, click_y_ = y;
  held_ = Under(x, y);
  if (!held_) return;
  // The focus moves before Press, so handlers called from there already see the new one.
  if (held_->TakesFocus()) focus_ = held_;
  held_->Press({x, y, clicks_, bool(message.Qualifier & kShift), bool(message.Qualifier & kCommand)});
}
}  // namespace controls
}  // namespace morphos
