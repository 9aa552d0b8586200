// The system's codec libraries, as far as they could be opened. Any thread of the opener.
#pragma once
#include <proto/fluidsynth.h>
#include <proto/vorbisfile.h>

#include "frame/library.h"

struct CodecBase : LibraryBase {
  Library *vorbisfile, *fluidsynth;
  // In the shared base, guarded by its semaphore: FluidSynth has one log for the whole machine.
  int fluid_users;
  FluidLog fluid_logs[FLUID_LEVELS];  // those before ours
};
void OpenCodecs(CodecBase *base);
void CloseCodecs(CodecBase *base);

const VorbisFunctions *VorbisCodec();  // null: vorbisfile.library is missing, which is behind all Ogg files
const FluidFunctions *FluidCodec();    // null: fluidsynth.library is missing or too old

// Lets FluidSynth log through vyr3 until as many calls of EndFluidLog.
void BeginFluidLog();
void EndFluidLog();
