// Sensors of the machine that move with a gamepad, as where both are one device. With the joysticks locked.
#include <vyr3/hints.h>

#include <cstring>

#include "base/owner.h"
#include "devices_p.h"
#include "joystick_state.h"
#include "sensor_p.h"
#include "video/video_p.h"

static bool HasSensor(VYR_SensorType type, const char *name) {
  OwnedMemory<VYR_SensorID> ids(VYR_GetSensors(nullptr));
  for (int i = 0; ids && ids[i]; ++i) {
    const char *found = VYR_GetSensorNameForID(ids[i]);
    if (VYR_GetSensorTypeForID(ids[i]) == type && found && !strcmp(found, name)) return true;
  }
  return false;
}

// A handheld whose pad says that it is another one, and whose sensors lie upside down.
static bool IsFlippedHandheld(uint16_t vendor, uint16_t product) {
  if (vendor != 0x045E || product != 0x028E || !UseSensors()) return false;
  bool found =
      HasSensor(VYR_SENSOR_ACCELEROMETER, "Sensor BMI320 Acc") && HasSensor(VYR_SENSOR_GYROSCOPE, "Sensor BMI320 Gyr");
  LeaveSensors();
  return found;
}

static bool ShouldFuse(const VYR_Joystick *joystick, bool *flipped) {
  auto [vendor, product, version, crc] = InfoOf(joystick->guid);
  const char *hint = VYR_GetHint("VYR_GAMECONTROLLER_SENSOR_FUSION");
  if (hint && *hint) {
    if (*hint != '@' && strncmp(hint, "0x", 2)) return VYR_GetStringBoolean(hint, false);
    List<uint32_t> listed;
    VYR_ParseVIDPIDList(hint, listed);
    for (uint32_t id : listed) {
      if (id == (uint32_t(vendor) << 16 | product)) return true;
    }
  }
  const char *name = joystick->name ? joystick->name : "";
  if (strstr(name, "Backbone One") || strstr(name, "Kishi") || !strcmp(name, "Odin Controller")) return true;
  return *flipped = IsFlippedHandheld(vendor, product);
}

// Keeps the first sensor of a type, and the driver for it.
static VYR_SensorID Take(VYR_Joystick *joystick, const VYR_SensorID *ids, VYR_SensorType type) {
  for (; *ids; ++ids) {
    if (VYR_GetSensorTypeForID(*ids) != type || !UseSensors()) continue;
    VYR_AddJoystickSensor(joystick, type, 0);
    return *ids;
  }
  return 0;
}

void FuseSensors(VYR_Joystick *joystick) {
  bool flipped = false;
  if (!ShouldFuse(joystick, &flipped) || !UseSensors()) return;
  OwnedMemory<VYR_SensorID> ids(VYR_GetSensors(nullptr));
  if (ids) {
    joystick->accel_sensor = Take(joystick, ids.Get(), VYR_SENSOR_ACCELEROMETER);
    joystick->gyro_sensor = Take(joystick, ids.Get(), VYR_SENSOR_GYROSCOPE);
  }
  LeaveSensors();
  if (!joystick->accel_sensor && !joystick->gyro_sensor) return;
  static constexpr float kLandscape[3][3] = {{1, 0, 0}, {0, 0, 1}, {0, -1, 0}};
  static constexpr float kPortrait[3][3] = {{0, -1, 0}, {0, 0, 1}, {-1, 0, 0}};
  bool landscape = VYR_GetNaturalDisplayOrientation(VYR_GetPrimaryDisplay()) == VYR_ORIENTATION_LANDSCAPE;
  const auto &transform = landscape ? kLandscape : kPortrait;
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 3; ++column)
      joystick->sensor_transform[row][column] = flipped ? -transform[row][column] : transform[row][column];
  }
}

void SeparateSensors(VYR_Joystick *joystick) {
  if (joystick->accel) VYR_CloseSensor(joystick->accel);
  if (joystick->gyro) VYR_CloseSensor(joystick->gyro);
  if (joystick->accel_sensor) LeaveSensors();
  if (joystick->gyro_sensor) LeaveSensors();
  joystick->accel = joystick->gyro = nullptr;
  joystick->accel_sensor = joystick->gyro_sensor = 0;
}
