// Windows, for drivers and the rest of the video core. The video thread.
#pragma once

#include "video/video_p.h"

constexpr VYR_WindowFlags kPopupFlags = VYR_WINDOW_TOOLTIP | VYR_WINDOW_POPUP_MENU;
inline bool IsPopup(const VYR_Window *window) { return window->flags & kPopupFlags; }
// The check for a window that must be no tooltip and no menu; false with an error.
bool CheckTopLevelWindow(VYR_Window *window);

bool VYR_HasWindows();  // any thread
void CountWindow(int change);

// Calls function(window) for each window, newest first, whatever it creates and destroys meanwhile.
template <class Function>
void ForEachWindow(Function function) {
  for (VYR_WindowID last = ~VYR_WindowID();;) {
    VYR_VideoDevice *device = VYR_GetVideoDevice();
    VYR_Window *window = device ? device->windows : nullptr;
    while (window && window->id >= last) window = window->next;
    if (!window) return;
    last = window->id;
    function(window);
  }
}

void VYR_LinkWindowToParent(VYR_Window *window, VYR_Window *parent);  // null: to none

// Makes the driver's window anew, with new graphics flags. False with an error; the window is hidden then.
bool VYR_RecreateWindow(VYR_Window *window, VYR_WindowFlags flags);
// Adds one graphics interface to a window that has none, if the driver can without making it anew.
bool VYR_ReconfigureWindow(VYR_Window *window, VYR_WindowFlags flags);

// Waits for the driver if the application wants operations to be complete when they return. Always true; null is fine.
bool Settle(VYR_Window *window);

// Whether the window's surface is valid and has its size: that may have changed without a report, or before it came.
bool SurfaceFits(VYR_Window *window);

// The display that a window is on, the one that it would fill, and whether they are still the same.
VYR_DisplayID VYR_GetDisplayForWindowPosition(VYR_Window *window);
VYR_VideoDisplay *VYR_GetVideoDisplayForWindow(VYR_Window *window);
VYR_VideoDisplay *VYR_GetVideoDisplayForFullscreenWindow(VYR_Window *window);
void *VYR_GetDisplayDriverDataForWindow(VYR_Window *window);
void VYR_CheckWindowDisplayChanged(VYR_Window *window);
void VYR_CheckWindowDisplayScaleChanged(VYR_Window *window);
void VYR_SetDisplayContentScale(VYR_VideoDisplay *display, float scale);

// Coordinates that leave the choice to the system; the lower half names a display, or is 0.
constexpr bool IsUndefinedPosition(int c) { return c >> 16 == 0x1FFF; }
constexpr bool IsCenteredPosition(int c) { return c >> 16 == 0x2FFF; }
// The part of a display to centre a window of this size on; false with an error.
bool GetCenteringBounds(VYR_DisplayID display, int w, int h, VYR_Rect *bounds);

// Values are the white level of standard content and the headroom above it.
void VYR_SetWindowHDRProperties(VYR_Window *window, const float values[2], bool post_event);
void VYR_SetDisplayHDRProperties(VYR_VideoDisplay *display, const float values[2]);

void VYR_UpdateWindowSafeArea(VYR_Window *window);
void VYR_SetWindowSafeAreaInsets(VYR_Window *window, int left, int right, int top, int bottom);

// Positions of a popup count from its parent: from there to the desktop, and back. Outputs may be null.
void VYR_RelativeToGlobalForWindow(VYR_Window *window, int x, int y, int *global_x, int *global_y);
void VYR_GlobalToRelativeForWindow(VYR_Window *window, int x, int y, int *relative_x, int *relative_y);

// The display that this window fills, and the return of displays to the desktop's mode.
VYR_VideoDisplay *FindDisplayOwnedBy(const VYR_Window *window);
void ReleaseDisplay(VYR_VideoDisplay *display);
void ReleaseDisplays(VYR_Window *window, VYR_DisplayID kept);  // all that the window fills but one, or 0

// Brings displays and geometry in line with the window's full-screen state. Without commit the driver isn't asked: it
// has reported the change itself. False with an error; the window has then left full screen.
bool VYR_UpdateFullscreenMode(VYR_Window *window, FullscreenOperation operation, bool commit);
void VYR_ApplyWindowFlags(VYR_Window *window, VYR_WindowFlags flags);
void VYR_FinishWindowCreation(VYR_Window *window, VYR_WindowFlags flags);

// What windows need of the renderers, which stand on them. render/window_texture.cpp fills it in.
struct WindowRendering {
  // The window framebuffer that is a renderer with one texture, and whether the user wants it.
  FramebufferOperations texture;
  bool (*texture_wanted)();

  // The renderer that draws in this window without its surface; null: none does.
  const char *(*name_of_other_renderer)(VYR_Window *window);
  // For a window that goes: the application still has to destroy the renderer, but can't use it any more.
  void (*end_renderer)(VYR_Renderer *renderer);
  // After the window's graphics context has changed under its renderer, if it has one.
  void (*flush)(VYR_Window *window);
};
extern const WindowRendering kWindowRendering;
