// Plays a score: channels, the choice of voices, and the way to the listener's format.
#include <vyr3/memory.h>

#include <algorithm>
#include <cmath>

#include "base/bytes.h"
#include "base/errors.h"
#include "base/owner.h"
#include "midi.h"
#include "synth.h"
#include "voice.h"

namespace {
// Plays a score, which copies of a song share while each has its own place, channels and voices.
// Synth_PlaySome goes through the events in order: it obeys those that are due, then renders up to
// the next one, so that changes fall on their exact frame. Obey turns events into channel values
// and into voices started, released or updated. Render adds up the voices in 32-bit sums and
// converts these to the listener's format. Synth_Start has to come before the first play;
// Synth_Seek calls it itself. Scores are counted, and the last song to go frees its score.
constexpr int kVoices = 256;
constexpr int kLeaving = 64;  // more voices, for those that fade out after another note took their place
constexpr int kMostLayers = 32;
constexpr int kEndFade = 256;    // frames; the last notes would end with a click
constexpr float kVolume = 0.7f;  // leaves room for chords

struct Channel {
  int bank, program, volume, expression, pan, bend, bend_range;  // pan -1: as the instrument says
  bool pedal;
  double bend_factor;
};

using Converter = void (*)(void *to, const int32_t *left, const int32_t *right, int count);
struct Format {
  VYR_AudioFormat format;
  int size;
  Converter convert;
};
}  // namespace

struct Synth_Song {
  Synth_Score *score;
  const Format *format;
  bool mono, playing;
  int place;  // in frames
  int next_event;
  Channel channels[16];
  bool silent;  // no voice has been taken yet, as in a seek
  Synth_Voice voices[kVoices + kLeaving];
};

// ---- Formats ----

// The value of a sum in so many bits.
template <class T>
static T ToInt(int32_t sum) {
  // Both branches are compiled, so std::max keeps the shift in the unused one from going below 0.
  // After the limits, widening to 32 bits can't overflow: the lowest sum becomes exactly -2^31.
  constexpr int kBits = sizeof(T) * 8 - 1;
  const int32_t limited = std::clamp(sum, -(1 << kFullBits), (1 << kFullBits) - 1);
  return kBits > kFullBits ? T(limited * (1 << std::max(kBits - kFullBits, 0)))
                           : T(limited >> std::max(kFullBits - kBits, 0));
}
static uint8_t ToUnsigned(int32_t sum) { return uint8_t(ToInt<int8_t>(sum) ^ 0x80); }
// Sums aren't limited here, so loud ones go beyond 1. The bits travel as an integer, so that
// Convert can put their bytes in order.
static uint32_t ToFloat(int32_t sum) { return std::bit_cast<uint32_t>(float(sum) / (1 << kFullBits)); }

// Value turns one sum into a stored word, and its result type sets the width. A null right means
// mono.
template <auto Value, bool kBigEndian>
static void Convert(void *to, const int32_t *left, const int32_t *right, int count) {
  using T = decltype(Value(0));
  auto *next = static_cast<char *>(to);
  const auto put = [&](int32_t sum) {
    StoreWord(next, kBigEndian ? FromBE(Value(sum)) : FromLE(Value(sum)));
    next += sizeof(T);
  };
  for (int i = 0; i < count; ++i) {
    put(left[i]);
    if (right) put(right[i]);
  }
}

static constexpr Format kFormats[] = {
    {VYR_AUDIO_S8, 1, Convert<ToInt<int8_t>, false>},     {VYR_AUDIO_U8, 1, Convert<ToUnsigned, false>},
    {VYR_AUDIO_S16LE, 2, Convert<ToInt<int16_t>, false>}, {VYR_AUDIO_S16BE, 2, Convert<ToInt<int16_t>, true>},
    {VYR_AUDIO_S32LE, 4, Convert<ToInt<int32_t>, false>}, {VYR_AUDIO_S32BE, 4, Convert<ToInt<int32_t>, true>},
    {VYR_AUDIO_F32LE, 4, Convert<ToFloat, false>},        {VYR_AUDIO_F32BE, 4, Convert<ToFloat, true>}};

