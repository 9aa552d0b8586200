// Reads a drawing.
#pragma once
#include <string_view>

#include "drawing.h"

// Scales the drawing to fit into width and height pixels; of 0, only the other counts, and if both are 0 it keeps its
// own size. False when there is nothing to show, no memory, or too much work.
bool IMG_SVGParse(std::string_view text, int width, int height, IMG_SVGImage *image);
