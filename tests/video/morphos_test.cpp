// The whole way from the user's hands to the application's events and back to the screen.
#include <control.h>
#include <control_exec.h>
#include <control_intuition.h>
#include <control_workbench.h>
#include <gtest/gtest.h>
#include <proto/commodities.h>
#include <proto/intuition.h>
#include <vyr3/vyr3.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <functional>
#include <map>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "../sweep.h"

namespace {
// x and y are the outer corner of the window on the desktop that spans the monitors, w and h its
// inside without the borders.
struct Place {
  int x, y, w, h;
  bool operator==(const Place &) const = default;
};
// GoogleTest finds this through the type's namespace and prints a place as 50,60 320x200 when a
// comparison fails.
std::ostream &operator<<(std::ostream &out, const Place &p) {
  return out << p.x << "," << p.y << " " << p.w << "x" << p.h;
}

// Runs the MorphOS driver against a simulated system. A test plays the user with calls such as
// PressKey or DragWindow, lets the driver work by taking events, and compares what the application
// is told (events, flags, place) with what the system holds (its Window, the opaqueness, a picture
// of the screen). The system's state outlives a test, so TearDown puts it back: delays, sizes and
// requester hook first, the second monitor after VYR_Quit, when no window of the library can be on
// it.
class MorphOS : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError(); }
  void TearDown() override {
    DelayWindowChanges(0);
    AdjustWindowSizes(0, 0);
    OnRequester(nullptr, nullptr);
    VYR_Quit();
    VYR_ResetHints();
    RemoveMonitor("Second");
  }

  // Goes through properties because the place has to be known when the window opens, and
  // VYR_CreateWindow has no argument for it. Failure is reported with EXPECT_TRUE, as ASSERT_TRUE
  // can't be used in a function that returns a value.
  static VYR_Window *Create(const char *title, int x, int y, int w, int h,
                            VYR_WindowFlags flags = VYR_WINDOW_RESIZABLE) {
    VYR_PropertiesID properties = VYR_CreateProperties();
    VYR_SetStringProperty(properties, "VYR.window.create.title", title);
    VYR_SetNumberProperty(properties, "VYR.window.create.x", x);
    VYR_SetNumberProperty(properties, "VYR.window.create.y", y);
    VYR_SetNumberProperty(properties, "VYR.window.create.width", w);
    VYR_SetNumberProperty(properties, "VYR.window.create.height", h);
    VYR_SetNumberProperty(properties, "VYR.window.create.flags", int64_t(flags));
    VYR_Window *window = VYR_CreateWindowWithProperties(properties);
    VYR_DestroyProperties(properties);
    EXPECT_TRUE(window) << VYR_GetError();
    return window;
  }
  // Ask again after a change of style or state, since the driver may have closed the system's
  // window and opened another. The result can be null while a window is hidden.
  static Window *SystemWindowOf(VYR_Window *window) {
    return static_cast<Window *>(
        VYR_GetPointerProperty(VYR_GetWindowProperties(window), "VYR.window.morphos.window", nullptr));
  }
  static uint32_t OpaquenessOf(VYR_Window *window) {
    // Starts as neither 0 nor fully opaque, so a GetAttr that writes nothing can't pass for an
    // answer.
    uintptr_t value = 1;
    GetAttr(WA_Opaqueness, SystemWindowOf(window), &value);
    return uint32_t(value);
  }
  static Place PlaceOf(VYR_Window *window) {
    Place place = {};
    VYR_GetWindowPosition(window, &place.x, &place.y);
    VYR_GetWindowSize(window, &place.w, &place.h);
    return place;
  }
  // True when all the given flags are set, not just one of them.
  static bool Has(VYR_Window *window, VYR_WindowFlags flags) { return (VYR_GetWindowFlags(window) & flags) == flags; }

  // Polling also makes the driver handle what the system sent, so tests call this for that effect
  // alone as well as for the events.
  static std::vector<VYR_Event> Take() {
    std::vector<VYR_Event> events;
    for (VYR_Event event; VYR_PollEvent(&event);) events.push_back(event);
    return events;
  }
  // Their types, without those that come at every turn.
  static std::vector<uint32_t> TakeStates() {
    std::vector<uint32_t> types;
    for (const VYR_Event &event : Take()) {
      for (uint32_t wanted : {VYR_EVENT_WINDOW_SHOWN, VYR_EVENT_WINDOW_HIDDEN, VYR_EVENT_WINDOW_MINIMIZED,
                              VYR_EVENT_WINDOW_MAXIMIZED, VYR_EVENT_WINDOW_RESTORED, VYR_EVENT_WINDOW_ENTER_FULLSCREEN,
                              VYR_EVENT_WINDOW_LEAVE_FULLSCREEN, VYR_EVENT_QUIT}) {
        if (event.type == wanted) types.push_back(wanted);
      }
    }
    return types;
  }
  // Gives 0 when there is no second monitor. The array of IDs is the caller's to free.
  static VYR_DisplayID SecondDisplay() {
    int count = 0;
    VYR_DisplayID *ids = VYR_GetDisplays(&count);
    VYR_DisplayID id = count > 1 ? ids[1] : 0;
    VYR_FreeMemory(ids);
    return id;
  }
  // Video stops before the monitor is added, so that it finds both at its next start. Windows made
  // before are gone then, and pointers to them must not be used again.
  void RestartWithSecondMonitor() {
    VYR_Quit();
    ASSERT_TRUE(AddMonitor("Second", 800, 600, "Second"));
    ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
    ASSERT_TRUE(SecondDisplay());
  }
};
using States = std::vector<uint32_t>;

TEST_F(MorphOS, DrawsWhatTheApplicationDraws) {
  VYR_Window *window = Create("Red", 100, 80, 320, 200);
  VYR_Surface *surface = VYR_GetWindowSurface(window);
  ASSERT_TRUE(surface) << VYR_GetError();
  VYR_FillSurfaceRect(surface, nullptr, VYR_MapSurfaceRGB(surface, 255, 0, 0));
  ASSERT_TRUE(VYR_UpdateWindowSurface(window));
  const Window *win = SystemWindowOf(window);
  // A window's place is its outer corner, so its first own pixel lies behind the left and the top
  // border.
  const int left = 100 + win->BorderLeft, top = 80 + win->BorderTop;
  Picture picture = TakePicture();
  EXPECT_EQ(picture.At(left, top), 0xFFFF0000);
  EXPECT_EQ(picture.At(left + 319, top + 199), 0xFFFF0000);
  EXPECT_NE(picture.At(left - 1, top), 0xFFFF0000);
  EXPECT_NE(picture.At(left + 319, top + 200), 0xFFFF0000);

  // Parts that stick out on any side are cut, also when the window grew meanwhile.
  VYR_FillSurfaceRect(surface, nullptr, VYR_MapSurfaceRGB(surface, 0, 0, 255));
  // Of the first, 0 to 9 remain on either axis; of the second, 310 to 319 across and 190 to 199
  // down. The other two lie outside altogether.
  const VYR_Rect parts[] = {{-50, -50, 60, 60}, {310, 190, 500, 500}, {-9, 400, 5, 5}, {1000, 0, 10, 10}};
  ASSERT_TRUE(VYR_UpdateWindowSurfaceRects(window, parts, 4));
  picture = TakePicture();
  EXPECT_EQ(picture.At(left + 9, top + 9), 0xFF0000FF);
  // Blue in the surface already, but in none of the rectangles, so the screen keeps its red.
  EXPECT_EQ(picture.At(left + 10, top + 10), 0xFFFF0000);
  EXPECT_EQ(picture.At(left + 310, top + 190), 0xFF0000FF);
  EXPECT_EQ(picture.At(left + 309, top + 189), 0xFFFF0000);
  DragWindow(SystemWindowOf(window), WindowPart::kSizeGadget, 100, 100);
  EXPECT_TRUE(VYR_UpdateWindowSurface(window));  // no event was taken yet: still the old surface
}

// It once kept the size of the small window that OpenGL had made of the hidden one.
TEST_F(MorphOS, SurfacesFillAFullScreenThatWasMadeAnew) {
  VYR_Window *window = Create("Anew", 0, 0, 200, 100, VYR_WINDOW_FULLSCREEN);
  VYR_HideWindow(window);
  // The renderer itself isn't needed: making it replaces the hidden system window, and that is the
  // case to test.
  VYR_DestroyRenderer(VYR_CreateRenderer(window, "opengl"));
  ASSERT_TRUE(VYR_GetWindowSurface(window)) << VYR_GetError();
  VYR_ShowWindow(window);
  EXPECT_EQ(VYR_GetWindowSurface(window)->w, PlaceOf(window).w);
}

TEST_F(MorphOS, BringsKeysAndText) {
  VYR_Window *window = Create("Keys", 0, 40, 320, 200);
  VYR_StartTextInput(window);
  Take();
  PressKey(0x60), PressKey(0x20), ReleaseKey(0x20), ReleaseKey(0x60);  // Shift and A
  std::string text;
  std::vector<std::string> keys;
  VYR_Event event;
  while (VYR_PollEvent(&event)) {
    if (event.type == VYR_EVENT_TEXT_INPUT) text += event.text.text;
    if (event.type != VYR_EVENT_KEY_DOWN && event.type != VYR_EVENT_KEY_UP) continue;
    keys.push_back((event.key.down ? "+" : "-") + std::string(VYR_GetKeyName(event.key.keycode)));
    EXPECT_EQ(event.key.windowid, VYR_GetWindowID(window));
  }
  EXPECT_EQ(keys, (std::vector<std::string>{"+Left Shift", "+A", "-A", "-Left Shift"}));
  EXPECT_EQ(text, "A");
  text.clear();
  // Characters of two and three bytes in UTF-8. The text may come in several events, so the pieces
  // are joined.
  TypeText("gr\xC3\xBC\xC3\x9F \xE2\x82\xAC");
  while (VYR_PollEvent(&event))
    if (event.type == VYR_EVENT_TEXT_INPUT) text += event.text.text;
  EXPECT_EQ(text, "gr\xC3\xBC\xC3\x9F \xE2\x82\xAC");
}

