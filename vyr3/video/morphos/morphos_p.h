// The MorphOS video driver from within: its records, and what its files do for each other. All of it belongs to the
// thread that started video, but for MOS_SendWakeupEvent. Events run the application's watchers, which may do anything:
// after sending one, look whether the window is still there.
#pragma once
#include <climits>
#include <proto/clipboard.h>
#include <proto/commodities.h>
#include <proto/exec.h>
#include <proto/input.h>
#include <proto/intuition.h>
#include <proto/timer.h>

#include "base/semaphore.h"
#include "core/debug_trace.h"
#include "events/events_p.h"
#include "events/mouse_p.h"
#include "events/window_ref_p.h"
#include "video/displays_p.h"
#include "video/window_p.h"

inline namespace morphos {
struct AppIcon;
struct AppWindow;
struct BitMap;
struct DiskObject;
struct GLContext;
struct VisualInfo;
struct WorkbenchClient;
}  // namespace morphos

#define MOS_TRACE(...) (DebugTraceEnabled() ? VYR_SYS_DebugTrace(__func__, __VA_ARGS__) : void())
#define MOS_TRACE_ENTRY() MOS_TRACE("%s", "")

// A message that the pump handles. The pump may run again within the handler, so they form a chain.
struct MessageInHand {
  IntuiMessage *message;  // null once it is replied
  MessageInHand *outer;
};

// Where the pointer was last seen, and what was done about it.
struct PointerTracker {
  Window *win;
  int x, y;  // on the screen
  bool inside, relative;
  VYR_Cursor *cursor;
};

struct HeldButton {
  bool down;
  const Window *window;  // that got the press and will get the release; null: it has gone meanwhile
};

// Learns on any thread that there is a new clip, and wakes the video thread for it.
struct ClipWatch : ClipHook {
  IOClipReq *request;  // null: nothing is heard
  Task *task;
  uint32_t signals;
  std::atomic<int32_t> newest;
  int32_t known;  // our own, or the last that was reported
};

// VYR_VideoDevice::driver_data
struct MOS_VideoData {
  char *app_name = nullptr;
  MsgPort user_port;    // of all windows
  MsgPort app_port;     // the Workbench: drops and AppIcons
  MsgPort notify_port;  // the Workbench screen closes and opens
  MsgPort broker_port;
  MsgPort timer_port;
  Screen *public_screen = nullptr;  // locked while video runs and the Workbench screen is open
  Screen *custom_screen = nullptr;  // of an exclusive full screen; all windows open there while it exists
  bool custom_screen_3d = false;
  VYR_Cursor *shown_cursor = nullptr;  // null: hidden
  PointerTracker tracker = {};
  float mouse_x = 0, mouse_y = 0;       // on the desktop
  HeldButton buttons[5] = {};           // by number
  VYR_WindowID deactivated_window = 0;  // that had the keyboard, until all messages of the pump are read
  int screensaver_suspend_count = 0;
  WorkbenchClient *workbench_client = nullptr;
  DiskObject *default_icon = nullptr;
  CxObj *broker = nullptr;
  NewBroker new_broker;
  MsgPort *input_port = nullptr;
  IOStdReq *input_request = nullptr;
  ClipWatch clip_watch = {};
  bool break_seen = false;     // by the last pump
  bool app_hidden = false;     // the Workbench screen is closed, and so is everything of ours
  bool app_switching = false;  // on the way there or back
  bool refresh_displays = false;
  int desktop_w = 0, desktop_h = 0;  // of public_screen, when the displays were read
  TimeRequest timer_request;
  Task *owner_task = nullptr;
  int wakeup_signal = -1;
  MessageInHand *in_hand = nullptr;
  int pumps = 0;        // that are running, one within the other
  bool ended = false;   // an event watcher ended video: the outermost pump frees the device
  Semaphore swap_lock;  // OpenGL's pictures are copied with it; windows open, close and change contexts with it
};

