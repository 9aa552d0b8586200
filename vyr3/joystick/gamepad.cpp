// Gamepads: open ones, and what they tell. Any thread.
#include <vyr3/events.h>
#include <vyr3/timer.h>

#include <algorithm>
#include <cstring>

#include "base/owner.h"
#include "core/objects.h"
#include "devices_p.h"
#include "frame/opener.h"
#include "gamepad_p.h"

// Keeps the list of open gamepads, each laid over an open joystick with a mapping, and answers
// questions about them. Most calls take the joystick lock, check the handle and pass the question
// on to the joystick; names, types, labels and bindings come from the mapping first. The lock is
// taken again by calls made under it, so it has to nest. Opening the same id twice gives the same
// object with one more reference, and the last close frees it. Added and removed events go out
// only between VYR_InitGamepads and VYR_QuitGamepads, which also create and destroy the cache of
// names.
struct GamepadState {
  bool initialized = false;
  VYR_Gamepad *gamepads = nullptr;  // the open ones, the newest first
  // Lets a gamepad still be named when its mapping can no longer be found, for instance after it
  // was unplugged.
  NameCache names;
  VYR_HashTable *is_gamepad = nullptr;  // by id: whether it is one, also after it has gone
};
static PerOpener<GamepadState> state;

// Needs the joystick lock. The gamepad is checked before its joystick is read from it, so a stale
// handle isn't followed.
bool CheckGamepad(const VYR_Gamepad *gamepad) {
  return (VYR_ObjectValid(gamepad, VYR_OBJECT_GAMEPAD) && VYR_IsJoystickValid(gamepad->joystick)) ||
         InvalidParameter("gamepad");
}

// -- Devices --

void NoteGamepad(VYR_JoystickID id, bool is_gamepad) {
  if (!state->is_gamepad)
    state->is_gamepad = VYR_CreateHashTable(0, false, VYR_HashID, VYR_KeyMatchID, nullptr, nullptr);
  // If the table couldn't be made nothing is noted, and VYR_IsGamepad works out the answer afresh
  // each time.
  if (state->is_gamepad) VYR_InsertIntoHashTable(state->is_gamepad, HashNumber(id), HashNumber(is_gamepad), true);
}
void ForgetGamepads() {
  VYR_DestroyHashTable(state->is_gamepad);
  // The next NoteGamepad makes a new table; until then VYR_IsGamepad goes by the mappings.
  state->is_gamepad = nullptr;
}

bool VYR_IsGamepad(VYR_JoystickID id) {
  JoystickLock lock;
  const void *known;
  // The pointer itself holds the answer, so null means "not a gamepad". Whether anything was noted
  // is told by the result of the search alone.
  if (state->is_gamepad && VYR_FindInHashTable(state->is_gamepad, HashNumber(id), &known)) return known;
  if (!IsPlugged(id)) return false;  // it may still come
  // Having a mapping is what makes a joystick a gamepad.
  bool is_gamepad = VYR_GetMappingForJoystickID(id, true);
  NoteGamepad(id, is_gamepad);
  return is_gamepad;
}

VYR_JoystickID *VYR_GetGamepads(int *count) {
  JoystickLock lock;
  int joysticks, kept = 0;
  // Set first, so that the count is 0 when null is returned as well.
  if (count) *count = 0;
  VYR_JoystickID *ids = VYR_GetJoysticks(&joysticks);
  if (!ids) return nullptr;
  for (int i = 0; i < joysticks; ++i) {
    // The list is filtered in place, as kept never passes i: joysticks 3, 5 and 8, of which 5 is
    // no gamepad, leave 3, 8 and the closing 0. The caller frees it.
    if (VYR_IsGamepad(ids[i])) ids[kept++] = ids[i];
  }
  ids[kept] = 0;
  if (count) *count = kept;
  return ids;
}
bool VYR_HasGamepad() {
  int count;
  OwnedMemory<VYR_JoystickID> ids(VYR_GetGamepads(&count));
  return count;
}