// Who goes from one window of a program to another with a key held down still holds it.
TEST_F(MorphOS, KeysStayDownFromWindowToWindow) {
  VYR_Window *first = Create("First", 0, 40, 320, 200), *second = Create("Second", 330, 40, 320, 200);
  Take();
  PressKey(0x20);
  Take();
  // The key went down in second, which was opened last and has the keyboard; now first gets it.
  ActivateWindow(SystemWindowOf(first));
  PressKey(0x20);  // held
  // Pumps without polling, so the queue stays for VYR_PeepEvents, which takes out the key events
  // alone.
  VYR_PumpEvents();
  // It once went up for those who count keys by themselves, and never came down again.
  VYR_Event events[3];
  // There is room for three, so a key up too many would be noticed: one repeat is all that may
  // come.
  ASSERT_EQ(VYR_PeepEvents(events, 3, VYR_GET_EVENTS, VYR_EVENT_KEY_DOWN, VYR_EVENT_KEY_UP), 1);
  EXPECT_TRUE(events[0].key.down && events[0].key.repeat);
  ReleaseKey(0x20);
  VYR_PumpEvents();
  // The window that heard it go down once never heard more of it.
  ASSERT_EQ(VYR_PeepEvents(events, 3, VYR_GET_EVENTS, VYR_EVENT_KEY_DOWN, VYR_EVENT_KEY_UP), 2);
  // Both windows were told that the key is down, so both are told that it went up, the one that
  // heard it first before the other.
  EXPECT_EQ(events[0].key.windowid, VYR_GetWindowID(second));
  EXPECT_EQ(events[1].key.windowid, VYR_GetWindowID(first));
  PressKey(0x20);
  Take();
  EXPECT_EQ(VYR_GetKeyboardFocus(), first);
  EXPECT_TRUE(VYR_GetKeyboardState(nullptr)[VYR_SCANCODE_A]);
  // With no visible window left, the keyboard has no owner, and the key must not stay down in the
  // state.
  VYR_HideWindow(first);
  VYR_HideWindow(second);
  Take();
  EXPECT_EQ(VYR_GetKeyboardFocus(), nullptr);
  EXPECT_FALSE(VYR_GetKeyboardState(nullptr)[VYR_SCANCODE_A]);
  ReleaseKey(0x20);
}

// Nobody sees that a hidden window has the keyboard: what was pressed there once stayed down for good.
TEST_F(MorphOS, HiddenWindowsKeepNoKeyDown) {
  VYR_Window *hidden = Create("Hidden", 0, 40, 320, 200, VYR_WINDOW_HIDDEN);
  const TagItem tags[] = {{WA_Title, intptr_t("Another program's")}, {WA_InnerWidth, 100}, {WA_InnerHeight, 100}, {}};
  // Opened past the library, as another program would do it; the empty last item ends the tags.
  Window *other = OpenWindowTagList(nullptr, tags);
  ASSERT_TRUE(other);
  ActivateWindow(SystemWindowOf(hidden));
  Take();
  PressKey(0x20);
  Take();
  ASSERT_TRUE(VYR_GetKeyboardState(nullptr)[VYR_SCANCODE_A]);
  ActivateWindow(other);
  // The key goes up in the other window, so the library gets no message of it. Losing the
  // activation has to be enough to release the key.
  ReleaseKey(0x20);
  Take();
  EXPECT_FALSE(VYR_GetKeyboardState(nullptr)[VYR_SCANCODE_A]);
  CloseWindow(other);
}

TEST_F(MorphOS, BringsTheMouse) {
  VYR_Window *window = Create("Mouse", 50, 60, 320, 200);
  MoveMouse(nullptr, 900, 600);
  Take();
  VYR_WarpMouseInWindow(window, 160, 100);  // games do so when they start
  // The system's pointer has moved, not just the library's idea of it. MouseX counts from the
  // outer corner, hence the border.
  EXPECT_EQ(SystemWindowOf(window)->MouseX - SystemWindowOf(window)->BorderLeft, 160);
  EXPECT_EQ(VYR_GetMouseFocus(), window);
  Take();
  MoveMouseInWindow(SystemWindowOf(window), 10, 20);
  PressButton(MENUDOWN);
  MoveMouseInWindow(SystemWindowOf(window), 30, 25);
  ReleaseButton(MENUDOWN);
  TurnWheel(0, -1);
  std::vector<std::string> seen;
  for (const VYR_Event &event : Take()) {
    // Stays empty for events that aren't compared.
    char line[64] = "";
    if (event.type == VYR_EVENT_MOUSE_MOTION) snprintf(line, sizeof line, "to %g,%g", event.motion.x, event.motion.y);
    if (event.type == VYR_EVENT_MOUSE_BUTTON_DOWN || event.type == VYR_EVENT_MOUSE_BUTTON_UP)
      snprintf(line, sizeof line, "%d %s", event.button.button, event.button.down ? "down" : "up");
    if (event.type == VYR_EVENT_MOUSE_WHEEL) snprintf(line, sizeof line, "wheel %g,%g", event.wheel.x, event.wheel.y);
    if (*line) seen.push_back(line);
  }
  // MENUDOWN is the right button, number 3. Moves and presses have to come in the order in which
  // the user made them.
  EXPECT_EQ(seen, (std::vector<std::string>{"to 10,20", "3 down", "to 30,25", "3 up", "wheel 0,-1"}));
  float x, y;
  // No button is held any more. The position counts on the whole desktop: the window's 50, its
  // border and the 30 of the last move.
  EXPECT_EQ(VYR_GetGlobalMouseState(&x, &y), 0u);
  const Window *win = SystemWindowOf(window);
  EXPECT_EQ(x, float(50 + win->BorderLeft + 30));
  VYR_WarpMouseInWindow(window, 7, 8);
  Take();
  VYR_GetMouseState(&x, &y);
  EXPECT_EQ(x, 7);
  EXPECT_EQ(y, 8);

  // Who puts the pointer back all the time lost the first step of the mouse after each.
  for (bool is_there : {false, true}) {
    VYR_WarpMouseInWindow(window, 160, 100);
    if (is_there) Take(), VYR_WarpMouseInWindow(window, 160, 100);
    MoveMouseInWindow(SystemWindowOf(window), 167, 100);
    float way = 0;
    for (const VYR_Event &event : Take())
      if (event.type == VYR_EVENT_MOUSE_MOTION) way += event.motion.xrel;
    EXPECT_EQ(way, 7) << is_there;
  }

  ASSERT_TRUE(VYR_SetWindowRelativeMouseMode(window, true));
  MoveMouseBy(1, 1);
  Take();  // the first step after a window opened is dropped
  // Far more than the screen is wide: in relative mode no edge may cut the way.
  MoveMouseBy(-5000, 3);
  float steps = 0;
  for (const VYR_Event &event : Take())
    if (event.type == VYR_EVENT_MOUSE_MOTION) steps += event.motion.xrel;
  EXPECT_EQ(steps, -5000);
}

// Who acts on the press of a button may have closed the window when it goes up. The next click was lost then.
TEST_F(MorphOS, NoClickIsLostWithAWindow) {
  VYR_Window *window = nullptr;
  // The lambdas take window by reference, since each round opens a new one and the last deed
  // replaces it.
  const std::pair<const char *, std::function<void()>> deeds[] = {
      {"full screen", [&] { VYR_SetWindowFullscreen(window, true); }},
      {"border", [&] { VYR_SetWindowBordered(window, false); }},
      {"icon", [&] { VYR_MinimizeWindow(window); }},
      {"end", [&] { VYR_DestroyWindow(window), window = Create("Next", 50, 60, 320, 200); }},
  };
  for (const auto &[name, act] : deeds) {
    SCOPED_TRACE(name);
    window = Create("Clicked", 50, 60, 320, 200);
    Take();
    MoveMouseInWindow(SystemWindowOf(window), 50, 50);
    PressButton(SELECTDOWN);
    Take();
    // Comes between press and release, so the button goes up when the window that saw it go down
    // may be closed or an icon.
    act();
    ReleaseButton(SELECTDOWN);
    Take();
    // A button left down in the state would make the next press look like no change.
    EXPECT_EQ(VYR_GetMouseState(nullptr, nullptr), 0u);
    EXPECT_EQ(VYR_GetGlobalMouseState(nullptr, nullptr), 0u);
    // Brings back the one that became an icon, so that it can be clicked again.
    VYR_RestoreWindow(window);
    Take();
    MoveMouseInWindow(SystemWindowOf(window), 40, 40);
    PressButton(SELECTDOWN);
    std::vector<VYR_Event> events = Take();
    EXPECT_TRUE(std::ranges::any_of(events, [](const auto &e) { return e.type == VYR_EVENT_MOUSE_BUTTON_DOWN; }));
    ReleaseButton(SELECTDOWN);
    VYR_DestroyWindow(window);
  }
}

