/* Joysticks as they are: numbered axes, buttons and hats. Whoever wants "the left stick" takes gamepad.h. Start with
   VYR_INIT_JOYSTICK; VYR_EVENT_JOYSTICK_ADDED then tells of each device, also of those that are already there.
   Buttons, axes and the like only tell of what is open.

   VYR_EVENT_JOYSTICK_...                 in VYR_Event, with the joystick's id in which
   ADDED, REMOVED, UPDATE_COMPLETE        device
   AXIS_MOTION, BALL_MOTION, HAT_MOTION   axis, ball, hat
   BUTTON_DOWN, BUTTON_UP                 joystick_button
   BATTERY_UPDATED                        battery

   Any thread. The joysticks are locked while they are updated and while their events are sent. The callbacks below, and
   event filters and watchers that get such an event, may use joysticks and gamepads, but must wait for nobody else who
   uses them, or both hang. So play no sounds there, as the callback of an audio stream or of the mixer may be reading a
   pad: for a click when a button goes down, take the event with VYR_PollEvent, and play it then. Lock no mutex that
   another thread holds while it uses joysticks, and start or end no subsystem while another thread does.
   Event filters and watchers that get any other event may use joysticks only if no other thread does. */
#ifndef VYR_JOYSTICK_H
#define VYR_JOYSTICK_H
#include <stdbool.h>
#include <stdint.h>
#include <vyr3/guid.h>
#include <vyr3/interface.h>
#include <vyr3/power.h>
#include <vyr3/properties.h>
#include <vyr3/sensor.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_Joystick VYR_Joystick;
typedef uint32_t VYR_JoystickID; /* as events tell it; never 0. A device that comes back gets another one. */

typedef enum VYR_JoystickType {
  VYR_JOYSTICK_TYPE_UNKNOWN,
  VYR_JOYSTICK_TYPE_GAMEPAD,
  VYR_JOYSTICK_TYPE_WHEEL,
  VYR_JOYSTICK_TYPE_ARCADE_STICK,
  VYR_JOYSTICK_TYPE_FLIGHT_STICK,
  VYR_JOYSTICK_TYPE_DANCE_PAD,
  VYR_JOYSTICK_TYPE_GUITAR,
  VYR_JOYSTICK_TYPE_DRUM_KIT,
  VYR_JOYSTICK_TYPE_ARCADE_PAD,
  VYR_JOYSTICK_TYPE_THROTTLE
} VYR_JoystickType;

/* A hat is 0 in its middle, else one or two of these. */
#define VYR_HAT_CENTERED 0
#define VYR_HAT_UP 1
#define VYR_HAT_RIGHT 2
#define VYR_HAT_DOWN 4
#define VYR_HAT_LEFT 8

/* -- Devices that need not be open -- */

bool VYR_HasJoystick(void);
/* Their ids, then 0, in an array to free with VYR_FreeMemory; count may be NULL. NULL with an error. */
VYR_JoystickID *VYR_GetJoysticks(int *count);

/* For an unknown id NULL, 0 or -1. Names stay known after their devices are gone. */
const char *VYR_GetJoystickNameForID(VYR_JoystickID id);
const char *VYR_GetJoystickPathForID(VYR_JoystickID id);
int VYR_GetJoystickPlayerIndexForID(VYR_JoystickID id);
VYR_GUID VYR_GetJoystickGUIDForID(VYR_JoystickID id);
uint16_t VYR_GetJoystickVendorForID(VYR_JoystickID id);
uint16_t VYR_GetJoystickProductForID(VYR_JoystickID id);
uint16_t VYR_GetJoystickProductVersionForID(VYR_JoystickID id);
VYR_JoystickType VYR_GetJoystickTypeForID(VYR_JoystickID id);

/* What a GUID says of its device; each output may be NULL. crc16 is that of the device's name. */
void VYR_GetJoystickGUIDInfo(VYR_GUID guid, uint16_t *vendor, uint16_t *product, uint16_t *version, uint16_t *crc16);

/* -- Open joysticks. They stay when the device is pulled out, until they are closed. -- */

/* NULL with an error. An open one is given again; close it as often. */
VYR_Joystick *VYR_OpenJoystick(VYR_JoystickID id);
void VYR_CloseJoystick(VYR_Joystick *joystick);

