// A video device with windows, and what they and the input devices made of the reports that a test sends.
#pragma once
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <string>
#include <vector>

#include "events/events_p.h"
#include "events/keyboard_p.h"
#include "events/mouse_p.h"
#include "events/pen_p.h"
#include "events/touch_p.h"
#include "events/window_ref_p.h"
#include "video/video_p.h"

class Screen : public testing::Test {
 protected:
  void SetUp() override {
    VYR_SetHint("VYR_VIDEO_DRIVER", "dummy");
    ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
    VYR_SetModState(0);
    Take();
  }
  void TearDown() override {
    VYR_ResetHints();
    VYR_Quit();
  }

  static VYR_VideoDevice *Device() { return VYR_GetVideoDevice(); }
  static VYR_Mouse *Mouse() { return VYR_GetMouse(); }

  // A visible window without focus; the events of its creation are gone.
  static VYR_Window *Open(int w = 640, int h = 480) {
    VYR_Window *window = VYR_CreateWindow("", w, h, 0);
    VYR_SetKeyboardFocus(nullptr);
    VYR_SetMouseFocus(nullptr);
    Take();
    return window;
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
