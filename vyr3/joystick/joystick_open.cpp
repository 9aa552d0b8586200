// Open joysticks: their life, and what they tell. Any thread.
#include <vyr3/timer.h>

#include <algorithm>
#include <cstring>

#include "base/owner.h"
#include "core/objects.h"
#include "devices_p.h"
#include "joystick_state.h"

// Open joysticks form one linked list under the joystick lock, and opening the same ID again only
// counts another reference. A new one is opened by its driver, linked, filled with names, arrays
// and rest positions, and updated once before the caller gets it. Release undoes this when the
// last reference goes. The getters lock, check the pointer and read what the drivers' reports have
// stored, while name, vendor and product come from the launcher's slot if the device is in one.
bool VYR_IsJoystickValid(const VYR_Joystick *joystick) { return VYR_ObjectValid(joystick, VYR_OBJECT_JOYSTICK); }
bool CheckJoystick(const VYR_Joystick *joystick) {
  return VYR_IsJoystickValid(joystick) || InvalidParameter("joystick");
}

// Null when the ID isn't open, without setting an error. Callers such as VYR_OpenJoystick already
// have the lock, so it has to be one that the same thread can take again.
VYR_Joystick *VYR_GetJoystickFromID(VYR_JoystickID id) {
  JoystickLock lock;
  VYR_Joystick *joystick = Joysticks().joysticks;
  while (joystick && joystick->instance_id != id) joystick = joystick->next;
  return joystick;
}

// -- Opening --

void VYR_AddJoystickTouchpad(VYR_Joystick *joystick, int nfingers) {
  size_t size = (size_t(joystick->ntouchpads) + 1) * sizeof(JoystickTouchpad);
  void *grown = VYR_ReallocateMemory(joystick->touchpads, size);
  // The old array and its count stay valid when there is no memory; the pad is simply missing.
  if (!grown) return;
  joystick->touchpads = static_cast<JoystickTouchpad *>(grown);
  void *fingers = VYR_AllocateZeroedMemory(size_t(nfingers), sizeof(TouchpadFinger));
  // Without memory for its fingers a pad still counts, with none, so that the pads added after it
  // keep their numbers.
  joystick->touchpads[joystick->ntouchpads++] = {fingers ? nfingers : 0, static_cast<TouchpadFinger *>(fingers)};
}

void VYR_AddJoystickSensor(VYR_Joystick *joystick, VYR_SensorType type, float rate) {
  // Growing may move the array, so a pointer to a sensor doesn't outlast the next call.
  void *grown = VYR_ReallocateMemory(joystick->sensors, (size_t(joystick->nsensors) + 1) * sizeof(JoystickSensor));
  if (!grown) return;
  joystick->sensors = static_cast<JoystickSensor *>(grown);
  // Sensors start disabled, and VYR_SendJoystickSensor drops their readings until that changes.
  joystick->sensors[joystick->nsensors++] = {type, false, rate, {}};
}

static void RestAt(JoystickAxis &axis, int16_t value) {
  axis.initial_value = axis.value = axis.zero = value;
  // With both set, the first report is a movement away from rest and can't become the rest
  // position itself. sent_initial_value stays false, so the initial value is still told before
  // that movement.
  axis.has_initial_value = axis.has_second_value = true;
}

// Some devices only tell where an axis is when it moves.
static void RestAxes(VYR_Joystick *joystick) {
  auto [vendor, product, version, crc] = InfoOf(joystick->guid);
  // The three steps here go from general to specific, and a later one overwrites an earlier one:
  // what the driver knows wins.
  if (joystick->naxes == 2 || Devices().zero_centered.Has(vendor, product)) {
    for (int i = 0; i < joystick->naxes; ++i) RestAt(joystick->axes[i], 0);
  }
  uint8_t signature = SignatureOf(joystick->guid);
  // The signature must not be 0, as strchr would find the string's end and return a match. More
  // than five axes are needed since the loop below sets six.
  if (joystick->naxes > 5 && signature && strchr("xhrw", signature)) {
    // Axes 2 and 5 are the triggers for 'x', 4 and 5 for the others. They rest at the lower end,
    // -32768, and the remaining four at 0.
    int left_trigger = signature == 'x' ? 2 : 4;
    for (int i = 0; i < 6; ++i) RestAt(joystick->axes[i], i == left_trigger || i == 5 ? -32768 : 0);
  }
  for (int i = 0; i < joystick->naxes; ++i) {
    int16_t rest;
    if (joystick->driver->get_axis_rest(joystick, i, &rest)) RestAt(joystick->axes[i], rest);
  }
}