/* NULL without an error when it isn't open. */
VYR_Joystick *VYR_GetJoystickFromID(VYR_JoystickID id);
VYR_Joystick *VYR_GetJoystickFromPlayerIndex(int player_index);

bool VYR_JoystickConnected(VYR_Joystick *joystick);
VYR_JoystickID VYR_GetJoystickID(VYR_Joystick *joystick);
const char *VYR_GetJoystickName(VYR_Joystick *joystick);
const char *VYR_GetJoystickPath(VYR_Joystick *joystick);
const char *VYR_GetJoystickSerial(VYR_Joystick *joystick);
VYR_GUID VYR_GetJoystickGUID(VYR_Joystick *joystick);
uint16_t VYR_GetJoystickVendor(VYR_Joystick *joystick);
uint16_t VYR_GetJoystickProduct(VYR_Joystick *joystick);
uint16_t VYR_GetJoystickProductVersion(VYR_Joystick *joystick);
uint16_t VYR_GetJoystickFirmwareVersion(VYR_Joystick *joystick);
VYR_JoystickType VYR_GetJoystickType(VYR_Joystick *joystick);
int VYR_GetJoystickConnectionState(VYR_Joystick *joystick); /* 0 unknown, -1 with an error */

/* What it can do, as booleans; the set lives as long as the joystick. */
#define VYR_PROP_JOYSTICK_CAP_RGB_LED "VYR.joystick.cap.rgb_led"
#define VYR_PROP_JOYSTICK_CAP_RUMBLE "VYR.joystick.cap.rumble"
#define VYR_PROP_JOYSTICK_CAP_TRIGGER_RUMBLE "VYR.joystick.cap.trigger_rumble"
VYR_PropertiesID VYR_GetJoystickProperties(VYR_Joystick *joystick);

/* Players are counted from 0; -1: none. Whoever had the number gets the lowest free one. */
int VYR_GetJoystickPlayerIndex(VYR_Joystick *joystick);
bool VYR_SetJoystickPlayerIndex(VYR_Joystick *joystick, int player_index);

/* The battery's state (a VYR_PowerState; -1 with an error), and its charge in percent or -1. */
int VYR_GetJoystickPowerInfo(VYR_Joystick *joystick, int *percent);

/* -- Its state, as of the last update. Events tell of each change, but for one: some devices say at first that an axis
   is at its end, so that its first way from there to the middle isn't told. -- */

/* Asks all devices, as fetching events does by itself. */
void VYR_UpdateJoysticks(void);

/* -1 with an error. */
int VYR_GetNumJoystickAxes(VYR_Joystick *joystick);
int VYR_GetNumJoystickBalls(VYR_Joystick *joystick);
int VYR_GetNumJoystickHats(VYR_Joystick *joystick);
int VYR_GetNumJoystickButtons(VYR_Joystick *joystick);

int16_t VYR_GetJoystickAxis(VYR_Joystick *joystick, int axis);
/* Where the axis was at first; false when it hasn't told yet. */
bool VYR_GetJoystickAxisInitialState(VYR_Joystick *joystick, int axis, int16_t *state);
uint8_t VYR_GetJoystickHat(VYR_Joystick *joystick, int hat);
bool VYR_GetJoystickButton(VYR_Joystick *joystick, int button);
/* How far a trackball went since the last call. */
bool VYR_GetJoystickBall(VYR_Joystick *joystick, int ball, int *dx, int *dy);

/* The events of gamepads' buttons and axes are made of these: without them, or where a filter drops them, gamepads only
   have their state. */
void VYR_SetJoystickEventsEnabled(bool enabled);
bool VYR_JoystickEventsEnabled(void);

/* -- What it does. False with an error when it can't. -- */

/* Strengths up to 65535, for at most 65 seconds; 0 milliseconds stop it. */
bool VYR_RumbleJoystick(VYR_Joystick *joystick, uint16_t low_frequency, uint16_t high_frequency, uint32_t duration_ms);
bool VYR_RumbleJoystickTriggers(VYR_Joystick *joystick, uint16_t left, uint16_t right, uint32_t duration_ms);
bool VYR_SetJoystickLED(VYR_Joystick *joystick, uint8_t red, uint8_t green, uint8_t blue);
/* Bytes that only the device knows. */
bool VYR_SendJoystickEffect(VYR_Joystick *joystick, const void *data, int size);

