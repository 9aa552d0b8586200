// Force feedback: devices and their effects. One thread; only joysticks are locked.
#include <vyr3/environment.h>
#include <vyr3/hints.h>
#include <vyr3/scan.h>

#include <algorithm>
#include <cstdlib>

#include "base/numbers.h"
#include "base/owner.h"
#include "core/objects.h"
#include "frame/opener.h"
#include "haptic_p.h"
#include "joystick_p.h"

// Opens force feedback devices, counts how often each is open and passes work on their effects to
// the driver's VYR_SYS functions. An open fills a record through the driver and ends in Keep,
// which lists it and makes the handle valid; later calls check the handle first, then mostly what
// the device supports, and then ask the driver. Effects live in the device's slots, and a slot's
// index is the effect's id. Rumble is built on this: one ordinary effect that VYR_InitHapticRumble
// creates and VYR_PlayHapticRumble rewrites and runs. Each successful open needs its own
// VYR_CloseHaptic.
struct HapticState {
  VYR_Haptic *haptics = nullptr;  // the open ones, the newest first
};
static PerOpener<HapticState> state;

static bool Check(const VYR_Haptic *haptic) { return CheckObject(haptic, VYR_OBJECT_HAPTIC, "haptic"); }

// -- Devices --

VYR_HapticID *VYR_GetHaptics(int *count) {
  // Set at once, so that the count is 0 if the allocation fails.
  if (count) *count = 0;
  int total = VYR_SYS_NumHaptics();
  // The extra zeroed element ends the list. With no devices the result is therefore still a list,
  // and null means that memory ran out.
  auto *ids = static_cast<VYR_HapticID *>(VYR_AllocateZeroedMemory(size_t(total) + 1, sizeof(VYR_HapticID)));
  if (!ids) return nullptr;
  for (int i = 0; i < total; ++i) ids[i] = VYR_SYS_HapticInstanceID(i);
  if (count) *count = total;
  return ids;
}

// An id of 0 searches nothing and fails like an unknown one. The index is written only on success.
static bool VYR_GetHapticIndexForID(VYR_HapticID id, int *index) {
  for (int i = 0, total = id ? VYR_SYS_NumHaptics() : 0; i < total; ++i) {
    if (VYR_SYS_HapticInstanceID(i) == id) return *index = i, true;
  }
  return VYR_SetError("Haptic device %u not found", id);
}

const char *VYR_GetHapticNameForID(VYR_HapticID id) {
  int index = 0;
  return VYR_GetHapticIndexForID(id, &index) ? VYR_GetPersistentString(VYR_SYS_HapticName(index)) : nullptr;
}
bool VYR_IsMouseHaptic() { return VYR_SYS_HapticMouse() >= 0; }

bool VYR_IsJoystickHaptic(VYR_Joystick *joystick) {
  // Held over both the check and the driver's answer. VYR_OpenHapticFromJoystick calls this with
  // the lock already taken, which works because a semaphore can be obtained again by the task that
  // owns it.
  JoystickLock lock;
  if (!VYR_IsJoystickValid(joystick)) return false;
  // Gamepads rumble without it.
  if (!VYR_GetHintBoolean("VYR2_COMPAT", false) && VYR_IsGamepad(VYR_GetJoystickID(joystick))) return false;
  return VYR_SYS_JoystickIsHaptic(joystick);
}

// -- Opening --

VYR_Haptic *VYR_GetHapticFromID(VYR_HapticID id) {
  // Searches the open devices alone, so null means not open, and no error is set.
  VYR_Haptic *haptic = state->haptics;
  while (haptic && haptic->instance_id != id) haptic = haptic->next;
  return haptic;
}

