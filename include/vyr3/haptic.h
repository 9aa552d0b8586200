/* Force feedback. No driver has such devices here: the list is empty, and nothing can be opened. Gamepads rumble by
   VYR_RumbleGamepad. One thread. */
#ifndef VYR_HAPTIC_H
#define VYR_HAPTIC_H
#include <stdbool.h>
#include <stdint.h>
#include <vyr3/joystick.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_Haptic VYR_Haptic;
typedef uint32_t VYR_HapticID; /* never 0 */

/* Kinds of effects, and what devices can do besides. */
#define VYR_HAPTIC_SINE 0x2u
#define VYR_HAPTIC_LEFTRIGHT 0x800u
#define VYR_HAPTIC_GAIN 0x10000u
#define VYR_HAPTIC_AUTOCENTER 0x20000u
#define VYR_HAPTIC_STATUS 0x40000u
#define VYR_HAPTIC_PAUSE 0x80000u

/* Lengths in milliseconds. */
typedef struct VYR_HapticSine {
  uint16_t type;
  uint8_t direction_kind; /* always 1: along the device's first axis */
  uint32_t length;
  uint16_t period;
  int16_t magnitude;
  uint16_t attack_length, fade_length;
} VYR_HapticSine;
typedef struct VYR_HapticLeftRight {
  uint16_t type;
  uint32_t length;
  uint16_t large_magnitude, small_magnitude;
} VYR_HapticLeftRight;
typedef union VYR_HapticEffect {
  uint16_t type;
  VYR_HapticSine sine;
  VYR_HapticLeftRight leftright;
  uint8_t room[72]; /* for kinds to come */
} VYR_HapticEffect;

/* Their ids, then 0, in an array to free with VYR_FreeMemory; count may be NULL. NULL with an error. */
VYR_HapticID *VYR_GetHaptics(int *count);
const char *VYR_GetHapticNameForID(VYR_HapticID id);
bool VYR_IsMouseHaptic(void);
bool VYR_IsJoystickHaptic(VYR_Joystick *joystick);

/* NULL with an error. An open one is given again; close it as often. */
VYR_Haptic *VYR_OpenHaptic(VYR_HapticID id);
VYR_Haptic *VYR_OpenHapticFromMouse(void);
VYR_Haptic *VYR_OpenHapticFromJoystick(VYR_Joystick *joystick);
void VYR_CloseHaptic(VYR_Haptic *haptic);
VYR_Haptic *VYR_GetHapticFromID(VYR_HapticID id); /* NULL without an error when it isn't open */

/* 0, NULL or -1 with an error. */
VYR_HapticID VYR_GetHapticID(VYR_Haptic *haptic);
const char *VYR_GetHapticName(VYR_Haptic *haptic);
int VYR_GetMaxHapticEffects(VYR_Haptic *haptic);
int VYR_GetMaxHapticEffectsPlaying(VYR_Haptic *haptic);
uint32_t VYR_GetHapticFeatures(VYR_Haptic *haptic);
int VYR_GetNumHapticAxes(VYR_Haptic *haptic);
bool VYR_HapticEffectSupported(VYR_Haptic *haptic, const VYR_HapticEffect *effect);

/* The effect's number, for the functions below; -1 with an error. */
int VYR_CreateHapticEffect(VYR_Haptic *haptic, const VYR_HapticEffect *effect);
bool VYR_UpdateHapticEffect(VYR_Haptic *haptic, int effect, const VYR_HapticEffect *data);
bool VYR_RunHapticEffect(VYR_Haptic *haptic, int effect, uint32_t iterations);
bool VYR_StopHapticEffect(VYR_Haptic *haptic, int effect);
void VYR_DestroyHapticEffect(VYR_Haptic *haptic, int effect);
bool VYR_GetHapticEffectStatus(VYR_Haptic *haptic, int effect); /* whether it plays */

/* Both from 0 to 100. */
bool VYR_SetHapticGain(VYR_Haptic *haptic, int gain);
bool VYR_SetHapticAutocenter(VYR_Haptic *haptic, int autocenter);
bool VYR_PauseHaptic(VYR_Haptic *haptic);
bool VYR_ResumeHaptic(VYR_Haptic *haptic);
bool VYR_StopHapticEffects(VYR_Haptic *haptic);

/* A simple rumble: initialise once, then play with a strength from 0 to 1. */
bool VYR_HapticRumbleSupported(VYR_Haptic *haptic);
bool VYR_InitHapticRumble(VYR_Haptic *haptic);
bool VYR_PlayHapticRumble(VYR_Haptic *haptic, float strength, uint32_t length);
bool VYR_StopHapticRumble(VYR_Haptic *haptic);

#ifdef __cplusplus
}
#endif
#endif
