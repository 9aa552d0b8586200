/* Events: all that happens to an application, in one queue. */
#ifndef VYR_EVENTS_H
#define VYR_EVENTS_H
#include <stdbool.h>
#include <stdint.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef enum VYR_EventType {
  VYR_EVENT_FIRST = 0x0,
  VYR_EVENT_QUIT = 0x100,
  VYR_EVENT_TERMINATING = 0x101,
  VYR_EVENT_LOW_MEMORY = 0x102,
  VYR_EVENT_WILL_ENTER_BACKGROUND = 0x103,
  VYR_EVENT_DID_ENTER_BACKGROUND = 0x104,
  VYR_EVENT_WILL_ENTER_FOREGROUND = 0x105,
  VYR_EVENT_DID_ENTER_FOREGROUND = 0x106,
  VYR_EVENT_LOCALE_CHANGED = 0x107,
  VYR_EVENT_SYSTEM_THEME_CHANGED = 0x108,
  VYR_EVENT_DISPLAY_ORIENTATION = 0x151,
  VYR_EVENT_DISPLAY_ADDED = 0x152,
  VYR_EVENT_DISPLAY_REMOVED = 0x153,
  VYR_EVENT_DISPLAY_MOVED = 0x154,
  VYR_EVENT_DISPLAY_DESKTOP_MODE_CHANGED = 0x155,
  VYR_EVENT_DISPLAY_CURRENT_MODE_CHANGED = 0x156,
  VYR_EVENT_DISPLAY_CONTENT_SCALE_CHANGED = 0x157,
  VYR_EVENT_DISPLAY_USABLE_BOUNDS_CHANGED = 0x158,
  VYR_EVENT_WINDOW_SHOWN = 0x202,
  VYR_EVENT_WINDOW_HIDDEN = 0x203,
  VYR_EVENT_WINDOW_EXPOSED = 0x204,
  VYR_EVENT_WINDOW_MOVED = 0x205,
  VYR_EVENT_WINDOW_RESIZED = 0x206,
  VYR_EVENT_WINDOW_PIXEL_SIZE_CHANGED = 0x207,
  VYR_EVENT_WINDOW_METAL_VIEW_RESIZED = 0x208,
  VYR_EVENT_WINDOW_MINIMIZED = 0x209,
  VYR_EVENT_WINDOW_MAXIMIZED = 0x20a,
  VYR_EVENT_WINDOW_RESTORED = 0x20b,
  VYR_EVENT_WINDOW_MOUSE_ENTER = 0x20c,
  VYR_EVENT_WINDOW_MOUSE_LEAVE = 0x20d,
  VYR_EVENT_WINDOW_FOCUS_GAINED = 0x20e,
  VYR_EVENT_WINDOW_FOCUS_LOST = 0x20f,
  VYR_EVENT_WINDOW_CLOSE_REQUESTED = 0x210,
  VYR_EVENT_WINDOW_HIT_TEST = 0x211,
  VYR_EVENT_WINDOW_ICCPROF_CHANGED = 0x212,
  VYR_EVENT_WINDOW_DISPLAY_CHANGED = 0x213,
  VYR_EVENT_WINDOW_DISPLAY_SCALE_CHANGED = 0x214,
  VYR_EVENT_WINDOW_SAFE_AREA_CHANGED = 0x215,
  VYR_EVENT_WINDOW_OCCLUDED = 0x216,
  VYR_EVENT_WINDOW_ENTER_FULLSCREEN = 0x217,
  VYR_EVENT_WINDOW_LEAVE_FULLSCREEN = 0x218,
  VYR_EVENT_WINDOW_DESTROYED = 0x219,
  VYR_EVENT_WINDOW_HDR_STATE_CHANGED = 0x21a,
  VYR_EVENT_KEY_DOWN = 0x300,
  VYR_EVENT_KEY_UP = 0x301,
  VYR_EVENT_TEXT_EDITING = 0x302,
  VYR_EVENT_TEXT_INPUT = 0x303,
  VYR_EVENT_KEYMAP_CHANGED = 0x304,
  VYR_EVENT_KEYBOARD_ADDED = 0x305,
  VYR_EVENT_KEYBOARD_REMOVED = 0x306,
  VYR_EVENT_TEXT_EDITING_CANDIDATES = 0x307,
  VYR_EVENT_SCREEN_KEYBOARD_SHOWN = 0x308,
  VYR_EVENT_SCREEN_KEYBOARD_HIDDEN = 0x309,
  VYR_EVENT_MOUSE_MOTION = 0x400,
  VYR_EVENT_MOUSE_BUTTON_DOWN = 0x401,
  VYR_EVENT_MOUSE_BUTTON_UP = 0x402,
  VYR_EVENT_MOUSE_WHEEL = 0x403,
  VYR_EVENT_MOUSE_ADDED = 0x404,
  VYR_EVENT_MOUSE_REMOVED = 0x405,
  VYR_EVENT_JOYSTICK_AXIS_MOTION = 0x600,
  VYR_EVENT_JOYSTICK_BALL_MOTION = 0x601,
  VYR_EVENT_JOYSTICK_HAT_MOTION = 0x602,
  VYR_EVENT_JOYSTICK_BUTTON_DOWN = 0x603,
  VYR_EVENT_JOYSTICK_BUTTON_UP = 0x604,
  VYR_EVENT_JOYSTICK_ADDED = 0x605,
  VYR_EVENT_JOYSTICK_REMOVED = 0x606,
  VYR_EVENT_JOYSTICK_BATTERY_UPDATED = 0x607,
  VYR_EVENT_JOYSTICK_UPDATE_COMPLETE = 0x608,
  VYR_EVENT_GAMEPAD_AXIS_MOTION = 0x650,
  VYR_EVENT_GAMEPAD_BUTTON_DOWN = 0x651,
  VYR_EVENT_GAMEPAD_BUTTON_UP = 0x652,
  VYR_EVENT_GAMEPAD_ADDED = 0x653,
  VYR_EVENT_GAMEPAD_REMOVED = 0x654,
  VYR_EVENT_GAMEPAD_REMAPPED = 0x655,
  VYR_EVENT_GAMEPAD_TOUCHPAD_DOWN = 0x656,
  VYR_EVENT_GAMEPAD_TOUCHPAD_MOTION = 0x657,
  VYR_EVENT_GAMEPAD_TOUCHPAD_UP = 0x658,
  VYR_EVENT_GAMEPAD_SENSOR_UPDATE = 0x659,
  VYR_EVENT_GAMEPAD_UPDATE_COMPLETE = 0x65a,
  VYR_EVENT_GAMEPAD_STEAM_HANDLE_UPDATED = 0x65b,
  VYR_EVENT_FINGER_DOWN = 0x700,
  VYR_EVENT_FINGER_UP = 0x701,
  VYR_EVENT_FINGER_MOTION = 0x702,
  VYR_EVENT_FINGER_CANCELED = 0x703,
  VYR_EVENT_PINCH_BEGIN = 0x710,
  VYR_EVENT_PINCH_UPDATE = 0x711,
  VYR_EVENT_PINCH_END = 0x712,
  VYR_EVENT_CLIPBOARD_UPDATE = 0x900,
  VYR_EVENT_DROP_FILE = 0x1000,
  VYR_EVENT_DROP_TEXT = 0x1001,
  VYR_EVENT_DROP_BEGIN = 0x1002,
  VYR_EVENT_DROP_COMPLETE = 0x1003,
  VYR_EVENT_DROP_POSITION = 0x1004,
  VYR_EVENT_AUDIO_DEVICE_ADDED = 0x1100,
  VYR_EVENT_AUDIO_DEVICE_REMOVED = 0x1101,
  VYR_EVENT_AUDIO_DEVICE_FORMAT_CHANGED = 0x1102,
  VYR_EVENT_SENSOR_UPDATE = 0x1200,
  VYR_EVENT_PEN_PROXIMITY_IN = 0x1300,
  VYR_EVENT_PEN_PROXIMITY_OUT = 0x1301,
  VYR_EVENT_PEN_DOWN = 0x1302,
  VYR_EVENT_PEN_UP = 0x1303,
  VYR_EVENT_PEN_BUTTON_DOWN = 0x1304,
  VYR_EVENT_PEN_BUTTON_UP = 0x1305,
  VYR_EVENT_PEN_MOTION = 0x1306,
  VYR_EVENT_PEN_AXIS = 0x1307,
  VYR_EVENT_CAMERA_DEVICE_ADDED = 0x1400,
  VYR_EVENT_CAMERA_DEVICE_REMOVED = 0x1401,
  VYR_EVENT_CAMERA_DEVICE_APPROVED = 0x1402,
  VYR_EVENT_CAMERA_DEVICE_DENIED = 0x1403,
  VYR_EVENT_RENDER_TARGETS_RESET = 0x2000,
  VYR_EVENT_RENDER_DEVICE_RESET = 0x2001,
  VYR_EVENT_RENDER_DEVICE_LOST = 0x2002,
  VYR_EVENT_POLL_SENTINEL = 0x7f00,
  VYR_EVENT_USER = 0x8000,
  VYR_EVENT_LAST = 0xffff,
  VYR_EVENT_ENUM_RANGE = 0x7fffffff /* no event: lets the type hold any number */
} VYR_EventType;

