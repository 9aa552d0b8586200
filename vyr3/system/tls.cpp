// Thread-local storage, and the error record that each thread keeps there. Any thread.
// Everything here comes from the library's own allocator, and fails without an error: errors are stored here.
#include <proto/exec.h>
#include <proto/timer.h>

#include <cstring>

#include "base/errors.h"
#include "base/owner.h"
#include "base/semaphore.h"
#include "frame/opener.h"
#include "frame/visitors.h"
#include "lock_p.h"
#include "thread_p.h"

struct Slot {
  void *value;
  VYR_TLSDestructor destructor;
  bool ours;  // any thread may run the destructor
};

// What one thread stores. Only that thread touches its slots, as long as it lives.
struct ThreadStorage {
  VYR_ThreadID thread;
  Visitor *visitor;  // tells whether it does; may be null
  ThreadStorage *next;
  int count;
  Slot *slots;
  bool ends;  // its destructors run; one of them may end the library
};

struct TLSState {
  TLSState();
  ~TLSState();

  VYR_ReallocateFunction reallocate;
  VYR_FreeFunction release;
  uint64_t opened;     // when: tells this opener from a later one at the same address
  VYR_ThreadID owner;  // the thread that opened the library; it is there until it closes it
  Semaphore lock;
  ThreadStorage *threads = nullptr;  // guarded by lock
  VYR_AtomicInt last_id = {0};
  VYR_TLSID error_id = {0};

  // Serves all threads that got no memory for a record.
  char spare_texts[2][128] = {};
  ErrorRecord spare_record = {{{0, spare_texts[0], 128}, {0, spare_texts[1], 128}}, 0, nullptr, nullptr};
};
static PerOpener<TLSState> tls;

// What this thread found last, so that it rarely has to search.
struct Found {
  const TLSState *state;
  uint64_t opened;
  const Visitor *visitor;
  ThreadStorage *storage;
};
static constinit thread_local Found found __attribute__((tls_model("initial-exec"))) = {};

static bool IsAbandoned(const ThreadStorage *storage) {
  return storage->visitor && storage->visitor->gone && storage->thread != tls->owner;
}

static ThreadStorage **FindLocked(VYR_ThreadID thread) {
  ThreadStorage **link = &tls->threads;
  while (*link && ((*link)->thread != thread || IsAbandoned(*link))) link = &(*link)->next;
  return link;
}

static ThreadStorage *FindStorage() {
  const TLSState *state = &*tls;
  if (found.state == state && found.opened == state->opened && found.visitor == this_visitor) return found.storage;
  ObtainSemaphore(&tls->lock);
  found = {state, state->opened, this_visitor, *FindLocked(VYR_GetCurrentThreadID())};
  ReleaseSemaphore(&tls->lock);
  return found.storage;
}

static void FreeStorage(ThreadStorage *storage) {
  LetGo(storage->visitor);
  tls->release(storage->slots);
  tls->release(storage);
}

static ThreadStorage *TakeAbandoned() {
  SemaphoreLock lock(&tls->lock);
  for (ThreadStorage **link = &tls->threads; *link; link = &(*link)->next) {
    ThreadStorage *storage = *link;
    if (!IsAbandoned(storage)) continue;
    *link = storage->next;
    return storage;
  }
  return nullptr;
}

// Threads that the library didn't start may have ended without VYR_CleanupTLS. The application's values stay: only it
// knows which thread may destroy them.
static void FreeAbandoned() {
  while (ThreadStorage *storage = TakeAbandoned()) {
    for (int i = 0; i < storage->count; ++i) {
      const Slot &slot = storage->slots[i];
      if (slot.ours && slot.value) slot.destructor(slot.value);
    }
    FreeStorage(storage);
  }
}

static ThreadStorage *AddStorage() {
  auto *storage = static_cast<ThreadStorage *>(tls->reallocate(nullptr, sizeof(ThreadStorage)));
  if (!storage) return nullptr;
  Visitor *visitor = HoldThisVisitor();
  ObtainSemaphore(&tls->lock);
  *storage = {VYR_GetCurrentThreadID(), visitor, tls->threads, 0, nullptr, false};
  tls->threads = storage;
  ReleaseSemaphore(&tls->lock);
  found = {&*tls, tls->opened, this_visitor, storage};
  FreeAbandoned();
  return storage;
}

