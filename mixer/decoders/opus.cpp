// Ogg Opus files. One thread a track.
#ifdef HAVE_OPUSFILE
#include <opusfile.h>

#include <algorithm>

#include "../codecs.h"
#include "base/errors.h"
#include "base/owner.h"
#include "looped.h"
#include "samples.h"

// Decodes Ogg Opus files into pieces of float samples, one buffer for each channel, and leaves
// loops and positions to looped.cpp. InitAudio checks the file, reads its channels, tags and
// length, and stores the settled loop as the audio's state. Tracks point to that loop, so it must
// outlive them. MIX_Looped_Decode and MIX_Looped_Seek call back into ReadPiece and SeekPlace, and
// SeekPlace uses ReadPiece itself to decode what comes before its goal.
constexpr int kRate = 48000;       // whatever it was made from
// Counted over all channels: 960 frames with 8 of them, 3840 with 2.
constexpr int kSamples = 8 * 960;  // in a piece: at least a usual packet
// After a seek each packet halves what is still wrong. The library decodes 80 ms in advance; this comes before them.
constexpr int kSettling = 9600;

namespace {
using File = Owner<OggOpusFile, op_free>;

// The channel pointers of the common part lead into buffers, so a track can't be copied or moved
// in memory.
struct OpusTrack : LoopedTrack {
  OggOpusFile *file;
  int link;                                        // where spec comes from
  float frames_read[kSamples], buffers[kSamples];  // the piece, as it was read and channel by channel
};
}  // namespace

static bool SetOpusError(const char *function, int code) {
  static constexpr struct {
    int code;
    const char *name;
  } kErrors[] = {
      {-1, "OP_FALSE"},      {-2, "OP_EOF"},          {-3, "OP_HOLE"},
      {-128, "OP_EREAD"},    {-129, "OP_EFAULT"},     {-130, "OP_EIMPL"},
      {-131, "OP_EINVAL"},   {-132, "OP_ENOTFORMAT"}, {-133, "OP_EBADHEADER"},
      {-134, "OP_EVERSION"}, {-135, "OP_ENOTAUDIO"},  {-136, "OP_EBADPACKET"},
      {-137, "OP_EBADLINK"}, {-138, "OP_ENOSEEK"},    {-139, "OP_EBADTIMESTAMP"},
  };
  for (const auto &error : kErrors)
    if (error.code == code) return VYR_SetError("%s: %s", function, error.name);
  return VYR_SetError("%s: unknown error %d", function, code);
}

static int Read(void *io, unsigned char *to, int size) {
  return int(VYR_ReadIO(static_cast<VYR_IOStream *>(io), to, size_t(size)));
}
// The library wants 0 for success, not the new place.
static int Seek(void *io, opus_int64 offset, int whence) {
  return VYR_SeekIO(static_cast<VYR_IOStream *>(io), offset, whence) < 0 ? -1 : 0;
}
static opus_int64 Tell(void *io) { return VYR_TellIO(static_cast<VYR_IOStream *>(io)); }
// No function for closing: op_free leaves the stream to its owner.
static constexpr OpusFileCallbacks kCallbacks = {Read, Seek, Tell, nullptr};

static bool Init() { return VorbisCodec() ? true : VYR_SetError("Opus needs vorbisfile.library (libogg)"); }

// ---- The audio ----

static OggOpusFile *Open(VYR_IOStream *io) {
  int code = 0;
  OggOpusFile *file = op_open_callbacks(io, &kCallbacks, nullptr, 0, &code);
  if (!file) SetOpusError("op_open_callbacks", code);
  return file;
}

static bool InitAudio(VYR_IOStream *io, VYR_AudioSpec *spec, VYR_PropertiesID props, int64_t *duration_frames,
                      void **audio_state) {
  // A first look that is thrown away at once, so that other files fail here with a plain message.
  if (!File(op_test_callbacks(io, &kCallbacks, nullptr, 0, nullptr))) return VYR_SetError("Not an Opus audio stream");
  // The look has moved the stream, and Open needs it at the start.
  if (VYR_SeekIO(io, 0, VYR_IO_SEEK_START) != 0) return false;
  OwnedMemory<MIX_LoopInfo> loop(AllocateRecord<MIX_LoopInfo>());
  if (!loop) return false;
  File file(Open(io));
  if (!file) return false;
  const OpusHead *head = op_head(file.Get(), -1);
  if (!head) return VYR_SetError("Couldn't get Opus info; corrupt data?");
  const VYR_AudioSpec found = {VYR_AUDIO_F32, head->channel_count, kRate};
  if (!CheckSoundSpec(found)) return false;
  MIX_Fields fields = {props};
  // The tags may fill in the loop, so they are read before SettleLoop judges it.
  if (const OpusTags *tags = op_tags(file.Get(), -1))
    MIX_ReadVorbisComments(&fields, kRate, tags->vendor, tags->user_comments, tags->comments, loop.Get());
  // Over all links of the file. A negative result, as for streams that can't seek, becomes an
  // unknown duration, and SettleLoop then drops a loop it can't check.
  const int64_t frames = op_pcm_total(file.Get(), -1);
  *spec = found;
  *duration_frames = SettleLoop(loop.Get(), props, frames < 0 ? MIX_DURATION_UNKNOWN : frames);
  *audio_state = loop.Take();
  return true;
}

