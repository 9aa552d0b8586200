// The tables of a SoundFont file, as they lie in it. One thread at a time.
#pragma once
#include <vyr3/iostream.h>

#include <cstdint>

enum Synth_FontTable { kPresets, kPresetBags, kPresetGens, kInstruments, kInstrumentBags, kInstrumentGens, kSamples };
constexpr int kFontTables = 7;

struct Synth_FontFile {
  VYR_IOStream *stream;
  int version;         // 1 or 2
  int64_t data_place;  // of the recordings
  uint32_t data_size;  // in bytes
  struct {
    uint8_t *records;
    int count;  // the last one only ends the one before it
  } tables[kFontTables];
};

const uint8_t *Synth_FontRecord(const Synth_FontFile &font, Synth_FontTable table, int index);

// Takes the stream. False when it's no SoundFont or a damaged one; nothing stays open then.
bool Synth_OpenFontFile(VYR_IOStream *stream, Synth_FontFile *font);
void Synth_CloseFontFile(Synth_FontFile *font);
