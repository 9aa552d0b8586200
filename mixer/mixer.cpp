// Mixers: their life, settings, and sound for the application. Any thread.
#include <vyr3/init.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "frame/library.h"
#include "track.h"

// A property of a device's stream, so that the mixer hears when vyr3 ends it.
constexpr char kOwner[] = "vyr3_mixer.owner";

// ---- Life ----

static void OutputEnded(void *userdata, void *) {
  auto mixer = static_cast<MIX_Mixer *>(userdata);
  InRoom inside(InRoom::kCallback);
  if (std::exchange(mixer->output, nullptr)) mixer->holds_audio = false;  // all of its references went with it
}

static void SettleMixer(Mortal *record) { Remove<&MIX_Mixer::link>(static_cast<MIX_Mixer *>(record)); }

// Waits for the device's thread, which may want to enter the room.
static void EndOutput(MIX_Mixer *mixer) {
  if (VYR_AudioStream *output = std::exchange(mixer->output, nullptr)) {
    // A program that ends in a callback of the stream leaves that behind, to end after the mixer.
    VYR_ClearProperty(VYR_GetAudioStreamProperties(output), kOwner);
    VYR_DestroyAudioStream(output);
  }
  if (std::exchange(mixer->holds_audio, false)) VYR_QuitSubSystem(VYR_INIT_AUDIO);
}

static void FreeMixer(Mortal *record) {
  auto mixer = static_cast<MIX_Mixer *>(record);
  EndOutput(mixer);
  VYR_DestroyProperties(mixer->tags);
  VYR_DestroyProperties(mixer->properties);
  mixer->~MIX_Mixer();
  VYR_FreeMemory(mixer);
}

static bool PrepareOutput(MIX_Mixer *mixer) {
  VYR_PropertiesID props = VYR_GetAudioStreamProperties(mixer->output);
  if (!props || !VYR_GetAudioStreamFormat(mixer->output, &mixer->spec, &mixer->output_spec)) return false;
  mixer->spec.format = VYR_AUDIO_F32;
  return VYR_SetAudioStreamFormat(mixer->output, &mixer->spec, nullptr) &&
         VYR_SetBooleanProperty(props, VYR_PROP_AUDIOSTREAM_AUTO_CLEANUP_BOOLEAN, mixer->on_device) &&
         (!mixer->on_device ||
          VYR_SetPointerPropertyWithCleanup(props, kOwner, mixer, OwnCallback<OutputEnded>::Call, mixer)) &&
         VYR_SetAudioStreamGetCallback(mixer->output, OwnCallback<FeedMixer>::Call, mixer);
}

// Takes the stream.
static MIX_Mixer *CreateOn(VYR_AudioStream *output, bool on_device) {
  if (!output) return nullptr;
  MIX_Mixer *mixer = AllocateRecord<MIX_Mixer>();
  if (!mixer) return VYR_DestroyAudioStream(output), nullptr;
  mixer->opener = current_opener;
  mixer->area = &mixer->own_area;
  mixer->settle = SettleMixer;
  mixer->free = FreeMixer;
  mixer->output = output;
  mixer->on_device = on_device;
  mixer->gain = mixer->ratio = mixer->current_ratio = 1;
  mixer->properties = VYR_CreateProperties();
  const int64_t device = on_device ? VYR_GetAudioStreamDevice(output) : 0;
  if (mixer->properties && VYR_SetNumberProperty(mixer->properties, MIX_PROP_MIXER_DEVICE_NUMBER, device) &&
      (mixer->default_group = CreateGroup(mixer)) && PrepareOutput(mixer)) {
    BuildSpeakerLayout(&mixer->speakers, mixer->spec.channels);
    InRoom inside;
    Insert<&MIX_Mixer::link>(&room->mixers, mixer);
    Enter(mixer);
    return mixer;
  }
  ErrorKeeper error;
  mixer->output = output;  // a property that can't be set has called OutputEnded
  if (mixer->default_group) mixer->default_group->free(mixer->default_group);
  FreeMixer(mixer);
  return nullptr;
}

MIX_Mixer *MIX_CreateMixer(const VYR_AudioSpec *spec) {
  if (!IsReady()) return nullptr;
  if (!spec) return InvalidParameter("spec"), nullptr;
  return CreateOn(VYR_CreateAudioStream(spec, spec), false);
}

