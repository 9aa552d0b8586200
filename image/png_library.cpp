// PNG files through png.library. Its errors jump: all that a call holds lies in a record that its caller releases, and
// the functions that drive the library have no variables with destructors.
#include "png_library.h"

#include <vyr3/memory.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "base/bytes.h"
#include "base/errors.h"
#include "base/pixel_format.h"
#include "base/stream.h"
#include "base/surface.h"
#include "codecs.h"
#include "format.h"

// Reads and writes PNG pictures by driving png.library. Loading checks the chunks and the
// signature, sets up the library, settles which layout the pixels will come out in, makes a
// surface to match and has the rows written straight into it. Saving goes the other way: Prepare
// finds a layout that PNG knows, and WritePicture hands over header, colours and rows. A Loader or
// Saver holds the handles and the row list, so that an error that jumps back to setjmp leaves
// nothing behind.
constexpr char kInterface[] = "1.2.59";
enum PngColorType { kGray = 0, kRGB = 2, kPalette = 3, kGrayAlpha = 4, kRGBA = 6 };

namespace {

// What both directions have in common.
struct Transfer {
  const PngFunctions &call;
  VYR_IOStream *stream;
  PngStruct *png = nullptr;
  PngInfo *info = nullptr;
  // Just the list is owned: its entries point into the pixels of surface and go stale when that is
  // replaced.
  uint8_t **rows = nullptr;
  VYR_Surface *surface = nullptr;

  ~Transfer() { VYR_FreeMemory(rows); }
  // Needs surface to be set, and in its final layout.
  bool ListRows() {
    rows = static_cast<uint8_t **>(VYR_AllocateMemory(size_t(surface->h) * sizeof *rows));
    if (!rows) return VYR_SetError("Out of memory allocating row pointers");
    for (int y = 0; y < surface->h; ++y) rows[y] = RowOf(surface, y);
    return true;
  }
};

struct Loader : Transfer {
  Loader(const PngFunctions &call, VYR_IOStream *stream) : Transfer{call, stream} {}
  // The surface isn't released here: IMG_LoadPNGWithLibrary returns it or destroys it.
  ~Loader() {
    if (png) call.destroy_read_struct(&png, info ? &info : nullptr, nullptr);
  }
};

struct Saver : Transfer {
  Saver(const PngFunctions &call, VYR_IOStream *stream, VYR_Surface *source) : Transfer{call, stream}, source(source) {
    surface = source;
  }
  ~Saver() {
    if (png) call.destroy_write_struct(&png, info ? &info : nullptr);
    // Prepare may return the caller's own surface, which must survive; a copy is released.
    if (surface != source) VYR_DestroySurface(surface);
  }
  VYR_Surface *source;
  // Kept in the record, so that they stay valid until the handle is gone and not just while
  // WriteColors runs.
  PngColor colors[256];
  uint8_t alphas[256];
};

void Read(PngStruct *png, uint8_t *bytes, size_t size) {
  // The library calls back with nothing but its handle, so the functions are looked up again and
  // the stream comes from get_io_ptr.
  const PngFunctions &call = *PngCodec();
  if (ReadUpTo(static_cast<VYR_IOStream *>(call.get_io_ptr(png)), bytes, size) != size) {
    // This doesn't return: it jumps to the setjmp of ReadPicture, so a short read can't pass for
    // data.
    call.error(png, "Failed to read all expected data from VYR_IOStream for PNG image.");
  }
}
void Write(PngStruct *png, uint8_t *bytes, size_t size) {
  const PngFunctions &call = *PngCodec();
  if (VYR_WriteIO(static_cast<VYR_IOStream *>(call.get_io_ptr(png)), bytes, size) != size) {
    call.error(png, "Failed to write all expected data to VYR_IOStream for PNG image.");
  }
}
// Write hands its bytes to the stream at once, so nothing waits here to be flushed.
void Flush(PngStruct *) {}

}  // namespace

