// Windows on a driver whose answers the test writes: two displays side by side, 1024 x 768 and 800 x 600, and a log of
// what the driver was asked for.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <string>
#include <utility>

#include "events/events_p.h"
#include "events/keyboard_p.h"
#include "video/displays_p.h"
#include "video/window_p.h"

// Checks how the video core keeps the flags, sizes and displays of windows in step with a driver.
// SetUp fills the device with callbacks that write words into a shared log and, as a driver would,
// report changes back with VYR_SendWindowEvent. A test acts on windows, takes the log with Asked,
// which also empties it, and compares the order of the words and the state that the core keeps.
// The log and the scripted answer are statics because the callbacks can't capture anything.
static std::string asked;
// The result of entering and updating full screen. Leaving succeeds whatever stands here, so a
// refused attempt can still be undone.
static FullscreenResult answer;

class ScriptedWindows : public testing::Test {
 protected:
  void SetUp() override {
    VYR_SetHint("VYR_VIDEO_DRIVER", "dummy");
    ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
    device = VYR_GetVideoDevice();
    VYR_DisplayMode mode = {0, VYR_PIXELFORMAT_XRGB8888, 800, 600};
    right = VYR_AddBasicVideoDisplay(&mode);
    left = VYR_GetPrimaryDisplay();
    for (VYR_DisplayID id : {left, right}) {
      mode = {id, VYR_PIXELFORMAT_XRGB8888, 640, 480};
      ASSERT_TRUE(VYR_AddFullscreenDisplayMode(VYR_GetVideoDisplay(id), &mode));
    }
    // The display still counts as fullscreen_active when the desktop's mode is put back, so the
    // log shows that step too; changes outside full screen are left out.
    device->set_display_mode = [](VYR_VideoDevice *, VYR_VideoDisplay *display, VYR_DisplayMode *to) {
      if (display->fullscreen_active) asked += "mode" + std::to_string(to->w) + " ";
      return true;
    };
    device->set_window_fullscreen = [](VYR_VideoDevice *, VYR_Window *, VYR_VideoDisplay *, FullscreenOperation what) {
      asked += what == kEnterFullscreen ? "enter " : what == kLeaveFullscreen ? "leave " : "update ";
      return what == kLeaveFullscreen ? kFullscreenDone : answer;
    };
    // Like the real ones: a minimized window is invisible too, and drivers report what they did.
    device->minimize_window = [](VYR_VideoDevice *, VYR_Window *window) {
      asked += "minimize ";
      VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_HIDDEN, 0, 0);
      VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_MINIMIZED, 0, 0);
    };
    device->maximize_window = [](VYR_VideoDevice *, VYR_Window *window) {
      asked += "maximize ";
      VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_MAXIMIZED, 0, 0);
    };
    device->restore_window = [](VYR_VideoDevice *, VYR_Window *window) {
      // A window in its normal state is passed over in silence, so a "restore" in the log proves
      // that there was a state to leave.
      if (!(window->flags & (VYR_WINDOW_MINIMIZED | VYR_WINDOW_MAXIMIZED))) return;
      asked += "restore ";
      VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_RESTORED, 0, 0);
      VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_SHOWN, 0, 0);
    };
    answer = kFullscreenDone;
    Asked();
  }
  void TearDown() override {
    VYR_Quit();
    VYR_ResetHints();
  }

  static std::string Asked() { return std::exchange(asked, ""); }
  static VYR_Window *Open(VYR_WindowFlags flags = 0) {
    VYR_Window *window = VYR_CreateWindow("title", 200, 100, flags);
    Asked();
    return window;
  }
  VYR_VideoDisplay *Display(VYR_DisplayID id) { return VYR_GetVideoDisplay(id); }
  // Compares pointers: current_mode has to be the display's own desktop_mode, not just an equal
  // one.
  void ExpectDesktop(VYR_DisplayID id) {
    EXPECT_FALSE(Display(id)->fullscreen_window);
    EXPECT_FALSE(Display(id)->fullscreen_active);
    EXPECT_EQ(Display(id)->current_mode, &Display(id)->desktop_mode);
  }
  static bool IsFullscreen(VYR_Window *window) { return window->flags & VYR_WINDOW_FULLSCREEN; }
  static bool Request640(VYR_Window *window, VYR_DisplayID id) {
    VYR_DisplayMode mode = {id, VYR_PIXELFORMAT_XRGB8888, 640, 480};
    return VYR_SetWindowFullscreenMode(window, &mode);
  }

  VYR_VideoDevice *device;
  VYR_DisplayID left, right;
};