// Null takes the joystick out of its slot: the handle goes to 0 and the buttons are no longer
// swapped.
void TakeSlot(VYR_Joystick *joystick, const VYR_SteamVirtualGamepadInfo *slot) {
  joystick->steam_handle = slot ? slot->handle : 0;
  // Relies on the order of the gamepad types: all from SWITCHPRO to JOYCONPAIR want the swap.
  joystick->swap_face_buttons =
      slot && slot->type >= VYR_GAMEPAD_TYPE_SWITCHPRO && slot->type <= VYR_GAMEPAD_TYPE_JOYCONPAIR;
}

// Runs after the driver's open, which sets the counts that size the arrays. False means that
// memory ran out; what was allocated so far hangs on the joystick, for Release to free.
static bool Fill(VYR_Joystick *joystick, int index) {
  const VYR_JoystickDriver *driver = joystick->driver;
  const char *name = driver->get_device_name(index), *path = driver->get_device_path(index);
  // A device without a name or path is no failure; the field stays null.
  if (name && !(joystick->name = VYR_DuplicateString(name))) return false;
  if (path && !(joystick->path = VYR_DuplicateString(path))) return false;
  joystick->guid = driver->get_device_guid(index);
  if (!AllocateArray(&joystick->axes, joystick->naxes) || !AllocateArray(&joystick->balls, joystick->nballs) ||
      !AllocateArray(&joystick->hats, joystick->nhats) || !AllocateArray(&joystick->buttons, joystick->nbuttons))
    return false;
  RestAxes(joystick);
  if (auto slot = VYR_GetJoystickVirtualGamepadInfoForID(joystick->instance_id)) TakeSlot(joystick, slot);
  // The machine's own sensors are only used for gamepads whose driver has added none.
  if (!joystick->nsensors && VYR_IsGamepad(joystick->instance_id)) FuseSensors(joystick);
  return true;
}

VYR_Joystick *VYR_OpenJoystick(VYR_JoystickID id) {
  JoystickLock lock;
  const VYR_JoystickDriver *driver;
  int index = 0;
  if (!VYR_GetDriverAndJoystickIndex(id, &driver, &index)) return nullptr;
  // The driver isn't opened twice; each open needs its own VYR_CloseJoystick.
  if (VYR_Joystick *open = VYR_GetJoystickFromID(id)) return ++open->ref_count, open;
  OwnedMemory<VYR_Joystick> made(AllocateRecord<VYR_Joystick>());
  // Marked valid before the driver's open, so that functions which check the joystick accept it in
  // there.
  if (!made || !VYR_SetObjectValid(made.Get(), VYR_OBJECT_JOYSTICK, true)) return nullptr;
  made->attached = true;
  made->driver = driver;
  made->instance_id = id;
  // Already over, so the first colour goes to the driver even if it is black, which equals the
  // zeroed fields.
  made->led_expiration = VYR_GetTicks();
  // Unknown; the zeroed field would read as an empty battery.
  made->battery_percent = -1;
  made->is_virtual = driver == &kVirtualJoysticks;
  made->ref_count = 1;
  // The joystick isn't in the list yet, so it only has to lose its mark; the record itself still
  // belongs to made.
  if (!driver->open(made.Get(), index)) return VYR_SetObjectValid(made.Get(), VYR_OBJECT_JOYSTICK, false), nullptr;
  VYR_Joystick *joystick = made.Take();
  // Linked before Fill, so that from here on Release can clean up everything in one way.
  joystick->next = Joysticks().joysticks;
  Joysticks().joysticks = joystick;
  if (!Fill(joystick, index)) return Release(joystick), nullptr;
  {
    // Reading the device sends events, and their watchers may close the joystick. The hold keeps
    // the record until the update is over.
    Hold hold(joystick);
    driver->update(joystick);
  }
  // The end of the hold may have freed the joystick, so the old pointer isn't touched but looked
  // up again by ID.
  joystick = VYR_GetJoystickFromID(id);
  if (!joystick) VYR_SetError("Joystick %u not found", id);
  return joystick;
}

void VYR_CloseJoystick(VYR_Joystick *joystick) {
  JoystickLock lock;
  // Refuses when the remaining references are all holds: with ref_count 2 and holds 2, the
  // application has nothing left to give back.
  if (!MayClose(joystick, VYR_OBJECT_JOYSTICK)) return void(InvalidParameter("joystick"));
  Release(joystick);
}

