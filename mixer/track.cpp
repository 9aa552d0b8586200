// Tracks: their life, inputs and settings. Any thread.
#include "track.h"

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "frame/library.h"

// ---- Life ----

static void SettleTrack(Mortal *record) {
  auto track = static_cast<MIX_Track *>(record);
  if (!track->dead) return MoveTrack(track, track->wanted_group);
  MoveTrack(track, nullptr);
  Remove<&MIX_Track::of_mixer>(track);
}

static void FreeTrack(Mortal *record) {
  auto track = static_cast<MIX_Track *>(record);
  VYR_DestroyAudioStream(track->stream);
  VYR_DestroyProperties(track->properties);
  VYR_FreeMemory(track);
}

// The stream's lock is held here, and the application may want it: so the pass feeds the stream afterwards.
static void NoteMissing(void *userdata, VYR_AudioStream *, int additional_amount, int) {
  auto track = static_cast<MIX_Track *>(userdata);
  track->missing = additional_amount / VYR_AUDIO_FRAMESIZE(track->spec);
}

MIX_Track *CreateTrack(MIX_Mixer *mixer) {
  OwnedMemory<MIX_Track> made(AllocateRecord<MIX_Track>());
  if (!made || !(made->stream = CreateOwnStream(mixer->spec, mixer->spec))) return nullptr;
  MIX_Track *track = made.Take();
  track->opener = current_opener;
  track->area = mixer->area;
  track->settle = SettleTrack;
  track->free = FreeTrack;
  track->mixer = mixer;
  track->spec = track->output = mixer->spec;
  track->gain = track->current_gain = track->ratio = track->current_ratio = 1;
  track->halts = true;
  track->max_frame = -1;
  VYR_SetAudioStreamGetCallback(track->stream, OwnCallback<NoteMissing>::Call, track);
  Insert<&MIX_Track::of_mixer>(&mixer->tracks, track);
  Enter(track);
  MoveTrack(track, track->wanted_group = mixer->default_group);
  return track;
}

MIX_Track *MIX_CreateTrack(MIX_Mixer *mixer) {
  InRoom inside;
  return inside.Allows(mixer, "mixer") ? CreateTrack(mixer) : nullptr;
}

void DestroyTrack(const InRoom &inside, MIX_Track *track) {
  inside.WaitFor(track, kInHand);
  track->state = kStopped;
  UntagTrack(track);
  Bury(track);
  SetTrackInput(inside, track, nullptr);
  inside.WaitFor(track, kMixing | kStopping);
}

void MIX_DestroyTrack(MIX_Track *track) {
  InRoom inside;
  if (inside.AllowsTrack(static_cast<MIX_Track *>(FindRecord(track, SettleTrack)))) DestroyTrack(inside, track);
}

// ---- Inputs ----

void SetTrackInput(const InRoom &inside, MIX_Track *track, Input *input) {
  ++track->turn;
  track->position = 0;
  track->empty_ends = 0;
  Input *former = track->input;
  track->input = input;
  if (input) {
    input->area = track->area;
    track->spec = input->spec;
    track->renews = true;
  }
  if (!former) return;
  inside.WaitFor(track, kMixing);
  Unlocked unlocked(track->area);
  EndInput(former);
}

// Takes a new input, or an error for null. The track may have been destroyed while the input was made.
static bool TakeInput(MIX_Track *track, Input *input) {
  if (!input) return false;
  {
    InRoom inside;
    if (inside.AllowsTrack(track)) return SetTrackInput(inside, track, input), true;
  }
  EndInput(input);
  return false;
}

static bool RemoveInput(MIX_Track *track) {
  InRoom inside;
  if (!inside.AllowsTrack(track)) return false;
  SetTrackInput(inside, track, nullptr);
  return true;
}

static bool CheckTrack(const MIX_Track *track) {
  const Mortal *record = track;
  return InRoom().Allows(record, "track");
}

bool MIX_SetTrackAudio(MIX_Track *track, MIX_Audio *audio) {
  if (!CheckTrack(track)) return false;
  return audio ? TakeInput(track, CreateInput(audio, nullptr, false)) : RemoveInput(track);
}

bool MIX_SetTrackAudioStream(MIX_Track *track, VYR_AudioStream *stream) {
  if (!CheckTrack(track)) return false;
  return stream ? TakeInput(track, CreateStreamInput(stream)) : RemoveInput(track);
}

// Loads from the file where it is; raw tells of bare samples. The file is closed with closeio if this fails.
static bool SetFile(MIX_Track *track, VYR_IOStream *io, bool closeio, const VYR_AudioSpec *raw) {
  const VYR_PropertiesID props = VYR_CreateProperties();
  MIX_Audio *audio = nullptr;
  if (props && (!raw || SetRawSpec(props, *raw)) &&
      VYR_SetPointerProperty(props, MIX_PROP_AUDIO_LOAD_PREFERRED_MIXER_POINTER, track->mixer) &&
      VYR_SetPointerProperty(props, MIX_PROP_AUDIO_LOAD_IOSTREAM_POINTER, io) &&
      VYR_SetBooleanProperty(props, MIX_PROP_AUDIO_LOAD_ONDEMAND_BOOLEAN, true))
    audio = MIX_LoadAudioWithProperties(props);
  VYR_DestroyProperties(props);
  if (!audio) return closeio ? VYR_CloseIO(io) : false, false;
  const bool taken = TakeInput(track, CreateInput(audio, io, closeio));
  DropAudio(audio);
  return taken;
}

