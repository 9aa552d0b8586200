// A process, and what the system has to offer for it. Inside vyr3 only.
#pragma once
#include <vyr3/process.h>

struct VYR_Process {
  bool running, background;
  int exit_code;
  VYR_PropertiesID properties;
  void *system;  // the system part's own
};

// Each is false with an error. This system offers none of them.
bool VYR_SYS_CreateProcessWithProperties(VYR_Process *process, VYR_PropertiesID properties);
bool VYR_SYS_WaitProcess(VYR_Process *process, bool block, int *exit_code);
bool VYR_SYS_KillProcess(VYR_Process *process, bool force);
