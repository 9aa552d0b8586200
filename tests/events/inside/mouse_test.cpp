// The mouse, its cursors and its modes.
#include "screen.h"

// Sends mouse reports as a driver would and checks the events, the state and the driver calls that
// come of them. Move, Step and Press speak for mouse 9 in Device()->windows, so a test opens a
// window before it uses them and then takes the events from the queue. InstallDriver puts
// callbacks in the mouse that record into the statics asked and shown. CursorTest adds surfaces
// and a create_cursor callback that keeps the pixels and hot spot it was given.
class MouseTest : public Screen {
 protected:
  static void Move(float x, float y) { VYR_SendMouseMotion(0, Device()->windows, 9, false, x, y); }
  static void Step(float x, float y) { VYR_SendMouseMotion(0, Device()->windows, 9, true, x, y); }
  static void Press(int button, bool down) { VYR_SendMouseButton(0, Device()->windows, 9, uint8_t(button), down); }
  static std::vector<VYR_Event> Motions() { return Take(VYR_EVENT_MOUSE_MOTION, VYR_EVENT_MOUSE_MOTION); }
  // Returns the click count, which a press and its release must share. Both events are taken, so
  // the next click starts with none of them queued.
  static int Click() {
    Press(1, true);
    Press(1, false);
    auto events = Take(VYR_EVENT_MOUSE_BUTTON_DOWN, VYR_EVENT_MOUSE_BUTTON_UP);
    EXPECT_EQ(events.size(), 2u);
    EXPECT_EQ(events[0].button.clicks, events[1].button.clicks);
    return events[0].button.clicks;
  }

  // A driver that can do everything, and notes what it was asked.
  static void InstallDriver() {
    // The record is static, so words from an earlier test would still be in it.
    asked.clear();
    // The comma operator adds the word first and then returns true, so the library takes the
    // request as done.
    Mouse()->set_relative_mouse_mode = [](bool on) { return asked += on ? "relative " : "absolute ", true; };
    Mouse()->capture_mouse = [](VYR_Window *window) { return asked += window ? "capture " : "release ", true; };
    Mouse()->warp_mouse = [](VYR_Window *, float, float) { return asked += "warp ", true; };
    Mouse()->show_cursor = [](VYR_Cursor *cursor) { return shown = cursor, true; };
  }
  // Hands over the record and empties it, so each check sees only the calls since the last one.
  static std::string Asked() { return std::exchange(asked, ""); }
  inline static std::string asked;
  inline static VYR_Cursor *shown;
};

TEST_F(MouseTest, MotionEntersAndLeavesWindows) {
  VYR_Window *window = Open(100, 100);
  Move(10, 10);
  auto events = Motions();
  ASSERT_EQ(events.size(), 1u);
  EXPECT_EQ(events[0].motion.xrel, 0);
  // Mouse 9 sent this, but outside relative mode the motion is credited to the global mouse.
  EXPECT_EQ(events[0].motion.which, VYR_MOUSEID_GLOBAL);
  EXPECT_EQ(events[0].motion.windowid, window->id);
  EXPECT_EQ(TakeTypes(), Types({VYR_EVENT_WINDOW_MOUSE_ENTER}));
  // The same place again is no motion, so nothing is queued.
  Move(10, 10);
  EXPECT_EQ(Motions().size(), 0u);
  Move(200, 20);  // out on the right: the last place inside is reported
  events = Motions();
  ASSERT_EQ(events.size(), 1u);
  EXPECT_EQ(events[0].motion.x, 99);
  // 200 is held to 99, the last column of a window 100 wide, and 99 - 10 gives 89.
  EXPECT_EQ(events[0].motion.xrel, 89);
  EXPECT_EQ(VYR_GetMouseFocus(), nullptr);
  float x, y;
  // Steps add up until they are read: this call gives 0 + 89 and sets the sum back, so the next
  // one gives 0.
  VYR_GetRelativeMouseState(&x, &y);
  EXPECT_EQ(x, 89);
  VYR_GetRelativeMouseState(&x, &y);
  EXPECT_EQ(x, 0);
}

TEST_F(MouseTest, ClicksCountWhileTheyAreNearInTimeAndPlace) {
  Open();
  // Long enough that time plays no part in the first four clicks and distance alone decides.
  VYR_SetHint("VYR_MOUSE_DOUBLE_CLICK_TIME", "100000");
  Move(10, 10);
  EXPECT_EQ(Click(), 1);
  EXPECT_EQ(Click(), 2);
  // A step of 32 between clicks still counts as near and takes the count to 3; 33 starts it again
  // at 1.
  Step(32, 0);
  EXPECT_EQ(Click(), 3);
  Step(33, 0);
  EXPECT_EQ(Click(), 1);
  VYR_SetHint("VYR_MOUSE_DOUBLE_CLICK_TIME", "10");
  // 15 ms is past the new limit of 10 ms. Without it, this click in the same place would be number
  // 2.
  VYR_Delay(15);
  EXPECT_EQ(Click(), 1);
}

