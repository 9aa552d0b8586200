// Fingers and pens, and the mouse that they move.
#include <atomic>
#include <thread>

#include "screen.h"

// Sends finger and pen reports and checks their own events as well as the mouse and finger events
// made from them. Finger speaks for kDevice, which a test adds first. FingerTypes, MouseTypes and
// PenTypes each take one range of events and leave the rest queued, so a test can look at the same
// reports from several sides. Pen builds on Touch because a pen moves the mouse and counts as a
// finger too. Two tests run a second thread against this one, and a lost wake-up or a deadlock
// shows there as a failure or a hang.
class Touch : public Screen {
 protected:
  static constexpr VYR_TouchID kDevice = 77;
  static void Finger(VYR_FingerID finger, uint32_t type, float x, float y) {
    VYR_SendTouch(0, kDevice, finger, Device()->windows, type, x, y, 1);
  }
  static Types FingerTypes() { return TakeTypes(VYR_EVENT_FINGER_DOWN, VYR_EVENT_FINGER_CANCELED); }
  static Types MouseTypes() { return TakeTypes(VYR_EVENT_MOUSE_MOTION, VYR_EVENT_MOUSE_BUTTON_UP); }
};

TEST_F(Touch, FingersGoDownMoveAndUp) {
  VYR_AddTouch(kDevice, 0, "Table");
  // Finger 5 isn't down yet, so its release gives no event.
  Finger(5, VYR_EVENT_FINGER_UP, 0, 0);
  // A motion of an unknown finger puts it down. The same place again is dropped, and only 0.75
  // gives a motion.
  VYR_SendTouchMotion(0, kDevice, 5, nullptr, 0.5f, 0.5f, 1);
  VYR_SendTouchMotion(0, kDevice, 5, nullptr, 0.5f, 0.5f, 1);
  VYR_SendTouchMotion(0, kDevice, 5, nullptr, 0.75f, 0.5f, 1);
  // Finger 5 is still down, so its earlier touch is cancelled before the new one begins.
  Finger(5, VYR_EVENT_FINGER_DOWN, 0.25f, 0.5f);
  Finger(6, VYR_EVENT_FINGER_DOWN, 0.1f, 0.5f);
  int count;
  VYR_Finger **fingers = VYR_GetTouchFingers(kDevice, &count);
  EXPECT_EQ(count, 2);
  EXPECT_EQ(fingers[1]->id, 6u);
  // The list ends with a null that the count leaves out.
  EXPECT_EQ(fingers[2], nullptr);
  VYR_FreeMemory(fingers);
  EXPECT_EQ(FingerTypes(), Types({VYR_EVENT_FINGER_DOWN, VYR_EVENT_FINGER_MOTION, VYR_EVENT_FINGER_CANCELED,
                                  VYR_EVENT_FINGER_DOWN, VYR_EVENT_FINGER_DOWN}));
  EXPECT_STREQ(VYR_GetTouchDeviceName(kDevice), "Table");
  EXPECT_EQ(VYR_GetTouchDeviceType(1), -1);
  EXPECT_STREQ(VYR_GetError(), "Unknown touch device id 1, cannot reset");
}

