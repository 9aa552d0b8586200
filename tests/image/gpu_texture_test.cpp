// Pictures for graphics hardware, with a driver that keeps what is uploaded.
#include <gtest/gtest.h>
#include <vyr3/vyr3.h>
#include <vyr3_image.h>

#include "../render/gpu_driver.h"

// Loads a small BMP through the GPU texture loader, with a driver that first accepts and then
// refuses, and compares what the driver kept with the expected bytes. Both loads share one copy
// pass and one stream, so each round rewinds the stream first.
TEST(GpuTexture, HoldsThePixelsWithoutGaps) {
  // A BMP file of 3 x 2 pixels: rows of 9 bytes in 12.
  VYR_Surface *picture = VYR_CreateSurface(3, 2, VYR_PIXELFORMAT_RGB24);
  for (int i = 0; i < 6; ++i) VYR_WriteSurfacePixel(picture, i % 3, i / 3, uint8_t(i), 100, 200, 255);
  VYR_IOStream *file = VYR_IOFromDynamicMem();
  ASSERT_TRUE(VYR_SaveBMPToStream(picture, file, false));
  VYR_DestroySurface(picture);

  VYR_GPUDevice device = gpu::MakeDevice(true);
  VYR_GPUCommandBuffer *buffer = VYR_AcquireGPUCommandBuffer(&device);
  VYR_GPUCopyPass *pass = VYR_BeginGPUCopyPass(buffer);
  for (bool refuse : {false, true}) {
    VYR_SeekIO(file, 0, VYR_IO_SEEK_START);
    gpu::calls.clear();
    gpu::refuse = refuse;
    // Starting from 9 shows that a failed load sets both to 0 instead of leaving them alone.
    int w = 9, h = 9;
    VYR_GPUTexture *texture = IMG_LoadGPUTextureFromStream(&device, pass, file, false, &w, &h);
    EXPECT_EQ(texture != nullptr, !refuse);
    EXPECT_EQ(w, refuse ? 0 : 3);
    EXPECT_EQ(h, refuse ? 0 : 2);
    if (texture) VYR_ReleaseGPUTexture(&device, texture);
  }
  gpu::refuse = false;
  std::vector<uint8_t> expected;
  // Three bytes a pixel become four with opaque alpha, so 6 pixels give 24 bytes.
  for (int i = 0; i < 6; ++i) expected.insert(expected.end(), {uint8_t(i), 100, 200, 255});
  ASSERT_EQ(gpu::memory.size(), 1u);
  EXPECT_EQ(gpu::memory.begin()->second, expected);
  delete static_cast<char *>(gpu::memory.begin()->first);

  // Although closing is asked for, a bad argument must leave the stream open at position 1.
  VYR_SeekIO(file, 1, VYR_IO_SEEK_START);
  EXPECT_FALSE(IMG_LoadGPUTextureFromStream(&device, nullptr, file, true, nullptr, nullptr));
  EXPECT_STREQ(VYR_GetError(), "Parameter 'copy_pass' is invalid");
  EXPECT_EQ(VYR_TellIO(file), 1);
  VYR_CloseIO(file);
  delete buffer;
}