// Takes the record out of its owner, which then no longer frees it. From here on VYR_CloseHaptic
// has to.
static VYR_Haptic *Keep(OwnedMemory<VYR_Haptic> &made) {
  VYR_Haptic *haptic = made.Take();
  haptic->ref_count = 1;
  haptic->next = state->haptics;
  state->haptics = haptic;
  // Must come before the two calls below, as they check the handle and would refuse it.
  VYR_SetObjectValid(haptic, VYR_OBJECT_HAPTIC, true);
  // Devices start at full gain and without autocentering. The results are ignored, so a driver
  // that refuses doesn't make the open fail.
  if (haptic->supported & VYR_HAPTIC_GAIN) VYR_SetHapticGain(haptic, 100);
  if (haptic->supported & VYR_HAPTIC_AUTOCENTER) VYR_SetHapticAutocenter(haptic, 0);
  return haptic;
}

VYR_Haptic *VYR_OpenHaptic(VYR_HapticID id) {
  int index = 0;
  if (!VYR_GetHapticIndexForID(id, &index)) return nullptr;
  // A second open shares the record and only counts. As the driver is asked for the id first, a
  // device that it no longer lists can't be opened again, even while it is open.
  if (VYR_Haptic *open = VYR_GetHapticFromID(id)) return ++open->ref_count, open;
  OwnedMemory<VYR_Haptic> haptic(AllocateRecord<VYR_Haptic>());
  if (!haptic) return nullptr;
  haptic->instance_id = id;
  // 0 is a valid slot, so having no rumble effect needs a value of its own.
  haptic->rumble_id = -1;
  if (!VYR_SYS_HapticOpen(haptic.Get())) return nullptr;
  // The driver's open may have set a name, and that one wins. Otherwise the listed name is copied,
  // because VYR_CloseHaptic frees it. If the copy fails, the device opens without a name.
  const char *name = haptic->name ? nullptr : VYR_SYS_HapticName(index);
  if (name) haptic->name = VYR_DuplicateString(name);
  return Keep(haptic);
}

VYR_Haptic *VYR_OpenHapticFromMouse() {
  int index = VYR_SYS_HapticMouse();
  if (index < 0) return VYR_SetError("Haptic: Mouse isn't a haptic device."), nullptr;
  return VYR_OpenHaptic(VYR_SYS_HapticInstanceID(index));
}

// What the hint says of a joystick's number of axes, as in "0x046d/0xc262/1,"; 0xffff/0xffff means all. 0: nothing.
static int HintedAxes(VYR_Joystick *joystick) {
  const char *hint = VYR_GetHint("VYR_JOYSTICK_HAPTIC_AXES");
  uint16_t vendor, product, axes;
  int length, for_all = 0;
  // The %n doesn't count in the result, so 3 means a complete entry, with its length set. The
  // first piece that doesn't parse ends the search.
  while (hint && VYR_ScanString(hint, "0x%hx/0x%hx/%hu%n", &vendor, &product, &axes, &length) >= 3) {
    // An exact entry wins wherever it stands: with "0xffff/0xffff/2,0x046d/0xc262/1" the joystick
    // 0x046d/0xc262 gets 1 and others get 2. An exact entry of 0 also ends the search and leaves
    // the driver's number alone.
    if (vendor == VYR_GetJoystickVendor(joystick) && product == VYR_GetJoystickProduct(joystick)) return axes;
    if (vendor == 0xffff && product == 0xffff && !for_all) for_all = axes;
    hint += length;
    if (*hint == ',') ++hint;
  }
  return for_all;
}