TEST_F(Touch, TheFirstFingerIsTheMouse) {
  Open(100, 100);
  VYR_AddTouch(kDevice, 0, nullptr);
  // Positions are fractions of the window, so 2 lies outside and is held to 99, the last column.
  Finger(1, VYR_EVENT_FINGER_DOWN, 2, 0.5f);
  Finger(2, VYR_EVENT_FINGER_DOWN, 0.1f, 0.1f);
  auto events = Take(VYR_EVENT_MOUSE_MOTION, VYR_EVENT_MOUSE_BUTTON_UP);
  // A motion and a press, both from finger 1; finger 2 gives none while the first holds the mouse.
  ASSERT_EQ(events.size(), 2u);
  EXPECT_EQ(events[0].motion.x, 99);
  EXPECT_EQ(events[0].motion.xrel, 0);
  EXPECT_EQ(events[1].button.which, VYR_MOUSEID_TOUCH);
  Finger(2, VYR_EVENT_FINGER_UP, 0, 0);
  EXPECT_EQ(MouseTypes(), Types());
  Finger(1, VYR_EVENT_FINGER_UP, 0, 0);
  EXPECT_EQ(MouseTypes(), Types({VYR_EVENT_MOUSE_BUTTON_UP}));
  // A device that went with a finger on it once kept the mouse for ever.
  Finger(3, VYR_EVENT_FINGER_DOWN, 0.1f, 0.1f);
  VYR_DelTouch(kDevice);
  EXPECT_EQ(VYR_GetMouseState(nullptr, nullptr), 0u);
  VYR_AddTouch(kDevice, 0, nullptr);
  // Finger 4 can press the button only if the mouse has forgotten finger 3.
  Finger(4, VYR_EVENT_FINGER_DOWN, 0.1f, 0.1f);
  EXPECT_EQ(VYR_GetMouseState(nullptr, nullptr), 1u);
  // A finger that outlasted its window did the same.
  VYR_DestroyWindow(Device()->windows);
  VYR_SendTouch(0, kDevice, 4, nullptr, VYR_EVENT_FINGER_UP, 0, 0, 0);
  EXPECT_EQ(VYR_GetMouseState(nullptr, nullptr), 0u);
}

TEST_F(Touch, TheMouseCanBeAFinger) {
  VYR_Window *window = Open(100, 100);
  VYR_SetHint("VYR_MOUSE_TOUCH_EVENTS", "1");
  VYR_SendMouseMotion(0, window, 0, false, 50, 50);
  VYR_SendMouseButton(0, window, 0, 1, true);
  VYR_SendMouseMotion(0, window, 0, false, 60, 50);
  VYR_SendMouseButton(0, window, 0, 1, false);
  auto events = Take(VYR_EVENT_FINGER_DOWN, VYR_EVENT_FINGER_CANCELED);
  // Down, motion and up: the first mouse motion came with no button held and makes no finger
  // event.
  ASSERT_EQ(events.size(), 3u);
  EXPECT_EQ(events[0].finger.touchid, VYR_TOUCHID_MOUSE);
  // From 50 to 60 in a window 100 wide is 10 / 100.
  EXPECT_FLOAT_EQ(events[1].finger.dx, 0.1f);
  VYR_SetHint("VYR_MOUSE_TOUCH_EVENTS", "0");
  // Turning the hint off also removes the touch device that stands for the mouse.
  EXPECT_FALSE(VYR_TouchDevicesAvailable());
}

// A watcher that asked for the fingers once waited for a thread that sent them, which waited for the watcher.
TEST_F(Touch, WatchersOnOtherThreadsMayAskForFingers) {
  VYR_AddTouch(kDevice, 0, nullptr);
  // Runs on both threads, inside the pusher's VYR_PushEvent and inside VYR_SendTouchMotion below,
  // so both ask for the fingers at the same time.
  VYR_AddEventWatch([](void *, VYR_Event *) { return VYR_FreeMemory(VYR_GetTouchFingers(kDevice, nullptr)), true; },
                    nullptr);
  VYR_Thread *thread = VYR_CreateThread(
      [](void *) {
        for (int i = 0; i < 5000; ++i) {
          VYR_Event event = {};
          event.type = VYR_EVENT_USER;
          VYR_PushEvent(&event);
        }
        return 0;
      },
      "pusher", nullptr);
  // The x goes back and forth between 0 and 1, so no motion is dropped as a repeat and the watcher
  // is called each time.
  for (int i = 0; i < 5000; ++i) VYR_SendTouchMotion(0, kDevice, 1, nullptr, float(i % 2), 0, 1);
  VYR_WaitThread(thread, nullptr);
}

