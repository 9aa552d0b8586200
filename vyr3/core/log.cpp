// The log. Any thread. The module starts with its first call, and again after the library's end.
//
// The application's output function is called without a lock, but by one thread at a time. Others wait for their turn;
// only where that takes too long, since the one that is there may wait for them, they leave it their messages. How long
// they wait is learned from that.
#include <vyr3/character.h>
#include <vyr3/environment.h>
#include <vyr3/format.h>
#include <vyr3/hints.h>
#include <vyr3/log.h>
#include <vyr3/memory.h>
#include <vyr3/mutex.h>
#include <vyr3/number.h>
#include <vyr3/string.h>
#include <vyr3/thread.h>
#include <vyr3/timer.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <proto/exec.h>

#include "base/errors.h"
#include "base/owner.h"
#include "base/semaphore.h"
#include "frame/opener.h"
#include "log_p.h"
#include "system/lock_p.h"
#include "system/wait_queue_p.h"

constexpr int kCategories = VYR_LOG_CATEGORY_CUSTOM;
constexpr VYR_LogPriority kUnset = VYR_LOG_PRIORITY_INVALID;
constexpr char kLoggingHint[] = "VYR_LOGGING";
constexpr int64_t kPatience = 200'000'000, kMoment = 1'000'000;  // nanoseconds
constexpr uint32_t kManyLate = 10;                               // messages
constexpr VYR_ThreadID kNextInTurn = VYR_ThreadID(-1);           // is about to call

struct CustomCategory {
  uint32_t category;
  VYR_LogPriority priority;
  CustomCategory *next;
};

// Its text follows the record.
struct LateMessage {
  int category;
  VYR_LogPriority priority;
  LateMessage *next;

  char *Text() { return reinterpret_cast<char *>(this + 1); }
};

static void VYR_DefaultLogOutput(void *, int category, VYR_LogPriority priority, const char *message);

struct LogState {
  VYR_InitState init = {};
  std::atomic<VYR_LogPriority> priorities[kCategories] = {};
  Semaphore priority_lock;  // guards the next two, and every change of priorities
  VYR_LogPriority default_priority = kUnset;
  CustomCategory *custom = nullptr;
  WaitQueue turns;                              // who waits for the output function; its guard is the lock of the rest
  char *prefixes[VYR_LOG_PRIORITY_QUIET] = {};  // null: the default one
  std::atomic<VYR_LogOutputFunction> output = VYR_DefaultLogOutput;
  void *output_userdata = nullptr;
  VYR_ThreadID caller = 0;  // who is in the output function; or kNextInTurn, or 0
  uint32_t calls = 0;       // that have ended, without those from within others
  LateMessage *late = nullptr, **late_end = &late;
  uint32_t late_count = 0;
  int64_t patience = kPatience;
};
static PerOpener<LogState> state;

static void FreeCustomCategories() {
  while (CustomCategory *entry = state->custom) {
    state->custom = entry->next;
    VYR_FreeMemory(entry);
  }
}

static bool SameBeginning(const char *name, const char *text, size_t length) {
  return length && !VYR_CompareStringsCaselessBounded(name, text, length);
}

// kUnset when the text is no priority. Names may be cut short.
static VYR_LogPriority VYR_ParseLogPriority(const char *text, size_t length) {
  constexpr const char *names[] = {"TRACE", "VERBOSE", "DEBUG", "INFO", "WARN", "ERROR", "CRITICAL"};
  if (length && VYR_IsDigit(*text)) {
    int number = VYR_StringToInt(text);
    if (!number) return VYR_LOG_PRIORITY_QUIET;
    return number < VYR_LOG_PRIORITY_QUIET ? VYR_LogPriority(number) : kUnset;
  }
  if (SameBeginning("quiet", text, length)) return VYR_LOG_PRIORITY_QUIET;
  for (size_t i = 0; i < std::size(names); ++i) {
    if (SameBeginning(names[i], text, length)) return VYR_LogPriority(i + 1);
  }
  return kUnset;
}

