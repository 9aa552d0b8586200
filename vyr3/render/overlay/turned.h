// Copies that are scaled, turned and flipped in one step. One thread a surface.
#pragma once
#include <vyr3/render.h>

struct TurnedCopy {
  VYR_Rect source;
  float x, y, w, h;   // where it lies on the surface before it is turned
  VYR_FPoint center;  // from its corner
  double angle;       // degrees, clockwise
  VYR_FlipMode flip;
  VYR_ScaleMode scale_mode;
  VYR_BlendMode blend;
  VYR_Color color;     // that the picture is multiplied by
  double stretch = 1;  // the width, for a height of 1, of what was a square when it was turned
};

// Draws inside the surface's clip rectangle. Takes pixels of 16 bits, and of four channels with 8 bits.
void OVL_DrawTurned(VYR_Surface *from, VYR_Surface *to, const TurnedCopy &copy);
