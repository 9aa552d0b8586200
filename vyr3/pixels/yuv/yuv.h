// Video frames: layouts, and conversion between them and RGB. Any thread.
#pragma once
#include <vyr3/surface.h>

// Where the planes of a frame lie.
bool GetYUVPlanes(int width, int height, VYR_PixelFormat format, const void *pixels, int pitch, const uint8_t **y,
                  const uint8_t **u, const uint8_t **v, int *y_stride, int *uv_stride);
bool VYR_CalculateYUVSize(VYR_PixelFormat format, int width, int height, size_t *size, size_t *pitch);

// The three conversions that VYR_ConvertPixelsAndColorspace chooses between, all with its arguments.
using YUVConversion = bool(int width, int height, VYR_PixelFormat source_format, VYR_Colorspace source_colorspace,
                           VYR_PropertiesID source_properties, const void *source, int source_pitch,
                           VYR_PixelFormat destination_format, VYR_Colorspace destination_colorspace,
                           VYR_PropertiesID destination_properties, void *destination, int destination_pitch);
YUVConversion VYR_ConvertPixels_YUV_to_YUV, VYR_ConvertPixels_YUV_to_RGB, VYR_ConvertPixels_RGB_to_YUV;

// The same for a motion JPEG frame; source_pitch is its size in bytes.
YUVConversion VYR_ConvertMJPGFrame;
