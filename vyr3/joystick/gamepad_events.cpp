// What the joystick reports becomes the gamepad's events and state, by its bindings.
#include <vyr3/events.h>
#include <vyr3/timer.h>

#include <algorithm>
#include <utility>

#include "gamepad_p.h"

// -- Bindings --

static bool IsWithin(int value, int a, int b) { return a < b ? value >= a && value <= b : value >= b && value <= a; }

// What an axis gives a binding's output; false when it lies outside the binding's range.
static bool ScaleAxis(const VYR_GamepadBinding &b, int value, int *output) {
  // A value outside the range leaves output untouched, so callers must look at the result before
  // they read it.
  if (!IsWithin(value, b.input_min, b.input_max)) return false;
  *output = value;
  // Equal ranges pass the value on as it is, without a detour through float and its rounding.
  if (b.input_min == b.output_min && b.input_max == b.output_max) return true;
  // The differences carry their sign, so a range that runs downwards works as well. With input
  // -32768..32767 and output 0..32767, the value 0 gives 32768 / 65535, a little over 0.5, and the
  // output 16383.
  float part = float(value - b.input_min) / float(b.input_max - b.input_min);
  *output = b.output_min + int(part * float(b.output_max - b.output_min));
  return true;
}

// Whether an axis presses the button that it drives: from the middle of the range on.
static bool IsPressed(const VYR_GamepadBinding &b, int value) {
  if (!IsWithin(value, b.input_min, b.input_max)) return false;
  // A range 0..32767 has its middle at 16383 and presses from there upwards; 0..-32768 has it at
  // -16384 and presses from there downwards.
  int middle = b.input_min + (b.input_max - b.input_min) / 2;
  return b.input_min < b.input_max ? value >= middle : value <= middle;
}

// -- Events --

static void VYR_SendGamepadAxis(uint64_t timestamp, VYR_Gamepad *gamepad, int axis, int value) {
  VYR_Event event = {};
  event.axis = {
      VYR_EVENT_GAMEPAD_AXIS_MOTION, 0, timestamp, gamepad->joystick->instance_id, uint8_t(axis), {}, int16_t(value)};
  if (VYR_EventEnabled(event.type)) VYR_PushEvent(&event);
}

// Some guide buttons send a mere click: it is stretched, so that applications see it held.
static bool HoldsBack(VYR_Gamepad *gamepad, bool down) {
  constexpr uint64_t kLeast = 250;  // milliseconds
  // The flag means that a release is still owed to the applications. A press that arrives
  // meanwhile is swallowed, because they still see the button held, and it restarts the time.
  bool &delayed = gamepad->joystick->delayed_guide_button;
  uint64_t now = VYR_GetTicks();
  if (down) {
    gamepad->guide_pressed = now;
    return delayed;
  }
  // Pressed at 1000 and let go at 1050, the release is held back; tried again at 1250 it goes
  // through, as 1250 < 1250 is false, and the flag is cleared by the same assignment.
  return delayed = now < gamepad->guide_pressed + kLeast;
}

// Sends at once, past the delay of the guide button. ReleaseAll needs that; ordinary changes go
// through VYR_SendGamepadButton.
static void PushButton(uint64_t timestamp, VYR_Gamepad *gamepad, int button, bool down) {
  VYR_Event event = {};
  event.joystick_button = {down ? VYR_EVENT_GAMEPAD_BUTTON_DOWN : VYR_EVENT_GAMEPAD_BUTTON_UP,
                           0,
                           timestamp,
                           gamepad->joystick->instance_id,
                           uint8_t(button),
                           down};
  if (VYR_EventEnabled(event.type)) VYR_PushEvent(&event);
}

static void VYR_SendGamepadButton(uint64_t timestamp, VYR_Gamepad *gamepad, int button, bool down) {
  // HoldsBack changes the guide button's state, so the test for the button has to stand first:
  // another button must not touch the time or the flag.
  if (button != VYR_GAMEPAD_BUTTON_GUIDE || !HoldsBack(gamepad, down)) PushButton(timestamp, gamepad, button, down);
}

void VYR_HandleDelayedGuideButton(VYR_Joystick *joystick) {
  VYR_Gamepad *gamepad = VYR_GetGamepadFromID(joystick->instance_id);
  if (!gamepad) return;
  // Repeats the release that was held back. HoldsBack decides anew and either keeps the flag set
  // or clears it and lets the event out.
  VYR_SendGamepadButton(0, gamepad, VYR_GAMEPAD_BUTTON_GUIDE, false);
  // Not while it still waits: each update would have news, and wake those who wait for some.
  bool released = !joystick->delayed_guide_button;
  // An update_complete that is already set keeps its earlier time.
  if (released && !joystick->update_complete) joystick->update_complete = VYR_GetTicksNS();
}

