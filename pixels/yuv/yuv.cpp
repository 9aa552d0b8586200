// Video frames: not built yet. Every function says so.
#include "pixels/yuv/yuv.h"

#include "base/errors.h"

#define NOT_YET __attribute__((weak))

NOT_YET bool VYR_CalculateYUVSize(VYR_PixelFormat format, int width, int height, size_t *size, size_t *pitch) {
  return NotSupported();
}
NOT_YET bool GetYUVPlanes(int width, int height, VYR_PixelFormat format, const void *pixels, int pitch,
                          const uint8_t **y, const uint8_t **u, const uint8_t **v, int *y_stride, int *uv_stride) {
  return NotSupported();
}
#define CONVERSION(name)                                                                                       \
  NOT_YET bool name(int, int, VYR_PixelFormat, VYR_Colorspace, VYR_PropertiesID, const void *, int, VYR_PixelFormat, \
                    VYR_Colorspace, VYR_PropertiesID, void *, int) {                                           \
    return NotSupported();                                                                                     \
  }
CONVERSION(VYR_ConvertPixels_YUV_to_YUV)
CONVERSION(VYR_ConvertPixels_YUV_to_RGB)
CONVERSION(VYR_ConvertPixels_RGB_to_YUV)
CONVERSION(VYR_ConvertMJPGFrame)
