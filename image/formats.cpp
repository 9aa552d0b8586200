// The formats of this library.
#include "format.h"

const ImageFormat *const kImageFormats[] = {&kAVIFFormat, &kBMPFormat, &kJXLFormat, &kPNGFormat, &kSVGFormat, nullptr};
