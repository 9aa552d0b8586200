/* Gamepads: joysticks whose buttons and sticks are known by their place. What is where on a device is told by a
   mapping: a line of text that comes from a file, a hint, the application, or the device's driver. Start with
   VYR_INIT_GAMEPAD; VYR_EVENT_GAMEPAD_ADDED then tells of each device, also of those that are already there.
   Buttons, axes and the like only tell of what is open.

   VYR_EVENT_GAMEPAD_...                                in VYR_Event, with the joystick's id in which
   ADDED, REMOVED, REMAPPED, UPDATE_COMPLETE,
   STEAM_HANDLE_UPDATED                                 device
   AXIS_MOTION                                          axis: its axis is a VYR_GamepadAxis
   BUTTON_DOWN, BUTTON_UP                               joystick_button: its button is a VYR_GamepadButton. One that an
                                                        axis drives is told again at each movement
   TOUCHPAD_DOWN, TOUCHPAD_MOTION, TOUCHPAD_UP          touchpad
   SENSOR_UPDATE                                        gamepad_sensor: its sensor is a VYR_SensorType

   ENV:gamecontrollerdb.txt is read at the start, or the file that the hint VYR_GAMECONTROLLERCONFIG_FILE names. For
   threads see joystick.h. */
#ifndef VYR_GAMEPAD_H
#define VYR_GAMEPAD_H
#include <stdbool.h>
#include <stdint.h>
#include <vyr3/iostream.h>
#include <vyr3/joystick.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_Gamepad VYR_Gamepad;

typedef enum VYR_GamepadType {
  VYR_GAMEPAD_TYPE_UNKNOWN,
  VYR_GAMEPAD_TYPE_STANDARD,
  VYR_GAMEPAD_TYPE_XBOX360,
  VYR_GAMEPAD_TYPE_XBOXONE,
  VYR_GAMEPAD_TYPE_PS3,
  VYR_GAMEPAD_TYPE_PS4,
  VYR_GAMEPAD_TYPE_PS5,
  VYR_GAMEPAD_TYPE_SWITCHPRO,
  VYR_GAMEPAD_TYPE_JOYCONLEFT,
  VYR_GAMEPAD_TYPE_JOYCONRIGHT,
  VYR_GAMEPAD_TYPE_JOYCONPAIR,
  VYR_GAMEPAD_TYPE_GAMECUBE,
  VYR_GAMEPAD_TYPE_STEAM
} VYR_GamepadType;

/* The first four by their place, whatever is printed on them: see VYR_GetGamepadButtonLabel. */
typedef enum VYR_GamepadButton {
  VYR_GAMEPAD_BUTTON_INVALID = -1,
  VYR_GAMEPAD_BUTTON_SOUTH,
  VYR_GAMEPAD_BUTTON_EAST,
  VYR_GAMEPAD_BUTTON_WEST,
  VYR_GAMEPAD_BUTTON_NORTH,
  VYR_GAMEPAD_BUTTON_BACK,
  VYR_GAMEPAD_BUTTON_GUIDE,
  VYR_GAMEPAD_BUTTON_START,
  VYR_GAMEPAD_BUTTON_LEFT_STICK,
  VYR_GAMEPAD_BUTTON_RIGHT_STICK,
  VYR_GAMEPAD_BUTTON_LEFT_SHOULDER,
  VYR_GAMEPAD_BUTTON_RIGHT_SHOULDER,
  VYR_GAMEPAD_BUTTON_DPAD_UP,
  VYR_GAMEPAD_BUTTON_DPAD_DOWN,
  VYR_GAMEPAD_BUTTON_DPAD_LEFT,
  VYR_GAMEPAD_BUTTON_DPAD_RIGHT,
  VYR_GAMEPAD_BUTTON_MISC1,
  VYR_GAMEPAD_BUTTON_PADDLE1,
  VYR_GAMEPAD_BUTTON_PADDLE2,
  VYR_GAMEPAD_BUTTON_PADDLE3,
  VYR_GAMEPAD_BUTTON_PADDLE4,
  VYR_GAMEPAD_BUTTON_TOUCHPAD,
  VYR_GAMEPAD_BUTTON_MISC2,
  VYR_GAMEPAD_BUTTON_MISC3,
  VYR_GAMEPAD_BUTTON_MISC4,
  VYR_GAMEPAD_BUTTON_MISC5,
  VYR_GAMEPAD_BUTTON_MISC6,
  VYR_GAMEPAD_BUTTON_COUNT
} VYR_GamepadButton;

