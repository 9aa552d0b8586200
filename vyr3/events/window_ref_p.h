// A window that may go at any moment: watchers of events run in the middle of the senders, and do what they like. The
// thread that pumps the video driver.
#pragma once
#include "video/video_p.h"

// The window with this id, or null without an error.
inline VYR_Window *FindWindow(VYR_WindowID id) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  VYR_Window *window = device ? device->windows : nullptr;
  while (window && window->id != id) window = window->next;
  return window;
}

class WindowRef {
 public:
  explicit WindowRef(const VYR_Window *window) : id_(window ? window->id : 0) {}
  VYR_Window *Get() const { return id_ ? FindWindow(id_) : nullptr; }
  VYR_WindowID ID() const { return id_; }
  bool Gone() const { return id_ && !FindWindow(id_); }  // there was one, and it was destroyed

 private:
  VYR_WindowID id_;
};