// -1 when the text is no category.
static int64_t ParseCategory(const char *text, size_t length) {
  constexpr const char *names[] = {"APP",   "ERROR",  "ASSERT", "SYSTEM", "AUDIO",
                                   "VIDEO", "RENDER", "INPUT",  "TEST",   "GPU"};
  if (length && VYR_IsDigit(*text)) return uint32_t(VYR_StringToInt(text));
  for (size_t i = 0; i < std::size(names); ++i) {
    if (SameBeginning(names[i], text, length)) return int64_t(i);
  }
  return -1;
}

static CustomCategory *FindCustom(uint32_t category) {
  CustomCategory *entry = state->custom;
  while (entry && entry->category != category) entry = entry->next;
  return entry;
}

static void SetPriority(uint32_t category, VYR_LogPriority priority) {
  if (category < kCategories) {
    state->priorities[category] = priority;
  } else if (CustomCategory *known = FindCustom(category)) {
    known->priority = priority;
  } else if (auto *added = AllocateRecord<CustomCategory>()) {
    *added = {category, priority, state->custom};
    state->custom = added;
  }
}

static void SetAllPriorities(VYR_LogPriority priority) {
  FreeCustomCategories();
  state->default_priority = priority;
  for (auto &entry : state->priorities) entry = priority;
}

static void SetUnsetPriorities(VYR_LogPriority priority) {
  for (auto &entry : state->priorities) {
    if (entry == kUnset) entry = priority;
  }
}

// One "category=priority"; what it doesn't say is left as it was.
static void ApplyEntry(const char *entry, size_t length) {
  auto *equals = static_cast<const char *>(memchr(entry, '=', length));
  if (!equals) return;
  VYR_LogPriority priority = VYR_ParseLogPriority(equals + 1, size_t(entry + length - equals - 1));
  if (priority == kUnset) return;
  if (*entry == '*') {
    state->default_priority = priority;
    SetUnsetPriorities(priority);
  } else if (int64_t category = ParseCategory(entry, size_t(equals - entry)); category >= 0) {
    SetPriority(uint32_t(category), priority);
  }
}

static void ApplyHint(const char *hint) {
  if (!strchr(hint, '=')) {
    VYR_LogPriority priority = VYR_ParseLogPriority(hint, strlen(hint));
    if (priority != kUnset) SetAllPriorities(priority);
    return;
  }
  while (*hint) {
    size_t length = strcspn(hint, ",");
    ApplyEntry(hint, length);
    hint += length + (hint[length] == ',');
  }
}

static void ComputePriorities(const char *hint, bool debugging) {
  SemaphoreLock lock(&state->priority_lock);
  SetAllPriorities(kUnset);
  if (hint) ApplyHint(hint);
  if (state->default_priority == kUnset) state->default_priority = VYR_LOG_PRIORITY_ERROR;
  auto set_default = [](int category, VYR_LogPriority priority) {
    if (state->priorities[category] == kUnset) state->priorities[category] = priority;
  };
  set_default(VYR_LOG_CATEGORY_ASSERT, VYR_LOG_PRIORITY_WARN);
  set_default(VYR_LOG_CATEGORY_TEST, VYR_LOG_PRIORITY_VERBOSE);
  set_default(VYR_LOG_CATEGORY_APP, debugging ? VYR_LOG_PRIORITY_DEBUG : VYR_LOG_PRIORITY_INFO);
  SetUnsetPriorities(debugging ? VYR_LOG_PRIORITY_DEBUG : VYR_LOG_PRIORITY_ERROR);
}

static void VYR_LoggingHintChanged(void *, const char *, const char *, const char *) { VYR_ResetLogPriorities(); }

// The hint is asked when the module has started, since its callback uses it.
static void StartLog() {
  if (!VYR_ShouldInit(&state->init)) return;
  ComputePriorities(nullptr, false);
  VYR_SetInitialized(&state->init, true);
  VYR_AddHintCallback(kLoggingHint, VYR_LoggingHintChanged, nullptr);
}

