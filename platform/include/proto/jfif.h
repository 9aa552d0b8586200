// jfif.library: reads and writes JPEG files. The library's base leads to its functions.
//
// An error in a call jumps to the structure's recovery point: set it first, with setjmp(jpeg->recovery), in a function
// whose variables have no destructors.
#pragma once
#include <proto/exec.h>

#include <csetjmp>
#include <cstddef>
#include <cstdint>

inline namespace morphos {
#pragma GCC visibility push(default)

enum JpegColorSpace : int { JPEG_RGB = 2, JPEG_CMYK = 4 };

struct JpegStruct {
  jmp_buf recovery;
  uint32_t width, height;
  int components;  // as the file has them
  uint32_t next_row;
};
// How many bytes were read or written; fewer than asked for are the end, or an error.
using JpegTransfer = size_t (*)(void *stream, uint8_t *bytes, size_t size);

struct JfifFunctions {
  JpegStruct *(*create_decompress)(void *stream, JpegTransfer read);  // null without memory
  void (*destroy_decompress)(JpegStruct *jpeg);
  void (*read_header)(JpegStruct *jpeg);  // fills in the structure
  void (*start_decompress)(JpegStruct *jpeg, JpegColorSpace color_space);
  void (*read_scanlines)(JpegStruct *jpeg, uint8_t **rows, uint32_t count);  // one at least
  void (*finish_decompress)(JpegStruct *jpeg);

  JpegStruct *(*create_compress)(void *stream, JpegTransfer write);
  void (*destroy_compress)(JpegStruct *jpeg);
  void (*start_compress)(JpegStruct *jpeg, uint32_t width, uint32_t height, int quality);  // rows of RGB
  void (*write_scanlines)(JpegStruct *jpeg, uint8_t **rows, uint32_t count);
  void (*finish_compress)(JpegStruct *jpeg);
};
const JfifFunctions *GetJfifFunctions(const Library *jfif_library);

#pragma GCC visibility pop
}  // namespace morphos
