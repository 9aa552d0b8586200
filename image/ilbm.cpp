// IFF pictures, for reading: planes of bits (ILBM) or bytes (PBM). Any thread; a stream belongs to one at a time.
#include <algorithm>

#include "format.h"
#include "picture.h"

static constexpr uint32_t Name(const char (&name)[5]) {
  return uint32_t(name[0]) << 24 | uint32_t(name[1]) << 16 | uint32_t(name[2]) << 8 | uint32_t(name[3]);
}

namespace {
enum Masking { kMaskPlane = 1, kTransparentColor = 2 };
enum ViewMode { kHalfBrite = 0x80, kHoldAndModify = 0x800 };

struct Picture {
  bool chunky;  // a byte a pixel
  int width, height, planes, masking;
  bool packed;
  uint32_t transparent, view;
  uint8_t colors[256][3];
  int color_count;

  bool HAM() const { return view & kHoldAndModify; }
  bool Indexed() const { return !HAM() && (chunky || planes <= 8); }
  int PaddedWidth() const { return (width + 15) & ~15; }
  int PlanesRead() const { return (chunky ? 1 : planes) + (masking & kMaskPlane); }
  size_t PlaneSize() const { return size_t(chunky ? (width + 1) & ~1 : PaddedWidth() / 8); }
};
}  // namespace

bool IMG_IsLBM(VYR_IOStream *source) {
  return NextBytesAre<12>(source, [](const uint8_t *start) {
    return !memcmp(start, "FORM", 4) && (!memcmp(start + 8, "ILBM", 4) || !memcmp(start + 8, "PBM ", 4));
  });
}

static void ReadBitmapHeader(BlockReader &in, Picture *picture) {
  picture->width = in.Get16BE();
  picture->height = in.Get16BE();
  in.Get32BE();  // the position
  picture->planes = in.Get8();
  picture->masking = in.Get8();
  picture->packed = in.Get8() == 1;
  in.Get8();
  picture->transparent = in.Get16BE();
  in.Skip(6);  // the aspect, and the page
}

// Reads the chunks before the pixels.
static bool ReadChunks(BlockReader &in, Picture *picture) {
  for (;;) {
    const uint32_t name = in.Get32BE();
    if (in.Failed()) return VYR_SetError("error reading IFF chunk");
    const uint32_t size = in.Get32BE();
    if (in.Failed()) return VYR_SetError("error reading IFF chunk size");
    if (name == Name("BODY")) return true;
    uint32_t read = 0;
    if (name == Name("BMHD")) {
      ReadBitmapHeader(in, picture);
      if (in.Failed()) return VYR_SetError("error reading BMHD chunk");
      read = 20;
    } else if (name == Name("CMAP")) {
      if (size > sizeof picture->colors) return VYR_SetError("colormap size is too large");
      if (in.Read(picture->colors, size) != size) return VYR_SetError("error reading CMAP chunk");
      picture->color_count = int(size / 3);
      read = size;
    } else if (name == Name("CAMG")) {
      picture->view |= in.Get32BE();
      if (in.Failed()) return VYR_SetError("error reading CAMG chunk");
      read = 4;
    }
    uint64_t padded = uint64_t(size) + (size & 1);
    if (padded > read) in.Skip(size_t(padded - read));
  }
}

static bool CheckPlanes(const Picture &picture) {
  const int planes = picture.planes;
  if (picture.chunky) return true;
  if (planes > 8 && planes != 24) return VYR_SetError("LBM: invalid number of bitplanes (%u)", unsigned(planes));
  if (picture.HAM() && planes != 6 && planes != 8) return VYR_SetError("invalid number of bitplanes for HAM");
  return planes > 0 || VYR_SetError("LBM: invalid number of bitplanes (%u)", 0u);
}

static VYR_Color ColorOf(const Picture &picture, int index) {
  const uint8_t *color = picture.colors[index];
  return {color[0], color[1], color[2], 255};
}

// Colours that the file lacks repeat those that it has. So a mask plane, which lies above the others in a pixel,
// doesn't change what the pixel looks like.
static bool SetPalette(const Picture &picture, VYR_Surface *surface) {
  VYR_Color colors[256];
  const int planes = picture.chunky ? 8 : std::min(picture.PlanesRead(), 8);
  const int own = picture.chunky ? 256 : 1 << picture.planes;
  int known = picture.color_count;
  for (int i = 0; i < known; ++i) colors[i] = ColorOf(picture, i);
  if (!known) {  // a picture in greys
    for (; known < own; ++known) colors[known].r = colors[known].g = colors[known].b = uint8_t(known * 255 / (own - 1));
    for (auto &color : colors) color.a = 255;
  }
  if (picture.planes == 6 && (picture.view & kHalfBrite || known <= 32)) {
    for (int i = 0; i < 32; ++i) {
      VYR_Color full = colors[i] = colors[i % known];
      colors[i + 32] = {uint8_t(full.r / 2), uint8_t(full.g / 2), uint8_t(full.b / 2), 255};
    }
    known = 64;
  }
  for (int i = known; i < own; ++i) colors[i] = colors[i % known];
  for (int i = own; i < 1 << planes; ++i) colors[i] = colors[i % own];
  return SetColors(surface, colors, 1 << planes);
}

