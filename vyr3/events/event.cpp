// What an event says: its window, and a line for people. Any thread.
#include <vyr3/error.h>
#include <vyr3/format.h>
#include <vyr3/log.h>

#include <algorithm>
#include <cstddef>
#include <iterator>

#include "base/errors.h"
#include "queue_p.h"
#include "video/video_p.h"

// Programs read events in place. Where the last members lie tells of all before them.
static_assert(sizeof(VYR_Event) == 128);
#ifdef __powerpc__
// Checked on PowerPC only; elsewhere the size above has to do. The numbers fit pointers of four
// bytes: data2 of a user event at 28 couldn't be aligned for eight. Moving or widening a member
// ahead of one named here breaks the build.
static_assert(offsetof(VYR_KeyboardEvent, repeat) == 37 && offsetof(VYR_TextEditingEvent, length) == 28 &&
              offsetof(VYR_TextEditingCandidatesEvent, horizontal) == 32 &&
              offsetof(VYR_MouseMotionEvent, yrel) == 40 && offsetof(VYR_MouseButtonEvent, y) == 32 &&
              offsetof(VYR_MouseWheelEvent, integer_y) == 48 && offsetof(VYR_JoystickAxisEvent, value) == 24 &&
              offsetof(VYR_JoystickBallEvent, yrel) == 26 && offsetof(VYR_GamepadTouchpadEvent, pressure) == 36 &&
              offsetof(VYR_GamepadSensorEvent, sensor_timestamp) == 40 &&
              offsetof(VYR_TouchFingerEvent, windowid) == 52 && offsetof(VYR_ClipboardEvent, mime_types) == 24 &&
              offsetof(VYR_DropEvent, data) == 32 && offsetof(VYR_SensorEvent, sensor_timestamp) == 48 &&
              offsetof(VYR_PenTouchEvent, device_type) == 40 && offsetof(VYR_PenButtonEvent, device_type) == 40 &&
              offsetof(VYR_PenAxisEvent, device_type) == 44 && offsetof(VYR_UserEvent, data2) == 28);
#endif

// What an event carries.
// clang-format off
enum Payload : uint8_t {
  // Tells which member of VYR_Event to read, so types with the same layout share one value.
  // kNoPayload and kPlain both print no details, but VYR_GetWindowFromEvent sets an error for the
  // first and just returns null for the second.
  kNoPayload, kPlain, kQuit, kDisplay, kWindow, kKey, kTextEditing, kTextInput, kCandidates, kDevice, kMouseMotion,
  // kAxis and kButton serve joysticks and gamepads alike. kJoystick reads the same member as
  // kDevice, but its number is printed as a signed one.
  kMouseButton, kMouseWheel, kAxis, kBall, kHat, kButton, kJoystick, kBattery, kTouchpad, kGamepadSensor, kFinger,
  kPinch, kDrop, kAudioDevice, kSensor, kPenProximity, kPenTouch, kPenMotion, kPenButton, kPenAxis, kRender, kUser,
};
// clang-format on

