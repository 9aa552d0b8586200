// MPEG audio: MP3 files and their older relatives. One thread a track.
#ifdef HAVE_MPG123
#include <mpg123.h>
#include <vyr3/string.h>

#include "../decoder.h"
#include "base/errors.h"
#include "base/owner.h"
#include "base/stream.h"

using Handle = Owner<mpg123_handle, mpg123_delete>;

// function has the place for the text of the error.
static bool SetMpegError(const char *function, mpg123_handle *handle, int code) {
  // MPG123_ERR just says that the handle knows more. Other codes have a text of their own.
  return VYR_SetError(function, code == MPG123_ERR ? mpg123_strerror(handle) : mpg123_plain_strerror(code));
}

// Nothing read means the end for mpg123, so an error of the stream has to become -1.
static ssize_t Read(void *stream, void *to, size_t size) {
  auto *io = static_cast<VYR_IOStream *>(stream);
  const size_t got = VYR_ReadIO(io, to, size);
  return got || VYR_GetIOStatus(io) != VYR_IO_STATUS_ERROR ? ssize_t(got) : -1;
}
static off_t Seek(void *io, off_t offset, int whence) {
  return off_t(VYR_SeekIO(static_cast<VYR_IOStream *>(io), offset, whence));
}

// Gives a handle that the caller must delete, or null with the error set. The stream stays the
// caller's.
static mpg123_handle *OpenWith(long flags, VYR_IOStream *io) {
  constexpr int kEncodings =
      MPG123_ENC_SIGNED_8 | MPG123_ENC_UNSIGNED_8 | MPG123_ENC_SIGNED_16 | MPG123_ENC_SIGNED_32 | MPG123_ENC_FLOAT_32;
  int code = MPG123_OK;
  Handle handle(mpg123_new(nullptr, &code));
  if (!handle) return VYR_SetError("mpg123_new failed"), nullptr;
  mpg123_param(handle.Get(), MPG123_ADD_FLAGS, MPG123_QUIET | flags, 0);
  // A frame may need the data of many small ones before it: seeks start with these.
  mpg123_param(handle.Get(), MPG123_PREFRAMES, 32, 0);
  // Takes code by reference, so it reports what the call just before it returned. The handle is
  // deleted when the function returns.
  auto failed = [&](const char *function) { return SetMpegError(function, handle.Get(), code), nullptr; };
  // Without a function for cleaning up, deleting the handle leaves the stream open. The reader has
  // to be in place before mpg123_open_handle.
  if ((code = mpg123_replace_reader_handle(handle.Get(), Read, Seek, nullptr)))
    return failed("mpg123_replace_reader_handle: %s");
  // Forbids every format first, so that the loop below allows just the encodings that ReadFormat
  // can translate. kEncodings and kFormats must list the same ones.
  if ((code = mpg123_format_none(handle.Get()))) return failed("mpg123_format_none: %s");
  const long *rates;
  size_t count;
  mpg123_rates(&rates, &count);
  for (size_t i = 0; i < count; ++i) mpg123_format(handle.Get(), rates[i], MPG123_MONO | MPG123_STEREO, kEncodings);
  if ((code = mpg123_open_handle(handle.Get(), io))) return failed("mpg123_open_handle: %s");
  return handle.Take();
}

static bool ReadFormat(mpg123_handle *handle, VYR_AudioSpec *spec) {
  static constexpr struct {
    int encoding;
    VYR_AudioFormat format;
  } kFormats[] = {{MPG123_ENC_SIGNED_16, VYR_AUDIO_S16},
                  {MPG123_ENC_SIGNED_32, VYR_AUDIO_S32},
                  {MPG123_ENC_FLOAT_32, VYR_AUDIO_F32},
                  {MPG123_ENC_UNSIGNED_8, VYR_AUDIO_U8},
                  {MPG123_ENC_SIGNED_8, VYR_AUDIO_S8}};
  long rate;
  int channels, encoding;
  if (int code = mpg123_getformat(handle, &rate, &channels, &encoding))
    return SetMpegError("mpg123_getformat: %s", handle, code);
  *spec = {VYR_AUDIO_UNKNOWN, channels, int(rate)};
  // An encoding that isn't in the table would leave VYR_AUDIO_UNKNOWN in spec.
  for (const auto &known : kFormats)
    if (known.encoding == encoding) spec->format = known.format;
  return true;
}