class Pen : public Touch {
 protected:
  static Types PenTypes() { return TakeTypes(VYR_EVENT_PEN_PROXIMITY_IN, VYR_EVENT_PEN_AXIS); }
};

TEST_F(Pen, ProximityWaitsForThePump) {
  VYR_Window *window = Open();
  VYR_PenID pen = VYR_AddPenDevice(0, nullptr, window, nullptr, nullptr, false);
  // The pen was added as not near, so its first motion brings it into proximity before the motion
  // itself.
  VYR_SendPenMotion(0, pen, window, 1, 1);
  EXPECT_EQ(PenTypes(), Types({VYR_EVENT_PEN_PROXIMITY_IN, VYR_EVENT_PEN_MOTION}));
  // Leaving is only noted until the pump. The motion that follows takes it back, so no proximity
  // event comes out.
  VYR_SendPenProximity(0, pen, window, false, false);
  VYR_SendPenMotion(0, pen, window, 2, 1);
  VYR_PumpEvents();
  EXPECT_EQ(PenTypes(), Types({VYR_EVENT_PEN_MOTION}));
  // A pen whose window had gone once stayed near for ever.
  VYR_SendPenProximity(0, pen, window, false, false);
  VYR_DestroyWindow(window);
  VYR_PumpEvents();
  EXPECT_EQ(PenTypes(), Types({VYR_EVENT_PEN_PROXIMITY_OUT}));
}

// News that only the next pump turns into events once waited for other events to come.
TEST_F(Pen, LeavingWakesAProgramThatWaits) {
  // Hands over the turn: the driver thread waits for its number, so each leave belongs to one wait
  // of the main thread.
  static std::atomic<int> round;
  round = 0;
  constexpr int kRounds = 10000;
  VYR_PenID pen = VYR_AddPenDevice(0, nullptr, nullptr, nullptr, nullptr, false);
  VYR_Thread *thread = VYR_CreateThread(
      [](void *userdata) {
        auto id = VYR_PenID(reinterpret_cast<uintptr_t>(userdata));
        for (int i = 1; i <= kRounds; ++i) {
          while (round != i) std::this_thread::yield();
          // Pauses of 0 to 499 turns move the report across the moment at which the other thread
          // falls asleep. The atomic counter keeps the loop from being optimised away.
          for (std::atomic<int> pause = i % 500; pause > 0;) --pause;
          VYR_SendPenProximity(0, id, nullptr, false, false);
        }
        return 0;
      },
      "driver", reinterpret_cast<void *>(uintptr_t(pen)));
  VYR_Event event = {};
  for (int i = 1; i <= kRounds; ++i) {
    VYR_SendPenProximity(0, pen, nullptr, true, true);
    // Removes the arrival of the pen, so that the leave is the only event to wait for.
    Take();
    uint64_t start = VYR_GetTicks();
    round = i;
    ASSERT_TRUE(VYR_WaitEventTimeout(&event, 30000));
    ASSERT_EQ(event.type, VYR_EVENT_PEN_PROXIMITY_OUT);
    // The wait may last 30 s, so a leave noticed only at its end fails here instead of passing
    // late.
    ASSERT_LT(VYR_GetTicks() - start, 20000u) << "woken by the clock";
  }
  VYR_WaitThread(thread, nullptr);
}

