// The count of live trays, which keep the application running without a window. The video thread.
#pragma once
#include <vyr3/tray.h>

bool VYR_RegisterTray(VYR_Tray *tray);
void VYR_UnregisterTray(VYR_Tray *tray);  // the last one ends the application, if it has no window to show
bool VYR_HasActiveTrays();
void VYR_CleanupTrays();  // at the library's end
