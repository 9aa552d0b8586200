// What a driver for graphics hardware fills in. The front end checks calls and hands them on; it has no state of its
// own but what stands here. A driver makes the device, and begins its textures, pipelines and command buffers with the
// records below; all else of them is its own. Calls may come from several threads, but for each command buffer from one
// at a time.
#pragma once
#include <vyr3/gpu.h>

// void * is the device's driver_data, VYR_GPUCommandBuffer * what is recorded on. Pointers to descriptions are only
// good during the call. Unless said otherwise, the arguments are those of the public function, and results become its
// results: null, false and 0 come with an error. In debug mode the arguments have passed its checks.
struct GPUOperations {
  void (*destroy_device)(VYR_GPUDevice *device);  // ends all work, and frees the record, too
  VYR_PropertiesID (*get_device_properties)(VYR_GPUDevice *device);

  // Objects. What is released may still be used by submitted command buffers: free it after them.
  VYR_GPUComputePipeline *(*create_compute_pipeline)(void *, const VYR_GPUComputePipelineCreateInfo *info);
  VYR_GPUGraphicsPipeline *(*create_graphics_pipeline)(void *, const VYR_GPUGraphicsPipelineCreateInfo *info);
  VYR_GPUSampler *(*create_sampler)(void *, const VYR_GPUSamplerCreateInfo *info);
  VYR_GPUShader *(*create_shader)(void *, const VYR_GPUShaderCreateInfo *info);
  VYR_GPUTexture *(*create_texture)(void *, const VYR_GPUTextureCreateInfo *info);
  VYR_GPUBuffer *(*create_buffer)(void *, VYR_GPUBufferUsage usage, uint32_t size, const char *name);  // name or null
  VYR_GPUTransferBuffer *(*create_transfer_buffer)(void *, VYR_GPUTransferBufferUsage usage, uint32_t size,
                                                   const char *name);
  void (*set_buffer_name)(void *, VYR_GPUBuffer *buffer, const char *text);
  void (*set_texture_name)(void *, VYR_GPUTexture *texture, const char *text);
  void (*insert_debug_label)(VYR_GPUCommandBuffer *, const char *text);
  void (*push_debug_group)(VYR_GPUCommandBuffer *, const char *name);
  void (*pop_debug_group)(VYR_GPUCommandBuffer *);  // may come without a push
  void (*release_texture)(void *, VYR_GPUTexture *texture);
  void (*release_sampler)(void *, VYR_GPUSampler *sampler);
  void (*release_buffer)(void *, VYR_GPUBuffer *buffer);
  void (*release_transfer_buffer)(void *, VYR_GPUTransferBuffer *transfer_buffer);
  void (*release_shader)(void *, VYR_GPUShader *shader);
  void (*release_compute_pipeline)(void *, VYR_GPUComputePipeline *pipeline);
  void (*release_graphics_pipeline)(void *, VYR_GPUGraphicsPipeline *pipeline);

