// Text input's part of VYR_VideoDevice, what drivers need to know, and what they report. The video thread.
#pragma once
#include <vyr3/text_input.h>

#include "defaults_p.h"

struct VYR_VideoDevice;

struct VideoTextInput {
  bool (*start_text_input)(VYR_VideoDevice *device, VYR_Window *window, VYR_PropertiesID properties) = kSucceed;
  bool (*stop_text_input)(VYR_VideoDevice *device, VYR_Window *window) = kSucceed;
  bool (*update_text_input_area)(VYR_VideoDevice *device, VYR_Window *window) = kSucceed;
  bool (*text_input_request)(VYR_VideoDevice *device, VYR_Window *window) = kSucceed;
  bool (*has_screen_keyboard_support)(VYR_VideoDevice *device) = kDecline;
  void (*show_screen_keyboard)(VYR_VideoDevice *device, VYR_Window *window, VYR_PropertiesID properties) = kDoNothing;
  void (*hide_screen_keyboard)(VYR_VideoDevice *device, VYR_Window *window) = kDoNothing;
  void (*update_text_input_properties)(VYR_VideoDevice *device, VYR_Window *window,
                                       VYR_PropertiesID properties) = kDoNothing;

  bool screen_keyboard_shown;
};

// The settings of a text input; properties may be 0.
int VYR_GetTextInputType(VYR_PropertiesID properties);
int VYR_GetTextInputCapitalization(VYR_PropertiesID properties);
bool VYR_GetTextInputAutocorrect(VYR_PropertiesID properties);
bool VYR_GetTextInputMultiline(VYR_PropertiesID properties);

void VYR_SendScreenKeyboardShown();
void VYR_SendScreenKeyboardHidden();