/* Sticks go from -32768 (left, up) to 32767, triggers from 0 to 32767. */
typedef enum VYR_GamepadAxis {
  VYR_GAMEPAD_AXIS_INVALID = -1,
  VYR_GAMEPAD_AXIS_LEFTX,
  VYR_GAMEPAD_AXIS_LEFTY,
  VYR_GAMEPAD_AXIS_RIGHTX,
  VYR_GAMEPAD_AXIS_RIGHTY,
  VYR_GAMEPAD_AXIS_LEFT_TRIGGER,
  VYR_GAMEPAD_AXIS_RIGHT_TRIGGER,
  VYR_GAMEPAD_AXIS_COUNT
} VYR_GamepadAxis;

/* What is printed on the first four buttons. */
typedef enum VYR_GamepadButtonLabel {
  VYR_GAMEPAD_BUTTON_LABEL_UNKNOWN,
  VYR_GAMEPAD_BUTTON_LABEL_A,
  VYR_GAMEPAD_BUTTON_LABEL_B,
  VYR_GAMEPAD_BUTTON_LABEL_X,
  VYR_GAMEPAD_BUTTON_LABEL_Y,
  VYR_GAMEPAD_BUTTON_LABEL_SOUTH_SYMBOL,
  VYR_GAMEPAD_BUTTON_LABEL_EAST_SYMBOL,
  VYR_GAMEPAD_BUTTON_LABEL_WEST_SYMBOL,
  VYR_GAMEPAD_BUTTON_LABEL_NORTH_SYMBOL
} VYR_GamepadButtonLabel;

/* -- Mappings --

   GUID,name,a:b0,leftx:a0,dpup:h0.1,platform:MorphOS,
   An element, a colon, and the joystick's button (b1), axis (a2, a2~ the other way round, +a2 half of it) or hat
   (h0.4). "default" in place of the GUID serves all devices without a mapping, the name "*" stands for the device's
   own. With hint:VYR_GAMECONTROLLER_USE_BUTTON_LABELS:=1, or hint:VYR_GAMECONTROLLER_USE_GAMECUBE_LABELS:=1, the
   letters a, b, x and y aren't places, but what is printed on the buttons.

   No mapping is built in. This one, all in one line of ~/.config/morphos/gamecontrollerdb.txt, suits many on Linux:
   default,*,a:b0,b:b1,x:b2,y:b3,leftshoulder:b4,rightshoulder:b5,back:b6,start:b7,guide:b8,leftstick:b9,rightstick:b10,
   dpup:h0.1,dpright:h0.2,dpdown:h0.4,dpleft:h0.8,leftx:a0,lefty:a1,rightx:a2,righty:a3,lefttrigger:a4,righttrigger:a5,
   platform:MorphOS,
   PlayStation pads report their triggers as buttons, too. For them, write these in place of the same elements:
   x:b3,y:b2,back:b8,start:b9,guide:b10,leftstick:b11,rightstick:b12 */

/* 1 for a new mapping, 0 for a changed one or one whose hint isn't set, -1 with an error. */
int VYR_AddGamepadMapping(const char *mapping);
/* The lines for this platform; how many were new, -1 with an error, whose numbers stand in iostream.h. */
int VYR_AddGamepadMappingsFromFile(const char *file);
int VYR_AddGamepadMappingsFromIO(VYR_IOStream *source, bool closeio);
/* Forgets all mappings and reads the file and the hints again. */
bool VYR_ReloadGamepadMappings(void);

