// Compute passes. One thread a command buffer.
#include <algorithm>

#include "command_buffer.h"

// Runs a compute pass from its beginning through binding and dispatch to its end. The pass object
// is a part of its command buffer, and each call is passed on to the device found through it.
// Textures and buffers for writing are given when the pass begins; the pipeline, samplers and
// read-only storage are bound during it. In debug mode the pass also records its pipeline and the
// slots that were filled, and each dispatch compares these with what the pipeline needs. Ending
// the pass clears that record.
static bool CheckBinding(const VYR_GPUStorageTextureBinding &binding) {
  constexpr char kFunction[] = "VYR_BeginGPUComputePass";
  constexpr uint32_t kWrites =
      VYR_GPU_TEXTUREUSAGE_COMPUTE_STORAGE_WRITE | VYR_GPU_TEXTUREUSAGE_COMPUTE_STORAGE_SIMULTANEOUS_READ_WRITE;
  if (!binding.texture) return Misuse<"Storage texture cannot be NULL!">(kFunction);
  const VYR_GPUTextureCreateInfo &texture = binding.texture->info;
  if (!(texture.usage & kWrites))
    return Misuse<"Texture must be created with COMPUTE_STORAGE_WRITE or COMPUTE_STORAGE_SIMULTANEOUS_READ_WRITE flag">(
        kFunction);
  if (binding.layer >= texture.layer_count_or_depth)
    return Misuse<"Storage texture layer index must be less than the texture's layer count!">(kFunction);
  if (binding.mip_level >= texture.num_levels)
    return Misuse<"Storage texture mip level must be less than the texture's level count!">(kFunction);
  return true;
}

VYR_GPUComputePass *VYR_BeginGPUComputePass(VYR_GPUCommandBuffer *command_buffer,
                                            const VYR_GPUStorageTextureBinding *storage_texture_bindings,
                                            uint32_t num_storage_texture_bindings,
                                            const VYR_GPUStorageBufferBinding *storage_buffer_bindings,
                                            uint32_t num_storage_buffer_bindings) {
  if (!command_buffer) return InvalidParameter("command_buffer"), nullptr;
  // A null array is fine as long as its count is 0.
  if (!storage_texture_bindings && num_storage_texture_bindings)
    return InvalidParameter("storage_texture_bindings"), nullptr;
  if (!storage_buffer_bindings && num_storage_buffer_bindings)
    return InvalidParameter("storage_buffer_bindings"), nullptr;
  // Both limits are checked in every mode, before the driver or the marks below use the counts.
  if (num_storage_texture_bindings > kMaxStorage) return InvalidParameter("num_storage_texture_bindings"), nullptr;
  if (num_storage_buffer_bindings > kMaxStorage) return InvalidParameter("num_storage_buffer_bindings"), nullptr;
  const bool debug = InDebugMode(command_buffer);
  if (debug) {
    if (!IsOpen(command_buffer)) return nullptr;
    if (command_buffer->InPass()) return Misuse<"Cannot begin compute pass during another pass!">(), nullptr;
    // Stops at the first bad texture, and the pass is then not begun. With no textures the range
    // is empty and passes.
    if (!std::all_of(storage_texture_bindings, storage_texture_bindings + num_storage_texture_bindings, CheckBinding))
      return nullptr;
  }
  command_buffer->device->begin_compute_pass(command_buffer, storage_texture_bindings, num_storage_texture_bindings,
                                             storage_buffer_bindings, num_storage_buffer_bindings);
  // There is one compute pass in each command buffer, so the pointer returned is the same for
  // every pass begun on it.
  VYR_GPUComputePass &pass = command_buffer->compute_pass;
  // The record below is read only in debug mode.
  if (!debug) return &pass;
  pass.in_progress = true;
  // Writable bindings fill the slots from 0 on and stay for the whole pass, as no later function
  // changes them.
  Mark(pass.readwrite_storage_texture_bound, 0, num_storage_texture_bindings);
  Mark(pass.readwrite_storage_buffer_bound, 0, num_storage_buffer_bindings);
  return &pass;
}

