// Plays files piece by piece, round their loops.
#include "looped.h"

#include <algorithm>
#include <cstring>

#include "base/numbers.h"

// Feeds a stream from a file that is decoded in pieces, while position counts frames over all
// passes of a loop. For each call MIX_Looped_Decode has FindPassage turn position into a place in
// the file, takes the frames there from the kept copy of a short loop or from the piece that
// HoldPlace fetches through read and seek, and gives them to Put, which orders the channels.
// SettleLoop has to come first: FindPassage divides by the length of an active loop, and
// SettleLoop switches off those without a positive one.
int64_t SettleLoop(MIX_LoopInfo *loop, VYR_PropertiesID props, int64_t frames) {
  // Unknown frames are -1, so a loop that ends at 0 or later is switched off then, too.
  if (loop->length <= 0 || loop->end > frames) loop->active = false;
  if (VYR_GetBooleanProperty(props, MIX_PROP_AUDIO_LOAD_IGNORE_LOOPS_BOOLEAN, false)) loop->active = false;
  if (!loop->active) return frames;
  int64_t more, all;
  // With 1000 frames, a length of 400 and a count of 3, more is 800 and 1800 are heard.
  if (loop->count > 0 && CheckedMultiply(loop->length, loop->count - 1, &more) && CheckedAdd(frames, more, &all))
    return all;
  // A count too large for 64 bits ends here as well. FindPassage must then see it as endless, or
  // it would contradict the duration returned.
  loop->count = -1;
  return MIX_DURATION_INFINITE;
}

namespace {
// Where in the file playback is, and how far it goes on there.
struct Passage {
  int64_t place, length;
};
}  // namespace

// With start 100, length 50 and count 3, position 170 is 70 inside: place 120, with 30 frames to
// go. Position 230 is in the third pass: place 130, and on to the end of the file.
static Passage FindPassage(const MIX_LoopInfo &loop, int64_t position) {
  constexpr int64_t kToTheEnd = INT64_MAX;
  if (!loop.active) return {position, kToTheEnd};
  const int64_t inside = position - loop.start;
  // The last pass doesn't turn back but plays on behind the loop. A count of 1 gets here even
  // before the loop, since the division rounds towards 0.
  if (loop.count > 0 && inside / loop.length >= loop.count - 1)
    return {position - loop.length * (loop.count - 1), kToTheEnd};
  if (inside < 0) return {position, loop.end - position};
  return {loop.start + inside % loop.length, loop.length - inside % loop.length};
}

// For each channel of the stream, the file's that it plays; -1: silence. Where a stream of as many channels has no
// centre, it gets one.
static int MapChannels(ChannelOrder order, int channels, const int8_t **map) {
  static constexpr int8_t kSame[] = {0, 1, 2, 3, 4, 5, 6, 7};
  static constexpr int8_t kFlac3[] = {0, 1, 2, -1, -1, -1}, kFlac5[] = {0, 1, 2, -1, 3, 4};
  static constexpr int8_t kVorbis3[] = {0, 2, 1, -1, -1, -1}, kVorbis5[] = {0, 2, 1, -1, 3, 4},
                          kVorbis6[] = {0, 2, 1, 5, 3, 4}, kVorbis7[] = {0, 2, 1, 6, 5, 3, 4},
                          kVorbis8[] = {0, 2, 1, 7, 5, 6, 3, 4};
  // First index: the value of ChannelOrder, so the rows must stay in its order. Second: the file's
  // channels, up to 8.
  static constexpr const int8_t *kMaps[][9] = {
      {kSame, kSame, kSame, kFlac3, kSame, kFlac5, kSame, kSame, kSame},
      {kSame, kSame, kSame, kVorbis3, kSame, kVorbis5, kVorbis6, kVorbis7, kVorbis8}};
  *map = kMaps[int(order)][channels];
  return channels == 3 || channels == 5 ? 6 : channels;
}

static bool AreSame(const VYR_AudioSpec &a, const VYR_AudioSpec &b) {
  return a.format == b.format && a.channels == b.channels && a.freq == b.freq;
}

static bool Put(LoopedTrack *track, VYR_AudioStream *stream, const VYR_AudioSpec &spec, const void *const *from,
                int frames) {
  const int8_t *map;
  VYR_AudioSpec source = spec;
  source.channels = MapChannels(track->order, source.channels, &map);
  if (!AreSame(source, track->source)) {
    if (!VYR_SetAudioStreamFormat(stream, &source, nullptr)) return false;
    // Noted after the stream took it, so that a refused format is tried again with the next piece.
    track->source = source;
  }
  const void *channels[8];
  for (int i = 0; i < source.channels; ++i) channels[i] = map[i] < 0 ? nullptr : from[map[i]];
  return VYR_PutAudioStreamPlanarData(stream, channels, source.channels, frames);
}