TEST_F(MouseTest, ButtonsOutOfRangeAndRepeatsAreDropped) {
  Open();
  // None of these changes the state: a release of a button that isn't down, and the numbers on
  // either side of the range 1 to 32.
  Press(1, false);
  Press(0, true);
  Press(33, true);
  EXPECT_EQ(VYR_GetMouseState(nullptr, nullptr), 0u);
  Press(32, true);
  // A repeated press gives no event, so one down and one up are left.
  Press(32, true);
  VYR_SendMouseButton(0, nullptr, 5, 32, false);  // another mouse lets go of it
  EXPECT_EQ(TakeTypes(VYR_EVENT_MOUSE_BUTTON_DOWN, VYR_EVENT_MOUSE_BUTTON_UP),
            Types({VYR_EVENT_MOUSE_BUTTON_DOWN, VYR_EVENT_MOUSE_BUTTON_UP}));
  EXPECT_EQ(VYR_GetMouseState(nullptr, nullptr), 0u);
}

TEST_F(MouseTest, WholeStepsAddUp) {
  Open();
  Move(10, 10);
  Take();
  VYR_SetHint("VYR_MOUSE_INTEGER_MODE", "1");
  // The fractions are carried over: 0.4 and 0.8 give no event, and 1.2 gives one motion with a
  // step of 1.
  for (int i = 0; i < 3; ++i) Step(0.4f, 0);
  auto events = Motions();
  ASSERT_EQ(events.size(), 1u);
  EXPECT_EQ(events[0].motion.xrel, 1);

  auto turn = [] {
    VYR_SendMouseWheel(0, Device()->windows, 0, 0.5f, 0, 0);
    return Take(VYR_EVENT_MOUSE_WHEEL, VYR_EVENT_MOUSE_WHEEL).at(0).wheel;
  };
  EXPECT_EQ(turn().x, 0.5f);
  VYR_SetHint("VYR_MOUSE_INTEGER_MODE", "2");
  // The half turn sent before the hint changed counts too: 0.5 + 0.5 makes 1. The next half gives
  // an event with x 0, and without that event at(0) would throw.
  VYR_MouseWheelEvent wheel = turn();
  EXPECT_EQ(wheel.x, 1);
  EXPECT_EQ(wheel.integer_x, 1);
  EXPECT_EQ(turn().x, 0);
}

TEST_F(MouseTest, HoldingAButtonCaptures) {
  InstallDriver();
  VYR_Window *window = Open(100, 100);
  Press(1, true);
  EXPECT_EQ(Asked(), "capture ");
  Move(-50, 500);
  // A captured mouse may leave the window, so -50 isn't held to the edge as it is after the
  // release.
  EXPECT_EQ(Motions().back().motion.x, -50);
  Press(1, false);
  Move(-50, 600);
  EXPECT_EQ(Mouse()->x, 0);
  EXPECT_EQ(Mouse()->y, 99) << "inside again";
  EXPECT_EQ(Asked(), "release ");
  // A capture by request needs a window with keyboard focus, which Open took away.
  EXPECT_FALSE(VYR_CaptureMouse(true));
  EXPECT_STREQ(VYR_GetError(), "No window has focus");
  VYR_SetKeyboardFocus(window);
  Move(5, 5);
  EXPECT_TRUE(VYR_CaptureMouse(true));
  // A button that comes up doesn't end a capture that the program asked for, so "capture " stands
  // alone in the record.
  Press(1, true);
  Press(1, false);
  EXPECT_EQ(Asked(), "capture ");
  // If the driver refuses, the window keeps its capture flag, as nothing was released.
  Mouse()->capture_mouse = [](VYR_Window *) { return false; };
  EXPECT_FALSE(VYR_CaptureMouse(false));
  EXPECT_TRUE(window->flags & VYR_WINDOW_MOUSE_CAPTURE);
}

