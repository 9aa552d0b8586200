// The Intuition window behind each window of the library: opened, closed, and opened anew for changes that an open one
// can't take. The thread that started video.
#include <proto/charsets.h>
#include <proto/workbench.h>
#include <vyr3/format.h>
#include <vyr3/keyboard.h>
#include <vyr3/timer.h>

#include <algorithm>

#include "base/owner.h"
#include "events/keyboard_p.h"
#include "system/lock_p.h"
#include "morphos_p.h"

// Opens, equips, closes and reopens the system windows, and takes over ones that the application
// opened itself. The record in driver_data outlives the system window: MOS_CloseWindow only
// empties `win`, and MOS_RecreateWindow opens the next one from the flags, title and `windowed`
// box that remain. Opening goes from OpenSomewhere, which picks a screen, through a Place to
// OpenAt, and Furnish then attaches what belongs to the new window. MOS_CloseWindow undoes that
// before the window goes. An adopted window is left out of closing and reopening, and GiveBack
// returns it as it was.
static constexpr char kMenuProperty[] = "VYR.window.morphos.menu";

static bool IsExternal(const VYR_Window *window) { return window->flags & VYR_WINDOW_EXTERNAL; }

// What it looks like and what it reports.

static uint32_t StyleOf(VYR_WindowFlags flags) {
  // With WFLG_RMBTRAP the right button arrives as an ordinary button message and doesn't open the
  // menu bar.
  uint32_t style = WFLG_SIMPLE_REFRESH | WFLG_REPORTMOUSE | WFLG_ACTIVATE | WFLG_RMBTRAP;
  if (flags & VYR_WINDOW_HIDDEN) style &= ~WFLG_ACTIVATE;  // the user goes on in another one
  if (flags & VYR_WINDOW_FULLSCREEN) return style | WFLG_BORDERLESS;
  if (flags & VYR_WINDOW_RESIZABLE) style |= WFLG_SIZEGADGET | WFLG_SIZEBBOTTOM;
  // Comes after the size gadget, so a window without borders can still be resizable. Only one with
  // borders gets the title bar and its gadgets.
  if (flags & VYR_WINDOW_BORDERLESS) return style | WFLG_BORDERLESS;
  return style | WFLG_DRAGBAR | WFLG_DEPTHGADGET | WFLG_CLOSEGADGET;
}

static uint32_t ReportsOf(VYR_WindowFlags flags) {
  uint32_t reports = IDCMP_REFRESHWINDOW | IDCMP_MOUSEBUTTONS | IDCMP_MOUSEMOVE | IDCMP_RAWKEY | IDCMP_ACTIVEWINDOW |
                     IDCMP_INACTIVEWINDOW;
  if (VYR_MouseRelativeModeEnabled()) reports |= IDCMP_DELTAMOVE;  // steps of the mouse in place of places
  // Full screen windows have no gadgets and aren't moved or sized by the user, so the reports
  // about that are left out.
  if (flags & VYR_WINDOW_FULLSCREEN) return reports;
  reports |= IDCMP_CHANGEWINDOW;
  if (flags & VYR_WINDOW_RESIZABLE) reports |= IDCMP_NEWSIZE;
  if (flags & VYR_WINDOW_BORDERLESS) return reports;
  return reports | IDCMP_GADGETUP | IDCMP_MENUPICK | IDCMP_CLOSEWINDOW;
}

// Where it opens.

struct Place {
  const char *name;  // of the public screen, or null
  VYR_DisplayID id;  // 0 on the custom screen and the default one
  // Names the screen as a custom screen, a public screen or the name of one; it goes unchanged
  // into the tags that open the window.
  TagItem screen_tag;
  VYR_Rect box;  // outer corner and inner size, on the screen
};