MIX_Mixer *MIX_CreateMixerDevice(VYR_AudioDeviceID devid, const VYR_AudioSpec *spec) {
  {
    InRoom inside;
    if (!inside.IsReady()) return nullptr;
    if (!inside.IsOutermost()) return VYR_SetError("A device can't be opened in a callback of the mixer"), nullptr;
  }
  if (!VYR_Init(VYR_INIT_AUDIO)) return nullptr;
  MIX_Mixer *mixer = CreateOn(VYR_OpenAudioDeviceStream(devid, spec, nullptr, nullptr), true);
  if (!mixer) {
    ErrorKeeper error;
    VYR_QuitSubSystem(VYR_INIT_AUDIO);
    return nullptr;
  }
  mixer->holds_audio = true;
  VYR_ResumeAudioStreamDevice(mixer->output);
  return mixer;
}

static void EndLock(MIX_Mixer *mixer) {
  mixer->locks = 0;
  EndUse(&mixer->lock);
  --mixer->area->away;
}

void EndLocks() {
  for (MIX_Mixer *mixer = room->mixers; mixer; mixer = mixer->link.next)
    if (mixer->locks) EndLock(mixer);
}

static void DestroyMixer(const InRoom &inside, MIX_Mixer *mixer) {
  mixer->dead = true;  // so that no callback adds anything
  StopAll(inside, mixer, 0);
  for (MIX_Track *track = mixer->tracks; track; track = track->of_mixer.next)
    if (!track->dead) DestroyTrack(inside, track);
  for (MIX_Group *group = mixer->groups; group; group = group->link.next) Bury(group);
  inside.WaitFor(mixer, kPass);
  // In a callback, whoever has locked the mixer further out may still use it.
  if (mixer->locks && mixer->lock.thread == FindTask(nullptr) && !MixesHere(mixer)) EndLock(mixer);
  Bury(mixer);
}

void MIX_DestroyMixer(MIX_Mixer *mixer) {
  if (!mixer) return;
  InRoom inside;
  if (inside.Allows(FindRecord(mixer, SettleMixer), "mixer")) DestroyMixer(inside, mixer);
}

// The callbacks of one mixer may still use the others.
void DestroyMixers() {
  InRoom inside;
  room->keeps_all = true;
  for (MIX_Mixer *mixer = room->mixers; mixer; mixer = mixer->link.next) {
    if (!mixer->dead) DestroyMixer(inside, mixer);
    inside.WaitFor(mixer, kPass);  // one that ends in its own callback
  }
  room->keeps_all = false;
  room->ender = FindTask(nullptr);
}

// Ending audio as a whole also frees devices that wait for a stream which this thread has locked.
void StopMixers() {
  VYR_ClearError();
  while (VYR_WasInit(VYR_INIT_AUDIO) && !*VYR_GetError()) VYR_QuitSubSystem(VYR_INIT_AUDIO);
  InRoom inside;
  for (MIX_Mixer *mixer = room->mixers; mixer; mixer = mixer->link.next) {
    if (mixer->on_device) {
      Unlocked unlocked(mixer->area);
      EndOutput(mixer);
    }
    StopAll(inside, mixer, 0);
  }
}

// ---- Locked ones ----

void MIX_LockMixer(MIX_Mixer *mixer) {
  if (!mixer) return;
  InRoom inside;
  if (!inside.Allows(mixer, "mixer")) return;
  inside.WaitFor(mixer, kPass);
  if (!mixer->locks) {
    BeginUse(&mixer->lock, mixer, kPass);
    ++mixer->area->away;
  } else if (mixer->lock.thread != FindTask(nullptr)) {
    return;  // its thread waits for this one, and so it stays locked
  }
  ++mixer->locks;
}

// Who calls it once too often has no lock to give, and perhaps no mixer any more.
void MIX_UnlockMixer(MIX_Mixer *mixer) {
  if (!mixer) return;
  InRoom inside;
  const Use *use = room->uses;
  while (use && use != &mixer->lock) use = use->next;
  if (use && use->thread == FindTask(nullptr) && !--mixer->locks) EndLock(mixer);
}

