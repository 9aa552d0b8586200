// The machine's own game devices and batteries, through the whole library, with a kernel that stands in for the real
// one.
#include <control.h>
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <cstdlib>
#include <iterator>
#include <vector>

#include "event_devices.h"

namespace {
using Device = std::shared_ptr<EventDevice>;

// Both ends belong to it: BTN_DPAD_UP to BTN_DPAD_RIGHT are four keys.
std::set<int> Keys(int first, int last) {
  std::set<int> keys;
  while (first <= last) keys.insert(first++);
  return keys;
}
std::set<int> With(std::set<int> keys, const std::set<int> &more) {
  keys.insert(more.begin(), more.end());
  return keys;
}

// All rest at 0, which is the middle of a stick or hat but the lower end of a trigger.
constexpr AxisRange kStick = {-32768, 32767, 0}, kTrigger = {0, 255, 0}, kHat = {-1, 1, 0};
// The set sorts the keys by code, and the tests expect the buttons in that order: BTN_SOUTH is
// button 0.
const std::set<int> kPadKeys = {BTN_SOUTH,  BTN_EAST,  BTN_NORTH, BTN_WEST,   BTN_TL,    BTN_TR,
                                BTN_SELECT, BTN_START, BTN_MODE,  BTN_THUMBL, BTN_THUMBR};
const std::set<int> kCross = Keys(BTN_DPAD_UP, BTN_DPAD_RIGHT);
const EventDevice kPad = {"Pad",
                          0x1234,
                          0x0001,
                          kPadKeys,
                          {{ABS_X, kStick}, {ABS_Y, kStick}, {ABS_Z, kTrigger}, {ABS_HAT0X, kHat}, {ABS_HAT0Y, kHat}},
                          true};

class KernelPads : public testing::Test {
 protected:
  // The kernel stays until the end, also when the tests are repeated, as the watch for new devices does.
  static void SetUpTestSuite() {
    if (kernel) return;
    std::string folder = testing::TempDir() + "kernelXXXXXX";
    root = mkdtemp(folder.data());
    kernel = new EventDevices(root);
    // Registered after root was made, so it runs before root is destroyed.
    atexit([] { std::filesystem::remove_all(root); });
  }

  void TearDown() override {
    // Comes first, since the function may refer to variables of the test, which are gone by now,
    // while VYR_Quit may still call the kernel.
    kernel->meanwhile = nullptr;
    VYR_Quit();
    EXPECT_EQ(kernel->CountOpenFiles(), 0u) << "somebody keeps the devices awake";
    for (const Device &device : plugged) kernel->Unplug(device);
    StopFailures();
  }

  Device Plug(const EventDevice &device, bool listed = true) {
    return plugged.emplace_back(kernel->Plug(device, listed));
  }
  void Unplug(const Device &device) {
    // Off the list first, or TearDown would unplug it a second time, and NumberOf can't find a
    // device that is gone. Pass a variable of your own, not an element of plugged, as std::erase
    // moves those.
    std::erase(plugged, device);
    kernel->Unplug(device);
  }
  // The only joystick, open; null when there is none.
  static VYR_Joystick *Open() {
    int count = 0;
    VYR_JoystickID *ids = VYR_GetJoysticks(&count);
    // Two or more give null as well, so a device that shows up twice fails the test.
    VYR_Joystick *joystick = count == 1 ? VYR_OpenJoystick(ids[0]) : nullptr;
    VYR_FreeMemory(ids);
    return joystick;
  }
  // News of devices come by a thread.
  template <class Condition>
  static bool Happens(Condition condition) {
    // Waits for at most 2000 times 5 ms, so about 10 seconds. The condition is asked once more at
    // the end, so it has to bear repetition.
    for (int i = 0; i < 2000 && !condition(); ++i) VYR_Delay(5), VYR_UpdateJoysticks();
    return condition();
  }
  static int Count() {
    int count = 0;
    VYR_FreeMemory(VYR_GetJoysticks(&count));
    return count;
  }

