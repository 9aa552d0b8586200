// PNG and JPEG pictures beside libpng and libjpeg-turbo, and video frames beside libyuv: a photograph-like picture.
// peer: libpng
// peer: libjpeg
// peer: library yuv
// uses: vyr3_image
#include <cstdio>

#include <jpeglib.h>
#include <libyuv.h>
#include <png.h>
#include <vyr3/VYR_main.h>
#include <vyr3/vyr3.h>
#include <vyr3_image.h>

#include <cmath>
#include <cstring>
#include <memory>

#include "bench.h"

// Times the coding of PNG and JPEG and the conversion of video frames, with the peer libraries
// called directly. One made-up picture is the source of it all: Written and JPEG encode it once
// with the peers, and both sides then decode the same bytes. The buffer for the decoded JPEG later
// serves as the ARGB side of the video conversions, which run to and fro between it and the video
// buffer, so each step works on what the one before left there.
constexpr int kWidth = 1920, kHeight = 1080;

static VYR_Surface *MakePicture() {
  VYR_Surface *picture = VYR_CreateSurface(kWidth, kHeight, VYR_PIXELFORMAT_RGBA32);
  uint32_t noise = 1;
  for (int y = 0; y < kHeight; ++y) {
    // Rows are found by the pitch, which may be more than 4 bytes for each pixel.
    auto *row = static_cast<uint8_t *>(picture->pixels) + y * picture->pitch;
    for (int x = 0; x < kWidth; ++x, row += 4) {
      // Wraps around at 32 bits by intent of the arithmetic. Only high bits are used below, two
      // for each colour, since the low bits of such a generator repeat soon.
      noise = noise * 1664525 + 1013904223;
      // Stays between 38 and 218, so that each colour fits a byte even with its noise of 0 to 3:
      // red reaches at most 221, green about 210 and blue about 228.
      double wave = std::sin(x * .011) * std::cos(y * .017) * 90 + 128;
      row[0] = uint8_t(wave + (noise >> 30));
      row[1] = uint8_t(wave * .7 + y * .05 + (noise >> 28 & 3));
      row[2] = uint8_t(255 - wave * .8 + (noise >> 26 & 3));
      row[3] = 255;
    }
  }
  return picture;
}

static std::vector<uint8_t> Written(VYR_Surface *picture) {
  png_image image = {};
  image.version = PNG_IMAGE_VERSION;
  image.width = kWidth, image.height = kHeight;
  // Tells only the two formats used here apart: whatever is not RGB24 is taken for RGBA.
  image.format = picture->format == VYR_PIXELFORMAT_RGB24 ? PNG_FORMAT_RGB : PNG_FORMAT_RGBA;
  png_alloc_size_t size = 0;
  // Without memory to write to, the first call only finds the size. The second fills a vector of
  // that size. The stride counts components, which at 8 bits each is the same as the pitch in
  // bytes.
  png_image_write_to_memory(&image, nullptr, &size, 0, picture->pixels, picture->pitch, nullptr);
  std::vector<uint8_t> file(size);
  png_image_write_to_memory(&image, file.data(), &size, 0, picture->pixels, picture->pitch, nullptr);
  return file;
}

static std::vector<uint8_t> JPEG(const VYR_Surface *picture) {
  jpeg_compress_struct info;
  jpeg_error_mgr errors;
  // The standard error manager ends the program on a fatal error, so the calls below are not
  // checked.
  info.err = jpeg_std_error(&errors);
  jpeg_create_compress(&info);
  // Starting from null, libjpeg allocates the memory itself and settles pointer and size when it
  // finishes. The block is copied to the result and then freed here.
  unsigned char *file = nullptr;
  unsigned long size = 0;
  jpeg_mem_dest(&info, &file, &size);
  // RGBX passes over the fourth byte of each pixel, as JPEG has no alpha. The colour space must be
  // set before jpeg_set_defaults, which chooses by it.
  info.image_width = kWidth, info.image_height = kHeight, info.input_components = 4, info.in_color_space = JCS_EXT_RGBX;
  jpeg_set_defaults(&info);
  jpeg_set_quality(&info, 85, TRUE);
  jpeg_start_compress(&info, TRUE);
  for (int y = 0; y < kHeight; ++y) {
    JSAMPROW row = static_cast<uint8_t *>(picture->pixels) + y * picture->pitch;
    jpeg_write_scanlines(&info, &row, 1);
  }
  jpeg_finish_compress(&info);
  std::vector<uint8_t> result(file, file + size);
  jpeg_destroy_compress(&info);
  free(file);
  return result;
}

