// Render passes. One thread a command buffer.
#include <algorithm>

#include "command_buffer.h"

// -- The start --

static bool Resolves(VYR_GPUStoreOp op) {
  // These are the two store operations that need a resolve texture; CheckDepthTarget refuses both.
  return op == VYR_GPU_STOREOP_RESOLVE || op == VYR_GPU_STOREOP_RESOLVE_AND_STORE;
}

namespace {
// All for VYR_BeginGPURenderPass.
template <Condition kCondition>
bool Wrong(int line = __builtin_LINE()) {
  // The helpers below run inside VYR_BeginGPURenderPass, so their reports carry its name and not
  // their own. The line is still that of the single check.
  return Misuse<kCondition>("VYR_BeginGPURenderPass", line);
}

// Takes the description of the color target and the texture to resolve into. The null test must
// stay first, since the next line binds a reference through the pointer.
bool CheckResolve(const VYR_GPUTextureCreateInfo &texture, const VYR_GPUTexture *target) {
  if (!target) return Wrong<"Store op is RESOLVE or RESOLVE_AND_STORE but resolve_texture is NULL!">();
  const VYR_GPUTextureCreateInfo &resolved = target->info;
  // A sample_count of zero stands for one sample. So the source must be nonzero here, and the
  // resolve texture must be zero in the next test.
  if (!texture.sample_count) return Wrong<"Store op is RESOLVE or RESOLVE_AND_STORE but texture is not multisample!">();
  if (resolved.sample_count) return Wrong<"Resolve texture must have a sample count of 1!">();
  if (resolved.format != texture.format)
    return Wrong<"Resolve texture must have the same format as its corresponding color target!">();
  if (resolved.type == VYR_GPU_TEXTURETYPE_3D) return Wrong<"Resolve texture must not be of TEXTURETYPE_3D!">();
  if (!(resolved.usage & VYR_GPU_TEXTUREUSAGE_COLOR_TARGET))
    return Wrong<"Resolve texture usage must include COLOR_TARGET!">();
  return true;
}

// The texture must be there before anything else is tested, as the other tests read its
// description. The first failure ends the check, with one report.
bool CheckColorTarget(const VYR_GPUColorTargetInfo &target) {
  if (!target.texture) return Wrong<"Color target texture cannot be NULL!">();
  const VYR_GPUTextureCreateInfo &texture = target.texture->info;
  if (target.cycle && target.load_op == VYR_GPU_LOADOP_LOAD)
    return Wrong<"Cannot cycle color target when load op is LOAD!">();
  // The resolve texture is looked at only if the store operation uses it; with another one it may
  // be null. CheckResolve has made its own report by the time false comes back.
  if (Resolves(target.store_op) && !CheckResolve(texture, target.resolve_texture)) return false;
  // Indices start at zero, so the count itself is already too high: with 6 layers, 0 to 5 pass and
  // 6 is refused. The same field holds the depth of a 3D texture, so this covers depth planes as
  // well.
  if (target.layer_or_depth_plane >= texture.layer_count_or_depth)
    return Wrong<"Color target layer index must be less than the texture's layer count!">();
  // As with layers, a texture with num_levels 1 takes only mip level 0.
  if (target.mip_level >= texture.num_levels)
    return Wrong<"Color target mip level must be less than the texture's level count!">();
  return true;
}

// Depth and stencil share one texture but have load and store operations of their own, so the
// tests on those look at both.
bool CheckDepthTarget(const VYR_GPUDepthStencilTargetInfo &target) {
  if (!target.texture) return Wrong<"Depth target texture cannot be NULL!">();
  const VYR_GPUTextureCreateInfo &texture = target.texture->info;
  if (!(texture.usage & VYR_GPU_TEXTUREUSAGE_DEPTH_STENCIL_TARGET))
    return Wrong<"Depth target must have been created with the DEPTH_STENCIL_TARGET usage flag!">();
  // Inclusive: 255 layers pass and 256 do not. It looks at the whole texture, not at the layer
  // that is to be drawn to.
  if (texture.layer_count_or_depth > 255) return Wrong<"Cannot bind a depth texture with more than 255 layers!">();
  // One LOAD is enough to forbid cycling, since both halves live in the texture that would be
  // cycled.
  if (target.cycle && (target.load_op == VYR_GPU_LOADOP_LOAD || target.stencil_load_op == VYR_GPU_LOADOP_LOAD))
    return Wrong<"Cannot cycle depth target when load op or stencil load op is LOAD!">();
  if (Resolves(target.store_op) || Resolves(target.stencil_store_op))
    return Wrong<"RESOLVE store ops are not supported for depth-stencil targets!">();
  return true;
}
}  // namespace

