// Video frames on their way into the layer: each sample arrives where the layer has it.
#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "render/overlay/overlay_p.h"

namespace {
// Where a format has its samples: the plane, the first byte, and the bytes from one to the next.
struct Samples {
  // The sample with index i of a row lies at byte first + i * step. In NV12 the third Cr sample is
  // at 1 + 2 * 2 = 5 of plane 1.
  int plane, first, step;
};
struct Case {
  VYR_PixelFormat format;
  Samples y, cb, cr;
};
// The packed formats have everything in plane 0: in YUY2 the pixel in column 3 has its Y at byte 3
// * 2 = 6, and shares Cb at 5 and Cr at 7 with column 2.
constexpr Case kCases[] = {
    {VYR_PIXELFORMAT_IYUV, {0, 0, 1}, {1, 0, 1}, {2, 0, 1}}, {VYR_PIXELFORMAT_YV12, {0, 0, 1}, {2, 0, 1}, {1, 0, 1}},
    {VYR_PIXELFORMAT_NV12, {0, 0, 1}, {1, 0, 2}, {1, 1, 2}}, {VYR_PIXELFORMAT_NV21, {0, 0, 1}, {1, 1, 2}, {1, 0, 2}},
    {VYR_PIXELFORMAT_YUY2, {0, 0, 2}, {0, 1, 4}, {0, 3, 4}}, {VYR_PIXELFORMAT_UYVY, {0, 1, 2}, {0, 0, 4}, {0, 2, 4}},
    {VYR_PIXELFORMAT_YVYU, {0, 0, 2}, {0, 3, 4}, {0, 1, 4}}};
}  // namespace

// The cast takes its type from TagItem, because braces alone refuse to narrow an int that is not
// constant.
static TagItem Tag(uint32_t tag, int value) { return {tag, decltype(TagItem::data)(value)}; }

// Uploads one part of a frame of random bytes and compares the layer with it sample by sample. A
// failed ASSERT leaves just this function, so the test goes on with its next case.
static void ShowPart(const Case &c, uint32_t layer_format, const VYR_Rect &part, std::mt19937 &random) {
  RenderTexture texture = {};
  texture.format = c.format, texture.colorspace = VYR_COLORSPACE_BT601_LIMITED;
  // The texture reaches three columns and one row beyond the part, so its pitches differ from the
  // layer's. A part of 2x2 at the origin gets a texture of 5x3, whose chroma planes have (3 + 1) /
  // 2 = 2 rows.
  texture.w = part.x + part.w + 3, texture.h = part.y + part.h + 1;
  ASSERT_TRUE(OVL_CreateTexture(nullptr, &texture, 0));
  VYR_SW_YUVTexture &frame = *DataOf(&texture)->yuv;
  const bool planes = HasPlanes(c.format);
  for (int plane = 0; plane <= std::max(c.cb.plane, c.cr.plane); ++plane)
    for (int i = 0; i < frame.pitches[plane] * (plane ? (texture.h + 1) / 2 : texture.h); ++i)
      frame.planes[plane][i] = uint8_t(random());

  const TagItem tags[] = {Tag(VOA_SourceFormat, int(layer_format)),
                          Tag(VOA_SourceWidth, part.w),
                          Tag(VOA_SourceHeight, part.h),
                          {TAG_DONE}};
  VYR_OverlayData data = {};
  data.layer = CreateVLayerHandleTagList(nullptr, tags);
  data.plan = {kDirect, layer_format, part.w, part.h, false};
  ASSERT_TRUE(data.layer && OVL_UploadTexture(&data, &texture, part));
  ASSERT_TRUE(LockVLayer(data.layer));
  auto *base = reinterpret_cast<const uint8_t *>(GetVLayerAttr(data.layer, VOA_BaseAddress));
  const size_t modulo = GetVLayerAttr(data.layer, VOA_Modulo);
  // The modulo counts two bytes for a pixel, so a planar layer has modulo / 2 bytes in a row of Y
  // and modulo / 4 in one of Cb or Cr. With 34x10 and a modulo of 68, Cb begins at 340 and Cr at
  // 340 + 5 * 17 = 425.
  const uint8_t *cb = base + size_t(part.h) * (modulo / 2), *cr = cb + size_t(part.h / 2) * (modulo / 4);
  for (int y = 0; y < part.h; ++y)
    for (int x = 0; x < part.w; ++x) {
      // The divisions come first, so that neighbours share a chroma sample: in YUY2, column 9 has
      // its Cb at 9 / 2 * 4 + 1 = 17.
      auto sample = [&](const Samples &s, int across, int down) {
        return frame
            .planes[s.plane][(part.y + y) / down * frame.pitches[s.plane] + s.first + (part.x + x) / across * s.step];
      };
      // Packed formats halve the chroma across, planar ones also down.
      const int down = planes ? 2 : 1, expected[] = {sample(c.y, 1, 1), sample(c.cb, 2, down), sample(c.cr, 2, down)};
      // Four bytes hold two pixels as Y, Cb, Y, Cr. For x = 3 the pair begins at 4 and its second
      // Y is at 6.
      const uint8_t *pair = base + size_t(y) * modulo + size_t(x / 2 * 4),
                    *shown[] = {pair + x % 2 * 2, pair + 1, pair + 3};
      if (layer_format == VSRC_YCbCr420) {
        const size_t place = size_t(y / 2) * (modulo / 4) + size_t(x / 2);
        shown[0] = base + size_t(y) * (modulo / 2) + x, shown[1] = cb + place, shown[2] = cr + place;
      }
      for (int i = 0; i < 3; ++i)
        ASSERT_EQ(*shown[i], expected[i]) << VYR_GetPixelFormatName(c.format) << " " << x << "," << y << " " << i;
    }
  UnlockVLayer(data.layer);
  DeleteVLayerHandle(data.layer);
  VYR_FreeAligned(data.row_buffer);
  VYR_DestroySurface(DataOf(&texture)->surface);
  VYR_SW_DestroyYUVTexture(&frame);
  VYR_FreeMemory(texture.internal);
}

TEST(OverlayUploads, MoveEverySample) {
  // A fixed seed gives the same bytes in each run, so a failure can be repeated.
  std::mt19937 random(1);
  for (const Case &c : kCases)
    for (uint32_t layer : {VSRC_YCbCr16, VSRC_YCbCr420})
      for (const VYR_Rect &part : {VYR_Rect{0, 0, 2, 2}, VYR_Rect{6, 4, 34, 10}, VYR_Rect{2, 2, 130, 4}})
        if (layer == VSRC_YCbCr16 || HasPlanes(c.format)) ShowPart(c, layer, part, random);
}
