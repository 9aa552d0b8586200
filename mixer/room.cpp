// The room: its lock, who waits for whom, and how things end there; start and end of the library. Any thread.
#include "room.h"

#include <vyr3/timer.h>

#include <iterator>
#include <utility>

#include "track.h"

PerOpener<Room> room;

// ---- Queues ----

void RecordQueue::Push(Mortal *record) {
  record->next = nullptr;
  (first_ ? last_->next : first_) = record;
  last_ = record;
}

Mortal *RecordQueue::Take() { return std::exchange(first_, nullptr); }

// ---- Which records there are ----

static Mortal **PlaceOf(const Mortal *record) {
  Mortal **place = &room->records[uintptr_t(record) / 64 % std::size(room->records)];
  while (*place && *place != record) place = &(*place)->same_place;
  return place;
}

void Enter(Mortal *record) { *PlaceOf(record) = record; }

static void Leave(Mortal *record) {
  Mortal **place = PlaceOf(record);
  if (*place) *place = record->same_place;
}

Mortal *FindRecord(Mortal *record, void (*settle)(Mortal *)) {
  Mortal *found = record ? *PlaceOf(record) : nullptr;
  return found && found->settle == settle ? found : nullptr;
}

// ---- Changes ----

void Change(Mortal *record) {
  if (record->queued) return;
  record->queued = true;
  Area *area = record->area;
  if (area->changes.IsEmpty()) area->next_changed = std::exchange(room->changed, area);
  area->changes.Push(record);
}

void Bury(Mortal *record) {
  record->dead = true;
  Change(record);
}

static void Settle(Area *area) {
  for (Mortal *record = area->changes.Take(), *next; record; record = next) {
    next = record->next;
    record->queued = false;
    if (record->settle) record->settle(record);
    if (!record->dead) continue;
    Leave(record);
    room->ended.Push(record);
  }
}

static void SettleAll() {
  if (room->keeps_all) return;
  for (Area **place = &room->changed; Area *area = *place;) {
    if (area->away) {
      place = &area->next_changed;
    } else {
      *place = area->next_changed;
      Settle(area);
    }
  }
}

// ---- The lock ----

static void TakeLock() {
  EnterLock(kRoomLock);
  ObtainSemaphore(&room->lock);
}

static void GiveLock() {
  ReleaseSemaphore(&room->lock);
  LeaveLock(kRoomLock);
}

InRoom::InRoom(Kind kind) : kind_(kind) { TakeLock(); }

InRoom::~InRoom() {
  SettleAll();
  Mortal *ended = !room->ended.IsEmpty() && kind_ == kCall && IsOutermost() ? room->ended.Take() : nullptr;
  if (ended) ++room->freeing;
  GiveLock();
  if (!ended) return;
  for (Mortal *next; ended; ended = next) {
    next = ended->next;
    ended->free(ended);
  }
  --room->freeing;
}

bool InRoom::IsOutermost() const {
  const Task *self = FindTask(nullptr);
  const Use *use = room->uses;
  while (use && use->thread != self) use = use->next;
  return !use;
}

bool InRoom::IsReady() const {
  const bool ready = room->users && (!room->ender || room->ender == FindTask(nullptr));
  return ready || VYR_SetError("Mixer not initialized (call MIX_Init first)");
}

bool InRoom::Allows(const Mortal *record, const char *name) const {
  return IsReady() && ((record && !record->dead) || InvalidParameter(name));
}

bool InRoom::AllowsTrack(MIX_Track *track) const {
  if (!Allows(track, "track")) return false;
  WaitFor(track, kInHand);
  return Allows(track, "track");
}

Unlocked::Unlocked(Area *area) : area_(area) {
  ++area_->away;
  GiveLock();
}

Unlocked::~Unlocked() {
  TakeLock();
  --area_->away;
}

// ---- Who waits for whom ----

// A thread that sleeps, and what for.
struct Waiter {
  Waiter *next;  // in the room's list: the older ones
  Mortal *record;
  int purposes;
  const Use *own;
  Task *thread;
  bool woken, seen;
  int bit;
  uint32_t signal;
  int patience;  // milliseconds; below 0: without end
};

static void Join(Waiter *waiter) {
  constexpr int kBorrowed = 4;  // serves a task that has no signal left
  waiter->bit = AllocSignal(-1);
  waiter->signal = 1u << (waiter->bit < 0 ? kBorrowed : waiter->bit);
  waiter->next = room->waiters;
  room->waiters = waiter;
}

static void Leave(Waiter *waiter) {
  Waiter **place = &room->waiters;
  while (*place != waiter) place = &(*place)->next;
  *place = waiter->next;
  SetSignal(0, waiter->signal);
  FreeSignal(waiter->bit);
}

static void Sleep(Waiter *waiter, Area *area) {
  waiter->woken = false;
  while (!waiter->woken && waiter->patience) {
    Unlocked unlocked(area);
    if (waiter->patience < 0) {
      Wait(waiter->signal);
    } else {
      VYR_Delay(1);
      --waiter->patience;
    }
  }
}

