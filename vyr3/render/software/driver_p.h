// What the files of the software driver share, with the overlay driver too. One thread a renderer.
#pragma once
#include <algorithm>

#include "software.h"

// What lies far outside any surface comes near enough to calculate with.
inline int Bounded(int value) { return std::clamp(value, -(1 << 27), 1 << 27); }
inline VYR_Rect Bounded(const VYR_Rect &rect) {
  return {Bounded(rect.x), Bounded(rect.y), Bounded(rect.w), Bounded(rect.h)};
}

// Float channels as bytes. Red, green and blue times scale.
VYR_Color ToByteColor(const VYR_FColor &color, float scale);
