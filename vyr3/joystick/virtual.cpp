// Virtual joysticks: the application plays the device. With the joysticks locked, also in its callbacks.
#include <vyr3/timer.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/list.h"
#include "base/owner.h"
#include "core/objects.h"
#include "devices_p.h"
#include "frame/opener.h"
#include "joystick_state.h"

namespace {
struct SensorReport {
  VYR_SensorType type;
  uint64_t timestamp;
  float data[3];
  int num_values;
};
enum Changes { kAxes = 1, kBalls = 2, kButtons = 4, kHats = 8, kTouchpads = 16, kAll = 31 };

struct VirtualDevice {
  VYR_JoystickID instance_id;
  char *name;
  VYR_GUID guid;
  VYR_VirtualJoystickDesc desc;  // its arrays aren't kept
  int changes;                   // of what has been set since the last update
  int16_t *axes;
  bool *buttons;
  uint8_t *hats;
  JoystickBall *balls;
  JoystickTouchpad *touchpads;
  VYR_VirtualJoystickSensorDesc *sensors;
  bool sensors_enabled;
  bool updating;  // in the application's Update, which isn't called again from within
  SensorReport *reports;
  int num_reports, report_capacity;
  VYR_Joystick *joystick;  // while it is open
};

struct VirtualState {
  VirtualDevice **devices = nullptr;  // in the order in which they came
  int count = 0;
};
PerOpener<VirtualState> state;

VirtualDevice *At(int index) { return index >= 0 && index < state->count ? state->devices[index] : nullptr; }
VirtualDevice *Of(const VYR_Joystick *joystick) { return static_cast<VirtualDevice *>(joystick->hwdata); }

// Of a device that may be half made.
void VIRTUAL_FreeJoystickDevice(VirtualDevice *device) {
  VirtualDevice **end = state->devices + state->count;
  state->count = int(std::remove(state->devices, end, device) - state->devices);
  if (!state->count) VYR_FreeMemory(std::exchange(state->devices, nullptr));
  if (device->joystick) device->joystick->hwdata = nullptr;
  if (device->desc.Cleanup) device->desc.Cleanup(device->desc.userdata);
  for (int i = 0; device->touchpads && i < device->desc.ntouchpads; ++i) VYR_FreeMemory(device->touchpads[i].fingers);
  for (void *memory :
       {static_cast<void *>(device->name), static_cast<void *>(device->axes), static_cast<void *>(device->buttons),
        static_cast<void *>(device->hats), static_cast<void *>(device->balls), static_cast<void *>(device->touchpads),
        static_cast<void *>(device->sensors), static_cast<void *>(device->reports), static_cast<void *>(device)})
    VYR_FreeMemory(memory);
}

const char *DefaultName(int type) {
  static constexpr const char *kNames[] = {
      "Virtual Joystick",  "Virtual Controller", "Virtual Wheel",    "Virtual Arcade Stick", "Virtual Flight Stick",
      "Virtual Dance Pad", "Virtual Guitar",     "Virtual Drum Kit", "Virtual Arcade Pad",   "Virtual Throttle"};
  return kNames[type < int(std::size(kNames)) ? type : 0];
}

// Which of a gamepad's buttons and axes there are, when the application doesn't say.
void SetDefaultMasks(VYR_VirtualJoystickDesc &desc) {
  if (!desc.button_mask && desc.nbuttons) desc.button_mask = ~0u >> (32 - std::min<int>(desc.nbuttons, 32));
  if (!desc.axis_mask) desc.axis_mask = desc.naxes >= 6 ? 0x3F : desc.naxes >= 4 ? 0x0F : desc.naxes >= 2 ? 0x03 : 0;
}

// Calls bind(element, number) for each element in the mask, while there are numbers left.
template <class Bind>
void EachElement(uint32_t mask, int elements, int count, Bind bind) {
  for (int element = 0, number = 0; element < elements && number < count; ++element) {
    if (mask >> element & 1) bind(element, number++);
  }
}

// A gamepad's triggers rest at their end.
int16_t RestOf(const VYR_VirtualJoystickDesc &desc, int axis) {
  int16_t rest = 0;
  if (desc.type != VYR_JOYSTICK_TYPE_GAMEPAD) return rest;
  EachElement(desc.axis_mask, VYR_GAMEPAD_AXIS_COUNT, desc.naxes, [&](int element, int number) {
    if (number == axis && element >= VYR_GAMEPAD_AXIS_LEFT_TRIGGER) rest = -32768;
  });
  return rest;
}

bool FillTouchpads(VirtualDevice *device, const VYR_VirtualJoystickTouchpadDesc *touchpads) {
  int count = device->desc.ntouchpads;
  if (count && !touchpads) return VYR_SetError("desc missing touchpad descriptions");
  if (!AllocateArray(&device->touchpads, count)) return false;
  for (int i = 0; i < count; ++i) {
    if (!AllocateArray(&device->touchpads[i].fingers, touchpads[i].nfingers)) return false;
    device->touchpads[i].nfingers = touchpads[i].nfingers;
  }
  return true;
}
bool FillSensors(VirtualDevice *device, const VYR_VirtualJoystickSensorDesc *sensors) {
  int count = device->desc.nsensors;
  if (count && !sensors) return VYR_SetError("desc missing sensor descriptions");
  if (!AllocateArray(&device->sensors, count)) return false;
  std::copy_n(sensors, count, device->sensors);
  return true;
}

bool Fill(VirtualDevice *device, const VYR_VirtualJoystickDesc *given) {
  VYR_VirtualJoystickDesc &desc = device->desc;
  const char *name = given->name ? given->name : DefaultName(desc.type);
  device->name = VYR_DuplicateString(name);
  if (!device->name) return false;
  // Events number them in a byte.
  if (std::max({desc.naxes, desc.nbuttons, desc.nhats, desc.nballs}) > 255)
    return VYR_SetError("A joystick can't have more than 255 axes, buttons, hats or balls");
  device->guid =
      VYR_CreateJoystickGUID(kBusVirtual, desc.vendor_id, desc.product_id, 0, nullptr, name, 'v', uint8_t(desc.type));
  if (!AllocateArray(&device->axes, desc.naxes) || !AllocateArray(&device->buttons, desc.nbuttons) ||
      !AllocateArray(&device->hats, desc.nhats) || !AllocateArray(&device->balls, desc.nballs))
    return false;
  if (desc.type == VYR_JOYSTICK_TYPE_GAMEPAD) SetDefaultMasks(desc);
  for (int i = 0; i < desc.naxes; ++i) device->axes[i] = RestOf(desc, i);
  return FillTouchpads(device, given->touchpads) && FillSensors(device, given->sensors);
}
}  // namespace