// VYR_Window::driver_data
struct MOS_WindowData {
  VYR_Window *window;
  Window *win;              // null while none is open
  void *saved_user_data;    // of a window that the application opened itself,
  const char *saved_title;  // which gets both back
  AppWindow *app_window;
  AppIcon *app_icon;  // while it is iconified
  char *title;        // in the system's character set; Intuition shows this very text
  VisualInfo *visual_info;
  Menu *menu;
  struct MOS_Framebuffer *framebuffer;
  GLContext *glcontext;
  BitMap *gl_bitmap;       // that it draws into
  Screen *gl_screen;       // or that it fills by itself
  bool gl_direct_refused;  // it can't do the latter
  bool was_maximized;
  bool grab_wanted, grab_active;
  bool reopen;                // it was closed with its screen and shall open again with the next one
  uint64_t reactivate_until;  // milliseconds: until then a lost activation is undone if it grabs the mouse
  bool skip_relative_motion;  // the next one
  bool activate_pending;
  bool box_pending;                // a place or size was asked for and not seen yet:
  VYR_Rect asked;                  // outer corner and inner size, on the screen; kSame where it doesn't matter
  VYR_Rect reported;               // its inner box
  void (*close_hook)(void *data);  // called just before win closes
  void *close_hook_data;
};

// VYR_VideoDisplay::driver_data
struct MOS_DisplayData {
  Screen *custom_screen;
  Object *monitor;
  char pubscreen_name[140];  // where its windows open; may be empty
  int x;                     // left edge on the desktop
};

// VYR_Cursor::driver_data
struct VYR_CursorData {
  Object *pointer;  // null: one of the system's own
  BitMap *bitmap;   // that it shows
  int type;         // of the system's pointer
};

inline MOS_VideoData *DriverData(const VYR_VideoDevice *device) {
  return static_cast<MOS_VideoData *>(device->driver_data);
}
inline MOS_WindowData *DriverData(const VYR_Window *window) {
  return window ? static_cast<MOS_WindowData *>(window->driver_data) : nullptr;
}
inline MOS_DisplayData *DriverData(const VYR_VideoDisplay *display) {
  return display ? static_cast<MOS_DisplayData *>(display->driver_data) : nullptr;
}
inline Window *SystemWindow(const VYR_Window *window) {
  const MOS_WindowData *data = DriverData(window);
  return data ? data->win : nullptr;
}
inline TagItem Tag(uint32_t tag, auto value) { return {tag, intptr_t(value)}; }
inline TagItem TagIf(bool given, uint32_t tag, auto value) { return {given ? tag : TAG_IGNORE, intptr_t(value)}; }
inline VYR_Rect InnerBox(const Window *win) {  // on its screen
  return {win->LeftEdge + win->BorderLeft, win->TopEdge + win->BorderTop,
          win->Width - win->BorderLeft - win->BorderRight, win->Height - win->BorderTop - win->BorderBottom};
}
inline uint32_t SignalMask(const MsgPort &port) { return port.signal < 0 ? 0 : 1u << port.signal; }

// helpers.cpp. What they return is the caller's; null without memory.
char *MOS_ConvertFromUTF8(const char *text, int from, int to);  // between any two sets; null text gives ""
char *MOS_GetEnv(const char *name);                             // a global variable; null when there is none
int MOS_SetEnv(const char *name, const char *value, int overwrite);
char *MOS_UnixToAmigaPath(const char *path);
uintptr_t MOS_GetAttr(const Object *object, uint32_t attribute);  // 0 for an unknown one

// clipboard.cpp
bool MOS_SetClipboardText(VYR_VideoDevice *device, const char *text);
char *MOS_GetClipboardText(VYR_VideoDevice *device);  // "" when there is none
bool MOS_HasClipboardText(VYR_VideoDevice *device);
void MOS_WatchClipboard(MOS_VideoData *driver);
void MOS_LeaveClipboard(MOS_VideoData *driver);
void MOS_ReportClipboard(VYR_VideoDevice *device);  // when another program has copied something

// device.cpp
bool MOS_InitPort(MsgPort *port);  // false when no signal is free
MsgPort *MOS_GetUserPort();

// windows.cpp
bool MOS_CreateWindow(VYR_VideoDevice *device, VYR_Window *window, VYR_PropertiesID properties);
void MOS_DestroyWindow(VYR_VideoDevice *device, VYR_Window *window);
bool MOS_CreateSystemWindow(VYR_VideoDevice *device, VYR_Window *window);  // opens win, unless it is minimized
void MOS_CloseWindow(VYR_VideoDevice *device, VYR_Window *window);         // not the application's own
void MOS_RecreateWindow(VYR_VideoDevice *device, VYR_Window *window);      // after changes that an open one can't take
void MOS_CloseWindows(VYR_VideoDevice *device, const Screen *screen);      // all on it; null: all
void MOS_OpenWindows(VYR_VideoDevice *device);                             // those that were closed so
void MOS_SetWindowLimits(VYR_Window *window, Window *win);
void MOS_WaitForWindowBox(MOS_WindowData *data);                 // a few ticks at most
void MOS_LoseButtons(MOS_VideoData *driver, const Window *win);  // no release that it would get counts any more
void MOS_RemoveAppIcon(MOS_WindowData *data);
void MOS_ReportGeometry(VYR_VideoDevice *device, VYR_Window *window);  // sends what changed

