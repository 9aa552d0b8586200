// Windows: opening, closing, where they lie and how large they are, which is active. Any thread.
#include <algorithm>
#include <utility>

#include "platform/intuition/intuition_p.h"

inline namespace morphos {
namespace {
constexpr int kSeen = 16;  // at least so much of a window stays on its screen

void WindowChanged(Surface *surface, const Area &area) {
  WindowRecord *window = static_cast<WindowSurface *>(surface)->window;
  if (window->opaqueness) Damage(window->home, Move(area, window->LeftEdge, window->TopEdge));
}

int Limit(int value, int low, int high) { return std::max(low, std::min(value, high)); }

// One direction of a window: how long it may be, and where it then begins.
struct Stretch {
  int start, length;
};
Stretch Fit(Stretch wanted, int borders, int step, int shortest, int longest, int screen) {
  int inner = std::max(wanted.length - borders, 1);
  int length = std::max(inner / step, 1) * step + borders;
  length = std::max(std::min(Limit(length, shortest, longest), screen), borders + 1);
  int start = length < wanted.length && wanted.length > screen ? 0 : wanted.start;
  return {Limit(start, std::min(kSeen - length, 0), std::max(screen - kSeen, 0)), length};
}

// What the system grants instead of the wanted box.
Area Grant(const WindowRecord *window, const Area &wanted) {
  const Desk &desk = TheDesk();
  const ScreenRecord *screen = window->home;
  bool limited = window->Flags & WFLG_SIZEGADGET;
  Stretch x = Fit({wanted.left, wanted.Width()}, window->BorderLeft + window->BorderRight, desk.step_x,
                  limited ? window->min_width : 1, limited ? window->max_width : INT16_MAX, screen->Width);
  Stretch y = Fit({wanted.top, wanted.Height()}, window->BorderTop + window->BorderBottom, desk.step_y,
                  limited ? window->min_height : 1, limited ? window->max_height : INT16_MAX, screen->Height);
  return {x.start, y.start, x.start + x.length, y.start + y.length};
}

// A window that will fill its screen without a frame is a full screen: the screen grows to all of the monitor for it,
// and so does what the window wants.
void MakeRoomForFullScreen(WindowRecord *window, Area *wanted) {
  if (!(window->Flags & WFLG_BORDERLESS)) return;
  const Area box = Grant(window, *wanted);
  ScreenRecord *screen = window->home;
  const bool fills = box.left <= 0 && box.top <= 0 && box.right >= screen->Width && box.bottom >= screen->Height;
  if (fills && GiveWholeMonitor(screen)) *wanted = Whole(screen->RastPort.BitMap);
}

void StoreBox(WindowRecord *window, const Area &box) {
  window->LeftEdge = int16_t(box.left), window->TopEdge = int16_t(box.top);
  window->Width = int16_t(box.Width()), window->Height = int16_t(box.Height());
  window->chosen = box;
  const ScreenRecord *screen = window->home;
  window->was_inside = box.left >= 0 && box.top >= 0 && box.right <= screen->Width && box.bottom <= screen->Height;
}

// Gives the window pixels for this size and keeps what is still inside. False without memory.
bool SetPixels(WindowRecord *window, int width, int height) {
  BitMap *former = window->port.BitMap;
  BitMap *bitmap = AllocBitMap(uint32_t(width), uint32_t(height), 32, 0, nullptr);
  if (!bitmap) return false;
  Canvas canvas = {bitmap, Whole(bitmap)};
  Area kept = former ? Intersect(canvas.clip, window->surface.clip) : Area{};
  FillArea(canvas, {kept.right, 0, width, height}, 0xFF000000);
  FillArea(canvas, {0, kept.bottom, kept.right, height}, 0xFF000000);
  for (int y = 0; y < kept.bottom; ++y) std::copy_n(PixelAt(former, 0, y), kept.right, PixelAt(bitmap, 0, y));
  FreeBitMap(former);
  window->port.BitMap = bitmap;
  window->surface.clip = {window->BorderLeft, window->BorderTop, width - window->BorderRight,
                          height - window->BorderBottom};
  return true;
}

// Windows that stay on top, the others, and those that stay behind keep to themselves.
int Layer(const WindowRecord *window) { return window->on_top ? 2 : window->Flags & WFLG_BACKDROP ? 0 : 1; }

// Puts the window in front of the first one that lies in one of the layers up to the highest.
void Insert(WindowRecord *window, int highest) {
  auto &windows = window->home->windows;
  std::erase(windows, window);
  auto lower = [=](const WindowRecord *other) { return Layer(other) <= highest; };
  windows.insert(std::find_if(windows.begin(), windows.end(), lower), window);
  Damage(window->home, window->Box());
}
}  // namespace

WindowRecord *LastActive(const ScreenRecord *screen) {
  WindowRecord *last = nullptr;
  for (auto *window : screen->windows)
    if (window->activated > (last ? last->activated : 0)) last = window;
  return last;
}

static void (*first_window_opens)() = nullptr;  // under pixels_lock
void OnFirstWindow(void (*opened)()) {
  std::lock_guard lock(pixels_lock);
  first_window_opens = opened;
}

WindowRecord *AddWindow(const WindowPlan &plan) {
  if (auto *opens = std::exchange(first_window_opens, nullptr)) opens();
  auto *window = new WindowRecord{{{Object::kWindow}}};
  window->home = plan.screen;
  window->screen = plan.screen;
  window->RPort = &window->port;
  window->port.Layer = &window->surface;
  window->surface = {{{}, WindowChanged}, window};
  window->Flags = plan.flags & ~WFLG_WINDOWACTIVE;
  window->Title = plan.title;
  window->extra_gadgets = plan.extra_gadgets;
  window->on_top = plan.on_top;
  window->opaqueness = plan.opaqueness;
  SetBorders(window);
  Area outer = plan.inner;
  outer.right += window->BorderLeft + window->BorderRight;
  outer.bottom += window->BorderTop + window->BorderBottom;
  MakeRoomForFullScreen(window, &outer);
  StoreBox(window, Grant(window, outer));
  if (!SetPixels(window, window->Width, window->Height)) {
    delete window;
    return nullptr;
  }
  RaiseWindow(window);
  DrawBorders(window);
  UpdateMouse(window);
  return window;
}

void RemoveWindow(WindowRecord *window) {
  Desk &desk = TheDesk();
  ScreenRecord *screen = window->home;
  DropMenus(window);
  if (window->cover) window->cover->window = nullptr;
  std::erase(screen->windows, window);
  ForgetWindow(window);
  if (desk.obtainer == window) desk.obtainer = nullptr;
  if (desk.active == window || desk.resting == window) Activate(LastActive(screen));
  Damage(screen, window->Box());
  FreeBitMap(window->port.BitMap);
  delete window;
}

void SetBox(WindowRecord *window, Area wanted) {
  MakeRoomForFullScreen(window, &wanted);
  const Area box = Grant(window, wanted), former = window->Box();
  bool sized = box.Width() != former.Width() || box.Height() != former.Height();
  if (sized && !SetPixels(window, box.Width(), box.Height())) return;
  if (!sized && box.left == former.left && box.top == former.top) return;
  StoreBox(window, box);
  if (sized) DrawBorders(window);
  Damage(window->home, former);
  Damage(window->home, box);
  UpdateMouse(window);
  if (sized) Send(window, IDCMP_NEWSIZE);
  Send(window, IDCMP_CHANGEWINDOW);
  if (box.Width() > former.Width() || box.Height() > former.Height()) Send(window, IDCMP_REFRESHWINDOW);
}

void RaiseWindow(WindowRecord *window) { Insert(window, Layer(window)); }

void SwapDepth(WindowRecord *window) {
  auto place = [&] { return std::find(window->home->windows.begin(), window->home->windows.end(), window); };
  auto former = place() - window->home->windows.begin();
  RaiseWindow(window);
  if (place() - window->home->windows.begin() == former) Insert(window, Layer(window) - 1);
}

void Activate(WindowRecord *window) {
  Desk &desk = TheDesk();
  WindowRecord *former = desk.active;
  if (desk.is_away) desk.resting = window;
  if (former == window || desk.is_away) return;
  DamagePointer();
  desk.active = window;
  if (former) {
    former->Flags &= ~WFLG_WINDOWACTIVE;
    if (former->port.BitMap) DrawBorders(former);
    Send(former, IDCMP_INACTIVEWINDOW);
    DrawScreenTitle(former->home);
  }
  if (window) {
    static uint64_t activations = 0;
    window->activated = ++activations;
    window->Flags |= WFLG_WINDOWACTIVE;
    DrawBorders(window);
    Send(window, IDCMP_ACTIVEWINDOW);
    DrawScreenTitle(window->home);
  }
  DamagePointer();
}

void SetOpaqueness(WindowRecord *window, uint32_t value) {
  if (window->opaqueness == value) return;
  window->opaqueness = value;
  Damage(window->home, window->Box());
}

// A window that can't be seen can't be clicked either.
WindowRecord *FindWindowAt(ScreenRecord *screen, int x, int y) {
  for (auto *window : screen->windows) {
    Area box = window->Box();
    bool inside = x >= box.left && x < box.right && y >= box.top && y < box.bottom;
    if (inside && window->opaqueness && !window->system) return window;
  }
  return nullptr;
}

void UpdateMouse(WindowRecord *window) {
  const Desk &desk = TheDesk();
  if (window->home != desk.pointer_screen) return;
  window->MouseX = int16_t(desk.pointer_x - window->LeftEdge);
  window->MouseY = int16_t(desk.pointer_y - window->TopEdge);
}

// Boxes that are granted late.

static std::atomic<uint32_t> delay = 0;  // milliseconds

static void GrantLate(WindowRecord *window) {
  Change change;
  for (auto *monitor : TheDesk().monitors)
    for (auto *screen : monitor->screens)
      if (std::count(screen->windows.begin(), screen->windows.end(), window) && !window->wanted.IsEmpty())
        return SetBox(window, std::exchange(window->wanted, {}));
}

void RequestBox(WindowRecord *window, const Area &box) {
  uint32_t milliseconds = delay;
  if (!milliseconds) return SetBox(window, box);
  bool waits = !window->wanted.IsEmpty();
  window->wanted = box;
  if (waits) return;
  bool started = StartThread([=] {
    SleepOn(&delay, milliseconds, int64_t{milliseconds} * 1'000'000);
    GrantLate(window);
  });
  if (!started) SetBox(window, std::exchange(window->wanted, {}));
}

void DelayWindowChanges(int milliseconds) {
  delay = uint32_t(milliseconds);
  WakeSleepers(&delay, INT32_MAX);
}

void AdjustWindowSizes(int width, int height) {
  Change change;
  TheDesk().step_x = std::max(width, 1), TheDesk().step_y = std::max(height, 1);
}

// The functions that programs call.

namespace {
struct WindowTags : WindowPlan {
  uint32_t idcmp = 0;
  const char *screen_title = nullptr, *screen_name = nullptr;
  MsgPort *port = nullptr;
};

WindowTags ReadTags(const TagItem *tags) {
  WindowTags plan;
  int x = 0, y = 0, width = plan.inner.Width(), height = plan.inner.Height();
  for (; tags && tags->tag != TAG_DONE; ++tags) {
    intptr_t value = tags->data;
    switch (tags->tag) {
      case WA_Left:
        x = ToSystem(value);
        break;
      case WA_Top:
        y = ToSystem(value);
        break;
      case WA_InnerWidth:
        width = ToSystem(value);
        break;
      case WA_InnerHeight:
        height = ToSystem(value);
        break;
      case WA_IDCMP:
        plan.idcmp = uint32_t(value);
        break;
      case WA_Flags:
        plan.flags = uint32_t(value);
        break;
      case WA_Title:
        plan.title = reinterpret_cast<const char *>(value);
        break;
      case WA_ScreenTitle:
        plan.screen_title = reinterpret_cast<const char *>(value);
        break;
      case WA_CustomScreen:
      case WA_PubScreen:
        plan.screen = reinterpret_cast<ScreenRecord *>(value);
        break;
      case WA_PubScreenName:
        plan.screen_name = reinterpret_cast<const char *>(value);
        break;
      case WA_ExtraTitlebarGadgets:
        plan.extra_gadgets = value;
        break;
      case WA_UserPort:
        plan.port = reinterpret_cast<MsgPort *>(value);
        break;
      case WA_StayTop:
        plan.on_top = value;
        break;
      case WA_Opaqueness:
        plan.opaqueness = uint32_t(value);
        break;
    }
  }
  plan.inner = {x, y, x + std::max(width, 1), y + std::max(height, 1)};
  return plan;
}
}  // namespace

Window *OpenWindowTagList(const void *, const TagItem *tags) {
  if (Fails("OpenWindowTagList")) return nullptr;
  WindowTags plan = ReadTags(tags);
  // The window keeps the screen open from here on, so the lock is only for the moment.
  Screen *locked = plan.screen ? nullptr : LockPubScreen(plan.screen_name);
  if (locked) plan.screen = Record(locked);
  if (!plan.screen) return nullptr;
  Change change;
  if (locked) --plan.screen->locks;
  WindowRecord *window = AddWindow(plan);
  if (!window) return nullptr;
  window->screen_title = plan.screen_title;
  window->UserPort = plan.port;
  if (!SetWishes(window, plan.idcmp)) {
    RemoveWindow(window);
    return nullptr;
  }
  if (plan.flags & WFLG_ACTIVATE) Activate(window);
  return window;
}

void CloseWindow(Window *window) {
  if (!window) return;
  Change change;
  SetWishes(Record(window), 0);
  RemoveWindow(Record(window));
}

void SetWindowTitles(Window *window, const char *title, const char *screen_title) {
  auto *unchanged = reinterpret_cast<const char *>(intptr_t{-1});
  Change change;
  WindowRecord *record = Record(window);
  if (title != unchanged) window->Title = title;
  if (screen_title != unchanged) record->screen_title = screen_title;
  DrawBorders(record);
  if (TheDesk().active == record) DrawScreenTitle(record->home);
}

bool WindowLimits(Window *window, int min_width, int min_height, int max_width, int max_height) {
  Change change;
  WindowRecord *record = Record(window);
  auto set = [](int *limit, int value) {
    if (value) *limit = value < 0 ? INT16_MAX : value;
  };
  set(&record->min_width, min_width), set(&record->min_height, min_height);
  set(&record->max_width, max_width), set(&record->max_height, max_height);
  return window->Width >= record->min_width && window->Height >= record->min_height &&
         window->Width <= record->max_width && window->Height <= record->max_height;
}

void WindowToFront(Window *window) {
  Change change;
  RaiseWindow(Record(window));
}

void ActivateWindow(Window *window) {
  Change change;
  Activate(Record(window));
  if (!TheDesk().is_away) return;
  TheDesk().calls_user = true;
  DamageMonitor(Record(window)->home->monitor, {0, 0, 1, 1});  // the viewer looks at it
}

// A window has pixels of its own, so none are ever missing.
void BeginRefresh(Window *) {}
void EndRefresh(Window *, bool) {}
}  // namespace morphos