// Must agree with the conversions that ReadPicture asks for, as the library writes rows of that
// layout into the surface. Gray of up to 8 bits is kept as indices into a ramp. Gray with alpha
// has become RGBA by then and falls under the default.
static VYR_PixelFormat ChooseFormat(int color_type, int depth) {
  switch (color_type) {
    case kGray:
    case kPalette:
      return depth == 1   ? VYR_PIXELFORMAT_INDEX1MSB
             : depth == 2 ? VYR_PIXELFORMAT_INDEX2MSB
             : depth == 4 ? VYR_PIXELFORMAT_INDEX4MSB
                          : VYR_PIXELFORMAT_INDEX8;
    case kRGB:
      return depth == 16 ? VYR_PIXELFORMAT_RGB48 : VYR_PIXELFORMAT_RGB24;
    default:
      return depth == 16 ? VYR_PIXELFORMAT_RGBA64 : VYR_PIXELFORMAT_RGBA32;
  }
}

static bool ReadColors(const Loader &load, int color_type) {
  VYR_Palette *palette = VYR_CreateSurfacePalette(load.surface);
  if (!palette) return VYR_SetError("Failed to create palette for PNG image");
  VYR_Color colors[256];
  int count = std::min(palette->ncolors, 256), known = 0, alpha_count = 0;
  PngColor *own = nullptr;
  uint8_t *alphas = nullptr;
  bool colored = color_type == kPalette && load.call.get_PLTE(load.png, load.info, &own, &known);
  // A picture without a colour table keeps the palette that was just made, and loading goes on.
  if (color_type == kPalette && !colored) return true;
  for (int i = 0; i < count; ++i) {
    // Spreads the grays over the whole range: four of them become 0, 85, 170 and 255. The lower
    // bound of 2 keeps the divisor from being zero.
    auto level = uint8_t(i * 255 / (std::max(count, 2) - 1));
    colors[i] = color_type == kGray ? VYR_Color{level, level, level, 255} : VYR_Color{0, 0, 0, 255};
    // Indices beyond the file's own table stay black, so that pixels using them still have a
    // colour.
    if (i < known) colors[i] = {own[i].red, own[i].green, own[i].blue, 255};
  }
  bool transparent = colored && load.call.get_tRNS(load.png, load.info, &alphas, &alpha_count, nullptr);
  // The file may list fewer alphas than colours; the others stay opaque.
  for (int i = 0; transparent && i < std::min(alpha_count, count); ++i) colors[i].a = alphas[i];
  return VYR_SetPaletteColors(palette, colors, 0, count) &&
         (!transparent || VYR_SetSurfaceBlendMode(load.surface, VYR_BLEND_ALPHA));
}

// Deep channels are host words in a surface.
static void OrderChannels(VYR_Surface *surface) {
  // PNG stores the high byte first, so on machines of the other order the two bytes of each
  // channel are swapped.
  if (std::endian::native == std::endian::big || !IsPacked(surface->format) || TypeOf(surface->format) != kArrayU16)
    return;
  for (int y = 0; y < surface->h; ++y) {
    auto *row = reinterpret_cast<uint16_t *>(RowOf(surface, y));
    // Counts words, not pixels: ten RGB48 pixels are 10 * 6 / 2 = 30.
    for (int i = 0; i < surface->w * BytesOf(surface->format) / 2; ++i) row[i] = SwapBytes(row[i]);
  }
}

// Programs that edit photographs note how the camera was held instead of turning the pixels.
static bool ApplyNotes(Loader &load) {
  static constexpr char kOrientation[] = "tiff:Orientation=\"";
  const PngText *texts;
  int count = load.call.get_text(load.png, load.info, &texts);
  for (int i = 0; i < count; ++i) {
    if (strcmp(texts[i].key, "XML:com.adobe.xmp")) continue;
    const char *found = strstr(texts[i].text, kOrientation);
    // The character right behind the quote is the digit: '6' gives 6. If the text ends there, its
    // closing zero gives -48, which leaves the picture alone. The old surface is used up by the
    // call, so the pointer is replaced at once, even by null.
    if (found) load.surface = IMG_ApplyOrientation(load.surface, found[sizeof kOrientation - 1] - '0');
    if (!load.surface) return false;
  }
  return true;
}

