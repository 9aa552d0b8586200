// Points, lines and rectangles on surfaces of 8 to 32 bits a pixel, cut to the surface's clip rectangle. The surface's
// pixels must be at hand. One thread a surface.
#pragma once
#include <vyr3/surface.h>

#include "pixels/surface_p.h"

// Puts one colour onto pixels, mixed with what is there. Everything that depends on format and mode is prepared once.
class Painter {
 public:
  Painter(VYR_Surface *surface, VYR_BlendMode mode, VYR_Color color);

  // Pixels inside the surface.
  void Area(int x, int y, int w, int h) const;
  void Span(int x, int y, int count) const { Area(x, y, count, 1); }
  void Point(int x, int y) const { Area(x, y, 1, 1); }

  // What lies outside the clip rectangle is left out.
  void Points(const VYR_Point *points, int count) const;
  void Rects(const VYR_Rect *rects, int count) const;
  // A line through all points. Where two parts meet, the pixel is drawn once.
  void Lines(const VYR_Point *points, int count) const;

 private:
  void Line(VYR_Point from, VYR_Point to, bool draw_end) const;
  void Fill(uint8_t *to, int count) const;
  void MixChannels(uint8_t *channels) const;
  void MixOne(uint8_t *to) const;
  void MixByTables(uint8_t *to, int w, int h) const;

  SurfaceRecord *surface_;
  const VYR_PixelFormatDetails &format_;
  bool plain_;          // the colour replaces what is there
  uint32_t pixel_ = 0;  // then this is stored
  // Else each channel becomes channel * scale / 255 + channel * keep / 255 + add, at most 255. Red, green, blue, alpha;
  // for words with a byte for each channel as those lie in memory, and 0 for a byte without one.
  bool words_ = false;
  uint8_t scale_[4] = {}, keep_[4] = {}, add_[4] = {};
};
