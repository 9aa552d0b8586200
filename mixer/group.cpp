// Groups: tracks that are added up before the rest hears them. Any thread.
#include "track.h"

void MoveTrack(MIX_Track *track, MIX_Group *group) {
  if (track->group == group) return;
  if (track->group) Remove<&MIX_Track::of_group>(track);
  if (group) Insert<&MIX_Track::of_group>(&group->tracks, track);
  track->group = group;
}

static void SettleGroup(Mortal *record) {
  auto group = static_cast<MIX_Group *>(record);
  while (MIX_Track *track = group->tracks) {
    if (track->wanted_group == group) track->wanted_group = group->mixer->default_group;
    MoveTrack(track, track->wanted_group);
  }
  Remove<&MIX_Group::link>(group);
}

static void FreeGroup(Mortal *record) {
  auto group = static_cast<MIX_Group *>(record);
  VYR_DestroyProperties(group->properties);
  VYR_FreeMemory(group);
}

MIX_Group *CreateGroup(MIX_Mixer *mixer) {
  MIX_Group *group = AllocateRecord<MIX_Group>();
  if (!group) return nullptr;
  group->opener = current_opener;
  group->area = mixer->area;
  group->settle = SettleGroup;
  group->free = FreeGroup;
  group->mixer = mixer;
  Insert<&MIX_Group::link>(&mixer->groups, group);
  return group;
}

MIX_Group *MIX_CreateGroup(MIX_Mixer *mixer) {
  InRoom inside;
  MIX_Group *group = inside.Allows(mixer, "mixer") ? CreateGroup(mixer) : nullptr;
  if (group) Enter(group);
  return group;
}

void MIX_DestroyGroup(MIX_Group *group) {
  InRoom inside;
  if (!inside.Allows(FindRecord(group, SettleGroup), "group")) return;
  Bury(group);
  inside.WaitFor(group, kMixing);
}

// A pass may be on its way through the groups. If a track went over at once, it could be heard twice, or not at all.
bool MIX_SetTrackGroup(MIX_Track *track, MIX_Group *group) {
  InRoom inside;
  if (!inside.AllowsTrack(track)) return false;
  if (!group) group = track->mixer->default_group;
  if (!inside.Allows(group, "group")) return false;
  if (group->mixer != track->mixer) return VYR_SetError("Track and group are not from the same MIX_Mixer.");
  track->wanted_group = group;
  Change(track);
  return true;
}

MIX_Mixer *MIX_GetGroupMixer(MIX_Group *group) { return InRoom().Allows(group, "group") ? group->mixer : nullptr; }

VYR_PropertiesID MIX_GetGroupProperties(MIX_Group *group) {
  InRoom inside;
  if (!inside.Allows(group, "group")) return 0;
  if (!group->properties) group->properties = VYR_CreateProperties();
  return group->properties;
}

bool MIX_SetGroupPostMixCallback(MIX_Group *group, MIX_GroupMixCallback callback, void *userdata) {
  InRoom inside;
  if (!inside.Allows(group, "group")) return false;
  group->callback = callback;
  group->userdata = userdata;
  inside.WaitFor(group, kMixing);
  return true;
}
