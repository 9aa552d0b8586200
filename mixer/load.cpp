// Loading sounds: finds the tags and the decoder, and brings the data where it is to stay. Any thread; a stream belongs
// to one at a time.
#include <vyr3/string.h>

#include <algorithm>
#include <cstring>

#include "base/errors.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "input.h"
#include "room.h"
#include "metadata.h"
#include "stream_part.h"

// ---- Finding the decoder ----

// Shows the decoders what lies between the tags. The part needs to outlive the stream.
static VYR_IOStream *OpenBetweenTags(MIX_Audio *audio, VYR_IOStream *file, MIX_StreamPart *part) {
  VYR_IOStream *io = MIX_OpenStreamPart(part, file);
  if (!io) return nullptr;
  const int64_t length = part->length;
  MIX_Fields fields = {audio->properties};
  MIX_ReadMetadataTags(io, &fields, part);
  if (part->start || part->length != length) {
    audio->start = part->start;
    audio->length = part->length;
  }
  if (VYR_SeekIO(io, 0, VYR_IO_SEEK_START) == 0) return io;
  VYR_CloseIO(io);
  return nullptr;
}

static bool FindDecoder(MIX_Audio *audio, VYR_IOStream *io, const VYR_AudioSpec &preferred) {
  const char *name = VYR_GetStringProperty(audio->properties, MIX_PROP_AUDIO_DECODER_STRING, nullptr);
  for (auto decoder = AvailableDecoders(); *decoder; ++decoder) {
    if (name && VYR_CompareStringsCaseless(name, (*decoder)->name)) continue;
    audio->spec = preferred;
    audio->duration = MIX_DURATION_UNKNOWN;
    VYR_ClearError();
    if ((*decoder)->init_audio(io, &audio->spec, audio->properties, &audio->duration, &audio->state)) {
      audio->decoder = *decoder;
      VYR_SetStringProperty(audio->properties, MIX_PROP_AUDIO_DECODER_STRING, (*decoder)->name);
      if (WasOutOfMemory()) return false;  // something is missing: the end of a loop, say
      return !io || VYR_SeekIO(io, 0, VYR_IO_SEEK_START) == 0;
    }
    audio->state = nullptr;
    if (WasOutOfMemory()) return false;
    if (io && VYR_SeekIO(io, 0, VYR_IO_SEEK_START) != 0)
      return VYR_SetError("Can't seek in stream to find proper decoder");
  }
  return VYR_SetError("Audio data is in unknown/unsupported/corrupt format");
}

// ---- Decoding in advance ----

namespace {

// What a stream gives, in one block. Loops in a file can make a very long sound of a few bytes.
class Collector {
 public:
  static constexpr size_t kMost = size_t(256) << 20;

  // False with an error, or when it grows too long.
  bool Collect(VYR_AudioStream *stream) {
    const int available = VYR_GetAudioStreamAvailable(stream);
    if (available <= 0) return available == 0;
    if (size_t(available) > kMost - size_) return !(too_long_ = true);
    if (!Reserve(size_ + size_t(available))) return false;
    const int got = VYR_GetAudioStreamData(stream, data_.Get() + size_, available);
    size_ += size_t(std::max(got, 0));
    return got >= 0;
  }
  bool Reserve(size_t capacity) {
    if (data_ && capacity <= capacity_) return true;
    capacity = std::max(capacity, std::min(capacity_ * 2, kMost));
    void *grown = VYR_ReallocateMemory(data_.Get(), capacity);
    if (!grown) return false;
    data_.Take();
    data_.Reset(static_cast<uint8_t *>(grown));
    capacity_ = capacity;
    return true;
  }
  void *Take(size_t *size) {
    *size = size_;
    void *trimmed = VYR_ReallocateMemory(data_.Get(), size_);
    void *data = data_.Take();
    return trimmed ? trimmed : data;
  }
  bool IsTooLong() const { return too_long_; }

 private:
  OwnedMemory<uint8_t> data_{};
  size_t size_ = 0, capacity_ = 0;
  bool too_long_ = false;
};

}  // namespace

