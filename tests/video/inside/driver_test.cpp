// What the video core asks of a driver for windows, and what it makes of the driver's answers.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <cmath>
#include <string>

#include "events/events_p.h"
#include "events/keyboard_p.h"
#include "events/mouse_p.h"
#include "video/displays_p.h"
#include "video/text_input_p.h"
#include "video/tray_p.h"
#include "video/window_p.h"

// Checks what the video core does with a driver's answers. The fixture starts video on the dummy
// driver and fetches its device; a test then puts callbacks of its own into the device, acts
// through the public functions and compares results and log. The callbacks are lambdas without
// captures, as plain function pointers need, so the log and the answer live in statics. Those
// outlive a test, which is why SetUp resets them.
static std::string calls;  // of the driver
// What the callbacks that consult it return; false plays a driver that refuses.
static bool answer;

// The device is fetched after VYR_Init and is of use until VYR_Quit. If the assertion in SetUp
// fails, GoogleTest skips the test's body, so device isn't read unset.
class Driver : public testing::Test {
 protected:
  void SetUp() override {
    calls.clear();
    answer = true;
    VYR_SetHint("VYR_VIDEO_DRIVER", "dummy");
    ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
    device = VYR_GetVideoDevice();
  }
  void TearDown() override {
    VYR_Quit();
    VYR_ResetHints();
  }
  // The safe area test below subtracts its insets from these 100 x 80.
  static VYR_Window *Open(VYR_WindowFlags flags = 0) { return VYR_CreateWindow("", 100, 80, flags); }
  static std::string TakeCalls() { return std::exchange(calls, ""); }
  VYR_VideoDevice *device;
};

// The window opened last has the focus, here second. A window may wish for a grab without having
// the focus; the wish is accepted and kept, but asking for the grab gives false until the focus
// comes.
TEST_F(Driver, OneWindowHoldsTheGrab) {
  device->set_window_mouse_grab = [](VYR_VideoDevice *, VYR_Window *, bool grabbed) {
    calls += grabbed ? "M" : "m";
    return answer;
  };
  device->set_window_keyboard_grab = [](VYR_VideoDevice *, VYR_Window *, bool grabbed) {
    calls += grabbed ? "K" : "k";
    return true;
  };
  VYR_Window *first = Open(), *second = Open();
  TakeCalls();
  EXPECT_TRUE(VYR_SetWindowKeyboardGrab(second, true));
  // Both grabs are told to the driver, the mouse first: m leaves the mouse free, K takes the
  // keyboard.
  EXPECT_EQ(TakeCalls(), "mK");
  EXPECT_TRUE(VYR_SetWindowMouseGrab(first, true)) << "for when it has the focus";
  EXPECT_FALSE(VYR_GetWindowMouseGrab(first));
  EXPECT_TRUE(VYR_GetWindowKeyboardGrab(second));
  VYR_SetKeyboardFocus(first);
  EXPECT_EQ(VYR_GetGrabbedWindow(), first);
  VYR_SetKeyboardFocus(second);
  EXPECT_TRUE(VYR_GetWindowKeyboardGrab(second));
  // First still wishes for the mouse, but it has no focus, so nobody holds a grab.
  EXPECT_TRUE(VYR_SetWindowKeyboardGrab(second, false));
  EXPECT_EQ(VYR_GetGrabbedWindow(), nullptr);

  answer = false;
  EXPECT_FALSE(VYR_SetWindowMouseGrab(second, true));
  EXPECT_EQ(VYR_GetGrabbedWindow(), nullptr);
  answer = true;
  VYR_HideWindow(second);
  EXPECT_TRUE(VYR_SetWindowMouseGrab(second, true));
  EXPECT_FALSE(VYR_GetWindowMouseGrab(second));
  VYR_ShowWindow(second);
  EXPECT_TRUE(VYR_GetWindowMouseGrab(second));
  // The core knows the holder by pointer, which must not outlive the window.
  VYR_DestroyWindow(second);
  EXPECT_EQ(VYR_GetGrabbedWindow(), nullptr);
}