TEST_F(MouseTest, RelativeModeFollowsTheFocus) {
  InstallDriver();
  VYR_Window *window = Open();
  // Set directly while the window has no focus, so the driver hears of the mode only when focus
  // arrives.
  window->flags |= VYR_WINDOW_MOUSE_RELATIVE_MODE;
  VYR_SetKeyboardFocus(window);
  EXPECT_EQ(Asked(), "relative ");
  EXPECT_FALSE(VYR_SetMouseTransform(nullptr, nullptr));
  Take();
  Step(5, -3);
  Move(100, 100);  // a place means nothing now
  auto events = Motions();
  ASSERT_EQ(events.size(), 1u);
  EXPECT_EQ(events[0].motion.yrel, -3);
  // In relative mode the motion keeps the ID of the mouse that sent it.
  EXPECT_EQ(events[0].motion.which, 9u);
  VYR_SetKeyboardFocus(nullptr);
  // The order matters: the driver leaves relative mode first and then warps the pointer.
  EXPECT_EQ(Asked(), "absolute warp ");
}

TEST_F(MouseTest, TwoQuickWarpsToTheCentreMeanRelativeMode) {
  InstallDriver();
  // The centre of 641 is 320.5, so both 320 and 321 must count as the centre.
  VYR_Window *window = Open(641, 480);
  VYR_SetKeyboardFocus(window);
  VYR_WarpMouseInWindow(window, 320, 240);
  VYR_WarpMouseInWindow(window, 321, 240);
  // Two such warps do nothing while the cursor is visible, and they don't count towards the pair
  // that follows its hiding.
  EXPECT_FALSE(VYR_MouseRelativeModeEnabled());
  VYR_HideCursor();
  VYR_WarpMouseInWindow(window, 320, 240);
  EXPECT_FALSE(VYR_MouseRelativeModeEnabled());
  VYR_WarpMouseInWindow(window, 321, 240);
  EXPECT_TRUE(VYR_MouseRelativeModeEnabled());
  VYR_ShowCursor();
  EXPECT_FALSE(VYR_MouseRelativeModeEnabled());
}

class CursorTest : public MouseTest {
 protected:
  using Surface = std::unique_ptr<VYR_Surface, decltype(&VYR_DestroySurface)>;
  static Surface MakeSurface(int w, int h) {
    return Surface(VYR_CreateSurface(w, h, VYR_PIXELFORMAT_ARGB8888), VYR_DestroySurface);
  }
  // Copies what a driver would get to draw, so that tests can compare it after the surface has
  // gone.
  static VYR_Cursor *Keep(VYR_Surface *surface, int hot_x, int hot_y) {
    picture.clear();
    for (int y = 0; y < surface->h; ++y) {
      // Rows lie pitch bytes apart, which can be more than the width needs, so they are copied one
      // by one.
      auto *row = reinterpret_cast<uint32_t *>(static_cast<char *>(surface->pixels) + y * surface->pitch);
      picture.insert(picture.end(), row, row + surface->w);
    }
    place = {hot_x, hot_y};
    return static_cast<VYR_Cursor *>(VYR_AllocateZeroedMemory(1, sizeof(VYR_Cursor)));
  }
  inline static std::vector<uint32_t> picture;
  inline static std::pair<int, int> place;
};

TEST_F(CursorTest, TheHotSpotLiesInside) {
  InstallDriver();
  Mouse()->create_cursor = Keep;
  Surface surface = MakeSurface(16, 16);
  // The hot spot may be 0 to 15 on a surface 16 wide: 16 is one too far, and 15, 15 is the last
  // corner.
  EXPECT_EQ(VYR_CreateColorCursor(surface.get(), 16, 0), nullptr);
  EXPECT_STREQ(VYR_GetError(), "Cursor hot spot doesn't lie within cursor");
  EXPECT_NE(VYR_CreateColorCursor(surface.get(), 15, 15), nullptr);
  VYR_PropertiesID properties = VYR_GetSurfaceProperties(surface.get());
  VYR_SetNumberProperty(properties, "VYR.surface.hotspot.x", 3);
  EXPECT_NE(VYR_CreateColorCursor(surface.get(), 0, 4), nullptr);
  // The property replaces the x of 0 that was passed, while y has no property here and stays 4.
  EXPECT_EQ(place, std::make_pair(3, 4));
  Surface hollow(VYR_CreateSurfaceFrom(16, 16, VYR_PIXELFORMAT_ARGB8888, nullptr, 0), VYR_DestroySurface);
  EXPECT_EQ(VYR_CreateColorCursor(hollow.get(), 0, 0), nullptr);
  EXPECT_STREQ(VYR_GetError(), "Parameter 'surface' is invalid");
}

TEST_F(CursorTest, BitsBecomePixels) {
  Mouse()->create_cursor = Keep;
  // The highest bit is the leftmost pixel. Masked pixels are black for a 1 in data and white for a
  // 0; pixel 2 has data without mask and turns black too.
  const uint8_t data[] = {0b10100000, 0b01000000}, mask[] = {0b11000000, 0b01000000};
  EXPECT_NE(VYR_CreateCursor(data, mask, 10, 1, 0, 0), nullptr);
  // A width of 10 is rounded up to 16, whole bytes, and the pixels left at 0 are transparent.
  std::vector<uint32_t> expected(16);
  expected[0] = expected[2] = expected[9] = 0xFF000000;
  expected[1] = 0xFFFFFFFF;
  EXPECT_EQ(picture, expected);
}

