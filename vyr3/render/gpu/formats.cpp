// Texture formats: the sizes of their blocks, and their like among pixel formats. Any thread.
#include "formats.h"

#include <algorithm>
#include <iterator>

#include "gpu_p.h"
#include "misuse.h"

// Works out how many bytes texture formats take, which uses they allow and which pixel formats
// match them. BlockOf is the base of the size functions: it turns a format into the bytes and
// sides of its block, a plain texel being a block of 1 by 1. Tables and ranges lean on the numbers
// of VYR_GPUTextureFormat, so the order of that enum is part of this code. Questions about support
// are screened here and then go to the driver. Conversions to and from pixel formats search one
// table for each direction.
struct Block {
  uint32_t bytes, width, height;
};

// Up to the ASTC formats: bytes of a block.
static constexpr uint8_t kBlockBytes[] = {
    0, 1,  1,  2,  4,  2,  4,  8,  4,  2, 2, 2,  4,  // unsigned parts of 1
    8, 16, 16, 8,  16, 16, 16, 16,                   // BC1 to BC7
    1, 2,  4,  2,  4,  8,  2,  4,  8,  4, 8, 16, 4,  // signed parts of 1, and numbers with a point
    1, 2,  4,  2,  4,  8,  4,  8,  16,               // whole numbers
    1, 2,  4,  2,  4,  8,  4,  8,  16,               // signed ones
    4, 4,  8,  16, 16, 16,                           // sRGB, plain and BC
    2, 4,  4,  4,  5};                               // depth and stencil
// The table is indexed by the format itself, so a format added before the ASTC ones needs an entry
// at the same place. This catches a missing entry, but not a wrong order.
static_assert(std::size(kBlockBytes) == VYR_GPU_TEXTUREFORMAT_ASTC_4x4);

// There are three ASTC formats of each size.
static constexpr uint8_t kAstcSizes[][2] = {{4, 4}, {5, 4},  {5, 5},  {6, 5},  {6, 6},   {8, 5},   {8, 6},
                                            {8, 8}, {10, 5}, {10, 6}, {10, 8}, {10, 10}, {12, 10}, {12, 12}};

// An unknown format gives a block of all zeros, so callers must not divide by its sides before
// ruling that out.
static Block BlockOf(VYR_GPUTextureFormat format) {
  if (!IsGPUFormat(format)) return {};
  if (format >= VYR_GPU_TEXTUREFORMAT_ASTC_4x4) {
    // The remainder drops which of the three groups a format is in, as long as each group lists
    // its 14 sizes in the same order. The format 16 places after ASTC_4x4 gives 16 % 14 = 2, a
    // block of 5 by 5.
    const uint8_t(&size)[2] = kAstcSizes[(format - VYR_GPU_TEXTUREFORMAT_ASTC_4x4) % std::size(kAstcSizes)];
    return {16, size[0], size[1]};
  }
  // Two ranges, because the sRGB variants of the BC formats stand apart from the others in the
  // enum.
  bool compressed = (format >= VYR_GPU_TEXTUREFORMAT_BC1 && format <= VYR_GPU_TEXTUREFORMAT_BC6H_UFLOAT) ||
                    (format >= VYR_GPU_TEXTUREFORMAT_BC1_SRGB && format <= VYR_GPU_TEXTUREFORMAT_BC7_SRGB);
  uint32_t side = compressed ? 4 : 1;
  return {kBlockBytes[format], side, side};
}

uint32_t VYR_GPUTextureFormatTexelBlockSize(VYR_GPUTextureFormat format) {
  // The result of Misuse is dropped: the size of an unknown format is 0, by way of the empty
  // block.
  if (!IsGPUFormat(format)) Misuse<"Unrecognized TextureFormat!">();
  return BlockOf(format).bytes;
}

// The defaults are evaluated at the call, so a report carries the name and line of
// Texture_GetBlockWidth or Texture_GetBlockHeight. Renaming or moving those changes what is
// reported.
static uint32_t Unrecognized(const char *function = __builtin_FUNCTION(), int line = __builtin_LINE()) {
  constexpr static Condition kCondition("Unrecognized TextureFormat!");
  ReportGPUMisuse(kCondition.text, function, "src/gpu/VYR_sysgpu", line);
  return 0;
}
static uint32_t Texture_GetBlockWidth(VYR_GPUTextureFormat format) {
  return IsGPUFormat(format) ? BlockOf(format).width : Unrecognized();
}
static uint32_t Texture_GetBlockHeight(VYR_GPUTextureFormat format) {
  return IsGPUFormat(format) ? BlockOf(format).height : Unrecognized();
}

