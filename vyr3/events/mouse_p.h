// The mouse, its cursors and its modes, as drivers and the video core see them. The thread that pumps the video driver.
#pragma once
#include <vyr3/cursor.h>
#include <vyr3/events.h>
#include <vyr3/mouse.h>
#include <vyr3/touch.h>

struct VYR_CursorAnimation;

struct VYR_Cursor {
  VYR_CursorAnimation *animation;  // of cursors that the library animates itself
  void *driver_data;
  VYR_Cursor *next;
};

struct VYR_MouseClickState {
  uint64_t time;  // of the last press, in milliseconds
  double click_motion_x, click_motion_y;
  uint8_t count;
};

struct VYR_MouseSource {
  VYR_MouseID id;
  uint32_t buttons;  // bit (button - 1) is set while it is down
  int num_clicks;
  VYR_MouseClickState *clicks;  // by button number
};

struct VYR_Mouse {
  // The driver fills these in; any may be null.
  VYR_Cursor *(*create_cursor)(VYR_Surface *surface, int hot_x, int hot_y);
  VYR_Cursor *(*create_animated_cursor)(VYR_CursorFrameInfo *frames, int frame_count, int hot_x, int hot_y);
  VYR_Cursor *(*create_system_cursor)(VYR_SystemCursor id);
  bool (*show_cursor)(VYR_Cursor *cursor);  // null hides it
  void (*move_cursor)(VYR_Cursor *cursor);
  void (*free_cursor)(VYR_Cursor *cursor);
  bool (*warp_mouse)(VYR_Window *window, float x, float y);
  bool (*warp_mouse_global)(float x, float y);
  bool (*set_relative_mouse_mode)(bool enabled);
  bool (*capture_mouse)(VYR_Window *window);
  uint32_t (*get_global_mouse_state)(float *x, float *y);
  VYR_MouseTransform apply_system_scale;
  void *system_scale_data;

  VYR_MouseTransform input_transform;  // the application's
  void *input_transform_data;

  uint8_t integer_mode;  // 1: whole steps of motion, 2: of the wheel
  float residual_motion_x, residual_motion_y;
  VYR_Window *focus;
  float x, y;            // in the focus window
  float x_accu, y_accu;  // since the last VYR_GetRelativeMouseState
  float last_x, last_y;
  float residual_scroll_x, residual_scroll_y;
  double click_motion_x, click_motion_y;
  bool has_position;
  bool relative_mode, relative_warp_motion, relative_mode_hides_cursor, relative_mode_center;
  bool warp_emulation_allowed, warp_emulation_active, warp_emulation_disabled;
  uint64_t last_center_warp_ns;
  bool normal_speed_scaled, relative_speed_scaled;
  float normal_speed_scale, relative_speed_scale;
  bool relative_system_scale;
  uint32_t double_click_time;
  int double_click_radius;
  bool touch_mouse_events, mouse_touch_events, pen_mouse_events, pen_touch_events;
  bool mouse_touch_device_added, pen_touch_device_added;
  bool auto_capture, capture_requested;
  VYR_Window *capture_window;
  int num_sources;
  VYR_MouseSource *sources;
  VYR_Cursor *cursors, *default_cursor, *current_cursor;
  bool cursor_visible;
  void *driverdata;  // freed at the end
};

bool VYR_InitMouse();
void VYR_QuitMouse();
VYR_Mouse *VYR_GetMouse();  // never null

// At once on the thread that started video, or while it starts; from elsewhere when the main thread pumps next.
void RunOnVideoThread(VYR_MainThreadCallback callback, void *userdata);

void VYR_AddMouse(VYR_MouseID id, const char *name);  // name may be null
void VYR_RemoveMouse(VYR_MouseID id);
void VYR_SetMouseFocus(VYR_Window *window);
bool VYR_UpdateMouseFocus(VYR_Window *window, bool send_motion, float x, float y);  // whether the point is inside
bool VYR_MousePositionInWindow(VYR_Window *window, float x, float y);
void VYR_ConstrainMousePosition(VYR_Window *window, float *x, float *y);

// What the mouse did. timestamp 0: now; window null: none. Positions are those in the window, relative ones steps.
void VYR_SendMouseMotion(uint64_t timestamp, VYR_Window *window, VYR_MouseID mouse, bool relative, float x, float y);
void VYR_SendMouseMotionInternal(uint64_t timestamp, VYR_Window *window, VYR_MouseID mouse, bool relative, float x,
                                 float y);
void VYR_SendMouseWarp(uint64_t timestamp, VYR_Window *window, VYR_MouseID mouse, float x, float y);
void VYR_SendMouseButton(uint64_t timestamp, VYR_Window *window, VYR_MouseID mouse, uint8_t button, bool down);
void VYR_SendMouseButtonClicks(uint64_t timestamp, VYR_Window *window, VYR_MouseID mouse, uint8_t button, bool down,
                               int clicks);
void VYR_SendMouseWheel(uint64_t timestamp, VYR_Window *window, VYR_MouseID mouse, float x, float y,
                        uint32_t direction);

// Relative mode, warps and capture.
bool VYR_MouseRelativeModeEnabled();
bool VYR_SetRelativeMouseMode(bool enabled);
bool VYR_UpdateRelativeMouseMode();  // as the focus window wants it
void VYR_DisableMouseWarpEmulation();
void VYR_PerformWarpMouseInWindow(VYR_Window *window, bool ignore_relative_mode, float x, float y);
bool VYR_UpdateMouseCapture(bool force_release);

// Cursors.
void VYR_SetDefaultCursor(VYR_Cursor *cursor);  // takes it, and frees the former one
void VYR_EnsureDefaultCursor();
void VYR_RedrawCursor();
void VYR_UpdateCursorAnimation();
int64_t TimeToNextCursorFrame();  // in nanoseconds; below 0: there is none
void VYR_DestroyAllCursors();
