// PNG files through png.library.
#pragma once
#include <proto/png.h>
#include <vyr3_image.h>

// Null with an error; the stream is then back at its place.
VYR_Surface *IMG_LoadPNGWithLibrary(const PngFunctions &png, VYR_IOStream *source);
bool IMG_SavePNGWithLibrary(const PngFunctions &png, VYR_Surface *surface, VYR_IOStream *destination);
