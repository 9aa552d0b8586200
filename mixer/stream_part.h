// A stream that shows a part of another one. One user at a time.
#pragma once
#include <vyr3/iostream.h>

#include "frame/opener.h"

struct MIX_StreamPart {
  Opener *opener;  // first, for OwnCallback
  VYR_IOStream *parent;
  int64_t start, length;  // in the parent; length -1: all of it, however large it is or gets
  int64_t position;       // in the part
  bool failed;            // the parent could once not be read or moved
  bool hurries;           // reads don't wait until the parent is ready: for the pass that mixes
};

// Shows the parent from its place to its end; null with an error. The record must outlive the stream; closing that
// leaves the parent open.
VYR_IOStream *MIX_OpenStreamPart(MIX_StreamPart *part, VYR_IOStream *parent);
// The same for a known part, which stands at its start; start and length -1: all of the parent, where it stands.
VYR_IOStream *MIX_OpenKnownPart(MIX_StreamPart *part, VYR_IOStream *parent, int64_t start, int64_t length);

// Shows another part from now on; the part's position is then its start. False with an error.
bool MIX_MoveStreamPart(MIX_StreamPart *part, int64_t start, int64_t length);

// The bytes of a stream that lies in memory; null for others.
void *MIX_GetIOStreamMemory(VYR_IOStream *io, size_t *size);