TEST_F(Driver, RelativeModeFollowsItsWindow) {
  VYR_Window *window = Open(), *other = Open();
  EXPECT_TRUE(VYR_SetWindowRelativeMouseMode(window, true));
  EXPECT_FALSE(VYR_MouseRelativeModeEnabled());
  VYR_SetKeyboardFocus(window);
  EXPECT_TRUE(VYR_MouseRelativeModeEnabled());
  EXPECT_EQ(VYR_GetMouseFocus(), window);
  VYR_SetKeyboardFocus(other);
  EXPECT_FALSE(VYR_MouseRelativeModeEnabled());
  // Other has the focus, so the mouse driver is asked at once, and its refusal must not leave the
  // window's flag set.
  VYR_GetMouse()->set_relative_mouse_mode = [](bool) { return false; };
  EXPECT_FALSE(VYR_SetWindowRelativeMouseMode(other, true));
  EXPECT_FALSE(VYR_GetWindowRelativeMouseMode(other));
}

TEST_F(Driver, OpacityIsWhatTheDriverTook) {
  VYR_Window *window = Open();
  EXPECT_FALSE(VYR_SetWindowOpacity(window, 0.5f));
  static float asked;
  device->set_window_opacity = [](VYR_VideoDevice *, VYR_Window *, float opacity) {
    asked = opacity;
    return answer;
  };
  // Pairs of what is asked for and what the driver gets. 1.5 is cut to 1 and -1 to 0; NAN compares
  // false with either bound, so it needs a rule of its own and becomes 1.
  const float cases[][2] = {{0.5f, 0.5f}, {1.5f, 1}, {-1, 0}, {NAN, 1}};
  for (auto [opacity, expected] : cases) {
    EXPECT_TRUE(VYR_SetWindowOpacity(window, opacity));
    EXPECT_EQ(asked, expected);
  }
  answer = false;
  EXPECT_FALSE(VYR_SetWindowOpacity(window, 0.25f));
  // The last accepted value was the 1 made of NAN; the refused 0.25 must not replace it.
  EXPECT_EQ(VYR_GetWindowOpacity(window), 1);
}

TEST_F(Driver, ParentsAreOnlyThoseThatTheDriverTook) {
  VYR_Window *window = Open(), *parent = Open(), *grandparent = Open();
  EXPECT_FALSE(VYR_SetWindowModal(window, true));
  device->set_window_parent = [](VYR_VideoDevice *, VYR_Window *, VYR_Window *) { return answer; };
  device->set_window_modal = [](VYR_VideoDevice *, VYR_Window *, bool) { return answer; };
  EXPECT_FALSE(VYR_SetWindowModal(window, true)) << "without a parent";
  EXPECT_TRUE(VYR_SetWindowParent(window, parent));
  EXPECT_TRUE(VYR_SetWindowParent(parent, grandparent));
  EXPECT_FALSE(VYR_SetWindowParent(window, window));
  // Window hangs on parent and that on grandparent, so this would close the ring, and a walk up
  // the parents would find no end.
  EXPECT_FALSE(VYR_SetWindowParent(grandparent, window)) << "a ring of parents";
  // A refused parent once took the old one away.
  answer = false;
  EXPECT_FALSE(VYR_SetWindowParent(window, grandparent));
  EXPECT_EQ(VYR_GetWindowParent(window), parent);
  answer = true;
  EXPECT_TRUE(VYR_SetWindowModal(window, true));
  // The driver would agree, but a modal window needs its parent.
  EXPECT_FALSE(VYR_SetWindowParent(window, nullptr));
  // Destroying the topmost one takes parent and window along, so the device's list ends up empty.
  VYR_DestroyWindow(grandparent);
  EXPECT_EQ(device->windows, nullptr);
}

