/* Graphics hardware for shaders: an interface for drivers to come. The system has none yet, so no device can be made:
   applications see clear refusals, and go on with a renderer or with OpenGL.

   A frame: acquire a command buffer, record passes on it one after the other, submit it. A pass ends before the next
   begins. A command buffer belongs to one thread at a time, and is gone after its submit or cancel. Objects may be
   released as soon as the command buffers that use them are submitted.

   A device in debug mode checks each call and reports misuse as failed assertions; without it, calls reach the driver
   as they are. Missing handles are errors in both. */
#ifndef VYR_GPU_H
#define VYR_GPU_H
#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>
#include <vyr3/pixels.h>
#include <vyr3/properties.h>
#include <vyr3/rect.h>
#include <vyr3/render.h>
#include <vyr3/video.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct VYR_GPUTexture VYR_GPUTexture;
typedef struct VYR_GPUBuffer VYR_GPUBuffer;
typedef struct VYR_GPUTransferBuffer VYR_GPUTransferBuffer;
typedef struct VYR_GPUSampler VYR_GPUSampler;
typedef struct VYR_GPUShader VYR_GPUShader;
typedef struct VYR_GPUComputePipeline VYR_GPUComputePipeline;
typedef struct VYR_GPUGraphicsPipeline VYR_GPUGraphicsPipeline;
typedef struct VYR_GPUFence VYR_GPUFence;
typedef struct VYR_GPUCommandBuffer VYR_GPUCommandBuffer;
typedef struct VYR_GPURenderPass VYR_GPURenderPass;
typedef struct VYR_GPUComputePass VYR_GPUComputePass;
typedef struct VYR_GPUCopyPass VYR_GPUCopyPass;

/* -- Devices -- */

/* Kinds of shader code, one bit each; their meaning is the driver's. */
typedef uint32_t VYR_GPUShaderFormat;

/* Whether a driver takes one of these kinds of code; name may be NULL for any driver. */
bool VYR_GPUSupportsShaderFormats(VYR_GPUShaderFormat formats, const char *name);
bool VYR_GPUSupportsProperties(VYR_PropertiesID props);

/* NULL with an error. Destroy it after all that was made with it. */
VYR_GPUDevice *VYR_CreateGPUDevice(VYR_GPUShaderFormat formats, bool debug_mode, const char *name);
VYR_GPUDevice *VYR_CreateGPUDeviceWithProperties(VYR_PropertiesID props);
void VYR_DestroyGPUDevice(VYR_GPUDevice *device);

/* The drivers there are, by number. */
int VYR_GetNumGPUDrivers(void);
const char *VYR_GetGPUDriver(int index);

const char *VYR_GetGPUDeviceDriver(VYR_GPUDevice *device);
VYR_GPUShaderFormat VYR_GetGPUShaderFormats(VYR_GPUDevice *device);
VYR_PropertiesID VYR_GetGPUDeviceProperties(VYR_GPUDevice *device);

/* -- Texture formats -- */

/* Channels are named in the order of their bytes; those of unequal widths as pixel formats are, from the highest bit
   on. Without a word about it they are parts of 1. */
