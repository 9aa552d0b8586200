// Playing: how tracks start, stop, fade and loop. FeedTrack carries it out, frame by frame; the rest is for any thread.
#include <algorithm>
#include <cstring>
#include <utility>

#include "base/wide.h"
#include "track.h"

constexpr int64_t kNoLimit = INT64_MAX;

// ---- Options ----

PlayOptions ReadPlayOptions(VYR_PropertiesID props) {
  PlayOptions options;
  if (!props) return options;
  // Frames win.
  auto read = [&](PlayTime *time, const char *frames, const char *ms) {
    time->in_ms = !VYR_HasProperty(props, frames) && VYR_HasProperty(props, ms);
    time->frames = VYR_GetNumberProperty(props, time->in_ms ? ms : frames, time->frames);
  };
  options.loops = int(VYR_GetNumberProperty(props, MIX_PROP_PLAY_LOOPS_NUMBER, 0));
  read(&options.end, MIX_PROP_PLAY_MAX_FRAME_NUMBER, MIX_PROP_PLAY_MAX_MILLISECONDS_NUMBER);
  read(&options.start, MIX_PROP_PLAY_START_FRAME_NUMBER, MIX_PROP_PLAY_START_MILLISECOND_NUMBER);
  read(&options.loop_start, MIX_PROP_PLAY_LOOP_START_FRAME_NUMBER, MIX_PROP_PLAY_LOOP_START_MILLISECOND_NUMBER);
  read(&options.fade_in, MIX_PROP_PLAY_FADE_IN_FRAMES_NUMBER, MIX_PROP_PLAY_FADE_IN_MILLISECONDS_NUMBER);
  const float gain = VYR_GetFloatProperty(props, MIX_PROP_PLAY_FADE_IN_START_GAIN_FLOAT, 0);
  options.fade_in_gain = gain < 1 ? std::max(gain, 0.f) : 1;  // also when it is no number
  read(&options.silence, MIX_PROP_PLAY_APPEND_SILENCE_FRAMES_NUMBER, MIX_PROP_PLAY_APPEND_SILENCE_MILLISECONDS_NUMBER);
  options.halts = VYR_GetBooleanProperty(props, MIX_PROP_PLAY_HALT_WHEN_EXHAUSTED_BOOLEAN, true);
  options.start_order = int(VYR_GetNumberProperty(props, MIX_PROP_PLAY_START_ORDER_NUMBER, -1));
  return options;
}

static void ConvertToFrames(const MIX_Track *track, PlayTime *time, int64_t least) {
  if (time->in_ms) {
    const int64_t frames = TrackFrames(track, time->frames);
    time->frames = time->frames < 0 ? least : std::max<int64_t>(frames, 0);
  }
  time->frames = std::max(time->frames, least);
  time->in_ms = false;
}

Start PrepareStart(MIX_Track *track, const PlayOptions &options) {
  Start start = {track, options};
  ConvertToFrames(track, &start.options.end, -1);
  for (PlayTime PlayOptions::*time :
       {&PlayOptions::start, &PlayOptions::loop_start, &PlayOptions::fade_in, &PlayOptions::silence})
    ConvertToFrames(track, &(start.options.*time), 0);
  return start;
}

// ---- Starting ----

// Moves the input to where the track starts.
static bool Seek(Input *input, const PlayOptions &options) {
  if (!input->audio)
    return !options.start.frames ||
           VYR_SetError("Playing an input stream (not MIX_Audio) with a non-zero start position");
  const bool jumps = options.start_order >= 0 && input->audio->decoder->jump_to_order;
  if (jumps && !JumpToOrder(input, options.start_order)) return false;
  return (jumps && !options.start.frames) || SeekInput(input, options.start.frames);
}

static void StartFade(MIX_Track *track, int direction, int64_t frames, float from, float to) {
  track->fade = direction;
  track->fade_frames = track->fade_left = int(std::min<int64_t>(frames, INT32_MAX));
  track->fade_from = from;
  track->fade_to = to;
}

