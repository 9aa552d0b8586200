// ICO and CUR, icons and mouse pointers of several sizes. Any thread; a stream belongs to one at a time.
#include <vyr3/properties.h>

#include <cmath>

#include "base/list.h"
#include "format.h"
#include "picture.h"

constexpr char kHotSpotX[] = "VYR.surface.hotspot.x", kHotSpotY[] = "VYR.surface.hotspot.y";
constexpr uint32_t kBitmapStart = 40, kPNGStart = 0x474E5089;
constexpr size_t kHeaderSize = 6, kEntrySize = 16;
constexpr int64_t kMostPixels = 1 << 26;  // of all images together

namespace {
enum Kind { kIcon = 1, kCursor = 2 };

struct BitmapHeader {
  uint32_t size, width, height, bits, compression, colors_used;
  int Colors() const { return bits > 8 ? 256 : colors_used ? int(colors_used) : 1 << bits; }
};

// One image, as far as the search for the best of each size must know it.
struct Candidate {
  int64_t place, end;  // what the directory says; some programs write no end
  int width, height, colors;
  int hot_x, hot_y;
};

struct Images {
  List<VYR_Surface *> list;
  ~Images() {
    for (VYR_Surface *image : list) VYR_DestroySurface(image);
  }
};
}  // namespace

static bool Is(VYR_IOStream *source, Kind kind) {
  return NextBytesAre<kHeaderSize>(source, [kind](const uint8_t *header) {
    return !ReadU16LE(header) && ReadU16LE(header + 2) == kind && ReadU16LE(header + 4);
  });
}
bool IMG_IsICO(VYR_IOStream *source) { return Is(source, kIcon); }
bool IMG_IsCUR(VYR_IOStream *source) { return Is(source, kCursor); }

// ---- Bitmaps

static BitmapHeader ReadBitmapHeader(BlockReader &in) {
  BitmapHeader header;
  header.size = in.Get32LE();
  header.width = in.Get32LE();
  header.height = in.Get32LE();
  in.Get16LE();  // the planes
  header.bits = in.Get16LE();
  header.compression = in.Get32LE();
  in.Skip(12);  // the size of the image, and the resolution
  header.colors_used = in.Get32LE();
  in.Get32LE();
  return header;
}

static void ReadRow(BlockReader &in, uint32_t bits, const uint32_t *colors, uint32_t *row, int width) {
  int bytes = 0;
  for (int x = 0, byte = 0; x < width; ++x) {
    if (bits >= 24) {
      uint32_t low = in.Get16LE();
      const uint32_t red = in.Get8(), alpha = bits == 32 ? in.Get8() : 255;
      row[x] = low | red << 16 | alpha << 24;
      bytes += int(bits) / 8;
      continue;
    }
    if (x * int(bits) % 8 == 0) byte = in.Get8(), ++bytes;
    row[x] = colors[byte >> (8 - bits)];
    byte = byte << bits & 255;
  }
  while (bytes++ % 4) in.Get8();
}

static bool LoadBitmap(VYR_IOStream *source, BlockReader &in, int64_t end, OwnedSurface &surface) {
  const BitmapHeader header = ReadBitmapHeader(in);
  const uint32_t bits = header.bits;
  if (in.Failed()) return VYR_SetError("Unexpected end of data");
  if (header.compression) return VYR_SetError("Compressed ICO files not supported");
  if (bits != 1 && bits != 4 && bits != 8 && bits != 24 && bits != 32) {
    return VYR_SetError("ICO file with unsupported bit count");
  }
  const int width = int(header.width), height = int(header.height >> 1);
  if (header.width >= 0x1000000 || header.height >= 0x1000000 || !width || !height ||
      !CanHold(source, double(width) * height, 8.0 / bits)) {
    return VYR_SetError("Unsupported or invalid ICO dimensions");
  }
  if (bits <= 8 && header.colors_used > 256) return VYR_SetError("Unsupported or incorrect biClrUsed field");
  surface.Reset(VYR_CreateSurface(width, height, VYR_PIXELFORMAT_ARGB8888));
  if (!surface) return false;

  uint32_t colors[256] = {};
  for (int i = 0; bits <= 8 && i < header.Colors(); ++i) {
    colors[i] = in.Get32LE();
    if (colors[i] >> 24 == 0) colors[i] |= 0xFF000000;
  }
  auto row = [&surface](int y) { return reinterpret_cast<uint32_t *>(RowOf(surface.Get(), y)); };
  for (int y = height; y-- && !in.Failed();) ReadRow(in, bits, colors, row(y), width);
  if (bits == 32) ShowInvisible(surface.Get());
  // Many web sites have icons without a mask: what follows is another image, or nothing.
  const int64_t place = in.Place(), mask_size = int64_t(width + 31) / 32 * 4 * height;
  if (!in.Failed() && place <= end && end - place < mask_size) return true;
  // Then a bit for each pixel: 1 takes it away. Many programs set it for soft edges, too, which are meant to be seen.
  auto soft = [bits](uint32_t pixel) { return bits == 32 && pixel >> 24 > 0 && pixel >> 24 < 255; };
  for (int y = height; y-- && !in.Failed();) {
    for (int x = 0, byte = 0; x < (width + 31) / 32 * 32; ++x, byte <<= 1) {
      if (x % 8 == 0) byte = in.Get8();
      if (x < width && byte & 128 && !soft(row(y)[x])) row(y)[x] = 0;
    }
  }
  return !in.Failed() || VYR_SetError("Unexpected end of data");
}

