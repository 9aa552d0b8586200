// XCF, the documents of GIMP, for reading: the visible layers as one picture. Any thread; a stream belongs to one at a
// time.
#include <algorithm>

#include "base/bytes.h"
#include "base/characters.h"
#include "format.h"
#include "picture.h"

// Flattens a layered GIMP document into one ARGB surface. The file is read into memory, then Load
// takes the header and the image's properties, which give the palette, compression and pointer
// size needed for all that follows. It finds the lists of layers and channels, draws the layers
// from the lowest up, each decoded tile by tile into a surface of its own, and last lays the
// colours of visible channels over the result. Reading jumps about by file offsets, so shared
// budgets for tiles and properties limit how much work repeated offsets can cause.
constexpr uint32_t kLongestSide = 20000;
constexpr int kTileSide = 64;

namespace {
enum BaseType : uint32_t { kRGB, kGray, kIndexed };
// The numbers are those in the file. Types not listed here are passed over by their size.
enum Property : uint32_t {
  kEnd,
  kColorMap,
  kSelection = 4,
  kOpacity = 6,
  kVisible = 8,
  kOffsets = 15,
  kColor = 16,
  kCompression = 17
};

// The whole file in memory. Behind its end everything reads as 0, and Failed() tells.
class File {
 public:
  File(const uint8_t *bytes, size_t size) : bytes_(bytes), size_(size) {}

  uint8_t Get8() { return Take(1) ? bytes_[place_ - 1] : 0; }
  uint32_t Get32() { return Take(4) ? ReadU32BE(bytes_ + place_ - 4) : 0; }
  // The high half comes first in the file, so it is read in a statement of its own; within one
  // expression the order of the two reads would be open.
  uint64_t GetPointer() {
    uint64_t high = wide_pointers ? Get32() : 0;
    return high << 32 | Get32();
  }
  // All or nothing: a count beyond the end takes no bytes and returns null. As place_ never
  // exceeds size_, the subtraction can't wrap, however large the count. The failure then stays
  // until the next MoveTo, so callers can read several fields and ask once.
  const uint8_t *Take(uint64_t count) {
    if (count > size_ - place_) return failed_ = true, nullptr;
    place_ += size_t(count);
    return bytes_ + place_ - count;
  }
  // Starts afresh: an earlier failure is forgotten. A place beyond the end leaves the file at its
  // end, where later reads fail as well, so the result may be ignored if Failed() is asked after
  // reading. The end itself is a valid place.
  bool MoveTo(uint64_t place) {
    failed_ = place > size_;
    place_ = failed_ ? size_ : size_t(place);
    return !failed_;
  }
  size_t Place() const { return place_; }
  size_t Left() const { return size_ - place_; }
  bool Failed() const { return failed_; }
  size_t PointerSize() const { return wide_pointers ? 8 : 4; }

  bool wide_pointers = false;

 private:
  const uint8_t *bytes_;
  size_t size_, place_ = 0;
  bool failed_ = false;
};

// What an image, a layer or a channel says about itself.
struct Properties {
  uint32_t opacity = 255;
  // visible has no default, because layers start as visible and channels as hidden; ReadLayer and
  // ReadChannel set it before reading the properties.
  bool visible, selection = false;
  int32_t x = 0, y = 0;
  uint8_t color[3] = {}, compression = 0;
};

struct Image {
  File file;
  uint32_t base_type;
  uint32_t colors[256];
  // Indices from here on have no colour and are drawn as transparent.
  uint32_t color_count;
  uint8_t compression;
  size_t tiles_left;       // each has its own pointer in the file
  size_t properties_left;  // each takes eight bytes at least
  VYR_Surface *surface;
};

struct Tile {
  int x, y, width, height, bytes;
  // At most 64 * 64 * 4 = 16384, the size of the buffer in ReadTile.
  size_t Size() const { return size_t(width * height * bytes); }
};
}  // namespace

bool IMG_IsXCF(VYR_IOStream *source) { return StartsWith(source, "gimp xcf ", 9); }

static bool ReadColorMap(Image &image) {
  uint32_t count = image.file.Get32();
  // Checked before the loop, since colors has room for 256.
  if (count > 256) return VYR_SetError("Gimp colormap too large (%u)", count);
  for (uint32_t i = 0; i < count; ++i) {
    const uint8_t *color = image.file.Take(3);
    // Stored without alpha, which ToARGB adds. If the bytes run out, the failure stays set and
    // ReadProperties reports it on its next turn.
    if (color) image.colors[i] = uint32_t(color[0] << 16 | color[1] << 8 | color[2]);
  }
  image.color_count = count;
  return true;
}