static const Format *FindFormat(const VYR_AudioSpec &spec) {
  if (spec.channels > 2) return VYR_SetError("Surround sound not supported"), nullptr;
  for (const Format &format : kFormats) {
    if (format.format == spec.format) return &format;
  }
  return VYR_SetError("Unsupported audio format"), nullptr;
}

// ---- Loading ----

static void DropScore(Synth_Score *score) {
  // A result above 1 means that others still hold the score. This also clears up after a load that
  // failed halfway, when banks may have no slots.
  if (!score || VYR_AddAtomicInt(&score->uses, -1) > 1) return;
  for (auto &kind : score->slots) {
    for (Synth_Slot *slots : kind) {
      for (int i = 0; slots && i < 128; ++i) Synth_DropInstrument(slots[i].instrument);
      VYR_FreeMemory(slots);
    }
  }
  Synth_DropInstrument(score->default_instrument);
  VYR_FreeMemory(score->events);
  VYR_FreeMemory(score);
}

static Synth_Score *LoadScore(VYR_IOStream *io, int rate) {
  Owner<Synth_Score, DropScore> score(AllocateRecord<Synth_Score>());
  if (!score) return nullptr;
  score->uses.value = 1;
  // Makes a control period about a millisecond: 44 frames at 44100 Hz, and 1 for rates below 1000.
  score->output = {rate, std::clamp(rate / 1000, 1, 255)};
  bool good = Synth_ReadMidiFile(io, score.Get());
  score->default_instrument = good ? Synth_TakeDefaultInstrument(&score->output) : nullptr;
  // Comes last, because loading the default instrument can run out of memory too. Having no
  // default instrument is no failure.
  if (score->output.out_of_memory) good = VYR_SetOutOfMemoryError();
  return good ? score.Take() : nullptr;
}

// Takes over one use of the score and drops it if there is no memory for the song. That is why
// Synth_CopySong adds a use first.
static Synth_Song *CreateSong(Synth_Score *score, const Format *format, bool mono) {
  auto *song = score ? AllocateRecord<Synth_Song>() : nullptr;
  if (!song) return DropScore(score), nullptr;
  song->score = score;
  song->format = format;
  song->mono = mono;
  return song;
}

Synth_Song *Synth_LoadSong(VYR_IOStream *io, const VYR_AudioSpec *spec) {
  // The format is checked before the file is read, so an unsupported one costs no loading.
  const Format *format = io && spec->freq > 0 ? FindFormat(*spec) : nullptr;
  return format ? CreateSong(LoadScore(io, spec->freq), format, spec->channels == 1) : nullptr;
}

Synth_Song *Synth_CopySong(const Synth_Song *song) {
  VYR_AddAtomicInt(&song->score->uses, 1);
  return CreateSong(song->score, song->format, song->mono);
}

void Synth_FreeSong(Synth_Song *song) {
  if (song) DropScore(song->score);
  VYR_FreeMemory(song);
}

int Synth_GetSongLength(const Synth_Song *song) { return song->score->length; }

// ---- Voices ----

static void UpdateVolume(Synth_Song *song, Synth_Voice *voice) {
  const Channel &channel = song->channels[voice->channel];
  // Three values of up to 127 make at most 127^3, just under 2^21. So a full note in the middle
  // gives each side about gain times kVolume.
  const float loud = float(voice->velocity * channel.volume * channel.expression) * voice->sample->gain * kVolume;
  const int pan = voice->pan;
  // Mono needs the same on both sides, as Render passes on just the left one.
  if (song->mono || (pan > 60 && pan < 68)) {
    Synth_SetVoiceVolume(voice, loud / (1 << 21), loud / (1 << 21));
  } else if (pan < 5 || pan > 123) {
    Synth_SetVoiceVolume(voice, pan < 5 ? loud / (1 << 20) : 0, pan < 5 ? 0 : loud / (1 << 20));
  } else {
    // The shares add up to 127 / 2^27, about 1 / 2^20, which is also the sum in the middle and at
    // the edges. Pan 32 gives the left 95 parts and the right 32.
    Synth_SetVoiceVolume(voice, loud * float(127 - pan) / (1 << 27), loud * float(pan) / (1 << 27));
  }
}