TEST_F(ScriptedWindows, ExclusiveModesEndWithTheirWindow) {
  for (bool destroy : {false, true}) {
    VYR_Window *window = Open();
    ASSERT_TRUE(Request640(window, right));
    ASSERT_TRUE(VYR_SetWindowFullscreen(window, true));
    EXPECT_EQ(Asked(), "mode640 enter ");
    EXPECT_EQ(Display(right)->fullscreen_window, window);
    EXPECT_EQ(window->x, 1024);
    EXPECT_EQ(window->w, 640);
    EXPECT_EQ(window->last_fullscreen_exclusive_display, right);
    if (!destroy) VYR_SetWindowFullscreen(window, false);
    VYR_DestroyWindow(window);
    // Leaving asks the window first and then sets the mode back. A destroyed window is not asked
    // to leave, but its display still gets the 800 back.
    EXPECT_EQ(Asked(), destroy ? "mode800 " : "leave mode800 ");
    ExpectDesktop(right);
  }
}

TEST_F(ScriptedWindows, ADriverMayRefuseOrTakeItsTime) {
  VYR_Window *window = Open();
  ASSERT_TRUE(Request640(window, left));
  answer = kFullscreenFailed;
  EXPECT_FALSE(VYR_SetWindowFullscreen(window, true));
  // The refusal comes after the mode was set, so the core lets the window leave and then puts the
  // desktop's 1024 back.
  EXPECT_EQ(Asked(), "mode640 enter leave mode1024 ");
  EXPECT_FALSE(IsFullscreen(window));
  ExpectDesktop(left);

  answer = kFullscreenPending;
  // Pending counts as success without a result: the flag and the last exclusive display stay as
  // they were until the driver reports that it is done, which the next lines play.
  EXPECT_TRUE(VYR_SetWindowFullscreen(window, true));
  EXPECT_FALSE(IsFullscreen(window));
  EXPECT_EQ(window->last_fullscreen_exclusive_display, 0u);
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_ENTER_FULLSCREEN, 0, 0);
  VYR_UpdateFullscreenMode(window, kEnterFullscreen, false);
  EXPECT_EQ(window->last_fullscreen_exclusive_display, left);
  EXPECT_EQ(Display(left)->fullscreen_window, window);
}

TEST_F(ScriptedWindows, ADisplayHasOneFullscreenWindow) {
  VYR_Window *first = Open(VYR_WINDOW_FULLSCREEN);
  EXPECT_EQ(Display(left)->fullscreen_window, first);
  VYR_Window *plain = Open();  // takes nothing away
  EXPECT_EQ(Display(left)->fullscreen_window, first);
  VYR_SetWindowFullscreen(plain, true);
  // The display's former window is minimized before the new one enters.
  EXPECT_EQ(Asked(), "minimize enter ");
  EXPECT_EQ(Display(left)->fullscreen_window, plain);
  VYR_RestoreWindow(first);
  EXPECT_EQ(Display(left)->fullscreen_window, first);
}

TEST_F(ScriptedWindows, MinimizedOnesComeBack) {
  VYR_Window *window = Open(VYR_WINDOW_RESIZABLE);
  EXPECT_TRUE(VYR_MinimizeWindow(window));
  EXPECT_TRUE(VYR_MinimizeWindow(window));
  EXPECT_TRUE(VYR_ShowWindow(window));  // the user wants it so
  EXPECT_TRUE(window->flags & VYR_WINDOW_HIDDEN);
  EXPECT_TRUE(VYR_RestoreWindow(window));
  EXPECT_FALSE(VYR_GetWindowFlags(window) & (VYR_WINDOW_HIDDEN | VYR_WINDOW_MINIMIZED));
  // Minimizing twice asks twice. The leave follows the return although the window didn't fill a
  // screen: the core settles that state anew.
  EXPECT_EQ(Asked(), "minimize minimize restore leave ");
}

