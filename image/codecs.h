// The system's codec libraries, as far as they could be opened. Any thread of the opener.
#pragma once
#include <proto/jfif.h>
#include <proto/png.h>
#include <proto/tiff.h>

// Null: the library is missing.
const JfifFunctions *JfifCodec();
const PngFunctions *PngCodec();
const TiffFunctions *TiffCodec();
