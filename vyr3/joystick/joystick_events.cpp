// What drivers report becomes the joystick's state, and events. With the joysticks locked.
#include <vyr3/events.h>
#include <vyr3/keyboard.h>
#include <vyr3/timer.h>

#include <algorithm>
#include <cstring>

#include "devices_p.h"
#include "joystick_state.h"
#include "video/window_p.h"

// Only what goes back to rest is told while the user is in another program.
static bool VYR_JoystickEventsBlocked() {
  // A program that has no windows is never blocked, since it could never have the keyboard focus.
  return !Joysticks().background_events && VYR_HasWindows() && !VYR_GetKeyboardFocus();
}

// Callers write the joystick's state before they come here, so the state stays right even while
// events of the type are switched off.
static void Push(VYR_Event event) {
  if (VYR_EventEnabled(event.type)) VYR_PushEvent(&event);
}

// An axis has told its first value, and may be in its first moments, when some devices tell the wrong end.
static bool TakesAsFirst(const JoystickAxis &axis, int16_t value) {
  // Up to a quarter of the way from the middle counts as near it.
  constexpr int kNearMiddle = 8190;
  if (!axis.has_initial_value) return true;
  // Both -32768 and -32767 are taken for the lower end, as devices differ in which they tell.
  bool at_end = axis.initial_value == 32767 || axis.initial_value <= -32767;
  // Say the first value was -32768 and the next is 120: 120 replaces it as first value and as
  // rest. Once has_second_value is set, the first value stands.
  return !axis.has_second_value && at_end && std::abs(int(value)) <= kNearMiddle;
}

// True for a step towards the rest position that doesn't pass it. With zero at 0 and value at
// 20000, 12000 and 0 pass, while 25000 and -5000 don't.
static bool GoesToRest(const JoystickAxis &axis, int16_t value) {
  return value == axis.zero || (value > axis.zero && value < axis.value) || (value < axis.zero && value > axis.value);
}

static void TellAxis(uint64_t timestamp, VYR_Joystick *joystick, int number, int16_t value) {
  joystick->axes[number].value = value;
  joystick->update_complete = timestamp;
  VYR_Event event = {};
  event.axis = {VYR_EVENT_JOYSTICK_AXIS_MOTION, 0, timestamp, joystick->instance_id, uint8_t(number), {}, value};
  Push(event);
}

// True means that the driver is done with this value, also when the axis doesn't exist or nothing
// changed. A value that is held back leaves axis.value alone, so telling it again later still
// counts as a change.
bool VYR_SendJoystickAxis(uint64_t timestamp, VYR_Joystick *joystick, int number, int16_t value) {
  if (number < 0 || number >= joystick->naxes) return true;
  JoystickAxis &axis = joystick->axes[number];
  if (TakesAsFirst(axis, value)) {
    // Where the axis is first seen is also taken as where it rests, until a better first value or
    // the driver says otherwise.
    axis.initial_value = axis.value = axis.zero = value;
    axis.has_initial_value = true;
  } else if (value == axis.value) {
    return true;
  } else {
    // Set even by a tremble that is dropped below: after 32767 and then 32760, a later 100 is a
    // movement and no new first value.
    axis.has_second_value = true;
  }
  if (!axis.sent_initial_value) {
    // A stick that lies still trembles a little.
    constexpr int kTrembles = 409;
    // Dropped values aren't stored, so the distance is always from the first value and slow drift
    // adds up: from 0, 300 is dropped but 500 goes out. A first value has distance 0 and so tells
    // nothing by itself.
    if (std::abs(value - axis.value) <= kTrembles && SignatureOf(joystick->guid) != 'v') return true;
    // While blocked this stays false, so the initial value is still told before the first movement
    // after the user comes back.
    axis.sent_initial_value = !VYR_JoystickEventsBlocked();
    // Tells the starting point first, so that listeners get two events: where the axis was, then
    // where it is.
    if (axis.sent_initial_value) TellAxis(timestamp, joystick, number, axis.initial_value);
  }
  if (VYR_JoystickEventsBlocked() && !GoesToRest(axis, value)) return false;
  TellAxis(timestamp, joystick, number, value);
  return true;
}

