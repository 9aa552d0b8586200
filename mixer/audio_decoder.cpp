// Decoding without a mixer. One thread at a time for each decoder.
#include "base/errors.h"
#include "base/owner.h"
#include "input.h"
#include "room.h"
#include "stream_part.h"

struct MIX_AudioDecoder {
  DecoderEntry entry;  // first
  MIX_Audio *audio;
  void *track;              // the decoder's state
  VYR_IOStream *file, *io;  // io: the part of the file that holds the sound
  MIX_StreamPart part;
  bool closeio, has_track;
  VYR_AudioStream *stream;
};

static MIX_Audio *LoadOnDemand(VYR_IOStream *file, const char *path, VYR_PropertiesID wishes) {
  const VYR_PropertiesID props = VYR_CreateProperties();
  MIX_Audio *audio = nullptr;
  if (props && (!wishes || VYR_CopyProperties(wishes, props)) &&
      (!path || VYR_SetStringProperty(props, MIX_PROP_AUDIO_LOAD_PATH_STRING, path)) &&
      VYR_SetPointerProperty(props, MIX_PROP_AUDIO_LOAD_IOSTREAM_POINTER, file) &&
      VYR_SetBooleanProperty(props, MIX_PROP_AUDIO_LOAD_ONDEMAND_BOOLEAN, true) &&
      VYR_SetBooleanProperty(props, MIX_PROP_AUDIO_LOAD_CLOSEIO_BOOLEAN, false) &&
      VYR_SetBooleanProperty(props, MIX_PROP_AUDIO_LOAD_PREDECODE_BOOLEAN, false))
    audio = MIX_LoadAudioWithProperties(props);
  VYR_DestroyProperties(props);
  return audio;
}

static bool Prepare(MIX_AudioDecoder *decoder, const char *path, VYR_PropertiesID props) {
  MIX_Audio *audio = decoder->audio = LoadOnDemand(decoder->file, path, props);
  if (!audio) return false;
  decoder->io = MIX_OpenKnownPart(&decoder->part, decoder->file, audio->start, audio->length);
  if (!decoder->io) return false;
  decoder->has_track =
      audio->decoder->init_track(audio->state, decoder->io, &audio->spec, audio->properties, &decoder->track);
  return decoder->has_track && audio->decoder->seek(decoder->track, 0) &&
         (decoder->stream = CreateOwnStream(audio->spec, audio->spec));
}

static void Free(MIX_AudioDecoder *decoder) {
  if (decoder->has_track) decoder->audio->decoder->quit_track(decoder->track);
  VYR_DestroyAudioStream(decoder->stream);
  if (decoder->audio) DropAudio(decoder->audio);
  if (decoder->io) VYR_CloseIO(decoder->io);
  if (decoder->closeio) VYR_CloseIO(decoder->file);
  VYR_FreeMemory(decoder);
}

static MIX_AudioDecoder *Create(VYR_IOStream *io, bool closeio, const char *path, VYR_PropertiesID props) {
  auto decoder = AllocateRecord<MIX_AudioDecoder>();
  if (!decoder) {
    if (closeio) VYR_CloseIO(io);
    return nullptr;
  }
  decoder->file = io;
  decoder->closeio = closeio;
  if (Prepare(decoder, path, props)) return PublishAudioDecoder(&decoder->entry), decoder;
  ErrorKeeper error;
  Free(decoder);
  return nullptr;
}

MIX_AudioDecoder *MIX_CreateAudioDecoderFromStream(VYR_IOStream *io, bool closeio, VYR_PropertiesID props) {
  if (!IsReady()) return nullptr;
  return io ? Create(io, closeio, nullptr, props) : (InvalidParameter("io"), nullptr);
}

MIX_AudioDecoder *MIX_CreateAudioDecoder(const char *path, VYR_PropertiesID props) {
  if (!IsReady()) return nullptr;
  if (!path) return InvalidParameter("path"), nullptr;
  VYR_IOStream *io = morphos_file_open(path, "rb");
  return io ? Create(io, true, path, props) : nullptr;
}

static bool Check(MIX_AudioDecoder *decoder) { return IsReady() && (decoder || InvalidParameter("audiodecoder")); }

void MIX_DestroyAudioDecoder(MIX_AudioDecoder *audiodecoder) {
  if (!Check(audiodecoder)) return;
  if (ForgetAudioDecoder(&audiodecoder->entry)) Free(audiodecoder);
}

VYR_PropertiesID MIX_GetAudioDecoderProperties(MIX_AudioDecoder *audiodecoder) {
  return Check(audiodecoder) ? audiodecoder->audio->properties : 0;
}

bool MIX_GetAudioDecoderFormat(MIX_AudioDecoder *audiodecoder, VYR_AudioSpec *spec) {
  if (!Check(audiodecoder)) return false;
  if (!spec) return InvalidParameter("spec");
  *spec = audiodecoder->audio->spec;
  return true;
}

int MIX_DecodeAudio(MIX_AudioDecoder *audiodecoder, void *buffer, int buflen, const VYR_AudioSpec *spec) {
  if (!Check(audiodecoder)) return -1;
  VYR_AudioStream *stream = audiodecoder->stream;
  if (!VYR_SetAudioStreamFormat(stream, nullptr, spec)) return -1;
  while (VYR_GetAudioStreamAvailable(stream) < buflen) {
    if (audiodecoder->audio->decoder->decode(audiodecoder->track, stream)) continue;
    VYR_FlushAudioStream(stream);
    break;
  }
  return VYR_GetAudioStreamData(stream, buffer, buflen);
}