static bool DecodeAll(MIX_Audio *audio, VYR_IOStream *io, Collector *sound) {
  Owner<VYR_AudioStream, VYR_DestroyAudioStream> stream(CreateOwnStream(audio->spec, audio->spec));
  MIX_StreamPart part = {};
  Owner<VYR_IOStream, VYR_CloseIO> watched(io ? MIX_OpenStreamPart(&part, io) : nullptr);
  const MIX_Decoder &decoder = *audio->decoder;
  void *track = nullptr;
  if (!stream || (io && !watched) ||
      !decoder.init_track(audio->state, watched.Get(), &audio->spec, audio->properties, &track))
    return false;
  VYR_ClearError();
  bool good = decoder.seek(track, 0);
  while (good && decoder.decode(track, stream.Get())) good = sound->Collect(stream.Get());
  // A damaged file may end early, but neither a lack of memory nor a failing drive must shorten a sound.
  good = good && !WasOutOfMemory();
  decoder.quit_track(track);
  if (part.failed) return VYR_SetError("Error reading from datastream");
  return good && VYR_FlushAudioStream(stream.Get()) && sound->Collect(stream.Get());
}

// Replaces the sound by its samples, unless it is too long for that. False with an error.
static bool Predecode(MIX_Audio *audio, VYR_IOStream *io) {
  const int frame_size = VYR_AUDIO_FRAMESIZE(audio->spec);
  if (audio->duration == MIX_DURATION_INFINITE || audio->duration > int64_t(Collector::kMost / size_t(frame_size)))
    return true;
  Collector sound;
  if (!sound.Reserve(size_t(std::max<int64_t>(audio->duration, 0) * frame_size)) || !DecodeAll(audio, io, &sound))
    return sound.IsTooLong() && VYR_SeekIO(io, 0, VYR_IO_SEEK_START) == 0;
  audio->decoder->quit_audio(audio->state);
  audio->decoder = &kRawDecoder;
  audio->state = nullptr;
  audio->data = sound.Take(&audio->size);
  audio->owns_data = true;
  audio->duration = int64_t(audio->size) / frame_size;
  return true;
}

// ---- The loader ----

static bool ReadIntoMemory(MIX_Audio *audio, VYR_IOStream *io) {
  audio->data = VYR_LoadFileFromStream(io, &audio->size, false);
  audio->owns_data = true;
  return audio->data != nullptr;
}

static bool ReadSound(MIX_Audio *audio, VYR_IOStream *file) {
  const VYR_PropertiesID props = audio->properties;
  auto wants = [&](const char *name) { return VYR_GetBooleanProperty(props, name, false); };
  auto mixer =
      static_cast<MIX_Mixer *>(VYR_GetPointerProperty(props, MIX_PROP_AUDIO_LOAD_PREFERRED_MIXER_POINTER, nullptr));

  MIX_StreamPart part = {};
  Owner<VYR_IOStream, VYR_CloseIO> sound;
  if (file)
    sound.Reset(wants(MIX_PROP_AUDIO_LOAD_SKIP_METADATA_TAGS_BOOLEAN) ? MIX_OpenKnownPart(&part, file, -1, -1)
                                                                      : OpenBetweenTags(audio, file, &part));
  VYR_IOStream *io = sound.Get();
  if (file && !io) return false;
  const bool ondemand = wants(MIX_PROP_AUDIO_LOAD_ONDEMAND_BOOLEAN);
  const bool found = FindDecoder(audio, io, PreferredSpec(mixer));
  // What was found may only look so because something is missing. But what stays in its file plays up to there.
  if (part.failed && !WasOutOfMemory() && !(found && ondemand)) return VYR_SetError("Error reading from datastream");
  if (!found) return false;
  if (wants(MIX_PROP_AUDIO_LOAD_PREDECODE_BOOLEAN) && audio->decoder != &kRawDecoder && !Predecode(audio, io))
    return false;
  if (io && !audio->data && !ondemand && !ReadIntoMemory(audio, io)) return false;
  if (audio->data) audio->start = audio->length = -1;

  if (audio->duration >= 0)
    VYR_SetNumberProperty(props, MIX_PROP_METADATA_DURATION_FRAMES_NUMBER, audio->duration);
  else if (audio->duration == MIX_DURATION_INFINITE)
    VYR_SetBooleanProperty(props, MIX_PROP_METADATA_DURATION_INFINITE_BOOLEAN, true);
  return true;
}

