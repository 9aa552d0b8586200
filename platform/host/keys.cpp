// Keys that type are known by their place, which is the same on all layouts; the others by their symbol.
#include "platform/host/keys.h"

#include <dlfcn.h>
#include <proto/input.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <utility>

#include "platform/host/desktop.h"
#include "platform/host/host.h"

// Turns the key codes and symbols of X11 into raw keys and characters. For a key press, PressedKey
// finds the raw key and Type the character, which may depend on keys typed before. ReadLayout
// tries the whole keyboard in advance; SetLayout puts its result into a shared table, from which
// HostKeyCharacter answers other threads without asking X11. HeldKeys remembers what was reported
// as pressed, so that releases match. The lookups of HostKeyboard need Open first.
inline namespace morphos {
namespace {
constexpr unsigned kFirstPlace = 10;
// Not 0, which is a real raw key in kPlaces.
constexpr uint8_t kNone = 0xFF;
// The index is the code less kFirstPlace: code 24 is entry 14, raw key 0x10.
constexpr uint8_t kPlaces[] = {
    0x01, 0x02, 0x03,  0x04, 0x05, 0x06, 0x07, 0x08, 0x09, 0x0A, 0x0B, 0x0C,               // 1 .. =
    0x41, 0x42, 0x10,  0x11, 0x12, 0x13, 0x14, 0x15, 0x16, 0x17, 0x18, 0x19, 0x1A, 0x1B,   // q .. ]
    0x44, 0x63, 0x20,  0x21, 0x22, 0x23, 0x24, 0x25, 0x26, 0x27, 0x28, 0x29, 0x2A, 0x00,   // a .. '
    0x60, 0x0D, 0x31,  0x32, 0x33, 0x34, 0x35, 0x36, 0x37, 0x38, 0x39, 0x3A, 0x61, kNone,  // z .. /
    0x64, 0x40, kNone,
};
constexpr unsigned kPlaceOfLess = 94;  // left of z on European keyboards

struct SymbolKey {
  uint16_t symbol;
  uint8_t raw;
};
// RawKey searches this before kPlaces, so a key that the user has given one of these symbols acts
// by the symbol, wherever it is. Several symbols may share a raw key.
constexpr SymbolKey kSymbols[] = {
    {0xFF08, 0x41},
    {0xFF09, 0x42},
    {0xFE20, 0x42},
    {0xFF0D, 0x44},
    {0xFF1B, 0x45},
    {0xFFFF, 0x46},  // Backspace ..
    {0xFF63, 0x47},
    {0xFF55, 0x48},
    {0xFF56, 0x49},
    {0xFF52, 0x4C},
    {0xFF54, 0x4D},
    {0xFF53, 0x4E},  // Insert ..
    {0xFF51, 0x4F},
    {0xFF50, 0x70},
    {0xFF57, 0x71},
    {0xFFBE, 0x50},
    {0xFFBF, 0x51},
    {0xFFC0, 0x52},  // .. Home, End, F1
    {0xFFC1, 0x53},
    {0xFFC2, 0x54},
    {0xFFC3, 0x55},
    {0xFFC4, 0x56},
    {0xFFC5, 0x57},
    {0xFFC6, 0x58},
    {0xFFC7, 0x59},
    {0xFFC8, 0x4B},
    {0xFFC9, 0x6F},
    {0xFF61, 0x6D},
    {0xFF13, 0x6E},
    {0xFF14, 0x5F},
    {0xFF6A, 0x5F},  // F11, F12, Print ..
    {0xFF67, 0x6B},  // Menu
    {0xFFE1, 0x60},
    {0xFFE2, 0x61},
    {0xFFE5, 0x62},
    {0xFFE3, 0x63},
    {0xFFE4, 0x63},
    {0xFFE9, 0x64},  // Shift ..
    {0xFFEA, 0x65},
    {0xFE03, 0x65},
    {0xFFEB, 0x66},
    {0xFFEC, 0x67},
    {0xFFE7, 0x64},
    {0xFFE8, 0x65},  // Alt, Super, Meta
    // The number block, with its numbers and without.
    {0xFFB0, 0x0F},
    {0xFF9E, 0x0F},
    {0xFFB1, 0x1D},
    {0xFF9C, 0x1D},
    {0xFFB2, 0x1E},
    {0xFF99, 0x1E},
    {0xFFB3, 0x1F},
    {0xFF9B, 0x1F},
    {0xFFB4, 0x2D},
    {0xFF96, 0x2D},
    {0xFFB5, 0x2E},
    {0xFF9D, 0x2E},
    {0xFFB6, 0x2F},
    {0xFF98, 0x2F},
    {0xFFB7, 0x3D},
    {0xFF95, 0x3D},
    {0xFFB8, 0x3E},
    {0xFF97, 0x3E},
    {0xFFB9, 0x3F},
    {0xFF9A, 0x3F},
    {0xFFAE, 0x3C},
    {0xFFAC, 0x3C},
    {0xFF9F, 0x3C},
    {0xFF8D, 0x43},
    {0xFFAD, 0x4A},
    {0xFFAF, 0x5C},
    {0xFFAA, 0x5D},
    {0xFFAB, 0x5E},
};

// What the number block does without its numbers: Home, Left, Up, Right, Down, Page Up, Page Down, End, nothing,
// Insert, Delete.
constexpr x11::Id kFirstBlockSymbol = 0xFF95;
constexpr uint8_t kBlockKeys[] = {0x70, 0x4F, 0x4C, 0x4E, 0x4D, 0x48, 0x49, 0x71, 0, 0x47, 0x46};

const char *LanguageOfUser() {
  // "C" and "POSIX" are passed over like empty values: with LC_ALL=C and LANG=de_DE.UTF-8 the
  // result is de_DE.UTF-8.
  for (const char *name : {"LC_ALL", "LC_CTYPE", "LANG"}) {
    const char *value = getenv(name);
    if (value && *value && strcmp(value, "C") && strcmp(value, "POSIX")) return value;
  }
  return "en_US.UTF-8";
}

template <class Function>
bool Find(void *library, const char *name, Function *&function) {
  return (function = reinterpret_cast<Function *>(dlsym(library, name)));
}
}  // namespace

void HostKeyboard::Open(const x11::Library *x, x11::Display *display) {
  x_ = x;
  display_ = display;
  // Else a key held down would send a release before each repeated press, and look as if it were
  // let go again and again.
  x->kbSetDetectableAutoRepeat(display, true, nullptr);
  library_ = dlopen("libxkbcommon.so.0", RTLD_NOW);  // without it nothing composes, and some scripts don't work
  if (library_) Find(library_, "xkb_keysym_to_utf32", to_character_);
}

// Reads a table that is large enough to be felt when a program starts, so it waits for the first key.
void HostKeyboard::OpenComposer() {
  // The exchange makes this a single attempt, whether it succeeds or not. The state is set last,
  // when all functions are found, so Compose needs to test nothing else.
  void *library = std::exchange(library_, nullptr);
  if (!library) return;
  void *(*new_context)(int);
  void *(*new_table)(void *, const char *, int);
  void *(*new_state)(void *, int);
  if (!Find(library, "xkb_context_new", new_context) ||
      !Find(library, "xkb_compose_table_new_from_locale", new_table) ||
      !Find(library, "xkb_compose_state_new", new_state) || !Find(library, "xkb_compose_state_feed", composer_.Feed) ||
      !Find(library, "xkb_compose_state_get_status", composer_.Status) ||
      !Find(library, "xkb_compose_state_get_one_sym", composer_.Result) ||
      !Find(library, "xkb_compose_state_reset", composer_.Reset))
    return;
  constexpr int kNothingOfKeymaps = 1;
  void *context = new_context(kNothingOfKeymaps);
  void *table = context ? new_table(context, LanguageOfUser(), 0) : nullptr;
  if (table) composer_.state = new_state(table, 0);
}

x11::Id HostKeyboard::Symbol(unsigned code, unsigned state) const {
  x11::Id symbol = 0;
  x_->kbLookupKeySym(display_, uint8_t(code), state, nullptr, &symbol);
  return symbol;
}

uint8_t HostKeyboard::PressedKey(unsigned code, unsigned state) const {
  // Symbols below the first wrap around to huge numbers and fail the test of size, as those too
  // far above do. 0xFF96 gives entry 1, raw key 0x4F; the digit 0xFFB4 gives 31, beyond the table,
  // and is left to RawKey.
  x11::Id place = Symbol(code, state) - kFirstBlockSymbol;
  uint8_t key = place < std::size(kBlockKeys) ? kBlockKeys[place] : 0;
  return key ? key : RawKey(code);
}

uint8_t HostKeyboard::RawKey(unsigned code) const {
  x11::Id symbol = Symbol(code, 0);
  for (const SymbolKey &key : kSymbols)
    if (key.symbol == symbol) return key.raw;
  if (code == kPlaceOfLess) return 0x30;
  // Codes below kFirstPlace wrap around as well, and so count as having no place.
  uint8_t raw = code - kFirstPlace < std::size(kPlaces) ? kPlaces[code - kFirstPlace] : kNone;
  return raw == kNone ? uint8_t{kLetterKey} : raw;
}

uint32_t HostKeyboard::Character(x11::Id symbol) const {
  if (to_character_) return to_character_(uint32_t(symbol));
  // Without the library: Latin-1 symbols are their own characters, 0x010020AC carries 0x20AC in
  // its lower bits, and keys such as Return or the number block have ASCII in the lowest seven:
  // 0xFFB5 gives 0x35, the digit 5.
  if ((symbol >= 0x20 && symbol <= 0x7E) || (symbol >= 0xA0 && symbol <= 0xFF)) return uint32_t(symbol);
  if (symbol >> 24 == 1) return symbol & 0xFFFFFF;
  bool has_code = (symbol >= 0xFF08 && symbol <= 0xFF1B) || (symbol >= 0xFF80 && symbol <= 0xFFBD) || symbol == 0xFFFF;
  return has_code ? symbol & 0x7F : 0;
}

x11::Id HostKeyboard::Compose(x11::Id symbol) {
  OpenComposer();
  if (!composer_.state) return symbol;
  // These are the library's own numbers for its states, so the order matters.
  enum { kNothing, kComposing, kComposed, kCancelled };
  composer_.Feed(composer_.state, uint32_t(symbol));
  int status = composer_.Status(composer_.state);
  if (status == kNothing) return symbol;
  // The key is swallowed: 0 types nothing, and the character comes with the key that completes the
  // sequence.
  if (status == kComposing) return 0;
  x11::Id result = status == kComposed ? composer_.Result(composer_.state) : 0;
  composer_.Reset(composer_.state);
  return result;
}

uint32_t HostKeyboard::Type(x11::InputEvent *press) {
  x11::Id symbol = 0;
  x_->LookupString(press, nullptr, 0, &symbol, nullptr);
  if (press->state & x11::kAlt) return 0;  // a command
  // Control goes round Compose, so it leaves a begun sequence alone. C gives 0x63 & 0x1F = 3;
  // digits are below '@' and give 0.
  if (press->state & x11::kControl) {
    uint32_t character = Character(symbol);
    return character >= '@' && character < 0x7F ? character & 0x1F : 0;
  }
  return Character(Compose(symbol));
}

KeyLayout HostKeyboard::ReadLayout(unsigned group) const {
  constexpr unsigned kFirstCode = 8, kLastCode = 255;
  // The order is that of the columns in HostKeyCharacter: shift + 2 * caps lock.
  constexpr unsigned kStates[] = {0, x11::kShift, x11::kLock, x11::kLock | x11::kShift};
  KeyLayout layout = {};
  for (unsigned code = kFirstCode; code <= kLastCode; ++code) {
    uint32_t *characters = layout.characters[RawKey(code) & 0x7F];
    for (unsigned state : kStates) {
      x11::Id symbol = Symbol(code, state | group);
      // Where several codes have the same raw key, the first that yields a character wins.
      if (symbol && !*characters) *characters = Character(symbol);
      ++characters;
    }
  }
  return layout;
}

// The prefix keeps even raw key 0 from looking like an empty entry. The release must report what
// was pressed, though Num Lock may have changed the meaning of the code since.
void HeldKeys::Press(unsigned code, uint8_t raw) { ups_[code & 0xFF] = raw | IECODE_UP_PREFIX; }

uint8_t HeldKeys::Release(unsigned code) {
  // The entry is cleared before the search, or it would find itself. With both Control keys down,
  // which share 0x63, only the second release reports anything.
  uint8_t up = std::exchange(ups_[code & 0xFF], 0);
  return up && !memchr(ups_, up, sizeof ups_) ? up : 0;
}

void HeldKeys::Forget() { memset(ups_, 0, sizeof ups_); }

unsigned HeldKeys::TakeQualifiers(const unsigned char *pressed, const HostKeyboard &keyboard) {
  constexpr uint8_t kFirst = 0x60, kCapsLock = 0x62, kLast = 0x67;
  unsigned qualifiers = 0;
  for (unsigned code = 8; code < std::size(ups_); ++code) {
    // One bit for each code: 50 is bit 2 of byte 6.
    bool down = pressed[code / 8] >> code % 8 & 1;
    if (!down) ups_[code] = 0;
    uint8_t raw = down ? keyboard.RawKey(code) : 0;
    // Caps Lock is left out because its state counts, not whether it is down; the viewer adds that
    // itself.
    if (raw < kFirst || raw > kLast || raw == kCapsLock) continue;
    // Qualifiers already down when the window gets the keyboard had no press here; noted now,
    // their release is reported, too.
    Press(code, raw);
    qualifiers |= 1u << (raw - kFirst);
  }
  return qualifiers;
}

// Written by the viewer while others read. Each entry is whole, but during a change a reader may
// meet old and new ones side by side.
static constinit std::atomic<uint32_t> characters[128][4] = {};  // as in KeyLayout

void SetLayout(const KeyLayout &layout) {
  for (size_t key = 0; key < std::size(characters); ++key)
    std::copy_n(layout.characters[key], std::size(characters[key]), characters[key]);
}

bool HostKeyCharacter(uint8_t raw_key, uint16_t qualifiers, uint32_t *character) {
  // Codes with the up prefix are beyond the table, so they fail and leave *character alone.
  if (!FindDesktop() || raw_key >= std::size(characters)) return false;
  int shift = (qualifiers & (IEQUALIFIER_LSHIFT | IEQUALIFIER_RSHIFT)) != 0;
  int caps_lock = (qualifiers & IEQUALIFIER_CAPSLOCK) != 0;
  *character = characters[raw_key][shift + 2 * caps_lock];
  return true;
}
}  // namespace morphos
