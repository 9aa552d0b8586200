// TIFF, for reading, through tiff.library. Any thread; a stream belongs to one at a time.
#include "base/numbers.h"
#include "codecs.h"
#include "format.h"
#include "picture.h"

constexpr double kMostPixelsInAByte = 4096;
constexpr double kMostRowsInAByte = 8, kLargestPage = 3e8;  // pages in black and white need a bit for an empty row

bool IMG_IsTIF(VYR_IOStream *source) { return StartsWith(source, "II\x2A\0", 4) || StartsWith(source, "MM\0\x2A", 4); }

namespace {
// The rest of a stream, which may begin with something else.
struct Rest {
  VYR_IOStream *stream;
  int64_t start;
  bool failed;
};
size_t Read(void *data, void *to, size_t size) {
  Rest *rest = static_cast<Rest *>(data);
  const size_t read = ReadUpTo(rest->stream, to, size);
  rest->failed |= read < size && !HasEnded(rest->stream);
  return read;
}
int64_t Seek(void *rest, int64_t offset, int whence) {
  auto [stream, start, failed] = *static_cast<Rest *>(rest);
  if (whence == VYR_IO_SEEK_START && (offset < 0 || !CheckedAdd(start, offset, &offset))) return -1;
  const int64_t place = VYR_SeekIO(stream, offset, whence);
  return place < 0 ? -1 : place - start;
}
int64_t Size(void *rest) {
  auto [stream, start, failed] = *static_cast<Rest *>(rest);
  const int64_t size = VYR_GetIOSize(stream);
  return size < 0 ? -1 : size - start;
}

struct File {
  const TiffFunctions &call;
  Rest rest;
  TiffClient client;
  Tiff *tiff;
  File(const TiffFunctions &call, VYR_IOStream *source)
      : call(call),
        rest{source, VYR_TellIO(source)},
        client{&rest, Read, Seek, Size},
        tiff(call.client_open("VYR_image", &client)) {}
  ~File() {
    if (tiff) call.close(tiff);
  }
};
}  // namespace

static void DivideByAlpha(VYR_Surface *surface) {
  for (int y = 0; y < surface->h; ++y) {
    auto *row = reinterpret_cast<uint32_t *>(RowOf(surface, y));
    uint32_t all = ~0u;
    for (int x = 0; x < surface->w; ++x) all &= row[x];
    if (all >> 24 == 255) continue;
    for (int x = 0; x < surface->w; ++x) {
      const uint32_t pixel = row[x], alpha = pixel >> 24;
      if (!alpha || alpha == 255) continue;
      row[x] = alpha << 24;
      for (int shift = 0; shift < 24; shift += 8) {
        uint32_t full = ((pixel >> shift & 255) * 255 + alpha / 2) / alpha;
        row[x] |= (full > 255 ? 255 : full) << shift;
      }
    }
  }
}

static bool HasPixels(const File &file, uint32_t width, uint32_t height) {
  const double pixels = double(width) * height;
  VYR_IOStream *source = file.rest.stream;
  if (CanHold(source, pixels, kMostPixelsInAByte, kSparePixels)) return true;
  uint32_t bits = 1;
  file.call.get_field(file.tiff, TIFF_BITS, &bits);
  return bits == 1 && pixels <= kLargestPage && CanHold(source, height, kMostRowsInAByte);
}

static bool Load(const TiffFunctions &tiff, VYR_IOStream *source, OwnedSurface &surface) {
  static constexpr char kProblem[] = "TIFF loading error";
  uint32_t width = 0, height = 0, orientation = 1, extra = TIFF_UNSPECIFIED;
  File file(tiff, source);
  if (!file.tiff || !tiff.get_field(file.tiff, TIFF_WIDTH, &width) ||
      !tiff.get_field(file.tiff, TIFF_LENGTH, &height) || !width || !height || width > INT32_MAX ||
      height > INT32_MAX || !HasPixels(file, width, height)) {
    return VYR_SetError(kProblem);
  }
  tiff.get_field(file.tiff, TIFF_ORIENTATION, &orientation);
  tiff.get_field(file.tiff, TIFF_EXTRA_SAMPLE, &extra);
  // The library would multiply colours by a separate alpha, and they would lose much of their exactness.
  if (extra == TIFF_ALPHA && !tiff.set_extra_sample(file.tiff, TIFF_ALPHA_IN_COLORS)) return VYR_SetError(kProblem);
  const bool turned = orientation >= 5 && orientation <= 8;
  surface.Reset(VYR_CreateSurface(int(width), int(height), VYR_PIXELFORMAT_ABGR8888));
  if (!surface) return false;
  if (!tiff.read_rgba_image_oriented(file.tiff, width, height, static_cast<uint32_t *>(surface->pixels),
                                     turned ? TIFF_TOP_RIGHT : TIFF_TOP_LEFT) ||
      file.rest.failed) {
    return VYR_SetError(kProblem);
  }
  if (extra == TIFF_ALPHA_IN_COLORS) DivideByAlpha(surface.Get());
  if (turned) surface.Reset(VYR_RotateSurface(surface.Get(), orientation % 2 ? 270 : 90));
  return bool(surface);
}

VYR_Surface *IMG_LoadTIFFromStream(VYR_IOStream *source) {
  return LoadPicture(source, [source](BlockReader &, OwnedSurface &surface) {
    const TiffFunctions *tiff = TiffCodec();
    return tiff ? Load(*tiff, source, surface) : VYR_SetError("tiff.library is not available");
  });
}
const ImageFormat kTIFFormat = {"TIF", IMG_IsTIF, IMG_LoadTIFFromStream};