const char *VYR_GetCachedGamepadName(VYR_JoystickID id) {
  VYR_GamepadMappingEntry *entry = VYR_GetMappingForJoystickID(id, true);
  const char *name = nullptr;
  // "*" in a mapping stands for the joystick's own name.
  if (entry) name = strcmp(entry->name, "*") ? entry->name : VYR_GetJoystickNameForID(id);
  if (name && state->names.table) state->names.Keep(id, name);
  // Reached without a mapping, or when the joystick has no name; then the one kept earlier has to
  // do.
  if (!name) name = state->names.Find(id);
  if (!name) VYR_SetError("Gamepad %u not found", id);
  return VYR_GetPersistentString(name);
}
const char *VYR_GetGamepadNameForID(VYR_JoystickID id) {
  JoystickLock lock;
  return VYR_GetCachedGamepadName(id);
}

// These pass the id straight on and don't check that it belongs to a gamepad, so other joysticks
// are answered for too.
const char *VYR_GetGamepadPathForID(VYR_JoystickID id) { return VYR_GetJoystickPathForID(id); }
int VYR_GetGamepadPlayerIndexForID(VYR_JoystickID id) { return VYR_GetJoystickPlayerIndexForID(id); }
VYR_GUID VYR_GetGamepadGUIDForID(VYR_JoystickID id) { return VYR_GetJoystickGUIDForID(id); }
uint16_t VYR_GetGamepadVendorForID(VYR_JoystickID id) { return VYR_GetJoystickVendorForID(id); }
uint16_t VYR_GetGamepadProductForID(VYR_JoystickID id) { return VYR_GetJoystickProductForID(id); }
uint16_t VYR_GetGamepadProductVersionForID(VYR_JoystickID id) { return VYR_GetJoystickProductVersionForID(id); }

VYR_GamepadType VYR_GetRealGamepadTypeForID(VYR_JoystickID id) {
  JoystickLock lock;
  // A virtual gamepad's slot knows the real type, so it goes before a guess from the GUID.
  if (auto slot = VYR_GetJoystickVirtualGamepadInfoForID(id)) return slot->type;
  return VYR_GetGamepadTypeFromGUID(VYR_GetJoystickGUIDForID(id), VYR_GetJoystickNameForID(id));
}
VYR_GamepadType VYR_GetGamepadTypeForID(VYR_JoystickID id) {
  JoystickLock lock;
  VYR_GamepadMappingEntry *entry = VYR_GetMappingForJoystickID(id, true);
  std::string_view type = entry ? FieldOf(entry->body, "type:") : std::string_view();
  char name[16] = "";
  // The field is a view without a terminator, hence the copy; a text longer than 15 characters is
  // cut off.
  name[type.copy(name, sizeof name - 1)] = 0;
  VYR_GamepadType known = VYR_GetGamepadTypeFromString(name);
  // A type written in the mapping wins. Only if it is missing or not known is the device itself
  // asked.
  return known ? known : VYR_GetRealGamepadTypeForID(id);
}

// -- Opening --

VYR_Gamepad *VYR_GetGamepadFromID(VYR_JoystickID id) {
  JoystickLock lock;
  VYR_Gamepad *gamepad = state->gamepads;
  while (gamepad && gamepad->joystick->instance_id != id) gamepad = gamepad->next;
  return gamepad;
}
VYR_Gamepad *VYR_GetGamepadFromPlayerIndex(int player_index) {
  JoystickLock lock;
  VYR_Joystick *joystick = VYR_GetJoystickFromPlayerIndex(player_index);
  // The joystick may be open without a gamepad over it, which also gives null.
  return joystick ? VYR_GetGamepadFromID(joystick->instance_id) : nullptr;
}

// Of a gamepad that may be half made.
static void FreeGamepad(VYR_Gamepad *gamepad) {
  // From here on the handle no longer passes CheckGamepad.
  VYR_SetObjectValid(gamepad, VYR_OBJECT_GAMEPAD, false);
  VYR_Gamepad **place = &state->gamepads;
  while (*place && *place != gamepad) place = &(*place)->next;
  // A gamepad whose opening failed was never put in the list; the search then ends at null and
  // nothing is unlinked.
  if (*place) *place = gamepad->next;
  // Gives back the hold that VYR_OpenGamepad took, and then its reference to the joystick.
  if (gamepad->joystick) --gamepad->joystick->holds, Release(gamepad->joystick);
  Release(gamepad->mapping);
  VYR_FreeMemory(gamepad->bindings.Take());
  VYR_FreeMemory(gamepad->last_match);
  VYR_FreeMemory(gamepad->last_hats);
  VYR_FreeMemory(gamepad);
}

