// GUS patches: one instrument a file, with a recording for each range of notes.
#include <vyr3/format.h>
#include <vyr3/iostream.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "base/numbers.h"
#include "base/owner.h"
#include "base/reader.h"
#include "instrument.h"

namespace {
// Loads a GUS patch into an instrument. Synth_LoadPatch checks the file's header, then ReadSample
// takes the samples one after another from a shared reader, so each must consume exactly its own
// header and recording. The sample's header becomes control steps for the song's rate, and its
// flags are settled with the wishes of the bank entry. Then the recording is read, turned round if
// it runs backwards, and given its loop. One bad sample fails the whole patch, and the Owner frees
// what was loaded.
constexpr size_t kFileHeader = 239, kSampleHeader = 96;

struct Patch {
  BlockReader *reader;
  int64_t size;  // of the file
  const Synth_BankEntry *entry;
  Synth_Output *output;
  Synth_Instrument *instrument;
};
}  // namespace

// Tries the name as given, then with .pat added. A name too long for that gives null rather than a
// cut one.
static VYR_IOStream *Open(const char *name) {
  char with_ending[1024];
  if (VYR_IOStream *stream = Synth_OpenFile(name)) return stream;
  if (VYR_FormatString(with_ending, sizeof with_ending, "%s.pat", name) >= int(sizeof with_ending)) return nullptr;
  return Synth_OpenFile(with_ending);
}

static bool IsPatch(const uint8_t *header) {
  return (!memcmp(header, "GF1PATCH110\0ID#000002\0", 22) || !memcmp(header, "GF1PATCH100\0ID#000002\0", 22)) &&
         header[82] <= 1 && header[151] <= 1 && header[198];
}

// ---- What the header of a sample says ----

static void ReadTremolo(const uint8_t *sweep_rate_depth, const Synth_Output &output, Synth_Sample *sample) {
  const int sweep = sweep_rate_depth[0], rate = sweep_rate_depth[1], depth = sweep_rate_depth[2];
  if (!rate || !depth) return;
  // Sweep and rate count in 1/38: a sweep of 38 takes a second. At 44100 Hz with 44 frames a
  // period that is 44 * 2^16 / 44100, or 65 in each period.
  if (sweep) sample->trem_sweep = int((int64_t(output.control_ratio) * 38 << 16) / (int64_t(output.rate) * sweep));
  sample->trem_step = int((int64_t(rate) * output.control_ratio << 15) / (int64_t(output.rate) * 38));
  sample->trem_depth = depth;
}

static void ReadVibrato(const uint8_t *sweep_rate_depth, const Synth_Output &output, Synth_Sample *sample) {
  const int sweep = sweep_rate_depth[0], rate = sweep_rate_depth[1], depth = sweep_rate_depth[2];
  if (!rate || !depth) return;
  // A rate of 38 is one wave a second: 44100 * 38 / (38 * 64) gives 689 frames. It is kept at 1 or
  // more for low song rates. The sweep below counts in these steps, so the period has to come
  // first.
  sample->vib_period = int(std::max<int64_t>(int64_t(output.rate) * 38 / (rate * 64), 1));
  if (sweep) sample->vib_sweep = int((int64_t(sample->vib_period) * 38 << 16) / (int64_t(output.rate) * sweep));
  sample->vib_depth = depth;
}

static void ReadEnvelope(const uint8_t *rates, const uint8_t *levels, const Synth_Output &output,
                         Synth_Sample *sample) {
  for (int i = 0; i < 6; ++i) {
    // The low six bits are the rate, and the top two scale it down by 8 a time: 0x3F gives 63 <<
    // 9, 0xFF just 63.
    const int64_t rate = int64_t(rates[i] & 63) << 3 * (3 - (rates[i] >> 6));
    sample->env_rates[i] = Synth_LimitEnvelope((rate * 44100 * output.control_ratio << 10) / output.rate);
    sample->env_levels[i] = levels[i] << 22;
  }
}

// Patches mark envelopes that are none in several ways.
static bool HasRealEnvelope(const uint8_t *rates, const uint8_t *levels, int flags) {
  return memcmp(rates, "??????", 6) && levels[5] < 100 && flags & kSustain;
}

// For strip_envelope, 1 drops the envelope, 0 keeps the file's word, and other values let the
// recording decide: without a loop it loses envelope and sustain, with one the envelope has to
// pass HasRealEnvelope. That test reads kSustain, so looping samples get it before.
static uint8_t ChooseFlags(const uint8_t *header, const Synth_BankEntry &entry) {
  int flags = header[55];
  if (flags & kLooping) flags |= kSustain;
  if (entry.strip_loop == 1) flags &= ~(kLooping | kPingPong | kReverse | kSustain);
  if (entry.strip_envelope == 1) return uint8_t(flags & ~kEnvelope);
  if (!entry.strip_envelope) return uint8_t(flags);
  if (!(flags & (kLooping | kPingPong | kReverse))) return uint8_t(flags & ~(kSustain | kEnvelope));
  if (!HasRealEnvelope(header + 37, header + 43, flags)) flags &= ~kEnvelope;
  return uint8_t(flags);
}

// ---- The recording ----