static void UpdateSpeed(Synth_Song *song, Synth_Voice *voice) {
  Synth_SetVoiceSpeed(voice, voice->frequency * song->channels[voice->channel].bend_factor, song->score->output.rate);
}

template <class Use>
static void ForEachVoice(Synth_Song *song, int channel, Use use) {
  if (song->silent) return;
  for (Synth_Voice &voice : song->voices) {
    if (voice.channel == channel && voice.state != kFree) use(&voice);
  }
}

static bool IsHeld(const Synth_Voice &voice) { return voice.state == kOn || voice.state == kSustained; }

// A free voice, or else the quietest one that was released. That one fades out in another place.
static Synth_Voice *TakeVoice(Synth_Song *song) {
  song->silent = false;
  Synth_Voice *quietest = nullptr;
  int level = INT32_MAX;
  // Voices in kOn or kDying are spared, so when they fill all 256 places the new note is dropped.
  // A voice counts as loud as its louder side, and at equal levels the later place is taken.
  for (int i = 0; i < kVoices; ++i) {
    Synth_Voice *voice = &song->voices[i];
    if (voice->state == kFree) return voice;
    const int its = std::max(voice->level_left, voice->level_right);
    if (voice->state != kOn && voice->state != kDying && its <= level) quietest = voice, level = its;
  }
  // The copy fades out here while the new note starts in the old place. With no free place left,
  // the old note just stops.
  for (int i = kVoices; quietest && i < kVoices + kLeaving; ++i) {
    if (song->voices[i].state != kFree) continue;
    song->voices[i] = *quietest;
    Synth_KillVoice(&song->voices[i]);
    break;
  }
  return quietest;
}

// ---- Notes ----

static const Synth_Instrument *FindInstrument(const Synth_Song &song, const Synth_Event &event) {
  const Channel &channel = song.channels[event.channel];
  const bool drums = event.channel == kDrumChannel;
  const auto &banks = song.score->slots[drums ? kDrumSet : kToneBank];
  const int number = drums ? event.a : channel.program;
  // The same order as in Groomer::Need, which filled these slots. A drum without an instrument
  // stays silent; other channels fall back on the default.
  for (int bank : {channel.bank, 0}) {
    if (banks[bank] && banks[bank][number].instrument) return banks[bank][number].instrument;
  }
  return drums ? nullptr : song.score->default_instrument;
}

// For layers at 30 and 98 and a channel at 84, the result is 50 and 118: both move by 20.
static int FindPan(const Channel &channel, const Synth_Instrument &instrument, const Synth_Sample &sample) {
  if (channel.pan < 0) return sample.pan;
  // The layers of a stereo recording stay apart.
  return instrument.layered ? std::clamp(sample.pan + channel.pan - 64, 0, 127) : channel.pan;
}

static void StartLayer(Synth_Song *song, const Synth_Event &event, const Synth_Instrument &instrument,
                       const Synth_Sample &sample, int frequency) {
  Synth_Voice *voice = TakeVoice(song);
  if (!voice) return;
  const Channel &channel = song->channels[event.channel];
  Synth_StartVoice(voice, &sample);
  voice->channel = event.channel;
  voice->note = event.a;
  voice->velocity = event.b;
  voice->pan = uint8_t(FindPan(channel, instrument, sample));
  voice->frequency = frequency;
  // These two read the channel, velocity, pan and frequency set above, so they come last.
  UpdateSpeed(song, voice);
  UpdateVolume(song, voice);
}

// Needs at least one sample. Of two that are equally near, the earlier is taken.
static const Synth_Sample *Nearest(const Synth_Instrument &instrument, int frequency) {
  const Synth_Sample *nearest = instrument.sample;
  for (int i = 1; i < instrument.samples; ++i) {
    const Synth_Sample *sample = &instrument.sample[i];
    if (std::abs(int64_t(sample->key_root) - frequency) < std::abs(int64_t(nearest->key_root) - frequency)) {
      nearest = sample;
    }
  }
  return nearest;
}