static VYR_JoystickID VYR_AttachVirtualJoystickInternal(const VYR_VirtualJoystickDesc *desc) {
  if (!desc) return InvalidParameter("desc"), 0;
  if (desc->version < sizeof *desc)
    return VYR_SetError("Invalid desc, should be initialized with VYR_INIT_INTERFACE()"), 0;
  auto *device = AllocateRecord<VirtualDevice>();
  if (!device) {
    if (desc->Cleanup) desc->Cleanup(desc->userdata);
    return 0;
  }
  device->desc = *desc;
  device->desc.touchpads = nullptr;
  device->desc.sensors = nullptr;
  if (!Fill(device, desc)) return VIRTUAL_FreeJoystickDevice(device), 0;
  void *grown = VYR_ReallocateMemory(state->devices, size_t(state->count + 1) * sizeof device);
  if (!grown) return VIRTUAL_FreeJoystickDevice(device), 0;
  state->devices = static_cast<VirtualDevice **>(grown);
  state->devices[state->count++] = device;
  VYR_JoystickID id = device->instance_id = VYR_GetNextObjectID();
  VYR_SendJoystickAdded(id);
  return id;
}

static bool VYR_DetachVirtualJoystickInternal(VYR_JoystickID id) {
  VirtualDevice **end = state->devices + state->count;
  VirtualDevice **found = std::find_if(state->devices, end, [id](auto *device) { return device->instance_id == id; });
  if (found == end) return VYR_SetError("Virtual joystick data not found");
  VIRTUAL_FreeJoystickDevice(*found);
  VYR_SendJoystickRemoved(id);
  return true;
}

