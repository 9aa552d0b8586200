// The event queue: first in, first out, under one lock. Any thread.
#include "queue_p.h"

#include <vyr3/error.h>
#include <vyr3/hints.h>
#include <vyr3/log.h>
#include <vyr3/memory.h>
#include <vyr3/number.h>
#include <vyr3/timer.h>

#include <atomic>

#include "base/errors.h"
#include "base/owner.h"
#include "base/semaphore.h"
#include "events_p.h"
#include "frame/opener.h"
#include "system/lock_p.h"
#include "temporary_memory_p.h"
#include "video/video_p.h"
#include "watch_list_p.h"

static constexpr int kMaxEvents = 65535;

struct VYR_EventQueueEntry;

// A list through the first or the second links of its entries.
template <int links>
struct EntryList {
  VYR_EventQueueEntry *first = nullptr, *last = nullptr;
  void Append(VYR_EventQueueEntry *entry);
  void Remove(VYR_EventQueueEntry *entry);
};

struct VYR_EventQueueEntry {
  VYR_Event event;
  TemporaryList owned;  // the memory that the event points at
  uint32_t number;      // counts up along the queue
  EntryList<1> *kind;   // a list of entries that are looked for often, or null
  struct Links {
    VYR_EventQueueEntry *previous, *next;
  } links[2];

  VYR_EventQueueEntry *&Next() { return links[0].next; }
};

template <int links>
void EntryList<links>::Append(VYR_EventQueueEntry *entry) {
  entry->links[links] = {last, nullptr};
  (last ? last->links[links].next : first) = entry;
  last = entry;
}

template <int links>
void EntryList<links>::Remove(VYR_EventQueueEntry *entry) {
  auto [previous, next] = entry->links[links];
  (previous ? previous->links[links].next : first) = next;
  (next ? next->links[links].previous : last) = previous;
}

// A way along the queue on which the application is called, and may change the queue.
struct QueueWalk {
  VYR_EventQueueEntry *current, *next;
  QueueWalk *outer;
};

struct QueueState {
  Semaphore lock;                    // guards the queue, up to walks; taken after the watchers'
  std::atomic<bool> active = false;  // written under the lock, like the next
  std::atomic<int> count = 0;
  int most = 0;
  uint32_t last_number = 0;
  EntryList<0> all;
  EntryList<1> sentinels, replaceable;
  VYR_EventQueueEntry *free = nullptr;
  QueueWalk *walks = nullptr;

  VYR_EventWatchList watchers;
  std::atomic<uint32_t> disabled[0x10000 / 32] = {};  // a bit for each type
  std::atomic<int> user_types = 0;
  std::atomic<int> logging = 0;
};
static PerOpener<QueueState> queue;

static EntryList<1> *KindOf(uint32_t type) {
  switch (type) {
    case VYR_EVENT_POLL_SENTINEL:
      return &queue->sentinels;
    case VYR_EVENT_WINDOW_EXPOSED:
    case VYR_EVENT_WINDOW_MOVED:
    case VYR_EVENT_WINDOW_RESIZED:
    case VYR_EVENT_WINDOW_PIXEL_SIZE_CHANGED:
    case VYR_EVENT_WINDOW_SAFE_AREA_CHANGED:
    case VYR_EVENT_WINDOW_OCCLUDED:
      return &queue->replaceable;
  }
  return nullptr;
}

// The functions with Locked in their names need the queue's lock.

static VYR_EventQueueEntry *GetFreeEntryLocked() {
  VYR_EventQueueEntry *entry = queue->free;
  if (!entry) return AllocateRecord<VYR_EventQueueEntry>();
  queue->free = entry->Next();
  entry->owned.Free();  // its reader had no memory to take it over
  return entry;
}

static void CountLocked(int change) {  // the lock makes it atomic
  int count = queue->count.load(std::memory_order_relaxed) + change;
  queue->count.store(count, std::memory_order_relaxed);
  if (count > queue->most) queue->most = count;
}

static bool AddLocked(const VYR_Event &event) {
  int count = queue->count.load(std::memory_order_relaxed);
  if (count >= kMaxEvents) return VYR_SetError("Event queue is full (%d events)", count);
  VYR_EventQueueEntry *entry = GetFreeEntryLocked();
  if (!entry) return false;
  entry->event = event;
  if (event.type == kWindowMessageEvent) CopyWindowMessage(&entry->event);
  TakeEventMemory(&entry->event, &entry->owned);
  entry->number = ++queue->last_number;
  entry->kind = KindOf(event.type);
  queue->all.Append(entry);
  if (entry->kind) entry->kind->Append(entry);
  CountLocked(1);
  return true;
}