// Accepts null, so the result of a failed begin can be passed on and gives an error instead of a
// crash. The caller's name goes along for the report.
static bool Check(const VYR_GPUComputePass *pass, const char *function = __builtin_FUNCTION()) {
  return pass ? InProgress(pass, function) : InvalidParameter("compute_pass");
}
static VYR_GPUDevice *DeviceOf(const VYR_GPUComputePass *pass) { return pass->command_buffer->device; }

void VYR_EndGPUComputePass(VYR_GPUComputePass *compute_pass) {
  if (!Check(compute_pass)) return;
  // Kept aside because the reset below clears the pointer in the pass.
  VYR_GPUCommandBuffer *buffer = compute_pass->command_buffer;
  buffer->device->end_compute_pass(buffer);
  // Without debug mode nothing was recorded, so there is nothing to clear. Otherwise the reset
  // drops the progress flag, the pipeline and all marks, so that bindings of this pass do not
  // count for the next.
  if (!InDebugMode(buffer)) return;
  *compute_pass = {};
  // Without this the next call with this pass would read the debug flag through a null pointer.
  compute_pass->command_buffer = buffer;
}

void VYR_BindGPUComputePipeline(VYR_GPUComputePass *compute_pass, VYR_GPUComputePipeline *compute_pipeline) {
  if (!compute_pass) return void(InvalidParameter("compute_pass"));
  if (!compute_pipeline) return void(InvalidParameter("compute_pipeline"));
  // Null arguments are refused in every mode, but a pass that has ended is noticed only in debug
  // mode.
  if (!InProgress(compute_pass)) return;
  DeviceOf(compute_pass)->bind_compute_pipeline(compute_pass->command_buffer, compute_pipeline);
  // Remembered for the dispatch, which reads from it how many slots of each kind have to be
  // filled.
  if (InDebugMode(compute_pass->command_buffer)) compute_pass->compute_pipeline = compute_pipeline;
}

// The part shared by the three binding functions. The member pointer picks the marks for the kind
// of resource, and the slot limit is deduced from the length of that array, so the two cannot
// disagree.
template <size_t kSlots>
static bool Bind(VYR_GPUComputePass *pass, bool (VYR_GPUComputePass::*bound)[kSlots], uint32_t first, const void *array,
                 const char *name, uint32_t count, const char *limit_error,
                 const char *function = __builtin_FUNCTION()) {
  if (!pass) return InvalidParameter("compute_pass");
  // The range must be checked before the marks are written, or they could run past the array. With
  // 16 slots, first 14 and count 2 fit, while count 3 is refused; no sum is formed that could
  // overflow.
  if (!CheckSlots(first, count, array, name, kSlots, limit_error) || !InProgress(pass, function)) return false;
  // Marks add up over several calls, so slots may be bound in pieces and in any order.
  if (InDebugMode(pass->command_buffer)) Mark(pass->*bound, first, count);
  return true;
}

