// The colour names that XPM files use. Constant.
#pragma once
#include <cstdint>

struct NamedColor {
  const char *name;
  uint32_t argb;
};
// "none" and the plain colours come first, because an abbreviation means the first name that it begins.
constexpr int kXPMColorCount = 683;
extern const NamedColor kXPMColors[kXPMColorCount];
