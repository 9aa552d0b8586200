// A driver for graphics hardware that draws nothing: it writes down what reaches it. Any thread, one device at a time.
#pragma once
#include <map>
#include <string>
#include <vector>

#include "render/gpu/gpu_p.h"

namespace gpu {
// The table's lambdas capture nothing, so what they record or obey lives in globals such as this
// one, shared by every device at once. An entry is the operation's name followed by its numbers,
// each after one space, as in "set_scissor 10 40". Tests compare whole entries, so a change to
// what an operation notes changes what they must expect.
inline std::vector<std::string> calls;  // the name of the operation, and numbers that tell more than the name

// Counts calls of an operation.
inline int Count(const std::string &name) {
  // Only whole names match: an entry is cut at its first space, or kept whole if it has none,
  // since find then gives npos. "draw_primitives_indirect 0 1" therefore does not count as
  // "draw_primitives".
  int count = 0;
  for (const std::string &call : calls) count += call.substr(0, call.find(' ')) == name;
  return count;
}

// Appends one entry to calls. The fold adds the numbers from left to right. A bool or uint8_t is
// promoted to int on its way into std::to_string, so true becomes "1" and a stencil reference of
// 65 becomes "65", not a letter.
template <class... Numbers>
void Note(const char *name, Numbers... numbers) {
  std::string call = name;
  ((call += " " + std::to_string(numbers)), ...);
  calls.push_back(call);
}

struct Pipeline : VYR_GPUGraphicsPipeline {};
// Copied into a pipeline when it is created. The driver never looks at the shaders it is given, so
// a test must set these counts before the creation that should have them.
inline GPUStageCounts next_vertex, next_fragment;  // what the next graphics pipeline's shaders need
inline VYR_GPUComputePipeline next_compute;
// The call is noted before this is looked at, so a refused creation still appears in calls.
// Mapping a transfer buffer and submitting for a fence obey it too, and give null; acquiring a
// command buffer does not.
inline bool refuse;                                    // whether the next creations fail
// Null is a valid setting: acquiring then still returns true but hands out no texture.
inline VYR_GPUTexture *window_texture;                 // what windows give
// Keyed by the buffer's handle. A std::map keeps its elements in place when others are added, so a
// mapped pointer stays good while further transfer buffers are created.
inline std::map<void *, std::vector<uint8_t>> memory;  // of transfer buffers

// Makes handles for types that nobody looks into. Each Handle type has its own static array, and a
// handle is the address of one of its 64 ints, so there is nothing to free and the releases of
// samplers, shaders and fences only take notes. The 65th handle of a type equals the first. A
// refused call does not use up an address.
template <class Handle>
Handle *New(const char *name) {
  Note(name);
  static int handles[64];
  static int next;
  return refuse ? nullptr : reinterpret_cast<Handle *>(&handles[next++ % 64]);
}

// Builds the table of functions that the front end calls. The device comes back by value and owns
// nothing, so it can be a plain member of a test. Entries not set here stay null.
inline VYR_GPUDevice MakeDevice(bool debug_mode) {
  // This also frees the bytes of transfer buffers made through other devices, and pointers mapped
  // from them go bad. Make all devices first, then the buffers.
  calls.clear(), memory.clear();  // of an earlier one
  VYR_GPUDevice d = {};
  d.driver_name = "notes";
  // The front end compares a shader's format with this: with 2 here, a shader of format 1 is told
  // to be incompatible.
  d.shader_formats = 2;
  d.debug_mode = debug_mode;
  using CB = VYR_GPUCommandBuffer;
  d.destroy_device = [](VYR_GPUDevice *) { Note("destroy_device"); };
  d.get_device_properties = [](VYR_GPUDevice *) -> VYR_PropertiesID { return 7; };
  // The description is ignored; the new pipeline is a copy of next_compute, and
  // release_compute_pipeline deletes it.
  d.create_compute_pipeline = [](void *, const VYR_GPUComputePipelineCreateInfo *) {
    Note("create_compute_pipeline");
    return refuse ? nullptr : new VYR_GPUComputePipeline(next_compute);
  };
  // Only the number of color targets is noted, so a pipeline with one gives
  // "create_graphics_pipeline 1".
  d.create_graphics_pipeline = [](void *, const VYR_GPUGraphicsPipelineCreateInfo *info) {
    Note("create_graphics_pipeline", info->target_info.num_color_targets);
    return refuse ? nullptr : new VYR_GPUGraphicsPipeline{next_vertex, next_fragment};
  };
  d.create_sampler = [](void *, const VYR_GPUSamplerCreateInfo *) { return New<VYR_GPUSampler>("create_sampler"); };
  d.create_shader = [](void *, const VYR_GPUShaderCreateInfo *) { return New<VYR_GPUShader>("create_shader"); };
  // A texture is a real object holding a copy of its description, because the front end reads
  // size, usage and sample count back from it. The caller's description may go away afterwards.
  d.create_texture = [](void *, const VYR_GPUTextureCreateInfo *info) {
    Note("create_texture", info->width, info->height);
    return refuse ? nullptr : new VYR_GPUTexture{*info};
  };
  // A given name takes the place of the operation: a buffer named "quads" of 64 bytes is noted as
  // "quads 64", and Count("create_buffer") passes over it. The handle is a single allocated char,
  // which serves as a unique address and holds no contents.
  d.create_buffer = [](void *, VYR_GPUBufferUsage, uint32_t size, const char *name) {
    Note(name ? name : "create_buffer", size);
    return refuse ? nullptr : reinterpret_cast<VYR_GPUBuffer *>(new char);
  };
  d.create_transfer_buffer = [](void *, VYR_GPUTransferBufferUsage, uint32_t size, const char *) {
    Note("create_transfer_buffer", size);
    // The cast gives both returns the same type; a bare nullptr would leave the lambda's return
    // type impossible to deduce.
    if (refuse) return static_cast<VYR_GPUTransferBuffer *>(nullptr);
    // The char is only a key into memory, where the bytes start as zeros. Release does not free
    // it, so no later buffer can get the same address, and with it the old bytes, unless a test
    // deletes the handle itself.
    auto buffer = reinterpret_cast<VYR_GPUTransferBuffer *>(new char);
    memory[buffer].resize(size);
    return buffer;
  };
  d.set_buffer_name = [](void *, VYR_GPUBuffer *, const char *) { Note("set_buffer_name"); };
  d.set_texture_name = [](void *, VYR_GPUTexture *, const char *) { Note("set_texture_name"); };
  d.insert_debug_label = [](CB *, const char *) { Note("insert_debug_label"); };
  d.push_debug_group = [](CB *, const char *) { Note("push_debug_group"); };
  d.pop_debug_group = [](CB *) { Note("pop_debug_group"); };
  // Deletes the object, so only textures from create_texture may come here, not those that tests
  // keep on the stack.
  d.release_texture = [](void *, VYR_GPUTexture *texture) { Note("release_texture"), delete texture; };
  d.release_sampler = [](void *, VYR_GPUSampler *) { Note("release_sampler"); };
  // The cast must go back to char, the type that create_buffer allocated.
  d.release_buffer = [](void *, VYR_GPUBuffer *buffer) {
    Note("release_buffer"), delete reinterpret_cast<char *>(buffer);
  };
  // Submitted work may still read it: its bytes stay until the test forgets them.
  d.release_transfer_buffer = [](void *, VYR_GPUTransferBuffer *) { Note("release_transfer_buffer"); };
  d.release_shader = [](void *, VYR_GPUShader *) { Note("release_shader"); };
  d.release_compute_pipeline = [](void *, VYR_GPUComputePipeline *pipeline) {
    Note("release_compute_pipeline"), delete pipeline;
  };
  d.release_graphics_pipeline = [](void *, VYR_GPUGraphicsPipeline *pipeline) {
    Note("release_graphics_pipeline"), delete pipeline;
  };
  // Only the first target's load operation is noted. With no color targets the pointer may be
  // null, so it is not followed, and the entry reads "begin_render_pass 0 0".
  d.begin_render_pass = [](CB *, const VYR_GPUColorTargetInfo *targets, uint32_t count,
                           const VYR_GPUDepthStencilTargetInfo *) {
    Note("begin_render_pass", count, count ? targets->load_op : 0);
  };
  d.bind_graphics_pipeline = [](CB *, VYR_GPUGraphicsPipeline *) { Note("bind_graphics_pipeline"); };
  // Notes x and width but not y and height, cut to whole numbers: a width of 80.5 reads 80.
  d.set_viewport = [](CB *, const VYR_GPUViewport *v) { Note("set_viewport", int(v->x), int(v->w)); };
  // Notes y and height, the two that the viewport's entry leaves out.
  d.set_scissor = [](CB *, const VYR_Rect *r) { Note("set_scissor", r->y, r->h); };
  // Only green is noted, in hundredths: 0.5 reads 50.
  d.set_blend_constants = [](CB *, const VYR_FColor *color) { Note("set_blend_constants", int(color->g * 100)); };
  d.set_stencil_reference = [](CB *, uint8_t reference) { Note("set_stencil_reference", reference); };
  // As with the other bindings below, the first slot and the count are noted but not which objects
  // were bound, so tests can't tell one buffer from another by the notes.
  d.bind_vertex_buffers = [](CB *, uint32_t first, const VYR_GPUBufferBinding *, uint32_t count) {
    Note("bind_vertex_buffers", first, count);
  };
  d.bind_index_buffer = [](CB *, const VYR_GPUBufferBinding *, VYR_GPUIndexElementSize size) {
    Note("bind_index_buffer", size);
  };
  d.bind_vertex_samplers = [](CB *, uint32_t first, const VYR_GPUTextureSamplerBinding *, uint32_t count) {
    Note("bind_vertex_samplers", first, count);
  };
  d.bind_vertex_storage_textures = [](CB *, uint32_t first, VYR_GPUTexture *const *, uint32_t count) {
    Note("bind_vertex_storage_textures", first, count);
  };
  d.bind_vertex_storage_buffers = [](CB *, uint32_t first, VYR_GPUBuffer *const *, uint32_t count) {
    Note("bind_vertex_storage_buffers", first, count);
  };
  d.bind_fragment_samplers = [](CB *, uint32_t first, const VYR_GPUTextureSamplerBinding *, uint32_t count) {
    Note("bind_fragment_samplers", first, count);
  };
  d.bind_fragment_storage_textures = [](CB *, uint32_t first, VYR_GPUTexture *const *, uint32_t count) {
    Note("bind_fragment_storage_textures", first, count);
  };
  d.bind_fragment_storage_buffers = [](CB *, uint32_t first, VYR_GPUBuffer *const *, uint32_t count) {
    Note("bind_fragment_storage_buffers", first, count);
  };
  d.push_vertex_uniform_data = [](CB *, uint32_t slot, const void *, uint32_t length) {
    Note("push_vertex_uniform_data", slot, length);
  };
  d.push_fragment_uniform_data = [](CB *, uint32_t slot, const void *, uint32_t length) {
    Note("push_fragment_uniform_data", slot, length);
  };
  // The offset is signed and can read negative. The first instance is left out here and in
  // draw_primitives.
  d.draw_indexed_primitives = [](CB *, uint32_t indices, uint32_t instances, uint32_t first, int32_t offset, uint32_t) {
    Note("draw_indexed_primitives", indices, instances, first, offset);
  };
  d.draw_primitives = [](CB *, uint32_t vertices, uint32_t instances, uint32_t first, uint32_t) {
    Note("draw_primitives", vertices, instances, first);
  };
  d.draw_primitives_indirect = [](CB *, VYR_GPUBuffer *, uint32_t offset, uint32_t count) {
    Note("draw_primitives_indirect", offset, count);
  };
  d.draw_indexed_primitives_indirect = [](CB *, VYR_GPUBuffer *, uint32_t offset, uint32_t count) {
    Note("draw_indexed_primitives_indirect", offset, count);
  };
  d.end_render_pass = [](CB *) { Note("end_render_pass"); };
  d.begin_compute_pass = [](CB *, const VYR_GPUStorageTextureBinding *, uint32_t textures,
                            const VYR_GPUStorageBufferBinding *,
                            uint32_t buffers) { Note("begin_compute_pass", textures, buffers); };
  d.bind_compute_pipeline = [](CB *, VYR_GPUComputePipeline *) { Note("bind_compute_pipeline"); };
  d.bind_compute_samplers = [](CB *, uint32_t first, const VYR_GPUTextureSamplerBinding *, uint32_t count) {
    Note("bind_compute_samplers", first, count);
  };
  d.bind_compute_storage_textures = [](CB *, uint32_t first, VYR_GPUTexture *const *, uint32_t count) {
    Note("bind_compute_storage_textures", first, count);
  };
  d.bind_compute_storage_buffers = [](CB *, uint32_t first, VYR_GPUBuffer *const *, uint32_t count) {
    Note("bind_compute_storage_buffers", first, count);
  };
  d.push_compute_uniform_data = [](CB *, uint32_t slot, const void *, uint32_t length) {
    Note("push_compute_uniform_data", slot, length);
  };
  d.dispatch_compute = [](CB *, uint32_t x, uint32_t y, uint32_t z) { Note("dispatch_compute", x, y, z); };
  d.dispatch_compute_indirect = [](CB *, VYR_GPUBuffer *, uint32_t offset) {
    Note("dispatch_compute_indirect", offset);
  };
  d.end_compute_pass = [](CB *) { Note("end_compute_pass"); };
  // Gives the same bytes each time, whatever the bool says, so what a test wrote in one mapping
  // can be read in the next. Under refuse the result is null.
  d.map_transfer_buffer = [](void *, VYR_GPUTransferBuffer *buffer, bool) -> void * {
    Note("map_transfer_buffer");
    return refuse ? nullptr : memory[buffer].data();
  };
  d.unmap_transfer_buffer = [](void *, VYR_GPUTransferBuffer *) { Note("unmap_transfer_buffer"); };
  d.begin_copy_pass = [](CB *) { Note("begin_copy_pass"); };
  // No bytes are copied, only the region's width and height are noted. Copies and downloads
  // likewise leave their destinations as they were.
  d.upload_to_texture = [](CB *, const VYR_GPUTextureTransferInfo *, const VYR_GPUTextureRegion *to, bool) {
    Note("upload_to_texture", to->w, to->h);
  };
  d.upload_to_buffer = [](CB *, const VYR_GPUTransferBufferLocation *, const VYR_GPUBufferRegion *to, bool) {
    Note("upload_to_buffer", to->size);
  };
  d.copy_texture_to_texture = [](CB *, const VYR_GPUTextureLocation *, const VYR_GPUTextureLocation *, uint32_t w,
                                 uint32_t h, uint32_t depth, bool) { Note("copy_texture_to_texture", w, h, depth); };
  d.copy_buffer_to_buffer = [](CB *, const VYR_GPUBufferLocation *, const VYR_GPUBufferLocation *, uint32_t size,
                               bool) { Note("copy_buffer_to_buffer", size); };
  d.generate_mipmaps = [](CB *, VYR_GPUTexture *) { Note("generate_mipmaps"); };
  d.download_from_texture = [](CB *, const VYR_GPUTextureRegion *, const VYR_GPUTextureTransferInfo *) {
    Note("download_from_texture");
  };
  d.download_from_buffer = [](CB *, const VYR_GPUBufferRegion *, const VYR_GPUTransferBufferLocation *) {
    Note("download_from_buffer");
  };
  d.end_copy_pass = [](CB *) { Note("end_copy_pass"); };
  d.blit = [](CB *, const VYR_GPUBlitInfo *) { Note("blit"); };
  // Note returns nothing; the comma makes true the lambda's result.
  d.supports_swapchain_composition = [](void *, VYR_Window *, uint32_t composition) {
    return Note("supports_swapchain_composition", composition), true;
  };
  d.supports_present_mode = [](void *, VYR_Window *, uint32_t mode) {
    return Note("supports_present_mode", mode), true;
  };
  d.claim_window = [](void *, VYR_Window *) { return Note("claim_window"), true; };
  d.release_window = [](void *, VYR_Window *) { Note("release_window"); };
  d.set_swapchain_parameters = [](void *, VYR_Window *, uint32_t composition, uint32_t mode) {
    return Note("set_swapchain_parameters", composition, mode), true;
  };
  d.set_allowed_frames_in_flight = [](void *, uint32_t count) {
    return Note("set_allowed_frames_in_flight", count), true;
  };
  // Takes no note, like the other plain queries for properties, formats and sample counts, so a
  // front end that asks them more or less often does not change what tests expect.
  d.get_swapchain_texture_format = [](void *, VYR_Window *) -> uint32_t { return VYR_GPU_TEXTUREFORMAT_BGRA8; };
  // The caller owns the buffer: neither submit nor cancel deletes it.
  d.acquire_command_buffer = [](void *) { return Note("acquire_command_buffer"), new CB; };
  // Null in window_texture counts as success as well, as when too many frames are waiting.
  d.acquire_swapchain_texture = [](CB *, VYR_Window *, VYR_GPUTexture **texture) {
    return Note("acquire_swapchain_texture"), *texture = window_texture, true;
  };
  d.wait_for_swapchain = [](void *, VYR_Window *) { return Note("wait_for_swapchain"), true; };
  d.wait_and_acquire_swapchain_texture = [](CB *, VYR_Window *, VYR_GPUTexture **texture) {
    return Note("wait_and_acquire_swapchain_texture"), *texture = window_texture, true;
  };
  // Command buffers stay: tests try them again.
  d.submit = [](CB *) { return Note("submit"), true; };
  // The fence is an address from New, or null under refuse.
  d.submit_and_acquire_fence = [](CB *) { return New<VYR_GPUFence>("submit_and_acquire_fence"); };
  d.cancel = [](CB *) { return Note("cancel"), true; };
  d.wait = [](void *) { return Note("wait"), true; };
  // The flag comes first: waiting for all of one fence reads "wait_for_fences 1 1".
  d.wait_for_fences = [](void *, bool all, VYR_GPUFence *const *, uint32_t count) {
    return Note("wait_for_fences", all, count), true;
  };
  // A fence is reported as done from the start, since no work ever runs.
  d.query_fence = [](void *, VYR_GPUFence *) { return Note("query_fence"), true; };
  d.release_fence = [](void *, VYR_GPUFence *) { Note("release_fence"); };
  // Format 19 alone is turned down, whatever the type and usage, so tests have one format that
  // fails by the driver's answer and not by the front end's rules.
  d.supports_texture_format = [](void *, uint32_t format, uint32_t, uint32_t) { return format != 19; };
  // The values 0 to 3 pass.
  d.supports_sample_count = [](void *, uint32_t, uint32_t count) { return count < 4; };
  return d;
}
}  // namespace gpu
