// Touch devices and their fingers, as drivers see them. Any thread.
#pragma once
#include <vyr3/touch.h>
#include <vyr3/window.h>

struct VYR_Touch;

bool VYR_InitTouch();
void VYR_QuitTouch();
bool VYR_TouchDevicesAvailable();

int VYR_AddTouch(VYR_TouchID id, int type, const char *name);  // its index, -1 with an error
void VYR_DelTouch(VYR_TouchID id);

// A finger came, went or moved. Positions and pressure are from 0 to 1; window may be null.
void VYR_SendTouch(uint64_t timestamp, VYR_TouchID id, VYR_FingerID finger, VYR_Window *window, uint32_t type, float x,
                   float y, float pressure);
void VYR_SendTouchMotion(uint64_t timestamp, VYR_TouchID id, VYR_FingerID finger, VYR_Window *window, float x, float y,
                         float pressure);
