// What the numbers of texture formats say. Any thread.
#pragma once
#include <vyr3/gpu.h>

constexpr bool IsGPUFormat(VYR_GPUTextureFormat format) {
  return format > VYR_GPU_TEXTUREFORMAT_INVALID && format <= VYR_GPU_TEXTUREFORMAT_ASTC_12x12_FLOAT;
}
constexpr bool IsDepthFormat(VYR_GPUTextureFormat format) {
  return format >= VYR_GPU_TEXTUREFORMAT_D16 && format <= VYR_GPU_TEXTUREFORMAT_D32_FLOAT_S8;
}
// Whole numbers of 8 and 16 bits: they can't be sampled.
constexpr bool IsIntegerFormat(VYR_GPUTextureFormat format) {
  return (format >= VYR_GPU_TEXTUREFORMAT_R8_UINT && format <= VYR_GPU_TEXTUREFORMAT_RGBA16_UINT) ||
         (format >= VYR_GPU_TEXTUREFORMAT_R8_INT && format <= VYR_GPU_TEXTUREFORMAT_RGBA16_INT);
}
// Those with alpha.
bool IsAlphaToCoverageFormat(VYR_GPUTextureFormat format);
