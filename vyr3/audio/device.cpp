// Devices as applications use them: opening and closing, the streams on them, their settings. Any thread.
#include <vyr3/cpu.h>
#include <vyr3/format.h>
#include <vyr3/hints.h>
#include <vyr3/log.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "audio_p.h"
#include "base/owner.h"
#include "core/hash_table.h"
#include "core/objects.h"

// A logical device of an id, with its physical one locked as long as this lives.
class LockedDevice {
 public:
  // The call fills physical while logical_ is being initialized. The destructor tests physical, so
  // it has to be set even when no device is found.
  explicit LockedDevice(VYR_AudioDeviceID id) : logical_(VYR_GetAudioDevice(id, &physical)) {}
  ~LockedDevice() {
    if (physical) VYR_ReleaseAudioDevice(physical);
  }
  // A copy would release the same physical device twice.
  LockedDevice(const LockedDevice &) = delete;
  explicit operator bool() const { return logical_; }
  VYR_LogicalAudioDevice *operator->() const { return logical_; }
  // The pointer is good only while the device stays open. Close() frees the record, but the
  // destructor can still unlock, because it uses physical and not the record.
  VYR_LogicalAudioDevice *Get() const { return logical_; }

  VYR_AudioDevice *physical;

 private:
  VYR_LogicalAudioDevice *logical_;
};

// ---- What bound streams deliver and get ----

static bool CanCopy(const VYR_AudioDevice *device) {
  // With a single stream and no postmix there is nothing to mix, so the stream can deliver the
  // device's own format instead of floats.
  const VYR_LogicalAudioDevice *only = device->logical_devices;
  return !device->recording && only && !only->next && !only->postmix && only->bound_streams &&
         !only->bound_streams->next_binding;
}

// In a callback on the device's thread, the way in which it works stays as it is until the buffer is done.
void VYR_UpdateAudioStreamFormats(VYR_AudioDevice *device) {
  // Call this with the device locked after each change of bindings, gain, postmix or spec. During
  // a callback simple_copy and records_floats keep their values, and formats_changed notes that
  // they are out of date.
  device->formats_changed = device->in_iteration;
  if (!device->in_iteration) device->simple_copy = CanCopy(device);
  for (auto *logical = device->logical_devices; logical; logical = logical->next) {
    if (!device->in_iteration) logical->records_floats = logical->postmix || logical->gain != 1;
    // On an S16 playback device two bound streams both deliver F32. When one is unbound, the other
    // goes back to S16. When recording, each logical device decides for itself.
    bool floats = device->recording ? logical->records_floats : !device->simple_copy;
    VYR_AudioSpec spec = device->spec;
    if (floats) spec.format = VYR_AUDIO_F32;
    for (auto *stream = logical->bound_streams; stream; stream = stream->next_binding) {
      // Stream locks are taken while the device is locked. Code that holds a stream must therefore
      // let go of it before it locks a device, or two threads could wait for each other.
      StreamLock lock(stream);
      StreamSide *side = device->recording ? &stream->source : &stream->destination;
      SetStreamSideSpec(side, spec);
      VYR_SetAudioStreamChannelMap(side, device->channel_map);
    }
  }
}

// ---- Physical devices ----

static VYR_AudioFormat FormatFromHint(VYR_AudioFormat fallback) {
  constexpr struct {
    const char *name;
    VYR_AudioFormat format;
  } kFormats[] = {
      {"U8", VYR_AUDIO_U8},       {"S8", VYR_AUDIO_S8},       {"S16", VYR_AUDIO_S16},     {"S16LE", VYR_AUDIO_S16LE},
      {"S16BE", VYR_AUDIO_S16BE}, {"S32", VYR_AUDIO_S32},     {"S32LE", VYR_AUDIO_S32LE}, {"S32BE", VYR_AUDIO_S32BE},
      {"F32", VYR_AUDIO_F32},     {"F32LE", VYR_AUDIO_F32LE}, {"F32BE", VYR_AUDIO_F32BE},
  };
  // Names must match exactly, including case: "s16" gives the fallback, like no hint at all.
  const char *hint = VYR_GetHint("VYR_AUDIO_FORMAT");
  for (auto &known : kFormats)
    if (hint && !strcmp(hint, known.name)) return known.format;
  return fallback;
}

