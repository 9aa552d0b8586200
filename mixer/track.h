// Mixers, their tracks, groups and tags. All fields are guarded by the room's lock; but the pass works without it on
// the track that it has in hand.
#pragma once
#include "base/owner.h"
#include "input.h"
#include "room.h"

// Memory for samples, which grows with what is asked for.
class SampleBuffer {
 public:
  // Null without memory; what was in it is lost.
  float *Get(size_t samples) {
    if (samples <= size_) return samples_.Get();
    samples_.Reset();
    samples_.Reset(static_cast<float *>(VYR_AllocateMemory(samples * sizeof(float))));
    size_ = samples_ ? samples : 0;
    return samples_.Get();
  }

 private:
  OwnedMemory<float> samples_;
  size_t size_ = 0;
};

// Which speakers play what comes from where: for the mixes with more than three channels, whose speakers form a ring.
struct SpeakerLayout {
  int channels;
  uint8_t pairs[36];     // for each 10 degrees, the pair of speakers around them
  float inverses[7][4];  // of each pair's matrix
};

// A track's membership in a tag.
struct Tagging : Mortal {
  Link<Tagging> of_track, of_tag;
  MIX_Track *track;
  struct Tag *tag;
};
// It stays as long as any track has it, and so does its name behind it.
struct Tag {
  Tagging *first, **end;  // in the order in which the tracks got it
  char name[1];
};

struct MIX_Mixer : Mortal {
  Link<MIX_Mixer> link;
  Area own_area;                // the mixer's and all that belongs to it
  VYR_AudioStream *output;      // null once vyr3 has ended its audio
  bool on_device, holds_audio;  // the latter is one of vyr3's references
  VYR_AudioSpec spec;           // the mix: floats
  VYR_AudioSpec output_spec;    // what comes out
  float ratio, current_ratio;   // what is wanted of the output stream, and what it has
  VYR_PropertiesID properties;
  MIX_Group *groups, *default_group;  // the newest first, so the default group is the last
  MIX_Track *tracks, *idle;           // idle: stopped ones of the mixer's own
  VYR_PropertiesID tags;              // from name to Tag; 0 as long as there are none
  SpeakerLayout speakers;
  float gain;
  MIX_PostMixCallback callback;
  void *userdata;
  int64_t silent;                 // frames that were mixed since the last one that a track gave
  SampleBuffer mix, track_input;  // for the pass; for the track in it

  Use *mixing;   // of the pass; null: there is none
  int64_t pass;  // its number, from 1
  Use *work;     // of the track that it mixes
  int mixed;     // how many of them it has had
  Use lock;      // of MIX_LockMixer
  int locks;     // how often that thread has it
};

struct MIX_Group : Mortal {
  Link<MIX_Group> link;
  MIX_Mixer *mixer;
  MIX_Track *tracks;
  VYR_PropertiesID properties;
  MIX_GroupMixCallback callback;
  void *userdata;
};

// Whether the pass is further out on this thread, which sits in a callback.
inline bool MixesHere(const MIX_Mixer *mixer) { return mixer->mixing && mixer->mixing->thread == FindTask(nullptr); }

enum TrackState : uint8_t { kStopped, kPaused, kPlaying };
enum Placement { kPlain, kStereo, k3D };
struct Pan {
  Placement placement;
  float gains[2];   // of two channels, or of one at two speakers; kPlain has none
  int speakers[2];  // the channels of the mix that they go to
};

struct MIX_Track : Mortal {
  // First what a pass asks of each track, also of those that don't play.
  Link<MIX_Track> of_group;
  TrackState state;
  bool draining;  // it has stopped, but its last frames may still be in the stream
  int seeking;    // those who move the input without the lock; the track is silent meanwhile

  Link<MIX_Track> of_mixer;
  MIX_Mixer *mixer;
  MIX_Group *group, *wanted_group;
  MIX_Track *next_idle;
  VYR_PropertiesID properties;
  Tagging *taggings;

  Input *input;
  VYR_AudioStream *stream;  // makes the output of the input's floats, with the track's gain, rate and channel map
  VYR_AudioSpec spec;       // of these floats
  VYR_AudioSpec output;
  // The pass alone touches the stream, and does there what calls want of it.
  bool clears;     // drops what is in it
  bool renews;     // what is in it ends here; from now on it takes the input's floats
  bool mapped;     // it has a channel map
  bool in_stream;  // something may be in it
  float gain, current_gain, ratio, current_ratio;
  int missing;  // frames that it would have needed for all that was asked of it

