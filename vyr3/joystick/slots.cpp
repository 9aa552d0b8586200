// Which controllers a game launcher has put into its virtual slots: a text file that the environment names. With the
// joysticks locked.
#include <vyr3/environment.h>
#include <vyr3/filesystem.h>
#include <vyr3/init.h>
#include <vyr3/iostream.h>
#include <vyr3/scan.h>
#include <vyr3/timer.h>

#include <cstdlib>
#include <cstring>

#include "base/owner.h"
#include "frame/opener.h"
#include "joystick_state.h"

constexpr int kMostSlots = 256;
constexpr uint64_t kCheckEvery = 3000;  // milliseconds

struct SlotState {
  char *path = nullptr;  // null: no launcher
  uint64_t last_check = 0;
  VYR_Time modified = 0;  // the file, when it was read
  VYR_SteamVirtualGamepadInfo *slots[kMostSlots] = {};
  int count = 0;
};
static PerOpener<SlotState> state;

static void VYR_FreeSteamVirtualGamepadSlots() {
  while (state->count) {
    VYR_SteamVirtualGamepadInfo *&slot = state->slots[--state->count];
    if (slot) VYR_FreeMemory(slot->name);
    VYR_FreeMemory(slot);
    slot = nullptr;
  }
}

// The first section of a slot counts. What no slot took stays for the next section.
static void VYR_AddSteamVirtualGamepadSlot(int slot, VYR_SteamVirtualGamepadInfo *info) {
  if (slot < 0 || slot >= kMostSlots) return;
  if (slot >= state->count) state->count = slot + 1;
  if (state->slots[slot]) return;
  auto *taken = AllocateRecord<VYR_SteamVirtualGamepadInfo>();
  if (!taken) return;
  *taken = *info;
  *info = {};
  state->slots[slot] = taken;
}

static void SetField(VYR_SteamVirtualGamepadInfo *info, const char *key, const char *value) {
  if (!strcmp(key, "name")) {
    VYR_FreeMemory(info->name);
    info->name = VYR_DuplicateString(value);
  }
  if (!strcmp(key, "VID")) info->vendor_id = uint16_t(strtoul(value, nullptr, 0));
  if (!strcmp(key, "PID")) info->product_id = uint16_t(strtoul(value, nullptr, 0));
  if (!strcmp(key, "type")) info->type = VYR_GetGamepadTypeFromString(value);
  if (!strcmp(key, "handle")) info->handle = strtoull(value, nullptr, 0);
}

static void ReadSlots(char *text, size_t size) {
  VYR_SteamVirtualGamepadInfo info = {};
  int slot = -1;
  for (char *line = text, *end = text + size; line < end;) {
    size_t length = strcspn(line, "\r\n");
    line[length] = 0;
    int number;
    if (VYR_ScanString(line, "[slot %d]", &number) == 1) {
      VYR_AddSteamVirtualGamepadSlot(slot, &info);
      slot = number;
    } else if (char *equals = strchr(line, '=')) {
      *equals = 0;
      SetField(&info, line, equals + 1);
    }
    line += length + 1;
  }
  VYR_AddSteamVirtualGamepadSlot(slot, &info);
  VYR_FreeMemory(info.name);
}

bool VYR_UpdateSteamVirtualGamepadInfo() {
  uint64_t now = VYR_GetTicks();
  if (!state->path || (state->last_check && now < state->last_check + kCheckEvery)) return false;
  state->last_check = now;
  VYR_PathInfo file;
  if (!VYR_GetPathInfo(state->path, &file) || !file.modify_time || file.modify_time == state->modified) return false;
  size_t size;
  OwnedMemory<char> text(static_cast<char *>(VYR_LoadFile(state->path, &size)));
  if (!text) return false;
  VYR_FreeSteamVirtualGamepadSlots();
  ReadSlots(text.Get(), size);
  state->modified = file.modify_time;
  return true;
}

void VYR_InitSteamVirtualGamepadInfo() {
  if (VYR_GetHostEnvironmentKind() == 4) return;
  const char *path = VYR_GetProcessEnvironmentVariable("SteamVirtualGamepadInfo");
  if (path && *path) state->path = VYR_DuplicateString(path);
  VYR_UpdateSteamVirtualGamepadInfo();
}

void VYR_QuitSteamVirtualGamepadInfo() {
  VYR_FreeSteamVirtualGamepadSlots();
  VYR_FreeMemory(state->path);
  state->path = nullptr;
  state->last_check = 0;
  state->modified = 0;
}

bool HasSteamVirtualGamepadInfo() { return state->count; }

const VYR_SteamVirtualGamepadInfo *VYR_GetSteamVirtualGamepadInfo(int slot) {
  return slot >= 0 && slot < state->count ? state->slots[slot] : nullptr;
}