static void ReleaseLocked(VYR_EventQueueEntry *entry) {
  for (QueueWalk *walk = queue->walks; walk; walk = walk->outer) {
    if (walk->current == entry) walk->current = nullptr;
    if (walk->next == entry) walk->next = entry->Next();
  }
  queue->all.Remove(entry);
  if (entry->kind) entry->kind->Remove(entry);
  CountLocked(-1);
  GiveToThisThread(&entry->owned);
  entry->Next() = queue->free;
  queue->free = entry;
}

static VYR_EventQueueEntry *FindLocked(VYR_EventQueueEntry *from, uint32_t min_type, uint32_t max_type) {
  auto outside = [=](uint32_t type) { return type < min_type || type > max_type; };
  while (from && outside(from->event.type)) from = from->Next();
  return from;
}

static bool IsActiveLocked() { return queue->active || VYR_SetError("The event system has been shut down"); }

// The number added, or -1.
static int AddEvents(const VYR_Event *events, int count) {
  SemaphoreLock lock(&queue->lock, kEventQueueLock);
  if (!IsActiveLocked()) return -1;
  int added = 0;
  for (int i = 0; i < count; ++i) added += AddLocked(events[i]);
  return added;
}

// Describes the event first, since another thread may take it at once, and logs it without the lock, since the
// application's log function may do what it likes.
static int AddAndLogEvent(const VYR_Event *event) {
  char description[256];
  if (!DescribeForLog(event, description, sizeof description)) return AddEvents(event, 1);
  int added = AddEvents(event, 1);
  if (added == 1) VYR_Log("VYR EVENT: %s", description);
  return added;
}

static int AddEventsAndWake(const VYR_Event *events, int count) {
  if (!events) return InvalidParameter("events"), -1;
  int added = 0;
  if (!queue->logging) {
    added = AddEvents(events, count);
  } else {
    for (int i = 0; i < count && added >= 0; ++i) {
      int result = AddAndLogEvent(events + i);
      added = result < 0 ? result : added + result;
    }
  }
  if (added > 0) WakeEventWaiters();
  return added;
}

static int CopyEvents(VYR_Event *events, int count, bool take, uint32_t min_type, uint32_t max_type) {
  SemaphoreLock lock(&queue->lock, kEventQueueLock);
  if (!IsActiveLocked()) return -1;
  int found = 0;
  VYR_EventQueueEntry *next;
  for (auto *entry = FindLocked(queue->all.first, min_type, max_type); entry && (!events || found < count);
       entry = next) {
    next = FindLocked(entry->Next(), min_type, max_type);
    if (entry->kind != &queue->sentinels) {
      if (events) events[found] = entry->event;
      ++found;
    }
    if (events && take) ReleaseLocked(entry);
  }
  return found;
}

int VYR_PeepEvents(VYR_Event *events, int numevents, VYR_EventAction action, uint32_t min_type, uint32_t max_type) {
  if (action == VYR_ADD_EVENTS) return AddEventsAndWake(events, numevents);
  return CopyEvents(events, numevents, action == VYR_GET_EVENTS, min_type, max_type);
}

NextEvent TakeNextEvent(VYR_Event *event, bool stop_at_sentinel) {
  SemaphoreLock lock(&queue->lock, kEventQueueLock);
  if (!IsActiveLocked()) return kQueueStopped;
  VYR_EventQueueEntry *next;
  for (auto *entry = FindLocked(queue->all.first, 0, VYR_EVENT_LAST); entry; entry = next) {
    next = FindLocked(entry->Next(), 0, VYR_EVENT_LAST);
    if (entry->kind != &queue->sentinels) {
      if (event) {
        *event = entry->event;
        ReleaseLocked(entry);
      }
      return kEvent;
    }
    bool last = entry == queue->sentinels.last;
    ReleaseLocked(entry);
    if (last && stop_at_sentinel) return kPollSentinel;
  }
  return kNoEvent;
}

bool MayTakeEvent() {
  SemaphoreLock lock(&queue->lock, kEventQueueLock);
  if (!queue->active) return true;
  auto *entry = FindLocked(queue->all.first, 0, VYR_EVENT_LAST);
  while (entry && entry->kind == &queue->sentinels) entry = FindLocked(entry->Next(), 0, VYR_EVENT_LAST);
  return entry;
}