/* What all events begin with. */
typedef struct VYR_CommonEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp; /* nanoseconds, as VYR_GetTicksNS counts them */
} VYR_CommonEvent;

/* VYR_EVENT_DISPLAY_... */
typedef struct VYR_DisplayEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t displayID;
  int32_t data1, data2;
} VYR_DisplayEvent;

/* VYR_EVENT_WINDOW_...: data1 and data2 are a position, a size or a display. */
typedef struct VYR_WindowEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t windowid;
  int32_t data1, data2;
} VYR_WindowEvent;

/* VYR_EVENT_KEYBOARD_ADDED and _REMOVED */
typedef struct VYR_KeyboardDeviceEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t which;
} VYR_KeyboardDeviceEvent;

/* VYR_EVENT_KEY_DOWN and _UP */
typedef struct VYR_KeyboardEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t windowid;
  uint32_t which;
  uint32_t scancode; /* the place of the key */
  uint32_t keycode;  /* what it means in the current layout, without Shift */
  uint16_t mod;      /* VYR_MOD_... that were on */
  uint16_t raw;      /* the system's own code */
  bool down, repeat;
} VYR_KeyboardEvent;

/* VYR_EVENT_TEXT_EDITING */
typedef struct VYR_TextEditingEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t windowid;
  const char *text;
  int32_t start, length;
} VYR_TextEditingEvent;

