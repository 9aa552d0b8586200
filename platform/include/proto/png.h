// png.library: reads and writes PNG files. The library's base leads to its functions.
//
// An error in a call jumps to the structure's recovery point: set it first, with setjmp(png->recovery), in a function
// whose variables have no destructors.
#pragma once
#include <proto/exec.h>

#include <csetjmp>
#include <cstddef>
#include <cstdint>

inline namespace morphos {
#pragma GCC visibility push(default)

struct PngStruct {
  jmp_buf recovery;
};
struct PngInfo;
struct PngColor {
  uint8_t red, green, blue;
};
struct PngText {
  const char *key, *text;
};
using PngTransfer = void (*)(PngStruct *png, uint8_t *bytes, size_t size);

enum : int { PNG_INFO_TRANSPARENCY = 0x10 };

struct PngFunctions {
  // Null without memory. version is that of the interface, "1.2.59"; the three pointers stay null.
  PngStruct *(*create_read_struct)(const char *version, void *, void *, void *);
  PngStruct *(*create_write_struct)(const char *version, void *, void *, void *);
  PngInfo *(*create_info_struct)(PngStruct *png);
  void (*destroy_read_struct)(PngStruct **png, PngInfo **info, PngInfo **);
  void (*destroy_write_struct)(PngStruct **png, PngInfo **info);
  void (*error)(PngStruct *png, const char *text);  // never returns

  void (*set_read_fn)(PngStruct *png, void *stream, PngTransfer read);
  void (*set_write_fn)(PngStruct *png, void *stream, PngTransfer write, void (*flush)(PngStruct *png));
  void *(*get_io_ptr)(PngStruct *png);

  int (*sig_cmp)(const uint8_t *bytes, size_t start, size_t count);  // 0 for a PNG file's first bytes
  void (*set_sig_bytes)(PngStruct *png, int count);                  // so many have been read already
  void (*read_info)(PngStruct *png, PngInfo *info);                  // up to the pixels
  uint32_t (*get_IHDR)(PngStruct *png, PngInfo *info, uint32_t *width, uint32_t *height, int *depth, int *color_type,
                       int *interlace, int *, int *);
  uint32_t (*get_valid)(PngStruct *png, PngInfo *info, uint32_t flag);
  uint32_t (*get_PLTE)(PngStruct *png, PngInfo *info, PngColor **palette, int *count);
  uint32_t (*get_tRNS)(PngStruct *png, PngInfo *info, uint8_t **alphas, int *count, void **color);
  int (*get_text)(PngStruct *png, PngInfo *info, const PngText **texts);  // how many
  void (*set_tRNS_to_alpha)(PngStruct *png);
  void (*set_gray_to_rgb)(PngStruct *png);
  void (*set_strip_16)(PngStruct *png);
  void (*read_update_info)(PngStruct *png, PngInfo *info);
  void (*read_image)(PngStruct *png, uint8_t **rows);

  void (*set_IHDR)(PngStruct *png, PngInfo *info, uint32_t width, uint32_t height, int depth, int color_type,
                   int interlace, int compression, int filter);
  void (*set_PLTE)(PngStruct *png, PngInfo *info, const PngColor *palette, int count);
  void (*set_tRNS)(PngStruct *png, PngInfo *info, const uint8_t *alphas, int count, const void *color);
  void (*set_compression_level)(PngStruct *png, int level);     // 1: fast; 9: small
  void (*set_filter)(PngStruct *png, int method, int filters);  // 0, 0: rows stay as they are
  void (*write_info)(PngStruct *png, PngInfo *info);
  void (*write_image)(PngStruct *png, uint8_t **rows);
  void (*write_end)(PngStruct *png, PngInfo *info);
};
const PngFunctions *GetPngFunctions(const Library *png_library);

#pragma GCC visibility pop
}  // namespace morphos