typedef uint32_t VYR_GPUTextureFormat;
enum {
  VYR_GPU_TEXTUREFORMAT_INVALID,
  VYR_GPU_TEXTUREFORMAT_A8 = 1,
  VYR_GPU_TEXTUREFORMAT_R8,
  VYR_GPU_TEXTUREFORMAT_RG8,
  VYR_GPU_TEXTUREFORMAT_RGBA8,
  VYR_GPU_TEXTUREFORMAT_R16,
  VYR_GPU_TEXTUREFORMAT_RG16,
  VYR_GPU_TEXTUREFORMAT_RGBA16,
  VYR_GPU_TEXTUREFORMAT_ABGR2101010,
  VYR_GPU_TEXTUREFORMAT_BGR565,
  VYR_GPU_TEXTUREFORMAT_BGRA5551,
  VYR_GPU_TEXTUREFORMAT_BGRA4444,
  VYR_GPU_TEXTUREFORMAT_BGRA8,
  VYR_GPU_TEXTUREFORMAT_BC1,
  VYR_GPU_TEXTUREFORMAT_BC2,
  VYR_GPU_TEXTUREFORMAT_BC3,
  VYR_GPU_TEXTUREFORMAT_BC4,
  VYR_GPU_TEXTUREFORMAT_BC5,
  VYR_GPU_TEXTUREFORMAT_BC7,
  VYR_GPU_TEXTUREFORMAT_BC6H_FLOAT,
  VYR_GPU_TEXTUREFORMAT_BC6H_UFLOAT,
  VYR_GPU_TEXTUREFORMAT_R8_SNORM,
  VYR_GPU_TEXTUREFORMAT_RG8_SNORM,
  VYR_GPU_TEXTUREFORMAT_RGBA8_SNORM,
  VYR_GPU_TEXTUREFORMAT_R16_SNORM,
  VYR_GPU_TEXTUREFORMAT_RG16_SNORM,
  VYR_GPU_TEXTUREFORMAT_RGBA16_SNORM,
  VYR_GPU_TEXTUREFORMAT_R16_FLOAT,
  VYR_GPU_TEXTUREFORMAT_RG16_FLOAT,
  VYR_GPU_TEXTUREFORMAT_RGBA16_FLOAT,
  VYR_GPU_TEXTUREFORMAT_R32_FLOAT,
  VYR_GPU_TEXTUREFORMAT_RG32_FLOAT,
  VYR_GPU_TEXTUREFORMAT_RGBA32_FLOAT,
  VYR_GPU_TEXTUREFORMAT_BGR101111_UFLOAT,
  VYR_GPU_TEXTUREFORMAT_R8_UINT,
  VYR_GPU_TEXTUREFORMAT_RG8_UINT,
  VYR_GPU_TEXTUREFORMAT_RGBA8_UINT,
  VYR_GPU_TEXTUREFORMAT_R16_UINT,
  VYR_GPU_TEXTUREFORMAT_RG16_UINT,
  VYR_GPU_TEXTUREFORMAT_RGBA16_UINT,
  VYR_GPU_TEXTUREFORMAT_R32_UINT,
  VYR_GPU_TEXTUREFORMAT_RG32_UINT,
  VYR_GPU_TEXTUREFORMAT_RGBA32_UINT,
  VYR_GPU_TEXTUREFORMAT_R8_INT,
  VYR_GPU_TEXTUREFORMAT_RG8_INT,
  VYR_GPU_TEXTUREFORMAT_RGBA8_INT,
  VYR_GPU_TEXTUREFORMAT_R16_INT,
  VYR_GPU_TEXTUREFORMAT_RG16_INT,
  VYR_GPU_TEXTUREFORMAT_RGBA16_INT,
  VYR_GPU_TEXTUREFORMAT_R32_INT,
  VYR_GPU_TEXTUREFORMAT_RG32_INT,
  VYR_GPU_TEXTUREFORMAT_RGBA32_INT,
  VYR_GPU_TEXTUREFORMAT_RGBA8_SRGB,
  VYR_GPU_TEXTUREFORMAT_BGRA8_SRGB,
  VYR_GPU_TEXTUREFORMAT_BC1_SRGB,
  VYR_GPU_TEXTUREFORMAT_BC2_SRGB,
  VYR_GPU_TEXTUREFORMAT_BC3_SRGB,
  VYR_GPU_TEXTUREFORMAT_BC7_SRGB,
  VYR_GPU_TEXTUREFORMAT_D16,
  VYR_GPU_TEXTUREFORMAT_D24,
  VYR_GPU_TEXTUREFORMAT_D32_FLOAT,
  VYR_GPU_TEXTUREFORMAT_D24_S8,
  VYR_GPU_TEXTUREFORMAT_D32_FLOAT_S8,
  VYR_GPU_TEXTUREFORMAT_ASTC_4x4,
  VYR_GPU_TEXTUREFORMAT_ASTC_5x4,
  VYR_GPU_TEXTUREFORMAT_ASTC_5x5,
  VYR_GPU_TEXTUREFORMAT_ASTC_6x5,
  VYR_GPU_TEXTUREFORMAT_ASTC_6x6,
  VYR_GPU_TEXTUREFORMAT_ASTC_8x5,
  VYR_GPU_TEXTUREFORMAT_ASTC_8x6,
  VYR_GPU_TEXTUREFORMAT_ASTC_8x8,
  VYR_GPU_TEXTUREFORMAT_ASTC_10x5,
  VYR_GPU_TEXTUREFORMAT_ASTC_10x6,
  VYR_GPU_TEXTUREFORMAT_ASTC_10x8,
  VYR_GPU_TEXTUREFORMAT_ASTC_10x10,
  VYR_GPU_TEXTUREFORMAT_ASTC_12x10,
  VYR_GPU_TEXTUREFORMAT_ASTC_12x12,
  VYR_GPU_TEXTUREFORMAT_ASTC_4x4_SRGB,
  VYR_GPU_TEXTUREFORMAT_ASTC_5x4_SRGB,
  VYR_GPU_TEXTUREFORMAT_ASTC_5x5_SRGB,
  VYR_GPU_TEXTUREFORMAT_ASTC_6x5_SRGB,
  VYR_GPU_TEXTUREFORMAT_ASTC_6x6_SRGB,
  VYR_GPU_TEXTUREFORMAT_ASTC_8x5_SRGB,
  VYR_GPU_TEXTUREFORMAT_ASTC_8x6_SRGB,
  VYR_GPU_TEXTUREFORMAT_ASTC_8x8_SRGB,
  VYR_GPU_TEXTUREFORMAT_ASTC_10x5_SRGB,
  VYR_GPU_TEXTUREFORMAT_ASTC_10x6_SRGB,
  VYR_GPU_TEXTUREFORMAT_ASTC_10x8_SRGB,
  VYR_GPU_TEXTUREFORMAT_ASTC_10x10_SRGB,
  VYR_GPU_TEXTUREFORMAT_ASTC_12x10_SRGB,
  VYR_GPU_TEXTUREFORMAT_ASTC_12x12_SRGB,
  VYR_GPU_TEXTUREFORMAT_ASTC_4x4_FLOAT,
  VYR_GPU_TEXTUREFORMAT_ASTC_5x4_FLOAT,
  VYR_GPU_TEXTUREFORMAT_ASTC_5x5_FLOAT,
  VYR_GPU_TEXTUREFORMAT_ASTC_6x5_FLOAT,
  VYR_GPU_TEXTUREFORMAT_ASTC_6x6_FLOAT,
  VYR_GPU_TEXTUREFORMAT_ASTC_8x5_FLOAT,
  VYR_GPU_TEXTUREFORMAT_ASTC_8x6_FLOAT,
  VYR_GPU_TEXTUREFORMAT_ASTC_8x8_FLOAT,
  VYR_GPU_TEXTUREFORMAT_ASTC_10x5_FLOAT,
  VYR_GPU_TEXTUREFORMAT_ASTC_10x6_FLOAT,
  VYR_GPU_TEXTUREFORMAT_ASTC_10x8_FLOAT,
  VYR_GPU_TEXTUREFORMAT_ASTC_10x10_FLOAT,
  VYR_GPU_TEXTUREFORMAT_ASTC_12x10_FLOAT,
  VYR_GPU_TEXTUREFORMAT_ASTC_12x12_FLOAT
};

typedef uint32_t VYR_GPUTextureType;
enum {
  VYR_GPU_TEXTURETYPE_2D,
  VYR_GPU_TEXTURETYPE_2D_ARRAY,
  VYR_GPU_TEXTURETYPE_3D,
  VYR_GPU_TEXTURETYPE_CUBE,
  VYR_GPU_TEXTURETYPE_CUBE_ARRAY
};

