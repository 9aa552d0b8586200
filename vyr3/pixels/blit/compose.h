// The fast blit: it brings rows of pixels into 32-bit words, combines them, and stores them in the destination's
// format. Serves every pair of formats of up to four bytes. One thread a source surface.
#pragma once
#include "pixels/blit/rows.h"
#include "pixels/surface_p.h"

struct Recipe {
  CombineMode mode = kCopy;
  bool modulated = false;  // by the factors that info->flags ask for
  bool keyed = false;      // leave out the pixels of the colour key
  int opacity = -1;        // 0 to 255: takes the place of the source's alpha
  uint8_t padding = 0;     // what a destination without alpha gets there
};

void Compose(const VYR_BlitInfo *info, const Recipe &recipe);

// The recipe that gives the results of VYR_Blit_Slow.
Recipe RecipeFor(const VYR_BlitInfo *info);
