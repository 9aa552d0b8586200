// Camera frames, which are JPEG pictures, to other pixel formats. Any thread.
#include "base/errors.h"
#include "base/owner.h"
#include "decode.h"
#include "pixels/format_p.h"
#include "pixels/yuv/planes.h"

// Brings a camera frame into the wanted format over as few steps as it can. VYR_ConvertMJPGFrame
// chooses between three ways: ToVideo for YUV formats with full-range BT.601, decoding straight
// into RGBA32 with sRGB, and for the rest a temporary RGBA32 frame that is converted. ToVideo in
// turn decodes straight into NV12, or into temporary NV12 planes that are converted.
static bool ToVideo(int width, int height, const void *frame, int size, VYR_PixelFormat format,
                    VYR_Colorspace colorspace, VYR_PropertiesID properties, void *pixels, int pitch) {
  if (format == VYR_PIXELFORMAT_NV12) {
    return VYR_DecodeJPEGToNV12(width, height, frame, size, static_cast<uint8_t *>(pixels), pitch);
  }
  size_t bytes, stride;
  if (!VYR_CalculateYUVSize(VYR_PIXELFORMAT_NV12, width, height, &bytes, &stride)) return false;
  OwnedMemory<uint8_t> planes(static_cast<uint8_t *>(VYR_AllocateMemory(bytes)));
  return planes && VYR_DecodeJPEGToNV12(width, height, frame, size, planes.Get(), int(stride)) &&
         VYR_ConvertPixelsAndColorspace(width, height, VYR_PIXELFORMAT_NV12, colorspace, 0, planes.Get(), int(stride),
                                        format, colorspace, properties, pixels, pitch);
}

// source_pitch is the frame's size in bytes.
bool VYR_ConvertMJPGFrame(int width, int height, VYR_PixelFormat, VYR_Colorspace, VYR_PropertiesID, const void *source,
                          int source_pitch, VYR_PixelFormat format, VYR_Colorspace colorspace,
                          VYR_PropertiesID properties, void *destination, int destination_pitch) {
  // Such frames use the full range of samples. Other ranges and depths are made of their colours.
  YUVConversionType type;
  // The order counts: type has a value only after VYR_GetYUVConversionType has succeeded, so it is
  // compared last.
  if (IsFourCC(format) && format != VYR_PIXELFORMAT_P010 &&
      VYR_GetYUVConversionType(format, colorspace, height, &type) && type == kBT601Full) {
    // The colours stay YUV all the way, which saves a round trip through RGB.
    return ToVideo(width, height, source, source_pitch, format, colorspace, properties, destination, destination_pitch);
  }
  auto *pixels = static_cast<uint8_t *>(destination);
  if (format == VYR_PIXELFORMAT_RGBA32 && colorspace == VYR_COLORSPACE_SRGB) {
    return VYR_DecodeJPEG(width, height, source, size_t(source_pitch), pixels, destination_pitch);
  }
  // Rows are packed, 4 * width bytes each, and the memory goes when the function returns, after
  // the conversion has read it.
  OwnedMemory<uint8_t> frame(AllocateFrame(width, height));
  return frame && VYR_DecodeJPEG(width, height, source, size_t(source_pitch), frame.Get(), 4 * width) &&
         VYR_ConvertPixelsAndColorspace(width, height, VYR_PIXELFORMAT_RGBA32, VYR_COLORSPACE_SRGB, 0, frame.Get(),
                                        4 * width, format, colorspace, properties, destination, destination_pitch);
}
