// Inside vyr3 only.
#pragma once
#include <vyr3/init.h>

void VYR_InitMainThread();               // the start-up that every first use needs
bool VYR_InitSubSystemRef(uint32_t flag);  // one more reference to a subsystem that another one needs

// How the floors above start and end. library/subsystems.cpp fills the table in.
struct Subsystem {
  bool (*start)();  // false with an error
  void (*stop)();
};
struct SubsystemTable {
  Subsystem events, video, audio, joystick, gamepad, haptic, sensor;
  void (*clean_up_trays)();         // may be null, like all that follow
  void (*destroy_all_renderers)();
  void (*quit_async_io)();
  void (*quit_pixel_formats)();
  void (*quit_filesystem)();
  void (*quit_shared_objects)();
  void (*quit_cpu_info)();
  void (*report_assertions)();
};
extern const SubsystemTable kSubsystems;
