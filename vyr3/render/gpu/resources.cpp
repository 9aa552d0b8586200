// Textures, buffers, transfer buffers and samplers, and the release of everything. Any thread.
#include "base/errors.h"
#include "formats.h"
#include "gpu_p.h"
#include "misuse.h"

// -- Textures: all that is wrong with a description is told at once --

namespace {
// Checks one description for VYR_CreateGPUTexture. Unlike PipelineCheck it goes on after a
// failure, and collects the outcome in sound. It refers to the caller's description, so it is
// meant to live only for that call.
struct TextureCheck {
  VYR_GPUDevice *device;
  const VYR_GPUTextureCreateInfo &info;
  bool sound = true;

  // Notes a failure when there is one.
  template <Condition kCondition>
  void Expect(bool condition, int line = __builtin_LINE()) {
    // Misuse returns false, so this can only clear the flag. Nothing sets it back to true, and a
    // later check that passes cannot hide an earlier failure.
    if (!condition) sound = Misuse<kCondition>("VYR_CreateGPUTexture", line);
  }
  // True if at least one of the flags is set, not only if all are. The depth check in Usage
  // depends on that.
  bool Uses(uint32_t flags) const { return info.usage & flags; }
  bool WithinSides(uint32_t limit) const { return info.width <= limit && info.height <= limit; }
  // The type is a parameter because Flat asks about plain 2D even when the description is of an
  // array.
  bool Supported(VYR_GPUTextureType type) const {
    return VYR_GPUTextureSupportsFormat(device, info.format, type, info.usage);
  }

  bool All();
  void Usage();
  void Cube();
  void CubeArray();
  void Volume();
  void Flat();
};

// Rules that hold whatever the type. Each is written as the negation of what is forbidden, since
// Expect takes the condition that should hold.
void TextureCheck::Usage() {
  Expect<"For any texture: usage cannot contain both GRAPHICS_STORAGE_READ and SAMPLER">(
      !(Uses(VYR_GPU_TEXTUREUSAGE_SAMPLER) && Uses(VYR_GPU_TEXTUREUSAGE_GRAPHICS_STORAGE_READ)));
  Expect<"For multisample textures: usage cannot contain COMPUTE_STORAGE_WRITE flag">(
      !(info.sample_count && Uses(VYR_GPU_TEXTUREUSAGE_COMPUTE_STORAGE_WRITE)));
  // Names what is allowed, so that the complement catches all the rest. With DEPTH_STENCIL_TARGET
  // and COLOR_TARGET both set, the second is left over and the texture is refused.
  constexpr uint32_t kDepthUsage = VYR_GPU_TEXTUREUSAGE_DEPTH_STENCIL_TARGET | VYR_GPU_TEXTUREUSAGE_SAMPLER;
  Expect<"For depth textures: usage cannot contain any flags except for DEPTH_STENCIL_TARGET and SAMPLER">(
      !(IsDepthFormat(info.format) && Uses(~kDepthUsage)));
  Expect<"For any texture: usage cannot contain SAMPLER for textures with an integer format">(
      !(IsIntegerFormat(info.format) && Uses(VYR_GPU_TEXTUREUSAGE_SAMPLER)));
}

// One layer for each of the six faces, all square and of a single sample; a sample_count of zero
// stands for one.
void TextureCheck::Cube() {
  Expect<"For cube textures: width and height must be identical">(info.width == info.height);
  Expect<"For cube textures: width and height must be <= 16384">(WithinSides(16384));
  Expect<"For cube textures: layer_count_or_depth must be 6">(info.layer_count_or_depth == 6);
  Expect<"For cube textures: sample_count must be VYR_GPU_SAMPLECOUNT_1">(!info.sample_count);
  Expect<"For cube textures: the format is unsupported for the given usage">(Supported(info.type));
}

void TextureCheck::CubeArray() {
  Expect<"For cube array textures: width and height must be identical">(info.width == info.height);
  Expect<"For cube array textures: width and height must be <= 16384">(WithinSides(16384));
  // Counts faces, not cubes: 12 is two cubes and passes, 8 is refused. Zero would pass here, but
  // All has already reported it.
  Expect<"For cube array textures: layer_count_or_depth must be a multiple of 6">(info.layer_count_or_depth % 6 == 0);
  Expect<"For cube array textures: sample_count must be VYR_GPU_SAMPLECOUNT_1">(!info.sample_count);
  Expect<"For cube array textures: the format is unsupported for the given usage">(Supported(info.type));
}

// For this type layer_count_or_depth is the depth, so it has the same limit as the sides: 2048
// passes and 2049 does not.
void TextureCheck::Volume() {
  Expect<"For 3D textures: width, height, and layer_count_or_depth must be <= 2048">(WithinSides(2048) &&
                                                                                     info.layer_count_or_depth <= 2048);
  Expect<"For 3D textures: usage must not contain DEPTH_STENCIL_TARGET">(
      !Uses(VYR_GPU_TEXTUREUSAGE_DEPTH_STENCIL_TARGET));
  Expect<"For 3D textures: sample_count must be VYR_GPU_SAMPLECOUNT_1">(!info.sample_count);
  Expect<"For 3D textures: the format is unsupported for the given usage">(Supported(info.type));
}

// Handles 2D textures and arrays, and also any type that the switch in All does not name.
void TextureCheck::Flat() {
  if (info.type == VYR_GPU_TEXTURETYPE_2D_ARRAY)
    Expect<"For array textures: sample_count must be VYR_GPU_SAMPLECOUNT_1">(!info.sample_count);
  // Written with <= so that zero levels, which All reports by itself, does not bring a second
  // message. A multisample texture with 4 levels fails; with one sample the count is free.
  Expect<"For 2D multisample textures: num_levels must be 1">(!info.sample_count || info.num_levels <= 1);
  Expect<"For 2D textures: the format is unsupported for the given usage">(Supported(VYR_GPU_TEXTURETYPE_2D));
}

bool TextureCheck::All() {
  // The only early end. The checks on usage and support put questions about the format, and their
  // answers would mean nothing for an invalid one.
  if (!IsGPUFormat(info.format)) return Misuse<"Invalid texture format enum!">("VYR_CreateGPUTexture");
  Expect<"For any texture: width, height, and layer_count_or_depth must be >= 1">(info.width && info.height &&
                                                                                  info.layer_count_or_depth);
  Expect<"For any texture: num_levels must be >= 1">(info.num_levels);
  // Put the other way round: any type but 2D passes, and 2D passes only with exactly one layer.
  Expect<"2D textures must have a layer count of 1">(info.type != VYR_GPU_TEXTURETYPE_2D ||
                                                     info.layer_count_or_depth == 1);
  Usage();
  switch (info.type) {
    case VYR_GPU_TEXTURETYPE_CUBE:
      Cube();
      break;
    case VYR_GPU_TEXTURETYPE_CUBE_ARRAY:
      CubeArray();
      break;
    case VYR_GPU_TEXTURETYPE_3D:
      Volume();
      break;
    default:
      Flat();
  }
  return sound;
}
}  // namespace