typedef uint32_t VYR_GPUTextureUsage;
enum {
  VYR_GPU_TEXTUREUSAGE_SAMPLER = 0x01,
  VYR_GPU_TEXTUREUSAGE_COLOR_TARGET = 0x02,
  VYR_GPU_TEXTUREUSAGE_DEPTH_STENCIL_TARGET = 0x04,
  VYR_GPU_TEXTUREUSAGE_GRAPHICS_STORAGE_READ = 0x08,
  VYR_GPU_TEXTUREUSAGE_COMPUTE_STORAGE_READ = 0x10,
  VYR_GPU_TEXTUREUSAGE_COMPUTE_STORAGE_WRITE = 0x20,
  VYR_GPU_TEXTUREUSAGE_COMPUTE_STORAGE_SIMULTANEOUS_READ_WRITE = 0x40
};

/* Others than 1 mean several samples for each pixel. */
typedef uint32_t VYR_GPUSampleCount;
enum { VYR_GPU_SAMPLECOUNT_1 };

/* Compressed formats store blocks of pixels. How many bytes one has, and a whole picture with its layers; 0 when that
   is more than 32 bits can say. */
uint32_t VYR_GPUTextureFormatTexelBlockSize(VYR_GPUTextureFormat format);
uint32_t VYR_ComputeGPUTextureFormatSize(VYR_GPUTextureFormat format, uint32_t width, uint32_t height, uint32_t depth);

bool VYR_GPUTextureSupportsFormat(VYR_GPUDevice *device, VYR_GPUTextureFormat format, VYR_GPUTextureType type,
                                  VYR_GPUTextureUsage usage);
bool VYR_GPUTextureSupportsSampleCount(VYR_GPUDevice *device, VYR_GPUTextureFormat format,
                                       VYR_GPUSampleCount sample_count);

/* The same pixels as surfaces have them; VYR_PIXELFORMAT_UNKNOWN and 0 when there is no such format. */
VYR_PixelFormat VYR_GetPixelFormatFromGPUTextureFormat(VYR_GPUTextureFormat format);
VYR_GPUTextureFormat VYR_GetGPUTextureFormatFromPixelFormat(VYR_PixelFormat format);

/* -- Textures, buffers and samplers. Each create gives NULL with an error; releasing NULL does nothing. -- */

typedef struct VYR_GPUTextureCreateInfo {
  VYR_GPUTextureType type;
  VYR_GPUTextureFormat format;
  VYR_GPUTextureUsage usage;
  uint32_t width, height;
  uint32_t layer_count_or_depth; /* at least 1 */
  uint32_t num_levels;           /* of detail; at least 1 */
  VYR_GPUSampleCount sample_count;
  VYR_PropertiesID props; /* for the driver */
} VYR_GPUTextureCreateInfo;

VYR_GPUTexture *VYR_CreateGPUTexture(VYR_GPUDevice *device, const VYR_GPUTextureCreateInfo *createinfo);
void VYR_SetGPUTextureName(VYR_GPUDevice *device, VYR_GPUTexture *texture, const char *text);
void VYR_ReleaseGPUTexture(VYR_GPUDevice *device, VYR_GPUTexture *texture);

/* What a buffer is for, one bit each; their meaning is the driver's. */
typedef uint32_t VYR_GPUBufferUsage;
typedef struct VYR_GPUBufferCreateInfo {
  VYR_GPUBufferUsage usage;
  uint32_t size; /* at least 4 */
  VYR_PropertiesID props;
} VYR_GPUBufferCreateInfo;
#define VYR_PROP_GPU_BUFFER_CREATE_NAME "VYR.gpu.buffer.create.name" /* for debuggers; string */

VYR_GPUBuffer *VYR_CreateGPUBuffer(VYR_GPUDevice *device, const VYR_GPUBufferCreateInfo *createinfo);
void VYR_SetGPUBufferName(VYR_GPUDevice *device, VYR_GPUBuffer *buffer, const char *text);
void VYR_ReleaseGPUBuffer(VYR_GPUDevice *device, VYR_GPUBuffer *buffer);

/* Memory that both sides reach: copy passes carry it to buffers and textures, or back. */
typedef uint32_t VYR_GPUTransferBufferUsage;
enum { VYR_GPU_TRANSFERBUFFERUSAGE_UPLOAD, VYR_GPU_TRANSFERBUFFERUSAGE_DOWNLOAD };
typedef struct VYR_GPUTransferBufferCreateInfo {
  VYR_GPUTransferBufferUsage usage;
  uint32_t size; /* at least 4 */
  VYR_PropertiesID props;
} VYR_GPUTransferBufferCreateInfo;
#define VYR_PROP_GPU_TRANSFERBUFFER_CREATE_NAME "VYR.gpu.transferbuffer.create.name" /* for debuggers; string */

VYR_GPUTransferBuffer *VYR_CreateGPUTransferBuffer(VYR_GPUDevice *device,
                                                   const VYR_GPUTransferBufferCreateInfo *createinfo);
void VYR_ReleaseGPUTransferBuffer(VYR_GPUDevice *device, VYR_GPUTransferBuffer *transfer_buffer);

/* Its bytes, until it is unmapped. With cycle the driver may give fresh memory instead of waiting for what is still
   being read; the old content is then undefined. Here and below. */
void *VYR_MapGPUTransferBuffer(VYR_GPUDevice *device, VYR_GPUTransferBuffer *transfer_buffer, bool cycle);
void VYR_UnmapGPUTransferBuffer(VYR_GPUDevice *device, VYR_GPUTransferBuffer *transfer_buffer);

typedef uint32_t VYR_GPUFilter;
enum { VYR_GPU_FILTER_NEAREST, VYR_GPU_FILTER_LINEAR };