// Nothing or a tag, where the application wanted the loader to leave tags alone.
static bool IsEndOfMusic(VYR_IOStream *io, int64_t place) {
  // place is the size of the first frame, and it is compared with the whole file: the frame must
  // start at byte 0.
  if (place == VYR_GetIOSize(io)) return true;
  return VYR_SeekIO(io, place, VYR_IO_SEEK_START) == place &&
         (StartsWith(io, "TAG", 3) || StartsWith(io, "APETAGEX", 8));
}

// A file of a single frame: the library wants to see the next one, unless it is told not to.
static mpg123_handle *OpenFrame(VYR_IOStream *io, VYR_AudioSpec *spec) {
  mpg123_frameinfo info;
  // The attempt before has moved the stream, so it goes back to the start.
  Handle handle(VYR_SeekIO(io, 0, VYR_IO_SEEK_START) == 0 ? OpenWith(MPG123_NO_READAHEAD, io) : nullptr);
  if (!handle || !ReadFormat(handle.Get(), spec) || mpg123_info(handle.Get(), &info)) return nullptr;
  // IsEndOfMusic moves the stream under the new handle. Without the way back the handle would go
  // on reading at the wrong byte.
  const int64_t place = VYR_TellIO(io);
  const bool whole = IsEndOfMusic(io, info.framesize) && VYR_SeekIO(io, place, VYR_IO_SEEK_START) == place;
  return whole ? handle.Take() : nullptr;
}

static mpg123_handle *Open(VYR_IOStream *io, VYR_AudioSpec *spec) {
  constexpr int64_t kLongestFrame = 1729;
  Handle handle(OpenWith(0, io));
  if (!handle) return nullptr;
  // Small files get a second try with a handle of its own. The first one reads nothing more and
  // goes when this returns.
  if (!ReadFormat(handle.Get(), spec)) return VYR_GetIOSize(io) <= kLongestFrame ? OpenFrame(io, spec) : nullptr;
  // Now that it is known for music, what is behind any damage still plays.
  mpg123_param(handle.Get(), MPG123_RESYNC_LIMIT, -1, 0);
  return handle.Take();
}

// ---- The audio ----

static bool IsFrameHeader(const uint8_t *bytes) {
  // The usual sync is twelve set bits. E2 and E3 have eleven and stand for layer III of MPEG 2.5.
  const bool in_sync = bytes[0] == 0xFF && (bytes[1] >= 0xF0 || bytes[1] == 0xE2 || bytes[1] == 0xE3);
  // Refuses the reserved layer, the forbidden bit rate 15 and the reserved sample rate 3. FF FB 90
  // passes: its layer bits are 01, its bit rate 9 and its sample rate 0.
  return in_sync && (bytes[1] & 6) && bytes[2] >> 4 != 15 && (bytes[2] >> 2 & 3) != 3;
}

// Tags of the kind that MP3 files have are good enough, and so is the application's word.
static bool IsTrusted(VYR_PropertiesID props) {
  // The comparison gives 0 for equal names.
  return !VYR_CompareStringsCaseless(VYR_GetStringProperty(props, MIX_PROP_AUDIO_DECODER_STRING, ""), "MPG123") ||
         VYR_HasProperty(props, "VYR_mixer.metadata.id3v1.title") ||
         VYR_HasProperty(props, "VYR_mixer.metadata.id3v2.TIT2") ||
         VYR_HasProperty(props, "VYR_mixer.metadata.id3v2.TT2");
}

