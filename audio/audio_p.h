// Streams, devices and the driver, as the audio room sees them.
// Locks are taken in this order: a physical device's mutex, then the core's device lock or a stream's mutex.
#pragma once
#include <vyr3/audio.h>
#include <vyr3/mutex.h>
#include <vyr3/thread.h>

#include <atomic>

#include "base/errors.h"
#include "frame/opener.h"

struct VYR_AudioDevice;
struct VYR_AudioQueue;
struct VYR_HashTable;
struct VYR_LogicalAudioDevice;

constexpr int kMaxAudioChannels = 8;

// ---- format.cpp: formats, silence, channel maps ----

bool VYR_IsValidAudioFormat(VYR_AudioFormat format);  // one of the eight
bool ValidAudioSpec(const VYR_AudioSpec &spec);       // also 1 to 8 channels and a rate above 0
bool operator==(const VYR_AudioSpec &a, const VYR_AudioSpec &b);
// The format itself, then the others, best first, then 0.
const VYR_AudioFormat *VYR_GetClosestAudioFormats(VYR_AudioFormat format);

// Null is the usual order. A copy is freed with VYR_FreeMemory.
int *VYR_CopyChannelMap(const int *map, int count);
bool VYR_ChannelMapsMatch(int channels, const int *a, const int *b);

// ---- convert.cpp: blocks of frames from one layout to another, at the same rate ----

struct AudioLayout {
  VYR_AudioFormat format;
  int channels;
  const int *map = nullptr;
};

// source and destination may be the same buffer. Works in pieces on the stack: nothing is allocated.
void VYR_ConvertAudioChunk(int frames, const void *source, const AudioLayout &from, void *destination,
                           const AudioLayout &to, float gain);

// ---- stream.cpp ----

// What goes in, or what comes out.
struct StreamSide {
  VYR_AudioSpec spec;  // format 0: not set
  int *map;            // spec.channels entries; null is the usual order
};

struct VYR_AudioStream {
  VYR_Mutex *lock;  // guards all but the links
  VYR_PropertiesID properties;
  VYR_AudioStreamCallback get_callback, put_callback;
  void *get_userdata, *put_userdata;
  StreamSide source, destination;
  float frequency_ratio, gain;
  VYR_AudioQueue *queue;
  int64_t resampler_position;  // of the next frame to come out, from the next unread one; 32 fractional bits

  bool device_stream;                                // made by VYR_OpenAudioDeviceStream
  VYR_LogicalAudioDevice *bound_device;              // changes under the physical device's mutex and this lock
  VYR_AudioStream *next_binding, *previous_binding;  // of the same device; guarded by the physical device's mutex
  VYR_AudioStream *previous, *next;                  // of the core's list; guarded by its device lock
};

// For the device, on its side of a stream; the stream is locked. A map goes when the number of channels changes.
void SetStreamSideSpec(StreamSide *side, const VYR_AudioSpec &spec);
bool VYR_SetAudioStreamChannelMap(StreamSide *side, const int *map, int count);  // false with an error

// Like VYR_GetAudioStreamData, with one more factor for every sample.
int VYR_GetAudioStreamDataWithGain(VYR_AudioStream *stream, void *buffer, int length, float gain);

// ---- Devices ----

// What a driver does. Start-up fills in what a driver leaves null.
struct VYR_AudioDriverImpl {
  void (*detect_devices)(VYR_AudioDevice **default_playback, VYR_AudioDevice **default_recording);
  bool (*open_device)(VYR_AudioDevice *device);  // may change spec and sample_frames
  bool (*post_open)(VYR_AudioDevice *device);
  void (*thread_init)(VYR_AudioDevice *device);
  void (*thread_deinit)(VYR_AudioDevice *device);
  bool (*wait_device)(VYR_AudioDevice *device);
  void (*wake_before_close)(VYR_AudioDevice *device);
  bool (*play_device)(VYR_AudioDevice *device, const uint8_t *buffer, int length);
  uint8_t *(*get_device_buf)(VYR_AudioDevice *device, int *length);  // may lower the length
  bool (*wait_recording_device)(VYR_AudioDevice *device);
  int (*record_device)(VYR_AudioDevice *device, void *buffer, int length);  // bytes, -1 on failure
  void (*flush_recording)(VYR_AudioDevice *device);
  void (*close_device)(VYR_AudioDevice *device);
  void (*free_device_handle)(VYR_AudioDevice *device);
  void (*deinitialize_start)();
  void (*deinitialize)();
  bool provides_own_thread, has_recording_support;
};

struct VYR_AudioBootstrap {
  const char *name, *description;
  bool (*init)(VYR_AudioDriverImpl *operations);  // false when the driver can't run
  bool demand_only;                               // only when asked for by name
};
extern const VYR_AudioBootstrap kMorphosAudio, kDummyAudio;  // ahi/, dummy/

enum ZombieState { kDevicePresent, kDeviceLost, kDeviceLossHandled };

// An output or input that the driver reported.
struct VYR_AudioDevice {
  VYR_Mutex *lock;  // guards what follows, the logical devices and the bindings of their streams
  VYR_Condition *close_condition;
  std::atomic<int> references;

  // Copies of the driver's operations; others take their place when the device is lost.
  decltype(VYR_AudioDriverImpl::wait_device) wait_device;
  decltype(VYR_AudioDriverImpl::play_device) play_device;
  decltype(VYR_AudioDriverImpl::get_device_buf) get_device_buf;
  decltype(VYR_AudioDriverImpl::wait_recording_device) wait_recording_device;
  decltype(VYR_AudioDriverImpl::record_device) record_device;
  decltype(VYR_AudioDriverImpl::flush_recording) flush_recording;

