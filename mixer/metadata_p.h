// What the readers of tags share. Their streams are those of MIX_ReadMetadataTags.
#pragma once
#include "base/stream.h"
#include "metadata.h"

// Each reads one tag and returns how many bytes it takes up; 0 when there is none. At the stream's start:
int64_t MIX_ReadID3v2(VYR_IOStream *io, MIX_Fields *fields, int64_t length);
int64_t MIX_ReadLeadingAPE(VYR_IOStream *io, MIX_Fields *fields, int64_t length);
// At its end:
int64_t MIX_ReadTrailingAPE(VYR_IOStream *io, MIX_Fields *fields, int64_t length);

// Numbers of which nothing is left over; false for all else.
bool MIX_ParseWholeNumber(const char *text, int64_t *number);

// Stores "3" or "3/12" as the number of the track, and of all tracks. False when there is no number above 0.
bool MIX_SetTrackNumbers(VYR_PropertiesID props, const char *text);

// Stores text up to its first zero, unless it is empty.
void MIX_SetText(VYR_PropertiesID props, const char *key, const char *charset, const void *text, size_t size);
// The same for a Latin-1 field that may be filled up with spaces.
void MIX_SetField(VYR_PropertiesID props, const char *key, const void *text, size_t size);

// Reads all of it, from a place that may also lie before the start; then the result is false.
inline bool ReadAt(VYR_IOStream *io, int64_t place, void *to, size_t size) {
  return place >= 0 && VYR_SeekIO(io, place, VYR_IO_SEEK_START) == place && ReadUpTo(io, to, size) == size;
}
