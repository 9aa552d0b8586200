// AIFF and AIFF-C: chunks, of which one describes the samples, one holds them, and others tell about them.
#include <vyr3/format.h>

#include <algorithm>

#include "../metadata.h"
#include "base/bytes.h"
#include "base/owner.h"
#include "base/stream.h"
#include "samples.h"

namespace {

constexpr uint32_t Id(const char (&name)[5]) {
  return uint32_t(name[0]) << 24 | uint32_t(name[1]) << 16 | uint32_t(name[2]) << 8 | uint32_t(name[3]);
}
constexpr uint32_t kPlain = Id("AIFF");  // what stands for the compression of plain AIFF

struct AIFFFile {
  VYR_IOStream *io;
  VYR_PropertiesID props;
  MIX_Fields tag_fields;
  int64_t size, start;  // of the stream; of the samples, 0 without any
  uint32_t type, compression;
  bool has_common, has_version;
  int channels, bits, rate, notes;
  uint32_t frames;
};

const SampleKind *FindKind(int bits, uint32_t compression) {
  static constexpr SampleKind kS8 = PlainKind(VYR_AUDIO_S8), kU8 = PlainKind(VYR_AUDIO_U8),
                              kS16BE = PlainKind(VYR_AUDIO_S16BE), kS16LE = PlainKind(VYR_AUDIO_S16LE),
                              kS32BE = PlainKind(VYR_AUDIO_S32BE), kS32LE = PlainKind(VYR_AUDIO_S32LE),
                              kF32BE = PlainKind(VYR_AUDIO_F32BE);
  static constexpr struct {
    int bits;
    uint32_t compression;
    const SampleKind *kind;
  } kKinds[] = {{8, kPlain, &kS8},
                {8, Id("NONE"), &kS8},
                {8, Id("raw "), &kU8},
                {8, Id("sowt"), &kS8},
                {8, Id("alaw"), &kALawKind},
                {8, Id("ALAW"), &kALawKind},
                {8, Id("ulaw"), &kMuLawKind},
                {8, Id("ULAW"), &kMuLawKind},
                {16, kPlain, &kS16BE},
                {16, Id("NONE"), &kS16BE},
                {16, Id("sowt"), &kS16LE},
                {16, Id("alaw"), &kALawKind},  // some count the bits before they were packed
                {16, Id("ALAW"), &kALawKind},
                {16, Id("ulaw"), &kMuLawKind},
                {16, Id("ULAW"), &kMuLawKind},
                {24, kPlain, &kS24BEKind},
                {24, Id("NONE"), &kS24BEKind},
                {24, Id("sowt"), &kS24LEKind},
                {32, kPlain, &kS32BE},
                {32, Id("NONE"), &kS32BE},
                {32, Id("sowt"), &kS32LE},
                {32, Id("FL32"), &kF32BE},
                {32, Id("fl32"), &kF32BE},
                {64, kPlain, &kF64BEKind},
                {64, Id("fl64"), &kF64BEKind}};
  for (const auto &entry : kKinds)
    if (entry.bits == bits && entry.compression == compression) return entry.kind;
  return nullptr;
}

// A number of 80 bits, as far as it is a sensible rate.
int ReadRate(const uint8_t *bytes) {
  if (bytes[0] & 0x80) return 0;
  if (bytes[0] != 0x40) return bytes[0] < 0x40 ? 1 : 67108864;
  if (bytes[1] > 28) return 800000000;
  return int(ReadU32BE(bytes + 2) >> 1 >> (29 - bytes[1]));
}

bool ReadCommon(AIFFFile *file) {
  uint8_t common[18];
  if (ReadUpTo(file->io, common, sizeof common) < sizeof common) return false;
  file->channels = ReadU16BE(common);
  file->frames = ReadU32BE(common + 2);
  file->bits = ReadU16BE(common + 6);
  file->rate = ReadRate(common + 8);
  file->compression = kPlain;
  file->has_common = true;
  return file->type == kPlain || VYR_ReadU32BE(file->io, &file->compression);
}

bool ReadSoundHeader(AIFFFile *file) {
  uint32_t offset, block_size;
  if (!VYR_ReadU32BE(file->io, &offset) || !VYR_ReadU32BE(file->io, &block_size)) return false;
  file->start = VYR_TellIO(file->io) + offset;
  return true;
}

bool ReadText(AIFFFile *file, uint32_t id, uint32_t length) {
  length = std::min<uint32_t>(length, 1 << 20);  // nobody reads more
  OwnedMemory<char> text(static_cast<char *>(VYR_AllocateMemory(length + 1)));
  if (!text || ReadUpTo(file->io, text.Get(), length) < length) return false;
  text[length] = 0;
  char name[5] = {}, key[64];
  WriteU32BE(name, id);
  VYR_FormatString(key, sizeof key, "VYR_mixer.metadata.aiff.%s", name);
  if (id == Id("ANNO")) VYR_FormatString(key, sizeof key, "VYR_mixer.metadata.aiff.ANNO%d", file->notes++);
  VYR_SetStringProperty(file->props, key, text.Get());
  const char *common = id == Id("NAME")   ? MIX_PROP_METADATA_TITLE_STRING
                       : id == Id("AUTH") ? MIX_PROP_METADATA_ARTIST_STRING
                       : id == Id("(c) ") ? MIX_PROP_METADATA_COPYRIGHT_STRING
                                          : nullptr;
  if (common && !VYR_HasProperty(file->props, common)) VYR_SetStringProperty(file->props, common, text.Get());
  return true;
}

bool ReadChunk(AIFFFile *file, uint32_t id, uint32_t length) {
  switch (id) {
    case Id("COMM"):
      return ReadCommon(file);
    case Id("SSND"):
      return ReadSoundHeader(file);
    case Id("FVER"):
      return file->has_version = VYR_ReadU32BE(file->io, nullptr);
    case Id("NAME"):
    case Id("AUTH"):
    case Id("(c) "):
    case Id("ANNO"):
      return ReadText(file, id, length);
    case Id("ID3 "):
      return MIX_ReadTagChunk(file->io, &file->tag_fields, length);
  }
  return true;
}

bool ReadChunks(AIFFFile *file) {
  for (int64_t place = 12; place < file->size;) {
    uint32_t id, length;
    if (VYR_SeekIO(file->io, place, VYR_IO_SEEK_START) != place) break;
    const bool there = VYR_ReadU32BE(file->io, &id) && VYR_ReadU32BE(file->io, &length);
    if (there) place += 8 + int64_t(length);
    if (!there || place > file->size) {
      if (file->start && file->has_common) break;  // the sound is there; some programs leave rests behind it
      return there && VYR_SetError("AIFF: Corrupt AIFF file (chunk goes past EOF)");
    }
    if (!ReadChunk(file, id, length)) return false;
    place += length & 1;
  }
  if (!file->start) return VYR_SetError("AIFF: Bad AIFF/AIFF-C file (no SSND chunk)");
  if (!file->has_common) return VYR_SetError("AIFF: Bad AIFF/AIFF-C file (no COMM chunk)");
  if (file->type != kPlain && !file->has_version) return VYR_SetError("AIFF: Bad AIFF-C file (no FVER chunk)");
  return (file->channels && file->bits >= 8) || VYR_SetError("AIFF: no channels or bad sample size");
}

bool ReadForm(AIFFFile *file) {
  uint32_t form, length;
  if (!VYR_ReadU32BE(file->io, &form)) return false;
  if (form != Id("FORM")) return VYR_SetError("AIFF: Not an AIFF file");
  if (!VYR_ReadU32BE(file->io, &length) || !VYR_ReadU32BE(file->io, &file->type)) return false;
  if (file->type != kPlain && file->type != Id("AIFC")) return VYR_SetError("AIFF: Not an AIFF file");
  file->size = VYR_GetIOSize(file->io);
  return int64_t(length) < file->size - 7 || VYR_SetError("AIFF: Corrupt file (primary chunk larger than file)");
}

bool MIX_AIFF_InitAudio(VYR_IOStream *io, VYR_AudioSpec *spec, VYR_PropertiesID props, int64_t *duration_frames,
                        void **audio_state) {
  AIFFFile file = {io, props, {props}};
  if (!io || !ReadForm(&file) || !ReadChunks(&file)) return false;
  const SampleKind *kind = FindKind(file.bits, file.compression);
  if (!kind) return VYR_SetError("AIFF: unsupported data format");
  *spec = {kind->format, file.channels, file.rate};
  auto row = CheckSoundSpec(*spec) ? AllocateRecord<RowOfSamples>() : nullptr;
  if (!row) return false;
  *row = {*kind, *spec, file.start, file.frames};
  *duration_frames = file.frames;
  *audio_state = row;
  return true;
}

}  // namespace

const MIX_Decoder kAIFFDecoder = {"AIFF",  nullptr, MIX_AIFF_InitAudio, InitRowTrack,   DecodeRow,
                                  SeekRow, nullptr, VYR_FreeMemory,     VYR_FreeMemory, nullptr};