void Release(VYR_Joystick *joystick) {
  if (joystick->ref_count == 1) {
    // The callbacks see a joystick that is still open, and may open it again.
    ++joystick->holds;
    StopRumbling(joystick);
    --joystick->holds;
  }
  if (--joystick->ref_count > 0) return;
  // Needs the joystick whole, so it comes before the driver closes the device and anything is
  // freed.
  SeparateSensors(joystick);
  joystick->driver->close(joystick);
  joystick->hwdata = nullptr;
  VYR_SetObjectValid(joystick, VYR_OBJECT_JOYSTICK, false);
  // Points at the link rather than the joystick, so the head of the list needs no case of its own.
  VYR_Joystick **place = &Joysticks().joysticks;
  while (*place && *place != joystick) place = &(*place)->next;
  if (*place) *place = joystick->next;
  VYR_DestroyProperties(joystick->props);
  // Before the touchpads array goes, which holds these pointers.
  for (int i = 0; i < joystick->ntouchpads; ++i) VYR_FreeMemory(joystick->touchpads[i].fingers);
  // The pointers are copied into the list before the first is freed, so the joystick itself can be
  // among them.
  for (void *memory :
       {static_cast<void *>(joystick->name), static_cast<void *>(joystick->path), static_cast<void *>(joystick->serial),
        static_cast<void *>(joystick->axes), static_cast<void *>(joystick->balls), static_cast<void *>(joystick->hats),
        static_cast<void *>(joystick->buttons), static_cast<void *>(joystick->touchpads),
        static_cast<void *>(joystick->sensors), static_cast<void *>(joystick)})
    VYR_FreeMemory(memory);
}

// -- What it is --

// The value of a field, or what stands for a bad joystick.
template <class T>
static T Get(VYR_Joystick *joystick, T VYR_Joystick::*field, T failure) {
  JoystickLock lock;
  return CheckJoystick(joystick) ? joystick->*field : failure;
}

bool VYR_JoystickConnected(VYR_Joystick *joystick) { return Get(joystick, &VYR_Joystick::attached, false); }
VYR_JoystickID VYR_GetJoystickID(VYR_Joystick *joystick) { return Get(joystick, &VYR_Joystick::instance_id, 0u); }
VYR_GUID VYR_GetJoystickGUID(VYR_Joystick *joystick) { return Get(joystick, &VYR_Joystick::guid, VYR_GUID{}); }
uint16_t VYR_GetJoystickFirmwareVersion(VYR_Joystick *joystick) {
  // The cast is needed because T is deduced from both the field and the failure value; a plain 0
  // would be an int and not compile.
  return Get(joystick, &VYR_Joystick::firmware_version, uint16_t(0));
}
int VYR_GetJoystickConnectionState(VYR_Joystick *joystick) {
  return Get(joystick, &VYR_Joystick::connection_state, -1);
}
int VYR_GetNumJoystickAxes(VYR_Joystick *joystick) { return Get(joystick, &VYR_Joystick::naxes, -1); }
int VYR_GetNumJoystickBalls(VYR_Joystick *joystick) { return Get(joystick, &VYR_Joystick::nballs, -1); }
int VYR_GetNumJoystickHats(VYR_Joystick *joystick) { return Get(joystick, &VYR_Joystick::nhats, -1); }
int VYR_GetNumJoystickButtons(VYR_Joystick *joystick) { return Get(joystick, &VYR_Joystick::nbuttons, -1); }

const char *VYR_GetJoystickName(VYR_Joystick *joystick) {
  JoystickLock lock;
  if (!CheckJoystick(joystick)) return nullptr;
  const VYR_SteamVirtualGamepadInfo *slot = VYR_GetJoystickVirtualGamepadInfoForID(joystick->instance_id);
  return VYR_GetPersistentString(slot ? slot->name : joystick->name);
}
const char *VYR_GetJoystickPath(VYR_Joystick *joystick) {
  JoystickLock lock;
  if (!CheckJoystick(joystick)) return nullptr;
  // Sets the error to tell a device without a path.
  if (!joystick->path) NotSupported();
  return VYR_GetPersistentString(joystick->path);
}
const char *VYR_GetJoystickSerial(VYR_Joystick *joystick) {
  JoystickLock lock;
  return CheckJoystick(joystick) ? VYR_GetPersistentString(joystick->serial) : nullptr;
}

