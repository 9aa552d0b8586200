// sensors.library: what the machine measures: its batteries, and what is done to its game devices. Any task.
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

// Game devices, and the parts that each of them has as children. Numbers are int32_t, values double, texts const char
// *.
enum : uint32_t {
  SENSORS_HIDClass = 0x80200007,  // in filters: SENSORS_ClassGame
  SENSORS_Parent = 0x80200008,    // in filters: the device whose children are wanted
  SENSORS_Type = SENSORS_Class,   // of a child
  SENSORS_HID_Name = 0x802007D0,
  SENSORS_HID_VendorID = 0x802007D1,
  SENSORS_HID_ProductID = 0x802007D2,
  SENSORS_HID_ID = 0x802007D3,
  SENSORS_HIDInput_Value = 0x80200898,  // of all that have only one
  SENSORS_HIDInput_Y = 0x80200899,
  SENSORS_HIDInput_X = 0x8020089A,
  SENSORS_HIDInput_Value1 = 0x8020089B,  // of those with four
  SENSORS_HIDInput_Value2 = 0x8020089C,
  SENSORS_HIDInput_Value3 = 0x8020089D,
  SENSORS_HIDInput_Value4 = 0x802008A0,
  SENSORS_Rumble_Limb = 0x80200900,      // 0 or 1
  SENSORS_Rumble_Power = 0x80200961,     // to set: a pointer to a strength from 0 to 1
  SENSORS_Rumble_Duration = 0x80200962,  // to set, in milliseconds
  SENSORS_Rumble_Motor = 0x80200963,     // 0 in the body, 1 in the triggers
  SENSORS_Notification_Port = 0x802003E9,
  SENSORS_Notification_ListChange = 0x802003EC
};
enum : intptr_t { SENSORS_ClassGame = 2 };
enum SensorType : int32_t {
  SensorType_Button,
  SensorType_Analog,
  SensorType_Hat,
  SensorType_Stick,
  SensorType_Battery,
  SensorType_Rumble,
  SensorType_Analog4,
  SensorType_Wheel,
  SensorType_Knob
};

#pragma GCC visibility push(default)

// While a list with a game device is held, the device is the same Sensor in all others.
SensorList *ObtainSensorsList(const TagItem *filter);
Sensor *NextSensor(Sensor *previous, SensorList *list, const TagItem *tags);  // null first, null after the last
// Each value is a pointer to where the answer goes; what isn't known stays. How many it knew: 0 for an unplugged
// device.
int32_t GetSensorAttr(Sensor *sensor, const TagItem *wanted);
int32_t SetSensorAttr(Sensor *sensor, const TagItem *values);  // 0 when it can't
void ReleaseSensorsList(SensorList *list, const TagItem *tags);

// A message comes to the port whenever game devices come or go, until the end. Null when it can't.
struct SensorNotify;
SensorNotify *StartSensorNotify(Sensor *sensor, const TagItem *tags);
void EndSensorNotify(SensorNotify *notify, const TagItem *tags);

#pragma GCC visibility pop
}  // namespace morphos
