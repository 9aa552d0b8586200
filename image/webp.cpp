// WebP files with one picture, and the first of several. Any thread; a stream belongs to one at a time.
#include "webp.h"

#include <webp/decode.h>

#include <algorithm>
#include <cstring>

#include "base/errors.h"
#include "base/save_file.h"
#include "base/stream.h"
#include "base/surface.h"
#include "format.h"
#include "picture.h"

// Recognises, loads and saves WebP pictures. Loading looks at the header first: a file marked as
// animated goes to the animation decoder for its first frame, another is read into memory whole
// and decoded straight into a new surface. Saving passes through settings, import and encoder into
// a buffer in memory, and the stream is written only once that is complete. Settings, import and
// error text are shared with the animation encoder.
constexpr uint8_t kAnimatedFlag = 2;
constexpr double kMostPixelsInAByte = 1 << 15;  // of a single colour

// Goes back to where it started, so a caller can load from the same place afterwards. If the
// stream can't tell its position, this returns false with *animated unset, so look at that only
// after true.
bool IsWEBP(VYR_IOStream *source, bool *animated) {
  char start[21] = {};
  const int64_t place = source ? VYR_TellIO(source) : -1;
  if (place < 0) return false;
  const size_t size = ReadUpTo(source, start, sizeof start);
  // The fourth letter of the chunk name is a space for lossy, L for lossless or X for extended;
  // the length 3 keeps the string's closing zero from matching. Only the extended form has a byte
  // of flags, and when just 20 bytes were read it is still 0 from the initialiser.
  const bool found =
      size >= 20 && !memcmp(start, "RIFF", 4) && !memcmp(start + 8, "WEBPVP8", 7) && memchr(" LX", start[15], 3);
  *animated = found && start[15] == 'X' && start[20] & kAnimatedFlag;
  return VYR_SeekIO(source, place, VYR_IO_SEEK_START) == place && found;
}
bool IMG_IsWEBP(VYR_IOStream *source) {
  bool animated;
  return IsWEBP(source, &animated);
}

static VYR_Surface *LoadFirstFrame(VYR_IOStream *source) {
  Owner<IMG_AnimationDecoder, IMG_CloseAnimationDecoder> decoder(
      IMG_CreateAnimationDecoderForStream(source, false, "webp"));
  VYR_Surface *frame = nullptr;
  if (decoder && !IMG_GetAnimationDecoderFrame(decoder.Get(), &frame, nullptr))
    VYR_SetError("Failed to load first frame of animated WebP");
  return frame;
}

static VYR_Surface *Decode(VYR_IOStream *source, const uint8_t *data, size_t size) {
  WebPBitstreamFeatures features;
  if (WebPGetFeatures(data, size, &features) != VP8_STATUS_OK)
    return VYR_SetError("WebPGetFeatures has failed"), nullptr;
  // The header alone sets the size, so this comes before the surface is allocated.
  if (!CanHold(source, double(features.width) * features.height, kMostPixelsInAByte, kSparePixels))
    return VYR_SetError("Failed to decode WEBP"), nullptr;
  OwnedSurface surface(VYR_CreateSurface(features.width, features.height,
                                         features.has_alpha ? VYR_PIXELFORMAT_RGBA32 : VYR_PIXELFORMAT_RGB24));
  if (!surface) return VYR_SetError("Failed to allocate VYR_Surface"), nullptr;
  // This choice must agree with the surface's format above: four bytes a pixel with alpha, three
  // without.
  const auto decode = features.has_alpha ? WebPDecodeRGBAInto : WebPDecodeRGBInto;
  if (!decode(data, size, RowOf(surface.Get(), 0), size_t(surface->pitch) * size_t(surface->h), surface->pitch))
    return VYR_SetError("Failed to decode WEBP"), nullptr;
  return surface.Take();
}

VYR_Surface *IMG_LoadWEBPFromStream(VYR_IOStream *source) {
  if (!source) return InvalidParameter("src"), nullptr;
  const int64_t place = VYR_TellIO(source);
  bool animated;
  if (!IsWEBP(source, &animated)) return VYR_SetError("Invalid WEBP"), nullptr;
  VYR_Surface *surface = nullptr;
  if (animated) {
    surface = LoadFirstFrame(source);
  } else {
    size_t size;
    OwnedMemory<uint8_t> data(static_cast<uint8_t *>(VYR_LoadFileFromStream(source, &size, false)));
    surface = data ? Decode(source, data.Get(), size) : nullptr;
  }
  if (!surface) ReturnTo(source, place);
  return surface;
}