// A result of 0 can mean an unknown format, a side of 0, or a size that doesn't fit in 32 bits.
uint32_t VYR_ComputeGPUTextureFormatSize(VYR_GPUTextureFormat format, uint32_t width, uint32_t height, uint32_t depth) {
  uint64_t block_width = Texture_GetBlockWidth(format), block_height = Texture_GetBlockHeight(format);
  uint64_t bytes = VYR_GPUTextureFormatTexelBlockSize(format);
  // Must come before the divisions: a format without bytes has block sides of 0, too.
  if (!bytes) return 0;
  // Partly covered blocks count in full. BC1 at 10 by 10 has (10 + 3) / 4 = 3 blocks each way, so
  // 9 blocks of 8 bytes, 72 for a depth of 1. The 64-bit sides keep the rounding from wrapping at
  // large widths.
  uint64_t across = (width + block_width - 1) / block_width, down = (height + block_height - 1) / block_height, size;
  // Neither factor can overflow 64 bits, only their product can. RGBA32_FLOAT at 16384 by 16384
  // comes to 2^28 * 16 = 2^32 bytes, one more than UINT32_MAX, and so gives 0.
  bool fits = !__builtin_mul_overflow(across * down, bytes * depth, &size) && size <= UINT32_MAX;
  return fits ? uint32_t(size) : 0;
}

// Compute shaders write no depth, no sRGB, and nothing compressed.
static bool IsComputeWritable(VYR_GPUTextureFormat format) {
  // A format added to the enum between the ends of either range becomes writable without a change
  // here.
  return (format >= VYR_GPU_TEXTUREFORMAT_R8 && format <= VYR_GPU_TEXTUREFORMAT_ABGR2101010) ||
         (format >= VYR_GPU_TEXTUREFORMAT_R8_SNORM && format <= VYR_GPU_TEXTUREFORMAT_RGBA32_INT);
}

bool VYR_GPUTextureSupportsFormat(VYR_GPUDevice *device, VYR_GPUTextureFormat format, VYR_GPUTextureType type,
                                  VYR_GPUTextureUsage usage) {
  if (!HasDevice(device)) return false;
  if (device->debug_mode && !IsGPUFormat(format)) return Misuse<"Invalid texture format enum!">();
  constexpr uint32_t kWrites =
      VYR_GPU_TEXTUREUSAGE_COMPUTE_STORAGE_WRITE | VYR_GPU_TEXTUREUSAGE_COMPUTE_STORAGE_SIMULTANEOUS_READ_WRITE;
  // One write bit is enough to refuse, whatever other uses are asked for, and the driver isn't
  // consulted. This is a plain no, without a report of misuse.
  if (usage & kWrites && !IsComputeWritable(format)) return false;
  return device->supports_texture_format(device->driver_data, format, type, usage);
}

bool VYR_GPUTextureSupportsSampleCount(VYR_GPUDevice *device, VYR_GPUTextureFormat format, VYR_GPUSampleCount count) {
  if (!HasDevice(device)) return false;
  if (device->debug_mode && !IsGPUFormat(format)) return Misuse<"Invalid texture format enum!">();
  return device->supports_sample_count(device->driver_data, format, count);
}

bool IsAlphaToCoverageFormat(VYR_GPUTextureFormat format) {
  // Bytes hold these enum values; one above 255 would not compile inside the braces.
  static constexpr uint8_t kFormats[] = {
      VYR_GPU_TEXTUREFORMAT_A8,           VYR_GPU_TEXTUREFORMAT_RGBA8,        VYR_GPU_TEXTUREFORMAT_RGBA16,
      VYR_GPU_TEXTUREFORMAT_ABGR2101010,  VYR_GPU_TEXTUREFORMAT_BGRA5551,     VYR_GPU_TEXTUREFORMAT_BGRA4444,
      VYR_GPU_TEXTUREFORMAT_BGRA8,        VYR_GPU_TEXTUREFORMAT_BC1,          VYR_GPU_TEXTUREFORMAT_BC2,
      VYR_GPU_TEXTUREFORMAT_BC3,          VYR_GPU_TEXTUREFORMAT_BC7,          VYR_GPU_TEXTUREFORMAT_RGBA8_SNORM,
      VYR_GPU_TEXTUREFORMAT_RGBA16_SNORM, VYR_GPU_TEXTUREFORMAT_RGBA16_FLOAT, VYR_GPU_TEXTUREFORMAT_RGBA32_FLOAT,
      VYR_GPU_TEXTUREFORMAT_RGBA8_UINT,   VYR_GPU_TEXTUREFORMAT_RGBA16_UINT,  VYR_GPU_TEXTUREFORMAT_RGBA32_UINT,
      VYR_GPU_TEXTUREFORMAT_RGBA8_INT,    VYR_GPU_TEXTUREFORMAT_RGBA16_INT};
  // RGBA32_INT is missing from the list because the first range starts with it and runs on through
  // the sRGB formats.
  return std::find(std::begin(kFormats), std::end(kFormats), format) != std::end(kFormats) ||
         (format >= VYR_GPU_TEXTUREFORMAT_RGBA32_INT && format <= VYR_GPU_TEXTUREFORMAT_BC7_SRGB) ||
         (format >= VYR_GPU_TEXTUREFORMAT_ASTC_4x4 && format <= VYR_GPU_TEXTUREFORMAT_ASTC_12x12_FLOAT);
}