static LateMessage *TakeLateMessage() {
  LateMessage *message = state->late;
  if (!message) return nullptr;
  if (!(state->late = message->next)) state->late_end = &state->late;
  --state->late_count;
  return message;
}

void VYR_QuitLog() {
  VYR_RemoveHintCallback(kLoggingHint, VYR_LoggingHintChanged, nullptr);
  if (!VYR_ShouldQuit(&state->init)) return;
  FreeCustomCategories();
  for (char *&prefix : state->prefixes) {
    VYR_FreeMemory(prefix);
    prefix = nullptr;
  }
  while (LateMessage *message = TakeLateMessage()) VYR_FreeMemory(message);
  ObtainSemaphore(&state->turns.guard);
  state->caller = 0;                  // it has ended, or ends the library just now
  state->turns.ServeAllAndRelease();  // threads that were stopped while they waited
  VYR_SetInitialized(&state->init, false);
}

// The hints are asked before the lock is taken, since their callbacks take it too; should the hint have changed
// meanwhile, it counts anew.
void VYR_ResetLogPriorities() {
  StartLog();
  const char *debugging = VYR_LookupEnvironmentVariable("DEBUG_INVOCATION");
  for (const char *hint = VYR_GetHint(kLoggingHint), *former;;) {
    ComputePriorities(hint, debugging && *debugging && *debugging != '0');
    former = hint;
    hint = VYR_GetHint(kLoggingHint);
    if (hint == former || (hint && former && !strcmp(hint, former))) return;
  }
}

void VYR_SetLogPriorities(VYR_LogPriority priority) {
  StartLog();
  SemaphoreLock lock(&state->priority_lock);
  SetAllPriorities(priority);
}

void VYR_SetLogPriority(int category, VYR_LogPriority priority) {
  StartLog();
  SemaphoreLock lock(&state->priority_lock);
  SetPriority(uint32_t(category), priority);
}

static VYR_LogPriority GetPriority(uint32_t category) {
  VYR_LogPriority priority = category < kCategories ? state->priorities[category].load() : kUnset;
  if (priority != kUnset) return priority;
  SemaphoreLock lock(&state->priority_lock);  // another thread may just be computing them
  if (category < kCategories) return state->priorities[category];
  const CustomCategory *custom = FindCustom(category);
  return custom && custom->priority != kUnset ? custom->priority : state->default_priority;
}

VYR_LogPriority VYR_GetLogPriority(int category) {
  StartLog();
  return GetPriority(uint32_t(category));
}

static bool IsPriority(VYR_LogPriority priority) {
  return priority >= VYR_LOG_PRIORITY_TRACE && priority <= VYR_LOG_PRIORITY_CRITICAL;
}

bool VYR_SetLogPriorityPrefix(VYR_LogPriority priority, const char *prefix) {
  if (!IsPriority(priority)) return InvalidParameter("priority");
  StartLog();
  char *copy = VYR_DuplicateString(prefix ? prefix : "");
  if (!copy) return false;
  SemaphoreLock lock(&state->turns.guard, kLogLock);
  VYR_FreeMemory(state->prefixes[priority]);
  state->prefixes[priority] = copy;
  return true;
}

static const char *Prefix(VYR_LogPriority priority) {
  if (!IsPriority(priority)) return "";
  if (const char *custom = state->prefixes[priority]) return custom;
  if (priority == VYR_LOG_PRIORITY_WARN) return "WARNING: ";
  return priority >= VYR_LOG_PRIORITY_ERROR ? "ERROR: " : "";
}

static void VYR_DefaultLogOutput(void *, int, VYR_LogPriority priority, const char *message) {
  SemaphoreLock lock(&state->turns.guard, kLogLock);
  DebugPrint("%s%s\n", Prefix(priority), message);
}

VYR_LogOutputFunction VYR_GetDefaultLogOutputFunction() { return VYR_DefaultLogOutput; }

void VYR_GetLogOutputFunction(VYR_LogOutputFunction *function, void **userdata) {
  SemaphoreLock lock(&state->turns.guard, kLogLock);
  if (function) *function = state->output;
  if (userdata) *userdata = state->output_userdata;
}

