// Writes BMP and PNG files. A file that can't be written whole is an error. One thread a surface and a stream.
#include <vyr3/hash.h>
#include <vyr3/hints.h>
#include <vyr3/surface.h>

#include "base/owner.h"
#include "base/save_file.h"
#include "compress.h"
#include "decode.h"
#include "pixels/format_p.h"
#include "pixels/surface_p.h"

namespace {

// What is really written: the caller's surface, or a copy in a format that the file can hold.
class SaveSource {
 public:
  explicit SaveSource(VYR_Surface *surface) : surface_(surface) {}
  ~SaveSource() {
    if (locked_) VYR_UnlockSurface(surface_);
  }

  bool HasFileColors() const { return Inside(surface_)->colorspace == VYR_COLORSPACE_SRGB; }
  bool Convert(VYR_PixelFormat format, const VYR_Palette *palette = nullptr) {
    bool keyed = !IsIndexed(format) && VYR_SurfaceHasColorKey(surface_);  // files have transparency instead
    if (surface_->format == format && !keyed && HasFileColors()) return true;
    copy_.Reset(VYR_ConvertSurfaceAndColorspace(surface_, format, palette, VYR_COLORSPACE_SRGB, 0));
    if (copy_) surface_ = copy_.Get();
    return bool(copy_);
  }
  bool Lock() { return locked_ = VYR_LockSurface(surface_); }

  VYR_Surface *operator->() const { return surface_; }
  const VYR_Palette *Palette() const { return Inside(surface_)->palette; }
  const uint8_t *Row(int y) const { return RowOf(surface_, y); }

 private:
  VYR_Surface *surface_;
  OwnedSurface copy_;
  bool locked_ = false;
};

bool CheckSource(VYR_Surface *surface) {
  if (!VYR_SurfaceValid(surface)) return VYR_InvalidSurfaceError();
  return (surface->w > 0 && surface->h > 0 && PixelsOf(Inside(surface))) ||
         VYR_SetError("An empty surface can't be saved");
}

struct VYR_BMPSaveState {
  SaveSource source;
  bool with_alpha = false, legacy = false;
};

bool VYR_PrepareBMPSave(VYR_BMPSaveState *save, VYR_Surface *surface) {
  if (!CheckSource(surface)) return false;
  unsigned bits = IsPacked(surface->format) ? BitsOf(surface->format) : 0;
  // What readers do with the alpha of a palette differs, and most ignore it.
  save->with_alpha =
      bits >= 8 && (HasAlpha(surface->format) || VYR_SurfaceHasColorKey(surface) || HasClearColors(surface));
  if (save->with_alpha) {
    save->legacy = VYR_GetHintBoolean("VYR_BMP_SAVE_LEGACY_FORMAT", false);
    return save->source.Convert(VYR_PIXELFORMAT_BGRA32) || VYR_SetError("Couldn't convert image to %d bpp", 32);
  }
  if (save->source.Palette() && save->source.HasFileColors())
    return bits == 8 || VYR_SetError("%u bpp BMP files not supported", bits);
  return save->source.Convert(VYR_PIXELFORMAT_BGR24) || VYR_SetError("Couldn't convert image to %d bpp", 24);
}

constexpr int kFileHeader = 14, kLegacyHeader = 40, kAlphaHeader = 124;

// Both headers and the palette; returns their size.
size_t MakeBMPHeaders(const VYR_BMPSaveState &save, uint8_t *header) {
  const SaveSource &source = save.source;
  const VYR_Palette *palette = source.Palette();
  int info_size = save.with_alpha && !save.legacy ? kAlphaHeader : kLegacyHeader,
      colors = palette ? palette->ncolors : 0;
  uint32_t offset = kFileHeader + info_size + 4 * colors, row = (source->w * BytesOf(source->format) + 3u) & ~3u;
  memset(header, 0, offset);
  memcpy(header, "BM", 2);
  WriteU32LE(header + 2, offset + row * source->h);
  WriteU32LE(header + 10, offset);
  uint8_t *info = header + kFileHeader;
  WriteU32LE(info, info_size);
  WriteU32LE(info + 4, source->w);
  WriteU32LE(info + 8, source->h);
  WriteU16LE(info + 12, 1);
  WriteU16LE(info + 14, uint16_t(8 * BytesOf(source->format)));
  WriteU32LE(info + 16, info_size == kAlphaHeader ? 3 : 0);
  WriteU32LE(info + 20, row * source->h);
  WriteU32LE(info + 32, colors);
  if (info_size == kAlphaHeader) {
    constexpr uint32_t kMasksAndSRGB[] = {0x00FF0000, 0x0000FF00, 0x000000FF, 0xFF000000, 0x73524742};
    for (int i = 0; i < 5; ++i) WriteU32LE(info + 40 + 4 * i, kMasksAndSRGB[i]);
    WriteU32LE(info + 108, 2);
  }
  uint8_t *entry = info + info_size;
  for (int i = 0; i < colors; ++i, entry += 4) {
    VYR_Color color = palette->colors[i];
    entry[0] = color.b, entry[1] = color.g, entry[2] = color.r, entry[3] = color.a;
  }
  return offset;
}

bool WriteAll(VYR_IOStream *stream, const void *data, size_t size) { return VYR_WriteIO(stream, data, size) == size; }

bool VYR_WriteBMP(VYR_BMPSaveState *save, VYR_IOStream *stream) {
  if (!save->source.Lock()) return false;
  uint8_t header[kFileHeader + kAlphaHeader + 4 * 256];
  if (!WriteAll(stream, header, MakeBMPHeaders(*save, header))) return false;
  size_t bytes = size_t(save->source->w) * BytesOf(save->source->format), padding = (4 - bytes % 4) % 4;
  for (int y = save->source->h - 1; y >= 0; --y) {
    if (!WriteAll(stream, save->source.Row(y), bytes) || !WriteAll(stream, "\0\0\0", padding)) return false;
  }
  return true;
}

// The whole file, made in memory before anything is written.
class PNGFile {
 public:
  PNGFile() { bytes_.Append(reinterpret_cast<const uint8_t *>("\x89PNG\r\n\x1a\n"), 8); }

