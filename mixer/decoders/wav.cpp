// WAVE files: their chunks, encodings and loops. wav_track.cpp plays them.
#include <vyr3/format.h>
#include <vyr3/string.h>

#include <algorithm>
#include <cstring>

#include "../metadata.h"
#include "base/errors.h"
#include "base/list.h"
#include "base/numbers.h"
#include "base/owner.h"
#include "base/stream.h"
#include "wav_p.h"

namespace {

// Reads a WAVE file into a WavAudio, which says how the samples are encoded, where they lie and in
// which order they are played. ReadChunks walks through the file and gives each chunk to the
// reader for its name, compared as a little-endian number. The readers share a WavFile, which
// collects the loops and notes whether format and data were there. Segments are planned only after
// the last chunk, since loops may come behind the data. The caller gets the WavAudio when all of
// this has succeeded; otherwise it is freed.
constexpr uint32_t Id(const char (&name)[5]) {
  return uint32_t(name[0]) | uint32_t(name[1]) << 8 | uint32_t(name[2]) << 16 | uint32_t(name[3]) << 24;
}

struct Loop {
  // In frames; end is one past the last.
  int64_t first, end, passes;  // passes: -1 for ever
  // Decides between loops that begin at the same frame.
  size_t number;               // in the file
};

struct WavFile {
  VYR_IOStream *io;
  VYR_PropertiesID props;
  // Only borrowed: MIX_WAV_InitAudio owns it while the file is read.
  WavAudio *audio;
  MIX_Fields tag_fields;
  bool has_format, has_data;
  List<Loop> loops{};
};

// ---- Which speakers the channels belong to ----

enum Speaker {
  // The values are the numbers of the bits in the file's mask, so kLow is 0x8. The tables below
  // depend on this order.
  kLeft,
  kRight,
  kCentre,
  kLow,
  kBackLeft,
  kBackRight,
  kLeftCentre,
  kRightCentre,
  kBack,
  kSideLeft,
  kSideRight
};

// The speakers of frames with so many channels, in their order there: as a mask, each bit a speaker.
constexpr uint32_t kUsualSpeakers[9] = {0, 0x4, 0x3, 0xB, 0x33, 0x3B, 0x3F, 0x70F, 0x63F};

int PlaceOf(uint32_t speakers, int speaker) {
  // Counts the speakers in front of this one. In 0x33, speaker 4 has two bits below it and so
  // place 2; speaker 2 isn't there and gets -1.
  return speakers >> speaker & 1 ? __builtin_popcount(speakers & ((1u << speaker) - 1)) : -1;
}

// Finds a place for each channel; false when one has none. Those beside or behind the listener may change places.
bool Arrange(uint32_t mask, int channels, ChannelLayout *layout) {
  // Indexed by speaker: the one it may change places with, or -1. Left and right stay on their
  // sides.
  constexpr int8_t kPartners[11] = {kLeftCentre, kRightCentre, -1, -1,        kSideLeft, kSideRight,
                                    kLeft,       kRight,       -1, kBackLeft, kBackRight};
  const uint32_t usual = kUsualSpeakers[layout->channels];
  // Speakers that the file names itself keep their places; a partner may only take one that is
  // left over.
  uint32_t taken = mask & usual;
  bool complete = true;
  // The channels belong to the bits of the mask from the lowest up. When there are fewer bits than
  // channels, speaker gets to 32 and the rest stay without a place.
  for (int i = 0, speaker = 0; i < channels; ++i, ++speaker) {
    while (speaker < 32 && !(mask >> speaker & 1)) ++speaker;
    layout->places[i] = speaker < 32 ? int8_t(PlaceOf(usual, speaker)) : -1;
    const int partner = speaker < 11 ? kPartners[speaker] : -1;
    // With the mask 0x603, four channels are front and side. The usual four are front and back, so
    // the side ones get places 2 and 3.
    if (layout->places[i] < 0 && partner >= 0 && !(taken >> partner & 1)) {
      layout->places[i] = int8_t(PlaceOf(usual, partner));
      taken |= 1u << partner;
    }
    complete &= layout->places[i] >= 0;
  }
  return complete;
}

// Those without a place take what is free: they belong somewhere else, or the file names too few speakers.
void FillUp(int channels, ChannelLayout *layout) {
  // Here a bit is a place in the frame, not a speaker.
  uint32_t taken = 0;
  for (int i = 0; i < channels; ++i)
    if (layout->places[i] >= 0) taken |= 1u << layout->places[i];
  for (int i = 0; i < channels; ++i) {
    if (layout->places[i] >= 0) continue;
    // The lowest free place. No two channels share one and the frame is as wide as the file's, so
    // there is one for each.
    layout->places[i] = int8_t(__builtin_ctz(~taken));
    taken |= 1u << layout->places[i];
  }
}

// Frames become wider when their own number of channels has no place for one of them, such as a centre.
ChannelLayout FindLayout(uint32_t mask, int channels) {
  // The tables end at 8 channels, so the spec has to be checked before this is called.
  if (channels == 1 || !mask || mask == kUsualSpeakers[channels]) return {};  // 0: not told
  ChannelLayout layout = {};
  // Three channels with the mask 0x7 are left, right and centre. The usual frames of 3, 4 and 5
  // have no centre, so these come out as 6 channels.
  for (layout.channels = channels; layout.channels <= 8; ++layout.channels)
    if (Arrange(mask, channels, &layout)) return layout;
  // No width has a place for all of them: back to the file's own.
  layout.channels = channels;
  Arrange(mask, channels, &layout);
  FillUp(channels, &layout);
  return layout;
}

// ---- The format ----

bool SetMSFormat(WavAudio *audio, const uint8_t *format, uint32_t length, int bits) {
  const int channels = audio->spec.channels;
  if (channels > 2) return VYR_SetError("WAV: ADPCM Invalid number of channels");
  if (bits != 4) return VYR_SetError("WAV: Invalid MS ADPCM bits per sample of %u", unsigned(bits));
  // A block begins with 7 bytes for each channel: one for the predictor, two for the step and two
  // for each of two samples.
  if (audio->block_size < 7 * channels) return VYR_SetError("WAV: Invalid MS ADPCM block size (nBlockAlign)");
  // No more sets than ReadFormat has room for.
  const uint32_t sets = std::min<uint32_t>(ReadU16LE(format + 20), 256);
  if (length < 4 * sets + 22) return VYR_SetError("WAV: Chunk size too small for MS ADPCM format header");
  // This is the size of what follows the common fields: 4 bytes for two numbers, then 4 for each
  // set. The least, 7 sets, needs 32 here and a chunk of 50.
  if (ReadU16LE(format + 16) < 4 * sets + 4) return VYR_SetError("WAV: Invalid MS ADPCM format header (too small)");
  if (sets < 7) return VYR_SetError("Missing required coefficients in MS ADPCM format header");
  const int64_t most = MSFramesIn(channels, uint32_t(audio->block_size));
  const int frames = ReadU16LE(format + 18);
  // 0 means that the block is full.
  audio->block_frames = frames ? frames : int(most);
  // A single frame can't be, because the head of a block already holds two.
  if (frames == 1 || frames > most)
    return VYR_SetError("WAV: Invalid number of samples per MS ADPCM block (wSamplesPerBlock)");
  memcpy(audio->coefficients, format + 22, 4 * sets);
  audio->coefficient_sets = int(sets);
  return MSCoefficients{audio->coefficients, int(sets)}.HavePresets() ||
         VYR_SetError("WAV: Wrong preset coefficients in MS ADPCM format header");
}

bool SetIMAFormat(WavAudio *audio, const uint8_t *format, uint32_t length, int bits) {
  if (bits == 3) return VYR_SetError("WAV: 3-bit IMA ADPCM currently not supported");
  if (bits != 4) return VYR_SetError("WAV: Invalid IMA ADPCM bits per sample of %u", unsigned(bits));
  // 4 bytes for each channel, which also hold its first sample.
  const int header = 4 * audio->spec.channels;
  if (audio->block_size < header || audio->block_size % 4)
    return VYR_SetError("WAV: Invalid IMA ADPCM block size (nBlockAlign)");
  // Two samples a byte, and the one in the head: 512 bytes of mono give 508 * 2 + 1 = 1017, as do
  // 1024 of stereo.
  const int most = (audio->block_size - header) * 2 / audio->spec.channels + 1;
  // In the extensible format the same two bytes have another meaning, so they are not taken for a
  // number of frames.
  const bool told = ReadU16LE(format) != 0xFFFE && length >= 20 && ReadU16LE(format + 16) >= 2;
  const int frames = told ? ReadU16LE(format + 18) : 0;
  if (frames > most) return VYR_SetError("WAV: Invalid number of samples per IMA ADPCM block (wSamplesPerBlock)");
  // A block that ends inside a group of samples has no more than some of the channels.
  const int64_t whole = IMAFramesIn(audio->spec.channels, uint32_t(audio->block_size));
  audio->block_frames = int(std::min<int64_t>(frames ? frames : most, whole));
  return true;
}

bool SetPlainFormat(WavAudio *audio, int tag, int bits) {
  const struct {
    int tag, bits;
    SampleKind kind;
  } kKinds[] = {{1, 8, PlainKind(VYR_AUDIO_U8)},
                {1, 16, PlainKind(VYR_AUDIO_S16LE)},
                {1, 24, kS24LEKind},
                {1, 32, PlainKind(VYR_AUDIO_S32LE)},
                {3, 32, PlainKind(VYR_AUDIO_F32LE)},
                {3, 64, kF64LEKind},
                {6, 8, kALawKind},
                {7, 8, kMuLawKind}};
  // Tag and bits have to fit together. The entry also replaces the format that ReadFormat has put
  // into the spec for the time being.
  for (const auto &entry : kKinds) {
    if (entry.tag != tag || entry.bits != bits) continue;
    audio->kind = entry.kind;
    audio->spec.format = entry.kind.format;
    return true;
  }
  return VYR_SetError("WAV: Unknown PCM format with %d bits", bits);
}

bool ReadFormat(WavFile *file, uint32_t length) {
  constexpr uint32_t kMost = 22 + 256 * 4;
  // Zeros, so that fields behind the end of a short chunk read as 0.
  uint8_t format[kMost] = {};
  if (length < 16) return VYR_SetError("Wave format chunk too small");
  if (ReadUpTo(file->io, format, std::min(length, kMost)) < std::min(length, kMost))
    return VYR_SetError("Couldn't read %u bytes from WAV file", unsigned(length));
  WavAudio *audio = file->audio;
  int tag = ReadU16LE(format);
  const int channels = ReadU16LE(format + 2), bits = ReadU16LE(format + 14);
  // 16 bits are what ADPCM is decoded to; SetPlainFormat changes it for the others.
  audio->spec = {VYR_AUDIO_S16, channels, int(ReadU32LE(format + 4))};
  if (!channels || !audio->spec.freq) return VYR_SetError("WAV: no channels or no sample rate");
  if (!CheckSoundSpec(audio->spec)) return false;
  audio->layout = {};
  if (tag == 0xFFFE) {
    if (length < 40) return VYR_SetError("Wave format chunk too small");
    // The real tag is in the first two bytes of a longer identifier, and the mask of the speakers
    // lies just before it.
    tag = ReadU16LE(format + 24);
    audio->layout = FindLayout(ReadU32LE(format + 20), channels);
  }
  file->has_format = true;
  audio->is_ms = tag == 2;
  audio->is_ima = tag == 17;
  // 0 tells PlanSegments that the samples aren't in blocks. The two functions for ADPCM refuse a
  // block too small for its head, so there it is never 0.
  audio->block_size = audio->is_ms || audio->is_ima ? ReadU16LE(format + 12) : 0;
  if (audio->is_ms) return SetMSFormat(audio, format, length, bits);
  if (audio->is_ima) return SetIMAFormat(audio, format, length, bits);
  return tag == 1 || tag == 3 || tag == 6 || tag == 7 ? SetPlainFormat(audio, tag, bits)
                                                      : VYR_SetError("Unknown WAVE data format");
}

// ---- Loops and texts ----

bool ReadLoops(WavFile *file, uint32_t length) {
  uint8_t header[36], record[24];
  // Too short to hold a loop: it is ignored, not an error.
  if (length < sizeof header) return true;
  if (ReadUpTo(file->io, header, sizeof header) < sizeof header)
    return VYR_SetError("Couldn't read %u bytes from WAV file", unsigned(length));
  // The count in the file is held to what fits into the chunk: 84 bytes have room for (84 - 36) /
  // 24 = 2.
  uint32_t count = std::min(ReadU32LE(header + 28), (length - uint32_t(sizeof header)) / uint32_t(sizeof record));
  for (; count && ReadUpTo(file->io, record, sizeof record) == sizeof record; --count) {
    // The file names the last frame that is played, so the end is one more.
    const int64_t first = ReadU32LE(record + 8), end = int64_t(ReadU32LE(record + 12)) + 1,
                  passes = ReadU32LE(record + 20);
    const bool forward = !ReadU32LE(record + 4);
    // Loops that don't run plainly forward are left out, and so are those that end before they
    // begin. 0 passes in the file mean for ever.
    if (forward && first < end) file->loops.Push({first, end, passes ? passes : -1, file->loops.Count()});
  }
  // When the file ends too early, the loops so far are kept; only a failed read counts.
  return !count || VYR_GetIOStatus(file->io) != VYR_IO_STATUS_ERROR;
}

struct Text {
  char id[5];
  const char *common;  // the property that other formats also have
};
// Compares four bytes, so the id needn't end with a zero.
const Text *FindText(const char *id) {
  static constexpr Text kTexts[] = {{"INAM", MIX_PROP_METADATA_TITLE_STRING},
                                    {"IART", MIX_PROP_METADATA_ARTIST_STRING},
                                    {"IALB", MIX_PROP_METADATA_ALBUM_STRING},
                                    {"BCPR", MIX_PROP_METADATA_COPYRIGHT_STRING}};
  for (const Text &text : kTexts)
    if (!memcmp(id, text.id, 4)) return &text;
  return nullptr;
}

// Looks for texts at every byte: not all programs fill up odd ones.
bool ReadTexts(WavFile *file, uint32_t length) {
  length = std::min<uint32_t>(length, 1 << 20);  // nobody reads more
  OwnedMemory<char> list(static_cast<char *>(VYR_AllocateMemory(length)));
  if (!list) return false;
  if (ReadUpTo(file->io, list.Get(), length) < length)
    return VYR_SetError("Couldn't read %u bytes from WAV file", unsigned(length));
  if (length < 4 || memcmp(list.Get(), "INFO", 4)) return true;
  for (int64_t place = 4; place + 8 <= length; ++place) {
    const char *item = list.Get() + place;
    const Text *text = FindText(item);
    const int64_t size = ReadU32LE(item + 4);
    // At a place that was only hit by chance, the size is mostly nonsense; one that goes past the
    // list is passed over.
    if (!text || size > length - place - 8) continue;
    OwnedMemory<char> value(VYR_DuplicateStringBounded(item + 8, size_t(size)));
    if (!value) return false;
    char key[40];
    VYR_FormatString(key, sizeof key, "VYR_mixer.metadata.wavLIST.%s", text->id);
    VYR_SetStringProperty(file->props, key, value.Get());
    // What an earlier chunk or text has set stays.
    if (!VYR_HasProperty(file->props, text->common)) VYR_SetStringProperty(file->props, text->common, value.Get());
    // With the step of the loop this is 8 + size, right behind the text: an item of 5 bytes at 4
    // goes on at 17. A filling byte is then passed like any other that begins no text.
    place += 7 + size;
  }
  return true;
}

// ---- The chunks ----

bool ReadChunk(WavFile *file, uint32_t id, uint32_t length, int64_t place) {
  switch (id) {
    case Id("fmt "):
      return ReadFormat(file, length);
    case Id("data"):
      file->has_data = true;
      // The samples aren't read here; only their place and length are kept.
      file->audio->start = place;
      file->audio->length = length;
      return true;
    case Id("smpl"):
      return VYR_GetBooleanProperty(file->props, MIX_PROP_AUDIO_LOAD_IGNORE_LOOPS_BOOLEAN, false) ||
             ReadLoops(file, length);
    case Id("LIST"):
      return ReadTexts(file, length);
    case Id("id3 "):
    case Id("ID3 "):
      return MIX_ReadTagChunk(file->io, &file->tag_fields, length);
  }
  // Other chunks are passed over.
  return true;
}

// Who writes into a pipe can't go back to fill in a length, and leaves one that is larger than any file.
bool IsUnknown(uint32_t length, int64_t left) { return length >= 0x7FFFF000 && int64_t(length) > left; }

bool ReadChunks(WavFile *file) {
  VYR_IOStream *io = file->io;
  uint32_t id, length, form;
  if (!VYR_ReadU32LE(io, &id)) return false;
  // A file may also begin with WAVE itself; its chunks then start at 8 instead of 12.
  if (id != Id("RIFF") && id != Id("WAVE")) return VYR_SetError("WAV: not a wav file");
  if (!VYR_ReadU32LE(io, &length)) return false;
  const int64_t size = VYR_GetIOSize(io);
  const bool unknown = !length || IsUnknown(length, size);
  int64_t end = unknown ? size - 8 : length;  // without the first two words
  if (end > size) return VYR_SetError("Corrupt WAV file (wavlength goes past EOF)");
  if (id == Id("RIFF") && (!VYR_ReadU32LE(io, &form) || form != Id("WAVE"))) return VYR_SetError("Not a WAV file");

  // As end is 8 less than the position where the file should end, this asks whether the 8 bytes of
  // a chunk's head still fit. An odd length is followed by a filling byte: 5 moves on by 6.
  for (int64_t place = id == Id("RIFF") ? 12 : 8; place <= end; place += int64_t(length) + (length & 1)) {
    if (VYR_SeekIO(io, place, VYR_IO_SEEK_START) != place) return false;
    // A file that ends where a chunk could begin is complete; other failures aren't.
    if (!VYR_ReadU32LE(io, &id) || !VYR_ReadU32LE(io, &length)) return VYR_GetIOStatus(io) == VYR_IO_STATUS_EOF;
    if (!id && !length) break;  // zeros fill the rest
    place += 8;
    // A recorder that was interrupted has left the lengths as they were before the first sample.
    const bool interrupted = !length && (unknown || place == end + 8);
    if (id == Id("data") && (interrupted || IsUnknown(length, size - place))) {
      // The data then reaches to the end of the file, as far as 32 bits can tell it.
      length = uint32_t(std::min<int64_t>(size - place, UINT32_MAX));
      // The length in the file's head is given up too, else the check below could refuse the new
      // one.
      end = size - 8;
    }
    // Here place is already behind the chunk's head, and the 8 are taken off to compare with end.
    if (place + length - 8 > end) {
      if (file->has_format && file->has_data) break;  // the sound is there; some programs don't fill up odd chunks
      return VYR_SetError("Corrupt WAV file (chunk goes past EOF)");
    }
    if (!ReadChunk(file, id, length, place)) return false;
  }
  return true;
}

// ---- The order in which the data is played ----

// Leaves out loops that overlap others or the end.
void ChooseLoops(List<Loop> *loops, int64_t frames) {
  // After sorting, a loop has only to be compared with the last one kept.
  std::sort(loops->begin(), loops->end(),
            [](const Loop &a, const Loop &b) { return a.first != b.first ? a.first < b.first : a.number < b.number; });
  const size_t count = loops->Count();
  int64_t end = 0;
  // The chosen ones are written over the same memory while the loop still reads from it, so Clear
  // must leave the old entries there. Writing can't overtake reading, as at most one is pushed for
  // each one read.
  loops->Clear();
  for (size_t i = 0; i < count; ++i) {
    const Loop loop = (*loops)[i];
    // Of 0-100, 50-200 and 100-300 the second is left out; the third may begin where the first
    // ends.
    if (loop.first < end || loop.end > frames) continue;
    loops->Push(loop);
    end = loop.end;
  }
}

// Returns the whole duration.
int64_t AddSegment(List<WavSegment> *segments, int64_t start, int64_t first, int64_t end, int64_t passes) {
  int64_t length, next = start;
  // When the end would no longer fit into 64 bits, the loop becomes endless.
  if (passes > 0 && (!CheckedMultiply(end - first, passes, &length) || !CheckedAdd(start, length, &next))) passes = -1;
  segments->Push({start, first, end - first, passes});
  // An endless segment counts as one pass, which gives the next one its start.
  return passes > 0 ? next : start + end - first;
}

bool PlanSegments(WavFile *file, int64_t *duration) {
  WavAudio *audio = file->audio;
  // Only whole blocks or whole frames count: 1003 bytes of 16-bit stereo are 250 frames.
  const int64_t frames = audio->block_size ? audio->length / audio->block_size * audio->block_frames
                                           : audio->length / (audio->kind.size * audio->spec.channels);
  ChooseLoops(&file->loops, frames);
  List<WavSegment> segments;
  int64_t start = 0, first = 0;
  bool endless = false;
  // What lies before, between and behind the loops plays once. 1000 frames with a loop 200-500 of
  // 3 passes give segments that start at 0, 200 and 1100, and a duration of 1600. A segment may be
  // empty, as when a loop begins at frame 0.
  for (const Loop &loop : file->loops) {
    start = AddSegment(&segments, start, first, loop.first, 1);
    start = AddSegment(&segments, start, loop.first, loop.end, loop.passes);
    first = loop.end;
  }
  start = AddSegment(&segments, start, first, frames, 1);
  if (segments.Failed() || file->loops.Failed()) return VYR_SetOutOfMemoryError();
  for (const WavSegment &segment : segments) endless |= segment.passes < 0;
  *duration = endless ? MIX_DURATION_INFINITE : start;
  // Counted before Take gives the segments away.
  audio->segment_count = segments.Count();
  audio->segments = segments.Take();
  return true;
}

// Also what the owner in MIX_WAV_InitAudio calls, so loading may fail at any point without a step
// of its own for freeing.
void FreeAudio(WavAudio *audio) {
  VYR_FreeMemory(audio->segments);
  VYR_FreeMemory(audio);
}
void MIX_WAV_QuitAudio(void *audio_state) { FreeAudio(static_cast<WavAudio *>(audio_state)); }

bool MIX_WAV_InitAudio(VYR_IOStream *io, VYR_AudioSpec *spec, VYR_PropertiesID props, int64_t *duration_frames,
                       void **audio_state) {
  // A missing stream gives an empty owner and fails in the same way as missing memory.
  Owner<WavAudio, FreeAudio> audio(io ? AllocateRecord<WavAudio>() : nullptr);
  if (!audio) return false;
  WavFile file = {io, props, audio.Get(), {props}};
  if (!ReadChunks(&file)) return false;
  // Without a format, PlanSegments would divide by 0 channels.
  if (!file.has_format) return VYR_SetError("Bad WAV file (no FMT chunk)");
  if (!file.has_data) return VYR_SetError("Bad WAV file (no DATA chunk)");
  if (!PlanSegments(&file, duration_frames)) return false;
  *spec = file.audio->spec;
  *audio_state = audio.Take();
  return true;
}

}  // namespace

const MIX_Decoder kWAVDecoder = {"WAV",        nullptr, MIX_WAV_InitAudio, MIX_WAV_InitTrack, MIX_WAV_Decode,
                                 MIX_WAV_Seek, nullptr, MIX_WAV_QuitTrack, MIX_WAV_QuitAudio, nullptr};