// Keeps the smallest width and the smallest height, each on its own. Targets of 1920 x 1080 and
// 1280 x 1440 give 1280 x 1080, a size that neither of them has.
static void AddTarget(VYR_GPURenderPass &pass, const VYR_GPUTextureCreateInfo &texture) {
  pass.target_min_width = std::min(pass.target_min_width, texture.width);
  pass.target_min_height = std::min(pass.target_min_height, texture.height);
}

// The result points at the pass kept inside the command buffer. Nothing is allocated, there is
// nothing to free, and a later pass on the same buffer gets the same pointer. All checks come
// before the backend is called, so a refused call changes neither the backend nor the pass.
VYR_GPURenderPass *VYR_BeginGPURenderPass(VYR_GPUCommandBuffer *command_buffer,
                                          const VYR_GPUColorTargetInfo *color_target_infos, uint32_t num_color_targets,
                                          const VYR_GPUDepthStencilTargetInfo *depth_stencil_target_info) {
  if (!command_buffer) return InvalidParameter("command_buffer"), nullptr;
  // No color targets at all is allowed, and the array may then be null, as for a pass with only a
  // depth target.
  if (!color_target_infos && num_color_targets) return InvalidParameter("color_target_infos"), nullptr;
  // Tested outside debug mode too, so neither the backend nor the loop below that notes the
  // textures gets more than kMaxColorTargets entries.
  if (num_color_targets > kMaxColorTargets)
    return VYR_SetError("num_color_targets exceeds MAX_COLOR_TARGET_BINDINGS"), nullptr;
  const bool debug = InDebugMode(command_buffer);
  if (debug) {
    if (!IsOpen(command_buffer)) return nullptr;
    if (command_buffer->InPass()) return Wrong<"Cannot begin render pass during another pass!">(), nullptr;
    // Stops at the first bad target. For a count of zero the range is empty, even from a null
    // pointer, and the result is true.
    if (!std::all_of(color_target_infos, color_target_infos + num_color_targets, CheckColorTarget)) return nullptr;
    if (depth_stencil_target_info && !CheckDepthTarget(*depth_stencil_target_info)) return nullptr;
  }
  command_buffer->device->begin_render_pass(command_buffer, color_target_infos, num_color_targets,
                                            depth_stencil_target_info);
  VYR_GPURenderPass &pass = command_buffer->render_pass;
  // Outside debug mode nothing is noted. That is why the viewport, scissor and draw checks ask
  // InDebugMode before they read these fields.
  if (!debug) return &pass;
  pass.in_progress = true;
  // The highest value lets the first target set the size through std::min. With no targets it
  // stays, and the size then hardly limits viewports or scissors.
  pass.target_min_width = pass.target_min_height = UINT32_MAX;
  pass.num_color_targets = num_color_targets;
  for (uint32_t i = 0; i < num_color_targets; ++i) {
    pass.color_target_textures[i] = color_target_infos[i].texture;
    AddTarget(pass, color_target_infos[i].texture->info);
  }
  // CheckDepthTarget has refused a target without a texture, so null here means that the pass has
  // no depth-stencil target.
  pass.depth_stencil_texture = depth_stencil_target_info ? depth_stencil_target_info->texture : nullptr;
  if (pass.depth_stencil_texture) AddTarget(pass, pass.depth_stencil_texture->info);
  return &pass;
}

// Whether the pass is there, and in progress.
static bool Check(const VYR_GPURenderPass *pass, const char *function = __builtin_FUNCTION()) {
  // The function name defaults to that of the caller of Check. CanDraw passes on the name it was
  // given instead, so that reports name the public draw call.
  return pass ? InProgress(pass, function) : InvalidParameter("render_pass");
}
// Follows the pass to its command buffer without a test, so call it only once the pass is known
// not to be null.
static VYR_GPUDevice *DeviceOf(const VYR_GPURenderPass *pass) { return pass->command_buffer->device; }

void VYR_EndGPURenderPass(VYR_GPURenderPass *render_pass) {
  if (!Check(render_pass)) return;
  VYR_GPUCommandBuffer *buffer = render_pass->command_buffer;
  // The backend ends the pass first, while what was noted about it is still in place.
  buffer->device->end_render_pass(buffer);
  if (!InDebugMode(buffer)) return;
  // The size is saved before the reset and put back after it, so it stays readable until the next
  // pass sets its own. The reset drops the pipeline and the marks of bound slots.
  // VYR_BeginGPURenderPass does not clear those itself, so without this a new pass would seem to
  // have the bindings of the last.
  uint32_t width = render_pass->target_min_width, height = render_pass->target_min_height;
  *render_pass = {};
  // The same object serves the next pass, and DeviceOf reaches the device through this pointer, so
  // it has to survive the reset.
  render_pass->command_buffer = buffer;
  render_pass->target_min_width = width;
  render_pass->target_min_height = height;
}