/* VYR_EVENT_TEXT_EDITING_CANDIDATES */
typedef struct VYR_TextEditingCandidatesEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t windowid;
  const char *const *candidates;
  int32_t num_candidates, selected_candidate;
  bool horizontal;
} VYR_TextEditingCandidatesEvent;

/* VYR_EVENT_TEXT_INPUT, between VYR_StartTextInput and VYR_StopTextInput */
typedef struct VYR_TextInputEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t windowid;
  const char *text;
} VYR_TextInputEvent;

/* VYR_EVENT_MOUSE_ADDED and _REMOVED */
typedef struct VYR_MouseDeviceEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t which;
} VYR_MouseDeviceEvent;

/* VYR_EVENT_MOUSE_MOTION */
typedef struct VYR_MouseMotionEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t windowid;
  uint32_t which;
  uint32_t state; /* the pressed buttons: VYR_BUTTON_MASK(VYR_BUTTON_LEFT) and so on */
  float x, y;
  float xrel, yrel;
} VYR_MouseMotionEvent;

/* VYR_EVENT_MOUSE_BUTTON_DOWN and _UP */
typedef struct VYR_MouseButtonEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t windowid;
  uint32_t which;
  uint8_t button; /* VYR_BUTTON_LEFT, ... */
  bool down;
  uint8_t clicks;
  uint8_t padding;
  float x, y;
} VYR_MouseButtonEvent;

/* VYR_EVENT_MOUSE_WHEEL */
typedef struct VYR_MouseWheelEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t windowid;
  uint32_t which;
  float x, y;         /* to the right and away from the user are above 0 */
  uint32_t direction; /* 1: flipped */
  float mouse_x, mouse_y;
  int32_t integer_x, integer_y;
} VYR_MouseWheelEvent;

/* VYR_EVENT_JOYSTICK_AXIS_MOTION and VYR_EVENT_GAMEPAD_AXIS_MOTION */
typedef struct VYR_JoystickAxisEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t which;
  uint8_t axis;
  uint8_t padding[3];
  int16_t value;
} VYR_JoystickAxisEvent;

/* VYR_EVENT_JOYSTICK_BALL_MOTION */
typedef struct VYR_JoystickBallEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t which;
  uint8_t ball;
  uint8_t padding[3];
  int16_t xrel, yrel;
} VYR_JoystickBallEvent;

/* VYR_EVENT_JOYSTICK_HAT_MOTION */
typedef struct VYR_JoystickHatEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t which;
  uint8_t hat, value;
} VYR_JoystickHatEvent;

/* VYR_EVENT_JOYSTICK_BUTTON_... and VYR_EVENT_GAMEPAD_BUTTON_... */
typedef struct VYR_JoystickButtonEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t which;
  uint8_t button;
  bool down;
} VYR_JoystickButtonEvent;

