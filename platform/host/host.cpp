// The front screen in a window of the user's desktop, with the real keyboard and mouse. It opens with the first window
// of a program. The viewer's thread.
#include "platform/host/host.h"

#include <control_workbench.h>
#include <proto/input.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <utility>

#include "platform/host/desktop.h"
#include "platform/host/drop.h"
#include "platform/host/picture.h"
#include "platform/host/room.h"
#include "platform/host/scale.h"
#include "platform/intuition/intuition_p.h"

inline namespace morphos {
namespace {
struct Front {
  bool has_windows = false, is_fixed = true;  // is_fixed: a program relies on its size
  bool stops_blanker = false;
  std::string title;
};
Front LookAtFront() {
  std::lock_guard lock(pixels_lock);
  const Desk &desk = TheDesk();
  const auto &screens = desk.monitors[0]->screens;
  if (screens.empty()) return {};
  const ScreenRecord *screen = screens.front();
  bool stops_blanker = std::any_of(screens.begin(), screens.end(), [](auto *each) { return each->stop_blanker; });
  const WindowRecord *window = desk.active ? desk.active : desk.resting;  // while the user works elsewhere
  const char *title = window ? window->Title : nullptr;
  bool has_title = title && title != reinterpret_cast<const char *>(-1);
  return {!screen->windows.empty(), IsFixed(screen), stops_blanker, has_title ? title : ""};
}

// As its close gadget does; false when it has none.
bool CloseActiveWindow() {
  Change change;
  WindowRecord *window = TheDesk().active ? TheDesk().active : TheDesk().resting;
  if (!window || !(window->Flags & WFLG_CLOSEGADGET)) return false;
  Send(window, IDCMP_CLOSEWINDOW);
  return true;
}

void DropOnFront(const HostDrop &drop) {
  std::vector<const char *> paths;
  for (const std::string &path : drop.paths) paths.push_back(path.c_str());
  const WindowRecord *window = nullptr;
  int x = 0, y = 0;
  {
    Change change;
    const auto &screens = TheDesk().monitors[0]->screens;
    if (!screens.empty()) window = FindWindowAt(screens.front(), drop.x, drop.y);
    if (window) x = drop.x - window->LeftEdge, y = drop.y - window->TopEdge;
  }
  DropFiles(window, paths.data(), int(paths.size()), x, y);
}

constinit std::atomic<bool> picture_changed = false;

class Viewer {
 public:
  explicit Viewer(HostDesktop *desktop) : desktop_(*desktop), x_(desktop->x), display_(desktop->display) {}

  // Returns when it shall end, or this desktop can't show the picture.
  void Run() {
    if (!picture_.Open(&x_, display_)) return;
    for (;;) {
      TakeEvents();
      RunRequests(&desktop_);
      if (window_) FollowPointer();
      if (window_ && TakeCall()) AskForState("_NET_WM_STATE_DEMANDS_ATTENTION", true);
      changed_ |= picture_changed.exchange(false);
      if (changed_ && !picture_.IsBusy())
        Draw();
      else if (!SleepForDesktop(&desktop_))
        return;
    }
  }

 private:
  void TakeEvents() {
    bool was_away = is_away_;
    while (x_.Pending(display_)) {
      x11::Event event;
      x_.NextEvent(display_, &event);
      Take(event);
      for (auto &listener : desktop_.listeners) listener(event);
    }
    if (is_away_ != was_away) SetUserPresent(!is_away_);
  }

  // Showing

  void OpenWindow() {
    x11::Id root = x_.DefaultRootWindow(display_);
    const MonitorSize &monitor = FindDesktop()->monitor;
    width_ = std::min(width_, monitor.room_width);
    height_ = std::min(height_, monitor.room_height);
    window_ = x_.CreateSimpleWindow(display_, root, 0, 0, unsigned(width_), unsigned(height_), 0, 0, 0);
    x11::WindowSettings settings = {};
    settings.bit_gravity = x11::kLeftTop;  // what is there stays while the user resizes
    x_.ChangeWindowAttributes(display_, window_, x11::kSetBitGravity, &settings);
    x_.SelectInput(display_, window_,
                   x11::kKeyEvents | x11::kButtonEvents | x11::kEnterEvents | x11::kMotionEvents | x11::kKeysEvents |
                       x11::kExposeEvents | x11::kBoxEvents | x11::kFocusEvents);
    close_request_ = x_.InternAtom(display_, "WM_DELETE_WINDOW", false);
    x_.SetWMProtocols(display_, window_, &close_request_, 1);
    DescribeWindow();
    const char nothing[1] = {};
    x11::Id blank = x_.CreateBitmapFromData(display_, window_, nothing, 1, 1);
    uint16_t black[8] = {};
    x_.DefineCursor(display_, window_, x_.CreatePixmapCursor(display_, blank, blank, black, black, 0, 0));
    drops_.Open(&x_, display_, window_);
    x_.SelectInput(display_, root, x11::kBoxEvents);  // its size may change
    x_.MapRaised(display_, window_);
    changed_ = true;
  }

  // For those who manage windows and list programs. They look when the window appears.
  void DescribeWindow() {
    const std::string name = program_invocation_short_name;
    char machine[256] = {};
    gethostname(machine, sizeof machine - 1);
    SetText("WM_CLASS", "STRING", name + '\0' + name + '\0');
    SetText("WM_CLIENT_MACHINE", "STRING", machine);
    SetNumbers("_NET_WM_PID", "CARDINAL", {getpid()});
    constexpr long kTakesKeys = 1, kHasState = 2, kNormal = 1;
    SetNumbers("WM_HINTS", "WM_HINTS", {kTakesKeys | kHasState, true, kNormal, 0, 0, 0, 0, 0, 0});
    ShowTitle(front_.title);
  }

  static constexpr int kReplace = 0;
  void SetText(const char *property, const char *type, const std::string &text) {
    x_.ChangeProperty(display_, window_, x_.InternAtom(display_, property, false), x_.InternAtom(display_, type, false),
                      8, kReplace, reinterpret_cast<const unsigned char *>(text.data()), int(text.size()));
  }
  void SetNumbers(const char *property, const char *type, const std::vector<long> &numbers) {
    x_.ChangeProperty(display_, window_, x_.InternAtom(display_, property, false), x_.InternAtom(display_, type, false),
                      32, kReplace, reinterpret_cast<const unsigned char *>(numbers.data()), int(numbers.size()));
  }

  void ShowTitle(std::string title) {
    if (title.empty()) title = title_.empty() ? program_invocation_short_name : title_;
    if (title == title_) return;
    title_ = title;
    SetText("WM_NAME", "UTF8_STRING", title_);
    SetText("_NET_WM_NAME", "UTF8_STRING", title_);
  }

  // A full screen is one on the user's desktop, too. Not all who manage windows there know such.
  void FillDesktop(bool fill) {
    if (fill == is_filling_) return;
    is_filling_ = fill;
    if (fill)
      small_ = FindWindow();
    else
      is_shrinking_ = width_ != small_.Width() || height_ != small_.Height();
    constexpr char kState[] = "_NET_WM_STATE_FULLSCREEN";
    if (!covers_ && ManagerKnows(x_, display_, kState)) return AskForState(kState, fill);
    covers_ = fill;
    if (fill) frame_left_ = frame_top_ = 0;  // somebody else may manage the windows now
    PlaceWindow(fill ? FindMonitor(x_, display_) : small_);
  }
  Area FindWindow() {
    int x = 0, y = 0;
    x11::Id child;
    x_.TranslateCoordinates(display_, window_, x_.DefaultRootWindow(display_), 0, 0, &x, &y, &child);
    return {x, y, x + width_, y + height_};
  }
  void PlaceWindow(const Area &place) {
    place_ = place;
    x_.MoveResizeWindow(display_, window_, place.left - frame_left_, place.top - frame_top_, unsigned(place.Width()),
                        unsigned(place.Height()));
  }
  // Where there is a frame, that was placed instead of what is in it.
  void LeaveOutFrame() {
    const Area window = FindWindow();
    const int left = window.left - place_.left, top = window.top - place_.top;
    if (frame_left_ || frame_top_ || (!left && !top)) return;
    frame_left_ = left, frame_top_ = top;
    PlaceWindow(place_);
  }

  void AskForState(const char *state, bool on) {
    x11::Event event = {};
    event.message.type = x11::kClientMessage;
    event.message.window = window_;
    event.message.subject = x_.InternAtom(display_, "_NET_WM_STATE", false);
    event.message.format = 32;
    event.message.words[0] = on;
    event.message.words[1] = long(x_.InternAtom(display_, state, false));
    event.message.words[3] = 1;  // from an application
    x_.SendEvent(display_, x_.DefaultRootWindow(display_), false, x11::kWindowManager, &event);
  }

  // The desktop counts how often it was asked.
  void StopBlanker(bool stop) {
    if (std::exchange(stops_blanker_, stop) == stop || !x_.ScreenSaverQueryExtension) return;
    int event, error;
    if (x_.ScreenSaverQueryExtension(display_, &event, &error)) x_.ScreenSaverSuspend(display_, stop);
  }

  bool FitsDesktop() const { return !front_.is_fixed && !is_shrinking_; }

  void Draw() {
    changed_ = false;
    int width, height;
    PictureSize(0, &width, &height);
    if (!window_) width_ = width, height_ = height;
    if (FitsDesktop() && (width != width_ || height != height_)) {
      ResizeMonitor(0, width_, height_);
      PictureSize(0, &width, &height);
    }
    bool all = width_ != picture_.width() || height_ != picture_.height();
    if (all && !picture_.Resize(width_, height_)) return;
    std::vector<Area> areas;
    bool scaled = width != width_ || height != height_;
    bool switched = scaled != scaler_.IsOn();
    all = all || switched;
    bool drawn = scaled ? scaler_.Update(width, height, &picture_, all, &areas)
                        : UpdatePicture(0, picture_.pixels(), picture_.pitch(), width, height, all, &areas);
    if (!scaled) scaler_.TurnOff();
    // What changes after the update wakes this thread again, so this is the time to look.
    bool was_fixed = std::exchange(front_, LookAtFront()).is_fixed;
    changed_ = !drawn || (scaled && was_fixed && FitsDesktop());
    if (!window_ && front_.has_windows) OpenWindow();
    if (!window_) return;
    bool resized = std::exchange(screen_width_, width) != width;
    resized |= std::exchange(screen_height_, height) != height;
    if (std::exchange(moved_, false) || resized) FindPointer();
    FillDesktop(front_.is_fixed);
    StopBlanker(front_.stops_blanker);
    ShowTitle(front_.title);
    picture_.Show(window_, areas);
  }

  // Feeding

  void Take(const x11::Event &event) {
    picture_.TakeEvent(event);
    switch (event.head.type) {
      case x11::kKeyPress:
        return PressKey(event.input);
      case x11::kKeyRelease:
        return ReleaseKey(event.input.detail);
      case x11::kButtonPress:
        return TakeButton(event.input, true);
      case x11::kButtonRelease:
        return TakeButton(event.input, false);
      case x11::kEnter:
      case x11::kMotion:
        return IsOutdated(event.input) ? void() : MovePointerTo(event.input.x, event.input.y);
      case x11::kFocusIn:
        is_away_ = false;
        return;
      case x11::kFocusOut:
        return LoseFocus(event.focus.mode == x11::kGrabMode);
      case x11::kKeys:
        return TakeQualifiers(event.keys);
      case x11::kExpose:
        return Uncover(event.area);
      case x11::kConfigure:
        if (event.box.changed == window_) return TakeSize(event.box);
        if (covers_) PlaceWindow(FindMonitor(x_, display_));
        return;
      case x11::kDestroy:  // not by this program
        return LoseDesktop();
      case x11::kAnswer:
        return TakeDrop(event.answer);
      case x11::kClientMessage:
        return TakeMessage(event.message);
      case x11::kMapping: {
        x11::Event copy = event;
        x_.RefreshKeyboardMapping(&copy);
        SetLayout(desktop_.keyboard.ReadLayout(group_));
      }
    }
  }

  void PressKey(x11::InputEvent press) {
    unsigned group = press.state & x11::kGroups;
    if (std::exchange(group_, group) != group) SetLayout(desktop_.keyboard.ReadLayout(group));
    uint8_t raw = desktop_.keyboard.PressedKey(press.detail, press.state);
    uint32_t character = desktop_.keyboard.Type(&press);
    held_.Press(press.detail, raw);
    FeedKey(raw, character);
  }
  void ReleaseKey(unsigned code) {
    if (uint8_t up = held_.Release(code)) FeedKey(up, 0);
  }
  void LoseFocus(bool for_a_moment) {
    is_away_ = is_away_ || !for_a_moment;
    held_.Forget();
    ReleaseKeys();
  }
  void TakeQualifiers(const x11::KeysEvent &event) {
    int x, y;
    unsigned caps_lock = QueryPointer(&x, &y) & x11::kLock ? IEQUALIFIER_CAPSLOCK : 0;
    FeedQualifiers(uint16_t(caps_lock | held_.TakeQualifiers(event.keys, desktop_.keyboard)));
  }
  // Where it is in the window, and the state of the keyboard.
  unsigned QueryPointer(int *x, int *y) {
    x11::Id root, child;
    int root_x, root_y;
    unsigned state = 0;
    x_.QueryPointer(display_, window_, &root, &child, &root_x, &root_y, x, y, &state);
    return state;
  }
  // The window moved under it, or shows its screen in another size.
  void FindPointer() {
    int x = -1, y = -1;
    QueryPointer(&x, &y);
    if (!captured_ && x >= 0 && y >= 0 && x < width_ && y < height_) MovePointerTo(x, y);
  }

  void TakeButton(const x11::InputEvent &event, bool down) {
    if (!IsOutdated(event)) MovePointerTo(event.x, event.y);
    uint8_t up = down ? 0 : IECODE_UP_PREFIX;
    switch (event.detail) {
      case 1:
        return FeedButton(SELECTDOWN | up);
      case 2:
        return FeedButton(MIDDLEDOWN | up);
      case 3:
        return FeedButton(MENUDOWN | up);
      case 8:
        return FeedKey(kFourthButton | up, 0);
    }
    if (!down) return;
    switch (event.detail) {
      case 4:
        return FeedWheel(0, 1);
      case 5:
        return FeedWheel(0, -1);
      case 6:
        return FeedWheel(-1, 0);
      case 7:
        return FeedWheel(1, 0);
    }
  }

  void MovePointerTo(int x, int y) {
    int from_x = std::exchange(pointer_x_, x), from_y = std::exchange(pointer_y_, y);
    if (!captured_) {
      scaler_.ToPicture(&x, &y);
      return caged_ ? FeedCaged(x, y) : FeedPointer(0, x, y);
    }
    if (x == width_ / 2 && y == height_ / 2 && std::exchange(centering_, false)) return;
    if (x != from_x || y != from_y) FeedMotion(x - from_x, y - from_y);
    bool far = abs(x - width_ / 2) > width_ / 4 || abs(y - height_ / 2) > height_ / 4;
    if (far && !centering_) Center();
  }
  void FeedCaged(int x, int y) {
    int inside_x = std::clamp(x, cage_.left, cage_.right - 1), inside_y = std::clamp(y, cage_.top, cage_.bottom - 1);
    FeedPointer(0, inside_x, inside_y);
    if (inside_x != x || inside_y != y) WarpInPicture(inside_x, inside_y);
  }
  void WarpInPicture(int x, int y) {
    scaler_.FromPicture(&x, &y);
    Warp(x, y);
  }
  void Warp(int x, int y) { x_.WarpPointer(display_, 0, window_, 0, 0, 0, 0, x, y); }
  void Center() {
    centering_ = true;
    Warp(width_ / 2, height_ / 2);
  }

  // Programs move the pointer, or keep it for themselves.
  void FollowPointer() {
    bool captured = !is_away_ && IsPointerCaptured();
    bool caged = !is_away_ && !captured && FindPointerCage(0, &cage_);
    HoldPointer(captured || caged);
    if (std::exchange(captured_, captured) != captured && captured) Center();
    if (std::exchange(caged_, caged) != caged && caged) FindPointer();
    FollowWarp();
  }
  void FollowWarp() {
    int x, y;  // who manages the windows may move this one until it is seen
    if (!was_seen_ || !TakeWarp(0, &x, &y) || captured_ || is_away_) return;
    warp_request_ = x_.NextRequest(display_);
    WarpInPicture(x, y);
  }
  // The pointer was there before a program moved it.
  bool IsOutdated(const x11::InputEvent &event) {
    FollowWarp();
    return !captured_ && event.serial < warp_request_;
  }
  // In this window. The desktop refuses while the window isn't seen yet.
  void HoldPointer(bool hold) {
    if (hold == held_pointer_) return;
    constexpr int kAsynchronous = 1, kSuccess = 0;
    if (!hold) x_.UngrabPointer(display_, 0);
    held_pointer_ = hold && x_.GrabPointer(display_, window_, true, x11::kButtonEvents | x11::kMotionEvents,
                                           kAsynchronous, kAsynchronous, window_, 0, 0) == kSuccess;
  }

  void Uncover(const x11::AreaEvent &event) {
    was_seen_ = true;
    Area area = {event.x, event.y, event.x + event.width, event.y + event.height};
    area = Intersect(area, {0, 0, picture_.width(), picture_.height()});
    if (!area.IsEmpty()) picture_.Show(window_, {area});
  }
  void TakeSize(const x11::BoxEvent &event) {
    moved_ = changed_ = true;
    if (covers_) LeaveOutFrame();
    if (event.width == width_ && event.height == height_) return;
    width_ = event.width, height_ = event.height;
    is_shrinking_ = false;
  }
  void TakeMessage(const x11::MessageEvent &event) {
    drops_.TakeMessage(event);
    if (x11::Id(event.words[0]) == close_request_ && !CloseActiveWindow()) SwitchOff();
  }
  void TakeDrop(const x11::AnswerEvent &event) {
    HostDrop drop;
    if (!window_ || !drops_.TakeAnswer(event, &drop)) return;  // the clipboard gets answers without a window, too
    scaler_.ToPicture(&drop.x, &drop.y);
    DropOnFront(drop);
  }

  static constexpr uint8_t kFourthButton = 0x7E;

  HostDesktop &desktop_;
  const x11::Library &x_;
  x11::Display *display_;
  bool changed_ = true;  // there is something to draw
  bool moved_ = false;   // the window, perhaps from under the pointer
  bool was_seen_ = false;
  x11::Id window_ = 0, close_request_ = 0;
  int width_ = 0, height_ = 0;  // of the window
  int screen_width_ = 0, screen_height_ = 0;
  bool is_filling_ = false, is_shrinking_ = false;
  Area small_ = {};                     // where it was before it filled the desktop
  bool covers_ = false;                 // it does so by its own size and place,
  Area place_ = {};                     // which are these,
  int frame_left_ = 0, frame_top_ = 0;  // and has a frame all the same
  bool stops_blanker_ = false;
  Front front_;  // when the picture was last brought up to date
  std::string title_;
  HostPicture picture_;
  Scaler scaler_;
  HostDropTarget drops_;
  HeldKeys held_;
  unsigned group_ = 0;    // of the user's layouts
  bool is_away_ = false;  // the user works with another window
  bool captured_ = false, centering_ = false, held_pointer_ = false;
  bool caged_ = false;  // the pointer stays in the cage
  Area cage_ = {};      // on the screen
  int pointer_x_ = 0, pointer_y_ = 0;
  unsigned long warp_request_ = 0;  // the last that moved the pointer for a program
};

// Under intuition's locks.
void PictureChanged(void *, int monitor) {
  if (monitor) return;
  picture_changed = true;
  WakeViewer();
}

bool FindFirstSize(MonitorSize *size) {
  const HostFacts *facts = FindDesktop();
  if (facts) *size = facts->monitor;
  return facts;
}

void SayThatNothingIsSeen() {
  if (isatty(STDERR_FILENO))
    fputs("There is no desktop (DISPLAY is not set): windows are drawn in memory only. CTRL-C ends the program.\n",
          stderr);
}

const bool is_watching = [] {
  const char *display = getenv("DISPLAY");
  if (!display || !*display) return OnFirstWindow(SayThatNothingIsSeen), false;
  OnFirstLook(FindFirstSize);
  OnPictureChange(PictureChanged, nullptr);
  return true;
}();
}  // namespace

void ViewDesktop(HostDesktop *desktop) { Viewer(desktop).Run(); }

void GoOnWithoutDesktop(const char *why) {
  fprintf(stderr, "%s: windows are drawn in memory only. CTRL-C ends the program.\n", why);
  OnPictureChange(nullptr, nullptr);
  Change change;
  CancelRequesters();
}

// The program shall end in its own way, not in the middle of its work. But one that has heard of it for ten seconds,
// and stays, would do so unseen for ever.
void LoseDesktop() {
  OnPictureChange(nullptr, nullptr);
  {
    Change change;
    LoseUser();
  }
  for (int heard = 0; heard < 10; sleep(1)) heard += SwitchOff();
  signal(SIGTERM, SIG_DFL);
  kill(getpid(), SIGTERM);
}
}  // namespace morphos
