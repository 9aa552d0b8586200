// Shaders and pipelines: the first thing that is wrong with a description is told. Any thread.
#include "base/errors.h"
#include "formats.h"
#include "gpu_p.h"
#include "misuse.h"

// -- Shaders --

static bool IsSound(const VYR_GPUDevice &device, const VYR_GPUShaderCreateInfo &info, const char *function) {
  // Zero is tested on its own first. The mask test below would refuse it too, but with the message
  // about an incompatible format.
  if (!info.format) return Misuse<"Shader format cannot be INVALID!">(function);
  // Both sides are bit masks, and one shared bit is enough: format 0b0110 on a device with 0b0100
  // leaves 0b0100 and passes.
  if (!(info.format & device.shader_formats)) return Misuse<"Incompatible shader format for GPU backend">(function);
  // This and the limits below are inclusive: by the message, 16 samplers pass and 17 are refused.
  if (info.num_samplers > kMaxSamplers) return Misuse<"Shader sampler count cannot be higher than 16!">(function);
  if (info.num_storage_textures > kMaxStorage)
    return Misuse<"Shader storage texture count cannot be higher than 8!">(function);
  if (info.num_storage_buffers > kMaxStorage)
    return Misuse<"Shader storage buffer count cannot be higher than 8!">(function);
  if (info.num_uniform_buffers > kMaxUniforms)
    return Misuse<"Shader uniform buffer count cannot be higher than 4!">(function);
  return true;
}

// A null device or description is refused in every mode. The contents of the description are
// looked at only in debug mode; otherwise the backend gets it unchecked.
VYR_GPUShader *VYR_CreateGPUShader(VYR_GPUDevice *device, const VYR_GPUShaderCreateInfo *createinfo) {
  if (!HasDevice(device)) return nullptr;
  if (!createinfo) return InvalidParameter("createinfo"), nullptr;
  // __func__ is handed down because the default argument of Misuse would name IsSound, not the
  // public function that the caller knows.
  if (device->debug_mode && !IsSound(*device, *createinfo, __func__)) return nullptr;
  return device->create_shader(device->driver_data, createinfo);
}

// -- Compute pipelines --

static bool IsSound(const VYR_GPUDevice &device, const VYR_GPUComputePipelineCreateInfo &info, const char *function) {
  // The text is the same as for shaders, but FindRecord also compares the function, so ignoring it
  // there does not silence it here.
  if (!info.format) return Misuse<"Shader format cannot be INVALID!">(function);
  if (!(info.format & device.shader_formats)) return Misuse<"Incompatible shader format for GPU backend">(function);
  if (info.num_readwrite_storage_textures > kMaxStorage)
    return Misuse<"Compute pipeline write-only texture count cannot be higher than 8!">(function);
  if (info.num_readwrite_storage_buffers > kMaxStorage)
    return Misuse<"Compute pipeline write-only buffer count cannot be higher than 8!">(function);
  if (info.num_samplers > kMaxSamplers)
    return Misuse<"Compute pipeline sampler count cannot be higher than 16!">(function);
  if (info.num_readonly_storage_textures > kMaxStorage)
    return Misuse<"Compute pipeline readonly storage texture count cannot be higher than 8!">(function);
  if (info.num_readonly_storage_buffers > kMaxStorage)
    return Misuse<"Compute pipeline readonly storage buffer count cannot be higher than 8!">(function);
  if (info.num_uniform_buffers > kMaxUniforms)
    return Misuse<"Compute pipeline uniform buffer count cannot be higher than 4!">(function);
  // One zero is enough to fail: 8 x 8 x 0 is refused, while a flat dispatch is written as 8 x 8 x
  // 1.
  if (!info.threadcount_x || !info.threadcount_y || !info.threadcount_z)
    return Misuse<"Compute pipeline threadCount dimensions must be at least 1!">(function);
  return true;
}

VYR_GPUComputePipeline *VYR_CreateGPUComputePipeline(VYR_GPUDevice *device,
                                                     const VYR_GPUComputePipelineCreateInfo *createinfo) {
  if (!HasDevice(device)) return nullptr;
  if (!createinfo) return InvalidParameter("createinfo"), nullptr;
  if (device->debug_mode && !IsSound(*device, *createinfo, __func__)) return nullptr;
  return device->create_compute_pipeline(device->driver_data, createinfo);
}

// -- Graphics pipelines --

namespace {
// Checks one description for VYR_CreateGPUGraphicsPipeline. It keeps a reference to the caller's
// structure and copies nothing, so it must not outlive the call that it is made in.
struct PipelineCheck {
  VYR_GPUDevice *device;
  const VYR_GPUGraphicsPipelineCreateInfo &info;

