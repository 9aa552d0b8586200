// A fragment shader of the application's own, for renderers on a GPU device. The renderer's thread.
#include <vyr3/gpu.h>

#include <cstring>

#include "base/errors.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "core/objects.h"
#include "gpu_state.h"
#include "render_p.h"

// Builds the record that ties a fragment shader and what it reads to one renderer. Creation copies
// the binding arrays, so the application may free its own afterwards; uniform data is kept by slot
// and replaced as a whole. Changing or destroying a record first finishes commands that may refer
// to it. Setting one only stores its pointer in the renderer, and destruction clears that again.
template <class T>
static bool Copy(int count, const T *from, int *copied, T **copy) {
  // Nothing to copy is a success that leaves count and pointer untouched, so a null array is fine
  // with a count of 0.
  if (count < 1) return true;
  if (!from) return InvalidParameter("createinfo");
  size_t size;
  if (!CheckedMultiply(size_t(count), sizeof(T), &size)) return VYR_SetOutOfMemoryError();
  *copy = static_cast<T *>(VYR_AllocateMemory(size));
  if (!*copy) return false;
  // Only the array is copied; the textures and buffers it names are still the application's.
  memcpy(*copy, from, size);
  *copied = count;
  return true;
}

VYR_GPURenderState *VYR_CreateGPURenderState(VYR_Renderer *renderer, const VYR_GPURenderStateCreateInfo *createinfo) {
  if (!CheckRenderer(renderer)) return nullptr;
  if (!createinfo) return InvalidParameter("createinfo"), nullptr;
  if (!createinfo->fragment_shader) return VYR_SetError("A fragment_shader is required"), nullptr;
  if (!VYR_GetPointerProperty(VYR_GetRendererProperties(renderer), "VYR.renderer.gpu.device", nullptr))
    return VYR_SetError("Renderer isn't associated with a GPU device"), nullptr;
  // From here on an early return destroys the record through Owner, along with the arrays copied
  // so far.
  Owner<VYR_GPURenderState, VYR_DestroyGPURenderState> state(AllocateRecord<VYR_GPURenderState>());
  if (!state) return nullptr;
  // Set before anything can fail, because VYR_DestroyGPURenderState looks at the renderer.
  state->renderer = renderer;
  state->fragment_shader = createinfo->fragment_shader;
  bool copied = Copy(createinfo->num_sampler_bindings, createinfo->sampler_bindings, &state->num_sampler_bindings,
                     &state->sampler_bindings) &&
                Copy(createinfo->num_storage_textures, createinfo->storage_textures, &state->num_storage_textures,
                     &state->storage_textures) &&
                Copy(createinfo->num_storage_buffers, createinfo->storage_buffers, &state->num_storage_buffers,
                     &state->storage_buffers);
  return copied ? state.Take() : nullptr;
}

static GPUUniformBuffer *FindUniforms(VYR_GPURenderState *state, uint32_t slot_index) {
  for (int i = 0; i < state->num_uniform_buffers; ++i) {
    if (state->uniform_buffers[i].slot_index == slot_index) return &state->uniform_buffers[i];
  }
  return nullptr;
}

bool VYR_SetGPURenderStateFragmentUniforms(VYR_GPURenderState *state, uint32_t slot_index, const void *data,
                                           uint32_t length) {
  if (!state) return InvalidParameter("state");
  if (!data && length) return InvalidParameter("data");
  // Waiting commands may still refer to the old data, which is freed below, so they have to be
  // finished first.
  if (!CheckRenderer(state->renderer) || !FinishCommandsOf(state->renderer, state->last_command_generation))
    return false;
  // Copied before the state is touched: if this or the growing fails, the old uniforms stay and
  // OwnedMemory frees the copy.
  OwnedMemory<char> copy(static_cast<char *>(VYR_AllocateMemory(length)));
  if (!copy) return false;
  if (length) memcpy(copy.Get(), data, length);
  GPUUniformBuffer *uniforms = FindUniforms(state, slot_index);
  if (!uniforms) {
    // Room for one slot more: with 2 in use, 3 are asked for. The count goes up only once the
    // memory is there.
    size_t size = (size_t(state->num_uniform_buffers) + 1) * sizeof *uniforms;
    void *grown = VYR_ReallocateMemory(state->uniform_buffers, size);
    if (!grown) return false;
    state->uniform_buffers = static_cast<GPUUniformBuffer *>(grown);
    uniforms = &state->uniform_buffers[state->num_uniform_buffers++];
    *uniforms = {slot_index, nullptr, 0};
  }
  VYR_FreeMemory(uniforms->data);
  uniforms->data = copy.Take();
  uniforms->length = length;
  return true;
}

bool VYR_SetRenderGPUState(VYR_Renderer *renderer, VYR_GPURenderState *state) {
  if (!CheckRenderer(renderer)) return false;
  renderer->gpu_render_state = state;
  return true;
}

void VYR_DestroyGPURenderState(VYR_GPURenderState *state) {
  if (!state) return;
  if (VYR_ObjectValid(state->renderer, VYR_OBJECT_RENDERER)) {  // it may have ended first
    // The result is ignored, since the record goes in any case.
    FinishCommandsOf(state->renderer, state->last_command_generation);
    // What is drawn next must not refer to it.
    if (state->renderer->gpu_render_state == state) state->renderer->gpu_render_state = nullptr;
  }
  // Each data block goes before the array that holds its pointer.
  for (int i = 0; i < state->num_uniform_buffers; ++i) VYR_FreeMemory(state->uniform_buffers[i].data);
  VYR_FreeMemory(state->uniform_buffers);
  VYR_FreeMemory(state->sampler_bindings);
  VYR_FreeMemory(state->storage_textures);
  VYR_FreeMemory(state->storage_buffers);
  VYR_FreeMemory(state);
}