static void StartNote(Synth_Song *song, const Synth_Event &event) {
  // Ends the same note on this channel. Done after StartLayer, it would kill the new voice as
  // well.
  ForEachVoice(song, event.channel, [&](Synth_Voice *voice) {
    if (voice->note == event.a) Synth_KillVoice(voice);
  });
  const Synth_Instrument *instrument = FindInstrument(*song, event);
  if (!instrument) return;
  const int fixed = instrument->sample->fixed_note, frequency = Synth_NoteFrequency(fixed ? fixed : event.a);
  int left = instrument->layered ? kMostLayers : 1;
  bool found = false;
  for (int i = 0; i < instrument->samples && left; ++i) {
    const Synth_Sample &sample = instrument->sample[i];
    if (frequency < sample.key_low || frequency > sample.key_high) continue;
    // Set before the velocity is tested: when samples cover the pitch but none of them the
    // velocity, the note stays silent instead of going to Nearest.
    found = true;
    if (event.b < sample.softest || event.b > sample.loudest) continue;
    StartLayer(song, event, *instrument, sample, frequency);
    --left;
  }
  if (!found) StartLayer(song, event, *instrument, *Nearest(*instrument, frequency), frequency);
}

// Works on kOn alone, so a repeated note-off changes nothing. What the pedal holds waits as
// kSustained until the pedal or a controller reset releases it.
static void EndNote(const Channel &channel, Synth_Voice *voice) {
  if (voice->state != kOn) return;
  if (channel.pedal) {
    voice->state = kSustained;
  } else {
    Synth_ReleaseVoice(voice);
  }
}

static void Press(Synth_Song *song, const Synth_Event &event) {
  for (int i = kVoices; i--;) {
    Synth_Voice *voice = &song->voices[i];
    if (voice->state != kOn || voice->channel != event.channel || voice->note != event.a) continue;
    voice->velocity = event.b;
    return UpdateVolume(song, voice);
  }
}

// ---- Events ----

static void Bend(Synth_Song *song, int number) {
  Channel *channel = &song->channels[number];
  // 8192 is the wheel at rest. At 12288 with a range of 2 this is 2^(1/12), one semitone up.
  channel->bend_factor = std::exp2((channel->bend - 8192) * channel->bend_range / (8192.0 * 12));
}

// Program, bank, pan and bend range stay. Groomer::Changes relies on that for program and bank,
// since it drops repeated ones.
static void ResetControllers(Synth_Song *song, int number) {
  Channel *channel = &song->channels[number];
  channel->volume = 90;
  channel->expression = 127;
  channel->pedal = false;
  channel->bend = 8192;
  Bend(song, number);
}

static void UpdateVolumes(Synth_Song *song, int channel) {
  ForEachVoice(song, channel, [&](Synth_Voice *voice) {
    // Voices already released go on fading from the volume they had.
    if (IsHeld(*voice)) UpdateVolume(song, voice);
  });
}

static void Obey(Synth_Song *song, const Synth_Event &event) {
  Channel *channel = &song->channels[event.channel];
  const auto each = [&](auto use) { ForEachVoice(song, event.channel, use); };
  switch (event.type) {
    case kNoteOn:
      if (event.b) return StartNote(song, event);
      [[fallthrough]];
    case kNoteOff:
      return each([&](Synth_Voice *voice) {
        if (voice->note == event.a) EndNote(*channel, voice);
      });
    case kKeyPressure:
      return Press(song, event);
    case kMainVolume:
      channel->volume = event.a;
      return UpdateVolumes(song, event.channel);
    case kExpression:
      channel->expression = event.a;
      return UpdateVolumes(song, event.channel);
    case kPanning:
      // Voices take their pan when they start, so this is heard from the next note on.
      channel->pan = event.a;
      return;
    case kPedal:
      channel->pedal = event.a;
      return each([&](Synth_Voice *voice) {
        if (!channel->pedal && voice->state == kSustained) Synth_ReleaseVoice(voice);
      });
    case kPitchWheel:
      channel->bend = event.b << 7 | event.a;
      Bend(song, event.channel);
      return each([&](Synth_Voice *voice) { UpdateSpeed(song, voice); });
    case kPitchBendRange:
      channel->bend_range = event.a;
      // New notes use the range at once; sounding ones follow at the next wheel event or reset.
      return Bend(song, event.channel);
    case kProgram:
      (event.channel == kDrumChannel ? channel->bank : channel->program) = event.a;
      return;
    case kBank:
      channel->bank = event.a;
      return;
    case kAllSoundsOff:
      return each(Synth_KillVoice);
    case kAllNotesOff:
      // Goes through EndNote, so a pedal that is down still holds the notes.
      return each([&](Synth_Voice *voice) { EndNote(*channel, voice); });
    case kResetControllers:
      ResetControllers(song, event.channel);
      each([&](Synth_Voice *voice) {
        if (voice->state == kSustained) Synth_ReleaseVoice(voice);
        UpdateSpeed(song, voice);
      });
      return UpdateVolumes(song, event.channel);
  }
}