// The window's place on the desktop, seen from a screen that begins at left.
static VYR_Rect FindBox(VYR_Window *window, const Screen *screen, int left) {
  if (window->flags & VYR_WINDOW_FULLSCREEN) return {0, 0, screen->Width, screen->Height};
  // A reference on purpose: a place that was left open or centered is worked out once and written
  // back, so the window opens at the same spot the next time.
  VYR_Rect &wanted = window->windowed;
  auto is_open = [](int c) { return IsUndefinedPosition(c) || IsCenteredPosition(c); };
  // On a screen that begins at 1920 and is 1280 wide, a window of 640 gets 1920 + 320 = 2240,
  // which MOS_ToScreen turns into 320 on that screen.
  if (is_open(wanted.x)) window->x = wanted.x = left + (screen->Width - wanted.w) / 2;
  if (is_open(wanted.y)) window->y = wanted.y = (screen->Height - wanted.h) / 2;
  return MOS_ToScreen({left, 0, screen->Width, screen->Height}, wanted);
}

static Place OnCustomScreen(VYR_VideoDevice *device, VYR_Window *window) {
  Screen *screen = DriverData(device)->custom_screen;
  const MOS_DisplayData *data = DriverData(MOS_FindCustomDisplay(device));
  return {nullptr, 0, Tag(WA_CustomScreen, screen), FindBox(window, screen, data ? data->x : 0)};
}

// On the public screen of a display; 0: on the default one.
static Place OnPublicScreen(VYR_VideoDevice *device, VYR_Window *window, VYR_DisplayID id) {
  Screen *usual = DriverData(device)->public_screen;
  const MOS_DisplayData *data = id ? DriverData(VYR_GetVideoDisplay(id)) : nullptr;
  int left = data ? data->x : 0;
  // A display without a named screen of its own shares the default public screen.
  if (!data || !*data->pubscreen_name) return {nullptr, id, Tag(WA_PubScreen, usual), FindBox(window, usual, left)};
  // The lock keeps the screen from closing while its size is read. It isn't held until the window
  // opens: if the screen goes away in between, or couldn't be locked at all, opening by name fails
  // and OpenSomewhere tries elsewhere.
  Screen *screen = LockPubScreen(data->pubscreen_name);
  VYR_Rect box = FindBox(window, screen ? screen : usual, left);
  if (screen) UnlockPubScreen(nullptr, screen);
  return {data->pubscreen_name, id, Tag(WA_PubScreenName, data->pubscreen_name), box};
}

// Opening.

static Window *OpenAt(VYR_VideoDevice *device, VYR_Window *window, const Place &place) {
  const MOS_WindowData *data = DriverData(window);
  bool has_title = !(window->flags & (VYR_WINDOW_BORDERLESS | VYR_WINDOW_FULLSCREEN));
  // The gadget for jumping to another display makes sense only if there is one.
  intptr_t gadgets = device->num_displays > 1 ? ETG_ICONIFY | ETG_JUMP : ETG_ICONIFY;
  // All windows opened here share the driver's one port, so a message has to be matched to its
  // window by IDCMPWindow. The titles are passed as pointers into the record and must live as long
  // as the window shows them. A hidden window opens with opaqueness 0 and so doesn't flicker up.
  const TagItem tags[] = {Tag(WA_Left, place.box.x),
                          Tag(WA_Top, place.box.y),
                          Tag(WA_InnerWidth, place.box.w),
                          Tag(WA_InnerHeight, place.box.h),
                          Tag(WA_Flags, StyleOf(window->flags)),
                          place.screen_tag,
                          Tag(WA_ScreenTitle, data->title),
                          TagIf(has_title, WA_Title, data->title),
                          Tag(WA_UserPort, &DriverData(device)->user_port),
                          Tag(WA_Opaqueness, MOS_Opaqueness(window)),
                          Tag(WA_StayTop, bool(window->flags & VYR_WINDOW_ALWAYS_ON_TOP)),
                          Tag(WA_IDCMP, ReportsOf(window->flags)),
                          Tag(WA_ExtraTitlebarGadgets, gadgets),
                          Tag(WA_GimmeZeroZero, true),
                          {TAG_DONE, 0}};
  return OpenWindowTagList(nullptr, tags);
}

