// sensors.library: what the machine measures. So far its batteries. Any task.
#pragma once
#include <cstdint>
#include <proto/tags.h>

inline namespace morphos {

struct Sensor;
struct SensorList;

enum : uint32_t {
  SENSORS_Class = 0x80200001,  // in the list's filter
  SENSORS_BatteryCharge = 0x802000C8,
  SENSORS_BatteryCapacity = 0x802000C9,
  SENSORS_BatteryCharging = 0x802000CB,
  SENSORS_BatteryPresent = 0x802000CD,
  SENSORS_BatterySecondsLeft = 0x802000D0,  // -1 unknown
};
enum : intptr_t { SENSORS_ClassPower = 1 };

#pragma GCC visibility push(default)

SensorList *ObtainSensorsList(const TagItem *filter);
Sensor *NextSensor(Sensor *previous, SensorList *list, const TagItem *tags);  // null first, null after the last
int32_t GetSensorAttr(Sensor *sensor, const TagItem *wanted);  // each value a pointer to an int32_t; how many it knew
void ReleaseSensorsList(SensorList *list, const TagItem *tags);

#pragma GCC visibility pop
}  // namespace morphos