// A new audio that nobody knows yet; null with an error.
static MIX_Audio *Load(VYR_PropertiesID props) {
  auto file = static_cast<VYR_IOStream *>(VYR_GetPointerProperty(props, MIX_PROP_AUDIO_LOAD_IOSTREAM_POINTER, nullptr));
  const bool closeio = VYR_GetBooleanProperty(props, MIX_PROP_AUDIO_LOAD_CLOSEIO_BOOLEAN, false);
  MIX_Audio *audio = CreateAudio();
  if (audio && VYR_CopyProperties(props, audio->properties) && ReadSound(audio, file)) {
    if (closeio) {
      VYR_CloseIO(file);
      VYR_ClearProperty(audio->properties, MIX_PROP_AUDIO_LOAD_IOSTREAM_POINTER);
    }
    return audio;
  }
  ErrorKeeper error;
  if (audio) DropAudio(audio);
  if (closeio) VYR_CloseIO(file);
  return nullptr;
}

static MIX_Audio *Publish(MIX_Audio *audio) {
  if (audio) PublishAudio(audio);
  return audio;
}

MIX_Audio *MIX_LoadAudioWithProperties(VYR_PropertiesID props) { return IsReady() ? Publish(Load(props)) : nullptr; }

// ---- What applications ask for ----

bool SetRawSpec(VYR_PropertiesID props, const VYR_AudioSpec &spec) {
  return VYR_SetStringProperty(props, MIX_PROP_AUDIO_DECODER_STRING, "RAW") &&
         VYR_SetNumberProperty(props, MIX_PROP_DECODER_FORMAT_NUMBER, spec.format) &&
         VYR_SetNumberProperty(props, MIX_PROP_DECODER_CHANNELS_NUMBER, spec.channels) &&
         VYR_SetNumberProperty(props, MIX_PROP_DECODER_FREQ_NUMBER, spec.freq) &&
         VYR_SetBooleanProperty(props, MIX_PROP_AUDIO_LOAD_SKIP_METADATA_TAGS_BOOLEAN, true);
}

namespace {

// The properties of one call of the loader.
class Request {
 public:
  explicit Request(MIX_Mixer *mixer) : props_(VYR_CreateProperties()), good_(props_ != 0) {
    Set(VYR_SetPointerProperty, MIX_PROP_AUDIO_LOAD_PREFERRED_MIXER_POINTER, mixer);
  }
  ~Request() { VYR_DestroyProperties(props_); }
  Request(const Request &) = delete;

  template <class Value, class Given>
  Request &Set(bool (*set)(VYR_PropertiesID, const char *, Value), const char *name, Given value) {
    good_ = good_ && set(props_, name, value);
    return *this;
  }
  Request &SetSpec(const VYR_AudioSpec &spec) {
    good_ = good_ && SetRawSpec(props_, spec);
    return *this;
  }

  // With closeio the stream is closed in any case.
  MIX_Audio *Load(VYR_IOStream *io, bool closeio) {
    Set(VYR_SetPointerProperty, MIX_PROP_AUDIO_LOAD_IOSTREAM_POINTER, io);
    Set(VYR_SetBooleanProperty, MIX_PROP_AUDIO_LOAD_CLOSEIO_BOOLEAN, closeio);
    if (good_) return ::Load(props_);
    if (closeio) VYR_CloseIO(io);
    return VYR_SetOutOfMemoryError(), nullptr;
  }

  // The audio uses the caller's block.
  MIX_Audio *LoadInPlace(const void *data, size_t size, bool free_when_done) {
    VYR_IOStream *io = VYR_IOFromConstMem(data, size);
    if (!io) return nullptr;
    Set(VYR_SetBooleanProperty, MIX_PROP_AUDIO_LOAD_ONDEMAND_BOOLEAN, true);
    MIX_Audio *audio = Load(io, true);
    if (!audio) return nullptr;
    audio->data = const_cast<void *>(data);
    audio->size = size;
    audio->owns_data = free_when_done;
    return Publish(audio);
  }

