// Checks that many functions of command buffers and passes begin with. One thread a command buffer.
#pragma once
#include "base/errors.h"
#include "gpu_p.h"
#include "misuse.h"

inline bool InDebugMode(const VYR_GPUCommandBuffer *buffer) { return buffer->device->debug_mode; }

// Whether more may be recorded.
inline bool IsOpen(const VYR_GPUCommandBuffer *buffer, const char *function = __builtin_FUNCTION()) {
  return !InDebugMode(buffer) || !buffer->submitted || Misuse<"Command buffer already submitted!">(function);
}

// For a pass: whether it is there and, in debug mode, in progress.
inline bool InProgress(const VYR_GPURenderPass *pass, const char *function = __builtin_FUNCTION()) {
  return !InDebugMode(pass->command_buffer) || pass->in_progress || Misuse<"Render pass not in progress!">(function);
}
inline bool InProgress(const VYR_GPUComputePass *pass, const char *function = __builtin_FUNCTION()) {
  return !InDebugMode(pass->command_buffer) || pass->in_progress || Misuse<"Compute pass not in progress!">(function);
}
inline bool InProgress(const VYR_GPUCopyPass *pass, const char *function = __builtin_FUNCTION()) {
  return !InDebugMode(pass->command_buffer) || pass->in_progress || Misuse<"Copy pass not in progress!">(function);
}

// The arguments of a function that binds count things from a first slot on. The error names the array, or the limit.
inline bool CheckSlots(uint32_t first, uint32_t count, const void *array, const char *name, uint32_t limit,
                       const char *limit_error) {
  if (count && !array) return InvalidParameter(name);
  return (first <= limit && count <= limit - first) || VYR_SetError("%s", limit_error);
}
constexpr char kTooManySamplers[] = "first_slot + num_bindings exceeds MAX_TEXTURE_SAMPLERS_PER_STAGE";
constexpr char kTooManyTextures[] = "first_slot + num_bindings exceeds MAX_STORAGE_TEXTURES_PER_STAGE";
constexpr char kTooManyBuffers[] = "first_slot + num_bindings exceeds MAX_STORAGE_BUFFERS_PER_STAGE";

// Only tells of them: they are bound all the same.
inline void ReportMultisample(const VYR_GPUTextureSamplerBinding *bindings, uint32_t count,
                              const char *function = __builtin_FUNCTION()) {
  for (uint32_t i = 0; i < count; ++i) {
    if (bindings[i].texture && bindings[i].texture->info.sample_count)
      Misuse<"Multisample textures cannot be bound as samplers!">(function);
  }
}

inline void Mark(bool *bound, uint32_t first, uint32_t count) {
  for (uint32_t i = 0; i < count; ++i) bound[first + i] = true;
}

// Tells of each slot that a pipeline needs and nothing was bound to.
template <Condition kCondition>
void ReportMissing(const bool *bound, uint32_t count, const char *function = __builtin_FUNCTION()) {
  for (uint32_t i = 0; i < count; ++i) {
    if (!bound[i]) Misuse<kCondition>(function);
  }
}