TEST_F(Driver, ShapesFollowTheWindow) {
  device->update_window_shape = [](VYR_VideoDevice *, VYR_Window *, VYR_Surface *shape) {
    calls += shape ? "S" : "s";
    return true;
  };
  VYR_Surface *shape = VYR_CreateSurface(2, 2, VYR_PIXELFORMAT_RGB24);
  // Without VYR_WINDOW_TRANSPARENT a shape is refused before the driver hears of it: the log at
  // the end has nothing from this call.
  EXPECT_FALSE(VYR_SetWindowShape(Open(), shape));
  VYR_Window *window = Open(VYR_WINDOW_TRANSPARENT);
  EXPECT_TRUE(VYR_SetWindowShape(window, shape));
  // The caller may let go of its surface at once, although the window still needs the shape when
  // its size changes.
  VYR_DestroySurface(shape);
  VYR_SetWindowSize(window, 50, 50);
  EXPECT_TRUE(VYR_SetWindowShape(window, nullptr));
  VYR_SetWindowSize(window, 60, 60);
  // The two S are the setting and the first change of size, the s is the removal. The second
  // change of size adds nothing, as there is no shape any more.
  EXPECT_EQ(TakeCalls(), "SSs");
}

TEST_F(Driver, FullscreenWindowsGoAwayWithTheFocus) {
  device->minimize_window = [](VYR_VideoDevice *, VYR_Window *) { calls += "minimize "; };
  // The desktop's own mode, added as a full screen mode, makes a window exclusive without a change
  // of size.
  VYR_DisplayMode mode = device->displays[0]->desktop_mode;
  VYR_AddFullscreenDisplayMode(device->displays[0], &mode);
  // Without a hint or with auto, exclusive windows are minimized and others stay; 0 keeps the
  // exclusive ones too, and 1 sends away the others as well.
  const struct {
    const char *hint;
    bool exclusive, minimizes;
  } cases[] = {{nullptr, true, true}, {nullptr, false, false}, {"auto", true, true},
               {"0", true, false},    {"1", false, true},      {"", true, true}};
  for (auto [hint, exclusive, minimizes] : cases) {
    SCOPED_TRACE(testing::Message() << (hint ? hint : "unset") << exclusive);
    VYR_SetHint("VYR_VIDEO_MINIMIZE_ON_FOCUS_LOSS", hint);
    VYR_Window *window = Open();
    if (exclusive) EXPECT_TRUE(VYR_SetWindowFullscreenMode(window, &mode)) << VYR_GetError();
    EXPECT_TRUE(VYR_SetWindowFullscreen(window, true)) << VYR_GetError();
    VYR_SetKeyboardFocus(nullptr);
    EXPECT_EQ(TakeCalls(), minimizes ? "minimize " : "");
    VYR_DestroyWindow(window);
  }
}

TEST_F(Driver, MessageBoxesHaveTheInputToThemselves) {
  device->raise_window = [](VYR_VideoDevice *, VYR_Window *) { calls += "raise "; };
  // Runs while the box is up: the cursor that the application hid must be visible and relative
  // mode off, or the user couldn't point at a button.
  device->show_message_box = [](VYR_VideoDevice *, const VYR_MessageBoxData *data, int *button) {
    calls += data->message;
    calls += VYR_IsShowingMessageBox() ? " shown " : " not counted ";
    EXPECT_TRUE(VYR_CursorVisible());
    EXPECT_FALSE(VYR_MouseRelativeModeEnabled());
    *button = 7;
    return answer || VYR_SetError("refused");
  };
  VYR_SetWindowRelativeMouseMode(Open(), true);
  VYR_HideCursor();
  VYR_SetError("%s", std::string(200, '!').c_str());  // a text that the next error replaces
  VYR_MessageBoxData data = {};
  // Points at the library's own error text. That all 200 characters reach the driver shows that no
  // error set on the way replaced them.
  data.message = VYR_GetError();
  int button = 0;
  EXPECT_TRUE(VYR_ShowMessageBox(&data, &button));
  EXPECT_EQ(button, 7);
  EXPECT_EQ(TakeCalls(), std::string(200, '!') + " shown raise ");
  EXPECT_FALSE(VYR_CursorVisible());
  EXPECT_TRUE(VYR_MouseRelativeModeEnabled());
  EXPECT_EQ(VYR_IsShowingMessageBox(), 0);
  answer = false;
  // The callback appends data->message to a std::string, which can't take null, so the core has to
  // put a text in place of the missing one.
  EXPECT_FALSE(VYR_ShowSimpleMessageBox(0, nullptr, nullptr, nullptr));
  EXPECT_STREQ(VYR_GetError(), "refused");
}

