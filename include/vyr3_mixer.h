/* vyr3_mixer: plays many sounds at once. Opened like vyr3 itself; link with vyr3_mixer.

   An audio is a sound: a file, a block of memory, a tone. A track plays one audio at a time, with a gain, a place and
   fades of its own. A mixer adds its tracks up and plays them on a device, or hands the sum to the application.

   Times count in frames: one sample for each channel. Any function may be called from any thread, and from the
   callbacks below, unless it says otherwise. What is destroyed in a callback ends once nobody uses it any more. Things
   may be destroyed in any order: to destroy what has gone with its mixer only sets an error.

   While a callback runs, calls on other threads go on. Those that replace a callback, or stop, refill or destroy what
   it was called for, return when it has: then what it uses may go. Only a stopped callback may outlast a refill.
   MIX_LockMixer waits until its mixer has mixed, with all callbacks. So hold no lock that they want in such a call.
   Hold no lock of a stream that a track plays when you call the mixer: the callbacks of such a stream hold it. */
#ifndef VYR3_MIXER_H
#define VYR3_MIXER_H
#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>
#include <vyr3/audio.h>
#include <vyr3/iostream.h>
#include <vyr3/properties.h>
#ifdef __cplusplus
extern "C" {
#endif

typedef struct MIX_Mixer MIX_Mixer;
typedef struct MIX_Audio MIX_Audio;
typedef struct MIX_Track MIX_Track;
typedef struct MIX_Group MIX_Group;
typedef struct MIX_AudioDecoder MIX_AudioDecoder;

/* -- The library -- */

/* 3003000 is 3.3.0. */
int MIX_Version(void);

/* Call it first. Calls count: the last MIX_Quit destroys all mixers, tracks, audios and decoders. In a callback, or
   while a mixer is locked, that last one does nothing but set an error.

   Before it, wait for threads that load or play; MIX_StopAllTracks lets those go on that wait for the end of a track.
   Call it before VYR_Quit, which ends the devices: tracks there would stand still, and count as playing for ever. */
bool MIX_Init(void);
void MIX_Quit(void);

/* MIDI songs need instruments. These variables of the environment name them when the mixer starts: TIMIDITY_SOUNDFONT a
   SoundFont, TIMIDITY_CFG a list of patch files. */

/* The kinds of files that can be played here, by name: "WAV", "FLAC", ... -1 and NULL with an error. */
int MIX_GetNumAudioDecoders(void);
const char *MIX_GetAudioDecoder(int index);

/* -- Mixers -- */

/* The device that a mixer plays on, 0 for none; number. */
#define MIX_PROP_MIXER_DEVICE_NUMBER "VYR_mixer.mixer.device"

/* A mixer that plays at once on a device of its own choice of format, or near spec if there is one.
   VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK suits most. It starts vyr3's audio if needed. Not in callbacks, nor while a mixer
   is locked. NULL with an error. */
MIX_Mixer *MIX_CreateMixerDevice(VYR_AudioDeviceID devid, const VYR_AudioSpec *spec);

/* A mixer whose sound is fetched with MIX_Generate. */
MIX_Mixer *MIX_CreateMixer(const VYR_AudioSpec *spec);

/* With its tracks, its groups, and the caller's own locks. NULL is ignored. */
void MIX_DestroyMixer(MIX_Mixer *mixer);

/* Mixes the next length bytes into the buffer. Returns how many of them hold sound; silence follows. -1 with an
   error. */
int MIX_Generate(MIX_Mixer *mixer, void *buffer, int length);

/* What comes out of it: the device's format, or that of MIX_CreateMixer. */
bool MIX_GetMixerFormat(MIX_Mixer *mixer, VYR_AudioSpec *spec);
VYR_PropertiesID MIX_GetMixerProperties(MIX_Mixer *mixer);

/* Between these two the mixer mixes nothing, so that changes to several tracks are heard together. Calls nest. Be
   quick: its device waits, and is silent before long. */
void MIX_LockMixer(MIX_Mixer *mixer);
void MIX_UnlockMixer(MIX_Mixer *mixer);

/* A factor for everything, 1 at first; negative ones are refused. The getter returns 1 with an error. */
bool MIX_SetMasterGain(MIX_Mixer *mixer, float gain);
float MIX_GetMasterGain(MIX_Mixer *mixer);

/* How much faster than written everything plays, 0.01 to 100. The getter returns 0 with an error. */
bool MIX_SetMixerFrequencyRatio(MIX_Mixer *mixer, float ratio);
float MIX_GetMixerFrequencyRatio(MIX_Mixer *mixer);

/* Sees the final mix and may change it. NULL: none. */
typedef void (*MIX_PostMixCallback)(void *userdata, MIX_Mixer *mixer, const VYR_AudioSpec *spec, float *pcm,
                                    int samples);
bool MIX_SetPostMixCallback(MIX_Mixer *mixer, MIX_PostMixCallback callback, void *userdata);

/* -- Audios -- */

/* For MIX_LoadAudioWithProperties. They stay among the audio's own properties. */
#define MIX_PROP_AUDIO_LOAD_IOSTREAM_POINTER "VYR_mixer.audio.load.iostream"
#define MIX_PROP_AUDIO_LOAD_PREFERRED_MIXER_POINTER "VYR_mixer.audio.load.preferred_mixer"
#define MIX_PROP_AUDIO_LOAD_PREDECODE_BOOLEAN "VYR_mixer.audio.load.predecode"
#define MIX_PROP_AUDIO_LOAD_CLOSEIO_BOOLEAN "VYR_mixer.audio.load.closeio"
/* Leaves the data in the stream. Play it with MIX_SetTrackIOStream, or through a MIX_AudioDecoder. */
#define MIX_PROP_AUDIO_LOAD_ONDEMAND_BOOLEAN "VYR_mixer.audio.load.ondemand"
#define MIX_PROP_AUDIO_LOAD_SKIP_METADATA_TAGS_BOOLEAN "VYR_mixer.audio.load.skip_metadata_tags"
#define MIX_PROP_AUDIO_LOAD_IGNORE_LOOPS_BOOLEAN "VYR_mixer.audio.load.ignore_loops"
#define MIX_PROP_AUDIO_LOAD_PATH_STRING "VYR_mixer.audio.load.path"
/* The only decoder to try; later the one that was chosen. */
#define MIX_PROP_AUDIO_DECODER_STRING "VYR_mixer.audio.decoder"
/* For the decoder "RAW". */
#define MIX_PROP_DECODER_FORMAT_NUMBER "VYR_mixer.decoder.format"
#define MIX_PROP_DECODER_CHANNELS_NUMBER "VYR_mixer.decoder.channels"
#define MIX_PROP_DECODER_FREQ_NUMBER "VYR_mixer.decoder.freq"
/* For the decoder "FLUIDSYNTH": its SoundFont, as a stream or a file, and a VYR_PropertiesID whose names and values are
   FluidSynth's own settings. */
#define MIX_PROP_DECODER_FLUIDSYNTH_SOUNDFONT_IOSTREAM_POINTER "VYR_mixer.decoder.fluidsynth.soundfont_iostream"
#define MIX_PROP_DECODER_FLUIDSYNTH_SOUNDFONT_PATH_STRING "VYR_mixer.decoder.fluidsynth.soundfont_path"
#define MIX_PROP_DECODER_FLUIDSYNTH_PROPS_NUMBER "VYR_mixer.decoder.fluidsynth.props"
/* For the decoder "SINEWAVE". */
#define MIX_PROP_DECODER_SINEWAVE_HZ_NUMBER "VYR_mixer.decoder.sinewave.hz"
#define MIX_PROP_DECODER_SINEWAVE_AMPLITUDE_FLOAT "VYR_mixer.decoder.sinewave.amplitude"
#define MIX_PROP_DECODER_SINEWAVE_MS_NUMBER "VYR_mixer.decoder.sinewave.ms"

/* What a file tells about itself, among its audio's properties. */
#define MIX_PROP_METADATA_TITLE_STRING "VYR_mixer.metadata.title"
#define MIX_PROP_METADATA_ARTIST_STRING "VYR_mixer.metadata.artist"
#define MIX_PROP_METADATA_ALBUM_STRING "VYR_mixer.metadata.album"
#define MIX_PROP_METADATA_COPYRIGHT_STRING "VYR_mixer.metadata.copyright"
#define MIX_PROP_METADATA_TRACK_NUMBER "VYR_mixer.metadata.track"
#define MIX_PROP_METADATA_TOTAL_TRACKS_NUMBER "VYR_mixer.metadata.total_tracks"
#define MIX_PROP_METADATA_YEAR_NUMBER "VYR_mixer.metadata.year"
#define MIX_PROP_METADATA_DURATION_FRAMES_NUMBER "VYR_mixer.metadata.duration_frames"
#define MIX_PROP_METADATA_DURATION_INFINITE_BOOLEAN "VYR_mixer.metadata.duration_infinite"

/* A new audio, or NULL with an error. Any number of tracks, of any mixer, may play it at once. It is read into memory,
   and decoded there while it plays; predecode does that work now, unless it takes more than 256 MB. mixer may be NULL:
   it only tells which format would suit. After MIX_Init, closeio closes the stream in any case. Streams need to seek:
   read a pipe with VYR_LoadFile, and give the block to MIX_LoadAudioNoCopy. The numbers in errors of files stand in
   vyr3/iostream.h. */
MIX_Audio *MIX_LoadAudio(MIX_Mixer *mixer, const char *path, bool predecode);
MIX_Audio *MIX_LoadAudioFromStream(MIX_Mixer *mixer, VYR_IOStream *io, bool predecode, bool closeio);
MIX_Audio *MIX_LoadAudioWithProperties(VYR_PropertiesID props);

/* A file that lies in memory, used where it is. With free_when_done it is freed with VYR_FreeMemory together with the
   audio; on failure it stays yours. */
MIX_Audio *MIX_LoadAudioNoCopy(MIX_Mixer *mixer, const void *data, size_t datalen, bool free_when_done);

/* Bare samples. */
MIX_Audio *MIX_LoadRawAudio(MIX_Mixer *mixer, const void *data, size_t datalen, const VYR_AudioSpec *spec);
MIX_Audio *MIX_LoadRawAudioFromStream(MIX_Mixer *mixer, VYR_IOStream *io, const VYR_AudioSpec *spec, bool closeio);
MIX_Audio *MIX_LoadRawAudioNoCopy(MIX_Mixer *mixer, const void *data, size_t datalen, const VYR_AudioSpec *spec,
                                  bool free_when_done);

/* A tone; amplitude from 0 to 1, endless for negative ms. */
MIX_Audio *MIX_CreateSineWaveAudio(MIX_Mixer *mixer, int hz, float amplitude, int64_t ms);

/* Gives the audio up. Tracks that play it play on. NULL is an error. */
void MIX_DestroyAudio(MIX_Audio *audio);

VYR_PropertiesID MIX_GetAudioProperties(MIX_Audio *audio);
bool MIX_GetAudioFormat(MIX_Audio *audio, VYR_AudioSpec *spec);

#define MIX_DURATION_UNKNOWN -1
#define MIX_DURATION_INFINITE -2
/* In frames, or one of the above. */
int64_t MIX_GetAudioDuration(MIX_Audio *audio);

/* -- Tracks -- */

/* A new track without input, or NULL with an error. */
MIX_Track *MIX_CreateTrack(MIX_Mixer *mixer);
void MIX_DestroyTrack(MIX_Track *track);

MIX_Mixer *MIX_GetTrackMixer(MIX_Track *track);
VYR_PropertiesID MIX_GetTrackProperties(MIX_Track *track);

/* What the track plays, from its beginning; a playing track goes on with it. NULL takes the input away. What can't be
   played leaves the track as it was. The application's stream stays its own: keep it until the track has another input.
   With closeio the track closes io when it no longer needs it, or at once when this fails. Files are also read while
   the mixer mixes: slow ones are better loaded. The functions behind a file don't call the mixer. */
bool MIX_SetTrackAudio(MIX_Track *track, MIX_Audio *audio);
bool MIX_SetTrackAudioStream(MIX_Track *track, VYR_AudioStream *stream);
bool MIX_SetTrackIOStream(MIX_Track *track, VYR_IOStream *io, bool closeio);
bool MIX_SetTrackRawIOStream(MIX_Track *track, VYR_IOStream *io, const VYR_AudioSpec *spec, bool closeio);

/* The audio, unless it was loaded on demand; the application's stream. NULL if it plays something else. */
MIX_Audio *MIX_GetTrackAudio(MIX_Track *track);
VYR_AudioStream *MIX_GetTrackAudioStream(MIX_Track *track);

/* For MIX_PlayTrack and MIX_PlayTag. Each time may be given in frames or milliseconds of the input; frames win. */
#define MIX_PROP_PLAY_LOOPS_NUMBER "VYR_mixer.play.loops"         /* repetitions; -1 for ever */
#define MIX_PROP_PLAY_MAX_FRAME_NUMBER "VYR_mixer.play.max_frame" /* where each pass ends */
#define MIX_PROP_PLAY_MAX_MILLISECONDS_NUMBER "VYR_mixer.play.max_milliseconds"
#define MIX_PROP_PLAY_START_FRAME_NUMBER "VYR_mixer.play.start_frame"
#define MIX_PROP_PLAY_START_MILLISECOND_NUMBER "VYR_mixer.play.start_millisecond"
#define MIX_PROP_PLAY_LOOP_START_FRAME_NUMBER "VYR_mixer.play.loop_start_frame" /* where repetitions begin */
#define MIX_PROP_PLAY_LOOP_START_MILLISECOND_NUMBER "VYR_mixer.play.loop_start_millisecond"
#define MIX_PROP_PLAY_FADE_IN_FRAMES_NUMBER "VYR_mixer.play.fade_in_frames"
#define MIX_PROP_PLAY_FADE_IN_MILLISECONDS_NUMBER "VYR_mixer.play.fade_in_milliseconds"
#define MIX_PROP_PLAY_FADE_IN_START_GAIN_FLOAT "VYR_mixer.play.fade_in_start_gain"
#define MIX_PROP_PLAY_APPEND_SILENCE_FRAMES_NUMBER "VYR_mixer.play.append_silence_frames"
#define MIX_PROP_PLAY_APPEND_SILENCE_MILLISECONDS_NUMBER "VYR_mixer.play.append_silence_milliseconds"
#define MIX_PROP_PLAY_HALT_WHEN_EXHAUSTED_BOOLEAN "VYR_mixer.play.halt_when_exhausted" /* false: wait for more */
#define MIX_PROP_PLAY_START_ORDER_NUMBER "VYR_mixer.play.start_order" /* tracker modules: which pattern comes first */

/* Starts a track, from the beginning unless the options say otherwise; 0 for none. */
bool MIX_PlayTrack(MIX_Track *track, VYR_PropertiesID options);

/* Plays an audio once, on a track of the mixer's own. */
bool MIX_PlayAudio(MIX_Mixer *mixer, MIX_Audio *audio);

/* Stops at once, or fades out first. */
bool MIX_StopTrack(MIX_Track *track, int64_t fade_out_frames);
bool MIX_StopAllTracks(MIX_Mixer *mixer, int64_t fade_out_ms);

bool MIX_PauseTrack(MIX_Track *track);
bool MIX_PauseAllTracks(MIX_Mixer *mixer);
bool MIX_ResumeTrack(MIX_Track *track);
bool MIX_ResumeAllTracks(MIX_Mixer *mixer);
bool MIX_TrackPlaying(MIX_Track *track); /* false while it is paused */
bool MIX_TrackPaused(MIX_Track *track);

/* The input's frame that plays next; -1 with an error. */
bool MIX_SetTrackPlaybackPosition(MIX_Track *track, int64_t frames);
int64_t MIX_GetTrackPlaybackPosition(MIX_Track *track);

/* Frames up to the input's end; -1 if that isn't known. */
int64_t MIX_GetTrackRemaining(MIX_Track *track);

/* Frames of the current fade that are left, negative while fading out. */
int64_t MIX_GetTrackFadeFrames(MIX_Track *track);

/* Repetitions that are left; -1 for ever. */
bool MIX_SetTrackLoops(MIX_Track *track, int num_loops);
int MIX_GetTrackLoops(MIX_Track *track);

/* A factor for the track, 1 at first; negative ones count as 0. */
bool MIX_SetTrackGain(MIX_Track *track, float gain);
float MIX_GetTrackGain(MIX_Track *track);

/* How much faster than written it plays, 0.01 to 100. */
bool MIX_SetTrackFrequencyRatio(MIX_Track *track, float ratio);
float MIX_GetTrackFrequencyRatio(MIX_Track *track);

/* As VYR_SetAudioStreamOutputChannelMap. */
bool MIX_SetTrackOutputChannelMap(MIX_Track *track, const int *chmap, int count);

/* Plays the track's two channels left and right with these gains. NULL: as usual. */
typedef struct MIX_StereoGains {
  float left, right;
} MIX_StereoGains;
bool MIX_SetTrackStereo(MIX_Track *track, const MIX_StereoGains *gains);

/* Plays the track at a place around the listener: x to the right, y up, z to the back. Up to a distance of 1 it is as
   loud as ever. NULL: as usual. */
typedef struct MIX_Point3D {
  float x, y, z;
} MIX_Point3D;
bool MIX_SetTrack3DPosition(MIX_Track *track, const MIX_Point3D *position);
bool MIX_GetTrack3DPosition(MIX_Track *track, MIX_Point3D *position);

/* Called when a track has ended or was stopped, but not when it is destroyed. */
typedef void (*MIX_TrackStoppedCallback)(void *userdata, MIX_Track *track);
bool MIX_SetTrackStoppedCallback(MIX_Track *track, MIX_TrackStoppedCallback callback, void *userdata);

/* Sees a track's samples and may change them: raw as they were decoded, cooked as they go into the mix. */
typedef void (*MIX_TrackMixCallback)(void *userdata, MIX_Track *track, const VYR_AudioSpec *spec, float *pcm,
                                     int samples);
bool MIX_SetTrackRawCallback(MIX_Track *track, MIX_TrackMixCallback callback, void *userdata);
bool MIX_SetTrackCookedCallback(MIX_Track *track, MIX_TrackMixCallback callback, void *userdata);

/* -- Many tracks at once -- */

/* A track may have any number of tags. NULL takes all away. */
bool MIX_TagTrack(MIX_Track *track, const char *tag);
void MIX_UntagTrack(MIX_Track *track, const char *tag);

/* Both end with NULL and are to be freed with VYR_FreeMemory. count may be NULL. */
char **MIX_GetTrackTags(MIX_Track *track, int *count);
MIX_Track **MIX_GetTaggedTracks(MIX_Mixer *mixer, const char *tag, int *count);

/* The same for all tracks with a tag. It is no error if there are none. */
bool MIX_PlayTag(MIX_Mixer *mixer, const char *tag, VYR_PropertiesID options);
bool MIX_StopTag(MIX_Mixer *mixer, const char *tag, int64_t fade_out_ms);
bool MIX_PauseTag(MIX_Mixer *mixer, const char *tag);
bool MIX_ResumeTag(MIX_Mixer *mixer, const char *tag);
bool MIX_SetTagGain(MIX_Mixer *mixer, const char *tag, float gain);

/* The tracks of a group are added up first, so that a callback can see and change their sum. A track belongs to one
   group; NULL is the mixer's own. Destroying a group leaves its tracks to that one. */
typedef void (*MIX_GroupMixCallback)(void *userdata, MIX_Group *group, const VYR_AudioSpec *spec, float *pcm,
                                     int samples);
MIX_Group *MIX_CreateGroup(MIX_Mixer *mixer);
void MIX_DestroyGroup(MIX_Group *group);
MIX_Mixer *MIX_GetGroupMixer(MIX_Group *group);
VYR_PropertiesID MIX_GetGroupProperties(MIX_Group *group);
bool MIX_SetTrackGroup(MIX_Track *track, MIX_Group *group);
bool MIX_SetGroupPostMixCallback(MIX_Group *group, MIX_GroupMixCallback callback, void *userdata);

/* -- Times; -1 with an error -- */

int64_t MIX_MSToFrames(int sample_rate, int64_t ms);
int64_t MIX_FramesToMS(int sample_rate, int64_t frames);
int64_t MIX_TrackMSToFrames(MIX_Track *track, int64_t ms);
int64_t MIX_TrackFramesToMS(MIX_Track *track, int64_t frames);
int64_t MIX_AudioMSToFrames(MIX_Audio *audio, int64_t ms);
int64_t MIX_AudioFramesToMS(MIX_Audio *audio, int64_t frames);

/* -- Decoding without a mixer: one thread at a time for each decoder -- */

/* props are those of MIX_LoadAudioWithProperties, or 0. NULL with an error. */
MIX_AudioDecoder *MIX_CreateAudioDecoder(const char *path, VYR_PropertiesID props);
MIX_AudioDecoder *MIX_CreateAudioDecoderFromStream(VYR_IOStream *io, bool closeio, VYR_PropertiesID props);
void MIX_DestroyAudioDecoder(MIX_AudioDecoder *audiodecoder);
VYR_PropertiesID MIX_GetAudioDecoderProperties(MIX_AudioDecoder *audiodecoder);
bool MIX_GetAudioDecoderFormat(MIX_AudioDecoder *audiodecoder, VYR_AudioSpec *spec); /* the file's own */

/* Up to buflen bytes in the given spec: how many there were, 0 at the end, -1 with an error. */
int MIX_DecodeAudio(MIX_AudioDecoder *audiodecoder, void *buffer, int buflen, const VYR_AudioSpec *spec);

#ifdef __cplusplus
}
#endif
#endif