typedef uint32_t VYR_GPUSamplerAddressMode;
enum {
  VYR_GPU_SAMPLERADDRESSMODE_REPEAT,
  VYR_GPU_SAMPLERADDRESSMODE_MIRRORED_REPEAT,
  VYR_GPU_SAMPLERADDRESSMODE_CLAMP_TO_EDGE
};

/* 0 is invalid in this and the next three. */
typedef uint32_t VYR_GPUCompareOp;
enum {
  VYR_GPU_COMPAREOP_NEVER = 1,
  VYR_GPU_COMPAREOP_LESS,
  VYR_GPU_COMPAREOP_EQUAL,
  VYR_GPU_COMPAREOP_LESS_OR_EQUAL,
  VYR_GPU_COMPAREOP_GREATER,
  VYR_GPU_COMPAREOP_NOT_EQUAL,
  VYR_GPU_COMPAREOP_GREATER_OR_EQUAL,
  VYR_GPU_COMPAREOP_ALWAYS
};

typedef struct VYR_GPUSamplerCreateInfo {
  VYR_GPUFilter min_filter, mag_filter, mipmap_filter;
  VYR_GPUSamplerAddressMode address_mode_u, address_mode_v, address_mode_w;
  float mip_lod_bias, max_anisotropy;
  VYR_GPUCompareOp compare_op;
  float min_lod, max_lod;
  bool enable_anisotropy, enable_compare;
  VYR_PropertiesID props;
} VYR_GPUSamplerCreateInfo;

VYR_GPUSampler *VYR_CreateGPUSampler(VYR_GPUDevice *device, const VYR_GPUSamplerCreateInfo *createinfo);
void VYR_ReleaseGPUSampler(VYR_GPUDevice *device, VYR_GPUSampler *sampler);

/* -- Shaders and pipelines. Up to 16 samplers, 8 storage textures, 8 storage buffers and 4 uniform buffers each. -- */

typedef uint32_t VYR_GPUShaderStage;
enum { VYR_GPU_SHADERSTAGE_VERTEX, VYR_GPU_SHADERSTAGE_FRAGMENT };

typedef struct VYR_GPUShaderCreateInfo {
  size_t code_size;
  const uint8_t *code;
  const char *entrypoint;
  VYR_GPUShaderFormat format; /* one of the device's */
  VYR_GPUShaderStage stage;
  uint32_t num_samplers, num_storage_textures, num_storage_buffers, num_uniform_buffers;
  VYR_PropertiesID props;
} VYR_GPUShaderCreateInfo;

VYR_GPUShader *VYR_CreateGPUShader(VYR_GPUDevice *device, const VYR_GPUShaderCreateInfo *createinfo);
void VYR_ReleaseGPUShader(VYR_GPUDevice *device, VYR_GPUShader *shader);

typedef struct VYR_GPUComputePipelineCreateInfo {
  size_t code_size;
  const uint8_t *code;
  const char *entrypoint;
  VYR_GPUShaderFormat format;
  uint32_t num_samplers, num_readonly_storage_textures, num_readonly_storage_buffers;
  uint32_t num_readwrite_storage_textures, num_readwrite_storage_buffers;
  uint32_t num_uniform_buffers;
  uint32_t threadcount_x, threadcount_y, threadcount_z; /* of a group; at least 1 */
  VYR_PropertiesID props;
} VYR_GPUComputePipelineCreateInfo;

VYR_GPUComputePipeline *VYR_CreateGPUComputePipeline(VYR_GPUDevice *device,
                                                     const VYR_GPUComputePipelineCreateInfo *createinfo);
void VYR_ReleaseGPUComputePipeline(VYR_GPUDevice *device, VYR_GPUComputePipeline *compute_pipeline);

typedef struct VYR_GPUVertexBufferDescription {
  uint32_t slot, pitch;
  uint32_t per_instance;       /* 0: each vertex has its own */
  uint32_t instance_step_rate; /* must be 0 */
} VYR_GPUVertexBufferDescription;

typedef uint32_t VYR_GPUVertexFormat;
enum {
  VYR_GPU_VERTEXFORMAT_INT = 1,
  VYR_GPU_VERTEXFORMAT_INT2,
  VYR_GPU_VERTEXFORMAT_INT3,
  VYR_GPU_VERTEXFORMAT_INT4,
  VYR_GPU_VERTEXFORMAT_UINT,
  VYR_GPU_VERTEXFORMAT_UINT2,
  VYR_GPU_VERTEXFORMAT_UINT3,
  VYR_GPU_VERTEXFORMAT_UINT4,
  VYR_GPU_VERTEXFORMAT_FLOAT,
  VYR_GPU_VERTEXFORMAT_FLOAT2,
  VYR_GPU_VERTEXFORMAT_FLOAT3,
  VYR_GPU_VERTEXFORMAT_FLOAT4,
  VYR_GPU_VERTEXFORMAT_BYTE2,
  VYR_GPU_VERTEXFORMAT_BYTE4,
  VYR_GPU_VERTEXFORMAT_UBYTE2,
  VYR_GPU_VERTEXFORMAT_UBYTE4,
  VYR_GPU_VERTEXFORMAT_BYTE2_NORM,
  VYR_GPU_VERTEXFORMAT_BYTE4_NORM,
  VYR_GPU_VERTEXFORMAT_UBYTE2_NORM,
  VYR_GPU_VERTEXFORMAT_UBYTE4_NORM,
  VYR_GPU_VERTEXFORMAT_SHORT2,
  VYR_GPU_VERTEXFORMAT_SHORT4,
  VYR_GPU_VERTEXFORMAT_USHORT2,
  VYR_GPU_VERTEXFORMAT_USHORT4,
  VYR_GPU_VERTEXFORMAT_SHORT2_NORM,
  VYR_GPU_VERTEXFORMAT_SHORT4_NORM,
  VYR_GPU_VERTEXFORMAT_USHORT2_NORM,
  VYR_GPU_VERTEXFORMAT_USHORT4_NORM,
  VYR_GPU_VERTEXFORMAT_HALF2,
  VYR_GPU_VERTEXFORMAT_HALF4
};

