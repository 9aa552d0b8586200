// Sensors of the machine. They share the joysticks' lock, since joysticks use them. Any thread.
#include <vyr3/events.h>
#include <vyr3/init.h>

#include <algorithm>
#include <cstring>
#include <iterator>

#include "base/owner.h"
#include "core/objects.h"
#include "frame/opener.h"
#include "joystick_state.h"
#include "sensor_p.h"

// There are none.
constexpr VYR_SensorDriver kDriver = {};

// Guarded by the joystick lock. UseSensors and LeaveSensors count users, and the driver runs while
// the count is above zero. Open sensors form a linked list, and each carries its own count of
// openings, so it is closed by its last VYR_CloseSensor or when the last user leaves.
struct SensorState {
  int users = 0;
  VYR_Sensor *sensors = nullptr;  // the open ones, the newest first
};
static PerOpener<SensorState> state;

// Searches the driver's current devices. Id 0 is never valid and fails without asking the driver.
// The index is written only on success and should be used under the same lock, before a detection
// can move devices.
static bool VYR_GetSensorDriverAndIndex(VYR_SensorID id, int *index) {
  for (int i = 0, count = id ? kDriver.get_count() : 0; i < count; ++i) {
    if (kDriver.get_device_instance_id(i) == id) return *index = i, true;
  }
  return VYR_SetError("Sensor %u not found", id);
}
static bool CheckSensor(const VYR_Sensor *sensor) { return CheckObject(sensor, VYR_OBJECT_SENSOR, "sensor"); }

// The extra zeroed entry ends the array: three sensors give four entries, the last one 0. If
// memory runs out, the result is null and the count stays 0.
VYR_SensorID *VYR_GetSensors(int *count) {
  JoystickLock lock;
  if (count) *count = 0;
  int total = kDriver.get_count();
  auto *ids = static_cast<VYR_SensorID *>(VYR_AllocateZeroedMemory(size_t(total) + 1, sizeof(VYR_SensorID)));
  if (!ids) return nullptr;
  for (int i = 0; i < total; ++i) ids[i] = kDriver.get_device_instance_id(i);
  if (count) *count = total;
  return ids;
}

const char *VYR_GetSensorNameForID(VYR_SensorID id) {
  JoystickLock lock;
  int index = 0;
  return VYR_GetSensorDriverAndIndex(id, &index) ? VYR_GetPersistentString(kDriver.get_device_name(index)) : nullptr;
}
VYR_SensorType VYR_GetSensorTypeForID(VYR_SensorID id) {
  JoystickLock lock;
  int index = 0;
  return VYR_GetSensorDriverAndIndex(id, &index) ? kDriver.get_device_type(index) : VYR_SENSOR_INVALID;
}
int VYR_GetSensorNonPortableTypeForID(VYR_SensorID id) {
  JoystickLock lock;
  int index = 0;
  return VYR_GetSensorDriverAndIndex(id, &index) ? kDriver.get_device_non_portable_type(index) : -1;
}

// Looks only among the open sensors. It sets no error when there is none, and it doesn't add to
// the count of openings.
VYR_Sensor *VYR_GetSensorFromID(VYR_SensorID id) {
  JoystickLock lock;
  VYR_Sensor *sensor = state->sensors;
  while (sensor && sensor->instance_id != id) sensor = sensor->next;
  return sensor;
}

VYR_Sensor *VYR_OpenSensor(VYR_SensorID id) {
  JoystickLock lock;
  int index = 0;
  if (!VYR_GetSensorDriverAndIndex(id, &index)) return nullptr;
  // An open sensor is shared: a second opening returns the same record, which then needs two
  // closings. The lock is taken again inside this call, so it has to allow nesting.
  if (VYR_Sensor *open = VYR_GetSensorFromID(id)) return ++open->ref_count, open;
  OwnedMemory<VYR_Sensor> sensor(AllocateRecord<VYR_Sensor>());
  if (!sensor || !VYR_SetObjectValid(sensor.Get(), VYR_OBJECT_SENSOR, true)) return nullptr;
  sensor->instance_id = id;
  sensor->type = kDriver.get_device_type(index);
  sensor->non_portable_type = kDriver.get_device_non_portable_type(index);
  // The record is marked valid before the driver sees it, so a failed opening has to take the mark
  // back.
  if (!kDriver.open(sensor.Get(), index)) return VYR_SetObjectValid(sensor.Get(), VYR_OBJECT_SENSOR, false), nullptr;
  // The record keeps its own copy, which Release frees. A missing name doesn't make the opening
  // fail.
  if (const char *name = kDriver.get_device_name(index)) sensor->name = VYR_DuplicateString(name);
  sensor->ref_count = 1;
  sensor->next = state->sensors;
  state->sensors = sensor.Get();
  // The sensor already has its id and its place in the list when the driver may send first
  // readings.
  kDriver.update(sensor.Get());
  return sensor.Take();
}

void VYR_CloseSensor(VYR_Sensor *sensor) {
  JoystickLock lock;
  if (!MayClose(sensor, VYR_OBJECT_SENSOR)) return void(InvalidParameter("sensor"));
  Release(sensor);
}

