// The pass that mixes, on the thread that wants the sound: the device's, or that of MIX_Generate. Callbacks may change
// anything meanwhile, and destroy it.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "base/wide.h"
#include "track.h"

static void AddFloats(float *to, const float *from, int samples, float gain) {
  VYR_MixAudio(reinterpret_cast<uint8_t *>(to), reinterpret_cast<const uint8_t *>(from), VYR_AUDIO_F32,
               uint32_t(samples * sizeof(float)), gain);
}

// ---- Tracks ----

OutOfHand::OutOfHand(const MIX_Track *track, Purpose purpose) : inside_(InRoom::kCallback), mixer_(track->mixer) {
  mixer_->mixing->purposes = kPass;
  mixer_->work->purposes = purpose;
  WakeWaiters();
}

OutOfHand::~OutOfHand() {
  mixer_->mixing->purposes = kPass | kInHand;
  mixer_->work->purposes = kMixing | kInHand;
}

static bool IsAudible(const MIX_Track *track) {
  if (track->state == kStopped && !track->draining) return false;
  return !track->dead && !track->seeking && (Plays(track) || track->draining);
}

void UpdateTrackOutput(MIX_Track *track) {
  VYR_AudioSpec wanted = track->mixer->spec;
  if (track->pan.placement != kPlain) wanted.channels = track->pan.placement == kStereo ? 2 : 1;
  if (wanted.channels == track->output.channels && wanted.freq == track->output.freq) return;
  track->output = wanted;
  VYR_SetAudioStreamFormat(track->stream, nullptr, &wanted);
}

// Makes of the stream what calls wanted of it.
static void UpdateStream(MIX_Track *track) {
  if (std::exchange(track->clears, false)) VYR_ClearAudioStream(track->stream);
  if (std::exchange(track->renews, false)) {
    VYR_FlushAudioStream(track->stream);
    VYR_SetAudioStreamFormat(track->stream, &track->spec, nullptr);
  }
  if (track->gain != track->current_gain) VYR_SetAudioStreamGain(track->stream, track->current_gain = track->gain);
  if (track->ratio != track->current_ratio)
    VYR_SetAudioStreamFrequencyRatio(track->stream, track->current_ratio = track->ratio);
}

// Whether the stream would give the input's floats as they are, and holds no others.
static bool NeedsNoStream(MIX_Track *track) {
  if (track->mapped || track->ratio != 1 || track->spec.channels != track->output.channels ||
      track->spec.freq != track->output.freq)
    return false;
  if (track->in_stream) track->in_stream = VYR_GetAudioStreamQueued(track->stream) > 0;
  return !track->in_stream;
}

static int GetFromInput(MIX_Track *track, float *out, int frames) {
  const int got = Plays(track) ? FeedTrack(track, frames, out) : 0;
  if (std::exchange(track->clears, false)) return 0;
  if (track->gain != 1)
    std::for_each_n(out, got * track->output.channels, [&](float &sample) { sample *= track->gain; });
  return got;
}

static int GetFromStream(MIX_Track *track, float *out, int frames) {
  UpdateStream(track);
  const int frame_size = track->output.channels * int(sizeof(float));
  return std::max(VYR_GetAudioStreamData(track->stream, out, frames * frame_size), 0) / frame_size;
}

// The next frames of the track's output, as many as there are without a change of what it plays.
static int GetOutput(MIX_Track *track, float *out, int frames) {
  UpdateStream(track);
  if (NeedsNoStream(track)) return GetFromInput(track, out, frames);
  const int got = GetFromStream(track, out, frames);
  if (got == frames || !track->missing || !Plays(track)) return got;
  FeedTrack(track, track->missing, nullptr);
  return got + GetFromStream(track, out + got * track->output.channels, frames - got);
}

// Gets up to count frames of the track's output. When the track gets something new to play on the way, that follows at
// once; but not for ever, if each is empty.
static int Pull(MIX_Track *track, float *out, int count) {
  constexpr int kMostEmpty = 2;
  int done = 0;
  for (int empty = 0; done < count && empty < kMostEmpty && IsAudible(track);) {
    const unsigned turn = track->turn;
    const int got = GetOutput(track, out + done * track->output.channels, count - done);
    empty = got ? 0 : empty + 1;
    done += got;
    if (track->turn == turn) break;
  }
  if (done < count) track->draining = false;
  return done;
}