  unsigned turn;        // grows with all that makes a running pass drop what it has in hand
  unsigned start_turn;  // somebody is about to start it, unless another turn has come; 0: nobody
  unsigned stops;       // grows with calls that silence it at once
  bool untold;          // its stopped callback is still to come
  bool kept_playing;    // in the next one, whatever its state is by now
  int64_t kept_pass;

  bool internal;   // made by MIX_PlayAudio
  bool halts;      // when its input is exhausted; else it waits for more
  int empty_ends;  // how often the input ended without a frame in between
  int loops;
  int64_t position, loop_start, max_frame;
  int64_t armed_silence, silence;  // frames that will follow the input, and those that are following
  int fade;                        // 1 in, -1 out, 0 none
  int fade_frames, fade_left;
  float fade_from, fade_to;  // gains

  Pan pan;
  MIX_Point3D place;
  MIX_StereoGains sides;

  MIX_TrackMixCallback raw, cooked;
  MIX_TrackStoppedCallback stopped;
  void *raw_userdata, *cooked_userdata, *stopped_userdata;
};

// ---- track.cpp ----

MIX_Track *CreateTrack(MIX_Mixer *mixer);  // null with an error
void DestroyTrack(const InRoom &inside, MIX_Track *track);
void SetTrackInput(const InRoom &inside, MIX_Track *track, Input *input);  // null: none
bool SetTrackGain(MIX_Track *track, float gain);                           // false with an error
int64_t TrackFrames(const MIX_Track *track, int64_t ms);                   // -1 without an input, or with an error

// ---- play.cpp ----

struct PlayTime {
  int64_t frames;  // of the track's input
  bool in_ms;      // they still are milliseconds
};
// What the options of a start say.
struct PlayOptions {
  int loops = 0, start_order = -1;
  PlayTime start = {}, loop_start = {}, end = {-1}, fade_in = {}, silence = {};
  float fade_in_gain = 0;
  bool halts = true;
};
// Not in the room: another thread may have locked the options while it calls the mixer.
PlayOptions ReadPlayOptions(VYR_PropertiesID options);

struct Start {
  MIX_Track *track;
  PlayOptions options;  // all in frames
  Input *input;
  unsigned turn;
  bool good;
};
Start PrepareStart(MIX_Track *track, const PlayOptions &options);
// Starts them; together: in the same pass. All are of one mixer. False with an error when one failed.
bool RunStarts(const InRoom &inside, MIX_Mixer *mixer, Start *starts, size_t count, bool together);
// Stops the track at once, or fades it out first. Silenced tracks need EndStop, when all that should stop together
// have.
void BeginStop(MIX_Track *track, int64_t fade_out_frames);
// Tells the application, and waits for callbacks of the track on other threads.
void EndStop(const InRoom &inside, MIX_Track *track);
void StopAll(const InRoom &inside, MIX_Mixer *mixer, int64_t fade_out_ms);
// For a change of several tracks: who was not yet heard in this pass takes part in it like those that were.
void KeepForThisPass(MIX_Track *track);
void PauseTrack(MIX_Track *track);
void ResumeTrack(MIX_Track *track);
bool Plays(const MIX_Track *track);  // in this pass
// Gives that many frames of the input, if there are as many, to the track's stream, or out if it isn't null. Returns
// how many. Only for the pass.
int FeedTrack(MIX_Track *track, int missing, float *out);

// ---- mix.cpp ----

// The get callback of an output stream.
void FeedMixer(void *mixer, VYR_AudioStream *stream, int additional_amount, int total_amount);

// After a change of mix or placement. Not while the pass works on the track.
void UpdateTrackOutput(MIX_Track *track);

// The application is called about the track that the pass has in hand, or gives its sound: calls may change it, and the
// pass goes on with what they made of it. Made without the lock.
class OutOfHand {
 public:
  explicit OutOfHand(const MIX_Track *track, Purpose purpose = kMixing);
  ~OutOfHand();
  const InRoom &Inside() const { return inside_; }

 private:
  InRoom inside_;
  MIX_Mixer *mixer_;
};

// ---- group.cpp, tag.cpp ----

MIX_Group *CreateGroup(MIX_Mixer *mixer);            // null with an error
void MoveTrack(MIX_Track *track, MIX_Group *group);  // at once: nobody may be walking
void UntagTrack(MIX_Track *track);                   // takes all tags away

// ---- position.cpp ----

void BuildSpeakerLayout(SpeakerLayout *layout, int channels);
void UpdatePan(MIX_Track *track);  // for its placement, in the mix as it is now
