// The user's hands, from the system's messages to the program's events.
#include <control_intuition.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <vyr3/vyr3.h>

#include <string>
#include <utility>
#include <vector>

// Feeds key presses, mouse moves and clicks to the system and compares the events that come out of
// the library. The constructor opens a window and empties the queue, so a test starts without
// leftovers. Tests mostly queue several actions first and then call Take, which turns the waiting
// input events into one short string. The gap between acting and reading is the point of several
// tests: events must describe the moment of the action.
class Input : public testing::Test {
 protected:
  Input() {
    EXPECT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
    window_ = VYR_CreateWindow("Input", 320, 200, 0);
    Take();
  }
  ~Input() { VYR_Quit(); }

  // The native window is stored as a pointer property of the library's window. The control
  // functions need it to place the mouse.
  static Window *System(VYR_Window *window) {
    return static_cast<Window *>(
        VYR_GetPointerProperty(VYR_GetWindowProperties(window), "VYR.window.morphos.window", nullptr));
  }
  // Keys as "+97/1" with their modifiers, buttons as "+1@10,20", motion as "10,20", steps as "by 1,0".
  std::string Take() const {
    std::string all;
    char text[64];
    // The relative mode is asked for at the time of reading, so motion that was queued before a
    // switch is written in the form of the new mode.
    for (VYR_Event event; VYR_PollEvent(&event);) {
      if (event.type == VYR_EVENT_KEY_DOWN || event.type == VYR_EVENT_KEY_UP)
        snprintf(text, sizeof text, "%c%u/%x ", event.key.down ? '+' : '-', event.key.scancode, event.key.mod);
      else if (event.type == VYR_EVENT_MOUSE_BUTTON_DOWN || event.type == VYR_EVENT_MOUSE_BUTTON_UP)
        snprintf(text, sizeof text, "%c%d@%g,%g ", event.button.down ? '+' : '-', event.button.button, event.button.x,
                 event.button.y);
      else if (event.type == VYR_EVENT_MOUSE_MOTION && VYR_GetWindowRelativeMouseMode(window_))
        snprintf(text, sizeof text, "by %g,%g ", event.motion.xrel, event.motion.yrel);
      else if (event.type == VYR_EVENT_MOUSE_MOTION)
        snprintf(text, sizeof text, "%g,%g ", event.motion.x, event.motion.y);
      else
        continue;
      // Other kinds of event have been skipped by now, so just the input must belong to the
      // window.
      EXPECT_EQ(VYR_GetWindowFromEvent(&event), window_);
      all += text;
    }
    return all;
  }

  VYR_Window *window_;
};

// A busy program reads late. It once took the modifier keys and the pointer as they were by then: Control+S came as S,
// and a click hit what lay where the mouse had gone since.
TEST_F(Input, TellsHowItWasWhenItHappened) {
  constexpr uint8_t kControl = 0x63, kS = 0x21;
  // Nothing is read until the four messages are waiting. S must still carry the Control bits, c0,
  // though Control is up by then, and the release of Control itself has none left.
  PressKey(kControl), PressKey(kS), ReleaseKey(kS), ReleaseKey(kControl);
  EXPECT_EQ(Take(), "+224/c0 +22/c0 -22/c0 -224/0 ");

  MoveMouseInWindow(System(window_), 10, 20);
  // The pointer is at 200,100 when this is read, yet the press must tell 10,20 and the release
  // 30,25.
  PressButton(SELECTDOWN);
  MoveMouseInWindow(System(window_), 30, 25);
  ReleaseButton(SELECTDOWN);
  MoveMouseInWindow(System(window_), 200, 100);
  EXPECT_EQ(Take(), "10,20 +1@10,20 30,25 -1@30,25 200,100 ");
}

TEST_F(Input, CapsLockIsOnFromItsOwnKeyOn) {
  constexpr uint8_t kCapsLock = 0x62;
  // The commas run the steps in order, and the lambda returns what Take finds.
  auto press = [&] { return PressKey(kCapsLock), ReleaseKey(kCapsLock), Take(); };
  // The lock shows from the press on and stays after the release. A second press takes it away,
  // again with its own key down event.
  EXPECT_EQ(press(), "+57/2000 -57/2000 ");
  EXPECT_EQ(VYR_GetModState(), VYR_MOD_CAPS_LOCK);
  EXPECT_EQ(press(), "+57/0 -57/0 ");
}

