// The keyboard: which keys are down, what they mean, and who gets them. The thread that pumps the video driver.
#include "keyboard_p.h"

#include <vyr3/hints.h>
#include <vyr3/string.h>
#include <vyr3/timer.h>
#include <vyr3/utf8.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <utility>

#include "base/errors.h"
#include "base/owner.h"
#include "core/objects.h"
#include "device_list_p.h"
#include "events_p.h"
#include "frame/opener.h"
#include "mouse_p.h"
#include "video/video_p.h"
#include "window_ref_p.h"

// Who reports a key. The first and the third are remembered for each key that is down.
enum : uint8_t { kHardware = 1, kSynthesised = 2, kAutoRelease = 4, kIgnoreModifiers = 8 };
static constexpr uint8_t kRemembered = kHardware | kAutoRelease;
static constexpr uint64_t kRecently = 250;  // milliseconds

struct KeyboardState {
  std::atomic<VYR_Window *> focus = nullptr;  // joysticks ask on any thread whether there is one
  uint16_t modstate = 0;
  uint8_t sources[VYR_SCANCODE_COUNT] = {};
  bool pressed[VYR_SCANCODE_COUNT] = {};
  VYR_WindowID pressed_in[VYR_SCANCODE_COUNT] = {};  // who heard it go down
  uint32_t options = 0;
  bool auto_release_pending = false;
  uint64_t hardware_time = 0;
  bool running = false;
  DeviceList devices;
};
static PerOpener<KeyboardState> keyboard;

uint32_t KeycodeOptions() { return keyboard->options; }

static void OptionsChanged(void *, const char *, const char *, const char *value) {
  keyboard->options = 0;
  if (!value || !*value) {
    keyboard->options = kFrenchNumbers | kLatinLetters;
  } else if (!strstr(value, "none")) {
    if (strstr(value, "hide_numpad")) keyboard->options |= kHideNumpad;
    if (strstr(value, "french_numbers")) keyboard->options |= kFrenchNumbers;
    if (strstr(value, "latin_letters")) keyboard->options |= kLatinLetters;
  }
}

bool VYR_InitKeyboard() {
  if (!VYR_AddHintCallback("VYR_KEYCODE_OPTIONS", OptionsChanged, nullptr)) return false;
  return keyboard->running = true;
}

void VYR_QuitKeyboard() {
  VYR_ResetKeyboard();  // nobody will tell when they go up
  keyboard->hardware_time = 0;
  keyboard->running = false;
  keyboard->devices.Clear();
  ForgetAutomaticKeymap();
  VYR_RemoveHintCallback("VYR_KEYCODE_OPTIONS", OptionsChanged, nullptr);
}

void VYR_AddKeyboard(VYR_KeyboardID id, const char *name) {
  if (keyboard->devices.Add(id, name ? name : "Keyboard")) SendDeviceEvent(VYR_EVENT_KEYBOARD_ADDED, id);
}
void VYR_RemoveKeyboard(VYR_KeyboardID id) {
  if (keyboard->devices.Remove(id)) SendDeviceEvent(VYR_EVENT_KEYBOARD_REMOVED, id);
}

bool VYR_HasKeyboard() { return keyboard->devices.Count(); }
VYR_KeyboardID *VYR_GetKeyboards(int *count) { return keyboard->devices.Copy(count); }

const char *VYR_GetKeyboardNameForID(VYR_KeyboardID id) {
  if (!id) return "Keyboard";
  const char *name = keyboard->devices.FindName(id);
  if (!name) VYR_SetError("Keyboard %u not found", id);
  return VYR_GetPersistentString(name);
}

VYR_Window *VYR_GetKeyboardFocus() { return keyboard->focus; }
const bool *VYR_GetKeyboardState(int *numkeys) {
  if (numkeys) *numkeys = VYR_SCANCODE_COUNT;
  return keyboard->pressed;
}
uint16_t VYR_GetModState() { return keyboard->modstate; }
void VYR_SetModState(uint16_t modstate) { keyboard->modstate = modstate; }
void VYR_ToggleModState(uint16_t bits, bool on) {
  keyboard->modstate = on ? keyboard->modstate | bits : keyboard->modstate & ~bits;
}

