// Fills and scaled copies, beside pixman and libyuv.
// peer: pixman-1
// peer: library yuv
#include <libyuv/planar_functions.h>
#include <libyuv/scale_argb.h>
#include <pixman.h>
#include <vyr3/vyr3.h>

#include <cstdlib>
#include <string>

#include "bench.h"

namespace {

// Times VYR_FillSurfaceRect and VYR_BlitSurfaceScaled against both peers on the same memory. A
// Picture owns a surface with random bytes and a pixman image that looks at the same pixels, so no
// side needs a copy; the image is released before the surface that holds its memory. Fill and
// Scale build their pictures, wrap our call in one lambda and measure it twice, once beside each
// peer.
struct Picture {
  VYR_Surface *surface;
  pixman_image_t *image;

  Picture(int width, int height) : surface(VYR_CreateSurface(width, height, VYR_PIXELFORMAT_XRGB8888)) {
    // Goes by pitch from row to row, since a row of the surface may be longer than width * 4.
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width * 4; ++x) bytes()[y * surface->pitch + x] = uint8_t(rand());
    image = pixman_image_create_bits(PIXMAN_x8r8g8b8, width, height, static_cast<uint32_t *>(surface->pixels),
                                     surface->pitch);
  }
  Picture(const Picture &) = delete;
  ~Picture() {
    pixman_image_unref(image);
    VYR_DestroySurface(surface);
  }
  uint8_t *bytes() const { return static_cast<uint8_t *>(surface->pixels); }
};

void Scale(int from_width, int from_height, int width, int height) {
  Picture from(from_width, from_height), to(width, height);
  pixman_transform_t transform;
  // The matrix leads from target to source in 16.16 fixed point, so enlarging gives a factor below
  // 1: from 640 to 1920 it is 65536 / 3, cut to 21845.
  pixman_transform_init_scale(&transform, pixman_fixed_t(65536. * from_width / width),
                              pixman_fixed_t(65536. * from_height / height));
  pixman_image_set_transform(from.image, &transform);
  const struct {
    const char *name;
    VYR_ScaleMode mode;
    pixman_filter_t filter;
    libyuv::FilterMode yuv;
  } modes[] = {{"nearest ", VYR_SCALEMODE_NEAREST, PIXMAN_FILTER_NEAREST, libyuv::kFilterNone},
               {"linear ", VYR_SCALEMODE_LINEAR, PIXMAN_FILTER_BILINEAR, libyuv::kFilterBilinear}};
  for (const auto &mode : modes) {
    std::string name = mode.name + std::to_string(from_width) + "x" + std::to_string(from_height) + " to " +
                       std::to_string(width) + "x" + std::to_string(height);
    auto ours = [&] { VYR_BlitSurfaceScaled(from.surface, nullptr, to.surface, nullptr, mode.mode); };
    pixman_image_set_filter(from.image, mode.filter, nullptr, 0);
    // Smooth sampling at the border reaches past the source; padding repeats the edge pixel there
    // instead of mixing in transparent ones.
    pixman_image_set_repeat(from.image, PIXMAN_REPEAT_PAD);
    Compare(name.c_str(), ours, "pixman", [&] {
      pixman_image_composite32(PIXMAN_OP_SRC, from.image, nullptr, to.image, 0, 0, 0, 0, 0, 0, width, height);
    });
    Compare(name.c_str(), ours, "libyuv", [&] {
      libyuv::ARGBScale(from.bytes(), from.surface->pitch, from_width, from_height, to.bytes(), to.surface->pitch,
                        width, height, mode.yuv);
    });
  }
}

void Fill(int width, int height) {
  Picture screen(1920, 1080);
  VYR_Rect rect = {3, 5, width, height};
  // A fill as wide as the screen has no room for the offset of 3 and 5, and the peers get these
  // numbers without any clipping here.
  if (width == 1920) rect.x = rect.y = 0;
  std::string name = "fill " + std::to_string(width) + "x" + std::to_string(height);
  auto ours = [&] { VYR_FillSurfaceRect(screen.surface, &rect, 0x123456); };
  Compare(name.c_str(), ours, "pixman", [&] {
    // Pixman counts the stride in 32-bit words, hence pitch / 4, while libyuv below takes bytes.
    pixman_fill(reinterpret_cast<uint32_t *>(screen.bytes()), screen.surface->pitch / 4, 32, rect.x, rect.y, width,
                height, 0x123456);
  });
  Compare(name.c_str(), ours, "libyuv",
          [&] { libyuv::ARGBRect(screen.bytes(), screen.surface->pitch, rect.x, rect.y, width, height, 0x123456); });
}

}  // namespace

int main() {
  Fill(16, 16);
  Fill(300, 200);
  Fill(1920, 1080);
  Scale(32, 32, 48, 48);
  Scale(64, 64, 32, 32);
  Scale(640, 360, 1920, 1080);
  Scale(960, 540, 1920, 1080);
  Scale(1280, 720, 1920, 1080);
  Scale(1920, 1080, 1280, 720);
  Scale(1920, 1080, 960, 540);
  Scale(3840, 2160, 640, 360);
}