void VYR_SendJoystickBall(uint64_t timestamp, VYR_Joystick *joystick, int number, int16_t xrel, int16_t yrel) {
  // Motion while blocked is lost, not held back: it is relative, and nothing would be left over to
  // set right later.
  if (number < 0 || number >= joystick->nballs || VYR_JoystickEventsBlocked()) return;
  JoystickBall &ball = joystick->balls[number];
  // Sums up until VYR_GetJoystickBall reads and clears it; the event carries only this step.
  ball.dx += xrel;
  ball.dy += yrel;
  VYR_Event event = {};
  event.ball = {VYR_EVENT_JOYSTICK_BALL_MOTION, 0, timestamp, joystick->instance_id, uint8_t(number), {}, xrel, yrel};
  Push(event);
}

bool VYR_SendJoystickHat(uint64_t timestamp, VYR_Joystick *joystick, int hat, uint8_t value) {
  if (hat < 0 || hat >= joystick->nhats || joystick->hats[hat] == value) return true;
  // Centering passes even while blocked, so a hat can't stay pressed after the user has left.
  if (value != VYR_HAT_CENTERED && VYR_JoystickEventsBlocked()) return false;
  joystick->hats[hat] = value;
  joystick->update_complete = timestamp;
  VYR_Event event = {};
  event.hat = {VYR_EVENT_JOYSTICK_HAT_MOTION, 0, timestamp, joystick->instance_id, uint8_t(hat), value};
  Push(event);
  return true;
}

bool VYR_SendJoystickButton(uint64_t timestamp, VYR_Joystick *joystick, int button, bool down) {
  // Swaps 0 with 1 and 2 with 3. It comes before the range check and the comparison, so the
  // buttons array, the events and the getter all use the swapped numbers.
  if (joystick->swap_face_buttons && button >= 0 && button < 4) button ^= 1;
  if (button < 0 || button >= joystick->nbuttons || joystick->buttons[button] == down) return true;
  // Only a press is refused, and the state stays up, so that the press counts as a change when it
  // is told again.
  if (down && VYR_JoystickEventsBlocked()) return false;
  joystick->buttons[button] = down;
  joystick->update_complete = timestamp;
  VYR_EventType type = down ? VYR_EVENT_JOYSTICK_BUTTON_DOWN : VYR_EVENT_JOYSTICK_BUTTON_UP;
  VYR_Event event = {};
  event.joystick_button = {type, 0, timestamp, joystick->instance_id, uint8_t(button), down};
  Push(event);
  return true;
}

bool VYR_SendJoystickTouchpad(uint64_t timestamp, VYR_Joystick *joystick, int touchpad, int number, bool down, float x,
                              float y, float pressure) {
  if (touchpad < 0 || touchpad >= joystick->ntouchpads || number < 0 ||
      number >= joystick->touchpads[touchpad].nfingers)
    return true;
  TouchpadFinger &finger = joystick->touchpads[touchpad].fingers[number];
  // A finger lifted without a position keeps its last one, so the up event tells where it left the
  // pad.
  if (!down && x == 0 && y == 0) x = finger.x, y = finger.y;
  auto part = [](float value) { return value > 0 ? std::min(value, 1.0f) : 0; };  // also of NaN
  TouchpadFinger now = {down, part(x), part(y), part(pressure)};
  // A finger that was up and still is up also gets the motion type here; the check below drops it.
  VYR_EventType type = down == finger.down ? VYR_EVENT_GAMEPAD_TOUCHPAD_MOTION
                       : down              ? VYR_EVENT_GAMEPAD_TOUCHPAD_DOWN
                                           : VYR_EVENT_GAMEPAD_TOUCHPAD_UP;
  bool still = now.x == finger.x && now.y == finger.y && now.pressure == finger.pressure;
  if (type == VYR_EVENT_GAMEPAD_TOUCHPAD_MOTION && (!down || still)) return true;
  // After the check for changes, so that a resting finger isn't reported as held back. Lifting
  // always passes.
  if (down && VYR_JoystickEventsBlocked()) return false;
  finger = now;
  joystick->update_complete = timestamp;
  VYR_Event event = {};
  event.touchpad = {type, 0, timestamp, joystick->instance_id, touchpad, number, now.x, now.y, now.pressure};
  Push(event);
  return true;
}