VYR_Haptic *VYR_OpenHapticFromJoystick(VYR_Joystick *joystick) {
  JoystickLock lock;
  if (!VYR_IsJoystickHaptic(joystick)) return VYR_SetError("Haptic: Joystick isn't a haptic device."), nullptr;
  // Only the driver can tell whether an open device belongs to this joystick, so it is asked about
  // each one instead of comparing ids.
  for (VYR_Haptic *open = state->haptics; open; open = open->next) {
    if (VYR_SYS_JoystickSameHaptic(open, joystick)) return ++open->ref_count, open;
  }
  OwnedMemory<VYR_Haptic> haptic(AllocateRecord<VYR_Haptic>());
  if (!haptic) return nullptr;
  haptic->rumble_id = -1;
  if (!VYR_SYS_HapticOpenFromJoystick(haptic.Get(), joystick))
    return VYR_SetError("Haptic: VYR_SYS_HapticOpenFromJoystick failed."), nullptr;
  if (int axes = HintedAxes(joystick)) {
    int own = VYR_GetNumJoystickAxes(joystick);
    // The hint can't promise more axes than the joystick has: a hint of 3 for a joystick with 2
    // gives 2. If the joystick's number can't be had, the hint is taken as it is.
    haptic->naxes = own >= 0 ? std::min(axes, own) : axes;
  }
  return Keep(haptic);
}

void VYR_CloseHaptic(VYR_Haptic *haptic) {
  if (!VYR_ObjectValid(haptic, VYR_OBJECT_HAPTIC)) return void(InvalidParameter("haptic"));
  // Until the last close, the effects and the handle stay as they are for the other users.
  if (--haptic->ref_count > 0) return;
  // The effects go first: VYR_DestroyHapticEffect needs a valid handle, and the driver's close
  // frees the slots.
  for (int i = 0; i < haptic->neffects; ++i) VYR_DestroyHapticEffect(haptic, i);
  VYR_SYS_HapticClose(haptic);
  VYR_SetObjectValid(haptic, VYR_OBJECT_HAPTIC, false);
  // Points at the link rather than the record, so the head of the list is unlinked like the
  // others.
  VYR_Haptic **place = &state->haptics;
  while (*place && *place != haptic) place = &(*place)->next;
  if (*place) *place = haptic->next;
  VYR_FreeMemory(haptic->name);
  VYR_FreeMemory(haptic);
}

bool VYR_InitHaptics() { return true; }
// Closes the newest device until it leaves the list, whatever its count: one that was opened three
// times takes three rounds.
void VYR_QuitHaptics() {
  while (state->haptics) VYR_CloseHaptic(state->haptics);
}

// -- What it is --

VYR_HapticID VYR_GetHapticID(VYR_Haptic *haptic) { return Check(haptic) ? haptic->instance_id : 0; }
const char *VYR_GetHapticName(VYR_Haptic *haptic) {
  return Check(haptic) ? VYR_GetPersistentString(haptic->name) : nullptr;
}
int VYR_GetMaxHapticEffects(VYR_Haptic *haptic) { return Check(haptic) ? haptic->neffects : -1; }
int VYR_GetMaxHapticEffectsPlaying(VYR_Haptic *haptic) { return Check(haptic) ? haptic->nplaying : -1; }
uint32_t VYR_GetHapticFeatures(VYR_Haptic *haptic) { return Check(haptic) ? haptic->supported : 0; }
int VYR_GetNumHapticAxes(VYR_Haptic *haptic) { return Check(haptic) ? haptic->naxes : -1; }
bool VYR_HapticEffectSupported(VYR_Haptic *haptic, const VYR_HapticEffect *effect) {
  return Check(haptic) && effect && haptic->supported & effect->type;
}

// -- Effects --

// The slot of an effect that was made; null with an error.
static HapticSlot *FindEffect(VYR_Haptic *haptic, int effect) {
  if (!Check(haptic)) return nullptr;
  if (effect >= 0 && effect < haptic->neffects && haptic->effects[effect].hweffect) return &haptic->effects[effect];
  return VYR_SetError("Haptic: Invalid effect identifier."), nullptr;
}

int VYR_CreateHapticEffect(VYR_Haptic *haptic, const VYR_HapticEffect *effect) {
  if (!Check(haptic)) return -1;
  if (!effect) return InvalidParameter("effect"), -1;
  if (!VYR_HapticEffectSupported(haptic, effect))
    return VYR_SetError("Haptic: Effect not supported by haptic device."), -1;
  // The lowest free slot is taken, so an id is given out again once its effect is destroyed.
  for (int i = 0; i < haptic->neffects; ++i) {
    HapticSlot &slot = haptic->effects[i];
    if (slot.hweffect) continue;
    if (!VYR_SYS_HapticNewEffect(haptic, &slot, effect)) return -1;
    // Kept for VYR_UpdateHapticEffect, which compares types with it.
    slot.effect = *effect;
    return i;
  }
  return VYR_SetError("Haptic: Device has no free space left."), -1;
}