TEST_F(Driver, TextInputTellsTheDriver) {
  device->start_text_input = [](VYR_VideoDevice *, VYR_Window *, VYR_PropertiesID properties) {
    calls += "start" + std::to_string(VYR_GetTextInputCapitalization(properties)) + " ";
    EXPECT_TRUE(VYR_GetTextInputAutocorrect(properties));
    EXPECT_EQ(VYR_GetTextInputMultiline(properties), !VYR_GetHintBoolean("VYR_RETURN_KEY_HIDES_IME", false));
    return answer;
  };
  device->show_screen_keyboard = [](VYR_VideoDevice *, VYR_Window *, VYR_PropertiesID) {
    calls += "keyboard ";
    VYR_SendScreenKeyboardShown();
  };
  device->hide_screen_keyboard = [](VYR_VideoDevice *, VYR_Window *) { VYR_SendScreenKeyboardHidden(); };
  // With a real keyboard attached, the screen keyboard stays away until the hint below asks for
  // it.
  VYR_AddKeyboard(5, "keyboard");
  VYR_Window *window = Open();
  EXPECT_TRUE(VYR_StartTextInput(window));
  EXPECT_TRUE(VYR_StartTextInput(window));
  EXPECT_EQ(TakeCalls(), "start1 ");
  EXPECT_TRUE(VYR_StopTextInput(window));
  VYR_SetHint("VYR_ENABLE_SCREEN_KEYBOARD", "1");
  VYR_SetHint("VYR_RETURN_KEY_HIDES_IME", "1");
  answer = false;
  EXPECT_FALSE(VYR_StartTextInput(window));
  // The screen keyboard comes first, so it is already up when the driver refuses, and it stays
  // until VYR_StopTextInput.
  EXPECT_EQ(TakeCalls(), "keyboard start1 ");
  EXPECT_TRUE(VYR_ScreenKeyboardShown(window));
  EXPECT_TRUE(VYR_HasEvent(VYR_EVENT_SCREEN_KEYBOARD_SHOWN));
  EXPECT_TRUE(VYR_StopTextInput(window));
  EXPECT_FALSE(VYR_ScreenKeyboardShown(window));
}

TEST_F(Driver, ATrayKeepsTheApplicationRunning) {
  VYR_Window *window = Open();
  auto *tray = reinterpret_cast<VYR_Tray *>(&calls);
  EXPECT_TRUE(VYR_RegisterTray(tray));
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_CLOSE_REQUESTED, 0, 0);
  VYR_HideWindow(window);
  EXPECT_FALSE(VYR_HasEvent(VYR_EVENT_QUIT));
  // The tray goes while no window is visible, so the quit that it held back is due now.
  VYR_UnregisterTray(tray);
  EXPECT_TRUE(VYR_HasEvent(VYR_EVENT_QUIT));
}

// Exclusive full screen moves to a display without that mode.
TEST_F(Driver, NewDisplaysHaveModesOfTheirOwn) {
  VYR_DisplayMode mode = device->displays[0]->desktop_mode;
  mode.w = 800;
  mode.h = 600;
  VYR_AddFullscreenDisplayMode(device->displays[0], &mode);
  VYR_DisplayID second = VYR_AddBasicVideoDisplay(&device->displays[0]->desktop_mode);
  VYR_Window *window = Open();
  ASSERT_TRUE(VYR_SetWindowFullscreenMode(window, &mode));
  ASSERT_TRUE(VYR_SetWindowFullscreen(window, true));
  EXPECT_EQ(VYR_GetWindowFullscreenMode(window)->w, 800);
  int w;
  VYR_GetWindowSize(window, &w, nullptr);
  EXPECT_EQ(w, 800);

  // As if the driver had moved the window. The second display lacks the 800 x 600 mode, so the
  // window falls back to the desktop's 1024 there, and the first display gets its own mode back.
  VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_MOVED, 1024, 0);
  EXPECT_EQ(VYR_GetDisplayForWindow(window), second);
  EXPECT_EQ(VYR_GetWindowFullscreenMode(window), nullptr);
  VYR_GetWindowSize(window, &w, nullptr);
  EXPECT_EQ(w, 1024);
  EXPECT_EQ(VYR_GetCurrentDisplayMode(device->displays[0]->id)->w, 1024);
}