static bool ReadPcm(Patch *patch, size_t bytes, Synth_Sample *sample) {
  const bool wide = sample->flags & k16Bit;
  const size_t frames = wide ? bytes / 2 : bytes;
  int16_t *pcm = sample->pcm = Synth_AllocatePcm(patch->output, patch->instrument, frames);
  if (!pcm) return false;
  // Bytes are read into the upper half of their new place, and spread from there.
  auto *raw = reinterpret_cast<uint8_t *>(pcm) + (wide ? 0 : frames);
  if (patch->reader->Read(raw, wide ? frames * 2 : frames) < (wide ? frames * 2 : frames)) return false;
  // Passes over an odd byte behind a 16-bit recording, so that the next header is read from its
  // start.
  patch->reader->Skip(bytes - (wide ? frames * 2 : frames));
  const int flip = sample->flags & kUnsigned ? 0x8000 : 0;
  // Going upwards makes this work in place: for 4 frames the bytes lie at 4 to 7, and the last
  // step reads byte 7 before it writes 6 and 7. The flip moves the middle of unsigned values,
  // 0x8000, to 0.
  for (size_t i = 0; i < frames; ++i) pcm[i] = int16_t((wide ? ReadU16LE(raw + i * 2) : raw[i] << 8) ^ flip);
  sample->length = int64_t(frames) << kFraction;
  return true;
}

// The loop is mirrored with the frames: in 100 frames, 20 to 60 becomes 40 to 80. From then on the
// sample plays forwards.
static void Reverse(Synth_Sample *sample) {
  std::reverse(sample->pcm, sample->pcm + (sample->length >> kFraction));
  const int64_t from = sample->length - sample->loop_to;
  sample->loop_to = sample->length - sample->loop_from;
  sample->loop_from = from;
  sample->flags = uint8_t((sample->flags & ~kReverse) | kLooping);
}

// A peak of 16384 gives 2. Silence gives 1, as there is no peak to divide by.
static float LoudestGain(const Synth_Sample &sample) {
  int most = 0;
  for (int64_t i = 0; i < sample.length >> kFraction; ++i) {
    if (sample.pcm[i] > INT16_MIN) most = std::max(most, std::abs(sample.pcm[i]));
  }
  return most ? 32768.0f / float(most) : 1;
}

static bool ReadSample(Patch *patch, Synth_Sample *sample) {
  uint8_t header[kSampleHeader];
  const Synth_BankEntry &entry = *patch->entry;
  if (patch->reader->Read(header, sizeof header) < sizeof header) return false;
  const uint32_t bytes = ReadU32LE(header + 8);
  // Stops a damaged size before memory is asked for. A negative file size means that there is
  // nothing to compare with.
  if (patch->size >= 0 && bytes > patch->size) return false;
  sample->rate = ReadU16LE(header + 20);
  sample->key_low = SaturateToInt<int>(double(ReadU32LE(header + 22)));
  sample->key_high = SaturateToInt<int>(double(ReadU32LE(header + 26)));
  sample->key_root = SaturateToInt<int>(double(ReadU32LE(header + 30)));
  if (!sample->rate || !sample->key_root) return false;
  sample->loudest = 127;
  sample->pan = int8_t((entry.pan < 0 ? header[36] * 8 + 4 : entry.pan) & 127);
  sample->fixed_note = int8_t(std::max(entry.note, 0));
  ReadTremolo(header + 49, *patch->output, sample);
  ReadVibrato(header + 52, *patch->output, sample);
  ReadEnvelope(header + 37, header + 43, *patch->output, sample);
  sample->flags = ChooseFlags(header, entry);
  if (!ReadPcm(patch, bytes, sample)) return false;
  const int frame = sample->flags & k16Bit ? 2 : 1, fractions = header[7];
  // Loop points are bytes plus sixteenths of a frame: at 16 bits, 200 and a low nibble of 8 give
  // 100.5 frames, which is 411648.
  sample->loop_from = (int64_t(ReadU32LE(header + 12) / frame) << kFraction) + ((fractions & 15) << 8);
  sample->loop_to = (int64_t(ReadU32LE(header + 16) / frame) << kFraction) + (fractions >> 4 << 8);
  if (sample->flags & kReverse) Reverse(sample);
  sample->gain = entry.amp < 0 ? LoudestGain(*sample) : float(entry.amp) / 100;
  if (entry.strip_tail == 1 && sample->loop_to) sample->length = std::min(sample->loop_to, sample->length);
  // An empty recording still gets one frame. The loop is checked after this, against the final
  // length.
  sample->length = std::max<int64_t>(sample->length, 1 << kFraction);
  Synth_CheckLoop(sample);
  if (sample->fixed_note && !(sample->flags & kLooping)) Synth_PreResample(patch->output, patch->instrument, sample);
  return true;
}

Synth_Instrument *Synth_LoadPatch(Synth_Output *output, const Synth_BankEntry &entry) {
  Owner<VYR_IOStream, VYR_CloseIO> stream(Open(entry.name));
  if (!stream) return nullptr;
  BlockReader reader(stream.Get());
  uint8_t header[kFileHeader];
  if (reader.Read(header, sizeof header) < sizeof header || !IsPatch(header)) return nullptr;
  Owner<Synth_Instrument, Synth_FreeInstrument> instrument(Synth_CreateInstrument(output, header[198]));
  if (!instrument) return nullptr;
  Patch patch = {&reader, VYR_GetIOSize(stream.Get()), &entry, output, instrument.Get()};
  for (int i = 0; i < instrument->samples; ++i) {
    if (!ReadSample(&patch, &instrument->sample[i])) return nullptr;
  }
  return instrument.Take();
}