  static inline std::filesystem::path root;
  static inline EventDevices *kernel;
  std::vector<Device> plugged;
};

// The first test, since the watch begins with the first start. Once a user without any left heard of no new devices.
TEST_F(KernelPads, ComeAndGoWithoutAWatchToo) {
  // This lasts until StopFailures at the end of the first round, so the pad has to be noticed
  // under both conditions.
  FailCalls("inotify_add_watch", 1000);
  ASSERT_TRUE(VYR_Init(VYR_INIT_JOYSTICK));
  for (int round = 0; round < 2; ++round) {
    Device pad = Plug(kPad);
    EXPECT_TRUE(Happens([] { return Count() == 1; }));
    Unplug(pad);
    EXPECT_TRUE(Happens([] { return Count() == 0; }));
    StopFailures();
  }
}

// The kernel forgets that an effect plays when its strengths change: a stop behind that once did nothing.
TEST_F(KernelPads, RumbleEnds) {
  Device pad = Plug(kPad);
  ASSERT_TRUE(VYR_Init(VYR_INIT_JOYSTICK));
  VYR_Joystick *joystick = Open();
  ASSERT_TRUE(joystick) << VYR_GetError();
  auto motors = [&] { return std::pair(pad->motors.strong, pad->motors.weak); };
  using Strengths = std::pair<int, int>;

  EXPECT_TRUE(VYR_RumbleJoystick(joystick, 0xFFFF, 0x8000, 60000));
  EXPECT_EQ(motors(), Strengths(0xFFFF, 0x8000));
  pad->motors.Pass(1000);
  // No time passes before the check. An upload alone would leave the motors at 0xFFFF and 0x8000,
  // and the stop below would then do nothing, so the effect has to be played again after the
  // change.
  EXPECT_TRUE(VYR_RumbleJoystick(joystick, 0, 0x4000, 60000));
  EXPECT_EQ(motors(), Strengths(0, 0x4000));
  EXPECT_TRUE(VYR_RumbleJoystick(joystick, 0, 0, 0));
  EXPECT_EQ(motors(), Strengths(0, 0));

  EXPECT_TRUE(VYR_RumbleJoystick(joystick, 0xFFFF, 0xFFFF, 60000));
  // The library isn't called in these 3 seconds. The motors have to fall still by themselves, so
  // what the kernel was given may last 3000 ms at most, whatever the 60000 asked for.
  pad->motors.Pass(3000);  // the program hangs
  EXPECT_EQ(motors(), Strengths(0, 0));
  EXPECT_TRUE(VYR_RumbleJoystick(joystick, 1, 1, 60000));
  EXPECT_TRUE(VYR_RumbleJoystick(joystick, 0xFFFF, 0xFFFF, 60000));
  EXPECT_EQ(motors(), Strengths(0xFFFF, 0xFFFF));
  VYR_CloseJoystick(joystick);
  EXPECT_EQ(motors(), Strengths(0, 0));
  joystick = Open();
  EXPECT_TRUE(VYR_RumbleJoystick(joystick, 0xFFFF, 0xFFFF, 60000));
  // The joystick is still open here, and quitting has to stop its motors as closing did.
  VYR_Quit();
  EXPECT_EQ(motors(), Strengths(0, 0));
}

// sticks counts the axes that aren't part of a hat, triggers too: Pad has five axes, of which two
// make its hat and three remain.
struct DeviceCase {
  const char *name;
  std::set<int> keys;
  std::map<int, AxisRange> axes;
  int buttons, hats, sticks;  // -1: no game device
};

TEST_F(KernelPads, AllKindsOfDevicesAreThere) {
  // Keys and buttons needn't match in number. Cross of keys has 17 keys: four make the hat and 13
  // are buttons. Wireless has 17 for 15 buttons, so some must share one. In Sticks as hats the hat
  // comes from the keys, and all four axes count as sticks, since their ranges are not those of a
  // hat.
  const DeviceCase cases[] = {
      {"Pad", kPadKeys, kPad.axes, 11, 1, 3},
      {"Cross of keys", With(With(kPadKeys, kCross), {BTN_TL2, BTN_TR2}), {{ABS_X, kStick}, {ABS_Y, kStick}}, 13, 1, 2},
      {"Wireless",
       With(Keys(BTN_SOUTH, BTN_THUMBR), {KEY_BACK, KEY_HOMEPAGE}),
       {{ABS_X, kStick}, {ABS_Y, kStick}, {ABS_GAS, kTrigger}, {ABS_BRAKE, kTrigger}},
       15,
       0,
       4},
      {"Only a hat", Keys(BTN_TRIGGER, BTN_TOP2), {{ABS_HAT0X, kHat}, {ABS_HAT0Y, kHat}}, 5, 1, 0},
      {"Right half", {BTN_SOUTH, BTN_EAST, BTN_MODE}, {{ABS_RX, kStick}, {ABS_RY, kStick}}, 3, 0, 2},
      {"Button box", Keys(BTN_TRIGGER, BTN_BASE6), {}, 12, 0, 0},
      {"One large button", {BTN_TRIGGER}, {}, 1, 0, 0},
      {"Special keys of a laptop", {KEY_MUTE, KEY_SLEEP, BTN_TRIGGER_HAPPY}, {}, -1, 0, 0},
      {"Keyboard with a touchpad", {KEY_A, BTN_LEFT, BTN_1, BTN_SOUTH}, {{ABS_X, kStick}, {ABS_Y, kStick}}, -1, 0, 0},
      {"Wheel", {BTN_TRIGGER}, {{ABS_X, kStick}, {ABS_Z, kTrigger}, {ABS_RZ, kTrigger}}, 1, 0, 3},
      {"Pedals", {}, {{ABS_GAS, kTrigger}, {ABS_BRAKE, kTrigger}}, 0, 0, 2},
      {"Rudder", {}, {{ABS_X, kTrigger}, {ABS_Y, kTrigger}, {ABS_RZ, kTrigger}}, 0, 0, 3},
      {"Two hats",
       {BTN_TRIGGER},
       {{ABS_X, kStick}, {ABS_Y, kStick}, {ABS_HAT0X, kHat}, {ABS_HAT0Y, kHat}, {ABS_HAT1X, kHat}, {ABS_HAT1Y, kHat}},
       1,
       2,
       2},
      {"Sticks as hats",
       With({BTN_SOUTH}, kCross),
       {{ABS_HAT0X, kStick}, {ABS_HAT0Y, kStick}, {ABS_HAT2X, kTrigger}, {ABS_HAT2Y, kTrigger}},
       1,
       1,
       4},
      {"Drawing tablet", {BTN_0, BTN_1, BTN_SOUTH, BTN_STYLUS}, {{ABS_X, {0, 1, 0}}, {ABS_Y, {0, 1, 0}}}, -1, 0, 0},
      {"Many buttons on a wire", Keys(BTN_LEFT, BTN_TOP2), {}, -1, 0, 0},
      {"Motion", {}, {{ABS_X, kStick}, {ABS_Y, kStick}, {ABS_RX, kStick}, {ABS_RZ, kStick}}, -1, 0, 0},
      {"Touchpad", {BTN_LEFT, BTN_TOUCH}, {{ABS_X, {0, 1919, 0}}, {ABS_Y, {0, 941, 0}}}, -1, 0, 0},
  };
  // Each case runs twice, first without /sys and then with it: 6 and 7 are both case 3.
  for (size_t i = 0; i < 2 * std::size(cases); ++i) {
    const DeviceCase &test = cases[i / 2];
    const bool listed = i % 2;  // containers may have no /sys
    SCOPED_TRACE(test.name);
    Device device = Plug({test.name, 1, 2, test.keys, test.axes}, listed);
    ASSERT_TRUE(VYR_Init(VYR_INIT_JOYSTICK));
    VYR_Joystick *joystick = Open();
    EXPECT_EQ(joystick != nullptr, test.buttons >= 0);
    // With /sys the capabilities can be read without opening, so what is no game device has to
    // stay closed. The others are opened once in all, which leaves no second time for
    // VYR_OpenJoystick.
    if (listed) EXPECT_EQ(device->opens, test.buttons >= 0) << "each takes time";
    if (joystick) {
      EXPECT_EQ(VYR_GetNumJoystickButtons(joystick), test.buttons);
      EXPECT_EQ(VYR_GetNumJoystickHats(joystick), test.hats);
      EXPECT_EQ(VYR_GetNumJoystickAxes(joystick), test.sticks);
      // Each of its keys arrives somewhere.
      for (int key : test.keys) {
        kernel->Press(device, key, true);
        VYR_UpdateJoysticks();
        // A key of the cross turns the hat and presses no button, so the hat's position counts
        // too.
        int held = VYR_GetNumJoystickHats(joystick) ? VYR_GetJoystickHat(joystick, 0) : 0;
        for (int i = 0; i < VYR_GetNumJoystickButtons(joystick); ++i) held += VYR_GetJoystickButton(joystick, i);
        EXPECT_TRUE(held) << key;
        // Released before the next key is pressed, so that held can stem from one key alone.
        kernel->Press(device, key, false);
      }
    }
    VYR_Quit();
    Unplug(device);
  }
}

TEST_F(KernelPads, AnAxisThatCantMoveRests) {
  EventDevice device = kPad;
  // Low equals high, so there is no range to scale by. The axis has to read as 0 although its
  // value is 255.
  device.axes[ABS_Z] = {255, 255, 255};
  Plug(device);
  ASSERT_TRUE(VYR_Init(VYR_INIT_JOYSTICK));
  EXPECT_EQ(VYR_GetJoystickAxis(Open(), 2), 0);
}

// While the program pauses, the kernel's queue overflows. What it had read before that was once applied last.
TEST_F(KernelPads, NothingSticksAfterAPause) {
  Device pad = Plug(kPad);
  ASSERT_TRUE(VYR_Init(VYR_INIT_JOYSTICK));
  VYR_Joystick *joystick = Open();
  ASSERT_TRUE(joystick) << VYR_GetError();
  uint32_t seed = 1;
  auto next = [&seed](uint32_t limit) {
    // The fixed seed gives the same numbers in each run. The product wraps at 32 bits, and the
    // lowest 8 are dropped below, as they repeat after few steps in such a generator.
    seed = seed * 1664525 + 1013904223;
    return (seed >> 8) % limit;
  };
  const std::vector<int> keys(kPadKeys.begin(), kPadKeys.end());
  auto use = [&](uint32_t times) {
    for (uint32_t i = 0; i < times; ++i) {
      kernel->Press(pad, keys[next(uint32_t(keys.size()))], next(2));
      if (!next(3)) kernel->Move(pad, ABS_X, int(next(65536)) - 32768);
    }
  };
  for (int round = 0; round < 2000; ++round) {
    // Up to 79 goes, so some rounds stay within the queue and others pass the 32 changes at which
    // it overflows.
    use(next(80));
    // About one call in eight finds up to 49 more goes. Keys and sticks so change in the midst of
    // an update, for instance between reading the queue and asking for the state.
    kernel->meanwhile = [&] { use(next(8) ? 0 : next(50)); };
    VYR_UpdateJoysticks();
    kernel->meanwhile = nullptr;
    // The kernel holds still during this update, so afterwards the library has to agree with the
    // device.
    VYR_UpdateJoysticks();
    for (size_t i = 0; i < keys.size(); ++i)
      ASSERT_EQ(VYR_GetJoystickButton(joystick, int(i)), bool(pad->down.count(keys[i]))) << round << ", button " << i;
    ASSERT_NEAR(VYR_GetJoystickAxis(joystick, 0), pad->axes[ABS_X].value, 1700) << round;  // small steps aren't told
  }
}

TEST_F(KernelPads, AnEndIsNoticedWhileTheFileStays) {
  Device pad = Plug(kPad);
  ASSERT_TRUE(VYR_Init(VYR_INIT_JOYSTICK));
  VYR_Joystick *joystick = Open();
  ASSERT_TRUE(joystick) << VYR_GetError();
  // Goes past the fixture's Unplug, so that the pad stays in plugged and TearDown removes its
  // node.
  kernel->Unplug(pad, true);
  EXPECT_TRUE(Happens([&] { return !VYR_JoystickConnected(joystick); }));
  EXPECT_EQ(Count(), 0);
}

TEST_F(KernelPads, RightsMayComeLater) {
  Device pad = Plug(kPad);
  kernel->SetRights(pad, false, false);
  ASSERT_TRUE(VYR_Init(VYR_INIT_JOYSTICK));
  EXPECT_EQ(Count(), 0);
  // Reading is enough for the joystick to appear. Its motors need a file that was opened for
  // writing, so the first rumble fails.
  kernel->SetRights(pad, true, false);
  ASSERT_TRUE(Happens([] { return Count() == 1; }));
  VYR_Joystick *joystick = Open();
  EXPECT_FALSE(VYR_RumbleJoystick(joystick, 0xFFFF, 0xFFFF, 60000));
  // Pressed while the device is open for reading only. To rumble, the library has to open it anew,
  // and the queue of that new file knows nothing of this key. It has to be held all the same.
  kernel->Press(pad, BTN_SOUTH, true);
  kernel->SetRights(pad, true, true);
  EXPECT_TRUE(VYR_RumbleJoystick(joystick, 0xFFFF, 0xFFFF, 60000));
  EXPECT_EQ(pad->motors.strong, 0xFFFF);
  VYR_UpdateJoysticks();
  EXPECT_TRUE(VYR_GetJoystickButton(joystick, 0));
}

// -- Batteries --

struct BatteryFolder {
  // The folder lasts as long as this object. Parents that had to be made for it stay.
  explicit BatteryFolder(const std::filesystem::path &folder) : folder(folder) {
    std::filesystem::create_directories(folder);
  }
  ~BatteryFolder() { std::filesystem::remove_all(folder); }
  void Write(const char *name, const std::string &text) const { std::ofstream(folder / name) << text << "\n"; }
  const std::filesystem::path folder;
};

TEST_F(KernelPads, AWirelessPadTellsItsCharge) {
  Device pad = Plug(kPad);
  // The pad's own number in the path ties the battery to it. No status is written, so a capacity
  // alone has to count as running on battery.
  BatteryFolder battery(root / ("sys/class/input/event" + std::to_string(kernel->NumberOf(pad))) /
                        "device/device/power_supply/pad");
  battery.Write("capacity", "55");
  ASSERT_TRUE(VYR_Init(VYR_INIT_JOYSTICK));
  VYR_Joystick *joystick = Open();
  int percent = -1;
  EXPECT_TRUE(Happens([&] { return VYR_GetJoystickPowerInfo(joystick, &percent) == VYR_POWERSTATE_ON_BATTERY; }));
  EXPECT_EQ(percent, 55);
}

TEST_F(KernelPads, ThePowerStateIsThePlugs) {
  struct Case {
    const char *status;
    int charge;
    VYR_PowerState state;
    int percent;
  };
  const BatteryFolder battery(root / "sys/class/power_supply/BAT0"), plug(root / "sys/class/power_supply/AC");
  plug.Write("type", "Mains");
  battery.Write("type", "Battery");
  battery.Write("energy_full", "50000000");
  // Unknown comes twice and follows the plug, and Not charging on the mains counts as charging. 40
  // of 50 million are 80 percent; Full gives 100, though 49 of 50 would be 98.
  for (const Case &test : {Case{"Discharging", 40, VYR_POWERSTATE_ON_BATTERY, 80},
                           {"Unknown", 40, VYR_POWERSTATE_ON_BATTERY, 80},
                           {"Charging", 40, VYR_POWERSTATE_CHARGING, 80},
                           {"Not charging", 40, VYR_POWERSTATE_CHARGING, 80},
                           {"Unknown", 40, VYR_POWERSTATE_CHARGING, 80},
                           {"Full", 49, VYR_POWERSTATE_CHARGED, 100}}) {
    battery.Write("status", test.status);
    plug.Write("online", test.state == VYR_POWERSTATE_ON_BATTERY ? "0" : "1");
    battery.Write("energy_now", std::to_string(test.charge * 1'000'000));
    int percent = -1;
    EXPECT_EQ(VYR_GetPowerInfo(nullptr, &percent), test.state) << test.status;
    EXPECT_EQ(percent, test.percent) << test.status;
  }
  // Of two batteries one rests while the other is used.
  const BatteryFolder second(root / "sys/class/power_supply/BAT1");
  // A negative power_now counts by its size: 20 million at 10 million an hour last 2 hours, so
  // 7200 seconds. The resting battery still holds 49 million from the last case; with those added
  // it would be 24840.
  for (auto [name, value] : {std::pair("type", "Battery"),
                             {"status", "Discharging"},
                             {"energy_full", "50000000"},
                             {"energy_now", "20000000"},
                             {"power_now", "-10000000"}})
    second.Write(name, value);
  battery.Write("status", "Not charging");
  plug.Write("online", "0");
  int seconds = 0;
  EXPECT_EQ(VYR_GetPowerInfo(&seconds, nullptr), VYR_POWERSTATE_ON_BATTERY);
  EXPECT_EQ(seconds, 7200);
}
}  // namespace
