// What keys are called. The thread that pumps the video driver.
#include <vyr3/keyboard.h>
#include <vyr3/string.h>
#include <vyr3/utf8.h>

#include <algorithm>
#include <cstring>
#include <iterator>

#include "base/errors.h"
#include "core/objects.h"
#include "frame/opener.h"
#include "keymap_p.h"

// clang-format off
constexpr const char *kScancodeNames[] = {
    nullptr, nullptr, nullptr, nullptr, "A", "B", "C", "D", "E", "F", "G", "H", "I", "J", "K", "L", "M", "N", "O",
    "P", "Q", "R", "S", "T", "U", "V", "W", "X", "Y", "Z", "1", "2", "3", "4", "5", "6", "7", "8", "9", "0", "Return",
    "Escape", "Backspace", "Tab", "Space", "-", "=", "[", "]", "\\", "#", ";", "'", "`", ",", ".", "/", "CapsLock",
    "F1", "F2", "F3", "F4", "F5", "F6", "F7", "F8", "F9", "F10", "F11", "F12", "PrintScreen", "ScrollLock", "Pause",
    "Insert", "Home", "PageUp", "Delete", "End", "PageDown", "Right", "Left", "Down", "Up", "Numlock", "Keypad /",
    "Keypad *", "Keypad -", "Keypad +", "Keypad Enter", "Keypad 1", "Keypad 2", "Keypad 3", "Keypad 4", "Keypad 5",
    "Keypad 6", "Keypad 7", "Keypad 8", "Keypad 9", "Keypad 0", "Keypad .", "NonUSBackslash", "Application", "Power",
    "Keypad =", "F13", "F14", "F15", "F16", "F17", "F18", "F19", "F20", "F21", "F22", "F23", "F24", "Execute", "Help",
    "Menu", "Select", "Stop", "Again", "Undo", "Cut", "Copy", "Paste", "Find", "Mute", "VolumeUp", "VolumeDown",
    nullptr, nullptr, nullptr, "Keypad ,", "Keypad = (AS400)", "International 1", "International 2",
    "International 3", "International 4", "International 5", "International 6", "International 7", "International 8",
    "International 9", "Language 1", "Language 2", "Language 3", "Language 4", "Language 5", "Language 6",
    "Language 7", "Language 8", "Language 9", "AltErase", "SysReq", "Cancel", "Clear", "Prior", "Return", "Separator",
    "Out", "Oper", "Clear / Again", "CrSel", "ExSel", "Front", nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
    nullptr, nullptr, nullptr, nullptr, "Keypad 00", "Keypad 000", "ThousandsSeparator", "DecimalSeparator",
    "CurrencyUnit", "CurrencySubUnit", "Keypad (", "Keypad )", "Keypad {", "Keypad }", "Keypad Tab",
    "Keypad Backspace", "Keypad A", "Keypad B", "Keypad C", "Keypad D", "Keypad E", "Keypad F", "Keypad XOR",
    "Keypad ^", "Keypad %", "Keypad <", "Keypad >", "Keypad &", "Keypad &&", "Keypad |", "Keypad ||", "Keypad :",
    "Keypad #", "Keypad Space", "Keypad @", "Keypad !", "Keypad MemStore", "Keypad MemRecall", "Keypad MemClear",
    "Keypad MemAdd", "Keypad MemSubtract", "Keypad MemMultiply", "Keypad MemDivide", "Keypad +/-", "Keypad Clear",
    "Keypad ClearEntry", "Keypad Binary", "Keypad Octal", "Keypad Decimal", "Keypad Hexadecimal", nullptr, nullptr,
    "Left Ctrl", "Left Shift", "Left Alt", "Left GUI", "Right Ctrl", "Right Shift", "Right Alt", "Right GUI", nullptr,
    nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
    nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
    "ModeSwitch", "Sleep", "Wake", "ChannelUp", "ChannelDown", "MediaPlay", "MediaPause", "MediaRecord",
    "MediaFastForward", "MediaRewind", "MediaTrackNext", "MediaTrackPrevious", "MediaStop", "Eject", "MediaPlayPause",
    "MediaSelect", "AC New", "AC Open", "AC Close", "AC Exit", "AC Save", "AC Print", "AC Properties", "AC Search",
    "AC Home", "AC Back", "AC Forward", "AC Stop", "AC Refresh", "AC Bookmarks", "SoftLeft", "SoftRight", "Call",
    "EndCall",
};
// clang-format on
constexpr const char *kExtendedNames[] = {"LeftTab",    "Level5Shift", "MultiKeyCompose", "Left Meta",
                                          "Right Meta", "Left Hyper",  "Right Hyper"};
