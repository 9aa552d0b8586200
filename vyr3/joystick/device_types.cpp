// What a device is, by its ids and its name. With the joysticks locked.
#include <vyr3/environment.h>
#include <vyr3/format.h>
#include <vyr3/hints.h>
#include <vyr3/string.h>

#include <algorithm>
#include <cstring>

#include "controller_ids.h"
#include "core/hints_p.h"
#include "core/objects.h"
#include "devices_p.h"

// -- Controller types --

// What the hint says of a device, as in "0x045e/0x028e=XboxOne,"; 0 when it says nothing.
static int HintedType(uint16_t vendor, uint16_t product) {
  const char *hint = VYR_GetHint("VYR_GAMECONTROLLERTYPE"), *found = nullptr;
  // Ids may be written in small or in capital hexadecimal digits. The first form that is found
  // wins, and found then points just behind the equals sign.
  for (const char *format : {"0x%.4x/0x%.4x=", "0x%.4X/0x%.4X="}) {
    // The text takes 14 characters and a terminator.
    char id[16];
    VYR_FormatString(id, sizeof id, format, vendor, product);
    if (hint && !found && (found = strstr(hint, id))) found += strlen(id);
  }
  if (!found) return 0;
  static constexpr char kPrefix[] = "k_eControllerType_";
  if (VYR_StartsWith(found, kPrefix)) found += strlen(kPrefix);
  static constexpr struct {
    const char *name;
    int type;
  } kNames[] = {{"Xbox360", kXbox360Controller}, {"XboxOne", kXboxOneController}, {"PS3", kPS3Controller},
                {"PS4", kPS4Controller},         {"PS5", kPS5Controller},         {"SwitchPro", kSwitchProController},
                {"Steam", kSteamController}};
  for (auto &entry : kNames) {
    // Only as many characters as the name has are compared, so a comma and further entries may
    // follow.
    if (!VYR_CompareStringsCaselessBounded(found, entry.name, strlen(entry.name))) return entry.type;
  }
  // This isn't 0: a hint that names the device with a type not listed above still settles the
  // matter, and the caller doesn't go on to the built-in groups. That way a hint can take a device
  // out of them.
  return kUnknownController;
}

int VYR_GetControllerTypeFromVIDPID(uint16_t vendor, uint16_t product) {
  // Any answer of the hint, even kUnknownController, comes before the built-in groups.
  if (int type = HintedType(vendor, product)) return type;
  uint32_t id = uint32_t(vendor) << 16 | product;
  for (const ControllerGroup &group : kControllerGroups) {
    if (std::find(group.ids, group.ids + group.count, id) != group.ids + group.count) return group.type;
  }
  return kUnknownController;
}

const char *VYR_GetControllerNameFromVIDPID(uint16_t vendor, uint16_t product) {
  for (const ControllerName &entry : kControllerNames) {
    if (entry.id == (uint32_t(vendor) << 16 | product)) return entry.name;
  }
  return nullptr;
}

char *VYR_CreateJoystickName(uint16_t vendor, uint16_t product, const char *vendor_name, const char *product_name) {
  const char *known = VYR_GetControllerNameFromVIDPID(vendor, product);
  // Both ways give memory of the caller's own. The name "Controller" is used only if both ids are
  // 0 and both texts are blank.
  return known ? VYR_DuplicateString(known)
               : VYR_CreateDeviceName(vendor, product, vendor_name, product_name, "Controller");
}

// -- Joystick and gamepad types --

