// Gamepads and the database of their mappings. With the joysticks locked.
#pragma once
#include <vyr3/events.h>

#include <string_view>

#include "base/list.h"
#include "joystick_state.h"

// A mapping as the database keeps it. Open gamepads and the database share it; the last one frees it.
struct VYR_GamepadMappingEntry {
  VYR_GUID guid;  // without a CRC: that stands in the body
  char *name;     // "*": the device's own
  char *body;     // the text behind the name
  uint32_t priority;
  uint32_t changes;  // counted, so that open gamepads follow
  int users;
  VYR_GamepadMappingEntry *next;  // in the database
};
void Release(VYR_GamepadMappingEntry *entry);  // null is ignored

enum MappingPriority : uint32_t { kGeneratedMapping, kApplicationsMapping, kUsersMapping };

enum FaceStyle : uint8_t { kNoStyle, kABXY, kAXBY, kBAYX, kSony };

struct VYR_Gamepad {
  VYR_Joystick *joystick;
  int ref_count, holds;
  VYR_GamepadType type;
  FaceStyle face_style;
  VYR_GamepadMappingEntry *mapping;
  List<VYR_GamepadBinding> bindings;
  VYR_GamepadBinding *last_match;  // for each axis what it drove last; its output_type is 0 when that was nothing
  uint8_t *last_hats;
  uint64_t guide_pressed;  // in milliseconds
  VYR_Gamepad *next;
};

// The entry for a device, or null. With create one is made when only the driver knows the device.
VYR_GamepadMappingEntry *VYR_GetMappingForJoystickID(VYR_JoystickID id, bool create);
VYR_GamepadMappingEntry *VYR_FindGamepadMapping(const VYR_GUID &guid, bool exact);
enum class AddedMapping { kNone, kChanged, kNew };
AddedMapping VYR_CreateMappingFromString(VYR_GUID guid, const char *text, MappingPriority priority);  // kNone: an error
// Known devices without an entry get one; false for others. By the GUID's letter.
bool GenerateMapping(const VYR_GUID &guid);

// Whatever changes mappings lies between these two: then open gamepads follow, and events tell.
void VYR_BeginMappingChange();
void VYR_EndMappingChange();

void VYR_ParseGamepadMapping(VYR_Gamepad *gamepad, VYR_GamepadMappingEntry *entry);
// The same for a gamepad that is in use: events tell what is held under another name from now on.
void ChangeMapping(VYR_Gamepad *gamepad, VYR_GamepadMappingEntry *entry);
void ReleaseAll(VYR_Gamepad *gamepad);  // events that let go of all its buttons and axes

// The value of a field of the body, such as "type:", up to the next comma; empty without it.
std::string_view FieldOf(std::string_view body, std::string_view name);
FaceStyle FaceStyleOf(VYR_GamepadType type);

// Remembers for an id whether it is a gamepad.
void NoteGamepad(VYR_JoystickID id, bool is_gamepad);
void ForgetGamepads();
const char *VYR_GetCachedGamepadName(VYR_JoystickID id);
bool VYR_GamepadEventWatcher(void *userdata, VYR_Event *event);
bool CheckGamepad(const VYR_Gamepad *gamepad);