static VYR_GamepadMappingEntry *MappingOf(VYR_JoystickID id) {
  VYR_GamepadMappingEntry *entry = VYR_GetMappingForJoystickID(id, true);
  if (!entry) VYR_SetError("Couldn't find mapping for device (%u)", id);
  return entry;
}

VYR_Gamepad *VYR_OpenGamepad(VYR_JoystickID id) {
  JoystickLock lock;
  // Every successful open needs a close of its own: after two opens the first close only brings
  // ref_count from 2 to 1.
  if (VYR_Gamepad *open = VYR_GetGamepadFromID(id)) return ++open->ref_count, open;
  // Tested before anything is made, so a joystick without a mapping isn't opened at all.
  VYR_GamepadMappingEntry *entry = MappingOf(id);
  if (!entry) return nullptr;
  auto *gamepad = AllocateRecord<VYR_Gamepad>();
  if (!gamepad) return nullptr;
  gamepad->joystick = VYR_OpenJoystick(id);  // the application's callbacks may change the mappings
  if (gamepad->joystick) ++gamepad->joystick->holds;
  // The mapping is looked up again as the last step, since the entry found above may be gone after
  // the callbacks. Whichever step fails, FreeGamepad undoes those before it.
  if (!gamepad->joystick || !AllocateArray(&gamepad->last_match, gamepad->joystick->naxes) ||
      !AllocateArray(&gamepad->last_hats, gamepad->joystick->nhats) ||
      !VYR_SetObjectValid(gamepad, VYR_OBJECT_GAMEPAD, true) || !(entry = MappingOf(id)))
    return FreeGamepad(gamepad), nullptr;
  VYR_ParseGamepadMapping(gamepad, entry);
  // The hats' present positions are the starting point, not zeros.
  std::copy_n(gamepad->joystick->hats, gamepad->joystick->nhats, gamepad->last_hats);
  gamepad->ref_count = 1;
  // Only now can others find the gamepad, with its mapping parsed and its reference counted.
  gamepad->next = state->gamepads;
  return state->gamepads = gamepad;
}

void VYR_CloseGamepad(VYR_Gamepad *gamepad) {
  JoystickLock lock;
  if (MayClose(gamepad, VYR_OBJECT_GAMEPAD)) Release(gamepad);
}
// Needs the joystick lock, as the last reference unlinks the gamepad from the shared list.
void Release(VYR_Gamepad *gamepad) {
  if (!--gamepad->ref_count) FreeGamepad(gamepad);
}

// -- What its joystick tells and does --

// Calls a function of the joystick with its arguments; failure stands for a bad gamepad.
template <class Result, class... Parameters, class... Arguments>
static Result Ask(VYR_Gamepad *gamepad, Result (*function)(VYR_Joystick *, Parameters...), Result failure,
                  Arguments... arguments) {
  // Held over both the check and the call, so that no other thread can close the gamepad in
  // between.
  JoystickLock lock;
  return CheckGamepad(gamepad) ? function(gamepad->joystick, arguments...) : failure;
}