VYR_JoystickType VYR_GetJoystickTypeFromGUID(const VYR_GUID &guid) {
  auto [vendor, product, version, crc] = InfoOf(guid);
  // The lists come first, so a hint can overrule what the driver put into the GUID.
  if (Devices().wheels.Has(vendor, product)) return VYR_JOYSTICK_TYPE_WHEEL;
  if (Devices().arcade_sticks.Has(vendor, product)) return VYR_JOYSTICK_TYPE_ARCADE_STICK;
  if (Devices().flight_sticks.Has(vendor, product)) return VYR_JOYSTICK_TYPE_FLIGHT_STICK;
  if (Devices().throttles.Has(vendor, product)) return VYR_JOYSTICK_TYPE_THROTTLE;
  uint8_t data = guid.data[15];
  switch (SignatureOf(guid)) {
    case 'x': {
      static constexpr uint8_t kTypes[] = {0, 1, 2, 3, 4, 5, 6, 6, 7, 0, 0, 6, 0, 0, 0, 0, 0, 0, 0, 8};
      // The driver's byte is an index here, and one past the end of the table gives 0.
      return VYR_JoystickType(data < std::size(kTypes) ? kTypes[data] : 0);
    }
    case 'g':
    case 'v':
    case 'w':
      // For these drivers the byte already is a joystick type; larger values than the last one
      // accepted here count as unknown.
      return data <= VYR_JOYSTICK_TYPE_THROTTLE ? VYR_JoystickType(data) : VYR_JOYSTICK_TYPE_UNKNOWN;
  }
  // For other drivers the ids alone decide: a device with a known controller type is a gamepad. A
  // hint that gives it a type makes it one as well.
  bool known = VYR_GetControllerTypeFromVIDPID(vendor, product) != kUnknownController;
  return known ? VYR_JOYSTICK_TYPE_GAMEPAD : VYR_JOYSTICK_TYPE_UNKNOWN;
}

// A null name contains nothing, so NintendoType falls back to its last choice: product 0x200E
// without a name is a right Joy-Con.
static bool Contains(const char *name, const char *part) { return name && strstr(name, part); }

// Of one maker the same ids stand for several devices. 0: none of these.
static int NintendoType(uint16_t product, const char *name) {
  switch (product) {
    case 0x2006:
    case 0x2067:
      return VYR_GAMEPAD_TYPE_JOYCONLEFT;
    case 0x2007:
    case 0x2066:
      return Contains(name, "NES Controller") ? VYR_GAMEPAD_TYPE_STANDARD : VYR_GAMEPAD_TYPE_JOYCONRIGHT;
    case 0x200E:
      // One product id serves for the left, the right and the pair, and only the name tells them
      // apart: "Joy-Con (L)" is the left one, a name with "L+R" the pair.
      return Contains(name, "(L)")   ? VYR_GAMEPAD_TYPE_JOYCONLEFT
             : Contains(name, "L+R") ? VYR_GAMEPAD_TYPE_JOYCONPAIR
                                     : VYR_GAMEPAD_TYPE_JOYCONRIGHT;
    case 0x2008:
    case 0x2068:
      return VYR_GAMEPAD_TYPE_JOYCONPAIR;
  }
  return 0;
}