// What is not asked for comes from hints, and without any wish (null) next from the device. Old formats and rates are
// raised to what every device can do.
static bool ChooseSpec(const VYR_AudioSpec *wish, const VYR_AudioDevice *device, VYR_AudioSpec *spec) {
  const int least_channels = device->recording ? 1 : 2;
  // With a wish, the device's own settings don't count: zeros left in frequency and channels are
  // raised below. A playback wish with only 22050 Hz, and no hints, becomes S16, 2 channels, 44100
  // Hz.
  const VYR_AudioSpec fallback = wish ? VYR_AudioSpec{VYR_AUDIO_S16, 0, 0} : device->default_spec;
  VYR_AudioSpec wanted = wish ? *wish : VYR_AudioSpec{};
  if (!wanted.freq) wanted.freq = GetAudioHint("VYR_AUDIO_FREQUENCY", fallback.freq);
  if (!wanted.channels)
    wanted.channels = std::min(GetAudioHint("VYR_AUDIO_CHANNELS", fallback.channels), kMaxAudioChannels);
  if (!wanted.format) wanted.format = FormatFromHint(fallback.format);
  // Too many channels are an error only when the caller asks for them. A hint was already cut to
  // the limit above.
  if (wanted.channels > kMaxAudioChannels) return InvalidParameter("spec->channels");
  if (!VYR_IsValidAudioFormat(wanted.format)) return InvalidParameter("spec->format");
  spec->freq = std::clamp(wanted.freq, 44100, 384000);  // streams take care of the rest
  spec->channels = std::max(wanted.channels, least_channels);
  // Both 8-bit formats and S16 of either byte order become S16 in the machine's order. Wider
  // formats stay as they were asked for.
  spec->format = VYR_AUDIO_BITSIZE(wanted.format) <= 16 ? VYR_AUDIO_S16 : wanted.format;
  return true;
}

// One block serves all three buffers, each rounded up so that the next starts aligned: 1000 bytes
// at an alignment of 32 take 1024. On failure the old block stays in place, which
// VYR_AudioDeviceFormatChangedLocked() relies on when it goes back to the old spec. The old
// contents are not carried over.
bool AllocateDeviceBuffers(VYR_AudioDevice *device) {
  const size_t alignment = VYR_GetSIMDAlignment();
  const size_t size = (device->work_buffer_size + alignment - 1) / alignment * alignment;
  auto *buffers = static_cast<uint8_t *>(VYR_AllocateAligned(alignment, size * 3));
  if (!buffers) return VYR_SetOutOfMemoryError();
  VYR_FreeAligned(device->work_buffer);
  device->work_buffer = buffers;
  device->mix_buffer = buffers + size;
  device->postmix_buffer = buffers + size * 2;
  return true;
}

static void FreeDeviceBuffers(VYR_AudioDevice *device) {
  VYR_FreeAligned(device->work_buffer);
  // The other two point into the block just freed, so they must go with it.
  device->work_buffer = device->mix_buffer = device->postmix_buffer = nullptr;
}

// Waiting gives up the lock, so whatever the caller knew about the device before has to be checked
// again afterwards.
static void WaitForDeviceClose(VYR_AudioDevice *device) {
  while (device->shutdown) VYR_WaitCondition(device->close_condition, device->lock);
}

static bool StartThread(VYR_AudioDevice *device) {
  // The thread stays null then, and closing has none to wait for.
  if (audio_driver->operations.provides_own_thread) return true;
  char name[64];
  VYR_FormatString(name, sizeof name, "VYRAudio%c%d", device->recording ? 'C' : 'P', int(device->id));
  auto *body = device->recording ? VYR_RecordingAudioThread : VYR_PlaybackAudioThread;
  device->thread = VYR_CreateThreadRuntime(body, name, device, nullptr, nullptr);
  return device->thread || VYR_SetError("Couldn't create audio thread");
}

// It may be there again: if not, it is soon lost once more, and the thread still takes what the streams have.
static void ReturnIfLost(VYR_AudioDevice *device) {
  // A loss that is reported but not yet handled is simply taken back here, and HandleLoss() then
  // drops only the report's reference. Once it was handled, the reference for being there is gone
  // too and must be taken anew. The returns flag keeps a second loss from announcing the removal
  // of the device again.
  if (device->zombie.exchange(kDevicePresent) != kDeviceLossHandled) return;
  VYR_RefPhysicalAudioDevice(device);  // as after its first coming
  device->returns = true;
}