// A key of the keypad and the ordinary key that it stands for.
struct KeypadKey {
  uint16_t scancode;
  uint32_t locked, unlocked;
};
constexpr uint32_t Scancode(uint32_t scancode) { return VYR_KEY_FROM_SCANCODE(scancode); }
constexpr KeypadKey kKeypad[] = {
    {VYR_SCANCODE_KEYPAD_DIVIDE, '/', '/'},
    {VYR_SCANCODE_KEYPAD_MULTIPLY, '*', '*'},
    {VYR_SCANCODE_KEYPAD_MINUS, '-', '-'},
    {VYR_SCANCODE_KEYPAD_PLUS, '+', '+'},
    {VYR_SCANCODE_KEYPAD_ENTER, VYR_KEY_RETURN, VYR_KEY_RETURN},
    {VYR_SCANCODE_KEYPAD_1, '1', VYR_KEY_END},
    {VYR_SCANCODE_KEYPAD_2, '2', VYR_KEY_DOWN},
    {VYR_SCANCODE_KEYPAD_3, '3', VYR_KEY_PAGE_DOWN},
    {VYR_SCANCODE_KEYPAD_4, '4', VYR_KEY_LEFT},
    {VYR_SCANCODE_KEYPAD_5, '5', VYR_KEY_CLEAR},
    {VYR_SCANCODE_KEYPAD_6, '6', VYR_KEY_RIGHT},
    {VYR_SCANCODE_KEYPAD_7, '7', VYR_KEY_HOME},
    {VYR_SCANCODE_KEYPAD_8, '8', VYR_KEY_UP},
    {VYR_SCANCODE_KEYPAD_9, '9', VYR_KEY_PAGE_UP},
    {VYR_SCANCODE_KEYPAD_0, '0', VYR_KEY_INSERT},
    {VYR_SCANCODE_KEYPAD_PERIOD, '.', VYR_KEY_DELETE},
    {VYR_SCANCODE_KEYPAD_EQUALS, '=', '='},
    {VYR_SCANCODE_KEYPAD_COMMA, ',', ','},
    {VYR_SCANCODE_KEYPAD_EQUALS_AS400, '=', '='},
    {VYR_SCANCODE_KEYPAD_LEFT_PARENTHESIS, '(', '('},
    {VYR_SCANCODE_KEYPAD_RIGHT_PARENTHESIS, ')', ')'},
    {VYR_SCANCODE_KEYPAD_LEFT_BRACE, '{', '{'},
    {VYR_SCANCODE_KEYPAD_RIGHT_BRACE, '}', '}'},
    {VYR_SCANCODE_KEYPAD_TAB, VYR_KEY_TAB, VYR_KEY_TAB},
    {VYR_SCANCODE_KEYPAD_BACKSPACE, VYR_KEY_BACKSPACE, VYR_KEY_BACKSPACE},
    {VYR_SCANCODE_KEYPAD_A, 'a', 'a'},
    {VYR_SCANCODE_KEYPAD_B, 'b', 'b'},
    {VYR_SCANCODE_KEYPAD_C, 'c', 'c'},
    {VYR_SCANCODE_KEYPAD_D, 'd', 'd'},
    {VYR_SCANCODE_KEYPAD_E, 'e', 'e'},
    {VYR_SCANCODE_KEYPAD_F, 'f', 'f'},
    {VYR_SCANCODE_KEYPAD_PERCENT, '%', '%'},
    {VYR_SCANCODE_KEYPAD_LESS, '<', '<'},
    {VYR_SCANCODE_KEYPAD_GREATER, '>', '>'},
    {VYR_SCANCODE_KEYPAD_AMPERSAND, '&', '&'},
    {VYR_SCANCODE_KEYPAD_COLON, ':', ':'},
    {VYR_SCANCODE_KEYPAD_HASH, '#', '#'},
    {VYR_SCANCODE_KEYPAD_SPACE, ' ', ' '},
    {VYR_SCANCODE_KEYPAD_AT, '@', '@'},
    {VYR_SCANCODE_KEYPAD_EXCLAMATION, '!', '!'},
    {VYR_SCANCODE_KEYPAD_PLUS_MINUS, 0xB1, 0xB1},
};

