// The formats of this library.
#include "format.h"

// Gathers the entries that the formats' own files define into one table, which is walked up to the
// null.
const ImageFormat *const kImageFormats[] = {
    &kTGAFormat, &kAVIFFormat, &kCURFormat,  &kICOFormat, &kBMPFormat, &kGIFFormat, &kJPGFormat, &kJPEGFormat,
    &kJXLFormat, &kLBMFormat,  &kPCXFormat,  &kPNGFormat, &kPNMFormat, &kSVGFormat, &kTIFFormat, &kXCFFormat,
    &kXPMFormat, &kXVFormat,   &kWEBPFormat, &kQOIFormat, &kANIFormat, nullptr};
