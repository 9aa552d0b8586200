// The driver for force feedback that has no devices.
#include <vyr3/error.h>

#include "haptic_p.h"

// Stands in where there are no force feedback devices: the questions about what exists get a plain
// no, and nearly all other calls set an error and fail. As the count is 0 and the mouse and
// joysticks have no device, the public opens give up before they reach the driver's.
static bool Refuse() { return VYR_SetError("Logic error: No haptic devices available."); }

int VYR_SYS_NumHaptics() { return 0; }
VYR_HapticID VYR_SYS_HapticInstanceID(int) { return Refuse(), 0; }
const char *VYR_SYS_HapticName(int) { return Refuse(), nullptr; }
bool VYR_SYS_HapticOpen(VYR_Haptic *) { return Refuse(); }
int VYR_SYS_HapticMouse() { return -1; }
bool VYR_SYS_JoystickIsHaptic(VYR_Joystick *) { return false; }
bool VYR_SYS_HapticOpenFromJoystick(VYR_Haptic *, VYR_Joystick *) { return Refuse(); }
bool VYR_SYS_JoystickSameHaptic(VYR_Haptic *, VYR_Joystick *) { return false; }
// Nothing to give back, since no open here succeeds.
void VYR_SYS_HapticClose(VYR_Haptic *) {}
bool VYR_SYS_HapticNewEffect(VYR_Haptic *, HapticSlot *, const VYR_HapticEffect *) { return Refuse(); }
bool VYR_SYS_HapticUpdateEffect(VYR_Haptic *, HapticSlot *, const VYR_HapticEffect *) { return Refuse(); }
bool VYR_SYS_HapticRunEffect(VYR_Haptic *, HapticSlot *, uint32_t) { return Refuse(); }
bool VYR_SYS_HapticStopEffect(VYR_Haptic *, HapticSlot *) { return Refuse(); }
void VYR_SYS_HapticDestroyEffect(VYR_Haptic *, HapticSlot *) { Refuse(); }
// Refuse runs for its error, and -1 tells a failure from an effect that isn't playing.
int VYR_SYS_HapticGetEffectStatus(VYR_Haptic *, HapticSlot *) { return Refuse(), -1; }
bool VYR_SYS_HapticSetGain(VYR_Haptic *, int) { return Refuse(); }
bool VYR_SYS_HapticSetAutocenter(VYR_Haptic *, int) { return Refuse(); }
bool VYR_SYS_HapticPause(VYR_Haptic *) { return Refuse(); }
bool VYR_SYS_HapticResume(VYR_Haptic *) { return Refuse(); }
bool VYR_SYS_HapticStopAll(VYR_Haptic *) { return Refuse(); }
