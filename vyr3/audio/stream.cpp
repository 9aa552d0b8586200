// Audio streams: making them, their settings, and putting data in. Any thread; each stream has a lock.
#include <algorithm>
#include <climits>
#include <cmath>
#include <cstring>

#include "audio_p.h"
#include "base/owner.h"

PerOpener<VYR_AudioDriver> audio_driver;

// ---- The core's list ----

static void LinkStream(VYR_AudioStream *stream) {
  if (!audio_driver->name) return;
  VYR_LockRWLockForWriting(audio_driver->device_lock);
  stream->next = audio_driver->streams;
  if (stream->next) stream->next->previous = stream;
  audio_driver->streams = stream;
  VYR_UnlockRWLock(audio_driver->device_lock);
}

static void UnlinkStream(VYR_AudioStream *stream) {
  if (!audio_driver->name) return;
  VYR_LockRWLockForWriting(audio_driver->device_lock);
  if (stream->next) stream->next->previous = stream->previous;
  if (stream->previous) stream->previous->next = stream->next;
  if (audio_driver->streams == stream) audio_driver->streams = stream->next;
  VYR_UnlockRWLock(audio_driver->device_lock);
}

// ---- Life ----

VYR_AudioStream *VYR_CreateAudioStream(const VYR_AudioSpec *source_spec, const VYR_AudioSpec *destination_spec) {
  OwnedMemory<VYR_AudioStream> made(AllocateRecord<VYR_AudioStream>());
  if (!made || !(made->lock = VYR_CreateMutex())) return nullptr;
  VYR_AudioStream *stream = made.Take();
  stream->frequency_ratio = stream->gain = 1;
  LinkStream(stream);
  if (VYR_SetAudioStreamFormat(stream, source_spec, destination_spec)) return stream;
  VYR_DestroyAudioStream(stream);
  return nullptr;
}

// In one of the stream's own callbacks, the caller still works with it.
static bool DestroyLater(VYR_AudioStream *stream) {
  StreamLock lock(stream);
  if (!stream->uses) return false;
  stream->get_callback = stream->put_callback = nullptr;
  return stream->doomed = true;
}

// The device that goes with the stream, or 0.
static VYR_AudioDeviceID OwnDevice(VYR_AudioStream *stream) {
  StreamLock lock(stream);
  return stream->device_stream && stream->bound_device ? stream->bound_device->id : 0;
}

void VYR_DestroyAudioStream(VYR_AudioStream *stream) {
  if (!stream || DestroyLater(stream)) return;
  UnlinkStream(stream);
  if (VYR_AudioDeviceID device = OwnDevice(stream))
    VYR_CloseAudioDevice(device);
  else
    VYR_UnbindAudioStream(stream);

  stream->source.spec.format = 0;  // refuses what the callbacks of the last buffers put
  VYR_DestroyAudioQueue(&stream->queue);
  VYR_DestroyProperties(stream->properties);  // last: all callbacks may look for their state there
  VYR_FreeMemory(stream->source.map);
  VYR_FreeMemory(stream->destination.map);
  VYR_DestroyMutex(stream->lock);
  VYR_FreeMemory(stream);
}

bool VYR_LockAudioStream(VYR_AudioStream *stream) {
  if (!stream) return InvalidParameter("stream");
  EnterLock(kAudioStreamLock);
  VYR_LockMutex(stream->lock);
  return true;
}

bool VYR_UnlockAudioStream(VYR_AudioStream *stream) {
  if (!stream) return InvalidParameter("stream");
  VYR_UnlockMutex(stream->lock);
  LeaveLock(kAudioStreamLock);
  return true;
}

VYR_PropertiesID VYR_GetAudioStreamProperties(VYR_AudioStream *stream) {
  if (!stream) return InvalidParameter("stream"), 0;
  StreamLock lock(stream);
  if (!stream->properties) stream->properties = VYR_CreateProperties();
  return stream->properties;
}

// ---- Formats ----

void SetStreamSideSpec(StreamSide *side, const VYR_AudioSpec &spec) {
  if (spec.channels != side->spec.channels) {
    VYR_FreeMemory(side->map);
    side->map = nullptr;
  }
  side->spec = spec;
}

bool VYR_GetAudioStreamFormat(VYR_AudioStream *stream, VYR_AudioSpec *source_spec, VYR_AudioSpec *destination_spec) {
  if (source_spec) *source_spec = {};
  if (destination_spec) *destination_spec = {};
  if (!stream) return InvalidParameter("stream");
  StreamLock lock(stream);
  if (source_spec) *source_spec = stream->source.spec;
  if (destination_spec) *destination_spec = stream->destination.spec;
  if (source_spec && !source_spec->format) return VYR_SetError("Stream has no source format");
  if (destination_spec && !destination_spec->format) return VYR_SetError("Stream has no destination format");
  return true;
}

