// The inner loops between video samples and RGB. Any thread.
#pragma once
#include <cstdint>

#include "planes.h"

// Luma and chroma, one sample for two pixels, to 32-bit pixels. The samples of each chroma lie step bytes apart: with 2
// they take turns, in one line.
enum class PixelOrder { kARGB, kABGR, kRGBA, kBGRA };
void YUVRowToRGB(const uint8_t *y, const uint8_t *u, const uint8_t *v, int step, uint32_t *out, int width,
                 PixelOrder order, YUVConversionType type);

// Packs ARGB pixels into 16 bits, or into the bytes red, green, blue.
void PackRGB565(const uint32_t *pixels, uint16_t *out, int width);
void PackRGB24(const uint32_t *pixels, uint8_t *out, int width);

// XRGB pixels to samples of one kind, one for each pixel.
enum class Sample { kY, kU, kV };
void RGBRowToSamples(const uint32_t *pixels, uint8_t *out, int count, Sample sample, YUVConversionType type);
// The mean of each 2 x 2 pixels. Where there is only one row, it is given twice.
void HalveRGBRows(const uint32_t *first, const uint32_t *second, uint32_t *out, int width);

// The same for frames of 10 bits: 2 x 2 pixels of XBGR2101010 at a time.
void ConvertP010ToRGB(const YUVPlanes &from, uint8_t *to, int pitch, int width, int height, YUVConversionType type);
void ConvertRGBToP010(const uint8_t *from, int pitch, const YUVPlanes &to, int width, int height,
                      YUVConversionType type);