bool MIX_SetTrackIOStream(MIX_Track *track, VYR_IOStream *io, bool closeio) {
  if (!CheckTrack(track)) return closeio ? VYR_CloseIO(io) : false, false;
  return io ? SetFile(track, io, closeio, nullptr) : RemoveInput(track);
}

bool MIX_SetTrackRawIOStream(MIX_Track *track, VYR_IOStream *io, const VYR_AudioSpec *spec, bool closeio) {
  if (!CheckTrack(track)) return closeio ? VYR_CloseIO(io) : false, false;
  if (!io) return RemoveInput(track);
  if (!spec) return closeio ? VYR_CloseIO(io) : false, InvalidParameter("spec");
  return SetFile(track, io, closeio, spec);
}

MIX_Audio *MIX_GetTrackAudio(MIX_Track *track) {
  InRoom inside;
  if (!inside.AllowsTrack(track) || !track->input) return nullptr;
  MIX_Audio *audio = track->input->audio;
  return audio && NeedsNoFile(audio) ? audio : nullptr;
}

VYR_AudioStream *MIX_GetTrackAudioStream(MIX_Track *track) {
  InRoom inside;
  if (!inside.AllowsTrack(track) || !track->input || track->input->audio) return nullptr;
  return track->input->stream;
}

// ---- Settings ----

MIX_Mixer *MIX_GetTrackMixer(MIX_Track *track) { return CheckTrack(track) ? track->mixer : nullptr; }

VYR_PropertiesID MIX_GetTrackProperties(MIX_Track *track) {
  InRoom inside;
  if (!inside.AllowsTrack(track)) return 0;
  if (!track->properties) track->properties = VYR_CreateProperties();
  return track->properties;
}

bool SetTrackGain(MIX_Track *track, float gain) {
  gain = std::max(gain, 0.f);
  if (!std::isfinite(gain)) return InvalidParameter("gain");
  track->gain = gain;
  return true;
}

bool MIX_SetTrackGain(MIX_Track *track, float gain) {
  InRoom inside;
  return inside.AllowsTrack(track) && SetTrackGain(track, gain);
}

float MIX_GetTrackGain(MIX_Track *track) {
  InRoom inside;
  return inside.AllowsTrack(track) ? track->gain : 1;
}

bool MIX_SetTrackFrequencyRatio(MIX_Track *track, float ratio) {
  InRoom inside;
  if (!inside.AllowsTrack(track)) return false;
  track->ratio = std::fmin(std::fmax(ratio, .01f), 100.f);
  return true;
}

float MIX_GetTrackFrequencyRatio(MIX_Track *track) {
  InRoom inside;
  return inside.AllowsTrack(track) ? track->ratio : 0;
}

bool MIX_SetTrackOutputChannelMap(MIX_Track *track, const int *chmap, int count) {
  InRoom inside;
  if (!inside.AllowsTrack(track)) return false;
  // While a callback runs the pass doesn't touch the stream, but wants the output to stay.
  if (!track->mixer->work || track->mixer->work->record != track) UpdateTrackOutput(track);
  if (!VYR_SetAudioStreamOutputChannelMap(track->stream, chmap, count)) return false;
  track->mapped = chmap != nullptr;
  return true;
}

bool MIX_SetTrackRawCallback(MIX_Track *track, MIX_TrackMixCallback callback, void *userdata) {
  InRoom inside;
  if (!inside.AllowsTrack(track)) return false;
  track->raw = callback;
  track->raw_userdata = userdata;
  inside.WaitFor(track, kMixing);
  return true;
}

bool MIX_SetTrackCookedCallback(MIX_Track *track, MIX_TrackMixCallback callback, void *userdata) {
  InRoom inside;
  if (!inside.AllowsTrack(track)) return false;
  track->cooked = callback;
  track->cooked_userdata = userdata;
  inside.WaitFor(track, kMixing);
  return true;
}

// ---- Times ----

int64_t TrackFrames(const MIX_Track *track, int64_t ms) {
  return track->input ? MIX_MSToFrames(track->input->spec.freq, ms) : -1;
}

int64_t MIX_TrackMSToFrames(MIX_Track *track, int64_t ms) {
  InRoom inside;
  return inside.AllowsTrack(track) ? TrackFrames(track, ms) : -1;
}

int64_t MIX_TrackFramesToMS(MIX_Track *track, int64_t frames) {
  InRoom inside;
  return inside.AllowsTrack(track) && track->input ? MIX_FramesToMS(track->input->spec.freq, frames) : -1;
}
