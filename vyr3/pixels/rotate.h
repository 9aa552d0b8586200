// Turning pictures by any angle. Positive angles turn clockwise on the screen.
#pragma once
#include <vyr3/surface.h>

// 0 to 3 for multiples of 90 degrees, which move whole pixels; else -1.
int QuarterTurns(double angle);

// The rectangle around a picture of this size after it is turned by angle degrees about centre, and the cosine and the
// negated sine of that angle. stretch: how much wider than high the picture was made before; it is turned as if that
// came afterwards.
void VYR_ComputeRotatedRect(int width, int height, double angle, const VYR_FPoint *centre, VYR_Rect *rect,
                            double *cosine, double *sine, double stretch = 1);

// A new surface with the turned picture, or null. Takes 32-bit surfaces with four 8-bit channels, those of four floats,
// and 8-bit indexed ones with a colour key. rect, cosine and sine are those of VYR_ComputeRotatedRect.
VYR_Surface *VYR_CreateRotatedSurface(VYR_Surface *source, bool smooth, bool flip_x, bool flip_y, const VYR_Rect *rect,
                                      double angle, const VYR_FPoint *centre, double cosine, double sine);

// Pixels in memory, of as many bytes as a format from 8 bits on has.
struct PixelBlock {
  const uint8_t *pixels;
  int pitch, w, h, bytes;
};

// How a picture is to be turned. Smooth: pixels of 4 or 16 bytes are mixed with their neighbours.
struct Turn {
  double angle;
  VYR_FPoint centre;
  bool smooth, flip_x, flip_y;
  double stretch = 1;
};

// A turned picture, read row by row. The pixels must outlive it.
class TurnedPicture {
 public:
  // What the part rect of the rectangle from VYR_ComputeRotatedRect shows.
  TurnedPicture(const PixelBlock &picture, const Turn &turn, const VYR_Rect &rect);

  // The columns of a row where the picture is, and the way through its pixels, in 1/65536.
  struct Run {
    int first, end;
    int64_t x, y;
  };
  Run Row(int y) const;
  // Stores the pixels of the run.
  void Read(const Run &run, void *to) const;

 private:
  template <class Pixel>
  void ReadNearest(const Run &run, uint8_t *to) const;
  template <class Pixel, Pixel (*mix)(const uint8_t *, const uint8_t *, bool, uint32_t, uint32_t)>
  void ReadMixed(const Run &run, uint8_t *to) const;

  PixelBlock picture_;
  VYR_Rect rect_;
  VYR_FPoint centre_;
  bool smooth_, flip_x_, flip_y_;
  int quarters_;  // 0 to 3 for multiples of 90 degrees, which move whole pixels; else -1
  int64_t step_x_, step_y_, row_x_, row_y_;
};

// Fills a surface of the same format and of the size of rect, which is as above.
void TurnPixels(VYR_Surface *source, const Turn &turn, const VYR_Rect &rect, VYR_Surface *turned);
