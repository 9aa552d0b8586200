// What happens to devices from outside: they are lost, others become the default, their format changes.
#include <vyr3/events.h>
#include <vyr3/init.h>
#include <vyr3/log.h>
#include <vyr3/timer.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "audio_p.h"
#include "core/hash_table.h"

// ---- Loss ----

static bool WaitForOneBuffer(VYR_AudioDevice *device) {
  int64_t frames = device->buffer_size / VYR_AUDIO_FRAMESIZE(device->spec);
  if (!device->shutdown) VYR_Delay(uint32_t(frames * 1000 / device->spec.freq));
  return true;
}

// A lost device goes on in silence until its last user closes it.
constinit const VYR_AudioDriverImpl kZombieOperations = {
    .wait_device = WaitForOneBuffer,
    .play_device = [](VYR_AudioDevice *, const uint8_t *, int) { return true; },
    .get_device_buf = [](VYR_AudioDevice *device, int *) { return device->mix_buffer; },
    .wait_recording_device = WaitForOneBuffer,
    .record_device =
        [](VYR_AudioDevice *device, void *buffer, int length) {
          memset(buffer, device->silence_value, length);
          return length;
        },
    .flush_recording = [](VYR_AudioDevice *) {},
};

// On the main thread. The id is that of a device that was lost, perhaps not for the first time.
static void HandleLoss(void *id) {
  VYR_AudioDevice *device = VYR_GetPhysicalAudioDevice(VYR_AudioDeviceID(FromHash(id)));
  if (!device) return;
  int lost = kDeviceLost;
  if (!device->zombie.compare_exchange_strong(lost, kDeviceLossHandled)) {  // before, or it was opened again
    VYR_UnrefPhysicalAudioDevice(device);                                   // the report's reference
    return VYR_ReleaseAudioDevice(device);
  }
  device->operations = &kZombieOperations;
  bool is_default;
  {
    CoreLock lock;
    is_default = device->id == audio_driver->default_playback || device->id == audio_driver->default_recording;
  }
  // Those who asked for the default device may move to the next one.
  for (auto *logical = device->logical_devices; logical; logical = logical->next)
    if (!is_default || !logical->opened_as_default) QueueAudioEvent(VYR_EVENT_AUDIO_DEVICE_REMOVED, logical->id);
  if (!std::exchange(device->returns, false)) QueueAudioEvent(VYR_EVENT_AUDIO_DEVICE_REMOVED, device->id);
  VYR_UnrefPhysicalAudioDevice(device);  // the report's
  VYR_UnrefPhysicalAudioDevice(device);  // that of being there
  VYR_ReleaseAudioDevice(device);
}

void VYR_AudioDeviceDisconnected(VYR_AudioDevice *device) {
  if (!device) return;
  VYR_RefPhysicalAudioDevice(device);
  int present = kDevicePresent;
  device->zombie.compare_exchange_strong(present, kDeviceLost);
  if (!VYR_RunOnMainThread(HandleLoss, const_cast<void *>(HashNumber(device->id)), false))
    VYR_UnrefPhysicalAudioDevice(device);
}

// ---- Another default device ----

// The best of what the streams on the default device need; 0 where nobody says.
static bool CollectSpec(const VYR_AudioDevice *device, VYR_AudioSpec *spec) {
  bool any = false;
  for (auto *logical = device->logical_devices; logical; logical = logical->next) {
    if (!logical->opened_as_default) continue;
    any = true;
    for (auto *stream = logical->bound_streams; stream; stream = stream->next_binding) {
      StreamLock lock(stream);
      const VYR_AudioSpec &wanted = (device->recording ? stream->destination : stream->source).spec;
      if (VYR_AUDIO_BITSIZE(wanted.format) > VYR_AUDIO_BITSIZE(spec->format)) spec->format = wanted.format;
      spec->channels = std::max(spec->channels, wanted.channels);
      spec->freq = std::max(spec->freq, wanted.freq);
    }
  }
  return any;
}

