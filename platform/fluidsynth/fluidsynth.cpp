// fluidsynth.library over the FluidSynth that is installed on this machine, found when the library is opened. Any task.
#include <dlfcn.h>
#include <proto/fluidsynth.h>

#include <cstring>

#include "platform/exec/system_libraries.h"

inline namespace morphos {
namespace {
template <class Function>
bool Find(void *object, const char *name, Function *function) {
  *function = reinterpret_cast<Function>(dlsym(object, name));
  return *function != nullptr;
}

// It stays loaded: it has threads and settings of its own.
bool Load(FluidFunctions &found) {
  void *object = dlopen("libfluidsynth.so.3", RTLD_NOW | RTLD_LOCAL);
  bool whole = object;
#define FIND(name) whole = whole && Find(object, #name, &found.name)
  FIND(new_fluid_settings);
  FIND(delete_fluid_settings);
  FIND(fluid_settings_setint);
  FIND(fluid_settings_setnum);
  FIND(fluid_settings_setstr);
  FIND(new_fluid_synth);
  FIND(delete_fluid_synth);
  FIND(new_fluid_defsfloader);
  FIND(fluid_sfloader_set_callbacks);
  FIND(fluid_synth_add_sfloader);
  FIND(fluid_synth_sfload);
  FIND(fluid_synth_system_reset);
  FIND(fluid_synth_write_float);
  FIND(new_fluid_player);
  FIND(delete_fluid_player);
  FIND(fluid_player_add_mem);
  FIND(fluid_player_play);
  FIND(fluid_player_stop);
  FIND(fluid_player_get_status);
  FIND(fluid_player_seek);
  FIND(fluid_audio_driver_register);
  FIND(fluid_set_log_function);
#undef FIND
  return whole;
}

// Written under Forbid, by the first successful open.
FluidFunctions functions;
decltype(functions.fluid_settings_setstr) set_string;
bool loaded = false;

// Versions before the one that we stand for would complain about a setting that they don't know.
int SetString(FluidSettings *settings, const char *name, const char *value) {
  return strcmp(name, "synth.reverb.engine") ? set_string(settings, name, value) : FLUID_FAILED;
}
}  // namespace

bool HasFluidSynth() {
  if (loaded) return true;
  loaded = Load(functions);
  set_string = functions.fluid_settings_setstr;
  functions.fluid_settings_setstr = SetString;
  return loaded;
}
const FluidFunctions *GetFluidFunctions(const Library *) { return loaded ? &functions : nullptr; }
}  // namespace morphos
