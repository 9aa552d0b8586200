// Which patch plays which program, and where files lie. Written by Synth_Init alone, then only read.
#pragma once
#include <vyr3/iostream.h>

#include "frame/opener.h"

// One program of a tone bank, or one note of a drum set. -1 leaves a choice to the patch.
struct Synth_BankEntry {
  char *name;  // of the patch; null when there is none
  int note;    // always plays this one
  int amp;     // percent
  int pan;     // 0 left to 127 right
  int strip_loop, strip_envelope, strip_tail;
};

struct Synth_PathEntry {
  Synth_PathEntry *next;
  char dir[];
};

enum Synth_BankKind { kToneBank, kDrumSet };

struct Synth_Config {
  Synth_BankEntry *banks[2][128];  // by Synth_BankKind; each has 128 entries
  Synth_PathEntry *paths;          // the first is searched first
  char default_instrument[256];
  int files_read;
};
extern PerOpener<Synth_Config> synth_config;

// A configuration, patch or SoundFont file, also from the folders that were named; null when there is none.
VYR_IOStream *Synth_OpenFile(const char *name);