// The gain that the fade has reached.
static float FadeGain(const MIX_Track *track) {
  if (!track->fade) return 1;
  const float part = float(track->fade_frames - track->fade_left) / float(track->fade_frames);
  return track->fade_from + part * (track->fade_to - track->fade_from);
}

static void Begin(MIX_Track *track, const PlayOptions &options) {
  if (track->state != kStopped) track->clears = true;
  track->kept_pass = 0;
  track->max_frame = options.end.frames;
  track->loops = options.loops;
  track->loop_start = options.loop_start.frames;
  StartFade(track, options.fade_in.frames > 0, options.fade_in.frames, options.fade_in_gain, 1);
  track->armed_silence = options.silence.frames;
  track->silence = 0;
  track->position = options.start.frames;
  track->halts = options.halts;
  track->empty_ends = 0;
  track->state = kPlaying;
}

bool RunStarts(const InRoom &inside, MIX_Mixer *mixer, Start *starts, size_t count, bool together) {
  for (Start *start = starts; start < starts + count; ++start) {
    ++start->track->seeking;
    start->turn = start->track->start_turn = ++start->track->turn;
    start->input = start->track->input;
  }
  {
    Unlocked unlocked(mixer->area);  // the inputs stay, though tracks may lose them
    for (Start *start = starts; start < starts + count; ++start) start->good = Seek(start->input, start->options);
  }
  inside.WaitFor(mixer, kInHand);
  // Those that the pass on another thread has left behind begin with the next one.
  const bool wait = together && mixer->mixing && !MixesHere(mixer);
  bool good = true;
  for (Start *start = starts; start < starts + count; ++start) {
    MIX_Track *track = start->track;
    --track->seeking;
    if (track->turn != start->turn) continue;  // somebody else decided about it meanwhile
    track->start_turn = 0;
    if (start->good) Begin(track, start->options);
    if (start->good && wait) track->kept_pass = mixer->pass, track->kept_playing = false;
    good &= start->good;
  }
  return good;
}

static bool HasInput(const MIX_Track *track) {
  return track->input || VYR_SetError("No audio currently assigned to this track");
}

bool MIX_PlayTrack(MIX_Track *track, VYR_PropertiesID options) {
  const PlayOptions read = ReadPlayOptions(options);
  InRoom inside;
  if (!inside.AllowsTrack(track) || !HasInput(track)) return false;
  Start start = PrepareStart(track, read);
  return RunStarts(inside, track->mixer, &start, 1, false);
}

// ---- Stopping ----

static void SetStopped(MIX_Track *track) {
  ++track->turn;
  track->state = kStopped;
  track->fade = 0;
  track->kept_pass = 0;
}

// Tells who wants to know; the track may be anything afterwards.
static void TellStopped(const InRoom &inside, MIX_Track *track) {
  if (track->dead) return;
  if (const MIX_TrackStoppedCallback callback = track->stopped) {
    void *userdata = track->stopped_userdata;
    Unlocked unlocked(track->area);
    callback(userdata, track);
  }
  if (!track->internal) return;
  SetTrackInput(inside, track, nullptr);
  track->next_idle = track->mixer->idle;
  track->mixer->idle = track;
}

void BeginStop(MIX_Track *track, int64_t fade_out_frames) {
  const bool starts = track->start_turn && track->start_turn == track->turn;
  if (track->state == kStopped && !starts) {
    // Nobody wants the last frames; but a callback that makes sure that its track has ended doesn't mean them.
    if (fade_out_frames <= 0 && !MixesHere(track->mixer) && std::exchange(track->draining, false)) track->clears = true;
    return;
  }
  if (fade_out_frames > 0 && !starts) return StartFade(track, -1, fade_out_frames, FadeGain(track), 0);
  SetStopped(track);
  track->clears = track->untold = true;
  ++track->stops;
}

void EndStop(const InRoom &inside, MIX_Track *track) {
  if (!track->untold) {
    if (!IsUsedElsewhere(track)) return;
    inside.WaitFor(track, kInHand);
    if (track->state != kStopped) return;
  }
  ScopedUse use(track, kStopping);
  inside.WaitFor(track, kMixing | kStopping, &use);
  if (std::exchange(track->untold, false)) TellStopped(inside, track);
}