// Games let go of the mouse when they are minimized, and had it grabbed again when they came back.
TEST_F(ScriptedWindows, HiddenOnesForgetWhatIsTakenBack) {
  constexpr VYR_WindowFlags kAll =
      VYR_WINDOW_MAXIMIZED | VYR_WINDOW_FULLSCREEN | VYR_WINDOW_MOUSE_GRABBED | VYR_WINDOW_KEYBOARD_GRABBED;
  VYR_Window *window = Open(VYR_WINDOW_RESIZABLE);
  using Change = bool (*)(VYR_Window * window);
  for (auto [hide, show] : {std::pair<Change, Change>{VYR_HideWindow, VYR_ShowWindow},
                            std::pair<Change, Change>{VYR_MinimizeWindow, VYR_RestoreWindow}}) {
    VYR_SetKeyboardFocus(window);
    VYR_MaximizeWindow(window);
    VYR_SetWindowFullscreen(window, true);
    VYR_SetWindowMouseGrab(window, true);
    VYR_SetWindowKeyboardGrab(window, true);
    EXPECT_EQ(VYR_GetWindowFlags(window) & kAll, kAll);
    hide(window);
    // While the window is away, its flags tell what will come back with it.
    EXPECT_EQ(VYR_GetWindowFlags(window) & kAll, kAll);
    VYR_SetWindowMouseGrab(window, false);
    VYR_SetWindowKeyboardGrab(window, false);
    VYR_SetWindowFullscreen(window, false);
    // The grabs and the full screen were taken back behind the user's back and must not return;
    // maximized was not, so it stays.
    EXPECT_EQ(VYR_GetWindowFlags(window) & kAll, VYR_WINDOW_MAXIMIZED);
    show(window);
    VYR_SetKeyboardFocus(window);
    EXPECT_EQ(VYR_GetWindowFlags(window) & kAll, VYR_WINDOW_MAXIMIZED);
    EXPECT_FALSE(VYR_GetGrabbedWindow());
  }
}

TEST_F(ScriptedWindows, KeepTheirStateInTheBackground) {
  VYR_Window *hidden = Open(VYR_WINDOW_HIDDEN), *icon = Open(), *large = Open(VYR_WINDOW_RESIZABLE);
  VYR_MinimizeWindow(icon);
  VYR_MaximizeWindow(large);
  // Minimizes what isn't minimized yet, and coming back must undo just that: icon was one before
  // and stays one, and hidden stays hidden without becoming one.
  VYR_SendAppWillEnterBackground();
  for (VYR_Window *each : {hidden, icon, large}) EXPECT_TRUE(VYR_GetWindowFlags(each) & VYR_WINDOW_MINIMIZED);
  VYR_SendAppDidEnterForeground();
  constexpr VYR_WindowFlags kStates = VYR_WINDOW_HIDDEN | VYR_WINDOW_MINIMIZED | VYR_WINDOW_MAXIMIZED;
  EXPECT_EQ(VYR_GetWindowFlags(hidden) & kStates, VYR_WINDOW_HIDDEN);
  EXPECT_EQ(VYR_GetWindowFlags(icon) & kStates, VYR_WINDOW_HIDDEN | VYR_WINDOW_MINIMIZED);
  EXPECT_EQ(VYR_GetWindowFlags(large) & kStates, VYR_WINDOW_MAXIMIZED);
  Asked();
  VYR_RestoreWindow(large);
  EXPECT_EQ(Asked(), "restore ") << "it couldn't be restored any more";
}

TEST_F(ScriptedWindows, RememberTheirSizeBehindAnIcon) {
  VYR_Window *window = Open(VYR_WINDOW_RESIZABLE);
  VYR_MaximizeWindow(window);
  VYR_MinimizeWindow(window);
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_RESIZED, 1024, 700);  // a late report of the maximized size
  // The floating size is what the window returns to. The 1024 belongs to the maximized state and
  // must not replace the 200.
  EXPECT_EQ(window->floating.w, 200);
}

TEST_F(ScriptedWindows, HiddenOnesWaitForTheirState) {
  VYR_Window *window = Open(VYR_WINDOW_HIDDEN | VYR_WINDOW_RESIZABLE);
  VYR_MaximizeWindow(window);
  VYR_SetWindowFullscreen(window, true);
  EXPECT_EQ(VYR_GetWindowFlags(window) & (VYR_WINDOW_MAXIMIZED | VYR_WINDOW_FULLSCREEN),
            VYR_WINDOW_MAXIMIZED | VYR_WINDOW_FULLSCREEN);
  // Takes back the maximizing that was still waiting. The driver hears nothing until the window is
  // shown, and then of the full screen alone.
  VYR_RestoreWindow(window);
  EXPECT_EQ(Asked(), "");
  VYR_ShowWindow(window);
  EXPECT_EQ(Asked(), "enter ");
  VYR_HideWindow(window);
  VYR_MinimizeWindow(window);
  VYR_ShowWindow(window);
  EXPECT_TRUE(VYR_GetWindowFlags(window) & VYR_WINDOW_MINIMIZED);
  EXPECT_EQ(Asked(), "enter minimize ");
}

