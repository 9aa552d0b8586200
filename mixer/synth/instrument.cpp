// The shelf of instruments that songs share, and what patches and SoundFonts have in common.
#include "instrument.h"

#include <proto/exec.h>
#include <vyr3/memory.h>

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "base/owner.h"
#include "base/semaphore.h"
#include "soundfont.h"

constexpr size_t kMostBytes = size_t(1) << 29;  // of one instrument: more than that is damage

namespace {
struct Shelf {
  Semaphore loading;  // held while files are read, so that nothing is loaded twice; taken before the lock
  Semaphore lock;
  Synth_Instrument *first = nullptr;
};
}  // namespace
static PerOpener<Shelf> shelf;

int Synth_NoteFrequency(double note) { return SaturateToInt<int>(440000 * std::exp2((note - 69) / 12) + 0.5); }
int Synth_LimitEnvelope(int64_t value) { return int(std::clamp<int64_t>(value, 1, 1 << 30)); }

// ---- Making and freeing ----

Synth_Instrument *Synth_CreateInstrument(Synth_Output *output, int samples) {
  auto *instrument = AllocateRecord<Synth_Instrument>();
  if (instrument)
    instrument->sample = static_cast<Synth_Sample *>(VYR_AllocateZeroedMemory(samples, sizeof(Synth_Sample)));
  if (instrument && instrument->sample) {
    instrument->samples = samples;
    return instrument;
  }
  output->out_of_memory = true;
  VYR_FreeMemory(instrument);
  return nullptr;
}

void Synth_FreeInstrument(Synth_Instrument *instrument) {
  if (!instrument) return;
  for (int i = 0; i < instrument->samples; ++i) {
    if (!instrument->sample[i].borrowed) VYR_FreeMemory(instrument->sample[i].pcm);
  }
  VYR_FreeMemory(instrument->sample);
  VYR_FreeMemory(instrument);
}

int16_t *Synth_AllocatePcm(Synth_Output *output, Synth_Instrument *instrument, size_t frames) {
  frames = std::max<size_t>(frames, 1);
  if (frames > (kMostBytes - instrument->bytes) / sizeof(int16_t)) return nullptr;
  auto *pcm = static_cast<int16_t *>(VYR_AllocateMemory((frames + 2) * sizeof(int16_t)));
  if (!pcm) return output->out_of_memory = true, nullptr;
  instrument->bytes += frames * sizeof(int16_t);
  pcm[0] = pcm[frames] = pcm[frames + 1] = 0;
  return pcm;
}

void Synth_CheckLoop(Synth_Sample *sample) {
  if (!(sample->flags & kLooping)) return;
  sample->loop_to = std::min(sample->loop_to, sample->length);
  if (sample->loop_from < 0 || sample->loop_from >= sample->loop_to) {
    sample->flags &= ~(kLooping | kPingPong);
    return;
  }
  // Without this, a loop up to the last sample would dip to silence each time round.
  const int64_t end = sample->length >> kFraction;
  if (sample->loop_to >> kFraction < end || sample->borrowed) return;
  sample->pcm[end] = sample->pcm[sample->flags & kPingPong ? end - 1 : sample->loop_from >> kFraction];
}

// ---- Resampling ahead ----

static int16_t Cubic(const int16_t *pcm, int64_t place) {
  const int64_t i = place >> kFraction;
  const double x = (place & ((1 << kFraction) - 1)) / double(1 << kFraction);
  const double a = i ? pcm[i - 1] : 0, b = pcm[i], c = pcm[i + 1], d = pcm[i + 2];
  const double k1 = -2 * a - 3 * b + 6 * c - d, k2 = 3 * (a - 2 * b + c), k3 = -a + 3 * (b - c) + d;
  return SaturateToInt<int16_t>(b + x / 6 * (k1 + x * (k2 + x * k3)));
}

static int Linear(const int16_t *pcm, int64_t place) {
  const int16_t *from = pcm + (place >> kFraction);
  return from[0] + ((from[1] - from[0]) * int(place & ((1 << kFraction) - 1)) >> kFraction);
}

