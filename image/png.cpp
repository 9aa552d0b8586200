// PNG: through png.library, or by the codec of vyr3 when that is missing. Any thread; a stream belongs to one at a
// time.
#include "apng.h"
#include "base/stream.h"
#include "codecs.h"
#include "format.h"
#include "png_library.h"

bool IMG_IsPNG(VYR_IOStream *source) { return StartsWith(source, "\x89PNG", 4); }

VYR_Surface *IMG_LoadPNGFromStream(VYR_IOStream *source) {
  const PngFunctions *png = PngCodec();
  return png ? IMG_LoadPNGWithLibrary(*png, source) : VYR_LoadPNGFromStream(source, false);
}

static bool Save(VYR_Surface *surface, VYR_IOStream *destination) {
  const PngFunctions *png = PngCodec();
  return png ? IMG_SavePNGWithLibrary(*png, surface, destination) : VYR_SavePNGToStream(surface, destination, false);
}
const ImageFormat kPNGFormat = {"PNG", IMG_IsPNG, IMG_LoadPNGFromStream, Save, nullptr, &kAPNGAnimation};

bool IMG_SavePNG(VYR_Surface *surface, const char *file) { return SaveToFile(surface, file, kPNGFormat); }
bool IMG_SavePNGToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio) {
  return SaveToStream(surface, destination, closeio, kPNGFormat);
}
