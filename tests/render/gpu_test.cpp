// The front end for graphics hardware, with a driver that writes down what reaches it.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>

#include <cstring>
#include <memory>

#include "gpu_driver.h"

using Calls = std::vector<std::string>;

namespace {
// Filled by Report and emptied by Forget. One call may add several, in the order of its checks.
std::vector<std::string> reports;  // function: message

// Answers that the assertion be ignored, so the front end goes on after a failed check. That is
// how one call can give several reports, and why some misuse still reaches the driver.
VYR_AssertionAnswer Report(const VYR_AssertionRecord *record, void *) {
  std::string condition = record->condition;  // !"message"
  // Cuts the two characters !" from the front and the quote from the end: !"abc" has 6 characters,
  // and substr(2, 3) leaves abc. It counts on conditions written as a negated string literal;
  // another form would lose characters of its own.
  reports.push_back(std::string(record->function) + ": " + condition.substr(2, condition.size() - 3));
  return VYR_ASSERTION_IGNORE;
}

// Gives each test a device with debug mode and one without, both writing to the same notes. The
// driver's settings are globals that outlive a test, so SetUp puts them back, and tests read
// results through Result or directly from gpu::calls.
class Gpu : public testing::Test {
 protected:
  // The devices already exist here, as members are built before SetUp runs.
  void SetUp() override {
    VYR_SetAssertionHandler(Report, nullptr);
    Forget();
    gpu::refuse = false;
    gpu::next_vertex = gpu::next_fragment = {};
    gpu::next_compute = {};
  }
  // Takes Report out again, so that tests outside this fixture don't run with it.
  void TearDown() override {
    VYR_SetAssertionHandler(nullptr, nullptr);
    VYR_ResetAssertionReport();
  }
  // Empties all three places that Result looks at. Tests also call it by itself, to drop the notes
  // of their preparations.
  static void Forget() {
    reports.clear();
    gpu::calls.clear();
    VYR_ClearError();
  }
  // What a call led to: its reports, or its error, or what reached the driver.
  template <class Call>
  static Calls Result(Call call) {
    // Anything left from before would be taken for an effect of this call.
    Forget();
    call();
    // The first of the three that has something wins. A report or an error therefore hides driver
    // calls made in the same go; tests that care look at gpu::calls or Count afterwards, which
    // still hold them. A call without any effect gives an empty list.
    return !reports.empty() ? reports : *VYR_GetError() ? Calls{VYR_GetError()} : gpu::calls;
  }

  // A texture for the stack, made without the driver. It must not be released through a device,
  // for the driver would delete it. By default it has 100 by 50 pixels, one layer, one level and a
  // sample count field of 0.
  VYR_GPUTexture Texture(uint32_t usage = VYR_GPU_TEXTUREUSAGE_SAMPLER | VYR_GPU_TEXTUREUSAGE_COLOR_TARGET,
                         uint32_t w = 100, uint32_t h = 50) {
    return {{VYR_GPU_TEXTURETYPE_2D, VYR_GPU_TEXTUREFORMAT_RGBA8, usage, w, h, 1, 1, 0, 0}};
  }
  // Keeps the buffer until the test ends, because the driver leaves it to the caller. The returned
  // pointer stays good when buffers_ grows: the unique_ptr moves, the buffer does not.
  VYR_GPUCommandBuffer *Acquire(VYR_GPUDevice *device) {
    buffers_.emplace_back(VYR_AcquireGPUCommandBuffer(device));
    return buffers_.back().get();
  }

  // Both are made before any transfer buffer exists, which matters because MakeDevice clears the
  // driver's memory.
  VYR_GPUDevice debug_ = gpu::MakeDevice(true), plain_ = gpu::MakeDevice(false);

