// Tags: names by which an application calls many tracks at once. Any thread.
#include <cstring>

#include "base/list.h"
#include "track.h"

static Tag *FindTag(const MIX_Mixer *mixer, const char *name) {
  Tag *tag = mixer->tags;
  while (tag && strcmp(tag->name, name)) tag = tag->next;
  return tag;
}

static Tag *GetTag(MIX_Mixer *mixer, const char *name) {
  if (Tag *known = FindTag(mixer, name)) return known;
  const size_t length = strlen(name);
  auto tag = static_cast<Tag *>(VYR_AllocateZeroedMemory(1, sizeof(Tag) + length));
  if (!tag) return nullptr;
  memcpy(tag->name, name, length);
  tag->end = &tag->first;
  tag->next = mixer->tags;
  return mixer->tags = tag;
}

void FreeTags(MIX_Mixer *mixer) {
  while (Tag *tag = mixer->tags) {
    mixer->tags = tag->next;
    VYR_FreeMemory(tag);
  }
}

// ---- Taggings ----

static Tagging *FindTagging(const MIX_Track *track, const Tag *tag) {
  Tagging *tagging = track->taggings;
  while (tagging && (tagging->dead || tagging->tag != tag)) tagging = tagging->of_track.next;
  return tagging;
}

static void SettleTagging(Mortal *record) {
  auto tagging = static_cast<Tagging *>(record);
  if (!tagging->of_tag.next) tagging->tag->end = tagging->of_tag.place;
  Remove<&Tagging::of_tag>(tagging);
  Remove<&Tagging::of_track>(tagging);
}

static void FreeTagging(Mortal *record) { VYR_FreeMemory(record); }

bool MIX_TagTrack(MIX_Track *track, const char *name) {
  InRoom inside;
  if (!inside.Allows(track, "track")) return false;
  if (!name) return InvalidParameter("tag");
  Tag *tag = GetTag(track->mixer, name);
  if (!tag) return false;
  if (FindTagging(track, tag)) return true;
  Tagging *tagging = AllocateRecord<Tagging>();
  if (!tagging) return false;
  tagging->opener = current_opener;
  tagging->settle = SettleTagging;
  tagging->free = FreeTagging;
  tagging->track = track;
  tagging->tag = tag;
  Insert<&Tagging::of_track>(&track->taggings, tagging);
  Insert<&Tagging::of_tag>(tag->end, tagging);
  tag->end = &tagging->of_tag.next;
  return true;
}

void UntagTrack(MIX_Track *track, const Tag *tag) {
  for (Tagging *tagging = track->taggings; tagging; tagging = tagging->of_track.next)
    if (!tagging->dead && (!tag || tagging->tag == tag)) Bury(tagging);
}

void MIX_UntagTrack(MIX_Track *track, const char *name) {
  InRoom inside;
  if (!inside.Allows(track, "track")) return;
  const Tag *tag = name ? FindTag(track->mixer, name) : nullptr;
  if (tag || !name) UntagTrack(track, tag);
}

// ---- Lists for the application ----

char **MIX_GetTrackTags(MIX_Track *track, int *count) {
  if (count) *count = 0;
  InRoom inside;
  if (!inside.Allows(track, "track")) return nullptr;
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

static bool CheckTag(const InRoom &inside, const MIX_Mixer *mixer, const char *tag) {
  return inside.Allows(mixer, "mixer") && (tag || InvalidParameter("tag"));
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
  InRoom inside;
  if (!CheckTag(inside, mixer, tag)) return false;
  List<Start> starts;
  ForEachTagged(mixer, tag, [&](MIX_Track *track) {
    if (track->input) starts.Push(PrepareStart(track, options));
  });
  return !starts.Failed() && RunStarts(inside, starts.Data(), starts.Count());
}

bool MIX_StopTag(MIX_Mixer *mixer, const char *tag, int64_t fade_out_ms) {
  InRoom inside;
  if (!CheckTag(inside, mixer, tag)) return false;
  ForEachTagged(mixer, tag, [&](MIX_Track *track) { StopTrack(track, TrackFrames(track, fade_out_ms)); });
  return true;
}

bool MIX_PauseTag(MIX_Mixer *mixer, const char *tag) {
  InRoom inside;
  if (!CheckTag(inside, mixer, tag)) return false;
  ForEachTagged(mixer, tag, PauseTrack);
  return true;
}

bool MIX_ResumeTag(MIX_Mixer *mixer, const char *tag) {
  InRoom inside;
  if (!CheckTag(inside, mixer, tag)) return false;
  ForEachTagged(mixer, tag, ResumeTrack);
  return true;
}

bool MIX_SetTagGain(MIX_Mixer *mixer, const char *tag, float gain) {
  InRoom inside;
  if (!CheckTag(inside, mixer, tag)) return false;
  ForEachTagged(mixer, tag, [&](MIX_Track *track) { MIX_SetTrackGain(track, gain); });
  return true;
}
