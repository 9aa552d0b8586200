// Command buffers as a whole. One thread each.
#include "command_buffer.h"

// A command buffer is acquired from a device, recorded into, and finally submitted or cancelled.
// The functions check their arguments and then call the device through the pointer stored in the
// buffer. In debug mode the buffer also remembers whether it was submitted, and recording or
// submitting after that is refused and reported. Its passes live inside it and point back to it.
VYR_GPUCommandBuffer *VYR_AcquireGPUCommandBuffer(VYR_GPUDevice *device) {
  if (!HasDevice(device)) return nullptr;
  VYR_GPUCommandBuffer *buffer = device->acquire_command_buffer(device->driver_data);
  if (!buffer) return nullptr;
  buffer->device = device;
  if (device->debug_mode) {
    // Clears what an earlier use may have left if the driver hands out the same buffer again: an
    // old submitted flag would block all recording.
    buffer->render_pass = {};
    buffer->compute_pass = {};
    buffer->copy_pass = {};
    buffer->swapchain_texture_acquired = buffer->submitted = buffer->ignore_sampler_checks = false;
  }
  // Must follow the resets, which wipe these pointers. Needed outside debug mode too, since
  // functions given a pass reach the device this way.
  buffer->render_pass.command_buffer = buffer->compute_pass.command_buffer = buffer->copy_pass.command_buffer = buffer;
  return buffer;
}

// The default for function is filled in where the call stands, so errors name the public function
// and not this helper.
static bool PrepareSubmit(VYR_GPUCommandBuffer *buffer, const char *function = __builtin_FUNCTION()) {
  if (!buffer) return InvalidParameter("command_buffer");
  if (!IsOpen(buffer, function)) return false;
  if (InDebugMode(buffer) && buffer->InPass())
    return Misuse<"Cannot submit command buffer while a pass is in progress!">(function);
  // Assigns and returns true. The mark is set before the driver is called, so in debug mode the
  // buffer stays closed even if the driver fails.
  return buffer->submitted = true;
}

bool VYR_SubmitGPUCommandBuffer(VYR_GPUCommandBuffer *command_buffer) {
  return PrepareSubmit(command_buffer) && command_buffer->device->submit(command_buffer);
}
VYR_GPUFence *VYR_SubmitGPUCommandBufferAndAcquireFence(VYR_GPUCommandBuffer *command_buffer) {
  // Null stands both for a refused submit and for a driver that returned no fence.
  return PrepareSubmit(command_buffer) ? command_buffer->device->submit_and_acquire_fence(command_buffer) : nullptr;
}

bool VYR_CancelGPUCommandBuffer(VYR_GPUCommandBuffer *command_buffer) {
  if (!command_buffer) return InvalidParameter("command_buffer");
  // Looked at only in debug mode, where acquiring a buffer resets the flag.
  if (InDebugMode(command_buffer) && command_buffer->swapchain_texture_acquired)
    return Misuse<"Cannot cancel command buffer after a swapchain texture has been acquired!">();
  return command_buffer->device->cancel(command_buffer);
}

// -- For debuggers --

void VYR_InsertGPUDebugLabel(VYR_GPUCommandBuffer *command_buffer, const char *text) {
  if (!command_buffer) return void(InvalidParameter("command_buffer"));
  if (!text) return void(InvalidParameter("text"));
  // In debug mode a label after the submit is reported and dropped.
  if (IsOpen(command_buffer)) command_buffer->device->insert_debug_label(command_buffer, text);
}
void VYR_PushGPUDebugGroup(VYR_GPUCommandBuffer *command_buffer, const char *name) {
  if (!command_buffer) return void(InvalidParameter("command_buffer"));
  if (!name) return void(InvalidParameter("name"));
  if (IsOpen(command_buffer)) command_buffer->device->push_debug_group(command_buffer, name);
}
void VYR_PopGPUDebugGroup(VYR_GPUCommandBuffer *command_buffer) {
  if (!command_buffer) return void(InvalidParameter("command_buffer"));
  if (IsOpen(command_buffer)) command_buffer->device->pop_debug_group(command_buffer);
}

// -- Uniform data --

static bool CheckUniforms(VYR_GPUCommandBuffer *buffer, uint32_t slot, const void *data,
                          const char *function = __builtin_FUNCTION()) {
  if (!buffer) return InvalidParameter("command_buffer");
  if (!data) return InvalidParameter("data");
  // The slot limit holds in every mode, while the check for a submitted buffer works only in debug
  // mode.
  if (slot >= kMaxUniforms) return VYR_SetError("slot_index exceeds MAX_UNIFORM_BUFFERS_PER_STAGE");
  return IsOpen(buffer, function);
}

void VYR_PushGPUVertexUniformData(VYR_GPUCommandBuffer *command_buffer, uint32_t slot_index, const void *data,
                                  uint32_t length) {
  // Called directly from each of the three push functions, so that the error carries the right
  // name.
  if (CheckUniforms(command_buffer, slot_index, data))
    command_buffer->device->push_vertex_uniform_data(command_buffer, slot_index, data, length);
}
void VYR_PushGPUFragmentUniformData(VYR_GPUCommandBuffer *command_buffer, uint32_t slot_index, const void *data,
                                    uint32_t length) {
  if (CheckUniforms(command_buffer, slot_index, data))
    command_buffer->device->push_fragment_uniform_data(command_buffer, slot_index, data, length);
}
void VYR_PushGPUComputeUniformData(VYR_GPUCommandBuffer *command_buffer, uint32_t slot_index, const void *data,
                                   uint32_t length) {
  if (CheckUniforms(command_buffer, slot_index, data))
    command_buffer->device->push_compute_uniform_data(command_buffer, slot_index, data, length);
}
