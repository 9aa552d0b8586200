// Streams, devices and the driver, as the audio room sees them.
// Their locks are taken in the order of system/lock_p.h.
#pragma once
#include <vyr3/audio.h>
#include <vyr3/mutex.h>
#include <vyr3/thread.h>

#include <atomic>

#include "base/errors.h"
#include "base/semaphore.h"
#include "convert_p.h"
#include "frame/opener.h"
#include "queue_p.h"
#include "system/lock_p.h"

struct VYR_AudioDevice;
struct VYR_HashTable;
struct VYR_LogicalAudioDevice;

// ---- stream.cpp ----

// What goes in, or what comes out.
struct StreamSide {
  VYR_AudioSpec spec;  // format 0: not set
  int *map;            // spec.channels entries; null is the usual order
};

enum StreamState { kStreamLives, kStreamDoomed, kStreamEnding, kStreamEnded };

struct VYR_AudioStream {
  VYR_Mutex *lock;  // guards all that nothing else is said of
  VYR_PropertiesID properties;
  VYR_AudioStreamCallback get_callback, put_callback;
  void *get_userdata, *put_userdata;
  StreamSide source, destination;
  float frequency_ratio, gain;
  AudioQueue queue;
  int64_t resampler_position;  // of the next frame to come out, from the next unread one; 32 fractional bits

  StreamState state;
  int uses;        // calls under way on the thread that has the lock
  int user_locks;  // of VYR_LockAudioStream, the same

  bool device_stream;                                // made by VYR_OpenAudioDeviceStream
  VYR_LogicalAudioDevice *bound_device;              // changes under the physical device's mutex and this lock
  VYR_AudioStream *next_binding, *previous_binding;  // of the same device; guarded by the physical device's mutex

  std::atomic<int> references;  // the table's, and one for each call
  VYR_AudioStream *next;        // in the table; this and the next guarded by the core's lock
  bool ends_with_audio;
  VYR_AudioStream *next_ending;  // while audio ends
};

// For streams that a device has, which don't go meanwhile.
class StreamLock : MutexLock {
 public:
  explicit StreamLock(VYR_AudioStream *stream) : MutexLock(stream->lock, kAudioStreamLock) {}
};

// For what an application hands over: false when there is no such stream any more. One that is destroyed meanwhile, as
// callbacks may do it, lasts as long as this.
class StreamUse {
 public:
  explicit StreamUse(VYR_AudioStream *stream);
  ~StreamUse();
  StreamUse(const StreamUse &) = delete;
  explicit operator bool() const { return stream_; }

 private:
  VYR_AudioStream *stream_;
};

void EndOwnStreamLocks();      // those of VYR_LockAudioStream that this thread has
void DestroyStreamsOfAudio();  // all that were made since audio started, unless a property of theirs says otherwise

// For the device, on its side of a stream; the stream is locked. A map goes when the number of channels changes.
void SetStreamSideSpec(StreamSide *side, const VYR_AudioSpec &spec);
bool VYR_SetAudioStreamChannelMap(StreamSide *side, const int *map);  // a valid one; false with an error

// ---- stream_get.cpp ----

// The stream is locked.
bool HasBothFormats(const VYR_AudioStream *stream);  // false with an error
int GetAvailable(const VYR_AudioStream *stream);
int GetData(VYR_AudioStream *stream, void *buffer, int length, float gain);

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

  std::atomic<const VYR_AudioDriverImpl *> operations;  // the driver's; silent ones when the device is lost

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
  bool in_iteration;     // so whoever holds the lock is the device's thread, in a callback
  bool formats_changed;  // meanwhile; the streams learn it afterwards
  bool simple_copy;      // the one stream converts straight into the device's buffer
  bool currently_opened;
  bool returns;                                        // lost before, and opened again; nobody was told yet
  uint8_t *work_buffer, *mix_buffer, *postmix_buffer;  // all there while open, work_buffer_size bytes each
  int work_buffer_size;                                // of buffer_size and the same frames as floats, the larger
  VYR_Thread *thread;
  void *driver_data;  // while open
  VYR_LogicalAudioDevice *logical_devices;
  VYR_AudioStream *next_stream;  // that the thread will turn to
};

inline void LockDevice(VYR_AudioDevice *device) {
  EnterLock(kAudioDeviceLock);
  VYR_LockMutex(device->lock);
}
inline void UnlockDevice(VYR_AudioDevice *device) {
  VYR_UnlockMutex(device->lock);
  LeaveLock(kAudioDeviceLock);
}