// False with an error.
static bool ReadProperties(Image &image, Properties *properties) {
  File &file = image.file;
  for (;;) {
    uint32_t type = file.Get32(), size = file.Get32();
    if (file.Failed()) return VYR_SetError("Couldn't read header");
    if (type == kEnd) return true;
    // All layers may name the same long list: a file has no more properties than it has room for.
    if (!image.properties_left) return VYR_SetError("Couldn't read header");
    --image.properties_left;
    if (type == kColorMap) {  // old files give it a wrong size
      if (!ReadColorMap(image)) return false;
      // The position now follows from the count and not from the size: three colours take 4 + 9
      // bytes.
      continue;
    }
    // Takes the whole property whatever its type, so the next one is found even after an unknown
    // one. A property too short for its value leaves the default.
    const uint8_t *data = file.Take(size);
    if (!data) return VYR_SetError("Couldn't read header");
    if (type == kSelection) properties->selection = true;
    if (type == kOpacity && size >= 4) properties->opacity = std::min(ReadU32BE(data), 255u);
    if (type == kVisible && size >= 4) properties->visible = ReadU32BE(data) != 0;
    if (type == kOffsets && size >= 8) {
      // Offsets are signed: 0xFFFFFFF0 puts the layer 16 pixels left of the picture's edge.
      properties->x = int32_t(ReadU32BE(data));
      properties->y = int32_t(ReadU32BE(data + 4));
    }
    if (type == kColor && size >= 3) memcpy(properties->color, data, 3);
    if (type == kCompression && size >= 1) properties->compression = data[0];
  }
}

// ---- Drawing

// A colour over another, both with their own alpha.
static uint32_t Over(uint32_t above, uint32_t below) {
  const uint32_t alpha = above >> 24;
  // These shortcuts also keep sum above 0 for the divisions below, because alpha is at least 1
  // after them.
  if (alpha == 255 || below >> 24 == 0) return above;
  if (!alpha) return below;
  // Weights in units of 1/255: alpha 128 over an opaque pixel gives rest 255 * 127 = 32385 and sum
  // 65025, so the result is opaque. A channel of 200 over 100 becomes 9766500 / 65025, which is
  // 150.
  const uint32_t rest = (below >> 24) * (255 - alpha), sum = alpha * 255 + rest;
  uint32_t result = (sum + 127) / 255 << 24;
  for (int shift = 0; shift < 24; shift += 8) {
    uint32_t mixed = (above >> shift & 255) * alpha * 255 + (below >> shift & 255) * rest;
    result |= (mixed + sum / 2) / sum << shift;
  }
  return result;
}
static uint32_t Fade(uint32_t argb, uint32_t opacity) {
  // Rounded to the nearest: alpha 200 at opacity 128 gives 100. The opacity must not exceed 255,
  // which ReadProperties sees to, or the alpha would spill out of its byte.
  return ((argb >> 24) * opacity + 127) / 255 << 24 | (argb & 0xFFFFFF);
}

static void DrawLayer(VYR_Surface *layer, const Properties &properties, VYR_Surface *surface) {
  const int64_t left = properties.x, top = properties.y;
  // The columns of the layer that fall on the surface. A layer 50 wide at -10 on a surface 30 wide
  // gives 10 to 39, drawn at 0 to 29. In 64 bits neither the negation nor the sums can overflow
  // for any offset in the file.
  const int64_t first = std::max<int64_t>(-left, 0), last = std::min<int64_t>(layer->w, surface->w - left);
  for (int64_t y = std::max<int64_t>(-top, 0); y < std::min<int64_t>(layer->h, surface->h - top); ++y) {
    auto *from = reinterpret_cast<const uint32_t *>(RowOf(layer, int(y)));
    auto *to = reinterpret_cast<uint32_t *>(RowOf(surface, int(y + top)));
    for (int64_t x = first; x < last; ++x) to[x + left] = Over(Fade(from[x], properties.opacity), to[x + left]);
  }
}

static void Wash(VYR_Surface *surface, uint32_t argb) {
  for (int y = 0; y < surface->h; ++y) {
    auto *row = reinterpret_cast<uint32_t *>(RowOf(surface, y));
    for (int x = 0; x < surface->w; ++x) row[x] = Over(argb, row[x]);
  }
}

