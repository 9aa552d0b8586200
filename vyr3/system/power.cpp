// What the machine's batteries hold, all taken together. Any thread.
#include <vyr3/power.h>

#include <proto/sensors.h>

#include <algorithm>
#include <cstdint>

struct Battery {
  int32_t charge = 0, capacity = 0, present = 0, charging = 0, seconds_left = 0;
};

static bool ReadBattery(Sensor *sensor, Battery *battery) {
  auto into = [](int32_t *value) { return reinterpret_cast<intptr_t>(value); };
  const TagItem wanted[] = {{SENSORS_BatteryCharge, into(&battery->charge)},
                            {SENSORS_BatteryCapacity, into(&battery->capacity)},
                            {SENSORS_BatteryPresent, into(&battery->present)},
                            {SENSORS_BatteryCharging, into(&battery->charging)},
                            {SENSORS_BatterySecondsLeft, into(&battery->seconds_left)},
                            {TAG_DONE, 0}};
  return GetSensorAttr(sensor, wanted) == 5 && battery->present;
}

VYR_PowerState VYR_GetPowerInfo(int *seconds, int *percent) {
  int64_t charge = 0, capacity = 0, time_left = 0;
  bool charging = false;
  const TagItem filter[] = {{SENSORS_Class, SENSORS_ClassPower}, {TAG_DONE, 0}};
  SensorList *list = ObtainSensorsList(filter);
  for (Sensor *sensor = nullptr; list && (sensor = NextSensor(sensor, list, nullptr));) {
    Battery battery;
    if (!ReadBattery(sensor, &battery)) continue;
    charge += battery.charge;
    capacity += battery.capacity;
    time_left += std::max(battery.seconds_left, 0);  // below 0 it is unknown, in one way or another
    charging |= battery.charging && battery.seconds_left != -2;
  }
  if (list) ReleaseSensorsList(list, nullptr);

  if (seconds) *seconds = time_left ? int(std::min<int64_t>(time_left, INT32_MAX)) : -1;
  if (percent) *percent = capacity > 0 ? int(std::clamp<int64_t>(charge * 100 / capacity, 0, 100)) : -1;
  if (charging) return VYR_POWERSTATE_CHARGING;
  if (capacity <= 0) return VYR_POWERSTATE_NO_BATTERY;
  return capacity > charge ? VYR_POWERSTATE_ON_BATTERY : VYR_POWERSTATE_CHARGED;
}
