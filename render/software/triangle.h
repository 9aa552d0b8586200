// Triangles on surfaces, plain, shaded or with a texture. Triangles that share an edge cover each pixel once. One thread
// a surface.
#pragma once
#include <vyr3/render.h>

#include "paint.h"

struct TriangleVertex {
  VYR_Point position;  // in half pixels: the middle of the first pixel is (1, 1)
  VYR_Point texel;
  VYR_Color color;
};

// Draws the triangles of one command: what they share is prepared once.
class TriangleDrawer {
 public:
  // texture may be null; it is read with its own blend mode and colour key, else with that mode.
  TriangleDrawer(VYR_Surface *target, VYR_BlendMode mode, VYR_Surface *texture, VYR_TextureAddressMode u_mode,
                 VYR_TextureAddressMode v_mode);
  ~TriangleDrawer();
  TriangleDrawer(const TriangleDrawer &) = delete;

  void Draw(const TriangleVertex *vertices);

 private:
  struct Edges;
  struct Line;
  void DrawSpan(const Edges &edges, int x, int y, int count);
  void ReadTexels(Line u, Line v, uint8_t *to, int count) const;
  void DrawShaded(const Edges &edges, int x, int y, int count);
  void Shade(const Edges &edges, int x, int y, int count);
  bool IsKey(int i) const;
  bool BeginShading();

  static constexpr int kRow = 512;  // pixels that are worked on at a time

  // A surface over one of the rows below, which blits itself.
  class Row : public SurfaceRecord {
   public:
    ~Row() {
      if (begun_) VYR_DestroySurface(this);
    }
    bool Begin(VYR_PixelFormat format, void *pixels, VYR_BlendMode mode, const SurfaceRecord *like);
    explicit operator bool() const { return begun_; }

   private:
    bool begun_ = false;
  };

  SurfaceRecord *target_, *texture_;
  VYR_BlendMode mode_;
  VYR_TextureAddressMode u_mode_, v_mode_;
  const TriangleVertex *vertices_ = nullptr;
  bool ready_ = false, has_key_ = false;
  uint32_t key_ = 0, key_mask_ = 0;
  Row texels_;  // as the texture has them, to the target
  Row plain_;   // the same, to pixels_
  Row pixels_;  // ARGB, to the target
  alignas(16) uint8_t texel_row_[kRow * 4];
  alignas(16) uint32_t pixel_row_[kRow];
};
