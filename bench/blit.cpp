// Copies, conversions and blends between surfaces, beside pixman and libyuv.
// peer: pixman-1
// peer: library yuv
#include <libyuv/convert_argb.h>
#include <libyuv/convert_from_argb.h>
#include <libyuv/planar_functions.h>
#include <pixman.h>
#include <vyr3/vyr3.h>

#include <cstring>
#include <string>

#include "bench.h"

namespace {

struct Picture {
  VYR_Surface *surface;
  pixman_image_t *image;

  Picture(int width, int height, VYR_PixelFormat format, pixman_format_code_t code)
      : surface(VYR_CreateSurface(width, height, format)) {
    // Like a drawing: flat areas, soft edges, transparent and opaque parts.
    auto *bytes = static_cast<uint8_t *>(surface->pixels);
    const int size = surface->pitch / width;
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < surface->pitch; ++x)
        bytes[y * surface->pitch + x] = uint8_t(x / size % 64 < 40 ? (x / size / 64 + y / 64) % 2 * 255 : x * 31 + y);
    VYR_SetSurfaceBlendMode(surface, VYR_BLEND_NONE);
    image = code ? pixman_image_create_bits(code, width, height, static_cast<uint32_t *>(surface->pixels), surface->pitch)
                 : nullptr;
  }
  Picture(const Picture &) = delete;
  ~Picture() {
    if (image) pixman_image_unref(image);
    VYR_DestroySurface(surface);
  }
  uint8_t *bytes() const { return static_cast<uint8_t *>(surface->pixels); }
  int pitch() const { return surface->pitch; }
};

// Sprites are drawn onto a larger screen. libyuv does no clipping and keeps no settings: beside it only large pictures
// say something.
void Rows(int width, int height) {
  const bool large = width > 500;
  const int across = large ? width : 800;
  const std::string size = std::to_string(width) + " x " + std::to_string(height) + " ";
  auto name = [&](const char *what) { return size + what; };
  Picture argb(width, height, VYR_PIXELFORMAT_ARGB8888, PIXMAN_a8r8g8b8),
      xrgb(width, height, VYR_PIXELFORMAT_XRGB8888, PIXMAN_x8r8g8b8),
      screen(across, height, VYR_PIXELFORMAT_XRGB8888, PIXMAN_x8r8g8b8),
      abgr(across, height, VYR_PIXELFORMAT_ABGR8888, PIXMAN_a8b8g8r8),
      rgba(across, height, VYR_PIXELFORMAT_RGBA8888, PIXMAN_r8g8b8a8),
      rgb565(across, height, VYR_PIXELFORMAT_RGB565, PIXMAN_r5g6b5),
      rgb24(width, height, VYR_PIXELFORMAT_BGR24, PIXMAN_b8g8r8);
  auto blit = [](const Picture &from, const Picture &to) {
    return [&] { VYR_BlitSurface(from.surface, nullptr, to.surface, nullptr); };
  };
  auto pixman = [=](pixman_op_t operation, const Picture &from, const Picture &to, pixman_image_t *mask = nullptr) {
    return [=, &from, &to] {
      pixman_image_composite32(operation, from.image, mask, to.image, 0, 0, 0, 0, 0, 0, width, height);
    };
  };
  auto yuv = [=](auto function, const Picture &from, const Picture &to) {
    return [=, &from, &to] { function(from.bytes(), from.pitch(), to.bytes(), to.pitch(), width, height); };
  };

  Compare(name("copy").c_str(), blit(xrgb, screen), "memcpy", [&] {
    memcpy(screen.bytes(), xrgb.bytes(), size_t(xrgb.pitch()) * size_t(height));
  });
  Compare(name("ARGB to ABGR").c_str(), blit(argb, abgr), "libyuv", yuv(libyuv::ARGBToABGR, argb, abgr));
  Compare(name("ARGB to ABGR").c_str(), blit(argb, abgr), "pixman", pixman(PIXMAN_OP_SRC, argb, abgr));
  Compare(name("ARGB to RGBA").c_str(), blit(argb, rgba), "libyuv", yuv(libyuv::ARGBToRGBA, argb, rgba));
  Compare(name("24 bits to ARGB").c_str(), blit(rgb24, argb), "libyuv", yuv(libyuv::RGB24ToARGB, rgb24, argb));
  Compare(name("ARGB to 24 bits").c_str(), blit(argb, rgb24), "libyuv", yuv(libyuv::ARGBToRGB24, argb, rgb24));
  Compare(name("565 to ARGB").c_str(), blit(rgb565, argb), "libyuv", yuv(libyuv::RGB565ToARGB, rgb565, argb));
  Compare(name("565 to ARGB").c_str(), blit(rgb565, argb), "pixman", pixman(PIXMAN_OP_SRC, rgb565, argb));
  Compare(name("ARGB to 565").c_str(), blit(argb, rgb565), "libyuv", yuv(libyuv::ARGBToRGB565, argb, rgb565));
  Compare(name("ARGB to 565").c_str(), blit(argb, rgb565), "pixman", pixman(PIXMAN_OP_SRC, argb, rgb565));

  VYR_SetSurfaceBlendMode(argb.surface, VYR_BLEND_ALPHA);
  Compare(name("blend ARGB").c_str(), blit(argb, screen), "pixman", pixman(PIXMAN_OP_OVER, argb, screen));
  Compare(name("blend ARGB").c_str(), blit(argb, screen), "libyuv", [&] {
    libyuv::ARGBBlend(argb.bytes(), argb.pitch(), screen.bytes(), screen.pitch(), screen.bytes(), screen.pitch(), width,
                      height);
  });
  Compare(name("blend ARGB to 565").c_str(), blit(argb, rgb565), "pixman", pixman(PIXMAN_OP_OVER, argb, rgb565));
  VYR_SetSurfaceBlendMode(argb.surface, VYR_BLEND_ALPHA_PREMULTIPLIED);
  Compare(name("blend premultiplied").c_str(), blit(argb, screen), "pixman", pixman(PIXMAN_OP_OVER, argb, screen));
  VYR_SetSurfaceBlendMode(argb.surface, VYR_BLEND_ADD);
  Compare(name("add").c_str(), blit(argb, screen), "pixman", pixman(PIXMAN_OP_ADD, argb, screen));

  const pixman_color_t third = {0, 0, 0, 0x5555};
  pixman_image_t *mask = pixman_image_create_solid_fill(&third);
  VYR_SetSurfaceBlendMode(argb.surface, VYR_BLEND_ALPHA);
  VYR_SetSurfaceAlphaMod(argb.surface, 85);
  Compare(name("blend ARGB, faded").c_str(), blit(argb, screen), "pixman", pixman(PIXMAN_OP_OVER, argb, screen, mask));
  VYR_SetSurfaceBlendMode(xrgb.surface, VYR_BLEND_ALPHA);
  VYR_SetSurfaceAlphaMod(xrgb.surface, 85);
  Compare(name("constant alpha").c_str(), blit(xrgb, screen), "pixman", pixman(PIXMAN_OP_OVER, xrgb, screen, mask));
  pixman_image_unref(mask);
}

}  // namespace

int main() {
  Rows(1920, 1080);
  Rows(64, 64);
  Rows(16, 16);
}
