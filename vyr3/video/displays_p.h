// Displays and their modes, for drivers and the window code, with the few things that windows ask of the video core.
// The video thread.
#pragma once
#include <vyr3/video.h>

#include "video/video_p.h"

// The record of a display, or null with an error.
VYR_VideoDisplay *VYR_GetVideoDisplay(VYR_DisplayID id);
int VYR_GetDisplayIndex(VYR_DisplayID id);  // -1 with an error
void *VYR_GetDisplayDriverData(VYR_DisplayID id);

// The display under the middle of a rectangle, or the nearest one; 0 with an error when there is none.
VYR_DisplayID VYR_GetDisplayForPositionRect(int x, int y, int w, int h);
VYR_DisplayID VYR_GetDisplayAtOrigin(int x, int y);  // 0 when none starts there

// Adds a display; 0 with an error. The fields of the template are taken over on success, its mode array and driver data
// too; its name is copied.
VYR_DisplayID VYR_AddVideoDisplay(const VYR_VideoDisplay *display, bool send_event);
VYR_DisplayID VYR_AddBasicVideoDisplay(const VYR_DisplayMode *desktop_mode);  // may be null
void VYR_DelVideoDisplay(VYR_DisplayID id, bool send_event);
void VYR_UpdateDesktopArea();

// Adds a copy of the mode; false when the list has an equal one, and `internal` then stays the caller's.
bool VYR_AddFullscreenDisplayMode(VYR_VideoDisplay *display, const VYR_DisplayMode *mode);
void VYR_ResetFullscreenDisplayModes(VYR_VideoDisplay *display);
void VYR_RefreshDisplayModes(VYR_VideoDisplay *display);

// The display's own mode that a request means, or null.
const VYR_DisplayMode *VYR_GetFullscreenModeMatch(const VYR_DisplayMode *mode);
void VYR_FinalizeDisplayMode(VYR_DisplayMode *mode);                              // density and refresh rate
int VYR_CompareDisplayModes(const VYR_DisplayMode *a, const VYR_DisplayMode *b);  // below 0: a comes first
bool VYR_DisplayModeDiffers(const VYR_DisplayMode *request, const VYR_DisplayMode *candidate);

void VYR_SetDesktopDisplayMode(VYR_VideoDisplay *display, const VYR_DisplayMode *mode);
void VYR_SetCurrentDisplayMode(VYR_VideoDisplay *display, const VYR_DisplayMode *mode);  // one of the display's modes
// Switches the monitor; null means the desktop mode.
bool VYR_SetDisplayModeForDisplay(VYR_VideoDisplay *display, const VYR_DisplayMode *mode);

// Whether operations on windows shall wait until they have come to their end.
bool VYR_SyncWindowOperations();

// The top-level window above the one with the keyboard focus, or null.
VYR_Window *VYR_GetToplevelForKeyboardFocus();

// Asks for the window's content, or runs an iteration of the application's callbacks.
void VYR_SendWindowExposedOrIterate(VYR_Window *window);

void VYR_SetSystemTheme(VYR_SystemTheme theme);  // for drivers