// Packed planes end with the row. 128 means nothing.
static bool ReadPlane(BlockReader &in, bool packed, uint8_t *to, size_t size) {
  if (!packed) return in.Read(to, size) == size;
  while (size) {
    int control = in.Get8();
    if (control == 128 && !in.Failed()) continue;
    size_t count = size_t(control < 128 ? control + 1 : 257 - control);
    if (count > size || in.Failed()) return false;
    control < 128 ? void(in.Read(to, count)) : void(memset(to, in.Get8(), count));
    to += count;
    size -= count;
  }
  return !in.Failed();
}

// Adds a plane's bits to the pixels: each byte of it spreads over eight of theirs.
static void AddPlane(const uint8_t *plane, size_t size, int bit, uint8_t *pixels) {
  for (size_t i = 0; i < size; ++i, pixels += 8)
    for (int x = 0; x < 8; ++x) pixels[x] |= uint8_t((plane[i] >> (7 - x) & 1) << bit);
}

// Each pixel is a colour of the palette, or the one to its left with one part changed.
static void HoldAndModify(const Picture &picture, const uint8_t *pixels, uint8_t *row) {
  const int bits = (picture.chunky ? 8 : picture.planes) - 2, most = (1 << bits) - 1;
  static constexpr uint8_t kPart[] = {0, 2, 0, 1};
  uint8_t color[3] = {};
  for (int x = 0; x < picture.PaddedWidth(); ++x, row += 3) {
    int data = pixels[x] & most, control = pixels[x] >> bits & 3;
    control ? void(color[kPart[control]] = uint8_t(data * 255 / most)) : void(memcpy(color, picture.colors[data], 3));
    memcpy(row, color, 3);
  }
}

static bool ReadBody(BlockReader &in, const Picture &picture, VYR_Surface *surface) {
  const size_t size = picture.PlaneSize(), padded = size_t(picture.PaddedWidth());
  const int planes = picture.PlanesRead();
  OwnedMemory<uint8_t> buffer(static_cast<uint8_t *>(VYR_AllocateMemory(size * size_t(planes) + 3 * padded)));
  if (!buffer) return VYR_SetError("not enough memory for temporary buffer");
  uint8_t *const pixels = &buffer[size * size_t(planes)];  // three parts of eight planes at most
  for (int y = 0; y < picture.height; ++y) {
    for (int plane = 0; plane < planes; ++plane) {
      if (!ReadPlane(in, picture.packed, &buffer[size_t(plane) * size], size)) {
        return VYR_SetError("error reading BODY chunk");
      }
    }
    uint8_t *row = RowOf(surface, y);
    memset(pixels, 0, 3 * padded);
    if (picture.chunky) memcpy(pixels, buffer.Get(), size);
    for (int plane = 0; !picture.chunky && plane < std::min(planes, 24); ++plane) {
      if (planes < 24 && plane == 8) break;
      AddPlane(&buffer[size_t(plane) * size], size, plane % 8, pixels + size_t(plane / 8) * padded);
    }
    if (picture.HAM())
      HoldAndModify(picture, pixels, row);
    else if (picture.Indexed())
      memcpy(row, pixels, padded);
    else
      for (size_t x = 0; x < padded; ++x)
        row[3 * x] = pixels[x], row[3 * x + 1] = pixels[padded + x], row[3 * x + 2] = pixels[2 * padded + x];
  }
  return true;
}

static bool Load(VYR_IOStream *source, BlockReader &in, OwnedSurface &surface) {
  const uint32_t form = in.Get32BE();
  if (in.Failed()) return VYR_SetError("error reading IFF chunk");
  in.Get32BE();
  if (in.Failed()) return VYR_SetError("error reading IFF chunk size");
  if (form != Name("FORM")) return VYR_SetError("not a IFF file");
  Picture picture = {};
  const uint32_t kind = in.Get32BE();
  picture.chunky = kind == Name("PBM ");
  if (!picture.chunky && kind != Name("ILBM")) return VYR_SetError("not a IFF picture");
  if (!ReadChunks(in, &picture) || !CheckPlanes(picture)) return false;

  double bytes = double(picture.PlaneSize()) * picture.PlanesRead() * picture.height;
  if (!CanHold(source, bytes, picture.packed ? 129 / 2.0 : 1)) return VYR_SetError("error reading BODY chunk");
  surface.Reset(VYR_CreateSurface(picture.PaddedWidth(), picture.height,
                                  picture.Indexed() ? VYR_PIXELFORMAT_INDEX8 : VYR_PIXELFORMAT_RGB24));
  if (!surface || (picture.Indexed() && !SetPalette(picture, surface.Get()))) return false;
  if (picture.masking & kTransparentColor && picture.Indexed())
    VYR_SetSurfaceColorKey(surface.Get(), true, picture.transparent);
  return !picture.width || ReadBody(in, picture, surface.Get());
}

VYR_Surface *IMG_LoadLBMFromStream(VYR_IOStream *source) {
  return LoadPicture(source, [source](BlockReader &in, OwnedSurface &surface) { return Load(source, in, surface); });
}
const ImageFormat kLBMFormat = {"LBM", IMG_IsLBM, IMG_LoadLBMFromStream};