// Another display to try: where the user is, where the window was, the first one.
static VYR_DisplayID FindOtherDisplay(VYR_Window *window, VYR_DisplayID tried) {
  VYR_Window *focus = VYR_GetKeyboardFocus();
  for (VYR_DisplayID id :
       {focus ? VYR_GetDisplayForWindow(focus) : 0, VYR_GetDisplayForWindow(window), VYR_GetPrimaryDisplay()}) {
    // Skips 0, which means no display, and the one that has just failed. If nothing is left, the 0
    // returned below leads OnPublicScreen to the default screen.
    if (id && id != tried) return id;
  }
  return 0;
}

static Window *OpenAt(VYR_VideoDevice *device, VYR_Window *window, const Place &place, int attempt) {
  if (Window *win = OpenAt(device, window, place)) return win;
  // All that follows only serves the trace.
  if (!DebugTraceEnabled()) return nullptr;
  const VYR_Rect &box = place.box;
  char screen[160];
  if (place.screen_tag.tag == WA_CustomScreen)
    VYR_FormatString(screen, sizeof screen, "CustomScreen=%p", reinterpret_cast<void *>(place.screen_tag.data));
  else
    VYR_FormatString(screen, sizeof screen, "pubname=%s did=%u", place.name ? place.name : "<none>", place.id);
  MOS_TRACE("Failed to create Window attempt=%d (%s box=%d,%d %dx%d flags=0x%08x idcmp=0x%08x)", attempt, screen, box.x,
            box.y, box.w, box.h, StyleOf(window->flags), ReportsOf(window->flags));
  return nullptr;
}

static Window *OpenSomewhere(VYR_VideoDevice *device, VYR_Window *window) {
  VYR_DisplayID id = window->pending_displayID ? window->pending_displayID : VYR_GetDisplayForWindow(window);
  // There is one custom screen and no alternative to it, so a failure here is final.
  if (MOS_CustomScreenFor(device, window, id)) return OpenAt(device, window, OnCustomScreen(device, window), 1);
  for (int attempt = 1; attempt <= 2; ++attempt) {
    if (Window *win = OpenAt(device, window, OnPublicScreen(device, window, id), attempt)) return win;
    // That display refused the window, so the wish for it is dropped before another is chosen. If
    // display 2 fails while the keyboard focus is on display 1, the second attempt opens on 1.
    window->pending_displayID = 0;
    id = FindOtherDisplay(window, id);
  }
  return nullptr;
}

static void AddAppWindow(MOS_VideoData *driver, MOS_WindowData *data) {
  data->app_window = AddAppWindowA(0, data->window->id, data->win, &driver->app_port, nullptr);
  // A window that couldn't be registered works all the same; MOS_CloseWindow checks for null
  // before it removes the registration.
  if (data->app_window)
    MOS_TRACE("AddAppWindow OK");
  else
    MOS_TRACE("Couldn't create AppWindow");
}

// Gives a window that has just opened all that belongs to it.
static void Furnish(VYR_VideoDevice *device, VYR_Window *window) {
  MOS_WindowData *data = DriverData(window);
  VYR_PropertiesID properties = VYR_GetWindowProperties(window);
  VYR_SetPointerProperty(properties, "VYR.window.morphos.window", data->win);
  // Leads from the Intuition window back to the record.
  data->win->UserData = data;
  data->skip_relative_motion = true;
  // These describe the system window and not the record: the new one holds no grab and has no
  // request open, whatever the last one had.
  data->grab_active = data->reopen = data->box_pending = false;
  bool fullscreen = window->flags & VYR_WINDOW_FULLSCREEN;
  if (!fullscreen && window->flags & VYR_WINDOW_RESIZABLE) MOS_SetWindowLimits(window, data->win);
  AddAppWindow(DriverData(device), data);
  // A full screen window has no title bar and no menu reports. Elsewhere the menu is there unless
  // the property says no.
  if (!fullscreen && VYR_GetBooleanProperty(properties, kMenuProperty, true)) MOS_AddMenu(DriverData(device), data);
}