// Places and steps look alike in the system's messages.
TEST_F(Input, NothingJumpsWhenRelativeModeBeginsOrEnds) {
  VYR_SetWindowRelativeMouseMode(window_, true);
  MoveMouseBy(1, 1);
  Take();  // the first step after a window opened is dropped
  VYR_SetWindowRelativeMouseMode(window_, false);
  MoveMouseInWindow(System(window_), 100, 100);
  Take();
  // This move is still unread when the mode changes. Taken for a step, it would make the pointer
  // jump.
  MoveMouseInWindow(System(window_), 110, 100);
  VYR_SetWindowRelativeMouseMode(window_, true);
  EXPECT_EQ(Take(), "");
  MoveMouseBy(5, 0);
  EXPECT_EQ(Take(), "by 5,0 ");
  // The step is unread when the mode ends and must not count. The place is thus 105,100: the 100
  // last read plus the step of 5. The move to 110 was dropped as well.
  MoveMouseBy(3, 0);
  PressButton(SELECTDOWN), ReleaseButton(SELECTDOWN);
  VYR_SetWindowRelativeMouseMode(window_, false);
  EXPECT_EQ(Take(), "105,100 +1@105,100 -1@105,100 ");
}

TEST_F(Input, GoesToTheWindowThatTheUserPicks) {
  VYR_Window *other = VYR_CreateWindow("Other", 100, 100, 0);
  // The windows lie side by side, so neither covers the spot where the other is clicked. Both
  // moves must be finished before the mouse is placed.
  VYR_SetWindowPosition(other, 0, 40);
  VYR_SetWindowPosition(window_, 300, 40);
  VYR_SyncWindow(window_), VYR_SyncWindow(other);
  VYR_Event event;
  while (VYR_PollEvent(&event)) {
  }
  for (VYR_Window *window : {window_, other}) {
    MoveMouseInWindow(System(window), 10, 10);
    PressButton(SELECTDOWN), ReleaseButton(SELECTDOWN);
    PressKey(0x20), ReleaseKey(0x20);
    TurnWheel(0, 1);
  }
  // The window that opened last holds the focus at first, so its loss opens the list.
  std::vector<std::pair<uint32_t, VYR_Window *>> seen, expected = {{VYR_EVENT_WINDOW_FOCUS_LOST, other}};
  while (VYR_PollEvent(&event)) seen.push_back({event.type, VYR_GetWindowFromEvent(&event)});
  for (VYR_Window *window : {window_, other}) {
    for (uint32_t type : {VYR_EVENT_WINDOW_FOCUS_GAINED, VYR_EVENT_WINDOW_MOUSE_ENTER, VYR_EVENT_MOUSE_MOTION,
                          VYR_EVENT_MOUSE_BUTTON_DOWN, VYR_EVENT_MOUSE_BUTTON_UP, VYR_EVENT_KEY_DOWN, VYR_EVENT_KEY_UP,
                          VYR_EVENT_MOUSE_WHEEL})
      expected.push_back({type, window});
    // On the way to the second window the first one sees one more motion, then loses the mouse and
    // the focus.
    if (window == window_)
      for (uint32_t type : {VYR_EVENT_MOUSE_MOTION, VYR_EVENT_WINDOW_MOUSE_LEAVE, VYR_EVENT_WINDOW_FOCUS_LOST})
        expected.push_back({type, window});
  }
  EXPECT_EQ(seen, expected);
}

TEST_F(Input, AnIdleProgramSleeps) {
  auto count_turns = [] {
    rusage usage;
    getrusage(RUSAGE_THREAD, &usage);
    // Counts how often this thread gave up the processor of its own accord, which a sleep does.
    return usage.ru_nvcsw;
  };
  long before = count_turns();
  VYR_Event event;
  // Ends when 300 ms pass without an event.
  while (VYR_WaitEventTimeout(&event, 300)) {
  }
  EXPECT_LT(count_turns() - before, 100);  // a look in each millisecond would be 300
}