VYR_JoystickID VYR_AttachVirtualJoystick(const VYR_VirtualJoystickDesc *desc) {
  JoystickLock lock;
  if (!Joysticks().initialized) Joysticks().without_start = true;
  return VYR_AttachVirtualJoystickInternal(desc);
}
bool VYR_DetachVirtualJoystick(VYR_JoystickID id) {
  JoystickLock lock;
  return VYR_DetachVirtualJoystickInternal(id);
}

// -- What the application sets --

// Its device, if it is virtual and still there.
static VirtualDevice *Check(VYR_Joystick *joystick) {
  if (!CheckJoystick(joystick)) return nullptr;
  if (!joystick->is_virtual) return VYR_SetError("joystick isn't virtual"), nullptr;
  if (!joystick->hwdata) VYR_SetError("Invalid joystick");
  return Of(joystick);
}
static bool IsBelow(int index, int count, const char *message) {
  return (index >= 0 && index < count) || VYR_SetError("%s", message);
}

bool VYR_SetJoystickVirtualAxis(VYR_Joystick *joystick, int axis, int16_t value) {
  JoystickLock lock;
  VirtualDevice *device = Check(joystick);
  if (!device || !IsBelow(axis, device->desc.naxes, "Invalid axis index")) return false;
  device->axes[axis] = value;
  device->changes |= kAxes;
  return true;
}

bool VYR_SetJoystickVirtualBall(VYR_Joystick *joystick, int ball, int16_t xrel, int16_t yrel) {
  JoystickLock lock;
  VirtualDevice *device = Check(joystick);
  if (!device || !IsBelow(ball, device->desc.nballs, "Invalid ball index")) return false;
  JoystickBall &moved = device->balls[ball];
  moved = {std::clamp(moved.dx + xrel, -32768, 32767), std::clamp(moved.dy + yrel, -32768, 32767)};
  device->changes |= kBalls;
  return true;
}

bool VYR_SetJoystickVirtualButton(VYR_Joystick *joystick, int button, bool down) {
  JoystickLock lock;
  VirtualDevice *device = Check(joystick);
  if (!device || !IsBelow(button, device->desc.nbuttons, "Invalid button index")) return false;
  device->buttons[button] = down;
  device->changes |= kButtons;
  return true;
}

bool VYR_SetJoystickVirtualHat(VYR_Joystick *joystick, int hat, uint8_t value) {
  JoystickLock lock;
  VirtualDevice *device = Check(joystick);
  if (!device || !IsBelow(hat, device->desc.nhats, "Invalid hat index")) return false;
  device->hats[hat] = value;
  device->changes |= kHats;
  return true;
}

bool VYR_SetJoystickVirtualTouchpad(VYR_Joystick *joystick, int touchpad, int finger, bool down, float x, float y,
                                    float pressure) {
  JoystickLock lock;
  VirtualDevice *device = Check(joystick);
  if (!device || !IsBelow(touchpad, device->desc.ntouchpads, "Invalid touchpad index") ||
      !IsBelow(finger, device->touchpads[touchpad].nfingers, "Invalid finger index"))
    return false;
  device->touchpads[touchpad].fingers[finger] = {down, x, y, pressure};
  device->changes |= kTouchpads;
  return true;
}

bool VYR_SendJoystickVirtualSensorData(VYR_Joystick *joystick, VYR_SensorType type, uint64_t sensor_timestamp,
                                       const float *data, int num_values) {
  JoystickLock lock;
  VirtualDevice *device = Check(joystick);
  if (!device) return false;
  if (num_values < 0 || (num_values && !data)) return InvalidParameter("data");
  if (device->num_reports == device->report_capacity) {
    int capacity = std::max(device->report_capacity * 2, 8);
    void *grown = VYR_ReallocateMemory(device->reports, size_t(capacity) * sizeof(SensorReport));
    if (!grown) return false;
    device->reports = static_cast<SensorReport *>(grown);
    device->report_capacity = capacity;
  }
  SensorReport report = {type, sensor_timestamp, {}, std::min(num_values, 3)};
  std::copy_n(data, report.num_values, report.data);
  device->reports[device->num_reports++] = report;
  return true;
}

// -- The driver --

