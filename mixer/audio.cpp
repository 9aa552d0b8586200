// Sounds: their life, and what is known about them. Any thread.
#include "base/numbers.h"
#include "base/owner.h"
#include "room.h"

// ---- Life ----

static void UnlinkAudio(Mortal *record) {
  auto audio = static_cast<MIX_Audio *>(record);
  if (audio->link.place) Remove<&MIX_Audio::link>(audio);
}

static void FreeAudio(Mortal *record) {
  auto audio = static_cast<MIX_Audio *>(record);
  if (audio->decoder) audio->decoder->quit_audio(audio->state);
  VYR_DestroyProperties(audio->properties);
  if (audio->owns_data) VYR_FreeMemory(audio->data);
  VYR_FreeMemory(audio);
}

MIX_Audio *CreateAudio() {
  OwnedMemory<MIX_Audio> audio(AllocateRecord<MIX_Audio>());
  if (!audio || !(audio->properties = VYR_CreateProperties())) return nullptr;
  audio->opener = current_opener;
  audio->area = &room->area;
  audio->settle = UnlinkAudio;
  audio->free = FreeAudio;
  audio->shares = 1;
  audio->duration = audio->start = audio->length = -1;
  return audio.Take();
}

void PublishAudio(MIX_Audio *audio) {
  InRoom inside;
  Insert<&MIX_Audio::link>(&room->audios, audio);
  Enter(audio);
}

MIX_Audio *ShareAudio(MIX_Audio *audio) {
  ++audio->shares;
  return audio;
}

void DropAudio(MIX_Audio *audio) {
  if (--audio->shares) return;
  InRoom inside;
  Bury(audio);
}

void EndAudios() {
  InRoom inside;
  for (MIX_Audio *audio = room->audios; audio; audio = audio->link.next) Bury(audio);
}

static bool CheckAudio(const MIX_Audio *audio) { return InRoom().Allows(audio, "audio"); }

void MIX_DestroyAudio(MIX_Audio *audio) {
  {
    InRoom inside;
    if (!inside.Allows(FindRecord(audio, UnlinkAudio), "audio")) return;
  }
  DropAudio(audio);
}

void PublishAudioDecoder(DecoderEntry *entry) {
  InRoom inside;
  Insert<&DecoderEntry::link>(&room->audio_decoders, entry);
}

bool ForgetAudioDecoder(DecoderEntry *entry) {
  InRoom inside;
  if (!Find<&DecoderEntry::link>(room->audio_decoders, entry)) return false;
  Remove<&DecoderEntry::link>(entry);
  return true;
}

// ---- What is known ----

VYR_PropertiesID MIX_GetAudioProperties(MIX_Audio *audio) { return CheckAudio(audio) ? audio->properties : 0; }

bool MIX_GetAudioFormat(MIX_Audio *audio, VYR_AudioSpec *spec) {
  if (!CheckAudio(audio)) return false;
  if (!spec) return InvalidParameter("spec");
  *spec = audio->spec;
  return true;
}

int64_t MIX_GetAudioDuration(MIX_Audio *audio) { return CheckAudio(audio) ? audio->duration : -1; }

// ---- Times ----

// value / from * to, whole all the way: floats lose a frame here and there.
static int64_t Convert(int64_t value, int64_t from, int64_t to) {
  int64_t whole, sum;
  if (!CheckedMultiply(value / from, to, &whole) || !CheckedAdd(whole, value % from * to / from, &sum))
    return INT64_MAX;
  return sum;
}

int64_t MIX_MSToFrames(int sample_rate, int64_t ms) {
  if (sample_rate <= 0) return InvalidParameter("sample_rate"), -1;
  if (ms < 0) return InvalidParameter("ms"), -1;
  return Convert(ms, 1000, sample_rate);
}

int64_t MIX_FramesToMS(int sample_rate, int64_t frames) {
  if (sample_rate <= 0) return InvalidParameter("sample_rate"), -1;
  if (frames < 0) return InvalidParameter("frames"), -1;
  return Convert(frames, sample_rate, 1000);
}

int64_t MIX_AudioMSToFrames(MIX_Audio *audio, int64_t ms) {
  return CheckAudio(audio) ? MIX_MSToFrames(audio->spec.freq, ms) : -1;
}

int64_t MIX_AudioFramesToMS(MIX_Audio *audio, int64_t frames) {
  return CheckAudio(audio) ? MIX_FramesToMS(audio->spec.freq, frames) : -1;
}
