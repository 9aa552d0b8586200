// The keyboard as drivers and the video core see it. The thread that pumps the video driver.
#pragma once
#include <vyr3/keyboard.h>

#include "keymap_p.h"

bool VYR_InitKeyboard();
void VYR_QuitKeyboard();

// name may be null. Removing an id that isn't there does nothing.
void VYR_AddKeyboard(VYR_KeyboardID id, const char *name);
void VYR_RemoveKeyboard(VYR_KeyboardID id);

// Sends the focus events; null: no window has it. False with an error for a window that can't have it.
bool VYR_SetKeyboardFocus(VYR_Window *window);

// A key changed. timestamp 0: now; keyboard 0: unknown; raw: the platform's own code. True when an event was queued.
bool VYR_SendKeyboardKey(uint64_t timestamp, VYR_KeyboardID keyboard, int raw, uint32_t scancode, bool down);
bool VYR_SendKeyboardKeyAndKeycode(uint64_t timestamp, VYR_KeyboardID keyboard, int raw, uint32_t scancode,
                                   uint32_t keycode, bool down);  // also teaches the keymap
bool VYR_SendKeyboardKeyIgnoreModifiers(uint64_t timestamp, VYR_KeyboardID keyboard, int raw, uint32_t scancode,
                                        bool down);
bool VYR_SendKeyboardKeyAutoRelease(uint64_t timestamp, uint32_t scancode);  // goes up with the next pump
bool VYR_SendKeyboardUnicodeKey(uint64_t timestamp, uint32_t character);

// For the focus window, when its text input is active.
void VYR_SendKeyboardText(const char *text);
void VYR_SendEditingText(const char *text, int start, int length);
void VYR_SendEditingTextCandidates(const char *const *candidates, int count, int selected, bool horizontal);

void VYR_ToggleModState(uint16_t bits, bool on);
bool VYR_HardwareKeyboardKeyPressed();
void UpdateKeyboard();  // once in each pump