// Compression makes at most 1032 bytes of one. So a small file can't ask for gigabytes.
static bool CanHold(VYR_IOStream *stream, double pixels, int color_type, int depth) {
  // Indexed by colour type; 1 and 5 aren't types and just fill the gaps. An RGBA picture of 4000
  // by 4000 at 8 bits is 64,000,000 bytes and so needs a file of at least 62,016. A stream of
  // unknown size passes.
  constexpr int kChannels[] = {1, 1, 3, 1, 2, 1, 4};
  int64_t size = VYR_GetIOSize(stream);
  return size < 0 || pixels * kChannels[color_type] * depth / 8 / 1032 <= double(size);
}

// png.library makes room for a chunk before it reads it: those in front of the picture must lie within the file.
static bool ChunksFit(VYR_IOStream *stream) {
  const int64_t size = VYR_GetIOSize(stream), start = VYR_TellIO(stream);
  // Behind the signature. A chunk takes 12 bytes besides its data, for length, type and checksum,
  // so a first one of 13 bytes leads from 8 to 33. The sum has 64 bits, because a length may fill
  // 32.
  int64_t place = start + 8;
  uint8_t header[8];
  while (place <= size && VYR_SeekIO(stream, place, VYR_IO_SEEK_START) == place && ReadUpTo(stream, header, 8) == 8 &&
         memcmp(header + 4, "IDAT", 4))
    place += 12 + int64_t(ReadU32BE(header));
  VYR_SeekIO(stream, start, VYR_IO_SEEK_START);
  // The walk stops at the pixels, or when a chunk leads past the end, which is what is refused.
  // With an unknown size it never starts.
  return size < 0 || place <= size;
}

static bool ReadPicture(Loader &load) {
  const PngFunctions &call = load.call;
  // Done first, while the stream is at the start, but judged after the signature, so that other
  // files get the fitting message.
  const bool fits = ChunksFit(load.stream);
  uint8_t signature[8];
  if (ReadUpTo(load.stream, signature, 8) != 8) return VYR_SetError("Failed to read PNG header from VYR_IOStream");
  if (call.sig_cmp(signature, 0, 8)) return VYR_SetError("Not a valid PNG file signature");
  if (!fits) return VYR_SetError("Corrupt PNG");
  load.png = call.create_read_struct(kInterface, nullptr, nullptr, nullptr);
  if (!load.png) return VYR_SetError("Couldn't allocate memory for PNG read struct");
  load.info = call.create_info_struct(load.png);
  if (!load.info) return VYR_SetError("Couldn't create image information for PNG file");
  // From here on a library error returns to this line. The handles are in load already, where the
  // destructor finds them.
  if (setjmp(load.png->recovery)) return VYR_SetError("Error during PNG read operation");
  call.set_read_fn(load.png, load.stream, Read);
  // The signature has been read above; the library must not expect it again.
  call.set_sig_bytes(load.png, 8);
  call.read_info(load.png, load.info);

  uint32_t width, height;
  int depth, color_type, interlace;
  call.get_IHDR(load.png, load.info, &width, &height, &depth, &color_type, &interlace, nullptr, nullptr);
  // Comes before the surface is made, so that a false size costs no memory.
  if (!CanHold(load.stream, double(width) * height, color_type, depth)) return VYR_SetError("Corrupt PNG");
  if (color_type != kPalette && call.get_valid(load.png, load.info, PNG_INFO_TRANSPARENCY)) {
    call.set_tRNS_to_alpha(load.png);
    // Follows what the library will now put out: gray 0 becomes 4 and RGB 2 becomes 6. Palettes
    // are left out, since ReadColors puts their alphas into the colours.
    color_type |= kGrayAlpha;
  }
  if (color_type == kGrayAlpha) call.set_gray_to_rgb(load.png);
  // No indexed format has 16 bits, so such grays lose their low byte and fit the 256 steps of the
  // ramp.
  if (color_type == kGray && depth == 16) {
    call.set_strip_16(load.png);
    depth = 8;
  }
  // Makes the conversions above take effect; the rows are read after it in the layout that
  // ChooseFormat assumes.
  call.read_update_info(load.png, load.info);
  load.surface = VYR_CreateSurface(int(width), int(height), ChooseFormat(color_type, depth));
  if (!load.surface) return false;
  if ((color_type == kPalette || color_type == kGray) && !ReadColors(load, color_type)) return false;
  if (!load.ListRows()) return false;
  call.read_image(load.png, load.rows);
  OrderChannels(load.surface);
  // Last, because turning may replace the surface that load.rows points into.
  return ApplyNotes(load);
}