TEST_F(CursorTest, TheDefaultTakesThePlaceOfADestroyedOne) {
  InstallDriver();
  VYR_EnsureDefaultCursor();
  Surface surface = MakeSurface(2, 2);
  VYR_Cursor *cursor = VYR_CreateColorCursor(surface.get(), 0, 0);
  // Open takes the mouse focus away from its window, so it is given back here.
  VYR_SetMouseFocus(Open());
  EXPECT_TRUE(VYR_SetCursor(cursor));
  EXPECT_EQ(shown, cursor);
  VYR_HideCursor();
  EXPECT_EQ(shown, nullptr);
  VYR_ShowCursor();
  VYR_DestroyCursor(cursor);
  // The driver must not be left with a cursor that has been destroyed.
  EXPECT_EQ(shown, VYR_GetDefaultCursor());
  VYR_DestroyCursor(VYR_GetDefaultCursor());
  // The default itself can't be destroyed this way and stays the current cursor.
  EXPECT_EQ(VYR_GetCursor(), VYR_GetDefaultCursor());
  EXPECT_FALSE(VYR_SetCursor(cursor));
}

TEST_F(CursorTest, FramesFollowEachOtherWhileTheProgramWaits) {
  InstallDriver();
  VYR_EnsureDefaultCursor();
  Surface first = MakeSurface(2, 2), second = MakeSurface(2, 2);
  VYR_CursorFrameInfo frames[] = {{first.get(), 50}, {second.get(), 0}};
  VYR_Cursor *cursor = VYR_CreateAnimatedCursor(frames, 2, 0, 0);
  VYR_SetMouseFocus(Open());
  VYR_SetCursor(cursor);
  VYR_Cursor *first_shown = shown;
  // An event left in the queue would end the wait below before the first frame's 50 ms are over.
  Take();
  EXPECT_FALSE(VYR_WaitEventTimeout(nullptr, 100));
  EXPECT_NE(shown, first_shown);
  frames[1].surface = nullptr;
  EXPECT_EQ(VYR_CreateAnimatedCursor(frames, 2, 0, 0), nullptr);
  EXPECT_STREQ(VYR_GetError(), "Null surface in frame 1");
  EXPECT_EQ(VYR_CreateAnimatedCursor(frames, 0, 0, 0), nullptr);
}

TEST_F(MouseTest, AMouseThatIsPulledOutHoldsNoButton) {
  Open();
  VYR_AddMouse(9, "Mouse");
  // The sender gives the click count itself here, and 7 is passed on unchanged.
  VYR_SendMouseButtonClicks(0, Device()->windows, 9, 1, true, 7);
  EXPECT_EQ(Take(VYR_EVENT_MOUSE_BUTTON_DOWN, VYR_EVENT_MOUSE_BUTTON_DOWN).at(0).button.clicks, 7);
  EXPECT_EQ(VYR_GetMouseState(nullptr, nullptr), 1u);
  Take();
  VYR_RemoveMouse(9);
  VYR_RemoveMouse(9);
  // The second removal finds nothing. The held button is let go without an event of its own.
  EXPECT_EQ(TakeTypes(), Types{VYR_EVENT_MOUSE_REMOVED});
  EXPECT_FALSE(VYR_HasMouse());
  EXPECT_EQ(VYR_GetMouseState(nullptr, nullptr), 0u);
}

// The driver's pointer once changed under the hands of the video thread.
TEST_F(MouseTest, HintsOfOtherThreadsActOnTheVideoThread) {
  Open();
  static VYR_ThreadID shown_on;
  shown_on = 0;
  Mouse()->show_cursor = [](VYR_Cursor *) { return shown_on = VYR_GetCurrentThreadID(), true; };
  VYR_Thread *thread = VYR_CreateThread(
      [](void *) { return int(VYR_SetHint("VYR_MOUSE_RELATIVE_CURSOR_VISIBLE", "1")); }, "hints", nullptr);
  VYR_WaitThread(thread, nullptr);
  // The other thread has finished, yet the driver wasn't called: the hint waits for the pump on
  // this thread.
  EXPECT_EQ(shown_on, 0u);
  VYR_PumpEvents();
  EXPECT_EQ(shown_on, VYR_GetCurrentThreadID());
  EXPECT_FALSE(Mouse()->relative_mode_hides_cursor);
}