struct EventKind {
  // The key that FindKind searches by, so the entries of kKinds have to rise by it.
  uint32_t type;
  // A new value needs a case in DescribePayload, or its events show only their name. It also needs
  // one in VYR_GetWindowFromEvent if they belong to a window.
  Payload payload;
  // Also printed within the details of display, window and render events, as event=.
  const char *name;
};
// By type.
constexpr EventKind kKinds[] = {
    {VYR_EVENT_QUIT, kQuit, "VYR_EVENT_QUIT"},
    {VYR_EVENT_TERMINATING, kPlain, "VYR_EVENT_TERMINATING"},
    {VYR_EVENT_LOW_MEMORY, kPlain, "VYR_EVENT_LOW_MEMORY"},
    {VYR_EVENT_WILL_ENTER_BACKGROUND, kPlain, "VYR_EVENT_WILL_ENTER_BACKGROUND"},
    {VYR_EVENT_DID_ENTER_BACKGROUND, kPlain, "VYR_EVENT_DID_ENTER_BACKGROUND"},
    {VYR_EVENT_WILL_ENTER_FOREGROUND, kPlain, "VYR_EVENT_WILL_ENTER_FOREGROUND"},
    {VYR_EVENT_DID_ENTER_FOREGROUND, kPlain, "VYR_EVENT_DID_ENTER_FOREGROUND"},
    {VYR_EVENT_LOCALE_CHANGED, kPlain, "VYR_EVENT_LOCALE_CHANGED"},
    {VYR_EVENT_SYSTEM_THEME_CHANGED, kPlain, "VYR_EVENT_SYSTEM_THEME_CHANGED"},
    {VYR_EVENT_DISPLAY_ORIENTATION, kDisplay, "VYR_EVENT_DISPLAY_ORIENTATION"},
    {VYR_EVENT_DISPLAY_ADDED, kDisplay, "VYR_EVENT_DISPLAY_ADDED"},
    {VYR_EVENT_DISPLAY_REMOVED, kDisplay, "VYR_EVENT_DISPLAY_REMOVED"},
    {VYR_EVENT_DISPLAY_MOVED, kDisplay, "VYR_EVENT_DISPLAY_MOVED"},
    {VYR_EVENT_DISPLAY_DESKTOP_MODE_CHANGED, kDisplay, "VYR_EVENT_DISPLAY_DESKTOP_MODE_CHANGED"},
    {VYR_EVENT_DISPLAY_CURRENT_MODE_CHANGED, kDisplay, "VYR_EVENT_DISPLAY_CURRENT_MODE_CHANGED"},
    {VYR_EVENT_DISPLAY_CONTENT_SCALE_CHANGED, kDisplay, "VYR_EVENT_DISPLAY_CONTENT_SCALE_CHANGED"},
    {VYR_EVENT_DISPLAY_USABLE_BOUNDS_CHANGED, kDisplay, "VYR_EVENT_DISPLAY_USABLE_BOUNDS_CHANGED"},
    {VYR_EVENT_WINDOW_SHOWN, kWindow, "VYR_EVENT_WINDOW_SHOWN"},
    {VYR_EVENT_WINDOW_HIDDEN, kWindow, "VYR_EVENT_WINDOW_HIDDEN"},
    {VYR_EVENT_WINDOW_EXPOSED, kWindow, "VYR_EVENT_WINDOW_EXPOSED"},
    {VYR_EVENT_WINDOW_MOVED, kWindow, "VYR_EVENT_WINDOW_MOVED"},
    {VYR_EVENT_WINDOW_RESIZED, kWindow, "VYR_EVENT_WINDOW_RESIZED"},
    {VYR_EVENT_WINDOW_PIXEL_SIZE_CHANGED, kWindow, "VYR_EVENT_WINDOW_PIXEL_SIZE_CHANGED"},
    {VYR_EVENT_WINDOW_METAL_VIEW_RESIZED, kWindow, "VYR_EVENT_WINDOW_METAL_VIEW_RESIZED"},
    {VYR_EVENT_WINDOW_MINIMIZED, kWindow, "VYR_EVENT_WINDOW_MINIMIZED"},
    {VYR_EVENT_WINDOW_MAXIMIZED, kWindow, "VYR_EVENT_WINDOW_MAXIMIZED"},
    {VYR_EVENT_WINDOW_RESTORED, kWindow, "VYR_EVENT_WINDOW_RESTORED"},
    {VYR_EVENT_WINDOW_MOUSE_ENTER, kWindow, "VYR_EVENT_WINDOW_MOUSE_ENTER"},
    {VYR_EVENT_WINDOW_MOUSE_LEAVE, kWindow, "VYR_EVENT_WINDOW_MOUSE_LEAVE"},
    {VYR_EVENT_WINDOW_FOCUS_GAINED, kWindow, "VYR_EVENT_WINDOW_FOCUS_GAINED"},
    {VYR_EVENT_WINDOW_FOCUS_LOST, kWindow, "VYR_EVENT_WINDOW_FOCUS_LOST"},
    {VYR_EVENT_WINDOW_CLOSE_REQUESTED, kWindow, "VYR_EVENT_WINDOW_CLOSE_REQUESTED"},
    {VYR_EVENT_WINDOW_HIT_TEST, kWindow, "VYR_EVENT_WINDOW_HIT_TEST"},
    {VYR_EVENT_WINDOW_ICCPROF_CHANGED, kWindow, "VYR_EVENT_WINDOW_ICCPROF_CHANGED"},
    {VYR_EVENT_WINDOW_DISPLAY_CHANGED, kWindow, "VYR_EVENT_WINDOW_DISPLAY_CHANGED"},
    {VYR_EVENT_WINDOW_DISPLAY_SCALE_CHANGED, kWindow, "VYR_EVENT_WINDOW_DISPLAY_SCALE_CHANGED"},
    {VYR_EVENT_WINDOW_SAFE_AREA_CHANGED, kWindow, "VYR_EVENT_WINDOW_SAFE_AREA_CHANGED"},
    {VYR_EVENT_WINDOW_OCCLUDED, kWindow, "VYR_EVENT_WINDOW_OCCLUDED"},
    {VYR_EVENT_WINDOW_ENTER_FULLSCREEN, kWindow, "VYR_EVENT_WINDOW_ENTER_FULLSCREEN"},
    {VYR_EVENT_WINDOW_LEAVE_FULLSCREEN, kWindow, "VYR_EVENT_WINDOW_LEAVE_FULLSCREEN"},
    {VYR_EVENT_WINDOW_DESTROYED, kWindow, "VYR_EVENT_WINDOW_DESTROYED"},
    {VYR_EVENT_WINDOW_HDR_STATE_CHANGED, kWindow, "VYR_EVENT_WINDOW_HDR_STATE_CHANGED"},
    {VYR_EVENT_KEY_DOWN, kKey, "VYR_EVENT_KEY_DOWN"},
    {VYR_EVENT_KEY_UP, kKey, "VYR_EVENT_KEY_UP"},
    {VYR_EVENT_TEXT_EDITING, kTextEditing, "VYR_EVENT_TEXT_EDITING"},
    {VYR_EVENT_TEXT_INPUT, kTextInput, "VYR_EVENT_TEXT_INPUT"},
    {VYR_EVENT_KEYMAP_CHANGED, kPlain, "VYR_EVENT_KEYMAP_CHANGED"},
    {VYR_EVENT_KEYBOARD_ADDED, kDevice, "VYR_EVENT_KEYBOARD_ADDED"},
    {VYR_EVENT_KEYBOARD_REMOVED, kDevice, "VYR_EVENT_KEYBOARD_REMOVED"},
    {VYR_EVENT_TEXT_EDITING_CANDIDATES, kCandidates, "VYR_EVENT_TEXT_EDITING_CANDIDATES"},
    {VYR_EVENT_SCREEN_KEYBOARD_SHOWN, kNoPayload, "VYR_EVENT_SCREEN_KEYBOARD_SHOWN"},
    {VYR_EVENT_SCREEN_KEYBOARD_HIDDEN, kNoPayload, "VYR_EVENT_SCREEN_KEYBOARD_HIDDEN"},
    {VYR_EVENT_MOUSE_MOTION, kMouseMotion, "VYR_EVENT_MOUSE_MOTION"},
    {VYR_EVENT_MOUSE_BUTTON_DOWN, kMouseButton, "VYR_EVENT_MOUSE_BUTTON_DOWN"},
    {VYR_EVENT_MOUSE_BUTTON_UP, kMouseButton, "VYR_EVENT_MOUSE_BUTTON_UP"},
    {VYR_EVENT_MOUSE_WHEEL, kMouseWheel, "VYR_EVENT_MOUSE_WHEEL"},
    {VYR_EVENT_MOUSE_ADDED, kDevice, "VYR_EVENT_MOUSE_ADDED"},
    {VYR_EVENT_MOUSE_REMOVED, kDevice, "VYR_EVENT_MOUSE_REMOVED"},
    {VYR_EVENT_JOYSTICK_AXIS_MOTION, kAxis, "VYR_EVENT_JOYSTICK_AXIS_MOTION"},
    {VYR_EVENT_JOYSTICK_BALL_MOTION, kBall, "VYR_EVENT_JOYSTICK_BALL_MOTION"},
    {VYR_EVENT_JOYSTICK_HAT_MOTION, kHat, "VYR_EVENT_JOYSTICK_HAT_MOTION"},
    {VYR_EVENT_JOYSTICK_BUTTON_DOWN, kButton, "VYR_EVENT_JOYSTICK_BUTTON_DOWN"},
    {VYR_EVENT_JOYSTICK_BUTTON_UP, kButton, "VYR_EVENT_JOYSTICK_BUTTON_UP"},
    {VYR_EVENT_JOYSTICK_ADDED, kJoystick, "VYR_EVENT_JOYSTICK_ADDED"},
    {VYR_EVENT_JOYSTICK_REMOVED, kJoystick, "VYR_EVENT_JOYSTICK_REMOVED"},
    {VYR_EVENT_JOYSTICK_BATTERY_UPDATED, kBattery, "VYR_EVENT_JOYSTICK_BATTERY_UPDATED"},
    {VYR_EVENT_JOYSTICK_UPDATE_COMPLETE, kJoystick, "VYR_EVENT_JOYSTICK_UPDATE_COMPLETE"},
    {VYR_EVENT_GAMEPAD_AXIS_MOTION, kAxis, "VYR_EVENT_GAMEPAD_AXIS_MOTION"},
    {VYR_EVENT_GAMEPAD_BUTTON_DOWN, kButton, "VYR_EVENT_GAMEPAD_BUTTON_DOWN"},
    {VYR_EVENT_GAMEPAD_BUTTON_UP, kButton, "VYR_EVENT_GAMEPAD_BUTTON_UP"},
    {VYR_EVENT_GAMEPAD_ADDED, kJoystick, "VYR_EVENT_GAMEPAD_ADDED"},
    {VYR_EVENT_GAMEPAD_REMOVED, kJoystick, "VYR_EVENT_GAMEPAD_REMOVED"},
    {VYR_EVENT_GAMEPAD_REMAPPED, kJoystick, "VYR_EVENT_GAMEPAD_REMAPPED"},
    {VYR_EVENT_GAMEPAD_TOUCHPAD_DOWN, kTouchpad, "VYR_EVENT_GAMEPAD_TOUCHPAD_DOWN"},
    {VYR_EVENT_GAMEPAD_TOUCHPAD_MOTION, kTouchpad, "VYR_EVENT_GAMEPAD_TOUCHPAD_MOTION"},
    {VYR_EVENT_GAMEPAD_TOUCHPAD_UP, kTouchpad, "VYR_EVENT_GAMEPAD_TOUCHPAD_UP"},
    {VYR_EVENT_GAMEPAD_SENSOR_UPDATE, kGamepadSensor, "VYR_EVENT_GAMEPAD_SENSOR_UPDATE"},
    {VYR_EVENT_GAMEPAD_UPDATE_COMPLETE, kJoystick, "VYR_EVENT_GAMEPAD_UPDATE_COMPLETE"},
    {VYR_EVENT_GAMEPAD_STEAM_HANDLE_UPDATED, kJoystick, "VYR_EVENT_GAMEPAD_STEAM_HANDLE_UPDATED"},
    {VYR_EVENT_FINGER_DOWN, kFinger, "VYR_EVENT_FINGER_DOWN"},
    {VYR_EVENT_FINGER_UP, kFinger, "VYR_EVENT_FINGER_UP"},
    {VYR_EVENT_FINGER_MOTION, kFinger, "VYR_EVENT_FINGER_MOTION"},
    {VYR_EVENT_FINGER_CANCELED, kFinger, "VYR_EVENT_FINGER_CANCELED"},
    {VYR_EVENT_PINCH_BEGIN, kPinch, "VYR_EVENT_PINCH_BEGIN"},
    {VYR_EVENT_PINCH_UPDATE, kPinch, "VYR_EVENT_PINCH_UPDATE"},
    {VYR_EVENT_PINCH_END, kPinch, "VYR_EVENT_PINCH_END"},
    {VYR_EVENT_CLIPBOARD_UPDATE, kPlain, "VYR_EVENT_CLIPBOARD_UPDATE"},
    {VYR_EVENT_DROP_FILE, kDrop, "VYR_EVENT_DROP_FILE"},
    {VYR_EVENT_DROP_TEXT, kDrop, "VYR_EVENT_DROP_TEXT"},
    {VYR_EVENT_DROP_BEGIN, kDrop, "VYR_EVENT_DROP_BEGIN"},
    {VYR_EVENT_DROP_COMPLETE, kDrop, "VYR_EVENT_DROP_COMPLETE"},
    {VYR_EVENT_DROP_POSITION, kDrop, "VYR_EVENT_DROP_POSITION"},
    {VYR_EVENT_AUDIO_DEVICE_ADDED, kAudioDevice, "VYR_EVENT_AUDIO_DEVICE_ADDED"},
    {VYR_EVENT_AUDIO_DEVICE_REMOVED, kAudioDevice, "VYR_EVENT_AUDIO_DEVICE_REMOVED"},
    {VYR_EVENT_AUDIO_DEVICE_FORMAT_CHANGED, kAudioDevice, "VYR_EVENT_AUDIO_DEVICE_FORMAT_CHANGED"},
    {VYR_EVENT_SENSOR_UPDATE, kSensor, "VYR_EVENT_SENSOR_UPDATE"},
    {VYR_EVENT_PEN_PROXIMITY_IN, kPenProximity, "VYR_EVENT_PEN_PROXIMITY_IN"},
    {VYR_EVENT_PEN_PROXIMITY_OUT, kPenProximity, "VYR_EVENT_PEN_PROXIMITY_OUT"},
    {VYR_EVENT_PEN_DOWN, kPenTouch, "VYR_EVENT_PEN_DOWN"},
    {VYR_EVENT_PEN_UP, kPenTouch, "VYR_EVENT_PEN_UP"},
    {VYR_EVENT_PEN_BUTTON_DOWN, kPenButton, "VYR_EVENT_PEN_BUTTON_DOWN"},
    {VYR_EVENT_PEN_BUTTON_UP, kPenButton, "VYR_EVENT_PEN_BUTTON_UP"},
    {VYR_EVENT_PEN_MOTION, kPenMotion, "VYR_EVENT_PEN_MOTION"},
    {VYR_EVENT_PEN_AXIS, kPenAxis, "VYR_EVENT_PEN_AXIS"},
    {VYR_EVENT_CAMERA_DEVICE_ADDED, kDevice, "VYR_EVENT_CAMERA_DEVICE_ADDED"},
    {VYR_EVENT_CAMERA_DEVICE_REMOVED, kDevice, "VYR_EVENT_CAMERA_DEVICE_REMOVED"},
    {VYR_EVENT_CAMERA_DEVICE_APPROVED, kDevice, "VYR_EVENT_CAMERA_DEVICE_APPROVED"},
    {VYR_EVENT_CAMERA_DEVICE_DENIED, kDevice, "VYR_EVENT_CAMERA_DEVICE_DENIED"},
    {VYR_EVENT_RENDER_TARGETS_RESET, kRender, "VYR_EVENT_RENDER_TARGETS_RESET"},
    {VYR_EVENT_RENDER_DEVICE_RESET, kRender, "VYR_EVENT_RENDER_DEVICE_RESET"},
    {VYR_EVENT_RENDER_DEVICE_LOST, kRender, "VYR_EVENT_RENDER_DEVICE_LOST"},
};
// One entry stands for the whole range of user types. The name is that of the first, and
// DescribePayload adds how far the type lies above it.
constexpr EventKind kUserKind = {VYR_EVENT_USER, kUser, "VYR_EVENT_USER"};

