// What the mixer's files share: the lock that guards their records, how those end, and sounds. Any thread.
//
// Calls of the application, and the passes that mix, are inside the room, one at a time; callbacks are inside with who
// calls them. Whoever does slow work leaves the lock to others meanwhile, but stays inside. As long as anybody is, no
// list shrinks and nothing that was in one is freed: so a walk stays whole, whatever its callbacks destroy.
#pragma once
#include <proto/exec.h>
#include <vyr3_mixer.h>

#include <atomic>

#include "base/errors.h"
#include "base/lock_order.h"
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

// ---- Records and their end ----

// What all records begin with.
struct Mortal {
  Opener *opener;            // first, for OwnCallback
  Mortal *next;              // in one of the room's queues
  void (*settle)(Mortal *);  // changes the lists, with the lock and nobody else inside; null: it is in none
  void (*free)(Mortal *);    // without the lock
  bool queued, dead;
};

// Has settle called once nobody is inside.
void Change(Mortal *record);
// The record is dead from now on; nothing may join it. It goes once nobody is inside.
void Bury(Mortal *record);

// Its life is the time inside.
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

  // Nobody further out on this thread is inside.
  bool IsOutermost() const { return outermost_; }

 private:
  bool outermost_, former_callback_;
};

// For slow work of somebody inside: others may use the room meanwhile, if nobody further out needs the lock.
class Unlocked {
 public:
  explicit Unlocked(const InRoom &inside);
  ~Unlocked();
  Unlocked(const Unlocked &) = delete;

 private:
  const bool unlocked_;
};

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
void ForgetAudioDecoder(DecoderEntry *entry);

// ---- The room itself ----

class RecordQueue {
 public:
  void Push(Mortal *record);
  Mortal *Take();  // all of them, linked by next; the queue is empty then

 private:
  Mortal *first_ = nullptr, *last_ = nullptr;
};

struct Room {
  Room() { InitSemaphore(&lock); }
  SignalSemaphore lock;
  int depth = 0;   // how often the holder of the lock has it
  int locked = 0;  // how many of these are calls of MIX_LockMixer
  int inside = 0;  // threads
  bool in_callback = false;
  RecordQueue changes, ended;
  int users = 0;  // calls of MIX_Init without a MIX_Quit
  MIX_Mixer *mixers = nullptr;
  MIX_Audio *audios = nullptr;
  DecoderEntry *audio_decoders = nullptr;
  const MIX_Decoder *decoders[32] = {};  // those that can be used; ends with null
};
extern PerOpener<Room> room;

// For a program that ends in the midst of a callback or with a mixer locked: it won't return there, and devices may be
// waiting for the lock.
void LeaveForGood();

void DestroyMixers();
void EndAudios();  // whoever has shares of them

// The program ends: tracks stop and no device calls back any more, but all records stay for threads that still use
// them.
void StopMixers();
// As the last of all MIX_Quit.
void ForceQuit();
