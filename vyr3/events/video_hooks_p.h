// What the events room asks of the video core, which stands on it. video/window_reports.cpp fills the table in.
#pragma once
#include <vyr3/window.h>

struct VideoHooks {
  // After a window's record was brought up to date, or a display has come or moved.
  void (*on_window_event)(VYR_Window *window, uint32_t type);
  void (*on_display_event)(uint32_t type);

  void (*check_pixel_size)(VYR_Window *window);
  void (*update_grab)(VYR_Window *window);
  bool (*minimize_window)(VYR_Window *window);
  int (*message_boxes)();  // how many are shown
  bool (*has_trays)();
  void (*cancel_clipboard_data)(uint32_t sequence);  // 0: whatever is offered
  bool (*save_clipboard_mime_types)(const char *const *types, size_t count);
};
extern const VideoHooks kVideoHooks;