struct SpecNames {
  const char *format, *channels, *freq;
};

static bool CheckSpec(const VYR_AudioSpec *spec, const SpecNames &names) {
  if (!spec) return true;
  if (!VYR_IsValidAudioFormat(spec->format)) return InvalidParameter(names.format);
  if (spec->channels < 1 || spec->channels > kMaxAudioChannels) return InvalidParameter(names.channels);
  return spec->freq > 0 || InvalidParameter(names.freq);
}

// A bound device decides about its side; what the application sets there is ignored.
static bool BelongsToDevice(const VYR_AudioStream *stream, const StreamSide *side) {
  const VYR_LogicalAudioDevice *device = stream->bound_device;
  return device && side == (VYR_IsAudioDevicePlayback(device->id) ? &stream->destination : &stream->source);
}

bool VYR_SetAudioStreamFormat(VYR_AudioStream *stream, const VYR_AudioSpec *source_spec,
                              const VYR_AudioSpec *destination_spec) {
  constexpr SpecNames kSource = {"src_spec->format", "src_spec->channels", "src_spec->freq"};
  constexpr SpecNames kDestination = {"dst_spec->format", "dst_spec->channels", "dst_spec->freq"};
  if (!stream) return InvalidParameter("stream");
  if (!CheckSpec(source_spec, kSource) || !CheckSpec(destination_spec, kDestination)) return false;

  StreamLock lock(stream);
  if (source_spec && !BelongsToDevice(stream, &stream->source)) SetStreamSideSpec(&stream->source, *source_spec);
  if (destination_spec && !BelongsToDevice(stream, &stream->destination))
    SetStreamSideSpec(&stream->destination, *destination_spec);
  return true;
}

static bool CheckChannelMap(const StreamSide &side, const int *map, int count) {
  if (count != side.spec.channels) return VYR_SetError("Wrong number of channels");
  for (int i = 0; map && i < count; ++i)
    if (map[i] < -1 || map[i] >= count) return VYR_SetError("Invalid channel mapping");
  return true;
}

bool VYR_SetAudioStreamChannelMap(StreamSide *side, const int *map) {
  const int count = side->spec.channels;
  int usual = 0;
  while (map && usual < count && map[usual] == usual) ++usual;
  if (usual == count) map = nullptr;
  if (VYR_ChannelMapsMatch(count, side->map, map)) return true;
  int *copy = VYR_CopyChannelMap(map, count);
  if (map && !copy) return VYR_SetError("Invalid channel mapping");
  VYR_FreeMemory(side->map);
  side->map = copy;
  return true;
}

static bool SetMap(VYR_AudioStream *stream, StreamSide VYR_AudioStream::*side, const int *map, int count) {
  if (!stream) return InvalidParameter("stream");
  StreamLock lock(stream);
  StreamSide *wanted = &(stream->*side);
  return CheckChannelMap(*wanted, map, count) &&
         (BelongsToDevice(stream, wanted) || VYR_SetAudioStreamChannelMap(wanted, map));
}

static int *GetMap(VYR_AudioStream *stream, StreamSide VYR_AudioStream::*side, int *count) {
  if (count) *count = 0;
  if (!stream) return nullptr;
  StreamLock lock(stream);
  const StreamSide &asked = stream->*side;
  if (count) *count = asked.spec.channels;
  return VYR_CopyChannelMap(asked.map, asked.spec.channels);
}

bool VYR_SetAudioStreamInputChannelMap(VYR_AudioStream *stream, const int *map, int count) {
  return SetMap(stream, &VYR_AudioStream::source, map, count);
}
bool VYR_SetAudioStreamOutputChannelMap(VYR_AudioStream *stream, const int *map, int count) {
  return SetMap(stream, &VYR_AudioStream::destination, map, count);
}
int *VYR_GetAudioStreamInputChannelMap(VYR_AudioStream *stream, int *count) {
  return GetMap(stream, &VYR_AudioStream::source, count);
}
int *VYR_GetAudioStreamOutputChannelMap(VYR_AudioStream *stream, int *count) {
  return GetMap(stream, &VYR_AudioStream::destination, count);
}

// ---- Other settings ----

float VYR_GetAudioStreamFrequencyRatio(VYR_AudioStream *stream) {
  if (!stream) return InvalidParameter("stream"), 0;
  StreamLock lock(stream);
  return stream->frequency_ratio;
}

