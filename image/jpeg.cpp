// JPEG: through jfif.library; when that is missing, vyr3 can still read it. Its errors jump: all that a call holds lies
// in a record that its caller releases, and the functions that drive the library have no variables with destructors.
// Any thread; a stream belongs to one at a time.
#include <algorithm>

#include "base/save_file.h"
#include "codecs.h"
#include "format.h"
#include "picture.h"

// Recognises, loads and saves JPEG pictures. LoadPicture hands the stream to LoadWithLibrary when
// JfifCodec gives a codec, and else to LoadFrame, which has vyr3 decode the whole file at once;
// saving has no such second way and fails without the library. Around a run of the library a
// Loader or Saver holds the handle, while ReadPicture or WritePicture makes the calls that may
// jump. The record must outlive that function, because its destructor releases what a jump leaves
// behind.
constexpr int kDefaultQuality = 90;
constexpr uint32_t kRowsAtOnce = 16;
constexpr double kMostPixelsInAByte = 512;  // a bit for a block of 8 by 8, and a byte has eight

enum Marker {
  kFrame = 0xC0,  // to 0xCF, but for the next three
  kHuffman = 0xC4,
  kExtension = 0xC8,
  kArithmetic = 0xCC,
  kRestart = 0xD0,  // to 0xD7
  kStart = 0xD8,
  kEnd = 0xD9,
  kScan = 0xDA,
  kFill = 0xFF
};

// ---- Markers

// Goes from marker to marker up to the pixels. The size of the picture is only looked for where it is wanted.
static bool FindPixels(VYR_IOStream *source, int *width, int *height) {
  uint8_t marker[2], length[2], frame[5];
  if (ReadUpTo(source, marker, 2) != 2 || marker[0] != 0xFF || marker[1] != kStart) return false;
  while (ReadUpTo(source, marker, 2) == 2 && marker[0] == 0xFF) {
    const int kind = marker[1];
    // The stream is left just behind this marker, so a caller that wants to read the picture must
    // first seek back to its own place.
    if (kind == kEnd || kind == kScan) return true;
    // The second FF may be the first byte of the real marker, so one byte is given back: FF FF C0
    // is read as FF FF and then as FF C0.
    if (kind == kFill && VYR_SeekIO(source, -1, VYR_IO_SEEK_CURRENT) < 0) return false;
    // These markers stand alone. Reading a length behind them would take the next marker for one.
    if (kind == kFill || (kind >= kRestart && kind <= kStart)) continue;
    // The length counts its own two bytes, so the end is measured from in front of it: a length of
    // 17 at place 20 ends at 37. A length of 0 or 1 would end inside itself and is refused.
    int64_t end = VYR_TellIO(source);
    if (ReadUpTo(source, length, 2) != 2 || ReadU16BE(length) < 2) return false;
    end += ReadU16BE(length);
    bool has_size = kind >= kFrame && kind < kRestart && kind != kHuffman && kind != kExtension && kind != kArithmetic;
    // One byte comes before the height, and the height before the width. If these five bytes can't
    // be read, both sizes keep what the caller put there.
    if (width && has_size && ReadUpTo(source, frame, 5) == 5) {
      *height = ReadU16BE(frame + 1);
      *width = ReadU16BE(frame + 3);
    }
    if (VYR_SeekIO(source, end, VYR_IO_SEEK_START) != end) return false;
  }
  return false;
}

bool IMG_IsJPG(VYR_IOStream *source) {
  int64_t place = source ? VYR_TellIO(source) : -1;
  bool found = place >= 0 && FindPixels(source, nullptr, nullptr);
  // A stream that can't be put back counts as no JPEG, even when the markers were found, since the
  // next check would start at the wrong place.
  return place >= 0 && VYR_SeekIO(source, place, VYR_IO_SEEK_START) == place && found;
}

// ---- Reading

namespace {
struct Loader {
  const JfifFunctions &call;
  VYR_IOStream *source;
  JpegStruct *jpeg;
  // Belongs to the record until LoadWithLibrary takes it and sets this to null, so a picture that
  // fails halfway is released here.
  VYR_Surface *surface;
  Loader(const JfifFunctions &call, VYR_IOStream *source)
      : call(call), source(source), jpeg(call.create_decompress(source, Read)), surface(nullptr) {}
  ~Loader() {
    if (jpeg) call.destroy_decompress(jpeg);
    VYR_DestroySurface(surface);
  }
  static size_t Read(void *stream, uint8_t *to, size_t size) {
    return ReadUpTo(static_cast<VYR_IOStream *>(stream), to, size);
  }
};
}  // namespace

