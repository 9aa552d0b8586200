// Tiny instruments and songs, made byte by byte.
#pragma once
#include <cmath>
#include <vector>

#include "sound_files.h"

// ---- Songs: 480 ticks a quarter note, 960 a second unless a tempo says otherwise ----

inline Bytes Delta(uint32_t ticks) {
  Bytes bytes(1, char(ticks & 127));
  while (ticks >>= 7) bytes = char(128 | (ticks & 127)) + bytes;
  return bytes;
}
inline Bytes On(uint32_t ticks, int channel, int note, int velocity = 100) {
  return Delta(ticks) + BE(0x90 | channel, 1) + BE(note, 1) + BE(velocity, 1);
}
inline Bytes Off(uint32_t ticks, int channel, int note) { return On(ticks, channel, note, 0); }
inline Bytes Controller(uint32_t ticks, int channel, int number, int value) {
  return Delta(ticks) + BE(0xB0 | channel, 1) + BE(number, 1) + BE(value, 1);
}
inline Bytes Program(uint32_t ticks, int channel, int number) {
  return Delta(ticks) + BE(0xC0 | channel, 1) + BE(number, 1);
}
inline Bytes Wheel(uint32_t ticks, int channel, int value) {
  return Delta(ticks) + BE(0xE0 | channel, 1) + BE(value & 127, 1) + BE(value >> 7, 1);
}
inline Bytes Tempo(uint32_t ticks, int microseconds) { return Delta(ticks) + "\xFF\x51\x03" + BE(microseconds, 3); }

inline Bytes Midi(const std::vector<Bytes> &tracks, int division = 480, int format = 1) {
  Bytes file = "MThd" + BE(6, 4) + BE(format, 2) + BE(tracks.size(), 2) + BE(division, 2);
  for (const Bytes &track : tracks) {
    const Bytes data = track + Bytes("\0\xFF\x2F\0", 4);
    file += "MTrk" + BE(data.size(), 4) + data;
  }
  return file;
}

// ---- Recordings ----

// So many waves of 100 samples each: 440 Hz at a rate of 44000.
inline std::vector<int16_t> Sine(int waves, int level = 30000) {
  std::vector<int16_t> pcm;
  for (int i = 0; i < waves * 100; ++i) pcm.push_back(int16_t(std::lround(level * std::sin(i * M_PI / 50))));
  return pcm;
}
inline Bytes Pcm(const std::vector<int16_t> &pcm) {
  Bytes bytes;
  for (int16_t sample : pcm) bytes += LE(uint16_t(sample), 2);
  return bytes;
}

// ---- Patches ----

struct PatchSample {
  Bytes data = Pcm(Sine(4));
  int modes = 0x25;                       // 16 bits, looping, sustained
  uint32_t loop_from = 0, loop_to = 800;  // in bytes
  uint32_t root = 440000;                 // 1/1000 Hz
  uint32_t low = 0, high = 20000000;
  Bytes envelope = Bytes("??????", 6) + Zeros(6);
  Bytes waves = Zeros(6);  // tremolo and vibrato: sweep, rate, depth
};
inline Bytes Patch(const std::vector<PatchSample> &samples) {
  Bytes file = Field(Bytes("GF1PATCH110\0ID#000002\0", 22), 82) + BE(1, 1);
  file = Field(Field(file, 151) + BE(1, 1), 198) + BE(samples.size(), 1);
  file = Field(file, 239);
  for (const PatchSample &sample : samples) {
    file += Zeros(8) + LE(sample.data.size(), 4) + LE(sample.loop_from, 4) + LE(sample.loop_to, 4) + LE(44000, 2) +
            LE(sample.low, 4) + LE(sample.high, 4) + LE(sample.root, 4) + Zeros(2) + BE(7, 1) + sample.envelope +
            sample.waves + BE(sample.modes, 1) + Zeros(40) + sample.data;
  }
  return file;
}

// ---- SoundFonts ----

using Generators = std::vector<std::pair<int, int>>;
struct FontPreset {
  int bank, number;
  Generators common;              // for the whole preset
  std::vector<Generators> zones;  // of its instrument; each ends with generator 53, the recording
};
// All recordings are at 44000 Hz, for key 69, and loop from their first to their last sample.
inline Bytes SoundFont(const std::vector<FontPreset> &presets, const std::vector<std::vector<int16_t>> &recordings) {
  Bytes data, phdr, pbag, pgen, inst, ibag, igen, shdr;
  int pbags = 0, pgens = 0, ibags = 0, igens = 0, number = 0;
  const auto add = [](Bytes *to, int *count, const Generators &generators) {
    for (auto [generator, amount] : generators) *to += LE(generator, 2) + LE(uint16_t(amount), 2), ++*count;
  };
  for (const FontPreset &preset : presets) {
    phdr += Field("preset", 20) + LE(preset.number, 2) + LE(preset.bank, 2) + LE(pbags++, 2) + Zeros(12);
    inst += Field("instrument", 20) + LE(ibags, 2);
    pbag += LE(pgens, 4);
    add(&pgen, &pgens, preset.common);
    add(&pgen, &pgens, {{41, number++}});
    for (const Generators &zone : preset.zones) {
      ibag += LE(igens, 4);
      add(&igen, &igens, zone);
      ++ibags;
    }
  }
  for (const auto &pcm : recordings) {
    const size_t start = data.size() / 2, end = start + pcm.size();
    shdr += Field("recording", 20) + LE(start, 4) + LE(end, 4) + LE(start, 4) + LE(end, 4) + LE(44000, 4) + LE(69, 2) +
            LE(0, 2) + LE(1, 2);
    data += Pcm(pcm) + Zeros(92);
  }
  phdr += Field("EOP", 24) + LE(pbags, 2) + Zeros(12);
  inst += Field("EOI", 20) + LE(ibags, 2);
  const Bytes tables = ChunkLE("phdr", phdr) + ChunkLE("pbag", pbag + LE(pgens, 4)) + ChunkLE("pmod", Zeros(10)) +
                       ChunkLE("pgen", pgen + Zeros(4)) + ChunkLE("inst", inst) + ChunkLE("ibag", ibag + LE(igens, 4)) +
                       ChunkLE("imod", Zeros(10)) + ChunkLE("igen", igen + Zeros(4)) +
                       ChunkLE("shdr", shdr + Field("EOS", 46));
  return ChunkLE("RIFF", "sfbk" + ChunkLE("LIST", "INFO" + ChunkLE("ifil", LE(2, 2) + LE(1, 2))) +
                             ChunkLE("LIST", "sdta" + ChunkLE("smpl", data)) + ChunkLE("LIST", "pdta" + tables));
}
