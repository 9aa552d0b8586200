// What a driver for force feedback offers. The haptic functions' thread.
#pragma once
#include <vyr3/haptic.h>

struct HapticSlot {
  VYR_HapticEffect effect;  // as it was last given
  void *hweffect;           // the driver's; null: free
};

struct VYR_Haptic {
  VYR_HapticID instance_id;
  char *name;
  // The driver's open fills these in; it frees the slots in its close.
  HapticSlot *effects;
  int neffects, nplaying;
  uint32_t supported;
  int naxes;

  int ref_count;
  int rumble_id;  // the slot of VYR_InitHapticRumble's effect; -1: none
  VYR_HapticEffect rumble_effect;
  void *hwdata;
  VYR_Haptic *next;
};

// There is one driver; it has no devices.
int VYR_SYS_NumHaptics();
VYR_HapticID VYR_SYS_HapticInstanceID(int index);
const char *VYR_SYS_HapticName(int index);
bool VYR_SYS_HapticOpen(VYR_Haptic *haptic);
int VYR_SYS_HapticMouse();  // the index of the mouse's device, or -1
bool VYR_SYS_JoystickIsHaptic(VYR_Joystick *joystick);
bool VYR_SYS_HapticOpenFromJoystick(VYR_Haptic *haptic, VYR_Joystick *joystick);
bool VYR_SYS_JoystickSameHaptic(VYR_Haptic *haptic, VYR_Joystick *joystick);
void VYR_SYS_HapticClose(VYR_Haptic *haptic);
bool VYR_SYS_HapticNewEffect(VYR_Haptic *haptic, HapticSlot *slot, const VYR_HapticEffect *effect);
bool VYR_SYS_HapticUpdateEffect(VYR_Haptic *haptic, HapticSlot *slot, const VYR_HapticEffect *effect);
bool VYR_SYS_HapticRunEffect(VYR_Haptic *haptic, HapticSlot *slot, uint32_t iterations);
bool VYR_SYS_HapticStopEffect(VYR_Haptic *haptic, HapticSlot *slot);
void VYR_SYS_HapticDestroyEffect(VYR_Haptic *haptic, HapticSlot *slot);   // clears hweffect
int VYR_SYS_HapticGetEffectStatus(VYR_Haptic *haptic, HapticSlot *slot);  // 1 playing, 0 not, -1 with an error
bool VYR_SYS_HapticSetGain(VYR_Haptic *haptic, int gain);
bool VYR_SYS_HapticSetAutocenter(VYR_Haptic *haptic, int autocenter);
bool VYR_SYS_HapticPause(VYR_Haptic *haptic);
bool VYR_SYS_HapticResume(VYR_Haptic *haptic);
bool VYR_SYS_HapticStopAll(VYR_Haptic *haptic);

bool VYR_InitHaptics();
void VYR_QuitHaptics();