VYR_Joystick *VYR_GetGamepadJoystick(VYR_Gamepad *gamepad) {
  JoystickLock lock;
  return CheckGamepad(gamepad) ? gamepad->joystick : nullptr;
}
bool VYR_GamepadConnected(VYR_Gamepad *gamepad) { return Ask(gamepad, VYR_JoystickConnected, false); }
// The type of the failure value must match the function's result exactly to be deduced, hence 0u.
// Where a plain 0 or nullptr is passed, as below, the result type is spelled out.
VYR_JoystickID VYR_GetGamepadID(VYR_Gamepad *gamepad) { return Ask(gamepad, VYR_GetJoystickID, 0u); }
VYR_PropertiesID VYR_GetGamepadProperties(VYR_Gamepad *gamepad) {
  return Ask(gamepad, VYR_GetJoystickProperties, VYR_PropertiesID(0));
}
const char *VYR_GetGamepadPath(VYR_Gamepad *gamepad) {
  return Ask<const char *>(gamepad, VYR_GetJoystickPath, nullptr);
}
const char *VYR_GetGamepadSerial(VYR_Gamepad *gamepad) {
  return Ask<const char *>(gamepad, VYR_GetJoystickSerial, nullptr);
}
int VYR_GetGamepadPlayerIndex(VYR_Gamepad *gamepad) { return Ask(gamepad, VYR_GetJoystickPlayerIndex, -1); }
bool VYR_SetGamepadPlayerIndex(VYR_Gamepad *gamepad, int player_index) {
  return Ask(gamepad, VYR_SetJoystickPlayerIndex, false, player_index);
}
uint16_t VYR_GetGamepadVendor(VYR_Gamepad *gamepad) { return Ask<uint16_t>(gamepad, VYR_GetJoystickVendor, 0); }
uint16_t VYR_GetGamepadProduct(VYR_Gamepad *gamepad) { return Ask<uint16_t>(gamepad, VYR_GetJoystickProduct, 0); }
uint16_t VYR_GetGamepadProductVersion(VYR_Gamepad *gamepad) {
  return Ask<uint16_t>(gamepad, VYR_GetJoystickProductVersion, 0);
}
uint16_t VYR_GetGamepadFirmwareVersion(VYR_Gamepad *gamepad) {
  return Ask<uint16_t>(gamepad, VYR_GetJoystickFirmwareVersion, 0);
}
int VYR_GetGamepadConnectionState(VYR_Gamepad *gamepad) { return Ask(gamepad, VYR_GetJoystickConnectionState, -1); }
int VYR_GetGamepadPowerInfo(VYR_Gamepad *gamepad, int *percent) {
  // Set before the check, so that a bad gamepad leaves -1 and not an old value.
  if (percent) *percent = -1;
  return Ask(gamepad, VYR_GetJoystickPowerInfo, -1, percent);
}
uint64_t VYR_GetGamepadSteamHandle(VYR_Gamepad *gamepad) {
  JoystickLock lock;
  return CheckGamepad(gamepad) ? gamepad->joystick->steam_handle : 0;
}
bool VYR_RumbleGamepad(VYR_Gamepad *gamepad, uint16_t low_frequency, uint16_t high_frequency, uint32_t duration_ms) {
  return Ask(gamepad, VYR_RumbleJoystick, false, low_frequency, high_frequency, duration_ms);
}
bool VYR_RumbleGamepadTriggers(VYR_Gamepad *gamepad, uint16_t left, uint16_t right, uint32_t duration_ms) {
  return Ask(gamepad, VYR_RumbleJoystickTriggers, false, left, right, duration_ms);
}
bool VYR_SetGamepadLED(VYR_Gamepad *gamepad, uint8_t red, uint8_t green, uint8_t blue) {
  return Ask(gamepad, VYR_SetJoystickLED, false, red, green, blue);
}
bool VYR_SendGamepadEffect(VYR_Gamepad *gamepad, const void *data, int size) {
  return Ask(gamepad, VYR_SendJoystickEffect, false, data, size);
}

// -- What its mapping tells --

const char *VYR_GetGamepadName(VYR_Gamepad *gamepad) {
  JoystickLock lock;
  if (!CheckGamepad(gamepad)) return nullptr;
  const char *name = gamepad->mapping->name;
  // With a Steam handle the joystick's own name is preferred even to a name in the mapping.
  bool own = !strcmp(name, "*") || gamepad->joystick->steam_handle;
  return own ? VYR_GetJoystickName(gamepad->joystick) : VYR_GetPersistentString(name);
}
VYR_GamepadType VYR_GetGamepadType(VYR_Gamepad *gamepad) {
  JoystickLock lock;
  if (!CheckGamepad(gamepad)) return VYR_GAMEPAD_TYPE_UNKNOWN;
  auto slot = VYR_GetJoystickVirtualGamepadInfoForID(gamepad->joystick->instance_id);
  // The slot of a virtual gamepad goes before the type stored with the gamepad.
  return slot ? slot->type : gamepad->type;
}
VYR_GamepadType VYR_GetRealGamepadType(VYR_Gamepad *gamepad) {
  JoystickLock lock;
  if (!CheckGamepad(gamepad)) return VYR_GAMEPAD_TYPE_UNKNOWN;
  // Neither the slot nor the mapping is asked here, so the answer can differ from that of
  // VYR_GetGamepadType.
  return VYR_GetGamepadTypeFromGUID(gamepad->joystick->guid, gamepad->joystick->name);
}

