// What a draw command refers to when the application brings a shader of its own; for a driver on a GPU device.
#pragma once
#include <vyr3/gpu.h>

struct GPUUniformBuffer {
  uint32_t slot_index;
  void *data;
  uint32_t length;
};

struct VYR_GPURenderState {
  VYR_Renderer *renderer;
  uint32_t last_command_generation;
  VYR_GPUShader *fragment_shader;
  int num_sampler_bindings;
  VYR_GPUTextureSamplerBinding *sampler_bindings;
  int num_storage_textures;
  VYR_GPUTexture **storage_textures;
  int num_storage_buffers;
  VYR_GPUBuffer **storage_buffers;
  int num_uniform_buffers;
  GPUUniformBuffer *uniform_buffers;
};