// Needs the device locked once, since a failure leads to VYR_ClosePhysicalAudioDevice().
// opened_now becomes true only if this call did the opening, which tells the caller to run the
// driver's post_open.
bool VYR_OpenPhysicalAudioDevice(VYR_AudioDevice *device, const VYR_AudioSpec *spec, bool *opened_now) {
  *opened_now = false;
  WaitForDeviceClose(device);
  // Asked after the wait, because audio may have begun to shut down while the lock was free.
  if (!AudioLasts()) return false;
  // The first to open decides the spec. For those who come later theirs is ignored, and their
  // streams convert.
  if (device->currently_opened) return true;
  if (!ChooseSpec(spec, device, &device->spec)) return false;
  // A device that was lost may still have the silent zombie operations.
  device->operations = &audio_driver->operations;
  device->sample_frames = VYR_GetDefaultSampleFrames(device->spec.freq);
  VYR_UpdatedAudioDeviceFormat(device);
  // Set before the driver is called, so that close_device also runs after an open_device that
  // failed halfway. Drivers must cope with that.
  device->currently_opened = true;
  bool open = audio_driver->operations.open_device(device);
  if (open) VYR_UpdatedAudioDeviceFormat(device);  // the driver may have changed it
  // Buffers come after the driver had its say, as their size follows from the final format, and
  // before the thread starts.
  open = open && AllocateDeviceBuffers(device);
  if (open) ReturnIfLost(device);
  if (!open || !StartThread(device)) {
    VYR_ClosePhysicalAudioDevice(device);
    return false;
  }
  return *opened_now = true;
}

// The lock is free while the thread ends, which may be in the middle of a buffer. The caller has locked it only once.
void VYR_ClosePhysicalAudioDevice(VYR_AudioDevice *device) {
  WaitForDeviceClose(device);
  // From here until the broadcast, others who want to open or close the device wait, although the
  // lock is free in between.
  device->shutdown = 1;
  audio_driver->operations.wake_before_close(device);
  // The thread needs the lock to finish its buffer. If it were still held here, the wait for the
  // thread would not end.
  UnlockDevice(device);
  if (device->thread) VYR_WaitThread(device->thread, nullptr);
  // False if opening stopped before it reached the driver, or if another thread closed the device
  // during the wait above.
  if (device->currently_opened) audio_driver->operations.close_device(device);
  LockDevice(device);
  device->thread = nullptr;
  device->currently_opened = false;
  device->driver_data = nullptr;
  FreeDeviceBuffers(device);
  // Whoever asks for the format of a closed device gets the default again, not what the last user
  // chose.
  device->spec = device->default_spec;
  device->sample_frames = VYR_GetDefaultSampleFrames(device->spec.freq);
  device->silence_value = VYR_GetSilenceValueForFormat(device->spec.format);
  // Cleared only when all fields describe a closed device, as a waiting thread goes straight on to
  // use them.
  device->shutdown = 0;
  VYR_BroadcastCondition(device->close_condition);
}

// ---- Logical devices ----

static void LinkDevice(VYR_AudioDevice *device, VYR_LogicalAudioDevice *logical) {
  logical->physical_device = device;
  logical->previous = nullptr;
  logical->next = device->logical_devices;
  if (logical->next) logical->next->previous = logical;
  device->logical_devices = logical;
}

// The pointers inside the record stay as they were: it is either linked elsewhere or freed next.
static void UnlinkDevice(VYR_LogicalAudioDevice *logical) {
  if (logical->next) logical->next->previous = logical->previous;
  (logical->previous ? logical->previous->next : logical->physical_device.load()->logical_devices) = logical->next;
}

// Both devices must be locked. References and stream formats are left to the caller: Migrate()
// takes a reference to the new device, drops one to the old and then updates the formats of both.
void MoveLogicalAudioDevice(VYR_LogicalAudioDevice *logical, VYR_AudioDevice *to) {
  UnlinkDevice(logical);
  LinkDevice(to, logical);
}