void Synth_PreResample(Synth_Output *output, Synth_Instrument *instrument, Synth_Sample *sample) {
  const double factor =
      double(sample->key_root) * output->rate / (double(Synth_NoteFrequency(sample->fixed_note)) * sample->rate);
  const double new_length = double(sample->length) * factor;
  const int64_t count = new_length < INT32_MAX ? int64_t(new_length) >> kFraction : 0;
  if (count < 2) return;
  const int64_t step = (sample->length - (1 << kFraction)) / (count - 1);
  int16_t *made = Synth_AllocatePcm(output, instrument, size_t(count));
  if (!made) return;
  made[0] = sample->pcm[0];
  for (int64_t i = 1; i < count - 2; ++i) made[i] = Cubic(sample->pcm, i * step);
  // It fades out over the last ones, so that its end is no click.
  const int last = Linear(sample->pcm, std::max<int64_t>(count - 2, 1) * step);
  made[count - 2] = int16_t(last);
  made[count - 1] = int16_t(last / 2);
  made[count] = int16_t(last / 4);
  VYR_FreeMemory(sample->pcm);
  sample->pcm = made;
  sample->length = count << kFraction;
  sample->rate = 0;
}

// ---- The shelf ----

static Synth_Instrument *Find(int number, int rate) {
  ObtainSemaphore(&shelf->lock);
  Synth_Instrument *found = shelf->first;
  while (found && (found->number != number || found->rate != rate)) found = found->next;
  if (found) ++found->uses;
  ReleaseSemaphore(&shelf->lock);
  return found;
}

static Synth_Instrument *Add(Synth_Instrument *instrument, int number, int rate) {
  if (!instrument) return nullptr;
  instrument->number = number;
  instrument->rate = rate;
  instrument->uses = 1;
  ObtainSemaphore(&shelf->lock);
  instrument->next = shelf->first;
  shelf->first = instrument;
  ReleaseSemaphore(&shelf->lock);
  return instrument;
}

void Synth_DropInstrument(Synth_Instrument *instrument) {
  if (!instrument) return;
  ObtainSemaphore(&shelf->lock);
  const bool unused = !--instrument->uses;
  Synth_Instrument **link = &shelf->first;
  while (*link != instrument) link = &(*link)->next;
  if (unused) *link = instrument->next;
  ReleaseSemaphore(&shelf->lock);
  if (unused) Synth_FreeInstrument(instrument);
}

// ---- Choosing ----

static const Synth_BankEntry *FindEntry(Synth_BankKind kind, int bank, int number) {
  const Synth_BankEntry *entries = synth_config->banks[kind][bank];
  return entries && entries[number].name ? &entries[number] : nullptr;
}

// Drums are short: they play at their own pitch, once and whole, unless the configuration says otherwise.
static Synth_BankEntry AsDrum(Synth_BankEntry entry, int note) {
  if (entry.note < 0) entry.note = note;
  if (entry.strip_loop < 0) entry.strip_loop = 1;
  if (entry.strip_envelope < 0) entry.strip_envelope = 1;
  return entry;
}

static Synth_Instrument *Load(Synth_Output *output, Synth_BankKind kind, int bank, int number) {
  const Synth_BankEntry *entry = FindEntry(kind, bank, number);
  Synth_Instrument *loaded = Synth_LoadSoundFontInstrument(output, true, kind, bank, number);
  if (!loaded && entry) loaded = Synth_LoadPatch(output, kind == kDrumSet ? AsDrum(*entry, number) : *entry);
  return loaded ? loaded : Synth_LoadSoundFontInstrument(output, false, kind, bank, number);
}

Synth_Instrument *Synth_TakeInstrument(Synth_Output *output, Synth_BankKind kind, int bank, int number) {
  const int key = (kind << 7 | bank) << 7 | number;
  ObtainSemaphore(&shelf->loading);
  Synth_Instrument *taken = Find(key, output->rate);
  if (!taken) taken = Add(Load(output, kind, bank, number), key, output->rate);
  ReleaseSemaphore(&shelf->loading);
  return taken;
}

Synth_Instrument *Synth_TakeDefaultInstrument(Synth_Output *output) {
  char *name = synth_config->default_instrument;
  if (!*name) return nullptr;
  ObtainSemaphore(&shelf->loading);
  Synth_Instrument *taken = Find(-1, output->rate);
  if (!taken) taken = Add(Synth_LoadPatch(output, {name, -1, -1, -1, 0, 0, 0}), -1, output->rate);
  ReleaseSemaphore(&shelf->loading);
  return taken;
}

bool Synth_HasBank(Synth_BankKind kind, int bank) {
  return synth_config->banks[kind][bank] || Synth_SoundFontHasBank(kind, bank);
}
