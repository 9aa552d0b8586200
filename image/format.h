// What a picture format offers. A format is one file that fills in one entry, and a line in formats.cpp.
#pragma once
#include <vyr3_image.h>

struct AnimationFormat;

struct ImageFormat {
  const char *type;
  // Whether the stream holds it; the stream is back at its place afterwards. Null: only the type tells.
  bool (*detect)(VYR_IOStream *source);
  // Leaves the stream open; null with an error. Null itself: its files hold only animations.
  VYR_Surface *(*load)(VYR_IOStream *source);
  // Writes a surface that IMG_CheckSurfaceForSave accepted and leaves the stream open. Null: can't be written.
  bool (*save)(VYR_Surface *surface, VYR_IOStream *destination);
  const char *why_not;               // the error when save is null, if there is more to say than "unsupported"
  const AnimationFormat *animation;  // animation.h; null: its files hold one picture
};
extern const ImageFormat kANIFormat, kAVIFFormat, kBMPFormat, kCURFormat, kGIFFormat, kICOFormat, kJPEGFormat,
    kJPGFormat, kJXLFormat, kLBMFormat, kPCXFormat, kPNGFormat, kPNMFormat, kQOIFormat, kSVGFormat, kTGAFormat,
    kTIFFormat, kWEBPFormat, kXCFFormat, kXPMFormat, kXVFormat;

// In the order in which they are tried; the list ends with null.
extern const ImageFormat *const kImageFormats[];

bool IMG_CheckSurfaceForSave(VYR_Surface *surface);
// Files hold sRGB colours: linear light, deep colours and video become that, as a new surface.
VYR_Surface *IMG_ConvertForSave(VYR_Surface *surface);
// Takes the surface and gives it, or another one, back as a camera held it (EXIF's numbers); null with an error.
VYR_Surface *IMG_ApplyOrientation(VYR_Surface *surface, int orientation);

// One format's own functions for applications: all checks come before an existing file is touched.
bool SaveToFile(VYR_Surface *surface, const char *file, const ImageFormat &format);
bool SaveToStream(VYR_Surface *surface, VYR_IOStream *destination, bool closeio, const ImageFormat &format);
