// The hand from outside on the desktop around the windows: what a user does on the Workbench. The libraries never use
// it. Any thread; nothing here waits for the program's answer.
#pragma once
#include <cstdint>

inline namespace morphos {
struct Window;
#pragma GCC visibility push(default)

// Drops files and folders on an AppWindow, x and y from the window's left top corner. A null path is an icon without a
// lock; a path that leads nowhere is left out. False: the window is none, or gone, or nothing is left.
bool DropFiles(const Window *window, const char *const *paths, int count, int x, int y);

bool OpenAppIcon(const char *text);  // double-clicks the icon of this name, null: any; false if there is none
int CountAppIcons();

// Sends CXCMD_APPEAR, _DISAPPEAR or _KILL to the brokers of this name, null: to all. Returns how many got it.
int SendBrokerCommand(const char *name, uint32_t command);

// The Workbench screen closes when its clients have let it go, and opens again. Each is done when those before it are,
// so a program may wait for the opening of a screen that it has just seen closing. A screen that is still in use stays.
void CloseWorkbench();
void OpenWorkbench();
void WaitForWorkbench();  // until all of that is done; not on a task that has to reply

#pragma GCC visibility pop
}  // namespace morphos
