/* Windows: making them, moving them, drawing into them. On the thread that takes the events. */
#ifndef VYR_WINDOW_H
#define VYR_WINDOW_H
#include <stdbool.h>
#include <stdint.h>
#include <vyr3/display.h>
#include <vyr3/properties.h>
#include <vyr3/rect.h>
#include <vyr3/surface.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_Window VYR_Window;
typedef uint32_t VYR_WindowID;

/* What a window is and does: bits of its flags. */
typedef uint64_t VYR_WindowFlags;
#define VYR_WINDOW_FULLSCREEN UINT64_C(0x1)
#define VYR_WINDOW_OPENGL UINT64_C(0x2)
#define VYR_WINDOW_OCCLUDED UINT64_C(0x4) /* all covered; this system doesn't tell */
#define VYR_WINDOW_HIDDEN UINT64_C(0x8)
#define VYR_WINDOW_BORDERLESS UINT64_C(0x10)
#define VYR_WINDOW_RESIZABLE UINT64_C(0x20)
#define VYR_WINDOW_MINIMIZED UINT64_C(0x40)
#define VYR_WINDOW_MAXIMIZED UINT64_C(0x80)
#define VYR_WINDOW_MOUSE_GRABBED UINT64_C(0x100)
#define VYR_WINDOW_INPUT_FOCUS UINT64_C(0x200)
#define VYR_WINDOW_MOUSE_FOCUS UINT64_C(0x400)
#define VYR_WINDOW_EXTERNAL UINT64_C(0x800) /* made by the application itself, from a window of the system */
#define VYR_WINDOW_MODAL UINT64_C(0x1000)
#define VYR_WINDOW_HIGH_PIXEL_DENSITY UINT64_C(0x2000)
#define VYR_WINDOW_MOUSE_CAPTURE UINT64_C(0x4000)
#define VYR_WINDOW_MOUSE_RELATIVE_MODE UINT64_C(0x8000)
#define VYR_WINDOW_ALWAYS_ON_TOP UINT64_C(0x10000)
#define VYR_WINDOW_UTILITY UINT64_C(0x20000) /* for tools, beside the main window */
#define VYR_WINDOW_TOOLTIP UINT64_C(0x40000)
#define VYR_WINDOW_POPUP_MENU UINT64_C(0x80000)
#define VYR_WINDOW_KEYBOARD_GRABBED UINT64_C(0x100000)
#define VYR_WINDOW_DRIVER_OPTION UINT64_C(0x200000)
#define VYR_WINDOW_VULKAN UINT64_C(0x10000000)
#define VYR_WINDOW_METAL UINT64_C(0x20000000)
#define VYR_WINDOW_TRANSPARENT UINT64_C(0x40000000)
#define VYR_WINDOW_NOT_FOCUSABLE UINT64_C(0x80000000)

/* Positions: left to the system, or in the middle, on a display (0: the primary one). */
#define VYR_WINDOWPOS_UNDEFINED_DISPLAY(display) ((int)(0x1FFF0000u | (display)))
#define VYR_WINDOWPOS_CENTERED_DISPLAY(display) ((int)(0x2FFF0000u | (display)))
#define VYR_WINDOWPOS_UNDEFINED VYR_WINDOWPOS_UNDEFINED_DISPLAY(0)
#define VYR_WINDOWPOS_CENTERED VYR_WINDOWPOS_CENTERED_DISPLAY(0)

/* How VYR_FlashWindow asks for attention. */
typedef enum VYR_FlashOperation { VYR_FLASH_CANCEL, VYR_FLASH_BRIEFLY, VYR_FLASH_UNTIL_FOCUSED } VYR_FlashOperation;

typedef enum VYR_ProgressState {
  VYR_PROGRESS_STATE_INVALID = -1,
  VYR_PROGRESS_STATE_NONE,
  VYR_PROGRESS_STATE_INDETERMINATE,
  VYR_PROGRESS_STATE_NORMAL,
  VYR_PROGRESS_STATE_PAUSED,
  VYR_PROGRESS_STATE_ERROR
} VYR_ProgressState;

