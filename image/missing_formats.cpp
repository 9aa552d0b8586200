// Formats that this library knows by name, but is built without.
#include "animation.h"
#include "format.h"
#include "picture.h"

// Stands in for codecs that aren't there, so that the public functions exist and fail with a
// message that names the reason. AVIF and JXL are never recognised, so a search by content passes
// them by; WebP is, unless HAVE_WEBP leaves its part out. The format records carry these functions
// to the general loading code.
bool IMG_IsAVIF(VYR_IOStream *) { return false; }
VYR_Surface *IMG_LoadAVIFFromStream(VYR_IOStream *) {
  return VYR_SetError("VYR_image built without AVIF support"), nullptr;
}
static bool IMG_CreateAVIFDecoder(IMG_AnimationDecoder *, VYR_PropertiesID) {
  return VYR_SetError("VYR_image built without AVIF animation support");
}
static bool IMG_CreateAVIFEncoder(IMG_AnimationEncoder *, VYR_PropertiesID) {
  return VYR_SetError("VYR_image built without AVIF animation save support");
}
static constexpr AnimationFormat kAVIFAnimation = {
    .other_type = "AVIFS", .create_decoder = IMG_CreateAVIFDecoder, .create_encoder = IMG_CreateAVIFEncoder};
const ImageFormat kAVIFFormat = {
    "AVIF", IMG_IsAVIF, IMG_LoadAVIFFromStream, nullptr, "VYR_image built without AVIF save support", &kAVIFAnimation};
// The reason is passed as an argument, not as the format, so a percent sign in it would do no
// harm.
bool IMG_SaveAVIF(VYR_Surface *, const char *, int) { return VYR_SetError("%s", kAVIFFormat.why_not); }
bool IMG_SaveAVIFToStream(VYR_Surface *, VYR_IOStream *, bool, int) { return VYR_SetError("%s", kAVIFFormat.why_not); }

bool IMG_IsJXL(VYR_IOStream *) { return false; }
VYR_Surface *IMG_LoadJXLFromStream(VYR_IOStream *) {
  return VYR_SetError("VYR_image built without JXL support"), nullptr;
}
const ImageFormat kJXLFormat = {"JXL", IMG_IsJXL, IMG_LoadJXLFromStream, nullptr};

#ifndef HAVE_WEBP
static constexpr char kNoWEBP[] = "VYR_image built without WebP support";
// Recognising the file lets IMG_LoadTypedFromStream reach the loader below, whose message then
// replaces the general "Unsupported image format". Bytes 4 to 7 hold a size and aren't compared.
bool IMG_IsWEBP(VYR_IOStream *source) {
  return NextBytesAre<12>(
      source, [](const uint8_t *start) { return !memcmp(start, "RIFF", 4) && !memcmp(start + 8, "WEBP", 4); });
}
VYR_Surface *IMG_LoadWEBPFromStream(VYR_IOStream *) { return VYR_SetError(kNoWEBP), nullptr; }
const ImageFormat kWEBPFormat = {"WEBP", IMG_IsWEBP, IMG_LoadWEBPFromStream, nullptr, kNoWEBP};
bool IMG_SaveWEBP(VYR_Surface *, const char *, float) { return VYR_SetError(kNoWEBP); }
bool IMG_SaveWEBPToStream(VYR_Surface *, VYR_IOStream *destination, bool closeio, float) {
  // The promise to close the stream holds although nothing is written.
  if (destination && closeio) VYR_CloseIO(destination);
  return VYR_SetError(kNoWEBP);
}
#endif
