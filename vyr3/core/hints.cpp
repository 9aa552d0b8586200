// Hints. Any thread. Changes have a lock, which is let go for callbacks; the lock of the hints' property set is only
// held while a value is read or replaced.
//
// Each callback is called by one thread at a time, and in the order of the changes: a thread that brings a newer value
// meanwhile leaves it to the one that is there.
#include <vyr3/atomic.h>
#include <vyr3/environment.h>
#include <vyr3/hints.h>
#include <vyr3/memory.h>
#include <vyr3/properties.h>
#include <vyr3/string.h>
#include <vyr3/thread.h>
#include <vyr3/timer.h>

#include <cstring>

#include "base/errors.h"
#include "base/owner.h"
#include "base/semaphore.h"
#include "frame/opener.h"
#include "hints_p.h"
#include "objects.h"
#include "properties_p.h"
#include "system/lock_p.h"

struct VYR_HintWatch {
  VYR_HintCallback callback;
  void *userdata;
  VYR_ThreadID caller;  // who is in the callback, or 0
  bool missed;          // the caller has to tell of a newer value
  bool removed;         // freed when nobody walks the list
  VYR_HintWatch *next;
};

// Lives as the hint's property until the end of all hints, and of the last walk. Its name follows the record.
struct VYR_Hint {
  char *value;
  VYR_HintPriority priority;
  VYR_HintWatch *watches;
  uint32_t walks;    // walks of the watches that are under way
  uint32_t changes;  // how often watches were told of a new value
  bool ended;        // a callback has ended all hints
  VYR_Hint *next;

  char *Name() { return reinterpret_cast<char *>(this + 1); }
};

struct HintState {
  Semaphore changes;  // guards all hints; their values also need the property set's lock
  VYR_AtomicU32 properties = {};
  VYR_Hint *first = nullptr;
};
static PerOpener<HintState> state;

static VYR_PropertiesID HintSet() { return VYR_GetAtomicU32(&state->properties); }

static VYR_PropertiesID MakeHintSet() {
  if (VYR_PropertiesID properties = HintSet()) return properties;
  VYR_PropertiesID made = VYR_CreateProperties();
  if (made) SetPropertiesLockRank(made, kHintValueLock);
  if (!made || VYR_CompareAndSwapAtomicU32(&state->properties, 0, made)) return made;
  VYR_DestroyProperties(made);
  return HintSet();
}

static const char *VYR_GetHintEnvironmentValue(const char *name) {
  const char *value = VYR_LookupEnvironmentVariable(name);
  if (!value && !strcmp(name, "VYR_VIDEO_DRIVER")) value = VYR_LookupEnvironmentVariable("VYR_VIDEODRIVER");
  if (!value && !strcmp(name, "VYR_AUDIO_DRIVER")) value = VYR_LookupEnvironmentVariable("VYR_AUDIODRIVER");
  return value;
}

static bool SameText(const char *a, const char *b) { return a == b || (a && b && !strcmp(a, b)); }

// False without memory. Null stays null.
static bool CopyText(const char *text, char **copy) {
  *copy = text ? VYR_DuplicateString(text) : nullptr;
  return *copy || !text;
}

static void FreeRemovedWatches(VYR_Hint *hint) {
  for (VYR_HintWatch **link = &hint->watches; *link;) {
    VYR_HintWatch *watch = *link;
    if (watch->removed) {
      *link = watch->next;
      VYR_FreeMemory(watch);
    } else {
      link = &watch->next;
    }
  }
}

namespace {
// Keeps a hint and its watches in their places while the lock is let go.
class Walk {
 public:
  explicit Walk(VYR_Hint *hint) : hint_(hint) { ++hint->walks; }
  ~Walk() {
    if (--hint_->walks) return;
    FreeRemovedWatches(hint_);
    if (hint_->ended) VYR_FreeMemory(hint_);
  }
  Walk(const Walk &) = delete;

 private:
  VYR_Hint *hint_;
};
}  // namespace

static void VYR_FreeHint(void *, void *value) {
  auto *hint = static_cast<VYR_Hint *>(value);
  const Walk walk(hint);
  for (VYR_HintWatch *watch = hint->watches; watch; watch = watch->next) watch->removed = true;
  VYR_FreeMemory(hint->value);
  hint->value = nullptr;
  hint->ended = true;
}