/* All mappings, then NULL, in one block to free with VYR_FreeMemory; count may be NULL. NULL with an error. */
char **VYR_GetGamepadMappings(int *count);
/* One of them; free it with VYR_FreeMemory. NULL when there is none. */
char *VYR_GetGamepadMappingForGUID(VYR_GUID guid);
char *VYR_GetGamepadMappingForID(VYR_JoystickID id);
char *VYR_GetGamepadMapping(VYR_Gamepad *gamepad);
/* For this device and all with its GUID, whatever GUID the text has; NULL: nothing on them is bound. */
bool VYR_SetGamepadMapping(VYR_JoystickID id, const char *mapping);

/* The names in mappings: -1, 0 or NULL for what has none. */
VYR_GamepadType VYR_GetGamepadTypeFromString(const char *text);
const char *VYR_GetGamepadStringForType(VYR_GamepadType type);
VYR_GamepadAxis VYR_GetGamepadAxisFromString(const char *text);
const char *VYR_GetGamepadStringForAxis(VYR_GamepadAxis axis);
VYR_GamepadButton VYR_GetGamepadButtonFromString(const char *text);
const char *VYR_GetGamepadStringForButton(VYR_GamepadButton button);

/* -- Devices that need not be open; as in joystick.h -- */

bool VYR_HasGamepad(void);
VYR_JoystickID *VYR_GetGamepads(int *count);
bool VYR_IsGamepad(VYR_JoystickID id);
const char *VYR_GetGamepadNameForID(VYR_JoystickID id);
const char *VYR_GetGamepadPathForID(VYR_JoystickID id);
int VYR_GetGamepadPlayerIndexForID(VYR_JoystickID id);
VYR_GUID VYR_GetGamepadGUIDForID(VYR_JoystickID id);
uint16_t VYR_GetGamepadVendorForID(VYR_JoystickID id);
uint16_t VYR_GetGamepadProductForID(VYR_JoystickID id);
uint16_t VYR_GetGamepadProductVersionForID(VYR_JoystickID id);
/* As its mapping says, or as the device itself does. */
VYR_GamepadType VYR_GetGamepadTypeForID(VYR_JoystickID id);
VYR_GamepadType VYR_GetRealGamepadTypeForID(VYR_JoystickID id);

/* -- Open gamepads -- */

/* NULL with an error. An open one is given again; close it as often. */
VYR_Gamepad *VYR_OpenGamepad(VYR_JoystickID id);
void VYR_CloseGamepad(VYR_Gamepad *gamepad);
VYR_Gamepad *VYR_GetGamepadFromID(VYR_JoystickID id); /* NULL without an error when it isn't open */
VYR_Gamepad *VYR_GetGamepadFromPlayerIndex(int player_index);

/* The joystick below; it stays the gamepad's. */
VYR_Joystick *VYR_GetGamepadJoystick(VYR_Gamepad *gamepad);
bool VYR_GamepadConnected(VYR_Gamepad *gamepad);
VYR_JoystickID VYR_GetGamepadID(VYR_Gamepad *gamepad);
VYR_PropertiesID VYR_GetGamepadProperties(VYR_Gamepad *gamepad); /* those of the joystick */
const char *VYR_GetGamepadName(VYR_Gamepad *gamepad);
const char *VYR_GetGamepadPath(VYR_Gamepad *gamepad);
const char *VYR_GetGamepadSerial(VYR_Gamepad *gamepad);
VYR_GamepadType VYR_GetGamepadType(VYR_Gamepad *gamepad);
VYR_GamepadType VYR_GetRealGamepadType(VYR_Gamepad *gamepad);
int VYR_GetGamepadPlayerIndex(VYR_Gamepad *gamepad);
bool VYR_SetGamepadPlayerIndex(VYR_Gamepad *gamepad, int player_index);
uint16_t VYR_GetGamepadVendor(VYR_Gamepad *gamepad);
uint16_t VYR_GetGamepadProduct(VYR_Gamepad *gamepad);
uint16_t VYR_GetGamepadProductVersion(VYR_Gamepad *gamepad);
uint16_t VYR_GetGamepadFirmwareVersion(VYR_Gamepad *gamepad);
uint64_t VYR_GetGamepadSteamHandle(VYR_Gamepad *gamepad); /* of the launcher that put it there; 0: none */
int VYR_GetGamepadConnectionState(VYR_Gamepad *gamepad);
int VYR_GetGamepadPowerInfo(VYR_Gamepad *gamepad, int *percent);

