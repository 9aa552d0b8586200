// The room: who is inside, and how things end there; start and end of the library. Any thread.
#include "room.h"

#include <utility>

PerOpener<Room> room;

// ---- Queues ----

void RecordQueue::Push(Mortal *record) {
  record->next = nullptr;
  (first_ ? last_->next : first_) = record;
  last_ = record;
}

Mortal *RecordQueue::Take() { return std::exchange(first_, nullptr); }

void Change(Mortal *record) {
  if (record->queued) return;
  record->queued = true;
  room->changes.Push(record);
}

void Bury(Mortal *record) {
  record->dead = true;
  Change(record);
}

static void Settle(Room *here) {
  for (Mortal *record = here->changes.Take(), *next; record; record = next) {
    next = record->next;
    record->queued = false;
    if (record->settle) record->settle(record);
    if (record->dead) here->ended.Push(record);
  }
}

// ---- In and out ----

static void TakeLock() {
  EnterLock(kRoomLock);
  ObtainSemaphore(&room->lock);
}

static void GiveLock() {
  ReleaseSemaphore(&room->lock);
  LeaveLock(kRoomLock);
}

static void Enter() {
  TakeLock();
  if (!room->depth++) ++room->inside;
}

static void Leave(bool frees) {
  Mortal *ended = nullptr;
  if (!--room->depth) {
    if (!--room->inside) Settle(&*room);
    if (frees) ended = room->ended.Take();
  }
  GiveLock();
  for (Mortal *next; ended; ended = next) {
    next = ended->next;
    ended->free(ended);
  }
}

InRoom::InRoom(Kind kind) {
  Enter();
  outermost_ = room->depth == 1;
  former_callback_ = room->in_callback;
  if (kind == kCallback) room->in_callback = true;
}

InRoom::~InRoom() { Leave(!std::exchange(room->in_callback, former_callback_)); }

Unlocked::Unlocked(const InRoom &inside) : unlocked_(inside.IsOutermost()) {
  if (!unlocked_) return;
  room->depth = 0;
  GiveLock();
}

Unlocked::~Unlocked() {
  if (!unlocked_) return;
  TakeLock();
  room->depth = 1;
}

void LeaveForGood() {
  if (!AttemptSemaphore(&room->lock)) return;  // somebody else is inside
  int depth = room->depth;
  room->in_callback = false;
  room->locked = 0;
  ReleaseSemaphore(&room->lock);
  while (depth--) Leave(true);
}

bool InRoom::IsReady() const { return room->users || VYR_SetError("Mixer not initialized (call MIX_Init first)"); }

bool InRoom::Allows(const Mortal *record, const char *name) const {
  return IsReady() && ((record && !record->dead) || InvalidParameter(name));
}

void MIX_LockMixer(MIX_Mixer *mixer) {
  if (!mixer) return;
  Enter();
  ++room->locked;
}

// Who calls it once too often has no lock to give, and must not take that of a call around him.
void MIX_UnlockMixer(MIX_Mixer *mixer) {
  if (!mixer || !AttemptSemaphore(&room->lock)) return;
  const bool locked = room->locked && room->locked--;
  ReleaseSemaphore(&room->lock);
  if (locked) Leave(!room->in_callback);
}

// ---- Start and end ----

bool IsReady() { return InRoom().IsReady(); }

const MIX_Decoder *const *AvailableDecoders() { return room->decoders; }

bool MIX_Init() {
  InRoom inside;
  if (room->users++) return true;
  const MIX_Decoder **free = room->decoders, **end = std::end(room->decoders) - 1;
  for (auto decoder = kDecoders; *decoder && free < end; ++decoder)
    if (!(*decoder)->init || (*decoder)->init()) *free++ = *decoder;
  return true;
}

static void EndAudioDecoders() {
  while (DecoderEntry *entry = room->audio_decoders)
    MIX_DestroyAudioDecoder(reinterpret_cast<MIX_AudioDecoder *>(entry));
}

// Each step frees what it ends, for nobody else is inside any more.
static void QuitAll() {
  DestroyMixers();
  EndAudioDecoders();
  EndAudios();
  InRoom inside;
  for (const MIX_Decoder *&decoder : room->decoders) {
    if (decoder && decoder->quit) decoder->quit();
    decoder = nullptr;
  }
  room->users = 0;
}

void MIX_Quit() {
  {
    InRoom inside;
    if (!room->users) return;
    if (room->users > 1) return void(--room->users);
    if (!inside.IsOutermost()) return void(VYR_SetError("The mixer can't end in its callbacks, or while it is locked"));
  }
  QuitAll();
}

void ForceQuit() {
  if (room->users) QuitAll();
}

int MIX_GetNumAudioDecoders() {
  InRoom inside;
  if (!inside.IsReady()) return -1;
  int count = 0;
  while (room->decoders[count]) ++count;
  return count;
}

const char *MIX_GetAudioDecoder(int index) {
  InRoom inside;
  if (!inside.IsReady()) return nullptr;
  if (index < 0 || index >= MIX_GetNumAudioDecoders()) return InvalidParameter("index"), nullptr;
  return room->decoders[index]->name;
}