static bool VIRTUAL_JoystickOpen(VYR_Joystick *joystick, int index) {
  VirtualDevice *device = At(index);
  if (!device) return VYR_SetError("No such device");
  const VYR_VirtualJoystickDesc &desc = device->desc;
  joystick->hwdata = device;
  joystick->naxes = desc.naxes;
  joystick->nballs = desc.nballs;
  joystick->nbuttons = desc.nbuttons;
  joystick->nhats = desc.nhats;
  device->joystick = joystick;
  device->changes = kAll;  // it may be held in some way
  for (int i = 0; i < desc.ntouchpads; ++i) VYR_AddJoystickTouchpad(joystick, device->touchpads[i].nfingers);
  for (int i = 0; i < desc.nsensors; ++i)
    VYR_AddJoystickSensor(joystick, device->sensors[i].type, device->sensors[i].rate);
  VYR_PropertiesID props = VYR_GetJoystickProperties(joystick);
  if (desc.SetLED) VYR_SetBooleanProperty(props, VYR_PROP_JOYSTICK_CAP_RGB_LED, true);
  if (desc.Rumble) VYR_SetBooleanProperty(props, VYR_PROP_JOYSTICK_CAP_RUMBLE, true);
  if (desc.RumbleTriggers) VYR_SetBooleanProperty(props, VYR_PROP_JOYSTICK_CAP_TRIGGER_RUMBLE, true);
  return true;
}

static void VIRTUAL_JoystickClose(VYR_Joystick *joystick) {
  if (joystick->hwdata) Of(joystick)->joystick = nullptr;
}

// Hands a request on to one of the application's callbacks.
template <class Callback, class... Arguments>
static bool Forward(VYR_Joystick *joystick, Callback VYR_VirtualJoystickDesc::*callback, const char *what,
                    Arguments... arguments) {
  VirtualDevice *device = Of(joystick);
  if (!device) return VYR_SetError("%s failed, device disconnected", what);
  const VYR_VirtualJoystickDesc &desc = device->desc;
  return desc.*callback ? (desc.*callback)(desc.userdata, arguments...) : NotSupported();
}

static bool VIRTUAL_JoystickSetSensorsEnabled(VYR_Joystick *joystick, bool enabled) {
  VirtualDevice *device = Of(joystick);
  if (!device) return VYR_SetError("SetSensorsEnabled failed, device disconnected");
  const VYR_VirtualJoystickDesc &desc = device->desc;
  if (desc.SetSensorsEnabled && !desc.SetSensorsEnabled(desc.userdata, enabled)) return false;
  if ((device = Of(joystick))) device->sensors_enabled = enabled;  // the callback may have detached it
  return true;
}

static void ReportSensors(VYR_Joystick *joystick, uint64_t now) {
  VirtualDevice *device = Of(joystick);
  if (!device) return;
  int count = std::exchange(device->num_reports, 0);
  OwnedMemory<SensorReport> reports(std::exchange(device->reports, nullptr));
  device->report_capacity = 0;
  for (int i = 0; i < count && Of(joystick) && Of(joystick)->sensors_enabled; ++i) {
    const SensorReport &report = reports[i];
    VYR_SendJoystickSensor(now, joystick, report.type, report.timestamp, report.data, report.num_values);
  }
}

static void CallUpdate(VYR_Joystick *joystick) {
  VirtualDevice *device = Of(joystick);
  if (!device || !device->desc.Update || device->updating) return;
  device->updating = true;
  device->desc.Update(device->desc.userdata);
  if ((device = Of(joystick))) device->updating = false;
}