static void ReadJPEG(const std::vector<uint8_t> &file, uint8_t *pixels) {
  jpeg_decompress_struct info;
  jpeg_error_mgr errors;
  info.err = jpeg_std_error(&errors);
  jpeg_create_decompress(&info);
  jpeg_mem_src(&info, file.data(), file.size());
  jpeg_read_header(&info, TRUE);
  // Belongs between these two calls: reading the header sets a default, and the start makes the
  // choice final.
  info.out_color_space = JCS_EXT_RGBA;
  jpeg_start_decompress(&info);
  while (info.output_scanline < info.output_height) {
    // The rows follow each other without gaps, so pixels must hold 1920 * 1080 * 4 = 8294400
    // bytes.
    JSAMPROW row = pixels + size_t(info.output_scanline) * kWidth * 4;
    jpeg_read_scanlines(&info, &row, 1);
  }
  jpeg_finish_decompress(&info);
  jpeg_destroy_decompress(&info);
}

// A PNG to a texture, beside what its codec alone takes to read it into memory.
static void CompareTexture(const char *name, VYR_Surface *picture) {
  // Made in the first call and used again in the second. Nothing is drawn on it: a texture just
  // needs a renderer to belong to, so 64 x 64 is enough.
  static VYR_Surface *screen = VYR_CreateSurface(64, 64, VYR_PIXELFORMAT_XRGB8888);
  static VYR_Renderer *renderer = VYR_CreateSoftwareRenderer(screen);
  std::vector<uint8_t> file = Written(picture);
  // 5760 bytes without alpha and 7680 with it.
  size_t row = size_t(kWidth) * (picture->format == VYR_PIXELFORMAT_RGB24 ? 3 : 4);
  Compare(
      name,
      [&] {
        VYR_DestroyTexture(IMG_LoadTextureFromStream(renderer, VYR_IOFromConstMem(file.data(), file.size()), true));
      },
      "libpng",
      [&] {
        struct Source {
          const uint8_t *next;
        } source = {file.data()};
        png_structp png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
        png_infop info = png_create_info_struct(png);
        // Hands out the next bytes of the file in memory. The source knows no end, so the file
        // must be whole, as Written makes it.
        png_set_read_fn(png, &source, [](png_structp png, png_bytep to, size_t size) {
          auto *from = static_cast<Source *>(png_get_io_ptr(png));
          memcpy(to, from->next, size);
          from->next += size;
        });
        png_read_info(png, info);
        std::vector<uint8_t> pixels(row * kHeight);
        std::vector<png_bytep> rows(kHeight);
        for (int y = 0; y < kHeight; ++y) rows[y] = pixels.data() + y * row;
        // No conversion was asked for, so the rows arrive just as the file stores them, which is
        // why row depends on the picture's format.
        png_read_image(png, rows.data());
        png_destroy_read_struct(&png, &info, nullptr);
      },
      9);
}

