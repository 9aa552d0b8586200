// The clip, and how the desktop shares it. Any thread.
#pragma once
#include <cstdint>
#include <string>

inline namespace morphos {

std::string ReadClip();  // as the system's programs see it; asks the desktop first
// For them, and its text for the desktop. Returns its number.
int32_t WriteClip(std::string content);

}  // namespace morphos
