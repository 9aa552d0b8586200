// The parts of the library that turn news of their own into events when the application pumps. library/subsystems.cpp
// fills the table in; any entry may be null.
#pragma once
#include <cstdint>

struct EventSources {
  void (*update_audio)() = nullptr;
  void (*update_camera)() = nullptr;
  void (*update_sensors)() = nullptr;
  void (*update_joysticks)() = nullptr;
  bool (*sensors_opened)() = nullptr;  // these two have to be asked often
  bool (*joysticks_opened)() = nullptr;
  uint32_t (*joystick_signals)() = nullptr;  // with which the calling task hears of new ones
};
extern const EventSources kEventSources;

inline uint32_t JoystickSignals() { return kEventSources.joystick_signals ? kEventSources.joystick_signals() : 0; }
