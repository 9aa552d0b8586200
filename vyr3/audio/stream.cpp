// Audio streams: making them, their settings, and putting data in. Any thread; each stream has a lock.
#include <algorithm>
#include <climits>
#include <cmath>
#include <cstring>
#include <iterator>
#include <utility>

#include "audio_p.h"
#include "base/owner.h"

PerOpener<AudioCore> audio_core;
PerOpener<VYR_AudioDriver> audio_driver;

// ---- The table of all streams ----

static size_t BucketOf(const VYR_AudioStream *stream) {
  return uintptr_t(stream) / sizeof *stream % std::size(audio_core->streams);
}

// A bucket's own lock is held for moments only, so that a look-up needs no other.
class BucketLock {
 public:
  explicit BucketLock(const VYR_AudioStream *stream) : lock_(&audio_core->bucket_locks[BucketOf(stream)]) {
    ObtainSemaphore(lock_);
  }
  ~BucketLock() { ReleaseSemaphore(lock_); }
  BucketLock(const BucketLock &) = delete;

 private:
  SignalSemaphore *lock_;
};

static VYR_AudioStream **PlaceOf(const VYR_AudioStream *stream) {
  VYR_AudioStream **place = &audio_core->streams[BucketOf(stream)];
  while (*place && *place != stream) place = &(*place)->next;
  return place;
}

static void Enter(VYR_AudioStream *stream) {
  CoreLock lock;
  stream->references = 1;
  stream->ends_with_audio = audio_driver->name && !audio_driver->shutting_down;
  BucketLock bucket(stream);
  *PlaceOf(stream) = stream;
}

static void Remove(VYR_AudioStream *stream) {
  CoreLock lock;
  BucketLock bucket(stream);
  *PlaceOf(stream) = stream->next;
}

// Null when it isn't there.
static VYR_AudioStream *Hold(VYR_AudioStream *stream) {
  BucketLock bucket(stream);
  stream = *PlaceOf(stream);
  if (stream) ++stream->references;
  return stream;
}

static void LetGo(VYR_AudioStream *stream) {
  if (--stream->references) return;
  VYR_FreeMemory(stream->source.map);
  VYR_FreeMemory(stream->destination.map);
  VYR_DestroyMutex(stream->lock);
  VYR_FreeMemory(stream);
}

// ---- Life ----

VYR_AudioStream *VYR_CreateAudioStream(const VYR_AudioSpec *source_spec, const VYR_AudioSpec *destination_spec) {
  OwnedMemory<VYR_AudioStream> made(AllocateRecord<VYR_AudioStream>());
  if (!made || !(made->lock = VYR_CreateMutex())) return nullptr;
  VYR_AudioStream *stream = made.Take();
  stream->frequency_ratio = stream->gain = 1;
  Enter(stream);
  if (VYR_SetAudioStreamFormat(stream, source_spec, destination_spec)) return stream;
  VYR_DestroyAudioStream(stream);
  return nullptr;
}

// The device that goes with the stream, or 0.
static VYR_AudioDeviceID OwnDevice(VYR_AudioStream *stream) {
  StreamLock lock(stream);
  return stream->device_stream && stream->bound_device ? stream->bound_device->id : 0;
}

// Callbacks may use the stream, and look for their state in its properties, until the last of them has run.
static void End(VYR_AudioStream *stream) {
  if (VYR_AudioDeviceID device = OwnDevice(stream))
    VYR_CloseAudioDevice(device);
  else
    VYR_UnbindAudioStream(stream);
  {
    StreamLock lock(stream);
    stream->source.spec.format = 0;  // refuses what they put now
    VYR_DestroyAudioQueue(&stream->queue);
    stream->state = kStreamEnded;
  }
  Remove(stream);
  VYR_DestroyProperties(stream->properties);
  LetGo(stream);
}

StreamUse::StreamUse(VYR_AudioStream *stream) : stream_(stream ? Hold(stream) : nullptr) {
  if (!stream_) return;
  EnterLock(kAudioStreamLock);
  VYR_LockMutex(stream_->lock);
  if (stream_->state != kStreamEnded) {
    ++stream_->uses;
    return;
  }
  VYR_UnlockMutex(stream_->lock);
  LeaveLock(kAudioStreamLock);
  LetGo(std::exchange(stream_, nullptr));
}

