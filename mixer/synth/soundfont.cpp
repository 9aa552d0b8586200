// Instruments from a SoundFont: a program's zones, each a recording with settings from two levels, become samples.
#include "soundfont.h"

#include <vyr3/memory.h>

#include <algorithm>
#include <cmath>

#include "base/bytes.h"
#include "base/list.h"
#include "base/owner.h"
#include "base/stream.h"
#include "soundfont_file.h"
#include "synth.h"

namespace {
// Owned by the list in font->rules: Synth_AddFontRule allocates it, Synth_CloseSoundFont frees it.
struct RuleEntry {
  RuleEntry *next;
  Synth_FontRule rule;
};

struct SoundFont {
  Synth_FontFile file;  // its place is guarded by who loads instruments, one at a time
  // Stands in where no rule fits, or where the one that fits has an order below 0.
  int order;
  RuleEntry *rules;  // the last one first
};
}  // namespace
static PerOpener<SoundFont> font;

bool Synth_HasSoundFont() { return font->file.stream; }
void Synth_SetSoundFontOrder(int order) { font->order = order; }

// The old file goes first, so a failed opening leaves none. A null path just closes and returns 0.
// Rules and order are untouched and so hold for the next file, too.
int Synth_InitSoundFont(const char *path) {
  Synth_CloseFontFile(&font->file);
  return !path || Synth_OpenFontFile(Synth_OpenFile(path), &font->file) ? 0 : -1;
}

void Synth_CloseSoundFont() {
  Synth_CloseFontFile(&font->file);
  font->order = 0;
  while (RuleEntry *entry = font->rules) {
    font->rules = entry->next;
    VYR_FreeMemory(entry);
  }
}

// ---- Rules ----

bool Synth_AddFontRule(const Synth_FontRule &rule) {
  // Put at the head, so that FindOrder meets later rules before earlier ones.
  auto *entry = AllocateRecord<RuleEntry>();
  if (!entry) return false;
  *entry = {font->rules, rule};
  font->rules = entry;
  return true;
}

// A key of -1 passed in, for a tone or a whole drum set, fits only rules that have -1 as their
// key, too.
static bool Fits(const Synth_FontRule &rule, int bank, int preset, int key) {
  return rule.bank == bank && (rule.preset == -1 || rule.preset == preset) && (rule.key == -1 || rule.key == key);
}

// kExclude when it's left out.
static int FindOrder(int bank, int preset, int key) {
  const Synth_FontRule *found = nullptr;
  // The walk goes on after the first fit, as an exclusion wins even when it is older: with bank 0
  // excluded and preset 5 of it given order 0 later, preset 5 stays out.
  for (const RuleEntry *entry = font->rules; entry; entry = entry->next) {
    if (!Fits(entry->rule, bank, preset, key)) continue;
    if (entry->rule.order == Synth_FontRule::kExclude) return Synth_FontRule::kExclude;
    if (!found) found = &entry->rule;
  }
  // A later rule with an order such as -1 still hides earlier ones and leads back to the order of
  // the whole file.
  return found && found->order >= 0 ? found->order : font->order;
}

// ---- Zones ----

namespace {
// The numbers are those stored in the file and serve as indices into Zone, so they can't be
// renumbered.
enum Generator {
  kStart = 0,
  kEnd = 1,
  kLoopStart = 2,
  kLoopEnd = 3,
  kStartCoarse = 4,
  kVibratoToPitch = 6,
  kEndCoarse = 12,
  kTremoloToVolume = 13,
  kPan = 17,
  kTremoloFrequency = 22,
  kVibratoFrequency = 24,
  kAttack = 34,
  kHold = 35,
  kDecay = 36,
  kSustainLevel = 37,
  kRelease = 38,
  kInstrument = 41,
  kKeyRange = 43,
  kVelocityRange = 44,
  kLoopStartCoarse = 45,
  kAttenuation = 48,
  kLoopEndCoarse = 50,
  kCoarseTune = 51,
  kFineTune = 52,
  kSampleID = 53,
  kSampleModes = 54,
  kPitchOfVersion1 = 55,
  kScaleTuning = 56,
  kRootKey = 58,
  kGenerators = 59
};

// An amount that isn't set is 0; set tells it from a 0 the file gives, which matters where the
// default is another.
struct Zone {
  int amount[kGenerators];
  bool set[kGenerators];