static uint32_t HideKeypad(uint32_t keycode, bool num_lock) {
  for (const KeypadKey &key : kKeypad) {
    if (Scancode(key.scancode) == keycode) return num_lock ? key.locked : key.unlocked;
  }
  return keycode;
}

// Key events tell of the key, not of the character: shift makes no difference.
static uint32_t VYR_GetKeyEventKeycode(uint32_t scancode, uint16_t modstate) {
  const VYR_Keymap *keymap = VYR_GetCurrentKeymap(false);
  bool is_digit = scancode >= VYR_SCANCODE_1 && scancode <= VYR_SCANCODE_0;
  bool shifts = is_digit && keyboard->options & kFrenchNumbers && KeymapDigitsNeedShift(keymap);
  uint32_t keycode = VYR_GetKeymapKeycode(keymap, scancode, shifts ? VYR_MOD_SHIFT : 0);
  return keyboard->options & kHideNumpad ? HideKeypad(keycode, modstate & VYR_MOD_NUM_LOCK) : keycode;
}

uint32_t VYR_GetKeyFromScancode(uint32_t scancode, uint16_t modstate, bool key_event) {
  if (key_event) return VYR_GetKeyEventKeycode(scancode, modstate);
  return VYR_GetKeymapKeycode(VYR_GetCurrentKeymap(false), scancode, modstate);
}
uint32_t VYR_GetScancodeFromKey(uint32_t keycode, uint16_t *modstate) {
  return VYR_GetKeymapScancode(VYR_GetCurrentKeymap(false), keycode, modstate);
}

static void UpdateModifiers(uint32_t keycode, bool down) {
  constexpr struct {
    uint32_t keycode;
    uint16_t bit;
    bool locks;  // each press turns it round
  } kModifiers[] = {
      {VYR_KEY_LEFT_SHIFT, VYR_MOD_LEFT_SHIFT, false},   {VYR_KEY_RIGHT_SHIFT, VYR_MOD_RIGHT_SHIFT, false},
      {VYR_KEY_LEFT_CTRL, VYR_MOD_LEFT_CTRL, false},     {VYR_KEY_RIGHT_CTRL, VYR_MOD_RIGHT_CTRL, false},
      {VYR_KEY_LEFT_ALT, VYR_MOD_LEFT_ALT, false},       {VYR_KEY_RIGHT_ALT, VYR_MOD_RIGHT_ALT, false},
      {VYR_KEY_LEFT_GUI, VYR_MOD_LEFT_GUI, false},       {VYR_KEY_RIGHT_GUI, VYR_MOD_RIGHT_GUI, false},
      {VYR_KEY_MODE_SWITCH, VYR_MOD_MODE_SWITCH, false}, {VYR_KEY_CAPS_LOCK, VYR_MOD_CAPS_LOCK, true},
      {VYR_KEY_NUM_LOCK, VYR_MOD_NUM_LOCK, true},        {VYR_KEY_SCROLL_LOCK, VYR_MOD_SCROLL_LOCK, true},
  };
  for (const auto &modifier : kModifiers) {
    if (modifier.keycode != keycode) continue;
    if (!modifier.locks)
      VYR_ToggleModState(modifier.bit, down);
    else if (down)
      keyboard->modstate ^= modifier.bit;
  }
}

