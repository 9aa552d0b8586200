// Screens: public ones, on which every program may open windows, and those of single programs. Any thread.
#include <algorithm>
#include <cstring>

#include "platform/intuition/intuition_p.h"

inline namespace morphos {
namespace {
constexpr int kBarHeight = 18;
constexpr uint32_t kBackground = 0xFF5B7184, kBar = 0xFFD6DADF, kBarShadow = 0xFF3A444E, kBarText = 0xFF20262C;

// Under pixels_lock. The pointer is now on this screen, which may be none.
void PutPointer(ScreenRecord *screen) {
  Desk &desk = TheDesk();
  desk.pointer_screen = screen;
  if (!screen) return;
  desk.pointer_x = std::min<int>(desk.pointer_x, screen->Width - 1);
  desk.pointer_y = std::min<int>(desk.pointer_y, screen->Height - 1);
  screen->MouseX = int16_t(desk.pointer_x), screen->MouseY = int16_t(desk.pointer_y);
}

void ScreenChanged(Surface *surface, const Area &area) { Damage(static_cast<ScreenSurface *>(surface)->screen, area); }

// Within a Change. False without memory.
bool SetScreenSize(ScreenRecord *screen, int width, int height) {
  BitMap *bitmap = AllocBitMap(uint32_t(width), uint32_t(height), uint32_t(screen->mode->depth), 0, nullptr);
  if (!bitmap) return false;
  FreeBitMap(screen->RastPort.BitMap);
  screen->RastPort.BitMap = bitmap;
  screen->Width = int16_t(width), screen->Height = int16_t(height);
  screen->ViewPort = {int16_t(width), int16_t(height)};
  screen->surface.clip = Whole(bitmap);
  FillArea({bitmap, Whole(bitmap)}, Whole(bitmap), kBackground);
  return true;
}

template <class Test>
ScreenRecord *FindScreen(Test test) {
  for (auto *monitor : TheDesk().monitors)
    for (auto *screen : monitor->screens)
      if (test(screen)) return screen;
  return nullptr;
}
ScreenRecord *FindPublic(const char *name) {
  return FindScreen(
      [=](auto *screen) { return !screen->public_name.empty() && !strcasecmp(screen->public_name.c_str(), name); });
}
ScreenRecord *Workbench() { return FindPublic("Workbench"); }

// The list that LockPubScreenList gives out, under Forbid.
struct PublicList {
  ExecList list;
  int locks = 0;
};
PublicList &public_list = *new PublicList;

void ClearPublicList() {
  while (auto *node = static_cast<PubScreenNode *>(RemHead(&public_list.list))) {
    free(const_cast<char *>(node->name));
    delete node;
  }
}
}  // namespace

ScreenRecord *AddScreen(MonitorRecord *monitor, ModeRecord *mode, int width, int height, bool title_bar) {
  auto *screen = new ScreenRecord{{{Object::kScreen}}, monitor, mode};
  screen->surface = {{{}, ScreenChanged}, screen};
  screen->RastPort.Layer = &screen->surface;
  screen->BarHeight = kBarHeight;
  screen->Flags = title_bar ? SHOWTITLE : 0;
  if (!SetScreenSize(screen, width, height)) {
    delete screen;
    return nullptr;
  }
  ShowScreen(screen);
  return screen;
}

void ShowScreen(ScreenRecord *screen) {
  const Desk &desk = TheDesk();
  auto &screens = screen->monitor->screens;
  if (!screens.empty() && screens.front() == screen) return;
  std::erase(screens, screen);
  screens.insert(screens.begin(), screen);
  Damage(screen, Whole(screen->RastPort.BitMap));
  if (!desk.pointer_screen || desk.pointer_screen->monitor == screen->monitor) PutPointer(screen);
}

// Only when it is no window's home.
void RemoveScreen(ScreenRecord *screen) {
  MonitorRecord *monitor = screen->monitor;
  std::erase(monitor->screens, screen);
  ScreenRecord *next = monitor->screens.empty() ? nullptr : monitor->screens.front();
  if (TheDesk().pointer_screen == screen) PutPointer(next);
  if (next)
    Damage(next, Whole(next->RastPort.BitMap));
  else
    DamageMonitor(monitor, {0, 0, monitor->width, monitor->height});
  if (next && !TheDesk().active) Activate(LastActive(next));
  FreeBitMap(screen->RastPort.BitMap);
  delete screen;
}

void DrawScreenTitle(ScreenRecord *screen) {
  if (!(screen->Flags & SHOWTITLE)) return;
  const BitMap *bitmap = screen->RastPort.BitMap;
  Area bar = {0, 0, bitmap->Width, kBarHeight + 1};
  Canvas canvas = {bitmap, bar};
  FillArea(canvas, bar, kBar);
  FillArea(canvas, {0, kBarHeight, bar.right, bar.bottom}, kBarShadow);
  const WindowRecord *active = TheDesk().active;
  const char *title = active && active->home == screen && active->screen_title ? active->screen_title : screen->Title;
  if (title) DrawString(canvas, 8, (kBarHeight - kTextHeight) / 2 + 1, title, kBarText);
  Damage(screen, bar);
}

Screen *LockPubScreen(const char *name) {
  if (Fails("LockPubScreen")) return nullptr;
  Change change;
  ScreenRecord *screen = name ? FindPublic(name) : Workbench();
  if (screen) ++screen->locks;
  return screen;
}

void UnlockPubScreen(const char *name, Screen *screen) {
  Change change;
  ScreenRecord *record = screen ? Record(screen) : name ? FindPublic(name) : nullptr;
  if (record && record->locks) --record->locks;
}

ExecList *LockPubScreenList() {
  if (Fails("LockPubScreenList")) return nullptr;
  Change change;
  if (!public_list.locks++) {
    for (auto *monitor : TheDesk().monitors)
      for (auto *screen : monitor->screens)
        if (!screen->public_name.empty()) {
          auto *node = new PubScreenNode{{}, strdup(screen->public_name.c_str())};
          AddTail(&public_list.list, node);
        }
  }
  ExecList *list = IsListEmpty(&public_list.list) ? nullptr : &public_list.list;
  if (!list) --public_list.locks;
  return list;
}

void UnlockPubScreenList() {
  Change change;
  if (public_list.locks && !--public_list.locks) ClearPublicList();
}

namespace {
struct ScreenPlan {
  MonitorRecord *monitor = nullptr;
  int width = 0, height = 0, depth = 32;
  uint32_t mode_id = INVALID_ID;
  const char *title = nullptr;
  bool show_title = true, quiet = false;
  int32_t *error = nullptr;
};

ScreenPlan ReadTags(const TagItem *tags) {
  ScreenPlan plan;
  for (; tags && tags->tag != TAG_DONE; ++tags) {
    intptr_t value = tags->data;
    switch (tags->tag) {
      case SA_Width:
        plan.width = int(value);
        break;
      case SA_Height:
        plan.height = int(value);
        break;
      case SA_Depth:
        plan.depth = int(value);
        break;
      case SA_Title:
        plan.title = reinterpret_cast<const char *>(value);
        break;
      case SA_ErrorCode:
        plan.error = reinterpret_cast<int32_t *>(value);
        break;
      case SA_DisplayID:
        plan.mode_id = uint32_t(value);
        break;
      case SA_ShowTitle:
        plan.show_title = value;
        break;
      case SA_Quiet:
        plan.quiet = value;
        break;
      case SA_Monitor:
        plan.monitor = reinterpret_cast<MonitorRecord *>(value);
        break;
    }
  }
  return plan;
}

// Fills in what the plan left open. Returns an error, or 0.
int32_t Complete(ScreenPlan *plan, ModeRecord **mode) {
  if (plan->monitor && !plan->monitor->present) return OSERR_NOMONITOR;
  MonitorRecord *monitor = plan->monitor ? plan->monitor : MonitorNumber(0);
  *mode = plan->mode_id == INVALID_ID ? monitor->modes[0] : FindMode(plan->mode_id);
  if (!*mode || (plan->monitor && (*mode)->monitor != plan->monitor)) return OSERR_UNKNOWNMODE;
  if (plan->depth > 32) return OSERR_TOODEEP;
  if (plan->width <= 0) plan->width = (*mode)->width;
  if (plan->height <= 0) plan->height = (*mode)->height;
  return 0;
}
}  // namespace

Screen *OpenScreenTagList(const void *, const TagItem *tags) {
  ScreenPlan plan = ReadTags(tags);
  ScreenRecord *screen = nullptr;
  int32_t error = OSERR_NOMEM;
  if (!Fails("OpenScreenTagList")) {
    Change change;
    ModeRecord *mode = nullptr;
    error = Complete(&plan, &mode);
    if (!error) {
      bool title_bar = plan.show_title && !plan.quiet;
      screen = AddScreen(mode->monitor, mode, plan.width, plan.height, title_bar);
      if (!screen) error = OSERR_NOMEM;
    }
    if (screen) {
      screen->Title = plan.title;
      DrawScreenTitle(screen);
    }
  }
  if (error && plan.error) *plan.error = error;
  return screen;
}

bool CloseScreen(Screen *screen) {
  if (!screen) return true;
  Change change;
  ScreenRecord *record = Record(screen);
  if (!record->windows.empty() || record->locks || !record->public_name.empty()) return false;
  RemoveScreen(record);
  return true;
}

void ScreenToFront(Screen *screen) {
  Change change;
  if (screen) ShowScreen(Record(screen));
}

// What there is to know of a screen's look is in its record.
DrawInfo *GetScreenDrawInfo(Screen *screen) { return reinterpret_cast<DrawInfo *>(screen); }
void FreeScreenDrawInfo(Screen *, DrawInfo *) {}
uintptr_t GetSkinInfoAttrA(DrawInfo *info, uint32_t attribute, const TagItem *) {
  if (!info || attribute != SI_ScreenTitlebarHeight) return 0;
  return uintptr_t(reinterpret_cast<Screen *>(info)->BarHeight);
}

// Within a Change.
ScreenRecord *AddPublicScreen(MonitorRecord *monitor, const char *name) {
  ScreenRecord *screen = AddScreen(monitor, monitor->modes[0], monitor->width, monitor->height, true);
  if (!screen) return nullptr;
  screen->public_name = name;
  screen->Title = screen->public_name.c_str();
  DrawScreenTitle(screen);
  return screen;
}

static bool RemovePublicScreen(ScreenRecord *screen) {
  if (screen->locks || !screen->windows.empty()) return false;
  RemoveScreen(screen);
  return true;
}

bool CloseWorkbenchScreen() {
  Change change;
  ScreenRecord *screen = Workbench();
  return !screen || RemovePublicScreen(screen);
}

bool OpenWorkbenchScreen() {
  Change change;
  return Workbench() || AddPublicScreen(MonitorNumber(0), "Workbench");
}

int AddMonitor(const char *name, int width, int height, const char *public_screen) {
  Change change;
  if (width <= 0 || height <= 0 || (public_screen && FindPublic(public_screen))) return -1;
  MonitorRecord *monitor = AddMonitorRecord(name, width, height);
  return !public_screen || AddPublicScreen(monitor, public_screen) ? monitor->number : -1;
}

bool RemoveMonitor(const char *name) {
  Change change;
  for (auto *monitor : TheDesk().monitors) {
    if (!monitor->present || !monitor->number || monitor->name != name) continue;
    while (!monitor->screens.empty())
      if (!RemovePublicScreen(monitor->screens.front())) return false;
    monitor->present = false;
    return true;
  }
  return false;
}

// The screen has another size. What the user had wholly in sight stays there, and is back in its place when there is
// room again.
static void FitWindow(WindowRecord *window) {
  Area chosen = window->chosen;
  bool was_inside = window->was_inside;
  int x = std::max(std::min(chosen.left, window->home->Width - chosen.Width()), 0);
  int y = std::max(std::min(chosen.top, window->home->Height - chosen.Height()), 0);
  SetBox(window, was_inside ? Move(chosen, x - chosen.left, y - chosen.top) : chosen);
  window->chosen = chosen;
  window->was_inside = was_inside;
}

static void ResizePublicScreens(MonitorRecord *monitor, int width, int height) {
  if (width <= 0 || height <= 0 || (monitor->width == width && monitor->height == height)) return;
  monitor->width = width, monitor->height = height;
  for (auto *screen : monitor->screens) {
    if (screen->public_name.empty() || !SetScreenSize(screen, width, height)) continue;
    DrawScreenTitle(screen);
    for (auto *window : screen->windows) FitWindow(window);
    Damage(screen, Whole(screen->RastPort.BitMap));
  }
  if (TheDesk().pointer_screen) PutPointer(TheDesk().pointer_screen);
}

bool IsFixed(const ScreenRecord *screen) {
  return screen->public_name.empty() || std::any_of(screen->windows.begin(), screen->windows.end(), [=](auto *window) {
           return window->Flags & WFLG_BORDERLESS && window->Width >= screen->Width && window->Height >= screen->Height;
         });
}

bool GiveWholeMonitor(ScreenRecord *screen) {
  const ModeRecord *mode = screen->mode;
  if (screen->public_name.empty() || (screen->Width == mode->width && screen->Height == mode->height)) return false;
  ResizePublicScreens(screen->monitor, mode->width, mode->height);
  return screen->Width == mode->width && screen->Height == mode->height;
}

void ResizeMonitor(int number, int width, int height) {
  Change change;
  MonitorRecord *monitor = MonitorNumber(number);
  if (monitor->screens.empty() || !IsFixed(monitor->screens.front())) ResizePublicScreens(monitor, width, height);
}

void SetMonitorSize(int number, int width, int height) {
  Change change;
  MonitorRecord *monitor = MonitorNumber(number);
  if (width <= 0 || height <= 0) return;
  monitor->modes[0]->width = width, monitor->modes[0]->height = height;
  ResizePublicScreens(monitor, width, height);
}
}  // namespace morphos
