// The encodings of WAVE files: PCM, float, A-law, mu-law, and the ADPCMs of Microsoft and IMA. One thread.
#include <algorithm>
#include <array>
#include <cstring>

#include "base/bytes.h"
#include "base/errors.h"
#include "wav_p.h"

namespace {

bool LimitByFact(WaveFile *file) {
  if (file->fact_status != kFactInUse) return true;
  if (file->fact_policy == kStrictFact && file->fact_frames > file->frames)
    return VYR_SetError("Invalid number of sample frames in WAVE fact chunk (too many)");
  file->frames = std::min<int64_t>(file->frames, file->fact_frames);
  return true;
}

// Makes the data as large as all frames with sample_size bytes a sample.
bool ResizeData(WaveFile *file, int sample_size) {
  uint64_t size = uint64_t(file->frames) * file->channels * sample_size;
  if (size > UINT32_MAX || size > SIZE_MAX) return VYR_SetError("WAVE file too big");
  void *resized = VYR_ReallocateMemory(file->data.Get(), size);
  if (!resized) return false;
  file->data.Take();
  file->data.Reset(static_cast<uint8_t *>(resized));
  file->size = uint32_t(size);
  return true;
}

// ---- PCM and floats ----

bool CheckBlocksOfFrames(const WaveFile *file) {
  return file->channels * file->bits % (file->block_align * 8) == 0 || VYR_SetError("Unsupported block alignment");
}

bool CheckPCM(WaveFile *file) {
  if (file->bits % 8 || file->bits > 32) return VYR_SetError("%u-bit PCM format not supported", file->bits);
  return CheckBlocksOfFrames(file);
}

bool CheckFloat(WaveFile *file) {
  if (file->bits != 32) return VYR_SetError("%u-bit IEEE floating-point format not supported", file->bits);
  return CheckBlocksOfFrames(file);
}

bool CountFrames(WaveFile *file, uint32_t size) {
  const uint32_t frame_size = file->channels * file->bits / 8;
  if (file->Strict() && size % frame_size) return VYR_SetError("Truncated data chunk in WAVE file");
  file->frames = size / frame_size;
  return LimitByFact(file);
}

bool DecodePCM(WaveFile *file) {
  if (file->bits != 24) {
    file->size = uint32_t(file->frames * file->channels * (file->bits / 8));
    return true;
  }
  if (!ResizeData(file, 4)) return false;
  uint8_t *data = file->data.Get();
  for (size_t i = file->size / 4; i-- > 0;) {
    const uint8_t low = data[3 * i], middle = data[3 * i + 1], high = data[3 * i + 2];
    WriteU32LE(data + 4 * i, uint32_t(high) << 24 | uint32_t(middle) << 16 | uint32_t(low) << 8);
  }
  return true;
}

VYR_AudioFormat PCMFormat(const WaveFile &file) {
  return file.bits == 8 ? VYR_AUDIO_U8 : file.bits == 16 ? VYR_AUDIO_S16LE : VYR_AUDIO_S32LE;
}
VYR_AudioFormat FloatFormat(const WaveFile &) { return VYR_AUDIO_F32LE; }
VYR_AudioFormat ShortFormat(const WaveFile &) { return VYR_AUDIO_S16; }

// ---- A-law and mu-law ----

bool CheckCompanded(WaveFile *file) {
  if (file->bits != 8) return VYR_SetError("Invalid companded bits per sample of %u", file->bits);
  return file->block_align == file->channels || VYR_SetError("Unsupported block alignment");
}

constexpr int16_t ExpandALaw(uint8_t byte) {
  const int exponent = ((byte ^ 0x55) & 0x7F) >> 4, mantissa = (byte ^ 0x55) & 0x0F;
  int value = mantissa * 16 + 8;
  if (exponent) value = (value + 0x100) << (exponent - 1);
  return int16_t(byte & 0x80 ? value : -value);
}

constexpr int16_t ExpandMuLaw(uint8_t byte) {
  const int code = ~byte, exponent = code >> 4 & 7, mantissa = code & 0x0F;
  const int value = ((mantissa << 3) + 0x84) << exponent;
  return int16_t(code & 0x80 ? 0x84 - value : value - 0x84);
}

using Expansion = std::array<int16_t, 256>;
constexpr Expansion MakeExpansion(int16_t (*expand)(uint8_t)) {
  Expansion table = {};
  for (int i = 0; i < 256; ++i) table[i] = expand(uint8_t(i));
  return table;
}
constexpr Expansion kALaw = MakeExpansion(ExpandALaw), kMuLaw = MakeExpansion(ExpandMuLaw);

template <const Expansion &table>
bool DecodeCompanded(WaveFile *file) {
  if (!ResizeData(file, 2)) return false;
  uint8_t *data = file->data.Get();
  for (size_t i = file->size / 2; i-- > 0;) StoreWord(data + 2 * i, table[data[i]]);
  return true;
}

// ---- ADPCM: blocks that begin with the state of each channel ----

constexpr int16_t Clip(int64_t sample) { return int16_t(std::clamp<int64_t>(sample, INT16_MIN, INT16_MAX)); }

// Whole blocks, and with kDropFrame what the rest of the last one holds.
bool CountBlocks(WaveFile *file, uint32_t size, uint32_t header_size, int64_t (*frames_in)(const WaveFile &, uint32_t),
                 const char *truncated) {
  const uint32_t rest = size % file->block_align;
  if (file->Strict() && (size < header_size || rest)) return VYR_SetError("%s", truncated);
  file->frames = int64_t(size / file->block_align) * file->samples_per_block;
  if (file->truncation == kDropFrame)
    file->frames += std::min<int64_t>(frames_in(*file, rest), file->samples_per_block);
  return LimitByFact(file);
}

// Calls decode(out, block, count) for each block, with the number of frames wanted from it.
template <class Decode>
bool DecodeBlocks(WaveFile *file, Decode decode) {
  OwnedMemory<uint8_t> encoded = static_cast<OwnedMemory<uint8_t> &&>(file->data);
  if (!ResizeData(file, 2)) return false;
  auto *out = reinterpret_cast<int16_t *>(file->data.Get());
  const uint8_t *block = encoded.Get();
  for (int64_t left = file->frames, count; left > 0; left -= count, block += file->block_align) {
    count = std::min<int64_t>(left, file->samples_per_block);
    if (!decode(out, block, int(count))) return false;
    out += count * file->channels;
  }
  return true;
}

// ---- Microsoft ADPCM ----

constexpr int kPresets[14] = {256, 0, 512, -256, 0, 0, 192, 64, 240, 0, 460, -208, 392, -232};
constexpr int kMSCoefficients = 22;  // where they lie in the format

int16_t MSCoefficient(const WaveFile &file, int index) {
  return int16_t(ReadU16LE(file.format + kMSCoefficients + 2 * index));
}
uint32_t MSCoefficientSets(const WaveFile &file) { return std::min<uint32_t>(ReadU16LE(file.format + 20), 256); }

int64_t MSFramesIn(const WaveFile &file, uint32_t size) {
  const uint32_t header = 7 * file.channels;
  return size < header ? 0 : (size - header) * 2 / file.channels + 2;
}

bool CheckMS(WaveFile *file) {
  if (file->channels > 2) return VYR_SetError("Invalid number of channels");
  if (file->bits != 4) return VYR_SetError("Invalid MS ADPCM bits per sample of %u", file->bits);
  if (file->block_align < 7 * file->channels) return VYR_SetError("Invalid MS ADPCM block size (nBlockAlign)");
  if (file->tag == 0xFFFE) return VYR_SetError("MS ADPCM with the extensible header is not supported");
  if (file->format_size < kMSCoefficients) return VYR_SetError("Could not read MS ADPCM format header");
  file->samples_per_block = ReadU16LE(file->format + 18);

  const uint32_t sets = MSCoefficientSets(*file);
  if (file->format_size < kMSCoefficients + 4 * sets)
    return VYR_SetError("Could not read custom coefficients in MS ADPCM format header");
  if (file->extension_size < 4 * sets + 4) return VYR_SetError("Invalid MS ADPCM format header (too small)");
  if (sets < 7) return VYR_SetError("Missing required coefficients in MS ADPCM format header");
  for (int i = 0; i < 14; ++i)
    if (MSCoefficient(*file, i) != kPresets[i])
      return VYR_SetError("Wrong preset coefficients in MS ADPCM format header");

  const int64_t most = MSFramesIn(*file, file->block_align);
  if (!file->samples_per_block) file->samples_per_block = int(most);
  return (file->samples_per_block > 1 && file->samples_per_block <= most) ||
         VYR_SetError("Invalid number of samples per MS ADPCM block (wSamplesPerBlock)");
}

bool CountMS(WaveFile *file, uint32_t size) {
  return CountBlocks(file, size, 7 * file->channels, MSFramesIn, "Truncated MS ADPCM block");
}

struct MSChannel {
  int c1, c2, delta;
  int16_t newer, older;