// Null for a type that nobody defined.
static const EventKind *FindKind(uint32_t type) {
  // User types are a range and not in the table, so they are caught before the search. Both ends
  // belong to it.
  if (type >= VYR_EVENT_USER && type <= VYR_EVENT_LAST) return &kUserKind;
  // The search by halves would miss entries that stand out of order, so the build fails instead. A
  // new event goes where its number belongs, not at the end.
  static_assert(std::is_sorted(std::begin(kKinds), std::end(kKinds),
                               [](const EventKind &a, const EventKind &b) { return a.type < b.type; }));
  // std::lower_bound compares an entry with a bare number here, so the two parameters differ in
  // type.
  auto before = [](const EventKind &kind, uint32_t wanted) { return kind.type < wanted; };
  const EventKind *kind = std::lower_bound(std::begin(kKinds), std::end(kKinds), type, before);
  // The search gives the first entry that isn't below the type. For a number in a gap that is the
  // next higher event, and past the last one it is the end, so both have to be ruled out.
  return kind != std::end(kKinds) && kind->type == type ? kind : nullptr;
}

// Null can mean three things: a bad event or an unknown type, both with an error set here; an
// event that has no window, without one; or an id for which VYR_GetWindowFromID finds nothing.
VYR_Window *VYR_GetWindowFromEvent(const VYR_Event *event) {
  if (!event) return InvalidParameter("event"), nullptr;
  const EventKind *kind = FindKind(event->type);
  // A type that isn't in the table is handled like one without a payload.
  switch (kind ? kind->payload : kNoPayload) {
    // The two screen keyboard events are in the table with this payload, so they end here too.
    case kNoPayload:
      return VYR_SetError("Unknown event type"), nullptr;
    // Fingers and pinches are read through their own members, as their window id isn't taken to
    // lie where the others have it.
    case kFinger:
      return VYR_GetWindowFromID(event->finger.windowid);
    case kPinch:
      return VYR_GetWindowFromID(event->pinch.windowid);
    case kWindow:
    case kKey:
    case kTextEditing:
    case kTextInput:
    case kCandidates:
    case kMouseMotion:
    case kMouseButton:
    case kMouseWheel:
    case kDrop:
    case kPenProximity:
    case kPenTouch:
    case kPenMotion:
    case kPenButton:
    case kPenAxis:
    case kRender:
    case kUser:
      // Reads through the window member whatever the event is. A payload may join the cases above
      // only if its windowid lies at the same offset as in VYR_WindowEvent; otherwise some other
      // field would be taken for an id.
      return VYR_GetWindowFromID(event->window.windowid);  // all have it at the same place
    // Displays, devices, joysticks, sensors and the like belong to no window. That is no mistake
    // of the caller, so no error is set.
    default:
      return nullptr;
  }
}

