// Envelope, tremolo and vibrato of a voice, and its way into the mix.
#include "voice.h"

#include <cmath>

namespace {
struct Curve {
  float volume[128];
  constexpr Curve() : volume{} {
    constexpr double kStep = 0.96778327049280243;  // 127 of them are 1 / 64
    double level = 1;
    for (int i = 127; i >= 0; --i, level *= kStep) volume[i] = float(level);
  }
};
constexpr Curve kCurve;
}  // namespace

// ---- Levels ----

static int Level(float amp) { return amp < 2 ? std::max(int(amp * 4096), 0) : kMostLevel; }

static void SetLevels(Synth_Voice *voice) {
  float factor = 1;
  if (voice->sample->trem_step) factor *= voice->trem_gain;
  if (voice->sample->flags & kEnvelope) factor *= kCurve.volume[voice->env_level >> 23 & 127];
  voice->level_left = Level(voice->amp_left * factor);
  voice->level_right = Level(voice->amp_right * factor);
}

void Synth_KillVoice(Synth_Voice *voice) {
  if (voice->state == kFree || voice->state == kDying) return;
  voice->state = kDying;
  voice->fade = kFadeFrames;
}

// Goes on to the next stage that changes anything. A note that is held stays at the third's level.
static void NextStage(Synth_Voice *voice) {
  const Synth_Sample &sample = *voice->sample;
  voice->env_step = 0;
  while (voice->env_stage < 6) {
    const int stage = voice->env_stage;
    if (stage > 2 && (voice->state == kOn || voice->state == kSustained)) {
      if (voice->env_level) return;
      break;  // it has faded away
    }
    ++voice->env_stage;
    const int target = sample.env_levels[stage];
    if (target == voice->env_level || (stage >= 3 && target > voice->env_level)) continue;  // a release never rises
    voice->env_target = target;
    voice->env_step = target > voice->env_level ? sample.env_rates[stage] : -sample.env_rates[stage];
    return;
  }
  Synth_KillVoice(voice);
}

static void StepEnvelope(Synth_Voice *voice) {
  const int64_t level = int64_t(voice->env_level) + voice->env_step;
  const bool there = voice->env_step > 0 ? level >= voice->env_target : level <= voice->env_target;
  voice->env_level = there ? voice->env_target : int(level);
  if (there) NextStage(voice);
}

// How deep a wave is by now, if it deepens slowly.
static int Sweep(int depth, int *sweep, int *place) {
  if (!*sweep) return depth;
  *place += *sweep;
  if (*place < 1 << 16) return int(int64_t(depth) * *place >> 16);
  *sweep = 0;
  return depth;
}

static void StepTremolo(Synth_Voice *voice) {
  const int depth = Sweep(voice->sample->trem_depth * 128, &voice->trem_sweep, &voice->trem_sweep_place);
  voice->trem_phase = (voice->trem_phase + voice->sample->trem_step) & 0x7FFF;
  const float wave = std::sin(float(voice->trem_phase) * float(2 * M_PI / 32768));
  voice->trem_gain = 1 - (wave + 1) * float(depth) / (1 << 17);
}

// ---- A note's life ----

void Synth_StartVoice(Synth_Voice *voice, const Synth_Sample *sample) {
  *voice = {};
  voice->state = kOn;
  voice->sample = sample;
  voice->cursor = {sample->pcm, sample->length, sample->loop_from, sample->loop_to, 0, 1};
  voice->trem_sweep = sample->trem_sweep;
  voice->vib_sweep = sample->vib_sweep;
  voice->trem_gain = 1;
  if (sample->flags & kEnvelope) NextStage(voice);
}

static int Step(double speed) { return int(std::clamp(speed, 1.0, double(kSynthMostStep))); }

void Synth_SetVoiceSpeed(Synth_Voice *voice, double frequency, int rate) {
  const Synth_Sample &sample = *voice->sample;
  voice->speed = sample.rate ? frequency / sample.key_root * sample.rate / rate * 4096 : 4096;
  voice->cursor.step = voice->cursor.step < 0 ? -Step(voice->speed) : Step(voice->speed);
  memset(voice->vib_steps, 0, sizeof voice->vib_steps);
}