bool MOS_CreateSystemWindow(VYR_VideoDevice *device, VYR_Window *window) {
  MOS_TRACE_ENTRY();
  const MOS_VideoData *driver = DriverData(device);
  MOS_WindowData *data = DriverData(window);
  if (!data || (!driver->public_screen && !driver->custom_screen)) return false;
  // Adopted windows end here too, since `win` is already set for them. They are never furnished.
  if (data->win) return MOS_WindowToFront(data->win), true;
  // Succeeds without a system window, so callers have to check `win` and not just the result.
  // MOS_RevealWindow opens it later.
  if (window->flags & VYR_WINDOW_MINIMIZED) {
    window->windowed = window->floating;  // when it opens, its pending flags may maximize it again
    return true;
  }
  // Kept from one system window to the next, so it is converted only if there is none yet.
  if (!data->title) data->title = MOS_ConvertFromUTF8(window->title, MIBENUM_UTF8, MIBENUM_SYSTEM);
  Window *win = OpenSomewhere(device, window);
  if (!win) return false;
  {
    // `win` is filled in here and emptied in MOS_CloseWindow under the same lock, so whoever holds
    // it can count on the window staying open.
    SemaphoreLock lock(&DriverData(device)->swap_lock);
    data->win = win;
  }
  Furnish(device, window);
  // Only now, because OpenSomewhere reads it.
  window->pending_displayID = 0;
  // Intuition may have granted another place and size.
  if (!((window->flags | window->pending_flags) & VYR_WINDOW_FULLSCREEN)) MOS_ReportGeometry(device, window);
  return true;
}

void MOS_SetWindowLimits(VYR_Window *window, Window *win) {
  static constexpr int kSmallest = 32, kLargest = INT16_MAX;
  int border_w = win->BorderLeft + win->BorderRight, border_h = win->BorderTop + win->BorderBottom;
  // WindowLimits counts the outer size, the library the inner one, so the borders are added. With
  // borders of 8 in all, a minimum of 0 becomes 32 + 8 = 40 and one of 100 becomes 108.
  auto least = [](int inner, int border) { return std::clamp(inner, kSmallest, kLargest) + border; };
  // A maximum of 0 means none, which Intuition is told with -1. Other values stop at what fits the
  // 16 bits of its window sizes.
  auto most = [](int inner, int border) { return inner ? std::min(inner, kLargest) + border : -1; };
  if (!WindowLimits(win, least(window->min_w, border_w), least(window->min_h, border_h), most(window->max_w, border_w),
                    most(window->max_h, border_h)))
    MOS_TRACE("Setting window limits failed");
}

void MOS_ReportGeometry(VYR_VideoDevice *device, VYR_Window *window) {
  const Window *win = SystemWindow(window);
  if (!win) return;
  const WindowRef ref(window);
  VYR_DisplayID display = MOS_GetDisplayForWindow(device, window);
  VYR_Rect bounds = {}, inner = InnerBox(win);
  DriverData(window)->reported = inner;
  if (display) VYR_GetDisplayBounds(display, &bounds);
  // From the screen to the desktop: a LeftEdge of 80 on a display that begins at 1920 is reported
  // as 2000.
  int x = bounds.x + win->LeftEdge, y = bounds.y + win->TopEdge;
  // Compared before the events go out, because they may bring the window's own size up to date.
  bool resized = inner.w != window->w || inner.h != window->h;
  // The context follows before the events, so that an application that draws in answer to them
  // finds the new size.
  if (resized) MOS_GL_ResizeContext(device, window);
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_DISPLAY_CHANGED, int(display), 0);
  VYR_SendWindowEvent(ref.Get(), VYR_EVENT_WINDOW_MOVED, x, y);
  VYR_SendWindowEvent(ref.Get(), VYR_EVENT_WINDOW_RESIZED, inner.w, inner.h);
  if (resized) VYR_SendWindowEvent(ref.Get(), VYR_EVENT_WINDOW_EXPOSED, 0, 0);
}

