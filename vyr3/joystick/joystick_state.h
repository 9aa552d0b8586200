// What the files of the core share. With the joysticks locked.
#pragma once
#include <proto/exec.h>

#include <atomic>
#include <cstring>

#include "base/list.h"
#include "base/semaphore.h"
#include "core/hash_table.h"
#include "core/hints_p.h"
#include "core/init_p.h"
#include "joystick_p.h"

constexpr char kBackgroundHint[] = "VYR_JOYSTICK_ALLOW_BACKGROUND_EVENTS";

// Names by id, which stay known after their devices have gone.
struct NameCache {
  VYR_HashTable *table = nullptr;  // null: nothing is kept

  bool Create() {
    if (!table) table = VYR_CreateHashTable(0, false, VYR_HashID, VYR_KeyMatchID, VYR_DestroyHashValue, nullptr);
    return table;
  }
  void Destroy() {
    VYR_DestroyHashTable(table);
    table = nullptr;
  }
  const char *Find(uint32_t id) const {
    const void *name = nullptr;
    return table && VYR_FindInHashTable(table, HashNumber(id), &name) ? static_cast<const char *>(name) : nullptr;
  }
  void Keep(uint32_t id, const char *name) {
    const char *known = Find(id);
    if (known && !strcmp(known, name)) return;
    char *copy = VYR_DuplicateString(name);
    if (copy && !VYR_InsertIntoHashTable(table, HashNumber(id), copy, true)) VYR_FreeMemory(copy);
  }
};

struct JoystickState {
  Semaphore lock;
  bool initialized = false, quitting = false, adding = false;
  std::atomic<bool> background_events = false;
  std::atomic<bool> without_start = false;  // virtual joysticks were attached before
  VYR_Joystick *joysticks = nullptr;        // the open ones, the newest first
  List<VYR_JoystickID> players;             // by their numbers; 0: free
  NameCache names;
};
JoystickState &Joysticks();

void PushDeviceEvent(uint32_t type, VYR_JoystickID id);  // one that tells no more than the id
bool HasSteamVirtualGamepadInfo();
void TakeSlot(VYR_Joystick *joystick, const VYR_SteamVirtualGamepadInfo *slot);  // null: none any more
void KeepRumbling(VYR_Joystick *joystick);  // ends what has run out, and sends again what hasn't
void StopRumbling(VYR_Joystick *joystick);
