// The software driver's data: what its queue functions leave in the vertex buffer for the commands. One thread a
// renderer.
#pragma once
#include <algorithm>

#include "pixels/rotate.h"
#include "render/render_p.h"
#include "triangle.h"

struct SoftwareData {
  VYR_Surface *target;  // of the texture that is drawn into; null: the output
  VYR_Surface *output;  // what the renderer was made for. A window's surface may change and is asked for each time.
};

// Both in pixels; destinations count from the viewport's corner.
struct CopyData {
  VYR_Rect source, destination;
};
struct TurnedCopyData {
  VYR_Rect source, destination;
  Turn turn;
};

// What lies far outside any surface comes near enough to calculate with.
inline int Bounded(int value) { return std::clamp(value, -(1 << 27), 1 << 27); }
inline VYR_Rect Bounded(const VYR_Rect &rect) {
  return {Bounded(rect.x), Bounded(rect.y), Bounded(rect.w), Bounded(rect.h)};
}

inline VYR_Surface *SurfaceOf(const RenderTexture *texture) { return static_cast<VYR_Surface *>(texture->internal); }

// What to draw into now. Null with an error.
VYR_Surface *SW_GetDrawSurface(VYR_Renderer *renderer);
bool SW_RunCommandQueue(VYR_Renderer *renderer, VYR_RenderCommand *first, void *vertices, size_t size);

// Float channels as bytes. Red, green and blue times scale.
VYR_Color ToByteColor(const VYR_FColor &color, float scale);