// ---- Tiles

static bool UnpackRaw(File &file, const Tile &tile, uint8_t *to) {
  const uint8_t *bytes = file.Take(tile.Size());
  if (!bytes) return VYR_SetError("Gimp image invalid tile offsets");
  memcpy(to, bytes, tile.Size());
  return true;
}

// The bytes of one channel after those of the other, in runs of equal and of different ones. What is missing stays 0.
static void UnpackRuns(File &file, const Tile &tile, uint8_t *to) {
  for (int channel = 0; channel < tile.bytes; ++channel) {
    // i steps over whole pixels, so the separate channels end up interleaved as in a raw tile.
    // Stopping at a failure matters, as a truncated file would otherwise go on giving zeros.
    for (int i = channel, end = int(tile.Size()); i < end && !file.Failed();) {
      int code = file.Get8();
      // Codes below 128 repeat one value, the others are followed by a value for each pixel: 4
      // means five equal ones, 254 two different ones. 127 and 128 have their count in the next
      // two bytes, so 127, 1, 44 is a run of 300.
      int count = code < 127 ? code + 1 : code > 128 ? 256 - code : file.Get8() << 8;
      if (code == 127 || code == 128) count |= file.Get8();
      // Read after the long count, which comes before it in the file.
      int value = code < 128 ? file.Get8() : 0;
      // A run that is longer than the rest of the channel is cut off there, so nothing is written
      // behind the tile.
      for (; count && i < end && !file.Failed(); --count, i += tile.bytes) {
        to[i] = uint8_t(code < 128 ? value : file.Get8());
      }
    }
  }
}

static uint32_t ToARGB(const Image &image, const uint8_t *pixel, int bytes) {
  // An even number of bytes ends with alpha: grey or index has 1 or 2, RGB 3 or 4. Odd ones are
  // opaque.
  const uint32_t alpha = bytes % 2 ? 0xFF000000 : uint32_t(pixel[bytes - 1]) << 24;
  if (bytes > 2) return alpha | uint32_t(pixel[0] << 16 | pixel[1] << 8 | pixel[2]);
  // The factor copies the grey into all three channels: 0x80 becomes 0x808080.
  if (image.base_type == kGray) return alpha | pixel[0] * 0x010101u;
  return pixel[0] < image.color_count ? alpha | image.colors[pixel[0]] : 0;
}

static bool ReadTile(Image &image, uint64_t place, const Tile &tile, VYR_Surface *layer) {
  // Zeroed because UnpackRuns reports no error: a tile cut short keeps zeros for what is missing,
  // while a raw one fails.
  uint8_t pixels[kTileSide * kTileSide * 4] = {};
  if (!image.file.MoveTo(place)) return VYR_SetError("Gimp image invalid tile offsets");
  if (image.compression)
    UnpackRuns(image.file, tile, pixels);
  else if (!UnpackRaw(image.file, tile, pixels))
    return false;
  const uint8_t *pixel = pixels;
  for (int y = 0; y < tile.height; ++y) {
    auto *row = reinterpret_cast<uint32_t *>(RowOf(layer, tile.y + y)) + tile.x;
    for (int x = 0; x < tile.width; ++x, pixel += tile.bytes) row[x] = ToARGB(image, pixel, tile.bytes);
  }
  return true;
}

// ---- Layers and channels