static VYR_GamepadButtonLabel LabelOf(FaceStyle style, VYR_GamepadButton button) {
  // One row for each face style, with an empty one for the style without labels. The button is the
  // column, so the range check below also keeps the index within the four columns; other buttons
  // get 0.
  static constexpr uint8_t kLabels[][4] = {{}, {1, 2, 3, 4}, {1, 3, 2, 4}, {2, 1, 4, 3}, {5, 6, 7, 8}};
  bool on_face = button >= VYR_GAMEPAD_BUTTON_SOUTH && button <= VYR_GAMEPAD_BUTTON_NORTH;
  return VYR_GamepadButtonLabel(on_face ? kLabels[style][button] : 0);
}
VYR_GamepadButtonLabel VYR_GetGamepadButtonLabel(VYR_Gamepad *gamepad, VYR_GamepadButton button) {
  JoystickLock lock;
  return CheckGamepad(gamepad) ? LabelOf(gamepad->face_style, button) : VYR_GAMEPAD_BUTTON_LABEL_UNKNOWN;
}
VYR_GamepadButtonLabel VYR_GetGamepadButtonLabelForType(VYR_GamepadType type, VYR_GamepadButton button) {
  return LabelOf(FaceStyleOf(type), button);
}
const char *VYR_GetGamepadPlatformNameForAxis(VYR_Gamepad *, VYR_GamepadAxis) { return nullptr; }
const char *VYR_GetGamepadPlatformNameForButton(VYR_Gamepad *, VYR_GamepadButton) { return nullptr; }

VYR_GamepadBinding **VYR_GetGamepadBindings(VYR_Gamepad *gamepad, int *count) {
  JoystickLock lock;
  if (count) *count = 0;
  if (!CheckGamepad(gamepad)) return nullptr;
  size_t total = gamepad->bindings.Count(), pointers = (total + 1) * sizeof(VYR_GamepadBinding *);
  // Pointers and copies share one block, so the caller frees it all at once. With 2 bindings there
  // are 3 pointers, the last one null, and the copies start right behind them at block + 3.
  auto **block = static_cast<VYR_GamepadBinding **>(VYR_AllocateMemory(pointers + total * sizeof(VYR_GamepadBinding)));
  if (!block) return nullptr;
  auto *copies = reinterpret_cast<VYR_GamepadBinding *>(block + total + 1);
  // These are copies, which stay as they are when the gamepad is mapped anew or closed.
  std::copy(gamepad->bindings.begin(), gamepad->bindings.end(), copies);
  for (size_t i = 0; i < total; ++i) block[i] = copies + i;
  block[total] = nullptr;
  if (count) *count = int(total);
  return block;
}

// -- Touchpads --

int VYR_GetNumGamepadTouchpads(VYR_Gamepad *gamepad) {
  JoystickLock lock;
  return CheckGamepad(gamepad) ? gamepad->joystick->ntouchpads : 0;
}
int VYR_GetNumGamepadTouchpadFingers(VYR_Gamepad *gamepad, int touchpad) {
  JoystickLock lock;
  // A bad touchpad gives 0 here, while VYR_GetGamepadTouchpadFinger reports it as a bad parameter.
  if (!CheckGamepad(gamepad) || touchpad < 0 || touchpad >= gamepad->joystick->ntouchpads) return 0;
  return gamepad->joystick->touchpads[touchpad].nfingers;
}
bool VYR_GetGamepadTouchpadFinger(VYR_Gamepad *gamepad, int touchpad, int number, bool *down, float *x, float *y,
                                  float *pressure) {
  JoystickLock lock;
  if (!CheckGamepad(gamepad)) return false;
  if (touchpad < 0 || touchpad >= gamepad->joystick->ntouchpads) return InvalidParameter("touchpad");
  const JoystickTouchpad &pad = gamepad->joystick->touchpads[touchpad];
  // Fingers differ in number from pad to pad, so this needs the touchpad checked first. Any of the
  // results may be null if the caller doesn't want it.
  if (number < 0 || number >= pad.nfingers) return InvalidParameter("finger");
  const TouchpadFinger &finger = pad.fingers[number];
  if (down) *down = finger.down;
  if (x) *x = finger.x;
  if (y) *y = finger.y;
  if (pressure) *pressure = finger.pressure;
  return true;
}

