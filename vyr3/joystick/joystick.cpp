// Joysticks: the drivers' devices, and those that are open. Any thread.
#include "joystick_p.h"

#include <vyr3/events.h>
#include <vyr3/hints.h>
#include <vyr3/timer.h>

#include <algorithm>
#include <cstring>

#include "base/numbers.h"
#include "base/owner.h"
#include "core/hash_table.h"
#include "core/objects.h"
#include "devices_p.h"
#include "frame/opener.h"
#include "joystick_state.h"
#include "system/lock_p.h"

// Presents the devices of several drivers as one set of joysticks with ids, names and player
// numbers. A question about an id goes through VYR_GetDriverAndJoystickIndex, which finds the
// driver and its current index, and then to that driver. VYR_SendJoystickAdded and
// VYR_SendJoystickRemoved turn changes into player numbers and events, while Update reads the open
// joysticks and then has the drivers look for changes. All of it shares one state under one lock,
// which a task can take again while holding it. VYR_InitJoysticks sets up the tables before the
// drivers, and VYR_QuitJoysticks ends the drivers before the tables.
static PerOpener<JoystickState> state;
JoystickState &Joysticks() { return *state; }

// VYR_GetJoysticks lists devices in this order, drivers start in it, and VYR_QuitJoysticks ends
// them in reverse.
static constexpr const VYR_JoystickDriver *kDrivers[] = {&kVirtualJoysticks, &kMorphosJoysticks, &kNoJoysticksDriver};

// -- The lock --

void VYR_LockJoysticks() {
  EnterLock(kJoystickLock);
  ObtainSemaphore(&state->lock);
}
// Also ends a JoystickLockAttempt: LeaveLock matches the KeepLock there as it matches EnterLock
// above.
void VYR_UnlockJoysticks() {
  ReleaseSemaphore(&state->lock);
  LeaveLock(kJoystickLock);
}
// Never waits: it fails if another task has the lock and succeeds if this one already does.
JoystickLockAttempt::JoystickLockAttempt() : locked_(AttemptSemaphore(&state->lock)) {
  if (locked_) KeepLock(kJoystickLock);
}
JoystickLockAttempt::~JoystickLockAttempt() {
  if (locked_) VYR_UnlockJoysticks();
}

// -- Devices --

bool VYR_GetDriverAndJoystickIndex(VYR_JoystickID id, const VYR_JoystickDriver **driver, int *index) {
  // An id of 0 searches nothing and fails. The outputs are written only on success. No lock is
  // taken here, and the index is the driver's current one, so callers should hold the lock for as
  // long as they use it.
  for (const VYR_JoystickDriver *candidate : kDrivers) {
    for (int i = 0, count = id ? candidate->get_count() : 0; i < count; ++i) {
      if (candidate->get_device_instance_id(i) == id) return *driver = candidate, *index = i, true;
    }
  }
  return VYR_SetError("Joystick %u not found", id);
}

bool IsPlugged(VYR_JoystickID id) {
  const VYR_JoystickDriver *driver;
  int index;
  return VYR_GetDriverAndJoystickIndex(id, &driver, &index);
}

bool VYR_HasJoystick() {
  JoystickLock lock;
  return std::any_of(std::begin(kDrivers), std::end(kDrivers), [](auto driver) { return driver->get_count() > 0; });
}

VYR_JoystickID *VYR_GetJoysticks(int *count) {
  JoystickLock lock;
  if (count) *count = 0;
  int total = 0, next = 0;
  for (auto driver : kDrivers) total += driver->get_count();
  auto *ids = static_cast<VYR_JoystickID *>(VYR_AllocateMemory((size_t(total) + 1) * sizeof(VYR_JoystickID)));
  if (!ids) return nullptr;
  for (auto driver : kDrivers) {
    // The list was sized by an earlier count, so the check of next keeps a driver that now reports
    // more from writing past its end. The count given back is of ids actually written.
    for (int i = 0, devices = driver->get_count(); i < devices && next < total; ++i)
      ids[next++] = driver->get_device_instance_id(i);
  }
  ids[next] = 0;
  if (count) *count = next;
  return ids;
}

