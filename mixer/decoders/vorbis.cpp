// Ogg Vorbis files through vorbisfile.library. One thread a track.
#include <cerrno>

#include "../codecs.h"
#include "base/errors.h"
#include "base/owner.h"
#include "base/stream.h"
#include "looped.h"
#include "samples.h"

namespace {
// Plays Ogg Vorbis through vorbisfile, with the looping left to the functions for a LoopedTrack.
// Loading opens the file just long enough to get its format, comments and length, and leaves only
// the loop as the audio's state. A track opens its stream again and keeps the codec's state until
// QuitTrack; the looping code gets ReadPiece and SeekPlace to fetch samples and to move. The codec
// reaches the stream through kCallbacks. Init has to succeed before, since the others use the
// codec's functions unchecked.
struct VorbisTrack : LoopedTrack {
  VorbisFile file;
  int link;  // where spec comes from
};

// Keeps a file open for the time of a function.
class Opened {
 public:
  ~Opened() {
    if (open_) VorbisCodec()->ov_clear(&file);
  }
  // Takes the result of opening and hands it on. After a negative one the file holds nothing that
  // may be cleared, so the destructor leaves it alone.
  int Note(int result) {
    open_ = result >= 0;
    return result;
  }
  VorbisFile file;

 private:
  bool open_ = false;
};
}  // namespace

// The same as OV_HOLE below: data is missing, but reading can go on.
constexpr int kHole = -3;

// Callers return its result as their own failure.
static bool SetVorbisError(const char *function, long code) {
  static constexpr struct {
    int code;
    const char *name;
  } kErrors[] = {
      {-1, "OV_FALSE"},        {-2, "OV_EOF"},        {-3, "OV_HOLE"},        {-128, "OV_EREAD"},
      {-129, "OV_EFAULT"},     {-130, "OV_EIMPL"},    {-131, "OV_EINVAL"},    {-132, "OV_ENOTVORBIS"},
      {-133, "OV_EBADHEADER"}, {-134, "OV_EVERSION"}, {-135, "OV_ENOTAUDIO"}, {-136, "OV_EBADPACKET"},
      {-137, "OV_EBADLINK"},   {-138, "OV_ENOSEEK"},
  };
  for (const auto &error : kErrors)
    if (error.code == code) return VYR_SetError("%s: %s", function, error.name);
  return VYR_SetError("%s: unknown error %d", function, int(code));
}

// Sets errno when it fails, as fread does: else vorbisfile takes that for the file's end, and may read there for ever.
static size_t Read(void *to, size_t size, size_t count, void *userdata) {
  auto *io = static_cast<VYR_IOStream *>(userdata);
  // Also keeps the division at the end from having a size of 0.
  if (!size || !count) return 0;
  const size_t got = VYR_ReadIO(io, to, size * count);
  const VYR_IOStatus status = VYR_GetIOStatus(io);
  errno = !got && (status == VYR_IO_STATUS_ERROR || status == VYR_IO_STATUS_NOT_READY) ? EIO : 0;
  // Whole items are counted, not bytes, as with fread: 10 bytes are 2 items of 4.
  return got / size;
}
static int Seek(void *io, int64_t offset, int whence) {
  return VYR_SeekIO(static_cast<VYR_IOStream *>(io), offset, whence) < 0 ? -1 : 0;
}
// The codec calls this from ov_clear, also when loading ends, and the stream is still needed after
// that.
static int Close(void *) { return 0; }
static long Tell(void *io) { return long(VYR_TellIO(static_cast<VYR_IOStream *>(io))); }
static constexpr VorbisCallbacks kCallbacks = {Read, Seek, Close, Tell};

static bool Init() { return VorbisCodec() ? true : VYR_SetError("vorbisfile.library is not available"); }

// ---- The audio ----

static bool IsVorbis(VYR_IOStream *io) {
  if (StartsWith(io, "Extended Module:", 16)) return false;  // such a tracker module may hold Ogg files
  Opened test;
  // Looks only at the beginning, without opening the whole file, but moves the stream: InitAudio
  // goes back to the start after it.
  return test.Note(VorbisCodec()->ov_test_callbacks(io, &test.file, nullptr, 0, kCallbacks)) >= 0;
}

