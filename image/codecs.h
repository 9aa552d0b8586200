// The system's codec libraries, as far as they could be opened. Any thread of the opener.
#pragma once
#include <proto/png.h>

const PngFunctions *PngCodec();  // null: png.library is missing