// Closing.

void MOS_WaitForWindowBox(MOS_WindowData *data) {
  // A side that nobody asked for counts as granted.
  auto is_granted = [](int asked, int got) { return asked == kSame || asked == got; };
  // Intuition may carry out a change of the box later than the call that asks for it. Ten rounds
  // of one tick, 1/50 second each, limit the wait to about 0.2 seconds, since a box that was
  // granted differently would never match.
  for (int i = 0; i < 10 && data->box_pending; ++i) {
    const VYR_Rect inner = InnerBox(data->win), &asked = data->asked;
    if (is_granted(asked.x, data->win->LeftEdge) && is_granted(asked.y, data->win->TopEdge) &&
        is_granted(asked.w, inner.w) && is_granted(asked.h, inner.h))
      break;
    Delay(1);
  }
  // Also after giving up, so that the next request starts with a fresh `asked`.
  data->box_pending = false;
}

void MOS_LoseButtons(MOS_VideoData *driver, const Window *win) {
  for (HeldButton &button : driver->buttons) {
    // The button itself stays in the list as held; only the pointer to a window that is closing or
    // vanishing is dropped.
    if (button.window == win) button.window = nullptr;
  }
}

static void ReplyMessagesInHand(MOS_VideoData *driver, const Window *win) {
  // Handling a message can lead to another being handled inside it, hence the chain. Any of them
  // may belong to the window that closes, and it must be answered while that window still exists.
  for (MessageInHand *hand = driver->in_hand; hand; hand = hand->outer) {
    if (!hand->message || hand->message->IDCMPWindow != win) continue;
    ReplyMsg(hand->message);
    // Tells the handler further out that its message is already answered, since a second reply
    // would be wrong.
    hand->message = nullptr;
  }
}

void MOS_CloseWindow(VYR_VideoDevice *device, VYR_Window *window) {
  MOS_WindowData *data = DriverData(window);
  MOS_TRACE("data->win=0x%08lx", long(SystemWindow(window)));
  if (!data || !data->win || IsExternal(window)) return;
  MOS_VideoData *driver = DriverData(device);
  // A change of the box that is still under way gets a short time to finish before the window
  // goes.
  MOS_WaitForWindowBox(data);
  MOS_ReleasePointerWindow(driver, data->win);
  // Runs while the window is still open, so the hook can let go of whatever it holds on to there.
  if (data->close_hook) data->close_hook(data->close_hook_data);
  if (data->grab_active) DoMethod(data->win, WM_ReleaseEvents);
  data->grab_active = false;
  // Checked first, because a window without properties has nothing to clear.
  if (window->props) VYR_ClearProperty(window->props, "VYR.window.morphos.window");
  if (data->app_window) {
    MOS_TRACE("Removing AppWindow");
    if (!RemoveAppWindow(data->app_window)) MOS_TRACE("Failed to remove AppWindow");
    data->app_window = nullptr;
  }
  MOS_RemoveMenu(data);
  ReplyMessagesInHand(driver, data->win);
  MOS_LoseButtons(driver, data->win);
  // Held until the function returns, so nobody with the lock can meet the window between its
  // closing and the null.
  SemaphoreLock lock(&driver->swap_lock);
  CloseWindow(data->win);  // takes those that wait in the port with it
  data->win = nullptr;
}

void MOS_CloseWindows(VYR_VideoDevice *device, const Screen *screen) {
  MOS_TRACE_ENTRY();
  ForEachWindow([=](VYR_Window *window) {
    const Window *win = SystemWindow(window);
    // A null screen means all of them. Adopted windows can't be opened anew, so they are passed
    // over.
    if (!win || IsExternal(window) || (screen && win->screen != screen)) return;
    MOS_CloseWindow(device, window);
    // Marks just the windows that were closed here, so MOS_OpenWindows leaves those alone that
    // weren't open before. MOS_RecreateWindow takes the mark away.
    DriverData(window)->reopen = true;
  });
}