static bool InitAudio(VYR_IOStream *io, VYR_AudioSpec *spec, VYR_PropertiesID props, int64_t *duration_frames,
                      void **audio_state) {
  const VorbisFunctions &codec = *VorbisCodec();
  if (!IsVorbis(io)) return VYR_SetError("Not an Ogg Vorbis audio stream");
  if (VYR_SeekIO(io, 0, VYR_IO_SEEK_START) != 0) return false;
  OwnedMemory<MIX_LoopInfo> loop(AllocateRecord<MIX_LoopInfo>());
  if (!loop) return false;
  Opened opened;
  if (int code = opened.Note(codec.ov_open_callbacks(io, &opened.file, nullptr, 0, kCallbacks)); code < 0)
    return SetVorbisError("ov_open_callbacks", code);
  // -1 asks for the part of the file that is current. Parts behind it may have another format,
  // which ReadFormat finds out while playing.
  const VorbisInfo *info = codec.ov_info(&opened.file, -1);
  if (!info) return VYR_SetError("Couldn't get Ogg Vorbis info; corrupt data?");
  const VYR_AudioSpec found = {VYR_AUDIO_F32, info->channels, int(info->rate)};
  if (!CheckSoundSpec(found)) return false;
  MIX_Fields fields = {props};
  if (const VorbisComment *comment = codec.ov_comment(&opened.file, -1))
    MIX_ReadVorbisComments(&fields, found.freq, comment->vendor, comment->user_comments, comment->comments, loop.Get());
  // -1 asks for all parts together. The result is negative when the stream can't seek, and the
  // length is then unknown.
  const int64_t frames = codec.ov_pcm_total(&opened.file, -1);
  *spec = found;
  *duration_frames = SettleLoop(loop.Get(), props, frames < 0 ? MIX_DURATION_UNKNOWN : frames);
  *audio_state = loop.Take();
  return true;
}

// ---- Tracks ----

// Files may be put together from several, each with a format of its own.
static bool ReadFormat(VorbisTrack *track, int link) {
  // Called for each piece, but there is something to do only when another part begins.
  if (link == track->link) return true;
  VYR_AudioSpec spec = track->spec;
  if (const VorbisInfo *info = VorbisCodec()->ov_info(&track->file, -1))
    spec = {VYR_AUDIO_F32, info->channels, int(info->rate)};
  if (!CheckSoundSpec(spec)) return false;
  // Spec and link change only after the check, so they keep belonging together when it fails.
  track->spec = spec;
  track->link = link;
  return true;
}

static bool ReadPiece(LoopedTrack *looped) {
  auto *track = static_cast<VorbisTrack *>(looped);
  float **channels;
  int link;
  long frames;
  do {
    // The samples stay in the codec's memory, and the pointers hold only until the next call for
    // this file. A piece has to be used up before another is read.
    frames = VorbisCodec()->ov_read_float(&track->file, &channels, 8192, &link);
  } while (frames == kHole);  // what is behind it still plays
  if (frames < 0) return SetVorbisError("ov_read_float", frames);
  // 0 frames are the end of the file: false, but without an error set here. The format must be
  // settled before the loop below, which goes by its channels.
  if (!frames || !ReadFormat(track, link)) return false;
  for (int i = 0; i < track->spec.channels; ++i) track->channels[i] = channels[i];
  track->frames = int(frames);
  return true;
}

static bool SeekPlace(LoopedTrack *looped, int64_t place) {
  VorbisFile *file = &static_cast<VorbisTrack *>(looped)->file;
  // The beginning is found by its byte, without a search for a sample. Both functions return 0
  // when they succeed.
  const int code = place ? VorbisCodec()->ov_pcm_seek(file, place) : VorbisCodec()->ov_raw_seek(file, 0);
  return code ? SetVorbisError("ov_pcm_seek", code) : true;
}

static bool InitTrack(void *audio_state, VYR_IOStream *io, const VYR_AudioSpec *spec, VYR_PropertiesID,
                      void **track_state) {
  OwnedMemory<VorbisTrack> track(AllocateRecord<VorbisTrack>());
  if (!track) return false;
  InitLooped(track.Get(), ReadPiece, SeekPlace, ChannelOrder::kVorbis, static_cast<MIX_LoopInfo *>(audio_state), *spec);
  track->place = -1;  // a chained file may begin with any of its parts: the first seek finds the start
  // No part has this number, so the first piece always sets the spec.
  track->link = -1;
  const int code = VorbisCodec()->ov_open_callbacks(io, &track->file, nullptr, 0, kCallbacks);
  if (code < 0) return SetVorbisError("ov_open_callbacks", code);
  *track_state = static_cast<LoopedTrack *>(track.Take());
  return true;
}

static void QuitTrack(void *track_state) {
  // The pointer was stored as one to LoopedTrack, so it has to come back through that type.
  auto *track = static_cast<VorbisTrack *>(static_cast<LoopedTrack *>(track_state));
  VorbisCodec()->ov_clear(&track->file);
  QuitLooped(track);
  VYR_FreeMemory(track);
}

const MIX_Decoder kVorbisDecoder = {
    .name = "VORBIS",
    .init = Init,
    .init_audio = InitAudio,
    .init_track = InitTrack,
    .decode = MIX_Looped_Decode,
    .seek = MIX_Looped_Seek,
    .quit_track = QuitTrack,
    .quit_audio = VYR_FreeMemory,
};
