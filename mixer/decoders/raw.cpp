// Samples without any header. Only for who asks for it by name, as the loader does for sounds that it has decoded.
#include <vyr3/string.h>

#include <algorithm>

#include "../stream_part.h"
#include "base/errors.h"
#include "base/owner.h"
#include "samples.h"

namespace {

// Plays in one of two ways. With memory, Decode hands out pointers into it and next says where.
// Without, it reads from io, whose own place counts, and next plays no part.
struct RawTrack {
  VYR_IOStream *io;
  VYR_AudioSpec spec;
  const uint8_t *memory;  // of the stream, if its data lies there and stays
  size_t size;
  int64_t next;  // byte
};

bool MIX_RAW_InitAudio(VYR_IOStream *io, VYR_AudioSpec *spec, VYR_PropertiesID props, int64_t *duration_frames,
                       void **) {
  // The comparison is not 0 for other names. Those are turned down without an error.
  if (!io || VYR_CompareStringsCaseless(VYR_GetStringProperty(props, MIX_PROP_AUDIO_DECODER_STRING, ""), "raw"))
    return false;
  const int64_t format = VYR_GetNumberProperty(props, MIX_PROP_DECODER_FORMAT_NUMBER, -1),
                channels = VYR_GetNumberProperty(props, MIX_PROP_DECODER_CHANNELS_NUMBER, -1),
                freq = VYR_GetNumberProperty(props, MIX_PROP_DECODER_FREQ_NUMBER, -1);
  // The cast drops numbers that the type can't hold, and the name those that belong to no format.
  const bool known = format == VYR_AudioFormat(format) &&
                     VYR_CompareStrings(VYR_GetAudioFormatName(VYR_AudioFormat(format)), "VYR_AUDIO_UNKNOWN");
  if (!known || channels <= 0 || freq <= 0)
    return VYR_SetError("Requested RAW decoder but didn't provide PCM format information");
  *spec = {VYR_AudioFormat(format), int(std::min<int64_t>(channels, INT32_MAX)), int(freq)};
  // Has to come before the division below: with at least one channel a frame has a size.
  if (!CheckSoundSpec(*spec)) return false;
  // Bytes that fill no frame aren't counted: 1003 bytes with frames of 4 make 250 frames.
  const int64_t size = VYR_GetIOSize(io);
  *duration_frames = size < 0 ? -1 : size / VYR_AUDIO_FRAMESIZE(*spec);
  return true;
}

bool MIX_RAW_InitTrack(void *, VYR_IOStream *io, const VYR_AudioSpec *spec, VYR_PropertiesID props,
                       void **track_state) {
  RawTrack *track = AllocateRecord<RawTrack>();
  if (!track) return false;
  track->io = io;
  track->spec = *spec;
  // The application may free what lies behind a stream of its own before the last frame is heard.
  if (io != VYR_GetPointerProperty(props, MIX_PROP_AUDIO_LOAD_IOSTREAM_POINTER, nullptr))
    track->memory = static_cast<const uint8_t *>(MIX_GetIOStreamMemory(io, &track->size));
  *track_state = track;
  return true;
}

bool MIX_RAW_Decode(void *track_state, VYR_AudioStream *stream) {
  constexpr size_t kMost = 65536;
  auto track = static_cast<RawTrack *>(track_state);
  const size_t frame_size = size_t(VYR_AUDIO_FRAMESIZE(track->spec));
  // No memory to point into, so the frames are read and copied. The end of the stream is the
  // limit.
  if (!track->memory) return PutFrames(stream, track->io, PlainKind(track->spec.format), track->spec, INT64_MAX) > 0;
  // A place behind the end leaves 0 instead of wrapping round.
  const size_t left = track->size - size_t(std::min<uint64_t>(uint64_t(track->next), track->size));
  // Whole frames, or the channels would shift: with frames of 6 bytes 65536 becomes 65532. A torn
  // frame at the end gives 0, and playing stops.
  const size_t size = std::min(left, kMost) / frame_size * frame_size;
  const uint8_t *data = track->memory + track->next;
  track->next += int64_t(size);
  // The stream keeps pointing to the data, which must stay until it is heard.
  return size && VYR_PutAudioStreamDataNoCopy(stream, data, int(size), nullptr, nullptr);
}

bool MIX_RAW_Seek(void *track_state, int64_t frame) {
  auto track = static_cast<RawTrack *>(track_state);
  // Moves io in both cases, and refuses a frame whose byte would overflow, so the product below is
  // in range.
  if (!SeekFrame(track->io, 0, frame, VYR_AUDIO_FRAMESIZE(track->spec))) return false;
  const int64_t place = frame * VYR_AUDIO_FRAMESIZE(track->spec);
  // A stream may stop at its end without an error, which shows in its place.
  if (VYR_TellIO(track->io) != place) return VYR_SetError("Seek past end of file");
  track->next = place;
  return true;
}

// InitAudio stores no state, so there is nothing to free.
void MIX_RAW_QuitAudio(void *) {}

}  // namespace

// A track owns nothing besides its own record, so freeing that is enough.
const MIX_Decoder kRawDecoder = {"RAW",        nullptr, MIX_RAW_InitAudio, MIX_RAW_InitTrack, MIX_RAW_Decode,
                                 MIX_RAW_Seek, nullptr, VYR_FreeMemory,    MIX_RAW_QuitAudio, nullptr};
