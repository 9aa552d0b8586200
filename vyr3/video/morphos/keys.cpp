// The keyboard: raw keys, the user's keymap, the modifier keys. The thread that started video.
#include <proto/keymap.h>

#include <iterator>

#include "events/keyboard_p.h"
#include "morphos_p.h"

// Scancodes of the raw keys; 0: no key.
const uint8_t kRawKeyScancodes[] = {
    53,  30,  31, 32,  33,  34,  35,  36,  37, 38, 39,  45,  46, 49, 137, 98,  //
    20,  26,  8,  21,  23,  28,  24,  12,  18, 19, 47,  48,  0,  89, 90,  91,  //
    4,   22,  7,  9,   10,  11,  13,  14,  15, 51, 52,  50,  0,  92, 93,  94,  //
    100, 29,  27, 6,   25,  5,   17,  16,  54, 55, 56,  0,   99, 95, 96,  97,  //
    44,  42,  43, 88,  40,  41,  76,  73,  75, 78, 86,  68,  82, 81, 79,  80,  //
    58,  59,  60, 61,  62,  63,  64,  65,  66, 67, 182, 183, 84, 85, 87,  71,  //
    225, 229, 57, 224, 226, 230, 227, 231, 0,  0,  0,   118, 99, 70, 72,  69,  //
    74,  77,
};

constexpr uint32_t kNoCharacter = 0x40000000;  // in the keycodes of function, cursor and modifier keys

struct Variant {
  uint16_t qualifier, modifiers;
};
constexpr Variant kVariants[] = {
    {0, VYR_MOD_NONE},
    {IEQUALIFIER_LSHIFT, VYR_MOD_SHIFT},
    {IEQUALIFIER_CAPSLOCK, VYR_MOD_CAPS_LOCK},
    {IEQUALIFIER_CAPSLOCK | IEQUALIFIER_LSHIFT, VYR_MOD_CAPS_LOCK | VYR_MOD_SHIFT},
};

// What the key types, if that is one character of the system's set; else 0.
static uint8_t Character(uint8_t raw, uint16_t qualifier, int *count) {
  InputEvent event;
  event.event_class = IECLASS_RAWKEY;
  event.code = raw;
  event.qualifier = qualifier;
  char character[2] = {};
  *count = MapRawKey(&event, character, sizeof character, nullptr);
  return *count == 1 ? uint8_t(*character) : 0;
}

static void MapKey(VYR_Keymap *keymap, uint8_t raw) {
  uint32_t scancode = kRawKeyScancodes[raw];
  if (!scancode || VYR_GetKeyFromScancode(scancode, VYR_MOD_NONE, false) & kNoCharacter) return;
  for (const Variant &variant : kVariants) {
    int count;
    if (const uint8_t character = Character(raw, variant.qualifier, &count)) {
      VYR_SetKeymapEntry(keymap, scancode, variant.modifiers, character);
    } else if (!variant.modifiers) {
      VYR_SetKeymapEntry(keymap, scancode, VYR_MOD_NONE, 0);
      if (count != 1) MOS_TRACE("(code %u) returned %d", raw, count);
    }
  }
}

static void MakeKeymap(bool send_event) {
  VYR_Keymap *keymap = VYR_CreateKeymap(true);
  if (!keymap) return;
  for (uint8_t raw = 0; raw < std::size(kRawKeyScancodes); ++raw) MapKey(keymap, raw);
  VYR_SetKeymap(keymap, send_event);
}

void MOS_MapRawKey() {
  MOS_TRACE_ENTRY();
  MakeKeymap(false);
  VYR_SetScancodeName(VYR_SCANCODE_LEFT_GUI, "Left Command");
  VYR_SetScancodeName(VYR_SCANCODE_RIGHT_GUI, "Right Command");
  VYR_SetScancodeName(VYR_SCANCODE_LEFT_CTRL, "Control");
}

void MOS_FollowKeymap(uint8_t raw) {
  const uint32_t scancode = kRawKeyScancodes[raw];
  const uint32_t known = VYR_GetKeymapKeycode(VYR_GetCurrentKeymap(true), scancode, VYR_MOD_NONE);
  int count;
  if (scancode && !(known & kNoCharacter) && known != Character(raw, 0, &count)) MakeKeymap(true);
}

void MOS_SyncModifiers(uint16_t qualifiers) {
  constexpr Variant kKeys[] = {
      {IEQUALIFIER_LSHIFT, VYR_MOD_LEFT_SHIFT},  {IEQUALIFIER_RSHIFT, VYR_MOD_RIGHT_SHIFT},
      {IEQUALIFIER_CAPSLOCK, VYR_MOD_CAPS_LOCK}, {IEQUALIFIER_CONTROL, VYR_MOD_CTRL},
      {IEQUALIFIER_LALT, VYR_MOD_LEFT_ALT},      {IEQUALIFIER_RALT, VYR_MOD_RIGHT_ALT},
      {IEQUALIFIER_LCOMMAND, VYR_MOD_LEFT_GUI},  {IEQUALIFIER_RCOMMAND, VYR_MOD_RIGHT_GUI},
  };
  for (const Variant &key : kKeys) VYR_ToggleModState(key.modifiers, qualifiers & key.qualifier);
}
