/* Touch devices and the fingers on them. Any thread. */
#ifndef VYR_TOUCH_H
#define VYR_TOUCH_H
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef uint64_t VYR_TouchID;
typedef uint64_t VYR_FingerID;
#define VYR_TOUCHID_MOUSE ((VYR_TouchID)-1) /* a mouse that acts as a finger */
#define VYR_TOUCHID_PEN ((VYR_TouchID)-2)

/* Positions and pressure from 0 to 1. */
typedef struct VYR_Finger {
  VYR_FingerID id;
  float x, y;
  float pressure;
} VYR_Finger;

/* All touch devices, then 0, in an array to free with VYR_FreeMemory; count may be NULL. NULL with an error. */
VYR_TouchID *VYR_GetTouchDevices(int *count);

/* NULL, or -1, for an unknown device. */
const char *VYR_GetTouchDeviceName(VYR_TouchID id);
int VYR_GetTouchDeviceType(VYR_TouchID id);

/* The fingers that are down, then NULL, in one block to free with VYR_FreeMemory. NULL with an error. */
VYR_Finger **VYR_GetTouchFingers(VYR_TouchID id, int *count);

#ifdef __cplusplus
}
#endif
#endif