// menu.cpp
void MOS_AddMenu(MOS_VideoData *driver, MOS_WindowData *data);
void MOS_RemoveMenu(MOS_WindowData *data);
void MOS_HandleMenu(VYR_VideoDevice *device, VYR_Window *window, uint16_t code);

// window_operations.cpp
void MOS_SetWindowTitle(VYR_VideoDevice *device, VYR_Window *window);
bool MOS_SetWindowIcon(VYR_VideoDevice *device, VYR_Window *window, VYR_Surface *icon);
bool MOS_GetWindowBordersSize(VYR_VideoDevice *device, VYR_Window *window, int *top, int *left, int *bottom,
                              int *right);
void MOS_SetWindowMinMaxSize(VYR_VideoDevice *device, VYR_Window *window);
bool MOS_SyncWindow(VYR_VideoDevice *device, VYR_Window *window);
void MOS_RaiseWindow(VYR_VideoDevice *device, VYR_Window *window);
bool MOS_SetWindowPosition(VYR_VideoDevice *device, VYR_Window *window);
void MOS_SetWindowSize(VYR_VideoDevice *device, VYR_Window *window);
bool MOS_SetWindowGrab(VYR_VideoDevice *device, VYR_Window *window, bool grabbed);
bool MOS_SetWindowOpacity(VYR_VideoDevice *device, VYR_Window *window, float opacity);
void MOS_ShowWindow(VYR_VideoDevice *device, VYR_Window *window);
void MOS_HideWindow(VYR_VideoDevice *device, VYR_Window *window);
bool MOS_FlashWindow(VYR_VideoDevice *device, VYR_Window *window, VYR_FlashOperation operation);
bool MOS_UnsupportedWindowOp(VYR_Window *window, bool enabled);
void MOS_ChangeWindowStyle(VYR_VideoDevice *device, VYR_Window *window, bool on);
void MOS_WindowToFront(Window *win);
// Where a place on the desktop is on a screen. One on another monitor, which its window has left since, keeps its
// distance from that monitor's corner.
VYR_Rect MOS_ToScreen(VYR_Rect screen, const VYR_Rect &place);
void MOS_MoveSizeWindow(VYR_Window *window, const VYR_Rect &box);  // as MOS_WindowData::asked
constexpr int kSame = INT_MIN;
inline const char *const kSameTitle = reinterpret_cast<const char *>(intptr_t{-1});  // for SetWindowTitles
void MOS_UpdateWindowGrabState(MOS_WindowData *data);
void MOS_RevealWindow(VYR_VideoDevice *device, VYR_Window *window);   // shows it, whatever its state was
void MOS_ConcealWindow(VYR_VideoDevice *device, VYR_Window *window);  // the reverse
uint32_t MOS_Opaqueness(const VYR_Window *window);                    // what its Intuition window should have
bool MOS_SetOpaqueness(Window *win, uint32_t value);

// window_states.cpp
void MOS_IconifyWindow(VYR_VideoDevice *device, VYR_Window *window);    // null: all
void MOS_UniconifyWindow(VYR_VideoDevice *device, VYR_Window *window);  // null: all
void MOS_MinimizeWindow(VYR_VideoDevice *device, VYR_Window *window);
void MOS_MaximizeWindow(VYR_VideoDevice *device, VYR_Window *window);
void MOS_RestoreWindow(VYR_VideoDevice *device, VYR_Window *window);
FullscreenResult MOS_SetWindowFullscreen(VYR_VideoDevice *device, VYR_Window *window, VYR_VideoDisplay *display,
                                         FullscreenOperation operation);

// pump.cpp
void MOS_PumpEvents(VYR_VideoDevice *device);
int MOS_WaitEventTimeout(VYR_VideoDevice *device, int64_t timeout);
void MOS_SendWakeupEvent(VYR_VideoDevice *device, VYR_Window *window);
constexpr uint32_t kBreakSignals = 0xF000;  // CTRL-C to CTRL-F

// desktop.cpp: what the rest of the desktop tells the program
void MOS_HandleActivation(VYR_VideoDevice *device, VYR_Window *window, bool active);
void MOS_LeaveDeactivatedWindow(MOS_VideoData *driver);  // takes the keyboard from it, if no other window got it
void MOS_HandleBrokerMessages(VYR_VideoDevice *device);
void MOS_CheckWBEvents(VYR_VideoDevice *device);
void MOS_HandleScreenNotify(VYR_VideoDevice *device);

