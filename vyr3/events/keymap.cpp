// Keymaps: from a key and its modifiers to a keycode, and back. The thread that pumps the video driver.
#include "keymap_p.h"

#include <vyr3/keyboard.h>

#include <cstring>

#include "base/characters.h"
#include "base/errors.h"
#include "base/owner.h"
#include "core/hash_table.h"
#include "events_p.h"
#include "frame/opener.h"

static constexpr uint32_t kModes = VYR_MOD_LEVEL5_SHIFT | VYR_MOD_CAPS_LOCK | VYR_MOD_MODE_SWITCH;
static constexpr uint32_t kFirstReserved = 400, kLastReserved = 499;

struct VYR_Keymap {
  VYR_HashTable *keycodes;  // by key: modifiers << 16 | scancode
  VYR_HashTable *keys;      // by keycode
  uint32_t next_reserved;
  bool automatic, analysed;
  bool digits_need_shift, latin_letters, thai_letters;
};

struct KeymapState {
  VYR_Keymap *current = nullptr;
};
static PerOpener<KeymapState> state;

// What stands in a keymap: both shift keys are one, and so are both alt keys.
static uint32_t Normalise(uint16_t modstate) {
  uint32_t modifiers = modstate & kModes;
  if (modstate & VYR_MOD_SHIFT) modifiers |= VYR_MOD_SHIFT;
  if (modstate & VYR_MOD_ALT) modifiers |= VYR_MOD_ALT;
  return modifiers;
}

static uint32_t MakeKey(uint32_t modifiers, uint32_t scancode) { return modifiers << 16 | scancode; }

static bool Find(const VYR_HashTable *table, uint32_t key, uint32_t *value) {
  const void *stored;
  if (!VYR_FindInHashTable(table, HashNumber(key), &stored)) return false;
  *value = uint32_t(FromHash(stored));
  return true;
}
static void Store(VYR_HashTable *table, uint32_t key, uint32_t value) {
  VYR_InsertIntoHashTable(table, HashNumber(key), HashNumber(value), true);
}

VYR_Keymap *VYR_CreateKeymap(bool automatic) {
  auto *keymap = AllocateRecord<VYR_Keymap>();
  if (!keymap) return nullptr;
  keymap->automatic = automatic;
  keymap->keycodes = VYR_CreateHashTable(256, false, VYR_HashID, VYR_KeyMatchID, nullptr, nullptr);
  keymap->keys = VYR_CreateHashTable(256, false, VYR_HashID, VYR_KeyMatchID, nullptr, nullptr);
  if (keymap->keycodes && keymap->keys) return keymap;
  VYR_DestroyKeymap(keymap);
  return nullptr;
}

void VYR_DestroyKeymap(VYR_Keymap *keymap) {
  if (!keymap) return;
  if (keymap == state->current) state->current = nullptr;
  VYR_DestroyHashTable(keymap->keycodes);
  VYR_DestroyHashTable(keymap->keys);
  VYR_FreeMemory(keymap);
}

// Of several keys for a keycode, the one with the least modifiers is found.
static void OfferKey(VYR_Keymap *keymap, uint32_t keycode, uint32_t key) {
  uint32_t known;
  if (!Find(keymap->keys, keycode, &known) || known >> 16 > key >> 16) Store(keymap->keys, keycode, key);
}

// A key no longer gives a keycode: look for another one that does.
static void ForgetKey(VYR_Keymap *keymap, uint32_t keycode, uint32_t key) {
  uint32_t known;
  if (!Find(keymap->keys, keycode, &known) || known != key) return;
  VYR_RemoveFromHashTable(keymap->keys, HashNumber(keycode));
  struct Search {
    VYR_Keymap *keymap;
    uint32_t keycode;
  } search = {keymap, keycode};
  VYR_IterateHashTable(
      keymap->keycodes,
      [](void *userdata, const VYR_HashTable *, const void *other, const void *other_keycode) {
        auto &[searched, wanted] = *static_cast<Search *>(userdata);
        if (FromHash(other_keycode) == wanted) OfferKey(searched, wanted, uint32_t(FromHash(other)));
        return true;
      },
      &search);
}

void VYR_SetKeymapEntry(VYR_Keymap *keymap, uint32_t scancode, uint16_t modstate, uint32_t keycode) {
  if (!keymap || scancode >= VYR_SCANCODE_COUNT) return;
  uint32_t key = MakeKey(Normalise(modstate), scancode), former;
  bool replaces = Find(keymap->keycodes, key, &former);
  if (replaces && former == keycode) return;
  Store(keymap->keycodes, key, keycode);
  if (replaces) ForgetKey(keymap, former, key);
  OfferKey(keymap, keycode, key);
}