bool SetUpWEBP(float quality, WebPConfig *config) {
  quality = std::clamp(quality, 0.0f, 100.0f);
  if (!WebPConfigPreset(config, WEBP_PRESET_DEFAULT, quality)) return VYR_SetError("Failed to initialize WebPConfig");
  // Tested after the clamp: 150 becomes 100 and is lossless, 99.5 is lossy. With exact, the
  // encoder also keeps the colours under fully transparent pixels.
  config->lossless = config->exact = quality == 100;
  return WebPValidateConfig(config) || VYR_SetError("Invalid WebP configuration");
}

bool ImportToWEBP(VYR_Surface *surface, const WebPConfig &config, WebPPicture *picture) {
  if (!WebPPictureInit(picture)) return VYR_SetError("Failed to initialize WebPPicture");
  OwnedSurface colored(
      VYR_ConvertSurfaceAndColorspace(surface, VYR_PIXELFORMAT_RGBA32, nullptr, VYR_COLORSPACE_SRGB, 0));
  if (!colored) return false;
  // The import allocates its planes by these three fields, so they are set before it: ARGB for
  // lossless, YUV for lossy.
  picture->use_argb = config.lossless;
  picture->width = colored->w;
  picture->height = colored->h;
  return WebPPictureImportRGBA(picture, RowOf(colored.Get(), 0), colored->pitch) ||
         VYR_SetError("Failed to import RGBA pixels into WebPPicture");
}

bool FailToEncodeWEBP(const WebPPicture &picture) {
  static constexpr const char *kReasons[] = {"OK",
                                             "Out of memory",
                                             "Bitstream out of memory",
                                             "Null parameter",
                                             "Invalid configuration",
                                             "Bad dimension",
                                             "Partition 0 overflow",
                                             "Partition overflow",
                                             "Bad write",
                                             "File too big",
                                             "User abort"};
  // As unsigned, a negative code becomes a huge one and gets the text for unknown errors, too.
  const unsigned code = unsigned(picture.error_code);
  return VYR_SetError("Failed to encode WebP: %s",
                      code < std::size(kReasons) ? kReasons[code] : "Unknown WebP encoding error");
}

static bool Save(VYR_Surface *surface, VYR_IOStream *destination, float quality) {
  WebPConfig config;
  WebPPicture picture = {};
  WebPMemoryWriter file;
  if (!SetUpWEBP(quality, &config)) return false;
  WebPMemoryWriterInit(&file);
  bool saved = ImportToWEBP(surface, config, &picture);
  // Set after the import, because WebPPictureInit in there resets the whole struct and would drop
  // the writer.
  picture.writer = WebPMemoryWrite;
  picture.custom_ptr = &file;
  if (saved && !WebPEncode(&config, &picture)) saved = FailToEncodeWEBP(picture);
  const int64_t place = VYR_TellIO(destination);
  saved = saved && VYR_WriteIO(destination, file.mem, file.size) == file.size;
  if (!saved) ReturnTo(destination, place);
  WebPPictureFree(&picture);
  WebPMemoryWriterClear(&file);
  return saved;
}

const ImageFormat kWEBPFormat = {
    "WEBP",
    IMG_IsWEBP,
    IMG_LoadWEBPFromStream,
    [](VYR_Surface *surface, VYR_IOStream *destination) { return Save(surface, destination, 90); },
    nullptr,
    &kWEBPAnimation};

bool IMG_SaveWEBP(VYR_Surface *surface, const char *file, float quality) {
  return IMG_CheckSurfaceForSave(surface) &&
         SaveFile(file, [=](VYR_IOStream *destination) { return Save(surface, destination, quality); });
}
bool IMG_SaveWEBPToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio, float quality) {
  bool saved = IMG_CheckSurfaceForSave(surface) && (destination || InvalidParameter("dst")) &&
               Save(surface, destination, quality);
  // The close stands before saved, so a stream that was handed over is closed after a failed save
  // as well. A close that fails makes the result false.
  return (!closeio || !destination || VYR_CloseIO(destination)) && saved;
}