/* -- Its state, as of the last update -- */

void VYR_UpdateGamepads(void);
bool VYR_GamepadHasAxis(VYR_Gamepad *gamepad, VYR_GamepadAxis axis);
bool VYR_GamepadHasButton(VYR_Gamepad *gamepad, VYR_GamepadButton button);
int16_t VYR_GetGamepadAxis(VYR_Gamepad *gamepad, VYR_GamepadAxis axis);
bool VYR_GetGamepadButton(VYR_Gamepad *gamepad, VYR_GamepadButton button);
VYR_GamepadButtonLabel VYR_GetGamepadButtonLabel(VYR_Gamepad *gamepad, VYR_GamepadButton button);
VYR_GamepadButtonLabel VYR_GetGamepadButtonLabelForType(VYR_GamepadType type, VYR_GamepadButton button);

/* Names that the platform has for them: none here, always NULL. */
const char *VYR_GetGamepadPlatformNameForAxis(VYR_Gamepad *gamepad, VYR_GamepadAxis axis);
const char *VYR_GetGamepadPlatformNameForButton(VYR_Gamepad *gamepad, VYR_GamepadButton button);

/* Positions and pressure go from 0 to 1; each output may be NULL. False with an error. */
int VYR_GetNumGamepadTouchpads(VYR_Gamepad *gamepad);
int VYR_GetNumGamepadTouchpadFingers(VYR_Gamepad *gamepad, int touchpad);
bool VYR_GetGamepadTouchpadFinger(VYR_Gamepad *gamepad, int touchpad, int finger, bool *down, float *x, float *y,
                                  float *pressure);

/* Sensors send nothing until they are enabled. Up to three values. */
bool VYR_GamepadHasSensor(VYR_Gamepad *gamepad, VYR_SensorType type);
bool VYR_SetGamepadSensorEnabled(VYR_Gamepad *gamepad, VYR_SensorType type, bool enabled);
bool VYR_GamepadSensorEnabled(VYR_Gamepad *gamepad, VYR_SensorType type);
float VYR_GetGamepadSensorDataRate(VYR_Gamepad *gamepad, VYR_SensorType type);
bool VYR_GetGamepadSensorData(VYR_Gamepad *gamepad, VYR_SensorType type, float *data, int num_values);

void VYR_SetGamepadEventsEnabled(bool enabled);
bool VYR_GamepadEventsEnabled(void);

/* -- What it does; as in joystick.h -- */

bool VYR_RumbleGamepad(VYR_Gamepad *gamepad, uint16_t low_frequency, uint16_t high_frequency, uint32_t duration_ms);
bool VYR_RumbleGamepadTriggers(VYR_Gamepad *gamepad, uint16_t left, uint16_t right, uint32_t duration_ms);
bool VYR_SetGamepadLED(VYR_Gamepad *gamepad, uint8_t red, uint8_t green, uint8_t blue);
bool VYR_SendGamepadEffect(VYR_Gamepad *gamepad, const void *data, int size);

/* -- Its bindings, for applications that let users change them -- */

typedef enum VYR_GamepadBindingType {
  VYR_GAMEPAD_BINDTYPE_NONE,
  VYR_GAMEPAD_BINDTYPE_BUTTON,
  VYR_GAMEPAD_BINDTYPE_AXIS,
  VYR_GAMEPAD_BINDTYPE_HAT /* only as input; its mask is in input_min */
} VYR_GamepadBindingType;

typedef struct VYR_GamepadBinding {
  VYR_GamepadBindingType input_type;
  int32_t input, input_min, input_max;
  VYR_GamepadBindingType output_type;
  int32_t output, output_min, output_max;
} VYR_GamepadBinding;

/* All of them, then NULL, in one block to free with VYR_FreeMemory; count may be NULL. NULL with an error. */
VYR_GamepadBinding **VYR_GetGamepadBindings(VYR_Gamepad *gamepad, int *count);

#ifdef __cplusplus
}
#endif
#endif