/* The other events of joysticks, gamepads and cameras */
typedef struct VYR_JoystickDeviceEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t which;
} VYR_JoystickDeviceEvent;

/* VYR_EVENT_JOYSTICK_BATTERY_UPDATED */
typedef struct VYR_JoystickBatteryEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t which;
  int32_t state, percent;
} VYR_JoystickBatteryEvent;

/* VYR_EVENT_GAMEPAD_TOUCHPAD_... */
typedef struct VYR_GamepadTouchpadEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t which;
  int32_t touchpad, finger;
  float x, y, pressure;
} VYR_GamepadTouchpadEvent;

/* VYR_EVENT_GAMEPAD_SENSOR_UPDATE */
typedef struct VYR_GamepadSensorEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t which;
  int32_t sensor;
  float data[3];
  uint32_t padding;
  uint64_t sensor_timestamp;
} VYR_GamepadSensorEvent;

/* VYR_EVENT_FINGER_...: positions from 0 to 1 */
typedef struct VYR_TouchFingerEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint64_t touchid, fingerid;
  float x, y, dx, dy, pressure;
  uint32_t windowid;
} VYR_TouchFingerEvent;

/* VYR_EVENT_PINCH_... */
typedef struct VYR_PinchEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  float scale;
  uint32_t windowid;
} VYR_PinchEvent;

/* VYR_EVENT_CLIPBOARD_UPDATE */
typedef struct VYR_ClipboardEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  bool owner;
  int32_t num_mime_types;
  const char **mime_types;
} VYR_ClipboardEvent;

/* VYR_EVENT_DROP_... */
typedef struct VYR_DropEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t windowid;
  float x, y;
  const char *source, *data;
} VYR_DropEvent;

/* VYR_EVENT_AUDIO_DEVICE_... */
typedef struct VYR_AudioDeviceEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t which;
  bool recording;
} VYR_AudioDeviceEvent;

/* VYR_EVENT_SENSOR_UPDATE */
typedef struct VYR_SensorEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t which;
  float data[6];
  uint32_t padding;
  uint64_t sensor_timestamp;
} VYR_SensorEvent;

/* VYR_EVENT_PEN_PROXIMITY_...; in all events of pens, pen_state has the bits of VYR_PEN_INPUT_... */
typedef struct VYR_PenProximityEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t windowid;
  uint32_t which, pen_state;
  int32_t device_type;
} VYR_PenProximityEvent;

/* VYR_EVENT_PEN_MOTION */
typedef struct VYR_PenMotionEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t windowid;
  uint32_t which, pen_state;
  float x, y;
  int32_t device_type;
} VYR_PenMotionEvent;

/* VYR_EVENT_PEN_DOWN and _UP */
typedef struct VYR_PenTouchEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t windowid;
  uint32_t which, pen_state;
  float x, y;
  bool eraser, down;
  uint8_t padding[2];
  int32_t device_type;
} VYR_PenTouchEvent;

/* VYR_EVENT_PEN_BUTTON_... */
typedef struct VYR_PenButtonEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t windowid;
  uint32_t which, pen_state;
  float x, y;
  uint8_t button; /* 1 to 5 */
  bool down;
  uint8_t padding[2];
  int32_t device_type;
} VYR_PenButtonEvent;

/* VYR_EVENT_PEN_AXIS */
typedef struct VYR_PenAxisEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t windowid;
  uint32_t which, pen_state;
  float x, y;
  uint32_t axis;
  float value;
  int32_t device_type;
} VYR_PenAxisEvent;

/* VYR_EVENT_RENDER_... */
typedef struct VYR_RenderEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t windowid;
} VYR_RenderEvent;

/* VYR_EVENT_USER and above: all yours */
typedef struct VYR_UserEvent {
  VYR_EventType type;
  uint32_t reserved;
  uint64_t timestamp;
  uint32_t windowid;
  int32_t code;
  void *data1, *data2;
} VYR_UserEvent;

