// The thumbnails of XV, for reading: a text, and a byte a pixel. Any thread; a stream belongs to one at a time.
#include <vyr3/scan.h>

#include "format.h"
#include "picture.h"

constexpr size_t kLongestLine = 1024;

// Without its end, and without carriage returns.
static bool ReadLine(BlockReader &in, char (&line)[kLongestLine + 1]) {
  // A line that fills the buffer fails, so 1023 characters are the most it can keep. One that the
  // file ends without a line feed fails too.
  for (size_t length = 0; length < kLongestLine && !in.AtEnd();) {
    char character = char(in.Get8());
    if (character == '\n') return line[length] = 0, true;
    if (character != '\r') line[length++] = character;
  }
  return false;
}
// For a line already read; the other StartsWith looks at a stream. A line shorter than start
// simply differs at its 0.
static bool StartsWith(const char *line, const char *start) { return !strncmp(line, start, strlen(start)); }

static bool ReadHeader(BlockReader &in, int *width, int *height) {
  char line[kLongestLine + 1];
  *width = *height = 0;
  if (!ReadLine(in, line) || !StartsWith(line, "P7 332")) return false;
  do {
    // If the end mark never comes, ReadLine fails at the end of the file and so ends the loop.
    if (!ReadLine(in, line) || StartsWith(line, "#BUILTIN:")) return false;
  } while (!StartsWith(line, "#END_OF_COMMENTS"));
  // Anything behind the two numbers is ignored.
  return ReadLine(in, line) && VYR_ScanString(line, "%d %d", width, height) == 2 && *width > 0 && *height > 0;
}

bool IMG_IsXV(VYR_IOStream *source) {
  if (!StartsWith(source, "P7 332", 6)) return false;
  int64_t place = VYR_TellIO(source);
  int width, height;
  BlockReader in(source);
  bool found = ReadHeader(in, &width, &height);
  // The reader has moved the stream, so it goes back whether or not the header fits; the seek
  // stands first for that reason.
  return VYR_SeekIO(source, place, VYR_IO_SEEK_START) == place && found;
}

static bool Load(VYR_IOStream *source, BlockReader &in, OwnedSurface &surface) {
  int width, height;
  if (!ReadHeader(in, &width, &height)) return VYR_SetError("Unsupported image format");
  // Refuses sizes that the source can't fill before a surface is made for them.
  if (!CanHold(source, double(width) * height, 1)) return VYR_SetError("Couldn't read image data");
  surface.Reset(VYR_CreateSurface(width, height, VYR_PIXELFORMAT_RGB332));
  if (!surface) return VYR_SetOutOfMemoryError();
  for (int y = 0; y < height; ++y) {
    // Row by row, since a surface's rows may lie further apart than the width. The bytes already
    // are RGB332 pixels and need no conversion.
    if (in.Read(RowOf(surface.Get(), y), size_t(width)) != size_t(width)) {
      return VYR_SetError("Couldn't read image data");
    }
  }
  return true;
}

VYR_Surface *IMG_LoadXVFromStream(VYR_IOStream *source) {
  return LoadPicture(source, [source](BlockReader &in, OwnedSurface &surface) { return Load(source, in, surface); });
}
const ImageFormat kXVFormat = {"XV", IMG_IsXV, IMG_LoadXVFromStream};