VYR_Surface *IMG_LoadPNGWithLibrary(const PngFunctions &png, VYR_IOStream *source) {
  if (!source) return VYR_SetError("VYR_IOStream is NULL"), nullptr;
  int64_t place = VYR_TellIO(source);
  Loader load(png, source);
  if (ReadPicture(load)) return load.surface;
  // A failed load leaves the stream where it was, so that the caller can try something else.
  ReturnTo(source, place);
  VYR_DestroySurface(load.surface);
  return nullptr;
}

// PNG packs its pixels from the highest bit on: other orders become one byte a pixel.
static VYR_Surface *Unpack(VYR_Surface *source) {
  // The copy gets no palette; WriteColors takes the colours from the source instead.
  VYR_Surface *unpacked = VYR_CreateSurface(source->w, source->h, VYR_PIXELFORMAT_INDEX8);
  int bits = BitsOf(source->format), mask = (1 << bits) - 1;
  for (int y = 0; unpacked && y < source->h; ++y) {
    auto *from = RowOf(source, y);
    auto *to = RowOf(unpacked, y);
    // With 2 bits, pixel 5 starts at bit 10: byte 1, shifted by 2, masked with 3. Pixels of 1, 2
    // or 4 bits don't cross a byte.
    for (int x = 0; x < source->w; ++x) to[x] = uint8_t(from[x * bits / 8] >> (x * bits & 7) & mask);
  }
  return unpacked;
}

// The key's pixels become transparent ones, by a copy that leaves them out.
static VYR_Surface *CopyWithoutKey(VYR_Surface *source) {
  uint8_t r, g, b, a;
  VYR_BlendMode mode;
  VYR_Surface *copy = VYR_CreateSurface(source->w, source->h, VYR_PIXELFORMAT_RGBA32);
  if (!copy) return nullptr;
  // The blit would apply the tint, alpha and blending of the source, so they are set aside and
  // made neutral to get the plain pixels.
  VYR_GetSurfaceColorMod(source, &r, &g, &b);
  VYR_GetSurfaceAlphaMod(source, &a);
  VYR_GetSurfaceBlendMode(source, &mode);
  VYR_SetSurfaceColorMod(source, 255, 255, 255);
  VYR_SetSurfaceAlphaMod(source, 255);
  VYR_SetSurfaceBlendMode(source, VYR_BLEND_NONE);
  // The blit skips pixels of the key, so these keep the transparent zeros of the clearing.
  bool copied = VYR_ClearSurface(copy, 0, 0, 0, 0) && VYR_BlitSurface(source, nullptr, copy, nullptr);
  // Put back whether or not the copy worked, as the surface is the caller's.
  VYR_SetSurfaceColorMod(source, r, g, b);
  VYR_SetSurfaceAlphaMod(source, a);
  VYR_SetSurfaceBlendMode(source, mode);
  if (copied) return copy;
  VYR_DestroySurface(copy);
  return nullptr;
}

