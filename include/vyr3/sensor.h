/* Sensors of the machine itself. No driver has any here: the list is empty. Those of gamepads are in gamepad.h. Any
   thread. */
#ifndef VYR_SENSOR_H
#define VYR_SENSOR_H
#include <stdbool.h>
#include <stdint.h>
#include <vyr3/properties.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_Sensor VYR_Sensor;
typedef uint32_t VYR_SensorID; /* never 0 */

typedef enum VYR_SensorType {
  VYR_SENSOR_INVALID = -1,
  VYR_SENSOR_UNKNOWN,
  VYR_SENSOR_ACCELEROMETER, /* metres per second squared, along three axes */
  VYR_SENSOR_GYROSCOPE      /* radians per second, around them */
} VYR_SensorType;

/* Their ids, then 0, in an array to free with VYR_FreeMemory; count may be NULL. NULL with an error. */
VYR_SensorID *VYR_GetSensors(int *count);
const char *VYR_GetSensorNameForID(VYR_SensorID id);
VYR_SensorType VYR_GetSensorTypeForID(VYR_SensorID id);
int VYR_GetSensorNonPortableTypeForID(VYR_SensorID id);

/* NULL with an error. An open one is given again; close it as often. */
VYR_Sensor *VYR_OpenSensor(VYR_SensorID id);
void VYR_CloseSensor(VYR_Sensor *sensor);
VYR_Sensor *VYR_GetSensorFromID(VYR_SensorID id); /* NULL without an error when it isn't open */

VYR_PropertiesID VYR_GetSensorProperties(VYR_Sensor *sensor);
const char *VYR_GetSensorName(VYR_Sensor *sensor);
VYR_SensorType VYR_GetSensorType(VYR_Sensor *sensor);
int VYR_GetSensorNonPortableType(VYR_Sensor *sensor);
VYR_SensorID VYR_GetSensorID(VYR_Sensor *sensor);

/* The latest reading; up to 16 values. */
bool VYR_GetSensorData(VYR_Sensor *sensor, float *data, int num_values);

/* Asks all open sensors, as fetching events does by itself. */
void VYR_UpdateSensors(void);

#ifdef __cplusplus
}
#endif
#endif
