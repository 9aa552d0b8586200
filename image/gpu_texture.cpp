// Pictures as textures of graphics hardware. The thread that records the copy pass.
#include <vyr3/gpu.h>

#include <cstring>

#include "base/errors.h"
#include "base/surface.h"
#include "format.h"

static bool Check(VYR_GPUDevice *device, VYR_GPUCopyPass *copy_pass) {
  return (device || InvalidParameter("device")) && (copy_pass || InvalidParameter("copy_pass"));
}

static bool FillTransferBuffer(VYR_GPUDevice *device, VYR_GPUTransferBuffer *buffer, const VYR_Surface &surface) {
  auto *to = static_cast<uint8_t *>(VYR_MapGPUTransferBuffer(device, buffer, false));
  if (!to) return false;
  size_t row = size_t(surface.w) * 4;
  for (int y = 0; y < surface.h; ++y) memcpy(to + row * y, RowOf(&surface, y), row);
  VYR_UnmapGPUTransferBuffer(device, buffer);
  return true;
}

// Takes the surface, which may be null.
static VYR_GPUTexture *IMG_UploadSurfaceToGPUTexture(VYR_GPUDevice *device, VYR_GPUCopyPass *copy_pass,
                                                     VYR_Surface *surface, int *width, int *height) {
  if (width) *width = 0;
  if (height) *height = 0;
  OwnedSurface held(surface);
  if (held && held->format != VYR_PIXELFORMAT_RGBA32)
    held = OwnedSurface(VYR_ConvertSurface(held.Get(), VYR_PIXELFORMAT_RGBA32));
  if (!held) return nullptr;
  SurfaceLock lock(held.Get());
  uint32_t w = uint32_t(held->w), h = uint32_t(held->h);

  VYR_GPUTextureCreateInfo info = {};
  info.format = VYR_GPU_TEXTUREFORMAT_RGBA8;
  info.usage = VYR_GPU_TEXTUREUSAGE_SAMPLER | VYR_GPU_TEXTUREUSAGE_COMPUTE_STORAGE_READ;
  info.width = w;
  info.height = h;
  info.layer_count_or_depth = info.num_levels = 1;
  VYR_GPUTransferBufferCreateInfo buffer_info = {};
  buffer_info.size = VYR_ComputeGPUTextureFormatSize(info.format, w, h, 1);
  VYR_GPUTexture *texture = VYR_CreateGPUTexture(device, &info);
  VYR_GPUTransferBuffer *buffer = texture ? VYR_CreateGPUTransferBuffer(device, &buffer_info) : nullptr;
  bool filled = buffer && FillTransferBuffer(device, buffer, *held);
  if (filled) {
    const VYR_GPUTextureTransferInfo source = {buffer, 0, 0, 0};
    const VYR_GPUTextureRegion destination = {texture, 0, 0, 0, 0, 0, w, h, 1};
    VYR_UploadToGPUTexture(copy_pass, &source, &destination, false);
    if (width) *width = held->w;
    if (height) *height = held->h;
  }
  if (buffer) VYR_ReleaseGPUTransferBuffer(device, buffer);  // it stays until the upload is done
  if (filled || !texture) return texture;
  VYR_ReleaseGPUTexture(device, texture);
  return nullptr;
}

VYR_GPUTexture *IMG_LoadGPUTexture(VYR_GPUDevice *device, VYR_GPUCopyPass *copy_pass, const char *file, int *width,
                                   int *height) {
  if (!Check(device, copy_pass)) return nullptr;
  return IMG_UploadSurfaceToGPUTexture(device, copy_pass, IMG_Load(file), width, height);
}
VYR_GPUTexture *IMG_LoadGPUTextureFromStream(VYR_GPUDevice *device, VYR_GPUCopyPass *copy_pass, VYR_IOStream *source,
                                             bool closeio, int *width, int *height) {
  if (!Check(device, copy_pass)) return nullptr;
  return IMG_UploadSurfaceToGPUTexture(device, copy_pass, IMG_LoadFromStream(source, closeio), width, height);
}
VYR_GPUTexture *IMG_LoadTypedGPUTextureFromStream(VYR_GPUDevice *device, VYR_GPUCopyPass *copy_pass,
                                                  VYR_IOStream *source, bool closeio, const char *type, int *width,
                                                  int *height) {
  if (!Check(device, copy_pass)) return nullptr;
  return IMG_UploadSurfaceToGPUTexture(device, copy_pass, IMG_LoadTypedFromStream(source, closeio, type), width,
                                       height);
}