 private:
  VYR_PropertiesID props_;
  bool good_;
};

}  // namespace

MIX_Audio *MIX_LoadAudioFromStream(MIX_Mixer *mixer, VYR_IOStream *io, bool predecode, bool closeio) {
  if (!IsReady()) return nullptr;
  if (!io) return InvalidParameter("io"), nullptr;
  Request request(mixer);
  request.Set(VYR_SetBooleanProperty, MIX_PROP_AUDIO_LOAD_PREDECODE_BOOLEAN, predecode);
  return Publish(request.Load(io, closeio));
}

MIX_Audio *MIX_LoadAudio(MIX_Mixer *mixer, const char *path, bool predecode) {
  if (!IsReady()) return nullptr;
  if (!path) return InvalidParameter("path"), nullptr;
  VYR_IOStream *io = morphos_file_open(path, "rb");
  if (!io) return nullptr;
  Request request(mixer);
  request.Set(VYR_SetBooleanProperty, MIX_PROP_AUDIO_LOAD_PREDECODE_BOOLEAN, predecode);
  request.Set(VYR_SetStringProperty, MIX_PROP_AUDIO_LOAD_PATH_STRING, path);
  return Publish(request.Load(io, true));
}

MIX_Audio *MIX_LoadAudioNoCopy(MIX_Mixer *mixer, const void *data, size_t datalen, bool free_when_done) {
  if (!IsReady()) return nullptr;
  if (!data) return InvalidParameter("data"), nullptr;
  return Request(mixer).LoadInPlace(data, datalen, free_when_done);
}

MIX_Audio *MIX_LoadRawAudioFromStream(MIX_Mixer *mixer, VYR_IOStream *io, const VYR_AudioSpec *spec, bool closeio) {
  const bool valid = IsReady() && (io || InvalidParameter("io")) && (spec || InvalidParameter("spec"));
  if (valid) return Publish(Request(mixer).SetSpec(*spec).Load(io, closeio));
  ErrorKeeper error;
  if (closeio) VYR_CloseIO(io);
  return nullptr;
}

MIX_Audio *MIX_LoadRawAudio(MIX_Mixer *mixer, const void *data, size_t datalen, const VYR_AudioSpec *spec) {
  return MIX_LoadRawAudioFromStream(mixer, data ? VYR_IOFromConstMem(data, datalen) : nullptr, spec, true);
}

MIX_Audio *MIX_LoadRawAudioNoCopy(MIX_Mixer *mixer, const void *data, size_t datalen, const VYR_AudioSpec *spec,
                                  bool free_when_done) {
  if (!IsReady()) return nullptr;
  if (!data || !spec) return InvalidParameter(data ? "spec" : "data"), nullptr;
  return Request(mixer).SetSpec(*spec).LoadInPlace(data, datalen, free_when_done);
}

MIX_Audio *MIX_CreateSineWaveAudio(MIX_Mixer *mixer, int hz, float amplitude, int64_t ms) {
  if (!IsReady()) return nullptr;
  if (hz <= 0) return InvalidParameter("hz"), nullptr;
  if (!(amplitude >= 0 && amplitude <= 1)) return InvalidParameter("amplitude"), nullptr;
  Request request(mixer);
  request.Set(VYR_SetStringProperty, MIX_PROP_AUDIO_DECODER_STRING, "SINEWAVE");
  request.Set(VYR_SetNumberProperty, MIX_PROP_DECODER_SINEWAVE_HZ_NUMBER, hz);
  request.Set(VYR_SetFloatProperty, MIX_PROP_DECODER_SINEWAVE_AMPLITUDE_FLOAT, amplitude);
  request.Set(VYR_SetNumberProperty, MIX_PROP_DECODER_SINEWAVE_MS_NUMBER, ms);
  request.Set(VYR_SetBooleanProperty, MIX_PROP_AUDIO_LOAD_ONDEMAND_BOOLEAN, true);
  return Publish(request.Load(nullptr, false));
}
