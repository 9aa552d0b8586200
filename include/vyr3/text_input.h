/* Text input: while it is active for a window, its keys also give text, and an input method may help. */
#ifndef VYR_TEXT_INPUT_H
#define VYR_TEXT_INPUT_H
#include <stdbool.h>
#include <vyr3/properties.h>
#include <vyr3/rect.h>
#include <vyr3/window.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Keys for VYR_StartTextInputWithProperties. */
#define VYR_PROP_TEXTINPUT_TYPE "VYR.textinput.type"
#define VYR_PROP_TEXTINPUT_CAPITALIZATION "VYR.textinput.capitalization"
#define VYR_PROP_TEXTINPUT_AUTOCORRECT "VYR.textinput.autocorrect"
#define VYR_PROP_TEXTINPUT_MULTILINE "VYR.textinput.multiline"

/* False with an error. The properties are copied; they may be 0. */
bool VYR_StartTextInput(VYR_Window *window);
bool VYR_StartTextInputWithProperties(VYR_Window *window, VYR_PropertiesID properties);
bool VYR_StopTextInput(VYR_Window *window);
bool VYR_TextInputActive(VYR_Window *window);

/* Where the text is typed, so that the input method's windows leave it free: a part of the window (NULL: nowhere in
   particular), and the cursor's distance from its left edge. */
bool VYR_SetTextInputArea(VYR_Window *window, const VYR_Rect *rect, int cursor);
bool VYR_GetTextInputArea(VYR_Window *window, VYR_Rect *rect, int *cursor); /* outputs may be NULL */

/* Asks the driver for its own way to enter text; true when it has none. */
bool VYR_TextInputDriverRequest(VYR_Window *window);

bool VYR_HasScreenKeyboardSupport(void);
bool VYR_ScreenKeyboardShown(VYR_Window *window);

#ifdef __cplusplus
}
#endif
#endif