// Moves the pointers on instead of the samples. It leaves place alone, so a seek that trims must
// end with the piece beginning where it was asked to go.
int TrimPiece(LoopedTrack *track, int64_t frames) {
  const int dropped = int(std::min<int64_t>(frames, track->frames));
  track->frames -= dropped;
  for (int i = 0; i < track->spec.channels; ++i)
    track->channels[i] =
        static_cast<const char *>(track->channels[i]) + dropped * VYR_AUDIO_BYTESIZE(track->spec.format);
  return dropped;
}

// The seek may already bring the first piece.
static bool MoveTo(LoopedTrack *track, int64_t place) {
  // Cleared before the seek, which may set it again by reading.
  track->frames = 0;
  track->place = track->seek(track, place) ? place : -1;
  return track->place >= 0;
}

// A place inside the piece costs nothing, the one right behind it just a read, and others a seek.
static bool HoldPlace(LoopedTrack *track, int64_t place) {
  const int64_t next = track->place + track->frames;
  if (place >= track->place && place < next) return true;
  if (place != next && !MoveTo(track, place)) return false;
  if (track->frames && place == track->place) return true;
  track->place = place;
  // If the read fails, the piece is empty and ends at place, so another try reads on without a
  // seek.
  track->frames = 0;
  return track->read(track);
}

// Keeps what is heard of a short loop, from its start on and without gaps.
static void Keep(LoopedTrack *track, int64_t place, const void *const *channels, int frames) {
  constexpr int64_t kShort = 4096;
  const MIX_LoopInfo &loop = *track->loop;
  if (!loop.active || loop.length > kShort || place >= loop.end || place + frames <= loop.start) return;
  const int sample = int(VYR_AUDIO_BYTESIZE(track->spec.format));
  // For a loop from 1000 and a piece of 512 frames from 900, the first 100 are skipped and up to
  // 412 kept.
  const int before = int(std::max<int64_t>(loop.start - place, 0));
  // The piece holds the loop's start, so the copy begins anew, whatever it had.
  if (place <= loop.start) {
    VYR_FreeMemory(track->kept);
    track->kept = static_cast<char *>(VYR_AllocateMemory(size_t(loop.length) * sample * track->spec.channels));
    track->kept_spec = track->spec;
    track->kept_frames = 0;
  }
  // After a gap or a change of format nothing is added, and a copy that isn't full is not played.
  if (!track->kept || place + before != loop.start + track->kept_frames || !AreSame(track->kept_spec, track->spec))
    return;
  const int more = int(std::min<int64_t>(frames - before, loop.length - track->kept_frames));
  for (int i = 0; i < track->spec.channels; ++i) {
    // Each channel has loop.length frames of its own, one channel behind the other.
    memcpy(track->kept + (i * loop.length + track->kept_frames) * sample,
           static_cast<const char *>(channels[i]) + before * sample, size_t(more) * sample);
  }
  track->kept_frames += more;
}

bool MIX_Looped_Decode(void *track_state, VYR_AudioStream *stream) {
  auto *track = static_cast<LoopedTrack *>(track_state);
  const MIX_LoopInfo &loop = *track->loop;
  const Passage passage = FindPassage(loop, track->position);
  // The copy ends where the loop does, so it can't serve the last pass, whose length is kToTheEnd.
  const bool kept = loop.active && track->kept_frames == loop.length && passage.place >= loop.start &&
                    passage.length == loop.end - passage.place;
  if (!kept && !HoldPlace(track, passage.place)) return false;

  const VYR_AudioSpec spec = kept ? track->kept_spec : track->spec;
  // Where the passage begins, counted from the start of the copy or of the piece.
  const int64_t first = passage.place - (kept ? loop.start : track->place);
  const int frames = int(std::min(passage.length, kept ? loop.length : track->frames - first));
  const void *channels[8];
  for (int i = 0; i < spec.channels; ++i) {
    const void *start = kept ? track->kept + i * loop.length * VYR_AUDIO_BYTESIZE(spec.format) : track->channels[i];
    channels[i] = static_cast<const char *>(start) + first * VYR_AUDIO_BYTESIZE(spec.format);
  }
  if (!kept) Keep(track, passage.place, channels, frames);
  track->position += frames;
  return Put(track, stream, spec, channels, frames);
}

bool MIX_Looped_Seek(void *track_state, int64_t frame) {
  auto *track = static_cast<LoopedTrack *>(track_state);
  const int64_t place = FindPassage(*track->loop, frame).place;
  // The place right behind the piece needs no seek, as HoldPlace reads on from there.
  if ((place < track->place || place > track->place + track->frames) && !MoveTo(track, place)) return false;
  track->position = frame;
  return true;
}