int main() {
  VYR_Surface *picture = MakePicture();
  std::vector<uint8_t> png = Written(picture), jpeg = JPEG(picture), pixels(kWidth * kHeight * 4);
  Compare(
      "PNG to a surface",
      [&] { VYR_DestroySurface(VYR_LoadPNGFromStream(VYR_IOFromConstMem(png.data(), png.size()), true)); }, "libpng",
      [&] {
        png_image image = {};
        image.version = PNG_IMAGE_VERSION;
        png_image_begin_read_from_memory(&image, png.data(), png.size());
        // Set after the header is read, which fills in the file's own format. This is the one the
        // pixels are delivered in.
        image.format = PNG_FORMAT_RGBA;
        std::unique_ptr<uint8_t[]> out(new uint8_t[kWidth * kHeight * 4]);  // zeros would take time
        png_image_finish_read(&image, nullptr, out.get(), 0, nullptr);
      },
      7);
  VYR_Surface *opaque = VYR_ConvertSurface(picture, VYR_PIXELFORMAT_RGB24);
  CompareTexture("PNG to a texture", opaque);
  CompareTexture("PNG with alpha to a texture", picture);
  VYR_DestroySurface(opaque);
  Compare(
      "a surface to PNG", [&] { VYR_SavePNGToStream(picture, VYR_IOFromDynamicMem(), true); }, "libpng",
      [&] { Written(picture); }, 3);
  Compare(
      "JPEG frame to RGBA",
      [&] {
        // A JPEG frame has no pitch, so the size of its data stands in that place.
        VYR_ConvertPixels(kWidth, kHeight, VYR_PIXELFORMAT_MJPG, jpeg.data(), int(jpeg.size()), VYR_PIXELFORMAT_RGBA32,
                          pixels.data(), kWidth * 4);
      },
      "libjpeg-turbo", [&] { ReadJPEG(jpeg, pixels.data()); }, 7);

  // A byte of brightness for each pixel and two of colour for each four pixels: 2073600 * 3 / 2 =
  // 3110400 bytes.
  std::vector<uint8_t> video(kWidth * kHeight * 3 / 2);
  // For IYUV the colour planes start at 2073600 and 2592000. For NV12 u is the start of the one
  // plane that holds both, and v is not used.
  uint8_t *u = video.data() + kWidth * kHeight, *v = u + kWidth * kHeight / 4;
  struct {
    const char *name;
    VYR_PixelFormat format;
  } layouts[] = {{"IYUV", VYR_PIXELFORMAT_IYUV}, {"NV12", VYR_PIXELFORMAT_NV12}};
  for (auto layout : layouts) {
    bool planar = layout.format == VYR_PIXELFORMAT_IYUV;
    char name[60];
    snprintf(name, sizeof name, "%s to ARGB", layout.name);
    Compare(
        name,
        [&] {
          VYR_ConvertPixels(kWidth, kHeight, layout.format, video.data(), kWidth, VYR_PIXELFORMAT_ARGB8888,
                            pixels.data(), kWidth * 4);
        },
        "libyuv",
        [&] {
          // IYUV has two colour planes with rows of half the width. NV12 has pairs of both colours
          // in one plane, so its rows are as long as those of the brightness.
          if (planar)
            libyuv::I420ToARGB(video.data(), kWidth, u, kWidth / 2, v, kWidth / 2, pixels.data(), kWidth * 4, kWidth,
                               kHeight);
          else
            libyuv::NV12ToARGB(video.data(), kWidth, u, kWidth, pixels.data(), kWidth * 4, kWidth, kHeight);
        });
    snprintf(name, sizeof name, "ARGB to %s", layout.name);
    Compare(
        name,
        [&] {
          VYR_ConvertPixels(kWidth, kHeight, VYR_PIXELFORMAT_ARGB8888, pixels.data(), kWidth * 4, layout.format,
                            video.data(), kWidth);
        },
        "libyuv",
        [&] {
          if (planar)
            libyuv::ARGBToI420(pixels.data(), kWidth * 4, video.data(), kWidth, u, kWidth / 2, v, kWidth / 2, kWidth,
                               kHeight);
          else
            libyuv::ARGBToNV12(pixels.data(), kWidth * 4, video.data(), kWidth, u, kWidth, kWidth, kHeight);
        });
  }
  VYR_DestroySurface(picture);
}
