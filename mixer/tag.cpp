// Tags: names by which an application calls many tracks at once. Any thread.
#include <cstring>

#include "base/list.h"
#include "track.h"

static Tag *FindTag(const MIX_Mixer *mixer, const char *name) {
  return static_cast<Tag *>(VYR_GetPointerProperty(mixer->tags, name, nullptr));
}

static Tag *GetTag(MIX_Mixer *mixer, const char *name) {
  if (Tag *known = FindTag(mixer, name)) return known;
  if (!mixer->tags && !(mixer->tags = VYR_CreateProperties())) return nullptr;
  const size_t length = strlen(name);
  auto tag = static_cast<Tag *>(VYR_AllocateZeroedMemory(1, sizeof(Tag) + length));
  if (!tag) return nullptr;
  memcpy(tag->name, name, length);
  tag->end = &tag->first;
  if (VYR_SetPointerProperty(mixer->tags, name, tag)) return tag;
  return VYR_FreeMemory(tag), nullptr;
}

static void FreeUnused(MIX_Mixer *mixer, Tag *tag) {
  if (tag->first) return;
  VYR_ClearProperty(mixer->tags, tag->name);
  VYR_FreeMemory(tag);
}

// ---- Taggings ----

// Looks at the track's tags and at the tag's tracks in turn, since one of them may have very many.
static Tagging *FindTagging(const MIX_Track *track, const Tag *tag) {
  Tagging *one = track->taggings, *other = tag->first;
  for (; one && other; one = one->of_track.next, other = other->of_tag.next) {
    if (one->tag == tag && !one->dead) return one;
    if (other->track == track && !other->dead) return other;
  }
  return nullptr;
}

static void SettleTagging(Mortal *record) {
  auto tagging = static_cast<Tagging *>(record);
  if (!tagging->of_tag.next) tagging->tag->end = tagging->of_tag.place;
  Remove<&Tagging::of_tag>(tagging);
  Remove<&Tagging::of_track>(tagging);
  FreeUnused(tagging->track->mixer, tagging->tag);
}

static void FreeTagging(Mortal *record) { VYR_FreeMemory(record); }

bool MIX_TagTrack(MIX_Track *track, const char *name) {
  InRoom inside;
  if (!inside.AllowsTrack(track)) return false;
  if (!name) return InvalidParameter("tag");
  Tag *tag = GetTag(track->mixer, name);
  if (!tag) return false;
  if (FindTagging(track, tag)) return true;
  Tagging *tagging = AllocateRecord<Tagging>();
  if (!tagging) return FreeUnused(track->mixer, tag), false;
  tagging->opener = current_opener;
  tagging->area = track->area;
  tagging->settle = SettleTagging;
  tagging->free = FreeTagging;
  tagging->track = track;
  tagging->tag = tag;
  Insert<&Tagging::of_track>(&track->taggings, tagging);
  Insert<&Tagging::of_tag>(tag->end, tagging);
  tag->end = &tagging->of_tag.next;
  return true;
}

void UntagTrack(MIX_Track *track) {
  for (Tagging *tagging = track->taggings; tagging; tagging = tagging->of_track.next) Bury(tagging);
}

void MIX_UntagTrack(MIX_Track *track, const char *name) {
  InRoom inside;
  if (!inside.AllowsTrack(track)) return;
  if (!name) return UntagTrack(track);
  const Tag *tag = FindTag(track->mixer, name);
  if (Tagging *tagging = tag ? FindTagging(track, tag) : nullptr) Bury(tagging);
}

// ---- Lists for the application ----

char **MIX_GetTrackTags(MIX_Track *track, int *count) {
  if (count) *count = 0;
  InRoom inside;
  if (!inside.AllowsTrack(track)) return nullptr;
  size_t names = 0, size = sizeof(char *);
  for (Tagging *tagging = track->taggings; tagging; tagging = tagging->of_track.next) {
    if (tagging->dead) continue;
    ++names;
    size += sizeof(char *) + strlen(tagging->tag->name) + 1;
  }
  auto list = static_cast<char **>(VYR_AllocateMemory(size));
  if (!list) return nullptr;
  char **entry = list, *text = reinterpret_cast<char *>(list + names + 1);
  for (Tagging *tagging = track->taggings; tagging; tagging = tagging->of_track.next) {
    if (tagging->dead) continue;
    *entry++ = text;
    text = stpcpy(text, tagging->tag->name) + 1;
  }
  *entry = nullptr;
  if (count) *count = int(names);
  return list;
}