// Notes that a key goes down or up. False when that changes nothing.
static bool PressKey(uint32_t scancode, uint8_t source, bool *repeat) {
  uint8_t &sources = keyboard->sources[scancode];
  *repeat = keyboard->pressed[scancode];
  bool other_source = *repeat && !(sources & source);
  sources |= source;
  keyboard->pressed[scancode] = true;
  return !other_source;
}
static bool ReleaseKey(uint32_t scancode) {
  bool was_pressed = keyboard->pressed[scancode];
  keyboard->sources[scancode] = 0;
  keyboard->pressed[scancode] = false;
  return was_pressed;
}

// A fullscreen window that holds the keyboard would else keep its user in.
static void LeaveOnAltTab() {
  constexpr VYR_WindowFlags holds = VYR_WINDOW_FULLSCREEN | VYR_WINDOW_KEYBOARD_GRABBED;
  VYR_Window *focus = keyboard->focus;
  if (focus && (focus->flags & holds) == holds && VYR_GetHintBoolean("VYR_ALLOW_ALT_TAB_WHILE_GRABBED", true))
    VYR_MinimizeWindow(focus);
}

// A key may go up in another window than it went down in: both hear of it.
static bool SendKeyEvent(VYR_KeyboardEvent key) {
  VYR_Event event = {};
  key.windowid = keyboard->focus ? VYR_GetKeyboardFocus()->id : 0;
  if (key.scancode < VYR_SCANCODE_COUNT && !key.repeat) {
    const VYR_WindowID former = std::exchange(keyboard->pressed_in[key.scancode], key.down ? key.windowid : 0);
    if (!key.down && former != key.windowid && FindWindow(former)) {
      event.key = key;
      event.key.windowid = former;
      VYR_PushEvent(&event);
    }
  }
  event.key = key;
  return VYR_PushEvent(&event);
}

static bool VYR_SendKeyboardKeyInternal(uint64_t timestamp, uint8_t source, VYR_KeyboardID id, int raw,
                                        uint32_t scancode, bool down) {
  uint8_t remembered = source & kRemembered;
  bool repeat = false;
  uint32_t keycode = 0;
  if (scancode && scancode < VYR_SCANCODE_COUNT) {
    if (!(down ? PressKey(scancode, remembered, &repeat) : ReleaseKey(scancode))) return false;
    keycode = VYR_GetKeyEventKeycode(scancode, keyboard->modstate);
  } else if (!raw) {
    return false;
  }
  if (remembered == kHardware) keyboard->hardware_time = VYR_GetTicks();
  if (remembered == kAutoRelease && down) keyboard->auto_release_pending = true;
  if (!(source & kIgnoreModifiers) && !repeat) UpdateModifiers(keycode, down);

  VYR_EventType type = down ? VYR_EVENT_KEY_DOWN : VYR_EVENT_KEY_UP;
  bool sent = false;
  if (VYR_EventEnabled(type))
    sent =
        SendKeyEvent({type, 0, timestamp, 0, id, scancode, keycode, keyboard->modstate, uint16_t(raw), down, repeat});
  if (down && keycode == VYR_KEY_TAB && keyboard->modstate & VYR_MOD_ALT) LeaveOnAltTab();
  return sent;
}

bool VYR_SendKeyboardKey(uint64_t timestamp, VYR_KeyboardID id, int raw, uint32_t scancode, bool down) {
  return VYR_SendKeyboardKeyInternal(timestamp, kHardware, id, raw, scancode, down);
}

bool VYR_SendKeyboardKeyAndKeycode(uint64_t timestamp, VYR_KeyboardID id, int raw, uint32_t scancode, uint32_t keycode,
                                   bool down) {
  if (down && keyboard->running) VYR_SetCurrentKeymapEntry(scancode, keyboard->modstate, keycode);
  return VYR_SendKeyboardKey(timestamp, id, raw, scancode, down);
}

bool VYR_SendKeyboardKeyIgnoreModifiers(uint64_t timestamp, VYR_KeyboardID id, int raw, uint32_t scancode, bool down) {
  return VYR_SendKeyboardKeyInternal(timestamp, kHardware | kIgnoreModifiers, id, raw, scancode, down);
}