 private:
  // Declared after the devices, so the buffers are freed before them.
  std::vector<std::unique_ptr<VYR_GPUCommandBuffer>> buffers_;
};

// Without a driver, creation fails with an error, not an assertion, and calls on a null device or
// command buffer are turned down before anything is followed.
TEST_F(Gpu, ThereIsNoDriverYet) {
  const Calls none = {"VYR not built with GPU support"};
  EXPECT_EQ(Result([] { EXPECT_FALSE(VYR_CreateGPUDevice(1, true, nullptr)); }), none);
  EXPECT_EQ(Result([] { EXPECT_FALSE(VYR_GPUSupportsShaderFormats(1, nullptr)); }), none);
  EXPECT_EQ(VYR_GetNumGPUDrivers(), 0);
  // With zero drivers even index 0 is out of range.
  EXPECT_EQ(Result([] { EXPECT_FALSE(VYR_GetGPUDriver(0)); }), Calls{"Parameter 'index' is invalid"});
  EXPECT_EQ(Result([] { EXPECT_FALSE(VYR_AcquireGPUCommandBuffer(nullptr)); }), Calls{"Invalid GPU device"});
  // Both arguments are null, and the device is the one told of.
  EXPECT_EQ(Result([] { VYR_ReleaseGPUTexture(nullptr, nullptr); }), Calls{"Invalid GPU device"});
  EXPECT_EQ(Result([] { EXPECT_FALSE(VYR_BeginGPUCopyPass(nullptr)); }),
            Calls{"Parameter 'command_buffer' is invalid"});

  VYR_Surface *surface = VYR_CreateSurface(4, 4, VYR_PIXELFORMAT_ARGB8888);
  VYR_Renderer *renderer = VYR_CreateSoftwareRenderer(surface);
  int shader;
  // The shader only has to be some address that isn't null. The renderer is refused for having no
  // device; RenderStates below gives it one by a property.
  VYR_GPURenderStateCreateInfo info = {reinterpret_cast<VYR_GPUShader *>(&shader)};
  EXPECT_EQ(Result([&] { EXPECT_FALSE(VYR_CreateGPURenderState(renderer, &info)); }),
            Calls{"Renderer isn't associated with a GPU device"});
  VYR_DestroyRenderer(renderer);
  VYR_DestroySurface(surface);
}

// A size is the number of blocks, rounded up in width and height, times depth and the bytes of a
// block.
TEST_F(Gpu, FormatsHaveTheirSizes) {
  struct Case {
    uint32_t format, w, h, d, size;
  };
  // In order: 3*2 pixels of 4 bytes are 24; 5 by 5 needs 2*2 blocks of 8 bytes, 32; 13 by 13 needs
  // 2*2 blocks of 16, twice for the depth, 128; 2*2 pixels of 5 bytes are 20; 11 by 8 needs 2*1
  // blocks of 16, 32; a height of 0 gives no blocks. The last would be 16384*16384*16, exactly
  // 2^32, one more than 32 bits can hold, and the answer is 0.
  for (Case test : {Case{VYR_GPU_TEXTUREFORMAT_RGBA8, 3, 2, 1, 24},
                    {VYR_GPU_TEXTUREFORMAT_BC1, 5, 5, 1, 32},
                    {VYR_GPU_TEXTUREFORMAT_ASTC_12x12, 13, 13, 2, 128},
                    {VYR_GPU_TEXTUREFORMAT_D32_FLOAT_S8, 2, 2, 1, 20},
                    {VYR_GPU_TEXTUREFORMAT_ASTC_10x8_FLOAT, 11, 8, 1, 32},
                    {VYR_GPU_TEXTUREFORMAT_BC7_SRGB, 4, 0, 1, 0},
                    // More bytes than the result can tell: once it wrapped, and a buffer became too small.
                    {VYR_GPU_TEXTUREFORMAT_RGBA32_FLOAT, 16384, 16384, 1, 0}}) {
    EXPECT_EQ(VYR_ComputeGPUTextureFormatSize(test.format, test.w, test.h, test.d), test.size) << test.format;
  }
  // An unknown format is reported by each of the three lookups in turn, since Report lets the call
  // go on, and the size ends as 0.
  EXPECT_EQ(Result([] { EXPECT_EQ(VYR_ComputeGPUTextureFormatSize(105, 4, 4, 1), 0u); }),
            (Calls{"Texture_GetBlockWidth: Unrecognized TextureFormat!",
                   "Texture_GetBlockHeight: Unrecognized TextureFormat!",
                   "VYR_GPUTextureFormatTexelBlockSize: Unrecognized TextureFormat!"}));
  // The two mappings are not inverses: RGBX32 goes to RGBA8, and RGBA8 comes back as RGBA32.
  EXPECT_EQ(VYR_GetGPUTextureFormatFromPixelFormat(VYR_PIXELFORMAT_RGBX32), uint32_t(VYR_GPU_TEXTUREFORMAT_RGBA8));
  EXPECT_EQ(VYR_GetPixelFormatFromGPUTextureFormat(VYR_GPU_TEXTUREFORMAT_RGBA8), VYR_PIXELFORMAT_RGBA32);
  // RGB24 has no counterpart and gives 0, the value that the creation tests below see rejected as
  // an invalid format.
  EXPECT_EQ(VYR_GetGPUTextureFormatFromPixelFormat(VYR_PIXELFORMAT_RGB24), 0u);
  // The driver would accept format 1, as it refuses only 19, so this answer is the front end's
  // own.
  EXPECT_FALSE(VYR_GPUTextureSupportsFormat(&debug_, 1, 0, VYR_GPU_TEXTUREUSAGE_COMPUTE_STORAGE_WRITE));
  EXPECT_TRUE(VYR_GPUTextureSupportsFormat(&debug_, 2, 0, VYR_GPU_TEXTUREUSAGE_COMPUTE_STORAGE_WRITE));
}

// Texture checks go on after a failure and tell of several faults in one call, unlike those of
// pipelines in the next test.
TEST_F(Gpu, TellsAllThatIsWrongWithATexture) {
  const std::string f = "VYR_CreateGPUTexture: ";
  struct Case {
    VYR_GPUTextureCreateInfo info;
    Calls result;
  };
  // A row gives type, format, usage, width, height, layers or depth, levels and, where present,
  // the sample count. Several rows sit at or just past a limit: a cube of 16384 passes and one of
  // 16385 does not, a 3D depth of 2049 is one too many, and 8 layers are no multiple of 6. The
  // second row also has a width and a level count of 0, yet only the format is told of, so an
  // invalid format ends the checks. The last row fails by the driver's answer for format 19.
  const Case cases[] = {
      {{0, 4, 1, 0, 4, 1, 0},
       {f + "For any texture: width, height, and layer_count_or_depth must be >= 1",
        f + "For any texture: num_levels must be >= 1"}},
      {{0, 0, 1, 0, 4, 1, 0}, {f + "Invalid texture format enum!"}},
      {{3, 4, 1, 16384, 16384, 6, 1}, {"create_texture 16384 16384"}},
      {{3, 4, 1, 16385, 16385, 6, 1}, {f + "For cube textures: width and height must be <= 16384"}},
      {{4, 4, 1, 8, 8, 8, 1}, {f + "For cube array textures: layer_count_or_depth must be a multiple of 6"}},
      {{2, 4, 1, 8, 8, 2049, 1}, {f + "For 3D textures: width, height, and layer_count_or_depth must be <= 2048"}},
      {{0, 58, 5, 8, 8, 1, 1}, {"create_texture 8 8"}},
      {{0, 58, 7, 8, 8, 1, 1},
       {f + "For depth textures: usage cannot contain any flags except for DEPTH_STENCIL_TARGET and SAMPLER"}},
      {{0, 34, 1, 8, 8, 1, 1},
       {f + "For any texture: usage cannot contain SAMPLER for textures with an integer format"}},
      {{0, 40, 1, 8, 8, 1, 1}, {"create_texture 8 8"}},
      {{1, 4, 1, 8, 8, 3, 2, 1},
       {f + "For array textures: sample_count must be VYR_GPU_SAMPLECOUNT_1",
        f + "For 2D multisample textures: num_levels must be 1"}},
      {{0, 19, 1, 8, 8, 1, 1}, {f + "For 2D textures: the format is unsupported for the given usage"}},
  };
  for (const Case &test : cases) {
    VYR_GPUTexture *texture = nullptr;
    EXPECT_EQ(Result([&] { texture = VYR_CreateGPUTexture(&debug_, &test.info); }), test.result);
    // Successes begin with "create_texture" and reports with "VYR_", so the first letter tells
    // whether a texture must have come back.
    EXPECT_EQ(texture != nullptr, test.result[0][0] == 'c');
    if (texture) VYR_ReleaseGPUTexture(&debug_, texture);
  }
  // Without debug mode nothing is checked, and a description of zeros goes straight to the driver,
  // which makes a texture of it.
  const VYR_GPUTextureCreateInfo empty = {};
  VYR_GPUTexture *texture = VYR_CreateGPUTexture(&plain_, &empty);  // the driver's concern
  EXPECT_TRUE(texture);
  VYR_ReleaseGPUTexture(&plain_, texture);
}

// Pipeline checks stop at the first fault, so each case must be sound in whatever is checked
// before the fault it is about.
TEST_F(Gpu, TellsTheFirstThatIsWrongWithAPipeline) {
  int shader;
  // The driver never follows shader pointers, so the address of an int will do.
  auto *any = reinterpret_cast<VYR_GPUShader *>(&shader);
  VYR_GPUColorTargetDescription color = {VYR_GPU_TEXTUREFORMAT_RGBA8};
  // One more than the limit of 16, so that the case that raises the count to 17 still points at
  // attributes that exist. Locations are 0 to 16, all different.
  VYR_GPUVertexAttribute attributes[17] = {};
  for (uint32_t i = 0; i < 17; ++i) attributes[i] = {i, 0, VYR_GPU_VERTEXFORMAT_FLOAT2, 0};
  // A description that passes all checks; each case spoils a copy of it.
  VYR_GPUGraphicsPipelineCreateInfo sound = {};
  sound.vertex_shader = sound.fragment_shader = any;
  sound.target_info = {&color, 1, 0, false};
  sound.vertex_input_state.vertex_attributes = attributes;
  sound.vertex_input_state.num_vertex_attributes = 16;
  using Info = VYR_GPUGraphicsPipelineCreateInfo;
  struct Case {
    // A plain function pointer is enough because the lambdas capture nothing; their auto
    // parameters take the types given here.
    void (*change)(Info &info, VYR_GPUColorTargetDescription &color, VYR_GPUVertexAttribute *attributes);
    const char *message;
  };
  // A null message means that the pipeline is created. The first case shows that the base is
  // sound, without which the others would prove little.
  const Case cases[] = {
      {[](Info &, auto &, auto *) {}, nullptr},
      {[](Info &i, auto &, auto *) { i.fragment_shader = nullptr; }, "Fragment shader cannot be NULL!"},
      {[](Info &, auto &c, auto *) { c.format = 58; }, "Color target formats cannot be a depth format!"},
      {[](Info &, auto &c, auto *) { c.format = 0; }, "Invalid texture format enum!"},
      {[](Info &, auto &c, auto *) { c.blend_state.enable_blend = true; }, "Invalid blend factor enum!"},
      {[](Info &i, auto &, auto *) {
         // The mirror of the case with format 58: there a depth format is used for color, here one
         // that isn't a depth format is used for depth.
         i.target_info.has_depth_stencil_target = true, i.target_info.depth_stencil_format = 4;
       },
       "Depth-stencil target format must be a depth format!"},
      {[](Info &i, auto &c, auto *) { i.multisample_state.enable_alpha_to_coverage = true, c.format = 2; },
       "Format is not compatible with alpha-to-coverage!"},
      {[](Info &i, auto &, auto *) { i.vertex_input_state.num_vertex_attributes = 17; },
       "The number of vertex attributes in a vertex input state must not exceed 16!"},
      {[](Info &, auto &, auto *a) { a[9].location = 3; },
       "Each vertex attribute location in a vertex input state must be unique!"},
      {[](Info &i, auto &, auto *) { i.depth_stencil_state.enable_depth_test = true; }, "Invalid compare op enum!"},
      {[](Info &i, auto &, auto *) {
         // The back compare op is set so that the report is about the stencil ops, which are still
         // 0.
         i.depth_stencil_state.enable_stencil_test = true;
         i.depth_stencil_state.back_stencil_state.compare_op = 8;
       },
       "Invalid stencil op enum!"},
  };
  for (const Case &test : cases) {
    // Each case gets fresh copies of all that it may change, and info is pointed at them.
    // Otherwise a change would miss what the front end reads, or spoil the later cases.
    Info info = sound;
    VYR_GPUColorTargetDescription changed_color = color;
    std::vector<VYR_GPUVertexAttribute> changed(attributes, attributes + 17);
    info.target_info.color_target_descriptions = &changed_color;
    info.vertex_input_state.vertex_attributes = changed.data();
    test.change(info, changed_color, changed.data());
    VYR_GPUGraphicsPipeline *pipeline = nullptr;
    Calls result = Result([&] { pipeline = VYR_CreateGPUGraphicsPipeline(&debug_, &info); });
    // The 1 is the number of color targets that the driver was given.
    EXPECT_EQ(result, test.message ? Calls{std::string("VYR_CreateGPUGraphicsPipeline: ") + test.message}
                                   : Calls{"create_graphics_pipeline 1"});
    EXPECT_EQ(pipeline != nullptr, !test.message);
    // For the refused cases the pipeline is null here.
    VYR_ReleaseGPUGraphicsPipeline(&debug_, pipeline);
  }

  VYR_GPUShaderCreateInfo shader_info = {};
  // Too many samplers as well, but the format is checked first and is the only thing told of, both
  // for 0 and, below, for 1, which the driver's 2 does not cover.
  shader_info.num_samplers = 17;
  EXPECT_EQ(Result([&] { VYR_CreateGPUShader(&debug_, &shader_info); }),
            Calls{"VYR_CreateGPUShader: Shader format cannot be INVALID!"});
  shader_info.format = 1;
  EXPECT_EQ(Result([&] { VYR_CreateGPUShader(&debug_, &shader_info); }),
            Calls{"VYR_CreateGPUShader: Incompatible shader format for GPU backend"});
  VYR_GPUComputePipelineCreateInfo compute = {};
  compute.format = 2;
  // Both counts are too high, and only the one for textures is told of: 9 where 8 are allowed.
  compute.num_samplers = 17;
  compute.num_readwrite_storage_textures = 9;
  EXPECT_EQ(Result([&] { VYR_CreateGPUComputePipeline(&debug_, &compute); }),
            Calls{"VYR_CreateGPUComputePipeline: Compute pipeline write-only texture count cannot be higher than 8!"});
}

// A frame with every kind of pass; it must reach the driver the same way with and without debug mode.
TEST_F(Gpu, AFrameReachesTheDriver) {
  VYR_GPUTexture target = Texture(), storage = Texture(VYR_GPU_TEXTUREUSAGE_COMPUTE_STORAGE_WRITE);
  // The blit at the end of the frame writes to level 1, so there must be more than one level.
  target.info.num_levels = 3;
  // One fragment sampler, which the binding in slot 0 later supplies; with debug mode the draw
  // would otherwise be reported.
  gpu::next_fragment = {1, 0, 0, 1};
  gpu::next_compute = {0, 0, 0, 1, 0};
  // One list serves both devices, as debug mode may add checks but no driver calls. In
  // "begin_render_pass 1 1" the numbers are one target and the clear operation; in
  // "push_fragment_uniform_data 3 4" they are the slot and the bytes.
  const Calls expected = {"acquire_command_buffer",
                          "begin_copy_pass",
                          "upload_to_texture 100 50",
                          "end_copy_pass",
                          "generate_mipmaps",
                          "begin_compute_pass 1 0",
                          "bind_compute_pipeline",
                          "dispatch_compute 2 3 4",
                          "end_compute_pass",
                          "push_fragment_uniform_data 3 4",
                          "begin_render_pass 1 1",
                          "bind_graphics_pipeline",
                          "set_viewport 0 100",
                          "bind_fragment_samplers 0 1",
                          "draw_primitives 3 1 0",
                          "end_render_pass",
                          "blit",
                          "submit_and_acquire_fence",
                          "wait_for_fences 1 1",
                          "release_fence"};
  for (VYR_GPUDevice *device : {&debug_, &plain_}) {
    // 100 by 50 pixels of 4 bytes, 20000 in all, just what the upload needs.
    VYR_GPUTransferBufferCreateInfo transfer_info = {0, 100 * 50 * 4, 0};
    VYR_GPUTransferBuffer *transfer = VYR_CreateGPUTransferBuffer(device, &transfer_info);
    // Pipelines on the stack, with the counts that the driver would have given them, so no
    // creation or release is involved.
    VYR_GPUGraphicsPipeline pipeline = {gpu::next_vertex, gpu::next_fragment};
    VYR_GPUComputePipeline compute_pipeline = gpu::next_compute;
    VYR_GPUTextureSamplerBinding binding = {&storage, nullptr};
    // Drops the note of the transfer buffer's creation, which is not part of the frame.
    Forget();

    VYR_GPUCommandBuffer *buffer = Acquire(device);
    VYR_GPUCopyPass *copy = VYR_BeginGPUCopyPass(buffer);
    VYR_GPUTextureTransferInfo from = {transfer, 0, 0, 0};
    VYR_GPUTextureRegion to = {&target, 0, 0, 0, 0, 0, 100, 50, 1};
    VYR_UploadToGPUTexture(copy, &from, &to, false);
    VYR_EndGPUCopyPass(copy);
    // Called after the copy pass has ended, as it takes the command buffer and not a pass.
    VYR_GenerateMipmapsForGPUTexture(buffer, &target);

    VYR_GPUStorageTextureBinding written = {&storage, 0, 0, false};
    VYR_GPUComputePass *compute = VYR_BeginGPUComputePass(buffer, &written, 1, nullptr, 0);
    VYR_BindGPUComputePipeline(compute, &compute_pipeline);
    VYR_DispatchGPUCompute(compute, 2, 3, 4);
    VYR_EndGPUComputePass(compute);

    // Uniform data belongs to the command buffer, so it can be pushed before the render pass
    // begins. The 4 bytes are the three letters and their ending zero.
    VYR_PushGPUFragmentUniformData(buffer, 3, "abc", 4);
    VYR_GPUColorTargetInfo color = {&target};
    color.load_op = VYR_GPU_LOADOP_CLEAR;
    VYR_GPURenderPass *pass = VYR_BeginGPURenderPass(buffer, &color, 1, nullptr);
    VYR_BindGPUGraphicsPipeline(pass, &pipeline);
    VYR_GPUViewport viewport = {0, 0, 100, 50, 0, 1};
    VYR_SetGPUViewport(pass, &viewport);
    VYR_BindGPUFragmentSamplers(pass, 0, &binding, 1);
    VYR_DrawGPUPrimitives(pass, 3, 1, 0, 0);
    VYR_EndGPURenderPass(pass);

    // From 4 by 4 pixels of level 0 to 2 by 2 of level 1 in the same texture.
    VYR_GPUBlitInfo blit = {{&target, 0, 0, 0, 0, 4, 4}, {&target, 1, 0, 0, 0, 2, 2}};
    VYR_BlitGPUTexture(buffer, &blit);
    VYR_GPUFence *fence = VYR_SubmitGPUCommandBufferAndAcquireFence(buffer);
    EXPECT_TRUE(VYR_WaitForGPUFences(device, true, &fence, 1));
    VYR_ReleaseGPUFence(device, fence);
    // Compared directly and not through Result, which would show only the reports if there were
    // any; the three checks together show that the frame went through without a complaint.
    EXPECT_EQ(gpu::calls, expected);
    EXPECT_EQ(reports, Calls());
    EXPECT_STREQ(VYR_GetError(), "");
    // The handle is a char that the driver allocated, and a release would only have noted it, so
    // the test frees it.
    delete reinterpret_cast<char *>(transfer);
  }
}

// Covers two kinds of complaint: reports, which begin with the function's name, and errors about
// parameters, which don't. After some the call still reaches the driver, after others it doesn't.
TEST_F(Gpu, DebugModeTellsOfMisusedPasses) {
  // With targets of 100 by 50 and 80 by 60 the area that can be drawn is the smaller of each side,
  // 80 by 50.
  VYR_GPUTexture texture = Texture(), small = Texture(7, 80, 60), multi = Texture();
  multi.info.sample_count = 1;
  VYR_GPUCommandBuffer *buffer = Acquire(&debug_);
  // Only two of the nine have a texture; the others serve the calls below that pass too many
  // targets or one with a null texture.
  VYR_GPUColorTargetInfo colors[9] = {{&texture}, {&small}};
  VYR_GPURenderPass *pass = VYR_BeginGPURenderPass(buffer, colors, 2, nullptr);
  ASSERT_TRUE(pass);
  // The second is half a pixel wider than the 80 allowed.
  VYR_GPUViewport fits = {0, 0, 80, 50, 0, 1}, wide = {0, 0, 80.5f, 50, 0, 1};
  // 10 + 40 is 50 and just fits; 10 + 41 is 51 and does not. The position counts, not the size
  // alone.
  VYR_Rect inside = {0, 10, 80, 40}, low = {0, 10, 80, 41};
  const Calls viewport_error = {"VYR_SetGPUViewport: Viewport size exceeds current render target dimensions"};
  EXPECT_EQ(Result([&] { VYR_SetGPUViewport(pass, &fits); }), Calls{"set_viewport 0 80"});
  EXPECT_EQ(Result([&] { VYR_SetGPUViewport(pass, &wide); }), viewport_error);
  EXPECT_EQ(Result([&] { VYR_SetGPUScissor(pass, &inside); }), Calls{"set_scissor 10 40"});
  EXPECT_EQ(Result([&] { VYR_SetGPUScissor(pass, &low); }),
            Calls{"VYR_SetGPUScissor: Scissor rectangle size exceeds current render target dimensions"});

  EXPECT_EQ(Result([&] { VYR_DrawGPUPrimitives(pass, 3, 1, 0, 0); }),
            Calls{"VYR_DrawGPUPrimitives: Graphics pipeline not bound!"});
  // The fragment stage needs two samplers, but only slot 1 gets one below, so the draw finds slot
  // 0 empty.
  VYR_GPUGraphicsPipeline pipeline = {{}, {2, 0, 0, 0}};
  VYR_BindGPUGraphicsPipeline(pass, &pipeline);
  VYR_GPUTextureSamplerBinding binding = {&multi, nullptr};
  EXPECT_EQ(Result([&] { VYR_BindGPUFragmentSamplers(pass, 1, &binding, 1); }),
            Calls{"VYR_BindGPUFragmentSamplers: Multisample textures cannot be bound as samplers!"});
  // Result showed the report in place of the driver's call. It forgets everything before each
  // call, so this counts the last binding alone.
  EXPECT_EQ(gpu::Count("bind_fragment_samplers"), 1);  // it only told
  EXPECT_EQ(Result([&] { VYR_DrawGPUPrimitives(pass, 3, 1, 0, 0); }),
            Calls{"VYR_GPU_CheckGraphicsBindings: Missing fragment sampler binding!"});
  // The draw, too, reached the driver in spite of its report.
  EXPECT_EQ(gpu::Count("draw_primitives"), 1);

  // The render pass is still open, so neither another pass nor a submission is let through, and
  // the buffer remains usable afterwards.
  EXPECT_EQ(Result([&] { EXPECT_FALSE(VYR_BeginGPUCopyPass(buffer)); }),
            Calls{"VYR_BeginGPUCopyPass: Cannot begin copy pass during another pass!"});
  EXPECT_EQ(Result([&] { EXPECT_FALSE(VYR_SubmitGPUCommandBuffer(buffer)); }),
            Calls{"VYR_SubmitGPUCommandBuffer: Cannot submit command buffer while a pass is in progress!"});
  VYR_EndGPURenderPass(pass);
  EXPECT_EQ(Result([&] { VYR_EndGPURenderPass(pass); }), Calls{"VYR_EndGPURenderPass: Render pass not in progress!"});

  EXPECT_EQ(Result([&] { EXPECT_FALSE(VYR_BeginGPURenderPass(buffer, colors, 9, nullptr)); }),
            Calls{"num_color_targets exceeds MAX_COLOR_TARGET_BINDINGS"});
  // The third target is one of the zeroed ones.
  EXPECT_EQ(Result([&] { EXPECT_FALSE(VYR_BeginGPURenderPass(buffer, colors, 3, nullptr)); }),
            Calls{"VYR_BeginGPURenderPass: Color target texture cannot be NULL!"});
  EXPECT_EQ(Result([&] { EXPECT_FALSE(VYR_BeginGPUComputePass(buffer, nullptr, 9, nullptr, 2)); }),
            Calls{"Parameter 'storage_texture_bindings' is invalid"});

  VYR_GPUBlitInfo blit = {{&multi, 0, 0, 0, 0, 4, 4}, {&texture, 0, 0, 0, 0, 2, 2}};
  // Done only now, so the binding above could be told of the sample count alone. The blit's source
  // then has two faults, and both are reported.
  multi.info.usage = 0;
  EXPECT_EQ(Result([&] { VYR_BlitGPUTexture(buffer, &blit); }),
            (Calls{"VYR_BlitGPUTexture: Blit source texture must have a sample count of 1",
                   "VYR_BlitGPUTexture: Blit source texture must be created with the SAMPLER usage flag"}));
  // Unlike the binding and the draw, a faulty blit is kept from the driver.
  EXPECT_EQ(gpu::calls, Calls());

  EXPECT_TRUE(VYR_SubmitGPUCommandBuffer(buffer));
  // Possible only because the buffer outlives its submission.
  EXPECT_EQ(Result([&] { EXPECT_FALSE(VYR_SubmitGPUCommandBuffer(buffer)); }),
            Calls{"VYR_SubmitGPUCommandBuffer: Command buffer already submitted!"});
  // Slot 3, which the frame test uses, is the last one; 4 is too high. The slot is told of even
  // though the buffer was already submitted.
  EXPECT_EQ(Result([&] { VYR_PushGPUVertexUniformData(buffer, 4, "", 1); }),
            Calls{"slot_index exceeds MAX_UNIFORM_BUFFERS_PER_STAGE"});
}

// Needs real windows, hidden ones, though the device behind them only takes notes.
TEST_F(Gpu, Windows) {
  ASSERT_TRUE(VYR_Init(VYR_INIT_VIDEO)) << VYR_GetError();
  VYR_Window *window = VYR_CreateWindow("", 20, 20, VYR_WINDOW_HIDDEN);
  VYR_GPUTexture texture = Texture();
  EXPECT_TRUE(VYR_ClaimWindowForGPUDevice(&debug_, window));
  EXPECT_EQ(Result([&] { EXPECT_FALSE(VYR_WindowSupportsGPUPresentMode(&debug_, window, 3)); }),
            Calls{"VYR_WindowSupportsGPUPresentMode: Invalid present mode enum!"});
  // The front end brings 7 down to 3 before the driver sees it, also without debug mode.
  EXPECT_EQ(Result([&] { VYR_SetGPUAllowedFramesInFlight(&plain_, 7); }), Calls{"set_allowed_frames_in_flight 3"});

  VYR_GPUCommandBuffer *buffer = Acquire(&debug_);
  // Starts out set, so that the null below must have been written by the call.
  VYR_GPUTexture *next = &texture;
  gpu::window_texture = nullptr;
  EXPECT_TRUE(VYR_AcquireGPUSwapchainTexture(buffer, window, &next));
  EXPECT_FALSE(next);  // too many frames wait
  // Allowed, as the buffer got no texture. The same buffer is then used again, since the driver
  // doesn't delete it on cancel.
  EXPECT_TRUE(VYR_CancelGPUCommandBuffer(buffer));
  gpu::window_texture = &texture;
  EXPECT_TRUE(VYR_WaitAndAcquireGPUSwapchainTexture(buffer, window, &next));
  EXPECT_EQ(next, &texture);
  // Once a texture has been handed out, canceling is refused.
  EXPECT_EQ(Result([&] { EXPECT_FALSE(VYR_CancelGPUCommandBuffer(buffer)); }),
            Calls{"VYR_CancelGPUCommandBuffer: Cannot cancel command buffer after a swapchain texture has been "
                  "acquired!"});
  VYR_ReleaseWindowFromGPUDevice(&debug_, window);
  VYR_DestroyWindow(window);

  window = VYR_CreateWindow("", 20, 20, VYR_WINDOW_HIDDEN | VYR_WINDOW_TRANSPARENT);
  // Not every system grants transparency, so the refusal is checked only if the window really has
  // it. It is an error and not a report, and comes on the device without debug mode.
  if (VYR_GetWindowFlags(window) & VYR_WINDOW_TRANSPARENT) {
    EXPECT_EQ(Result([&] { EXPECT_FALSE(VYR_ClaimWindowForGPUDevice(&plain_, window)); }),
              Calls{"The GPU API doesn't support transparent windows"});
  }
  VYR_Quit();
}

// The state that an application's own shader needs is kept, and the queue runs before it changes.
TEST_F(Gpu, RenderStates) {
  VYR_Surface *surface = VYR_CreateSurface(4, 4, VYR_PIXELFORMAT_ARGB8888);
  VYR_Renderer *renderer = VYR_CreateSoftwareRenderer(surface);
  // This property is what makes a software renderer count as one with a GPU device, so the state
  // can be tested while the pixels are drawn in memory and can be looked at.
  ASSERT_TRUE(VYR_SetPointerProperty(VYR_GetRendererProperties(renderer), "VYR.renderer.gpu.device", &debug_));
  int shader;
  VYR_GPURenderStateCreateInfo info = {reinterpret_cast<VYR_GPUShader *>(&shader)};
  VYR_GPUTextureSamplerBinding binding = {};
  info.num_sampler_bindings = 1;
  info.sampler_bindings = &binding;
  VYR_GPURenderState *state = VYR_CreateGPURenderState(renderer, &info);
  ASSERT_TRUE(state) << VYR_GetError();
  EXPECT_TRUE(VYR_SetGPURenderStateFragmentUniforms(state, 1, "abc", 4));
  EXPECT_TRUE(VYR_SetRenderGPUState(renderer, state));
  // Reads the first pixel without its alpha byte, so opaque red is 0xFF0000. It looks at the
  // surface directly and does not make the renderer run its queue.
  auto pixel = [&] { return *static_cast<uint32_t *>(surface->pixels) & 0xFFFFFF; };
  VYR_SetRenderDrawColor(renderer, 255, 0, 0, 255);
  VYR_RenderFillRect(renderer, nullptr);
  // The fill is only queued, so the surface is still as it was created.
  EXPECT_EQ(pixel(), 0u);
  // The queued fill refers to the old 4 bytes in slot 1, so it must run before the 8 new ones
  // replace them. The pixel turning red shows that it did.
  EXPECT_TRUE(VYR_SetGPURenderStateFragmentUniforms(state, 1, "abcdefg", 8));
  EXPECT_EQ(pixel(), 0xFF0000u);
  VYR_SetRenderDrawColor(renderer, 0, 255, 0, 255);
  VYR_RenderFillRect(renderer, nullptr);
  // Destroying a state that the queue still uses must run the queue first; green in the pixel
  // shows it.
  VYR_DestroyGPURenderState(state);
  EXPECT_EQ(pixel(), 0xFF00u);
  VYR_RenderFillRect(renderer, nullptr);  // no longer refers to it
  // This state outlives its renderer: setting uniforms then fails, and it can still be destroyed
  // on its own.
  state = VYR_CreateGPURenderState(renderer, &info);
  VYR_DestroyRenderer(renderer);
  EXPECT_FALSE(VYR_SetGPURenderStateFragmentUniforms(state, 1, "abc", 4));
  VYR_DestroyGPURenderState(state);
  VYR_DestroySurface(surface);
}
}  // namespace