void VYR_BindGPUComputeSamplers(VYR_GPUComputePass *compute_pass, uint32_t first_slot,
                                const VYR_GPUTextureSamplerBinding *texture_sampler_bindings, uint32_t num_bindings) {
  if (!Bind(compute_pass, &VYR_GPUComputePass::sampler_bound, first_slot, texture_sampler_bindings,
            "texture_sampler_bindings", num_bindings, kTooManySamplers))
    return;
  VYR_GPUCommandBuffer *buffer = compute_pass->command_buffer;
  // Reads the array only after Bind has made sure that it is there if the count is not 0.
  if (InDebugMode(buffer)) ReportMultisample(texture_sampler_bindings, num_bindings);
  buffer->device->bind_compute_samplers(buffer, first_slot, texture_sampler_bindings, num_bindings);
}
void VYR_BindGPUComputeStorageTextures(VYR_GPUComputePass *compute_pass, uint32_t first_slot,
                                       VYR_GPUTexture *const *storage_textures, uint32_t num_bindings) {
  // The driver is called only if Bind agreed. It has set the marks by then.
  if (Bind(compute_pass, &VYR_GPUComputePass::readonly_storage_texture_bound, first_slot, storage_textures,
           "storage_textures", num_bindings, kTooManyTextures))
    DeviceOf(compute_pass)
        ->bind_compute_storage_textures(compute_pass->command_buffer, first_slot, storage_textures, num_bindings);
}
void VYR_BindGPUComputeStorageBuffers(VYR_GPUComputePass *compute_pass, uint32_t first_slot,
                                      VYR_GPUBuffer *const *storage_buffers, uint32_t num_bindings) {
  if (Bind(compute_pass, &VYR_GPUComputePass::readonly_storage_buffer_bound, first_slot, storage_buffers,
           "storage_buffers", num_bindings, kTooManyBuffers))
    DeviceOf(compute_pass)
        ->bind_compute_storage_buffers(compute_pass->command_buffer, first_slot, storage_buffers, num_bindings);
}

// Compares the marks with the counts of the pipeline, each kind from slot 0 on. If 3 samplers are
// needed and slots 0 and 2 are bound, slot 1 is reported. It must not be called without a
// pipeline.
static void VYR_GPU_CheckComputeBindings(const VYR_GPUComputePass &pass) {
  const VYR_GPUComputePipeline &needs = *pass.compute_pipeline;
  ReportMissing<"Missing compute sampler binding!">(pass.sampler_bound, needs.samplers);
  ReportMissing<"Missing compute readonly storage texture binding!">(pass.readonly_storage_texture_bound,
                                                                     needs.readonly_storage_textures);
  ReportMissing<"Missing compute readonly storage buffer binding!">(pass.readonly_storage_buffer_bound,
                                                                    needs.readonly_storage_buffers);
  ReportMissing<"Missing compute read-write storage texture binding!">(pass.readwrite_storage_texture_bound,
                                                                       needs.readwrite_storage_textures);
  ReportMissing<"Missing compute read-write storage buffer bbinding!">(pass.readwrite_storage_buffer_bound,
                                                                       needs.readwrite_storage_buffers);
}

// Whether a dispatch may go to the driver. A missing pipeline stops it in debug mode, but missing
// bindings are only reported and the dispatch goes ahead.
static bool CanDispatch(const VYR_GPUComputePass *pass, const char *function = __builtin_FUNCTION()) {
  if (!Check(pass, function)) return false;
  // The pipeline is recorded only in debug mode, so the test below would refuse every dispatch
  // outside it.
  if (!InDebugMode(pass->command_buffer)) return true;
  if (!pass->compute_pipeline) return Misuse<"Compute pipeline not bound!">(function);
  VYR_GPU_CheckComputeBindings(*pass);
  return true;
}

void VYR_DispatchGPUCompute(VYR_GPUComputePass *compute_pass, uint32_t groupcount_x, uint32_t groupcount_y,
                            uint32_t groupcount_z) {
  // Bindings are compared here and not when they are made, so the pipeline may be bound before or
  // after its resources.
  if (CanDispatch(compute_pass))
    DeviceOf(compute_pass)->dispatch_compute(compute_pass->command_buffer, groupcount_x, groupcount_y, groupcount_z);
}
// Takes the group counts from the buffer, at the offset, instead of from arguments. The checks of
// the pass are the same.
void VYR_DispatchGPUComputeIndirect(VYR_GPUComputePass *compute_pass, VYR_GPUBuffer *buffer, uint32_t offset) {
  if (CanDispatch(compute_pass))
    DeviceOf(compute_pass)->dispatch_compute_indirect(compute_pass->command_buffer, buffer, offset);
}
