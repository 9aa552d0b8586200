// tiff.library over libtiff, as far as this machine has it. Any task; a file belongs to one at a time.
#include <proto/tiff.h>

#ifdef HAVE_LIBTIFF
#include <tiffio.h>

#include <vector>

namespace {
constexpr tmsize_t kMostMemory = 1 << 30;  // for one block; damaged files ask for any size

TIFF *Of(Tiff *tiff) { return reinterpret_cast<TIFF *>(tiff); }
const TiffClient *ClientOf(thandle_t handle) { return static_cast<const TiffClient *>(handle); }
int Ignore(TIFF *, void *, const char *, const char *, va_list) { return 1; }

Tiff *Open(const char *name, const TiffClient *client) {
  TIFFOpenOptions *options = TIFFOpenOptionsAlloc();
  if (!options) return nullptr;
  TIFFOpenOptionsSetMaxSingleMemAlloc(options, kMostMemory);
  TIFFOpenOptionsSetErrorHandlerExtR(options, Ignore, nullptr);
  TIFFOpenOptionsSetWarningHandlerExtR(options, Ignore, nullptr);
  TIFF *tiff = TIFFClientOpenExt(
      name, "rm", const_cast<TiffClient *>(client),
      [](thandle_t handle, void *to, tmsize_t size) {
        return tmsize_t(ClientOf(handle)->read(ClientOf(handle)->stream, to, size_t(size)));
      },
      [](thandle_t, void *, tmsize_t) { return tmsize_t(0); },
      [](thandle_t handle, toff_t offset, int whence) {
        return toff_t(ClientOf(handle)->seek(ClientOf(handle)->stream, int64_t(offset), whence));
      },
      [](thandle_t) { return 0; },
      [](thandle_t handle) { return toff_t(ClientOf(handle)->size(ClientOf(handle)->stream)); },
      [](thandle_t, void **, toff_t *) { return 0; }, [](thandle_t, void *, toff_t) {}, options);
  TIFFOpenOptionsFree(options);
  return reinterpret_cast<Tiff *>(tiff);
}

std::vector<uint16_t> ExtraSamples(Tiff *tiff) {
  uint16_t count = 0, *samples = nullptr;
  if (!TIFFGetField(Of(tiff), TIFFTAG_EXTRASAMPLES, &count, &samples) || !samples) return {};
  return {samples, samples + count};
}
bool SetExtraSample(Tiff *tiff, TiffExtraSample value) {
  std::vector<uint16_t> samples = ExtraSamples(tiff);
  if (samples.empty()) return false;
  samples[0] = uint16_t(value);
  return TIFFSetField(Of(tiff), TIFFTAG_EXTRASAMPLES, int(samples.size()), samples.data()) != 0;
}

bool GetField(Tiff *tiff, TiffTag tag, uint32_t *value) {
  uint16_t narrow;
  if (tag == TIFF_EXTRA_SAMPLE) {
    const std::vector<uint16_t> samples = ExtraSamples(tiff);
    if (!samples.empty()) *value = samples[0];
    return !samples.empty();
  }
  if (tag != TIFF_ORIENTATION && tag != TIFF_BITS) return TIFFGetField(Of(tiff), tag, value);
  if (!TIFFGetField(Of(tiff), tag, &narrow)) return false;
  *value = narrow;
  return true;
}

constexpr TiffFunctions functions = {
    .client_open = Open,
    .get_field = GetField,
    .set_extra_sample = SetExtraSample,
    .read_rgba_image_oriented =
        [](Tiff *tiff, uint32_t width, uint32_t height, uint32_t *pixels, TiffCorner first) {
          return TIFFReadRGBAImageOriented(Of(tiff), width, height, pixels, first, 0) != 0;
        },
    .close = [](Tiff *tiff) { TIFFClose(Of(tiff)); },
};
}  // namespace
#endif

inline namespace morphos {
#ifdef HAVE_LIBTIFF
const TiffFunctions *GetTiffFunctions(const Library *) { return &functions; }
#else
const TiffFunctions *GetTiffFunctions(const Library *) { return nullptr; }
#endif
}  // namespace morphos