void ReleaseAll(VYR_Gamepad *gamepad) {
  uint64_t now = VYR_GetTicksNS();
  // No later moment comes for a release that was held back.
  bool guide = std::exchange(gamepad->joystick->delayed_guide_button, false);
  for (int button = 0; button < VYR_GAMEPAD_BUTTON_COUNT; ++button) {
    // The state is read from the joystick, where a guide button whose release was held back is up
    // already. Without the remembered flag its release would get lost.
    if (VYR_GetGamepadButton(gamepad, VYR_GamepadButton(button)) || (guide && button == VYR_GAMEPAD_BUTTON_GUIDE))
      PushButton(now, gamepad, button, false);
  }
  for (int axis = 0; axis < VYR_GAMEPAD_AXIS_COUNT; ++axis) {
    // An axis that reads 0 has nothing to let go of and gets no event.
    if (VYR_GetGamepadAxis(gamepad, VYR_GamepadAxis(axis))) VYR_SendGamepadAxis(now, gamepad, axis, 0);
  }
}

// What an input that is fully on, or off, does to a binding's output. Who lets go of one of two arrows may hold the
// other.
static void Switch(uint64_t timestamp, VYR_Gamepad *gamepad, const VYR_GamepadBinding &binding, bool on) {
  const int output = binding.output;
  // Letting go sends what the remaining bindings still give the axis, 0 if they give nothing; a
  // button's release is sent only if no other binding holds it. This needs the joystick's state to
  // have the new value before its event arrives, or the input just released would still count as
  // on.
  if (binding.output_type == VYR_GAMEPAD_BINDTYPE_AXIS)
    VYR_SendGamepadAxis(timestamp, gamepad, output,
                        on ? binding.output_max : VYR_GetGamepadAxis(gamepad, VYR_GamepadAxis(output)));
  else if (on || !VYR_GetGamepadButton(gamepad, VYR_GamepadButton(output)))
    VYR_SendGamepadButton(timestamp, gamepad, output, on);
}

// The binding that an axis drives there; without an output when there is none.
static VYR_GamepadBinding MatchOf(const VYR_Gamepad *gamepad, int axis, int value) {
  // The first match wins, so the order of the bindings matters where ranges meet: with 0..-32768
  // and 0..32767 on one axis, the value 0 belongs to whichever stands first.
  for (const VYR_GamepadBinding &binding : gamepad->bindings) {
    if (binding.input_type == VYR_GAMEPAD_BINDTYPE_AXIS && binding.input == axis &&
        IsWithin(value, binding.input_min, binding.input_max))
      return binding;
  }
  return {};
}

static void HandleAxis(VYR_Gamepad *gamepad, uint64_t timestamp, int axis, int value) {
  // An application can push an event with an axis that the device lacks, and last_match has room
  // for the device's axes alone.
  if (axis >= gamepad->joystick->naxes) return;
  // Copied because the next line overwrites the entry. If an axis that drives dpleft with one half
  // and dpright with the other jumps across, the last match is dpleft: that is let go first, and
  // then dpright is handled.
  const VYR_GamepadBinding last = gamepad->last_match[axis];
  const VYR_GamepadBinding match = gamepad->last_match[axis] = MatchOf(gamepad, axis, value);
  if (last.output_type && (last.output_type != match.output_type || last.output != match.output))
    Switch(timestamp, gamepad, last, false);
  int output;
  if (match.output_type == VYR_GAMEPAD_BINDTYPE_BUTTON)
    Switch(timestamp, gamepad, match, IsPressed(match, value));
  else if (match.output_type == VYR_GAMEPAD_BINDTYPE_AXIS && ScaleAxis(match, value, &output))
    VYR_SendGamepadAxis(timestamp, gamepad, match.output, output);
}

// An event watcher may change the bindings while these walk along them.
static void HandleHat(VYR_Gamepad *gamepad, uint64_t timestamp, int hat, int value) {
  if (hat >= gamepad->joystick->nhats) return;
  // The bits that differ from the last report. From 1 to 3 the change is 2, so a binding with mask
  // 2 is switched on, and one with mask 1, which stays held, sends nothing again.
  int changed = value ^ gamepad->last_hats[hat];
  gamepad->last_hats[hat] = uint8_t(value);
  // An index with a fresh Count() each time, not iterators, since Switch can lead to a change of
  // the list. The copy below keeps the binding whole for the same reason.
  for (size_t i = 0; i < gamepad->bindings.Count(); ++i) {
    const VYR_GamepadBinding binding = gamepad->bindings[i];
    if (binding.input_type == VYR_GAMEPAD_BINDTYPE_HAT && binding.input == hat && binding.input_min & changed)
      Switch(timestamp, gamepad, binding, binding.input_min & value);
  }
}