uint32_t LastEventNumber() {
  SemaphoreLock lock(&queue->lock, kEventQueueLock);
  return queue->last_number;
}

uint32_t NextEventNumber() {
  SemaphoreLock lock(&queue->lock, kEventQueueLock);
  const auto *next = FindLocked(queue->all.first, 0, VYR_EVENT_LAST);
  return next ? next->number : 0;
}

void MovePollSentinelToEnd() {
  SemaphoreLock lock(&queue->lock, kEventQueueLock);
  while (queue->sentinels.first) ReleaseLocked(queue->sentinels.first);
  if (!queue->active || !queue->all.first) return;  // polls end at an empty queue anyway
  VYR_Event sentinel = {};
  sentinel.type = VYR_EVENT_POLL_SENTINEL;
  sentinel.common.timestamp = VYR_GetTicksNS();
  AddLocked(sentinel);
}

bool VYR_HasEvents(uint32_t min_type, uint32_t max_type) {
  SemaphoreLock lock(&queue->lock, kEventQueueLock);
  return queue->active && FindLocked(queue->all.first, min_type, max_type);
}
bool VYR_HasEvent(uint32_t type) { return VYR_HasEvents(type, type); }

void VYR_FlushEvents(uint32_t min_type, uint32_t max_type) {
  SemaphoreLock lock(&queue->lock, kEventQueueLock);
  VYR_EventQueueEntry *next;
  for (auto *entry = FindLocked(queue->all.first, min_type, max_type); entry; entry = next) {
    next = FindLocked(entry->Next(), min_type, max_type);
    ReleaseLocked(entry);
  }
}
void VYR_FlushEvent(uint32_t type) { VYR_FlushEvents(type, type); }

void DropQueuedWindowEvents(uint32_t type, uint32_t window_id) {
  SemaphoreLock lock(&queue->lock, kEventQueueLock);
  VYR_EventQueueEntry *next;
  for (auto *entry = queue->replaceable.first; entry; entry = next) {
    next = entry->links[1].next;
    if (entry->event.type == type && entry->event.window.windowid == window_id) ReleaseLocked(entry);
  }
}

// The callback may push events, and other threads that do so take the watchers' lock first: hence both.
void VYR_FilterEvents(VYR_EventFilter filter, void *userdata) {
  if (!filter) return;
  SemaphoreLock watchers_lock(&queue->watchers.lock, kEventWatcherLock);
  SemaphoreLock lock(&queue->lock, kEventQueueLock);
  uint32_t last = queue->last_number;
  QueueWalk walk = {nullptr, queue->all.first, queue->walks};
  queue->walks = &walk;
  while (walk.next && int32_t(last - walk.next->number) >= 0) {
    walk.current = walk.next;
    walk.next = walk.current->Next();
    if (!filter(userdata, &walk.current->event) && walk.current) ReleaseLocked(walk.current);
  }
  queue->walks = walk.outer;
}

bool VYR_PushEvent(VYR_Event *event) {
  if (!event) return InvalidParameter("event");
  if (!event->common.timestamp) event->common.timestamp = VYR_GetTicksNS();
  if (event->type == VYR_EVENT_POLL_SENTINEL) return AddEvents(event, 1) == 1;

  // A watcher may pump, which frees this thread's temporary memory: put what the event needs aside.
  TemporaryList memory;
  TakeEventMemory(event, &memory);
  bool accepted = VYR_DispatchEventWatchers(&queue->watchers, event);
  GiveToThisThread(&memory);
  if (accepted) return AddEventsAndWake(event, 1) == 1;
  VYR_ClearError();
  return false;
}

bool VYR_PostAppEvent(uint32_t type) {
  VYR_Event event = {};
  event.type = VYR_EventType(type);
  if (type < VYR_EVENT_TERMINATING || type > VYR_EVENT_DID_ENTER_FOREGROUND) return VYR_PushEvent(&event);
  if (queue->logging) VYR_LogEvent(&event);
  return VYR_DispatchEventWatchers(&queue->watchers, &event);
}

void VYR_SetEventFilter(VYR_EventFilter filter, void *userdata) {
  SemaphoreLock lock(&queue->watchers.lock, kEventWatcherLock);
  SetFilter(&queue->watchers, filter, userdata);
  VYR_FilterEvents(filter, userdata);
}

