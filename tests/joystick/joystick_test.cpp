// Joysticks and gamepads: devices of the system that the test plugs and plays, and virtual ones.
#include <control.h>
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "../sweep.h"

using Strings = std::vector<std::string>;

namespace {
// The same digits open kPadMapping, so a test that puts this before a mapping of its own replaces
// the pad's mapping instead of adding a second one. That is why such calls are expected to answer
// 0, not 1.
constexpr char kPadGuid[] = "030000005e0400008e02000000000000";
// Down and left of the hat, the right stick and the right trigger have no binding here. Moving the
// hat thus tells of up and right only, until a test sets another mapping.
constexpr char kPadMapping[] =
    "030000005e0400008e02000000000000,Test Pad,a:b0,b:b1,guide:b2,dpup:h0.1,dpright:h0.2,leftx:a0,lefty:a1,"
    "lefttrigger:a2,platform:MorphOS,";
// Three buttons, a hat, a stick, a trigger, two motors.
const PadDescription kPad = {"Test Pad", 0x045e, 0x028e, "", "bbbhsalr"};
// Places in the last string of kPad, counted from 0: the three buttons take 0, 1 and 2, so the hat
// is 3, the stick 4 and the trigger 5. UsePad takes these numbers. The motors are counted apart,
// from 0, in PadRumble.
enum Parts { kHat = 3, kStick, kTrigger };

// The events of joysticks and gamepads since the last call, in short.
Strings TakeEvents() {
  Strings events;
  VYR_Event e;
  // Puts each number after the name with a space between, so add("axis", 1, -32767) becomes "axis
  // 1 -32767". The tests compare these texts whole and in order.
  auto add = [&](const char *name, auto... numbers) {
    std::string text = name;
    ((text += " " + std::to_string(numbers)), ...);
    events.push_back(text);
  };
  // Polling also makes the library look at its devices. Tests therefore call UsePad or PlugPad and
  // then TakeEvents, with no update between them.
  while (VYR_PollEvent(&e)) {
    switch (e.type) {
      case VYR_EVENT_JOYSTICK_ADDED:
        add("joystick added");
        break;
      case VYR_EVENT_JOYSTICK_REMOVED:
        add("joystick removed");
        break;
      case VYR_EVENT_GAMEPAD_ADDED:
        add("added");
        break;
      case VYR_EVENT_GAMEPAD_REMOVED:
        add("removed");
        break;
      case VYR_EVENT_GAMEPAD_REMAPPED:
        add("remapped");
        break;
      case VYR_EVENT_GAMEPAD_BUTTON_DOWN:
        add("down", e.joystick_button.button);
        break;
      case VYR_EVENT_GAMEPAD_BUTTON_UP:
        add("up", e.joystick_button.button);
        break;
      case VYR_EVENT_GAMEPAD_AXIS_MOTION:
        add("axis", e.axis.axis, e.axis.value);
        break;
      case VYR_EVENT_GAMEPAD_TOUCHPAD_DOWN:
        add("touch", e.touchpad.finger);
        break;
      case VYR_EVENT_GAMEPAD_TOUCHPAD_UP:
        add("untouch", e.touchpad.finger);
        break;
      case VYR_EVENT_GAMEPAD_SENSOR_UPDATE:
        // One value stands for the whole reading: data of {1, 7, 3} becomes "sensor 7".
        add("sensor", int(e.gamepad_sensor.data[1]));
        break;
      // Whatever isn't listed above is dropped, such as window events or the plain motion of
      // joysticks. A test that expects an exact list is not disturbed by them.
      default:
        break;
    }
  }
  return events;
}

// Of a virtual joystick.
struct Player {
  VYR_Joystick *joystick = nullptr;
  // The first holds the low strength that was asked for last, by either kind of rumble, with 0 for
  // stopped. The second counts calls of Cleanup, which the tests expect exactly once for each
  // description handed to VYR_AttachVirtualJoystick.
  int rumble = 0, cleanups = 0;
  // Both may be empty and are then skipped. They run inside the library's calls, which is what
  // many tests below are about: they update, close, detach or quit from there.
  std::function<void()> update, asked;  // the second for all that is wanted of the device
};

// Shared end of the device's callbacks for rumble, light, effects and sensors. It answers true
// whatever the player did, so for the library the wish was fulfilled.
bool Ask(void *data) {
  auto *player = static_cast<Player *>(data);
  if (player->asked) player->asked();
  return true;
}

// The description keeps a bare pointer to the player, and its callbacks have no captures and reach
// the player through it. The player must therefore outlive the device: detach it or quit before
// the player goes out of scope.
VYR_VirtualJoystickDesc Describe(Player *player) {
  VYR_VirtualJoystickDesc desc;
  VYR_INIT_INTERFACE(&desc);
  desc.type = VYR_JOYSTICK_TYPE_GAMEPAD;
  // Tests rely on these counts: axes 4 and 5 are the triggers, button 5 is the guide button, and
  // button 6 is the first one to be refused.
  desc.naxes = 6;
  desc.nbuttons = 6;
  desc.userdata = player;
  desc.Update = [](void *data) {
    auto *player = static_cast<Player *>(data);
    if (player->update) player->update();
  };
  // One function serves the motors and those of the triggers, so a call of either overwrites the
  // strength. It is stored before the player is asked, so that the player's function can read the
  // new value, as APadMayPassItsRumbleOn does.
  desc.Rumble = desc.RumbleTriggers = [](void *data, uint16_t low, uint16_t) {
    static_cast<Player *>(data)->rumble = low;
    return Ask(data);
  };
  desc.SetLED = [](void *data, uint8_t, uint8_t, uint8_t) { return Ask(data); };
  desc.SendEffect = [](void *data, const void *, int) { return Ask(data); };
  desc.SetSensorsEnabled = [](void *data, bool) { return Ask(data); };
  desc.Cleanup = [](void *data) { ++static_cast<Player *>(data)->cleanups; };
  return desc;
}

// Each test begins and ends with no pads plugged and no library running. Pads of the system are
// plugged with PlugPad, virtual ones are attached by the tests themselves.
class Joystick : public testing::Test {
 protected:
  void SetUp() override { ForgetPads(); }
  void TearDown() override {
    // The library ends first, while the pads are still there. Then hints go back to their
    // defaults, or a mapping or a list of ignored devices set by one test would change the next.
    VYR_Quit();
    VYR_ResetHints();
    ForgetPads();
  }
  // A failed ASSERT leaves only this function, not the test that called it, which then goes on
  // with a library that isn't ready.
  static void Start() {
    // Were this device counted, Only() would answer 0 in nearly every test, as it wants exactly
    // one joystick.
    PlugPad({"Nothing to play with Keyboard", 1, 2, "", "b"});  // is left out
    ASSERT_TRUE(VYR_Init(VYR_INIT_GAMEPAD)) << VYR_GetError();
    // 1 means that the mapping is new, 0 that it replaced one. A mapping left over from an earlier
    // start would fail here.
    ASSERT_EQ(VYR_AddGamepadMapping(kPadMapping), 1) << VYR_GetError();
    // Forgets what starting told, also about pads that were plugged before, so that a test's first
    // list holds only what the test did.
    TakeEvents();
  }
  // Copies the ids and frees the library's list at once, so callers own nothing that they must
  // free. The order is the library's, and DevicesKeepTheirIds and others depend on it.
  static std::vector<VYR_JoystickID> All() {
    int count = 0;
    VYR_JoystickID *ids = VYR_GetJoysticks(&count);
    std::vector<VYR_JoystickID> all(ids, ids + count);
    VYR_FreeMemory(ids);
    return all;
  }
  // Whether the motor gets there: it forgets its strength when the machine is too busy to tell it again.
  static bool Rumbles(int pad, int limb, bool on) {
    // Up to 2000 rounds of 5 ms, so at least ten seconds before it gives up.
    for (int i = 0; i < 2000; ++i) {
      // Only full strength counts as on. With on false, any other strength will do, not just 0.
      if ((PadRumble(pad, 0, limb) == 1) == on) return true;
      // Pumping is what lets the library repeat a strength or end a rumble whose time is over;
      // waiting alone would change nothing.
      VYR_Delay(5), VYR_PumpEvents();
    }
    return false;
  }
  // Answers 0, which is no device's id, when there is none or more than one. A stray device thus
  // shows up as a failure and isn't mistaken for the pad.
  static VYR_JoystickID Only() {
    auto all = All();
    return all.size() == 1 ? all[0] : 0;
  }
};

// One pad's whole life: plugged, opened, used, rumbled, pulled out while open, and plugged again.
// Each part starts from what the part before it left held.
TEST_F(Joystick, APadIsPluggedUsedAndPulledOut) {
  Start();
  int pad = PlugPad(kPad);
  EXPECT_EQ(TakeEvents(), (Strings{"joystick added", "added"}));
  VYR_JoystickID id = Only();
  EXPECT_STREQ(VYR_GetGamepadNameForID(id), "Test Pad");
  VYR_Gamepad *gamepad = VYR_OpenGamepad(id);
  ASSERT_TRUE(gamepad) << VYR_GetError();
  EXPECT_EQ(VYR_GetGamepadPlayerIndex(gamepad), 0);
  EXPECT_EQ(VYR_GetGamepadType(gamepad), VYR_GAMEPAD_TYPE_XBOX360);
  EXPECT_EQ(VYR_GetGamepadButtonLabel(gamepad, VYR_GAMEPAD_BUTTON_EAST), VYR_GAMEPAD_BUTTON_LABEL_B);
  TakeEvents();

  UsePad(pad, 1, 1);
  // To the right and up, as up is negative. Both count at once, so the hat gives two buttons:
  // "down 11" for up and "down 14" for right.
  UsePad(pad, kHat, 0.6, -0.7);
  // 0.04 is too near the middle to be told. -1.2 is out of range and arrives as -32767. Before an
  // axis tells its first movement it tells its rest, hence "axis 1 0" ahead of it.
  UsePad(pad, kStick, 0.04, -1.2);
  EXPECT_EQ(TakeEvents(), (Strings{"down 1", "down 11", "down 14", "axis 1 0", "axis 1 -32767"}));
  EXPECT_TRUE(VYR_GetGamepadButton(gamepad, VYR_GAMEPAD_BUTTON_DPAD_RIGHT));
  EXPECT_EQ(VYR_GetGamepadAxis(gamepad, VYR_GAMEPAD_AXIS_LEFTY), -32767);
  // Up is let go while right is still held, so only "up 11" may come; button 14 stays down until
  // the pad is pulled out.
  UsePad(pad, kHat, 0.6, 0);
  // From the end at -1 this is a change of 0.0015, about 49 steps of 32767, and too small for an
  // event.
  UsePad(pad, kStick, 0, -0.9985);  // trembles
  EXPECT_EQ(TakeEvents(), Strings{"up 11"});

  EXPECT_TRUE(VYR_RumbleGamepad(gamepad, 0xFFFF, 0, 60000));
  EXPECT_TRUE(Rumbles(pad, 0, true));
  // This pad's two motors are not at its triggers, so the wish is refused, and it must not disturb
  // the rumble that is running.
  EXPECT_FALSE(VYR_RumbleGamepadTriggers(gamepad, 1, 1, 100));
  // Replaces the rumble of a minute by one of 60 ms. The motor then has to stop without being told
  // to.
  EXPECT_TRUE(VYR_RumbleGamepad(gamepad, 0xFFFF, 0, 60));
  EXPECT_TRUE(Rumbles(pad, 0, false));

  UnplugPad(pad);
  // What was held is let go before the pad is reported gone, the axis first and then the buttons,
  // so that a player doesn't run on for ever. The gamepad goes before its joystick, the reverse of
  // how they came.
  EXPECT_EQ(TakeEvents(), (Strings{"axis 1 0", "up 1", "up 14", "removed", "joystick removed"}));
  // The handle outlives the device: it may be asked until it is closed, and answers that nothing
  // is connected and that its axes rest.
  EXPECT_FALSE(VYR_GamepadConnected(gamepad));
  EXPECT_FALSE(VYR_RumbleGamepad(gamepad, 1, 1, 100));
  EXPECT_STREQ(VYR_GetError(), "Rumble failed, device disconnected");
  EXPECT_EQ(VYR_GetGamepadAxis(gamepad, VYR_GAMEPAD_AXIS_LEFTY), 0);
  EXPECT_STREQ(VYR_GetJoystickNameForID(id), "Test Pad");

  PlugPad(kPad);  // comes back while the old one is still open
  EXPECT_EQ(TakeEvents(), (Strings{"joystick added", "added"}));
  // The returning pad is a new device with a new id. Only() finds just this one, so the old pad
  // isn't listed any more though its handle is open.
  EXPECT_NE(Only(), id);
  VYR_CloseGamepad(gamepad);
}

// Motors stop by themselves after a while, should the program hang.
TEST_F(Joystick, RumbleGoesOn) {
  Start();
  int pad = PlugPad(kPad);
  VYR_PumpEvents();
  VYR_Gamepad *gamepad = VYR_OpenGamepad(Only());
  EXPECT_TRUE(VYR_RumbleGamepad(gamepad, 0, 0xFFFF, 60000));
  // Pumps for 2.6 seconds, longer than a motor runs by itself, so the library must have repeated
  // the strength in the meantime.
  for (uint64_t end = VYR_GetTicks() + 2600; VYR_GetTicks() < end; VYR_PumpEvents()) VYR_Delay(10);
  EXPECT_TRUE(Rumbles(pad, 1, true));
  VYR_CloseGamepad(gamepad);
  // Closing stops the motor at once, with no pump after it, although most of the minute is left.
  EXPECT_EQ(PadRumble(pad, 0, 1), 0);
}

// What it told first on its way was once taken for where it rests.
TEST_F(Joystick, ATriggerMayStopHalfWay) {
  Start();
  int pad = PlugPad(kPad);
  // -1 is a trigger that isn't pressed. It goes there before the pad is opened, so the library can
  // learn the rest position from it.
  UsePad(pad, kTrigger, -1);
  VYR_PumpEvents();
  VYR_Gamepad *gamepad = VYR_OpenGamepad(Only());
  ASSERT_TRUE(gamepad) << VYR_GetError();
  TakeEvents();
  // Half way: 0 in a range of -32768 to 32767 becomes the middle of 0 to 32767, which is 16383.
  // The rest, 0, is told first.
  UsePad(pad, kTrigger, 0);
  EXPECT_EQ(TakeEvents(), (Strings{"axis 4 0", "axis 4 16383"}));
  // The trigger must fall back to 0. Were 16383 taken for its rest, the game would see it half
  // pressed for ever.
  UnplugPad(pad);
  EXPECT_EQ(TakeEvents(), (Strings{"axis 4 0", "removed", "joystick removed"}));
  EXPECT_EQ(VYR_GetGamepadAxis(gamepad, VYR_GAMEPAD_AXIS_LEFT_TRIGGER), 0);
  VYR_CloseGamepad(gamepad);
}

TEST_F(Joystick, WithoutNotificationTheListIsRead) {
  // Comes before Start, so that the library is refused the notification from the beginning and has
  // to find the pad by itself while events are polled.
  FailCalls("StartSensorNotify");
  Start();
  PlugPad(kPad);
  EXPECT_EQ(TakeEvents(), (Strings{"joystick added", "added"}));
}

// It once took three seconds. The shortest of some times counts, as machines may be busy.
TEST_F(Joystick, WhoWaitsHearsOfNewPads) {
  // Tried without and with video, as waiting for events may work differently when there are
  // windows to listen to.
  for (uint32_t more : {0u, uint32_t(VYR_INIT_VIDEO)}) {
    ASSERT_TRUE(VYR_Init(VYR_INIT_JOYSTICK | more)) << VYR_GetError();
    // The largest number, so that the first measurement replaces it whatever it is.
    uint64_t shortest = ~0ull;
    // Up to ten tries, but no more once one has stayed within a second.
    for (int i = 0; i < 10 && shortest > 1000; ++i) {
      // Empties the queue, or an event of the round before would end the wait at once.
      TakeEvents();
      // The 50 ms let this thread fall asleep in VYR_WaitEventTimeout first, so that a sleeping
      // program is tested. They are part of the measured time.
      std::thread user([] { VYR_Delay(50), PlugPad(kPad); });
      const uint64_t start = VYR_GetTicks();
      VYR_Event event = {};
      while (event.type != VYR_EVENT_JOYSTICK_ADDED && VYR_WaitEventTimeout(&event, 10000)) continue;
      // A wait that heard nothing ends after ten seconds and starts again, so such a round can't
      // pass for a fast one.
      shortest = std::min(shortest, VYR_GetTicks() - start);
      user.join();
    }
    EXPECT_LE(shortest, 1000u);
    VYR_Quit();
    // The second turn starts without pads, as they would otherwise count as devices that were
    // there from the start.
    ForgetPads();
  }
}

// Four at most; and a device keeps its id while others come and go.
TEST_F(Joystick, DevicesKeepTheirIds) {
  Start();
  int pads[5];
  // All have the same name and numbers; only the fourth field tells them apart.
  for (int i = 0; i < 5; ++i) pads[i] = PlugPad({"Stick", 1, 1, std::to_string(i).c_str(), "ab"});
  VYR_PumpEvents();
  auto before = All();
  // The fifth pad is plugged but not listed. It gets its turn when one of the four goes.
  ASSERT_EQ(before.size(), 4u);
  UnplugPad(pads[1]);
  VYR_PumpEvents();
  auto after = All();
  ASSERT_EQ(after.size(), 4u);
  EXPECT_EQ(after[0], before[0]);
  EXPECT_EQ(after[1], before[2]);
  EXPECT_EQ(after[2], before[3]);
  // With ids 1, 2, 3, 4 before, the second pad's going leaves 1, 3, 4 in their order, and the
  // fifth pad comes last with a greater id. 2 isn't used again.
  EXPECT_GT(after[3], before[3]);
}

// Pulling out one of two equal pads once silenced the other, and gave both to one player when it came back.
TEST_F(Joystick, EqualPadsStayApart) {
  Start();
  // Four rounds: either pad is pulled out, and it comes back either after the library noticed or
  // between two of its looks, when it sees the old pad gone and the new one there at once.
  for (bool at_once : {false, true}) {
    for (int pulled : {0, 1}) {
      SCOPED_TRACE(testing::Message() << "pad " << pulled << (at_once ? ", back at once" : ""));
      int pads[] = {PlugPad(kPad), PlugPad(kPad)};
      VYR_PumpEvents();
      auto ids = All();
      ASSERT_EQ(ids.size(), 2u);
      // !pulled is the index of the other pad: 1 for 0 and 0 for 1.
      VYR_Gamepad *gone = VYR_OpenGamepad(ids[size_t(pulled)]), *stays = VYR_OpenGamepad(ids[size_t(!pulled)]);
      UnplugPad(pads[pulled]);
      if (!at_once) VYR_PumpEvents();
      pads[pulled] = PlugPad(kPad);
      VYR_PumpEvents();
      EXPECT_FALSE(VYR_GamepadConnected(gone));
      EXPECT_TRUE(VYR_GamepadConnected(stays));
      ASSERT_EQ(All().size(), 2u);
      // The pad that came back is the second in the list whichever was pulled out, as the staying
      // one keeps its place before it.
      VYR_Gamepad *back = VYR_OpenGamepad(All()[1]);
      EXPECT_NE(back, stays);
      // Each pad presses another button, a on the one that stayed and b on the one that came back.
      // If the two were mixed up, one handle would show the other's button.
      UsePad(pads[!pulled], 0, 1);
      UsePad(pads[pulled], 1, 1);
      VYR_PumpEvents();
      for (VYR_GamepadButton button : {VYR_GAMEPAD_BUTTON_SOUTH, VYR_GAMEPAD_BUTTON_EAST}) {
        EXPECT_EQ(VYR_GetGamepadButton(stays, button), button == VYR_GAMEPAD_BUTTON_SOUTH);
        EXPECT_EQ(VYR_GetGamepadButton(back, button), button == VYR_GAMEPAD_BUTTON_EAST);
      }
      for (VYR_Gamepad *gamepad : {gone, stays, back}) VYR_CloseGamepad(gamepad);
      // Both are pulled out and the library hears of it, as the next round expects exactly two
      // pads.
      for (int pad : pads) UnplugPad(pad);
      VYR_PumpEvents();
    }
  }
}

TEST_F(Joystick, MappingsBindEveryWay) {
  struct Case {
    const char *bindings;
    // The part is moved to value, and if second isn't 0, then on to second. For the stick and the
    // hat these are positions from left to right. The events are those of the last move alone.
    int part;
    double value, second;
    Strings events;
  };
  // "b0" is a button, "a0" an axis and "h0.1" one direction of a hat. A sign before an axis takes
  // half of it, on either side of the colon, and "~" turns it round. With "x:+a0,b:-a0" the stick
  // goes from 1 to -1: x is let go, "up 2", and b pressed, "down 1". Elements that are unknown,
  // malformed or out of range are skipped, and the rest of the mapping still counts.
  const Case cases[] = {
      {"a:a0", kStick, 1, 0, {"down 0"}},
      {"a:a0~", kStick, -1, 0, {"down 0"}},
      {"x:+a0,b:-a0", kStick, 1, -1, {"up 2", "down 1"}},
      {"+leftx:b0,-leftx:b1", 1, 1, 0, {"axis 0 -32768"}},
      {"lefttrigger:b0", 0, 1, 0, {"axis 4 32767"}},
      {"leftx:b0", 0, 1, 0, {"axis 0 32767"}},
      {"righttrigger:a2", kTrigger, 1, 0, {"axis 5 32767"}},
      {" leftx : a1 , lefty:a0", kStick, 1, 0, {"axis 1 32767"}},
      {"y:h0.1,leftx:h0.2", kHat, 1, 0, {"axis 0 32767"}},
      // From right to left at once: letting go of the right came last, and once stopped the player.
      {"-leftx:h0.8,+leftx:h0.2", kHat, 1, -1, {"axis 0 -32768", "axis 0 -32768"}},
      {"a:b0,hint:VYR_GAMECONTROLLER_USE_BUTTON_LABELS:=1", 0, 1, 0, {"down 1"}},
      {"a:b0,b:b1,x:b5,y:b6,hint:VYR_GAMECONTROLLER_USE_BUTTON_LABELS:=1", 0, 1, 0, {"down 1"}},
      {"a:b0,an_element_of_21_chars:b1,b:b0", 0, 1, 0, {"down 0"}},
      {"nothing:b0,a:c0,b:b", 0, 1, 0, {}},
      // Numbers that once wrapped, and led out of the joystick's memory.
      {"lefttrigger:a4294967295,a:b3000000000,b:h0.99999999999,x:b0", 0, 1, 0, {"down 2"}},
  };
  Start();
  int pad = PlugPad(kPad);
  VYR_PumpEvents();
  VYR_Gamepad *gamepad = VYR_OpenGamepad(Only());
  ASSERT_TRUE(gamepad);
  // So that all axes have told where they are.
  for (double x : {0.5, 0.0}) UsePad(pad, kStick, x, x), UsePad(pad, kTrigger, x), VYR_PumpEvents();
  for (const Case &test : cases) {
    SCOPED_TRACE(test.bindings);
    // The mapping is set for one device by its id, so a star is enough in place of the GUID.
    std::string mapping = std::string("*,Test Pad,") + test.bindings + ",platform:MorphOS,";
    ASSERT_TRUE(VYR_SetGamepadMapping(VYR_GetGamepadID(gamepad), mapping.c_str())) << VYR_GetError();
    // Takes away "remapped", which isn't part of what a case expects.
    TakeEvents();
    UsePad(pad, test.part, test.value);
    Strings events = TakeEvents();
    // The first move's events are overwritten here: only how the part gets from value to second is
    // compared.
    if (test.second != 0) UsePad(pad, test.part, test.second), events = TakeEvents();
    EXPECT_EQ(events, test.events);
    // Back to the middle before the next mapping is set, or that one would begin with something
    // held.
    UsePad(pad, test.part, 0);
    for (const std::string &event : TakeEvents()) {
      int axis, value;
      // Only texts of axes give two numbers; "up 2" gives none and is passed over. An axis must
      // not tell a value on its way back that differs from where it ends up.
      if (sscanf(event.c_str(), "axis %d %d", &axis, &value) == 2)
        EXPECT_EQ(value, VYR_GetGamepadAxis(gamepad, VYR_GamepadAxis(axis))) << "let go";
    }
  }
  VYR_CloseGamepad(gamepad);
}

// Follows one open gamepad through changes of the database: replaced, refused, overruled by the
// user's mapping, and at last with no mapping left. The steps build on each other and can't be
// reordered.
TEST_F(Joystick, TheDatabaseChoosesAndFollows) {
  Start();
  PlugPad(kPad);
  TakeEvents();
  VYR_Gamepad *gamepad = VYR_OpenGamepad(Only());
  ASSERT_TRUE(gamepad);
  // Returns the error's text when there is no mapping, so that a failed comparison shows the
  // reason.
  auto text = [&] {
    char *mapping = VYR_GetGamepadMapping(gamepad);
    std::string copy = mapping ? mapping : VYR_GetError();
    VYR_FreeMemory(mapping);
    return copy;
  };
  std::string guid = kPadGuid;
  // No platform is given, and the mapping is taken all the same. When read back it has
  // "platform:MorphOS," at its end.
  EXPECT_EQ(VYR_AddGamepadMapping((guid + ",New,a:b1,").c_str()), 0);
  EXPECT_EQ(TakeEvents(), Strings{"remapped"});
  EXPECT_EQ(text(), guid + ",New,a:b1,platform:MorphOS,");
  EXPECT_STREQ(VYR_GetGamepadName(gamepad), "New");

  // The hint isn't set, so its default after the sign counts, and 0 rules the mapping out. The
  // call still answers 0, as this is no error, and the gamepad keeps "New".
  EXPECT_EQ(VYR_AddGamepadMapping((guid + ",Old,a:b2,hint:VYR_UNSET_HINT:=0,").c_str()), 0);
  EXPECT_STREQ(VYR_GetGamepadName(gamepad), "New");
  EXPECT_EQ(VYR_AddGamepadMapping("no comma"), -1);
  EXPECT_STREQ(VYR_GetError(), "Couldn't parse GUID from no comma");

  // A user's mapping beats all others. After a reload it is the only one.
  VYR_SetHint("VYR_GAMECONTROLLERCONFIG", (guid + ",Mine,b:b1,\n\ndefault,*,a:b0,").c_str());
  // The user's mappings are read here. The empty line between the two is skipped, and the one
  // named "default" serves pads that no other mapping fits.
  EXPECT_TRUE(VYR_ReloadGamepadMappings());
  EXPECT_STREQ(VYR_GetGamepadName(gamepad), "Mine");
  // Answers 0 because the GUID is known, but a mapping from the program doesn't replace one from
  // the user.
  EXPECT_EQ(VYR_AddGamepadMapping((guid + ",New,a:b1,").c_str()), 0);
  EXPECT_STREQ(VYR_GetGamepadName(gamepad), "Mine");
  TakeEvents();
  PlugPad({"Unknown", 5, 6, "", "bb"});
  EXPECT_EQ(TakeEvents(), (Strings{"joystick added", "added"}));  // by the default

  // Without any mapping the open gamepad keeps what it had.
  VYR_SetHint("VYR_GAMECONTROLLERCONFIG", nullptr);
  EXPECT_TRUE(VYR_ReloadGamepadMappings());
  // Both pads lose their mapping and are gamepads no more. Their joysticks stay, hence no
  // "joystick removed".
  EXPECT_EQ(TakeEvents(), (Strings{"removed", "removed"}));
  EXPECT_STREQ(VYR_GetGamepadName(gamepad), "Mine");
  VYR_CloseGamepad(gamepad);

  // Two of the three mappings are for this platform. The one for "Other" is left out, "morph" is
  // enough for MorphOS, and neither the comment nor the "\r" does harm.
  std::string file = "# comment\n" + guid + ",One,a:b0,platform:MorphOS,\r\n" + guid +
                     ",Two,a:b0,platform:Other,\n00000000000000000000000000000001,Three,a:b0,platform:morph,\n";
  EXPECT_EQ(VYR_AddGamepadMappingsFromIO(VYR_IOFromConstMem(file.data(), file.size()), true), 2);
  int count;
  char **all = VYR_GetGamepadMappings(&count);
  ASSERT_TRUE(all);
  // The reload above left no mappings, so the list holds just the two that were read from memory.
  EXPECT_EQ(count, 2);
  EXPECT_EQ(std::string(all[0]), guid + ",One,a:b0,platform:MorphOS,");
  VYR_FreeMemory(all);
}

TEST_F(Joystick, ADefaultServesDevicesThatAreThere) {
  Start();
  PlugPad({"Unknown", 5, 6, "", "bb"});
  // No mapping fits this pad, so it is a joystick only and no gamepad is announced.
  EXPECT_EQ(TakeEvents(), Strings{"joystick added"});
  VYR_JoystickID id = Only();
  EXPECT_FALSE(VYR_IsGamepad(id));
  EXPECT_EQ(VYR_AddGamepadMapping("default,*,a:b0,"), 1);
  // The pad was plugged before the default came, and it becomes a gamepad without being plugged
  // again. Changing the default later reaches it as "remapped".
  EXPECT_EQ(TakeEvents(), Strings{"added"});
  EXPECT_TRUE(VYR_IsGamepad(id));
  EXPECT_EQ(VYR_AddGamepadMapping("default,*,a:b1,"), 0);
  EXPECT_EQ(TakeEvents(), Strings{"remapped"});
}

// Damaged and long files of mappings: whatever is left of them.
TEST_F(Joystick, SurvivesDamagedMappings) {
  Start();
  PlugPad(kPad);
  VYR_PumpEvents();
  uint32_t seed = 1;
  auto next = [&seed](uint32_t limit) {
    // A fixed seed and plain arithmetic give the same damage in each run, so that a failure can be
    // repeated. The product wraps round, which is defined for unsigned numbers.
    seed = seed * 1664525 + 1013904223;
    // The lowest bits of such a generator repeat after a few steps, so they are shifted out. The
    // limit must not be 0; the text never gets shorter, so its size is a valid one.
    return (seed >> 8) % limit;
  };
  std::string file;
  for (int line = 0; line < 400; ++line) {
    std::string text = kPadMapping;
    for (int i = 0; i < 4; ++i) {
      size_t place = next(uint32_t(text.size()));
      // Half of the changes overwrite a character with a printable one, 32 to 126. The others
      // insert the beginning of a field that is parsed in its own way, even in the middle of
      // another.
      if (next(2))
        text[place] = char(32 + next(95));
      else
        text.insert(place, next(2) ? ",crc:12" : "hint:");
    }
    file += text + "\n";
  }
  // How many lines survive doesn't matter; only -1, a failure of the whole file, is wrong.
  EXPECT_GE(VYR_AddGamepadMappingsFromIO(VYR_IOFromConstMem(file.data(), file.size()), true), 0);
  // The pad's own mapping may have been replaced by a damaged one, and it must open nevertheless.
  VYR_Gamepad *gamepad = VYR_OpenGamepad(Only());
  ASSERT_TRUE(gamepad);
  VYR_CloseGamepad(gamepad);
}

TEST_F(Joystick, KnownDevicesGetMappings) {
  Start();
  struct Case {
    const char *guid, *body;
  };
  // Nothing is plugged here: the mappings are made from the GUID alone. Where body is null only a
  // part of the mapping is compared.
  for (
      Case test : {
          Case{"030000008a2e0000c610000000006800",
               "face:abxy,a:b0,b:b1,x:b2,y:b3,dpup:h0.1,dpdown:h0.4,dpleft:h0.8,dpright:h0.2,start:b4,"},
          // Both sticks and shoulders, triggers that are axes, two paddles.
          {"030000008a2e0000c6100000e01f6840",
           "face:axby,leftx:a0,lefty:a1,rightx:a2,righty:a3,lefttrigger:a4,righttrigger:a5,a:b0,b:b1,x:b2,y:b3,dpup:h0."
           "1,dpdown:h0.4,dpleft:h0.8,dpright:h0.2,leftstick:b4,rightstick:b5,leftshoulder:b6,rightshoulder:b7,paddle2:"
           "b8,paddle1:b9,start:b10,"},
          {"030000004c050000e60c000000006800", nullptr},
      }) {
    std::string text = test.guid;
    char *mapping = VYR_GetGamepadMappingForGUID(VYR_StringToGUID(text.c_str()));
    ASSERT_TRUE(mapping) << VYR_GetError();
    if (test.body) {
      // With no device to ask for its name, the name is a star.
      EXPECT_EQ(std::string(mapping), text + ",*," + test.body + "platform:MorphOS,");
    } else {
      EXPECT_TRUE(strstr(mapping, "touchpad:b11,misc1:b12,"));
    }
    VYR_FreeMemory(mapping);
  }
  // A wheel is no gamepad.
  EXPECT_FALSE(VYR_GetGamepadMappingForGUID(VYR_StringToGUID("030000006d0400004fc2000000006800")));
}

// Most applications add their mappings when the devices are already there.
TEST_F(Joystick, ALateMappingMakesAPlayer) {
  // Without Start, which would add the mapping itself. Both pads are there before the library and
  // before their mapping.
  PlugPad(kPad);
  PlugPad(kPad);
  ASSERT_TRUE(VYR_Init(VYR_INIT_GAMEPAD));
  // As plain joysticks they have no player's number. They get theirs, 0 and 1 in the order of the
  // list, when the mapping makes gamepads of them.
  EXPECT_EQ(VYR_GetJoystickPlayerIndexForID(All()[1]), -1);
  EXPECT_EQ(VYR_AddGamepadMapping(kPadMapping), 1);
  EXPECT_EQ(VYR_GetJoystickPlayerIndexForID(All()[0]), 0);
  EXPECT_EQ(VYR_GetJoystickPlayerIndexForID(All()[1]), 1);
}

TEST_F(Joystick, TheListOfNoGamepadsLeavesJoysticks) {
  // Set before Start, so that the list is known when the pad is first looked at. Its mapping is
  // there, too, and still the pad stays a mere joystick.
  VYR_SetHint("VYR_GAMECONTROLLER_IGNORE_DEVICES", "0x045e/0x028e,0x1234/0x5678");
  PlugPad(kPad);
  Start();
  EXPECT_TRUE(Only());
  EXPECT_FALSE(VYR_IsGamepad(Only()));
  Player player;
  VYR_VirtualJoystickDesc desc = Describe(&player);
  // The two differ by one in the vendor alone. Only the pair 0x1234 and 0x5678 is in the hint, so
  // the second device shows that both numbers are compared.
  for (uint16_t vendor : {0x1234, 0x1235}) {
    desc.vendor_id = vendor;
    desc.product_id = 0x5678;
    VYR_JoystickID id = VYR_AttachVirtualJoystick(&desc);
    EXPECT_EQ(VYR_IsGamepad(id), vendor != 0x1234);
    VYR_DetachVirtualJoystick(id);
  }
}

TEST_F(Joystick, PlayersHaveNumbers) {
  Start();
  PlugPad(kPad);
  PlugPad(kPad);
  VYR_PumpEvents();
  int count;
  VYR_JoystickID *ids = VYR_GetJoysticks(&count);
  ASSERT_EQ(count, 2);
  EXPECT_EQ(VYR_GetJoystickPlayerIndexForID(ids[0]), 0);
  VYR_Joystick *second = VYR_OpenJoystick(ids[1]);
  EXPECT_TRUE(VYR_SetJoystickPlayerIndex(second, 0));
  // The two have changed places: the first pad gets the number 1 that the second gave up, so no
  // number is held twice.
  EXPECT_EQ(VYR_GetJoystickPlayerIndexForID(ids[0]), 1);
  EXPECT_EQ(VYR_GetJoystickFromPlayerIndex(0), second);
  EXPECT_FALSE(VYR_SetJoystickPlayerIndex(second, 0x7FFFFFFF));  // once the table grew by it
  VYR_CloseJoystick(second);
  VYR_FreeMemory(ids);
}

// -- Virtual joysticks --

TEST_F(Joystick, AVirtualPadIsAGamepad) {
  Start();
  Player player;
  VYR_VirtualJoystickDesc desc = Describe(&player);
  VYR_VirtualJoystickTouchpadDesc touchpad = {2, {}};
  VYR_VirtualJoystickSensorDesc sensor = {VYR_SENSOR_GYROSCOPE, 100};
  // Counts without descriptions behind them. The device must be refused before anything is read
  // through the null pointers.
  desc.ntouchpads = desc.nsensors = 1;
  EXPECT_EQ(VYR_AttachVirtualJoystick(&desc), 0u);
  EXPECT_STREQ(VYR_GetError(), "desc missing touchpad descriptions");
  // Refused or not, the library calls Cleanup, so who attaches a device needn't release the user's
  // data in case of failure.
  EXPECT_EQ(player.cleanups, 1);
  desc.touchpads = &touchpad;
  desc.sensors = &sensor;
  VYR_JoystickID id = VYR_AttachVirtualJoystick(&desc);
  ASSERT_TRUE(id) << VYR_GetError();
  EXPECT_EQ(TakeEvents(), (Strings{"joystick added", "added"}));
  VYR_Gamepad *gamepad = VYR_OpenGamepad(id);
  ASSERT_TRUE(gamepad) << VYR_GetError();
  VYR_Joystick *joystick = VYR_GetGamepadJoystick(gamepad);
  EXPECT_STREQ(VYR_GetGamepadName(gamepad), "Virtual Controller");
  EXPECT_EQ(VYR_GetGamepadAxis(gamepad, VYR_GAMEPAD_AXIS_LEFT_TRIGGER), 0);
  TakeEvents();

  // Taken before the press, as the time that the guide button stays down is counted from there.
  const uint64_t start = VYR_GetTicks();
  VYR_SetJoystickVirtualButton(joystick, 5, true);  // guide
  // Finger 1 at y = 2, which is beyond the touchpad and is cut to 1 below.
  VYR_SetJoystickVirtualTouchpad(joystick, 0, 1, true, 0.5f, 2, 1);
  const float turn[] = {1, 7, 3};
  // Sent without effect, as nobody has enabled the sensor yet; the same call gives "sensor 7"
  // after that.
  VYR_SendJoystickVirtualSensorData(joystick, VYR_SENSOR_GYROSCOPE, 1, turn, 3);  // still off
  EXPECT_EQ(TakeEvents(), (Strings{"down 5", "touch 1"}));
  float y;
  EXPECT_TRUE(VYR_GetGamepadTouchpadFinger(gamepad, 0, 1, nullptr, nullptr, &y, nullptr));
  EXPECT_EQ(y, 1);
  EXPECT_TRUE(VYR_SetGamepadSensorEnabled(gamepad, VYR_SENSOR_GYROSCOPE, true));
  VYR_SendJoystickVirtualSensorData(joystick, VYR_SENSOR_GYROSCOPE, 1, turn, 3);
  EXPECT_EQ(TakeEvents(), Strings{"sensor 7"});

  // A mere click of the guide button lasts a while.
  VYR_SetJoystickVirtualButton(joystick, 5, false);
  Strings events;
  // Up to 100 rounds of 10 ms, until the release is told. It must not come sooner than 250 ms
  // after the press.
  for (int i = 0; i < 100 && events.empty(); ++i) VYR_Delay(10), events = TakeEvents();
  EXPECT_EQ(events, Strings{"up 5"});
  EXPECT_GE(VYR_GetTicks(), start + 250);

  // No time at all stops it, and so does its end.
  EXPECT_TRUE(VYR_RumbleGamepad(gamepad, 9, 0, 1000));
  EXPECT_EQ(player.rumble, 9);
  EXPECT_TRUE(VYR_RumbleGamepad(gamepad, 9, 0, 0));
  EXPECT_EQ(player.rumble, 0);
  EXPECT_TRUE(VYR_RumbleGamepad(gamepad, 9, 0, 1000));
  // Closing the last handle stops the rumble, though nearly a second of it is left.
  VYR_CloseGamepad(gamepad);
  EXPECT_EQ(player.rumble, 0);
  gamepad = VYR_OpenGamepad(id);
  joystick = VYR_GetGamepadJoystick(gamepad);
  // The finger was down when the gamepad was closed. That it counts as a new touch shows that
  // closing had let go of it.
  VYR_SetJoystickVirtualTouchpad(joystick, 0, 1, true, 0.5f, 2, 1);
  EXPECT_EQ(TakeEvents(), Strings{"touch 1"});
  EXPECT_FALSE(VYR_SetJoystickVirtualButton(joystick, 6, true));
  EXPECT_TRUE(VYR_DetachVirtualJoystick(id));
  // One for the refused description and one for this device.
  EXPECT_EQ(player.cleanups, 2);
  // The held finger is lifted before the pad is reported gone, just like buttons and axes.
  EXPECT_EQ(TakeEvents(), (Strings{"untouch 1", "removed", "joystick removed"}));
  EXPECT_FALSE(VYR_RumbleGamepad(gamepad, 8, 0, 1000));
  EXPECT_STREQ(VYR_GetError(), "Rumble failed, device disconnected");
  VYR_CloseGamepad(gamepad);
}

// Once the first movement counted as its rest, so that an unplugged pad held its trigger.
TEST_F(Joystick, AVirtualPadRestsWhereItBegan) {
  Start();
  Player player;
  VYR_VirtualJoystickDesc desc = Describe(&player);
  VYR_JoystickID id = VYR_AttachVirtualJoystick(&desc);
  VYR_Gamepad *gamepad = VYR_OpenGamepad(id);
  ASSERT_TRUE(gamepad) << VYR_GetError();
  TakeEvents();
  VYR_SetJoystickVirtualAxis(VYR_GetGamepadJoystick(gamepad), VYR_GAMEPAD_AXIS_LEFTX, 20000);
  // 0 is the middle of a trigger's way and not its rest, so 16383 is told, after the rest at 0.
  VYR_SetJoystickVirtualAxis(VYR_GetGamepadJoystick(gamepad), VYR_GAMEPAD_AXIS_RIGHT_TRIGGER, 0);
  EXPECT_EQ(TakeEvents(), (Strings{"axis 0 0", "axis 0 20000", "axis 5 0", "axis 5 16383"}));
  // A new mapping doesn't let go of a trigger: its user does.
  EXPECT_TRUE(VYR_SetGamepadMapping(id, "*,*,leftx:a0,righttrigger:a5,"));
  EXPECT_EQ(VYR_GetGamepadAxis(gamepad, VYR_GAMEPAD_AXIS_RIGHT_TRIGGER), 16383);
  VYR_SetJoystickVirtualAxis(VYR_GetGamepadJoystick(gamepad), VYR_GAMEPAD_AXIS_RIGHT_TRIGGER, -32768);
  EXPECT_EQ(TakeEvents(), (Strings{"remapped", "axis 5 0"}));
  VYR_SetJoystickVirtualAxis(VYR_GetGamepadJoystick(gamepad), VYR_GAMEPAD_AXIS_RIGHT_TRIGGER, 0);
  EXPECT_EQ(TakeEvents(), Strings{"axis 5 16383"});
  // Both axes return to where they were before the first movement: the stick to 0 and the trigger
  // to its lowest value, not to the raw 0 that it was sent.
  VYR_DetachVirtualJoystick(id);
  EXPECT_EQ(TakeEvents(), (Strings{"axis 0 0", "axis 5 0", "removed", "joystick removed"}));
  EXPECT_EQ(VYR_GetGamepadAxis(gamepad, VYR_GAMEPAD_AXIS_RIGHT_TRIGGER), 0);
  VYR_CloseGamepad(gamepad);
}

// It once went on with what it had freed.
TEST_F(Joystick, APadMayCloseWhenAskedForSomething) {
  Start();
  Player player;
  VYR_VirtualJoystickDesc desc = Describe(&player);
  VYR_VirtualJoystickSensorDesc sensor = {VYR_SENSOR_GYROSCOPE, 100};
  desc.nsensors = 1;
  desc.sensors = &sensor;
  VYR_JoystickID id = VYR_AttachVirtualJoystick(&desc);
  // One call for each callback that ends in Ask, so that the gamepad closes in the middle of every
  // kind of request.
  bool (*const wishes[])(VYR_Gamepad *) = {
      [](VYR_Gamepad *gamepad) { return VYR_RumbleGamepad(gamepad, 1, 1, 100); },
      [](VYR_Gamepad *gamepad) { return VYR_RumbleGamepadTriggers(gamepad, 1, 1, 100); },
      [](VYR_Gamepad *gamepad) { return VYR_SetGamepadLED(gamepad, 1, 2, 3); },
      [](VYR_Gamepad *gamepad) { return VYR_SendGamepadEffect(gamepad, "?", 1); },
      [](VYR_Gamepad *gamepad) { return VYR_SetGamepadSensorEnabled(gamepad, VYR_SENSOR_GYROSCOPE, true); },
  };
  for (auto wish : wishes) {
    // Updating happens while a gamepad is opened, so the mappings are read anew before
    // VYR_OpenGamepad has returned.
    player.update = [] { VYR_ReloadGamepadMappings(); };  // while it opens
    VYR_Gamepad *gamepad = VYR_OpenGamepad(id);
    ASSERT_TRUE(gamepad) << VYR_GetError();
    player.asked = [&] {
      player.asked = nullptr;
      VYR_CloseGamepad(gamepad);
    };
    // The answer must still be that of the device, true, although the gamepad was closed before
    // the call came back.
    EXPECT_TRUE(wish(gamepad));
    // The gamepad was the only one to hold the joystick open, so with it closed no open joystick
    // has this id.
    EXPECT_FALSE(VYR_GetJoystickFromID(id));
  }
  VYR_DetachVirtualJoystick(id);
}

// Each of these once called itself without end.
TEST_F(Joystick, CallbacksMayUpdateTheJoysticks) {
  Start();
  Player player;
  VYR_VirtualJoystickDesc desc = Describe(&player);
  VYR_VirtualJoystickSensorDesc sensor = {VYR_SENSOR_GYROSCOPE, 100};
  desc.nsensors = 1;
  desc.sensors = &sensor;
  VYR_Gamepad *gamepad = VYR_OpenGamepad(VYR_AttachVirtualJoystick(&desc));
  ASSERT_TRUE(gamepad) << VYR_GetError();
  // An update that asks for an update. Below, a wish leads to further wishes, and each event that
  // is told leads to an update. The library has to break all three circles.
  player.update = VYR_UpdateJoysticks;
  player.asked = [gamepad] {
    VYR_UpdateJoysticks();
    VYR_SetGamepadLED(gamepad, 1, 2, 3);
    VYR_SetGamepadSensorEnabled(gamepad, VYR_SENSOR_GYROSCOPE, true);
  };
  auto update = [](void *, VYR_Event *) { return VYR_UpdateJoysticks(), true; };
  VYR_AddEventWatch(update, nullptr);
  EXPECT_TRUE(VYR_RumbleGamepad(gamepad, 9, 9, 60'000));
  EXPECT_TRUE(VYR_RumbleGamepadTriggers(gamepad, 9, 9, 60'000));
  EXPECT_EQ(player.rumble, 9);
  // A millisecond each, so that both rumbles run out during the wait below and the stopping, too,
  // goes through the callbacks.
  EXPECT_TRUE(VYR_RumbleGamepad(gamepad, 9, 9, 1));
  EXPECT_TRUE(VYR_RumbleGamepadTriggers(gamepad, 9, 9, 1));
  const float turn[] = {1, 7, 3};
  VYR_SendJoystickVirtualSensorData(VYR_GetGamepadJoystick(gamepad), VYR_SENSOR_GYROSCOPE, 1, turn, 3);
  VYR_Delay(5);
  TakeEvents();
  EXPECT_EQ(player.rumble, 0);
  VYR_RemoveEventWatch(update, nullptr);
  VYR_CloseGamepad(gamepad);
  VYR_Quit();  // before the player goes
}

// A button that was held once stayed down for ever, and the one that it had become was only let go.
TEST_F(Joystick, WhatIsHeldFollowsTheMapping) {
  Start();
  Player player;
  VYR_VirtualJoystickDesc desc = Describe(&player);
  VYR_JoystickID id = VYR_AttachVirtualJoystick(&desc);
  VYR_Gamepad *gamepad = VYR_OpenGamepad(id);
  ASSERT_TRUE(gamepad) << VYR_GetError();
  VYR_Joystick *joystick = VYR_GetGamepadJoystick(gamepad);
  VYR_SetJoystickVirtualButton(joystick, 1, true);
  VYR_SetJoystickVirtualAxis(joystick, 0, 20000);
  VYR_SetJoystickVirtualAxis(joystick, 5, 32767);
  TakeEvents();
  // Button 1 was b and becomes a; axis 0 was leftx and becomes lefty; axis 5 was a trigger and
  // becomes x in its upper half and y in its lower.
  EXPECT_TRUE(VYR_SetGamepadMapping(id, "*,*,a:b1,b:b0,lefty:a0,x:+a5,y:-a5,"));
  // The old b is let go and the new a pressed, without the user moving. The held axis 5 is now x,
  // "down 2"; the 20000 moves from axis 0 to axis 1; and the trigger, which nothing binds any
  // more, returns to 0.
  EXPECT_EQ(TakeEvents(), (Strings{"up 1", "down 0", "down 2", "axis 0 0", "axis 1 20000", "axis 5 0", "remapped"}));
  VYR_SetJoystickVirtualButton(joystick, 1, false);
  VYR_SetJoystickVirtualAxis(joystick, 0, 0);
  VYR_SetJoystickVirtualAxis(joystick, 5, -32768);
  // Button 1 was let go first, but is told last: axes come before buttons in an update. Axis 5 at
  // its lower end lets go of x and presses y.
  EXPECT_EQ(TakeEvents(), (Strings{"axis 1 0", "up 2", "down 3", "up 0"}));
  VYR_CloseGamepad(gamepad);
  VYR_DetachVirtualJoystick(id);
}

// An answer for an id was once kept for the device that got it later.
TEST_F(Joystick, NobodyKnowsDevicesBeforeTheyCome) {
  Start();
  Player player;
  VYR_VirtualJoystickDesc desc = Describe(&player);
  VYR_JoystickID id = VYR_AttachVirtualJoystick(&desc);
  // Asks for nineteen ids that no device has yet. The device attached next is to get a fresh
  // answer, even if its id was among them.
  for (VYR_JoystickID next = id + 1; next < id + 20; ++next) EXPECT_FALSE(VYR_IsGamepad(next));
  VYR_DetachVirtualJoystick(id);
  id = VYR_AttachVirtualJoystick(&desc);
  EXPECT_TRUE(VYR_IsGamepad(id));
  VYR_DetachVirtualJoystick(id);
}

TEST_F(Joystick, AVirtualPadMayComeBackWithMoreButtons) {
  Start();
  Player player;
  VYR_VirtualJoystickDesc desc = Describe(&player);
  // First more buttons than before, then fewer, so that neither too little room nor what an
  // earlier device left behind goes unnoticed.
  for (uint16_t buttons : {4, 8, 2}) {
    desc.nbuttons = buttons;
    VYR_JoystickID id = VYR_AttachVirtualJoystick(&desc);
    VYR_Gamepad *gamepad = VYR_OpenGamepad(id);
    ASSERT_TRUE(gamepad) << VYR_GetError();
    // Button i of the device is button i of the gamepad, so with 4 buttons 0 to 3 are there and 4
    // to 9 are not.
    for (int i = 0; i < 10; ++i) EXPECT_EQ(VYR_GamepadHasButton(gamepad, VYR_GamepadButton(i)), i < buttons) << i;
    EXPECT_EQ(TakeEvents(), (Strings{"joystick added", "added"}));
    VYR_CloseGamepad(gamepad);
    VYR_DetachVirtualJoystick(id);
    TakeEvents();
  }
}

TEST_F(Joystick, ALightThatFailsFailsAgain) {
  Start();
  Player player;
  VYR_VirtualJoystickDesc desc = Describe(&player);
  desc.SetLED = nullptr;
  VYR_JoystickID id = VYR_AttachVirtualJoystick(&desc);
  VYR_Joystick *joystick = VYR_OpenJoystick(id);
  // The second call asks for the same colour. It must not be answered with success merely because
  // that colour was asked for before.
  for (int i = 0; i < 2; ++i) EXPECT_FALSE(VYR_SetJoystickLED(joystick, 1, 2, 3));
  VYR_CloseJoystick(joystick);
  VYR_DetachVirtualJoystick(id);
}

// What was held while the user came back was once told only when it moved.
TEST_F(Joystick, WhatIsHeldCountsWhenAWindowBecomesActive) {
  int pad = PlugPad(kPad);
  Start();
  ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
  Player player;
  VYR_VirtualJoystickDesc desc = Describe(&player);
  VYR_Gamepad *pads[2] = {VYR_OpenGamepad(Only())};
  pads[1] = VYR_OpenGamepad(VYR_AttachVirtualJoystick(&desc));
  ASSERT_TRUE(pads[0] && pads[1]) << VYR_GetError();
  // Hidden, so it has no keyboard focus. With video running, what is pressed from here on is held
  // back until a window is active.
  VYR_Window *window = VYR_CreateWindow("", 64, 48, VYR_WINDOW_HIDDEN);
  UsePad(pad, 0, 1);
  UsePad(pad, kHat, 0, -1);
  UsePad(pad, kStick, 1, 0);
  VYR_Joystick *joystick = VYR_GetGamepadJoystick(pads[1]);
  VYR_SetJoystickVirtualButton(joystick, 0, true);
  VYR_SetJoystickVirtualAxis(joystick, 0, 32767);
  for (bool active : {false, true}) {
    if (active) VYR_ShowWindow(window);
    // At least five rounds, so that events get through even where the focus is already as wanted,
    // and at most 2000 of 5 ms while the window gets its focus.
    for (int i = 0; i < 2000 && (i < 5 || bool(VYR_GetKeyboardFocus()) != active); ++i) VYR_PumpEvents(), VYR_Delay(5);
    for (VYR_Gamepad *gamepad : pads) {
      EXPECT_EQ(VYR_GetGamepadButton(gamepad, VYR_GAMEPAD_BUTTON_SOUTH), active);
      EXPECT_EQ(VYR_GetGamepadAxis(gamepad, VYR_GAMEPAD_AXIS_LEFTX), active ? 32767 : 0);
    }
    // Only the first pad had its hat pushed up.
    EXPECT_EQ(VYR_GetGamepadButton(pads[0], VYR_GAMEPAD_BUTTON_DPAD_UP), active);
  }
  VYR_CloseGamepad(pads[1]);
  pads[1] = VYR_OpenGamepad(All()[0]);
  EXPECT_TRUE(VYR_GetGamepadButton(pads[1], VYR_GAMEPAD_BUTTON_SOUTH)) << "since it was closed";
  VYR_Quit();  // before the player goes
}

// Whether events are held back was once read from the video driver's windows, which came and went meanwhile.
TEST_F(Joystick, UpdatesRunBesideWindows) {
  Start();
  Player player;
  VYR_VirtualJoystickDesc desc = Describe(&player);
  VYR_Joystick *joystick = VYR_OpenJoystick(VYR_AttachVirtualJoystick(&desc));
  // Changes button 0 at each update, so that every update has an event to tell and must find out
  // whether to hold it back.
  player.update = [&, down = false]() mutable { VYR_SetJoystickVirtualButton(joystick, 0, down = !down); };
  std::atomic<bool> done = false;
  std::thread updater([&] {
    while (!done) VYR_UpdateJoysticks();
  });
  for (int i = 0; i < 50; ++i) {
    // Fifty times video starts, a window comes and goes, and video ends, all while the other
    // thread is updating.
    ASSERT_TRUE(VYR_InitSubSystem(VYR_INIT_VIDEO)) << VYR_GetError();
    VYR_DestroyWindow(VYR_CreateWindow("", 64, 48, 0));
    VYR_QuitSubSystem(VYR_INIT_VIDEO);
  }
  // The thread must be done before the library ends, and the library before the player goes, whose
  // function refers to the joystick here.
  done = true;
  updater.join();
  VYR_Quit();
}

// It once went on for ever: each look for events brought more of them.
TEST_F(Joystick, PollingComesToAnEnd) {
  Start();
  ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
  Player player;
  VYR_VirtualJoystickDesc desc = Describe(&player);
  VYR_Joystick *joystick = VYR_OpenJoystick(VYR_AttachVirtualJoystick(&desc));
  int16_t value = 0;
  // Goes between 0 and 16384, a change large enough to be told at each update. As polling updates,
  // the queue would never be empty if every poll did so.
  player.update = [&] { VYR_SetJoystickVirtualAxis(joystick, 0, value = int16_t(value ^ 0x4000)); };
  int events = 0;
  // Ends either when polling finds nothing more or at 10000, the limit that keeps a failing test
  // from running for ever.
  for (VYR_Event event; events < 10000 && VYR_PollEvent(&event);) ++events;
  EXPECT_LT(events, 10000);
  VYR_Quit();
}

// -- Ends --

// What is closed after its end was once read, and freed again.
TEST_F(Joystick, EverythingMayEndInAnyOrder) {
  constexpr uint32_t kPads = VYR_INIT_GAMEPAD, kSticks = VYR_INIT_JOYSTICK;
  using Step = void (*)();
  // Static, because the ends are plain function pointers, for which the functions can't capture
  // anything.
  static VYR_Gamepad *gamepad;
  static VYR_Joystick *joystick;
  static VYR_JoystickID id;
  // Only the gamepads, gamepads and joysticks, the whole library, or just the device.
  constexpr Step kEnds[] = {[] { VYR_QuitSubSystem(kPads); }, [] { VYR_QuitSubSystem(kPads | kSticks); }, VYR_Quit,
                            [] { VYR_DetachVirtualJoystick(id); }};
  // Four starts with four ends each. With 0 nothing is started here, and attaching and opening are
  // still expected to succeed.
  for (uint32_t started : {0u, kSticks, kPads, kPads | kSticks}) {
    for (const Step &end : kEnds) {
      SCOPED_TRACE(testing::Message() << "started " << started << ", end " << &end - kEnds);
      VYR_SetHint("VYR_INVALID_PARAM_CHECKS", "1");
      if (started) ASSERT_TRUE(VYR_Init(started)) << VYR_GetError();
      Player player;
      VYR_VirtualJoystickDesc desc = Describe(&player);
      id = VYR_AttachVirtualJoystick(&desc);
      gamepad = VYR_OpenGamepad(id);
      joystick = VYR_OpenJoystick(id);
      ASSERT_TRUE(gamepad && joystick) << VYR_GetError();
      end();
      // No gamepad has this id, so the search must pass whatever is still in the list of open
      // ones, without touching what has ended.
      EXPECT_FALSE(VYR_GetGamepadFromID(id + 1));
      VYR_CloseGamepad(gamepad);
      // Each handle is closed twice, and after its end at that. Neither may free anything again.
      VYR_CloseGamepad(gamepad);
      VYR_CloseJoystick(joystick);
      VYR_CloseJoystick(joystick);
      VYR_Quit();
      // Exactly one, whether the device was detached, went with its subsystem or was left for the
      // last quit.
      EXPECT_EQ(player.cleanups, 1);
      ASSERT_TRUE(VYR_Init(VYR_INIT_JOYSTICK));
      // A new start finds nothing of the old devices.
      EXPECT_EQ(All().size(), 0u);
      VYR_Quit();
    }
  }
}

// In its own update, in an event watcher, and when asked for something.
TEST_F(Joystick, APadMayEndAllOfThem) {
  for (int when = 0; when < 3; ++when) {
    Start();
    Player player;
    VYR_VirtualJoystickDesc desc = Describe(&player);
    VYR_Gamepad *gamepad = VYR_OpenGamepad(VYR_AttachVirtualJoystick(&desc));
    ASSERT_TRUE(gamepad) << VYR_GetError();
    // Held already, so that the next update brings the press that the watcher waits for when it is
    // its turn.
    VYR_SetJoystickVirtualButton(VYR_GetGamepadJoystick(gamepad), 1, true);
    auto end = [] { VYR_QuitSubSystem(VYR_INIT_GAMEPAD); };
    auto watch = [](void *, VYR_Event *event) {
      if (event->type == VYR_EVENT_GAMEPAD_BUTTON_DOWN) VYR_QuitSubSystem(VYR_INIT_GAMEPAD);
      return true;
    };
    if (when == 0) player.update = end;
    if (when == 1) VYR_AddEventWatch(watch, nullptr);
    // The rumble itself asks the player, so the gamepads end inside this call. The other two ways
    // end in the update below.
    if (when == 2) player.asked = end, VYR_RumbleGamepad(gamepad, 1, 1, 100);
    VYR_UpdateJoysticks();
    // Only the gamepads were started and ended, but the joysticks came with them and must go with
    // them.
    EXPECT_FALSE(VYR_WasInit(VYR_INIT_JOYSTICK));
    VYR_CloseGamepad(gamepad);
    VYR_RemoveEventWatch(watch, nullptr);
    VYR_Quit();
    EXPECT_EQ(player.cleanups, 1);
  }
}

// The library once ended under the callback.
TEST_F(Joystick, APadCantEndTheLibrary) {
  Start();
  Player player;
  VYR_VirtualJoystickDesc desc = Describe(&player);
  VYR_Gamepad *gamepad = VYR_OpenGamepad(VYR_AttachVirtualJoystick(&desc));
  int refused = 0;
  // The error is cleared first, so that a text found after VYR_Quit can only come from it: a quit
  // that was refused.
  auto end = [&refused] { VYR_ClearError(), VYR_Quit(), refused += *VYR_GetError() != 0; };
  player.update = player.asked = end;
  VYR_UpdateJoysticks();
  VYR_RumbleGamepad(gamepad, 1, 1, 100);
  // One from the update and one from the rumble.
  EXPECT_EQ(refused, 2);
  EXPECT_TRUE(VYR_GamepadConnected(gamepad));
  // Without callbacks nothing stands in the way of the quit that follows, which has to succeed.
  player.update = player.asked = nullptr;
  VYR_Quit();
  EXPECT_FALSE(VYR_WasInit(0));
  EXPECT_EQ(player.cleanups, 1);
}

// At the end of all, its rumble once reached a pad that had been closed before.
TEST_F(Joystick, APadMayPassItsRumbleOn) {
  VYR_SetHint("VYR_INVALID_PARAM_CHECKS", "1");  // as with video
  Start();
  Player near, far;
  VYR_VirtualJoystickDesc descriptions[] = {Describe(&near), Describe(&far)};
  VYR_Gamepad *pads[2];
  for (int i = 0; i < 2; ++i) pads[i] = VYR_OpenGamepad(VYR_AttachVirtualJoystick(&descriptions[i]));
  // A second hold on the far pad's joystick, which nobody closes. It is thus still there, and
  // rumbling, after the gamepads have been closed by the quit.
  VYR_OpenJoystick(VYR_GetGamepadID(pads[1]));  // rumbles on when the gamepads end
  // Hands on the strength that was just stored: 9 makes the near pad rumble with 9, and the 0 at
  // the end is to stop it.
  far.asked = [&] { VYR_RumbleGamepad(pads[0], uint16_t(far.rumble), 0, 60000); };
  VYR_RumbleGamepad(pads[1], 9, 9, 60000);
  EXPECT_EQ(near.rumble, 9);
  // Stopping the far joystick asks its player, who then rumbles a gamepad that may be closed by
  // now. The near pad must be still afterwards in either case.
  VYR_Quit();
  EXPECT_EQ(near.rumble, 0);
}

// Looking for the sensors of this pad once started a subsystem while the joysticks were locked.
TEST_F(Joystick, OpeningPadsBesideStartsHangsNobody) {
  PlugPad(kPad);
  Start();
  VYR_JoystickID id = Only();
  std::atomic<bool> done = false;
  // One thread opens and closes the pad while the other starts and ends subsystems. If they wait
  // for each other's locks the test hangs, rather than failing at an expectation.
  std::thread opener([&] {
    for (int i = 0; i < 3000; ++i) VYR_CloseGamepad(VYR_OpenGamepad(id));
    done = true;
  });
  while (!done) {
    EXPECT_TRUE(VYR_InitSubSystem(VYR_INIT_SENSOR | VYR_INIT_GAMEPAD));
    // Takes back only what this loop started. The gamepads of Start go on, so the id stays good
    // for the other thread.
    VYR_QuitSubSystem(VYR_INIT_SENSOR | VYR_INIT_GAMEPAD);
  }
  opener.join();
}

TEST_F(Joystick, RefusesMoreThanEventsCanNumber) {
  Start();
  Player player;
  VYR_VirtualJoystickDesc desc = Describe(&player);
  desc.nbuttons = 256;
  EXPECT_EQ(VYR_AttachVirtualJoystick(&desc), 0u);
  // The greatest count that is accepted; one more is refused above.
  desc.nbuttons = 255;
  EXPECT_TRUE(VYR_DetachVirtualJoystick(VYR_AttachVirtualJoystick(&desc)));  // the player goes before the library does
}

// Devices that detach themselves in their callback, and watchers that close what is being updated.
TEST_F(Joystick, CallbacksMayTakeTheDeviceAway) {
  Start();
  std::atomic<int> rounds = 0;
  std::vector<std::thread> threads;
  // Three threads of 60 rounds make the 180 for which the main thread polls. It updates their
  // devices all the while.
  for (int i = 0; i < 3; ++i) {
    threads.emplace_back([&rounds] {
      for (int round = 0; round < 60; ++round, ++rounds) {
        // A new player for each round. It may go at the end only because the device has been
        // detached by then, which the count of cleanups confirms.
        Player player;
        VYR_VirtualJoystickDesc desc = Describe(&player);
        VYR_JoystickID id = VYR_AttachVirtualJoystick(&desc);
        VYR_Gamepad *gamepad = VYR_OpenGamepad(id);
        ASSERT_TRUE(gamepad) << VYR_GetError();
        // The function is replaced under the lock, as another thread could be calling it at this
        // moment.
        VYR_LockJoysticks();  // other threads update it, too
        // Presses a button and then detaches the very device that is being updated. The id is
        // copied and the gamepad is referred to, which holds as the round waits until it is
        // disconnected.
        player.update = [&, id] {
          VYR_SetJoystickVirtualButton(VYR_GetGamepadJoystick(gamepad), 1, true);
          VYR_DetachVirtualJoystick(id);
        };
        VYR_UnlockJoysticks();
        while (VYR_GamepadConnected(gamepad)) VYR_UpdateGamepads();
        VYR_CloseGamepad(gamepad);
        EXPECT_EQ(player.cleanups, 1);
      }
    });
  }
  while (rounds < 180) TakeEvents();
  for (std::thread &thread : threads) thread.join();
}

// Its guide button was just let go, which isn't told at once; and the watcher that hears of it closes the pad.
TEST_F(Joystick, APadGoesWithoutHeldButtons) {
  Start();
  Player player;
  VYR_VirtualJoystickDesc desc = Describe(&player);
  VYR_JoystickID id = VYR_AttachVirtualJoystick(&desc);
  VYR_Gamepad *gamepad = VYR_OpenGamepad(id);
  ASSERT_TRUE(gamepad) << VYR_GetError();
  EXPECT_TRUE(VYR_ReloadGamepadMappings());
  EXPECT_EQ(TakeEvents(), (Strings{"joystick added", "added", "remapped"}));  // no file knows it, but its driver does
  // Pressed and let go within a moment. The release of the guide button is held back for a while,
  // so it is still due when the device goes.
  for (bool down : {true, false}) {
    VYR_SetJoystickVirtualButton(VYR_GetGamepadJoystick(gamepad), 5, down);
    VYR_UpdateGamepads();
  }
  auto close = [](void *, VYR_Event *event) {
    // Gives null once the gamepad is closed, so the watcher doesn't close it a second time when
    // "removed" follows "up 5".
    VYR_Gamepad *open = VYR_GetGamepadFromID(event->device.which);
    if (open && (event->type == VYR_EVENT_GAMEPAD_BUTTON_UP || event->type == VYR_EVENT_GAMEPAD_REMOVED))
      VYR_CloseGamepad(open);
    return true;
  };
  VYR_AddEventWatch(close, nullptr);
  VYR_DetachVirtualJoystick(id);
  // "down 5" was still in the queue. The release is told at the latest when the pad goes, and the
  // rest follows although the watcher closed the gamepad in between.
  EXPECT_EQ(TakeEvents(), (Strings{"down 5", "up 5", "removed", "joystick removed"}));
  EXPECT_FALSE(VYR_GetGamepadFromID(id));
  // Two more are left open and attached, for VYR_Quit to end them under the same watcher. With the
  // first that makes three cleanups.
  for (int i = 0; i < 2; ++i) VYR_OpenGamepad(VYR_AttachVirtualJoystick(&desc));
  VYR_Quit();
  EXPECT_EQ(player.cleanups, 3);
}

TEST_F(Joystick, NothingIsHapticAndNothingSenses) {
  Start();
  // Not 0, so that the check below shows that the count was written.
  int count = 9;
  VYR_FreeMemory(VYR_GetHaptics(&count));
  EXPECT_EQ(count, 0);
  EXPECT_FALSE(VYR_OpenHaptic(1));
  EXPECT_STREQ(VYR_GetError(), "Haptic device 1 not found");
  EXPECT_FALSE(VYR_OpenHapticFromMouse());
  EXPECT_STREQ(VYR_GetError(), "Haptic: Mouse isn't a haptic device.");
  VYR_FreeMemory(VYR_GetSensors(&count));
  EXPECT_EQ(count, 0);
  EXPECT_FALSE(VYR_OpenSensor(1));
  EXPECT_STREQ(VYR_GetError(), "Sensor 1 not found");
  EXPECT_EQ(VYR_GetSensorType(nullptr), VYR_SENSOR_INVALID);
}

TEST_F(Joystick, LackOfMemory) {
  PlugPad(kPad);
  // The function answers true only if each step worked, and may stop at any of them. Nothing may
  // crash on the way, whichever step found no memory.
  SweepAllocations([] {
    if (!VYR_Init(VYR_INIT_GAMEPAD)) return false;
    // New the first time and replaced the second. A mapping that outlived an earlier run would
    // make the first answer 0 and the run a failure.
    if (VYR_AddGamepadMapping(kPadMapping) != 1 || VYR_AddGamepadMapping(kPadMapping) != 0) return false;
    VYR_JoystickID id = Only();
    VYR_Gamepad *gamepad = id ? VYR_OpenGamepad(id) : nullptr;
    // Closed before the result is looked at, so that no way out leaves it open.
    if (gamepad) VYR_CloseGamepad(gamepad);
    if (!gamepad) return false;
    Player player;
    VYR_VirtualJoystickDesc desc = Describe(&player);
    // If attaching fails, its 0 goes to the detaching call, which is to refuse it. Either way the
    // device is gone before the player is.
    bool attached = VYR_DetachVirtualJoystick(VYR_AttachVirtualJoystick(&desc));
    // Holds also when attaching ran out of memory: Cleanup is called once, neither forgotten nor
    // repeated.
    EXPECT_EQ(player.cleanups, 1);
    return attached;
  });
}
}  // namespace