// pointer.cpp
void MOS_TrackPointer(MOS_VideoData *driver, MOS_WindowData *data);  // over this window; null: nothing to do
void MOS_ReleasePointerWindow(MOS_VideoData *driver, Window *win);
void MOS_ReleaseTrackedPointerWindow(MOS_VideoData *driver);
void MOS_ActivatePendingWindow(MOS_VideoData *driver, MOS_WindowData *data);

// mouse.cpp
void MOS_InitMouse();
void MOS_QuitMouse();
bool MOS_MovePointer(MOS_VideoData *driver, Screen *screen, float x, float y);

// displays.cpp
bool MOS_InitModes(VYR_VideoDevice *device);
void MOS_RefreshDisplays(VYR_VideoDevice *device);
void MOS_FollowDesktopSize(VYR_VideoDevice *device);
bool MOS_HasHardware3D(const VYR_VideoDevice *device);  // on any display
bool MOS_OpenDisplay(VYR_VideoDevice *device);
void MOS_CloseDisplay(VYR_VideoDevice *device, bool keep_notify);
void MOS_LeaveCustomScreen(VYR_VideoDevice *device);  // back to the desktop, unless a full screen still needs it
void MOS_StopBlanker(Screen *screen, bool stop);
bool MOS_GetDisplayBounds(VYR_VideoDevice *device, VYR_VideoDisplay *display, VYR_Rect *rect);
bool MOS_GetDisplayUsableBounds(VYR_VideoDevice *device, VYR_VideoDisplay *display, VYR_Rect *rect);
void MOS_GetDisplayModes(VYR_VideoDevice *device, VYR_VideoDisplay *display);
bool MOS_SetDisplayMode(VYR_VideoDevice *device, VYR_VideoDisplay *display, VYR_DisplayMode *mode);
VYR_DisplayID MOS_GetDisplayForWindow(VYR_VideoDevice *device, VYR_Window *window);
VYR_VideoDisplay *MOS_FindCustomDisplay(VYR_VideoDevice *device);  // whose screen the custom one is, or null
Screen *MOS_CustomScreenFor(VYR_VideoDevice *device, const VYR_Window *window, VYR_DisplayID id);  // or null

// framebuffer.cpp
bool MOS_CreateWindowFramebuffer(VYR_VideoDevice *device, VYR_Window *window, VYR_PixelFormat *format, void **pixels,
                                 int *pitch);
bool MOS_UpdateWindowFramebuffer(VYR_VideoDevice *device, VYR_Window *window, const VYR_Rect *rects, int count);
void MOS_DestroyWindowFramebuffer(VYR_VideoDevice *device, VYR_Window *window);

// opengl.cpp
bool MOS_GL_LoadLibrary(VYR_VideoDevice *device, const char *path);
void MOS_GL_UnloadLibrary(VYR_VideoDevice *device);
VYR_FunctionPointer MOS_GL_GetProcAddress(VYR_VideoDevice *device, const char *name);
VYR_GLContext MOS_GL_CreateContext(VYR_VideoDevice *device, VYR_Window *window);
bool MOS_GL_MakeCurrent(VYR_VideoDevice *device, VYR_Window *window, VYR_GLContext context);
bool MOS_GL_SetSwapInterval(VYR_VideoDevice *device, int interval);
bool MOS_GL_GetSwapInterval(VYR_VideoDevice *device, int *interval);
bool MOS_GL_SwapWindow(VYR_VideoDevice *device, VYR_Window *window);
bool MOS_GL_DestroyContext(VYR_VideoDevice *device, VYR_GLContext context);
void MOS_GL_DetachScreenContexts(VYR_VideoDevice *device, const Screen *screen);  // before it closes
bool MOS_GL_ResizeContext(VYR_VideoDevice *device, VYR_Window *window);           // after its window changed

// keys.cpp
extern const uint8_t kRawKeyScancodes[0x72];
void MOS_MapRawKey();
void MOS_FollowKeymap(uint8_t raw);           // a key was pressed: the user may have chosen another layout
void MOS_SyncModifiers(uint16_t qualifiers);  // the keyboard's modifiers follow the system's

// message_box.cpp
bool MOS_ShowMessageBox(const VYR_MessageBoxData *data, int *button);

void MOS_AbortFileDialogs();  // as if the user cancelled them; their threads end soon
