// vyr3_image.library: what the system loads, and the codec libraries that it opens. Called one at a time.
#include <vyr3_image.h>

#include "codecs.h"
#include "frame/library.h"
#include "link/satellite.h"

// Ties the life of the opened libraries to that of this one and tells the rest of the code which
// codecs there are. Load and Unload frame the time of dos.library, FirstOpen and LastClose that of
// the codecs, and OpenOpener and CloseOpener the use of the main library by one opener. The codec
// functions then look in the base that OpenOpener stored.
extern const Vector kVectors[];

namespace {
// Any of the codec libraries may be missing.
struct ImageBase : LibraryBase {
  Library *dos, *jfif, *png, *tiff;
};
// Must be set by OpenOpener before a codec function runs, as those follow the pointer without a
// check.
PerOpener<ImageBase *> image_base;

constexpr Wanted<ImageBase> kSystem[] = {{"dos.library", 36, true, &ImageBase::dos}};
constexpr Wanted<ImageBase> kCodecs[] = {
    {"jfif.library", 0, false, &ImageBase::jfif},
    {"png.library", 51, false, &ImageBase::png},
    {"tiff.library", 0, false, &ImageBase::tiff},
};

bool Load(LibraryBase *shared) { return OpenLibraries(kSystem, static_cast<ImageBase *>(shared)); }
void Unload(LibraryBase *shared) { CloseLibraries(kSystem, static_cast<ImageBase *>(shared)); }
bool FirstOpen(LibraryBase *shared) { return OpenLibraries(kCodecs, static_cast<ImageBase *>(shared)); }
void LastClose(LibraryBase *shared) { CloseLibraries(kCodecs, static_cast<ImageBase *>(shared)); }
bool OpenOpener(LibraryBase *base) {
  *image_base = static_cast<ImageBase *>(base);
  return OpenMainLibrary(400);
}
void CloseOpener(LibraryBase *) { CloseMainLibrary(); }
void Stop(LibraryBase *) { LeaveMainLibrary(); }
}  // namespace

const FrameHooks kFrameHooks = {Load, Unload, FirstOpen, LastClose, OpenOpener, CloseOpener, Stop};

// Null means that the codec isn't open: JPEG and PNG loading then turn to vyr3.
const JfifFunctions *JfifCodec() {
  const Library *jfif = (*image_base)->jfif;
  return jfif ? GetJfifFunctions(jfif) : nullptr;
}
const PngFunctions *PngCodec() {
  const Library *png = (*image_base)->png;
  return png ? GetPngFunctions(png) : nullptr;
}
const TiffFunctions *TiffCodec() {
  const Library *tiff = (*image_base)->tiff;
  return tiff ? GetTiffFunctions(tiff) : nullptr;
}

int IMG_Version() { return LIBRARY_NUMBER; }

// The size is that of ImageBase, not LibraryBase: the hooks cast to it and keep their library
// pointers in the part behind.
static constinit const InitTable init = {sizeof(ImageBase), kVectors, nullptr, FrameInit};
extern "C" __attribute__((visibility("default"))) constinit const Resident resident =
    MakeResident(&resident, "vyr3_image.library", "$VER: " LIBRARY_ID, 3, LIBRARY_REVISION, &init);
