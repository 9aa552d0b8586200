// png.library over libpng, as far as this machine has it. Any task; a structure belongs to one at a time.
#include <proto/png.h>

#ifdef HAVE_LIBPNG
#include <png.h>

#include <new>
#include <vector>

namespace {
struct Inside : PngStruct {
  png_structp png = nullptr;
  void *stream = nullptr;
  PngTransfer transfer = nullptr;
  std::vector<PngText> texts;
};
Inside *Of(PngStruct *png) { return static_cast<Inside *>(png); }
Inside *Of(png_structp png) { return static_cast<Inside *>(png_get_error_ptr(png)); }
png_infop Of(PngInfo *info) { return reinterpret_cast<png_infop>(info); }

[[noreturn]] void Recover(png_structp png, png_const_charp) { longjmp(Of(png)->recovery, 1); }
void Ignore(png_structp, png_const_charp) {}
void Transfer(png_structp png, png_bytep bytes, size_t size) { Of(png)->transfer(Of(png), bytes, size); }

template <auto Create>
PngStruct *CreateStruct(const char *, void *, void *, void *) {
  auto *created = new (std::nothrow) Inside;
  if (created) created->png = Create(PNG_LIBPNG_VER_STRING, created, Recover, Ignore);
  if (created && created->png) return created;
  delete created;
  return nullptr;
}
template <class Destroy>
void DestroyStruct(PngStruct **png, PngInfo **info, Destroy destroy) {
  png_infop own = info ? Of(*info) : nullptr;
  destroy(&Of(*png)->png, info ? &own : nullptr);
  delete Of(*png);
  *png = nullptr;
  if (info) *info = nullptr;
}

int GetText(PngStruct *png, PngInfo *info, const PngText **texts) {
  png_textp own;
  int count = 0;
  png_get_text(Of(png)->png, Of(info), &own, &count);
  Of(png)->texts.clear();
  for (int i = 0; i < count; ++i) Of(png)->texts.push_back({own[i].key, own[i].text ? own[i].text : ""});
  *texts = Of(png)->texts.data();
  return count;
}

const PngFunctions functions = {
    .create_read_struct = CreateStruct<png_create_read_struct>,
    .create_write_struct = CreateStruct<png_create_write_struct>,
    .create_info_struct =
        [](PngStruct *png) { return reinterpret_cast<PngInfo *>(png_create_info_struct(Of(png)->png)); },
    .destroy_read_struct =
        [](PngStruct **png, PngInfo **info, PngInfo **) {
          DestroyStruct(png, info,
                        [](png_structpp png, png_infopp info) { png_destroy_read_struct(png, info, nullptr); });
        },
    .destroy_write_struct = [](PngStruct **png, PngInfo **info) { DestroyStruct(png, info, png_destroy_write_struct); },
    .error = [](PngStruct *png, const char *text) { png_error(Of(png)->png, text); },
    .set_read_fn =
        [](PngStruct *png, void *stream, PngTransfer read) {
          Of(png)->stream = stream;
          Of(png)->transfer = read;
          png_set_read_fn(Of(png)->png, nullptr, Transfer);
        },
    .set_write_fn =
        [](PngStruct *png, void *stream, PngTransfer write, void (*)(PngStruct *)) {
          Of(png)->stream = stream;
          Of(png)->transfer = write;
          png_set_write_fn(Of(png)->png, nullptr, Transfer, [](png_structp) {});
        },
    .get_io_ptr = [](PngStruct *png) { return Of(png)->stream; },
    .sig_cmp = [](const uint8_t *bytes, size_t start, size_t count) { return png_sig_cmp(bytes, start, count); },
    .set_sig_bytes = [](PngStruct *png, int count) { png_set_sig_bytes(Of(png)->png, count); },
    .read_info = [](PngStruct *png, PngInfo *info) { png_read_info(Of(png)->png, Of(info)); },
    .get_IHDR =
        [](PngStruct *png, PngInfo *info, uint32_t *width, uint32_t *height, int *depth, int *color_type,
           int *interlace, int *, int *) {
          return png_get_IHDR(Of(png)->png, Of(info), width, height, depth, color_type, interlace, nullptr, nullptr);
        },
    .get_valid = [](PngStruct *png, PngInfo *info,
                    uint32_t flag) { return png_get_valid(Of(png)->png, Of(info), flag); },
    .get_PLTE =
        [](PngStruct *png, PngInfo *info, PngColor **palette, int *count) {
          return png_get_PLTE(Of(png)->png, Of(info), reinterpret_cast<png_colorp *>(palette), count);
        },
    .get_tRNS =
        [](PngStruct *png, PngInfo *info, uint8_t **alphas, int *count, void **color) {
          return png_get_tRNS(Of(png)->png, Of(info), alphas, count, reinterpret_cast<png_color_16p *>(color));
        },
    .get_text = GetText,
    .set_tRNS_to_alpha = [](PngStruct *png) { png_set_tRNS_to_alpha(Of(png)->png); },
    .set_gray_to_rgb = [](PngStruct *png) { png_set_gray_to_rgb(Of(png)->png); },
    .set_strip_16 = [](PngStruct *png) { png_set_strip_16(Of(png)->png); },
    .read_update_info =
        [](PngStruct *png, PngInfo *info) {
          png_set_interlace_handling(Of(png)->png);
          png_read_update_info(Of(png)->png, Of(info));
        },
    .read_image = [](PngStruct *png, uint8_t **rows) { png_read_image(Of(png)->png, rows); },
    .set_IHDR =
        [](PngStruct *png, PngInfo *info, uint32_t width, uint32_t height, int depth, int color_type, int interlace,
           int compression, int filter) {
          png_set_IHDR(Of(png)->png, Of(info), width, height, depth, color_type, interlace, compression, filter);
        },
    .set_PLTE =
        [](PngStruct *png, PngInfo *info, const PngColor *palette, int count) {
          png_set_PLTE(Of(png)->png, Of(info), reinterpret_cast<png_const_colorp>(palette), count);
        },
    .set_tRNS =
        [](PngStruct *png, PngInfo *info, const uint8_t *alphas, int count, const void *color) {
          png_set_tRNS(Of(png)->png, Of(info), alphas, count, static_cast<png_const_color_16p>(color));
        },
    .set_compression_level = [](PngStruct *png, int level) { png_set_compression_level(Of(png)->png, level); },
    .set_filter = [](PngStruct *png, int method, int filters) { png_set_filter(Of(png)->png, method, filters); },
    .write_info = [](PngStruct *png, PngInfo *info) { png_write_info(Of(png)->png, Of(info)); },
    .write_image = [](PngStruct *png, uint8_t **rows) { png_write_image(Of(png)->png, rows); },
    .write_end = [](PngStruct *png, PngInfo *info) { png_write_end(Of(png)->png, Of(info)); },
};
static_assert(sizeof(PngColor) == sizeof(png_color));
}  // namespace
#endif

inline namespace morphos {
#ifdef HAVE_LIBPNG
const PngFunctions *GetPngFunctions(const Library *) { return &functions; }
#else
const PngFunctions *GetPngFunctions(const Library *) { return nullptr; }
#endif
}  // namespace morphos