// -- Sensors --

static JoystickSensor *FindSensor(VYR_Gamepad *gamepad, VYR_SensorType type) {
  // Null stands for a bad gamepad as well as for a missing sensor, so callers can't tell these
  // apart. The pointer leads into the joystick and is good only under the lock.
  if (!CheckGamepad(gamepad)) return nullptr;
  JoystickSensor *sensors = gamepad->joystick->sensors, *end = sensors + gamepad->joystick->nsensors;
  JoystickSensor *found = std::find_if(sensors, end, [type](auto &sensor) { return sensor.type == type; });
  return found == end ? nullptr : found;
}

bool VYR_GamepadHasSensor(VYR_Gamepad *gamepad, VYR_SensorType type) {
  JoystickLock lock;
  return FindSensor(gamepad, type);
}
bool VYR_GamepadSensorEnabled(VYR_Gamepad *gamepad, VYR_SensorType type) {
  JoystickLock lock;
  JoystickSensor *sensor = FindSensor(gamepad, type);
  return sensor && sensor->enabled;
}
float VYR_GetGamepadSensorDataRate(VYR_Gamepad *gamepad, VYR_SensorType type) {
  JoystickLock lock;
  JoystickSensor *sensor = FindSensor(gamepad, type);
  return sensor ? sensor->rate : 0;
}
bool VYR_GetGamepadSensorData(VYR_Gamepad *gamepad, VYR_SensorType type, float *data, int num_values) {
  JoystickLock lock;
  JoystickSensor *sensor = FindSensor(gamepad, type);
  if (!sensor) return NotSupported();
  if (num_values < 0) return InvalidParameter("num_values");
  // There are three values at most: a caller who asks for 6 gets 3, and the others stay as they
  // were.
  std::copy_n(sensor->data, std::min(num_values, 3), data);
  return true;
}

// One of the machine's own, which is open only while it is enabled.
static bool EnableSystemSensor(VYR_SensorID id, VYR_Sensor **sensor, bool enabled) {
  // If the sensor can't be opened the pointer becomes null, which VYR_SendGamepadSystemSensor
  // takes for disabled.
  if (enabled) return (*sensor = VYR_OpenSensor(id));
  VYR_CloseSensor(*sensor);
  *sensor = nullptr;
  return true;
}

bool VYR_SetGamepadSensorEnabled(VYR_Gamepad *gamepad, VYR_SensorType type, bool enabled) {
  JoystickLock lock;
  JoystickSensor *sensor = FindSensor(gamepad, type);
  if (!sensor) return NotSupported();
  if (sensor->enabled == enabled) return true;
  VYR_Joystick *joystick = gamepad->joystick;
  // Keeps the joystick, and the sensor within it, through the calls below, which may run the
  // application's code.
  Hold hold(joystick);
  // Where a sensor of the machine stands in for the gamepad's, only that one is opened or closed;
  // the driver isn't told, and nsensors_enabled doesn't count it.
  if (type == VYR_SENSOR_ACCELEROMETER && joystick->accel_sensor) {
    if (!EnableSystemSensor(joystick->accel_sensor, &joystick->accel, enabled)) return false;
  } else if (type == VYR_SENSOR_GYROSCOPE && joystick->gyro_sensor) {
    if (!EnableSystemSensor(joystick->gyro_sensor, &joystick->gyro, enabled)) return false;
  } else {
    const int change = enabled ? 1 : -1;
    sensor->enabled = enabled;  // before the application's callback, which may come back here
    joystick->nsensors_enabled += change;
    // The driver hears only of the first sensor enabled and the last one disabled. From 0 to 1 the
    // count equals enabled and it is called; from 1 to 2, or from 2 to 1, they differ and the work
    // is done.
    if (joystick->nsensors_enabled != enabled || joystick->driver->set_sensors_enabled(joystick, enabled)) return true;
    // The driver refused. The change is taken back by subtraction, not by restoring an old count,
    // so changes made by a nested call survive.
    joystick->nsensors_enabled -= change;
    sensor->enabled = !enabled;
    return false;
  }
  sensor->enabled = enabled;
  return true;
}