const VYR_SteamVirtualGamepadInfo *VYR_GetJoystickVirtualGamepadInfoForID(VYR_JoystickID id) {
  // Spares the search through the drivers when there is no slot information at all.
  if (!HasSteamVirtualGamepadInfo()) return nullptr;
  const VYR_JoystickDriver *driver;
  int index = 0;
  if (!VYR_GetDriverAndJoystickIndex(id, &driver, &index)) return nullptr;
  return VYR_GetSteamVirtualGamepadInfo(driver->get_device_steam_virtual_gamepad_slot(index));
}

// Keeps the name for when the device is gone.
const char *VYR_GetJoystickNameForID(VYR_JoystickID id) {
  JoystickLock lock;
  const VYR_JoystickDriver *driver;
  int index = 0;
  const VYR_SteamVirtualGamepadInfo *slot = VYR_GetJoystickVirtualGamepadInfoForID(id);
  const char *name = slot ? slot->name : nullptr;
  // A slot's name goes before the driver's, so the driver is asked only when there is no slot.
  if (!slot && VYR_GetDriverAndJoystickIndex(id, &driver, &index)) name = driver->get_device_name(index);
  // The table exists only between VYR_InitJoysticks and VYR_QuitJoysticks; outside of that, names
  // are returned but not kept.
  if (state->names.table && name) state->names.Keep(id, name);
  // Reached when the device is gone, and also when its slot or driver has no name.
  if (!name) name = state->names.Find(id);
  if (!name) return VYR_SetError("Joystick %u not found", id), nullptr;
  return VYR_GetPersistentString(name);
}

const char *VYR_GetJoystickPathForID(VYR_JoystickID id) {
  JoystickLock lock;
  const VYR_JoystickDriver *driver;
  int index = 0;
  const char *path = VYR_GetDriverAndJoystickIndex(id, &driver, &index) ? driver->get_device_path(index) : nullptr;
  // An unknown id and a driver without a path end in the same error.
  if (!path) NotSupported();
  return VYR_GetPersistentString(path);
}

VYR_GUID VYR_GetJoystickGUIDForID(VYR_JoystickID id) {
  JoystickLock lock;
  const VYR_JoystickDriver *driver;
  int index = 0;
  // An unknown id gives a GUID of zeros, from which InfoOf reads zeros, so the vendor, product and
  // version functions return 0 for it.
  return VYR_GetDriverAndJoystickIndex(id, &driver, &index) ? driver->get_device_guid(index) : VYR_GUID{};
}

uint16_t VYR_GetJoystickVendorForID(VYR_JoystickID id) {
  JoystickLock lock;
  const VYR_SteamVirtualGamepadInfo *slot = VYR_GetJoystickVirtualGamepadInfoForID(id);
  // A slot's ids replace those in the GUID. The version below has no such replacement and comes
  // from the GUID in either case.
  return slot ? slot->vendor_id : InfoOf(VYR_GetJoystickGUIDForID(id)).vendor;
}
uint16_t VYR_GetJoystickProductForID(VYR_JoystickID id) {
  JoystickLock lock;
  const VYR_SteamVirtualGamepadInfo *slot = VYR_GetJoystickVirtualGamepadInfoForID(id);
  return slot ? slot->product_id : InfoOf(VYR_GetJoystickGUIDForID(id)).product;
}
uint16_t VYR_GetJoystickProductVersionForID(VYR_JoystickID id) { return InfoOf(VYR_GetJoystickGUIDForID(id)).version; }

VYR_JoystickType VYR_GetJoystickTypeForID(VYR_JoystickID id) {
  JoystickLock lock;
  VYR_JoystickType type = VYR_GetJoystickTypeFromGUID(VYR_GetJoystickGUIDForID(id));
  // The GUID's answer stands if it has one; the gamepad question only fills in for an unknown
  // type.
  return type == VYR_JOYSTICK_TYPE_UNKNOWN && VYR_IsGamepad(id) ? VYR_JOYSTICK_TYPE_GAMEPAD : type;
}

