// Opens the codec libraries for each opener, and takes what FluidSynth has to say.
#include "codecs.h"

#include <vyr3/log.h>

#include <utility>

static PerOpener<CodecBase *> codec_base;

void OpenCodecs(CodecBase *base) {
  *codec_base = base;
  base->vorbisfile = OpenLibrary("vorbisfile.library", 0);
  base->fluidsynth = OpenLibrary("fluidsynth.library", 2);
  const Library *fluid = base->fluidsynth;
  if (fluid && fluid->version == 2 && fluid->revision < 601) CloseLibrary(std::exchange(base->fluidsynth, nullptr));
}

void CloseCodecs(CodecBase *base) {
  CloseLibrary(std::exchange(base->vorbisfile, nullptr));
  CloseLibrary(std::exchange(base->fluidsynth, nullptr));
}

const VorbisFunctions *VorbisCodec() {
  const Library *library = (*codec_base)->vorbisfile;
  return library ? GetVorbisFunctions(library) : nullptr;
}
const FluidFunctions *FluidCodec() {
  const Library *library = (*codec_base)->fluidsynth;
  return library ? GetFluidFunctions(library) : nullptr;
}

// FluidSynth calls it on the thread that has called FluidSynth, whose opener is current. Threads of its own have none.
static void Log(int level, const char *message, void *) {
  constexpr VYR_LogPriority kPriorities[] = {VYR_LOG_PRIORITY_ERROR, VYR_LOG_PRIORITY_ERROR, VYR_LOG_PRIORITY_WARN,
                                             VYR_LOG_PRIORITY_DEBUG, VYR_LOG_PRIORITY_DEBUG};
  if (current_opener && level >= 0 && level < FLUID_LEVELS)
    VYR_LogMessage(VYR_LOG_CATEGORY_AUDIO, kPriorities[level], "FluidSynth: %s", message);
}

void BeginFluidLog() {
  auto *shared = static_cast<CodecBase *>((*codec_base)->shared);
  ObtainSemaphore(&shared->semaphore);
  if (!shared->fluid_users++) {
    for (int level = 0; level < FLUID_LEVELS; ++level)
      shared->fluid_logs[level] = FluidCodec()->fluid_set_log_function(level, Log, nullptr);
  }
  ReleaseSemaphore(&shared->semaphore);
}

void EndFluidLog() {
  auto *shared = static_cast<CodecBase *>((*codec_base)->shared);
  ObtainSemaphore(&shared->semaphore);
  if (!--shared->fluid_users) {
    for (int level = 0; level < FLUID_LEVELS; ++level)
      FluidCodec()->fluid_set_log_function(level, shared->fluid_logs[level], nullptr);
  }
  ReleaseSemaphore(&shared->semaphore);
}
