// Keyboard and mouse, from the user's desktop or from a test: who gets what, and what the mouse does to windows by
// itself. Any thread.
#include <algorithm>
#include <bitset>
#include <utility>

#include <proto/input.h>

#include "platform/intuition/intuition_p.h"

inline namespace morphos {
namespace {
constexpr uint8_t kUp = 0x80, kFirstQualifierKey = 0x60, kCapsLock = 0x62, kFirstWheelKey = 0x7A;

// What the select button holds since it went down.
enum class Grip { kNothing, kProgram, kGadget, kMove, kSize };
struct Hold {
  Grip grip = Grip::kNothing;
  WindowRecord *window = nullptr;
  WindowPart part = {};
  int x = 0, y = 0;  // from the window's left top, or with kSize from its right bottom
};

// Changes within a Change.
struct Input {
  Hold hold;
  WindowRecord *menu_holder = nullptr, *middle_holder = nullptr;  // who knows that the button is down
  std::bitset<kUp> keys;                                          // held down
};
Input &input = *new Input;
constinit std::atomic<uint16_t> qualifiers = 0;

// Mouse events go to the active window, wherever the pointer is on its screen.
WindowRecord *Receiver() {
  const Desk &desk = TheDesk();
  return desk.active && desk.active->home == desk.pointer_screen ? desk.active : nullptr;
}

bool HasAllEvents(const WindowRecord *window) { return window && TheDesk().obtainer == window; }

void DragHeld() {
  const Desk &desk = TheDesk();
  WindowRecord *window = input.hold.window;
  Area box = window->Box();
  int x = desk.pointer_x - input.hold.x, y = desk.pointer_y - input.hold.y;
  if (input.hold.grip == Grip::kMove) return SetBox(window, Move(box, x - box.left, y - box.top));
  int least = window->BorderTop + window->BorderBottom + 1;
  SetBox(window, {box.left, box.top, std::max(x, box.left + least), std::max(y, box.top + least)});
}

// way: how far the mouse went, which is more than the pointer did at the edge of the screen.
void PointAt(ScreenRecord *screen, int x, int y, int way_x, int way_y) {
  if (!screen) return;
  Desk &desk = TheDesk();
  DamagePointer();
  desk.pointer_screen = screen;
  desk.pointer_x = std::clamp<int>(x, 0, screen->Width - 1);
  desk.pointer_y = std::clamp<int>(y, 0, screen->Height - 1);
  DamagePointer();
  screen->MouseX = int16_t(desk.pointer_x), screen->MouseY = int16_t(desk.pointer_y);
  for (auto *window : screen->windows) UpdateMouse(window);

  if (AreMenusOpen()) return PointAtMenu(desk.pointer_x, desk.pointer_y);
  if (input.hold.grip == Grip::kMove || input.hold.grip == Grip::kSize) return DragHeld();
  WindowRecord *window = Receiver();
  if (!window || !(window->Flags & WFLG_REPORTMOUSE) || !(way_x || way_y)) return;
  Send(window, IDCMP_MOUSEMOVE, {.way_x = way_x, .way_y = way_y});
}

void PointAt(ScreenRecord *screen, int x, int y) {
  const Desk &desk = TheDesk();
  bool same = screen == desk.pointer_screen;
  PointAt(screen, x, y, same ? x - desk.pointer_x : 0, same ? y - desk.pointer_y : 0);
}

void SendButton(WindowRecord *window, uint8_t code) { Send(window, IDCMP_MOUSEBUTTONS, {.code = code}); }

bool IsInside(const Area &area, int x, int y) {
  return x >= area.left && x < area.right && y >= area.top && y < area.bottom;
}

Hold GripAt(WindowRecord *window, int x, int y) {
  for (auto part : {WindowPart::kClose, WindowPart::kIconify, WindowPart::kNextDisplay, WindowPart::kDepth})
    if (IsInside(PartBox(window, part), x, y)) return {Grip::kGadget, window, part};
  if (IsInside(PartBox(window, WindowPart::kSizeGadget), x, y))
    return {Grip::kSize, window, {}, x - window->Width, y - window->Height};
  if (window->Flags & WFLG_DRAGBAR && IsInside(PartBox(window, WindowPart::kTitleBar), x, y))
    return {Grip::kMove, window, {}, x, y};
  return {Grip::kProgram, window};
}

void UseGadget(WindowRecord *window, WindowPart part) {
  switch (part) {
    case WindowPart::kClose:
      return Send(window, IDCMP_CLOSEWINDOW);
    case WindowPart::kIconify:
      return Send(window, IDCMP_GADGETUP, {.address = &window->iconify});
    case WindowPart::kNextDisplay:
      return Send(window, IDCMP_GADGETUP, {.address = &window->jump});
    default:
      return SwapDepth(window);
  }
}

void PressSelect() {
  const Desk &desk = TheDesk();
  WindowRecord *window = Receiver();
  if (HasAllEvents(window)) {
    input.hold = {Grip::kProgram, window};
    return SendButton(window, SELECTDOWN);
  }
  window = desk.pointer_screen ? FindWindowAt(desk.pointer_screen, desk.pointer_x, desk.pointer_y) : nullptr;
  Activate(window);
  if (!window) return;
  input.hold = GripAt(window, window->MouseX, window->MouseY);
  if (input.hold.grip == Grip::kProgram) SendButton(window, SELECTDOWN);
  if (input.hold.grip == Grip::kMove) RaiseWindow(window);
}

void ReleaseSelect() {
  Hold hold = std::exchange(input.hold, {});
  if (hold.grip == Grip::kProgram) return SendButton(hold.window, uint8_t(SELECTUP));
  if (hold.grip != Grip::kGadget) return;
  if (IsInside(PartBox(hold.window, hold.part), hold.window->MouseX, hold.window->MouseY))
    UseGadget(hold.window, hold.part);
}

void PressMenu() {
  WindowRecord *window = Receiver();
  if (!window) return;
  if (!(window->Flags & WFLG_RMBTRAP) && !HasAllEvents(window)) return OpenMenus(window);
  input.menu_holder = window;
  SendButton(window, uint8_t(MENUDOWN));
}

void Button(uint8_t code) {
  switch (code) {
    case SELECTDOWN:
      return PressSelect();
    case SELECTUP:
      return ReleaseSelect();
    case MENUDOWN:
      return PressMenu();
    case MENUUP:
      if (AreMenusOpen()) return CloseMenus();
      return SendButton(std::exchange(input.menu_holder, nullptr), code);
    case MIDDLEDOWN:
      return SendButton(input.middle_holder = Receiver(), code);
    case MIDDLEUP:
      return SendButton(std::exchange(input.middle_holder, nullptr), code);
  }
}

void SetQualifier(uint8_t key, bool down) {
  auto bit = uint16_t(1 << (key - kFirstQualifierKey));
  if (key == kCapsLock)
    qualifiers ^= down ? bit : 0;
  else if (down)
    qualifiers |= bit;
  else
    qualifiers &= uint16_t(~bit);
}

void Key(uint8_t raw_key, uint32_t character) {
  bool down = !(raw_key & kUp);
  uint8_t key = raw_key & ~kUp;
  bool qualifies = key >= kFirstQualifierKey && key < kFirstQualifierKey + 8;
  if (qualifies && (key != kCapsLock || down != input.keys[key])) SetQualifier(key, down);
  bool repeats = down && input.keys[key];
  if (key < kFirstWheelKey) input.keys[key] = down;
  WindowRecord *window = TheDesk().active;
  if (!window) return;
  if (down && qualifiers & IEQUALIFIER_RCOMMAND && PickByKey(window, character)) return;
  Send(window, IDCMP_RAWKEY, {.code = raw_key, .character = character, .repeats = repeats});
}
}  // namespace

void ForgetWindow(WindowRecord *window) {
  if (input.hold.window == window) input.hold = {};
  if (input.menu_holder == window) input.menu_holder = nullptr;
  if (input.middle_holder == window) input.middle_holder = nullptr;
}

void FeedKey(uint8_t raw_key, uint32_t character) {
  Change change;
  Key(raw_key, character);
}

void FeedPointer(int monitor, int x, int y) {
  Change change;
  const auto &screens = MonitorNumber(monitor)->screens;
  if (!screens.empty()) PointAt(screens.front(), x, y);
}

void FeedMotion(int x, int y) {
  Change change;
  const Desk &desk = TheDesk();
  PointAt(desk.pointer_screen, desk.pointer_x + x, desk.pointer_y + y, x, y);
}

void FeedButton(uint8_t code) {
  Change change;
  Button(code);
}

void FeedWheel(int x, int y) {
  Change change;
  auto turn = [](int steps, uint8_t key) {
    for (; steps > 0; --steps) Key(key, 0);
  };
  turn(y, 0x7A), turn(-y, 0x7B), turn(-x, 0x7C), turn(x, 0x7D);
}

void FeedQualifiers(uint16_t state) {
  Change change;
  qualifiers = state;
}

void ReleaseKeys() {
  Change change;
  for (uint8_t key = 0; key < kUp; ++key)
    if (input.keys[key]) Key(key | kUp, 0);
  qualifiers &= IEQUALIFIER_CAPSLOCK;  // some may have been held before the viewer had the focus
  // The user didn't let the buttons go to choose something.
  if (AreMenusOpen()) PointAtMenu(-1, -1);
  if (input.hold.grip == Grip::kGadget) input.hold = {};
  for (uint16_t button : {SELECTUP, MENUUP, MIDDLEUP}) Button(uint8_t(button));
}

uint16_t Qualifiers() { return qualifiers; }

void MovePointer(Screen *screen, int x, int y) {
  Change change;
  ScreenRecord *record = screen ? Record(screen) : TheDesk().pointer_screen;
  if (!record) return;
  PointAt(record, x, y);
  CloseLastMessage();  // programs count the mouse's steps from there
  MonitorRecord *monitor = record->monitor;
  monitor->warped = true, monitor->warp_x = record->MouseX, monitor->warp_y = record->MouseY;
}

bool TakeWarp(int number, int *x, int *y) {
  Change change;
  const Desk &desk = TheDesk();
  MonitorRecord *monitor = MonitorNumber(number);
  if (!std::exchange(monitor->warped, false) || !desk.pointer_screen || desk.pointer_screen->monitor != monitor)
    return false;
  *x = monitor->warp_x, *y = monitor->warp_y;  // the viewer may have fed an older place since
  return true;
}

bool IsPointerCaptured() {
  Change change;
  const WindowRecord *window = Receiver();
  if (!window || window->pointer || window->pointer_type != POINTERTYPE_INVISIBLE) return false;
  bool alone =
      window->Flags & WFLG_BORDERLESS && window->Width == window->home->Width && window->Height == window->home->Height;
  return window->IDCMPFlags & IDCMP_DELTAMOVE && (HasAllEvents(window) || alone);
}

bool FindPointerCage(int monitor, Area *cage) {
  Change change;
  const WindowRecord *window = Receiver();
  if (!HasAllEvents(window) || window->home->monitor->number != monitor) return false;
  Area screen = {0, 0, window->home->Width, window->home->Height};
  *cage = Intersect(Move(window->Inner(), window->LeftEdge, window->TopEdge), screen);
  return !cage->IsEmpty();
}

void SetUserPresent(bool present) {
  Change change;
  Desk &desk = TheDesk();
  if (present != desk.is_away) return;
  WindowRecord *active = desk.active;
  if (present) {
    desk.is_away = false;
    return Activate(std::exchange(desk.resting, nullptr));
  }
  Activate(nullptr);
  desk.is_away = true;
  desk.resting = active;
}

bool TakeCall() {
  Change change;
  return std::exchange(TheDesk().calls_user, false) && TheDesk().is_away;
}

bool SwitchOff() {
  constexpr uint32_t kControlC = 0x1000;
  Change change;
  CancelRequesters();
  bool heard = false;
  for (auto *monitor : TheDesk().monitors)
    for (auto *screen : monitor->screens)
      for (auto *window : screen->windows) {
        Task *task = window->UserPort ? window->UserPort->task : nullptr;
        if (!task) continue;
        heard |= !(task->received & kControlC);
        Signal(task, kControlC);
      }
  return heard;
}
}  // namespace morphos
