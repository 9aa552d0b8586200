// MIDI files, played by the library's own synthesizer.
#include <vyr3/environment.h>

#include <cstring>

#include "../decoder.h"
#include "../synth/synth.h"
#include "base/errors.h"
#include "base/stream.h"

// Plays MIDI files through the synthesizer, which has to be initialised before a song is loaded.
// Loading makes one song from the stream, and each track plays a copy of it, so tracks don't move
// each other's position. Songs and copies are freed on their own, the synthesizer itself by the
// last function in the table.
static bool MIX_SYNTH_Init() {
  const char *soundfont = VYR_LookupEnvironmentVariable("TIMIDITY_SOUNDFONT");
  // From both calls, a result other than zero means failure. A sound font is optional, but one
  // that is named and can't be used fails the whole decoder.
  if (soundfont && Synth_InitSoundFont(soundfont)) return false;
  return !Synth_Init(VYR_LookupEnvironmentVariable("TIMIDITY_CFG"));
}

static bool MIX_SYNTH_InitAudio(VYR_IOStream *io, VYR_AudioSpec *spec, VYR_PropertiesID, int64_t *duration_frames,
                                void **audio_state) {
  char id[4];
  if (!io || ReadUpTo(io, id, 4) < 4) return false;
  if (memcmp(id, "MThd", 4)) return VYR_SetError("Not a MIDI audio stream");
  // The check has used up the first four bytes, and the loader needs them again.
  if (VYR_SeekIO(io, 0, VYR_IO_SEEK_START) < 0) return false;
  spec->format = VYR_AUDIO_S32BE;
  spec->channels = 2;
  // The loader gets the spec, so format and channels have to be filled in before.
  Synth_Song *song = Synth_LoadSong(io, spec);
  if (!song) return false;
  *duration_frames = Synth_GetSongLength(song);
  *audio_state = song;
  return true;
}

static void MIX_SYNTH_QuitAudio(void *audio_state) { Synth_FreeSong(static_cast<Synth_Song *>(audio_state)); }

static bool MIX_SYNTH_InitTrack(void *audio_state, VYR_IOStream *, const VYR_AudioSpec *, VYR_PropertiesID,
                                void **track_state) {
  Synth_Song *song = Synth_CopySong(static_cast<Synth_Song *>(audio_state));
  if (!song) return VYR_SetError("Synth_LoadSong failed");
  Synth_Start(song);
  *track_state = song;
  return true;
}

static bool MIX_SYNTH_Decode(void *track_state, VYR_AudioStream *stream) {
  char buffer[2048];
  const int size = Synth_PlaySome(static_cast<Synth_Song *>(track_state), buffer, sizeof buffer);
  // A size of zero or less ends the track, as does a stream that doesn't take the data.
  return size > 0 && VYR_PutAudioStreamData(stream, buffer, size);
}

static bool MIX_SYNTH_Seek(void *track_state, int64_t frame) {
  Synth_Seek(static_cast<Synth_Song *>(track_state), frame);
  return true;
}

static void MIX_SYNTH_QuitTrack(void *track_state) { Synth_FreeSong(static_cast<Synth_Song *>(track_state)); }

const MIX_Decoder kTimidityDecoder = {
    "TIMIDITY",     MIX_SYNTH_Init, MIX_SYNTH_InitAudio, MIX_SYNTH_InitTrack, MIX_SYNTH_Decode,
    MIX_SYNTH_Seek, nullptr,        MIX_SYNTH_QuitTrack, MIX_SYNTH_QuitAudio, Synth_Exit};
