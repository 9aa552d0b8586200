// The pass that mixes, on the thread that wants the sound: the device's, or that of MIX_Generate. Callbacks may change
// anything meanwhile, and destroy it.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "track.h"

static void AddFloats(float *to, const float *from, int samples, float gain) {
  VYR_MixAudio(reinterpret_cast<uint8_t *>(to), reinterpret_cast<const uint8_t *>(from), VYR_AUDIO_F32,
               uint32_t(samples * sizeof(float)), gain);
}

// ---- Tracks ----

static bool IsAudible(const MIX_Track *track) {
  return !track->dead && !track->seeking && (track->state == kPlaying || track->draining);
}

// Gets up to count frames of the track's output. When the track gets something new to play on the way, that follows at
// once; but not for ever, if each is empty.
static int Pull(MIX_Track *track, float *out, int count) {
  constexpr int kMostEmpty = 2;
  const int channels = track->output.channels, frame_size = channels * int(sizeof(float));
  int done = 0;
  track->pulling = true;
  for (int empty = 0; done < count && empty < kMostEmpty && IsAudible(track);) {
    const unsigned turn = track->turn;
    const int got = VYR_GetAudioStreamData(track->stream, out + done * channels, (count - done) * frame_size);
    empty = got > 0 ? 0 : empty + 1;
    done += std::max(got, 0) / frame_size;
    if (track->turn == turn) break;
  }
  track->pulling = false;
  if (done < count) track->draining = false;
  return done;
}

// Adds one or two channels to two of the mix.
static void AddPanned(float *mix, int mix_channels, const float *from, int channels, int frames, const Pan &pan,
                      float gain) {
  const float left = gain * pan.gains[0], right = gain * pan.gains[1];
  float *first = mix + pan.speakers[0], *second = mix + pan.speakers[1];
  for (int i = 0; i < frames; ++i, first += mix_channels, second += mix_channels, from += channels) {
    *first += left * from[0];
    *second += right * from[channels - 1];
  }
}

// Returns how many frames it filled.
static int MixTrack(MIX_Mixer *mixer, MIX_Track *track, float *scratch, float *mix, int frames) {
  if (!IsAudible(track)) return 0;
  const VYR_AudioSpec output = track->output;  // callbacks may change it, and where the track plays: for the next pass
  const Pan pan = track->pan;
  const int got = Pull(track, scratch, frames);
  UpdateTrackOutput(track);
  if (!got) return 0;
  if (track->cooked && !track->dead)
    track->cooked(track->cooked_userdata, track, &output, scratch, got * output.channels);
  if (pan.placement == kPlain)
    AddFloats(mix, scratch, got * output.channels, mixer->gain);
  else
    AddPanned(mix, mixer->spec.channels, scratch, output.channels, got, pan, mixer->gain);
  return got;
}

// ---- All of them ----

static int MixGroup(MIX_Mixer *mixer, MIX_Group *group, float *scratch, float *mix, int frames) {
  int filled = 0;
  for (MIX_Track *track = group->tracks; track; track = track->of_group.next)
    filled = std::max(filled, MixTrack(mixer, track, scratch, mix, frames));
  if (group->callback && !group->dead)
    group->callback(group->userdata, group, &mixer->spec, mix, frames * mixer->spec.channels);
  return filled;
}

// The next frames, or null without memory. filled: up to the last one that a track gave.
static float *Mix(MIX_Mixer *mixer, int frames, int *filled) {
  const int channels = mixer->spec.channels;
  const size_t samples = size_t(frames) * channels, scratch_samples = size_t(frames) * std::max(channels, 2);
  const bool one_group = !mixer->groups->link.next;
  float *scratch = mixer->mix.Get(scratch_samples + samples * (one_group ? 1 : 2));
  if (!scratch) return nullptr;
  float *mix = scratch + scratch_samples, *group_mix = one_group ? mix : mix + samples;
  memset(mix, 0, samples * sizeof(float));
  *filled = 0;
  for (MIX_Group *group = mixer->groups; group; group = group->link.next) {
    if (!one_group) memset(group_mix, 0, samples * sizeof(float));
    const int group_filled = MixGroup(mixer, group, scratch, group_mix, frames);
    *filled = std::max(*filled, group_filled);
    // A callback may also have filled what the tracks left.
    const int sounding = group->callback ? frames : group_filled;
    if (!one_group && sounding) AddFloats(mix, group_mix, sounding * channels, 1);
  }
  if (mixer->callback && !mixer->dead) mixer->callback(mixer->userdata, mixer, &mixer->spec, mix, int(samples));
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
  for (MIX_Track *track = mixer->tracks; track; track = track->of_mixer.next) {
    UpdateTrackOutput(track);
    UpdatePan(track);
  }
}

void FeedMixer(void *userdata, VYR_AudioStream *stream, int additional_amount, int total_amount) {
  auto mixer = static_cast<MIX_Mixer *>(userdata);
  InRoom inside(InRoom::kCallback);
  if (mixer->dead) return;
  const int frame_size = VYR_AUDIO_FRAMESIZE(mixer->spec);
  const int wanted = total_amount / frame_size, missing = additional_amount / frame_size;
  const int frames = FollowRatio(mixer, stream, missing, wanted);
  if (!frames) return;
  int filled = 0;
  mixer->mixing = true;
  float *mix = Mix(mixer, frames, &filled);
  mixer->mixing = false;
  if (!mix) return;
  mixer->silent = filled ? frames - filled : mixer->silent + frames;
  VYR_PutAudioStreamData(stream, mix, frames * frame_size);
  if (mixer->on_device) FollowDevice(mixer, stream);
}