// ---- Files

// What the image at a place looks like. False when it can't be used.
static bool Examine(BlockReader &in, Candidate *candidate) {
  if (!in.MoveTo(candidate->place)) return false;
  uint32_t start = in.Get32LE();
  if (start == kPNGStart) {
    in.Skip(12);
    candidate->width = int(in.Get32BE());
    candidate->height = int(in.Get32BE());
    candidate->colors = 256;
    return !in.Failed() && candidate->width >= 0 && candidate->height >= 0;
  }
  if (start != kBitmapStart) return VYR_SetError("Unsupported ICO bitmap format");
  if (!in.MoveTo(candidate->place)) return false;
  BitmapHeader header = ReadBitmapHeader(in);
  candidate->width = int(header.width);
  candidate->height = int(header.height) >> 1;
  candidate->colors = header.Colors();
  return !in.Failed();
}

// Of each size, the image with the most colours.
static void AddCandidate(const Candidate &candidate, List<Candidate> &candidates) {
  for (Candidate &other : candidates) {
    if (other.width != candidate.width || other.height != candidate.height) continue;
    if (candidate.colors > other.colors) other = candidate;
    return;
  }
  candidates.Push(candidate);
}

static bool FindCandidates(VYR_IOStream *source, Kind kind, List<Candidate> &candidates) {
  uint8_t header[kHeaderSize];
  const int64_t start = VYR_TellIO(source);
  if (ReadUpTo(source, header, kHeaderSize) != kHeaderSize || ReadU16LE(header) || ReadU16LE(header + 2) != kind ||
      !ReadU16LE(header + 4)) {
    return VYR_SetError("File is not a Windows %s file", kind == kIcon ? "ICO" : "CUR");
  }
  const size_t size = ReadU16LE(header + 4) * kEntrySize;
  OwnedMemory<uint8_t> directory(static_cast<uint8_t *>(VYR_AllocateMemory(size)));
  if (!directory || !ReadAll(source, directory.Get(), size)) return false;
  double pixels = 0;
  for (size_t i = 0; i < size; i += kEntrySize) {
    BlockReader in(source);
    const uint8_t *entry = &directory[i];
    Candidate candidate = {start + ReadU32LE(entry + 12)};
    candidate.end = candidate.place + ReadU32LE(entry + 8);
    if (kind == kCursor) candidate.hot_x = ReadU16LE(entry + 4), candidate.hot_y = ReadU16LE(entry + 6);
    if (Examine(in, &candidate)) AddCandidate(candidate, candidates);
  }
  for (const Candidate &candidate : candidates) pixels += std::abs(double(candidate.width) * candidate.height);
  if (pixels > kMostPixels) return VYR_SetError("Unsupported or invalid ICO dimensions");
  if (candidates.Failed()) return false;
  return !candidates.Empty() || VYR_SetError("Couldn't find any valid icons");
}

static VYR_Surface *LoadImage(VYR_IOStream *source, const Candidate &candidate) {
  BlockReader in(source);
  if (!in.MoveTo(candidate.place)) return nullptr;
  const bool bitmap = in.Get32LE() == kBitmapStart;
  if (!in.MoveTo(candidate.place)) return nullptr;
  OwnedSurface surface;
  if (!bitmap) return IMG_LoadPNGFromStream(source);
  return LoadBitmap(source, in, candidate.end, surface) ? surface.Take() : nullptr;
}

// The first image, or the last one of the size that pointers have, carries the others.
static bool Load(VYR_IOStream *source, Kind kind, OwnedSurface &surface) {
  List<Candidate> candidates;
  Images images;
  if (!FindCandidates(source, kind, candidates) || !images.list.Reserve(candidates.Count())) return false;
  VYR_Surface *first = nullptr;
  for (const Candidate &candidate : candidates) {
    VYR_Surface *image = LoadImage(source, candidate);
    if (!image) return false;
    images.list.Push(image);
    if (!first || (kind == kCursor && image->w == 32 && image->h == 32)) first = image;
    if (kind == kIcon) continue;
    VYR_PropertiesID properties = VYR_GetSurfaceProperties(image);
    if (!VYR_SetNumberProperty(properties, kHotSpotX, candidate.hot_x) ||
        !VYR_SetNumberProperty(properties, kHotSpotY, candidate.hot_y)) {
      return false;
    }
  }
  for (VYR_Surface *image : images.list)
    if (image != first && !VYR_AddSurfaceAlternateImage(first, image)) return false;
  ++first->refcount;
  surface.Reset(first);
  return true;
}