/* Keys for VYR_CreateWindowWithProperties. Without x and y the window opens in the middle. */
#define VYR_PROP_WINDOW_CREATE_TITLE "VYR.window.create.title"
#define VYR_PROP_WINDOW_CREATE_X "VYR.window.create.x"
#define VYR_PROP_WINDOW_CREATE_Y "VYR.window.create.y"
#define VYR_PROP_WINDOW_CREATE_WIDTH "VYR.window.create.width"
#define VYR_PROP_WINDOW_CREATE_HEIGHT "VYR.window.create.height"
#define VYR_PROP_WINDOW_CREATE_PARENT "VYR.window.create.parent" /* goes, hides and comes back with it */
#define VYR_PROP_WINDOW_CREATE_FLAGS "VYR.window.create.flags"   /* VYR_WINDOW_...; or one by one, as booleans: */
#define VYR_PROP_WINDOW_CREATE_ALWAYS_ON_TOP "VYR.window.create.always_on_top"
#define VYR_PROP_WINDOW_CREATE_BORDERLESS "VYR.window.create.borderless"
#define VYR_PROP_WINDOW_CREATE_FOCUSABLE "VYR.window.create.focusable" /* true unless set */
#define VYR_PROP_WINDOW_CREATE_FULLSCREEN "VYR.window.create.fullscreen"
#define VYR_PROP_WINDOW_CREATE_HIDDEN "VYR.window.create.hidden"
#define VYR_PROP_WINDOW_CREATE_HIGH_PIXEL_DENSITY "VYR.window.create.high_pixel_density"
#define VYR_PROP_WINDOW_CREATE_MAXIMIZED "VYR.window.create.maximized"
#define VYR_PROP_WINDOW_CREATE_MENU "VYR.window.create.menu"
#define VYR_PROP_WINDOW_CREATE_METAL "VYR.window.create.metal"
#define VYR_PROP_WINDOW_CREATE_MINIMIZED "VYR.window.create.minimized"
#define VYR_PROP_WINDOW_CREATE_MODAL "VYR.window.create.modal"
#define VYR_PROP_WINDOW_CREATE_MOUSE_GRABBED "VYR.window.create.mouse_grabbed"
#define VYR_PROP_WINDOW_CREATE_OPENGL "VYR.window.create.opengl"
#define VYR_PROP_WINDOW_CREATE_RESIZABLE "VYR.window.create.resizable"
#define VYR_PROP_WINDOW_CREATE_TRANSPARENT "VYR.window.create.transparent"
#define VYR_PROP_WINDOW_CREATE_TOOLTIP "VYR.window.create.tooltip"
#define VYR_PROP_WINDOW_CREATE_UTILITY "VYR.window.create.utility"
#define VYR_PROP_WINDOW_CREATE_VULKAN "VYR.window.create.vulkan"
#define VYR_PROP_WINDOW_CREATE_EXTERNAL_GRAPHICS_CONTEXT "VYR.window.create.external_graphics_context"
#define VYR_PROP_WINDOW_CREATE_CONSTRAIN_POPUP "VYR.window.create.constrain_popup"
#define VYR_PROP_WINDOW_CREATE_MORPHOS_MENU "VYR.window.create.morphos.menu" /* true unless set: a menu strip */
#define VYR_PROP_WINDOW_CREATE_MORPHOS_WINDOW "morphos.window" /* an open Intuition window: yours to close, later */

/* Found in VYR_GetWindowProperties. */
#define VYR_PROP_WINDOW_HDR_ENABLED "VYR.window.HDR_enabled"
#define VYR_PROP_WINDOW_SDR_WHITE_LEVEL "VYR.window.SDR_white_level"
#define VYR_PROP_WINDOW_HDR_HEADROOM "VYR.window.HDR_headroom"
#define VYR_PROP_WINDOW_MORPHOS_WINDOW "VYR.window.morphos.window"
#define VYR_PROP_WINDOW_SHAPE "VYR.window.shape"

/* A new window, or NULL with an error. Starts video if need be. Destroy the window with VYR_DestroyWindow. */
VYR_Window *VYR_CreateWindow(const char *title, int w, int h, VYR_WindowFlags flags);
VYR_Window *VYR_CreateWindowWithProperties(VYR_PropertiesID properties);

