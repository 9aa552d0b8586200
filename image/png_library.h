// PNG files through png.library.
#pragma once
#include <proto/png.h>
#include <vyr3_image.h>

// Null with an error; the stream is then back at its place.
VYR_Surface *IMG_LoadPNGWithLibrary(const PngFunctions &png, VYR_IOStream *source);
// Level 1 to 9: packs the rows as they are, fast or small. 0: as png.library thinks best.
bool IMG_SavePNGWithLibrary(const PngFunctions &png, VYR_Surface *surface, VYR_IOStream *destination, int level = 0);