VYR_GPUTexture *VYR_CreateGPUTexture(VYR_GPUDevice *device, const VYR_GPUTextureCreateInfo *createinfo) {
  if (!HasDevice(device)) return nullptr;
  if (!createinfo) return InvalidParameter("createinfo"), nullptr;
  // The braces set device and info and leave sound at its default of true. Outside debug mode the
  // backend gets the description as it is.
  if (device->debug_mode && !TextureCheck{device, *createinfo}.All()) return nullptr;
  return device->create_texture(device->driver_data, createinfo);
}

// -- Buffers --

VYR_GPUBuffer *VYR_CreateGPUBuffer(VYR_GPUDevice *device, const VYR_GPUBufferCreateInfo *createinfo) {
  if (!HasDevice(device)) return nullptr;
  if (!createinfo) return InvalidParameter("createinfo"), nullptr;
  // Refused in every mode; debug mode only adds the assertion. The error is set after it, so the
  // caller finds the reason whatever the answer to the assertion was. A size of 4 is the smallest
  // that passes.
  if (createinfo->size < 4) {
    if (device->debug_mode) Misuse<"Cannot create a buffer with size less than 4 bytes!">();
    return VYR_SetError("Cannot create a buffer with size less than 4 bytes"), nullptr;
  }
  // The name is optional: without the property it is null, and the backend is given that.
  const char *name = VYR_GetStringProperty(createinfo->props, VYR_PROP_GPU_BUFFER_CREATE_NAME, nullptr);
  return device->create_buffer(device->driver_data, createinfo->usage, createinfo->size, name);
}

VYR_GPUTransferBuffer *VYR_CreateGPUTransferBuffer(VYR_GPUDevice *device,
                                                   const VYR_GPUTransferBufferCreateInfo *createinfo) {
  if (!HasDevice(device)) return nullptr;
  if (!createinfo) return InvalidParameter("createinfo"), nullptr;
  // Only reports; the call then goes on to the size test.
  if (device->debug_mode && createinfo->usage > VYR_GPU_TRANSFERBUFFERUSAGE_DOWNLOAD)
    Misuse<"Invalid transfer buffer usage!">();
  if (createinfo->size < 4) {
    if (device->debug_mode) Misuse<"Cannot create a transfer buffer with size less than 4 bytes!">();
    return VYR_SetError("Cannot create a transfer buffer with size less than 4 bytes"), nullptr;
  }
  const char *name = VYR_GetStringProperty(createinfo->props, VYR_PROP_GPU_TRANSFERBUFFER_CREATE_NAME, nullptr);
  return device->create_transfer_buffer(device->driver_data, createinfo->usage, createinfo->size, name);
}