  // Render passes.
  void (*begin_render_pass)(VYR_GPUCommandBuffer *, const VYR_GPUColorTargetInfo *color_targets, uint32_t count,
                            const VYR_GPUDepthStencilTargetInfo *depth_stencil_target);  // null without one
  void (*bind_graphics_pipeline)(VYR_GPUCommandBuffer *, VYR_GPUGraphicsPipeline *pipeline);
  void (*set_viewport)(VYR_GPUCommandBuffer *, const VYR_GPUViewport *viewport);
  void (*set_scissor)(VYR_GPUCommandBuffer *, const VYR_Rect *scissor);
  void (*set_blend_constants)(VYR_GPUCommandBuffer *, const VYR_FColor *blend_constants);
  void (*set_stencil_reference)(VYR_GPUCommandBuffer *, uint8_t reference);
  void (*bind_vertex_buffers)(VYR_GPUCommandBuffer *, uint32_t first_slot, const VYR_GPUBufferBinding *bindings,
                              uint32_t count);
  void (*bind_index_buffer)(VYR_GPUCommandBuffer *, const VYR_GPUBufferBinding *binding, VYR_GPUIndexElementSize size);
  void (*bind_vertex_samplers)(VYR_GPUCommandBuffer *, uint32_t first_slot,
                               const VYR_GPUTextureSamplerBinding *bindings, uint32_t count);  // count is at least 1
  void (*bind_vertex_storage_textures)(VYR_GPUCommandBuffer *, uint32_t first_slot, VYR_GPUTexture *const *textures,
                                       uint32_t count);
  void (*bind_vertex_storage_buffers)(VYR_GPUCommandBuffer *, uint32_t first_slot, VYR_GPUBuffer *const *buffers,
                                      uint32_t count);
  void (*bind_fragment_samplers)(VYR_GPUCommandBuffer *, uint32_t first_slot,
                                 const VYR_GPUTextureSamplerBinding *bindings, uint32_t count);  // count is at least 1
  void (*bind_fragment_storage_textures)(VYR_GPUCommandBuffer *, uint32_t first_slot, VYR_GPUTexture *const *textures,
                                         uint32_t count);
  void (*bind_fragment_storage_buffers)(VYR_GPUCommandBuffer *, uint32_t first_slot, VYR_GPUBuffer *const *buffers,
                                        uint32_t count);
  void (*push_vertex_uniform_data)(VYR_GPUCommandBuffer *, uint32_t slot_index, const void *data, uint32_t length);
  void (*push_fragment_uniform_data)(VYR_GPUCommandBuffer *, uint32_t slot_index, const void *data, uint32_t length);
  void (*draw_indexed_primitives)(VYR_GPUCommandBuffer *, uint32_t num_indices, uint32_t num_instances,
                                  uint32_t first_index, int32_t vertex_offset, uint32_t first_instance);
  void (*draw_primitives)(VYR_GPUCommandBuffer *, uint32_t num_vertices, uint32_t num_instances, uint32_t first_vertex,
                          uint32_t first_instance);
  void (*draw_primitives_indirect)(VYR_GPUCommandBuffer *, VYR_GPUBuffer *buffer, uint32_t offset, uint32_t draw_count);
  void (*draw_indexed_primitives_indirect)(VYR_GPUCommandBuffer *, VYR_GPUBuffer *buffer, uint32_t offset,
                                           uint32_t draw_count);
  void (*end_render_pass)(VYR_GPUCommandBuffer *);

  // Compute passes.
  void (*begin_compute_pass)(VYR_GPUCommandBuffer *, const VYR_GPUStorageTextureBinding *textures,
                             uint32_t texture_count, const VYR_GPUStorageBufferBinding *buffers, uint32_t buffer_count);
  void (*bind_compute_pipeline)(VYR_GPUCommandBuffer *, VYR_GPUComputePipeline *pipeline);
  void (*bind_compute_samplers)(VYR_GPUCommandBuffer *, uint32_t first_slot,
                                const VYR_GPUTextureSamplerBinding *bindings, uint32_t count);
  void (*bind_compute_storage_textures)(VYR_GPUCommandBuffer *, uint32_t first_slot, VYR_GPUTexture *const *textures,
                                        uint32_t count);
  void (*bind_compute_storage_buffers)(VYR_GPUCommandBuffer *, uint32_t first_slot, VYR_GPUBuffer *const *buffers,
                                       uint32_t count);
  void (*push_compute_uniform_data)(VYR_GPUCommandBuffer *, uint32_t slot_index, const void *data, uint32_t length);
  void (*dispatch_compute)(VYR_GPUCommandBuffer *, uint32_t groupcount_x, uint32_t groupcount_y, uint32_t groupcount_z);
  void (*dispatch_compute_indirect)(VYR_GPUCommandBuffer *, VYR_GPUBuffer *buffer, uint32_t offset);  // buffer or null
  void (*end_compute_pass)(VYR_GPUCommandBuffer *);