  // Of keys or velocities.
  int Low(Generator range) const { return set[range] ? amount[range] & 255 : 0; }
  // A range has its low end in the lower byte, its high end in the upper one: 0x483C is 60 to 72.
  int High(Generator range) const { return set[range] ? std::min(amount[range] >> 8 & 255, 127) : 127; }
};

// A zone's sample, and where its recording lies in the file.
struct Layer {
  Synth_Sample sample;
  // In bytes from the start of the stream, while frames counts 16-bit values.
  int64_t place;
  size_t frames;
};

// What is looked for, and what was found.
struct Search {
  Synth_Output *output;
  int key;  // -1 for a tone
  List<Layer> layers;
  int zones_left;  // a damaged file may combine everything with everything
};
}  // namespace

static int Word(Synth_FontTable table, int index, int offset) {
  return ReadU16LE(Synth_FontRecord(font->file, table, index) + offset);
}

// Lays a bag's generators over what the zone has already; a repeated one replaces the earlier. The
// end is where the next bag begins, so a record must follow this bag.
static void ReadGenerators(Synth_FontTable bags, int bag, Zone *zone) {
  // Relies on the order of Synth_FontTable: owners, their bags, the bags' generators.
  const auto gens = Synth_FontTable(bags + 1);
  const int end = Word(bags, bag + 1, 0);
  for (int i = Word(bags, bag, 0); i < end; ++i) {
    const int generator = Word(gens, i, 0);
    if (generator >= kGenerators) continue;
    // Amounts are signed. Ranges survive this, as Low and High mask out their bytes.
    zone->amount[generator] = int16_t(Word(gens, i, 2));
    zone->set[generator] = true;
  }
}

// Calls use(zone) for each zone of a preset or an instrument that leads on. One that doesn't is the ground for the
// rest.
template <class Use>
static void ForEachZone(Synth_FontTable owners, int owner, int offset, Generator link, Use use) {
  const auto bags = Synth_FontTable(owners + 1);
  // The last bag just marks the end of the one before it, so it is no zone itself, whatever a
  // damaged owner record says.
  const int end = std::min(Word(owners, owner + 1, offset), font->file.tables[bags].count - 1);
  Zone common = {};
  for (int bag = Word(owners, owner, offset); bag < end; ++bag) {
    Zone zone = common;
    ReadGenerators(bags, bag, &zone);
    if (zone.set[link] && zone.amount[link] >= 0) {
      use(zone);
    } else {
      // Starts from nothing, so a second such zone replaces the first instead of adding to it.
      common = {};
      ReadGenerators(bags, bag, &common);
      // Otherwise a negative link would count as set in the zones that start from this one.
      common.set[link] = false;
    }
  }
}

// Packed like a range in the file: 60 to 127 and 0 to 72 give 72 << 8 | 60. AddLayer drops the
// zone when there is no overlap.
static int Overlap(const Zone &a, const Zone &b, Generator range) {
  const int low = std::max(a.Low(range), b.Low(range)), high = std::min(a.High(range), b.High(range));
  return low > high ? 1 : high << 8 | low;  // 1: from 1 to 0, none
}

// What the preset says changes what the instrument says.
static void Combine(const Zone &preset, Zone *zone) {
  const bool old = font->file.version == 1;
  // Taken before the loop, which adds up the ranges like other amounts and spoils them; they are
  // put back after it.
  const int keys = Overlap(preset, *zone, kKeyRange), velocities = Overlap(preset, *zone, kVelocityRange);
  for (int i = 0; i < kGenerators; ++i) {
    if (!preset.set[i] || i == kInstrument) continue;
    // Times are logarithms: no time at all is far below 0.
    if (!zone->set[i] && !old && i >= kAttack && i <= kRelease && i != kSustainLevel) zone->amount[i] = -12000;
    // With -12000 as the ground, a preset's attack of 1200 gives -10800, about 2 ms; from 0 it
    // would be 2 seconds. In version 1 the preset's attenuation replaces the instrument's.
    zone->amount[i] = old && i == kAttenuation ? preset.amount[i] : zone->amount[i] + preset.amount[i];
    zone->set[i] = true;
  }
  zone->amount[kKeyRange] = keys;
  zone->amount[kVelocityRange] = velocities;
}