TEST_F(MorphOS, ShowsTheApplicationsCursor) {
  VYR_Window *window = Create("Cursor", 50, 60, 320, 200);
  VYR_Surface *picture = VYR_CreateSurface(17, 9, VYR_PIXELFORMAT_ARGB8888);
  VYR_FillSurfaceRect(picture, nullptr, 0xFF00FF00);
  VYR_Cursor *cursor = VYR_CreateColorCursor(picture, 5, 3);
  VYR_DestroySurface(picture);
  ASSERT_TRUE(cursor && VYR_SetCursor(cursor)) << VYR_GetError();
  const Window *win = SystemWindowOf(window);
  const int left = win->LeftEdge + win->BorderLeft, top = win->TopEdge + win->BorderTop;
  auto shows_at = [](int x, int y) { return TakePicture().At(x, y) == 0xFF00FF00; };
  MoveMouseInWindow(SystemWindowOf(window), 100, 100);
  Take();
  // The hot spot is at 5, 3 in the picture, so with the pointer at 100, 100 its 17 x 9 pixels
  // cover 95 to 111 across and 97 to 105 down. The two opposite corners are green, and the pixels
  // beside them are not.
  EXPECT_TRUE(shows_at(left + 95, top + 97) && shows_at(left + 111, top + 105));
  EXPECT_FALSE(shows_at(left + 94, top + 97) || shows_at(left + 112, top + 105));
  VYR_HideCursor();
  EXPECT_FALSE(shows_at(left + 100, top + 100));
  VYR_ShowCursor();
  EXPECT_TRUE(shows_at(left + 100, top + 100));
  MoveMouseInWindow(SystemWindowOf(window), 100, -5);  // the title bar has the system's own
  Take();
  EXPECT_FALSE(shows_at(left + 100, top - 5));
  MoveMouseInWindow(SystemWindowOf(window), 100, 100);
  Take();
  VYR_DestroyCursor(cursor);
  // The destroyed cursor was the current one, and the pointer must not go on showing its picture.
  EXPECT_FALSE(shows_at(left + 111, top + 105));
}

TEST_F(MorphOS, TakesTheUsersDoubleClickTime) {
  const std::string folder = HostPath("ENV:") + "/sys";
  ASSERT_TRUE(VYR_CreateDirectory(folder.c_str())) << VYR_GetError();
  // Seconds times 1000 plus microseconds divided by 1000: 1 and 200000 give 1200, while 0 and
  // 300999 give 300, as the rest is dropped. Seconds alone leave the default of 500, and the
  // result is kept between 0 and 60000.
  const std::pair<const char *, const char *> cases[] = {
      {"DoubleClickS=1 DoubleClickM=200000", "1200"},
      {"Pointer=a RMBEmulationQualifier=b DoubleClickS=0 DoubleClickM=300999 and more", "300"},
      {"DoubleClickS=1", "500"},
      {"DoubleClickS=2000000000 DoubleClickM=0", "60000"},
      {"DoubleClickS=-5 DoubleClickM=0", "0"},
      {"DoubleClickS", "500"},
      {"", "500"},
  };
  for (const auto &[settings, expected] : cases) {
    // The settings are read when video starts, so each case needs a new start, without the hint
    // that the last one left.
    VYR_Quit();
    VYR_ResetHints();
    ASSERT_TRUE(VYR_SaveFile("ENV:sys/mouse.conf", settings, strlen(settings))) << VYR_GetError();
    ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO));
    EXPECT_STREQ(VYR_GetHint("VYR_MOUSE_DOUBLE_CLICK_TIME"), expected) << settings;
  }
  VYR_RemovePath((folder + "/mouse.conf").c_str());
}

TEST_F(MorphOS, AgreesWithTheUserAboutPlaceAndSize) {
  VYR_Window *window = Create("Box", 50, 60, 320, 200);
  EXPECT_EQ(PlaceOf(window), (Place{50, 60, 320, 200}));
  // 50 + 30 and 60 + 10 make the new corner; 320 + 40 and 200 - 20 make the new size.
  DragWindow(SystemWindowOf(window), WindowPart::kTitleBar, 30, 10);
  DragWindow(SystemWindowOf(window), WindowPart::kSizeGadget, 40, -20);
  Take();
  EXPECT_EQ(PlaceOf(window), (Place{80, 70, 360, 180}));

  // Granted late, and not exactly.
  DelayWindowChanges(30);
  // Sizes are now granted in steps of 8, rounded down: 301 x 201 becomes 296 x 200. The
  // application has to see what was granted, not what it asked for.
  AdjustWindowSizes(8, 8);
  VYR_SetWindowPosition(window, 200, 100);
  VYR_SetWindowSize(window, 301, 201);
  const Place granted = {200, 100, 296, 200};
  // VYR_SyncWindow may come back before the system is done, so this tries up to 1000 times with 10
  // ms between.
  for (int i = 0; i < 1000 && PlaceOf(window) != granted; ++i, VYR_Delay(10)) VYR_SyncWindow(window);
  EXPECT_EQ(PlaceOf(window), granted);
  DelayWindowChanges(0);
  AdjustWindowSizes(0, 0);

  VYR_SetWindowMinimumSize(window, 100, 90);
  // This would leave nothing of the window; the minimum of 100 x 90 stops it. The corner stays, as
  // the gadget moves the opposite one.
  DragWindow(SystemWindowOf(window), WindowPart::kSizeGadget, -1000, -1000);
  Take();
  EXPECT_EQ(PlaceOf(window), (Place{200, 100, 100, 90}));
}

// What was asked meanwhile once gave way to where the window had been before.
TEST_F(MorphOS, RequestsSurviveAMaximizedStateThatNobodySees) {
  VYR_Window *window = Create("Box", 50, 60, 320, 200);
  VYR_MaximizeWindow(window);
  VYR_HideWindow(window);
  // Takes back the maximizing while the window is hidden, so the 70, 80 asked for next belong to
  // the normal window.
  VYR_RestoreWindow(window);
  VYR_SetWindowPosition(window, 70, 80);
  VYR_ShowWindow(window);
  VYR_SyncWindow(window);
  EXPECT_EQ(PlaceOf(window), (Place{70, 80, 320, 200}));

  VYR_MaximizeWindow(window);
  VYR_MinimizeWindow(window);
  VYR_SetWindowBordered(window, false);
  VYR_SetWindowSize(window, 222, 111);
  // The first restore turns the icon back into a maximized window; the second ends that state and
  // brings the 222 x 111 asked for behind the icon.
  VYR_RestoreWindow(window);
  EXPECT_TRUE(Has(window, VYR_WINDOW_MAXIMIZED));
  VYR_RestoreWindow(window);
  VYR_SyncWindow(window);
  EXPECT_EQ(PlaceOf(window), (Place{70, 80, 222, 111}));
}

// Programs ask for a size and go on at once. What was asked last once got lost when the window had to open anew.
TEST_F(MorphOS, RequestsSurviveWhatFollowsAtOnce) {
  VYR_Window *window = Create("Box", 50, 60, 320, 200);
  const std::pair<const char *, std::function<void()>> followers[] = {
      {"border", [=] { VYR_SetWindowBordered(window, false); }},
      {"full screen", [=] { VYR_SetWindowFullscreen(window, true), VYR_SetWindowFullscreen(window, false); }},
      {"hidden", [=] { VYR_HideWindow(window), VYR_ShowWindow(window); }},
      {"icon", [=] { VYR_MinimizeWindow(window), VYR_SetWindowBordered(window, true), VYR_RestoreWindow(window); }},
  };
  int size = 100;
  for (const auto &[name, follow] : followers) {
    // Maximized comes first, so the second pass also has to leave that state before it asks for a
    // size. The size grows by 10 each time, to 110 for the border and 120 for the full screen, so
    // an old one can't pass for the new.
    for (bool maximized : {true, false}) {
      if (maximized)
        VYR_MaximizeWindow(window);
      else
        VYR_RestoreWindow(window), VYR_SetWindowSize(window, size += 10, 100);
      follow();
      VYR_SyncWindow(window);
      EXPECT_EQ(Has(window, VYR_WINDOW_MAXIMIZED), maximized) << name;
      if (maximized)
        EXPECT_GT(PlaceOf(window).w, 1000) << name;
      else
        EXPECT_EQ(PlaceOf(window), (Place{50, 60, size, 100})) << name;
    }
  }
}

// A full screen once had the size that the desktop had when video started.
TEST_F(MorphOS, DisplaysFollowTheDesktop) {
  VYR_Window *window = Create("Window", 0, 40, 100, 100);
  VYR_Rect before, after;
  VYR_GetDisplayBounds(VYR_GetPrimaryDisplay(), &before);
  // On a tiny one, windows once had less than nothing inside their borders.
  SetMonitorSize(0, 10, 10);
  Take();
  EXPECT_GE(PlaceOf(window).w, 1);
  EXPECT_GE(PlaceOf(window).h, 1);
  SetMonitorSize(0, 900, 600);
  Take();
  VYR_GetDisplayBounds(VYR_GetPrimaryDisplay(), &after);
  VYR_SetWindowFullscreen(window, true);
  VYR_SyncWindow(window);
  EXPECT_EQ(PlaceOf(window), (Place{0, 0, 900, 600}));
  EXPECT_EQ((Place{0, 0, after.w, after.h}), (Place{0, 0, 900, 600}));
  // It once kept the old size when the desktop grew, and a window beside it the old place.
  RestartWithSecondMonitor();
  window = Create("Window", 0, 40, 100, 100);
  // The first monitor is 900 wide by now, so 1000 is 100 into the second one. When the first grows
  // to 1000, the second begins there and the window moves along to 1100.
  VYR_Window *beside = Create("Beside", 1000, 40, 100, 100);
  VYR_SetWindowFullscreen(window, true);
  Take();
  SetMonitorSize(0, 1000, 700);
  Take();
  EXPECT_EQ(PlaceOf(window), (Place{0, 0, 1000, 700}));
  EXPECT_EQ(PlaceOf(beside), (Place{1100, 40, 100, 100}));
  // The list of monitors can't be had at the next change. The driver has to keep the displays that
  // it knows instead of taking this for a desktop without any.
  FailCalls("GetMonitorList");
  SetMonitorSize(0, before.w, before.h);
  Take();
  EXPECT_TRUE(VYR_GetPrimaryDisplay()) << "no news of the monitors is no news";
}

