// QOI, for reading. Any thread; a stream belongs to one at a time.
#include <algorithm>

#include "base/bytes.h"
#include "format.h"
#include "picture.h"

// Loads the whole stream into memory, checks the header and decodes straight into the pixels of an
// RGBA32 surface. Decode carries two things from one code to the next: the last pixel and a table
// of 64 seen ones. The closing 8 bytes are held back from it, so a code just before them can still
// read its up to 4 further bytes inside the file.
constexpr size_t kHeaderSize = 14, kEndSize = 8;

namespace {
// Must match the byte order of RGBA32, because the surface's memory is written as an array of
// these.
struct Pixel {
  uint8_t r, g, b, a;
};
}  // namespace

bool IMG_IsQOI(VYR_IOStream *source) { return StartsWith(source, "qoif", 4); }

// A picture that ends early goes on with its last pixel.
static void Decode(const uint8_t *next, const uint8_t *end, Pixel *to, size_t count) {
  Pixel seen[64] = {}, pixel = {0, 0, 0, 255};
  for (Pixel *last = to + count; to < last;) {
    if (next >= end) return void(std::fill(to, last, pixel));
    const int code = *next++;
    size_t run = 1;
    if (code < 0x40) {
      pixel = seen[code];
    } else if (code < 0x80) {
      // Two bits a channel, for steps of -2 to 1. They wrap: 0 - 2 gives 254.
      pixel.r = uint8_t(pixel.r + (code >> 4 & 3) - 2);
      pixel.g = uint8_t(pixel.g + (code >> 2 & 3) - 2);
      pixel.b = uint8_t(pixel.b + (code & 3) - 2);
    } else if (code < 0xC0) {
      // Red and blue move relative to green. 0xA5 0x9A: green +5, red 5 + 9 - 8 = +6, blue 5 + 10
      // - 8 = +7.
      int green = (code & 63) - 32, others = *next++;
      pixel.r = uint8_t(pixel.r + green + (others >> 4) - 8);
      pixel.g = uint8_t(pixel.g + green);
      pixel.b = uint8_t(pixel.b + green + (others & 15) - 8);
    } else if (code < 0xFE) {
      // Runs are 1 to 62 long, cut to the pixels that are left.
      run = std::min(size_t(code - 0xC0 + 1), size_t(last - to));
    } else {
      pixel = {next[0], next[1], next[2], code == 0xFF ? next[3] : pixel.a};
      next += code == 0xFF ? 4 : 3;
    }
    // Opaque black goes to 255 * 11 % 64 = 53.
    seen[(pixel.r * 3 + pixel.g * 5 + pixel.b * 7 + pixel.a * 11) % 64] = pixel;
    to = std::fill_n(to, run, pixel);
  }
}

static bool Load(const uint8_t *file, size_t size, OwnedSurface &surface) {
  static constexpr char kProblem[] = "Couldn't parse QOI image";
  if (size > INT32_MAX) return VYR_SetError("QOI image is too big.");
  if (size < kHeaderSize + kEndSize || memcmp(file, "qoif", 4)) return VYR_SetError(kProblem);
  const uint32_t width = ReadU32BE(file + 4), height = ReadU32BE(file + 8);
  // Dividing avoids an overflow in width * height: at a width of 20000, the height must stay below
  // 20000.
  if (!width || !height || file[12] < 3 || file[12] > 4 || file[13] > 1 || height >= 400000000 / width) {
    return VYR_SetError(kProblem);
  }
  // A byte makes at most 62 pixels. What is cut short may have lost some, but a few bytes can't ask for gigabytes.
  if (uint64_t(width) * height > 62 * uint64_t(size) + (1 << 24)) return VYR_SetError(kProblem);
  surface.Reset(VYR_CreateSurface(int(width), int(height), VYR_PIXELFORMAT_RGBA32));
  // Decode writes all rows as one run, so there can be no gap between them.
  if (!surface || surface->pitch != surface->w * 4) return VYR_SetError("Couldn't create VYR_Surface");
  Decode(file + kHeaderSize, file + size - kEndSize, static_cast<Pixel *>(surface->pixels), size_t(width) * height);
  return true;
}

VYR_Surface *IMG_LoadQOIFromStream(VYR_IOStream *source) {
  return LoadPicture(source, [source](BlockReader &, OwnedSurface &surface) {
    size_t size = 0;
    OwnedMemory<uint8_t> file(static_cast<uint8_t *>(VYR_LoadFileFromStream(source, &size, false)));
    return file && Load(file.Get(), size, surface);
  });
}
const ImageFormat kQOIFormat = {"QOI", IMG_IsQOI, IMG_LoadQOIFromStream};
