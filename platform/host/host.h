// What the user's desktop tells the rest of the platform layer. Any thread.
#pragma once
#include <cstdint>

inline namespace morphos {

// What a raw key types on the keyboard of the user's desktop, 0 for nothing. False without a desktop.
bool HostKeyCharacter(uint8_t raw_key, uint16_t qualifiers, uint32_t *character);

}  // namespace morphos