void VYR_SendGamepadSystemSensor(uint64_t timestamp, VYR_SensorID id, uint64_t sensor_timestamp, const float *data,
                                 int num_values) {
  if (num_values < 3) return;
  ForEachOpen(state->gamepads, [&](VYR_Gamepad *gamepad) {
    VYR_Joystick *joystick = gamepad->joystick;
    float turned[3] = {};
    // Turns the reading from the machine's axes to the gamepad's with a 3 by 3 matrix, row by row:
    // i = 5 adds row 1, column 2 times data[2] to turned[1].
    for (int i = 0; i < 9; ++i) turned[i / 3] += joystick->sensor_transform[i / 3][i % 3] * data[i % 3];
    auto send = [&](VYR_SensorType type) {
      VYR_SendJoystickSensor(timestamp, joystick, type, sensor_timestamp, turned, 3);
    };
    // Both must hold: the sensor is open for this gamepad, and the reading comes from it. One
    // reading may go to several gamepads.
    if (joystick->accel && joystick->accel_sensor == id) send(VYR_SENSOR_ACCELEROMETER);
    if (joystick->gyro && joystick->gyro_sensor == id) send(VYR_SENSOR_GYROSCOPE);
  });
}

// -- Start and end --

void VYR_SendGamepadAdded(VYR_JoystickID id) {
  // While the joystick is still being added nothing is sent from here.
  if (!state->initialized || VYR_IsJoystickBeingAdded()) return;
  // Called for its side effect: it puts the name in the cache while the mapping can still be
  // found.
  VYR_GetCachedGamepadName(id);
  PushDeviceEvent(VYR_EVENT_GAMEPAD_ADDED, id);
}

void VYR_SendGamepadRemoved(VYR_JoystickID id) {
  if (!state->initialized) return;
  if (VYR_Gamepad *gamepad = VYR_GetGamepadFromID(id)) {
    // Keeps the gamepad until ReleaseAll is done, even if code that runs in the meantime closes
    // it.
    Hold hold(gamepad);
    ReleaseAll(gamepad);
  }
  PushDeviceEvent(VYR_EVENT_GAMEPAD_REMOVED, id);
}

bool VYR_InitGamepads() {
  JoystickLock lock;
  // Must come before the loop below, as VYR_SendGamepadAdded does nothing until it is set. The
  // cache is made before it too, so that the names of these gamepads are kept.
  state->initialized = true;
  state->names.Create();
  VYR_AddEventWatch(VYR_GamepadEventWatcher, nullptr);
  OwnedMemory<VYR_JoystickID> ids(VYR_GetGamepads(nullptr));
  // Gamepads that are already plugged in get their event here. The list ends with 0, and null,
  // when there is none, is passed over.
  for (int i = 0; ids && ids[i]; ++i) VYR_SendGamepadAdded(ids[i]);
  return true;
}

void VYR_QuitGamepads() {
  JoystickLock lock;
  // Sent while initialized is still set, or VYR_SendGamepadRemoved would return at once. Only open
  // gamepads get the event here.
  ForEachOpen(state->gamepads, [](VYR_Gamepad *gamepad) { VYR_SendGamepadRemoved(gamepad->joystick->instance_id); });
  state->initialized = false;
  VYR_RemoveEventWatch(VYR_GamepadEventWatcher, nullptr);
  CloseGamepads();
  state->names.Destroy();
}
void CloseGamepads() { CloseAll(state->gamepads, VYR_OBJECT_GAMEPAD); }

// Gamepads have no update of their own; they follow their joysticks.
void VYR_UpdateGamepads() { VYR_UpdateJoysticks(); }
