// The graphics interfaces that a window can be made for. The video thread.
#pragma once
#include "video_p.h"

constexpr VYR_WindowFlags kGraphicsFlags = VYR_WINDOW_OPENGL | VYR_WINDOW_VULKAN | VYR_WINDOW_METAL;

// What a new driver window is made with. The rest is applied to it afterwards.
constexpr VYR_WindowFlags kCreationFlags =
    kGraphicsFlags | VYR_WINDOW_BORDERLESS | VYR_WINDOW_RESIZABLE | VYR_WINDOW_MINIMIZED |
    VYR_WINDOW_HIGH_PIXEL_DENSITY | VYR_WINDOW_ALWAYS_ON_TOP | VYR_WINDOW_UTILITY | VYR_WINDOW_TOOLTIP |
    VYR_WINDOW_POPUP_MENU | VYR_WINDOW_DRIVER_OPTION | VYR_WINDOW_TRANSPARENT | VYR_WINDOW_NOT_FOCUSABLE;

inline bool IsConflict(VYR_WindowFlags bits) { return bits & (bits - 1); }        // more than one bit
bool CheckGraphicsSupport(const VYR_VideoDevice *device, VYR_WindowFlags flags);  // by the driver; false with an error

// The libraries behind the flags.
bool LoadGraphics(VYR_WindowFlags flags);  // false with an error, and nothing is loaded
void UnloadGraphics(VYR_WindowFlags flags);

// Makes the window one for another interface, whose library is loaded, and unloads that of the former one.
void ChangeGraphics(VYR_Window *window, VYR_WindowFlags graphics);