// The stream is locked too.
static void Unlink(VYR_AudioStream *stream) {
  VYR_LogicalAudioDevice *logical = stream->bound_device;
  VYR_AudioDevice *device = logical->physical_device;
  // Code that walks the bindings keeps its place in next_stream. Moving it on lets a callback
  // unbind a stream without leaving that walk at a stream no longer in the list.
  if (device->next_stream == stream) device->next_stream = stream->next_binding;
  if (stream->next_binding) stream->next_binding->previous_binding = stream->previous_binding;
  (stream->previous_binding ? stream->previous_binding->next_binding : logical->bound_streams) = stream->next_binding;
  stream->next_binding = stream->previous_binding = nullptr;
  stream->bound_device = nullptr;
}

// previous_binding isn't set, so it must be null already, as Unlink() leaves it. The new stream
// becomes the first.
static void Link(VYR_AudioStream *stream, VYR_LogicalAudioDevice *logical) {
  stream->bound_device = logical;
  stream->next_binding = logical->bound_streams;
  if (stream->next_binding) stream->next_binding->previous_binding = stream;
  logical->bound_streams = stream;
}

static void UnlinkAll(VYR_LogicalAudioDevice *logical) {
  while (VYR_AudioStream *stream = logical->bound_streams) {
    StreamLock lock(stream);
    Unlink(stream);
  }
}

// Nobody finds the device any more.
static void Retire(VYR_LogicalAudioDevice *logical) {
  UnlinkAll(logical);  // while the id is known: Unbind() asks for it as long as a stream is bound
  CoreLock lock;
  VYR_RemoveFromHashTable(audio_driver->logical_devices, HashNumber(logical->id));
}

// The formats are updated after the unlinking, since the one logical device that remains may now
// qualify for the simple copy. For a device closed in a callback, Retire() has run once before.
void VYR_DestroyLogicalAudioDevice(VYR_LogicalAudioDevice *logical) {
  VYR_AudioDevice *device = logical->physical_device;
  Retire(logical);
  UnlinkDevice(logical);
  VYR_UpdateAudioStreamFormats(device);
  VYR_FreeMemory(logical);
}

// With the physical device, when nobody else uses it.
static void Close(VYR_LogicalAudioDevice *logical) {
  // Read first, because the record is freed in the next line. The reference dropped at the end is
  // the one OpenOn() took.
  VYR_AudioDevice *device = logical->physical_device;
  VYR_DestroyLogicalAudioDevice(logical);
  if (!device->logical_devices) VYR_ClosePhysicalAudioDevice(device);
  VYR_UnrefPhysicalAudioDevice(device);
}

void VYR_CloseAudioDevice(VYR_AudioDeviceID id) {
  LockedDevice device(id);
  if (!device) return;
  // Outside a callback, everything can go at once. On the device's own thread this would make the
  // thread wait for itself.
  if (!device.physical->in_iteration) return Close(device.Get());
  // A callback on the device's thread, which still works with the record until the buffer is done.
  device->paused = 1;
  device->postmix = nullptr;
  device->closed = true;
  // The id is unknown from now on and the streams are free, but the record stays linked until
  // DestroyClosedAudioDevices() finds it by its closed flag.
  Retire(device.Get());
}

void DestroyClosedAudioDevices(VYR_AudioDevice *device) {
  for (VYR_LogicalAudioDevice *logical = device->logical_devices, *next; logical; logical = next) {
    // Fetched early, as the record may be freed below.
    next = logical->next;
    if (!logical->closed) continue;
    VYR_DestroyLogicalAudioDevice(logical);
    QueueAudioEvent(kCloseAudioDevice, device->id);  // the thread can't wait for its own end
  }
}

// Completes what DestroyClosedAudioDevices() queued, once for each logical device destroyed, so
// each call drops exactly one reference. If the device is in a callback again, the event is put
// off by queueing it anew.
void CloseUnusedAudioDevice(VYR_AudioDeviceID id) {
  VYR_AudioDevice *device = VYR_GetPhysicalAudioDevice(id);
  if (!device) return;
  if (device->in_iteration) {
    QueueAudioEvent(kCloseAudioDevice, id);
  } else {
    // Somebody may have opened the device again since the event was queued. Then it stays open,
    // and only the old reference goes.
    if (!device->logical_devices) VYR_ClosePhysicalAudioDevice(device);
    VYR_UnrefPhysicalAudioDevice(device);  // that of the logical device
  }
  VYR_ReleaseAudioDevice(device);
}