bool VYR_UpdateHapticEffect(VYR_Haptic *haptic, int effect, const VYR_HapticEffect *data) {
  HapticSlot *slot = FindEffect(haptic, effect);
  if (!slot) return false;
  if (!data) return InvalidParameter("data");
  if (data->type != slot->effect.type) return VYR_SetError("Haptic: Updating effect type is illegal.");
  // The copy changes only after the driver has accepted the data, so after a refusal the slot
  // still holds the former values.
  if (!VYR_SYS_HapticUpdateEffect(haptic, slot, data)) return false;
  slot->effect = *data;
  return true;
}

bool VYR_RunHapticEffect(VYR_Haptic *haptic, int effect, uint32_t iterations) {
  HapticSlot *slot = FindEffect(haptic, effect);
  return slot && VYR_SYS_HapticRunEffect(haptic, slot, iterations);
}
bool VYR_StopHapticEffect(VYR_Haptic *haptic, int effect) {
  HapticSlot *slot = FindEffect(haptic, effect);
  return slot && VYR_SYS_HapticStopEffect(haptic, slot);
}
void VYR_DestroyHapticEffect(VYR_Haptic *haptic, int effect) {
  if (!Check(haptic)) return;
  // Doesn't use FindEffect, because an empty slot is no error here: VYR_CloseHaptic runs through
  // all of them, used or not.
  if (effect < 0 || effect >= haptic->neffects) return void(VYR_SetError("Haptic: Invalid effect identifier."));
  HapticSlot &slot = haptic->effects[effect];
  if (slot.hweffect) VYR_SYS_HapticDestroyEffect(haptic, &slot);
}
bool VYR_GetHapticEffectStatus(VYR_Haptic *haptic, int effect) {
  HapticSlot *slot = FindEffect(haptic, effect);
  if (!slot) return false;
  if (!(haptic->supported & VYR_HAPTIC_STATUS)) return VYR_SetError("Haptic: Device does not support status queries.");
  // Both "not playing" and a failed query return false. With the old error cleared, one that is
  // set afterwards belongs to this query.
  VYR_ClearError();
  return VYR_SYS_HapticGetEffectStatus(haptic, slot) > 0;
}

// -- The device as a whole --

bool VYR_SetHapticGain(VYR_Haptic *haptic, int gain) {
  if (!Check(haptic)) return false;
  if (!(haptic->supported & VYR_HAPTIC_GAIN)) return VYR_SetError("Haptic: Device does not support setting gain.");
  if (gain < 0 || gain > 100) return VYR_SetError("Haptic: Gain must be between 0 and 100.");
  // The variable is a percentage that scales the gain after its range was checked: a gain of 80
  // with a maximum of 50 gives 40. Values outside 0 to 100 are clamped, and text that isn't a
  // number counts as 0, which silences the device.
  if (const char *most = VYR_LookupEnvironmentVariable("VYR_HAPTIC_GAIN_MAX"))
    gain = gain * std::clamp(atoi(most), 0, 100) / 100;
  return VYR_SYS_HapticSetGain(haptic, gain);
}
bool VYR_SetHapticAutocenter(VYR_Haptic *haptic, int autocenter) {
  if (!Check(haptic)) return false;
  if (!(haptic->supported & VYR_HAPTIC_AUTOCENTER))
    return VYR_SetError("Haptic: Device does not support setting autocenter.");
  if (autocenter < 0 || autocenter > 100) return VYR_SetError("Haptic: Autocenter must be between 0 and 100.");
  return VYR_SYS_HapticSetAutocenter(haptic, autocenter);
}
bool VYR_PauseHaptic(VYR_Haptic *haptic) {
  if (!Check(haptic)) return false;
  if (!(haptic->supported & VYR_HAPTIC_PAUSE)) return VYR_SetError("Haptic: Device does not support setting pausing.");
  return VYR_SYS_HapticPause(haptic);
}
bool VYR_ResumeHaptic(VYR_Haptic *haptic) {
  // A device that can't pause has nothing to resume, so this succeeds without asking the driver.
  return Check(haptic) && (!(haptic->supported & VYR_HAPTIC_PAUSE) || VYR_SYS_HapticResume(haptic));
}
bool VYR_StopHapticEffects(VYR_Haptic *haptic) { return Check(haptic) && VYR_SYS_HapticStopAll(haptic); }