  // The chain of && stops at the first failure, so one report is made for each call. The order
  // counts: Coverage reads the first color target without a null test, and relies on ColorTargets
  // having refused a null array with a count above zero.
  bool All() const {
    return Shaders() && ColorTargets() && DepthTarget() && Coverage() && VertexInput() && Samples() && DepthTests();
  }

 private:
  // Names the public function outright, since the checks are spread over members whose names would
  // mean nothing to the caller. The default for line is evaluated where Wrong is called, so each
  // check reports its own line.
  template <Condition kCondition>
  static bool Wrong(int line = __builtin_LINE()) {
    return Misuse<kCondition>("VYR_CreateGPUGraphicsPipeline", line);
  }
  // The right side of || runs only for a value out of range; it reports and returns false, which
  // becomes the result. Zero is out of range here and in the three tests below, so a field left
  // unset is caught.
  static bool IsFactor(VYR_GPUBlendFactor factor) { return (factor >= 1 && factor <= 13) || BadFactor(); }
  static bool BadFactor() { return Wrong<"Invalid blend factor enum!">(); }
  static bool IsBlendOp(VYR_GPUBlendOp op) { return (op >= 1 && op <= 5) || BadBlendOp(); }
  static bool BadBlendOp() { return Wrong<"Invalid blend op enum!">(); }
  static bool IsCompareOp(VYR_GPUCompareOp op) { return (op >= 1 && op <= 8) || BadCompareOp(); }
  static bool BadCompareOp() { return Wrong<"Invalid compare op enum!">(); }
  static bool IsStencilOp(VYR_GPUStencilOp op) { return (op >= 1 && op <= 8) || BadStencilOp(); }
  static bool BadStencilOp() { return Wrong<"Invalid stencil op enum!">(); }

