// Joysticks as drivers and the gamepad layer see them. All of it runs with the joysticks locked.
#pragma once
#include <vyr3/gamepad.h>
#include <vyr3/memory.h>

#include <utility>

#include "core/objects.h"

struct JoystickAxis {
  int16_t initial_value, value;
  int16_t zero;            // where it rests
  bool has_initial_value;  // it has told where it is
  bool has_second_value;
  bool sent_initial_value;  // it has moved, so that events tell of it
};
struct JoystickBall {
  int dx, dy;  // since the application last asked
};
struct TouchpadFinger {
  bool down;
  float x, y, pressure;
};
struct JoystickTouchpad {
  int nfingers;
  TouchpadFinger *fingers;
};
struct JoystickSensor {
  VYR_SensorType type;
  bool enabled;
  float rate;
  float data[3];
};
// What is going on until a time in milliseconds. Drivers let it run out by themselves: now and then it is sent again.
struct JoystickRumble {
  uint16_t first, second;
  uint64_t expiration, resend;  // 0: none
};

// A new joystick is all 0. The driver's open sets the counts, adds touchpads and sensors, and fills hwdata.
struct VYR_Joystick {
  VYR_JoystickID instance_id;
  char *name, *path, *serial;
  VYR_GUID guid;
  uint16_t firmware_version;
  uint64_t steam_handle;   // of the launcher's slot that the device is in
  bool swap_face_buttons;  // as that slot wants it
  bool is_virtual;
  int naxes, nballs, nhats, nbuttons;
  JoystickAxis *axes;
  JoystickBall *balls;
  uint8_t *hats;
  bool *buttons;
  int ntouchpads;
  JoystickTouchpad *touchpads;
  int nsensors, nsensors_enabled;  // the second counts those that the driver serves
  JoystickSensor *sensors;
  JoystickRumble rumble, trigger_rumble;
  uint8_t led_red, led_green, led_blue;
  uint64_t led_expiration;
  bool attached;
  int connection_state, power_state, battery_percent;
  bool delayed_guide_button;  // its release waits: see gamepad_events.cpp

  // Sensors of the machine that move with the joystick, and how they lie in it.
  VYR_SensorID accel_sensor, gyro_sensor;
  VYR_Sensor *accel, *gyro;
  float sensor_transform[3][3];

  uint64_t update_complete;  // when something changed that no update-complete event has told yet; 0: nothing
  const struct VYR_JoystickDriver *driver;
  void *hwdata;  // null once the device has gone for good
  VYR_PropertiesID props;
  int ref_count, holds;  // see Hold
  VYR_Joystick *next;
};

// What a device is bound to, element by element, when its driver knows.
struct GamepadMappingItem {
  VYR_GamepadBindingType kind;
  uint8_t number;  // of the button, axis or hat
  uint8_t hat_mask;
  bool inverted, positive_half, negative_half;  // of an axis
};
struct VYR_GamepadMappingItems {
  GamepadMappingItem buttons[VYR_GAMEPAD_BUTTON_COUNT], axes[VYR_GAMEPAD_AXIS_COUNT];
};