// Calls function(track) for all that have the tag, in the order in which they got it. They may lose it meanwhile.
template <class Function>
static void ForEachTagged(MIX_Mixer *mixer, const char *name, Function function) {
  const Tag *tag = FindTag(mixer, name);
  for (Tagging *tagging = tag ? tag->first : nullptr; tagging; tagging = tagging->of_tag.next)
    if (!tagging->dead) function(tagging->track);
}

static size_t CountTagged(MIX_Mixer *mixer, const char *name) {
  size_t count = 0;
  ForEachTagged(mixer, name, [&](MIX_Track *) { ++count; });
  return count;
}

// The pass works on none of the mixer's tracks then.
static bool CheckTag(const InRoom &inside, MIX_Mixer *mixer, const char *tag) {
  if (!inside.Allows(mixer, "mixer")) return false;
  if (!tag) return InvalidParameter("tag");
  inside.WaitFor(mixer, kInHand);
  return inside.Allows(mixer, "mixer");
}

MIX_Track **MIX_GetTaggedTracks(MIX_Mixer *mixer, const char *tag, int *count) {
  if (count) *count = 0;
  InRoom inside;
  if (!CheckTag(inside, mixer, tag)) return nullptr;
  const size_t tracks = CountTagged(mixer, tag);
  auto list = static_cast<MIX_Track **>(VYR_AllocateZeroedMemory(tracks + 1, sizeof(MIX_Track *)));
  if (!list) return nullptr;
  MIX_Track **entry = list;
  ForEachTagged(mixer, tag, [&](MIX_Track *track) { *entry++ = track; });
  if (count) *count = int(tracks);
  return list;
}

// ---- Many tracks at once ----

bool MIX_PlayTag(MIX_Mixer *mixer, const char *tag, VYR_PropertiesID options) {
  const PlayOptions read = ReadPlayOptions(options);
  InRoom inside;
  if (!CheckTag(inside, mixer, tag)) return false;
  List<Start> starts;
  ForEachTagged(mixer, tag, [&](MIX_Track *track) {
    if (track->input) starts.Push(PrepareStart(track, read));
  });
  return !starts.Failed() && RunStarts(inside, mixer, starts.Data(), starts.Count(), true);
}

bool MIX_StopTag(MIX_Mixer *mixer, const char *tag, int64_t fade_out_ms) {
  InRoom inside;
  if (!CheckTag(inside, mixer, tag)) return false;
  ForEachTagged(mixer, tag, [&](MIX_Track *track) { BeginStop(track, TrackFrames(track, fade_out_ms)); });
  ForEachTagged(mixer, tag, [&](MIX_Track *track) { EndStop(inside, track); });
  return true;
}

static bool ApplyToTagged(MIX_Mixer *mixer, const char *tag, void (*change)(MIX_Track *track)) {
  InRoom inside;
  if (!CheckTag(inside, mixer, tag)) return false;
  ForEachTagged(mixer, tag, [&](MIX_Track *track) {
    KeepForThisPass(track);
    change(track);
  });
  return true;
}
bool MIX_PauseTag(MIX_Mixer *mixer, const char *tag) { return ApplyToTagged(mixer, tag, PauseTrack); }
bool MIX_ResumeTag(MIX_Mixer *mixer, const char *tag) { return ApplyToTagged(mixer, tag, ResumeTrack); }

bool MIX_SetTagGain(MIX_Mixer *mixer, const char *tag, float gain) {
  InRoom inside;
  if (!CheckTag(inside, mixer, tag)) return false;
  ForEachTagged(mixer, tag, [&](MIX_Track *track) { SetTrackGain(track, gain); });
  return true;
}