// Only the first level has the full size. False with an error.
static bool ReadLayerPixels(Image &image, uint64_t place, VYR_Surface *layer) {
  File &file = image.file;
  file.MoveTo(place);
  uint32_t width = file.Get32(), height = file.Get32(), bytes = file.Get32();
  uint64_t level = file.GetPointer();
  if (file.Failed() || width > kLongestSide || height > kLongestSide) {
    return VYR_SetError("Failed to read XCF image hierarchy");
  }
  // The tile buffer has room for four bytes a pixel, so this limit has to come before any tile is
  // read.
  if (bytes < 1 || bytes > 4) return VYR_SetError("Unknown Gimp image bpp (%u)", bytes);
  // One or two bytes are grey or an index, so they have a meaning only in those two kinds of
  // image. Three and four are taken as RGB in any.
  if (bytes < 3 && image.base_type != kGray && image.base_type != kIndexed) {
    return VYR_SetError(bytes == 1 ? "Unknown Gimp image type (%u)\n" : "Unknown Gimp image type (%u)",
                        image.base_type);
  }
  file.MoveTo(level);
  width = file.Get32(), height = file.Get32();
  if (width > kLongestSide || height > kLongestSide) {
    return VYR_SetError("Gimp level too large (%ux%u)", width, height);
  }
  // Tiles are written straight into the layer's surface, so the level must have exactly its size.
  // The casts come after the limit above.
  if (file.Failed() || int(width) != layer->w || int(height) != layer->h)
    return VYR_SetError("Gimp image invalid tile");
  // Kept apart from the file's own place, which each ReadTile moves to the tile's data.
  uint64_t next_pointer = file.Place();
  for (int y = 0; y < layer->h; y += kTileSide) {
    for (int x = 0; x < layer->w; x += kTileSide, next_pointer += file.PointerSize()) {
      file.MoveTo(next_pointer);
      uint64_t pointer = file.GetPointer();
      if (!pointer || file.Failed()) return VYR_SetError("Gimp image invalid tile offsets");
      // Tiles at the right and lower edges are smaller: a layer 100 wide has tiles of 64 and 36.
      Tile tile = {x, y, std::min(kTileSide, layer->w - x), std::min(kTileSide, layer->h - y), int(bytes)};
      if (!ReadTile(image, pointer, tile, layer)) return false;
    }
  }
  return true;
}

// So a small file can't name the same large layer again and again.
static bool TakeTiles(Image &image, uint32_t width, uint32_t height) {
  // Rounds up, so 100x65 takes 2 * 2 = 4 tiles. Callers have checked the sides against
  // kLongestSide, so the additions can't wrap.
  size_t tiles = size_t((width + kTileSide - 1) / kTileSide) * ((height + kTileSide - 1) / kTileSide);
  if (tiles > image.tiles_left) return VYR_SetError("Gimp image invalid tile offsets");
  image.tiles_left -= tiles;
  return true;
}

// A layer that can't be read is left out; false with an error when the whole picture can't be.
static bool ReadLayer(Image &image, uint64_t place) {
  File &file = image.file;
  file.MoveTo(place);
  uint32_t width = file.Get32(), height = file.Get32();
  file.Get32();             // the type
  file.Take(file.Get32());  // the name
  if (width > kLongestSide || height > kLongestSide) {
    VYR_SetError("Gimp layer too large (%ux%u)", width, height);
    // True in spite of the error: the other layers are still drawn.
    return true;
  }
  Properties properties;
  properties.visible = true;
  if (file.Failed() || !ReadProperties(image, &properties)) return true;
  uint64_t hierarchy = file.GetPointer();
  // Hidden and empty layers are dropped before they cost tiles or memory.
  if (file.Failed() || !properties.visible || !width || !height) return true;
  if (!TakeTiles(image, width, height)) return false;
  OwnedSurface layer(VYR_CreateSurface(int(width), int(height), VYR_PIXELFORMAT_ARGB8888));
  if (!layer) return VYR_SetOutOfMemoryError();
  if (!ReadLayerPixels(image, hierarchy, layer.Get())) return false;
  // Drawn at once, and the layer's surface is freed on return, so only one is held at a time.
  DrawLayer(layer.Get(), properties, image.surface);
  return true;
}

static bool ReadChannel(Image &image, uint64_t place) {
  File &file = image.file;
  if (!file.MoveTo(place)) return VYR_SetError("invalid channel offset");
  uint32_t width = file.Get32(), height = file.Get32();
  file.Take(file.Get32());
  if (width > kLongestSide || height > kLongestSide) {
    VYR_SetError("Gimp channel too large (%ux%u)", width, height);
    return true;
  }
  Properties properties;
  properties.visible = false;
  // The selection is a channel as well, but no part of the picture.
  if (file.Failed() || !ReadProperties(image, &properties) || !properties.visible || properties.selection) return true;
  // A wash touches every pixel of the picture, so it costs as many tiles as a layer of that size.
  if (!TakeTiles(image, uint32_t(image.surface->w), uint32_t(image.surface->h))) return false;
  const uint8_t *color = properties.color;
  uint32_t rgb = uint32_t(color[0] << 16 | color[1] << 8 | color[2]);
  // The weights add up to 1000, so white stays 255; pure red becomes 255 * 299 / 1000 = 76 in all
  // three channels.
  if (image.base_type == kGray) rgb = (color[0] * 299u + color[1] * 587u + color[2] * 114u) / 1000 * 0x010101;
  Wash(image.surface, properties.opacity << 24 | (image.base_type > kIndexed ? 0 : rgb));
  return true;
}

