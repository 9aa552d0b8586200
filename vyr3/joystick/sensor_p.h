// Sensors as their drivers see them. With the joysticks locked.
#pragma once
#include "joystick_p.h"

constexpr int kSensorValues = 16;

struct VYR_Sensor {
  VYR_SensorID instance_id;
  char *name;
  VYR_SensorType type;
  int non_portable_type;
  float data[kSensorValues];  // the latest reading
  void *hwdata;
  VYR_PropertiesID props;
  int ref_count, holds;
  VYR_Sensor *next;
};

// As it stands it has no sensors. The index counts its devices from 0.
struct VYR_SensorDriver {
  bool (*init)() = [] { return true; };
  int (*get_count)() = [] { return 0; };
  void (*detect)() = [] {};
  const char *(*get_device_name)(int index) = [](int) -> const char * { return nullptr; };
  VYR_SensorType (*get_device_type)(int index) = [](int) { return VYR_SENSOR_INVALID; };
  int (*get_device_non_portable_type)(int index) = [](int) { return -1; };
  VYR_SensorID (*get_device_instance_id)(int index) = [](int) { return VYR_SensorID(-1); };
  bool (*open)(VYR_Sensor *sensor, int index) = [](VYR_Sensor *, int) { return NotSupported(); };
  void (*update)(VYR_Sensor *sensor) = [](VYR_Sensor *) {};  // reports with VYR_SendSensorUpdate
  void (*close)(VYR_Sensor *sensor) = [](VYR_Sensor *) {};
  void (*quit)() = [] {};
};

void Release(VYR_Sensor *sensor);

// Whoever needs the driver: the subsystem, and joysticks with sensors of the machine, which must not start subsystems
// while the joysticks are locked. False with an error.
bool UseSensors();
void LeaveSensors();

bool VYR_InitSensors();
void VYR_QuitSensors();
void VYR_PumpSensors();
bool VYR_SensorsOpened();
void VYR_SendSensorUpdate(uint64_t timestamp, VYR_Sensor *sensor, uint64_t sensor_timestamp, const float *data,
                          int num_values);
