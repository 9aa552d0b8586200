// One voice: a recording that sounds. A voice belongs to its song, which one thread plays at a time.
#pragma once
#include "instrument.h"
#include "resample.h"

// Levels of voices, and of their sum. A voice is at most 2^22 loud, so hundreds of them fit into 32 bits.
constexpr int kMostLevel = 8191, kFullBits = 22;

enum Synth_VoiceState : uint8_t {
  kFree,
  kOn,
  kSustained,  // released, but the pedal holds it
  kOff,        // released
  kDying       // fades out within kFadeFrames
};
constexpr int kFadeFrames = 20;

struct Synth_Voice {
  Synth_VoiceState state;
  uint8_t channel, note, velocity, pan;
  int frequency;  // of the note, in 1/1000 Hz
  const Synth_Sample *sample;
  Synth_Cursor cursor;
  double speed;  // without vibrato; 4096 is that of the recording
  int fade;      // frames left of a dying voice
  // In steps of a control period.
  int control_left;  // frames
  int env_stage, env_level, env_target, env_step;
  int trem_sweep, trem_sweep_place, trem_phase;
  // Vibrato changes the speed 64 times a wave. Its steps are kept, once it is at its full depth.
  int vib_sweep, vib_sweep_place, vib_phase, vib_left;
  int vib_steps[32];
  float amp_left, amp_right, trem_gain;
  int level_left, level_right;
};

void Synth_StartVoice(Synth_Voice *voice, const Synth_Sample *sample);
void Synth_SetVoiceSpeed(Synth_Voice *voice, double frequency, int rate);  // in 1/1000 Hz
void Synth_SetVoiceVolume(Synth_Voice *voice, float left, float right);
void Synth_ReleaseVoice(Synth_Voice *voice);
void Synth_KillVoice(Synth_Voice *voice);

// Adds the next frames, at most kSynthMostFrames.
void Synth_MixVoice(Synth_Voice *voice, int control_ratio, int32_t *left, int32_t *right, int count);
