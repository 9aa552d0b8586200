// What the mixer's files share: the lock that guards their records, how those end, and sounds. Any thread.
//
// One lock guards all records. It is held for moments: whoever calls the application, mixes, seeks or waits leaves it
// to others meanwhile. A Use tells them what he is busy with, and they wait for him only if he must be done first.
#pragma once
#include <proto/exec.h>
#include <vyr3_mixer.h>

#include <atomic>

#include "base/errors.h"
#include "base/lock_order.h"
#include "base/semaphore.h"
#include "decoder.h"
#include "frame/opener.h"

// From the outermost to the innermost: whoever holds one may take those below it. Outside of them all come the locks of
// a device and of the stream that a mixer plays there: the device's thread holds them when it enters the room, so
// nobody inside may touch either. All other streams come after these locks.
enum LockRank {
  kRoomLock,   // all records, but for what the next one guards
  kInputLock,  // a decoder's state for one track, and its file
};

// ---- Lists ----

// A record's place in a list.
template <class T>
struct Link {
  T *next;
  T **place;  // what points to the record
};
template <auto kLink, class T>
void Insert(T **first, T *item) {
  Link<T> &link = item->*kLink;
  link = {*first, first};
  if (link.next) (link.next->*kLink).place = &link.next;
  *first = item;
}
template <auto kLink, class T>
void Remove(T *item) {
  Link<T> &link = item->*kLink;
  *link.place = link.next;
  if (link.next) (link.next->*kLink).place = link.place;
}

// The item if the list has it, else null. What an application destroys may have gone with something else already.
template <auto kLink, class T>
T *Find(T *first, const T *item) {
  while (first && first != item) first = (first->*kLink).next;
  return first;
}

// ---- Records and their end ----

class RecordQueue {
 public:
  bool IsEmpty() const { return !first_; }
  void Push(struct Mortal *record);
  Mortal *Take();  // all of them, linked by next; the queue is empty then

 private:
  Mortal *first_, *last_;
};

// Records that end together: a mixer's, or all others. As long as anybody has left the lock in the midst of them, no
// list of theirs shrinks and nothing that was in one is freed: so a walk stays whole, whatever its callbacks destroy.
struct Area {
  int away;  // how many have
  RecordQueue changes;
  Area *next_changed;  // of the room's list
};

// What all records begin with.
struct Mortal {
  Opener *opener;  // first, for OwnCallback
  Area *area;
  Mortal *next;              // in a queue
  Mortal *same_place;        // in the room's table
  void (*settle)(Mortal *);  // changes the lists, with the lock and nobody away; null: it is in none
  void (*free)(Mortal *);    // without the lock
  bool queued, dead;
};

// What applications may destroy is entered into the room's table, and stays until its area is settled.
void Enter(Mortal *record);
// The record if it is there, else null: it may have gone with something else already. Kinds differ by their settle.
Mortal *FindRecord(Mortal *record, void (*settle)(Mortal *));

// Has settle called once nobody is away from the record's area.
void Change(Mortal *record);
// The record is dead from now on; nothing may join it. It goes once nobody is away from its area.
void Bury(Mortal *record);

// ---- The lock ----

// Why others may have to wait for a thread.
enum Purpose : uint8_t {
  kMixing = 1,    // the pass works on the track, or the callback for its group's or mixer's sum runs
  kStopping = 2,  // the track's stopped callback runs, or is about to
  kPass = 4,      // of a mixer: a pass, or MIX_LockMixer
  kInHand = 8,    // the pass works on the track without the lock, for moments. Of a mixer: on any of its tracks
};

// What a thread is busy with while it leaves the lock.
struct Use {
  Use *next;  // in the room's list: the older ones
  Mortal *record;
  int purposes;
  Task *thread;
};
void BeginUse(Use *use, Mortal *record, int purposes);
void EndUse(Use *use);

// Whether another thread uses the record for anything.
bool IsUsedElsewhere(Mortal *record);

// A use of its own life; it begins and ends with the lock.
struct ScopedUse : Use {
  ScopedUse(Mortal *record, int purposes) { BeginUse(this, record, purposes); }
  ~ScopedUse() { EndUse(this); }
  ScopedUse(const ScopedUse &) = delete;
};

// Holds the lock for its life. There is one at a time on a thread, but for those whose life is in an Unlocked one.
class InRoom {
 public:
  // vyr3 calls back: it may hold locks of its own, and a device may be waiting, so the dead stay for others to free.
  enum Kind { kCall, kCallback };

  explicit InRoom(Kind kind = kCall);
  ~InRoom();
  InRoom(const InRoom &) = delete;

