// A video device with windows, and what they and the input devices made of the reports that a test sends.
#pragma once
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <memory>
#include <string>
#include <vector>

#include "core/objects.h"
#include "events/events_p.h"
#include "events/keyboard_p.h"
#include "events/mouse_p.h"
#include "events/pen_p.h"
#include "events/touch_p.h"
#include "events/window_ref_p.h"
#include "video/video_p.h"

extern VYR_VideoDevice *stand_in_device;  // until the video core stands

class Screen : public testing::Test {
 protected:
  void SetUp() override {
    VYR_SetHint("VYR_VIDEO_DRIVER", "dummy");
    if (!VYR_Init(VYR_INIT_VIDEO)) {
      ASSERT_TRUE(VYR_Init(VYR_INIT_EVENTS));
      stand_in_device = new VYR_VideoDevice();
      VYR_InitKeyboard();
      VYR_InitMouse();
      VYR_InitTouch();
      VYR_InitPen();
    }
    VYR_SetModState(0);
    Take();
  }
  void TearDown() override {
    if (stand_in_device) {
      VYR_QuitTouch();
      VYR_QuitMouse();
      VYR_QuitKeyboard();
      while (stand_in_device->windows) Destroy(stand_in_device->windows);
      VYR_QuitPen();
      delete std::exchange(stand_in_device, nullptr);
    }
    VYR_ResetHints();
    VYR_Quit();
  }

  static VYR_VideoDevice *Device() { return VYR_GetVideoDevice(); }
  static VYR_Mouse *Mouse() { return VYR_GetMouse(); }

  // A visible window; the events of its creation are gone.
  static VYR_Window *Open(int w = 640, int h = 480) {
    if (!stand_in_device) {
      VYR_Window *window = VYR_CreateWindow("", w, h, 0);
      Take(VYR_EVENT_WINDOW_SHOWN, VYR_EVENT_WINDOW_HDR_STATE_CHANGED);
      return window;
    }
    auto *window = new VYR_Window();
    window->id = VYR_GetNextObjectID();
    window->w = w;
    window->h = h;
    window->next = stand_in_device->windows;
    stand_in_device->windows = window;
    VYR_SetObjectValid(window, VYR_OBJECT_WINDOW, true);
    return window;
  }
  static void Destroy(VYR_Window *window) {
    if (!stand_in_device) return VYR_DestroyWindow(window);
    window->is_destroying = true;
    VYR_SendWindowEvent(window, VYR_EVENT_WINDOW_DESTROYED, 0, 0);
    if (VYR_GetKeyboardFocus() == window) VYR_SetKeyboardFocus(nullptr);
    if (window->flags & VYR_WINDOW_MOUSE_CAPTURE) VYR_UpdateMouseCapture(true);
    if (VYR_GetMouseFocus() == window) VYR_SetMouseFocus(nullptr);
    VYR_Window **link = &stand_in_device->windows;
    while (*link != window) link = &(*link)->next;
    *link = window->next;
    VYR_SetObjectValid(window, VYR_OBJECT_WINDOW, false);
    delete window;
  }

  // All queued events of some types, which are taken.
  static std::vector<VYR_Event> Take(uint32_t min_type = VYR_EVENT_QUIT,
                                     uint32_t max_type = VYR_EVENT_RENDER_DEVICE_LOST) {
    std::vector<VYR_Event> events;
    VYR_Event event;
    while (VYR_PeepEvents(&event, 1, VYR_GET_EVENTS, min_type, max_type) == 1) events.push_back(event);
    return events;
  }
  using Types = std::vector<uint32_t>;
  static Types TakeTypes(uint32_t min_type = VYR_EVENT_QUIT, uint32_t max_type = VYR_EVENT_RENDER_DEVICE_LOST) {
    Types types;
    for (const VYR_Event &event : Take(min_type, max_type)) types.push_back(event.type);
    return types;
  }
};
