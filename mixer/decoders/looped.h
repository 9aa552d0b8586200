// What the decoders of FLAC and Ogg files share: the loop that a file may ask for, and the order of its channels. One
// thread a track.
#pragma once
#include "../decoder.h"
#include "../metadata.h"
#include "base/owner.h"

// Whether the loop counts, once the file's frames are known (-1: they aren't). Returns how many will be heard.
int64_t SettleLoop(MIX_LoopInfo *loop, VYR_PropertiesID props, int64_t frames);

enum class ChannelOrder { kFlac, kVorbis };

// What a decoder's track begins with. It reads the file piece by piece, with one buffer for each channel.
struct LoopedTrack {
  // The decoder's part:
  bool (*read)(LoopedTrack *track);  // sets spec, channels and frames; false at the end, or with an error
  bool (*seek)(LoopedTrack *track, int64_t place);  // read goes on there; false with an error
  ChannelOrder order;
  const MIX_LoopInfo *loop;
  VYR_AudioSpec spec;  // with the file's own channels, 1 to 8; at first that of the audio
  const void *channels[8];
  int frames;

  // The common part:
  int64_t place;         // the piece's, in the file
  int64_t position;      // what is heard next, counted with all passes
  VYR_AudioSpec source;  // what the stream gets; at first that of the audio
  // A short loop, as far as it was heard: it would keep the file seeking.
  VYR_AudioSpec kept_spec;
  char *kept;
  int kept_frames;
};
inline void InitLooped(LoopedTrack *track, bool (*read)(LoopedTrack *), bool (*seek)(LoopedTrack *, int64_t),
                       ChannelOrder order, const MIX_LoopInfo *loop, const VYR_AudioSpec &spec) {
  *track = {read, seek, order, loop, spec, {}, 0, 0, 0, spec};
}
// Drops the piece's first frames, up to so many; returns how many.
int TrimPiece(LoopedTrack *track, int64_t frames);
inline void QuitLooped(LoopedTrack *track) { VYR_FreeMemory(track->kept); }
bool MIX_Looped_Decode(void *track_state, VYR_AudioStream *stream);
bool MIX_Looped_Seek(void *track_state, int64_t frame);