// Drops one opening, and at the last one takes the sensor apart. The driver closes it while the
// record is still whole, and the memory goes last. The caller holds the lock.
void Release(VYR_Sensor *sensor) {
  if (--sensor->ref_count > 0) return;
  kDriver.close(sensor);
  VYR_SetObjectValid(sensor, VYR_OBJECT_SENSOR, false);
  // Walks the links themselves, so the head needs no special case. With A, B, C and B closing,
  // place ends at A's next, which then points to C.
  VYR_Sensor **place = &state->sensors;
  while (*place && *place != sensor) place = &(*place)->next;
  if (*place) *place = sensor->next;
  VYR_DestroyProperties(sensor->props);
  VYR_FreeMemory(sensor->name);
  VYR_FreeMemory(sensor);
}

VYR_PropertiesID VYR_GetSensorProperties(VYR_Sensor *sensor) {
  JoystickLock lock;
  if (!CheckSensor(sensor)) return 0;
  // Made at the first request and destroyed with the sensor in Release.
  if (!sensor->props) sensor->props = VYR_CreateProperties();
  return sensor->props;
}
const char *VYR_GetSensorName(VYR_Sensor *sensor) {
  JoystickLock lock;
  return CheckSensor(sensor) ? VYR_GetPersistentString(sensor->name) : nullptr;
}
VYR_SensorType VYR_GetSensorType(VYR_Sensor *sensor) {
  JoystickLock lock;
  return CheckSensor(sensor) ? sensor->type : VYR_SENSOR_INVALID;
}
int VYR_GetSensorNonPortableType(VYR_Sensor *sensor) {
  JoystickLock lock;
  return CheckSensor(sensor) ? sensor->non_portable_type : -1;
}
VYR_SensorID VYR_GetSensorID(VYR_Sensor *sensor) {
  JoystickLock lock;
  return CheckSensor(sensor) ? sensor->instance_id : 0;
}
bool VYR_GetSensorData(VYR_Sensor *sensor, float *data, int num_values) {
  JoystickLock lock;
  if (!CheckSensor(sensor)) return false;
  if (num_values < 0) return InvalidParameter("num_values");
  // Asking for more than kSensorValues leaves the rest of the caller's array untouched, and asking
  // for none never touches the pointer.
  if (num_values) memcpy(data, sensor->data, size_t(std::min(num_values, kSensorValues)) * sizeof(float));
  return true;
}

// Stores the values before the event is pushed, so whoever reacts to it can already read them with
// VYR_GetSensorData. Gamepads are told even when the event is disabled. It takes no lock itself.
void VYR_SendSensorUpdate(uint64_t timestamp, VYR_Sensor *sensor, uint64_t sensor_timestamp, const float *data,
                          int num_values) {
  int count = std::clamp(num_values, 0, kSensorValues);
  if (count) memcpy(sensor->data, data, size_t(count) * sizeof(float));
  if (VYR_EventEnabled(VYR_EVENT_SENSOR_UPDATE)) {
    VYR_Event event = {};
    event.sensor = {VYR_EVENT_SENSOR_UPDATE, 0, timestamp, sensor->instance_id};
    event.sensor.sensor_timestamp = sensor_timestamp;
    // Limited by the event's own array as well; places not filled stay zero.
    std::copy_n(data, std::min<size_t>(size_t(count), std::size(event.sensor.data)), event.sensor.data);
    VYR_PushEvent(&event);
  }
  VYR_SendGamepadSystemSensor(timestamp, sensor->instance_id, sensor_timestamp, data, count);
}

static void Update() {
  // Without users the driver hasn't been started, so it must be neither updated nor asked to
  // detect.
  if (!state->users) return;
  ForEachOpen(state->sensors, kDriver.update);
  kDriver.detect();
}
void VYR_UpdateSensors() {
  JoystickLock lock;
  Update();
}
// As VYR_PumpJoysticks.
void VYR_PumpSensors() {
  JoystickLockAttempt lock;
  // If the lock can't be had at once, this round is skipped rather than waited for.
  if (lock) Update();
}
bool VYR_SensorsOpened() {
  JoystickLockAttempt lock;
  // When the lock is busy the answer is yes, so open sensors are never reported as absent.
  return !lock || state->sensors;
}

// Only the first user starts the driver. If that fails the count stays 0, and the next call tries
// again. Each success needs one LeaveSensors.
bool UseSensors() {
  if (!state->users && !kDriver.init()) return false;
  ++state->users;
  return true;
}
void LeaveSensors() {
  if (--state->users) return;
  // Sensors still open are closed while the driver is running, since Release calls into it.
  CloseAll(state->sensors, VYR_OBJECT_SENSOR);
  kDriver.quit();
}

bool VYR_InitSensors() {
  if (!VYR_InitSubSystem(VYR_INIT_EVENTS)) return false;
  JoystickLock lock;
  // A failed start gives back the events subsystem taken above.
  return UseSensors() || (VYR_QuitSubSystem(VYR_INIT_EVENTS), false);
}

void VYR_QuitSensors() {
  JoystickLock lock;
  // Undone in reverse: the sensors go first, the events they send to afterwards.
  LeaveSensors();
  VYR_QuitSubSystem(VYR_INIT_EVENTS);
}