static VYR_Hint *FindHint(VYR_PropertiesID properties, const char *name) {
  return static_cast<VYR_Hint *>(VYR_GetPointerProperty(properties, name, nullptr));
}

static VYR_Hint *AddHint(VYR_PropertiesID properties, const char *name, const char *value, VYR_HintPriority priority) {
  size_t length = strlen(name);
  auto *hint = static_cast<VYR_Hint *>(VYR_AllocateZeroedMemory(1, sizeof(VYR_Hint) + length + 1));
  if (!hint) return nullptr;
  memcpy(hint->Name(), name, length);
  hint->priority = priority;
  if (!CopyText(value, &hint->value)) {
    VYR_FreeMemory(hint);
    return nullptr;
  }
  if (!VYR_SetPointerPropertyWithCleanup(properties, name, hint, VYR_FreeHint, nullptr)) return nullptr;
  hint->next = state->first;
  state->first = hint;
  return hint;
}

static void Tell(VYR_Hint *hint, VYR_HintWatch *watch, const char *old_value, const char *new_value) {
  const VYR_ThreadID self = VYR_GetCurrentThreadID(), former = watch->caller;
  if (former && former != self) {
    watch->missed = true;
    // Who sets a hint finds it told afterwards, unless the caller waits for what this thread holds.
    for (const uint64_t end = VYR_GetTicks() + 100; watch->caller && VYR_GetTicks() < end;) {
      Released lock(&state->changes, kHintLock);
      VYR_DelayNS(20'000);
    }
    return;
  }
  watch->caller = self;
  do {
    watch->missed = false;
    {
      Released lock(&state->changes, kHintLock);
      watch->callback(watch->userdata, hint->Name(), old_value, new_value);
    }
    old_value = new_value;
    if (watch->missed) new_value = VYR_GetHint(hint->Name());
  } while (watch->missed && !watch->removed);
  watch->caller = former;
}

// Callbacks may set, reset, add and remove. When one has set a newer value, all watches know that one already, and the
// rest must not hear of this one after it.
static void TellWatches(VYR_Hint *hint, const char *old_value, const char *new_value) {
  const uint32_t change = ++hint->changes;
  const Walk walk(hint);
  for (VYR_HintWatch *watch = hint->watches; watch && hint->changes == change; watch = watch->next) {
    if (!watch->removed) Tell(hint, watch, old_value, new_value);
  }
}

static void Replace(VYR_Hint *hint, char *value, VYR_HintPriority priority) {
  VYR_PropertiesID properties = HintSet();
  VYR_LockProperties(properties);
  hint->value = value;
  hint->priority = priority;
  VYR_UnlockProperties(properties);
}

static bool ChangeHint(VYR_Hint *hint, const char *value, VYR_HintPriority priority) {
  if (priority < hint->priority) return false;
  if (SameText(hint->value, value)) return Replace(hint, hint->value, priority), true;
  char *copy;
  if (!CopyText(value, &copy)) return false;
  OwnedMemory<char> old(hint->value);
  Replace(hint, copy, priority);
  TellWatches(hint, old.Get(), value);
  return true;
}

bool VYR_SetHintWithPriority(const char *name, const char *value, VYR_HintPriority priority) {
  if (!name || !*name) return InvalidParameter("name");
  if (priority < VYR_HINT_OVERRIDE && VYR_GetHintEnvironmentValue(name)) {
    return VYR_SetError("An environment variable is taking priority");
  }
  VYR_PropertiesID properties = MakeHintSet();
  if (!properties) return false;
  SemaphoreLock lock(&state->changes, kHintLock);
  if (VYR_Hint *hint = FindHint(properties, name)) return ChangeHint(hint, value, priority);
  return AddHint(properties, name, value, priority);
}

bool VYR_SetHint(const char *name, const char *value) { return VYR_SetHintWithPriority(name, value, VYR_HINT_NORMAL); }

const char *VYR_GetHint(const char *name) {
  if (!name) return nullptr;
  const char *environment = VYR_GetHintEnvironmentValue(name);
  VYR_PropertiesID properties = HintSet();
  if (!properties) return environment;
  VYR_LockProperties(properties);
  const VYR_Hint *hint = FindHint(properties, name);
  bool counts = hint && (!environment || hint->priority == VYR_HINT_OVERRIDE);
  const char *value = counts ? VYR_GetPersistentString(hint->value) : environment;
  VYR_UnlockProperties(properties);
  return value;
}

bool VYR_GetStringBoolean(const char *text, bool fallback) {
  if (!text || !*text) return fallback;
  return *text != '0' && VYR_CompareStringsCaseless(text, "false");
}

bool VYR_GetHintBoolean(const char *name, bool fallback) { return VYR_GetStringBoolean(VYR_GetHint(name), fallback); }

static void Reset(VYR_Hint *hint) {
  const char *environment = VYR_GetHintEnvironmentValue(hint->Name());
  OwnedMemory<char> old(hint->value);
  Replace(hint, nullptr, VYR_HINT_DEFAULT);
  if (!SameText(old.Get(), environment)) TellWatches(hint, old.Get(), environment);
}

bool VYR_ResetHint(const char *name) {
  if (!name || !*name) return InvalidParameter("name");
  VYR_PropertiesID properties = HintSet();
  if (!properties) return false;
  SemaphoreLock lock(&state->changes, kHintLock);
  VYR_Hint *hint = FindHint(properties, name);
  if (hint) Reset(hint);
  return hint;
}

void VYR_ResetHints() {
  VYR_PropertiesID properties = HintSet();
  if (!properties) {
    InvalidParameter("props");
    return;
  }
  SemaphoreLock lock(&state->changes, kHintLock);
  for (VYR_Hint *hint = state->first, *next; hint; hint = next) {
    const Walk walk(hint);
    Reset(hint);
    next = hint->ended ? nullptr : hint->next;
  }
}

// Null when there is none.
static VYR_HintWatch *RemoveWatch(VYR_Hint *hint, VYR_HintCallback callback, void *userdata) {
  VYR_HintWatch *watch = hint->watches;
  while (watch && (watch->removed || watch->callback != callback || watch->userdata != userdata)) watch = watch->next;
  if (watch) watch->removed = true;
  return watch;
}

// Until no other thread is in its callback.
static void WaitForCaller(const VYR_HintWatch *watch) {
  while (watch->caller && watch->caller != VYR_GetCurrentThreadID()) {
    Released lock(&state->changes, kHintLock);
    VYR_Delay(1);
  }
}

bool VYR_AddHintCallback(const char *name, VYR_HintCallback callback, void *userdata) {
  if (!name || !*name) return InvalidParameter("name");
  if (!callback) return InvalidParameter("callback");
  VYR_PropertiesID properties = MakeHintSet();
  if (!properties) return false;
  OwnedMemory<VYR_HintWatch> watch(AllocateRecord<VYR_HintWatch>());
  if (!watch) return false;
  SemaphoreLock lock(&state->changes, kHintLock);
  VYR_Hint *hint = FindHint(properties, name);
  if (!hint) hint = AddHint(properties, name, nullptr, VYR_HINT_DEFAULT);
  if (!hint) return false;
  const Walk walk(hint);
  RemoveWatch(hint, callback, userdata);
  *watch = {callback, userdata, 0, false, false, hint->watches};
  hint->watches = watch.Take();
  const char *value = VYR_GetHint(name);
  Tell(hint, hint->watches, value, value);
  return true;
}

// Does not make the hints anew: the clock calls it after their end.
void VYR_RemoveHintCallback(const char *name, VYR_HintCallback callback, void *userdata) {
  VYR_PropertiesID properties = HintSet();
  if (!name || !*name || !properties) return;
  SemaphoreLock lock(&state->changes, kHintLock);
  VYR_Hint *hint = FindHint(properties, name);
  if (!hint) return;
  const Walk walk(hint);
  if (const VYR_HintWatch *watch = RemoveWatch(hint, callback, userdata)) WaitForCaller(watch);
}

void VYR_QuitHints() {
  SemaphoreLock lock(&state->changes, kHintLock);
  VYR_PropertiesID properties = VYR_SetAtomicU32(&state->properties, 0);
  state->first = nullptr;
  VYR_DestroyProperties(properties);
}
