// TGA, for reading and writing. Nothing at its start tells it from other files. Any thread; a stream belongs to one at
// a time.
#include <algorithm>

#include "base/pixel_format.h"
#include "format.h"
#include "picture.h"

namespace {
enum ImageType { kMapped = 1, kTrueColor = 2, kGray = 3, kRunLength = 8 };
enum Descriptor { kAlphaBits = 0x0F, kTopDown = 0x20, kUnsupported = 0xD0 };

struct Header {
  uint8_t id_length, has_map, type;
  int map_first, map_count, map_bits;
  int width, height, depth;
  uint8_t descriptor;
};

// Runs of equal and of different pixels, which may go on in the next row.
class RunReader {
 public:
  RunReader(BlockReader &in, int bytes) : in_(in), bytes_(bytes) {}

  void Read(uint8_t *row, int width) {
    for (int count; width; width -= count, row += count * bytes_) {
      if (!left_) StartPacket();
      count = std::min(width, left_);
      left_ -= count;
      repeats_ ? Repeat(row, count) : void(in_.Read(row, size_t(count * bytes_)));
    }
  }

 private:
  void StartPacket() {
    int packet = in_.Get8();
    left_ = (packet & 127) + 1;
    repeats_ = packet & 128;
    if (repeats_) in_.Read(pixel_, size_t(bytes_));
  }
  void Repeat(uint8_t *to, int count) {
    if (bytes_ == 1) return void(memset(to, pixel_[0], size_t(count)));
    if (bytes_ == 4) return void(std::fill_n(reinterpret_cast<uint32_t *>(to), count, LoadWord<uint32_t>(pixel_)));
    for (; count; --count)
      for (int i = 0; i < bytes_; ++i) *to++ = pixel_[i];
  }

  BlockReader &in_;
  int bytes_, left_ = 0;
  bool repeats_ = false;
  uint8_t pixel_[4] = {};
};
}  // namespace

static Header ReadHeader(BlockReader &in) {
  Header header;
  header.id_length = in.Get8();
  header.has_map = in.Get8();
  header.type = in.Get8();
  header.map_first = in.Get16LE();
  header.map_count = in.Get16LE();
  header.map_bits = in.Get8();
  in.Get32LE();  // the origin
  header.width = in.Get16LE();
  header.height = in.Get16LE();
  header.depth = in.Get8();
  header.descriptor = in.Get8();
  return header;
}

static VYR_PixelFormat ChooseFormat(const Header &header) {
  bool known_map = header.map_bits == 15 || header.map_bits == 16 || header.map_bits == 24 || header.map_bits == 32;
  switch (header.type & ~kRunLength) {
    case kMapped:
      return header.has_map && known_map && header.depth == 8 && header.map_count <= 256 ? VYR_PIXELFORMAT_INDEX8
                                                                                         : VYR_PIXELFORMAT_UNKNOWN;
    case kGray:
      return header.depth == 8 ? VYR_PIXELFORMAT_INDEX8 : VYR_PIXELFORMAT_UNKNOWN;
    case kTrueColor:
      return header.depth == 15 || header.depth == 16 ? VYR_PIXELFORMAT_XRGB1555
             : header.depth == 24                     ? VYR_PIXELFORMAT_BGR24
             : header.depth == 32                     ? VYR_PIXELFORMAT_BGRA32
                                                      : VYR_PIXELFORMAT_UNKNOWN;
  }
  return VYR_PIXELFORMAT_UNKNOWN;
}

// The last entry that is rather transparent becomes the colour key.
static bool ReadColorMap(BlockReader &in, const Header &header, VYR_Surface *surface) {
  VYR_Color colors[256] = {};
  for (auto &color : colors) color.a = 255;
  int key = -1, end = std::min(header.map_first + header.map_count, 256);
  for (int i = header.map_first; i < header.map_first + header.map_count; ++i) {
    VYR_Color color = {0, 0, 0, 255};
    if (header.map_bits <= 16) {
      int value = in.Get16LE();
      auto part = [=](int shift) { return uint8_t((value >> shift & 31) * 255 / 31); };
      color = {part(10), part(5), part(0), 255};
    } else {
      color.b = in.Get8();
      color.g = in.Get8();
      color.r = in.Get8();
      if (header.map_bits == 32 && in.Get8() < 128 && i < end) key = i;
    }
    if (i < end) colors[i] = color;
  }
  return SetColors(surface, colors, std::max(end, 1)) && (key < 0 || VYR_SetSurfaceColorKey(surface, true, key));
}

static bool Load(VYR_IOStream *source, BlockReader &in, OwnedSurface &surface) {
  const Header header = ReadHeader(in);
  if (in.Failed()) return VYR_SetError("Error reading TGA data");
  VYR_PixelFormat format = ChooseFormat(header);
  if (!format || header.descriptor & kUnsupported) return VYR_SetError("Unsupported TGA format");
  if (!header.width || !header.height) return VYR_SetError("TGA image with zero width or height");
  const bool packed = header.type & kRunLength;
  const int bytes = BytesOf(format);
  if (!CanHold(source, double(header.width) * header.height, packed ? 128.0 / (bytes + 1) : 1.0 / bytes))
    return VYR_SetError("Error reading TGA data");
  surface.Reset(VYR_CreateSurface(header.width, header.height, format));
  if (!surface) return VYR_SetOutOfMemoryError();

  in.Skip(header.id_length);
  if ((header.type & ~kRunLength) == kMapped) {
    if (!ReadColorMap(in, header, surface.Get())) return false;
  } else {
    if (header.has_map) in.Skip(size_t(header.map_count * ((header.map_bits + 7) / 8)));
    if (format == VYR_PIXELFORMAT_INDEX8 && !SetGrays(surface.Get())) return false;
  }
  RunReader runs(in, bytes);
  for (int i = 0; i < header.height && !in.Failed(); ++i) {
    uint8_t *row = RowOf(surface.Get(), header.descriptor & kTopDown ? i : header.height - 1 - i);
    packed ? runs.Read(row, header.width) : void(in.Read(row, size_t(header.width * bytes)));
    for (int x = 0; bytes == 2 && x < header.width; ++x) StoreWord(row + 2 * x, ReadU16LE(row + 2 * x));
  }
  if (in.Failed()) return VYR_SetError("Error reading TGA data");
  if (format == VYR_PIXELFORMAT_BGRA32 && !(header.descriptor & kAlphaBits)) ShowInvisible(surface.Get());
  return true;
}

