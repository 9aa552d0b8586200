// Encoded samples, as WAVE and other files hold them: A-law, mu-law, and the ADPCMs of Microsoft and IMA. Any thread.
#pragma once
#include <algorithm>
#include <array>

#include "bytes.h"

// ---- A-law and mu-law: a table with the sample for each byte ----

using ByteExpansion = std::array<int16_t, 256>;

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

constexpr ByteExpansion MakeExpansion(int16_t (*expand)(uint8_t)) {
  ByteExpansion table = {};
  for (int i = 0; i < 256; ++i) table[i] = expand(uint8_t(i));
  return table;
}
inline constexpr ByteExpansion kALaw = MakeExpansion(ExpandALaw), kMuLaw = MakeExpansion(ExpandMuLaw);

// ---- ADPCM: blocks that begin with the state of each channel ----

constexpr int16_t ClipSample(int64_t sample) { return int16_t(std::clamp<int64_t>(sample, INT16_MIN, INT16_MAX)); }

// Pairs of coefficients, as the file's format holds them from byte 22 on. The first seven are always the same.
struct MSCoefficients {
  const uint8_t *bytes;
  int sets;

  int16_t operator[](int index) const { return int16_t(ReadU16LE(bytes + 2 * index)); }
  bool HavePresets() const {
    constexpr int kPresets[14] = {256, 0, 512, -256, 0, 0, 192, 64, 240, 0, 460, -208, 392, -232};
    int same = 0;
    while (same < 14 && (*this)[same] == kPresets[same]) ++same;
    return same == 14;
  }
};

struct MSChannel {
  int c1, c2, delta;
  int16_t newer, older;

  int16_t Next(int nibble) {
    constexpr int kAdaptation[16] = {230, 230, 230, 230, 307, 409, 512, 614, 768, 614, 512, 409, 307, 230, 230, 230};
    const int64_t predicted = (int64_t(newer) * c1 + int64_t(older) * c2) / 256;
    const int16_t sample = ClipSample(predicted + (nibble < 8 ? nibble : nibble - 16) * int64_t(delta));
    delta = std::clamp(int(int64_t(delta) * kAdaptation[nibble] >> 8), 16, 65535);
    older = newer;
    return newer = sample;
  }
};

// How many frames lie in so many bytes of a block.
constexpr int64_t MSFramesIn(int channels, uint32_t size) {
  const uint32_t header = 7 * uint32_t(channels);
  return size < header ? 0 : int64_t(size - header) * 2 / channels + 2;
}

// Decodes the first count frames, which the block must hold, of one or two channels. False when it asks for
// coefficients that there are not.
inline bool DecodeMSBlock(int16_t *out, const uint8_t *block, int count, int channels,
                          const MSCoefficients &coefficients) {
  MSChannel states[2] = {};
  for (int i = 0; i < channels; ++i) {
    const int set = block[i];
    if (set >= coefficients.sets) return false;
    auto word = [&](int index) { return ReadU16LE(block + channels + 2 * (index * channels + i)); };
    states[i] = {coefficients[2 * set], coefficients[2 * set + 1], word(0), int16_t(word(1)), int16_t(word(2))};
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
}

inline constexpr int16_t kIMASteps[89] = {
    7,    8,     9,     10,    11,    12,    13,    14,    16,    17,    19,    21,    23,    25,   28,
    31,   34,    37,    41,    45,    50,    55,    60,    66,    73,    80,    88,    97,    107,  118,
    130,  143,   157,   173,   190,   209,   230,   253,   279,   307,   337,   371,   408,   449,  494,
    544,  598,   658,   724,   796,   876,   963,   1060,  1166,  1282,  1411,  1552,  1707,  1878, 2066,
    2272, 2499,  2749,  3024,  3327,  3660,  4026,  4428,  4871,  5358,  5894,  6484,  7132,  7845, 8630,
    9493, 10442, 11487, 12635, 13899, 15289, 16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767};

// Frames that all channels have: groups of 4 bytes for 8 samples take turns.
constexpr int64_t IMAFramesIn(int channels, uint32_t size) {
  const uint32_t group = 4 * uint32_t(channels);  // also the header, whose last byte isn't used
  if (size + 1 < group) return 0;
  if (size < group) return 1;
  const uint32_t rest = size % group;
  return 1 + int64_t(size / group - 1) * 8 + (rest > group - 4 ? (rest - (group - 4)) * 2 : 0);
}

// Decodes the first count frames, which the block must hold.
inline void DecodeIMABlock(int16_t *out, const uint8_t *block, int count, int channels) {
  constexpr int kIndexChanges[8] = {-1, -1, -1, -1, 2, 4, 6, 8};
  for (int channel = 0; channel < channels; ++channel) {
    const uint8_t *data = block + 4 * channel;
    int sample = int16_t(ReadU16LE(data)), index = std::clamp<int>(int8_t(data[2]), 0, 88);
    int16_t *to = out + channel;
    *to = int16_t(sample);
    for (int i = 0; i < count - 1; ++i) {
      if (i % 8 == 0) data += 4 * channels;
      const int nibble = data[i % 8 / 2] >> (i % 2 * 4) & 15, step = kIMASteps[index];
      index = std::clamp(index + kIndexChanges[nibble & 7], 0, 88);
      int change = step >> 3;
      if (nibble & 4) change += step;
      if (nibble & 2) change += step >> 1;
      if (nibble & 1) change += step >> 2;
      sample = ClipSample(nibble & 8 ? sample - change : sample + change);
      *(to += channels) = int16_t(sample);
    }
  }
}