TEST_F(Pen, TheFirstPenIsMouseAndFinger) {
  VYR_Window *window = Open(100, 100);
  VYR_PenID first = VYR_AddPenDevice(0, "A", window, nullptr, nullptr, true);
  VYR_PenID second = VYR_AddPenDevice(0, "B", window, nullptr, nullptr, true);
  VYR_SendPenMotion(0, first, window, 50, 50);
  VYR_SendPenTouch(0, first, window, false, true);
  // The pen is down already, so this repeat gives no event of any kind.
  VYR_SendPenTouch(0, first, window, false, true);
  // The second pen gets its own pen event, but mouse and finger belong to the first.
  VYR_SendPenTouch(0, second, window, false, true);
  EXPECT_EQ(MouseTypes(), Types({VYR_EVENT_MOUSE_MOTION, VYR_EVENT_MOUSE_BUTTON_DOWN}));
  EXPECT_EQ(FingerTypes(), Types({VYR_EVENT_FINGER_DOWN}));
  EXPECT_EQ(TakeTypes(VYR_EVENT_PEN_DOWN, VYR_EVENT_PEN_UP), Types({VYR_EVENT_PEN_DOWN, VYR_EVENT_PEN_DOWN}));

  // Taking away a pen that was down once left the button down, and no other pen could press it.
  VYR_RemovePenDevice(0, nullptr, first);
  EXPECT_EQ(MouseTypes(), Types({VYR_EVENT_MOUSE_BUTTON_UP}));
  EXPECT_EQ(FingerTypes(), Types({VYR_EVENT_FINGER_UP}));
  // The second pen touched while the first held the mouse, so it has to lift and touch again to
  // press the button.
  VYR_SendPenTouch(0, second, window, false, false);
  VYR_SendPenTouch(0, second, window, false, true);
  EXPECT_EQ(VYR_GetMouseState(nullptr, nullptr), 1u);
  VYR_RemovePenDevice(0, window, second);
  // The touch device that stands for pens goes with the last pen.
  EXPECT_FALSE(VYR_TouchDevicesAvailable());
}

TEST_F(Pen, ButtonsAndAxesInRangeOnly) {
  VYR_Window *window = Open();
  VYR_PenInfo info = {{}, 3};
  VYR_PenID pen = VYR_AddPenDevice(0, nullptr, window, &info, &info, true);
  // Pens are found by the address given as their handle; here that is info itself. An unknown
  // address gives 0.
  EXPECT_EQ(VYR_FindPenByHandle(&info), pen);
  EXPECT_EQ(VYR_FindPenByHandle(&pen), 0u);
  Take();
  for (int button = 0; button <= 6; ++button) VYR_SendPenButton(0, pen, window, uint8_t(button), true);
  auto events = Take(VYR_EVENT_PEN_BUTTON_DOWN, VYR_EVENT_PEN_BUTTON_DOWN);
  // Of the numbers 0 to 6 only 1 to 5 are buttons. They fill bits 1 to 5 of the state, 0x3E.
  ASSERT_EQ(events.size(), 5u);
  EXPECT_EQ(events[4].pen_button.pen_state, 0x8000003Eu);
  EXPECT_EQ(events[4].pen_button.device_type, 3);
  // Mouse buttons 2 to 5. Button 1 is left to the touch of the pen, and one of the five pen
  // buttons has no mouse button.
  EXPECT_EQ(VYR_GetMouseState(nullptr, nullptr), 0b11110u);
  VYR_SendPenAxis(0, pen, window, 7, 1);
  VYR_SendPenAxis(0, pen, window, VYR_PEN_AXIS_XTILT, 0.5f);
  EXPECT_EQ(PenTypes(), Types({VYR_EVENT_PEN_AXIS}));
  float axes[9];
  VYR_GetPenStatus(pen, axes, 9);
  EXPECT_EQ(axes[1], 0.5f);
  // More places than there are axes: the array starts uninitialised, and the call fills the rest
  // with 0.
  EXPECT_EQ(axes[8], 0);
  EXPECT_EQ(VYR_GetPenCapabilityFromAxis(VYR_PEN_AXIS_XTILT), 2u);
  EXPECT_EQ(VYR_GetPenCapabilityFromAxis(6), 0u);
  EXPECT_EQ(VYR_GetPenDeviceType(pen), 3);
  EXPECT_EQ(VYR_GetPenDeviceType(0), -1);
  EXPECT_STREQ(VYR_GetError(), "Invalid pen instance ID");
  VYR_RemovePenDevice(0, nullptr, pen);
  // Removing the pen lets go of the mouse buttons it held.
  EXPECT_EQ(VYR_GetMouseState(nullptr, nullptr), 0u);
}