// The rows from scancode 30 on, without a keymap.
constexpr uint32_t kFirstOfRows = VYR_SCANCODE_1;
constexpr char kPlain[] = "1234567890\r\x1B\b\t -=[]\\#;'`,./";
constexpr char kShifted[] = "!@#$%^&*()\r\x1B\b\t _+{}|#:\"~<>?";
constexpr uint32_t kRowLength = sizeof kPlain - 1;
static_assert(sizeof kPlain == sizeof kShifted && kFirstOfRows + kRowLength == VYR_SCANCODE_CAPS_LOCK);

// Places that no key of the usual kind has.
static bool IsNothing(uint32_t scancode) {
  constexpr uint8_t ranges[][2] = {{100, 100}, {130, 132}, {135, 152}, {166, 175}, {222, 223}, {232, 255}};
  for (auto [first, last] : ranges) {
    if (scancode >= first && scancode <= last) return true;
  }
  return scancode == 256 || scancode > VYR_SCANCODE_END_CALL;
}

static uint32_t BuiltInKeycode(uint32_t scancode, uint16_t modstate) {
  if (scancode >= VYR_SCANCODE_COUNT) return InvalidParameter("scancode"), 0;
  bool shift = modstate & VYR_MOD_SHIFT, caps = modstate & VYR_MOD_CAPS_LOCK, mode = modstate & VYR_MOD_MODE_SWITCH;
  if (scancode < VYR_SCANCODE_A) return 0;
  if (scancode <= VYR_SCANCODE_Z) return mode ? 0 : (shift != caps ? 'A' : 'a') + scancode - VYR_SCANCODE_A;
  if (scancode < VYR_SCANCODE_CAPS_LOCK) return mode ? 0 : (shift ? kShifted : kPlain)[scancode - kFirstOfRows];
  if (scancode == VYR_SCANCODE_DELETE) return VYR_KEY_DELETE;
  return IsNothing(scancode) ? 0 : VYR_KEY_FROM_SCANCODE(scancode);
}

// What keyboards do when a key has no entry for just these modifiers: leave some out.
static bool FindWithFewer(const VYR_Keymap *keymap, uint32_t scancode, uint32_t modifiers, uint32_t caps,
                          uint32_t *keycode) {
  bool level5 = modifiers & VYR_MOD_LEVEL5_SHIFT, mode = modifiers & VYR_MOD_MODE_SWITCH;
  bool shift = modifiers & VYR_MOD_SHIFT;
  auto find = [=](bool applies, uint32_t fewer) {
    fewer |= caps;
    return applies && fewer != modifiers && Find(keymap->keycodes, MakeKey(fewer, scancode), keycode);
  };
  return find(level5, VYR_MOD_LEVEL5_SHIFT) || find(mode && shift, VYR_MOD_MODE_SWITCH | VYR_MOD_SHIFT) ||
         find(mode, VYR_MOD_MODE_SWITCH) || find(shift, VYR_MOD_SHIFT) || find(true, 0);
}

uint32_t VYR_GetKeymapKeycode(const VYR_Keymap *keymap, uint32_t scancode, uint16_t modstate) {
  uint32_t modifiers = Normalise(modstate), caps = modifiers & VYR_MOD_CAPS_LOCK, keycode;
  if (keymap && scancode < VYR_SCANCODE_COUNT) {
    if (Find(keymap->keycodes, MakeKey(modifiers, scancode), &keycode)) return keycode;
    if (modifiers && FindWithFewer(keymap, scancode, modifiers, caps, &keycode)) return keycode;
    if (caps && FindWithFewer(keymap, scancode, modifiers, 0, &keycode)) return keycode;
  }
  return BuiltInKeycode(scancode, modstate);
}

static uint32_t ExtendedScancode(uint32_t keycode) {
  switch (keycode) {
    case VYR_KEY_LEFT_TAB:
      return VYR_SCANCODE_TAB;
    case VYR_KEY_MULTI_KEY_COMPOSE:
    case VYR_KEY_RIGHT_HYPER:
      return VYR_SCANCODE_APPLICATION;
    case VYR_KEY_LEFT_META:
      return VYR_SCANCODE_LEFT_GUI;
    case VYR_KEY_RIGHT_META:
      return VYR_SCANCODE_RIGHT_GUI;
  }
  return 0;
}