static bool ReadPicture(Loader &load) {
  const JfifFunctions &call = load.call;
  JpegStruct *jpeg = load.jpeg;
  // An error in one of the library calls below comes back to this line and ends in false. What is
  // needed afterwards lies in load; the two locals were set before and don't change, so they stay
  // valid.
  if (setjmp(jpeg->recovery)) return VYR_SetError("JPEG loading error");
  call.read_header(jpeg);
  // The size is checked before memory is asked for, and as a double, so that the product can't
  // overflow: 65535 by 65535 pixels need a file of about 8.3 million bytes.
  if (!CanHold(load.source, double(jpeg->width) * jpeg->height, kMostPixelsInAByte, kSparePixels)) {
    return VYR_SetError("JPEG loading error");
  }
  // Four components come out as four bytes a pixel. RGBA32 merely gives them room here;
  // LoadWithLibrary knows by this format that DarkenByLast has to follow.
  const bool print = jpeg->components == 4;
  load.surface =
      VYR_CreateSurface(int(jpeg->width), int(jpeg->height), print ? VYR_PIXELFORMAT_RGBA32 : VYR_PIXELFORMAT_RGB24);
  if (!load.surface) return false;
  call.start_decompress(jpeg, print ? JPEG_CMYK : JPEG_RGB);
  // The loop ends because read_scanlines moves next_row on. The count is worked out anew each
  // time, so the last call asks for no more than what is left: 2 rows of 50 after three calls of
  // 16.
  while (jpeg->next_row < jpeg->height) {
    uint8_t *rows[kRowsAtOnce];
    uint32_t count = std::min(kRowsAtOnce, jpeg->height - jpeg->next_row);
    for (uint32_t i = 0; i < count; ++i) rows[i] = RowOf(load.surface, int(jpeg->next_row + i));
    call.read_scanlines(jpeg, rows, count);
  }
  call.finish_decompress(jpeg);
  // A file that was cut off still gives its picture, but a stream that failed doesn't.
  return HasEnded(load.source);
}

// Colours for print are stored inverted: what is left of each light, and then of all of them.
static VYR_Surface *DarkenByLast(VYR_Surface *print) {
  VYR_Surface *surface = VYR_CreateSurface(print->w, print->h, VYR_PIXELFORMAT_RGB24);
  for (int y = 0; surface && y < print->h; ++y) {
    const uint8_t *from = RowOf(print, y);
    uint8_t *to = RowOf(surface, y);
    // Adding 127 rounds to the nearest: 200 with a last channel of 128 is 25727 / 255, so 100. The
    // highest result is 255, which fits the byte.
    for (int x = 0; x < print->w; ++x, from += 4, to += 3)
      for (int i = 0; i < 3; ++i) to[i] = uint8_t((from[i] * from[3] + 127) / 255);
  }
  return surface;
}

static bool LoadWithLibrary(const JfifFunctions &jfif, VYR_IOStream *source, OwnedSurface &surface) {
  Loader load(jfif, source);
  if (!load.jpeg) return VYR_SetOutOfMemoryError();
  if (!ReadPicture(load)) return false;
  // The surface changes hands before anything else can fail; without the null below, the
  // destructor of load would release it a second time.
  surface.Reset(load.surface);
  load.surface = nullptr;
  // The new surface is finished before Reset lets go of the old one that it is made from. If it
  // can't be made, surface is empty and the call fails.
  if (surface->format == VYR_PIXELFORMAT_RGBA32) surface.Reset(DarkenByLast(surface.Get()));
  return bool(surface);
}

// vyr3 knows such pictures as the frames of cameras.
static bool LoadFrame(VYR_IOStream *source, OwnedSurface &surface) {
  const int64_t place = VYR_TellIO(source);
  // Zeros that are still there after the search mean that no frame gave a size.
  int width = 0, height = 0;
  if (!FindPixels(source, &width, &height) || !width || !height ||
      VYR_SeekIO(source, place, VYR_IO_SEEK_START) != place ||
      !CanHold(source, double(width) * height, kMostPixelsInAByte, kSparePixels)) {
    return VYR_SetError("JPEG loading error");
  }
  size_t size = 0;
  OwnedMemory<uint8_t> file(static_cast<uint8_t *>(VYR_LoadFileFromStream(source, &size, false)));
  if (!file) return false;
  // The size is passed on as an int, which a larger file would overflow.
  if (size > INT32_MAX) return VYR_SetError("JPEG loading error");
  surface.Reset(VYR_CreateSurface(width, height, VYR_PIXELFORMAT_RGB24));
  return surface && VYR_ConvertPixels(width, height, VYR_PIXELFORMAT_MJPG, file.Get(), int(size), VYR_PIXELFORMAT_RGB24,
                                      surface->pixels, surface->pitch);
}