// ---- From zones to samples ----

namespace {
// Places are in frames from the start of the sample data; correction is in cents.
struct Recording {
  int64_t start, end, loop_start, loop_end;
  uint32_t rate;
  int key, correction;
  bool in_rom;  // of a sound card
};
}  // namespace

static Recording ReadRecording(int index) {
  const uint8_t *record = Synth_FontRecord(font->file, kSamples, index);
  if (font->file.version == 2) {
    return {ReadU32LE(record + 20), ReadU32LE(record + 24),
            ReadU32LE(record + 28), ReadU32LE(record + 32),
            ReadU32LE(record + 36), record[40],
            int8_t(record[41]),     (ReadU16LE(record + 44) & 0x8000) != 0};
  }
  bool in_rom = true;  // until the first one that begins at 0
  // Looks at the records from the first one on: with starts of 5000, 800, 0 and 300, the first two
  // are in ROM, the others aren't.
  for (int i = 0; i <= index && in_rom; ++i) in_rom = ReadU32LE(Synth_FontRecord(font->file, kSamples, i));
  // Version 1 has no rate, key or correction here, so they are fixed. The sums are 64 bits wide
  // and can't wrap around.
  return {ReadU32LE(record),
          ReadU32LE(record + 4),
          ReadU32LE(record + 8) + 1LL,
          ReadU32LE(record + 12) + 2LL,
          44100,
          60,
          0,
          in_rom};
}

// The note at which the recording sounds as it is.
static double RootNote(const Zone &zone, const Recording &recording) {
  // Tuning up means a lower root: key 60 with 50 cents gives 59.5, so each note plays half a
  // semitone higher.
  const int *amount = zone.amount;
  int root = recording.key > 127 ? 60 : recording.key, tune;
  if (font->file.version == 2) {
    if (zone.set[kRootKey] && amount[kRootKey] >= 0) root = amount[kRootKey];
    tune = amount[kCoarseTune] * 100 + amount[kFineTune] + recording.correction;
  } else {
    const int scale = zone.set[kScaleTuning] && amount[kScaleTuning] ? 50 : 100;
    int correction = recording.correction;
    if (zone.set[kPitchOfVersion1]) {
      root = amount[kPitchOfVersion1] / 100;
      correction = -(amount[kPitchOfVersion1] % 100);
      // Goes to the nearest key: 6070 is first 60 and -70, then 61 and 30, both 60.7. It matters
      // when the correction is halved below.
      if (correction < -49) ++root, correction += 100;
    }
    if (scale == 50) correction /= 2;
    // In version 1 this is a shift, with 60 for none, not a key.
    if (zone.set[kRootKey]) root += amount[kRootKey] - 60;
    tune = amount[kFineTune] * scale / 100 + amount[kCoarseTune] * scale + correction;
  }
  // For zones whose highest key is 60 or more semitones below the root: up to key 30, a root of 90
  // becomes 30.
  if (zone.set[kKeyRange] && zone.High(kKeyRange) + 59 < root) root -= 60;
  return root - tune / 100.0;
}

// Version 1 has milliseconds, version 2 has 1200ths of an octave around a second: 1200 is 2000 ms.
// At least 6 in every case, so SetEnvelope can divide by it.
static int Milliseconds(const Zone &zone, Generator time) {
  if (!zone.set[time]) return 6;
  if (font->file.version == 1) return std::max(zone.amount[time], 6);
  return std::max(SaturateToInt<int>(std::exp2(zone.amount[time] / 1200.0) * 1000), 6);
}

static int SustainByte(const Zone &zone) {
  // The level at which the hold ends, so there is nothing to decay.
  if (!zone.set[kSustainLevel]) return 250;
  double centibels = zone.amount[kSustainLevel];
  if (font->file.version == 1) centibels = centibels < 96 ? (96 - centibels) * 1000 / 96 : 1000;
  // For version 2, about 361 centibels or more are silence; 100 give 184.
  return int(std::clamp((1 - centibels / (1200 * std::log10(2.0))) * 255, 0.0, 255.0));
}