static bool InitAudio(VYR_IOStream *io, VYR_AudioSpec *spec, VYR_PropertiesID props, int64_t *duration_frames,
                      void **) {
  if (!IsTrusted(props)) {
    uint8_t start[4];
    // A stream with fewer than four bytes can't hold a header.
    if (ReadUpTo(io, start, sizeof start) != sizeof start) return false;
    if (!IsFrameHeader(start)) return VYR_SetError("mpg123: (Probably) not MPEG audio data");
    // Back to the start, as Open has to see the header again.
    if (VYR_SeekIO(io, 0, VYR_IO_SEEK_START) != 0) return false;
  }
  Handle handle(Open(io, spec));
  if (!handle) return false;
  // Goes through the whole file once, so the length below is counted and not estimated from the
  // first frames.
  if (int code = mpg123_scan(handle.Get())) return SetMpegError("mpg123_scan: %s", handle.Get(), code);
  const off_t frames = mpg123_length(handle.Get());
  *duration_frames = frames < 0 ? MIX_DURATION_UNKNOWN : int64_t(frames);
  return true;
}

// ---- Tracks: their state is the handle ----

static bool InitTrack(void *, VYR_IOStream *io, const VYR_AudioSpec *, VYR_PropertiesID, void **track_state) {
  // Open needs a place for the format, but it isn't used here: Decode tells the stream when the
  // format changes.
  VYR_AudioSpec spec;
  *track_state = Open(io, &spec);
  return *track_state != nullptr;
}

static bool Decode(void *track_state, VYR_AudioStream *stream) {
  auto *handle = static_cast<mpg123_handle *>(track_state);
  alignas(16) unsigned char samples[8192];
  size_t size = 0;
  const int code = mpg123_read(handle, samples, sizeof samples, &size);
  // The stream must know the new format before it gets samples in it.
  if (code == MPG123_NEW_FORMAT) {
    VYR_AudioSpec spec;
    if (!ReadFormat(handle, &spec) || !VYR_SetAudioStreamFormat(stream, &spec, nullptr)) return false;
  }
  // Comes before the code is judged, because the last samples may arrive together with
  // MPG123_DONE.
  if (size && !VYR_PutAudioStreamData(stream, samples, int(size))) return false;
  if (code == MPG123_OK || code == MPG123_NEW_FORMAT) return true;
  // The end gives false without setting an error.
  return code == MPG123_DONE ? false : SetMpegError("mpg123_read: %s", handle, code);
}

static bool SeekTrack(void *track_state, int64_t frame) {
  auto *handle = static_cast<mpg123_handle *>(track_state);
  off_t place = mpg123_seek(handle, 0, VYR_IO_SEEK_START);  // behind damage the library may have lost its count
  // Frame 0 is reached already, so it needs no second seek.
  if (place >= 0 && frame) place = mpg123_seek(handle, off_t(frame), VYR_IO_SEEK_START);
  // A negative place is the library's error code, and SetMpegError can look it up.
  if (place < 0) return SetMpegError("mpg123_seek:%s", handle, int(place));
  // Landing elsewhere is a failure too, or sound and position would no longer agree.
  return !frame || place == frame || VYR_SetError("mpg123_seek: the file is too damaged");
}

// Leaves the stream open, since OpenWith gave the library nothing to close it with.
static void QuitTrack(void *track_state) { mpg123_delete(static_cast<mpg123_handle *>(track_state)); }

const MIX_Decoder kMPG123Decoder = {
    .name = "MPG123",
    .init = [] { return mpg123_init() == MPG123_OK; },
    .init_audio = InitAudio,
    .init_track = InitTrack,
    .decode = Decode,
    .seek = SeekTrack,
    .quit_track = QuitTrack,
    .quit_audio = VYR_FreeMemory,
    .quit = mpg123_exit,
};
#endif