  int16_t Next(int nibble) {
    constexpr int kAdaptation[16] = {230, 230, 230, 230, 307, 409, 512, 614, 768, 614, 512, 409, 307, 230, 230, 230};
    const int64_t predicted = (int64_t(newer) * c1 + int64_t(older) * c2) / 256;
    const int16_t sample = Clip(predicted + (nibble < 8 ? nibble : nibble - 16) * int64_t(delta));
    delta = std::clamp(int(int64_t(delta) * kAdaptation[nibble] >> 8), 16, 65535);
    older = newer;
    return newer = sample;
  }
};

bool DecodeMS(WaveFile *file) {
  const int channels = file->channels;
  return DecodeBlocks(file, [&](int16_t *out, const uint8_t *block, int count) {
    MSChannel states[2] = {};
    for (int i = 0; i < channels; ++i) {
      const int set = block[i];
      if (uint32_t(set) >= MSCoefficientSets(*file))
        return VYR_SetError("Invalid MS ADPCM coefficient index in block header");
      auto word = [&](int index) { return ReadU16LE(block + channels + 2 * (index * channels + i)); };
      states[i] = {MSCoefficient(*file, 2 * set), MSCoefficient(*file, 2 * set + 1), word(0), int16_t(word(1)),
                   int16_t(word(2))};
      out[i] = states[i].older;
      if (count > 1) out[channels + i] = states[i].newer;
    }
    // The high half of each byte first; in stereo it is the left channel's.
    const uint8_t *data = block + 7 * channels;
    MSChannel first = states[0], second = states[1];
    out += 2 * channels;
    for (int samples = (count - 2) * channels; samples > 0; samples -= 2, ++data) {
      *out++ = first.Next(*data >> 4);
      if (samples > 1) *out++ = (channels == 2 ? second : first).Next(*data & 15);
    }
    return true;
  });
}

// ---- IMA ADPCM ----

constexpr int16_t kSteps[89] = {
    7,    8,     9,     10,    11,    12,    13,    14,    16,    17,    19,    21,    23,    25,   28,
    31,   34,    37,    41,    45,    50,    55,    60,    66,    73,    80,    88,    97,    107,  118,
    130,  143,   157,   173,   190,   209,   230,   253,   279,   307,   337,   371,   408,   449,  494,
    544,  598,   658,   724,   796,   876,   963,   1060,  1166,  1282,  1411,  1552,  1707,  1878, 2066,
    2272, 2499,  2749,  3024,  3327,  3660,  4026,  4428,  4871,  5358,  5894,  6484,  7132,  7845, 8630,
    9493, 10442, 11487, 12635, 13899, 15289, 16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767};

// Frames that all channels have: groups of 4 bytes for 8 samples take turns.
int64_t IMAFramesIn(const WaveFile &file, uint32_t size) {
  const uint32_t group = 4 * file.channels;  // also the header, whose last byte isn't used
  if (size + 1 < group) return 0;
  if (size < group) return 1;
  const uint32_t rest = size % group;
  return 1 + int64_t(size / group - 1) * 8 + (rest > group - 4 ? (rest - (group - 4)) * 2 : 0);
}

bool CheckIMA(WaveFile *file) {
  if (file->bits == 3) return VYR_SetError("3-bit IMA ADPCM currently not supported");
  if (file->bits != 4) return VYR_SetError("Invalid IMA ADPCM bits per sample of %u", file->bits);
  const int header = 4 * file->channels;
  if (file->block_align < header || file->block_align % 4)
    return VYR_SetError("Invalid IMA ADPCM block size (nBlockAlign)");
  if (file->tag != 0xFFFE && file->format_size >= 20 && file->extension_size >= 2)
    file->samples_per_block = ReadU16LE(file->format + 18);

  const int most = (file->block_align - header) * 2 / file->channels + 1;
  if (file->samples_per_block > most)
    return VYR_SetError("Invalid number of samples per IMA ADPCM block (wSamplesPerBlock)");
  if (!file->samples_per_block) file->samples_per_block = most;
  // A block that ends inside a group has no more than the last channel.
  file->samples_per_block = int(std::min<int64_t>(file->samples_per_block, IMAFramesIn(*file, file->block_align)));
  return true;
}

bool CountIMA(WaveFile *file, uint32_t size) {
  return CountBlocks(file, size, 4 * file->channels, IMAFramesIn, "Truncated IMA ADPCM block");
}

bool DecodeIMA(WaveFile *file) {
  constexpr int kIndexChanges[8] = {-1, -1, -1, -1, 2, 4, 6, 8};
  const int channels = file->channels;
  return DecodeBlocks(file, [&](int16_t *out, const uint8_t *block, int count) {
    for (int channel = 0; channel < channels; ++channel) {
      const uint8_t *data = block + 4 * channel;
      int sample = int16_t(ReadU16LE(data)), index = std::clamp<int>(int8_t(data[2]), 0, 88);
      int16_t *to = out + channel;
      *to = int16_t(sample);
      for (int i = 0; i < count - 1; ++i) {
        if (i % 8 == 0) data += 4 * channels;
        const int nibble = data[i % 8 / 2] >> (i % 2 * 4) & 15, step = kSteps[index];
        index = std::clamp(index + kIndexChanges[nibble & 7], 0, 88);
        int change = step >> 3;
        if (nibble & 4) change += step;
        if (nibble & 2) change += step >> 1;
        if (nibble & 1) change += step >> 2;
        sample = Clip(nibble & 8 ? sample - change : sample + change);
        *(to += channels) = int16_t(sample);
      }
    }
    return true;
  });
}

constexpr WaveEncoding kEncodings[] = {
    {0x01, CheckPCM, CountFrames, DecodePCM, PCMFormat},
    {0x02, CheckMS, CountMS, DecodeMS, ShortFormat},
    {0x03, CheckFloat, CountFrames, DecodePCM, FloatFormat},
    {0x06, CheckCompanded, CountFrames, DecodeCompanded<kALaw>, ShortFormat},
    {0x07, CheckCompanded, CountFrames, DecodeCompanded<kMuLaw>, ShortFormat},
    {0x11, CheckIMA, CountIMA, DecodeIMA, ShortFormat},
};

}  // namespace

const WaveEncoding *FindWaveEncoding(uint32_t tag) {
  for (const WaveEncoding &encoding : kEncodings)
    if (encoding.tag == tag) return &encoding;
  return nullptr;
}
