// Game devices of the system, up to four. sensors.library has them as sensors, with their buttons and sticks as
// children. With the joysticks locked.
#include <proto/exec.h>
#include <proto/sensors.h>
#include <vyr3/timer.h>

#include <algorithm>
#include <cstring>

#include "base/numbers.h"
#include "base/owner.h"
#include "core/debug_trace.h"
#include "core/objects.h"
#include "devices_p.h"
#include "frame/opener.h"
#include "joystick_p.h"

namespace {
// The array bounds below depend on these limits: eight analog children with at most four axes each
// make 32 axes, so an axis number stays inside last_axes. Devices, buttons, hats and analogs
// beyond their limit are left out, not treated as errors.
constexpr int kMostDevices = 4, kMostButtons = 16, kMostHats = 8, kMostAnalogs = 8, kMostAxes = 32;
constexpr TagItem kGameDevices[] = {{SENSORS_HIDClass, SENSORS_ClassGame}, {TAG_DONE, 0}};

// The texts are copies, cut to fit, so devices can be compared and named without asking the sensor
// again.
struct MORPHOS_JoystickDevice {
  Sensor *sensor;  // valid while its list is held
  // Zero until MatchDevices gives back an old id or MORPHOS_JoystickDetect issues a new one, so
  // zero marks a device not yet recognised.
  VYR_JoystickID instance_id;
  int32_t vendor, product;
  char name[128], identifier[128];
};

struct Analog {
  Sensor *sensor;
  int32_t type;