bool VYR_SendKeyboardKeyAutoRelease(uint64_t timestamp, uint32_t scancode) {
  return VYR_SendKeyboardKeyInternal(timestamp, kAutoRelease, 0, 0, scancode, true);
}

// A key that gives the character; for one that no key gives, a place is reserved.
static uint32_t FindOrTeachKey(uint32_t character, uint16_t *modstate) {
  uint32_t scancode = VYR_GetKeymapScancode(VYR_GetCurrentKeymap(true), character, modstate);
  if (scancode || character >= VYR_KEY_FROM_SCANCODE(0u) || !keyboard->running) return scancode;
  scancode = VYR_GetNextKeymapScancode(GetOrMakeCurrentKeymap());
  VYR_SetCurrentKeymapEntry(scancode, 0, character);
  return scancode;
}

bool VYR_SendKeyboardUnicodeKey(uint64_t timestamp, uint32_t character) {
  uint16_t modstate = 0;
  uint32_t scancode = FindOrTeachKey(character == '\n' ? '\r' : character, &modstate);
  auto send = [=](uint32_t key, bool down) {
    return VYR_SendKeyboardKeyInternal(timestamp, kSynthesised, 0, 0, key, down);
  };
  bool shift = modstate & VYR_MOD_SHIFT;
  if (shift) send(VYR_SCANCODE_LEFT_SHIFT, true);
  send(scancode, true);
  bool sent = send(scancode, false);
  return shift ? send(VYR_SCANCODE_LEFT_SHIFT, false) : sent;
}

static void ReleaseKeys(uint8_t source, bool (*wanted)(uint8_t sources)) {
  for (uint32_t scancode = 1; scancode < VYR_SCANCODE_COUNT; ++scancode) {
    if (keyboard->pressed[scancode] && wanted(keyboard->sources[scancode]))
      VYR_SendKeyboardKeyInternal(0, source, 0, 0, scancode, false);
  }
}

void VYR_ResetKeyboard() {
  ReleaseKeys(kHardware, [](uint8_t) { return true; });
}

void UpdateKeyboard() {
  if (keyboard->auto_release_pending) {
    keyboard->auto_release_pending = false;
    ReleaseKeys(kAutoRelease, [](uint8_t sources) { return sources == kAutoRelease; });
  }
  if (keyboard->hardware_time && VYR_GetTicks() >= keyboard->hardware_time + kRecently) keyboard->hardware_time = 0;
}

bool VYR_HardwareKeyboardKeyPressed() {
  auto held = [](uint8_t sources) { return sources & kHardware; };
  return keyboard->hardware_time || std::any_of(keyboard->sources, keyboard->sources + VYR_SCANCODE_COUNT, held);
}

// Focus.

// Tells the old window. False when a watcher gave the focus to another one meanwhile.
static bool LoseFocus(bool nobody_gets_it) {
  VYR_Window *const before = keyboard->focus;
  const WindowRef old(before);
  VYR_SendWindowEvent(before, VYR_EVENT_WINDOW_FOCUS_LOST, 0, 0);
  if (keyboard->focus != before) return !keyboard->focus;
  VYR_Window *window = old.Get();
  if (!window) return !(keyboard->focus = nullptr);

  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (window->text_input_active) device->stop_text_input(device, window);
  if (nobody_gets_it && VYR_MouseRelativeModeEnabled()) {
    VYR_SetRelativeMouseMode(false);
    window = old.Get();
    const VYR_Mouse *mouse = VYR_GetMouse();
    if (window && window->flags & VYR_WINDOW_MINIMIZED && mouse->warp_mouse_global)
      mouse->warp_mouse_global(window->x + mouse->x, window->y + mouse->y);
  }
  return !keyboard->focus || keyboard->focus == before;
}