StreamUse::~StreamUse() {
  if (!stream_) return;
  const bool ends = !--stream_->uses && stream_->state == kStreamDoomed;
  if (ends) stream_->state = kStreamEnding;
  VYR_UnlockMutex(stream_->lock);
  LeaveLock(kAudioStreamLock);
  if (ends) End(stream_);
  LetGo(stream_);
}

// The stream is locked.
static void EndUserLocks(VYR_AudioStream *stream) {
  for (; stream->user_locks; --stream->user_locks) {
    VYR_UnlockMutex(stream->lock);
    LeaveLock(kAudioStreamLock);
  }
}

// It goes with its last use: this one, or the call whose callback this is.
void VYR_DestroyAudioStream(VYR_AudioStream *stream) {
  StreamUse use(stream);
  if (!use || stream->state != kStreamLives) return;
  stream->state = kStreamDoomed;
  stream->get_callback = stream->put_callback = nullptr;
  EndUserLocks(stream);
}

bool VYR_LockAudioStream(VYR_AudioStream *stream) {
  StreamUse use(stream);
  if (!use) return InvalidParameter("stream");
  EnterLock(kAudioStreamLock);
  VYR_LockMutex(stream->lock);
  ++stream->user_locks;
  return true;
}

bool VYR_UnlockAudioStream(VYR_AudioStream *stream) {
  StreamUse use(stream);
  if (!use) return InvalidParameter("stream");
  if (!stream->user_locks) return true;
  --stream->user_locks;
  VYR_UnlockMutex(stream->lock);
  LeaveLock(kAudioStreamLock);
  return true;
}

// ---- The end of audio ----

void EndOwnStreamLocks() {
  CoreLock lock;
  for (VYR_AudioStream *stream : audio_core->streams)
    for (; stream; stream = stream->next) {
      if (!VYR_TryLockMutex(stream->lock)) continue;  // another thread's
      EndUserLocks(stream);
      VYR_UnlockMutex(stream->lock);
    }
}

// All streams that were made for audio, linked by next_ending. Let go of them.
static VYR_AudioStream *HoldAllOfAudio() {
  CoreLock lock;
  VYR_AudioStream *all = nullptr;
  for (VYR_AudioStream *stream : audio_core->streams)
    for (; stream; stream = stream->next) {
      if (!std::exchange(stream->ends_with_audio, false)) continue;
      ++stream->references;
      stream->next_ending = std::exchange(all, stream);
    }
  return all;
}

static bool EndsWithAudio(VYR_AudioStream *stream) {
  StreamLock lock(stream);
  return stream->device_stream ||
         VYR_GetBooleanProperty(stream->properties, VYR_PROP_AUDIOSTREAM_AUTO_CLEANUP_BOOLEAN, true);
}

void DestroyStreamsOfAudio() {
  for (VYR_AudioStream *stream = HoldAllOfAudio(), *next; stream; stream = next) {
    next = stream->next_ending;
    if (EndsWithAudio(stream)) VYR_DestroyAudioStream(stream);
    LetGo(stream);
  }
}

// ---- Settings ----

