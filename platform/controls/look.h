// Colors and measures that the controls share.
#pragma once
#include <cstdint>

inline namespace morphos {
namespace controls {
constexpr uint32_t kPaper = 0xFFE6E9EC, kInk = 0xFF20262C, kPale = 0xFF9AA3AB, kSheet = 0xFFFFFFFF, kFace = 0xFFF6F7F9,
                   kChosen = 0xFF4F7CAC, kChosenPale = 0xFFC3D3E4, kPressed = 0xFFD3DCE5, kBar = 0xFFD6DADF;
constexpr int kLineHeight = 18, kLineGap = 1;  // gap: above the letters of a line
constexpr int kMargin = 14;
}  // namespace controls
}  // namespace morphos