// What the queue still said of the first window once gave it the keyboard again, for a moment.
TEST_F(MorphOS, WindowsOpenedAtOnceGetTheFocusOnceEach) {
  // Both are opened before an event is taken, so the system's news of the first window arrive when
  // the second one already has the keyboard.
  VYR_Window *windows[] = {Create("First", 0, 40, 100, 100), Create("Second", 50, 60, 100, 100)};
  std::vector<VYR_WindowID> gained;
  for (const VYR_Event &event : Take())
    if (event.type == VYR_EVENT_WINDOW_FOCUS_GAINED) gained.push_back(event.window.windowid);
  EXPECT_EQ(gained, (std::vector{VYR_GetWindowID(windows[0]), VYR_GetWindowID(windows[1])}));
}

TEST_F(MorphOS, HiddenWindowsStayHidden) {
  VYR_Window *front = Create("Front", 0, 40, 100, 100);
  VYR_Window *window = Create("Hidden", 50, 60, 320, 200, VYR_WINDOW_HIDDEN | VYR_WINDOW_RESIZABLE);
  Take();
  EXPECT_EQ(VYR_GetKeyboardFocus(), front) << "a hidden window took the keyboard";
  // Things that could make a hidden window visible by accident. They aren't undone between rounds,
  // so the opacity of 0.5 set here is still due when the window is shown below.
  const std::pair<const char *, std::function<void()>> changes[] = {
      {"creation", [] {}},
      {"border", [=] { VYR_SetWindowBordered(window, false); }},
      {"on top", [=] { VYR_SetWindowAlwaysOnTop(window, true); }},
      {"opacity", [=] { VYR_SetWindowOpacity(window, 0.5f); }},
      {"flash", [=] { VYR_FlashWindow(window, VYR_FLASH_BRIEFLY); }},
      {"activation", [=] { ActivateWindow(SystemWindowOf(window)); }},
      {"the Exchange",
       [] { SendBrokerCommand(nullptr, CXCMD_DISAPPEAR), Take(), SendBrokerCommand(nullptr, CXCMD_APPEAR); }},
  };
  for (const auto &[name, change] : changes) {
    change();
    Take();
    EXPECT_TRUE(Has(window, VYR_WINDOW_HIDDEN)) << name;
    // To the system a hidden window is open but fully transparent.
    EXPECT_EQ(OpaquenessOf(window), 0u) << name;
  }
  ASSERT_TRUE(VYR_ShowWindow(window));
  EXPECT_EQ(TakeStates(), States{VYR_EVENT_WINDOW_SHOWN});
  EXPECT_FALSE(Has(window, VYR_WINDOW_HIDDEN));
  EXPECT_EQ(OpaquenessOf(window), 0x80000000);
  EXPECT_EQ(PlaceOf(window), (Place{50, 60, 320, 200}));
  EXPECT_EQ(VYR_GetKeyboardFocus(), window);
  ASSERT_TRUE(VYR_HideWindow(window));
  EXPECT_EQ(TakeStates(), States{VYR_EVENT_WINDOW_HIDDEN});
  EXPECT_EQ(OpaquenessOf(window), 0u);
  EXPECT_EQ(VYR_GetKeyboardFocus(), front) << "the user types into nothing";
}

// Each once activated itself at the news that the other had been active, for ever.
TEST_F(MorphOS, GrabbingWindowsShareTheUser) {
  VYR_Window *windows[] = {Create("First", 0, 40, 100, 100), Create("Second", 200, 40, 100, 100)};
  for (VYR_Window *window : windows) VYR_SetWindowMouseGrab(window, true);
  // All four changes wait before the first one is handled, so old news meet a newer state. If the
  // windows kept activating themselves in answer, the queue would not run dry and Take would not
  // return.
  for (int i : {0, 1, 0, 1}) ActivateWindow(SystemWindowOf(windows[i]));
  Take();
  EXPECT_EQ(VYR_GetKeyboardFocus(), windows[1]);

  // Only one that has just opened anew comes back: the user didn't mean to leave it.
  VYR_SetWindowMouseGrab(windows[1], true);
  VYR_SetWindowBordered(windows[1], false);
  Take();
  // The first time, the keyboard goes back to the reopened window; the second time, the user's
  // choice of the other one stands.
  for (int i : {1, 0}) {
    ActivateWindow(SystemWindowOf(windows[0]));
    Take();
    EXPECT_EQ(VYR_GetKeyboardFocus(), windows[i]);
  }
}

TEST_F(MorphOS, IconsComeBackAsWindows) {
  VYR_Window *window = Create("Icon", 50, 60, 320, 200);
  // The last way also removes the border while there is just an icon, so the window has to come
  // back in another style.
  const std::pair<const char *, std::function<void()>> ways_back[] = {
      {"restore", [=] { VYR_RestoreWindow(window); }},
      {"the icon", [] { OpenAppIcon(nullptr); }},
      {"the Exchange", [] { SendBrokerCommand(nullptr, CXCMD_APPEAR); }},
      {"restore after a change of style", [=] { VYR_SetWindowBordered(window, false), VYR_RestoreWindow(window); }},
  };
  Take();
  for (const auto &[name, go_back] : ways_back) {
    ASSERT_TRUE(VYR_MinimizeWindow(window));
    EXPECT_EQ(TakeStates(), (States{VYR_EVENT_WINDOW_HIDDEN, VYR_EVENT_WINDOW_MINIMIZED})) << name;
    EXPECT_EQ(CountAppIcons(), 1) << name;
    EXPECT_TRUE(Has(window, VYR_WINDOW_MINIMIZED)) << name;
    EXPECT_FALSE(VYR_GetKeyboardFocus()) << name;
    VYR_ShowWindow(window);  // only the user brings it back, or who asks for just that
    EXPECT_TRUE(TakeStates().empty()) << name;
    go_back();
    EXPECT_EQ(TakeStates(), (States{VYR_EVENT_WINDOW_RESTORED, VYR_EVENT_WINDOW_SHOWN})) << name;
    EXPECT_EQ(CountAppIcons(), 0) << name;
    EXPECT_FALSE(VYR_GetWindowFlags(window) & (VYR_WINDOW_MINIMIZED | VYR_WINDOW_HIDDEN)) << name;
    EXPECT_EQ(OpaquenessOf(window), UINT32_MAX) << name;
    EXPECT_EQ(VYR_GetKeyboardFocus(), window) << name;
  }
  // The last way back took the border away, and the iconify gadget sits on it.
  VYR_SetWindowBordered(window, true);
  ClickWindow(SystemWindowOf(window), WindowPart::kIconify);
  Take();
  EXPECT_TRUE(Has(window, VYR_WINDOW_MINIMIZED));

  VYR_Window *born = Create("Born an icon", 10, 30, 100, 80, VYR_WINDOW_MINIMIZED | VYR_WINDOW_RESIZABLE);
  EXPECT_TRUE(Has(born, VYR_WINDOW_MINIMIZED));
  // The window clicked above is still an icon, so this makes two.
  EXPECT_EQ(CountAppIcons(), 2);
  VYR_RestoreWindow(born);
  EXPECT_EQ(OpaquenessOf(born), UINT32_MAX);
  EXPECT_EQ(PlaceOf(born), (Place{10, 30, 100, 80}));

  VYR_Window *late = Create("Without an icon", 10, 30, 100, 80, VYR_WINDOW_HIDDEN);
  VYR_MinimizeWindow(late);
  // Minimizing a hidden window is a mere wish, and the icon is due at VYR_ShowWindow. When the
  // system refuses it there, the window has to appear instead, or the user could reach neither.
  FailCalls("AddAppIconA");
  VYR_ShowWindow(late);
  EXPECT_EQ(OpaquenessOf(late), UINT32_MAX) << "neither an icon nor a window";
}