typedef struct VYR_GPUVertexAttribute {
  uint32_t location; /* in the shader; each only once */
  uint32_t buffer_slot;
  VYR_GPUVertexFormat format;
  uint32_t offset;
} VYR_GPUVertexAttribute;

typedef struct VYR_GPUVertexInputState {
  const VYR_GPUVertexBufferDescription *vertex_buffer_descriptions;
  uint32_t num_vertex_buffers; /* up to 16 */
  const VYR_GPUVertexAttribute *vertex_attributes;
  uint32_t num_vertex_attributes; /* up to 16 */
} VYR_GPUVertexInputState;

typedef uint32_t VYR_GPUPrimitiveType;
enum {
  VYR_GPU_PRIMITIVETYPE_TRIANGLES,
  VYR_GPU_PRIMITIVETYPE_TRIANGLE_STRIP,
  VYR_GPU_PRIMITIVETYPE_LINES,
  VYR_GPU_PRIMITIVETYPE_LINE_STRIP,
  VYR_GPU_PRIMITIVETYPE_POINTS
};

typedef struct VYR_GPURasterizerState {
  uint32_t fill_mode;  /* 0 areas, 1 lines */
  uint32_t cull_mode;  /* 0 none, 1 front, 2 back */
  uint32_t front_face; /* 0 counter-clockwise, 1 clockwise */
  float depth_bias_constant, depth_bias_clamp, depth_bias_slope;
  bool enable_depth_bias, enable_depth_clip;
} VYR_GPURasterizerState;

typedef struct VYR_GPUMultisampleState {
  VYR_GPUSampleCount sample_count;
  uint32_t sample_mask; /* must be 0 */
  bool enable_mask;     /* must be false */
  bool enable_alpha_to_coverage;
} VYR_GPUMultisampleState;

typedef uint32_t VYR_GPUStencilOp;
enum {
  VYR_GPU_STENCILOP_KEEP = 1,
  VYR_GPU_STENCILOP_ZERO,
  VYR_GPU_STENCILOP_REPLACE,
  VYR_GPU_STENCILOP_INCREMENT_AND_CLAMP,
  VYR_GPU_STENCILOP_DECREMENT_AND_CLAMP,
  VYR_GPU_STENCILOP_INVERT,
  VYR_GPU_STENCILOP_INCREMENT_AND_WRAP,
  VYR_GPU_STENCILOP_DECREMENT_AND_WRAP
};

typedef struct VYR_GPUStencilOpState {
  VYR_GPUStencilOp fail_op, pass_op, depth_fail_op;
  VYR_GPUCompareOp compare_op;
} VYR_GPUStencilOpState;

typedef struct VYR_GPUDepthStencilState {
  VYR_GPUCompareOp compare_op;
  VYR_GPUStencilOpState back_stencil_state, front_stencil_state;
  uint8_t compare_mask, write_mask;
  bool enable_depth_test, enable_depth_write, enable_stencil_test;
} VYR_GPUDepthStencilState;

typedef uint32_t VYR_GPUBlendFactor;
enum {
  VYR_GPU_BLENDFACTOR_ZERO = 1,
  VYR_GPU_BLENDFACTOR_ONE,
  VYR_GPU_BLENDFACTOR_SRC_COLOR,
  VYR_GPU_BLENDFACTOR_ONE_MINUS_SRC_COLOR,
  VYR_GPU_BLENDFACTOR_DST_COLOR,
  VYR_GPU_BLENDFACTOR_ONE_MINUS_DST_COLOR,
  VYR_GPU_BLENDFACTOR_SRC_ALPHA,
  VYR_GPU_BLENDFACTOR_ONE_MINUS_SRC_ALPHA,
  VYR_GPU_BLENDFACTOR_DST_ALPHA,
  VYR_GPU_BLENDFACTOR_ONE_MINUS_DST_ALPHA,
  VYR_GPU_BLENDFACTOR_CONSTANT_COLOR,
  VYR_GPU_BLENDFACTOR_ONE_MINUS_CONSTANT_COLOR,
  VYR_GPU_BLENDFACTOR_SRC_ALPHA_SATURATE
};

typedef uint32_t VYR_GPUBlendOp;
enum {
  VYR_GPU_BLENDOP_ADD = 1,
  VYR_GPU_BLENDOP_SUBTRACT,
  VYR_GPU_BLENDOP_REVERSE_SUBTRACT,
  VYR_GPU_BLENDOP_MIN,
  VYR_GPU_BLENDOP_MAX
};

typedef struct VYR_GPUColorTargetBlendState {
  VYR_GPUBlendFactor src_color_blendfactor, dst_color_blendfactor;
  VYR_GPUBlendOp color_blend_op;
  VYR_GPUBlendFactor src_alpha_blendfactor, dst_alpha_blendfactor;
  VYR_GPUBlendOp alpha_blend_op;
  uint8_t color_write_mask; /* a bit for each channel, red lowest */
  bool enable_blend;
  bool enable_color_write_mask;
  uint32_t reserved;
} VYR_GPUColorTargetBlendState;

typedef struct VYR_GPUColorTargetDescription {
  VYR_GPUTextureFormat format;
  VYR_GPUColorTargetBlendState blend_state;
} VYR_GPUColorTargetDescription;

typedef struct VYR_GPUGraphicsPipelineTargetInfo {
  const VYR_GPUColorTargetDescription *color_target_descriptions;
  uint32_t num_color_targets;
  VYR_GPUTextureFormat depth_stencil_format;
  bool has_depth_stencil_target;
} VYR_GPUGraphicsPipelineTargetInfo;

