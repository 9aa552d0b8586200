// The picture decoders. Any thread.
#pragma once
#include <vyr3/pixels.h>

#include "base/reader.h"

// PNG to a buffer of 8-bit channels (1: grey, 2: grey and alpha, 3: RGB, 4: RGBA), which the caller frees with
// VYR_FreeMemory; null with an error. Pictures with a palette give one index for each pixel, 0 components, and their
// colours in the 256 entries of palette.
uint8_t *VYR_DecodePNG(BlockReader *reader, int *width, int *height, int *components, VYR_Color *palette);

// JPEG, which must have the size given, to bytes of RGBA, or to the two planes of NV12. False with an error.
bool VYR_DecodeJPEG(int width, int height, const void *data, size_t size, uint8_t *pixels, int pitch);
bool VYR_DecodeJPEGToNV12(int width, int height, const void *data, size_t size, uint8_t *pixels, int pitch);

bool VYR_IsBMP(VYR_IOStream *stream);
bool VYR_IsPNG(VYR_IOStream *stream);
