// Mixers, their tracks, groups and tags. All fields are guarded by the room's lock.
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
// It stays as long as the mixer, and so does its name behind it.
struct Tag {
  Tag *next;
  Tagging *first, **end;  // in the order in which the tracks got it
  char name[1];
};

struct MIX_Mixer : Mortal {
  Link<MIX_Mixer> link;
  VYR_AudioStream *output;      // null once vyr3 has ended its audio
  bool on_device, holds_audio;  // the latter is one of vyr3's references
  VYR_AudioSpec spec;           // the mix: floats
  VYR_AudioSpec output_spec;    // what comes out
  float ratio, current_ratio;   // what is wanted of the output stream, and what it has
  VYR_PropertiesID properties;
  MIX_Group *groups, *default_group;  // the newest first, so the default group is the last
  MIX_Track *tracks, *idle;           // idle: stopped ones of the mixer's own
  Tag *tags;
  SpeakerLayout speakers;
  float gain;
  MIX_PostMixCallback callback;
  void *userdata;
  bool mixing;
  int64_t silent;                 // frames that were mixed since the last one that a track gave
  SampleBuffer mix, track_input;  // for the pass; for the track in it
};

struct MIX_Group : Mortal {
  Link<MIX_Group> link;
  MIX_Mixer *mixer;
  MIX_Track *tracks;
  VYR_PropertiesID properties;
  MIX_GroupMixCallback callback;
  void *userdata;
};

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
  bool pulling;  // the pass has the output in hand

  unsigned turn;   // grows with all that makes a running pass drop what it has in hand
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
void UpdateTrackOutput(MIX_Track *track);                                  // after a change of mix or placement
int64_t TrackFrames(const MIX_Track *track, int64_t ms);                   // -1 without an input, or with an error

// ---- play.cpp ----

// What the options of a start say, in frames.
struct PlayOptions {
  int loops, start_order;
  int64_t start, loop_start, max_frame, fade_in, silence;
  float fade_in_gain;
  bool halts;
};
struct Start {
  MIX_Track *track;
  PlayOptions options;
  Input *input;
  unsigned turn;
  bool good;
};
Start PrepareStart(MIX_Track *track, VYR_PropertiesID options);
// Starts all in the same pass. False with an error when one failed.
bool RunStarts(const InRoom &inside, Start *starts, size_t count);
void StopTrack(MIX_Track *track, int64_t fade_out_frames);
void PauseTrack(MIX_Track *track);
void ResumeTrack(MIX_Track *track);
// The get callback of a track's stream.
void FeedTrack(void *track, VYR_AudioStream *stream, int additional_amount, int total_amount);

// ---- mix.cpp ----

// The get callback of an output stream.
void FeedMixer(void *mixer, VYR_AudioStream *stream, int additional_amount, int total_amount);

// ---- group.cpp, tag.cpp ----

MIX_Group *CreateGroup(MIX_Mixer *mixer);            // null with an error
void MoveTrack(MIX_Track *track, MIX_Group *group);  // at once: nobody may be walking
void UntagTrack(MIX_Track *track, const Tag *tag);   // null: all tags
void FreeTags(MIX_Mixer *mixer);

// ---- position.cpp ----

void BuildSpeakerLayout(SpeakerLayout *layout, int channels);
void UpdatePan(MIX_Track *track);  // for its placement, in the mix as it is now