void MOS_OpenWindows(VYR_VideoDevice *device) {
  MOS_TRACE_ENTRY();
  if (device->quitting) return;
  // Remembered first, because each window revealed in the loop takes the keyboard focus for
  // itself. The last line gives it back.
  const WindowRef focus(VYR_GetKeyboardFocus());
  ForEachWindow([=](VYR_Window *window) {
    if (!DriverData(window) || !DriverData(window)->reopen) return;
    const WindowRef ref(window);
    MOS_RecreateWindow(device, window);
    if (!ref.Gone()) MOS_ReportGeometry(device, window);  // the screen may have another size
  });
  if (focus.Get() && !(focus.Get()->flags & VYR_WINDOW_HIDDEN)) MOS_RaiseWindow(device, focus.Get());
}

static void TakeFocusFrom(const VYR_Window *window) {
  const WindowRef ref(window);
  if (window == VYR_GetKeyboardFocus()) VYR_SetKeyboardFocus(nullptr);
  // Taking the keyboard focus may have ended the window. The test for null also keeps a window
  // that is gone from matching an absent mouse focus.
  if (ref.Get() && ref.Get() == VYR_GetMouseFocus()) VYR_SetMouseFocus(nullptr);
}

void MOS_RecreateWindow(VYR_VideoDevice *device, VYR_Window *window) {
  if (IsExternal(window)) return MOS_TRACE("Cannot modify native window '%s'", window->title);
  const WindowRef ref(window);
  // Has to be found while the window is still open, or it might come back on another display.
  if (!window->pending_displayID) window->pending_displayID = MOS_GetDisplayForWindow(device, window);
  // Keys held now would be released in a window that no longer exists, so they are let go
  // beforehand.
  VYR_ResetKeyboard();
  if (SystemWindow(ref.Get())) {
    MOS_TRACE("Closing system window '%s' before re-creation", window->title);
    MOS_CloseWindow(device, window);
  }
  // Resetting the keyboard or closing may have cost the window its record, or itself.
  if (!ref.Get() || !DriverData(window)) return;
  DriverData(window)->reopen = false;
  MOS_CreateSystemWindow(device, window);
  if (ref.Gone()) return;
  // The result of the call above wouldn't do: for a minimized window it is true although nothing
  // was opened.
  if (!SystemWindow(window)) {
    if (!(window->flags & VYR_WINDOW_MINIMIZED)) MOS_TRACE("Failed to re-create window '%s'", window->title);
    return TakeFocusFrom(window);
  }
  MOS_TRACE("window '%s' OK", window->title);
  DriverData(window)->reactivate_until = VYR_GetTicks() + 500;
  // It has opened transparent and stays that way until it is shown.
  if (window->flags & VYR_WINDOW_HIDDEN) return;
  MOS_RevealWindow(device, window);
  if (SystemWindow(ref.Get())) MOS_WindowToFront(SystemWindow(window));
}

// Beginning and end.

static bool HasTitle(const Window *win) { return win->Title && win->Title != kSameTitle; }

// Takes over the look of a window that the application opened itself.
static void Adopt(VYR_Window *window, const Window *win) {
  if (HasTitle(win)) {
    VYR_FreeMemory(window->title);
    // The opposite direction to a window of our own: here the system's title is the source.
    // Without one, the title the library already has is kept.
    window->title = MOS_ConvertFromUTF8(win->Title, MIBENUM_SYSTEM, MIBENUM_UTF8);
  }
  // These four follow from the window as it is and not from what was asked for, so they are
  // cleared and the last two set again from its Intuition flags.
  constexpr VYR_WindowFlags kReplaced =
      VYR_WINDOW_MINIMIZED | VYR_WINDOW_HIDDEN | VYR_WINDOW_RESIZABLE | VYR_WINDOW_BORDERLESS;
  VYR_WindowFlags flags = uint32_t(window->flags & ~kReplaced) | VYR_WINDOW_EXTERNAL;
  if (win->Flags & WFLG_SIZEGADGET) flags |= VYR_WINDOW_RESIZABLE;
  if (win->Flags & WFLG_BORDERLESS) flags |= VYR_WINDOW_BORDERLESS;
  if (win->Flags & WFLG_WINDOWACTIVE) flags |= VYR_WINDOW_INPUT_FOCUS;
  window->flags = flags;
  window->pending_flags = 0;
}

