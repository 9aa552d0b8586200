// Instruments: the recordings that a song plays, ready for its rate. Songs of one rate share them. Any thread.
#pragma once
#include <cstddef>
#include <cstdint>

#include "config.h"

// Places in a recording have 12 fraction bits.
constexpr int kFraction = 12;

enum Synth_SampleFlags : uint8_t {  // as in patch files
  k16Bit = 0x01,
  kUnsigned = 0x02,
  kLooping = 0x04,
  kPingPong = 0x08,
  kReverse = 0x10,
  kSustain = 0x20,
  kEnvelope = 0x40
};

struct Synth_Sample {
  int16_t *pcm;                        // two more stand behind the last one
  bool borrowed;                       // pcm belongs to an earlier sample of the instrument
  int64_t length, loop_from, loop_to;  // the length is at least one frame
  int rate;                            // 0: pcm already has the song's
  int key_low, key_high, key_root;     // in 1/1000 Hz
  uint8_t softest, loudest;            // velocities that it is for
  int env_rates[6], env_levels[6];     // the steps in each control period, and where they lead; full is 2^30
  int trem_sweep, trem_step;           // in each control period; 2^16 is all of the depth, 2^15 one wave
  int vib_sweep, vib_period;           // frames for 1/64 of a wave
  int trem_depth, vib_depth;           // 1/512, and 1/64 of a semitone
  float gain;
  uint8_t flags;
  int8_t pan;         // 0 left to 127 right
  int8_t fixed_note;  // 0: none
};

struct Synth_Instrument {
  // Guarded by the shelf's lock.
  Synth_Instrument *next;
  int uses;
  // What it was loaded for.
  int number, rate;
  // Never changed once it's on the shelf.
  bool layered;  // a note plays all samples that have it in their range, not just one
  int samples;
  Synth_Sample *sample;
  size_t bytes;
};

// What instruments are loaded for.
struct Synth_Output {
  int rate;
  int control_ratio;   // frames in a control period
  bool out_of_memory;  // set by whoever ran out of it
};

// A program of a tone bank, or a note of a drum set; null when none is configured or its file is no good. Give it back
// with Synth_DropInstrument.
Synth_Instrument *Synth_TakeInstrument(Synth_Output *output, Synth_BankKind kind, int bank, int number);
Synth_Instrument *Synth_TakeDefaultInstrument(Synth_Output *output);
void Synth_DropInstrument(Synth_Instrument *instrument);
// Whether anything is configured for the bank.
bool Synth_HasBank(Synth_BankKind kind, int bank);

// ---- For those who load them ----

Synth_Instrument *Synth_LoadPatch(Synth_Output *output, const Synth_BankEntry &entry);

// Null with out_of_memory set.
Synth_Instrument *Synth_CreateInstrument(Synth_Output *output, int samples);
void Synth_FreeInstrument(Synth_Instrument *instrument);
// Room for a recording and for the two behind it; an empty one has a silent frame.
int16_t *Synth_AllocatePcm(Synth_Output *output, Synth_Instrument *instrument, size_t frames);
// Makes sure that a loop lies in the recording, and that what follows its end goes on smoothly.
void Synth_CheckLoop(Synth_Sample *sample);
// Brings a recording that is always played at one pitch to the song's rate.
void Synth_PreResample(Synth_Output *output, Synth_Instrument *instrument, Synth_Sample *sample);

int Synth_NoteFrequency(double note);  // in 1/1000 Hz
int Synth_LimitEnvelope(int64_t value);
