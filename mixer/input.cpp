// The inputs of tracks: decoding, seeking, and whose files they are. See the header for threads.
#include "input.h"

#include <vyr3/format.h>

#include <algorithm>

#include "base/errors.h"
#include "base/owner.h"
#include "frame/library.h"

// The decoder and its file belong to one thread at a time.
class InputUse {
 public:
  explicit InputUse(Input *input) : input_(input) {
    EnterLock(kInputLock);
    ObtainSemaphore(&input->busy);
  }
  ~InputUse() {
    ReleaseSemaphore(&input_->busy);
    LeaveLock(kInputLock);
  }
  InputUse(const InputUse &) = delete;

 private:
  Input *input_;
};

// ---- Life ----

static void CloseFiles(Input *input) {
  if (input->io != input->file) VYR_CloseIO(input->io);
  if (input->closeio) VYR_CloseIO(input->file);
  input->io = input->file = nullptr;
}

static void FreeInput(Mortal *record) {
  auto input = static_cast<Input *>(record);
  if (input->audio) {
    if (!input->ended) input->audio->decoder->quit_track(input->state);
    VYR_DestroyAudioStream(input->stream);  // before the sound: it may refer to its data
    CloseFiles(input);
    DropAudio(input->audio);
  }
  VYR_FreeMemory(input);
}

// Stream and track may end at once, on two threads: whoever comes second frees the input.
static void StreamEnded(void *userdata, void *) {
  auto input = static_cast<Input *>(userdata);
  InRoom inside(InRoom::kCallback);
  input->stream = nullptr;
  if (input->ended) Bury(input);
}

// A property of the stream. Each input has its own.
struct NoteName {
  char text[48];
  explicit NoteName(const Input *input) { VYR_FormatString(text, sizeof text, "vyr3_mixer.input.%p", input); }
};

static void EndStreamInput(Input *input) {
  VYR_AudioStream *stream = (InRoom(), input->stream);
  if (VYR_LockAudioStream(stream)) {  // so its properties stay
    VYR_ClearProperty(input->notes, NoteName(input).text);
    VYR_UnlockAudioStream(stream);
  }
  InRoom inside;
  input->ended = true;
  if (!input->stream) Bury(input);
}

void EndInput(Input *input) {
  if (!input) return;
  if (input->notes) return EndStreamInput(input);
  if (input->audio && input->file && !input->closeio) {
    InputUse use(input);
    input->audio->decoder->quit_track(input->state);
    input->ended = true;
    CloseFiles(input);
  }
  InRoom inside;
  Bury(input);
}

static Input *AllocateInput() {
  Input *input = AllocateRecord<Input>();
  if (!input) return nullptr;
  input->opener = current_opener;
  input->area = &room->area;
  input->free = FreeInput;
  InitSemaphore(&input->busy);
  return input;
}

bool NeedsNoFile(const MIX_Audio *audio) {
  return audio->data || !VYR_CompareStrings(audio->decoder->name, "SINEWAVE");
}

// Sets io to what the decoder reads: null, the file, or the part of it that holds the sound.
static bool OpenSound(Input *input, const MIX_Audio *audio) {
  if (audio->data) {
    input->file = VYR_IOFromConstMem(audio->data, audio->size);
    if (!input->file) return false;
    input->closeio = true;
  }
  if (!input->file && !NeedsNoFile(audio)) return VYR_SetError("Error seeking in datastream");
  input->io = input->file;
  if (audio->start < 0 && NeedsNoFile(audio)) return true;
  input->io = MIX_OpenKnownPart(&input->part, input->file, audio->start, audio->length);
  return input->io;
}

VYR_AudioStream *CreateOwnStream(const VYR_AudioSpec &from, const VYR_AudioSpec &to) {
  VYR_AudioStream *stream = VYR_CreateAudioStream(&from, &to);
  if (stream)
    VYR_SetBooleanProperty(VYR_GetAudioStreamProperties(stream), VYR_PROP_AUDIOSTREAM_AUTO_CLEANUP_BOOLEAN, false);
  return stream;
}

Input *CreateInput(MIX_Audio *audio, VYR_IOStream *file, bool closeio) {
  Input *input = AllocateInput();
  if (!input) return closeio ? VYR_CloseIO(file) : false, nullptr;
  input->file = file;
  input->closeio = closeio;
  input->spec = {VYR_AUDIO_F32, audio->spec.channels, audio->spec.freq};
  input->stream = CreateOwnStream(audio->spec, input->spec);
  if (input->stream && OpenSound(input, audio) &&
      audio->decoder->init_track(audio->state, input->io, &audio->spec, audio->properties, &input->state)) {
    input->audio = ShareAudio(audio);
    const bool at_start = SeekInput(input, 0);
    input->part.hurries = true;
    if (at_start) return input;
  }
  ErrorKeeper error;
  if (!input->audio) {
    VYR_DestroyAudioStream(input->stream);
    CloseFiles(input);
  }
  FreeInput(input);
  return nullptr;
}

// Without a device that isn't an error.
static bool PlaysOnDevice(VYR_AudioStream *stream) {
  ErrorKeeper error;
  return VYR_IsAudioDevicePlayback(VYR_GetAudioStreamDevice(stream));
}

Input *CreateStreamInput(VYR_AudioStream *stream) {
  VYR_AudioSpec spec;
  if (!VYR_GetAudioStreamFormat(stream, &spec, nullptr)) return nullptr;
  spec.format = VYR_AUDIO_F32;
  if (PlaysOnDevice(stream)) return VYR_SetError("The stream already plays on a device"), nullptr;
  const VYR_PropertiesID notes = VYR_GetAudioStreamProperties(stream);
  Input *input = notes && VYR_SetAudioStreamFormat(stream, nullptr, &spec) ? AllocateInput() : nullptr;
  if (!input) return nullptr;
  input->stream = stream;
  input->spec = spec;
  input->notes = notes;
  if (VYR_SetPointerPropertyWithCleanup(notes, NoteName(input).text, input, OwnCallback<StreamEnded>::Call, input))
    return input;
  ErrorKeeper error;
  FreeInput(input);
  return nullptr;
}

// ---- Use ----

bool SeekInput(Input *input, int64_t frame) {
  InputUse use(input);
  if (input->ended) return VYR_SetError("The track has another input");
  if (!frame && input->at_start) return true;
  if (!input->audio->decoder->seek(input->state, frame)) return false;
  input->at_start = !frame;
  return VYR_ClearAudioStream(input->stream);
}

bool JumpToOrder(Input *input, int order) {
  InputUse use(input);
  if (input->ended) return VYR_SetError("The track has another input");
  input->at_start = false;
  return input->audio->decoder->jump_to_order(input->state, order) && VYR_ClearAudioStream(input->stream);
}

static void Decode(Input *input, int length) {
  InputUse use(input);
  if (input->ended) return;
  input->at_start = false;
  const MIX_Decoder *decoder = input->audio->decoder;
  while (VYR_GetAudioStreamAvailable(input->stream) < length) {
    if (decoder->decode(input->state, input->stream)) continue;
    VYR_FlushAudioStream(input->stream);
    break;
  }
}

int ReadInput(Input *input, float *out, int count) {
  if (!input->stream) return 0;
  const int frame_size = VYR_AUDIO_FRAMESIZE(input->spec);
  if (input->audio)
    Decode(input, count * frame_size);
  else
    VYR_SetAudioStreamFormat(input->stream, nullptr, &input->spec);  // the application may have changed it
  return std::max(VYR_GetAudioStreamData(input->stream, out, count * frame_size), 0) / frame_size;
}
