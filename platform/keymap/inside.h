// The user's keyboard layout for other parts of the platform layer. Any thread.
#pragma once
#include <cstdint>

inline namespace morphos {
uint32_t KeyCharacter(uint8_t raw_key, uint16_t qualifiers);  // what the key types; 0 for nothing
}  // namespace morphos