  // Also the number of values ReadAnalog asks for: one for an analog, two for a stick, four for
  // the rest.
  int Axes() const { return type == SensorType_Analog ? 1 : type == SensorType_Stick ? 2 : 4; }
};
// Of an open joystick.
struct MORPHOS_JoystickData {
  // Owns every sensor pointer in this record, so it is held from opening to closing, apart from
  // the driver's own list, which each new detection replaces.
  SensorList *children;
  Sensor *buttons[kMostButtons], *hats[kMostHats];
  Analog analogs[kMostAnalogs];
  int nanalogs;
  Sensor *battery;
  Sensor *motors[2][2];  // in the body: low and high; in the triggers: left and right
  // The values last accepted by the core, not the last ones read; UpdateAxes measures small
  // movements against them.
  int16_t last_axes[kMostAxes];
  bool reported;  // the first update has told everything
  // Zero until the first reading, which therefore doesn't wait for the second to pass.
  uint64_t battery_time;
  int battery_percent;
};

// What detection keeps between calls. The sensors in devices belong to list, so the two are
// replaced together, and only the first count entries mean anything. After StartNotification, port
// and notify are either both set or both null.
struct DriverState {
  SensorList *list = nullptr;
  MORPHOS_JoystickDevice devices[kMostDevices];
  int count = 0;
  MsgPort *port = nullptr;  // null: the list is read at each update
  SensorNotify *notify = nullptr;
  // With a port, the list is read again only when this is set: by a message, by the start, or by
  // an attempt that got no list.
  bool changed = true;
};
PerOpener<DriverState> state;

template <class... Values>
void Trace(const char *function, const char *format, Values... values) {
  if (DebugTraceEnabled()) VYR_SYS_DebugTrace(function, format, values...);
}

// Tag data is an integer, so addresses are passed through this, both for results to be written and
// for objects handed in.
intptr_t Into(void *value) { return reinterpret_cast<intptr_t>(value); }

// The type of value must be the one the tag writes through the address: a double for input values,
// an int32_t for types and ids, a pointer for names. On failure the value may be unset, so callers
// look at the result first.
template <class T>
bool Read(Sensor *sensor, uint32_t tag, T *value) {
  const TagItem wanted[] = {{tag, Into(value)}, {TAG_DONE, 0}};
  return GetSensorAttr(sensor, wanted) > 0;
}

// -- Devices --

int MORPHOS_JoystickEnumerate(SensorList *list, MORPHOS_JoystickDevice *devices) {
  int count = 0;
  // The limit is tested before the next sensor is fetched, so a fifth device is never asked for.
  for (Sensor *sensor = nullptr; count < kMostDevices && (sensor = NextSensor(sensor, list, nullptr));) {
    const char *name = "<unknown>", *identifier = "";
    // Everything but the sensor starts at zero, so a vendor or product the system doesn't tell
    // stays 0.
    MORPHOS_JoystickDevice device = {sensor};
    const TagItem wanted[] = {{SENSORS_HID_Name, Into(&name)},
                              {SENSORS_HID_ID, Into(&identifier)},
                              {SENSORS_HID_ProductID, Into(&device.product)},
                              {SENSORS_HID_VendorID, Into(&device.vendor)},
                              {TAG_DONE, 0}};
    GetSensorAttr(sensor, wanted);
    // The attribute may also be written as null, so the default set above isn't enough by itself.
    VYR_CopyStringBounded(device.name, name ? name : "<unknown>", sizeof device.name);
    VYR_CopyStringBounded(device.identifier, identifier ? identifier : "", sizeof device.identifier);
    // Keyboards and the like may call themselves game devices.
    if (!VYR_ShouldIgnoreJoystick(uint16_t(device.vendor), uint16_t(device.product), device.name))
      devices[count++] = device;
  }
  return count;
}

// Vendor and product must agree in any case. The identifier decides when both devices have one; if
// either is empty, the names are compared instead.
bool MORPHOS_JoystickSameDevice(const MORPHOS_JoystickDevice &a, const MORPHOS_JoystickDevice &b) {
  if (a.vendor != b.vendor || a.product != b.product) return false;
  return *a.identifier && *b.identifier ? !strcmp(a.identifier, b.identifier) : !strcmp(a.name, b.name);
}

// Asks for a message whenever the list of game devices changes. Any failure leaves port null, and
// then MORPHOS_JoystickDetect reads the list at each call.
void StartNotification() {
  if (state->port) return;
  state->port = CreateMsgPort();
  if (!state->port) return Trace("MORPHOS_JoystickInit", "Failed to create HID notify port (fallback to polling)");
  const TagItem tags[] = {{SENSORS_Notification_Port, Into(state->port)},
                          {SENSORS_Notification_ListChange, 1},
                          {SENSORS_HIDClass, SENSORS_ClassGame},
                          {TAG_DONE, 0}};
  state->notify = StartSensorNotify(nullptr, tags);
  if (state->notify) return;
  Trace("MORPHOS_JoystickInit", "StartSensorNotify failed (fallback to polling)");
  DeleteMsgPort(state->port);
  state->port = nullptr;
}

// Empties the port and tells whether anything was there. The contents don't matter: five messages
// lead to one new reading of the list, just as one does. Needs a port.
bool TakeMessages() {
  bool any = false;
  while (Message *message = GetMsg(state->port)) {
    ReplyMsg(message);
    any = true;
  }
  return any;
}

// A sensor that no longer tells its vendor is taken as gone. This asks the old sensor, so the old
// list must still be held.
bool HasGone(const MORPHOS_JoystickDevice &device) {
  int32_t vendor;
  return !Read(device.sensor, SENSORS_HID_VendorID, &vendor);
}

// Gives each device that was known its id again. What is left of the old ones has gone, even if an equal one has come.
void MatchDevices(MORPHOS_JoystickDevice *found, int count, bool *known) {
  // The first pass pairs entries with the very same sensor. The second pairs equal devices whose
  // sensor pointer differs, provided the old sensor still answers. With two equal pads, the first
  // pass keeps each one's id from going to the other.
  for (bool same_sensor : {true, false}) {
    for (int i = 0; i < count; ++i) {
      for (int old = 0; old < state->count && !found[i].instance_id; ++old) {
        const MORPHOS_JoystickDevice &device = state->devices[old];
        // An old entry is given out once, so two equal devices can't end up with the same id.
        if (known[old] || (same_sensor ? device.sensor != found[i].sensor : HasGone(device)) ||
            !MORPHOS_JoystickSameDevice(device, found[i]))
          continue;
        found[i].instance_id = device.instance_id;
        known[old] = true;
      }
    }
  }
}

// Obtains the new list, matches it against the old one, replaces the state and only then tells the
// core. The old list is released after the matching because HasGone still reads its sensors.
void MORPHOS_JoystickDetect() {
  if (state->port && TakeMessages()) state->changed = true;
  if (state->port && !state->changed) return;
  state->changed = false;
  SensorList *list = ObtainSensorsList(kGameDevices);
  // Keeps the old devices and tries again at the next call, even if no further message comes.
  if (!list) return void(state->changed = true);
  MORPHOS_JoystickDevice found[kMostDevices] = {};
  bool known[kMostDevices] = {};
  int count = MORPHOS_JoystickEnumerate(list, found);
  MatchDevices(found, count, known);

  VYR_JoystickID added[kMostDevices] = {}, removed[kMostDevices] = {};
  // Worked out before the state is overwritten. If ids 5 and 6 were known and only 6 is found
  // again, removed holds 5 and 0, and the zero is skipped below.
  for (int i = 0; i < state->count; ++i) removed[i] = known[i] ? 0 : state->devices[i].instance_id;
  for (int i = 0; i < count; ++i) {
    if (!found[i].instance_id) added[i] = found[i].instance_id = VYR_GetNextObjectID();
  }
  if (state->list) ReleaseSensorsList(state->list, nullptr);
  state->list = list;
  std::copy_n(found, kMostDevices, state->devices);
  state->count = count;
  // By now the state holds the new devices, so whoever asks the driver during these events sees
  // the new list. Removals go before additions.
  for (VYR_JoystickID id : removed) {
    if (id) VYR_SendJoystickRemoved(id);
  }
  for (VYR_JoystickID id : added) {
    if (id) VYR_SendJoystickAdded(id);
  }
}

bool MORPHOS_JoystickInit() {
  StartNotification();
  // The first detection must read the list though no message has come. A failure there doesn't
  // stop the start, since later detections try again.
  state->changed = true;
  MORPHOS_JoystickDetect();
  if (state->list)
    Trace(__func__, "Found %d joysticks...", state->count);
  else
    Trace(__func__, "Failed to ObtainSensorsListTags");
  return true;
}

void MORPHOS_JoystickQuit() {
  Trace(__func__, "");
  if (state->port) {
    // Notification ends first so no new messages arrive; those already waiting are answered before
    // their port is deleted.
    EndSensorNotify(state->notify, nullptr);
    TakeMessages();
    DeleteMsgPort(state->port);
  }
  if (state->list) ReleaseSensorsList(state->list, nullptr);
  *state = {};
}

// Turns the core's index into a device, or null when out of range. The pointer is into the state,
// so the next detection may put another device there.
const MORPHOS_JoystickDevice *At(int index) {
  return index >= 0 && index < state->count ? &state->devices[index] : nullptr;
}

// -- Opening --

MORPHOS_JoystickData *Of(VYR_Joystick *joystick) { return static_cast<MORPHOS_JoystickData *>(joystick->hwdata); }

// Motor 0 is the body and 1 the triggers, while the limb picks the side. Limb 1 with motor 0 lands
// in motors[0][1], which MORPHOS_JoystickRumble drives with its high value. Other numbers are
// refused, as they would index outside the array.
void AddMotor(MORPHOS_JoystickData *data, Sensor *child) {
  int32_t limb = 0, motor = 0;
  const TagItem wanted[] = {{SENSORS_Rumble_Limb, Into(&limb)}, {SENSORS_Rumble_Motor, Into(&motor)}, {TAG_DONE, 0}};
  if (!GetSensorAttr(child, wanted)) return;
  Trace("MORPHOS_JoystickOpen", "Rumble detect limb=%d rtype=%d", limb, motor);
  if (limb < 0 || limb > 1 || motor < 0 || motor > 1)
    return Trace("MORPHOS_JoystickOpen", "Unknown rumble mapping limb=%d rtype=%d", limb, motor);
  data->motors[motor][limb] = child;
}

void AddBattery(VYR_Joystick *joystick, MORPHOS_JoystickData *data, Sensor *child, const char *name) {
  // This one always has a battery child, but no battery.
  bool without = !strcmp(name, "Xbox360 Controller");
  // Left null for the controller without a battery, so UpdateBattery never replaces the state sent
  // here.
  if (!without) data->battery = child;
  VYR_SendJoystickBatteryUpdated(joystick, without ? VYR_POWERSTATE_NO_BATTERY : VYR_POWERSTATE_UNKNOWN, -1);
}

// Sorts one child by its type. The order of the children fixes the numbers of buttons, hats and
// axes, and the updates rely on that same order.
void AddChild(VYR_Joystick *joystick, MORPHOS_JoystickData *data, Sensor *child, const char *device_name) {
  int32_t type = -1;
  if (!Read(child, SENSORS_Type, &type)) return;
  switch (type) {
    case SensorType_Button:
      if (joystick->nbuttons < kMostButtons) data->buttons[joystick->nbuttons++] = child;
      break;
    case SensorType_Hat:
      if (joystick->nhats < kMostHats) data->hats[joystick->nhats++] = child;
      break;
    case SensorType_Analog:
    case SensorType_Stick:
    case SensorType_Analog4:
      if (data->nanalogs == kMostAnalogs) break;
      data->analogs[data->nanalogs] = {child, type};
      // The entry is stored before its axes are counted, because Axes looks at its type. A stick
      // followed by an analog gives axes 0 and 1, then 2.
      joystick->naxes += data->analogs[data->nanalogs++].Axes();
      break;
    case SensorType_Battery:
      AddBattery(joystick, data, child, device_name);
      break;
    case SensorType_Rumble:
      AddMotor(data, child);
      break;
    default: {
      const char *name = "", *kind = type == SensorType_Wheel ? "Wheel" : type == SensorType_Knob ? "Knob" : "Unknow";
      Read(child, SENSORS_HID_Name, &name);
      Trace("MORPHOS_JoystickOpen", "%s SensorType: %d name: %s", kind, type, name);
    }
  }
}

bool MORPHOS_JoystickOpen(VYR_Joystick *joystick, int index) {
  Trace(__func__, "");
  const MORPHOS_JoystickDevice *device = At(index);
  if (!device) return VYR_SetError("Failed to open device\n");
  auto *data = AllocateRecord<MORPHOS_JoystickData>();
  if (!data) return false;
  joystick->hwdata = data;
  // No real percentage, so that even a first reading of 0 counts as a change.
  data->battery_percent = -1;
  const TagItem children[] = {
      {SENSORS_Parent, Into(device->sensor)}, {SENSORS_HIDClass, SENSORS_ClassGame}, {TAG_DONE, 0}};
  data->children = ObtainSensorsList(children);
  for (Sensor *child = nullptr; (child = NextSensor(child, data->children, nullptr));)
    AddChild(joystick, data, child, device->name);
  return true;
}

// -- Updates --

void UpdateHats(VYR_Joystick *joystick, MORPHOS_JoystickData *data, uint64_t now) {
  // Each direction needs more than half the way: x = 1 and y = -1 give up and right together,
  // while exactly 0.5 counts as centred. A hat that can't be read keeps its last position.
  for (int i = 0; i < joystick->nhats; ++i) {
    double x = 0, y = 0;
    const TagItem wanted[] = {{SENSORS_HIDInput_X, Into(&x)}, {SENSORS_HIDInput_Y, Into(&y)}, {TAG_DONE, 0}};
    if (!GetSensorAttr(data->hats[i], wanted)) continue;
    uint8_t value = uint8_t((y < -0.5 ? VYR_HAT_UP : 0) | (y > 0.5 ? VYR_HAT_DOWN : 0) | (x < -0.5 ? VYR_HAT_LEFT : 0) |
                            (x > 0.5 ? VYR_HAT_RIGHT : 0));
    VYR_SendJoystickHat(now, joystick, i, value);
  }
}

// How many values it told; sticks tell x first.
int ReadAnalog(const Analog &analog, double *values) {
  static constexpr uint32_t kStick[] = {SENSORS_HIDInput_X, SENSORS_HIDInput_Y};
  static constexpr uint32_t kFour[] = {SENSORS_HIDInput_Value1, SENSORS_HIDInput_Value2, SENSORS_HIDInput_Value3,
                                       SENSORS_HIDInput_Value4};
  static constexpr uint32_t kOne[] = {SENSORS_HIDInput_Value};
  int count = analog.Axes();
  const uint32_t *tags = count == 1 ? kOne : count == 2 ? kStick : kFour;
  // The zeroed entries after the last request serve as TAG_DONE, which is 0; the fifth entry is
  // there to end a list of four.
  TagItem wanted[5] = {};
  for (int i = 0; i < count; ++i) wanted[i] = {tags[i], Into(values + i)};
  return GetSensorAttr(analog.sensor, wanted) ? count : 0;
}

void UpdateAxes(VYR_Joystick *joystick, MORPHOS_JoystickData *data, uint64_t now) {
  int axis = 0;
  for (int i = 0; i < data->nanalogs; ++i) {
    const Analog &analog = data->analogs[i];
    double values[4] = {};
    int count = ReadAnalog(analog, values);
    for (int each = 0; each < count; ++each) {
      // Sticks don't come to rest exactly in the middle.
      bool rests = analog.type != SensorType_Analog && std::abs(values[each]) <= 0.05;
      // Full deflection gives -32767 or 32767, so -32768 is never sent. A stick at 0.04 gives 0,
      // and just beyond 0.05 it jumps to about 1638.
      int value = rests ? 0 : SaturateToInt<int>(std::clamp(values[each], -1.0, 1.0) * 32767);
      int16_t &last = data->last_axes[axis + each];
      constexpr int kTrembles = 63;
      // With 1000 sent last, 1063 is held back and 1064 goes out. Since last moves only with
      // accepted values, a slow drift still adds up until it is told. The first update skips this
      // test.
      if (data->reported && std::abs(value - last) <= kTrembles) continue;
      if (VYR_SendJoystickAxis(now, joystick, axis + each, int16_t(value))) last = int16_t(value);
    }
    // Advances even when the read failed, so the axes of later analogs keep their numbers.
    axis += analog.Axes();
  }
}

// Reads at most once a second and tells only changes of the whole percentage.
void UpdateBattery(VYR_Joystick *joystick, MORPHOS_JoystickData *data, uint64_t now) {
  constexpr uint64_t kSecond = 1'000'000'000;
  double charge;
  if (!data->battery || (data->battery_time && now - data->battery_time < kSecond)) return;
  // Set before reading, so that a failing battery is also asked just once a second.
  data->battery_time = now;
  if (!Read(data->battery, SENSORS_HIDInput_Value, &charge)) return;
  int percent = std::clamp(SaturateToInt<int>(charge * 100), 0, 100);
  if (percent == data->battery_percent) return;
  data->battery_percent = percent;
  VYR_SendJoystickBatteryUpdated(joystick, VYR_POWERSTATE_ON_BATTERY, percent);
}

void MORPHOS_JoystickUpdate(VYR_Joystick *joystick) {
  MORPHOS_JoystickData *data = Of(joystick);
  if (!data) return;
  uint64_t now = VYR_GetTicksNS();
  for (int i = 0; i < joystick->nbuttons; ++i) {
    double value;
    if (!Read(data->buttons[i], SENSORS_HIDInput_Value, &value)) continue;
    // A negative value or one that isn't a number passes neither test, and the button keeps its
    // state.
    if (value > 0 || value == 0) VYR_SendJoystickButton(now, joystick, i, value > 0);
  }
  UpdateHats(joystick, data, now);
  UpdateAxes(joystick, data, now);
  data->reported = true;
  UpdateBattery(joystick, data, now);
}

// -- Rumble --

bool MORPHOS_JoystickSetMotor(Sensor *motor, double strength, int duration) {
  // A missing motor counts as done, so a controller with just one of the pair can still rumble.
  if (!motor) return true;
  const TagItem values[] = {
      {SENSORS_Rumble_Power, Into(&strength)}, {SENSORS_Rumble_Duration, duration}, {TAG_DONE, 0}};
  return SetSensorAttr(motor, values);
}

// It runs out by itself, should the program stop; the core sends it again before that.
bool Rumble(VYR_Joystick *joystick, int motors, uint16_t first, uint16_t second) {
  constexpr int kLasts = 2500;  // milliseconds
  MORPHOS_JoystickData *data = Of(joystick);
  if (!data || (!data->motors[motors][0] && !data->motors[motors][1])) return NotSupported();
  // Both motors get the same duration, and two zeros stop them at once. Strengths are scaled to 0
  // through 1, so 65535 becomes 1.0.
  int duration = first || second ? kLasts : 0;
  return (MORPHOS_JoystickSetMotor(data->motors[motors][0], first / 65535.0, duration) &&
          MORPHOS_JoystickSetMotor(data->motors[motors][1], second / 65535.0, duration)) ||
         VYR_SetError(joystick->attached ? "Rumble failed" : "Rumble failed, device disconnected");
}
bool MORPHOS_JoystickRumble(VYR_Joystick *joystick, uint16_t low, uint16_t high) {
  return Rumble(joystick, 0, low, high);
}
bool MORPHOS_JoystickRumbleTriggers(VYR_Joystick *joystick, uint16_t left, uint16_t right) {
  return Rumble(joystick, 1, left, right);
}

void MORPHOS_JoystickClose(VYR_Joystick *joystick) {
  Trace(__func__, "");
  MORPHOS_JoystickData *data = Of(joystick);
  if (!data) return;
  // The motors are stopped while the list that holds their sensors is still there; releasing it
  // comes after.
  for (auto &pair : data->motors) {
    for (Sensor *motor : pair) MORPHOS_JoystickSetMotor(motor, 0, 0);
  }
  if (data->children) ReleaseSensorsList(data->children, nullptr);
  VYR_FreeMemory(data);
}

VYR_GUID MORPHOS_JoystickGetDeviceGUID(int index) {
  Trace(__func__, "");
  const MORPHOS_JoystickDevice *device = At(index);
  if (!device) return {};
  bool numbered = device->vendor && device->product;
  VYR_GUID guid = VYR_CreateJoystickGUID(kBusUSB, numbered ? uint16_t(device->vendor) : 0, uint16_t(device->product), 0,
                                         nullptr, device->name, 0, 0);
  SetGUIDField(&guid, kGUIDCrc, 0);  // mappings of this system are written without it
  return guid;
}
}  // namespace

// The core reaches the driver through this table. An index is only a place in the current list and
// can change with a detection, while the instance id stays with its device.
const VYR_JoystickDriver kMorphosJoysticks = {
    .init = MORPHOS_JoystickInit,
    .get_count = [] { return state->count; },
    .detect = MORPHOS_JoystickDetect,
    .get_detect_signals =
        [] {
          // Signal bits belong to the task that created the port, so any other task gets 0 and
          // can't wait for changes this way.
          bool comes_here = state->port && state->port->task == FindTask(nullptr);
          return comes_here ? 1u << state->port->signal : 0;
        },
    .get_device_name = [](int index) -> const char * { return At(index) ? At(index)->name : nullptr; },
    .get_device_guid = MORPHOS_JoystickGetDeviceGUID,
    .get_device_instance_id = [](int index) { return At(index) ? At(index)->instance_id : 0; },
    .open = MORPHOS_JoystickOpen,
    .rumble = MORPHOS_JoystickRumble,
    .rumble_triggers = MORPHOS_JoystickRumbleTriggers,
    .update = MORPHOS_JoystickUpdate,
    .close = MORPHOS_JoystickClose,
    .quit = MORPHOS_JoystickQuit,
};
