// fluidsynth.library: plays MIDI files with the instruments of a SoundFont. The library's base leads to its functions.
#pragma once
#include <proto/exec.h>

inline namespace morphos {
#pragma GCC visibility push(default)

struct FluidSettings;
struct FluidSynth;
struct FluidPlayer;
struct FluidLoader;
enum : int { FLUID_FAILED = -1, FLUID_OK = 0, FLUID_PLAYER_PLAYING = 1 };
enum : int { FLUID_PANIC, FLUID_ERR, FLUID_WARN, FLUID_INFO, FLUID_DBG, FLUID_LEVELS };

using FluidLog = void (*)(int level, const char *message, void *data);
using FluidOpen = void *(*)(const char *name);  // null: not this loader's
using FluidRead = int (*)(void *to, long long size, void *handle);
using FluidSeek = int (*)(void *handle, long long offset, int whence);
using FluidTell = long long (*)(void *handle);
using FluidClose = int (*)(void *handle);

// Each int is FLUID_OK or FLUID_FAILED, unless it says otherwise.
struct FluidFunctions {
  FluidSettings *(*new_fluid_settings)();
  void (*delete_fluid_settings)(FluidSettings *settings);
  int (*fluid_settings_setint)(FluidSettings *settings, const char *name, int value);
  int (*fluid_settings_setnum)(FluidSettings *settings, const char *name, double value);
  int (*fluid_settings_setstr)(FluidSettings *settings, const char *name, const char *value);

  FluidSynth *(*new_fluid_synth)(FluidSettings *settings);
  void (*delete_fluid_synth)(FluidSynth *synth);
  FluidLoader *(*new_fluid_defsfloader)(FluidSettings *settings);
  int (*fluid_sfloader_set_callbacks)(FluidLoader *loader, FluidOpen open, FluidRead read, FluidSeek seek,
                                      FluidTell tell, FluidClose close);
  void (*fluid_synth_add_sfloader)(FluidSynth *synth, FluidLoader *loader);           // takes the loader
  int (*fluid_synth_sfload)(FluidSynth *synth, const char *name, int reset_presets);  // its number, or FLUID_FAILED
  int (*fluid_synth_system_reset)(FluidSynth *synth);  // ends all notes; programs and controllers are as at first
  int (*fluid_synth_write_float)(FluidSynth *synth, int frames, void *left, int left_offset, int left_step, void *right,
                                 int right_offset, int right_step);

  FluidPlayer *(*new_fluid_player)(FluidSynth *synth);
  void (*delete_fluid_player)(FluidPlayer *player);
  int (*fluid_player_add_mem)(FluidPlayer *player, const void *file, size_t size);  // copies it
  int (*fluid_player_play)(FluidPlayer *player);
  int (*fluid_player_stop)(FluidPlayer *player);
  int (*fluid_player_get_status)(FluidPlayer *player);
  int (*fluid_player_seek)(FluidPlayer *player, int ticks);

  int (*fluid_audio_driver_register)(const char **drivers);  // those that may be used; ends with null
  FluidLog (*fluid_set_log_function)(int level, FluidLog function, void *data);  // for all tasks; returns the former
};
const FluidFunctions *GetFluidFunctions(const Library *fluidsynth_library);

#pragma GCC visibility pop
}  // namespace morphos