// What no driver here reports yet.
TEST_F(Driver, ReportsOfDisplaysReachTheirWindows) {
  VYR_VideoDisplay *display = device->displays[0];
  display->driver_data = VYR_AllocateMemory(1);  // freed with it
  VYR_Window *window = Open();
  EXPECT_EQ(VYR_GetDisplayDriverData(display->id), display->driver_data);
  EXPECT_EQ(VYR_GetDisplayDriverDataForWindow(window), display->driver_data);
  VYR_FlushEvents(0, ~0u);
  VYR_SetDisplayContentScale(display, 2);
  EXPECT_EQ(VYR_GetWindowDisplayScale(window), 2);
  EXPECT_TRUE(VYR_HasEvent(VYR_EVENT_DISPLAY_CONTENT_SCALE_CHANGED));
  const float values[] = {0.5f, 3};
  VYR_SetDisplayHDRProperties(display, values);
  EXPECT_EQ(window->sdr_white_level, 1);
  EXPECT_EQ(VYR_GetFloatProperty(VYR_GetWindowProperties(window), VYR_PROP_WINDOW_HDR_HEADROOM, 0), 3);
  EXPECT_TRUE(VYR_HasEvent(VYR_EVENT_WINDOW_HDR_STATE_CHANGED));
  // The insets count left, right, top, bottom: 100 - 1 - 2 = 97 wide and 80 - 3 - 4 = 73 high,
  // starting at 1, 3.
  VYR_SetWindowSafeAreaInsets(window, 1, 2, 3, 4);
  VYR_Rect area;
  VYR_GetWindowSafeArea(window, &area);
  EXPECT_TRUE(area.x == 1 && area.y == 3 && area.w == 97 && area.h == 73);
  VYR_SetSystemTheme(VYR_SYSTEM_THEME_DARK);
  EXPECT_EQ(VYR_GetSystemTheme(), VYR_SYSTEM_THEME_DARK);
  EXPECT_TRUE(VYR_HasEvent(VYR_EVENT_SYSTEM_THEME_CHANGED));
  VYR_SendWindowExposedOrIterate(window);
  VYR_Event event;
  ASSERT_EQ(VYR_PeepEvents(&event, 1, VYR_GET_EVENTS, VYR_EVENT_WINDOW_EXPOSED, VYR_EVENT_WINDOW_EXPOSED), 1);
  EXPECT_EQ(event.window.data1, 1);
}

TEST_F(Driver, PopupsCountFromTheirParents) {
  device->quirks |= kQuirkPopupWindows;
  VYR_Window *window = Open();
  VYR_SetWindowPosition(window, 100, 50);
  VYR_Window *menu = VYR_CreatePopupWindow(window, 10, 20, 30, 40, VYR_WINDOW_POPUP_MENU);
  VYR_Window *inner = VYR_CreatePopupWindow(menu, 1, 2, 30, 40, VYR_WINDOW_POPUP_MENU);
  int x, y;
  // The point counts from the parent of inner, so inner's own 1, 2 stay out: 100 + 10 + 5 = 115
  // and 50 + 20 + 6 = 76.
  VYR_RelativeToGlobalForWindow(inner, 5, 6, &x, &y);
  EXPECT_EQ(std::pair(x, y), std::pair(115, 76));
  VYR_GlobalToRelativeForWindow(inner, x, y, &x, &y);
  EXPECT_EQ(std::pair(x, y), std::pair(5, 6));
}