static void SetEnvelope(const Zone &zone, const Synth_Output &output, Synth_Sample *sample) {
  const int sustain = SustainByte(zone);
  // Of 255: up to full, slowly down to 250 during the hold, on to the sustain level, then the
  // release to nearly nothing.
  const int levels[6] = {255, 250, sustain, 5, 4, 4};
  const auto rate = [&](int way, int time) {
    // 64 bits, as 1020 << 22 is already too much for 32. The factors in the ways below make a
    // stage shorter than its time: with 4, a quarter of it.
    return Synth_LimitEnvelope((int64_t(way) << 22) * output.control_ratio * 1000 / output.rate / time);
  };
  const int way = std::abs(250 - sustain);
  const int rates[6] = {rate(255 * 4, Milliseconds(zone, kAttack)),
                        rate(5 * 2, Milliseconds(zone, kHold)),
                        rate((way ? way : 255) * 2, Milliseconds(zone, kDecay)),
                        rate(255 * 2, Milliseconds(zone, kRelease)),
                        200 << 22,
                        200 << 22};
  for (int i = 0; i < 6; ++i) {
    sample->env_levels[i] = levels[i] << 22;
    sample->env_rates[i] = rates[i];
  }
}

// Cents above 8.176 Hz, which is also what an unset frequency gives; -1200 is half of it. The
// limits keep the result above 0 for the division in SetWaves.
static double Hertz(int cents) { return 8.176 * std::exp2(std::clamp(cents, -16000, 4500) / 1200.0); }

static void SetWaves(const Zone &zone, const Synth_Output &output, Synth_Sample *sample) {
  int tremolo = zone.amount[kTremoloToVolume], vibrato = zone.amount[kVibratoToPitch];
  if (font->file.version == 1) {
    tremolo = tremolo * 120 / 64;
    vibrato = (vibrato * 1200 / 64 + 1) / 2;
  }
  // A change of 20 gives 188; from 30 on it stays at 255. The sign is lost, as with the vibrato.
  sample->trem_depth = std::min(int((1 - std::pow(10, -std::abs(tremolo) / 100.0)) * 512), 255);
  if (sample->trem_depth) {
    sample->trem_step = int(Hertz(zone.amount[kTremoloFrequency]) * output.control_ratio * 32768 / output.rate);
  }
  // 50 cents give 32, 400 or more give 255.
  sample->vib_depth = std::min(std::abs(vibrato) * 256 / 400, 255);
  if (sample->vib_depth) {
    sample->vib_period = std::max(int(output.rate / (Hertz(zone.amount[kVibratoFrequency]) * 64)), 1);
  }
}

static void SetVolume(const Zone &zone, Synth_Sample *sample) {
  const int *amount = zone.amount;
  if (font->file.version == 1) {
    // In version 1 a volume, not an attenuation: 0 is silence, 255 doubles.
    sample->gain = zone.set[kAttenuation] ? float(std::clamp(amount[kAttenuation], 0, 255)) * 2 / 255 : 1;
    sample->pan = int8_t(zone.set[kPan] ? std::clamp(amount[kPan], 0, 127) : 64);
    return;
  }
  // 100 gives a gain of about 0.63. Unset is 0 and so 1; negative amounts don't amplify.
  sample->gain = float(std::pow(10, -std::clamp(amount[kAttenuation], 0, 1440) / 500.0));
  // From -500 to 500 in the file, to 0 to 127 here.
  sample->pan = int8_t(zone.set[kPan] ? std::clamp((amount[kPan] + 500) * 127 / 1000, 0, 127) : 64);
}