bool VYR_GetEventFilter(VYR_EventFilter *filter, void **userdata) {
  SemaphoreLock lock(&queue->watchers.lock, kEventWatcherLock);
  if (filter) *filter = queue->watchers.filter.callback;
  if (userdata) *userdata = queue->watchers.filter.userdata;
  return queue->watchers.filter.callback;
}

bool VYR_AddEventWatch(VYR_EventFilter callback, void *userdata) {
  if (!callback) return InvalidParameter("filter");
  return VYR_AddEventWatchToList(&queue->watchers, callback, userdata);
}
void VYR_RemoveEventWatch(VYR_EventFilter callback, void *userdata) {
  VYR_RemoveEventWatchFromList(&queue->watchers, callback, userdata);
}

bool VYR_EventEnabled(uint32_t type) {
  uint32_t word = queue->disabled[(type & 0xFFFF) / 32].load(std::memory_order_relaxed);
  return !(word >> type % 32 & 1);
}

// What gamepads report is made from what their joysticks report.
static void EnableJoystickEventsFor(uint32_t type) {
  auto enable = [](auto... types) { (VYR_SetEventEnabled(types, true), ...); };
  switch (type) {
    case VYR_EVENT_GAMEPAD_ADDED:
      return enable(VYR_EVENT_JOYSTICK_ADDED);
    case VYR_EVENT_GAMEPAD_REMOVED:
      return enable(VYR_EVENT_JOYSTICK_REMOVED);
    case VYR_EVENT_GAMEPAD_UPDATE_COMPLETE:
      return enable(VYR_EVENT_JOYSTICK_UPDATE_COMPLETE);
    case VYR_EVENT_GAMEPAD_AXIS_MOTION:
    case VYR_EVENT_GAMEPAD_BUTTON_DOWN:
    case VYR_EVENT_GAMEPAD_BUTTON_UP:
      return enable(VYR_EVENT_JOYSTICK_AXIS_MOTION, VYR_EVENT_JOYSTICK_HAT_MOTION, VYR_EVENT_JOYSTICK_BUTTON_DOWN,
                    VYR_EVENT_JOYSTICK_BUTTON_UP);
  }
}

void VYR_SetEventEnabled(uint32_t type, bool enabled) {
  if (VYR_EventEnabled(type) == enabled) return;
  std::atomic<uint32_t> &word = queue->disabled[(type & 0xFFFF) / 32];
  uint32_t bit = 1u << type % 32;
  if (enabled) {
    word &= ~bit;
    EnableJoystickEventsFor(type);
  } else {
    word |= bit;
    VYR_FlushEvent(type);
  }
}

uint32_t VYR_RegisterEvents(int numevents) {
  constexpr int kUserTypes = VYR_EVENT_LAST + 1 - VYR_EVENT_USER;
  if (numevents <= 0) return 0;
  int first = queue->user_types;
  do {
    if (numevents > kUserTypes - first) return 0;
  } while (!queue->user_types.compare_exchange_weak(first, first + numevents));
  return VYR_EVENT_USER + first;
}

void SetEventLogging(int level) { queue->logging = level; }
int EventLogging() { return queue->logging; }

bool VYR_StartEventQueue() {
  SemaphoreLock lock(&queue->lock, kEventQueueLock);
  return queue->active = true;
}

static void FreeEntries(VYR_EventQueueEntry *entry) {
  while (entry) {
    VYR_EventQueueEntry *next = entry->Next();
    GiveToThisThread(&entry->owned);
    entry->owned.Free();
    VYR_FreeMemory(entry);
    entry = next;
  }
}

// The number of events that were in the queue at most.
static int EmptyQueue() {
  SemaphoreLock lock(&queue->lock, kEventQueueLock);
  int most = queue->most;
  queue->active = false;
  for (QueueWalk *walk = queue->walks; walk; walk = walk->outer) walk->current = walk->next = nullptr;
  FreeEntries(queue->all.first);
  FreeEntries(queue->free);
  queue->all = {};
  queue->sentinels = queue->replaceable = {};
  queue->free = nullptr;
  queue->count = queue->most = 0;
  return most;
}

void VYR_StopEventQueue() {
  const char *statistics = VYR_GetHint("VYR_EVENT_QUEUE_STATISTICS");
  bool log = statistics && VYR_StringToInt(statistics);
  int most = EmptyQueue();
  WakeEventWaiters();
  if (log) VYR_Log("VYR EVENT QUEUE: Maximum events in-flight: %d", most);
  EmptyWatchList(&queue->watchers);
  VYR_QuitWindowEventWatch();
  for (auto &word : queue->disabled) word = 0;
}