static void GainFocus() {
  const WindowRef focus(keyboard->focus);
  VYR_SendWindowEvent(keyboard->focus, VYR_EVENT_WINDOW_FOCUS_GAINED, 0, 0);
  VYR_Window *window = focus.Get();
  VYR_VideoDevice *device = VYR_GetVideoDevice();
  if (window && window == keyboard->focus && window->text_input_active)
    device->start_text_input(device, window, window->text_input_props);
}

bool VYR_SetKeyboardFocus(VYR_Window *window) {
  if (window && (!AcceptsObject(window, VYR_OBJECT_WINDOW) || window->is_destroying))
    return VYR_SetError("Invalid window");
  const WindowRef wanted(window);
  if (keyboard->focus && !window) VYR_ResetKeyboard();
  if (keyboard->focus && keyboard->focus != window && !LoseFocus(!window)) return true;
  keyboard->focus = wanted.Get();
  if (keyboard->focus) GainFocus();
  VYR_UpdateRelativeMouseMode();
  return true;
}

// Text.

static VYR_Window *TextWindow(VYR_EventType type) {
  VYR_Window *focus = keyboard->focus;
  return focus && focus->text_input_active && VYR_EventEnabled(type) ? focus : nullptr;
}

static bool SendText(VYR_WindowID window, const char *text) {
  const char *copy = VYR_CreateTemporaryString(text);
  if (!copy) return false;
  VYR_Event event = {};
  event.text = {VYR_EVENT_TEXT_INPUT, 0, 0, window, copy};
  VYR_PushEvent(&event);
  return true;
}

// Programs of old take a text in a buffer of 32 bytes.
static void SendTextInPieces(VYR_WindowID window, const char *text) {
  char piece[32];
  while (size_t length = VYR_CopyUTF8Bounded(piece, text, sizeof piece)) {
    if (!SendText(window, piece)) return;
    text += length;
  }
}

void VYR_SendKeyboardText(const char *text) {
  VYR_Window *window = TextWindow(VYR_EVENT_TEXT_INPUT);
  if (!window || !text || uint8_t(*text) < ' ' || *text == 127) return;
  if (VYR_GetHintBoolean("VYR2_COMPAT", false))
    SendTextInPieces(window->id, text);
  else
    SendText(window->id, text);
}

void VYR_SendEditingText(const char *text, int start, int length) {
  VYR_Window *window = TextWindow(VYR_EVENT_TEXT_EDITING);
  const char *copy = window ? VYR_CreateTemporaryString(text) : nullptr;
  if (!copy) return;
  VYR_Event event = {};
  event.text_editing = {VYR_EVENT_TEXT_EDITING, 0, 0, window->id, copy, start, length};
  VYR_PushEvent(&event);
}

// One block: the pointers, a null pointer, the texts.
static const char *const *CopyCandidates(const char *const *candidates, int count) {
  size_t table = (count + 1) * sizeof(char *), size = table;
  for (int i = 0; i < count; ++i) size += strlen(candidates[i]) + 1;
  auto *copies = static_cast<const char **>(VYR_AllocateTemporaryMemory(size));
  if (!copies) return nullptr;
  char *text = reinterpret_cast<char *>(copies) + table;
  for (int i = 0; i < count; ++i) {
    copies[i] = text;
    text = stpcpy(text, candidates[i]) + 1;
  }
  copies[count] = nullptr;
  return copies;
}

void VYR_SendEditingTextCandidates(const char *const *candidates, int count, int selected, bool horizontal) {
  VYR_Window *window = TextWindow(VYR_EVENT_TEXT_EDITING_CANDIDATES);
  if (!window) return;
  VYR_Event event = {};
  event.candidates = {VYR_EVENT_TEXT_EDITING_CANDIDATES, 0, 0, window->id, nullptr, 0, -1, false};
  if (count > 0) {
    const char *const *copies = CopyCandidates(candidates, count);
    if (!copies) return;
    event.candidates = {VYR_EVENT_TEXT_EDITING_CANDIDATES, 0, 0, window->id, copies, count, selected, horizontal};
  }
  VYR_PushEvent(&event);
}