// Enters a new logical device into the tables. 0 with an error.
static VYR_AudioDeviceID OpenOn(VYR_AudioDevice *device, const VYR_AudioSpec *spec, bool as_default, bool *opened_now) {
  // Only those who asked for the default may still join a lost device, since they can be moved to
  // the next default one.
  if (!as_default && device->zombie) return VYR_SetError("Device was already lost and can't accept new opens"), 0;
  // Allocated before the device is opened, so that lack of memory leaves nothing to undo.
  OwnedMemory<VYR_LogicalAudioDevice> made(AllocateRecord<VYR_LogicalAudioDevice>());
  if (!made || !VYR_OpenPhysicalAudioDevice(device, spec, opened_now)) return 0;
  VYR_RefPhysicalAudioDevice(device);
  VYR_LogicalAudioDevice *logical = made.Take();
  logical->id = VYR_AssignAudioDeviceID(false, device->recording);
  logical->opened_as_default = as_default;
  logical->gain = 1;
  LinkDevice(device, logical);
  VYR_UpdateAudioStreamFormats(device);
  bool entered;
  {
    CoreLock lock;
    // Checked under the same lock as the insertion, so that shutdown can't slip in between the
    // two.
    entered = !audio_driver->shutting_down &&
              VYR_InsertIntoHashTable(audio_driver->logical_devices, HashNumber(logical->id), logical, false);
  }
  if (entered) return logical->id;
  // Undoes it all: the link, the reference and, if nobody else is there, the opening of the
  // physical device.
  Close(logical);
  return 0;
}

// The device isn't locked meanwhile.
static bool PostOpen(VYR_AudioDevice *device) {
  UnlockDevice(device);
  const bool good = audio_driver->operations.post_open(device);
  LockDevice(device);
  if (!good)
    VYR_LogDebug(VYR_LOG_CATEGORY_AUDIO, "AUDIO: post-open of %s device '%s' failed: %s",
                 device->recording ? "recording" : "playback", device->name, VYR_GetError());
  return good;
}

VYR_AudioDeviceID VYR_OpenAudioDevice(VYR_AudioDeviceID id, const VYR_AudioSpec *spec) {
  bool as_default = id == VYR_AUDIO_DEVICE_DEFAULT_PLAYBACK || id == VYR_AUDIO_DEVICE_DEFAULT_RECORDING;
  VYR_AudioDevice *device;
  if (VYR_IsAudioDevicePhysical(id)) {
    device = VYR_GetDefaultAudioDevice(id);
  } else if (VYR_LogicalAudioDevice *opened = VYR_GetAudioDevice(id, &device)) {
    // Opening the id of a logical device makes another one on the same physical device, which
    // follows the default if the first one does.
    as_default = opened->opened_as_default;
  }
  if (!device) return 0;
  bool opened_now = false;
  VYR_AudioDeviceID made = OpenOn(device, spec, as_default, &opened_now);
  // The driver's second step belongs to whoever really opened the physical device. Joining an open
  // one skips it.
  const bool good = !made || !opened_now || PostOpen(device);
  // Must come before the close below, which locks the device itself: held twice, the lock would
  // not become free for the ending thread.
  VYR_ReleaseAudioDevice(device);
  if (good) return made;
  VYR_CloseAudioDevice(made);
  return 0;
}

// ---- Streams on devices ----

VYR_AudioStream *VYR_OpenAudioDeviceStream(VYR_AudioDeviceID id, const VYR_AudioSpec *spec,
                                           VYR_AudioStreamCallback callback, void *userdata) {
  VYR_AudioDeviceID opened = VYR_OpenAudioDevice(id, spec);
  if (!opened) return nullptr;
  VYR_AudioStream *stream = nullptr;
  {
    LockedDevice device(opened);
    if (!device) return nullptr;
    // The application starts it with VYR_ResumeAudioStreamDevice() when it is ready.
    device->paused = 1;
    const VYR_AudioSpec own = device.physical->spec;
    const bool recording = device.physical->recording;
    if (!spec) spec = &own;
    // When recording, the device is the source and the application's spec the destination, and the
    // other way round for playback. Without a spec both sides are the device's.
    stream = VYR_CreateAudioStream(recording ? &own : spec, recording ? spec : &own);
    if (stream) {
      Link(stream, device.Get());
      // The flags tie the two together: neither can be bound or unbound separately afterwards.
      device->device_stream = stream->device_stream = true;
      VYR_UpdateAudioStreamFormats(device.physical);
      auto *set_callback = recording ? VYR_SetAudioStreamPutCallback : VYR_SetAudioStreamGetCallback;
      if (callback) set_callback(stream, callback, userdata);
    }
  }
  // Only here, outside the block, is the lock released, as closing requires.
  if (!stream) VYR_CloseAudioDevice(opened);
  return stream;
}

