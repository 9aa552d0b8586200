// The user's desktop (X11): when DISPLAY leads to one, the first monitor is shown in a window there as soon as a
// program opens one of its own. Else the screens live in memory. MORPHOS_SCREEN=1024x768 sets that window's size, or
// without a desktop the monitor's. Any thread.
#pragma once
#include <cstdint>

inline namespace morphos {

// What a raw key types on the keyboard of the user's desktop, 0 for nothing. False without a desktop.
bool HostKeyCharacter(uint8_t raw_key, uint16_t qualifiers, uint32_t *character);

}  // namespace morphos