// The device may go in the callback, and whenever an event is sent: an event watcher can detach it. Both may update the
// joysticks, too.
static void VIRTUAL_JoystickUpdate(VYR_Joystick *joystick) {
  uint64_t now = VYR_GetTicksNS();
  auto device = [joystick] { return Of(joystick); };
  CallUpdate(joystick);
  if (!device()) return;
  int changes = device()->changes;
  device()->changes = 0;
  auto each = [&](int kind, int count, auto send) {
    for (int i = 0; changes & kind && i < count && device(); ++i) {
      if (!send(i) && device()) device()->changes |= kind;
    }
  };
  each(kAxes, joystick->naxes, [&](int i) { return VYR_SendJoystickAxis(now, joystick, i, device()->axes[i]); });
  each(kBalls, joystick->nballs, [&](int i) {
    JoystickBall moved = device()->balls[i];
    device()->balls[i] = {};
    if (moved.dx || moved.dy) VYR_SendJoystickBall(now, joystick, i, int16_t(moved.dx), int16_t(moved.dy));
    return true;
  });
  each(kButtons, joystick->nbuttons,
       [&](int i) { return VYR_SendJoystickButton(now, joystick, i, device()->buttons[i]); });
  each(kHats, joystick->nhats, [&](int i) { return VYR_SendJoystickHat(now, joystick, i, device()->hats[i]); });
  each(kTouchpads, joystick->ntouchpads, [&](int pad) {
    each(kTouchpads, joystick->touchpads[pad].nfingers, [&](int i) {
      TouchpadFinger finger = device()->touchpads[pad].fingers[i];
      return VYR_SendJoystickTouchpad(now, joystick, pad, i, finger.down, finger.x, finger.y, finger.pressure);
    });
    return true;
  });
  ReportSensors(joystick, now);
}

static void VIRTUAL_JoystickQuit() {
  while (state->count) VIRTUAL_FreeJoystickDevice(state->devices[0]);
}

static bool VIRTUAL_JoystickGetGamepadMapping(int index, VYR_GamepadMappingItems *items) {
  VirtualDevice *device = At(index);
  if (!device || device->desc.type != VYR_JOYSTICK_TYPE_GAMEPAD) return false;
  const VYR_VirtualJoystickDesc &desc = device->desc;
  EachElement(desc.button_mask, VYR_GAMEPAD_BUTTON_COUNT, desc.nbuttons, [&](int element, int button) {
    items->buttons[element] = {VYR_GAMEPAD_BINDTYPE_BUTTON, uint8_t(button)};
  });
  EachElement(desc.axis_mask, VYR_GAMEPAD_AXIS_COUNT, desc.naxes, [&](int element, int axis) {
    items->axes[element] = {VYR_GAMEPAD_BINDTYPE_AXIS, uint8_t(axis)};
  });
  return true;
}

const VYR_JoystickDriver kVirtualJoysticks = {
    .get_count = [] { return state->count; },
    .get_device_name = [](int index) -> const char * { return At(index) ? At(index)->name : nullptr; },
    .set_device_player_index =
        [](int index, int player) {
          VirtualDevice *device = At(index);
          if (device && device->desc.SetPlayerIndex) device->desc.SetPlayerIndex(device->desc.userdata, player);
        },
    .get_device_guid = [](int index) { return At(index) ? At(index)->guid : VYR_GUID{}; },
    .get_device_instance_id = [](int index) { return At(index) ? At(index)->instance_id : 0; },
    .open = VIRTUAL_JoystickOpen,
    .rumble = [](VYR_Joystick *joystick, uint16_t low,
                 uint16_t high) { return Forward(joystick, &VYR_VirtualJoystickDesc::Rumble, "Rumble", low, high); },
    .rumble_triggers =
        [](VYR_Joystick *joystick, uint16_t left, uint16_t right) {
          return Forward(joystick, &VYR_VirtualJoystickDesc::RumbleTriggers, "Rumble", left, right);
        },
    .set_led =
        [](VYR_Joystick *joystick, uint8_t red, uint8_t green, uint8_t blue) {
          return Forward(joystick, &VYR_VirtualJoystickDesc::SetLED, "SetLED", red, green, blue);
        },
    .send_effect =
        [](VYR_Joystick *joystick, const void *data, int size) {
          return Forward(joystick, &VYR_VirtualJoystickDesc::SendEffect, "SendEffect", data, size);
        },
    .set_sensors_enabled = VIRTUAL_JoystickSetSensorsEnabled,
    .get_axis_rest = [](VYR_Joystick *joystick, int axis,
                        int16_t *rest) { return *rest = RestOf(Of(joystick)->desc, axis), true; },
    .update = VIRTUAL_JoystickUpdate,
    .close = VIRTUAL_JoystickClose,
    .quit = VIRTUAL_JoystickQuit,
    .get_gamepad_mapping = VIRTUAL_JoystickGetGamepadMapping,
};
