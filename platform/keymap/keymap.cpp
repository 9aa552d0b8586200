// Raw keys to characters: the layout of the desktop that the screen is shown on, else the American one. Any thread.
#include <proto/keymap.h>

#include <cctype>

#include "platform/host/host.h"
#include "platform/keymap/inside.h"

inline namespace morphos {
namespace {
// From raw key 0. A NUL types nothing.
constexpr char kPlain[] =
    "`1234567890-=\\\0"
    "0"
    "qwertyuiop[]\0"
    "123"
    "asdfghjkl;'\0\0"
    "456"
    "\0zxcvbnm,./\0"
    ".789"
    " \b\t\r\r\33\177\0\0\0-\0\0\0\0\0"
    "\0\0\0\0\0\0\0\0\0\0()/*+";
constexpr char kShifted[] =
    "~!@#$%^&*()_+|\0"
    "0"
    "QWERTYUIOP{}\0"
    "123"
    "ASDFGHJKL:\"\0\0"
    "456"
    "\0ZXCVBNM<>?\0"
    ".789"
    " \b\t\r\r\33\177\0\0\0-\0\0\0\0\0"
    "\0\0\0\0\0\0\0\0\0\0()/*+";
static_assert(sizeof kPlain == 0x60 && sizeof kShifted == 0x60);

uint32_t AmericanCharacter(uint8_t raw, uint16_t qualifier) {
  if (raw >= sizeof kPlain) return 0;
  bool shift = qualifier & (IEQUALIFIER_LSHIFT | IEQUALIFIER_RSHIFT);
  if ((qualifier & IEQUALIFIER_CAPSLOCK) && isalpha(kPlain[raw])) shift = true;
  return uint8_t(shift ? kShifted[raw] : kPlain[raw]);
}
}  // namespace

uint32_t KeyCharacter(uint8_t raw, uint16_t qualifier) {
  uint32_t character;
  return HostKeyCharacter(raw, qualifier, &character) ? character : AmericanCharacter(raw, qualifier);
}

int16_t MapRawKey(const InputEvent *event, char *buffer, int16_t length, const KeyMap *) {
  if (event->event_class != IECLASS_RAWKEY || event->code >= IECODE_UP_PREFIX) return 0;
  uint32_t character = KeyCharacter(uint8_t(event->code), event->qualifier);
  if (!character || character > 0xFF) return 0;
  if (length < 1) return -1;
  *buffer = char(character);
  return 1;
}
}  // namespace morphos
