// Keymaps: which keycode a key gives under which modifiers, and back. The thread that pumps the video driver.
#pragma once
#include <cstdint>

struct VYR_Keymap;

VYR_Keymap *VYR_CreateKeymap(bool automatic);  // null with an error; automatic: it goes when another one comes
void VYR_DestroyKeymap(VYR_Keymap *keymap);    // null is ignored
void VYR_SetKeymapEntry(VYR_Keymap *keymap, uint32_t scancode, uint16_t modstate, uint32_t keycode);

// A null keymap stands for the built-in table. *modstate takes the modifiers that the character needs.
uint32_t VYR_GetKeymapKeycode(const VYR_Keymap *keymap, uint32_t scancode, uint16_t modstate);
uint32_t VYR_GetKeymapScancode(const VYR_Keymap *keymap, uint32_t keycode, uint16_t *modstate);
uint32_t VYR_GetNextKeymapScancode(VYR_Keymap *keymap);  // 400 to 499, for characters that no key has

// The keymap stays the caller's: destroy it when another one is current, or at the end.
void VYR_SetKeymap(VYR_Keymap *keymap, bool send_event);
VYR_Keymap *VYR_GetCurrentKeymap(bool ignore_options);
void VYR_SetCurrentKeymapEntry(uint32_t scancode, uint16_t modstate, uint32_t keycode);
VYR_Keymap *GetOrMakeCurrentKeymap();  // an automatic one; null without memory
void ForgetAutomaticKeymap();
bool KeymapDigitsNeedShift(const VYR_Keymap *keymap);

// What the hint VYR_KEYCODE_OPTIONS asks for.
enum : uint32_t { kHideNumpad = 1, kFrenchNumbers = 2, kLatinLetters = 4 };
uint32_t KeycodeOptions();