void Synth_SetVoiceVolume(Synth_Voice *voice, float left, float right) {
  voice->amp_left = left;
  voice->amp_right = right;
  SetLevels(voice);
}

void Synth_ReleaseVoice(Synth_Voice *voice) {
  voice->state = kOff;
  if (!(voice->sample->flags & kEnvelope)) return;  // it plays on to its end
  voice->env_stage = 3;
  NextStage(voice);
  SetLevels(voice);
}

// ---- Sound ----

static void StepVibrato(Synth_Voice *voice) {
  const int phase = voice->vib_phase = (voice->vib_phase + 1) & 63;
  // Half a wave has all the speeds there are.
  int *step = &voice->vib_steps[phase < 16 ? 15 - phase : phase < 48 ? phase - 16 : 79 - phase];
  int speed = *step;
  if (!speed) {
    const int depth = Sweep(voice->sample->vib_depth * 128, &voice->vib_sweep, &voice->vib_sweep_place);
    speed = Step(voice->speed * std::exp2(std::sin(phase * M_PI / 32) * depth / (8192 * 12)));
    if (!voice->vib_sweep) *step = speed;
  }
  voice->cursor.step = voice->cursor.step < 0 ? -speed : speed;
  voice->vib_left = voice->sample->vib_period;
}

static Synth_Way Way(const Synth_Voice &voice) {
  const int flags = voice.sample->flags;
  const bool held = voice.state == kOn || voice.state == kSustained;
  if (!(flags & kLooping) || !(flags & kEnvelope || held)) return kOnce;
  return flags & kPingPong ? kToAndFro : kRound;
}

static int Resample(Synth_Voice *voice, int16_t *to, int count) {
  const Synth_Way way = Way(*voice);
  if (way == kOnce && voice->cursor.step < 0) {  // it was on its way back, and may be past the loop's start
    Synth_Turn(&voice->cursor, kToAndFro);
    voice->cursor.step = std::abs(voice->cursor.step);
  }
  if (!voice->sample->vib_period || !voice->sample->rate) return Synth_Resample(&voice->cursor, way, to, count);
  int done = 0;
  while (done < count) {
    if (!voice->vib_left) StepVibrato(voice);
    const int run = std::min(count - done, voice->vib_left);
    const int made = Synth_Resample(&voice->cursor, way, to + done, run);
    done += made;
    voice->vib_left -= made;
    if (made < run) break;
  }
  return done;
}

static void Add(int32_t *to, const int16_t *from, int16_t level, int count) {
  if (!level) return;
  for (int i = 0; i < count; ++i) to[i] += from[i] * level >> 6;
}

static void AddFading(Synth_Voice *voice, int32_t *left, int32_t *right, const int16_t *from, int count) {
  for (int i = 0; i < count; ++i) {
    --voice->fade;
    left[i] += from[i] * (voice->level_left * voice->fade / kFadeFrames) >> 6;
    right[i] += from[i] * (voice->level_right * voice->fade / kFadeFrames) >> 6;
  }
  if (!voice->fade) voice->state = kFree;
}

// Changes the levels if it's time, and says how long they stay.
static int Control(Synth_Voice *voice, int control_ratio, int count) {
  if (!voice->env_step && !voice->sample->trem_step) return count;
  if (!voice->control_left) {
    voice->control_left = control_ratio;
    if (voice->env_step) StepEnvelope(voice);
    if (voice->sample->trem_step) StepTremolo(voice);
    SetLevels(voice);
  }
  const int run = std::min(count, voice->control_left);
  voice->control_left -= run;
  return run;
}

void Synth_MixVoice(Synth_Voice *voice, int control_ratio, int32_t *left, int32_t *right, int count) {
  int16_t pcm[kSynthMostFrames];
  const int made = Resample(voice, pcm, count);
  for (int at = 0, run; at < made && voice->state != kFree; at += run) {
    run = voice->state == kDying ? made - at : Control(voice, control_ratio, made - at);
    if (voice->state == kDying) {
      run = std::min(run, voice->fade);
      AddFading(voice, left + at, right + at, pcm + at, run);
    } else {
      Add(left + at, pcm + at, int16_t(voice->level_left), run);
      Add(right + at, pcm + at, int16_t(voice->level_right), run);
    }
  }
  if (made < count) voice->state = kFree;
}