static void Migrate(VYR_AudioDevice *from, VYR_AudioDevice *to) {
  const bool changed = !(from->spec == to->spec);
  for (VYR_LogicalAudioDevice *logical = from->logical_devices, *next; logical; logical = next) {
    next = logical->next;
    if (!logical->opened_as_default) continue;
    VYR_RefPhysicalAudioDevice(to);
    MoveLogicalAudioDevice(logical, to);
    VYR_UnrefPhysicalAudioDevice(from);
    if (changed) QueueAudioEvent(VYR_EVENT_AUDIO_DEVICE_FORMAT_CHANGED, logical->id);
  }
  VYR_UpdateAudioStreamFormats(from);
  VYR_UpdateAudioStreamFormats(to);
}

// Opens the new device, both locked. False when it can't play.
static bool OpenForMigration(VYR_AudioDevice *device, const VYR_AudioSpec *spec) {
  bool opened_now;
  if (!VYR_OpenPhysicalAudioDevice(device, spec, &opened_now)) return false;
  if (!opened_now) return true;
  UnlockDevice(device);
  bool good = audio_driver->operations.post_open(device);
  LockDevice(device);
  if (good) return true;
  VYR_LogDebug(VYR_LOG_CATEGORY_AUDIO, "AUDIO: post-open of new default %s device '%s' failed: %s",
               device->recording ? "recording" : "playback", device->name, VYR_GetError());
  if (!device->logical_devices) VYR_ClosePhysicalAudioDevice(device);
  return false;
}

// Drivers report one change at a time.
void VYR_DefaultAudioDeviceChanged(VYR_AudioDevice *device) {
  if (!device) return;
  VYR_AudioDeviceID old_id;
  {
    CoreLock lock;
    VYR_AudioDeviceID *current = device->recording ? &audio_driver->default_recording : &audio_driver->default_playback;
    old_id = *current;
    if (old_id == device->id) return;
    *current = device->id;
  }
  VYR_RefPhysicalAudioDevice(device);  // as the default
  VYR_AudioDevice *old = old_id ? VYR_GetPhysicalAudioDevice(old_id) : nullptr;
  if (!old) return;
  VYR_ObtainPhysicalAudioDevice(device);
  VYR_AudioSpec spec = {};
  if (CollectSpec(old, &spec) && OpenForMigration(device, &spec)) {
    Migrate(old, device);
    if (!old->logical_devices) VYR_ClosePhysicalAudioDevice(old);
  }
  VYR_ReleaseAudioDevice(device);
  VYR_UnrefPhysicalAudioDevice(old);  // no longer the default
  VYR_ReleaseAudioDevice(old);
}

// ---- Another format ----

bool VYR_AudioDeviceFormatChangedLocked(VYR_AudioDevice *device, const VYR_AudioSpec *spec, int sample_frames) {
  if (device->spec == *spec && device->sample_frames == sample_frames) return true;
  const VYR_AudioSpec old_spec = device->spec;
  const int old_frames = device->sample_frames, old_size = device->work_buffer_size;
  device->spec = *spec;
  device->sample_frames = sample_frames;
  VYR_UpdatedAudioDeviceFormat(device);
  if (device->work_buffer && device->work_buffer_size > old_size && !AllocateDeviceBuffers(device)) {
    device->spec = old_spec;  // what it has fits to this
    device->sample_frames = old_frames;
    VYR_UpdatedAudioDeviceFormat(device);
    return false;
  }
  VYR_UpdateAudioStreamFormats(device);
  QueueAudioEvent(VYR_EVENT_AUDIO_DEVICE_FORMAT_CHANGED, device->id);
  for (auto *logical = device->logical_devices; logical; logical = logical->next)
    QueueAudioEvent(VYR_EVENT_AUDIO_DEVICE_FORMAT_CHANGED, logical->id);
  return true;
}

bool VYR_AudioDeviceFormatChanged(VYR_AudioDevice *device, const VYR_AudioSpec *spec, int sample_frames) {
  VYR_ObtainPhysicalAudioDevice(device);
  bool changed = VYR_AudioDeviceFormatChangedLocked(device, spec, sample_frames);
  VYR_ReleaseAudioDevice(device);
  return changed;
}
