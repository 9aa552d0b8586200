// Lists of devices that hints change. With the joysticks locked; hints may change on any thread.
#include <vyr3/environment.h>
#include <vyr3/hints.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "base/owner.h"
#include "device_ids.h"
#include "devices_p.h"
#include "frame/opener.h"

// Keeps lists of device ids that hints and environment variables can add to or take from. The
// callback of a hint only raises a flag, on whatever thread the hint changes; the next Has or
// Empty sees the flag and parses the texts again through Load, under the joystick lock.
// StartDeviceLists begins to follow the hints, StopDeviceLists ends that and frees what was
// parsed. The parser packs each pair of numbers into one, so 0x045e/0x028e becomes 0x045e028e, and
// a vendor without a product ends the parse.
void VYR_ParseVIDPIDList(const char *text, List<uint32_t> &entries) {
  OwnedMemory<char> file;
  if (text && *text == '@') {
    size_t size;
    file.Reset(static_cast<char *>(VYR_LoadFile(text + 1, &size)));
    text = file.Get();
  }
  while (text && (text = strstr(text, "0x"))) {
    char *end;
    unsigned long vendor = strtoul(text, &end, 0);
    text = strstr(end, "0x");
    if (!text) return;
    unsigned long product = strtoul(text, &end, 0);
    text = end;
    entries.Push(uint32_t(vendor) << 16 | uint16_t(product));
  }
}

static void NoteChange(void *changed, const char *, const char *, const char *) {
  *static_cast<std::atomic<bool> *>(changed) = true;
}

void VYR_VIDPIDList::Start() {
  if (started_) return;
  started_ = true;
  for (const char *hint : hints_) {
    if (hint) VYR_AddHintCallback(hint, NoteChange, &changed_);
  }
}

void VYR_VIDPIDList::Stop() {
  if (!started_) return;
  started_ = false;
  for (const char *hint : hints_) {
    if (hint) VYR_RemoveHintCallback(hint, NoteChange, &changed_);
  }
  VYR_FreeMemory(more_.Take());
  VYR_FreeMemory(without_.Take());
  // The parsed entries are gone, so the next Load must read the hints again even if none of them
  // changes until then.
  changed_ = true;
}

void VYR_VIDPIDList::Load() {
  // The flag is cleared before the hints are read: a change during the parse raises it again, and
  // the next call reads once more. Cleared afterwards, that change would be lost.
  if (!changed_.exchange(false)) return;
  List<uint32_t> *parts[] = {&more_, &without_};
  for (int i = 0; i < 2; ++i) {
    parts[i]->Restart();
    if (!hints_[i]) continue;
    const char *value = VYR_GetHint(hints_[i]);
    VYR_ParseVIDPIDList(value ? value : VYR_GetProcessEnvironmentVariable(hints_[i]), *parts[i]);
  }
}

static bool Contains(const uint32_t *ids, size_t count, uint32_t id) {
  return std::find(ids, ids + count, id) != ids + count;
}

bool VYR_VIDPIDList::Has(uint16_t vendor, uint16_t product) {
  Load();
  uint32_t id = uint32_t(vendor) << 16 | product;
  // An exclusion wins over both the built-in ids and those a hint adds.
  if (Contains(without_.Data(), without_.Count(), id)) return false;
  return Contains(built_in_, built_in_count_, id) || Contains(more_.Data(), more_.Count(), id);
}

// Exclusions don't count here: a list with built-in ids isn't empty even if a hint excludes them
// all.
bool VYR_VIDPIDList::Empty() { return Load(), !built_in_count_ && more_.Empty(); }

DeviceLists::DeviceLists()
    : old_xbox_one("VYR_JOYSTICK_OLD_XBOXONE_CONTROLLERS", "VYR_JOYSTICK_OLD_XBOXONE_CONTROLLERS_EXCLUDED",
                   kOldXboxOne),
      arcade_sticks("VYR_JOYSTICK_ARCADESTICK_DEVICES", "VYR_JOYSTICK_ARCADESTICK_DEVICES_EXCLUDED", kArcadeSticks),
      no_joysticks("VYR_JOYSTICK_BLACKLIST_DEVICES", "VYR_JOYSTICK_BLACKLIST_DEVICES_EXCLUDED", kNoJoysticks),
      flight_sticks("VYR_JOYSTICK_FLIGHTSTICK_DEVICES", "VYR_JOYSTICK_FLIGHTSTICK_DEVICES_EXCLUDED", kFlightSticks),
      gamecube("VYR_JOYSTICK_GAMECUBE_DEVICES", "VYR_JOYSTICK_GAMECUBE_DEVICES_EXCLUDED", kGameCube),
      gaming_mice("VYR_ROG_GAMEPAD_MICE", "VYR_ROG_GAMEPAD_MICE_EXCLUDED", kGamingMice),
      throttles("VYR_JOYSTICK_THROTTLE_DEVICES", "VYR_JOYSTICK_THROTTLE_DEVICES_EXCLUDED", kThrottles),
      wheels("VYR_JOYSTICK_WHEEL_DEVICES", "VYR_JOYSTICK_WHEEL_DEVICES_EXCLUDED", kWheels),
      zero_centered("VYR_JOYSTICK_ZERO_CENTERED_DEVICES", nullptr, kZeroCentered),
      no_gamepads("VYR_GAMECONTROLLER_IGNORE_DEVICES", nullptr, nullptr, 0),
      only_gamepads("VYR_GAMECONTROLLER_IGNORE_DEVICES_EXCEPT", nullptr, nullptr, 0) {}

static PerOpener<DeviceLists> lists;
DeviceLists &Devices() { return *lists; }

// Start and Stop walk this same table. A list left out of it would load once, as its flag begins
// raised, and then miss later changes of its hints.
static constexpr VYR_VIDPIDList DeviceLists::*kAll[] = {
    &DeviceLists::old_xbox_one,  &DeviceLists::arcade_sticks, &DeviceLists::no_joysticks, &DeviceLists::flight_sticks,
    &DeviceLists::gamecube,      &DeviceLists::gaming_mice,   &DeviceLists::throttles,    &DeviceLists::wheels,
    &DeviceLists::zero_centered, &DeviceLists::only_gamepads, &DeviceLists::no_gamepads};
void StartDeviceLists() {
  for (auto list : kAll) (Devices().*list).Start();
}
void StopDeviceLists() {
  for (auto list : kAll) (Devices().*list).Stop();
}
