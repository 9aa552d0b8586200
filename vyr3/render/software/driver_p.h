// What the files of the software driver share, with the overlay driver too. One thread a renderer.
#pragma once
#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "software.h"

// What calculating left just below a whole number counts as that number.
inline constexpr float kAlmost = 1.0f / 128;
inline int Floored(double place) { return Bounded(FloorToInt<int>(place + kAlmost)); }
inline int Truncated(float place) { return Bounded(SaturateToInt<int>(place + std::copysign(kAlmost, place))); }
inline VYR_Rect Truncated(const VYR_FRect &rect) {
  return {Truncated(rect.x), Truncated(rect.y), Truncated(rect.w), Truncated(rect.h)};
}

// Room for the command's vertex data; null with an error.
template <class T>
T *AddVertices(VYR_Renderer *renderer, VYR_RenderCommand *command, int count) {
  size_t size;
  if (count < 0 || !CheckedMultiply(size_t(count), sizeof(T), &size)) return VYR_SetOutOfMemoryError(), nullptr;
  command->data.draw.count = size_t(count);
  return static_cast<T *>(VYR_AllocateRenderVertices(renderer, size, alignof(T), &command->data.draw.first));
}

// Float channels as bytes. Red, green and blue times scale.
VYR_Color ToByteColor(const VYR_FColor &color, float scale);