static constexpr uint32_t kExtended = 0x20000000, kFromScancode = 0x40000000;

// The application may change the names.
struct NameState {
  NameState() { std::copy(std::begin(kScancodeNames), std::end(kScancodeNames), scancodes); }
  const char *scancodes[VYR_SCANCODE_COUNT] = {};
};
static PerOpener<NameState> names;

bool VYR_SetScancodeName(uint32_t scancode, const char *name) {
  if (scancode >= VYR_SCANCODE_COUNT) return InvalidParameter("scancode");
  names->scancodes[scancode] = name;
  return true;
}

const char *VYR_GetScancodeName(uint32_t scancode) {
  if (scancode >= VYR_SCANCODE_COUNT) return InvalidParameter("scancode"), "";
  const char *name = names->scancodes[scancode];
  return name ? name : "";
}

uint32_t VYR_GetScancodeFromName(const char *name) {
  if (name && *name) {
    for (uint32_t scancode = 0; scancode < VYR_SCANCODE_COUNT; ++scancode) {
      const char *known = names->scancodes[scancode];
      if (known && !VYR_CompareStringsCaseless(known, name)) return scancode;
    }
  }
  return InvalidParameter("name"), 0;
}

// Keys are labelled with capitals, where their script has them.
static uint32_t CharacterOnKey(uint32_t keycode) {
  if (keycode < 128 && !(keycode >= 'a' && keycode <= 'z')) return keycode;
  const VYR_Keymap *keymap = VYR_GetCurrentKeymap(false);
  uint16_t modstate;
  uint32_t scancode = VYR_GetKeymapScancode(keymap, keycode, &modstate);
  if (!scancode || modstate & VYR_MOD_SHIFT) return keycode;
  uint32_t shifted = VYR_GetKeymapKeycode(keymap, scancode, VYR_MOD_SHIFT);
  bool is_character = shifted < kExtended;
  return is_character && (shifted >= 128 || (shifted >= 'A' && shifted <= 'Z')) ? shifted : keycode;
}

const char *VYR_GetKeyName(uint32_t keycode) {
  if (keycode & kFromScancode) return VYR_GetScancodeName(keycode & ~kFromScancode);
  if (keycode & kExtended) {
    uint32_t index = (keycode & ~kExtended) - 1;
    return index < std::size(kExtendedNames) ? kExtendedNames[index] : (InvalidParameter("key"), "");
  }
  switch (keycode) {
    case VYR_KEY_BACKSPACE:
      return VYR_GetScancodeName(VYR_SCANCODE_BACKSPACE);
    case VYR_KEY_TAB:
      return VYR_GetScancodeName(VYR_SCANCODE_TAB);
    case VYR_KEY_RETURN:
      return VYR_GetScancodeName(VYR_SCANCODE_RETURN);
    case VYR_KEY_ESCAPE:
      return VYR_GetScancodeName(VYR_SCANCODE_ESCAPE);
    case VYR_KEY_SPACE:
      return VYR_GetScancodeName(VYR_SCANCODE_SPACE);
    case VYR_KEY_DELETE:
      return VYR_GetScancodeName(VYR_SCANCODE_DELETE);
  }
  char name[5];
  *VYR_EncodeUTF8(CharacterOnKey(keycode), name) = 0;
  const char *kept = VYR_GetPersistentString(name);
  return kept ? kept : "";
}

// The character, if the name is just one; else 0.
static uint32_t OnlyCharacter(const char *name) {
  const char *end = name;
  uint32_t character = VYR_StepUTF8(&end, nullptr);
  return *end ? 0 : character;
}

static uint32_t KeyOfCharacter(uint32_t character) {
  const VYR_Keymap *keymap = VYR_GetCurrentKeymap(false);
  uint16_t modstate;
  uint32_t scancode = VYR_GetKeymapScancode(keymap, character, &modstate);
  bool changed = scancode && modstate & (VYR_MOD_SHIFT | VYR_MOD_CAPS_LOCK);
  return changed ? VYR_GetKeymapKeycode(keymap, scancode, 0) : character;
}

uint32_t VYR_GetKeyFromName(const char *name) {
  if (!name) return 0;
  if (uint32_t character = OnlyCharacter(name)) return KeyOfCharacter(character);
  for (uint32_t i = 0; i < std::size(kExtendedNames); ++i) {
    if (!VYR_CompareStringsCaseless(kExtendedNames[i], name)) return kExtended + i + 1;
  }
  return VYR_GetKeyFromScancode(VYR_GetScancodeFromName(name), 0, false);
}
