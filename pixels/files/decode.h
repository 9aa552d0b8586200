// The picture decoders: files to plain pixel buffers, which the caller frees with VYR_FreeMemory. Any thread.
#pragma once
#include <vyr3/pixels.h>

#include "reader.h"

// All give 8 bits a channel (1 grey, 2 grey and alpha, 3 RGB, 4 RGBA), or null with an error. requested may ask for
// another number of channels than the file has; 0 takes them as they are.

// PNG. With a palette, pictures that have one give an index for each pixel and fill in their colours; it has 256
// entries.
uint8_t *VYR_DecodePNG(VYR_ImageReader *reader, int *width, int *height, int *components, VYR_Color *palette);

// JPEG. If *width is not 0, the picture must have the size given. The NV12 form writes two planes of that pitch, the
// second behind height rows of the first.
uint8_t *VYR_DecodeJPEG(VYR_ImageReader *reader, int *width, int *height, int *components, int requested);
bool VYR_DecodeJPEGToNV12(int width, int height, const void *data, size_t size, uint8_t *pixels, int pitch);

// Gives the pixels another number of components; takes the old buffer. Null with an error.
uint8_t *ConvertComponents(uint8_t *pixels, int width, int height, int from, int to);

bool VYR_IsBMP(VYR_IOStream *stream);
bool VYR_IsPNG(VYR_IOStream *stream);