  // Transfers.
  void *(*map_transfer_buffer)(void *, VYR_GPUTransferBuffer *transfer_buffer, bool cycle);
  void (*unmap_transfer_buffer)(void *, VYR_GPUTransferBuffer *transfer_buffer);
  void (*begin_copy_pass)(VYR_GPUCommandBuffer *);
  void (*upload_to_texture)(VYR_GPUCommandBuffer *, const VYR_GPUTextureTransferInfo *source,
                            const VYR_GPUTextureRegion *destination, bool cycle);
  void (*upload_to_buffer)(VYR_GPUCommandBuffer *, const VYR_GPUTransferBufferLocation *source,
                           const VYR_GPUBufferRegion *destination, bool cycle);
  void (*copy_texture_to_texture)(VYR_GPUCommandBuffer *, const VYR_GPUTextureLocation *source,
                                  const VYR_GPUTextureLocation *destination, uint32_t w, uint32_t h, uint32_t d,
                                  bool cycle);
  void (*copy_buffer_to_buffer)(VYR_GPUCommandBuffer *, const VYR_GPUBufferLocation *source,
                                const VYR_GPUBufferLocation *destination, uint32_t size, bool cycle);
  void (*generate_mipmaps)(VYR_GPUCommandBuffer *, VYR_GPUTexture *texture);  // outside all passes, as blit
  void (*download_from_texture)(VYR_GPUCommandBuffer *, const VYR_GPUTextureRegion *source,
                                const VYR_GPUTextureTransferInfo *destination);
  void (*download_from_buffer)(VYR_GPUCommandBuffer *, const VYR_GPUBufferRegion *source,
                               const VYR_GPUTransferBufferLocation *destination);
  void (*end_copy_pass)(VYR_GPUCommandBuffer *);
  void (*blit)(VYR_GPUCommandBuffer *, const VYR_GPUBlitInfo *info);  // VYR_GPU_BlitViaRenderPass may do it

  // Windows.
  bool (*supports_swapchain_composition)(void *, VYR_Window *window, VYR_GPUSwapchainComposition composition);
  bool (*supports_present_mode)(void *, VYR_Window *window, VYR_GPUPresentMode present_mode);
  bool (*claim_window)(void *, VYR_Window *window);  // refuses one that is already claimed
  void (*release_window)(void *, VYR_Window *window);
  bool (*set_swapchain_parameters)(void *, VYR_Window *window, VYR_GPUSwapchainComposition composition,
                                   VYR_GPUPresentMode present_mode);
  bool (*set_allowed_frames_in_flight)(void *, uint32_t count);  // from 1 to 3
  VYR_GPUTextureFormat (*get_swapchain_texture_format)(void *, VYR_Window *window);

  // Command buffers. Submit and cancel take them back.
  VYR_GPUCommandBuffer *(*acquire_command_buffer)(void *);
  bool (*acquire_swapchain_texture)(VYR_GPUCommandBuffer *, VYR_Window *window, VYR_GPUTexture **texture);
  bool (*wait_for_swapchain)(void *, VYR_Window *window);
  bool (*wait_and_acquire_swapchain_texture)(VYR_GPUCommandBuffer *, VYR_Window *window, VYR_GPUTexture **texture);
  bool (*submit)(VYR_GPUCommandBuffer *);
  VYR_GPUFence *(*submit_and_acquire_fence)(VYR_GPUCommandBuffer *);
  bool (*cancel)(VYR_GPUCommandBuffer *);  // may follow a submit: refuse that
  bool (*wait)(void *);
  bool (*wait_for_fences)(void *, bool wait_all, VYR_GPUFence *const *fences, uint32_t count);  // count is at least 1
  bool (*query_fence)(void *, VYR_GPUFence *fence);
  void (*release_fence)(void *, VYR_GPUFence *fence);

  bool (*supports_texture_format)(void *, VYR_GPUTextureFormat format, VYR_GPUTextureType type,
                                  VYR_GPUTextureUsage usage);
  bool (*supports_sample_count)(void *, VYR_GPUTextureFormat format, VYR_GPUSampleCount count);
};
static_assert(sizeof(GPUOperations) == 83 * sizeof(void *));

struct VYR_GPUDevice : GPUOperations {
  void *driver_data;
  const char *driver_name;
  VYR_GPUShaderFormat shader_formats;
  bool debug_mode;
  bool blit_depth_clip;          // for the pipelines of VYR_GPU_BlitViaRenderPass
  bool depth_clamping_disabled;  // the hardware must clip
  bool anisotropy_disabled;
};

