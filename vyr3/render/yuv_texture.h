// Video frames in memory: the textures of drivers that can't hold such formats, or show them by way of RGB. One thread
// a texture.
#pragma once
#include <vyr3/surface.h>

struct VYR_SW_YUVTexture {
  VYR_PixelFormat format;
  VYR_Colorspace colorspace;
  int w, h;
  uint8_t *planes[3];  // one block of memory; packed frames have one plane, NV12 and NV21 two
  int pitches[3];
};

constexpr bool HasPlanes(VYR_PixelFormat format) {
  return format == VYR_PIXELFORMAT_YV12 || format == VYR_PIXELFORMAT_IYUV || format == VYR_PIXELFORMAT_NV12 ||
         format == VYR_PIXELFORMAT_NV21 || format == VYR_PIXELFORMAT_P010;
}

// A new frame, or null with an error.
VYR_SW_YUVTexture *VYR_SW_CreateYUVTexture(VYR_PixelFormat format, VYR_Colorspace colorspace, int w, int h);
void VYR_SW_DestroyYUVTexture(VYR_SW_YUVTexture *texture);  // null is ignored

// New samples for a part of the frame; rect lies inside it. In the first one pixels holds all planes of that part, one
// after the other.
bool VYR_SW_UpdateYUVTexture(VYR_SW_YUVTexture *texture, const VYR_Rect &rect, const void *pixels, int pitch);
void VYR_SW_UpdateYUVTexturePlanar(VYR_SW_YUVTexture *texture, const VYR_Rect &rect, const uint8_t *y, int y_pitch,
                                   const uint8_t *u, int u_pitch, const uint8_t *v, int v_pitch);
void VYR_SW_UpdateNVTexturePlanar(VYR_SW_YUVTexture *texture, const VYR_Rect &rect, const uint8_t *y, int y_pitch,
                                  const uint8_t *uv, int uv_pitch);

// The frame's memory, to write to. Only frames with planes have it, and only as a whole.
bool VYR_SW_LockYUVTexture(VYR_SW_YUVTexture *texture, void **pixels, int *pitch);

// Writes a part of the frame as w x h pixels of an RGB format.
bool VYR_SW_CopyYUVToRGB(const VYR_SW_YUVTexture *texture, const VYR_Rect &rect, VYR_PixelFormat format, int w, int h,
                         void *pixels, int pitch);