static bool Claim(VYR_AudioStream *stream, int index, VYR_LogicalAudioDevice *device) {
  StreamUse use(stream);
  if (!use || stream->state != kStreamLives) return VYR_SetError("Stream #%d is NULL", index);
  if (stream->bound_device) return VYR_SetError("Stream #%d is already bound to a device", index);
  if (stream->device_stream)
    return VYR_SetError("Cannot change binding on a stream created with VYR_OpenAudioDeviceStream");
  // Reserves the stream without linking it yet. A stream listed twice therefore fails at its
  // second place as already bound.
  stream->bound_device = device;
  return true;
}

bool VYR_BindAudioStreams(VYR_AudioDeviceID id, VYR_AudioStream *const *streams, int num_streams) {
  // No streams is a success even with a bad id.
  if (!num_streams) return true;
  if (num_streams < 0) return InvalidParameter("num_streams");
  if (!streams) return InvalidParameter("streams");
  if (VYR_IsAudioDevicePhysical(id))
    return VYR_SetError("Audio streams are bound to device ids from VYR_OpenAudioDevice, not raw physical devices");
  LockedDevice device(id);
  if (!device) return false;
  if (device->device_stream)
    return VYR_SetError("Cannot change stream bindings on device opened with VYR_OpenAudioDeviceStream");

  // One lock at a time: others may have the same streams in another order.
  for (int i = 0; i < num_streams; ++i) {
    if (Claim(streams[i], i, device.Get())) continue;
    // Takes back the claims made so far. If the list is a, b, a, the third claim fails at i = 2,
    // and b and then a are released.
    while (i--) {
      StreamLock lock(streams[i]);
      streams[i]->bound_device = nullptr;
    }
    return false;
  }
  for (int i = 0; i < num_streams; ++i) {
    StreamLock lock(streams[i]);
    StreamSide *other_side = device.physical->recording ? &streams[i]->destination : &streams[i]->source;
    // A side without a format takes the device's, so that nothing needs converting there.
    if (!other_side->spec.format) SetStreamSideSpec(other_side, device.physical->spec);
    Link(streams[i], device.Get());
  }
  VYR_UpdateAudioStreamFormats(device.physical);
  return true;
}

bool VYR_BindAudioStream(VYR_AudioDeviceID device, VYR_AudioStream *stream) {
  return VYR_BindAudioStreams(device, &stream, 1);
}

// 0 also when the binding belongs to the device.
static VYR_AudioDeviceID ChangeableBinding(VYR_AudioStream *stream) {
  // The stream is free again on return, so the answer may be outdated at once. UnbindFrom() checks
  // again under the device's lock.
  StreamUse use(stream);
  const VYR_LogicalAudioDevice *device = use ? stream->bound_device : nullptr;
  return device && !device->device_stream ? device->id : 0;
}

// The device is locked.
static void UnbindFrom(const VYR_AudioDevice *device, VYR_AudioStream *stream) {
  StreamUse use(stream);
  const VYR_LogicalAudioDevice *bound = use ? stream->bound_device : nullptr;
  if (bound && bound->physical_device == device && !bound->device_stream) Unlink(stream);
}

// All streams of one device stop with the same buffer.
void VYR_UnbindAudioStreams(VYR_AudioStream *const *streams, int num_streams) {
  // With a and b on one device and c on another, the first round unbinds a and b together, the
  // second finds nothing to do and the third unbinds c. A null list does nothing.
  for (int first = 0; streams && first < num_streams; ++first)
    while (VYR_AudioDeviceID id = ChangeableBinding(streams[first])) {
      LockedDevice device(id);  // when it is just closing, that ends the binding too
      // The id was already removed or the device closed in between, so the stream is asked again
      // until it has no binding that may change.
      if (!device) continue;
      for (int i = first; i < num_streams; ++i) UnbindFrom(device.physical, streams[i]);
      VYR_UpdateAudioStreamFormats(device.physical);
    }
}
void VYR_UnbindAudioStream(VYR_AudioStream *stream) { VYR_UnbindAudioStreams(&stream, 1); }