  bool Shaders() const;
  bool ColorTarget(const VYR_GPUColorTargetDescription &target) const;
  bool ColorTargets() const;
  bool DepthTarget() const;
  bool Coverage() const;
  bool VertexInput() const;
  bool Attributes() const;
  bool Samples() const;
  bool DepthTests() const;
};

bool PipelineCheck::Shaders() const {
  if (!info.vertex_shader) return Wrong<"Vertex shader cannot be NULL!">();
  if (!info.fragment_shader) return Wrong<"Fragment shader cannot be NULL!">();
  return true;
}

// The enum is settled first, so that the questions about depth and device support are put only for
// a known format. The device is asked last, about this exact use: a 2D texture as a color target.
bool PipelineCheck::ColorTarget(const VYR_GPUColorTargetDescription &target) const {
  if (!IsGPUFormat(target.format)) return Wrong<"Invalid texture format enum!">();
  if (IsDepthFormat(target.format)) return Wrong<"Color target formats cannot be a depth format!">();
  if (!VYR_GPUTextureSupportsFormat(device, target.format, VYR_GPU_TEXTURETYPE_2D, VYR_GPU_TEXTUREUSAGE_COLOR_TARGET))
    return Wrong<"Format is not supported for color targets on this device!">();
  const VYR_GPUColorTargetBlendState &blend = target.blend_state;
  // Factors and operations are read only with blending on, so a target without it may leave them
  // all at zero. With it on, a single zero among the six is refused, and the first bad one ends
  // the chain.
  return !blend.enable_blend || (IsFactor(blend.src_color_blendfactor) && IsFactor(blend.dst_color_blendfactor) &&
                                 IsBlendOp(blend.color_blend_op) && IsFactor(blend.src_alpha_blendfactor) &&
                                 IsFactor(blend.dst_alpha_blendfactor) && IsBlendOp(blend.alpha_blend_op));
}

bool PipelineCheck::ColorTargets() const {
  const VYR_GPUGraphicsPipelineTargetInfo &targets = info.target_info;
  // A null array is fine as long as the count is zero, for then the loop below never reads it.
  if (targets.num_color_targets && !targets.color_target_descriptions)
    return Wrong<"Color target descriptions array pointer cannot be NULL if num_color_targets is greater than zero!">();
  for (uint32_t i = 0; i < targets.num_color_targets; ++i) {
    if (!ColorTarget(targets.color_target_descriptions[i])) return false;
  }
  return true;
}

bool PipelineCheck::DepthTarget() const {
  // Without a depth-stencil target the format is not read at all, so it may hold anything.
  if (!info.target_info.has_depth_stencil_target) return true;
  VYR_GPUTextureFormat format = info.target_info.depth_stencil_format;
  if (!IsGPUFormat(format)) return Wrong<"Invalid texture format enum!">();
  if (!IsDepthFormat(format)) return Wrong<"Depth-stencil target format must be a depth format!">();
  if (!VYR_GPUTextureSupportsFormat(device, format, VYR_GPU_TEXTURETYPE_2D, VYR_GPU_TEXTUREUSAGE_DEPTH_STENCIL_TARGET))
    return Wrong<"Format is not supported for depth targets on this device!">();
  return true;
}

bool PipelineCheck::Coverage() const {
  if (!info.multisample_state.enable_alpha_to_coverage) return true;
  // This must come before the format test, which reads element 0: with no color targets there is
  // no such element.
  if (!info.target_info.num_color_targets) return Wrong<"Alpha-to-coverage enabled but no color targets present!">();
  // Only the first color target decides; the formats of the others play no part here.
  if (!IsAlphaToCoverageFormat(info.target_info.color_target_descriptions[0].format))
    return Wrong<"Format is not compatible with alpha-to-coverage!">();
  return true;
}

// Pointers and counts are settled before any element is read. Attributes comes last because it
// walks the attribute array relying on the tests made here.
bool PipelineCheck::VertexInput() const {
  const VYR_GPUVertexInputState &input = info.vertex_input_state;
  if (input.num_vertex_buffers && !input.vertex_buffer_descriptions)
    return Wrong<"Vertex buffer descriptions array pointer cannot be NULL!">();
  if (input.num_vertex_buffers > kMaxVertexBuffers)
    return Wrong<"The number of vertex buffer descriptions in a vertex input state must not exceed 16!">();
  if (input.num_vertex_attributes && !input.vertex_attributes)
    return Wrong<"Vertex attributes array pointer cannot be NULL!">();
  // The bound also keeps the search for duplicates in Attributes small: 16 attributes take at most
  // 120 comparisons.
  if (input.num_vertex_attributes > 16)
    return Wrong<"The number of vertex attributes in a vertex input state must not exceed 16!">();
  for (uint32_t i = 0; i < input.num_vertex_buffers; ++i) {
    if (input.vertex_buffer_descriptions[i].instance_step_rate)
      return Wrong<"For all vertex buffer descriptions, instance_step_rate must be 0!">();
  }
  return Attributes();
}

bool PipelineCheck::Attributes() const {
  const VYR_GPUVertexAttribute *attributes = info.vertex_input_state.vertex_attributes;
  for (uint32_t i = 0; i < info.vertex_input_state.num_vertex_attributes; ++i) {
    VYR_GPUVertexFormat format = attributes[i].format;
    // Zero is refused, and HALF4 is taken as the highest format. A format added after it would be
    // refused until this bound moves.
    if (!format || format > VYR_GPU_VERTEXFORMAT_HALF4) return Wrong<"Invalid vertex format enum!">();
    // Compares each location with those before it, so each pair is seen once. For locations 0, 1,
    // 0 the third attribute meets the first and fails.
    for (uint32_t earlier = 0; earlier < i; ++earlier) {
      if (attributes[earlier].location == attributes[i].location)
        return Wrong<"Each vertex attribute location in a vertex input state must be unique!">();
    }
  }
  return true;
}

bool PipelineCheck::Samples() const {
  if (info.multisample_state.enable_mask) return Wrong<"For multisample states, enable_mask must be false!">();
  if (info.multisample_state.sample_mask) return Wrong<"For multisample states, sample_mask must be 0!">();
  return true;
}

// The operations are read only when their test is enabled. Where one is bad, a bare false is
// returned, because the Is functions have already reported it.
bool PipelineCheck::DepthTests() const {
  const VYR_GPUDepthStencilState &state = info.depth_stencil_state;
  const VYR_GPUStencilOpState &stencil = state.back_stencil_state;
  if (state.enable_depth_test && !IsCompareOp(state.compare_op)) return false;
  if (state.enable_stencil_test && !(IsCompareOp(stencil.compare_op) && IsStencilOp(stencil.fail_op) &&
                                     IsStencilOp(stencil.pass_op) && IsStencilOp(stencil.depth_fail_op)))
    return false;
  // Stands apart from the tests above: it applies even when neither depth nor stencil testing is
  // enabled.
  if (device->depth_clamping_disabled && !info.rasterizer_state.enable_depth_clip)
    return Wrong<"Rasterizer state enable_depth_clip must be set to true (FEATURE_DEPTH_CLAMPING disabled)">();
  return true;
}
}  // namespace

VYR_GPUGraphicsPipeline *VYR_CreateGPUGraphicsPipeline(VYR_GPUDevice *device,
                                                       const VYR_GPUGraphicsPipelineCreateInfo *createinfo) {
  if (!HasDevice(device)) return nullptr;
  if (!createinfo) return InvalidParameter("graphicsPipelineCreateInfo"), nullptr;
  // The check is a temporary that is gone before the backend is called. The backend is reached
  // only if all the checks pass, or outside debug mode.
  if (device->debug_mode && !PipelineCheck{device, *createinfo}.All()) return nullptr;
  return device->create_graphics_pipeline(device->driver_data, createinfo);
}