TEST_F(ScriptedWindows, BelongToTheDisplayWithMostOfThem) {
  VYR_Window *window = Open();
  const struct {
    int x;
    VYR_DisplayID display;
  } cases[] = {{1024 - 60, left}, {1024 - 40, right}, {1024 - 140, right}, {1024 - 160, left}, {1500, right}};
  // The order matters, because a window stays with its display until most of it has left. At x =
  // 964, 140 of its 200 pixels on the right are not enough, at 984 the 160 are. On the way back,
  // 140 on the left at 884 are not enough either, and 160 at 864 are.
  for (const auto &c : cases) {
    VYR_SetWindowPosition(window, c.x, 100);
    EXPECT_EQ(window->last_display_id, c.display) << c.x;
  }
  VYR_SetWindowPosition(window, VYR_WINDOWPOS_CENTERED, VYR_WINDOWPOS_CENTERED);
  // Centered on the display that it is on: (800 - 200) / 2 = 300 from the right one's edge. On the
  // left one, below, it is (1024 - 200) / 2 = 412.
  EXPECT_EQ(window->x, 1024 + 300);
  VYR_SetWindowPosition(window, VYR_WINDOWPOS_CENTERED_DISPLAY(left), VYR_WINDOWPOS_CENTERED);
  EXPECT_EQ(window->x, 412);
  VYR_SetWindowPosition(window, 1500, 100);
  EXPECT_EQ(window->pending_displayID, right);  // where the driver has to open it
  // The window was last meant for this display, so full screen has to find another one.
  VYR_DelVideoDisplay(right, false);
  EXPECT_TRUE(VYR_SetWindowFullscreen(window, true));
  EXPECT_EQ(Display(left)->fullscreen_window, window);
}

TEST_F(ScriptedWindows, KeepEverythingWhenMadeAnew) {
  device->create_window = [](VYR_VideoDevice *, VYR_Window *, VYR_PropertiesID) { return asked += "create ", true; };
  device->destroy_window = [](VYR_VideoDevice *, VYR_Window *) { asked += "destroy "; };
  // There is no space after the title, hence "titleleave " in the log.
  device->set_window_title = [](VYR_VideoDevice *, VYR_Window *window) { asked += window->title; };
  VYR_Window *window = Open(VYR_WINDOW_RESIZABLE);
  VYR_SetWindowPosition(window, 30, 40);
  EXPECT_TRUE(VYR_GetWindowSurface(window));
  EXPECT_TRUE(VYR_RecreateWindow(window, VYR_GetWindowFlags(window) | VYR_WINDOW_BORDERLESS));
  EXPECT_EQ(Asked(), "destroy create titleleave ");
  // The surface belonged to the old window and has to be asked for anew.
  EXPECT_FALSE(VYR_WindowHasSurface(window));
  EXPECT_EQ(window->x, 30);
  EXPECT_TRUE(window->flags & VYR_WINDOW_BORDERLESS);
  EXPECT_FALSE(window->flags & VYR_WINDOW_HIDDEN);

  // What the driver can't do, or a library that isn't there, costs no window.
  EXPECT_FALSE(VYR_RecreateWindow(window, VYR_WINDOW_OPENGL));
  device->gl_create_context = [](VYR_VideoDevice *, VYR_Window *) -> VYR_GLContext { return nullptr; };
  EXPECT_FALSE(VYR_RecreateWindow(window, VYR_WINDOW_OPENGL));
  // Both attempts failed before the old window was given up: the driver was asked neither to
  // destroy nor to create.
  EXPECT_EQ(Asked(), "");
  EXPECT_FALSE(window->flags & VYR_WINDOW_HIDDEN);

  device->create_window = [](VYR_VideoDevice *, VYR_Window *, VYR_PropertiesID) { return VYR_SetError("No room"); };
  EXPECT_FALSE(VYR_CreateWindow("", 10, 10, 0));
  EXPECT_STREQ(VYR_GetError(), "No room");
}