TEST_F(MorphOS, MaximizedWindowsFitAndComeBack) {
  VYR_Window *window = Create("Large", 50, 60, 320, 200);
  const Place normal = PlaceOf(window);
  ASSERT_TRUE(VYR_MaximizeWindow(window));
  VYR_SyncWindow(window);
  const Window *win = SystemWindowOf(window);
  const Screen *screen = win->screen;
  // The window starts right under the screen's title bar, which takes BarHeight + 1 lines, and
  // reaches the bottom and both sides.
  EXPECT_EQ(win->TopEdge, screen->BarHeight + 1);
  EXPECT_EQ(win->TopEdge + win->Height, screen->Height);
  EXPECT_EQ(win->Width, screen->Width);
  const Place maximal = PlaceOf(window);

  VYR_MinimizeWindow(window);
  VYR_RestoreWindow(window);
  Take();
  EXPECT_TRUE(Has(window, VYR_WINDOW_MAXIMIZED)) << "it was maximized before it became an icon";
  // Going to full screen and back has to end in the maximized place, not in the normal one.
  VYR_SetWindowFullscreen(window, true);
  Take();
  VYR_SetWindowFullscreen(window, false);
  Take();
  EXPECT_TRUE(Has(window, VYR_WINDOW_MAXIMIZED));
  EXPECT_EQ(PlaceOf(window), maximal);
  VYR_SetWindowMinimumSize(window, 100, 90);  // has no say in what it comes back to
  ASSERT_TRUE(VYR_RestoreWindow(window));
  VYR_SyncWindow(window);
  EXPECT_EQ(PlaceOf(window), normal);

  VYR_HideWindow(window);
  // Wishes made while hidden: maximized, then an icon. Showing gives the icon, and restoring gives
  // the window behind it, which must still be maximized.
  VYR_MaximizeWindow(window), VYR_MinimizeWindow(window);
  VYR_ShowWindow(window), VYR_RestoreWindow(window);
  VYR_SyncWindow(window);
  EXPECT_TRUE(Has(window, VYR_WINDOW_MAXIMIZED)) << "forgotten behind the icon";
  // A window that can't be resized can't stay maximized, so it returns to its normal place.
  VYR_SetWindowResizable(window, false);
  VYR_SyncWindow(window);
  EXPECT_FALSE(Has(window, VYR_WINDOW_MAXIMIZED));
  EXPECT_EQ(PlaceOf(window), normal);

  VYR_Window *hidden = Create("Hidden", 50, 60, 320, 200, VYR_WINDOW_HIDDEN | VYR_WINDOW_RESIZABLE);
  VYR_MaximizeWindow(hidden);
  // This size is meant for the normal window: it must not shrink the maximized one and shows after
  // the restore.
  VYR_SetWindowSize(hidden, 300, 150);
  VYR_SyncWindow(hidden);
  VYR_ShowWindow(hidden);
  VYR_SyncWindow(hidden);
  EXPECT_EQ(PlaceOf(hidden).w, maximal.w);
  VYR_RestoreWindow(hidden);
  VYR_SyncWindow(hidden);
  EXPECT_EQ(PlaceOf(hidden), (Place{50, 60, 300, 150})) << "the size was lost";
}

TEST_F(MorphOS, UsesAllMonitors) {
  RestartWithSecondMonitor();
  const VYR_DisplayID first = VYR_GetPrimaryDisplay(), second = SecondDisplay();
  EXPECT_STREQ(VYR_GetDisplayName(second), "Second");
  VYR_Rect left, right;
  ASSERT_TRUE(VYR_GetDisplayBounds(first, &left) && VYR_GetDisplayBounds(second, &right));
  // The second monitor begins where the first one ends. To the system, LeftEdge counts from the
  // window's own screen, so right.x + 30 becomes 30 there.
  EXPECT_EQ(right.x, left.w);

  VYR_Window *window = Create("There", right.x + 30, 40, 200, 100);
  EXPECT_EQ(VYR_GetDisplayForWindow(window), second);
  EXPECT_EQ(SystemWindowOf(window)->LeftEdge, 30);
  const Place place = {right.x + 30, 40, 200, 100};
  EXPECT_EQ(PlaceOf(window), place);
  // These changes can open the window anew on a monitor that isn't the first. An offset lost or
  // added twice on the way would show in the place.
  const std::pair<const char *, std::function<void()>> changes[] = {
      {"style", [=] { VYR_SetWindowAlwaysOnTop(window, true); }},
      {"icon", [=] { VYR_MinimizeWindow(window), VYR_RestoreWindow(window); }},
      {"full screen", [=] { VYR_SetWindowFullscreen(window, true), Take(), VYR_SetWindowFullscreen(window, false); }},
      {"maximized",
       [=] { VYR_MaximizeWindow(window), VYR_SyncWindow(window), VYR_RestoreWindow(window), VYR_SyncWindow(window); }},
  };
  for (const auto &[name, change] : changes) {
    change();
    Take();
    EXPECT_EQ(PlaceOf(window), place) << name;
    EXPECT_EQ(VYR_GetDisplayForWindow(window), second) << name;
    ASSERT_TRUE(SystemWindowOf(window)) << name;
    EXPECT_EQ(SystemWindowOf(window)->LeftEdge, 30) << name;
  }
  ClickWindow(SystemWindowOf(window), WindowPart::kNextDisplay);
  Take();
  EXPECT_EQ(VYR_GetDisplayForWindow(window), first);
  // A position beyond the first monitor's width is enough to change the screen.
  ASSERT_TRUE(VYR_SetWindowPosition(window, right.x + 10, 50));
  EXPECT_EQ(VYR_GetDisplayForWindow(window), second);
  // The mouse is on the same desktop as the windows.
  EXPECT_TRUE(VYR_WarpMouseGlobal(float(right.x + 60), 90));
  Take();
  float x, y;
  VYR_GetGlobalMouseState(&x, &y);
  EXPECT_EQ(x, float(right.x + 60));
  EXPECT_EQ(SystemWindowOf(window)->screen->MouseX, 60);

  // The normal place is at right.x + 10. The maximized window then goes to the first monitor, and
  // the restore has to keep the 10 but count it from there.
  VYR_MaximizeWindow(window);
  ClickWindow(SystemWindowOf(window), WindowPart::kNextDisplay);
  Take();
  VYR_RestoreWindow(window);
  VYR_SyncWindow(window);
  EXPECT_EQ(PlaceOf(window), (Place{10, 50, 200, 100})) << "its former place is on the monitor that it left";
}

TEST_F(MorphOS, FullScreenLosesNoWindow) {
  VYR_Window *other = Create("Other", 20, 30, 100, 100), *window = Create("Film", 50, 60, 320, 200);
  Take();
  const Place place = PlaceOf(window);
  VYR_Rect desktop, bounds;
  const VYR_DisplayID display = VYR_GetPrimaryDisplay();
  VYR_GetDisplayBounds(display, &desktop);

  // Inside the window now and inside the full screen later. The window's corner goes to 0, 0 while
  // the mouse stands still, so the position within the window has to be worked out anew.
  MoveMouse(nullptr, 200, 150);
  Take();
  ASSERT_TRUE(VYR_SetWindowFullscreen(window, true)) << VYR_GetError();
  EXPECT_EQ(TakeStates(), States{VYR_EVENT_WINDOW_ENTER_FULLSCREEN});
  EXPECT_EQ(PlaceOf(window), (Place{0, 0, desktop.w, desktop.h}));
  float x, y;
  VYR_GetMouseState(&x, &y);
  EXPECT_EQ(std::pair(x, y), std::pair(200.0f, 150.0f)) << "where it was in the window before";
  MoveMouse(nullptr, 1000, 600);
  ASSERT_TRUE(VYR_SetWindowFullscreen(window, false));
  EXPECT_FALSE(VYR_GetMouseFocus()) << "the pointer is beside it now";
  EXPECT_EQ(TakeStates(), States{VYR_EVENT_WINDOW_LEAVE_FULLSCREEN});
  EXPECT_EQ(PlaceOf(window), place);

  VYR_DisplayMode mode;
  ASSERT_TRUE(VYR_GetClosestFullscreenDisplayMode(display, 640, 480, 0, false, &mode)) << VYR_GetError();
  // If the mode were as wide as the desktop, the checks of the picture below would prove nothing.
  ASSERT_NE(mode.w, desktop.w);
  // The film ends once by leaving full screen and once by being destroyed, and either way its
  // screen has to close. The tool stands on that screen, which can't close under an open window,
  // so the driver has to move the tool to the desktop first.
  for (bool destroy : {false, true}) {
    ASSERT_TRUE(VYR_SetWindowFullscreenMode(window, &mode));
    ASSERT_TRUE(VYR_SetWindowFullscreen(window, true)) << VYR_GetError();
    Take();
    EXPECT_EQ(PlaceOf(window), (Place{0, 0, mode.w, mode.h}));
    EXPECT_EQ(TakePicture().width, mode.w);
    VYR_GetDisplayBounds(display, &bounds);
    EXPECT_EQ(bounds.w, mode.w);
    VYR_Window *tool = Create("Tool", 5, 5, 50, 50);  // beside the film, on its screen
    EXPECT_EQ(SystemWindowOf(tool)->screen, SystemWindowOf(window)->screen);
    if (destroy) {
      VYR_DestroyWindow(window);
    } else {
      ASSERT_TRUE(VYR_SetWindowFullscreen(window, false)) << VYR_GetError();
      Take();
      EXPECT_EQ(PlaceOf(window), place);
    }
    Take();
    EXPECT_EQ(TakePicture().width, desktop.w) << "the film's screen is still there";
    VYR_GetDisplayBounds(display, &bounds);
    EXPECT_EQ(bounds.w, desktop.w);
    for (VYR_Window *survivor : {other, tool}) EXPECT_TRUE(SystemWindowOf(survivor));
    VYR_DestroyWindow(tool);
  }
}