bool MOS_CreateWindow(VYR_VideoDevice *device, VYR_Window *window, VYR_PropertiesID properties) {
  MOS_TRACE_ENTRY();
  void *external = VYR_GetPointerProperty(properties, "vyr2-compat.external_window", nullptr);
  // The older property only supplies the default, so "morphos.window" wins if both are given.
  auto *win = static_cast<Window *>(VYR_GetPointerProperty(properties, "morphos.window", external));
  if (win) Adopt(window, win);
  auto *data = AllocateRecord<MOS_WindowData>();
  if (!data) return false;
  // Set before anything is opened, since the functions called below find the record through the
  // window.
  window->driver_data = data;
  data->window = window;
  data->win = win;
  if (win) {
    // The owner's pointer is kept aside, as the window has to lead to our record in the meantime;
    // GiveBack restores it.
    data->saved_user_data = win->UserData.exchange(data);
    data->saved_title = HasTitle(win) ? win->Title : nullptr;
  }
  if (properties) {  // none when it is only made anew
    bool menu = VYR_GetBooleanProperty(properties, "VYR.window.create.morphos.menu", true);
    VYR_SetBooleanProperty(VYR_GetWindowProperties(window), kMenuProperty, menu);
  }
  if (!MOS_CreateSystemWindow(device, window)) return false;
  // MOS_CreateSystemWindow returned early for an adopted window, so its place and size haven't
  // been reported yet.
  if (win) MOS_ReportGeometry(device, window);
  return true;
}

void MOS_RemoveAppIcon(MOS_WindowData *data) {
  if (!data->app_icon) return;
  MOS_TRACE("Removing AppIcon");
  RemoveAppIcon(data->app_icon);
  // IsIconified reads this, and the null also makes a second call harmless.
  data->app_icon = nullptr;
}

// An adopted window stays open, with nothing of ours. Without its icon nobody could bring it back.
static void GiveBack(MOS_VideoData *driver, MOS_WindowData *data) {
  MOS_TRACE("Ignored for native window");
  MOS_ReleasePointerWindow(driver, data->win);
  if (data->grab_active) DoMethod(data->win, WM_ReleaseEvents);
  // Only if the window still shows our string, which is freed soon after. A title that the
  // application has set itself in the meantime is left alone.
  if (data->win->Title == data->title) SetWindowTitles(data->win, data->saved_title, kSameTitle);
  if (data->app_icon) MOS_SetOpaqueness(data->win, UINT32_MAX);
  data->win->UserData = data->saved_user_data;
}

void MOS_DestroyWindow(VYR_VideoDevice *device, VYR_Window *window) {
  MOS_TRACE_ENTRY();
  MOS_WindowData *data = DriverData(window);
  if (!data) return;
  // The context goes while the window it draws into is still open.
  if (data->glcontext) MOS_GL_DestroyContext(device, data->glcontext);
  if (data->win && IsExternal(window)) GiveBack(DriverData(device), data);
  // Does nothing for an adopted window, which has just been given back.
  MOS_CloseWindow(device, window);
  MOS_RemoveAppIcon(data);
  MOS_DestroyWindowFramebuffer(device, window);
  window->driver_data = nullptr;
  // After the closing, because Intuition shows this very string as long as the window is open.
  VYR_FreeMemory(data->title);
  VYR_FreeMemory(data);
}