static uint32_t FindInRow(const char *row, uint32_t keycode) {
  const void *place = keycode < 128 ? memchr(row, int(keycode), kRowLength) : nullptr;
  return place ? kFirstOfRows + uint32_t(static_cast<const char *>(place) - row) : 0;
}

static uint32_t BuiltInScancode(uint32_t keycode, uint16_t *modstate) {
  if (!keycode) return 0;
  if (keycode & 0x20000000) return ExtendedScancode(keycode);
  if (keycode & 0x40000000) return keycode & ~0x40000000u;
  if (keycode >= 'a' && keycode <= 'z') return VYR_SCANCODE_A + keycode - 'a';
  if (uint32_t scancode = FindInRow(kPlain, keycode)) return scancode;
  if (keycode == VYR_KEY_DELETE) return VYR_SCANCODE_DELETE;
  bool capital = keycode >= 'A' && keycode <= 'Z';
  uint32_t scancode = capital ? VYR_SCANCODE_A + keycode - 'A' : FindInRow(kShifted, keycode);
  if (scancode) *modstate = VYR_MOD_SHIFT;
  return scancode;
}

uint32_t VYR_GetKeymapScancode(const VYR_Keymap *keymap, uint32_t keycode, uint16_t *modstate) {
  uint16_t ignored;
  if (!modstate) modstate = &ignored;
  *modstate = 0;
  uint32_t key;
  if (!keymap || !Find(keymap->keys, keycode, &key)) return BuiltInScancode(keycode, modstate);
  *modstate = uint16_t(key >> 16);
  return key & 0xFFFF;
}

uint32_t VYR_GetNextKeymapScancode(VYR_Keymap *keymap) {
  if (!keymap) return 0;
  if (keymap->next_reserved < kFirstReserved || keymap->next_reserved > kLastReserved)
    keymap->next_reserved = kFirstReserved;
  return keymap->next_reserved++;
}

static bool DigitsNeedShift(const VYR_Keymap *keymap) {
  for (uint32_t scancode = VYR_SCANCODE_1; scancode <= VYR_SCANCODE_0; ++scancode) {
    if (IsDigit(VYR_GetKeymapKeycode(keymap, scancode, 0))) return false;
    if (!IsDigit(VYR_GetKeymapKeycode(keymap, scancode, VYR_MOD_SHIFT))) return false;
  }
  return true;
}

static void Analyse(VYR_Keymap *keymap) {
  keymap->analysed = true;
  keymap->digits_need_shift = DigitsNeedShift(keymap);
  keymap->latin_letters = keymap->thai_letters = false;
  for (uint32_t scancode = VYR_SCANCODE_A; scancode <= VYR_SCANCODE_D; ++scancode) {
    uint32_t keycode = VYR_GetKeymapKeycode(keymap, scancode, 0);
    if (keycode && keycode < 0x100) keymap->latin_letters = true;  // 0: a letter that the driver has no code for
    if (keycode >= 0xE00 && keycode <= 0xE7F) keymap->thai_letters = true;
    if (keymap->latin_letters || keymap->thai_letters) return;
  }
}

void VYR_SetKeymap(VYR_Keymap *keymap, bool send_event) {
  VYR_Keymap *former = state->current;
  if (former && former->automatic && former != keymap) VYR_DestroyKeymap(former);
  state->current = keymap;
  if (keymap && !keymap->analysed) Analyse(keymap);
  if (send_event) VYR_SendKeymapChangedEvent();
}

VYR_Keymap *VYR_GetCurrentKeymap(bool ignore_options) {
  VYR_Keymap *keymap = state->current;
  if (!keymap || ignore_options) return keymap;
  if (keymap->thai_letters) return nullptr;
  return KeycodeOptions() & kLatinLetters && !keymap->latin_letters ? nullptr : keymap;
}

VYR_Keymap *GetOrMakeCurrentKeymap() {
  if (!state->current && (state->current = VYR_CreateKeymap(true)))
    state->current->analysed = state->current->latin_letters = true;  // it only adds to the built-in table
  return state->current;
}

void VYR_SetCurrentKeymapEntry(uint32_t scancode, uint16_t modstate, uint32_t keycode) {
  VYR_SetKeymapEntry(GetOrMakeCurrentKeymap(), scancode, modstate, keycode);
}

bool KeymapDigitsNeedShift(const VYR_Keymap *keymap) { return keymap && keymap->digits_need_shift; }

void ForgetAutomaticKeymap() {
  if (state->current && state->current->automatic) VYR_DestroyKeymap(state->current);
}
