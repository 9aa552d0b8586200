// What is known of devices by vendor, product, name and GUID. With the joysticks locked.
#pragma once
#include <vyr3/gamepad.h>

#include <atomic>

#include "base/list.h"

// Numbers of controllers in controller_ids.h.
enum ControllerType {
  kSteamController = 2,
  kUnknownController = 30,
  kXbox360Controller,
  kXboxOneController,
  kPS3Controller,
  kPS4Controller,
  kSwitchProController = 38,
  kPS5Controller = 45,
};
int VYR_GetControllerTypeFromVIDPID(uint16_t vendor, uint16_t product);          // one of controller_ids.h
const char *VYR_GetControllerNameFromVIDPID(uint16_t vendor, uint16_t product);  // null: none that is better
// For drivers that only have what the device says of itself. The caller frees it; null without memory.
char *VYR_CreateJoystickName(uint16_t vendor, uint16_t product, const char *vendor_name, const char *product_name);

// -- GUIDs: bus, CRC of the name, vendor, 0, product, 0, version, in two bytes each, the lower one first; then the
// driver's letter, and a byte for the driver. Without a vendor the name stands from byte 4 on. --

constexpr uint16_t kBusUSB = 3, kBusVirtual = 0xFF;
VYR_GUID VYR_CreateJoystickGUID(uint16_t bus, uint16_t vendor, uint16_t product, uint16_t version,
                                const char *vendor_name, const char *product_name, uint8_t signature, uint8_t data);

struct GUIDInfo {
  uint16_t vendor, product, version, crc;
};
GUIDInfo InfoOf(const VYR_GUID &guid);
uint8_t SignatureOf(const VYR_GUID &guid);  // the driver's letter, or 0
bool VYR_JoystickGUIDUsesVIDPID(const VYR_GUID &guid);
enum { kGUIDCrc = 2, kGUIDVersion = 12 };
void SetGUIDField(VYR_GUID *guid, int place, uint16_t value);

// -- Lists of devices, with what hints add to them and take from them --

class VYR_VIDPIDList {
 public:
  template <size_t kCount>
  VYR_VIDPIDList(const char *hint, const char *exclude_hint, const uint32_t (&built_in)[kCount])
      : VYR_VIDPIDList(hint, exclude_hint, built_in, kCount) {}
  VYR_VIDPIDList(const char *hint, const char *exclude_hint, const uint32_t *built_in, size_t count)
      : hints_{hint, exclude_hint}, built_in_(built_in), built_in_count_(count) {}

  void Start();  // follows the hints from now on
  void Stop();
  bool Has(uint16_t vendor, uint16_t product);
  bool Empty();

 private:
  void Load();

  const char *hints_[2];  // what they name is in the list, and isn't; the second may be null
  const uint32_t *built_in_;
  size_t built_in_count_;
  bool started_ = false;
  std::atomic<bool> changed_ = true;  // hints tell so on any thread
  List<uint32_t> more_, without_;
};

struct DeviceLists {
  DeviceLists();
  VYR_VIDPIDList old_xbox_one, arcade_sticks, no_joysticks, flight_sticks, gamecube, gaming_mice, throttles, wheels,
      zero_centered;
  VYR_VIDPIDList no_gamepads, only_gamepads;  // the second, if it isn't empty, names all that may be gamepads
};
DeviceLists &Devices();
void StartDeviceLists();
void StopDeviceLists();

// Entries such as 0x045e/0x028e anywhere in a text, or in the file that "@file" names.
void VYR_ParseVIDPIDList(const char *text, List<uint32_t> &entries);

// -- What a device is --

VYR_JoystickType VYR_GetJoystickTypeFromGUID(const VYR_GUID &guid);
// for_ui: as a user would call it.
VYR_GamepadType VYR_GetGamepadTypeFromVIDPID(uint16_t vendor, uint16_t product, const char *name, bool for_ui);
VYR_GamepadType VYR_GetGamepadTypeFromGUID(const VYR_GUID &guid, const char *name);
bool VYR_ShouldIgnoreJoystick(uint16_t vendor, uint16_t product, const char *name);
bool VYR_ShouldIgnoreGamepad(uint16_t vendor, uint16_t product);  // it is only a joystick
// "Vendor Product", tidied up; the caller frees it. Null without memory.
char *VYR_CreateDeviceName(uint16_t vendor, uint16_t product, const char *vendor_name, const char *product_name,
                           const char *default_name);
