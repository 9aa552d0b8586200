/* Keyboards: what is pressed, and what keys are called. On the thread that takes the events. */
#ifndef VYR_KEYBOARD_H
#define VYR_KEYBOARD_H
#include <stdbool.h>
#include <stdint.h>
#include <vyr3/keycode.h>
#include <vyr3/window.h>
#ifdef __cplusplus
extern "C" {
#endif

/* A keyboard; 0 is none in particular. */
typedef uint32_t VYR_KeyboardID;

/* Modifiers: bits of the state that key events carry in mod. */
#define VYR_MOD_NONE 0x0000u
#define VYR_MOD_LEFT_SHIFT 0x0001u
#define VYR_MOD_RIGHT_SHIFT 0x0002u
#define VYR_MOD_LEVEL5_SHIFT 0x0004u
#define VYR_MOD_LEFT_CTRL 0x0040u
#define VYR_MOD_RIGHT_CTRL 0x0080u
#define VYR_MOD_LEFT_ALT 0x0100u
#define VYR_MOD_RIGHT_ALT 0x0200u
#define VYR_MOD_LEFT_GUI 0x0400u
#define VYR_MOD_RIGHT_GUI 0x0800u
#define VYR_MOD_NUM_LOCK 0x1000u
#define VYR_MOD_CAPS_LOCK 0x2000u
#define VYR_MOD_MODE_SWITCH 0x4000u
#define VYR_MOD_SCROLL_LOCK 0x8000u
#define VYR_MOD_SHIFT (VYR_MOD_LEFT_SHIFT | VYR_MOD_RIGHT_SHIFT)
#define VYR_MOD_CTRL (VYR_MOD_LEFT_CTRL | VYR_MOD_RIGHT_CTRL)
#define VYR_MOD_ALT (VYR_MOD_LEFT_ALT | VYR_MOD_RIGHT_ALT)
#define VYR_MOD_GUI (VYR_MOD_LEFT_GUI | VYR_MOD_RIGHT_GUI)

/* The keyboards that the system tells apart, then 0, in an array to free with VYR_FreeMemory. NULL with an error. */
bool VYR_HasKeyboard(void);
VYR_KeyboardID *VYR_GetKeyboards(int *count);
const char *VYR_GetKeyboardNameForID(VYR_KeyboardID id);

/* The window that gets the keys, or NULL. */
VYR_Window *VYR_GetKeyboardFocus(void);

/* One byte for each scancode, true while the key is down. It stays where it is, and changes as events are gathered. */
const bool *VYR_GetKeyboardState(int *numkeys);

/* Lets go of all keys, and sends the events for it. */
void VYR_ResetKeyboard(void);

uint16_t VYR_GetModState(void);
void VYR_SetModState(uint16_t modstate);

/* What a key means in the current layout; 0 for nothing. With key_event as the events of the key say it. */
uint32_t VYR_GetKeyFromScancode(uint32_t scancode, uint16_t modstate, bool key_event);

/* The key that gives a keycode, or 0. modstate (may be NULL) takes the modifiers that it needs. */
uint32_t VYR_GetScancodeFromKey(uint32_t keycode, uint16_t *modstate);

/* Names for people: "" when there is none. They stay valid until the thread ends. */
const char *VYR_GetScancodeName(uint32_t scancode);
const char *VYR_GetKeyName(uint32_t keycode);

/* The name isn't copied; NULL takes it away. */
bool VYR_SetScancodeName(uint32_t scancode, const char *name);

/* Back from a name, in any case; 0 when there is no such key. */
uint32_t VYR_GetScancodeFromName(const char *name);
uint32_t VYR_GetKeyFromName(const char *name);

#ifdef __cplusplus
}
#endif
#endif