// The place in the list is the number of the axis, so the order must follow the axis values: 0
// gives PRESSURE, 6 gives TANGENTIAL_PRESSURE.
static const char *PenAxisName(uint32_t axis) {
  constexpr const char *names[] = {"PRESSURE",           "XTILT", "YTILT", "DISTANCE", "ROTATION", "SLIDER",
                                   "TANGENTIAL_PRESSURE"};
  // 7 and above have no name here. The check also keeps the index within the array.
  return axis < std::size(names) ? names[axis] : "[UNKNOWN]";
}

// Keys, mouse buttons and joystick or gamepad buttons use this wording; pens use that of Down.
static const char *Pressed(bool down) { return down ? "pressed" : "released"; }
static const char *Down(bool down) { return down ? "down" : "up"; }
static const char *True(bool value) { return value ? "true" : "false"; }

// The details behind the name: one line of text for each payload.
static void DescribePayload(const EventKind &kind, const VYR_Event &event, char *text, size_t size) {
  // Each case calls this once, with text and size already filled in. It returns nothing, so
  // "return write(...)" writes and leaves the function in one step. Nothing checks the values
  // against the format, so their types have to be matched by hand.
  auto write = [=](const char *format, auto... values) { VYR_FormatString(text, size, format, values...); };
  // %llu wants exactly this type, while a 64-bit integer is unsigned long on some platforms. All
  // payloads have the timestamp in common, so it is read once, ahead of the switch.
  auto timestamp = static_cast<unsigned long long>(event.common.timestamp);
  switch (kind.payload) {
    case kNoPayload:
    case kPlain:
      // Leaves text untouched. The caller has set it to an empty string, so only the name is
      // shown.
      return;
    case kQuit:
      return write(" (timestamp=%llu)", timestamp);
    case kDisplay: {
      const VYR_DisplayEvent &e = event.display;
      // kind.name is repeated here, so the details tell the event even when read without the name
      // before them.
      return write(" (timestamp=%llu display=%u event=%s data1=%d, data2=%d)", timestamp, e.displayID, kind.name,
                   e.data1, e.data2);
    }
    case kWindow: {
      const VYR_WindowEvent &e = event.window;
      return write(" (timestamp=%llu windowid=%u event=%s data1=%d data2=%d)", timestamp, e.windowid, kind.name,
                   e.data1, e.data2);
    }
    case kKey: {
      const VYR_KeyboardEvent &e = event.key;
      // mod is a set of bits, so it is printed in hex; the codes are plain numbers.
      return write(" (timestamp=%llu windowid=%u which=%u state=%s repeat=%s scancode=%u keycode=%u mod=0x%x)",
                   timestamp, e.windowid, e.which, Pressed(e.down), True(e.repeat), e.scancode, e.keycode, e.mod);
    }
    case kTextEditing: {
      const VYR_TextEditingEvent &e = event.text_editing;
      // The text goes in whole, but it shares the caller's 128 bytes with the other fields. A long
      // one leaves no room for start and length.
      return write(" (timestamp=%llu windowid=%u text='%s' start=%d length=%d)", timestamp, e.windowid, e.text, e.start,
                   e.length);
    }
    case kTextInput:
      return write(" (timestamp=%llu windowid=%u text='%s')", timestamp, event.text.windowid, event.text.text);
    case kCandidates: {
      const VYR_TextEditingCandidatesEvent &e = event.candidates;
      // Only how many candidates there are and which is selected; the strings themselves are left
      // out.
      return write(" (timestamp=%llu windowid=%u num_candidates=%d selected_candidate=%d)", timestamp, e.windowid,
                   e.num_candidates, e.selected_candidate);
    }
    case kDevice:
      // Keyboards, mice and cameras all come this way, with nothing but their id.
      return write(" (timestamp=%llu which=%u)", timestamp, event.device.which);
    case kMouseMotion: {
      const VYR_MouseMotionEvent &e = event.motion;
      return write(" (timestamp=%llu windowid=%u which=%u state=%u x=%g y=%g xrel=%g yrel=%g)", timestamp, e.windowid,
                   e.which, e.state, e.x, e.y, e.xrel, e.yrel);
    }
    case kMouseButton: {
      const VYR_MouseButtonEvent &e = event.button;
      return write(" (timestamp=%llu windowid=%u which=%u button=%u state=%s clicks=%u x=%g y=%g)", timestamp,
                   e.windowid, e.which, e.button, Pressed(e.down), e.clicks, e.x, e.y);
    }
    case kMouseWheel: {
      const VYR_MouseWheelEvent &e = event.wheel;
      // Any direction other than 0 is called flipped. The whole steps, integer_x and integer_y,
      // stand beside the finer x and y.
      return write(" (timestamp=%llu windowid=%u which=%u x=%g y=%g integer_x=%d integer_y=%d direction=%s)", timestamp,
                   e.windowid, e.which, e.x, e.y, e.integer_x, e.integer_y, e.direction ? "flipped" : "normal");
    }
    case kAxis: {
      // Gamepad axes are read through the joystick's struct too, so the two must keep these fields
      // in the same places.
      const VYR_JoystickAxisEvent &e = event.axis;
      return write(" (timestamp=%llu which=%d axis=%u value=%d)", timestamp, e.which, e.axis, e.value);
    }
    case kBall: {
      const VYR_JoystickBallEvent &e = event.ball;
      return write(" (timestamp=%llu which=%d ball=%u xrel=%d yrel=%d)", timestamp, e.which, e.ball, e.xrel, e.yrel);
    }
    case kHat:
      return write(" (timestamp=%llu which=%d hat=%u value=%u)", timestamp, event.hat.which, event.hat.hat,
                   event.hat.value);
    case kButton: {
      // The same holds for buttons: gamepad events come here and are read as joystick ones.
      const VYR_JoystickButtonEvent &e = event.joystick_button;
      return write(" (timestamp=%llu which=%d button=%u state=%s)", timestamp, e.which, e.button, Pressed(e.down));
    }
    case kJoystick:
      // Added, removed, remapped and update-complete events carry only the id. It is read through
      // the device member and printed signed, as in the other joystick lines.
      return write(" (timestamp=%llu which=%d)", timestamp, event.device.which);
    case kBattery: {
      const VYR_JoystickBatteryEvent &e = event.battery;
      return write(" (timestamp=%llu which=%d state=%u percent=%d)", timestamp, e.which, e.state, e.percent);
    }
    case kTouchpad: {
      const VYR_GamepadTouchpadEvent &e = event.touchpad;
      return write(" (timestamp=%llu which=%d touchpad=%d finger=%d x=%f y=%f pressure=%f)", timestamp, e.which,
                   e.touchpad, e.finger, e.x, e.y, e.pressure);
    }
    case kGamepadSensor: {
      const VYR_GamepadSensorEvent &e = event.gamepad_sensor;
      // Three values, where the sensor event further down prints six.
      return write(" (timestamp=%llu which=%d sensor=%d data[0]=%f data[1]=%f data[2]=%f)", timestamp, e.which,
                   e.sensor, e.data[0], e.data[1], e.data[2]);
    }
    case kFinger: {
      const VYR_TouchFingerEvent &e = event.finger;
      // The two ids are cast for the same reason as the timestamp.
      return write(" (timestamp=%llu touchid=%llu fingerid=%llu x=%f y=%f dx=%f dy=%f pressure=%f)", timestamp,
                   static_cast<unsigned long long>(e.touchid), static_cast<unsigned long long>(e.fingerid), e.x, e.y,
                   e.dx, e.dy, e.pressure);
    }
    case kPinch:
      return write(" (timestamp=%llu scale=%f)", timestamp, event.pinch.scale);
    case kDrop: {
      const VYR_DropEvent &e = event.drop;
      // Here data stands first. With a long path the fields after it may no longer fit.
      return write(" (data='%s' timestamp=%llu windowid=%u x=%f y=%f)", e.data, timestamp, e.windowid, e.x, e.y);
    }
    case kAudioDevice:
      return write(" (timestamp=%llu which=%u recording=%s)", timestamp, event.audio_device.which,
                   True(event.audio_device.recording));
    case kSensor: {
      const VYR_SensorEvent &e = event.sensor;
      return write(" (timestamp=%llu which=%d data[0]=%f data[1]=%f data[2]=%f data[3]=%f data[4]=%f data[5]=%f)",
                   timestamp, e.which, e.data[0], e.data[1], e.data[2], e.data[3], e.data[4], e.data[5]);
    }
    case kPenProximity:
      return write(" (timestamp=%llu windowid=%u which=%u)", timestamp, event.pen_proximity.windowid,
                   event.pen_proximity.which);
    case kPenTouch: {
      const VYR_PenTouchEvent &e = event.pen_touch;
      // Touch and button events of a pen say down or up, and not pressed or released.
      return write(" (timestamp=%llu windowid=%u which=%u pen_state=%u x=%g y=%g eraser=%s state=%s)", timestamp,
                   e.windowid, e.which, e.pen_state, e.x, e.y, e.eraser ? "yes" : "no", Down(e.down));
    }
    case kPenMotion: {
      const VYR_PenMotionEvent &e = event.pen_motion;
      return write(" (timestamp=%llu windowid=%u which=%u pen_state=%u x=%g y=%g)", timestamp, e.windowid, e.which,
                   e.pen_state, e.x, e.y);
    }
    case kPenButton: {
      const VYR_PenButtonEvent &e = event.pen_button;
      return write(" (timestamp=%llu windowid=%u which=%u pen_state=%u x=%g y=%g button=%u state=%s)", timestamp,
                   e.windowid, e.which, e.pen_state, e.x, e.y, e.button, Down(e.down));
    }
    case kPenAxis: {
      const VYR_PenAxisEvent &e = event.pen_axis;
      // The axis is shown by name; a number that PenAxisName doesn't know still gives a line, with
      // [UNKNOWN] in it.
      return write(" (timestamp=%llu windowid=%u which=%u pen_state=%u x=%g y=%g axis=%s value=%g)", timestamp,
                   e.windowid, e.which, e.pen_state, e.x, e.y, PenAxisName(e.axis), e.value);
    }
    case kRender:
      return write(" (timestamp=%llu event=%s windowid=%u)", timestamp, kind.name, event.render.windowid);
    case kUser: {
      const VYR_UserEvent &e = event.user;
      // Enough for any 32-bit number: a plus sign, ten digits and the closing zero make 12.
      char plus[16] = "";
      // Empty for VYR_EVENT_USER itself, as a difference of 0 counts as false. For the type three
      // above it this is "+3".
      if (uint32_t number = uint32_t(event.type) - VYR_EVENT_USER) VYR_FormatString(plus, sizeof plus, "+%u", number);
      // No space before the first %s, unlike in the other formats, so that the number joins the
      // name: "VYR_EVENT_USER+3 (timestamp=...".
      return write("%s (timestamp=%llu windowid=%u code=%d data1=%p data2=%p)", plus, timestamp, e.windowid, e.code,
                   e.data1, e.data2);
    }
  }
}