// -- State --

void VYR_BindGPUGraphicsPipeline(VYR_GPURenderPass *render_pass, VYR_GPUGraphicsPipeline *graphics_pipeline) {
  if (!render_pass) return void(InvalidParameter("render_pass"));
  if (!graphics_pipeline) return void(InvalidParameter("graphics_pipeline"));
  DeviceOf(render_pass)->bind_graphics_pipeline(render_pass->command_buffer, graphics_pipeline);
  // Noted for CanDraw, which refuses to draw without a pipeline and reads its stage counts at each
  // draw. The pointer must therefore stay valid for as long as draws follow.
  if (InDebugMode(render_pass->command_buffer)) render_pass->graphics_pipeline = graphics_pipeline;
}

void VYR_SetGPUViewport(VYR_GPURenderPass *render_pass, const VYR_GPUViewport *viewport) {
  if (!render_pass) return void(InvalidParameter("render_pass"));
  if (!viewport) return void(InvalidParameter("viewport"));
  if (!InProgress(render_pass)) return;
  // Compares the far edges with the smallest target, and an edge right on the limit passes. On a
  // width of 800, x 100 with w 700 reaches 800 and is accepted; w 701 is refused. A refused
  // viewport does not reach the backend, so the one set before stays.
  if (InDebugMode(render_pass->command_buffer) && (viewport->x + viewport->w > float(render_pass->target_min_width) ||
                                                   viewport->y + viewport->h > float(render_pass->target_min_height)))
    return void(Misuse<"Viewport size exceeds current render target dimensions">());
  DeviceOf(render_pass)->set_viewport(render_pass->command_buffer, viewport);
}

void VYR_SetGPUScissor(VYR_GPURenderPass *render_pass, const VYR_Rect *scissor) {
  if (!render_pass) return void(InvalidParameter("render_pass"));
  if (!scissor) return void(InvalidParameter("scissor"));
  if (!InProgress(render_pass)) return;
  // The same rule in whole numbers: on a width of 256, x 16 with w 240 just fits, and w 241 is
  // refused. The sums are unsigned to match the noted size.
  if (InDebugMode(render_pass->command_buffer) &&
      (uint32_t(scissor->x) + uint32_t(scissor->w) > render_pass->target_min_width ||
       uint32_t(scissor->y) + uint32_t(scissor->h) > render_pass->target_min_height))
    return void(Misuse<"Scissor rectangle size exceeds current render target dimensions">());
  DeviceOf(render_pass)->set_scissor(render_pass->command_buffer, scissor);
}

void VYR_SetGPUBlendConstants(VYR_GPURenderPass *render_pass, VYR_FColor blend_constants) {
  // The backend gets the address of this function's own parameter, which is gone on return, so it
  // must not hold on to the pointer.
  if (Check(render_pass)) DeviceOf(render_pass)->set_blend_constants(render_pass->command_buffer, &blend_constants);
}
void VYR_SetGPUStencilReference(VYR_GPURenderPass *render_pass, uint8_t reference) {
  if (Check(render_pass)) DeviceOf(render_pass)->set_stencil_reference(render_pass->command_buffer, reference);
}

// -- Vertices --

void VYR_BindGPUVertexBuffers(VYR_GPURenderPass *render_pass, uint32_t first_slot, const VYR_GPUBufferBinding *bindings,
                              uint32_t num_bindings) {
  if (!render_pass) return void(InvalidParameter("render_pass"));
  // First slot and count are judged together: with 16 slots, 2 bindings from slot 14 fit and 3 do
  // not. No slots are marked here, as the check before a draw covers only samplers, storage
  // textures and storage buffers.
  if (CheckSlots(first_slot, num_bindings, bindings, "bindings", kMaxVertexBuffers,
                 "first_binding + num_bindings exceeds MAX_VERTEX_BUFFERS") &&
      InProgress(render_pass))
    DeviceOf(render_pass)->bind_vertex_buffers(render_pass->command_buffer, first_slot, bindings, num_bindings);
}

void VYR_BindGPUIndexBuffer(VYR_GPURenderPass *render_pass, const VYR_GPUBufferBinding *binding,
                            VYR_GPUIndexElementSize index_element_size) {
  if (!render_pass) return void(InvalidParameter("render_pass"));
  if (!binding) return void(InvalidParameter("binding"));
  if (InProgress(render_pass))
    DeviceOf(render_pass)->bind_index_buffer(render_pass->command_buffer, binding, index_element_size);
}

