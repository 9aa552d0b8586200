// The last driver: it has no devices, but always starts. With the joysticks locked.
#include "joystick_p.h"

const VYR_JoystickDriver kNoJoysticksDriver = {};
