// Inside vyr3 only.
#pragma once
#include <vyr3/init.h>
#include <vyr3/messagebox.h>

void VYR_InitMainThread();                 // the start-up that every first use needs
bool VYR_InitSubSystemRef(uint32_t flag);  // one more reference to a subsystem that another one needs

// The first half of VYR_Quit: ends the subsystems and all threads of the library. What threads of the application may
// still use stays.
void VYR_StopWork();

// True from the start of VYR_Quit to its end. Threads that only the library ends must not begin then: it would wait.
bool VYR_IsQuitting();

// How the floors above start and end, and what the core asks of them. library/subsystems.cpp fills the table in.
struct Subsystem {
  bool (*start)() = nullptr;  // false with an error
  void (*stop)() = nullptr;
};
bool NoCameraSupport();  // false with an error
struct SubsystemTable {
  Subsystem events = {}, video = {}, audio = {}, joystick = {}, gamepad = {}, haptic = {}, sensor = {};
  Subsystem camera = {NoCameraSupport};
  void (*clean_up_joysticks)() = nullptr;  // those used without a start; may be null, like all that follow
  void (*clean_up_trays)() = nullptr;
  void (*destroy_all_renderers)() = nullptr;
  void (*quit_async_io)() = nullptr;
  void (*quit_pixels)() = nullptr;
  void (*quit_filesystem)() = nullptr;
  void (*quit_shared_objects)() = nullptr;
  // Whether the calling thread is in a callback that still needs them, or whose end it would wait for.
  bool (*joysticks_call_back)() = nullptr;
  bool (*audio_calls_back)() = nullptr;

  bool (*show_message_box)(const VYR_MessageBoxData *data, int *button) = nullptr;
  bool (*show_simple_message_box)(uint32_t flags, const char *title, const char *message, VYR_Window *window) = nullptr;
  VYR_Window *(*fullscreen_focus)() = nullptr;  // the top-level window with the keyboard focus, if it is fullscreen
  bool (*minimize_window)(VYR_Window *window) = nullptr;
  bool (*restore_window)(VYR_Window *window) = nullptr;
};
extern const SubsystemTable kSubsystems;