// -- What shaders read --

// Checks a binding call, and notes the slots; bound is one of the pass's arrays.
template <size_t kSlots>
static bool Bind(VYR_GPURenderPass *pass, bool (VYR_GPURenderPass::*bound)[kSlots], uint32_t first, const void *array,
                 const char *name, uint32_t count, const char *limit_error,
                 const char *function = __builtin_FUNCTION()) {
  // kSlots is deduced from the array that is passed, so the limit tested is the size of the very
  // array that gets marked. Taking a pointer to member lets the callers name the array before the
  // pass is known to exist; it is applied only after this null test.
  if (!pass) return InvalidParameter("render_pass");
  if (!CheckSlots(first, count, array, name, kSlots, limit_error) || !InProgress(pass, function)) return false;
  // Marking comes after the range check, which keeps it inside the array. Marks add up over
  // several calls and last until the pass ends.
  if (InDebugMode(pass->command_buffer)) Mark(pass->*bound, first, count);
  return true;
}

void VYR_BindGPUVertexSamplers(VYR_GPURenderPass *render_pass, uint32_t first_slot,
                               const VYR_GPUTextureSamplerBinding *texture_sampler_bindings, uint32_t num_bindings) {
  if (!Bind(render_pass, &VYR_GPURenderPass::vertex_sampler_bound, first_slot, texture_sampler_bindings,
            "texture_sampler_bindings", num_bindings, kTooManySamplers))
    return;
  VYR_GPUCommandBuffer *buffer = render_pass->command_buffer;
  // This only reports. Whatever it finds, the binding below still goes ahead.
  if (InDebugMode(buffer) && !buffer->ignore_sampler_checks) ReportMultisample(texture_sampler_bindings, num_bindings);
  // An empty binding does not reach the backend.
  if (num_bindings) buffer->device->bind_vertex_samplers(buffer, first_slot, texture_sampler_bindings, num_bindings);
}
void VYR_BindGPUVertexStorageTextures(VYR_GPURenderPass *render_pass, uint32_t first_slot,
                                      VYR_GPUTexture *const *storage_textures, uint32_t num_bindings) {
  // The default argument of Bind is evaluated here, so a report about the pass names this function
  // and not Bind.
  if (Bind(render_pass, &VYR_GPURenderPass::vertex_storage_texture_bound, first_slot, storage_textures,
           "storage_textures", num_bindings, kTooManyTextures))
    DeviceOf(render_pass)
        ->bind_vertex_storage_textures(render_pass->command_buffer, first_slot, storage_textures, num_bindings);
}
void VYR_BindGPUVertexStorageBuffers(VYR_GPURenderPass *render_pass, uint32_t first_slot,
                                     VYR_GPUBuffer *const *storage_buffers, uint32_t num_bindings) {
  if (Bind(render_pass, &VYR_GPURenderPass::vertex_storage_buffer_bound, first_slot, storage_buffers, "storage_buffers",
           num_bindings, kTooManyBuffers))
    DeviceOf(render_pass)
        ->bind_vertex_storage_buffers(render_pass->command_buffer, first_slot, storage_buffers, num_bindings);
}

void VYR_BindGPUFragmentSamplers(VYR_GPURenderPass *render_pass, uint32_t first_slot,
                                 const VYR_GPUTextureSamplerBinding *texture_sampler_bindings, uint32_t num_bindings) {
  // Vertex and fragment slots are marked apart: a sampler in vertex slot 0 does nothing for a
  // fragment shader that reads its own slot 0.
  if (!Bind(render_pass, &VYR_GPURenderPass::fragment_sampler_bound, first_slot, texture_sampler_bindings,
            "texture_sampler_bindings", num_bindings, kTooManySamplers))
    return;
  VYR_GPUCommandBuffer *buffer = render_pass->command_buffer;
  if (InDebugMode(buffer)) ReportMultisample(texture_sampler_bindings, num_bindings);
  if (num_bindings) buffer->device->bind_fragment_samplers(buffer, first_slot, texture_sampler_bindings, num_bindings);
}
void VYR_BindGPUFragmentStorageTextures(VYR_GPURenderPass *render_pass, uint32_t first_slot,
                                        VYR_GPUTexture *const *storage_textures, uint32_t num_bindings) {
  if (Bind(render_pass, &VYR_GPURenderPass::fragment_storage_texture_bound, first_slot, storage_textures,
           "storage_textures", num_bindings, kTooManyTextures))
    DeviceOf(render_pass)
        ->bind_fragment_storage_textures(render_pass->command_buffer, first_slot, storage_textures, num_bindings);
}
void VYR_BindGPUFragmentStorageBuffers(VYR_GPURenderPass *render_pass, uint32_t first_slot,
                                       VYR_GPUBuffer *const *storage_buffers, uint32_t num_bindings) {
  if (Bind(render_pass, &VYR_GPURenderPass::fragment_storage_buffer_bound, first_slot, storage_buffers,
           "storage_buffers", num_bindings, kTooManyBuffers))
    DeviceOf(render_pass)
        ->bind_fragment_storage_buffers(render_pass->command_buffer, first_slot, storage_buffers, num_bindings);
}