bool VYR_IsJoystickVirtual(VYR_JoystickID id) {
  JoystickLock lock;
  const VYR_JoystickDriver *driver;
  int index = 0;
  return VYR_GetDriverAndJoystickIndex(id, &driver, &index) && driver == &kVirtualJoysticks;
}

// -- Players --

constexpr int kMostPlayers = 4096;

// 0 marks a free number: {7, 0, 9} gives 1. Without a gap the result is the list's length, so {7,
// 9} gives 2, and VYR_SetJoystickIDForPlayerIndex then lengthens the list.
static int FirstFreePlayer() {
  auto &players = state->players;
  return int(std::find(players.begin(), players.end(), 0u) - players.begin());
}

static int PlayerOf(VYR_JoystickID id) {
  auto &players = state->players;
  auto found = std::find(players.begin(), players.end(), id);
  // An id of 0 would match a free place, so it is ruled out.
  return id && found != players.end() ? int(found - players.begin()) : -1;
}

// Whoever had the number gets the lowest free one. -1 takes it away.
static bool VYR_SetJoystickIDForPlayerIndex(int player, VYR_JoystickID id) {
  auto &players = state->players;
  if (player >= kMostPlayers) return InvalidParameter("player_index");
  // Without this, a joystick that asks for the number it has would count as its own predecessor
  // and be moved to another one.
  if (player >= 0 && player == PlayerOf(id)) return true;
  if (player >= int(players.Count())) {
    List<VYR_JoystickID> longer;  // lists that have failed stay so, and this one has to go on
    longer.Append(players.Data(), players.Count());
    while (!longer.Failed() && player >= int(longer.Count())) longer.Push(0);
    if (longer.Failed()) return false;
    // Swapped in only when complete, so running out of memory leaves the numbers as they were.
    players.Swap(&longer);
  }
  // Read before the list changes. With {5, 6}, giving number 0 to joystick 6 makes 5 the former
  // one; 6 leaves place 1 and enters place 0, and 5 then gets the lowest free number, 1, for {6,
  // 5}.
  VYR_JoystickID former = player >= 0 ? players[player] : 0;
  std::replace(players.begin(), players.end(), id, 0u);
  if (player >= 0) players[player] = id;
  const VYR_JoystickDriver *driver;
  int index = 0;
  // A joystick that isn't plugged in keeps its number in the list, but there is no driver to tell.
  if (VYR_GetDriverAndJoystickIndex(id, &driver, &index)) driver->set_device_player_index(index, player);
  // Goes only one level deep, since a free number has no former holder.
  if (former) VYR_SetJoystickIDForPlayerIndex(FirstFreePlayer(), former);
  return true;
}

int VYR_GetJoystickPlayerIndexForID(VYR_JoystickID id) {
  JoystickLock lock;
  return PlayerOf(id);
}
int VYR_GetJoystickPlayerIndex(VYR_Joystick *joystick) {
  JoystickLock lock;
  return CheckJoystick(joystick) ? PlayerOf(joystick->instance_id) : -1;
}
bool VYR_SetJoystickPlayerIndex(VYR_Joystick *joystick, int player_index) {
  JoystickLock lock;
  // Any negative number is treated as -1 and takes the player number away.
  return CheckJoystick(joystick) && VYR_SetJoystickIDForPlayerIndex(std::max(player_index, -1), joystick->instance_id);
}
VYR_Joystick *VYR_GetJoystickFromPlayerIndex(int player_index) {
  JoystickLock lock;
  auto &players = state->players;
  return player_index >= 0 && player_index < int(players.Count()) ? VYR_GetJoystickFromID(players[player_index])
                                                                  : nullptr;
}

void GivePlayerNumber(VYR_JoystickID id) {
  // A joystick that already has a number keeps it.
  if (PlayerOf(id) < 0) VYR_SetJoystickIDForPlayerIndex(FirstFreePlayer(), id);
}

// -- Coming and going --

bool VYR_IsJoystickBeingAdded() { return state->adding; }

void PushDeviceEvent(uint32_t type, VYR_JoystickID id) {
  if (!VYR_EventEnabled(type)) return;
  VYR_Event event = {};
  event.device = {VYR_EventType(type), 0, 0, id};
  VYR_PushEvent(&event);
}