typedef struct VYR_GPUGraphicsPipelineCreateInfo {
  VYR_GPUShader *vertex_shader, *fragment_shader;
  VYR_GPUVertexInputState vertex_input_state;
  VYR_GPUPrimitiveType primitive_type;
  VYR_GPURasterizerState rasterizer_state;
  VYR_GPUMultisampleState multisample_state;
  VYR_GPUDepthStencilState depth_stencil_state;
  VYR_GPUGraphicsPipelineTargetInfo target_info;
  VYR_PropertiesID props;
} VYR_GPUGraphicsPipelineCreateInfo;

VYR_GPUGraphicsPipeline *VYR_CreateGPUGraphicsPipeline(VYR_GPUDevice *device,
                                                       const VYR_GPUGraphicsPipelineCreateInfo *createinfo);
void VYR_ReleaseGPUGraphicsPipeline(VYR_GPUDevice *device, VYR_GPUGraphicsPipeline *graphics_pipeline);

/* -- Command buffers -- */

VYR_GPUCommandBuffer *VYR_AcquireGPUCommandBuffer(VYR_GPUDevice *device);
bool VYR_SubmitGPUCommandBuffer(VYR_GPUCommandBuffer *command_buffer);
/* The fence tells when the work is done; release it. NULL with an error. */
VYR_GPUFence *VYR_SubmitGPUCommandBufferAndAcquireFence(VYR_GPUCommandBuffer *command_buffer);
/* Not after it has acquired a window's texture. */
bool VYR_CancelGPUCommandBuffer(VYR_GPUCommandBuffer *command_buffer);

bool VYR_QueryGPUFence(VYR_GPUDevice *device, VYR_GPUFence *fence);
bool VYR_WaitForGPUFences(VYR_GPUDevice *device, bool wait_all, VYR_GPUFence *const *fences, uint32_t num_fences);
void VYR_ReleaseGPUFence(VYR_GPUDevice *device, VYR_GPUFence *fence);
bool VYR_WaitForGPUIdle(VYR_GPUDevice *device);

/* For debuggers that show recorded commands. */
void VYR_InsertGPUDebugLabel(VYR_GPUCommandBuffer *command_buffer, const char *text);
void VYR_PushGPUDebugGroup(VYR_GPUCommandBuffer *command_buffer, const char *name);
void VYR_PopGPUDebugGroup(VYR_GPUCommandBuffer *command_buffer);

/* Small data for shaders, copied at once; for the draws and dispatches that follow, in this and later passes.
   slot_index goes to 3. */
void VYR_PushGPUVertexUniformData(VYR_GPUCommandBuffer *command_buffer, uint32_t slot_index, const void *data,
                                  uint32_t length);
void VYR_PushGPUFragmentUniformData(VYR_GPUCommandBuffer *command_buffer, uint32_t slot_index, const void *data,
                                    uint32_t length);
void VYR_PushGPUComputeUniformData(VYR_GPUCommandBuffer *command_buffer, uint32_t slot_index, const void *data,
                                   uint32_t length);

/* -- Render passes: drawing into up to 8 colour targets and one for depth and stencil -- */

typedef uint32_t VYR_GPULoadOp;
enum { VYR_GPU_LOADOP_LOAD, VYR_GPU_LOADOP_CLEAR, VYR_GPU_LOADOP_DONT_CARE };
typedef uint32_t VYR_GPUStoreOp;
enum {
  VYR_GPU_STOREOP_STORE,
  VYR_GPU_STOREOP_DONT_CARE,
  VYR_GPU_STOREOP_RESOLVE, /* several samples become one */
  VYR_GPU_STOREOP_RESOLVE_AND_STORE
};

typedef struct VYR_GPUColorTargetInfo {
  VYR_GPUTexture *texture;
  uint32_t mip_level, layer_or_depth_plane;
  VYR_FColor clear_color;
  VYR_GPULoadOp load_op;
  VYR_GPUStoreOp store_op;
  VYR_GPUTexture *resolve_texture;
  uint32_t resolve_mip_level, resolve_layer;
  bool cycle, cycle_resolve_texture;
} VYR_GPUColorTargetInfo;

typedef struct VYR_GPUDepthStencilTargetInfo {
  VYR_GPUTexture *texture;
  float clear_depth;
  VYR_GPULoadOp load_op;
  VYR_GPUStoreOp store_op;
  VYR_GPULoadOp stencil_load_op;
  VYR_GPUStoreOp stencil_store_op;
  bool cycle;
  uint8_t clear_stencil;
} VYR_GPUDepthStencilTargetInfo;

typedef struct VYR_GPUViewport {
  float x, y, w, h, min_depth, max_depth;
} VYR_GPUViewport;

typedef struct VYR_GPUBufferBinding {
  VYR_GPUBuffer *buffer;
  uint32_t offset;
} VYR_GPUBufferBinding;

typedef struct VYR_GPUTextureSamplerBinding {
  VYR_GPUTexture *texture;
  VYR_GPUSampler *sampler;
} VYR_GPUTextureSamplerBinding;

typedef uint32_t VYR_GPUIndexElementSize;
enum { VYR_GPU_INDEXELEMENTSIZE_16BIT, VYR_GPU_INDEXELEMENTSIZE_32BIT };

/* depth_stencil_target_info may be NULL. */
VYR_GPURenderPass *VYR_BeginGPURenderPass(VYR_GPUCommandBuffer *command_buffer,
                                          const VYR_GPUColorTargetInfo *color_target_infos, uint32_t num_color_targets,
                                          const VYR_GPUDepthStencilTargetInfo *depth_stencil_target_info);
void VYR_EndGPURenderPass(VYR_GPURenderPass *render_pass);

void VYR_BindGPUGraphicsPipeline(VYR_GPURenderPass *render_pass, VYR_GPUGraphicsPipeline *graphics_pipeline);
void VYR_SetGPUViewport(VYR_GPURenderPass *render_pass, const VYR_GPUViewport *viewport);
void VYR_SetGPUScissor(VYR_GPURenderPass *render_pass, const VYR_Rect *scissor);
void VYR_SetGPUBlendConstants(VYR_GPURenderPass *render_pass, VYR_FColor blend_constants);
void VYR_SetGPUStencilReference(VYR_GPURenderPass *render_pass, uint8_t reference);

