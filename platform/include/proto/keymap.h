// keymap.library: what the user's keyboard layout makes of a raw key. Any thread.
#pragma once
#include <proto/input.h>

inline namespace morphos {
#pragma GCC visibility push(default)

struct KeyMap;

// Writes the characters of a IECLASS_RAWKEY event, in ISO 8859-1, and returns their number: 0 for a key that types
// none, -1 when they don't fit. A null keymap is the user's.
int16_t MapRawKey(const InputEvent *event, char *buffer, int16_t length, const KeyMap *keymap);

#pragma GCC visibility pop
}  // namespace morphos