void VYR_SendJoystickAdded(VYR_JoystickID id) {
  // Devices that are reported while VYR_QuitJoysticks runs are ignored.
  if (state->quitting) return;
  state->adding = true;
  const VYR_JoystickDriver *driver = nullptr;
  int index, player = -1;
  if (VYR_GetDriverAndJoystickIndex(id, &driver, &index)) {
    // The launcher's slot number comes first, then the driver's own player number. If both are
    // negative, a gamepad gets the lowest free number, and other joysticks get none.
    player = driver->get_device_steam_virtual_gamepad_slot(index);
    if (player < 0) player = driver->get_device_player_index(index);
  }
  DescribeGamepad(id);
  if (player >= 0)
    VYR_SetJoystickIDForPlayerIndex(player, id);
  else if (VYR_IsGamepad(id))
    GivePlayerNumber(id);
  VYR_GetJoystickNameForID(id);  // to keep it
  PushDeviceEvent(VYR_EVENT_JOYSTICK_ADDED, id);
  // Asked while the joystick still counts as being added. The gamepad's event follows after that
  // has ended, so it comes behind the joystick's.
  bool gamepad = VYR_IsGamepad(id);
  state->adding = false;
  if (gamepad) VYR_SendGamepadAdded(id);
}

void VYR_SendJoystickRemoved(VYR_JoystickID id) {
  if (VYR_Joystick *joystick = VYR_GetJoystickFromID(id)) {
    Hold hold(joystick);
    VYR_ResetJoystickState(joystick);
    joystick->attached = false;
  }
  // The reverse of adding: the gamepad goes before its joystick.
  if (VYR_IsGamepad(id)) VYR_SendGamepadRemoved(id);
  PushDeviceEvent(VYR_EVENT_JOYSTICK_REMOVED, id);
  // Freed after the events, so that an event watcher can still ask for the player number. The kept
  // name stays.
  std::replace(state->players.begin(), state->players.end(), id, 0u);
}

// -- Start, update, end --

static void NoteBackgroundEvents(void *allowed, const char *, const char *, const char *value) {
  *static_cast<std::atomic<bool> *>(allowed) = VYR_GetStringBoolean(value, false);
}

bool VYR_InitJoysticks() {
  if (!VYR_InitSubSystem(VYR_INIT_EVENTS)) return false;
  JoystickLock lock;
  // Set before anything can fail, because VYR_QuitJoysticks gives back the events subsystem only
  // if it is set.
  state->initialized = true;
  if (!state->names.Create()) return VYR_QuitJoysticks(), false;
  StartDeviceLists();
  VYR_LoadGamepadMappings();
  // VYR_QuitJoysticks has to pass the same function and pointer to remove this.
  VYR_AddHintCallback(kBackgroundHint, NoteBackgroundEvents, &state->background_events);
  VYR_InitSteamVirtualGamepadInfo();
  // Comes after the tables, since a driver that reports a device at once needs them. The results
  // are ignored, so one driver's failure doesn't stop the others.
  for (auto driver : kDrivers) driver->init();  // the last always succeeds
  return true;
}

// Takes no lock without need, as applications also quit where they mustn't wait for it.
void CleanUpJoysticks() {
  if (state->without_start) VYR_QuitJoysticks();
}

// Callbacks run with the joysticks locked. A program that exits in one has ended them before it asks.
bool JoysticksCallBack() {
  // FindTask(nullptr) is the running task, so this is true only if the caller itself holds the
  // lock, not if another task does.
  return state->lock.owner == FindTask(nullptr) && (state->initialized || state->without_start);
}

