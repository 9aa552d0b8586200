// BMP, by the codec of vyr3. Any thread; a stream belongs to one at a time.
#include "base/stream.h"
#include "format.h"

bool IMG_IsBMP(VYR_IOStream *source) { return StartsWith(source, "BM", 2); }
VYR_Surface *IMG_LoadBMPFromStream(VYR_IOStream *source) { return VYR_LoadBMPFromStream(source, false); }

static bool Save(VYR_Surface *surface, VYR_IOStream *destination) {
  return VYR_SaveBMPToStream(surface, destination, false);
}
const ImageFormat kBMPFormat = {"BMP", IMG_IsBMP, IMG_LoadBMPFromStream, Save};

bool IMG_SaveBMP(VYR_Surface *surface, const char *file) { return SaveToFile(surface, file, kBMPFormat); }
bool IMG_SaveBMPToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio) {
  return SaveToStream(surface, destination, closeio, kBMPFormat);
}
