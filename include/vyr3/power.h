/* Batteries. */
#ifndef VYR_POWER_H
#define VYR_POWER_H
#ifdef __cplusplus
extern "C" {
#endif

typedef enum VYR_PowerState {
  VYR_POWERSTATE_UNKNOWN,
  VYR_POWERSTATE_ON_BATTERY,
  VYR_POWERSTATE_NO_BATTERY,
  VYR_POWERSTATE_CHARGING,
  VYR_POWERSTATE_CHARGED
} VYR_PowerState;

/* What the machine runs on, how many seconds its batteries will last, and their charge in percent; -1 is unknown.
   Either pointer may be NULL. */
VYR_PowerState VYR_GetPowerInfo(int *seconds, int *percent);

#ifdef __cplusplus
}
#endif
#endif
