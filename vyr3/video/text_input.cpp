// Text input for windows, and the screen keyboard. The video thread.
#include "text_input_p.h"

#include <vyr3/events.h>
#include <vyr3/hints.h>
#include <vyr3/keyboard.h>
#include <vyr3/string.h>

#include "core/hints_p.h"
#include "events/events_p.h"
#include "video_p.h"

// Keeps the text input state of each window and passes changes on to the driver's functions in
// VYR_VideoDevice. Starting copies the caller's properties into the window, tells the driver and
// may ask for the screen keyboard; stopping ends the input and may ask to hide it. Whether that
// keyboard is up comes from the reports at the end, which set the flag that starting and stopping
// check. The getters supply defaults for properties that aren't set.
int VYR_GetTextInputType(VYR_PropertiesID properties) {
  return int(VYR_GetNumberProperty(properties, VYR_PROP_TEXTINPUT_TYPE, 0));
}
int VYR_GetTextInputCapitalization(VYR_PropertiesID properties) {
  int type = VYR_GetTextInputType(properties);
  // The default depends on the type: 0 gives 1, 1 gives 2, and any other type gives 0.
  return int(VYR_GetNumberProperty(properties, VYR_PROP_TEXTINPUT_CAPITALIZATION, type == 0 ? 1 : type == 1 ? 2 : 0));
}
bool VYR_GetTextInputAutocorrect(VYR_PropertiesID properties) {
  return VYR_GetBooleanProperty(properties, VYR_PROP_TEXTINPUT_AUTOCORRECT, true);
}
bool VYR_GetTextInputMultiline(VYR_PropertiesID properties) {
  bool return_hides = VYR_GetHintBoolean("VYR_RETURN_KEY_HIDES_IME", false);
  return VYR_GetBooleanProperty(properties, VYR_PROP_TEXTINPUT_MULTILINE, !return_hides);
}

// Whether the screen keyboard is wanted.
static bool VYR_GetScreenKeyboardHintState() {
  const char *hint = VYR_GetHint("VYR_ENABLE_SCREEN_KEYBOARD");
  // Unset or auto means the screen keyboard is wanted only when no other keyboard is there.
  if (!hint || !VYR_CompareStringsCaseless(hint, "auto")) return !VYR_HasKeyboard();
  return VYR_GetStringBoolean(hint, false);
}

static bool CopyInputProperties(VYR_Window *window, VYR_PropertiesID properties) {
  // The window owns its copy, separate from the caller's properties. The ID is cleared at once so
  // that no failure leaves a destroyed one behind.
  VYR_DestroyProperties(window->text_input_props);
  window->text_input_props = 0;
  if (!properties) return true;
  window->text_input_props = VYR_CreateProperties();
  return window->text_input_props && VYR_CopyProperties(properties, window->text_input_props);
}

bool VYR_StartTextInput(VYR_Window *window) { return VYR_StartTextInputWithProperties(window, 0); }

bool VYR_StartTextInputWithProperties(VYR_Window *window, VYR_PropertiesID properties) {
  if (!CheckWindow(window) || !CopyInputProperties(window, properties)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  // Runs on every start, so a second start can change the settings of an input already active.
  device->update_text_input_properties(device, window, properties);
  if (!device->screen_keyboard_shown && VYR_GetScreenKeyboardHintState())
    device->show_screen_keyboard(device, window, properties);
  if (window->text_input_active) return true;
  if (!device->start_text_input(device, window, properties)) return false;
  // Set only after the driver accepted; the assignment also gives the result true.
  return window->text_input_active = true;
}

bool VYR_StopTextInput(VYR_Window *window) {
  if (!CheckWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (window->text_input_active) device->stop_text_input(device, window);
  window->text_input_active = false;
  if (device->screen_keyboard_shown && VYR_GetScreenKeyboardHintState()) device->hide_screen_keyboard(device, window);
  return true;
}

bool VYR_TextInputActive(VYR_Window *window) { return CheckWindow(window) && window->text_input_active; }

bool VYR_SetTextInputArea(VYR_Window *window, const VYR_Rect *rect, int cursor) {
  if (!CheckWindow(window)) return false;
  // A null rectangle resets both, ignoring the cursor passed in. They are stored first because the
  // driver is handed only the window and has to find them there.
  window->text_input_rect = rect ? *rect : VYR_Rect();
  window->text_input_cursor = rect ? cursor : 0;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  return device->update_text_input_area(device, window);
}

bool VYR_GetTextInputArea(VYR_Window *window, VYR_Rect *rect, int *cursor) {
  if (!CheckWindow(window)) return false;
  if (rect) *rect = window->text_input_rect;
  if (cursor) *cursor = window->text_input_cursor;
  return true;
}

bool VYR_TextInputDriverRequest(VYR_Window *window) {
  if (!CheckWindow(window)) return false;
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  return device->text_input_request(device, window);
}

bool VYR_HasScreenKeyboardSupport() {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  return device && device->has_screen_keyboard_support(device);
}

bool VYR_ScreenKeyboardShown(VYR_Window *window) {
  // One flag serves the whole device, so each valid window gets the same answer.
  return CheckWindow(window) && VYR_GetVideoDevice()->screen_keyboard_shown;
}

static void SetScreenKeyboardShown(bool shown, uint32_t type) {
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  // Repeated reports are dropped: from hidden, the reports shown, shown, hidden send two events.
  // The flag changes before the event goes out, so a handler sees the new state.
  if (!device || device->screen_keyboard_shown == shown) return;
  device->screen_keyboard_shown = shown;
  VYR_SendAppEvent(type);
}
void VYR_SendScreenKeyboardShown() { SetScreenKeyboardShown(true, VYR_EVENT_SCREEN_KEYBOARD_SHOWN); }
void VYR_SendScreenKeyboardHidden() { SetScreenKeyboardShown(false, VYR_EVENT_SCREEN_KEYBOARD_HIDDEN); }
