// Finds the tables in a SoundFont, of version 1 or 2, and makes sure that their numbers can be trusted.
#include "soundfont_file.h"

#include <vyr3/memory.h>

#include <cstring>

#include "base/reader.h"

namespace {
struct TableKind {
  char id[5];
  uint8_t size[2];  // of a record, in versions 1 and 2
};
constexpr TableKind kKinds[kFontTables] = {{"phdr", {38, 38}}, {"pbag", {4, 4}}, {"pgen", {4, 4}},  {"inst", {22, 22}},
                                           {"ibag", {4, 4}},   {"igen", {4, 4}}, {"shdr", {16, 46}}};

struct Chunk {
  char id[4];
  int64_t place, end;  // of its data
  bool Is(const char *name) const { return !memcmp(id, name, 4); }
};
}  // namespace

static int RecordSize(const Synth_FontFile &font, int table) { return kKinds[table].size[font.version - 1]; }

const uint8_t *Synth_FontRecord(const Synth_FontFile &font, Synth_FontTable table, int index) {
  return font.tables[table].records + size_t(index) * RecordSize(font, table);
}

// The chunk at that place, within what surrounds it.
static bool ReadChunk(BlockReader *reader, int64_t place, int64_t end, Chunk *chunk) {
  if (end - place < 8 || !reader->MoveTo(place) || reader->Read(chunk->id, 4) < 4) return false;
  chunk->place = place + 8;
  const uint32_t size = reader->Get32LE();
  chunk->end = chunk->place + size;
  return !reader->Failed() && size <= end - chunk->place;
}

static bool ReadTable(BlockReader *reader, const Chunk &chunk, Synth_FontFile *font) {
  for (int i = 0; i < kFontTables; ++i) {
    auto &table = font->tables[i];
    if (!chunk.Is(kKinds[i].id) || table.records || !font->version) continue;
    const size_t size = size_t(chunk.end - chunk.place);
    table.records = static_cast<uint8_t *>(VYR_AllocateMemory(size + 1));
    table.count = int(size / RecordSize(*font, i));
    return table.records && reader->Read(table.records, size) == size;
  }
  return true;
}

static bool ReadPart(BlockReader *reader, const Chunk &chunk, Synth_FontFile *font) {
  if (chunk.Is("ifil")) {
    font->version = reader->Get16LE();
    return font->version == 1 || font->version == 2;
  }
  if (!chunk.Is("smpl")) return ReadTable(reader, chunk, font);
  font->data_place = chunk.place;
  font->data_size = uint32_t(chunk.end - chunk.place);
  return true;
}

static bool ReadList(BlockReader *reader, const Chunk &list, Synth_FontFile *font) {
  Chunk chunk;
  for (int64_t place = list.place + 4; list.end - place >= 8; place = chunk.end + (chunk.end & 1)) {
    if (!ReadChunk(reader, place, list.end, &chunk) || !ReadPart(reader, chunk, font)) return false;
  }
  return true;
}

// In each table, a record says where its part of the next table begins. All of them must go up, and stay inside.
static bool GoesUp(const Synth_FontFile &font, Synth_FontTable table, int offset, Synth_FontTable next) {
  int last = 0;
  for (int i = 0; i < font.tables[table].count; ++i) {
    const int first = ReadU16LE(Synth_FontRecord(font, table, i) + offset);
    if (first < last || first > font.tables[next].count) return false;
    last = first;
  }
  return true;
}

static bool IsWhole(const Synth_FontFile &font) {
  for (auto &table : font.tables) {
    if (!table.records) return false;
  }
  return GoesUp(font, kPresets, 24, kPresetBags) && GoesUp(font, kPresetBags, 0, kPresetGens) &&
         GoesUp(font, kInstruments, 20, kInstrumentBags) && GoesUp(font, kInstrumentBags, 0, kInstrumentGens);
}

static bool ReadFont(Synth_FontFile *font) {
  BlockReader reader(font->stream);
  const int64_t size = VYR_GetIOSize(font->stream);
  Chunk chunk;
  char kind[4];
  if (size < 32 || !ReadChunk(&reader, 0, size, &chunk) || !chunk.Is("RIFF") || chunk.end != size) return false;
  if (reader.Read(kind, 4) < 4 || memcmp(kind, "sfbk", 4)) return false;
  for (int64_t place = 12; size - place >= 8; place = chunk.end + (chunk.end & 1)) {
    if (!ReadChunk(&reader, place, size, &chunk)) return false;
    if (chunk.Is("LIST") && !ReadList(&reader, chunk, font)) return false;
  }
  return IsWhole(*font);
}

bool Synth_OpenFontFile(VYR_IOStream *stream, Synth_FontFile *font) {
  *font = {stream};
  if (stream && ReadFont(font)) return true;
  Synth_CloseFontFile(font);
  return false;
}

void Synth_CloseFontFile(Synth_FontFile *font) {
  if (font->stream) VYR_CloseIO(font->stream);
  for (auto &table : font->tables) VYR_FreeMemory(table.records);
  *font = {};
}