VYR_PropertiesID VYR_GetAudioStreamProperties(VYR_AudioStream *stream) {
  StreamUse use(stream);
  if (!use) return InvalidParameter("stream"), 0;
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
  StreamUse use(stream);
  if (!use) return InvalidParameter("stream");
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

static bool SetFormats(VYR_AudioStream *stream, const VYR_AudioSpec *source_spec,
                       const VYR_AudioSpec *destination_spec) {
  constexpr SpecNames kSource = {"src_spec->format", "src_spec->channels", "src_spec->freq"};
  constexpr SpecNames kDestination = {"dst_spec->format", "dst_spec->channels", "dst_spec->freq"};
  if (!CheckSpec(source_spec, kSource) || !CheckSpec(destination_spec, kDestination)) return false;
  if (source_spec && !BelongsToDevice(stream, &stream->source)) SetStreamSideSpec(&stream->source, *source_spec);
  if (destination_spec && !BelongsToDevice(stream, &stream->destination))
    SetStreamSideSpec(&stream->destination, *destination_spec);
  return true;
}

bool VYR_SetAudioStreamFormat(VYR_AudioStream *stream, const VYR_AudioSpec *source_spec,
                              const VYR_AudioSpec *destination_spec) {
  StreamUse use(stream);
  if (!use) return InvalidParameter("stream");
  return SetFormats(stream, source_spec, destination_spec);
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
  StreamUse use(stream);
  if (!use) return InvalidParameter("stream");
  StreamSide *wanted = &(stream->*side);
  return CheckChannelMap(*wanted, map, count) &&
         (BelongsToDevice(stream, wanted) || VYR_SetAudioStreamChannelMap(wanted, map));
}

static int *GetMap(VYR_AudioStream *stream, StreamSide VYR_AudioStream::*side, int *count) {
  if (count) *count = 0;
  StreamUse use(stream);
  if (!use) return nullptr;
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
  StreamUse use(stream);
  if (!use) return InvalidParameter("stream"), 0;
  return stream->frequency_ratio;
}

bool VYR_SetAudioStreamFrequencyRatio(VYR_AudioStream *stream, float ratio) {
  StreamUse use(stream);
  if (!use) return InvalidParameter("stream");
  if (!(ratio >= .01f)) return VYR_SetError("Frequency ratio is too low");  // or no number
  if (ratio > 100) return VYR_SetError("Frequency ratio is too high");
  stream->frequency_ratio = ratio;
  return true;
}

float VYR_GetAudioStreamGain(VYR_AudioStream *stream) {
  StreamUse use(stream);
  if (!use) return InvalidParameter("stream"), -1;
  return stream->gain;
}

bool VYR_SetAudioStreamGain(VYR_AudioStream *stream, float gain) {
  StreamUse use(stream);
  if (!use) return InvalidParameter("stream");
  if (!(gain >= 0) || std::isinf(gain)) return InvalidParameter("gain");
  stream->gain = gain;
  return true;
}

bool VYR_SetAudioStreamGetCallback(VYR_AudioStream *stream, VYR_AudioStreamCallback callback, void *userdata) {
  StreamUse use(stream);
  if (!use) return InvalidParameter("stream");
  stream->get_callback = callback;
  stream->get_userdata = userdata;
  return true;
}

bool VYR_SetAudioStreamPutCallback(VYR_AudioStream *stream, VYR_AudioStreamCallback callback, void *userdata) {
  StreamUse use(stream);
  if (!use) return InvalidParameter("stream");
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

  const int before = stream->put_callback ? GetAvailable(stream) : 0;
  if (complete ? !AddToAudioQueue(&stream->queue, layout, spec.freq, buffer, length, complete, userdata)
               : !VYR_WriteToAudioQueue(&stream->queue, layout, spec.freq, buffer, length))
    return false;
  if (stream->put_callback) {
    const int growth = GetAvailable(stream) - before;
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
    if (!use) return InvalidParameter("stream");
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
  if (!use) return InvalidParameter("stream");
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
    StreamUse use(stream);
    if (!use) return InvalidParameter("stream");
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
  if (!use) return InvalidParameter("stream");
  if (!Put(stream, spec, mapped ? map : nullptr, frames, int(size), allocated ? FreeData : nullptr, nullptr))
    return false;
  allocated.Take();
  return true;
}

bool VYR_FlushAudioStream(VYR_AudioStream *stream) {
  StreamUse use(stream);
  if (!use) return InvalidParameter("stream");
  VYR_FlushAudioQueue(&stream->queue);
  return true;
}

bool VYR_ClearAudioStream(VYR_AudioStream *stream) {
  StreamUse use(stream);
  if (!use) return InvalidParameter("stream");
  stream->resampler_position = 0;
  VYR_ClearAudioQueue(&stream->queue);
  return true;
}

int VYR_GetAudioStreamQueued(VYR_AudioStream *stream) {
  StreamUse use(stream);
  if (!use) return InvalidParameter("stream"), -1;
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

  VYR_AudioStream stream = {};  // nobody else knows it, so it needs no lock
  stream.frequency_ratio = stream.gain = 1;
  Owner<AudioQueue, VYR_DestroyAudioQueue> queue(&stream.queue);
  if (!SetFormats(&stream, source_spec, destination_spec)) return false;
  if (source_length && !Put(&stream, stream.source.spec, nullptr, source, source_length, KeepData, nullptr))
    return false;
  VYR_FlushAudioQueue(&stream.queue);
  const int length = GetAvailable(&stream);
  if (length == INT_MAX) return VYR_SetError("Too much audio data for one call");
  OwnedMemory<uint8_t> converted(static_cast<uint8_t *>(VYR_AllocateMemory(length)));
  if (!converted || (length && GetData(&stream, converted.Get(), length, 1) != length)) return false;
  *destination = converted.Take();
  *destination_length = length;
  return true;
}