// There is only one custom screen.
TEST_F(MorphOS, EachMonitorHasItsFullScreen) {
  RestartWithSecondMonitor();
  const VYR_DisplayID first = VYR_GetPrimaryDisplay(), second = SecondDisplay();
  VYR_Window *film = Create("Film", 50, 60, 320, 200), *slides = Create("Slides", 1400, 60, 320, 200);
  // True when the window belongs to the display and covers it, whatever mode the display is in at
  // the moment.
  auto fills = [](VYR_Window *window, VYR_DisplayID display) {
    VYR_Rect bounds;
    VYR_GetDisplayBounds(display, &bounds);
    return VYR_GetDisplayForWindow(window) == display &&
           PlaceOf(window) == Place{bounds.x, bounds.y, bounds.w, bounds.h};
  };
  VYR_DisplayMode mode;
  ASSERT_TRUE(VYR_GetClosestFullscreenDisplayMode(first, 640, 480, 0, false, &mode));
  VYR_SetWindowFullscreenMode(film, &mode);
  ASSERT_TRUE(VYR_SetWindowFullscreen(film, true) && VYR_SetWindowFullscreen(slides, true)) << VYR_GetError();
  EXPECT_TRUE(fills(film, first) && fills(slides, second));
  EXPECT_EQ(PlaceOf(film).w, mode.w);

  // The film goes on in the desktop's mode when the other one takes the screen.
  ASSERT_TRUE(VYR_GetClosestFullscreenDisplayMode(second, 640, 480, 0, false, &mode));
  // Slides fills its monitor already, so the new mode takes effect at once and pushes film back to
  // the desktop's mode.
  ASSERT_TRUE(VYR_SetWindowFullscreenMode(slides, &mode));
  EXPECT_TRUE(fills(film, first) && fills(slides, second));
  EXPECT_EQ(PlaceOf(slides).w, mode.w);
  EXPECT_EQ(VYR_GetCurrentDisplayMode(first), VYR_GetDesktopDisplayMode(first));

  // A film can go to the other monitor in its mode.
  VYR_DestroyWindow(film);
  // The 10, 10 just name the other monitor: a full screen that is moved there fills it, still in
  // its own mode, and the second monitor gets the desktop's mode back.
  ASSERT_TRUE(VYR_SetWindowPosition(slides, 10, 10));
  Take();
  EXPECT_TRUE(fills(slides, first));
  EXPECT_EQ(PlaceOf(slides).w, mode.w);
  EXPECT_EQ(VYR_GetCurrentDisplayMode(second), VYR_GetDesktopDisplayMode(second));
}

TEST_F(MorphOS, HidingAToolKeepsTheFilm) {
  VYR_Window *film = Create("Film", 50, 60, 320, 200);
  VYR_DisplayMode mode;
  ASSERT_TRUE(VYR_GetClosestFullscreenDisplayMode(VYR_GetPrimaryDisplay(), 640, 480, 0, false, &mode));
  VYR_SetWindowFullscreenMode(film, &mode);
  ASSERT_TRUE(VYR_SetWindowFullscreen(film, true));
  VYR_Window *tool = Create("Tool", 5, 5, 50, 50);
  // The tool shares the film's screen, and hiding it must not close that.
  VYR_HideWindow(tool);
  EXPECT_EQ(TakePicture().width, mode.w);
  VYR_ShowWindow(tool);
  VYR_HideWindow(film);
  EXPECT_NE(TakePicture().width, mode.w);
  // Hiding the film closes its screen, so the tool, which is visible, has to be on the desktop's.
  // FindWindow asks the system itself, by title.
  EXPECT_EQ(FindWindow("Tool")->screen->Width, TakePicture().width) << "it went with the film";
  VYR_ShowWindow(film);
  EXPECT_EQ(TakePicture().width, mode.w);
}

// Alt and Tab is the way out of a game that grabs the keyboard. It once did nothing.
TEST_F(MorphOS, FullScreensBecomeIconsAndComeBack) {
  VYR_Window *window = Create("Game", 50, 60, 320, 200);
  VYR_DisplayMode mode;
  ASSERT_TRUE(VYR_GetClosestFullscreenDisplayMode(VYR_GetPrimaryDisplay(), 640, 480, 0, false, &mode));
  VYR_SetWindowFullscreenMode(window, &mode);
  VYR_SetWindowFullscreen(window, true);
  VYR_SetWindowKeyboardGrab(window, true);
  Take();
  const std::pair<const char *, std::function<void()>> ways[] = {
      {"keys", [] { PressKey(0x64), PressKey(0x42), ReleaseKey(0x42), ReleaseKey(0x64); }},
      {"request", [=] { VYR_MinimizeWindow(window); }},
      {"while hidden", [=] { VYR_HideWindow(window), VYR_MinimizeWindow(window), VYR_ShowWindow(window); }},
  };
  for (const auto &[name, minimize] : ways) {
    minimize();
    Take();
    EXPECT_TRUE(Has(window, VYR_WINDOW_MINIMIZED | VYR_WINDOW_HIDDEN)) << name;
    EXPECT_EQ(CountAppIcons(), 1) << name;
    // An icon leaves nothing to show on the custom screen, so the desktop has to be back.
    EXPECT_NE(TakePicture().width, mode.w) << name;
    VYR_RestoreWindow(window);
    Take();
    EXPECT_TRUE(Has(window, VYR_WINDOW_FULLSCREEN)) << name;
    EXPECT_EQ(PlaceOf(window), (Place{0, 0, mode.w, mode.h})) << name;
  }
  // Without an icon there is no minimizing: the window has to be visible, still in full screen and
  // in its mode.
  FailCalls("AddAppIconA");
  VYR_MinimizeWindow(window);
  EXPECT_EQ(OpaquenessOf(window), UINT32_MAX) << "neither an icon nor a window";
  EXPECT_EQ(PlaceOf(window), (Place{0, 0, mode.w, mode.h}));
}

TEST_F(MorphOS, FailsToFillTheScreenHonestly) {
  VYR_Window *window = Create("Film", 50, 60, 320, 200);
  VYR_DisplayMode mode;
  ASSERT_TRUE(VYR_GetClosestFullscreenDisplayMode(VYR_GetPrimaryDisplay(), 640, 480, 0, false, &mode));
  VYR_SetWindowFullscreenMode(window, &mode);
  // The custom screen can't be opened, so the window has to end up where it was, and the flag must
  // not claim a full screen.
  FailCalls("OpenScreenTagList");
  EXPECT_FALSE(VYR_SetWindowFullscreen(window, true));
  Take();
  EXPECT_FALSE(Has(window, VYR_WINDOW_FULLSCREEN));
  EXPECT_TRUE(SystemWindowOf(window));
  EXPECT_EQ(PlaceOf(window), (Place{50, 60, 320, 200}));
}

TEST_F(MorphOS, SurvivesTheWorkbenchScreen) {
  VYR_Window *hidden = Create("Hidden", 5, 30, 50, 50, VYR_WINDOW_HIDDEN);
  VYR_Window *icon = Create("Icon", 5, 30, 50, 50), *window = Create("Shown", 50, 60, 320, 200);
  VYR_MinimizeWindow(icon);
  VYR_Window *film = Create("Film", 5, 30, 50, 50);
  const VYR_DisplayID display = VYR_GetPrimaryDisplay();
  VYR_DisplayMode mode;
  ASSERT_TRUE(VYR_GetClosestFullscreenDisplayMode(display, 640, 480, 0, false, &mode));
  VYR_SetWindowFullscreenMode(film, &mode);
  ASSERT_TRUE(VYR_SetWindowFullscreen(film, true));
  Take();
  CloseWorkbench();
  OpenWorkbench();
  std::atomic<bool> done = false;
  // Waits on a thread of its own, because the windows leave the Workbench's screen while the loop
  // below takes events.
  std::thread user([&] { WaitForWorkbench(), done = true; });
  bool reopened = false;
  // Ends when the Workbench is back and the hidden window was exposed, the sign that it has been
  // opened anew, or after 30 seconds.
  for (uint64_t end = VYR_GetTicks() + 30000; (!done || !reopened) && VYR_GetTicks() < end;) {
    for (const VYR_Event &event : Take())
      reopened |= event.type == VYR_EVENT_WINDOW_EXPOSED && event.window.windowid == VYR_GetWindowID(hidden);
  }
  user.join();
  ASSERT_TRUE(reopened);
  EXPECT_EQ(PlaceOf(window), (Place{50, 60, 320, 200}));
  const VYR_DisplayMode *desktop = VYR_GetDesktopDisplayMode(display);
  EXPECT_EQ(VYR_GetCurrentDisplayMode(display), desktop) << "the film's own screen is gone";
  EXPECT_EQ(PlaceOf(film), (Place{0, 0, desktop->w, desktop->h}));
  EXPECT_EQ(OpaquenessOf(window), UINT32_MAX);
  EXPECT_EQ(OpaquenessOf(hidden), 0u);
  uintptr_t stopped = 0;
  GetAttr(SA_StopBlanker, SystemWindowOf(window)->screen, &stopped);
  EXPECT_TRUE(stopped) << "the screen saver may come again";
  EXPECT_TRUE(Has(icon, VYR_WINDOW_MINIMIZED));
  VYR_RestoreWindow(icon);
  EXPECT_EQ(OpaquenessOf(icon), UINT32_MAX);
  EXPECT_EQ(CountAppIcons(), 0);
}