void VYR_SendJoystickSensor(uint64_t timestamp, VYR_Joystick *joystick, VYR_SensorType type, uint64_t sensor_timestamp,
                            const float *data, int num_values) {
  if (VYR_JoystickEventsBlocked()) return;
  JoystickSensor *end = joystick->sensors + joystick->nsensors;
  JoystickSensor *sensor = std::find_if(joystick->sensors, end, [&](auto &s) { return s.type == type; });
  if (sensor == end || !sensor->enabled) return;
  // Events and sensors have room for three values.
  int count = std::clamp(num_values, 0, 3);
  VYR_Event event = {};
  event.gamepad_sensor = {
      VYR_EVENT_GAMEPAD_SENSOR_UPDATE, 0, timestamp, joystick->instance_id, type, {}, 0, sensor_timestamp};
  // With only two values, the third is 0 in the event, while the sensor keeps its earlier one.
  for (int i = 0; i < count; ++i) event.gamepad_sensor.data[i] = sensor->data[i] = data[i];
  joystick->update_complete = timestamp;
  Push(event);
}

// Told whatever program the user is in, but only when the state or the percentage differs from the
// last report.
void VYR_SendJoystickBatteryUpdated(VYR_Joystick *joystick, int state, int percent) {
  if (state == joystick->power_state && percent == joystick->battery_percent) return;
  joystick->power_state = state;
  joystick->battery_percent = percent;
  VYR_Event event = {};
  event.battery = {VYR_EVENT_JOYSTICK_BATTERY_UPDATED, 0, 0, joystick->instance_id, state, percent};
  Push(event);
}

// Uses the same functions as the drivers, so what already rests makes no event, and the values
// sent are those that pass while events are blocked.
void VYR_ResetJoystickState(VYR_Joystick *joystick) {
  uint64_t now = VYR_GetTicksNS();
  for (int i = 0; i < joystick->naxes; ++i) {
    // An axis that hasn't told anything is left out; otherwise its zeroed rest would be taken as
    // its first value.
    if (joystick->axes[i].has_initial_value) VYR_SendJoystickAxis(now, joystick, i, joystick->axes[i].zero);
  }
  // As the buttons are numbered here, not as the device numbers them.
  bool swap = joystick->swap_face_buttons;
  // With three buttons and the swap on, 2 would turn into 3, which is out of range, and button 2
  // would stay down.
  joystick->swap_face_buttons = false;
  for (int i = 0; i < joystick->nbuttons; ++i) VYR_SendJoystickButton(now, joystick, i, false);
  joystick->swap_face_buttons = swap;
  for (int i = 0; i < joystick->nhats; ++i) VYR_SendJoystickHat(now, joystick, i, VYR_HAT_CENTERED);
  for (int pad = 0; pad < joystick->ntouchpads; ++pad) {
    // Position 0, 0 on a lift stands for the last known position, so the fingers go up where they
    // were.
    for (int finger = 0; finger < joystick->touchpads[pad].nfingers; ++finger)
      VYR_SendJoystickTouchpad(now, joystick, pad, finger, false, 0, 0, 0);
  }
}

void VYR_SetJoystickEventsEnabled(bool enabled) {
  // Relies on the joystick event types being numbered without a gap, from axis motion to battery.
  for (uint32_t type = VYR_EVENT_JOYSTICK_AXIS_MOTION; type <= VYR_EVENT_JOYSTICK_BATTERY_UPDATED; ++type)
    VYR_SetEventEnabled(type, enabled);
}
// One enabled type is enough; false means that all of them are off.
bool VYR_JoystickEventsEnabled() {
  for (uint32_t type = VYR_EVENT_JOYSTICK_AXIS_MOTION; type <= VYR_EVENT_JOYSTICK_BATTERY_UPDATED; ++type) {
    if (VYR_EventEnabled(type)) return true;
  }
  return false;
}