bool VYR_SetAudioStreamFrequencyRatio(VYR_AudioStream *stream, float ratio) {
  if (!stream) return InvalidParameter("stream");
  if (!(ratio >= .01f)) return VYR_SetError("Frequency ratio is too low");  // or no number
  if (ratio > 100) return VYR_SetError("Frequency ratio is too high");
  StreamLock lock(stream);
  stream->frequency_ratio = ratio;
  return true;
}

float VYR_GetAudioStreamGain(VYR_AudioStream *stream) {
  if (!stream) return InvalidParameter("stream"), -1;
  StreamLock lock(stream);
  return stream->gain;
}

bool VYR_SetAudioStreamGain(VYR_AudioStream *stream, float gain) {
  if (!stream) return InvalidParameter("stream");
  if (!(gain >= 0) || std::isinf(gain)) return InvalidParameter("gain");
  StreamLock lock(stream);
  stream->gain = gain;
  return true;
}

bool VYR_SetAudioStreamGetCallback(VYR_AudioStream *stream, VYR_AudioStreamCallback callback, void *userdata) {
  if (!stream) return InvalidParameter("stream");
  StreamLock lock(stream);
  stream->get_callback = callback;
  stream->get_userdata = userdata;
  return true;
}

bool VYR_SetAudioStreamPutCallback(VYR_AudioStream *stream, VYR_AudioStreamCallback callback, void *userdata) {
  if (!stream) return InvalidParameter("stream");
  StreamLock lock(stream);
  stream->put_callback = callback;
  stream->put_userdata = userdata;
  return true;
}

// ---- Putting ----

static void FreeData(void *, const void *buffer, int) { VYR_FreeMemory(const_cast<void *>(buffer)); }
static void KeepData(void *, const void *, int) {}

// With complete, the stream refers to the buffer; else it copies.
static bool Put(VYR_AudioStream *stream, const VYR_AudioSpec &spec, const int *map, const void *buffer, int length,
                VYR_AudioStreamDataCompleteCallback complete, void *userdata) {
  if (!HasBothFormats(stream)) return false;
  const AudioLayout layout = {spec.format, spec.channels, map};
  if (length % layout.FrameSize()) return VYR_SetError("Can't add partial sample frames");

  const int before = stream->put_callback ? VYR_GetAudioStreamAvailable(stream) : 0;
  if (complete ? !AddToAudioQueue(&stream->queue, layout, spec.freq, buffer, length, complete, userdata)
               : !VYR_WriteToAudioQueue(&stream->queue, layout, spec.freq, buffer, length))
    return false;
  if (stream->put_callback) {
    const int growth = VYR_GetAudioStreamAvailable(stream) - before;
    stream->put_callback(stream->put_userdata, stream, growth, growth);
  }
  return true;
}

static bool CheckData(const VYR_AudioStream *stream, const void *buffer, int length) {
  if (!stream) return InvalidParameter("stream");
  if (!buffer) return InvalidParameter("buf");
  return length >= 0 || InvalidParameter("len");
}

bool VYR_PutAudioStreamData(VYR_AudioStream *stream, const void *buffer, int length) {
  constexpr int kOneBlock = 65536;  // from here on, one block for all is better than many
  if (!CheckData(stream, buffer, length)) return false;
  if (!length) return true;
  if (length < kOneBlock) {
    StreamUse use(stream);
    return Put(stream, stream->source.spec, stream->source.map, buffer, length, nullptr, nullptr);
  }
  OwnedMemory<uint8_t> copy(static_cast<uint8_t *>(VYR_AllocateMemory(length)));
  if (!copy) return false;
  memcpy(copy.Get(), buffer, length);
  if (!VYR_PutAudioStreamDataNoCopy(stream, copy.Get(), length, FreeData, nullptr)) return false;
  copy.Take();
  return true;
}

bool VYR_PutAudioStreamDataNoCopy(VYR_AudioStream *stream, const void *buffer, int length,
                                  VYR_AudioStreamDataCompleteCallback complete, void *userdata) {
  if (!CheckData(stream, buffer, length)) return false;
  if (!length) {
    if (complete) complete(userdata, buffer, 0);
    return true;
  }
  StreamUse use(stream);
  return Put(stream, stream->source.spec, stream->source.map, buffer, length, complete ? complete : KeepData, userdata);
}