/* One event, 128 bytes. The type tells which member holds it. Texts stay valid until this thread takes new events. */
typedef union VYR_Event {
  uint32_t type; /* a VYR_EventType */
  VYR_CommonEvent common;
  VYR_DisplayEvent display;
  VYR_WindowEvent window;
  VYR_KeyboardDeviceEvent keyboard_device;
  VYR_KeyboardEvent key;
  VYR_TextEditingEvent text_editing;
  VYR_TextEditingCandidatesEvent candidates;
  VYR_TextInputEvent text;
  VYR_MouseDeviceEvent mouse_device;
  VYR_MouseMotionEvent motion;
  VYR_MouseButtonEvent button;
  VYR_MouseWheelEvent wheel;
  VYR_JoystickAxisEvent axis;
  VYR_JoystickBallEvent ball;
  VYR_JoystickHatEvent hat;
  VYR_JoystickButtonEvent joystick_button;
  VYR_JoystickDeviceEvent device;
  VYR_JoystickBatteryEvent battery;
  VYR_GamepadTouchpadEvent touchpad;
  VYR_GamepadSensorEvent gamepad_sensor;
  VYR_TouchFingerEvent finger;
  VYR_PinchEvent pinch;
  VYR_ClipboardEvent clipboard;
  VYR_DropEvent drop;
  VYR_AudioDeviceEvent audio_device;
  VYR_SensorEvent sensor;
  VYR_PenProximityEvent pen_proximity;
  VYR_PenMotionEvent pen_motion;
  VYR_PenTouchEvent pen_touch;
  VYR_PenButtonEvent pen_button;
  VYR_PenAxisEvent pen_axis;
  VYR_RenderEvent render;
  VYR_UserEvent user;
  uint8_t padding[128];
} VYR_Event;

/* What VYR_PeepEvents does. */
typedef enum VYR_EventAction { VYR_ADD_EVENTS, VYR_PEEK_EVENTS, VYR_GET_EVENTS } VYR_EventAction;

/* As a filter: false drops the event. As a watcher, the result is ignored. It may run on any thread, one call at a
   time: so don't wait in it for a thread that pushes events, as VYR_WaitThread and VYR_Quit do, or VYR_LockMutex when
   that thread has the mutex. Play no sounds in it either, since a stream's callback may just be pushing an event: take
   the event with VYR_PollEvent, and play them then. */
typedef bool (*VYR_EventFilter)(void *userdata, VYR_Event *event);
typedef void (*VYR_MainThreadCallback)(void *userdata);

/* Gathers new input into the queue. The functions that poll and wait do it themselves. */
void VYR_PumpEvents(void);

/* Takes the next event; false when there is none (in time). With NULL it stays in the queue. A loop of VYR_PollEvent
   goes on while events wait: if each of them makes you push a new one, it never ends. */
bool VYR_PollEvent(VYR_Event *event);
bool VYR_WaitEvent(VYR_Event *event);
bool VYR_WaitEventTimeout(VYR_Event *event, int32_t milliseconds);

/* Adds an event (copied); false when a filter dropped it, or with an error. From any thread. */
bool VYR_PushEvent(VYR_Event *event);

/* Adds, copies or takes many events of a range of types; how many, or -1 with an error. With events NULL it only counts
   what is there. Filters and watchers don't see what it adds. */
int VYR_PeepEvents(VYR_Event *events, int numevents, VYR_EventAction action, uint32_t min_type, uint32_t max_type);
bool VYR_HasEvent(uint32_t type);
bool VYR_HasEvents(uint32_t min_type, uint32_t max_type);
void VYR_FlushEvent(uint32_t type);
void VYR_FlushEvents(uint32_t min_type, uint32_t max_type);

/* One filter decides what enters the queue, and what stays there when it is set; any number of watchers see what is
   added, at once. */
void VYR_SetEventFilter(VYR_EventFilter filter, void *userdata);
bool VYR_GetEventFilter(VYR_EventFilter *filter, void **userdata);
bool VYR_AddEventWatch(VYR_EventFilter callback, void *userdata);
void VYR_RemoveEventWatch(VYR_EventFilter callback, void *userdata);

/* Removes the queued events for which the filter returns false. */
void VYR_FilterEvents(VYR_EventFilter filter, void *userdata);

/* Events of a disabled type are not made at all. */
void VYR_SetEventEnabled(uint32_t type, bool enabled);
bool VYR_EventEnabled(uint32_t type);

/* The first of so many new event types of your own, or 0. */
uint32_t VYR_RegisterEvents(int numevents);

/* The window that an event belongs to, or NULL. */
struct VYR_Window *VYR_GetWindowFromEvent(const VYR_Event *event);

/* Writes a line for people, as snprintf does. */
int VYR_GetEventDescription(const VYR_Event *event, char *buffer, int size);

/* Runs callback(userdata) on the main thread, when that pumps events, and waits for it if asked. False with an error,
   also when the callback ends the library: who waits then hears of it before the callback has returned. */
bool VYR_RunOnMainThread(VYR_MainThreadCallback callback, void *userdata, bool wait_complete);

#ifdef __cplusplus
}
#endif
#endif