// The index counts the driver's devices from 0, and may change when one goes. What a driver can't do, it leaves as it
// is.
struct VYR_JoystickDriver {
  bool (*init)() = [] { return true; };
  int (*get_count)() = [] { return 0; };
  void (*detect)() = [] {};                              // reports what came and went
  uint32_t (*get_detect_signals)() = [] { return 0u; };  // that tell the calling task that there is something to detect
  const char *(*get_device_name)(int index) = [](int) -> const char * { return nullptr; };
  const char *(*get_device_path)(int index) = [](int) -> const char * { return nullptr; };
  int (*get_device_steam_virtual_gamepad_slot)(int index) = [](int) { return -1; };
  int (*get_device_player_index)(int index) = [](int) { return -1; };  // -1: the core chooses
  void (*set_device_player_index)(int index, int player_index) = [](int, int) {};
  VYR_GUID (*get_device_guid)(int index) = [](int) { return VYR_GUID{}; };
  VYR_JoystickID (*get_device_instance_id)(int index) = [](int) { return VYR_JoystickID(0); };
  bool (*open)(VYR_Joystick *joystick, int index) = [](VYR_Joystick *, int) {
    return VYR_SetError("Logic error: No joysticks available");
  };
  bool (*rumble)(VYR_Joystick *, uint16_t low, uint16_t high) = [](VYR_Joystick *, uint16_t, uint16_t) {
    return NotSupported();
  };
  bool (*rumble_triggers)(VYR_Joystick *, uint16_t left, uint16_t right) = [](VYR_Joystick *, uint16_t, uint16_t) {
    return NotSupported();
  };
  bool (*set_led)(VYR_Joystick *, uint8_t red, uint8_t green, uint8_t blue) = [](VYR_Joystick *, uint8_t, uint8_t,
                                                                                 uint8_t) { return NotSupported(); };
  bool (*send_effect)(VYR_Joystick *, const void *data, int size) = [](VYR_Joystick *, const void *, int) {
    return NotSupported();
  };
  bool (*set_sensors_enabled)(VYR_Joystick *, bool enabled) = [](VYR_Joystick *, bool) { return NotSupported(); };
  // Where an axis rests, if that is known before it moves.
  bool (*get_axis_rest)(VYR_Joystick *, int axis, int16_t *rest) = [](VYR_Joystick *, int, int16_t *) { return false; };
  void (*update)(VYR_Joystick *) = [](VYR_Joystick *) {};  // reads the device, and reports what changed
  void (*close)(VYR_Joystick *) = [](VYR_Joystick *) {};
  void (*quit)() = [] {};
  bool (*get_gamepad_mapping)(int index, VYR_GamepadMappingItems *items) = [](int, VYR_GamepadMappingItems *) {
    return false;
  };
};
extern const VYR_JoystickDriver kVirtualJoysticks, kMorphosJoysticks, kNoJoysticksDriver;

// Zeroed room for what a device has of a kind, which may be nothing; false without memory.
template <class T>
bool AllocateArray(T **array, int count) {
  if (count > 0) *array = static_cast<T *>(VYR_AllocateZeroedMemory(size_t(count), sizeof(T)));
  return count <= 0 || *array;
}

// Locks the joysticks for as long as it lives.
class JoystickLock {
 public:
  JoystickLock() { VYR_LockJoysticks(); }
  ~JoystickLock() { VYR_UnlockJoysticks(); }
  JoystickLock(const JoystickLock &) = delete;
};
// The same where waiting could be for ever: for event watchers.
class JoystickLockAttempt {
 public:
  JoystickLockAttempt();
  ~JoystickLockAttempt();
  JoystickLockAttempt(const JoystickLockAttempt &) = delete;
  explicit operator bool() const { return locked_; }

 private:
  bool locked_;
};

// Drops a reference; the last one frees it.
void Release(VYR_Joystick *joystick);
void Release(VYR_Gamepad *gamepad);

// Keeps a joystick, a gamepad or a sensor while in scope, since callbacks of the application and event watchers may
// close it, and end all of them. Of its references, holds counts those that aren't the application's to give back.
template <class Item>
class Hold {
 public:
  explicit Hold(Item *item) { Reset(item); }  // null is fine
  ~Hold() { Reset(nullptr); }
  Hold(const Hold &) = delete;
  Item *Get() const { return item_; }
  void Reset(Item *item) {
    if (item) ++item->ref_count, ++item->holds;
    Item *former = std::exchange(item_, item);
    if (former) --former->holds, Release(former);
  }

 private:
  Item *item_ = nullptr;
};

// Calls work for the item and those behind it in their list.
template <class Item, class Work>
void ForEachOpen(Item *first, Work work) {
  for (Hold<Item> item(first); item.Get(); item.Reset(item.Get()->next)) work(item.Get());
}

// Whether the application still has it open, whatever VYR_INVALID_PARAM_CHECKS says: its end may have come before.
template <class Item>
bool MayClose(const Item *item, VYR_ObjectType type) {
  return VYR_ObjectValid(item, type) && item->ref_count > item->holds;
}

// Closes them for the application, as often as it has opened them. What is in use goes when that ends.
template <class Item>
void CloseAll(Item *first, VYR_ObjectType type) {
  ForEachOpen(first, [type](Item *item) {
    VYR_SetObjectValid(item, type, false);
    item->ref_count = item->holds;
  });
}