void WakeWaiters() {
  for (Waiter *waiter = room->waiters; waiter; waiter = waiter->next) {
    if (waiter->woken) continue;
    waiter->woken = true;
    Signal(waiter->thread, waiter->signal);
  }
}

static bool IsAwaited(const Area *area, Purpose purpose) {
  const Waiter *waiter = room->waiters;
  while (waiter && !(waiter->purposes & purpose && waiter->record->area == area)) waiter = waiter->next;
  return waiter;
}

void LetOthersGoFirst(Area *area, Purpose purpose) {
  if (!IsAwaited(area, purpose)) return;
  Waiter waiter = {.thread = FindTask(nullptr), .patience = -1};
  Join(&waiter);
  while (IsAwaited(area, purpose)) Sleep(&waiter, area);
  Leave(&waiter);
}

void BeginUse(Use *use, Mortal *record, int purposes) {
  *use = {room->uses, record, purposes, FindTask(nullptr)};
  room->uses = use;
}

void EndUse(Use *use) {
  Use **place = &room->uses;
  while (*place != use) place = &(*place)->next;
  *place = use->next;
  WakeWaiters();
}

// The next use, from this one on, that the thread would have to wait for.
static const Use *NextObstacle(const Use *use, const Waiter &waiter) {
  while (use && (use->record != waiter.record || !(use->purposes & waiter.purposes) || use->thread == waiter.thread))
    use = use->next;
  return use;
}
static const Use *FirstObstacle(const Waiter &waiter) {
  return NextObstacle(waiter.own ? waiter.own->next : room->uses, waiter);
}

bool IsUsedElsewhere(Mortal *record) {
  return FirstObstacle({.record = record, .purposes = ~0, .thread = FindTask(nullptr)});
}

// Whether one thread waits for another, directly or through others that weren't seen yet.
static bool WaitsFor(const Task *thread, const Task *other) {
  for (Waiter *waiter = room->waiters; waiter; waiter = waiter->next) {
    if (waiter->thread != thread || std::exchange(waiter->seen, true)) continue;
    for (const Use *use = FirstObstacle(*waiter); use; use = NextObstacle(use->next, *waiter))
      if (use->thread == other || WaitsFor(use->thread, other)) return true;
  }
  return false;
}

static bool IsBlocked(const Waiter &waiter) {
  for (const Use *use = FirstObstacle(waiter); use; use = NextObstacle(use->next, waiter)) {
    for (Waiter *each = room->waiters; each; each = each->next) each->seen = false;
    if (!WaitsFor(use->thread, waiter.thread)) return true;
  }
  return false;
}

// A mixer that mixes all the time would never let anybody lock it: so who came first goes first.
static bool IsOvertaking(const Waiter &waiter) {
  for (const Waiter *older = waiter.next; older; older = older->next)
    if (older->record == waiter.record && (older->purposes & waiter.purposes & kPass) && !IsBlocked(*older))
      return true;
  return false;
}

bool InRoom::WaitFor(Mortal *record, int purposes, const Use *own, int patience) const {
  Waiter waiter = {.next = room->waiters,
                   .record = record,
                   .purposes = purposes,
                   .own = own,
                   .thread = FindTask(nullptr),
                   .patience = patience};
  auto must_wait = [&] { return IsBlocked(waiter) || IsOvertaking(waiter); };
  if (!must_wait()) return true;
  WakeWaiters();  // that this thread waits may free others
  Join(&waiter);
  while (waiter.patience && must_wait()) Sleep(&waiter, record->area);
  const bool free = !must_wait();
  Leave(&waiter);
  WakeWaiters();
  return free;
}

void LeaveForGood() {
  InRoom inside(InRoom::kCallback);
  EndLocks();
  for (Use **place = &room->uses; *place;)
    if ((*place)->thread == FindTask(nullptr))
      *place = (*place)->next;
    else
      place = &(*place)->next;
  WakeWaiters();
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
  room->ender = nullptr;
}

// In the midst of a call, or freeing what has ended: all that goes before what it uses does.
static bool OthersAreInside() {
  InRoom inside;
  bool any = room->freeing || room->area.away;
  for (const MIX_Mixer *mixer = room->mixers; mixer; mixer = mixer->link.next) any |= mixer->area->away > 0;
  return any;
}

void MIX_Quit() {
  {
    InRoom inside;
    if (!room->users) return;
    if (room->users > 1) return void(--room->users);
    if (!inside.IsOutermost()) return void(VYR_SetError("The mixer can't end in its callbacks, or while it is locked"));
  }
  DestroyMixers();
  while (OthersAreInside()) VYR_Delay(1);
  QuitAll();
}

void ForceQuit() {
  if (room->users) QuitAll();
}

static int CountDecoders() {
  int count = 0;
  while (room->decoders[count]) ++count;
  return count;
}

int MIX_GetNumAudioDecoders() {
  InRoom inside;
  return inside.IsReady() ? CountDecoders() : -1;
}

const char *MIX_GetAudioDecoder(int index) {
  InRoom inside;
  if (!inside.IsReady()) return nullptr;
  if (index < 0 || index >= CountDecoders()) return InvalidParameter("index"), nullptr;
  return room->decoders[index]->name;
}
