/* Sound: streams that convert, devices that play and record, and WAV files. */
#ifndef VYR_AUDIO_H
#define VYR_AUDIO_H
#include <stdbool.h>
#include <stdint.h>
#include <vyr3/iostream.h>
#include <vyr3/properties.h>
#ifdef __cplusplus
extern "C" {
#endif

/* Bits 0 to 7 count the bits of a sample; float, big-endian and signed samples have a bit each. */
typedef uint32_t VYR_AudioFormat;
#define VYR_AUDIO_UNKNOWN 0x0000u
#define VYR_AUDIO_U8 0x0008u
#define VYR_AUDIO_S8 0x8008u
#define VYR_AUDIO_S16LE 0x8010u
#define VYR_AUDIO_S16BE 0x9010u
#define VYR_AUDIO_S32LE 0x8020u
#define VYR_AUDIO_S32BE 0x9020u
#define VYR_AUDIO_F32LE 0x8120u
#define VYR_AUDIO_F32BE 0x9120u
#define VYR_AUDIO_MASK_BITSIZE 0xFFu
#define VYR_AUDIO_MASK_FLOAT 0x100u
#define VYR_AUDIO_MASK_BIG_ENDIAN 0x1000u
#define VYR_AUDIO_MASK_SIGNED 0x8000u

/* The machine's own byte order. */
#if __BYTE_ORDER__ == __ORDER_BIG_ENDIAN__
#define VYR_AUDIO_S16 VYR_AUDIO_S16BE
#define VYR_AUDIO_S32 VYR_AUDIO_S32BE
#define VYR_AUDIO_F32 VYR_AUDIO_F32BE
#else
#define VYR_AUDIO_S16 VYR_AUDIO_S16LE
#define VYR_AUDIO_S32 VYR_AUDIO_S32LE
#define VYR_AUDIO_F32 VYR_AUDIO_F32LE
#endif

#define VYR_AUDIO_BITSIZE(format) ((format)&VYR_AUDIO_MASK_BITSIZE)
#define VYR_AUDIO_BYTESIZE(format) (VYR_AUDIO_BITSIZE(format) / 8)
#define VYR_AUDIO_FRAMESIZE(spec) ((int)VYR_AUDIO_BYTESIZE((spec).format) * (spec).channels)

/* Samples of all channels at one moment are a frame; the channels follow each other in it:
   1 mono; 2 left, right; 3 left, right, low; 4 left, right, back left, back right; 5 left, right, low, back left, back
   right; 6 left, right, centre, low, back left, back right; 7 left, right, centre, low, back centre, side left, side
   right; 8 left, right, centre, low, back left, back right, side left, side right. */
typedef struct VYR_AudioSpec {
  VYR_AudioFormat format;
  int channels; /* 1 to 8 */
  int freq;     /* frames each second */
} VYR_AudioSpec;

/* A device of the machine, or what VYR_OpenAudioDevice opened on one. 0 is none. */
typedef uint32_t VYR_AudioDeviceID;
#define VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK 0xFFFFFFFFu
#define VYR_AUDIO_DEVICE_DEFAULT_RECORDING 0xFFFFFFFEu

typedef struct VYR_AudioStream VYR_AudioStream;

/* Runs before data is taken from a stream (put more then) or after some was put. Amounts are bytes. For streams on a
   device it runs on the device's thread, which sounds only as long as it isn't kept waiting: leave other devices alone
   there, and neither start nor end subsystems.
   The stream is locked meanwhile, and so is its device. So wait for no thread that may want them: if another one locks
   your mutex and then calls VYR_PutAudioStreamData or VYR_PauseAudioDevice, a callback that locks the same mutex hangs
   both. Nor wait for VYR_RunOnMainThread: the main thread may be closing the device. */
typedef void (*VYR_AudioStreamCallback)(void *userdata, VYR_AudioStream *stream, int additional_amount,
                                        int total_amount);

/* The stream no longer needs the buffer. It is locked here too. */
typedef void (*VYR_AudioStreamDataCompleteCallback)(void *userdata, const void *buffer, int length);

/* Sees, and may change, the floats that a device has mixed or recorded. Runs on the device's thread with the device
   locked, and mustn't wait for what a VYR_AudioStreamCallback mustn't. */
typedef void (*VYR_AudioPostmixCallback)(void *userdata, const VYR_AudioSpec *spec, float *buffer, int length);

/* -- Formats -- */

const char *VYR_GetAudioFormatName(VYR_AudioFormat format); /* "VYR_AUDIO_UNKNOWN" for all but the eight formats */
int VYR_GetSilenceValueForFormat(VYR_AudioFormat format);   /* the byte to fill a buffer with */

/* -- Streams: put audio of one spec in, get it in another. Any thread. They work without any device. -- */

/* When audio ends, it destroys the streams made meanwhile, unless this property of theirs is false. */
#define VYR_PROP_AUDIOSTREAM_AUTO_CLEANUP_BOOLEAN "VYR.audiostream.auto_cleanup"

/* A new stream, or NULL with an error. Either spec may be NULL and follow later. */
VYR_AudioStream *VYR_CreateAudioStream(const VYR_AudioSpec *source_spec, const VYR_AudioSpec *destination_spec);

/* Also closes the device that VYR_OpenAudioDeviceStream opened for the stream. Ignored are NULL and a stream that has
   gone, such as with the end of audio. */
void VYR_DestroyAudioStream(VYR_AudioStream *stream);

/* The stream's own properties, or 0 with an error. */
VYR_PropertiesID VYR_GetAudioStreamProperties(VYR_AudioStream *stream);

/* Between these two no other thread uses the stream. Calls nest. Call nothing for devices there, except for their
   names: their threads may be waiting for the stream. Its end, also with audio, unlocks it. */
bool VYR_LockAudioStream(VYR_AudioStream *stream);
bool VYR_UnlockAudioStream(VYR_AudioStream *stream);

/* Either spec may be NULL. False with an error when an asked-for one was never set. */
bool VYR_GetAudioStreamFormat(VYR_AudioStream *stream, VYR_AudioSpec *source_spec, VYR_AudioSpec *destination_spec);

/* NULL keeps a side as it is. Data that was put before keeps its spec. A bound device decides about its own side, the
   destination when it plays: what is set there, here or as a map, is ignored. */
bool VYR_SetAudioStreamFormat(VYR_AudioStream *stream, const VYR_AudioSpec *source_spec,
                              const VYR_AudioSpec *destination_spec);

/* Entry i names the channel that becomes channel i; -1 is silence. NULL: the usual order. The map is copied, and its
   count must be the side's number of channels. The getters return a copy to free with VYR_FreeMemory, or NULL. */
bool VYR_SetAudioStreamInputChannelMap(VYR_AudioStream *stream, const int *map, int count);
bool VYR_SetAudioStreamOutputChannelMap(VYR_AudioStream *stream, const int *map, int count);
int *VYR_GetAudioStreamInputChannelMap(VYR_AudioStream *stream, int *count);
int *VYR_GetAudioStreamOutputChannelMap(VYR_AudioStream *stream, int *count);

/* How much faster than written the audio plays, 0.01 to 100. The getter returns 0 with an error. */
bool VYR_SetAudioStreamFrequencyRatio(VYR_AudioStream *stream, float ratio);
float VYR_GetAudioStreamFrequencyRatio(VYR_AudioStream *stream);

/* A factor for every sample, 1 at first. The getter returns -1 with an error. */
bool VYR_SetAudioStreamGain(VYR_AudioStream *stream, float gain);
float VYR_GetAudioStreamGain(VYR_AudioStream *stream);

/* NULL: no callback. */
bool VYR_SetAudioStreamGetCallback(VYR_AudioStream *stream, VYR_AudioStreamCallback callback, void *userdata);
bool VYR_SetAudioStreamPutCallback(VYR_AudioStream *stream, VYR_AudioStreamCallback callback, void *userdata);

/* Adds whole frames of the source spec; length counts bytes. False with an error. */
bool VYR_PutAudioStreamData(VYR_AudioStream *stream, const void *buffer, int length);

/* The same without a copy: the buffer must stay until complete (may be NULL) is called, once. On failure it isn't. */
bool VYR_PutAudioStreamDataNoCopy(VYR_AudioStream *stream, const void *buffer, int length,
                                  VYR_AudioStreamDataCompleteCallback complete, void *userdata);

/* The same from one buffer for each channel. Missing and NULL buffers are silence. */
bool VYR_PutAudioStreamPlanarData(VYR_AudioStream *stream, const void *const *channel_buffers, int num_channels,
                                  int num_samples);

/* Nothing follows for now: what was put can be got to its last frame. */
bool VYR_FlushAudioStream(VYR_AudioStream *stream);

/* Drops what was put and not yet got. */
bool VYR_ClearAudioStream(VYR_AudioStream *stream);

/* Bytes that were put and not yet got, as they were put; -1 with an error. What a device plays now it got up to two of
   its buffers earlier (see VYR_GetAudioDeviceFormat), on a Linux desktop another 40 to 80 ms, or up to 320 with a slow
   sound server: so a film finds the picture that belongs to the sound. */
int VYR_GetAudioStreamQueued(VYR_AudioStream *stream);

/* Bytes that can be got now; -1 with an error. */
int VYR_GetAudioStreamAvailable(VYR_AudioStream *stream);

/* Gets up to length bytes of the destination spec. The number of bytes (0 is no error), or -1 with an error. */
int VYR_GetAudioStreamData(VYR_AudioStream *stream, void *buffer, int length);

/* Converts a whole buffer at once. Free *destination with VYR_FreeMemory. */
bool VYR_ConvertAudioSamples(const VYR_AudioSpec *source_spec, const uint8_t *source, int source_length,
                             const VYR_AudioSpec *destination_spec, uint8_t **destination, int *destination_length);

/* Adds samples to others, times volume, clipped to the format's range. length counts bytes. */
bool VYR_MixAudio(uint8_t *destination, const uint8_t *source, VYR_AudioFormat format, uint32_t length, float volume);

/* -- WAV files -- */

/* Reads a whole WAVE file. Free *audio_buffer with VYR_FreeMemory; it may be NULL when the file holds no frames.
   The numbers in errors of files stand in vyr3/iostream.h. */
bool VYR_LoadWAV(const char *path, VYR_AudioSpec *spec, uint8_t **audio_buffer, uint32_t *audio_length);
/* The same from a stream, which is closed if close_stream, on failure too. */
bool VYR_LoadWAVFromStream(VYR_IOStream *stream, bool close_stream, VYR_AudioSpec *spec, uint8_t **audio_buffer,
                           uint32_t *audio_length);

/* -- Drivers and devices: between VYR_Init(VYR_INIT_AUDIO) and the end of audio. -- */

int VYR_GetNumAudioDrivers(void);
const char *VYR_GetAudioDriver(int index); /* NULL with an error */
const char *VYR_GetCurrentAudioDriver(void);

/* The machine's devices, then 0. Free the array with VYR_FreeMemory. NULL with an error; count may be NULL. */
VYR_AudioDeviceID *VYR_GetAudioPlaybackDevices(int *count);
VYR_AudioDeviceID *VYR_GetAudioRecordingDevices(int *count);

bool VYR_IsAudioDevicePhysical(VYR_AudioDeviceID device); /* not one from VYR_OpenAudioDevice */
bool VYR_IsAudioDevicePlayback(VYR_AudioDeviceID device);
const char *VYR_GetAudioDeviceName(VYR_AudioDeviceID device); /* NULL with an error */

/* What the device works with now, or would; sample_frames (may be NULL) takes the frames of one of its buffers. */
bool VYR_GetAudioDeviceFormat(VYR_AudioDeviceID device, VYR_AudioSpec *spec, int *sample_frames);

/* The device's channel order, to free with VYR_FreeMemory; NULL when it is the usual one. count may be NULL. */
int *VYR_GetAudioDeviceChannelMap(VYR_AudioDeviceID device, int *count);

/* Opens a device for use with streams. spec (may be NULL) is a wish. The new id, or 0 with an error. */
VYR_AudioDeviceID VYR_OpenAudioDevice(VYR_AudioDeviceID device, const VYR_AudioSpec *spec);
void VYR_CloseAudioDevice(VYR_AudioDeviceID device);

/* Opens a device together with its one stream, paused. The callback (may be NULL) supplies or takes the data. Destroy
   the stream to close both. NULL with an error. */
VYR_AudioStream *VYR_OpenAudioDeviceStream(VYR_AudioDeviceID device, const VYR_AudioSpec *spec,
                                           VYR_AudioStreamCallback callback, void *userdata);

/* A device plays all streams that are bound to it, or records into each. False with an error: then none was bound. */
bool VYR_BindAudioStreams(VYR_AudioDeviceID device, VYR_AudioStream *const *streams, int num_streams);
bool VYR_BindAudioStream(VYR_AudioDeviceID device, VYR_AudioStream *stream);
void VYR_UnbindAudioStreams(VYR_AudioStream *const *streams, int num_streams);
void VYR_UnbindAudioStream(VYR_AudioStream *stream);
VYR_AudioDeviceID VYR_GetAudioStreamDevice(VYR_AudioStream *stream); /* 0 with an error */

/* A paused device doesn't touch its streams. */
bool VYR_PauseAudioDevice(VYR_AudioDeviceID device);
bool VYR_ResumeAudioDevice(VYR_AudioDeviceID device);
bool VYR_AudioDevicePaused(VYR_AudioDeviceID device);

/* The same for the device that the stream is bound to. */
bool VYR_PauseAudioStreamDevice(VYR_AudioStream *stream);
bool VYR_ResumeAudioStreamDevice(VYR_AudioStream *stream);
bool VYR_AudioStreamDevicePaused(VYR_AudioStream *stream);

/* A factor for all that the opened device plays or records. The getter returns -1 with an error. */
bool VYR_SetAudioDeviceGain(VYR_AudioDeviceID device, float gain);
float VYR_GetAudioDeviceGain(VYR_AudioDeviceID device);

/* NULL: no callback. */
bool VYR_SetAudioPostmixCallback(VYR_AudioDeviceID device, VYR_AudioPostmixCallback callback, void *userdata);

#ifdef __cplusplus
}
#endif
#endif