uint16_t VYR_GetJoystickVendor(VYR_Joystick *joystick) {
  JoystickLock lock;
  if (!CheckJoystick(joystick)) return 0;
  const VYR_SteamVirtualGamepadInfo *slot = VYR_GetJoystickVirtualGamepadInfoForID(joystick->instance_id);
  return slot ? slot->vendor_id : InfoOf(joystick->guid).vendor;
}
uint16_t VYR_GetJoystickProduct(VYR_Joystick *joystick) {
  JoystickLock lock;
  if (!CheckJoystick(joystick)) return 0;
  const VYR_SteamVirtualGamepadInfo *slot = VYR_GetJoystickVirtualGamepadInfoForID(joystick->instance_id);
  return slot ? slot->product_id : InfoOf(joystick->guid).product;
}
// Slots carry no version, so this is the device's own even where vendor and product are the
// slot's.
uint16_t VYR_GetJoystickProductVersion(VYR_Joystick *joystick) { return InfoOf(VYR_GetJoystickGUID(joystick)).version; }

VYR_JoystickType VYR_GetJoystickType(VYR_Joystick *joystick) {
  JoystickLock lock;
  if (!CheckJoystick(joystick)) return VYR_JOYSTICK_TYPE_UNKNOWN;
  VYR_JoystickType type = VYR_GetJoystickTypeFromGUID(joystick->guid);
  // The gamepad check only fills in when the GUID says nothing; a known type stays.
  return type == VYR_JOYSTICK_TYPE_UNKNOWN && VYR_IsGamepad(joystick->instance_id) ? VYR_JOYSTICK_TYPE_GAMEPAD : type;
}

VYR_PropertiesID VYR_GetJoystickProperties(VYR_Joystick *joystick) {
  JoystickLock lock;
  if (!CheckJoystick(joystick)) return 0;
  // Made on first use and destroyed in Release. If that fails, props stays 0 and the next call
  // tries again.
  if (!joystick->props) joystick->props = VYR_CreateProperties();
  return joystick->props;
}

int VYR_GetJoystickPowerInfo(VYR_Joystick *joystick, int *percent) {
  JoystickLock lock;
  // Set before the check, so the caller finds -1 and no stale number when the joystick is bad.
  if (percent) *percent = -1;
  if (!CheckJoystick(joystick)) return -1;
  if (percent) *percent = joystick->battery_percent;
  return joystick->power_state;
}

// -- Its state --

static bool CheckIndex(int index, int count, const char *kind) {
  // With 6 axes, 0 to 5 pass, and 6 gives "Joystick only has 6 axes".
  return (index >= 0 && index < count) || VYR_SetError("Joystick only has %d %s", count, kind);
}

int16_t VYR_GetJoystickAxis(VYR_Joystick *joystick, int axis) {
  JoystickLock lock;
  // 0 is also a normal position, so only the error tells a failure apart.
  return CheckJoystick(joystick) && CheckIndex(axis, joystick->naxes, "axes") ? joystick->axes[axis].value : 0;
}
bool VYR_GetJoystickAxisInitialState(VYR_Joystick *joystick, int axis, int16_t *state) {
  JoystickLock lock;
  if (!CheckJoystick(joystick) || !CheckIndex(axis, joystick->naxes, "axes")) return false;
  if (state) *state = joystick->axes[axis].initial_value;
  // False also while the axis hasn't told where it is; the state written is then the zeroed field.
  return joystick->axes[axis].has_initial_value;
}
uint8_t VYR_GetJoystickHat(VYR_Joystick *joystick, int hat) {
  JoystickLock lock;
  return CheckJoystick(joystick) && CheckIndex(hat, joystick->nhats, "hats") ? joystick->hats[hat] : 0;
}
bool VYR_GetJoystickButton(VYR_Joystick *joystick, int button) {
  JoystickLock lock;
  return CheckJoystick(joystick) && CheckIndex(button, joystick->nbuttons, "buttons") && joystick->buttons[button];
}
bool VYR_GetJoystickBall(VYR_Joystick *joystick, int ball, int *dx, int *dy) {
  JoystickLock lock;
  if (!CheckJoystick(joystick) || !CheckIndex(ball, joystick->nballs, "balls")) return false;
  if (dx) *dx = joystick->balls[ball].dx;
  if (dy) *dy = joystick->balls[ball].dy;
  // Reading takes the motion: a second call sees only what came since. A part whose pointer is
  // null is cleared as well.
  joystick->balls[ball] = {};
  return true;
}