struct Match {
  VYR_GPUTextureFormat texture;
  VYR_PixelFormat pixels;
};

// Several texture formats share a pixel format: RGBA8 and its SNORM, UINT and SRGB variants all
// become RGBA32. Going back therefore can't restore the variant.
VYR_PixelFormat VYR_GetPixelFormatFromGPUTextureFormat(VYR_GPUTextureFormat format) {
  static constexpr Match kMatches[] = {{VYR_GPU_TEXTUREFORMAT_RGBA8, VYR_PIXELFORMAT_RGBA32},
                                       {VYR_GPU_TEXTUREFORMAT_RGBA16, VYR_PIXELFORMAT_RGBA64},
                                       {VYR_GPU_TEXTUREFORMAT_ABGR2101010, VYR_PIXELFORMAT_ABGR2101010},
                                       {VYR_GPU_TEXTUREFORMAT_BGR565, VYR_PIXELFORMAT_BGR565},
                                       {VYR_GPU_TEXTUREFORMAT_BGRA5551, VYR_PIXELFORMAT_BGRA5551},
                                       {VYR_GPU_TEXTUREFORMAT_BGRA4444, VYR_PIXELFORMAT_BGRA4444},
                                       {VYR_GPU_TEXTUREFORMAT_BGRA8, VYR_PIXELFORMAT_BGRA32},
                                       {VYR_GPU_TEXTUREFORMAT_RGBA8_SNORM, VYR_PIXELFORMAT_RGBA32},
                                       {VYR_GPU_TEXTUREFORMAT_RGBA16_FLOAT, VYR_PIXELFORMAT_RGBA64_FLOAT},
                                       {VYR_GPU_TEXTUREFORMAT_RGBA32_FLOAT, VYR_PIXELFORMAT_RGBA128_FLOAT},
                                       {VYR_GPU_TEXTUREFORMAT_RGBA8_UINT, VYR_PIXELFORMAT_RGBA32},
                                       {VYR_GPU_TEXTUREFORMAT_RGBA16_UINT, VYR_PIXELFORMAT_RGBA64},
                                       {VYR_GPU_TEXTUREFORMAT_RGBA8_SRGB, VYR_PIXELFORMAT_RGBA32},
                                       {VYR_GPU_TEXTUREFORMAT_BGRA8_SRGB, VYR_PIXELFORMAT_BGRA32}};
  for (const Match &match : kMatches) {
    if (match.texture == format) return match.pixels;
  }
  // Formats without a like, such as the compressed ones, end up here.
  return VYR_PIXELFORMAT_UNKNOWN;
}

// Has its own table since this direction isn't the inverse of the other: RGBX32 and BGRX32 go to
// the formats with alpha, and RGBA32 gives plain RGBA8, never RGBA8_SRGB.
VYR_GPUTextureFormat VYR_GetGPUTextureFormatFromPixelFormat(VYR_PixelFormat format) {
  static constexpr Match kMatches[] = {{VYR_GPU_TEXTUREFORMAT_BGR565, VYR_PIXELFORMAT_BGR565},
                                       {VYR_GPU_TEXTUREFORMAT_BGRA5551, VYR_PIXELFORMAT_BGRA5551},
                                       {VYR_GPU_TEXTUREFORMAT_BGRA4444, VYR_PIXELFORMAT_BGRA4444},
                                       {VYR_GPU_TEXTUREFORMAT_RGBA8, VYR_PIXELFORMAT_RGBA32},
                                       {VYR_GPU_TEXTUREFORMAT_RGBA8, VYR_PIXELFORMAT_RGBX32},
                                       {VYR_GPU_TEXTUREFORMAT_BGRA8, VYR_PIXELFORMAT_BGRA32},
                                       {VYR_GPU_TEXTUREFORMAT_BGRA8, VYR_PIXELFORMAT_BGRX32},
                                       {VYR_GPU_TEXTUREFORMAT_ABGR2101010, VYR_PIXELFORMAT_ABGR2101010},
                                       {VYR_GPU_TEXTUREFORMAT_RGBA16, VYR_PIXELFORMAT_RGBA64},
                                       {VYR_GPU_TEXTUREFORMAT_RGBA16_FLOAT, VYR_PIXELFORMAT_RGBA64_FLOAT},
                                       {VYR_GPU_TEXTUREFORMAT_RGBA32_FLOAT, VYR_PIXELFORMAT_RGBA128_FLOAT}};
  for (const Match &match : kMatches) {
    if (match.pixels == format) return match.texture;
  }
  return VYR_GPU_TEXTUREFORMAT_INVALID;
}