VYR_AudioDeviceID VYR_GetAudioStreamDevice(VYR_AudioStream *stream) {
  StreamUse use(stream);
  if (!use) return InvalidParameter("stream"), 0;
  if (!stream->bound_device) return VYR_SetError("Audio stream not bound to an audio device"), 0;
  return stream->bound_device->id;
}

// ---- Settings ----

static bool SetPaused(VYR_AudioDeviceID id, int paused) {
  LockedDevice device(id);
  if (!device) return false;
  device->paused = paused;
  return true;
}
bool VYR_PauseAudioDevice(VYR_AudioDeviceID device) { return SetPaused(device, 1); }
bool VYR_ResumeAudioDevice(VYR_AudioDeviceID device) { return SetPaused(device, 0); }
bool VYR_AudioDevicePaused(VYR_AudioDeviceID id) {
  LockedDevice device(id);
  return device && device->paused;
}

// The stream is no longer locked when function locks the device, which keeps to the order of
// device first, stream second.
static bool OnDeviceOf(VYR_AudioStream *stream, bool (*function)(VYR_AudioDeviceID device)) {
  VYR_AudioDeviceID device = VYR_GetAudioStreamDevice(stream);
  return device && function(device);
}
bool VYR_PauseAudioStreamDevice(VYR_AudioStream *stream) { return OnDeviceOf(stream, VYR_PauseAudioDevice); }
bool VYR_ResumeAudioStreamDevice(VYR_AudioStream *stream) { return OnDeviceOf(stream, VYR_ResumeAudioDevice); }
bool VYR_AudioStreamDevicePaused(VYR_AudioStream *stream) { return OnDeviceOf(stream, VYR_AudioDevicePaused); }

float VYR_GetAudioDeviceGain(VYR_AudioDeviceID id) {
  LockedDevice device(id);
  // No valid gain is negative, so -1 can only mean an error.
  return device ? device->gain : -1;
}

bool VYR_SetAudioDeviceGain(VYR_AudioDeviceID id, float gain) {
  // Written as a negation so that NaN is refused too.
  if (!(gain >= 0) || std::isinf(gain)) return InvalidParameter("gain");
  LockedDevice device(id);
  if (!device) return false;
  device->gain = gain;
  // A gain other than 1 makes a recording device hand floats to its streams, and 1 without a
  // postmix brings back the device's format.
  VYR_UpdateAudioStreamFormats(device.physical);
  return true;
}

bool VYR_SetAudioPostmixCallback(VYR_AudioDeviceID id, VYR_AudioPostmixCallback callback, void *userdata) {
  LockedDevice device(id);
  if (!device) return false;
  device->postmix = callback;
  device->postmix_userdata = userdata;
  // A postmix callback works on floats, so setting one ends the simple copy, and null may allow it
  // again.
  VYR_UpdateAudioStreamFormats(device.physical);
  return true;
}

// ---- Questions ----

bool VYR_GetAudioDeviceFormat(VYR_AudioDeviceID id, VYR_AudioSpec *spec, int *sample_frames) {
  if (!spec) return InvalidParameter("spec");
  VYR_AudioDevice *device = VYR_GetDefaultAudioDevice(id);
  if (!device) return false;
  *spec = device->spec;
  if (sample_frames) *sample_frames = device->sample_frames;
  VYR_ReleaseAudioDevice(device);
  return true;
}

int *VYR_GetAudioDeviceChannelMap(VYR_AudioDeviceID id, int *count) {
  if (count) *count = 0;
  VYR_AudioDevice *device = VYR_GetDefaultAudioDevice(id);
  if (!device) return nullptr;
  if (count) *count = device->spec.channels;
  // Copied while the device is locked. Null with a count above 0 can mean the usual order and not
  // just an error.
  int *map = VYR_CopyChannelMap(device->channel_map, device->spec.channels);
  VYR_ReleaseAudioDevice(device);
  return map;
}
