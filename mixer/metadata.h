// What sound files tell about themselves, as properties of their audio.
#pragma once
#include <vyr3_mixer.h>

#include "stream_part.h"

// Where a file puts what it tells.
struct MIX_Fields {
  VYR_PropertiesID props;
  int left = 2048;  // a file with more was made to waste time
};

// A loop that a file asks for; in frames.
struct MIX_LoopInfo {
  int64_t start, end, length;
  int64_t count;  // how often it is played; -1 for ever
  bool active;
};

// Reads the tags before and behind the sound, and narrows the part to what lies between them. io is the part's
// stream; it is left anywhere. False when nothing could be read.
bool MIX_ReadMetadataTags(VYR_IOStream *io, MIX_Fields *fields, MIX_StreamPart *part);

// The same for a tag in the next length bytes of a file. False with an error when the stream can't be used.
bool MIX_ReadTagChunk(VYR_IOStream *io, MIX_Fields *fields, uint32_t length);

// Comments of the form NAME=value. Also finds the loop.
void MIX_ReadVorbisComments(MIX_Fields *fields, int rate, const char *vendor, const char *const *comments, int count,
                            MIX_LoopInfo *loop);