// Applications do what they like when they hear of something.
TEST_F(MorphOS, WatchersMayDestroyWindows) {
  // What the watch is to do: destroy window at the first event of type on. A null window means
  // that nothing is planned or that it is done.
  struct Deed {
    uint32_t on;
    VYR_Window *window;
  } deed;
  auto watch = [](void *data, VYR_Event *event) {
    auto *plan = static_cast<Deed *>(data);
    if (event->type != plan->on || !plan->window) return true;
    // Cleared first, because pumping and destroying can send events that come back to this watch
    // before they return.
    VYR_Window *window = std::exchange(plan->window, nullptr);
    VYR_PumpEvents();
    VYR_DestroyWindow(window);
    return true;
  };
  VYR_AddEventWatch(watch, &deed);
  // An event and something that causes it. The watch runs while that event is being sent, so the
  // driver finds its window gone in the middle of minimizing, restoring, filling the screen or
  // handling a message.
  const std::pair<uint32_t, std::function<void(VYR_Window *)>> causes[] = {
      {VYR_EVENT_WINDOW_CLOSE_REQUESTED,
       [](VYR_Window *window) { ClickWindow(SystemWindowOf(window), WindowPart::kClose); }},
      {VYR_EVENT_KEY_DOWN, [](VYR_Window *) { TypeText("ab"); }},
      {VYR_EVENT_MOUSE_MOTION,
       [](VYR_Window *window) { MoveMouseInWindow(SystemWindowOf(window), 9, 9), PressButton(SELECTDOWN); }},
      {VYR_EVENT_WINDOW_MINIMIZED, [](VYR_Window *window) { VYR_MinimizeWindow(window); }},
      {VYR_EVENT_WINDOW_HIDDEN, [](VYR_Window *window) { VYR_MinimizeWindow(window); }},
      {VYR_EVENT_WINDOW_RESTORED, [](VYR_Window *window) { VYR_MinimizeWindow(window), VYR_RestoreWindow(window); }},
      {VYR_EVENT_WINDOW_EXPOSED, [](VYR_Window *window) { VYR_SetWindowBordered(window, false); }},
      {VYR_EVENT_WINDOW_ENTER_FULLSCREEN, [](VYR_Window *window) { VYR_SetWindowFullscreen(window, true); }},
      {VYR_EVENT_WINDOW_RESIZED, [](VYR_Window *window) { VYR_SetWindowFullscreen(window, true); }},
      {VYR_EVENT_WINDOW_FOCUS_LOST, [](VYR_Window *) { Create("Next", 0, 30, 50, 50); }},
  };
  for (const auto &[type, cause] : causes) {
    // Nothing is planned while the window opens, or the events of its creation could already
    // trigger the deed.
    deed.window = nullptr;
    VYR_Window *window = Create("Doomed", 50, 60, 320, 200);
    Take();
    deed = {type, window};
    cause(window);
    Take();
    EXPECT_FALSE(deed.window) << std::hex << type << " never came";
    ReleaseButton(SELECTDOWN);
  }
  VYR_RemoveEventWatch(watch, &deed);
}

TEST_F(MorphOS, WatchersMayDestroyAWindowThatIsBeingMade) {
  auto watch = [](void *, VYR_Event *event) {
    if (event->type == VYR_EVENT_WINDOW_RESIZED) VYR_DestroyWindow(VYR_GetWindowFromID(event->window.windowid));
    return true;
  };
  VYR_AddEventWatch(watch, nullptr);
  // The 301 x 201 are granted as 296 x 200, so a resized event comes while the window is still
  // being made. The watch destroys the window then, and the function has to return null instead of
  // a dead pointer.
  AdjustWindowSizes(8, 8);
  EXPECT_FALSE(VYR_CreateWindow("Doomed", 301, 201, 0));
  VYR_RemoveEventWatch(watch, nullptr);
}

TEST_F(MorphOS, WatchersMayEndVideo) {
  auto watch = [](void *type, VYR_Event *event) {
    if (event->type == *static_cast<uint32_t *>(type)) VYR_QuitSubSystem(VYR_INIT_VIDEO);
    return true;
  };
  // Keeps the events running on their own account after the watch has ended video in the middle of
  // VYR_PumpEvents.
  VYR_Init(VYR_INIT_EVENTS);
  // Closing the last window brings both events, so video ends at one stage or the other of
  // handling the same click.
  for (uint32_t type : {VYR_EVENT_WINDOW_CLOSE_REQUESTED, VYR_EVENT_QUIT}) {
    VYR_AddEventWatch(watch, &type);
    ClickWindow(SystemWindowOf(Create("Last", 50, 60, 320, 200)), WindowPart::kClose);
    VYR_PumpEvents();
    EXPECT_FALSE(VYR_GetCurrentVideoDriver()) << std::hex << type;
    VYR_RemoveEventWatch(watch, &type);
    ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
  }
}

TEST_F(MorphOS, TakesWhatTheDesktopSends) {
  VYR_Window *window = Create("Drop", 50, 60, 320, 200);
  Take();
  // The entry without a path is passed over: two files arrive, then the end of the drop.
  const char *const files[] = {"/etc/hostname", nullptr, "/tmp"};
  const Window *win = SystemWindowOf(window);
  ASSERT_TRUE(DropFiles(SystemWindowOf(window), files, 3, 12, 34));
  Place place = {};
  std::vector<std::string> dropped;
  VYR_Event event;
  for (int i = 0; i < 100 && dropped.size() < 3; ++i) {
    if (!VYR_WaitEventTimeout(&event, 20)) continue;
    if (event.type == VYR_EVENT_DROP_FILE) dropped.push_back(event.drop.data);
    if (event.type == VYR_EVENT_DROP_POSITION) place = {int(event.drop.x), int(event.drop.y)};
    if (event.type == VYR_EVENT_DROP_COMPLETE) dropped.push_back("complete");
  }
  EXPECT_EQ(dropped, (std::vector<std::string>{"/etc/hostname", "/tmp", "complete"}));
  // The drop was 12, 34 from the outer corner, and the event counts from inside the borders.
  EXPECT_EQ(place, Place({12 - win->BorderLeft, 34 - win->BorderTop})) << "like the mouse's";

  Take();  // the end of what the last wait brought
  SendBrokerCommand(nullptr, CXCMD_KILL);
  EXPECT_EQ(TakeStates(), States{VYR_EVENT_QUIT});
  for (int i = 0; i < 3; ++i) {  // CTRL-C, again and again
    // A signal is one bit that stays set until it is taken, so each turn shows that the driver
    // took the last one and still listens.
    Signal(FindTask(nullptr), 0x1000);
    EXPECT_EQ(TakeStates(), States{VYR_EVENT_QUIT});
    Take();  // it isn't held any more
  }
  ChooseMenuItem(SystemWindowOf(window), "Quit");
  bool asked = false;
  for (const VYR_Event &each : Take()) asked |= each.type == VYR_EVENT_WINDOW_CLOSE_REQUESTED;
  EXPECT_TRUE(asked);
}

TEST_F(MorphOS, AsksTheUser) {
  const VYR_MessageBoxButtonData buttons[] = {{0, 0, nullptr}, {0, 10, "100%"}, {1, 20, "a|b"}, {0, 30, "%s"}};
  VYR_MessageBoxData box = {VYR_MESSAGEBOX_WARNING, nullptr, "Title", "Save 5% of %s?", 4, buttons, nullptr};
  ShownRequester shown;
  struct Answer {
    ShownRequester *shown;
    int button;
  } answer = {&shown, 0};
  // Answers in the user's place: the hook copies what was shown and returns the button of the
  // round.
  OnRequester(
      [](void *data, const ShownRequester &requester) {
        *static_cast<Answer *>(data)->shown = requester;
        return static_cast<Answer *>(data)->button;
      },
      &answer);
  for (bool on_window : {false, true}) {
    if (on_window) box.window = Create("Parent", 50, 60, 320, 200);
    // A requester returns 1, 2, 3 from the left and 0 for the rightmost of the four, so an answer
    // of 0 means ID 30, and 1 means the first button, whose ID is 0.
    const int expected[] = {30, 0, 10, 20};
    for (answer.button = 0; answer.button < 4; ++answer.button) {
      int id = -1;
      ASSERT_TRUE(VYR_ShowMessageBox(&box, &id)) << VYR_GetError();
      EXPECT_EQ(id, expected[answer.button]);
    }
    EXPECT_EQ(shown.text, "Save 5% of %s?");
    ASSERT_EQ(shown.buttons.size(), 4u);
    EXPECT_EQ(shown.buttons[1], "100%");
    // The bar separates buttons in the text that the system takes, so the one inside a label has
    // to be replaced, or there would be five buttons.
    EXPECT_NE(shown.buttons[2].find("a/b"), std::string::npos);
    EXPECT_EQ(shown.buttons[3], "%s");
  }
}

// Return once pressed the leftmost button, whatever the application had marked.
TEST_F(MorphOS, KeysPressTheMarkedButtons) {
  const VYR_MessageBoxButtonData buttons[] = {{0, 10, "Delete"},
                                              {VYR_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT, 20, "Back"},
                                              {VYR_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT, 30, "Keep"},
                                              {0, 40, "Help"}};
  VYR_MessageBoxData box = {VYR_MESSAGEBOX_WARNING, nullptr, "Marked", "Delete it?", 4, buttons, nullptr};
  // Here -1 leaves the requester open, so that the keys decide.
  OnRequester([](void *, const ShownRequester &) { return -1; }, nullptr);
  for (bool on_window : {false, true}) {
    if (on_window) box.window = Create("Parent", 50, 60, 320, 200);
    // 0x44 is Return and 0x45 is Escape. The buttons marked for them are neither the leftmost nor
    // the last, so a default of the system can't pass for the right answer.
    for (auto [key, expected] : {std::pair{uint8_t{0x44}, 30}, std::pair{uint8_t{0x45}, 20}}) {
      // VYR_ShowMessageBox doesn't return before the box is answered, so the user needs a thread.
      // It waits for the requester's window, as a key pressed earlier would go elsewhere.
      std::thread user([key = key] {
        while (!FindWindow("Marked")) std::this_thread::yield();
        PressKey(key), ReleaseKey(key);
      });
      int id = -1;
      EXPECT_TRUE(VYR_ShowMessageBox(&box, &id)) << VYR_GetError();
      user.join();
      EXPECT_EQ(id, expected);
    }
  }
}

