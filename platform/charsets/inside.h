// Characters of the system's texts for other parts of the platform layer. Any thread.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

inline namespace morphos {
uint32_t NextUtf8(std::string_view *text);  // takes it off the text, which isn't empty; '?' for what is damaged
std::string EncodeUtf8(uint32_t character);
}  // namespace morphos