bool VYR_InitJoysticks();
void VYR_QuitJoysticks();
void CleanUpJoysticks();  // for the library's end: of what was used without a start
bool JoysticksCallBack();
void VYR_PumpJoysticks();
bool VYR_JoysticksOpened();
uint32_t VYR_GetJoystickSignals();

// -- For drivers: news. Timestamps in nanoseconds; 0: now. False when it is held back while the user is in another
// program: tell it again, as it may last until he comes back. --

void VYR_SendJoystickAdded(VYR_JoystickID id);
void VYR_SendJoystickRemoved(VYR_JoystickID id);
bool VYR_SendJoystickAxis(uint64_t timestamp, VYR_Joystick *joystick, int axis, int16_t value);
void VYR_SendJoystickBall(uint64_t timestamp, VYR_Joystick *joystick, int ball, int16_t xrel, int16_t yrel);
bool VYR_SendJoystickHat(uint64_t timestamp, VYR_Joystick *joystick, int hat, uint8_t value);
bool VYR_SendJoystickButton(uint64_t timestamp, VYR_Joystick *joystick, int button, bool down);
bool VYR_SendJoystickTouchpad(uint64_t timestamp, VYR_Joystick *joystick, int touchpad, int finger, bool down, float x,
                              float y, float pressure);
void VYR_SendJoystickSensor(uint64_t timestamp, VYR_Joystick *joystick, VYR_SensorType type, uint64_t sensor_timestamp,
                            const float *data, int num_values);
void VYR_SendJoystickBatteryUpdated(VYR_Joystick *joystick, int state, int percent);
void VYR_ResetJoystickState(VYR_Joystick *joystick);  // everything goes back to rest

// Only in a driver's open.
void VYR_AddJoystickTouchpad(VYR_Joystick *joystick, int nfingers);
void VYR_AddJoystickSensor(VYR_Joystick *joystick, VYR_SensorType type, float rate);

// -- Inside the core --

// Whatever VYR_INVALID_PARAM_CHECKS says: the application's callbacks are also called while the library ends, and can't
// know which of their joysticks it has closed already.
bool VYR_IsJoystickValid(const VYR_Joystick *joystick);
bool CheckJoystick(const VYR_Joystick *joystick);  // the same, with an error
bool VYR_GetDriverAndJoystickIndex(VYR_JoystickID id, const VYR_JoystickDriver **driver, int *index);
bool IsPlugged(VYR_JoystickID id);
bool VYR_IsJoystickBeingAdded();
void GivePlayerNumber(VYR_JoystickID id);  // the lowest free one, if it has none
void FuseSensors(VYR_Joystick *joystick);
void SeparateSensors(VYR_Joystick *joystick);

// -- Slots into which a game launcher puts controllers, as a file tells --

struct VYR_SteamVirtualGamepadInfo {
  uint64_t handle;
  char *name;  // or null
  uint16_t vendor_id, product_id;
  VYR_GamepadType type;
};
void VYR_InitSteamVirtualGamepadInfo();
bool VYR_UpdateSteamVirtualGamepadInfo();  // true when the file was read anew
void VYR_QuitSteamVirtualGamepadInfo();
const VYR_SteamVirtualGamepadInfo *VYR_GetSteamVirtualGamepadInfo(
    int slot);  // null: nothing is known; until the next update
const VYR_SteamVirtualGamepadInfo *VYR_GetJoystickVirtualGamepadInfoForID(VYR_JoystickID id);

// -- Gamepads --

bool VYR_InitGamepads();
void VYR_QuitGamepads();
void CloseGamepads();
void VYR_SendGamepadAdded(VYR_JoystickID id);
void VYR_SendGamepadRemoved(VYR_JoystickID id);
void VYR_HandleDelayedGuideButton(VYR_Joystick *joystick);
void VYR_SendGamepadSystemSensor(uint64_t timestamp, VYR_SensorID id, uint64_t sensor_timestamp, const float *data,
                                 int num_values);
// Asks the device's driver for a mapping, unless there is one.
void DescribeGamepad(VYR_JoystickID id);
void VYR_LoadGamepadMappings();
void VYR_FreeGamepadMappings();
