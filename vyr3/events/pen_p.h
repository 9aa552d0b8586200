// Pens, as drivers see them. One thread sends; any thread may ask.
#pragma once
#include <vyr3/pen.h>
#include <vyr3/window.h>

// Six words from the driver. Only the last has a meaning here.
struct VYR_PenInfo {
  uint32_t words[5];
  int32_t device_type;
};

using VYR_PenRemovedCallback = void (*)(VYR_PenID pen, void *handle, void *userdata);
using VYR_PenMatchCallback = bool (*)(void *handle, void *userdata);

bool VYR_InitPen();
void VYR_QuitPen();

// name, window and info may be null; handle is the driver's own. 0 with an error.
VYR_PenID VYR_AddPenDevice(uint64_t timestamp, const char *name, VYR_Window *window, const VYR_PenInfo *info,
                           void *handle, bool in_proximity);
void VYR_RemovePenDevice(uint64_t timestamp, VYR_Window *window, VYR_PenID pen);
void VYR_RemoveAllPenDevices(VYR_PenRemovedCallback callback, void *userdata);  // callback may be null

// What a pen did. Leaving waits for the next pump unless it is immediate: the pen may be back by then.
void VYR_SendPenProximity(uint64_t timestamp, VYR_PenID pen, VYR_Window *window, bool in, bool immediate);
void VYR_SendPenTouch(uint64_t timestamp, VYR_PenID pen, VYR_Window *window, bool eraser, bool down);
void VYR_SendPenMotion(uint64_t timestamp, VYR_PenID pen, VYR_Window *window, float x, float y);
void VYR_SendPenButton(uint64_t timestamp, VYR_PenID pen, VYR_Window *window, uint8_t button, bool down);
void VYR_SendPenAxis(uint64_t timestamp, VYR_PenID pen, VYR_Window *window, uint32_t axis, float value);
void VYR_SendPendingPenProximityOut();

VYR_PenID VYR_FindPenByHandle(void *handle);
VYR_PenID VYR_FindPenByCallback(VYR_PenMatchCallback callback, void *userdata);
uint32_t VYR_GetPenStatus(VYR_PenID pen, float *axes, int num_axes);  // the state bits; 0 for an unknown pen
uint32_t VYR_GetPenCapabilityFromAxis(uint32_t axis);
