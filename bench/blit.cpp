// Copies, conversions and blends between surfaces, beside pixman and libyuv.
// peer: pixman-1
// peer: library yuv
#include <libyuv/convert.h>
#include <libyuv/convert_argb.h>
#include <libyuv/convert_from_argb.h>
#include <libyuv/planar_functions.h>
#include <pixman.h>
#include <vyr3/vyr3.h>

#include <cstring>
#include <string>

#include "bench.h"

namespace {

// Times VYR_BlitSurface and one conversion to I420 beside memcpy, pixman and libyuv, for a full
// screen and for two sizes of sprites. A Picture is one block of pixels seen both as a surface and
// as a pixman image, so both sides read and write the same memory; the surface owns it and the
// image must go first. CompareAll makes the sources and targets, and its helpers row, pixman and
// yuv pair each blit with a peer. Blend mode and alpha are settings of the source surface and last
// until changed, so the order of the comparisons matters.
struct Picture {
  VYR_Surface *surface;
  pixman_image_t *image;

  Picture(int width, int height, VYR_PixelFormat format, pixman_format_code_t code)
      : surface(VYR_CreateSurface(width, height, format)) {
    // Like a drawing: flat areas, soft edges, transparent and opaque parts.
    auto *bytes = static_cast<uint8_t *>(surface->pixels);
    // Bytes a pixel. The division drops padding at the end of a row as long as it is smaller than
    // the width.
    const int size = surface->pitch / width;
    // Of each 64 columns the first 40 are flat, with all bytes 0 or all 255, changing like a
    // chessboard every 64 pixels; the other 24 vary from byte to byte. At y = 0, column 0 is 0 and
    // column 64 is 255.
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < surface->pitch; ++x)
        bytes[y * surface->pitch + x] = uint8_t(x / size % 64 < 40 ? (x / size / 64 + y / 64) % 2 * 255 : x * 31 + y);
    VYR_SetSurfaceBlendMode(surface, VYR_BLEND_NONE);
    image =
        code ? pixman_image_create_bits(code, width, height, static_cast<uint32_t *>(surface->pixels), surface->pitch)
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

// Sprites are drawn onto a larger screen. libyuv clips nothing and keeps no settings: beside it only large pictures say
// something.
void CompareAll(int width, int height) {
  const bool large = width > 500;
  // Sprites go to targets 800 wide, so the rows written are not next to each other in memory.
  const int across = large ? width : 800;
  Picture argb(width, height, VYR_PIXELFORMAT_ARGB8888, PIXMAN_a8r8g8b8),
      xrgb(width, height, VYR_PIXELFORMAT_XRGB8888, PIXMAN_x8r8g8b8),
      rgb565(width, height, VYR_PIXELFORMAT_RGB565, PIXMAN_r5g6b5),
      bgr24(width, height, VYR_PIXELFORMAT_BGR24, PIXMAN_b8g8r8);
  Picture to_xrgb(across, height, VYR_PIXELFORMAT_XRGB8888, PIXMAN_x8r8g8b8),
      to_argb(across, height, VYR_PIXELFORMAT_ARGB8888, PIXMAN_a8r8g8b8),
      to_abgr(across, height, VYR_PIXELFORMAT_ABGR8888, PIXMAN_a8b8g8r8),
      to_rgba(across, height, VYR_PIXELFORMAT_RGBA8888, PIXMAN_r8g8b8a8),
      to_565(across, height, VYR_PIXELFORMAT_RGB565, PIXMAN_r5g6b5),
      to_24(across, height, VYR_PIXELFORMAT_BGR24, PIXMAN_b8g8r8);

  // Both sides draw from the top left corner. The surface's settings count at the time of the
  // call, not when this was made.
  auto row = [&](const char *what, const Picture &from, const Picture &to, const char *peer_name, auto peer) {
    const std::string name = std::to_string(width) + " x " + std::to_string(height) + " " + what;
    Compare(
        name.c_str(), [&] { VYR_BlitSurface(from.surface, nullptr, to.surface, nullptr); }, peer_name, peer);
  };
  auto pixman = [&](const char *what, const Picture &from, const Picture &to, pixman_op_t operation,
                    pixman_image_t *mask = nullptr) {
    row(what, from, to, "pixman",
        [&] { pixman_image_composite32(operation, from.image, mask, to.image, 0, 0, 0, 0, 0, 0, width, height); });
  };
  auto yuv = [&](const char *what, const Picture &from, const Picture &to, auto function) {
    if (!large) return;
    row(what, from, to, "libyuv", [&] { function(from.bytes(), from.pitch(), to.bytes(), to.pitch(), width, height); });
  };

  // Row by row, since the pitches differ when a sprite goes to a wider target.
  row("copy", xrgb, to_xrgb, "memcpy", [&] {
    for (int y = 0; y < height; ++y)
      memcpy(to_xrgb.bytes() + y * to_xrgb.pitch(), xrgb.bytes() + y * xrgb.pitch(), size_t(width) * 4);
  });
  pixman("copy", xrgb, to_xrgb, PIXMAN_OP_SRC);
  yuv("ARGB to ABGR", argb, to_abgr, libyuv::ARGBToABGR);
  pixman("ARGB to ABGR", argb, to_abgr, PIXMAN_OP_SRC);
  yuv("ARGB to RGBA", argb, to_rgba, libyuv::ARGBToRGBA);
  yuv("24 bits to ARGB", bgr24, to_argb, libyuv::RGB24ToARGB);
  yuv("ARGB to 24 bits", argb, to_24, libyuv::ARGBToRGB24);
  yuv("565 to ARGB", rgb565, to_argb, libyuv::RGB565ToARGB);
  pixman("565 to ARGB", rgb565, to_argb, PIXMAN_OP_SRC);
  yuv("ARGB to 565", argb, to_565, libyuv::ARGBToRGB565);
  pixman("ARGB to 565", argb, to_565, PIXMAN_OP_SRC);

  if (large) {
    std::vector<uint8_t> frame(size_t(width) * size_t(height) * 3 / 2);
    // A full plane of Y, then U and V with a quarter each. For 1920 x 1080, U starts at byte
    // 2073600 and V at 2592000.
    uint8_t *u = frame.data() + width * height, *v = u + width * height / 4;
    Compare(
        "ARGB to I420",
        [&] {
          VYR_ConvertPixels(width, height, VYR_PIXELFORMAT_ARGB8888, argb.bytes(), argb.pitch(), VYR_PIXELFORMAT_IYUV,
                            frame.data(), width);
        },
        "libyuv",
        [&] {
          libyuv::ARGBToI420(argb.bytes(), argb.pitch(), frame.data(), width, u, width / 2, v, width / 2, width,
                             height);
        });
  }

  // The copies above needed VYR_BLEND_NONE, which Picture sets. From here on argb blends.
  VYR_SetSurfaceBlendMode(argb.surface, VYR_BLEND_ALPHA);
  pixman("blend ARGB", argb, to_xrgb, PIXMAN_OP_OVER);
  pixman("blend ARGB to 565", argb, to_565, PIXMAN_OP_OVER);
  if (large) {  // no flat areas, in which whole vectors are opaque or empty
    Picture soft(width, height, VYR_PIXELFORMAT_ARGB8888, PIXMAN_a8r8g8b8);
    // Alpha is the fourth byte of each pixel on little-endian machines, and here it runs 11, 27,
    // 42 and so on, so neighbours differ.
    for (int i = 0; i < width * height * 4; ++i) soft.bytes()[i] = uint8_t(i * 31 >> 3);
    VYR_SetSurfaceBlendMode(soft.surface, VYR_BLEND_ALPHA);
    // ARGBBlend takes two sources and a target, so the target is passed twice, to be blended over
    // in place.
    yuv("blend, alphas differ", soft, to_xrgb, [&](auto *from, int pitch, auto *to, int to_pitch, int, int) {
      libyuv::ARGBBlend(from, pitch, to, to_pitch, to, to_pitch, width, height);
    });
  }
  VYR_SetSurfaceBlendMode(argb.surface, VYR_BLEND_ALPHA_PREMULTIPLIED);
  pixman("blend premultiplied", argb, to_xrgb, PIXMAN_OP_OVER);
  VYR_SetSurfaceBlendMode(argb.surface, VYR_BLEND_ADD_PREMULTIPLIED);
  pixman("add premultiplied", argb, to_xrgb, PIXMAN_OP_ADD);

  // A third on both sides: 0x5555 of 0xffff for pixman, 85 of 255 for the surface. Only the alpha
  // of the mask is used, so its colors are 0.
  const pixman_color_t third = {0, 0, 0, 0x5555};
  pixman_image_t *mask = pixman_image_create_solid_fill(&third);
  VYR_SetSurfaceBlendMode(argb.surface, VYR_BLEND_ALPHA);
  VYR_SetSurfaceAlphaMod(argb.surface, 85);
  pixman("blend ARGB, faded", argb, to_xrgb, PIXMAN_OP_OVER, mask);
  // XRGB has no alpha of its own, so the whole picture is drawn with the same third.
  VYR_SetSurfaceBlendMode(xrgb.surface, VYR_BLEND_ALPHA);
  VYR_SetSurfaceAlphaMod(xrgb.surface, 85);
  pixman("constant alpha", xrgb, to_xrgb, PIXMAN_OP_OVER, mask);
  pixman_image_unref(mask);
}

}  // namespace

int main() {
  // In small pictures the work done once a call or once a row weighs more than the pixels.
  CompareAll(1920, 1080);
  CompareAll(64, 64);
  CompareAll(24, 24);
}
