// The thread of an open physical device: it takes sound from the streams to the driver, or from the driver to the
// streams. It holds the device's lock for a whole buffer, except while it waits for the driver.
#include <vyr3/events.h>
#include <vyr3/timer.h>

#include <algorithm>
#include <cstring>

#include "audio_p.h"

// Whose device is at work on this thread, or null.
static constinit thread_local const AudioCore *core_at_work = nullptr;

bool AudioCallsBack() { return core_at_work == &*audio_core; }

// One buffer's turn. Callbacks may bind, unbind and close meanwhile; how the device works stays as it is until the end.
class Iteration {
 public:
  explicit Iteration(VYR_AudioDevice *device) : device_(device) {
    LockDevice(device);
    device->in_iteration = true;
    core_at_work = &*audio_core;
    if (device->zombie == kDeviceLost) device->operations = &kZombieOperations;
  }
  ~Iteration() {
    device_->in_iteration = false;
    device_->next_stream = nullptr;
    DestroyClosedAudioDevices(device_);
    if (device_->formats_changed) VYR_UpdateAudioStreamFormats(device_);
    UnlockDevice(device_);
    core_at_work = nullptr;
  }
  Iteration(const Iteration &) = delete;

 private:
  VYR_AudioDevice *device_;
};

// A closing device may fail as it likes.
static void ReportLoss(VYR_AudioDevice *device) {
  if (!device->shutdown) VYR_AudioDeviceDisconnected(device);
}

// False when the device is closing. do_buffer says whether all went well.
static bool Iterate(VYR_AudioDevice *device, bool (*do_buffer)(VYR_AudioDevice *device)) {
  bool good;
  {
    Iteration iteration(device);
    if (device->shutdown) return false;
    good = do_buffer(device);
    if (good && device->returns && device->zombie == kDevicePresent) {  // it really works again
      device->returns = false;
      QueueAudioEvent(VYR_EVENT_AUDIO_DEVICE_ADDED, device->id);
    }
  }
  if (!good) ReportLoss(device);
  return true;
}

// function(stream) for each stream, until it returns false; that is the result then. It may unbind any of them.
template <class Function>
static bool ForEachStream(VYR_AudioDevice *device, VYR_LogicalAudioDevice *logical, Function function) {
  for (VYR_AudioStream *stream = logical->bound_streams; stream; stream = device->next_stream) {
    device->next_stream = stream->next_binding;
    if (!function(stream)) return false;
  }
  return true;
}

// ---- Playback ----

static bool CopyOneStream(VYR_AudioDevice *device, uint8_t *buffer, int length) {
  const VYR_LogicalAudioDevice *logical = device->logical_devices;
  int got = 0;
  if (!logical->paused) got = VYR_GetAudioStreamDataWithGain(logical->bound_streams, buffer, length, logical->gain);
  const int filled = std::max(got, 0);
  memset(buffer + filled, device->silence_value, length - filled);
  return got >= 0;
}

static void Add(float *to, const uint8_t *floats, int length) {
  VYR_MixAudio(reinterpret_cast<uint8_t *>(to), floats, VYR_AUDIO_F32, length, 1);
}

// Adds what one logical device plays. length counts the bytes of the floats.
static bool MixDevice(VYR_AudioDevice *device, VYR_LogicalAudioDevice *logical, float *mix, int length) {
  auto *own = logical->postmix ? reinterpret_cast<float *>(device->postmix_buffer) : nullptr;
  if (own) memset(own, 0, length);
  bool good = ForEachStream(device, logical, [&](VYR_AudioStream *stream) {
    int got = VYR_GetAudioStreamDataWithGain(stream, device->work_buffer, length, logical->gain);
    if (got > 0) Add(own ? own : mix, device->work_buffer, got);
    return got >= 0;
  });
  if (!own) return good;
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, device->spec.channels, device->spec.freq};
  if (logical->postmix) logical->postmix(logical->postmix_userdata, &spec, own, length);
  Add(mix, device->postmix_buffer, length);
  return good;
}