// What an application opened on one.
struct VYR_LogicalAudioDevice {
  VYR_AudioDeviceID id;
  std::atomic<VYR_AudioDevice *> physical_device;  // changes when the default device does
  std::atomic<int> paused;
  float gain;
  VYR_AudioStream *bound_streams;
  bool records_floats;  // for the postmix callback or the gain
  bool opened_as_default;
  bool device_stream;  // made by VYR_OpenAudioDeviceStream: its binding can't change
  bool closed;         // in a callback on the device's thread; goes when the buffer is done
  VYR_AudioPostmixCallback postmix;
  void *postmix_userdata;
  VYR_LogicalAudioDevice *next, *previous;
};

constexpr uint32_t kCloseAudioDevice = 0;  // not an event: the pump closes the physical device if nobody uses it

// What is there with and without audio: streams outlive it, and other threads may be at work while it ends.
struct AudioCore {
  Semaphore lock;                      // never held while waiting for a device's mutex, or a stream's
  VYR_AudioStream *streams[256] = {};  // all there are, by their addresses; changes also need the bucket's lock
  Semaphore bucket_locks[256];         // no spin locks: a thread that is stopped at the end would keep one
  std::atomic<int> visitors = 0;       // who has a device from one of the lookups below
};
extern PerOpener<AudioCore> audio_core;

class CoreLock : SemaphoreLock {
 public:
  CoreLock() : SemaphoreLock(&audio_core->lock, kAudioCoreLock) {}
};

// All zero while audio isn't started.
struct VYR_AudioDriver {
  const char *name, *description;  // of the driver; name null: not started
  VYR_AudioDriverImpl operations;
  // Guarded by the core's lock.
  VYR_HashTable *physical_devices, *logical_devices;
  VYR_AudioDeviceID default_playback, default_recording;
  int playback_count, recording_count;
  bool shutting_down;
};
extern PerOpener<VYR_AudioDriver> audio_driver;

// driver.cpp: the start and end of audio, the tables of devices, and what drivers call
bool VYR_InitAudio(const char *driver_name);  // null: the hint's, or the first that runs
void VYR_QuitAudio();
void VYR_UpdateAudio();  // posts the pending events
bool AudioStarted();     // false with an error
bool AudioLasts();       // false with an error while it ends
void QueueAudioEvent(uint32_t type, VYR_AudioDeviceID device);
VYR_AudioDeviceID VYR_AssignAudioDeviceID(bool physical, bool recording);
int GetAudioHint(const char *name, int fallback);  // for numbers above 0

// The device comes back referenced and locked; give it back with VYR_ReleaseAudioDevice. Null with an error.
VYR_LogicalAudioDevice *VYR_GetAudioDevice(VYR_AudioDeviceID id, VYR_AudioDevice **physical_device);
VYR_AudioDevice *VYR_GetPhysicalAudioDevice(VYR_AudioDeviceID id);
VYR_AudioDeviceID ResolveAudioDeviceID(VYR_AudioDeviceID id);      // the default devices have ids of their own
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
bool AllocateDeviceBuffers(VYR_AudioDevice *device);  // anew; false with an error, and the old ones stay
bool VYR_OpenPhysicalAudioDevice(VYR_AudioDevice *device, const VYR_AudioSpec *spec, bool *opened_now);
void VYR_ClosePhysicalAudioDevice(VYR_AudioDevice *device);
void VYR_DestroyLogicalAudioDevice(VYR_LogicalAudioDevice *device);
void DestroyClosedAudioDevices(VYR_AudioDevice *device);  // after each buffer
void CloseUnusedAudioDevice(VYR_AudioDeviceID id);        // a physical one, for the pump; locks it itself
void MoveLogicalAudioDevice(VYR_LogicalAudioDevice *device, VYR_AudioDevice *to);
void VYR_UpdateAudioStreamFormats(VYR_AudioDevice *device);

// device_thread.cpp: the thread of an open physical device; the rest is for drivers that run threads of their own
bool AudioCallsBack();  // whether the calling thread is a device's, in a callback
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
extern const VYR_AudioDriverImpl kZombieOperations;  // of a lost device
void VYR_DefaultAudioDeviceChanged(VYR_AudioDevice *new_default);
bool VYR_AudioDeviceFormatChanged(VYR_AudioDevice *device, const VYR_AudioSpec *spec, int sample_frames);
bool VYR_AudioDeviceFormatChangedLocked(VYR_AudioDevice *device, const VYR_AudioSpec *spec, int sample_frames);
