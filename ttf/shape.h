// From a string to glyphs. One thread a font.
#pragma once
#include "layout.h"

// Fills in the glyphs of a string, without places; what the font lacks comes from its fallbacks. False with an error.
bool TTF_ShapeText(const TextRun &run, TTF_GlyphPositions *positions);