static bool Grow(ThreadStorage *storage, int count) {
  auto *slots = static_cast<Slot *>(tls->reallocate(storage->slots, count * sizeof(Slot)));
  if (!slots) return false;
  memset(slots + storage->count, 0, (count - storage->count) * sizeof(Slot));
  storage->slots = slots;
  storage->count = count;
  return true;
}

// The id's number. Two threads that use a new id at once get the same.
static int NumberOf(VYR_TLSID *id) {
  if (!VYR_GetAtomicInt(id)) VYR_CompareAndSwapAtomicInt(id, 0, VYR_AddAtomicInt(&tls->last_id, 1) + 1);
  int number = VYR_GetAtomicInt(id), last;
  // Another opener may have numbered the program's variable: keep clear of it.
  while ((last = VYR_GetAtomicInt(&tls->last_id)) < number) VYR_CompareAndSwapAtomicInt(&tls->last_id, last, number);
  return number;
}

static bool Store(VYR_TLSID *id, const void *value, VYR_TLSDestructor destructor, bool ours) {
  int number = NumberOf(id);
  ThreadStorage *storage = FindStorage();
  if (!storage && !(storage = AddStorage())) return false;
  if (number > storage->count && !Grow(storage, number + 3)) return false;
  storage->slots[number - 1] = {const_cast<void *>(value), destructor, ours};
  return true;
}

void *VYR_GetTLS(VYR_TLSID *id) {
  if (!id) return InvalidParameter("id"), nullptr;
  int number = VYR_GetAtomicInt(id);
  ThreadStorage *storage = number ? FindStorage() : nullptr;
  return storage && number <= storage->count ? storage->slots[number - 1].value : nullptr;
}

bool VYR_SetTLS(VYR_TLSID *id, const void *value, VYR_TLSDestructor destructor) {
  if (!id) return InvalidParameter("id");
  return Store(id, value, destructor, false) || VYR_SetOutOfMemoryError();
}

bool SetOwnTLS(VYR_TLSID *id, const void *value, VYR_TLSDestructor destructor) {
  return Store(id, value, destructor, true) || VYR_SetOutOfMemoryError();
}

// Empties the slots in order. A destructor may fill some again: true when there may be more to do.
static bool RunDestructors(ThreadStorage *storage) {
  bool ran = false;
  for (int i = 0; i < storage->count; ++i) {
    Slot slot = storage->slots[i];
    storage->slots[i] = {};
    if (slot.destructor) slot.destructor(slot.value), ran = true;
  }
  return ran;
}

void VYR_CleanupTLS() {
  ThreadStorage *storage = FindStorage();
  if (!storage || storage->ends) return;
  storage->ends = true;
  for (int round = 0; round < 8 && RunDestructors(storage); ++round) {
  }
  ObtainSemaphore(&tls->lock);
  *FindLocked(storage->thread) = storage->next;
  ReleaseSemaphore(&tls->lock);
  found = {};
  FreeStorage(storage);
}

void VYR_QuitTLSData() {
  FreeAbandoned();
  VYR_CleanupTLS();
}

static void DestroyErrorRecord(void *value) {
  auto *record = static_cast<ErrorRecord *>(value);
  auto release = record->release;
  for (ErrorMessage &message : record->messages) release(message.text);
  release(record);
}

ErrorRecord *VYR_GetErrorBuffer(bool create) {
  auto *record = static_cast<ErrorRecord *>(VYR_GetTLS(&tls->error_id));
  if (record || !create) return record;
  record = static_cast<ErrorRecord *>(tls->reallocate(nullptr, sizeof(ErrorRecord)));
  if (!record) return &tls->spare_record;
  *record = {{}, 0, tls->reallocate, tls->release};
  if (Store(&tls->error_id, record, DestroyErrorRecord, true)) return record;
  tls->release(record);
  return &tls->spare_record;
}

TLSState::TLSState() {
  VYR_GetOriginalMemoryFunctions(nullptr, nullptr, &reallocate, &release);
  ReadCPUClock(&opened);
  owner = VYR_GetCurrentThreadID();
}

// Threads that still live, or whose end nobody could tell. Of what they store only the error record can be destroyed
// now.
TLSState::~TLSState() {
  while (ThreadStorage *storage = threads) {
    threads = storage->next;
    int error = error_id.value;
    if (error && error <= storage->count && storage->slots[error - 1].value)
      DestroyErrorRecord(storage->slots[error - 1].value);
    FreeStorage(storage);
  }
}
