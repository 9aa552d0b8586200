// The SoundFont of an opener. Its file stays open: each instrument is read when the first song needs it.
#pragma once
#include "instrument.h"

bool Synth_HasSoundFont();
void Synth_CloseSoundFont();  // forgets the rules, too

// 0: its instruments come before patches; above: only where there is no patch.
void Synth_SetSoundFontOrder(int order);

// An order of its own for a preset, or for one key of a drum set. Later rules come first. False without memory.
struct Synth_FontRule {
  static constexpr int kExclude = INT32_MIN;  // as order: leaves it out
  int order;                                  // below 0: as for the whole file
  int bank, preset, key;                      // bank 128 has the drum sets; preset and key -1: any
};
bool Synth_AddFontRule(const Synth_FontRule &rule);

bool Synth_SoundFontHasBank(Synth_BankKind kind, int bank);

// What the file has for a program or a drum, if it comes first (or not) by the rules; null otherwise.
Synth_Instrument *Synth_LoadSoundFontInstrument(Synth_Output *output, bool first, Synth_BankKind kind, int bank,
                                                int number);