void VYR_QuitJoysticks() {
  JoystickLock lock;
  // Stays set until the end, so that a driver can't add devices while they are being taken down.
  state->quitting = true;
  // A copy of the ids, so that removals don't disturb the loop. If there is no memory for it, the
  // removal events are left out and the rest still runs.
  OwnedMemory<VYR_JoystickID> ids(VYR_GetJoysticks(nullptr));
  for (int i = 0; ids && ids[i]; ++i) VYR_SendJoystickRemoved(ids[i]);
  CloseGamepads();
  // Rumble is stopped and the joysticks are closed while their drivers still run.
  ForEachOpen(state->joysticks, StopRumbling);
  CloseAll(state->joysticks, VYR_OBJECT_JOYSTICK);
  // The comparison sees the pointer before the step and the body sees it after, so the three
  // drivers are visited as 2, 1, 0.
  for (auto driver = std::end(kDrivers); driver-- != std::begin(kDrivers);) (*driver)->quit();
  VYR_FreeMemory(state->players.Take());
  // This may also run without VYR_InitJoysticks, and then there is no hold on the events subsystem
  // to give back.
  if (state->initialized) VYR_QuitSubSystem(VYR_INIT_EVENTS);
  VYR_QuitSteamVirtualGamepadInfo();
  VYR_RemoveHintCallback(kBackgroundHint, NoteBackgroundEvents, &state->background_events);
  VYR_FreeGamepadMappings();
  StopDeviceLists();
  state->names.Destroy();
  state->quitting = state->initialized = state->without_start = false;
}

// A launcher's slots have changed: their joysticks follow.
static void FollowSlots() {
  ForEachOpen(state->joysticks, [](VYR_Joystick *joystick) {
    if (!VYR_IsGamepad(joystick->instance_id)) return;
    const VYR_SteamVirtualGamepadInfo *slot = VYR_GetJoystickVirtualGamepadInfoForID(joystick->instance_id);
    // No slot counts as handle 0, so a joystick that has lost its slot is noticed too. Those whose
    // handle is unchanged send no event.
    if ((slot ? slot->handle : 0) == joystick->steam_handle) return;
    TakeSlot(joystick, slot);
    PushDeviceEvent(VYR_EVENT_GAMEPAD_STEAM_HANDLE_UPDATED, joystick->instance_id);
  });
}

static void Update() {
  if (!state->initialized) return;
  if (VYR_UpdateSteamVirtualGamepadInfo()) FollowSlots();
  ForEachOpen(state->joysticks, [](VYR_Joystick *joystick) {
    // A removed joystick stays in the list until it is closed, but its driver is no longer asked
    // about it.
    if (!joystick->attached) return;
    joystick->driver->update(joystick);
    if (joystick->delayed_guide_button) VYR_HandleDelayedGuideButton(joystick);
    KeepRumbling(joystick);
  });
  if (!state->initialized) return;  // a callback has ended them
  if (VYR_EventEnabled(VYR_EVENT_JOYSTICK_UPDATE_COMPLETE)) {
    ForEachOpen(state->joysticks, [](VYR_Joystick *joystick) {
      if (!joystick->update_complete) return;
      VYR_Event event = {};
      event.device = {VYR_EVENT_JOYSTICK_UPDATE_COMPLETE, 0, joystick->update_complete, joystick->instance_id};
      // Cleared before the push, so one update is reported once, even if a watcher updates the
      // joysticks again.
      joystick->update_complete = 0;
      VYR_PushEvent(&event);
    });
  }
  // Runs after the open joysticks were read, so a device that appears here gets its first update
  // in a later call.
  for (auto driver : kDrivers) driver->detect();
}

void VYR_UpdateJoysticks() {
  JoystickLock lock;
  Update();
}

// Events are also pumped in event watchers, which must not wait for the lock. Whoever holds it keeps it for a moment,
// and the next call makes up for this one.
void VYR_PumpJoysticks() {
  JoystickLockAttempt lock;
  if (lock) Update();
}

bool VYR_JoysticksOpened() {
  JoystickLockAttempt lock;
  // While another task holds the lock the list can't be read, and the answer is yes.
  return !lock || state->joysticks;
}

uint32_t VYR_GetJoystickSignals() {
  JoystickLockAttempt lock;
  uint32_t signals = 0;
  // Each driver's signals are bits of one mask. While another task holds the lock the mask stays
  // 0.
  for (auto driver : kDrivers) signals |= lock ? driver->get_detect_signals() : 0;
  return signals;
}