bool MIX_StopTrack(MIX_Track *track, int64_t fade_out_frames) {
  InRoom inside;
  if (!inside.AllowsTrack(track)) return false;
  BeginStop(track, fade_out_frames);
  EndStop(inside, track);
  return true;
}

void StopAll(const InRoom &inside, MIX_Mixer *mixer, int64_t fade_out_ms) {
  inside.WaitFor(mixer, kInHand);
  for (MIX_Track *track = mixer->tracks; track; track = track->of_mixer.next)
    if (!track->dead) BeginStop(track, TrackFrames(track, fade_out_ms));
  for (MIX_Track *track = mixer->tracks; track; track = track->of_mixer.next) EndStop(inside, track);
}

bool MIX_StopAllTracks(MIX_Mixer *mixer, int64_t fade_out_ms) {
  InRoom inside;
  return inside.Allows(mixer, "mixer") && (StopAll(inside, mixer, fade_out_ms), true);
}

bool MIX_SetTrackStoppedCallback(MIX_Track *track, MIX_TrackStoppedCallback callback, void *userdata) {
  InRoom inside;
  if (!inside.AllowsTrack(track)) return false;
  track->stopped = callback;
  track->stopped_userdata = userdata;
  inside.WaitFor(track, kStopping);
  return true;
}

// ---- Pausing ----

bool Plays(const MIX_Track *track) {
  return track->kept_pass == track->mixer->pass ? track->kept_playing : track->state == kPlaying;
}

void KeepForThisPass(MIX_Track *track) {
  if (!track->mixer->mixing || track->kept_pass == track->mixer->pass) return;
  track->kept_pass = track->mixer->pass;
  track->kept_playing = track->state == kPlaying;
}

void PauseTrack(MIX_Track *track) {
  if (track->state == kPlaying) track->state = kPaused;
}
void ResumeTrack(MIX_Track *track) {
  if (track->state == kPaused) track->state = kPlaying;
}

static bool Apply(MIX_Track *track, void (*change)(MIX_Track *track)) {
  InRoom inside;
  if (!inside.AllowsTrack(track)) return false;
  change(track);
  return true;
}
static bool ApplyToAll(MIX_Mixer *mixer, void (*change)(MIX_Track *track)) {
  InRoom inside;
  if (!inside.Allows(mixer, "mixer")) return false;
  inside.WaitFor(mixer, kInHand);
  for (MIX_Track *track = mixer->tracks; track; track = track->of_mixer.next) {
    KeepForThisPass(track);
    change(track);
  }
  return true;
}
bool MIX_PauseTrack(MIX_Track *track) { return Apply(track, PauseTrack); }
bool MIX_ResumeTrack(MIX_Track *track) { return Apply(track, ResumeTrack); }
bool MIX_PauseAllTracks(MIX_Mixer *mixer) { return ApplyToAll(mixer, PauseTrack); }
bool MIX_ResumeAllTracks(MIX_Mixer *mixer) { return ApplyToAll(mixer, ResumeTrack); }

// ---- Questions ----

bool MIX_TrackPlaying(MIX_Track *track) {
  InRoom inside;
  return inside.AllowsTrack(track) && track->state == kPlaying;
}

bool MIX_TrackPaused(MIX_Track *track) {
  InRoom inside;
  return inside.AllowsTrack(track) && track->state == kPaused;
}

int64_t MIX_GetTrackPlaybackPosition(MIX_Track *track) {
  InRoom inside;
  return inside.AllowsTrack(track) ? track->position : -1;
}

int64_t MIX_GetTrackRemaining(MIX_Track *track) {
  InRoom inside;
  if (!inside.AllowsTrack(track)) return -1;
  if (track->state == kStopped) return 0;
  const int64_t duration = track->input && track->input->audio ? track->input->audio->duration : -1;
  return track->position <= duration ? duration - track->position : -1;
}

