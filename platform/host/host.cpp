// The front screen in a window of the user's desktop, with the real keyboard and mouse. A thread of its own sleeps
// until the desktop or a program has something new. The window opens with the first one of a program.
#include "platform/host/host.h"

#include <control_workbench.h>
#include <fcntl.h>
#include <poll.h>
#include <proto/input.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <thread>
#include <utility>

#include "platform/host/drop.h"
#include "platform/host/keys.h"
#include "platform/host/picture.h"
#include "platform/host/scale.h"
#include "platform/intuition/intuition_p.h"

inline namespace morphos {
namespace {
// The user has logged out, say. The program shall end in its own way, not in the middle of its work. But one that has
// heard of it for ten seconds, and stays, would do so unseen for ever.
void LoseDesktop() {
  OnPictureChange(nullptr, nullptr);
  for (int heard = 0; heard < 10; sleep(1)) heard += SwitchOff();
  signal(SIGTERM, SIG_DFL);
  kill(getpid(), SIGTERM);
}

struct Desktop {
  x11::Library x;
  x11::Display *display = nullptr;
  HostKeyboard keyboard;
  KeyLayout layout;

  Desktop() {
    const char *name = getenv("DISPLAY");
    if (!name || !*name || !x11::Load(&x) || !(display = x11::Connect(&x, LoseDesktop))) return;
    keyboard.Open(&x, display);
    layout = keyboard.ReadLayout();
  }
};

// Later only the viewer's thread uses the connection. Never closed: the process ends with it.
Desktop *FindDesktop() {
  static Desktop &desktop = *new Desktop;
  return desktop.display ? &desktop : nullptr;
}

struct Front {
  bool has_windows = false, is_fixed = true;  // is_fixed: a program relies on its size
  std::string title;
};
Front LookAtFront() {
  std::lock_guard lock(pixels_lock);
  const Desk &desk = TheDesk();
  const auto &screens = desk.monitors[0]->screens;
  if (screens.empty()) return {};
  const ScreenRecord *screen = screens.front();
  bool is_filled = std::any_of(screen->windows.begin(), screen->windows.end(), [&](auto *window) {
    return window->Flags & WFLG_BORDERLESS && window->Width >= screen->Width && window->Height >= screen->Height;
  });
  const char *title = desk.active ? desk.active->Title : nullptr;
  bool has_title = title && title != reinterpret_cast<const char *>(-1);
  return {!screen->windows.empty(), screen->public_name.empty() || is_filled, has_title ? title : ""};
}

// As its close gadget does; false when it has none.
bool CloseActiveWindow() {
  Change change;
  WindowRecord *window = TheDesk().active;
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

class Viewer {
 public:
  Viewer(Desktop *desktop, int alarm) : desktop_(*desktop), x_(desktop->x), display_(desktop->display), alarm_(alarm) {}

  // Returns only when this desktop can't show the picture.
  void Run() {
    if (!picture_.Open(&x_, display_)) return;
    for (;;) {
      while (x_.Pending(display_)) {
        x11::Event event;
        x_.NextEvent(display_, &event);
        Take(event);
      }
      if (window_) FollowPointer();
      if (changed_ && !picture_.IsBusy())
        Draw();
      else
        Sleep();
    }
  }

 private:
  void Sleep() {
    pollfd sources[] = {{x_.ConnectionNumber(display_), POLLIN, 0}, {alarm_, POLLIN, 0}};
    x_.Flush(display_);
    if (x_.Pending(display_)) return;
    poll(sources, 2, -1);
    uint64_t count;
    if (sources[1].revents && read(alarm_, &count, sizeof count) > 0) changed_ = true;
  }

  // Showing

  void OpenWindow() {
    x11::Id root = x_.DefaultRootWindow(display_);
    int screen = x_.DefaultScreen(display_);
    width_ = std::min(width_, x_.DisplayWidth(display_, screen));
    height_ = std::min(height_, x_.DisplayHeight(display_, screen));
    window_ = x_.CreateSimpleWindow(display_, root, 0, 0, unsigned(width_), unsigned(height_), 0, 0, 0);
    x11::WindowSettings settings = {};
    settings.bit_gravity = x11::kLeftTop;  // what is there stays while the user resizes
    x_.ChangeWindowAttributes(display_, window_, x11::kSetBitGravity, &settings);
    x_.SelectInput(display_, window_,
                   x11::kKeyEvents | x11::kButtonEvents | x11::kEnterEvents | x11::kMotionEvents | x11::kExposeEvents |
                       x11::kBoxEvents | x11::kFocusEvents);
    close_request_ = x_.InternAtom(display_, "WM_DELETE_WINDOW", false);
    x_.SetWMProtocols(display_, window_, &close_request_, 1);
    std::string name = program_invocation_short_name;
    SetText("WM_CLASS", "STRING", name + '\0' + name + '\0');
    const char nothing[1] = {};
    x11::Id blank = x_.CreateBitmapFromData(display_, window_, nothing, 1, 1);
    uint16_t black[8] = {};
    x_.DefineCursor(display_, window_, x_.CreatePixmapCursor(display_, blank, blank, black, black, 0, 0));
    drops_.Open(&x_, display_, window_);
    x_.MapRaised(display_, window_);
    changed_ = true;
  }

  void SetText(const char *property, const char *type, const std::string &text) {
    constexpr int kBytes = 8, kReplace = 0;
    x_.ChangeProperty(display_, window_, x_.InternAtom(display_, property, false), x_.InternAtom(display_, type, false),
                      kBytes, kReplace, reinterpret_cast<const unsigned char *>(text.data()), int(text.size()));
  }

  void ShowTitle(std::string title) {
    if (title.empty()) title = title_.empty() ? program_invocation_short_name : title_;
    if (title == title_) return;
    title_ = title;
    SetText("WM_NAME", "UTF8_STRING", title_);
    SetText("_NET_WM_NAME", "UTF8_STRING", title_);
  }

  // A full screen is one on the user's desktop, too, if that has someone who manages its windows.
  void FillDesktop(bool fill) {
    if (fill == is_filling_) return;
    is_filling_ = fill;
    if (fill)
      small_width_ = width_, small_height_ = height_;
    else
      is_shrinking_ = width_ != small_width_ || height_ != small_height_;
    constexpr long kWindowManager = 0x180000;
    x11::Id root = x_.DefaultRootWindow(display_);
    x11::Event event = {};
    event.message.type = x11::kClientMessage;
    event.message.window = window_;
    event.message.subject = x_.InternAtom(display_, "_NET_WM_STATE", false);
    event.message.format = 32;
    event.message.words[0] = fill;
    event.message.words[1] = long(x_.InternAtom(display_, "_NET_WM_STATE_FULLSCREEN", false));
    event.message.words[3] = 1;  // from an application
    x_.SendEvent(display_, root, false, kWindowManager, &event);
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
    if (switched) MovePointerTo(pointer_x_, pointer_y_);  // the same place in the window is another on the screen
    FillDesktop(front_.is_fixed);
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
        return MovePointerTo(event.input.x, event.input.y);
      case x11::kFocusIn:
        return TakeFocus();
      case x11::kFocusOut:
        return LoseFocus();
      case x11::kExpose:
        return Uncover(event.area);
      case x11::kConfigure:
        return TakeSize(event.box);
      case x11::kDestroy:  // not by this program
        return LoseDesktop();
      case x11::kAnswer:
        return TakeDrop(event.answer);
      case x11::kClientMessage:
        return TakeMessage(event.message);
      case x11::kMapping: {
        x11::Event copy = event;
        x_.RefreshKeyboardMapping(&copy);
      }
    }
  }

  void PressKey(x11::InputEvent press) {
    uint8_t raw = desktop_.keyboard.RawKey(press.detail);
    uint32_t character = desktop_.keyboard.Type(&press);
    held_[press.detail & 0xFF] = raw | IECODE_UP_PREFIX;
    FeedKey(raw, character);
  }
  void ReleaseKey(unsigned code) {
    if (uint8_t up = std::exchange(held_[code & 0xFF], 0)) FeedKey(up, 0);
  }
  void LoseFocus() {
    is_away_ = true;
    memset(held_, 0, sizeof held_);
    ReleaseKeys();
  }
  void TakeFocus() {
    is_away_ = false;
    x11::Id root, child;
    int x, y;
    unsigned state = 0;
    x_.QueryPointer(display_, window_, &root, &child, &x, &y, &x, &y, &state);
    FeedQualifiers(state & x11::kLock ? IEQUALIFIER_CAPSLOCK : 0);
  }

  void TakeButton(const x11::InputEvent &event, bool down) {
    MovePointerTo(event.x, event.y);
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
      return FeedPointer(0, x, y);
    }
    if (x == width_ / 2 && y == height_ / 2 && std::exchange(centering_, false)) return;
    if (x != from_x || y != from_y) FeedMotion(x - from_x, y - from_y);
    bool far = abs(x - width_ / 2) > width_ / 4 || abs(y - height_ / 2) > height_ / 4;
    if (far && !centering_) Center();
  }
  void Warp(int x, int y) { x_.WarpPointer(display_, 0, window_, 0, 0, 0, 0, x, y); }
  void Center() {
    centering_ = true;
    Warp(width_ / 2, height_ / 2);
  }

  // Programs move the pointer, or keep it for themselves.
  void FollowPointer() {
    bool capture = !is_away_ && IsPointerCaptured();
    if (capture != captured_) {
      captured_ = capture;
      constexpr int kAsynchronous = 1;
      if (capture) {
        x_.GrabPointer(display_, window_, true, x11::kButtonEvents | x11::kMotionEvents, kAsynchronous, kAsynchronous,
                       window_, 0, 0);
        Center();
      } else {
        x_.UngrabPointer(display_, 0);
      }
    }
    int x, y;
    if (!TakeWarp(0, &x, &y) || captured_) return;
    scaler_.FromPicture(&x, &y);
    Warp(x, y);
  }

  void Uncover(const x11::AreaEvent &event) {
    Area area = {event.x, event.y, event.x + event.width, event.y + event.height};
    area = Intersect(area, {0, 0, picture_.width(), picture_.height()});
    if (!area.IsEmpty()) picture_.Show(window_, {area});
  }
  void TakeSize(const x11::BoxEvent &event) {
    if (event.width == width_ && event.height == height_) return;
    width_ = event.width, height_ = event.height;
    is_shrinking_ = false;
    changed_ = true;
  }
  void TakeMessage(const x11::MessageEvent &event) {
    drops_.TakeMessage(event);
    if (x11::Id(event.words[0]) == close_request_ && !CloseActiveWindow()) SwitchOff();
  }
  void TakeDrop(const x11::AnswerEvent &event) {
    HostDrop drop;
    if (!drops_.TakeAnswer(event, &drop)) return;
    scaler_.ToPicture(&drop.x, &drop.y);
    DropOnFront(drop);
  }

  static constexpr uint8_t kFourthButton = 0x7E;

  Desktop &desktop_;
  const x11::Library &x_;
  x11::Display *display_;
  int alarm_;  // can be read when a program has drawn
  bool changed_ = true;
  x11::Id window_ = 0, close_request_ = 0;
  int width_ = 0, height_ = 0;              // of the window
  int small_width_ = 0, small_height_ = 0;  // before it filled the desktop
  bool is_filling_ = false, is_shrinking_ = false;
  Front front_;  // when the picture was last brought up to date
  std::string title_;
  HostPicture picture_;
  Scaler scaler_;
  HostDropTarget drops_;
  uint8_t held_[256] = {};  // what each key that is down sends when it goes up
  bool is_away_ = false;    // the user works with another window
  bool captured_ = false, centering_ = false;
  int pointer_x_ = 0, pointer_y_ = 0;
};

std::atomic<int> alarm_handle = -1;

void ShowDesk() {
  Desktop *desktop = FindDesktop();
  if (desktop) Viewer(desktop, alarm_handle).Run();
  fprintf(stderr, "The desktop %s can't show windows: they are drawn in memory only. CTRL-C ends the program.\n",
          getenv("DISPLAY"));
  OnPictureChange(nullptr, nullptr);
  Change change;
  CancelRequesters();
}

// Under intuition's locks.
void PictureChanged(void *, int monitor) {
  if (monitor) return;
  if (alarm_handle < 0) {
    alarm_handle = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    std::thread(ShowDesk).detach();
  }
  uint64_t one = 1;
  (void)!write(alarm_handle, &one, sizeof one);
}

const bool is_watching = [] {
  const char *display = getenv("DISPLAY");
  if (display && *display) OnPictureChange(PictureChanged, nullptr);
  return true;
}();
}  // namespace

bool HostKeyCharacter(uint8_t raw_key, uint16_t qualifiers, uint32_t *character) {
  Desktop *desktop = FindDesktop();
  if (!desktop || raw_key >= std::size(desktop->layout.characters)) return false;
  int shift = (qualifiers & (IEQUALIFIER_LSHIFT | IEQUALIFIER_RSHIFT)) != 0;
  int caps_lock = (qualifiers & IEQUALIFIER_CAPSLOCK) != 0;
  *character = desktop->layout.characters[raw_key][shift + 2 * caps_lock];
  return true;
}
}  // namespace morphos
