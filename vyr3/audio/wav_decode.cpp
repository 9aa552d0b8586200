// The encodings of WAVE files: PCM, float, A-law, mu-law, and the ADPCMs of Microsoft and IMA. One thread.
#include <algorithm>
#include <cstring>

#include "base/bytes.h"
#include "base/errors.h"
#include "base/sample_codes.h"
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

template <const ByteExpansion &table>
bool DecodeCompanded(WaveFile *file) {
  if (!ResizeData(file, 2)) return false;
  uint8_t *data = file->data.Get();
  for (size_t i = file->size / 2; i-- > 0;) StoreWord(data + 2 * i, table[data[i]]);
  return true;
}

// ---- ADPCM: blocks that begin with the state of each channel ----

// Whole blocks, and with kDropFrame what the rest of the last one holds.
bool CountBlocks(WaveFile *file, uint32_t size, uint32_t header_size, int64_t (*frames_in)(int, uint32_t),
                 const char *truncated) {
  const uint32_t rest = size % file->block_align;
  if (file->Strict() && (size < header_size || rest)) return VYR_SetError("%s", truncated);
  file->frames = int64_t(size / file->block_align) * file->samples_per_block;
  if (file->truncation == kDropFrame)
    file->frames += std::min<int64_t>(frames_in(file->channels, rest), file->samples_per_block);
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

constexpr int kMSCoefficients = 22;  // where they lie in the format

MSCoefficients CoefficientsOf(const WaveFile &file) {
  return {file.format + kMSCoefficients, std::min<int>(ReadU16LE(file.format + 20), 256)};
}

bool CheckMS(WaveFile *file) {
  if (file->channels > 2) return VYR_SetError("Invalid number of channels");
  if (file->bits != 4) return VYR_SetError("Invalid MS ADPCM bits per sample of %u", file->bits);
  if (file->block_align < 7 * file->channels) return VYR_SetError("Invalid MS ADPCM block size (nBlockAlign)");
  if (file->tag == 0xFFFE) return VYR_SetError("MS ADPCM with the extensible header is not supported");
  if (file->format_size < kMSCoefficients) return VYR_SetError("Could not read MS ADPCM format header");
  file->samples_per_block = ReadU16LE(file->format + 18);

  const MSCoefficients coefficients = CoefficientsOf(*file);
  const uint32_t sets = uint32_t(coefficients.sets);
  if (file->format_size < kMSCoefficients + 4 * sets)
    return VYR_SetError("Could not read custom coefficients in MS ADPCM format header");
  if (file->extension_size < 4 * sets + 4) return VYR_SetError("Invalid MS ADPCM format header (too small)");
  if (sets < 7) return VYR_SetError("Missing required coefficients in MS ADPCM format header");
  if (!coefficients.HavePresets()) return VYR_SetError("Wrong preset coefficients in MS ADPCM format header");

  const int64_t most = MSFramesIn(file->channels, file->block_align);
  if (!file->samples_per_block) file->samples_per_block = int(most);
  return (file->samples_per_block > 1 && file->samples_per_block <= most) ||
         VYR_SetError("Invalid number of samples per MS ADPCM block (wSamplesPerBlock)");
}

bool CountMS(WaveFile *file, uint32_t size) {
  return CountBlocks(file, size, 7 * file->channels, MSFramesIn, "Truncated MS ADPCM block");
}

bool DecodeMS(WaveFile *file) {
  return DecodeBlocks(file, [&](int16_t *out, const uint8_t *block, int count) {
    return DecodeMSBlock(out, block, count, file->channels, CoefficientsOf(*file)) ||
           VYR_SetError("Invalid MS ADPCM coefficient index in block header");
  });
}

// ---- IMA ADPCM ----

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
  file->samples_per_block =
      int(std::min<int64_t>(file->samples_per_block, IMAFramesIn(file->channels, file->block_align)));
  return true;
}

bool CountIMA(WaveFile *file, uint32_t size) {
  return CountBlocks(file, size, 4 * file->channels, IMAFramesIn, "Truncated IMA ADPCM block");
}

bool DecodeIMA(WaveFile *file) {
  return DecodeBlocks(file, [&](int16_t *out, const uint8_t *block, int count) {
    return DecodeIMABlock(out, block, count, file->channels), true;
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