template <class Sample>
static void Interleave(void *out, const void *const *channels, int count, int num_channels, int samples, int silence) {
  for (int channel = 0; channel < count; ++channel) {
    auto *to = static_cast<Sample *>(out) + channel;
    auto *from = channel < num_channels ? static_cast<const Sample *>(channels[channel]) : nullptr;
    for (int i = 0; i < samples; ++i, to += count) *to = from ? from[i] : Sample(silence);
  }
}

bool VYR_PutAudioStreamPlanarData(VYR_AudioStream *stream, const void *const *channel_buffers, int num_channels,
                                  int num_samples) {
  if (!stream) return InvalidParameter("stream");
  if (!channel_buffers) return InvalidParameter("channel_buffers");
  if (num_samples < 0) return InvalidParameter("num_samples");
  if (!num_samples) return true;

  // The lock isn't held while the samples are sorted: a device may be waiting for it.
  VYR_AudioSpec spec;
  int map[kMaxAudioChannels];
  bool mapped;
  {
    StreamLock lock(stream);
    if (!HasBothFormats(stream)) return false;
    spec = stream->source.spec;
    mapped = stream->source.map;
    if (mapped) std::copy_n(stream->source.map, spec.channels, map);
  }
  if (num_channels < 0) num_channels = spec.channels;
  const int64_t size = int64_t(num_samples) * VYR_AUDIO_FRAMESIZE(spec);
  if (size > INT_MAX) return VYR_SetError("Too much audio data for one call");
  if (spec.channels == 1 && num_channels && *channel_buffers)
    return VYR_PutAudioStreamData(stream, channel_buffers[0], int(size));

  alignas(4) uint8_t local[1024];
  OwnedMemory<uint8_t> allocated;
  if (size > int64_t(sizeof local)) {
    allocated.Reset(static_cast<uint8_t *>(VYR_AllocateMemory(size)));
    if (!allocated) return false;
  }
  void *frames = allocated ? allocated.Get() : local;
  const auto interleave = VYR_AUDIO_BITSIZE(spec.format) == 8    ? Interleave<uint8_t>
                          : VYR_AUDIO_BITSIZE(spec.format) == 16 ? Interleave<uint16_t>
                                                                 : Interleave<uint32_t>;
  interleave(frames, channel_buffers, spec.channels, num_channels, num_samples,
             VYR_GetSilenceValueForFormat(spec.format));

  StreamUse use(stream);
  if (!Put(stream, spec, mapped ? map : nullptr, frames, int(size), allocated ? FreeData : nullptr, nullptr))
    return false;
  allocated.Take();
  return true;
}

bool VYR_FlushAudioStream(VYR_AudioStream *stream) {
  if (!stream) return InvalidParameter("stream");
  StreamLock lock(stream);
  VYR_FlushAudioQueue(&stream->queue);
  return true;
}

bool VYR_ClearAudioStream(VYR_AudioStream *stream) {
  if (!stream) return InvalidParameter("stream");
  StreamUse use(stream);
  stream->resampler_position = 0;
  VYR_ClearAudioQueue(&stream->queue);
  return true;
}

int VYR_GetAudioStreamQueued(VYR_AudioStream *stream) {
  if (!stream) return InvalidParameter("stream"), -1;
  StreamLock lock(stream);
  return int(std::min<int64_t>(VYR_GetAudioQueueQueued(&stream->queue), INT_MAX));
}

// ---- All at once ----

bool VYR_ConvertAudioSamples(const VYR_AudioSpec *source_spec, const uint8_t *source, int source_length,
                             const VYR_AudioSpec *destination_spec, uint8_t **destination, int *destination_length) {
  if (destination) *destination = nullptr;
  if (destination_length) *destination_length = 0;
  if (!source) return InvalidParameter("src_data");
  if (source_length < 0) return InvalidParameter("src_len");
  if (!destination) return InvalidParameter("dst_data");
  if (!destination_length) return InvalidParameter("dst_len");

  Owner<VYR_AudioStream, VYR_DestroyAudioStream> stream(VYR_CreateAudioStream(source_spec, destination_spec));
  if (!stream || !VYR_PutAudioStreamDataNoCopy(stream.Get(), source, source_length, nullptr, nullptr)) return false;
  VYR_FlushAudioStream(stream.Get());
  const int length = VYR_GetAudioStreamAvailable(stream.Get());
  if (length == INT_MAX) return VYR_SetError("Too much audio data for one call");
  OwnedMemory<uint8_t> converted(length < 0 ? nullptr : static_cast<uint8_t *>(VYR_AllocateMemory(length)));
  if (!converted || VYR_GetAudioStreamData(stream.Get(), converted.Get(), length) != length) return false;
  *destination = converted.Take();
  *destination_length = length;
  return true;
}
