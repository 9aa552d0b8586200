// What intuition knows: monitors, their screens, the windows on them, the pointer, and who is active.
//
// Changes happen under a Change, which holds Forbid and pixels_lock, so either of them is enough to read. Programs take
// messages off their ports by hand under Forbid, so messages are sent under it too.
#pragma once
#include <algorithm>
#include <string>
#include <vector>

#include <control_intuition.h>

#include "platform/exec/inside.h"
#include "platform/graphics/drawing.h"
#include "platform/intuition/inside.h"

inline namespace morphos {

struct MonitorRecord;
struct ScreenRecord;
struct WindowRecord;

class Change {
 public:
  Change() { Forbid(), pixels_lock.lock(); }
  ~Change() { pixels_lock.unlock(), Permit(); }
  Change(const Change &) = delete;
};

struct ModeRecord : Object {  // also what graphics.library calls a DisplayInfo
  MonitorRecord *monitor;
  uint32_t id;
  int width, height, depth;
};

struct MonitorRecord : Object {  // never freed: programs may keep the object
  std::string name;
  int number = 0;
  bool present = true;
  int width = 0, height = 0;        // of its public screens: less than its mode while the viewer shows it in a window
  std::vector<ModeRecord *> modes;  // the first is the desktop's
  std::vector<ScreenRecord *> screens;  // the front one first
  std::vector<Area> damage;             // of the front screen, for the viewer
  bool warped = false;                  // a program moved the pointer
  int warp_x = 0, warp_y = 0;           // there
};

struct ScreenSurface : Surface {
  ScreenRecord *screen;
};
struct ScreenRecord : Screen {
  MonitorRecord *monitor;
  ModeRecord *mode;
  ScreenSurface surface;
  std::string public_name;  // "" for a program's own
  int locks = 0;
  bool stop_blanker = false;
  std::vector<WindowRecord *> windows;  // the front one first
};

struct PointerImage : Object {
  const BitMap *bitmap;
  int x, y;  // the image's left top from the hot spot
};

struct WindowSurface : Surface {
  WindowRecord *window;
};
struct WindowRecord : Window {
  RastPort port;
  WindowSurface surface;
  ScreenRecord *home;  // the screen
  const char *screen_title = nullptr;
  uint32_t opaqueness = UINT32_MAX;
  int min_width = 1, min_height = 1, max_width = INT16_MAX, max_height = INT16_MAX;  // with the borders
  bool on_top = false, own_port = false;
  intptr_t extra_gadgets = 0;
  Gadget iconify = {ETI_Iconify}, jump = {ETI_Jump};
  struct Menu *menu = nullptr;
  const PointerImage *pointer = nullptr;  // null: the normal one
  intptr_t pointer_type = POINTERTYPE_NORMAL;
  uint64_t activated = 0;  // counts activations: the latest is the greatest
  Area wanted = {};        // a box that is still to be granted; empty: none
  Area chosen = {};        // its box, unless the screen has become too small for that
  bool was_inside = true;  // of the screen, wholly, when that was chosen
  WindowCover *cover = nullptr;
  bool system = false;  // a menu: the pointer and programs don't see it

  Area Box() const { return {LeftEdge, TopEdge, LeftEdge + Width, TopEdge + Height}; }
  Area Inner() const { return {BorderLeft, BorderTop, Width - BorderRight, Height - BorderBottom}; }
};

struct Desk {
  std::vector<MonitorRecord *> monitors;
  WindowRecord *active = nullptr;
  bool is_away = false;              // the user works with another program of the real desktop: no window is active
  WindowRecord *resting = nullptr;   // active again when the user comes back
  bool calls_user = false;           // for TakeCall
  WindowRecord *obtainer = nullptr;  // gets all mouse events
  ScreenRecord *pointer_screen = nullptr;
  int pointer_x = 0, pointer_y = 0;
  int step_x = 1, step_y = 1;  // AdjustWindowSizes
  bool hardware_3d = false;
};
Desk &TheDesk();  // under pixels_lock

// Places and lengths have 16 bits, whatever programs ask for.
inline int ToSystem(intptr_t length) { return int(std::clamp<intptr_t>(length, INT16_MIN, INT16_MAX)); }

inline WindowRecord *Record(Window *window) { return static_cast<WindowRecord *>(window); }
inline ScreenRecord *Record(Screen *screen) { return static_cast<ScreenRecord *>(screen); }

// Monitors and screens
MonitorRecord *AddMonitorRecord(const char *name, int width, int height);
MonitorRecord *MonitorNumber(int number);  // the first one if there is none with this number
ModeRecord *FindMode(uint32_t id);
ScreenRecord *AddScreen(MonitorRecord *monitor, ModeRecord *mode, int width, int height, bool title_bar);
ScreenRecord *AddPublicScreen(MonitorRecord *monitor, const char *name);
void RemoveScreen(ScreenRecord *screen);
void ShowScreen(ScreenRecord *screen);  // brings it to the front
void DrawScreenTitle(ScreenRecord *screen);
bool IsFixed(const ScreenRecord *screen);     // a program relies on its size: it is its own, or filled by a window
bool GiveWholeMonitor(ScreenRecord *screen);  // false when it had that

// Windows. All of these within a Change.
struct WindowPlan {
  ScreenRecord *screen = nullptr;
  Area inner = {0, 0, 200, 100};  // where, and how large inside; left and top are the outer ones
  uint32_t flags = 0;
  const char *title = nullptr;
  intptr_t extra_gadgets = 0;
  bool on_top = false;
  uint32_t opaqueness = UINT32_MAX;
};
WindowRecord *AddWindow(const WindowPlan &plan);  // null without memory
void RemoveWindow(WindowRecord *window);
void SetBox(WindowRecord *window, Area box);
void RaiseWindow(WindowRecord *window);
void SwapDepth(WindowRecord *window);                  // to the front, or if it is there, to the back
void Activate(WindowRecord *window);                   // null: none
WindowRecord *LastActive(const ScreenRecord *screen);  // or null
void SetOpaqueness(WindowRecord *window, uint32_t value);
void ForgetWindow(WindowRecord *window);  // the mouse lets it go
WindowRecord *FindWindowAt(ScreenRecord *screen, int x, int y);
void UpdateMouse(WindowRecord *window);                  // its MouseX and MouseY
void RequestBox(WindowRecord *window, const Area &box);  // grants it now or later

// Messages. Under Forbid; nothing happens when the window doesn't want this class.
struct MessageContent {
  uint16_t code = 0;
  void *address = nullptr;
  int way_x = 0, way_y = 0;  // that the mouse went
  uint32_t character = 0;
  bool repeats = false;  // a key that is held down
};
void Send(WindowRecord *window, uint32_t message_class, const MessageContent &content = {});
void CloseLastMessage();                                 // later news goes into others
bool SetWishes(WindowRecord *window, uint32_t classes);  // with or without a port; false if it can't be made
uint32_t MessageCharacter(const IntuiMessage *message);

// The picture. Under pixels_lock.
void Damage(ScreenRecord *screen, const Area &area);  // nothing, unless it is in front
void DamageMonitor(MonitorRecord *monitor, const Area &area);
void DamagePointer();   // where it is
bool IsPictureShown();  // on the user's desktop
PointerImage *SystemPointer(intptr_t type);

// Frames and gadgets. Under pixels_lock.
void DrawBorders(WindowRecord *window);
Area PartBox(const WindowRecord *window, WindowPart part);  // in the window; empty when it has none
void SetBorders(WindowRecord *window);

// Menus, while the menu button is down. Within a Change.
void OpenMenus(WindowRecord *window);  // nothing when it has none
void PointAtMenu(int x, int y);
void CloseMenus();                     // picks what the pointer is on
void DropMenus(WindowRecord *window);  // they or their window go away
bool AreMenusOpen();
void PickItem(WindowRecord *window, int menu, int item);
bool PickByKey(WindowRecord *window, uint32_t character);

// Requesters. Within a Change.
bool CanAnyoneAnswer();   // the user sees them, or a test watches them
void CancelRequesters();  // all of them: the user has gone

}  // namespace morphos