  void Begin(const char *type) {
    start_ = bytes_.Count();
    uint8_t header[8] = {};
    memcpy(header + 4, type, 4);
    bytes_.Append(header, 8);
  }
  void End() {
    if (bytes_.Failed()) return;
    uint8_t *chunk = bytes_.Data() + start_, sum[4];
    size_t size = bytes_.Count() - start_ - 8;
    WriteU32BE(chunk, uint32_t(size));
    WriteU32BE(sum, VYR_ComputeCRC32(0, chunk + 4, size + 4));
    bytes_.Append(sum, 4);
  }
  List<uint8_t> &Bytes() { return bytes_; }

 private:
  List<uint8_t> bytes_;
  size_t start_ = 0;
};

void AddPalette(PNGFile *file, const VYR_Palette *palette, int transparent) {
  file->Begin("PLTE");
  for (int i = 0; i < palette->ncolors; ++i) file->Bytes().Append(&palette->colors[i].r, 3);
  file->End();
  file->Begin("tRNS");
  for (int i = 0; i < palette->ncolors; ++i) file->Bytes().Push(i == transparent ? 0 : palette->colors[i].a);
  file->End();
}

bool PreparePNG(SaveSource *source, VYR_Surface *surface) {
  if (IsIndexed(surface->format) && !source->Palette()) return VYR_SetError("Indexed surfaces must have a palette");
  if (!IsIndexed(surface->format) || !source->HasFileColors()) return source->Convert(VYR_PIXELFORMAT_RGBA32);
  return source->Convert(VYR_PIXELFORMAT_INDEX8, source->Palette());
}

bool MakePNG(SaveSource *source, int transparent, PNGFile *file) {
  if (!source->Lock()) return false;
  int components = BytesOf((*source)->format);
  uint8_t header[13] = {};
  WriteU32BE(header, uint32_t((*source)->w));
  WriteU32BE(header + 4, uint32_t((*source)->h));
  header[8] = 8;
  header[9] = components == 1 ? 3 : 6;
  file->Begin("IHDR");
  file->Bytes().Append(header, sizeof header);
  file->End();
  if (components == 1) AddPalette(file, source->Palette(), transparent);

  file->Begin("IDAT");
  Compressor compressor(&file->Bytes());
  size_t bytes = size_t((*source)->w) * components;
  for (int y = 0; y < (*source)->h; ++y) {
    compressor.Add("", 1);  // rows are written as they are
    compressor.Add(source->Row(y), bytes);
  }
  bool done = compressor.Finish();
  file->End();
  file->Begin("IEND");
  file->End();
  return (done && !file->Bytes().Failed()) || VYR_SetError("Failed to convert and save image");
}

bool EncodePNG(VYR_Surface *surface, PNGFile *file) {
  if (!CheckSource(surface)) return false;
  uint32_t key = 0;
  bool has_key = IsIndexed(surface->format) && VYR_SurfaceHasColorKey(surface) && VYR_GetSurfaceColorKey(surface, &key);
  SaveSource source(surface);
  return PreparePNG(&source, surface) && MakePNG(&source, has_key ? int(key) : -1, file);
}
bool WritePNG(PNGFile *file, VYR_IOStream *stream) {
  return WriteAll(stream, file->Bytes().Data(), file->Bytes().Count());
}

bool CloseAfter(VYR_IOStream *stream, bool close_stream, bool result) {
  return (!close_stream || VYR_CloseIO(stream)) && result;
}

}  // namespace

bool VYR_SaveBMPToStream(VYR_Surface *surface, VYR_IOStream *stream, bool close_stream) {
  VYR_BMPSaveState save{SaveSource(surface)};
  bool saved = VYR_PrepareBMPSave(&save, surface) && (stream ? VYR_WriteBMP(&save, stream) : InvalidParameter("dst"));
  return stream ? CloseAfter(stream, close_stream, saved) : false;
}

bool VYR_SaveBMP(VYR_Surface *surface, const char *file) {
  VYR_BMPSaveState save{SaveSource(surface)};
  if (!VYR_PrepareBMPSave(&save, surface)) return false;
  return SaveFile(file, [&](VYR_IOStream *stream) { return VYR_WriteBMP(&save, stream); });
}

bool VYR_SavePNGToStream(VYR_Surface *surface, VYR_IOStream *stream, bool close_stream) {
  if (!stream) return VYR_SurfaceValid(surface) ? InvalidParameter("dst") : VYR_InvalidSurfaceError();
  PNGFile file;
  return CloseAfter(stream, close_stream, EncodePNG(surface, &file) && WritePNG(&file, stream));
}

bool VYR_SavePNG(VYR_Surface *surface, const char *name) {
  PNGFile file;
  return EncodePNG(surface, &file) && SaveFile(name, [&](VYR_IOStream *stream) { return WritePNG(&file, stream); });
}