// Where the recording lies. False when it isn't all in the file.
static bool SetPlace(const Zone &zone, const Recording &recording, Layer *layer) {
  const int *amount = zone.amount;
  // Coarse offsets count in steps of 32768 frames. In 64 bits, odd offsets of a damaged file can't
  // overflow before they are checked.
  const int64_t start = amount[kStartCoarse] * 32768LL + amount[kStart] + recording.start;
  const int64_t end = amount[kEndCoarse] * 32768LL + amount[kEnd] + recording.end;
  const int64_t loop_start = amount[kLoopStartCoarse] * 32768LL + amount[kLoopStart] + recording.loop_start;
  const int64_t loop_end = amount[kLoopEndCoarse] * 32768LL + amount[kLoopEnd] + recording.loop_end;
  if (start < 0 || end <= start || end > font->file.data_size / 2) return false;
  Synth_Sample *sample = &layer->sample;
  layer->place = font->file.data_place + start * 2;
  layer->frames = size_t(end - start);
  sample->length = (end - start) << kFraction;
  // Multiplied, not shifted, as a loop may begin before the recording and the difference be
  // negative.
  sample->loop_from = (loop_start - start) * (1 << kFraction);
  sample->loop_to = (loop_end - start) * (1 << kFraction);
  // Mode 3 loops until the release and then plays the rest. The rest is cut off here, one frame
  // after the loop. layer->frames stays whole, so that FindPcm still sees equal recordings.
  if ((amount[kSampleModes] & 3) == 3) sample->length = std::min(sample->length, sample->loop_to + (1 << kFraction));
  // The cut leaves nothing when the loop ends before the recording begins.
  return sample->length > 0;
}

static void AddLayer(Search *search, const Zone &zone) {
  const int low = zone.Low(kKeyRange), high = zone.High(kKeyRange), index = zone.amount[kSampleID];
  const int softest = zone.Low(kVelocityRange), loudest = zone.High(kVelocityRange);
  if (low > high || softest > loudest || index >= font->file.tables[kSamples].count) return;
  // A drum takes the zones around its key. A tone takes them all, with their ranges kept in the
  // sample.
  if (search->key >= 0 && (search->key < low || search->key > high)) return;
  const Recording recording = ReadRecording(index);
  Layer layer = {};
  if (recording.in_rom || !recording.rate || recording.rate > 1000000 || !SetPlace(zone, recording, &layer)) return;
  Synth_Sample *sample = &layer.sample;
  sample->rate = int(recording.rate);
  sample->key_low = Synth_NoteFrequency(low);
  sample->key_high = Synth_NoteFrequency(high);
  sample->key_root = std::max(Synth_NoteFrequency(RootNote(zone, recording)), 1);
  sample->softest = uint8_t(softest);
  sample->loudest = uint8_t(loudest);
  sample->flags = k16Bit;
  // 0 for a tone; Build takes that as no fixed note.
  sample->fixed_note = int8_t(std::max(search->key, 0));
  SetVolume(zone, sample);
  SetWaves(zone, *search->output, sample);
  const bool loops = zone.amount[kSampleModes] & 1;
  if (loops) sample->flags |= kLooping | kSustain;
  if (loops || search->key < 0) {  // drums play to their end
    sample->flags |= kEnvelope;
    SetEnvelope(zone, *search->output, sample);
  }
  // A failure isn't reported here: Synth_LoadSoundFontInstrument asks the list once at the end.
  search->layers.Push(layer);
}

static void SearchPreset(Search *search, int preset) {
  ForEachZone(kPresets, preset, 24, kInstrument, [&](const Zone &outer) {
    const int instrument = outer.amount[kInstrument];
    // The last instrument is just the end mark, like the last preset.
    if (instrument >= font->file.tables[kInstruments].count - 1) return;
    // A copy, as Combine writes into it.
    ForEachZone(kInstruments, instrument, 20, kSampleID, [&](Zone zone) {
      // Counts pairs of zones over all presets of the search. When they run out, the layers found
      // so far remain.
      if (--search->zones_left < 0) return;
      Combine(outer, &zone);
      AddLayer(search, zone);
    });
  });
}

// ---- The recordings ----

