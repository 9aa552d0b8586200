// What a track plays: a sound with a decoder's state of its own, or a stream of the application. Made and ended by one
// thread; in between, any thread that is inside the room.
#pragma once
#include "room.h"
#include "stream_part.h"

struct Input : Mortal {
  MIX_Audio *audio;         // a share of it; null for an application's stream
  VYR_AudioStream *stream;  // gives the floats; the application's own without an audio, null once that has ended
  VYR_PropertiesID notes;   // the application's stream tells its end there
  VYR_AudioSpec spec;       // of these floats
  // Guarded by busy:
  SignalSemaphore busy;
  void *state;              // the decoder's
  VYR_IOStream *io, *file;  // what the decoder reads; what lies behind it
  MIX_StreamPart part;      // between the two, if io isn't the file itself
  bool closeio, at_start;
  bool ended;  // for the application's stream guarded by the room
};

// False for sounds that were left in a file.
bool NeedsNoFile(const MIX_Audio *audio);

// A stream that lives on when vyr3's audio ends. Null with an error.
VYR_AudioStream *CreateOwnStream(const VYR_AudioSpec &from, const VYR_AudioSpec &to);

// An input that stands at the sound's start. file (may be null) holds the sound unless the audio does. With closeio it
// is closed with the input, or at once on failure. Null with an error. Best done outside of the room: it may take long.
Input *CreateInput(MIX_Audio *audio, VYR_IOStream *file, bool closeio);
Input *CreateStreamInput(VYR_AudioStream *stream);

// Null is ignored. Afterwards the application may close a file of its own.
void EndInput(Input *input);

// Each false with an error. What was decoded before is dropped.
bool SeekInput(Input *input, int64_t frame);
bool JumpToOrder(Input *input, int order);

// Up to count frames; 0 when there is nothing left, or nothing now.
int ReadInput(Input *input, float *out, int count);