/* A tooltip or a menu, placed relative to its parent. NULL with an error, and always so on MorphOS, which has none. */
VYR_Window *VYR_CreatePopupWindow(VYR_Window *parent, int offset_x, int offset_y, int w, int h, VYR_WindowFlags flags);

/* Destroys a window with its children and its surface. Its renderer still needs VYR_DestroyRenderer. */
void VYR_DestroyWindow(VYR_Window *window);

/* All windows, then NULL, in an array to free with VYR_FreeMemory; count may be NULL. NULL with an error. */
VYR_Window **VYR_GetWindows(int *count);

/* These give 0 or NULL with an error for what is no window. A hidden window has the flags that it will be shown
   with. */
VYR_WindowID VYR_GetWindowID(VYR_Window *window);
VYR_Window *VYR_GetWindowFromID(VYR_WindowID id);
VYR_Window *VYR_GetWindowParent(VYR_Window *window);
VYR_PropertiesID VYR_GetWindowProperties(VYR_Window *window);
VYR_WindowFlags VYR_GetWindowFlags(VYR_Window *window);
VYR_DisplayID VYR_GetDisplayForWindow(VYR_Window *window);

/* Title and icon are copied. The title is UTF-8 and belongs to the window; it is never NULL. MorphOS shows no icons of
   windows: setting one gives false there. */
bool VYR_SetWindowTitle(VYR_Window *window, const char *title);
const char *VYR_GetWindowTitle(VYR_Window *window);
bool VYR_SetWindowIcon(VYR_Window *window, VYR_Surface *icon);
void *VYR_GetWindowICCProfile(VYR_Window *window, size_t *size);

/* Requests: the window system grants them as it can, and an event tells what came of it. All return false with an
   error. Limits of 0 are none. Getters write to outputs that are not NULL. */
bool VYR_SetWindowPosition(VYR_Window *window, int x, int y);
bool VYR_GetWindowPosition(VYR_Window *window, int *x, int *y);
bool VYR_SetWindowSize(VYR_Window *window, int w, int h);
bool VYR_GetWindowSize(VYR_Window *window, int *w, int *h);
bool VYR_SetWindowMinimumSize(VYR_Window *window, int min_w, int min_h);
bool VYR_GetWindowMinimumSize(VYR_Window *window, int *w, int *h);
bool VYR_SetWindowMaximumSize(VYR_Window *window, int max_w, int max_h);
bool VYR_GetWindowMaximumSize(VYR_Window *window, int *w, int *h);
bool VYR_SetWindowAspectRatio(VYR_Window *window, float min_aspect, float max_aspect);
bool VYR_GetWindowAspectRatio(VYR_Window *window, float *min_aspect, float *max_aspect);
bool VYR_GetWindowBordersSize(VYR_Window *window, int *top, int *left, int *bottom, int *right);

/* The part that nothing covers; the size in pixels, where a display has more of them than points. */
bool VYR_GetWindowSafeArea(VYR_Window *window, VYR_Rect *rect);
bool VYR_GetWindowSizeInPixels(VYR_Window *window, int *w, int *h);
float VYR_GetWindowPixelDensity(VYR_Window *window);
float VYR_GetWindowDisplayScale(VYR_Window *window);
VYR_PixelFormat VYR_GetWindowPixelFormat(VYR_Window *window);

/* False with an error. What is asked of a hidden window happens when it is shown. One that is minimized stays so when
   it is shown: VYR_RestoreWindow brings it back. */
bool VYR_ShowWindow(VYR_Window *window);
bool VYR_HideWindow(VYR_Window *window);
bool VYR_RaiseWindow(VYR_Window *window);
bool VYR_MaximizeWindow(VYR_Window *window);
bool VYR_MinimizeWindow(VYR_Window *window);
bool VYR_RestoreWindow(VYR_Window *window);
bool VYR_SetWindowFullscreen(VYR_Window *window, bool fullscreen);

