// The registry of live handles, object ids, persistent strings and small number helpers. Any thread.
#pragma once
#include <cstddef>
#include <cstdint>

#include "base/errors.h"

enum VYR_ObjectType : uint32_t {
  VYR_OBJECT_WINDOW = 1,
  VYR_OBJECT_RENDERER,
  VYR_OBJECT_TEXTURE,
  VYR_OBJECT_JOYSTICK,
  VYR_OBJECT_GAMEPAD,
  VYR_OBJECT_HAPTIC,
  VYR_OBJECT_SENSOR,
  VYR_OBJECT_HIDAPI_DEVICE,
  VYR_OBJECT_HIDAPI_JOYSTICK,
  VYR_OBJECT_THREAD,
  VYR_OBJECT_TRAY,
  VYR_OBJECT_GL_CONTEXT,
};

bool VYR_SetObjectValid(const void *object, VYR_ObjectType type, bool valid);
bool VYR_ObjectValid(const void *object, VYR_ObjectType type);  // registered with exactly this type

// True for a handle that may be used. With the hint VYR_INVALID_PARAM_CHECKS at 1 or 0, anything but null may.
bool AcceptsObject(const void *object, VYR_ObjectType type);
// The same with an error:  if (!CheckObject(window, VYR_OBJECT_WINDOW, "window")) return false;
inline bool CheckObject(const void *object, VYR_ObjectType type, const char *parameter) {
  return AcceptsObject(object, type) || InvalidParameter(parameter);
}

// All objects of a type are counted, the first capacity are stored.
int VYR_GetObjects(VYR_ObjectType type, void **objects, int capacity);
void VYR_SetObjectsInvalid();  // at the library's end: reports what leaked

uint32_t VYR_GetNextObjectID();  // never 0

// This thread's own copy of a text: valid until the thread ends. Null stays null.
const char *VYR_GetPersistentString(const char *text);

void VYR_LogChosenBackend(const char *kind, const char *name);

int VYR_NextPowerOfTwo(int number);
uint64_t VYR_CalculateGCD(uint64_t a, uint64_t b);
void VYR_CalculateFraction(float value, int *numerator, int *denominator);
bool VYR_StartsWith(const char *text, const char *prefix);
bool VYR_EndsWith(const char *text, const char *suffix);