int64_t MIX_GetTrackFadeFrames(MIX_Track *track) {
  InRoom inside;
  return inside.AllowsTrack(track) && track->state != kStopped ? int64_t{track->fade_left} * track->fade : 0;
}

int MIX_GetTrackLoops(MIX_Track *track) {
  InRoom inside;
  return inside.AllowsTrack(track) && track->state != kStopped ? std::max(track->loops, -1) : 0;
}

bool MIX_SetTrackLoops(MIX_Track *track, int num_loops) {
  InRoom inside;
  if (!inside.AllowsTrack(track)) return false;
  track->loops = std::max(num_loops, -1);
  track->empty_ends = 0;
  return true;
}

bool MIX_SetTrackPlaybackPosition(MIX_Track *track, int64_t frames) {
  InRoom inside;
  if (!inside.AllowsTrack(track)) return false;
  if (frames < 0) return InvalidParameter("frames");
  if (!HasInput(track)) return false;
  Input *input = track->input;
  if (!input->audio) return VYR_SetError("Can't seek a streaming track");
  ++track->seeking;
  const unsigned turn = ++track->turn;
  bool good;
  {
    Unlocked unlocked(track->area);
    good = SeekInput(input, frames);
  }
  inside.WaitFor(track, kInHand);
  --track->seeking;
  if (track->turn != turn) return true;  // somebody else decided about it meanwhile
  if (!good) return false;
  track->clears = true;
  track->position = frames;
  track->armed_silence += std::exchange(track->silence, 0);
  track->empty_ends = 0;
  return true;
}

// ---- Tracks of the mixer's own ----

// One that has just ended may still be in the pass, with its last frames.
static MIX_Track *TakeIdleTrack(MIX_Mixer *mixer) {
  for (MIX_Track **place = &mixer->idle; MIX_Track *track = *place; place = &track->next_idle) {
    if (IsUsedElsewhere(track)) continue;
    *place = track->next_idle;
    return track;
  }
  MIX_Track *track = CreateTrack(mixer);
  if (track) track->internal = true;
  return track;
}

bool MIX_PlayAudio(MIX_Mixer *mixer, MIX_Audio *audio) {
  {
    InRoom inside;
    if (!inside.Allows(mixer, "mixer") || !inside.Allows(audio, "audio")) return false;
  }
  Input *input = CreateInput(audio, nullptr, false);
  if (!input) return false;
  {
    InRoom inside;
    if (MIX_Track *track = inside.Allows(mixer, "mixer") ? TakeIdleTrack(mixer) : nullptr) {
      SetTrackInput(inside, track, input);
      Begin(track, {});  // the input is new, and so at its start
      return true;
    }
  }
  return EndInput(input), false;
}

// ---- Frame by frame ----

// Where this round of the input ends, or the fade that ends the track. Silence follows the last round.
static int64_t Limit(const MIX_Track *track) {
  const int64_t limit = track->max_frame < 0 || track->silence ? kNoLimit : track->max_frame;
  return track->fade < 0 ? std::min(limit, track->position + track->fade_left) : limit;
}

// An application's stream may call the application.
static int ReadStream(MIX_Track *track, float *out, int count) {
  OutOfHand aside(track);
  Input *input = track->input;
  Unlocked unlocked(track->area);
  return ReadInput(input, out, count);
}

// The next frames, up to the limit; 0 when the round has ended.
static int Read(MIX_Track *track, float *out, int count) {
  count = int(std::clamp<int64_t>(Limit(track) - track->position, 0, count));
  if (!track->silence) {
    if (!count || !track->input) return 0;
    return track->input->audio ? ReadInput(track->input, out, count) : ReadStream(track, out, count);
  }
  count = int(std::min<int64_t>(count, track->silence));
  memset(out, 0, size_t(count) * VYR_AUDIO_FRAMESIZE(track->spec));
  return count;
}

// Frame k of the fade gets the gain from + k / total * change. Without channels, their number is only known now.
template <int kChannels>
[[gnu::always_inline]] inline void Scale(float *samples, int frames, int first, float total, float from, float change,
                                         int channels = kChannels) {
  for (int i = 0; i < frames; ++i) {
    const float gain = from + float(first + i) / total * change;
    for (int channel = 0; channel < channels; ++channel) samples[i * channels + channel] *= gain;
  }
}

