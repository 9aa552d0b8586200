// The hand from outside on ahi.device. Any thread; everything holds for the whole process. The libraries never use it.
//
// SetMissing("ahi.device", true) pulls it out: it can't be opened, and the requests of those who have it come back with
// an error. FailCalls (control_exec.h) knows "OpenDevice ahi.device", "CMD_READ" and "CMD_WRITE".
#pragma once
#include <cstdint>

inline namespace morphos {
#pragma GCC visibility push(default)

// What is played from now on goes into a WAV file ("/dev/null": nowhere), at the pace of a real device and with the
// silence between the sounds. Null: to the machine's sound system again, and without one nowhere. The file is complete
// when the unit is closed. It takes one unit at a time, and starts anew when the sound's format changes.
// The environment variable MORPHOS_SOUND names such a file for a whole run.
void PlayToFile(const char *path);

// Recordings take their sound from a WAV file with 16 or 32 bits, then silence. Null: from the sound system again.
// False when it can't be read.
bool RecordFromFile(const char *path);

enum AudioPace {
  AUDIO_REAL_TIME,
  AUDIO_SIMULATED,  // a sound ends as soon as the next one waits, and the machine's clock moves on by its length
  AUDIO_AT_ONCE,    // requests come back at once, as from an output that leads nowhere
};
void SetAudioPace(AudioPace pace);

// What the user prefers, as the preferences program writes it. The mode says bits and channels; 0 is 16 bits, stereo.
constexpr uint32_t AudioMode(int bits, int channels) { return 0x10000 | channels << 8 | bits; }
bool SetAudioPreferences(uint32_t mode, uint32_t frequency);

struct AudioState {
  uint32_t mode, frequency;  // the output that holds now
  int open_units;
  uint64_t gaps;  // how often a linked sound came too late
};
AudioState GetAudioState();

#pragma GCC visibility pop
}  // namespace morphos
