// Formats that this library knows by name, but is built without.
#include "base/errors.h"
#include "format.h"

bool IMG_IsAVIF(VYR_IOStream *) { return false; }
VYR_Surface *IMG_LoadAVIFFromStream(VYR_IOStream *) {
  return VYR_SetError("VYR_image built without AVIF support"), nullptr;
}
const ImageFormat kAVIFFormat = {"AVIF", IMG_IsAVIF, IMG_LoadAVIFFromStream, nullptr,
                                 "VYR_image built without AVIF save support"};
bool IMG_SaveAVIF(VYR_Surface *, const char *, int) { return VYR_SetError("%s", kAVIFFormat.why_not); }
bool IMG_SaveAVIFToStream(VYR_Surface *, VYR_IOStream *, bool, int) { return VYR_SetError("%s", kAVIFFormat.why_not); }

bool IMG_IsJXL(VYR_IOStream *) { return false; }
VYR_Surface *IMG_LoadJXLFromStream(VYR_IOStream *) {
  return VYR_SetError("VYR_image built without JXL support"), nullptr;
}
const ImageFormat kJXLFormat = {"JXL", IMG_IsJXL, IMG_LoadJXLFromStream, nullptr};
