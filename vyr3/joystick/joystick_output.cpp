// Rumble and lights. Any thread.
#include <vyr3/timer.h>

#include <algorithm>

#include "joystick_state.h"

// Passes rumble, lights and raw effects to the driver, leaving out rumble and lights that would
// change nothing. Each rumble is stored with the time when it ends and the time when it is due
// again, and KeepRumbling has to be called regularly to act on both. Locks nest and joysticks are
// held during driver calls, since callbacks may come back in. All times are in milliseconds.
constexpr uint64_t kResendAfter = 2000, kLongestRumble = 65535, kLightLasts = 5000;

using Operation = bool (*VYR_JoystickDriver::*)(VYR_Joystick *, uint16_t, uint16_t);

// At least 1, since 0 stands for no time at all.
static uint64_t After(uint64_t milliseconds) { return std::max<uint64_t>(VYR_GetTicks() + milliseconds, 1); }

// Callbacks of the application may come back to all of these: whatever is on its way is noted before.
static bool Rumble(VYR_Joystick *joystick, JoystickRumble VYR_Joystick::*kind, Operation operation, uint16_t first,
                   uint16_t second, uint32_t duration_ms) {
  JoystickLock lock;
  if (!CheckJoystick(joystick)) return false;
  Hold hold(joystick);
  JoystickRumble &rumble = joystick->*kind;
  const JoystickRumble former = rumble;
  // No duration means stop, whatever strengths were asked for.
  if (!duration_ms) first = second = 0;
  bool changes = first != former.first || second != former.second;
  rumble = {};
  if (first || second) {
    // A duration of 100000 is cut to 65535. The same strengths again move only the end; the resend
    // time stays, so frequent calls can't keep putting it off.
    rumble = {first, second, After(std::min<uint64_t>(duration_ms, kLongestRumble)),
              changes ? After(kResendAfter) : former.resend};
  }
  // Unchanged strengths don't reach the driver here; Keep repeats them when they are due.
  if (!changes || (joystick->driver->*operation)(joystick, first, second)) return true;
  rumble = former;
  // The former rumble isn't repeated after a failure, but its expiration stays, so Keep still
  // tries to stop it.
  rumble.resend = 0;
  return false;
}

bool VYR_RumbleJoystick(VYR_Joystick *joystick, uint16_t low_frequency, uint16_t high_frequency, uint32_t duration_ms) {
  return Rumble(joystick, &VYR_Joystick::rumble, &VYR_JoystickDriver::rumble, low_frequency, high_frequency,
                duration_ms);
}
bool VYR_RumbleJoystickTriggers(VYR_Joystick *joystick, uint16_t left, uint16_t right, uint32_t duration_ms) {
  return Rumble(joystick, &VYR_Joystick::trigger_rumble, &VYR_JoystickDriver::rumble_triggers, left, right,
                duration_ms);
}

static void Keep(VYR_Joystick *joystick, JoystickRumble VYR_Joystick::*kind, Operation operation) {
  JoystickRumble &rumble = joystick->*kind;
  uint64_t now = VYR_GetTicks();
  // The end is checked first, so a rumble that is over isn't sent once more. If the driver fails
  // to stop it, Rumble restores the expiration and the next call tries again.
  if (rumble.expiration && now >= rumble.expiration) {
    Rumble(joystick, kind, operation, 0, 0, 0);
  } else if (rumble.resend && now >= rumble.resend) {
    rumble.resend = After(kResendAfter);
    (joystick->driver->*operation)(joystick, rumble.first, rumble.second);
  }
}
// The caller must hold the joystick, as callbacks during the first call could otherwise free it
// before the second.
void KeepRumbling(VYR_Joystick *joystick) {
  Keep(joystick, &VYR_Joystick::rumble, &VYR_JoystickDriver::rumble);
  Keep(joystick, &VYR_Joystick::trigger_rumble, &VYR_JoystickDriver::rumble_triggers);
}

void StopRumbling(VYR_Joystick *joystick) {
  // Expiration is 0 when nothing rumbles, so an idle device isn't bothered.
  if (joystick->rumble.expiration) VYR_RumbleJoystick(joystick, 0, 0, 0);
  if (joystick->trigger_rumble.expiration) VYR_RumbleJoystickTriggers(joystick, 0, 0, 0);
}

bool VYR_SetJoystickLED(VYR_Joystick *joystick, uint8_t red, uint8_t green, uint8_t blue) {
  JoystickLock lock;
  if (!CheckJoystick(joystick)) return false;
  Hold hold(joystick);
  bool same = red == joystick->led_red && green == joystick->led_green && blue == joystick->led_blue;
  joystick->led_red = red;
  joystick->led_green = green;
  joystick->led_blue = blue;
  // The same colour set at 1000 is skipped at 3000 and sent again from 6000 on.
  if (same && VYR_GetTicks() < joystick->led_expiration) return true;
  joystick->led_expiration = After(kLightLasts);
  if (joystick->driver->set_led(joystick, red, green, blue)) return true;
  // So that the same colour is tried again at once and not skipped as already shown.
  joystick->led_expiration = 0;
  return false;
}

bool VYR_SendJoystickEffect(VYR_Joystick *joystick, const void *data, int size) {
  JoystickLock lock;
  if (!CheckJoystick(joystick)) return false;
  Hold hold(joystick);
  // Nothing is stored or repeated here; each call goes to the driver.
  return joystick->driver->send_effect(joystick, data, size);
}
