// Texts for graphics hardware, with a driver that keeps what is uploaded.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>
#include <vyr3_ttf.h>

#include "tests/render/gpu_driver.h"
#include "tests/ttf/block_font.h"

namespace {
// Checks the draw data that the GPU text engine builds and the glyph images it uploads. The
// fixture prepares a font, a device, an engine and a text, and the tests ask for draw data and
// compare its corners, indices and textures. Uploads stay readable in gpu::memory, calls are
// counted by name, and gpu::refuse makes the device fail. These are globals, so the destructor
// resets what would leak into the next test.
class GPUTexts : public testing::Test {
 protected:
  ~GPUTexts() override {
    TTF_DestroyText(text_);
    TTF_DestroyGPUTextEngine(engine_);
    TTF_CloseFont(font_);
    gpu::refuse = false;
    // The map holds bare pointers as keys, so the buffers must be deleted before clear() drops
    // them.
    for (auto &[buffer, bytes] : gpu::memory) delete static_cast<char *>(buffer);
    gpu::memory.clear();
  }
  static VYR_GPUDevice MakeDevice() {
    VYR_GPUDevice device = gpu::MakeDevice(true);
    // Nothing is executed: submitting takes over the command buffer, deletes it and, by the comma
    // operator, reports success.
    device.submit = [](VYR_GPUCommandBuffer *commands) { return delete commands, true; };
    return device;
  }
  // The size is passed on unchecked, so that a test can ask for one that is refused and get null.
  TTF_TextEngine *Create(int64_t size) {
    VYR_PropertiesID props = VYR_CreateProperties();
    VYR_SetPointerProperty(props, TTF_PROP_GPU_TEXT_ENGINE_DEVICE_POINTER, &device_);
    VYR_SetNumberProperty(props, TTF_PROP_GPU_TEXT_ENGINE_ATLAS_TEXTURE_SIZE_NUMBER, size);
    TTF_TextEngine *engine = TTF_CreateGPUTextEngineWithProperties(props);
    VYR_DestroyProperties(props);
    return engine;
  }

  // The order matters, as members are initialised from top to bottom: the engine needs the device,
  // the text needs engine and font.
  FontLibrary library_;
  BlockFont file_{u"abc"};
  TTF_Font *font_ = file_.Open();
  VYR_GPUDevice device_ = MakeDevice();
  TTF_TextEngine *engine_ = Create(64);
  TTF_Text *text_ = TTF_CreateText(engine_, font_, "ab a", 0);
};
}  // namespace

TEST_F(GPUTexts, BecomeTriangles) {
  TTF_SetFontStyle(font_, TTF_STYLE_UNDERLINE);
  const TTF_GPUDrawSequence *glyphs = TTF_GetGPUTextDrawData(text_);
  ASSERT_TRUE(glyphs && glyphs->next) << VYR_GetError();
  EXPECT_EQ(glyphs->image_type, TTF_IMAGE_ALPHA);
  EXPECT_TRUE(glyphs->atlas_texture);
  EXPECT_EQ(glyphs->num_vertices % 4, 0);
  // Four corners make a quad of two triangles, so 3 glyphs would give 12 vertices and 18 indices.
  EXPECT_EQ(glyphs->num_indices, glyphs->num_vertices / 4 * 6);
  const VYR_FPoint *xy = glyphs->xy, *uv = glyphs->uv;
  EXPECT_LT(xy[2].y, xy[0].y);  // y grows upwards
  // Texture coordinates are fractions of the 64 pixel atlas, so this holds only if glyphs are
  // drawn unscaled.
  EXPECT_EQ(xy[1].x - xy[0].x, (uv[1].x - uv[0].x) * 64);
  EXPECT_EQ(xy[0].y - xy[2].y, (uv[2].y - uv[0].y) * 64);

  const TTF_GPUDrawSequence *line = glyphs->next;
  EXPECT_FALSE(line->next || line->atlas_texture);
  EXPECT_EQ(line->num_vertices, 4);
  EXPECT_EQ(line->xy[0].y - line->xy[2].y, 3);  // of one pixel
  EXPECT_EQ(line->uv[2].x, 1);
  EXPECT_EQ(line->uv[2].y, 1);

  const auto indices = [this] {
    const TTF_GPUDrawSequence *drawn = TTF_GetGPUTextDrawData(text_);
    return std::vector<int>(drawn->indices, drawn->indices + 6);
  };
  // Corners run from top left over top right and bottom right to bottom left, so both triangles
  // are clockwise.
  EXPECT_EQ(indices(), (std::vector{0, 1, 2, 0, 2, 3}));
  TTF_SetGPUTextEngineWinding(engine_, TTF_WINDING_COUNTER_CLOCKWISE);
  EXPECT_EQ(indices(), (std::vector{0, 1, 2, 0, 2, 3})) << "a finished text changed";
  TTF_SetTextString(text_, "ba", 0);
  // The winding counts when draw data is built, here for the new string, and swaps the last two
  // corners of each triangle.
  EXPECT_EQ(indices(), (std::vector{0, 2, 1, 0, 3, 2}));
  TTF_SetGPUTextEngineWinding(engine_, TTF_WINDING_INVALID);
  EXPECT_STREQ(VYR_GetError(), "Parameter 'winding' is invalid");
  EXPECT_EQ(TTF_GetGPUTextEngineWinding(engine_), TTF_WINDING_COUNTER_CLOCKWISE);

  // Null also stands for an empty text, and only the error, cleared here first, tells this from a
  // failure.
  VYR_ClearError();
  TTF_SetTextString(text_, "", 0);
  EXPECT_FALSE(TTF_GetGPUTextDrawData(text_));
  EXPECT_STREQ(VYR_GetError(), "");
}