// The surface in a layout that PNG has.
static VYR_Surface *Prepare(VYR_Surface *source) {
  // Palettes come before the key: WriteColors can make the key's entry transparent, so no larger
  // copy is needed.
  if (VYR_GetSurfacePalette(source)) {
    bool low_bits_first = BitsOf(source->format) < 8 && OrderOf(source->format) == 1;
    return low_bits_first ? Unpack(source) : source;
  }
  if (VYR_SurfaceHasColorKey(source)) return CopyWithoutKey(source);
  if (source->format == VYR_PIXELFORMAT_RGB24) return source;
  return VYR_ConvertSurface(source, HasAlpha(source->format) ? VYR_PIXELFORMAT_RGBA32 : VYR_PIXELFORMAT_RGB24);
}

static void WriteColors(Saver &save, int depth) {
  const VYR_Palette *palette = VYR_GetSurfacePalette(save.source);
  // A depth of 2 allows four entries, however long the palette is.
  int count = std::min(palette->ncolors, 1 << depth), last = -1;
  // No index has this value, so without a key no entry is made transparent by it.
  uint32_t key = ~0u;
  if (VYR_SurfaceHasColorKey(save.source)) VYR_GetSurfaceColorKey(save.source, &key);
  for (int i = 0; i < count; ++i) {
    const VYR_Color &color = palette->colors[i];
    save.colors[i] = {color.r, color.g, color.b};
    save.alphas[i] = uint32_t(i) == key ? 0 : color.a;
    if (save.alphas[i] != 255) last = i;
  }
  save.call.set_PLTE(save.png, save.info, save.colors, count);
  // Entries that PNG finds no alpha for are opaque, so the list stops at the last that isn't: 255,
  // 0, 255, 255 is written as two.
  if (last >= 0) save.call.set_tRNS(save.png, save.info, save.alphas, last + 1, nullptr);
}

static bool WritePicture(Saver &save, int level) {
  const PngFunctions &call = save.call;
  // Prepared before the handle exists, so that a failure here is a plain return and not a jump.
  save.surface = Prepare(save.source);
  if (!save.surface || !save.ListRows()) return false;
  save.png = call.create_write_struct(kInterface, nullptr, nullptr, nullptr);
  if (!save.png) return VYR_SetError("Couldn't allocate memory for PNG write struct");
  save.info = call.create_info_struct(save.png);
  if (!save.info) return VYR_SetError("Couldn't create image information for PNG file");
  if (setjmp(save.png->recovery)) return VYR_SetError("Error during PNG write operation");
  call.set_write_fn(save.png, save.stream, Write, Flush);
  // Level 0 leaves the library at its own settings.
  if (level) {
    call.set_compression_level(save.png, level);
    call.set_filter(save.png, 0, 0);
  }
  // Asked of the source, because an unpacked copy has no palette although its pixels are indices.
  bool indexed = VYR_GetSurfacePalette(save.source);
  int depth = indexed ? std::min(BitsOf(save.surface->format), 8) : 8;
  int color_type = indexed ? kPalette : save.surface->format == VYR_PIXELFORMAT_RGB24 ? kRGB : kRGBA;
  call.set_IHDR(save.png, save.info, uint32_t(save.surface->w), uint32_t(save.surface->h), depth, color_type, 0, 0, 0);
  // Has to come before write_info, which writes out what was set so far.
  if (indexed) WriteColors(save, depth);
  call.write_info(save.png, save.info);
  call.write_image(save.png, save.rows);
  call.write_end(save.png, save.info);
  return true;
}

bool IMG_SavePNGWithLibrary(const PngFunctions &png, VYR_Surface *surface, VYR_IOStream *destination, int level) {
  if (!surface || !destination) return VYR_SetError("Surface or VYR_IOStream is NULL");
  if (surface->flags & VYR_SURFACE_MUST_LOCK) {  // once, to have its pixels at hand
    if (!VYR_LockSurface(surface)) return false;
    VYR_UnlockSurface(surface);
  }
  Saver save(png, destination, surface);
  return WritePicture(save, level);
}