VYR_GamepadType VYR_GetGamepadTypeFromVIDPID(uint16_t vendor, uint16_t product, const char *name, bool for_ui) {
  // Without ids only the name is left to go by, and it has to match as a whole, in the same case.
  if (!vendor && !product) {
    for (const char *pro : {"Lic Pro Controller", "Nintendo Wireless Gamepad", "Wireless Gamepad"}) {
      if (name && !strcmp(name, pro)) return VYR_GAMEPAD_TYPE_SWITCHPRO;
    }
    return VYR_GAMEPAD_TYPE_STANDARD;
  }
  // Like the cases before it and the Nintendo products below, this is settled before the
  // controller type is looked up, so the controller type hint has no say in it.
  if (vendor == 1 && product == 1) return VYR_GAMEPAD_TYPE_STANDARD;
  // A 0 from NintendoType means that the product isn't one of its special cases, and the search
  // goes on.
  if (int type = vendor == 0x057E ? NintendoType(product, name) : 0) return VYR_GamepadType(type);
  // Only a user is told of a GameCube controller; for other callers the type comes from the groups
  // below.
  if (for_ui && Devices().gamecube.Has(vendor, product)) return VYR_GAMEPAD_TYPE_GAMECUBE;
  // The plain numbers are controller types that have no name in ControllerType.
  switch (VYR_GetControllerTypeFromVIDPID(vendor, product)) {
    case 1:
    case kSteamController:
    case 3:
    case 4:
    case 10:
    case 49:
      return VYR_GAMEPAD_TYPE_STEAM;
    case kXbox360Controller:
      return VYR_GAMEPAD_TYPE_XBOX360;
    case kXboxOneController:
    case 46:
      return VYR_GAMEPAD_TYPE_XBOXONE;
    case kPS3Controller:
      return VYR_GAMEPAD_TYPE_PS3;
    case kPS4Controller:
      return VYR_GAMEPAD_TYPE_PS4;
    case 47:
      return for_ui ? VYR_GAMEPAD_TYPE_PS4 : VYR_GAMEPAD_TYPE_STANDARD;
    case kPS5Controller:
    case 48:
      return VYR_GAMEPAD_TYPE_PS5;
    case kSwitchProController:
    case 42:
      return VYR_GAMEPAD_TYPE_SWITCHPRO;
    // Here the answers differ with the purpose: type 44 is a Switch Pro controller to the user and
    // an Xbox 360 one to the code that handles it.
    case 44:
      return for_ui ? VYR_GAMEPAD_TYPE_SWITCHPRO : VYR_GAMEPAD_TYPE_XBOX360;
  }
  return VYR_GAMEPAD_TYPE_STANDARD;
}

VYR_GamepadType VYR_GetGamepadTypeFromGUID(const VYR_GUID &guid, const char *name) {
  GUIDInfo info = InfoOf(guid);
  VYR_GamepadType type = VYR_GetGamepadTypeFromVIDPID(info.vendor, info.product, name, true);
  // The driver's letter refines only the standard type; anything more exact found by ids or name
  // stays.
  return type == VYR_GAMEPAD_TYPE_STANDARD && SignatureOf(guid) == 'x' ? VYR_GAMEPAD_TYPE_XBOXONE : type;
}

// -- Devices that only look like joysticks --

static bool IsNamedLikeOtherDevices(const char *name) {
  // Names that begin with "PG-" are spared the search for parts below, but not the tests of
  // beginning and end. The blanks in the parts count too: " Keyboard" doesn't match a name that
  // starts with that word.
  bool may_contain = !VYR_StartsWith(name, "PG-");
  if (VYR_StartsWith(name, "uinput-") || VYR_StartsWith(name, "Mouse ")) return true;
  if (VYR_EndsWith(name, " Pen") || VYR_EndsWith(name, " Finger")) return true;
  for (const char *part : {"Synaptics ", "Trackpad", "Clickpad", " Keyboard", " Laptop ", " LED ", " Thelio "}) {
    if (may_contain && strstr(name, part)) return true;
  }
  return false;
}

bool VYR_ShouldIgnoreGamepad(uint16_t vendor, uint16_t product) {
  // Once this list has entries it decides alone, and no_gamepads isn't asked.
  if (!Devices().only_gamepads.Empty()) return !Devices().only_gamepads.Has(vendor, product);
  return Devices().no_gamepads.Has(vendor, product);
}

bool VYR_ShouldIgnoreJoystick(uint16_t vendor, uint16_t product, const char *name) {
  if (Devices().no_joysticks.Has(vendor, product)) return true;
  if (Devices().gaming_mice.Has(vendor, product) && !VYR_GetHintBoolean("VYR_JOYSTICK_ROG_CHAKRAM", false)) return true;
  if (name && IsNamedLikeOtherDevices(name)) return true;
  // It stands for a pad that is there as well.
  constexpr char kAllowed[] = "VYR_GAMECONTROLLER_ALLOW_STEAM_VIRTUAL_GAMEPAD";
  // The permission is read from the environment alone; a hint of the same name isn't asked here.
  return vendor == 0x28de && product == 0x11ff &&
         !VYR_GetStringBoolean(VYR_GetProcessEnvironmentVariable(kAllowed), false);
}