void VYR_BindGPUVertexBuffers(VYR_GPURenderPass *render_pass, uint32_t first_slot, const VYR_GPUBufferBinding *bindings,
                              uint32_t num_bindings);
void VYR_BindGPUIndexBuffer(VYR_GPURenderPass *render_pass, const VYR_GPUBufferBinding *binding,
                            VYR_GPUIndexElementSize index_element_size);
void VYR_BindGPUVertexSamplers(VYR_GPURenderPass *render_pass, uint32_t first_slot,
                               const VYR_GPUTextureSamplerBinding *texture_sampler_bindings, uint32_t num_bindings);
void VYR_BindGPUVertexStorageTextures(VYR_GPURenderPass *render_pass, uint32_t first_slot,
                                      VYR_GPUTexture *const *storage_textures, uint32_t num_bindings);
void VYR_BindGPUVertexStorageBuffers(VYR_GPURenderPass *render_pass, uint32_t first_slot,
                                     VYR_GPUBuffer *const *storage_buffers, uint32_t num_bindings);
void VYR_BindGPUFragmentSamplers(VYR_GPURenderPass *render_pass, uint32_t first_slot,
                                 const VYR_GPUTextureSamplerBinding *texture_sampler_bindings, uint32_t num_bindings);
void VYR_BindGPUFragmentStorageTextures(VYR_GPURenderPass *render_pass, uint32_t first_slot,
                                        VYR_GPUTexture *const *storage_textures, uint32_t num_bindings);
void VYR_BindGPUFragmentStorageBuffers(VYR_GPURenderPass *render_pass, uint32_t first_slot,
                                       VYR_GPUBuffer *const *storage_buffers, uint32_t num_bindings);

void VYR_DrawGPUPrimitives(VYR_GPURenderPass *render_pass, uint32_t num_vertices, uint32_t num_instances,
                           uint32_t first_vertex, uint32_t first_instance);
void VYR_DrawGPUIndexedPrimitives(VYR_GPURenderPass *render_pass, uint32_t num_indices, uint32_t num_instances,
                                  uint32_t first_index, int32_t vertex_offset, uint32_t first_instance);
/* The arguments come from a buffer, one set for each draw. */
void VYR_DrawGPUPrimitivesIndirect(VYR_GPURenderPass *render_pass, VYR_GPUBuffer *buffer, uint32_t offset,
                                   uint32_t draw_count);
void VYR_DrawGPUIndexedPrimitivesIndirect(VYR_GPURenderPass *render_pass, VYR_GPUBuffer *buffer, uint32_t offset,
                                          uint32_t draw_count);

/* -- Compute passes: what they write is given at their start, up to 8 of each -- */

typedef struct VYR_GPUStorageTextureBinding {
  VYR_GPUTexture *texture;
  uint32_t mip_level, layer;
  bool cycle;
} VYR_GPUStorageTextureBinding;

typedef struct VYR_GPUStorageBufferBinding {
  VYR_GPUBuffer *buffer;
  bool cycle;
} VYR_GPUStorageBufferBinding;

VYR_GPUComputePass *VYR_BeginGPUComputePass(VYR_GPUCommandBuffer *command_buffer,
                                            const VYR_GPUStorageTextureBinding *storage_texture_bindings,
                                            uint32_t num_storage_texture_bindings,
                                            const VYR_GPUStorageBufferBinding *storage_buffer_bindings,
                                            uint32_t num_storage_buffer_bindings);
void VYR_EndGPUComputePass(VYR_GPUComputePass *compute_pass);

void VYR_BindGPUComputePipeline(VYR_GPUComputePass *compute_pass, VYR_GPUComputePipeline *compute_pipeline);
void VYR_BindGPUComputeSamplers(VYR_GPUComputePass *compute_pass, uint32_t first_slot,
                                const VYR_GPUTextureSamplerBinding *texture_sampler_bindings, uint32_t num_bindings);
void VYR_BindGPUComputeStorageTextures(VYR_GPUComputePass *compute_pass, uint32_t first_slot,
                                       VYR_GPUTexture *const *storage_textures, uint32_t num_bindings);
void VYR_BindGPUComputeStorageBuffers(VYR_GPUComputePass *compute_pass, uint32_t first_slot,
                                      VYR_GPUBuffer *const *storage_buffers, uint32_t num_bindings);
void VYR_DispatchGPUCompute(VYR_GPUComputePass *compute_pass, uint32_t groupcount_x, uint32_t groupcount_y,
                            uint32_t groupcount_z);
void VYR_DispatchGPUComputeIndirect(VYR_GPUComputePass *compute_pass, VYR_GPUBuffer *buffer, uint32_t offset);

/* -- Copy passes -- */

typedef struct VYR_GPUTextureTransferInfo {
  VYR_GPUTransferBuffer *transfer_buffer;
  uint32_t offset;
  uint32_t pixels_per_row, rows_per_layer; /* 0: without gaps */
} VYR_GPUTextureTransferInfo;

typedef struct VYR_GPUTextureRegion {
  VYR_GPUTexture *texture;
  uint32_t mip_level, layer;
  uint32_t x, y, z, w, h, d;
} VYR_GPUTextureRegion;

typedef struct VYR_GPUTextureLocation {
  VYR_GPUTexture *texture;
  uint32_t mip_level, layer;
  uint32_t x, y, z;
} VYR_GPUTextureLocation;

typedef struct VYR_GPUTransferBufferLocation {
  VYR_GPUTransferBuffer *transfer_buffer;
  uint32_t offset;
} VYR_GPUTransferBufferLocation;

typedef struct VYR_GPUBufferLocation {
  VYR_GPUBuffer *buffer;
  uint32_t offset;
} VYR_GPUBufferLocation;

typedef struct VYR_GPUBufferRegion {
  VYR_GPUBuffer *buffer;
  uint32_t offset, size;
} VYR_GPUBufferRegion;