// How a texture begins: with its description.
struct VYR_GPUTexture {
  VYR_GPUTextureCreateInfo info;
};

// How pipelines begin: with how much of each kind their shaders use.
struct GPUStageCounts {
  uint32_t samplers, storage_textures, storage_buffers, uniform_buffers;
};
struct VYR_GPUGraphicsPipeline {
  GPUStageCounts vertex, fragment;
};
struct VYR_GPUComputePipeline {
  uint32_t samplers, readonly_storage_textures, readonly_storage_buffers;
  uint32_t readwrite_storage_textures, readwrite_storage_buffers;
};

constexpr uint32_t kMaxColorTargets = 8, kMaxVertexBuffers = 16, kMaxSamplers = 16, kMaxStorage = 8, kMaxUniforms = 4;

// The passes of a command buffer. What they remember is only kept in debug mode.
struct VYR_GPURenderPass {
  VYR_GPUCommandBuffer *command_buffer;
  bool in_progress;
  VYR_GPUTexture *color_target_textures[kMaxColorTargets];
  uint32_t num_color_targets;
  VYR_GPUTexture *depth_stencil_texture;
  VYR_GPUGraphicsPipeline *graphics_pipeline;
  bool vertex_sampler_bound[kMaxSamplers], vertex_storage_texture_bound[kMaxStorage];
  bool vertex_storage_buffer_bound[kMaxStorage], fragment_sampler_bound[kMaxSamplers];
  bool fragment_storage_texture_bound[kMaxStorage], fragment_storage_buffer_bound[kMaxStorage];
  uint32_t target_min_width, target_min_height;
};
struct VYR_GPUComputePass {
  VYR_GPUCommandBuffer *command_buffer;
  bool in_progress;
  VYR_GPUComputePipeline *compute_pipeline;
  bool sampler_bound[kMaxSamplers], readonly_storage_texture_bound[kMaxStorage];
  bool readonly_storage_buffer_bound[kMaxStorage];
  bool readwrite_storage_texture_bound[kMaxStorage], readwrite_storage_buffer_bound[kMaxStorage];
};
struct VYR_GPUCopyPass {
  VYR_GPUCommandBuffer *command_buffer;
  bool in_progress;
};

// How a command buffer begins. The front end fills it in when it is acquired.
struct VYR_GPUCommandBuffer {
  VYR_GPUDevice *device;
  VYR_GPURenderPass render_pass;
  VYR_GPUComputePass compute_pass;
  VYR_GPUCopyPass copy_pass;
  bool swapchain_texture_acquired, submitted;
  bool ignore_sampler_checks;  // while mipmaps are made

  bool InPass() const { return render_pass.in_progress || compute_pass.in_progress || copy_pass.in_progress; }
};

// -- Blits for drivers without their own: a triangle over the destination, drawn with the source --

// The driver owns the cache: an array from VYR_AllocateMemory with room for at least one entry. Without a count it is a
// table of one pipeline for each type of source.
struct GPUBlitPipeline {
  VYR_GPUTextureType type;
  VYR_GPUTextureFormat format;
  VYR_GPUGraphicsPipeline *pipeline;
};
struct GPUBlitCache {
  GPUBlitPipeline **pipelines;
  uint32_t *count, *capacity;
};
struct GPUBlitShaders {
  VYR_GPUShader *vertex;       // places three vertices without any data
  VYR_GPUShader *fragment[5];  // by the source's type; they read GPUBlitUniforms
};
struct GPUBlitUniforms {
  float left, top, width, height;  // of the source, as parts of its texture
  uint32_t mip_level;
  float layer_or_depth;
};
VYR_GPUGraphicsPipeline *VYR_GPU_FindBlitPipeline(VYR_GPUDevice *device, VYR_GPUTextureType type,
                                                  VYR_GPUTextureFormat format, const GPUBlitShaders &shaders,
                                                  const GPUBlitCache &cache);
void VYR_GPU_BlitViaRenderPass(VYR_GPUCommandBuffer *command_buffer, const VYR_GPUBlitInfo *info,
                               VYR_GPUSampler *linear, VYR_GPUSampler *nearest, const GPUBlitShaders &shaders,
                               const GPUBlitCache &cache);
