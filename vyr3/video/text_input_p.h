// What drivers need to know of text input, and what they report. The video thread.
#pragma once
#include <vyr3/text_input.h>

// The settings of a text input; properties may be 0.
int VYR_GetTextInputType(VYR_PropertiesID properties);
int VYR_GetTextInputCapitalization(VYR_PropertiesID properties);
bool VYR_GetTextInputAutocorrect(VYR_PropertiesID properties);
bool VYR_GetTextInputMultiline(VYR_PropertiesID properties);

void VYR_SendScreenKeyboardShown();
void VYR_SendScreenKeyboardHidden();