VYR_Surface *IMG_LoadJPGFromStream(VYR_IOStream *source) {
  return LoadPicture(source, [source](BlockReader &, OwnedSurface &surface) {
    const JfifFunctions *jfif = JfifCodec();
    return jfif ? LoadWithLibrary(*jfif, source, surface) : LoadFrame(source, surface);
  });
}

// ---- Writing

namespace {
struct Saver {
  const JfifFunctions &call;
  // Borrowed: Save keeps the surface, or its converted copy, alive for longer than this record.
  VYR_Surface *surface;
  JpegStruct *jpeg;
  Saver(const JfifFunctions &call, VYR_Surface *surface, VYR_IOStream *destination)
      : call(call), surface(surface), jpeg(call.create_compress(destination, Write)) {}
  ~Saver() {
    if (jpeg) call.destroy_compress(jpeg);
  }
  static size_t Write(void *stream, uint8_t *from, size_t size) {
    return VYR_WriteIO(static_cast<VYR_IOStream *>(stream), from, size);
  }
};
}  // namespace

static bool WritePicture(Saver &save, int quality) {
  JpegStruct *jpeg = save.jpeg;
  // Errors of the calls below land here, those of finish_compress too, so true means that the end
  // of the file was also accepted.
  if (setjmp(jpeg->recovery)) return VYR_SetError("Error saving JPEG with libjpeg");
  save.call.start_compress(jpeg, uint32_t(save.surface->w), uint32_t(save.surface->h), quality);
  while (jpeg->next_row < jpeg->height) {
    uint8_t *row = RowOf(save.surface, int(jpeg->next_row));
    save.call.write_scanlines(jpeg, &row, 1);
  }
  save.call.finish_compress(jpeg);
  return true;
}

static bool Save(VYR_Surface *surface, VYR_IOStream *destination, int quality) {
  const JfifFunctions *jfif = JfifCodec();
  if (!jfif) return VYR_SetError("jfif.library is not available");
  // Declared before the lock and the Saver, so it is destroyed after them: the handle goes first,
  // then the lock, then the pixels.
  OwnedSurface converted;
  if (surface->format != VYR_PIXELFORMAT_RGB24 || VYR_GetSurfaceColorspace(surface) != VYR_COLORSPACE_SRGB) {
    converted.Reset(VYR_ConvertSurfaceAndColorspace(surface, VYR_PIXELFORMAT_RGB24, nullptr, VYR_COLORSPACE_SRGB, 0));
    if (!converted) return false;
    surface = converted.Get();
  }
  SurfaceLock lock(surface);
  // Taken before the first byte is written, so that a failed save can go back to it.
  const int64_t place = VYR_TellIO(destination);
  Saver save(*jfif, surface, destination);
  if (!save.jpeg) return VYR_SetOutOfMemoryError();
  if (WritePicture(save, quality)) return true;
  ReturnTo(destination, place);
  return false;
}

static bool SaveAtDefault(VYR_Surface *surface, VYR_IOStream *destination) {
  return Save(surface, destination, kDefaultQuality);
}
const ImageFormat kJPGFormat = {"JPG", IMG_IsJPG, IMG_LoadJPGFromStream, SaveAtDefault};
// Without a loader FindFormat passes over this entry, so a JPEG is tried once, under the first
// name.
const ImageFormat kJPEGFormat = {"JPEG", nullptr, nullptr, SaveAtDefault};  // the same under its other name

bool IMG_SaveJPG(VYR_Surface *surface, const char *file, int quality) {
  return IMG_CheckSurfaceForSave(surface) &&
         SaveFile(file, [=](VYR_IOStream *destination) { return Save(surface, destination, quality); });
}
bool IMG_SaveJPGToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio, int quality) {
  bool saved = IMG_CheckSurfaceForSave(surface) && (destination || InvalidParameter("dst")) &&
               Save(surface, destination, quality);
  // Closing comes before the result is looked at, so the stream is closed after a failed save as
  // well, and a failed close makes a good save fail.
  return (!closeio || !destination || VYR_CloseIO(destination)) && saved;
}