// A list of pointers ends with 0. Where the next one begins; 0 with an error.
static size_t FindListEnd(File &file, size_t *count) {
  // Running off the end also stops the loop, since pointers then read as 0; Failed() tells the two
  // apart.
  for (*count = 0; file.GetPointer(); ++*count) {
  }
  return file.Failed() ? (VYR_SetError("Couldn't read header"), 0) : file.Place();
}
static uint64_t PointerAt(File &file, size_t list, size_t index) {
  file.MoveTo(list + index * file.PointerSize());
  return file.GetPointer();
}

static bool Load(Image &image, OwnedSurface &surface) {
  File &file = image.file;
  image.properties_left = file.Left() / 8;
  const uint8_t *start = file.Take(14);
  int version = 0;
  // "v011" gives 11. Anything without a v and three digits counts as version 0.
  if (start && start[9] == 'v' && IsDigit(start[10]) && IsDigit(start[11]) && IsDigit(start[12])) {
    version = (start[10] - '0') * 100 + (start[11] - '0') * 10 + start[12] - '0';
  }
  uint32_t width = file.Get32(), height = file.Get32();
  image.base_type = file.Get32();
  const uint32_t precision = version > 3 ? file.Get32() : 0;
  // Failed() goes first, because start is null when the 14 bytes were not there.
  if (file.Failed() || memcmp(start, "gimp xcf ", 9)) return VYR_SetError("Couldn't read header");
  if (width > kLongestSide || height > kLongestSide) {
    return VYR_SetError("Gimp image too large (%ux%u)", width, height);
  }
  // Version 4 counts from 8 bits on; later ones say 100 and a bit for that, 200 for 16 bits, and so on.
  if (precision >= (version == 4 ? 1 : 200)) return VYR_SetError("Unsupported Gimp precision (%u)", precision);
  Properties properties;
  if (!ReadProperties(image, &properties)) return false;
  if (properties.compression > 1) return VYR_SetError("Unsupported compression");
  image.compression = properties.compression;
  // Must be set before any pointer is read and before PointerSize() is used in the next line.
  file.wide_pointers = version > 10;
  // Each tile needs a pointer, so there can't be more tiles than pointers in the rest of the file.
  image.tiles_left = file.Left() / file.PointerSize();

  // A full tile has 4096 pixels and its pointer at least four bytes, which makes 1024 pixels a
  // byte.
  if (double(width) * height > double(file.Left()) * 1024 + 4 * kSparePixels) {  // a tile takes some bytes
    return VYR_SetError("Gimp image too large (%ux%u)", width, height);
  }
  surface.Reset(VYR_CreateSurface(int(width), int(height), VYR_PIXELFORMAT_ARGB8888));
  if (!surface) return VYR_SetOutOfMemoryError();
  image.surface = surface.Get();
  size_t layers = file.Place(), layer_count, channel_count;
  // The channel list begins right where the layer list ends, so one result serves as both.
  size_t channels = FindListEnd(file, &layer_count);
  if (!channels || !FindListEnd(file, &channel_count)) return false;
  while (layer_count--)  // the lowest comes last
    if (!ReadLayer(image, PointerAt(file, layers, layer_count))) return false;
  // After all layers, since a channel's colour lies over the whole picture.
  for (size_t i = 0; i < channel_count; ++i)
    if (!ReadChannel(image, PointerAt(file, channels, i))) return false;
  return true;
}

VYR_Surface *IMG_LoadXCFFromStream(VYR_IOStream *source) {
  return LoadPicture(source, [source](BlockReader &, OwnedSurface &surface) {
    size_t size = 0;
    OwnedMemory<uint8_t> bytes(static_cast<uint8_t *>(VYR_LoadFileFromStream(source, &size, false)));
    Image image = {.file = File(bytes.Get(), size)};
    // bytes is tested before Load, which would otherwise work on a null file. It also outlives
    // image, whose File only points into it.
    return bytes && Load(image, surface);
  });
}
const ImageFormat kXCFFormat = {"XCF", IMG_IsXCF, IMG_LoadXCFFromStream};