/* The display's mode for full screen, one of VYR_GetFullscreenDisplayModes; NULL changes nothing. Without one, or when
   the getter says NULL, the window fills the desktop. */
bool VYR_SetWindowFullscreenMode(VYR_Window *window, const VYR_DisplayMode *mode);
const VYR_DisplayMode *VYR_GetWindowFullscreenMode(VYR_Window *window);

/* Waits until requests so far have come to their end. */
bool VYR_SyncWindow(VYR_Window *window);

/* Look and behaviour. False, or -1 for a number, with an error. Opacity and progress go from 0 to 1. */
bool VYR_SetWindowBordered(VYR_Window *window, bool bordered);
bool VYR_SetWindowResizable(VYR_Window *window, bool resizable);
bool VYR_SetWindowAlwaysOnTop(VYR_Window *window, bool on_top);
bool VYR_SetWindowOpacity(VYR_Window *window, float opacity);
float VYR_GetWindowOpacity(VYR_Window *window);
bool VYR_SetWindowParent(VYR_Window *window, VYR_Window *parent);
bool VYR_SetWindowModal(VYR_Window *window, bool modal);
bool VYR_SetWindowFocusable(VYR_Window *window, bool focusable);
bool VYR_SetWindowDriverOption(VYR_Window *window, bool on); /* for other systems: it changes nothing here */
/* Only for VYR_WINDOW_TRANSPARENT: what a renderer shows is seen where the shape has alpha. NULL: all of it. */
bool VYR_SetWindowShape(VYR_Window *window, VYR_Surface *shape);
bool VYR_FlashWindow(VYR_Window *window, VYR_FlashOperation operation);
bool VYR_SetWindowProgressState(VYR_Window *window, VYR_ProgressState state);
VYR_ProgressState VYR_GetWindowProgressState(VYR_Window *window);
bool VYR_SetWindowProgressValue(VYR_Window *window, float value);
float VYR_GetWindowProgressValue(VYR_Window *window);

/* Keeps the keyboard, or the mouse, to a window or to a part of it (NULL: all of it). */
bool VYR_SetWindowKeyboardGrab(VYR_Window *window, bool grabbed);
bool VYR_GetWindowKeyboardGrab(VYR_Window *window);
bool VYR_SetWindowMouseGrab(VYR_Window *window, bool grabbed);
bool VYR_GetWindowMouseGrab(VYR_Window *window);
VYR_Window *VYR_GetGrabbedWindow(void);
bool VYR_SetWindowMouseRect(VYR_Window *window, const VYR_Rect *rect);
const VYR_Rect *VYR_GetWindowMouseRect(VYR_Window *window);

/* Hides the pointer and reports only how far the mouse moved. The window keeps the focus meanwhile: no event tells when
   the user goes on in another program. */
bool VYR_SetWindowRelativeMouseMode(VYR_Window *window, bool enabled);
bool VYR_GetWindowRelativeMouseMode(VYR_Window *window);

/* What the mouse does at a point of the window; 0: what it does everywhere. */
typedef int (*VYR_HitTest)(VYR_Window *window, const VYR_Point *area, void *data);

/* Lets the application decide that (NULL: no more); false with an error. */
bool VYR_SetWindowHitTest(VYR_Window *window, VYR_HitTest callback, void *data);
bool VYR_RequestWindowPointAction(VYR_Window *window, int x, int y);

/* The window's pixels: draw into the surface, then update the window. The library keeps the surface; after a change of
   size, ask for it again. Not together with a renderer. */
VYR_Surface *VYR_GetWindowSurface(VYR_Window *window);
bool VYR_WindowHasSurface(VYR_Window *window);
bool VYR_UpdateWindowSurface(VYR_Window *window);
bool VYR_UpdateWindowSurfaceRects(VYR_Window *window, const VYR_Rect *rects, int count);
bool VYR_DestroyWindowSurface(VYR_Window *window);
bool VYR_SetWindowSurfaceVSync(VYR_Window *window, int vsync);
bool VYR_GetWindowSurfaceVSync(VYR_Window *window, int *vsync);

#ifdef __cplusplus
}
#endif
#endif
