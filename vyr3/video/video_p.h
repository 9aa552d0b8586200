// The video device with its driver's operations, displays and windows, as the video room sees them.
// They belong to the thread that started video; only what is marked atomic may be touched elsewhere.
#pragma once
#include <vyr3/display.h>
#include <vyr3/memory.h>
#include <vyr3/messagebox.h>
#include <vyr3/thread.h>
#include <vyr3/window.h>

#include <new>

#include "base/errors.h"
#include "clipboard_p.h"
#include "graphics_p.h"
#include "text_input_p.h"

struct VYR_VideoDevice;
struct VYR_VideoDisplay;
struct VYR_Renderer;

// What a driver is asked to do about full screen, and what came of it.
enum FullscreenOperation { kLeaveFullscreen, kEnterFullscreen, kUpdateFullscreen };
enum FullscreenResult { kFullscreenFailed, kFullscreenDone, kFullscreenPending };

struct VYR_VideoDisplay {
  VYR_DisplayID id;
  char *name;
  int max_fullscreen_modes, num_fullscreen_modes;
  VYR_DisplayMode *fullscreen_modes;  // best first
  VYR_DisplayMode desktop_mode;
  const VYR_DisplayMode *current_mode;  // desktop_mode or one of fullscreen_modes
  VYR_DisplayOrientation natural_orientation, current_orientation;
  float content_scale, sdr_white_level, hdr_headroom;
  bool fullscreen_active;
  VYR_Window *fullscreen_window;
  VYR_VideoDevice *device;
  VYR_PropertiesID props;
  void *driver_data;  // freed with the display
};

using VYR_HitTest = int (*)(VYR_Window *window, const VYR_Point *area, void *data);

struct VYR_Window {
  VYR_WindowID id;
  char *title;
  VYR_Surface *icon;
  int x, y, w, h;  // as last reported by the driver
  int min_w, min_h, max_w, max_h;
  float min_aspect, max_aspect;
  int last_pixel_w, last_pixel_h;
  VYR_WindowFlags flags;
  VYR_WindowFlags pending_flags;  // for when a hidden window is shown
  float display_scale;
  bool external_graphics_context, fullscreen_exclusive;
  VYR_DisplayID last_fullscreen_exclusive_display, last_display_id, pending_displayID;
  VYR_Rect windowed, floating, pending;
  bool undefined_x, undefined_y;
  VYR_DisplayMode requested_fullscreen_mode, current_fullscreen_mode;
  float sdr_white_level, hdr_headroom, opacity;
  VYR_Surface *surface;
  bool surface_valid, surface_begun;  // begun: it is being made, or destroyed
  bool is_hiding, restore_on_show, last_position_pending, last_size_pending, update_fullscreen_on_display_changed;
  bool constrain_popup, is_destroying, drop_begun;
  bool in_background;  // it is minimized because the whole application is
  int safe_inset_left, safe_inset_right, safe_inset_top, safe_inset_bottom;
  VYR_Rect safe_rect;
  VYR_PropertiesID text_input_props;
  bool text_input_active;
  VYR_Rect text_input_rect;
  int text_input_cursor;
  VYR_Rect mouse_rect;
  VYR_HitTest hit_test;
  void *hit_test_data;
  VYR_ProgressState progress_state;
  float progress_value;
  VYR_PropertiesID props;
  int renderer_count;
  VYR_Renderer **renderers;
  void *driver_data;
  VYR_Window *prev, *next;  // all windows, newest first
  VYR_Window *parent;
  VYR_Window *first_child, *prev_sibling, *next_sibling;
};

// How the pixels of a window's surface are kept, and come to the screen.
struct FramebufferOperations {
  bool (*create)(VYR_VideoDevice *device, VYR_Window *window, VYR_PixelFormat *format, void **pixels, int *pitch);
  bool (*update)(VYR_VideoDevice *device, VYR_Window *window, const VYR_Rect *rects, int count);
  void (*destroy)(VYR_VideoDevice *device, VYR_Window *window);
  bool (*set_vsync)(VYR_VideoDevice *device, VYR_Window *window, int vsync) = kUnsupported;
  bool (*get_vsync)(VYR_VideoDevice *device, VYR_Window *window, int *vsync) = kUnsupported;
};

