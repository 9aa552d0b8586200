// Sun and NeXT audio: a short header, then samples. Old files are nothing but mu-law samples.
#include <vyr3/string.h>

#include <algorithm>
#include <cstring>

#include "base/errors.h"
#include "base/owner.h"
#include "samples.h"

// Turns a .au file into a RowOfSamples that says where its samples lie and of what kind they are;
// InitRowTrack, DecodeRow and SeekRow do the playing. MIX_AU_InitAudio lets ReadHeader try first.
// When that fails and there is no ".snd" at the front, a name or a decoder property that says "au"
// makes the whole file mono mu-law at 8000 Hz.
static bool HasAUName(VYR_PropertiesID props) {
  const char *path = VYR_GetStringProperty(props, MIX_PROP_AUDIO_LOAD_PATH_STRING, "");
  const char *dot = strrchr(path, '.');
  return !VYR_CompareStringsCaseless(VYR_GetStringProperty(props, MIX_PROP_AUDIO_DECODER_STRING, ""), "au") ||
         (dot && !VYR_CompareStringsCaseless(dot + 1, "au"));
}

static bool ReadHeader(VYR_IOStream *io, RowOfSamples *row, int64_t *duration) {
  constexpr uint32_t kMagic = 0x2E736E64, kUnknown = 0xFFFFFFFF;
  constexpr SampleKind kLinear[] = {PlainKind(VYR_AUDIO_S8), PlainKind(VYR_AUDIO_S16BE)};
  uint32_t magic, start, size, encoding, rate, channels;
  // The list has the order of the words in the file, 24 bytes in all.
  for (uint32_t *word : {&magic, &start, &size, &encoding, &rate, &channels})
    if (!VYR_ReadU32BE(io, word)) return VYR_SetError("AU: bad header");
  if (magic != kMagic) return VYR_SetError("AU: Not .au audio");
  if (encoding < 1 || encoding > 3) return VYR_SetError("AU: Unsupported .au encoding");
  if (!channels) return VYR_SetError("AU: no channels");
  // 1 is mu-law; 2 gives kLinear[0], signed 8 bits, and 3 gives kLinear[1], 16 bits with the high
  // byte first.
  row->kind = encoding == 1 ? kMuLawKind : kLinear[encoding - 2];
  row->spec = {row->kind.format, int(channels), int(rate)};
  row->start = start;
  if (!CheckSoundSpec(row->spec)) return false;
  const int64_t known = VYR_GetIOSize(io);
  // An unknown size is taken from the stream: 1024 bytes with a start of 24 leave 1000. If the
  // stream has no known size either, this is -1 and the duration stays as the caller set it.
  const int64_t length = size != kUnknown ? int64_t(size) : known < row->start ? -1 : known - row->start;
  if (length >= 0) *duration = length / (row->kind.size * row->spec.channels);
  return true;
}

static bool MIX_AU_InitAudio(VYR_IOStream *io, VYR_AudioSpec *spec, VYR_PropertiesID props, int64_t *duration_frames,
                             void **audio_state) {
  if (!io) return false;
  OwnedMemory<RowOfSamples> row(AllocateRecord<RowOfSamples>());
  if (!row) return false;
  row->frames = INT64_MAX;  // the file's end is the sound's
  char magic[4] = {};
  if (!ReadHeader(io, row.Get(), duration_frames)) {
    // ReadHeader has moved the stream, so the magic is read again from the front. A file that has
    // it but a bad header stays an error, as its header would otherwise be played as noise.
    const bool has_header =
        VYR_SeekIO(io, 0, VYR_IO_SEEK_START) == 0 && VYR_ReadIO(io, magic, 4) == 4 && !memcmp(magic, ".snd", 4);
    // Without a header a frame is one byte from offset 0, so the size of the file is also its
    // duration, or -1 when unknown.
    if (has_header || !HasAUName(props)) return false;
    *row = {kMuLawKind, {VYR_AUDIO_F32, 1, 8000}, 0, INT64_MAX};
    *duration_frames = std::max<int64_t>(VYR_GetIOSize(io), -1);
  }
  *spec = row->spec;
  *audio_state = row.Take();
  return true;
}

const MIX_Decoder kAUDecoder = {"AU",    nullptr, MIX_AU_InitAudio, InitRowTrack,   DecodeRow,
                                SeekRow, nullptr, VYR_FreeMemory,   VYR_FreeMemory, nullptr};