  char *name;
  VYR_AudioDeviceID id;
  void *handle;  // the driver's
  VYR_AudioSpec spec, default_spec;
  int *channel_map;                // null is the usual order
  int sample_frames, buffer_size;  // of one device buffer
  int silence_value;
  std::atomic<int> shutdown;  // the thread shall end; a close is in progress
  std::atomic<int> zombie;    // ZombieState
  bool recording;
  bool simple_copy;  // the one stream converts straight into the device's buffer
  bool currently_opened;
  uint8_t *work_buffer, *mix_buffer, *postmix_buffer;  // all there while open, work_buffer_size bytes each
  int work_buffer_size;                                // of buffer_size and the same frames as floats, the larger
  VYR_Thread *thread;
  void *driver_data;  // while open
  VYR_LogicalAudioDevice *logical_devices;
};

// What an application opened on one.
struct VYR_LogicalAudioDevice {
  VYR_AudioDeviceID id;
  std::atomic<VYR_AudioDevice *> physical_device;  // changes when the default device does
  std::atomic<int> paused;
  float gain;
  VYR_AudioStream *bound_streams;
  bool opened_as_default;
  bool device_stream;  // made by VYR_OpenAudioDeviceStream: its binding can't change
  VYR_AudioPostmixCallback postmix;
  void *postmix_userdata;
  VYR_LogicalAudioDevice *next, *previous;
};

// Waits for the next pump.
struct PendingAudioEvent {
  uint32_t type;
  VYR_AudioDeviceID device;
  PendingAudioEvent *next;
};

// The core: all zero while audio isn't started.
struct VYR_AudioDriver {
  const char *name, *description;  // of the driver; name null: not started
  VYR_AudioDriverImpl operations;
  VYR_RWLock *device_lock;  // guards what follows; never held while waiting for a device's mutex
  VYR_HashTable *physical_devices, *logical_devices;
  VYR_AudioStream *streams;
  VYR_AudioDeviceID default_playback, default_recording;
  PendingAudioEvent *pending_events, **pending_tail;
  int playback_count, recording_count;
  bool shutting_down;
};
extern PerOpener<VYR_AudioDriver> audio_driver;  // stream.cpp: streams work without audio and put themselves in here

// driver.cpp: the start and end of audio, the tables of devices, and what drivers call
bool VYR_InitAudio(const char *driver_name);  // null: the hint's, or the first that runs
void VYR_QuitAudio();
void VYR_UpdateAudio();  // posts the pending events

// The device comes back referenced and locked; give it back with VYR_ReleaseAudioDevice. Null with an error.
VYR_LogicalAudioDevice *VYR_GetAudioDevice(VYR_AudioDeviceID id, VYR_AudioDevice **physical_device);
VYR_AudioDevice *VYR_GetPhysicalAudioDevice(VYR_AudioDeviceID id);
VYR_AudioDevice *VYR_GetDefaultAudioDevice(VYR_AudioDeviceID id);  // also takes the ids of the default devices
void VYR_ObtainPhysicalAudioDevice(VYR_AudioDevice *device);
void VYR_ReleaseAudioDevice(VYR_AudioDevice *device);
void VYR_RefPhysicalAudioDevice(VYR_AudioDevice *device);
void VYR_UnrefPhysicalAudioDevice(VYR_AudioDevice *device);

VYR_AudioDevice *VYR_AddAudioDevice(bool recording, const char *name, const VYR_AudioSpec *spec, void *handle);
int VYR_GetDefaultSampleFrames(int frequency);
void VYR_UpdatedAudioDeviceFormat(VYR_AudioDevice *device);  // after a driver changed spec or sample_frames
VYR_AudioDevice *VYR_FindPhysicalAudioDeviceByCallback(bool (*callback)(VYR_AudioDevice *device, void *userdata),
                                                       void *userdata);
VYR_AudioDevice *VYR_FindPhysicalAudioDeviceByHandle(void *handle);

// device.cpp: opening, closing, binding; the physical device is locked by the caller
bool VYR_OpenPhysicalAudioDevice(VYR_AudioDevice *device, const VYR_AudioSpec *spec, bool *opened_now);
void VYR_ClosePhysicalAudioDevice(VYR_AudioDevice *device);
void VYR_DestroyLogicalAudioDevice(VYR_LogicalAudioDevice *device);
void VYR_UpdateAudioStreamFormats(VYR_AudioDevice *device);

// device_thread.cpp: the thread of an open physical device; the rest is for drivers that run threads of their own
int VYR_PlaybackAudioThread(void *device);
int VYR_RecordingAudioThread(void *device);
void VYR_PlaybackAudioThreadSetup(VYR_AudioDevice *device);
bool VYR_PlaybackAudioThreadIterate(VYR_AudioDevice *device);  // false: the device is closing
void VYR_PlaybackAudioThreadShutdown(VYR_AudioDevice *device);
void VYR_RecordingAudioThreadSetup(VYR_AudioDevice *device);
bool VYR_RecordingAudioThreadIterate(VYR_AudioDevice *device);
void VYR_RecordingAudioThreadShutdown(VYR_AudioDevice *device);

// device_change.cpp: losses and changes that drivers and threads report
void VYR_AudioDeviceDisconnected(VYR_AudioDevice *device);
void VYR_InstallZombieOperations(VYR_AudioDevice *device);  // locked by the caller
void VYR_DefaultAudioDeviceChanged(VYR_AudioDevice *new_default);
bool VYR_AudioDeviceFormatChanged(VYR_AudioDevice *device, const VYR_AudioSpec *spec, int sample_frames);
bool VYR_AudioDeviceFormatChangedLocked(VYR_AudioDevice *device, const VYR_AudioSpec *spec, int sample_frames);