// Puts the name and the details together in two steps, as the details come from the payload and
// the name from the table. A null event gives a text too, and no error.
int VYR_GetEventDescription(const VYR_Event *event, char *buffer, int size) {
  // A negative size counts as no room. Converted as it is, it would become a huge size_t.
  size_t room = size > 0 ? size : 0;
  if (!event) return VYR_FormatString(buffer, room, "(null)");
  // The sentinel gives an empty text and 0, which DescribeForLog takes as nothing to log.
  if (event->type == VYR_EVENT_POLL_SENTINEL) {
    // With no room not even the closing zero may be written, and buffer isn't touched.
    if (room) *buffer = 0;
    return 0;
  }
  // Starts empty for the kinds that write nothing. Its size bounds the details to 127 characters,
  // however big the caller's buffer is.
  char details[128] = "";
  const char *name;
  if (const EventKind *kind = FindKind(event->type)) {
    name = kind->name;
    DescribePayload(*kind, *event, details, sizeof details);
  } else if (!event->type) {
    // Type 0 isn't in the table. It is what an event has that was zeroed and never given a type,
    // so it gets a text of its own.
    name = "VYR_EVENT_FIRST";
    VYR_FormatString(details, sizeof details, " (THIS IS PROBABLY A BUG!)");
  } else {
    // A type at or above VYR_EVENT_USER gets here only if it is beyond VYR_EVENT_LAST, as FindKind
    // knows all those between.
    name = event->type < VYR_EVENT_USER ? "UNKNOWN" : "USER";
    // The number is all there is to tell. If nobody has defined 0x7, it reads "UNKNOWN 0x7".
    VYR_FormatString(details, sizeof details, " 0x%x", unsigned(event->type));
  }
  return VYR_FormatString(buffer, room, "%s%s", name, details);
}