// ---- Playing ----

void Synth_Start(Synth_Song *song) {
  for (Synth_Voice &voice : song->voices) voice.state = kFree;
  for (int i = 0; i < 16; ++i) {
    // The bend range has to be there before ResetControllers, which works out the bend factor from
    // it. Program and bank become 0, as Groomer assumes.
    song->channels[i] = {.pan = -1, .bend_range = 2};
    ResetControllers(song, i);
  }
  song->place = song->next_event = 0;
  song->playing = song->silent = true;
}

// Obeys what lies before the frame, except for notes: the channels are as they would be there, but
// a note that began earlier isn't heard. Events at the frame itself are left to Synth_PlaySome.
void Synth_Seek(Synth_Song *song, int64_t frame) {
  Synth_Start(song);
  const Synth_Event *events = song->score->events;
  for (; events[song->next_event].time < frame && events[song->next_event].type != kEndOfSong; ++song->next_event) {
    if (events[song->next_event].type != kNoteOn) Obey(song, events[song->next_event]);
  }
  // The next event lies at the frame or later, unless it is the end of the song. So a frame past
  // the end becomes the end, and a negative one becomes 0.
  song->place = int(std::clamp<int64_t>(frame, 0, std::max(events[song->next_event].time, song->place)));
}

static void FadeEnd(int32_t *side, int left, int count) {
  // With 256 frames left the factor is 1, and it falls to 1/256 at the last frame. Blocks that end
  // before the fade begins aren't touched. The product needs 64 bits, as a sum times 256 may not
  // fit into 32.
  for (int i = std::max(left - kEndFade, 0); i < count; ++i)
    side[i] = int32_t(int64_t(side[i]) * (left - i) / kEndFade);
}

// The count may be at most kSynthMostFrames, the room in the sums. The place moves on last, since
// the fade is reckoned from the block's start.
static void Render(Synth_Song *song, void *to, int count) {
  int32_t sides[2][kSynthMostFrames];
  for (auto &side : sides) std::fill_n(side, count, 0);
  for (Synth_Voice &voice : song->voices) {
    if (voice.state != kFree) Synth_MixVoice(&voice, song->score->output.control_ratio, sides[0], sides[1], count);
  }
  for (auto &side : sides) FadeEnd(side, song->score->length - song->place, count);
  song->format->convert(to, sides[0], song->mono ? nullptr : sides[1], count);
  song->place += count;
}

int Synth_PlaySome(Synth_Song *song, void *buffer, int size) {
  const int frame = song->format->size * (song->mono ? 1 : 2);
  auto *to = static_cast<char *>(buffer);
  int done = 0;
  // Writes whole frames and leaves a smaller rest of the buffer alone. The result is in bytes, and
  // falls short by a frame or more when the song ends.
  while (song->playing && size - done >= frame) {
    const Synth_Event &event = song->score->events[song->next_event];
    if (event.time > song->place) {
      // At frame 900 with the next event at 1000 and enough room, this renders 100 frames, and the
      // event is obeyed before frame 1000 is made.
      const int run = std::min({event.time - song->place, (size - done) / frame, kSynthMostFrames});
      Render(song, to + done, run);
      done += run * frame;
    } else if (event.type == kEndOfSong) {
      // next_event stays on the end mark, so the list isn't overrun. Synth_Start or Synth_Seek
      // makes the song play again.
      song->playing = false;
    } else {
      Obey(song, event);
      ++song->next_event;
    }
  }
  return done;
}