WIDE_VECTORS static void ScaleFade(float *samples, int channels, int frames, int first, float total, float from,
                                   float change) {
  if (channels == 1) return Scale<1>(samples, frames, first, total, from, change);
  if (channels == 2) return Scale<2>(samples, frames, first, total, from, change);
  Scale<0>(samples, frames, first, total, from, change, channels);
}

static void PassFade(MIX_Track *track, int frames) {
  track->fade_left -= frames;
  if (track->fade_left) return;
  if (track->fade < 0) track->loops = 0, track->halts = true;  // it was to end the track
  track->fade = 0;
}

static void Fade(MIX_Track *track, float *samples, int count) {
  if (!track->fade) return;
  const int frames = std::min(count, track->fade_left);
  ScaleFade(samples, track->spec.channels, frames, track->fade_frames - track->fade_left, float(track->fade_frames),
            track->fade_from, track->fade_to - track->fade_from);
  PassFade(track, frames);
}

static void Stop(MIX_Track *track) {
  SetStopped(track);
  OutOfHand aside(track, kStopping);
  TellStopped(aside.Inside(), track);
}

// The last frames come out of the stream though nothing follows. A track that waits for more fades out meanwhile.
static bool Finish(MIX_Track *track, int missing) {
  track->silence = 0;
  if (!track->halts && track->fade < 0) PassFade(track, std::min(missing, track->fade_left));
  if (!track->halts) return false;
  if (track->in_stream) VYR_FlushAudioStream(track->stream);
  track->draining = track->in_stream;
  Stop(track);
  return false;
}

// A round has ended. True if another begins, or the silence at the end.
static bool NextRound(MIX_Track *track, int missing) {
  constexpr int kMostEmptyRounds = 2;  // more would not bring anything, and take for ever
  if (++track->empty_ends >= kMostEmptyRounds) track->loops = 0;
  if (track->loops) {
    if (track->loops > 0) --track->loops;
    if (!track->input || !track->input->audio || !SeekInput(track->input, track->loop_start))
      return Finish(track, missing);
    track->position = track->loop_start;
    track->silence = 0;
    return true;
  }
  if (track->silence || !track->armed_silence) return Finish(track, missing);
  track->silence = std::exchange(track->armed_silence, 0);
  return true;
}

static void ShowRaw(MIX_Track *track, float *samples, int count) {
  OutOfHand aside(track);
  const MIX_TrackMixCallback callback = track->raw;
  void *userdata = track->raw_userdata;
  const VYR_AudioSpec spec = track->spec;
  Unlocked unlocked(track->area);
  callback(userdata, track, &spec, samples, count * spec.channels);
}

int FeedTrack(MIX_Track *track, int missing, float *out) {
  const int frame_size = VYR_AUDIO_FRAMESIZE(track->spec), channels = track->spec.channels, wanted = missing;
  const unsigned turn = track->turn;
  float *samples = out ? out : track->mixer->track_input.Get(size_t(missing) * channels);
  if (!samples) return Stop(track), 0;
  while (missing > 0 && Plays(track)) {
    int count = Read(track, samples, missing);
    if (track->turn != turn) break;
    bool ended = !count;
    if (count) {
      if (track->raw) ShowRaw(track, samples, count);
      if (track->turn != turn) break;
      const int64_t limit = Limit(track);  // the callback may have begun to fade the track out
      count = int(std::min<int64_t>(count, limit - track->position));
      Fade(track, samples, count);
      if (out) {
        samples += count * channels;
      } else {
        VYR_PutAudioStreamData(track->stream, samples, count * frame_size);
        track->in_stream = true;
      }
      missing -= count;
      track->position += count;
      track->empty_ends = 0;
      ended = track->position >= limit || (track->silence && !(track->silence -= count));
    }
    if (ended && !NextRound(track, missing)) break;
  }
  return wanted - missing;
}