static bool MixStreams(VYR_AudioDevice *device, uint8_t *buffer, int length) {
  const bool in_place = device->spec.format == VYR_AUDIO_F32;
  const int samples = length / int(VYR_AUDIO_BYTESIZE(device->spec.format));
  auto *mix = reinterpret_cast<float *>(in_place ? buffer : device->mix_buffer);
  memset(mix, 0, samples * sizeof(float));
  bool good = true;
  for (auto *logical = device->logical_devices; logical; logical = logical->next)
    if (!logical->paused) good &= MixDevice(device, logical, mix, samples * int(sizeof(float)));
  const int channels = device->spec.channels;
  if (!in_place)
    VYR_ConvertAudioChunk(samples / channels, mix, {VYR_AUDIO_F32, channels}, buffer, {device->spec.format, channels},
                          1);
  return good;
}

static bool PlayBuffer(VYR_AudioDevice *device) {
  const VYR_AudioDriverImpl *driver = device->operations;
  int length = device->buffer_size;
  uint8_t *buffer = driver->get_device_buf(device, &length);
  if (length <= 0) return true;
  if (!buffer) return false;
  bool good = device->simple_copy ? CopyOneStream(device, buffer, length) : MixStreams(device, buffer, length);
  return driver->play_device(device, buffer, length) && good;
}

void VYR_PlaybackAudioThreadSetup(VYR_AudioDevice *device) { audio_driver->operations.thread_init(device); }

bool VYR_PlaybackAudioThreadIterate(VYR_AudioDevice *device) { return Iterate(device, PlayBuffer); }

void VYR_PlaybackAudioThreadShutdown(VYR_AudioDevice *device) {
  int frames = device->buffer_size / VYR_AUDIO_FRAMESIZE(device->spec);
  int64_t both_buffers = 2 * (int64_t{frames} * 1000 / device->spec.freq);  // that may still be playing
  if (!device->zombie) VYR_Delay(uint32_t(std::min<int64_t>(both_buffers, 100)));
  audio_driver->operations.thread_deinit(device);
}

int VYR_PlaybackAudioThread(void *data) {
  auto *device = static_cast<VYR_AudioDevice *>(data);
  VYR_PlaybackAudioThreadSetup(device);
  while (VYR_PlaybackAudioThreadIterate(device))
    if (!device->operations.load()->wait_device(device)) ReportLoss(device);
  VYR_PlaybackAudioThreadShutdown(device);
  return 0;
}

// ---- Recording ----

static bool DistributeTo(VYR_AudioDevice *device, VYR_LogicalAudioDevice *logical, int length) {
  const int channels = device->spec.channels;
  const uint8_t *data = device->work_buffer;
  if (logical->records_floats) {
    const VYR_AudioSpec spec = {VYR_AUDIO_F32, channels, device->spec.freq};
    const int frames = length / VYR_AUDIO_FRAMESIZE(device->spec);
    auto *floats = reinterpret_cast<float *>(device->postmix_buffer);
    VYR_ConvertAudioChunk(frames, data, {device->spec.format, channels}, floats, {VYR_AUDIO_F32, channels},
                          logical->gain);
    length = frames * VYR_AUDIO_FRAMESIZE(spec);
    if (logical->postmix) logical->postmix(logical->postmix_userdata, &spec, floats, length);
    data = device->postmix_buffer;
  }
  return ForEachStream(device, logical,
                       [&](VYR_AudioStream *stream) { return VYR_PutAudioStreamData(stream, data, length); });
}

static bool RecordBuffer(VYR_AudioDevice *device) {
  const VYR_AudioDriverImpl *driver = device->operations;
  if (!device->logical_devices) return driver->flush_recording(device), true;
  int length = driver->record_device(device, device->work_buffer, device->buffer_size);
  bool good = length >= 0;
  for (auto *logical = length > 0 ? device->logical_devices : nullptr; logical; logical = logical->next)
    if (!logical->paused) good &= DistributeTo(device, logical, length);
  return good;
}

void VYR_RecordingAudioThreadSetup(VYR_AudioDevice *device) { audio_driver->operations.thread_init(device); }

bool VYR_RecordingAudioThreadIterate(VYR_AudioDevice *device) { return Iterate(device, RecordBuffer); }

void VYR_RecordingAudioThreadShutdown(VYR_AudioDevice *device) {
  device->operations.load()->flush_recording(device);
  audio_driver->operations.thread_deinit(device);
}

int VYR_RecordingAudioThread(void *data) {
  auto *device = static_cast<VYR_AudioDevice *>(data);
  VYR_RecordingAudioThreadSetup(device);
  do {
    if (!device->operations.load()->wait_recording_device(device)) ReportLoss(device);
  } while (VYR_RecordingAudioThreadIterate(device));
  VYR_RecordingAudioThreadShutdown(device);
  return 0;
}
