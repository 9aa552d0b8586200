// Triangles on surfaces, plain, shaded or with a texture. Triangles that share an edge cover each pixel once. One
// thread a surface.
#pragma once
#include <vyr3/render.h>

#include "paint.h"
#include "pixel_row.h"

struct TriangleVertex {
  VYR_Point position;  // in half pixels: the middle of the first pixel is (1, 1)
  VYR_Point texel;
  VYR_Color color;
};

// Draws the triangles of one command: what they share is prepared once.
class TriangleDrawer {
 public:
  // texture may be null.
  TriangleDrawer(VYR_Surface *target, VYR_BlendMode mode, VYR_Surface *texture, VYR_TextureAddressMode u_mode,
                 VYR_TextureAddressMode v_mode);

  void Draw(const TriangleVertex *vertices);

 private:
  struct Edges;
  struct Line;
  struct Slope;
  void DrawTexels(const Slope *slopes, int x, int y, int count);
  void DrawShaded(const Slope *slopes, int x, int y, int count);
  bool ReadSmall(const Slope *slopes, int x, int y, uint8_t *to, int count) const;
  void ReadTexels(const Slope *slopes, int x, int y, uint8_t *to, int count) const;
  bool BeginShading();

  SurfaceRecord *target_, *texture_;
  VYR_BlendMode mode_;
  VYR_TextureAddressMode u_mode_, v_mode_;
  bool ready_ = true, copies_ = false;  // copies: texels can be stored as they are
  PixelRow texels_;                     // as the texture has them, on their way to the target
  PixelRow plain_;                      // the same, on their way to shaded_
  PixelRow shaded_;                     // ARGB
};