// A driver fills in what it can do. For the rest there are defaults; where it stays null, its caller has another way.
struct VYR_VideoDevice : VideoOpenGL, VideoVulkan, VideoMetal, VideoClipboard, VideoTextInput {
  const char *name;
  bool (*video_init)(VYR_VideoDevice *device);
  void (*video_quit)(VYR_VideoDevice *device);
  bool (*get_display_bounds)(VYR_VideoDevice *device, VYR_VideoDisplay *display, VYR_Rect *rect) = kDecline;
  bool (*get_display_usable_bounds)(VYR_VideoDevice *device, VYR_VideoDisplay *display, VYR_Rect *rect) = kDecline;
  void (*get_display_modes)(VYR_VideoDevice *device, VYR_VideoDisplay *display) = kDoNothing;
  bool (*set_display_mode)(VYR_VideoDevice *device, VYR_VideoDisplay *display, VYR_DisplayMode *mode) = kSucceed;
  bool (*create_window)(VYR_VideoDevice *device, VYR_Window *window, VYR_PropertiesID properties);
  void (*set_window_title)(VYR_VideoDevice *device, VYR_Window *window) = kDoNothing;
  bool (*set_window_icon)(VYR_VideoDevice *device, VYR_Window *window, VYR_Surface *icon) = kUnsupported;
  bool (*set_window_position)(VYR_VideoDevice *device, VYR_Window *window) = kUnsupported;
  void (*set_window_size)(VYR_VideoDevice *device, VYR_Window *window);
  void (*set_window_minimum_size)(VYR_VideoDevice *device, VYR_Window *window) = kDoNothing;
  void (*set_window_maximum_size)(VYR_VideoDevice *device, VYR_Window *window) = kDoNothing;
  void (*set_window_aspect_ratio)(VYR_VideoDevice *device, VYR_Window *window) = kDoNothing;
  bool (*get_window_borders_size)(VYR_VideoDevice *device, VYR_Window *window, int *top, int *left, int *bottom,
                                  int *right) = kUnsupported;
  bool (*set_window_opacity)(VYR_VideoDevice *device, VYR_Window *window, float opacity) = kUnsupported;
  bool (*set_window_parent)(VYR_VideoDevice *device, VYR_Window *window, VYR_Window *parent);
  bool (*set_window_modal)(VYR_VideoDevice *device, VYR_Window *window, bool modal);
  void (*show_window)(VYR_VideoDevice *device, VYR_Window *window);
  void (*hide_window)(VYR_VideoDevice *device, VYR_Window *window);
  void (*raise_window)(VYR_VideoDevice *device, VYR_Window *window) = kDoNothing;
  void (*maximize_window)(VYR_VideoDevice *device, VYR_Window *window);
  void (*minimize_window)(VYR_VideoDevice *device, VYR_Window *window);
  void (*restore_window)(VYR_VideoDevice *device, VYR_Window *window);
  void (*set_window_bordered)(VYR_VideoDevice *device, VYR_Window *window, bool bordered);
  void (*set_window_resizable)(VYR_VideoDevice *device, VYR_Window *window, bool resizable);
  void (*set_window_always_on_top)(VYR_VideoDevice *device, VYR_Window *window, bool on_top);
  FullscreenResult (*set_window_fullscreen)(VYR_VideoDevice *device, VYR_Window *window, VYR_VideoDisplay *display,
                                            FullscreenOperation operation);
  VYR_DisplayID (*get_display_for_window)(VYR_VideoDevice *device, VYR_Window *window);
  bool (*set_window_mouse_rect)(VYR_VideoDevice *device, VYR_Window *window);
  bool (*set_window_mouse_grab)(VYR_VideoDevice *device, VYR_Window *window, bool grabbed) = kSucceed;
  bool (*set_window_keyboard_grab)(VYR_VideoDevice *device, VYR_Window *window, bool grabbed) = kSucceed;
  void (*destroy_window)(VYR_VideoDevice *device, VYR_Window *window) = kDoNothing;
  const FramebufferOperations *framebuffer;  // the driver's, until the first window chooses
  bool (*update_window_shape)(VYR_VideoDevice *device, VYR_Window *window, VYR_Surface *shape) = kSucceed;
  bool (*flash_window)(VYR_VideoDevice *device, VYR_Window *window, VYR_FlashOperation operation) = kUnsupported;
  bool (*set_window_focusable)(VYR_VideoDevice *device, VYR_Window *window, bool focusable);
  bool (*set_window_driver_option)(VYR_VideoDevice *device, VYR_Window *window, bool on);
  bool (*sync_window)(VYR_VideoDevice *device, VYR_Window *window);
  bool (*reconfigure_window)(VYR_VideoDevice *device, VYR_Window *window, VYR_WindowFlags flags);
  int (*wait_event_timeout)(VYR_VideoDevice *device, int64_t timeout);
  void (*send_wakeup_event)(VYR_VideoDevice *device, VYR_Window *window);
  void (*pump_events)(VYR_VideoDevice *device);
  bool (*suspend_screen_saver)(VYR_VideoDevice *device) = kUnsupported;
  bool (*show_message_box)(VYR_VideoDevice *device, const VYR_MessageBoxData *data, int *button);
  bool (*set_window_hit_test)(VYR_Window *window, bool enabled);
  void (*window_point_action)(VYR_Window *window, int x, int y);

