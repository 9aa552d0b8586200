// The clip, and how the desktop shares it. Any thread.
#pragma once
#include <string>

inline namespace morphos {

std::string ReadClip();               // as the system's programs see it; asks the desktop first
void WriteClip(std::string content);  // for them, and its text for the desktop

}  // namespace morphos
