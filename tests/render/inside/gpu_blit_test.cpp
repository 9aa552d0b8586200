// Blits that the front end draws for drivers without their own.
#include <gtest/gtest.h>
#include <vyr3/assert.h>
#include <vyr3/memory.h>

#include <cstring>

#include "../gpu_driver.h"
#include "render/gpu/misuse.h"

// Tests two helpers of the GPU front end without a real GPU. The blit test hands a fake device to
// the render pass blit, catches the uniforms it pushes and counts the calls that reach the device.
// The misuse test counts how often an assertion handler is called.
static VYR_GPUTexture MakeTexture(uint32_t w, uint32_t h) {
  constexpr uint32_t kUsage = VYR_GPU_TEXTUREUSAGE_SAMPLER | VYR_GPU_TEXTUREUSAGE_COLOR_TARGET;
  return {{VYR_GPU_TEXTURETYPE_2D, VYR_GPU_TEXTUREFORMAT_RGBA8, kUsage, w, h, 1, 1, 0, 0}};
}

TEST(GpuBlits, ServeDriversThatHaveNone) {
  int shader;
  VYR_GPUDevice device = gpu::MakeDevice(true);
  auto *any = reinterpret_cast<VYR_GPUShader *>(&shader);
  const GPUBlitShaders shaders = {any, {any, any, any, any, any}};
  // Room for one pipeline, though two will be needed. The blit has to grow the array through the
  // pointers in the cache, so it must come from the library's allocator.
  auto *pipelines = static_cast<GPUBlitPipeline *>(VYR_AllocateMemory(sizeof(GPUBlitPipeline)));
  uint32_t count = 0, capacity = 1;
  const GPUBlitCache cache = {&pipelines, &count, &capacity};
  VYR_GPUTexture from = MakeTexture(256, 2), to = MakeTexture(100, 50);
  from.info.num_levels = 9;
  // Static, because a lambda that becomes a plain function pointer can't capture.
  static GPUBlitUniforms seen;
  device.push_fragment_uniform_data = [](VYR_GPUCommandBuffer *, uint32_t, const void *data, uint32_t length) {
    ASSERT_EQ(length, sizeof seen);
    memcpy(&seen, data, sizeof seen);
  };
  VYR_GPUCommandBuffer *buffer = VYR_AcquireGPUCommandBuffer(&device);
  // Level 2 of 256 x 2 is 64 x 1: the short side once became 0.
  VYR_GPUBlitInfo info = {{&from, 2, 0, 0, 0, 16, 1}, {&to, 0, 0, 0, 0, 10, 10}};
  info.flip_mode = VYR_FLIP_HORIZONTAL;
  // The second blit must find the pipeline of the first. Only the new target format needs another,
  // so three draws create two.
  for (uint32_t format : {VYR_GPU_TEXTUREFORMAT_RGBA8, VYR_GPU_TEXTUREFORMAT_RGBA8, VYR_GPU_TEXTUREFORMAT_BGRA8}) {
    to.info.format = format;
    VYR_GPU_BlitViaRenderPass(buffer, &info, nullptr, nullptr, shaders, cache);
  }
  EXPECT_FALSE(VYR_GetAssertionReport());
  EXPECT_EQ(seen.left, 0.25f);
  // 16 of 64 texels are a quarter. Flipped, the blit starts at the right end, 0.25, and runs back
  // by as much.
  EXPECT_EQ(seen.width, -0.25f);
  EXPECT_EQ(seen.height, 1);
  EXPECT_EQ(gpu::Count("draw_primitives"), 3);
  EXPECT_EQ(gpu::Count("create_graphics_pipeline"), 2);
  EXPECT_EQ(count, 2u);
  for (uint32_t i = 0; i < count; ++i) VYR_ReleaseGPUGraphicsPipeline(&device, pipelines[i].pipeline);
  VYR_FreeMemory(pipelines);
  delete buffer;
}

// After 63 kinds of misuse that were to be ignored, no other one was reported.
TEST(GpuMisuse, IsReportedHoweverManyKindsThereAre) {
  // The rows differ only in their addresses, so 100 reports mean that kinds are told apart by
  // pointer.
  static constexpr char kinds[100][2] = {};
  int reports = 0;
  VYR_SetAssertionHandler(
      [](const VYR_AssertionRecord *, void *count) {
        ++*static_cast<int *>(count);
        return VYR_ASSERTION_ALWAYS_IGNORE;
      },
      &reports);
  for (auto &kind : kinds) {
    ReportGPUMisuse(kind, "function", "file", 1);
    // The second call must stay silent, since the handler chose to ignore this kind.
    ReportGPUMisuse(kind, "function", "file", 1);
  }
  EXPECT_EQ(reports, 100);
  // The handler holds the address of a local variable and must not outlive it.
  VYR_SetAssertionHandler(nullptr, nullptr);
  // Records left behind would upset tests that expect an empty report, as the one above does.
  VYR_ResetAssertionReport();
}