// Adds one or two channels to the first two of a mix with two.
template <int kChannels>
[[gnu::always_inline]] inline void AddToStereo(float *__restrict mix, const float *__restrict from, int frames,
                                               float left, float right) {
  for (int i = 0; i < frames; ++i) {
    mix[2 * i] += left * from[i * kChannels];
    mix[2 * i + 1] += right * from[i * kChannels + kChannels - 1];
  }
}

// Adds one or two channels to two of the mix.
WIDE_VECTORS static void AddPanned(float *mix, int mix_channels, const float *from, int channels, int frames,
                                   const Pan &pan, float gain) {
  const float left = gain * pan.gains[0], right = gain * pan.gains[1];
  if (mix_channels == 2 && channels == 1) return AddToStereo<1>(mix, from, frames, left, right);
  if (mix_channels == 2) return AddToStereo<2>(mix, from, frames, left, right);
  float *first = mix + pan.speakers[0], *second = mix + pan.speakers[1];
  for (int i = 0; i < frames; ++i, first += mix_channels, second += mix_channels, from += channels) {
    *first += left * from[0];
    *second += right * from[channels - 1];
  }
}

// Returns how many frames it filled.
static int MixInHand(MIX_Track *track, float *scratch, float *mix, int frames, float gain) {
  const Pan pan = track->pan;  // callbacks may change where it plays: for the next pass
  const unsigned stops = track->stops;
  UpdateTrackOutput(track);
  const int got = Pull(track, scratch, frames);
  if (!got || track->dead || track->stops != stops) return 0;
  const VYR_AudioSpec output = track->output;
  if (track->cooked) {
    OutOfHand aside(track);
    const MIX_TrackMixCallback callback = track->cooked;
    void *userdata = track->cooked_userdata;
    Unlocked unlocked(track->area);
    callback(userdata, track, &output, scratch, got * output.channels);
  }
  if (pan.placement == kPlain)
    AddFloats(mix, scratch, got * output.channels, gain);
  else
    AddPanned(mix, track->mixer->spec.channels, scratch, output.channels, got, pan, gain);
  return got;
}

// Calls that wait for a track go first now and then: else a mixer that mixes all the time would never let them. That
// takes two task switches, so threads that call without a pause would hold up a device if it was done for each track.
static int MixTrack(MIX_Mixer *mixer, MIX_Track *track, float *scratch, float *mix, int frames) {
  if (!IsAudible(track)) return 0;
  if (mixer->mixed++ % 16 == 0) LetOthersGoFirst(mixer->area, kInHand);
  if (!IsAudible(track) || IsUsedElsewhere(track)) return 0;  // one callback of a track after the other
  ScopedUse work(track, kMixing | kInHand);
  mixer->work = &work;
  mixer->mixing->purposes = kPass | kInHand;
  const float gain = mixer->gain;
  int filled;
  {
    Unlocked unlocked(mixer->area);
    filled = MixInHand(track, scratch, mix, frames, gain);
  }
  mixer->mixing->purposes = kPass;
  mixer->work = nullptr;
  return filled;
}

// ---- All of them ----

// The application sees the sum of a group or mixer, and may change it.
template <class Record>
static void ShowSum(Record *record, const MIX_Mixer *mixer, float *mix, int frames) {
  if (!record->callback || record->dead) return;
  ScopedUse use(record, kMixing);
  const auto callback = record->callback;
  void *userdata = record->userdata;
  Unlocked unlocked(record->area);
  callback(userdata, record, &mixer->spec, mix, frames * mixer->spec.channels);
}

