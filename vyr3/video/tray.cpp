// Trays: this system has none, so that only their count is real. The video thread.
#include "tray_p.h"

#include <vyr3/hints.h>

#include <algorithm>
#include <cstddef>

#include "base/owner.h"
#include "core/objects.h"
#include "events/events_p.h"
#include "frame/opener.h"
#include "video_p.h"

// Keeps the number of registered trays and lets the last one to go end the application, while the
// public tray calls report that trays are unsupported or their arguments invalid, do nothing, or
// give an empty answer. Registering raises the count and unregistering lowers it, so the two must
// be paired. The count is held per opener, and the cleanup sizes its list of objects by it.
struct TrayState {
  int count = 0;
};
static PerOpener<TrayState> trays;

bool VYR_RegisterTray(VYR_Tray *tray) {
  if (!VYR_SetObjectValid(tray, VYR_OBJECT_TRAY, true)) return false;
  ++trays->count;
  return true;
}

// A minimized window counts as shown, since only the hidden flag is tested. Windows with a parent
// do not count, and without a video device the answer is false.
static bool AnyWindowIsShown() {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  for (VYR_Window *window = device ? device->windows : nullptr; window; window = window->next) {
    if (!window->parent && !(window->flags & VYR_WINDOW_HIDDEN)) return true;
  }
  return false;
}

void VYR_UnregisterTray(VYR_Tray *tray) {
  VYR_SetObjectValid(tray, VYR_OBJECT_TRAY, false);
  // With two trays the count falls from 2 to 1 and the application goes on; from 1 to 0 it reaches
  // the quit test below.
  if (--trays->count > 0) return;
  if (VYR_GetHintBoolean("VYR_QUIT_ON_LAST_WINDOW_CLOSE", true) && !AnyWindowIsShown()) VYR_SendQuit();
}

bool VYR_HasActiveTrays() { return trays->count > 0; }

void VYR_CleanupTrays() {
  int count = trays->count;
  if (!count) return;
  OwnedMemory<void *> objects(static_cast<void **>(VYR_AllocateMemory(count * sizeof(void *))));
  if (!objects) return;
  // The smaller number bounds the loop: with 3 slots allocated and a result of 5, only 3 are read;
  // with a result of 2, the last slot is left alone.
  count = std::min(count, VYR_GetObjects(VYR_OBJECT_TRAY, objects.Get(), count));
  for (int i = 0; i < count; ++i) VYR_DestroyTray(static_cast<VYR_Tray *>(objects[i]));
  VYR_ClearProperty(VYR_GetGlobalProperties(), "VYR.internal.tray.cleanup");
}

// No tray, menu or entry that an application could pass is one of ours.
static std::nullptr_t Invalid(const char *parameter) { return InvalidParameter(parameter), nullptr; }

VYR_Tray *VYR_CreateTray(VYR_Surface *, const char *) { return NotSupported(), nullptr; }
void VYR_DestroyTray(VYR_Tray *) {}
void VYR_SetTrayIcon(VYR_Tray *, VYR_Surface *) {}
void VYR_SetTrayTooltip(VYR_Tray *, const char *) {}

VYR_TrayMenu *VYR_CreateTrayMenu(VYR_Tray *) { return Invalid("tray"); }
VYR_TrayMenu *VYR_CreateTraySubmenu(VYR_TrayEntry *) { return Invalid("entry"); }
VYR_TrayMenu *VYR_GetTrayMenu(VYR_Tray *) { return Invalid("tray"); }
bool VYR_TrayEntryHasSubmenu(VYR_TrayEntry *) { return false; }
const VYR_TrayEntry **VYR_GetTrayMenuEntries(VYR_TrayMenu *, int *count) {
  // Set before the error, so that a caller who loops over the count finds nothing to read.
  if (count) *count = 0;
  return Invalid("menu");
}
VYR_TrayMenu *VYR_GetTrayEntryMenu(VYR_TrayEntry *) { return Invalid("entry"); }
VYR_TrayEntry *VYR_GetTrayMenuOwnerEntry(VYR_TrayMenu *) { return Invalid("menu"); }
VYR_Tray *VYR_GetTrayMenuTray(VYR_TrayMenu *) { return Invalid("menu"); }

VYR_TrayEntry *VYR_InsertTrayEntry(VYR_TrayMenu *, int, const char *, uint32_t) { return Invalid("menu"); }
void VYR_RemoveTrayEntry(VYR_TrayEntry *) {}
void VYR_SetTrayEntryText(VYR_TrayEntry *, const char *) {}
const char *VYR_GetTrayEntryText(VYR_TrayEntry *) { return Invalid("entry"); }
void VYR_SetTrayEntryChecked(VYR_TrayEntry *, bool) {}
bool VYR_GetTrayEntryChecked(VYR_TrayEntry *) { return InvalidParameter("entry"); }
void VYR_SetTrayEntryEnabled(VYR_TrayEntry *, bool) {}
bool VYR_GetTrayEntryEnabled(VYR_TrayEntry *) { return InvalidParameter("entry"); }
void VYR_SetTrayEntryCallback(VYR_TrayEntry *, VYR_TrayCallback, void *) {}
void VYR_ActivateTrayEntry(VYR_TrayEntry *) {}
void VYR_UpdateTrays() {}
