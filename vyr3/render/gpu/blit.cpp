// Blits and mipmaps, and blits by drawing for drivers that have none. One thread a command buffer.
#include <vyr3/memory.h>

#include <algorithm>
#include <iterator>

#include "command_buffer.h"
#include "formats.h"

// Mipmaps and blits are handed to the functions of the device, after null checks and, in debug
// mode, checks of usage and state. A driver can also blit by calling VYR_GPU_BlitViaRenderPass,
// which takes a pipeline from the driver's cache or creates one, opens a render pass on the
// destination and draws one triangle that samples the source. The cache belongs to the driver and
// is changed in place, so what is added for one blit serves the next. Neither operation may begin
// while a pass is open.
void VYR_GenerateMipmapsForGPUTexture(VYR_GPUCommandBuffer *command_buffer, VYR_GPUTexture *texture) {
  if (!command_buffer) return void(InvalidParameter("command_buffer"));
  if (!texture) return void(InvalidParameter("texture"));
  const bool debug = InDebugMode(command_buffer);
  if (debug) {
    constexpr uint32_t kUsage = VYR_GPU_TEXTUREUSAGE_SAMPLER | VYR_GPU_TEXTUREUSAGE_COLOR_TARGET;
    if (!IsOpen(command_buffer)) return;
    if (command_buffer->InPass()) return void(Misuse<"Cannot generate mipmaps during a pass!">());
    if (texture->info.num_levels <= 1)
      return void(Misuse<"Cannot generate mipmaps for texture with num_levels <= 1!">());
    if ((texture->info.usage & kUsage) != kUsage)
      return void(Misuse<"GenerateMipmaps texture must be created with SAMPLER and COLOR_TARGET usage flags!">());
    command_buffer->ignore_sampler_checks = true;
  }
  command_buffer->device->generate_mipmaps(command_buffer, texture);
  if (debug) command_buffer->ignore_sampler_checks = false;
}

// The checks for debug mode. Problems that make further reading pointless or impossible end it at
// once; the others are collected in sound.
static bool CheckBlit(const VYR_GPUCommandBuffer *buffer, const VYR_GPUBlitInfo &info) {
  // Named by hand, because the default argument of IsOpen would give the name of this helper.
  constexpr char kFunction[] = "VYR_BlitGPUTexture";
  if (!IsOpen(buffer, kFunction)) return false;
  if (buffer->InPass()) return Misuse<"Cannot blit during a pass!">(kFunction);
  const VYR_GPUBlitRegion &from = info.source, &to = info.destination;
  // Both textures must be there before their creation info is read below.
  if (!from.texture) return Misuse<"Blit source texture must be non-NULL">(kFunction);
  if (!to.texture) return Misuse<"Blit destination texture must be non-NULL">(kFunction);
  const VYR_GPUTextureCreateInfo &source = from.texture->info, &destination = to.texture->info;
  // These are all told before the blit is refused.
  bool sound = true;
  // The value 0 passes as a single sample; anything else is refused.
  if (source.sample_count) sound = Misuse<"Blit source texture must have a sample count of 1">(kFunction);
  if (!(source.usage & VYR_GPU_TEXTUREUSAGE_SAMPLER))
    sound = Misuse<"Blit source texture must be created with the SAMPLER usage flag">(kFunction);
  if (!(destination.usage & VYR_GPU_TEXTUREUSAGE_COLOR_TARGET))
    sound = Misuse<"Blit destination texture must be created with the COLOR_TARGET usage flag">(kFunction);
  if (IsDepthFormat(source.format)) sound = Misuse<"Blit source texture cannot have a depth format">(kFunction);
  if (!from.w || !from.h || !to.w || !to.h)
    return Misuse<"Blit source/destination regions must have non-zero width, height, and depth">(kFunction);
  // False if any of the collected problems was found, even though each was only reported at the
  // time.
  return sound;
}

void VYR_BlitGPUTexture(VYR_GPUCommandBuffer *command_buffer, const VYR_GPUBlitInfo *info) {
  if (!command_buffer) return void(InvalidParameter("command_buffer"));
  if (!info) return void(InvalidParameter("info"));
  // Outside debug mode the request goes to the driver with nothing but the null checks.
  if (InDebugMode(command_buffer) && !CheckBlit(command_buffer, *info)) return;
  command_buffer->device->blit(command_buffer, info);
}

// -- By drawing --

static VYR_GPUGraphicsPipeline *CreateBlitPipeline(VYR_GPUDevice *device, VYR_GPUTextureType type,
                                                   VYR_GPUTextureFormat format, const GPUBlitShaders &shaders) {
  // The pipeline depends on the destination's format, and on the source's type through the
  // fragment shader. These two are therefore the key of the cache.
  VYR_GPUColorTargetDescription target = {};
  target.format = format;
  target.blend_state.color_write_mask = 0xF;
  VYR_GPUGraphicsPipelineCreateInfo info = {};
  info.vertex_shader = shaders.vertex;
  // A type beyond the end of the shader table uses the first shader instead of reading past it.
  info.fragment_shader = shaders.fragment[type < std::size(shaders.fragment) ? type : 0];
  info.target_info = {&target, 1, VYR_GPU_TEXTUREFORMAT_D16, false};
  info.rasterizer_state.enable_depth_clip = device->blit_depth_clip;
  VYR_GPUGraphicsPipeline *pipeline = VYR_CreateGPUGraphicsPipeline(device, &info);
  if (!pipeline) VYR_SetError("Failed to create GPU pipeline for blit");
  return pipeline;
}