// These come in floods.
static bool IsFrequent(uint32_t type) {
  // Motion, axes, sensors and the events that close an update. Presses, releases and devices that
  // come or go aren't among them, so they are logged at the lower level too.
  switch (type) {
    case VYR_EVENT_MOUSE_MOTION:
    case VYR_EVENT_JOYSTICK_AXIS_MOTION:
    case VYR_EVENT_FINGER_MOTION:
    case VYR_EVENT_PINCH_UPDATE:
    case VYR_EVENT_PEN_MOTION:
    case VYR_EVENT_PEN_AXIS:
    case VYR_EVENT_GAMEPAD_AXIS_MOTION:
    case VYR_EVENT_GAMEPAD_TOUCHPAD_MOTION:
    case VYR_EVENT_GAMEPAD_SENSOR_UPDATE:
    case VYR_EVENT_GAMEPAD_UPDATE_COMPLETE:
    case VYR_EVENT_JOYSTICK_UPDATE_COMPLETE:
    case VYR_EVENT_SENSOR_UPDATE:
      return true;
  }
  // Also the answer for types that nobody defined, so an unknown event isn't held back.
  return false;
}

// False means that there is nothing to log, and then text may not have been written at all. event
// mustn't be null, since its type may be read before VYR_GetEventDescription could deal with a
// null.
bool DescribeForLog(const VYR_Event *event, char *text, int size) {
  // From level 2 on the frequent events are let through as well. The check comes before any
  // formatting, so an event that is dropped costs next to nothing.
  if (EventLogging() < 2 && IsFrequent(event->type)) return false;
  // The sentinel drops out here at every level, since its description has length 0.
  return VYR_GetEventDescription(event, text, size) > 0;
}

void VYR_LogEvent(const VYR_Event *event) {
  // Holds the longest line: no name in the table reaches 50 characters, and the details have at
  // most 127.
  char text[256];
  // The text goes in as a value and not as the format, since a dropped file's name or typed text
  // may contain percent signs.
  if (DescribeForLog(event, text, sizeof text)) VYR_Log("VYR EVENT: %s", text);
}