  VYR_ThreadID thread_id;
  bool framebuffer_chosen, is_dummy, suspend_screensaver;
  VYR_Window *wakeup_window;  // atomic
  int num_displays;
  VYR_VideoDisplay **displays;
  VYR_Rect desktop_area;
  VYR_Window *windows;
  VYR_Window *grabbed_window;
  VYR_WindowID background_focus_window_id;
  bool setting_display_mode;
  uint32_t quirks;
  int system_theme;
  bool quitting;
  void *driver_data;
  void (*free_device)(VYR_VideoDevice *device);
};

// A device with all defaults, or null with an error. Free it with VYR_FreeMemory.
inline VYR_VideoDevice *AllocateVideoDevice() {
  void *memory = VYR_AllocateMemory(sizeof(VYR_VideoDevice));
  return memory ? new (memory) VYR_VideoDevice() : nullptr;
}

// Driver behaviour, in VYR_VideoDevice::quirks. No driver sets any of them yet.
enum : uint32_t {
  kQuirkEmulatedModes = 0x1,
  kQuirkPopupWindows = 0x2,
  kQuirkReportsFullscreenGeometry = 0x4,
  kQuirkAlwaysFullscreen = 0x8,
  kQuirkNoDisplayRecheck = 0x10,
  kQuirkNoWindowHDR = 0x20,
};

struct VYR_VideoBootstrap {
  const char *name, *desc;
  VYR_VideoDevice *(*create)();                                           // null when this driver cannot run
  bool (*show_message_box)(const VYR_MessageBoxData *data, int *button);  // works without a device; may be null
  bool is_hidden;
};
extern const VYR_VideoBootstrap kMorphOSVideo, kDummyVideo;

// The running device, or null.
VYR_VideoDevice *VYR_GetVideoDevice();
bool VYR_VideoInit(const char *driver);
void VYR_VideoQuit();
inline bool VideoNotStarted() { return VYR_SetError("Video subsystem has not been initialized"); }

// The check at the start of every window function; false with an error.
bool CheckWindow(VYR_Window *window);

// For the event senders, after a window's record was brought up to date, or a display has come or moved.
void VYR_OnWindowEvent(VYR_Window *window, uint32_t type);
void VYR_OnDisplayEvent(uint32_t type);

void VYR_OnWindowResized(VYR_Window *window);  // brings in line what depends on its size
void VYR_CheckWindowPixelSizeChanged(VYR_Window *window);
void VYR_UpdateWindowGrab(VYR_Window *window);
int VYR_IsShowingMessageBox();  // how many are shown

// What the menu of a window can do elsewhere in the library. library/subsystems.cpp fills it in.
struct MenuActions {
  void (*mute_sound)(bool muted);
};
extern const MenuActions kMenuActions;

// The renderers that draw into a window, for its end.
bool VYR_AddWindowRenderer(VYR_Window *window, VYR_Renderer *renderer);
void VYR_RemoveWindowRenderer(VYR_Window *window, VYR_Renderer *renderer);