static void HandleButton(VYR_Gamepad *gamepad, uint64_t timestamp, int button, bool down) {
  for (const VYR_GamepadBinding &each : gamepad->bindings) {
    if (each.input_type != VYR_GAMEPAD_BINDTYPE_BUTTON || each.input != button) continue;
    // Switch gets a copy, and the loop ends with it: one button drives the first binding that
    // names it, and the list is not touched after the events went out.
    const VYR_GamepadBinding binding = each;
    return Switch(timestamp, gamepad, binding, down);
  }
}

// Joystick events come with the joysticks locked. Those that applications push on other threads must not wait for the
// lock, since its holder may be waiting for the watchers: in that moment they stay joystick events.
bool VYR_GamepadEventWatcher(void *, VYR_Event *event) {
  // Every path returns true; the joystick event itself is not altered, and gamepad events come in
  // addition to it.
  if (event->type < VYR_EVENT_JOYSTICK_AXIS_MOTION || event->type > VYR_EVENT_JOYSTICK_UPDATE_COMPLETE) return true;
  JoystickLockAttempt lock;
  // The id is read through device for all these types, so their structures must keep it in the
  // same place.
  VYR_Gamepad *gamepad = lock ? VYR_GetGamepadFromID(event->device.which) : nullptr;
  if (!gamepad) return true;
  Hold hold(gamepad);
  switch (event->type) {
    case VYR_EVENT_JOYSTICK_AXIS_MOTION:
      HandleAxis(gamepad, event->axis.timestamp, event->axis.axis, event->axis.value);
      break;
    case VYR_EVENT_JOYSTICK_HAT_MOTION:
      HandleHat(gamepad, event->hat.timestamp, event->hat.hat, event->hat.value);
      break;
    case VYR_EVENT_JOYSTICK_BUTTON_DOWN:
    case VYR_EVENT_JOYSTICK_BUTTON_UP:
      HandleButton(gamepad, event->joystick_button.timestamp, event->joystick_button.button,
                   event->joystick_button.down);
      break;
    case VYR_EVENT_JOYSTICK_UPDATE_COMPLETE: {
      VYR_Event complete = {};
      // Keeps the time and the id of the joystick's event, so that both tell of the same update.
      complete.device = {VYR_EVENT_GAMEPAD_UPDATE_COMPLETE, 0, event->device.timestamp, event->device.which};
      if (VYR_EventEnabled(complete.type)) VYR_PushEvent(&complete);
      break;
    }
    default:
      break;
  }
  return true;
}

void VYR_SetGamepadEventsEnabled(bool enabled) {
  // Relies on the types between these two being numbered without foreign ones among them.
  for (uint32_t type = VYR_EVENT_GAMEPAD_AXIS_MOTION; type <= VYR_EVENT_GAMEPAD_SENSOR_UPDATE; ++type)
    VYR_SetEventEnabled(type, enabled);
}
bool VYR_GamepadEventsEnabled() {
  for (uint32_t type = VYR_EVENT_GAMEPAD_AXIS_MOTION; type <= VYR_EVENT_GAMEPAD_SENSOR_UPDATE; ++type) {
    // One enabled type is enough, so this can be true after some were disabled singly.
    if (VYR_EventEnabled(type)) return true;
  }
  return false;
}

// -- State --

// What a binding's input gives its output now.
static int ValueOf(VYR_Joystick *joystick, const VYR_GamepadBinding &binding) {
  int value = 0;
  switch (binding.input_type) {
    case VYR_GAMEPAD_BINDTYPE_AXIS:
      // A mapping may name inputs that the device lacks; they count as 0 here and in the cases
      // below.
      if (binding.input >= joystick->naxes || !ScaleAxis(binding, joystick->axes[binding.input].value, &value))
        return 0;
      return value;
    case VYR_GAMEPAD_BINDTYPE_BUTTON:
      return binding.input < joystick->nbuttons && joystick->buttons[binding.input] ? binding.output_max : 0;
    case VYR_GAMEPAD_BINDTYPE_HAT:
      return binding.input < joystick->nhats && joystick->hats[binding.input] & binding.input_min ? binding.output_max
                                                                                                  : 0;
    default:
      return 0;
  }
}