  // False with an error before MIX_Init.
  bool IsReady() const;
  // The same; and for null and dead records, whose name the message tells.
  bool Allows(const Mortal *record, const char *name) const;
  // The same for a track that the pass doesn't have in hand: waits until then.
  bool AllowsTrack(MIX_Track *track) const;

  // No callback of the mixer is further out on this thread, and it has locked no mixer.
  bool IsOutermost() const;

  // Waits until no other thread uses the record for any of these purposes; with a use of one's own, until those that
  // are older have ended. Nobody waits for a thread that waits for him, directly or through others: that one sits in a
  // callback, and this call counts as made there. Others have the lock meanwhile, and may change and bury anything.
  // False when it gave up after that many milliseconds; patience below 0 has no end.
  bool WaitFor(Mortal *record, int purposes, const Use *own = nullptr, int patience = -1) const;

 private:
  const Kind kind_;
};

// Leaves the lock to others for its life, in the midst of an area.
class Unlocked {
 public:
  explicit Unlocked(Area *area);
  ~Unlocked();
  Unlocked(const Unlocked &) = delete;

 private:
  Area *area_;
};

// Sleeps until nobody in the area waits for this purpose any more. Others have the lock meanwhile.
void LetOthersGoFirst(Area *area, Purpose purpose);
void WakeWaiters();  // what they wait for may have come

// ---- For who loads sounds ----

// A sound. Its data is complete before PublishAudio, and doesn't change afterwards.
struct MIX_Audio : Mortal {
  std::atomic<int> shares;  // the application's, and one for each input
  VYR_PropertiesID properties;
  VYR_AudioSpec spec;  // of what the decoder delivers
  const MIX_Decoder *decoder;
  void *state;  // the decoder's
  void *data;   // null: the sound lies in somebody's stream, or is made
  size_t size;
  bool owns_data;
  int64_t duration;       // in frames; -1 unknown, -2 endless
  int64_t start, length;  // the part of the data, or of that stream, that holds the sound; -1 for all of it
  Link<MIX_Audio> link;
};

// False with an error before MIX_Init.
bool IsReady();

// The decoders that can be used, in the order of kDecoders; ends with null.
const MIX_Decoder *const *AvailableDecoders();

// The float format in which a mixer adds up. Null for the format that suits most.
VYR_AudioSpec PreferredSpec(MIX_Mixer *mixer);

// Has MIX_LoadAudioWithProperties take a stream for bare samples. False with an error.
bool SetRawSpec(VYR_PropertiesID props, const VYR_AudioSpec &spec);

// A new sound with one share and no decoder, duration, start and length -1, and empty properties. Null with an error.
MIX_Audio *CreateAudio();
// From now on MIX_Quit ends it, if nobody did before.
void PublishAudio(MIX_Audio *audio);
MIX_Audio *ShareAudio(MIX_Audio *audio);
// Gives a share back. The last one ends the sound: quit_audio (if there is a decoder), properties, data (if owned).
void DropAudio(MIX_Audio *audio);

// Decoders without a mixer stand in a list, so that MIX_Quit can end them: MIX_DestroyAudioDecoder does it for each.
// Make this the first member of MIX_AudioDecoder.
struct DecoderEntry {
  Link<DecoderEntry> link;
};
void PublishAudioDecoder(DecoderEntry *entry);
bool ForgetAudioDecoder(DecoderEntry *entry);  // false: it isn't there any more

// ---- The room itself ----

struct Room {
  Semaphore lock;
  Use *uses = nullptr;
  struct Waiter *waiters = nullptr;  // the youngest first, as in uses
  Area area = {};                    // of all that belongs to no mixer
  Area *changed = nullptr;
  RecordQueue ended = {};
  std::atomic<int> freeing = 0;  // threads that free what has ended
  bool keeps_all = false;        // lists don't shrink
  int users = 0;                 // calls of MIX_Init without a MIX_Quit
  Task *ender = nullptr;         // who ends the library: others find nothing in it any more
  Mortal *records[1024] = {};    // by their addresses
  MIX_Mixer *mixers = nullptr;
  MIX_Audio *audios = nullptr;
  DecoderEntry *audio_decoders = nullptr;
  const MIX_Decoder *decoders[32] = {};  // those that can be used; ends with null
};
extern PerOpener<Room> room;

// For a program that ends in the midst of a callback or with a mixer locked: it won't return there, and others may be
// waiting for it.
void LeaveForGood();

void EndLocks();  // whoever has locked mixers; in the room
void DestroyMixers();
void EndAudios();  // whoever has shares of them

// The program ends: tracks stop and no device calls back any more, but all records stay for threads that still use
// them.
void StopMixers();
// As the last of all MIX_Quit.
void ForceQuit();
