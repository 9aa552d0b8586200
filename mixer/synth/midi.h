// The events of a MIDI file, at the frames where they are heard. Any thread.
#pragma once
#include <vyr3/atomic.h>
#include <vyr3/iostream.h>

#include "instrument.h"

enum Synth_EventType : uint8_t {
  kNothing,
  kNoteOn,          // note, velocity; 0 ends it
  kNoteOff,         // note, velocity
  kKeyPressure,     // note, pressure
  kMainVolume,      // value
  kPanning,         // value
  kPedal,           // 1 down, 0 up
  kExpression,      // value
  kPitchWheel,      // low and high 7 bits
  kProgram,         // number; on drum channels that of the drum set
  kTempo,           // only while the file is read
  kPitchBendRange,  // semitones
  kAllSoundsOff,
  kResetControllers,
  kAllNotesOff,
  kBank,  // number
  kEndOfSong = 99
};

struct Synth_Event {
  int time;  // in frames
  uint8_t channel, type, a, b;
};

constexpr int kDrumChannel = 9;

// An instrument of a song. Each is looked for once.
struct Synth_Slot {
  Synth_Instrument *instrument;
  bool looked_for;
};

// What a file says: shared by all who play it, and never changed by them.
struct Synth_Score {
  VYR_AtomicInt uses;
  Synth_Output output;
  Synth_Event *events;                   // the last one is kEndOfSong
  int length;                            // in frames
  Synth_Slot *slots[2][128];             // by Synth_BankKind and bank: null, or 128
  Synth_Instrument *default_instrument;  // for programs that have none
};

// Fills in the events and the slots that they need. False when it's no MIDI file or a damaged one, or memory is short.
bool Synth_ReadMidiFile(VYR_IOStream *io, Synth_Score *score);