// Switch calls this while the watcher holds the lock, so the same thread must be able to take it
// again.
int16_t VYR_GetGamepadAxis(VYR_Gamepad *gamepad, VYR_GamepadAxis axis) {
  JoystickLock lock;
  if (!CheckGamepad(gamepad)) return 0;
  for (const VYR_GamepadBinding &binding : gamepad->bindings) {
    if (binding.output_type != VYR_GAMEPAD_BINDTYPE_AXIS || binding.output != axis) continue;
    int value = ValueOf(gamepad->joystick, binding);
    // A binding that gives 0 does not end the search: with one binding for each half of an axis,
    // the half at rest must not hide the other.
    if (value && IsWithin(value, binding.output_min, binding.output_max)) return int16_t(value);
  }
  return 0;
}

static bool IsOn(VYR_Joystick *joystick, const VYR_GamepadBinding &binding) {
  if (binding.input_type == VYR_GAMEPAD_BINDTYPE_AXIS)
    return binding.input < joystick->naxes && IsPressed(binding, joystick->axes[binding.input].value);
  // ValueOf answers with output_max for an input that is on, and for a button that may be 0. The
  // copy with 1 makes on and off differ.
  VYR_GamepadBinding full = binding;
  full.output_max = 1;
  return ValueOf(joystick, full);
}

bool VYR_GetGamepadButton(VYR_Gamepad *gamepad, VYR_GamepadButton button) {
  JoystickLock lock;
  if (!CheckGamepad(gamepad)) return false;
  return std::any_of(gamepad->bindings.begin(), gamepad->bindings.end(), [&](const VYR_GamepadBinding &binding) {
    return binding.output_type == VYR_GAMEPAD_BINDTYPE_BUTTON && binding.output == button &&
           IsOn(gamepad->joystick, binding);
  });
}

// Asks whether the mapping names the output, not whether the device has the input behind it.
static bool HasOutput(VYR_Gamepad *gamepad, VYR_GamepadBindingType type, int output) {
  JoystickLock lock;
  return CheckGamepad(gamepad) && std::any_of(gamepad->bindings.begin(), gamepad->bindings.end(), [&](auto &binding) {
           return binding.output_type == type && binding.output == output;
         });
}
bool VYR_GamepadHasAxis(VYR_Gamepad *gamepad, VYR_GamepadAxis axis) {
  return HasOutput(gamepad, VYR_GAMEPAD_BINDTYPE_AXIS, axis);
}
bool VYR_GamepadHasButton(VYR_Gamepad *gamepad, VYR_GamepadButton button) {
  return HasOutput(gamepad, VYR_GAMEPAD_BINDTYPE_BUTTON, button);
}

// -- Another mapping --

struct HeldElements {
  bool buttons[VYR_GAMEPAD_BUTTON_COUNT];
  int16_t axes[VYR_GAMEPAD_AXIS_COUNT];

  explicit HeldElements(VYR_Gamepad *gamepad) {
    for (int i = 0; i < VYR_GAMEPAD_BUTTON_COUNT; ++i) buttons[i] = VYR_GetGamepadButton(gamepad, VYR_GamepadButton(i));
    for (int i = 0; i < VYR_GAMEPAD_AXIS_COUNT; ++i) axes[i] = VYR_GetGamepadAxis(gamepad, VYR_GamepadAxis(i));
  }
};

void ChangeMapping(VYR_Gamepad *gamepad, VYR_GamepadMappingEntry *entry) {
  // Taken before parsing, because the getters read the bindings that parsing replaces.
  const HeldElements before(gamepad);
  VYR_ParseGamepadMapping(gamepad, entry);
  const JoystickAxis *axes = gamepad->joystick->axes;
  for (int i = 0; i < gamepad->joystick->naxes; ++i) {
    // Without this, the next motion would be compared with a match from the old mapping and let go
    // of the wrong output. Axes that have not sent a value yet are left out.
    if (axes[i].sent_initial_value) gamepad->last_match[i] = MatchOf(gamepad, i, axes[i].value);
  }
  if (!VYR_WasInit(VYR_INIT_GAMEPAD)) return;
  const HeldElements now(gamepad);
  const uint64_t time = VYR_GetTicksNS();
  Hold hold(gamepad);
  // Releases go out before presses. If b0 changes from a to b while held, applications get a up
  // and then b down, and don't see both held at once.
  for (bool down : {false, true}) {
    for (int i = 0; i < VYR_GAMEPAD_BUTTON_COUNT; ++i) {
      if (before.buttons[i] != down && now.buttons[i] == down) VYR_SendGamepadButton(time, gamepad, i, down);
    }
  }
  for (int i = 0; i < VYR_GAMEPAD_AXIS_COUNT; ++i) {
    // An axis whose value is the same under both mappings stays silent.
    if (before.axes[i] != now.axes[i]) VYR_SendGamepadAxis(time, gamepad, i, now.axes[i]);
  }
}