// ---- Tracks ----

// Files may be put together from several, each with channels of its own.
static bool ReadFormat(OpusTrack *track, int link) {
  // The header is looked up again just when the link changes. InitTrack sets -1, which no link
  // has, so the first piece looks it up.
  if (link == track->link) return true;
  if (const OpusHead *head = op_head(track->file, -1)) track->spec.channels = head->channel_count;
  track->link = link;
  return CheckSoundSpec(track->spec);
}

static bool ReadPiece(LoopedTrack *looped) {
  auto *track = static_cast<OpusTrack *>(looped);
  int frames, link;
  do {
    // kSamples counts the values of all channels, but the result counts frames, so frames times
    // channels fits the buffers.
    frames = op_read_float(track->file, track->frames_read, kSamples, &link);
  } while (frames == OP_HOLE);  // what is behind it still plays
  if (frames < 0) return SetOpusError("op_read_float", frames);
  // No frames means the end, which is no error.
  if (!frames || !ReadFormat(track, link)) return false;
  const int count = track->spec.channels;
  for (int channel = 0; channel < count; ++channel) {
    // The channels lie as close as this piece allows: with 960 frames the second one begins at
    // 960.
    float *to = track->buffers + channel * frames;
    track->channels[channel] = to;
    for (int i = 0; i < frames; ++i) to[i] = track->frames_read[i * count + channel];
  }
  track->frames = frames;
  return true;
}

static bool SeekPlace(LoopedTrack *track, int64_t place) {
  OggOpusFile *file = static_cast<OpusTrack *>(track)->file;
  // Starts early to let the decoder settle: for place 48000 at 38400, while for 5000 nothing is
  // left to go back and it is 0.
  int64_t start = std::max<int64_t>(place - kSettling, 0);
  const int code = start ? op_pcm_seek(file, start) : op_raw_seek(file, 0);
  if (code) return SetOpusError("op_pcm_seek", code);
  while (start < place && ReadPiece(track)) start += TrimPiece(track, place - start);
  // What reaches beyond place stays in the track for HoldPlace. From 0 to 5000 with pieces of 960
  // frames, five are dropped whole, and the sixth loses 200 and keeps 760. A failed read ends the
  // loop early and leaves an empty piece, so the next read meets the end or the error.
  return true;
}

static void QuitTrack(void *track_state) {
  // The pointer was stored as a LoopedTrack, so it goes back the same way before it becomes an
  // OpusTrack.
  auto *track = static_cast<OpusTrack *>(static_cast<LoopedTrack *>(track_state));
  op_free(track->file);
  QuitLooped(track);
  VYR_FreeMemory(track);
}

static bool InitTrack(void *audio_state, VYR_IOStream *io, const VYR_AudioSpec *spec, VYR_PropertiesID,
                      void **track_state) {
  OwnedMemory<OpusTrack> track(AllocateRecord<OpusTrack>());
  if (!track) return false;
  InitLooped(track.Get(), ReadPiece, SeekPlace, ChannelOrder::kVorbis, static_cast<MIX_LoopInfo *>(audio_state), *spec);
  track->link = -1;
  track->file = Open(io);
  // Nothing but the record is held by now, and its owner frees it.
  if (!track->file) return false;
  *track_state = static_cast<LoopedTrack *>(track.Take());
  return true;
}

// The state that quit_audio frees is the loop from InitAudio.
const MIX_Decoder kOpusDecoder = {
    .name = "OPUS",
    .init = Init,
    .init_audio = InitAudio,
    .init_track = InitTrack,
    .decode = MIX_Looped_Decode,
    .seek = MIX_Looped_Seek,
    .quit_track = QuitTrack,
    .quit_audio = VYR_FreeMemory,
};
#endif