// -- Rumble --

bool VYR_HapticRumbleSupported(VYR_Haptic *haptic) {
  return Check(haptic) && haptic->supported & (VYR_HAPTIC_SINE | VYR_HAPTIC_LEFTRIGHT);
}

bool VYR_InitHapticRumble(VYR_Haptic *haptic) {
  constexpr uint8_t kCartesian = 1;
  constexpr uint32_t kLength = 5000;
  constexpr int16_t kHalf = 0x4000;
  if (!Check(haptic)) return false;
  // A repeated call keeps the effect that exists and takes no second slot.
  if (haptic->rumble_id >= 0) return true;
  VYR_HapticEffect &effect = haptic->rumble_effect;
  effect = {};
  // A sine is preferred where the device supports both kinds. The type chosen here later tells
  // VYR_PlayHapticRumble which fields to set.
  if (haptic->supported & VYR_HAPTIC_SINE)
    effect.sine = {VYR_HAPTIC_SINE, kCartesian, kLength, 1000, kHalf, 0, 0};
  else if (haptic->supported & VYR_HAPTIC_LEFTRIGHT)
    effect.leftright = {VYR_HAPTIC_LEFTRIGHT, kLength, kHalf, kHalf};
  else
    return VYR_SetError("Device doesn't support rumble");
  // The effect takes one of the device's ordinary slots, so this fails when they are all in use.
  // The -1 is then the same as never initialized, and the call can be repeated.
  haptic->rumble_id = VYR_CreateHapticEffect(haptic, &effect);
  return haptic->rumble_id >= 0;
}

static bool HasRumble(VYR_Haptic *haptic) {
  // VYR_SetError returns false, so the right side both reports the error and makes the result
  // false.
  return Check(haptic) &&
         (haptic->rumble_id >= 0 || VYR_SetError("Haptic: Rumble effect not initialized on haptic device"));
}
bool VYR_PlayHapticRumble(VYR_Haptic *haptic, float strength, uint32_t length) {
  if (!HasRumble(haptic)) return false;
  // A strength of 1 gives 32767, the largest int16_t, and 2 is clamped to the same. The sine's
  // magnitude would overflow beyond it.
  int magnitude = SaturateToInt<int>(std::clamp(strength, 0.0f, 1.0f) * 32767);
  VYR_HapticEffect &effect = haptic->rumble_effect;
  if (effect.type == VYR_HAPTIC_SINE) {
    effect.sine.magnitude = int16_t(magnitude);
    effect.sine.length = length;
  } else {
    effect.leftright.large_magnitude = effect.leftright.small_magnitude = uint16_t(magnitude);
    effect.leftright.length = length;
  }
  // The new strength and length must reach the driver before the effect runs. If the update fails,
  // nothing is started.
  return VYR_UpdateHapticEffect(haptic, haptic->rumble_id, &effect) &&
         VYR_RunHapticEffect(haptic, haptic->rumble_id, 1);
}
bool VYR_StopHapticRumble(VYR_Haptic *haptic) {
  return HasRumble(haptic) && VYR_StopHapticEffect(haptic, haptic->rumble_id);
}
