// A synthesizer for MIDI files, with instruments from GUS patches or a SoundFont. It knows nothing of the mixer.
//
// The instruments belong to the opener: Synth_Init and Synth_Exit are for one thread, while there are no songs. Songs
// may be loaded, copied and freed by any thread; each plays on one at a time.
#pragma once
#include <vyr3/audio.h>
#include <vyr3/iostream.h>

struct Synth_Song;

// Takes all instruments from this SoundFont; null gives it up again. 0, or -1 when it can't be used.
int Synth_InitSoundFont(const char *path);
// Reads the configuration file, null for the usual one; with a SoundFont none is needed. 0, or below 0 when there is
// none or a line in it is wrong; then nothing is left of it.
int Synth_Init(const char *config);
void Synth_Exit();

// The MIDI file that begins at the stream's place, and the instruments that it needs. The stream isn't needed
// afterwards. Spec: what comes out, one or two channels. Null when it can't be read, with an error when spec or memory
// is why.
Synth_Song *Synth_LoadSong(VYR_IOStream *io, const VYR_AudioSpec *spec);
// The same song once more, to be played on its own; null with an error.
Synth_Song *Synth_CopySong(const Synth_Song *song);
void Synth_FreeSong(Synth_Song *song);

int Synth_GetSongLength(const Synth_Song *song);  // in frames

void Synth_Start(Synth_Song *song);
// Plays on from that frame, as if all before had been played; only notes that began there are missing.
void Synth_Seek(Synth_Song *song, int64_t frame);
// Fills the buffer. How many bytes: fewer at the end of the song, then 0.
int Synth_PlaySome(Synth_Song *song, void *buffer, int size);
