// tiff.library: reads TIFF files. The library's base leads to its functions.
#pragma once
#include <proto/exec.h>

#include <cstddef>
#include <cstdint>

inline namespace morphos {
#pragma GCC visibility push(default)

struct Tiff;
// How it reaches a file's bytes.
struct TiffClient {
  void *stream;
  size_t (*read)(void *stream, void *to, size_t size);
  int64_t (*seek)(void *stream, int64_t offset, int whence);  // SEEK_SET and so on; the new place
  int64_t (*size)(void *stream);
};

enum TiffTag : uint32_t {
  TIFF_WIDTH = 256,
  TIFF_LENGTH = 257,
  TIFF_BITS = 258,  // of a sample
  TIFF_ORIENTATION = 274,
  TIFF_EXTRA_SAMPLE = 338
};
// What the first sample beside the colours is.
enum TiffExtraSample : uint32_t { TIFF_UNSPECIFIED, TIFF_ALPHA_IN_COLORS, TIFF_ALPHA };
enum TiffCorner : int { TIFF_TOP_LEFT = 1, TIFF_TOP_RIGHT = 2 };

struct TiffFunctions {
  // Null when it is no such file. The client must live until the close, which leaves the stream open.
  Tiff *(*client_open)(const char *name, const TiffClient *client);
  // False when the file doesn't have it.
  bool (*get_field)(Tiff *tiff, TiffTag tag, uint32_t *value);
  // Changes how an extra sample is read, not the file. False when there is none.
  bool (*set_extra_sample)(Tiff *tiff, TiffExtraSample value);
  // Words with red in the lowest byte and alpha in the highest. The first one belongs to a corner of the picture.
  // Colours are multiplied by a TIFF_ALPHA, and stay as they are otherwise.
  bool (*read_rgba_image_oriented)(Tiff *tiff, uint32_t width, uint32_t height, uint32_t *pixels, TiffCorner first);
  void (*close)(Tiff *tiff);
};
const TiffFunctions *GetTiffFunctions(const Library *tiff_library);

#pragma GCC visibility pop
}  // namespace morphos