VYR_Surface *IMG_LoadTGAFromStream(VYR_IOStream *source) {
  return LoadPicture(source, [source](BlockReader &in, OwnedSurface &surface) { return Load(source, in, surface); });
}

// The format that a file gets for a surface's; 0: none. Colour maps hold no transparency that all programs know.
static VYR_PixelFormat FileFormat(VYR_Surface *surface) {
  switch (surface->format) {
    case VYR_PIXELFORMAT_INDEX8:
      return VYR_SurfaceHasColorKey(surface) || HasClearColors(surface) ? VYR_PIXELFORMAT_BGRA32
                                                                        : VYR_PIXELFORMAT_INDEX8;
    case VYR_PIXELFORMAT_XRGB1555:
    case VYR_PIXELFORMAT_ARGB1555:
      return surface->format;
    case VYR_PIXELFORMAT_BGR24:
    case VYR_PIXELFORMAT_RGB24:
      return VYR_PIXELFORMAT_BGR24;
    case VYR_PIXELFORMAT_RGBA8888:
    case VYR_PIXELFORMAT_ARGB8888:
    case VYR_PIXELFORMAT_ABGR8888:
    case VYR_PIXELFORMAT_BGRA8888:
    case VYR_PIXELFORMAT_XRGB8888:
      return VYR_PIXELFORMAT_BGRA32;
    default:
      return VYR_PIXELFORMAT_UNKNOWN;
  }
}

static bool WriteColors(const VYR_Palette *palette, int count, VYR_IOStream *destination) {
  uint8_t bytes[256 * 3];
  for (int i = 0; i < count; ++i) {
    const VYR_Color &color = palette->colors[i];
    bytes[3 * i] = color.b, bytes[3 * i + 1] = color.g, bytes[3 * i + 2] = color.r;
  }
  return VYR_WriteIO(destination, bytes, size_t(count) * 3) == size_t(count) * 3;
}

static bool WriteRows(VYR_Surface *surface, VYR_IOStream *destination) {
  const size_t size = size_t(surface->w) * size_t(BytesOf(surface->format));
  OwnedMemory<uint8_t> swapped;
  if (BytesOf(surface->format) == 2 && std::endian::native == std::endian::big) {
    swapped.Reset(static_cast<uint8_t *>(VYR_AllocateMemory(size)));
    if (!swapped) return false;
  }
  for (int y = 0; y < surface->h; ++y) {
    const uint8_t *row = RowOf(surface, y);
    for (size_t i = 0; swapped && i < size; i += 2) WriteU16LE(&swapped[i], LoadWord<uint16_t>(row + i));
    if (VYR_WriteIO(destination, swapped ? swapped.Get() : row, size) != size) return false;
  }
  return true;
}

static bool Save(VYR_Surface *source, VYR_IOStream *destination) {
  if (!destination) return InvalidParameter("dst");
  VYR_PixelFormat format = FileFormat(source);
  if (!format) {
    return VYR_SetError(
        "Unsupported VYR_Surface format for TGA saving. Supported formats are INDEX8, BGR24, RGB24, BGRA32, RGBA32, "
        "XRGB8888, XRGB1555, ARGB1555.");
  }
  if (source->w > 0xFFFF || source->h > 0xFFFF) return VYR_SetError("The surface is too large for a TGA file");
  OwnedSurface converted(format == source->format ? nullptr : VYR_ConvertSurface(source, format));
  if (format != source->format && !converted) return false;
  VYR_Surface *surface = converted ? converted.Get() : source;
  SurfaceLock lock(surface);

  const VYR_Palette *palette = VYR_GetSurfacePalette(surface);
  const int colors = palette ? std::min(palette->ncolors, 256) : 0;
  uint8_t header[18] = {};
  header[1] = format == VYR_PIXELFORMAT_INDEX8;
  header[2] = format == VYR_PIXELFORMAT_INDEX8 ? kMapped : kTrueColor;
  if (palette) WriteU16LE(header + 5, uint16_t(colors)), header[7] = 24;
  WriteU16LE(header + 12, uint16_t(surface->w));
  WriteU16LE(header + 14, uint16_t(surface->h));
  header[16] = uint8_t(BytesOf(format) * 8);
  header[17] = format == VYR_PIXELFORMAT_BGRA32 ? kTopDown | 8 : kTopDown;
  if (format == VYR_PIXELFORMAT_ARGB1555) header[17] |= 1;
  const int64_t start = VYR_TellIO(destination);
  if (VYR_WriteIO(destination, header, sizeof header) == sizeof header && WriteColors(palette, colors, destination) &&
      WriteRows(surface, destination)) {
    return true;
  }
  ReturnTo(destination, start);
  return false;
}
const ImageFormat kTGAFormat = {"TGA", nullptr, IMG_LoadTGAFromStream, Save};

bool IMG_SaveTGA(VYR_Surface *surface, const char *file) { return SaveToFile(surface, file, kTGAFormat); }
bool IMG_SaveTGAToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio) {
  return SaveToStream(surface, destination, closeio, kTGAFormat);
}