// The next frames, or null without memory. filled: up to the last one that a track gave.
static float *Mix(MIX_Mixer *mixer, int frames, int *filled) {
  const int channels = mixer->spec.channels;
  const size_t samples = size_t(frames) * channels, scratch_samples = size_t(frames) * std::max(channels, 2);
  const bool one_group = !mixer->groups->link.next;
  float *scratch = mixer->mix.Get(scratch_samples + samples * (one_group ? 1 : 2));
  if (!scratch) return nullptr;
  float *mix = scratch + scratch_samples, *group_mix = one_group ? mix : mix + samples;
  auto silence = [&](float *sum) {
    Unlocked unlocked(mixer->area);
    memset(sum, 0, samples * sizeof(float));
  };
  silence(mix);
  *filled = 0;
  for (MIX_Group *group = mixer->groups; group; group = group->link.next) {
    if (!one_group) silence(group_mix);
    int group_filled = 0;
    for (MIX_Track *track = group->tracks; track; track = track->of_group.next)
      group_filled = std::max(group_filled, MixTrack(mixer, track, scratch, group_mix, frames));
    const bool shown = group->callback;  // then it may also have filled what the tracks left
    ShowSum(group, mixer, group_mix, frames);
    *filled = std::max(*filled, group_filled);
    if (one_group || !(shown || group_filled)) continue;
    Unlocked unlocked(mixer->area);
    AddFloats(mix, group_mix, (shown ? frames : group_filled) * channels, 1);
  }
  ShowSum(mixer, mixer, mix, frames);
  return mix;
}

// ---- The output stream ----

// Only now the stream is free for it. It has asked for what it needed at the former ratio.
static int FollowRatio(MIX_Mixer *mixer, VYR_AudioStream *stream, int missing, int wanted) {
  constexpr int kMargin = 32;  // the resampler looks ahead
  if (mixer->ratio == mixer->current_ratio) return missing;
  const int queued = wanted - missing;
  const double now_wanted = std::ceil(double(wanted) * mixer->ratio / mixer->current_ratio) + kMargin;
  mixer->current_ratio = mixer->ratio;
  VYR_SetAudioStreamFrequencyRatio(stream, mixer->ratio);
  return std::max(int(now_wanted) - queued, 0);
}

// The device may play another format by now: the next pass mixes for it.
static void FollowDevice(MIX_Mixer *mixer, VYR_AudioStream *stream) {
  VYR_AudioSpec now;
  const VYR_AudioSpec before = mixer->output_spec;
  if (!VYR_GetAudioStreamFormat(stream, nullptr, &now)) return;
  mixer->output_spec = now;
  if (now.channels == before.channels && now.freq == before.freq) return;
  const VYR_AudioSpec spec = {VYR_AUDIO_F32, now.channels, now.freq};
  if (!VYR_SetAudioStreamFormat(stream, &spec, nullptr)) return;
  mixer->spec = spec;
  BuildSpeakerLayout(&mixer->speakers, spec.channels);
  for (MIX_Track *track = mixer->tracks; track; track = track->of_mixer.next) UpdatePan(track);
}

void FeedMixer(void *userdata, VYR_AudioStream *stream, int additional_amount, int total_amount) {
  constexpr int kPatience = 100;  // who has locked the mixer may be waiting for the device, such as for its end
  auto mixer = static_cast<MIX_Mixer *>(userdata);
  InRoom inside(InRoom::kCallback);
  if (!inside.WaitFor(mixer, kPass, nullptr, kPatience) || mixer->dead || mixer->mixing) return;
  const int frame_size = VYR_AUDIO_FRAMESIZE(mixer->spec);
  const int wanted = total_amount / frame_size, missing = additional_amount / frame_size;
  const int frames = FollowRatio(mixer, stream, missing, wanted);
  if (!frames) return;
  int filled = 0;
  ScopedUse use(mixer, kPass);
  mixer->mixing = &use;
  mixer->mixed = 0;
  ++mixer->pass;
  float *mix = Mix(mixer, frames, &filled);
  mixer->mixing = nullptr;
  if (!mix) return;
  mixer->silent = filled ? frames - filled : mixer->silent + frames;
  VYR_PutAudioStreamData(stream, mix, frames * frame_size);
  if (mixer->on_device) FollowDevice(mixer, stream);
}