// Mapping is left to the backend, whose pointer is returned as it comes. A null result can thus
// also mean that a parameter was missing.
void *VYR_MapGPUTransferBuffer(VYR_GPUDevice *device, VYR_GPUTransferBuffer *transfer_buffer, bool cycle) {
  if (!HasDevice(device)) return nullptr;
  if (!transfer_buffer) return InvalidParameter("transfer_buffer"), nullptr;
  return device->map_transfer_buffer(device->driver_data, transfer_buffer, cycle);
}
void VYR_UnmapGPUTransferBuffer(VYR_GPUDevice *device, VYR_GPUTransferBuffer *transfer_buffer) {
  // With a null buffer the right side of || sets the error and yields false, so the backend is not
  // called. The functions below use the same form.
  if (HasDevice(device) && (transfer_buffer || InvalidParameter("transfer_buffer")))
    device->unmap_transfer_buffer(device->driver_data, transfer_buffer);
}

void VYR_SetGPUBufferName(VYR_GPUDevice *device, VYR_GPUBuffer *buffer, const char *text) {
  // Read from left to right, so the first missing parameter is the one that the error names.
  if (HasDevice(device) && (buffer || InvalidParameter("buffer")) && (text || InvalidParameter("text")))
    device->set_buffer_name(device->driver_data, buffer, text);
}
void VYR_SetGPUTextureName(VYR_GPUDevice *device, VYR_GPUTexture *texture, const char *text) {
  if (HasDevice(device) && (texture || InvalidParameter("texture")) && (text || InvalidParameter("text")))
    device->set_texture_name(device->driver_data, texture, text);
}

// -- Samplers --

VYR_GPUSampler *VYR_CreateGPUSampler(VYR_GPUDevice *device, const VYR_GPUSamplerCreateInfo *createinfo) {
  if (!HasDevice(device)) return nullptr;
  if (!createinfo) return InvalidParameter("createinfo"), nullptr;
  // Refused only if the device was made without the feature and the sampler asks for it. The comma
  // drops the false from Misuse and returns null.
  if (device->debug_mode && device->anisotropy_disabled && createinfo->enable_anisotropy)
    return Misuse<"enable_anisotropy must be set to false (FEATURE_ANISOTROPY disabled)">(), nullptr;
  return device->create_sampler(device->driver_data, createinfo);
}

// -- Releases --

template <class Object>
static void Release(VYR_GPUDevice *device, void (*GPUOperations::*release)(void *, Object *), Object *object) {
  // Releasing null does nothing and sets no error, so callers need no test of their own. A null
  // device does set one, even if the object is null too, because it is tested first.
  if (HasDevice(device) && object) (device->*release)(device->driver_data, object);
}

void VYR_ReleaseGPUTexture(VYR_GPUDevice *device, VYR_GPUTexture *texture) {
  // Object is deduced from both the table entry and the argument, so pairing a texture with the
  // release function of another type does not compile.
  Release(device, &GPUOperations::release_texture, texture);
}
void VYR_ReleaseGPUSampler(VYR_GPUDevice *device, VYR_GPUSampler *sampler) {
  Release(device, &GPUOperations::release_sampler, sampler);
}
void VYR_ReleaseGPUBuffer(VYR_GPUDevice *device, VYR_GPUBuffer *buffer) {
  Release(device, &GPUOperations::release_buffer, buffer);
}
void VYR_ReleaseGPUTransferBuffer(VYR_GPUDevice *device, VYR_GPUTransferBuffer *transfer_buffer) {
  Release(device, &GPUOperations::release_transfer_buffer, transfer_buffer);
}
void VYR_ReleaseGPUShader(VYR_GPUDevice *device, VYR_GPUShader *shader) {
  Release(device, &GPUOperations::release_shader, shader);
}
void VYR_ReleaseGPUComputePipeline(VYR_GPUDevice *device, VYR_GPUComputePipeline *compute_pipeline) {
  Release(device, &GPUOperations::release_compute_pipeline, compute_pipeline);
}
// In debug mode a render pass reads the stage counts of its bound pipeline at each draw, through
// the pointer noted at binding. That memory must still be there for draws that follow.
void VYR_ReleaseGPUGraphicsPipeline(VYR_GPUDevice *device, VYR_GPUGraphicsPipeline *graphics_pipeline) {
  Release(device, &GPUOperations::release_graphics_pipeline, graphics_pipeline);
}