// Each with a free pixel to the right and below, which older glyphs must not show through.
TEST_F(GPUTexts, UploadTheirGlyphsOnce) {
  gpu::calls.clear();
  const TTF_GPUDrawSequence *drawn = TTF_GetGPUTextDrawData(text_);
  ASSERT_TRUE(drawn) << VYR_GetError();
  EXPECT_EQ(gpu::Count("create_texture"), 1);
  EXPECT_EQ(gpu::Count("begin_render_pass"), 1);
  const int uploads = gpu::Count("upload_to_texture");
  EXPECT_EQ(int(gpu::memory.size()), uploads);
  const int w = int(drawn->xy[1].x - drawn->xy[0].x), h = int(drawn->xy[0].y - drawn->xy[2].y);
  bool found = false;
  for (const auto &[buffer, bytes] : gpu::memory) {
    // Four bytes a pixel: a glyph of 4x7 with its margin takes 5 * 8 * 4 = 160. Uploads of other
    // sizes are skipped.
    if (bytes.size() != size_t((w + 1) * (h + 1) * 4)) continue;
    found = true;
    for (int y = 0; y <= h; ++y) EXPECT_EQ(bytes[size_t((y * (w + 1) + w) * 4 + 3)], 0) << y;
    EXPECT_EQ(bytes[size_t((h / 2 * (w + 1) + w / 2) * 4 + 3)], 255);
  }
  // Without this the test would pass if no upload had the expected size.
  EXPECT_TRUE(found);
  // The same letters in another order must come from the atlas.
  TTF_SetTextString(text_, "aab ", 0);
  EXPECT_TRUE(TTF_GetGPUTextDrawData(text_));
  EXPECT_EQ(gpu::Count("upload_to_texture"), uploads);
}

TEST_F(GPUTexts, FailCleanly) {
  EXPECT_FALSE(TTF_CreateGPUTextEngine(nullptr));
  EXPECT_STREQ(VYR_GetError(), "Failed to create GPU text engine: Invalid device.");
  EXPECT_FALSE(Create(0));
  EXPECT_STREQ(VYR_GetError(), "Failed to create GPU text engine: Invalid texture atlas size.");
  EXPECT_FALSE(TTF_GetGPUTextDrawData(nullptr));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'text' is invalid");

  gpu::refuse = true;
  EXPECT_FALSE(TTF_GetGPUTextDrawData(text_));
  gpu::refuse = false;
  // The refused attempt must leave nothing behind that passes for finished, so the same text
  // succeeds now.
  EXPECT_TRUE(TTF_GetGPUTextDrawData(text_)) << VYR_GetError();

  TTF_TextEngine *small = Create(8);
  TTF_SetTextEngine(text_, small);
  TTF_SetFontSize(font_, 40);
  EXPECT_FALSE(TTF_GetGPUTextDrawData(text_));
  EXPECT_TRUE(strstr(VYR_GetError(), "larger than atlas texture 8x8")) << VYR_GetError();
  // The text moves back first, so that it isn't attached to the small engine when that is
  // destroyed.
  TTF_SetTextEngine(text_, engine_);
  TTF_DestroyGPUTextEngine(small);
}