// Knows two kinds of cache. One without a count is a table filled beforehand and indexed by type
// alone. One with a count is a list that is searched by type and format and grows as new pairs
// come up.
VYR_GPUGraphicsPipeline *VYR_GPU_FindBlitPipeline(VYR_GPUDevice *device, VYR_GPUTextureType type,
                                                  VYR_GPUTextureFormat format, const GPUBlitShaders &shaders,
                                                  const GPUBlitCache &cache) {
  // References to the driver's own variables: the assignments below must reach them, or a grown
  // array would be lost after the call.
  GPUBlitPipeline *&pipelines = *cache.pipelines;
  if (!cache.count) return pipelines[type].pipeline;
  uint32_t &count = *cache.count, &capacity = *cache.capacity;
  for (uint32_t i = 0; i < count; ++i) {
    if (pipelines[i].type == type && pipelines[i].format == format) return pipelines[i].pipeline;
  }
  // Room first: without it the new pipeline would be lost.
  if (count + 1 >= capacity) {
    // Grows while one entry is still free: with capacity 4 it happens at count 3 and gives 8. The
    // lower bound of 1 lets an empty cache start, from 0 to 2.
    uint32_t wanted = std::max(capacity, 1u) * 2;
    void *grown = VYR_ReallocateMemory(pipelines, wanted * sizeof(GPUBlitPipeline));
    // The old array has not been replaced yet, so the cache stays as it was.
    if (!grown) return nullptr;
    pipelines = static_cast<GPUBlitPipeline *>(grown);
    capacity = wanted;
  }
  VYR_GPUGraphicsPipeline *pipeline = CreateBlitPipeline(device, type, format, shaders);
  // A failed pipeline is not stored, so the next blit of this kind tries again.
  if (pipeline) pipelines[count++] = {type, format, pipeline};
  return pipeline;
}

// Turns the source region from pixels into fractions of its mip level, for the fragment shader.
static GPUBlitUniforms SourceOf(const VYR_GPUBlitInfo &info) {
  const VYR_GPUBlitRegion &from = info.source;
  const VYR_GPUTextureCreateInfo &texture = from.texture->info;
  // The short side of a texture has 1 pixel before the long one has.
  float w = float(std::max(texture.width >> from.mip_level, 1u));
  // For a texture of 256 by 4 at level 4 the width is 16, while the height would be shifted to 0
  // and the division below would fail to give a number.
  float h = float(std::max(texture.height >> from.mip_level, 1u));
  // For a type other than 3D the divisor is 1, so the shader gets the plain layer index.
  float layers = texture.type == VYR_GPU_TEXTURETYPE_3D ? float(texture.layer_count_or_depth) : 1;
  GPUBlitUniforms source = {float(from.x) / w, float(from.y) / h, float(from.w) / w,
                            float(from.h) / h, from.mip_level,    float(from.layer_or_depth_plane) / layers};
  // A flip starts at the far edge and runs backwards: left 0.25 and width 0.5 become 0.75 and
  // -0.5. The edge has to move before the width changes its sign.
  if (info.flip_mode & VYR_FLIP_HORIZONTAL) source.left += source.width, source.width = -source.width;
  if (info.flip_mode & VYR_FLIP_VERTICAL) source.top += source.height, source.height = -source.height;
  return source;
}

void VYR_GPU_BlitViaRenderPass(VYR_GPUCommandBuffer *command_buffer, const VYR_GPUBlitInfo *info,
                               VYR_GPUSampler *linear, VYR_GPUSampler *nearest, const GPUBlitShaders &shaders,
                               const GPUBlitCache &cache) {
  const VYR_GPUBlitRegion &from = info->source, &to = info->destination;
  // Found before the pass begins, so that a failure leaves no pass open.
  VYR_GPUGraphicsPipeline *pipeline = VYR_GPU_FindBlitPipeline(command_buffer->device, from.texture->info.type,
                                                               to.texture->info.format, shaders, cache);
  if (!pipeline) return;
  VYR_GPUColorTargetInfo target = {};
  target.texture = to.texture;
  target.mip_level = to.mip_level;
  target.layer_or_depth_plane = to.layer_or_depth_plane;
  target.clear_color = info->clear_color;
  // Decides what becomes of the destination outside the region that is drawn.
  target.load_op = info->load_op;
  target.cycle = info->cycle;
  VYR_GPURenderPass *pass = VYR_BeginGPURenderPass(command_buffer, &target, 1, nullptr);
  if (!pass) return;
  // The viewport puts the triangle on the destination region, so the vertices need not know its
  // place or size.
  const VYR_GPUViewport viewport = {float(to.x), float(to.y), float(to.w), float(to.h), 0, 1};
  VYR_SetGPUViewport(pass, &viewport);
  VYR_BindGPUGraphicsPipeline(pass, pipeline);
  // The filter is used as a truth value: 0 takes the nearest sampler, other values the linear one.
  const VYR_GPUTextureSamplerBinding binding = {from.texture, info->filter ? linear : nearest};
  VYR_BindGPUFragmentSamplers(pass, 0, &binding, 1);
  const GPUBlitUniforms source = SourceOf(*info);
  // Has to be pushed before the draw that reads it.
  VYR_PushGPUFragmentUniformData(command_buffer, 0, &source, sizeof source);
  // Three vertices without any vertex buffer bound: the vertex shader has to make the positions
  // itself.
  VYR_DrawGPUPrimitives(pass, 3, 1, 0, 0);
  VYR_EndGPURenderPass(pass);
}