void VYR_SetLogOutputFunction(VYR_LogOutputFunction function, void *userdata) {
  SemaphoreLock lock(&state->turns.guard, kLogLock);
  state->output = function;
  state->output_userdata = userdata;
  state->patience = kPatience;
  // The former one may still run.
  const uint32_t calls = state->calls;
  while (state->caller && state->caller != VYR_GetCurrentThreadID() && state->calls == calls) {
    Released released(&state->turns.guard, kLogLock);
    VYR_Delay(1);
  }
}

// False without memory.
static bool AddLateMessage(int category, VYR_LogPriority priority, const char *text, size_t length) {
  auto *message = static_cast<LateMessage *>(VYR_AllocateMemory(sizeof(LateMessage) + length + 1));
  if (!message) return false;
  *message = {category, priority, nullptr};
  memcpy(message->Text(), text, length + 1);
  *state->late_end = message;
  state->late_end = &message->next;
  ++state->late_count;
  return true;
}

static void CallOutput(int category, VYR_LogPriority priority, const char *message) {
  const VYR_LogOutputFunction output = state->output;
  void *userdata = state->output_userdata;
  Released lock(&state->turns.guard, kLogLock);
  if (output) output(userdata, category, priority, message);
}

// False when the caller doesn't come back. The more messages it has been left, the longer others wait: they would fill
// the memory.
static bool WaitForTurn() {
  if (!state->caller) return true;
  const int64_t patience = state->patience;
  const bool served = state->turns.Wait(patience + state->late_count * (kMoment / 1000));  // gives the guard back
  ObtainSemaphore(&state->turns.guard);
  state->patience = served ? std::min(state->patience + kMoment / 100, kPatience) : std::max(patience / 8, kMoment);
  return served || !state->caller;  // it may have ended just now
}

static void EndTurn() {
  Waiter *next = state->turns.TakeOldest();
  state->caller = next ? kNextInTurn : 0;
  WaitQueue::Serve(next);
}

static void Output(int category, VYR_LogPriority priority, char *message, size_t length) {
  if (length && message[length - 1] == '\n') {
    message[--length] = 0;
    if (length && message[length - 1] == '\r') message[--length] = 0;
  }
  SemaphoreLock lock(&state->turns.guard, kLogLock);
  if (state->output == VYR_DefaultLogOutput) return VYR_DefaultLogOutput(nullptr, category, priority, message);
  const VYR_ThreadID self = VYR_GetCurrentThreadID();
  if (state->caller == self) return CallOutput(category, priority, message);
  if (!WaitForTurn()) return void(AddLateMessage(category, priority, message, length));
  state->caller = self;
  if (!state->late || !AddLateMessage(category, priority, message, length)) {  // late ones come first
    CallOutput(category, priority, message);
    ++state->calls;
  }
  for (uint32_t written = 0; state->late && (written < kManyLate || state->turns.Empty()); ++written, ++state->calls) {
    OwnedMemory<LateMessage> late(TakeLateMessage());
    CallOutput(late->category, late->priority, late->Text());
  }
  EndTurn();
}

void VYR_LogMessageV(int category, VYR_LogPriority priority, const char *format, va_list arguments) {
  if (!state->output) return;
  StartLog();
  if (priority < GetPriority(uint32_t(category))) return;
  char buffer[256];
  va_list copy;
  va_copy(copy, arguments);
  int length = VYR_FormatStringV(buffer, sizeof buffer, format, copy);
  va_end(copy);
  if (length < 0) return;
  if (size_t(length) < sizeof buffer) {
    Output(category, priority, buffer, size_t(length));
    return;
  }
  OwnedMemory<char> whole(static_cast<char *>(VYR_AllocateMemory(size_t(length) + 1)));
  if (!whole) return;
  VYR_FormatStringV(whole.Get(), size_t(length) + 1, format, arguments);
  Output(category, priority, whole.Get(), size_t(length));
}