TEST_F(MorphOS, LeavesTheApplicationsOwnWindowsAlone) {
  const TagItem tags[] = {{WA_Title, intptr_t("Mine")},
                          {WA_Flags, WFLG_SIZEGADGET | WFLG_DRAGBAR},
                          {WA_Left, 40},
                          {WA_Top, 50},
                          {WA_InnerWidth, 120},
                          {WA_InnerHeight, 90},
                          {TAG_DONE, 0}};
  Window *mine = OpenWindowTagList(nullptr, tags);
  ASSERT_TRUE(mine);
  // A value of the application's own, which has to be there again when the library is done with
  // the window.
  mine->UserData = &mine;
  VYR_PropertiesID properties = VYR_CreateProperties();
  VYR_SetPointerProperty(properties, "morphos.window", mine);
  VYR_Window *window = VYR_CreateWindowWithProperties(properties);
  VYR_DestroyProperties(properties);
  ASSERT_TRUE(window) << VYR_GetError();
  EXPECT_STREQ(VYR_GetWindowTitle(window), "Mine");
  EXPECT_TRUE(Has(window, VYR_WINDOW_EXTERNAL | VYR_WINDOW_RESIZABLE));
  EXPECT_EQ(PlaceOf(window), (Place{40, 50, 120, 90}));
  VYR_Surface *surface = VYR_GetWindowSurface(window);
  ASSERT_TRUE(surface) << VYR_GetError();
  VYR_FillSurfaceRect(surface, nullptr, 0xFFFF0000);
  EXPECT_TRUE(VYR_UpdateWindowSurface(window));
  EXPECT_EQ(TakePicture().At(40 + mine->BorderLeft + 119, 50 + mine->BorderTop + 89), 0xFFFF0000);
  // Both would need another system window in place of this one, which isn't the library's to
  // close.
  EXPECT_FALSE(VYR_SetWindowBordered(window, false) || VYR_SetWindowFullscreen(window, true));
  EXPECT_FALSE(VYR_GetWindowFlags(window) & (VYR_WINDOW_BORDERLESS | VYR_WINDOW_FULLSCREEN));
  DragWindow(mine, WindowPart::kSizeGadget, 20, 10);
  Take();
  EXPECT_EQ(PlaceOf(window), (Place{40, 50, 140, 100}));

  // While it was on its way, it once was said to be back at its old place.
  DelayWindowChanges(600'000);
  // The system holds the move back for now. The place reported has to be the requested one
  // already, and taking events must not bring back the 40, 50.
  VYR_SetWindowPosition(window, 60, 70);
  Take();
  EXPECT_EQ(PlaceOf(window), (Place{60, 70, 140, 100}));
  DelayWindowChanges(0);

  // The title on its border once was the library's memory.
  VYR_SetWindowTitle(window, "Ours");
  EXPECT_STREQ(mine->Title, "Ours");
  // The window is out of sight as an icon, so destroying it now must also make it visible again
  // for the application.
  VYR_MinimizeWindow(window);
  VYR_DestroyWindow(window);
  EXPECT_STREQ(mine->Title, "Mine");
  uintptr_t opaqueness = 0;
  GetAttr(WA_Opaqueness, mine, &opaqueness);
  EXPECT_EQ(opaqueness, UINT32_MAX);
  EXPECT_EQ(mine->UserData, &mine);
  CloseWindow(mine);
}

TEST_F(MorphOS, WaitsWithoutAPollAndWakesUp) {
  Create("Idle", 50, 60, 320, 200);
  Take();
  // The text comes from another thread while the main one sleeps in its wait. A driver that missed
  // the system's signal would sleep on until the 30 seconds are over.
  std::thread user([] {
    VYR_Delay(50);
    TypeText("x");
  });
  VYR_Event event;
  EXPECT_TRUE(VYR_WaitEventTimeout(&event, 30000));
  EXPECT_EQ(event.type, VYR_EVENT_KEY_DOWN);
  user.join();
}

// What flags and events say is what the user sees, whatever came before.
TEST_F(MorphOS, StatesAgreeAfterAnyHistory) {
  RestartWithSecondMonitor();
  VYR_DisplayMode mode;
  ASSERT_TRUE(VYR_GetClosestFullscreenDisplayMode(VYR_GetPrimaryDisplay(), 640, 480, 0, false, &mode));
  // A fixed seed, so the same histories come in each run and a failure can be repeated.
  std::minstd_rand random(2);
  auto pick = [&](int count) { return int(random() / 16 % unsigned(count)); };
  VYR_Window *window;
  // The lambdas see the window that the step has picked. Fill gets 0, 1 or 2, so it enters full
  // screen twice as often as it leaves.
  const std::pair<const char *, std::function<void()>> deeds[] = {
      {"show", [&] { VYR_ShowWindow(window); }},
      {"hide", [&] { VYR_HideWindow(window); }},
      {"minimize", [&] { VYR_MinimizeWindow(window); }},
      {"maximize", [&] { VYR_MaximizeWindow(window); }},
      {"restore", [&] { VYR_RestoreWindow(window); }},
      {"fill", [&] { VYR_SetWindowFullscreen(window, pick(3)); }},
      {"mode", [&] { VYR_SetWindowFullscreenMode(window, &mode); }},
      {"place",
       [&] { VYR_SetWindowPosition(window, pick(1700), 60), VYR_SetWindowSize(window, 100 + pick(200), 100); }},
      {"border", [&] { VYR_SetWindowBordered(window, pick(2)); }},
      {"icons", [] { SendBrokerCommand(nullptr, CXCMD_DISAPPEAR); }},
  };
  for (int round = 0; round < 100; ++round) {
    VYR_Window *windows[] = {Create("0", 50, 60, 320, 200), Create("1", 1400, 60, 320, 200, VYR_WINDOW_HIDDEN)};
    std::string history;
    // What the events alone say. A window without news yet counts as not shown, because operator[]
    // adds a false.
    std::map<VYR_WindowID, bool> shown;
    // Stops at the first failure, so the history in the trace ends with the step that broke
    // something.
    for (int step = 0; step < 20 && !HasFailure(); ++step) {
      const int index = !pick(4);  // mostly the first one
      const auto &[name, act] = deeds[pick(std::size(deeds))];
      history += std::string(" ") + name + std::to_string(index);
      SCOPED_TRACE(history);
      window = windows[index];
      act();
      // Changes may be granted late; without the wait, the flags would be compared with a system
      // that isn't done.
      for (VYR_Window *each : windows) VYR_SyncWindow(each);
      for (const VYR_Event &event : Take()) {
        if (event.type == VYR_EVENT_WINDOW_SHOWN) shown[event.window.windowid] = true;
        if (event.type == VYR_EVENT_WINDOW_HIDDEN) shown[event.window.windowid] = false;
      }
      for (VYR_Window *each : windows) {
        const bool visible = !Has(each, VYR_WINDOW_HIDDEN);
        EXPECT_EQ(shown[VYR_GetWindowID(each)], visible);
        const Window *win = SystemWindowOf(each);
        // A window may lack a system window just while it is hidden.
        ASSERT_TRUE(win || !visible);
        if (!win) continue;
        EXPECT_EQ(OpaquenessOf(each), visible ? UINT32_MAX : 0);
        VYR_Rect bounds;
        VYR_GetDisplayBounds(VYR_GetDisplayForWindow(each), &bounds);
        // The system's numbers turned into the application's: the display's corner is added and
        // the borders are taken off.
        EXPECT_EQ(PlaceOf(each),
                  (Place{bounds.x + win->LeftEdge, win->TopEdge, win->Width - win->BorderLeft - win->BorderRight,
                         win->Height - win->BorderTop - win->BorderBottom}));
      }
    }
    for (VYR_Window *each : windows) VYR_DestroyWindow(each);
  }
}

TEST_F(MorphOS, SurvivesEveryLackOfMemory) {
  // Gives true when everything up to the drawn surface worked and false otherwise. The results of
  // the later calls aren't looked at: they may fail, but they have to return without a crash.
  SweepAllocations([] {
    if (!VYR_Init(VYR_INIT_VIDEO)) return false;
    VYR_Window *window = VYR_CreateWindow("Poor", 32, 32, VYR_WINDOW_RESIZABLE);
    bool done = window && VYR_GetWindowSurface(window) && VYR_UpdateWindowSurface(window);
    if (window) {
      VYR_SetWindowBordered(window, false);
      VYR_MinimizeWindow(window);
      VYR_RestoreWindow(window);
      VYR_DestroyCursor(VYR_CreateSystemCursor(VYR_SYSTEM_CURSOR_WAIT));
    }
    // The window is null here when it couldn't be made, and the call has to bear that.
    VYR_DestroyWindow(window);
    return done;
  });
}
}  // namespace