// ---- Settings ----

VYR_PropertiesID MIX_GetMixerProperties(MIX_Mixer *mixer) {
  return InRoom().Allows(mixer, "mixer") ? mixer->properties : 0;
}

bool MIX_GetMixerFormat(MIX_Mixer *mixer, VYR_AudioSpec *spec) {
  if (spec) *spec = {};
  InRoom inside;
  if (!inside.Allows(mixer, "mixer")) return false;
  if (!spec) return InvalidParameter("spec");
  *spec = mixer->output_spec;
  return true;
}

VYR_AudioSpec PreferredSpec(MIX_Mixer *mixer) {
  InRoom inside;
  mixer = static_cast<MIX_Mixer *>(FindRecord(mixer, SettleMixer));  // it may have ended while the file was opened
  return mixer ? mixer->spec : VYR_AudioSpec{VYR_AUDIO_F32, 2, 48000};
}

bool MIX_SetMasterGain(MIX_Mixer *mixer, float gain) {
  InRoom inside;
  if (!inside.Allows(mixer, "mixer")) return false;
  if (!(gain >= 0) || std::isinf(gain)) return InvalidParameter("gain");
  mixer->gain = gain;
  return true;
}

float MIX_GetMasterGain(MIX_Mixer *mixer) {
  InRoom inside;
  return inside.Allows(mixer, "mixer") ? mixer->gain : 1;
}

bool MIX_SetMixerFrequencyRatio(MIX_Mixer *mixer, float ratio) {
  InRoom inside;
  if (!inside.Allows(mixer, "mixer")) return false;
  mixer->ratio = std::fmin(std::fmax(ratio, .01f), 100.f);
  return true;
}

float MIX_GetMixerFrequencyRatio(MIX_Mixer *mixer) {
  InRoom inside;
  return inside.Allows(mixer, "mixer") ? mixer->ratio : 0;
}

bool MIX_SetPostMixCallback(MIX_Mixer *mixer, MIX_PostMixCallback callback, void *userdata) {
  InRoom inside;
  if (!inside.Allows(mixer, "mixer")) return false;
  mixer->callback = callback;
  mixer->userdata = userdata;
  inside.WaitFor(mixer, kMixing);
  return true;
}

// ---- Sound for the application ----

// How many of the frames that were just taken out come before the end of what tracks gave.
static int CountHeard(const MIX_Mixer *mixer, int frames) {
  const int64_t queued = VYR_GetAudioStreamQueued(mixer->output) / VYR_AUDIO_FRAMESIZE(mixer->spec);
  const double silent = double(mixer->silent - queued) / mixer->current_ratio;
  return int(std::clamp<double>(std::ceil(frames - silent), 0, frames));
}

int MIX_Generate(MIX_Mixer *mixer, void *buffer, int length) {
  InRoom inside;
  if (!inside.Allows(mixer, "mixer")) return -1;
  if (mixer->on_device) return VYR_SetError("Can't use MIX_Generate with a MIX_Mixer from MIX_CreateMixerDevice"), -1;
  if (!buffer) return InvalidParameter("buffer"), -1;
  const int frame_size = VYR_AUDIO_FRAMESIZE(mixer->output_spec), frames = length / frame_size;
  if (frames <= 0) return InvalidParameter("length"), -1;
  inside.WaitFor(mixer, kPass);
  if (mixer->mixing) return VYR_SetError("The mixer is mixing already"), -1;

  ScopedUse use(mixer, kPass);
  Unlocked unlocked(mixer->area);
  constexpr int kMost = 1 << 24;  // frames, whose bytes can still be counted
  auto *out = static_cast<uint8_t *>(buffer);
  int done = 0, sounding = 0;
  while (done < frames) {
    const int wanted = std::min(frames - done, kMost);
    const int got = VYR_GetAudioStreamData(mixer->output, out + done * frame_size, wanted * frame_size) / frame_size;
    if (got <= 0) break;
    if (int heard = CountHeard(mixer, got)) sounding = done + heard;
    done += got;
  }
  std::fill(out + done * frame_size, out + length, VYR_GetSilenceValueForFormat(mixer->output_spec.format));
  return done ? sounding * frame_size : -1;
}