static VYR_Surface *Load(VYR_IOStream *source, Kind kind) {
  return LoadPicture(source,
                     [source, kind](BlockReader &, OwnedSurface &surface) { return Load(source, kind, surface); });
}
VYR_Surface *IMG_LoadICOFromStream(VYR_IOStream *source) { return Load(source, kIcon); }
VYR_Surface *IMG_LoadCURFromStream(VYR_IOStream *source) { return Load(source, kCursor); }

// ---- Writing

static bool Write(VYR_IOStream *destination, const void *bytes, size_t size) {
  return VYR_WriteIO(destination, bytes, size) == size;
}

// Writes an image as a PNG file with an even size, and fills in its entry of the directory.
static bool WriteImage(VYR_Surface *image, Kind kind, int64_t start, VYR_IOStream *destination, uint8_t *entry) {
  const int64_t place = VYR_TellIO(destination);
  if (place < 0 || !IMG_SavePNGToStream(image, destination, false)) return false;
  int64_t end = VYR_TellIO(destination);
  if (end % 2 && !Write(destination, "", 1)) return false;
  end += end % 2;
  if (end - start > UINT32_MAX) return VYR_SetError("The images are too large for an icon");
  entry[0] = uint8_t(image->w > 255 ? 0 : image->w);
  entry[1] = uint8_t(image->h > 255 ? 0 : image->h);
  if (kind == kCursor) {
    VYR_PropertiesID properties = VYR_GetSurfaceProperties(image);
    if (!properties) return false;
    WriteU16LE(entry + 4, uint16_t(VYR_GetNumberProperty(properties, kHotSpotX, 0)));
    WriteU16LE(entry + 6, uint16_t(VYR_GetNumberProperty(properties, kHotSpotY, 0)));
  }
  WriteU32LE(entry + 8, uint32_t(end - place));
  WriteU32LE(entry + 12, uint32_t(place - start));
  return true;
}

static bool WriteImages(VYR_Surface **images, int count, Kind kind, int64_t start, VYR_IOStream *destination) {
  const size_t size = kHeaderSize + size_t(count) * kEntrySize;
  OwnedMemory<uint8_t> directory(static_cast<uint8_t *>(VYR_AllocateZeroedMemory(size, 1)));
  if (!directory) return false;
  WriteU16LE(&directory[2], kind);
  WriteU16LE(&directory[4], uint16_t(count));
  if (!Write(destination, directory.Get(), size)) return false;  // its place; the entries follow
  for (int i = 0; i < count; ++i) {
    if (!WriteImage(images[i], kind, start, destination, &directory[kHeaderSize + size_t(i) * kEntrySize]))
      return false;
  }
  const int64_t end = VYR_TellIO(destination);
  return VYR_SeekIO(destination, start, VYR_IO_SEEK_START) == start && Write(destination, directory.Get(), size) &&
         VYR_SeekIO(destination, end, VYR_IO_SEEK_START) == end;
}

template <Kind kind>
static bool Save(VYR_Surface *surface, VYR_IOStream *destination) {
  if (!destination) return InvalidParameter("dst");
  const int64_t start = VYR_TellIO(destination);
  if (start < 0) return VYR_SetError("Can't seek in this data source");
  int count = 0;
  OwnedMemory<VYR_Surface *> images(VYR_GetSurfaceImages(surface, &count));
  if (!images) return false;
  if (count > 0xFFFF) return VYR_SetError("There are too many images for an icon");
  int64_t pixels = 0;
  for (int i = 0; i < count; ++i) pixels += int64_t(images[i]->w) * images[i]->h;
  if (pixels > kMostPixels) return VYR_SetError("The images are too large for an icon");
  if (WriteImages(images.Get(), count, kind, start, destination)) return true;
  ReturnTo(destination, start);
  return false;
}

const ImageFormat kICOFormat = {"ICO", IMG_IsICO, IMG_LoadICOFromStream, Save<kIcon>};
const ImageFormat kCURFormat = {"CUR", IMG_IsCUR, IMG_LoadCURFromStream, Save<kCursor>};

bool IMG_SaveICO(VYR_Surface *surface, const char *file) { return SaveToFile(surface, file, kICOFormat); }
bool IMG_SaveICOToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio) {
  return SaveToStream(surface, destination, closeio, kICOFormat);
}
bool IMG_SaveCUR(VYR_Surface *surface, const char *file) { return SaveToFile(surface, file, kCURFormat); }
bool IMG_SaveCURToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio) {
  return SaveToStream(surface, destination, closeio, kCURFormat);
}