// -- Draws --

static void VYR_GPU_CheckGraphicsBindings(const VYR_GPURenderPass &pass) {
  // Needs a bound pipeline, which CanDraw makes sure of. Each call below pairs the marks of one
  // kind of slot with the number that the stage uses. A stage with two samplers and only slot 0
  // bound has one missing. The messages differ by stage and kind, so each can be ignored on its
  // own.
  const GPUStageCounts &vertex = pass.graphics_pipeline->vertex, &fragment = pass.graphics_pipeline->fragment;
  ReportMissing<"Missing vertex sampler binding!">(pass.vertex_sampler_bound, vertex.samplers);
  ReportMissing<"Missing vertex storage texture binding!">(pass.vertex_storage_texture_bound, vertex.storage_textures);
  ReportMissing<"Missing vertex storage buffer binding!">(pass.vertex_storage_buffer_bound, vertex.storage_buffers);
  ReportMissing<"Missing fragment sampler binding!">(pass.fragment_sampler_bound, fragment.samplers);
  ReportMissing<"Missing fragment storage texture binding!">(pass.fragment_storage_texture_bound,
                                                             fragment.storage_textures);
  ReportMissing<"Missing fragment storage buffer binding!">(pass.fragment_storage_buffer_bound,
                                                            fragment.storage_buffers);
}

static bool CanDraw(const VYR_GPURenderPass *pass, const char *function = __builtin_FUNCTION()) {
  // Runs in every mode, so a null pass is caught even without debug mode.
  if (!Check(pass, function)) return false;
  if (!InDebugMode(pass->command_buffer)) return true;
  // Must stop here, because the next step reads the counts through this pointer. Missing bindings
  // are treated more mildly: they are reported, and the draw goes on.
  if (!pass->graphics_pipeline) return Misuse<"Graphics pipeline not bound!">(function);
  VYR_GPU_CheckGraphicsBindings(*pass);
  return true;
}

void VYR_DrawGPUPrimitives(VYR_GPURenderPass *render_pass, uint32_t num_vertices, uint32_t num_instances,
                           uint32_t first_vertex, uint32_t first_instance) {
  if (CanDraw(render_pass))
    DeviceOf(render_pass)
        ->draw_primitives(render_pass->command_buffer, num_vertices, num_instances, first_vertex, first_instance);
}
void VYR_DrawGPUIndexedPrimitives(VYR_GPURenderPass *render_pass, uint32_t num_indices, uint32_t num_instances,
                                  uint32_t first_index, int32_t vertex_offset, uint32_t first_instance) {
  // Of the offsets, only vertex_offset is signed, so it may be negative.
  if (CanDraw(render_pass))
    DeviceOf(render_pass)
        ->draw_indexed_primitives(render_pass->command_buffer, num_indices, num_instances, first_index, vertex_offset,
                                  first_instance);
}
void VYR_DrawGPUPrimitivesIndirect(VYR_GPURenderPass *render_pass, VYR_GPUBuffer *buffer, uint32_t offset,
                                   uint32_t draw_count) {
  // A null pass is let through on purpose: CanDraw then reports render_pass, so that the first bad
  // parameter is the one told when both are null.
  if (render_pass && !buffer) return void(InvalidParameter("buffer"));
  if (CanDraw(render_pass))
    DeviceOf(render_pass)->draw_primitives_indirect(render_pass->command_buffer, buffer, offset, draw_count);
}
void VYR_DrawGPUIndexedPrimitivesIndirect(VYR_GPURenderPass *render_pass, VYR_GPUBuffer *buffer, uint32_t offset,
                                          uint32_t draw_count) {
  if (render_pass && !buffer) return void(InvalidParameter("buffer"));
  if (CanDraw(render_pass))
    DeviceOf(render_pass)->draw_indexed_primitives_indirect(render_pass->command_buffer, buffer, offset, draw_count);
}