VYR_GPUCopyPass *VYR_BeginGPUCopyPass(VYR_GPUCommandBuffer *command_buffer);
void VYR_EndGPUCopyPass(VYR_GPUCopyPass *copy_pass);

void VYR_UploadToGPUTexture(VYR_GPUCopyPass *copy_pass, const VYR_GPUTextureTransferInfo *source,
                            const VYR_GPUTextureRegion *destination, bool cycle);
void VYR_UploadToGPUBuffer(VYR_GPUCopyPass *copy_pass, const VYR_GPUTransferBufferLocation *source,
                           const VYR_GPUBufferRegion *destination, bool cycle);
void VYR_CopyGPUTextureToTexture(VYR_GPUCopyPass *copy_pass, const VYR_GPUTextureLocation *source,
                                 const VYR_GPUTextureLocation *destination, uint32_t w, uint32_t h, uint32_t d,
                                 bool cycle);
void VYR_CopyGPUBufferToBuffer(VYR_GPUCopyPass *copy_pass, const VYR_GPUBufferLocation *source,
                               const VYR_GPUBufferLocation *destination, uint32_t size, bool cycle);
/* What is downloaded can be read once the command buffer's fence tells that it is done. */
void VYR_DownloadFromGPUTexture(VYR_GPUCopyPass *copy_pass, const VYR_GPUTextureRegion *source,
                                const VYR_GPUTextureTransferInfo *destination);
void VYR_DownloadFromGPUBuffer(VYR_GPUCopyPass *copy_pass, const VYR_GPUBufferRegion *source,
                               const VYR_GPUTransferBufferLocation *destination);

/* -- Between passes -- */

/* All levels of detail, from the first one. The texture must be for samplers and a colour target. */
void VYR_GenerateMipmapsForGPUTexture(VYR_GPUCommandBuffer *command_buffer, VYR_GPUTexture *texture);

typedef struct VYR_GPUBlitRegion {
  VYR_GPUTexture *texture;
  uint32_t mip_level, layer_or_depth_plane;
  uint32_t x, y, w, h;
} VYR_GPUBlitRegion;

typedef struct VYR_GPUBlitInfo {
  VYR_GPUBlitRegion source, destination;
  VYR_GPULoadOp load_op;
  VYR_FColor clear_color;
  VYR_FlipMode flip_mode;
  VYR_GPUFilter filter;
  bool cycle;
} VYR_GPUBlitInfo;

/* Scales and converts one region into another. */
void VYR_BlitGPUTexture(VYR_GPUCommandBuffer *command_buffer, const VYR_GPUBlitInfo *info);

/* -- Windows. One is claimed before anything else is done with it; a transparent one can't be. -- */

/* How its colours are meant, from 0 to 3, and how pictures are shown, from 0 to 2; their meaning is the driver's. */
typedef uint32_t VYR_GPUSwapchainComposition;
typedef uint32_t VYR_GPUPresentMode;

bool VYR_ClaimWindowForGPUDevice(VYR_GPUDevice *device, VYR_Window *window);
void VYR_ReleaseWindowFromGPUDevice(VYR_GPUDevice *device, VYR_Window *window);
bool VYR_WindowSupportsGPUSwapchainComposition(VYR_GPUDevice *device, VYR_Window *window,
                                               VYR_GPUSwapchainComposition composition);
bool VYR_WindowSupportsGPUPresentMode(VYR_GPUDevice *device, VYR_Window *window, VYR_GPUPresentMode present_mode);
bool VYR_SetGPUSwapchainParameters(VYR_GPUDevice *device, VYR_Window *window, VYR_GPUSwapchainComposition composition,
                                   VYR_GPUPresentMode present_mode);
/* How many frames may wait for the device, from 1 to 3. */
bool VYR_SetGPUAllowedFramesInFlight(VYR_GPUDevice *device, uint32_t count);
VYR_GPUTextureFormat VYR_GetGPUSwapchainTextureFormat(VYR_GPUDevice *device, VYR_Window *window);
bool VYR_WaitForGPUSwapchain(VYR_GPUDevice *device, VYR_Window *window);

/* The texture to draw the window's next picture into; it is shown at the submit. It may be NULL without an error, when
   too many frames wait: leave this one out, or let the second function wait. */
bool VYR_AcquireGPUSwapchainTexture(VYR_GPUCommandBuffer *command_buffer, VYR_Window *window,
                                    VYR_GPUTexture **swapchain_texture);
bool VYR_WaitAndAcquireGPUSwapchainTexture(VYR_GPUCommandBuffer *command_buffer, VYR_Window *window,
                                           VYR_GPUTexture **swapchain_texture);

/* -- A fragment shader of one's own for a renderer on a GPU device -- */

typedef struct VYR_GPURenderState VYR_GPURenderState;

typedef struct VYR_GPURenderStateCreateInfo {
  VYR_GPUShader *fragment_shader;
  int num_sampler_bindings;
  const VYR_GPUTextureSamplerBinding *sampler_bindings;
  int num_storage_textures;
  VYR_GPUTexture *const *storage_textures;
  int num_storage_buffers;
  VYR_GPUBuffer *const *storage_buffers;
} VYR_GPURenderStateCreateInfo;

/* NULL with an error. */
VYR_GPURenderState *VYR_CreateGPURenderState(VYR_Renderer *renderer, const VYR_GPURenderStateCreateInfo *createinfo);
bool VYR_SetGPURenderStateFragmentUniforms(VYR_GPURenderState *state, uint32_t slot_index, const void *data,
                                           uint32_t length);
/* For what is drawn from now on; NULL: the renderer's own shaders. */
bool VYR_SetRenderGPUState(VYR_Renderer *renderer, VYR_GPURenderState *state);
void VYR_DestroyGPURenderState(VYR_GPURenderState *state);

#ifdef __cplusplus
}
#endif
#endif
