/* Icons in the system's tray, with menus. This system has no tray: none can be made, and every question about one is an
   error, but for VYR_TrayEntryHasSubmenu, which says false. The functions are here for programs that are also built
   elsewhere. */
#ifndef VYR_TRAY_H
#define VYR_TRAY_H
#include <stdbool.h>
#include <stdint.h>
#include <vyr3/surface.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_Tray VYR_Tray;
typedef struct VYR_TrayMenu VYR_TrayMenu;
typedef struct VYR_TrayEntry VYR_TrayEntry;

/* Called when the user chooses an entry. */
typedef void (*VYR_TrayCallback)(void *userdata, VYR_TrayEntry *entry);

/* NULL with an error, as all functions here that return something. */
VYR_Tray *VYR_CreateTray(VYR_Surface *icon, const char *tooltip);
void VYR_DestroyTray(VYR_Tray *tray);
void VYR_SetTrayIcon(VYR_Tray *tray, VYR_Surface *icon);
void VYR_SetTrayTooltip(VYR_Tray *tray, const char *tooltip);

VYR_TrayMenu *VYR_CreateTrayMenu(VYR_Tray *tray);
VYR_TrayMenu *VYR_CreateTraySubmenu(VYR_TrayEntry *entry);
VYR_TrayMenu *VYR_GetTrayMenu(VYR_Tray *tray);
bool VYR_TrayEntryHasSubmenu(VYR_TrayEntry *entry);
const VYR_TrayEntry **VYR_GetTrayMenuEntries(VYR_TrayMenu *menu, int *count);
VYR_TrayMenu *VYR_GetTrayEntryMenu(VYR_TrayEntry *entry);
VYR_TrayEntry *VYR_GetTrayMenuOwnerEntry(VYR_TrayMenu *menu);
VYR_Tray *VYR_GetTrayMenuTray(VYR_TrayMenu *menu);

VYR_TrayEntry *VYR_InsertTrayEntry(VYR_TrayMenu *menu, int position, const char *text, uint32_t flags);
void VYR_RemoveTrayEntry(VYR_TrayEntry *entry);
void VYR_SetTrayEntryText(VYR_TrayEntry *entry, const char *text);
const char *VYR_GetTrayEntryText(VYR_TrayEntry *entry);
void VYR_SetTrayEntryChecked(VYR_TrayEntry *entry, bool checked);
bool VYR_GetTrayEntryChecked(VYR_TrayEntry *entry);
void VYR_SetTrayEntryEnabled(VYR_TrayEntry *entry, bool enabled);
bool VYR_GetTrayEntryEnabled(VYR_TrayEntry *entry);
void VYR_SetTrayEntryCallback(VYR_TrayEntry *entry, VYR_TrayCallback callback, void *userdata);
void VYR_ActivateTrayEntry(VYR_TrayEntry *entry);

/* Lets trays work in a program that doesn't pump events. */
void VYR_UpdateTrays(void);

#ifdef __cplusplus
}
#endif
#endif
