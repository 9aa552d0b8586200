// Other programs: what applications see of them. One thread at a time for each process.
#include "process_p.h"

#include <vyr3/memory.h>

#include <initializer_list>

#include "base/errors.h"
#include "base/owner.h"

bool VYR_SYS_CreateProcessWithProperties(VYR_Process *, VYR_PropertiesID) { return NotSupported(); }
bool VYR_SYS_WaitProcess(VYR_Process *, bool, int *) { return NotSupported(); }
bool VYR_SYS_KillProcess(VYR_Process *, bool) { return NotSupported(); }

static bool NamesProgram(const char *const *args) { return args && args[0] && *args[0]; }

VYR_Process *VYR_CreateProcess(const char *const *args, bool pipe_stdio) {
  if (!NamesProgram(args)) return InvalidParameter("args"), nullptr;
  VYR_PropertiesID wanted = VYR_CreateProperties();
  if (!wanted) return nullptr;
  bool set = VYR_SetPointerProperty(wanted, VYR_PROP_PROCESS_CREATE_ARGS_POINTER, const_cast<const char **>(args));
  if (pipe_stdio)
    for (auto *option : {VYR_PROP_PROCESS_CREATE_STDIN_NUMBER, VYR_PROP_PROCESS_CREATE_STDOUT_NUMBER})
      set = set && VYR_SetNumberProperty(wanted, option, VYR_PROCESS_STDIO_APP);
  VYR_Process *process = set ? VYR_CreateProcessWithProperties(wanted) : nullptr;
  VYR_DestroyProperties(wanted);
  return process;
}

VYR_Process *VYR_CreateProcessWithProperties(VYR_PropertiesID properties) {
  auto *args = static_cast<char **>(VYR_GetPointerProperty(properties, VYR_PROP_PROCESS_CREATE_ARGS_POINTER, nullptr));
  if (!NamesProgram(args)) return InvalidParameter("VYR_PROP_PROCESS_CREATE_ARGS_POINTER"), nullptr;
  auto *process = AllocateRecord<VYR_Process>();
  if (!process) return nullptr;
  process->background = VYR_GetBooleanProperty(properties, VYR_PROP_PROCESS_CREATE_BACKGROUND_BOOLEAN, false);
  process->properties = VYR_CreateProperties();
  process->running =
      process->properties &&
      VYR_SetBooleanProperty(process->properties, VYR_PROP_PROCESS_BACKGROUND_BOOLEAN, process->background) &&
      VYR_SYS_CreateProcessWithProperties(process, properties);
  if (process->running) return process;
  VYR_DestroyProcess(process);
  return nullptr;
}

void VYR_DestroyProcess(VYR_Process *process) {
  if (!process) return;
  if (process->running) VYR_WaitProcess(process, false, nullptr);
  VYR_DestroyProperties(process->properties);
  VYR_FreeMemory(process);
}

VYR_PropertiesID VYR_GetProcessProperties(VYR_Process *process) {
  if (!process) return InvalidParameter("process");
  return process->properties;
}

// One of the process's streams, or null with the error that the caller gives.
static VYR_IOStream *GetStream(VYR_Process *process, const char *name, const char *error) {
  if (!process) return InvalidParameter("process"), nullptr;
  auto *stream = static_cast<VYR_IOStream *>(VYR_GetPointerProperty(process->properties, name, nullptr));
  if (!stream) VYR_SetError("%s", error);
  return stream;
}

VYR_IOStream *VYR_GetProcessInput(VYR_Process *process) {
  return GetStream(process, VYR_PROP_PROCESS_STDIN_POINTER, "Process not created with standard input available");
}

VYR_IOStream *VYR_GetProcessOutput(VYR_Process *process) {
  return GetStream(process, VYR_PROP_PROCESS_STDOUT_POINTER, "Process not created with standard output available");
}

void *VYR_ReadProcess(VYR_Process *process, size_t *size, int *exit_code) {
  if (size) *size = 0;
  if (exit_code) *exit_code = -1;
  VYR_IOStream *output = GetStream(process, VYR_PROP_PROCESS_STDOUT_POINTER, "Process not created with I/O enabled");
  if (!output) return nullptr;
  void *data = VYR_LoadFileFromStream(output, size, false);
  VYR_WaitProcess(process, true, exit_code);
  return data;
}

bool VYR_WaitProcess(VYR_Process *process, bool block, int *exit_code) {
  if (!process) return InvalidParameter("process");
  if (process->running) {
    int code = 0;
    if (!VYR_SYS_WaitProcess(process, block, &code)) return false;
    process->running = false;
    process->exit_code = process->background ? 0 : code;
  }
  if (exit_code) *exit_code = process->exit_code;
  return true;
}

bool VYR_KillProcess(VYR_Process *process, bool force) {
  if (!process) return InvalidParameter("process");
  return process->running ? VYR_SYS_KillProcess(process, force) : VYR_SetError("Process isn't running");
}