/* For several calls that belong together. Send no events and wait for no thread meanwhile. */
void VYR_LockJoysticks(void);
void VYR_UnlockJoysticks(void);

/* -- Virtual joysticks: devices that the application plays itself -- */

typedef struct VYR_VirtualJoystickTouchpadDesc {
  uint16_t nfingers;
  uint16_t reserved[3];
} VYR_VirtualJoystickTouchpadDesc;

typedef struct VYR_VirtualJoystickSensorDesc {
  VYR_SensorType type;
  float rate; /* reports a second */
} VYR_VirtualJoystickSensorDesc;

/* The callbacks run with the joysticks locked, and may use them, too. */
typedef void (*VYR_VirtualJoystickUpdate)(void *userdata);
typedef void (*VYR_VirtualJoystickSetPlayerIndex)(void *userdata, int player_index);
typedef bool (*VYR_VirtualJoystickRumble)(void *userdata, uint16_t low_or_left, uint16_t high_or_right);
typedef bool (*VYR_VirtualJoystickSetLED)(void *userdata, uint8_t red, uint8_t green, uint8_t blue);
typedef bool (*VYR_VirtualJoystickSendEffect)(void *userdata, const void *data, int size);
typedef bool (*VYR_VirtualJoystickSetSensorsEnabled)(void *userdata, bool enabled);

/* Begin with VYR_INIT_INTERFACE. Up to 255 of each kind. Gamepads that are attached together, and whose buttons or axes
   differ, need different ids or, without ids, names that differ in their first 9 letters: otherwise they share one
   mapping. */
typedef struct VYR_VirtualJoystickDesc {
  uint32_t version;
  uint16_t type; /* VYR_JoystickType */
  uint16_t reserved;
  uint16_t vendor_id, product_id;
  uint16_t naxes, nbuttons, nballs, nhats, ntouchpads, nsensors;
  uint16_t reserved2[2];
  /* Of a gamepad: a bit for each VYR_GamepadButton and VYR_GamepadAxis that it has, in the order of its buttons and
     axes. 0: the first ones. */
  uint32_t button_mask, axis_mask;
  const char *name; /* NULL: one that fits the type */
  const VYR_VirtualJoystickTouchpadDesc *touchpads;
  const VYR_VirtualJoystickSensorDesc *sensors;
  void *userdata;
  VYR_VirtualJoystickUpdate Update; /* at each update: time to call the setters below */
  VYR_VirtualJoystickSetPlayerIndex SetPlayerIndex;
  VYR_VirtualJoystickRumble Rumble, RumbleTriggers;
  VYR_VirtualJoystickSetLED SetLED;
  VYR_VirtualJoystickSendEffect SendEffect;
  VYR_VirtualJoystickSetSensorsEnabled SetSensorsEnabled;
  VYR_VirtualJoystickUpdate Cleanup; /* once, when the device goes, or can't be attached */
} VYR_VirtualJoystickDesc;

/* 0 with an error. */
VYR_JoystickID VYR_AttachVirtualJoystick(const VYR_VirtualJoystickDesc *desc);
bool VYR_DetachVirtualJoystick(VYR_JoystickID id);
bool VYR_IsJoystickVirtual(VYR_JoystickID id);

/* What it reports at the next update. Axes begin and rest at 0, a gamepad's triggers at -32768. False with an error. */
bool VYR_SetJoystickVirtualAxis(VYR_Joystick *joystick, int axis, int16_t value);
bool VYR_SetJoystickVirtualBall(VYR_Joystick *joystick, int ball, int16_t xrel, int16_t yrel);
bool VYR_SetJoystickVirtualButton(VYR_Joystick *joystick, int button, bool down);
bool VYR_SetJoystickVirtualHat(VYR_Joystick *joystick, int hat, uint8_t value);
bool VYR_SetJoystickVirtualTouchpad(VYR_Joystick *joystick, int touchpad, int finger, bool down, float x, float y,
                                    float pressure);
bool VYR_SendJoystickVirtualSensorData(VYR_Joystick *joystick, VYR_SensorType type, uint64_t sensor_timestamp,
                                       const float *data, int num_values);

#ifdef __cplusplus
}
#endif
#endif
