// Creative Voice files: blocks of samples and silence, and loops around them.
#include <vyr3/format.h>

#include <algorithm>
#include <cstring>

#include "../metadata_p.h"
#include "base/bytes.h"
#include "base/errors.h"
#include "base/list.h"
#include "base/owner.h"
#include "samples.h"

namespace {

// Turns the file into a flat list of blocks once, then plays from that list. Loading keeps only
// where the samples lie, so a track reads them from its stream when it needs them. A loop is a
// pair of entries that know each other's index, with the sounds and silences between them as
// ordinary entries. Tracks share the list without changing it; their own state is the entry they
// are in, the frames done there and the passes left. As the format may change between blocks,
// decoding sets it before it puts samples.
enum BlockKind { kSound, kSilence, kLoop, kLoopEnd };
struct Block {
  BlockKind kind;
  int passes;      // of a loop; -1 for ever
  size_t partner;  // the other end of a loop
  // In bytes from the start of the file; 0 for entries without samples.
  int64_t place;   // of the samples
  VYR_AudioSpec spec;
  // For a loop, AddFrames sums it up while the blocks inside are read. A loop's end has 0.
  int64_t frames;  // also of one pass of a loop
};

struct VocAudio {
  Block *blocks;
  size_t count;
};

// ---- Reading ----

struct VocFile {
  VYR_IOStream *io;
  VYR_PropertiesID props;
  int64_t size;
  // Silence before the first sound has the spec that the caller passed in.
  VYR_AudioSpec spec, first;  // of the next samples; of the first ones, 0 as long as there were none
  // The second is set by an extension until the next plain sound has used its spec.
  bool ignore_loops, extended;
  bool in_loop;
  // Index of the open loop's entry, with a meaning only while in_loop is set. Unlike a pointer it
  // stays right when the list grows.
  size_t loop;
  int texts;
  List<Block> blocks{};
};

bool SetSpec(VocFile *file, int bits, uint32_t channels, uint32_t rate) {
  file->spec = {bits == 8 ? VYR_AUDIO_U8 : VYR_AUDIO_S16LE, int(channels), int(rate)};
  if (!file->first.format) file->first = file->spec;
  return CheckSoundSpec(file->spec);
}

// A failed push isn't reported here: ReadBlocks asks the list after each block.
bool AddFrames(VocFile *file, BlockKind kind, int64_t place, int64_t frames) {
  file->blocks.Push({kind, 0, 0, place, file->spec, frames});
  if (file->in_loop) file->blocks[file->loop].frames += frames;
  return true;
}

bool AddSound(VocFile *file, int64_t length) {
  const int64_t place = VYR_TellIO(file->io);
  if (place < 0) return false;
  // The block's own head must have been read by now, as the samples begin where the stream is. The
  // length is cut to what the file has, and a frame that isn't complete is dropped: 1001 bytes of
  // 16-bit stereo give 250 frames.
  return AddFrames(file, kSound, place, std::min(length, file->size - place) / VYR_AUDIO_FRAMESIZE(file->spec));
}

// 0 stands for an encoding that can't be played.
constexpr int BitsOf(uint32_t codec) { return codec == 0 ? 8 : codec == 4 ? 16 : 0; }

bool ReadSound(VocFile *file, int64_t length) {
  uint8_t head[2];
  if (length < 2 || !ReadAll(file->io, head, sizeof head)) return VYR_SetError("Corrupt VOC data");
  // After an extension, its spec is already set and this head's rate and encoding don't count, but
  // only for this one block.
  if (!file->extended) {
    if (!BitsOf(head[1])) return VYR_SetError("Unsupported VOC data format");
    // The byte is 256 less the microseconds of a sample: 165 gives 1000000 / 91 = 10989 Hz. The
    // divisor is at least 1.
    if (!SetSpec(file, BitsOf(head[1]), 1, 1000000 / (256 - head[0]))) return false;
  }
  file->extended = false;
  return AddSound(file, length - 2);
}

bool ReadExtension(VocFile *file) {
  uint8_t head[4];
  if (!ReadAll(file->io, head, sizeof head)) return false;
  if (!BitsOf(head[2])) return VYR_SetError("Unsupported VOC data format");
  // The time in the file is for all channels together, so it is multiplied by their number; half
  // the divisor is added to round. 59731 with two channels gives a divisor of 5805 * 2 = 11610 and
  // a rate of 22050, where plain division would give 22049.
  const uint32_t channels = head[3] + 1u, divisor = (65536 - ReadU16LE(head)) * channels;
  file->extended = true;
  return SetSpec(file, BitsOf(head[2]), channels, (256000000 + divisor / 2) / divisor);
}

bool ReadNewSound(VocFile *file, int64_t length) {
  uint8_t head[12];
  if (length < 12 || !ReadAll(file->io, head, sizeof head)) return VYR_SetError("Corrupt VOC data");
  const uint32_t rate = ReadU32LE(head), bits = head[4], channels = head[5], codec = ReadU16LE(head + 6);
  if (!rate) return VYR_SetError("VOC sample rate is zero?");
  if ((bits != 8 && bits != 16) || !BitsOf(codec)) return VYR_SetError("Unsupported VOC data format");
  // No channels would make a frame 0 bytes long, and AddSound divides by that.
  if (BitsOf(codec) != int(bits) || !channels) return VYR_SetError("Corrupt VOC data");
  return SetSpec(file, int(bits), channels, rate) && AddSound(file, length - 12);
}

bool ReadSilence(VocFile *file) {
  uint16_t frames;
  // The file has one less than the number of frames: 0 is one frame, 65535 are 65536.
  return VYR_ReadU16LE(file->io, &frames) && AddFrames(file, kSilence, 0, frames + 1);
}

bool ReadText(VocFile *file, int64_t length) {
  OwnedMemory<char> text(static_cast<char *>(VYR_AllocateMemory(size_t(length))));
  if (!text || !ReadAll(file->io, text.Get(), size_t(length))) return false;
  char key[48];
  // Texts are numbered from 0 in the order of the file.
  VYR_FormatString(key, sizeof key, "VYR_mixer.metadata.voc.text%d", file->texts++);
  MIX_SetText(file->props, key, "ISO-8859-1", text.Get(), size_t(length));
  return true;
}

bool BeginLoop(VocFile *file) {
  uint16_t repetitions;
  // Neither end makes an entry then, so what is between them plays once.
  if (file->ignore_loops) return true;
  if (file->in_loop) return VYR_SetError("VOC has nested loop");
  if (!VYR_ReadU16LE(file->io, &repetitions)) return false;
  file->in_loop = true;
  file->loop = file->blocks.Count();
  // The file counts the repetitions after the first pass: 2 are 3 passes. EndLoop fills in the
  // partner.
  file->blocks.Push({kLoop, repetitions == 0xFFFF ? -1 : repetitions + 1, 0, 0, {}, 0});
  // Checked at once, because AddFrames and EndLoop will write into this entry.
  return !file->blocks.Failed();
}

bool EndLoop(VocFile *file) {
  if (file->ignore_loops) return true;
  if (!file->in_loop) return VYR_SetError("VOC has a LOOPEND without a matching LOOP");
  Block &loop = file->blocks[file->loop];
  // An endless loop with nothing in it would keep a track going round without a sample; with one
  // pass it is just stepped over.
  if (!loop.frames) loop.passes = 1;
  // The index that the end gets with the push below.
  loop.partner = file->blocks.Count();
  file->in_loop = false;
  file->blocks.Push({kLoopEnd, 0, file->loop, 0, {}, 0});
  return true;
}

bool ReadBlock(VocFile *file, int type, int64_t length) {
  switch (type) {
    case 1:
      return ReadSound(file, length);
    case 2:
      // Such a block has no head; it goes on with the spec of the sound before.
      return file->first.format ? AddSound(file, length)
                                : VYR_SetError("VOC continuation block before a data type is set.");
    case 3:
      return ReadSilence(file);
    case 5:
      return ReadText(file, length);
    case 6:
      return BeginLoop(file);
    case 7:
      return EndLoop(file);
    case 8:
      return ReadExtension(file);
    case 9:
      return ReadNewSound(file, length);
  }
  // Blocks of other types are skipped.
  return true;
}

bool ReadBlocks(VocFile *file) {
  constexpr size_t kMost = 1 << 20;  // a file with more was made to fill the memory
  char magic[20];
  uint16_t start;
  if (ReadUpTo(file->io, magic, sizeof magic) < sizeof magic) return false;
  if (memcmp(magic, "Creative Voice File\x1A", sizeof magic)) return VYR_SetError("Not a VOC audio stream");
  if (!VYR_ReadU16LE(file->io, &start)) return false;
  // The length has three bytes in the file. The fourth stays 0, so that they can be read as one
  // number of 32 bits.
  uint8_t type, length[4] = {};
  for (int64_t place = start; VYR_SeekIO(file->io, place, VYR_IO_SEEK_START) >= 0;) {
    if (!VYR_ReadU8(file->io, &type) && VYR_GetIOStatus(file->io) == VYR_IO_STATUS_ERROR) return false;
    // Type 0 ends the list. A loop still open would have 0 as its partner, and DurationOf would
    // jump back there.
    if (!type) return !file->in_loop || VYR_SetError("VOC has a LOOP without a matching LOOPEND");
    if (ReadUpTo(file->io, length, 3) < 3) return false;
    if (!ReadBlock(file, type, ReadU32LE(length))) return false;
    if (file->blocks.Failed() || file->blocks.Count() > kMost) return VYR_SetOutOfMemoryError();
    // Goes by the length in the file, not by where the stream is, so a reader may leave bytes of
    // its block unread. The 4 are type and length.
    place += 4 + int64_t(ReadU32LE(length));
  }
  return false;
}

int64_t DurationOf(const List<Block> &blocks) {
  int64_t frames = 0;
  for (size_t i = 0; i < blocks.Count(); ++i) {
    const Block &block = blocks[i];
    if (block.kind == kLoop && block.passes < 0) return MIX_DURATION_INFINITE;
    // The loop's entry stands for all that is in it: 1000 frames with 3 passes count as 3000, and
    // the jump below leaves out the entries inside.
    frames += block.kind == kLoop ? block.frames * block.passes : block.frames;
    if (block.kind == kLoop) i = block.partner;
  }
  return frames;
}

void MIX_VOC_QuitAudio(void *audio_state) {
  VYR_FreeMemory(static_cast<VocAudio *>(audio_state)->blocks);
  VYR_FreeMemory(audio_state);
}

bool MIX_VOC_InitAudio(VYR_IOStream *io, VYR_AudioSpec *spec, VYR_PropertiesID props, int64_t *duration_frames,
                       void **audio_state) {
  if (!io) return false;
  const bool ignore_loops = VYR_GetBooleanProperty(props, MIX_PROP_AUDIO_LOAD_IGNORE_LOOPS_BOOLEAN, false);
  const int64_t size = VYR_GetIOSize(io);
  // Without a known size, no length is cut.
  VocFile file = {io, props, size < 0 ? INT64_MAX : size, *spec, {}, ignore_loops};
  if (!ReadBlocks(&file)) return false;
  VocAudio *audio = AllocateRecord<VocAudio>();
  if (!audio) return false;
  *duration_frames = DurationOf(file.blocks);
  // This is the spec of the first sound; later blocks may differ.
  if (file.first.format) *spec = file.first;
  // The count is read before Take gives the entries away.
  audio->count = file.blocks.Count();
  audio->blocks = file.blocks.Take();
  *audio_state = audio;
  return true;
}

// ---- Playing ----

struct VocTrack {
  const VocAudio *audio;
  VYR_IOStream *io;
  size_t block;
  int64_t done;     // frames of the block
  int passes_left;  // of the loop around it, with this one; -1 for ever
};

bool MIX_VOC_InitTrack(void *audio_state, VYR_IOStream *io, const VYR_AudioSpec *, VYR_PropertiesID,
                       void **track_state) {
  // The position isn't set below, so the record has to come with zeros: the first entry, with no
  // frames done.
  VocTrack *track = AllocateRecord<VocTrack>();
  if (!track) return false;
  track->audio = static_cast<const VocAudio *>(audio_state);
  track->io = io;
  *track_state = track;
  return true;
}

int PutSilence(VYR_AudioStream *stream, const VYR_AudioSpec &spec, int64_t frames) {
  uint8_t silence[2048];
  const int frame_size = VYR_AUDIO_FRAMESIZE(spec);
  // Whole frames only: 512 of 16-bit stereo.
  const int count = int(std::min<int64_t>(frames, int(sizeof silence) / frame_size));
  memset(silence, VYR_GetSilenceValueForFormat(spec.format), sizeof silence);
  return VYR_PutAudioStreamData(stream, silence, count * frame_size) ? count : 0;
}

// A call either delivers one piece or steps over one entry, so true may come without new samples.
// A sound that breaks off before its block ends stops the track.
bool MIX_VOC_Decode(void *track_state, VYR_AudioStream *stream) {
  auto track = static_cast<VocTrack *>(track_state);
  if (track->block == track->audio->count) return false;
  const Block &block = track->audio->blocks[track->block];
  if (block.kind == kLoop) {
    track->passes_left = block.passes;
  } else if (block.kind == kLoopEnd && track->passes_left != 1) {
    // The partner is the loop's start, and the step below goes past it, so the passes aren't set
    // anew. From 3 they go to 2 and 1, and at 1 the end is just passed; -1 never gets there.
    if (track->passes_left > 0) --track->passes_left;
    track->block = block.partner;
  } else if (track->done < block.frames) {
    const int frame_size = VYR_AUDIO_FRAMESIZE(block.spec);
    if (!VYR_SetAudioStreamFormat(stream, &block.spec, nullptr)) return false;
    // Later pieces follow where the last read ended, and MIX_VOC_Seek has already moved the stream
    // when it stops inside a sound.
    if (block.kind == kSound && !track->done && !SeekFrame(track->io, block.place, 0, frame_size)) return false;
    const int64_t left = block.frames - track->done;
    const int count = block.kind == kSilence
                          ? PutSilence(stream, block.spec, left)
                          : PutFrames(stream, track->io, PlainKind(block.spec.format), block.spec, left);
    track->done += count;
    return count > 0;
  }
  ++track->block;
  track->done = 0;
  return true;
}

bool MIX_VOC_Seek(void *track_state, int64_t frame) {
  auto track = static_cast<VocTrack *>(track_state);
  const VocAudio &audio = *track->audio;
  // Goes through the list and takes off the frames of what it passes, until the rest lies in an
  // entry.
  int passes_left = 1;
  for (size_t i = 0; i < audio.count; ++i) {
    const Block &block = audio.blocks[i];
    if (block.kind == kLoop) {
      // With 1000 frames and 3 passes, frame 2500 is 500 in the third pass, with 1 left. Frame
      // 3500 is outside: all 3000 are taken off and the search goes on behind the loop.
      const int64_t pass = block.frames ? frame / block.frames : 0;
      const bool inside = block.passes < 0 || pass < block.passes;
      frame -= (inside ? pass : block.passes) * block.frames;
      passes_left = block.passes < 0 ? -1 : int(block.passes - pass);
      if (!inside) i = block.partner;
    } else if (frame < block.frames) {
      // For frame 0 of a sound, Decode moves the stream itself.
      if (block.kind == kSound && frame && !SeekFrame(track->io, block.place, frame, VYR_AUDIO_FRAMESIZE(block.spec)))
        return false;
      track->block = i;
      track->done = frame;
      track->passes_left = passes_left;
      return true;
    } else {
      frame -= block.frames;
    }
  }
  // Being exactly at the end is no error; the next decode finds no entry and ends.
  track->block = audio.count;
  return !frame || VYR_SetError("Seek past end of file");
}

}  // namespace

const MIX_Decoder kVOCDecoder = {"VOC",        nullptr, MIX_VOC_InitAudio, MIX_VOC_InitTrack, MIX_VOC_Decode,
                                 MIX_VOC_Seek, nullptr, VYR_FreeMemory,    MIX_VOC_QuitAudio, nullptr};