static bool ReadPcm(Synth_Output *output, Synth_Instrument *instrument, const Layer &layer, Synth_Sample *sample) {
  VYR_IOStream *stream = font->file.stream;
  sample->pcm = Synth_AllocatePcm(output, instrument, layer.frames);
  // The stream is shared by all loading, so its position is unknown and must be set each time.
  if (!sample->pcm || VYR_SeekIO(stream, layer.place, VYR_IO_SEEK_START) != layer.place) return false;
  if (ReadUpTo(stream, sample->pcm, layer.frames * 2) < layer.frames * 2) return false;
  // The file is little-endian; this changes the values in place where the machine isn't.
  for (size_t i = 0; i < layer.frames; ++i) sample->pcm[i] = FromLE(sample->pcm[i]);
  return true;
}

// Zones often share a recording. Those of drums don't stay as they are.
static int16_t *FindPcm(const Search &search, const Synth_Instrument &instrument, int index) {
  const Layer *layers = search.layers.Data();
  // For a drum the loop begins at its end and finds nothing, so Build can resample its recording
  // without changing another sample's. For a tone, samples before this one have their pcm already.
  for (int i = search.key < 0 ? 0 : index; i < index; ++i) {
    if (layers[i].place == layers[index].place && layers[i].frames == layers[index].frames) {
      return instrument.sample[i].pcm;
    }
  }
  return nullptr;
}

static Synth_Instrument *Build(const Search &search) {
  const int count = int(search.layers.Count());
  // The owner frees the half-built instrument when a recording can't be read.
  Owner<Synth_Instrument, Synth_FreeInstrument> instrument(Synth_CreateInstrument(search.output, count));
  if (!instrument) return nullptr;
  instrument->layered = true;
  for (int i = 0; i < count; ++i) {
    const Layer &layer = search.layers[i];
    Synth_Sample *sample = &instrument->sample[i];
    *sample = layer.sample;
    sample->pcm = FindPcm(search, *instrument, i);
    // Marks pcm that belongs to an earlier sample of the instrument.
    sample->borrowed = sample->pcm;
    if (!sample->pcm && !ReadPcm(search.output, instrument.Get(), layer, sample)) return nullptr;
    Synth_CheckLoop(sample);
    if (sample->fixed_note && !(sample->flags & kLooping)) {
      Synth_PreResample(search.output, instrument.Get(), sample);
    }
  }
  return instrument.Take();
}

// ---- Presets ----

static bool IsPreset(int index, int bank, int number) {
  return Word(kPresets, index, 22) == bank && Word(kPresets, index, 20) == number;
}

bool Synth_SoundFontHasBank(Synth_BankKind kind, int bank) {
  // Leaves out the end mark.
  for (int i = 0; i < font->file.tables[kPresets].count - 1; ++i) {
    const int its_bank = Word(kPresets, i, 22), number = Word(kPresets, i, 20);
    // Drum sets all lie in bank 128, with the set as preset number: set 8 is bank 128, preset 8.
    if (number > 127 || (kind == kDrumSet ? its_bank != 128 || number != bank : its_bank != bank)) continue;
    // Without a key, so a set counts even when single drums of it are excluded.
    if (FindOrder(its_bank, number, -1) != Synth_FontRule::kExclude) return true;
  }
  return false;
}

Synth_Instrument *Synth_LoadSoundFontInstrument(Synth_Output *output, bool first, Synth_BankKind kind, int bank,
                                                int number) {
  const int file_bank = kind == kDrumSet ? 128 : bank, preset = kind == kDrumSet ? bank : number;
  Search search = {output, kind == kDrumSet ? number : -1, {}, 1 << 16};
  const int order = Synth_HasSoundFont() ? FindOrder(file_bank, preset, search.key) : Synth_FontRule::kExclude;
  // Order 0 answers only when first is true, a higher one only when it is false, so a caller can
  // ask before and after the patches and gets the instrument once.
  if (order == Synth_FontRule::kExclude || first != !order) return nullptr;
  // Goes on after a match: presets with the same numbers are layered together.
  for (int i = 0; i < font->file.tables[kPresets].count - 1; ++i) {
    if (IsPreset(i, file_bank, preset)) SearchPreset(&search, i);
  }
  output->out_of_memory |= search.layers.Failed();
  // Finding nothing is no error; null then looks the same as a failure, but out_of_memory stays as
  // it was.
  return search.layers.Empty() || search.layers.Failed() ? nullptr : Build(search);
}
